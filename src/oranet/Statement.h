// A statement of a direct session: its text, binds and defines, its cursor on the
// server, and the rows that came ahead of being asked for.
//
// A query that is executed for the first time brings, in one reply, the description of
// its columns, as many rows as the prefetch count says, and the end of data if that was
// all. Those rows wait in the row buffer as they came; the first fetch decodes them
// into the defines that exist by then. So a small query costs one round trip.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "oranet/ColumnList.h"
#include "oranet/Params.h"
#include "oranet/RowReader.h"
#include "oranet/SvcCtx.h"

namespace lumaris {

class TNetStmt final : public TNetHandle {
public:
    explicit TNetStmt(TNetEnvHandle* env);
    ~TNetStmt() override;

    // Operations answer an OCI status, with code and text of a failure in `error`, which
    // may be null. SvcCtx must be set before all of them.
    TSessionRef SvcCtx;

    // Takes the text apart: its type and its binds. The same text again is only parsed anew by
    // the server, at the next run.
    int32_t Prepare(TNetErrorHandle* error, std::string sql);
    // A PL/SQL block that is sent as it stands, with binds in the order of these names.
    void PrepareBlock(std::string sql, const std::vector<std::string>& binds = {});

    // Of a name that stands in the text twice, only the first bind is filled (PL/SQL
    // shares one). Positions count from 1. A bind that isn't there: ORA-01036.
    int32_t BindByName(TNetErrorHandle* error, std::string_view name, const TNetBuffers& buffers,
                       TNetParam** bind = nullptr);
    int32_t BindByPos(TNetErrorHandle* error, uint32_t position, const TNetBuffers& buffers,
                      TNetParam** bind = nullptr);
    int32_t DefineByPos(TNetErrorHandle* error, uint32_t position, const TNetBuffers& buffers,
                        TNetParam** define = nullptr);

    // Runs the statement for the array positions from `rowOffset` to `iterations` - 1;
    // 0 iterations count as 1. Returns 0, 1, 100 or -1.
    int32_t Execute(TNetErrorHandle* error, uint32_t iterations = 1, uint32_t rowOffset = 0, uint32_t mode = 0);
    // Brings the columns without running the statement.
    int32_t Describe(TNetErrorHandle* error);
    // Fills the defines with up to `rows` rows: 0, or 100 when the data ended. Attribute
    // AttrRowCount tells how many came in all.
    int32_t Fetch(TNetErrorHandle* error, uint32_t rows);
    int32_t CloseCursor(TNetErrorHandle* error);

    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t ParamGet(TNetErrorHandle* error, void** param, uint32_t position) override;

    // The result set that a block returned with DBMS_SQL.RETURN_RESULT; null beyond the last.
    TNetStmt* ImplicitResult(uint32_t index);

    // Becomes the handle of a cursor that the server opened.
    void AttachCursor(TNetSvcCtx* svc, int32_t cursorId);
    // Its number on the server of `svc`; 0 when it has none there.
    int32_t CursorId(const TNetSvcCtx& svc) const { return result_.Cursor.SvcCtx() == &svc ? result_.Cursor.Id : 0; }

    const std::string& Sql() const { return sql_; }
    oci::TStmtType Type() const { return type_; }
    TNetEnvHandle* Env() const { return static_cast<TNetEnvHandle*>(Parent); }

private:
    enum TState : uint32_t { StateInitialized = 1, StateExecuted = 2, StateEndOfFetch = 3 };

    bool IsPlSql() const { return type_ == oci::StmtBegin || type_ == oci::StmtDeclare; }
    // Of the latest call: it fetches, or executes a query.
    bool BringsRows() const { return rows_.End() > 0 || type_ == oci::StmtSelect; }
    TTNSConnection& Connection() const { return connection_.Get(); }
    template <class F>
    int32_t Guard(TNetErrorHandle* error, F&& body) {
        if (TNetSvcCtx* svc = SvcCtx) return svc->Guard(error, &result_, std::ref(body));
        return WithoutSession(error);
    }
    int32_t WithoutSession(TNetErrorHandle* error) const;
    int32_t BadBind(TNetErrorHandle* error);
    void SetBuffers(TNetParam& param, const TNetBuffers& buffers, TNetParam** result);
    void ParseText();
    void ParseBinds(bool replaceLiterals);
    void Forget();
    void ForgetRun();
    void DropImplicitResults();

    // StatementRequests.cpp: each writes one request.
    void WriteExecute(uint32_t options, bool sendText, bool sendDefines, bool sendBinds);
    void WriteExecute94(uint32_t options, bool sendText, size_t defines, size_t binds);
    void WriteExecute71(uint32_t options, bool sendText, size_t defines, size_t binds);
    void WriteText(bool sendText);
    void WriteReexecute(uint32_t options);
    void WriteFetch();
    void WriteOpenCursor();
    void WriteDescribe98(bool sendText);
    void WriteDescribe43(uint32_t position);
    void WriteParamMetadata(TNetParam& param);
    void WriteBindRows(uint32_t count);
    uint32_t ExecuteRows() const;
    uint32_t RowsToRequest() const;

    // StatementReplies.cpp
    int32_t ReadReply(TNetErrorHandle* error);
    void ReadMessages();
    void ReadReturnParameters();
    void ReadBindDirections();
    void ReadOutBinds();
    void ReadImplicitResults();
    int32_t ReadCursorReply(TNetErrorHandle* error);
    int32_t ReadDescribeReply(TNetErrorHandle* error, uint32_t* position = nullptr);

    // StatementRun.cpp
    void Attach();
    int32_t Run(TNetErrorHandle* error, uint32_t mode);
    int32_t RunCombined(TNetErrorHandle* error, uint32_t options);
    int32_t RunSeparate(TNetErrorHandle* error, uint32_t options);
    int32_t OpenCursor(TNetErrorHandle* error);
    int32_t DescribeColumns(TNetErrorHandle* error, bool sendText);
    int32_t FetchRows(TNetErrorHandle* error);
    void WriteFetchRequest();
    void CompleteDefines();
    bool WantsLobPrefetch() const;
    void PlanColumns();
    bool NeedsRedefine() const;
    bool CanPrefetch() const;
    void Defer(TNetErrorHandle* error, int32_t status);
    int32_t DeferredStatus(TNetErrorHandle* error);

    TNetConnectionRef connection_;
    std::string givenSql_;  // as it was prepared
    std::string sql_;       // as it is sent
    oci::TStmtType type_ = oci::StmtUnknown;
    TNetStmtResult result_;
    bool returning_ = false;       // DML with a RETURNING clause
    bool bindsUnchanged_ = false;  // since the last execution
    bool definesSent_ = false;     // with the call that brings the rows
    bool needsDescribe_ = false;   // a cursor that the server opened: its columns are unknown
    TState state_ = StateInitialized;
    TCallMode mode_ = TCallMode::Separate;

    std::vector<std::unique_ptr<TNetParam>> binds_;    // one an occurrence; one a name in PL/SQL
    std::vector<TNetParam*> bindNames_;                // the first of each name
    std::vector<TNetParam*> bindsByPosition_;          // in the order of the text
    std::vector<std::unique_ptr<TNetParam>> defines_;  // by position; may have gaps
    TColumnList columns_{this};
    TBytes bindDirections_;  // one byte a bind: 0x20 in, 0x10 out

    TNetStmt* owner_ = nullptr;  // of an implicit result
    std::vector<std::unique_ptr<TNetStmt>> implicitResults_;

    // The call that runs.
    uint32_t iterations_ = 1, rowOffset_ = 0;
    uint32_t bindIndex_ = 0;  // next array position to be sent

    TRowReader rows_;
    uint32_t prefetchRows_ = 0;  // how many may come ahead
    uint32_t fetchedRows_ = 0;   // since the execution: those that arrived, whatever the server counts
    // How the call that brought the waiting rows ended: 0, 100 for the end of data, or -1 with
    // its error.
    int32_t deferredStatus_ = 0;
    int32_t deferredCode_ = 0;
    std::string deferredText_;
};

}  // namespace lumaris
