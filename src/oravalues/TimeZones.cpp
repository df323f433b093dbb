#include "oravalues/TimeZones.h"

#include <algorithm>
#include <atomic>

#include "base/Text.h"
#include "base/TimeStamp.h"

namespace lumaris {

namespace {

constexpr int64_t SecondsPerDay = 86400;
constexpr int32_t UnixDay = 719163;  // 1970-01-01

// The zone of each number: its place, counted from 1.
struct TRegions {
    std::atomic<uint16_t> Zones[8192]{};

    TRegions() {
        for (auto [number, zone] : CompiledRegionNumbers()) Zones[number] = uint16_t(zone + 1);
    }
};

TRegions& Regions() {
    static TRegions regions;
    return regions;
}

// Local seconds since 1970 at which the change of that year happens.
int64_t MomentOf(const TYearlyChange& change, int year) {
    int32_t first = DayNumber(year, change.Month, 1);  // day 7 was a Sunday
    int day = (change.Weekday - first % 7 + 7) % 7 + 7 * (change.Week - 1);
    if (day >= DaysInMonth(year, change.Month)) day -= 7;
    return (first + day - UnixDay) * SecondsPerDay + change.Minute * 60;
}

int OffsetByRule(const TZoneRule& rule, int64_t utcSeconds) {
    int year, month, day;
    DateOfDayNumber(int32_t(utcSeconds / SecondsPerDay + UnixDay), year, month, day);
    int64_t summer = MomentOf(rule.ToSummer, year) - rule.Winter * 60;
    int64_t winter = MomentOf(rule.ToWinter, year) - rule.Summer * 60;
    bool isSummer = summer < winter ? utcSeconds >= summer && utcSeconds < winter  // north of the equator
                                    : utcSeconds >= summer || utcSeconds < winter;
    return isSummer ? rule.Summer : rule.Winter;
}

}  // namespace

const TTimeZone* FindRegion(int number) {
    uint16_t zone = Regions().Zones[number & 8191].load(std::memory_order_relaxed);
    return zone ? &TimeZones()[zone - 1u] : nullptr;
}

void LearnRegion(int number, std::string_view name) {
    auto zones = TimeZones();
    auto found = std::ranges::find_if(zones, [&](auto& zone) { return SameText(zone.Name, name); });
    if (found != zones.end()) Regions().Zones[number & 8191] = uint16_t(found - zones.begin() + 1);
}

int GetRegionOffset(const TTimeZone& zone, int64_t utcSeconds) {
    const int64_t* end = zone.Changes + zone.Count;
    const int64_t* next = std::upper_bound(zone.Changes + 1, end, utcSeconds,
                                           [](int64_t moment, int64_t change) { return moment < change >> 12; });
    if (next == end && zone.Rule) return OffsetByRule(*zone.Rule, utcSeconds);
    return int(next[-1] & 4095) - 2048;
}

int GetRegionOffsetOfLocal(const TTimeZone& zone, int64_t localSeconds) {
    auto holds = [&](int minutes) { return GetRegionOffset(zone, localSeconds - minutes * 60) == minutes; };
    // No region changes twice within three days: the offsets of the day before and the day
    // after are the only ones in question.
    int before = GetRegionOffset(zone, localSeconds - 86400 - 14 * 3600);
    if (holds(before)) return before;
    int after = GetRegionOffset(zone, localSeconds + 86400 + 14 * 3600);
    return holds(after) ? after : before;
}

}  // namespace lumaris
