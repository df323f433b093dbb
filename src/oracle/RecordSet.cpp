#include "oracle/RecordSet.h"

#include <algorithm>

#include "memdata/TimeStamps.h"
#include "oracle/Connection.h"
#include "oracle/Cursor.h"
#include "oracle/File.h"
#include "oracle/ObjectValue.h"
#include "oracle/ValueConverters.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

// --- Types ---

const TOraTypeRules& TOraTypeRules::Instance() {
    static constexpr TOraTypeRules rules;
    return rules;
}

int32_t TOraTypeRules::GetBufferSize(uint16_t dataType, int32_t length) const {
    switch (dataType) {
        case fdtDateTime: return OraDateSize;
        case fdtTimeStamp:
        case fdtTimeStampLTZ: return 2 + OraTimeStampSize;
        case fdtTimeStampTZ: return 2 + OraTimeStampTZSize;
        case fdtIntervalYM: return IntervalYMSize;
        case fdtIntervalDS: return IntervalDSSize;
        case fdtNumber: return sizeof(TOCINumberValue);
        default: return TTypeRules::GetBufferSize(dataType, length);
    }
}

bool TOraTypeRules::IsBlobDataType(uint16_t dataType) const {
    return IsLongType(dataType) || IsLobType(dataType) || IsFileType(dataType);
}

bool TOraTypeRules::HasValueLen(uint16_t dataType) const {
    return IsTimeStampType(dataType) || TTypeRules::HasValueLen(dataType);
}

uint16_t TOCIRecordSet::GetGenericDataType(uint16_t dataType) const {
    switch (dataType) {
        case fdtOraBlob: return fdtBlob;
        case fdtOraClob: return fdtMemo;
        case fdtWideOraClob:
        case fdtNClob: return fdtWideMemo;
        default: return dataType;
    }
}

// --- Life ---

TOCIRecordSet::TOCIRecordSet() : TQVRecordSet(std::make_unique<TOCICommand>(), TOraTypeRules::Instance()) {
    SetEmptyStrToNull = true;
    OnGetDBKeyList = [this](const std::string& table, const std::string&) {
        return Command().Connection()->GetKeyList(table);
    };
}

TOCIRecordSet::~TOCIRecordSet() {
    CloseAtEnd();
    FreeFetchBuffer();
}

void TOCIRecordSet::SetProp(int code, const TVariant& value) {
    switch (code) {
        case TOCICommand::PropAllAsText:
        case TOCICommand::PropCallTimeout: Command().SetProp(code, value); break;
        case PropKeepCommand: keepCommand_ = value.AsBool(); break;
        case PropUnprepareAfterFetch: unprepareAfterFetch_ = value.AsBool(); break;
        case PropDeferLobs: deferLobs_ = value.AsBool(); break;
        case PropOption1069: option1069_ = value.AsBool(); break;
        case PropPieceLength: pieceLength_ = value.AsInt32(); break;
        default: TQVRecordSet::SetProp(code, value);
    }
}

TVariant TOCIRecordSet::GetProp(int code) {
    switch (code) {
        case PropKeepCommand: return keepCommand_;
        case TOCICommand::PropCallTimeout: return Command().CallTimeout;
        case PropUnprepareAfterFetch: return unprepareAfterFetch_;
        case PropDeferLobs: return deferLobs_;
        case PropHasObjects: return HasFieldOfTypes({fdtObject, fdtReference, fdtArray, fdtTable, fdtXML, fdtAnyData});
        case PropOption1069: return option1069_;
        case PropPieceLength: return pieceLength_;
        default: return TQVRecordSet::GetProp(code);
    }
}

void TOCIRecordSet::InternalPrepare() {
    TQVRecordSet::InternalPrepare();
    ChoosePrefetch();
}

// The first rows come with the execution, one more than a block has: so a result that fits
// into it is known to be complete.
void TOCIRecordSet::ChoosePrefetch() {
    TOCICommand& command = Command();
    if (command.SQLType() != SqlSelect) return;
    const TOCIConnection& connection = *command.Connection();
    const bool hasLobs = connection.IsLobQuery(command.GetSQL());
    // Only the server makes texts of other values, and only when the defines ask for them.
    const bool asksForTexts =
        command.AllAsText || command.NumbersAsText || connection.TimeStampsAsText || connection.IntervalsAsText;
    command.GetCursor()->SetPrefetchRows(hasLobs || asksForTexts ? 0 : uint32_t(FetchRows()) + 1);
}

void TOCIRecordSet::Reparse() {
    Close();
    Command().Reparse();
    ChoosePrefetch();
}

void TOCIRecordSet::Describe() {
    if (!Prepared()) Prepare();
    if (FieldDescs().empty()) InitFields();
}

void TOCIRecordSet::ExecuteAndFetch(bool reopen) {
    TOCICommand& command = Command();
    const TEpoch::TMark mark = rows_.Mark();
    if (!Prepared() && command.GetCursorState() == csInactive) InternalPrepare();
    // A cursor that was given to the command is read on from where it stands.
    const bool isOpen = !command.IsOwnCursor() && command.GetCursor()->CanFetch();
    if (!isOpen && command.GetCursorState() != csExecuted) ExecuteCommand(command.BatchIters, command.BatchOffset);
    if (!mark.IsCurrent()) return;
    if (!RowsReturn()) throw EError("SQL statement doesn't return rows");
    if (NeedDescribeFields() || !(reopen || Prepared())) InitFields();
    if (IsFetchAll() && !IsScrollable()) FetchAll();
    else FetchBlock(false);
}

// A statement that brings rows stays prepared, for them to be read.
void TOCIRecordSet::ExecuteCommand(int32_t iters, int32_t offset) {
    TOCICommand& command = Command();
    const bool wasPrepared = command.GetPrepared();
    const TEpoch::TMark mark = rows_.Mark();
    try {
        command.Prepare();
        TQVRecordSet::ExecuteCommand(iters, offset);
    } catch (...) {
        if (!wasPrepared && mark.IsCurrent()) command.Unprepare();
        throw;
    }
    // A block that was given back cursors, as implicit results or in parameters, is read
    // through the first one.
    if (command.SQLType() == SqlBlock && command.IsOwnCursor()) command.SetCursor(command.NextCursor());
    if (!wasPrepared && !RowsReturn()) command.Unprepare();
}

bool TOCIRecordSet::RowsReturn() { return Command().RowsReturn(); }

TOCIRecordSet::TDescription TOCIRecordSet::Description() const {
    return {Command().DescriptionNumber(), MapRules.Revision() + Command().Connection()->MapRules.Revision()};
}

bool TOCIRecordSet::NeedDescribeFields() {
    if (TQVRecordSet::NeedDescribeFields()) return true;
    const TDescription now = Description();
    return !now.Columns || now != madeOf_;
}

// Back to the command's own cursor, from which the statement can run again.
void TOCIRecordSet::EndRun() {
    FreeFetchBuffer();
    Command().SetCursor(nullptr);
    if (Command().GetCursorState() > csPrepared) Command().SetCursorState(csPrepared);
}

void TOCIRecordSet::Reopen() {
    if (Active() && !IsAttached()) {
        // A cursor that came from elsewhere can't be had again.
        if (Command().GetSQL().empty()) throw EError("Reopen is not allowed");
        EndRun();
        if (!Prepared()) {  // nobody asked for the parsed text to stay: the tables may be others by now
            Command().Reparse();
            ChoosePrefetch();
        }
    }
    TQVRecordSet::Reopen();
}

void TOCIRecordSet::InternalClose() {
    EndRun();
    if (!Prepared()) InternalUnprepare();
}

void TOCIRecordSet::InternalUnprepare() {
    ForgetColumns();
    if (keepCommand_) return;
    Command().SetCursor(nullptr);
    TQVRecordSet::InternalUnprepare();
}

void TOCIRecordSet::ForgetColumns() {
    FreeFetchBuffer();
    columns_.clear();
    madeOf_ = {};
}

void TOCIRecordSet::BreakOff() {
    ForgetColumns();
    Command().Unprepare();
    prepared_ = false;
}

void TOCIRecordSet::Disconnect() {
    for (const auto& field : FieldDescs()) {
        if (!field->IsSharedObject || !field->InRecord()) continue;
        for (TItem* item = GetFirstItem(); item; item = Next(item))
            if (TSharedObject* object = SlotObject(field->Value(item->Record()))) object->Disconnect();
    }
    BreakOff();
}

void TOCIRecordSet::SetRightTrimFixedText(bool on) {
    TQVRecordSet::SetRightTrimFixedText(on);
    Command().TrimFixedText = on;
}

// --- Values ---

bool TOCIRecordSet::GetNull(const TFieldDesc& field, uint8_t* record) {
    if (!TQVRecordSet::GetNull(field, record)) return false;
    // New contents of an attribute reach the object around it with the next statement.
    const bool isStructured = IsStructuredType(field.DataType);
    if (!isStructured && !(field.IsBlob && field.HasParent())) return true;
    TSharedObject* object = GetFieldObject(field, record);
    if (!object) return true;
    return isStructured ? static_cast<TDBObject*>(object)->GetIsNull() : static_cast<TBlob*>(object)->IsNull();
}

void TOCIRecordSet::SetNull(const TFieldDesc& field, uint8_t* record, bool isNull) {
    if (!IsStructuredType(field.DataType)) return TQVRecordSet::SetNull(field, record, isNull);
    if (!field.HasParent()) field.SetNullIn(record, isNull);
    const bool hasParts = field.DataType == fdtObject || field.DataType == fdtArray || field.DataType == fdtTable;
    auto* object = static_cast<TOraObjectValue*>(GetFieldObject(field, record));
    if (object && (isNull || hasParts)) object->SetIsNull(isNull);
}

TRef<TOraLob> TOCIRecordSet::NewLob(const TFieldDesc& field, const TSvcCtxRef& svcCtx) const {
    if (IsFileType(field.DataType)) {
        auto file = MakeRef<TOraFile>(svcCtx);
        file->EnableNameRollback();
        return file;
    }
    const TLobType type = field.DataType == fdtOraBlob ? ltBlob : field.SubDataType == fdtNClob ? ltNClob : ltClob;
    auto lob = MakeRef<TOraLob>(svcCtx, type, field.DataType == fdtWideOraClob);
    lob->EnableRollback();
    return lob;
}

void TOCIRecordSet::CreateComplexField(uint8_t* record, const TFieldDesc& field) {
    const uint16_t type = field.DataType;
    TRef<TSharedObject> value;
    if (IsLobType(type) || IsFileType(type)) {
        value = NewLob(field, Command().CurrentSvcCtx());
    } else if (IsStructuredType(type)) {
        const TOCIConnection* connection = Command().Connection();
        if (!connection || !connection->GetConnected()) throw EError("Unsupported Disconnected mode type");
        if (ObjectRoom()) value = ObjectRoom()->Create(type, Command().CurrentSvcCtx(), field.ObjectType);
    } else if (type == fdtCursor) {
        auto cursor = MakeRef<TOraCursor>();
        cursor->Init(Command().CurrentSvcCtx());
        value = std::move(cursor);
    } else {
        return TQVRecordSet::CreateComplexField(record, field);
    }
    Store<TSharedObject*>(field.Value(record), value.Detach());
}

void TOCIRecordSet::CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field) {
    if (!IsStructuredType(field.DataType)) return TQVRecordSet::CopyComplexField(source, dest, field);
    auto* from = static_cast<TOraObjectValue*>(SlotObject(field.Value(source)));
    auto* to = static_cast<TOraObjectValue*>(SlotObject(field.Value(dest)));
    if (from && to) to->CopyFrom(*from);
}

// A DATE or TIMESTAMP, or what it counts as for a filter or an order.
TByteView TOCIRecordSet::Readable(TByteView date) const {
    static constexpr uint8_t fallback[] = {118, 199, 12, 30, 1, 1, 1};
    if (!IsComparing) return date;
    try {
        OraDateToSQLTimeStamp(date);
        return date;
    } catch (const EError&) { return fallback; }
}

void TOCIRecordSet::GetDateFromBuf(const uint8_t* slot, void* dest, bool hasParent, TDateFormat format) const {
    constexpr double msecsPerDay = 86400000;
    if (hasParent) return TQVRecordSet::GetDateFromBuf(slot, dest, hasParent, format);
    slot = Readable({slot, OraDateSize}).data();
    double msecs = OraDateToMSecs(slot);
    int64_t days = int64_t(msecs / msecsPerDay);
    switch (format) {
        case dfMSecs: Store<double>(dest, msecs); break;
        case dfDateTime: Store<double>(dest, OraDateToDateTime(slot).Days); break;
        case dfTime: Store<int32_t>(dest, int32_t(msecs - double(days) * msecsPerDay)); break;
        case dfDate: Store<int32_t>(dest, int32_t(days)); break;
    }
}

void TOCIRecordSet::PutDateToBuf(uint8_t* slot, const void* source, bool hasParent, TDateFormat format) const {
    constexpr double msecsPerDay = 86400000;
    constexpr double firstDay = 693594;  // 1899-12-30
    if (hasParent) return TQVRecordSet::PutDateToBuf(slot, source, hasParent, format);
    switch (format) {
        case dfMSecs: MSecsToOraDate(Load<double>(source), slot); break;
        case dfDateTime: DateTimeToOraDate({Load<double>(source)}, slot); break;
        case dfTime: MSecsToOraDate(firstDay * msecsPerDay + Load<int32_t>(source), slot); break;
        case dfDate: MSecsToOraDate(Load<int32_t>(source) * msecsPerDay, slot); break;
    }
}

TVariant TOCIRecordSet::GetDataAsVariant(const uint8_t* data, uint16_t length, const TValueKind& kind,
                                         bool useRollback) {
    switch (kind.DataType) {
        case fdtTimeStamp:
        case fdtTimeStampLTZ: return OraDateToSQLTimeStamp(Readable({data, length}));
        case fdtTimeStampTZ: return OraDateToSQLTimeStampOffset(Readable({data, length}));
        case fdtNumber: return TOCINumber::ToReal(OCINumberBytes(data));
        case fdtIntervalYM: return IntervalToText({data, IntervalYMSize});
        case fdtIntervalDS: return IntervalToText({data, IntervalDSSize});
        case fdtXML:
        case fdtAnyData: {
            auto* object = static_cast<TOraObjectValue*>(SlotObject(data));
            return object ? object->GetAsVariant() : TVariant(TNull());
        }
        default: break;
    }
    TValueKind generic = kind;
    generic.DataType = GetGenericDataType(kind.DataType);
    return TQVRecordSet::GetDataAsVariant(data, length, generic, useRollback);
}

void TOCIRecordSet::PutDataAsVariant(uint8_t* slot, uint8_t* lengthSlot, const TValueKind& kind, uint16_t limit,
                                     uint16_t scale, const TVariant& value, bool noRounding) {
    switch (kind.DataType) {
        case fdtNumber:
            if (value.Is<double>() || value.Is<float>()) {
                Store<TOCINumberValue>(slot, TOCINumber::FromReal(value.AsDouble()));
            } else {
                if (!value.IsInteger() && !value.IsText() && !value.Is<TCurrency>() && !value.Is<TBcd>())
                    throw EConvertError("Cannot convert type");
                Store<TOCINumberValue>(slot, TOCINumber::FromText(value.AsText()));
            }
            return;
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            const TDateTimeBytes stamp = VariantToOraDate(value, kind.DataType == fdtTimeStampTZ);
            std::memcpy(slot, stamp.Bytes, stamp.Length);
            Store<uint16_t>(lengthSlot, stamp.Length);
            return;
        }
        case fdtIntervalYM:
        case fdtIntervalDS: {
            if (!value.IsText()) throw EConvertError("Cannot convert type");
            const auto interval =
                TOCIInterval::OfText(kind.DataType == fdtIntervalYM ? itYearToMonth : itDayToSecond, value.AsText());
            std::memcpy(slot, interval.Bytes().data(), interval.Bytes().size());
            return;
        }
        case fdtXML:
        case fdtAnyData: return static_cast<TOraObjectValue&>(*SlotObject(slot)).SetAsVariant(value);
        default: break;
    }
    TValueKind generic = kind;
    generic.DataType = GetGenericDataType(kind.DataType);
    TQVRecordSet::PutDataAsVariant(slot, lengthSlot, generic, limit, scale, value, noRounding);
}

int TOCIRecordSet::InternalCompareFieldValue(const uint8_t* key, int32_t keyLength, uint16_t keyType,
                                             const uint8_t* value, int32_t valueLength, const TValueKind& kind,
                                             TCompareOptions options) {
    const std::string_view text = AsText({key, size_t(std::max(keyLength, 0))});  // when it is one
    switch (kind.DataType) {
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            const TByteView stamp = Readable({value, size_t(valueLength)});
            // Texts and dates name no zone: they are compared with the time that the field shows.
            if (keyType == fdtString)
                return CompareSQLTimeStamps(StrToSQLTimeStamp(text), OraDateToSQLTimeStamp(stamp));
            if (keyType == fdtDateTime)
                return CompareSQLTimeStamps(OraDateToSQLTimeStamp(Readable({key, OraDateSize})),
                                            OraDateToSQLTimeStamp(stamp));
            if (!IsTimeStampType(keyType)) break;
            return CompareSQLTimeStampOffsets(OraDateToSQLTimeStampOffset(Readable({key, size_t(keyLength)})),
                                              OraDateToSQLTimeStampOffset(stamp));
        }
        case fdtIntervalYM:
        case fdtIntervalDS: {
            const size_t size = kind.DataType == fdtIntervalYM ? IntervalYMSize : IntervalDSSize;
            const int type = kind.DataType == fdtIntervalYM ? itYearToMonth : itDayToSecond;
            TOCIInterval wanted(type), interval(type);
            if (keyType == fdtString) wanted = TOCIInterval::OfText(type, text);
            else if (keyType == kind.DataType) wanted.SetBytes({key, size});
            else break;
            interval.SetBytes({value, size});
            return wanted.Compare(interval);
        }
        case fdtNumber: {
            const TByteView number = OCINumberBytes(value);
            switch (keyType) {
                case fdtString: return TOCINumber::Compare(TOCINumber::FromText(text), number);
                case fdtInt32: return TOCINumber::Compare(TOCINumber::FromInt(Load<int32_t>(key)), number);
                case fdtInt64: return TOCINumber::Compare(TOCINumber::FromInt(Load<int64_t>(key)), number);
                case fdtSingle: return TOCINumber::Compare(TOCINumber::FromReal(Load<float>(key)), number);
                case fdtFloat: return TOCINumber::Compare(TOCINumber::FromReal(Load<double>(key)), number);
                case fdtNumber: return TOCINumber::Compare(OCINumberBytes(key), number);
                default: break;
            }
            break;
        }
        default:
            return TQVRecordSet::InternalCompareFieldValue(key, keyLength, keyType, value, valueLength, kind, options);
    }
    throw EError(Format("Internal error in %s.\r\nInvalid %s: %s", "TOCIRecordSet.InternalCompareFieldValue",
                        "FieldType", std::to_string(kind.DataType)));
}

}  // namespace lumaris
