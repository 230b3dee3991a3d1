#include <benchmark/benchmark.h>
#include "com/factory.h"
#include "objects/pixels/pixelBlock.h"

inline namespace tessarin {

namespace {

// A point is made for every block that is read: below 100 ns, on as many threads as there are.
void createPoint(benchmark::State& state) {
    for (auto _ : state) {
        ComPtr<IPnt> point;
        if (HxCreateInstance(CLSID_Pnt, point) != S_OK) return state.SkipWithError("no such class");
        benchmark::DoNotOptimize(point);
    }
}
BENCHMARK(createPoint)->ThreadRange(1, 8)->UseRealTime();

struct Plain final : ComObject<Plain, IUnknown> {};

// What the language itself takes for the same.
void createDirectly(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(makeObject<Plain>());
}
BENCHMARK(createDirectly)->ThreadRange(1, 8)->UseRealTime();

}

}
