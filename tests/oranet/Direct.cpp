// Statements through the entry points against the stand-in database, at the levels of
// releases 11.1, 11.2, 19 and 23.
#include "Direct.h"

#include <cmath>

namespace lumaris {

struct TServerKind {
    const char* Name;
    std::vector<std::string> Options;
};

class Direct : public testing::TestWithParam<TServerKind> {
protected:
    TStandIn Server{GetParam().Options};
    TDirectSession S{Server};

    void SetUp() override { ASSERT_EQ(S.LogonStatus, 0) << S.ErrorText(); }
    void Run(std::string_view sql) {
        TDirectStatement statement(S, sql);
        ASSERT_EQ(statement.Execute(), 0) << sql << ": " << S.ErrorText();
    }
    // The first column of the first row as text.
    std::string Ask(std::string_view sql) {
        TDirectStatement query(S, sql);
        char text[4001] = {};
        int16_t indicator = 0;
        uint16_t length = 0;
        if (query.Execute() != 0) return S.ErrorText();
        query.Define(1, text, sizeof text, oci::TypeChar, &indicator, &length);
        int32_t status = query.Fetch();
        if (status < 0) return S.ErrorText();
        return indicator ? "NULL" : std::string(text, length);
    }
};

// A record as the layer above lays it out: values, indicators and lengths of all columns
// at one stride.
struct TRecord {
    int32_t Id;
    char Name[21];
    double Amount;
    uint8_t Born[7];
    uint8_t Seen[11];
    uint8_t Raw[8];
    uint8_t Big[22];
    double Ratio;
    int16_t Null[8];
    uint16_t Length[8];
};

struct TField {
    size_t Offset;
    int32_t Size;
    uint16_t Type;
};
constexpr TField Fields[] = {
    {offsetof(TRecord, Id), 4, oci::TypeInteger},       {offsetof(TRecord, Name), 21, oci::TypeChar},
    {offsetof(TRecord, Amount), 8, oci::TypeFloat},     {offsetof(TRecord, Born), 7, oci::TypeDate},
    {offsetof(TRecord, Seen), 11, oci::TypeTimeStampBytes}, {offsetof(TRecord, Raw), 8, oci::TypeRaw},
    {offsetof(TRecord, Big), 22, oci::TypeVarNum},      {offsetof(TRecord, Ratio), 8, oci::TypeBinaryDouble},
};

TEST_P(Direct, ArraysOfRecordsGoInAndComeBack) {
    Run("create table t (id number(10), name varchar2(20), amount number(12,2), born date, seen timestamp, "
        "bytes raw(8), big number, ratio binary_double)");
    constexpr uint32_t Count = 500;
    std::vector<TRecord> in(Count), out(Count);
    for (uint32_t i = 0; i < Count; ++i) {
        TRecord& r = in[i];
        std::memset(static_cast<void*>(&r), 0, sizeof r);
        r.Id = int32_t(i) - 250;
        r.Length[1] = uint16_t(snprintf(r.Name, sizeof r.Name, "row %u \xC3\xA9", i));
        r.Amount = i / 4.0;
        const uint8_t born[] = {120, uint8_t(100 + i % 100), uint8_t(1 + i % 12), 28, 24, 60, 1};
        std::memcpy(r.Born, born, 7);
        std::memcpy(r.Seen, born, 7);
        StoreBE<uint32_t>(&r.Seen[7], 1000 * (i + 1));
        r.Length[4] = 11;
        r.Raw[0] = uint8_t(i);
        r.Raw[1] = 0xFF;
        r.Length[5] = 2;
        r.Big[0] = 2;  // 100 * (i % 99 + 1)
        r.Big[1] = 0xC2;
        r.Big[2] = uint8_t(i % 99 + 2);
        r.Ratio = -1.0 / (i + 1);
        if (i % 7 == 3) for (int k = 1; k < 8; ++k) r.Null[k] = -1;
    }

    TDirectStatement insert(S, "insert into t values (:1, :2, :3, :4, :5, :6, :7, :8)");
    for (int k = 0; k < 8; ++k) {
        bool counted = k == 1 || k == 4 || k == 5;
        insert.Bind(std::to_string(k + 1), reinterpret_cast<uint8_t*>(&in[0]) + Fields[k].Offset,
                    Fields[k].Size, Fields[k].Type, &in[0].Null[k], counted ? &in[0].Length[k] : nullptr,
                    sizeof(TRecord));
    }
    ASSERT_EQ(insert.Execute(Count), 0) << S.ErrorText();
    EXPECT_EQ(insert.Attribute(oci::AttrRowCount), Count);

    // Rows that come ahead, by a request that leaves before they are decoded, and directly.
    for (uint32_t prefetch : {0u, 1u, 30u, 1000u}) {
        SCOPED_TRACE(prefetch);
        TDirectStatement query(S, "select * from t order by id");
        query.SetPrefetch(prefetch);
        ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
        ASSERT_EQ(query.Attribute(oci::AttrParamCount), 8u);
        uint32_t fetched = 0;
        std::fill(out.begin(), out.end(), TRecord{});
        for (int32_t status = 0; status == 0;) {
            uint32_t block = std::min(Count - fetched, fetched ? 60u : 25u);
            for (int k = 0; k < 8; ++k)
                query.Define(uint32_t(k + 1),
                             reinterpret_cast<uint8_t*>(&out[fetched % Count]) + Fields[k].Offset,
                             Fields[k].Size, Fields[k].Type, &out[fetched % Count].Null[k],
                             &out[fetched % Count].Length[k], sizeof(TRecord));
            status = query.Fetch(std::max(block, 1u));
            ASSERT_GE(status, 0) << S.ErrorText();
            fetched = query.Attribute(oci::AttrRowCount);
        }
        ASSERT_EQ(fetched, Count);
        for (uint32_t i = 0; i < Count; ++i) {
            const TRecord &a = in[i], &b = out[i];
            ASSERT_EQ(a.Id, b.Id);
            ASSERT_EQ(0, std::memcmp(a.Null, b.Null, sizeof a.Null)) << i;
            if (a.Null[1]) continue;
            ASSERT_EQ(std::string(a.Name, a.Length[1]), std::string(b.Name, b.Length[1]));
            ASSERT_EQ(a.Amount, b.Amount);
            ASSERT_EQ(0, std::memcmp(a.Born, b.Born, 7));
            ASSERT_EQ(0, std::memcmp(a.Seen, b.Seen, 11));
            ASSERT_EQ(b.Length[5], 2);
            ASSERT_EQ(0, std::memcmp(a.Raw, b.Raw, 2));
            ASSERT_EQ(0, std::memcmp(a.Big, b.Big, 3));
            ASSERT_EQ(a.Ratio, b.Ratio);
        }
    }
}

TEST_P(Direct, OneRoundTripServesASmallQuery) {
    TDirectStatement query(S, "select 42 as answer, 'abc' from dual");
    query.SetPrefetch(10);
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    Server.Stop();  // everything is here already
    void* column = nullptr;
    ASSERT_EQ(S.Api.OCIParamGet(query.Handle, oci::HandleStmt, S.Err, &column, 1), 0);
    const char* name = nullptr;
    uint32_t size = 0;
    S.Api.OCIAttrGet1(column, oci::DescriptorParam, &name, &size, oci::AttrName, S.Err);
    EXPECT_EQ(std::string(name, size), "ANSWER");
    EXPECT_EQ(S.Api.OCIParamGet(query.Handle, oci::HandleStmt, S.Err, &column, 3), oci::NoData);
    int64_t number = 0;
    query.Define(1, &number, 8, oci::TypeInteger);
    EXPECT_EQ(query.Fetch(5), 100);
    EXPECT_EQ(number, 42);
    EXPECT_EQ(query.Attribute(oci::AttrRowCount), 1u);
    EXPECT_EQ(query.Fetch(5), 100);
}

TEST_P(Direct, ErrorsLeaveTheConnectionUsable) {
    TDirectStatement late(S, "insert into late values (1)");
    EXPECT_EQ(late.Execute(), -1);
    EXPECT_EQ(S.ErrorCode(), 942);
    Run("create table late (id number)");
    EXPECT_EQ(late.Execute(), 0) << S.ErrorText();
    Run("create table u (id number(5) primary key, name varchar2(3) not null)");
    Run("insert into u values (1, 'a')");
    TDirectStatement twice(S, "insert into u values (1, 'b')");
    EXPECT_EQ(twice.Execute(), -1);
    EXPECT_EQ(S.ErrorCode(), 1);
    void* bind;
    EXPECT_EQ(S.Api.OCIBindByName(twice.Handle, &bind, S.Err, "x", 1, nullptr, 0, 1, nullptr, nullptr,
                                  nullptr, 0, nullptr, 0),
              -1);
    EXPECT_EQ(S.ErrorText(), "ORA-01036: illegal variable name/number\n");

    // A value that doesn't fit its buffer fails the fetch, not what comes after it.
    for (uint32_t prefetch : {0u, 10u}) {
        TDirectStatement query(S, "select 128 from dual");
        query.SetPrefetch(prefetch);
        ASSERT_EQ(query.Execute(), 0);
        int8_t small = 0;
        query.Define(1, &small, 1, oci::TypeInteger);
        EXPECT_EQ(query.Fetch(), -1);
        EXPECT_EQ(S.ErrorCode(), 1455);
        // A value that can't be sent fails before anything is.
        double wrong = std::nan("");
        TDirectStatement insert(S, "insert into u values (:n, 'c')");
        insert.Bind("N", &wrong, 8, oci::TypeFloat);
        EXPECT_EQ(insert.Execute(), -1);
        EXPECT_EQ(Ask("select name from u"), "a");
    }
}

TEST_P(Direct, TheServerConvertsWhatTheClientCannot) {
    // Text of a number or date is the server's business, also when rows came ahead.
    for (uint32_t prefetch : {0u, 10u}) {
        TDirectStatement query(S, "select 12.5, 'x' from dual where 1 = :n");
        int32_t one = 1;
        query.Bind("n", &one, 4, oci::TypeInteger);
        query.SetPrefetch(prefetch);
        ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
        char number[20] = {}, text[5] = {};
        query.Define(1, number, 20, 5);
        query.Define(2, text, 5, 5);
        ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
        EXPECT_STREQ(number, "12.5");
        EXPECT_STREQ(text, "x");
    }
}

TEST_P(Direct, BlocksReturnValues) {
    TDirectStatement block(S, "begin :a := :b + 1; :c := 'x' || :d; end;");
    int32_t a = 0, b = 41;
    char c[10] = {}, d[3] = "yz";
    int16_t indicator = -1;
    uint16_t length = 0;
    block.Bind("a", &a, 4, oci::TypeInteger);
    block.Bind("b", &b, 4, oci::TypeInteger);
    block.Bind("c", c, 10, oci::TypeChar, &indicator, &length);
    block.Bind("d", d, 3, 5);
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    EXPECT_EQ(a, 42);
    EXPECT_EQ(std::string(c, length), "xyz");
    EXPECT_EQ(indicator, 0);
}

TEST_P(Direct, LobsAreWrittenAndRead) {
    Run("create table l (id number, c clob, b blob)");
    Run("insert into l values (1, empty_clob(), empty_blob())");
    TDirectStatement query(S, "select c, b from l for update");
    void* clob = S.Descriptor(oci::DescriptorLob);
    void* blob = S.Descriptor(oci::DescriptorLob);
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    query.Define(1, &clob, 8, oci::TypeClob);
    query.Define(2, &blob, 8, oci::TypeBlob);
    ASSERT_GE(query.Fetch(), 0) << S.ErrorText();

    std::string text;
    for (int i = 0; i < 4000; ++i) text += "caf\xC3\xA9 ";
    uint32_t amount = uint32_t(text.size());
    ASSERT_EQ(
        S.Api.OCILobWrite(S.Svc, S.Err, clob, &amount, 1, text.data(), amount, 0, nullptr, nullptr, 0, 1), 0)
        << S.ErrorText();
    EXPECT_EQ(amount, 20000u);  // characters
    amount = 300;
    ASSERT_EQ(
        S.Api.OCILobWrite(S.Svc, S.Err, blob, &amount, 1, text.data(), amount, 0, nullptr, nullptr, 0, 0), 0)
        << S.ErrorText();

    uint32_t length = 0;
    ASSERT_EQ(S.Api.OCILobGetLength(S.Svc, S.Err, clob, &length), 0) << S.ErrorText();
    EXPECT_EQ(length, 20000u);
    std::string back;
    char piece[7001];
    for (int32_t status = 99; status == 99;) {
        amount = 0;
        status =
            S.Api.OCILobRead(S.Svc, S.Err, clob, &amount, 1, piece, sizeof piece, nullptr, nullptr, 0, 1);
        ASSERT_GE(status, 0) << S.ErrorText();
        back.append(piece, amount);
    }
    EXPECT_EQ(back, text);

    ASSERT_EQ(S.Api.OCILobTrim(S.Svc, S.Err, clob, 4), 0) << S.ErrorText();
    char16_t wide[10] = {};
    amount = 10;
    ASSERT_EQ(S.Api.OCILobRead(S.Svc, S.Err, clob, &amount, 2, wide, sizeof wide, nullptr, nullptr, 1000, 1),
              0)
        << S.ErrorText();
    EXPECT_EQ(std::u16string(wide, amount), u"af\u00E9");
    S.Api.OCIDescriptorFree(clob, oci::DescriptorLob);
    S.Api.OCIDescriptorFree(blob, oci::DescriptorLob);
}

TEST_P(Direct, LobsThatCameWithTheRowNeedNoCall) {
    Run("create table p (c clob, b blob)");
    Run("insert into p values ('caf\xC3\xA9', hextoraw('0102FF'))");
    Run("insert into p values (null, empty_blob())");
    TDirectStatement query(S, "select c, b from p");
    void* lobs[2][2];
    int16_t indicators[2][2];
    for (auto& row : lobs) for (void*& lob : row) lob = S.Descriptor(oci::DescriptorLob);
    query.SetPrefetch(10);
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    for (uint32_t i = 0; i < 2; ++i) {
        void* define =
            query.Define(i + 1, &lobs[0][i], 8, i ? oci::TypeBlob : oci::TypeClob, &indicators[0][i]);
        S.Api.OCIDefineArrayOfStruct(define, S.Err, 16, 4, 0, 0);
        uint16_t on = 1;
        uint32_t size = 1000;
        S.Api.OCIAttrSet1(define, oci::HandleDefine, &on, 0, oci::AttrLobPrefetchLength, S.Err);
        S.Api.OCIAttrSet1(define, oci::HandleDefine, &size, 0, oci::AttrLobPrefetchSize, S.Err);
    }
    ASSERT_EQ(query.Fetch(2), 100) << S.ErrorText();
    EXPECT_EQ(indicators[0][0], 0);
    EXPECT_EQ(indicators[1][0], -1);
    EXPECT_EQ(indicators[1][1], 0);
    Server.Stop();
    uint32_t length = 0, amount = 100;
    char data[100] = {};
    ASSERT_EQ(S.Api.OCILobGetLength(S.Svc, S.Err, lobs[0][0], &length), 0) << S.ErrorText();
    EXPECT_EQ(length, 4u);
    ASSERT_EQ(
        S.Api.OCILobRead(S.Svc, S.Err, lobs[0][0], &amount, 1, data, sizeof data, nullptr, nullptr, 0, 1), 0)
        << S.ErrorText();
    EXPECT_EQ(std::string(data, amount), "caf\xC3\xA9");
    amount = 100;
    ASSERT_EQ(
        S.Api.OCILobRead(S.Svc, S.Err, lobs[0][1], &amount, 1, data, sizeof data, nullptr, nullptr, 0, 0), 0)
        << S.ErrorText();
    EXPECT_EQ(std::string(data, amount), "\x01\x02\xFF");
    ASSERT_EQ(S.Api.OCILobGetLength(S.Svc, S.Err, lobs[1][1], &length), 0) << S.ErrorText();
    EXPECT_EQ(length, 0u);
    for (auto& row : lobs) for (void* lob : row) S.Api.OCIDescriptorFree(lob, oci::DescriptorLob);
}

TEST_P(Direct, CursorsComeBackFromBlocks) {
    TDirectStatement block(S, "begin open :c for select level as n from dual connect by level <= 3; end;");
    TDirectStatement cursor(S, "");
    void* handle = cursor.Handle;
    block.Bind("c", &handle, 8, oci::TypeCursor);
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    ASSERT_EQ(cursor.Attribute(oci::AttrParamCount), 1u);
    int32_t values[5] = {};
    cursor.Define(1, values, 4, oci::TypeInteger, nullptr, nullptr, 4);
    ASSERT_EQ(cursor.Fetch(2), 0) << S.ErrorText();
    ASSERT_EQ(cursor.Fetch(3), 100) << S.ErrorText();
    EXPECT_EQ(values[0], 3);
    EXPECT_EQ(cursor.Attribute(oci::AttrRowCount), 3u);
}

TEST_P(Direct, ImplicitResultsAreFetchedLikeQueries) {
    TDirectStatement block(
        S,
        "declare c sys_refcursor; begin open c for select 7 from dual; dbms_sql.return_result(c); "
        "open c for select 'x' from dual; dbms_sql.return_result(c); end;");
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    ASSERT_EQ(block.Attribute(oci::AttrImplicitResultCount), 2u);
    void* result = nullptr;
    uint32_t type = 0;
    ASSERT_EQ(S.Api.OCIStmtGetNextResult(block.Handle, S.Err, &result, &type, 0), 0);
    int32_t value = 0;
    void* define = nullptr;
    S.Api.OCIDefineByPos(result, &define, S.Err, 1, &value, 4, oci::TypeInteger, nullptr, nullptr, nullptr,
                         0);
    EXPECT_GE(S.Api.OCIStmtFetch(result, S.Err, 1, 2, 0), 0) << S.ErrorText();
    EXPECT_EQ(value, 7);
}

TEST_P(Direct, ReturningFillsOneCellARow) {
    Run("create table r (id number, name varchar2(10))");
    TDirectStatement insert(
        S, "insert into r values (:id, 'n' || :id2) returning id * 2, name into :double, :name");
    int32_t ids[3] = {1, 2, 3}, doubles[3] = {};
    char names[3][10] = {};
    insert.Bind("id", ids, 4, oci::TypeInteger, nullptr, nullptr, 4);
    insert.Bind("id2", ids, 4, oci::TypeInteger, nullptr, nullptr, 4);
    insert.Bind("double", doubles, 4, oci::TypeInteger, nullptr, nullptr, 4);
    insert.Bind("name", names, 10, 5, nullptr, nullptr, 10);
    ASSERT_EQ(insert.Execute(3), 0) << S.ErrorText();
    EXPECT_EQ(doubles[0] + 10 * doubles[1] + 100 * doubles[2], 642);
    EXPECT_STREQ(names[2], "n3");
}

TEST_P(Direct, TimesAndIntervalsKeepTheirZones) {
    struct TCase {
        const char* Sql;
        uint32_t Descriptor;
        uint16_t Type;
        int Hour, Minute;
        const char* Zone;
    };
    const TCase cases[] = {
        {"timestamp '2024-07-01 12:30:00.5'", oci::DescriptorTimeStamp, oci::TypeTimeStamp, 12, 30, nullptr},
        {"timestamp '2024-07-01 12:30:00.5 +05:30'", oci::DescriptorTimeStamp, oci::TypeTimeStamp, 12, 30,
         nullptr},
        {"timestamp '2024-07-01 12:30:00.5 +05:30'", oci::DescriptorTimeStampTZ, oci::TypeTimeStampTZ, 12, 30,
         "+05:30"},
        {"timestamp '2024-07-01 12:30:00.5 -08:00'", oci::DescriptorTimeStampTZ, oci::TypeTimeStampTZ, 12, 30,
         "-08:00"},
    };
    for (const TCase& item : cases) {
        SCOPED_TRACE(item.Sql);
        void* value = S.Descriptor(item.Descriptor);
        TDirectStatement query(S, std::string("select ") + item.Sql + " from dual");
        ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
        query.Define(1, &value, 8, item.Type);
        ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
        int16_t year;
        uint8_t month, day, hour, minute, second;
        uint32_t fraction;
        S.Api.OCIDateTimeGetDate(S.Env, S.Err, value, &year, &month, &day);
        S.Api.OCIDateTimeGetTime(S.Env, S.Err, value, &hour, &minute, &second, &fraction);
        EXPECT_EQ(year * 10000 + month * 100 + day, 20240701);
        EXPECT_EQ(hour * 100 + minute, item.Hour * 100 + item.Minute);
        EXPECT_EQ(fraction, 500000000u);
        if (item.Zone) {
            uint8_t zone[20];
            uint32_t size = sizeof zone;
            S.Api.OCIDateTimeGetTimeZoneName(S.Env, S.Err, value, zone, &size);
            EXPECT_EQ(std::string(reinterpret_cast<char*>(zone), size), item.Zone);
        }
        // And back: the server reads the same time.
        TDirectStatement echo(S, "begin :t := to_char(:v, 'YYYY-MM-DD HH24:MI:SS.FF1'); end;");
        char text[40] = {};
        echo.Bind("t", text, 40, 5);
        echo.Bind("v", &value, 8, item.Type);
        ASSERT_EQ(echo.Execute(), 0) << S.ErrorText();
        EXPECT_STREQ(text, "2024-07-01 12:30:00.5");
        S.Api.OCIDescriptorFree(value, item.Descriptor);
    }
    void* interval = S.Descriptor(oci::DescriptorIntervalDS);
    TDirectStatement query(S, "select interval '3 04:05:06.5' day to second from dual");
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    query.Define(1, &interval, 8, oci::TypeIntervalDS);
    ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
    char text[50] = {};
    size_t size = 0;
    S.Api.OCIIntervalToText(S.Env, S.Err, interval, 2, 1, text, sizeof text, &size);
    EXPECT_STREQ(text, "+03 04:05:06.5");
    S.Api.OCIDescriptorFree(interval, oci::DescriptorIntervalDS);
}

TEST_P(Direct, NationalAndWideTextKeepTheirCharacters) {
    Run("create table n (a varchar2(20), b nvarchar2(20))");
    char16_t wide[] = u"caf\u00E9 \U0001F600", out[2][21] = {};
    uint16_t length = 7, lengths[2] = {};
    TDirectStatement insert(S, "insert into n values (:a, :b)");
    for (const char* name : {"a", "b"}) {
        void* bind = insert.Bind(name, wide, sizeof wide, oci::TypeChar, nullptr, &length);
        uint16_t charset = 1000;
        uint8_t form = *name == 'b' ? 2 : 1;
        S.Api.OCIAttrSet1(bind, oci::HandleBind, &charset, 0, oci::AttrCharsetId, S.Err);
        S.Api.OCIAttrSet1(bind, oci::HandleBind, &form, 0, oci::AttrCharsetForm, S.Err);
    }
    ASSERT_EQ(insert.Execute(), 0) << S.ErrorText();
    TDirectStatement query(S, "select a, b from n");
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    for (uint32_t i = 0; i < 2; ++i) {
        void* define = query.Define(i + 1, out[i], sizeof out[i], oci::TypeChar, nullptr, &lengths[i]);
        uint16_t charset = 1000;
        uint8_t form = i ? 2 : 1;
        S.Api.OCIAttrSet1(define, oci::HandleDefine, &charset, 0, oci::AttrCharsetId, S.Err);
        S.Api.OCIAttrSet1(define, oci::HandleDefine, &form, 0, oci::AttrCharsetForm, S.Err);
    }
    ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(std::u16string(out[i], lengths[i]), wide) << i;
}

// The caller's side of a value in pieces.
struct TPieces {
    std::string Value;
    size_t Sent = 0;
    char Buffer[1000];
    uint32_t Length = 0;
    int16_t Null = 0;

    static int32_t Give(void* context, void*, uint32_t, uint32_t, void** buffer, uint32_t* length,
                        uint8_t* piece, void** indicator) {
        auto& p = *static_cast<TPieces*>(context);
        *length = uint32_t(std::min<size_t>(sizeof p.Buffer, p.Value.size() - p.Sent));
        *buffer = p.Value.data() + p.Sent;
        p.Sent += *length;
        *piece = p.Sent == p.Value.size() ? 3 : 2;
        *indicator = &p.Null;
        return -24200;
    }
    static int32_t Take(void* context, void*, uint32_t, void** buffer, uint32_t** length, uint8_t*,
                        void** indicator, uint16_t**) {
        auto& p = *static_cast<TPieces*>(context);
        p.Value.append(p.Buffer, p.Length);
        p.Length = sizeof p.Buffer;
        *buffer = p.Buffer;
        *length = &p.Length;
        *indicator = &p.Null;
        return -24200;
    }
};

TEST_P(Direct, LongValuesTravelInPieces) {
    Run("create table long_t (id number, l long)");
    TPieces in, out;
    for (int i = 0; i < 20000; ++i) in.Value += std::to_string(i) + " ";
    TDirectStatement insert(S, "insert into long_t values (:id, :l)");
    int32_t id = 1;
    insert.Bind("id", &id, 4, oci::TypeInteger);
    void* bind = insert.Bind("l", nullptr, 0x7FFFFFFF, oci::TypeLong);
    S.Api.OCIBindDynamic(bind, S.Err, &in, reinterpret_cast<void*>(TPieces::Give), nullptr, nullptr);
    ASSERT_EQ(insert.Execute(), 0) << S.ErrorText();

    TDirectStatement query(S, "select l from long_t");
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    void* define = query.Define(1, nullptr, 0x7FFFFFFF, oci::TypeLong);
    S.Api.OCIDefineDynamic(define, S.Err, &out, reinterpret_cast<void*>(TPieces::Take));
    ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
    out.Value.append(out.Buffer, out.Length);
    EXPECT_EQ(out.Value, in.Value);
}

TEST_P(Direct, ProceduresAreDescribedAndTakeArrays) {
    Run("create package pk as type names is table of varchar2(10) index by binary_integer; "
        "procedure put(a in names, n out number, b in out names); end;");
    Run("create package body pk as procedure put(a in names, n out number, b in out names) is begin "
        "n := a.count; b(1) := a(2); b(2) := a(1); end; end;");
    void *describe = S.Handle(oci::HandleDescribe), *object = nullptr, *arguments = nullptr,
         *argument = nullptr;
    std::string name = "pk.put";
    ASSERT_EQ(S.Api.OCIDescribeAny(S.Svc, S.Err, name.data(), uint32_t(name.size()), 1, 1, 0, describe), 0)
        << S.ErrorText();
    constexpr uint32_t AttrParam = 124, AttrListArguments = 108, AttrCount = 121, AttrIoMode = 213;
    S.Api.OCIAttrGet1(describe, oci::HandleDescribe, &object, nullptr, AttrParam, S.Err);
    ASSERT_EQ(S.Api.OCIAttrGet1(object, oci::DescriptorParam, &arguments, nullptr, AttrListArguments, S.Err),
              0);
    uint16_t count = 0;
    S.Api.OCIAttrGet1(arguments, oci::DescriptorParam, &count, nullptr, AttrCount, S.Err);
    ASSERT_EQ(count, 3);
    S.Api.OCIParamGet(arguments, oci::DescriptorParam, S.Err, &argument, 2);
    const char* text = nullptr;
    uint32_t size = 0;
    uint8_t mode = 9;
    S.Api.OCIAttrGet1(argument, oci::DescriptorParam, &text, &size, oci::AttrName, S.Err);
    S.Api.OCIAttrGet1(argument, oci::DescriptorParam, &mode, nullptr, AttrIoMode, S.Err);
    EXPECT_EQ(std::string(text, size), "N");
    EXPECT_EQ(mode, 1);
    S.Api.OCIHandleFree(describe, oci::HandleDescribe);

    TDirectStatement block(S, "begin pk.put(:a, :n, :b); end;");
    char a[2][11] = {"one", "two"}, b[3][11] = {};
    uint32_t used[2] = {2, 0};
    int32_t n = 0;
    void* bind = nullptr;
    block.Bind("n", &n, 4, oci::TypeInteger);
    S.Api.OCIBindByName(block.Handle, &bind, S.Err, "a", 1, a, 11, 5, nullptr, nullptr, nullptr, 2, &used[0],
                        0);
    S.Api.OCIBindArrayOfStruct(bind, S.Err, 11, 0, 0, 0);
    S.Api.OCIBindByName(block.Handle, &bind, S.Err, "b", 1, b, 11, 5, nullptr, nullptr, nullptr, 3, &used[1],
                        0);
    S.Api.OCIBindArrayOfStruct(bind, S.Err, 11, 0, 0, 0);
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    EXPECT_EQ(n, 2);
    EXPECT_STREQ(b[0], "two");
    EXPECT_STREQ(b[1], "one");
}

// Values need no server.
TEST(DirectValues, StringsKeepTheFormOfTheirEnvironment) {
    const TOciTable& api = DirectTable();
    for (uint32_t mode : {0u, uint32_t(oci::ModeUtf16)}) {
        void *env, *text = nullptr, *copy = nullptr;
        api.OCIEnvCreate(&env, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
        api.OCIStringAssignText(env, nullptr, "a\0b\0c\0", 6, &text);
        EXPECT_EQ(api.OCIStringSize(env, text), mode ? 6u : 1u);
        api.OCIStringAssignText(env, nullptr, "", 0, &copy);
        api.OCIStringAssign(env, nullptr, text, &copy);
        api.OCIStringResize(env, nullptr, 2, &text);
        uint32_t size = 0;
        api.OCIStringAllocSize(env, nullptr, copy, &size);
        EXPECT_EQ(size, 6u);  // a copy, not the same text
        EXPECT_EQ(std::memcmp(api.OCIStringPtr(env, text), "a\0\0", mode ? 4 : 3), 0);
        for (void* handle : {text, copy, env}) api.OCIHandleFree(handle, 0);
    }
}

TEST(DirectValues, NumbersAndHandles) {
    const TOciTable& api = DirectTable();
    void *env, *err = nullptr, *handle = nullptr;
    api.OCIEnvCreate(&env, 0, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    api.OCIHandleAlloc(env, &err, oci::HandleError, 0, nullptr);
    EXPECT_EQ(api.OCIHandleAlloc(env, &handle, oci::HandleBind, 0, nullptr), oci::InvalidHandle);
    EXPECT_EQ(api.OCIDescriptorAlloc(env, &handle, 57, 0, nullptr), oci::InvalidHandle);
    int32_t code = 0;
    EXPECT_EQ(api.OCIErrorGet(err, 1, nullptr, &code, nullptr, 0, oci::HandleSvcCtx), oci::InvalidHandle);
    EXPECT_EQ(api.OCIErrorGet(err, 1, nullptr, &code, nullptr, 0, oci::HandleError), oci::NoData);
    EXPECT_THROW(api.OCILobAppend(nullptr, nullptr, nullptr, nullptr), EError);

    uint8_t number[22], other[22];
    int64_t value = -1234567, back = 0;
    char text[30];
    uint32_t size = sizeof text;
    api.OCINumberFromInt(err, &value, 8, 2, number);
    api.OCINumberToText(err, number, nullptr, 0, nullptr, 0, &size, text);
    EXPECT_EQ(std::string(text, size), "-1234567");
    api.OCINumberFromText(err, "-12345.67e2", 11, nullptr, 0, nullptr, 0, other);
    int32_t order = 9;
    api.OCINumberCmp(err, number, other, &order);
    EXPECT_EQ(order, 0);
    api.OCINumberToInt(err, other, 8, 2, &back);
    EXPECT_EQ(back, value);
    EXPECT_THROW(api.OCINumberFromText(err, "x", 1, nullptr, 0, nullptr, 0, other), EConvertError);
    api.OCIHandleFree(err, 0);
    api.OCIHandleFree(env, 0);
}

INSTANTIATE_TEST_SUITE_P(
    Servers, Direct,
    testing::Values(TServerKind{"Release11_1", {"--level", "11"}},
                    TServerKind{"Release11_2", {"--level", "12"}},
                    TServerKind{"Release19", {"--level", "18"}}, TServerKind{"Release23", {"--level", "25"}},
                    TServerKind{"CutPackets", {"--cut", "7"}},
                    TServerKind{"Encrypted", {"--encryption", "17", "--integrity", "5"}}),
    [](const auto& info) { return std::string(info.param.Name); });

}  // namespace lumaris
