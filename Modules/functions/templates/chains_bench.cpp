// Functions over functions, and a template that serves every row of a table. 0 functions: the input alone.
#include <benchmark/benchmark.h>
#include "Modules/testing/testing.h"
#include "functions/functions.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

constexpr int32_t side = 2048, tile = 512;

// Wraps the input in identity functions, each taking the previous dataset as its "Raster". A
// length of 0 returns the input itself, which gives the baseline for reading.
ComPtr<IUnknown> chainOver(const ComPtr<IRasterDataset>& input, int64_t length) {
    auto chain = query<IUnknown>(input);
    for (int64_t i = 0; i < length; ++i) {
        const auto next = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        check(next->Init(create<IRasterFunction>(CLSID_IdentityFunction).get(), makeArguments({{L"Raster", Variant(chain)}}).get()));
        chain = query<IUnknown>(next);
    }
    return chain;
}

void ReadChain(benchmark::State& state) {
    // The remainder stays below 250, so each value fits the 8-bit block that is read.
    const auto value = [](int32_t column, int32_t row, int32_t) { return (column + row) % 250; };
    const auto input = makeDataset({.columns = side, .rows = side, .wkid = 32633, .value = value});
    const auto raster = fullRaster(chainOver(input, state.range(0)).get());
    const auto block = makeBlock(1, tile, tile, rstPixelU8);
    int32_t number = 0;
    for (auto _ : state) {
        // Walks over the 4 by 4 tiles of the raster row by row and then starts again: number 5
        // reads at column 512, row 512, and number 16 is back at 0, 0.
        check(raster->Read(makePnt(number % 4 * tile, number / 4 % 4 * tile).get(), block.get()));
        ++number;
    }
}
BENCHMARK(ReadChain)->ArgName("functions")->Arg(0)->Arg(10)->Arg(100)->Unit(benchmark::kMicrosecond);

void BindChain(benchmark::State& state) {
    const auto input = makeDataset({.wkid = 32633});
    // The chain is a temporary, so its release is part of the measured time as well as its
    // construction.
    for (auto _ : state) benchmark::DoNotOptimize(chainOver(input, state.range(0)).get());
}
BENCHMARK(BindChain)->ArgName("functions")->Arg(10)->Arg(100)->Unit(benchmark::kMicrosecond);

void BindTemplateToRows(benchmark::State& state) {
    // The library may call this function several times to settle the number of iterations. The
    // counter outlives the calls, so each one creates its table under a new name in the workspace.
    static int32_t tables = 0;
    const auto input = makeDataset({.wkid = 32633});
    const auto table = makeTable(memoryWorkspace().get(), String().Format(L"items%d", ++tables),
                                 {{L"Low", norvFieldInteger}}, {{Variant(1)}, {Variant(2)}});
    // The rows hold 1 and 2 in "Low", so the output range is 1 to 101 for one row and 2 to 102 for
    // the other.
    const auto stretch = makeTemplate(CLSID_StretchFunction, makeArguments({{L"Raster", Variant(input)},
        {L"OutputMinimum", Variant(makeVariable(L"@Field.Low"))}, {L"OutputMaximum", Variant(makeVariable(L"@Field.Low + 100"))}}).get());
    const auto identity = makeTemplate(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(stretch)}}).get());
    ComPtr<IRow> rows[2];
    for (int32_t i = 0; i < 2; ++i) check(table->GetRow(i + 1, &rows[i]));
    size_t number = 0;
    for (auto _ : state) {
        ComPtr<IFunctionRasterDataset> dataset;
        // Alternates between the rows, so that two successive bindings differ in their field
        // values.
        check(CreateFunctionDataset(identity.get(), rows[number++ % 2].get(), nullptr, &dataset));
    }
}
BENCHMARK(BindTemplateToRows)->Unit(benchmark::kMicrosecond);

}

}
