// Blocks of three bands computed by each function. The identity function only reads them: what the others take longer is their own work.
#include <benchmark/benchmark.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Four tiles cover the grid without overlap because size is twice tile. The offsets in compute
// rely on this, so change both together.
constexpr int32_t size = 1024, tile = 512;

Variant numbers(std::initializer_list<double> values) {
    const auto list = create<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) list->Add(value);
    return Variant(list);
}

// The slanted edge runs from corner to corner of the square, so one of the four tiles lies inside,
// one outside, and two are cut by it.
Variant triangle() {
    const auto shape = create<IPointCollection>(CLSID_Polygon);
    for (const auto& [x, y] : {std::pair{0, 0}, {size, 0}, {0, size}}) shape->AddPoint(makePoint(x, y).get());
    return Variant(shape);
}

// Input, binding and block are made before the timed loop, so only the four calls to Read and
// their arguments are measured.
void compute(benchmark::State& state, const GUID& functionClass, std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    const rstPixelType type = rstPixelType(state.range(0));
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IRasterInfo> info;
    int32_t bands = 0;
    check(CreateFunctionArguments(values, &arguments));
    // Values stay between 0 and 119, which fits U8 as well as S16 and F32, so each type gets the
    // same numbers.
    const auto value = [](int32_t column, int32_t row, int32_t band) { return (column * 7 + row * 13 + band) % 120; };
    arguments->PutValue(L"Raster"_bstr, Variant(makeDataset({.columns = size, .rows = size, .bands = 3, .type = type, .value = value})));
    const auto function = create<IRasterFunction>(functionClass);
    check(function->Bind(arguments.get()));
    check(function->get_RasterInfo(&info));
    info->get_BandCount(&bands);
    const auto grid = makeRaster({.columns = size, .rows = size});
    // The band count comes from the bound function, not from the three input bands, since an
    // output can have fewer.
    const auto block = makeBlock(bands, tile, tile, type);
    for (auto _ : state)
        for (const auto& [left, top] : {std::pair{0, 0}, {tile, 0}, {0, tile}, {tile, tile}})
            check(function->Read(makePnt(left, top).get(), grid.get(), block.get()));
    // Items are cells of the grid, 1024 * 1024 for each iteration, whatever the number of bands.
    state.SetItemsProcessed(state.iterations() * size * size);
}

void identity(benchmark::State& state) { compute(state, CLSID_IdentityFunction, {}); }
void mask(benchmark::State& state) { compute(state, CLSID_MaskFunction, {{L"NoDataRange", numbers({3, 5})}}); }
void stretch(benchmark::State& state) { compute(state, CLSID_StretchFunction, {}); }
void grayscale(benchmark::State& state) { compute(state, CLSID_GrayscaleFunction, {}); }
void clip(benchmark::State& state) {
    compute(state, CLSID_ClipFunction, {{L"Extent", Variant(makeEnvelope(0, 0, size, size))}, {L"ClippingGeometry", triangle()}});
}

// The argument is the pixel type itself, which compute reads back with state.range(0).
#define EACH_TYPE ->ArgName("type")->Arg(rstPixelU8)->Arg(rstPixelS16)->Arg(rstPixelF32)->Unit(benchmark::kMillisecond)
BENCHMARK(identity) EACH_TYPE;
BENCHMARK(mask) EACH_TYPE;
BENCHMARK(stretch) EACH_TYPE;
BENCHMARK(grayscale) EACH_TYPE;
BENCHMARK(clip) EACH_TYPE;

}

}
