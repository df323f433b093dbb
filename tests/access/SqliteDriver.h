// A small driver over SQLite: the least that the frame asks of one.
#pragma once

#include <sqlite3.h>

#include "access/Connection.h"
#include "access/RecordSet.h"
#include "base/SqlParser.h"

namespace lumaris {

// Database types of its columns, and the converters that its mapping rules may use.
enum TSqliteType : uint16_t { stInteger = 901, stReal = 902, stText = 903, stBlob = 904 };
TConverterManager& SqliteConverters();

class TSqliteConnection;

class TSqliteTransaction : public TQVTransaction {
public:
    void StartTransaction() override;
    void Commit() override;
    void Rollback() override;
    void Savepoint(const std::string& name) override;
    void RollbackToSavepoint(const std::string& name) override;

private:
    void Run(const std::string& sql);
};

class TSqliteConnection : public TQVConnection {
public:
    // The base takes ownership of the transaction object here, so a connection has one for its
    // whole life.
    TSqliteConnection() : TQVConnection(std::make_unique<TSqliteTransaction>()) { AutoCommit = true; }
    // Shutdown has to run from this destructor: once the base's own destructor begins, virtual
    // calls no longer reach overrides such as Disconnect.
    ~TSqliteConnection() override { Shutdown(); }

    void Connect(const std::string& connectString = {}) override;
    void Disconnect() override;
    void Ping() override { Run("SELECT 1"); }
    // Copies the Connected flag into IsValid and returns it. No statement runs, unlike Ping.
    bool CheckIsValid() override { return IsValid = Connected; }
    // SQLite runs inside the process, so server and client report the same library version.
    std::string GetServerVersion() override { return sqlite3_libversion(); }
    std::string GetServerVersionFull() override { return sqlite3_sourceid(); }
    std::string GetClientVersion() override { return sqlite3_libversion(); }
    std::unique_ptr<TQVCommand> CreateCommand() override;
    std::unique_ptr<TQVRecordSet> CreateRecordSet() override;

    void Run(const std::string& sql);
    // Without AutoCommit a change opens a transaction, as other servers do.
    void BeginWork();
    // Doesn't return, so a caller needs no return statement after it.
    [[noreturn]] void Raise();
    sqlite3* Handle = nullptr;
};

class TSqliteCommand : public TQVCommand {
public:
    // sqlite3_finalize ignores null, so a command that was never prepared can be destroyed too.
    ~TSqliteCommand() override { sqlite3_finalize(Statement); }
    void Prepare() override;
    void Unprepare() override;
    void Execute() override;
    TCursorState GetCursorState() const override { return state_; }
    void SetCursorState(TCursorState state) override;
    std::unique_ptr<TSQLParser> CreateParser(std::string_view text) const override {
        return std::make_unique<TSQLParser>(text);
    }
    const TConverterManager& GetConverterManager() const override { return SqliteConverters(); }

    // An unchecked cast: the command must already be attached to a connection, and that one must
    // be a TSqliteConnection.
    TSqliteConnection& Connection() const { return static_cast<TSqliteConnection&>(*GetConnection()); }
    sqlite3_stmt* Statement = nullptr;
    bool HasRow = false;

private:
    void Bind(int32_t item);
    TCursorState state_ = csInactive;
};

class TSqliteRecordSet : public TQVRecordSet {
public:
    TSqliteRecordSet() : TQVRecordSet(std::make_unique<TSqliteCommand>()) {}
    // Closes while InternalClose below is still the override that a virtual call finds.
    ~TSqliteRecordSet() override { CloseAtEnd(); }

    int FetchCount = 0;
    std::function<void()> OnFetch;

protected:
    // The base closes first, since it may still need the statement. After that the statement goes
    // only if the set isn't prepared; a prepared one keeps it for the next opening.
    void InternalClose() override {
        TQVRecordSet::InternalClose();
        if (!Prepared()) InternalUnprepare();
    }
    void InternalInitFieldDescs() override;
    uint32_t FetchRowsInto(TBlock* block) override;

private:
    // Holds because the constructor gave the base a TSqliteCommand.
    TSqliteCommand& Command() const { return static_cast<TSqliteCommand&>(GetCommand()); }
};

}  // namespace lumaris
