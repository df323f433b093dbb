// Statements against replies given as bytes.
#include <gtest/gtest.h>

#include <numeric>

#include "Wire.h"
#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

// A session at a level, whose server is a tape.
struct TTapedSession {
    TTape Tape;
    TNetEnvHandle Env{0};
    TNetErrorHandle Error{&Env};
    TNetSvcCtx Svc{&Env};

    explicit TTapedSession(int level = 18) {
        auto connection = std::make_unique<TTapeConnection>(Tape);
        connection->SetForms(TTtcStream::Variable, TTtcStream::Variable);
        connection->SetShortLengths(true);
        connection->SetTTCLevel(level);
        Svc.Connection = TNetConnectionRef(std::move(connection));
        Svc.TTCLevel = uint8_t(level);
        Svc.ServerVersion = 19000;
        Svc.ServerVersionNumber = 19000;
        Svc.ClientCharsetId = Svc.ServerCharsetId = 873;
        Svc.ServerNationalCharsetId = 2000;
    }
    // Replies in packets of at most `room` payload bytes, each reply in packets of its own.
    void Answer(std::initializer_list<std::string_view> replies, size_t room = 8000) {
        Tape.Input.clear();
        Tape.Position = 0;
        for (std::string_view reply : replies) {
            TBytes packets = DataPackets(FromHex(reply), room);
            Tape.Input.insert(Tape.Input.end(), packets.begin(), packets.end());
        }
    }
};

// Error blocks: of cursor 1 and command 3, with 1403 and without.
#define ZEROS "00000000000000000000000000000000000000"
constexpr std::string_view NoMore =
    "04 0103 02057B 00 00 0101 00 03" ZEROS "0119 194F52412D30313430333A206E6F206461746120666F756E640A";
constexpr std::string_view Good = "04 00 00 00 00 0101 00 03" ZEROS;

// Two columns, N NUMBER(10) and T VARCHAR2(5), as the reply to an execution describes them.
constexpr std::string_view Described =
    "10 00 00 0102 00"
    "02 00 0A 00 0116 00 00 00 00 00 00 00 01 00 0101 014E 00 00 00 00"
    "01 00 00 00 0105 00 00 00 00 00 01 0105 01 00 0101 0154 00 00 00 00"
    "00 00 00 00 00 00";

struct TTwoColumns {
    int32_t Number[8] = {};
    char Text[8][6] = {};
    int16_t Null[8][2] = {};
    uint16_t Length[8] = {};

    void Define(TNetStmt& statement) {
        TNetBuffers buffers;
        buffers.DataType = TypeInteger;
        buffers.Value = reinterpret_cast<uint8_t*>(Number);
        buffers.ValueSize = buffers.ValueSkip = 4;
        buffers.Indicators = reinterpret_cast<uint8_t*>(&Null[0][0]);
        buffers.IndicatorSkip = 4;
        statement.DefineByPos(nullptr, 1, buffers);
        buffers.DataType = TypeChar;
        buffers.Value = reinterpret_cast<uint8_t*>(Text);
        buffers.ValueSize = buffers.ValueSkip = 6;
        buffers.Indicators = reinterpret_cast<uint8_t*>(&Null[0][1]);
        buffers.Lengths = reinterpret_cast<uint8_t*>(Length);
        buffers.LengthSkip = 2;
        statement.DefineByPos(nullptr, 2, buffers);
    }
    std::string Rows(uint32_t count) const {
        std::string text;
        for (uint32_t i = 0; i < count; ++i) {
            text += Null[i][0] ? "-" : std::to_string(Number[i]);
            text += Null[i][1] ? "|- " : "|" + std::string(Text[i], Length[i]) + " ";
        }
        return text;
    }
};

TEST(Statements, TheTextTellsTypeAndBinds) {
    struct TCase {
        std::string Sql;
        TNetStmtType Type;
        std::string Binds;  // in the order of the text
        std::string Sent;   // "": as it stands
    };
    const TCase cases[] = {
        {"/* :no */ ((select * from t where a = :a and b = :B or c = :a))", StmtSelect, "a B a ", ""},
        {"with x as (select 1 from dual) select * from x;", StmtSelect, "",
         "with x as (select 1 from dual) select * from x "},
        {"insert into t values (':x', :1, :\"q\") returning a into :r", StmtInsert, "1 \"q\" r ", ""},
        {"begin a := :x; :x := :y; end;", StmtBegin, "x x y ", ""},
        {"begin :\"Q\" := :y || :\"Q\"; end;", StmtBegin, "\"Q\" y \"Q\" ", "begin :p1 := :p2 || :p1; end;"},
        {"create trigger t before insert on u begin :new.a := :old.a; end;", StmtCreate, "", ""},
        {"merge into t using u on (a = :a) when matched then delete;", StmtMerge, "a ",
         "merge into t using u on (a = :a) when matched then delete "},
        {"select n'caf\xC3\xA9 \\ ''x''', m.n from m", StmtSelect, "",
         "select U'caf\\00E9 \\005C ''x''', m.n from m"},
        {"grant select on t to u", StmtUnknown, "", ""},
    };
    TTapedSession session;
    session.Env.ReplaceNLiterals = true;
    for (const TCase& item : cases) {
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        ASSERT_EQ(statement.Prepare(&session.Error, item.Sql), 0) << session.Error.ErrorText;
        EXPECT_EQ(statement.Type(), item.Type) << item.Sql;
        EXPECT_EQ(statement.Sql(), item.Sent.empty() ? item.Sql : item.Sent);
        std::string binds;
        TNetParam* bind;
        for (uint32_t i = 1; statement.BindByPos(nullptr, i, {}, &bind) == 0; ++i) binds += bind->Name + " ";
        EXPECT_EQ(binds, item.Binds) << item.Sql;
    }
}

// The server leaves out values that are those of the row before, also when that row came
// with an earlier reply; and packets end anywhere.
TEST(Statements, RowsArriveInPacketsOfAnyLength) {
    constexpr std::string_view First = "06 00 00 00 00 00 00 00 07 02C12B 026162 07 00 026364";
    constexpr std::string_view Second =
        "06 00 00 00 00 00 00 00 15 0101 01 07 02C102 15 0101 02 07 0178 15 0101 00 07";
    std::string first = std::string(First) + std::string(Good),
                last = std::string(Second) + std::string(NoMore);
    std::string executed = std::string(Described) + std::string(Good);
    for (bool ahead : {false, true}) {
        std::string withRows = std::string(Described) + first;
        for (size_t room = 1; room < 200; ++room) {
            TTapedSession session;
            if (ahead) session.Answer({withRows, last}, room);
            else session.Answer({executed, first, last}, room);
            TNetStmt statement(&session.Env);
            statement.SvcCtx = &session.Svc;
            statement.Prepare(nullptr, "select n, t from x");
            uint32_t prefetch = ahead ? 2 : 0;
            statement.SetAttribute(&prefetch, 4, AttrPrefetchRows, nullptr);
            ASSERT_EQ(statement.Execute(&session.Error), 0) << room << session.Error.ErrorText;
            TTwoColumns rows;
            rows.Define(statement);
            ASSERT_EQ(statement.Fetch(&session.Error, 2), 0) << room << session.Error.ErrorText;
            ASSERT_EQ(rows.Rows(2), "42|ab -|cd ") << room;
            ASSERT_EQ(statement.Fetch(&session.Error, 8), 100) << room << session.Error.ErrorText;
            ASSERT_EQ(rows.Rows(3), "1|cd 1|x 1|x ") << room;
        }
    }
}

// Damaged replies end in an error, never in a crash; what has moved out of step closes the
// connection. Run under AddressSanitizer.
TEST(Statements, DamagedRepliesEndInErrors) {
    std::string text = std::string(Described) + "06 00 00 00 00 00 00 00 07 02C12B 026162 07 00 026364" +
                       std::string(NoMore);
    const TBytes reply = FromHex(text);
    auto run = [](const TBytes& bytes) {
        TTapedSession session;
        session.Tape.Input = DataPackets(bytes);
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        statement.Prepare(nullptr, "select n, t from x");
        uint32_t prefetch = 2;
        statement.SetAttribute(&prefetch, 4, AttrPrefetchRows, nullptr);
        int32_t status = statement.Execute(&session.Error);
        TTwoColumns rows;
        rows.Define(statement);
        if (status == 0) statement.Fetch(&session.Error, 8);
        return status;
    };
    ASSERT_EQ(run(reply), 0);
    for (size_t length = 0; length < reply.size(); ++length)
        EXPECT_EQ(run({reply.begin(), reply.begin() + ptrdiff_t(length)}), -1) << length;
    for (size_t i = 0; i < reply.size(); ++i) {
        for (int value : {0, 1, 4, 7, 127, 128, 253, 254, 255}) {
            TBytes damaged = reply;
            damaged[i] = uint8_t(value);
            run(damaged);
        }
    }
}

TEST(Statements, ReturnedRowsStayWithinTheirCells) {
    // Five elements for one cell, then the next bind.
    TTapedSession session;
    session.Answer(
        {"0B 00 0102 00 00 00 00 00 10 10 07 0105 02C102 00 02C103 00 02C104 00 02C105 00 02C106 00 0101 "
         "0178 00 04 0105 00 00 00 0101 00 07" ZEROS});
    TNetStmt statement(&session.Env);
    statement.SvcCtx = &session.Svc;
    statement.Prepare(nullptr, "delete from t returning a, b into :a, :b");
    int32_t cells[6] = {0, -7, -7, -7, -7, -7};
    char text[4] = {};
    TNetBuffers buffers{.DataType = TypeInteger, .Value = reinterpret_cast<uint8_t*>(cells), .ValueSize = 4};
    buffers.ValueSkip = 4;
    statement.BindByPos(nullptr, 1, buffers);
    buffers = {.DataType = 5, .Value = reinterpret_cast<uint8_t*>(text), .ValueSize = 4};
    statement.BindByPos(nullptr, 2, buffers);
    ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
    EXPECT_EQ(cells[0], 1);
    EXPECT_EQ(cells[1], -7);
    EXPECT_STREQ(text, "x");
}

// Servers before release 10 take parse and execution, description and fetch apart, and
// send an indicator behind each value.
TEST(Statements, OldServersAreAskedInSeparateCalls) {
    TTapedSession session(8);
    session.Svc.ServerVersion = 9020;
    std::string described = "08 0102 02 00 0A 00 0116 00 00 00 00 00 00 00 01 00 0101 014E 00 00 "
                            "01 00 00 00 0105 00 00 00 00 00 01 0105 01 00 0101 0154 00 00 09";
    std::string rows =
        "06 00 00 00 00 00 00 00 07 02C12B 00 026162 00 07 00 8101 026364 00" + std::string(NoMore);
    session.Answer({"08 0105 09", "04 00 00 00 00 0105 00 03" ZEROS, described, rows, "09"});
    {
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        statement.Prepare(nullptr, "select n, t from x");
        ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
        TTwoColumns values;
        values.Define(statement);
        ASSERT_EQ(statement.Fetch(&session.Error, 8), 100) << session.Error.ErrorText;
        EXPECT_EQ(values.Rows(2), "42|ab -|cd ");
    }
    std::string calls;
    const TBytes& sent = session.Tape.Output;
    for (size_t at = 0; at < sent.size(); at += LoadBE<uint16_t>(&sent[at]))
        calls += std::to_string(sent[at + 11]) + " ";
    EXPECT_EQ(calls, "2 71 98 71 ");
}

}  // namespace lumaris
