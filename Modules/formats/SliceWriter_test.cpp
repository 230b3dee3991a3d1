// A raster with slices becomes a file with slices, however it is seen.
#include <cmath>
#include <complex>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <set>
#include <sstream>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include "Modules/testing/patientTracker.h"
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

using Axes = std::vector<std::shared_ptr<GDALDimension>>;
using Group = std::shared_ptr<GDALGroup>;

// The empty list of dimensions makes the attribute a single text.
void putText(GDALIHasAttribute& object, const char* name, const char* text) {
    object.CreateAttribute(name, {}, GDALExtendedDataType::CreateString(), nullptr)->Write(text);
}

// Values are passed as doubles, and GDAL converts them to the type of the array. There must be one
// for each cell, with the last axis varying fastest. A negative noData, such as the default, means
// none; a real one is set before the values are written, because netCDF accepts it only then.
std::shared_ptr<GDALMDArray> makeArray(const Group& root, const char* name, const Axes& axes, GDALDataType type,
                                       const std::vector<double>& values, double noData = -1) {
    const auto array = root->CreateMDArray(name, axes, GDALExtendedDataType::Create(type), nullptr);
    if (noData >= 0) array->SetNoDataValue(noData);
    const std::vector<GUInt64> start(axes.size());
    std::vector<size_t> count;
    for (const auto& axis : axes) count.push_back(size_t(axis->GetSize()));
    array->Write(start.data(), count.data(), nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), values.data());
    return array;
}

// An array with the name of its dimension is how netCDF files state positions along it.
std::shared_ptr<GDALDimension> makeAxis(const Group& root, const char* name, const char* unit, const std::vector<double>& values) {
    const auto axis = root->CreateDimension(name, "", "", values.size(), nullptr);
    makeArray(root, name, {axis}, GDT_Float64, values)->SetUnit(unit);
    return axis;
}

// Counting gives neighbouring pixels different values, so that a swapped slice, row or column
// shows in a comparison.
std::vector<double> countUp(size_t count) {
    std::vector<double> values(count);
    for (size_t i = 0; i < count; ++i) values[i] = double(i);
    return values;
}

// Four days of a calendar with a 30th of February, two of which fall on the same days of others.
void makeCube(const std::filesystem::path& path, const std::vector<double>& latitudes = {10, 20, 30}) {
    GDALAllRegister();
    const GDALDatasetUniquePtr file(
        GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    const Group root = file->GetRootGroup();
    putText(*root, "title", "Ice and heat");
    // The unit of the depth is written in Latin-1, where the single byte B5 is the micro sign;
    // KeepWhatTheirFileTells expects it in UTF-8. The default latitudes rise, so the first row of
    // the file is the southernmost.
    const Axes axes{makeAxis(root, "time", "days since 2001-02-29", {0, 1, 2, 3}), makeAxis(root, "depth", "\xb5m", {5, 50}),
                    makeAxis(root, "lat", "degrees_north", latitudes), makeAxis(root, "lon", "degrees_east", {5, 15, 25, 35})};
    putText(*root->OpenMDArray("time"), "calendar", "360_day");
    // Each of the 4 days has 12 pixels. The missing value 40 = 3 * 12 + 4 is the first pixel in
    // the second row of the last day.
    makeArray(root, "ice", {axes[0], axes[2], axes[3]}, GDT_Int32, countUp(48), 40);
    // 4 days, 2 depths and 12 pixels make 96 values, and 7 is missing in the first slice only.
    // With the scale and offset below, a stored 40 means 40 * 0.5 + 10 = 30 K.
    const auto heat = makeArray(root, "heat", axes, GDT_Int16, countUp(96), 7);
    heat->SetScale(0.5);
    heat->SetOffset(10);
    heat->SetUnit("K");
    putText(*heat, "cell_methods", "time: mean");
    // The positions along this dimension are texts instead of numbers, which GDAL takes as an
    // array of char pointers.
    const auto kinds = root->CreateDimension("kind", "", "", 2, nullptr);
    const char* const names[] = {"old", "new"};
    const GUInt64 start = 0;
    const size_t count = 2;
    root->CreateMDArray("kind", {kinds}, GDALExtendedDataType::CreateString(), nullptr)
        ->Write(&start, &count, nullptr, nullptr, GDALExtendedDataType::CreateString(), names);
    makeArray(root, "snow", {kinds, axes[2], axes[3]}, GDT_Byte, countUp(24), 3);
}

// Puts a function between the file and the raster, which the writer then has to look through to
// find the source. The default argument belongs to the stretch function.
ComPtr<IRaster> computed(const GUID& function, const ComPtr<IRaster>& raster, const wchar_t* name = L"OutputMaximum",
                         const Variant& value = Variant(200.0)) {
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(dataset->Init(create<IRasterFunction>(function).get(), makeArguments({{L"Raster", Variant(raster)}, {name, value}}).get()));
    return fullRaster(dataset.get());
}

// The edges are given in the raster's own spatial reference, and need not coincide with those of
// its pixels.
ComPtr<IRaster> clipped(const ComPtr<IRaster>& raster, double left, double bottom, double right, double top) {
    ComPtr<ISpatialReference> reference;
    check(need<IRasterProps>(raster)->get_SpatialReference(&reference));
    return computed(CLSID_ClipFunction, raster, L"Extent", Variant(makeEnvelope(left, bottom, right, top, reference.get())));
}

ComPtr<IRaster> projected(const ComPtr<IRaster>& raster) {
    // Changes the raster that was passed in and returns the same one, so callers should hand over
    // one that is not used elsewhere.
    check(need<IRasterProps>(raster)->put_SpatialReference(spatialReference(3857).get()));
    return raster;
}

// Also changes the raster itself. The limits are days since 1899-12-30, as StdTime counts them:
// 36950 is 2001-02-28, and 36951.5 is noon on the 1st of March.
ComPtr<IRaster> selected(const ComPtr<IRaster>& raster, const wchar_t* variable, double from, double to) {
    const auto selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    const auto item = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
    check(item->put_VariableName(BString(variable)));
    check(item->put_DimensionName(L"StdTime"_bstr));
    check(item->put_MinimumValues(query<IDoubleArray>(doubles({from}).Object()).get()));
    check(item->put_MaximumValues(query<IDoubleArray>(doubles({to}).Object()).get()));
    check(selection->Add(item.get()));
    check(need<IMultidimensionalRaster>(raster)->putref_MultidimensionalDefinition(selection.get()));
    return raster;
}

// Georeferencing of the raster, then the description and the pixels of each slice.
std::set<std::string> factsOf(const ComPtr<IRaster>& raster) {
    // As the result is a set, comparing two of them ignores the order of the slices, and also how
    // often an identical slice occurs.
    ComPtr<IEnvelope> extent;
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IArray> slices;
    int32_t count = 0;
    check(need<IRasterProps>(raster)->get_Extent(&extent));
    check(need<IMultidimensionalRaster2>(raster)->get_MultidimensionalInfo(&info));
    check(need<IMultidimensionalInfo2>(info)->GetAllSlices(&slices));
    check(slices->get_Count(&count));
    std::set<std::string> facts{extentText(extent.get())};
    ComPtr<IRaster> copy;
    // Slices are selected on a clone, so that the raster under test keeps its own selection.
    check(CloneAs(raster.get(), &copy));
    for (int32_t i = 0; i < count; ++i) {
        std::ostringstream fact;
        ComPtr<IUnknown> slice;
        int32_t items = 0;
        check(slices->get_Element(i, &slice));
        const auto definition = need<IMultidimensionalDefinition>(slice);
        check(definition->get_Count(&items));
        for (int32_t item = 0; item < items; ++item) {
            ComPtr<IDimensionalDefinition> dimension;
            ComPtr<IPropertySet> variable;
            ComPtr<IDoubleArray> values;
            BString name, dimensionName;
            double value = 0;
            Variant scale, unit;
            check(definition->get_Item(item, &dimension));
            check(dimension->get_VariableName(&name));
            check(dimension->get_DimensionName(&dimensionName));
            check(dimension->get_MinimumValues(&values));
            if (values) check(values->get_Element(0, &value));  // the array of a single image has none
            check(info->GetVariableInfo(name, &variable));
            variable->GetProperty(L"Scale"_bstr, scale.Out());
            variable->GetProperty(L"units"_bstr, unit.Out());
            // Twelve digits hide small differences of rounding. A missing scale counts as 1 and a
            // missing unit as empty text, so a variable without a scale equals one that states 1.
            // The entry for heat ends with "0.5 K, ", which a test below searches for.
            fact << String(name).ToUtf8() << " " << String(dimensionName).ToUtf8() << " " << std::setprecision(12) << value << " "
                 << (scale.IsNumeric() ? double(scale) : 1) << " " << String(unit.IsText() ? unit.Text() : L"").ToUtf8() << ", ";
        }
        check(need<IMultidimensionalRaster>(copy)->putref_MultidimensionalDefinition(definition.get()));
        facts.insert(fact.str() + pixels(copy.get()));
    }
    return facts;
}

// Returns the result instead of checking it, because several tests expect a failure. It saves
// through the interface that callers use, so the decision between one image and all slices is
// tested as well.
HRESULT saveAll(const ComPtr<IRaster>& raster, const std::filesystem::path& path, const wchar_t* format,
                const ComPtr<IRasterStorageDef>& definition = create<IRasterStorageDef>(CLSID_RasterStorageDef),
                const Variant& allSlices = Variant(true)) {
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    check(options->SetProperty(L"ProcessAsMultidimensional"_bstr, allSlices));
    ComPtr<IRasterDataset> saved;
    return need<ISaveAsImpl>(raster)->SaveAsRasterDatasetEx(BString(String(path.filename().c_str())), openFolder(path.parent_path()).get(),
                                                            BString(format), definition.get(), options.get(), &saved);
}

// GetErrorInfo takes the error away from the thread, so a second call after the same failure
// returns an empty text.
std::string message() {
    ComPtr<IErrorInfo> last;
    BString text;
    if (GetErrorInfo(0, &last) == S_OK) last->GetDescription(&text);
    return String(text).ToUtf8();
}

}

// Each view of the cube is saved in both formats, and the new file has to show the same facts as
// the view that it came from.
TEST(SavedSlices, AreThoseThatTheRasterShows) {
    const TemporaryFolder folder;
    makeCube(folder / "cube.nc");
    // Opens the file anew for each case, because selected and projected change the raster that
    // they receive.
    const auto whole = [&] { return fullRaster(openDataset(folder / "cube.nc").get()); };
    // The rows are 10 degrees high around 10, 20 and 30, with edges at 5, 15, 25 and 35. A clip
    // from 16 to 24 therefore lies within one row, and one from 21 to 29 touches two.
    const std::pair<const char*, ComPtr<IRaster>> cases[] = {
        {"whole", whole()},
        {"some days", selected(whole(), L"heat", 36950, 36951.5)},
        {"some rows", clipped(whole(), 6, 21, 24, 29)},
        {"one row of some days", clipped(selected(whole(), L"ice", 36950, 36951.5), 6, 16, 24, 24)},
        {"one cell", clipped(whole(), 6, 16, 8, 18)},
        {"on another map", projected(clipped(whole(), 6, 6, 24, 24))},
        {"stretched", computed(CLSID_StretchFunction, whole())}};
    for (const auto& [name, raster] : cases)
        for (const auto& [format, file] : {std::pair(L"NetCDF", "a.nc"), {L"Zarr", "a.zarr"}}) {
            SCOPED_TRACE(std::string(name) + " in " + file);
            const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
            check(definition->put_CreationOptions(L"ZLEVEL=1"_bstr));
            ASSERT_EQ(saveAll(raster, folder / file, format, definition), S_OK) << message();
            EXPECT_EQ(factsOf(fullRaster(openDataset(folder / file).get())), factsOf(raster));
            // savesAllSlices reads its request from the creation options, so that request must not
            // remain in the definition of the caller after the save.
            BString options;
            definition->get_CreationOptions(&options);
            EXPECT_EQ(options, L"ZLEVEL=1") << "the next save would take all slices";
        }
    // Stretched pixels are new numbers, to which the scale and unit of the input no longer apply.
    for (const std::string& fact : factsOf(computed(CLSID_StretchFunction, whole())))
        EXPECT_THAT(fact, testing::Not(testing::HasSubstr("0.5 K"))) << "which the input's values mean";
}

// Other programs see the same days, in the same calendar.
TEST(SavedSlices, KeepWhatTheirFileTells) {
    const TemporaryFolder folder;
    makeCube(folder / "cube.nc");
    for (const auto& [format, name] : {std::pair(L"NetCDF", "a.nc"), {L"Zarr", "a.zarr"}}) {
        SCOPED_TRACE(name);
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        // The grid has 4 columns and 3 rows, so chooseBlocks can keep tiles of 3 by 2. A block
        // holds one time and one depth, which makes the 1, 1, 2, 3 expected below.
        check(definition->put_Tiled(VARIANT_TRUE));
        check(definition->put_TileWidth(3));
        check(definition->put_TileHeight(2));
        ASSERT_EQ(saveAll(fullRaster(openDataset(folder / "cube.nc").get()), folder / name, format, definition), S_OK) << message();
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_MULTIDIM_RASTER));
        const Group root = file->GetRootGroup();
        const auto heat = root->OpenMDArray("heat"), time = heat->GetDimensions()[0]->GetIndexingVariable();
        double days[4]{};
        const GUInt64 start = 0;
        const size_t count = 4;
        time->Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), days);
        // These are the numbers as the file stores them, counted in its own calendar, and not
        // converted dates.
        EXPECT_THAT(days, testing::ElementsAre(0, 1, 2, 3));
        EXPECT_EQ(time->GetUnit(), "days since 2001-02-29");
        EXPECT_STREQ(time->GetAttribute("calendar")->ReadAsString(), "360_day");
        EXPECT_STREQ(root->GetAttribute("title")->ReadAsString(), "Ice and heat");
        // The Latin-1 byte of the source has become UTF-8.
        EXPECT_EQ(heat->GetDimensions()[1]->GetIndexingVariable()->GetUnit(), "µm");
        EXPECT_TRUE(heat->GetSpatialRef() && heat->GetSpatialRef()->IsGeographic());
        EXPECT_EQ(heat->GetOffset(), 10);
        EXPECT_STREQ(heat->GetAttribute("cell_methods")->ReadAsString(), "time: mean");
        EXPECT_THAT(heat->GetBlockSize(), testing::ElementsAre(1, 1, 2, 3));
        // Ice has no offset, for which GDAL reports 0; the 10 of heat must not spread to other
        // variables.
        EXPECT_EQ(root->OpenMDArray("ice")->GetOffset(), 0);
        // GDAL allocates the texts that it reads into these pointers, and the caller has to free
        // them with CPLFree.
        char* kinds[2]{};
        const size_t two = 2;
        root->OpenMDArray("kind")->Read(&start, &two, nullptr, nullptr, GDALExtendedDataType::CreateString(), kinds);
        EXPECT_THAT(kinds, testing::ElementsAre(testing::StrEq("old"), testing::StrEq("new")));
        for (char* const kind : kinds) CPLFree(kind);
        EXPECT_TRUE(name == std::string_view("a.nc") || root->OpenMDArray("kind")->GetAttribute("_Encoding")) << "others see bytes";
    }
}

// Other programs find the same slices by their positions: those of single precision and of Gaussian latitudes are on no even steps.
TEST(SavedSlices, KeepPositionsThatAreNearlyEven) {
    const TemporaryFolder folder;
    // The steps vary between 20.9 and 21.1, so positions computed from the extent and an even
    // pixel size would differ from these. The comparison below is exact, and tolerates no such
    // rounding.
    makeCube(folder / "cube.nc", {-73.5, -52.6, -31.6, -10.5, 10.5, 31.6, 52.6, 73.5});
    const auto whole = [&] { return fullRaster(openDataset(folder / "cube.nc").get()); };
    // The expected values run from north to south, opposite to the source. The clip from -30 to 50
    // cuts through the rows around -31.6 and 52.6, which both still count. The one from 25 to 35
    // leaves a single row, which has no neighbour from which a step could be derived.
    for (const auto& [raster, expected] : {std::pair(whole(), std::vector<double>{73.5, 52.6, 31.6, 10.5, -10.5, -31.6, -52.6, -73.5}),
                                           {clipped(whole(), 6, -30, 24, 50), {52.6, 31.6, 10.5, -10.5, -31.6}},
                                           {clipped(whole(), 6, 25, 24, 35), {31.6}}}) {
        ASSERT_EQ(saveAll(raster, folder / "a.nc", L"NetCDF"), S_OK) << message();
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.nc").c_str(), GDAL_OF_MULTIDIM_RASTER));
        std::vector<double> latitudes(expected.size());
        const GUInt64 start = 0;
        const size_t count = latitudes.size();
        const auto axis = file->GetRootGroup()->OpenMDArray("lat");
        // Checked before reading, as the count passed to Read has to fit the axis.
        ASSERT_EQ(axis->GetTotalElementsCount(), count);
        axis->Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), latitudes.data());
        EXPECT_EQ(latitudes, expected);
    }
}

// Unevenly spaced rows are georeferencing that a raster cannot have.
TEST(SavedSlices, KeepThePlacesOfTheirFile) {
    const TemporaryFolder folder;
    // Steps of 10 and 40 cannot be expressed by an extent and one pixel height, so the positions
    // have to come from the source file.
    makeCube(folder / "cube.nc", {10, 20, 60});
    const auto raster = fullRaster(openDataset(folder / "cube.nc").get());
    ASSERT_EQ(saveAll(raster, folder / "a.nc", L"NetCDF"), S_OK) << message();
    EXPECT_EQ(factsOf(fullRaster(openDataset(folder / "a.nc").get())), factsOf(raster));
    const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.nc").c_str(), GDAL_OF_MULTIDIM_RASTER));
    double latitudes[3]{};
    const GUInt64 start = 0;
    const size_t count = 3;
    file->GetRootGroup()->OpenMDArray("lat")->Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), latitudes);
    EXPECT_THAT(latitudes, testing::ElementsAre(10, 20, 60));
    // A cutout of this raster is refused, and the message has to name the source file, not the new
    // one.
    EXPECT_EQ(saveAll(clipped(raster, 0, -1, 2, 0), folder / "b.nc", L"NetCDF"), E_INVALIDARG);
    EXPECT_THAT(message(), testing::HasSubstr("cube.nc"));
}

// If netCDF cannot store a spatial reference, other programs read it as text, and do not mistake that for data.
TEST(SavedSlices, KeepTheSwissReference) {
    const TemporaryFolder folder;
    makeCube(folder / "cube.nc");
    const auto cube = openDataset(folder / "cube.nc");
    // Only changes which reference the cube claims to have; pixels and positions stay as they are.
    check(need<IGeoDatasetSchemaEdit>(cube)->AlterSpatialReference(spatialReference(2056).get()));
    ASSERT_EQ(saveAll(fullRaster(cube.get()), folder / "a.nc", L"NetCDF"), S_OK) << message();
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    // The reference is checked twice: here through the raster interface, and below through GDAL,
    // as another program would read it.
    check(need<IGeoDataset>(openDataset(folder / "a.nc"))->get_SpatialReference(&reference));
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 2056);
    const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.nc").c_str(), GDAL_OF_MULTIDIM_RASTER));
    for (const char* const name : {"ice", "heat"}) {
        const auto array = file->GetRootGroup()->OpenMDArray(name);
        ASSERT_TRUE(array->GetSpatialRef()) << name;
        EXPECT_STREQ(array->GetSpatialRef()->GetAuthorityCode(nullptr), "2056") << name;
        // Both attributes have to name the same array. Being listed among the coordinates is what
        // tells readers that it is not data.
        EXPECT_STREQ(array->GetAttribute("coordinates")->ReadAsString(), array->GetAttribute("grid_mapping")->ReadAsString()) << name;
    }
}

// Latitudes of a rotated globe are not those of the Earth.
TEST(SavedSlices, LieOnTheSameTurnedGlobe) {
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        // The surrounding block closes the file, which has to be complete before it is opened as a
        // raster.
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "cube.nc").c_str(), nullptr, nullptr));
        const Group root = file->GetRootGroup();
        const Axes axes{makeAxis(root, "time", "", {1, 2}), makeAxis(root, "y", "degrees", {2, 1}), makeAxis(root, "x", "degrees", {1, 2})};
        OGRSpatialReference rotatedPole(SRS_WKT_WGS84_LAT_LONG);
        // The pole of the grid lies at 39.25 degrees north and 162 degrees west, so the positions
        // along y and x are degrees on a turned globe.
        rotatedPole.SetDerivedGeogCRSWithPoleRotationNetCDFCFConvention("turned", 39.25, -162, 0);
        makeArray(root, "v", axes, GDT_Byte, countUp(8))->SetSpatialRef(&rotatedPole);
    }
    for (const auto& [format, name] : {std::pair(L"NetCDF", "a.nc"), {L"Zarr", "a.zarr"}}) {
        ASSERT_EQ(saveAll(fullRaster(openDataset(folder / "cube.nc").get()), folder / name, format), S_OK) << message();
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_MULTIDIM_RASTER));
        const auto array = file->GetRootGroup()->OpenMDArray("v");
        const auto latitudes = array->GetDimensions()[1]->GetIndexingVariable();
        EXPECT_TRUE(array->GetSpatialRef()->IsDerivedGeographic()) << name;
        // The CF conventions use the standard name grid_latitude for rotated grids, usually with
        // an array called rlat. The unit degrees_north would mark true latitudes instead.
        EXPECT_EQ(latitudes->GetName(), "rlat") << name;
        EXPECT_EQ(latitudes->GetUnit(), "degrees") << name;
        EXPECT_STREQ(latitudes->GetAttribute("standard_name")->ReadAsString(), "grid_latitude") << name;
    }
}

// Latitudes that the pixels do not refer to are saved separately, and cannot define that the first row is in the south.
TEST(SavedSlices, AreNotUpsideDown) {
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "cube.nc").c_str(), nullptr, nullptr));
        const Group root = file->GetRootGroup();
        const Axes axes{makeAxis(root, "time", "days since 2001-01-01", {0, 1}), root->CreateDimension("line", "", "", 2, nullptr),
                        root->CreateDimension("pixel", "", "", 2, nullptr)};
        // Row 0 lies at about 41 degrees and row 1 at about 51, so these latitudes alone would put
        // the first row in the south. Ice does not name them, and its grid_mapping refers to an
        // array that does not exist, so they must not turn the image.
        makeArray(root, "lat", {axes[1], axes[2]}, GDT_Float64, {41, 42, 51, 52})->SetUnit("degrees_north");
        putText(*makeArray(root, "ice", axes, GDT_Float64, countUp(8)), "grid_mapping", "polar");
    }
    const auto raster = fullRaster(openDataset(folder / "cube.nc").get());
    ASSERT_EQ(saveAll(raster, folder / "a.nc", L"NetCDF"), S_OK) << message();
    EXPECT_EQ(factsOf(fullRaster(openDataset(folder / "a.nc").get())), factsOf(raster));
}

// The array of dates has another name than its dimension.
TEST(SavedSlices, KeepDatesThatAnAttributeNames) {
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("Zarr")->CreateMultiDimensional((folder / "cube.zarr").c_str(), nullptr, nullptr));
        const Group root = file->GetRootGroup();
        const Axes axes{root->CreateDimension("Time", "", "", 2, nullptr), makeAxis(root, "lat", "degrees_north", {10, 20}),
                        makeAxis(root, "lon", "degrees_east", {5, 15})};
        // No array is called Time, so only the coordinates attribute of rain leads to the dates.
        makeArray(root, "XTIME", {axes[0]}, GDT_Float64, {60, 120})->SetUnit("minutes since 2001-01-01");
        putText(*makeArray(root, "rain", axes, GDT_Float64, countUp(8)), "coordinates", "XTIME");
        for (const char* const name : {"XTIME", "rain"}) {  // GDAL only writes the names of dimensions with positions
            CPLStringList names;
            for (const auto& axis : root->OpenMDArray(name)->GetDimensions()) names.AddString(axis->GetName().c_str());
            // Zarr arrays of version 2 do not name their dimensions themselves; xarray introduced
            // this attribute for it, and GDAL reads it too.
            root->OpenMDArray(name)
                ->CreateAttribute("_ARRAY_DIMENSIONS", {GUInt64(names.size())}, GDALExtendedDataType::CreateString(), nullptr)
                ->Write(names.List());
        }
    }
    const auto raster = fullRaster(openDataset(folder / "cube.zarr").get());
    for (const auto& [format, name] : {std::pair(L"NetCDF", "a.nc"), {L"Zarr", "a.zarr"}}) {
        ASSERT_EQ(saveAll(raster, folder / name, format), S_OK) << message();
        const auto facts = factsOf(fullRaster(openDataset(folder / name).get()));
        EXPECT_EQ(facts, factsOf(raster));
        // Equal facts alone would not be enough, because both sides could have lost the dates in
        // the same way.
        EXPECT_THAT(facts, testing::Contains(testing::HasSubstr("StdTime")));
    }
}

// Satellites repeat the positions of their pixels for each time, in a group. Not all variables name them.
void makeSwath(const std::filesystem::path& path, bool isMoving) {
    const GDALDatasetUniquePtr file(
        GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    // The colon is there to test how names are adapted: the Zarr file is expected to call the
    // group swath_1.
    const Group group = file->GetRootGroup()->CreateGroup("swath:1");
    const Axes axes{makeAxis(group, "time", "days since 2001-01-01", {0, 1}), group->CreateDimension("line", "", "", 2, nullptr),
                    group->CreateDimension("pixel", "", "", 2, nullptr)};
    // Both times repeat the same four latitudes, unless `isMoving` changes the last one at the
    // second time from 42 to 43.
    const auto latitudes = makeArray(group, "lat", axes, GDT_Float64, {51, 52, 41, 42, 51, 52, 41, isMoving ? 43.0 : 42.0});
    latitudes->SetUnit("degrees_north");
    latitudes->CreateAttribute("missing_value", {}, GDALExtendedDataType::Create(GDT_Float64), nullptr)->Write(NAN);
    makeArray(group, "lon", axes, GDT_Float64, {1, 2, 1, 2, 1, 2, 1, 2})->SetUnit("degrees_east");
    // Has the name of a dimension, but two equal values, which cannot serve as positions of its
    // columns. It still has to appear in the saved file.
    makeArray(group, "pixel", {axes[2]}, GDT_Int32, {0, 0});
    // Exists only so that dust can name it as its grid mapping.
    makeArray(group, "turned", {group->CreateDimension("letter", "", "", 1, nullptr)}, GDT_Byte, {0});
    makeArray(group, "land", {axes[1], axes[2]}, GDT_Byte, countUp(4));
    const auto dust = makeArray(group, "dust", axes, GDT_Float32, countUp(8));
    putText(*dust, "coordinates", "lat lon");
    putText(*dust, "grid_mapping", "turned");
    dust->SetUnit("µg m-3");
}

TEST(SavedSlices, TellOtherProgramsWhereTheyLook) {
    const TemporaryFolder folder;
    GDALAllRegister();
    makeSwath(folder / "swath.nc", false);
    makeSwath(folder / "moving.nc", true);
    for (const auto& [format, name, inner] : {std::tuple(L"NetCDF", "a.nc", "swath:1"), {L"Zarr", "a.zarr", "swath_1"}}) {
        SCOPED_TRACE(name);
        ASSERT_EQ(saveAll(fullRaster(openDataset(folder / "swath.nc").get()), folder / name, format), S_OK) << message();
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_MULTIDIM_RASTER));
        const Group group = file->GetRootGroup()->OpenGroup(inner);
        std::vector<std::string> names = group->GetMDArrayNames();
        std::erase(names, "turned");  // Zarr cannot store it
        EXPECT_THAT(names, testing::UnorderedElementsAre("land", "dust", "time", "lat", "lon", "pixel"));
        for (const std::string& array : names)
            EXPECT_TRUE(format != std::wstring_view(L"Zarr") || group->OpenMDArray(array)->GetRawNoDataValue())
                << array << ": others show what was in memory where a block of zeros is left out";
        double latitudes[4]{};
        const GUInt64 start[2]{};
        const size_t count[] = {2, 2};
        // Both times agreed, so the file has the latitudes only once, with rows and columns but
        // without a time.
        group->OpenMDArray("lat")->Read(start, count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), latitudes);
        EXPECT_THAT(latitudes, testing::ElementsAre(51, 52, 41, 42));
        EXPECT_EQ(group->OpenMDArray("dust")->GetUnit(), "µg m-3");
        // If a pixel moves between the times, one set of positions cannot describe both slices,
        // and the save is refused.
        EXPECT_EQ(saveAll(fullRaster(openDataset(folder / "moving.nc").get()), folder / "b.nc", format), E_INVALIDARG);
    }
    // Read as plain text, because a JSON parser would turn the escape back into the sign.
    // finishMetadata writes these escapes.
    std::stringstream texts;
    texts << std::ifstream(folder / "a.zarr/swath_1/dust/.zattrs").rdbuf();
    EXPECT_THAT(texts.str(), testing::HasSubstr("\\u00b5g")) << "some read only ASCII";
}

TEST(SavedSlices, AreRefusedWhereSomeWouldBeLost) {
    const TemporaryFolder folder;
    makeCube(folder / "cube.nc");
    const auto dataset = openDataset(folder / "cube.nc");
    const auto whole = fullRaster(dataset.get()), twice = fullRaster(dataset.get()), joined = fullRaster(dataset.get());
    // The second band of `twice` comes from the same dataset, and that of `joined` from one that
    // was opened separately.
    check(need<IRasterBandCollection>(twice)->AppendBands(need<IRasterBandCollection>(whole).get()));
    check(need<IRasterBandCollection>(joined)->AppendBands(
        need<IRasterBandCollection>(fullRaster(openDataset(folder / "cube.nc").get())).get()));
    // No slice lies between the days 5 and 6. Day 5 is 1900-01-04, which the message has to
    // mention so that users recognise their selection.
    const auto none = clipped(selected(fullRaster(openDataset(folder / "cube.nc").get()), L"ice", 5, 6), 6, 6, 24, 24);
    // The raster with two bands is refused by Inspect before a file exists. The name a.txt gets as
    // far as tryName, where GDAL does not recognise the trial file as netCDF, so this case also
    // shows that the trial file is deleted.
    const struct { const ComPtr<IRaster>& raster; const char* name; const wchar_t* format; HRESULT result; const char* reason; } cases[] = {
        {whole, "a.tif", L"TIFF", E_NOTIMPL, "netCDF"},  {whole, "a.tif", L"COG", E_NOTIMPL, "netCDF"},
        {whole, "a.mrf", L"MRF", E_NOTIMPL, "netCDF"},   {twice, "a.nc", L"NetCDF", E_INVALIDARG, "each band"},
        {joined, "a.tif", L"TIFF", E_NOTIMPL, "netCDF"},
        {whole, "a.txt", L"NetCDF", E_INVALIDARG, ".nc"}, {none, "a.nc", L"NetCDF", E_INVALIDARG, "ice StdTime 1900-01-04"},
        {none, "a.tif", L"TIFF", E_INVALIDARG, "ice StdTime 1900-01-04"}};
    for (const auto& [raster, name, format, result, reason] : cases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(saveAll(raster, folder / name, format), result);
        EXPECT_THAT(message(), testing::HasSubstr(reason));
        // Only cube.nc may be left in the folder after a refusal.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
    }
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    // VARIANT_TRUE is the short integer -1 and not a Boolean; savesAllSlices accepts any number
    // but 0.
    EXPECT_EQ(saveAll(whole, folder / "a.tif", L"TIFF", definition, Variant(VARIANT_TRUE)), E_NOTIMPL) << "a number says so as well";
}

// If bytes use all values, none is left for missing pixels. Zarr needs one even without any: it omits blocks of zeros.
TEST(SavedSlices, KeepGapsAmongBytesOfAllValues) {
    GDALAllRegister();
    // If 255 is valid, the 256 values of a byte are all in use. findNoData then changes the type
    // to signed 16-bit with -32768 for Zarr, and for netCDF only if a pixel is missing. A maximum
    // of 254 declares the pixels of 255 invalid.
    for (const double maximum : {254, 255}) {
        const TemporaryFolder folder;
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "cube.nc").c_str(), nullptr, nullptr));
            const Group root = file->GetRootGroup();
            const Axes axes{makeAxis(root, "time", "", {1, 2}), makeAxis(root, "y", "m", countUp(16)),
                            makeAxis(root, "x", "m", countUp(16))};
            // 2 * 16 * 16 = 512 pixels, of which the first 256 already contain each value of a
            // byte once.
            makeArray(root, "v", axes, GDT_Byte, countUp(512));
            root->OpenMDArray("v")->CreateAttribute("valid_max", {}, GDALExtendedDataType::Create(GDT_Byte), nullptr)->Write(maximum);
        }
        const auto raster = fullRaster(openDataset(folder / "cube.nc").get());
        for (const auto& [format, name] : {std::pair(L"NetCDF", "a.nc"), {L"Zarr", "a.zarr"}}) {
            ASSERT_EQ(saveAll(raster, folder / name, format), S_OK) << message();
            EXPECT_EQ(factsOf(fullRaster(openDataset(folder / name).get())), factsOf(raster)) << name;
        }
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.zarr").c_str(), GDAL_OF_MULTIDIM_RASTER));
        EXPECT_TRUE(file->GetRootGroup()->OpenMDArray("v")->GetRawNoDataValue()) << maximum;
    }
}

// Other programs return uninitialised memory for omitted blocks of zeros, and no value can fill those of complex pixels.
TEST(SavedSlices, KeepComplexPixels) {
    const TemporaryFolder folder;
    GDALAllRegister();
    const auto type = GDALExtendedDataType::Create(GDT_CFloat32);
    const GUInt64 start[3]{};
    const size_t count[] = {2, 2, 2};
    // The first four numbers, and thus the whole first slice, are zeros: a block that Zarr could
    // leave out.
    const std::vector<std::complex<float>> values{{0, 0}, {0, 0}, {0, 0}, {0, 0}, {0, 0}, {0, -4}, {1, 2}, {3, 0}};
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "cube.nc").c_str(), nullptr, nullptr));
        const Group root = file->GetRootGroup();
        const Axes axes{makeAxis(root, "time", "", {1, 2}), makeAxis(root, "y", "m", {2, 1}), makeAxis(root, "x", "m", {1, 2})};
        root->CreateMDArray("v", axes, type, nullptr)->Write(start, count, nullptr, nullptr, type, values.data());
    }
    const auto raster = fullRaster(openDataset(folder / "cube.nc").get());
    ASSERT_EQ(saveAll(raster, folder / "a.zarr", L"Zarr"), S_OK) << message();
    const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.zarr").c_str(), GDAL_OF_MULTIDIM_RASTER));
    std::vector<std::complex<float>> saved(values.size());
    file->GetRootGroup()->OpenMDArray("v")->Read(start, count, nullptr, nullptr, type, saved.data());
    EXPECT_EQ(saved, values);
    // Zarr names the file of a block after its indexes, here those of time, row and column. This
    // is the block of zeros.
    EXPECT_TRUE(std::filesystem::exists(folder / "a.zarr/v/0.0.0"));
    // A single image must keep its blocks of zeros as well. Its array is named after the file, and
    // its blocks have no index for the time.
    ASSERT_EQ(saveAll(raster, folder / "one.zarr", L"Zarr", create<IRasterStorageDef>(CLSID_RasterStorageDef), Variant(false)), S_OK);
    EXPECT_TRUE(std::filesystem::exists(folder / "one.zarr/one/0.0"));
}

TEST(SavedSlices, LeaveNothingWhenCancelled) {
    const TemporaryFolder folder;
    makeCube(folder / "cube.nc");
    const auto raster = fullRaster(openDataset(folder / "cube.nc").get());
    std::set<HRESULT> results;
    // The patience grows by one in each round until a save succeeds, so that the cancellation
    // falls on later and later points of the work.
    for (int32_t patience = 0; !results.contains(S_OK); ++patience) {
        const auto tracker = makeObject<PatientTracker>(patience);
        const ScopedOperation operation(tracker.get());
        results.insert(saveAll(raster, folder / "a.nc", L"NetCDF"));
        // The file may exist only after the successful round; a cancelled save has to delete its
        // incomplete file.
        EXPECT_EQ(std::filesystem::exists(folder / "a.nc"), results.contains(S_OK)) << patience;
    }
    EXPECT_THAT(results, testing::UnorderedElementsAre(S_OK, RASTER_E_CANCELLED));
}

// HDF5 would terminate the program for a file that it could not close.
TEST(SavedSlices, LeaveTheOldFileOnAFullDisk) {
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "cube.nc").c_str(), nullptr, nullptr));
        const Group root = file->GetRootGroup();
        std::vector<double> noise(40 * 50 * 50);
        // Sines hardly compress, so the packed file also needs more space than the limits below
        // allow.
        for (size_t i = 0; i < noise.size(); ++i) noise[i] = std::sin(double(i));
        makeArray(root, "v", {makeAxis(root, "time", "", countUp(40)), makeAxis(root, "y", "m", countUp(50)),
                              makeAxis(root, "x", "m", countUp(50))}, GDT_Float64, noise);
    }
    const auto raster = fullRaster(openDataset(folder / "cube.nc").get());
    const auto packed = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(packed->put_CreationOptions(L"COMPRESS=DEFLATE"_bstr));
    ASSERT_EQ(saveAll(raster, folder / "a.nc", L"NetCDF"), S_OK);
    const auto oldTime = std::filesystem::last_write_time(folder / "a.nc");
    // A write beyond the limit sends SIGXFSZ, which would end the test program. If the signal is
    // ignored, the write fails with an error instead.
    const auto oldHandler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // The pixels take 40 * 50 * 50 * 8 = 800,000 bytes. The first three limits already stop
    // tryName, which asks for 65,536 bytes and at least 100 positions of 8 bytes, together 66,336.
    // At 600,000 it passes, and writePixels finds too little space for the pixels.
    for (const rlim_t bytes : {0, 10000, 66000, 600000}) {
        // Only the soft limit is lowered, because a process without privileges could not raise the
        // hard one again.
        const rlimit small{bytes, limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        const HRESULT result = saveAll(raster, folder / "a.nc", L"NetCDF");
        // Runs in a child process, since HDF5 could end the program here. Exit code 0 means that
        // the save returned the expected error, and that the program survived until then.
        EXPECT_EXIT(std::exit(saveAll(raster, folder / "a.nc", L"NetCDF", packed) == STG_E_MEDIUMFULL ? 0 : 1), testing::ExitedWithCode(0),
                    "") << bytes;
        // Restored before the remaining checks, so that their output is not limited as well.
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_EQ(result, STG_E_MEDIUMFULL) << bytes;
        // An unchanged time shows that neither of the failed saves has replaced the previous file.
        EXPECT_EQ(std::filesystem::last_write_time(folder / "a.nc"), oldTime);
    }
    std::signal(SIGXFSZ, oldHandler);
}

}
