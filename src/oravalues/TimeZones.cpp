#include "oravalues/TimeZones.h"

#include <algorithm>

namespace lumaris {

int FindRegion(uint8_t byte11, uint8_t byte12) {
    int id = (byte11 & 0x7F) << 6 | byte12 >> 2;
    auto regions = TimeZoneRegions();
    auto found =
        std::lower_bound(regions.begin(), regions.end(), id, [](auto& region, int id) { return region.Id < id; });
    return found != regions.end() && found->Id == id ? int(found - regions.begin()) : -1;
}

int GetRegionOffset(const TTimeZoneRegion& region, int64_t utcSeconds) {
    auto next = std::upper_bound(region.Transitions.begin() + 1, region.Transitions.end(), utcSeconds,
                                 [](int64_t moment, auto& transition) { return moment < transition.Start; });
    return next[-1].Minutes;
}

int GetRegionOffsetOfLocal(const TTimeZoneRegion& region, int64_t localSeconds) {
    auto holds = [&](int minutes) { return GetRegionOffset(region, localSeconds - minutes * 60) == minutes; };
    // No region changes twice within three days: the offsets of the day before and the day
    // after are the only ones in question.
    int before = GetRegionOffset(region, localSeconds - 86400 - 14 * 3600);
    if (holds(before)) return before;
    int after = GetRegionOffset(region, localSeconds + 86400 + 14 * 3600);
    return holds(after) ? after : before;
}

}  // namespace lumaris
