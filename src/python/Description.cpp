// The items of `cursor.description`: sequences of seven values with names.
#include "base/Text.h"
#include "python/Errors.h"
#include "python/Types.h"
#include "typemap/MapRules.h"

namespace lumaris {

namespace {

// Makes and serves the objects that describe one result column each, readable by position like a
// tuple or by attribute name. NewDescription fills a TDescription, taking over the references it
// is given; FreeDescription releases them. Indexing, unpacking and repr() go through
// DescriptionItem, while the attributes read the same fields directly through the member table. A
// null field shows as None on both ways.
TDescription* AsDescription(PyObject* object) { return reinterpret_cast<TDescription*>(object); }

// Fields may be null, in an object from tp_new or one whose name couldn't be made. TypeCode is a
// plain int and needs no release.
void FreeDescription(PyObject* self) {
    TDescription* description = AsDescription(self);
    for (PyObject** member : {&description->Name, &description->DisplaySize, &description->InternalSize,
                              &description->Precision, &description->Scale, &description->NullOk})
        Py_CLEAR(*member);
    Py_TYPE(self)->tp_free(self);
}

// The DB-API fixes seven items, so `name, type_code, *rest = column` works.
Py_ssize_t DescriptionLength(PyObject*) { return 7; }

PyObject* DescriptionItem(PyObject* self, Py_ssize_t index) {
    const TDescription* description = AsDescription(self);
    // The code is stored as a C int, so a Python int is made on request. The nullptr in the table
    // below holds its place, so that the other items keep their index.
    if (index == 1) return PyLong_FromLong(description->TypeCode);
    PyObject* items[] = {description->Name,        nullptr,
                         description->DisplaySize, description->InternalSize,
                         description->Precision,   description->Scale,
                         description->NullOk};
    // Python adds the length to a negative index before the call: -1 arrives as 6 and gives
    // NullOk, -8 arrives as -1 and ends here. The IndexError also ends a loop over the items.
    if (index < 0 || index > 6) {
        PyErr_SetString(PyExc_IndexError, "index out of range");
        return nullptr;
    }
    return Py_NewRef(items[index] ? items[index] : Py_None);
}

PyObject* DescriptionRepr(PyObject* self) {
    return Guard("ProgrammingError", [&] {
        TDescription* description = AsDescription(self);
        std::string typeName;
        // A code without type info is shown as the bare number, since typeName stays empty.
        if (const TDBTypeInfo* info = TDBTypeInfos::Instance().FindTypeInfo(uint16_t(description->TypeCode)))
            typeName = " (" + AsciiUpper(info->DBTypeName) + ")";
        // Gives an owned reference. The temporaries live until PyUnicode_FromFormat has returned,
        // so its %S arguments stay valid.
        auto part = [&](Py_ssize_t index) { return Check(DescriptionItem(self, index)); };
        return PyUnicode_FromFormat(
            "<description object at %p; name=\"%S\", type_code=%d%s, display_size=%S, internal_size=%S, "
            "precision=%S, scale=%S, null_ok=%S>",
            self, part(0).Get(), description->TypeCode, typeName.c_str(), part(2).Get(), part(3).Get(), part(4).Get(),
            part(5).Get(), part(6).Get());
    });
}

PyMemberDef members[] = {
    {"name", T_OBJECT, offsetof(TDescription, Name), READONLY, "The name of the column in the rowset."},
    {"type_code", T_INT, offsetof(TDescription, TypeCode), READONLY, "The database type code."},
    {"display_size", T_OBJECT, offsetof(TDescription, DisplaySize), READONLY,
     "The actual length of the column in characters for a character column,\r\n`None` otherwise."},
    {"internal_size", T_OBJECT, offsetof(TDescription, InternalSize), READONLY,
     "The size in bytes used by the connector to store the column data."},
    {"precision", T_OBJECT, offsetof(TDescription, Precision), READONLY,
     "The total number of significant digits for a numeric column,\r\n`None` otherwise."},
    {"scale", T_OBJECT, offsetof(TDescription, Scale), READONLY,
     "The number of digits in the fractional part for a numeric column,\r\n`None` otherwise."},
    {"null_ok", T_OBJECT, offsetof(TDescription, NullOk), READONLY,
     "`True` if the corresponding database column accepts `NULL` values,\r\n`False` otherwise."},
    {}};

// Length and item are enough for indexing, unpacking and loops. No mapping slot is set here, so a
// slice such as column[2:4] isn't served by these.
PySequenceMethods sequence = [] {
    PySequenceMethods methods{};
    methods.sq_length = DescriptionLength;
    methods.sq_item = DescriptionItem;
    return methods;
}();

}  // namespace

// Takes over the references to displaySize, internalSize, precision and scale, even when it fails,
// so the caller must not release them. Null is allowed and reads as None. On failure it returns
// nullptr with the Python error set and doesn't throw.
PyObject* NewDescription(std::string_view name, int typeCode, PyObject* displaySize, PyObject* internalSize,
                         PyObject* precision, PyObject* scale, bool nullOk) {
    PyObject* self = DescriptionType.tp_alloc(&DescriptionType, 0);
    if (!self) {
        // No object exists yet to own the arguments, so they are released one by one.
        for (PyObject* argument : {displaySize, internalSize, precision, scale}) Py_XDECREF(argument);
        return nullptr;
    }
    TDescription* description = AsDescription(self);
    description->TypeCode = typeCode;
    description->DisplaySize = displaySize;
    description->InternalSize = internalSize;
    description->Precision = precision;
    description->Scale = scale;
    description->NullOk = Py_NewRef(nullOk ? Py_True : Py_False);
    // "replace" puts U+FFFD for bytes that aren't valid UTF-8, so an odd column name doesn't make
    // the whole description fail.
    description->Name = PyUnicode_DecodeUTF8(name.data(), Py_ssize_t(name.size()), "replace");
    // By now the object owns the four arguments, and freeing it releases them. Py_CLEAR also sets
    // self to null, which becomes the result.
    if (!description->Name) Py_CLEAR(self);
    return self;
}

PyTypeObject DescriptionType = [] {
    PyTypeObject type =
        NewType("description", sizeof(TDescription), "Describes a column in a rowset returned by the cursor.");
    type.tp_new = PyType_GenericNew;
    type.tp_dealloc = FreeDescription;
    type.tp_repr = DescriptionRepr;
    type.tp_as_sequence = &sequence;
    type.tp_members = members;
    return type;
}();

}  // namespace lumaris
