// The families of external types, and the handles that stand in value buffers: for the
// code that fills a caller's buffers and the code that sends them.
#pragma once

#include "oranet/Handles.h"

namespace lumaris {

constexpr bool IsTerminated(uint16_t type) { return type == oci::TypeString || type == oci::TypeFixedString; }
constexpr bool IsText(uint16_t type) {
    return type == oci::TypeChar || type == oci::TypeVarchar || type == oci::TypeFixedChar || IsTerminated(type);
}
constexpr bool IsNumber(uint16_t type) {
    return type == oci::TypeNumber || type == oci::TypeInteger || type == oci::TypeFloat || type == oci::TypeVarNum ||
           type == oci::TypeUnsigned;
}
constexpr bool IsBinaryFloat(uint16_t type) { return type == oci::TypeBinaryFloat || type == oci::TypeFloatColumn; }
constexpr bool IsBinaryDouble(uint16_t type) { return type == oci::TypeBinaryDouble || type == oci::TypeDoubleColumn; }
constexpr bool IsNumeric(uint16_t type) { return IsNumber(type) || IsBinaryFloat(type) || IsBinaryDouble(type); }
constexpr bool IsRowid(uint16_t type) { return type == oci::TypeOldRowId || type == oci::TypeRowId; }
constexpr bool IsCursor(uint16_t type) { return type == oci::TypeCursorColumn || type == oci::TypeCursor; }
constexpr bool IsFile(uint16_t type) { return type == oci::TypeBFile || type == oci::TypeCFile; }
constexpr bool IsLob(uint16_t type) { return type == oci::TypeClob || type == oci::TypeBlob || IsFile(type); }
constexpr bool IsLong(uint16_t type) { return type == oci::TypeLong || type == oci::TypeLongRaw; }
constexpr bool IsDateTime(uint16_t type) {
    return type == oci::TypeDate || type == oci::TypeTimeStamp || type == oci::TypeTimeStampTZ ||
           type == oci::TypeTimeStampLTZ;
}

// The object whose handle stands in a cell of a value buffer.
template <class T>
T& CellHandle(const uint8_t* cell) {
    T* handle = NetHandle<T>(Load<void*>(cell));
    if (!handle) throw EError("Invalid handle in the value buffer");
    return *handle;
}

}  // namespace lumaris
