/*
 * Copies a query column's description and switches its write lock by the table that is being
 * written to.
 */
#include "access/FieldDesc.h"

namespace lumaris {

void TQVFieldDesc::Assign(const TFieldDesc& source) {
    TFieldDesc::Assign(source);
    auto& other = dynamic_cast<const TQVFieldDesc&>(source);
    DBType = other.DBType;
    DBLength = other.DBLength;
    DBScale = other.DBScale;
    MapRule = other.MapRule;
    // With a converter this is the source's MapLength; without one it is its Length, not -1.
    MapLength = other.GetLength();
    MapScale = other.MapScale;
    OnDemandConverter = other.OnDemandConverter;
}

void TQVFieldDesc::SetReadOnlyForTable(bool isReadOnly, int32_t tableIndex) {
    if (FieldDescKind != fdkData) return;
    const bool isOwn = TableIndex >= 0 && TableIndex == tableIndex;
    if (!isReadOnly) ReadOnly = false;
    else if (!isOwn) ReadOnly = true;
    if (!isReadOnly && !isOwn) Required = false;
}

}  // namespace lumaris
