// Records that are changed: every field makes, takes and gives back the value that it holds.
#include "Session.h"

namespace lumaris {

namespace {

// A copy of the current record to be edited. Large values are shared with the record and can be
// cancelled; all others are the copy's own.
struct TEdit {
    explicit TEdit(TOCIRecordSet& rows) : Rows(rows), Record(rows) {
        Rows.GetRecord(Record);
        // The bytes are saved first because CreateComplexFields puts new values into Record, and
        // CopyComplexFields then needs the former ones to copy from.
        const TBytes old(Record.Get(), Record.Get() + Rows.RecordSize());
        Rows.CreateComplexFields(Record, false);
        Rows.CopyComplexFields(old.data(), Record, false);
    }
    // Writes to the edited copy; the current record shows nothing of it until the caller posts the
    // edit, and a cancelled one leaves it as it was.
    void Put(std::string_view field, const TVariant& value) {
        Rows.PutFieldAsVariant(Rows.FieldByName(field), Record, value);
    }
    TOCIRecordSet& Rows;
    TRecordBuffer Record;
};

}  // namespace

TEST_P(OraObjects, EditsAreKeptOrCancelled) {
    Run("create table edits(id number, c clob, b blob, n nclob, l long, x xmltype, ts timestamp, tz timestamp with "
        "time zone, ym interval year to month, ds interval day to second, h addr)");
    Run("insert into edits values (1, 'old', hextoraw('6F6C64'), n'old', 'old', xmltype('<old/>'), "
        "timestamp '2024-02-29 12:30:45.5', timestamp '2024-02-29 12:30:45.5 -02:30', interval '3-4' year to month, "
        "interval '5 06:07:08.9' day to second, addr('Main', 5, null))");
    // This row has nothing but its id, so the same edits also start from NULL in every column of
    // the cases.
    Run("insert into edits(id) values (2)");
    const struct {
        const char *Field, *Old;
        TVariant New;
    } cases[] = {
        {"C", "old", "new \xE2\x82\xAC"},
        {"B", "old", "new"},
        {"N", "old", "new"},
        {"L", "old", "new"},
        {"X", "<old/>", "<new/>"},
        {"TS", "2024-02-29 12:30:45.500000", TSQLTimeStamp{2001, 2, 3, 4, 5, 6, 789000}},
        {"TZ", "2024-02-29 12:30:45.500000 -02:30", "2001-02-03 04:05:06.500000 +01:00"},
        {"YM", "+03-04", "+01-02"},
        {"DS", "+05 06:07:08.900000", "+01 02:03:04.500000"},
        {"H.STREET", "Main", "Hill"},
        {"H.NO", "5", 7},
        {"H.SINCE", "", TDateTime{45000}},
    };
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    // With this rule the document is a text field, so it can be put and compared like the other
    // large values.
    rows.MapRules.AddRule({.DBType = dbtXML, .DataType = fdtMemo});
    rows.SetSQL("select * from edits order by id");
    // A BLOB comes as bytes and is turned into text here, which lets one table of strings serve
    // all columns: the bytes 6F6C64 read as "old".
    auto read = [&](const char* field) {
        TVariant value = rows.GetFieldAsVariant(rows.FieldByName(field), rows.CurrentRecord());
        return value.Is<TBytes>() ? std::string(AsText(*value.Get<TBytes>())) : value.AsText();
    };
    for (bool later : {false, true}) {
        rows.SetProp(TOCIRecordSet::PropDeferLobs, later);  // LOBs are read on the first look
        rows.Open();
        for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
            const bool hasValues = read("ID") == "1";
            // Cancelling comes first. Its check shows that the record is untouched, and the round
            // that posts then starts from the old values again.
            for (bool post : {false, true}) {
                TEdit edit(rows);
                for (auto& each : cases) edit.Put(each.Field, each.New);
                if (post) rows.PostRecord(edit.Record);
                else rows.CancelRecord(edit.Record);
                // After a post the new text is expected. After a cancel it is the old one in row 1
                // and an empty one in row 2.
                for (auto& each : cases)
                    EXPECT_EQ(read(each.Field), post ? each.New.AsText() : hasValues ? each.Old : "") << each.Field;
            }
        }
        // Posting changed the records in memory and not the table, so the second pass opens the
        // query again and finds the old values.
        rows.Close();
    }
}

TEST_P(OraObjects, NewRecordsTakeEveryValue) {
    TQuery query(Connection, "select v from t");
    TOCIRecordSet& rows = query.Rows;
    TRecordBuffer record(rows);
    rows.InitRecord(record);
    // The buffer has to be initialized first; then the values of objects and LOBs are created in
    // it, and the fields of V can be put.
    rows.CreateComplexFields(record, true);
    const std::map<std::string, TVariant> values = {{"V.NAME", "Ann"}, {"V.HOME.NO", 5}, {"V.NOTE", "a note"}};
    for (auto& [field, value] : values) rows.PutFieldAsVariant(rows.FieldByName(field), record, value);
    // The appended record becomes the current one, from which the checks and query.Value below
    // read.
    rows.AppendRecord(record);
    for (auto& [field, value] : values)
        EXPECT_EQ(rows.GetFieldAsVariant(rows.FieldByName(field), rows.CurrentRecord()), value) << field;
    EXPECT_FALSE(rows.GetNull(rows.FieldByName("V"), rows.CurrentRecord()));
    Send("insert into t values (1, :v)", query.Value<TOraObject>());
    EXPECT_EQ(Ask("select object_text(v) from t"),
              "PERSON('Ann', ADDR(NULL, 5, NULL), NULL, NULL, NULL, NULL, NULL, 'a note')");

    // With property 1027 objects are for reading only.
    Connection.KeepObjectTypes = true;
    TQuery readOnly(Connection, "select id, v from t");
    for (const auto& field : readOnly.Rows.FieldDescs()) EXPECT_EQ(field->ReadOnly, field->Name != "ID") << field->Name;
    readOnly.Rows.Close();

    // The setting belongs to the connection, so it is taken back before the rest of the test goes
    // on.
    Connection.KeepObjectTypes = false;

    // Values of objects belong to a session.
    rows.Disconnect();
    Connection.Disconnect();
    rows.InitRecord(record);
    try {
        rows.CreateComplexFields(record, true);
        ADD_FAILURE();
    } catch (const EError& error) { EXPECT_STREQ(error.what(), "Unsupported Disconnected mode type"); }
}

// Types down; each attribute takes its longest or most awkward value by way of its field.
TEST_P(OraObjects, FieldsHoldAllThatTheirAttributesCan) {
    // Text is what object_text prints. The interval looks different there since its days are
    // rounded down: minus 365 days and 1:02:03.5 is minus 366 days plus 22:57:56.5.
    const struct {
        const char *Name, *Type;
        TVariant Value;
        std::string Text;
    } cases[] = {
        {"B", "varchar2(40)", std::string(40, 'x'), "'" + std::string(40, 'x') + "'"},
        {"C", "varchar2(10 char)", "\xE2\x82\xAC\xE2\x82\xAC\xF0\x9F\x98\x80",
         "'\xE2\x82\xAC\xE2\x82\xAC\xF0\x9F\x98\x80'"},
        {"N", "nvarchar2(4)", "\xE2\x82\xAC\xE2\x82\xAC\xC3\xA9x", "'\xE2\x82\xAC\xE2\x82\xAC\xC3\xA9x'"},
        {"I", "integer", int64_t(-123456789012345678), "-123456789012345678"},
        {"R", "raw(3)", TBytes{0x41, 0x42, 0xFF}, "4142FF"},
        {"L", "blob", TBytes{0xFF, 0xD8, 0xFF}, "FFD8FF"},
        {"D", "interval day(4) to second", "-365 01:02:03.500000", "-366 days, 22:57:56.500000"},
    };
    // The type and the expected text are built from the same list, so their order agrees. The
    // insert below has one null for each of the seven cases and must grow with them.
    std::string type, text;
    for (auto& each : cases) {
        type += std::string(type.empty() ? "" : ", ") + each.Name + " " + each.Type;
        text += std::string(text.empty() ? "" : ", ") + each.Text;
    }
    Run("create type card as object (" + type + ")");
    Run("create table cards(v card)");
    Run("insert into cards values (card(null, null, null, null, null, null, null))");
    TQuery query(Connection, "select v from cards");
    TOCIRecordSet& rows = query.Rows;
    for (auto& each : cases)
        rows.PutFieldAsVariant(rows.FieldByName("V." + std::string(each.Name)), rows.CurrentRecord(), each.Value);
    // "hello" isn't hexadecimal. The refused value must leave the field as it was, since 4142FF is
    // still expected after the update.
    EXPECT_THROW(rows.PutFieldAsVariant(rows.FieldByName("V.R"), rows.CurrentRecord(), "hello"), EConvertError);
    Send("update cards set v = :v", query.Value<TOraObject>());
    EXPECT_EQ(Ask("select object_text(v) from cards"), "CARD(" + text + ")");

    TQuery back(Connection, "select v from cards");
    for (const char* name : {"B", "C", "N"}) {
        const TFieldDesc& field = back.Rows.FieldByName("V." + std::string(name));
        // A hundred bytes more than asked for are filled with 0xAA. If GetField wrote beyond the
        // size that GetValueBufferSize promises, one of them would change.
        std::vector<uint8_t> buffer(size_t(back.Rows.GetValueBufferSize(field)) + 100, 0xAA);
        uint16_t length;
        EXPECT_TRUE(back.Rows.GetField(field, back.Rows.CurrentRecord(), buffer.data(), length));
        EXPECT_TRUE(std::all_of(buffer.end() - 100, buffer.end(), [](uint8_t b) { return b == 0xAA; })) << name;
    }
    // cases[3] is the integer. It has 18 digits, more than a double holds exactly, so a detour
    // through floating point would show.
    EXPECT_EQ(back.Rows.GetFieldAsVariant(back.Rows.FieldByName("V.I"), back.Rows.CurrentRecord()), cases[3].Value);
}

}  // namespace lumaris
