// What a copy has, and what it doesn't need afterwards.
#include <functional>

#include "Session.h"

namespace lumaris {

// Values are copied between objects, collections, REFs and ANYDATA, within one session and across
// two, and both sides are looked at afterwards. Mostly a source is filled by its attributes,
// assigned to a target, and the target is bound as :v and compared by the text that object_text
// gives for the stored row, so what reaches the server counts and not just what the getters say.
// Targets are often filled before or used again, because remains of an earlier value show only
// then. A test that opens a second session closes it itself, once the queries on it are out of
// scope.
TEST_P(OraObjects, ACopyKeepsNothingOfWhatWasThere) {
    auto make = [&](const char* name) {
        auto type = TOraType::Get(Connection.SvcCtx(), name);
        return NewOraObject(type->DataType, Connection.SvcCtx(), type);
    };
    // The column has the type under test, so the table is made for one call and dropped again;
    // otherwise the name s would be taken at the next call.
    auto stored = [&](const std::string& type, TOraObject& value) {
        Run("create table s(v " + type + ")");
        Send("insert into s values (:v)", value);
        std::string text = Ask("select object_text(v) from s");
        Run("drop table s");
        return text;
    };
    auto numbers = make("numbers"), none = make("numbers");
    for (int i = 0; i < 3; ++i) static_cast<TOraArray&>(*numbers).SetItemAsInteger(i, i + 1);
    none->SetIsNull(true);
    numbers->Assign(*none);
    EXPECT_TRUE(numbers->GetIsNull());
    // Setting an item ends the NULL state. Had the three old elements merely been hidden,
    // NUMBERS(9, 2, 3) would be stored here.
    static_cast<TOraArray&>(*numbers).SetItemAsInteger(0, 9);
    EXPECT_EQ(stored("numbers", *numbers), "NUMBERS(9)");

    // Neither do attributes come back that were there before an object became NULL.
    auto person = make("person"), other = make("person");
    person->SetAttrAsString("home.street", "Main");
    other->SetAttrAsString("name", "Bob");
    // Only the name was set in other, so its home is NULL, and copying it has to clear the street
    // in person as well.
    person->GetAttrAsObject("home").Assign(other->GetAttrAsObject("home"));
    person->SetAttrAsInteger("home.no", 7);
    EXPECT_EQ(stored("person", *person), "PERSON(NULL, ADDR(NULL, 7, NULL), NULL, NULL, NULL, NULL, NULL, NULL)");
    person->SetAttrIsNull("home", true);
    // Writing since brings home back to life, but the 7 that stood in no before must not come back
    // with it.
    person->SetAttrAsDateTime("home.since", {36526});
    EXPECT_TRUE(person->GetAttrIsNull("home.no"));

    // A source may have nothing but what waits to be sent.
    auto note = make("person");
    note->GetAttrAsLob("note").SetAsString("text");
    // person still has a home from the lines above. The copy replaces the whole value, so seven
    // attributes are NULL and just the unsent text is left.
    person->Assign(*note);
    EXPECT_EQ(stored("person", *person), "PERSON(NULL, NULL, NULL, NULL, NULL, NULL, NULL, 'text')");
    person->Assign(*make("person"));
    EXPECT_TRUE(person->GetIsNull());
}

TEST_P(OraObjects, CollectionsInsideOfAnObjectAreEmptiedWithIt) {
    auto type = TOraType::Get(Connection.SvcCtx(), "team");
    auto team = MakeRef<TOraObject>(Connection.SvcCtx(), type), note = MakeRef<TOraObject>(Connection.SvcCtx(), type);
    note->GetAttrAsObject("lead").GetAttrAsLob("note").SetAsString("text");
    // The order counts: the first way copies a note with text and the rest leave none. As team is
    // used again, the second round also shows that the text of the first one is gone.
    const std::function<void()> ways[] = {
        [&] { team->Assign(*note); },
        [&] { team->SetIsNull(true); },
        [&] { team->SetAttrIsNull("lead", true); },
        [&] {
            team->GetAttrAsObject("lead").Assign(
                *MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "person")));
        },
    };
    for (const auto& empty : ways) {
        // Three elements are written and later one, so that old ones at index 1 or 2 would show up
        // in the stored text.
        for (int i = 0; i < 3; ++i) {
            team->SetAttrAsString("lead.tel[" + std::to_string(i) + "]", "old");
            team->SetAttrAsString("lead.old[" + std::to_string(i) + "].street", "old");
        }
        empty();
        team->SetAttrAsString("lead.tel[0]", "new");
        // The street of this element was "old" before. ADDR(NULL, 5, NULL) is expected, so an
        // element made again must not take over the attributes of its predecessor.
        team->SetAttrAsInteger("lead.old[0].no", 5);
        Run("create table s(v team)");
        Send("insert into s values (:v)", *team);
        // The loop variable is a reference into the array, so its address equals ways in the first
        // round alone, the one whose source has a note.
        const std::string end = &empty == ways ? "'text'), NULL)" : "NULL), NULL)";
        EXPECT_EQ(Ask("select object_text(v) from s"),
                  "TEAM(PERSON(NULL, NULL, PHONES('new'), ADDRS(ADDR(NULL, 5, NULL)), NULL, NULL, NULL, " + end);
        Run("drop table s");
    }
}

TEST_P(OraObjects, AnObjectOfASubtypeKeepsItsAttributes) {
    Run("create type worker under person (salary number)");
    // In firm a worker is embedded as owner, which gives a source that is a part of another object
    // and not a value of its own.
    Run("create type firm as object (owner worker, staff addrs)");
    Run("create table teams(v team)");
    auto make = [](TOCIConnection& connection, const char* type) {
        return MakeRef<TOraObject>(connection.SvcCtx(), TOraType::Get(connection.SvcCtx(), type));
    };
    auto stored = [&](TOraObject& value) {
        Run("delete from teams");
        Send("insert into teams values (:v)", value);
        return Ask("select object_text(v) from teams");
    };
    constexpr const char* expected = "TEAM(WORKER('Ann', NULL, NULL, NULL, NULL, NULL, NULL, NULL, 5), NULL)";

    TOCIConnection other;
    // The second session has the opposite Unicode setting, so copying from foreign has to cope
    // with both a different session and different text.
    Connect(other, !GetParam().Unicode);
    auto worker = make(Connection, "worker"), foreign = make(other, "worker"), firm = make(Connection, "firm");
    // The pointers own nothing; worker, foreign and firm above must stay alive as long as the loop
    // runs.
    TOraObject* sources[] = {worker.Get(), foreign.Get(), &firm->GetAttrAsObject("owner")};
    for (TOraObject* source : sources) {
        source->SetAttrAsString("name", "Ann");
        source->SetAttrAsInteger("salary", 5);
        auto team = make(Connection, "team");
        // lead is declared as person. The copy has to take over the type of the source too, or
        // salary, the ninth attribute, would be lost and PERSON stored instead of WORKER.
        team->GetAttrAsObject("lead").Assign(*source);
        EXPECT_EQ(stored(*team), expected) << source - sources[0];
    }
    {
        TQuery query(Connection, "select v from teams");
        auto& team = query.Value<TOraObject>();
        EXPECT_EQ(stored(*team.MakeCopy()), expected);
        // It goes with what it was.
        team.SetAttrIsNull("lead", true);
        // Writing into the NULL lead makes an instance of the declared type: a PERSON with eight
        // attributes, without the salary of the former WORKER.
        team.SetAttrAsString("lead.name", "Bob");
        EXPECT_EQ(stored(team), "TEAM(PERSON('Bob', NULL, NULL, NULL, NULL, NULL, NULL, NULL), NULL)");

        // One that may have subtypes too.
        Run("create type clerk under person (desk number) not final");
        auto clerk = make(Connection, "clerk");
        clerk->SetAttrAsInteger("desk", 7);
        team.GetAttrAsObject("lead").Assign(*clerk);
        EXPECT_EQ(stored(team), "TEAM(CLERK(NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, 7), NULL)");
    }
    other.Disconnect();
}

TEST_P(OraObjects, AValueBecomesACopyOfItsOwnPart) {
    Run("insert into t values (1, person('Ann', null, null, null, new_ref(person('Bob', addr('Hill', 9, null), null, "
        "null, null, null, null, null)), null, null, null))");
    TQuery query(Connection, "select v from t");
    auto& v = query.Value<TOraObject>();
    // The source belongs to the target. Assign has to get hold of Bob before it clears v, since
    // the REF that leads to him goes with the old contents.
    v.Assign(v.GetAttrAsRef("boss"));
    EXPECT_EQ(v.GetAttrAsString("name"), "Bob");
    EXPECT_EQ(v.GetAttrAsString("home.street"), "Hill");
}

TEST_P(OraObjects, ACopyOutlivesTheOtherSession) {
    TOCIConnection other;
    Connect(other, GetParam().Unicode);
    other.ExecuteInternalSQL("create type worker under person (wage number)");
    Run("insert into t values (1, worker('Ann', addr('Main', 5, null), phones('1'), addrs(addr('Old', 1, null)), null, "
        "xmltype('<a/>'), sys.anydata.convertobject(addr('Any', 2, null)), 'text', 12))");
    // Without the commit the other session wouldn't see the row.
    Run("commit");
    auto to = [&](const char* name) {
        auto type = TOraType::Get(Connection.SvcCtx(), name);
        return NewOraObject(type->DataType, Connection.SvcCtx(), type);
    };
    auto person = to("person"), addresses = to("addrs"), any = to("sys.anydata");
    {
        // The query and its value end with this block, before the session does. The three targets
        // were made for Connection and are all that remains.
        TQuery query(other, "select v from t");
        auto& v = query.Value<TOraObject>();
        person->Assign(v);
        addresses->Assign(v.GetAttrAsArray("old"));
        any->Assign(v.GetAttrAsObject("a"));
    }
    other.Disconnect();
    // By now the other session is closed, so a LOB, document or ANYDATA that still leaned on it
    // would fail while being sent.
    Send("insert into t values (2, :v)", *person);
    EXPECT_EQ(Ask("select object_text(v) from t where id = 2"),
              "WORKER('Ann', ADDR('Main', 5, NULL), PHONES('1'), ADDRS(ADDR('Old', 1, NULL)), NULL, XMLTYPE(<a/>), "
              "ANYDATA(ADDR('Any', 2, NULL)), 'text', 12)");
    EXPECT_EQ(addresses->GetAttrAsString("[0].street"), "Old");
    EXPECT_EQ(static_cast<TOraAnyData&>(*any).GetAsOraObject().GetAttrAsInteger("no"), 2);
}

TEST_P(OraObjects, ATypeOfTheSameNameIsNotTheSameType) {
    Run("create type marks as table of number");
    // marks is made with the first description, a table of numbers, and holds on to it while the
    // type is dropped and made again with text elements.
    auto marks = MakeRef<TOraNestTable>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "marks"));
    marks->SetItemAsInteger(0, 1);
    Run("drop type marks");
    Run("create type marks as table of varchar2(20)");
    Run("create table m(v marks)");
    Run("insert into m values (marks('text'))");
    Run("commit");
    TOCIConnection other;
    Connect(other, GetParam().Unicode);
    // Connection has already described the old type, while the other session meets just the new
    // one. Under both the copy must be refused in either direction, although the names are equal.
    for (TOCIConnection* connection : {&Connection, &other}) {
        TQuery query(*connection, "select v from m");
        EXPECT_THROW(query.Value<TOraArray>().Assign(*marks), EError);
        EXPECT_THROW(marks->Assign(query.Value<TOraArray>()), EError);
    }
    other.Disconnect();
}

TEST_P(OraObjects, AnyDataNeedsNothingOfTheObjectPutIntoIt) {
    Run("create table a(v sys.anydata)");
    auto any = MakeRef<TOraAnyData>(Connection.SvcCtx());
    {
        auto person = MakeRef<TOraObject>(Connection.SvcCtx(), TOraType::Get(Connection.SvcCtx(), "person"));
        person->GetAttrAsLob("note").SetAsString("text");
        // The text in note hasn't been sent yet and person is released at the end of this block,
        // so ANYDATA has to take the text along by itself.
        any->SetAsOraObject(*person);
    }
    Send("insert into a values (:v)", *any);
    EXPECT_EQ(Ask("select object_text(v) from a"), "ANYDATA(PERSON(NULL, NULL, NULL, NULL, NULL, NULL, NULL, 'text'))");
}

TEST_P(OraObjects, LobsOfAnEndedSessionLeaveTheirCopiesAlone) {
    auto lob = MakeRef<TOraLob>(Connection.SvcCtx(), ltClob, true),
         copy = MakeRef<TOraLob>(Connection.SvcCtx(), ltClob, true);
    lob->CreateTemporary();
    lob->SetAsString("new");
    lob->WriteLob();
    // After this the contents have to be read from the server again, so the copy below can't be
    // made from memory and fails once the session is closed.
    lob->NeedRead();
    copy->SetAsString("old");
    Connection.Disconnect();
    try {
        copy->Assign(*lob);
        ADD_FAILURE();
    } catch (const EError& error) { EXPECT_STREQ(error.what(), "Session is not connected"); }
    // Assign has to fail before it touches the target, which keeps its old text.
    EXPECT_EQ(copy->GetAsString(), "old");
}

}  // namespace lumaris
