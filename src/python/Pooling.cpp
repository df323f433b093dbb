/*
 * Keeps the settings of the connection pools and shows them to Python through objects that carry
 * only a pool's number. Reading or setting a pool's value goes through PoolOf to FindOrCreatePool,
 * so objects with the same number share their settings, and a pool comes into being when it is
 * first asked for. The module's own object stands for pool 0, gives the others by index and alone
 * has the switch for pooling as a whole.
 */
#include "python/Pooling.h"

#include <algorithm>

#include "base/Errors.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Types.h"

namespace lumaris {

namespace {

bool enabled = false;
std::map<int32_t, TPythonConnectionPool>& Pools() {
    // The map is never destroyed, so references to pools hold until the process ends. Adding a
    // pool doesn't move the others, as std::map keeps its elements in place.
    static auto& pools = *new std::map<int32_t, TPythonConnectionPool>;
    return pools;
}

struct TPoolObject {
    PyObject_HEAD
    long Id;
};
TPythonConnectionPool& PoolOf(PyObject* self) {
    // The cast loses nothing: PoolItem lets no number above INT32_MAX into Id, and the module's
    // own object has 0.
    return FindOrCreatePool(int32_t(reinterpret_cast<TPoolObject*>(self)->Id));
}
const char* BoolText(bool value) { return value ? "True" : "False"; }

// One of the three whole-number settings.
struct TNumberSetting {
    // Through this pointer one getter and one setter serve all three settings; `attributes` hands
    // them the right entry as the closure.
    int32_t TPythonConnectionPool::*Member;
    const char* NegativeError;
};
TNumberSetting minSize{&TPythonConnectionPool::MinSize, "Invalid pool size"};
TNumberSetting maxSize{&TPythonConnectionPool::MaxSize, "Invalid value"};
TNumberSetting lifetime{&TPythonConnectionPool::Lifetime, "Invalid connection lifetime"};

// Null is how the interpreter asks a setter to delete. True is refused for a number, since its
// kind is ptBool, although Python counts it as an int. Both errors are set before the throw, so
// Guard doesn't turn them into an OperationalError.
void CheckKind(PyObject* value, TPythonType kind) {
    if (!value) Raise(PyExc_TypeError, "cannot delete the setting");
    if (GetPythonType(value) != kind) Raise("ProgrammingError", "invalid param type");
}

PyObject* GetNumber(PyObject* self, void* setting) {
    return PyLong_FromLong(PoolOf(self).*static_cast<TNumberSetting*>(setting)->Member);
}
int SetNumber(PyObject* self, PyObject* value, void* closure) {
    return Guard("OperationalError", -1, [&] {
        auto setting = static_cast<TNumberSetting*>(closure);
        CheckKind(value, ptLong);
        int overflow;
        long long number = PyLong_AsLongLongAndOverflow(value, &overflow);
        if (number < 0 || overflow < 0) throw EError(setting->NegativeError);
        // The member has 32 bits: 2147483647 is the largest number taken, and 3000000000 ends
        // here.
        if (overflow > 0 || number > INT32_MAX) throw EError("Invalid value");
        PoolOf(self).*setting->Member = int32_t(number);
        return 0;
    });
}

PyObject* GetValidate(PyObject* self, void*) { return PyBool_FromLong(PoolOf(self).Validate); }
int SetValidate(PyObject* self, PyObject* value, void*) {
    return Guard("OperationalError", -1, [&] {
        CheckKind(value, ptBool);
        // Past CheckKind the value is one of the two bool objects, so comparing addresses is
        // enough.
        PoolOf(self).Validate = value == Py_True;
        return 0;
    });
}

PyObject* GetEnabled(PyObject*, void*) { return PyBool_FromLong(enabled); }
int SetEnabled(PyObject*, PyObject* value, void*) {
    return Guard("OperationalError", -1, [&] {
        CheckKind(value, ptBool);
        enabled = value == Py_True;
        return 0;
    });
}

PyObject* PoolRepr(PyObject* self) {
    const TPythonConnectionPool& pool = PoolOf(self);
    return PyUnicode_FromFormat("<connection_pool object at %p; size = %d, max_connections = %d, lifetime = %d>", self,
                                pool.MinSize, pool.MaxSize, pool.Lifetime);
}

PyObject* PoolingRepr(PyObject* self) {
    const TPythonConnectionPool& pool = PoolOf(self);
    return PyUnicode_FromFormat(
        "<connection_pool object at %p; enabled=%s, size = %d, max_connections = %d, lifetime = %d, validate = %s>",
        self, BoolText(enabled), pool.MinSize, pool.MaxSize, pool.Lifetime, BoolText(pool.Validate));
}

// Makes a new object at each call: connection_pool[3] taken twice gives two objects over the same
// settings. The pool itself isn't created here, only when its settings are first read or set.
PyObject* PoolItem(PyObject*, Py_ssize_t index) {
    if (index < 0 || index > INT32_MAX) {
        PyErr_SetString(PyExc_IndexError, "index out of range");
        return nullptr;
    }
    PyObject* pool = ConnectionPoolType.tp_alloc(&ConnectionPoolType, 0);
    if (pool) reinterpret_cast<TPoolObject*>(pool)->Id = long(index);
    return pool;
}

// There is a pool for every number: going through them would never end.
PyObject* RefuseIteration(PyObject*) {
    PyErr_SetString(PyExc_TypeError, "'connection_pool' object is not iterable");
    return nullptr;
}
// The comma drops the null and returns -1, by which sq_contains reports an error.
int RefuseContains(PyObject* self, PyObject*) { return RefuseIteration(self), -1; }

PyMemberDef members[] = {{"id", T_LONG, offsetof(TPoolObject, Id), READONLY, "The number of the pool."}, {}};

// `enabled` must stay behind the other four, because ConnectionPoolType copies the entries by
// position.
PyGetSetDef attributes[] = {
    {"min_size", GetNumber, SetNumber, "The number of idle connections to keep.", &minSize},
    {"max_size", GetNumber, SetNumber, "The number of idle connections to keep at most.", &maxSize},
    {"lifetime", GetNumber, SetNumber, "Milliseconds after which a connection is not used again; 0: no limit.",
     &lifetime},
    {"validate", GetValidate, SetValidate, "Whether a connection is tested before it is used again.", nullptr},
    {"enabled", GetEnabled, SetEnabled, "Whether connections made from now on are pooled.", nullptr},
    {}};

PySequenceMethods poolingSequence = [] {
    PySequenceMethods methods{};
    // With no sq_length set, the interpreter can't count a negative index from the end; -1 reaches
    // PoolItem as it is and is refused there.
    methods.sq_item = PoolItem;
    methods.sq_contains = RefuseContains;
    return methods;
}();

}  // namespace

bool PoolingEnabled() { return enabled; }
TPythonConnectionPool& FindOrCreatePool(int32_t id) { return Pools()[id]; }

PyObject* ConnectionPooling() {
    // Made once, at the first call, by which time the type must be ready. tp_alloc fills the
    // object with zeros, so its Id is 0. Callers get a borrowed reference.
    static PyObject* pooling = ConnectionPoolingType.tp_alloc(&ConnectionPoolingType, 0);
    return pooling;
}

PyTypeObject ConnectionPoolType = [] {
    PyTypeObject type = NewType("connection_pool", sizeof(TPoolObject), "The settings of one connection pool.");
    type.tp_repr = PoolRepr;
    type.tp_members = members;
    // All but `enabled`, which belongs to the module's object only.
    static PyGetSetDef own[5];
    // The fifth element stays zero and ends the table.
    std::copy(attributes, attributes + 4, own);
    type.tp_getset = own;
    return type;
}();

PyTypeObject ConnectionPoolingType = [] {
    PyTypeObject type = NewType("connection_pool", sizeof(TPoolObject),
                                "Switches connection pooling on, and holds the settings of pool 0.\n\n"
                                "`connection_pool[n]` gives the settings for connections with PoolId=n.");
    type.tp_repr = PoolingRepr;
    // Without this slot the interpreter would go through the object by calling sq_item with 0, 1,
    // 2 and so on.
    type.tp_iter = RefuseIteration;
    type.tp_as_sequence = &poolingSequence;
    type.tp_members = members;
    type.tp_getset = attributes;
    return type;
}();

}  // namespace lumaris
