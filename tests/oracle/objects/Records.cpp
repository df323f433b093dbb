#include "oracle/objects/Records.h"

#include "Session.h"

namespace lumaris {

TEST_P(OraObjects, CollectionsAreRecords) {
    auto numbers = MakeRef<TOraNestTable>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "numbers"));
    for (int i = 0; i < 4; ++i) numbers->SetItemAsInteger(i, 10 * i);
    numbers->SetItemIsNull(2, true);
    TTableData data;
    data.SetTable(numbers);
    data.Open();
    const TFieldDesc& element = data.FieldDescs()[0];
    auto read = [&] {
        std::string text;
        data.SetToBegin();
        for (data.GetNextRecord(); !data.GetEof(); data.GetNextRecord())
            text += data.GetFieldAsVariant(element, data.CurrentRecord()).AsText() + ",";
        return text;
    };
    EXPECT_EQ(data.GetRecordCount(), 0);
    EXPECT_EQ(read(), "0,10,,30,");
    EXPECT_EQ(data.GetRecordCount(), 4);

    data.SetToBegin();
    data.GetNextRecord();
    data.DeleteRecord();
    TRecordBuffer record(data);
    data.GetNextRecord();  // the NULL one
    data.GetRecord(record);
    data.PutFieldAsVariant(element, record, 7);
    data.UpdateRecord(record);
    data.InitRecord(record);
    data.PutFieldAsVariant(element, record, 99);
    data.AppendRecord(record);
    EXPECT_EQ(read(), "10,7,30,99,");
    EXPECT_EQ(numbers->GetSize(), 4);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(numbers->GetItemAsInteger(i), (std::array{10, 7, 30, 99}[size_t(i)]));
}

TEST_P(OraObjects, ObjectsInCollectionsAndBehindRefsHaveFields) {
    auto addresses = MakeRef<TOraNestTable>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "addrs"));
    for (int i = 0; i < 3; ++i) addresses->GetItemAsObject(i).SetAttrAsInteger("no", i);
    {
        TTableData data;
        data.SetTable(addresses);
        data.Open();
        const TFieldDesc& no = data.FieldByName("no");
        data.GetNextRecord();
        data.DeleteRecord();
        EXPECT_EQ(data.GetFieldAsVariant(no, data.CurrentRecord()).AsInt64(), 1);
        data.PutFieldAsVariant(no, data.CurrentRecord(), 5);
        EXPECT_EQ(addresses->GetItemAsObject(0).GetAttrAsInteger("no"), 5);
        data.GetNextRecord();
        EXPECT_EQ(data.GetFieldAsVariant(no, data.CurrentRecord()).AsInt64(), 2);
        data.GetNextRecord();
        EXPECT_TRUE(data.GetEof());
    }

    TRefData none;
    EXPECT_THROW(none.Prepare(), EError);
    TQuery query(Connection, "select new_ref(addr('Main', 5, null)) from dual");
    auto& ref = query.Value<TOraRef>();
    TRefData data;
    data.SetRef(TRef<TOraRef>(&ref));
    data.Prepare();
    data.Open();
    data.GetNextRecord();
    EXPECT_EQ(data.GetFieldAsVariant(data.FieldByName("STREET"), data.CurrentRecord()).AsText(), "Main");
    EXPECT_THROW(data.UpdateRecord(data.CurrentRecord()), EError);  // needs a client library
    TRecordBuffer record(data);
    data.InitRecord(record);
    data.AppendRecord(record);  // it has the one record, whatever is asked for
    data.InsertRecord(record);
    data.DeleteRecord();
    EXPECT_EQ(data.GetFieldAsVariant(data.FieldByName("STREET"), data.CurrentRecord()).AsText(), "Main");
    data.GetNextRecord();
    EXPECT_TRUE(data.GetEof());
}

}  // namespace lumaris
