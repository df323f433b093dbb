// Feeds damaged sessions to the client: the input is everything that a server sends from
// ACCEPT on, while the client logs on, runs statements, fetches, reads LOBs and logs off.
//
//   tests/oranet/fuzz/run.sh [seconds]
//
// records good sessions with the stand-in database and lets libFuzzer change them.
#include <cstdio>
#include <cstdlib>

#include "../Wire.h"
#include "oranet/Lob.h"
#include "oranet/Statement.h"

using namespace lumaris;

namespace {

// Each buffer array has this many cells, the array INSERT runs this many iterations and a fetch
// asks for no more rows, so neither runs past the arrays.
constexpr int Rows = 7;

// The other handles take the address of Env, so Env must stay the first member: it is built before
// them and destroyed after them.
struct TSession {
    explicit TSession(const std::string& address) {
        Server.ServerString = address;
        Session.UserName = "scott";
        Session.Password = "tiger";
        Svc.SetAttribute(Server.GetHandle(), 0, oci::AttrServer, nullptr);
    }

    TNetEnvHandle Env{0};
    TNetErrorHandle Error{&Env};
    TNetServerHandle Server{&Env};
    TNetSessionHandle Session{&Env};
    TNetSvcCtx Svc{&Env};
};

// One column or placeholder. Size is the bytes of a single row's cell and also the step from one
// row to the next.
struct TCell {
    uint16_t Type;
    int32_t Size;
};

// Runs a statement with buffers of these types: as defines of a query, else as binds.
void Run(TSession& session, const char* sql, std::vector<TCell> cells, uint32_t iterations = 1) {
    TNetStmt statement(&session.Env);
    statement.SvcCtx = &session.Svc;
    if (statement.Prepare(&session.Error, sql) != 0) return;
    bool query = statement.Type() == StmtSelect;

    // The statement gets raw pointers into these, so they live outside the lambda and last through
    // Execute and Fetch. When an outer vector grows, the inner ones move but their heap blocks
    // stay in place.
    std::vector<TBytes> values, indicators, lengths;
    std::vector<std::unique_ptr<TNetLobLocator>> locators;
    auto bindAll = [&] {
        for (uint32_t i = 0; i < cells.size(); i++) {
            const TCell& cell = cells[i];
            TBytes& value = values.emplace_back(size_t(cell.Size) * Rows);
            // A LOB cell holds a pointer to a locator handle, one for each row, instead of data.
            // The fixed step of 8 below requires such a cell to have Size 8.
            if (cell.Type == 112 || cell.Type == 113)
                for (int row = 0; row < Rows; row++) {
                    locators.push_back(std::make_unique<TNetLobLocator>(&session.Env, cell.Type));
                    Store<void*>(&value[size_t(row) * 8], locators.back()->GetHandle());
                }
            else if (!query)
                for (int row = 0; row < Rows; row++)
                    value[size_t(row * cell.Size)] = cell.Type == 3 ? uint8_t(row) : 'x';
            TNetBuffers buffers;
            buffers.DataType = cell.Type;
            buffers.Value = value.data();
            buffers.ValueSize = cell.Size;
            buffers.Indicators = indicators.emplace_back(2 * Rows).data();
            buffers.Lengths = lengths.emplace_back(2 * Rows, 1).data();
            buffers.ValueSkip = uint32_t(cell.Size);
            buffers.IndicatorSkip = buffers.LengthSkip = 2;
            if (query) statement.DefineByPos(&session.Error, i + 1, buffers);
            else statement.BindByPos(&session.Error, i + 1, buffers);
        }
    };
    // Binds carry input, so they must be in place before Execute; a query's defines follow it.
    if (!query) bindAll();
    uint32_t ahead = cells.size() == 2 ? 3 : 0;  // with and without rows that come before the defines
    statement.SetAttribute(&ahead, 4, oci::AttrPrefetchRows, nullptr);
    if (statement.Execute(&session.Error, iterations) != 0 || !query) return;
    bindAll();
    // Asks for 7 rows, then 1, then 7 twice, so the size changes in the middle of a result. A
    // nonzero code ends the loop early.
    for (int i = 0; i < 4 && statement.Fetch(&session.Error, i == 1 ? 1 : Rows) == 0; i++) {}
    for (auto& locator : locators) {
        // Skips locators that no row has filled; the first filled one is read and the rest are
        // left alone.
        if (locator->Locator.empty()) continue;
        uint32_t amount = 30, length = 0;
        char buffer[40];
        locator->GetLength(session.Svc, &session.Error, length);
        locator->Read(session.Svc, &session.Error, amount, 2, buffer, sizeof buffer, 0, 1);
        break;
    }
}

// A tape does not react to requests. Its replies fit only while these statements, their order and
// their buffers stay as they were when it was recorded, so a change here calls for new seeds.
void RunSession(const std::string& address) {
    TSession session(address);
    if (session.Svc.Logon(&session.Error, session.Session, 0) != 0) return;
    Run(session, "CREATE TABLE T (N NUMBER, S VARCHAR2(30), D DATE, R RAW(9), C CLOB, Z TIMESTAMP WITH TIME ZONE)", {});
    Run(session, "INSERT INTO T (N, S) VALUES (:1, :2)", {{3, 4}, {1, 20}}, Rows);
    Run(session, "INSERT INTO T VALUES (1.5, 'text', SYSDATE, NULL, 'a longer text for the LOB', SYSTIMESTAMP)", {});
    Run(session, "SELECT * FROM T ORDER BY N", {{6, 22}, {5, 31}, {12, 7}, {23, 9}, {112, 8}, {5, 40}});
    // The value 'text' has four characters and the second cell three bytes, so this fetch meets a
    // value that does not fit.
    Run(session, "SELECT N, S FROM T", {{3, 4}, {1, 3}});
    Run(session, "BEGIN :1 := 5; :2 := 'out'; END;", {{3, 4}, {5, 20}});
    // Cells are bound by position, so :1, which stands twice in the text, takes two of them.
    Run(session, "UPDATE T SET S = :1 WHERE S <> :1 RETURNING N INTO :2", {{5, 2}, {5, 2}, {3, 4}});
    Run(session, "SELECT NOSUCH FROM T", {});
    session.Svc.Commit(&session.Error);
    session.Svc.Logoff(&session.Error);
}

// Points at a local of the entry function and must be set before RunSession, because the transport
// makers find their tape through it.
TTape* tape;
std::unique_ptr<TNetTransport> MakeTapeTransport(const TNetTransportOptions&, const std::string&) {
    return std::make_unique<TTapeTransport>(*tape);
}

// Keeps what a real connection reads.
class TRecordingTransport final : public TNetTransport {
public:
    TRecordingTransport() {
        std::string protocol = "TCP";
        tcp_ = CreateNetTransport(protocol, {}, {});
    }
    void Connect(TIPVersion version, const std::string& host, int port, int timeout) override {
        tcp_->Connect(version, host, port, timeout);
    }
    void Close() override { tcp_->Close(); }
    void SetReceiveTimeout(int) override {}
    bool GetConnected() const override { return tcp_->GetConnected(); }
    size_t Read(std::span<uint8_t> buffer) override {
        size_t count = tcp_->Read(buffer);
        // A read may fill only part of the buffer, so just the first count bytes go on the tape,
        // in the order of arrival.
        tape->Input.insert(tape->Input.end(), buffer.begin(), buffer.begin() + ptrdiff_t(count));
        return count;
    }
    size_t Write(TByteView bytes) override { return tcp_->Write(bytes); }

private:
    std::unique_ptr<TNetTransport> tcp_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TTape input;
    input.Input.assign(data, data + size);
    tape = &input;
    NetTransportMakers().HTTP = MakeTapeTransport;
    RunSession("http://tape:1/orcl");
    return 0;
}

// With SEED_SERVER=host:port/service and SEED_FILE set, records one session and ends.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    const char* server = std::getenv("SEED_SERVER");
    if (!server) return 0;
    TTape record;
    tape = &record;
    // Recording replaces the same maker as replaying does, so the client takes the same path in
    // both.
    NetTransportMakers().HTTP = [](const TNetTransportOptions&, const std::string&) -> std::unique_ptr<TNetTransport> {
        return std::make_unique<TRecordingTransport>();
    };
    RunSession(std::string("http://") + server);
    // The temporary stream ends with this statement, which flushes and closes the file before
    // std::exit; that call does not destroy locals.
    std::ofstream(std::getenv("SEED_FILE"), std::ios::binary)
        .write(reinterpret_cast<const char*>(record.Input.data()), std::streamsize(record.Input.size()));
    std::exit(0);
}
