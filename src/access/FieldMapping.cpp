// How a record set presents columns as other types than they are fetched as. The
// choice is made once for each column, when the fields are described; a plain column
// never meets a converter.
#include <optional>

#include "access/Connection.h"
#include "access/RecordSet.h"
#include "memdata/ValueHelpers.h"
#include "typemap/DateTimes.h"

namespace lumaris {

namespace {

constexpr int32_t kMaxValueLength = 65535;  // lengths in records are unsigned 16-bit

// Where the text or bytes of a field stand makes no difference to a rule.
bool Fits(uint16_t fieldType, uint16_t ruleType) {
    return fieldType == ruleType || (ruleType == fdtString && fieldType == fdtExtString) ||
           (ruleType == fdtWideString && fieldType == fdtExtWideString);
}

bool SameOrAny(int32_t wanted, int32_t actual) { return wanted == -1 || wanted == actual; }

bool MeetsRule(const TQVFieldDesc& field, const TQVMapRule& rule) {
    if (Fits(field.DataType, rule.DataType) && SameOrAny(rule.FieldLength, field.DBLength) &&
        SameOrAny(rule.FieldScale, field.DBScale))
        return true;
    if (field.DataType != rule.DataType) return false;
    bool isDecimal = IsDecimalType(rule.DataType);
    if (isDecimal && !SameOrAny(rule.FieldScale, field.Scale)) return false;
    return !(isDecimal || IsTextType(rule.DataType) || IsBytesType(rule.DataType)) ||
           SameOrAny(rule.FieldLength, field.Length);
}

// The forms of a value. Converters and callers (RecordFormat.h) see most types as records hold
// them. These differ:
//
//                           record               converter         caller
//   dates and times         as the data has them day, msecs, both  as converters
//   fdtVarBytes             the length apart     length in front   as converters
//   fdtInt8, fdtUInt8       16 bits              8 bits            16 bits
//   fdtUInt32, fdtSingle    32 bits              32 bits           64 bits
//   fdtVariant              an object            an object         a TVariant

// How the data's dates come to converters, or nothing for other types.
std::optional<TDateFormat> DateFormatOf(uint16_t type) {
    switch (type) {
        case fdtDate: return dfDate;
        case fdtTime: return dfTime;
        case fdtDateTime: return dfMSecs;
        default: return {};
    }
}

// A record's slot as converters see it.
class TConverterSlot {
public:
    TConverterSlot(const TData& data, const TFieldDesc& field)
        : data_(data), field_(field), format_(DateFormatOf(field.DataType)) {}

    const void* Read(const uint8_t* slot) {
        if (format_) {
            data_.GetDateFromBuf(slot, buffer_, field_.HasParent(), *format_);
            return buffer_;
        }
        const bool isUnreadable = data_.IsComparing && field_.DataType == fdtSQLTimeStamp &&
                                  LoadMoment(fdtSQLTimeStamp, slot).Status != csSuccess;
        if (!isUnreadable) return slot;
        Store<TSQLTimeStamp>(buffer_, {1899, 12, 30});
        return buffer_;
    }
    void* Target(uint8_t* slot) { return format_ ? buffer_ : slot; }
    void Write(uint8_t* slot) const {
        if (format_) data_.PutDateToBuf(slot, buffer_, field_.HasParent(), *format_);
    }

private:
    const TData& data_;
    const TFieldDesc& field_;
    const std::optional<TDateFormat> format_;
    uint8_t buffer_[sizeof(TSQLTimeStamp)] = {};
};

// A caller's value as converters see it.
class TCallersValue {
public:
    TCallersValue(uint16_t type, const uint8_t* value) : data_(value) {
        switch (type) {
            case fdtUInt32: Keep(uint32_t(Load<uint64_t>(value))); break;
            case fdtSingle: Keep(float(Load<double>(value))); break;
            case fdtVariant: {
                auto object = MakeRef<TVariantObject>();
                object->Value = *reinterpret_cast<const TVariant*>(value);
                Keep<TSharedObject*>(object.Get());
                object_ = std::move(object);
                break;
            }
            default: break;  // of 16 bits converters read the first 8
        }
    }
    const uint8_t* Data() const { return data_; }

private:
    template <class T>
    void Keep(T value) {
        Store<T>(own_, value);
        data_ = own_;
    }

    const uint8_t* data_;
    uint8_t own_[8] = {};
    TRef<TSharedObject> object_;
};

// Converted values are made for their reader, so texts and bytes need no heap.
uint16_t WithoutHeap(uint16_t dataType) {
    switch (dataType) {
        case fdtExtString: return fdtString;
        case fdtExtWideString: return fdtWideString;
        case fdtExtVarBytes: return fdtVarBytes;
        default: return dataType;
    }
}

template <class TChar>
uint16_t ExpandLines(uint8_t* text, uint16_t length) {
    std::basic_string<TChar> lines(length, TChar());
    std::memcpy(lines.data(), text, length * sizeof(TChar));
    lines = ExpandLFToCRLF(lines);
    std::memcpy(text, lines.c_str(), (lines.size() + 1) * sizeof(TChar));
    return uint16_t(lines.size());
}

const TQVFieldDesc* ConvertedField(const TFieldDesc& field, bool convert) {
    auto desc = convert ? static_cast<const TQVFieldDesc*>(&field) : nullptr;
    return desc && desc->OnDemandConverter ? desc : nullptr;
}

}  // namespace

// A rule for the column's name wins over one for its type, and one of the record set
// over one of the connection.
const TQVMapRule* TQVRecordSet::FindMapRule(std::string_view name, uint16_t dbType, int32_t dbLength,
                                            int32_t dbScale) const {
    TQVConnection* connection = GetCommand().GetConnection();
    const TQVMapRules* sources[] = {&MapRules, connection ? &connection->MapRules : nullptr};
    for (auto rules : sources)
        if (auto rule = rules ? rules->FindRuleByFieldName(name, dbType, dbLength, dbScale) : nullptr) return rule;
    for (auto rules : sources)
        if (auto rule = rules ? rules->FindRuleByDBType(dbType, dbLength, dbScale) : nullptr) return rule;
    return nullptr;
}

const TFetchConverter* TQVRecordSet::GetFetchConverter(std::string_view name, uint16_t dbType, int32_t dbLength,
                                                       int32_t dbScale) const {
    const TQVMapRule* rule = FindMapRule(name, dbType, dbLength, dbScale);
    return rule ? GetCommand().GetConverterManager().FindFetchConverter(dbType, dbLength, dbScale, rule->DataType)
                : nullptr;
}

void TQVRecordSet::InternalInitFields() {
    TMemData::InternalInitFields();
    ForgetOrigins();
    if (!MapRules.Enabled) return;
    for (const auto& field : FieldDescs()) MapField(static_cast<TQVFieldDesc&>(*field));
}

void TQVRecordSet::MapField(TQVFieldDesc& field) const {
    field.MapRule.reset();
    field.OnDemandConverter = nullptr;
    const TQVMapRule* rule = FindMapRule(field.Name, field.DBType, field.DBLength, field.DBScale);
    if (!rule || MeetsRule(field, *rule)) return;

    field.MapRule = *rule;
    // Asked for as text or bytes without a length, a large value stays one: nothing else has room
    // for all of it.
    if (rule->FieldLength == -1 && TypeRules().IsBlobDataType(field.DataType) &&
        (IsTextType(rule->DataType) || IsBytesType(rule->DataType)))
        return;

    uint16_t source = field.DataType == fdtVarBytes      ? uint16_t(fdtBytes)
                      : field.DataType == fdtExtVarBytes ? uint16_t(fdtExtBytes)
                                                         : field.DataType;
    const TOnDemandConverter* converter =
        GetCommand().GetConverterManager().FindOnDemandConverter(source, WithoutHeap(rule->DataType));
    if (!converter) return;

    field.OnDemandConverter = converter;
    if (rule->FieldLength >= 0) field.MapLength = rule->FieldLength;
    else if (converter->LengthSizeFunc) field.MapLength = converter->LengthSizeFunc(field.Length);
    else if (!TypeRules().HasValueLen(converter->DestDataType)) field.MapLength = field.Length;
    else field.MapLength = field.DataType < fdtBlob ? 32 : kMaxValueLength;  // numbers, dates; texts of any length
    field.MapLength = std::min(field.MapLength, kMaxValueLength);
    if (rule->FieldScale >= 0) field.MapScale = rule->FieldScale;
    else field.MapScale = converter->ScaleSizeFunc ? converter->ScaleSizeFunc(field.Scale) : field.Scale;
}

int32_t TQVRecordSet::GetValueBufferSize(const TFieldDesc& field) const {
    constexpr int32_t margin = 16;  // a terminator, a length word, a number in its widest form
    uint16_t type = field.GetDataType();
    int32_t length = field.GetLength();
    if (!IsTextType(type) && !IsBytesType(type)) return TypeRules().GetBufferSize(type, length) + margin;
    if (length <= 0) length = kMaxValueLength;
    if (type == fdtWideString || type == fdtExtWideString) length *= 2;
    if (IsTextType(type) && GetConvertEOL()) length *= 2;
    return length + margin;
}

// Gives the value in the converter's form; of a large value or a variant its address.
void TQVRecordSet::ConvertField(const TQVFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest) {
    const uint16_t type = field.OnDemandConverter->DestDataType;
    struct TObjectSlot {  // as in a record
        TSharedObject* Object = nullptr;
        ~TObjectSlot() { ReleaseSlotObject(&Object); }
    } object;
    const bool isObject = TypeRules().IsPointerDataType(type);
    if (type == fdtVariant) SetSlotObject(&object, MakeRef<TVariantObject>());
    else if (isObject) SetSlotObject(&object, MakeRef<TBlob>(type == fdtWideMemo));

    TConverterSlot source(*this, field);
    TConvertInfo info;
    info.StringHeap = &StringHeap();
    info.Source = source.Read(slot);
    info.SourceLen = field.HasValueLen ? length : field.Length;
    info.SourceScale = field.Scale;
    info.Dest = isObject ? static_cast<void*>(&object) : dest;
    // A large value has room for everything, unless the rule says how much.
    info.DestLen = isObject && field.MapRule->FieldLength < 0 ? 0 : field.MapLength;
    info.DestScale = field.MapScale;
    info.IgnoreConvertErrors = field.MapRule->IgnoreErrors;
    info.Format = field.MapRule->Format;
    TConvertStatus status = field.OnDemandConverter->GetConverter(info);
    if (status != csSuccess && !info.IgnoreConvertErrors) {
        TValueKind kind{field.DataType, field.SubDataType, field.HasParent(), field.Fixed};
        uint16_t sourceLength = std::exchange(length, 0);
        RaiseMappingError(field, status, GetDataAsVariant(slot, sourceLength, kind).AsText());
    }
    length = TypeRules().HasValueLen(type) ? uint16_t(info.DestLen) : 0;
    if (!isObject) return;
    convertedObject_ = TRef<TSharedObject>(object.Object);
    Store<TSharedObject*>(dest, object.Object);
}

void TQVRecordSet::GetFieldData(const TFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest,
                                bool convert) {
    const TQVFieldDesc* desc = ConvertedField(field, convert);
    if (!desc) return TMemData::GetFieldData(field, slot, length, dest, convert);
    if (const uint16_t type = desc->GetDataType(); type == fdtVariant) {
        uint8_t object[sizeof(TSharedObject*)];
        ConvertField(*desc, slot, length, object);
        *reinterpret_cast<TVariant*>(dest) = static_cast<TVariantObject&>(*convertedObject_).Value;
    } else {
        ConvertField(*desc, slot, length, dest);
        switch (type) {
            case fdtString:
                if (GetConvertEOL()) length = ExpandLines<char>(dest, length);
                break;
            case fdtWideString:
                if (GetConvertEOL()) length = ExpandLines<char16_t>(dest, length);
                break;
            case fdtInt8: Store<int16_t>(dest, Load<int8_t>(dest)); break;
            case fdtUInt8: Store<uint16_t>(dest, Load<uint8_t>(dest)); break;
            case fdtUInt32: Store<uint64_t>(dest, Load<uint32_t>(dest)); break;
            case fdtSingle: Store<double>(dest, Load<float>(dest)); break;
            default: break;
        }
    }
}

void TQVRecordSet::PutFieldData(const TFieldDesc& field, uint8_t* slot, uint8_t* lengthSlot, const uint8_t* source,
                                uint16_t length, bool convert, bool noRounding) {
    const TQVFieldDesc* desc = ConvertedField(field, convert);
    if (!desc) return TMemData::PutFieldData(field, slot, lengthSlot, source, length, convert, noRounding);

    const uint16_t type = desc->GetDataType();
    const TCallersValue value(type, source);
    TConverterSlot target(*this, field);
    if (field.IsBlob && !field.HasParent() && !SlotObject(slot)) CreateComplexField(slot - field.DataOffset, field);
    TConvertInfo info;
    info.StringHeap = &StringHeap();
    info.Source = value.Data();
    info.SourceLen = TypeRules().HasValueLen(type) ? length : desc->MapLength;
    info.SourceScale = desc->MapScale;
    info.Dest = target.Target(slot);
    info.DestLen = field.Length;
    info.DestScale = field.Scale;
    info.IgnoreConvertErrors = desc->MapRule->IgnoreErrors;
    info.Format = desc->MapRule->Format;
    TConvertStatus status = desc->OnDemandConverter->PutConverter(info);
    if (status != csSuccess && !info.IgnoreConvertErrors) {
        TValueRef given;
        given.Data = value.Data();
        given.Length = length;
        given.Kind.DataType = type;
        ToRecordForm(given);
        RaiseMappingError(*desc, status, GetDataAsVariant(given.Data, given.Length, given.Kind).AsText());
    }
    target.Write(slot);
    if (field.HasValueLen) Store<uint16_t>(lengthSlot, uint16_t(info.DestLen));
}

// From the converter's form.
void TQVRecordSet::ToRecordForm(TValueRef& value) const {
    if (const auto format = DateFormatOf(value.Kind.DataType)) {
        TBytes date(sizeof(double));
        PutDateToBuf(date.data(), value.Data, false, *format);
        value.Copy = std::move(date);
        value.Data = value.Copy.data();
    } else if (value.Kind.DataType == fdtVarBytes) {
        value.Length = Load<uint16_t>(value.Data);
        value.Data += 2;
    }
}

// Gives it as records hold it, for filters, orders and variants.
TValueRef TQVRecordSet::GetMappedDataBuf(const TFieldDesc& field, TValueRef value) {
    const TQVFieldDesc* desc = ConvertedField(field, true);
    if (!desc || value.IsNull) return value;
    const uint16_t type = desc->GetDataType();
    TValueRef result;
    result.Length = value.Length;
    result.Copy.resize(size_t(GetValueBufferSize(field)));
    result.Data = result.Copy.data();
    ConvertField(*desc, value.Data, result.Length, result.Copy.data());
    if (TypeRules().IsPointerDataType(type)) result.Object = convertedObject_;
    result.IsNull = false;
    result.Kind.DataType = type;
    ToRecordForm(result);
    return result;
}

void TQVRecordSet::RaiseMappingError(const TQVFieldDesc& field, TConvertStatus status, const std::string& value) const {
    throw EDataMappingError("Field: " + field.Name + "\r\n" + ConvertStatusMessage(status, value));
}

}  // namespace lumaris
