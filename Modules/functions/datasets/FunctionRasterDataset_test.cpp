/*
 * Tests function raster datasets through their COM interfaces: pixels on various grids, masks,
 * refreshes, statistics, files and names, base folders, errors and threads. The helpers at the top
 * build datasets from a function and named arguments, put rasters on other grids, and save or open
 * files; a failed call in them throws and ends the test. Small function classes record calls, wait
 * for one another, smooth or throw, and so make visible how the dataset treats its function. Many
 * results are compared as text: spaces separate columns, slashes rows and bars bands, and a dot is
 * a pixel without a value.
 */
#include <atomic>
#include <cmath>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>
#include <gmock/gmock.h>
#include "Modules/functions/sources/ConcurrentFunction.h"
#include "Modules/testing/TestFunction.h"
#include "Modules/testing/testing.h"
#include "functions/Values.h"
#include "functions/tree/Simplify.h"
#include "pixelops/pixelops.h"
#include "util/util.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Creates the dataset in one step from function, arguments and optional properties. A failure to
// create it throws, so callers need no check of their own.
ComPtr<IFunctionRasterDataset> compute(const GUID& function, NamedValues values, IPropertySet* properties = nullptr) {
    ComPtr<IFunctionRasterDataset> dataset;
    check(CreateFunctionDataset(function, makeArguments(values).get(), properties, &dataset));
    return dataset;
}

// Returns its input.
ComPtr<IRasterFunction> makeTemplate(const ComPtr<IUnknown>& raster, ComPtr<IRasterFunction> function = {}) {
    // Without a function of its own, the template wraps the identity function, which is why it
    // passes its raster on unchanged.
    if (!function) function = create<IRasterFunction>(CLSID_IdentityFunction);
    const auto newTemplate = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    newTemplate->put_Function(function.get());
    newTemplate->put_Arguments(makeArguments({{L"Raster", Variant(raster)}}).get());
    return need<IRasterFunction>(newTemplate);
}

ComPtr<IRasterFunction> templateAround(const ComPtr<IRasterFunction>& inner, NamedValues values) {  // without arguments when there are none
    // The argument set that makeTemplate creates with a null raster is only a placeholder; the
    // next line replaces it.
    const auto newTemplate = makeTemplate(nullptr, inner);
    check(need<IFunctionTemplate>(newTemplate)->put_Arguments(values.size() ? makeArguments(values).get() : nullptr));
    return newTemplate;
}

class CachingFunction final : public TestFunction<CachingFunction> {
public:
    // The list is held by reference and shared by the functions of one test, so it shows the order
    // of calls across them. It must outlive the functions.
    CachingFunction(std::vector<std::string>& calls, const char* name, HRESULT result) : calls(calls), name(name), result(result) {}
    HRESULT RefreshCache() override { calls.push_back("refresh " + name); return result; }
    // Without arguments "nothing" is recorded instead of the name, so a dataset that forgets to
    // pass them on fails the comparison of the list.
    HRESULT ClearCache(IUnknown* arguments) override { calls.push_back(arguments ? "clear " + name : "nothing"); return result; }

private:
    std::vector<std::string>& calls;
    const std::string name;
    const HRESULT result;
};

// Its readers wait for one another.
class MeetingFunction final : public TestFunction<MeetingFunction, IConcurrentFunction> {
public:
    Reader GetReader() override {
        return [this](IPnt*, IRaster*, std::span<const int32_t>, IPixelBlock*) {
            // The limit turns a dataset that reads one block after the other into a failed test;
            // without it, the first reader would wait forever for the second.
            const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
            // The counter is never lowered, so one function object serves one meeting: any reader
            // after the second returns at once.
            for (++readers; readers < 2;)
                if (std::this_thread::yield(); std::chrono::steady_clock::now() > end) return E_FAIL;
            return S_OK;
        };
    }

private:
    std::atomic<int32_t> readers = 0;
};

// The mean of each pixel and its two neighbours, as far as they are valid: cells outside the input have values, too.
class SmoothFunction final : public TestFunction<SmoothFunction> {
public:
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        // The input block is two columns wider than the output and starts one column further left.
        // Output column c therefore has its neighbours at c, c + 1 and c + 2 of the wide block.
        const PixelPlane to = planeOf(block, 0);
        const auto wide = makeBlock(1, to.width + 2, to.height, to.type);
        const PixelPlane from = planeOf(wide.get(), 0);
        RETURN_IF_FAILED(BasicFunction::Read(topLeft, 1, 0, grid, wide.get()));
        for (int32_t row = 0; row < to.height; ++row)
            for (int32_t column = 0; column < to.width; ++column) {
                // `pixel` counts in the output and `first` in the wide block, where it is the left
                // neighbour. With 3 output columns, row 1 and column 0 give pixel 3 and first 5.
                const size_t pixel = size_t(row * to.width + column), first = size_t(row * from.width + column);
                float sum = 0, count = 0;
                for (size_t i = first; i < first + 3; ++i)
                    if (from.isValid(i)) sum += from.as<float>()[i], ++count;
                // The sum is divided by the number of valid cells, not by 3: at the left edge of 0
                // 0 9 the result is 0 / 2, at the right edge 9 / 2 = 4.5.
                to.as<float>()[pixel] = count > 0 ? sum / count : 0;
                // Masks hold one bit per pixel, the highest bit first and without gaps between
                // rows: pixel 10 is bit 0x20 of byte 1.
                const uint8_t bit = uint8_t(0x80 >> pixel % 8);
                // The bit is set or cleared explicitly, so the result does not depend on what the
                // mask of the block held before.
                to.mask[pixel / 8] = uint8_t(count > 0 ? to.mask[pixel / 8] | bit : to.mask[pixel / 8] & ~bit);
            }
        return S_OK;
    }
};

// Throws in Bind or Read, if the test sets a function that throws.
class ThrowingFunction final : public TestFunction<ThrowingFunction> {
public:
    // The hook runs before the base class does anything, so an exception leaves it as it was. By
    // default both hooks do nothing, and a test can exchange them between calls on the same
    // object.
    HRESULT Bind(IUnknown* arguments) override { onBind(); return TestFunction::Bind(arguments); }
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override { onRead(); return BasicFunction::Read(topLeft, grid, block); }
    std::function<void()> onBind = [] {}, onRead = [] {};
};

ComPtr<IRaster> defaultRaster(IUnknown* dataset) {
    ComPtr<IRaster> raster;
    check(need<IRasterDataset>(dataset)->CreateDefaultRaster(&raster));
    return raster;
}

// The raster with the cells of another extent.
std::string onGrid(const ComPtr<IRaster>& raster, int32_t wkid, const WKSEnvelope& box, int32_t columns, int32_t rows) {
    // The given raster itself is changed and stays on the new grid. The envelope carries the same
    // spatial reference that was set just before, so its coordinates need no projection.
    const auto props = need<IRasterProps>(raster);
    const auto reference = spatialReference(wkid);
    check(props->put_SpatialReference(reference.get()));
    check(props->put_Extent(makeEnvelope(box.xmin, box.ymin, box.xmax, box.ymax, reference.get()).get()));
    check(props->put_Width(columns));
    check(props->put_Height(rows));
    return pixels(raster.get());
}

void save(IUnknown* dataset, const std::filesystem::path& path) {
    // The object stream writes through the file stream, so the dataset can store whole objects
    // while the folder of the file remains known to them. Errors of Save surface as a ComError,
    // which some tests expect.
    const auto file = create<IFileStream>(CLSID_FileStream);
    const auto stream = create<IObjectStream>(CLSID_ObjectStream);
    check(file->Open(BString(String(path.c_str())), 2));
    check(stream->putref_Stream(need<IStream>(file).get()));
    check(need<IPersistStream>(dataset)->Save(stream.get(), 1));
}

ComPtr<IUnknown> openPath(const std::filesystem::path& path) {
    // Files are opened by the general opener from a path alone, so these tests also cover that the
    // file is recognized as a function raster dataset.
    ComPtr<IDataset> dataset;
    check(create<IDatasetOpener>(CLSID_DatasetOpener)->OpenDataset(Variant(String(path.c_str())), &dataset));
    return query<IUnknown>(dataset);
}

ComPtr<IUnknown> opened(IUnknown* name) {
    ComPtr<IUnknown> object;
    check(need<IName>(name)->Open(&object));
    return object;
}

ComPtr<IUnknown> fullName(IUnknown* dataset) {
    ComPtr<IName> name;
    check(need<IDataset>(dataset)->get_FullName(&name));
    return query<IUnknown>(name);
}

}

// Bands 1 and 0 of an image, read in every way.
TEST(FunctionRasterDataset, ComputesPixelsForRastersAndBands) {
    // Without values of its own, a test image holds 100 * band + 10 * row + column: 312 is band 3,
    // row 1, column 2. A wrong band, row or column can thus be read from a failure.
    const auto image = makeDataset({.columns = 3, .rows = 2, .bands = 4, .type = rstPixelS16});
    // Band 3 is asked for twice; the result must have four bands although the image is read from
    // three different ones.
    const auto dataset = compute(CLSID_ExtractBandFunction, {{L"Raster", Variant(image)}, {L"Bands", longs({1, 0, 3, 3})}});
    const char* const all = "100 101 102 / 110 111 112 | 0 1 2 / 10 11 12 | 300 301 302 / 310 311 312 | 300 301 302 / 310 311 312";
    EXPECT_EQ(pixels(dataset.get()), all);
    // The default raster has the first three bands, so the expected text is cut off before its
    // last bar.
    EXPECT_EQ(pixels(defaultRaster(dataset.get()).get()), std::string(all).substr(0, std::string(all).rfind(" | ")));
    EXPECT_EQ(pixels(defaultRaster(bandOf(dataset.get(), 1).get()).get()), "0 1 2 / 10 11 12");
    // Five columns from column -1 and two rows from row 1 reach over the left, right and lower
    // edge. The first 27 characters are those of the first band.
    EXPECT_EQ(pixels(fullRaster(dataset.get()).get(), -1, 1, 5, 2).substr(0, 27), ". 110 111 112 . / . . . . .");  // over the edges

    const auto bytes = makeBlock(1, 2, 2, rstPixelU8);
    // The block starts in the last column, so its second column lies outside. The values 302 and
    // 312 are limited to 255, the largest one of a byte, and stay valid.
    ASSERT_EQ(need<IRawPixels>(bandOf(dataset.get(), 2))->Read(makePnt(2, 0).get(), bytes.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(bytes.get()), "255 . / 255 .");  // 302 and 312 do not fit

    // The collection must read its bands one by one here: a shortcut that reads the whole dataset
    // would return them in the wrong order or leave out the foreign one.
    const auto mixed = create<IRasterBandCollection>(CLSID_Raster);  // some of its bands, the other way round, and one of another dataset
    for (const auto& band : {bandOf(dataset.get(), 1), bandOf(image.get(), 2), bandOf(dataset.get(), 0)})
        check(mixed->AppendBand(band.get()));
    EXPECT_EQ(pixels(need<IRaster>(mixed).get()), "0 1 2 / 10 11 12 | 200 201 202 / 210 211 212 | 100 101 102 / 110 111 112");
}

// A mask computed on any grid gives the same pixels as the masked image.
TEST(FunctionRasterDataset, ResamplesAndProjectsLikeAStoredDataset) {
    const auto value = [](int32_t column, int32_t row, int32_t) { return double(column * 7 + row * 3); };
    const RasterSpec spec{.columns = 40, .rows = 30, .type = rstPixelS16, .left = 500000, .bottom = 5000000, .cellSize = 100, .wkid = 32633,
                          .value = value};
    RasterSpec masked = spec;
    // The values are whole numbers, so "below 100" covers the same cells as the mask's range from
    // 0 to 99, ends included. They run from 0 to 39 * 7 + 29 * 3 = 360, and both sides of the
    // limit occur.
    masked.value = [&](int32_t column, int32_t row, int32_t band) {
        return value(column, row, band) < 100 ? NAN : value(column, row, band);
    };
    const auto dataset = compute(CLSID_MaskFunction, {{L"Raster", Variant(makeDataset(spec))}, {L"NoDataRange", doubles({0, 99})}});
    const auto expected = makeDataset(masked);
    struct Grid { int32_t wkid; WKSEnvelope box; int32_t columns, rows; };
    // The grids are the image's own, one with cells twice as large, one that fits no cell borders
    // (about 38.7 by 70.6 m instead of 100) and one in degrees.
    for (const Grid& grid : {Grid{32633, {500000, 5000000, 504000, 5003000}, 40, 30}, {32633, {500000, 5000000, 504000, 5003000}, 20, 15},
                             {32633, {500130, 5000270, 501330, 5001470}, 31, 17}, {4326, {15.001, 45.151, 15.061, 45.181}, 25, 12}}) {
        const std::string actual = onGrid(fullRaster(dataset.get()), grid.wkid, grid.box, grid.columns, grid.rows);
        EXPECT_EQ(actual, onGrid(fullRaster(expected.get()), grid.wkid, grid.box, grid.columns, grid.rows))
            << grid.wkid << " " << grid.columns;
        // A raster made from a single band takes another way to the same pixels and must agree
        // with that of the dataset.
        EXPECT_EQ(actual, onGrid(defaultRaster(bandOf(dataset.get(), 0).get()), grid.wkid, grid.box, grid.columns, grid.rows));
        // Two results without a single valid pixel would be equal, too. At least 21 digits other
        // than 0 show that the grid meets the image.
        EXPECT_GT(std::count_if(actual.begin(), actual.end(), [](char c) { return c >= '1' && c <= '9'; }), 20);
    }
}

// Heights around gaps that are only marked by their value: whatever masks it, the result is that of a dataset with this NoData value.
TEST(FunctionRasterDataset, MixesNoGapsIntoHeights) {
    // Gaps are blocks of 5 by 5 cells: cell (0, 0) holds -9999, while cell (5, 0) holds 105.
    // Interpolation that takes a gap for a height would pull its neighbours far below 100.
    RasterSpec spec{.columns = 40, .rows = 30, .type = rstPixelS16, .left = 500000, .bottom = 5000000, .cellSize = 100, .wkid = 32633,
                    .value = [](int32_t column, int32_t row, int32_t) { return (column / 5 + row / 5) % 4 ? 100 + column + row : -9999; }};
    // Made before the NoData value enters the specification: the same cells, but nothing says that
    // -9999 is no height.
    const Variant heights(makeDataset(spec));
    spec.noData = -9999;
    const auto withNoData = makeDataset(spec);
    const NamedValues range{{L"Raster", heights}, {L"NoDataRange", doubles({-9999, -9999})}};
    // The gaps are declared in four ways: by the mask function, by the same function in a
    // template, by a NoData value on the dataset's band, and by one on a raster. `plain` itself
    // stays without one, because withRaster sets it on a new raster each time.
    const auto mask = compute(CLSID_MaskFunction, range), plain = compute(CLSID_IdentityFunction, {{L"Raster", heights}}),
               withBand = compute(CLSID_IdentityFunction, {{L"Raster", heights}});
    const auto ofTemplate = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(ofTemplate->Init(templateAround(create<IRasterFunction>(CLSID_MaskFunction), range).get(), nullptr));
    // Set on the band of the dataset, so rasters that are created from it later must take it over.
    check(need<IRasterProps>(bandOf(withBand.get(), 0))->put_NoDataValue(Variant(-9999)));
    const auto withRaster = [&] {
        const auto raster = fullRaster(plain.get());
        check(need<IRasterProps>(raster)->put_NoDataValue(Variant(-9999)));
        return raster;
    };
    struct Grid { int32_t wkid; WKSEnvelope box; int32_t columns, rows; };
    // These methods mix several cells into one pixel. The nearest cell alone would show no
    // difference between masking before and after resampling.
    for (const rstResamplingTypes method : {rstResampleBilinear, rstResampleCubic, rstResampleAverage})
        for (const Grid& grid : {Grid{32633, {500000, 5000000, 504000, 5003000}, 80, 60},
                                 {32633, {500000, 5000000, 504000, 5003000}, 27, 20}, {4326, {15.001, 45.151, 15.061, 45.181}, 50, 24}}) {
            // The method is set before the grid, and onGrid reads the pixels at the end, so both
            // are in force for the comparison.
            const auto pixelsOnGrid = [&](const ComPtr<IRaster>& raster) {
                check(raster->put_ResampleMethod(method));
                return onGrid(raster, grid.wkid, grid.box, grid.columns, grid.rows);
            };
            const std::string expected = pixelsOnGrid(fullRaster(withNoData.get()));
            EXPECT_EQ(pixelsOnGrid(fullRaster(mask.get())), expected) << method << " " << grid.columns;
            EXPECT_EQ(pixelsOnGrid(fullRaster(ofTemplate.get())), expected) << method << " " << grid.columns;
            EXPECT_EQ(pixelsOnGrid(fullRaster(withBand.get())), expected) << method << " " << grid.columns;
            EXPECT_EQ(pixelsOnGrid(withRaster()), expected) << method << " " << grid.columns;
        }
}

// In all spatial references and at all resolutions, they are those of datasets with NoData values, one per band. Their size is odd: so are
// the cells of their levels.
TEST(FunctionRasterDataset, MasksHeightsInTheirPlace) {
    // With levels, the images have no gaps at all, and masked and expected pixels must agree
    // although both may come from reduced levels. Without levels, the gaps are blocks of 50 by 50
    // cells.
    for (const bool hasLevels : {false, true}) {  // which would hold mixtures of gaps that were not known
        // Each band comes from a dataset of its own, joined in a raster. The mask has to handle
        // inputs whose bands do not share one dataset.
        const auto twoBands = [&](double noData) {
            const auto bands = create<IRasterBandCollection>(CLSID_Raster);
            for (const int32_t base : {100, 200}) {
                const auto dataset = makeDataset({.columns = 603, .rows = 401, .type = rstPixelF32, .noData = noData, .left = 500000,
                                                  .bottom = 5000000, .cellSize = 30, .wkid = 32633,
                                                  .value = [=](int32_t column, int32_t row, int32_t) {
                                                      const bool isGap = !hasLevels && (column / 50 + row / 50) % 4 == 0;
                                                      return isGap ? -9999 : base + 9 * column + 2 * row;
                                                  }});
                // The levels are built with bilinear resampling, so their cells are already
                // mixtures of the full cells.
                if (hasLevels) check(need<IRasterPyramid3>(dataset)->BuildPyramid(-1, rstResampleBilinear));
                check(bands->AppendBand(bandOf(dataset.get(), 0).get()));
            }
            return Variant(bands);
        };
        // The two inputs have the same cells; they differ only in whether -9999 is declared as
        // NoData value.
        const Variant heights = twoBands(NAN), withNoData = twoBands(-9999);
        for (const int32_t map : {32633, 4326, 3857}) {
            const auto projected = [&](const Variant& raster) {
                return compute(CLSID_ReprojectFunction, {{L"Raster", raster}, {L"SpatialReference", Variant(spatialReference(map))}});
            };
            const Variant seen(projected(heights));
            // The NoData value acts before the projection, the mask after it. Equal results
            // therefore need the mask to reach the cells from which the projected pixels are
            // interpolated.
            const auto expected = projected(withNoData),
                       mask = compute(CLSID_MaskFunction, {{L"Raster", seen}, {L"NoDataRange", doubles({-9999, -9999})}});
            // The raster is read at full size and at a third, a fifth and a twelfth of it, once on
            // the map of the dataset and once on another one, which adds a second projection.
            for (const int32_t share : {1, 3, 5, 12})
                for (const int32_t seenOn : {map, 3035}) {
                    const auto read = [&](const ComPtr<IFunctionRasterDataset>& dataset) {
                        const auto raster = fullRaster(dataset.get());
                        const auto grid = need<IRasterProps>(raster);
                        int32_t columns = 0, rows = 0;
                        check(raster->put_ResampleMethod(rstResampleBilinear));
                        check(grid->put_SpatialReference(spatialReference(seenOn).get()));
                        check(grid->get_Width(&columns));
                        check(grid->get_Height(&rows));
                        // Integer division drops the remainder, so the cells need not be exact
                        // multiples of the dataset's own.
                        check(grid->put_Width(columns / share));
                        check(grid->put_Height(rows / share));
                        return readPixels(raster.get());
                    };
                    const std::vector<double> actual = read(mask), expectedPixels = read(expected);
                    // A pixel is wrong if it is valid on one side only, or if the values differ by
                    // 0.2 or more. Neighbouring columns differ by 9, and a gap that was mixed in
                    // would shift a pixel by far more than the tolerance.
                    size_t wrong = 0;
                    for (size_t i = 0; i < actual.size(); ++i)
                        wrong += std::isnan(expectedPixels[i]) ? !std::isnan(actual[i]) : !(std::fabs(actual[i] - expectedPixels[i]) < 0.2);
                    EXPECT_EQ(wrong, 0u) << hasLevels << " " << map << " 1/" << share << " " << seenOn;
                }
        }
    }
}

// The input returns its heights in another spatial reference.
TEST(FunctionRasterDataset, MasksRastersOnOtherMaps) {
    // Gaps lie along the diagonal, in blocks of 20 by 20 cells: cell (25, 30) is one, as both
    // quotients are 1.
    const auto seen = [](const GUID& function, double noData) {
        const auto dataset = makeDataset({.columns = 90, .rows = 70, .type = rstPixelF32, .noData = noData, .left = 300000,
                                          .bottom = 5200000, .cellSize = 30, .wkid = 32633,
                                          .value = [](int32_t column, int32_t row, int32_t) {
                                              return column / 20 == row / 20 ? -9999 : 9 * column + 2 * row;
                                          }});
        const auto input = fullRaster(dataset.get());
        // The raster is turned to the other map before it becomes an argument, so the function
        // meets projected pixels and not the stored cells.
        check(need<IRasterProps>(input)->put_SpatialReference(spatialReference(3035).get()));
        const auto raster = fullRaster(compute(function, {{L"Raster", Variant(input)}, {L"NoDataRange", doubles({-9999, -9999})}}).get());
        check(raster->put_ResampleMethod(rstResampleBilinear));
        return pixels(raster.get());
    };
    // Both functions get the same arguments. On the left the range masks an input without NoData
    // value; on the right the input declares it and is returned as it is.
    EXPECT_EQ(seen(CLSID_MaskFunction, NAN), seen(CLSID_IdentityFunction, -9999));
}

// Edges cut through the cells in which the heights are stored: that of a clip in another spatial reference, and their own on the levels of
// a geodatabase.
TEST(FunctionRasterDataset, ShowsMaskedHeightsUpToTheEdge) {
    // The default values are not negative, so the range from -1 to -1 in this test masks no cell.
    // Any difference between mask and identity comes from the way the mask reads its input.
    const auto heights = makeRaster({.columns = 201, .rows = 201, .type = rstPixelF32, .left = 300000, .bottom = 5200000,
                                     .cellSize = 30, .wkid = 32633});
    const auto projected = [](const Variant& raster) {
        return Variant(compute(CLSID_ReprojectFunction, {{L"Raster", raster}, {L"SpatialReference", Variant(spatialReference(3857))}}));
    };
    const auto read = [](const GUID& function, const Variant& input, int32_t share) {
        const auto raster = fullRaster(compute(function, {{L"Raster", input}, {L"NoDataRange", doubles({-1, -1})}}).get());
        const auto grid = need<IRasterProps>(raster);
        check(raster->put_ResampleMethod(rstResampleBilinear));
        int32_t columns = 0, rows = 0;
        check(grid->get_Width(&columns));
        check(grid->get_Height(&rows));
        check(grid->put_Width(columns / share));
        check(grid->put_Height(rows / share));
        return readPixels(raster.get());
    };
    // Counts the pixels that are valid in one result but not in the other; their values are not
    // compared.
    const auto countOthers = [&](const Variant& input, int32_t share) {
        const std::vector<double> all = read(CLSID_IdentityFunction, input, share), masked = read(CLSID_MaskFunction, input, share);
        int32_t others = 0;
        for (size_t i = 0; i < all.size(); ++i) others += std::isnan(masked[i]) != std::isnan(all[i]);
        return others;
    };
    const Variant whole = projected(Variant(heights));
    ComPtr<IEnvelope> all, part;
    check(need<IGeoDataset>(whole.Object())->get_Extent(&all));
    // The extent is fetched a second time because Expand changes the object in place, and `all` is
    // still needed at full size.
    check(need<IGeoDataset>(whole.Object())->get_Extent(&part));
    check(part->Expand(0.7, 0.7, VARIANT_TRUE));
    // The same part is cut out twice: as the extent of the result, and as a geometry within the
    // full extent. In the second case the edge runs through the inside of the grid.
    for (const Variant& clipped : {Variant(compute(CLSID_ClipFunction, {{L"Raster", whole}, {L"Extent", Variant(part)}})),
                                   Variant(compute(CLSID_ClipFunction, {{L"Raster", whole}, {L"Extent", Variant(all)},
                                                                        {L"ClippingGeometry", Variant(part)}}))})
        EXPECT_EQ(countOthers(clipped, 1), 0);

    const TemporaryFolder folder;
    const auto geodatabase = makeGeodatabase(folder.path());
    const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    ComPtr<IRasterDataset> stored;
    // The reduced levels are requested before the dataset is stored; the smaller shares below are
    // meant to be read from them.
    storage->put_PyramidLevel(4);
    check(need<ISaveAs2>(heights)->SaveAsRasterDataset(L"heights"_bstr, geodatabase.get(), L"ZIREZ"_bstr, storage.get(), &stored));
    // The shares lie on both sides of a power of two, so the pixels are sometimes finer and
    // sometimes coarser than the cells of a level.
    for (const int32_t share : {3, 4, 5, 10}) EXPECT_EQ(countOthers(projected(Variant(stored)), share), 0) << share;
}

TEST(FunctionRasterDataset, ShowsMaskedHeightsBeyondThe180thMeridian) {
    // UTM zone 1 has its central meridian at 177° W, at x = 500000. The image begins 300 km west
    // of it, while at this latitude 3 degrees are only about 137 km: it crosses the 180th
    // meridian.
    const auto chukotka = makeDataset({.columns = 300, .rows = 300, .type = rstPixelF32, .left = 200000, .bottom = 7300000,
                                       .cellSize = 2000, .wkid = 32601});
    const auto onWebMap = [](const ComPtr<IUnknown>& dataset) {
        const auto raster = fullRaster(dataset.get());
        check(raster->put_ResampleMethod(rstResampleBilinear));
        // The box spans the whole width of the Web Mercator map, so the parts on both sides of the
        // meridian lie at opposite ends of one raster.
        return onGrid(raster, 3857, {-20037508.3, 0, 20037508.3, 20037508.3}, 200, 100);
    };
    const auto map = compute(CLSID_ReprojectFunction, {{L"Raster", Variant(chukotka)},
                                                       {L"SpatialReference", Variant(spatialReference(4326))}});
    // No value is -1, so the mask must leave the picture as it is. Its way of reading the input is
    // what could lose a part.
    const auto mask = compute(CLSID_MaskFunction, {{L"Raster", Variant(map)}, {L"NoDataRange", doubles({-1, -1})}});
    EXPECT_EQ(onWebMap(query<IUnknown>(mask)), onWebMap(query<IUnknown>(map)));
}

// A photograph of three high cells side by side. Those in map coordinates are square: three on top of each other.
TEST(FunctionRasterDataset, CountsTheCellsOfAnImage) {
    const auto camera = create<IFrameXform>(CLSID_FrameXform);
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    const auto position = makePoint(0, 0, spatialReference(32632).get());
    // Height and focal length are both 1000, so the scale is 1 and the sizes in the image plane
    // are also those on the ground.
    check(position->put_Z(1000));
    check(need<IGeodataXform>(camera)->putref_SpatialReference(spatialReference(32632).get()));
    check(camera->putref_CameraPosition(position.get()));
    check(camera->put_FocalLength(1000));
    // Three columns and one row are spread over 3 by 9 units: each cell is 1 wide and 9 high.
    // Square cells of the same area measure 3 by 3, which makes one column and three rows.
    check(interior->DefineFromEnvelopes(makeEnvelope(0, 0, 3, 1).get(), makeEnvelope(-1.5, -4.5, 1.5, 4.5).get()));
    check(camera->putref_InteriorOrientation(need<IGeodataXform>(interior).get()));
    const Variant picture(makeDataset({.columns = 3, .rows = 1}));
    const auto inTemplate = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    check(inTemplate->put_Function(create<IRasterFunction>(CLSID_GeometricFunction).get()));
    check(inTemplate->put_Arguments(makeArguments({{L"Raster", picture}, {L"GeodataXform", Variant(camera)}}).get()));
    const auto fromTemplate = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(fromTemplate->Init(need<IRasterFunction>(inTemplate).get(), nullptr));
    // Extent and size are asked from the band on each call, because they change with the mode. The
    // block is sized accordingly.
    const auto contentOf = [](const ComPtr<IRasterBand>& band) {
        ComPtr<IEnvelope> extent;
        int32_t columns = 0, rows = 0;
        check(need<IGeoDataset2>(band)->get_NativeExtent(&extent));
        check(need<IRasterProps>(band)->get_Width(&columns));
        check(need<IRasterProps>(band)->get_Height(&rows));
        const auto block = makeBlock(1, columns, rows, rstPixelU8);
        check(need<IRawPixels>(band)->Read(makePnt(0, 0).get(), block.get()));
        return extentText(extent.get()) + ": " + pixelsOfBlock(block.get());
    };
    for (const auto& dataset :
         {compute(CLSID_GeometricFunction, {{L"Raster", picture}, {L"GeodataXform", Variant(camera)}}), fromTemplate}) {
        // The band is fetched once, before the mode is switched, so an existing band has to follow
        // its dataset there and back.
        const auto band = bandOf(dataset.get(), 0);
        for (const bool inImage : {false, true, false}) {
            check(need<IImageCoordinateMode>(dataset)->put_ImageCoordinates(asVariantBool(inImage)));
            // In map coordinates, the centres of the three cells lie at x = 0, in the middle
            // column of the picture; hence three times the value 1.
            EXPECT_EQ(contentOf(band), inImage ? "0 0 3 1: 0 1 2" : "-1.5 -4.5 1.5 4.5: 1 / 1 / 1");
        }
    }
}

TEST(FunctionRasterDataset, ShowsNewArgumentsInOldRasters) {
    const auto image = makeDataset({.columns = 3, .rows = 1, .bands = 3});
    const auto arguments = makeArguments({{L"Raster", Variant(image)}, {L"Bands", longs({0, 1})}});
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    ASSERT_EQ(dataset->Init(create<IRasterFunction>(CLSID_ExtractBandFunction).get(), arguments.get()), S_OK);
    const auto raster = fullRaster(dataset.get());
    ASSERT_EQ(pixels(raster.get()), "0 1 2 | 100 101 102");

    // Changing a value in the argument set does not touch the dataset, so Refresh is needed before
    // the raster, which was made earlier, shows it.
    arguments->PutValue(L"Bands"_bstr, longs({2, 0}));
    ASSERT_EQ(need<IFunctionRasterDatasetRefresh>(dataset)->Refresh(), S_OK);
    EXPECT_EQ(pixels(raster.get()), "200 201 202 | 0 1 2");

    // Setters come in pairs, and the next call binds the function to both. A raster keeps the bands that still exist.
    dataset->put_Function(create<IRasterFunction>(CLSID_IdentityFunction).get());
    // A dataset in place of an argument set is accepted as the input of the function.
    dataset->put_Arguments(makeDataset({.columns = 2, .rows = 1, .values = {7, 8}}).get());
    EXPECT_EQ(pixels(dataset.get()), "7 8");
    // The dataset now has one band and the old raster was made with two. The read must fail rather
    // than fill the second band with something else.
    EXPECT_LT(raster->Read(makePnt(0, 0).get(), makeBlock(2, 3, 1, rstPixelU8).get()), 0);  // its second band is gone
    dataset->put_Function(create<IRasterFunction>(CLSID_ExtractBandFunction).get());
    dataset->put_Arguments(arguments.get());
    // With the former pair of function and arguments, the same raster works again: the failure in
    // between did not spoil it.
    EXPECT_EQ(pixels(raster.get()), "200 201 202 | 0 1 2");
}

// Functions in between are bound again, too: they store the size, the NoData value and the stretch.
TEST(FunctionRasterDataset, ShowsChangedFilesAfterARefresh) {
    const TemporaryFolder folder;
    // The argument is the name of the file, not the opened dataset, so a refresh can open the file
    // anew.
    const auto name = fullName(makeFile(folder / "a.tif", {.columns = 2, .rows = 1}).get());
    const auto stretched = compute(CLSID_StretchFunction, {{L"Raster", Variant(name)}, {L"OutputMaximum", Variant(100)}});
    const auto dataset = compute(CLSID_IdentityFunction, {{L"Raster", Variant(stretched)}});
    // The stretch maps the smallest value of its input to 0 and the largest to 100: 0 and 1 become
    // 0 and 100.
    EXPECT_EQ(pixels(dataset.get()), "0 100");
    // The new image is written beside the old one and then renamed over it, so a.tif is replaced
    // as a whole. It also has one more column.
    makeFile(folder / "b.tif", {.columns = 3, .rows = 1, .values = {7, 8, 9}});
    std::filesystem::rename(folder / "b.tif", folder / "a.tif");
    ASSERT_EQ(need<IFunctionRasterDatasetRefresh>(dataset)->Refresh(), S_OK);
    // With 7 and 9 as the new limits, 8 becomes 50. Limits or sizes kept from the old file in the
    // stretch between would give other numbers.
    EXPECT_EQ(pixels(dataset.get()), "0 50 100");

    // Copies of a raster with a function only read the NoData value.
    const auto file = makeFile(folder / "c.tif");
    const auto inner = compute(CLSID_IdentityFunction, {{L"Raster", Variant(file)}});
    const auto outer = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    Variant noData;
    // The template holds a raster of the inner dataset, not the dataset, so the refresh must pass
    // through a raster to reach the changed band.
    ASSERT_EQ(outer->Init(makeTemplate(fullRaster(inner.get())).get(), nullptr), S_OK);
    check(need<IRasterProps>(bandOf(file.get(), 0))->put_NoDataValue(Variant(7)));
    ASSERT_EQ(need<IFunctionRasterDatasetRefresh>(outer)->Refresh(), S_OK);
    need<IRasterProps>(bandOf(outer.get(), 0))->get_NoDataValue(noData.Out());
    EXPECT_EQ(double(noData), 7);
}

TEST(FunctionRasterDataset, StatisticsAndCopiesAgreeWithItsPixels) {
    const TemporaryFolder folder;
    // The values run from 0 to 199, so each has a bin of its own among the 256 counts below.
    const auto source = [](int32_t column, int32_t row, int32_t) { return double((column * 31 + row * 17) % 200); };
    const RasterSpec spec{.columns = 300, .rows = 200, .left = 10, .bottom = 20, .cellSize = 2, .wkid = 32633, .value = source};
    const auto image = makeFile(folder / "a.tif", spec);
    const auto dataset = compute(CLSID_MaskFunction, {{L"Raster", Variant(image)}, {L"NoDataRange", doubles({50, 120})}});
    double count = 0, sum = 0, squares = 0;
    std::vector<double> expected, histogram(256);
    for (int32_t row = 0; row < 200; ++row)
        for (int32_t column = 0; column < 300; ++column) {
            const double value = source(column, row, 0);
            expected.push_back(value >= 50 && value <= 120 ? NAN : value);
            // Masked cells stay out of count, sums and histogram, but keep their place in
            // `expected`, which is compared pixel by pixel later.
            if (std::isnan(expected.back())) continue;
            ++histogram[size_t(value)], ++count, sum += value, squares += value * value;
        }

    ComPtr<IArray> statistics, histograms;
    ASSERT_EQ(ComputeStatsHistogram(dataset.get(), &statistics, &histograms), S_OK);
    ComPtr<IUnknown> first, firstHistogram;
    statistics->get_Element(0, &first);
    histograms->get_Element(0, &firstHistogram);
    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
    const auto computed = need<IRasterStatistics>(first);
    computed->get_Minimum(&minimum);
    computed->get_Maximum(&maximum);
    computed->get_Mean(&mean);
    computed->get_StandardDeviation(&deviation);
    EXPECT_EQ(minimum, 0);
    EXPECT_EQ(maximum, 199);
    EXPECT_NEAR(mean, sum / count, 1e-9);
    // The expected deviation is the root of the mean square minus the squared mean, over the valid
    // pixels.
    EXPECT_NEAR(deviation, std::sqrt(squares / count - sum / count * sum / count), 1e-3);
    Variant counts;
    need<IRasterHistogram>(firstHistogram)->get_Counts(counts.Out());
    // 49 and 121 are the last values beside the masked range and must be counted; 50 and 120 are
    // its ends and must have empty bins.
    for (int32_t value : {0, 49, 50, 120, 121, 199}) {
        // The start value -1 is no possible count, so an element that could not be read is not
        // taken for an empty bin.
        double one = -1;
        int32_t bin = -1;
        need<IRasterHistogram>(firstHistogram)->GetBin(value, &bin);
        SafeArrayGetElement(counts.Array(), &bin, &one);
        EXPECT_EQ(one, histogram[size_t(value)]) << value;
    }

    ComPtr<IDataset> saved;
    const auto target = openFolder(folder.path());
    ASSERT_EQ(need<ISaveAs>(dataset)->SaveAs(L"b.tif"_bstr, target.get(), L"TIFF"_bstr, &saved), S_OK);
    // The returned dataset is released first, so that the pixels come from a new opening of the
    // file.
    saved.reset();
    const auto copy = openDataset(folder / "b.tif");
    // Masked pixels are NaN on both sides, and NaN is unequal to itself; the matcher counts two of
    // them as equal.
    EXPECT_THAT(readPixels(fullRaster(copy.get()).get()), testing::Pointwise(testing::NanSensitiveDoubleEq(), expected));
    ComPtr<IEnvelope> extent;
    need<IGeoDataset>(copy)->get_Extent(&extent);
    // 300 columns and 200 rows of size 2 from (10, 20) end at 610 and 420.
    EXPECT_EQ(extentText(extent.get()), "10 20 610 420");
    ASSERT_EQ(need<IDataset>(dataset)->Copy(L"c.tif"_bstr, target.get(), &saved), S_OK);
    EXPECT_EQ(pixels(saved.get()), pixels(copy.get()));
}

TEST(FunctionRasterDataset, StandsOnOthers) {
    const auto type = create<IUID>(CLSID_UID);
    type->PutGuid(CLSID_Raster);
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    Variant typeText;
    type->get_Value(typeText.Out());
    // The identifier is stored as lower-case text, while FindMembers gets it as an object: the
    // search has to match the two forms.
    properties->SetProperty(L"RasterTypeID"_bstr, Variant(static_cast<const wchar_t*>(String(typeText.Text()).MakeLower())));
    const TemporaryFolder folder;
    const auto image = makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .bands = 2});
    const auto inner = compute(CLSID_ExtractBandFunction, {{L"Raster", Variant(image)}, {L"Bands", longs({1})}}, properties.get());
    // The image is reached twice, through the inner dataset and directly as a further argument.
    // That argument is one the mask does not need for its pixels.
    const auto outer = compute(CLSID_MaskFunction,
                               {{L"Raster", Variant(inner)}, {L"NoDataRange", doubles({101, 101})}, {L"Again", Variant(image)}});
    EXPECT_EQ(pixels(outer.get()), "100 . 102");

    // Compares identity and order: the list must hold these very objects, not equal copies of
    // them.
    const auto contains = [](IArray* list, std::initializer_list<IUnknown*> expected) {
        int32_t count = 0;
        list->get_Count(&count);
        bool same = count == int32_t(expected.size());
        for (int32_t i = 0; same && i < count; ++i) {
            ComPtr<IUnknown> element;
            list->get_Element(i, &element);
            same = sameObject(element.get(), expected.begin()[i]);
        }
        return same;
    };
    ComPtr<IArray> sources, members;
    ASSERT_EQ(outer->get_SourceDatasets(&sources), S_OK);
    // The image appears once although there are two ways to it, and it comes after the dataset
    // that was met first.
    EXPECT_TRUE(contains(sources.get(), {inner.get(), image.get()}));
    ASSERT_EQ(outer->FindMembers(type.get(), &members), S_OK);
    // The property was given to the inner dataset alone, so neither the outer one nor the image
    // belongs to the members.
    EXPECT_TRUE(contains(members.get(), {inner.get()}));
    ComPtr<IStringArray> files;
    BString file;
    ASSERT_EQ(need<IRasterDatasetInfo>(outer)->get_FileList(&files), S_OK);
    ASSERT_EQ(files->get_Element(0, &file), S_OK);
    EXPECT_EQ(String(file), String((folder / "a.tif").c_str()));
}

TEST(FunctionRasterDataset, KeepsKeyPropertiesBeforeThoseOfTheFunction) {
    const auto image = makeDataset({.columns = 1, .rows = 1, .bands = 2});
    const auto properties = need<IRasterKeyProperties>(image);
    properties->SetProperty(L"Unit"_bstr, Variant(L"Amplitude"));
    properties->SetBandProperty(L"BandName"_bstr, 1, Variant(L"VV"));
    const auto dataset = compute(CLSID_IdentityFunction, {{L"Raster", Variant(image)}});
    const auto datasetProperties = need<IRasterKeyProperties>(dataset);
    // A negative band asks for a property of the whole dataset. An absent or non-text value
    // becomes an empty string, which no expectation here accepts.
    const auto textOf = [&](BSTR name, int32_t band = -1) {
        Variant value;
        if (band < 0) datasetProperties->GetProperty(name, value.Out());
        else datasetProperties->GetBandProperty(name, band, value.Out());
        return value.IsText() ? String(value.Text()).ToUtf8() : "";
    };
    EXPECT_EQ(textOf(L"Unit"_bstr), "Amplitude");
    BString name;
    bandOf(dataset.get(), 1)->get_Bandname(&name);
    EXPECT_EQ(String(name), L"VV");
    // These values are set on the function dataset. They must hide those of the input from now on
    // without being written to it.
    datasetProperties->SetProperty(L"Unit"_bstr, Variant(L"Intensity"));
    datasetProperties->SetBandProperty(L"WavelengthMin"_bstr, 1, Variant(L"0.5"));
    EXPECT_EQ(textOf(L"Unit"_bstr), "Intensity");
    EXPECT_EQ(textOf(L"WavelengthMin"_bstr, 1), "0.5");
    // Setting one property of a band must not hide the others that come from the input.
    EXPECT_EQ(textOf(L"BandName"_bstr, 1), "VV");
    Variant kept;
    properties->GetProperty(L"Unit"_bstr, kept.Out());
    EXPECT_EQ(String(kept.Text()), L"Amplitude");  // the image's own

    const auto stretch = create<IRasterFunction>(CLSID_StretchFunction);
    const auto wide = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    Variant bits;
    check(stretch->put_PixelType(rstPixelU16));
    // The output has 16-bit pixels up to 4000, so a property that describes the bits of the input
    // must not be passed on.
    check(wide->Init(stretch.get(), makeArguments({{L"Raster", Variant(makeDataset())}, {L"OutputMaximum", Variant(4000)}}).get()));
    EXPECT_NE(need<IRasterKeyProperties>(wide)->GetProperty(L"ABPP"_bstr, bits.Out()), S_OK);  // it has more than the image
}

TEST(FunctionRasterDataset, StandsOnThousandsOfOthers) {
    auto dataset = makeDataset({.columns = 1, .rows = 1});
    // The clock counts the processor time of the process, so waiting for other programs does not
    // add to it.
    const std::clock_t start = std::clock();
    // Each dataset is the input of the next. If creating one walked down the whole chain, 2000 of
    // them would take about two million steps instead of 2000.
    for (int i = 0; i < 2000; ++i) dataset = need<IRasterDataset>(compute(CLSID_IdentityFunction, {{L"Raster", Variant(dataset)}}));
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC);
}

TEST(FunctionRasterDataset, LivesInFilesAndNames) {
    const TemporaryFolder folder;
    const auto image = makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .bands = 2});
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    properties->SetProperty(L"DataType"_bstr, Variant(L"Generic"));
    // Band 1 holds 100 101 102, and the mask around it removes 101. The file must therefore keep
    // two functions with their arguments, one inside the other.
    const auto inner = compute(CLSID_ExtractBandFunction, {{L"Raster", Variant(image)}, {L"Bands", longs({1})}});
    const auto dataset = compute(CLSID_MaskFunction, {{L"Raster", Variant(inner)}, {L"NoDataRange", doubles({101, 101})}},
                                 properties.get());
    const auto document = create<IXmlPropertySet>(CLSID_XmlPropertySet);
    document->SetText(L"dataIdInfo/idAbs"_bstr, Variant(L"masked"), 0, 0, VARIANT_TRUE);
    // The metadata is added to a dataset that already has properties, and both must be found again
    // after reading.
    ASSERT_EQ(need<IMetadata>(dataset)->put_Metadata(need<IPropertySet>(document).get()), S_OK);
    // Both endings must lead to the same kind of file, the second one also in capitals.
    for (const char* file : {"b.wvf", "b.WVFX"}) {
        SCOPED_TRACE(file);
        save(dataset.get(), folder / file);
        const auto read = openPath(folder / file);
        EXPECT_EQ(pixels(read.get()), "100 . 102");
        ComPtr<IPropertySet> kept;
        Variant text;
        need<IFunctionRasterDataset>(read)->get_Properties(&kept);
        ASSERT_TRUE(kept);
        kept->GetProperty(L"DataType"_bstr, text.Out());
        EXPECT_EQ(String(text.Text()), L"Generic");
        // Elements of the metadata document are available as key properties, with their path in
        // the document as the name.
        need<IRasterKeyProperties>(read)->GetProperty(L"/metadata/dataIdInfo/idAbs"_bstr, text.Out());
        EXPECT_EQ(String(text.Text()), L"masked");

        const auto name = fullName(read.get());
        BString path, browseName, inFolder;
        need<IFunctionRasterDatasetName>(name)->get_Path(&path);
        need<IDataset>(read)->get_BrowseName(&browseName);
        need<IDatasetName>(name)->get_Name(&inFolder);
        EXPECT_EQ(String(path), String((folder / file).c_str()));
        // The browse name lacks the extension, while the name within the folder keeps it.
        EXPECT_EQ(String(browseName), L"b");
        EXPECT_EQ(String(inFolder), String(file));
        // The name alone must be enough to open the dataset again, directly and after it was
        // stored.
        EXPECT_EQ(pixels(opened(name.get()).get()), "100 . 102");
        EXPECT_EQ(pixels(opened(stored(name).get()).get()), "100 . 102");
    }
    ComPtr<IUnknown> copy;
    // The clone is made from the dataset in memory, which has no file that could be read instead.
    ASSERT_EQ(CloneObject(dataset.get(), &copy), S_OK);
    EXPECT_EQ(pixels(copy.get()), "100 . 102");
    const auto ofRaster = compute(CLSID_IdentityFunction, {{L"Raster", Variant(fullRaster(image.get()))}});
    EXPECT_THROW(save(ofRaster.get(), folder / "c.wvf"), ComError);  // rasters are not stored
    const auto ofTemplate = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    // Here the raster is hidden in the template and the dataset has no arguments, so the function
    // has to be searched for rasters as well.
    ASSERT_EQ(ofTemplate->Init(makeTemplate(fullRaster(image.get())).get(), nullptr), S_OK);
    EXPECT_THROW(save(ofTemplate.get(), folder / "c.wvf"), ComError);
}

// Every function queries its input for pixels and for the name of each band: opening that again each time would take years.
TEST(FunctionRasterDataset, OpensLongChains) {
    const TemporaryFolder folder;
    auto chain = query<IUnknown>(makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 3}));
    // If each of the 40 functions opened its input just twice, the file would be opened 2^40
    // times, about 10^12. The test ends in reasonable time only if opened inputs are reused.
    for (int i = 0; i < 40; ++i) chain = query<IUnknown>(compute(CLSID_IdentityFunction, {{L"Raster", Variant(chain)}}));
    const auto read = stored(chain);
    EXPECT_EQ(pixels(read.get()), "0 1 | 100 101 | 200 201");
    // A property that nobody has is the worst case: the question goes down the whole chain before
    // it fails.
    Variant none;
    EXPECT_NE(need<IRasterKeyProperties>(read)->GetProperty(L"None"_bstr, none.Out()), S_OK);
}

TEST(FunctionRasterDataset, NamesShareWhatTheyName) {
    const auto dataset = compute(CLSID_IdentityFunction, {{L"Raster", Variant(makeDataset({.columns = 2, .rows = 1}))}});
    const auto name = need<IFunctionRasterDatasetName>(fullName(dataset.get()));
    ComPtr<IUnknown> ofName, ofDataset;
    name->get_Arguments(&ofName);
    dataset->get_Arguments(&ofDataset);
    EXPECT_TRUE(sameObject(ofName.get(), ofDataset.get()));
    // The change is made through the name, and the dataset shows it without a refresh:
    // put_Arguments raises the revision that the dataset compares.
    name->put_Arguments(makeDataset({.columns = 2, .rows = 1, .values = {5, 6}}).get());
    EXPECT_EQ(pixels(dataset.get()), "5 6");
}

TEST(FunctionRasterDataset, NeverShowsPixelsOfAnotherOne) {
    const auto first = makeDataset({.columns = 2, .rows = 1, .values = {1, 2}}),
               second = makeDataset({.columns = 2, .rows = 1, .values = {7, 8}});
    // The variable has no value, so each dataset has to supply its own raster through its
    // arguments.
    const auto variable = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    variable->put_Name(L"Raster"_bstr);
    const auto function = create<IRasterFunction>(CLSID_IdentityFunction);
    // One function object serves several datasets: plainly, within a template, and within a
    // template around the very function that was used plainly before.
    for (const auto& shared : {function, makeTemplate(variable), makeTemplate(variable, function)}) {
        const auto one = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        const auto other = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        ASSERT_EQ(one->Init(shared.get(), first.get()), S_OK);
        ASSERT_EQ(other->Init(shared.get(), second.get()), S_OK);
        // The dataset opened from the name has a definition of its own. Other arguments for it
        // must not change the dataset from which the name came.
        const auto ofName = need<IFunctionRasterDataset>(opened(fullName(one.get()).get()));
        ofName->put_Arguments(second.get());
        EXPECT_EQ(pixels(ofName.get()), "7 8");
        EXPECT_EQ(pixels(other.get()), "7 8");
        // The first dataset is read last, after the shared function has worked for the second
        // input twice; it still has to return its own pixels.
        EXPECT_EQ(pixels(one.get()), "1 2");
    }
}

// Every function of a chain is called, that of the dataset itself first; its result is returned.
TEST(FunctionRasterDataset, MaintainsTheCachesOfAllFunctions) {
    const auto image = makeDataset();
    const auto inner = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    const auto outer = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    std::vector<std::string> calls;
    // The inner function fails and the outer one returns S_FALSE. This tells whose result is
    // passed on, and that the failure does not keep the others from being called.
    ASSERT_EQ(inner->Init(makeObject<CachingFunction>(calls, "inner", E_FAIL).get(), makeArguments({{L"Raster", Variant(image)}}).get()),
              S_OK);
    ASSERT_EQ(outer->Init(makeObject<CachingFunction>(calls, "outer", S_FALSE).get(), makeArguments({{L"Raster", Variant(inner)}}).get()),
              S_OK);
    EXPECT_EQ(need<ICacheMaintainedDataset>(outer)->RefreshCache(), S_FALSE);
    EXPECT_EQ(need<ICacheMaintainedDataset>(outer)->ClearCache(), S_FALSE);
    // Both names appear after "clear", so each function got its arguments; a call without them
    // would read "nothing".
    EXPECT_THAT(calls, testing::ElementsAre("refresh outer", "refresh inner", "clear outer", "clear inner"));
}

TEST(FunctionRasterDataset, TellsItsArgumentsWhereRelativePathsBegin) {
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    const auto arguments = create<IBasePathSupport>(CLSID_PythonAdapterFunctionArguments);
    BString folder;
    // The base path is set while the dataset has no arguments yet. It must be remembered and
    // handed to the set that Init brings.
    need<IBasePathSupport>(dataset)->put_BasePath(L"/scripts"_bstr);
    dataset->Init(create<IRasterFunction>(CLSID_PythonAdapterFunction).get(), arguments.get());
    arguments->get_BasePath(&folder);
    EXPECT_EQ(String(folder), L"/scripts");
}

TEST(FunctionRasterDataset, ReportsWhatCannotBeComputed) {
    const TemporaryFolder folder;
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    const auto function = create<IRasterFunction>(CLSID_IdentityFunction);
    ComPtr<IRaster> raster;
    ComPtr<IRasterInfo> info;
    // Without a function there is nothing to compute yet, which is reported as pending rather than
    // as a broken dataset.
    EXPECT_EQ(need<IRasterDataset>(dataset)->CreateDefaultRaster(&raster), E_PENDING);
    EXPECT_EQ(need<IRasterDataset2>(dataset)->CreateFullRaster(&raster), E_PENDING);
    EXPECT_EQ(dataset->get_RasterInfo(&info), E_PENDING);

    constexpr HRESULT cannotOpen = HRESULT(0x80048018);
    const auto nowhere = create<IDatasetName>(CLSID_RasterDatasetName);
    nowhere->put_Name(BString(String((folder / "none.tif").c_str())));
    EXPECT_EQ(dataset->Init(function.get(), nowhere.get()), cannotOpen);
    // A dataset as its own input must end in an error instead of an endless recursion.
    EXPECT_EQ(dataset->Init(function.get(), dataset.get()), cannotOpen);  // it would need its own pixels
    ComPtr<IArray> sources;
    // Listing the sources must still return after the failed attempts, and the next Init must make
    // the dataset usable.
    EXPECT_EQ(dataset->get_SourceDatasets(&sources), S_OK);
    EXPECT_EQ(dataset->Init(function.get(), makeDataset({.columns = 2, .rows = 1}).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1");

    std::ofstream(folder / "bad.wvf") << "no dataset";
    std::ofstream(folder / "empty.wvf");
    // The name has a path but no function, so it stands for whatever the file contains: the file
    // is about to contain this name.
    const auto itself = create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
    itself->put_Path(BString(String((folder / "ring.wvf").c_str())));
    // The setter does not open the input, so the ring can be saved although the file does not
    // exist yet.
    dataset->put_Arguments(itself.get());
    save(dataset.get(), folder / "ring.wvf");
    // Unreadable content, no content, no file, and a file that needs itself: opening must throw
    // for each of them.
    for (const char* file : {"bad.wvf", "empty.wvf", "none.wvf", "ring.wvf"}) EXPECT_THROW(openPath(folder / file), ComError) << file;
}

TEST(FunctionRasterDataset, PassesOnWhatItsFunctionThrows) {
    // The reason is followed directly by "HRESULT": the line break at the end of the first text
    // must have been removed.
    const struct { std::function<void()> fail; const char* reason; } cases[] = {
        {[] { throw std::runtime_error("the scene needs two bands\n"); }, "the scene needs two bands HRESULT"},
        {[] { openDataset("/none.tif"); }, "[/none.tif: No such file or directory] HRESULT"},
    };
    for (const auto& [fail, reason] : cases) {
        const auto function = makeObject<ThrowingFunction>();
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        const auto input = makeDataset();
        function->onBind = fail;
        EXPECT_THAT(CallFailed(dataset->Init(function.get(), input.get())).what(), testing::HasSubstr(reason));
        // The same function is used again without the failure, so Init must work after an attempt
        // that threw.
        function->onBind = [] {};
        check(dataset->Init(function.get(), input.get()));
        const auto raster = fullRaster(dataset.get());
        // The exception becomes a result code and is thrown again from that, as happens when
        // datasets are nested. The text must survive both conversions.
        function->onRead = [&] { check(guarded(fail)); };  // like a function that reads another one
        EXPECT_THAT(CallFailed(raster->Read(makePnt(0, 0).get(), makeBlock(1, 4, 3, rstPixelU8).get())).what(), testing::HasSubstr(reason));
    }
}

// With or without a save in between.
TEST(FunctionRasterDataset, HasNoPixelsBesideItsExtent) {
    const TemporaryFolder folder;
    const auto smooth = [](const auto& input) {
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        check(dataset->Init(makeObject<SmoothFunction>().get(), makeArguments({{L"Raster", Variant(input)}}).get()));
        return dataset;
    };
    // The value 0 stands for an image without a spatial reference, the other for one in a
    // projected system.
    for (const int32_t wkid : {0, 32633}) {
        const auto once = smooth(makeDataset({.columns = 3, .rows = 1, .type = rstPixelF32, .values = {0, 0, 9}, .wkid = wkid}));
        ComPtr<IDataset> saved;
        const BString name(String().Format(L"%d.tif", wkid));
        check(need<ISaveAs>(once)->SaveAs(name, openFolder(folder.path()).get(), L"TIFF"_bstr, &saved));
        // The means of 0 0 9 are 0, 9 / 3 = 3 and 9 / 2 = 4.5, as the edge pixels have one
        // neighbour less.
        EXPECT_EQ(pixels(once.get()), "0 3 4.5");
        // The second pass gives 3 / 2, 7.5 / 3 and 7.5 / 2. The first function could also compute
        // column 3, as 9; if that counted, the last pixel would be (3 + 4.5 + 9) / 3 = 5.5.
        EXPECT_EQ(pixels(smooth(once).get()), "1.5 2.5 3.75");
        EXPECT_EQ(pixels(smooth(saved).get()), "1.5 2.5 3.75");
    }
    const auto onOtherMap = [](const auto& dataset) {
        const auto raster = fullRaster(dataset.get());
        const auto grid = need<IRasterProps>(raster);
        ComPtr<IEnvelope> extent;
        check(need<IGeoDataset>(dataset)->get_Extent(&extent));
        check(extent->Project(spatialReference(3857).get()));
        // The grid is twice as wide and high as the dataset, so a margin without pixels surrounds
        // it.
        check(extent->Expand(2, 2, VARIANT_TRUE));
        check(grid->put_SpatialReference(spatialReference(3857).get()));
        check(grid->put_Extent(extent.get()));
        check(grid->put_Width(10));
        check(grid->put_Height(6));
        return pixels(raster.get());
    };
    const auto flat = makeDataset({.columns = 5, .rows = 3, .type = rstPixelF32, .left = 400000, .bottom = 5000000, .wkid = 32633,
                                   .value = [](int32_t, int32_t, int32_t) { return 9; }});
    // The mean of equal values changes nothing, so the two results can differ only in where pixels
    // are valid.
    EXPECT_EQ(onOtherMap(smooth(smooth(flat))), onOtherMap(flat));
}

TEST(FunctionRasterDataset, FindsRelativePathsInItsFolder) {
    const TemporaryFolder folder;
    // The second name contains a blank and a colon and must still be taken for a relative path.
    for (const char* name : {"a.tif", "map 1:50.tif"}) makeFile(folder / name, {.columns = 2, .rows = 1});
    const auto arguments = makeArguments({{L"Raster", Variant(L"map 1:50.tif")}});
    // The path is the value of a variable that is marked as a dataset, so the base folder has to
    // reach the value through the variable.
    const auto variableArguments = makeArguments({{L"Raster", Variant(makeVariable(L"v", Variant(L"a.tif"), true))}});
    const auto functionTemplate = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    functionTemplate->put_Function(create<IRasterFunction>(CLSID_IdentityFunction).get());
    functionTemplate->put_Arguments(variableArguments.get());
    // The innermost template names its input "Image" but has no value for it; the third case below
    // supplies one from the template around it.
    const auto inner = makeTemplate(query<IUnknown>(makeVariable(L"Image", {}, true)));
    const std::pair<ComPtr<IRasterFunction>, ComPtr<IUnknown>> cases[] = {
        {create<IRasterFunction>(CLSID_IdentityFunction), query<IUnknown>(arguments)},
        {query<IRasterFunction>(functionTemplate), nullptr},
        {templateAround(templateAround(inner, {{L"Image", Variant(L"a.tif")}}), {}), query<IUnknown>(makeArguments({}))}};
    for (const auto& [function, values] : cases) {
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        ComPtr<IArray> sources;
        int32_t count = 0;
        need<IBasePathSupport>(dataset)->put_BasePath(BString(String(folder.path().c_str())));
        ASSERT_EQ(dataset->Init(function.get(), values.get()), S_OK);
        EXPECT_EQ(pixels(dataset.get()), "0 1");
        check(dataset->get_SourceDatasets(&sources));
        sources->get_Count(&count);
        // The sources must be found by the same base path as the pixels; a path that cannot be
        // opened would leave the list empty.
        EXPECT_EQ(count, 1);
        // Simplify changes the function tree, and the relative paths must still lead to the same
        // files afterwards.
        check(Simplify(dataset.get()));
        EXPECT_EQ(pixels(dataset.get()), "0 1");
    }
}

TEST(FunctionRasterDataset, FindsTheInputsBesideItsFile) {
    const TemporaryFolder folder;
    const Variant path(L"a.tif");
    const auto variable = query<IUnknown>(makeVariable(L"v", path, true));
    const auto identity = create<IRasterFunction>(CLSID_IdentityFunction);
    std::filesystem::create_directory(folder / "old");
    makeFile(folder / "old/a.tif", {.columns = 2, .rows = 1});
    // The same relative path in four places: directly in the arguments, in a variable there, in a
    // template's variable, and in one two templates deep.
    const std::pair<ComPtr<IRasterFunction>, ComPtr<IUnknown>> cases[] = {
        {identity, query<IUnknown>(makeArguments({{L"Raster", path}}))},
        {identity, query<IUnknown>(makeArguments({{L"Raster", Variant(variable)}}))},
        {makeTemplate(variable), nullptr},
        {makeTemplate(query<IUnknown>(makeTemplate(variable))), nullptr}};
    int32_t count = 0;
    const auto saveNext = [&](const ComPtr<IRasterFunction>& function, IUnknown* arguments) {
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        need<IBasePathSupport>(dataset)->put_BasePath(BString(String((folder / "old").c_str())));
        EXPECT_EQ(dataset->Init(function.get(), arguments), S_OK) << count;
        // The file number comes from `count`, which rises with each save. Inner datasets get even
        // numbers and the datasets around them odd ones.
        save(dataset.get(), folder / "old" / (std::to_string(count++) + ".wvf"));
        return dataset;
    };
    for (const auto& [function, arguments] : cases)
        saveNext(identity, makeArguments({{L"Raster", Variant(saveNext(function, arguments.get()))}}).get());
    const std::filesystem::path here = std::filesystem::relative(folder / "old/a.tif");  // depends on the current folder of the process
    saveNext(identity, makeArguments({{L"Raster", Variant(String(here.c_str()))}}).get());
    // This path leads to the image from the current folder of the process, not from that of the
    // file. It is checked before the move, and the loop below leaves its file out.
    EXPECT_EQ(pixels(openPath(folder / "old" / (std::to_string(count - 1) + ".wvf")).get()), "0 1");
    // After the renaming no path through "old" exists any more, so an absolute path kept in one of
    // the files would fail.
    std::filesystem::rename(folder / "old", folder / "new");
    for (int32_t i = 0; i < count - 1; ++i) {
        SCOPED_TRACE(i);
        const auto read = openPath(folder / "new" / (std::to_string(i) + ".wvf"));
        EXPECT_EQ(pixels(read.get()), "0 1");
        // The name is stored and read once more as well, since it carries its own record of the
        // folder.
        EXPECT_EQ(pixels(opened(stored(fullName(read.get())).get()).get()), "0 1");
    }
}

TEST(FunctionRasterDataset, KeepsItsInputsWhenItIsSavedElsewhere) {
    const TemporaryFolder folder;
    for (const int year : {2023, 2024}) {
        const std::filesystem::path yearFolder = folder / "project" / std::to_string(year);
        std::filesystem::create_directories(yearFolder);
        // Both folders have an image of the same name, with the value 23 or 24. A dataset that
        // takes the image beside its new file instead of its own input shows 24.
        makeFile(yearFolder / "b4.tif", {.columns = 1, .rows = 1, .value = [=](int32_t, int32_t, int32_t) { return year - 2000; }});
    }
    // The setters are used without a base path, so the relative path begins at the folder where
    // the file is first saved.
    const auto saveNew = [&](const ComPtr<IRasterFunction>& function, IUnknown* arguments, const std::string& file) {
        const auto newDataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        newDataset->put_Function(function.get());
        newDataset->put_Arguments(arguments);
        save(newDataset.get(), folder / "project" / file);
    };
    const auto identity = create<IRasterFunction>(CLSID_IdentityFunction);
    const auto variable = makeVariable(L"v", Variant(L"b4.tif"), true);
    const std::pair<ComPtr<IRasterFunction>, ComPtr<IUnknown>> cases[] = {
        {identity, query<IUnknown>(makeArguments({{L"Raster", Variant(L"b4.tif")}}))}, {makeTemplate(query<IUnknown>(variable)), nullptr}};
    std::vector<std::string> files;
    for (const auto& [function, arguments] : cases) {
        // The number of files saved so far makes the endings differ: 0 for the first case and 3
        // for the second.
        const std::string end = std::to_string(files.size()) + ".wvf";
        saveNew(function, arguments.get(), "2023/chain" + end);
        // The file is opened by a path relative to the current folder; the base folder taken from
        // it has to hold for the files written elsewhere.
        const auto read = openPath(std::filesystem::relative(folder / "project/2023" / ("chain" + end)));
        const auto outer = compute(CLSID_IdentityFunction, {{L"Raster", Variant(read)}});
        // The dataset itself moves to the other year; one built on it is saved both there and
        // beside the input.
        for (const auto& [dataset, name] : {std::pair{read, "2024/chain"}, {outer, "2024/outer"}, {outer, "2023/outer"}}) {
            files.push_back(name + end);
            save(dataset.get(), folder / "project" / files.back());
        }
        ComPtr<IRasterFunction> step;
        check(need<IFunctionRasterDataset>(read)->get_Function(&step));
        // Only the second case has a template as its function. It was read from 2023 and keeps
        // that base folder when a new template in 2024 takes it over.
        if (!query<IFunctionTemplate>(step)) continue;
        files.push_back("2024/further" + end);
        saveNew(makeTemplate(query<IUnknown>(step)), nullptr, files.back());
    }
    for (const std::string& file : files) EXPECT_EQ(pixels(openPath(folder / "project" / file).get()), "23") << file;
    // The absolute folders in the files are now wrong, but "../2023" from moved/2024 still leads
    // to moved/2023.
    std::filesystem::rename(folder / "project", folder / "moved");
    for (const std::string& file : files) EXPECT_EQ(pixels(openPath(folder / "moved" / file).get()), "23") << file;
}

TEST(FunctionRasterDataset, KnowsItsInputBehindDatasetsThatItMeetsTwice) {
    const auto inner = compute(CLSID_IdentityFunction, {{L"Raster", Variant(makeDataset())}});
    const auto functionTemplate = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    functionTemplate->put_Function(create<IRasterFunction>(CLSID_IdentityFunction).get());
    // The inner dataset is met twice before the variable. A walk that ended at the second meeting
    // would miss the argument that comes after it.
    functionTemplate->put_Arguments(makeArguments({{L"First", Variant(inner)}, {L"Second", Variant(inner)},
                                                   {L"Raster", Variant(makeVariable(L"Raster", {}, true))}}).get());
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(dataset->Init(query<IRasterFunction>(functionTemplate).get(),
                        makeArguments({{L"Raster", Variant(makeDataset({.columns = 2, .rows = 1}))}}).get()));
    ComPtr<IArray> sources;
    int32_t count = 0;
    check(dataset->get_SourceDatasets(&sources));
    sources->get_Count(&count);
    EXPECT_EQ(count, 3);  // the inner one, its input, and its own
}

// A path is equivalent to the dataset at that location.
TEST(FunctionRasterDataset, TakesPathsForDatasets) {
    const TemporaryFolder folder;
    const String path((folder / "a.tif").c_str());
    check(need<IRasterKeyProperties>(makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 2}))->SetProperty(L"SensorName"_bstr,
            Variant(L"Eye")));
    // The same image as a path, as a variable that holds the path, and as an opened dataset; the
    // expectations in the loop are the same for the three.
    for (const Variant& input : {Variant(path), Variant(makeVariable(L"v", Variant(path), true)), Variant(openDataset(folder / "a.tif"))}) {
        const auto dataset = compute(CLSID_IdentityFunction, {{L"Raster", input}});
        Variant value;
        BString name;
        ComPtr<IArray> sources;
        ComPtr<IStringArray> files;
        int32_t count = 0;
        EXPECT_EQ(pixels(dataset.get()), "0 1 | 100 101");
        need<IRasterKeyProperties>(dataset)->GetProperty(L"SensorName"_bstr, value.Out());
        EXPECT_EQ(value, Variant(L"Eye"));
        check(need<IDataset>(bandOf(dataset.get(), 1))->get_Name(&name));
        // The name of the second band comes from the opened image: a path as such has no bands.
        EXPECT_EQ(name, BString(L"Band_2"));
        check(dataset->get_SourceDatasets(&sources));
        sources->get_Count(&count);
        EXPECT_EQ(count, 1);
        check(need<IRasterDatasetInfo>(dataset)->get_FileList(&files));
        files->get_Count(&count);
        EXPECT_GE(count, 1);
        ComPtr<IUnknown> arguments;
        ComPtr<IStringArray> argumentFiles;
        check(dataset->get_Arguments(&arguments));
        EXPECT_EQ(need<IRasterFunctionArguments>(arguments)->get_FileList(&argumentFiles), S_OK);
        need<IRasterFunctionArguments>(arguments)->GetValue(L"Raster"_bstr, value.Out());
        // Opening the path must not replace it in the caller's set, or the set would no longer be
        // saved as a path.
        EXPECT_EQ(value, input);  // the argument set remains unchanged
    }
}

// Whichever template specifies that a path is a dataset.
TEST(FunctionRasterDataset, ListsTheFilesThatInnerTemplatesRead) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    const Variant path(String((folder / "a.tif").c_str()));
    // These variables are marked as datasets; "Picture" below is not, so a path given for it is
    // plain text until another template uses it as a raster.
    const auto image = query<IUnknown>(makeVariable(L"Image", {}, true)), input = query<IUnknown>(makeVariable(L"Raster", {}, true));
    const Variant picture(makeVariable(L"Picture"));
    const std::pair<const char*, ComPtr<IRasterFunction>> cases[] = {
        {"hands the caller's on", templateAround(makeTemplate(image), {})},
        {"gives a path", templateAround(makeTemplate(image), {{L"Image", path}})},
        {"gives a variable for any value", templateAround(makeTemplate(input), {{L"Raster", picture}})},
        {"is an argument", makeTemplate(query<IUnknown>(templateAround(makeTemplate(image), {{L"Image", picture}})))}};
    for (const auto& [what, outer] : cases) {
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        ComPtr<IStringArray> files;
        int32_t count = 0;
        // The same arguments serve the four cases, and each template takes from them what its
        // variables name.
        ASSERT_EQ(dataset->Init(outer.get(), makeArguments({{L"Image", path}, {L"Picture", path}}).get()), S_OK) << what;
        EXPECT_EQ(pixels(dataset.get()), "0 1") << what;
        check(need<IRasterDatasetInfo>(dataset)->get_FileList(&files));
        files->get_Count(&count);
        // The file must be listed once: not left out where only an inner variable marks it as a
        // dataset, and not repeated.
        EXPECT_EQ(count, 1) << what;
    }
}

TEST(FunctionRasterDataset, ServesManyThreads) {
    // The remainder stays below 251, so the values fit into the bytes that are read.
    const auto value = [](int32_t column, int32_t row, int32_t band) { return double((column + 3 * row + 7 * band) % 251); };
    const auto image = makeDataset({.columns = 256, .rows = 256, .bands = 2, .value = value});
    const auto dataset = compute(CLSID_ExtractBandFunction, {{L"Raster", Variant(image)}, {L"Bands", longs({1, 0})}});
    // The threads count failures in one atomic number, which is checked after they have been
    // joined.
    std::atomic<int32_t> wrong = 0;
    std::vector<std::thread> threads;
    for (int32_t thread = 0; thread < 8; ++thread) threads.emplace_back([&, thread] {
        // Each thread has its own raster and block, while the dataset behind them is shared.
        const auto raster = defaultRaster(bandOf(dataset.get(), thread % 2).get());
        const auto block = makeBlock(1, 64, 64, rstPixelU8);
        for (int32_t i = 0; i < 100; ++i) {
            // The corner is at most 189, and with 64 columns and rows the block ends at 252 or
            // before, inside the 256 cells of the image.
            const int32_t left = (i * 37 + thread * 11) % 190, top = (i * 53) % 190;
            if (FAILED(raster->Read(makePnt(left, top).get(), block.get()))) ++wrong;
            const auto* const read = planeOf(block.get(), 0).as<uint8_t>();
            // Element 65 of a block 64 wide is row 1, column 1. The function swaps the bands, so
            // the dataset's band 0 is the image's band 1.
            if (read[65] != value(left + 1, top + 1, 1 - thread % 2)) ++wrong;
            // Every thread refreshes the shared dataset four times, at i = 0, 25, 50 and 75, while
            // the others are reading.
            if (i % 25 == 0 && FAILED(need<IFunctionRasterDatasetRefresh>(dataset)->Refresh())) ++wrong;
        }
    });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST(FunctionRasterDataset, ReadsSideBySideWhereTheFunctionCan) {
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    const auto function = makeObject<MeetingFunction>();
    check(dataset->Init(function.get(), makeArguments({{L"Raster", Variant(makeDataset())}}).get()));
    // Each reader returns only when the other one has started. If the dataset let one read at a
    // time, the first would fail after its 20 seconds.
    EXPECT_EQ(runWorkers(2, 2, [&](int64_t, int32_t) {
        return fullRaster(dataset.get())->Read(makePnt(0, 0).get(), makeBlock(1, 4, 3, rstPixelU8).get());
    }), S_OK);
}

TEST(FunctionRasterDataset, RingsOfDatasetsFailOnEveryThread) {
    const auto input = makeDataset();
    // The outcome depends on how the threads meet, so the ring is built and tested 50 times.
    for (int32_t round = 0; round < 50; ++round) {
        ComPtr<IFunctionRasterDataset> ring[2];
        for (auto& each : ring) each = compute(CLSID_IdentityFunction, {{L"Raster", Variant(input)}});
        // The setters do not bind, so each dataset can be given the other one; the ring is noticed
        // when the extent is asked for.
        for (size_t i = 0; i < 2; ++i) check(ring[i]->put_Arguments(query<IUnknown>(ring[1 - i]).get()));
        std::atomic<int32_t> waiting = 2;
        EXPECT_EQ(runWorkers(2, 2, [&](int64_t item, int32_t) {
            ComPtr<IEnvelope> extent;
            for (--waiting; waiting;) std::this_thread::yield();  // so that each has its own dataset when it comes to the other's
            // The result is turned round: an extent would be an error, because neither dataset has
            // pixels that do not depend on the other. Two threads that wait for each other would
            // never come here.
            return SUCCEEDED(need<IGeoDataset>(ring[item])->get_Extent(&extent)) ? E_FAIL : S_OK;
        }), S_OK);
        for (const auto& each : ring) each->put_Arguments(nullptr);  // releases the others
    }
}

TEST(FunctionRasterDataset, IsToldFromOtherObjects) {
    const auto dataset = compute(CLSID_IdentityFunction, {{L"Raster", Variant(makeDataset())}});
    const auto name = fullName(dataset.get());
    // The pointer is adopted without a further reference, so the one from QueryInterface is
    // released again at the end of the statement.
    const auto answers = [](IUnknown* object, const GUID& iid) {
        void* found = nullptr;
        object->QueryInterface(iid, &found);
        return bool(ComPtr<IUnknown>::adopt(static_cast<IUnknown*>(found)));
    };
    // Callers choose their way by the interfaces an object answers to. A dataset that also
    // answered as a name, a raster or an argument set would be handled as one.
    for (const GUID& iid :
         {IGdalDataset::iid, INativeRasterDataset::iid, IName::iid, IRaster2::iid, IPropertySet::iid, IArray::iid,
          IRasterFunctionArguments::iid, ISynchronizedDataset::iid, IPropertiesHolder::iid, IMultidimensionalDataset::iid})
        EXPECT_FALSE(answers(dataset.get(), iid));
    // The name must likewise not pass for the dataset itself, nor for the name of an ordinary
    // raster dataset.
    for (const GUID& iid : {IDataset::iid, IRasterDatasetName::iid}) EXPECT_FALSE(answers(name.get(), iid));
}

}
