// The columns of the tables of a query, from the data dictionary.
#include <algorithm>
#include <map>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/RecordSet.h"

namespace lumaris {

namespace {

struct TTableColumns {
    std::string Name, Owner, Link;
    bool IsOwnerExact = false;                           // a synonym gave it
    bool IsSought = false;                               // wanted, and not found so far
    std::vector<std::vector<std::string>> Columns = {};  // name, perhaps default value
};

using TRows = std::vector<std::vector<std::string>>;

class TDictionary {
public:
    explicit TDictionary(TOCIConnection& connection) : connection_(connection) {}

    std::vector<TTableColumns> Tables;

    void Load(bool withDefaults) {
        constexpr int maxSynonyms = 8;  // in a row; they may form a circle
        ResolveDbLinkOwners();
        RequestTableColumns(withDefaults);
        for (int i = 0; i < maxSynonyms && std::any_of(Tables.begin(), Tables.end(), IsSought); ++i) {
            ResolveSynonyms();
            ResolveDbLinkOwners();
            RequestTableColumns(withDefaults);
        }
    }

private:
    static bool IsSought(const TTableColumns& table) { return table.IsSought; }
    static std::string Literal(std::string_view text) { return TSQLInfo::QuoteLiteral(text); }

    TRows Ask(const std::string& sql) {
        TOCIRecordSet rows;
        rows.SetConnection(&connection_);
        rows.SetSQL(sql);
        rows.SetProp(TQVRecordSet::PropFetchRows, 500);
        rows.Open();
        TRows result;
        for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
            auto& row = result.emplace_back();
            for (const auto& field : rows.FieldDescs()) {
                const TVariant value = rows.GetFieldAsVariant(*field, rows.CurrentRecord());
                row.push_back(value.IsNull() ? std::string() : value.AsText());
            }
        }
        return result;
    }

    // One query for the sought tables behind each link; `condition` tells one of them.
    template <typename TCondition, typename TUse>
    void AskEachLink(const std::string& select, const std::string& view, const std::string& order, TCondition condition,
                     TUse use) {
        std::map<std::string, std::vector<TTableColumns*>> batches;
        for (TTableColumns& table : Tables)
            if (table.IsSought) batches[table.Link].push_back(&table);
        for (const auto& [link, tables] : batches) {
            std::string sql = "SELECT " + select + " FROM sys." + view;
            if (!link.empty()) sql += "@" + TOCISQLInfo::Instance().NormalizeName(link);
            const char* separator = " WHERE ";
            for (const TTableColumns* table : tables) {
                sql += separator + ("(" + condition(*table) + ")");
                separator = " OR ";
            }
            use(sql + " ORDER BY " + order, tables);
        }
    }

    void RequestTableColumns(bool withDefaults) {
        AskEachLink(
            withDefaults ? "owner, table_name, column_name, data_default" : "owner, table_name, column_name",
            "all_tab_columns", "owner, table_name, column_id",
            [](const TTableColumns& table) {
                return "table_name = " + Literal(table.Name) + " AND owner = " + Literal(table.Owner);
            },
            [&](const std::string& sql, const std::vector<TTableColumns*>& tables) {
                TRows rows;
                try {
                    rows = Ask(sql);
                } catch (const EOraError&) {}  // no link, no rights: the fields have no origin then
                for (TTableColumns* table : tables) {
                    for (const auto& row : rows)
                        if (row[0] == table->Owner && row[1] == table->Name)
                            table->Columns.emplace_back(row.begin() + 2, row.end());
                    table->IsSought = table->Columns.empty();
                }
            });
    }

    void ResolveSynonyms() {
        AskEachLink(
            "synonym_name, table_owner, table_name, db_link, owner", "all_synonyms", "DECODE(owner, 'PUBLIC', 2, 1)",
            [](const TTableColumns& table) {
                return "synonym_name = " + Literal(table.Name) + " AND owner IN (" + Literal(table.Owner) +
                       (table.IsOwnerExact ? ")" : ", 'PUBLIC')");
            },
            [&](const std::string& sql, const std::vector<TTableColumns*>& tables) {
                const TRows rows = Ask(sql);
                for (TTableColumns* table : tables) {
                    auto row = std::find_if(rows.begin(), rows.end(), [&](const auto& each) {
                        return each[0] == table->Name &&
                               (each[4] == table->Owner || (!table->IsOwnerExact && each[4] == "PUBLIC"));
                    });
                    // A link of another database can't be followed from here.
                    table->IsSought = row != rows.end() && (table->Link.empty() || (*row)[3].empty());
                    if (!table->IsSought) continue;
                    table->Owner = (*row)[1];
                    table->Name = (*row)[2];
                    if (table->Link.empty()) table->Link = (*row)[3];
                    table->IsOwnerExact = true;
                }
            });
    }

    // Without an owner, a table behind a link belongs to the user that the link logs on.
    void ResolveDbLinkOwners() {
        auto lacksOwner = [](const TTableColumns& table) { return table.IsSought && table.Owner.empty(); };
        std::string links;
        for (const TTableColumns& table : Tables)
            if (lacksOwner(table) && !table.Link.empty()) links += (links.empty() ? "" : ", ") + Literal(table.Link);
        TRows rows;
        if (!links.empty())
            rows = Ask("SELECT username, db_link FROM sys.all_db_links WHERE owner IN (" +
                       Literal(connection_.GetCachedSchema()) + ", 'PUBLIC') AND db_link IN (" + links +
                       ") ORDER BY DECODE(owner, 'PUBLIC', 2, 1)");
        for (TTableColumns& table : Tables) {
            if (!lacksOwner(table)) continue;
            if (table.Link.empty()) {
                table.Owner = connection_.GetCachedSchema();
                continue;
            }
            auto row =
                std::find_if(rows.begin(), rows.end(), [&](const auto& each) { return SameText(each[1], table.Link); });
            if (row != rows.end()) table.Owner = (*row)[0];
            if (table.Owner.empty() || table.Owner == "CURRENT_USER") table.Owner = connection_.GetCachedSessionUser();
        }
    }

    TOCIConnection& connection_;
};

}  // namespace

bool TOCIRecordSet::IsIdentity(const TQVFieldDesc& field) const { return SameText(field.ActualName, "ROWID"); }

bool TOCIRecordSet::QueryFieldsInfo(std::vector<TSQLObjectInfo>& tables, std::vector<TQVColumnInfo>& columns) {
    const bool withDefaults = GetProp(PropRequestDefaultValues).AsBool();
    const bool allTables = GetProp(PropRequestFieldsInfo).AsBool() || GetProp(PropFieldOrigins).AsInt32() != 0;
    const int32_t updatingTable = UpdatingTableIndex();

    TDictionary dictionary(*Command().Connection());
    for (size_t i = 0; i < tables.size(); ++i)
        dictionary.Tables.push_back({.Name = tables[i].Name,
                                     .Owner = tables[i].Schema,
                                     .Link = tables[i].DBLink,
                                     .IsSought = allTables || int32_t(i) == updatingTable});
    dictionary.Load(withDefaults);

    // "*" is known when every table behind it is.
    const bool allKnown = std::none_of(dictionary.Tables.begin(), dictionary.Tables.end(),
                                       [](const TTableColumns& table) { return table.Columns.empty(); });
    std::vector<TQVColumnInfo> result;
    for (TQVColumnInfo& column : columns) {
        const bool isStar = column.Name == "*";
        const bool isNamed = isStar ? column.TableIndex >= 0 || allKnown : !column.Name.empty();
        const size_t before = result.size();
        for (size_t i = 0; i < tables.size() && isNamed; ++i) {
            if (column.TableIndex >= 0 ? column.TableIndex != int32_t(i) : !column.Table.empty()) continue;
            for (const auto& found : dictionary.Tables[i].Columns) {
                if (!isStar && found[0] != column.Name) continue;
                TQVColumnInfo& known = result.emplace_back(column);
                known.Name = found[0];
                if (isStar) known.Alias = known.Name;
                known.TableIndex = int32_t(i);
                if (withDefaults && int32_t(i) == updatingTable) known.DefaultValue = found[1];
            }
            if (!isStar && result.size() > before) break;
        }
        if (result.size() == before) result.push_back(std::move(column));
    }
    columns = std::move(result);
    return true;
}

}  // namespace lumaris
