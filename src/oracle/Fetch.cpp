// How rows come from the call interface into the records.

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/File.h"
#include "oracle/ObjectValue.h"
#include "oracle/RecordSet.h"
#include "oracle/ValueConverters.h"
#include "oravalues/CharsetIds.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

namespace {

constexpr int32_t MaxFetchRows = 800;
constexpr size_t MaxBlockSize = 16 << 20;  // bytes; wide rows come in smaller arrays
constexpr int32_t LengthSize = sizeof(uint16_t);

}  // namespace

struct TOCIRecordSet::TRows {
    uint8_t* Records;  // the first one; the others follow `Stride` bytes apart
    size_t Stride;
    uint8_t* Buffer;  // the rows of the fetch buffer
    int32_t RowSize;
    uint32_t Count;

    // Calls use(record, value in the fetch buffer) for every row that has a value there,
    // and null(record) for the rest.
    template <class TUse, class TOtherwise>
    void ForEach(const TColumn& column, TUse use, TOtherwise null) const {
        uint8_t* record = Records;
        uint8_t* value = Buffer + column.BufferOffset;
        for (uint32_t i = 0; i < Count; ++i, record += Stride, value += RowSize) {
            if (column.Field->IsNullIn(record)) null(record);
            else use(record, value);
        }
    }

    // Gives each record the heap buffer that alloc(value, length) makes; it may shorten the length.
    template <class TAlloc>
    void StoreInHeap(const TColumn& column, TAlloc alloc) const {
        const TQVFieldDesc& field = *column.Field;
        ForEach(
            column,
            [&](uint8_t* record, const uint8_t* value) {
                uint16_t length = Load<uint16_t>(value - LengthSize);
                Store<char*>(field.Value(record), alloc(value, length));
                field.SetValueLen(record, length);
            },
            [&](uint8_t* record) { field.SetValueLen(record, 0); });
    }
};

// --- The plan ---

TOCIRecordSet::TColumn TOCIRecordSet::PlanColumn(const TQVFieldDesc& field) const {
    using T = TOCIRecordSet;
    const int32_t length = field.Length;
    const uint16_t text = field.Fixed ? oci::TypeFixedChar : oci::TypeChar;
    constexpr int32_t inBuffer = 0;  // AllocFetchBuffer finds the place
    if (IsHeapDataType(field.DataType) && !field.Fixed && pieceLength_ > 0 && length >= pieceLength_ &&
        !Command().CurrentSvcCtx()->Environment->OldStyle) {
        const uint16_t type = field.DataType == fdtExtVarBytes ? oci::TypeLongRaw : oci::TypeLong;
        return {&field, type, InPieces, -1, &T::StorePieces};
    }
    switch (field.DataType) {
        case fdtString: return {&field, text, length, -1, &T::EndText};
        case fdtWideString: return {&field, text, 2 * length, -1, &T::EndWideText};
        case fdtExtString: return {&field, text, length, inBuffer, &T::StoreHeapText};
        case fdtExtWideString: return {&field, text, 2 * length, inBuffer, &T::StoreHeapWideText};
        case fdtVarBytes: return {&field, oci::TypeRaw, length};
        case fdtExtVarBytes: return {&field, oci::TypeRaw, length, inBuffer, &T::StoreHeapBytes};
        case fdtInt16: return {&field, oci::TypeInteger, 2};
        case fdtInt32: return {&field, oci::TypeInteger, 4};
        case fdtInt64: return {&field, oci::TypeInteger, 8};
        case fdtSingle: return {&field, oci::TypeBinaryFloat, 4};
        case fdtFloat: {
            bool isBinary = field.SubDataType == fdtBinaryFloat || field.SubDataType == fdtBinaryDouble;
            return {&field, isBinary ? oci::TypeBinaryDouble : oci::TypeFloat, 8};
        }
        case fdtBCD: return {&field, oci::TypeVarNum, sizeof(TOCINumberValue), inBuffer, &T::StoreCurrency};
        case fdtFMTBCD: return {&field, oci::TypeVarNum, sizeof(TOCINumberValue), -1, &T::StoreDecimals};
        case fdtNumber: return {&field, oci::TypeVarNum, sizeof(TOCINumberValue)};
        case fdtDateTime: return {&field, oci::TypeDate, OraDateSize};
        case fdtSQLTimeStamp: return {&field, oci::TypeTimeStampBytes, OraTimeStampSize, inBuffer, &T::StoreTimeStamps};
        case fdtTimeStamp:
        case fdtTimeStampLTZ: return {&field, oci::TypeTimeStampBytes, OraTimeStampSize};
        case fdtTimeStampTZ: return {&field, oci::TypeTimeStampTZBytes, OraTimeStampTZSize};
        case fdtIntervalYM: return {&field, oci::TypeIntervalYMBytes, IntervalYMSize};
        case fdtIntervalDS: return {&field, oci::TypeIntervalDSBytes, IntervalDSSize};
        case fdtBoolean: return {&field, oci::TypeBoolean, 2};
        case fdtMemo:
        case fdtWideMemo:
            if (field.DBType == dbtXML) return {&field, oci::TypeObject, sizeof(void*), inBuffer, &T::StoreDocuments};
            return {&field, oci::TypeLong, InPieces};
        case fdtBlob: return {&field, oci::TypeLongRaw, InPieces};
        case fdtOraBlob: return {&field, oci::TypeBlob, sizeof(void*), inBuffer, &T::StoreLobs};
        case fdtOraClob:
        case fdtWideOraClob: return {&field, oci::TypeClob, sizeof(void*), inBuffer, &T::StoreLobs};
        case fdtCursor: return {&field, oci::TypeCursor, sizeof(void*), inBuffer, &T::StoreCursors};
        case fdtObject:
        case fdtArray:
        case fdtTable:
        case fdtXML:
        case fdtAnyData:
        case fdtReference: {
            const uint16_t type = field.DataType == fdtReference ? oci::TypeRef : oci::TypeObject;
            if (!field.ObjectType) return {&field, type, NullOnly};
            return {&field, type, sizeof(void*), inBuffer, &T::StoreObjects};
        }
        case fdtBFile: return {&field, oci::TypeBFile, sizeof(void*), inBuffer, &T::StoreLobs};
        case fdtCFile: return {&field, oci::TypeCFile, sizeof(void*), inBuffer, &T::StoreLobs};
        case fdtLabel: return {&field, oci::TypeLabel, NullOnly};
        case fdtUndefined: return {&field, oci::TypeUndefined, NullOnly};
        default: throw EError("Data type is not supported");
    }
}

void TOCIRecordSet::PlanColumns() {
    columns_.clear();
    rowSize_ = 0;
    for (const auto& field : FieldDescs()) {
        if (field->FieldDescKind != fdkData || field->HasParent()) continue;
        TColumn& column = columns_.emplace_back(PlanColumn(static_cast<TQVFieldDesc&>(*field)));
        if (column.ValueSize == InPieces) column.Pieces = std::make_unique<TColumn::TPieces>();
        if (column.BufferOffset < 0) continue;
        column.BufferOffset = rowSize_ + LengthSize;
        rowSize_ += (LengthSize + column.ValueSize + 1) & ~1;
    }
}

// --- Fetching ---

void TOCIRecordSet::FreeFetchBuffer() {
    if (fetchBuffer_.empty()) return;
    const TSvcCtxRef svcCtx = std::move(bufferSession_);
    for (const TColumn& column : columns_) {
        if (!column.HasHandles() && !column.HasInstances()) continue;
        for (size_t at = column.BufferOffset; at < fetchBuffer_.size(); at += rowSize_) {
            void* handle = Load<void*>(&fetchBuffer_[at]);
            if (column.HasInstances()) {  // of a fetch that broke off
                constexpr uint16_t force = 1;
                if (handle) svcCtx->API.OCIObjectFree(svcCtx->EnvHandle(), svcCtx->ErrorHandle(), handle, force);
            } else if (column.ExternalType != oci::TypeCursor) TOraLob::FreeLocator(*svcCtx, handle, column.IsFile());
            else if (handle) svcCtx->API.OCIHandleFree(handle, oci::HandleStmt);
        }
    }
    fetchBuffer_ = TBytes();  // and its memory
}

// The column's values as they arrive from the direct protocol.
TClientValues::TArray TOCIRecordSet::ArrayOf(const TColumn& column, TBlock* block, uint32_t count) {
    const TQVFieldDesc& field = *column.Field;
    const size_t itemSize = BlockMan().ItemSize();
    uint8_t* record = BlockMan().Record(block, 0);
    const bool inBuffer = column.BufferOffset >= 0;
    uint8_t* value = inBuffer ? &fetchBuffer_[column.BufferOffset] : field.Value(record);
    uint8_t* lengths = inBuffer ? value - LengthSize : field.HasValueLen ? record + field.Offset : nullptr;
    const size_t skip = inBuffer ? size_t(rowSize_) : itemSize;
    return {value, skip, record + field.NullOffset, itemSize, lengths, skip, count};
}

bool TOCIRecordSet::CanPrefetchLob(const TQVFieldDesc& field) const {
    const TOracleHome& home = Command().CurrentSvcCtx()->Home;
    if (home.IsDirect()) return true;
    const bool isOwnText = !IsNationalType(field.SubDataType) || field.DataType == fdtWideOraClob;
    return home.Version() >= (isOwnText ? 11000 : 12000) && Command().Connection()->GetServerVersionNumber() >= 11000;
}

void TOCIRecordSet::DefineColumn(TColumn& column, TBlock* block) {
    TOCICommand& command = Command();
    const TOCISvcCtx& svcCtx = *command.CurrentSvcCtx();
    const TQVFieldDesc& field = *column.Field;
    const uint32_t itemSize = uint32_t(BlockMan().ItemSize());
    uint8_t* record = BlockMan().Record(block, 0);
    const bool inPieces = column.ValueSize == InPieces, nullOnly = column.ValueSize == NullOnly;
    constexpr int32_t maxLongSize = 0x7FFFFFFF;

    TClientValues::TArray array = ArrayOf(column, block, block->ItemCount);
    void* value = array.Values;
    uint16_t* lengths = reinterpret_cast<uint16_t*>(array.Lengths);
    int32_t size = column.ValueSize;
    uint16_t type = column.ExternalType;
    // Clients before 10.1 know only their own form of floats.
    const bool isBinary = type == oci::TypeBinaryFloat || type == oci::TypeBinaryDouble;
    if (isBinary && !svcCtx.Home.Has(10000)) type = oci::TypeFloat;
    if (!column.Client || column.Client->Count() != block->ItemCount) {
        column.Client = TClientValues::Create(command.CurrentSvcCtx(), type, size, block->ItemCount);
    }
    if (column.Client) {
        value = column.Client->Data();
        lengths = nullptr;
        size = column.Client->ItemSize();
        type = column.Client->ExternalType();
        array.ValueSkip = size_t(size);
    }
    void* define = nullptr;
    command.Check(svcCtx.API.OCIDefineByPos(command.GetCursor()->GetOCIStmt(), &define, svcCtx.ErrorHandle(),
                                            uint32_t(field.ActualFieldNo), inPieces || nullOnly ? nullptr : value,
                                            inPieces   ? maxLongSize
                                            : nullOnly ? 0
                                                       : size,
                                            type, record + field.NullOffset, inPieces ? nullptr : lengths, nullptr,
                                            inPieces ? oci::ModeDynamic : uint32_t(oci::ModeDefault)));
    if (inPieces) {
        *column.Pieces = {};
        column.FirstRecord = record;
        column.Stride = itemSize;
        command.Check(
            svcCtx.API.OCIDefineDynamic(define, svcCtx.ErrorHandle(), &column, reinterpret_cast<void*>(&TakePiece)));
    }
    if (column.HasInstances()) {
        command.Check(svcCtx.API.OCIDefineObject(define, svcCtx.ErrorHandle(),
                                                 ObjectRoom()->GetDescriptor(*field.ObjectType),
                                                 reinterpret_cast<void**>(value), nullptr, nullptr, nullptr));
    }
    command.Check(svcCtx.API.OCIDefineArrayOfStruct(define, svcCtx.ErrorHandle(), uint32_t(array.ValueSkip), itemSize,
                                                    uint32_t(array.LengthSkip), 0));
    if (IsLobType(field.DataType) && command.LobPrefetchSize > 0 && CanPrefetchLob(field)) {
        if (!svcCtx.Home.IsDirect()) svcCtx.SetAttr(define, oci::HandleDefine, oci::AttrLobPrefetchLength, int32_t(1));
        svcCtx.SetAttr(define, oci::HandleDefine, oci::AttrLobPrefetchSize, uint32_t(command.LobPrefetchSize));
    }
    if (IsNationalType(field.SubDataType))
        svcCtx.SetAttr(define, oci::HandleDefine, oci::AttrCharsetForm, uint8_t(oci::FormNational));
    bool isWide =
        field.DataType == fdtWideString || field.DataType == fdtExtWideString || field.DataType == fdtWideMemo;
    if (isWide) svcCtx.SetAttr(define, oci::HandleDefine, oci::AttrCharsetId, uint16_t(CharsetUtf16));
    else if (svcCtx.Environment->Unicode)
        svcCtx.SetAttr(define, oci::HandleDefine, oci::AttrCharsetId, uint16_t(CharsetUtf8));
}

// Called inside the fetch, with room wanted for the next piece of a value.
int32_t TOCIRecordSet::TakePiece(void* context, void*, uint32_t row, void** buffer, uint32_t** length, uint8_t* piece,
                                 void** indicator, uint16_t** code) noexcept {
    auto& column = *static_cast<TColumn*>(context);
    uint8_t* record = column.FirstRecord + row * column.Stride;
    *indicator = record + column.Field->NullOffset;
    column.Pieces->Reader.Offer(
        [&]() -> TBlob& {
            const uint16_t type = column.Field->DataType;
            if (IsHeapDataType(type)) {
                auto& texts = column.Pieces->Texts;
                if (texts.size() <= row) texts.resize(row + 1);
                if (!texts[row]) texts[row] = MakeRef<TBlob>();
                return *texts[row];
            }
            uint8_t* slot = column.Field->Value(record);
            if (!SlotObject(slot)) {
                auto blob = MakeRef<TBlob>(type == fdtWideMemo);
                blob->EnableRollback();
                SetSlotObject(slot, std::move(blob));
            }
            return static_cast<TBlob&>(*SlotObject(slot));
        },
        buffer, length);
    if (code) *code = nullptr;
    *piece = oci::PieceNext;
    return oci::ContinueCode;
}

uint32_t TOCIRecordSet::FetchRowsInto(TBlock* block) {
    TOCICommand& command = Command();
    if (command.GetCursorState() < csBound) return 0;
    command.CheckActive();
    const TSvcCtxRef svcCtx = command.CurrentSvcCtx();
    auto lock = svcCtx->Lock();
    if (rowSize_ && fetchBuffer_.empty()) {
        fetchBuffer_.resize(size_t(rowSize_) * FetchRows());
        bufferSession_ = svcCtx;
    }
    // The rows before took their handles along.
    for (const TColumn& column : columns_) {
        if (!column.HasHandles()) continue;
        for (size_t at = column.BufferOffset; at < fetchBuffer_.size(); at += rowSize_) {
            if (Load<void*>(&fetchBuffer_[at])) continue;
            void* handle = nullptr;
            if (column.ExternalType != oci::TypeCursor) handle = TOraLob::AllocLocator(*svcCtx, column.IsFile());
            else svcCtx->Check(svcCtx->API.OCIHandleAlloc(svcCtx->EnvHandle(), &handle, oci::HandleStmt, 0, nullptr));
            Store<void*>(&fetchBuffer_[at], handle);
        }
    }
    for (TColumn& column : columns_) DefineColumn(column, block);
    const TEpoch::TMark mark = rows_.Mark();
    uint32_t count;
    try {
        count = IsScrollable() ? FetchScrolled() : command.FetchRows(block->ItemCount);
    } catch (...) {
        if (mark.IsCurrent() && !IsScrollable()) BreakOff();
        throw;
    }
    if (!mark.IsCurrent()) return 0;
    for (TColumn& column : columns_) {
        if (column.Pieces) column.Pieces->Reader.Finish();
        if (column.Client) column.Client->Take(ArrayOf(column, block, count));
    }
    return count;
}

void TOCIRecordSet::ProcessFetchedBlock(TBlock* block, uint32_t count) {
    TRows rows{BlockMan().Record(block, 0), BlockMan().ItemSize(), fetchBuffer_.data(), rowSize_, count};
    for (const TColumn& column : columns_) {
        if (column.Convert) (this->*column.Convert)(column, rows);
    }
}

// With PropUnprepareAfterFetch a stop is the end of the data.
bool TOCIRecordSet::BeforeFetch() {
    if (!IsFetchBroken()) return TQVRecordSet::BeforeFetch();
    if (!unprepareAfterFetch_) return false;
    Command().SetCursorState(csFetched);
    FreeFetchBuffer();
    return false;
}

// All rows of the result, in calls that grow with it.
void TOCIRecordSet::FetchAll() {
    ResumeFetch();
    const int32_t rows = FetchRows();
    const size_t recordSize = BlockMan().ItemSize() + size_t(rowSize_);
    try {
        while (FetchBlock(false)) {
            int32_t more = 2 * FetchRows();
            if (more <= MaxFetchRows && size_t(more) * recordSize <= MaxBlockSize) SetFetchRows(more);
        }
    } catch (...) {
        SetFetchRows(rows);
        throw;
    }
    SetFetchRows(rows);
}

// --- Values into records ---

void TOCIRecordSet::EndText(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    const bool trim = RightTrimText(field.Fixed);
    uint8_t* record = rows.Records;
    for (uint32_t i = 0; i < rows.Count; ++i, record += rows.Stride) {
        uint8_t* text = field.Value(record);
        uint16_t length = field.IsNullIn(record) ? 0 : field.ValueLen(record);
        if (trim)
            while (length && (text[length - 1] == ' ' || text[length - 1] == 0)) --length;
        text[length] = 0;
        field.SetValueLen(record, length);
    }
}

void TOCIRecordSet::EndWideText(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    const bool trim = RightTrimText(field.Fixed);
    uint8_t* record = rows.Records;
    for (uint32_t i = 0; i < rows.Count; ++i, record += rows.Stride) {
        uint8_t* text = field.Value(record);
        uint16_t length = field.IsNullIn(record) ? 0 : field.ValueLen(record);
        auto last = [&] { return Load<char16_t>(text + 2 * (length - 1)); };
        if (trim)
            while (length && (last() == u' ' || last() == 0)) --length;
        Store<char16_t>(text + 2 * length, 0);
        field.SetValueLen(record, length);
    }
}

void TOCIRecordSet::StoreHeapText(const TColumn& column, const TRows& rows) {
    const bool trim = RightTrimText(column.Field->Fixed);
    TStringHeap& heap = StringHeap();
    rows.StoreInHeap(column, [&](const uint8_t* value, uint16_t& length) {
        std::string_view text = AsText({value, length});
        return trim ? heap.AllocTrimmedStr(text, length) : heap.AllocStr(text);
    });
}

void TOCIRecordSet::StoreHeapWideText(const TColumn& column, const TRows& rows) {
    const bool trim = RightTrimText(column.Field->Fixed);
    TStringHeap& heap = StringHeap();
    rows.StoreInHeap(column, [&](const uint8_t* value, uint16_t& length) {
        // The buffer's rows and values begin at even places.
        std::u16string_view text(reinterpret_cast<const char16_t*>(value), length);
        return trim ? heap.AllocTrimmedWideStr(text, length) : heap.AllocWideStr(text);
    });
}

void TOCIRecordSet::StoreHeapBytes(const TColumn& column, const TRows& rows) {
    TStringHeap& heap = StringHeap();
    rows.StoreInHeap(column, [&](const uint8_t* value, uint16_t length) {
        char* bytes = heap.NewBuf(length);
        if (length) std::memcpy(bytes, value, length);
        return bytes;
    });
}

void TOCIRecordSet::StorePieces(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    auto& texts = column.Pieces->Texts;
    texts.resize(rows.Count);
    uint8_t* record = rows.Records;
    for (uint32_t i = 0; i < rows.Count; ++i, record += rows.Stride) {
        TByteView value = texts[i] && !field.IsNullIn(record) ? texts[i]->Contents() : TByteView();
        value = value.first(std::min(value.size(), size_t(UINT16_MAX)));
        const size_t unit = field.DataType == fdtExtWideString ? 2 : 1;
        field.SetValueLen(record, uint16_t(value.size() / unit));
        if (field.IsNullIn(record)) continue;
        char* buffer = StringHeap().NewBuf(value.size() + unit);
        std::fill_n(std::copy(value.begin(), value.end(), buffer), unit, '\0');
        Store<char*>(field.Value(record), buffer);
    }
    texts.clear();
}

void TOCIRecordSet::StoreTimeStamps(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    rows.ForEach(
        column,
        [&](uint8_t* record, const uint8_t* value) {
            TByteView bytes(value, Load<uint16_t>(value - LengthSize));
            TSQLTimeStamp stamp;
            try {
                stamp = OraDateToSQLTimeStamp(bytes);
            } catch (const EError&) {
                // A date before the common era, one in an unknown region, or a damaged one. Its fields stand in the
                // record as they are: whoever reads this row finds out, and nobody else.
                TDateTimeFields f = GetDateTimeFields(bytes);
                stamp = {int16_t(f.Year),    uint16_t(f.Month),  uint16_t(f.Day),     uint16_t(f.Hour),
                         uint16_t(f.Minute), uint16_t(f.Second), f.Nanoseconds / 1000};
            }
            Store<TSQLTimeStamp>(field.Value(record), stamp);
        },
        [&](uint8_t* record) { Store<TSQLTimeStamp>(field.Value(record), {}); });
}

void TOCIRecordSet::StoreCurrency(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    rows.ForEach(
        column,
        [&](uint8_t* record, const uint8_t* value) {
            Store<int64_t>(field.Value(record), NumberToTenThousandths(OCINumberBytes(value)));
        },
        [&](uint8_t* record) { Store<int64_t>(field.Value(record), 0); });
}

void TOCIRecordSet::StoreDecimals(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    uint8_t* record = rows.Records;
    for (uint32_t i = 0; i < rows.Count; ++i, record += rows.Stride) {
        bool isNull = field.IsNullIn(record);
        Store<TBcd>(field.Value(record), isNull ? TBcd() : TOCINumber::ToBCD(OCINumberBytes(field.Value(record))));
    }
}

void TOCIRecordSet::StoreLobs(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    const TSvcCtxRef& svcCtx = Command().CurrentSvcCtx();
    // Files are mostly wanted for their names; a rule asks for the contents.
    const bool readNow = Command().LobsInMemory && !deferLobs_ && (!column.IsFile() || field.MapRule);
    rows.ForEach(
        column,
        [&](uint8_t* record, uint8_t* value) {
            TRef<TOraLob> lob = NewLob(field, svcCtx);
            lob->AdoptLocator(Load<void*>(value));
            Store<void*>(value, nullptr);
            if (readNow) lob->ReadLob();
            else lob->NeedRead();
            if (!Command().LobsInMemory) lob->SetCached(false);
            SetSlotObject(field.Value(record), std::move(lob));
        },
        [](uint8_t*) {});
}

void TOCIRecordSet::StoreCursors(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    rows.ForEach(
        column,
        [&](uint8_t* record, uint8_t* value) {
            auto cursor = MakeRef<TOraCursor>();
            cursor->Init(Command().CurrentSvcCtx());
            cursor->AdoptStmt(Load<void*>(value));
            Store<void*>(value, nullptr);
            cursor->State = csExecuted;
            SetSlotObject(field.Value(record), std::move(cursor));
        },
        [](uint8_t*) {});
}

void TOCIRecordSet::StoreObjects(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    const TSvcCtxRef& svcCtx = Command().CurrentSvcCtx();
    const bool isCached = Command().Connection()->KeepObjectTypes && !svcCtx->Home.IsDirect();
    auto store = [&](uint8_t* record, void* instance) {
        auto object = ObjectRoom()->Create(field.DataType, svcCtx, field.ObjectType);
        if (instance) object->TakeInstance(instance);
        if (instance && isCached) object->MarkCached();
        SetSlotObject(field.Value(record), std::move(object));
    };
    rows.ForEach(
        column,
        [&](uint8_t* record, uint8_t* value) {
            void* instance = Load<void*>(value);
            Store<void*>(value, nullptr);
            store(record, instance);
        },
        [&](uint8_t* record) { store(record, nullptr); });
}

// The texts of XMLTYPE values, as large texts.
void TOCIRecordSet::StoreDocuments(const TColumn& column, const TRows& rows) {
    const TQVFieldDesc& field = *column.Field;
    const TSvcCtxRef& svcCtx = Command().CurrentSvcCtx();
    rows.ForEach(
        column,
        [&](uint8_t* record, uint8_t* value) {
            auto document = ObjectRoom()->Create(fdtXML, svcCtx, field.ObjectType);
            document->TakeInstance(Load<void*>(value));
            Store<void*>(value, nullptr);
            auto text = MakeRef<TBlob>(field.DataType == fdtWideMemo);
            text->SetAsString(document->GetAsVariant().AsText());
            text->EnableRollback();
            SetSlotObject(field.Value(record), std::move(text));
        },
        [](uint8_t*) {});
}

}  // namespace lumaris
