/*
 * Answers questions about a database's objects with rows in a single in-memory record set, whose
 * columns come from a fixed table of kinds. GetMetaData itself serves the list of kinds and the
 * list of their restrictions, and hands any other kind to Query, which only throws here. An answer
 * is built by DeclareColumns, then AddRow for each row, and is then set to its beginning. Since
 * answer_ is reused, the next DeclareColumns discards the rows that an earlier caller still refers
 * to.
 */
#include "access/MetaData.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

namespace {

struct TAnswerColumn {
    std::string_view Name;
    int Length;  // of a text; 0: an integer, -1: a long text
};
// The names are views of string literals, so lists copied from the table stay valid without owning
// any text.
struct TKind {
    std::string_view Name;
    std::vector<TAnswerColumn> Columns;
    std::vector<std::string_view> Restrictions;
};

constexpr int Number = 0, LongText = -1;

// What the answers of all databases have in common.
const std::vector<TKind>& Kinds() {
    // clang-format off
    static const std::vector<TKind> kinds = {
        {"MetaDataKinds", {{"METADATA_NAME", 50}}, {}},
        {"Restrictions", {{"METADATA_NAME", 50}, {"RESTRICTION_NAME", 50}}, {"METADATA_NAME"}},
        {"Tables", {{"TABLE_CATALOG", 100}, {"TABLE_SCHEMA", 100}, {"TABLE_NAME", 100}, {"TABLE_TYPE", 50}},
         {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "TABLE_TYPE"}},
        {"Columns", {{"TABLE_CATALOG", 100}, {"TABLE_SCHEMA", 100}, {"TABLE_NAME", 100}, {"COLUMN_NAME", 100},
                     {"POSITION", Number}, {"DATA_TYPE", 50}, {"DATA_LENGTH", Number}, {"DATA_PRECISION", Number},
                     {"DATA_SCALE", Number}, {"NULLABLE", Number}, {"DEFAULT_VALUE", LongText}},
         {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "COLUMN_NAME"}},
        {"Procedures", {{"PROCEDURE_CATALOG", 100}, {"PROCEDURE_SCHEMA", 100}, {"PROCEDURE_NAME", 100},
                        {"PROCEDURE_TYPE", 50}},
         {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_NAME", "PROCEDURE_TYPE"}},
        {"ProcedureParameters", {{"PROCEDURE_CATALOG", 100}, {"PROCEDURE_SCHEMA", 100}, {"PROCEDURE_NAME", 100},
                                 {"PARAMETER_NAME", 100}, {"POSITION", Number}, {"DIRECTION", 10}, {"DATA_TYPE", 50},
                                 {"DATA_LENGTH", Number}, {"DATA_PRECISION", Number}, {"DATA_SCALE", Number}},
         {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_NAME", "PARAMETER_NAME"}},
        {"Indexes", {{"TABLE_CATALOG", 100}, {"TABLE_SCHEMA", 100}, {"TABLE_NAME", 100}, {"INDEX_CATALOG", 100},
                     {"INDEX_SCHEMA", 100}, {"INDEX_NAME", 100}, {"UNIQUE", Number}},
         {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "INDEX_NAME"}},
        {"IndexColumns", {{"TABLE_CATALOG", 100}, {"TABLE_SCHEMA", 100}, {"TABLE_NAME", 100}, {"INDEX_CATALOG", 100},
                          {"INDEX_SCHEMA", 100}, {"INDEX_NAME", 100}, {"COLUMN_NAME", 100},
                          {"COLUMN_POSITION", Number}, {"SORT_ORDER", 4}},
         {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "INDEX_NAME"}},
        {"Constraints", {{"TABLE_CATALOG", 100}, {"TABLE_SCHEMA", 100}, {"TABLE_NAME", 100}, {"CONSTRAINT_NAME", 100},
                         {"CONSTRAINT_TYPE", 100}, {"INDEX_CATALOG", 100}, {"INDEX_SCHEMA", 100},
                         {"INDEX_NAME", 100}},
         {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "CONSTRAINT_NAME", "CONSTRAINT_TYPE"}},
        {"ConstraintColumns", {{"TABLE_CATALOG", 100}, {"TABLE_SCHEMA", 100}, {"TABLE_NAME", 100},
                               {"CONSTRAINT_NAME", 100}, {"COLUMN_NAME", 100}, {"COLUMN_POSITION", Number}},
         {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "CONSTRAINT_NAME", "COLUMN_NAME"}},
        {"Databases", {{"DATABASE_NAME", 100}}, {}},
    };
    // clang-format on
    return kinds;
}

// Ignores case. The pointer stays good, as the table is static and constant; null means an unknown
// kind.
const TKind* FindKind(std::string_view name) {
    auto found = std::ranges::find_if(Kinds(), [&](const TKind& kind) { return SameText(kind.Name, name); });
    return found == Kinds().end() ? nullptr : &*found;
}

}  // namespace

// Databases is left out of this list, yet FindKind knows it, so its columns can still be declared.
TQVMetaData::TNames TQVMetaData::KindNames() const {
    TNames names;
    for (const TKind& kind : Kinds())
        if (kind.Name != "Databases") names.push_back(kind.Name);
    return names;
}

// An unknown kind gives an empty list, just like a kind without restrictions, and not an error.
TQVMetaData::TNames TQVMetaData::RestrictionNames(std::string_view kind) const {
    const TKind* found = FindKind(kind);
    return found ? found->Restrictions : TNames();
}

TMemData& TQVMetaData::Query(TQVConnection&, std::string_view, const TRestrictions&) {
    throw EError("Unsupported metadata kind");
}

TMemData& TQVMetaData::GetMetaData(TQVConnection& connection, std::string_view kind,
                                   const TRestrictions& restrictions) {
    // Query receives the kind trimmed and in lower case, so it can be compared with lower-case
    // names directly. An empty kind asks for the list of kinds.
    std::string name = AsciiLower(Trim(kind));
    bool isKinds = name.empty() || name == "metadatakinds";
    if (!isKinds && name != "restrictions") return Query(connection, name, restrictions);

    TNames kinds = KindNames();
    // The table isn't in alphabetical order, but the answer is: ConstraintColumns comes before
    // Constraints here.
    std::ranges::sort(kinds, [](std::string_view a, std::string_view b) { return CompareNoCase(a, b) < 0; });
    std::string wanted = AsciiLower(Restriction(restrictions, "METAINFO_NAME"));
    DeclareColumns(isKinds ? "MetaDataKinds" : "Restrictions");
    if (!isKinds && !wanted.empty()) kinds = {wanted};
    for (std::string_view each : kinds) {
        if (isKinds) {
            AddRow(std::initializer_list<TVariant>{each});
            continue;
        }
        // A kind with no restrictions, such as MetaDataKinds, adds no row at all.
        for (std::string_view restriction : RestrictionNames(AsciiLower(each)))
            AddRow(std::initializer_list<TVariant>{each, restriction});
    }
    // The rows were appended one after another; the caller expects to read from the first.
    answer_.SetToBegin();
    return answer_;
}

// The first entry of that name wins, whatever its case. A missing restriction and a blank one both
// give an empty text, so callers can't tell them apart.
std::string TQVMetaData::Restriction(const TRestrictions& restrictions, std::string_view name) {
    for (auto& [each, value] : restrictions)
        if (SameText(each, name)) return std::string(Trim(value));
    return {};
}

// Adds one condition to those already in where, joined by AND. An empty value adds nothing unless
// allowNull is set: then TABLE_SCHEMA gives "TABLE_SCHEMA IS NULL". The value is normalized as a
// name first and then quoted as a literal, because it is compared with names stored as data;
// column goes into the text unchanged.
void TQVMetaData::AddWhere(std::string& where, const TSQLInfo& info, std::string_view column, std::string_view value,
                           bool allowNull) {
    std::string name = value.empty() ? "" : info.NormalizeName(value, false, true);
    if (name.empty() && !allowNull) return;
    if (!where.empty()) where += " AND ";
    where += column;
    where += name.empty() ? " IS NULL" : " = " + TSQLInfo::QuoteLiteral(name);
}

// Gives one mark for each of names, in their order. An empty list marks them all; otherwise items
// are trimmed and compared without case, and unknown ones are ignored. For the names TABLE and
// VIEW, the list "view, other" gives false, true, and "other" alone gives false, false.
std::vector<bool> TQVMetaData::ParseTypes(std::string_view list, std::span<const std::string_view> names) {
    std::vector<bool> marks(names.size(), list.empty());
    if (list.empty()) return marks;
    for (std::string_view item : SplitString(list, ",")) {
        auto found = std::ranges::find_if(names, [&](std::string_view name) { return SameText(Trim(item), name); });
        if (found != names.end()) marks[size_t(found - names.begin())] = true;
    }
    return marks;
}

void TQVMetaData::DeclareColumns(std::string_view kind) {
    const TKind* found = FindKind(kind);
    // Checked before the record set is closed, so an unknown kind leaves the previous answer as it
    // was.
    if (!found) throw EError("Unsupported metadata kind");
    answer_.Close();
    answer_.AutoInitFields = false;
    answer_.ClearFields();
    for (const TAnswerColumn& column : found->Columns) {
        auto field = answer_.CreateFieldDesc();
        field->Name = field->ActualName = std::string(column.Name);
        field->SetDataType(column.Length == Number ? fdtInt32 : column.Length == LongText ? fdtMemo : fdtString);
        // A long text has -1 here, which would become 65535 in 16 bits; the maximum makes it 0.
        field->Length = uint16_t(std::max(column.Length, 0));
        // The size is worked out from the type and length, so both have to be set before it.
        field->Size = uint16_t(answer_.TypeRules().GetBufferSize(field->DataType, field->Length));
        // The field isn't in the list yet, so the first column gets 0 + 1 and the numbers start
        // from 1.
        field->FieldNo = field->ActualFieldNo = int32_t(answer_.FieldDescs().size()) + 1;
        answer_.FieldDescs().Add(std::move(field));
    }
    answer_.InitFields();
    answer_.Open();
}

// Values go to columns by position, so there may not be more of them than DeclareColumns made.
// Columns beyond the last value stay as InitRecord left them.
void TQVMetaData::AddRow(std::span<const TVariant> values) {
    TRecordBuffer record(answer_);
    answer_.InitRecord(record);
    for (size_t i = 0; i < values.size(); ++i) answer_.PutFieldAsVariant(answer_.FieldDescs()[i], record, values[i]);
    answer_.AppendRecord(record);
    // A long text is an object that the record only points to, so this has to wait until
    // AppendRecord has taken the row.
    answer_.FreeComplexFields(record, true);
}

}  // namespace lumaris
