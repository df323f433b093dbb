/*
 * Writes the INSERT, UPDATE, lock, table and count statements in Oracle's dialect, mostly by
 * adding to the sections that the base generator fills. The two field hooks put EMPTY_BLOB() or
 * EMPTY_CLOB() where a LOB value would stand, and the INSERT and UPDATE methods then ask for the
 * locators with a RETURNING clause. For a key from a sequence, GenerateInsertSQL sets two members
 * that the hooks and IsNullField read while the base class runs, and clears them on the way out.
 */
#include "oracle/SQLGenerator.h"

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oravalues/OraParser.h"

namespace lumaris {

namespace {

const char* EmptyLob(const TQVFieldDesc& field) {
    return field.DataType == fdtOraBlob ? "EMPTY_BLOB()" : "EMPTY_CLOB()";
}

}  // namespace

bool TCustomOraSQLGenerator::IsLocator(const TQVFieldDesc& field) const {
    return !Command().TemporaryLobs && IsLobType(field.DataType);
}

// The identity field is taken with its old value whatever the caller asks, since it has to find
// the row as it was read.
void TCustomOraSQLGenerator::AddParam(TSection section, TQVFieldDesc& field, TParamDirection direction, bool old) {
    // What is written into a returned locator is input.
    TRKSQLGenerator::AddParam(section, field, IsLobType(field.DataType) ? pdInput : direction,
                              old || &field == RecordSet.IdentityField());
}

void TCustomOraSQLGenerator::AddFieldToInsertSQL(TQVFieldDesc& field) {
    const bool fromSequence = returnsSequence_ && &field == sequenceField_;
    if (!fromSequence && !IsLocator(field)) return TRKSQLGenerator::AddFieldToInsertSQL(field);
    AddItem(seFieldList, GetFieldName(field));
    AddItem(seValueList, fromSequence ? NormalizeName(SequenceName) + ".NEXTVAL" : EmptyLob(field));
}

void TCustomOraSQLGenerator::AddFieldToUpdateSQL(TQVFieldDesc& field) {
    if (!IsLocator(field)) return TRKSQLGenerator::AddFieldToUpdateSQL(field);
    // With ModifiedFieldsOnly a LOB that became NULL is written as NULL; without it the column
    // gets an empty LOB even then.
    const bool isNull = ModifiedFieldsOnly && IsNullField(field, false);
    AddItem(seFieldList, GetFieldName(field) + "=" + (isNull ? "NULL" : EmptyLob(field)));
}

void TCustomOraSQLGenerator::AddReturning(const TFields& fields) {
    if (fields.empty()) return;
    std::string names;
    for (const TQVFieldDesc* field : fields) names += (names.empty() ? "" : ", ") + GetFieldName(*field);
    Sections[seTail] += "\r\nRETURNING\r\n  " + names + "\r\nINTO\r\n  ";
    // RETURNING pairs columns and variables by position, so the fields must come in the same order
    // as the names above.
    for (TQVFieldDesc* field : fields) {
        if (field != fields.front()) Sections[seTail] += ", ";
        AddParam(seTail, *field, pdInputOutput, false);
    }
}

void TCustomOraSQLGenerator::GenerateInsertSQL(const TFields& keyFields, const TFields& dataFields) {
    TQVFieldDesc* key = SequenceMode == smPost ? RecordSet.SequenceKeyField() : nullptr;
    // IsNullField is asked before sequenceField_ is set: from then on it reports the key as not
    // NULL, although the record has no value for it yet.
    if (key && NewRecord && IsNullField(*key, false)) {
        sequenceField_ = key;
        // If true, the INSERT itself takes NEXTVAL and returns it; else the statement becomes a
        // PL/SQL block that selects the number first.
        returnsSequence_ = !Command().CurrentSvcCtx()->Environment->OldStyle &&
                           Command().Connection()->GetServerVersionNumber() >= 8000;
    }
    // A destructor does this, so that an exception can't leave the key marked for the next
    // statement.
    struct TReset {
        TCustomOraSQLGenerator& Generator;
        ~TReset() {
            Generator.sequenceField_ = nullptr;
            Generator.returnsSequence_ = false;
        }
    } reset{*this};

    const bool isBlock = sequenceField_ && !returnsSequence_;
    if (isBlock) {
        Sections[seHeader] = "begin\r\n  SELECT " + NormalizeName(SequenceName) + ".NEXTVAL INTO ";
        AddParam(seHeader, *key, pdInputOutput, false);
        Sections[seHeader] += " FROM SYS.Dual;\r\n\r\n  ";
    }
    TRKSQLGenerator::GenerateInsertSQL(keyFields, dataFields);

    TFields returned;
    for (TQVFieldDesc* field : dataFields) {
        const bool isLocator = IsLocator(*field) && !(ModifiedFieldsOnly && IsNullField(*field, false));
        if (isLocator || (ReturnValues && !field->IsBlob) || (returnsSequence_ && field == sequenceField_))
            returned.push_back(field);
    }
    AddReturning(returned);
    // RETURNING is part of the INSERT, so the block can only be closed behind it.
    if (isBlock) Sections[seTail] += ";\r\nend;";
}

void TCustomOraSQLGenerator::GenerateUpdateSQL(const TFields& keyFields, const TFields& dataFields) {
    TRKSQLGenerator::GenerateUpdateSQL(keyFields, dataFields);
    if (Sections[seFieldList].empty()) return;
    TFields returned;
    for (TQVFieldDesc* field : dataFields)
        if (field->IsBlob ? IsLocator(*field) && (!ModifiedFieldsOnly || FieldModified(*field)) : ReturnValues)
            returned.push_back(field);
    AddReturning(returned);
}

void TCustomOraSQLGenerator::GenerateLockSQL(const TFields& keyFields, const TFields& dataFields) {
    GenerateSelectList(keyFields.empty() ? dataFields : keyFields);
    Sections[seMiddle] = " FROM " + TableName() + "\r\nWHERE\r\n  ";
    GenerateConditions(keyFields, dataFields);
    // With NOWAIT the server raises an error at once when another session holds the row, instead
    // of waiting for it.
    Sections[seTail] = "\r\nFOR UPDATE NOWAIT";
}

std::string TCustomOraSQLGenerator::GenerateTableSQL(const std::string& tableName, std::string_view orderFields) {
    const std::string table = NormalizeName(tableName);
    const bool withoutRowId = RecordSet.GetProp(TQVRecordSet::PropFullRefresh).AsBool();
    std::string keys = RecordSet.GetProp(TQVRecordSet::PropKeyFields).AsText();
    if (keys.empty() && !withoutRowId && RecordSet.OnGetDBKeyList) {
        keys = RecordSet.OnGetDBKeyList(table, "");
        // Kept in the property, so that the next call finds the key there and doesn't ask the
        // handler again.
        if (!keys.empty()) RecordSet.SetProp(TQVRecordSet::PropKeyFields, keys);
    }
    const bool hasKey = !keys.empty() && !SameText(keys, "ROWID");
    // Oracle takes no bare * next to another column, hence the alias T. A key that is just "ROWID"
    // counts as none, so the ROWID is selected for it.
    std::string sql = withoutRowId || hasKey ? "SELECT T.*\r\nFROM " : "SELECT T.RowId, T.*\r\nFROM ";
    sql += table + " T\r\n";
    std::string order(Trim(orderFields));
    std::replace(order.begin(), order.end(), ';', ',');
    return order.empty() ? sql : sql + "ORDER BY " + order + "\r\n";
}

std::string TCustomOraSQLGenerator::GenerateRecCountSQL(bool asRun) {
    const std::string& query = asRun ? Command().GetSQL() : Command().GetUserSQL();
    if (query.empty()) throw EError("No SQL statement provided");
    TOraParser parser(query);
    std::string text = SetOrderBy(parser, {});
    TOraParser cutter(text);
    cutter.OmitComment = true;
    while (const int code = cutter.ToAnyLexem({kwFor, scSemicolon})) {
        // Taken before GetNextCode reads further. A FOR without UPDATE stays in the text, as in
        // FOR ORDINALITY; from FOR UPDATE or a semicolon on, everything is cut off.
        int64_t start = cutter.GetPrevPos();
        if (code == kwFor && cutter.GetNextCode() != kwUpdate) continue;
        text.resize(size_t(start));
        break;
    }
    // On lines of its own: the query may end with a comment.
    return "SELECT Count(*) FROM (\n" + text + "\n)";
}

}  // namespace lumaris
