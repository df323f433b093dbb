// A date-time value in place of an OCI descriptor, wherever no client library serves it.
#pragma once

#include <string>
#include <string_view>

#include "oravalues/DateTime.h"

namespace lumaris {

// Reads "+05:30", "-8:00" or "+5:+30" into minutes; a minus sign in front makes the whole
// zone negative. From -12:59 to +14:00; the errors are those of the server: ORA-01858,
// ORA-01874, ORA-01875 and ORA-01821.
int ParseZoneOffset(std::string_view text);

// Flags of TOCIDateTime::Check.
enum TDateTimeFault : uint16_t {
    dfDay = 0x0001,
    dfDayBelow = 0x0002,
    dfMonth = 0x0004,
    dfMonthBelow = 0x0008,
    dfYear = 0x0010,
    dfYearBelow = 0x0020,
    dfHour = 0x0040,
    dfMinute = 0x0100,
    dfSecond = 0x0400,
    dfYearZero = 0x2000,
    dfTimeZone = 0x4000
};

// Keeps the bytes that travel to and from the server. Of a TIMESTAMP WITH TIME ZONE these
// are UTC, while the getters and setters speak of the wall time in its zone.
class TOCIDateTime {
public:
    explicit TOCIDateTime(int descriptorType) : type_(descriptorType) {}

    int DescriptorType() const { return type_; }
    uint8_t Precision = 9;  // digits of the fraction in texts

    TByteView Bytes() const { return bytes_; }
    void SetBytes(TByteView bytes) { bytes_ = TDateTimeBytes(bytes); }  // none: not set
    bool IsEmpty() const { return bytes_.Length == 0; }

    // The zone text counts for TIMESTAMP WITH TIME ZONE only: see ParseZoneOffset; without
    // one it is the zone of this process.
    void Construct(int year, int month, int day, int hour, int minute, int second, uint32_t nanoseconds,
                   std::string_view zone = {});

    // The faults of the stored fields, 0 for a valid value.
    uint16_t Check() const;
    // By the moment, then by the zone. Different types or an empty value raise ORA-01870.
    int Compare(const TOCIDateTime& other) const;
    // An empty value empties this one and leaves its type.
    void Assign(const TOCIDateTime& other);

    TDateTimeFields GetDateTime() const;  // zeros when empty
    void GetDate(int& year, int& month, int& day) const;
    void SetDate(int year, int month, int day);
    void GetTime(int& hour, int& minute, int& second, uint32_t& nanoseconds) const;
    void SetTime(int hour, int minute, int second, uint32_t nanoseconds);

    // Both parts carry the sign. A plain TIMESTAMP raises ORA-01878.
    void GetTimeZoneOffset(int& hour, int& minute) const;
    void GetZoneOffsetOrLocal(int& hour, int& minute) const;  // a plain TIMESTAMP gives that of this process
    std::string GetTimeZoneName() const;                      // "+05:30"
    // Keeps the moment and moves the wall time.
    void SetTimeZone(int hour, int minute);

    // Texts of the wall time under a format model such as "YYYY-MM-DD HH24:MI:SS.FF"; see
    // DateTimeText.cpp for its elements. What a text doesn't give is that of the current month,
    // its first day, midnight and the zone of this process. Failures raise EConvertError with
    // the server's own texts; the value stays then.
    void FromText(std::string_view text, std::string_view format);
    std::string ToText(std::string_view format) const;

private:
    void SetDateTime(TDateTimeFields fields);
    void Trim();

    TDateTimeBytes bytes_;
    int type_;
};

}  // namespace lumaris
