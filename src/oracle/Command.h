// The Oracle command: a statement with its parameters, its execution and its rows.
#pragma once

#include "access/Command.h"
#include "oracle/Cursor.h"
#include "oracle/Param.h"
#include "oracle/StatementText.h"

namespace lumaris {

class TFieldDesc;
class TOCIConnection;

// What a statement does, in the server's own numbers. Others occur too.
enum TSQLFunction : uint16_t {
    SqlUnknown = 0,  // until it has run
    SqlInsert = 3,
    SqlSelect = 4,
    SqlUpdate = 5,
    SqlDelete = 9,
    SqlUnbound = 27,  // runs without its parameters
    SqlBlock = 34,
    SqlMerge = 189,
};

// Up to which precision and scale a NUMBER becomes which type. -1 in a command's limits
// means the connection's.
struct TNumberLimits {
    int32_t Int16 = -1;  // digits
    int32_t Int32 = -1;
    int32_t Int64 = -1;
    int32_t Double = -1;
    struct TPair {
        int32_t Precision = -1, Scale = 0;
    };
    TPair BCD, FMTBCD;

    // The numbers of these options of commands and connections.
    enum TProp : int {
        PropInt32 = 1024,
        PropDouble = 1025,
        PropInt16 = 1050,
        PropInt64 = 1051,
        PropBCD = 1052,     // "precision,scale"
        PropFMTBCD = 1053,  // "precision,scale"
    };
    bool SetProp(int code, const TVariant& value);  // false for other numbers
};

enum TFetchOrientation : uint16_t { foLast = 8, foAbsolute = 32 };

// Used as: SetConnection, SetSQL, fill the parameters, Execute. A statement that runs again
// and again is prepared first: then each further run sends the values alone.
//
// A query is executed by Execute and read through the record set that owns the command.
class TOCICommand final : public TQVCommand {
public:
    TOCICommand();
    ~TOCICommand() override;

    int32_t CallTimeout = 0;   // seconds for each call; 0: no limit
    bool AllAsText = false;    // NUMBER, DATE and RAW columns become text
    bool LobsInMemory = true;  // LOBs are read with their row
    bool Scrollable = false;   // a query's rows can be read in any order
    bool KeepRowId = false;    // GetRowId tells the row that the statement touched
    bool RawAsText = true;
    bool NumbersAsText = false;
    bool TemporaryLobs = false;       // LOB parameters are sent ahead of the statement
    bool TrimFixedText = false;       // CHAR output parameters lose the blanks at their end
    bool OnlyIntegers = false;        // NUMBER becomes an integer or a double
    bool StatementCache = false;      // with the connection's, of a client library
    bool NamedNotation = false;       // procedure calls name their arguments
    int32_t LobPrefetchSize = 32768;  // LOBs up to this size come with their rows
    TNumberLimits Limits;

    // clang-format off
    // The numbers of the options: PropAllAsText is the member AllAsText. TNumberLimits has those of
    // Limits.
    enum TProp : int {
        PropAllAsText = 36, PropLobsInMemory = 1010, PropScrollable = 1013, PropKeepRowId = 1014, PropRawAsText = 1019,
        PropNumbersAsText = 1020, PropTemporaryLobs = 1026, PropStatementCache = 1033, PropOnlyIntegers = 1056,
        PropNamedNotation = 1068, PropLobPrefetchSize = 1070,
        PropPrefetchRows = 48,   // rows that come with the execution, of the command's own cursor
        PropOption1054 = 1054,   // accepted, without effect

        // Read only, see the functions of these names.
        PropSQLType = 8, PropFetchedRows = 9, PropErrorOffset = 1004,
    };
    // clang-format on

    void SetConnection(TQVConnection* connection) override;
    TOCIConnection* Connection() const { return oraConnection_; }

    void Prepare() override;  // sends nothing; Execute repeats it after a new logon
    // Has the server parse the text anew at the next run: the tables may be others by now.
    void Reparse();
    void Unprepare() override;
    void Execute() override;
    bool IsBatchStatement() override { return true; }
    void BreakExec();  // from another thread: the call that runs fails with ORA-01013

    void SetProp(int code, const TVariant& value) override;
    TVariant GetProp(int code) override;

    TCursorState GetCursorState() const override { return cursor_->State; }
    void SetCursorState(TCursorState state) override { cursor_->State = state; }

    uint16_t SQLType() const { return sqlType_; }  // a TSQLFunction
    bool ReadsOrWritesRows() const { return sqlType_ != SqlUnknown && sqlType_ != SqlBlock && sqlType_ != SqlUnbound; }
    bool IsBlock() const;  // PL/SQL; known before the statement is prepared
    // Of the last execution, or the rows fetched from it so far.
    int64_t GetRowsProcessed() const { return fetchedRows_ ? fetchedRows_ : rowsProcessed_; }
    const std::string& GetRowId() const { return rowId_; }
    // Where the server stopped understanding the text, counted from 0 in GetSQL().
    int32_t GetErrorOffset() const { return text_.OriginalOffset(errorOffset_); }

    // The cursor that the command works on: its own, or one that was given to it.
    const TRef<TOraCursor>& GetCursor() const { return cursor_; }
    void SetCursor(TRef<TOraCursor> cursor);  // none: back to its own
    bool IsOwnCursor() const { return cursor_ == ownCursor_; }
    // The result sets that a PL/SQL block returned without parameters.
    const std::vector<TRef<TOraCursor>>& ImplicitResults() const { return implicitResults_; }
    // Those, then the cursor parameters: the next one behind the current cursor that has
    // rows, or none. From the command's own cursor that is the first.
    TRef<TOraCursor> NextCursor();
    bool RowsReturn() const;

    // Describes the procedure `name` ("pkg.proc", "pkg.proc:2" for the second overload),
    // makes its arguments the parameters and a block that calls it the statement.
    void CreateProcCall(const std::string& name, bool describe = true);
    void DescribeProc(const std::string& name, int overload);

    std::unique_ptr<TSQLParser> CreateParser(std::string_view text) const override;
    const TSQLInfo& GetSQLInfo() const override;
    const TConverterManager& GetConverterManager() const override;

    // --- For the record set ---

    // How the NUMBER, TIMESTAMP... column becomes a field when no rule says otherwise.
    uint16_t GetDefaultFieldType(uint16_t dbType, int32_t length, int32_t scale, bool longStrings) const;
    // Another number means that the columns may be others. 0, which never says that they are the
    // same, when the command doesn't work on its own cursor.
    uint32_t DescriptionNumber();
    // Brings the description of a query's columns without running it.
    void DescribeQuery();
    // Raises when there is no cursor to read from, or when its session has ended.
    void CheckActive() const;
    // Fetches up to `rows` rows into the defines; the state becomes csFetched behind the last.
    uint32_t FetchRows(uint32_t rows);
    // Of a scrollable query: from the row `offset` on (foAbsolute), or the last one.
    uint32_t ScrollRows(uint32_t rows, TFetchOrientation orientation, int32_t offset);
    uint32_t GetCurrentRow();  // the last one fetched, counted from 1

    // Raises the error of a call, through the connection's error processing.
    void Check(int32_t status) {
        if (status != oci::Success) Fail(status);
    }
    const TSvcCtxRef& CurrentSvcCtx();

protected:
    std::unique_ptr<TParamDesc> CreateParamDesc() override { return std::make_unique<TOraParamDesc>(this); }
    std::string ParseSQL(std::string_view text, TParamDescs* params, std::string_view renamePrefix) override;
    void ParseSQLType() override;

private:
    struct TArgumentSize {
        int32_t Data, Precision, Scale;
    };
    TOraParamDesc& AddArgument(std::string name);
    struct TArgumentTables;
    void DescribeProc7(const std::string& name, int overload);
    void AskOldLibrary(const std::string& name, TArgumentTables& tables);
    void AskDescribePackage(const std::string& name, TArgumentTables& tables);
    void SetArgumentType(TOraParamDesc& param, uint32_t type, const TArgumentSize& size);
    // By the names that the dictionary has for them; "" is the result.
    using TObjectArguments = std::vector<std::pair<std::string, TOraParamDesc*>>;
    void ResolveParamObjectTypes(const std::string& name, int overload, const TObjectArguments& arguments);

    TOraParamDesc& Param(size_t index) { return static_cast<TOraParamDesc&>(Params()[index]); }
    void Fail(int32_t status);
    void PrepareText();
    void CheckSession();

    // Binding and execution
    void ExecutePrepared();
    void BindParams();
    void PrepareValues(TOraParamDesc& param);
    struct TBindBuffer;
    TBindBuffer BufferOf(TOraParamDesc& param);
    void BindParam(TOraParamDesc& param);  // REQUIRES: its values are prepared
    void SetCharset(const TOraParamDesc& param, void* bind);
    void SetMaxSizes(const TOraParamDesc& param, void* bind, int32_t size);
    void WriteLobs(TOraParamDesc& param, bool beforeRun);
    void ReadOutputs();
    int32_t Run(uint32_t mode);
    int32_t ReadErrorOffset();
    int32_t ExchangePieces(uint32_t mode);
    void ReadRowId();
    void CollectImplicitResults();
    void FreeImplicitResults();
    // An attribute of the statement, whatever its width.
    uint32_t StmtAttr(oci::TAttribute attribute);

    TOCIConnection* oraConnection_ = nullptr;
    TSvcCtxRef svcCtx_;
    TRef<TOraCursor> ownCursor_;
    TRef<TOraCursor> cursor_;
    std::vector<TRef<TOraCursor>> implicitResults_;
    TStatementText text_{""};
    uint16_t sqlType_ = SqlUnknown;
    int64_t rowsProcessed_ = 0;
    int64_t fetchedRows_ = 0;
    int32_t errorOffset_ = 0;
    std::string rowId_;
    uint32_t parseNumber_ = 0;
};

}  // namespace lumaris
