// The conversions that run once for each value of a row.
#include <benchmark/benchmark.h>

#include <vector>

#include "oravalues/Number.h"

using namespace lumaris;

namespace {

// The pattern must take exactly one int. Multiples of 7919 up to 7919000 vary the digits; the
// longest pattern gives 24 + 7 = 31 characters, well within the buffer.
std::vector<TOCINumberValue> Numbers(const char* pattern) {
    std::vector<TOCINumberValue> numbers;
    for (int i = 1; i <= 1000; ++i) {
        char text[64];
        snprintf(text, sizeof text, pattern, i * 7919);
        numbers.push_back(TOCINumber::FromText(text));
    }
    return numbers;
}

void ToInt(benchmark::State& state) {
    // Made before the timed loop, so that parsing the texts doesn't count.
    auto numbers = Numbers("%d");
    for (auto _ : state)
        for (auto& number : numbers) {
            int64_t value;
            TOCINumber::ToInt(number, value);
            benchmark::DoNotOptimize(value);
        }
    // The 1000 is the count that Numbers makes; change both together.
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(ToInt);

void ToReal(benchmark::State& state) {
    // The argument of the benchmark is an index into this list, so DenseRange below has to end at
    // its last entry.
    static constexpr const char* patterns[] = {"%d.25", "0.123456789%d", "1234567890123.1234567890%d"};
    auto numbers = Numbers(patterns[state.range(0)]);
    for (auto _ : state)
        for (auto& number : numbers) benchmark::DoNotOptimize(TOCINumber::ToReal(number));
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(ToReal)->DenseRange(0, 2);

void FromReal(benchmark::State& state) {
    // Hundredths give short decimals such as 79.19, thirds mostly fill all digits of a double.
    double scale = state.range(0) ? 1 / 3.0 : 0.01;
    for (auto _ : state)
        for (int i = 1; i <= 1000; ++i) benchmark::DoNotOptimize(TOCINumber::FromReal(i * 7919 * scale));
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(FromReal)->DenseRange(0, 1);

void FromInt(benchmark::State& state) {
    for (auto _ : state)
        for (int i = 1; i <= 1000; ++i) benchmark::DoNotOptimize(TOCINumber::FromInt(i * 7919));
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(FromInt);

}  // namespace
