// A megabyte of records as text: into values and back. Python's json beside it:
//   python3 -m timeit -s "import json; t = json.dumps([{'id': i, 'name': 'Name %d' % i,
//     'price': i * 0.25, 'open': True, 'tags': ['a', 'b']} for i in range(14000)])" "json.loads(t)"
#include <benchmark/benchmark.h>

#include "base/Text.h"
#include "web/JsonReader.h"
#include "web/JsonWriter.h"

using namespace lumaris;

namespace {

const std::string& Sample() {
    static const std::string sample = [] {
        std::string text = "[";
        for (int i = 0; text.size() < 1000000; ++i) {
            text += Format(R"(%s{"id": %d, "name": "Name %d", "price": %g, "open": true, "tags": ["a", "b"]})",
                           i ? ", " : "", i, i, i * 0.25);
        }
        return text + "]";
    }();
    return sample;
}

void ReadText(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(TJSONDeserializer::FromText(Sample()));
    state.SetBytesProcessed(int64_t(state.iterations() * Sample().size()));
}
BENCHMARK(ReadText);

void WriteText(benchmark::State& state) {
    auto value = TJSONDeserializer::FromText(Sample());
    for (auto _ : state) benchmark::DoNotOptimize(ToJSONText(*value));
    state.SetBytesProcessed(int64_t(state.iterations() * Sample().size()));
}
BENCHMARK(WriteText);

}  // namespace
