/*
 * Implements the library's connection, transaction, command and record set on SQLite's C
 * interface. A command compiles its SQL in Prepare; Execute binds the parameters and takes the
 * first step, noting in HasRow whether a row is waiting. The record set derives its fields from
 * the compiled statement, then copies the waiting row and steps on until a block is full or the
 * rows end. Transactions send their SQL through the first connection, and failed opens, compiles
 * and steps end in that connection's Raise, which throws.
 */
#include "SqliteDriver.h"

namespace lumaris {

TConverterManager& SqliteConverters() {
    static TConverterManager manager;
    return manager;
}

void TSqliteTransaction::Run(const std::string& sql) { static_cast<TSqliteConnection*>(Connections().at(0))->Run(sql); }
void TSqliteTransaction::StartTransaction() {
    // Run throws on failure, so Active is set only once the transaction has really begun.
    Run("BEGIN");
    Active = true;
}
void TSqliteTransaction::Savepoint(const std::string& name) { Run("SAVEPOINT " + name); }
void TSqliteTransaction::RollbackToSavepoint(const std::string& name) { Run("ROLLBACK TO SAVEPOINT " + name); }
void TSqliteTransaction::Commit() {
    Active = false;
    // SQLite can end a transaction by itself after some errors. Autocommit is then on again, and a
    // COMMIT would fail for want of a transaction.
    if (!sqlite3_get_autocommit(static_cast<TSqliteConnection*>(Connections().at(0))->Handle)) Run("COMMIT");
}
void TSqliteTransaction::Rollback() {
    Active = false;
    if (!sqlite3_get_autocommit(static_cast<TSqliteConnection*>(Connections().at(0))->Handle)) Run("ROLLBACK");
}

void TSqliteConnection::Connect(const std::string& connectString) {
    if (Connected) return;
    if (sqlite3_open(Server.c_str(), &Handle) != SQLITE_OK) Raise();
    Connected = true;
    TQVConnection::Connect(connectString);
}
void TSqliteConnection::Disconnect() {
    Connected = false;
    // Statements that are still open don't block this call: SQLite keeps the connection alive
    // until the last one is finalized.
    sqlite3_close_v2(Handle);
    Handle = nullptr;
}
void TSqliteConnection::Run(const std::string& sql) {
    if (sqlite3_exec(Handle, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) Raise();
}
void TSqliteConnection::BeginWork() {
    // SQLite doesn't nest BEGIN, so it is sent only while no transaction is open.
    if (!AutoCommit && sqlite3_get_autocommit(Handle)) Run("BEGIN");
}
void TSqliteConnection::Raise() {
    // Code and message are taken before DoError runs, as further calls on the handle could replace
    // them.
    EQVError error(sqlite3_errcode(Handle), sqlite3_errmsg(Handle));
    bool fail = true;
    DoError(error, fail);
    throw error;
}
std::unique_ptr<TQVCommand> TSqliteConnection::CreateCommand() { return std::make_unique<TSqliteCommand>(); }
std::unique_ptr<TQVRecordSet> TSqliteConnection::CreateRecordSet() { return std::make_unique<TSqliteRecordSet>(); }

void TSqliteCommand::Prepare() {
    if (GetPrepared()) return;
    if (sqlite3_prepare_v2(Connection().Handle, GetSQL().c_str(), -1, &Statement, nullptr) != SQLITE_OK)
        Connection().Raise();
    if (ParsedSQLType == qtUnparsed) ParseSQLType();
    TQVCommand::Prepare();
}
void TSqliteCommand::Unprepare() {
    sqlite3_finalize(Statement);
    Statement = nullptr;
    TQVCommand::Unprepare();
}
void TSqliteCommand::SetCursorState(TCursorState state) {
    // The comparison relies on the order of the states. A reset ends the running query but keeps
    // the compiled statement and its bindings.
    if (state <= csPrepared && Statement) sqlite3_reset(Statement);
    state_ = state;
}
// SQLite numbers parameters from 1, in the order of their markers. SQLITE_TRANSIENT makes it copy
// the text, which need not outlive the call.
void TSqliteCommand::Bind(int32_t item) {
    int number = 0;
    for (const auto& param : Params()) {
        ++number;
        TVariant value = param->GetItemValue(item);
        if (param->GetItemNull(item)) sqlite3_bind_null(Statement, number);
        else if (value.IsInteger()) sqlite3_bind_int64(Statement, number, value.AsInt64());
        else if (value.Is<double>()) sqlite3_bind_double(Statement, number, value.AsDouble());
        else sqlite3_bind_text(Statement, number, value.AsText().c_str(), -1, SQLITE_TRANSIENT);
    }
}
void TSqliteCommand::Execute() {
    bool prepared = GetPrepared();
    if (!prepared) Prepare();
    SetCursorState(csPrepared);
    // Only statements that return rows have columns; the rest count as changes and may have to
    // open a transaction first.
    bool isQuery = sqlite3_column_count(Statement) > 0;
    if (!isQuery) Connection().BeginWork();
    // One run per batch item: offset 2 with 3 iterations binds items 2, 3 and 4.
    for (int32_t item = BatchOffset; item < BatchOffset + BatchIters; ++item) {
        // SQLite refuses new bindings on a statement that has been stepped and not reset.
        sqlite3_reset(Statement);
        Bind(item);
        int status = sqlite3_step(Statement);
        if (status != SQLITE_DONE && status != SQLITE_ROW) Connection().Raise();
        // The first row is already reached here, so FetchRowsInto must copy before it steps.
        HasRow = status == SQLITE_ROW;
        if (!isQuery) RowsProcessed += sqlite3_changes(Connection().Handle);
    }
    // A query stays open for fetching. Other statements go back to the state in which the caller
    // left them, prepared or not.
    if (isQuery) SetCursorState(csExecuted);
    else if (prepared) SetCursorState(csPrepared);
    else Unprepare();
}

void TSqliteRecordSet::InternalInitFieldDescs() {
    sqlite3_stmt* statement = Command().Statement;
    for (int column = 0; column < sqlite3_column_count(statement); ++column) {
        auto field = std::make_unique<TQVFieldDesc>(TypeRules());
        // Expressions such as count(*) have no declared type and are taken as integers. Names are
        // compared exactly, so a column declared VARCHAR(10) is read as text.
        const char* type = sqlite3_column_decltype(statement, column);
        std::string_view name = type ? type : "INTEGER";
        field->Name = field->ActualName = sqlite3_column_name(statement, column);
        field->FieldNo = field->ActualFieldNo = column + 1;
        field->DBType = name == "INTEGER" ? stInteger : name == "REAL" ? stReal : name == "BLOB" ? stBlob : stText;
        // Indexed by the distance from stInteger, so the entries must keep the order of those
        // constants.
        static constexpr uint16_t types[] = {fdtInt64, fdtFloat, fdtExtString, fdtBlob};
        field->SetDataType(types[field->DBType - stInteger]);
        field->Length = field->DBType == stText ? 4000 : 0;
        field->DBLength = field->Length;
        field->Size = TypeRules().GetBufferSize(field->DataType, field->Length);
        FieldDescs().Add(std::move(field));
    }
}

uint32_t TSqliteRecordSet::FetchRowsInto(TBlock* block) {
    ++FetchCount;
    if (OnFetch) OnFetch();
    TSqliteCommand& command = Command();
    uint32_t count = 0;
    for (; command.HasRow && count < block->ItemCount; ++count) {
        uint8_t* record = BlockMan().Record(block, count);
        for (const auto& field : FieldDescs()) {
            int column = field->ActualFieldNo - 1;
            bool isNull = sqlite3_column_type(command.Statement, column) == SQLITE_NULL;
            field->SetNullIn(record, isNull);
            uint8_t* slot = field->Value(record);
            auto bytes = static_cast<const char*>(sqlite3_column_blob(command.Statement, column));
            // The size is asked for after the pointer, since fetching the value may convert it and
            // change its length.
            size_t size = size_t(sqlite3_column_bytes(command.Statement, column));
            switch (field->DataType) {
                case fdtInt64: Store<int64_t>(slot, sqlite3_column_int64(command.Statement, column)); break;
                case fdtFloat: Store<double>(slot, sqlite3_column_double(command.Statement, column)); break;
                case fdtBlob: {
                    auto blob = MakeRef<TBlob>();
                    if (!isNull) blob->SetAsBytes(AsBytes({bytes, size}));
                    SetSlotObject(slot, blob);
                    break;
                }
                default:
                    field->SetValueLen(record, uint16_t(size));
                    // SQLite's bytes are valid only until the next step, so the text is copied to
                    // the heap.
                    Store<const char*>(slot, isNull ? nullptr : StringHeap().AllocStr({bytes, size}));
            }
        }
        int status = sqlite3_step(command.Statement);
        if (status != SQLITE_ROW && status != SQLITE_DONE) command.Connection().Raise();
        command.HasRow = status == SQLITE_ROW;
    }
    // A short block means the rows have ended. If they fill the block exactly, the next call finds
    // HasRow false, returns 0 and sets the state then.
    if (count < block->ItemCount) command.SetCursorState(csFetched);
    return count;
}

}  // namespace lumaris
