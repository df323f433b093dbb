#include "access/FieldDesc.h"

namespace lumaris {

void TQVFieldDesc::Assign(const TFieldDesc& source) {
    TFieldDesc::Assign(source);
    auto& other = dynamic_cast<const TQVFieldDesc&>(source);
    DBType = other.DBType;
    DBLength = other.DBLength;
    DBScale = other.DBScale;
    MapRule = other.MapRule;
    MapLength = other.GetLength();
    MapScale = other.MapScale;
    OnDemandConverter = other.OnDemandConverter;
}

}  // namespace lumaris
