/*
 * Tests how the definition of a raster decides which slices, pixel types and value scales it shows
 * and saves. The first three tests use small fakes: SlicedRaster takes its information from a
 * Dataset, which hands out an Info, which in turn makes a Definition for each slice. The other two
 * write netCDF cubes with GDAL, select, clip or join rasters over them, and save the result. What
 * was saved is then read back, so they cover the whole path from definition to file.
 */
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// A selection with no items and just a slice index. The default of -1 makes it a definition that
// does not name a single slice, so the raster has to narrow its information.
class Definition : public ComObject<Definition, IMultidimensionalDefinition, ISingleRasterDefinition> {
public:
    explicit Definition(int32_t slice = -1) : slice(slice) {}
    HRESULT get_Count(int32_t* count) override { *count = 0; return S_OK; }
    HRESULT get_Item(int32_t, IDimensionalDefinition**) override { return E_NOTIMPL; }
    HRESULT Add(IDimensionalDefinition*) override { return E_NOTIMPL; }
    HRESULT get_SliceIndex(int32_t* index) override { *index = slice; return S_OK; }
    int32_t slice;
};

// Information about `count` slices; narrowed, about one.
class Info : public ComObject<Info, testing_support::PartialSlices, IClone> {
public:
    explicit Info(int32_t count) : count(count) {}
    HRESULT GetAllSlices(IArray** result) override {
        ComPtr<IArray> slices;
        HxCreateInstance(CLSID_ObjectArray, slices);
        // Each slice carries its position as its index, which lets a test see which one it got
        // back.
        for (int32_t i = 0; i < count; ++i) slices->Add(makeObject<Definition>(i)->asUnknown());
        return slices.copyTo(result);
    }
    // Ignores the definition and always leaves one slice; a count of 1 therefore shows that the
    // raster did narrow.
    HRESULT Narrow(IMultidimensionalDefinition*, IMultidimensionalInfo** narrowed) override {
        return ComPtr<IMultidimensionalInfo>(makeObject<Info>(1)).copyTo(narrowed);
    }
    HRESULT get_RasterCount(int32_t* result) override { *result = count; return S_OK; }
    HRESULT get_Layout(int32_t* result) override { *result = layout; return S_OK; }
    HRESULT put_Layout(int32_t value) override { layout = value; return S_OK; }
    // The copy has the same count but starts with layout 1 again, so another layout in a copy must
    // have been set there.
    HRESULT Clone(IClone** copy) override { return ComPtr<IClone>(makeObject<Info>(count)).copyTo(copy); }

    HRESULT Assign(IClone*) override { return E_NOTIMPL; }
    HRESULT IsEqual(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    int32_t count, layout = 1;
};

// Holds whatever information a test assigns, null included, and counts in `asked` how often it was
// requested, which makes caching visible.
class Dataset : public ComObject<Dataset, testing_support::PartialDataset, IMultidimensionalDataset> {
public:
    HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* value) override { info = value; return S_OK; }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override { ++asked; return info.copyTo(result); }
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override { *is = info ? VARIANT_TRUE : VARIANT_FALSE; return S_OK; }
    HRESULT ConstructQueryExpression(IMultidimensionalDefinition*, BSTR*) override { return E_NOTIMPL; }
    ComPtr<IMultidimensionalInfo> info;
    int32_t asked = 0;
};

// A BasicRaster whose dataset is chosen by the test. Its band comes from a different, plain
// dataset, so the slices are known only through get_RasterDataset.
class SlicedRaster : public ComObject<SlicedRaster, BasicRaster> {
public:
    explicit SlicedRaster(IRasterDataset* dataset) : dataset(dataset) {
        // One band of 32-bit floats gives the raster the pixel type that PacksValuesIntoPixels
        // expects.
        AppendBands(query<IRasterBandCollection>(makeDataset({.type = rstPixelF32})).get());
    }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_RasterDataset(IRasterDataset** result) override { return dataset.copyTo(result); }
    using BasicRaster::CopyMultidimensionalInfo;
    ComPtr<IRasterDataset> dataset;
};

// Starts at -1, which no raster should report, so a count that was never written stands out.
int32_t countOf(const ComPtr<SlicedRaster>& raster) {
    int32_t count = -1;
    raster->get_RasterCount(&count);
    return count;
}

// How a variable stores its values: value = pixel * scale + offset. With scale 0.01 and offset
// 250, a pixel of 100 means 251 in the given unit.
struct Packed { const char* name; double scale, offset; const char* unit; };

// Writes only the structure and the packing, no pixel values. Each variable takes two slices, one
// per time, so the second variable starts at slice 2. The file is closed when the function
// returns, before a test opens it.
void makeCube(const std::filesystem::path& path, const std::vector<Packed>& variables) {  // of 4 by 3 pixels at two times
    GDALAllRegister();
    const GDALDatasetUniquePtr file(
        GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    const auto root = file->GetRootGroup();
    const std::vector<std::shared_ptr<GDALDimension>> axes{root->CreateDimension("time", "", "", 2, nullptr),
                                                           root->CreateDimension("y", GDAL_DIM_TYPE_HORIZONTAL_Y, "", 3, nullptr),
                                                           root->CreateDimension("x", GDAL_DIM_TYPE_HORIZONTAL_X, "", 4, nullptr)};
    for (const auto& [name, scale, offset, unit] : variables) {
        const auto array = root->CreateMDArray(name, axes, GDALExtendedDataType::Create(GDT_Int16), nullptr);
        array->SetScale(scale);
        array->SetOffset(offset);
        array->SetUnit(unit);
    }
}

// Lists scale, offset and unit of each band, separated by bars. A band without packing gives 1 and
// 0, and an empty unit leaves its space behind, hence the two spaces in "1 0  | 0.1 -5 m/s".
std::string packingOf(const std::filesystem::path& path) {  // as other programs read it
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
    std::string text;
    for (GDALRasterBand* band : file->GetBands())
        text += CPLSPrintf("%s%g %g %s", text.empty() ? "" : " | ", band->GetScale(), band->GetOffset(), band->GetUnitType());
    return text;
}

// Changes the raster it is given and returns the same one, so each use needs a raster of its own.
ComPtr<IRaster> sliceOf(const ComPtr<IRaster>& raster, int32_t index) {
    ComPtr<IMultidimensionalDefinition> slice;
    check(need<IMultidimensionalRaster2>(raster)->get_Slice(index, &slice));
    check(need<IMultidimensionalRaster2>(raster)->putref_MultidimensionalDefinition(slice.get()));
    return raster;
}

// Selects by variable name only, which leaves both times in the selection. The name need not exist
// in the file; the last test depends on that. Like sliceOf, it changes the raster it is given.
ComPtr<IRaster> selected(const ComPtr<IRaster>& raster, const wchar_t* variable) {
    const auto selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    const auto item = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
    check(item->put_VariableName(BString(variable)));
    check(selection->Add(item.get()));
    check(need<IMultidimensionalRaster>(raster)->putref_MultidimensionalDefinition(selection.get()));
    return raster;
}

// The bands keep the order of the arguments, and a refused join ends the test through check.
ComPtr<IRaster> joined(std::initializer_list<ComPtr<IRaster>> rasters) {
    const auto result = create<IRaster>(CLSID_Raster);
    for (const auto& raster : rasters) check(need<IRasterBandCollection>(result)->AppendBands(need<IRasterBandCollection>(raster).get()));
    return result;
}

// Wraps the input in a function dataset with one further argument, so that a test can see what
// passes through a function.
ComPtr<IRasterDataset> computed(const GUID& function, const Variant& input, const wchar_t* name, const Variant& value) {
    ComPtr<IFunctionRasterDataset> dataset;
    check(CreateFunctionDataset(function, makeArguments({{L"Raster", input}, {name, value}}).get(), nullptr, &dataset));
    return need<IRasterDataset>(dataset);
}

// Returns the result of saving instead of checking it, because some tests expect a refusal. The
// name is fixed, so a later save in the same folder takes the place of the earlier one.
HRESULT save(const ComPtr<IRaster>& raster, const TemporaryFolder& folder, const wchar_t* format) {  // as "a.tif"
    ComPtr<IWorkspace> workspace;
    ComPtr<IDataset> saved;
    check(RasterUtil::OpenRasterWorkspace(String(folder.path().c_str()), &workspace));
    return need<IRasterBandCollection>(raster)->SaveAs(L"a.tif"_bstr, workspace.get(), BString(format), &saved);
}

}

TEST(BasicRasterMultidimensional, ShowsWhatItsDefinitionSelects) {
    const auto dataset = makeObject<Dataset>();
    dataset->info = makeObject<Info>(3);
    const auto raster = makeObject<SlicedRaster>(dataset.get());
    EXPECT_EQ(countOf(raster), 3);
    // Asked a second time on purpose, for the check of `asked` below.
    EXPECT_EQ(countOf(raster), 3);
    EXPECT_EQ(dataset->asked, 1);  // cached

    ComPtr<IMultidimensionalDefinition> slice;
    EXPECT_EQ(raster->get_Slice(2, &slice), S_OK);
    EXPECT_EQ(raster->get_Slice(3, &slice), S_FALSE);
    // Has the index -1, so the count is not simply 1 but comes from the narrowed information. This
    // also shows that the cached three slices were dropped.
    ASSERT_EQ(raster->putref_MultidimensionalDefinition(makeObject<Definition>().get()), S_OK);
    EXPECT_EQ(countOf(raster), 1);
    // Slice 2 existed before, but the narrowed list ends after slice 0.
    EXPECT_EQ(raster->get_Slice(2, &slice), S_FALSE);

    ComPtr<IArray> rasters;
    // Without a definition all three slices are back, and the last raster must select slice 2.
    raster->putref_MultidimensionalDefinition(nullptr);
    ASSERT_EQ(raster->CreateRasters(&rasters), S_OK);
    ComPtr<IUnknown> last;
    ASSERT_EQ(rasters->get_Element(2, &last), S_OK);
    ASSERT_EQ(query<IMultidimensionalRaster>(last)->get_MultidimensionalDefinition(&slice), S_OK);
    int32_t index = -1;
    query<ISingleRasterDefinition>(slice)->get_SliceIndex(&index);
    EXPECT_EQ(index, 2);
}

TEST(BasicRasterMultidimensional, PacksValuesIntoPixels) {
    const auto dataset = makeObject<Dataset>();
    dataset->info = makeObject<Info>(4);
    const auto raster = makeObject<SlicedRaster>(dataset.get());
    // 9 is the code of the 32-bit float type. Three values give 3 * 256 + 9 = 0x309, one value
    // keeps the plain type, and 0 takes the four slices of the dataset: 0x409.
    const struct { int32_t values; int32_t type; } cases[] = {{3, 0x309}, {1, rstPixelF32}, {0, 0x409}};
    for (const auto& c : cases) {
        ComPtr<IPixelBlock> block;
        rstPixelType type = rstPixelUnknown;
        ASSERT_EQ(raster->CreatePixelBlock(2, 2, c.values, &block), S_OK);
        block->get_PixelType(0, &type);
        EXPECT_EQ(type, c.type) << c.values;
    }
}

TEST(BasicRasterMultidimensional, IsPlainWithoutInformation) {
    const auto plain = makeObject<Dataset>(), target = makeObject<Dataset>();
    const auto raster = makeObject<SlicedRaster>(plain.get());
    VARIANT_BOOL is = VARIANT_TRUE;
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IMultidimensionalDefinition> slice;
    EXPECT_EQ(raster->get_IsMultidimensional(&is), S_OK);
    EXPECT_EQ(is, VARIANT_FALSE);
    EXPECT_EQ(raster->get_MultidimensionalInfo(&info), S_FALSE);
    // An error and not S_FALSE: there is no list of slices that the index could be past the end
    // of.
    EXPECT_EQ(raster->get_Slice(0, &slice), E_FAIL);
    EXPECT_EQ(raster->CopyMultidimensionalInfo(2, target.get()), S_OK);
    EXPECT_FALSE(target->info);

    // The same raster finds the information now, because the earlier null answer was not cached.
    plain->info = makeObject<Info>(2);
    EXPECT_EQ(raster->CopyMultidimensionalInfo(2, target.get()), S_OK);
    int32_t layout = 0;
    query<IMultidimensionalInfo3>(target->info)->get_Layout(&layout);
    EXPECT_EQ(layout, 2);
    // A plain dataset has no place for multidimensional information.
    EXPECT_EQ(raster->CopyMultidimensionalInfo(2, makeDataset().get()), E_INVALIDARG);
}

// Each band must be saved with its own scale, offset and unit, also after joining, clipping and
// selecting a slice.
TEST(BasicRasterMultidimensional, KeepsTheMeaningOfEachBandsValues) {
    const TemporaryFolder folder;
    // Slices 0 and 1 are heat at its two times, slices 2 and 3 are rain.
    makeCube(folder / "a.nc", {{"heat", 0.01, 250, "K"}, {"rain", 0.5, 3, "mm"}});
    makeCube(folder / "b.nc", {{"wind", 0.1, -5, "m/s"}});
    makeFile(folder / "plain.tif", {.type = rstPixelS16, .left = -0.5, .bottom = -2.5}).reset();
    const auto open = [&](const char* name) { return fullRaster(openDataset(folder / name).get()); };
    const auto clipped = [&](const ComPtr<IRaster>& raster) {
        // Covers 3 by 2 of the 4 by 3 pixels.
        const auto box = makeEnvelope(-0.5, -1.5, 2.5, 0.5, spatialReference(0).get());
        return computed(CLSID_ClipFunction, Variant(raster), L"Extent", Variant(box));
    };
    // Heat and wind show the first slice of their files by default; rain has to be selected as
    // slice 2.
    const auto heat = clipped(open("a.nc")), rain = clipped(sliceOf(open("a.nc"), 2)), wind = clipped(open("b.nc"));
    // The file without packing stands between, or before, packed bands to show that no band takes
    // over the packing of another. The last case selects slice 3 on top of the clipped heat and
    // must therefore get the packing of rain.
    const struct { ComPtr<IRaster> raster; std::string packing; } cases[] = {
        {joined({open("a.nc"), open("b.nc")}), "0.01 250 K | 0.1 -5 m/s"},
        {joined({fullRaster(heat.get()), open("plain.tif"), fullRaster(wind.get())}), "0.01 250 K | 1 0  | 0.1 -5 m/s"},
        {joined({open("plain.tif"), fullRaster(rain.get()), fullRaster(heat.get())}), "1 0  | 0.5 3 mm | 0.01 250 K"},
        {sliceOf(fullRaster(heat.get()), 3), "0.5 3 mm"}};
    for (const auto& [raster, packing] : cases)
        for (const wchar_t* format : {L"TIFF", L"COG"}) {
            ASSERT_EQ(save(raster, folder, format), S_OK) << packing;
            EXPECT_EQ(packingOf(folder / "a.tif"), packing);
        }
    // Has exactly the size and position of the clipped raster, as CopyRasterDataset writes into an
    // existing dataset. The packing has to arrive this way too, not only through SaveAs.
    const auto copy = makeFile(folder / "copy.tif", {.columns = 3, .rows = 2, .type = rstPixelS16, .left = -0.5, .bottom = -1.5});
    ASSERT_EQ(need<IRasterDatasetImpl>(rain)->CopyRasterDataset(copy.get()), S_OK);
    ASSERT_EQ(need<IRasterDataset3>(copy)->RefreshRasterBlocks(), S_OK);
    EXPECT_EQ(packingOf(folder / "copy.tif"), "0.5 3 mm");
}

TEST(BasicRasterMultidimensional, RefusesToSaveBandsThatShowNothing) {
    const TemporaryFolder folder;
    makeCube(folder / "a.nc", {{"heat", 1, 0, ""}});
    makeCube(folder / "b.nc", {{"wind", 1, 0, ""}});
    const auto a = fullRaster(openDataset(folder / "a.nc").get()), b = fullRaster(openDataset(folder / "b.nc").get());
    const auto nothing = selected(fullRaster(openDataset(folder / "a.nc").get()), L"snow");
    // Neither file has this variable, so both bands are without content.
    EXPECT_EQ(save(selected(joined({a, b}), L"snow"), folder, L"TIFF"), E_INVALIDARG);
    // Only the second file has wind; one band with content is enough for saving.
    EXPECT_EQ(save(selected(joined({a, b}), L"wind"), folder, L"TIFF"), S_OK);
    EXPECT_EQ(save(nothing, folder, L"TIFF"), E_INVALIDARG);
    // The constant function uses only its grid.
    const auto constant = fullRaster(computed(CLSID_ConstantFunction, Variant(nothing), L"Constant", Variant(7)).get());
    // Its input shows nothing, but the function takes only columns, rows and position from it, so
    // there are pixels to save.
    ASSERT_EQ(save(constant, folder, L"TIFF"), S_OK);
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "7 7 7 7 / 7 7 7 7 / 7 7 7 7");
}

}
