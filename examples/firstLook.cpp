// A first look at a raster: what it is, its statistics, a copy in another spatial reference, and a picture.
//     firstLook [path [folder]]     without a path: a small sample scene; what is saved goes to the folder, else to the current one
#include <cmath>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <unistd.h>
#include "pixelops/statistics.h"
#include "program.h"
#include "yorb/yorb.h"

namespace {

namespace fs = std::filesystem;

// Ctrl-C ends the running step; its progress is drawn on one line.
volatile std::sig_atomic_t interrupted = 0;

class Tracker final : public ComObject<Tracker, ITrackCancel, IStepProgressor> {
public:
    HRESULT Continue(VARIANT_BOOL* goOn) override { *goOn = interrupted ? VARIANT_FALSE : VARIANT_TRUE; return S_OK; }
    HRESULT get_Progressor(IUnknown** progressor) override {
        return ComPtr<IUnknown>(static_cast<IStepProgressor*>(this)).copyTo(progressor);
    }
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }

    HRESULT put_Message(BSTR) override { return S_OK; }
    HRESULT put_MinRange(int32_t value) override { low = value; return S_OK; }
    HRESULT put_MaxRange(int32_t value) override { high = value; return S_OK; }
    HRESULT put_StepValue(int32_t) override { return S_OK; }
    HRESULT put_Position(int32_t value) override {
        const int32_t percent = high > low ? int32_t(100.0 * (value - low) / (high - low)) : 0;
        if (isatty(STDERR_FILENO) && percent != shown && value > low) std::fprintf(stderr, "\r%3d %%", shown = percent);
        return S_OK;
    }
    HRESULT Show() override { return S_OK; }
    HRESULT Hide() override {
        if (std::exchange(shown, -1) >= 0) std::fputs("\r     \r", stderr);
        return S_OK;
    }

private:
    int32_t low = 0, high = 100, shown = -1;
};

ComPtr<IWorkspace> openFolder(const fs::path& folder) {
    ComPtr<IWorkspace> workspace;
    check(RasterUtil::OpenRasterWorkspace(String(folder.c_str()), &workspace));
    return workspace;
}

ComPtr<IPixelBlock> createBlock(IRaster* raster, int32_t columns, int32_t rows) {
    const auto size = create<IPnt>(CLSID_Pnt);
    size->PutCoords(columns, rows);
    ComPtr<IPixelBlock> block;
    check(raster->CreatePixelBlock(size.get(), &block));
    return block;
}

// Hills with their heights in metres, in UTM zone 33 north.
fs::path makeSampleScene(const fs::path& folder) {
    constexpr int32_t columns = 600, rows = 400;
    ComPtr<ISpatialReference> reference;
    check(create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)->CreateSpatialReference(32633, &reference));
    const auto origin = makePoint(500000, 5200000);
    ComPtr<IRasterDataset> dataset;
    check(query<IFileRasterWorkspace>(openFolder(folder))
              ->CreateRasterDataset(L"sample.tif"_bstr, L"TIFF"_bstr, origin.get(), columns, rows, 30, 30, 1, rstPixelS16, reference.get(),
                                    VARIANT_TRUE, &dataset));
    ComPtr<IRaster> raster;
    check(query<IRasterDataset2>(dataset)->CreateFullRaster(&raster));
    const auto block = createBlock(raster.get(), columns, rows);
    const PixelPlane heights = planeOf(block.get(), 0);
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column)
            heights.as<int16_t>()[row * columns + column] = int16_t(900 + 500 * std::sin(column / 47.0) * std::cos(row / 39.0)
                                                                    + 120 * std::sin((column + 2 * row) / 13.0));
    check(query<IRasterEdit>(raster)->Write(create<IPnt>(CLSID_Pnt).get(), block.get()));
    check(query<IRasterEdit>(raster)->Refresh());
    return folder / "sample.tif";
}

void describe(IRaster* raster) {
    const auto properties = query<IRasterProps>(raster);
    int32_t columns = 0, rows = 0, bands = 0;
    rstPixelType type = rstPixelUnknown;
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    check(properties->get_Width(&columns));
    check(properties->get_Height(&rows));
    check(properties->get_PixelType(&type));
    check(properties->get_Extent(&extent));
    properties->get_SpatialReference(&reference);
    const auto collection = query<IRasterBandCollection>(raster);
    check(collection->get_Count(&bands));
    double left, bottom, right, top;
    check(extent->QueryCoords(&left, &bottom, &right, &top));
    BString name;
    if (reference) reference->get_Name(&name);
    constexpr const char* types[] = {"1-bit",         "2-bit",           "4-bit",         "8-bit unsigned",
                                     "8-bit signed",  "16-bit unsigned", "16-bit signed", "32-bit unsigned",
                                     "32-bit signed", "32-bit float",    "64-bit float"};
    std::printf("size       %d x %d, %d band%s, %s\n", columns, rows, bands, bands == 1 ? "" : "s",
                type >= 0 && size_t(type) < std::size(types) ? types[type] : "other pixels");
    std::printf("extent     %.10g %.10g  %.10g %.10g\nreference  %s\n", left, bottom, right, top,
                name.IsEmpty() ? "unknown" : String(name).ToUtf8().c_str());

    for (int32_t i = 0; i < bands; ++i) {
        ComPtr<IRasterBand> band;
        check(collection->Item(i, &band));
        const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
        const HRESULT result = ComputeStatistics(band.get(), statistics.get());
        if (FAILED(result) && !interrupted) {  // no pixel is valid, for one
            std::printf("band %-5d %s\n", i + 1, CallFailed(result).what());
            continue;
        }
        check(result);
        double minimum, maximum, mean, deviation;
        statistics->get_Minimum(&minimum);
        statistics->get_Maximum(&maximum);
        statistics->get_Mean(&mean);
        statistics->get_StandardDeviation(&deviation);
        std::printf("band %-5d %g to %g, mean %.6g, deviation %.6g\n", i + 1, minimum, maximum, mean, deviation);
    }
}

void save(IRaster* raster, const fs::path& folder, const std::string& name, const wchar_t* format) {
    ComPtr<IDataset> dataset;
    check(query<ISaveAs>(raster)->SaveAs(BString(String(name.c_str())), openFolder(folder).get(), BString(format), &dataset));
    std::printf("saved      %s\n", (folder / name).c_str());
}

// At most 1000 pixels wide, each band from its smallest to its largest value. Missing pixels are black.
void savePicture(IRaster* raster, const fs::path& folder, const std::string& name) {
    const auto properties = query<IRasterProps>(raster);
    const auto bands = query<IRasterBandCollection>(raster);
    int32_t columns = 0, rows = 0, count = 0;
    check(properties->get_Width(&columns));
    check(properties->get_Height(&rows));
    check(bands->get_Count(&count));
    while (count == 2 || count > 3) check(bands->Remove(--count));  // a picture has one or three
    const double shrink = std::max(1.0, std::max(columns, rows) / 1000.0);
    check(properties->put_Width(std::max(1, int32_t(columns / shrink))));
    check(properties->put_Height(std::max(1, int32_t(rows / shrink))));

    ComPtr<IWorkspace> memory;
    ComPtr<IDataset> small;  // its own range counts: with that of all pixels radar scenes are nearly black
    check(RasterUtil::OpenRasterWorkspace(L"in_memory", &memory));
    check(query<ISaveAs>(raster)->SaveAs(L"picture"_bstr, memory.get(), L"MEM"_bstr, &small));
    ComPtr<IRasterFunctionArguments> arguments;
    check(CreateFunctionArguments({{L"Raster", Variant(small)}, {L"OutputMinimum", Variant(1)}}, &arguments));
    const auto stretch = create<IRasterFunction>(CLSID_StretchFunction);
    const auto stretched = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(stretch->put_PixelType(rstPixelU8));
    check(stretched->Init(stretch.get(), arguments.get()));
    ComPtr<IRaster> picture;
    check(query<IRasterDataset2>(stretched)->CreateFullRaster(&picture));
    check(query<IRasterProps>(picture)->put_NoDataValue(Variant(0)));
    save(picture.get(), folder, name, L"PNG");
}

void run(const fs::path& given, const fs::path& folder) {
    const ComPtr<Tracker> tracker = makeObject<Tracker>();
    const ScopedOperation operation(tracker.get());
    const fs::path path = given.empty() ? makeSampleScene(folder) : (fs::absolute(given) / "").parent_path();  // shells end folders in "/"

    ComPtr<IRasterDataset> dataset;
    check(RasterUtil::OpenRasterDataset(String(path.c_str()), &dataset));
    ComPtr<IRaster> raster;
    check(query<IRasterDataset2>(dataset)->CreateFullRaster(&raster));
    std::printf("raster     %s\n", path.c_str());
    describe(raster.get());

    ComPtr<ISpatialReference> reference, webMercator;
    query<IRasterProps>(raster)->get_SpatialReference(&reference);
    if (reference && !query<IUnknownSpatialReference>(reference)) {
        check(create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)->CreateSpatialReference(3857, &webMercator));
        check(query<IRasterProps>(raster)->put_SpatialReference(webMercator.get()));
    }
    const std::string name = path.stem().string();
    save(raster.get(), folder, name + (webMercator ? ".mercator.tif" : ".copy.tif"), L"COG");
    savePicture(raster.get(), folder, name + ".png");
}

}

int main(int count, char** arguments) {
    if (count > 1 && arguments[1] == std::string("--help")) return std::puts("firstLook [path [folder]]"), 0;
    std::signal(SIGINT, [](int) { interrupted = 1; });
    try {
        const fs::path folder = count > 2 ? arguments[2] : ".";
        fs::create_directories(folder);
        run(count > 1 ? arguments[1] : "", fs::canonical(folder));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "firstLook: %s\n", interrupted ? "cancelled" : error.what());
        return 1;
    }
}
