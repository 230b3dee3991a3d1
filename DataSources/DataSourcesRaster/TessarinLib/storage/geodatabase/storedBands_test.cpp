/*
 * Checks that rasters, their bands and attached objects survive storage in a geodatabase, and that
 * damaged input is refused. Most tests open an attribute on a Store's workspace with raster ID 0,
 * write a generated Source into it and compare what is stored. Several then open the raster again
 * by the ID it was given, so that the expectations rest on the tables and not on the first
 * object's memory. The first write of a raster passes false as the argument after the position,
 * and writes that add to it pass true. Extents run between pixel centres, and pixel maps are keyed
 * by row, then column.
 */
#include <gmock/gmock.h>
#include "storage/geodatabase/PloxRasterKeyProperties.h"
#include "storage/geodatabase/StoredRasterFixture.h"

using namespace stored_rasters;
using testing::ElementsAre;

// Both objects are first shown to be in storage; otherwise the checks after the removal would pass
// even if nothing had ever been saved.
TEST(StoredBands, RemovedObjectsDoNotComeBack) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{20, 20, pattern};
    write(*attribute, source, 0, 0, false);
    RasterColormap colormap;
    colormap.type = 3;
    colormap.entries = 1;
    colormap.data = {1, 2, 3};
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    check(properties->SetProperty(L"Season"_bstr, Variant(L"autumn")));
    attribute->setAndUpdateColormap(&colormap);
    attribute->setAndUpdateKeyProperties(properties.get());
    auto reopened = openRaster(store.workspace.get(), attribute->getRasterID());
    ASSERT_TRUE(reopened->getRasterBand(0)->getColormap());
    EXPECT_EQ(reopened->getRasterBand(0)->getColormap()->data, colormap.data);
    EXPECT_TRUE(reopened->getRasterBand(0)->hasKeyProps());
    // A null pointer means removal, and it has to reach the tables as well as the object in
    // memory.
    reopened->setAndUpdateColormap(nullptr);
    reopened->setAndUpdateKeyProperties(nullptr);
    // Opening once more matters here: the object that did the removal could report the right state
    // while the old rows were still stored.
    reopened = openRaster(store.workspace.get(), attribute->getRasterID());
    EXPECT_FALSE(reopened->getRasterBand(0)->getColormap());
    EXPECT_FALSE(reopened->getRasterBand(0)->hasKeyProps());
}

// The stored form begins with the class ID as counted text, and the reader has to check that count
// before it uses it.
TEST(StoredObjects, NameTheirClassAndAreCheckedFirst) {
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    void* data = nullptr;
    int32_t length = 0;
    const PloxRasterKeyProperties empty(createObject<IPropertySet>(CLSID_PropertySet).get());
    ASSERT_EQ(empty.serialize(blob.get(), &data, &length), S_OK);
    // The bytes are copied because the test damages them further down.
    std::vector<uint8_t> bytes(static_cast<uint8_t*>(data), static_cast<uint8_t*>(data) + length);
    // The first four bytes are the little-endian count 0x26 = 38, the number of characters in a
    // GUID with braces. 0x7B, 0 is the opening brace in UTF-16.
    EXPECT_THAT(std::vector(bytes.begin(), bytes.begin() + 6), ElementsAre(0x26, 0, 0, 0, 0x7B, 0));
    // The text takes 38 * 2 = 76 bytes after the 4 bytes of the count, so its terminating zero is
    // at 4 + 76 = 80.
    EXPECT_EQ(bytes[80] | bytes[81], 0);
    ComPtr<IPersistStream> object;
    EXPECT_EQ(empty.deserialize(&object, bytes.data(), length), S_OK);
    EXPECT_TRUE(query<IPropertySet>(object));
    // Together with the next line this makes the count 0x7FFFFFFF, the largest positive int32_t.
    // Doubling it for UTF-16 overflows 32 bits, and a check for negative counts alone would let it
    // pass.
    bytes[0] = bytes[1] = bytes[2] = 0xFF;
    bytes[3] = 0x7F;
    EXPECT_EQ(empty.deserialize(&object, bytes.data(), length), E_FAIL);
}

// The values go in through the record and the write options and come out on two other scales: the
// band tells quality 128 as 50, and the storage definition uses its own enumerations.
TEST(StoredBands, TellTheirStorageOnTheFamilysScales) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    _QV_RasterAttrRecord* record = *attribute;
    record->compressionQuality = 128;
    Source source{60, 40, pattern};
    write(*attribute, source, 10, 20, false, {.levels = -1, .compression = QV_COMPRESSION_JPEG2000, .tile = 64,
                                              .interpolation = QV_INTERPOLATION_CUBIC});
    const auto reopened = openRaster(store.workspace.get(), attribute->getRasterID());
    // A getter that converted the record's value in place would give 50 the first time and a
    // smaller number the second time.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(reopened->getRasterBand(0)->getCompressionQuality(), 50);  // reading does not change it
    ComPtr<IRasterStorageDef> definition;
    ASSERT_EQ(reopened->CreateStorageDef(&definition), S_OK);
    int32_t level, tileWidth;
    rstResamplingTypes method;
    norvRasterCompressionType compression;
    ComPtr<IPoint> origin;
    double x;
    check(definition->get_PyramidLevel(&level));
    check(definition->get_TileWidth(&tileWidth));
    check(definition->get_PyramidResamplingMethod(&method));
    check(definition->get_CompressionType(&compression));
    check(definition->get_Origin(&origin));
    check(origin->get_X(&x));
    // The level count of -1 comes back as it was given, and cubic interpolation is told as
    // resampling method 2.
    EXPECT_THAT((std::vector<int32_t>{level, tileWidth, method, compression}), ElementsAre(-1, 64, 2, norvCompressionJPEG2000));
    // The raster's first pixel centre is at x = 10 and cells are 1 wide, so the outer edge, which
    // is the origin here, is at 10 - 0.5 = 9.5.
    EXPECT_EQ(x, 9.5);
}

// Whether a bin count is accepted depends on the function: unique values pass with 0 but not with
// 5, a table needs its pointer, equal bins need more than 1, and the automatic function takes even
// -3.
TEST(StoredBands, RefuseHistogramsThatNobodyCanCount) {
    PloxRasterBandIO band;
    const double table[4] = {1, 2, 3, 4};
    const struct { QV_BIN_FUNCTION_TYPE type; int32_t count; const double* table; HRESULT result; } cases[] = {
        {QV_BIN_UNIQUE, 0, nullptr, S_OK}, {QV_BIN_UNIQUE, 5, nullptr, E_FAIL}, {QV_BIN_TABLE, 4, nullptr, E_FAIL},
        {QV_BIN_TABLE, 4, table, S_OK}, {QV_BIN_AUTO, -3, nullptr, S_OK},
        {QV_BIN_EQUAL, 1, nullptr, E_FAIL}, {QV_BIN_NONE, 0, nullptr, S_OK},
    };
    for (const auto& [type, count, bins, result] : cases) {
        // The function type is printed with a failure, since the loop alone would not tell which
        // case broke.
        EXPECT_EQ(failureOf([&] { band.setBinFunction(type, count, bins); }), result) << type;
    }
    // Accepted bin functions only describe a histogram, so the band must still report no
    // statistics.
    EXPECT_FALSE(band.hasStats());
}

// A row with impossible sizes is a failure, not a division by zero.
TEST(StoredBands, DamagedSizesFailTheOpening) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{20, 20, pattern};
    write(*attribute, source, 0, 0, false);
    // Each value breaks another rule: a tile without columns, a tile that is too high, and a
    // negative raster width.
    for (const char* damage : {"tile_columns = 0", "tile_rows = 5000", "columns = -1"}) {
        const String change(("UPDATE fras_bnd_hills SET " + std::string(damage)).c_str());
        check(store.workspace->ExecuteSQL(BString(change)));
        // A new object is opened for each damage, so no state from the previous failure can affect
        // the result.
        PloxRasterAttr damaged;
        check(damaged.SetWorkspace(store.workspace.get()));
        EXPECT_EQ(damaged.Initialize(column, L"raster", attribute->getRasterID(), false), E_FAIL) << damage;
        // All three columns are put back, so that the next round meets exactly one damaged value.
        check(store.workspace->ExecuteSQL(L"UPDATE fras_bnd_hills SET tile_columns = 128, tile_rows = 128, columns = 20"_bstr));
    }
}

// Pyramid pixels are aligned to the tile grid and not to the raster's first pixel. The raster
// covers columns -101 to 199, and at level L a column c falls into floor(c / 2^L).
TEST(StoredGrid, LevelsAreCountedFromTheTileGrid) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{200, 50, pattern}, addition{101, 50, pattern};
    write(*attribute, source, 0, 0, false, {.levels = 3, .tile = 64});
    write(*attribute, addition, -101, 0, true, {.levels = 3, .tile = 64});
    // Level 0 has 199 + 101 + 1 = 301 columns, and -101 lies 27 columns into the tile that starts
    // at -128. Level 1 runs from -51 to 99, which makes 151 columns with offset -51 + 64 = 13.
    // Level 3 runs from -13 to 24, which makes 38 columns with offset -13 + 64 = 51.
    const struct { int32_t level, width, offset; double minimum; } cases[] = {{0, 301, 27, -101}, {1, 151, 13, -101.5},
                                                                              {3, 38, 51, -100.5}};
    for (const auto& [level, width, offset, minimum] : cases) {
        int32_t columns, rows, columnOffset, rowOffset, bands;
        attribute->getImageSize(columns, rows, columnOffset, rowOffset, bands, level);
        EXPECT_EQ(columns, width);
        EXPECT_EQ(columnOffset, offset);
        QvEnvelope extent;
        double xOffset, yOffset, cellWidth, cellHeight;
        attribute->getExtent(extent, xOffset, yOffset, level, &cellWidth, &cellHeight);
        // The minimum is the centre of the first pixel at that level. At level 3, column -13
        // covers the columns -104 to -97, whose middle is -100.5.
        EXPECT_EQ(extent.minX, minimum);
        EXPECT_EQ(cellWidth, 1 << level);
        // The offset is told in units of level 0 cells: 13 at level 1 is 26, and 51 at level 3 is
        // 408.
        EXPECT_EQ(xOffset, offset << level);
        const auto pixels = pixelsOf(*attribute, level);
        const auto byColumn = [](const auto& a, const auto& b) { return a.first.second < b.first.second; };
        const int32_t first = std::min_element(pixels.begin(), pixels.end(), byColumn)->first.second;
        // The remainder of a negative number is negative in C++, so 64 is added before the second
        // remainder: -51 becomes 13.
        EXPECT_EQ((first % 64 + 64) % 64, offset);
    }
    EXPECT_EQ(failureOf([&] { int32_t n; attribute->getImageSize(n, n, n, n, n, -1); }), E_INVALIDARG);
}

// Extents run between pixel centres, so one column has an extent of width 0 and its cell width
// can't be derived from it. The width kept in the key properties has to serve instead.
TEST(StoredGrid, ASingleColumnGrowsByTheCellSizeKeptWithIt) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    check(PloxRasterKeyProperties::initBandProps(1, properties.get()));
    Variant list;
    check(properties->GetProperty(L"BandProperties"_bstr, &list));
    ComPtr<IUnknown> element;
    check(query<IArray>(list.Object())->get_Element(0, &element));
    check(query<IPropertySet>(element)->SetProperty(L"CellWidth"_bstr, Variant(1.0)));
    // The properties are set before the first write, so they are there when the raster is stored
    // and opened again.
    check(attribute->setKeyProps(properties.get()));
    Source source{1, 300, pattern}, addition{40, 300, pattern};
    write(*attribute, source, 7, 0, false);
    // The second write starts from a newly opened object, so it can know the cell width only from
    // storage.
    attribute = openRaster(store.workspace.get(), attribute->getRasterID());
    write(*attribute, addition, 8, 0, true);
    // Column 7 and the adjoining columns 8 to 47 make 1 + 40 = 41.
    EXPECT_EQ(attribute->getRasterBand(0)->record().width, 41);
    EXPECT_EQ(pixelsOf(*attribute, 0).size(), 41u * 300);
}

TEST(StoredGrid, ASourceOffTheGridDoesNotStretchTheRaster) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{100, 100, pattern};
    write(*attribute, source, 0, 0, false);
    // Each source is 0.4 cells off the grid. It has to be moved to the nearest cells: if the shift
    // were kept, the extent would grow beyond whole cells and add a column or row.
    for (int step = 1; step <= 3; ++step) write(*attribute, source, 100 * step + 0.4, 0.4, true);
    const QvRasterBand& band = attribute->getRasterBand(0)->record();
    EXPECT_EQ(band.width, 400);
    EXPECT_EQ(band.height, 100);
    // The last of 400 columns has its centre at 399, with no trace of the 0.4.
    EXPECT_EQ(band.extent.maxX, 399);
}

// The raster covers columns -5 to 39 and rows 0 to 19 in tiles of 16 by 16, so it ends inside
// tiles on the left, on the right and at the bottom.
TEST(StoredGrid, EdgeTilesAreClippedWhereTheRasterEnds) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{40, 20, pattern}, addition{5, 20, pattern};
    write(*attribute, source, 0, 0, false, {.tile = 16});
    write(*attribute, addition, -5, 0, true, {.tile = 16});
    RasterTile codec(RasterBand(attribute->getRasterBand(0)->record()));
    // Tile column -1 holds 5 valid columns, 5 * 16 = 80. Tile column 2 holds the columns 32 to 39,
    // 8 * 16 = 128. Tile row 1 holds 4 rows, which gives 4 * 8 = 32 and 4 * 16 = 64.
    const struct { int32_t row, column, pixels; } cases[] = {{0, 0, 256}, {0, -1, 80}, {0, 2, 128}, {1, 2, 32}, {1, 0, 64}};
    for (const auto& [row, at, pixels] : cases) {
        std::vector<uint8_t> bytes(codec.pixelAndMaskBytes());
        // The length covers pixels only, which says that the tile comes without a mask.
        RasterTileData data{bytes.data(), nullptr, codec.pixelBytes()};
        RasterBitmap mask;
        attribute->clipTile(row, at, codec, mask, data);
        // A tile that is still without a mask after clipping is valid as a whole, 16 * 16 = 256.
        // Otherwise the mask bits are counted, the highest bit of a byte being the first pixel.
        int32_t valid = data.length > codec.pixelBytes() ? 0 : 256;
        for (int32_t i = 0; data.length > codec.pixelBytes() && i < 256; ++i) valid += data.mask[i / 8] >> (7 - i % 8) & 1;
        EXPECT_EQ(valid, pixels) << row << " " << at;
    }
}

// Level 1 is left out of storage, so the levels above it can't rely on stored level 1 tiles when a
// raster grows. Building in one step and in two has to give equal pixels.
TEST(StoredGrid, LevelsAboveAFirstOneThatIsNotStored) {
    Store store;
    std::vector<std::unique_ptr<PloxRasterAttr>> rasters;
    for (const int32_t parts : {1, 2}) {  // the same pixels at once, and half by half from right to left
        rasters.push_back(openRaster(store.workspace.get(), 0, true));
        _QV_RasterAttrRecord* record = *rasters.back();
        record->options = 1;
        // Both rasters get the same block origin, although their first writes begin at columns
        // -100 and 0.
        clntRasterAttr::setBlockOrigin(record, 0, 0);
        for (int32_t part = parts - 1; part >= 0; --part) {
            const int32_t width = 200 / parts, left = part * width - 100;
            // The pattern is shifted by the part's position, so a pixel's value doesn't depend on
            // how the raster was divided.
            Source source{width, 90, [&](int32_t x, int32_t y, int32_t) { return pattern(x + left + 100, y, 0); }};
            const Options options{.levels = 3, .tile = 16, .interpolation = QV_INTERPOLATION_BILINEAR};
            write(*rasters.back(), source, left, 0, part < parts - 1, options);
        }
    }
    EXPECT_TRUE(pixelsOf(*rasters[0], 1).empty());
    for (const int32_t level : {0, 1, 2, 3}) EXPECT_EQ(pixelsOf(*rasters[0], level), pixelsOf(*rasters[1], level)) << level;
    // Columns -100 to 99 become -13 to 12 at level 3, which is 26, and rows 0 to 89 become 0 to
    // 11, which is 12.
    EXPECT_EQ(pixelsOf(*rasters[0], 3).size(), 26u * 12);
}

TEST(StoredBands, InterleavedBandsShareTheirTiles) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    _QV_RasterAttrRecord* record = *attribute;
    record->options = 1 << 3 | 1 << 5;
    // Each band has values of its own: band 0 tells the column, band 1 the row, and band 2 is
    // constant. Swapped bands would show at once.
    Source source{50, 50, [](int32_t x, int32_t y, int32_t) { return x | y << 8 | 99 << 16; }};
    write(*attribute, source, 0, 0, false, {.levels = 1, .bands = 3, .tile = 32});
    // Level 0 needs 2 * 2 tiles for 50 by 50 pixels and level 1 needs one for 25 by 25. Three
    // bands with tiles of their own would need 15.
    EXPECT_EQ(keys(store.workspace.get()).size(), 5u);
    const auto pixels = pixelsOf(*attribute, 0);
    EXPECT_EQ(pixels.at({40, 45}), 45 | 40 << 8 | 99 << 16);
    QvStatistics* statistics = nullptr;
    int32_t count = 0;
    // One band's record is passed, but statistics for all three bands come back, because they
    // share the tiles.
    attribute->calculateStats(attribute->getRasterBand(1)->record(), statistics, count, 0);
    ASSERT_EQ(count, 3);
    EXPECT_EQ(statistics[1].maximum, 49);
    EXPECT_EQ(statistics[2].mean, 99);
}

// The raster is opened under the new column name with its old ID, and all 50 * 50 pixels have to
// be found.
TEST(StoredBands, ARenamedColumnKeepsItsRasters) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{50, 50, pattern};
    write(*attribute, source, 0, 0, false);
    attribute->rename(L"slopes");
    PloxRasterAttr renamed;
    check(renamed.SetWorkspace(store.workspace.get()));
    check(renamed.Initialize(L"slopes", L"raster", attribute->getRasterID(), false));
    EXPECT_EQ(pixelsOf(renamed, 0).size(), 2500u);
}

// An inline raster keeps its pixels in the record's block and needs no workspace. The test saves
// one to a stream, loads it, damages the stream in several ways, and finally writes the same block
// to tables.
TEST(InlineRaster, TravelsInAStreamAndIsStoredFromThere) {
    PloxRasterAttr small;
    _QV_RasterAttrRecord* record = small;
    // Nothing has been set yet, neither size nor pixels, so there is nothing to save.
    EXPECT_EQ(small.SaveInlineRaster(createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream).get(), 0), E_FAIL);
    clntRasterAttr::setImageSize(record, 40, 30, 2);
    clntRasterAttr::setExtent(record, {0, -29, 39, 0});
    record->pixelType = 64;
    record->pixelBlock = new QvPixelBlock;
    record->pixelBlock->create(2, 40, 30, 64);
    record->pixelBlock->clear(255);
    // Rows are 40 pixels wide, so index 41 is row 1, column 1 of the second band.
    record->pixelBlock->pixels(1)[41] = 77;
    const auto stream = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    ASSERT_EQ(small.SaveInlineRaster(stream.get(), 5), S_OK);

    void* data = nullptr;
    int32_t length = 0;
    check(stream->GetMemory(&data, &length));
    const std::vector<uint8_t> bytes(static_cast<uint8_t*>(data), static_cast<uint8_t*>(data) + length);
    // The fields lie at offsets that are not multiples of 4, so they are copied out instead of
    // being read through a cast pointer.
    const auto at = [&](int32_t offset) {
        int32_t value;
        std::memcpy(&value, &bytes[offset], 4);
        return value;
    };
    // The number at offset 218 counts the bytes that follow it, and these begin at 218 + 4 = 222.
    EXPECT_EQ(length, 222 + at(218));
    EXPECT_THAT((std::vector{at(10), at(42), at(114)}), ElementsAre(1, 40, 2));

    const auto load = [](PloxRasterAttr& into, std::vector<uint8_t> from) {
        const auto source = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
        check(source->ImportMemory(from.data(), int32_t(from.size())));
        return into.LoadInlineRaster(source.get(), false);
    };
    PloxRasterAttr loaded;
    ASSERT_EQ(load(loaded, bytes), S_OK);
    EXPECT_EQ(loaded.getQvBandArray(false)[1].bandId, 2);
    EXPECT_EQ(loaded.GetPixelBlock()->pixels(1)[41], 77);
    // The streams end before the first byte, within the header, within the byte count at 218, and
    // one byte before the end of the data.
    for (const int32_t cut : {0, 5, 100, 219, length - 1}) EXPECT_TRUE(FAILED(load(loaded, {bytes.begin(), bytes.begin() + cut}))) << cut;
    for (const int32_t offset : {6, 218}) {  // counts that the stream cannot hold
        std::vector<uint8_t> damaged = bytes;
        // Four bytes of 0x7F make a huge positive number, which a test for negative counts would
        // not catch.
        std::memset(&damaged[offset], 0x7F, 4);
        EXPECT_EQ(load(loaded, damaged), E_FAIL) << offset;
    }

    Store store;  // the same block, written tile by tile
    clntRasterAttr::setTileSize(record, 128, 128);
    check(small.SetWorkspace(store.workspace.get()));
    check(small.Initialize(column, L"raster", 0, true));
    small.writeRaster();
    // The 77 set at index 41 is found at row 1, column 1 of band 1, the same pixel after it was
    // cut into tiles.
    EXPECT_EQ(pixelsOf(small, 0, 1).at({1, 1}), 77);
}
