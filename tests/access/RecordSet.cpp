// The frame against a real database.
#include <gtest/gtest.h>

#include "SqliteDriver.h"

using namespace lumaris;

namespace {

// Runs a SQLite record set through fetching, filtering, events, parameters and type mapping on one
// in-memory table. Fill derives each column from the row number, so Walk can check the rows
// without a second copy of them, and Value reads one field of the current row as text. Rows arrive
// in blocks, of 25 unless PropFetchRows says otherwise, which explains many of the expected
// counts. Mapping adds converters and type names to the fixture; its tests change the rules first
// and then open the data again with OpenAtRow.
struct RecordSet : testing::Test {
    TSqliteConnection Connection;
    TSqliteRecordSet Rows;

    RecordSet() {
        Connection.Server = ":memory:";
        Connection.Connect();
        Connection.Run("CREATE TABLE t (id INTEGER, name TEXT, price REAL, data BLOB)");
        Rows.SetConnection(&Connection);
    }
    void Fill(int count) {
        Connection.Run("DELETE FROM t");
        // Row 4 is "row 4", 1.0 and "b4"; a number divisible by three gets a NULL name, as the
        // CASE has no ELSE. The recursion yields 1 even for a count of 0, so the last WHERE is
        // needed to leave the table empty.
        Connection.Run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " + std::to_string(count) +
            ") INSERT INTO t SELECT i, CASE WHEN i % 3 THEN 'row ' || i END, i / 4.0, CAST('b' || i AS BLOB) "
            "FROM n WHERE i <= " +
            std::to_string(count));
    }
    // Walks from the first row to the last and checks each.
    int Walk() {
        int count = 0;
        TFieldDesc &id = Rows.FieldByName("ID"), &name = Rows.FieldByName("name"), &data = Rows.FieldByName("data");
        // Opening leaves the position before the first row, so the walk begins with a step.
        for (Rows.GetNextRecord(); !Rows.GetEof(); Rows.GetNextRecord()) {
            uint8_t* record = Rows.CurrentRecord();
            // Counts the row first: the checks below compare with its number, which starts at 1.
            std::string number = std::to_string(++count);
            EXPECT_EQ(Load<int64_t>(id.Value(record)), count);
            EXPECT_EQ(Rows.GetRecNo(), count);
            EXPECT_EQ(name.IsNullIn(record), count % 3 == 0);
            if (count % 3) { EXPECT_EQ(name.HeapValue(record), "row " + number); }
            EXPECT_EQ(Rows.GetBlob(data, record).GetAsString(), "b" + number);
        }
        return count;
    }
    std::string Value(std::string_view field) {
        return Rows.GetMappedFieldAsVariant(Rows.FieldByName(field), Rows.CurrentRecord()).AsText();
    }
};

}  // namespace

TEST_F(RecordSet, FetchesBlocksAsTheReaderGetsThere) {
    Rows.SetProp(TQVRecordSet::PropFetchRows, 10);
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    // A short block ends the data, a full one doesn't: 9 rows take one fetch, while 10 take a
    // second that finds nothing. 35 rows come as 10, 10, 10 and 5.
    const int cases[][3] = {
        {0, 1, 1}, {9, 1, 1}, {10, 1, 2}, {11, 1, 2}, {35, 1, 4}};  // rows, fetches at open and in all
    for (auto [rows, first, all] : cases) {
        Fill(rows);
        for (bool reopened : {false, true}) {
            // Set back in each round, so that Reopen is measured by the same numbers as Open.
            Rows.FetchCount = 0;
            if (reopened) Rows.Reopen();
            else Rows.Open();
            EXPECT_EQ(Rows.FetchCount, first);
            EXPECT_EQ(Walk(), rows);
            EXPECT_EQ(Rows.FetchCount, all);
            EXPECT_EQ(Rows.GetRecordCount(), rows);
            EXPECT_TRUE(Rows.FetchedAll());
        }
        Rows.Close();
    }
}

TEST_F(RecordSet, FetchesAllAtOnceWhenAsked) {
    Fill(60);
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.SetProp(TQVRecordSet::PropFetchAll, true);
    Rows.Open();
    EXPECT_EQ(Rows.GetRecordCount(), 60);
    // 60 rows come as 25, 25 and 10, and the short last block spares a fourth fetch.
    EXPECT_EQ(Rows.FetchCount, 3);
    EXPECT_EQ(Walk(), 60);
    // Still 3: the rows were all there, and walking them fetched nothing.
    EXPECT_EQ(Rows.FetchCount, 3);
}

TEST_F(RecordSet, UniDirectionalKeepsOneBlock) {
    Fill(60);
    Rows.SetProp(TQVRecordSet::PropFetchAll, true);
    Rows.SetProp(TQVRecordSet::PropUniDirectional, true);
    // Set once before and once after PropUniDirectional: neither the earlier nor the later wish to
    // fetch all may survive it.
    Rows.SetProp(TQVRecordSet::PropFetchAll, true);
    EXPECT_FALSE(Rows.GetProp(TQVRecordSet::PropFetchAll).AsBool());
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.Open();
    EXPECT_EQ(Walk(), 60);
    // Sorting needs all the rows, of which only one block is kept.
    EXPECT_THROW(Rows.SetProp(TQVRecordSet::PropIndexFieldNames, "id"), EError);
    Rows.Reopen();
    Rows.GetNextRecord();
    Rows.GetNextRecord();
    // There is no way back to the first row: a step back from the second ends at the beginning.
    Rows.GetPriorRecord();
    EXPECT_TRUE(Rows.GetBof());
}

TEST_F(RecordSet, TellsWhenItFetches) {
    Fill(60);
    std::string log;
    TSqliteRecordSet view;
    // Cancels once the log is longer than 60 characters. The log is emptied after each step and
    // stays below that until the test fills it itself.
    Rows.OnBeforeFetch = [&](bool& cancel) { cancel = (log += "before ").size() > 60; };
    Rows.OnAfterFetch = [&] { log += "after "; };
    Rows.OnAfterExecFetch = [&](bool succeeded) { log += succeeded ? "open " : "failed "; };
    Rows.OnReopen = [&] { log += "reopen "; };
    view.OnDataChanged = [&] { log += "view "; };
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.Open();
    EXPECT_EQ(std::exchange(log, ""), "before after open ");
    // The view reads the same rows with a position of its own, and its fetches run through the
    // events of Rows.
    view.AttachToData(&Rows);
    // The 26th step leaves the first block of 25 and fetches the second, hence 50 rows.
    for (int i = 0; i < 26; ++i) view.GetNextRecord();
    EXPECT_EQ(view.GetRecordCount(), 50);
    EXPECT_EQ(std::exchange(log, ""), "before after view ");
    Rows.Reopen();
    EXPECT_EQ(view.CurrentRecord(), nullptr);  // its rows have gone
    EXPECT_EQ(std::exchange(log, ""), "reopen before after view open ");
    Rows.OnFetch = [] { throw EError("line cut"); };
    EXPECT_THROW(Rows.Reopen(), EError);
    // The events stay paired when a fetch fails: "after" still comes, and the last one reports the
    // failure.
    EXPECT_EQ(std::exchange(log, ""), "reopen before after view failed ");
    Rows.OnFetch = nullptr;
    Rows.Reopen();
    // Sixty characters are already there, so the next "before " goes over the limit and cancels
    // the second block.
    log = std::string(60, '.');
    Rows.FetchAll();
    EXPECT_EQ(Rows.GetRecordCount(), 25);  // cancelled: the data ends here
    EXPECT_TRUE(Rows.FetchedAll());
}

TEST_F(RecordSet, AFailedFetchKeepsTheRowsThatAreThere) {
    Fill(60);
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.Open();
    Rows.OnFetch = [] { throw EError("line cut"); };
    int count = 0;
    // The first block was read at opening, so it is the step to row 26 that fetches and throws.
    EXPECT_THROW(for (Rows.GetNextRecord(); !Rows.GetEof(); Rows.GetNextRecord())++ count, EError);
    EXPECT_EQ(count, 25);
    EXPECT_EQ(Rows.GetRecordCount(), 25);
    EXPECT_TRUE(Rows.GetEof());
    // With the handler gone, the exception from FetchAll can't be the "line cut" one: it comes
    // from the broken fetch.
    Rows.OnFetch = nullptr;
    Rows.BreakFetch();
    EXPECT_THROW(Rows.FetchAll(), EError);
}

TEST_F(RecordSet, FilterAndOrderMayBeSetBeforeItOpens) {
    Fill(60);
    Rows.SetSQL("SELECT id, name FROM t");
    for (const bool all : {false, true}) {
        Rows.SetProp(TQVRecordSet::PropFetchAll, all);
        Rows.SetFilterText("id > 20");
        // Rows 21 to 60 pass the filter. In descending order number n is id 61 - n, so 1, 7 and 40
        // are 60, 54 and 21.
        Rows.SetProp(TQVRecordSet::PropIndexFieldNames, "id DESC");
        for (const bool reopened : {false, true}) {
            if (reopened) Rows.Reopen();
            else Rows.Open();
            for (int number : {1, 7, 40}) {
                Rows.SetRecNo(number);
                EXPECT_EQ(Value("id"), std::to_string(61 - number));
                EXPECT_EQ(Rows.GetRecNo(), number);
            }
            // All 40 are there even without PropFetchAll, because sorting takes the whole result.
            EXPECT_EQ(Rows.GetRecordCount(), 40);
        }
        Rows.SetProp(TQVRecordSet::PropIndexFieldNames, "");
        Rows.Reopen();  // one block of 25
        Rows.SetRecNo(1);
        EXPECT_EQ(Value("id"), "21");
        // Without an order the first block is enough: of ids 1 to 25 five pass the filter, 21 to
        // 25.
        EXPECT_EQ(Rows.GetRecordCount(), all ? 40 : 5);
        Rows.Close();
    }
    // The order can also be set between Prepare and Open. The filter still holds, and "row 59" is
    // the greatest name because row 60 has a NULL one.
    Rows.Prepare();
    Rows.SetProp(TQVRecordSet::PropIndexFieldNames, "name");
    Rows.Open();
    Rows.SetRecNo(40);
    EXPECT_EQ(Value("name"), "row 59");
}

// An event may close the data or open it again: Open then leaves it like that, and a reader goes
// on in what is there.
TEST_F(RecordSet, EventsMayCloseOrReopenIt) {
    Fill(60);
    // Events is no event but their number, the end of the loop below.
    enum { BeforeFetch, AfterFetch, AfterExecFetch, Reopened, FieldsChanged, FailedFetch, Events };
    for (const bool reopens : {false, true}) {
        for (int event = 0; event < Events; ++event) {
            for (const bool whileOpening : {true, false}) {
                SCOPED_TRACE(Format("%d %d %d", int(reopens), event, int(whileOpening)));
                TSqliteRecordSet rows;
                rows.SetConnection(&Connection);
                rows.SetSQL("SELECT * FROM t ORDER BY id");
                if (!whileOpening) rows.Open();
                bool happened = false;
                const auto act = [&] {
                    // Closing and opening raise events again, so only the first call acts; without
                    // this, act would call itself without end.
                    if (std::exchange(happened, true)) return;
                    rows.Close();
                    if (!reopens) return;
                    // Three rows, 58 to 60, and fewer columns, so that the new data can't be taken
                    // for the old.
                    rows.SetSQL("SELECT id FROM t WHERE id > 57 ORDER BY id");
                    rows.Open();
                };
                switch (event) {
                    case BeforeFetch:
                        rows.OnBeforeFetch = [&](bool& cancel) {
                            // Set before act changes happened: the fetch that was interrupted is
                            // cancelled, the one of the nested Open isn't.
                            cancel = !happened;
                            act();
                        };
                        break;
                    case AfterFetch: rows.OnAfterFetch = act; break;
                    case AfterExecFetch: rows.OnAfterExecFetch = [&](bool) { act(); }; break;
                    case Reopened: rows.OnReopen = act; break;
                    case FieldsChanged: rows.OnFieldsChanged = act; break;
                    default:
                        rows.OnFetch = [&] {
                            // Lets the fetches of the nested Open through; the outer one throws
                            // after act, when the data may already be open again.
                            if (happened) return;
                            act();
                            throw EError("line cut");
                        };
                }
                int count = 0;
                const auto walk = [&] {
                    for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) ++count;
                };
                try {
                    // The last three events come with opening, so Reopen has to raise them on open
                    // data; a fetch or its failure needs a walk into the second block.
                    if (whileOpening) rows.Open();
                    else if (event == AfterExecFetch || event == Reopened || event == FieldsChanged) rows.Reopen();
                    else walk();
                } catch (const EError&) { EXPECT_EQ(event, FailedFetch); }
                if (!happened) continue;  // not everything happens in both
                rows.OnBeforeFetch = nullptr;
                // The state that the handler left must stand: open if it opened the data, closed
                // if it only closed it.
                EXPECT_EQ(rows.Active(), reopens);
                count = 0;
                walk();
                EXPECT_EQ(rows.GetRecordCount(), reopens ? 3 : 0);
                EXPECT_EQ(count, reopens ? 3 : 0);
                // Whatever happened, the record set must still open an ordinary statement and
                // fetch its first 25 rows.
                rows.Close();
                rows.SetSQL("SELECT * FROM t");
                rows.Open();
                EXPECT_EQ(rows.GetRecordCount(), 25);
            }
        }
    }
}

TEST_F(RecordSet, AFailedOpenLeavesNothingBehind) {
    Rows.SetSQL("SELECT * FROM missing");
    EXPECT_THROW(Rows.Open(), EQVError);
    EXPECT_FALSE(Rows.Active());
    Rows.SetSQL("SELECT id FROM t");
    Rows.OnFetch = [] { throw EError("line cut"); };
    EXPECT_THROW(Rows.Open(), EError);
    // The statement ran before its fetch failed, so its cursor has to be closed for the next Open.
    EXPECT_EQ(Rows.GetCommand().GetCursorState(), csInactive);
    Rows.OnFetch = nullptr;
    Rows.Open();
    EXPECT_EQ(Rows.GetRecordCount(), 0);
}

TEST_F(RecordSet, BindsParameters) {
    Fill(9);
    Rows.SetSQL("SELECT * FROM t WHERE id = :id OR name = :name ORDER BY id");
    // Parameters are found without regard to case: "ID" is :id in the statement.
    Rows.GetCommand().Params().ParamByName("ID").SetValue(3);
    Rows.GetCommand().Params().ParamByName("name").SetValue("row 7");
    Rows.Open();
    EXPECT_EQ(Rows.GetRecordCount(), 2);
}

namespace {

// A pair of converters as drivers bring them.
TConvertStatus IntegerToText(TConvertInfo& info) {
    std::string text = std::to_string(Load<int64_t>(info.Source));
    // DestLen goes in as the room for characters, not counting the end mark, and comes out as the
    // length written. A text that is too long stops here with the destination untouched, unless
    // errors are ignored; then it is cut, 10 to "1" in a length of 1, and still reported as
    // truncated.
    bool fits = int32_t(text.size()) <= info.DestLen;
    if (!fits && !info.IgnoreConvertErrors) return csStringTruncated;
    text.resize(std::min(text.size(), size_t(info.DestLen)));
    // One more than the size, to copy the end mark as well.
    memcpy(info.Dest, text.c_str(), text.size() + 1);
    info.DestLen = int32_t(text.size());
    return fits ? csSuccess : csStringTruncated;
}
TConvertStatus TextToInteger(TConvertInfo& info) {
    int64_t value;
    // The source is read by its length and needs no end mark. If it is no integer, the destination
    // is left as it was.
    if (!TryToInt64({static_cast<const char*>(info.Source), size_t(info.SourceLen)}, value))
        return csInvalidIntegerValue;
    Store<int64_t>(info.Dest, value);
    return csSuccess;
}
struct Mapping : RecordSet {
    Mapping() {
        // Takes out the pair that is registered before putting in this one. The constructor runs
        // for each test, so it also meets the pair of the test before.
        SqliteConverters().RemoveOnDemandConverter(fdtInt64, fdtString);
        SqliteConverters().AddOnDemandConverter({fdtInt64, fdtString, IntegerToText, TextToInteger});
        auto& types = TDBTypeInfos::Instance();
        types.AddTypeInfo(stInteger, "Integer", true, true);
        types.AddTypeInfo(stText, "Text", true, false);
        types.AddTypeInfo(stBlob, "Blob", false, false);
        Fill(12);
        Rows.SetSQL("SELECT * FROM t ORDER BY id");
    }
    TQVFieldDesc& Field(std::string_view name) { return static_cast<TQVFieldDesc&>(Rows.FieldByName(name)); }
    // Closes first, so that changed rules are applied to fresh fields. Row 1 is the first; 0 stays
    // before it.
    void OpenAtRow(int row) {
        Rows.Close();
        Rows.Open();
        while (row-- > 0) Rows.GetNextRecord();
    }
};

}  // namespace

TEST_F(Mapping, ShowsAColumnAsAnotherType) {
    Rows.MapRules.AddRule({.FieldName = "ID", .DataType = fdtString});
    OpenAtRow(12);
    EXPECT_EQ(Field("id").GetDataType(), fdtString);
    EXPECT_EQ(Field("id").GetLength(), 32);
    EXPECT_EQ(Value("id"), "12");
    // The rule changes what is shown, not what is stored: the record still holds the integer.
    EXPECT_EQ(Load<int64_t>(Field("id").Value(Rows.CurrentRecord())), 12);  // as fetched

    std::string buffer(size_t(Rows.GetValueBufferSize(Field("id"))), '\0');
    uint16_t length = 0;
    ASSERT_TRUE(Rows.GetField(Field("id"), Rows.CurrentRecord(), buffer.data(), length));
    EXPECT_STREQ(buffer.c_str(), "12");
    EXPECT_EQ(length, 2);
    // Goes the other way through TextToInteger, so the record gets the number 77 and not its text.
    Rows.PutField(Field("id"), Rows.CurrentRecord(), "77", 2);
    EXPECT_EQ(Load<int64_t>(Field("id").Value(Rows.CurrentRecord())), 77);
}

TEST_F(Mapping, AColumnCanBeShownAsALargeValue) {
    Rows.MapRules.AddRule({.FieldName = "name", .DataType = fdtMemo});
    Rows.MapRules.AddRule({.FieldName = "id", .DataType = fdtExtString});
    Rows.MapRules.AddRule({.FieldName = "price", .DataType = fdtVariant});
    OpenAtRow(2);
    EXPECT_EQ(Field("name").GetDataType(), fdtMemo);
    EXPECT_EQ(Value("name"), "row 2");
    EXPECT_EQ(Value("id"), "2");
    EXPECT_EQ(Value("price"), "0.5");
    TBlob* blob = nullptr;
    TVariant price;
    uint16_t length = 0;
    // A large value arrives as a pointer to its TBlob, put into the caller's variable, while a
    // variant is assigned to a TVariant that already exists.
    ASSERT_TRUE(Rows.GetField(Field("name"), Rows.CurrentRecord(), &blob, length));
    EXPECT_EQ(blob->Utf8(), "row 2");
    ASSERT_TRUE(Rows.GetField(Field("price"), Rows.CurrentRecord(), &price, length));
    EXPECT_EQ(price, TVariant(0.5));
}

namespace {

// A value as callers see it: what RecordFormat.h says of each type, as text.
std::string CallersText(uint16_t type, const uint8_t* value, uint16_t length) {
    const auto number = [](auto each) { return std::to_string(each); };
    const auto* text = reinterpret_cast<const char*>(value);
    switch (type) {
        case fdtString:
        // Looks at the character after the last, where the end mark must be.
        case fdtGuid: return text[length] ? "no end" : std::string(text, length);
        case fdtWideString: return Utf16ToUtf8({reinterpret_cast<const char16_t*>(value), length});
        // The small integers come in 16 bits, so an 8-bit value must not be read as a single byte.
        case fdtInt8:
        case fdtInt16: return number(Load<int16_t>(value));
        case fdtUInt8:
        case fdtUInt16: return number(Load<uint16_t>(value));
        case fdtInt32:
        case fdtDate:
        case fdtTime: return number(Load<int32_t>(value));
        case fdtInt64:
        // A BCD value comes as an integer in ten-thousandths: 2.5 is 25000.
        case fdtBCD: return number(Load<int64_t>(value));
        case fdtUInt32:
        case fdtUInt64: return number(Load<uint64_t>(value));
        case fdtSingle:
        case fdtFloat:
        case fdtCurrency:
        case fdtDateTime: return DoubleToText(Load<double>(value));
        // Callers get ten bytes, less than a long double may occupy, so the rest is zeroed first.
        case fdtExtended: {
            long double real = 0;
            std::memcpy(&real, value, 10);
            return DoubleToText(double(real));
        }
        case fdtFMTBCD: return BcdToText(Load<TBcd>(value));
        case fdtSQLTimeStamp: return TVariant(Load<TSQLTimeStamp>(value)).AsText();
        case fdtBoolean: return Load<uint16_t>(value) ? "1" : "0";
        case fdtBytes: return std::string(text, length);
        // The first two bytes are the length, the data follows them.
        case fdtVarBytes: return std::string(text + 2, Load<uint16_t>(value));
        case fdtBlob:
        case fdtMemo:
        case fdtWideMemo: return static_cast<TBlob*>(SlotObject(value))->GetAsString();
        case fdtVariant: return reinterpret_cast<const TVariant*>(value)->AsText();
        default: return "?";
    }
}

}  // namespace

// Every type that a rule may ask for: as callers read it, the same written back, as a variant, and
// in a filter.
TEST_F(Mapping, EachTypeIsReadWrittenAndFiltered) {
    constexpr int32_t day = 738949;  // 2024-03-04
    const std::string guid = "{00010203-0405-0607-0809-0A0B0C0D0E0F}";
    // Stored is an SQL literal, Shown the value as CallersText gives it, and an empty Filter
    // stands for "is not null". The numbers sit near limits: -9007199254740993 is -(2^53 + 1),
    // which a double can't hold, and 18446744073709551615 is 2^64 - 1. A time counts milliseconds,
    // so 12:30:00 is 45000 s or 45000000.
    const struct {
        std::string Stored;
        uint16_t Type;
        std::string Shown;
        std::string Filter = "";
    } cases[] = {
        {"'abc'", fdtString, "abc", "= 'abc'"},
        {"'Öl'", fdtWideString, "Öl", "= 'Öl'"},
        {"'-12'", fdtInt8, "-12", "= -12"},
        {"'200'", fdtUInt8, "200", "= 200"},
        {"'-1234'", fdtInt16, "-1234", "= -1234"},
        {"'60000'", fdtUInt16, "60000", "= 60000"},
        {"'-123456'", fdtInt32, "-123456", "= -123456"},
        {"'4000000000'", fdtUInt32, "4000000000", "= 4000000000"},
        {"'-9007199254740993'", fdtInt64, "-9007199254740993", "= -9007199254740993"},
        {"'18446744073709551615'", fdtUInt64, "18446744073709551615", "> 5"},
        {"'2.5'", fdtSingle, "2.5", "= 2.5"},
        {"'2.1'", fdtFloat, "2.1", "= 2.1"},
        {"'2.5'", fdtExtended, "2.5", "= 2.5"},
        {"'2.5'", fdtCurrency, "2.5", "= 2.5"},
        {"'2.5'", fdtBCD, "25000", "= 2.5"},
        {"'2.5'", fdtFMTBCD, "2.5", "= 2.5"},
        {"'2024-03-04'", fdtDate, std::to_string(day), "> '2024-03-03'"},
        {"'12:30:00'", fdtTime, "45000000", "= '12:30:00'"},
        {"'2024-03-04 12:00:00'", fdtDateTime, DoubleToText(day * 86400000.0 + 43200000), "= '2024-03-04 12:00:00'"},
        {"'2024-03-04 12:00:00'", fdtSQLTimeStamp, "", "= '2024-03-04 12:00:00'"},
        {"'True'", fdtBoolean, "1", "= True"},
        {"'abc'", fdtBytes, "abc"},
        {"'abc'", fdtVarBytes, "abc"},
        {"'abc'", fdtExtVarBytes, "abc"},
        {"'äöüß'", fdtMemo, "äöüß", "= 'äöüß'"},
        {"'äöüß'", fdtWideMemo, "äöüß", "= 'äöüß'"},
        {"'abc'", fdtVariant, "abc"},
        {"'" + guid + "'", fdtGuid, guid, "= '" + guid + "'"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(Format("type %d", int(c.Type)));
        Connection.Run("DELETE FROM t");
        // The NULL row comes first, the value second: one shows that none is none, and a filter
        // must find just the other.
        Connection.Run("INSERT INTO t (id, name) VALUES (1, NULL), (2, " + c.Stored + ")");
        Rows.MapRules.Clear();
        Rows.MapRules.AddRule({.FieldName = "name", .DataType = c.Type});
        OpenAtRow(2);
        const TQVFieldDesc& field = Field("name");
        const uint16_t type = field.GetDataType();
        TVariant variant;
        // Filled with 0xEE, so that a missing end mark isn't hidden by zeros.
        std::vector<uint8_t> buffer(size_t(Rows.GetValueBufferSize(field)), 0xEE);
        // A variant needs a constructed object to be assigned to; raw bytes won't do.
        uint8_t* value = type == fdtVariant ? reinterpret_cast<uint8_t*>(&variant) : buffer.data();
        uint16_t length = 0;
        ASSERT_TRUE(Rows.GetField(field, Rows.CurrentRecord(), value, length));
        if (!c.Shown.empty() && type != fdtExtString) { EXPECT_EQ(CallersText(type, value, length), c.Shown); }

        // Writes what the caller got into an empty record, which must then show the same as the
        // fetched one.
        TRecordBuffer record(Rows);
        Rows.InitRecord(record);
        Rows.PutField(field, record, value, length);
        const auto asText = [&](uint8_t* from) {
            const TVariant shown = Rows.GetMappedFieldAsVariant(field, from);
            // Bytes are turned into text on their own, as the variant's text isn't used for them.
            const auto* bytes = shown.Get<TBytes>();
            return bytes ? std::string(AsText(*bytes)) : shown.AsText();
        };
        EXPECT_EQ(asText(record), asText(Rows.CurrentRecord()));
        // Two empty texts would be equal as well, so this makes sure that there is a value.
        EXPECT_EQ(asText(record).empty(), false);
        // The record belongs to the test, and so do the values that it keeps outside its own
        // bytes.
        Rows.FreeComplexFields(record, true);

        Rows.SetToBegin();
        Rows.GetNextRecord();
        EXPECT_FALSE(Rows.GetField(field, Rows.CurrentRecord(), value, length));
        Rows.SetFilterText("name " + (c.Filter.empty() ? std::string("is not null") : c.Filter));
        Rows.FilterUpdated();
        EXPECT_EQ(Rows.GetRecordCount(), 1) << Rows.GetFilterText();
        // The next case must not open with this filter.
        Rows.SetFilterText("");
    }
}

// A large value that a rule shows as something else: none is none, and a first one can be written.
TEST_F(Mapping, ALargeValueCanBeShownAsASmallOne) {
    Connection.Run("DELETE FROM t");
    Connection.Run("INSERT INTO t (id, data) VALUES (1, NULL), (2, CAST('abc' AS BLOB))");
    Rows.MapRules.AddRule({.FieldName = "data", .DataType = fdtString, .FieldLength = 10});
    OpenAtRow(1);
    char buffer[64] = {};
    uint16_t length = 0;
    // A NULL blob is reported as no value, not as an empty text.
    EXPECT_FALSE(Rows.GetField(Field("data"), Rows.CurrentRecord(), buffer, length));
    Rows.GetNextRecord();
    ASSERT_TRUE(Rows.GetField(Field("data"), Rows.CurrentRecord(), buffer, length));
    EXPECT_STREQ(buffer, "abc");
    // This record has no blob yet, so PutField has to make one for the text.
    TRecordBuffer record(Rows);
    Rows.InitRecord(record);
    Rows.PutField(Field("data"), record, buffer, length);
    EXPECT_EQ(Rows.GetBlob(Field("data"), record).GetAsString(), "abc");
    Rows.FreeComplexFields(record, true);
}

TEST_F(Mapping, ErrorsRaiseUnlessTheRuleIgnoresThem) {
    // Length 1 holds ids up to 9; the next row, 10, is the first that doesn't fit.
    auto rule = Rows.MapRules.AddRule({.FieldName = "id", .DataType = fdtString, .FieldLength = 1});
    OpenAtRow(9);
    EXPECT_EQ(Value("id"), "9");
    Rows.GetNextRecord();
    try {
        Value("id");
        FAIL();
    } catch (const EDataMappingError& e) { EXPECT_STREQ(e.what(), "Field: id\r\nString value is too long: 10"); }
    // The same rule is changed in place. 10 is now cut to "1" and raises nothing.
    rule->IgnoreErrors = true;
    OpenAtRow(10);
    EXPECT_EQ(Value("id"), "1");
}

TEST_F(Mapping, TheNearestRuleWins) {
    Rows.SetConnection(&Connection);
    Connection.MapRules.AddRule({.DBType = stInteger, .DataType = fdtString, .FieldLength = 5});
    OpenAtRow(1);
    EXPECT_EQ(Field("id").GetLength(), 5);
    // Both rules go by database type, so the record set's own one, 6, wins over the connection's
    // 5.
    Rows.MapRules.AddRule({.DBType = stInteger, .DataType = fdtString, .FieldLength = 6});
    OpenAtRow(1);
    EXPECT_EQ(Field("id").GetLength(), 6);
    // A rule that names the field wins over one that goes by type, even though it sits further
    // away on the connection.
    Connection.MapRules.AddRule({.FieldName = "id", .DataType = fdtString, .FieldLength = 7});
    OpenAtRow(1);
    EXPECT_EQ(Field("id").GetLength(), 7);
    // Switches off the connection's rules for this record set too: the field is an integer again.
    Rows.MapRules.Enabled = false;
    OpenAtRow(1);
    EXPECT_EQ(Field("id").GetDataType(), fdtInt64);
}

TEST_F(Mapping, WhatMeetsItsRuleNeedsNoConverter) {
    Rows.MapRules.AddRule({.DBType = stText, .DataType = fdtString});
    Rows.MapRules.AddRule({.DBType = stBlob, .DataType = fdtVarBytes});  // a large value stays whole
    Rows.MapRules.AddRule({.DBType = stInteger, .DataType = fdtInt64});
    OpenAtRow(1);
    // The rules ask for what the columns already are, or leave a large value as it is, so no field
    // may get a converter.
    for (const auto& field : Rows.FieldDescs())
        EXPECT_FALSE(static_cast<TQVFieldDesc&>(*field).OnDemandConverter) << field->Name;
}
