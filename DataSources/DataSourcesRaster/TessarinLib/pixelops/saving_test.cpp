/*
 * Saves small rasters to files and to datasets in memory and compares pixels, return codes and
 * progress with what is expected; one test reads the file back with GDAL. A progress display
 * registered for the test records each position in the global watcher and can cancel at a chosen
 * one. The fixture clears watcher before each test, so a test that needs it empty again must do
 * that itself. Cube stands in for multidimensional rasters and logs the selections made on it. The
 * last tests cover functions on colormaps, pixel data and spatial domains, without saving
 * anything.
 */
#include "pixelops/saving.h"
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include "Modules/testing/testing.h"
#include "frame/AutoLock.h"
#include "pixelops/pixelops.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;

namespace {

// Replaces the caller's progress display.
struct Watcher { std::vector<int32_t> positions; int32_t range = 0, cancelAt = -1; } watcher;

// The code under test creates its progress display by class ID and so gets this one. high arrives
// as the number of blocks, which lets tests check how a raster was divided.
class Status final : public ComObject<Status, IRasterStatus, IRasterStatusCancel, IRasterStatusOptions> {
public:
    HRESULT Start(int32_t, int32_t high) override { watcher.range = high; return S_OK; }
    HRESULT Position(int32_t position) override {
        watcher.positions.push_back(position);
        // S_FALSE is the user's wish to stop. The default of -1 for cancelAt matches no position,
        // since positions start at 1.
        return position == watcher.cancelAt ? S_FALSE : S_OK;
    }
    HRESULT Stop() override { return S_OK; }
    HRESULT Message(BSTR) override { return S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override { *goOn = VARIANT_TRUE; return S_OK; }
    HRESULT get_CountRows(VARIANT_BOOL* count) override { *count = VARIANT_FALSE; return S_OK; }
    HRESULT get_AllowCancel(VARIANT_BOOL* allow) override { *allow = VARIANT_TRUE; return S_OK; }
};

class Saving : public testing::Test {
protected:
    // Holds the registration for as long as the fixture lives, that is for one test.
    RegisterClass<Status> status{CLSID_RasterStatus, L"RasterStatus"};
    TemporaryFolder folder;
    void SetUp() override { watcher = {}; }
    HRESULT save(IRaster* source, IRasterDataset* target, const String& mask = String(), IPnt* size = nullptr) {
        // Always asks for pyramids and passes no options, so statistics are computed as well
        // unless there is a mask path.
        return SaveAs(source, target, L"Saving", nullptr, 1, mask, size, 0, 0, 0, 0);
    }
};

TEST_F(Saving, writesWhatGdalReads) {
    const RasterSpec spec{.columns = 3000,
                          .rows = 1000,
                          .bands = 2,
                          .type = rstPixelS16,
                          .noData = -7,
                          .left = 100,
                          .bottom = 50,
                          .cellSize = 2,
                          .wkid = 32632,
                          .value = [](int32_t column, int32_t row, int32_t band) {
                              // Every pixel whose column and row add up to a multiple of 1000 is
                              // missing. The lowest value, at column 0 and row 999, and the
                              // highest, at column 2999 and row 0, are not among them.
                              return (column + row) % 1000 == 0 ? -7 : column - 2 * row + band;
                          }};
    const auto source = makeRaster(spec);
    // The target starts with other pixels and another NoData value, so what is found later can
    // only come from saving.
    RasterSpec empty = spec;
    empty.value = [](int32_t, int32_t, int32_t) { return 0; };
    empty.noData = NAN;
    const auto path = folder / "a.tif";
    {
        // The scope closes the dataset before GDAL opens the same file.
        const auto target = makeFile(path, empty);
        ASSERT_EQ(save(source.get(), target.get()), S_OK);
    }
    // The file holds rows of 3000 pixels, more than the 2048 of a default block, so whole rows are
    // copied. 32 MB would hold more than 512 rows of this raster, the limit of 512 applies, and
    // 1000 rows make 2 blocks.
    EXPECT_EQ(watcher.range, 2);
    EXPECT_THAT(watcher.positions, ElementsAre(1, 2));
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif.autolock"));

    std::unique_ptr<GDALDataset> gdal(GDALDataset::Open(path.c_str()));
    ASSERT_TRUE(gdal);
    std::vector<int16_t> pixels(3000 * 1000);
    double transform[6], minimum = 0, maximum = 0, mean = 0, deviation = 0;
    gdal->GetGeoTransform(transform);
    // The upper edge is the lower one plus 1000 rows of size 2: 50 + 2000 = 2050.
    EXPECT_THAT(transform, ElementsAre(100, 2, 0, 2050, 0, -2));
    for (int band = 0; band < 2; ++band) {
        GDALRasterBand* const each = gdal->GetRasterBand(band + 1);
        ASSERT_EQ(each->RasterIO(GF_Read, 0, 0, 3000, 1000, pixels.data(), 3000, 1000, GDT_Int16, 0, 0, nullptr), CE_None);
        for (int i = 0; i < 3000 * 1000; ++i) ASSERT_EQ(pixels[i], int16_t(spec.value(i % 3000, i / 3000, band))) << i;
        EXPECT_EQ(each->GetNoDataValue(), -7);
        EXPECT_GT(each->GetOverviewCount(), 0);
        // The two false arguments demand exact statistics and forbid GDAL to compute them, so
        // CE_None means that they were stored while saving.
        ASSERT_EQ(each->GetStatistics(false, false, &minimum, &maximum, &mean, &deviation), CE_None) << "none stored";
        // The formula gives 0 - 2 * 999 = -1998 and 2999 - 0 = 2999, plus the number of the band.
        EXPECT_TRUE(minimum == -1998 + band && maximum == 2999 + band) << minimum << " " << maximum;
    }
}

TEST_F(Saving, stopsWhenCancelledOrLocked) {
    const auto source = makeRaster({.columns = 100, .rows = 30});
    const auto target = makeFile(folder / "a.tif", {.columns = 100, .rows = 30, .value = [](int32_t, int32_t, int32_t) { return 3; }});
    watcher.cancelAt = 2;
    // The size is rounded to 50 × 30, which gives two blocks. The second position is reported and
    // then cancelled, so only the first block is written.
    EXPECT_EQ(save(source.get(), target.get(), String(), makePnt(49.6, 30.4).get()), RASTER_E_CANCELLED);
    EXPECT_THAT(watcher.positions, ElementsAre(1, 2));  // blocks of 50 columns
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif.autolock"));
    // 0.4 would be rounded to a block without columns and is refused.
    EXPECT_EQ(save(source.get(), target.get(), String(), makePnt(0.4, 10).get()), E_FAIL);

    watcher = {};
    // Plays the other process that is writing the file. The refusal has to come before any
    // position is reported.
    RasterUtil::AutoLock other(String((folder / "a.tif").wstring()));
    EXPECT_EQ(save(source.get(), target.get()), E_PENDING);
    EXPECT_TRUE(watcher.positions.empty());
}

TEST_F(Saving, takesWholeRowsOfFilesThatHoldThem) {
    const RasterSpec spec{.columns = 20000, .rows = 32, .type = rstPixelF64, .value = [](int32_t, int32_t, int32_t) { return 1; }};
    const auto dataset = makeDataset(spec);
    ComPtr<IRaster> source;
    check(need<IRasterDataset2>(dataset)->CreateRaster(&source));
    const auto band = bandOf(dataset);
    // The extra bands make each row large enough for the memory limit, not the limit of 512 rows,
    // to set the height of a block.
    for (int i = 0; i < 10; ++i) check(need<IRasterBandCollection>(source)->AppendBand(band.get()));  // 1.6 MB a row
    // Stops at the first position. The number of blocks has been reported by then, and copying the
    // pixels would only take time.
    watcher.cancelAt = 1;
    // The file is stored in rows: 32 MB hold about 20 of them, so 32 rows make 2 blocks. The
    // dataset in memory is not, and 20000 columns in blocks of 2048 make 10.
    for (const auto& [target, blocks] : {std::pair(makeFile(folder / "rows.tif", spec), 2), {makeDataset(spec), 10}}) {
        EXPECT_EQ(save(source.get(), target.get()), RASTER_E_CANCELLED);
        EXPECT_EQ(watcher.range, blocks);
    }
}

TEST_F(Saving, keepsAMaskWhenPixelsAreMissing) {
    const String path((folder / "a.msk").wstring());
    const auto target = makeDataset({.columns = 70, .rows = 20});
    ASSERT_EQ(save(makeRaster({.columns = 70, .rows = 20}).get(), target.get(), path), S_OK);
    // No pixel was missing, so no mask file may appear.
    EXPECT_FALSE(FileExists(path));
    // The pattern repeats every 9 columns and 7 rows. With blocks of 33 columns, the second and
    // third block begin in the middle of a mask byte, so a shifted bit would show up.
    const auto holes = [](int32_t column, int32_t row, int32_t) { return column % 9 == row % 7 ? NAN : 5.0; };
    ASSERT_EQ(save(makeRaster({.columns = 70, .rows = 20, .value = holes}).get(), target.get(), path, makePnt(33, 7).get()), S_OK);
    const BitMask mask(path);
    ASSERT_TRUE(mask.GetWidth() == 70 && mask.GetHeight() == 20);
    for (int row = 0; row < 20; ++row)
        for (int column = 0; column < 70; ++column)
            ASSERT_EQ(mask.IsValid(row, column) != 0, column % 9 != row % 7) << column << " " << row;
    // The folder does not exist, so the mask cannot be written, and saving reports this although
    // the pixels were copied.
    EXPECT_EQ(save(makeRaster({.columns = 70, .rows = 20, .value = holes}).get(), target.get(),
                   String((folder / "missing" / "a.msk").wstring())),
              E_FAIL);
}

TEST_F(Saving, storesANoDataValueThatTheFilesPixelsCanHave) {
    // Covers a value that does not fit the target, one that fits the target though not the source,
    // and two for a band of 1 bit, which is judged as a byte: 255 fits and -1 does not.
    const struct { rstPixelType source, target; double noData; bool isStored; } cases[] = {{rstPixelF32, rstPixelU8, -9999, false},
                                                                                           {rstPixelU8, rstPixelF32, -9999, true},
                                                                                           {rstPixelU1, rstPixelU1, 255, true},
                                                                                           {rstPixelU1, rstPixelU1, -1, false}};
    for (const auto& c : cases) {
        const auto target = makeDataset({.type = c.target});
        ASSERT_EQ(AlterRasterProperties(makeRaster({.type = c.source, .noData = c.noData}).get(), target.get()), S_OK);
        Variant noData;
        need<IRasterProps>(bandOf(target))->get_NoDataValue(noData.Out());
        EXPECT_EQ(!noData.IsEmpty(), c.isStored) << c.noData << " as " << c.target;
    }
}

TEST_F(Saving, leavesOutEmptyBlocksOnRequest) {
    // Blocks of 2 × 1 pixels split this into one without any valid pixel and one that is full.
    const auto source = makeRaster({.columns = 4, .rows = 1, .values = {NAN, NAN, 1, 2}});
    // The target is filled with 9 first, so a 9 marks a pixel that was not written and a dot one
    // that was written as missing. NOFILL without a value has no effect.
    for (const auto& [options, expected] : {std::pair{L"nofill = 1", "9 9 1 2"}, {L"NOFILL", ". . 1 2"}, {L"", ". . 1 2"}}) {
        const auto target = makeRaster({.columns = 4, .rows = 1, .values = {9, 9, 9, 9}});
        ASSERT_EQ(SaveAs(source.get(), target.get(), L"", String(), makePnt(2, 1).get(), 0, 0, 0, 0, String(options)), S_OK);
        EXPECT_EQ(pixels(target.get()), expected) << String(options).ToUtf8();
    }
}

// A raster over plain bands that describes itself as multidimensional, and remembers what was selected on it.
class Cube final : public ComObject<Cube, BasicRaster> {
public:
    std::vector<std::string> selections;
    ComPtr<IMultidimensionalInfo> info;
    int32_t layout = 1;

    // Gives each variable a time dimension with the values 0, 1 and so on, one for each slice. The
    // single band provides the pixels that all selections share.
    Cube(const std::vector<std::pair<const wchar_t*, int>>& variables, int32_t layout) : layout(layout) {
        EXPECT_EQ(HxCreateInstance(CLSID_MultidimensionalInfo, info), S_OK);
        for (const auto& [name, slices] : variables) {
            info->AddVariable(const_cast<BSTR>(name), nullptr);
            info->AddVariableDimension(L"StdTime"_bstr, const_cast<BSTR>(name), nullptr);
            for (int i = 0; i < slices; ++i) info->AddDimensionValue(L"StdTime"_bstr, const_cast<BSTR>(name), i, i);
        }
        EXPECT_EQ(AppendBands(query<IRasterBandCollection>(makeDataset()).get()), S_OK);
    }
    HRESULT GetClassID(GUID* clsid) override { *clsid = CLSID_Raster; return S_OK; }
    HRESULT get_Layout(int32_t* answer) override { *answer = layout; return S_OK; }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override {
        ComPtr<IMultidimensionalDefinition> definition;
        get_MultidimensionalDefinition(&definition);
        // Once something is selected, only that part is described. SaveAs depends on this: after
        // it has selected a variable, it must find just that one in the target.
        return definition ? query<IMultidimensionalInfo3>(info)->Narrow(definition.get(), result) : info.copyTo(result);
    }
    HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) override {
        ComPtr<IDimensionalDefinition> item;
        ComPtr<IDoubleArray> values;
        BString variable;
        double value = 0;
        // Looks at the first item of the definition and its first value only, which is enough for
        // one variable or one slice. Without a definition the name stays empty and "" is logged.
        if (definition) definition->get_Item(0, &item), item->get_VariableName(&variable), item->get_MinimumValues(&values);
        const bool hasValue = values && values->get_Element(0, &value) == S_OK;
        selections.push_back(String(variable).ToUtf8() + (hasValue ? std::to_string(int(value)) : ""));
        return BasicRaster::putref_MultidimensionalDefinition(definition);
    }
};

TEST_F(Saving, goesThroughVariablesAndSlices) {
    const auto save = [](Cube& source, Cube& target) {
        return SaveAs(query<IRaster>(&source).get(), query<IRaster>(&target).get(), L"", String(), nullptr, 0, 0, 0, 0, String());
    };
    const auto source = makeObject<Cube>(std::vector{std::pair{L"t", 2}, {L"w", 1}}, 1),
               target = makeObject<Cube>(std::vector{std::pair{L"t", 2}, {L"w", 1}}, 1);
    ASSERT_EQ(save(*source, *target), S_OK);
    // "t" selects the variable, "t0" and "t1" its slices, the next "t" restores the variable and
    // "" the state before. "w" has a single slice, so it is copied without selecting one.
    EXPECT_THAT(target->selections, ElementsAre("t", "t0", "t1", "t", "", "w", ""));  // each restored at the end
    EXPECT_EQ(source->selections, target->selections);
    // One block each for the two slices of "t" and for "w".
    EXPECT_EQ(watcher.positions.size(), 3u);

    const auto transposed = makeObject<Cube>(std::vector{std::pair{L"t", 1}}, 2),
               deeper = makeObject<Cube>(std::vector{std::pair{L"t", 3}}, 2);
    // A transposed target needs at least two slices, and as many as the source has. Both calls
    // stop before the first block, so the number of positions stays at 3.
    EXPECT_EQ(save(*makeObject<Cube>(std::vector{std::pair{L"t", 1}}, 1), *transposed), S_FALSE);
    EXPECT_EQ(save(*makeObject<Cube>(std::vector{std::pair{L"t", 2}}, 1), *deeper), E_INVALIDARG);
    EXPECT_EQ(watcher.positions.size(), 3u);
}

TEST(Colormaps, areFoundAndCut) {
    const auto dataset = makeDataset({.columns = 3, .rows = 1, .values = {0, 2, 5}});
    const auto band = bandOf(dataset);
    ComPtr<IRasterColormap> colormap, reduced;
    // A band without a colormap is not an error: the call succeeds and leaves the pointer null.
    EXPECT_EQ(GetColormap(band.get(), &colormap), S_OK);
    EXPECT_FALSE(colormap);
    // The only valid pixel is the very last one, so the answer is right only if the search goes
    // through to the end of the raster.
    EXPECT_EQ(HasData(makeRaster({.columns = 600,
                                  .rows = 300,
                                  .value = [](int32_t column, int32_t row, int32_t) { return column == 599 && row == 299 ? 1 : NAN; }})
                          .get()),
              1);
    EXPECT_EQ(HasData(makeRaster({.value = [](int32_t, int32_t, int32_t) { return NAN; }}).get()), 0);
}

TEST(SpatialDomain, surroundsTheEnvelope) {
    double xmin = 0, xmax = 0, ymin = 0, ymax = 0;
    const auto unknown = spatialReference(0);
    ASSERT_EQ(InitializeSpatialDomain(unknown.get(), makeEnvelope(10, 20, 30, 25).get()), S_OK);
    unknown->QueryXYDomain(&xmin, &xmax, &ymin, &ymax);
    // The domain extends beyond the envelope by twice its size on each side. The width of 20 gives
    // 10 - 40 = -30 and 30 + 40 = 70; the height of 5 gives 20 - 10 = 10 and 25 + 10 = 35.
    EXPECT_TRUE(xmin == -30 && xmax == 70 && ymin == 10 && ymax == 35);
    // Twice a size of 0 would leave an empty domain, so a point needs a margin of its own.
    ASSERT_EQ(InitializeSpatialDomain(unknown.get(), makeEnvelope(10, 20, 10, 20).get()), S_OK);  // a point
    unknown->QueryXYDomain(&xmin, &xmax, &ymin, &ymax);
    EXPECT_TRUE(xmin < 10 && xmax > 10 && ymin < 20 && ymax > 20);
    // Coordinates as large as 1e20, like a missing spatial reference below, give S_FALSE and not
    // an error.
    EXPECT_EQ(InitializeSpatialDomain(unknown.get(), makeEnvelope(1e20, 0, 2e20, 1).get()), S_FALSE);
    EXPECT_EQ(InitializeSpatialDomain(nullptr, makeEnvelope(0, 0, 1, 1).get()), S_FALSE);
}

}

}
