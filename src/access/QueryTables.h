// The tables and the select list of a query, read from its text.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace lumaris {

class TSQLInfo;
class TSQLParser;

// Names as NormalizeName gives them: in the server's letter case, quoted where they must be.
struct TQVTableInfo {
    std::string TableName, TableAlias;
};

// An item of a select list: a column or "*", which has a Name, or an expression. Names
// come without quotes.
struct TQVColumnInfo {
    std::string Name;
    std::string Table;  // as written before the column: a table or an alias
    std::string Expr;
    std::string Alias;
    int32_t TableIndex = -1;   // in the tables of the query; -1: not known
    std::string DefaultValue;  // as the table's definition has it
};

// Each table once; subqueries and functions are none. Without FROM there are no tables.
std::vector<TQVTableInfo> ParseTablesInfo(const TSQLInfo& info, TSQLParser& parser);
std::vector<TQVColumnInfo> ParseColumnsInfo(const TSQLInfo& info, TSQLParser& parser);

}  // namespace lumaris
