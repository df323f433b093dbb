// How the columns of a query become fields.

#include <algorithm>
#include <cmath>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/DatabaseTypes.h"
#include "oracle/ObjectValue.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/RecordSet.h"

namespace lumaris {

namespace {

constexpr int32_t InlineLength = 31;      // longer texts go to the string heap
constexpr int32_t MaxTextLength = 65533;  // lengths in records have 16 bits
// The most bytes that one character takes in UTF-8.
constexpr int32_t Utf8CharSize = 4;

}  // namespace

// Rebuilds the field list from the statement handle: each select-list item becomes a field in
// DescribeColumn, and PlanColumns runs once all of them are known. A statement that returns no
// rows ends up with no columns.
void TOCIRecordSet::InternalInitFieldDescs() {
    ForgetColumns();
    if (!RowsReturn()) return;
    TOCICommand& command = Command();
    // Only the command's own statement may still need describing; another cursor that it works on
    // is taken as it is.
    if (command.IsOwnCursor() && command.GetCursorState() < csExecuted) command.DescribeQuery();
    const TSvcCtxRef& svcCtx = command.CurrentSvcCtx();
    // Held to the end, so that the count and the columns are read from the handle under one lock.
    auto lock = svcCtx->Lock();
    uint32_t count = svcCtx->GetAttr(command.GetCursor()->GetOCIStmt(), oci::HandleStmt, oci::AttrParamCount);
    for (uint32_t position = 1; position <= count; ++position) DescribeColumn(position);
    PlanColumns();
    madeOf_ = Description();
    bool hasLobs =
        std::any_of(columns_.begin(), columns_.end(), [](auto& column) { return IsLobType(column.Field->DataType); });
    if (hasLobs) command.Connection()->NoteLobQuery(command.GetSQL());
}

void TOCIRecordSet::DescribeColumn(uint32_t position) {
    const TOCISvcCtx& svcCtx = *Command().CurrentSvcCtx();
    // Owns the parameter descriptor; param and the lambdas below are valid only as long as it
    // lives.
    const auto item = svcCtx.GetItem(Command().GetCursor()->GetOCIStmt(), oci::HandleStmt, position);
    void* const param = item.get();
    auto get = [&](oci::TAttribute attribute) { return svcCtx.GetAttr(param, oci::DescriptorParam, attribute); };

    auto& field = static_cast<TQVFieldDesc&>(FieldDescs().Add(CreateFieldDesc()));
    field.Name = field.ActualName = svcCtx.GetTextAttr(param, oci::DescriptorParam, oci::AttrName);
    // Counts the entries of the field list, this one included, whereas ActualFieldNo is the
    // position in the select list.
    field.FieldNo = int32_t(FieldDescs().size());
    field.ActualFieldNo = int32_t(position);

    uint32_t type = get(oci::AttrDataType);
    // The character set form is asked for only where it has a meaning. Everything else counts as
    // not national, which GetDBType relies on.
    bool isNational = (type == oci::TypeChar || type == oci::TypeFixedChar || type == oci::TypeClob) &&
                      get(oci::AttrCharsetForm) == oci::FormNational;
    bool countsCharacters = false;
    int32_t digits = 0;
    switch (type) {
        case oci::TypeChar:
        case oci::TypeFixedChar:
            // A length in characters is preferred. Older homes, or a character size of 0, leave
            // the length in bytes, and countsCharacters tells ChooseFieldType which of the two it
            // has.
            field.DBLength = svcCtx.Home.Has(9000) ? int32_t(get(oci::AttrCharSize)) : 0;
            countsCharacters = field.DBLength > 0;
            if (!countsCharacters) field.DBLength = int32_t(get(oci::AttrDataSize));
            break;
        case oci::TypeNumber: {
            const int32_t precision = int16_t(get(oci::AttrPrecision));
            // The scale has to be read as a signed byte: 129 stands for -127, the mark of a FLOAT.
            const TNumberSize size = NumberSize(precision, int8_t(get(oci::AttrScale)));
            // A FLOAT is described as a NUMBER; changing the type here makes GetDBType find
            // dbtFloat.
            if (size.SubDataType == fdtFloat) type = oci::TypeFloat;
            if (size.SubDataType == fdtNumber)  // 12345000 is a NUMBER(5,-3), 0.00012345 a NUMBER(5,8)
                digits = size.Scale < 0 ? size.Digits - size.Scale : std::max(size.Digits, size.Scale + 1);
            field.DBLength = size.Digits;
            // The sign is lost here, so the digits had to be worked out before. A FLOAT gets 127,
            // which later stands for an unlimited scale.
            field.DBScale = std::abs(size.Scale);
            break;
        }
        case oci::TypeOldRowId: field.DBLength = 18; break;
        case oci::TypeTimeStamp:
        case oci::TypeTimeStampTZ:
        case oci::TypeTimeStampLTZ: field.DBScale = int32_t(get(oci::AttrFractionPrecision)); break;
        case oci::TypeIntervalYM: field.DBLength = int32_t(get(oci::AttrPrecision)); break;
        case oci::TypeIntervalDS:
            field.DBLength = int32_t(get(oci::AttrPrecision));
            field.DBScale = int32_t(get(oci::AttrScale));
            break;
        default: field.DBLength = int32_t(get(oci::AttrDataSize));
    }
    field.DBType = TOraConverterManager::GetDBType(uint16_t(type), isNational);
    // XML and AnyData columns are described as objects, and only the named type tells them apart.
    // Without an object room they stay plain objects with no ObjectType.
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
    ChooseFieldType(field, countsCharacters, digits);
    field.Required = get(oci::AttrIsNull) == 0 && field.Name != "ROWID";
    field.ReadOnly = Command().Connection()->KeepObjectTypes && IsStructuredType(field.DataType);
    // Attributes are fields too, for those who read by name.
    if (field.ObjectType && (field.DataType == fdtObject || field.DataType == fdtArray))
        InitObjectFields(*field.ObjectType, &field);
}

// Settles the field's type in stages: the sub type follows from the database type, the data type
// from a mapping rule or else the command's default. The length is then worked out in units of
// that type, and last the type may change again because of the length.
void TOCIRecordSet::ChooseFieldType(TQVFieldDesc& field, bool countsCharacters, int32_t digits) const {
    const TOCICommand& command = Command();
    uint16_t subType = TOraConverterManager::GetSubDataType(field.DBType);
    // NumberSize gives this pair for a NUMBER without a precision, which the database type alone
    // can't tell from one that has it.
    if (field.DBType == dbtNumber && field.DBLength == 39 && field.DBScale == 39) subType = fdtNumberFloat;
    field.Fixed = field.DBType == dbtChar || field.DBType == dbtNChar;

    const TFetchConverter* converter = GetFetchConverter(field.Name, field.DBType, field.DBLength, field.DBScale);
    uint16_t type = converter
                        ? converter->FetchDataType
                        : command.GetDefaultFieldType(field.DBType, field.DBLength, field.DBScale, LongStringsAsString);

    const bool isWide = type == fdtWideString || type == fdtWideMemo;
    if (isWide) {
        // The wide twins make the length below count UTF-16 units instead of bytes.
        switch (subType) {
            case fdtString: subType = fdtWideString; break;
            case fdtFixedChar: subType = fdtFixedWideChar; break;
            case fdtFixedNChar: subType = fdtFixedWideNChar; break;
            case fdtNString: subType = fdtWideNString; break;
            default: break;
        }
    }

    int32_t length = 0, scale = 0;
    if (IsNumericColumn(subType)) {
        length = subType == fdtBinaryFloat || subType == fdtBinaryDouble ? 38 : field.DBLength;
        scale = subType == fdtBinaryFloat || subType == fdtBinaryDouble ? 127 : field.DBScale;
        // Two more places take the sign and the decimal point. A NUMBER(5,8) has 9 digits with the
        // leading zero, hence 11 characters, as in -0.00012345. Floating types have the scale 127
        // and get the fixed 132, since their exponent can make the text long.
        if (type == fdtString || type == fdtWideString)
            length = length == 0 || scale > 39 ? 132 : std::max(length, digits) + 2;
        else if (type == fdtBCD) length = std::min(length, 18), scale = std::min(scale, 4);
        else if (type == fdtFMTBCD) length = std::min(length, 32), scale = std::min(scale, length);
    } else {
        switch (subType) {
            // A VARCHAR2 of 20 characters needs up to 80 bytes; a length already in bytes is kept.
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
            // As text, each byte becomes two hexadecimal digits.
            case fdtVarBytes: length = type == fdtVarBytes ? field.DBLength : 2 * field.DBLength; break;
            // Room for the encoded text, about four characters for three bytes: 10 bytes give
            // 13.4, rounded up to 14.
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
        // Line breaks may grow in conversion, so 100 becomes 150. This has to precede the limits
        // below, which must see the final length.
        if (GetConvertEOL()) length = length * 3 / 2;
    }
    // What a 16-bit length can't hold comes in pieces.
    if (type == fdtString && length > MaxTextLength) type = fdtMemo;
    // Collections are described as objects too; the object type knows the precise data type.
    if (type == fdtObject && field.ObjectType) type = field.ObjectType->DataType;
    // Exactly 31 still stays in the record, 32 goes to the heap. Texts that became memos above are
    // no longer touched.
    if (!InlineStrings && length > InlineLength) {
        if (type == fdtString) type = fdtExtString;
        else if (type == fdtWideString) type = fdtExtWideString;
        else if (type == fdtVarBytes) type = fdtExtVarBytes;
    }
    field.SetDataType(type);
    field.SetSubDataType(subType);
    // The limit comes before the cast: 131068 would otherwise wrap round to 65532.
    field.Length = uint16_t(std::min(length, MaxTextLength));
    field.Scale = uint16_t(scale);
    // Has to come last, as the buffer depends on the final type and length.
    field.Size = TypeRules().GetBufferSize(type, field.Length);
}

}  // namespace lumaris
