// The interpreter's C interface, and a reference that can't be forgotten.
#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>
#include <structmember.h>  // before CPython 3.12 it relies on Python.h
#if PY_VERSION_HEX < 0x030D0000
#define Py_IsFinalizing _Py_IsFinalizing
inline Py_ssize_t PyLong_AsNativeBytes(PyObject* number, void*, Py_ssize_t, int) {
    return Py_ssize_t(_PyLong_NumBits(number) / 8 + 1);  // asked for the size only
}
#endif
#if PY_VERSION_HEX < 0x030C0000
inline PyObject* PyErr_GetRaisedException() {
    PyObject *type, *value, *trace;
    PyErr_Fetch(&type, &value, &trace);
    PyErr_NormalizeException(&type, &value, &trace);
    if (value && trace) PyException_SetTraceback(value, trace);
    Py_XDECREF(type);
    Py_XDECREF(trace);
    return value;
}
inline void PyErr_SetRaisedException(PyObject* error) {
    PyErr_Restore(Py_NewRef(reinterpret_cast<PyObject*>(Py_TYPE(error))), error, PyException_GetTraceback(error));
}
#endif

#include <string_view>
#include <utility>

namespace lumaris {

// Owns one reference to a Python object, or none.
class PyRef {
public:
    PyRef() = default;
    // Takes over a new reference, as most calls of the interpreter return one.
    static PyRef Steal(PyObject* object) {
        PyRef ref;
        ref.object_ = object;
        return ref;
    }
    // Adds a reference to an object that somebody else owns.
    static PyRef Borrow(PyObject* object) { return Steal(Py_XNewRef(object)); }

    PyRef(const PyRef& other) : object_(Py_XNewRef(other.object_)) {}
    PyRef(PyRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    PyRef& operator=(PyRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~PyRef() { Py_XDECREF(object_); }

    PyObject* Get() const { return object_; }
    PyObject* Release() { return std::exchange(object_, nullptr); }
    explicit operator bool() const { return object_ != nullptr; }

private:
    PyObject* object_ = nullptr;
};

inline PyObject* NewNone() { return Py_NewRef(Py_None); }

// A zeroed static type that Python programs may derive from. It is filled in and then
// given to PyType_Ready.
inline PyTypeObject NewType(const char* name, size_t size, const char* doc = nullptr) {
    PyTypeObject type{};
    type.ob_base = PyVarObject{PyObject_HEAD_INIT(nullptr) 0};
    type.tp_name = name;
    type.tp_basicsize = Py_ssize_t(size);
    type.tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE;
    type.tp_doc = doc;
    return type;
}

}  // namespace lumaris
