// The module object: functions, constants and types.
#include <cmath>
#include <ctime>

#include "base/Errors.h"
#include "base/Text.h"
#include "python/DateTime.h"
#include "python/Docs.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Pooling.h"
#include "python/System.h"
#include "python/Types.h"

namespace lumaris {

namespace {

constexpr char ModuleDoc[] =
    "Quorin Lumaris for Oracle\r\n\r\n"
    "Lumaris for Oracle is an implementation of the Python DB API 2.0 for Oracle databases.\r\n\r\n"
    "Connections and cursors\r\n"
    "    connection = oracle.connect(...)    methods: cursor, commit, rollback, close, addtypecast\r\n"
    "    cursor = connection.cursor()        methods: execute, executemany, callproc, fetchone, fetchmany,\r\n"
    "                                        fetchall, scroll, close, addtypecast, setinputsizes\r\n"
    "    help(connection) and help(cursor) tell more of them, help(oracle.connect) how to connect.\r\n\r\n"
    "Direct connection\r\n"
    "    With Direct=True the module speaks the server's network protocol itself: no Oracle\r\n"
    "    software is needed on the machine.\r\n\r\n"
    "Secure communication\r\n"
    "    UseSSH=True, SSHHostName and SSHUserName lead the connection through an SSH server; log in\r\n"
    "    with SSHClientKey or SSHPassword, and name the file of its key as SSHServerKey.\r\n"
    "    UseHttp=True and HttpUrl lead it through a tunnel script on a web server.\r\n"
    "    UseSSL=True speaks TLS with the server, whose certificate is checked; SSLCACert names the\r\n"
    "    file of an authority that the machine doesn't know.\r\n\r\n"
    "Version: " LUMARIS_VERSION
    "\r\n\r\n"
    "Homepage:\r\n    python/oracle";

constexpr char ConnectDoc[] =
    "Opens a connection to a database and returns it.\r\n\r\n"
    "SYNTAX\r\n"
    "    connect(connection string|connection parameters)\r\n\r\n"
    "ARGUMENTS\r\n"
    "    A string of pairs \"name=value\" separated by \";\", keyword arguments, or both:\r\n"
    "    Direct          True or False (default): without or with Oracle client software\r\n"
    "    Host            name or address of the server\r\n"
    "    HomeName        the Oracle home to use (client mode only)\r\n"
    "    Port            port of the listener (default 1521)\r\n"
    "    ServiceName     the database service (direct mode)\r\n"
    "    SID             the database instance, in place of ServiceName\r\n"
    "    UserName        the user\r\n"
    "    Password        the user's password\r\n"
    "    ConnectMode     Normal (default), SysOper, SysDBA, SysASM, SysBkp, SysDG or SysKM\r\n"
    "    Schema          the schema to work in\r\n"
    "    PoolId          the settings of `connection_pool` to use (default 0)\r\n"
    "    DisablePooling  True or False (default)\r\n\r\n"
    "RETURN VALUE\r\n"
    "    A connection object.";

// The connection type takes the arguments apart itself; a null result passes on with the error it
// set.
PyObject* Connect(PyObject*, PyObject* args, PyObject* keywords) {
    return PyObject_Call(reinterpret_cast<PyObject*>(&ConnectionType), args, keywords);
}
PyObject* Binary(PyObject*, PyObject* args) {
    return PyObject_Call(reinterpret_cast<PyObject*>(&BinaryType), args, nullptr);
}
PyObject* Point(PyObject*, PyObject* args, PyObject* keywords) {
    return PyObject_Call(reinterpret_cast<PyObject*>(&PointType), args, keywords);
}

// Needs no Guard, as nothing here throws: both calls report through the interpreter's error, and
// PyDate_FromDate refuses February 30 with a ValueError.
PyObject* Date(PyObject*, PyObject* args) {
    int year, month, day;
    if (!PyArg_ParseTuple(args, "iii", &year, &month, &day)) return nullptr;
    return PyDate_FromDate(year, month, day);
}

// Parts a number of seconds; the microseconds are rounded, but never up to a second.
struct TSeconds {
    explicit TSeconds(double seconds) {
        // Rounding down rather than towards zero keeps the fraction from being negative: -0.25
        // gives Whole -1 and 750,000 microseconds.
        double whole = std::floor(seconds);
        // The negated form also refuses NaN, for which the comparison is false. The bound keeps
        // infinities and values too large for int64_t away from the cast below.
        if (!(std::fabs(whole) < 1e15)) throw EConvertError("the time is out of range");
        Whole = int64_t(whole);
        // 0.9999997 would round to 1,000,000, which the datetime constructors refuse. The cap
        // makes it 999,999, so nothing has to be carried into Whole.
        Microseconds = std::min(int(std::nearbyint((seconds - whole) * 1e6)), 999'999);
    }
    int64_t Whole;
    int Microseconds;
};

// Time(10, 20, 30.25) calls datetime.time(10, 20, 30, 250000, None). A throw from TSeconds becomes
// a ProgrammingError in Guard, while an error of the constructor, such as the ValueError for hour
// 25, passes as it is.
PyObject* Time(PyObject*, PyObject* args) {
    int hour, minute;
    double seconds;
    PyObject* zone = Py_None;
    if (!PyArg_ParseTuple(args, "iid|O", &hour, &minute, &seconds, &zone)) return nullptr;
    return Guard("ProgrammingError", [&] {
        TSeconds second(seconds);
        // Calling the type leaves the check of the time zone to its constructor. "L" reads a long
        // long, hence the cast; a second that is too large reaches the constructor's range check
        // uncut.
        return PyObject_CallFunction(reinterpret_cast<PyObject*>(PyDateTimeAPI->TimeType), "iiLiO", hour, minute,
                                     (long long)second.Whole, second.Microseconds, zone);
    });
}

// All after the day may be left out: Timestamp(2024, 1, 31) is midnight without a time zone.
// Seconds are split and errors reported as in Time.
PyObject* Timestamp(PyObject*, PyObject* args) {
    int year, month, day, hour = 0, minute = 0;
    double seconds = 0;
    PyObject* zone = Py_None;
    if (!PyArg_ParseTuple(args, "iii|iidO", &year, &month, &day, &hour, &minute, &seconds, &zone)) return nullptr;
    return Guard("ProgrammingError", [&] {
        TSeconds second(seconds);
        return PyObject_CallFunction(reinterpret_cast<PyObject*>(PyDateTimeAPI->DateTimeType), "iiiiiLiO", year, month,
                                     day, hour, minute, (long long)second.Whole, second.Microseconds, zone);
    });
}

// The local time of an instant given in seconds since 1970 UTC.
template <class TBuild>
PyObject* FromTicks(PyObject* args, TBuild build) {
    double ticks;
    if (!PyArg_ParseTuple(args, "d", &ticks)) return nullptr;
    // The callers differ only in `build`, which gets the local time in parts and the microseconds.
    // For ticks of 1.25 the instant is 1 and the microseconds are 250,000.
    return Guard("ProgrammingError", [&] {
        TSeconds seconds(ticks);
        time_t instant = time_t(seconds.Whole);
        tm local;
        // Null means that the time can't be expressed in a tm. A year that fits there but lies
        // beyond 9999 is refused by `build`, whose null and ValueError pass through Guard.
        if (!localtime_r(&instant, &local)) throw EConvertError("the time is out of range");
        return build(local, seconds.Microseconds);
    });
}

PyObject* DateFromTicks(PyObject*, PyObject* args) {
    // A tm counts years from 1900 and months from 0, so 124 and 0 mean January 2024. The fraction
    // of a second is dropped.
    return FromTicks(args, [](const tm& t, int) { return PyDate_FromDate(t.tm_year + 1900, t.tm_mon + 1, t.tm_mday); });
}
PyObject* TimeFromTicks(PyObject*, PyObject* args) {
    return FromTicks(args,
                     [](const tm& t, int micro) { return PyTime_FromTime(t.tm_hour, t.tm_min, t.tm_sec, micro); });
}
// The result has no time zone attached, though its fields are in the local zone of the process.
PyObject* TimestampFromTicks(PyObject*, PyObject* args) {
    return FromTicks(args, [](const tm& t, int micro) {
        return PyDateTime_FromDateAndTime(t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec,
                                          micro);
    });
}

template <class TFunction>
PyCFunction AsFunction(TFunction function) {
    // A function with keywords takes three arguments, a PyCFunction two. The step through void
    // (*)() keeps compilers from warning about the cast, so nothing but METH_KEYWORDS in the table
    // ensures that the call matches the signature.
    return reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(function));
}

PyMethodDef functions[] = {{"connect", AsFunction(Connect), METH_VARARGS | METH_KEYWORDS, ConnectDoc},
                           {"Date", Date, METH_VARARGS, doc::Date},
                           {"Time", Time, METH_VARARGS, doc::Time},
                           {"Timestamp", Timestamp, METH_VARARGS, doc::Timestamp},
                           {"DateFromTicks", DateFromTicks, METH_VARARGS, doc::DateFromTicks},
                           {"TimeFromTicks", TimeFromTicks, METH_VARARGS, doc::TimeFromTicks},
                           {"TimestampFromTicks", TimestampFromTicks, METH_VARARGS, doc::TimestampFromTicks},
                           {"Binary", Binary, METH_VARARGS, doc::Binary},
                           {"Point", AsFunction(Point), METH_VARARGS | METH_KEYWORDS, doc::Point},
                           {}};

int openModules = 0;

// Runs when a module object is destroyed. The count lets several module objects share what
// OpenSystem set up; it is closed with the last of them.
void FreeModule(void*) {
    if (--openModules == 0) CloseSystem();
}

// The size of -1 declares that the module keeps its state in globals, which rules out a separate
// copy for each sub-interpreter.
PyModuleDef definition = {
    PyModuleDef_HEAD_INIT, "oracle", ModuleDoc, -1, functions, nullptr, nullptr, nullptr, FreeModule};

void ReadyTypes() {
    const struct {
        PyTypeObject* Type;
        const char* Name;
    } types[] = {
        {&ConnectionType, "connection"},
        {&CursorType, "cursor"},
        {&DescriptionType, "description"},
        {&BinaryType, "binary"},
        {&DbTypeType, "typecast"},
        {&SpecificType, "specific"},
        {&NaNType, "NaN"},
        {&InfinityType, "infinity"},
        {&NegInfinityType, "neginfinity"},
        {&ConnectionPoolType, "connection_pool"},
        {&ConnectionPoolingType, "connection_pool"},
        {&GeometricType, "geometric"},
        {&PointType, "point"},
    };
    if (!CreateExceptions()) throw EError("`Error` type object initialization failed");
    // A static type must be ready before an instance of it is made. For one that is ready already
    // the call returns at once, so a repeated import can pass here again.
    for (auto& type : types)
        if (PyType_Ready(type.Type) < 0) throw EError(Format("`%s` type object initialization failed", type.Name));
}

// The order counts: ReadyTypes must come before AddExceptions, which needs the classes, and before
// ConnectionPooling, which allocates an instance of a static type. When a step throws, `module`
// gives up its reference to the half-filled module.
PyObject* CreateModule() {
    OpenSystem();
    ImportDateTime();
    InitKinds();
    ReadyTypes();
    PyRef module = Check(PyModule_Create(&definition));
    // Counted as soon as the module exists, because its destruction after a later failure runs
    // FreeModule, which counts down.
    ++openModules;
    if (!AddExceptions(module.Get())) throw TPythonErrorSet();
    AddDbTypes(module.Get());
    Check(PyModule_AddObjectRef(module.Get(), "connection_pool", ConnectionPooling()));
    // By these DB-API globals a generic caller adapts itself: level 2 lets threads share
    // connections but not cursors, and "named" means placeholders such as :id.
    Check(PyModule_AddStringConstant(module.Get(), "apilevel", "2.0"));
    Check(PyModule_AddIntConstant(module.Get(), "threadsafety", 2));
    Check(PyModule_AddStringConstant(module.Get(), "paramstyle", "named"));
    Check(PyModule_AddStringConstant(module.Get(), "version", LUMARIS_VERSION));
    return module.Release();
}

}  // namespace

}  // namespace lumaris

// "ImportError" is in no row of the exception table, so ClassForError yields Python's own class.
// An error that the interpreter has set already is left as it is.
PyMODINIT_FUNC PyInit_oracle() {
    return lumaris::Guard("ImportError", [] { return lumaris::CreateModule(); });
}
