// A million rows of five columns: into the cache as a fetch brings them, through it as a
// reader goes, and out of memory.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "../Records.h"

using namespace lumaris;

namespace {

// RowCount must be a multiple of BlockRows, here 1250 blocks: Fill writes whole blocks only, and
// the rates and bytes per row are reckoned with RowCount.
constexpr uint32_t RowCount = 1'000'000, BlockRows = 800;
constexpr std::string_view LongText = "a text of sixty characters that stands in the string heap...";

std::vector<TColumn> Columns() {
    return {{"ID", fdtInt64},
            {"PRICE", fdtFloat},
            {"CODE", fdtString, 10},
            {"NAME", fdtExtString, 200},
            {"DAY", fdtDateTime}};
}

// Writes straight into the records of each block, without passing through variants, and links the
// block once its rows are complete.
void Fill(TTestData& data) {
    TBlockManager& blocks = data.BlockMan();
    const TFieldDesc &id = data.Field(0), &price = data.Field(1), &code = data.Field(2), &name = data.Field(3),
                     &day = data.Field(4);
    for (uint32_t row = 0; row < RowCount; row += BlockRows) {
        TBlock* block = blocks.AllocBlock(BlockRows);
        // The records of a block lie one behind the other, ItemSize bytes apart, so one address
        // per block is enough.
        uint8_t* record = blocks.Record(block, 0);
        for (uint32_t i = 0; i < BlockRows; ++i, record += blocks.ItemSize()) {
            Store<int64_t>(id.Value(record), row + i);
            Store<double>(price.Value(record), i * 0.5);
            code.SetValueLen(record, 5);
            // Six bytes, to take the closing zero along; the length set above counts only the five
            // letters.
            std::memcpy(code.Value(record), "ABCDE", 6);
            name.SetValueLen(record, uint16_t(LongText.size()));
            // The record holds just the pointer; the text itself lies in the heap of the same data
            // set.
            Store<char*>(name.Value(record), data.StringHeap().AllocStr(LongText));
            Store<double>(day.Value(record), 45000.5);
            for (const TFieldDesc* field : {&id, &price, &code, &name, &day}) field->SetNullIn(record, false);
        }
        data.LinkBlock(block, BlockRows);
    }
}

void BM_Cache(benchmark::State& state) {
    size_t bytes = 0;
    for (auto _ : state) {
        // Large allocations are mapped separately and counted in hblkhd, not in uordblks, so both
        // are needed.
        const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
        TTestData data(Columns());
        Fill(data);
        // Taken while the data set is still alive; the value of the last iteration is the one
        // reported.
        bytes = mallinfo2().uordblks + mallinfo2().hblkhd - before;
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * RowCount);
    state.counters["bytes_per_row"] = double(bytes) / RowCount;
}
BENCHMARK(BM_Cache)->Unit(benchmark::kMillisecond);

void BM_Read(benchmark::State& state) {
    TTestData data(Columns());
    Fill(data);
    std::vector<const TFieldDesc*> fields;
    // The plain pointers are gathered before the timing starts, so the loop does not go through
    // their owners.
    for (const auto& field : data.FieldDescs()) fields.push_back(field.get());
    for (auto _ : state) {
        uint64_t sum = 0;
        data.SetToBegin();
        for (data.GetNextRecord(); !data.GetEof(); data.GetNextRecord()) {
            const uint8_t* record = data.CurrentRecord();
            // Touches the first byte of each value. For NAME that is a byte of the stored pointer,
            // so the texts in the heap are not read.
            for (const TFieldDesc* field : fields)
                if (!field->IsNullIn(record)) sum += field->ValueLen(record) + Load<uint8_t>(field->Value(record));
        }
        // Without a use of the sum the compiler could drop the reading altogether.
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * RowCount);
}
BENCHMARK(BM_Read)->Unit(benchmark::kMillisecond);

void BM_Free(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        TTestData data(Columns());
        Fill(data);
        state.ResumeTiming();
        // Filling is left out of the time; the destructor that runs after Close is not.
        data.Close();
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * RowCount);
}
BENCHMARK(BM_Free)->Unit(benchmark::kMillisecond);

void BM_Sort(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        TTestData data(Columns());
        Fill(data);
        state.ResumeTiming();
        // The prices repeat in each block, so 1250 rows share every price and ID has to decide
        // among them.
        data.SetIndexFieldNames("PRICE DESC; ID");
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * RowCount);
}
BENCHMARK(BM_Sort)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
