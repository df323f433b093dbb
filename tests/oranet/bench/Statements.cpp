// The way of a row: from the server's packets into records, and back with array DML. The
// stand-in database sends and takes rows from memory.
#include <benchmark/benchmark.h>

#include "../Direct.h"

namespace lumaris {

struct TSession {
    TStandIn Server;
    TDirectSession Session{Server};
};
static TDirectSession& Session() {
    static TSession session;
    return session.Session;
}

static void FetchRows(benchmark::State& state) {
    struct TRow {
        double Id;
        char Name[31];
        double Amount;
        uint8_t Created[7];
        double Last;
        int16_t Indicators[5];
        uint16_t Lengths[5];
    };
    constexpr uint32_t Block = 800;
    std::vector<TRow> rows(Block);
    TDirectSession& session = Session();
    uint64_t fetched = 0;
    for (auto _ : state) {
        TDirectStatement query(session, "SELECT * FROM bench_rows(200000, 'ntpdn')");
        query.SetPrefetch(101);
        query.Execute();
        TRow& r = rows[0];
        void* buffers[] = {&r.Id, r.Name, &r.Amount, r.Created, &r.Last};
        int32_t sizes[] = {8, 31, 8, 7, 8};
        uint16_t types[] = {oci::TypeFloat, oci::TypeChar, oci::TypeFloat, oci::TypeDate, oci::TypeFloat};
        for (uint32_t i = 0; i < 5; ++i)
            query.Define(i + 1, buffers[i], sizes[i], types[i], &r.Indicators[i], &r.Lengths[i], sizeof(TRow));
        while (query.Fetch(Block) == 0) {}
        fetched += query.Attribute(oci::AttrRowCount);
    }
    state.SetItemsProcessed(int64_t(fetched));
}
BENCHMARK(FetchRows)->Unit(benchmark::kMillisecond);

static void InsertRows(benchmark::State& state) {
    struct TRow {
        int64_t Id;
        char Name[24];
        double Amount;
        uint16_t Length;
    };
    std::vector<TRow> rows(10000);
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = {int64_t(i), "a name of some length", double(i) / 4, 21};
    TDirectSession& session = Session();
    TDirectStatement insert(session, "INSERT INTO bench_sink VALUES (:1, :2, :3)");
    insert.Bind("1", &rows[0].Id, 8, oci::TypeInteger, nullptr, nullptr, sizeof(TRow));
    insert.Bind("2", rows[0].Name, 24, oci::TypeChar, nullptr, &rows[0].Length, sizeof(TRow));
    insert.Bind("3", &rows[0].Amount, 8, oci::TypeFloat, nullptr, nullptr, sizeof(TRow));
    for (auto _ : state)
        if (insert.Execute(uint32_t(rows.size()))) state.SkipWithError("the insert failed");
    state.SetItemsProcessed(int64_t(state.iterations() * rows.size()));
}
BENCHMARK(InsertRows)->Unit(benchmark::kMillisecond);

static void SmallQuery(benchmark::State& state) {
    TDirectSession& session = Session();
    for (auto _ : state) {
        TDirectStatement query(session, "SELECT 42 FROM dual");
        query.SetPrefetch(2);
        query.Execute();
        int32_t value = 0;
        query.Define(1, &value, 4, oci::TypeInteger);
        query.Fetch();
        if (value != 42) state.SkipWithError("wrong answer");
    }
}
BENCHMARK(SmallQuery)->Unit(benchmark::kMicrosecond);

}  // namespace lumaris
