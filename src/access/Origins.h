// Where the fields of a query come from: which table a generated statement changes, and by
// which fields it finds the row.
//
// The text of the query tells most of it: its tables, and the column behind each item of the
// select list. What the text can't tell (whose a column without a table is, what "*" stands
// for) is asked of the server, when an option wants it. Without that, the first table has it.
//
// Nothing is read before somebody asks. The answers then stay until the statement, its fields
// or an option changes.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "access/FieldDesc.h"
#include "access/QueryTables.h"
#include "access/SQLInfo.h"
#include "base/Variant.h"

namespace lumaris {

class TQVCommand;
class TRecordFormat;

// A part of every record set. A driver says what it knows better by IsIdentity and
// QueryFieldsInfo.
class TFieldOrigins {
public:
    using TFields = std::vector<TQVFieldDesc*>;

    // Options of the record set, for generators of statements.
    enum TOriginsProp : int {
        PropKeyFields = 86,             // what tells rows apart, separated by semicolons
        PropUpdatingTable = 87,         // the table that statements change; "": the query's first
        PropFullRefresh = 30,           // a refresh reads the fields of all tables; table queries go without ROWID
        PropRefreshAllTables = 84,      // a refresh reads the fields of all tables
        PropRequestFieldsInfo = 37,     // the server is asked whose the columns are when the text can't tell
        PropFieldOrigins = 39,          // so it is when this isn't 0
        PropRequestDefaultValues = 38,  // and which default values they have
    };

    // The key columns of a table, separated by semicolons; `index` is empty.
    std::function<std::string(const std::string& table, const std::string& index)> OnGetDBKeyList;

    // Reads the origins into the fields, unless they are there. The functions below call it.
    // EError when UpdatingTable is no table of the query.
    void FillExtFieldsInfo();
    const std::vector<TQVTableInfo>& TablesInfo();
    // The table that UpdatingTable names, or the first one; null (-1) when there is none.
    const TQVTableInfo* GetUpdatingTableInfo();
    int32_t UpdatingTableIndex();

    // What tells the rows of the updating table apart: KeyFields, or the identity column,
    // or the key that OnGetDBKeyList knows.
    TFields GetKeyFieldDescs();
    // The fields of the updating table that can be written; with `allFields` of every table,
    // with `withReadOnly` also those that can't be written.
    TFields GetDataFieldDescs(bool allFields = false, bool withReadOnly = false);
    TQVFieldDesc* IdentityField();     // of the updating table, or null
    TQVFieldDesc* SequenceKeyField();  // the first of KeyFields, or null

protected:
    // REQUIRES: both live as long as somebody asks.
    TFieldOrigins(TQVCommand& command, const TRecordFormat& record) : command_(command), record_(record) {}
    virtual ~TFieldOrigins() = default;

    // To be called whenever the statement or its fields change.
    void ForgetOrigins() { origins_ = {}; }

    // For other numbers than the options above: false, no value. PropUpdatingTable can't be read.
    bool SetOriginsProp(int code, const TVariant& value);
    std::optional<TVariant> GetOriginsProp(int code) const;

    // --- The driver's part ---
    // Whether the column alone tells the rows of its table apart.
    virtual bool IsIdentity(const TQVFieldDesc& field) const { return field.AutoIncrement; }
    // Asks the server what the text can't tell: the TableIndex of columns written without
    // their table, the columns behind "*", which take its place, and default values.
    // Called only when the options for that are on. Returns false when there is nobody to ask.
    virtual bool QueryFieldsInfo(std::vector<TSQLObjectInfo>& tables, std::vector<TQVColumnInfo>& columns) {
        (void)tables, (void)columns;
        return false;
    }

private:
    void ResolveUpdatingTable(const TSQLInfo& info);
    void RequestFieldsInfo(const TSQLInfo& info);
    void FillFieldsInfo(std::vector<TQVColumnInfo>& columns, bool serverAsked);
    TFields ParseFieldList(std::string_view names) const;
    TFields GetKeyFieldsFromServer();

    TQVCommand& command_;
    const TRecordFormat& record_;

    bool fullRefresh_ = false;
    bool refreshAllTables_ = false;
    bool requestFieldsInfo_ = false;
    bool requestDefaultValues_ = false;
    int32_t fieldOrigins_ = 0;
    std::string keyFields_;
    std::string updatingTable_;

    struct TOrigins {
        bool Filled = false;
        std::vector<TQVTableInfo> Tables;
        int32_t UpdatingTable = -1;
        bool UpdatingTableAdded = false;  // the query itself names no table
        std::optional<TFields> KeyFields;
    };
    TOrigins origins_;
};

}  // namespace lumaris
