// Generated statements as Oracle wants them.
#pragma once

#include "access/SQLGenerator.h"
#include "oracle/RecordSet.h"

namespace lumaris {

// LOBs are written empty, and their locators returned to be filled, unless the command sends
// them ahead of the statement (its TemporaryLobs).
class TCustomOraSQLGenerator : public TRKSQLGenerator {
public:
    explicit TCustomOraSQLGenerator(TOCIRecordSet& recordSet) : TRKSQLGenerator(recordSet) {}

    // Whether the sequence gives a new row the first key field, where that is NULL.
    enum TSequenceMode : uint8_t { smInsert, smPost };
    TSequenceMode SequenceMode = smInsert;
    std::string SequenceName;
    bool ReturnValues = false;  // also what the server made of the values written

    // Without ORDER BY and FOR UPDATE.
    std::string GenerateRecCountSQL(bool asRun = false) override;
    std::string GenerateEmptyResultSQL() override { return RecordSet.GetCommand().GetUserSQL(); }
    // With the rows' ROWID, unless they have another key.
    std::string GenerateTableSQL(const std::string& tableName, std::string_view orderFields = {}) override;
    std::string GenerateSelectValues(const std::string& text) override { return "SELECT " + text + " FROM SYS.Dual"; }
    std::string GenerateEmptyTableSQL(const std::string& tableName) override {
        return "TRUNCATE TABLE " + NormalizeName(tableName);
    }
    std::string GetFieldAlias(int32_t index) const override { return "\"_" + std::to_string(index) + "\""; }

protected:
    bool UsePositionalMarkers() const override { return false; }
    size_t MaxParamNameLength() const override { return 30; }
    bool IsNullField(const TQVFieldDesc& field, bool old) override {
        return &field != sequenceField_ && TRKSQLGenerator::IsNullField(field, old);
    }
    void AddParam(TSection section, TQVFieldDesc& field, TParamDirection direction, bool old) override;
    void AddFieldToInsertSQL(TQVFieldDesc& field) override;
    void AddFieldToUpdateSQL(TQVFieldDesc& field) override;
    void GenerateInsertSQL(const TFields& keyFields, const TFields& dataFields) override;
    void GenerateUpdateSQL(const TFields& keyFields, const TFields& dataFields) override;
    void GenerateLockSQL(const TFields& keyFields, const TFields& dataFields) override;

private:
    TOCICommand& Command() const { return static_cast<TOCICommand&>(RecordSet.GetCommand()); }
    bool IsLocator(const TQVFieldDesc& field) const;
    void AddReturning(const TFields& fields);

    const TQVFieldDesc* sequenceField_ = nullptr;  // while an INSERT is written
    bool returnsSequence_ = false;
};

}  // namespace lumaris
