// The zones of the IANA database with their offsets from UTC since 1800, by name and by
// the numbers that Oracle gives them. The data is made by tools/make_time_zones.py.
//
// Few numbers are known from the start. A session learns the others from its server;
// they are the same for all servers, and hold for the process.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace lumaris {

// A change that comes back every year: in the month's first to fourth week, or its last
// (5), on a day counted from Sunday, so many minutes after local midnight.
struct TYearlyChange {
    uint8_t Month, Week, Weekday;
    int16_t Minute;
};
struct TZoneRule {
    int16_t Winter, Summer;  // minutes from UTC to local time
    TYearlyChange ToSummer, ToWinter;
};

struct TTimeZone {
    const char* Name;
    // In each entry seconds since 1970 UTC, times 4096, and the offset from then on in
    // minutes, plus 2048. The first one counts for all times before it too.
    const int64_t* Changes;
    uint16_t Count;
    const TZoneRule* Rule;  // holds from the last change on; null: there are no more
};

struct TRegionNumber {
    uint16_t Number, Zone;  // Zone: a place in TimeZones()
};

std::span<const TTimeZone> TimeZones();
std::span<const TRegionNumber> CompiledRegionNumbers();

// The number of a region stands in two bytes: see DateTime.h.
constexpr int RegionNumber(uint8_t byte11, uint8_t byte12) { return (byte11 & 0x7F) << 6 | byte12 >> 2; }

// Null for a number that nobody told yet, or whose name isn't in the data.
const TTimeZone* FindRegion(int number);
// From any thread. Names are compared without regard to letter case.
void LearnRegion(int number, std::string_view name);

// Minutes from UTC to local time at a moment given in UTC.
int GetRegionOffset(const TTimeZone& zone, int64_t utcSeconds);
// The same for a moment given in local time. An hour that comes twice means its first
// pass; one that a clock change leaves out counts with the offset before the change.
int GetRegionOffsetOfLocal(const TTimeZone& zone, int64_t localSeconds);

}  // namespace lumaris
