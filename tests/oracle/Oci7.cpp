// Sessions through the call interface of release 7, with a library of that kind in this file. It
// holds one table, (N number(9), NAME varchar2(10), TEXT long), and answers whatever is selected
// with its rows.
#include <gtest/gtest.h>

#include <cstring>

#include "FakeClient.h"
#include "base/Bytes.h"
#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/Oci7Table.h"
#include "oracle/RecordSet.h"
#include "oracle/SQLGenerator.h"

namespace lumaris {
namespace {

// A small library with the release 7 call interface is built from functions without captures,
// which share their state through one static pointer to the TOldLibrary in use. A parse resets the
// statement, binds and defines record where the caller keeps its data, and execute and fetch move
// rows between those places and Rows. Long values take a loop: the call returns a code that asks
// for a piece, the caller fetches the request and sets a buffer, then repeats the call. The
// fixture connects through this library, and the tests compare rows, generated SQL and the log of
// calls.
struct TRow {
    int32_t N;
    std::string Name, Text;
};

// What was bound or defined: an array, or a value in pieces.
struct TPlace {
    // Chosen by the opcode of the piecewise calls: 0 means pieces, anything else an array.
    bool InPieces;
    void* Value;  // in pieces: what the caller wants to be reminded of
    int32_t Size, Type;
    int16_t* Indicators;
    uint16_t* Lengths;
    // Bytes from one row to the next, for values, indicators and lengths in that order. Single
    // binds and defines leave them at zero, which is enough for row 0.
    int32_t Skips[3];
};

// Only one of these can be in use at a time, since the constructor points the static pointer at
// itself and the functions in the table know no other.
struct TOldLibrary {
    std::vector<TRow> Rows;
    // How many columns a query is described with: 2 hides TEXT, 3 shows it.
    int Columns = 2;
    // If this isn't zero, each fetch returns it instead of rows.
    int32_t FetchStatus = 0;
    TCalls Calls;
    // Kept here so that a test can register the same functions under a second home.
    std::shared_ptr<TOci7Table> Table;

    TOldLibrary() {
        library = this;
        auto table = Table = std::make_shared<TOci7Table>();
        table->opinit = [](uint32_t) -> int32_t { return 0; };
        table->olog = [](void*, void*, void* user, int32_t, void*, int32_t, void* server, int32_t,
                         uint32_t) -> int32_t {
            return Note(Format("olog %s@%s", static_cast<char*>(user), static_cast<char*>(server)));
        };
        table->ologof = [](void*) -> int32_t { return Note("ologof"); };
        table->ocom = [](void*) -> int32_t { return Note("ocom"); };
        table->orol = [](void*) -> int32_t { return Note("orol"); };
        table->oerhms = [](void* logon, int16_t code, void* buffer, int32_t size) -> int32_t {
            // Without a logon there is no text. With one, the message ends in a line feed, which
            // the caller has to remove: the tests expect it without.
            if (!logon) return 0;
            return snprintf(static_cast<char*>(buffer), size_t(size), "ORA-%05d: said the library\n", code);
        };
        table->oopen = [](void*, void*, void*, int32_t, int32_t, void*, int32_t) -> int32_t { return 0; };
        table->oclose = table->ocan = [](void*) -> int32_t { return 0; };
        table->oparse = [](void* cursor, void* text, int32_t, int32_t, uint32_t) -> int32_t {
            std::string sql = static_cast<char*>(text);
            // The old places point into buffers of the previous statement, so they are dropped
            // with it. Reading starts again at the first row.
            library->binds_.clear();
            library->defines_.clear();
            library->next_ = 0;
            // The kind of statement goes into the cursor at offset 2, where Execute looks for it:
            // 4 for a query, 3 for the rest. Only a lower case "select" at the very start counts
            // as a query.
            Store<uint16_t>(static_cast<uint8_t*>(cursor) + 2, sql.starts_with("select") ? 4 : 3);
            // Note returns 0, so the statement is logged in any case and the comparison alone
            // decides between -942 and success.
            return Note("oparse " + sql) || sql == "insert wrong" ? -942 : 0;
        };
        table->odescr = [](void*, int32_t position, int32_t* size, int16_t* type, void* name, int32_t* nameSize,
                           int32_t*, int16_t* precision, int16_t* scale, int16_t* nullable) -> int32_t {
            constexpr struct {
                const char* Name;
                int Type, Size, Precision;
            } columns[] = {{"N", 2, 22, 9}, {"NAME", 1, 10, 0}, {"TEXT", 8, 0, 0}};
            // Positions count from 1, and the first one past the visible columns gets an error.
            // That is how the caller finds the number of columns: with Columns at 2, position 3
            // ends the list.
            if (position > library->Columns) return -303;
            auto& column = columns[position - 1];
            *nameSize = int32_t(strlen(column.Name));
            // The name is copied without a terminating zero, so the caller depends on the size
            // that is returned.
            std::memcpy(name, column.Name, size_t(*nameSize));
            *type = int16_t(column.Type);
            *size = column.Size;
            *precision = int16_t(column.Precision);
            *scale = 0;
            *nullable = 1;
            return 0;
        };
        table->odefin = [](void*, int32_t position, void* value, int32_t size, int32_t type, int32_t,
                           int16_t* indicator, void*, int32_t, int32_t, uint16_t* length, uint16_t*) -> int32_t {
            library->defines_[position] = {false, value, size, type, indicator, length, {}};
            return 0;
        };
        table->odefinps = [](void*, uint8_t opcode, int32_t position, void* value, int32_t size, int32_t type, int32_t,
                             int16_t* indicators, void*, int32_t, int32_t, uint16_t* lengths, uint16_t*,
                             int32_t valueSkip, int32_t indicatorSkip, int32_t lengthSkip, int32_t) -> int32_t {
            // The skips are kept here, so one define covers an array of rows.
            library->defines_[position] = {
                !opcode, value, size, type, indicators, lengths, {valueSkip, indicatorSkip, lengthSkip}};
            return 0;
        };
        table->obndrv = [](void*, void* name, int32_t, void* value, int32_t size, int32_t type, int32_t,
                           int16_t* indicator, void*, int32_t, int32_t) -> int32_t {
            // This call has no lengths to pass on, so Execute must not read such a place as NAME,
            // whose lengths it needs.
            library->binds_[static_cast<char*>(name)] = {false, value, size, type, indicator, nullptr, {}};
            return 0;
        };
        table->obndra = [](void*, void* name, int32_t, void* value, int32_t size, int32_t type, int32_t,
                           int16_t* indicator, uint16_t* length, uint16_t*, uint32_t, uint32_t*, void*, int32_t,
                           int32_t) -> int32_t {
            library->binds_[static_cast<char*>(name)] = {false, value, size, type, indicator, length, {}};
            return 0;
        };
        table->obindps = [](void*, uint8_t opcode, void* name, int32_t, void* value, int32_t size, int32_t type,
                            int32_t, int16_t* indicators, uint16_t* lengths, uint16_t*, int32_t valueSkip,
                            int32_t indicatorSkip, int32_t lengthSkip, int32_t, uint32_t, uint32_t*, void*, int32_t,
                            int32_t) -> int32_t {
            library->binds_[static_cast<char*>(name)] = {
                !opcode, value, size, type, indicators, lengths, {valueSkip, indicatorSkip, lengthSkip}};
            return 0;
        };
        table->odessp = DescribeProcedure;
        table->oexn = Execute;
        table->ofen = Fetch;
        // Tells the caller which value is wanted, by the pointer it gave itself when binding or
        // defining. The piece is 1 as long as nothing of the value has been passed on, and 2 after
        // that.
        table->ogetpi = [](void*, uint8_t* piece, void** context, uint32_t* iteration, uint32_t* index) -> int32_t {
            *piece = library->sent_ ? 2 : 1;
            *context = library->asked_->Value;
            *iteration = *index = 0;
            return 0;
        };
        table->osetpi = [](void*, uint8_t piece, void* buffer, uint32_t* length) -> int32_t {
            // The buffer is only remembered here. The next Execute or Fetch uses it and then
            // clears it.
            library->piece_ = piece;
            library->buffer_ = static_cast<char*>(buffer);
            library->length_ = length;
            return 0;
        };
        // The home gets an empty table for the newer interface, so its connections can work
        // through the old one only.
        TOracleHomes::Instance().AddHome(std::make_shared<TOracleHome>("old", TOciTable(), 7300, table));
    }
    // The homes are global and hold functions that use this object, so they are released with it.
    ~TOldLibrary() { TOracleHomes::Instance().ReleaseAll(); }

private:
    static inline TOldLibrary* library = nullptr;
    // Returns 0 so that an entry can log itself and report success in one expression.
    static int32_t Note(const std::string& line) {
        library->Calls.push_back(line);
        return 0;
    }
    // The caller reads the number of processed rows from the cursor at offset 4.
    static void CountRows(void* cursor, size_t rows) {
        Store<uint32_t>(static_cast<uint8_t*>(cursor) + 4, uint32_t(rows));
    }

    // function F(A in number(9), B out varchar2(20)) return date, and one more of that name
    static int32_t DescribeProcedure(void*, void* name, size_t nameSize, void*, size_t, void*, size_t,
                                     uint16_t* overload, uint16_t* position, uint16_t* level, void* argument,
                                     uint16_t* argumentSize, uint16_t* dataType, uint8_t* hasDefault, uint8_t* mode,
                                     uint32_t* size, int16_t* precision, int16_t* scale, uint8_t*, uint32_t*,
                                     uint32_t* count) {
        Note("odessp " + std::string(static_cast<char*>(name), nameSize));
        // The entry at position 0 has no name and stands for the return value. The second overload
        // lacks one, which makes it a procedure. The name asked for is logged but doesn't change
        // the answer.
        constexpr struct {
            int Overload, Position;
            const char* Name;
            int Type, Mode, Size, Precision;
        } entries[] = {
            {1, 0, "", 12, 0, 7, 0}, {1, 1, "A", 2, 0, 22, 9}, {1, 2, "B", 1, 1, 20, 0}, {2, 1, "C", 2, 0, 22, 9}};
        *count = 0;
        for (auto& e : entries) {
            // All results are parallel arrays. The count serves as the index first and ends up at
            // 4.
            const uint32_t i = (*count)++;
            overload[i] = uint16_t(e.Overload);
            position[i] = uint16_t(e.Position);
            level[i] = 0;
            // Names lie in slots of 30 bytes without a terminating zero, so the length is returned
            // beside them. The third entry, "B", begins at byte 60 with length 1.
            argumentSize[i] = uint16_t(std::string_view(e.Name).copy(static_cast<char*>(argument) + 30 * i, 30));
            dataType[i] = uint16_t(e.Type);
            hasDefault[i] = 0;
            mode[i] = uint8_t(e.Mode);
            size[i] = uint32_t(e.Size);
            precision[i] = int16_t(e.Precision);
            scale[i] = 0;
        }
        return 0;
    }

    static int32_t Execute(void* cursor, int32_t iterations, int32_t) {
        constexpr int32_t wantsInput = -3129;
        // The lookup creates an empty place if TEXT isn't bound. Its InPieces is then false, so
        // other statements pass by the exchange.
        TPlace& text = library->binds_["TEXT"];
        if (text.InPieces) {
            // Without a buffer the statement isn't finished. The place is remembered for ogetpi,
            // and the caller has to execute again once it has set a piece.
            if (!library->buffer_) {
                library->asked_ = &text;
                return wantsInput;
            }
            Note(Format("piece %d of %d bytes", library->piece_, *library->length_));
            // The piece is used up. The value counts as complete after this one, so the call goes
            // on to its end.
            library->buffer_ = nullptr;
        }
        // Rows are added only if N is bound, one for each iteration.
        for (int32_t i = 0; library->binds_.contains("N") && i < iterations; ++i) {
            TPlace &n = library->binds_["N"], &name = library->binds_["NAME"];
            // Finds the entry of row i by the skip of its part: 0 for values, 1 for indicators, 2
            // for lengths.
            auto at = [&](void* start, int part, TPlace& place) {
                return static_cast<uint8_t*>(start) + i * place.Skips[part];
            };
            uint16_t length = Load<uint16_t>(at(name.Lengths, 2, name));
            bool isNull = Load<int16_t>(at(name.Indicators, 1, name)) == -1;
            std::string text(reinterpret_cast<char*>(at(name.Value, 0, name)), length);
            // A null name is stored as the word NULL, so that a test can tell it from an empty
            // string.
            library->Rows.push_back({Load<int32_t>(at(n.Value, 0, n)), isNull ? "NULL" : text, ""});
        }
        bool isQuery = Load<uint16_t>(static_cast<uint8_t*>(cursor) + 2) == 4;
        // A query has processed no rows yet when it is executed, its rows are counted as they are
        // fetched. Other statements report their iterations.
        CountRows(cursor, isQuery ? 0 : size_t(iterations));
        return 0;
    }

    static int32_t Fetch(void* cursor, int32_t count) {
        constexpr int32_t endOfFetch = 4, wantsOutput = -3130;
        auto& self = *library;
        if (self.FetchStatus) return self.FetchStatus;
        for (int32_t i = 0; i < count; ++i) {
            // Rows that were given earlier in this call stay valid and counted, so the caller must
            // take them from the cursor even though the status isn't 0.
            if (self.next_ == self.Rows.size()) return endOfFetch;
            const TRow& row = self.Rows[self.next_];
            // Writes one value into row i of the caller's array and marks it as not null. Lengths
            // are written only if the caller asked for them.
            auto give = [&](int position, const void* value, size_t size) {
                TPlace& d = self.defines_.at(position);
                std::memcpy(static_cast<uint8_t*>(d.Value) + i * d.Skips[0], value, size);
                Store<int16_t>(reinterpret_cast<uint8_t*>(d.Indicators) + i * d.Skips[1], 0);
                if (d.Lengths) Store<uint16_t>(reinterpret_cast<uint8_t*>(d.Lengths) + i * d.Skips[2], uint16_t(size));
            };
            give(1, &row.N, 4);
            give(2, row.Name.data(), row.Name.size());
            // TEXT is sent only if the caller has defined it, so a query with two columns never
            // enters the exchange.
            if (auto text = self.defines_.find(3); text != self.defines_.end()) {
                if (self.buffer_) {
                    *self.length_ = uint32_t(row.Text.copy(self.buffer_, *self.length_, self.sent_));
                    // The length now holds what was really copied, so sent_ grows by that. A text
                    // of 3000 bytes and a buffer of 2000 would give 2000, then 1000.
                    self.sent_ += *self.length_;
                    *text->second.Indicators = 0;
                    self.buffer_ = nullptr;
                }
                // The row isn't finished, so next_ stays where it is and the repeated call comes
                // back to the same row. N and NAME are simply written again.
                if (self.sent_ < row.Text.size()) {
                    self.asked_ = &text->second;
                    return wantsOutput;
                }
                // An empty text never asks for a piece and is reported as null instead.
                if (row.Text.empty()) *text->second.Indicators = -1;
                // The next row's text starts from its beginning again.
                self.sent_ = 0;
            }
            // The count covers all rows since the parse, not those of this call alone, and goes up
            // only when a row is complete.
            CountRows(cursor, ++self.next_);
        }
        return 0;
    }

    // The keys are the names without their colon.
    std::map<std::string, TPlace> binds_;
    std::map<int, TPlace> defines_;
    size_t next_ = 0;
    // The exchange of pieces.
    TPlace* asked_ = nullptr;
    // Bytes of the current TEXT that have been fetched so far. Sending input doesn't change it.
    size_t sent_ = 0;
    int piece_ = 0;
    // Not null means that the caller has set a piece which Execute or Fetch has yet to use.
    char* buffer_ = nullptr;
    uint32_t* length_ = nullptr;
};

struct OldInterface : testing::Test {
    OldInterface() {
        Connection.HomeName = "old";
        Connection.Username = "scott";
        Connection.Server = "db";
        Connection.Connect();
    }
    std::vector<TRow> Read(const std::string& sql) {
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        // All rows are fetched on opening, so the loop below reads them from memory.
        rows.SetProp(TQVRecordSet::PropFetchAll, true);
        rows.SetSQL(sql);
        rows.Open();
        std::vector<TRow> result;
        auto& fields = rows.FieldDescs();
        // Open stands before the first row, so the first call moves onto it.
        for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
            uint8_t* record = rows.CurrentRecord();
            result.push_back({rows.GetFieldAsVariant(fields[0], record).AsInt32(),
                              rows.GetFieldAsVariant(fields[1], record).AsText(),
                              fields.size() > 2 ? rows.GetFieldAsVariant(fields[2], record).AsText() : ""});
        }
        return result;
    }
    // Declared before the connection: the home must be registered before anybody connects, and has
    // to outlive the session.
    TOldLibrary Library;
    TOCIConnection Connection;
};

// A library that has both interfaces takes the old one for the servers that need it.
TEST_F(OldInterface, ServersOfItsTimeGetIt) {
    TFakeClient newer;
    newer.Version = "7.3.4.0.0";
    // This home has both tables. The fake client reports a server of release 7.3, and that is what
    // must lead the connection to the old functions.
    TOracleHomes::Instance().AddHome(std::make_shared<TOracleHome>("both", newer.Home->API(), 8170, Library.Table));
    TOCIConnection connection;
    connection.HomeName = "both";
    connection.Username = "scott";
    connection.Server = "db7";
    connection.Connect();
    connection.ExecuteInternalSQL("insert old");
    connection.Disconnect();
    // The first logon is the fixture's own. The second shows that the session, the statement and
    // the logoff all went through the old library.
    EXPECT_EQ(Library.Calls, (TCalls{"olog scott@db", "olog scott@db7", "oparse insert old", "ologof"}));
    // Nothing stays attached through the newer interface.
    EXPECT_EQ(newer.Attached, 0);
}

TEST_F(OldInterface, HasNoProxies) {
    TOCIConnection other;
    other.HomeName = "old";
    // The parent session is connected, so the refusal comes from the interface and not from a
    // missing session.
    other.ProxyConnection = &Connection;
    try {
        other.Connect();
        ADD_FAILURE();
    } catch (const EError& error) { EXPECT_STREQ(error.what(), "Need Oracle 8 Call Interface"); }
}

TEST_F(OldInterface, ReadsRowsInArraysAndLongValuesInPieces) {
    // The lengths grow by 3000 bytes a row. Row 0 has an empty text, which the library reports as
    // null, and row 59 has 177000 bytes.
    for (int i = 0; i < 60; ++i)
        Library.Rows.push_back({i, "row " + std::to_string(i), std::string(size_t(i) * 3000, 'x')});
    // The first pass reads without the long column, the second with it, so both the plain arrays
    // and the exchange of pieces are covered.
    for (int columns : {2, 3}) {
        Library.Columns = columns;
        auto rows = Read("select from t");
        ASSERT_EQ(rows.size(), 60u);
        for (int i = 0; i < 60; ++i) {
            EXPECT_EQ(rows[i].N, i);
            EXPECT_EQ(rows[i].Name, "row " + std::to_string(i));
            EXPECT_EQ(rows[i].Text, columns == 3 ? Library.Rows[i].Text : "");
        }
    }
}

TEST_F(OldInterface, SendsArraysAndPieces) {
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("insert :N, :NAME");
    for (int i : {0, 1}) {
        command.Params()[i].SetDataType(i ? fdtString : fdtInt32);
        command.Params()[i].SetArraySize(2);
    }
    command.Params()[0].SetItemValue(0, 1);
    command.Params()[0].SetItemValue(1, 2);
    // The second name is never set, so it has to arrive as null while its number 2 arrives as
    // usual.
    command.Params()[1].SetItemValue(0, "one");
    command.ExecuteBatch(2, 0);
    // The checks below index both rows, so a wrong count ends the test here.
    ASSERT_EQ(Library.Rows.size(), 2u);
    EXPECT_EQ(Library.Rows[0].Name, "one");
    EXPECT_EQ(Library.Rows[1].N, 2);
    EXPECT_EQ(Library.Rows[1].Name, "NULL");

    TOCICommand long_;
    long_.SetConnection(&Connection);
    long_.SetSQL("insert :TEXT");
    long_.Params()[0].SetDataType(fdtMemo);
    long_.Params()[0].SetValue(std::string(100000, 'x'));
    long_.Execute();
    Connection.Disconnect();
    // The whole long value goes out in a single piece, numbered 3. Each of the two commands is
    // followed by a commit.
    EXPECT_EQ(Library.Calls, (TCalls{"olog scott@db", "oparse insert :N, :NAME", "ocom", "oparse insert :TEXT",
                                     "piece 3 of 100000 bytes", "ocom", "ologof"}));
}

TEST_F(OldInterface, SequencesAreReadAheadOfTheirRow) {
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetProp(TQVRecordSet::PropKeyFields, "N");
    rows.SetSQL("select n, name from t");
    rows.Open();
    TRecordBuffer fresh(rows);
    rows.InitRecord(fresh);
    TCustomOraSQLGenerator sql(rows);
    sql.NewRecord = fresh;
    sql.SequenceName = "ids";
    sql.SequenceMode = sql.smPost;
    // The block first selects the next value into :N and then inserts with it, so the caller gets
    // the new key back without a returning clause. NAME was never set and is left out.
    EXPECT_EQ(sql.GenerateSQL(stInsert, true),
              "begin\r\n  SELECT IDS.NEXTVAL INTO :N FROM SYS.Dual;\r\n\r\n"
              "  INSERT INTO T\n  (N)\nVALUES\n  (:N);\r\nend;");
    // :N occurs twice in the text but is one parameter. It is written by the select and read by
    // the insert, hence its direction.
    ASSERT_EQ(sql.Params().size(), 1u);
    EXPECT_EQ(sql.Params()[0].Direction, pdInputOutput);
    // The fields' own memory is freed before the buffer that refers to it goes.
    rows.FreeComplexFields(fresh, true);
}

TEST_F(OldInterface, DescribesProcedures) {
    TOCICommand command;
    command.SetConnection(&Connection);
    command.CreateProcCall("F");
    // Without a number the first overload is taken. Its nameless entry at position 0 becomes
    // :RESULT and the first parameter, so A and B follow at 1 and 2.
    EXPECT_EQ(command.GetSQL(), "begin\r  :RESULT := F(:A, :B);\rend;");
    EXPECT_EQ(command.Params()[0].GetDataType(), fdtDateTime);
    // A number with precision 9 and scale 0 fits an int, and becomes one.
    EXPECT_EQ(command.Params()[1].GetDataType(), fdtInt32);
    EXPECT_EQ(command.Params()[2].GetParamType(), pdOutput);
    EXPECT_EQ(command.Params()[2].GetSize(), 20);
    // The number after the colon picks the overload. The second one has no return value, so the
    // call stands alone.
    command.CreateProcCall("F:2");
    EXPECT_EQ(command.GetSQL(), "begin\r  F(:C);\rend;");
}

TEST_F(OldInterface, TellsErrorsInTheServersWords) {
    try {
        Connection.ExecuteInternalSQL("insert wrong");
        FAIL();
    } catch (const EOraError& error) {
        // The library returned -942, the error carries the code without its sign.
        EXPECT_EQ(error.ErrorCode(), 942);
        EXPECT_STREQ(error.what(), "ORA-00942: said the library");
    }
    // The parse succeeds this time and the fetch fails. The error already comes out of Open, since
    // opening fetches the first rows.
    Library.FetchStatus = -1555;
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetSQL("select n, name from t");
    try {
        rows.Open();
        FAIL();
    } catch (const EOraError& error) { EXPECT_STREQ(error.what(), "ORA-01555: said the library"); }
}

}  // namespace
}  // namespace lumaris
