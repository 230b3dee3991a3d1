// A first look at a raster: prints its properties and statistics, and saves a copy in Web Mercator and a preview image. Ctrl-C cancels.
//     firstLook [path]     without a path: a small sample scene
#include <csignal>
#include <unistd.h>
#include "paths/SmallUtilities.h"
#include "sample.h"

// Long calls check this object for cancellation.
const ComPtr<TrackCancel> tracker = makeObject<TrackCancel>();

class Progress final : public ComObject<Progress, IStepProgressor> {  // receives the progress of long calls
public:
    HRESULT put_Message(BSTR) override { return S_OK; }
    HRESULT put_MinRange(int32_t value) override { low = value; return S_OK; }
    HRESULT put_MaxRange(int32_t value) override { high = value; return S_OK; }
    HRESULT put_StepValue(int32_t) override { return S_OK; }
    HRESULT put_Position(int32_t value) override {
        if (high > low) std::fprintf(stderr, "\r%3.0f %%", 100.0 * (value - low) / (high - low));
        return S_OK;
    }
    HRESULT Show() override { return S_OK; }
    HRESULT Hide() override { std::fputs("\r     \r", stderr); return S_OK; }

private:
    int32_t low = 0, high = 100;
};

void describe(const ComPtr<IRaster>& raster) {
    const auto [columns, rows] = sizeOf(raster);
    const int32_t count = bandCountOf(raster);
    const WKSEnvelope box = boxOf(raster);
    rstPixelType type = rstPixelUnknown;
    check(need<IRasterProps>(raster)->get_PixelType(&type));
    std::printf("size       %d x %d, %d band%s, %s\n", columns, rows, count, count == 1 ? "" : "s",
                String(RasterUtil::ConvertPixelType(type)).ToUtf8().c_str());
    std::printf("extent     %.10g to %.10g, %.10g to %.10g\n", box.xmin, box.xmax, box.ymin, box.ymax);
    for (int32_t i = 0; i < count; ++i) {
        try {
            const auto [minimum, maximum, mean, deviation] = statisticsOf(raster, i);
            std::printf("band %-5d %g to %g, mean %.6g, standard deviation %.6g\n", i + 1, minimum, maximum, mean, deviation);
        } catch (const CallFailed& failure) {  // no valid pixel, for example: continue with the other bands
            if (isCancelled(tracker.get())) throw;
            std::printf("band %-5d %s\n", i + 1, failure.what());
        }
    }
}

// A few very bright clouds would leave the rest nearly black: the maximum is limited to three standard deviations above the mean.
void limitRange(const ComPtr<IDataset>& dataset, int32_t index) {
    ComPtr<IRasterBand> band;
    double maximum = 0, mean = 0, deviation = 0;
    const auto range = create<IRasterStatistics>(CLSID_RasterStatistics);
    check(range->put_IgnoredValues(Variant(0)));  // the value of the sea, or of pixels beyond the edge of a scene
    check(need<IRasterBandCollection>(dataset)->Item(index, &band));
    if (FAILED(ComputeStatistics(band.get(), range.get()))) return;  // no pixel has another value
    check(range->get_Maximum(&maximum));
    check(range->get_Mean(&mean));
    check(range->get_StandardDeviation(&deviation));
    check(range->put_Maximum(std::min(maximum, mean + 3 * deviation)));
    if (deviation == 0) check(range->put_Minimum(0));  // a mask: all other pixels have the same value
    check(need<IRasterBandEdit>(band)->AlterStatistics(range.get()));
}

// An image of at most 1000 x 1000 pixels. Colour tables of up to 8 bits are kept, other bands stretched. Missing pixels are transparent.
void savePicture(const ComPtr<IRaster>& raster, const fs::path& path) {
    const auto [columns, rows] = sizeOf(raster);
    const double shrink = std::max(1.0, std::max(columns, rows) / 1000.0);
    int32_t count = bandCountOf(raster);
    while (count == 2 || count > 3) check(need<IRasterBandCollection>(raster)->Remove(--count));  // the image has one band or three
    setSize(raster, std::max(1, int32_t(columns / shrink)), std::max(1, int32_t(rows / shrink)));

    rstPixelType type = rstPixelUnknown;
    ComPtr<IRasterColormap> colors;
    check(need<IRasterProps>(raster)->get_PixelType(&type));
    check(need<IRaster2>(raster)->get_Colormap(&colors));
    if (colors && type <= rstPixelU8) return void(save(raster, path, L"PNG"));  // a PNG has no colour table for larger pixel types

    ComPtr<IDataset> preview;  // stretched by its own statistics: with the original ones, radar scenes would be nearly black
    check(need<ISaveAs>(raster)->SaveAs(L"picture"_bstr, openMemory().get(), L"MEM"_bstr, &preview));
    for (int32_t i = 0; i < count; ++i) limitRange(preview, i);
    const auto picture = fullRaster(computed(CLSID_StretchFunction, {{L"Raster", Variant(preview)}, {L"OutputMinimum", Variant(1)}}));
    check(need<IRasterProps>(picture)->put_PixelType(rstPixelU8));
    check(need<IRasterProps>(picture)->put_NoDataValue(Variant(0)));
    save(picture, path, L"PNG");
}

int main(int count, char** arguments) {
    if (count > 1 && arguments[1] == std::string("--help")) { std::puts("firstLook [path]"); return 0; }
    try {
        const ResultFolder results("firstLook");
        fs::path path = count > 1 ? arguments[1] : "";
        if (path.empty())
            makeScene(path = results.path / "sample.tif", {.columns = 600, .rows = 400, .type = rstPixelS16, .cellSize = 30},
                      [](int32_t column, int32_t row, int32_t) {  // hills, in metres
                          return 900 + 500 * std::sin(column / 47.0) * std::cos(row / 39.0) + 120 * std::sin((column + 2 * row) / 13.0);
                      });
        if (!path.has_filename()) path = path.parent_path();  // shells end the names of folders in "/"
        const std::string basePath = results.path / path.stem();

        std::signal(SIGINT, [](int) { tracker->Cancel(); });
        if (isatty(STDERR_FILENO)) check(tracker->put_Progressor(makeObject<Progress>().get()));
        const ScopedOperation operation(tracker.get());  // from now on, all calls of this thread use the tracker
        auto dataset = openRaster(path);
        std::printf("raster     %s\n", path.c_str());
        describe(fullRaster(dataset));

        if (isOnMap(dataset)) {
            BString name;
            check(referenceOf(dataset)->get_Name(&name));
            std::printf("reference  %s\n", String(name).ToUtf8().c_str());
            dataset = save(projected(dataset, referenceOf(3857)), basePath + ".mercator.tif", L"COG", norvCompressionDeflate);
            std::printf("saved      %s.mercator.tif\n", basePath.c_str());
        }
        savePicture(fullRaster(dataset), basePath + ".png");
        std::printf("saved      %s.png\n", basePath.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "firstLook: %s\n", isCancelled(tracker.get()) ? "cancelled" : error.what());
        return 1;
    }
}
