// Structured values as C++ programs use them.
#include <sstream>

#include "Session.h"
#include "base/Text.h"
#include "oracle/Loader.h"

namespace lumaris {

// Structured values are handled as a program would: a type is looked up by name, a value is made
// for it or fetched by a query, attributes are read and set by name or by a path such as
// old[0].street, and the value is bound as :v and read back as text. Objects, collections, REFs,
// LOBs, documents and ANYDATA take this way, and parameters and the loader are tried as well. The
// later tests are about type descriptions, which are reused, read anew when a type has changed,
// and can outlive the session. Every test runs once under each of the three setups.
INSTANTIATE_TEST_SUITE_P(, OraObjects,
                         testing::Values(TSetup{"Utf8", false, {}}, TSetup{"Utf16", true, {}},
                                         TSetup{"Release11", false, {"--level", "11"}}),
                         [](auto& info) { return info.param.Name; });

// Row 1 is fetched, changed in place and sent as row 2. Attributes that nobody touched have to
// travel along, such as the timestamp with 123456 microseconds.
TEST_P(OraObjects, EveryAttributeIsReadChangedAndWrittenBack) {
    Run("create table e(id number, v everything)");
    Run("insert into e values (1, everything('ab', 'caf\xC3\xA9', n'\xE4\xBD\xA0', 7, -12.5, 1.5, -0.1, "
        "hextoraw('00FF'), "
        "date '2024-02-29', timestamp '2024-02-29 12:30:45.123456', timestamp '2024-02-29 12:30:45.5 -02:30', "
        "interval '3-4' year to month, interval '5 06:07:08.9' day to second, 'text', hextoraw('0102')))");
    TQuery query(Connection, "select v from e");
    auto& v = query.Value<TOraObject>();
    EXPECT_FALSE(v.GetIsNull());
    // 'ab' was inserted and comes back with a blank, padded to three characters. Names are found
    // in either case: "C" here, "v" below.
    EXPECT_EQ(v.GetAttrAsString("C"), "ab ");
    EXPECT_EQ(v.GetAttrAsString("v"), "caf\xC3\xA9");
    EXPECT_EQ(v.GetAttrAsString("n"), "\xE4\xBD\xA0");
    EXPECT_EQ(v.GetAttrAsInteger("i"), 7);
    EXPECT_EQ(v.GetAttrAsFloat("d"), -12.5);
    EXPECT_EQ(v.GetAttrAsFloat("f"), 1.5);
    EXPECT_EQ(v.GetAttrAsFloat("g"), -0.1);
    EXPECT_EQ(v.GetAttrAsString("r"), "00FF");
    EXPECT_EQ(ToSQLTimeStamp(v.GetAttrAsDateTime("t")).Day, 29);
    EXPECT_EQ(v.GetAttrAsTimeStamp("tz").GetTimeZoneName(), "-02:30");
    EXPECT_EQ(v.GetAttrAsString("ds"), "+05 06:07:08.900000");
    EXPECT_EQ(v.GetAttrAsLob("l").GetAsString(), "text");
    EXPECT_EQ(v.GetAttrAsLob("b").GetAsBytes(), (TBytes{1, 2}));

    v.SetAttrAsString("v", "na\xC3\xAFve");
    v.SetAttrAsString("n", "\xE2\x82\xAC");
    // This number needs more than 32 bits, which the last check of the test relies on.
    v.SetAttrAsLargeInt("i", 123456789012);
    v.SetAttrAsFloat("d", 0.25);
    v.SetAttrAsFloat("f", -2);
    v.SetAttrAsString("r", "0A");
    v.SetAttrAsDateTime("t", ToDateTime({2000, 1, 2, 3, 4, 5, 0}));
    TOCIDateTime zoned(dtTimeStampTZ);
    zoned.Construct(1999, 12, 31, 23, 0, 0, 0, "+14:00");
    v.SetAttrAsTimeStamp("tz", zoned);
    // Minus one year and two months is printed as -14 months below; the sign counts for both
    // parts.
    v.SetAttrAsString("ym", "-1-2");
    v.GetAttrAsLob("l").SetAsString("longer \xE2\x82\xAC");
    v.GetAttrAsLob("b").SetAsBytes(TBytes(5000, 7));
    v.SetAttrIsNull("g", true);
    Send("insert into e values (2, :v)", v);
    std::string text = Ask("select object_text(v) from e where id = 2");
    // The BLOB is printed as 0707 and so on for 5000 bytes, so the text is compared up to there
    // and the size is checked by itself afterwards.
    EXPECT_EQ(
        text.substr(0, text.find("0707")),
        "EVERYTHING('ab ', 'na\xC3\xAFve', '\xE2\x82\xAC', 123456789012, 0.25, -2.0, NULL, 0A, 2000-01-02 03:04:05, "
        "2024-02-29 12:30:45.123456, 1999-12-31 23:00:00+14:00, -14 months, 5 days, 6:07:08.900000, "
        "'longer \xE2\x82\xAC', ");
    TQuery again(Connection, "select v from e where id = 2");
    EXPECT_EQ(again.Value<TOraObject>().GetAttrAsLob("b").GetSize(), 5000u);
    // 123456789012 doesn't fit into an integer of 32 bits. An error is expected and not a number
    // that has been cut off.
    EXPECT_THROW(again.Value<TOraObject>().GetAttrAsInteger("i"), EConvertError);
}

TEST_P(OraObjects, FilesAreNamedInAttributes) {
    Run("create type paper as object (title varchar2(10), text bfile)");
    Run("create table papers(id number, v paper)");
    Run("insert into papers values (1, paper('a', bfilename('DOCS', 'readme.txt')))");
    TQuery query(Connection, "select v from papers");
    auto& v = query.Value<TOraObject>();
    // The cast to a reference throws if the attribute isn't a file. file is a part of v, so new
    // names given to it are sent with v.
    auto& file = dynamic_cast<TOraFile&>(v.GetAttrAsLob("text"));
    EXPECT_EQ(file.GetFileName(), "readme.txt");
    EXPECT_EQ(file.GetSize(), 76800u);
    v.SetAttrAsString("title", "b");
    file.SetFileNames("DOCS", "other.txt");
    Send("insert into papers values (2, :v)", v);
    EXPECT_EQ(Ask("select object_text(v) from papers where id = 2"), "PAPER('b', BFILENAME('DOCS', 'other.txt'))");
    // An empty file name makes the attribute NULL, where a BFILENAME with an empty name might be
    // expected.
    file.SetFileName("");
    Send("insert into papers values (3, :v)", v);
    EXPECT_EQ(Ask("select object_text(v) from papers where id = 3"), "PAPER('b', NULL)");
}

TEST_P(OraObjects, StructuresAreReachedByPath) {
    Run("insert into t values (1, person('Ann', addr('Main', 5, null), phones('1','2'), addrs(addr('Old',1,null), "
        "null), "
        "new_ref(person('Bob', addr('Hill', 9, null), null, null, null, null, null, null)), "
        "xmltype('<a>\xE2\x82\xAC</a>'), "
        "sys.anydata.convertnumber(42), 'text'))");
    TQuery query(Connection, "select v from t");
    auto& v = query.Value<TOraObject>();
    EXPECT_EQ(v.GetAttrAsString("home.street"), "Main");
    // Indexes count from 0, so this is the second number, and names in a path may be written in
    // either case.
    EXPECT_EQ(v.GetAttrAsString("TEL[1]"), "2");
    EXPECT_EQ(v.GetAttrAsString("old[0].street"), "Old");
    EXPECT_TRUE(v.GetAttrIsNull("old[1]"));
    // old has two elements. Looking beyond its end gives NULL or 0 and must not make it longer, as
    // the size of 2 shows right after.
    EXPECT_TRUE(v.GetAttrIsNull("old[7].street"));
    EXPECT_EQ(v.GetAttrAsInteger("old[7].no"), 0);
    EXPECT_EQ(v.GetAttrAsArray("old").GetSize(), 2);
    EXPECT_EQ(v.GetAttrAsRef("boss").GetAttrAsString("home.street"), "Hill");
    EXPECT_EQ(dynamic_cast<TOraXML&>(v.GetAttrAsObject("doc")).GetAsString(), "<a>\xE2\x82\xAC</a>");
    EXPECT_EQ(dynamic_cast<TOraAnyData&>(v.GetAttrAsObject("a")).GetAsVariant(), TVariant(42.0));
    // The three ways to fail: a name that the type doesn't have, an index that is no number, and
    // an attribute of another kind than the one asked for.
    EXPECT_THROW(v.GetAttrAsString("nobody"), EError);
    EXPECT_THROW(v.GetAttrAsString("tel[x]"), EError);
    EXPECT_THROW(v.GetAttrAsArray("home"), EConvertError);
    try {
        v.GetAttrAsFloat("name");
        ADD_FAILURE();
    } catch (const EConvertError& e) { EXPECT_STREQ(e.what(), "Cannot convert type to OCINumber"); }
    v.SetAttrAsString("tel[0]", "");
    EXPECT_TRUE(v.GetAttrIsNull("tel[0]"));  // as everywhere in this database
    v.SetAttrAsString("tel[0]", "1");

    v.SetAttrAsString("home.street", "New");
    // Writing beyond the end makes the collection longer. This fills the last of the three places
    // that phones has.
    v.SetAttrAsString("tel[2]", "3");
    // old grows from two elements to four: index 3 gets the 77, and index 2, which was skipped, is
    // NULL in the stored text.
    v.SetAttrAsInteger("old[3].no", 77);
    dynamic_cast<TOraXML&>(v.GetAttrAsObject("doc")).SetAsString("<b/>");
    dynamic_cast<TOraAnyData&>(v.GetAttrAsObject("a")).SetAsString("any");
    v.GetAttrAsRef("boss").SetIsNull(true);
    // The nested object is the one inside v, so this adds to the street set by path above:
    // ADDR('New', 6, NULL).
    v.GetAttrAsObject("home").SetAttrAsInteger("no", 6);
    EXPECT_THROW(v.SetAttrAsString("tel[3]", "4"), EOraError);  // there is room for three
    Send("insert into t values (2, :v)", v);
    EXPECT_EQ(Ask("select object_text(v) from t where id = 2"),
              "PERSON('Ann', ADDR('New', 6, NULL), PHONES('1', '2', '3'), ADDRS(ADDR('Old', 1, NULL), NULL, NULL, "
              "ADDR(NULL, 77, NULL)), NULL, XMLTYPE(<b/>), ANYDATA('any'), 'text')");
}

TEST_P(OraObjects, PathsLeadThroughRefs) {
    Run("insert into t values (1, person('Ann', null, null, null, new_ref(person('Bob', addr('Hill', 9, null), "
        "phones('1'), null, null, null, null, null)), null, null, null))");
    TQuery query(Connection, "select v from t");
    auto& v = query.Value<TOraObject>();
    EXPECT_EQ(v.GetAttrAsString("boss.name"), "Bob");
    EXPECT_EQ(v.GetAttrAsString("boss.home.street"), "Hill");
    // The path goes on behind the REF, so this changes the object that it leads to. Both ways of
    // asking for it then see the second number.
    v.SetAttrAsString("boss.tel[1]", "2");
    EXPECT_EQ(v.GetAttrAsRef("boss").GetAttrAsArray("tel").GetItemAsString(1), "2");
    // Bob has no boss. Reading through a NULL REF gives an empty value, whereas writing needs an
    // object to write to.
    EXPECT_EQ(v.GetAttrAsString("boss.boss.name"), "");
    EXPECT_THROW(v.SetAttrAsString("boss.boss.name", "Cy"), EError);  // there is none
}

TEST_P(OraObjects, LargeValuesAloneMakeAnObject) {
    auto type = TOraType::Get(Connection.SvcCtx(), "person");
    // The table is emptied first, so the value just sent is the only row that Ask can find.
    auto text = [&](TOraObject& value) {
        Run("delete from t");
        Send("insert into t values (1, :v)", value);
        return Ask("select object_text(v) from t");
    };
    auto person = MakeRef<TOraObject>(Connection.SvcCtx(), type);
    // This text waits in memory and no other attribute is set. The object must count as not NULL
    // all the same, or the whole value would be sent as NULL.
    person->GetAttrAsLob("note").SetAsString("text");
    EXPECT_FALSE(person->GetIsNull());
    EXPECT_FALSE(person->GetAttrIsNull("note"));
    // A copy has what wasn't sent yet, and is none of the first one's business.
    auto copy = MakeRef<TOraObject>(Connection.SvcCtx(), type);
    copy->Assign(*person);
    person->GetAttrAsLob("note").SetAsString("other");
    EXPECT_EQ(copy->GetAttrAsLob("note").GetAsString(), "text");
    EXPECT_EQ(text(*copy), "PERSON(NULL, NULL, NULL, NULL, NULL, NULL, NULL, 'text')");
    EXPECT_EQ(text(*person), "PERSON(NULL, NULL, NULL, NULL, NULL, NULL, NULL, 'other')");
    copy->Assign(*person);
    // The first object is released before its copy is sent, so the copy can't go on using its LOB.
    person = nullptr;
    EXPECT_EQ(text(*copy), "PERSON(NULL, NULL, NULL, NULL, NULL, NULL, NULL, 'other')");

    auto team = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "team"));
    // The path makes lead on the way to doc. The document lies two levels down, and both team and
    // lead have to be seen as not NULL because of it.
    dynamic_cast<TOraXML&>(team->GetAttrAsObject("lead.doc")).SetAsString("<a/>");
    // The type is taken from the value itself, without looking it up by name.
    auto second = MakeRef<TOraObject>(Connection.SvcCtx(), TRef<TOraType>(team->OraType()));
    second->Assign(*team);
    second->GetAttrAsObject("lead").Assign(team->GetAttrAsObject("lead"));  // attribute by attribute
    for (auto& value : {team, second}) {
        EXPECT_FALSE(value->GetIsNull());
        EXPECT_EQ(text(value->GetAttrAsObject("lead")),
                  "PERSON(NULL, NULL, NULL, NULL, NULL, XMLTYPE(<a/>), NULL, NULL)");
    }

    // What is made NULL afterwards is NULL.
    copy->GetAttrAsLob("note").SetAsString("text");
    // The text still waiting in note must not turn the value back into an object when it's sent,
    // so the update below has to store a NULL.
    copy->SetIsNull(true);
    EXPECT_TRUE(copy->GetIsNull());
    Send("update t set v = :v", *copy);
    EXPECT_EQ(Ask("select count(*) from t where v is null"), "1");
}

TEST_P(OraObjects, OnlyValuesOfTheSameKindAreCopied) {
    auto make = [&](const char* type) {
        auto found = TOraType::Get(Connection.SvcCtx(), type);
        return NewOraObject(found->DataType, Connection.SvcCtx(), found);
    };
    Run("create type worker under person (wage number)");
    auto worker = make("worker"), person = make("person"), home = make("addr");
    worker->SetAttrAsString("name", "Ann");
    worker->SetAttrAsInteger("wage", 5);
    // A worker is also a person, so this is allowed. The other way round is refused further down,
    // since a person has no wage to give.
    person->Assign(*worker);
    EXPECT_EQ(person->GetAttrAsString("name"), "Ann");
    home->SetAttrAsInteger("no", 1);
    EXPECT_THROW(person->Assign(*home), EError);
    auto other = make("person");
    other->SetAttrAsString("name", "Bob");
    EXPECT_THROW(worker->Assign(*other), EError);
    EXPECT_EQ(person->GetAttrAsString("name"), "Ann");
    auto numbers = make("numbers"), addresses = make("addrs");
    static_cast<TOraArray&>(*numbers).SetItemAsInteger(0, 1);
    EXPECT_THROW(addresses->Assign(*numbers), EError);
    // A negative index is an error, while an index beyond the end makes the element: the next line
    // gets item 0 of an empty collection.
    EXPECT_THROW(static_cast<TOraArray&>(*addresses).GetItemAsObject(-1), EError);
    static_cast<TOraArray&>(*addresses).GetItemAsObject(0).SetAttrAsInteger("no", 2);
    EXPECT_EQ(addresses->GetAttrAsInteger("[0].no"), 2);
}

TEST_P(OraObjects, ANewObjectIsNullUntilAnAttributeIsSet) {
    auto v = MakeRef<TOraObject>(Connection.SvcCtx());
    // Without a type from the constructor there is nothing to allocate, so the name has to be
    // given here.
    EXPECT_THROW(v->AllocObject(), EError);
    v->AllocObject("scott.Team");
    EXPECT_TRUE(v->GetIsNull());
    // The row is inserted only if the server finds :v to be NULL, so the count of 1 below shows
    // what has arrived.
    Send("insert into t select 3, person(null,null,null,null,null,null,null,null) from dual where :v is null", *v);
    EXPECT_EQ(Ask("select count(*) from t"), "1");
    // The objects on the way, lead and its home, come into being with the first value that is
    // written below them.
    v->SetAttrAsString("lead.home.street", "Here");
    EXPECT_FALSE(v->GetIsNull());
    EXPECT_FALSE(v->GetAttrIsNull("lead.home"));
    Run("create table teams(v team)");
    Send("insert into teams values (:v)", *v);
    EXPECT_EQ(Ask("select object_text(v) from teams"),
              "TEAM(PERSON(NULL, ADDR('Here', NULL, NULL), NULL, NULL, NULL, NULL, NULL, NULL), NULL)");

    // The first attribute made NULL is gone, although its own parts are still there.
    v->GetAttrAsObject("lead").SetIsNull(true);
    // size_ makes the team not NULL again, but it must not bring lead back: TEAM(NULL, 1) is
    // stored, although 'Here' was once set inside it.
    v->SetAttrAsInteger("size_", 1);
    Send("update teams set v = :v", *v);
    EXPECT_EQ(Ask("select object_text(v) from teams"), "TEAM(NULL, 1)");

    auto copy = MakeRef<TOraObject>(Connection.SvcCtx(), TRef<TOraType>(v->OraType()));
    copy->Assign(*v);
    EXPECT_EQ(copy->GetAttrAsInteger("size_"), 1);
    // Into and out of the middle of others.
    auto home = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "ADDR"));
    home->SetAttrAsString("street", "There");
    // An object that stands alone is copied into one that is nested two levels deep, and further
    // down the nested one is copied out again.
    copy->GetAttrAsObject("lead.home").Assign(*home);
    EXPECT_EQ(copy->GetAttrAsString("lead.home.street"), "There");
    copy->SetAttrAsInteger("lead.home.no", 3);
    home->Assign(copy->GetAttrAsObject("lead.home"));
    EXPECT_EQ(home->GetAttrAsInteger("no"), 3);
}

TEST_P(OraObjects, CollectionsTakeElementsOfEveryKind) {
    auto make = [&](const char* type) {
        return MakeRef<TOraNestTable>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), type));
    };
    auto numbers = make("numbers");
    EXPECT_EQ(numbers->AppendItem(), 0);
    numbers->SetItemAsInteger(0, 1);
    // The collection has one element here. Setting index 3 makes it four long, with NULL at 1 and
    // 2.
    numbers->SetItemAsFloat(3, 7.5);
    EXPECT_EQ(numbers->GetSize(), 4);
    EXPECT_TRUE(numbers->GetItemIsNull(2));
    EXPECT_EQ(numbers->GetItemAsFloat(3), 7.5);
    // Reading past the end gives 0, and the size checked below is still 4.
    EXPECT_EQ(numbers->GetItemAsInteger(9), 0);
    EXPECT_FALSE(numbers->GetItemExists(9));
    EXPECT_EQ(numbers->GetSize(), 4);
    // The elements behind the deleted one move up, so 7.5 goes from index 3 to 2 and three
    // elements are left.
    numbers->DeleteItem(1);
    EXPECT_EQ(numbers->GetItemAsFloat(2), 7.5);
    numbers->SetSize(3);
    EXPECT_THROW(numbers->SetSize(-1), EOraError);
    EXPECT_THROW(numbers->GetItemAsObject(0), EConvertError);
    // A nested table has no upper limit that could be given; a VARRAY has one.
    EXPECT_THROW(numbers->GetMaxSize(), EError);

    auto grid = make("grid");
    // Index 1 is asked for first and so makes index 0 too, as NULL, until the next line fills it.
    grid->GetItemAsArray(1).Assign(*numbers);
    grid->GetItemAsArray(0).SetItemAsInteger(0, 5);
    // The same object comes back at each call, so a reference to an element can be kept and what
    // is set through it isn't lost.
    EXPECT_EQ(&grid->GetItemAsArray(1), &grid->GetItemAsArray(1));
    EXPECT_THROW(grid->AppendItem(), EError);
    Run("create table g(v grid)");
    Send("insert into g values (:v)", *grid);
    EXPECT_EQ(Ask("select object_text(v) from g"), "GRID(NUMBERS(5), NUMBERS(1, NULL, 7.5))");

    auto addresses = make("addrs");
    addresses->GetItemAsObject(1).SetAttrAsString("street", "Main");
    addresses->SetItemIsNull(0, true);
    // The source is an element of the very collection that grows here from two to three, so it
    // must still be readable after the growth.
    addresses->SetItem(2, addresses->GetItemAsObject(1));
    EXPECT_EQ(addresses->GetItemAsObject(2).GetAttrAsString("street"), "Main");
    // Copies by way of the raw value. Element 0 was made NULL above, so its indicator has to
    // change along with its contents.
    addresses->SetItemOCIValue(0, addresses->GetItemOCIValue(2));
    EXPECT_EQ(addresses->GetAttrAsString("[0].street"), "Main");
    numbers->SetItemOCIValue(0, numbers->GetItemOCIValue(2));
    EXPECT_EQ(numbers->GetItemAsFloat(0), 7.5);
    addresses->Clear();
    EXPECT_EQ(addresses->GetSize(), 0);

    // What was set in an element goes where the element goes.
    Run("create type texts as table of clob");
    auto texts = make("texts");
    for (int i = 0; i < 3; ++i) texts->GetItemAsLob(i).SetAsString(std::to_string(i));
    // The reference is kept over the deletion. Item 2 becomes item 1 and has to be the same LOB
    // object, or its unsent text would stay behind at the old index.
    auto& last = texts->GetItemAsLob(2);
    texts->DeleteItem(0);
    EXPECT_EQ(&texts->GetItemAsLob(1), &last);
    auto lob = MakeRef<TOraLob>(Connection.SvcCtx(), ltClob, GetParam().Unicode);
    lob->CreateTemporary();
    lob->SetAsString("server");
    // This text is already on the server when the element takes it, unlike the others, which are
    // sent together with the collection.
    lob->WriteLob();
    texts->SetItemAsLob(2, *lob);
    // Index 4 is set while there are three elements, so index 3 is a NULL in between. AppendItem
    // then adds another NULL at index 5, which makes six in the stored text.
    texts->GetAttrAsLob("[4]").SetAsString("by path");
    EXPECT_EQ(texts->GetSize(), 5);
    EXPECT_EQ(texts->AppendItem(), 5);
    Run("create table x(v texts)");
    Send("insert into x values (:v)", *texts);
    EXPECT_EQ(Ask("select object_text(v) from x"), "TEXTS('1', '2', 'server', NULL, 'by path', NULL)");

    auto phones = MakeRef<TOraNestTable>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "phones"));
    EXPECT_THROW(phones->GetSize(), EError);  // a VARRAY is no table
}

TEST_P(OraObjects, DocumentsOfAnyLengthTravelAsText) {
    Run("create table x(id number, d xmltype)");
    auto document = MakeRef<TOraXML>(Connection.SvcCtx());
    int id = 0;
    // The lengths count characters of three bytes, and the tags add 7. So 1300 gives 3907 bytes
    // and 1400 gives 4207, on either side of the 4000 that a VARCHAR2 commonly holds.
    for (size_t length : {0, 10, 1300, 1400, 2100, 70000}) {
        std::string text = length ? "<a>" : "";
        for (size_t i = 0; i < length; ++i) text += "\xE4\xBD\xA0";
        if (length) text += "</a>";
        // One document object is used for all lengths, so each text has to replace the one before.
        // An empty text makes it NULL.
        document->SetAsString(text);
        Send("insert into x values (" + std::to_string(++id) + ", :v)", *document);
        TQuery query(Connection, "select d from x where id = " + std::to_string(id));
        auto& back = query.Value<TOraXML>();
        EXPECT_EQ(back.GetIsNull(), length == 0);
        EXPECT_EQ(back.GetAsString(), text);
    }
    std::stringstream stream("<stream/>");
    document->LoadFromStream(stream);
    stream.str("");
    document->SaveToStream(stream);
    EXPECT_EQ(stream.str(), "<stream/>");
    // The text isn't checked when it's set; the error comes from the server as soon as it's sent.
    document->SetAsString("no document");
    EXPECT_THROW(Send("insert into x values (1, :v)", *document), EOraError);
    document->SetAsString("<a/>");
    auto target = MakeRef<TOraXML>(Connection.SvcCtx());
    // These operations are refused with one and the same message, whatever their arguments are.
    for (auto operation : std::initializer_list<std::function<void()>>{
             [&] { document->Extract(*target, "/a"); }, [&] { document->Transform(*document, *target); },
             [&] { document->Exists("/a"); }, [&] { document->Validate("x"); }, [&] { document->IsSchemaBased(); }}) {
        try {
            operation();
            ADD_FAILURE();
        } catch (const EError& e) { EXPECT_STREQ(e.what(), "OCI function is not linked"); }
    }
}

TEST_P(OraObjects, ANewDocumentArrivesWhereverItsTypeComesFrom) {
    Run("create table x(d xmltype)");
    // set decides how the document gets into the parameter. The command is made anew for each
    // call, so no data type or value is left over from the previous one.
    auto insert = [&](auto&& set) {
        TOCICommand command;
        command.SetConnection(&Connection);
        command.SetSQL("insert into x values (:v)");
        auto& param = static_cast<TOraParamDesc&>(command.Params()[0]);
        param.SetDataType(fdtXML);
        set(param);
        command.Execute();
        EXPECT_EQ(Ask("select object_text(d) from x"), "XMLTYPE(<a>text</a>)");
        Run("delete from x");
    };
    insert([](TOraParamDesc& param) { param.SetItemValue(0, "<a>text</a>"); });
    // The second document has no session at all when it's made and given its text, and yet it has
    // to arrive through the connection of the command.
    for (const TSvcCtxRef& svcCtx : {Connection.SvcCtx(), TSvcCtxRef()}) {
        auto document = MakeRef<TOraXML>(svcCtx);
        document->SetAsString("<a>text</a>");
        insert([&](TOraParamDesc& param) { param.SetItemObject(0, TRef<TSharedObject>(document)); });
    }
}

TEST_P(OraObjects, LoadedDocumentsAreThoseOfTheirRows) {
    Run("create table documents (id number(9), doc xmltype)");
    // This query is opened just for the descriptions of its columns, which the loader takes over
    // before it is closed.
    TOCIRecordSet fields;
    fields.SetConnection(&Connection);
    fields.SetSQL("select * from documents");
    fields.Open();
    TOCILoader loader;
    loader.SetConnection(&Connection);
    loader.TableName = "documents";
    loader.DirectPath = false;
    loader.AddColumns(fields.FieldDescs());
    fields.Close();
    loader.Prepare();
    for (int32_t row : {1, 2, 3}) {
        loader.PutColumnData(0, row, row);
        // Row 2 gets no document. It has to be loaded as NULL and not with the document of row 1.
        // Columns count from 0 here and rows from 1.
        if (row != 2) loader.PutColumnData(1, row, Format("<row>%d</row>", row));
    }
    loader.FlushPending();
    loader.Finish();
    for (int32_t row : {1, 3})
        EXPECT_EQ(Ask(Format("select doc from documents where id = %d", row)), Format("<row>%d</row>", row));
    EXPECT_EQ(Ask("select to_char(count(*)) from documents where doc is null"), "1");
    Run("drop table documents");
}

// Each run would be given the first one.
TEST_P(OraObjects, ArraysOfObjectsAreRefused) {
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("insert into t values (1, :v)");
    auto& param = static_cast<TOraParamDesc&>(command.Params()[0]);
    param.SetDataType(fdtObject);
    param.ObjectType = TOraType::Get(Connection.SvcCtx(), "person");
    param.SetParamType(pdInput);
    param.SetArraySize(2);
    // With no object set, two runs insert two NULLs. As soon as one item is filled the command is
    // refused, and the count stays at 2 because none of its rows was inserted.
    for (bool filled : {false, true}) {
        if (filled) {
            auto person = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "person"));
            person->SetAttrAsString("name", "Ann");
            param.SetItemObject(1, person);
        }
        command.BatchIters = 2;
        if (filled) EXPECT_THROW(command.Execute(), EError);
        else command.Execute();
        EXPECT_EQ(Ask("select to_char(count(*)) from t"), "2");
    }
}

TEST_P(OraObjects, AnyDataTakesValuesOfEveryKind) {
    Run("create table a(id number, v sys.anydata)");
    auto any = MakeRef<TOraAnyData>(Connection.SvcCtx());
    EXPECT_TRUE(any->GetAsVariant().IsNull());
    // Each value is sent and compared by itself; the row of the previous one is deleted first.
    auto expect = [&](const std::string& text) {
        Run("delete from a");
        Send("insert into a values (1, :v)", *any);
        EXPECT_EQ(Ask("select object_text(v) from a"), text);
    };
    // 2 to the power of 40 is 1099511627776, too large for 32 bits, and has to come back as the
    // same number.
    any->SetAsLargeInt(int64_t(1) << 40);
    expect("ANYDATA(1099511627776)");
    EXPECT_EQ(any->GetAsLargeInt(), int64_t(1) << 40);
    any->SetAsVariant("caf\xC3\xA9");
    expect("ANYDATA('caf\xC3\xA9')");
    EXPECT_EQ(any->GetAsVariant(), TVariant("caf\xC3\xA9"));
    any->SetAsDateTime(ToDateTime({2024, 2, 29, 1, 2, 3, 0}));
    expect("ANYDATA(2024-02-29 01:02:03)");
    TOCIInterval interval(itDayToSecond);
    interval.FromText("1 02:03:04.5");
    any->SetAsInterval(interval);
    expect("ANYDATA(1 day, 2:03:04.500000)");
    // A bool is not among the values that can be put in, so it's refused instead of being stored
    // as a number.
    EXPECT_THROW(any->SetAsVariant(true), EConvertError);

    auto home = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "ADDR"));
    home->SetAttrAsString("street", "Main");
    any->SetAsOraObject(*home);
    expect("ANYDATA(ADDR('Main', NULL, NULL))");
    TQuery query(Connection, "select v from a");
    auto& back = query.Value<TOraAnyData>();
    EXPECT_EQ(back.GetValueType(), fdtObject);
    EXPECT_EQ(back.GetAsOraObject().GetAttrAsString("street"), "Main");
    EXPECT_THROW(back.GetAsOraArray(), EConvertError);
    // GetAsOraObject hands out the object held inside and no copy of it, so this change is part of
    // back when it's assigned and sent.
    back.GetAsOraObject().SetAttrAsInteger("no", 4);
    any->Assign(back);
    EXPECT_EQ(any->GetAsOraObject().GetAttrAsInteger("no"), 4);
    Send("update a set v = :v", back);
    EXPECT_EQ(Ask("select object_text(v) from a"), "ANYDATA(ADDR('Main', 4, NULL))");
    any->SetIsNull(true);
    EXPECT_TRUE(any->GetIsNull());

    any->SetAsInteger(7);
    EXPECT_EQ(any->GetValueType(), fdtInt32);
    EXPECT_EQ(any->GetAsInteger(), 7);
    // A new type drops the value: the 7 is gone, and the result is NULL until the LOB gets its
    // text.
    any->SetValueType(fdtOraClob);
    EXPECT_TRUE(any->GetIsNull());
    any->GetAsOraLob().SetAsString("large");
    EXPECT_FALSE(any->GetIsNull());
    expect("ANYDATA('large')");
    EXPECT_EQ(any->GetAsOraLob().GetAsString(), "large");
    // For an object the data type alone isn't enough, so the name of its type is given as well.
    // After this GetAsOraObject has something to be filled.
    any->PrepareValue(fdtObject, "addr");
    any->GetAsOraObject().SetAttrAsString("street", "Hill");
    expect("ANYDATA(ADDR('Hill', NULL, NULL))");
}

TEST_P(OraObjects, AnyDataIsCopiedWithWhatItHolds) {
    Run("create table a(id number, v sys.anydata)");
    // Just the row with id 9 is replaced, so the row that the query below reads stays in place.
    auto stored = [&](TOraAnyData& any) {
        Run("delete from a where id = 9");
        Send("insert into a values (9, :v)", any);
        return Ask("select object_text(v) from a where id = 9");
    };
    Run("insert into a values (1, sys.anydata.convertclob('text'))");
    auto copy = MakeRef<TOraAnyData>(Connection.SvcCtx());
    {
        TQuery query(Connection, "select v from a");
        auto& any = query.Value<TOraAnyData>();
        // The copy is made before anyone has read the text. It must still have it after the
        // original was changed and the query is gone.
        copy->Assign(any);
        EXPECT_EQ(any.GetAsOraLob().GetAsString(), "text");
        any.GetAsOraLob().SetAsString("new");
        auto second = MakeRef<TOraAnyData>(Connection.SvcCtx());
        // Here the source holds a text that hasn't been sent, and the copy has to send 'new' and
        // not the 'text' that the server knows.
        second->Assign(any);
        EXPECT_EQ(stored(*second), "ANYDATA('new')");
    }
    EXPECT_EQ(copy->GetAsOraLob().GetAsString(), "text");
    EXPECT_EQ(stored(*copy), "ANYDATA('text')");

    // An attribute without contents, and one of an object without an instance.
    auto person = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "person"));
    auto& attribute = dynamic_cast<TOraAnyData&>(person->GetAttrAsObject("a"));
    attribute.SetAsString("x");
    EXPECT_FALSE(person->GetIsNull());
    EXPECT_EQ(stored(attribute), "ANYDATA('x')");
    auto empty = MakeRef<TOraObject>(Connection.SvcCtx(), TRef<TOraType>(person->OraType()));
    empty->SetAttrIsNull("a", false);
    // copy still holds 'text' from above. Taking over an attribute that has no contents must make
    // it NULL.
    copy->Assign(empty->GetAttrAsObject("a"));
    EXPECT_TRUE(copy->GetIsNull());
}

TEST_P(OraObjects, RefsLeadToObjectsAndTravel) {
    Run("create table r(v ref addr)");
    Run("insert into r values (new_ref(addr('Main', 5, null)))");
    Run("insert into r values (null)");
    TQuery query(Connection, "select v from r");
    auto& ref = query.Value<TOraRef>();
    // The object isn't fetched along with the REF. Asking for an attribute is enough to get it,
    // without a call of Pin.
    EXPECT_FALSE(ref.IsPinned());
    EXPECT_EQ(ref.GetAttrAsString("street"), "Main");
    auto copy = MakeRef<TOraRef>(Connection.SvcCtx(), TRef<TOraType>(ref.OraType()));
    EXPECT_TRUE(copy->GetIsNull());
    // A NULL REF leads to no object, so pinning it is an error.
    EXPECT_THROW(copy->Pin(), EError);
    copy->Assign(ref);
    EXPECT_EQ(copy->GetAttrAsInteger("no"), 5);
    Send("insert into r values (:v)", *copy);
    EXPECT_EQ(Ask("select count(*) from r where v is not null"), "2");
    copy->SetIsNull(true);
    EXPECT_TRUE(copy->GetIsNull());
    // The second row holds the NULL. It was fetched by the query opened before the copy was
    // inserted.
    query.Rows.GetNextRecord();
    EXPECT_TRUE(query.Value<TOraRef>().GetIsNull());
}

TEST_P(OraObjects, ParametersBringObjectsBack) {
    Run("create procedure move(who in out person, moved out addr, old in addr) is begin moved := old; end;");
    TOCICommand command;
    command.SetConnection(&Connection);
    command.CreateProcCall("move");
    // The index follows the parameters of the procedure: 0 is who, 1 is moved, 2 is old.
    // CreateValueObjects runs at every call and has to keep what is there, or the name set on
    // object 0 would be gone when the note is set.
    auto object = [&](size_t i) -> TOraObject& {
        command.Params()[i].CreateValueObjects();
        return dynamic_cast<TOraObject&>(*command.Params()[i].GetItemObject(0));
    };
    // The same command runs twice, so the second street shows that the output of the first run is
    // replaced.
    for (const char* street : {"Main", "Hill"}) {
        object(0).SetAttrAsString("name", "Ann");
        object(0).GetAttrAsLob("note").SetAsString(street);
        object(2).SetAttrAsString("street", street);
        command.Execute();
        EXPECT_EQ(object(1).GetAttrAsString("street"), street);
        EXPECT_EQ(object(0).GetAttrAsString("name"), "Ann");
        EXPECT_EQ(object(0).GetAttrAsLob("note").GetAsString(), street);
    }
    // The NULL goes in as old and comes out as moved, which held 'Hill' before. Both the object
    // and the parameter have to say so.
    object(2).SetIsNull(true);
    command.Execute();
    EXPECT_TRUE(object(1).GetIsNull());
    EXPECT_TRUE(command.Params()[1].GetItemNull(0));
}

TEST_P(OraObjects, EmbeddedObjectsAreParametersToo) {
    Run("create type place as object (name varchar2(40), plan clob)");
    Run("create type trip as object (goal place)");
    Run("create table places (v place)");
    auto trip = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "trip"));
    trip->SetAttrAsString("goal.name", "Rome");
    trip->GetAttrAsLob("goal.plan").SetAsString("on foot");
    // goal is the object inside trip. It's bound like any value, and what the server returns is
    // then read through trip.
    TOraObject& goal = trip->GetAttrAsObject("goal");
    Send("insert into places values (:v)", goal);
    EXPECT_EQ(Ask("select object_text(v) from places"), "PLACE('Rome', 'on foot')");
    Send("begin :v := place('Oslo', null); end;", goal, pdInputOutput);
    EXPECT_EQ(trip->GetAttrAsString("goal.name"), "Oslo");
    // 'on foot' was set before the call. The returned object has no plan, so the former text must
    // not be left over.
    EXPECT_TRUE(trip->GetAttrIsNull("goal.plan"));
    Send("begin :v := null; end;", goal, pdOutput);
    EXPECT_TRUE(trip->GetAttrIsNull("goal"));
    // goal is NULL from the call before, and an output has to make it an object again inside trip.
    Send("begin :v := place('Bonn', null); end;", goal, pdOutput);
    EXPECT_EQ(trip->GetAttrAsString("goal.name"), "Bonn");
}

TEST_P(OraObjects, AttributesStandWhereTheCallInterfacePutsThem) {
    Run("create type placed as object (a number, b varchar2(10), c number, d integer, e number)");
    // Gives the offset of each attribute and, at the end, the size of the whole value.
    auto offsets = [](TOCIConnection& connection) {
        auto type = TOraType::Get(connection.SvcCtx(), "placed");
        std::vector<int32_t> result;
        for (auto& attribute : type->Attributes) result.push_back(attribute->Offset);
        result.push_back(type->DataSize);
        return result;
    };
    // A number takes 22 bytes and the text 8, laid out without gaps: b begins at 22 and c at 30.
    EXPECT_EQ(offsets(Connection), (std::vector<int32_t>{0, 22, 30, 52, 74, 96}));

    // This has to be set before the client connects. With the library the text is aligned to 8
    // bytes, so b moves from 22 to 24 and all that follows moves by 2 as well.
    setenv("OCIDLL", CLIENT_LIBRARY, 1);
    TOCIConnection client;
    client.Server = Server.Address();
    client.Username = Server.User();
    client.Password = Server.Password();
    client.Connect();
    EXPECT_EQ(offsets(client), (std::vector<int32_t>{0, 24, 32, 54, 76, 98}));
    client.Disconnect();
}

TEST_P(OraObjects, TypesAreDescribedOnceAndOutliveTheirSession) {
    auto trips = [&] { return std::stoll(Ask("select to_char(round_trips) from standin")); };
    auto type = TOraType::Get(Connection.SvcCtx(), "scott.Person");
    EXPECT_EQ(type->Name, "SCOTT.PERSON");
    EXPECT_EQ(type->Attribute(4).ObjectType, TRef<TObjectType>(type));  // it refers to itself
    // The name without its schema leads to the very same description.
    EXPECT_EQ(TOraType::Get(Connection.SvcCtx(), "PERSON"), type);
    // Asking for the count costs round trips itself, and cost is how many. If before is 10 and
    // cost is 1, the next answer is 12 after two more questions, unless Get has asked the server
    // too.
    int64_t before = trips(), cost = trips() - before;
    EXPECT_EQ(TOraType::Get(Connection.SvcCtx(), "PERSON"), type);
    EXPECT_EQ(trips(), before + 2 * cost);
    EXPECT_THROW(TOraType::Get(Connection.SvcCtx(), "NONE"), EOraError);
    EXPECT_EQ(TOraType::Get(Connection.SvcCtx(), "sys.xmltype")->DataType, fdtXML);
    EXPECT_EQ(TOraType::Get(Connection.SvcCtx(), "phones")->Size, 3);

    // Ten thousand rows ask no more than ten.
    Run("create table many(v addr)");
    Run("insert into many select addr('s', level, null) from dual connect by level <= 10000");
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetSQL("select v from many");
    rows.SetProp(TQVRecordSet::PropFetchAll, true);
    before = trips();
    rows.Open();
    // The limit is far below the number of rows, so describing the type or fetching objects one by
    // one would be noticed.
    EXPECT_LT(trips() - before, 45);
    int64_t sum = 0;
    for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
        TVariant no = rows.GetFieldAsVariant(rows.FieldByName("V.NO"), rows.CurrentRecord());
        sum += no.AsInt64();
    }
    // The sum of 1 to 10000 is 10000 * 10001 / 2, so no row was lost or read twice.
    EXPECT_EQ(sum, 50005000);
    rows.Close();

    // Another type of the same name is another type.
    Run("drop table many");
    Run("drop type addr");
    Run("create type addr as object (zip number)");
    Run("create table few(v addr)");
    Run("insert into few values (addr(12345))");
    TQuery query(Connection, "select v from few");
    EXPECT_EQ(query.Value<TOraObject>().GetAttrAsInteger("zip"), 12345);

    // A value goes on in the next session.
    auto home = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "addr"));
    home->SetAttrAsInteger("zip", 1);
    Connection.Disconnect();
    // The value still exists but can't be used until it's given the handles of the new session
    // below.
    EXPECT_THROW(home->GetAttrAsInteger("zip"), EError);
    Connection.Connect();
    home->SetSvcCtx(Connection.SvcCtx());
    // The attribute is written again before the value is sent, and the 2 is what has to arrive.
    home->SetAttrAsInteger("zip", 2);
    Run("delete from few");
    Send("insert into few values (:v)", *home);
    EXPECT_EQ(Ask("select object_text(v) from few"), "ADDR(2)");
}

TEST_P(OraObjects, ATypeMadeAnewIsReadAsItIsNow) {
    Run("create type part as object (a number)");
    // With this the first description, which has one attribute, is known to the session before the
    // type is replaced.
    EXPECT_EQ(TOraType::Get(Connection.SvcCtx(), "part")->Attributes.size(), 1u);
    Run("drop type part");
    Run("create type part as object (a number, b varchar2(10))");
    Run("create type whole as object (p part, n number)");
    Run("create table w(v whole)");
    Run("insert into w values (whole(part(1, 'text'), 2))");
    TQuery query(Connection, "select v from w");
    // b exists only in the new type, and part is reached here through whole, not by its own name.
    EXPECT_EQ(query.Value<TOraObject>().GetAttrAsString("p.b"), "text");
    EXPECT_EQ(query.Value<TOraObject>().GetAttrAsInteger("n"), 2);

    // So are those that stand by themselves in another one: an element, and what a REF leads to.
    for (const char* attributes : {"(a number, b number)", "(b number, a number)"}) {
        Run(std::string("create type coin as object ") + attributes);
        Run("create type coins as table of coin");
        Run("create type purse as object (coins coins, first_ ref coin)");
        // In the first round this makes the old descriptions known, so the second one has
        // something outdated to get rid of.
        TOraType::Get(Connection.SvcCtx(), "purse");
        // In the second list the first name is b. The types of that round are kept for the table
        // below, and those of the first one are dropped, users before what they use.
        if (attributes[1] == 'b') break;
        for (const char* type : {"purse", "coins", "coin"}) Run(std::string("drop type ") + type);
    }
    Run("create table purses(v purse)");
    Run("insert into purses values (purse(coins(coin(1, 2)), new_ref(coin(3, 4))))");
    TQuery purses(Connection, "select v from purses");
    // The type now has b first, so coin(1, 2) has 1 in b. By the old order the answer would be 2.
    EXPECT_EQ(purses.Value<TOraObject>().GetAttrAsInteger("coins[0].b"), 1);
    EXPECT_EQ(purses.Value<TOraObject>().GetAttrAsInteger("first_.a"), 4);
    auto purse = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "purse"));
    purse->SetAttrAsInteger("coins[0].b", 5);
    Send("update purses set v = :v", *purse);
    EXPECT_EQ(Ask("select object_text(v) from purses"), "PURSE(COINS(COIN(5, NULL)), NULL)");

    // Where only the value tells of it, no attribute is taken for another one.
    Run("create type bill as object (a number, b number) not final");
    Run("create type bills as table of bill");
    // bills itself isn't dropped below, so its description still has the elements in the order a,
    // b.
    TOraType::Get(Connection.SvcCtx(), "bills");
    Run("drop type bill");
    Run("create type bill as object (b number, a number) not final");
    Run("create table b(v bills)");
    Run("insert into b values (bills(bill(1, 2)))");
    TQuery bills(Connection, "select v from b");
    // An error is wanted here: read in the old order, b would give 2, where 1 is stored.
    EXPECT_THROW(bills.Value<TOraArray>().GetAttrAsInteger("[0].b"), EError);

    // The dictionary has only names: by them this type contains itself.
    Run("create type ring as object (a number)");
    Run("create type band as varray(3) of ring");
    Run("drop type ring");
    Run("create type ring as object (b band)");
    // Following ring to band and back to ring would have no end, so it must be noticed and
    // refused.
    EXPECT_THROW(TOraType::Get(Connection.SvcCtx(), "ring"), EError);
}

// Whichever of them is read first.
TEST_P(OraObjects, TypesLeadBackToThemselvesThroughRefs) {
    // A type without a body comes first so that others can refer to it, and it's completed once
    // they exist. dept and emp need each other, and kid needs its own table.
    for (const char* sql :
         {"create type dept", "create type emp as object (name varchar2(20), dept ref dept, tel phones)",
          "create type emps as table of emp", "create or replace type dept as object (title varchar2(20), emps emps)",
          "create type seat as object (who emp, no number(5))", "create type kid",
          "create type kids as table of ref kid",
          "create or replace type kid as object (name varchar2(20), kids kids)"})
        Run(sql);
    std::string last = "varchar2(20)";  // many types in a row
    for (int i = 0; i < 110; ++i) {
        // link0 holds a text and each further type a REF to the one before, so asking for link109
        // leads through 110 types.
        Run(Format("create type link%d as object (next %s)", i, last));
        last = Format("ref link%d", i);
    }
    Run("create table seats(v seat)");
    Run("insert into seats values (seat(emp('Ann', new_ref(dept('Sales', emps(emp('Bob', null, phones('1'))))), "
        "phones('2', '3')), 4))");
    for (const char* first : {"emp", "emps", "dept", "seat", "kid", "kids", "link109"}) {
        SCOPED_TRACE(first);
        // A new session knows no types yet, so the one named by first really is the first to be
        // described.
        Connection.Disconnect();
        Connection.Connect();
        TOraType::Get(Connection.SvcCtx(), first);
        TQuery query(Connection, "select v from seats");
        auto& seat = query.Value<TOraObject>();
        EXPECT_EQ(seat.GetAttrAsString("who.tel[1]"), "3");
        // One path through an object, a REF, a collection and a collection inside of its element;
        // a type left half described would break it somewhere.
        EXPECT_EQ(seat.GetAttrAsString("who.dept.emps[0].tel[0]"), "1");
        EXPECT_EQ(seat.GetAttrAsInteger("no"), 4);
        TOCIConnection client;
        client.Server = Server.Address();
        client.Username = Server.User();
        client.Password = Server.Password();
        setenv("OCIDLL", CLIENT_LIBRARY, 1);
        client.Connect();
        TOraType::Get(client.SvcCtx(), first);
        // The type found through emp and the one found by name have to be one and the same, not
        // two equal descriptions.
        EXPECT_EQ(TOraType::Get(client.SvcCtx(), "emp")->Attribute(1).ObjectType,
                  TRef<TObjectType>(TOraType::Get(client.SvcCtx(), "dept")));
        client.Disconnect();
    }

    // Of a REF that leads nowhere nothing stays behind.
    Run("create type gone as object (n number)");
    Run("create type holder as object (n number, r ref gone)");
    Run("drop type gone");
    // The second try has to fail like the first, and not find a holder whose description was left
    // incomplete.
    for (int i = 0; i < 2; ++i) EXPECT_THROW(TOraType::Get(Connection.SvcCtx(), "holder"), EOraError);
    Run("create type gone as object (n number)");
    // Once gone exists again the same name works, so the earlier failure isn't remembered either.
    EXPECT_EQ(TOraType::Get(Connection.SvcCtx(), "holder")->Attribute(1).ObjectType->Attributes.size(), 1u);
}

TEST_P(OraObjects, StructuresInsideEmbeddedObjectsAreValuesToo) {
    Run("create type house as object (rooms numbers, owner person, plan nclob)");
    Run("create type street as object (house house, no number)");
    Run("create table streets(v street)");
    auto street = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "street"));
    // rooms lies inside an embedded object and is created by this path. Index 0 is skipped and
    // stored as NULL.
    street->SetAttrAsInteger("house.rooms[1]", 7);
    street->SetAttrAsString("house.owner.name", "Ann");
    street->GetAttrAsLob("house.plan").SetAsString("\xE2\x82\xAC");
    // The value and its copy have to store the same, with the collection, the inner person and the
    // unsent plan.
    for (auto& value : {street, street->MakeCopy()}) {
        Run("delete from streets");
        Send("insert into streets values (:v)", *value);
        EXPECT_EQ(Ask("select object_text(v) from streets"),
                  "STREET(HOUSE(NUMBERS(NULL, 7), PERSON('Ann', NULL, NULL, NULL, NULL, NULL, NULL, NULL), "
                  "'\xE2\x82\xAC'), NULL)");
        TQuery query(Connection, "select v from streets");
        EXPECT_EQ(query.Value<TOraObject>().GetAttrAsInteger("house.rooms[1]"), 7);
        EXPECT_EQ(query.Value<TOraObject>().GetAttrAsString("house.owner.name"), "Ann");
        EXPECT_EQ(query.Value<TOraObject>().GetAttrAsLob("house.plan").GetAsString(), "\xE2\x82\xAC");
    }

    // The image of this one would be that of a NULL.
    Run("create type lot as object (home addr, no number)");
    Run("create type area as object (lot lot, no number)");
    Run("create table areas(v area)");
    Run("insert into areas values (area(lot(null, 5), 6))");
    TQuery query(Connection, "select v from areas");
    auto& area = query.Value<TOraObject>();
    EXPECT_TRUE(area.GetAttrIsNull("lot.home"));
    EXPECT_EQ(area.GetAttrAsInteger("lot.no"), 5);
    // The server's row can be read, but lot with its NULL home can't be sent back. The message has
    // to name HOME, so the caller knows which attribute to fill.
    try {
        Send("update areas set v = :v", area);
        ADD_FAILURE();
    } catch (const EOraError& e) { EXPECT_NE(std::string_view(e.what()).find("HOME"), std::string_view::npos); }
    // With one value set, home is no longer NULL, and the same update goes through.
    area.SetAttrAsInteger("lot.home.no", 1);
    Send("update areas set v = :v", area);
    EXPECT_EQ(Ask("select object_text(v) from areas"), "AREA(LOT(ADDR(NULL, 1, NULL), 5), 6)");
}

TEST_P(OraObjects, RowsAreReadOnInTheNextSession) {
    Run("create table homes(v addr)");
    Run("insert into homes values (addr('Main', 1, null))");
    // The query is run with and without Prepare, as a prepared one has already been described in
    // the session that then ends.
    for (bool prepared : {false, true}) {
        SCOPED_TRACE(prepared);
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        rows.SetSQL("select v from homes");
        if (prepared) rows.Prepare();
        auto street = [&] {
            rows.GetNextRecord();
            return rows.GetFieldAsVariant(rows.FieldByName("V.STREET"), rows.CurrentRecord()).AsText();
        };
        rows.Open();
        EXPECT_EQ(street(), "Main");
        Connection.Disconnect();
        Connection.Connect();
        // The record set was open when its session ended. Reopen has to run the query in the new
        // one and read the objects there from the first row on.
        rows.Reopen();
        EXPECT_EQ(street(), "Main");
        rows.Close();
        Connection.Disconnect();
        Connection.Connect();
        // This time the set was closed before the session changed, and a plain Open has to do.
        rows.Open();
        EXPECT_EQ(street(), "Main");
        rows.Close();
    }
}

}  // namespace lumaris
