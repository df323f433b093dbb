// A record cache with fields of the test's choice.
#pragma once

#include <string>
#include <vector>

#include "memdata/MemData.h"

namespace lumaris {

struct TColumn {
    std::string Name;
    uint16_t DataType;
    uint16_t Length = 0;
    TFieldDescKind Kind = fdkData;
};

class TTestData : public TMemData {
public:
    explicit TTestData(std::vector<TColumn> columns, const TTypeRules& rules = TTypeRules::Engine())
        : TMemData(rules), columns_(std::move(columns)) {
        Prepare();
        InitFields();
        Open();
    }
    ~TTestData() override { CloseAtEnd(); }

    using TMemData::LinkBlock;

    TFieldDesc& Field(size_t index) const { return FieldDescs()[index]; }

    // A record buffer with these values, whose references go to the record put.
    void Fill(uint8_t* record, const std::vector<TVariant>& values) {
        InitRecord(record);
        CreateComplexFields(record, true);
        for (size_t i = 0; i < values.size(); ++i) PutFieldAsVariant(Field(i), record, values[i]);
    }
    void Add(const std::vector<TVariant>& values) {
        TRecordBuffer record(*this);
        Fill(record, values);
        AppendRecord(record);
    }
    // Edits the current record as a caller with a buffer of its own does.
    void Edit(size_t field, const TVariant& value, bool post = true) {
        TRecordBuffer record(*this);
        GetRecord(record);
        AddRefComplexFields(record);
        PutFieldAsVariant(Field(field), record, value);
        // Blobs are shared with the record: the buffer's own reference goes again.
        for (const auto& desc : FieldDescs())
            if (desc->IsBlob) SlotObject(desc->Value(record.Get()))->Release();
        try {
            if (post) return PostRecord(record);
        } catch (...) {
            CancelRecord(record);
            throw;
        }
        CancelRecord(record);
    }

    TVariant Value(size_t field) { return GetFieldAsVariant(Field(field), CurrentRecord()); }

    // Field `index` of all visible records in order.
    std::vector<std::string> Column(size_t index) {
        std::vector<std::string> texts;
        SetToBegin();
        for (GetNextRecord(); !GetEof(); GetNextRecord()) texts.push_back(Value(index).AsText());
        return texts;
    }

protected:
    void InternalInitFieldDescs() override {
        for (const TColumn& column : columns_) {
            TFieldDesc& field = FieldDescs().Add(CreateFieldDesc());
            field.Name = column.Name;
            field.SetDataType(column.DataType);
            field.Length = column.Length;
            field.Size = TypeRules().GetBufferSize(column.DataType, column.Length);
            field.FieldNo = int32_t(FieldDescs().size());
            field.FieldDescKind = column.Kind;
        }
    }

private:
    std::vector<TColumn> columns_;
};

}  // namespace lumaris
