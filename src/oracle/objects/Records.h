// Collections and REFs as record sets.
#pragma once

#include "memdata/MemData.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Reference.h"

namespace lumaris {

// One record for each element of a collection, read as the cursor reaches it. The first field is
// the element; if that is an object, its attributes are fields too ("STREET"). What is put into a
// record is written into the collection at once, new records go to its end.
class TTableData final : public TMemData {
public:
    TTableData();
    ~TTableData() override { CloseAtEnd(); }

    void SetTable(TRef<TOraArray> table) { table_ = std::move(table); }

    void PutRecord(const uint8_t* record) override;
    int32_t GetRecordCount() const override { return fetched_; }

protected:
    void InternalOpen(bool reopen) override;
    void InternalInitFieldDescs() override;
    void InitRecordSize() override;
    bool FetchBlock(bool fetchBack) override;
    void DoInsertRecord(uint8_t* record) override;
    void DoDeleteRecord(uint8_t* record) override;
    // Records to be edited have values of their own, which become the elements.
    void CreateComplexField(uint8_t* record, const TFieldDesc& field) override;
    void CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field) override;
    void SetNull(const TFieldDesc& field, uint8_t* record, bool isNull) override;

private:
    // The index of the element stands behind the null flags.
    int32_t IndexOf(const uint8_t* record) const { return Load<int32_t>(record + indexPosition_); }
    void SetIndexOf(uint8_t* record, int32_t index) const { Store<int32_t>(record + indexPosition_, index); }
    void ReadElement(uint8_t* record, int32_t index);

    TRef<TOraArray> table_;
    int32_t indexPosition_ = 0;
    int32_t fetched_ = 0;    // elements that have a record
    int32_t nextIndex_ = 0;  // of those that have none yet
};

// The object behind a REF as the only record: the field "REF" and one for each attribute. There is
// none for NULL, and there are never others. An update goes to the table that the object stands in, by way of a client
// library.
class TRefData final : public TMemData {
public:
    TRefData();
    ~TRefData() override { CloseAtEnd(); }

    void SetRef(TRef<TOraRef> ref) { ref_ = std::move(ref); }

    void AppendRecord(uint8_t*) override {}
    void InsertRecord(uint8_t*) override {}
    void DeleteRecord() override {}

protected:
    void InternalPrepare() override;
    void InternalOpen(bool reopen) override;
    void InternalInitFieldDescs() override;
    bool FetchBlock(bool fetchBack) override;
    void DoUpdateRecord(uint8_t* record) override;
    void CreateComplexField(uint8_t* record, const TFieldDesc& field) override;  // shares the REF

private:
    TRef<TOraRef> ref_;
};

}  // namespace lumaris
