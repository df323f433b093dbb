// Tells what a database holds: tables, columns, procedures and so on, as rows.
//
//   TMemData& tables = metaData.GetMetaData(connection, "Tables", {{"TABLE_SCHEMA", "SCOTT"}});
//   for (tables.GetNextRecord(); !tables.GetEof(); tables.GetNextRecord()) ...
//
// "MetaDataKinds" (or no kind) lists what can be asked for, "Restrictions" how each answer can
// be narrowed. Restrictions are names in the database's own letter case, or in double quotes.
#pragma once

#include <span>

#include "access/RecordSet.h"

namespace lumaris {

class TQVMetaData {
public:
    // Pairs of name and value. What a kind doesn't know is ignored.
    using TRestrictions = std::vector<std::pair<std::string, std::string>>;

    virtual ~TQVMetaData() = default;

    // The answer stands in front of its first row; it lasts until the next question. EError
    // "Unsupported metadata kind".
    TMemData& GetMetaData(TQVConnection& connection, std::string_view kind, const TRestrictions& restrictions = {});

protected:
    using TNames = std::vector<std::string_view>;

    // For these two the kind is in lower case.
    virtual TNames KindNames() const;
    virtual TNames RestrictionNames(std::string_view kind) const;
    // Answers all but the two lists, which are answered here.
    virtual TMemData& Query(TQVConnection& connection, std::string_view kind, const TRestrictions& restrictions);

    // Trimmed; "" when it isn't there.
    static std::string Restriction(const TRestrictions& restrictions, std::string_view name);
    // Adds "column = 'value'" to a condition. Without a value nothing, or "column IS NULL".
    static void AddWhere(std::string& where, const TSQLInfo& info, std::string_view column, std::string_view value,
                         bool allowNull = false);
    // Which of the names a list with commas holds; all of them for an empty list.
    static std::vector<bool> ParseTypes(std::string_view list, std::span<const std::string_view> names);

    // Answers that no query gives: declare the columns of a kind, then add the rows.
    void DeclareColumns(std::string_view kind);
    void AddRow(std::span<const TVariant> values);
    TMemData& Answer() { return answer_; }

private:
    TMemData answer_;
};

}  // namespace lumaris
