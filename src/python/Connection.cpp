/*
 * Holds one database session for Python, natively as TPythonConnection and outwardly as the Python
 * type `connection`. InitConnection joins the arguments into one connection string, and Open
 * applies it, may exchange the core for a pooled one, connects and sets the conversion rules.
 * Python calls then pass through OpenConnection, which refuses a closed or inherited session,
 * while Guard turns C++ failures into Python errors. Two flags carry the transaction: autoCommit_
 * is what the user chose, and core_->AutoCommit is false while a transaction is open. Cursors are
 * listed as bare pointers and must be closed before the core goes.
 */
#include "python/Connection.h"

#include <array>

#include "access/ConnectionPool.h"
#include "base/Text.h"
#include "oracle/ConnectionString.h"
#include "python/Cursor.h"
#include "python/Docs.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Pooling.h"
#include "python/System.h"
#include "python/TypeCast.h"
#include "python/Types.h"

namespace lumaris {

namespace {

// Properties that the Python connection keeps for itself; the core has the others.
enum { PropAutoCommit = 50002, PropDisablePooling = 50003, PropPoolId = 50004 };

// Declares the parameters whose values live in TPythonConnection beside those of the core. Values
// travel through the two callbacks, so the builder itself needs no knowledge of who keeps them.
class TPythonOracleConnectionStringBuilder final : public TConnectionStringBuilder {
public:
    TPythonOracleConnectionStringBuilder(TGetProp getProp, TSetProp setProp)
        : TConnectionStringBuilder(getProp, setProp) {
        static constexpr std::array<std::string_view, 2> timeKinds{"tkLocal", "tkUTC"};
        AddParam({ppNormal, "DisablePooling", {"disable_pooling"}, PropDisablePooling, ptBoolean, false, {}, {}});
        AddParam({ppNormal, "PoolId", {"pool_id"}, PropPoolId, ptInteger, 0, {}, {}});
        AddParam({ppNormal, "Autocommit", {}, PropAutoCommit, ptBoolean, true, {}, {}});
        AddParam({ppNormal, "TimeKind", {}, TQVConnection::PropTimeKind, ptEnum, 0, timeKinds, "tk"});
        // The names DSN, Data Source and Server all lead to the one property PropServer.
        AddParam({ppNormal, "DSN", {"Data Source", "Server"}, TQVConnection::PropServer, ptString, "", {}, {}});
        SetExtBuilder(std::make_unique<TOraConnectionStringBuilder>(getProp, setProp));
    }

protected:
    // Lets a caller pass a fixed set of names without values, even if no parameter is declared for
    // them: `HOST=""` is accepted here, while `HOST="db1"` gets false.
    bool IsUnknownParamAllowed(std::string_view name, std::string_view value) const override {
        for (std::string_view known : {"DSN", "HOST", "PORT", "USER", "PASSWORD", "DATABASE"})
            if (value.empty() && SameText(name, known)) return true;
        return false;
    }
};

}  // namespace

TPythonConnection::TPythonConnection() : core_(std::make_unique<TOCIConnection>()) {
    // InTransaction reads this flag as "nothing is open", so a new connection starts outside a
    // transaction.
    core_->AutoCommit = true;
    // The callbacks capture `this` and look up core_ at each call, so they still reach the right
    // core after ApplyPooling has exchanged it. The connection object must therefore stay at its
    // address.
    builder_ = std::make_unique<TPythonOracleConnectionStringBuilder>(
        [this](int code) { return GetProp(code); }, [this](int code, const TVariant& value) { SetProp(code, value); });
}

TPythonConnection::~TPythonConnection() {
    try {
        // After an earlier Close this finds no cursors and no core and does nothing. An exception
        // that left a destructor would end the process, so it stops here.
        Close();
    } catch (...) {  // nobody is left to tell
    }
}

// Answers the codes that belong to this class from its own fields and hands the others to the
// core. SetProp must divide them the same way, or a value would be written in one place and read
// from another.
TVariant TPythonConnection::GetProp(int code) {
    switch (code) {
        case PropAutoCommit: return autoCommit_;
        case PropDisablePooling: return disablePooling_;
        case PropPoolId: return poolId_;
        default: return core_->GetProp(code);
    }
}

void TPythonConnection::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropAutoCommit: autoCommit_ = value.AsBool(); break;
        case PropDisablePooling: disablePooling_ = value.AsBool(); break;
        case PropPoolId: poolId_ = value.AsInt32(); break;
        default: core_->SetProp(code, value);
    }
}

// The order matters. Applying the string fills poolId_ and disablePooling_, which ApplyPooling
// reads; that may replace core_, so connecting and setting the rules have to come after it.
void TPythonConnection::Open(const std::string& connectionString) {
    builder_->SetConnectionString(connectionString);
    ApplyPooling();
    core_->Connect();
    ResetTypeMap();
}

void TPythonConnection::ApplyPooling() {
    // Pooling needs both the module's switch and this connection's consent; otherwise the core
    // made by the constructor stays and pooled_ remains false.
    if (!PoolingEnabled() || disablePooling_) return;
    const TPythonConnectionPool& settings = FindOrCreatePool(poolId_);
    TQVConnectionParameters parameters{poolId_,           builder_->GetConnectionString(),
                                       settings.MinSize,  settings.MaxSize,
                                       settings.Lifetime, settings.Validate};
    // The address is noted before core_ is moved away. If the manager gives back the same object,
    // the connection doesn't count as pooled; a different address means that it came from the
    // pool.
    TQVConnection* own = core_.get();
    core_ = PoolManager().GetConnection(parameters, std::move(core_));
    pooled_ = core_.get() != own;
}

void TPythonConnection::CheckOwner() const {
    if (IsInherited()) Raise("InterfaceError", "the connection belongs to the process that opened it");
}

// The way out for a forked child. Each cursor takes itself off cursors_ in its Close, which is
// what ends the loop. The core then loses its link to the pool, so that nothing is returned to it
// from here.
void TPythonConnection::LeaveToParent() {
    while (!cursors_.empty()) cursors_.back()->Close();
    if (!core_) return;
    core_->Pool = nullptr;
    // Where freeing would speak to the server over the parent's session, release() gives up the
    // pointer and the object stays in memory on purpose.
    if (MayFree()) core_.reset();
    else (void)core_.release();
}

// Every step runs through `steps`, which remembers the first failure until the end, so a cursor
// that fails to close doesn't keep the session open. One deadline is set for the core and also
// handed to the pool.
void TPythonConnection::Close() {
    if (IsInherited()) return LeaveToParent();
    TAllSteps steps;
    const TDeadline limit = FarewellLimit();
    if (core_) core_->LimitWaiting(limit);
    while (!cursors_.empty()) {
        TPythonCursor* cursor = cursors_.back();
        // Taken off the list before it is closed: the loop then ends even when Close throws, and
        // the cursor's own RemoveCursor simply finds nothing.
        cursors_.pop_back();
        steps.Run([&] { cursor->Close(); });
    }
    // The core is already gone at a second call, such as the one from the destructor after an
    // explicit Close.
    if (!core_) return steps.RaiseFirst();
    if (core_->Pool) {
        steps.Run([&] { TQVConnectionPool::Return(std::move(core_), limit); });  // rolls back
    } else if (IsConnected()) {
        // The server of a lost session has rolled back by itself. A silent one may still hold everything.
        auto run = [&](auto step) {
            steps.Run([&] {
                try {
                    step();
                } catch (const EOraError& error) {
                    const bool isSilent = std::string_view(error.what()).starts_with("NET: Connection timed out");
                    // An error is dropped only when the session proves to be lost, because then
                    // there is nothing left to undo. After a timeout it is passed on without
                    // asking the session; if the session is still valid, the step itself has
                    // failed and the caller must hear of it.
                    if (isSilent || core_->CheckIsValid()) throw;
                }
            });
        };
        // Rollback and disconnect are separate steps, so a failed rollback doesn't prevent the
        // disconnect.
        if (InTransaction()) run([&] { core_->GetInternalTransaction().Rollback(); });
        run([&] { core_->Disconnect(); });
    }
    // Freed before the failure is raised, so the connection is closed even if Close throws.
    core_.reset();
    steps.RaiseFirst();
}

// Switching off changes just the wish; the transaction begins with the next statement, in
// BeginImplicitTransaction. Switching on with a transaction open commits it, and autoCommit_
// changes last, so a failed commit leaves both flags alone.
void TPythonConnection::SetAutoCommit(bool on) {
    if (on == autoCommit_) return;
    if (on && InTransaction()) {
        Commit();  // first: when it fails, everything stays as it was
        core_->AutoCommit = true;
    }
    autoCommit_ = on;
}

// With autocommit off, the first statement clears the core's flag and gets true. A second one
// finds InTransaction already set and gets false, so its failure can't roll back the work of the
// first.
bool TPythonConnection::BeginImplicitTransaction() {
    if (autoCommit_ || InTransaction()) return false;
    core_->AutoCommit = false;
    return true;
}

// Rolls back the whole transaction, so it may be called only if everything in it belongs to the
// failed call. TPythonCursor::Run also uses it under autocommit for calls of several runs, whose
// earlier parts are sent without a commit.
void TPythonConnection::CancelImplicitTransaction() {
    // What the failed statement left behind must not be committed by the next one.
    try {
        if (IsConnected()) Rollback();
    } catch (...) {  // the statement's own failure is the one to tell
    }
    // Set even when the rollback failed or the session is lost, so that InTransaction is false
    // again.
    core_->AutoCommit = true;
}

// Oracle moves a savepoint when its name is set again, so one name serves all calls.
static constexpr char runsSavepoint[] = "BEFORE_RUNS";

void TPythonConnection::SetSavepoint() { core_->GetInternalTransaction().Savepoint(runsSavepoint); }

// Unlike CancelImplicitTransaction this leaves the core's flag alone: the transaction stays open
// with the changes made before the savepoint.
void TPythonConnection::RollbackToSavepoint() {
    try {
        if (IsConnected()) core_->GetInternalTransaction().RollbackToSavepoint(runsSavepoint);
    } catch (...) {  // the statement's own failure is the one to tell
    }
}

// Rebuilds the rules from nothing, which also removes those that a former user left on a pooled
// core.
void TPythonConnection::ResetTypeMap() {
    TQVMapRules& rules = core_->MapRules;
    rules.Clear();
    // Whole numbers go by their count of digits: four reach 9999, which fits an Int16 with its
    // limit of 32767, while five could reach 99999.
    rules.AddRule({.DBType = dbtNumber, .Bounds = {1, 4, 0, 0}, .DataType = fdtInt16});
    rules.AddRule({.DBType = dbtNumber, .Bounds = {5, 9, 0, 0}, .DataType = fdtInt32});
    // Eighteen digits stay below the Int64 limit of about 9.22e18; nineteen nines would not.
    rules.AddRule({.DBType = dbtNumber, .Bounds = {9, 18, 0, 0}, .DataType = fdtInt64});
    for (uint16_t type : {dbtTimeStamp, dbtTimeStampTZ, dbtTimeStampLTZ})
        rules.AddRule({.DBType = type, .DataType = fdtSQLTimeStamp});
    // Six at this point: three for numbers and three for timestamps. AddTypeCast relies on this
    // count to find where the user's rules end.
    defaultRuleCount_ = rules.Count();
}

void TPythonConnection::AddTypeCast(std::string_view name, uint16_t dbType, uint16_t dataType, int32_t length) {
    TQVMapRules& rules = core_->MapRules;
    rules.AddRule({.FieldName = std::string(name),
                   .DBType = dbType,
                   .DataType = dataType,
                   .FieldLength = length,
                   .IgnoreErrors = true});
    // Moves the new rule from the end to just before the default ones, behind earlier rules of the
    // user. With six defaults the first goes from index 6 to 0 and the second from 7 to 1.
    rules.Move(rules.Count() - 1, rules.Count() - 1 - defaultRuleCount_);
}

void TPythonConnection::ClearTypeCast() { ResetTypeMap(); }

// The Python type

namespace {

// PyType_GenericNew fills the object with zeros, so both pointers are null until InitConnection
// sets them. ConnectString outlives a close, Native doesn't.
struct TConnectionObject {
    PyObject_HEAD
    PyObject* ConnectString;    // str without passwords, or nullptr
    TPythonConnection* Native;  // nullptr once closed
};
TConnectionObject* AsConnection(PyObject* object) { return reinterpret_cast<TConnectionObject*>(object); }

// Builds one string from the optional text and the keywords, each as name="value". For example,
// the text `a=1` with the keyword user set to `x"y` gives `a=1;user="x""y"`.
int InitConnection(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard("OperationalError", -1, [&] {
        Py_ssize_t positional = PyTuple_GET_SIZE(args), named = keywords ? PyDict_GET_SIZE(keywords) : 0;
        if (positional + named == 0) Raise("ProgrammingError", "no arguments specified");
        if (positional > 1) Raise("ProgrammingError", "incorrect number of arguments");
        std::string text;
        if (positional == 1) {
            const char* first;
            if (!PyArg_ParseTuple(args, "s", &first)) throw TPythonErrorSet();
            text = first;
        }
        PyObject *name, *value;
        // `keywords` may be null when there are none; testing `named` first keeps PyDict_Next away
        // from it.
        for (Py_ssize_t position = 0; named > 0 && PyDict_Next(keywords, &position, &name, &value);) {
            if (value == Py_None) continue;
            // Names go into the string without quotes, so one that held a separator would be read
            // as further parameters.
            if (Utf8(name).find_first_of(";=\"") != std::string_view::npos)
                throw EConnectionStringError(Format("Connection parameter name is unknown: %s", Utf8(name)));
            // A member of an Enum of texts or numbers means its value.
            const TPythonType kind = GetPythonType(value);
            // str() of an Enum member can give its name, as in `Mode.FAST`, so texts are taken as
            // they are and numbers through their digits. Other objects go through str().
            PyRef valueText = kind == ptUnicode ? PyRef::Borrow(value)
                              : kind == ptLong  ? Digits(value)
                                                : Check(PyObject_Str(value));
            if (!text.empty()) text += ';';
            text.append(Utf8(name)) += "=\"";
            // A quote inside a value is doubled, otherwise it would end the value early.
            for (char c : Utf8(valueText.Get())) text.append(c == '"' ? 2 : 1, c);
            text += '"';
        }
        TConnectionObject* connection = AsConnection(self);
        // ConnectString is tested too because it remains after a close or a failed open, when
        // Native is null. Such an object can't be initialised a second time.
        if (connection->Native || connection->ConnectString)
            Raise("ProgrammingError", "the connection is initialized already");
        std::string shown = WithoutSecrets(text);
        connection->ConnectString =
            Check(PyUnicode_FromStringAndSize(shown.data(), Py_ssize_t(shown.size()))).Release();
        // Native is set only after Open has succeeded. If it throws, the unique_ptr frees the
        // half-open connection and the object reads as closed.
        auto native = std::make_unique<TPythonConnection>();
        native->Open(text);
        connection->Native = native.release();
        return 0;
    });
}

// Needs an object whose Native isn't null. The pointer is cleared first, so the object already
// counts as closed while Close runs, and the native part is deleted even if that throws.
void CloseConnection(TConnectionObject* connection) {
    std::unique_ptr<TPythonConnection> native(std::exchange(connection->Native, nullptr));
    native->Close();
}

void FreeConnection(PyObject* self) {
    // The destructor closes the session and keeps failures to itself. No cursor can still point
    // here, because each cursor object holds a reference to its connection until its native part
    // is gone.
    delete std::exchange(AsConnection(self)->Native, nullptr);
    Py_CLEAR(AsConnection(self)->ConnectString);
    Py_TYPE(self)->tp_free(self);
}

template <class TBody>
PyObject* OnConnection(PyObject* self, TBody body) {
    return Guard("OperationalError", [&] { return body(OpenConnection(self)); });
}

PyObject* Close(PyObject* self, PyObject*) {
    return Guard("OperationalError", [&] {
        // Asks just for Native, not through OpenConnection, so a connection that lost its session
        // or was inherited by a fork can still be closed.
        if (!AsConnection(self)->Native) Raise("InterfaceError", "connection is closed");
        CloseConnection(AsConnection(self));
        return NewNone();
    });
}

PyObject* Cursor(PyObject* self, PyObject* args, PyObject* keywords) {
    static const char* names[] = {"name", nullptr};
    PyObject* name = Py_None;
    if (!PyArg_ParseTupleAndKeywords(args, keywords, "|O", const_cast<char**>(names), &name)) return nullptr;
    return OnConnection(self, [&](TPythonConnection&) {
        // OnConnection has done the checks by now; InitCursor receives this object and the name,
        // where None stands for an unnamed cursor.
        return PyObject_CallFunctionObjArgs(reinterpret_cast<PyObject*>(&CursorType), self, name, nullptr);
    });
}

PyObject* Commit(PyObject* self, PyObject*) {
    return OnConnection(self, [](TPythonConnection& connection) {
        // Without an open transaction nothing is sent and the call still succeeds.
        if (connection.InTransaction()) connection.Commit();
        return NewNone();
    });
}

PyObject* Rollback(PyObject* self, PyObject*) {
    return OnConnection(self, [](TPythonConnection& connection) {
        if (connection.InTransaction()) connection.Rollback();
        return NewNone();
    });
}

PyObject* AddTypeCast(PyObject* self, PyObject* args) {
    return OnConnection(self, [&](TPythonConnection& connection) {
        // AddTypeCastRules reads the arguments and hands over the rules, which arrive in the order
        // of the parameters of TPythonConnection::AddTypeCast.
        AddTypeCastRules(args, [&](auto... rule) { connection.AddTypeCast(rule...); });
        return NewNone();
    });
}

PyObject* ClearTypeCast(PyObject* self, PyObject*) {
    return OnConnection(self, [](TPythonConnection& connection) {
        connection.ClearTypeCast();
        return NewNone();
    });
}

// The attributes of a closed connection read as None.
template <class TGet>
PyObject* GetAttribute(PyObject* self, TGet get) {
    // Doesn't go through OpenConnection, so the attributes stay readable when the session is lost
    // or belongs to the parent process.
    TPythonConnection* native = AsConnection(self)->Native;
    return native ? get(*native) : NewNone();
}
PyObject* GetAutoCommit(PyObject* self, void*) {
    return GetAttribute(self, [](TPythonConnection& connection) { return PyBool_FromLong(connection.AutoCommit()); });
}
PyObject* GetId(PyObject* self, void*) {
    // The address of the core object, not of the Python one, so a core that comes back from the
    // pool shows the same number.
    return GetAttribute(self, [](TPythonConnection& connection) { return PyLong_FromVoidPtr(&connection.Core()); });
}
PyObject* GetPooled(PyObject* self, void*) {
    return GetAttribute(self, [](TPythonConnection& connection) { return PyBool_FromLong(connection.Pooled()); });
}
PyObject* GetPoolId(PyObject* self, void*) {
    return GetAttribute(self, [](TPythonConnection& connection) { return PyLong_FromLong(connection.PoolId()); });
}

int SetAutoCommit(PyObject* self, PyObject* value, void*) {
    return Guard("OperationalError", -1, [&] {
        // Python passes a null value for `del connection.autocommit`.
        if (!value) Raise(PyExc_TypeError, "cannot delete the attribute");
        TPythonConnection& connection = OpenConnection(self);
        // Numbers such as 1 are refused. True and False are single objects, so comparing addresses
        // is enough afterwards.
        if (!PyBool_Check(value)) Raise("ProgrammingError", "invalid param type");
        connection.SetAutoCommit(value == Py_True);
        return 0;
    });
}

PyObject* GetException(PyObject*, void* name) { return Py_NewRef(ExceptionClass(static_cast<const char*>(name))); }

PyObject* Repr(PyObject* self) {
    TConnectionObject* connection = AsConnection(self);
    bool connected = connection->Native && connection->Native->IsConnected();
    // The %U below takes a str object, so the replacement for a missing or empty string has to be
    // one as well.
    PyRef none = PyRef::Steal(PyUnicode_FromString("<unintialized>"));
    bool isEmpty = !connection->ConnectString || PyUnicode_GET_LENGTH(connection->ConnectString) == 0;
    return none ? PyUnicode_FromFormat("<connection object at %p; connectstring=\"%U\", connected=%s>", self,
                                       isEmpty ? none.Get() : connection->ConnectString, connected ? "True" : "False")
                : nullptr;
}

PyMethodDef methods[] = {{"close", Close, METH_NOARGS, doc::ConnectionClose},
                         {"cursor", reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(Cursor)),
                          METH_VARARGS | METH_KEYWORDS, doc::ConnectionCursor},
                         {"commit", Commit, METH_NOARGS, doc::Commit},
                         {"rollback", Rollback, METH_NOARGS, doc::Rollback},
                         {"addtypecast", AddTypeCast, METH_VARARGS, doc::AddTypeCast},
                         {"cleartypecast", ClearTypeCast, METH_NOARGS, doc::ConnectionClearTypeCast},
                         {}};

PyMemberDef members[] = {{"connectstring", T_OBJECT, offsetof(TConnectionObject, ConnectString), READONLY,
                          "The connection string without its passwords."},
                         {}};

// The name serves twice: as the attribute and, through the closure pointer, as the argument by
// which GetException finds the class.
#define EXCEPTION_ATTRIBUTE(name) \
    { #name, GetException, nullptr, "The exception class of the module.", const_cast < char*>(#name) }
PyGetSetDef attributes[] = {
    {"autocommit", GetAutoCommit, SetAutoCommit,
     "Whether each statement is committed by itself. Switching it on commits what is open.", nullptr},
    {"id", GetId, nullptr, "Tells connections to the server apart; the same one may come back from a pool.", nullptr},
    {"pooled", GetPooled, nullptr, "Whether the connection was taken from a pool.", nullptr},
    {"pool_id", GetPoolId, nullptr, "The number of the pool settings used.", nullptr},
    EXCEPTION_ATTRIBUTE(Warning),
    EXCEPTION_ATTRIBUTE(Error),
    EXCEPTION_ATTRIBUTE(InterfaceError),
    EXCEPTION_ATTRIBUTE(DatabaseError),
    EXCEPTION_ATTRIBUTE(DataError),
    EXCEPTION_ATTRIBUTE(OperationalError),
    EXCEPTION_ATTRIBUTE(IntegrityError),
    EXCEPTION_ATTRIBUTE(InternalError),
    EXCEPTION_ATTRIBUTE(ProgrammingError),
    EXCEPTION_ATTRIBUTE(NotSupportedError),
    {}};
#undef EXCEPTION_ATTRIBUTE

}  // namespace

// Native is null before initialisation and after a close, while IsConnected also catches a session
// that was lost. The reference is good until the connection is closed, which Python code that runs
// in between may do.
TPythonConnection& OpenConnection(PyObject* connection) {
    TPythonConnection* native = AsConnection(connection)->Native;
    if (!native || !native->IsConnected()) Raise("InterfaceError", "connection is closed");
    native->CheckOwner();
    return *native;
}

PyTypeObject ConnectionType = [] {
    PyTypeObject type = NewType("connection", sizeof(TConnectionObject),
                                "A connection to a database; see `connect`. Closed when it is no longer used.");
    type.tp_new = PyType_GenericNew;
    type.tp_init = InitConnection;
    type.tp_dealloc = FreeConnection;
    type.tp_repr = Repr;
    type.tp_methods = methods;
    type.tp_members = members;
    type.tp_getset = attributes;
    return type;
}();

}  // namespace lumaris
