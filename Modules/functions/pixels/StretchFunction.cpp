/*
 * Stretches each band linearly from the range of its values to one output range. define reads the
 * arguments and finds the lines, one per band, for the slice selected at that time; Read fetches
 * input pixels, looks up the lines of the slice selected by then, and applies them band by band.
 * Lines are kept by slice in sliceLines, so a slice is measured once, on the whole input and not
 * on the block being read. define has to run before Read, as it fills this store and sets the cube
 * from which further slices are measured.
 */
#include <map>
#include "Modules/functions/pixels/PixelFunction.h"
#include "pixelops/PixelLoop.h"
#include "util/ObjectDigests.h"

inline namespace tessarin {

namespace {

constexpr int32_t minimumMaximum = 5;  // the one stretch type

// Statistics may be older than the pixels: values beyond them are clamped to the output range.
struct Line { double inputMinimum = 0, scale = 0, outputMinimum = 0, low = 0, high = 0; };

template <class Pixel, class Number> PIXEL_LOOP void stretch(const Pixel* pixels, Number* numbers, size_t count, const Line& line) {
    // Converted once, so that the loop calculates in Number alone, without a conversion per pixel.
    const Number inputMinimum = Number(line.inputMinimum), scale = Number(line.scale), outputMinimum = Number(line.outputMinimum);
    const Number low = Number(line.low), high = Number(line.high);
    for (size_t i = 0; i < count; ++i) {
        const Number number = (Number(pixels[i]) - inputMinimum) * scale + outputMinimum;
        // NaN fails both comparisons and is passed on as it is.
        numbers[i] = number < low ? low : number > high ? high : number;
    }
}

ComPtr<IMultidimensionalDefinition> selectionOf(IUnknown* raster) {
    ComPtr<IMultidimensionalDefinition> selection;
    if (const auto cube = query<IMultidimensionalRaster>(raster)) cube->get_MultidimensionalDefinition(&selection);
    return selection;
}

struct Range { double minimum = 0, maximum = 0; };  // 0 and 0: no pixel is valid

// Writes the range of each listed band to the entry of ranges with that band's index, so ranges
// must already have an entry for each band of the raster. Other entries are left alone.
HRESULT measure(IRaster* raster, const std::vector<double>& bands, std::vector<Range>& ranges) {
    ComPtr<IRaster> bandRaster;
    ComPtr<IArray> results;
    ComPtr<IRasterBandsStatsCalculator> calculator;
    rstPixelType type = rstPixelUnknown;
    std::vector<ComPtr<IStatsHistogram>> histograms(bands.size());
    RETURN_IF_FAILED(query<IRasterProps>(raster)->get_PixelType(&type));
    RETURN_IF_FAILED(chooseBands(raster, bands, bandRaster));
    RETURN_IF_FAILED(query<IRasterProps>(bandRaster)->put_PixelType(ConvertComplexPixelType(type)));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, results));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
    // One histogram per band, in the order of bands: the loop after Compute relies on this to
    // match results to bands.
    for (ComPtr<IStatsHistogram>& result : histograms) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsHistogram, result));
        RETURN_IF_FAILED(results->Add(result.get()));
    }
    RETURN_IF_FAILED(calculator->Compute(bandRaster.get(), results.get()));
    for (size_t i = 0; i < bands.size(); ++i) {
        VARIANT_BOOL has = VARIANT_FALSE;
        Range& range = ranges[size_t(bands[i])];
        // A band without statistics keeps the range 0 to 0 and doesn't make the whole measurement
        // fail.
        if (histograms[i]->get_HasStatistics(&has) != S_OK || !has) continue;
        RETURN_IF_FAILED(histograms[i]->get_Minimum(&range.minimum));
        RETURN_IF_FAILED(histograms[i]->get_Maximum(&range.maximum));
    }
    return S_OK;
}

// From the statistics in the raster's description, otherwise from all its pixels: an estimate may miss the few highest ones. For bands with
// slices, it is unknown to which slice the statistics belong.
HRESULT findRanges(IRaster* raster, IRasterInfo* info, std::vector<Range>& ranges) {
    const auto bands = query<IRasterBandCollection>(raster);
    const bool isDescribed = info && !selectionOf(raster);
    // The pointer is just a key for grouping and isn't dereferenced. If band 1 of three is
    // described and bands 0 and 2 share a dataset, measure is called once, with 0 and 2.
    std::map<IRasterDataset*, std::vector<double>> bandsByDataset;  // datasets unpack or compute their bands together
    int32_t count = 0;
    RETURN_IF_FAILED(bands->get_Count(&count));
    ranges.resize(size_t(count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterStatistics> statistics;
        ComPtr<IRasterBand> band;
        ComPtr<IRasterDataset> dataset;
        // Missing statistics lead to measuring the band, whereas statistics that are there but
        // can't be read are an error.
        if (isDescribed && SUCCEEDED(info->get_Statistics(i, &statistics)) && statistics) {
            RETURN_IF_FAILED(statistics->get_Minimum(&ranges[size_t(i)].minimum));
            RETURN_IF_FAILED(statistics->get_Maximum(&ranges[size_t(i)].maximum));
            continue;
        }
        RETURN_IF_FAILED(bands->Item(i, &band));
        band->get_RasterDataset(&dataset);
        bandsByDataset[dataset.get()].push_back(i);
    }
    for (const auto& [dataset, datasetBands] : bandsByDataset) RETURN_IF_FAILED(measure(raster, datasetBands, ranges));
    return S_OK;
}

class StretchFunction final : public StoredByClass<StretchFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_StretchFunction;
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;

protected:
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    using Lines = std::vector<Line>;  // one per band
    // On success, lines points into sliceLines. A std::map leaves its entries in place when others
    // are added, so the pointer holds until define clears the map.
    HRESULT findLines(IRaster* source, IRasterInfo* info, IMultidimensionalDefinition* slice, const Lines*& lines);

    double outputMinimum = 0, outputMaximum = 255;
    ComPtr<IRaster> cube;  // the whole input when it has slices, whatever part of it is read
    std::map<String, Lines> sliceLines;  // by the slice's digest; empty: nothing is selected
};

HRESULT StretchFunction::define(RasterFunctionArguments& values, IRasterInfo* info) {
    if (values.choice(L"StretchType", minimumMaximum) != minimumMaximum) return invalid(L"StretchType");
    if (FAILED(values.number(L"OutputMinimum", &outputMinimum, 0)) || !std::isfinite(outputMinimum)) return invalid(L"OutputMinimum");
    if (FAILED(values.number(L"OutputMaximum", &outputMaximum, 255)) || !std::isfinite(outputMaximum)) return invalid(L"OutputMaximum");

    ComPtr<IUnknown> input;
    const Lines* lines = nullptr;
    VARIANT_BOOL hasSlices = VARIANT_FALSE;
    // Kept lines depend on the input and on the output range, and both may have changed since the
    // last call.
    sliceLines.clear();
    cube.reset();
    RETURN_IF_FAILED(m_helper->get_InputRaster(&input));
    if (const auto data = query<IMultidimensionalRaster2>(input)) data->get_IsMultidimensional(&hasSlices);
    // Findings for other slices set a selection on their source. Doing so on a clone leaves the
    // input's own selection as it is.
    if (hasSlices) RETURN_IF_FAILED(CloneAs(input.get(), &cube));
    // For an input without slices, this is the one chance to find the lines: cube stays null, and
    // Read relies on the entry stored here. It is also the one call that passes the description
    // with its statistics.
    RETURN_IF_FAILED(findLines(query<IRaster>(input).get(), info, selectionOf(input.get()).get(), lines));
    return makeNumeric(info);
}

HRESULT StretchFunction::findLines(IRaster* source, IRasterInfo* info, IMultidimensionalDefinition* slice, const Lines*& lines) {
    BString digest;
    if (slice) RETURN_IF_FAILED(RasterUtil::GetDigest(slice, &digest));
    // Without a slice the digest is empty, which is a key like the others. The lookup comes before
    // the check of source, since Read passes null for inputs without slices.
    if (const auto found = sliceLines.find(String(digest)); found != sliceLines.end()) { lines = &found->second; return S_OK; }
    if (!source) return E_PENDING;
    if (slice) RETURN_IF_FAILED(query<IMultidimensionalRaster>(source)->putref_MultidimensionalDefinition(slice));
    Lines newLines;
    std::vector<Range> ranges;
    RETURN_IF_FAILED(findRanges(source, info, ranges));
    for (const auto& [minimum, maximum] : ranges) {
        // If all values are equal, or none is valid, the scale is 0: this avoids a division by
        // zero and turns finite values into outputMinimum.
        const double scale = maximum > minimum ? (outputMaximum - outputMinimum) / (maximum - minimum) : 0;
        newLines.push_back({minimum, scale, outputMinimum, std::min(outputMinimum, outputMaximum), std::max(outputMinimum, outputMaximum)});
    }
    // Stored after everything has succeeded, so a failed measurement is tried again at the next
    // read.
    lines = &(sliceLines[String(digest)] = std::move(newLines)); return S_OK;
}

HRESULT StretchFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    ComPtr<IPixelBlock> pixels;
    ComPtr<IUnknown> input;
    const Lines* lines = nullptr;
    RETURN_IF_FAILED(readInput(topLeft, grid, block, &pixels));
    RETURN_IF_FAILED(m_helper->get_InputRaster(&input));
    RETURN_IF_FAILED(findLines(cube.get(), nullptr, selectionOf(input.get()).get(), lines));
    for (size_t band = 0; band < lines->size(); ++band) {
        const PixelPlane from = planeOf(pixels.get(), int32_t(band)), to = planeOf(block, int32_t(band));
        if (!from || !to || from.values != to.values) return E_INVALIDARG;
        // Remains the result if no element type is visited for the input plane.
        HRESULT result = E_NOTIMPL;
        visitElementType(from.type, [&](auto zero) {
            using Pixel = decltype(zero);
            const auto compute = [&](size_t first, size_t count, auto* numbers) {
                stretch(from.as<Pixel>() + first, numbers, count, (*lines)[band]);
            };
            // Float represents whole numbers exactly up to 16,777,216, which is ample for short
            // integers. Other types are computed in double to keep their digits.
            const bool isShort = isShortInteger(from.type) && isShortInteger(to.type);
            result = isShort ? computePixels<float>(to, compute) : computePixels<double>(to, compute);
        });
        RETURN_IF_FAILED(result);
        // Invalid pixels are stretched like the rest; it is the copied mask that marks them in the
        // output.
        copyMask(from, to);
    }
    return S_OK;
}

const RegisterClass<StretchFunction> registration{CLSID_StretchFunction, L"StretchFunction"};

}

}
