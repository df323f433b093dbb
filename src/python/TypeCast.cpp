/*
 * Turns the arguments of `addtypecast` into calls of `add`, one for each rule. The optional second
 * argument is resolved once into a target type and length; then the kind of the first argument
 * decides how its columns are walked. A column goes through AddItem, which sends a name straight
 * to `add` and a code through the check in AddByCode. Wrong input raises ProgrammingError at the
 * item where it is found.
 */
#include "python/TypeCast.h"

#include "memdata/DataTypes.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Types.h"
#include "typemap/MapRules.h"

namespace lumaris {

namespace {

struct TTarget {
    uint16_t DataType = 0;
    int32_t Length = -1;
};

// What a Python type, or a length of text, asks for; false when it is neither.
bool ResolveType(PyObject* type, TTarget& target) {
    if (!type) return false;
    // A number stands for text of that length: 20 gives fdtString with length 20, and anything
    // above INT32_MAX is cut to it.
    if (GetPythonType(type) == ptLong) {
        long length = PyLong_AsLong(type);
        if (PyErr_Occurred()) throw TPythonErrorSet();
        target = {fdtString, int32_t(std::min<long>(length, INT32_MAX))};
        return true;
    }
    if (!PyType_Check(type)) return false;
    switch (GetPythonTypeOfType(reinterpret_cast<PyTypeObject*>(type))) {
        case ptLong: target.DataType = fdtInt64; break;
        case ptFloat: target.DataType = fdtFloat; break;
        case ptUnicode: target.DataType = fdtString; break;
        case ptBytes: target.DataType = fdtBytes; break;
        case ptBinary: target.DataType = fdtBlob; break;
        case ptDate: target.DataType = fdtDate; break;
        case ptTime: target.DataType = fdtTime; break;
        case ptDateTime: target.DataType = fdtSQLTimeStamp; break;
        case ptBool: target.DataType = fdtBoolean; break;
        default: return false;
    }
    return true;
}

void AddByCode(long code, const TTarget& target, const TAddTypeCast& add) {
    // Code 0 has to be refused here, because AddItem passes 0 to `add` to say that the rule goes
    // by name.
    if (code <= 0 || code > UINT16_MAX || !TDBTypeInfos::Instance().FindTypeInfo(uint16_t(code)))
        Raise("ProgrammingError", "invalid database type");
    add({}, uint16_t(code), target.DataType, target.Length);
}

long CodeOf(PyObject* value) {
    int overflow = 0;
    long code = PyLong_Check(value) ? PyLong_AsLongAndOverflow(value, &overflow) : -1;
    // No integer and one too large for a long both become -1, which AddByCode then refuses as an
    // invalid database type.
    return overflow ? -1 : code;
}

void AddItem(PyObject* item, const TTarget& target, const TAddTypeCast& add) {
    switch (GetPythonType(item)) {
        case ptLong: return AddByCode(CodeOf(item), target, add);
        case ptUnicode: return add(Utf8(item), 0, target.DataType, target.Length);
        case ptDescription: return AddByCode(reinterpret_cast<TDescription*>(item)->TypeCode, target, add);
        default: Raise("ProgrammingError", "incorrect argument type");
    }
}

}  // namespace

void AddTypeCastRules(PyObject* args, const TAddTypeCast& add) {
    Py_ssize_t count = PyTuple_GET_SIZE(args);
    if (count < 1 || count > 2) Raise("ProgrammingError", "incorrect number of arguments");
    PyObject* columns = PyTuple_GET_ITEM(args, 0);
    TPythonType kind = GetPythonType(columns);
    TTarget target;
    // Only a dict may do without a second argument, since each of its values brings its own type.
    if (!ResolveType(count == 2 ? PyTuple_GET_ITEM(args, 1) : nullptr, target) && kind != ptDict)
        Raise("ProgrammingError", "invalid python type");

    PyObject *key, *value;
    Py_ssize_t position = 0;
    switch (kind) {
        case ptTuple:
        case ptList: {
            for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(columns); ++i)
                AddItem(PySequence_Fast_GET_ITEM(columns, i), target, add);
            break;
        }
        case ptDict:
            while (PyDict_Next(columns, &position, &key, &value)) {
                // A fresh target for each entry keeps a length from leaking into the next one:
                // {"A": 10, "B": int} gives A fdtString with 10, and B fdtInt64 with -1.
                TTarget own;
                if (!ResolveType(value, own)) Raise("ProgrammingError", "invalid python type");
                AddItem(key, own, add);
            }
            break;
        case ptDbType:
            if (PyDict_Check(DbTypeValues(columns)))
                while (PyDict_Next(DbTypeValues(columns), &position, &key, &value)) AddByCode(CodeOf(key), target, add);
            break;
        // A single column, not in a list. AddItem raises for whatever is no number, text or
        // description.
        default: AddItem(columns, target, add);
    }
}

}  // namespace lumaris
