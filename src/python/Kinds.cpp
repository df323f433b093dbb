/*
 * Sorts Python objects into kinds and brings containers of values into plain tuples, lists or
 * dicts. GetPythonType takes a few shortcuts and leaves the rest to the table in
 * GetPythonTypeOfType; ReadContainer chooses its way of reading by the kind found. InitKinds has
 * to run before them, because the datetime and array types are known only at run time. A failed
 * reading leaves as a C++ exception, so callers need a Guard around it.
 */
#include "python/Kinds.h"

#include "base/Errors.h"
#include "python/DateTime.h"
#include "python/Errors.h"
#include "python/Types.h"

namespace lumaris {

namespace {
PyTypeObject* arrayType = nullptr;
}

void InitKinds() {
    ImportDateTime();
    PyRef module = Check(PyImport_ImportModule("array"));
    if (!arrayType)
        arrayType = reinterpret_cast<PyTypeObject*>(Check(PyObject_GetAttrString(module.Get(), "array")).Release());
}

TPythonType GetPythonTypeOfType(PyTypeObject* type) {
    // The order matters: bool is an int, a datetime is a date.
    const struct {
        PyTypeObject* Type;
        TPythonType Kind;
    } kinds[] = {
        {&PyType_Type, ptType},
        {&PyBool_Type, ptBool},
        {&PyLong_Type, ptLong},
        {&PyUnicode_Type, ptUnicode},
        {&PyFloat_Type, ptFloat},
        {&PyTuple_Type, ptTuple},
        {&PyList_Type, ptList},
        {&PyDict_Type, ptDict},
        {&PyBytes_Type, ptBytes},
        {&BinaryType, ptBinary},
        {arrayType, ptArray},
        {PyDateTimeAPI->DateTimeType, ptDateTime},
        {PyDateTimeAPI->DateType, ptDate},
        {PyDateTimeAPI->TimeType, ptTime},
        {&DbTypeType, ptDbType},
        {&DescriptionType, ptDescription},
        {&SpecificType, ptSpecific},
        {&NaNType, ptNaN},
        {&InfinityType, ptInfinity},
        {&NegInfinityType, ptNegInfinity},
    };
    // An exact match wins before a base is considered. In the second pass a subclass of datetime
    // fits the date row as well, and gets ptDateTime only because that row stands higher.
    for (auto& kind : kinds)
        if (type == kind.Type) return kind.Kind;
    for (auto& kind : kinds)
        if (kind.Kind < ptNaN && PyType_IsSubtype(type, kind.Type)) return kind.Kind;
    return ptUnknown;
}

TPythonType GetPythonType(PyObject* value) {
    if (!value) return ptUnknown;
    if (value == Py_None) return ptNone;
    // The exact types of most values first.
    PyTypeObject* type = Py_TYPE(value);
    if (type == &PyLong_Type) return ptLong;
    if (type == &PyUnicode_Type) return ptUnicode;
    if (type == &PyFloat_Type) return ptFloat;
    if (type == PyDateTimeAPI->DateTimeType) return ptDateTime;
    TPythonType kind = GetPythonTypeOfType(type);
    // Only what the table doesn't know can become ptCallable: a class can be called too, but is
    // ptType.
    return kind == ptUnknown && PyCallable_Check(value) ? ptCallable : kind;
}

std::string_view Utf8(PyObject* text) {
    Py_ssize_t size;
    const char* data = PyUnicode_AsUTF8AndSize(text, &size);
    if (!data) throw TPythonErrorSet();
    // The bytes belong to the str, so the view is valid only as long as `text` lives.
    return {data, size_t(size)};
}

PyRef Digits(PyObject* number) {
    constexpr Py_ssize_t longest = 3700;  // bytes; longer ones the interpreter converts by Python code
    // Without a buffer the call just returns the number of bytes needed. 3700 bytes are 29,600
    // bits, which at about 0.301 digits a bit makes some 8,900 digits.
    if (PyLong_AsNativeBytes(number, nullptr, 0, -1) > longest) throw EError("invalid parameter value");
    return Check(PyNumber_ToBase(number, 10));
}

namespace {

// A dict of what dict() takes for a mapping, a tuple of whatever else can be gone through.
PyRef ReadUnknown(PyObject* container, bool inOrder) {
    if (PyObject_HasAttrString(container, "keys")) {
        PyRef dict = Check(PyDict_New());
        Check(PyDict_Update(dict.Get(), container));
        return dict;
    }
    // An object with item access but no tp_iter counts too, as PySequence_Tuple can read it.
    bool isIterable = Py_TYPE(container)->tp_iter || PySequence_Check(container);
    // A buffer is one value.
    if (!isIterable || PyObject_CheckBuffer(container) || (inOrder && PyAnySet_Check(container)))
        throw EError("unsupported value type");
    return Check(PySequence_Tuple(container));
}

}  // namespace

PyRef ReadContainer(PyObject* container, bool inOrder) {
    switch (GetPythonType(container)) {
        case ptTuple:
        case ptList:
        case ptDict: return PyRef::Borrow(container);
        case ptArray: return Check(PySequence_Tuple(Check(PyObject_CallMethod(container, "tolist", nullptr)).Get()));
        case ptUnknown: return ReadUnknown(container, inOrder);
        // A str and None land here as well: "ab" becomes ("ab",) and is not split into characters.
        default: return Check(PyTuple_Pack(1, container));
    }
}

}  // namespace lumaris
