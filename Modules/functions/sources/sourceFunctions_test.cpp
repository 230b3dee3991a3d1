/*
 * Tests functions that read their pixels from a file or compute them with a script, using files
 * written on the spot with GDAL's multidimensional API. Pixel values count up from a different
 * start in each variable, so the text from pixels() tells which variable and which slice was read.
 * One helper writes such a file and another opens it with a variable suffix; the last two tests
 * check error codes and how script paths are saved.
 */
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <fstream>
#include <sstream>
#include "Modules/testing/testing.h"
#include "functions/functions.h"
#include "paths/FunctionTemplates.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// "ice" with two times and "temp" with two times and two depths on one grid of 3 by 2, "shore" on another. Pixels count up from a value on.
void makeScientificFile(const char* driver, const std::filesystem::path& path) {
    GDALAllRegister();
    // Owned here so that the file is closed, and with it completely written, before the function
    // returns and a test opens it.
    const GDALDatasetUniquePtr dataset(
        GetGDALDriverManager()->GetDriverByName(driver)->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    const auto root = dataset->GetRootGroup();
    const auto type = GDALExtendedDataType::Create(GDT_Float64);
    // Writes an axis in two parts: a dimension, which has just a size, and a one-dimensional array
    // of the same name with its coordinates. Linking them at the end tells readers that the array
    // holds the positions along the dimension.
    const auto axis = [&](const char* name, const char* kind, const char* unit, std::vector<double> values) {
        const auto dimension = root->CreateDimension(name, kind, "", values.size(), nullptr);
        const auto array = root->CreateMDArray(name, {dimension}, type, nullptr);
        array->SetUnit(unit);
        const GUInt64 start = 0;
        const size_t count = values.size();
        array->Write(&start, &count, nullptr, nullptr, type, values.data());
        dimension->SetIndexingVariable(array);
        return dimension;
    };
    const auto variable = [&](const char* name, const std::vector<std::shared_ptr<GDALDimension>>& dimensions, double first) {
        std::vector<GUInt64> start(dimensions.size());
        std::vector<size_t> count;
        size_t total = 1;
        // Multiplies the sizes while it collects them: temp gives 2 * 2 * 2 * 3 = 24 values, 0 to
        // 23.
        for (const auto& dimension : dimensions) total *= count.emplace_back(size_t(dimension->GetSize()));
        std::vector<double> values(total);
        // The last dimension varies fastest, so one slice of 3 by 2 takes 6 values in a row. The
        // temp slice at the second time and second depth starts at 12 + 6 = 18.
        for (size_t i = 0; i < total; ++i) values[i] = first + double(i);
        const auto array = root->CreateMDArray(name, dimensions, type, nullptr);
        array->Write(start.data(), count.data(), nullptr, nullptr, type, values.data());
    };
    const auto time = axis("time", GDAL_DIM_TYPE_TEMPORAL, "days since 2000-01-01", {1, 2});
    const auto depth = axis("depth", GDAL_DIM_TYPE_VERTICAL, "m", {0, 10});
    const auto y = axis("y", GDAL_DIM_TYPE_HORIZONTAL_Y, "degrees_north", {20, 10});
    const auto x = axis("x", GDAL_DIM_TYPE_HORIZONTAL_X, "degrees_east", {5, 15, 25});
    const auto fineY = axis("fineY", GDAL_DIM_TYPE_HORIZONTAL_Y, "degrees_north", {20, 15, 10});
    variable("ice", {time, y, x}, 100);
    variable("temp", {time, depth, y, x}, 0);
    variable("shore", {fineY, x}, 50);
}

ComPtr<IFunctionRasterDataset> open(const std::filesystem::path& path, const wchar_t* variables, IPropertySet* properties = nullptr) {
    ComPtr<IFunctionRasterDataset> dataset;
    check(CreateMultidimensionalDataset(String816(path.c_str()) + variables, nullptr, properties, &dataset));
    return dataset;
}

}

TEST(MultidimensionalFunction, ReadsTheVariablesNamedInThePath) {
    for (const auto& [driver, name] : {std::pair("netCDF", "a.nc"), {"Zarr", "a.zarr"}}) {
        SCOPED_TRACE(driver);
        const TemporaryFolder folder;
        makeScientificFile(driver, folder / name);
        const auto dataset = open(folder / name, L"#temp");
        EXPECT_EQ(pixels(dataset.get()), "0 1 2 / 3 4 5");
        EXPECT_EQ(pixels(stored(dataset).get()), "0 1 2 / 3 4 5");
        // With no variable named, the pixels are those of ice, the first one written, at its first
        // time.
        EXPECT_EQ(pixels(open(folder / name, L"").get()), "100 101 102 / 103 104 105");
        EXPECT_EQ(pixels(open(folder / name, L"#shore").get()), "50 51 52 / 53 54 55 / 56 57 58");

        ComPtr<IFunctionRasterDataset> above;  // a slice selected on it is also selected in the file
        check(CreateFunctionDataset(CLSID_IdentityFunction, dataset.get(), nullptr, &above));
        const auto raster = fullRaster(above.get());
        const auto selecting = need<IMultidimensionalRaster2>(raster);
        ComPtr<IMultidimensionalInfo> info;
        ComPtr<IArray> slices;
        ComPtr<IUnknown> slice;
        int32_t count = 0;
        ASSERT_EQ(selecting->get_MultidimensionalInfo(&info), S_OK);
        query<IMultidimensionalInfo2>(info)->GetAllSlices(&slices);
        slices->get_Count(&count);
        EXPECT_EQ(count, 4);
        // Index 3 is the last of 2 * 2 slices, and 3 * 6 = 18 is its first pixel. The identity
        // function must pass the selection down to its input for these pixels to appear.
        slices->get_Element(3, &slice);
        selecting->putref_MultidimensionalDefinition(query<IMultidimensionalDefinition>(slice).get());
        EXPECT_EQ(pixels(raster.get()), "18 19 20 / 21 22 23");
    }
}

// Statistics in the file are those of one slice.
TEST(MultidimensionalFunction, LetsEachSliceBeStretchedByItsOwnRange) {
    const TemporaryFolder folder;
    makeScientificFile("netCDF", folder / "a.nc");
    const auto input = openDataset(folder / "a.nc");
    // Both passes share one input, so the pass without statistics has to come first.
    for (const bool isMeasured : {false, true}) {
        if (isMeasured) check(need<IDatasetStatistics>(input)->ComputeStatistics(0));
        ComPtr<IFunctionRasterDataset> stretched;
        ComPtr<IArray> rasters;
        int32_t count = 0;
        check(CreateFunctionDataset(CLSID_StretchFunction,
                                    makeArguments({{L"Raster", Variant(input)}, {L"OutputMaximum", Variant(100)}}).get(), nullptr,
                                    &stretched));
        // The first slice of ice runs from 100 to 105, so each step of 1 becomes 20: 102 gives
        // (102 - 100) / 5 * 100 = 40.
        EXPECT_EQ(pixels(stretched.get()), "0 20 40 / 60 80 100");
        check(need<IMultidimensionalRasterDataset>(stretched)->CreateRasters(&rasters));
        rasters->get_Count(&count);
        // Two slices of ice and four of temp; shore adds none.
        EXPECT_EQ(count, 6);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> raster;
            check(rasters->get_Element(i, &raster));
            // Every slice spans 5, whatever its start. With one range for all of temp, 0 to 23,
            // its last slice would start near 78 instead of 0.
            EXPECT_EQ(pixels(need<IRaster>(raster).get()), "0 20 40 / 60 80 100") << i;
        }
    }
}

TEST(MultidimensionalFunction, ShowsSlicesAsBandsAndTakesAReference) {
    const TemporaryFolder folder;
    makeScientificFile("netCDF", folder / "a.nc");
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    // With this set, the two times of ice become two bands, separated by a bar below, and the
    // dataset no longer offers its multidimensional interface.
    properties->SetProperty(L"DisableND"_bstr, Variant(true));
    properties->SetProperty(L"SpatialReference"_bstr, Variant(L"EPSG:32633"));
    const auto dataset = open(folder / "a.nc", L"#ice", properties.get());
    EXPECT_EQ(pixels(dataset.get()), "100 101 102 / 103 104 105 | 106 107 108 / 109 110 111");
    EXPECT_FALSE(query<IMultidimensionalDataset>(dataset));
    const auto second = fullRaster(dataset.get());
    need<IRasterBandCollection>(second)->Remove(0);
    EXPECT_EQ(pixels(second.get()), "106 107 108 / 109 110 111");
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> extent;
    int32_t code = 0;
    query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
    query<IGeoDataset>(dataset)->get_Extent(&extent);
    ASSERT_TRUE(reference);
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 32633);
    // Coordinates are cell centres 10 apart, so the edges lie 5 further out: x from 5 - 5 = 0 to
    // 25 + 5 = 30, y from 5 to 25. Giving another reference does not change these numbers.
    EXPECT_EQ(extentText(extent.get()), "0 5 30 25");
}

TEST(SourceFunctions, TellWhatTheyCannotDo) {
    const TemporaryFolder folder;
    makeScientificFile("netCDF", folder / "a.nc");
    const String file = String816((folder / "a.nc").c_str());
    ComPtr<IFunctionRasterDataset> dataset;
    EXPECT_EQ(CreateMultidimensionalDataset(L"/missing.nc", nullptr, nullptr, &dataset), HRESULT(0x80048018));
    EXPECT_EQ(CreateMultidimensionalDataset(file + L"#wind", nullptr, nullptr, &dataset), E_INVALIDARG);
    EXPECT_EQ(CreateWCSDataset(L"http://a/wcs", nullptr, nullptr, &dataset), HRESULT(0x80048018));

    const auto script = create<IPythonAdapterFunctionArguments>(CLSID_PythonAdapterFunctionArguments);
    const auto function = create<IRasterFunction>(CLSID_PythonAdapterFunction);
    // No base path is set yet, so the relative path leads nowhere.
    EXPECT_EQ(script->put_ModulePath(L"missing.py"_bstr), HRESULT(0x80048269));
    query<IBasePathSupport>(script)->put_BasePath(BString(String816(folder.path().c_str())));
    // Accepted because the file now exists under the base path; that it holds no script does not
    // matter before Bind.
    EXPECT_EQ(script->put_ModulePath(L"a.nc"_bstr), S_OK);
    EXPECT_EQ(function->Bind(script.get()), HRESULT(0x800482A6));
    // Without the block, Bind gets further and fails for another reason, hence the different code.
    query<IRasterFunctionArguments>(script)->PutValue(L"BlockUntrustedModules"_bstr, Variant(false));
    EXPECT_EQ(function->Bind(script.get()), HRESULT(0x8004828F));
}

// In another installation, the functions are in another folder.
TEST(SourceFunctions, SaveScriptsByTheirPlaceAmongTheFunctions) {
    const TemporaryFolder folder;
    const String home = RasterUtil::GetRasterFunctionsHome();
    for (const wchar_t* format : {L"xml", L"json", L"binary"}) {
        const auto script = create<IPythonAdapterFunctionArguments>(CLSID_PythonAdapterFunctionArguments);
        const auto whole = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
        script->put_ModulePath(BString(home + L"/scripts/own.py"));
        check(whole->put_Function(create<IRasterFunction>(CLSID_PythonAdapterFunction).get()));
        check(whole->put_Arguments(script.get()));
        const auto path = folder / "saved.rft";
        ASSERT_EQ(RasterUtil::SaveRasterFunction(query<IRasterFunction>(whole).get(), format, String816(path.c_str())), S_OK);
        std::ostringstream text;
        text << std::ifstream(path, std::ios::binary).rdbuf();
        std::string letters = text.str();
        // Wide characters put a zero byte beside each Latin letter; without those bytes, one
        // search serves text in either encoding.
        std::erase(letters, '\0');
        EXPECT_NE(letters.find("[functions]"), std::string::npos) << String(format).ToUtf8();
        EXPECT_EQ(letters.find(home.ToUtf8()), std::string::npos) << String(format).ToUtf8();
        BString kept;
        // Saving must not alter the arguments themselves, which keep the full path.
        script->get_ModulePath(&kept);
        EXPECT_EQ(String(kept), home + L"/scripts/own.py");
    }
}

}
