// What a session costs and does, against a scripted server.
#include <gtest/gtest.h>

#include <algorithm>

#include "FakeServer.h"
#include "oracle/Lob.h"
#include "oracle/RecordSet.h"

namespace lumaris {
namespace {

using TCalls = std::vector<std::string>;

// One open session per test, on a server that answers from scripts and writes down its calls. The
// server is declared first, so it is destroyed after the connection that uses it.
struct Session : testing::Test {
    TFakeServer Server;
    TOCIConnection Connection;

    Session() {
        Connection.Direct = true;
        Connection.Username = "scott";
        Connection.Password = "tiger";
        Connection.Server = "db:1521/sales";
        Connection.Connect();
        // Forgets the calls of the logon, so that tests can compare the whole list with what they
        // caused themselves.
        Server.Calls.clear();
    }

    // Opens a query with the options that most tests here want. They are set before Prepare,
    // because the columns are described and laid out from there on.
    std::unique_ptr<TOCIRecordSet> Open(const std::string& sql, bool fetchAll = true) {
        auto rows = std::make_unique<TOCIRecordSet>();
        rows->SetConnection(&Connection);
        rows->SetProp(TQVRecordSet::PropInlineStrings, false);
        rows->SetProp(TQVRecordSet::PropFetchAll, fetchAll);
        rows->Command().SetProp(TOCICommand::PropRawAsText, false);
        rows->SetSQL(sql);
        rows->Prepare();
        rows->Open();
        return rows;
    }
    // Reads from the current record, so GetNextRecord has to be called first.
    static std::string Text(TOCIRecordSet& rows, int column) {
        return rows.GetFieldAsVariant(rows.FieldDescs()[column], rows.CurrentRecord()).AsText();
    }
};

// Each row holds its own index, from 0 to count - 1, so a test can check the order as well as the
// number of rows.
TFakeResult Numbers(int count) {
    TFakeResult result{{{"N", 2, 0, 9, 0}}, {}};
    for (int i = 0; i < count; ++i) result.Rows.push_back({std::to_string(i)});
    return result;
}

// The rows come along with the execute, and so does the news that there are no more: no fetch
// follows.
TEST_F(Session, SmallQueryTakesOneCall) {
    Server.Queries["select n from t"] = Numbers(25);
    auto rows = Open("select n from t");
    EXPECT_EQ(Server.Calls, TCalls{"execute select n from t"});
    EXPECT_EQ(rows->GetRecordCount(), 25);
    int expected = 0;
    for (rows->GetNextRecord(); !rows->GetEof(); rows->GetNextRecord())
        EXPECT_EQ(Text(*rows, 0), std::to_string(expected++));
    // The loop compares each value with its place; this catches rows missing at the end.
    EXPECT_EQ(expected, 25);
}

// The log holds the number of rows asked for, not received. The first four fetches ask for 750
// together; the last asks for 800, gets fewer and thereby knows the end, so no further call is
// made.
TEST_F(Session, LargeResultComesInGrowingArrays) {
    Server.Queries["select n from t"] = Numbers(1000);
    auto rows = Open("select n from t");
    EXPECT_EQ(rows->GetRecordCount(), 1000);
    EXPECT_EQ(Server.Calls,
              (TCalls{"execute select n from t", "fetch 50", "fetch 100", "fetch 200", "fetch 400", "fetch 800"}));
}

// Three rows go through each kind of column: ordinary values, then NULL everywhere, then extremes
// and changed lengths. The second shows that nothing is left over from the first, the third that
// NULLs do not stick.
TEST_F(Session, EveryKindOfColumnArrives) {
    std::string longText(100000, 'x');
    Server.Queries["select * from t"] = {
        {{"SHORT", 1, 7},
         {"LONGER", 1, 400},
         {"FIXED", 96, 10},
         {"SMALL", 2, 0, 4},
         {"BIG", 2, 0, 18},
         {"ANY", 2, 0, 0, -127},
         {"RAW", 23, 8},
         {"DAY", 12, 7},
         {"STAMP", 187, 11, 0, 6},
         {"TEXT", 112, 4000},
         {"BYTES", 113, 4000},
         {"OLD", 8, 0}},
        {{"abc", "h\xC3\xA9llo there, this goes to the heap", "ab        ", "42", "999999999999999999", "0.1",
          "\x01\x02", "2024-02-29 12:30:45", "1999-12-31 23:59:59.123456", "clob", "", longText},
         TFakeRow(12),
         {"x", "y", "z", "-1", "-5", "1E100", "\xFF", "0001-01-01", "9999-12-31", longText, "blob", "l"}}};
    // Rules must be there before the query is opened, as they decide the field types. BIG with its
    // 18 digits falls within 10 to 18 and becomes fdtInt64; SMALL with 4 stays fdtInt32.
    Connection.MapRules.AddRule({.DBType = dbtNumber, .Bounds = {10, 18, 0, 0}, .DataType = fdtInt64});
    Connection.MapRules.AddRule({.DBType = dbtTimeStamp, .DataType = fdtSQLTimeStamp});
    auto rows = Open("select * from t");
    ASSERT_EQ(rows->GetRecordCount(), 3);
    auto& fields = rows->FieldDescs();
    // In the order of the columns. With inline strings off, the text of 7 is kept in the record as
    // fdtString, while those of 10 and 400 become fdtExtString.
    uint16_t types[] = {fdtString,   fdtExtString, fdtExtString,    fdtInt32,   fdtInt64,   fdtFloat,
                        fdtVarBytes, fdtDateTime,  fdtSQLTimeStamp, fdtOraClob, fdtOraBlob, fdtMemo};
    for (size_t i = 0; i < std::size(types); ++i) EXPECT_EQ(fields[i].DataType, types[i]) << fields[i].Name;

    rows->GetNextRecord();
    uint8_t* record = rows->CurrentRecord();
    EXPECT_EQ(Text(*rows, 0), "abc");
    EXPECT_EQ(Text(*rows, 1), "h\xC3\xA9llo there, this goes to the heap");
    EXPECT_EQ(Text(*rows, 2), "ab        ");
    // Read from the bytes of the record and not through a variant, so the stored form itself is
    // checked.
    EXPECT_EQ(Load<int32_t>(fields[3].Value(record)), 42);
    EXPECT_EQ(Load<int64_t>(fields[4].Value(record)), 999999999999999999);
    EXPECT_EQ(Load<double>(fields[5].Value(record)), 0.1);
    EXPECT_EQ(AsText({fields[6].Value(record), fields[6].ValueLen(record)}), "\x01\x02");
    // Without a rule the date stays in Oracle's own 7 bytes, unlike the timestamp below, which its
    // rule turned into a TSQLTimeStamp.
    EXPECT_EQ(OraDateToSQLTimeStamp({fields[7].Value(record), 7}), (TSQLTimeStamp{2024, 2, 29, 12, 30, 45, 0}));
    EXPECT_EQ(Load<TSQLTimeStamp>(fields[8].Value(record)), (TSQLTimeStamp{1999, 12, 31, 23, 59, 59, 123456}));
    EXPECT_EQ(rows->GetBlob(fields[9], record).Utf8(), "clob");
    // An empty BLOB is a value: it has no bytes, but it is not NULL.
    EXPECT_TRUE(rows->GetBlob(fields[10], record).IsEmpty());
    EXPECT_FALSE(rows->GetBlob(fields[10], record).IsNull());
    EXPECT_EQ(rows->GetBlob(fields[11], record).Utf8(), longText);

    rows->GetNextRecord();
    for (const auto& field : fields) EXPECT_TRUE(rows->GetNull(*field, rows->CurrentRecord())) << field->Name;

    rows->GetNextRecord();
    record = rows->CurrentRecord();
    EXPECT_EQ(Load<double>(fields[5].Value(record)), 1e100);
    EXPECT_EQ(rows->GetBlob(fields[9], record).Utf8(), longText);
    EXPECT_EQ(rows->GetBlob(fields[10], record).Utf8(), "blob");
    // The rows go before the session ends. After that no handle may be left, so one forgotten for
    // any of these column types shows up here.
    rows.reset();
    Connection.Disconnect();
    EXPECT_EQ(Server.LiveHandles, 0);
}

// Three runs of one prepared statement with texts that grow from NULL to 3 and 6 characters. They
// must fit the binds made at first: one statement prepared, two binds for two parameters, and
// three calls.
TEST_F(Session, RepeatedStatementSendsOnlyValues) {
    std::vector<std::string> inserted;
    Server.OnExecute = [&](const std::string&, auto& binds) {
        // The value of a is never NULL here and is read directly; b is NULL in the first run and
        // written as "null".
        inserted.push_back(*binds["a"] + binds["b"].value_or("null"));
        return 1;
    };
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("insert into t values (:a, :b)");
    command.Prepare();
    command.Params()[0].SetDataType(fdtInt64);
    command.Params()[1].SetDataType(fdtString);
    for (int i = 0; i < 3; ++i) {
        command.Params()[0].SetValue(i);
        command.Params()[1].SetValue(i ? TVariant(std::string(size_t(i) * 3, 'x')) : TVariant());
        command.Execute();
    }
    EXPECT_EQ(inserted, (TCalls{"0null", "1xxx", "2xxxxxx"}));
    EXPECT_EQ(Server.Prepared.size(), 1u);
    EXPECT_EQ(Server.BindCount, 2);
    // Not as CHAR, which the server would compare with blanks added.
    EXPECT_EQ(Server.BindTypes["b"], oci::TypeChar);
    EXPECT_EQ(Server.Calls.size(), 3u);
    // The commit travels as a mode of the execute, which is why the three calls above include none
    // of their own.
    EXPECT_EQ(Server.ExecuteModes[0], uint32_t(oci::ModeCommitOnSuccess));
}

TEST_F(Session, WideTextsMayGoAsNational) {
    const std::pair<int, int> form(oci::HandleBind, oci::AttrCharsetForm);
    // The plain run comes first, so that the attribute can't be left over from the national one.
    for (bool national : {false, true}) {
        Connection.SetProp(TOCIConnection::PropWideIsNational, national);
        TOCICommand command;
        command.SetConnection(&Connection);
        command.SetSQL("insert into t values (:a)");
        command.Params()[0].SetDataType(fdtWideString);
        command.Params()[0].SetValue(std::u16string(u"abc"));
        command.Execute();
        EXPECT_EQ(Server.Attributes.contains(form), national);
    }
}

// The size of a text parameter is no limit: longer values make room, and those stored
// before stay.
TEST(OracleParams, ArraysBringTheirLengthAndTextsTheirLineBreaks) {
    // Never connected: setting and reading values needs just the options of the connection.
    TOCIConnection connection;
    TOCICommand command;
    command.SetConnection(&connection);
    command.SetSQL("insert into t values (:a)");
    TParamDesc& param = command.Params()[0];
    param.SetDataType(fdtInt32);
    // The array sets the array size to its own length, and each item is converted to the type of
    // the parameter: "2" and 3.0 become the integers 2 and 3.
    param.SetValue(std::make_shared<std::vector<TVariant>>(std::vector<TVariant>{1, "2", 3.0}));
    EXPECT_EQ(param.GetArraySize(), 3);
    EXPECT_EQ(**param.GetValue().Get<TVariantArray>(), (std::vector<TVariant>{1, 2, 3}));

    // Back to a single value, as the array above left the size at 3.
    param.SetArraySize(1);
    for (const uint16_t type : {fdtString, fdtWideString, fdtBytes}) {
        param.SetDataType(type);
        // With the option on, the text is stored with "\n" and read back with "\r\n". Switching it
        // off between two reads of the same value shows the stored form. Bytes are left alone both
        // times.
        connection.SetProp(TQVConnection::PropConvertLineBreaks, true);
        param.SetValue("a\r\nb");
        EXPECT_EQ(TVariant(param.GetValue().AsBytes()).AsText(), "a\r\nb");
        connection.SetProp(TQVConnection::PropConvertLineBreaks, false);
        EXPECT_EQ(TVariant(param.GetValue().AsBytes()).AsText(), type == fdtBytes ? "a\r\nb" : "a\nb");
    }
}

// In the first order the longest value grows from 1 to 3000 and then 4000 characters, in the
// second it jumps from 1 to 4000 and shorter ones follow. Either way the items stored earlier must
// survive the move to more room.
TEST_F(Session, ArrayGrowsWithItsValues) {
    for (bool shortFirst : {true, false}) {
        std::vector<std::string> values = {"a", std::string(3000, 'b'), std::string(4000, 'c'), "", "d"};
        if (!shortFirst) std::reverse(values.begin(), values.end());
        std::vector<std::string> inserted;
        Server.OnExecute = [&](const std::string&, auto& binds) {
            // Oracle keeps an empty text as NULL, so the empty item may arrive without a value.
            inserted.push_back(binds["a"].value_or(""));
            return 1;
        };
        TOCICommand command;
        command.SetConnection(&Connection);
        command.SetSQL("insert into t values (:a)");
        TParamDesc& param = command.Params()[0];
        param.SetDataType(fdtString);
        // Far less than the values need, so that the room has to grow while they are set.
        param.SetSize(1);
        param.SetArraySize(int32_t(values.size()));
        for (size_t i = 0; i < values.size(); ++i) param.SetItemValue(int32_t(i), values[i]);
        command.ExecuteBatch(int32_t(values.size()));
        EXPECT_EQ(inserted, values);
        // The handler counts 1 for each item, and the batch reports the sum of its five.
        EXPECT_EQ(command.GetRowsProcessed(), 5);
    }
}

TEST_F(Session, LongTextsComeInPiecesFromALengthOn) {
    const std::string text(3000, 'x');
    Server.Queries["select * from t"] = {{{"SHORT", 1, 100}, {"TEXT", 1, 4000}, {"RAW", 23, 2000}, {"OLD", 8, 0}},
                                         {{"abc", text, "\x01\x02", text}, TFakeRow(4), {"d", "", "r", "l"}}};
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetProp(TQVRecordSet::PropInlineStrings, false);
    // Columns that can be longer than this are fetched in pieces: TEXT with 4000 and RAW with 2000
    // are defined as LONG and LONG RAW. SHORT with 100 keeps its plain buffer, and OLD is a LONG
    // anyway.
    rows.SetProp(TOCIRecordSet::PropPieceLength, 1000);
    rows.Command().RawAsText = false;
    rows.SetSQL("select * from t");
    rows.Open();
    EXPECT_EQ(Server.DefineTypes,
              (std::vector<uint16_t>{oci::TypeChar, oci::TypeLong, oci::TypeLongRaw, oci::TypeLong}));
    // The middle row is NULL throughout and the last has short values, so a length kept from the
    // row before would show.
    for (const auto& expected : Server.Queries["select * from t"].Rows) {
        rows.GetNextRecord();
        for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(Text(rows, i), expected[i].value_or("")) << i;
    }

    // What goes wrong between the pieces is told behind the call.
    Server.FillsTooMuch = true;
    EXPECT_THROW(rows.Reopen(), EAssertionFailed);
}

TEST_F(Session, LongValuesTravelAsLobs) {
    std::string text(10000, 't');
    std::string arrived;
    Server.OnExecute = [&](const std::string&, auto& binds) {
        arrived = *binds["a"];
        return 1;
    };
    TOCICommand command;
    command.SetConnection(&Connection);
    // Makes the command create a LOB for the value itself and free it after the run, hence the
    // count of 0 below.
    command.TemporaryLobs = true;
    command.SetSQL("insert into t values (:a)");
    command.Params()[0].SetDataType(fdtOraClob);
    command.Params()[0].SetValue(text);
    command.Execute();
    EXPECT_EQ(arrived, text);
    EXPECT_EQ(Server.Calls, (TCalls{"lob create", "lob write", "execute insert into t values (:a)"}));
    EXPECT_EQ(Server.TempLobs, 0u);

    // One LOB for several runs: only what was written before has to go.
    auto lob = MakeRef<TOraLob>(Connection.SvcCtx(), ltClob);
    lob->CreateTemporary();
    // The command now has to bind the LOB it is given and not create one of its own.
    command.TemporaryLobs = false;
    // The parameter and the test hold the same LOB, so each SetAsString below changes what the
    // next run sends.
    static_cast<TOraParamDesc&>(command.Params()[0]).SetItemObject(0, TRef<TSharedObject>(lob));
    Server.Calls.clear();
    for (const std::string value : {"a long text", "short"}) {
        lob->SetAsString(value);
        command.Execute();
        EXPECT_EQ(arrived, value);
    }
    const std::string execute = "execute insert into t values (:a)";
    // The LOB is empty at first, so the first text is just written. The second is shorter, and
    // without the trim the end of "a long text" would stay behind it. Here the commit is a call of
    // its own after the execute.
    EXPECT_EQ(Server.Calls, (TCalls{"lob write", execute, "commit", "lob trim", "lob write", execute, "commit"}));

    command.SetSQL("insert into t values (:a)");  // into a LONG column
    command.Params()[0].SetDataType(fdtMemo);
    // One character more than before, so that the value can't be mistaken for the one sent as a
    // LOB.
    command.Params()[0].SetValue(text + "!");
    command.Execute();
    EXPECT_EQ(arrived, text + "!");
    command.Unprepare();
}

TEST_F(Session, BlockReturnsValuesAndCursors) {
    Server.Queries["select n from t"] = Numbers(3);
    Server.OnExecute = [](const std::string&, auto& binds) {
        // Asks with contains first, because the index operator would add a bind that the block
        // does not have.
        if (binds.contains("X")) binds["X"] = "forty-two";
        // The text given to a cursor parameter is the query whose rows the cursor will return.
        if (binds.contains("C")) binds["C"] = "select n from t";
        return 1;
    };
    EXPECT_EQ(Connection.QueryText("begin :X := f; end;"), "forty-two");
    Server.Calls.clear();

    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetProp(TQVRecordSet::PropFetchAll, true);
    rows.SetSQL("begin open_it(:C); end;");
    // Type and direction have to be told before Open, which takes its rows from this cursor and
    // not from the block itself.
    rows.Command().Params()[0].SetDataType(fdtCursor);
    rows.Command().Params()[0].SetParamType(pdOutput);
    rows.Open();
    EXPECT_EQ(rows.GetRecordCount(), 3);
    EXPECT_EQ(Server.Calls[0], "execute begin open_it(:C); end;");
    // Opening the rows must not run the block again, since a block can have effects beyond its
    // cursor.
    EXPECT_EQ(std::count(Server.Calls.begin(), Server.Calls.end(), Server.Calls[0]), 1);
}

TEST_F(Session, ErrorsLeaveEverythingUsable) {
    Server.Errors["select bad"] = {942, "ORA-00942: table or view does not exist\n"};
    Server.Queries["select n from t"] = Numbers(1);
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetSQL("select bad");
    try {
        rows.Open();
        FAIL();
    } catch (const EOraError& e) {
        EXPECT_EQ(e.ErrorCode(), 942);
        // The line break at the end of the server's message is removed.
        EXPECT_STREQ(e.what(), "ORA-00942: table or view does not exist");
    }
    // Offsets count from 0: "select " takes up 0 to 6, so 7 is where "bad" begins.
    EXPECT_EQ(rows.Command().GetErrorOffset(), 7);
    // The same record set takes a new query after the failure, with nothing to reset in between.
    rows.SetSQL("select n from t");
    rows.Open();
    EXPECT_EQ(rows.GetRecordCount(), 1);
    rows.Close();
    rows.SetSQL("insert into t values (1)");
    EXPECT_THROW(rows.Open(), EError);  // no rows
}

TEST_F(Session, CommitsOnItsOwnOrWhenTold) {
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("delete from t");
    Connection.AutoCommit = false;
    command.Execute();
    // The default mode leaves the transaction open, so the commit and the rollback below are seen
    // as calls of their own.
    EXPECT_EQ(Server.ExecuteModes.back(), uint32_t(oci::ModeDefault));
    Connection.GetInternalTransaction().Commit();
    command.Execute();
    Connection.GetInternalTransaction().Rollback();
    EXPECT_EQ(Server.Calls, (TCalls{"execute delete from t", "commit", "execute delete from t", "rollback"}));
    // The name would become part of a statement, so one that is no plain name is refused.
    EXPECT_THROW(Connection.GetInternalTransaction().Savepoint("a; drop table t"), EError);
}

// A rule presents the column as text, whatever it is on the server.
TEST_F(Session, ValuesBecomeTextWhenAskedFor) {
    // A number of 21 digits is more than a double holds, so any detour through one would show. The
    // interval has 2 digits for days and 3 for fractions, which turns "1 2:3:4.5" into "+01
    // 02:03:04.500".
    Server.Queries["select * from t"] = {{{"N", 2, 0, 38}, {"I", 190, 11, 2, 3}},
                                         {{"-12345678901234567890.5", "1 2:3:4.5"}}};
    Connection.MapRules.AddRule({.DBType = dbtNumber, .DataType = fdtString, .FieldLength = 40});
    Connection.MapRules.AddRule({.DBType = dbtIntervalDS, .DataType = fdtString, .FieldLength = 40});
    auto rows = Open("select * from t");
    rows->GetNextRecord();
    auto mapped = [&](int i) {
        return rows->GetMappedFieldAsVariant(rows->FieldDescs()[i], rows->CurrentRecord()).AsText();
    };
    EXPECT_EQ(mapped(0), "-12345678901234567890.5");
    EXPECT_EQ(mapped(1), "+01 02:03:04.500");
}

// Oracle's own values are compared as what they are, with keys of several kinds.
TEST_F(Session, OracleValuesCompare) {
    // No connection is needed to compare. The result is the order of the key against the value: -1
    // when the key is smaller, 1 when it is larger.
    TOCIRecordSet rows;
    auto compare = [&](uint16_t keyType, TByteView key, uint16_t type, TByteView value) {
        return rows.InternalCompareFieldValue(key.data(), int32_t(key.size()), keyType, value.data(),
                                              int32_t(value.size()), {type, 0, false, false}, coNone);
    };
    // The view points into the value itself. A temporary such as raw(10.5) lasts until the end of
    // the whole expression, which is long enough for the call, but its view must not be stored.
    auto raw = [](const auto& value) { return TByteView(reinterpret_cast<const uint8_t*>(&value), sizeof value); };
    const TOCINumberValue number = TOCINumber::FromText("10.5"), large = TOCINumber::FromText("123456789012345678901");
    EXPECT_EQ(compare(fdtString, AsBytes("10.5"), fdtNumber, raw(number)), 0);
    EXPECT_EQ(compare(fdtFloat, raw(10.5), fdtNumber, raw(number)), 0);
    // The integers on both sides of 10.5 show that the number is not cut to 10 for the comparison.
    EXPECT_EQ(compare(fdtInt32, raw(int32_t(10)), fdtNumber, raw(number)), -1);
    EXPECT_EQ(compare(fdtInt64, raw(int64_t(11)), fdtNumber, raw(number)), 1);
    EXPECT_EQ(compare(fdtNumber, raw(large), fdtNumber, raw(number)), 1);
    EXPECT_THROW(compare(fdtBoolean, raw(int16_t(1)), fdtNumber, raw(number)), EError);

    TOCINumberValue written;
    // Writes a value into a number field and returns what was stored as Oracle's own text, which
    // has no zero before the point: 0.5 gives ".5". A boolean can't be stored as a number.
    auto put = [&](const TVariant& value) {
        rows.PutDataAsVariant(reinterpret_cast<uint8_t*>(&written), nullptr, {fdtNumber, 0, false, false}, 22, 0, value,
                              false);
        return TOCINumber::ToText(written);
    };
    EXPECT_EQ(put("123456789012345678901"), "123456789012345678901");
    EXPECT_EQ(put(-7), "-7");
    EXPECT_EQ(put(0.5), ".5");
    EXPECT_THROW(put(true), EConvertError);

    const TSQLTimeStamp noon{2024, 2, 29, 12, 0, 0, 5};
    const TDateTimeBytes stamp = SQLTimeStampToOraDate(noon);
    const TDateTimeBytes inParis = SQLTimeStampOffsetToOraDate({noon, 1, 0});
    const TDateTimeBytes inLondon = SQLTimeStampOffsetToOraDate({noon, 0, 0});
    // A text is compared with the local time, so the offset of one hour makes no difference here.
    EXPECT_EQ(compare(fdtString, AsBytes("2024-02-29 12:00:00.000005"), fdtTimeStampTZ, inParis), 0);
    // The key has 7 bytes and thus no fraction, which makes it 5 microseconds earlier than the
    // value.
    EXPECT_EQ(compare(fdtDateTime, {stamp.Bytes, 7}, fdtTimeStamp, stamp), -1);
    // Two values with offsets are compared as moments: noon at +1:00 is 11:00 UTC and comes before
    // noon at 0:00.
    EXPECT_EQ(compare(fdtTimeStampTZ, inParis, fdtTimeStampTZ, inLondon), -1);

    TOCIInterval interval(itDayToSecond);
    interval.FromText("-3 04:00:00.0");
    // One day is more than minus three, so the sign has to count.
    EXPECT_EQ(compare(fdtString, AsBytes("1 00:00:00.0"), fdtIntervalDS, interval.Bytes()), 1);
    EXPECT_EQ(compare(fdtIntervalDS, interval.Bytes(), fdtIntervalDS, interval.Bytes()), 0);
}

TEST_F(Session, TellsTheColumnsOfTables) {
    Server.Objects["scott.emp"] = {oci::KindTable, {{"ID", 2}, {"Full name", 1}}};
    Server.Objects["SCOTT.\"e p\""] = Server.Objects["scott.emp"];
    // The synonym leads to the entry with the quoted name above: e p has to be quoted when it is
    // looked up.
    Server.Objects["near"] = {oci::KindSynonym, {}, "SCOTT", "e p"};
    Server.Objects["far"] = {oci::KindSynonym, {}, "", "NEXT", "LINK"};
    Server.Objects["NEXT@LINK"] = {oci::KindSynonym, {}, "", "LAST", "OTHER"};  // over two links
    // An object without columns is an error, while an unknown name and a chain over two links give
    // an empty list.
    Server.Objects["numbers"] = {oci::KindSequence};
    EXPECT_EQ(Connection.GetTableFields("scott.emp"), (TCalls{"ID", "Full name"}));
    EXPECT_EQ(Connection.GetTableFields("near"), (TCalls{"ID", "Full name"}));
    EXPECT_EQ(Connection.GetTableFields("far"), TCalls());
    EXPECT_EQ(Connection.GetTableFields("unknown"), TCalls());
    EXPECT_THROW(Connection.GetTableFields("numbers"), EOraError);
}

// The one that logged on ends the session; until then both work in it.
TEST_F(Session, ConnectionsShareALogon) {
    Connection.AutoCommit = false;
    {
        TOCIConnection other;
        other.AssignConnect(&Connection);
        ASSERT_TRUE(other.GetConnected());
        EXPECT_EQ(other.Username, "scott");
        other.ExecuteInternalSQL("begin a; end;");
        // This connection did not log on, so it merely lets go of the session; no logoff is in the
        // list below.
        other.Disconnect();
        EXPECT_FALSE(other.GetConnected());
        // Attached again and then destroyed at the end of the block, which must not end the
        // session either.
        other.AssignConnect(&Connection);
    }
    Connection.ExecuteInternalSQL("begin b; end;");
    EXPECT_EQ(Server.Calls, (TCalls{"execute begin a; end;", "execute begin b; end;"}));

    TOCIConnection other;
    other.AssignConnect(&Connection);
    other.AssignConnect(nullptr);
    EXPECT_FALSE(other.GetConnected());
    other.Connect();  // a session of its own
    other.Disconnect();
    other.AssignConnect(&Connection);
    // Ends the session for both. The other one gets an error at its next statement, which is not
    // sent.
    Connection.Disconnect();
    EXPECT_THROW(other.ExecuteInternalSQL("begin c; end;"), EError);
    // Two executes, the logon made by Connect, and two logoffs: one for the session of its own,
    // one for the shared one.
    EXPECT_EQ(Server.Calls.size(), 5u);
    EXPECT_EQ(std::count(Server.Calls.begin(), Server.Calls.end(), "logoff"), 2);
}

TEST_F(Session, UnpreparedRowsMayLeaveTheirCommandPrepared) {
    Server.Queries["select n from t"] = Numbers(3);
    for (bool keep : {false, true}) {
        auto rows = Open("select n from t");
        EXPECT_FALSE(rows->GetProp(TOCIRecordSet::PropHasObjects).AsBool());
        // When set, Unprepare leaves the command prepared and just the rows are given up. Opening
        // again has to work from either state.
        rows->SetProp(TOCIRecordSet::PropKeepCommand, keep);
        rows->Close();
        rows->Unprepare();
        EXPECT_EQ(rows->Command().GetCursorState(), keep ? csPrepared : csInactive);
        rows->Open();
        EXPECT_EQ(rows->GetRecordCount(), 3);
    }
}

// A watch ends with its call: the next one is never broken in its place.
TEST(CallTimeout, BreaksOnlyTheCallThatIsLate) {
    // Atomic, because the break comes from another thread than the loop. One that arrives while no
    // call is running counts as wrong.
    std::atomic<int> running = 0, broken = 0, wrong = 0;
    TCallTimeout timeout([&] { running ? ++broken : ++wrong; });
    for (int i = 0; i < 2000; ++i) {
        running = 1;
        // One call in a hundred gets no time at all and waits below until it is broken; the others
        // are stopped at once, close to their limit of 1 ms.
        timeout.Start(std::chrono::milliseconds(i % 100 == 0 ? 0 : 1));
        if (i % 100 == 0)
            while (!broken) std::this_thread::yield();
        // Has to come before running is cleared: once Stop has returned, no break for this call
        // may follow, or it would hit the next one.
        timeout.Stop();
        running = 0;
        if (i % 100 == 0) broken = 0;
    }
    EXPECT_EQ(wrong, 0);
}

TEST(Logon, FailureLeavesNothingBehind) {
    TFakeServer server;
    server.Errors["logon"] = {1017, "ORA-01017: invalid username/password; logon denied\n"};
    TOCIConnection connection;
    connection.Direct = true;
    connection.Username = "scott";
    EXPECT_THROW(connection.Connect(), EOraError);
    EXPECT_FALSE(connection.GetConnected());
    EXPECT_EQ(server.LiveHandles, 0);

    server.Errors.clear();
    // The schema is set after the logon, so this failure finds a session already open, which has
    // to be logged off again.
    server.Errors["ALTER SESSION SET CURRENT_SCHEMA = nobody"] = {1435, "ORA-01435: user does not exist\n"};
    connection.Schema = "nobody";
    EXPECT_THROW(connection.Connect(), EOraError);
    EXPECT_FALSE(connection.GetConnected());
    EXPECT_EQ(server.Calls.back(), "logoff");

    connection.Schema = "x'; drop";
    EXPECT_THROW(connection.Connect(), EOraError);
    connection.Schema.clear();
    // The same connection object can still log on after three failed attempts.
    connection.Connect();
    EXPECT_EQ(connection.GetServerVersion(), "11.2.0.1.0");
    // The first four parts become one number: 11 * 1000 + 2 * 100 + 0 * 10 + 1 = 11201. The fifth
    // is dropped.
    EXPECT_EQ(connection.GetServerVersionNumber(), 11201);
}

}  // namespace
}  // namespace lumaris
