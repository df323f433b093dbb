// A column of a query: what the server says of it, and what it is presented as.
#pragma once

#include <optional>

#include "memdata/FieldDesc.h"
#include "typemap/MapRules.h"

namespace lumaris {

class TQVFieldDesc : public TFieldDesc {
public:
    using TFieldDesc::TFieldDesc;

    // As the server describes the column.
    uint16_t DBType = 0;
    int32_t DBLength = 0;
    int32_t DBScale = 0;

    // Set while a mapping rule asks for another type than the column is fetched as. The
    // field then shows the converter's type to everybody but the record.
    std::optional<TQVMapRule> MapRule;  // a copy: the rules may change while the rows are read
    const TOnDemandConverter* OnDemandConverter = nullptr;
    int32_t MapLength = -1;
    int32_t MapScale = -1;

    // Where the column comes from. Known once FillExtFieldsInfo (Origins.h) has run;
    // ActualName is then the column's name in its table.
    int32_t TableIndex = -1;   // in TablesInfo; -1: not known
    std::string Expression;    // of the select list; "" for a plain column
    std::string DefaultValue;  // as the table's definition has it, see PropRequestDefaultValues
    std::string QueryName;     // ActualName as it was described

    uint16_t GetDataType() const override { return OnDemandConverter ? OnDemandConverter->DestDataType : DataType; }
    int32_t GetLength() const override { return OnDemandConverter ? MapLength : Length; }

    void Assign(const TFieldDesc& source) override;

    // Locks the column against writing unless it belongs to the table, or unlocks it; a value
    // for a column of another table is never required then.
    void SetReadOnlyForTable(bool isReadOnly, int32_t tableIndex);
};

}  // namespace lumaris
