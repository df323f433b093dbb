// The type objects of the DB-API, each a family of database types, and the special
// numbers NaN and Infinity.
#include "base/Errors.h"
#include "base/Text.h"
#include "oracle/DataTypes.h"
#include "python/Errors.h"
#include "python/Types.h"
#include "typemap/MapRules.h"

namespace lumaris {

namespace {

// Builds the objects against which a column's type code is tested with `in`, and the NaN and
// Infinity objects. AddDbTypes fills the module: for each entry of families, NewDbType looks up
// the names of the codes and stores them in a dict. Length, indexing, `in` and str() then read
// that dict through DbTypeValues, which gives None for an object without one. The special numbers
// carry no data, so identity or type is all that tells them apart. The types must be ready for
// tp_alloc before AddDbTypes runs.
struct TDbType {
    PyObject_HEAD
    const char* Name;
    PyObject* Values;  // code -> name of the database type
};
TDbType* AsDbType(PyObject* object) { return reinterpret_cast<TDbType*>(object); }

// The order of the codes is visible from Python: the dict keeps insertion order, so
// oracle.BINARY[0] is the pair for dbtRaw. A code listed twice in a family would collapse into one
// entry.
struct {
    const char* Name;
    std::initializer_list<uint16_t> Codes;
} const families[] = {
    {"STRING", {dbtChar, dbtVarchar2, dbtNChar, dbtNVarchar2, dbtLong, dbtClob, dbtNClob, dbtCFile}},
    {"BINARY", {dbtRaw, dbtLongRaw, dbtBlob, dbtBFile}},
    {"NUMBER", {dbtNumber, dbtInteger, dbtFloat, dbtBinaryFloat, dbtBinaryDouble}},
    {"DATETIME", {dbtDate, dbtTimeStamp, dbtTimeStampTZ, dbtTimeStampLTZ}},
    {"ROWID", {dbtRowId, dbtURowId}},
    {"SPECIFIC", {dbtIntervalYM, dbtIntervalDS, dbtCursor, dbtObject, dbtReference, dbtXML, dbtAnyData, dbtLabel}},
};

// Values is null when the object came from tp_new, or when NewDbType threw halfway; Py_CLEAR
// accepts that. Name points to a string literal and isn't freed.
void FreeDbType(PyObject* self) {
    Py_CLEAR(AsDbType(self)->Values);
    Py_TYPE(self)->tp_free(self);
}

PyObject* DbTypeText(PyObject* self) { return PyObject_Str(DbTypeValues(self)); }
// The dict check covers objects without Values, where DbTypeValues gives None: they count as
// empty.
Py_ssize_t DbTypeLength(PyObject* self) {
    return PyDict_Check(DbTypeValues(self)) ? PyDict_GET_SIZE(DbTypeValues(self)) : 0;
}

PyObject* DbTypeItem(PyObject* self, Py_ssize_t index) {
    PyObject *key, *value;
    Py_ssize_t position = 0, left = index;
    // A dict has no access by position, so this walks it from the start. For index 1 the first
    // entry lowers left to 0 and the second is returned. The length test comes before PyDict_Next,
    // which must not be handed None.
    while (left >= 0 && DbTypeLength(self) > index && PyDict_Next(DbTypeValues(self), &position, &key, &value))
        if (left-- == 0) return PyTuple_Pack(2, key, value);
    // Has to be an IndexError: a Python loop over the object asks for items 0, 1, 2 and so on
    // until it gets one.
    PyErr_SetString(PyExc_IndexError, "index out of range");
    return nullptr;
}

// An int is looked up as a key, a str is compared with the type names one by one, exactly as
// spelled. The result is 1, 0, or -1 with a Python error set.
int DbTypeContains(PyObject* self, PyObject* value) {
    return Guard("NotSupportedError", -1, [&] {
        // Tested before the length, so that a wrong type raises for an empty object too.
        if (!PyLong_Check(value) && !PyUnicode_Check(value)) Raise("NotSupportedError", "incorrect argument type");
        if (DbTypeLength(self) == 0) return 0;
        if (PyLong_Check(value)) return PyDict_Contains(DbTypeValues(self), value);
        PyRef names = Check(PyDict_Values(DbTypeValues(self)));
        return PySequence_Contains(names.Get(), value);
    });
}

// T_OBJECT reads a null Values as None, in line with DbTypeValues.
PyMemberDef dbTypeMembers[] = {{"name", T_STRING, offsetof(TDbType, Name), READONLY, "The name of the type object."},
                               {"values", T_OBJECT, offsetof(TDbType, Values), READONLY,
                                "The database type codes of the family with their names."},
                               {}};

PySequenceMethods dbTypeSequence = [] {
    PySequenceMethods methods{};
    methods.sq_length = DbTypeLength;
    methods.sq_item = DbTypeItem;
    methods.sq_contains = DbTypeContains;
    return methods;
}();

// Equality is identity here, so NaN == NaN is True, unlike for floats. Ordering such as NaN < 1
// gives False instead of a TypeError.
PyObject* CompareNaN(PyObject* self, PyObject* other, int operation) {
    return PyBool_FromLong(operation == Py_EQ ? self == other : operation == Py_NE && self != other);
}

PyObject* negInfinity = nullptr;  // the only one; no attribute of the module names it
// Gives a new reference to one shared object, so that two results of -Infinity are identical.
// AddDbTypes must have made it before.
PyObject* NegateInfinity(PyObject*) { return Py_NewRef(negInfinity); }
PyNumberMethods infinityNumber = [] {
    PyNumberMethods methods{};
    methods.nb_negative = NegateInfinity;
    return methods;
}();

PyTypeObject SpecialNumber(const char* name, const char* doc) {
    PyTypeObject type = NewType(name, sizeof(PyObject), doc);
    type.tp_new = PyType_GenericNew;
    return type;
}

PyRef NewDbType(const char* name, std::initializer_list<uint16_t> codes) {
    // tp_alloc zeroes the fields, so if a later step throws, self is freed with Values still null.
    PyRef self = Check(DbTypeType.tp_alloc(&DbTypeType, 0));
    PyRef values = Check(PyDict_New());
    for (uint16_t code : codes) {
        const TDBTypeInfo* info = TDBTypeInfos::Instance().FindTypeInfo(code);
        if (!info) throw EError(Format("cannot find type info for %d", code));
        PyRef key = Check(PyLong_FromLong(code));
        PyRef value = Check(PyUnicode_FromString(info->DBTypeName.c_str()));
        // PyDict_SetItem takes references of its own; key and value drop theirs at the end of each
        // round.
        Check(PyDict_SetItem(values.Get(), key.Get(), value.Get()));
    }
    AsDbType(self.Get())->Name = name;
    // The object takes over the reference to the finished dict, which FreeDbType gives back.
    AsDbType(self.Get())->Values = values.Release();
    return self;
}

}  // namespace

// The reference is borrowed: it holds as long as dbType does, and callers must not release it.
PyObject* DbTypeValues(PyObject* dbType) {
    PyObject* values = AsDbType(dbType)->Values;
    return values ? values : Py_None;
}

void AddDbTypes(PyObject* module) {
    // PyModule_AddObjectRef doesn't take over the reference. The temporary releases its own after
    // the call, and the module's keeps the object alive.
    for (auto& family : families)
        Check(PyModule_AddObjectRef(module, family.Name, NewDbType(family.Name, family.Codes).Get()));
    Check(PyModule_AddObjectRef(module, "binary", reinterpret_cast<PyObject*>(&BinaryType)));
    Check(PyModule_AddObjectRef(module, "NaN", Check(NaNType.tp_alloc(&NaNType, 0)).Get()));
    Check(PyModule_AddObjectRef(module, "Infinity", Check(InfinityType.tp_alloc(&InfinityType, 0)).Get()));
    // The test keeps the existing object if the function runs again, so that earlier results of
    // -Infinity stay identical to later ones.
    if (!negInfinity) negInfinity = Check(NegInfinityType.tp_alloc(&NegInfinityType, 0)).Release();
}

PyTypeObject DbTypeType = [] {
    PyTypeObject type =
        NewType("oracle.dbtype", sizeof(TDbType),
                "Type objects are used to establish type correspondence.\n\n"
                "STRING, BINARY, NUMBER, DATETIME and ROWID each stand for a family of database types:\n"
                "`column.type_code in oracle.STRING` tells whether a column holds text.");
    type.tp_new = PyType_GenericNew;
    type.tp_dealloc = FreeDbType;
    type.tp_str = DbTypeText;
    type.tp_as_sequence = &dbTypeSequence;
    type.tp_members = dbTypeMembers;
    return type;
}();

PyTypeObject SpecificType =
    NewType("oracle.specific", sizeof(PyObject), "The base of values that only this database has.");

PyTypeObject NaNType = [] {
    PyTypeObject type = SpecialNumber("oracle.NaN", "The type of `oracle.NaN`, which equals only itself.");
    type.tp_richcompare = CompareNaN;
    // Must be set by hand: a type that defines tp_richcompare without tp_hash becomes unhashable.
    // Hashing by address agrees with comparison by identity.
    type.tp_hash = PyBaseObject_Type.tp_hash;
    return type;
}();

PyTypeObject InfinityType = [] {
    PyTypeObject type = SpecialNumber("oracle.Infinity", "The type of `oracle.Infinity`.");
    type.tp_as_number = &infinityNumber;
    return type;
}();

PyTypeObject NegInfinityType = SpecialNumber("oracle.-Infinity", "The type of `-oracle.Infinity`.");

}  // namespace lumaris
