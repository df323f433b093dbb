#include "oracle/DatabaseTypes.h"

#include <algorithm>

#include "oci/OciTypes.h"
#include "oracle/ValueConverters.h"
#include "typemap/MapRules.h"
#include "typemap/TimesOfDay.h"

namespace lumaris {

namespace {

struct TDatabaseType {
    uint16_t DBType;
    const char* Name;
    uint16_t SubDataType;
    bool LengthAllowed = false;
    bool ScaleAllowed = false;
};

constexpr TDatabaseType DatabaseTypes[] = {
    {dbtChar, "Char", fdtFixedChar, true},
    {dbtVarchar2, "Varchar2", fdtString, true},
    {dbtNChar, "NChar", fdtFixedNChar, true},
    {dbtNVarchar2, "NVarchar2", fdtNString, true},
    {dbtNumber, "Number", fdtNumber, true, true},
    {dbtInteger, "Integer", fdtInt32},
    {dbtFloat, "Float", fdtFloat},
    {dbtBinaryFloat, "BinaryFloat", fdtBinaryFloat},
    {dbtBinaryDouble, "BinaryDouble", fdtBinaryDouble},
    {dbtDate, "Date", fdtDateTime},
    {dbtTimeStamp, "TimeStamp", fdtTimeStamp},
    {dbtTimeStampTZ, "Time Stamp With Time Zone", fdtTimeStampTZ},
    {dbtTimeStampLTZ, "Time Stamp With Local Time Zone", fdtTimeStampLTZ},
    {dbtIntervalYM, "IntervalYM", fdtIntervalYM},
    {dbtIntervalDS, "IntervalDS", fdtIntervalDS},
    {dbtBlob, "Blob", fdtOraBlob},
    {dbtClob, "Clob", fdtOraClob},
    {dbtNClob, "NClob", fdtNClob},
    {dbtBFile, "BFile", fdtBFile},
    {dbtCFile, "CFile", fdtCFile},
    {dbtLong, "Long", fdtMemo},
    {dbtRaw, "Raw", fdtVarBytes, true},
    {dbtLongRaw, "LongRaw", fdtBlob},
    {dbtRowId, "RowID", fdtRowId},
    {dbtURowId, "URowID", fdtURowId},
    {dbtCursor, "Cursor", fdtCursor},
    {dbtObject, "Object", fdtObject},
    {dbtReference, "Reference", fdtReference},
    {dbtXML, "XML", fdtXML},
    {dbtAnyData, "AnyData", fdtAnyData},
    {dbtLabel, "Label", fdtLabel},
    {dbtBoolean, "Boolean", fdtBoolean},
    {dbtUndefined, "Undefined", fdtUndefined},
    {dbtDecimal, "Decimal", 0},
};

// A column of one of DBTypes, asked for as one of DestTypes, is fetched as FetchType (0:
// as what was asked for). Where several rows fit, the first one counts.
struct TFetchRule {
    std::initializer_list<uint16_t> DBTypes;
    std::initializer_list<uint16_t> DestTypes;
    uint16_t FetchType;
    TDBTypeBounds Bounds = {};
};

const TFetchRule FetchRules[] = {
    {{dbtChar}, {fdtString, fdtFixedChar}, fdtString},
    {{dbtChar}, {fdtWideString, fdtFixedWideChar}, fdtWideString},
    {{dbtVarchar2, dbtNVarchar2}, {fdtString, fdtWideString}, 0},
    {{dbtNChar}, {fdtString, fdtFixedChar, fdtFixedNChar}, fdtString},
    {{dbtNChar}, {fdtWideString, fdtFixedWideChar, fdtFixedWideNChar}, fdtWideString},
    // In the memo's own form: a field's length counts its units.
    {{dbtChar, dbtVarchar2, dbtNChar, dbtNVarchar2}, {fdtMemo}, fdtString},
    {{dbtChar, dbtVarchar2, dbtNChar, dbtNVarchar2}, {fdtWideMemo}, fdtWideString},
    {{dbtNumber},
     {fdtBoolean, fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64, fdtUInt64},
     fdtInt16,
     {1, 4, 0, 0}},
    {{dbtNumber},
     {fdtBoolean, fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64, fdtUInt64},
     fdtInt32,
     {5, 9, 0, 0}},
    {{dbtNumber},
     {fdtBoolean, fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64, fdtUInt64},
     fdtInt64,
     {10, 18, 0, 0}},
    // More digits than an integer holds, or a fraction: converted value by value.
    {{dbtNumber}, {fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64, fdtUInt64}, fdtNumber},
    {{dbtNumber}, {fdtFloat, fdtCurrency, fdtSingle}, fdtFloat},
    {{dbtNumber}, {fdtBCD}, fdtBCD, {-1, 14, -1, 4}},
    {{dbtNumber}, {fdtBCD}, fdtFMTBCD},
    {{dbtNumber}, {fdtFMTBCD, fdtNumber}, 0},
    {{dbtNumber}, {fdtString, fdtExtString, fdtWideString, fdtExtWideString}, fdtNumber},  // all digits
    {{dbtBinaryFloat}, {fdtFloat, fdtSingle}, 0},
    {{dbtFloat, dbtBinaryFloat, dbtBinaryDouble}, {fdtNumber}, 0},
    {{dbtTimeStamp, dbtTimeStampTZ, dbtTimeStampLTZ}, {fdtDate, fdtTime, fdtDateTime}, fdtDateTime},
    {{dbtTimeStamp, dbtTimeStampTZ, dbtTimeStampLTZ}, {fdtSQLTimeStamp}, 0},
    {{dbtTimeStamp, dbtTimeStampTZ, dbtTimeStampLTZ},
     {fdtString, fdtExtString, fdtWideString, fdtExtWideString, fdtBytes, fdtVarBytes, fdtExtVarBytes},
     fdtSQLTimeStamp},
    {{dbtTimeStamp}, {fdtTimeStamp, fdtTimeStampTZ, fdtTimeStampLTZ}, fdtTimeStamp},
    {{dbtTimeStampTZ}, {fdtTimeStamp, fdtTimeStampTZ, fdtTimeStampLTZ}, fdtTimeStampTZ},
    {{dbtTimeStampLTZ}, {fdtTimeStamp, fdtTimeStampTZ, fdtTimeStampLTZ}, fdtTimeStampLTZ},
    {{dbtIntervalYM}, {fdtString, fdtExtString, fdtWideString, fdtExtWideString}, fdtIntervalYM},
    {{dbtIntervalDS}, {fdtString, fdtExtString, fdtWideString, fdtExtWideString}, fdtIntervalDS},
    {{dbtBlob}, {fdtBlob}, fdtOraBlob},
    {{dbtClob, dbtNClob}, {fdtOraClob, fdtMemo}, fdtOraClob},
    {{dbtClob, dbtNClob}, {fdtWideOraClob, fdtWideMemo}, fdtWideOraClob},
    {{dbtLong}, {fdtMemo, fdtWideMemo}, 0},
    {{dbtXML}, {fdtString, fdtExtString, fdtMemo}, fdtMemo},  // documents as their text
    {{dbtXML}, {fdtWideString, fdtExtWideString, fdtWideMemo}, fdtWideMemo},
};

}  // namespace

const TOraConverterManager& TOraConverterManager::Instance() {
    static const auto* manager = new TOraConverterManager;
    return *manager;
}

TOraConverterManager::TOraConverterManager() {
    for (const TDatabaseType& type : DatabaseTypes) {
        TDBTypeInfos::Instance().AddTypeInfo(type.DBType, type.Name, type.LengthAllowed, type.ScaleAllowed);
    }
    for (const TFetchRule& rule : FetchRules) {
        for (uint16_t dbType : rule.DBTypes) {
            for (uint16_t destType : rule.DestTypes) {
                AddFetchConverter({dbType, rule.Bounds, destType, rule.FetchType ? rule.FetchType : destType});
            }
        }
    }
    for (const TOnDemandConverter& converter : TimeOfDayConverters()) AddOnDemandConverter(converter);
    // Oracle's LOBs and files are large values like any other; each converter for those serves
    // them too.
    for (uint16_t type : {fdtOraBlob, fdtBFile}) CloneOnDemandConverters(fdtBlob, type);
    CloneOnDemandConverters(fdtMemo, fdtOraClob);
    CloneOnDemandConverters(fdtMemo, fdtNClob);
    CloneOnDemandConverters(fdtWideMemo, fdtWideOraClob);
    for (const TOnDemandConverter& converter : ValueConverters()) AddOnDemandConverter(converter);
}

uint16_t TOraConverterManager::GetSubDataType(uint16_t dbType) {
    const auto* type = std::ranges::find(DatabaseTypes, dbType, &TDatabaseType::DBType);
    return type == std::end(DatabaseTypes) ? 0 : type->SubDataType;
}

uint16_t TOraConverterManager::GetDBType(uint16_t type, bool isNational) {
    switch (type) {
        case oci::TypeChar:
        case oci::TypeFixedString: return isNational ? dbtNVarchar2 : dbtVarchar2;
        case oci::TypeNumber: return dbtNumber;
        case oci::TypeInteger: return dbtInteger;
        case oci::TypeFloat: return dbtFloat;
        case 7: return dbtDecimal;  // packed
        case oci::TypeLong: return dbtLong;
        case oci::TypeOldRowId: return dbtRowId;
        case oci::TypeDate: return dbtDate;
        case oci::TypeRaw: return dbtRaw;
        case oci::TypeLongRaw: return dbtLongRaw;
        case oci::TypeUndefined: return dbtUndefined;
        case oci::TypeFixedChar: return isNational ? dbtNChar : dbtChar;
        case oci::TypeFloatColumn: return dbtBinaryFloat;
        case oci::TypeDoubleColumn: return dbtBinaryDouble;
        case oci::TypeCursorColumn:
        case oci::TypeCursor: return dbtCursor;
        case oci::TypeRowId: return dbtURowId;
        case oci::TypeLabel: return dbtLabel;
        case oci::TypeObject: return dbtObject;
        case oci::TypeRef: return dbtReference;
        case oci::TypeClob: return isNational ? dbtNClob : dbtClob;
        case oci::TypeBlob: return dbtBlob;
        case oci::TypeBFile: return dbtBFile;
        case oci::TypeCFile: return dbtCFile;
        case oci::TypeTimeStamp: return dbtTimeStamp;
        case oci::TypeTimeStampTZ: return dbtTimeStampTZ;
        case oci::TypeIntervalYM: return dbtIntervalYM;
        case oci::TypeIntervalDS: return dbtIntervalDS;
        case oci::TypeTimeStampLTZ: return dbtTimeStampLTZ;
        case oci::TypeBoolean: return dbtBoolean;
        default: return 0;
    }
}

}  // namespace lumaris
