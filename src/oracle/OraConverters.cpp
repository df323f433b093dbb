#include "oracle/OraConverters.h"

#include "oracle/ValueConverters.h"
#include "typemap/MapRules.h"
#include "typemap/TimesOfDay.h"

namespace lumaris {

namespace {

struct TTypeName {
    uint16_t DBType;
    const char* Name;
    bool LengthAllowed = false;
    bool ScaleAllowed = false;
};

constexpr TTypeName TypeNames[] = {
    {dbtChar, "Char", true},
    {dbtVarchar2, "Varchar2", true},
    {dbtNChar, "NChar", true},
    {dbtNVarchar2, "NVarchar2", true},
    {dbtNumber, "Number", true, true},
    {dbtInteger, "Integer"},
    {dbtFloat, "Float"},
    {dbtBinaryFloat, "BinaryFloat"},
    {dbtBinaryDouble, "BinaryDouble"},
    {dbtDate, "Date"},
    {dbtTimeStamp, "TimeStamp"},
    {dbtTimeStampTZ, "Time Stamp With Time Zone"},
    {dbtTimeStampLTZ, "Time Stamp With Local Time Zone"},
    {dbtIntervalYM, "IntervalYM"},
    {dbtIntervalDS, "IntervalDS"},
    {dbtBlob, "Blob"},
    {dbtClob, "Clob"},
    {dbtNClob, "NClob"},
    {dbtBFile, "BFile"},
    {dbtCFile, "CFile"},
    {dbtLong, "Long"},
    {dbtRaw, "Raw", true},
    {dbtLongRaw, "LongRaw"},
    {dbtRowId, "RowID"},
    {dbtURowId, "URowID"},
    {dbtCursor, "Cursor"},
    {dbtObject, "Object"},
    {dbtReference, "Reference"},
    {dbtXML, "XML"},
    {dbtAnyData, "AnyData"},
    {dbtLabel, "Label"},
    {dbtBoolean, "Boolean"},
    {dbtUndefined, "Undefined"},
    {dbtDecimal, "Decimal"},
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
    {{dbtNumber},
     {fdtBoolean, fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64},
     fdtInt16,
     {1, 4, 0, 0}},
    {{dbtNumber},
     {fdtBoolean, fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64},
     fdtInt32,
     {5, 9, 0, 0}},
    {{dbtNumber},
     {fdtBoolean, fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64},
     fdtInt64,
     {10, 18, 0, 0}},
    // More digits than an integer holds, or a fraction: converted value by value.
    {{dbtNumber}, {fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64}, fdtNumber},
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
    for (const TTypeName& type : TypeNames) {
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

uint16_t TOraConverterManager::GetDBType(uint16_t type, bool isNational) {
    switch (type) {
        case 1:
        case 97: return isNational ? dbtNVarchar2 : dbtVarchar2;
        case 2: return dbtNumber;
        case 3: return dbtInteger;
        case 4: return dbtFloat;
        case 7: return dbtDecimal;
        case 8: return dbtLong;
        case 11: return dbtRowId;
        case 12: return dbtDate;
        case 23: return dbtRaw;
        case 24: return dbtLongRaw;
        case 25: return dbtUndefined;
        case 96: return isNational ? dbtNChar : dbtChar;
        case 100: return dbtBinaryFloat;
        case 101: return dbtBinaryDouble;
        case 102:
        case 116: return dbtCursor;
        case 104: return dbtURowId;
        case 106: return dbtLabel;
        case 108: return dbtObject;
        case 110: return dbtReference;
        case 112: return isNational ? dbtNClob : dbtClob;
        case 113: return dbtBlob;
        case 114: return dbtBFile;
        case 115: return dbtCFile;
        case 187: return dbtTimeStamp;
        case 188: return dbtTimeStampTZ;
        case 189: return dbtIntervalYM;
        case 190: return dbtIntervalDS;
        case 232: return dbtTimeStampLTZ;
        case 252: return dbtBoolean;
        default: return 0;
    }
}

}  // namespace lumaris
