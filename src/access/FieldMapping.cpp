// How a record set presents columns as other types than they are fetched as. The
// choice is made once for each column, when the fields are described; a plain column
// never meets a converter.
#include "access/Connection.h"
#include "access/RecordSet.h"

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

// A value between the form of converters and that of the record. Only dates differ.
class TConverterForm {
public:
    TConverterForm(const TData& data, const TFieldDesc& field) : data_(data), field_(field) {
        switch (field.DataType) {
            case fdtDate: format_ = dfDate; break;
            case fdtTime: format_ = dfTime; break;
            case fdtDateTime: format_ = dfMSecs; break;
            default: isDate_ = false;
        }
    }
    const void* Read(const uint8_t* slot) {
        if (!isDate_) return slot;
        data_.GetDateFromBuf(slot, buffer_, field_.HasParent(), format_);
        return buffer_;
    }
    void* Target(uint8_t* slot) { return isDate_ ? buffer_ : slot; }
    void Write(uint8_t* slot) const {
        if (isDate_) data_.PutDateToBuf(slot, buffer_, field_.HasParent(), format_);
    }

private:
    const TData& data_;
    const TFieldDesc& field_;
    TDateFormat format_ = dfMSecs;
    bool isDate_ = true;
    uint8_t buffer_[8] = {};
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

void TQVRecordSet::GetFieldData(const TFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest,
                                bool convert) {
    const TQVFieldDesc* desc = ConvertedField(field, convert);
    if (!desc) return TMemData::GetFieldData(field, slot, length, dest, convert);

    const uint16_t type = desc->OnDemandConverter->DestDataType;
    struct TObjectSlot {  // as in a record
        TSharedObject* Object = nullptr;
        ~TObjectSlot() { ReleaseSlotObject(&Object); }
    } object;
    const bool isObject = TypeRules().IsPointerDataType(type);
    if (type == fdtVariant) SetSlotObject(&object, MakeRef<TVariantObject>());
    else if (isObject) SetSlotObject(&object, MakeRef<TBlob>(type == fdtWideMemo));

    TConverterForm source(*this, field);
    TConvertInfo info;
    info.StringHeap = &StringHeap();
    info.Source = source.Read(slot);
    info.SourceLen = field.HasValueLen ? length : field.Length;
    info.SourceScale = field.Scale;
    info.Dest = isObject ? static_cast<void*>(&object) : dest;
    info.DestLen = desc->MapLength;
    info.DestScale = desc->MapScale;
    info.IgnoreConvertErrors = desc->MapRule->IgnoreErrors;
    info.Format = desc->MapRule->Format;
    TConvertStatus status = desc->OnDemandConverter->GetConverter(info);
    if (status != csSuccess && !info.IgnoreConvertErrors) {
        TValueKind kind{field.DataType, field.SubDataType, field.HasParent(), field.Fixed};
        uint16_t sourceLength = std::exchange(length, 0);
        RaiseMappingError(*desc, status, GetDataAsVariant(slot, sourceLength, kind).AsText());
    }
    length = TypeRules().HasValueLen(type) ? uint16_t(info.DestLen) : 0;
    if (!isObject) return;
    convertedObject_ = TRef<TSharedObject>(object.Object);
    if (type == fdtVariant) *reinterpret_cast<TVariant*>(dest) = static_cast<TVariantObject&>(*object.Object).Value;
    else Store<TSharedObject*>(dest, object.Object);
}

void TQVRecordSet::PutFieldData(const TFieldDesc& field, uint8_t* slot, uint8_t* lengthSlot, const uint8_t* source,
                                uint16_t length, bool convert, bool noRounding) {
    const TQVFieldDesc* desc = ConvertedField(field, convert);
    if (!desc) return TMemData::PutFieldData(field, slot, lengthSlot, source, length, convert, noRounding);

    TConverterForm target(*this, field);
    TConvertInfo info;
    info.StringHeap = &StringHeap();
    info.Source = source;
    info.SourceLen = TypeRules().HasValueLen(desc->OnDemandConverter->DestDataType) ? length : desc->MapLength;
    info.SourceScale = desc->MapScale;
    info.Dest = target.Target(slot);
    info.DestLen = field.Length;
    info.DestScale = field.Scale;
    info.IgnoreConvertErrors = desc->MapRule->IgnoreErrors;
    info.Format = desc->MapRule->Format;
    TConvertStatus status = desc->OnDemandConverter->PutConverter(info);
    if (status != csSuccess && !info.IgnoreConvertErrors) {
        TValueKind kind{desc->GetDataType(), 0, false, false};
        RaiseMappingError(*desc, status, GetDataAsVariant(source, length, kind).AsText());
    }
    target.Write(slot);
    if (field.HasValueLen) Store<uint16_t>(lengthSlot, uint16_t(info.DestLen));
}

TValueRef TQVRecordSet::GetMappedDataBuf(const TFieldDesc& field, TValueRef value) {
    const TQVFieldDesc* desc = ConvertedField(field, true);
    if (!desc || value.IsNull) return value;
    TValueRef result;
    result.Length = value.Length;
    if (desc->GetDataType() == fdtVariant) {
        TVariant own;
        GetFieldData(field, value.Data, result.Length, reinterpret_cast<uint8_t*>(&own), true);
        result.Copy.resize(sizeof(TSharedObject*));
        Store<TSharedObject*>(result.Copy.data(), convertedObject_.Get());
    } else {
        result.Copy.resize(GetValueBufferSize(field));
        GetFieldData(field, value.Data, result.Length, result.Copy.data(), true);
    }
    if (TypeRules().IsPointerDataType(desc->GetDataType())) result.Object = convertedObject_;
    result.Data = result.Copy.data();
    result.IsNull = false;
    result.Kind.DataType = desc->GetDataType();
    return result;
}

void TQVRecordSet::RaiseMappingError(const TQVFieldDesc& field, TConvertStatus status, const std::string& value) const {
    throw EDataMappingError("Field: " + field.Name + "\r\n" + ConvertStatusMessage(status, value));
}

}  // namespace lumaris
