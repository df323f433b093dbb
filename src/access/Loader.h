// Puts many rows into one table.
//
//   loader.SetConnection(&connection);
//   loader.TableName = "people";
//   loader.AddColumn("ID", fdtInt32);
//   loader.AddColumn("NAME", fdtString, 100);
//   loader.Prepare();
//   for (int32_t row = 1; row <= count; ++row) {
//       loader.PutColumnData(0, row, id);        // column from 0, row from 1
//       loader.PutColumnData(1, row, name);
//   }
//   loader.FlushPending();
//   loader.Finish();
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "access/Command.h"
#include "access/FieldDesc.h"

namespace lumaris {

class TQVLoaderColumn {
public:
    virtual ~TQVLoaderColumn() = default;
    virtual void SetDataType(uint16_t dataType) { DataType = dataType; }

    int32_t ActualFieldNo = -1;  // of the described table
    std::string Name;
    uint16_t DataType = 0;
    uint16_t SubDataType = 0;
    int32_t Size = 0;      // of texts and bytes
    int32_t DataSize = 0;  // in a record
    int32_t Precision = 0;
    int32_t Scale = 0;
};

class TQVLoader {
public:
    virtual ~TQVLoader() = default;

    std::string TableName;
    bool SkipReadOnlyColumns = true;  // AddColumns leaves them out
    bool QuoteNames = false;
    bool ClearValuesAfterRow = true;  // a column that isn't put is null; else it keeps its value

    enum TProp : int { PropQuoteNames = 21, PropClearValuesAfterRow = 98 };  // the options by number

    virtual void SetConnection(TQVConnection* connection) { connection_ = connection; }
    TQVConnection* GetConnection() const { return connection_; }
    virtual void SetProp(int code, const TVariant& value);
    virtual TVariant GetProp(int code);

    TQVLoaderColumn& AddColumn(std::string name, uint16_t dataType, int32_t size = 0);
    // One for each field of a query on the table.
    void AddColumns(const TFieldDescs& fields);
    const std::vector<std::unique_ptr<TQVLoaderColumn>>& Columns() const { return columns_; }

    virtual void Prepare();
    virtual void Restart() { Prepare(); }  // for another load of the same columns
    // Rows come one after the other, the columns of a row in any order. Complete rows may be
    // sent at once.
    virtual void PutColumnData(int32_t column, int32_t row, const TVariant& value);
    virtual void FlushPending() {}  // sends what is left
    virtual void Finish() {}
    virtual void Reset();

    int32_t LoadedRows() const { return loadedRows_; }

protected:
    virtual std::unique_ptr<TQVLoaderColumn> CreateColumn() const { return std::make_unique<TQVLoaderColumn>(); }
    virtual void FillColumn(TQVLoaderColumn& column, const TFieldDesc& field) const;
    virtual void InternalPrepare() {}
    virtual void DoPutColumnData(int32_t column, int32_t row, const TVariant& value) = 0;
    virtual bool CanPutColumnData() const { return true; }
    static void SetParamItem(TParamDesc& param, int32_t item, const TQVLoaderColumn& column, const TVariant& value);

    int32_t lastRow_ = -1;  // the one being filled, from 0
    int32_t loadedRows_ = 0;

private:
    TQVConnection* connection_ = nullptr;
    std::vector<std::unique_ptr<TQVLoaderColumn>> columns_;
};

// Executes one INSERT statement for each row: serves every kind of connection.
class TQVSimpleLoader : public TQVLoader {
public:
    void PutColumnData(int32_t column, int32_t row, const TVariant& value) override;
    void FlushPending() override;
    void Finish() override;
    void Reset() override;

protected:
    void InternalPrepare() override;
    void DoPutColumnData(int32_t column, int32_t row, const TVariant& value) override;
    bool CanPutColumnData() const override { return command_ && !command_->GetSQL().empty(); }

private:
    void Flush();

    std::unique_ptr<TQVCommand> command_;
};

}  // namespace lumaris
