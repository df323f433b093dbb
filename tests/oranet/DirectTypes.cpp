// Values of every kind through the entry points.
#include "Direct.h"

namespace lumaris {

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
    ASSERT_EQ(S.Api.OCILobWrite(S.Svc, S.Err, clob, &amount, 1, text.data(), amount, 0, nullptr, nullptr, 0, 1), 0)
        << S.ErrorText();
    EXPECT_EQ(amount, 20000u);  // characters
    amount = 300;
    ASSERT_EQ(S.Api.OCILobWrite(S.Svc, S.Err, blob, &amount, 1, text.data(), amount, 0, nullptr, nullptr, 0, 0), 0)
        << S.ErrorText();

    uint32_t length = 0;
    ASSERT_EQ(S.Api.OCILobGetLength(S.Svc, S.Err, clob, &length), 0) << S.ErrorText();
    EXPECT_EQ(length, 20000u);
    std::string back;
    char piece[7001];
    for (int32_t status = 99; status == 99;) {
        amount = 0;
        status = S.Api.OCILobRead(S.Svc, S.Err, clob, &amount, 1, piece, sizeof piece, nullptr, nullptr, 0, 1);
        ASSERT_GE(status, 0) << S.ErrorText();
        back.append(piece, amount);
    }
    EXPECT_EQ(back, text);

    ASSERT_EQ(S.Api.OCILobTrim(S.Svc, S.Err, clob, 4), 0) << S.ErrorText();
    char16_t wide[10] = {};
    amount = 10;
    ASSERT_EQ(S.Api.OCILobRead(S.Svc, S.Err, clob, &amount, 2, wide, sizeof wide, nullptr, nullptr, 1000, 1), 0)
        << S.ErrorText();
    EXPECT_EQ(std::u16string(wide, amount), u"af\u00E9");
    S.Api.OCIDescriptorFree(clob, oci::DescriptorLob);
    S.Api.OCIDescriptorFree(blob, oci::DescriptorLob);
}

TEST_P(Direct, LobsThatCameWithTheRowNeedNoCall) {
    Run("create table p (c clob, b blob)");
    Run("insert into p values ('caf\xC3\xA9', hextoraw('0102FF'))");
    Run("insert into p values (null, empty_blob())");
    Run("insert into p values ('xyz', null)");
    TDirectStatement query(S, "select c, b from p");
    void* lobs[3][2];
    int16_t indicators[3][2];
    for (auto& row : lobs)
        for (void*& lob : row) lob = S.Descriptor(oci::DescriptorLob);
    query.SetPrefetch(10);
    ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
    for (uint32_t i = 0; i < 2; ++i) {
        void* define = query.Define(i + 1, &lobs[0][i], 8, i ? oci::TypeBlob : oci::TypeClob, &indicators[0][i]);
        S.Api.OCIDefineArrayOfStruct(define, S.Err, 16, 4, 0, 0);
        uint16_t on = 1;
        uint32_t size = 1000;
        S.Api.OCIAttrSet1(define, oci::HandleDefine, &on, 0, oci::AttrLobPrefetchLength, S.Err);
        S.Api.OCIAttrSet1(define, oci::HandleDefine, &size, 0, oci::AttrLobPrefetchSize, S.Err);
    }
    ASSERT_GE(query.Fetch(3), 0) << S.ErrorText();
    EXPECT_EQ(indicators[0][0], 0);
    EXPECT_EQ(indicators[1][0], -1);
    EXPECT_EQ(indicators[1][1], 0);
    uint32_t length = 0, amount = 2;
    char data[100] = {};
    S.Api.OCILobRead(S.Svc, S.Err, lobs[2][0], &amount, 1, data, sizeof data, nullptr, nullptr, 0, 1);
    EXPECT_EQ(std::string(data, amount), "xy");  // no more than was asked for
    Server.Stop();
    amount = 100;
    ASSERT_EQ(S.Api.OCILobGetLength(S.Svc, S.Err, lobs[0][0], &length), 0) << S.ErrorText();
    EXPECT_EQ(length, 4u);
    ASSERT_EQ(S.Api.OCILobRead(S.Svc, S.Err, lobs[0][0], &amount, 1, data, sizeof data, nullptr, nullptr, 0, 1), 0)
        << S.ErrorText();
    EXPECT_EQ(std::string(data, amount), "caf\xC3\xA9");
    amount = 100;
    ASSERT_EQ(S.Api.OCILobRead(S.Svc, S.Err, lobs[0][1], &amount, 1, data, sizeof data, nullptr, nullptr, 0, 0), 0)
        << S.ErrorText();
    EXPECT_EQ(std::string(data, amount), "\x01\x02\xFF");
    ASSERT_EQ(S.Api.OCILobGetLength(S.Svc, S.Err, lobs[1][1], &length), 0) << S.ErrorText();
    EXPECT_EQ(length, 0u);
    for (auto& row : lobs)
        for (void* lob : row) S.Api.OCIDescriptorFree(lob, oci::DescriptorLob);
}

TEST_P(Direct, PiecesOfTextHoldWholeCharacters) {
    std::string text = "x";
    for (int i = 0; i < 9; ++i) text += "\xF0\x9F\x98\x80";
    Run("create table w (c clob)");
    Run("insert into w values ('" + text + "')");
    void* lob = S.Descriptor(oci::DescriptorLob);
    for (uint32_t size : {7u, 9u, 20u, 100u}) {
        SCOPED_TRACE(size);
        TDirectStatement query(S, "select c from w");
        ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
        query.Define(1, &lob, 8, oci::TypeClob);
        ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
        std::string read, piece(size, 0);
        for (int32_t status = oci::NeedData; status == oci::NeedData && read.size() < 100;) {
            uint32_t amount = 0;
            status = S.Api.OCILobRead(S.Svc, S.Err, lob, &amount, 1, piece.data(), size, nullptr, nullptr, 0, 1);
            ASSERT_GE(status, 0) << S.ErrorText();
            read.append(piece, 0, amount);
        }
        EXPECT_EQ(read, text);
    }
    S.Api.OCIDescriptorFree(lob, oci::DescriptorLob);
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
        {"timestamp '2024-07-01 12:30:00.5 +05:30'", oci::DescriptorTimeStamp, oci::TypeTimeStamp, 12, 30, nullptr},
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
        uint32_t room = 40;
        char format[] = "YYYY-ZZ", shown[40];
        EXPECT_EQ(S.Api.OCIDateTimeToText(S.Env, S.Err, value, format, 7, 9, nullptr, 0, &room, shown), -1);
        EXPECT_EQ(S.ErrorCode(), 1877);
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

// The server is asked for a region's number when a call has ended, whatever brought the value.
TEST_P(Direct, RegionsAreLearntForEveryKindOfValue) {
    constexpr const char* Moment = "timestamp '2024-07-01 12:30:00'";
    const std::string kathmandu = std::string("from_tz(") + Moment + ", 'Asia/Kathmandu')";
    TDirectStatement block(S, "begin :t := " + kathmandu + "; end;");
    uint8_t time[11] = {};
    uint16_t length = 0;
    int16_t indicator = 0;
    block.Bind("t", time, sizeof time, oci::TypeTimeStampBytes, &indicator, &length);
    ASSERT_EQ(block.Execute(), 0) << S.ErrorText();
    EXPECT_EQ(time[4] * 100 + time[5], 1331);

    Run("create table z (t timestamp with time zone)");
    for (const std::string& value : {kathmandu, std::string("from_tz(") + Moment + ", 'Nowhere/Strange')"}) {
        // All bytes, with the region: they can go back as they are.
        uint8_t zoned[13] = {};
        TDirectStatement query(S, "select " + value + " from dual");
        ASSERT_EQ(query.Execute(), 0) << S.ErrorText();
        query.Define(1, zoned, sizeof zoned, oci::TypeTimeStampTZBytes);
        ASSERT_GE(query.Fetch(), 0) << S.ErrorText();
        EXPECT_TRUE(zoned[11] & 0x80);
        TDirectStatement insert(S, "insert into z values (:t)");
        insert.Bind("t", zoned, sizeof zoned, oci::TypeTimeStampTZBytes);
        ASSERT_EQ(insert.Execute(), 0) << S.ErrorText();
    }
    EXPECT_EQ(Ask("select count(*) from z where t = " + kathmandu), "1");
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

    static int32_t Give(void* context, void*, uint32_t, uint32_t, void** buffer, uint32_t* length, uint8_t* piece,
                        void** indicator) {
        auto& p = *static_cast<TPieces*>(context);
        *length = uint32_t(std::min<size_t>(sizeof p.Buffer, p.Value.size() - p.Sent));
        *buffer = p.Value.data() + p.Sent;
        p.Sent += *length;
        *piece = p.Sent == p.Value.size() ? 3 : 2;
        *indicator = &p.Null;
        return -24200;
    }
    static int32_t Take(void* context, void*, uint32_t, void** buffer, uint32_t** length, uint8_t*, void** indicator,
                        uint16_t**) {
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

TEST(DirectBooleans, ServeAsIntegers) {
    TStandIn server({"--level", "25"});
    TDirectSession session(server);
    TDirectStatement query(session, "");
    // The older way to prepare, before the statement has a session.
    constexpr std::string_view sql = "select true, false from dual \n";
    ASSERT_EQ(session.Api.OCIStmtPrepare(query.Handle, session.Err, sql.data(), sql.size(), 1, 0), 0);
    ASSERT_EQ(query.Execute(), 0) << session.ErrorText();
    int32_t values[2] = {-1, -1};
    for (uint32_t i = 0; i < 2; ++i) query.Define(i + 1, &values[i], 4, oci::TypeInteger);
    ASSERT_GE(query.Fetch(), 0) << session.ErrorText();
    EXPECT_EQ(values[0], 1);
    EXPECT_EQ(values[1], 0);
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

}  // namespace lumaris
