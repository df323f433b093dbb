// Connections through client libraries: how libraries are found, and what they are asked for. The
// calls that no direct connection makes are only noted here; nothing answers them but this file.
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <set>

#include "FakeClient.h"
#include "oracle/Loader.h"
#include "oracle/RecordSet.h"
#include "oracle/Transaction.h"

namespace lumaris {
namespace {

TEST(Homes, SayWhatIsMissing) {
    // The process number keeps test programs that run side by side out of each other's folder.
    const std::string folder = testing::TempDir() + "home" + std::to_string(getpid());
    std::filesystem::create_directories(folder + "/lib");
    const std::string broken = folder + "/broken.so";
    std::ofstream(broken) << "no library";
    // Gives the text of the error, or an empty one if Init succeeds, so a home that loads against
    // expectation fails the comparison too.
    auto messageOf = [](const std::string& name, const std::string& path, const std::string& library) {
        try {
            std::make_shared<TOracleHome>(name, path, library)->Init();
        } catch (const EError& error) { return std::string(error.what()); }
        return std::string();
    };
    EXPECT_EQ(messageOf("", "", "/nowhere/libclntsh.so"),
              "Cannot load OCI: /nowhere/libclntsh.so: cannot open shared object file: No such file or directory");
    EXPECT_EQ(messageOf("", "", broken), "Cannot load OCI: " + broken + ": file too short");
    // This library exists and loads; what stops it is that the entries looked up in it are absent.
    EXPECT_EQ(messageOf("", "", "libm.so.6"), "Cannot load OCI: libm.so.6: it has no OCI functions");
    EXPECT_EQ(messageOf("mine", folder, ""), "OCI is not found: " + folder);

    // A folder is as good as a name when there is a library in it.
    std::filesystem::create_symlink(CLIENT_LIBRARY, folder + "/lib/libclntsh.so");
    TOracleHomes& homes = TOracleHomes::Instance();
    THomeRef home = homes.GetHome(folder);
    // The home made for the folder is registered, so looking for the folder again finds the same
    // object.
    EXPECT_EQ(homes.FindHome(folder), home);
    home->Init();
    EXPECT_EQ(home->VersionText(), "19.3.0.0.0");
    EXPECT_EQ(home->Version(), 19300);
    EXPECT_THROW(home->CheckRelease(23000, "23"), EError);
    // An entry that this library lacks throws when it is called; Init itself does not fail over
    // it.
    EXPECT_THROW(home->API().OCIStmtFetch2(nullptr, nullptr, 1, 8, 0, 0), EError);  // it has none
    EXPECT_THROW(homes.GetHome("unknown"), EError);
    std::filesystem::remove_all(folder);
}

TEST_F(Client, ScrollsWithOneBlockInMemory) {
    // One numeric column, whose values from 1 to 100 are given as texts; the value of a row is
    // thus also its number.
    TFakeResult& result = Library.Queries["select n from t"] = {{{"N", 2, 0, 9, 0}}, {}};
    for (int i = 1; i <= 100; ++i) result.Rows.push_back({std::to_string(i)});
    Library.Connect(Connection);
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetProp(TQVRecordSet::PropFetchRows, 10);
    // Must be set before Open, since it decides the mode in which the statement is executed.
    rows.Command().SetProp(TOCICommand::PropScrollable, true);
    rows.SetSQL("select n from t");
    rows.Open();
    EXPECT_EQ(Library.ExecuteModes.back(), 8u);
    auto here = [&] { return rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsInt32(); };

    int expected = 0;
    for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) ASSERT_EQ(here(), ++expected);
    EXPECT_EQ(expected, 100);
    // Starts behind the last row, so the first step back lands on 100. The comparison comes before
    // the decrement, which leaves 0 once the beginning is passed.
    for (rows.GetPriorRecord(); !rows.GetBof(); rows.GetPriorRecord()) ASSERT_EQ(here(), expected--);
    EXPECT_EQ(expected, 0);

    rows.SetRecNo(7);
    TRecBookmark seven = rows.GetBookmark();
    // From here on only the fetches caused by the jumps are counted.
    Library.Log.clear();
    rows.SetToEnd();
    rows.GetPriorRecord();
    EXPECT_EQ(here(), 100);
    EXPECT_EQ(rows.GetRecNo(), 100);
    rows.GetPriorRecord();
    EXPECT_EQ(here(), 99);
    rows.SetRecNo(50);
    EXPECT_EQ(here(), 50);
    // Row 7 has left memory by now, yet its bookmark stays valid and brings it back.
    EXPECT_TRUE(rows.BookmarkValid(&seven));
    rows.SetToBookmark(seven);
    EXPECT_EQ(here(), 7);
    rows.SetToBegin();
    rows.GetNextRecord();
    EXPECT_EQ(here(), 1);
    // One fetch for each jump out of the block: the end takes row 100 alone, the step back brings
    // 90 to 99, and a jump to a row starts five before it, 45 for row 50 and 2 for row 7. Moving
    // within a block or asking for the number costs nothing.
    EXPECT_EQ(Library.Log,
              (TCalls{"fetch 1 at 100", "fetch 10 at 90", "fetch 10 at 45", "fetch 10 at 2", "fetch 10 at 1"}));

    // What waits to be applied stays in memory, and the rows around it in their order.
    rows.SetCachedUpdates(true);
    rows.SetRecNo(50);
    // With cached updates the deletion is only noted, and the server still delivers row 50 in
    // later fetches.
    rows.DeleteRecord();
    rows.SetRecNo(29);
    EXPECT_EQ(here(), 29);
    rows.SetToEnd();
    rows.GetPriorRecord();
    EXPECT_EQ(here(), 100);
    // The last row still has the value 100 but is now number 99, as the deleted row no longer
    // counts.
    EXPECT_EQ(rows.GetRecNo(), 99);
    expected = 0;
    rows.SetToBegin();
    for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
        // Steps over 50, so the walk proves that the deleted row is left out once and its
        // neighbours follow each other.
        if (++expected == 50) ++expected;
        ASSERT_EQ(here(), expected);
    }
    EXPECT_EQ(expected, 100);
    // Fetching other blocks over and over must not lose the pending deletion.
    EXPECT_TRUE(rows.GetUpdatesPending());
    rows.Close();
    Connection.Disconnect();
}

TEST_F(Client, LongValuesGoInPiecesWhenTheLibraryAsks) {
    Library.Connect(Connection);
    // Makes the library ask for the value during the execution and not take it from a bound
    // buffer.
    Library.AsksForPieces = true;
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("insert :text");
    command.Params()[0].SetDataType(fdtMemo);
    command.Params()[0].SetValue(std::string(100000, 'x'));
    command.Execute();
    // One entry with the full length: the value went over undivided.
    EXPECT_EQ(Library.Log, (TCalls{"piece 3 of 100000 bytes"}));
}

TEST_F(Client, PartsOfLobsAboveFourGigabytesAreRead) {
    Library.Queries["select b from t"] = {{{"B", 113}}, {{"x"}}};
    Library.Connect(Connection);
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    // Otherwise the value would be fetched with the row; this way it is read from the server in
    // parts.
    rows.Command().LobsInMemory = false;
    rows.SetSQL("select b from t");
    rows.Open();
    rows.GetNextRecord();
    TBlob& lob = rows.GetBlob(rows.FieldDescs()[0], rows.CurrentRecord());
    Library.Log.clear();
    // More than 32 bits can hold, so a size or position cut to 32 bits anywhere on the way would
    // show.
    EXPECT_EQ(lob.GetSize(), 5'000'000'000u);
    TBytes part(10);
    // Ten bytes are asked for five before the end, so five come back. The library counts positions
    // from 1, which turns 4999999995 into 4999999996.
    EXPECT_EQ(lob.Read(4'999'999'995, part), 5u);
    EXPECT_EQ(Library.Log, (TCalls{"read 10 at 4999999996"}));
    rows.Close();
    Connection.Disconnect();
}

// Two connected sessions under one transaction. Members are destroyed in reverse order, so
// Transaction goes before Other, to which it holds a pointer, and both go before the Connection of
// the base.
struct DistributedTransaction : Client {
    DistributedTransaction() {
        Library.Connect(Connection);
        Library.Connect(Other);
        Transaction.AddConnection(&Connection);
        Transaction.AddConnection(&Other);
    }
    TOCIConnection Other;
    TOCITransaction Transaction;
};

TEST_F(DistributedTransaction, CommitsInTwoPhases) {
    // With more than one session a name or identifier is needed, as it ties the branches together.
    EXPECT_THROW(Transaction.StartTransaction(), EError);  // no name
    Transaction.SetProp(TOCITransaction::PropName, "ours");
    Transaction.SetProp(TOCITransaction::PropBranchTimeout, 60);
    Transaction.StartTransaction();
    // A second start is refused while the first is active, and must not disturb it: the log below
    // holds each start once per session.
    EXPECT_THROW(Transaction.StartTransaction(), EError);
    Transaction.Commit();
    // Each session attaches and starts its branch in turn. No branch is committed before both are
    // prepared, since until then either can still refuse; they leave last. The 60 is the timeout
    // set above.
    EXPECT_EQ(Library.Log, (TCalls{"attach", "start 60 201", "attach", "start 60 201", "prepare", "prepare",
                                   "commit 1000000", "commit 1000000", "leave", "leave"}));
    EXPECT_FALSE(Transaction.Active);
    EXPECT_THROW(Transaction.Commit(), EError);

    // Branches that changed nothing have nothing to commit.
    Library.Statuses["prepare"] = oci::SuccessWithInfo;
    Transaction.StartTransaction();
    Library.Log.clear();
    Transaction.Commit();
    // SuccessWithInfo from prepare says that the branch is already finished; a commit sent after
    // it would have no branch to end.
    EXPECT_EQ(Library.Log, (TCalls{"prepare", "prepare", "leave", "leave"}));
}

TEST_F(DistributedTransaction, EndsEverywhereWhenOneFails) {
    Transaction.Name = "ours";
    Transaction.StartTransaction();
    Library.Statuses["prepare"] = oci::Error;
    Library.Log.clear();
    EXPECT_THROW(Transaction.Commit(), EOraError);
    // The first prepare fails, so the second is never asked, and both branches are rolled back and
    // left. The error still reaches the caller, but the transaction has ended.
    EXPECT_EQ(Library.Log, (TCalls{"prepare", "rollback", "rollback", "leave", "leave"}));
    EXPECT_FALSE(Transaction.Active);

    // Resuming starts the branches with other flags, 204 in place of 201.
    Transaction.Resume = true;
    Library.Statuses["start 0 204"] = oci::Error;
    Library.Log.clear();
    EXPECT_THROW(Transaction.StartTransaction(), EOraError);
    // Only the session that was attached leaves; the second was never reached.
    EXPECT_EQ(Library.Log, (TCalls{"attach", "start 0 204", "leave"}));
    EXPECT_FALSE(Transaction.Active);
}

TEST_F(DistributedTransaction, BranchesAreKnownByTheirIdentifiers) {
    // 64 bytes are the most an identifier or a qualifier may have; the 65 in the next check are
    // one too many.
    TBytes longest(64, 'g');
    Transaction.TransactionId = longest;
    EXPECT_THROW(Transaction.SetBranchQualifier(0, TBytes(65)), EError);
    // Branches are numbered from 0 in the order in which their connections were added, so this one
    // belongs to Other.
    Transaction.SetBranchQualifier(1, TBytes{'b', 'q'});
    Transaction.StartTransaction();
    // Of the second branch.
    EXPECT_EQ(Load<long>(&Library.Xid[8]), 64);
    // The structure has three longs of eight bytes, the second and third being the two lengths.
    // The data begins at 24, with the qualifier directly behind the identifier: 64 + 2 = 66 bytes.
    EXPECT_EQ(Load<long>(&Library.Xid[16]), 2);
    EXPECT_EQ(Library.Xid.substr(24, 66), std::string(64, 'g') + "bq");
    Transaction.Rollback();
    Transaction.TransactionId.push_back('g');
    // The identifier was changed directly, so its length can only be checked at the start.
    EXPECT_THROW(Transaction.StartTransaction(), EError);
}

TEST_F(DistributedTransaction, EndsAsDecidedThoughABreakCameLate) {
    Transaction.Name = "ours";
    for (auto [end, call] :
         {std::pair(&TOCITransaction::Rollback, "rollback"), std::pair(&TOCITransaction::Commit, "commit 1000000")}) {
        Transaction.StartTransaction();
        Library.Log.clear();
        // Interrupts the call of this name once the end has been decided.
        Library.Broken = call;
        (Transaction.*end)();
        // Two branches need two calls; the third is the interrupted one made again. Giving up
        // there would leave one branch open or ended differently from the other.
        EXPECT_EQ(std::ranges::count(Library.Log, call), 3);
    }
}

// What is set or taken away meanwhile counts from the next one on.
TEST_F(DistributedTransaction, EndsWhereItBegan) {
    Transaction.Name = "ours";
    // An end that is under way cannot be entered again from its own event, so the Rollback inside
    // must throw. The handler runs when an error is reported, as in the last part of this test.
    Transaction.OnError = [&](const EQVError&, bool&) { EXPECT_THROW(Transaction.Rollback(), EError); };
    // The changes are made in this order: after the second one the transaction has only Connection
    // left, on which the part below the loop builds.
    const std::function<void()> changes[] = {
        [&] { Transaction.SetBranchQualifier(4, TBytes{1}); },
        [&] { Transaction.RemoveConnection(&Other); },
    };
    for (auto& change : changes) {
        Transaction.StartTransaction();
        change();
        Library.Log.clear();
        Transaction.Commit();
        // Both branches are still ended, in two phases, although Other was removed before the
        // commit.
        EXPECT_EQ(Library.Log, (TCalls{"prepare", "prepare", "commit 1000000", "commit 1000000", "leave", "leave"}));
        EXPECT_FALSE(Transaction.Active);
    }

    // One that began in a single session is committed there.
    Transaction.StartTransaction();
    // Comes too late for the running transaction, which stays a plain one and is ended with
    // "commit 0". The start that follows does take in both sessions.
    Transaction.AddConnection(&Other);
    Library.Calls.clear();
    Transaction.Commit();
    EXPECT_EQ(Library.Log.back(), "commit 0");

    Transaction.StartTransaction();
    Library.Statuses["prepare"] = oci::Error;
    EXPECT_THROW(Transaction.Commit(), EOraError);
    EXPECT_FALSE(Transaction.Active);
}

// The server has undone the branch of a session that ended; so the others are rolled back too.
TEST_F(DistributedTransaction, EndsWithoutTheSessionsThatAreGone) {
    Transaction.Name = "ours";
    for (auto end : {&TOCITransaction::Rollback, &TOCITransaction::Commit}) {
        // The first pass leaves Other without a session, so each pass connects it anew.
        Library.Connect(Other);
        Transaction.StartTransaction();
        // Takes away a session that holds a branch while the transaction is active.
        Other.Disconnect();
        // The same object now has a new session, and its being connected must not be mistaken for
        // the branch still being there.
        if (end == &TOCITransaction::Commit) Library.Connect(Other);  // has nothing to do with it
        Library.Log.clear();
        try {
            (Transaction.*end)();
            ADD_FAILURE();
        } catch (const EError& error) {
            EXPECT_STREQ(error.what(), "One of the connections in the transaction is not active");
        }
        // Even a commit ends in a rollback: no prepare is logged, and only the remaining session
        // is rolled back and left.
        EXPECT_EQ(Library.Log, (TCalls{"rollback", "leave"}));
        EXPECT_FALSE(Transaction.Active);
    }
}

TEST_F(Client, TakesSessionsFromPools) {
    Connection.ConnectionType = ctOCIPooled;
    Connection.HomeName = "fake";
    Connection.Username = "scott";
    Connection.Connect("sales");
    Connection.Disconnect();
    // Connect takes a session out of the pool and Disconnect gives it back; no logoff appears
    // between them.
    EXPECT_EQ(Library.Log, (TCalls{"environment 873 1000", "get sales 1", "release"}));
}

// A logoff commits.
TEST_F(Client, LogsOffOnlyWhenNothingHasFailedToEnd) {
    TQVTransaction& transaction = Connection.GetInternalTransaction();
    // Refused is the call that fails, End the attempt to finish, and LogsOff whether Disconnect
    // may log off afterwards. It may where something else has ended the work: CommitOrRollback
    // falls back on a rollback, and the command commits by itself. After a bare failure, the one
    // at a savepoint included, a logoff would commit what was meant to be undone or is still
    // undecided.
    const struct {
        const char* Refused;
        std::function<void()> End;
        bool LogsOff;
    } cases[] = {
        {"rollback", [&] { transaction.Rollback(); }, false},
        {"commit 0", [&] { transaction.Commit(); }, false},
        {"commit 0", [&] { Connection.CommitOrRollback(); }, true},
        {"commit 0",
         [&] {
             TOCICommand command;
             command.SetConnection(&Connection);
             command.SetSQL("delete from t");
             try {
                 transaction.Commit();
             } catch (const EError&) {
                 command.Execute();  // commits
                 // Passed on, because each case is expected to end in the error of the refused
                 // call.
                 throw;
             }
         },
         true},
        {"rollback", [&] { Connection.RollbackOrDrop(); }, false},
        {"execute ROLLBACK TO SAVEPOINT a", [&] { transaction.RollbackToSavepoint("a"); }, false},
    };
    for (TConnectionType type : {ctDefault, ctOCIPooled}) {
        for (auto& [refused, end, logsOff] : cases) {
            SCOPED_TRACE(Format("%s %d", refused, int(type)));
            Connection.ConnectionType = type;
            Library.Connect(Connection);
            Library.Calls.clear();
            Library.Statuses[refused] = oci::Error;
            // Statements are refused by their text; the other cases do not execute this one and
            // are not touched by it.
            Library.Errors["ROLLBACK TO SAVEPOINT a"] = {2049, "ORA-02049: timeout"};
            EXPECT_THROW(end(), EOraError);
            // Disconnect itself then meets no refusal, so the result depends only on what the
            // connection remembers of the failure.
            Library.Statuses.clear();
            Connection.Disconnect();
            // A pooled session does not log off but is released, so the two types are recognised
            // by different entries.
            const bool hasLoggedOff =
                type == ctDefault ? std::ranges::count(Library.Calls, "logoff") > 0 : Library.Log.back() == "release";
            EXPECT_EQ(hasLoggedOff, logsOff);
        }
    }
}

TEST_F(Client, FollowsTheSessionToAnotherServer) {
    // Set before connecting, so the connection knows the format and can repeat it later.
    Connection.SetProp(TOCIConnection::PropDateFormat, "YYYY");
    Library.Connect(Connection);
    const TCalls formats = {"execute ALTER SESSION SET NLS_DATE_FORMAT='YYYY'"};
    Library.Calls.clear();
    // Two pointers were registered with the library: the function and the context it must be
    // called with.
    auto callback = reinterpret_cast<int32_t (*)(void*, void*, void*, uint32_t, uint32_t)>(Library.Failover[0]);
    EXPECT_EQ(callback(nullptr, nullptr, Library.Failover[1], 2, foEnd), 0);
    // The new session starts with the settings of its server, so the formats have to be sent again
    // when the failover ends.
    EXPECT_EQ(Library.Calls, formats);
    Connection.OnFailover = [](TFailoverEvent event, uint32_t) { return event == foError; };
    // True from the event asks for another attempt, which the library is told with 25410; any
    // other outcome gives 0.
    EXPECT_EQ(callback(nullptr, nullptr, Library.Failover[1], 2, foError), 25410);
    Connection.OnFailover = [](TFailoverEvent, uint32_t) -> bool { throw EError("lost"); };
    // The caller is C code, through which no exception may pass, so the one thrown by the event is
    // caught and counts as a refusal to try again.
    EXPECT_EQ(callback(nullptr, nullptr, Library.Failover[1], 2, foError), 0);

    // A format that the new server refuses keeps neither the others out nor the news.
    Connection.SetProp(TOCIConnection::PropDateLanguage, "KLINGON");
    Library.Errors["ALTER SESSION SET NLS_DATE_LANGUAGE='KLINGON'"] = {12705, "ORA-12705"};
    bool isTold = false;
    // The comma expression first notes whether the event was foEnd and then returns false.
    Connection.OnFailover = [&](TFailoverEvent event, uint32_t) { return isTold = event == foEnd, false; };
    Library.Calls.clear();
    callback(nullptr, nullptr, Library.Failover[1], 2, foEnd);
    // The language was refused, yet the date format is still sent after it and the event is still
    // raised.
    EXPECT_EQ(Library.Calls.back(), formats[0]);
    EXPECT_TRUE(isTold);
}

TEST_F(Client, UsersByProxyNeedNoPassword) {
    Library.Connect(Connection);
    // Attributes are recorded by the type of the handle and the number of the attribute.
    const std::pair<int, int> password(oci::HandleSession, oci::AttrPassword);
    for (const char* text : {"", "secret"}) {
        TOCIConnection user;
        user.HomeName = "fake";
        user.ProxyConnection = &Connection;
        user.Username = "anna";
        user.Password = text;
        // Connection has set a password of its own, and the previous user may have too; neither
        // may count here.
        Library.Attributes.clear();
        user.Connect();
        // An empty password must not be set at all, not even as an empty text.
        EXPECT_EQ(Library.Attributes.contains(password), *text != 0);
    }
    TOCIConnection late;
    late.HomeName = "fake";
    late.ProxyConnection = &Connection;
    Connection.Disconnect();
    // A proxy that has no session of its own cannot open one for another user.
    EXPECT_THROW(late.Connect(), EError);
}

// The direct path of a client: takes three rows at once, refuses some, and keeps the others.
class TFakeDirectPath : public TFakeClient {
public:
    // What has reached the table, one entry for each part of a stream, and "end" once the load is
    // finished.
    std::vector<std::string> Loaded;
    std::set<std::string> Refused;
    size_t StreamRoom = 1000;  // for the bytes of names

    TFakeDirectPath() {
        // The entries of the table are plain functions and can capture nothing, so they find the
        // object through this pointer. Only one library of this class can therefore be in use at a
        // time.
        path = this;
        // Static, so that the function below can use it without a capture. It is set once, when
        // the first object is made, before the entry is replaced.
        static auto getBefore = table_.OCIAttrGet1;
        table_.OCIAttrGet1 = [](void* target, uint32_t type, void* value, uint32_t* size, uint32_t attribute,
                                void* err) -> int32_t {
            // The context itself serves as the list of columns; OCIParamGet recognises it by its
            // type below.
            if (type == oci::HandleDirPathContext && attribute == oci::AttrListColumns) {
                Store<void*>(value, target);
                return oci::Success;
            }
            if (type != oci::HandleDirPathColArray) return getBefore(target, type, value, size, attribute, err);
            // Three rows fit into the array, so the loader has to convert and send after every
            // third. The other number reported is that of the rows converted by the last call.
            if (attribute == oci::AttrColCount) Store<uint16_t>(value, 1);
            else Store<uint32_t>(value, attribute == oci::AttrNumRows ? 3 : path->converted_);
            return oci::Success;
        };
        static auto paramBefore = table_.OCIParamGet;
        table_.OCIParamGet = [](const void* list, uint32_t type, void* err, void** param, uint32_t position) {
            if (H(list).Type != oci::HandleDirPathContext) return paramBefore(list, type, err, param, position);
            return New(param, oci::DescriptorParam);
        };
        table_.OCIDirPathPrepare = [](void*, void*, void*) -> int32_t { return oci::Success; };
        table_.OCIDirPathColArrayEntrySet = [](void*, void*, uint32_t row, uint16_t column, uint8_t* data,
                                               uint32_t size, uint8_t flag) -> int32_t {
            std::string text(data, data + size);
            // Flag 1 marks a null and is noted as "-". Column 0 arrives as a binary integer, the
            // other one as text.
            path->rows_[row][column] = flag == 1 ? "-" : column == 0 ? std::to_string(Load<int32_t>(data)) : text;
            return oci::Success;
        };
        table_.OCIDirPathColArrayToStream = [](void*, const void*, void*, void* err, uint32_t count,
                                               uint32_t offset) -> int32_t {
            // Converts from offset up to count and counts the rows done. At a refused row it stops
            // with that count, so offset plus converted_ is the row to blame and the caller can go
            // on behind it.
            for (path->converted_ = 0; offset < count; ++offset, ++path->converted_) {
                const auto& [id, name] = path->rows_[offset];
                if (path->Refused.contains(name)) {
                    H(err).ErrorCode = 1722;
                    H(err).ErrorText = "ORA-01722: invalid number";
                    return oci::Error;
                }
                const std::string rest = name.substr(path->partOfName_);
                // A name longer than the room goes in parts: one is put into the stream,
                // partOfName_ remembers how far it got, and the caller must send the stream and
                // call again for the same row. The number of the row goes with the last part.
                if (rest.size() > path->StreamRoom) {
                    path->stream_.push_back(rest.substr(0, path->StreamRoom));
                    path->partOfName_ += path->StreamRoom;
                    return oci::ContinueCode;
                }
                path->stream_.push_back(id + rest);
                path->partOfName_ = 0;
            }
            return oci::Success;
        };
        table_.OCIDirPathLoadStream = [](void*, void*, void*) -> int32_t {
            // The stream is not emptied here; a loader that leaves out the reset would send the
            // same rows twice.
            path->Loaded.insert(path->Loaded.end(), path->stream_.begin(), path->stream_.end());
            return oci::Success;
        };
        table_.OCIDirPathStreamReset = [](void*, void*) -> int32_t {
            path->stream_.clear();
            return oci::Success;
        };
        // Nothing is cleared, so rows_ keeps old values until they are set again.
        table_.OCIDirPathColArrayReset = [](void*, void*) -> int32_t { return oci::Success; };
        table_.OCIDirPathFinish = [](void*, void*) -> int32_t {
            path->Loaded.push_back("end");
            return oci::Success;
        };
        // Done last, when the entries are in place; the tests reach this library by the home name
        // "path".
        TOracleHomes::Instance().AddHome(std::make_shared<TOracleHome>("path", table_, 19300));
    }

private:
    static inline TFakeDirectPath* path = nullptr;
    uint32_t converted_ = 0;
    size_t partOfName_ = 0;
    // Row within the array, counted from 0, to its number and name.
    std::map<uint32_t, std::array<std::string, 2>> rows_;
    std::vector<std::string> stream_;
};

TEST(DirectPath, LeavesOutTheRowsThatTheServerRefuses) {
    TFakeDirectPath library;
    TOCIConnection connection;
    connection.HomeName = "path";
    connection.Username = "scott";
    connection.Password = "tiger";
    connection.Connect("db");
    TOCILoader loader;
    loader.SetConnection(&connection);
    // The part without quotes is turned into capitals; the quoted one keeps its case and loses the
    // quotes.
    loader.TableName = "app.\"Odd t\"";
    loader.AddColumn("id", fdtInt32);
    loader.AddColumn("name", fdtString, 10);
    std::string refused;
    // dpIgnore leaves out the refused row and goes on. The rows are counted over the whole load,
    // not within the array.
    loader.OnLoadError = [&](const EError&, int32_t column, int32_t row, TLoadErrorAction& action) {
        refused += Format("%d/%d ", row, column);
        action = dpIgnore;
    };
    auto load = [&] {
        loader.Prepare();
        for (int row = 1; row <= 8; ++row) {
            loader.PutColumnData(0, row, row);
            // Row 2 gets no name and has to arrive as a null, not with the "a" of the row before.
            if (row != 2) loader.PutColumnData(1, row, std::string(1, char('a' + row - 1)));
        }
        // Rows 7 and 8 do not fill an array, so they wait until this call.
        loader.FlushPending();
    };
    // Chosen by their place in arrays of three: row 3 ends the first, row 4 begins the second, and
    // row 8 ends the last, which is not full.
    library.Refused = {"c", "d", "h"};
    load();
    EXPECT_EQ(refused, "3/1 4/1 8/1 ");
    loader.Finish();
    EXPECT_EQ(library.Loaded, (std::vector<std::string>{"1a", "2-", "5e", "6f", "7g", "end"}));
    EXPECT_EQ((library.Attributes[{oci::HandleDirPathContext, oci::AttrSchemaName}]), "APP");
    EXPECT_EQ((library.Attributes[{oci::HandleDirPathContext, oci::AttrName}]), "Odd t");

    loader.OnLoadError = nullptr;
    // With no event to decide, the error goes to the caller. It also shows that a loader can be
    // prepared again after Finish.
    EXPECT_THROW(load(), EOraError);
}

TEST(DirectPath, EndsWithItsSession) {
    TFakeDirectPath library;
    TOCIConnection connection;
    connection.HomeName = "path";
    TOCILoader loader;
    loader.SetConnection(&connection);
    loader.TableName = "t";
    loader.AddColumn("id", fdtInt32);
    // Three ways to go on with a load whose session is gone; each must be refused.
    const std::function<void()> steps[] = {[&] { loader.Finish(); }, [&] { loader.FlushPending(); },
                                           [&] { loader.PutColumnData(0, 2, 2); }};
    for (auto& step : steps) {
        for (bool reconnects : {false, true}) {
            connection.Connect("db");
            loader.Prepare();
            loader.PutColumnData(0, 1, 1);
            connection.Disconnect();
            // A new session does not revive the load, as the prepared context belonged to the old
            // one.
            if (reconnects) connection.Connect("db");
            try {
                step();
                ADD_FAILURE();
            } catch (const EError& error) { EXPECT_STREQ(error.what(), "Connection must be defined"); }
        }
    }
    // A new Prepare starts afresh on the session left open by the last pass. Only its own row is
    // loaded, none of those given up above.
    loader.Prepare();
    loader.PutColumnData(0, 1, 1);
    loader.FlushPending();
    loader.Finish();
    EXPECT_EQ(library.Loaded, (TCalls{"1", "end"}));
}

TEST(DirectPath, HandsOverWhatTheColumnHolds) {
    TFakeDirectPath library;
    // The session writes a decimal comma, so numbers handed over as text must be written with it
    // too: 2.5 becomes "2,5".
    library.Queries["SELECT PARAMETER, VALUE FROM nls_session_parameters"] = {{{"PARAMETER", 1, 30}, {"VALUE", 1, 60}},
                                                                              {{"NLS_NUMERIC_CHARACTERS", ",."}}};
    TOCIConnection connection;
    connection.HomeName = "path";
    connection.Connect("db");
    const std::string refused = "refused";
    const struct {
        uint16_t Type;
        // Counts characters for fdtString: "Grüße" is kept whole although it takes seven bytes.
        // Bytes beyond the size are refused instead of cut.
        int32_t Size;
        // Texts for a byte column are read as hexadecimal digits, so "4142" gives the two bytes
        // "AB" and "hello" is refused.
        TVariant Value;
        std::string Loaded;
        // Becomes the column's SubDataType. With one of the number types given, a float column
        // must keep all digits: 9007199254740993 is 2^53 + 1, which a double cannot hold, so it
        // must not pass through one.
        uint16_t SubType = 0;
    } cases[] = {
        {fdtString, 5, "Grüße, gut", "Grüße"},
        {fdtOraClob, 0, std::string(3500, 'x'), std::string(3500, 'x')},  // more than the stream takes
        {fdtNumber, 0, "2.5", "2,5"},
        {fdtNumber, 0, 2.5, "2,5"},
        {fdtNumber, 0, "-12345678901234567890123456789012345678.9", "-12345678901234567890123456789012345678,9"},
        {fdtNumber, 0, 0x1p53 - 1, "9007199254740991"},
        {fdtFloat, 0, int64_t(9007199254740993), "9007199254740993", fdtNumber},
        {fdtFloat, 0, "12345678901234567890123.5", "12345678901234567890123,5", fdtNumberFloat},
        {fdtFloat, 0, 2.5, "2,5", fdtFloat},
        {fdtFloat, 0, TDateTime{45356.5}, "45356,5", fdtNumber},
        {fdtFloat, 0, "hello", refused, fdtNumber},
        {fdtVarBytes, 3, TBytes{'A', 'B'}, "AB"},
        {fdtVarBytes, 3, "4142", "AB"},
        {fdtVarBytes, 3, "hello", refused},
        {fdtVarBytes, 3, TBytes{1, 2, 3, 4}, refused},
        {fdtTimeStamp, 0, TSQLTimeStamp{2024, 2, 29, 1, 2, 3, 456789}, "29.02.2024 01:02:03.456789"},
        {fdtDateTime, 0, TSQLTimeStamp{2024, 2, 29, 23, 59, 59, 999999}, "\x78\x7C\x02\x1D\x18\x3C\x3C"},
        {fdtIntervalDS, 2, "+03 04:05:06.500000", "+03 04:05:06.500000"},
    };
    for (auto& [type, size, value, loaded, subType] : cases) {
        SCOPED_TRACE(loaded);
        library.Loaded.clear();
        TOCILoader loader;
        loader.SetConnection(&connection);
        loader.TableName = "t";
        loader.AddColumn("id", fdtInt32);
        // Set before Prepare, which is where the columns are described to the library.
        loader.AddColumn("value", type, size).SubDataType = subType;
        loader.Prepare();
        loader.PutColumnData(0, 1, 1);
        if (loaded == refused) {
            // The value is refused when it is put, before anything is sent.
            EXPECT_THROW(loader.PutColumnData(1, 1, value), EConvertError);
            continue;
        }
        loader.PutColumnData(1, 1, value);
        loader.FlushPending();
        std::string all;
        for (const std::string& part : library.Loaded) all += part;
        // The number of the row stands before the last part of the name: 3500 characters go as
        // 1000, 1000, 1000 and 500, so it is found at position 3000. A short value has it at the
        // front.
        if (loaded.size() > library.StreamRoom) all.erase(3 * library.StreamRoom, 1);  // the number of the row
        else all.erase(0, 1);
        EXPECT_EQ(all, loaded);
    }
}

TEST(DirectPath, LoadsEveryRowOnceThoughOneFails) {
    TFakeDirectPath library;
    TOCIConnection connection;
    connection.HomeName = "path";
    connection.Connect("db");
    TOCILoader loader;
    loader.SetConnection(&connection);
    loader.TableName = "t";
    // Values stay for the rows that follow, so a name put once is repeated until another is put.
    loader.ClearValuesAfterRow = false;
    loader.AddColumn("id", fdtInt32);
    loader.AddColumn("name", fdtString, 10);
    loader.Prepare();
    library.Refused = {"b"};
    for (int row = 1; row <= 3; ++row) loader.PutColumnData(0, row, row);
    loader.PutColumnData(1, 3, "b");
    EXPECT_THROW(loader.FlushPending(), EOraError);
    // Row 3 is still waiting and fails again; rows 1 and 2 are done and must not be sent a second
    // time.
    EXPECT_THROW(loader.FlushPending(), EOraError);
    library.Refused.clear();
    for (int row = 4; row <= 5; ++row) loader.PutColumnData(0, row, row);
    loader.FlushPending();
    // Row 3 goes through once it is no longer refused, and rows 4 and 5 take over its name.
    EXPECT_EQ(library.Loaded, (TCalls{"1-", "2-", "3b", "4b", "5b"}));
}

TEST(DirectPath, MayEndInItsErrorEvent) {
    TFakeDirectPath library;
    library.Refused = {"b"};
    TOCIConnection connection;
    connection.HomeName = "path";
    TOCILoader loader;
    loader.SetConnection(&connection);
    loader.TableName = "t";
    loader.AddColumn("id", fdtInt32);
    loader.AddColumn("name", fdtString, 10);
    // Each of these ends or restarts the load from inside the event, while FlushPending is still
    // at work on it.
    const std::function<void()> steps[] = {[&] { loader.Finish(); }, [&] { loader.Restart(); },
                                           [&] { connection.Disconnect(); }};
    for (auto& step : steps) {
        connection.Connect("db");
        loader.Prepare();
        for (int row = 1; row <= 3; ++row) loader.PutColumnData(1, row, std::string(1, char('a' + row - 1)));
        loader.OnLoadError = [&](const EError&, int32_t, int32_t, TLoadErrorAction& action) {
            step();
            // Asks to go on, which is no longer possible after the step; FlushPending has to
            // notice that and throw instead of using what the step has released.
            action = dpIgnore;
        };
        EXPECT_THROW(loader.FlushPending(), EError);
        // Clears the way for the next pass, which connects again.
        connection.Disconnect();
    }
}

}  // namespace
}  // namespace lumaris
