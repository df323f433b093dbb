// One conversion of a value between two internal data types.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/Errors.h"

namespace lumaris {

class TStringHeap;

// What a converter answers. Their texts come from ConvertStatusMessage.
enum TConvertStatus : uint8_t {
    csSuccess,
    csBinaryTruncated,
    csStringTruncated,
    csDataTruncated,  // a date or time part was dropped
    csFractionTruncated,
    csInvalidBinaryValue,
    csInvalidBlobValue,
    csInvalidDataMapping,
    csInvalidValueScale,
    csValueOverflow,  // a number's text doesn't fit
    csValueOutOfRange,
    csInvalidBooleanValue,
    csInvalidGUIDValue,
    csInvalidIntervalValue,
    csInvalidDateTimeValue,
    csInvalidSQLTimeStampValue,
    csInvalidIntegerValue,
    csInvalidNumericValue,
};

// The message of a status, with the offending value's text filled in.
std::string ConvertStatusMessage(TConvertStatus status, std::string_view value);

// Everything a converter reads and writes. The value forms:
//   text, bytes (1, 3, 27)      the characters or bytes themselves; lengths in units
//   heap text, bytes (2, 4, 29) a slot with the address of a string-heap buffer
//   28, 30                      the same with an unsigned 2-byte length in front
//   31 to 34                    a slot with a reference to the value's object
//   21, 22, 23                  day number, milliseconds of the day, and both as a
//                               double of milliseconds
//   everything else             the value in its record form
// A capacity leaves the terminator out: a text of DestLen units writes one unit more.
// SourceLen and DestLen change during a call: set both before each.
struct TConvertInfo {
    TStringHeap* StringHeap = nullptr;  // of the destination record
    const void* Source = nullptr;
    int32_t SourceOffset = 0;
    int32_t SourceLen = 0;  // text: negative measures up to the terminator
    int32_t SourceScale = 0;
    void* Dest = nullptr;
    int32_t DestOffset = 0;  // units before it are kept
    int32_t DestLen = 0;     // capacity, or precision of a decimal; 0 or less: unchecked
    int32_t DestScale = 0;
    // Stores the best value there is (cut, clamped, a default) in place of none. The
    // status is returned either way.
    bool IgnoreConvertErrors = false;
    std::string_view Format;  // of date and time texts; empty: the default
};

// Converters keep no state: any thread may call them.
using TConvertProcedure = TConvertStatus (*)(TConvertInfo& info);
// The length (or scale) that a mapped field gets from its column's.
using TCalcSizeFunc = int32_t (*)(int32_t value);

class EDataTypeMappingError : public EError {
public:
    using EError::EError;
};
// A mapping rule that no column can meet.
class EInvalidDBTypeMapping : public EDataTypeMappingError {
public:
    using EDataTypeMappingError::EDataTypeMappingError;
};
// A mapped field's value that doesn't convert.
class EDataMappingError : public EDataTypeMappingError {
public:
    using EDataTypeMappingError::EDataTypeMappingError;
};

}  // namespace lumaris
