// Multidimensional files: GDAL makes them, the dataset shows each slice.
#include <atomic>
#include <fstream>
#include <thread>
#include <cpl_json.h>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <hdf5.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"

// Writes small files with GDAL's multidimensional interface or the HDF5 library, opens them as
// datasets and compares pixels, extents and times with short texts. Pixel values count up through
// each array, so a value tells the slice, row and column it came from. In the texts, a slash
// separates rows, a bar separates bands and a dot is a missing pixel; extents are left, bottom,
// right and top. The writing dataset must be closed before the file is opened for the test, which
// is why many tests write inside a block of their own.
inline namespace tessarin {

using namespace testing_support;

namespace {

// One dimension and the positions along it. Without a unit or calendar the file gets none, which
// is what several tests are about.
struct Axis { std::string name, unit, kind; std::vector<double> values; std::string calendar = {}; };

using Dimensions = std::vector<std::shared_ptr<GDALDimension>>;

// Makes a dimension for each axis and an array of the same name along it that holds the positions,
// and links the two. The result has the order of the axes, so that tests can pick dimensions by
// index.
Dimensions makeAxes(GDALGroup& root, const std::vector<Axis>& axes) {
    Dimensions dimensions;
    for (const Axis& axis : axes) {
        auto dimension = root.CreateDimension(axis.name, axis.kind, "", axis.values.size(), nullptr);
        const auto values = root.CreateMDArray(axis.name, {dimension}, GDALExtendedDataType::Create(GDT_Float64), nullptr);
        if (!axis.unit.empty()) values->SetUnit(axis.unit);
        if (!axis.calendar.empty())
            values->CreateAttribute("calendar", {}, GDALExtendedDataType::CreateString(), nullptr)->Write(axis.calendar.c_str());
        // Start and count have one element because the array has one dimension. The two null
        // pointers of Write stand for steps of 1 and values that lie next to each other.
        const GUInt64 start = 0;
        const size_t count = axis.values.size();
        values->Write(&start, &count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), axis.values.data());
        // Makes the array the source of positions for this dimension. LieWhereTheirAxesTell gets
        // it back through GetIndexingVariable to pack it.
        dimension->SetIndexingVariable(values);
        dimensions.push_back(dimension);
    }
    return dimensions;
}

// In Zarr files, GDAL writes the names of dimensions for other programs only if all of them have positions.
void nameDimensions(GDALMDArray& array) {
    // The names go into one attribute with as many texts as the array has dimensions: an array
    // along time, lat and lon gets these three, in this order.
    CPLStringList names;
    for (const auto& dimension : array.GetDimensions()) names.AddString(dimension->GetName().c_str());
    array.CreateAttribute("_ARRAY_DIMENSIONS", {size_t(names.size())}, GDALExtendedDataType::CreateString(), nullptr)->Write(names.List());
}

// Pixel values increase by 1 through the array, starting with `first`.
void makeVariable(GDALGroup& root, const std::string& name, const Dimensions& dimensions, GDALDataType type, double first, double noData) {
    // The last dimension runs fastest. In an array of 2 x 2 x 3 that starts with 0, the second row
    // begins with 3 and the second slice with 6. A NoData value within the range of values makes
    // exactly one pixel missing.
    const auto array = root.CreateMDArray(name, dimensions, GDALExtendedDataType::Create(type), nullptr);
    array->SetNoDataValue(noData);
    std::vector<GUInt64> start(dimensions.size());
    std::vector<size_t> count;
    size_t total = 1;
    // Multiplies the sizes while it collects them: 2, 2 and 3 give 12 values.
    for (const auto& dimension : dimensions) count.push_back(size_t(dimension->GetSize())), total *= count.back();
    std::vector<double> values(total);
    for (size_t i = 0; i < total; ++i) values[i] = first + double(i);
    array->Write(start.data(), count.data(), nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), values.data());
}

// Rows from south to north, as most such files have them.
void makeFile(const char* driver, const std::filesystem::path& path, const std::vector<double>& longitudes = {5, 15, 25},
              const std::vector<double>& latitudes = {10, 20}) {
    // Registers the drivers. Calling it again does no harm, so each helper and test can do so
    // without relying on another one having run before.
    GDALAllRegister();
    // The file is complete only when this pointer closes the dataset at the end of the function.
    const GDALDatasetUniquePtr dataset(
        GetGDALDriverManager()->GetDriverByName(driver)->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    const auto root = dataset->GetRootGroup();
    const Dimensions axes = makeAxes(*root, {{"time", "days since 2000-01-01", GDAL_DIM_TYPE_TEMPORAL, {0, 1.5}},
                                             {"depth", "m", GDAL_DIM_TYPE_VERTICAL, {0, 10, 50}},
                                             {"lat", "degrees_north", GDAL_DIM_TYPE_HORIZONTAL_Y, latitudes},
                                             {"lon", "degrees_east", GDAL_DIM_TYPE_HORIZONTAL_X, longitudes}});
    // 2 times, 2 latitudes and 3 longitudes make the values 100.5 to 111.5. The missing one,
    // 104.5, is the fifth: first time, latitude 20, longitude 15.
    makeVariable(*root, "ice", {axes[0], axes[2], axes[3]}, GDT_Float32, 100.5, 104.5);
    // 2 x 3 x 2 x 3 values, from 0 to 35, in six slices of 6 pixels. Here 4 is missing, which is
    // at the same place of the first slice as 104.5 in the other variable.
    makeVariable(*root, "temp", axes, GDT_Int16, 0, 4);
}

// Writes one variable of bytes along the given axes. Its NoData value of 255 is beyond the few
// values of these maps, so no pixel is missing.
void makeMap(const char* driver, const std::filesystem::path& path, const std::vector<Axis>& axes) {
    GDALAllRegister();
    const GDALDatasetUniquePtr file(
        GetGDALDriverManager()->GetDriverByName(driver)->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    const auto root = file->GetRootGroup();
    makeVariable(*root, "v", makeAxes(*root, axes), GDT_Byte, 0, 255);
    // makeVariable does not return the array, so it is opened again by name to give it a unit.
    root->OpenMDArray("v")->SetUnit("K");
}

std::string extentOf(const ComPtr<IRasterDataset>& dataset) {
    ComPtr<IEnvelope> extent;
    check(need<IGeoDataset>(dataset)->get_Extent(&extent));
    return extentText(extent.get());
}

// Gives the first date of the dataset without naming a variable. The result stays NAN if there is
// no StdTime dimension, so tests can also expect that no time was found.
double onlyTime(IRasterDataset* dataset) {
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IDoubleArray> times;
    double time = NAN;
    query<IMultidimensionalDataset>(dataset)->get_MultidimensionalInfo(&info);
    if (info->GetDimensionValues(L"StdTime"_bstr, nullptr, &times, nullptr) == S_OK) times->get_Element(0, &time);
    return time;
}

}

// Goes through the slices of both variables in the order in which the description lists them,
// first those of ice and then those of temp.
TEST(FileRasterSlices, ShowsEachSlice) {
    for (const auto& [driver, name] : {std::pair("netCDF", "a.nc"), {"Zarr", "a.zarr"}}) {
        SCOPED_TRACE(driver);
        const TemporaryFolder folder;
        makeFile(driver, folder / name);
        const auto dataset = openDataset(folder / name);
        // The row of latitude 20 was written second and is shown on top. The dot is 104.5.
        EXPECT_EQ(pixels(dataset.get()), "103.5 . 105.5 / 100.5 101.5 102.5");
        ComPtr<IEnvelope> extent;
        query<IGeoDataset>(dataset)->get_Extent(&extent);
        // Positions are centres of cells of 10 degrees. Longitudes 5 to 25 therefore reach from 0
        // to 30, and latitudes 10 to 20 from 5 to 25.
        EXPECT_EQ(extentText(extent.get()), "0 5 30 25");

        ComPtr<IMultidimensionalInfo> info;
        ASSERT_EQ(query<IMultidimensionalDataset>(dataset)->get_MultidimensionalInfo(&info), S_OK);
        ComPtr<IArray> slices;
        query<IMultidimensionalInfo2>(info)->GetAllSlices(&slices);
        int32_t count = 0;
        slices->get_Count(&count);
        // Two times of ice, and two times with three depths each of temp: 2 + 6.
        ASSERT_EQ(count, 8);
        ComPtr<IDoubleArray> times;
        double time = 0;
        info->GetDimensionValues(L"StdTime"_bstr, L"ice"_bstr, &times, nullptr);
        times->get_Element(1, &time);
        // The first of January 2000 is day 36526, and the second time is 1.5 days later.
        EXPECT_DOUBLE_EQ(time, 36527.5);

        const auto raster = fullRaster(dataset.get());
        // Selects a slice on the same raster object each time, so the test also shows that nothing
        // of the previous slice remains.
        const auto select = [&](int32_t slice) {
            ComPtr<IUnknown> element;
            slices->get_Element(slice, &element);
            query<IMultidimensionalRaster>(raster)->putref_MultidimensionalDefinition(query<IMultidimensionalDefinition>(element).get());
            return pixels(raster.get());
        };
        EXPECT_EQ(select(1), "109.5 110.5 111.5 / 106.5 107.5 108.5");
        // The third slice is the first of temp. The missing value changes with the variable: here
        // it is 4.
        EXPECT_EQ(select(2), "3 . 5 / 0 1 2");
        ComPtr<IRaster> ofBand;
        // The raster of a single band has to show the selected slice as well, not the first one.
        ASSERT_EQ(query<IRasterImpl>(raster)->GetRaster(0, &ofBand), S_OK);
        EXPECT_EQ(pixels(ofBand.get()), "3 . 5 / 0 1 2");
        // Slice 6 is the fifth of temp: second time, second depth. The second time begins at 18
        // and each depth takes 6 values, hence 24.
        EXPECT_EQ(select(6), "27 28 29 / 24 25 26");
    }
}

TEST(FileRasterSlices, StayInPlaceWhereLongitudesBeginAnew) {
    // Where the numbers jump, earlier positions move by a full turn: 350, 0, 10 is read as -10, 0,
    // 10, and 170, -180, -170 as -190, -180, -170. Without a jump they stay, even beyond 180. In
    // the last case -10, 0, 30 is uneven, so the extent counts pixels, from half a pixel left of
    // the first centre.
    for (const auto& [longitudes, expected] : {std::pair(std::vector<double>{350, 0, 10}, "-15 5 15 25"),
                                               {{170, -180, -170}, "-195 5 -165 25"},
                                               {{200, 210, 220}, "195 5 225 25"},
                                               {{350, 0, 30}, "-0.5 -1.5 2.5 0.5"}}) {  // no grid
        const TemporaryFolder folder;
        makeFile("netCDF", folder / "a.nc", longitudes);
        ComPtr<IEnvelope> extent;
        check(query<IGeoDataset>(openDataset(folder / "a.nc"))->get_Extent(&extent));
        EXPECT_EQ(extentText(extent.get()), expected);
    }
}

// Climate models put their rows on Gaussian latitudes, and single precision rounds the positions of fine grids.
TEST(FileRasterSlices, LieOnAxesThatAreNearlyEven) {
    using Positions = std::vector<double>;
    // The first latitudes span 147 degrees in 7 steps, which makes cells of 21 and an extent of 84
    // on either side; single positions are off by up to 0.1. In the second case steps of 0.00998
    // and 0.01002 pass for 0.01. In the third the steps are 10 and 20, which is too uneven, and
    // the extent counts 3 x 3 pixels.
    const struct { Positions longitudes, latitudes; const char* extent; } cases[] = {
        {{5, 15, 25}, {-73.5, -52.6, -31.6, -10.5, 10.5, 31.6, 52.6, 73.5}, "0 -84 30 84"},
        {{170, 170.00998, 170.02}, {10.02, 10.01002, 10}, "169.995 9.995 170.025 10.025"},
        {{5, 15, 25}, {10, 20, 40}, "-0.5 -2.5 2.5 0.5"}};  // no grid
    for (const auto& [longitudes, latitudes, expected] : cases) {
        const TemporaryFolder folder;
        makeFile("netCDF", folder / "a.nc", longitudes, latitudes);
        ComPtr<IEnvelope> extent;
        check(query<IGeoDataset>(openDataset(folder / "a.nc"))->get_Extent(&extent));
        EXPECT_EQ(extentText(extent.get()), expected);
    }
}

// Such files often have no spatial reference. A single image without dates is not a slice, but has the same georeferencing.
TEST(FileRasterSlices, LieInDegreesWhereTheirRowsSaySo) {
    // The columns are in degrees in all cases, and only the unit of the rows varies. With metres
    // there, no reference is assumed and the code remains 0.
    for (const auto& [unit, expected] : {std::pair("degrees_north", 4326), {"degreeN", 4326}, {"m", 0}})
        for (const bool hasTime : {true, false}) {
            const TemporaryFolder folder;
            GDALAllRegister();
            {
                const GDALDatasetUniquePtr file(
                    GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
                const auto root = file->GetRootGroup();
                Dimensions axes = makeAxes(*root, {{"time", "days since 2000-01-01", GDAL_DIM_TYPE_TEMPORAL, {0, 1}},
                                                   {"lat", unit, GDAL_DIM_TYPE_HORIZONTAL_Y, {20, 10}},
                                                   {"lon", "degrees_east", GDAL_DIM_TYPE_HORIZONTAL_X, {5, 15, 25}}});
                // Without its first dimension the variable is a single image. The time axis itself
                // stays in the file and must not matter.
                if (!hasTime) axes.erase(axes.begin());
                makeVariable(*root, "v", axes, GDT_Byte, 1, 0);
            }
            ComPtr<ISpatialReference> reference;
            // Remains 0 where the reference is unknown and has no code.
            int32_t code = 0;
            check(query<IGeoDataset>(openDataset(folder / "a.nc"))->get_SpatialReference(&reference));
            reference->get_FactoryCode(&code);
            EXPECT_EQ(code, expected) << hasTime;
        }
}

// Longitudes 5, 15, 45 form no grid, so the raster has no place on the map. The order of rows is
// still taken from the latitudes.
TEST(FileRasterSlices, HaveTheNorthOnTopWithoutAPlace) {
    const std::string asStored = "100.5 101.5 102.5 / 103.5 . 105.5", turned = "103.5 . 105.5 / 100.5 101.5 102.5";
    // Rising latitudes put the second row of the file on top; falling ones leave the rows as they
    // are stored.
    for (const auto& [latitudes, expected] : {std::pair(std::vector<double>{10, 20}, turned), {{20, 10}, asStored}}) {
        const TemporaryFolder folder;
        makeFile("netCDF", folder / "a.nc", {5, 15, 45}, latitudes);
        EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected);
    }
    // Each pixel has a latitude. In many a Zarr the dimensions have no names: rows are the second ones of "v", and columns of "lat".
    for (const auto& [driver, step, expected] :
         {std::tuple("netCDF", 1, "3 4 5 / 0 1 2"), {"netCDF", -1, "0 1 2 / 3 4 5"}, {"Zarr", 1, "0 1 2 / 3 4 5"}}) {
        const TemporaryFolder folder;
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName(driver)->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            // These dimensions have neither positions nor a type. What is known about north comes
            // from the array of latitudes alone, one for each pixel.
            const Dimensions grid = {root->CreateDimension("y", "", "", 2, nullptr), root->CreateDimension("x", "", "", 3, nullptr)};
            makeVariable(*root, "lat", grid, GDT_Float64, 0, -1);
            root->OpenMDArray("lat")->SetUnit("degrees_north");
            // The latitudes are 0 to 5 times the step. With 1 the second row lies further north
            // and comes first; with -1 the first row does.
            root->OpenMDArray("lat")->SetScale(step);
            makeVariable(*root, "v", {root->CreateDimension("time", "", "", 1, nullptr), grid[0], grid[1]}, GDT_Float64, 0, -1);
            // This attribute is the link from the variable to its latitudes.
            root->OpenMDArray("v")->CreateAttribute("coordinates", {}, GDALExtendedDataType::CreateString(), nullptr)->Write("lat");
        }
        if (driver == std::string_view("Zarr")) {
            // This file repeats the attributes of all arrays. If it stayed, the names of
            // dimensions that are deleted below could still be read from it.
            std::filesystem::remove(folder / "a.nc/.zmetadata");
            for (const char* const file : {"a.nc/lat/.zattrs", "a.nc/v/.zattrs"}) {
                CPLJSONDocument attributes;
                ASSERT_TRUE(attributes.Load(folder / file));
                // Without the names nothing tells which dimensions of the two arrays belong
                // together, and the rows are expected as they are stored.
                attributes.GetRoot().Delete("_ARRAY_DIMENSIONS");
                ASSERT_TRUE(attributes.Save(folder / file));
            }
        }
        EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected) << driver;
    }
}

// Units identify rows and columns in any order of dimensions, and names do so without units. This includes single images without dates.
TEST(FileRasterSlices, StandUprightWhateverTheirOrder) {
    // The order gives indexes into time, lat and lon, whose sizes are 2, 2 and 3. For {1, 2, 0} a
    // value is 6 * lat + 2 * lon + time, so the first time shows 6 8 10 for latitude 20 above 0 2
    // 4. For {2, 1, 0} it is 4 * lon + 2 * lat + time, which gives 2 6 10 above 0 4 8. In three
    // cases only the names lat and lon tell rows from columns.
    const struct { std::vector<size_t> order; const char *north, *east, *expected; } cases[] = {
        {{1, 2, 0}, "degrees_north", "degrees_east", "6 8 10 / 0 2 4"},
        {{0, 2, 1}, "degree_N", "degree_E", "1 3 5 / 0 2 4"},
        {{2, 1}, "degreesN", "degreesE", "1 3 5 / 0 2 4"},
        {{1, 2, 0}, "", "", "6 8 10 / 0 2 4"},
        {{2, 1, 0}, "", "", "2 6 10 / 0 4 8"},
        {{2, 1}, "", "", "1 3 5 / 0 2 4"}};
    GDALAllRegister();
    for (const char* const driver : {"netCDF", "Zarr"})
        for (const auto& [order, north, east, expected] : cases) {
            SCOPED_TRACE(std::string(driver) + " " + north);
            const TemporaryFolder folder;
            {
                const GDALDatasetUniquePtr file(
                    GetGDALDriverManager()->GetDriverByName(driver)->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
                const auto root = file->GetRootGroup();
                const Dimensions axes = makeAxes(*root, {{"time", "days since 2000-01-01", "", {0, 1}},
                                                         {"lat", north, "", {10, 20}},
                                                         {"lon", east, "", {5, 15, 25}}});
                Dimensions own;
                // All axes are in the file, even if the variable uses only two of them.
                for (const size_t axis : order) own.push_back(axes[axis]);
                makeVariable(*root, "v", own, GDT_Byte, 0, 255);
            }
            const auto dataset = openDataset(folder / "a.nc");
            ComPtr<IEnvelope> extent;
            check(query<IGeoDataset>(dataset)->get_Extent(&extent));
            EXPECT_EQ(pixels(dataset.get()), expected);
            // The extent does not depend on the order of dimensions or on units.
            EXPECT_EQ(extentText(extent.get()), "0 5 30 25");
            // Any raster of this kind must be able to have an attribute table, which another
            // dataset then finds next to the file.
            const auto classes = makeTable(makeGeodatabase(folder.path()).get(), L"classes", {{L"Value", norvFieldInteger}}, {{1}});
            check(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(classes.get()));
            VARIANT_BOOL hasTable = VARIANT_FALSE;
            bandOf(openDataset(folder / "a.nc"))->HasTable(&hasTable);
            EXPECT_TRUE(hasTable);
            ComPtr<IDataset> picture;
            // What follows is for single images, in which the array lies on its side. Their copy
            // must have the pixels as shown, not as stored.
            if (order.size() > 2) continue;
            EXPECT_EQ(need<IDataset>(dataset)->Copy(L"b.tif"_bstr, openFolder(folder.path()).get(), &picture), S_OK);
            EXPECT_EQ(pixels(picture.get()), expected);
        }
}

// Currents are measured along beams, for example.
TEST(FileRasterSlices, ShowSectionsByTimeWhereNothingTellsAMap) {
    // A value is 6 * first + 3 * second + time. Without any hint the last two dimensions are
    // shown, at the first beam: 0 1 2 above 3 4 5. In the other case the unit identifies the rows
    // as latitudes, and 6 7 8 belongs to latitude 20. The columns are times, as the name lon
    // without a unit does not make them longitudes here.
    for (const auto& [first, second, unit, expected] :
         {std::tuple("beam", "range", "", "0 1 2 / 3 4 5"), {"lat", "lon", "degrees_north", "6 7 8 / 0 1 2"}}) {
        const TemporaryFolder folder;
        makeMap("netCDF", folder / "a.nc", {{first, unit, "", {10, 20}}, {second, "", "", {15, 5}}, {"time", "", "", {0, 1, 2}}});
        EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected) << first;
    }
}

// GDAL does not georeference many maps, and then takes the first row of netCDF for the lowest. Maps that it reads as images have levels.
TEST(FileRasterSlices, ShowOneMapWhereItLies) {
    // Named for the direction of the stored rows: falling positions are shown in stored order,
    // rising ones are turned. The third text is the extent of 3 x 2 pixels without a place.
    const std::string falling = "0 1 2 / 3 4 5", rising = "3 4 5 / 0 1 2", unplaced = "-0.5 -1.5 2.5 0.5";
    // The last field tells whether levels can be built, which is possible for maps that are read
    // as images and not for those that are read as slices.
    const struct {
        const char *driver, *north, *east;
        std::vector<double> rows, columns;
        std::string pixels, extent;
        int32_t reference = 0;
        bool hasLevels = false;
    } cases[] = {
        {"netCDF", "", "", {20, 10}, {5, 15, 25}, falling, "0 5 30 25"},
        {"netCDF", "m", "m", {10, 20}, {5, 15, 25}, rising, "0 5 30 25"},
        {"netCDF", "degrees_north", "degrees_east", {20, 10}, {5, 15, 25}, falling, "0 5 30 25", 4326, true},
        {"netCDF", "degrees_north", "degrees_east", {20, 10}, {5, 15, 45}, falling, unplaced},
        {"netCDF", "degrees_north", "degrees_east", {10, 20}, {5, 15, 45}, rising, unplaced, 0, true},
        {"netCDF", "m", "degrees_east", {20, 10}, {5, 15, 25}, rising, unplaced, 0, true},  // a section
        {"netCDF", "s", "m", {20, 10}, {5, 15, 25}, rising, unplaced, 0, true},
        {"Zarr", "degrees_north", "degrees_east", {10, 20}, {350, 0, 10}, rising, "-15 5 15 25", 4326}};
    for (const auto& test : cases) {
        // The difference of addresses is the index of the case.
        SCOPED_TRACE(&test - cases);
        const TemporaryFolder folder;
        const auto path = folder / "a.nc";
        makeMap(test.driver, path, {{"y", test.north, "", test.rows}, {"x", test.east, "", test.columns}});
        // Opens the file anew and compares everything, so that it can be repeated after each
        // change of the reference. Pixels and extent must not move when only the reference
        // changes.
        const auto expect = [&](int32_t reference) {
            const auto dataset = openDataset(path);
            ComPtr<ISpatialReference> own;
            Variant unit;
            int32_t code = 0;
            check(need<IGeoDataset>(dataset)->get_SpatialReference(&own));
            own->get_FactoryCode(&code);
            need<IRasterKeyProperties>(dataset)->GetBandProperty(L"units"_bstr, 0, unit.Out());
            EXPECT_EQ(pixels(dataset.get()), test.pixels);
            EXPECT_EQ(extentOf(dataset), test.extent);
            EXPECT_EQ(code, reference);
            EXPECT_EQ(unit, Variant(L"K"));
            // Also shows which way the file was opened: slices refuse to build levels.
            EXPECT_EQ(need<IRasterPyramid3>(dataset)->BuildPyramid(1, rstResampleNearest), test.hasLevels ? S_OK : E_NOTIMPL);
        };
        expect(test.reference);
        // The reference is first set on the image as GDAL shows it and then replaced through the
        // multidimensional view. Each time the file is opened without the option afterwards and
        // has to show the reference that was set last.
        for (const auto& [opensMaps, reference] : {std::pair("NO", 32633), {"YES", 3857}}) {  // as GDAL shows it, and as it lies
            {
                // The option is set for this block only. expect runs after it, with the setting
                // that users have.
                const CPLConfigOptionSetter wanted("OPEN_AS_MDIM", opensMaps, false);
                check(need<IGeoDatasetSchemaEdit>(openDataset(path))->AlterSpatialReference(spatialReference(reference).get()));
            }
            expect(reference);
        }
    }
}

// Somebody saw the rows upside down, and georeferenced them like that.
TEST(FileRasterSlices, StayWhereATransformWasMadeForGdalsRows) {
    // The positions 20, 10 alone would put 0 1 2 on top. A transform was made while GDAL showed 3
    // 4 5 on top, so turning the rows now would leave each of them in the wrong place.
    const TemporaryFolder folder;
    makeMap("netCDF", folder / "a.nc", {{"y", "", "", {20, 10}}, {"x", "", "", {5, 15, 25}}});
    {
        // Switches off the multidimensional view, so the transform belongs to the rows as GDAL
        // orders them.
        const CPLConfigOptionSetter wanted("OPEN_AS_MDIM", "NO", false);
        placeOnMap(openDataset(folder / "a.nc").get(), 3, 2);
    }
    const auto dataset = openDataset(folder / "a.nc");
    EXPECT_EQ(extentOf(dataset), "0 0 3 2");
    EXPECT_EQ(pixels(dataset.get()), "3 4 5 / 0 1 2");
}

TEST(FileRasterSlices, KeepTheReferenceOfAMapThatLayOnItsSide) {
    // The array has 3 rows of x and 2 columns of y. Opened as an image it is shown like that, and
    // opened as a map it is turned to 2 rows of 3 columns.
    const TemporaryFolder folder;
    makeMap("Zarr", folder / "a.zarr", {{"x", "m", "", {5, 15, 25}}, {"y", "m", "", {20, 10}}});
    {
        const CPLConfigOptionSetter wanted("OPEN_AS_MDIM", "NO", false);
        check(need<IGeoDatasetSchemaEdit>(openDataset(folder / "a.zarr"))->AlterSpatialReference(spatialReference(32633).get()));
    }
    const auto dataset = openDataset(folder / "a.zarr");
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    check(need<IGeoDataset>(dataset)->get_SpatialReference(&reference));
    reference->get_FactoryCode(&code);
    // The reference that was set on the image also holds for the turned map, since turning does
    // not change the coordinates.
    EXPECT_EQ(code, 32633);
    // The extent comes from the positions of the axes, not from the shape that the image had.
    EXPECT_EQ(extentOf(dataset), "0 5 30 25");
}

// Precipitation data are in files whose extension hides that they are netCDF, too.
TEST(FileRasterSlices, AreFoundInHdf5) {
    const TemporaryFolder folder;
    // The three files differ in what there is to find: slices with a map, a single map on its
    // side, and a section with latitudes but no longitudes.
    makeFile("netCDF", folder / "cube.nc");
    makeMap("netCDF", folder / "map.nc", {{"lon", "degrees_east", "", {5, 15, 25}}, {"lat", "degrees_north", "", {10, 20}}});
    makeMap("netCDF", folder / "section.nc", {{"lat", "degrees_north", "", {10, 20}}, {"depth", "m", "", {5, 15, 25}}});
    // In the map a value is 2 * lon + lat, hence 1 3 5 for latitude 20. The section is not a map:
    // its rows stay as stored and its extent counts pixels.
    for (const auto& [name, expected, extent] : {std::tuple("cube", "103.5 . 105.5 / 100.5 101.5 102.5", "0 5 30 25"),
                                                 {"map", "1 3 5 / 0 2 4", "0 5 30 25"},
                                                 {"section", "0 1 2 / 3 4 5", "-0.5 -1.5 2.5 0.5"}}) {
        const auto path = folder / (std::string(name) + ".HDF5");
        // The content stays the same and only the extension changes, so the format has to be
        // recognized without the help of the name.
        std::filesystem::rename(folder / (std::string(name) + ".nc"), path);
        const auto dataset = openDataset(path);
        EXPECT_EQ(pixels(dataset.get()), expected) << name;
        EXPECT_EQ(extentOf(dataset), extent) << name;
    }
}

// Ocean models list the coordinates of the pixels in any order. GDAL takes that for the order of dimensions.
TEST(FileRasterSlices, HaveTheirRowsWhereEachPixelHasAPlace) {
    // The order gives indexes into time, y and x, with sizes 2, 2 and 3. For {1, 2, 0} a value is
    // 6 * y + 2 * x + time, which gives 6 8 10 above 0 2 4. For {0, 2, 1} the rows run along x,
    // with values of 2 * x + y. Latitudes are 3 * y + x and rise along x as well, so the third
    // row, 4 5, comes first.
    const struct { const char* coordinates; std::vector<size_t> order; const char* expected; } cases[] = {
        {"lat lon height", {0, 1, 2}, "3 4 5 / 0 1 2"},
        {"date lon lat", {0, 1, 2}, "3 4 5 / 0 1 2"},
        {"lon lat", {1, 2, 0}, "6 8 10 / 0 2 4"},
        {"lat lon", {0, 2, 1}, "4 5 / 2 3 / 0 1"}};
    for (const auto& [coordinates, order, expected] : cases) {
        SCOPED_TRACE(coordinates);
        const TemporaryFolder folder;
        GDALAllRegister();
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            const Dimensions axes = {root->CreateDimension("time", "", "", 2, nullptr), root->CreateDimension("y", "", "", 2, nullptr),
                                     root->CreateDimension("x", "", "", 3, nullptr)};
            // An array along time only, which the second case lists among the coordinates although
            // it says nothing about pixels.
            makeVariable(*root, "date", {axes[0]}, GDT_Float64, 10, -1);
            root->OpenMDArray("date")->SetUnit("days since 1899-12-30");
            makeVariable(*root, "v", {axes[order[0]], axes[order[1]], axes[order[2]]}, GDT_Float64, 0, -1);
            root->OpenMDArray("v")->CreateAttribute("coordinates", {}, GDALExtendedDataType::CreateString(), nullptr)->Write(coordinates);
            // All three arrays have the same values. Only the unit that lat gets below tells which
            // of them points north.
            for (const char* const name : {"lat", "lon", "height"}) makeVariable(*root, name, {axes[1], axes[2]}, GDT_Float64, 0, -1);
            root->OpenMDArray("lat")->SetUnit("degrees_north");
        }
        EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected);
    }
}

// Writes the first of two rows and looks at what the second one shows, and at which values of the
// first are taken for missing.
TEST(FileRasterSlices, LackWhatWasNeverWrittenOrIsNotValid) {
    // Where no type or attribute says otherwise, the row that was never written is missing. Bytes
    // show it as 255, and with _Unsigned the 16-bit filling of -32767 appears as 65536 - 32767 =
    // 32769. A valid range of 2 to 3 also removes the 0. A missing value of 0.5 cannot occur among
    // integers and removes nothing.
    const struct {
        GDALDataType type;
        const char* attribute;
        std::vector<double> values;
        const char *expected, *turned = nullptr;  // as bands: without latitudes GDAL begins at the other end
    } cases[] = {
        {GDT_Float32, "", {}, "0 2 3 / . . ."},
        {GDT_Int16, "", {}, "0 2 3 / . . ."},
        {GDT_Byte, "", {}, "0 2 3 / 255 255 255"},
        {GDT_Int16, "_Unsigned", {}, "0 2 3 / 32769 32769 32769"},
        {GDT_Int16, "valid_range", {2, 3}, ". 2 3 / . . ."},
        {GDT_Int16, "valid_min", {2}, ". 2 3 / . . ."},
        {GDT_Byte, "valid_max", {2}, "0 2 . / . . ."},
        {GDT_Int16, "valid_range", {271.5, 300.5}, "0 2 3 / . . ."},  // of what packed values stand for
        {GDT_Int16, "missing_value", {2}, "0 . 3 / . . .", ". . . / 0 . 3"},
        {GDT_Float32, "missing_value", {2, 3}, "0 . . / . . .", ". . . / 0 . ."},
        {GDT_Int16, "missing_value", {0.5}, "0 2 3 / . . ."}};
    for (const auto& [type, attribute, values, expected, turned] : cases) {
        const TemporaryFolder folder;
        GDALAllRegister();
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            const auto array = root->CreateMDArray("v",
                                                   {root->CreateDimension("time", "", "", 1, nullptr),
                                                    root->CreateDimension("y", "", "", 2, nullptr),
                                                    root->CreateDimension("x", "", "", 3, nullptr)},
                                                   GDALExtendedDataType::Create(type), nullptr);
            // An attribute without numbers is a flag and is written as the text true.
            if (*attribute && values.empty())
                array->CreateAttribute(attribute, {}, GDALExtendedDataType::CreateString(), nullptr)->Write("true");
            // Whole limits get the type of the array, as limits of stored values have. Fractions
            // are stored as doubles, which fits the meaning of the unpacked values.
            const bool isWhole = !values.empty() && values[0] == std::floor(values[0]);
            if (!values.empty())
                array->CreateAttribute(attribute, {values.size()}, GDALExtendedDataType::Create(isWhole ? type : GDT_Float64), nullptr)
                    ->Write(values.data(), values.size());
            // One slice, one row and three columns: the second row is left out on purpose.
            const GUInt64 start[] = {0, 0, 0};
            const size_t count[] = {1, 1, 3};
            const double row[] = {0, 2, 3};
            array->Write(start, count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), row);
        }
        EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected) << type << attribute;
        // This name opens the variable as an ordinary raster. Only cases with a text for it are
        // compared, where missing_value has to work there, too, with the rows in the other order.
        const std::string variable = "NETCDF:\"" + (folder / "a.nc").string() + "\":v";
        EXPECT_TRUE(!turned || pixels(openDataset(variable).get()) == turned) << type << attribute;
    }
}

// Weather models and copying tools write files so.
TEST(FileRasterSlices, KeepZerosWhereNothingWasFilled) {
    // Without a _FillValue the third value, 1.875 * 2^122 or about 9.96921e+36, is missing and
    // zero is a pixel. Where the attribute names 0, it is the other way round.
    for (const auto& [isNamed, expected] : {std::pair(false, "0 1 . 3"), {true, ". 1 9.96921e+36 3"}}) {
        const TemporaryFolder folder;
        // The HDF5 library writes the file here, so it contains nothing but what the test puts in:
        // no dimensions and no filling that another library would add.
        const hid_t file = H5Fcreate((folder / "a.nc").c_str(), H5F_ACC_TRUNC, H5P_DEFAULT, H5P_DEFAULT), one = H5Screate(H5S_SCALAR);
        const hsize_t size[] = {1, 1, 4};
        const hid_t space = H5Screate_simple(3, size, nullptr);
        const hid_t array = H5Dcreate2(file, "v", H5T_NATIVE_FLOAT, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT);
        const float values[] = {0, 1, 0x1.ep+122f, 3};
        EXPECT_GE(H5Dwrite(array, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, values), 0);
        if (isNamed) {
            const hid_t missing = H5Acreate2(array, "_FillValue", H5T_NATIVE_FLOAT, one, H5P_DEFAULT, H5P_DEFAULT);
            // The attribute has room for one number, so only the first of the values is written:
            // 0.
            H5Awrite(missing, H5T_NATIVE_FLOAT, values);
            H5Aclose(missing);
        }
        H5Dclose(array);
        for (const hid_t shape : {one, space}) H5Sclose(shape);
        // Closed last, because HDF5 keeps a file open as long as an array or attribute in it is
        // open.
        H5Fclose(file);
        EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected);
    }
}

// As masks and classes are stored. GDAL before 3.7 has no such type.
TEST(FileRasterSlices, KeepSignedBytesAtTheirEdges) {
    const TemporaryFolder folder;
    const hid_t file = H5Fcreate((folder / "a.nc").c_str(), H5F_ACC_TRUNC, H5P_DEFAULT, H5P_DEFAULT);
    const hsize_t size[] = {1, 2, 3};
    const hid_t space = H5Screate_simple(3, size, nullptr);
    const hid_t array = H5Dcreate2(file, "v", H5T_NATIVE_SCHAR, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT);
    // Negative values show whether the sign is kept: read as unsigned, -2 would be 254.
    const int8_t values[] = {1, -2, 3, 4, 5, -6};
    EXPECT_GE(H5Dwrite(array, H5T_NATIVE_SCHAR, H5S_ALL, H5S_ALL, H5P_DEFAULT, values), 0);
    H5Dclose(array);
    H5Sclose(space);
    H5Fclose(file);
    const auto raster = fullRaster(openDataset(folder / "a.nc").get());
    // The numbers are the first column and row, and the size, of the part that is read. It begins
    // one row above the raster and reaches one column beyond it, and what lies outside is missing.
    // The stored rows are 1 -2 3 and 4 5 -6.
    EXPECT_EQ(pixels(raster.get(), 1, -1, 3, 3), ". . . / -2 3 . / 5 -6 .");
    // The same on the left side, where the part begins one column before the raster.
    EXPECT_EQ(pixels(raster.get(), -1, 0, 3, 2), ". 1 -2 / . 4 5");
}

// One image without dates is not a slice, and may have levels.
TEST(FileRasterSlices, MixNoMissingValuesIntoLevels) {
    // Averages 2 x 2 pixels for a level. The missing value is given by an attribute other than the
    // NoData value, and building the level has to respect it.
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const Dimensions grid = {root->CreateDimension("y", "", "", 64, nullptr), root->CreateDimension("x", "", "", 64, nullptr)};
        makeVariable(*root, "v", grid, GDT_Int16, 0, -1);
        // The first value of the array is 0, so exactly one pixel is missing.
        root->OpenMDArray("v")->CreateAttribute("missing_value", {}, GDALExtendedDataType::Create(GDT_Int16), nullptr)->Write(0.0);
    }
    ASSERT_EQ(query<IRasterPyramid3>(openDataset(folder / "a.nc"))->BuildPyramid(1, rstResampleAverage), S_OK);
    const auto raster = fullRaster(openDataset(folder / "a.nc").get());
    // Half of 64 in each direction, so that a pixel of the raster corresponds to one of the first
    // level.
    query<IRasterProps>(raster)->put_Width(32);
    query<IRasterProps>(raster)->put_Height(32);
    // The first stored row is the lowest one, so pixel 0 becomes part of row 31. The average of 1,
    // 64 and 65 is 43.3; with the 0 it would be 32.5.
    EXPECT_EQ(pixels(raster.get(), 0, 31, 1, 1), "43");  // of 1, 64 and 65
}

// Two datasets have the same file open. One renames it again and again while four threads read
// through the other, which has to follow each new name.
TEST(FileRasterSlices, AreReadWhileTheirFileIsRenamed) {
    for (const auto& [driver, ending] : {std::pair("netCDF", ".nc"), {"Zarr", ".zarr"}}) {
        const TemporaryFolder folder;
        const auto named = [&](const char* stem) { return BString(String((stem + std::string(ending)).c_str())); };
        makeFile(driver, folder / (std::string("a") + ending));
        const auto dataset = openDataset(folder / (std::string("a") + ending)), other = openDataset(folder / (std::string("a") + ending));
        std::atomic<bool> isDone = false;
        std::vector<std::thread> readers;
        for (int i = 0; i < 4; ++i)
            readers.emplace_back([&] {
                while (!isDone) EXPECT_EQ(pixels(other.get()), "103.5 . 105.5 / 100.5 101.5 102.5") << driver;
            });
        // Even steps rename to b and odd ones back to a, so after 20 steps the file has its first
        // name.
        for (int i = 0; i < 20; ++i) EXPECT_EQ(query<IDataset>(dataset)->Rename(named(i % 2 ? "a" : "b")), S_OK) << driver;
        // Set before joining, since the readers run until they see it.
        isDone = true;
        for (std::thread& reader : readers) reader.join();
        // The second dataset lets go of the file before the first one deletes it.
        query<IRasterDatasetPrivate>(other)->Close();
        EXPECT_EQ(query<IDataset>(dataset)->Delete(), S_OK) << driver;
        // Nothing may remain, neither under one of the two names nor from files beside them.
        EXPECT_TRUE(std::filesystem::is_empty(folder.path())) << driver;
    }
}

// Variable and grid of the new file are the same as before, but it has no time. A raster that was
// opened earlier must fail, because it would otherwise show pixels that do not belong to its
// slice.
TEST(FileRasterSlices, AreNotReadFromAnImageThatTookTheirPlace) {
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    const auto raster = fullRaster(openDataset(folder / "a.nc").get());
    {
        const GDALDatasetUniquePtr image(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "b.nc").c_str(), nullptr, nullptr));
        const auto root = image->GetRootGroup();
        makeVariable(*root, "ice", makeAxes(*root, {{"lat", "", "", {10, 20}}, {"lon", "", "", {5, 15, 25}}}), GDT_Float32, 1, 0);
    }
    std::filesystem::copy_file(folder / "b.nc", folder / "a.nc", std::filesystem::copy_options::overwrite_existing);
    // The dataset is dropped at once. It is opened so that the new content of the path is known
    // before the old raster reads.
    openDataset(folder / "a.nc");
    EXPECT_THROW(readPixels(raster.get()), ComError);
}

// Keeps 150 datasets alive and reads each of them only after all were opened, so the first ones
// cannot rely on having been used just now.
TEST(FileRasterSlices, AreOpenInAnyNumber) {
    if (runsWithFewFiles(128)) return;
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    std::vector<ComPtr<IRasterDataset>> open;
    for (int i = 0; i < 150; ++i) {
        // Each dataset has a copy of its own, as several that share a file would not need more
        // files to be open.
        const auto path = folder / (std::to_string(i) + ".nc");
        std::filesystem::copy_file(folder / "a.nc", path);
        open.push_back(openDataset(path));
        if (i == 0) std::filesystem::remove(path);  // only who has it open can read it
    }
    for (const auto& dataset : open) EXPECT_EQ(pixels(dataset.get()), "103.5 . 105.5 / 100.5 101.5 102.5");
}

// A selection that fits no slice must not lead to a saved file that looks complete. With several
// inputs it is enough if one of them has the slice.
TEST(FileRasterSlices, AreNotSavedWhenNoneMatches) {
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    const auto raster = fullRaster(openDataset(folder / "a.nc").get()), other = fullRaster(openDataset(folder / "a.nc").get());
    const auto select = [](const ComPtr<IRaster>& from, double time) {
        const auto selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
        const auto wanted = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
        // Selects the time within one variable only; temp has the same times.
        wanted->put_VariableName(L"ice"_bstr);
        wanted->put_DimensionName(L"StdTime"_bstr);
        const auto times = create<IDoubleArray>(CLSID_DoubleArray);
        times->Add(time);
        wanted->put_MinimumValues(times.get());
        selection->Add(wanted.get());
        check(query<IMultidimensionalRaster>(from)->putref_MultidimensionalDefinition(selection.get()));
    };
    const auto save = [&](const ComPtr<IRaster>& from) {
        ComPtr<IDataset> saved;
        return query<ISaveAs>(from)->SaveAs(L"a.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, &saved);
    };
    // This raster never finds its slice, as the times are 36526 and 36527.5. It serves as the
    // second input below.
    select(other, 36528);
    // The first time exists and the second does not. The function raster has the same result in
    // both cases, so its success depends on the input called Raster alone.
    for (const auto& [time, expected] : {std::pair{36527.5, S_OK}, {36528.0, E_INVALIDARG}}) {
        select(raster, time);
        EXPECT_EQ(save(raster), expected) << time;
        const auto computed = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        check(computed->Init(create<IRasterFunction>(CLSID_IdentityFunction).get(),
                             makeArguments({{L"Raster", Variant(raster)}, {L"Other", Variant(other)}}).get()));
        EXPECT_EQ(save(fullRaster(computed.get())), expected) << "one of two inputs is enough";
    }
}

// Damages compressed pixels and then saves them. The call has to fail, and its message has to say
// which file was the cause.
TEST(FileRasterSlices, NameTheirFileWhereItIsDamaged) {
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const Dimensions axes = {root->CreateDimension("time", "", "", 2, nullptr), root->CreateDimension("y", "", "", 100, nullptr),
                                 root->CreateDimension("x", "", "", 100, nullptr)};
        // Each of the two slices becomes one compressed block.
        const char* const options[] = {"COMPRESS=DEFLATE", "BLOCKSIZE=1,100,100", nullptr};
        const auto array = root->CreateMDArray("v", axes, GDALExtendedDataType::Create(GDT_Float64), options);
        std::vector<double> noise(20000);
        // Values like noise hardly get smaller when compressed, so almost the whole file consists
        // of pixels.
        for (size_t i = 0; i < noise.size(); ++i) noise[i] = std::sin(double(i) * double(i));
        const GUInt64 start[] = {0, 0, 0};
        const size_t count[] = {2, 100, 100};
        array->Write(start, count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), noise.data());
    }
    {
        std::fstream file(folder / "a.nc", std::ios::in | std::ios::out | std::ios::binary);
        // A quarter of the way through the file lies within the first of the two blocks. 1000
        // wrong bytes there break the compressed data and leave the structure of the file
        // readable.
        file.seekp(std::streamoff(std::filesystem::file_size(folder / "a.nc") / 4));
        file << std::string(1000, 'x');
    }
    ComPtr<IDataset> saved;
    ComPtr<IErrorInfo> last;
    BString message;
    EXPECT_LT(need<ISaveAs>(fullRaster(openDataset(folder / "a.nc").get()))
                  ->SaveAs(L"b.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, &saved),
              0);
    // The message is kept for each thread, so it has to be fetched on the one that called SaveAs,
    // before another call replaces it.
    ASSERT_EQ(GetErrorInfo(0, &last), S_OK);
    last->GetDescription(&message);
    EXPECT_THAT(String(message).ToUtf8(), testing::HasSubstr("a.nc"));
}

// Changes a dataset, drops it and opens the file again. What was set has to come back from beside
// the file, since slices do not write into it.
TEST(FileRasterSlices, KeepWhatIsPutOnThem) {
    for (const auto& [driver, name] : {std::pair("netCDF", "a.nc"), {"Zarr", "a.zarr"}}) {
        SCOPED_TRACE(driver);
        const TemporaryFolder folder;
        makeFile(driver, folder / name);
        // Only the mean differs between the variables, which shows whether their statistics are
        // kept apart.
        const auto statisticsWith = [](double mean) {
            const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
            statistics->put_Minimum(0);
            statistics->put_Maximum(99);
            statistics->put_Mean(mean);
            return statistics;
        };
        const auto meanOf = [&](IUnknown* dataset, BSTR variable) {
            ComPtr<IRasterStatistics> statistics;
            double mean = NAN;
            query<IMultidimensionalRasterBand>(bandOf(dataset))->get_Statistics(variable, &statistics);
            if (statistics) statistics->get_Mean(&mean);
            return mean;
        };
        {
            const auto dataset = openDataset(folder / name);
            const auto band = query<IMultidimensionalRasterBandEdit>(bandOf(dataset.get()));
            check(band->AlterStatistics(L"ice"_bstr, statisticsWith(30).get()));
            check(band->AlterStatistics(L"temp"_bstr, statisticsWith(4).get()));
            check(query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"near")));
            // This does not replace the missing value of the variable but adds to it: afterwards
            // both 104.5 and 102.5 are shown as dots.
            check(query<IRasterProps>(bandOf(dataset.get()))->put_NoDataValue(Variant(102.5)));
            check(query<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(4326).get()));
            // Refreshing reads metadata anew and must not lose the changes made just before.
            EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
        }
        // The first dataset ended with its block, so all that follows was read from storage.
        const auto dataset = openDataset(folder / name);
        EXPECT_EQ(meanOf(dataset.get(), L"ice"_bstr), 30);
        EXPECT_EQ(meanOf(dataset.get(), L"temp"_bstr), 4);
        BString bandName;
        bandOf(dataset.get())->get_Bandname(&bandName);
        EXPECT_EQ(bandName, L"near");
        EXPECT_EQ(pixels(dataset.get()), "103.5 . 105.5 / 100.5 101.5 .");
        ComPtr<ISpatialReference> reference;
        ComPtr<IEnvelope> extent;
        int32_t code = 0;
        query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
        reference->get_FactoryCode(&code);
        EXPECT_EQ(code, 4326);
        query<IGeoDataset>(dataset)->get_Extent(&extent);
        // Setting a spatial reference does not move the raster.
        EXPECT_EQ(extentText(extent.get()), "0 5 30 25");
    }
}

// A mask of another size does not hide the slices, and a file with two images of different sizes is not empty.
TEST(FileRasterSlices, FindsTheGridOfTheSlices) {
    // The variable a is an image of 2 x 3 pixels, and b is one of 2 x 2 that either has times or
    // not. With times, b is shown from its first slice, 20 to 23. Without them neither is a slice,
    // and the first image is shown.
    for (const bool hasSlices : {true, false}) {
        const TemporaryFolder folder;
        GDALAllRegister();
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("Zarr")->CreateMultiDimensional((folder / "a.zarr").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            const Dimensions axes = makeAxes(*root, {{"time", "", "", {1, 2}},
                                                     {"y", "m", GDAL_DIM_TYPE_HORIZONTAL_Y, {2, 1}},
                                                     {"x", "m", GDAL_DIM_TYPE_HORIZONTAL_X, {1, 2}},
                                                     {"wide", "m", GDAL_DIM_TYPE_HORIZONTAL_X, {1, 2, 3}}});
            makeVariable(*root, "a", {axes[1], axes[3]}, GDT_Byte, 10, 0);
            makeVariable(*root, "b", hasSlices ? Dimensions{axes[0], axes[1], axes[2]} : Dimensions{axes[1], axes[2]}, GDT_Byte, 20, 0);
        }
        EXPECT_EQ(pixels(openDataset(folder / "a.zarr").get()), hasSlices ? "20 21 / 22 23" : "10 11 12 / 13 14 15");
    }
}

// Bounds of cells, and vertical sections, do not hide the map that follows them.
TEST(FileRasterSlices, ShowTheMapAmongOtherArrays) {
    // Names the indexes of the list of axes below, so the two orders have to stay the same. End,
    // Line and Pixel are dimensions without positions that are appended after the others.
    enum { Time, Level, Latitude, Longitude, Metres, Frequency, End, Line, Pixel };
    // Values begin with 0 in the first variable and 50 in the second, so the text shows which one
    // was chosen. The first cases pass over bounds, sections and plain lines for the map in the
    // second variable. The sixth stays with the first variable, whose rows are in metres. In the
    // last, a section along latitudes comes before an array of lines and pixels that have no
    // positions.
    const struct { std::vector<size_t> first, second; const char *expected, *role = nullptr; } cases[] = {
        {{Latitude, End}, {Latitude, Longitude}, "53 54 55 / 50 51 52", "bounds"},
        {{Latitude, End}, {Level, Latitude}, "52 53 / 50 51", "bounds"},
        {{Latitude, End}, {Latitude, Longitude}, "53 54 55 / 50 51 52"},
        {{Time, Level, Latitude}, {Time, Latitude, Longitude}, "53 54 55 / 50 51 52"},
        {{Time, Line, Pixel}, {Time, Latitude, Longitude}, "53 54 55 / 50 51 52"},
        {{Time, Metres, Level}, {Time, Latitude, Longitude}, "0 1 / 2 3 / 4 5"},
        {{Time, Line, Pixel}, {Time, Frequency, Level}, "0 1 2 3"},
        {{Time, Latitude, Level}, {Time, Line, Pixel}, "2 3 / 0 1"}};
    GDALAllRegister();
    for (const char* const driver : {"netCDF", "Zarr"})
        for (const auto& [first, second, expected, role] : cases) {
            SCOPED_TRACE(std::string(driver) + " " + testing::PrintToString(first) + testing::PrintToString(second));
            const TemporaryFolder folder;
            {
                const GDALDatasetUniquePtr file(
                    GetGDALDriverManager()->GetDriverByName(driver)->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
                const auto root = file->GetRootGroup();
                Dimensions axes = makeAxes(*root, {{"time", "days since 2000-01-01", "", {0}},
                                                   {"level", "hPa", "", {500, 1000}},
                                                   {"lat", "degrees_north", "", {10, 20}},
                                                   {"lon", "degrees_east", "", {5, 15, 25}},
                                                   {"y", "m", "", {3, 2, 1}},
                                                   {"frequency", "Hz", "", {1, 2, 3, 4, 5}}});
                for (const auto& [name, size] : {std::pair("end", 2), {"line", 1}, {"pixel", 4}})
                    axes.push_back(root->CreateDimension(name, "", "", size, nullptr));
                const auto of = [&](const std::vector<size_t>& order) {
                    Dimensions own;
                    for (const size_t axis : order) own.push_back(axes[axis]);
                    return own;
                };
                makeVariable(*root, "a", of(first), GDT_Byte, 0, 255);
                makeVariable(*root, "b", of(second), GDT_Byte, 50, 255);
                // The second variable names the first one as its bounds, which marks it as an
                // accessory. The third case is the same without this hint.
                if (role) root->OpenMDArray("b")->CreateAttribute(role, {}, GDALExtendedDataType::CreateString(), nullptr)->Write("a");
                for (const char* const name : {"a", "b"})
                    if (driver == std::string_view("Zarr")) nameDimensions(*root->OpenMDArray(name));
            }
            EXPECT_EQ(pixels(openDataset(folder / "a.nc").get()), expected);
        }
}

// Weather models and polar grids name their dimensions differently. If there are several arrays of positions along one, none is used.
TEST(FileRasterSlices, LieWhereAnAttributeLeads) {
    // The attribute lists the arrays that hold the positions. With date and start there are two
    // along the same dimension and no time is known, but the place on the map is not affected. In
    // the last case xgrid is not listed, so the columns have no positions and there is no grid at
    // all.
    for (const auto& [coordinates, time, expected] : {std::tuple("date xgrid ygrid", 10.0, "0 5 30 25"),
                                                      {"date start xgrid ygrid", NAN, "0 5 30 25"},
                                                      {"ygrid date", 10.0, "-0.5 -1.5 2.5 0.5"}}) {
        SCOPED_TRACE(coordinates);
        const TemporaryFolder folder;
        GDALAllRegister();
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("Zarr")->CreateMultiDimensional((folder / "a.zarr").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            const Dimensions axes = {root->CreateDimension("t", "", "", 2, nullptr), root->CreateDimension("y", "", "", 2, nullptr),
                                     root->CreateDimension("x", "", "", 3, nullptr)};
            for (const char* const name : {"date", "start"}) {
                // The unit counts from day 0 of the dates used here, so the first value, 10, is
                // also the expected time.
                makeVariable(*root, name, {axes[0]}, GDT_Float64, 10, -1);
                root->OpenMDArray(name)->SetUnit("days since 1899-12-30");
            }
            // The stored positions are packed: 0, 1, 2 times 10 plus 5 are 5, 15, 25, and 0, 1
            // times 10 plus 10 are 10, 20. Cells of 10 around them reach from 0 to 30 and from 5
            // to 25.
            for (const auto& [name, axis, start] : {std::tuple("xgrid", axes[2], 5), {"ygrid", axes[1], 10}}) {
                makeVariable(*root, name, {axis}, GDT_Float64, 0, -1);
                root->OpenMDArray(name)->SetScale(10);
                root->OpenMDArray(name)->SetOffset(start);
            }
            makeVariable(*root, "v", axes, GDT_Byte, 0, 255);
            root->OpenMDArray("v")->CreateAttribute("coordinates", {}, GDALExtendedDataType::CreateString(), nullptr)->Write(coordinates);
            // Goes through the arrays of positions, too, as they can only be matched with the
            // variable through the names of their dimensions.
            for (const std::string& name : root->GetMDArrayNames()) nameDimensions(*root->OpenMDArray(name));
        }
        const auto dataset = openDataset(folder / "a.zarr");
        ComPtr<IEnvelope> extent;
        check(query<IGeoDataset>(dataset)->get_Extent(&extent));
        EXPECT_EQ(extentText(extent.get()), expected);
        EXPECT_THAT(onlyTime(dataset.get()), testing::NanSensitiveDoubleEq(time));
    }
}

// The function returns its input unchanged, so its slices must have the pixels and the order of
// those in the file: 0 and 1 are times of ice, and 6 is the second time and depth of temp.
TEST(FileRasterSlices, AreThoseOfAFunctionToo) {
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    ComPtr<IFunctionRasterDataset> computed;
    ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, openDataset(folder / "a.nc").get(), nullptr, &computed), S_OK);
    ComPtr<IArray> rasters;
    ASSERT_EQ(need<IMultidimensionalRasterDataset>(computed)->CreateRasters(&rasters), S_OK);
    for (const auto& [slice, expected] :
         {std::pair(0, "103.5 . 105.5 / 100.5 101.5 102.5"), {1, "109.5 110.5 111.5 / 106.5 107.5 108.5"}, {6, "27 28 29 / 24 25 26"}}) {
        ComPtr<IUnknown> raster;
        rasters->get_Element(slice, &raster);
        EXPECT_EQ(pixels(need<IRaster>(raster).get()), expected) << slice;
    }
}

// A raster has one selection of slices for all its bands. Bands can therefore be joined only if
// each of them still shows the same pixels under the common selection; otherwise adding them fails
// and the raster stays as it was.
TEST(FileRasterSlices, KeepTheirPixelsAsBands) {
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "b.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        makeVariable(*root, "snow",
                     makeAxes(*root, {{"time", "days since 2000-01-01", GDAL_DIM_TYPE_TEMPORAL, {0}},
                                      {"lat", "degrees_north", GDAL_DIM_TYPE_HORIZONTAL_Y, {20, 10}},
                                      {"lon", "degrees_east", GDAL_DIM_TYPE_HORIZONTAL_X, {5, 15, 25}}}),
                     GDT_Float32, 0, -1);
    }
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "c.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        makeVariable(*root, "height",
                     makeAxes(*root, {{"lon", "degrees_east", GDAL_DIM_TYPE_HORIZONTAL_X, {5, 15, 25}},
                                      {"lat", "degrees_north", GDAL_DIM_TYPE_HORIZONTAL_Y, {20, 10}}}),
                     GDT_Float32, 0, -1);
    }
    // Gives the raster of one slice. With a variable, the index counts only its slices; without
    // one, it counts those of the whole file.
    const auto sliceOf = [&](const char* name, int32_t index, const wchar_t* variable = nullptr) {
        const auto selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
        const auto wanted = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
        // Without a variable this definition remains unused.
        wanted->put_VariableName(BString(variable));
        selection->Add(wanted.get());
        const auto whole = need<IMultidimensionalRaster2>(fullRaster(openDataset(folder / name).get()));
        if (variable) check(whole->putref_MultidimensionalDefinition(selection.get()));
        ComPtr<IArray> rasters;
        ComPtr<IUnknown> raster;
        check(whole->CreateRasters(&rasters));
        check(rasters->get_Element(index, &raster));
        return raster;
    };
    const ComPtr<IUnknown> plain = makeRaster({.columns = 3, .rows = 2, .type = rstPixelF32, .bottom = 5, .cellSize = 10});
    const ComPtr<IUnknown> first = sliceOf("a.nc", 0), second = sliceOf("a.nc", 1), whole = fullRaster(openDataset(folder / "a.nc").get()),
                           other = sliceOf("b.nc", 0), firstOfTemp = sliceOf("a.nc", 0, L"temp"),
                           map = fullRaster(openDataset(folder / "c.nc").get());
    const std::string firstPixels = "103.5 . 105.5 / 100.5 101.5 102.5", secondPixels = "109.5 110.5 111.5 / 106.5 107.5 108.5";
    // Two slices of one variable exclude each other, as do the two variables. The first slice goes
    // with snow, which has the same date, but the second does not, because snow has no such time.
    // A raster without a choice of its own follows when it comes second, so whole shows the second
    // slice after it. Maps and plain rasters have no slices and go with any.
    const struct { ComPtr<IUnknown> one, two; HRESULT result; std::string pixels; } cases[] = {
        {first, second, E_INVALIDARG, firstPixels},
        {second, first, E_INVALIDARG, secondPixels},
        {whole, second, E_INVALIDARG, firstPixels},
        {second, whole, S_OK, secondPixels + " | " + secondPixels},
        {second, other, E_INVALIDARG, secondPixels},
        {second, second, S_OK, secondPixels + " | " + secondPixels},
        {first, other, S_OK, firstPixels + " | 0 1 2 / 3 4 5"},
        {second, map, S_OK, secondPixels + " | 0 2 4 / 1 3 5"},
        {first, firstOfTemp, E_INVALIDARG, firstPixels},
        {firstOfTemp, plain, S_OK, "3 . 5 / 0 1 2 | 0 1 2 / 10 11 12"},
        {plain, second, S_OK, "0 1 2 / 10 11 12 | " + secondPixels}};
    const auto band = bandOf(whole);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto joined = create<IRasterBandCollection>(CLSID_Raster);
        // The first raster can always be added, as there is nothing yet that it could contradict.
        EXPECT_EQ(joined->AppendBands(need<IRasterBandCollection>(c.one).get()), S_OK);
        EXPECT_EQ(joined->AppendBands(need<IRasterBandCollection>(c.two).get()), c.result);
        EXPECT_EQ(pixels(query<IRaster>(joined).get()), c.pixels);
        // Removes band 0 until the count is 0. Starting with 1 makes sure that the count is asked
        // for after the first removal.
        for (int32_t count = 1; count > 0; joined->get_Count(&count)) joined->Remove(0);
        // With the bands the selection has gone, too, so a raster without a choice shows its first
        // slice again.
        EXPECT_EQ(joined->AppendBands(need<IRasterBandCollection>(whole).get()), S_OK);
        EXPECT_EQ(pixels(query<IRaster>(joined).get()), firstPixels);
    }
    // The slice is removed with its bands.
    {
        const auto joined = create<IRasterBandCollection>(CLSID_Raster);
        EXPECT_EQ(joined->AppendBands(need<IRasterBandCollection>(second).get()), S_OK);
        joined->Clear();
        EXPECT_EQ(joined->Add(band.get(), 0), S_OK);
        EXPECT_EQ(pixels(query<IRaster>(joined).get()), firstPixels);
    }
    // The caller's selection applies to all datasets that are added.
    ComPtr<IMultidimensionalDefinition> selected;
    check(need<IMultidimensionalRaster>(second)->get_MultidimensionalDefinition(&selected));
    const auto joined = create<IRasterBandCollection>(CLSID_Raster);
    // Set on the raster itself, before it has any bands, and not taken over from one of them.
    check(need<IMultidimensionalRaster>(joined)->putref_MultidimensionalDefinition(selected.get()));
    for (int i = 0; i < 2; ++i) EXPECT_EQ(joined->AppendBands(need<IRasterBandCollection>(openDataset(folder / "a.nc")).get()), S_OK);
    EXPECT_EQ(pixels(query<IRaster>(joined).get()), secondPixels + " | " + secondPixels);
    // Unlike the selection that came with bands, the caller's own one outlasts them: the band that
    // is added now shows the second slice.
    joined->Clear();
    EXPECT_EQ(joined->Add(band.get(), 0), S_OK);
    EXPECT_EQ(pixels(query<IRaster>(joined).get()), secondPixels);
}

// Months of 30 days have days that do not exist otherwise: these fall on the first days of March.
TEST(FileRasterSlices, AreFoundWhereDatesAndNamesRepeat) {
    // In this calendar the times are the 29th and 30th of February and the 1st and 2nd of March.
    // The first two do not exist in 2001, so dates occur twice. The variables T and t differ only
    // in case. Dates or names alone are therefore not enough to tell the slices apart.
    const TemporaryFolder folder;
    GDALAllRegister();
    {
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const Dimensions axes = makeAxes(*root, {{"time", "days since 2001-02-29", GDAL_DIM_TYPE_TEMPORAL, {0, 1, 2, 3}, "360_day"},
                                                 {"y", "m", GDAL_DIM_TYPE_HORIZONTAL_Y, {1}},
                                                 {"x", "m", GDAL_DIM_TYPE_HORIZONTAL_X, {1, 2}}});
        makeVariable(*root, "T", axes, GDT_Byte, 0, 255);
        makeVariable(*root, "t", axes, GDT_Byte, 8, 255);
    }
    const auto dataset = openDataset(folder / "a.nc");
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IDoubleArray> times;
    ComPtr<IArray> rasters;
    double firstOfMarch = 0;
    check(need<IMultidimensionalDataset>(dataset)->get_MultidimensionalInfo(&info));
    check(info->GetDimensionValues(L"StdTime"_bstr, L"T"_bstr, &times, nullptr));
    check(times->get_Element(2, &firstOfMarch));
    // The first of March 2001: the first of January is day 36892, and 59 days follow.
    EXPECT_EQ(firstOfMarch, 36951);
    check(need<IMultidimensionalRasterDataset>(dataset)->CreateRasters(&rasters));
    // Each slice has two pixels, and t continues after T with 8. Slice i must therefore show 2 * i
    // and 2 * i + 1 throughout, without any slice appearing twice.
    for (int32_t i = 0; i < 8; ++i) {
        ComPtr<IUnknown> raster;
        check(rasters->get_Element(i, &raster));
        EXPECT_EQ(pixels(need<IRaster>(raster).get()), std::to_string(2 * i) + " " + std::to_string(2 * i + 1));
    }
}

TEST(FileRasterSlices, AreTheFirstOnesThatAreAskedFor) {
    using Times = std::vector<double>;
    // The only pixel of a slice is the index of its time. Asking for 4 and 2 gives 1, because the
    // order of the file decides and not that of the request. From 1.5 to 3.5 the first match is 2,
    // at index 1. A difference of 9e-9 still counts as equal, while 2.5 matches nothing. The last
    // case uses the name of the axis in the file instead of StdTime and finds no slice.
    const struct { Times times, from, to; const char* slice; const wchar_t* dimension = L"StdTime"; } cases[] = {
        {{1, 2, 3, 4}, {4, 2}, {4, 2}, "1"}, {{1, 2, 3, 4}, {1.5}, {3.5}, "1"}, {{1, 2, 3, 4}, {3 + 9e-9}, {3 + 9e-9}, "2"},
        {{1, 2, 3, 4}, {2.5}, {2.5}, "."},   {{4, 3, 2, 1}, {4}, {4}, "0"},     {{3, 1, 4, 2}, {3}, {4}, "0"},
        {{1, 2, 3, 4}, {3}, {3}, ".", L"time"}};
    GDALAllRegister();
    for (const auto& [times, from, to, slice, dimension] : cases) {
        const TemporaryFolder folder;
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            makeVariable(*root, "T", makeAxes(*root, {{"time", "days since 1899-12-30", GDAL_DIM_TYPE_TEMPORAL, times},
                                                      {"y", "m", GDAL_DIM_TYPE_HORIZONTAL_Y, {1}},
                                                      {"x", "m", GDAL_DIM_TYPE_HORIZONTAL_X, {1}}}), GDT_Byte, 0, 255);
        }
        const auto raster = fullRaster(openDataset(folder / "a.nc").get());
        const auto selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
        const auto wanted = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
        const auto minimum = create<IDoubleArray>(CLSID_DoubleArray), maximum = create<IDoubleArray>(CLSID_DoubleArray);
        // Minimum and maximum are lists of equal length, and each pair is a range; equal numbers
        // ask for a single time.
        for (const double time : from) check(minimum->Add(time));
        for (const double time : to) check(maximum->Add(time));
        check(wanted->put_DimensionName(BString(dimension)));
        check(wanted->put_MinimumValues(minimum.get()));
        check(wanted->put_MaximumValues(maximum.get()));
        check(selection->Add(wanted.get()));
        // A condition on a dimension that the file does not have must not exclude its slices.
        const auto other = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);  // as of a file with more dimensions
        check(other->put_DimensionName(L"depth"_bstr));
        check(other->put_MinimumValues(minimum.get()));
        check(selection->Add(other.get()));
        check(need<IMultidimensionalRaster>(raster)->putref_MultidimensionalDefinition(selection.get()));
        EXPECT_EQ(pixels(raster.get()), slice) << testing::PrintToString(times) << " from " << from[0];
    }
}

// A copy that held one slice would lose the others without a word, so copying the whole file is
// refused. Opened by the name of a variable, the slices are bands and all of them are copied.
TEST(FileRasterSlices, AreNotLostInGeodatabases) {
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    const auto geodatabase = makeGeodatabase(folder.path());
    // Gives the result together with the pixels of the copy, or with an empty text if there is
    // none.
    const auto copy = [&](const std::string& name) {
        ComPtr<IDataset> copied;
        const HRESULT result = need<IDataset>(openDataset(name))->Copy(L"a"_bstr, geodatabase.get(), &copied);
        return std::pair(result, copied ? pixels(copied.get()) : "");
    };
    const std::string path = folder / "a.nc";
    EXPECT_EQ(copy(path), std::pair(E_NOTIMPL, std::string()));
    EXPECT_EQ(copy("NETCDF:\"" + path + "\":ice"),
              std::pair(S_OK, std::string("103.5 . 105.5 / 100.5 101.5 102.5 | 109.5 110.5 111.5 / 106.5 107.5 108.5")));
}

// The expected numbers are days since 1899-12-30, in which the fraction is the time of day. Each
// case has a single slice, whose time is read from the description.
TEST(FileRasterSlices, TurnsTimesIntoDates) {
    const TemporaryFolder folder;
    // Day 1 after January 30 is February 1 in a year of 360 days, 36557. Two days after February
    // 28 is March 1 if each year has a 29th, 36951. The day after 1582-10-04 is the 15th in the
    // standard calendar and the 5th in the proleptic one, hence the difference of 10. A zone of
    // -6:00 adds a quarter of a day, and 06:00 +0530 is half past midnight, to which 60000 seconds
    // are added.
    struct Case { const char *unit, *calendar; double value, date; };
    // noon of the 28th
    for (const Case& test : {Case{"hours since 1899-12-30 06:00:00", "standard", 12, 0.75},
                             {"days since 1899-12-30", "", -1.5, -2.5},
                             {"seconds since 1970-01-01T00:00:00Z", "gregorian", 86400, 25570},
                             {"days since 2000-02-28", "noleap", 1, 36586},
                             {"days since 2000-01-30", "360_day", 1, 36557},
                             {"days since 2001-02-28", "all_leap", 2, 36951},
                             {"days since 2001-12-31", "366_day", -366, 36891},
                             {"months since 2000-11-15", "", 3, 36937},
                             {"hours since 1-1-1 00:00:0.0", "", 17067072, 17533},  // 1948, counted through the old calendar
                             {"days since 850-01-01", "gregorian", 0, -383502},
                             {"days since 1582-10-04", "standard", 1, -115858},
                             {"days since 1582-10-04", "proleptic_gregorian", 1, -115868},
                             {"Days Since 2000-01-01 00:00:00 -6:00", "", 0, 36526.25},
                             {"nanoseconds since 2000-01-01 06:00 +0530", "", 6e13, 36526.715277777777}}) {
        // The expected date serves as the file name, as no two cases share one.
        const auto path = folder / (std::to_string(test.date) + ".nc");
        {
            GDALAllRegister();
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            makeVariable(*root, "v",
                         makeAxes(*root, {{"time", test.unit, GDAL_DIM_TYPE_TEMPORAL, {test.value}, test.calendar},
                                          {"y", "m", GDAL_DIM_TYPE_HORIZONTAL_Y, {2, 1}},
                                          {"x", "m", GDAL_DIM_TYPE_HORIZONTAL_X, {1, 2}}}),
                         GDT_Byte, 1, 0);
        }
        EXPECT_DOUBLE_EQ(onlyTime(openDataset(path).get()), test.date) << test.unit;
    }
}

// Weather satellites store packed positions of their pixels, as angles or in kilometres.
TEST(FileRasterSlices, LieWhereTheirAxesTell) {
    // The distance from which angles are seen. An angle in radians times this height is a distance
    // in metres on the projection.
    const double height = 35786000;
    // metres is the length of one unit of the axes, and ownUnit that of the unit in the spatial
    // reference. The extent is expected in the latter, whatever the axes use.
    struct Case { const char* unit; double metres, ownUnit; const char* extent; };
    for (const Case& test : {Case{"rad", height, 1, "1000 6000 7000 10000"},
                             {"radian", height, 1000, "1 6 7 10"},
                             {"microradian", height / 1e6, 1, "1000 6000 7000 10000"},
                             {"km", 1000, 1, "1000 6000 7000 10000"},
                             {"km", 1000, 1000, "1 6 7 10"},
                             {"US_survey_foot", 1200.0 / 3937, 1, "1000 6000 7000 10000"},
                             {"m", 1, 1, "1000 6000 7000 10000"}}) {
        SCOPED_TRACE(test.unit);
        const TemporaryFolder folder;
        GDALAllRegister();
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
            const auto root = file->GetRootGroup();
            const Dimensions axes = makeAxes(*root, {{"time", "days since 1899-12-30", GDAL_DIM_TYPE_TEMPORAL, {3}},
                                                     {"y", test.unit, GDAL_DIM_TYPE_HORIZONTAL_Y, {0, 1}},
                                                     {"x", test.unit, GDAL_DIM_TYPE_HORIZONTAL_X, {0, 1, 2}}});
            // Stores the positions as small integers with scale and offset, which have to be
            // applied before anything else is derived from them.
            const auto pack = [&](size_t axis, double step, double start) {
                axes[axis]->GetIndexingVariable()->SetScale(step);
                axes[axis]->GetIndexingVariable()->SetOffset(start);
            };
            // The stored time 3 becomes 3 * 0.5 + 1 = 2.5 days.
            pack(0, 0.5, 1);
            // With km the stored rows 0 and 1 become 9 and 7, and the columns 2, 4 and 6. In
            // metres these are centres of cells of 2000, so the extent is 1000 to 7000 and 6000 to
            // 10000. If the reference is in km, too, it is 1 to 7 and 6 to 10.
            pack(1, -2000 / test.metres, 9000 / test.metres);
            pack(2, 2000 / test.metres, 2000 / test.metres);
            makeVariable(*root, "v", axes, GDT_Byte, 0, 255);
            OGRSpatialReference reference;
            reference.SetGEOS(0, height, 0, 0);
            reference.SetWellKnownGeogCS("WGS84");
            // Gives the reference its own unit of length, so that the unit of the axes and that of
            // the result can differ.
            reference.SetLinearUnitsAndUpdateParameters("own", test.ownUnit);
            ASSERT_TRUE(root->OpenMDArray("v")->SetSpatialRef(&reference));
        }
        const auto dataset = openDataset(folder / "a.nc");
        ComPtr<IEnvelope> extent;
        check(query<IGeoDataset>(dataset)->get_Extent(&extent));
        EXPECT_EQ(extentText(extent.get()), test.extent);
        // The negative step makes the rows fall from north to south, so they are shown as stored.
        EXPECT_EQ(pixels(dataset.get()), "0 1 2 / 3 4 5");
        EXPECT_EQ(onlyTime(dataset.get()), 2.5);
    }
}

// A name that selects one variable shows its slices as bands, both times of ice side by side. Such
// a dataset must not offer the multidimensional interface, or programs would treat it as slices
// after all.
TEST(FileRasterSlices, OpensWithoutDimensionsWhereAsked) {
    const TemporaryFolder folder;
    makeFile("netCDF", folder / "a.nc");
    const std::string name = "NETCDF:\"" + (folder / "a.nc").string() + "\":ice";
    const auto one = openDataset(name);
    EXPECT_EQ(pixels(one.get()), "103.5 . 105.5 / 100.5 101.5 102.5 | 109.5 110.5 111.5 / 106.5 107.5 108.5");
    EXPECT_FALSE(query<IMultidimensionalDataset>(one));
}

}
