// Statements against replies given as bytes.
#include <gtest/gtest.h>

#include <numeric>

#include "Wire.h"
#include "oranet/BindValues.h"
#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

// A session at a level, whose server is a tape.
struct TTapedSession {
    // Declared before Svc, whose connection works on this tape: it is built earlier and destroyed
    // later than the connection.
    TTape Tape;
    TNetEnvHandle Env{0};
    TNetErrorHandle Error{&Env};
    TNetSvcCtx Svc;

    // No logon takes place. What it would have agreed on is handed over directly, and level and
    // version decide which calls and formats the statements use.
    explicit TTapedSession(int level = 18, int version = 19000)
        : Svc(&Env, Connect(Tape, level),
              {.TTCLevel = uint8_t(level),
               .ServerVersion = uint16_t(version),
               .ServerVersionNumber = 19000,
               .ServerCharsetId = 873,
               .ServerNationalCharsetId = 2000,
               .ClientCharsetId = 873}) {}
    // Static because it runs while the members are still being initialized; of these it touches
    // only the tape, which is already complete.
    static std::unique_ptr<TTNSConnection> Connect(TTape& tape, int level) {
        auto connection = std::make_unique<TTapeConnection>(tape);
        // Variable integers are a length byte and that many digits, highest first: 0102 is 2,
        // 02057B is 1403, and a lone 00 is zero.
        connection->SetForms(TTtcStream::Variable, TTtcStream::Variable);
        connection->SetShortLengths(true);
        connection->SetTTCLevel(level);
        return connection;
    }
    // Replies in packets of at most `room` payload bytes, each reply in packets of its own.
    void Answer(const std::vector<std::string>& replies, size_t room = 8000) {
        // Unread input is dropped and reading starts over. Output is left alone, so Calls still
        // sees what was sent before.
        Tape.Input.clear();
        Tape.Position = 0;
        for (const std::string& reply : replies) {
            TBytes packets = DataPackets(FromHex(reply), room);
            Tape.Input.insert(Tape.Input.end(), packets.begin(), packets.end());
        }
    }
    // The function codes that were sent; of a packet that begins with something else, its
    // first bytes.
    std::string Calls() const {
        std::string calls;
        // Each packet begins with its own length in two bytes, which leads to the next one.
        for (TByteView sent = Tape.Output; !sent.empty(); sent = sent.subspan(LoadBE<uint16_t>(sent.data())))
            calls += (sent[10] == MsgFunction ? std::to_string(sent[11]) : Hex(sent.subspan(10, 4))) + " ";
        return calls;
    }
};

// Error blocks: of cursor 1 and command 3, with 1403 and without.
#define ZEROS "00000000000000000000000000000000000000"
// Read as integers: 0103 is a row count of 3, 02057B is 0x057B = 1403, and the 0101 behind two
// zeros is the cursor. Behind the zeros stands the message, with its length of 0x19 = 25 bytes.
constexpr std::string_view NoMore =
    "04 0103 02057B 00 00 0101 00 03" ZEROS "0119 194F52412D30313430333A206E6F206461746120666F756E640A";
// With a code of 0 the block ends without a message.
constexpr std::string_view Good = "04 00 00 00 00 0101 00 03" ZEROS;

// Two columns, N NUMBER(10) and T VARCHAR2(5), as the reply to an execution describes them.
constexpr std::string_view Described =
    "10 00 00 0102 00"
    "02 00 0A 00 0116 00 00 00 00 00 00 00 01 00 0101 014E 00 00 00 00"
    "01 00 00 00 0105 00 00 00 00 00 01 0105 01 00 0101 0154 00 00 00 00"
    "00 00 00 00 00 00";

// Replaces the first occurrence. The part must be there, since std::string::replace throws when
// find returns npos. Here it turns the type byte 02 of column N into 0C, a DATE.
std::string Replaced(std::string_view text, std::string_view part, std::string_view other) {
    return std::string(text).replace(text.find(part), part.size(), other);
}

// Cells for two columns and at most 8 rows, so no fetch may ask for more. A statement writes
// straight into them, which means that they must live until its last fetch. Each fetch fills them
// from row 0 again.
struct TTwoColumns {
    int32_t Number[8] = {};
    char Text[8][6] = {};
    // Both indicators of a row lie side by side, so each column steps 4 bytes from row to row,
    // starting at its own element.
    int16_t Null[8][2] = {};
    uint16_t Length[8] = {};

    // One description serves both columns: what the second doesn't set anew, such as
    // IndicatorSkip, is carried over from the first. Lengths are added after the first define, so
    // the number has none.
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
    // A set indicator prints as "-". The text is cut by its reported length and not by a
    // terminator, so a wrong length shows up: 42 with "ab", then a null with "cd", gives "42|ab
    // -|cd ".
    std::string Rows(uint32_t count) const {
        std::string text;
        for (uint32_t i = 0; i < count; ++i) {
            text += Null[i][0] ? "-" : std::to_string(Number[i]);
            text += Null[i][1] ? "|- " : "|" + std::string(Text[i], Length[i]) + " ";
        }
        return text;
    }
};

TEST(Statements, TextsAreAnnouncedWithRoomForOutputs) {
    // Half as much again is announced, so 10 becomes 15 and 9000 becomes 13500, up to the limit of
    // a column. A buffer of 4000 stays at 4000 unless a longer text is in it: 4200 makes it 6000.
    // The limit yields to the longest text, so 4200 is announced even where 4000 is the limit.
    const struct {
        int32_t Size;      // of the caller's buffer
        uint32_t Longest;  // of its texts
        int32_t Limit;     // of a column
        uint32_t Announced;
    } cases[] = {{10, 0, 32767, 15},      {4000, 0, 32767, 4000}, {4000, 4200, 32767, 6000},
                 {9000, 0, 32767, 13500}, {9000, 0, 4000, 4000},  {4000, 4200, 4000, 4200}};
    TNetParam bind(nullptr, "a", false);
    bind.Buffers.DataType = TypeChar;
    for (const auto& c : cases) {
        bind.Buffers.ValueSize = c.Size;
        bind.LongestText = c.Longest;
        const TNetAgreement agreed{.TTCLevel = 18, .ClientCharsetId = 871, .MaxVarcharSize = c.Limit};
        EXPECT_EQ(AnnounceType(agreed, bind, false).MaxLength, c.Announced) << c.Size << " " << c.Longest;
    }
}

// Comments and parentheses before the first word are passed over, and a colon inside a comment, a
// literal or a trigger body makes no bind. The closing semicolon of a query or a merge gives way
// to a blank, while a block keeps its own.
TEST(Statements, TheTextTellsTypeAndBinds) {
    struct TCase {
        std::string Sql;
        TStmtType Type;
        std::string Binds;  // in the order of the text
        // In a block with a quoted bind the names are replaced by numbered ones, the same name by
        // the same number: "Q", y, "Q" become p1, p2, p1. An insert keeps its quoted name.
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
        {"select n'caf\xC3\xA9 \\ ''x''', m.n from m", StmtSelect, "", "select U'caf\\00E9 \\005C ''x''', m.n from m"},
        {"grant select on t to u", StmtUnknown, "", ""},
    };
    TTapedSession session;
    // Asks for N literals to be sent as U literals. There a backslash begins an escape, so one
    // that belongs to the text becomes \005C itself, just as the accented letter becomes \00E9.
    // The n in m.n is a column and stays.
    session.Env.ReplaceNLiterals = true;
    for (const TCase& item : cases) {
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        ASSERT_EQ(statement.Prepare(&session.Error, item.Sql), 0) << session.Error.ErrorText;
        EXPECT_EQ(statement.Type(), item.Type) << item.Sql;
        EXPECT_EQ(statement.Sql(), item.Sent.empty() ? item.Sql : item.Sent);
        std::string binds;
        TNetParam* bind;
        // Binding without buffers serves to list the names: it fails at the first position that
        // has no bind, which ends the loop. A name that is used twice takes two positions.
        for (uint32_t i = 1; statement.BindByPos(nullptr, i, {}, &bind) == 0; ++i) binds += bind->Name + " ";
        EXPECT_EQ(binds, item.Binds) << item.Sql;
    }
}

// The server leaves out values that are those of the row before, also when that row came
// with an earlier reply; and packets end anywhere.
TEST(Statements, RowsArriveInPacketsOfAnyLength) {
    // A row is 07 and a length with its bytes for each column. In 02C12B the digit byte 2B is 43,
    // one more than the digit, so the number is 42; 026162 is "ab". A length of 00 is a null.
    constexpr std::string_view First = "06 00 00 00 00 00 00 00 07 02C12B 026162 07 00 026364";
    // Before each row, 15 brings a bit mask of the columns that follow. Mask 01 sends the number 1
    // and keeps "cd" from the reply before, 02 sends "x" and keeps the 1, and 00 sends nothing,
    // which repeats the row.
    constexpr std::string_view Second = "06 00 00 00 00 00 00 00 15 0101 01 07 02C102 15 0101 02 07 0178 15 0101 00 07";
    std::string first = std::string(First) + std::string(Good), last = std::string(Second) + std::string(NoMore);
    std::string executed = std::string(Described) + std::string(Good);
    // Once the rows come with a fetch of their own, once the first two come ahead with the
    // execution. Then there is one reply less, and the last row that came ahead is the one the
    // next reply builds on.
    for (bool ahead : {false, true}) {
        std::string withRows = std::string(Described) + first;
        // From one byte per packet upwards, so that a packet ends once between any two bytes of
        // the shorter replies, also within integers and values.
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
            // Eight rows are asked for and three come. The 1403 behind them turns into status 100,
            // not into an error.
            ASSERT_EQ(statement.Fetch(&session.Error, 8), 100) << room << session.Error.ErrorText;
            // The three rows are written from the first cell on, over those of the fetch before.
            ASSERT_EQ(rows.Rows(3), "1|cd 1|x 1|x ") << room;
        }
    }
}

// A server that fails in the middle of a fetch breaks off its reply wherever that is.
TEST(Statements, RowsBeforeAnErrorAreDelivered) {
    TTapedSession session;
    // The second reply stops within its fourth row: the text is announced with 4 bytes, and none
    // follow.
    session.Answer({std::string(Described) + std::string(Good),
                    "06 00 00 00 00 00 00 00 07 02C102 0161 07 02C103 0162 07 02C104 0163 07 02C105 04"});
    // Two marker packets of 11 bytes, 8 of header and 3 of content. The first breaks off the
    // reply, the second resets the connection, and the error comes after them.
    for (std::string_view packet : {"000B 0000 0C 00 0000 010001", "000B 0000 0C 00 0000 010002"})
        for (uint8_t byte : FromHex(packet)) session.Tape.Input.push_back(byte);
    // 05C4 is 1476, with a row count of 3: the complete rows count, the half one doesn't.
    TBytes error = DataPackets(FromHex("04 0103 0205C4 00 00 0101 00 03" ZEROS "08 4F52412D3134370A"));
    session.Tape.Input.insert(session.Tape.Input.end(), error.begin(), error.end());

    TNetStmt statement(&session.Env);
    statement.SvcCtx = &session.Svc;
    statement.Prepare(nullptr, "select n, t from x");
    ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
    // With five rows fetched ahead, the first call already reads up to the error. It still returns
    // 0 for its two rows; the error has to wait until the third row has been handed out.
    uint32_t prefetch = 5;
    statement.SetAttribute(&prefetch, 4, AttrPrefetchRows, nullptr);
    TTwoColumns rows;
    rows.Define(statement);
    ASSERT_EQ(statement.Fetch(&session.Error, 2), 0) << session.Error.ErrorText;
    EXPECT_EQ(rows.Rows(2), "1|a 2|b ");
    EXPECT_EQ(statement.Fetch(&session.Error, 2), -1);
    EXPECT_EQ(rows.Rows(1), "3|c ");
    EXPECT_EQ(session.Error.ErrorCode, 1476);
    EXPECT_EQ(statement.Fetch(&session.Error, 2), -1);  // and nothing more is asked for
}

// Damaged replies end in an error, never in a crash; what has moved out of step closes the
// connection. Run under AddressSanitizer.
TEST(Statements, DamagedRepliesEndInErrors) {
    std::string text =
        std::string(Described) + "06 00 00 00 00 00 00 00 07 02C12B 026162 07 00 026364" + std::string(NoMore);
    const TBytes reply = FromHex(text);
    // Returns the status of the execution alone. The fetch runs so that damage in the rows is met
    // as well, but its result isn't passed on.
    auto run = [](const TBytes& bytes) {
        TTapedSession session;
        session.Tape.Input = DataPackets(bytes);
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        statement.Prepare(nullptr, "select n, t from x");
        // Lets the rows be taken from the reply to the execution, so that one reply holds
        // description, rows and error block.
        uint32_t prefetch = 2;
        statement.SetAttribute(&prefetch, 4, AttrPrefetchRows, nullptr);
        int32_t status = statement.Execute(&session.Error);
        TTwoColumns rows;
        rows.Define(statement);
        if (status == 0) statement.Fetch(&session.Error, 8);
        return status;
    };
    // The whole reply has to work first, or the failures below would prove nothing.
    ASSERT_EQ(run(reply), 0);
    // Each shorter beginning, the empty one included, must fail, since the error block that ends a
    // reply isn't complete.
    for (size_t length = 0; length < reply.size(); ++length)
        EXPECT_EQ(run({reply.begin(), reply.begin() + ptrdiff_t(length)}), -1) << length;
    for (size_t i = 0; i < reply.size(); ++i) {
        // Small numbers and the edges of a byte, put in place of each byte in turn. The status
        // isn't checked, because some changes, such as another letter in a text, leave a valid
        // reply.
        for (int value : {0, 1, 4, 7, 127, 128, 253, 254, 255}) {
            TBytes damaged = reply;
            damaged[i] = uint8_t(value);
            run(damaged);
        }
    }
}

TEST(Statements, ShortValuesLeaveNoForeignBytes) {
    TTapedSession session;
    // Column N is described as a DATE, whose value has 7 bytes, but the row brings just three: 78,
    // 7C and 01.
    session.Answer({Replaced(Described, "02 00 0A", "0C 00 0A") + std::string(Good),
                    "06 00 00 00 00 00 00 00 07 03787C01 0161 " + std::string(NoMore)});
    TNetStmt statement(&session.Env);
    statement.SvcCtx = &session.Svc;
    statement.Prepare(nullptr, "select d, t from x");
    ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
    // Filled beforehand, so that bytes left as they were would show: the four missing ones must
    // become zero and not stay 4, 5, 6, 7.
    uint8_t date[7] = {1, 2, 3, 4, 5, 6, 7};
    // The second column isn't defined, yet its value must be read over to reach the error block.
    statement.DefineByPos(nullptr, 1, {.DataType = TypeDate, .Value = date, .ValueSize = sizeof date});
    ASSERT_EQ(statement.Fetch(&session.Error, 1), 100) << session.Error.ErrorText;
    EXPECT_EQ(Hex(date), "787C0100000000");
}

// Who has defined two columns waits for two values in each row.
TEST(Statements, RowsKeepTheColumnsThatWereDefined) {
    // The same N as in Described, but without T, as if the table had changed between two replies.
    constexpr std::string_view oneColumn =
        "10 00 00 0101 00"
        "02 00 0A 00 0116 00 00 00 00 00 00 00 01 00 0101 014E 00 00 00 00"
        "00 00 00 00 00 00";
    // Taken as a row of two, "07 02C102" would go on into the error block behind it, and its 04
    // would be read as the length of a text. The number of values must therefore be checked
    // against the columns that were defined.
    const std::string header = "06 00 00 00 00 00 00 00 ", dates = Replaced(Described, "02 00 0A", "0C 00 0A"),
                      both = "07 02C102 0161 ", one = "07 02C102 ";
    const std::string two = std::string(Described) + header + both, less = std::string(oneColumn);
    const std::string good(Good), last(NoMore);
    // The new description comes with the first fetch, with a fetch after rows that came ahead,
    // with a date in place of the number, and in the middle of the rows that come ahead.
    const std::vector<std::string> cases[] = {
        {std::string(Described) + good, less + header + one + last},  // while rows are fetched
        {two + good, less + header + one + last},
        {std::string(Described) + good, dates + header + "07 07787C0101010101 0161" + last},  // no numbers
        {two + less + one + good, last},  // among the rows that come ahead
    };
    for (const auto& replies : cases) {
        TTapedSession session;
        session.Answer(replies);
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        statement.Prepare(nullptr, "select n, t from x");
        uint32_t prefetch = 2;
        statement.SetAttribute(&prefetch, 4, AttrPrefetchRows, nullptr);
        int32_t status = statement.Execute(&session.Error);
        TTwoColumns rows;
        rows.Define(statement);
        // The change may be noticed by the execution or by the fetch; either may report it, but it
        // must be a protocol error.
        if (status == 0) status = statement.Fetch(&session.Error, 8);
        EXPECT_EQ(status, -1) << &replies - cases;
        EXPECT_EQ(session.Error.ErrorText, EProtocolError().what());
    }
}

TEST(Statements, ReturnedRowsStayWithinTheirCells) {
    // Five elements for one cell, then the next bind.
    TTapedSession session;
    // The first bind returns 0105, five rows, with the numbers 1 to 5, each with a 00 behind it.
    // The four that have no cell must still be read, because the count of the second bind follows
    // them directly.
    session.Answer(
        {"0B 00 0102 00 00 00 00 00 10 10 07 0105 02C102 00 02C103 00 02C104 00 02C105 00 02C106 00 0101 "
         "0178 00 04 0105 00 00 00 0101 00 07" ZEROS});
    TNetStmt statement(&session.Env);
    statement.SvcCtx = &session.Svc;
    statement.Prepare(nullptr, "delete from t returning a, b into :a, :b");
    // The -7 behind the first cell are guards: a second value written one step on would replace
    // cells[1].
    int32_t cells[6] = {0, -7, -7, -7, -7, -7};
    char text[4] = {};
    TNetBuffers buffers{.DataType = TypeInteger, .Value = reinterpret_cast<uint8_t*>(cells), .ValueSize = 4};
    buffers.ValueSkip = 4;
    statement.BindByPos(nullptr, 1, buffers);
    // The assignment sets the other fields back to their defaults, so nothing of the first bind
    // carries over.
    buffers = {.DataType = 5, .Value = reinterpret_cast<uint8_t*>(text), .ValueSize = 4};
    statement.BindByPos(nullptr, 2, buffers);
    ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
    EXPECT_EQ(cells[0], 1);
    EXPECT_EQ(cells[1], -7);
    EXPECT_STREQ(text, "x");
}

// Old servers take parse and execution, description and fetch apart, and send an indicator
// behind each value. The oldest describe as many columns in one answer as they like.
TEST(Statements, OldServersAreAskedInSeparateCalls) {
    struct TCase {
        int Level, Version;
        std::vector<std::string> Replies;
        const char* Calls;
    };
    // Behind each value stands its indicator: 00 for a value that is there, 8101 for a null. The
    // high bit of the length byte marks a negative number, so 8101 is -1.
    const std::string rows = "07 02C12B 00 026162 00 07 00 8101 026364 00";
    // There is one reply for each call, in the same order. The first opens cursor 5, which the
    // error blocks name again as 0105. Level 8 describes both columns in one call, 98, while level
    // 4 needs call 43 twice. The shorter row header and error block belong to level 4 too.
    const TCase cases[] = {
        {8,
         9020,
         {"08 0105 09", "04 00 00 00 00 0105 00 03" ZEROS,
          "08 0102 02 00 0A 00 0116 00 00 00 00 00 00 00 01 00 0101 014E 00 00 "
          "01 00 00 00 0105 00 00 00 00 00 01 0105 01 00 0101 0154 00 00 09",
          "06 00 00 00 00 00 00 00" + rows + std::string(NoMore), "09"},
         "2 71 98 71 8 "},
        {4,
         7230,
         {"08 0105 09", "04 00 00 00 00 0105 00 03 000000000000000000000000000000",
          "08 0102 0101 02 00 0A 00 0116 00 00 01 01 0102 02 4E00 09",
          "08 0102 0101 01 00 00 00 0105 00 00 01 01 0102 02 5400 09",
          "06 00 00 00 00 00" + rows +
              "04 0102 02057B 00 00 0105 00 03 000000000000000000000000000000 08 4F52412D3134300A",
          "09"},
         "2 71 43 43 71 8 "},
    };
    for (const TCase& item : cases) {
        SCOPED_TRACE(item.Level);
        TTapedSession session(item.Level, item.Version);
        session.Answer(item.Replies);
        {
            // The scope ends the statement before the calls are compared, so that the closing
            // call, 8, is among them.
            TNetStmt statement(&session.Env);
            statement.SvcCtx = &session.Svc;
            statement.Prepare(nullptr, "select n, t from x");
            ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
            TTwoColumns values;
            values.Define(statement);
            ASSERT_EQ(statement.Fetch(&session.Error, 8), 100) << session.Error.ErrorText;
            EXPECT_EQ(values.Rows(2), "42|ab -|cd ");
            void* column;
            ASSERT_EQ(statement.ParamGet(nullptr, &column, 2), 0);
            // At level 4 the name arrives as the two bytes 5400; the zero behind the letter must
            // not become part of it.
            EXPECT_EQ(NetHandle<TNetParam>(column)->Name, "T");
        }
        EXPECT_EQ(session.Calls(), item.Calls);
    }
}

// Up to level 7 the values of a block follow when the server asks for them, and RETURNING
// needs a block.
TEST(Statements, OldServersAskForTheValuesOfBlocks) {
    TTapedSession session(7, 8100);
    // 0B lists two binds with a direction byte each, 20 for :a and 10 for :b. It asks for the
    // input values, which go out as a message of their own before the result can come.
    session.Answer({"08 0105 09", "0B 00 0102 00 00 00 00 00 20 10", "07 02C12B 00 04 0101 00 00 00 0105 00 2F" ZEROS,
                    "0B 00 0102 00 00 00 00 00 20 10", "07 00 8101 04 0101 00 00 00 0105 00 2F" ZEROS, "09"});
    {
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        statement.Prepare(nullptr, "insert into t values (:a) returning b into :b");
        EXPECT_EQ(statement.Sql(), "begin insert into t values (:a) returning b into :b; end;");
        int32_t a = 1, b = 0;
        int16_t null = 0;
        statement.BindByPos(nullptr, 1,
                            {.DataType = TypeInteger, .Value = reinterpret_cast<uint8_t*>(&a), .ValueSize = 4});
        statement.BindByPos(nullptr, 2,
                            {.DataType = TypeInteger,
                             .Value = reinterpret_cast<uint8_t*>(&b),
                             .ValueSize = 4,
                             .Indicators = reinterpret_cast<uint8_t*>(&null)});
        // The answer 07 02C12B 00 is the value 42 with an indicator of 0.
        ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
        EXPECT_EQ(b, 42);
        // The cursor is used again, so no second call 2 appears in the list below, but the value
        // of :a is asked for and sent once more.
        ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
        // This time the value is empty and its indicator 8101, which is -1.
        EXPECT_EQ(null, -1);
    }
    // 0702C102 is a row with the number 1, the value of a. Nothing is sent for b, which is output
    // only.
    EXPECT_EQ(session.Calls(), "2 71 0702C102 71 0702C102 8 ");
}

// A reply of a recorded server in the form that our sessions agree on. The recorded client
// took integers of fixed width, a status and a number in front of every error block.
class TRecordedReply {
public:
    // The whole conversion happens here: message after message is read, and Bytes is complete when
    // the constructor returns.
    explicit TRecordedReply(TByteView recorded) : in_(recorded) {
        while (!in_.AtEnd()) Message();
    }
    TBytes Bytes;

private:
    // By letter: 1 a byte, 2 and 4 integers, s an integer of one byte, L a length and a byte
    // string, C a byte string. Returns the last integer.
    uint32_t Copy(std::string_view fields) {
        uint32_t value = 0;
        for (char field : fields) {
            switch (field) {
                case '1': Raw(1); break;
                case 's': Integer(value = in_.U8()); break;
                case '2': Integer(value = in_.U16LE()); break;
                case '4': Integer(value = in_.U32LE()); break;
                case 'L':
                    // A length of zero stands alone. Otherwise the byte string follows, which
                    // repeats its length in one byte, so the case falls through to C.
                    if (Copy("4") == 0) break;
                    [[fallthrough]];
                // The length byte is copied first and then read back from the output to tell how
                // many bytes go with it.
                case 'C': Raw(1), Raw(Bytes.back()); break;
            }
        }
        return value;
    }
    void Raw(size_t count) {
        TByteView bytes = in_.Bytes(count);
        Bytes.insert(Bytes.end(), bytes.begin(), bytes.end());
    }
    // Writes the digits without leading zeros behind their count: 330, which is 0x014A, becomes 02
    // 01 4A, and 0 becomes a single 00.
    void Integer(uint32_t value) {
        TBytes digits;
        for (; value; value >>= 8) digits.insert(digits.begin(), uint8_t(value));
        Bytes.push_back(uint8_t(digits.size()));
        Bytes.insert(Bytes.end(), digits.begin(), digits.end());
    }
    // The type byte is the same in both forms and is copied. It selects the fields that follow,
    // which must be taken to the last byte, since the next message begins right behind them with
    // no length in between.
    void Message() {
        Raw(1);
        switch (Bytes.back()) {
            case 4: {
                // Drops the status (4 bytes) and the number (2), which our sessions don't expect.
                in_.Skip(6);
                Copy("4");
                uint32_t code = Copy("2");
                Copy(
                    "2222112211"
                    "42142"
                    "41124"
                    "L242");
                // A message text follows a code other than 0, as in NoMore and Good above.
                if (code) Copy("C");
                break;
            }
            case 6: Copy("12442LL"); break;
            case 7:
                // A row doesn't say how many values it has, so the description must have come
                // earlier in the same reply.
                for (uint32_t i = 0; i < columns_; ++i) Copy("C");
                break;
            case 8:
                for (uint32_t count = Copy("2"); count > 0; --count) Copy("4");
                Copy("2");  // of bytes; none were recorded
                for (uint32_t count = Copy("2"); count > 0; --count) Copy("LL2");
                Copy("4");
                break;
            case 9: in_.Skip(6); break;
            case 11: {
                Copy("1");
                uint32_t binds = Copy("2");
                Copy("442LL");
                Raw(binds);
                break;
            }
            case 16: {
                // The length in front comes as four bytes and goes out as one, with the bytes
                // themselves unchanged.
                uint32_t hash = in_.U32LE();
                Bytes.push_back(uint8_t(hash));
                Raw(hash);
                Copy("4");
                columns_ = Copy("4");
                Copy("1");
                for (uint32_t i = 0; i < columns_; ++i) Copy("111s444L221411LLL2");
                Copy("L4444L");
                break;
            }
            default: FAIL() << "message " << int(Bytes.back());
        }
    }

    TByteReader in_;
    // Set by a description (16) and used by the rows (7) after it. It starts at 0 with each reply.
    uint32_t columns_ = 0;
};

TEST(Statements, RepliesOfRecordedServersAreUnderstood) {
    TTapedSession session(11, 11100);
    std::vector<TRecordedPacket> packets = ReadRecording("session-11.1.txt");
    if (packets.empty()) GTEST_SKIP() << "the recordings are not here";
    // The server's first answers belong to the logon, which a taped session skips.
    constexpr size_t LogonAnswers = 8;
    for (size_t i = 0, answers = 0; i < packets.size(); ++i) {
        // The counter moves for packets of the server alone, because the test in front of it ends
        // the condition for the others.
        if (!packets[i].FromServer || answers++ < LogonAnswers) continue;
        // Leaves out 10 bytes, header and flags, and packs the converted message anew. Each
        // recorded packet is converted by itself and so has to hold whole messages.
        TBytes reply = DataPackets(TRecordedReply(TByteView(packets[i].Bytes).subspan(10)).Bytes);
        session.Tape.Input.insert(session.Tape.Input.end(), reply.begin(), reply.end());
    }

    struct TCase {
        const char* Sql;
        const char* Columns;
        std::string Row;
        uint32_t Cursor;
    };
    // The order matters: the replies lie on one tape that is never wound back, so each statement
    // takes up where the one before has stopped. The cursor numbers are those of the recording.
    const TCase cases[] = {
        {"select user from dual", "USER 1 30 30 0 0 1; ", "OPENWALL", 2},
        {"begin dbms_output.disable; end;", "", "", 3},
        {"select attribute, scope, numeric_value, char_value, date_value from p",
         "ATTRIBUTE 1 240 240 0 0 1; SCOPE 1 240 240 0 0 1; NUMERIC_VALUE 2 22 0 15 2 1; CHAR_VALUE 1 240 240 0 0 1; "
         "DATE_VALUE 12 1 0 0 0 1; ",
         "", 2},
        {"select char_value from p", "CHAR_VALUE 1 240 240 0 0 1; ", "", 3},
        {"begin dbms_application_info.set_module(:1, null); end;", "", "", 2},
        {"select decode('A', 'A', '1', '2') from dual", "DECODE('A','A','1','2') 1 1 1 0 0 1; ", "1", 3},
    };
    for (const TCase& item : cases) {
        SCOPED_TRACE(item.Sql);
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        ASSERT_EQ(statement.Prepare(&session.Error, item.Sql), 0);
        char module[] = "SQL*Plus";
        // Bound for each statement, though just one has a bind; the failure of the others is
        // ignored. The size of 9 is 8 letters and the terminator.
        statement.BindByPos(nullptr, 1, {.DataType = 5, .Value = reinterpret_cast<uint8_t*>(module), .ValueSize = 9});
        uint32_t prefetch = 1;
        statement.SetAttribute(&prefetch, 4, AttrPrefetchRows, nullptr);
        ASSERT_EQ(statement.Execute(&session.Error), 0) << session.Error.ErrorText;
        EXPECT_EQ(statement.CursorId(*statement.SvcCtx), int32_t(item.Cursor));
        EXPECT_EQ(session.Svc.SessionZone().Minutes, 330);
        std::string columns;
        void* handle;
        // Runs until ParamGet fails behind the last column. Blocks have none, so their list stays
        // empty and the fetch below is left out.
        for (uint32_t i = 1; statement.ParamGet(nullptr, &handle, i) == 0; ++i) {
            const TNetParam& c = *NetHandle<TNetParam>(handle);
            columns += Format("%s %d %d %d %d %d %d; ", c.Name, c.DataType, c.DataSize, c.CharSize, c.Precision,
                              c.Scale, c.Nullable);
        }
        EXPECT_EQ(columns, item.Columns);
        if (columns.empty()) continue;
        char text[100] = {};
        statement.DefineByPos(nullptr, 1, {.DataType = 5, .Value = reinterpret_cast<uint8_t*>(text), .ValueSize = 100});
        // Two rows are asked for and at most one is there, so the end of data is reported at once.
        // Without a row the text keeps its zeros and equals "".
        EXPECT_EQ(statement.Fetch(&session.Error, 2), 100) << session.Error.ErrorText;
        EXPECT_EQ(text, item.Row);
    }
}

}  // namespace lumaris
