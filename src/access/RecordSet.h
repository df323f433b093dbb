// The rows of a query: a cache of records that a command fills.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string_view>

#include "access/Command.h"
#include "access/FieldDesc.h"
#include "access/Origins.h"
#include "memdata/MemData.h"

namespace lumaris {

// Open executes the command, describes the fields and fetches the first block, or all
// rows with FetchAll on. Walking forward fetches further blocks when it gets there.
//
// A driver supplies InternalInitFieldDescs, which adds a TQVFieldDesc for each column,
// and FetchRowsInto. REQUIRES of every concrete class: its destructor calls CloseAtEnd.
class TQVRecordSet : public TMemData, public TFieldOrigins {
public:
    explicit TQVRecordSet(std::unique_ptr<TQVCommand> command, const TTypeRules& rules = TTypeRules::Engine());

    TQVCommand& GetCommand() const { return *command_; }
    virtual void SetConnection(TQVConnection* connection) { command_->SetConnection(connection); }
    void SetSQL(std::string_view text) {
        command_->SetSQL(text);
        ForgetOrigins();
    }

    // Also takes the options of TFieldOrigins.
    enum TProp : int {
        PropUniDirectional = 10,       // only the block being read is kept; switches FetchAll off
        PropFetchRows = 11,            // rows of a block
        PropFetchAll = 12,             // Open fetches every row
        PropLongStringsAsString = 14,  // long character columns are text fields, not memos
        PropInlineStrings = 15,        // texts above 31 characters stand in the record, not in the heap
        PropIndexFieldNames = 17,      // what the rows are sorted by
        PropFetchAllLocked = 33,       // FetchAll keeps its value
        PropTrackFieldChanges = 94,    // records know which fields were written, from the next Open on

        // Accepted, without effect:
        PropOption41 = 41,
        PropOption42 = 42,
        PropOption85 = 85,  // kept for the caller
        PropOption89 = 89,
        PropOption90 = 90,
    };
    // A number that no class knows raises an error.
    virtual void SetProp(int code, const TVariant& value);
    virtual TVariant GetProp(int code);

    // Runs a statement without opening anything, once or for items of parameter arrays.
    virtual void ExecuteCommand(int32_t iters = 1, int32_t offset = 0);
    virtual bool RowsReturn() { return command_->ParsedSQLType == qtSelect; }

    virtual void FetchAll();

    // Asked before each block is fetched. Cancelling ends the data where it is. As all events of the
    // data (TData), these may close it.
    std::function<void(bool& cancel)> OnBeforeFetch;
    std::function<void()> OnAfterFetch;                    // also when it failed
    std::function<void(bool succeeded)> OnAfterExecFetch;  // behind the execution and the first rows
    std::function<void()> OnDataChanged;                   // of a view: its source has fetched
    std::function<void()> OnReopen;                        // the old rows are gone, the new ones not yet there
    void BreakFetch() { fetchCanceled_ = true; }           // before the next block; any thread may call it
    bool FetchedAll() const;

    void Prepare() override;
    void Reopen() override;
    bool IsFullReopen() override { return false; }
    void GetPriorRecord(uint8_t* record = nullptr) override;  // UniDirectional: only says Bof
    void SortItems() override;
    void FilterUpdated() override;
    bool GetConvertEOL() const override;
    bool GetChanged(const TFieldDesc& field, const uint8_t* record) override;
    void SetChanged(const TFieldDesc& field, uint8_t* record, bool isChanged) override;
    void InitRecord(uint8_t* record) override;
    std::unique_ptr<TFieldDesc> CreateFieldDesc() const override { return std::make_unique<TQVFieldDesc>(TypeRules()); }

    // --- Mapping: columns presented as other types ---
    TQVMapRules MapRules;  // come before those of the connection

    // What a described column must be fetched as to meet its rule; null: the driver chooses.
    const TFetchConverter* GetFetchConverter(std::string_view name, uint16_t dbType, int32_t dbLength,
                                             int32_t dbScale) const;

    // The bytes that GetFieldData may write, terminator included. Converted values have
    // no other bound: ask before reading.
    int32_t GetValueBufferSize(const TFieldDesc& field) const;
    // With `convert`, in the type that the field shows. A value that doesn't convert
    // raises EDataMappingError, unless the rule ignores errors. A large value lives until
    // the next one is read.
    void GetFieldData(const TFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest,
                      bool convert) override;
    void PutFieldData(const TFieldDesc& field, uint8_t* slot, uint8_t* lengthSlot, const uint8_t* source,
                      uint16_t length, bool convert, bool noRounding) override;
    TValueRef GetMappedDataBuf(const TFieldDesc& field, TValueRef value) override;

protected:
    void InternalPrepare() override { command_->Prepare(); }
    void InternalUnprepare() override { command_->Unprepare(); }
    void InternalOpen(bool reopen) override;
    void InternalClose() override;
    void InternalInitFields() override;
    void FreeData() override;
    void InitRecordSize() override;
    void ClearFields() override;
    void CheckIndexFieldNames() override;
    void InitSortColumn(TSortColumn& column) override;
    bool FetchBlock(bool fetchBack) override;

    // --- The driver's part of opening ---
    virtual bool NeedsDescribeOnPrepare() { return command_->ParsedSQLType == qtSelect; }
    virtual bool NeedDescribeFields() { return FieldDescs().empty(); }
    void CheckFieldDescs();  // describes the fields unless they are known
    // Executes, describes unless `reopen`, and fetches the first rows.
    virtual void ExecuteAndFetch(bool reopen);

    // --- The driver's part of fetching ---
    //
    // One block after the other: InitFetchedBlock, FetchRowsInto, ProcessFetchedBlock;
    // then its records join the cache. After an error the cache is as it was, and its reader
    // at the end.
    virtual bool Fetch(bool fetchBack);
    virtual bool CanFetchBack() const { return false; }
    // Prepares the records before they are fetched into. The slots that hold addresses
    // are empty by then; other bytes are undefined.
    virtual void InitFetchedBlock(TBlock* block) { (void)block; }
    // Returns how many rows came: fewer than the block holds are the last ones.
    virtual uint32_t FetchRowsInto(TBlock* block) = 0;
    // Turns what was fetched into what records hold.
    virtual void ProcessFetchedBlock(TBlock* block, uint32_t count) { (void)block, (void)count; }
    // Memory beside the records. Freed at the end of the data and when FetchRows changes.
    virtual void FreeFetchBuffer() {}
    // Returns false to fetch nothing more. Raises when BreakFetch was called.
    virtual bool BeforeFetch();
    bool IsFetchBroken() const { return fetchCanceled_; }
    void ResumeFetch() { fetchCanceled_ = false; }
    virtual bool UnprepareAfterFetch() { return false; }
    virtual bool KeepsOneBlock() const { return uniDirectional_; }

    // The common large type (fdtBlob, fdtMemo, fdtWideMemo) that a type of the driver's
    // own stands for; other types stay.
    virtual uint16_t GetGenericDataType(uint16_t dataType) const { return dataType; }

    int32_t FetchRows() const { return fetchRows_; }
    void SetFetchRows(int32_t rows);
    bool IsFetchAll() const { return fetchAll_; }
    bool LongStringsAsString = true;
    bool InlineStrings = true;

private:
    void AfterFetch();
    void FreeFetched();
    const TQVMapRule* FindMapRule(std::string_view name, uint16_t dbType, int32_t dbLength, int32_t dbScale) const;
    void MapField(TQVFieldDesc& field) const;
    void ConvertField(const TQVFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest);
    void ToRecordForm(TValueRef& value) const;
    [[noreturn]] void RaiseMappingError(const TQVFieldDesc& field, TConvertStatus status,
                                        const std::string& value) const;

    void ClearChanges(uint8_t* record) const;

    std::unique_ptr<TQVCommand> command_;
    TRef<TSharedObject> convertedObject_;  // what ConvertField gave the address of
    TBlock* fetched_ = nullptr;            // on its way into the cache, while an error hook may close the rows
    int32_t fetchRows_ = 25;
    bool uniDirectional_ = false;
    bool fetchAll_ = false;
    bool fetchAllLocked_ = false;
    bool trackFieldChanges_ = false;
    int32_t changesOffset_ = 0;  // in records: a bit for each field; 0: not tracked
    std::atomic<bool> fetchCanceled_ = false;
    bool option85_ = false;
};

}  // namespace lumaris
