#include "python/Kinds.h"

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
    if (!arrayType) arrayType = reinterpret_cast<PyTypeObject*>(Check(PyObject_GetAttrString(module.Get(), "array")).Release());
}

TPythonType GetPythonTypeOfType(PyTypeObject* type) {
    // The order matters: bool is an int, a datetime is a date.
    const struct {
        PyTypeObject* Type;
        TPythonType Kind;
    } kinds[] = {
        {&PyType_Type, ptType}, {&PyBool_Type, ptBool}, {&PyLong_Type, ptLong}, {&PyUnicode_Type, ptUnicode},
        {&PyFloat_Type, ptFloat}, {&PyTuple_Type, ptTuple}, {&PyList_Type, ptList}, {&PyDict_Type, ptDict},
        {&PyBytes_Type, ptBytes}, {&BinaryType, ptBinary}, {arrayType, ptArray},
        {PyDateTimeAPI->DateTimeType, ptDateTime}, {PyDateTimeAPI->DateType, ptDate}, {PyDateTimeAPI->TimeType, ptTime},
        {&DbTypeType, ptDbType}, {&DescriptionType, ptDescription}, {&SpecificType, ptSpecific},
        {&NaNType, ptNaN}, {&InfinityType, ptInfinity}, {&NegInfinityType, ptNegInfinity},
    };
    for (auto& kind : kinds)
        if (type == kind.Type) return kind.Kind;
    for (auto& kind : kinds)
        if (kind.Kind < ptNaN && PyType_IsSubtype(type, kind.Type)) return kind.Kind;
    return type->tp_iternext ? ptIterator : ptUnknown;
}

TPythonType GetPythonType(PyObject* value) {
    if (!value) return ptUnknown;
    if (value == Py_None) return ptNone;
    TPythonType kind = GetPythonTypeOfType(Py_TYPE(value));
    return kind == ptUnknown && PyCallable_Check(value) ? ptCallable : kind;
}

std::string_view Utf8(PyObject* text) {
    Py_ssize_t size;
    const char* data = PyUnicode_AsUTF8AndSize(text, &size);
    if (!data) throw TPythonErrorSet();
    return {data, size_t(size)};
}

TPythonSequence::TPythonSequence(PyObject* container) : Kind(GetPythonType(container)) {
    PyRef list;
    switch (Kind) {
        case ptUnknown:
            return;
        case ptDict: {
            PyObject *key, *value;
            Py_ssize_t position = 0;
            while (PyDict_Next(container, &position, &key, &value)) {
                Names.emplace_back(PyUnicode_Check(key) ? Utf8(key) : std::string_view());
                Items.push_back(PyRef::Borrow(value));
            }
            return;
        }
        case ptArray:
            list = Check(PyObject_CallMethod(container, "tolist", nullptr));
            break;
        case ptTuple:
        case ptList:
        case ptIterator:
            list = Check(PySequence_Fast(container, "cannot read the parameters"));
            break;
        default:
            Items.push_back(PyRef::Borrow(container));
            return;
    }
    Py_ssize_t count = PySequence_Fast_GET_SIZE(list.Get());
    Items.reserve(size_t(count));
    for (Py_ssize_t i = 0; i < count; ++i) Items.push_back(PyRef::Borrow(PySequence_Fast_GET_ITEM(list.Get(), i)));
}

}  // namespace lumaris
