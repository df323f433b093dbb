// The type objects of the module, and what each file needs of the others.
#pragma once

#include "python/PyRef.h"

namespace lumaris {

extern PyTypeObject ConnectionType, CursorType, DescriptionType, BinaryType, DbTypeType, SpecificType, GeometricType,
    PointType, NaNType, InfinityType, NegInfinityType, ConnectionPoolType, ConnectionPoolingType;

// A byte string that exports its buffer: what `binary` holds. Empty when there is none.
std::string_view BinaryValue(PyObject* binary);
// A new `binary` with a copy of the bytes.
PyObject* NewBinary(const char* data, size_t size);

// Adds STRING, BINARY, NUMBER, DATETIME, ROWID and SPECIFIC, NaN and Infinity.
void AddDbTypes(PyObject* module);
// The codes of a DB-API type object, as its `values` dict; borrowed.
PyObject* DbTypeValues(PyObject* dbType);

// One column of a result.
struct TDescription {
    PyObject_HEAD
    PyObject* Name;
    int TypeCode;
    PyObject *DisplaySize, *InternalSize, *Precision, *Scale, *NullOk;
};
// Takes over the references of its arguments, each of which may be nullptr for None.
PyObject* NewDescription(std::string_view name, int typeCode, PyObject* displaySize, PyObject* internalSize,
                         PyObject* precision, PyObject* scale, bool nullOk);

}  // namespace lumaris
