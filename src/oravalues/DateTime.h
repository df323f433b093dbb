// Oracle DATE and TIMESTAMP as the server sends and stores them.
//
//   byte 0     century + 100      year = byte0 * 100 + byte1 - 10100; before the common
//   byte 1     year in it + 100   era it is negative and both parts are below 100
//   bytes 2-3  month, day
//   bytes 4-6  hour + 1, minute + 1, second + 1
//   bytes 7-10 nanoseconds, big-endian: TIMESTAMP, all kinds
//   bytes 11-12 zone: TIMESTAMP WITH TIME ZONE
//
// A DATE ends behind byte 6; a TIMESTAMP without a fraction may. With zone bytes the
// date and time are UTC. The zone is an offset or the number of a region:
//
//   byte 11    bit 7 clear: bits 0-5 hour + 20      bit 7 set: bits 6-12 of the region
//   byte 12    minute + 60                          bits 2-7: bits 0-5 of the region
//   mark       bit 6 of byte 11                     bits 0 and 1 of byte 12
//
// A marked value holds local time in its zone instead of UTC.
//
// A local time that nobody can tell, because the number of its region isn't known, has the
// month 255. Whoever reads it gets the error then.
#pragma once

#include "base/Bytes.h"
#include "base/Errors.h"
#include "base/TimeStamp.h"

namespace lumaris {

// ORA-01882. A session can ask its server for the region's name: see LearnRegion.
class EUnknownRegion : public EOraError {
public:
    EUnknownRegion() : EOraError(1882, "ORA-01882: timezone region not found") {}
};
constexpr uint8_t UnknownRegionMonth = 255;

constexpr uint8_t OraDateSize = 7, OraTimeStampSize = 11, OraTimeStampTZSize = 13;

// The bytes of a DATE or TIMESTAMP of any kind, by value.
struct TDateTimeBytes {
    uint8_t Length = 0;
    uint8_t Bytes[OraTimeStampTZSize] = {};

    TDateTimeBytes() = default;
    // More than 13 bytes raise EConvertError "Invalid argument to date encode".
    explicit TDateTimeBytes(TByteView bytes);
    operator TByteView() const { return {Bytes, Length}; }
};

// --- To and from the timestamps of records, on the way of every row. Bytes that are no
// date between the years 1 and 9999, or no time of day, raise EConvertError "Invalid
// argument to date encode" or "Invalid argument to time encode".

// The wall time; with zone bytes, the one in the value's own zone.
TSQLTimeStamp OraDateToSQLTimeStamp(TByteView bytes);
// With 13 bytes, the wall time and its distance from UTC; with fewer, the distance is 0.
// An offset of less than an hour behind UTC loses its sign.
TSQLTimeStampOffset OraDateToSQLTimeStampOffset(TByteView bytes);

// 7 bytes, or 11 when there are fractions.
TDateTimeBytes SQLTimeStampToOraDate(const TSQLTimeStamp& value);
// 13 bytes: UTC and the offset.
TDateTimeBytes SQLTimeStampOffsetToOraDate(const TSQLTimeStampOffset& value);

// The forms in which the record engine asks for a 7-byte DATE: days since 1899-12-30,
// and milliseconds with 0001-01-01 as day 1. Milliseconds do not go into a DATE.
TDateTime OraDateToDateTime(const uint8_t* date);
double OraDateToMSecs(const uint8_t* date);
void DateTimeToOraDate(TDateTime value, uint8_t* date);
void MSecsToOraDate(double msecs, uint8_t* date);

// --- The fields as they stand in the bytes, unchecked.

struct TDateTimeFields {
    int Year = 0, Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0;
    uint32_t Nanoseconds = 0;
};

// Missing bytes count as 0.
TDateTimeFields GetDateTimeFields(TByteView bytes);
// Writes the first 11 bytes, or 7 when the value has no more.
void SetDateTimeFields(TDateTimeBytes& value, const TDateTimeFields& fields);

// Moves date, hour and minute in the Gregorian calendar. A value without a date counts
// as January 1 of its year.
void ShiftDateTime(TDateTimeFields& fields, int minutes);

// The OCI descriptor types.
enum TDateTimeType : int { dtTimeStamp = 68, dtTimeStampTZ = 69, dtTimeStampLTZ = 70 };

// How much of a value needs sending: 13 bytes with a zone, 11 with nanoseconds, else 7.
size_t DateTimeSignificantLength(TByteView bytes, int descriptorType);

// --- Zones. Regions whose numbers aren't known raise EUnknownRegion when a local time is
// asked for.

// A fixed offset, or the number of a region (see TimeZones.h).
struct TZone {
    int Minutes = 0;
    int Region = -1;

    bool IsKnown() const;
};
// False for a 13-byte value in a region that isn't known.
bool HasKnownZone(TByteView bytes);
// The time that stands for its local time.
TDateTimeBytes UnknownLocalTime();

// The offset of a 13-byte value at its own time; 0 for a shorter one.
int GetZoneOffset(TByteView bytes);

// The session's zone as the server reports it: bytes 2 and 3 are zone bytes, 4 and 5
// hour + 60 and minute + 60. The zone of this process when they are missing.
TZone GetZoneInfo(TByteView value);

// TIMESTAMP bytes moved by the minutes, without a zone.
TDateTimeBytes AddMinutesToDateTimeBytes(TByteView bytes, int minutes);
// The same, and into the zone: `minutes` leads from the value to UTC.
TDateTimeBytes AddZoneToDateTimeBytes(TByteView bytes, TZone zone, int minutes);

// TIMESTAMP WITH TIME ZONE to the TIMESTAMP of its wall time. Shorter values are copied.
TDateTimeBytes TimeStampTZToLocalTimeStamp(TByteView bytes);
// To marked local time, for values to send; without `convert`, a copy.
TDateTimeBytes TimeStampTZToLocal(TByteView bytes, bool convert);
// A received value to UTC with an offset in place of the region. With `fixedOffsetsOnly`
// a region counts with its offset of January 1, as for old servers, and the time stays.
TDateTimeBytes TimeStampTZToUTC(TByteView bytes, bool fixedOffsetsOnly);

}  // namespace lumaris
