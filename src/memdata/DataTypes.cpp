/*
 * Answers a record set's questions about the shared data types, mostly out of the DataTraits
 * table.
 */
#include "memdata/DataTypes.h"

namespace lumaris {

const TTypeRules& TTypeRules::Engine() {
    struct TEngineRules final : TTypeRules {};
    static const TEngineRules rules;
    return rules;
}

int32_t TTypeRules::GetBufferSize(uint16_t dataType, int32_t length) const {
    // The table ends below codes 251 and 252 and would give them the 8 bytes of fdtUnknown.
    if (dataType == fdtSQLTime) return 12;
    if (dataType == fdtSQLTimeOffset) return 16;
    const TDataTraits& traits = TDataTraits::Of(dataType);
    // A fdtString of length 10 takes 3 + 10 = 13 bytes, a fdtWideString 4 + 2 * 10 = 24.
    return traits.SlotSize + traits.UnitSize * length;
}

bool TTypeRules::IsBlobDataType(uint16_t dataType) const { return IsLargeType(dataType); }

bool TTypeRules::IsObjectDataType(uint16_t) const { return false; }

bool TTypeRules::IsPointerDataType(uint16_t dataType) const {
    return IsHeapDataType(dataType) || dataType == fdtVariant || IsComplexDataType(dataType);
}

bool TTypeRules::HasValueLen(uint16_t dataType) const {
    return TDataTraits::Of(dataType).Flags & TDataTraits::HasLength;
}

}  // namespace lumaris
