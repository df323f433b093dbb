// Statements that write the changes of a record set and read its rows anew.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "access/RecordSet.h"

namespace lumaris {

enum TStatementType : uint8_t {
    stInsert = 1,
    stUpdate,
    stDelete,
    stLock,     // only where the server's generator knows how
    stRefresh,  // the current row, by its key
    stRefreshQuick = 7,
    stRefreshCheckDeleted,  // the keys of all rows, in order
    stRecCount = 10
};

// A parameter of a generated statement.
struct TGeneratedParam {
    TQVFieldDesc* Field;
    bool Old;  // takes the field's value from OldRecord
    std::string Name;
    TParamDirection Direction;
    int32_t StartPosition;  // of its marker in the text, from 1
    int32_t EndPosition;    // behind the marker
};

// Used as: set the records, GenerateSQL, give the text to a command, and fill its
// parameters as Params tells. The record set must be open, its query as it was written.
class TRKSQLGenerator {
public:
    explicit TRKSQLGenerator(TQVRecordSet& recordSet) : RecordSet(recordSet) {}
    virtual ~TRKSQLGenerator() = default;

    // The row before and after its change. Without them no value counts as NULL, and every
    // field as modified.
    uint8_t* OldRecord = nullptr;
    uint8_t* NewRecord = nullptr;
    bool Applying = false;  // cached updates are being applied

    // An empty text: there is no table to update, or no field was modified. An `index` from
    // 0 on becomes part of the parameters' names, for batches.
    std::string GenerateSQL(TStatementType type, bool modifiedFieldsOnly = false, int32_t index = -1);
    const std::vector<TGeneratedParam>& Params() const { return params_; }

    // The number of rows of the query: as it was written, or as the command runs it.
    virtual std::string GenerateRecCountSQL(bool asRun = false);
    virtual std::string GenerateEmptyResultSQL();
    virtual std::string GenerateTableSQL(const std::string& tableName, std::string_view orderFields = {});
    virtual std::string GenerateSelectValues(const std::string& text) { return "SELECT " + text; }
    virtual std::string GenerateEmptyTableSQL(const std::string& tableName) {
        return "DELETE FROM " + NormalizeName(tableName);
    }

    // The columns of stRefresh and stLock are named by the place of their field, from 0.
    virtual std::string GetFieldAlias(int32_t index) const { return "_" + std::to_string(index); }
    static int32_t GetAliasIndex(std::string_view alias);  // -1: no such name

protected:
    using TFields = TQVRecordSet::TFields;
    // A statement is their texts, one after the other.
    enum TSection { seHeader, seFieldList, seMiddle, seValueList, seCondition, seTail, seCount };

    virtual bool UsePositionalMarkers() const { return true; }  // "?", not ":name"
    virtual size_t MaxParamNameLength() const { return std::string::npos; }
    virtual bool IsNullField(const TQVFieldDesc& field, bool old);
    bool FieldModified(const TQVFieldDesc& field);

    // Writes the marker.
    virtual void AddParam(TSection section, TQVFieldDesc& field, TParamDirection direction, bool old);
    virtual void AddFieldToInsertSQL(TQVFieldDesc& field);
    virtual void AddFieldToUpdateSQL(TQVFieldDesc& field);
    virtual void GenerateInsertSQL(const TFields& keyFields, const TFields& dataFields);
    virtual void GenerateUpdateSQL(const TFields& keyFields, const TFields& dataFields);
    virtual void GenerateLockSQL(const TFields&, const TFields&) {}
    void GenerateSelectList(const TFields& fields);
    void GenerateConditions(const TFields& keyFields, const TFields& dataFields);

    const TSQLInfo& SQLInfo() const { return RecordSet.GetCommand().GetSQLInfo(); }
    bool QuoteNames() const { return RecordSet.GetCommand().QuoteNames; }
    std::string NormalizeName(const std::string& name) const { return SQLInfo().NormalizeName(name, QuoteNames()); }
    std::string GetFieldName(const TQVFieldDesc& field, bool withTable = false) const;
    std::string TableName() const { return NormalizeName(table_->TableName); }
    // With a comma in front of all but the first.
    std::string& AddItem(TSection section, std::string_view text = {});

    TQVRecordSet& RecordSet;
    std::array<std::string, seCount> Sections;
    bool ModifiedFieldsOnly = false;

private:
    void GenerateRefreshSQL(const TFields& keyFields, const TFields& dataFields);
    void GenerateRefreshCheckDeletedSQL(const TFields& keyFields);
    void AddConditionToQuery();
    std::string ParamName(const TQVFieldDesc& field, bool old) const;

    const TQVTableInfo* table_ = nullptr;
    TStatementType type_ = stInsert;
    int32_t index_ = -1;
    bool readsQuery_ = false;  // the statement is the user's query with a condition
    std::vector<TGeneratedParam> params_;
    std::vector<TSection> paramSections_;
};

}  // namespace lumaris
