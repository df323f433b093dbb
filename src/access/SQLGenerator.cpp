/*
 * Writes the statements that insert, update, delete, lock, refresh and count rows of a record set.
 * GenerateSQL sets the shared state first (table, type, index, whether the user's query is read),
 * and the methods for each type then fill text sections in whatever order suits them. The sections
 * are joined in their fixed order at the end, and the parameter positions, counted within a
 * section until then, are shifted to the whole text. The old and new records decide which fields
 * appear and where NULL needs its own wording.
 */
#include "access/SQLGenerator.h"

#include <algorithm>

#include "base/SqlParser.h"
#include "base/Text.h"
#include "memdata/Comparison.h"

namespace lumaris {

std::string TRKSQLGenerator::GenerateSQL(TStatementType type, bool modifiedFieldsOnly, int32_t index) {
    Sections = {};
    params_.clear();
    paramSections_.clear();
    table_ = RecordSet.GetUpdatingTableInfo();
    // An empty result means that there is no statement to run. It also comes from an update in
    // which no field was modified.
    if (!table_) return {};
    if (table_->TableName.empty()) throw EError("TableInfo name must be provided");
    type_ = type;
    index_ = index;
    ModifiedFieldsOnly = modifiedFieldsOnly;
    // A refresh goes through the user's own query if it doesn't read exactly one table and one of
    // the two options asks for it. Both GenerateConditions and ParamName depend on readsQuery_, so
    // it is set before any section is written.
    const bool fullRefresh = type == stRefresh && RecordSet.TablesInfo().size() != 1 &&
                             (RecordSet.GetProp(TQVRecordSet::PropRefreshAllTables).AsBool() ||
                              RecordSet.GetProp(TQVRecordSet::PropFullRefresh).AsBool());
    readsQuery_ = fullRefresh || type == stRefreshQuick;

    const TFields keyFields = RecordSet.GetKeyFieldDescs(), dataFields = RecordSet.GetDataFieldDescs();
    switch (type) {
        case stInsert: GenerateInsertSQL(keyFields, dataFields); break;
        case stUpdate: GenerateUpdateSQL(keyFields, dataFields); break;
        case stDelete:
            Sections[seHeader] = "DELETE FROM " + TableName() + "\nWHERE\n  ";
            GenerateConditions(keyFields, dataFields);
            break;
        case stLock: GenerateLockSQL(keyFields, dataFields); break;
        case stRefresh:
        case stRefreshQuick: GenerateRefreshSQL(keyFields, dataFields); break;
        case stRefreshCheckDeleted: GenerateRefreshCheckDeletedSQL(keyFields); break;
        // Returns past the joining below: this text uses no sections and has no generated
        // parameters.
        case stRecCount: return GenerateRecCountSQL();
        default: throw EError("Bad statement type");
    }

    std::string sql;
    std::array<int32_t, seCount> offsets;
    for (size_t i = 0; i < seCount; ++i) {
        // A parameter at 5 in a section that has 40 characters before it ends up at 45.
        offsets[i] = int32_t(sql.size());
        sql += Sections[i];
    }
    for (size_t i = 0; i < params_.size(); ++i) {
        params_[i].StartPosition += offsets[paramSections_[i]];
        params_[i].EndPosition += offsets[paramSections_[i]];
    }
    return sql;
}

// The texts of the statements

void TRKSQLGenerator::GenerateInsertSQL(const TFields&, const TFields& dataFields) {
    // With ModifiedFieldsOnly a NULL field is left out, so that the database can apply its
    // default, unless the record says that the field was written. Then the NULL was set on purpose
    // and is sent.
    for (TQVFieldDesc* field : dataFields)
        if (!ModifiedFieldsOnly || !IsNullField(*field, false) ||
            (NewRecord && RecordSet.GetChanged(*field, NewRecord)))
            AddFieldToInsertSQL(*field);
    if (Sections[seFieldList].empty())  // a row of NULLs
        for (TQVFieldDesc* field : dataFields) AddFieldToInsertSQL(*field);
    Sections[seHeader] += "INSERT INTO " + TableName() + "\n  (";
    Sections[seMiddle] = ")\nVALUES\n  (";
    Sections[seTail] = ")";
}

void TRKSQLGenerator::AddFieldToInsertSQL(TQVFieldDesc& field) {
    AddItem(seFieldList, GetFieldName(field));
    // Adds just the separator. It must stand in the text before AddParam measures where the marker
    // begins.
    AddItem(seValueList);
    AddParam(seValueList, field, pdInput, false);
}

void TRKSQLGenerator::GenerateUpdateSQL(const TFields& keyFields, const TFields& dataFields) {
    // The SET list comes before the conditions, because with "?" markers the order of params_ has
    // to be that of the text. New values go into SET, while the conditions compare with the old
    // ones.
    for (TQVFieldDesc* field : dataFields)
        if (!ModifiedFieldsOnly || FieldModified(*field)) AddFieldToUpdateSQL(*field);
    if (Sections[seFieldList].empty()) return;
    Sections[seHeader] = "UPDATE " + TableName() + "\nSET\n  ";
    Sections[seMiddle] = "\nWHERE\n  ";
    GenerateConditions(keyFields, dataFields);
}

void TRKSQLGenerator::AddFieldToUpdateSQL(TQVFieldDesc& field) {
    AddItem(seFieldList, GetFieldName(field) + " = ");
    AddParam(seFieldList, field, pdInput, false);
}

void TRKSQLGenerator::GenerateSelectList(const TFields& fields) {
    Sections[seHeader] = "SELECT ";
    for (const TQVFieldDesc* field : fields) {
        const auto& all = RecordSet.FieldDescs();
        auto place = std::find_if(all.begin(), all.end(), [&](const auto& each) { return each.get() == field; });
        // The alias is made from the place among all fields of the record set, not from the place
        // in this list, so a result column leads back to its field even if the list is a
        // selection.
        AddItem(seFieldList, GetFieldName(*field) + " AS " + GetFieldAlias(int32_t(place - all.begin())));
    }
}

void TRKSQLGenerator::GenerateRefreshSQL(const TFields& keyFields, const TFields& dataFields) {
    GenerateConditions(keyFields, dataFields);
    if (readsQuery_) return AddConditionToQuery();
    // If there are no data fields, the keys are read, since a select list can't be empty.
    GenerateSelectList(dataFields.empty() ? keyFields : dataFields);
    Sections[seMiddle] = " FROM " + TableName();
    if (!table_->TableAlias.empty()) Sections[seMiddle] += " " + NormalizeName(table_->TableAlias);
    Sections[seMiddle] += "\nWHERE\n  ";
}

// The condition stays in its section, so that the places of its parameters hold.
void TRKSQLGenerator::AddConditionToQuery() {
    const std::string& query = RecordSet.GetCommand().GetUserSQL();
    const std::string& condition = Sections[seCondition];
    // The place is the range of the query's existing condition, empty if it has none, and
    // place.Condition is the text to put behind it, with the new condition inside. An existing
    // condition gets its opening bracket here; the closing one has to come with place.Condition.
    const TWherePlace place = PrepareWhere(*RecordSet.GetCommand().CreateParser(query), condition, false, {});
    if (place.Start < 0) throw EError("Bad statement type");
    // Searched from the end, because only the last occurrence is sure to be the added one.
    // PrepareWhere must hand the condition back unchanged for it to be found.
    const size_t start = size_t(place.Start), end = size_t(place.End), at = place.Condition.rfind(condition);
    Sections[seHeader] = query.substr(0, start) + (end > start ? "(" : "") + query.substr(start, end - start) +
                         place.Condition.substr(0, at);
    Sections[seTail] = place.Condition.substr(at + condition.size()) + query.substr(end);
}

void TRKSQLGenerator::GenerateRefreshCheckDeletedSQL(const TFields& keyFields) {
    if (keyFields.empty()) throw EError("Key fields not found");
    Sections[seHeader] = "SELECT ";
    for (const TQVFieldDesc* field : keyFields) {
        const std::string name = GetFieldName(*field, true);
        // The tail collects the same names as the select list, without aliases, and becomes the
        // ORDER BY list. The result is the keys of the rows that the query still finds, in key
        // order.
        AddItem(seTail, name);
        AddItem(seFieldList, name);
        if (!SameName(field->Name, field->ActualName)) Sections[seFieldList] += " AS " + SQLInfo().Quote(field->Name);
    }
    // The clauses may end with a comment.
    const auto parser = RecordSet.GetCommand().CreateParser(RecordSet.GetCommand().GetUserSQL());
    Sections[seMiddle] = " FROM " + GetFromClause(*parser, false, {});
    if (std::string where = GetWhereClause(*parser, false, {}); !where.empty())
        Sections[seMiddle] += "\nWHERE " + where;
    Sections[seMiddle] += "\nORDER BY ";
}

std::string TRKSQLGenerator::GenerateRecCountSQL(bool asRun) {
    const TQVCommand& command = RecordSet.GetCommand();
    // The text as run can differ from what the user set; asRun chooses between the two.
    const std::string& query = asRun ? command.GetSQL() : command.GetUserSQL();
    if (query.empty()) throw EError("No SQL statement provided");
    return "SELECT COUNT(*) FROM (\n" + query + "\n)";  // it may end with a comment
}

std::string TRKSQLGenerator::GenerateEmptyResultSQL() {
    const std::string& query = RecordSet.GetCommand().GetUserSQL();
    // The condition is never true, so the query delivers its columns but no rows.
    return AddWhere(*RecordSet.GetCommand().CreateParser(query), "1=0", false, {});
}

std::string TRKSQLGenerator::GenerateTableSQL(const std::string& tableName, std::string_view orderFields) {
    std::string sql = "SELECT * FROM " + NormalizeName(tableName) + "\n";
    // A list of blanks is trimmed to nothing and adds no ORDER BY. Unlike the table name, the
    // fields go in as written.
    if (orderFields = Trim(orderFields); !orderFields.empty()) sql += Format("ORDER BY %s\n", orderFields);
    return sql;
}

// Conditions and values

void TRKSQLGenerator::GenerateConditions(const TFields& keyFields, const TFields& dataFields) {
    TFields fields = keyFields;
    // Without keys the identity field has to do, and without that all data fields except blobs.
    // The last choice may match several equal rows.
    if (fields.empty()) {
        if (TQVFieldDesc* identity = RecordSet.IdentityField()) fields = {identity};
        else
            std::copy_if(dataFields.begin(), dataFields.end(), std::back_inserter(fields),
                         [](const TQVFieldDesc* field) { return !field->IsBlob; });
    }
    if (fields.empty()) throw EError("Key fields not found");
    // A row whose change waits in the cache still has its old key in the database.
    const bool old = type_ != stRefresh || (RecordSet.CachedUpdates() && !Applying);
    std::string& text = Sections[seCondition];
    for (TQVFieldDesc* field : fields) {
        if (!text.empty()) text += " AND ";
        text += GetFieldName(*field, readsQuery_);
        // In SQL "= NULL" is never true, so an old row with ID 5 and no NAME gives "ID = :Old_ID
        // AND NAME IS NULL". The text therefore depends on the record's values and fits another
        // record only if the same fields are NULL.
        if (IsNullField(*field, old)) {
            text += " IS NULL";
        } else {
            text += " = ";
            AddParam(seCondition, *field, pdInput, old);
        }
    }
}

bool TRKSQLGenerator::IsNullField(const TQVFieldDesc& field, bool old) {
    uint8_t* record = old ? OldRecord : NewRecord;
    // Without a record nothing is known to be NULL, so the condition gets a parameter.
    if (!record) return false;
    bool hasAttributes = false;
    for (const auto& each : RecordSet.FieldDescs()) {
        if (each->ParentField != &field) continue;
        if (!IsNullField(static_cast<TQVFieldDesc&>(*each), old)) return false;
        hasAttributes = true;
    }
    // A field with attributes is NULL when all of them are, at any depth; its own NULL flag isn't
    // asked.
    return hasAttributes || RecordSet.GetNull(field, record);
}

bool TRKSQLGenerator::FieldModified(const TQVFieldDesc& field) {
    // With one record missing there is nothing to compare, and the field counts as modified.
    if (!OldRecord || !NewRecord) return true;
    bool hasAttributes = false;
    for (const auto& each : RecordSet.FieldDescs()) {
        if (each->ParentField != &field) continue;
        if (FieldModified(static_cast<TQVFieldDesc&>(*each))) return true;
        hasAttributes = true;
    }
    if (hasAttributes) return false;
    const bool isNull = RecordSet.GetNull(field, NewRecord);
    // Two NULLs are equal, and a change to or from NULL is a modification. Below this line both
    // values exist.
    if (isNull || RecordSet.GetNull(field, OldRecord)) return isNull != RecordSet.GetNull(field, OldRecord);
    // A date that can't be read is another one than that which it counts as in comparisons.
    if (IsDateTimeType(field.DataType) && !field.HasParent())
        return std::memcmp(field.Value(OldRecord), field.Value(NewRecord), size_t(field.Size)) != 0;
    if (!field.IsBlob) return CompareFields(RecordSet, OldRecord, NewRecord, field, coOrdinalCompare) != 0;
    TBlob& blob = RecordSet.GetBlob(field, NewRecord);
    // Blob contents aren't compared. Two different objects count as a change, even with equal
    // contents; if both records share one object, its rollback data shows whether it was altered.
    return &blob != &RecordSet.GetBlob(field, OldRecord) || blob.HasRollback();
}

// Names

std::string TRKSQLGenerator::GetFieldName(const TQVFieldDesc& field, bool withTable) const {
    std::string name = QuoteNames() ? SQLInfo().Quote(field.ActualName) : SQLInfo().QuoteIfNeed(field.ActualName);
    const auto& tables = RecordSet.TablesInfo();
    // A prefix is needed when several tables may have the same column, and possible only if the
    // field's table is known. Table emp with the alias e gives "e.id": once a table has an alias,
    // SQL expects that in place of its name.
    if (!withTable || tables.size() == 1 || field.TableIndex < 0) return name;
    const TQVTableInfo& table = tables[size_t(field.TableIndex)];
    return NormalizeName(table.TableAlias.empty() ? table.TableName : table.TableAlias) + "." + name;
}

std::string& TRKSQLGenerator::AddItem(TSection section, std::string_view text) {
    std::string& list = Sections[section];
    if (!list.empty()) list += ", ";
    return list += text;
}

// One that needs no quotes, and that neither another value nor the user's query has.
std::string TRKSQLGenerator::ParamName(const TQVFieldDesc& field, bool old) const {
    const std::string number = std::to_string(field.FieldNo);
    // With index 2, old value and field NAME, number 4, the name is "P_2_Old_NAME". If NAME needs
    // quotes or the result is too long, it becomes "P_2_Old_4", and if that is taken, "P_1_Old_4",
    // "P_2_Old_4" and so on are tried.
    const std::string prefix = (index_ < 0 ? "" : "P_" + std::to_string(index_) + "_") + (old ? "Old_" : "");
    std::string name = prefix + field.Name;
    if (QuoteNames() || SQLInfo().QuotesNeeded(field.Name) || name.size() > MaxParamNameLength())
        name = prefix + number;
    auto isTaken = [&] {
        // The generated condition joins the user's text here, so an equal name would bind both
        // places to one value.
        if (readsQuery_ && RecordSet.GetCommand().Params().FindParam(name)) return true;
        return std::any_of(params_.begin(), params_.end(), [&](const TGeneratedParam& param) {
            // The same field with the same kind of value may share its name; AddParam then makes a
            // single parameter of both places.
            return SameName(param.Name, name) && (param.Field != &field || param.Old != old);
        });
    };
    for (int i = 1; isTaken(); ++i) name = Format("P_%d_%s%s", i, old ? "Old_" : "", number);
    return name;
}

void TRKSQLGenerator::AddParam(TSection section, TQVFieldDesc& field, TParamDirection direction, bool old) {
    const std::string name = ParamName(field, old);
    std::string& text = Sections[section];
    // Positions count from 1, and the end is one behind the marker. After ":A, " the text has 4
    // characters, so ":B" starts at 5 and ends at 7.
    const int32_t start = int32_t(text.size()) + 1;
    text += UsePositionalMarkers() ? "?" : ":" + name;
    // A name that stands in the text twice is one parameter.
    auto known = std::find_if(params_.begin(), params_.end(), [&](const auto& each) { return each.Name == name; });
    // A named parameter that is used again keeps its first position, and its direction can only
    // widen to input and output. Each "?" is a parameter of its own, since it is bound by its
    // place.
    if (known != params_.end() && !UsePositionalMarkers()) {
        if (direction == pdInputOutput) known->Direction = direction;
        return;
    }
    params_.push_back({&field, old, name, direction, start, int32_t(text.size()) + 1});
    // Runs parallel to params_: GenerateSQL uses the same index in both to find the offset to add,
    // so entries must be added to the two together.
    paramSections_.push_back(section);
}

int32_t TRKSQLGenerator::GetAliasIndex(std::string_view alias) {
    int64_t index;
    // "_12" gives 12. "_", "12", "_x" and "_-1" give -1, so ordinary column names aren't taken for
    // generated aliases.
    const bool isAlias = alias.size() > 1 && alias[0] == '_' && TryToInt64(alias.substr(1), index) && index >= 0;
    return isAlias ? int32_t(index) : -1;
}

}  // namespace lumaris
