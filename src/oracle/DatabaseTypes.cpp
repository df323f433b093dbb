/*
 * Ties Oracle's database types to the field types their columns can be fetched as. Two constant
 * tables hold the facts, and the manager's constructor feeds them to the shared type registry and
 * to its own list of fetch converters, then adds the converters for large and Oracle-specific
 * values. The static lookups read the first table directly: GetDBType leads from a described type
 * to the database type, and GetSubDataType from there to the sub type. NumberSize sorts out the
 * several meanings of a NUMBER's precision and scale.
 */
#include "oracle/DatabaseTypes.h"

#include <algorithm>
#include <cmath>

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
    // Unused places are 0, which is why GetDBType must not search for 0.
    uint16_t Described[2];  // the types that the call interface gives for such a column
    bool LengthAllowed = false;
    bool ScaleAllowed = false;
};

// GetDBType takes the first row that fits. Rows that share a described type are told apart by
// whether their sub type is national, as with Varchar2 and NVarchar2, so a new row with the same
// described type and the same nationality as an earlier one would not be found.
constexpr TDatabaseType DatabaseTypes[] = {
    {dbtChar, "Char", fdtFixedChar, {oci::TypeFixedChar}, true},
    {dbtVarchar2, "Varchar2", fdtString, {oci::TypeChar, oci::TypeFixedString}, true},
    {dbtNChar, "NChar", fdtFixedNChar, {oci::TypeFixedChar}, true},
    {dbtNVarchar2, "NVarchar2", fdtNString, {oci::TypeChar, oci::TypeFixedString}, true},
    {dbtNumber, "Number", fdtNumber, {oci::TypeNumber}, true, true},
    {dbtInteger, "Integer", fdtInt32, {oci::TypeInteger}},
    {dbtFloat, "Float", fdtFloat, {oci::TypeFloat}},
    {dbtBinaryFloat, "BinaryFloat", fdtBinaryFloat, {oci::TypeFloatColumn}},
    {dbtBinaryDouble, "BinaryDouble", fdtBinaryDouble, {oci::TypeDoubleColumn}},
    {dbtDate, "Date", fdtDateTime, {oci::TypeDate}},
    {dbtTimeStamp, "TimeStamp", fdtTimeStamp, {oci::TypeTimeStamp}},
    {dbtTimeStampTZ, "Time Stamp With Time Zone", fdtTimeStampTZ, {oci::TypeTimeStampTZ}},
    {dbtTimeStampLTZ, "Time Stamp With Local Time Zone", fdtTimeStampLTZ, {oci::TypeTimeStampLTZ}},
    {dbtIntervalYM, "IntervalYM", fdtIntervalYM, {oci::TypeIntervalYM}},
    {dbtIntervalDS, "IntervalDS", fdtIntervalDS, {oci::TypeIntervalDS}},
    {dbtBlob, "Blob", fdtOraBlob, {oci::TypeBlob}},
    {dbtClob, "Clob", fdtOraClob, {oci::TypeClob}},
    {dbtNClob, "NClob", fdtNClob, {oci::TypeClob}},
    {dbtBFile, "BFile", fdtBFile, {oci::TypeBFile}},
    {dbtCFile, "CFile", fdtCFile, {oci::TypeCFile}},
    {dbtLong, "Long", fdtMemo, {oci::TypeLong}},
    {dbtRaw, "Raw", fdtVarBytes, {oci::TypeRaw}, true},
    {dbtLongRaw, "LongRaw", fdtBlob, {oci::TypeLongRaw}},
    {dbtRowId, "RowID", fdtRowId, {oci::TypeOldRowId}},
    {dbtURowId, "URowID", fdtURowId, {oci::TypeRowId}},
    {dbtCursor, "Cursor", fdtCursor, {oci::TypeCursorColumn, oci::TypeCursor}},
    {dbtObject, "Object", fdtObject, {oci::TypeObject}},
    {dbtReference, "Reference", fdtReference, {oci::TypeRef}},
    {dbtXML, "XML", fdtXML, {}},  // these two are described as objects
    {dbtAnyData, "AnyData", fdtAnyData, {}},
    {dbtLabel, "Label", fdtLabel, {oci::TypeLabel}},
    {dbtBoolean, "Boolean", fdtBoolean, {oci::TypeBoolean}},
    {dbtUndefined, "Undefined", fdtUndefined, {oci::TypeUndefined}},
    {dbtDecimal, "Decimal", 0, {7}},  // packed
};

// A column of one of DBTypes, asked for as one of DestTypes, is fetched as FetchType (0:
// as what was asked for). Where several rows fit, the first one counts.
struct TFetchRule {
    std::initializer_list<uint16_t> DBTypes;
    std::initializer_list<uint16_t> DestTypes;
    uint16_t FetchType;
    TDBTypeBounds Bounds = {};
};

// Rows with bounds must stand before the general row for the same pair of types, or they would
// never be reached. The integer rows pick the smallest type that holds all the digits: a
// NUMBER(4,0) goes up to 9999 and fits fdtInt16, nine digits fit fdtInt32 and eighteen fit
// fdtInt64. A NUMBER(12,2) asked for as an integer passes these three and ends at fdtNumber.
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
    {{dbtNumber, dbtFloat},
     {fdtInt8, fdtUInt8, fdtInt16, fdtUInt16, fdtInt32, fdtUInt32, fdtInt64, fdtUInt64},
     fdtNumber},
    {{dbtNumber}, {fdtFloat, fdtCurrency, fdtSingle}, fdtFloat},
    {{dbtNumber}, {fdtBCD}, fdtBCD, {-1, 14, -1, 4}},
    {{dbtNumber}, {fdtBCD}, fdtFMTBCD},
    {{dbtNumber}, {fdtFMTBCD, fdtNumber}, 0},
    {{dbtNumber, dbtFloat}, {fdtString, fdtExtString, fdtWideString, fdtExtWideString}, fdtNumber},  // all digits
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

// The manager is created on the first call, which the language makes thread-safe, and is never
// deleted, so references to it stay valid even while static objects are destroyed at exit.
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
                // Each row unfolds into one converter per pair of database and destination type. A
                // fetch type of 0 becomes the destination itself: Varchar2 asked for as
                // fdtWideString is fetched as fdtWideString.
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

// Gives 0 for a type that isn't in the table, and also for dbtDecimal, whose row has no sub type.
uint16_t TOraConverterManager::GetSubDataType(uint16_t dbType) {
    const auto* type = std::ranges::find(DatabaseTypes, dbType, &TDatabaseType::DBType);
    return type == std::end(DatabaseTypes) ? 0 : type->SubDataType;
}

// With oci::TypeClob the result is dbtClob or dbtNClob, depending on isNational. For types without
// a national form isNational has to be false, or no row fits and the result is 0. XML and AnyData
// have no described type, so they are never returned here; DescribeColumn recognises them by their
// object type.
uint16_t TOraConverterManager::GetDBType(uint16_t type, bool isNational) {
    for (const TDatabaseType& row : DatabaseTypes) {
        const bool isDescribed = type != 0 && std::ranges::find(row.Described, type) != std::end(row.Described);
        if (isDescribed && IsNationalType(row.SubDataType) == isNational) return row.DBType;
    }
    return 0;
}

TNumberSize NumberSize(int32_t precision, int32_t scale) {
    // The factor is the decimal logarithm of 2, which turns binary digits into decimal ones,
    // rounded up: FLOAT(126) gives 37.93 and so 38 digits. A plain NUMBER may carry the scale -127
    // as well, so the precision has to be tested too.
    if (scale == -127 && precision > 0) return {fdtFloat, int32_t(std::ceil(precision * 0.30103)), scale};
    // Both (0, 0) and (0, -127) become 39 digits with scale 39. Declared precisions end at 38, so
    // ChooseFieldType can recognise this pair later.
    if (precision == 0) return {fdtNumberFloat, 39, scale > 0 ? scale : 39};
    return {fdtNumber, precision, scale};
}

}  // namespace lumaris
