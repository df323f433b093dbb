// Objects, collections and opaque values through the entry points, against a server that
// reads every image it is given to the last byte.
#include <algorithm>

#include "Direct.h"
#include "oranet/ObjectInstances.h"
#include "oranet/SvcCtx.h"
#include "oravalues/Number.h"

namespace lumaris {

// The tests compare two views of a value: object_text, the server's own rendering, before and
// after the value went through the client. Type finds a description, Select brings an instance to
// the client and Send gives one back as a parameter.
class Objects : public Direct {
protected:
    // The base class connects first, since Run needs the session. A type has to exist before
    // others are built on it, so addr precedes addrs and person, person precedes worker, and the
    // tables come last.
    void SetUp() override {
        Direct::SetUp();
        for (const char* sql :
             {"create type addr as object (street varchar2(40), no number(5), since date)",
              "create type phones as varray(3) of varchar2(20)", "create type addrs as table of addr",
              "create type numbers as table of number",
              "create type everything as object (c char(3), v varchar2(300), n nvarchar2(20), i integer, "
              "d number(10,2), f binary_float, g binary_double, r raw(300), t date, ts timestamp, tz timestamp with "
              "time "
              "zone, ym interval year to month, ds interval day to second, l clob, b blob)",
              "create type person as object (name varchar2(20), home addr, tel phones, old addrs, boss ref person, "
              "doc xmltype, note clob) not final",
              "create type worker under person (salary number)", "create table p(id number, who person)",
              "create table e(id number, v everything)"})
            Run(sql);
    }

    // A failed lookup is recorded but does not stop the test, and the caller then gets whatever
    // the call left in the pointer.
    void* Type(std::string_view name, std::string_view schema = "SCOTT") {
        void* type = nullptr;
        EXPECT_EQ(S.Api.OCITypeByName(S.Env, S.Err, S.Svc, schema.data(), uint32_t(schema.size()), name.data(),
                                      uint32_t(name.size()), nullptr, 0, 10, 0, &type),
                  0)
            << S.ErrorText();
        return type;
    }
    // The first column of the first row.
    void* Select(std::string_view sql, void* type) {
        // Execute(0) runs the query without fetching, so the define is in place before the first
        // row arrives. A NULL column leaves the pointer null. The instance outlives the statement,
        // and the caller has to free it.
        TDirectStatement query(S, sql);
        EXPECT_EQ(query.Execute(0), 0) << S.ErrorText();
        void* instance = nullptr;
        void* define = query.Define(1, nullptr, 0, oci::TypeObject);
        S.Api.OCIDefineObject(define, S.Err, type, &instance, nullptr, nullptr, nullptr);
        // A positive result is accepted here, only a negative one is an error.
        EXPECT_GE(query.Fetch(), 0) << S.ErrorText();
        return instance;
    }
    // Runs a statement with one object as its parameter.
    void Send(std::string_view sql, void* type, void*& instance) {
        // The instance comes by reference because the bind is given the address of the caller's
        // pointer, not the object. A failed assertion leaves only this function, and the calling
        // test carries on.
        TDirectStatement statement(S, sql);
        void* bind = statement.Bind("1", nullptr, 0, oci::TypeObject);
        S.Api.OCIBindObject(bind, S.Err, type, &instance, nullptr, nullptr, nullptr);
        ASSERT_EQ(statement.Execute(), 0) << S.ErrorText();
    }
    void Free(void* instance) { S.Api.OCIObjectFree(S.Env, S.Err, instance, 1); }
    // Asking costs round trips too, so a difference between two calls includes the price of the
    // question.
    uint64_t RoundTrips() { return std::stoull(Ask("select to_char(round_trips) from standin")); }
};

// Each test runs against both kinds of server. The name becomes part of the test's name, so it may
// hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, Objects,
                         testing::Values(TServerKind{"Release19", {}}, TServerKind{"Release11", {"--level", "11"}}),
                         [](auto& info) { return info.param.Name; });

TEST_P(Objects, EveryKindOfAttributeSurvivesTheWayBack) {
    Run("insert into e values (1, everything('ab', 'caf\xC3\xA9', n'\xE4\xBD\xA0', 7, -12.5, 1.5, -0.1, "
        "hextoraw('00FF'), "
        "date '2024-02-29', timestamp '2024-02-29 12:30:45.123456', timestamp '2024-02-29 12:30:45.5 +02:00', "
        "interval '3-4' year to month, interval '5 06:07:08.9' day to second, 'text', hextoraw('0102')))");
    // The server's text of the row it made itself is the yardstick for the copy sent back later.
    std::string before = Ask("select object_text(v) from e");
    void* instance = Select("select v from e", Type("EVERYTHING"));
    ASSERT_TRUE(instance);
    auto& object = *NetHandle<TNetADTInstance>(instance);
    // The indicators are read directly here and not through an entry point, so the image has to be
    // unpacked by hand.
    object.Unpack();
    int16_t* indicators = object.Indicators.data();
    // One indicator for the object and one for each of its 15 attributes, with 0 meaning not NULL.
    EXPECT_EQ(std::count(indicators, indicators + 16, 0), 16);
    Send("insert into e values (2, :1)", Type("EVERYTHING"), instance);
    EXPECT_EQ(Ask("select object_text(v) from e where id = 2"), before);

    // All attributes NULL, the object not.
    void* empty = nullptr;
    ASSERT_EQ(S.Api.OCIObjectNew(S.Env, S.Err, S.Svc, 108, Type("EVERYTHING"), nullptr, 10, 1, &empty), 0);
    void* structure = nullptr;
    S.Api.OCIObjectGetInd(S.Env, S.Err, empty, &structure);
    // A new object starts out NULL as a whole, which its first indicator says, and sent like this
    // it becomes a NULL column.
    EXPECT_EQ(Load<int16_t>(structure), -1);
    Send("insert into e values (3, :1)", Type("EVERYTHING"), empty);
    EXPECT_EQ(Ask("select 'x' from e where id = 3 and v is null"), "x");
    // The structure is the object's live indicators and not a copy: clearing the first makes the
    // object itself not NULL, while its attributes stay NULL.
    Store<int16_t>(structure, 0);
    Send("insert into e values (4, :1)", Type("EVERYTHING"), empty);
    EXPECT_EQ(Ask("select object_text(v) from e where id = 4").substr(0, 22), "EVERYTHING(NULL, NULL,");
    Free(empty);
    Free(instance);
}

// The time is given in a named region and has to come back with the offset that held at that
// moment, +06:30.
TEST_P(Objects, TimesInARegionKeepTheirMoment) {
    Run("create type event as object (moment timestamp with time zone)");
    Run("create table events (e event)");
    Run("insert into events values (event(from_tz(timestamp '2024-07-01 12:30:00', 'Asia/Yangon')))");
    void* instance = Select("select e from events", Type("EVENT"));
    std::string_view name = "MOMENT";
    // Attribute names are passed with their lengths, as parallel arrays with one entry for each
    // step of the path.
    uint32_t length = uint32_t(name.size());
    const void* names[] = {name.data()};
    int16_t isNull = -1;
    void* value = nullptr;
    ASSERT_EQ(S.Api.OCIObjectGetAttr(S.Env, S.Err, instance, nullptr, nullptr, names, &length, 1, nullptr, 0, &isNull,
                                     nullptr, &value, nullptr),
              0);
    int8_t hour = 0, minute = 0;
    // The value is the address of the slot, and the slot holds a pointer to the descriptor, hence
    // the extra load.
    S.Api.OCIDateTimeGetTimeZoneOffset(S.Env, S.Err, Load<void*>(value), &hour, &minute);
    // Joins both parts into one number: 6 * 100 + 30 = 630.
    EXPECT_EQ(hour * 100 + minute, 630);
    Send("insert into events values (:1)", Type("EVENT"), instance);
    Free(instance);
    // Both the row the server made and the one sent back must show the same local time and offset.
    EXPECT_EQ(Ask("select count(*) from events where object_text(e) like '%2024-07-01 12:30:00+06:30%'"), "2");
}

// The four rows differ in kind: everything filled in, an object with only NULL attributes, an
// instance of the subtype worker, and no object at all.
TEST_P(Objects, StructuresInsideEachOtherAreReadAndCopied) {
    Run("insert into p values (1, person('Ann', addr('Main', 5, date '2024-01-02'), phones('1','2'), "
        "addrs(addr('Old',1,null),null), new_ref(person('Bob',null,null,null,null,null,null)), "
        "xmltype('<a>\xE2\x82\xAC</a>'), 'text'))");
    Run("insert into p values (2, person(null, null, null, null, null, null, null))");
    Run("insert into p values (3, worker('Eve', addr(null, null, null), phones(), addrs(), null, null, null, 1000))");
    Run("insert into p values (4, null)");
    void* type = Type("PERSON");
    for (int id = 1; id <= 4; ++id) {
        std::string where = " where id = " + std::to_string(id);
        std::string before = Ask("select object_text(who) from p" + where);
        void* instance = Select("select who from p" + where, type);
        // A NULL column gives no instance, so there is nothing to copy or send.
        if (id == 4) {
            EXPECT_FALSE(instance);
            continue;
        }
        void* copy = nullptr;
        // The copy starts as a plain PERSON even when the source is a worker. The comparison of
        // texts below fails if the copy loses the subtype or its salary.
        S.Api.OCIObjectNew(S.Env, S.Err, S.Svc, 108, type, nullptr, 10, 1, &copy);
        ASSERT_EQ(S.Api.OCIObjectCopy(S.Env, S.Err, S.Svc, instance, nullptr, copy, nullptr, type, 10, 0), 0)
            << S.ErrorText();
        // Freed before the copy is used, so anything the copy still shared with the original would
        // show up in the next steps.
        Free(instance);
        Send("insert into p values (10, :1)", type, copy);
        Free(copy);
        EXPECT_EQ(Ask("select object_text(who) from p where id = 10"), before);
        // Row 10 is used again by the next round, and the query above has to find one row.
        Run("delete from p where id = 10");
    }
}

TEST_P(Objects, TypesAreDescribedOnce) {
    void* type = Type("PERSON");
    // The second call measures what one question costs. If the first returned 50 and a question
    // costs 2, the counter read next is 54, which is before + 2 * cost, provided that Type asked
    // the server nothing in between.
    uint64_t before = RoundTrips(), cost = RoundTrips() - before;
    EXPECT_EQ(Type("PERSON"), type);
    EXPECT_EQ(RoundTrips(), before + 2 * cost);
    // Under a second name too, and whoever asks for its id gets the same.
    EXPECT_EQ(Type("PERSON", ""), type);
    auto& known = *static_cast<TNetObjectType*>(type);
    // The lookup by id must give the very same object, not an equal one, because types are
    // compared by address.
    EXPECT_EQ(&known.Cache.GetTypeByOid(known.Oid, nullptr), &known);
    // Reads a two-byte attribute of a type or of one of its items. The value starts at 0, so a
    // failed call returns 0 and is reported with the attribute's number.
    auto get = [&](void* handle, uint32_t attribute) {
        uint16_t value = 0;
        EXPECT_EQ(S.Api.OCIAttrGet1(handle, oci::DescriptorParam, &value, nullptr, attribute, S.Err), 0) << attribute;
        return value;
    };
    EXPECT_EQ(get(type, oci::AttrTypeCode), 108);
    EXPECT_EQ(get(type, oci::AttrNumTypeAttrs), 7);
    EXPECT_EQ(get(Type("PHONES"), oci::AttrCollectionTypeCode), 247);
    EXPECT_EQ(get(Type("ADDRS"), oci::AttrCollectionTypeCode), 248);
    EXPECT_EQ(get(Type("XMLTYPE", "SYS"), oci::AttrTypeCode), 58);
    void* item = nullptr;
    // Items count from 1 and PERSON has seven, so the eighth gives NoData, which is not an error.
    // The fifth is boss, a reference, with type code 110.
    EXPECT_EQ(S.Api.OCIParamGet(type, oci::DescriptorParam, S.Err, &item, 8), oci::NoData);
    ASSERT_EQ(S.Api.OCIParamGet(type, oci::DescriptorParam, S.Err, &item, 5), 0);
    EXPECT_EQ(get(item, oci::AttrTypeCode), 110);
    // Points at itself so that it starts out not null. The check at the end then proves that the
    // failed call cleared it.
    void* missing = &missing;
    EXPECT_EQ(S.Api.OCITypeByName(S.Env, S.Err, S.Svc, "SCOTT", 5, "NONE", 4, nullptr, 0, 10, 0, &missing), -1);
    EXPECT_EQ(S.ErrorText(), "Object SCOTT.NONE does not exist.");
    EXPECT_FALSE(missing);

    // Dropped and made anew, it is another type.
    Run("create type changing as object (a number)");
    Run("create table c1 (v changing)");
    Run("insert into c1 values (changing(1))");
    // Looked up before the drop, so the client already knows a type under this name.
    void* old = Type("CHANGING");
    Run("drop type changing");
    Run("create type changing as object (a number, b number)");
    Run("create table c2 (v changing)");
    TDirectStatement query(S, "select v from c2");
    ASSERT_EQ(query.Execute(0), 0) << S.ErrorText();
    // The column of c2 has the type made second. Once its description has been read, the name must
    // lead to that type with its two attributes, and no longer to the one remembered.
    ASSERT_EQ(S.Api.OCIParamGet(query.Handle, oci::HandleStmt, S.Err, &item, 1), 0);
    void* name = nullptr;
    uint32_t size = 0;
    ASSERT_EQ(S.Api.OCIAttrGet1(item, oci::DescriptorParam, &name, &size, oci::AttrTypeName, S.Err), 0)
        << S.ErrorText();
    EXPECT_NE(Type("CHANGING"), old);
    EXPECT_EQ(get(Type("CHANGING"), oci::AttrNumTypeAttrs), 2);
}

// Neither coins nor purse is altered itself; they only refer to coin, one as its element and the
// other through a reference. Asking for them in a newer version must renew coin as well.
TEST_P(Objects, AnAlteredTypeBringsWhatItIsMadeOf) {
    Run("create type coin as object (a number, b number)");
    Run("create type coins as table of coin");
    Run("create type purse as object (first_ ref coin)");
    // Both are looked up before the change, so the client knows coin with its two attributes when
    // it is altered.
    auto& coins = *NetHandle<TNetObjectType>(Type("COINS"));
    auto& purse = *NetHandle<TNetObjectType>(Type("PURSE"));
    Run("alter type coin drop attribute a cascade");
    // A column tells that its type has another version now.
    for (const TNetTypeAttribute* attribute : {coins.Cache.GetTypeByOid(coins.Oid, nullptr, 2).Element.get(),
                                               purse.Cache.GetTypeByOid(purse.Oid, nullptr, 2).TopAttributes[0]}) {
        // Asserted and not just expected, because the next line reads the first entry.
        ASSERT_EQ(attribute->ObjectType->TopAttributes.size(), 1u);
        EXPECT_EQ(attribute->ObjectType->TopAttributes[0]->Name, "B");
    }
}

TEST_P(Objects, CollectionsGrowAndShrinkWithinTheirLimits) {
    // Makes an empty collection of the named type, which the caller has to free.
    auto make = [&](const char* type) {
        void* collection = nullptr;
        EXPECT_EQ(S.Api.OCIObjectNew(S.Env, S.Err, S.Svc, 122, Type(type), nullptr, 10, 1, &collection), 0);
        return collection;
    };
    auto size = [&](void* collection) {
        int32_t count = -1;
        S.Api.OCICollSize(S.Env, S.Err, collection, &count);
        return count;
    };
    const int16_t isNull = -1, notNull = 0;
    void* phones = make("PHONES");
    // A NULL element needs no value, only its indicator, and still counts towards the limit of
    // three.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(S.Api.OCICollAppend(S.Env, S.Err, nullptr, &isNull, phones), 0);
    EXPECT_EQ(S.Api.OCICollAppend(S.Env, S.Err, nullptr, &isNull, phones), -1);
    // Trimming more than there is must fail as a whole: the size is still 3 afterwards.
    EXPECT_EQ(S.Api.OCICollTrim(S.Env, S.Err, 4, phones), -1);
    EXPECT_EQ(size(phones), 3);
    // Deleting single elements is for nested tables, so a varray refuses it even at an index that
    // exists.
    EXPECT_EQ(S.Api.OCITableDelete(S.Env, S.Err, 0, phones), -1);

    void* numbers = make("NUMBERS");
    // Each element holds its own index, which makes a shift visible later.
    for (int i = 0; i < 9; ++i) {
        TOCINumberValue value = TOCINumber::FromInt(i);
        EXPECT_EQ(S.Api.OCICollAppend(S.Env, S.Err, &value, &notNull, numbers), 0);
    }
    EXPECT_EQ(S.Api.OCITableDelete(S.Env, S.Err, 4, numbers), 0);
    EXPECT_EQ(size(numbers), 8);
    int32_t exists = 0, next = -1;
    void *value = nullptr, *indicator = nullptr;
    S.Api.OCICollGetElem(S.Env, S.Err, numbers, 4, &exists, &value, &indicator);
    ASSERT_TRUE(exists);
    // Deletion leaves no gap: what followed moves down by one, so index 4 now holds the 5 that was
    // at index 5.
    EXPECT_EQ(TOCINumber::ToInt(OCINumberBytes(value)), 5);
    // Eight elements are left, at 0 to 7, so index 8 is just past the end.
    S.Api.OCICollGetElem(S.Env, S.Err, numbers, 8, &exists, &value, &indicator);
    EXPECT_FALSE(exists);
    S.Api.OCITableNext(S.Env, S.Err, 7, numbers, &next, &exists);
    EXPECT_FALSE(exists);
    // There is nothing after the last element. The variable started at -1, so the 7 was put there
    // by the call: it hands back the index it was given.
    EXPECT_EQ(next, 7);
    Free(phones);
    Free(numbers);
}

TEST_P(Objects, RefsLeadToTheirObjects) {
    Run("create table r (b ref addr)");
    Run("insert into r values (new_ref(addr('Main', 5, null)))");
    TDirectStatement query(S, "select b from r");
    ASSERT_EQ(query.Execute(0), 0);
    void* ref = nullptr;
    // The type passed with the define is ADDR, the type the reference points to.
    S.Api.OCIDefineObject(query.Define(1, nullptr, 0, oci::TypeRef), S.Err, Type("ADDR"), &ref, nullptr, nullptr,
                          nullptr);
    ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
    ASSERT_TRUE(ref);
    EXPECT_FALSE(S.Api.OCIRefIsNull(S.Env, ref));
    void *object = nullptr, *again = nullptr;
    // Pinning the same reference twice must give the same object and not a second copy, so both
    // callers would see each other's changes.
    ASSERT_EQ(S.Api.OCIObjectPin2(S.Env, S.Svc, S.Err, ref, nullptr, 3, 10, 1, &object), 0) << S.ErrorText();
    S.Api.OCIObjectPin2(S.Env, S.Svc, S.Err, ref, nullptr, 3, 10, 1, &again);
    EXPECT_EQ(object, again);
    const char* name = "NO";
    const void* names[] = {name};
    uint32_t length = 2;
    int16_t isNull = -1;
    void* value = nullptr;
    ASSERT_EQ(S.Api.OCIObjectGetAttr(S.Env, S.Err, object, nullptr, nullptr, names, &length, 1, nullptr, 0, &isNull,
                                     nullptr, &value, nullptr),
              0);
    EXPECT_EQ(isNull, 0);
    EXPECT_EQ(TOCINumber::ToInt(OCINumberBytes(value)), 5);
    Free(ref);
}

TEST_P(Objects, DocumentsAndAnyDataAreMadeAndRead) {
    std::string text = "<a>";
    // Every seventh step adds a character of three bytes and one of four, so the text is 55723
    // bytes long and has many places where a cut can split a character.
    for (int i = 0; i < 30000; ++i) text += i % 7 ? "x" : "\xE2\x82\xAC\xF0\x9F\x98\x80";
    text += "</a>";
    void* clob = S.Descriptor(oci::DescriptorLob);
    ASSERT_EQ(S.Api.OCILobCreateTemporary(S.Svc, S.Err, clob, 0, 1, 2, 1, 10), 0) << S.ErrorText();
    uint32_t amount = uint32_t(text.size());
    ASSERT_EQ(S.Api.OCILobWrite(S.Svc, S.Err, clob, &amount, 1, text.data(), amount, 0, nullptr, nullptr, 0, 1), 0);
    void* document = nullptr;
    ASSERT_EQ(S.Api.OCIXMLTypeCreateFromSrc(S.Svc, S.Err, 10, 2, clob, 0, &document), 0) << S.ErrorText();
    Run("create table x (d xmltype, a sys.anydata)");
    Send("insert into x values (:1, null)", Type("XMLTYPE", "SYS"), document);
    Free(document);
    document = Select("select d from x", Type("XMLTYPE", "SYS"));
    void* stream = S.Descriptor(oci::DescriptorXmlStream);
    ASSERT_EQ(S.Api.OCIPStreamFromXMLType(S.Err, stream, document, 0), 0) << S.ErrorText();
    // The piece is deliberately uneven: if the first read fills it, it ends one byte into a
    // character of four bytes. The pieces must still join to the same text.
    std::string back, piece(7001, '\0');
    // The size goes in as the room and comes back as the count. It starts at 1 only to enter the
    // loop; each piece is appended after its read, and a count of 0 ends the loop.
    for (int64_t size = 1; size > 0; back.append(piece, 0, size_t(size))) {
        size = int64_t(piece.size());
        ASSERT_EQ(S.Api.OCIPStreamRead(S.Err, stream, piece.data(), &size, 0), 0) << S.ErrorText();
    }
    EXPECT_EQ(back, text);
    int64_t left = int64_t(piece.size());
    // The stream that was read to its end is used again, which must drop the old document.
    EXPECT_EQ(S.Api.OCIPStreamFromXMLType(S.Err, stream, nullptr, 0), 0);  // no document: nothing to read
    EXPECT_EQ(S.Api.OCIPStreamRead(S.Err, stream, piece.data(), &left, 0), 0);
    // The size went in as 7001, so the 0 was set by the read.
    EXPECT_EQ(left, 0);
    S.Api.OCIDescriptorFree(stream, oci::DescriptorXmlStream);
    S.Api.OCIDescriptorFree(clob, oci::DescriptorLob);
    Free(document);
    EXPECT_EQ(S.Api.OCIXMLTypeCreateFromSrc(S.Svc, S.Err, 10, 3, clob, 0, &document), -1);

    void* any = nullptr;
    TOCINumberValue number = TOCINumber::FromInt(42);
    // A plain number is wrapped on the client: the value is a NUMBER of 22 bytes, and no type
    // description is needed for it.
    ASSERT_EQ(S.Api.OCIAnyDataConvert(S.Svc, S.Err, 2, nullptr, 10, nullptr, &number, 22, &any), 0) << S.ErrorText();
    Send("update x set a = :1", Type("ANYDATA", "SYS"), any);
    EXPECT_EQ(Ask("select object_text(a) from x"), "ANYDATA(42)");
    Free(any);
    // This time the server does the wrapping, around an object, so the client has to find out what
    // is inside.
    Run("update x set a = sys.anydata.convertobject(addr('Main', 5, null))");
    any = Select("select a from x", Type("ANYDATA", "SYS"));
    uint16_t code = 0;
    void *type = nullptr, *value = nullptr, *indicator = nullptr;
    uint32_t size = 0;
    ASSERT_EQ(S.Api.OCIAnyDataGetType(S.Svc, S.Err, any, &code, &type), 0) << S.ErrorText();
    EXPECT_EQ(code, 108);
    // The type found inside the value must be the object the lookup by name returns.
    EXPECT_EQ(type, Type("ADDR"));
    // Code and type are handed on from the call above, since the access has to name what it
    // expects to find.
    ASSERT_EQ(S.Api.OCIAnyDataAccess(S.Svc, S.Err, any, code, type, &indicator, &value, &size), 0) << S.ErrorText();
    ASSERT_TRUE(value && indicator);
    // As with any object, the first indicator stands for the whole: the address is there although
    // its last attribute is NULL.
    EXPECT_EQ(Load<int16_t>(indicator), 0);
    Free(any);
}

}  // namespace lumaris
