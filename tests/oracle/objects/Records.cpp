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

TEST_P(OraObjects, AnElementWrittenBackAsItWasReadStaysTheSame) {
    for (const char* each : {"raw(9) hextoraw('41424344')", "raw(9) hextoraw('00FF')", "varchar2(9) '00FF'",
                             "number 1234567890123456789012345678", "date date '2024-02-29'"}) {
        const std::string text = each;
        const size_t blank = text.find(' ');
        Run("create type list as table of " + text.substr(0, blank));
        Run("create table lists(v list)");
        Run("insert into lists values (list(" + text.substr(blank + 1) + "))");
        const std::string before = Ask("select object_text(v) from lists");
        TQuery query(Connection, "select v from lists");
        auto& list = query.Value<TOraArray>();
        TTableData data;
        data.SetTable(TRef<TOraArray>(&list));
        data.Open();
        data.GetNextRecord();
        TRecordBuffer record(data);
        data.GetRecord(record);
        data.UpdateRecord(record);
        Send("update lists set v = :v", list);
        EXPECT_EQ(Ask("select object_text(v) from lists"), before);
        if (text.starts_with("raw")) {
            data.PutFieldAsVariant(data.FieldDescs()[0], record, TBytes{'A', 'B'});
            data.UpdateRecord(record);
            EXPECT_EQ(list.GetItemAsString(0), "4142");
        }
        Run("drop table lists");
        Run("drop type list");
    }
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

TEST_P(OraObjects, ElementsThatAreObjectsAreAddedAndEdited) {
    auto addresses = MakeRef<TOraNestTable>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "addrs"));
    addresses->GetItemAsObject(0).SetAttrAsString("street", "first");
    TTableData data;
    data.SetTable(addresses);
    data.Open();
    const TFieldDesc& street = data.FieldByName("street");
    for (const char* text : {"second", "third"}) {
        TRecordBuffer record(data);
        data.InitRecord(record);
        data.CreateComplexFields(record, true);
        data.PutFieldAsVariant(street, record, text);
        data.AppendRecord(record);
    }
    auto edit = [&](const char* text, bool post) {
        TRecordBuffer record(data);
        data.GetRecord(record);
        const TBytes old(record.Get(), record.Get() + data.RecordSize());
        data.CreateComplexFields(record, false);
        data.CopyComplexFields(old.data(), record, false);
        data.PutFieldAsVariant(street, record, text);
        if (post) data.PostRecord(record);
        else data.CancelRecord(record);
    };
    edit("cancelled", false);
    edit("3rd", true);
    data.SetToBegin();
    data.GetNextRecord();
    edit("1st", true);
    data.PutFieldAsVariant(street, data.CurrentRecord(), "1");  // the record still leads to the element
    Run("create table saved(v addrs)");
    Send("insert into saved values (:v)", *addresses);
    EXPECT_EQ(Ask("select object_text(v) from saved"),
              "ADDRS(ADDR('1', NULL, NULL), ADDR('second', NULL, NULL), ADDR('3rd', NULL, NULL))");
}

}  // namespace lumaris
