/*
 * Measures what surrounds the computation of a block: writing it to the output, reading it through
 * a mask, and the overhead of whole passes with several workers. The first two walk over a grid of
 * 512 by 512 blocks with a running number and time one call per block. The third drives operations
 * through Operate, as a host does, with a computation of fixed length, so that the rest of the
 * time is overhead. In each of them, Bind and m_rasterInfo have to be set before the operation is
 * used.
 */
#include <benchmark/benchmark.h>
#include <chrono>
#include <thread>
#include "functions/operations/TestOperation.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

// A square grid of cells of one unit, so that cell numbers and map coordinates have the same
// scale.
ComPtr<IRasterInfo> describe(int32_t side) {
    const auto info = create<IRasterInfo>(CLSID_RasterInfo);
    const auto extent = create<IEnvelope>(CLSID_Envelope);
    check(extent->PutCoords(0, 0, side, side));
    check(info->put_Extent(extent.get()));
    check(info->put_CellSize(makePnt(1, 1).get()));
    check(info->put_BandCount(1));
    check(info->put_PixelType(rstPixelS32));
    check(info->put_BlockWidth(512));
    check(info->put_BlockHeight(512));
    return info;
}

// A finished block goes to the output, whose size must not matter.
void WriteABlock(benchmark::State& state) {
    const TemporaryFolder folder;
    const auto operation = makeObject<SpreadOperation>();
    const auto arguments = create<IPropertySet>(CLSID_PropertySet);
    const int32_t side = int32_t(state.range(0));
    check(arguments->SetProperty(L"Output"_bstr, Variant(String((folder / "out.tif").wstring()))));
    check(operation->Bind(arguments.get()));
    operation->m_rasterInfo = describe(side);
    ComPtr<IDataset> output;
    ComPtr<IRaster> raster;
    // The output has to exist before GetValue can give its raster.
    check(operation->CreateDataset(L"Output", rstPixelS32, nullptr, &output));
    check(operation->GetValue(L"Output", &raster));
    int32_t number = 0;
    for (auto _ : state) {
        const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
        // The number runs along a row of blocks and starts again after the last one. With side
        // 2048 there are 4 across, so number 5 is column 512, row 512, and 64 iterations pass over
        // the 16 blocks four times. With side 16384 they reach just the first two of 32 rows.
        const int32_t across = side / 512, column = number % across * 512, row = number / across % across * 512;
        // The extra cell on each side makes 514. The number goes up after the position was taken
        // from it, and gives neighbouring blocks different values.
        check(block->Initialize(column - 1, row - 1, 514, 514, ++number, rstPixelS32));
        check(operation->SaveAs(block.get(), 0, raster.get(), nullptr));
    }
}
BENCHMARK(WriteABlock)->Arg(2048)->Arg(8192)->Arg(16384)->Unit(benchmark::kMillisecond)->Iterations(64);

// A block through a mask of rectangles, or of a raster.
void ReadThroughAMask(benchmark::State& state) {
    constexpr int32_t side = 4096, across = side / 512;
    const auto input = makeRaster({.columns = side, .rows = side, .value = [](int32_t, int32_t, int32_t) { return 1; }});
    const auto operation = makeObject<SpreadOperation>();
    const auto arguments = create<IPropertySet>(CLSID_PropertySet);
    std::vector<std::vector<Variant>> rows;
    for (int32_t i = 0; i < state.range(0); ++i) {
        const auto shape = create<IRectangleShape>(CLSID_Polygon);
        // There are 200 rectangles in a row, each 10 by 20 in a cell of 20 by 40, so a quarter of
        // the covered area is open. 20000 of them fill 100 rows, up to 3990 across and 3980
        // upwards, and so stay within the 4096 of the raster.
        const double left = i % 200 * 20, bottom = i / 200 * 40;
        check(shape->SetRectangle(makeEnvelope(left, bottom, left + 10, bottom + 20).get()));
        rows.push_back({Variant(shape)});
    }
    const Variant mask = rows.empty() ? Variant(input)
                                      : Variant(makeTable(memoryWorkspace().get(), L"areas", {{L"Shape", norvFieldGeometry}}, rows));
    check(arguments->SetProperty(L"SA.MASK"_bstr, mask));
    check(operation->Bind(arguments.get()));
    operation->m_rasterInfo = describe(side);
    int32_t number = 0;
    for (auto _ : state) {
        ComPtr<IPixelBlock> block;
        check(operation->Read(input.get(), number % across * 512, number / across % across * 512, 512, 512, true, &block));
        ++number;
    }
}
BENCHMARK(ReadThroughAMask)->ArgName("features")->Arg(0)->Arg(20000)->Unit(benchmark::kMicrosecond)->Iterations(64);

// Workers that compute for 10 ms per block. "working": the share of their time that they do so; the rest is overhead.
class ThinkingOperation final : public SpreadOperation {
protected:
    // Leaves the counts of changes alone, so no strips for neighbours come into the measurement.
    HRESULT Iterate(IPropertySet*, IBellmanBlock*, IArray*, int32_t*, IPropertySet*) override {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return S_OK;
    }
};

// Each worker has an operation of its own, while the name, the arguments and the output are common
// to them. Each block goes through Initialization and at once through Completion, which takes the
// path that the first pass returned.
void KeepWorkersBusy(benchmark::State& state) {
    const TemporaryFolder folder;
    const int32_t side = int32_t(state.range(0)), workers = int32_t(state.range(1)), across = side / 512, blocks = across * across;
    const auto arguments = create<IPropertySet>(CLSID_PropertySet);
    makeFile(folder / "in.tif", {.columns = side, .rows = side, .type = rstPixelU8, .value = [](int32_t, int32_t, int32_t) { return 1; }});
    check(arguments->SetProperty(L"Input"_bstr, Variant(String((folder / "in.tif").wstring()))));
    check(arguments->SetProperty(L"Output"_bstr, Variant(String((folder / "out.tif").wstring()))));
    std::vector<ComPtr<ThinkingOperation>> operations;
    for (int32_t i = 0; i < workers; ++i) {
        operations.push_back(makeObject<ThinkingOperation>());
        operations[i]->put_Name(L"run"_bstr);
        check(operations[i]->Bind(arguments.get()));
        operations[i]->m_rasterInfo = describe(side);
    }
    ComPtr<IDataset> input, output;
    check(operations[0]->OpenDataset(L"Input", &input));
    // One operation creates the output for the others, and the pointer keeps it open during the
    // measurement.
    check(operations[0]->CreateDataset(L"Output", rstPixelS32, nullptr, &output));
    double workSeconds = 0, totalSeconds = 0;
    const auto operate = [&](int32_t worker, const wchar_t* pass, std::initializer_list<std::pair<BSTR, Variant>> values) {
        const auto set = create<IPropertySet>(CLSID_PropertySet);
        Variant result, path;
        check(set->SetProperty(L"Pass"_bstr, Variant(pass)));
        for (const auto& [name, value] : values) check(set->SetProperty(name, value));
        check(operations[size_t(worker)]->Operate(set.get(), 0, result.Out()));
        query<IPropertySet>(result.Object())->GetProperty(L"URI"_bstr, path.Out());
        return path;
    };
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        check(runWorkers(blocks, workers, [&](int64_t block, int32_t worker) {
            const Variant path = operate(worker, L"Initialization", {{L"DCSessionDir"_bstr, Variant(String(folder.path().wstring()))},
                                                                     {L"Column"_bstr, Variant(int32_t(block) % across * 512)},
                                                                     {L"Row"_bstr, Variant(int32_t(block) / across * 512)},
                                                                     {L"Width"_bstr, Variant(512)},
                                                                     {L"Height"_bstr, Variant(512)}});
            operate(worker, L"Completion", {{L"URI"_bstr, path}});
            return S_OK;
        }));
        // One Iterate of 10 ms is counted per block. For 4096 cells a side that is 64 blocks or
        // 0.64 s; if 8 workers need 0.1 s, they had 0.8 s together, and "working" is 0.8.
        workSeconds += 0.01 * blocks;
        totalSeconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() * workers;
    }
    state.counters["working"] = workSeconds / totalSeconds;
}
// The work is done in other threads and mostly asleep, so the processor time of the main thread
// would say little; hence the real time.
BENCHMARK(KeepWorkersBusy)->Args({4096, 1})->Args({4096, 8})->Args({8192, 8})->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}

}
