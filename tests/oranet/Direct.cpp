// Statements through the entry points against the stand-in database, at the levels of
// releases 11.1, 11.2, 19 and 23.
#include "Direct.h"

#include <algorithm>
#include <cmath>

namespace lumaris {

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
    {offsetof(TRecord, Id), 4, oci::TypeInteger},           {offsetof(TRecord, Name), 21, oci::TypeChar},
    {offsetof(TRecord, Amount), 8, oci::TypeFloat},         {offsetof(TRecord, Born), 7, oci::TypeDate},
    {offsetof(TRecord, Seen), 11, oci::TypeTimeStampBytes}, {offsetof(TRecord, Raw), 8, oci::TypeRaw},
    {offsetof(TRecord, Big), 22, oci::TypeVarNum},          {offsetof(TRecord, Ratio), 8, oci::TypeBinaryDouble},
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
        if (i % 7 == 3)
            for (int k = 1; k < 8; ++k) r.Null[k] = -1;
    }

    TDirectStatement insert(S, "insert into t values (:1, :2, :3, :4, :5, :6, :7, :8)");
    for (int k = 0; k < 8; ++k) {
        bool counted = k == 1 || k == 4 || k == 5;
        insert.Bind(std::to_string(k + 1), reinterpret_cast<uint8_t*>(&in[0]) + Fields[k].Offset, Fields[k].Size,
                    Fields[k].Type, &in[0].Null[k], counted ? &in[0].Length[k] : nullptr, sizeof(TRecord));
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
                query.Define(uint32_t(k + 1), reinterpret_cast<uint8_t*>(&out[fetched % Count]) + Fields[k].Offset,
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

// A handle outlives the logon that its cursor belongs to. The number that the cursor had is
// another statement's on the next one.
TEST_P(Direct, ACursorBelongsToItsLogon) {
    char text[2] = {};
    auto first = [&](TDirectStatement& query) {
        query.Define(1, text, 1, oci::TypeChar);
        return query.Execute() == 0 && query.Fetch() >= 0 ? std::string(text) : S.ErrorText();
    };
    TDirectStatement kept(S, "select 'a' from dual connect by level < 9");
    EXPECT_EQ(first(kept), "a");

    ASSERT_EQ(S.Api.OCISessionEnd(S.Svc, S.Err, S.Session, 0), 0);
    ASSERT_EQ(S.Api.OCISessionBegin(S.Svc, S.Err, S.Session, 1, 0), 0);
    std::vector<std::unique_ptr<TDirectStatement>> others;
    for (int i = 0; i < 5; ++i) {
        others.push_back(std::make_unique<TDirectStatement>(S, "select 'b' from dual connect by level < 9"));
        EXPECT_EQ(first(*others.back()), "b");
    }
    EXPECT_EQ(kept.Fetch(), oci::Error);
    EXPECT_EQ(S.ErrorCode(), 1001);
    EXPECT_EQ(first(kept), "a");
    others.clear();
    EXPECT_EQ(Ask("select 'c' from dual"), "c");

    // Nor is it another session's, which then has nothing of it to close.
    TDirectSession second(Server);
    TDirectStatement own(second, "select 'd' from dual connect by level < 9");
    ASSERT_EQ(own.Execute(), 0);
    const std::string sql = "select 'e' from dual";
    ASSERT_EQ(S.Api.OCIStmtPrepare3(second.Svc, kept.Handle, S.Err, sql.data(), uint32_t(sql.size()), 1, 0), 0);
    ASSERT_EQ(S.Api.OCIStmtExecute(second.Svc, kept.Handle, S.Err, 1, 0, nullptr, nullptr, 0), 0) << S.ErrorText();
    own.Define(1, text, 1, oci::TypeChar);
    EXPECT_EQ(own.Fetch(), 0) << second.ErrorText();
    EXPECT_STREQ(text, "d");
}

// Nor does a query, a REF cursor or a result of a block go on when its service context is gone.
TEST_P(Direct, WhatBelongsToAnEndedSessionSaysSo) {
    auto session = std::make_unique<TDirectSession>(Server);
    TDirectStatement query(S, "select 1 from dual"), cursor(S, ""), block(S, "begin null; end;");
    auto run = [&](void* handle, std::string_view sql, void* cursorHandle = nullptr) {
        const TOciTable& api = S.Api;
        EXPECT_EQ(api.OCIStmtPrepare3(session->Svc, handle, S.Err, sql.data(), uint32_t(sql.size()), 1, 0), 0);
        void* bind = nullptr;
        if (cursorHandle)
            api.OCIBindByPos(handle, &bind, S.Err, 1, &cursorHandle, 8, oci::TypeCursor, nullptr, nullptr, nullptr, 0,
                             nullptr, 0);
        EXPECT_EQ(api.OCIStmtExecute(session->Svc, handle, S.Err, 1, 0, nullptr, nullptr, 0), 0) << S.ErrorText();
    };
    run(query.Handle, "select level from dual connect by level < 9");
    run(block.Handle,
        "declare c sys_refcursor; begin open :c for select 1 from dual; open c for select 7 from dual; "
        "dbms_sql.return_result(c); end;",
        cursor.Handle);
    void* result = nullptr;
    uint32_t type = 0;
    ASSERT_EQ(S.Api.OCIStmtGetNextResult(block.Handle, S.Err, &result, &type, 0), 0);
    int32_t value = 0;
    session.reset();
    TDirectSession other(Server);
    for (void* handle : {query.Handle, cursor.Handle, result}) {
        void* define = nullptr;
        S.Api.OCIDefineByPos(handle, &define, S.Err, 1, &value, 4, oci::TypeInteger, nullptr, nullptr, nullptr, 0);
        EXPECT_EQ(S.Api.OCIStmtFetch(handle, S.Err, 1, 2, 0), oci::Error);
        EXPECT_EQ(S.ErrorCode(), 1001);
    }
}

// A lost server gives every call a status, and no exception.
TEST_P(Direct, FailuresCrossTheTableAsStatuses) {
    Server.Stop();
    char text[64];
    EXPECT_EQ(S.Api.OCIServerVersion(S.Svc, S.Err, text, sizeof text, oci::HandleSvcCtx), oci::Error);
    EXPECT_NE(S.ErrorCode(), 0);
    void* notThere = nullptr;
    EXPECT_EQ(S.Api.OCIHandleAlloc(S.Env, &notThere, 999, 0, nullptr), oci::InvalidHandle);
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
    EXPECT_EQ(S.Api.OCIBindByName(twice.Handle, &bind, S.Err, "x", 1, nullptr, 0, 1, nullptr, nullptr, nullptr, 0,
                                  nullptr, 0),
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
        EXPECT_EQ(query.Fetch(), 100);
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

TEST_P(Direct, DefinesMayLeaveGaps) {
    Run("create table gaps (a number, c clob)");
    char text[5] = {};
    TDirectStatement insert(S, "insert into gaps values (1, 'x')");
    insert.Define(2, text, 5, 5);
    for (int i = 0; i < 2; ++i) ASSERT_EQ(insert.Execute(), 0) << S.ErrorText();

    void* lob = S.Descriptor(oci::DescriptorLob);
    for (uint32_t prefetch : {0u, 5u}) {
        TDirectStatement query(S, "select a, c, a, 'x' from gaps");
        query.SetPrefetch(prefetch);
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
            uint32_t size = 100;
            void* define = query.Define(2, &lob, 8, oci::TypeClob);
            S.Api.OCIAttrSet1(define, oci::HandleDefine, &size, 0, oci::AttrLobPrefetchSize, S.Err);
            query.Define(4, text, 5, 5);
            ASSERT_EQ(query.Fetch(), 0) << S.ErrorText();
            EXPECT_STREQ(text, "x");
        }
    }
    S.Api.OCIDescriptorFree(lob, oci::DescriptorLob);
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
    TDirectStatement block(S,
                           "declare c sys_refcursor; begin open c for select 7 from dual; dbms_sql.return_result(c); "
                           "open c for select 'x' from dual; dbms_sql.return_result(c); end;");
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    ASSERT_EQ(block.Attribute(oci::AttrImplicitResultCount), 2u);
    void* result = nullptr;
    uint32_t type = 0;
    ASSERT_EQ(S.Api.OCIStmtGetNextResult(block.Handle, S.Err, &result, &type, 0), 0);
    int32_t value = 0;
    void* define = nullptr;
    S.Api.OCIDefineByPos(result, &define, S.Err, 1, &value, 4, oci::TypeInteger, nullptr, nullptr, nullptr, 0);
    EXPECT_GE(S.Api.OCIStmtFetch(result, S.Err, 1, 2, 0), 0) << S.ErrorText();
    EXPECT_EQ(value, 7);
}

TEST_P(Direct, ReturningFillsOneCellARow) {
    Run("create table r (id number, name varchar2(10))");
    TDirectStatement insert(S, "insert into r values (:id, 'n' || :ID) returning id * 2, name into :double, :name");
    int32_t ids[3] = {1, 2, 3}, doubles[3] = {};
    char names[3][10] = {};
    insert.Bind("id", ids, 4, oci::TypeInteger, nullptr, nullptr, 4);
    insert.Bind("double", doubles, 4, oci::TypeInteger, nullptr, nullptr, 4);
    insert.Bind("name", names, 10, 5, nullptr, nullptr, 10);
    ASSERT_EQ(insert.Execute(3), 0) << S.ErrorText();
    EXPECT_EQ(doubles[0] + 10 * doubles[1] + 100 * doubles[2], 642);
    EXPECT_STREQ(names[2], "n3");
}

TEST_P(Direct, ProceduresAreDescribedAndTakeArrays) {
    Run("create package pk as type names is table of varchar2(10) index by binary_integer; "
        "procedure put(a in names, n out number, b in out names); end;");
    Run("create package body pk as procedure put(a in names, n out number, b in out names) is begin "
        "n := a.count; b(1) := a(2); b(2) := a(1); end; end;");
    void *describe = S.Handle(oci::HandleDescribe), *object = nullptr, *arguments = nullptr, *argument = nullptr;
    std::string name = "pk.put";
    ASSERT_EQ(S.Api.OCIDescribeAny(S.Svc, S.Err, name.data(), uint32_t(name.size()), 1, 1, 0, describe), 0)
        << S.ErrorText();
    constexpr uint32_t AttrParam = 124, AttrListArguments = 108, AttrCount = 121, AttrIoMode = 213;
    S.Api.OCIAttrGet1(describe, oci::HandleDescribe, &object, nullptr, AttrParam, S.Err);
    ASSERT_EQ(S.Api.OCIAttrGet1(object, oci::DescriptorParam, &arguments, nullptr, AttrListArguments, S.Err), 0);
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
    S.Api.OCIBindByName(block.Handle, &bind, S.Err, "a", 1, a, 11, 5, nullptr, nullptr, nullptr, 2, &used[0], 0);
    S.Api.OCIBindArrayOfStruct(bind, S.Err, 11, 0, 0, 0);
    S.Api.OCIBindByName(block.Handle, &bind, S.Err, "b", 1, b, 11, 5, nullptr, nullptr, nullptr, 3, &used[1], 0);
    S.Api.OCIBindArrayOfStruct(bind, S.Err, 11, 0, 0, 0);
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    EXPECT_EQ(n, 2);
    EXPECT_STREQ(b[0], "two");
    EXPECT_STREQ(b[1], "one");
}

INSTANTIATE_TEST_SUITE_P(Servers, Direct,
                         testing::Values(TServerKind{"Release11_1", {"--level", "11"}},
                                         TServerKind{"Release11_2", {"--level", "12"}},
                                         TServerKind{"Release19", {"--level", "18"}},
                                         TServerKind{"Release23", {"--level", "25"}},
                                         TServerKind{"CutPackets", {"--cut", "7"}},
                                         TServerKind{"Encrypted", {"--encryption", "17", "--integrity", "5"}}),
                         [](const auto& info) { return std::string(info.param.Name); });

}  // namespace lumaris
