#include "access/Origins.h"

#include <algorithm>

#include "access/Command.h"
#include "access/Messages.h"
#include "base/SqlParser.h"
#include "base/Text.h"
#include "memdata/RecordFormat.h"

namespace lumaris {

// Options

bool TFieldOrigins::SetOriginsProp(int code, const TVariant& value) {
    switch (code) {
        case PropFullRefresh: fullRefresh_ = value.AsBool(); return true;
        case PropRefreshAllTables: refreshAllTables_ = value.AsBool(); return true;
        case PropKeyFields:
            keyFields_ = value.AsText();
            origins_.KeyFields.reset();
            return true;
        case PropUpdatingTable: updatingTable_ = value.AsText(); break;
        case PropRequestFieldsInfo: requestFieldsInfo_ = value.AsBool(); break;
        case PropRequestDefaultValues: requestDefaultValues_ = value.AsBool(); break;
        case PropFieldOrigins: fieldOrigins_ = value.AsInt32(); break;
        default: return false;
    }
    ForgetOrigins();
    return true;
}

std::optional<TVariant> TFieldOrigins::GetOriginsProp(int code) const {
    switch (code) {
        case PropFullRefresh: return fullRefresh_;
        case PropRefreshAllTables: return refreshAllTables_;
        case PropKeyFields: return keyFields_;
        case PropRequestFieldsInfo: return requestFieldsInfo_;
        case PropRequestDefaultValues: return requestDefaultValues_;
        case PropFieldOrigins: return fieldOrigins_;
        default: return std::nullopt;
    }
}

// Reading them

void TFieldOrigins::FillExtFieldsInfo() {
    if (origins_.Filled) return;
    origins_ = {};
    origins_.Filled = true;  // those who are asked below may ask for the tables
    try {
        const TSQLInfo& info = command_.GetSQLInfo();
        origins_.Tables = ParseTablesInfo(info, *command_.CreateParser(command_.GetSQL()));
        ResolveUpdatingTable(info);
        if (!origins_.Tables.empty() && !record_.FieldDescs().empty()) RequestFieldsInfo(info);
    } catch (...) {
        origins_ = {};
        throw;
    }
}

void TFieldOrigins::ResolveUpdatingTable(const TSQLInfo& info) {
    const std::string name = info.NormalizeName(updatingTable_);
    std::vector<TQVTableInfo>& tables = origins_.Tables;
    if (tables.empty()) {
        if (name.empty()) return;
        tables.push_back({name, {}});
        origins_.UpdatingTableAdded = true;
    }
    auto find = [&](std::string TQVTableInfo::*text) {
        return std::find_if(tables.begin(), tables.end(),
                            [&](const TQVTableInfo& table) { return info.IsSameName(table.*text, name); });
    };
    auto found = name.empty() ? tables.begin() : find(&TQVTableInfo::TableName);
    if (found == tables.end()) found = find(&TQVTableInfo::TableAlias);
    if (found == tables.end()) throw EError(Format("Wrong UpdatingTable value - table %s is unknown", name));
    origins_.UpdatingTable = int32_t(found - tables.begin());
}

void TFieldOrigins::RequestFieldsInfo(const TSQLInfo& info) {
    std::vector<TSQLObjectInfo> tables;
    for (const TQVTableInfo& table : origins_.Tables) {
        TSQLObjectInfo& parts = tables.emplace_back(info.SplitObjectName(table.TableName));
        for (std::string* part : {&parts.Name, &parts.Schema, &parts.Catalog, &parts.DBLink})
            *part = info.NormalizeName(*part, false, true);
    }
    auto findTable = [&](const std::string& name) {
        for (size_t i = 0; i < tables.size(); ++i) {
            const TQVTableInfo& table = origins_.Tables[i];
            const std::string& shown = table.TableAlias.empty() ? table.TableName : table.TableAlias;
            if (info.IsSameName(info.NormalizeName(shown, false, true), name)) return int32_t(i);
        }
        for (size_t i = 0; i < tables.size(); ++i)
            if (origins_.Tables[i].TableAlias.empty() && info.IsSameName(tables[i].Name, name)) return int32_t(i);
        return -1;
    };

    std::unique_ptr<TSQLParser> parser = command_.CreateParser(command_.GetSQL());
    std::vector<TQVColumnInfo> columns = ParseColumnsInfo(info, *parser);
    if (columns.empty()) columns.emplace_back().Name = "*";  // a cursor that a block opened
    bool isUnclear = origins_.UpdatingTableAdded;
    const TQVColumnInfo* star = nullptr;
    for (TQVColumnInfo& column : columns) {
        if (!column.Table.empty() && !origins_.UpdatingTableAdded) column.TableIndex = findTable(column.Table);
        if (column.Name == "*") {
            isUnclear |= column.Table.empty() || (star && star->TableIndex != column.TableIndex);
            if (!star) star = &column;
            continue;
        }
        // The server names an expression by its text.
        if (column.Alias.empty()) column.Alias = column.Name.empty() ? AsciiUpper(column.Expr) : column.Name;
        if (column.Name.empty() || !column.Table.empty()) continue;
        if (parser->IsQuasiColumn(column.Name)) column.TableIndex = 0;
        else isUnclear = true;
    }

    const bool asksOrigins = isUnclear && (requestFieldsInfo_ || fieldOrigins_ != 0);
    const bool asked = (asksOrigins || requestDefaultValues_) && QueryFieldsInfo(tables, columns);
    FillFieldsInfo(columns, asked && asksOrigins);
}

// Fields and columns follow each other in the same order. Between them stand columns that
// the server joined into one, and "*" for any number of fields.
void TFieldOrigins::FillFieldsInfo(std::vector<TQVColumnInfo>& columns, bool serverAsked) {
    const TSQLInfo& info = command_.GetSQLInfo();
    TFields fields;
    for (const auto& field : record_.FieldDescs())
        if (!field->HasParent() && field->FieldDescKind == fdkData)
            fields.push_back(static_cast<TQVFieldDesc*>(field.get()));

    auto isStar = [](const TQVColumnInfo& column) { return column.Name == "*"; };
    const size_t firstStar = size_t(std::find_if(columns.begin(), columns.end(), isStar) - columns.begin());
    const size_t behindStars = size_t(columns.rend() - std::find_if(columns.rbegin(), columns.rend(), isStar));
    const bool hasStar = firstStar < columns.size();
    const size_t trailing = hasStar ? columns.size() - behindStars : 0;
    int32_t starTable = -1;
    if (hasStar) {
        starTable = columns[firstStar].TableIndex;
        if (serverAsked && firstStar + 1 != behindStars) starTable = -1;
        else if (!serverAsked && columns[firstStar].Table.empty()) starTable = 0;
    }

    size_t next = 0;
    for (size_t i = 0; i < fields.size(); ++i) {
        TQVFieldDesc& field = *fields[i];
        if (field.QueryName.empty()) field.QueryName = field.ActualName;
        field.ActualName = field.QueryName;
        field.TableIndex = -1;
        field.Expression.clear();
        field.DefaultValue.clear();
        if (hasStar && i >= firstStar && i + trailing < fields.size()) {
            field.TableIndex = starTable;
            next = behindStars;
            continue;
        }
        auto column = std::find_if(columns.begin() + int64_t(next), columns.end(), [&](const TQVColumnInfo& each) {
            return info.IsSameName(each.Alias, field.QueryName);
        });
        if (column == columns.end()) continue;
        next = size_t(column - columns.begin()) + 1;
        field.Expression = column->Expr;
        if (column->Name.empty()) continue;
        field.TableIndex = column->TableIndex;
        if (field.TableIndex < 0 && !serverAsked && column->Table.empty()) field.TableIndex = 0;
        if (field.TableIndex < 0) continue;
        field.ActualName = column->Name;
        field.DefaultValue = column->DefaultValue;
    }
}

// What callers ask

const std::vector<TQVTableInfo>& TFieldOrigins::TablesInfo() {
    FillExtFieldsInfo();
    return origins_.Tables;
}

int32_t TFieldOrigins::UpdatingTableIndex() { return TablesInfo().empty() ? -1 : origins_.UpdatingTable; }

const TQVTableInfo* TFieldOrigins::GetUpdatingTableInfo() {
    const int32_t index = UpdatingTableIndex();
    return index < 0 ? nullptr : &origins_.Tables[size_t(index)];
}

TQVFieldDesc* TFieldOrigins::IdentityField() {
    const int32_t table = UpdatingTableIndex();
    for (const auto& each : record_.FieldDescs()) {
        auto field = static_cast<TQVFieldDesc*>(each.get());
        if (table >= 0 && field->TableIndex == table && IsIdentity(*field)) return field;
    }
    return nullptr;
}

TQVFieldDesc* TFieldOrigins::SequenceKeyField() {
    const std::string_view first = Trim(std::string_view(keyFields_).substr(0, keyFields_.find(';')));
    return static_cast<TQVFieldDesc*>(record_.FindField(command_.GetSQLInfo().NormalizeName(first, false, true)));
}

TFieldOrigins::TFields TFieldOrigins::ParseFieldList(std::string_view names) const {
    TFields fields;
    while (!names.empty()) {
        const size_t end = std::min(names.find(';'), names.size());
        const std::string name = command_.GetSQLInfo().NormalizeName(Trim(names.substr(0, end)), false, true);
        if (!name.empty()) fields.push_back(&static_cast<TQVFieldDesc&>(record_.FieldDescs().FieldByName(name)));
        names.remove_prefix(std::min(end + 1, names.size()));
    }
    return fields;
}

// All columns of the key or none: a part of a key means several rows.
TFieldOrigins::TFields TFieldOrigins::GetKeyFieldsFromServer() {
    const TQVTableInfo* table = GetUpdatingTableInfo();
    if (!table || !OnGetDBKeyList) return {};
    const std::string names = OnGetDBKeyList(table->TableName, "");
    TFields fields;
    for (size_t start = 0; start < names.size();) {
        const size_t end = std::min(names.find(';', start), names.size());
        const std::string_view name = Trim(std::string_view(names).substr(start, end - start));
        start = end + 1;
        if (name.empty()) continue;
        auto found = std::find_if(record_.FieldDescs().begin(), record_.FieldDescs().end(), [&](const auto& field) {
            return static_cast<const TQVFieldDesc&>(*field).TableIndex == origins_.UpdatingTable &&
                   command_.GetSQLInfo().IsSameName(field->ActualName, name);
        });
        if (found == record_.FieldDescs().end()) return {};
        fields.push_back(static_cast<TQVFieldDesc*>(found->get()));
    }
    return fields;
}

TFieldOrigins::TFields TFieldOrigins::GetKeyFieldDescs() {
    FillExtFieldsInfo();
    if (!origins_.KeyFields) {
        TQVFieldDesc* identity = keyFields_.empty() ? IdentityField() : nullptr;
        origins_.KeyFields = !keyFields_.empty() ? ParseFieldList(keyFields_)
                             : identity          ? TFields{identity}
                                                 : GetKeyFieldsFromServer();
    }
    return *origins_.KeyFields;
}

TFieldOrigins::TFields TFieldOrigins::GetDataFieldDescs(bool allFields, bool withReadOnly) {
    const int32_t table = UpdatingTableIndex();
    const TQVFieldDesc* identity = IdentityField();
    const std::unique_ptr<TSQLParser> parser = command_.CreateParser({});
    TFields fields;
    for (const auto& each : record_.FieldDescs()) {
        auto field = static_cast<TQVFieldDesc*>(each.get());
        if (field->HasParent() || field->FieldDescKind != fdkData) continue;  // objects are written whole
        if (!allFields && (table < 0 || field->TableIndex != table)) continue;
        const bool isReadOnly = field == identity || field->ReadOnly || parser->IsQuasiColumn(field->ActualName);
        if (withReadOnly || !isReadOnly) fields.push_back(field);
    }
    return fields;
}

}  // namespace lumaris
