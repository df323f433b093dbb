/*
 * Turns a question about the database, a kind plus named restrictions, into a SELECT on the
 * SYS.ALL_ views and runs it. Query is the way in: it has QueryText build the text, then opens the
 * record set rows_ with it, which is kept between questions, and returns that. QueryText looks
 * first in a table of plain queries with one text, and after that goes through the kinds whose
 * text depends on the restrictions or the server's release. TQuestion tells it what was asked for,
 * which schema to keep to and how to sort. A kind without a text raises EError.
 */
#include "oracle/MetaData.h"

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/OraSQLInfo.h"

namespace lumaris {

namespace {

// A query on one view. The column compared with each restriction stands beside it; the schema's
// comes first.
struct TDictionaryQuery {
    std::string_view Kind;
    const char* Text;          // takes the conditions, then the order
    // With a condition, users gets "WHERE USERNAME ..." for its first %s, while packages, whose
    // text has a WHERE of its own, gets "OWNER ... AND " in front of OBJECT_TYPE. Without
    // conditions neither is put in, so a text must be valid with nothing there too.
    const char* Prefix;        // what joins conditions to the text in front of them,
    const char* Suffix;        //   and behind
    // Stands in ORDER BY, where an alias of the select list will do, such as INDEX_SCHEMA for
    // OWNER.
    const char* SchemaColumn;  // by which objects of the current schema come first; "" for none
    const char* Order;
    // The column, then the name of the restriction. The columns are compared in WHERE, which
    // doesn't know the aliases, so they are those of the view. QueryText takes element 0 without
    // looking, so a kind without a schema needs an empty pair there, as users has.
    std::vector<std::pair<const char*, const char*>> Conditions;
};

// Built on the first call and kept until the program ends, so an iterator into it stays good.
const std::vector<TDictionaryQuery>& Queries() {
    // clang-format off
    static const std::vector<TDictionaryQuery> queries = {
        {"columns",
         "SELECT '' TABLE_CATALOG, OWNER TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME, COLUMN_ID POSITION, DATA_TYPE, "
         "DATA_LENGTH, DATA_PRECISION, DATA_SCALE, DECODE(NULLABLE, 'Y', 1, 0) NULLABLE, DATA_TYPE_MOD, "
         "DATA_TYPE_OWNER FROM SYS.ALL_TAB_COLUMNS %s ORDER BY %s ",
         "WHERE ", "", "TABLE_SCHEMA", "OWNER, TABLE_NAME, COLUMN_ID ",
         {{"OWNER", "TABLE_SCHEMA"}, {"TABLE_NAME", "TABLE_NAME"}, {"COLUMN_NAME", "COLUMN_NAME"}}},
        {"indexes",
         "SELECT '' TABLE_CATALOG, TABLE_OWNER TABLE_SCHEMA, TABLE_NAME, '' INDEX_CATALOG, OWNER INDEX_SCHEMA, "
         "INDEX_NAME, DECODE(UNIQUENESS, 'UNIQUE', 1, 0) \"UNIQUE\", INDEX_TYPE, TO_DATE(NULL) CREATED, "
         "TO_DATE(NULL) LAST_DDL_TIME, STATUS FROM SYS.ALL_INDEXES %s ORDER BY %s",
         "WHERE ", "", "INDEX_SCHEMA", "OWNER, TABLE_OWNER, TABLE_NAME, INDEX_NAME",
         {{"OWNER", "INDEX_SCHEMA"}, {"TABLE_OWNER", "TABLE_SCHEMA"}, {"TABLE_NAME", "TABLE_NAME"},
          {"INDEX_NAME", "INDEX_NAME"}}},
        {"constraintcolumns",
         "SELECT DISTINCT '' TABLE_CATALOG, AC.OWNER TABLE_SCHEMA, AC.TABLE_NAME TABLE_NAME, "
         "AC.CONSTRAINT_NAME CONSTRAINT_NAME, ACC.COLUMN_NAME COLUMN_NAME, ACC.POSITION POSITION "
         "FROM SYS.ALL_CONSTRAINTS AC, SYS.ALL_CONS_COLUMNS ACC "
         "WHERE AC.CONSTRAINT_NAME = ACC.CONSTRAINT_NAME AND AC.OWNER = ACC.OWNER %s ORDER BY %s ",
         "AND ", "", "", "AC.OWNER, AC.TABLE_NAME, AC.CONSTRAINT_NAME",
         {{"AC.OWNER", "TABLE_SCHEMA"}, {"AC.TABLE_NAME", "TABLE_NAME"}, {"AC.CONSTRAINT_NAME", "CONSTRAINT_NAME"},
          {"ACC.COLUMN_NAME", "COLUMN_NAME"}}},
        {"users", "SELECT USERNAME USER_NAME, CREATED FROM SYS.ALL_USERS %s ORDER BY %s", "WHERE ", "", "", "USERNAME",
         {{"", ""}, {"USERNAME", "USER_NAME"}}},
        {"userdefinedtypes",
         "SELECT '' TYPE_CATALOG, OWNER TYPE_SCHEMA, OBJECT_NAME TYPE_NAME, CREATED, LAST_DDL_TIME, STATUS "
         "FROM SYS.ALL_OBJECTS WHERE %s OBJECT_TYPE = 'TYPE' ORDER BY %s ",
         "", " AND ", "OWNER", "OWNER, OBJECT_NAME", {{"OWNER", "TYPE_SCHEMA"}, {"OBJECT_NAME", "TYPE_NAME"}}},
        {"packages",
         "SELECT '' PACKAGE_CATALOG, OWNER PACKAGE_SCHEMA, OBJECT_NAME PACKAGE_NAME, CREATED, LAST_DDL_TIME, STATUS "
         "FROM SYS.ALL_OBJECTS WHERE %s OBJECT_TYPE = 'PACKAGE' ORDER BY %s ",
         "", " AND ", "OWNER", "OWNER, OBJECT_NAME", {{"OWNER", "PACKAGE_SCHEMA"}, {"OBJECT_NAME", "PACKAGE_NAME"}}},
        {"sequences",
         "SELECT '' SEQUENCE_CATALOG, OWNER SEQUENCE_SCHEMA, OBJECT_NAME SEQUENCE_NAME, CREATED, LAST_DDL_TIME "
         "FROM SYS.ALL_OBJECTS WHERE %s OBJECT_TYPE IN ('SEQUENCE') ORDER BY %s ",
         "", " AND ", "OWNER", "OWNER, OBJECT_NAME ",
         {{"OWNER", "SEQUENCE_SCHEMA"}, {"OBJECT_NAME", "SEQUENCE_NAME"}}},
        {"synonyms",
         "SELECT '' SYNONYM_CATALOG, OWNER SYNONYM_SCHEMA, OBJECT_NAME SYNONYM_NAME, CREATED, LAST_DDL_TIME "
         "FROM SYS.ALL_OBJECTS WHERE %s OBJECT_TYPE IN ('SYNONYM') ORDER BY %s ",
         "", " AND ", "OWNER", "OWNER, OBJECT_NAME ",
         {{"OWNER", "SYNONYM_SCHEMA"}, {"OBJECT_NAME", "SYNONYM_NAME"}}},
    };
    // clang-format on
    return queries;
}

constexpr std::string_view TableTypes[] = {"TABLE", "VIEW", "SYNONYM"};
// The procedures query tests mark 0 for procedures and mark 1 for functions, so the order matters.
constexpr std::string_view RoutineTypes[] = {"PROCEDURE", "FUNCTION"};
// ConstraintFilter has the codes of the first four in this order, and takes the fifth for the
// rest.
constexpr std::string_view ConstraintTypes[] = {"CHECK", "PRIMARY KEY", "UNIQUE", "FOREIGN KEY", "UNKNOWN"};

void AddCondition(std::string& where, std::string_view condition) {
    if (!where.empty()) where += " AND ";
    where += condition;
}

// The marked names as literals; '' matches nothing.
std::string TypeList(const std::vector<bool>& marks, std::span<const std::string_view> names) {
    // Marks for TABLE and VIEW give 'TABLE', 'VIEW'. The result goes between the brackets of an
    // IN, which may not be empty, hence the '' when nothing is marked.
    std::string list;
    for (size_t i = 0; i < names.size(); ++i)
        if (marks[i]) list += (list.empty() ? "'" : ", '") + std::string(names[i]) + "'";
    return list.empty() ? "''" : list;
}

// One question, with what all queries need of it.
class TQuestion {
public:
    // Keeps a reference to the restrictions, so they have to outlive the question. isLocal_ is
    // worked out by Get, which reads restrictions_, so that member must stay declared before it.
    TQuestion(TOCIConnection& connection, const TQVMetaData::TRestrictions& restrictions)
        : Connection(connection), restrictions_(restrictions), isLocal_(SameText(Get("SCOPE"), "LOCAL")) {}

    TOCIConnection& Connection;

    // The first entry of that name counts, trimmed. An absent one gives the same "" as an empty
    // one, so callers can't tell them apart.
    std::string Get(std::string_view name) const {
        for (auto& [each, value] : restrictions_)
            if (SameText(each, name)) return std::string(Trim(value));
        return {};
    }
    // The schema to keep to, in the dictionary's form and in quotes; "" for all.
    std::string Owner(std::string_view restriction) const {
        // LOCAL wins over a schema that the caller names as well.
        return isLocal_ ? TSQLInfo::Quote(Connection.GetCachedSchema()) : Get(restriction);
    }
    // Objects of the current schema first, then those of PUBLIC.
    std::string Order(std::string_view schemaColumn, std::string_view schemaRestriction, std::string_view order) const {
        // Without a column to rank by, or when the question keeps to a schema anyway, the plain
        // order is enough.
        if (schemaColumn.empty() || isLocal_ || !Get(schemaRestriction).empty()) return std::string(order);
        // For the current schema HR and the column OWNER the order begins with DECODE(OWNER, 'HR',
        // 0, 'PUBLIC', 1, 2): rows of HR get 0, those of PUBLIC 1, others 2, and within a rank the
        // given order applies.
        return Format("DECODE(%s, %s, 0, 'PUBLIC', 1, 2), %s", schemaColumn,
                      TSQLInfo::QuoteLiteral(Connection.GetCachedSchema()), order);
    }

private:
    const TQVMetaData::TRestrictions& restrictions_;
    bool isLocal_;
};

// Types that aren't known stand for all beside the four.
std::string ConstraintFilter(const std::vector<bool>& marks) {
    // In the order of ConstraintTypes; the DECODE of the constraints query turns the same letters
    // into those names.
    constexpr std::string_view codes[] = {"'C'", "'P'", "'U'", "'R'"};
    // Everything was asked for, so no condition is needed; the caller leaves out an empty filter.
    if (std::ranges::count(marks, true) == 5) return {};
    std::string list;
    // Takes the types whose mark differs from that of UNKNOWN. With PRIMARY KEY alone marked the
    // list is 'P', used with IN. With CHECK and UNKNOWN marked it is 'P', 'U', 'R', the ones not
    // wanted, and the NOT in front lets through C and whatever lies beside the four.
    for (size_t i = 0; i < 4; ++i)
        if (marks[i] != marks[4]) list += (list.empty() ? "" : ", ") + std::string(codes[i]);
    // Nothing differs and not all five are marked, so none is, and no row may match.
    if (list.empty()) return "0 = 1";
    return (marks[4] ? "NOT " : "") + ("CONSTRAINT_TYPE IN (" + list + ")");
}

}  // namespace

// The settings are made once, because Query uses the same record set again and changes only its
// connection and text.
TOCIMetaData::TOCIMetaData() {
    rows_.MapRules.Enabled = false;
    rows_.SetProp(TQVRecordSet::PropFetchAll, true);
    rows_.SetProp(TQVRecordSet::PropInlineStrings, false);
    rows_.Command().Limits.Int32 = 39;
    rows_.Command().OnlyIntegers = true;
}

// The names added here are in mixed case. RestrictionNames and QueryText compare with lowercase
// ones, so a kind must be in lowercase before it reaches them.
TQVMetaData::TNames TOCIMetaData::KindNames() const {
    TNames names = TQVMetaData::KindNames();
    for (std::string_view name : {"DataTypes", "Users", "UserDefinedTypes", "Packages", "Sequences", "Synonyms"})
        names.push_back(name);
    return names;
}

// Kinds that aren't in the table, tables for one, are left to the base class. The catalogs listed
// here narrow nothing: QueryText selects '' for them.
TQVMetaData::TNames TOCIMetaData::RestrictionNames(std::string_view kind) const {
    static const std::pair<std::string_view, TNames> own[] = {
        {"procedures",
         {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_PACKAGE", "PROCEDURE_NAME", "PROCEDURE_TYPE"}},
        {"procedureparameters",
         {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_PACKAGE", "PROCEDURE_NAME", "PARAMETER_NAME"}},
        {"users", {"USER_NAME"}},
        {"userdefinedtypes", {"TYPE_CATALOG", "TYPE_SCHEMA", "TYPE_NAME"}},
        {"packages", {"PACKAGE_CATALOG", "PACKAGE_SCHEMA", "PACKAGE_NAME", "CURRENT_SCHEMA"}},
        {"sequences", {"SEQUENCE_CATALOG", "SEQUENCE_SCHEMA", "SEQUENCE_NAME"}},
        {"synonyms", {"SYNONYM_CATALOG", "SYNONYM_SCHEMA", "SYNONYM_NAME"}},
    };
    for (auto& [name, restrictions] : own)
        if (name == kind) return restrictions;
    return TQVMetaData::RestrictionNames(kind);
}

// Returns rows_ itself, so a result lasts until the next question, which closes it. The connection
// must be a TOCIConnection, as the cast doesn't check.
TMemData& TOCIMetaData::Query(TQVConnection& connection, std::string_view kind, const TRestrictions& restrictions) {
    // The text comes first: when the kind isn't supported this throws, and the rows of the
    // previous question stay as they were.
    std::string text = QueryText(static_cast<TOCIConnection&>(connection), kind, restrictions);
    rows_.Close();
    rows_.SetConnection(&connection);
    rows_.SetSQL(text);
    rows_.Open();
    return rows_;
}

std::string TOCIMetaData::QueryText(TOCIConnection& connection, std::string_view kind,
                                    const TRestrictions& restrictions) const {
    const TSQLInfo& info = rows_.GetCommand().GetSQLInfo();
    // Below 9000 the constraints query leaves out the index columns, and indexcolumns does without
    // the join to the constraints.
    const bool isOldServer = connection.GetServerVersionNumber() < 9000;
    TQuestion ask(connection, restrictions);
    std::string where;
    auto add = [&](std::string_view column, const std::string& value) { AddWhere(where, info, column, value); };

    auto simple = std::ranges::find(Queries(), kind, &TDictionaryQuery::Kind);
    if (simple != Queries().end()) {
        // An empty name means that there is no schema to compare, as with users, and SCOPE then
        // changes nothing.
        const char* schema = simple->Conditions[0].second;
        if (*schema) add(simple->Conditions[0].first, ask.Owner(schema));
        for (size_t i = 1; i < simple->Conditions.size(); ++i)
            add(simple->Conditions[i].first, ask.Get(simple->Conditions[i].second));
        if (!where.empty()) where = simple->Prefix + where + simple->Suffix;
        // A DISTINCT query is ordered by its own columns alone.
        return Format(simple->Text, where, ask.Order(simple->SchemaColumn, schema, simple->Order));
    }

    if (kind == "tables") {
        add("OWNER", ask.Owner("TABLE_SCHEMA"));
        add("OBJECT_NAME", ask.Get("TABLE_NAME"));
        // The condition on the type always follows, so the AND goes behind the others, if there
        // are some.
        if (!where.empty()) where += " AND ";
        return Format(
            "SELECT '' TABLE_CATALOG, OWNER TABLE_SCHEMA, OBJECT_NAME TABLE_NAME, OBJECT_TYPE TABLE_TYPE, "
            "CREATED, LAST_DDL_TIME FROM SYS.ALL_OBJECTS WHERE %s OBJECT_TYPE IN (%s) ORDER BY %s",
            where, TypeList(ParseTypes(ask.Get("TABLE_TYPE"), TableTypes), TableTypes),
            ask.Order("TABLE_SCHEMA", "TABLE_SCHEMA", "OWNER, OBJECT_NAME "));
    }
    if (kind == "procedureparameters") {
        add("OWNER", ask.Owner("PROCEDURE_SCHEMA"));
        AddWhere(where, info, "PACKAGE_NAME", ask.Get("PROCEDURE_PACKAGE"), true);
        add("OBJECT_NAME", ask.Get("PROCEDURE_NAME"));
        add("ARGUMENT_NAME", ask.Get("PARAMETER_NAME"));
        // DATA_LEVEL 0 leaves out the parts of composite arguments. A function's result has no
        // name but position 0, which lets it through; other rows without a name drop out.
        return Format(
            "SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME, "
            "ARGUMENT_NAME PARAMETER_NAME, POSITION, IN_OUT DIRECTION, DATA_TYPE, DATA_LENGTH, "
            "DATA_PRECISION, DATA_SCALE, TYPE_OWNER, TYPE_NAME, TYPE_SUBNAME, TYPE_LINK "
            "FROM SYS.ALL_ARGUMENTS WHERE %s AND DATA_LEVEL = 0 AND (ARGUMENT_NAME IS NOT NULL OR "
            "POSITION = 0) ORDER BY %s",
            where, ask.Order("PROCEDURE_SCHEMA", "PROCEDURE_SCHEMA", "OWNER, OBJECT_NAME, OVERLOAD, POSITION"));
    }
    if (kind == "constraints") {
        add("OWNER", ask.Owner("TABLE_SCHEMA"));
        add("TABLE_NAME", ask.Get("TABLE_NAME"));
        add("CONSTRAINT_NAME", ask.Get("CONSTRAINT_NAME"));
        std::string types = ask.Get("CONSTRAINT_TYPE");
        // Without the restriction no filter is made, and types beside the four come too, shown as
        // UNKNOWN.
        std::string filter = types.empty() ? "" : ConstraintFilter(ParseTypes(types, ConstraintTypes));
        if (!filter.empty()) AddCondition(where, filter);
        return Format(
            "SELECT '' TABLE_CATALOG, OWNER TABLE_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, "
            "DECODE(CONSTRAINT_TYPE, 'C', 'CHECK', 'P', 'PRIMARY KEY', 'U', 'UNIQUE', 'R', 'FOREIGN KEY', "
            "'UNKNOWN') CONSTRAINT_TYPE, %sR_OWNER REFERRED_TABLE_OWNER, "
            "R_CONSTRAINT_NAME REFERRED_CONSTRAINT_NAME, DECODE(STATUS, 'ENABLED', 1, 0) ENABLED "
            "FROM SYS.ALL_CONSTRAINTS %s ORDER BY %s ",
            isOldServer ? "" : "'' INDEX_CATALOG, INDEX_OWNER INDEX_SCHEMA, INDEX_NAME, ",
            where.empty() ? "" : "WHERE " + where,
            ask.Order("OWNER", "TABLE_SCHEMA", "OWNER, TABLE_NAME, CONSTRAINT_NAME"));
    }
    if (kind == "indexcolumns") {
        add("IC.INDEX_OWNER", ask.Owner("INDEX_SCHEMA"));
        add("IC.TABLE_OWNER", ask.Get("TABLE_SCHEMA"));
        add("IC.TABLE_NAME", ask.Get("TABLE_NAME"));
        add("IC.INDEX_NAME", ask.Get("INDEX_NAME"));
        std::string unique = ask.Get("UNIQUE"), views = "SYS.ALL_IND_COLUMNS IC",
                    order = "IC.INDEX_OWNER, IC.TABLE_OWNER, IC.TABLE_NAME, IC.INDEX_NAME, IC.COLUMN_POSITION";
        // Another value of UNIQUE, or none, leaves the question open and the query on one view.
        bool isFiltered = unique == "0" || unique == "1";
        if (isFiltered) {
            AddCondition(where, unique == "1" ? "I.UNIQUENESS = 'UNIQUE'" : "I.UNIQUENESS = 'NONUNIQUE'");
            // ALL_IND_COLUMNS doesn't tell whether an index is unique, so the index is looked up
            // by its owner and name.
            AddCondition(where, "I.OWNER = IC.INDEX_OWNER AND I.INDEX_NAME = IC.INDEX_NAME");
            views += ", SYS.ALL_INDEXES I";
            if (!isOldServer) {
                // An outer join, so that indexes without a constraint stay in the result.
                AddCondition(where,
                             "C.TABLE_NAME (+) = IC.TABLE_NAME AND C.INDEX_NAME (+) = IC.INDEX_NAME AND "
                             "C.OWNER (+)= IC.TABLE_OWNER");
                views += ", SYS.ALL_CONSTRAINTS C";
                // Indexes of primary keys come first, then those of unique constraints, then the
                // rest, with the indexes that have no constraint, where the type is NULL. The rank
                // of the schema may still go in front of this.
                order = "DECODE(C.CONSTRAINT_TYPE, 'P', 1, 'U', 2, 3), " + order;
            }
        }
        return Format(
            "SELECT '' TABLE_CATALOG, IC.TABLE_OWNER TABLE_SCHEMA, IC.TABLE_NAME, '' INDEX_CATALOG, "
            "IC.INDEX_OWNER INDEX_SCHEMA, IC.INDEX_NAME, IC.COLUMN_NAME, IC.COLUMN_POSITION, %s DESCENDING "
            "FROM %s %s ORDER BY %s ",
            isFiltered && isOldServer ? "0" : "DECODE(IC.DESCEND, 'ASC', 0, 1)", views,
            where.empty() ? "" : "WHERE " + where, ask.Order("IC.INDEX_OWNER", "INDEX_SCHEMA", order));
    }
    if (kind != "procedures") throw EError("Unsupported metadata kind");

    // Routines that stand alone, and those of packages. "" in double quotes asks for the first.
    add("OWNER", ask.Owner("PROCEDURE_SCHEMA"));
    add("OBJECT_NAME", ask.Get("PROCEDURE_NAME"));
    // alone is copied before a condition on the package is added, because ALL_OBJECTS has no such
    // column.
    std::string package = ask.Get("PROCEDURE_PACKAGE"), parts, alone = where;
    std::vector<bool> types = ParseTypes(ask.Get("PROCEDURE_TYPE"), RoutineTypes);
    // No package restriction gives both halves, two double quotes the first alone, and a package
    // name the second alone. So parts isn't empty in the end.
    if (package.empty() || package == "\"\"") {
        if (!alone.empty()) alone += " AND ";
        parts = Format(
            "SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME, "
            "OBJECT_TYPE PROCEDURE_TYPE, '' PROCEDURE_PACKAGE, CREATED, LAST_DDL_TIME, STATUS, "
            "NULL OVERLOAD FROM SYS.ALL_OBJECTS WHERE %s OBJECT_TYPE IN (%s) ",
            alone, TypeList(types, RoutineTypes));
    }
    if (package != "\"\"") {
        // With no package named, this drops the routines that stand alone, which the first half
        // has given, and puts something in front of the AND that follows in the text.
        if (package.empty()) AddCondition(where, "PACKAGE_NAME is not NULL");
        else add("PACKAGE_NAME", package);
        // A function returns its argument 0.
        const char* filter = types[0] && types[1] ? ""
                             : types[0]           ? "WHERE POSITION = 1"
                             : types[1]           ? "WHERE POSITION = 0"
                                                  : "WHERE 1 = 0";
        // Both halves have the same nine columns in the same order, as UNION ALL needs. When one
        // changes, the other has to follow.
        if (!parts.empty()) parts += "\nUNION ALL\n";
        // The arguments of one overload make a group, whose lowest position is 0 for a function
        // and 1 for a procedure. The filter stands outside the inner query because it compares
        // that minimum and not the single rows.
        parts += Format(
            "SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME, "
            "DECODE(POSITION, 0, 'FUNCTION', 'PROCEDURE') PROCEDURE_TYPE, PACKAGE_NAME PROCEDURE_PACKAGE, "
            "TO_DATE(NULL) CREATED, TO_DATE(NULL) LAST_DDL_TIME, '' STATUS, OVERLOAD FROM ( "
            "SELECT OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD, MIN(POSITION) POSITION "
            "FROM SYS.ALL_ARGUMENTS WHERE %s AND DATA_LEVEL = 0 "
            "GROUP BY OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD ) %s",
            where, filter);
    }
    // The outer SELECT lets the order use the aliases that both halves share.
    return "SELECT * FROM ( " + parts + "\n) ORDER BY\n" +
           ask.Order("PROCEDURE_SCHEMA", "PROCEDURE_SCHEMA", "PROCEDURE_SCHEMA, PROCEDURE_PACKAGE, PROCEDURE_NAME");
}

}  // namespace lumaris
