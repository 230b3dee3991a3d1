/*
 * Stores small rasters in a temporary geodatabase and checks that pixels, extents and attached
 * data survive saving, growing, editing, renaming, copying, deletion and aborted transactions. A
 * test usually builds a raster, stores it with save() and gets a second object on the stored
 * raster with open(); the results are compared as text, rows separated by "/", bands by "|", and a
 * pixel without data shown as ".". Several tests keep two or three objects on one raster, because
 * a change made through one must neither be lost nor be reverted through the others. An object
 * that was opened earlier keeps its own view of the extent until RefreshRasterBlocks is called on
 * it. Where values must come from the store and not from memory, reopen() closes the workspace,
 * which requires that the datasets have been released before.
 */
#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <thread>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

// Tiles default to 16 by 16 pixels, so a raster of a few dozen pixels already spans several tiles
// and pyramid levels. A raster of 40 columns, for example, needs three tile columns, the last one
// half filled.
ComPtr<IRasterStorageDef> storage(int32_t levels, norvRasterCompressionType compression = norvCompressionLZ77, int32_t tile = 16,
                                  rstResamplingTypes method = rstResampleNearest) {
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    definition->put_PyramidLevel(levels);
    definition->put_PyramidResamplingMethod(method);
    definition->put_CompressionType(compression);
    definition->put_TileWidth(tile);
    definition->put_TileHeight(tile);
    return definition;
}

// Gives left, bottom, right and top as one string, so that one comparison covers the four sides.
// Five columns of 2.5 starting at 100.5 end at 113, for example.
std::string extentOf(const ComPtr<IRasterDataset>& dataset) {
    ComPtr<IEnvelope> extent;
    query<IGeoDataset>(dataset)->get_Extent(&extent);
    return extentText(extent.get());
}

// The order of the members matters: the workspace is built from the path of the folder, and as
// members are destroyed in reverse, it is released before the folder goes. Each test gets its own
// fixture object, so names such as "dem" do not collide between tests.
struct GeodatabaseRasters : testing::Test {
    TemporaryFolder folder;
    ComPtr<IWorkspace> workspace = makeGeodatabase(folder.path());

    // A failed save is thrown as a ComError by check(), which tests with broken sources rely on.
    // The default definition, made anew for each call, has no pyramid levels, so tests about
    // levels must pass their own.
    ComPtr<IRasterDataset> save(IRaster* raster, const wchar_t* name = L"dem", const ComPtr<IRasterStorageDef>& definition = storage(0)) {
        ComPtr<IRasterDataset> dataset;
        check(need<ISaveAs2>(ComPtr<IRaster>(raster))->SaveAsRasterDataset(BString(name), workspace.get(), L"ZIREZ"_bstr, definition.get(),
            &dataset));
        return dataset;
    }
    // Throws ComError if there is no such raster, which the tests also use as proof that a raster
    // is gone. The result is another object beside the one that save() returned, with a state of
    // its own.
    ComPtr<IRasterDataset> open(const wchar_t* name = L"dem") {
        ComPtr<IRasterDataset> dataset;
        check(need<IGeodatabaseRasterWorkspace>(workspace)->OpenRasterDataset(BString(name), &dataset));
        return dataset;
    }
    void reopen() {  // everybody has released it
        // The old workspace has to be let go first. With the assignment alone, the new one would
        // be opened while the old one is still held, and nothing would be read afresh.
        workspace.reset();
        workspace = openWorkspace(CLSID_FileJOVWorkspaceFactory, folder / "test.jov");
    }
};

TEST_F(GeodatabaseRasters, KeepEveryPixelType) {
    // Each case has the type that is asked for, the type that is expected in the store, and the
    // values. They differ just for U2, which comes back as U4. The values include limits of the
    // types, and the U1 case uses 0, 1 and a missing pixel together, so no value of the type is
    // left over to stand for NoData.
    const struct { rstPixelType type, stored; std::vector<double> values; } cases[] = {
        {rstPixelU1, rstPixelU1, {0, 1, NAN, 1, 1, 0}},
        {rstPixelU2, rstPixelU4, {0, 1, 2, 3, NAN, 3}},
        {rstPixelU4, rstPixelU4, {0, 15, NAN, 3, 4, 5}},
        {rstPixelU8, rstPixelU8, {0, 255, 2, NAN, 4, 5}},
        {rstPixelS8, rstPixelS8, {-128, 127, 2, NAN, 4, 5}},
        {rstPixelU16, rstPixelU16, {65535, 1, 2, NAN, 4, 5}},
        {rstPixelS16, rstPixelS16, {-32768, 1, 2, NAN, 4, 5}},
        {rstPixelU32, rstPixelU32, {4294967295.0, 1, 2, NAN, 4, 5}},
        {rstPixelS32, rstPixelS32, {-2147483648.0, 1, 2, NAN, 4, 5}},
        {rstPixelF32, rstPixelF32, {-1.5, 1, 2, NAN, 4, 5}},
        {rstPixelF64, rstPixelF64, {1e300, 1, 2, NAN, 4, 5}}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.type);
        // The cells are not square, so the types are also tested with a width that differs from
        // the height.
        const auto raster = makeRaster({.columns = 3, .rows = 2, .type = test.type, .values = test.values, .cellSize = 0.3, .cellHeight =
            0.7});
        // The type number makes the name unique, because the rasters of the earlier rounds are
        // still in the workspace.
        const String name = String().Format(L"type%d", int32_t(test.type));
        // Taken from the source before it is saved, so the stored pixels are compared with what
        // the source showed and not with a second reading of the store.
        const std::string wanted = pixels(raster.get());
        save(raster.get(), name);
        const auto dataset = open(name);
        rstPixelType type = rstPixelUnknown;
        need<IRasterProps>(bandOf(dataset))->get_PixelType(&type);
        EXPECT_EQ(type, test.stored);
        EXPECT_EQ(pixels(dataset.get()), wanted);
    }
    ComPtr<IRasterDataset> complex;
    // Complex pixels have no stored counterpart, and creation has to say so instead of choosing
    // another type.
    EXPECT_EQ(query<IGeodatabaseRasterWorkspace>(workspace)->CreateRasterDataset(L"c"_bstr, 1, rstPixelC64, nullptr, L""_bstr, nullptr,
        nullptr, &complex), RASTER_E_PIXELTYPE);
}

TEST_F(GeodatabaseRasters, AreThereAfterReopeningWithAllThatBelongsToThem) {
    {
        // The enclosing block ends the life of the dataset, band and tables, so that reopen()
        // below really closes the geodatabase. NoData is 12, a value that occurs once: in row 1,
        // column 2, since a pixel holds row * 10 + column.
        const auto dataset = save(makeRaster({.columns = 5, .rows = 4, .noData = 12, .left = 100.5, .bottom = -20.25, .cellSize = 2.5,
            .wkid = 32633}).get());
        const auto band = bandOf(dataset);
        ASSERT_EQ(query<IDatasetStatistics>(dataset)->ComputeStatistics(0), S_OK);
        const auto colormap = create<IRasterColormap>(CLSID_RasterColormap);
        const auto names = create<IStringArray>(CLSID_StringArray);
        names->Add(L"water"_bstr);
        names->Add(L"wood"_bstr);
        Variant colors;
        const SAFEARRAYBOUND two{2, 0};
        colors.parray = SafeArrayCreate(VT_I4, 1, &two);
        colors.vt = VT_ARRAY | VT_I4;
        void* data = nullptr;
        SafeArrayAccessData(colors.parray, &data);
        // The second colour has its highest byte set and is therefore negative as a 32 bit
        // integer. It shows that the top byte and the sign survive storing.
        static_cast<int32_t*>(data)[0] = 0x00FF0000, static_cast<int32_t*>(data)[1] = int32_t(0xFF00FF01);
        colormap->put_Colors(colors);
        query<IRasterColormapClasses>(colormap)->put_ClassNames(names.get());
        ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->AlterColormap(colormap.get()), S_OK);
        const auto table = makeTable(memoryWorkspace().get(), L"classes", {{L"Value", norvFieldInteger}, {L"Class", norvFieldText}}, {{1,
            L"water"}, {2, L"wood"}});
        ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(table.get()), S_OK);
        // The source table is deleted right after it was attached. The table that is read after
        // reopening must therefore be a copy in the geodatabase, not a reference to this one.
        query<IDataset>(table)->Delete();
        const auto properties = query<IRasterKeyProperties>(dataset);
        EXPECT_EQ(properties->SetProperty(L"Sensor"_bstr, Variant(L"eye")), S_OK);
        EXPECT_EQ(properties->SetBandProperty(L"Wavelength"_bstr, 0, Variant(550.5)), S_OK);
        // This and the wavelength are the two band properties that are counted after reopening.
        // The name must also come back through get_Bandname.
        EXPECT_EQ(properties->SetBandProperty(L"BandName"_bstr, 0, Variant(L"Green")), S_OK);
        const auto document = create<IPropertySet>(CLSID_XmlPropertySet);
        document->SetProperty(L"title"_bstr, Variant(L"Hills"));
        EXPECT_EQ(query<IMetadata>(dataset)->put_Metadata(document.get()), S_OK);
    }
    reopen();
    const auto dataset = open();
    const auto band = bandOf(dataset);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 4 / 10 11 . 13 14 / 20 21 22 23 24 / 30 31 32 33 34");
    // The right side is 100.5 + 5 * 2.5 = 113 and the top is -20.25 + 4 * 2.5 = -10.25.
    EXPECT_EQ(extentOf(dataset), "100.5 -20.25 113 -10.25");
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 32633);

    Variant noData, counts, value;
    BString name;
    query<IRasterProps>(band)->get_NoDataValue(noData.Out());
    EXPECT_EQ(double(noData), 12);
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    double mean = 0, low = 0, high = 0;
    int32_t bin = 0;
    ASSERT_EQ(band->get_Statistics(&statistics), S_OK);
    ASSERT_TRUE(statistics);
    statistics->get_Mean(&mean);
    // The 20 pixels add up to 340: four rows with 0 + 1 + 2 + 3 + 4 make 40, and the tens make 5 *
    // (0 + 10 + 20 + 30) = 300. The pixel with 12 is NoData, so it is missing both in the sum and
    // in the count of 19.
    EXPECT_NEAR(mean, (340 - 12) / 19.0, 1e-9);
    ASSERT_EQ(band->get_Histogram(&histogram), S_OK);
    ASSERT_TRUE(histogram);
    // 34 is the largest pixel value, so it falls at the upper end of the histogram. The range of
    // the bin that is found for it must include it.
    histogram->GetBin(34, &bin);
    query<IHistogramBinRanges>(histogram)->GetRange(bin, &low, &high);
    EXPECT_TRUE(low <= 34 && 34 <= high) << low << " " << high;

    ComPtr<IRasterColormap> colormap;
    ComPtr<IStringArray> classes;
    ASSERT_EQ(band->get_Colormap(&colormap), S_OK);
    ASSERT_TRUE(colormap);
    colormap->get_Colors(counts.Out());
    void* colors = nullptr;
    SafeArrayAccessData(counts.Array(), &colors);
    EXPECT_EQ(static_cast<int32_t*>(colors)[1], int32_t(0xFF00FF01));
    EXPECT_EQ(query<IRasterColormapClasses>(colormap)->get_ClassNames(&classes), S_OK);
    rstRepresentationType representation = rstRepresentationUnknown;
    band->get_RepresentationType(&representation);
    EXPECT_EQ(representation, rstRepresentationThematic);
    ComPtr<ITable> table;
    ASSERT_EQ(query<IRasterBand>(band)->get_AttributeTable(&table), S_OK);
    ASSERT_TRUE(table);
    EXPECT_EQ(rows(table.get(), {L"Value", L"Class"}), "1 water / 2 wood");

    // The same colours, or none, may be added.
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster({.left = 98, .bottom = -10.25, .cellSize = 2.5, .wkid =
        32633}).get(), 0), S_OK);
    // Emptied first, so that the pointer from the earlier check cannot pass for a new result.
    colormap.reset();
    bandOf(open())->get_Colormap(&colormap);
    EXPECT_TRUE(colormap);

    const auto properties = query<IRasterKeyProperties>(dataset);
    EXPECT_EQ(properties->GetProperty(L"Sensor"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value.Text(), L"eye");
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    int32_t count = 0;
    ASSERT_EQ(properties->GetAllBandProperties(0, &names, &values), S_OK);
    names->get_Count(&count);
    EXPECT_EQ(count, 2);  // properties that the raster stores there for itself are hidden
    band->get_Bandname(&name);
    EXPECT_EQ(name, L"Green");
    ComPtr<IPropertySet> document;
    ASSERT_EQ(query<IMetadata>(dataset)->get_Metadata(&document), S_OK);
    EXPECT_EQ(document->GetProperty(L"title"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value.Text(), L"Hills");
}

TEST_F(GeodatabaseRasters, KeepABandWithoutNoDataBesideOneThatHasIt) {
    // The values are given band after band: 0, 256, 65535 for the first and 0, 256, 5 for the
    // second. Only the second gets a NoData value, so the largest U16 value in the first must
    // remain an ordinary pixel.
    const auto source = makeDataset({.columns = 3, .rows = 1, .bands = 2, .type = rstPixelU16, .values = {0, 256, 65535, 0, 256, 5}});
    query<IRasterProps>(bandOf(source, 1))->put_NoDataValue(Variant(5));
    save(fullRaster(source.get()).get());
    const auto dataset = open();
    Variant first, second;
    query<IRasterProps>(bandOf(dataset, 0))->get_NoDataValue(first.Out());
    query<IRasterProps>(bandOf(dataset, 1))->get_NoDataValue(second.Out());
    EXPECT_TRUE(first.IsEmpty());
    EXPECT_EQ(double(second), 5);
    EXPECT_EQ(pixels(dataset.get()), "0 256 65535 | 0 256 .");
}

// JPEG would turn them into the NoData value. If that is 0, a dark red has no green and blue.
TEST_F(GeodatabaseRasters, KeepTheShadowsOfPhotos) {
    // Columns 0 to 4 have no data in the three bands. In row 3 the second and third band have none
    // either, but the first does, which makes the dark red pixels; the rest alternates between 200
    // and 1 to give the compression hard edges.
    const auto value = [](int32_t column, int32_t row, int32_t band) -> double {
        return column < 5 || (band > 0 && row == 3) ? NAN : column % 9 < 4 ? 200 : 1;
    };
    const auto photo = makeRaster({.columns = 32, .rows = 16, .bands = 3, .noData = 0, .value = value});
    const std::vector<double> stored = readPixels(fullRaster(save(photo.get(), L"dem", storage(0, norvCompressionJPEG)).get()).get());
    // The bands follow each other with 32 values per row, so i % 32 is the column whatever the
    // band or row. A pixel is missing exactly where the column is below 5; those in row 3 come
    // back as valid in each band.
    for (size_t i = 0; i < stored.size(); ++i) ASSERT_EQ(std::isnan(stored[i]), i % 32 < 5) << i;
    Variant noData;
    // The stored band reports no NoData value although the source had 0. The missing pixels are
    // thus known by something other than their value, which lossy compression could change.
    query<IRasterProps>(bandOf(open()))->get_NoDataValue(noData.Out());
    EXPECT_TRUE(noData.IsEmpty());
}

// Each pixel contains its position, so that errors are detected.
double at(double x, double y) { return std::floor(x) * 7 + std::floor(y) * 3 + 5000; }

// Row 0 is the top row while y counts upwards, hence bottom + height - 1 - row: for part(0, 0, 70,
// 50), row 0 is y = 49 and row 49 is y = 0. Two parts that overlap agree on the shared pixels. The
// lambda copies the arguments because it is used after this function has returned.
RasterSpec part(int32_t left, int32_t bottom, int32_t columns, int32_t height) {
    return {.columns = columns, .rows = height, .type = rstPixelS32, .left = double(left), .bottom = double(bottom),
            .value = [=](int32_t column, int32_t row, int32_t) { return at(left + column, bottom + height - 1 - row); }};
}

TEST_F(GeodatabaseRasters, GrowToTheLeftAndAbove) {
    const auto dataset = save(makeRaster(part(0, 0, 70, 50)).get(), L"dem", storage(3, norvCompressionLZ77, 16, rstResampleBilinear));
    // A raster that was made before the growth must keep its old extent and pixels, as must the
    // dataset object opened below.
    const auto before = fullRaster(dataset.get());
    const std::string wanted = pixels(before.get());
    const auto other = open();  // another object keeps its extent
    const auto edit = query<IRasterDatasetEdit>(dataset);
    // This part covers x from -37 to 22 and y from 30 to 70. 37 is no multiple of the tile size
    // 16, so the new corner lies inside a tile, and the overlap with the old raster is 23 columns
    // by 20 rows.
    ASSERT_EQ(edit->WriteRaster(makeRaster(part(-37, 30, 60, 41)).get(), 0), S_OK);
    EXPECT_EQ(extentOf(dataset), "-37 0 70 71");
    EXPECT_EQ(pixels(before.get()), wanted);
    EXPECT_EQ(pixels(other.get()), wanted);
    // This object still has the extent from before the growth, so it measures only 70 by 50
    // pixels. The call succeeds, but its result must not be stored as the statistics of the larger
    // raster.
    ASSERT_EQ(query<IDatasetStatistics>(other)->ComputeStatistics(0), S_OK);
    VARIANT_BOOL has = VARIANT_TRUE;
    bandOf(open())->HasStatistics(&has);
    EXPECT_EQ(has, VARIANT_FALSE);  // those of a part
    // From here on this object must also show the new extent, like the one that did the writing
    // and one that is opened now.
    ASSERT_EQ(query<IRasterDataset3>(other)->RefreshRasterBlocks(), S_OK);
    for (const auto& grown : {dataset, other, open()}) {
        EXPECT_EQ(extentOf(grown), "-37 0 70 71");
        const auto values = readPixels(fullRaster(grown.get()).get());
        ASSERT_EQ(values.size(), size_t(107 * 71));
        int wrong = 0;
        for (int32_t row = 0; row < 71; ++row)
            for (int32_t column = 0; column < 107; ++column) {
                const int32_t x = column - 37, y = 70 - row;
                // The union of the two parts is not a rectangle. Nothing was written at the lower
                // left, such as x = -1, y = 0, nor at the upper right, such as x = 23, y = 50, and
                // those pixels must be missing, not 0.
                const bool isThere = (x >= 0 && y < 50) || (x < 23 && y >= 30);
                const double value = values[size_t(row * 107 + column)];
                wrong += isThere ? value != at(x, y) : !std::isnan(value);
            }
        EXPECT_EQ(wrong, 0);
    }
    // Levels are aligned with the tile grid, 37 columns away from the corner: a coarse view must still show each pixel at its position.
    for (const int32_t cell : {2, 4, 8}) {
        const auto raster = fullRaster(dataset.get());
        const auto props = query<IRasterProps>(raster);
        const int32_t columns = 40 / cell, height = 32 / cell;
        // The window spans x from 21 to 61 and y from 9 to 41. It lies wholly inside the old
        // raster, so no missing pixels disturb the averages, and both 40 and 32 can be divided by
        // each of the cell sizes.
        props->put_Extent(makeEnvelope(21, 9, 21 + 40, 9 + 32, nullptr).get());
        props->put_Width(columns);
        props->put_Height(height);
        raster->put_ResampleMethod(rstResampleBilinear);
        const auto values = readPixels(raster.get());
        double farthest = 0;
        for (int32_t row = 0; row < height; ++row)
            for (int32_t column = 0; column < columns; ++column) {
                // A coarse cell is compared with the value at its centre. The -0.5 is there
                // because pixel x covers x to x + 1: with cell = 2 the first cell averages columns
                // 21 and 22, and 21 + 0.5 * 2 - 0.5 = 21.5. The same holds for rows 40 and 39,
                // whose mean is 39.5.
                const double x = 21 + (column + 0.5) * cell - 0.5, y = 41 - (row + 0.5) * cell - 0.5;
                farthest = std::max(farthest, std::fabs(values[size_t(row * columns + column)] - (x * 7 + y * 3 + 5000)));
            }
        // Bilinear resampling and rounding may deviate a little, but a level that is shifted by a
        // whole column would miss by 7.
        EXPECT_LE(farthest, 3) << cell;  // a column makes 7
    }
}

TEST_F(GeodatabaseRasters, RefuseSourcesThatWouldLieWrong) {
    const auto dataset = save(makeRaster({.wkid = 32633}).get());
    // Passes 0 as tolerance. Where another tolerance is wanted, WriteRaster is called directly.
    const auto write = [&](const RasterSpec& spec) { return query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster(spec).get(), 0); };
    // The refusals have one reason each: another spatial reference, another number of bands,
    // another cell size, an offset beyond the given tolerance, and a position so far away that the
    // raster would need about a billion columns.
    EXPECT_EQ(write({.left = 4, .wkid = 32634}), E_INVALIDARG);
    EXPECT_EQ(write({.bands = 2, .left = 4, .wkid = 32633}), E_INVALIDARG);
    EXPECT_EQ(write({.left = 4, .cellSize = 1.1, .wkid = 32633}), RASTER_E_CELLSIZE);
    // The source is 0.3 of a cell beside the grid and the tolerance is 0.1, so it is refused. The
    // same position is accepted further down with a tolerance of 0.
    EXPECT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster({.left = 4.3}).get(), 0.1), E_INVALIDARG);
    EXPECT_EQ(write({.left = 1e9, .wkid = 32633}), E_INVALIDARG);
    // None of the refused sources may have changed the extent, not even in part.
    EXPECT_EQ(extentOf(dataset), "0 0 4 3");
    // The source is moved from 4.3 to column 4, so its four columns join the existing ones without
    // a gap and the width becomes 8.
    EXPECT_EQ(write({.left = 4.3}), S_OK);  // by half a cell at most, and without a reference of its own
    EXPECT_EQ(extentOf(dataset), "0 0 8 3");
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 0 1 2 3 / 10 11 12 13 10 11 12 13 / 20 21 22 23 20 21 22 23");
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);  // from here on, the grid is not in map coordinates
    check(xform->DefineFromEnvelopes(makeEnvelope(0, 0, 8, 3).get(), makeEnvelope(100, 0, 108, 3).get()));
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(xform.get()), S_OK);
    // The source fits the old grid in reference, cell size and position. It is refused because the
    // transformation has moved the raster to 100 in map coordinates.
    EXPECT_EQ(write({.left = 4, .wkid = 32633}), E_INVALIDARG);
}

TEST_F(GeodatabaseRasters, GrowWithTheirBandsInterleaved) {
    // This raster is written through the lower interface, record by record, because save() offers
    // no way to choose how the bands are laid out. The tables have to exist before the raster is
    // initialized in them.
    ASSERT_EQ(CreateRasterTables(workspace.get(), L"dem"), S_OK);
    PloxRasterAttr raster;
    check(raster.SetWorkspace(workspace.get()));
    check(raster.Initialize(L"dem", L"raster", 1, true));
    _QV_RasterAttrRecord* const record = raster;
    clntRasterAttr::setImageSize(record, 16, 16, 3);
    clntRasterAttr::setTileSize(record, 16, 16);
    // The extent runs between the centres of the outer pixels, not between their edges: 0.5 to
    // 15.5 for 16 pixels of size 1, which cover 0 to 16. That is why a source with left = 16
    // continues it without a gap.
    clntRasterAttr::setExtent(record, {0.5, 0.5, 15.5, 15.5});
    record->pixelType = 64;
    record->options = 1 << 3 | 1 << 5;
    // Supplies the pixels whenever the writer asks for a block. It ignores the position and fills
    // each block with 255, so old pixels are easy to tell from the new ones.
    record->reader = [](void*, int32_t, int32_t, int32_t, int32_t, int32_t, QvPixelBlock& block) { block.clear(255); return 0; };
    record->readerContext = record->source = &raster;
    raster.writeRaster();
    // The values are given band after band, so the first pixel is 7, 8, 9 and the second is 1,
    // missing, 3. It is placed in the top row, directly right of the old pixels.
    const auto source = makeRaster({.columns = 2, .rows = 1, .bands = 3, .values = {7, 1, 8, NAN, 9, 3}, .left = 16, .bottom = 15});
    ASSERT_EQ(query<IRasterDatasetEdit>(open())->WriteRaster(source.get(), 0), S_OK);
    // Column 15 is the last old one and columns 16 and 17 are new. The second new pixel is missing
    // in the three bands although just its middle band was: here, validity belongs to the pixel as
    // a whole.
    EXPECT_EQ(pixels(fullRaster(open().get()).get(), 15, 0, 3, 1), "255 7 . | 255 8 . | 255 9 .");
}

TEST_F(GeodatabaseRasters, StayAsTheyWereWhenTheSourceFails) {
    const auto dataset = save(makeRaster({.columns = 30, .rows = 30}).get(), L"dem", storage(1));
    ComPtr<IRasterDataset> empty;
    // Has no grid yet, so it would take that of the first raster written to it. A failed write
    // must not leave that grid behind.
    ASSERT_EQ(query<IGeodatabaseRasterWorkspace>(workspace)->CreateRasterDataset(L"empty"_bstr, 1, rstPixelU8, nullptr, L""_bstr, nullptr,
        nullptr, &empty), S_OK);
    const std::string before = pixels(dataset.get());
    makeFile(folder / "half.tif", {.columns = 300, .rows = 3000, .left = -100, .bottom = 10});
    const auto half = openDataset(folder / "half.tif");
    // The file is cut after it was opened, so the dataset and its size are known and the failure
    // comes while pixels are read, when a part may already have been written.
    std::filesystem::resize_file(folder / "half.tif", 500000);
    EXPECT_LT(query<IRasterDatasetEdit>(dataset)->WriteRaster(fullRaster(half.get()).get(), 0), 0);
    EXPECT_LT(query<IRasterDatasetEdit>(empty)->WriteRaster(fullRaster(half.get()).get(), 0), 0);
    EXPECT_THROW(save(fullRaster(half.get()).get(), L"new"), ComError);
    // A save that fails must not leave a half filled raster under the new name.
    EXPECT_THROW(open(L"new"), ComError);
    for (const auto& same : {dataset, open()}) {
        EXPECT_EQ(extentOf(same), "0 0 30 30");
        EXPECT_EQ(pixels(same.get()), before);
    }
    // The raster takes its grid from this source, with 5 as its left side. Had the failed write
    // left its grid, the extent would start at -100.
    ASSERT_EQ(query<IRasterDatasetEdit>(empty)->WriteRaster(makeRaster({.left = 5}).get(), 0), S_OK);
    EXPECT_EQ(extentOf(empty), "5 0 9 3");
}

// Rows in the tables are altered by SQL, behind the back of the code that reads them. Either
// opening or reading has to report a failure, whichever notices the contradiction first. A tile
// column of 100000, for instance, is far beyond the three that 40 pixels need.
TEST_F(GeodatabaseRasters, WithForgedRowsFail) {
    for (const wchar_t* forgery : {L"UPDATE fras_blk_dem SET tile_column = 100000",
        L"UPDATE fras_blk_dem SET tile_row = -70000, tile_column = -70000",
                                   L"UPDATE fras_bnd_dem SET tile_columns = 4096 WHERE sequence = 2",
                                       L"UPDATE fras_bnd_dem SET types = 458752",
                                   L"UPDATE fras_bnd_dem SET types = types + 256", L"UPDATE fras_blk_dem SET content = x'00'"}) {
        SCOPED_TRACE(String(forgery).ToUtf8());
        save(makeRaster({.columns = 40, .rows = 40, .bands = 2}).get(), L"dem", storage(1));
        ASSERT_EQ(workspace->ExecuteSQL(BString(forgery)), S_OK);
        ComPtr<IRasterDataset> dataset;
        HRESULT result = query<IGeodatabaseRasterWorkspace>(workspace)->OpenRasterDataset(L"dem"_bstr, &dataset);
        if (dataset) {
            const auto raster = fullRaster(dataset.get());
            ComPtr<IPixelBlock> block;
            raster->CreatePixelBlock(makePnt(40, 40).get(), &block);
            // Replaces the result of the opening, since a raster that could be opened is only
            // found out by reading its pixels. The answer to the write after it is not compared;
            // the write just has to return.
            result = raster->Read(makePnt(0, 0).get(), block.get());
            query<IRasterEdit>(raster)->Write(makePnt(0, 0).get(), makeBlock(2, 1, 1, rstPixelU8, {1, 1}).get());
        }
        EXPECT_LT(result, 0);
        // An object that is still open would keep the raster locked against deletion. Deleting
        // must work in spite of the altered rows, also because the next round saves under the same
        // name.
        dataset.reset();
        const auto name = create<IDatasetName>(CLSID_RasterDatasetName);
        name->put_Name(L"dem"_bstr);
        ASSERT_EQ(query<IDatasetDeletion>(workspace)->DeleteByName(name.get()), S_OK);
    }
}

// One thread lets the raster grow while this one keeps asking for its size. Width, height and
// extent have to describe the same moment, although they come from separate calls.
TEST_F(GeodatabaseRasters, KeepTheirCellsWhileTheyGrow) {
    const auto dataset = save(makeRaster(part(0, 0, 10, 10)).get());
    std::atomic<bool> isGrown = false;
    std::thread writer([&] {
        // The parts follow the diagonal, 5 cells further each time, so each of the 99 writes
        // enlarges the raster to the right and upwards while the lower left corner stays at 0 0.
        for (int32_t left = 5; left < 500; left += 5)
            query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster(part(left, left, 10, 10)).get(), 0);
        isGrown = true;
    });
    int32_t stretched = 0;
    while (!isGrown) {
        const auto shown = query<IRasterProps>(fullRaster(dataset.get()));
        int32_t columns = 0, rows = 0;
        ComPtr<IEnvelope> extent;
        shown->get_Width(&columns), shown->get_Height(&rows), shown->get_Extent(&extent);
        // The cells have size 1 and start at 0, so the extent must repeat the number of columns
        // and rows. With 15 columns and an extent that still ends at 10, the cells would be
        // squeezed.
        stretched += extentText(extent.get()) != "0 0 " + std::to_string(columns) + " " + std::to_string(rows);
    }
    writer.join();
    EXPECT_EQ(stretched, 0);
}

// In a single column, the first and the last pixel centre coincide, so their distance says nothing
// about the cell width. It has to be kept in another way, or the raster could be neither shown at
// its size nor extended.
TEST_F(GeodatabaseRasters, OfOneColumnGrowToo) {
    save(makeRaster({.columns = 1, .rows = 2, .cellSize = 0.25, .cellHeight = 2}).get());
    // Makes sure that the width of 0.25 is read from the store and not remembered by the object
    // that saved it.
    reopen();
    auto dataset = open();
    EXPECT_EQ(extentOf(dataset), "0 0 0.25 4");
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster({.columns = 2, .rows = 1, .left = -0.5, .bottom = 2, .cellSize =
        0.25, .cellHeight = 2}).get(), 0), S_OK);
    EXPECT_EQ(extentOf(dataset), "-0.5 0 0.25 4");
    // The source has one row of height 2 with its bottom at 2, so it lies beside the upper row.
    // The two new pixels in the lower row were never written.
    EXPECT_EQ(pixels(dataset.get()), "0 1 0 / . . 10");
    Variant cellWidth;
    // S_FALSE means that there is no such property for the caller, even though the cell width is
    // known to the raster.
    EXPECT_EQ(query<IRasterKeyProperties>(open())->GetBandProperty(L"CellWidth"_bstr, 0, cellWidth.Out()), S_FALSE);
}

TEST_F(GeodatabaseRasters, OfOneColumnLieOnTheTileGridThatIsWanted) {
    const auto definition = storage(2);
    const auto rasters = query<IExtendedRasterWorkspace>(workspace);
    // The tile grid starts 40 columns left of the raster, which is two tiles of 16 and 8 columns
    // more. The single column therefore lies inside a tile and not at its edge.
    definition->put_Origin(makePoint(-40, 30).get());
    ComPtr<IRasterDataset> dataset;
    ASSERT_EQ(rasters->CreateRasterDataset(L"dem"_bstr, L""_bstr, makePoint(0, 0).get(), 1, 3, 1, 1, 1, rstPixelU8, nullptr, VARIANT_TRUE,
                                           definition.get(), L""_bstr, &dataset), S_OK);
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster({.columns = 1}).get(), 0), S_OK);
    EXPECT_EQ(pixels(open().get()), "0 / 10 / 20");
    // The raster grows by two columns to the left, and the old column must keep its place relative
    // to the wanted tile grid.
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster({.columns = 2, .left = -2}).get(), 0), S_OK);
    EXPECT_EQ(pixels(open().get()), "0 1 0 / 10 11 10 / 20 21 20");
}

TEST_F(GeodatabaseRasters, WithoutAGridTakeThatOfTheFirstRaster) {
    ComPtr<IRasterDataset> dataset;
    const auto rasters = query<IGeodatabaseRasterWorkspace>(workspace);
    // Neither origin nor size is given, just bands, pixel type and storage. The dataset counts as
    // empty until the first raster is written, and that state has to survive reopening.
    ASSERT_EQ(rasters->CreateRasterDataset(L"dem"_bstr, 2, rstPixelU16, storage(0).get(), L""_bstr, nullptr, nullptr, &dataset), S_OK);
    dataset.reset();
    reopen();
    dataset = open();
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    query<IRasterDataset3>(dataset)->get_IsEmpty(&isEmpty);
    EXPECT_EQ(isEmpty, VARIANT_TRUE);
    const auto raster = makeRaster({.columns = 3, .rows = 2, .bands = 2, .type = rstPixelU16, .left = 7, .wkid = 32633});
    // The first raster brings origin, size and spatial reference with it. The reference is read
    // below through a newly opened object, so it must have been stored.
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(raster.get(), 0), S_OK);
    EXPECT_EQ(pixels(dataset.get()), pixels(raster.get()));
    EXPECT_EQ(extentOf(dataset), "7 0 10 2");
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    query<IGeoDataset>(open())->get_SpatialReference(&reference);
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 32633);
}

TEST_F(GeodatabaseRasters, WithoutAGridAreFilledByTwoAtOnce) {
    ComPtr<IRasterDataset> first;
    const auto rasters = query<IGeodatabaseRasterWorkspace>(workspace);
    ASSERT_EQ(rasters->CreateRasterDataset(L"dem"_bstr, 1, rstPixelU8, nullptr, L""_bstr, nullptr, nullptr, &first), S_OK);
    // Opened while there is no grid yet, so this object does not know the one that the first write
    // is about to set.
    const auto second = open();
    ASSERT_EQ(query<IRasterDatasetEdit>(first)->WriteRaster(makeRaster({.columns = 2, .rows = 1, .left = 5}).get(), 0), S_OK);
    ASSERT_EQ(query<IRasterDatasetEdit>(second)->WriteRaster(makeRaster({.columns = 2, .rows = 1, .left = 2}).get(), 0), S_OK);
    // The second object has to adopt the grid that the first one stored instead of setting its
    // own. The pixels at 5 and 6 stay, those at 2 and 3 are added to the left, and column 4
    // between them is missing.
    EXPECT_EQ(pixels(second.get()), "0 1 . 0 1");
}

// What one object stored is not reverted by another that was opened before.
TEST_F(GeodatabaseRasters, KeepWhatOthersStoredMeanwhile) {
    // The second and third object are opened before anything is changed, so what they remember has
    // neither NoData value, colours nor property.
    const auto first = save(makeRaster().get()), second = open(), third = open();
    const auto colormap = create<IRasterColormap>(CLSID_RasterColormap);
    Variant colors;
    const SAFEARRAYBOUND one{1, 0};
    colors.parray = SafeArrayCreate(VT_I4, 1, &one);
    colors.vt = VT_ARRAY | VT_I4;
    check(colormap->put_Colors(colors));
    ASSERT_EQ(query<IRasterProps>(bandOf(first))->put_NoDataValue(Variant(11)), S_OK);
    ASSERT_EQ(query<IRasterDatasetEdit>(first)->AlterColormap(colormap.get()), S_OK);
    ASSERT_EQ(query<IRasterKeyProperties>(first)->SetProperty(L"Sensor"_bstr, Variant(L"eye")), S_OK);
    ASSERT_EQ(query<IRasterDataset3>(first)->RefreshRasterBlocks(), S_OK);
    // Opens the raster anew for each look, so the answer shows what is stored and not what one of
    // the three objects remembers.
    const auto look = [&] {
        const auto now = open();
        Variant noData, sensor;
        ComPtr<IRasterColormap> found;
        query<IRasterProps>(bandOf(now))->get_NoDataValue(noData.Out());
        query<IRasterKeyProperties>(now)->GetProperty(L"Sensor"_bstr, sensor.Out());
        bandOf(now)->get_Colormap(&found);
        return (noData.IsNumeric() ? "11 " : "") + (sensor.IsText() ? String(sensor.Text()).ToUtf8() : "") + (found ? " colours" : "");
    };
    ASSERT_EQ(look(), "11 eye colours");
    // Storing statistics, and below a larger extent, are changes of other parts of the raster. An
    // object that wrote back all it remembers would wipe out what the first one stored.
    ASSERT_EQ(query<IDatasetStatistics>(second)->ComputeStatistics(0), S_OK);
    EXPECT_EQ(look(), "11 eye colours");
    ASSERT_EQ(query<IRasterDatasetEdit>(third)->WriteRaster(makeRaster({.left = -4}).get(), 0), S_OK);
    EXPECT_EQ(look(), "11 eye colours");
}

// Four threads share one dataset object, each changing the NoData value of its own band. As the
// bands belong to one raster, a thread that stored the others' bands from an old state would
// revert them.
TEST_F(GeodatabaseRasters, KeepWhatSeveralThreadsPutAtOnce) {
    const auto dataset = save(makeRaster({.columns = 2, .rows = 1, .bands = 4, .type = rstPixelU16}).get());
    std::atomic<int32_t> missing = 0;
    std::vector<std::thread> threads;
    for (int32_t band = 0; band < 4; ++band) threads.emplace_back([&, band] {
        const auto own = query<IRasterProps>(bandOf(dataset, band));
        for (int32_t value = 1; value <= 250; ++value) {
            ASSERT_EQ(own->put_NoDataValue(Variant(value)), S_OK);
            ASSERT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);  // looks what others have stored
            Variant stored;
            query<IRasterProps>(bandOf(open(), band))->get_NoDataValue(stored.Out());
            // No other thread touches this band, so a newly opened object must find precisely the
            // value that was put a moment ago. Anything else counts as lost.
            missing += !stored.IsNumeric() || double(stored) != value;
        }
    });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(missing, 0);
}

// Threads that wait too long for the others continue without storing.
TEST_F(GeodatabaseRasters, AreMeasuredByManyThreadsAtOnce) {
    using Clock = std::chrono::steady_clock;
    constexpr int32_t count = 60;
    const auto nameOf = [](int32_t index) { return String().Format(L"dem%d", index); };
    // Raster i consists of the value i alone, so its mean is i and a mix-up between the rasters
    // would be noticed.
    for (int32_t i = 0; i < count; ++i) save(makeRaster({.value = [=](auto...) { return i; }}).get(), nameOf(i));
    // Needs no lock: each index is handed out once by the counter, so each element is written by
    // one thread, and it is read after the threads have been joined.
    std::vector<Clock::duration> lasted(count);
    std::atomic<int32_t> next = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) threads.emplace_back([&] {
        // Takes the next index and tests it in one expression. The atomic increment keeps two
        // threads from getting the same raster; each thread ends with an index past the last.
        for (int32_t i; (i = next++) < count;) {
            const auto dataset = open(nameOf(i));
            const auto start = Clock::now();
            EXPECT_EQ(query<IDatasetStatistics>(dataset)->ComputeStatistics(0), S_OK);
            lasted[size_t(i)] = Clock::now() - start;
        }
    });
    for (std::thread& thread : threads) thread.join();
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterStatistics> statistics;
        check(bandOf(open(nameOf(i)))->get_Statistics(&statistics));
        double mean = -1;
        if (statistics) statistics->get_Mean(&mean);
        // Statistics may be absent, but only if the call lasted at least 200 milliseconds, that
        // is, if it gave up after waiting. If they are there, the mean must be exactly i. The call
        // itself has reported success in both cases.
        EXPECT_TRUE(statistics ? mean == i : lasted[size_t(i)] >= std::chrono::milliseconds(200)) << i << ": " << mean;
    }
}

TEST_F(GeodatabaseRasters, EditsReachTheLevelsAndDropTheStatistics) {
    const auto dataset = save(makeRaster({.columns = 40, .rows = 40, .value = [](int32_t, int32_t, int32_t) { return 1.0; }}).get(), L"dem",
        storage(2));
    query<IDatasetStatistics>(dataset)->ComputeStatistics(0);
    const auto raster = fullRaster(dataset.get());
    const auto edit = query<IRasterEdit>(raster);
    // Covers pixels 12 to 19 both ways and so crosses the tile border at 16: four tiles are
    // changed. The hole written next covers 28 to 35 and crosses the border at 32.
    ASSERT_EQ(edit->Write(makePnt(12, 12).get(), makeBlock(1, 8, 8, rstPixelU8, std::vector<double>(64, 9)).get()), S_OK);
    std::vector<double> holes(64, NAN);
    ASSERT_EQ(edit->Write(makePnt(28, 28).get(), makeBlock(1, 8, 8, rstPixelU8, holes).get()), S_OK);
    ASSERT_EQ(edit->Refresh(), S_OK);
    const auto pending = query<ITransactionalRasterEdit>(raster);
    ASSERT_EQ(pending->Enable(1), S_OK);
    ASSERT_EQ(pending->Begin(), S_OK);
    // These edits are collected and not stored at once. The calls go in the order Enable, Begin,
    // the edits, End, Commit.
    for (const int32_t column : {0, 39}) ASSERT_EQ(pending->SetPixelValue(column, 39, Variant(5)), S_OK);
    // The source has its bottom at 36 in a raster of height 40, so it covers the four top rows
    // and, in the level with a quarter of the resolution, exactly the pixel 0 0.
    ASSERT_EQ(pending->CopyFrom(makeRaster({.columns = 4, .rows = 4, .bottom = 36, .value = [](int32_t, int32_t, int32_t) { return 7; }})
                                    .get()), S_OK);
    ASSERT_EQ(pending->End(), S_OK);
    // End alone stores nothing: another object still finds the old 1 where 5 was set. It appears
    // after Commit.
    EXPECT_EQ(pixels(fullRaster(open().get()).get(), 0, 39, 1, 1), "1");
    ASSERT_EQ(pending->Commit(), S_OK);
    const auto stored = open();
    for (const int32_t column : {0, 39}) EXPECT_EQ(pixels(fullRaster(stored.get()).get(), column, 39, 1, 1), "5") << column;
    VARIANT_BOOL has = VARIANT_TRUE;
    bandOf(stored)->HasStatistics(&has);
    // The statistics were computed before the edits and would no longer be true.
    EXPECT_EQ(has, VARIANT_FALSE);
    EXPECT_EQ(pixels(fullRaster(stored.get()).get(), 11, 11, 2, 2), "1 1 / 1 9");
    EXPECT_EQ(pixels(fullRaster(stored.get()).get(), 27, 27, 2, 2), "1 1 / 1 .");
    const auto coarse = fullRaster(stored.get());
    // 10 by 10 pixels for 40 by 40 makes a factor of 4, the second and coarsest level. The edits
    // must have reached it, not just the full resolution.
    query<IRasterProps>(coarse)->put_Width(10);
    query<IRasterProps>(coarse)->put_Height(10);
    EXPECT_EQ(pixels(coarse.get(), 0, 0, 2, 2), "7 1 / 1 1");
    // The window starts at coarse pixel 2. Pixels 12 to 19 became coarse pixels 3 and 4, the
    // second and third here; the hole from 28 to 35 became 7 and 8, the last two.
    EXPECT_EQ(pixels(coarse.get(), 2, 2, 7, 7),
        "1 1 1 1 1 1 1 / 1 9 9 1 1 1 1 / 1 9 9 1 1 1 1 / 1 1 1 1 1 1 1 / 1 1 1 1 1 1 1 / 1 1 1 1 1 . . / 1 1 1 1 1 . .");
}

TEST_F(GeodatabaseRasters, ShowTheirLevelsInPlaceFromTheFirstReadOn) {
    // Neither side can be divided by 4: 22 columns make 5.5 coarse pixels and 9 rows make 2.25.
    // The levels therefore do not end where the raster ends.
    save(makeRaster({.columns = 22, .rows = 9, .type = rstPixelS16}).get(), L"dem", storage(2));
    const auto dataset = open();
    // Runs twice on the same dataset object, because the first read and a later one must give the
    // same answer.
    for (int32_t i = 0; i < 2; ++i) {
        const auto coarse = fullRaster(dataset.get());
        query<IRasterProps>(coarse)->put_Width(5);
        query<IRasterProps>(coarse)->put_Height(2);
        // A shown pixel is 22 / 5 = 4.4 columns wide. The centre of the second is at 6.6, inside
        // the level pixel for columns 4 to 7, which holds the value of column 4. The second row
        // has its centre at 6.75 and likewise gets row 4.
        EXPECT_EQ(pixels(coarse.get()), "0 4 8 12 16 / 40 44 48 52 56");
    }
}

TEST_F(GeodatabaseRasters, GrowAroundPendingEdits) {
    const auto dataset = save(makeRaster().get());
    // The raster grows through another object, and the refresh then tells the dataset, while edits
    // made on it may still be pending.
    const auto grow = [&](double left) {
        const auto more = makeRaster({.columns = 1, .rows = 3, .left = left, .value = [](int32_t, int32_t, int32_t) { return 1; }});
        check(query<IRasterDatasetEdit>(open())->WriteRaster(more.get(), 0));
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    };
    const auto edit = [&](int32_t column) {
        const auto pending = query<ITransactionalRasterEdit>(fullRaster(dataset.get()));
        check(pending->Enable(1));
        check(pending->Begin());
        check(pending->SetPixelValue(column, 0, Variant(9)));
        return pending;
    };
    // The edit is meant for the pixel that is column 0 now. After a column was added on the left,
    // that pixel is column 1, and the commit must put the 9 there and not into the new column.
    const auto first = edit(0);
    grow(-1);
    EXPECT_EQ(first->Commit(), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "1 9 1 2 3 / 1 10 11 12 13 / 1 20 21 22 23");
    grow(4);
    // Here the raster for the edit is made after the growth, so column 5 is the new last one, at
    // position 4.
    EXPECT_EQ(edit(5)->Commit(), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "1 9 1 2 3 9 / 1 10 11 12 13 1 / 1 20 21 22 23 1");
}

// Several of these pixels share a byte: eight for U1, two for U4. Erasing one of them must leave
// its neighbours as valid zeros.
TEST_F(GeodatabaseRasters, OfPackedPixelsLoseNothingBesideAnErasedOne) {
    for (const rstPixelType type : {rstPixelU1, rstPixelU4}) {
        const auto dataset = save(makeRaster({.columns = 8, .rows = 1, .type = type, .values = std::vector<double>(8)}).get());
        const auto edit = query<ITransactionalRasterEdit>(fullRaster(dataset.get()));
        ASSERT_EQ(edit->Enable(1), S_OK);
        ASSERT_EQ(edit->Begin(), S_OK);
        ASSERT_EQ(edit->SetPixelValue(5, 0, Variant(NAN)), S_OK);
        ASSERT_EQ(edit->Commit(), S_OK);
        EXPECT_EQ(pixels(dataset.get()), "0 0 0 0 0 . 0 0") << type;
        // Frees the name for the round with the other pixel type.
        ASSERT_EQ(query<IDataset>(dataset)->Delete(), S_OK);
    }
}

TEST_F(GeodatabaseRasters, AreRenamedAndDeletedWithTheirTable) {
    auto dataset = save(makeRaster().get());
    const auto table = makeTable(memoryWorkspace().get(), L"rows", {{L"Value", norvFieldInteger}}, {{1}, {2}});
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(table.get()), S_OK);
    query<IDataset>(table)->Delete();
    save(makeRaster().get(), L"taken");
    // A rename to a name in use must fail without consequences, as the following rename of the
    // same object succeeds.
    EXPECT_EQ(query<IDataset>(dataset)->Rename(L"taken"_bstr), DATASET_E_EXISTS);
    ASSERT_EQ(query<IDataset>(dataset)->Rename(L"dtm"_bstr), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");
    EXPECT_THROW(open(), ComError);
    ComPtr<ITable> found;
    ASSERT_EQ(bandOf(open(L"dtm"))->get_AttributeTable(&found), S_OK);
    EXPECT_EQ(rows(found.get(), {L"Value"}), "1 / 2");
    // Lets go of the attribute table, so nothing here still holds it when it has to vanish
    // together with its raster.
    found.reset();
    ASSERT_EQ(query<IDataset>(dataset)->Delete(), S_OK);
    EXPECT_THROW(open(L"dtm"), ComError);
    // The name of the attribute table contains that of the raster. It had followed the rename to
    // dtm, and must not be left over after the deletion.
    EXPECT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"VAT_dtm"_bstr, &found), DATASET_E_MISSING);
}

// Bands, computed rasters and mosaics may be called like what the geodatabase stores.
TEST_F(GeodatabaseRasters, StayWhenOthersOfTheirNameAreDeleted) {
    const auto band = query<IDataset>(bandOf(save(makeRaster().get())));
    const auto deletion = query<IDatasetDeletion>(workspace);
    BString name;
    check(band->get_Name(&name));
    // A raster and, below, a table get the very name of the band. If a deletion went by the name
    // alone, it would hit one of them.
    save(makeRaster().get(), name);
    makeTable(workspace.get(), name, {{L"Value", norvFieldInteger}});
    EXPECT_EQ(deletion->Delete(band.get()), DATASET_E_MISSING);
    // The names of these two kinds are refused as missing for the same reason: the kind counts,
    // and what has the name here is an ordinary raster and a table.
    for (const GUID& kind : {CLSID_FunctionRasterDatasetName, CLSID_MosaicDatasetName}) {
        const auto other = create<IDatasetName>(kind);
        check(other->put_Name(name));
        EXPECT_EQ(deletion->DeleteByName(other.get()), DATASET_E_MISSING);
    }
    ComPtr<ITable> table;
    EXPECT_EQ(query<ITableWorkspace>(workspace)->OpenTable(name, &table), S_OK);
    EXPECT_EQ(pixels(open(name).get()), pixels(open().get()));
}

TEST_F(GeodatabaseRasters, TakeAlongWhatOthersHavePutOnThem) {
    const auto map = save(makeRaster().get());
    const auto tableOf = [&](const ComPtr<IRasterDataset>& dataset) {
        ComPtr<ITable> table;
        check(bandOf(dataset)->get_AttributeTable(&table));
        return table ? rows(table.get(), {L"Class"}) : "none";
    };
    // Works through an object of its own that is released at the end, so the map learns of the
    // changes only from the store, and a later rename is not blocked by a second open object.
    const auto putTable = [&](const wchar_t* text) {
        const auto table = makeTable(memoryWorkspace().get(), L"classes", {{L"Value", norvFieldInteger}, {L"Class", norvFieldText}},
                                     {{1, text}});
        const auto tool = open();
        check(query<IRasterDatasetEdit>(tool)->AlterAttributeTable(table.get()));
        check(query<IRasterProps>(bandOf(tool))->put_NoDataValue(Variant(11)));
        check(query<IDataset>(table)->Delete());
    };
    // The map has looked once and found nothing. If it remembered that, the comparisons in the
    // loop would fail.
    EXPECT_EQ(tableOf(map), "none");
    for (const wchar_t* text : {L"water", L"ice"}) {  // the second one replaces the first
        putTable(text);
        ComPtr<IDataset> copy;
        // The class text also serves as the name of the copy. The map copies a table and a NoData
        // value that it did not put there itself; the pixel 11 is therefore missing in the copy.
        ASSERT_EQ(query<IDataset>(map)->Copy(BString(text), workspace.get(), &copy), S_OK);
        EXPECT_EQ(tableOf(open(text)), String(text).ToUtf8());
        EXPECT_EQ(pixels(open(text).get()), "0 1 2 3 / 10 . 12 13 / 20 21 22 23");
        EXPECT_EQ(tableOf(map), String(text).ToUtf8());
    }
    putTable(L"wood");
    ASSERT_EQ(query<IDataset>(map)->Rename(L"dtm"_bstr), S_OK);
    EXPECT_EQ(tableOf(map), "wood");
    EXPECT_EQ(tableOf(open(L"dtm")), "wood");
    // The new raster gets the old name dem. It must not inherit the table that once belonged to
    // that name and has moved on to dtm.
    EXPECT_EQ(tableOf(save(makeRaster().get())), "none");
    // Passing null removes the table, again through another object. The rename that follows must
    // cope with there being no table to take along.
    check(query<IRasterDatasetEdit>(open(L"dtm"))->AlterAttributeTable(nullptr));
    ASSERT_EQ(query<IDataset>(map)->Rename(L"hills"_bstr), S_OK);
    EXPECT_EQ(tableOf(map), "none");
}

TEST_F(GeodatabaseRasters, AreNeitherDeletedNorRenamedWhileAnotherObjectHasThemOpen) {
    const auto first = save(makeRaster().get());
    auto second = open();
    const auto deletion = query<IDatasetDeletion>(workspace);
    const auto name = create<IDatasetName>(CLSID_RasterDatasetName);
    name->put_Name(L"dem"_bstr);
    const std::string before = pixels(first.get());
    EXPECT_EQ(query<IDataset>(first)->Delete(), TABLE_E_LOCKED);
    EXPECT_EQ(deletion->DeleteByName(name.get()), TABLE_E_LOCKED);
    EXPECT_EQ(query<IDataset>(first)->Rename(L"dtm"_bstr), TABLE_E_LOCKED);
    EXPECT_EQ(pixels(first.get()), before);
    EXPECT_EQ(pixels(second.get()), before);
    // Gives up the raster but not the object. It still knows its name, so the next line can ask it
    // to delete, which fails because of the first object.
    ASSERT_EQ(query<IRasterDatasetPrivate>(second)->Close(), S_OK);
    EXPECT_EQ(query<IDataset>(second)->Delete(), TABLE_E_LOCKED);  // it has a name, but the other one has the raster
    save(makeRaster().get(), L"taken");
    EXPECT_EQ(query<IDataset>(first)->Rename(L"taken"_bstr), DATASET_E_EXISTS);
    EXPECT_EQ(deletion->DeleteByName(name.get()), TABLE_E_LOCKED);  // a failure leaves it in use
    // Succeeds because no other object has the raster open any more.
    ASSERT_EQ(query<IDataset>(first)->Rename(L"dtm"_bstr), S_OK);
    // The old name is free again for a different raster. The first object stays with its own one,
    // and both can then be deleted separately.
    second = save(makeRaster({.columns = 2, .rows = 1}).get());
    EXPECT_EQ(pixels(first.get()), before);
    EXPECT_EQ(query<IDataset>(first)->Delete(), S_OK);
    EXPECT_EQ(query<IDataset>(second)->Delete(), S_OK);
}

// An object whose raster vanished with its transaction has nothing to do with the next raster of that name.
TEST_F(GeodatabaseRasters, OfAnAbortedTransactionAreGone) {
    const auto session = query<ITransactions>(workspace);
    const auto before = save(makeRaster().get(), L"before");
    // Three ways to get a raster named dem that the abort takes back: saving it, renaming one that
    // existed before, and saving it inside a nested change that ends without a commit.
    const std::function<ComPtr<IRasterDataset>()> ways[] = {
        [&] { return save(makeRaster().get()); },
        [&] {
            check(query<IDataset>(before)->Rename(L"dem"_bstr));
            return before;
        },
        [&] {
            RasterChange part(workspace.get());
            check(part.begin());
            return save(makeRaster().get());
        }};
    for (const auto& make : ways) {
        ASSERT_EQ(session->StartTransaction(), S_OK);
        auto old = make();
        const auto shown = fullRaster(old.get());
        ASSERT_EQ(session->AbortTransaction(), S_OK);
        // Has the same size as the vanished raster but consists of 77, so an old object that
        // reached it by name would deliver wrong pixels instead of an error.
        const auto next = save(makeRaster({.columns = 4, .rows = 3, .values = std::vector<double>(12, 77)}).get());
        const std::string expected = pixels(next.get());
        EXPECT_THROW(readPixels(shown.get()), ComError);
        // The elements are evaluated in order. Each call would change or re-read a raster, and
        // each has to fail instead of acting on the new one of the same name; the index in the
        // message tells which did not.
        const HRESULT answers[] = {
            query<IRasterEdit>(shown)->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {5}).get()),
            query<IRasterDatasetEdit>(old)->WriteRaster(makeRaster({.left = 4}).get(), 0),
            query<IRasterProps>(bandOf(old))->put_NoDataValue(Variant(77)),
            query<IRasterPyramid3>(old)->BuildPyramid(1, rstResampleNearest),
            query<IRasterDataset3>(old)->RefreshRasterBlocks(),
            query<IMetadata>(old)->put_Metadata(create<IPropertySet>(CLSID_XmlPropertySet).get()),
            query<IDataset>(old)->Rename(L"other"_bstr),
            query<IDataset>(old)->Delete()};
        for (const HRESULT& answer : answers) EXPECT_LT(answer, 0) << &answer - answers;
        // The object is marked as not permanent and then let go. The raster that has the name now
        // must survive that, as the comparisons below show.
        EXPECT_EQ(query<IRasterDatasetPrivate>(old)->put_Permanent(VARIANT_FALSE), S_OK);
        old.reset();
        EXPECT_EQ(pixels(next.get()), expected);
        EXPECT_EQ(pixels(open().get()), expected);
        ASSERT_EQ(query<IDataset>(next)->Delete(), S_OK);
    }
}

TEST_F(GeodatabaseRasters, AreAsBeforeWhenATransactionIsAborted) {
    const auto session = query<ITransactions>(workspace);
    const auto dataset = save(makeRaster().get()), other = open();
    const std::string before = pixels(dataset.get());
    ComPtr<IRasterDataset> empty;
    ASSERT_EQ(query<IGeodatabaseRasterWorkspace>(workspace)->CreateRasterDataset(L"empty"_bstr, 1, rstPixelU8, nullptr, L""_bstr, nullptr,
        nullptr, &empty), S_OK);
    ASSERT_EQ(session->StartTransaction(), S_OK);
    // The other object must see the change inside the running transaction after a refresh. Pixels
    // 1 and 2 of the top row are looked at: with NoData 1 the first is missing, with 2 the second.
    // The second round shows that a repeated change is noticed too.
    for (const int32_t value : {1, 2}) {
        ASSERT_EQ(query<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant(value)), S_OK);
        ASSERT_EQ(query<IRasterDataset3>(other)->RefreshRasterBlocks(), S_OK);
        EXPECT_EQ(pixels(fullRaster(other.get()).get(), 1, 0, 2, 1), value == 1 ? ". 2" : "1 .");
    }
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(makeRaster({.left = 4}).get(), 0), S_OK);
    // Gives the empty raster a grid at 100, which the abort has to take back. Afterwards it must
    // accept 5 as if it had never been filled.
    ASSERT_EQ(query<IRasterDatasetEdit>(empty)->WriteRaster(makeRaster({.left = 100}).get(), 0), S_OK);
    const auto grown = query<IRasterEdit>(fullRaster(dataset.get()));
    ASSERT_EQ(session->AbortTransaction(), S_OK);

    // Column 5 existed only in the growth that was undone, when the raster had eight columns. This
    // raster object still has that width, so its write must be refused.
    EXPECT_EQ(grown->Write(makePnt(5, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()), E_PENDING);
    for (const auto& same : {dataset, other}) {
        ASSERT_EQ(query<IRasterDataset3>(same)->RefreshRasterBlocks(), S_OK);
        EXPECT_EQ(extentOf(same), "0 0 4 3");
        EXPECT_EQ(pixels(same.get()), before);
    }
    ASSERT_EQ(query<IRasterDatasetEdit>(empty)->WriteRaster(makeRaster({.left = 5}).get(), 0), S_OK);
    EXPECT_EQ(extentOf(empty), "5 0 9 3");
}

TEST_F(GeodatabaseRasters, AreReplacedInOneChange) {
    const auto old = save(makeRaster().get());
    const auto shown = fullRaster(old.get());
    ComPtr<IRasterDataset> replaced;
    {
        // Holds deletion and new raster together until commit(), so the name is never seen as free
        // by others in between.
        RasterChange change(workspace.get());
        ASSERT_EQ(change.begin(), S_OK);
        ASSERT_EQ(query<IDataset>(old)->Delete(), S_OK);
        // The attempt comes from a second thread, because this one is in the middle of the change
        // and may go on using the name. It is joined at once, so the attempt surely falls between
        // deletion and saving.
        std::thread([&] {  // whoever opened it now would have the next one's pixels in the end
            ComPtr<IRasterDataset> late;
            EXPECT_EQ(query<IGeodatabaseRasterWorkspace>(workspace)->OpenRasterDataset(L"dem"_bstr, &late), TABLE_E_LOCKED);
        }).join();
        replaced = save(makeRaster({.columns = 2, .rows = 1}).get());
        ASSERT_EQ(change.commit(), S_OK);
    }
    EXPECT_EQ(pixels(replaced.get()), "0 1");
    EXPECT_EQ(pixels(open().get()), "0 1");
    // A raster made from the deleted dataset must fail, not show the pixels of its successor.
    EXPECT_THROW(readPixels(shown.get()), ComError);

    ASSERT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
    // Within one transaction the same name is created and deleted twice, so what the first round
    // leaves behind must not hinder the second.
    for (int attempt = 0; attempt < 2; ++attempt) ASSERT_EQ(query<IDataset>(save(makeRaster().get(), L"new"))->Delete(), S_OK);
    ASSERT_EQ(query<ITransactions>(workspace)->CommitTransaction(), S_OK);
}

TEST_F(GeodatabaseRasters, AreCopiedToFilesAndBack) {
    const auto raster = makeRaster({.columns = 50, .rows = 20, .bands = 3, .noData = 7, .left = 3, .cellSize = 0.5});
    check(query<IRasterKeyProperties>(raster)->SetProperty(L"SensorName"_bstr, Variant(L"eye")));
    const auto dataset = save(raster.get(), L"dem", storage(-1));
    Variant sensor;
    EXPECT_EQ(query<IRasterKeyProperties>(open())->GetProperty(L"SensorName"_bstr, sensor.Out()), S_OK);
    ComPtr<IDataset> file, copy;
    // The way leads from the geodatabase to a file, from the file back to the geodatabase, and
    // finally from one raster to another inside it. The pixels, with 7 as NoData, are compared
    // with the original each time.
    ASSERT_EQ(query<ISaveAs>(dataset)->SaveAs(L"dem.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, &file), S_OK);
    EXPECT_EQ(pixels(file.get()), pixels(raster.get()));
    ASSERT_EQ(file->Copy(L"again"_bstr, workspace.get(), &copy), S_OK);
    EXPECT_EQ(pixels(copy.get()), pixels(raster.get()));
    ASSERT_EQ(query<IDataset>(dataset)->Copy(L"third"_bstr, workspace.get(), &copy), S_OK);
    EXPECT_EQ(pixels(copy.get()), pixels(raster.get()));
    // The 50 columns and 20 rows of size 0.5 make 25 by 10, so the extent starting at 3 ends at
    // 28.
    EXPECT_EQ(extentOf(query<IRasterDataset>(copy)), "3 0 28 10");
}

}

}
