#include <benchmark/benchmark.h>
#include "com/factory.h"
#include "objects/pixels/pixelBlock.h"

inline namespace tessarin {

namespace {

// A point is created for every block that is read: this should take less than 100 ns, on any number of threads.
void createPoint(benchmark::State& state) {
    for (auto _ : state) {
        ComPtr<IPnt> point;
        if (HxCreateInstance(CLSID_Pnt, point) != S_OK) return state.SkipWithError("no such class");
        benchmark::DoNotOptimize(point);
    }
}
BENCHMARK(createPoint)->ThreadRange(1, 8)->UseRealTime();

struct Plain final : ComObject<Plain, IUnknown> {};

// The time that creating an object takes without the factory.
void createDirectly(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(makeObject<Plain>());
}
BENCHMARK(createDirectly)->ThreadRange(1, 8)->UseRealTime();

}

}
