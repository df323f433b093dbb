#include "memdata/DataTypes.h"

namespace lumaris {

const TTypeRules& TTypeRules::Engine() {
    struct TEngineRules final : TTypeRules {};
    static const TEngineRules rules;
    return rules;
}

int32_t TTypeRules::GetBufferSize(uint16_t dataType, int32_t length) const {
    switch (dataType) {
        case fdtString: return length + 3;
        case fdtWideString: return 2 * length + 4;
        case fdtBytes:
        case fdtVarBytes: return length + 2;
        case fdtExtString:
        case fdtExtWideString:
        case fdtExtVarBytes:
        case fdtExtended: return 10;
        case fdtInt8:
        case fdtInt16:
        case fdtUInt8:
        case fdtUInt16:
        case fdtBoolean: return 2;
        case fdtInt32:
        case fdtUInt32:
        case fdtSingle: return 4;
        case fdtFMTBCD: return 34;
        case fdtSQLTimeStamp:
        case fdtSQLTimeOffset: return 16;
        case fdtSQLTimeStampOffset: return 20;
        case fdtSQLTime: return 12;
        case fdtGuid: return 41;
        default: return 8;
    }
}

bool TTypeRules::IsBlobDataType(uint16_t dataType) const { return dataType >= fdtBlob && dataType <= fdtWideMemo; }

bool TTypeRules::IsObjectDataType(uint16_t) const { return false; }

bool TTypeRules::IsPointerDataType(uint16_t dataType) const {
    return IsHeapDataType(dataType) || dataType == fdtVariant || IsComplexDataType(dataType);
}

bool TTypeRules::HasValueLen(uint16_t dataType) const {
    return (dataType >= fdtString && dataType <= fdtFixedWideChar) || dataType == fdtBytes || dataType == fdtVarBytes ||
           dataType == fdtExtVarBytes || dataType == fdtGuid;
}

}  // namespace lumaris
