/*
 * Finds the data type of a parameter in an INSERT or UPDATE from the column that it is assigned
 * to. The first call of Detect parses the statement into items_, pairs of a column and a parameter
 * name, and then describes a query on the table to fill in the types. Later calls answer from
 * items_ without parsing again. Columns and described fields are matched by position, so the order
 * of items_ must stay that of the select list. A parameter inside a larger expression gets no
 * type, as its column says little about it.
 */
#include "oracle/ParamTypes.h"

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/RecordSet.h"
#include "oravalues/OraParser.h"

namespace lumaris {

namespace {

// scott.emp@link, as it is written. `next` receives the lexem behind it.
std::string ReadTableName(TOraParser& parser, int& next) {
    std::string name;
    std::string_view lexem;
    while (true) {
        int code = parser.GetNextWithoutKeywords(lexem);
        // Something other than a name, such as a bracket that opens a subquery, gives an empty
        // result, and ReadStatement stops there.
        if (code != lcIdent) return {};
        name += lexem;
        next = parser.GetNext(lexem);
        if (next != scDot && next != scAt) return name;
        name += lexem;
    }
}

// Relies on the text types having consecutive numbers.
bool IsText(uint16_t type) { return type >= fdtString && type <= fdtFixedWideChar; }

bool HoldsBytes(uint16_t type) { return type == fdtBytes || type == fdtBlob || type == fdtOraBlob; }

std::string ColumnName(std::string_view lexem) { return TOCISQLInfo::Instance().NormalizeName(lexem, false, true); }

// The name of a parameter that is the whole value, or none. The parser ends at its place.
std::string ReadValue(TOraParser& parser, int& end) {
    std::string name;
    std::string_view lexem;
    // For ":a," the result is "a" and `end` is the comma. For ":a + 1," the plus sign shows that
    // the parameter is just a part, so the result is empty and the parser moves on to the comma.
    if (parser.GetNext(lexem) == scColon) {
        if (parser.GetNextWithoutKeywords(lexem) == lcIdent) name = lexem;
    } else {
        parser.Back();
    }
    end = parser.GetNext(lexem);
    if (end == scComma || end == scCloseBracket || end == kwWhere || end == kwReturning || end == lcEnd) return name;
    // The lexem just read belongs to the expression, so the search has to start with it.
    parser.Back();
    end = parser.ToAnyLexem({scComma, kwWhere, kwReturning}, true);
    return {};
}

}  // namespace

// True means that the parameter was found with a column, not that the types were changed: where
// the column's type doesn't suit, the caller's stay. False means that the statement told nothing
// about the name.
bool TOraParamDataTypeDetector::Detect(TOCICommand& command, const std::string& paramName, size_t length,
                                       uint16_t& dataType, uint16_t& subDataType) {
    if (!isRead_) {
        items_.clear();
        isRead_ = true;  // a statement that can't be read isn't tried again
        try {
            ReadStatement(command);
        } catch (const EError&) { items_.clear(); }
    }
    // Of several columns a national one decides: the others take its texts as well.
    auto rank = [](const TItem& item) { return IsNationalType(item.SubDataType) ? 2 : item.DataType ? 1 : 0; };
    // With equal rank the first column stays. If :a goes into a VARCHAR2 and an NVARCHAR2 column,
    // the national one wins in either order.
    const TItem* column = nullptr;
    for (const TItem& item : items_)
        if (SameText(item.ParamName, paramName) && (!column || rank(item) > rank(*column))) column = &item;
    if (!column) return false;
    // Bytes for a text column, or text for a column of bytes, keep the type that the caller had.
    if (!column->DataType || HoldsBytes(column->DataType) != HoldsBytes(dataType)) return true;
    // In the database's own character set a text may be shorter than as UTF-8.
    constexpr int32_t usualSize = 4000, extendedSize = 32767;
    const size_t longest = size_t(column->Length > usualSize ? extendedSize : usualSize);
    // A length of 4500 for a column of 200 is above 4000, so the caller's type stays; 500 for the
    // same column is within it and takes the column's type. National columns and Unicode databases
    // skip this test.
    if (length > longest && column->DataType == fdtString && !IsNationalType(column->SubDataType) &&
        !command.Connection()->HasUnicodeDatabase())
        return true;
    dataType = column->DataType;
    subDataType = column->SubDataType;
    return true;
}

void TOraParamDataTypeDetector::ReadStatement(TOCICommand& command) {
    TOraParser parser(command.GetUserSQL());
    parser.OmitComment = true;
    std::string_view lexem;
    int code = parser.GetNext(lexem);
    if (code == kwInsert) {
        if (parser.ToLexem(kwInto, true) != kwInto) return;
    } else if (code != kwUpdate) {
        return;
    }
    // Kept now, because ReadTableName overwrites `code` with the lexem behind the table.
    const bool isInsert = code == kwInsert;
    std::string table = ReadTableName(parser, code);
    if (table.empty()) return;

    if (isInsert) {
        const bool hasList = code == scOpenBracket;
        while (hasList && code != scCloseBracket) {
            // A list that can't be read to its end is dropped whole, since a missing column would
            // shift the values behind it.
            if (parser.GetNextWithoutKeywords(lexem) != lcIdent) return items_.clear();
            items_.push_back({ColumnName(lexem), {}});
            code = parser.GetNext(lexem);
            if (code != scComma && code != scCloseBracket) return items_.clear();
        }
        if (hasList) code = parser.GetNext(lexem);
        // INSERT with a SELECT ends here, without items.
        if (code != kwValues || parser.GetNext(lexem) != scOpenBracket) return items_.clear();
        size_t i = 0;
        // Pairs values with columns by position. "(empno, ename) values (:id, upper(:n))" gives
        // empno the name id and ename an empty one, which still keeps its place. Without a list
        // each value adds an item that has no column name.
        for (int end = scComma; end == scComma; ++i) {
            std::string name = ReadValue(parser, end);
            if (hasList && i >= items_.size()) break;
            if (!hasList) items_.emplace_back();
            items_[i].ParamName = name;
        }
    } else {
        while (code != kwSet && code != lcEnd) code = parser.GetNext(lexem);  // past an alias
        for (int end = scComma; end == scComma;) {
            // "set (a, b) = ..." stops here at the bracket; the pairs read before it stay.
            if (parser.GetNextWithoutKeywords(lexem) != lcIdent) break;
            std::string column = ColumnName(lexem);
            while ((code = parser.GetNext(lexem)) == scDot) {  // alias.column
                parser.GetNextWithoutKeywords(lexem);
                column = ColumnName(lexem);
            }
            if (code != scEqual) break;
            std::string name = ReadValue(parser, end);
            items_.push_back({column, name});
        }
    }
    DescribeColumns(command, table);
}

void TOraParamDataTypeDetector::DescribeColumns(TOCICommand& command, const std::string& table) {
    const TSQLInfo& info = TOCISQLInfo::Instance();
    std::string columns;
    for (const TItem& item : items_) {
        // Without a column list the names are empty, so the text stays empty and the query below
        // selects * in the table's own order.
        if (!item.Column.empty()) columns += (columns.empty() ? "" : ",") + info.QuoteIfNeed(item.Column);
    }
    if (items_.empty()) return;
    TOCIRecordSet rows;
    rows.SetConnection(command.Connection());
    rows.Command().RawAsText = false;
    rows.SetSQL("select " + (columns.empty() ? "*" : columns) + " from " + table);
    rows.Describe();
    const TFieldDescs& fields = rows.FieldDescs();
    // The smaller count is the limit, as * may bring more columns than the statement has values.
    for (size_t i = 0; i < std::min(fields.size(), items_.size()); ++i) {
        const TFieldDesc& field = fields[i];
        bool isNational = field.SubDataType >= fdtNString && field.SubDataType <= fdtNClob;
        const bool isBytes = field.DataType == fdtVarBytes;
        // Numbers, dates and the like are left without a DataType, which makes Detect keep the
        // caller's.
        if (!IsText(field.DataType) && !isBytes && !isNational && !IsLongType(field.DataType)) continue;
        // Those who ask have their texts in UTF-8.
        items_[i].DataType = isBytes                  ? uint16_t(fdtBytes)
                             : IsText(field.DataType) ? uint16_t(fdtString)
                                                      : field.DataType;
        items_[i].SubDataType = field.SubDataType;
        items_[i].Length = static_cast<const TQVFieldDesc&>(field).DBLength;
    }
}

}  // namespace lumaris
