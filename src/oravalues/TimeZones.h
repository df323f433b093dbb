// Time-zone regions by the numbers that Oracle gives them, with their offsets from UTC
// since 1800. The data is made by tools/make_time_zones.py.
#pragma once

#include <cstdint>
#include <span>

namespace lumaris {

struct TZoneTransition {
    int64_t Start;    // seconds since 1970-01-01 UTC
    int16_t Minutes;  // offset from UTC from then on
};

struct TTimeZoneRegion {
    uint16_t Id;
    const char* Name;
    int16_t FixedMinutes;                          // the one offset that old servers know: that of January 1
    std::span<const TZoneTransition> Transitions;  // the first one counts for all times before it too
};

// Sorted by id.
std::span<const TTimeZoneRegion> TimeZoneRegions();

// The row of the region named by the two zone bytes of a TIMESTAMP WITH TIME ZONE, or -1.
int FindRegion(uint8_t byte11, uint8_t byte12);

// Minutes from UTC to local time at a moment given in UTC.
int GetRegionOffset(const TTimeZoneRegion& region, int64_t utcSeconds);
// The same for a moment given in local time. An hour that comes twice means its first
// pass; one that a clock change leaves out counts with the offset before the change.
int GetRegionOffsetOfLocal(const TTimeZoneRegion& region, int64_t localSeconds);

}  // namespace lumaris
