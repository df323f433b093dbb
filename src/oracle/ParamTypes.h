// Finds the columns that the parameters of an INSERT or UPDATE are stored in.
#pragma once

#include <string>
#include <vector>

#include "oracle/Command.h"

namespace lumaris {

// A long text can be bound in more than one way, and the column decides which one works:
// a LONG takes no LOB, an NCLOB takes national text. The target table is described once for
// a statement.
class TOraParamDataTypeDetector {
public:
    // Replaces the types by those of the column that the parameter (its name as it stands
    // in the text) is assigned to. Leaves them alone when that can't be told; when one of the two
    // holds text and the other bytes, for such a conversion is for the server to refuse; and when a
    // text of `length` bytes of UTF-8 gets into its column only as a LOB, which the server converts.
    // Answers whether the column is known.
    bool Detect(TOCICommand& command, const std::string& paramName, size_t length, uint16_t& dataType,
                uint16_t& subDataType);
    void ClearCache() { isRead_ = false; }  // for a new statement

private:
    struct TItem {
        std::string Column;     // none in an INSERT without a column list
        std::string ParamName;  // none: another value
        uint16_t DataType = 0;
        uint16_t SubDataType = 0;
        int32_t Length = 0;  // of the column, as it was declared
    };
    void ReadStatement(TOCICommand& command);
    void DescribeColumns(TOCICommand& command, const std::string& table);

    std::vector<TItem> items_;  // in the order of the table's or the list's columns
    bool isRead_ = false;
};

}  // namespace lumaris
