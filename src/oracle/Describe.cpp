// How the columns of a query become fields.

#include <algorithm>
#include <cmath>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/ObjectValue.h"
#include "oracle/OraConverters.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/RecordSet.h"

namespace lumaris {

namespace {

constexpr int32_t InlineLength = 31;      // longer texts go to the string heap
constexpr int32_t MaxTextLength = 65533;  // lengths in records have 16 bits
constexpr int32_t Utf8CharSize = 4;

uint16_t SubDataTypeOf(uint16_t dbType) {
    switch (dbType) {
        case dbtChar: return fdtFixedChar;
        case dbtVarchar2: return fdtString;
        case dbtNChar: return fdtFixedNChar;
        case dbtNVarchar2: return fdtNString;
        case dbtNumber: return fdtNumber;
        case dbtInteger: return fdtInt32;
        case dbtFloat: return fdtFloat;
        case dbtBinaryFloat: return fdtBinaryFloat;
        case dbtBinaryDouble: return fdtBinaryDouble;
        case dbtDate: return fdtDateTime;
        case dbtTimeStamp: return fdtTimeStamp;
        case dbtTimeStampTZ: return fdtTimeStampTZ;
        case dbtTimeStampLTZ: return fdtTimeStampLTZ;
        case dbtIntervalYM: return fdtIntervalYM;
        case dbtIntervalDS: return fdtIntervalDS;
        case dbtBlob: return fdtOraBlob;
        case dbtClob: return fdtOraClob;
        case dbtNClob: return fdtNClob;
        case dbtBFile: return fdtBFile;
        case dbtCFile: return fdtCFile;
        case dbtLong: return fdtMemo;
        case dbtRaw: return fdtVarBytes;
        case dbtLongRaw: return fdtBlob;
        case dbtRowId: return fdtRowId;
        case dbtURowId: return fdtURowId;
        case dbtCursor: return fdtCursor;
        case dbtObject: return fdtObject;
        case dbtReference: return fdtReference;
        case dbtXML: return fdtXML;
        case dbtAnyData: return fdtAnyData;
        case dbtLabel: return fdtLabel;
        case dbtBoolean: return fdtBoolean;
        case dbtUndefined: return fdtUndefined;
        default: return 0;
    }
}

bool IsNumberSubType(uint16_t type) { return type == fdtFloat || (type >= fdtNumber && type <= fdtBinaryDouble); }

}  // namespace

uint16_t TOCICommand::GetDefaultFieldType(uint16_t dbType, int32_t length, int32_t scale, bool longStrings) const {
    const TOCIConnection& connection = *oraConnection_;
    const uint16_t text = connection.UseUnicode ? fdtWideString : fdtString;
    const uint16_t memo = connection.UseUnicode ? fdtWideMemo : fdtMemo;
    switch (dbType) {
        case dbtChar:
        case dbtVarchar2:
        case dbtNChar:
        case dbtNVarchar2: return !longStrings && length > 255 ? memo : text;
        case dbtNumber: break;
        case dbtFloat:
        case dbtBinaryFloat:
        case dbtBinaryDouble: return fdtFloat;
        case dbtDate: return AllAsText ? text : uint16_t(fdtDateTime);
        case dbtTimeStamp: return AllAsText || connection.TimeStampsAsText ? text : uint16_t(fdtTimeStamp);
        case dbtTimeStampTZ: return AllAsText || connection.TimeStampsAsText ? text : uint16_t(fdtTimeStampTZ);
        case dbtTimeStampLTZ: return AllAsText || connection.TimeStampsAsText ? text : uint16_t(fdtTimeStampLTZ);
        case dbtIntervalYM: return AllAsText || connection.IntervalsAsText ? text : uint16_t(fdtIntervalYM);
        case dbtIntervalDS: return AllAsText || connection.IntervalsAsText ? text : uint16_t(fdtIntervalDS);
        case dbtBlob: return fdtOraBlob;
        case dbtClob:
        case dbtNClob: return connection.UseUnicode && connection.UnicodeLobs ? fdtWideOraClob : fdtOraClob;
        case dbtBFile:
        case dbtCFile:
        case dbtObject:
        case dbtReference:
        case dbtXML:
        case dbtAnyData:
        case dbtLabel:
        case dbtUndefined: return SubDataTypeOf(dbType);
        case dbtLong: return memo;
        case dbtRaw: return AllAsText || RawAsText ? text : uint16_t(fdtVarBytes);
        case dbtLongRaw: return fdtBlob;
        case dbtRowId:
        case dbtURowId: return text;
        case dbtCursor: return fdtCursor;
        case dbtBoolean: return fdtBoolean;
        default: throw EError("Data type is not supported");
    }

    if (AllAsText || NumbersAsText) return text;
    auto limit = [&](int32_t TNumberLimits::*member) {
        return Limits.*member != -1 ? Limits.*member : connection.Limits.*member;
    };
    auto fits = [&](TNumberLimits::TPair TNumberLimits::*member) {
        const auto& pair = (Limits.*member).Precision != -1 ? Limits.*member : connection.Limits.*member;
        return scale >= 0 && length <= pair.Precision && scale <= pair.Scale;
    };
    const bool decimals = !OnlyIntegers;
    if (scale == 0 && (OnlyIntegers || connection.EnableIntegers)) {
        int32_t int64Digits = limit(&TNumberLimits::Int64);
        if (int64Digits == 0 && connection.EnableInt64) int64Digits = 18;
        if (length <= limit(&TNumberLimits::Int16)) return fdtInt16;
        if (length <= limit(&TNumberLimits::Int32)) return fdtInt32;
        if (length <= int64Digits) return fdtInt64;
    }
    if (decimals && (NumbersAsBCD || connection.NumbersAsBCD) && fits(&TNumberLimits::BCD)) return fdtBCD;
    if (length <= limit(&TNumberLimits::Double)) return fdtFloat;
    if (decimals && (NumbersAsFMTBCD || connection.NumbersAsFMTBCD) && fits(&TNumberLimits::FMTBCD)) return fdtFMTBCD;
    return decimals && connection.EnableNumbers ? uint16_t(fdtNumber) : uint16_t(fdtFloat);
}

void TOCIRecordSet::InternalInitFieldDescs() {
    columns_.clear();
    if (!RowsReturn()) return;
    TOCICommand& command = Command();
    if (command.IsOwnCursor() && command.GetCursorState() < csExecuted) command.DescribeQuery();
    const TSvcCtxRef& svcCtx = command.CurrentSvcCtx();
    auto lock = svcCtx->Lock();
    uint32_t count = svcCtx->GetAttr(command.GetCursor()->GetOCIStmt(), oci::HandleStmt, oci::AttrParamCount);
    for (uint32_t position = 1; position <= count; ++position) DescribeColumn(position);
    PlanColumns();
    bool hasLobs =
        std::any_of(columns_.begin(), columns_.end(), [](auto& column) { return IsLobType(column.Field->DataType); });
    constexpr size_t maxQueries = 1000;
    auto& lobQueries = command.Connection()->LobQueries;
    if (hasLobs && lobQueries.size() < maxQueries) lobQueries.insert(command.GetSQL());
}

void TOCIRecordSet::DescribeColumn(uint32_t position) {
    const TOCISvcCtx& svcCtx = *Command().CurrentSvcCtx();
    void* param = nullptr;
    svcCtx.Check(svcCtx.API.OCIParamGet(Command().GetCursor()->GetOCIStmt(), oci::HandleStmt, svcCtx.ErrorHandle(),
                                        &param, position));
    struct TFree {
        const TOciTable& API;
        void operator()(void* p) const { API.OCIDescriptorFree(p, oci::DescriptorParam); }
    };
    std::unique_ptr<void, TFree> owner(param, TFree{svcCtx.API});
    auto get = [&](oci::TAttribute attribute) { return svcCtx.GetAttr(param, oci::DescriptorParam, attribute); };

    auto& field = static_cast<TQVFieldDesc&>(FieldDescs().Add(CreateFieldDesc()));
    field.Name = field.ActualName = svcCtx.GetTextAttr(param, oci::DescriptorParam, oci::AttrName);
    field.FieldNo = int32_t(FieldDescs().size());
    field.ActualFieldNo = int32_t(position);

    uint32_t type = get(oci::AttrDataType);
    bool isNational = (type == 1 || type == 96 || type == 112) && get(oci::AttrCharsetForm) == 2;
    bool countsCharacters = false;
    switch (type) {
        case 1:
        case 96:
            field.DBLength = svcCtx.Home.Has(9000) ? int32_t(get(oci::AttrCharSize)) : 0;
            countsCharacters = field.DBLength > 0;
            if (!countsCharacters) field.DBLength = int32_t(get(oci::AttrDataSize));
            break;
        case 2: {
            field.DBLength = int16_t(get(oci::AttrPrecision));
            int32_t scale = int8_t(get(oci::AttrScale));
            if (scale == -127 && field.DBLength > 0) {  // FLOAT(n): n binary digits
                field.DBLength = int32_t(std::ceil(field.DBLength * 0.30103));
                type = 4;
            } else if (field.DBLength == 0) {  // NUMBER
                field.DBLength = 39;
                if (scale <= 0) scale = 39;
            }
            field.DBScale = std::abs(scale);
            break;
        }
        case 11: field.DBLength = 18; break;
        case 187:
        case 188:
        case 232: field.DBScale = int32_t(get(oci::AttrFractionPrecision)); break;
        case 189: field.DBLength = int32_t(get(oci::AttrPrecision)); break;
        case 190:
            field.DBLength = int32_t(get(oci::AttrPrecision));
            field.DBScale = int32_t(get(oci::AttrScale));
            break;
        default: field.DBLength = int32_t(get(oci::AttrDataSize));
    }
    field.DBType = TOraConverterManager::GetDBType(uint16_t(type), isNational);
    if ((type == oci::TypeObject || type == oci::TypeRef) && ObjectRoom()) {
        const TSQLInfo& info = TOCISQLInfo::Instance();
        auto name = [&](oci::TAttribute part) {
            return info.QuoteIfNeed(svcCtx.GetTextAttr(param, oci::DescriptorParam, part));
        };
        std::string schema = name(oci::AttrSchemaName);
        field.ObjectType = ObjectRoom()->GetType(Command().CurrentSvcCtx(), schema + "." + name(oci::AttrTypeName));
        if (type == oci::TypeObject && field.ObjectType->DataType == fdtXML) field.DBType = dbtXML;
        if (type == oci::TypeObject && field.ObjectType->DataType == fdtAnyData) field.DBType = dbtAnyData;
    }
    ChooseFieldType(field, countsCharacters);
    field.Required = get(oci::AttrIsNull) == 0 && field.Name != "ROWID";
    field.ReadOnly = Command().Connection()->KeepObjectTypes && IsStructuredType(field.DataType);
    // Attributes are fields too, for those who read by name.
    if (field.ObjectType && (field.DataType == fdtObject || field.DataType == fdtArray))
        InitObjectFields(*field.ObjectType, &field);
}

void TOCIRecordSet::ChooseFieldType(TQVFieldDesc& field, bool countsCharacters) const {
    const TOCICommand& command = Command();
    uint16_t subType = SubDataTypeOf(field.DBType);
    if (field.DBType == dbtNumber && field.DBLength == 39 && field.DBScale == 39) subType = fdtNumberFloat;
    field.Fixed = field.DBType == dbtChar || field.DBType == dbtNChar;

    const TFetchConverter* converter = GetFetchConverter(field.Name, field.DBType, field.DBLength, field.DBScale);
    uint16_t type = converter
                        ? converter->FetchDataType
                        : command.GetDefaultFieldType(field.DBType, field.DBLength, field.DBScale, LongStringsAsString);

    const bool isWide = type == fdtWideString || type == fdtWideMemo;
    if (isWide) {
        switch (subType) {
            case fdtString: subType = fdtWideString; break;
            case fdtFixedChar: subType = fdtFixedWideChar; break;
            case fdtFixedNChar: subType = fdtFixedWideNChar; break;
            case fdtNString: subType = fdtWideNString; break;
            default: break;
        }
    }

    int32_t length = 0, scale = 0;
    if (IsNumberSubType(subType)) {
        length = subType == fdtBinaryFloat || subType == fdtBinaryDouble ? 38 : field.DBLength;
        scale = subType == fdtBinaryFloat || subType == fdtBinaryDouble ? 127 : field.DBScale;
        if (type == fdtString || type == fdtWideString) length = length == 0 || scale > 39 ? 132 : length + 2;
        else if (type == fdtBCD) length = std::min(length, 18), scale = std::min(scale, 4);
        else if (type == fdtFMTBCD) length = std::min(length, 32), scale = std::min(scale, length);
    } else {
        switch (subType) {
            case fdtString:
            case fdtFixedChar:
            case fdtFixedNChar:
            case fdtNString: length = field.DBLength * (countsCharacters ? Utf8CharSize : 1); break;
            case fdtWideString:
            case fdtFixedWideChar:
                length = field.DBLength * (countsCharacters ? 2 : 1);  // a character may take a pair
                break;
            case fdtFixedWideNChar:
            case fdtWideNString: length = field.DBLength; break;
            case fdtVarBytes: length = type == fdtVarBytes ? field.DBLength : 2 * field.DBLength; break;
            case fdtURowId: length = field.DBLength > 8 ? int32_t(std::ceil(field.DBLength * 1.34)) : 18; break;
            case fdtRowId: length = 18; break;
            case fdtDateTime:
            case fdtTimeStamp:
            case fdtTimeStampTZ:
            case fdtTimeStampLTZ:
            case fdtIntervalYM:
            case fdtIntervalDS:
                length = field.DBLength;
                scale = field.DBScale;
                if (type == fdtString || type == fdtWideString)
                    length = 80;  // the longest form of the session's formats
                break;
            default: break;
        }
        if (GetConvertEOL()) length = length * 3 / 2;
    }
    // What a 16-bit length can't hold comes in pieces.
    if (type == fdtString && length > MaxTextLength) type = fdtMemo;
    if (type == fdtObject && field.ObjectType) type = field.ObjectType->DataType;
    if (!InlineStrings && length > InlineLength) {
        if (type == fdtString) type = fdtExtString;
        else if (type == fdtWideString) type = fdtExtWideString;
        else if (type == fdtVarBytes) type = fdtExtVarBytes;
    }
    field.SetDataType(type);
    field.SetSubDataType(subType);
    field.Length = uint16_t(std::min(length, MaxTextLength));
    field.Scale = uint16_t(scale);
    field.Size = TypeRules().GetBufferSize(type, field.Length);
}

}  // namespace lumaris
