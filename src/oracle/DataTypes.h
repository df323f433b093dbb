// The data types that only Oracle has, and what records hold for them.
#pragma once

#include "memdata/DataTypes.h"

namespace lumaris {

// clang-format off

// Those without a remark serve as sub types: they say what a column of a common data type
// is on the server.
enum TOraDataType : uint16_t {
    fdtCursor = 40,  // a TOraCursor
    fdtXML = 41,
    fdtUndefined = 100,
    fdtRowId = 101, fdtURowId = 102,
    fdtOraBlob = 103,      // a TOraLob of bytes,
    fdtOraClob = 104,      //   of UTF-8 text,
    fdtWideOraClob = 105,  //   of UTF-16 text
    fdtBFile = 106, fdtCFile = 107,  // a TOraFile
    fdtLabel = 108,
    // A 2-byte length and the bytes of the value, with wall time and offset for TZ.
    fdtTimeStamp = 109, fdtTimeStampTZ = 110, fdtTimeStampLTZ = 111,
    fdtIntervalYM = 112, fdtIntervalDS = 113,  // 5 and 11 bytes
    fdtNumber = 114,                           // TOCINumberValue: a length byte and the NUMBER
    fdtNumberFloat = 115,  // NUMBER without precision
    fdtBinaryFloat = 116, fdtBinaryDouble = 117,
    fdtFixedNChar = 118, fdtFixedWideNChar = 119, fdtNString = 120, fdtWideNString = 121,
    fdtNClob = 122,
    fdtAnyData = 123,
};

// The database types of columns, as mapping rules name them.
enum TOraDBType : uint16_t {
    dbtChar = 101, dbtVarchar2, dbtNChar, dbtNVarchar2, dbtNumber, dbtInteger, dbtFloat, dbtBinaryFloat,
    dbtBinaryDouble, dbtDate = 111, dbtTimeStamp, dbtTimeStampTZ, dbtTimeStampLTZ, dbtIntervalYM, dbtIntervalDS,
    dbtBlob, dbtClob, dbtNClob, dbtBFile, dbtCFile, dbtLong, dbtRaw, dbtLongRaw, dbtRowId, dbtURowId, dbtCursor,
    dbtObject, dbtReference, dbtXML, dbtAnyData, dbtLabel, dbtBoolean = 134, dbtUndefined, dbtDecimal = 153,
};

constexpr bool IsLobType(uint16_t type) { return (type >= fdtOraBlob && type <= fdtWideOraClob) || type == fdtNClob; }
constexpr bool IsFileType(uint16_t type) { return type == fdtBFile || type == fdtCFile; }
constexpr bool IsLongType(uint16_t type) { return type >= fdtBlob && type <= fdtWideMemo; }
constexpr bool IsTimeStampType(uint16_t type) { return type >= fdtTimeStamp && type <= fdtTimeStampLTZ; }
constexpr bool IsIntervalType(uint16_t type) { return type == fdtIntervalYM || type == fdtIntervalDS; }
// Values that have a structure: TOraObjectValues.
constexpr bool IsStructuredType(uint16_t type) {
    return (type >= fdtObject && type <= fdtTable) || type == fdtXML || type == fdtAnyData;
}
// The record knows of them whether they are NULL, and nothing else.
constexpr bool IsOpaqueType(uint16_t type) {
    return type == fdtUndefined || type == fdtLabel;
}
// By the sub type: NUMBER and FLOAT, which hold more digits than the float that they are shown as.
constexpr bool IsNumberColumn(uint16_t subType) {
    return subType == fdtNumber || subType == fdtNumberFloat || subType == fdtFloat;
}
// Those, BINARY_FLOAT and BINARY_DOUBLE.
constexpr bool IsNumericColumn(uint16_t subType) {
    return IsNumberColumn(subType) || subType == fdtBinaryFloat || subType == fdtBinaryDouble;
}
constexpr bool IsNationalType(uint16_t type) { return type >= fdtFixedNChar && type <= fdtNClob; }

// clang-format on

}  // namespace lumaris
