// A statement: its text, its parameters and its execution.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "access/Params.h"
#include "access/SQLInfo.h"
#include "base/Variant.h"

namespace lumaris {

class TConverterManager;
class TQVConnection;
class TSQLParser;

enum TParsedSQLType : uint8_t {
    qtUnparsed,
    qtUnknown,
    qtSelect,
    qtCursor,
    qtInsert,
    qtUpdate,
    qtDelete,
    qtInsertReturning,
    qtUpdateReturning,
    qtExecuteBlock,
    qtCreate,
    qtDrop,
    qtCallProc,
    qtSelectProc,
    qtSelectInto,
    qtDeleteReturning,
    qtInsertOnConflict,
    qtUpdateOrInsert,
    qtInsertOnConflictReturning,
    qtCopyIn,
    qtCopyOut,
    qtMerge
};

// In the order in which a statement passes through them.
enum TCursorState : uint8_t {
    csInactive,
    csOpen,
    csParsed,
    csPrepared,
    csBound,
    csExecuteFetchAll,
    csExecuting,
    csExecuted,
    csFetching,
    csFetchingAll,
    csFetched
};

// Where a parameter's marker stands in the text for the server.
struct TRKParamInfo {
    std::string Name;
    TParamDesc* Param = nullptr;
    int32_t StartPosition = 0;  // counts from 1
    int32_t EndPosition = 0;    // the position behind the marker
};

// Used as: SetConnection, SetSQL, fill the parameters, Prepare, Execute or
// ExecuteBatch, Unprepare. The options are plain members, also reached by their
// numbers. A command belongs to one thread at a time.
class TQVCommand {
public:
    TQVCommand() = default;
    virtual ~TQVCommand() = default;
    TQVCommand(const TQVCommand&) = delete;
    TQVCommand& operator=(const TQVCommand&) = delete;

    bool AutoCommit = false;       // commits on success, when the connection's flag is on too
    bool ScanParams = true;        // SetSQL makes the parameters from the text's markers
    bool UseSQLAsIs = false;       // SetSQL leaves the text alone
    bool QuoteNames = false;       // for generated statements
    bool NumbersAsBCD = false;     // as the connection's
    bool NumbersAsFMTBCD = false;  // as the connection's
    bool Option31 = false;         // without effect, only kept for the caller
    int32_t BatchIters = 1;        // how many items of the parameter arrays to execute
    int32_t BatchOffset = 0;       // and from which one
    int32_t RowsProcessed = 0;

    // clang-format off
    // The numbers of the options: PropAutoCommit is the member AutoCommit.
    enum TProp : int {
        PropAutoCommit = 5, PropScanParams = 7, PropUseSQLAsIs = 20, PropQuoteNames = 21, PropNumbersAsBCD = 27,
        PropNumbersAsFMTBCD = 28, PropOption31 = 31, PropRowsProcessed = 91, PropBatchIters = 96, PropBatchOffset = 97,
        PropCallTimeout = 92,  // for drivers that have one

        // Without effect; their answers are fixed.
        PropOption29 = 29, PropOption32 = 32, PropOption40 = 40, PropOption49 = 49, PropOption95 = 95,
    };
    // clang-format on

    TParsedSQLType ParsedSQLType = qtUnparsed;
    void* Owner = nullptr;                             // who uses the command
    std::function<void(bool succeeded)> AfterExecute;  // after ExecuteBatch

    TQVConnection* GetConnection() const { return connection_; }
    virtual void SetConnection(TQVConnection* connection) { connection_ = connection; }

    // Drops the parameters and makes new ones from the markers ":name" and "?", see
    // ParseSQL. A repeated name gives a parameter for each marker.
    virtual void SetSQL(std::string_view text);
    const std::string& GetSQL() const { return sql_; }          // as the server gets it
    const std::string& GetUserSQL() const { return userSQL_; }  // as it was set

    TParamDescs& Params() { return params_; }
    const std::vector<TRKParamInfo>& ParamsInfo() const { return paramsInfo_; }
    TParamDesc* AddParam() { return params_.Add(CreateParamDesc()); }

    virtual void Prepare() { SetCursorState(csPrepared); }
    virtual void Unprepare() { SetCursorState(csInactive); }
    virtual bool GetPrepared() const { return GetCursorState() > csParsed; }
    // Runs the statement for the items that BatchIters and BatchOffset tell.
    virtual void Execute() = 0;
    // Runs it once for each of `iters` items of the parameter arrays, from `offset` on.
    // A failure inside an open transaction undoes the whole batch, when AutoCommit is on.
    void ExecuteBatch(int32_t iters, int32_t offset = 0);

    virtual TCursorState GetCursorState() const = 0;
    virtual void SetCursorState(TCursorState state) = 0;

    // Whether the statement may run with parameter arrays.
    virtual bool IsBatchStatement();

    virtual void SetProp(int code, const TVariant& value);
    virtual TVariant GetProp(int code);

    // What the driver is made of.
    virtual std::unique_ptr<TSQLParser> CreateParser(std::string_view text) const = 0;
    virtual const TSQLInfo& GetSQLInfo() const;
    virtual const TConverterManager& GetConverterManager() const = 0;

protected:
    virtual std::unique_ptr<TParamDesc> CreateParamDesc() { return std::make_unique<TParamDesc>(this); }

    // Finds the markers of a text and classifies the statement on the way. With
    // `params` each marker becomes "?" and, while ScanParams is on, a parameter there;
    // without, it becomes `renamePrefix` and the name. Returns the new text.
    virtual std::string ParseSQL(std::string_view text, TParamDescs* params, std::string_view renamePrefix = {});
    // Classifies the statement by its first words.
    virtual void ParseSQLType();

    std::string sql_;
    std::string userSQL_;
    std::vector<TRKParamInfo> paramsInfo_;

private:
    TQVConnection* connection_ = nullptr;
    TParamDescs params_;
};

}  // namespace lumaris
