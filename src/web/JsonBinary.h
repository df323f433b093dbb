// The types of a binary document's elements.
#pragma once

#include <cstdint>

#include "web/JsonValue.h"

namespace lumaris {

// The byte in front of each element of a BSON document. The underlying type has to be unsigned for
// btMinKey to be 255.
enum TJSONBinaryType : uint8_t {
    btDocumentEnd = 0,
    btDouble = 1,
    btString = 2,
    btObject = 3,
    btArray = 4,
    btBinary = 5,
    btUndefined = 6,
    btObjectId = 7,
    btBoolean = 8,
    btDateTime = 9,
    btNull = 10,
    btRegex = 11,
    btDBPointer = 12,
    btJavaCode = 13,
    btSymbol = 14,  // has no value: neither written nor read
    btJavaScopeCode = 15,
    btInt32 = 16,
    btTimeStamp = 17,
    btInt64 = 18,
    btDecimal128 = 19,
    btMaxKey = 127,
    btMinKey = 255,
};

// The kind of a btBinary value's bytes. The reader hands on the byte it finds, so values without a
// name here occur too.
enum TJSONBinarySubtype : uint8_t {
    bsGeneric = 0,
    bsFunction = 1,
    bsBinaryOld = 2,
    bsUUIDOld = 3,
    bsUUID = 4,
    bsMD5 = 5,
    bsUserDefined = 128,
};

struct TJSONBinaryKind {
    TJSONBinaryType Type;
    TQVJSONTag Tag;
};
// ReadTag searches this by Type and raises JSONException for a byte that isn't listed.
// btDocumentEnd closes arrays as well as objects, hence EndsArray of the binary reader tests for
// jtObjectEnd. The jtNone of btSymbol makes the deserializer refuse the object or array that holds
// one.
inline constexpr TJSONBinaryKind JSONBinaryKinds[] = {
    {btDocumentEnd, jtObjectEnd},
    {btDouble, jtDouble},
    {btString, jtString},
    {btObject, jtObject},
    {btArray, jtArray},
    {btBinary, jtBinary},
    {btUndefined, jtUndefined},
    {btObjectId, jtObjectId},
    {btBoolean, jtBoolean},
    {btDateTime, jtDateTime},
    {btNull, jtNull},
    {btRegex, jtRegex},
    {btDBPointer, jtDBPointer},
    {btJavaCode, jtJavaCode},
    {btSymbol, jtNone},
    {btInt32, jtInt32},
    {btTimeStamp, jtTimestamp},
    {btInt64, jtInt64},
    {btDecimal128, jtDecimal128},
    {btMaxKey, jtMaxKey},
    {btMinKey, jtMinKey},
    {btJavaScopeCode, jtJavaScopeCode},
};

}  // namespace lumaris
