// The types `binary`, a byte string that exports its buffer, and `point`, a pair of
// coordinates.
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Types.h"

namespace lumaris {

namespace {

// `Value` is null from the zeroed allocation until a value is set, so the code that reads it
// handles null. Otherwise it must be a real `bytes` object: the unchecked `PyBytes_AS_STRING` and
// `PyBytes_GET_SIZE` are used on it.
struct TBinary {
    PyObject_HEAD
    PyObject* Value;  // bytes, or nullptr
};
TBinary* AsBinary(PyObject* object) { return reinterpret_cast<TBinary*>(object); }

// Serves attribute assignment and `InitBinary` alike. Python passes a null value for `del
// binary.value`. Texts are stored as their UTF-8 bytes, so "é" becomes two bytes.
int SetBinaryValue(PyObject* self, PyObject* value, void*) {
    return Guard("ProgrammingError", -1, [&] {
        if (!value) Raise(PyExc_TypeError, "cannot delete the value");
        PyRef bytes;
        if (PyUnicode_Check(value)) {
            std::string_view text = Utf8(value);
            bytes = Check(PyBytes_FromStringAndSize(text.data(), Py_ssize_t(text.size())));
        } else if (PyObject_CheckBuffer(value)) {
            // Copies a mutable source such as a `bytearray`, so later changes to it don't show
            // here. A `binary` without a value fails in its own `GetBinaryBuffer`.
            bytes = Check(PyBytes_FromObject(value));
        } else {
            Raise(PyExc_BufferError, "incorrect argument type");
        }
        // Stores the new bytes before it releases the old ones. As the conversion is done by now,
        // a failed one leaves the old value in place.
        Py_XSETREF(AsBinary(self)->Value, bytes.Release());
        return 0;
    });
}

// Takes just one argument, by position or as `value`. A keyword of another name finds nothing and
// ends in the same error as a wrong count.
int InitBinary(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard("ProgrammingError", -1, [&] {
        Py_ssize_t named = keywords ? PyDict_GET_SIZE(keywords) : 0;
        PyObject* value = nullptr;
        if (PyTuple_GET_SIZE(args) == 1 && named == 0) value = PyTuple_GET_ITEM(args, 0);
        else if (PyTuple_GET_SIZE(args) == 0 && named == 1) value = PyDict_GetItemString(keywords, "value");
        if (!value) Raise("ProgrammingError", "incorrect number of arguments");
        return SetBinaryValue(self, value, nullptr);
    });
}

void FreeBinary(PyObject* self) {
    Py_CLEAR(AsBinary(self)->Value);
    Py_TYPE(self)->tp_free(self);
}

// Hands out the stored `bytes` object itself with a new reference, not a copy.
PyObject* GetBinaryValue(PyObject* self, void*) {
    PyObject* value = AsBinary(self)->Value;
    return Py_NewRef(value ? value : Py_None);
}

// The text is the `repr` of the bytes, such as `b'ab'`; without a value it looks like that of
// empty bytes.
PyObject* BinaryText(PyObject* self) {
    PyObject* value = AsBinary(self)->Value;
    return value ? PyObject_Repr(value) : PyUnicode_FromString("b''");
}

PyObject* BinaryRepr(PyObject* self) {
    PyRef text = PyRef::Steal(BinaryText(self));
    return text ? PyUnicode_FromFormat("<%s object at %p; value=%U>", Py_TYPE(self)->tp_name, self, text.Get())
                : nullptr;
}

// Texts compare by their UTF-8 bytes, and a `binary` without a value equals an empty one. For
// other types and for ordering, NotImplemented lets Python try the other operand.
PyObject* CompareBinary(PyObject* self, PyObject* other, int operation) {
    return Guard("ProgrammingError", [&]() -> PyObject* {
        if (operation != Py_EQ && operation != Py_NE) Py_RETURN_NOTIMPLEMENTED;
        std::string_view bytes;
        if (PyUnicode_Check(other)) bytes = Utf8(other);
        else if (PyBytes_Check(other)) bytes = {PyBytes_AS_STRING(other), size_t(PyBytes_GET_SIZE(other))};
        else if (PyObject_TypeCheck(other, &BinaryType)) bytes = BinaryValue(other);
        else Py_RETURN_NOTIMPLEMENTED;
        // For equal bytes and `Py_NE` this is true == false, hence False.
        return PyBool_FromLong((BinaryValue(self) == bytes) == (operation == Py_EQ));
    });
}

// The view refers to the `bytes` object, not to this one, so it stays valid when `value` is
// replaced. Requests for a writable buffer fail, as `bytes` are read-only.
int GetBinaryBuffer(PyObject* self, Py_buffer* view, int flags) {
    PyObject* value = AsBinary(self)->Value;
    if (!value) {
        // The buffer protocol demands a null `obj` on failure.
        view->obj = nullptr;
        PyErr_SetString(PyExc_BufferError, "the binary object holds no value");
        return -1;
    }
    return PyObject_GetBuffer(value, view, flags);
}

PyGetSetDef binaryAttributes[] = {
    {"value", GetBinaryValue, SetBinaryValue,
     "The bytes held. Accepts `str`, `bytes`, `bytearray`, `array.array` and `binary` values.", nullptr},
    {}};
// Needs no release function: views belong to the `bytes` object, whose type handles their release.
PyBufferProcs binaryBuffer = {GetBinaryBuffer, nullptr};

struct TPoint {
    PyObject_HEAD
    double X, Y;
};
TPoint* AsPoint(PyObject* object) { return reinterpret_cast<TPoint*>(object); }

// Converts both coordinates before it stores either, so a failure leaves the point as it was.
int InitPoint(PyObject* self, PyObject* args, PyObject* keywords) {
    static const char* names[] = {"x", "y", nullptr};
    PyObject *x, *y;
    if (!PyArg_ParseTupleAndKeywords(args, keywords, "OO", const_cast<char**>(names), &x, &y)) return -1;
    double values[] = {PyFloat_AsDouble(x), 0};
    // -1 is also a valid coordinate, so only the error indicator tells a failure. It is checked
    // before the second conversion, which may run Python code.
    if (PyErr_Occurred()) return -1;
    values[1] = PyFloat_AsDouble(y);
    if (PyErr_Occurred()) return -1;
    AsPoint(self)->X = values[0];
    AsPoint(self)->Y = values[1];
    return 0;
}

PyObject* PointRepr(PyObject* self) {
    char text[100];
    // `PyUnicode_FromFormat` has no conversion for doubles, so they are formatted here. With 15
    // digits, 0.1 shows as 0.1 and not as 0.10000000000000001.
    PyOS_snprintf(text, sizeof text, "x=%.15g, y=%.15g", AsPoint(self)->X, AsPoint(self)->Y);
    return PyUnicode_FromFormat("<point object at %p; %s>", self, text);
}

PyMemberDef pointMembers[] = {{"x", T_DOUBLE, offsetof(TPoint, X), 0, "The first coordinate."},
                              {"y", T_DOUBLE, offsetof(TPoint, Y), 0, "The second coordinate."},
                              {}};

}  // namespace

// The view borrows from the stored bytes and is valid only while they live. The argument must be a
// `binary`, as its type isn't checked.
std::string_view BinaryValue(PyObject* binary) {
    PyObject* value = AsBinary(binary)->Value;
    return value ? std::string_view(PyBytes_AS_STRING(value), size_t(PyBytes_GET_SIZE(value))) : std::string_view();
}

// Skips `InitBinary` and fills the field directly. Returns a new reference, or nullptr when either
// allocation fails; the bytes are then released by `PyRef`.
PyObject* NewBinary(const char* data, size_t size) {
    PyRef bytes = PyRef::Steal(PyBytes_FromStringAndSize(data, Py_ssize_t(size)));
    PyObject* binary = bytes ? BinaryType.tp_alloc(&BinaryType, 0) : nullptr;
    if (binary) AsBinary(binary)->Value = bytes.Release();
    return binary;
}

PyTypeObject BinaryType = [] {
    PyTypeObject type = NewType("oracle.binary", sizeof(TBinary),
                                "Holds binary data, for parameters and for fetched values.\n\n"
                                "`value` accepts `str`, `bytes`, `bytearray`, `array.array` and `binary` values.");
    type.tp_new = PyType_GenericNew;
    type.tp_init = InitBinary;
    type.tp_dealloc = FreeBinary;
    type.tp_str = BinaryText;
    type.tp_repr = BinaryRepr;
    type.tp_richcompare = CompareBinary;
    type.tp_as_buffer = &binaryBuffer;
    type.tp_getset = binaryAttributes;
    return type;
}();

PyTypeObject GeometricType = [] {
    PyTypeObject type = NewType("oracle.geometric", sizeof(PyObject));
    type.tp_base = &SpecificType;
    return type;
}();

// Sets no deallocator of its own, since a point holds two plain doubles and no references.
PyTypeObject PointType = [] {
    PyTypeObject type = NewType("oracle.point", sizeof(TPoint), "A pair of coordinates.");
    type.tp_base = &GeometricType;
    type.tp_new = PyType_GenericNew;
    type.tp_init = InitPoint;
    type.tp_repr = PointRepr;
    type.tp_members = pointMembers;
    return type;
}();

}  // namespace lumaris
