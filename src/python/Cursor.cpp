/*
 * Runs statements and procedures and hands out their rows, natively as TPythonCursor and outwardly
 * as the Python type `cursor`. Execute and CallProc prepare and bind, then Run sends the calls,
 * settles the transaction with the connection and opens the rows for the fetch methods. The order
 * of the values of state_ carries meaning: checks compare against psParamsSet and psClosing.
 * rowNumber_ is the index of the next row and must move together with the record set. The native
 * cursor has a bare pointer to its connection, which the Python object keeps alive by a reference.
 */
#include "python/Cursor.h"

#include "base/Text.h"
#include "python/Docs.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/TypeCast.h"
#include "python/Types.h"

namespace lumaris {

TPythonCursor::TPythonCursor(TPythonConnection& connection, std::string name)
    : connection_(&connection), name_(std::move(name)), recordSet_(std::make_unique<TOCIRecordSet>()) {
    // The row reader is made for one set of columns. Dropping it here makes Run build a new reader
    // and description after the next execution.
    recordSet_->OnFieldsChanged = [this] { rows_.reset(); };
    recordSet_->SetConnection(&connection.Core());
    recordSet_->SetProp(TQVRecordSet::PropInlineStrings, false);  // long texts stand in the heap, not in every record
    recordSet_->SetProp(TQVRecordSet::PropLongStringsAsString, true);  // long character columns are texts
    recordSet_->SetProp(TQVRecordSet::PropFetchAll, true);             // a query reads all its rows at once
    recordSet_->Command().RawAsText = false;
    recordSet_->Command().TemporaryLobs = true;
    // Done last: if a line above threw, no destructor of the cursor would run and the connection
    // would be left with a pointer to freed memory.
    connection.AddCursor(this);
}

void TPythonCursor::CheckOpen() const {
    if (state_ >= psClosing) Raise("InterfaceError", "the cursor already closed");
}

// Run sets psExecuted only on success, and Reset has set psPrepared before it. So a named cursor
// whose execution failed may try again, while one that succeeded is refused.
void TPythonCursor::CheckExecute() const {
    CheckOpen();
    connection_->CheckOwner();
    if (!name_.empty() && state_ > psParamsSet)
        Raise("ProgrammingError", "named cursor can not be executed more than once");
}

// An execution that failed leaves psPrepared and gets the first message; a statement that ran
// without returning rows gets the second.
void TPythonCursor::CheckFetch() const {
    CheckOpen();
    if (state_ <= psParamsSet) Raise("ProgrammingError", "cannot fetch from a cursor which is not executed yet");
    if (!hasResult_) Raise("ProgrammingError", "the cursor does not return rows");
}

// Forgets the last result.
void TPythonCursor::Reset() {
    // rows_ and description_ are left alone, because a statement that runs again with the same
    // columns uses them again.
    hasResult_ = false;
    rowCount_ = -1;
    rowNumber_ = 0;
    state_ = psPrepared;
}

void TPythonCursor::Execute(std::string_view text, const TParamRows* params) {
    Reset();
    // A statement that ran before stays prepared. But the server parses a query again: its tables may
    // have other columns by now.
    if (text != text_ || !recordSet_->Prepared()) {
        recordSet_->Close();
        recordSet_->Unprepare();
        // What the detector remembers about parameters belongs to the old statement. When the same
        // statement runs again, its cache is kept.
        detector_.ClearCache();
        if (text != text_) {
            // Emptied before SetSQL and filled after it. If SetSQL throws, the empty text equals
            // no statement, since empty ones are refused earlier, and the next call sets the SQL
            // again.
            text_.clear();
            recordSet_->SetSQL(text);
            text_ = text;
        }
        recordSet_->Prepare();  // sends nothing
    } else if (ReturnsRows()) {
        recordSet_->Reparse();
    }
    TParamBatch batch(recordSet_->Command(), params, inputSizes_.Get(), detector_);
    // The first values are bound before Run begins a transaction or sets a savepoint, so one that
    // doesn't fit fails with nothing to undo. Later ones are bound inside the try block of Run.
    const int32_t bound = batch.BindNext();
    Run(
        batch.Runs(), bound, [&] { return batch.BindNext(); }, [] {});
}

PyRef TPythonCursor::CallProc(std::string_view name, const TParamRows* params) {
    Reset();
    // The record set is about to hold a procedure call, so an Execute with the former text must
    // not take it for still prepared.
    text_.clear();
    recordSet_->Close();
    recordSet_->Unprepare();
    // Described at every call: one that was replaced may take the old call without an error, with other
    // types and directions.
    recordSet_->Command().CreateProcCall(std::string(name));
    BindArguments(recordSet_->Command(), params, inputSizes_.Get());
    PyRef values;
    // There is a single run, so bindNext has nothing more to give. ParamValues runs inside the try
    // block of Run: a value without a Python form counts as a failure of the call, and a
    // transaction that began with it is rolled back.
    Run(
        1, 1, [] { return 0; }, [&] { values = ParamValues(); });
    return values;
}

// Runs what is prepared and bound, opens the rows that it returns and does what is left. Of
// `runs` in all, `bound` are bound; bindNext() binds the next ones. A failure undoes what this
// did, and nothing else.
template <class TBindNext, class TBody>
void TPythonCursor::Run(int32_t runs, int32_t bound, TBindNext bindNext, TBody afterwards) {
    TOCICommand& command = recordSet_->Command();
    // Asked before anything is sent, and again after the calls, because executing a block can make
    // rows available that weren't known here.
    const bool returnsRows = ReturnsRows();
    const bool autoCommit = connection_->AutoCommit();
    const bool began = connection_->BeginImplicitTransaction();
    // The server undoes a single run by itself.
    const bool hasSavepoint = runs > 1 && !returnsRows && !autoCommit && !began;
    // Take three runs. Under autocommit, or when the transaction begins with them, everything open
    // is theirs and a full rollback will do. In a transaction that was open before, only a
    // savepoint separates them from earlier work. Setting it outside the try block is right, as
    // nothing has been sent if it fails.
    if (hasSavepoint) connection_->SetSavepoint();
    try {
        int64_t rows = 0;
        if (returnsRows) recordSet_->Open();
        // Queries skip this loop, as Open has run them. If nothing is bound the loop does nothing
        // and `rows` stays 0.
        for (int32_t done = 0; !returnsRows && bound > 0; bound = bindNext()) {
            done += bound;
            // With five runs bound as two and three, `done` is 2 and then 5, so the flag is false
            // for the first call and true for the last. A commit after the first would make its
            // runs outlive a failure of the second.
            command.AutoCommit = done == runs;  // all runs or none
            command.SetCursor(nullptr);
            recordSet_->ExecuteCommand(bound, 0);
            // Each call reports its own count, so they are added up for rowCount_.
            rows += command.GetRowsProcessed();
        }
        if (!returnsRows && ReturnsRows()) recordSet_->Open();  // reads what the block has opened
        if (recordSet_->Active()) {
            // Still set when the columns haven't changed since the last execution; then the reader
            // and the description serve again.
            if (!rows_) {
                TRowReader rows(*recordSet_);
                // Read before the reader is moved into rows_, as a moved object should not be
                // asked any more.
                description_ = rows.Description();
                rows_ = std::move(rows);
            }
            hasResult_ = true;
        } else {
            rowCount_ = int32_t(rows);
        }
        afterwards();
    } catch (...) {
        hasResult_ = false;
        rowCount_ = -1;
        // An early call of several may have left the flag false, which would carry over to the
        // next statement.
        command.AutoCommit = true;
        // The first case rolls back all that is open, the second goes back to the savepoint. A
        // single run under autocommit or in an older transaction needs neither. Both methods
        // swallow failures of their own, so the statement's error is the one thrown on.
        if (began || (runs > 1 && autoCommit)) connection_->CancelImplicitTransaction();
        else if (hasSavepoint) connection_->RollbackToSavepoint();
        throw;
    }
    // Not reached after a failure, which leaves psPrepared, so CheckFetch refuses to read.
    state_ = psExecuted;
}

PyRef TPythonCursor::ParamValues() const {
    const TParamDescs& params = recordSet_->Command().Params();
    // A procedure without parameters gives None, not an empty tuple.
    if (params.IsEmpty()) return PyRef::Borrow(Py_None);
    // A new tuple has null slots, which Python can free, so it may be dropped half filled when a
    // value fails.
    PyRef values = Check(PyTuple_New(Py_ssize_t(params.Count())));
    for (size_t i = 0; i < params.Count(); ++i) {
        // A REF CURSOR has no Python value: its rows are fetched from here.
        bool isCursor = params[i].GetDataType() == fdtCursor;
        try {
            PyRef value = isCursor ? PyRef::Borrow(Py_None) : NewPythonValue(params[i].GetValue());
            // PyTuple_SET_ITEM takes over the reference, hence Release.
            PyTuple_SET_ITEM(values.Get(), Py_ssize_t(i), value.Release());
        } catch (...) { RaiseWithNote(Format("The value is in parameter `%s`", params[i].GetName())); }
    }
    return values;
}

// Rows of a result are counted by the record set, which has read them all; otherwise the number
// touched by the statement is given, or -1 after a failure.
int32_t TPythonCursor::RowCount() { return hasResult_ ? recordSet_->GetRecordCount() : rowCount_; }

const uint8_t* TPythonCursor::NextRecord() {
    recordSet_->GetNextRecord();
    return recordSet_->GetEof() ? nullptr : recordSet_->CurrentRecord();
}

// Returns an empty reference behind the last row, without an error. FetchOne makes None of it, and
// IterateNext lets it through as the end of the loop.
PyRef TPythonCursor::FetchRow() {
    const uint8_t* record = NextRecord();
    state_ = record ? psFetching : psFetched;
    if (!record) return {};
    // Counted before the row is read, because the record set has already moved on. If Read throws,
    // the number still agrees with the position and the next fetch takes the following row.
    ++rowNumber_;  // also past a row that has no Python form
    return rows_->Read(record, RowType);
}

PyRef TPythonCursor::FetchRows(int64_t limit) {
    // With ten rows, seven of them fetched, a limit of 5 gives min(3, 5) = 3. FetchAll passes
    // INT64_MAX and gets 3 as well. The lower bound keeps the count from being negative.
    int64_t count = std::clamp<int64_t>(recordSet_->GetRecordCount() - rowNumber_, 0, limit);
    PyRef list = Check(PyList_New(Py_ssize_t(count)));
    for (int64_t i = 0; i < count; ++i) {
        PyRef row = FetchRow();
        if (!row) throw EError("the result ended early");
        PyList_SET_ITEM(list.Get(), Py_ssize_t(i), row.Release());
    }
    // FetchRow sets psFetched only when it finds no more rows, and this loop stops before that, so
    // the state is set here once the last row is out.
    if (rowNumber_ == recordSet_->GetRecordCount()) state_ = psFetched;
    return list;
}

// `position` is the index of the row to be fetched next. With ten rows 0 to 9 are valid and 10 is
// not; 0 is accepted for an empty result too. When false is returned, nothing has moved.
bool TPythonCursor::Scroll(int64_t position) {
    if (position < 0 || (position > 0 && position >= recordSet_->GetRecordCount())) return false;
    // Fetching steps forward before it reads, so the record set has to stand one row earlier. For
    // position 3 it is set to record 3, which has index 2, and the next fetch gives index 3.
    // Position 0 has no row before it and needs SetToBegin.
    if (position == 0) recordSet_->SetToBegin();
    else recordSet_->SetRecNo(int32_t(position));  // the row before: numbers count from 1
    rowNumber_ = int32_t(position);
    state_ = psFetching;
    return true;
}

void TPythonCursor::AddTypeCast(std::string_view name, uint16_t dbType, uint16_t dataType, int32_t length) {
    // A closed cursor has given its record set away; the call then does nothing.
    if (!recordSet_) return;
    recordSet_->MapRules.IgnoreInvalidRules = true;
    // These rules go to the record set of this cursor, so other cursors of the connection don't
    // see them.
    recordSet_->MapRules.AddRule({.FieldName = std::string(name),
                                  .DBType = dbType,
                                  .DataType = dataType,
                                  .FieldLength = length,
                                  .IgnoreErrors = true});
}

void TPythonCursor::Close() {
    if (state_ >= psClosing) return;
    // Set at once, so a call that comes back here while closing returns immediately.
    state_ = psClosing;
    connection_->RemoveCursor(this);
    // The member is cleared, but the connection is still asked below whether the record set may be
    // freed.
    const TPythonConnection& connection = *std::exchange(connection_, nullptr);
    hasResult_ = false;
    // The local pointer owns the record set from here and frees it also when Close or Unprepare
    // throws. The cursor is marked closed before either is tried, so a failure doesn't leave it
    // half open.
    std::unique_ptr<TOCIRecordSet> recordSet = std::move(recordSet_);
    state_ = psClosed;
    // In a forked child, freeing through a client library would speak to the server, so the record
    // set stays in memory on purpose.
    if (!connection.MayFree()) {
        (void)recordSet.release();
        return;
    }
    try {
        recordSet->Close();
        recordSet->Unprepare();
    } catch (...) {
        // In a forked child a failure to close concerns nobody; in the process that opened the
        // session it is reported.
        if (!connection.IsInherited()) throw;
    }
}

// The Python type

namespace {

struct TCursorObject {
    PyObject_HEAD
    PyObject* Description;
    // A counted reference. It must outlast Native, which has just a bare pointer to the native
    // connection.
    PyObject* Connection;
    int ArraySize;
    TPythonCursor* Native;  // nullptr until it is initialised
};
TCursorObject* AsCursor(PyObject* object) { return reinterpret_cast<TCursorObject*>(object); }

// Tells only whether a native cursor exists. One that has been closed still passes, so callers
// that need it open ask CheckOpen, CheckExecute or CheckFetch.
TPythonCursor& CursorOf(PyObject* self) {
    TPythonCursor* native = AsCursor(self)->Native;
    if (!native) Raise("InterfaceError", "the cursor already closed");
    return *native;
}

int InitCursor(PyObject* self, PyObject* args, PyObject* keywords) {
    static const char* names[] = {"conn", "name", nullptr};
    PyObject *connection, *name = Py_None;
    // The O! accepts `connection` and its subclasses alone, which the cast in OpenConnection
    // depends on.
    if (!PyArg_ParseTupleAndKeywords(args, keywords, "O!|O", const_cast<char**>(names), &ConnectionType, &connection,
                                     &name))
        return -1;
    return Guard("OperationalError", -1, [&] {
        TCursorObject* cursor = AsCursor(self);
        // str() may run Python code, even code that initialises this same cursor, so the test for
        // Native comes after it.
        PyRef text = name == Py_None ? PyRef() : Check(PyObject_Str(name));
        if (cursor->Native) Raise("ProgrammingError", "the cursor is initialized already");
        // Without a name the text is empty, and CheckExecute then allows any number of executions.
        // If the constructor throws, Native and Connection stay null.
        cursor->Native = new TPythonCursor(OpenConnection(connection), std::string(text ? Utf8(text.Get()) : ""));
        cursor->Connection = Py_NewRef(connection);
        Py_XSETREF(cursor->Description, NewNone());
        cursor->ArraySize = 1;
        return 0;
    });
}

// For the collector of cycles, such as a connection that keeps its cursors in attributes.
int TraverseCursor(PyObject* self, visitproc visit, void* arg) {
    // Reports the references held by the object and by its native part. The collector compares
    // them with the reference counts, so one left out would keep a cycle alive.
    TCursorObject* cursor = AsCursor(self);
    Py_VISIT(cursor->Description);
    Py_VISIT(cursor->Connection);
    return cursor->Native ? cursor->Native->Traverse(visit, arg) : 0;
}

int ClearCursor(PyObject* self) {
    TCursorObject* cursor = AsCursor(self);
    // Native is taken out first, so Python code that runs meanwhile finds a closed cursor. It must
    // be closed and deleted before Connection is released, since that may free the connection it
    // works on. A second call, as from FreeCursor after the collector, finds nothing to do.
    if (TPythonCursor* native = std::exchange(cursor->Native, nullptr)) {
        try {
            native->Close();
        } catch (...) {  // nobody is left to tell
        }
        delete native;
    }
    Py_CLEAR(cursor->Description);
    Py_CLEAR(cursor->Connection);
    return 0;
}

void FreeCursor(PyObject* self) {
    // Leaves the collector's list first, so that it never visits an object whose parts are being
    // released.
    PyObject_GC_UnTrack(self);
    ClearCursor(self);
    Py_TYPE(self)->tp_free(self);
}

// The result points into the str object in `args` and is good as long as that lives. A first
// argument that isn't a str, or is blank, gives the message `invalid`.
std::string_view Statement(PyObject* args, const char* missing, const char* invalid) {
    if (PyTuple_GET_SIZE(args) == 0) Raise("ProgrammingError", missing);
    PyObject* first = PyTuple_GET_ITEM(args, 0);
    std::string_view text = PyUnicode_Check(first) ? Trim(Utf8(first)) : std::string_view();
    if (text.empty()) Raise("ProgrammingError", invalid);
    return text;
}

// The second argument, or all behind the first when there are more.
std::optional<TParamRows> Parameters(PyObject* args) {
    Py_ssize_t count = PyTuple_GET_SIZE(args);
    if (count < 2) return {};
    // execute(q, (1, 2)) passes the tuple itself, and execute(q, 1, 2) a slice (1, 2) made below,
    // so both bind the same values.
    if (count == 2) return std::optional<TParamRows>(std::in_place, PyTuple_GET_ITEM(args, 1), false);
    // The slice may go away after this line, because the rows keep their own references to the
    // values.
    return std::optional<TParamRows>(std::in_place, Check(PyTuple_GetSlice(args, 1, count)).Get(), false);
}

// Runs the body, which executes, between two descriptions.
template <class TBody>
void Describing(PyObject* self, TPythonCursor& cursor, TBody body) {
    cursor.CheckExecute();  // again: reading the parameters may have run any code
    // Cleared before the body runs, so a failed execution doesn't leave the columns of the
    // statement before it.
    Py_XSETREF(AsCursor(self)->Description, NewNone());
    body();
    Py_XSETREF(AsCursor(self)->Description, cursor.Description().Release());
}

PyObject* Execute(PyObject* self, PyObject* args) {
    return Guard("OperationalError", [&] {
        TPythonCursor& cursor = CursorOf(self);
        cursor.CheckExecute();
        std::string_view text = Statement(args, "no query specified", "invalid query specified");
        std::optional<TParamRows> params = Parameters(args);
        Describing(self, cursor, [&] { cursor.Execute(text, params ? &*params : nullptr); });
        // Returning the cursor allows `for row in cursor.execute(...)`.
        return Py_NewRef(self);
    });
}

PyObject* ExecuteMany(PyObject* self, PyObject* args) {
    return Guard("OperationalError", [&] {
        TPythonCursor& cursor = CursorOf(self);
        cursor.CheckExecute();
        PyObject *statement, *rows;
        if (!PyArg_ParseTuple(args, "OO", &statement, &rows)) throw TPythonErrorSet();
        std::string_view text = PyUnicode_Check(statement) ? Trim(Utf8(statement)) : std::string_view();
        if (text.empty()) Raise("ProgrammingError", "cannot execute a cursor with an empty query");
        // Reads the container to its end before anything is sent. An iterator in it may run any
        // code, which is why Describing checks the cursor once more.
        TParamRows params(rows, true);
        Describing(self, cursor, [&] { cursor.Execute(text, &params); });
        return Py_NewRef(self);
    });
}

PyObject* CallProc(PyObject* self, PyObject* args) {
    return Guard("OperationalError", [&] {
        TPythonCursor& cursor = CursorOf(self);
        cursor.CheckExecute();
        std::string_view name = Statement(args, "no procedure specified", "invalid procedure specified");
        std::optional<TParamRows> params = Parameters(args);
        PyRef result;
        Describing(self, cursor, [&] { result = cursor.CallProc(name, params ? &*params : nullptr); });
        return result.Release();
    });
}

PyObject* SetInputSizes(PyObject* self, PyObject* args) {
    return Guard("OperationalError", [&] {
        TPythonCursor& cursor = CursorOf(self);
        cursor.CheckOpen();
        Py_ssize_t count = PyTuple_GET_SIZE(args);
        PyObject* first = count > 0 ? PyTuple_GET_ITEM(args, 0) : nullptr;
        // setinputsizes((a, b)) and setinputsizes(a, b) mean the same, and a call without
        // arguments forgets the former sizes. The count is tested first because `first` is null
        // when there are none.
        cursor.SetInputSizes(count == 0 ? PyRef() : PyRef::Borrow(PyTuple_Check(first) ? first : args));
        return NewNone();
    });
}

PyObject* SetOutputSize(PyObject* self, PyObject* args) {
    int size, column = 0;
    if (!PyArg_ParseTuple(args, "i|i", &size, &column)) return nullptr;
    // The arguments are checked for their types and then not used; a closed cursor still raises an
    // error.
    return Guard("OperationalError", [&] { return CursorOf(self).CheckOpen(), NewNone(); });
}

PyObject* Close(PyObject* self, PyObject*) {
    return Guard("ProgrammingError", [&] {
        TPythonCursor& cursor = CursorOf(self);
        // Native closing can be repeated silently, but a second call from Python gets an
        // InterfaceError.
        cursor.CheckOpen();
        cursor.Close();
        return NewNone();
    });
}

// Runs the body on a cursor that has rows to fetch.
template <class TBody>
PyObject* OnRows(PyObject* self, TBody body) {
    return Guard("OperationalError", [&]() -> PyObject* {
        TPythonCursor& cursor = CursorOf(self);
        cursor.CheckFetch();
        // An empty reference becomes a null pointer here, which IterateNext needs for the end of
        // the rows.
        return body(cursor).Release();
    });
}

PyObject* FetchOne(PyObject* self, PyObject*) {
    return OnRows(self, [](TPythonCursor& cursor) {
        PyRef row = cursor.FetchRow();
        return row ? row : PyRef::Borrow(Py_None);
    });
}

PyObject* FetchMany(PyObject* self, PyObject* args) {
    int size = 0;
    if (!PyArg_ParseTuple(args, "|i", &size)) return nullptr;
    return OnRows(self, [&](TPythonCursor& cursor) {
        // Without a size, or with 0, arraysize decides. Python code may have set that to 0 or
        // less; it is raised to 1 and stored so. A negative size fetches one row.
        if (size == 0) size = AsCursor(self)->ArraySize = std::max(AsCursor(self)->ArraySize, 1);
        return cursor.FetchRows(std::max(size, 1));
    });
}

PyObject* FetchAll(PyObject* self, PyObject*) {
    return OnRows(self, [](TPythonCursor& cursor) { return cursor.FetchRows(INT64_MAX); });
}

PyObject* Iterate(PyObject* self) {
    // The checks of OnRows make iter() itself fail on a cursor without rows, before the first step
    // of the loop.
    return OnRows(self, [&](TPythonCursor&) { return PyRef::Borrow(self); });
}

PyObject* IterateNext(PyObject* self) {
    // Python takes a null result without an error as the end of iteration.
    return OnRows(self, [](TPythonCursor& cursor) { return cursor.FetchRow(); });
}

PyObject* Next(PyObject* self, PyObject*) {
    PyObject* row = IterateNext(self);
    // An ordinary method may not return null without an exception, unlike tp_iternext, so the end
    // of the rows has to be raised here. Other errors are left as they are.
    if (!row && !PyErr_Occurred()) PyErr_SetObject(PyExc_StopIteration, self);
    return row;
}

PyObject* Scroll(PyObject* self, PyObject* args, PyObject* keywords) {
    static const char* names[] = {"value", "mode", nullptr};
    int value;
    const char* mode = "";
    if (!PyArg_ParseTupleAndKeywords(args, keywords, "i|s", const_cast<char**>(names), &value, &mode)) return nullptr;
    return OnRows(self, [&](TPythonCursor& cursor) {
        bool absolute = SameText(mode, "absolute");
        if (!absolute && *mode && !SameText(mode, "relative")) Raise("ProgrammingError", "invalid scroll mode");
        // Without a mode the value is relative: from row number 4, -2 leads to 2. The sum is taken
        // in 64 bits so that large values can't overflow before Scroll checks the range.
        if (!cursor.Scroll(absolute ? value : int64_t(cursor.RowNumber()) + value))
            Raise(PyExc_IndexError, "invalid scroll value");
        return PyRef::Borrow(self);
    });
}

PyObject* AddTypeCast(PyObject* self, PyObject* args) {
    return Guard("OperationalError", [&] {
        TPythonCursor& cursor = CursorOf(self);
        AddTypeCastRules(args, [&](auto... rule) { cursor.AddTypeCast(rule...); });
        return NewNone();
    });
}

PyObject* ClearTypeCast(PyObject* self, PyObject*) {
    return Guard("OperationalError", [&] { return CursorOf(self).ClearTypeCast(), NewNone(); });
}

PyObject* GetConnection(PyObject* self, void*) {
    PyObject* connection = AsCursor(self)->Connection;
    return Py_NewRef(connection ? connection : Py_None);
}

PyObject* GetRowCount(PyObject* self, void*) {
    TPythonCursor* native = AsCursor(self)->Native;
    // A closed cursor has no record set to ask, so the state is tested before RowCount.
    return PyLong_FromLong(native && native->State() < psClosing ? native->RowCount() : -1);
}

PyObject* GetRowNumber(PyObject* self, void*) {
    TPythonCursor* native = AsCursor(self)->Native;
    if (!native || native->State() == psNew || native->State() >= psClosing) return NewNone();
    return PyLong_FromLong(native->RowNumber());
}

PyObject* GetLastRowId(PyObject*, void*) { return NewNone(); }

const struct {
    const char* Name;
    PyTypeObject* Type;
} rowTypes[] = {{"tuple", &PyTuple_Type}, {"list", &PyList_Type}, {"dict", &PyDict_Type}};  // by TPythonCursorRowType

PyObject* GetRowType(PyObject* self, void*) {
    TPythonCursor* native = AsCursor(self)->Native;
    return Py_NewRef(reinterpret_cast<PyObject*>(rowTypes[native ? native->RowType : rtTuple].Type));
}

int SetRowType(PyObject* self, PyObject* value, void*) {
    return Guard("OperationalError", -1, [&] {
        if (!value) Raise(PyExc_TypeError, "cannot delete the attribute");
        TPythonCursor& cursor = CursorOf(self);
        cursor.CheckOpen();
        std::string_view name;
        // Accepts the type or its name, so `dict` and "dict" choose the same row type. Other
        // values leave `name` empty, which matches nothing.
        if (PyType_Check(value)) name = reinterpret_cast<PyTypeObject*>(value)->tp_name;
        else if (PyUnicode_Check(value)) name = Trim(Utf8(value));
        for (int type = rtTuple; type <= rtDict; ++type)
            if (SameText(name, rowTypes[type].Name)) return cursor.RowType = TPythonCursorRowType(type), 0;
        Raise("ProgrammingError", "invalid row type");
    });
}

PyObject* Repr(PyObject* self) {
    // Indexed by the state, so the texts must keep the order of the enum.
    static constexpr const char* states[] = {"NEW",      "PREPARED", "PARAMETERS SET", "EXECUTED",
                                             "FETCHING", "FETCHED",  "CLOSING",        "CLOSED"};
    TPythonCursor* native = AsCursor(self)->Native;
    return PyUnicode_FromFormat("<cursor object at %p; cursor state: %s>", self,
                                states[native ? native->State() : psNew]);
}

PyMethodDef methods[] = {{"callproc", CallProc, METH_VARARGS, doc::CallProc},
                         {"setinputsizes", SetInputSizes, METH_VARARGS, doc::SetInputSizes},
                         {"execute", Execute, METH_VARARGS, doc::Execute},
                         {"executemany", ExecuteMany, METH_VARARGS, doc::ExecuteMany},
                         {"close", Close, METH_NOARGS, doc::CursorClose},
                         {"fetchone", FetchOne, METH_NOARGS, doc::FetchOne},
                         {"fetchmany", FetchMany, METH_VARARGS, doc::FetchMany},
                         {"fetchall", FetchAll, METH_NOARGS, doc::FetchAll},
                         {"next", Next, METH_NOARGS, doc::Next},
                         {"scroll", reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(Scroll)),
                          METH_VARARGS | METH_KEYWORDS, doc::Scroll},
                         {"setoutputsize", SetOutputSize, METH_VARARGS, doc::SetOutputSize},
                         {"addtypecast", AddTypeCast, METH_VARARGS, doc::AddTypeCast},
                         {"cleartypecast", ClearTypeCast, METH_NOARGS, doc::CursorClearTypeCast},
                         {}};

// arraysize can be written from Python without any check, which is why FetchMany corrects it;
// description is read-only.
PyMemberDef members[] = {
    {"arraysize", T_INT, offsetof(TCursorObject, ArraySize), 0, "How many rows fetchmany returns without a size."},
    {"description", T_OBJECT, offsetof(TCursorObject, Description), READONLY,
     "The columns of the last query, seven values each; None when there are none."},
    {}};

PyGetSetDef attributes[] = {
    {"connection", GetConnection, nullptr, "The connection that the cursor belongs to.", nullptr},
    {"rownumber", GetRowNumber, nullptr, "The index of the next row, from 0; None before the first execution.",
     nullptr},
    {"rowcount", GetRowCount, nullptr,
     "The rows that the last query returned or the last statement touched; -1 when unknown.", nullptr},
    {"lastrowid", GetLastRowId, nullptr, "Always None.", nullptr},
    {"rowtype", GetRowType, SetRowType, "What a row is: `tuple` (default), `list` or `dict`.", nullptr},
    {}};

}  // namespace

// PyType_GenericNew leaves the pointers null, and the methods rely on that for a cursor whose init
// never ran. The collector's flag, traverse and clear belong together: a cursor refers to its
// connection, which may lead back to the cursor.
PyTypeObject CursorType = [] {
    PyTypeObject type = NewType("cursor", sizeof(TCursorObject),
                                "Runs statements and fetches their rows. Made by the method `cursor` of a connection.");
    type.tp_new = PyType_GenericNew;
    type.tp_init = InitCursor;
    type.tp_flags |= Py_TPFLAGS_HAVE_GC;
    type.tp_traverse = TraverseCursor;
    type.tp_clear = ClearCursor;
    type.tp_dealloc = FreeCursor;
    type.tp_repr = Repr;
    type.tp_iter = Iterate;
    type.tp_iternext = IterateNext;
    type.tp_methods = methods;
    type.tp_members = members;
    type.tp_getset = attributes;
    return type;
}();

}  // namespace lumaris
