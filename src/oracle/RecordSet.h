// The rows of an Oracle query.
#pragma once

#include "access/RecordSet.h"
#include "oracle/Command.h"
#include "oracle/DataTypes.h"
#include "oracle/Lob.h"
#include "oracle/PieceReader.h"

namespace lumaris {

// What records hold for the types of DataTypes.h. Dates are the 7-byte DATE. Null flags
// are the 2-byte indicators that the call interface writes.
class TOraTypeRules final : public TTypeRules {
public:
    constexpr TOraTypeRules() : TTypeRules(2) {}
    static const TOraTypeRules& Instance();

    int32_t GetBufferSize(uint16_t dataType, int32_t length) const override;
    bool IsBlobDataType(uint16_t dataType) const override;
    bool IsObjectDataType(uint16_t dataType) const override {
        return dataType == fdtCursor || IsStructuredType(dataType);
    }
    bool HasValueLen(uint16_t dataType) const override;
};

// Rows are fetched in arrays: the call interface writes each column of a block of records
// into the records themselves, one record after the other. What can't stand there as it
// comes (texts for the string heap, LOBs) passes through a fetch buffer. How a column goes
// is decided once, when the query is described.
//
// Preparing a query sends nothing. Its execution brings the description and the first rows,
// so a small result takes one call. A PL/SQL block that returns a cursor is a query too.
//
// Its life. Open alone is enough; Close then goes back to the start, else to "prepared".
//
//                command                             fields and columns     rows
//   prepared     on its own cursor, ready to run     of the last run        -
//   open         on the cursor that brings the rows  of this run            come
//   broken off   not prepared                        the fields alone       those that have come
//
// Prepare, Open and Close lead from one to the next and back. Disconnect, a failed fetch and, with
// PropUnprepareAfterFetch, the last row break it off. Reopen runs the statement again from wherever
// it stands. Each run asks whether it has the columns that the fields were made of: the server may
// describe others, a block bring another cursor, a rule be new, the session be another one.
class TOCIRecordSet final : public TQVRecordSet {
public:
    TOCIRecordSet();
    ~TOCIRecordSet() override;

    TOCICommand& Command() const { return static_cast<TOCICommand&>(GetCommand()); }

    // Also takes PropAllAsText and PropCallTimeout of the command.
    enum TProp : int {
        PropKeepCommand = 43,            // unpreparing leaves the command prepared
        PropUnprepareAfterFetch = 1003,  // unprepares behind the last row
        PropDeferLobs = 1007,            // reads LOBs when they are asked for and not with their row
        PropHasObjects = 1032,           // read only: some field holds objects
        PropOption1069 = 1069,           // without effect, only kept for the caller
        PropPieceLength = 1071,          // heap texts and bytes come in pieces from this length on; 0: never
    };
    void SetProp(int code, const TVariant& value) override;
    TVariant GetProp(int code) override;

    // Describes a query without running it, which costs a call of its own.
    void Describe();

    // Closes. The next Open has the statement parsed anew, and describes the fields again if
    // the server tells of other columns by then.
    void Reparse();

    void ExecuteCommand(int32_t iters = 1, int32_t offset = 0) override;
    // Whether the statement is a query or, once it has run, brought a cursor.
    bool RowsReturn() override;
    // BreakFetch ends it without an error: the rows stay, and the next FetchAll goes on.
    void FetchAll() override;
    void Reopen() override;
    // Ends the statement and lets go of the session. The rows stay, with what was read of
    // their LOBs.
    void Disconnect();
    void SetRightTrimFixedText(bool on) override;  // of output parameters too

    // Objects know themselves whether they are NULL.
    bool GetNull(const TFieldDesc& field, uint8_t* record) override;
    void SetNull(const TFieldDesc& field, uint8_t* record, bool isNull) override;
    // EError "Unsupported Disconnected mode type" for structured values without a session.
    void CreateComplexField(uint8_t* record, const TFieldDesc& field) override;
    void CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field) override;

    void GetDateFromBuf(const uint8_t* slot, void* dest, bool hasParent, TDateFormat format) const override;
    void PutDateToBuf(uint8_t* slot, const void* source, bool hasParent, TDateFormat format) const override;
    TVariant GetDataAsVariant(const uint8_t* data, uint16_t length, const TValueKind& kind,
                              bool useRollback = false) override;
    void PutDataAsVariant(uint8_t* slot, uint8_t* lengthSlot, const TValueKind& kind, uint16_t limit, uint16_t scale,
                          const TVariant& value, bool noRounding) override;
    // Timestamps also take texts and dates as keys, intervals texts, NUMBERs texts and numbers.
    int InternalCompareFieldValue(const uint8_t* key, int32_t keyLength, uint16_t keyType, const uint8_t* value,
                                  int32_t valueLength, const TValueKind& kind, TCompareOptions options) override;

    // Of scrollable queries: fetch what is missing.
    void SetToBegin() override;
    void SetToEnd() override;
    void SetRecNo(int32_t number) override;
    bool BookmarkValid(const TRecBookmark* bookmark) override;

protected:
    void InternalPrepare() override;
    void InternalUnprepare() override;
    void InternalInitFieldDescs() override;
    void InternalClose() override;
    bool NeedsDescribeOnPrepare() override { return false; }
    bool NeedDescribeFields() override;
    void ExecuteAndFetch(bool reopen) override;
    bool Fetch(bool fetchBack) override;
    bool CanFetchBack() const override { return IsScrollable(); }
    void InitData() override;
    bool KeepsOneBlock() const override { return IsScrollable() || TQVRecordSet::KeepsOneBlock(); }
    uint32_t FetchRowsInto(TBlock* block) override;
    void ProcessFetchedBlock(TBlock* block, uint32_t count) override;
    void FreeFetchBuffer() override;
    bool BeforeFetch() override;
    bool UnprepareAfterFetch() override { return unprepareAfterFetch_; }
    uint16_t GetGenericDataType(uint16_t dataType) const override;
    // The ROWID is.
    bool IsIdentity(const TQVFieldDesc& field) const override;
    // From the data dictionary, through links and synonyms: at least one call.
    bool QueryFieldsInfo(std::vector<TSQLObjectInfo>& tables, std::vector<TQVColumnInfo>& columns) override;

private:
    // How one column comes. Values stand in the record, or in a row of the fetch buffer.
    struct TColumn;
    // The rows of a block that has been filled.
    struct TRows;
    using TConvert = void (TOCIRecordSet::*)(const TColumn& column, const TRows& rows);
    // No length of a value: what can only be NULL is described with 0.
    enum TColumnSize : int32_t { InPieces = -2, NullOnly = -1 };
    struct TColumn {
        const TQVFieldDesc* Field;
        uint16_t ExternalType;
        int32_t ValueSize;          // InPieces, NullOnly or bytes
        int32_t BufferOffset = -1;  // in a row of the fetch buffer: a 2-byte length and the value
        TConvert Convert = nullptr;
        // Of a column that comes in pieces, while its rows are fetched. Texts on their way to the
        // string heap stand here.
        struct TPieces {
            TPieceReader Reader;
            std::vector<TRef<TBlob>> Texts;
        };
        std::unique_ptr<TPieces> Pieces = nullptr;
        // What a client library fetches in place of it.
        std::unique_ptr<TClientValues> Client = nullptr;
        uint8_t* FirstRecord = nullptr;
        size_t Stride = 0;

        // The value is a handle that the fetch fills.
        bool HasHandles() const {
            return ExternalType == oci::TypeBlob || ExternalType == oci::TypeClob || ExternalType == oci::TypeCursor ||
                   IsFile();
        }
        bool IsFile() const { return ExternalType == oci::TypeBFile || ExternalType == oci::TypeCFile; }
        // The fetch makes the handles itself.
        bool HasInstances() const {
            return ValueSize > 0 && (ExternalType == oci::TypeObject || ExternalType == oci::TypeRef);
        }
    };
    static int32_t TakePiece(void* context, void* define, uint32_t row, void** buffer, uint32_t** length,
                             uint8_t* piece, void** indicator, uint16_t** code) noexcept;

    // Life
    void ChoosePrefetch();
    void EndRun();
    void BreakOff();
    void ForgetColumns();
    // What the fields and the columns below were made of. They stay as long as it does.
    struct TDescription {
        uint32_t Columns = 0;  // see TOCICommand::DescriptionNumber
        uint32_t Rules = 0;
        bool operator==(const TDescription&) const = default;
    };
    TDescription Description() const;

    void DescribeColumn(uint32_t position);
    // `digits` are those that a NUMBER column needs in front of and behind its point.
    void ChooseFieldType(TQVFieldDesc& field, bool countsCharacters, int32_t digits) const;
    void PlanColumns();
    TColumn PlanColumn(const TQVFieldDesc& field) const;
    void DefineColumn(TColumn& column, TBlock* block);
    bool CanPrefetchLob(const TQVFieldDesc& field) const;
    TClientValues::TArray ArrayOf(const TColumn& column, TBlock* block, uint32_t count);

    // Scrolling.cpp
    enum { LastRow = -1 };
    bool IsScrollable() const;
    bool FetchWindow(int32_t first, int32_t count);
    bool ComesTo(int32_t row);
    uint32_t FetchScrolled();

    TByteView Readable(TByteView date) const;
    TRef<TOraLob> NewLob(const TFieldDesc& field, const TSvcCtxRef& svcCtx) const;

    void EndText(const TColumn& column, const TRows& rows);
    void EndWideText(const TColumn& column, const TRows& rows);
    void StoreHeapText(const TColumn& column, const TRows& rows);
    void StoreHeapWideText(const TColumn& column, const TRows& rows);
    void StoreHeapBytes(const TColumn& column, const TRows& rows);
    void StorePieces(const TColumn& column, const TRows& rows);
    void StoreTimeStamps(const TColumn& column, const TRows& rows);
    void StoreCurrency(const TColumn& column, const TRows& rows);
    void StoreDecimals(const TColumn& column, const TRows& rows);
    void StoreLobs(const TColumn& column, const TRows& rows);
    void StoreCursors(const TColumn& column, const TRows& rows);
    void StoreObjects(const TColumn& column, const TRows& rows);
    void StoreDocuments(const TColumn& column, const TRows& rows);

    TDescription madeOf_;
    std::vector<TColumn> columns_;
    int32_t rowSize_ = 0;       // of the fetch buffer; 0: none is needed
    TBytes fetchBuffer_;        // FetchRows rows
    TSvcCtxRef bufferSession_;  // its handles are of this one
    struct TWindow {
        int32_t First = 1, Count = 0;
        int32_t End() const { return First + Count; }
    };
    TWindow here_;      // the rows in memory,
    TWindow scrollTo_;  //   and those to fetch

    bool unprepareAfterFetch_ = false;
    bool deferLobs_ = false;
    bool keepCommand_ = false;
    bool option1069_ = true;
    int32_t pieceLength_ = 0;
};

}  // namespace lumaris
