/*
 * Writes pixels into small and large raster files through the program's interfaces and checks what
 * can be read back, how many bytes were moved, how large the files became, or that nothing waits
 * forever. A test usually makes a file with GDAL or with the helpers below, writes blocks, has
 * them stored by RefreshRasterBlocks or by releasing the dataset, and then opens the file anew, so
 * that the result comes from the file and not from memory. NAN in a block stands for a missing
 * pixel, which the printed rows show as a dot. The limit of GDAL's cache and its global options
 * belong to the whole process: tests that change them put them back, usually after the last pixels
 * are stored.
 */
#include <array>
#include <atomic>
#include <cmath>
#include <random>
#include <thread>
#include <unistd.h>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

// GDAL creates no mask in a TIFF with levels once whole tiles have bypassed its cache. 64-bit integers are read as floating-point numbers,
// but have no NaN. Without levels, GDAL 3.13 treats such a file as cloud-optimised.
TEST(FilePixels, GoMissingInFilesOfOtherPrograms) {
    // The second number is the count of levels passed to BuildOverviews below. With 0 the same
    // call runs, but its factor is not used and the file gets no levels.
    for (const auto& [type, levels] : {std::pair(GDT_Byte, 1), {GDT_Int64, 1}, {GDT_Byte, 0}}) {
        const TemporaryFolder folder;
        {
            // The inner scope ends before the file is opened again: the file handle closes there
            // and writes everything that GDAL still holds.
            const ScopedPlainLocale plain;
            GDALAllRegister();
            CPLStringList options;
            for (const char* option : {"TILED=YES", "BLOCKXSIZE=16", "BLOCKYSIZE=16"}) options.AddString(option);
            const GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder / "a.tif").c_str(), 64, 64, 1,
                                                                                                     type, options.List()));
            const int factor = 2;
            ASSERT_EQ(file->GetRasterBand(1)->Fill(7), CE_None);
            ASSERT_EQ(file->BuildOverviews("NEAREST", levels, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        const auto dataset = openDataset(folder / "a.tif");
        // Writes a square of one value at the top row. A value of NAN makes its pixels missing,
        // although the block has bytes, which know no NaN.
        const auto write = [&](int32_t column, int32_t size, double value) {
            const auto block = makeBlock(1, size, size, rstPixelU8, std::vector<double>(size_t(size * size), value));
            return query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(column, 0).get(), block.get());
        };
        // Columns 16 to 31 and rows 0 to 15 are exactly one tile of 16 by 16, so this write
        // replaces a whole tile. The next one hits a single pixel of the tile to its left and is
        // the first that needs a way to mark missing pixels.
        EXPECT_EQ(write(16, 16, 9), S_OK);
        EXPECT_EQ(write(14, 1, NAN), S_OK) << type;
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
        // The four columns 13 to 16 cross the border of the tiles: 13 and 15 keep the fill value
        // 7, 14 is missing, and 16 has the 9 of the second tile.
        EXPECT_EQ(pixels(fullRaster(openDataset(folder / "a.tif").get()).get(), 13, 0, 4, 1), "7 . 7 9") << type << levels;
    }
}

// GDAL reads such floats, but stores none.
TEST(FilePixels, AreNotLostWithoutAWordAsFloatsOf24Bits) {
    const TemporaryFolder folder;
    {
        const ScopedPlainLocale plain;
        GDALAllRegister();
        // The file starts with integers of 24 bits, since GDAL would not create the floats. The
        // tag that changes their meaning is added once GDAL has closed the file.
        const char* const options[] = {"NBITS=24", nullptr};
        GDALClose(GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder / "a.tif").c_str(), 1, 1, 1, GDT_UInt32, options));
    }
    addTiffTags(folder / "a.tif", {{.tag = 339, .type = TiffTag::Short, .numbers = {3}}});
    const auto dataset = openDataset(folder / "a.tif");
    check(query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelF32, {7}).get()));
    // The error is expected here and not from the write before it: pixels may wait in memory, so
    // the caller learns only on storing that they cannot be kept.
    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), E_FAIL);
}

// Makes a file through the program's own dataset class and returns it while it is still open for
// writing. Deflate is requested for whatever format is passed. Callers that drop the result at
// once close the file.
static ComPtr<IRasterDataset> makeCompressed(const std::filesystem::path& path, int32_t columns, int32_t rows, int32_t bands,
                                             rstPixelType type, const wchar_t* format = L"TIFF") {
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    definition->put_CompressionType(norvCompressionDeflate);
    const auto file = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
    check(file->Create(nullptr, BString(String(path.c_str())), BString(format), makePoint(0, 0).get(), columns, rows, 1, 1, bands, type,
                       nullptr, VARIANT_TRUE, definition.get()));
    return need<IRasterDataset>(file);
}

TEST(GdalCache, IsLimitedUnlessTheProgramSetIt) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // a new process each time: its first raster decides
    const auto showAfter = [](GIntBig megabytes) {
        // 0 stands for a program that sets no limit of its own. Any other number is set before the
        // first raster is made, as the code under test must find it there.
        if (megabytes) GDALSetCacheMax64(megabytes << 20);
        makeFile("/vsimem/a.tif");
        // The limit leaves the child process as its exit code, in megabytes. An exit code keeps
        // just 8 bits, so both expected numbers, 128 and 200, have to stay below 256.
        std::_Exit(int(GDALGetCacheMax64() >> 20));
    };
    EXPECT_EXIT(showAfter(0), testing::ExitedWithCode(128), "");
    EXPECT_EXIT(showAfter(200), testing::ExitedWithCode(200), "");
}

// GDAL's threads compress blocks for which its cache has no room. If they also read, they wait for each other.
TEST(FilePixels, MayBeMoreThanTheCacheHolds) {
    GDALAllRegister();
    constexpr int32_t size = 800;
    const TemporaryFolder folder;
    // The file has 800 columns and rows, but 799 are written: its last blocks never become
    // complete and must still be stored. The unwritten edge is then missing by the NoData value 0.
    const RasterSpec spec{.columns = size - 1, .rows = size - 1, .bands = 3, .noData = 0};  // the last ones are never written
    const GIntBig usual = GDALGetCacheMax64();
    // 614,400 bytes, less than a third of the 1,920,000 bytes that the three bands need, so blocks
    // have to leave the cache while the raster is still being written.
    GDALSetCacheMax64(600 << 10);
    CPLSetThreadLocalConfigOption("GDAL_NUM_THREADS", "2");
    // Unless it is cancelled in time, the signal ends the whole test program, so a deadlock is
    // reported as a crash instead of blocking the run.
    alarm(60);  // instead of waiting without end
    const auto dataset = makeCompressed(folder / "a.tif", size, size, 3, rstPixelU8);
    writePixels(dataset.get(), spec);
    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    EXPECT_EQ(query<IRasterPyramid3>(dataset)->BuildPyramid(-1, rstResampleNearest), S_OK);
    // From here on the file has levels, and edits must bring them up to date as well: more blocks
    // of more sizes compete for the same small cache.
    for (int i = 0; i < 4; ++i) {  // the levels follow each time
        writePixels(dataset.get(), spec);
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    }
    alarm(0);
    CPLSetThreadLocalConfigOption("GDAL_NUM_THREADS", nullptr);
    GDALSetCacheMax64(usual);
    // Columns 797 to 799, the last of which was never written. The numbers agree with 797 + 300 +
    // 100 per band, reduced to a byte: 1097 - 1024 = 73 in the first band and 1297 - 1280 = 17 in
    // the third.
    EXPECT_EQ(pixels(fullRaster(openDataset(folder / "a.tif").get()).get(), size - 3, 30, 3, 1), "73 74 . | 173 174 . | 17 18 .");
}

// GDAL's threads that read one file would write dirty blocks of others to make room. Blocks that wait for their last band would be
// compressed before that, and again for it.
TEST(FilePixels, AreSavedByManyThreadsThroughASmallCache) {
    constexpr int32_t size = 800, bands = 3;
    const TemporaryFolder folder;
    const auto dataset = makeCompressed(folder / "a.tif", size, size, bands, rstPixelU8);
    writePixels(dataset.get(), {.columns = size, .rows = size, .bands = bands});
    check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    // Opens the source and the folder anew for each call, so that threads running it share no
    // dataset object, just GDAL's cache and the files.
    const auto save = [&](const wchar_t* name) {
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        definition->put_CompressionType(norvCompressionDeflate);
        definition->put_PyramidLevel(0);
        const auto workspace = openFolder(folder.path());
        const auto source = query<ISaveAs2>(fullRaster(openDataset(folder / "a.tif").get()));
        ComPtr<IRasterDataset> saved;
        EXPECT_EQ(source->SaveAsRasterDataset(BString(name), workspace.get(), L"TIFF"_bstr, definition.get(), &saved), S_OK);
    };
    // Saved before the cache is made small and before other threads run: the size of this file is
    // the measure for all later copies.
    save(L"alone.tif");
    const GIntBig usual = GDALGetCacheMax64();
    // 1,048,576 bytes for eight copies at once, while the pixels of a single one take 1,920,000.
    GDALSetCacheMax64(1 << 20);
    // Set for the whole process, since the option must also reach the threads started below. A
    // thread-local option would affect the calling thread alone.
    CPLSetConfigOption("GDAL_NUM_THREADS", "4");
    alarm(60);  // instead of waiting without end
    constexpr const wchar_t* names[] = {L"0.tif", L"1.tif", L"2.tif", L"3.tif", L"4.tif", L"5.tif", L"6.tif", L"7.tif"};
    {
        // The threads are joined when this vector leaves its scope. Only then may the alarm be
        // cancelled and the options be restored, as the copies would otherwise finish under other
        // conditions.
        std::vector<std::jthread> threads;
        for (const wchar_t* name : names) threads.emplace_back(save, name);
    }
    alarm(0);
    CPLSetConfigOption("GDAL_NUM_THREADS", nullptr);
    GDALSetCacheMax64(usual);
    const auto alone = std::filesystem::file_size(folder / "alone.tif");
    // A block that was compressed before all its bands had arrived, and again later, would change
    // the size of the file. Equal sizes therefore show that each copy was packed like the one
    // saved alone.
    for (const wchar_t* name : names) EXPECT_EQ(std::filesystem::file_size(folder / name), alone) << std::filesystem::path(name);
    const auto copy = openDataset(folder / "3.tif");
    EXPECT_EQ(readPixels(fullRaster(copy.get()).get()), readPixels(fullRaster(dataset.get()).get()));
}

// The other thread acts like one that needs room for other files. It may store a block, or its mask, that is incomplete or about to be
// closed.
TEST(FilePixels, StayWhileAnotherThreadStoresWhatTheCacheHolds) {
    constexpr int32_t size = 600, part = 30;
    const TemporaryFolder folder;
    std::vector<double> values(3 * part * part, 7);
    // The first pixel of the block is missing in all three bands, so one mask shared by the bands
    // can describe it. The bands follow each other in the array, 900 values apart.
    values[0] = values[part * part] = values[2 * part * part] = NAN;
    const auto block = makeBlock(3, part, part, rstPixelU8, values);
    std::atomic<bool> isDone = false;
    // Empties the cache of the whole process over and over. The thread ends only once isDone is
    // set, which must happen before the end of the test, where its destructor waits for it. The
    // flag is declared first so that it outlives the thread.
    std::jthread other([&] { while (!isDone) GDALRasterBlock::FlushDirtyBlocks(); });
    for (int i = 0; i < 6; ++i) {
        const auto dataset = makeCompressed(folder / (std::to_string(i) + ".tif"), size, size, 3, rstPixelU8);
        const auto edit = query<IRasterEdit>(fullRaster(dataset.get()));
        for (int32_t row = 0; row < size; row += part)
            for (int32_t column = 0; column < size; column += part) EXPECT_EQ(edit->Write(makePnt(column, row).get(), block.get()), S_OK);
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
        // The raster takes 20 by 20 blocks of 30 pixels, and each lacks one pixel per band: 3 *
        // (360,000 - 400) = 1,078,800 values of 7 must remain. A lost block lowers the count, and
        // so does a mask that was stored too early.
        EXPECT_EQ(std::ranges::count(readPixels(fullRaster(dataset.get()).get()), 7), 3 * (size * size - 400)) << i;
    }
    isDone = true;
}

// GDALs's ENVI driver makes the uncompressed file, as it lets the test choose how the bands are
// interleaved: `order` is a complete option such as INTERLEAVE=BIP. The file is closed before the
// program opens it.
static ComPtr<IRasterDataset> makeRaw(const std::filesystem::path& path, const char* order, int32_t columns, int32_t rows, int32_t bands) {
    {
        const ScopedPlainLocale plain;
        GDALAllRegister();
        const char* const options[] = {order, nullptr};
        const GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("ENVI")->Create(
            path.c_str(), columns, rows, bands, GDT_Byte, const_cast<char**>(options)));
    }
    return openDataset(path);
}

// Fills a rectangle in the first `bands` bands with one value. The result of the write is returned
// unchecked, so that each test can compare it where it knows the position.
static HRESULT writeValue(IRasterDataset* dataset, int32_t left, int32_t top, int32_t columns, int32_t rows, int32_t bands, double value) {
    const auto block = makeBlock(bands, columns, rows, rstPixelU8, std::vector<double>(size_t(columns * rows * bands), value));
    return query<IRasterEdit>(fullRaster(dataset))->Write(makePnt(left, top).get(), block.get());
}

// All bands of a line pass through one buffer of GDAL, and so do the lines that it stores to make room for them.
TEST(FilePixels, StayInRawFilesThatHoldThemTogether) {
    constexpr int32_t size = 300, part = 50, bands = 3;
    const TemporaryFolder folder;
    auto dataset = makeRaw(folder / "a.dat", "INTERLEAVE=BIP", size, size, bands);
    const GIntBig usual = GDALGetCacheMax64();
    // 102,400 bytes against 270,000 in the file: lines have to leave the cache and come back
    // between the writes.
    GDALSetCacheMax64(100 << 10);
    // Each value fills a stripe of 50 columns over the full height. A line is thus complete only
    // after the sixth write, and each earlier one leaves all 300 lines unfinished.
    for (int32_t value = 1; value <= size / part; ++value)
        EXPECT_EQ(writeValue(dataset.get(), (value - 1) * part, 0, part, size, bands, value), S_OK);
    // The file is closed while the cache is still small, so the last lines are also stored under
    // pressure. Raising the limit first would make the test easier than intended.
    dataset.reset();
    GDALSetCacheMax64(usual);
    const std::vector<double> stored = readPixels(fullRaster(openDataset(folder / "a.dat").get()).get());
    // 50 columns, 300 rows and 3 bands give 45,000 values for each stripe. Pixels that were
    // overwritten by an older state of the shared line would be missing from one of the counts.
    for (int32_t value = 1; value <= size / part; ++value) EXPECT_EQ(std::ranges::count(stored, value), part * size * bands) << value;
}

// Several threads may store one line, and the one with the older pixels must not be the last.
TEST(FilePixels, AreTheNewestOnesWhateverOtherThreadsStillStore) {
    constexpr int32_t columns = 300;
    const TemporaryFolder folder;
    const auto dataset = makeRaw(folder / "a.dat", "INTERLEAVE=BIP", columns, 1, 2);
    std::atomic<bool> isDone = false;
    std::vector<std::jthread> others;
    for (int i = 0; i < 4; ++i) others.emplace_back([&] { while (!isDone) GDALRasterBlock::FlushDirtyBlocks(); });
    int32_t old = 0;
    // Two rounds in a row never have the same value, so pixels left from the previous round are
    // noticed. The remainder keeps the values within a byte.
    for (int32_t i = 0; i < 3000; ++i) {
        EXPECT_EQ(writeValue(dataset.get(), 0, 0, columns, 1, 2, i % 250), S_OK);
        // Counts rounds and not pixels: one is added if fewer than all 600 values of the line are
        // the newest. The file is read immediately after the write, while the other threads may
        // still be storing.
        old += std::ranges::count(readPixels(fullRaster(dataset.get()).get()), i % 250) != 2 * columns;
    }
    isDone = true;
    EXPECT_EQ(old, 0);
}

// A storage block that stayed in the cache would be mixed with new ones.
TEST(FilePixels, AreOfOneAgeOnceAnotherProgramHasEditedAll) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 5000, .rows = 3, .bands = 2});  // each row is a storage block
    const auto dataset = openDataset(folder / "a.tif");
    // Loads the file into the cache through the dataset that stays open. Without this read there
    // would be no old blocks that could survive the change.
    readPixels(fullRaster(dataset.get()).get());
    {
        // Opened directly with GDAL, which tells the first dataset nothing, like another program
        // would. The scope closes it, so that the new values are in the file before the next read.
        const GDALDatasetUniquePtr other(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
        for (GDALRasterBand* band : other->GetBands()) ASSERT_EQ(band->Fill(9), CE_None);
    }
    EXPECT_THAT(readPixels(fullRaster(dataset.get()).get()), testing::Each(9));
}

// For narrow windows there, GDAL flushes its cache and bypasses it. It would wait forever for other threads that flush the cache, too.
TEST(FilePixels, StayInLongLinesOfRawFiles) {
    // Every line is written in three pieces: columns 0 to 24,999, then the narrow end from 50,000
    // on with 2,000 columns, and finally the 25,000 columns between them, which complete it.
    constexpr int32_t columns = 52000, middle = 25000, last = 50000;
    for (const char* order : {"INTERLEAVE=BIL", "INTERLEAVE=BSQ"}) {
        const TemporaryFolder folder;
        auto dataset = makeRaw(folder / "a.dat", order, columns, 2, 1);
        alarm(60);  // instead of waiting without end
        std::atomic<bool> isDone = false;
        std::jthread other([&] { while (!isDone) GDALRasterBlock::FlushDirtyBlocks(); });
        for (int32_t value = 1; value <= 30; ++value)
            for (const int32_t row : {0, 1}) {
                EXPECT_EQ(writeValue(dataset.get(), 0, row, middle, 1, 1, value), S_OK);
                // Stores the first piece before the narrow one arrives, in addition to whatever
                // the other thread does. The line is then in the file in part and must be merged
                // with the pieces that follow.
                GDALRasterBlock::FlushDirtyBlocks();
                EXPECT_EQ(writeValue(dataset.get(), last, row, columns - last, 1, 1, value), S_OK);
                EXPECT_EQ(writeValue(dataset.get(), middle, row, last - middle, 1, 1, value), S_OK);
            }
        isDone = true;
        // Joined before the alarm is cancelled: a deadlock can also hold this thread, and then the
        // join itself would wait without end.
        other.join();
        alarm(0);
        dataset.reset();
        // The value 30 comes last. Both rows together must have it 104,000 times, as any piece
        // that was lost or restored from an earlier round has a smaller value.
        EXPECT_EQ(std::ranges::count(readPixels(fullRaster(openDataset(folder / "a.dat").get()).get()), 30), 2 * columns) << order;
    }
}

// GDAL has one cache for all files, and is slow while much of it is dirty. Incomplete lines stay there all the same: they would be stored
// again and again.
TEST(FilePixels, LeaveTheCacheToOtherFilesOnceTheirLinesAreWhole) {
    constexpr int32_t size = 7000, part = 500;
    const TemporaryFolder folder;
    auto dataset = makeRaw(folder / "rows.dat", "INTERLEAVE=BIL", size, size, 1);
    // These windows are as wide as the file, so each write completes 500 lines and leaves none
    // that has to wait for more pixels.
    for (int32_t row = 0; row < size; row += part) EXPECT_EQ(writeValue(dataset.get(), 0, row, size, part, 1, 7), S_OK);
    // The file has 49,000,000 bytes and the bound is 41,943,040. It would be exceeded if all
    // finished lines just stayed in the cache.
    EXPECT_LT(GDALGetCacheUsed64(), 40 << 20);
    dataset = makeRaw(folder / "columns.dat", "INTERLEAVE=BIL", size, size, 1);
    for (int32_t column = 0; column < size; column += part) {
        EXPECT_EQ(writeValue(dataset.get(), column, 0, part, size, 1, 7), S_OK);
        // A line is held as a whole even if only 500 of its 7,000 pixels are new. The first window
        // therefore touches all 49,000,000 bytes, and they stay until the last window, where
        // column + part equals size, completes the lines and frees them.
        EXPECT_EQ(GDALGetCacheUsed64() > 40 << 20, column + part < size) << column;
    }
}

// For each new block, GDAL would search all dirty ones.
TEST(FilePixels, OfManyFilesWaitWithoutKeepingOthersFromTheCache) {
    constexpr int32_t columns = 100, rows = 10000, part = 10;
    const TemporaryFolder folder;
    const GIntBig usual = GDALGetCacheMax64();
    // The 30 files have 1,000,000 bytes each, almost twice as much as these 16,777,216 bytes.
    // Their incomplete lines cannot all wait in the cache.
    GDALSetCacheMax64(16 << 20);
    alarm(60);  // instead of waiting without end
    std::vector<ComPtr<IRasterDataset>> datasets;
    for (int32_t i = 0; i < 30; ++i)
        datasets.push_back(makeRaw(folder / (std::to_string(i) + ".dat"), "INTERLEAVE=BIL", columns, rows, 1));
    // The first round writes 10 columns in every file, and the second adds the other 90. Between
    // the two, all 300,000 lines of the 30 files are incomplete.
    for (const auto& [left, width] : {std::pair(0, part), std::pair(part, columns - part)})  // few pixels hold whole storage blocks there
        for (int32_t i = 0; i < 30; ++i) EXPECT_EQ(writeValue(datasets[size_t(i)].get(), left, 0, width, rows, 1, i + 1), S_OK);
    datasets.clear();
    alarm(0);
    GDALSetCacheMax64(usual);
    // Each file has a value of its own, from 1 to 30, so lines that ended up in the wrong file are
    // noticed as well as lost ones.
    for (int32_t i = 0; i < 30; ++i) {
        const std::vector<double> stored = readPixels(fullRaster(openDataset(folder / (std::to_string(i) + ".dat")).get()).get());
        EXPECT_EQ(std::ranges::count(stored, i + 1), columns * rows) << i;
    }
}

// Each of them lacks most of its lines until the last round.
TEST(FilePixels, ArePackedOnceWhenFilesAreWrittenInTurns) {
    constexpr int32_t size = 1700, part = 170;
    const TemporaryFolder folder;
    const GIntBig usual = GDALGetCacheMax64();
    GDALSetCacheMax64(16 << 20);
    std::vector<ComPtr<IRasterDataset>> datasets;
    for (const char* name : {"0.tif", "1.tif", "2.tif", "3.tif"})
        datasets.push_back(makeCompressed(folder / name, size, size, 1, rstPixelU8));
    std::minstd_rand random;
    std::vector<double> values(size * part);
    // The same block goes to all ten positions. A line of 1,700 bytes thus repeats 170 random
    // ones, which deflate can shrink, while the values within a block cannot be packed much.
    for (double& value : values) value = random() % 256;
    const auto block = makeBlock(1, part, size, rstPixelU8, values);
    const int64_t before = bytesMoved("wchar");
    // The order of the loops matters: each file gets one stripe before the next stripe comes, so
    // four files with unfinished lines are open at the same time.
    for (int32_t column = 0; column < size; column += part)
        for (const auto& dataset : datasets)
            check(query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(column, 0).get(), block.get()));
    // Closing stores what is still waiting, so it has to come before the bytes are counted.
    datasets.clear();
    GDALSetCacheMax64(usual);
    // The four files have 11,560,000 bytes of pixels, and the bound is a quarter of that. Packing
    // the unfinished lines again in each of the ten rounds would write far more.
    EXPECT_LT(bytesMoved("wchar") - before, size * size);
    for (const char* name : {"0.tif", "1.tif", "2.tif", "3.tif"}) {
        const auto raster = fullRaster(openDataset(folder / name).get());
        for (int32_t column = 0; column < size; column += part) EXPECT_EQ(readPixels(raster.get(), column, 0, part, size), values) << name;
    }
}

// With so many bands, GDAL keeps a decompressed storage block only until the next one.
TEST(FilePixels, OfManyBandsAreUnpackedTogether) {
    constexpr int32_t size = 64, bands = 128;
    const TemporaryFolder folder;
    // The returned dataset is dropped at once, which closes the file. Its pixels were never
    // written, but reading them still has to go through the storage blocks.
    makeCompressed(folder / "a.tif", size, size, bands, rstPixelU8);
    const auto raster = fullRaster(openDataset(folder / "a.tif").get());
    // Taken after the file was opened, so that only the reading of pixels counts. Unpacking each
    // block again for each of the 128 bands would read the file many times over, well beyond the
    // factor of 4 allowed below.
    const int64_t before = bytesMoved("rchar");
    readPixels(raster.get());
    EXPECT_LT(bytesMoved("rchar") - before, 4 * int64_t(std::filesystem::file_size(folder / "a.tif")));
}

// A row of these windows is more than GDAL's cache usually holds, and each strip crosses all of them.
TEST(FilePixels, ArePackedOnceWhenStripsAreWrittenInParts) {
    constexpr int32_t columns = 20000, rows = 512, part = 2000;
    const TemporaryFolder folder;
    auto dataset = makeCompressed(folder / "a.tif", columns, rows, 2, rstPixelF64);
    const auto edit = query<IRasterEdit>(fullRaster(dataset.get()));
    std::vector<double> values(size_t(part) * rows * 2);
    // The values repeat with every row of a window, so strips that are packed once with all their
    // pixels become small. Without compression the file would have 163,840,000 bytes.
    for (size_t i = 0; i < values.size(); ++i) values[i] = double(i % part);
    const auto block = makeBlock(2, part, rows, rstPixelF64, values);
    for (int32_t column = 0; column < columns; column += part) check(edit->Write(makePnt(column, 0).get(), block.get()));
    check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    // The size of the file serves as evidence here: a strip that is packed again and has grown no
    // longer fits in its old place, and the space it leaves is not returned.
    EXPECT_LT(std::filesystem::file_size(folder / "a.tif"), 6 << 20);
}

// Pixels that were not written get the NoData value. A row of tiles is more than the cache holds, and each line crosses all of them.
TEST(FilePixels, OfWideFilesAreFilledOnce) {
    constexpr int32_t columns = 20000, rows = 200, bands = 3;
    const TemporaryFolder folder;
    GDALAllRegister();
    const GIntBig usual = GDALGetCacheMax64();
    GDALSetCacheMax64(2 << 20);
    const int64_t before = bytesMoved("wchar");
    // Just the first column has a value. The rest of each line counts as not written and must be
    // filled with the NoData value 7.
    const auto value = [](int32_t column, int32_t, int32_t) { return column == 0 ? 1 : NAN; };
    auto dataset = makeFile(folder / "a.tif", {.columns = columns, .rows = rows, .bands = bands, .noData = 7, .value = value});
    // The dataset is closed first, since the last tiles may be written only then, and they should
    // be written with the small cache and be counted.
    dataset.reset();
    GDALSetCacheMax64(usual);
    // The pixels take 12,000,000 bytes, so the bound is 60,000,000. Filling the tiles anew for
    // each line would exceed it by far, as the file has 200 lines.
    EXPECT_LT(bytesMoved("wchar") - before, 5 * columns * rows * bands);  // three times by the bands, which came one after the other
}

// They are longer after each compression, and would not fit in their old position.
TEST(FilePixels, AreNotPackedWithEachEdit) {
    const TemporaryFolder folder;
    auto dataset = makeCompressed(folder / "a.tif", 256, 256, 1, rstPixelU8);
    std::minstd_rand random;
    // Eight edits with ever more distinct values: 1 bit per pixel at first, then 2, and finally 8.
    // If each were stored at a new position, they would add up to about 4.5 times 65,536 bytes,
    // more than the bound of 2 times.
    for (int32_t most = 2; most <= 256; most *= 2)
        writePixels(dataset.get(), {.columns = 256, .rows = 256, .value = [&](int32_t, int32_t, int32_t) { return random() % most; }});
    dataset.reset();
    EXPECT_LT(std::filesystem::file_size(folder / "a.tif"), 2 * 256 * 256);
}

TEST(FilePixels, OfLargeFilesWaitForFurtherEdits) {
    constexpr int32_t size = 6000, part = 500;  // 36 MB
    const TemporaryFolder folder;
    const auto dataset = makeCompressed(folder / "a.tif", size, size, 1, rstPixelU8);
    // Twelve windows of full width replace the whole file, so no line is left waiting for missing
    // parts.
    const auto writeAll = [&](double value) {
        for (int32_t row = 0; row < size; row += part) EXPECT_EQ(writeValue(dataset.get(), 0, row, size, part, 1, value), S_OK);
    };
    writeAll(1);
    const int64_t before = bytesMoved("wchar");
    writeAll(2);
    // Fewer than 6,000 bytes may be written for 36,000,000 changed ones: the second round has to
    // remain in the cache, where a further edit could still replace it.
    EXPECT_LT(bytesMoved("wchar") - before, size);
}

TEST(FilePixels, AreNotStoredForANoDataValueThatComesFirst) {
    const TemporaryFolder folder;
    auto dataset = makeCompressed(folder / "a.tif", 2000, 2000, 1, rstPixelU8);
    const auto before = std::filesystem::file_size(folder / "a.tif");
    EXPECT_EQ(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(7)), S_OK);
    // The file has 4,000,000 pixels, none written so far. An unchanged size shows that setting the
    // value did not fill and store them.
    EXPECT_EQ(std::filesystem::file_size(folder / "a.tif"), before);
    check(query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(1, 0).get(), makeBlock(1, 2, 1, rstPixelU8, {7, 8}).get()));
    dataset.reset();
    // Column 0 was never written, and column 1 got a 7, which is the NoData value by now. Both are
    // missing, and only the 8 is a real pixel.
    EXPECT_EQ(pixels(fullRaster(openDataset(folder / "a.tif").get()).get(), 0, 0, 3, 1), ". . 8");
}

// A TIFF has one mask for all bands: a pixel that only some of them have needs a value that indicates this. If all bands are written, it is
// a dark one of a photograph whose NoData value is 0.
TEST(FilePixels, GoMissingInTheEditedBandAlone) {
    // A missing pixel can still have a byte beneath its flag. A `hidden` other than 0 puts such a
    // byte there, to show that it does not reach the file as if it were valid.
    struct Edit { int32_t band, column; double value; uint8_t hidden = 0; };
    const struct { const char* name; double noData; std::vector<Edit> edits; HRESULT result; const char* stored;
    } cases[] = {{"erased", NAN, {{0, 0, NAN}}, E_NOTIMPL, "1 2 . | 4 5 ."},
                 {"filled", NAN, {{0, 2, 9}}, E_NOTIMPL, "1 2 . | 4 5 ."},
                 {"band after band", NAN, {{0, 0, NAN}, {0, 2, 9}, {1, 0, NAN}, {1, 2, 8}}, S_OK, ". 2 9 | . 5 8"},
                 {"a dark pixel", NAN, {{0, 0, NAN}, {1, 0, 6}, {0, 2, 8}, {1, 2, NAN}}, S_OK, "0 2 8 | 6 5 0"},
                 {"erased after it", NAN, {{0, 0, 7}, {1, 0, 6}, {0, 0, NAN}}, E_NOTIMPL, "7 2 . | 6 5 ."},
                 {"a dark pixel at last", NAN, {{0, 0, 7}, {0, 0, NAN}, {1, 0, 6}}, S_OK, "0 2 . | 6 5 ."},
                 {"erased, with its value", NAN, {{0, 0, NAN, 7}, {1, 0, 6}, {0, 2, NAN, 8}, {1, 2, 9}}, E_NOTIMPL, "1 2 . | 6 5 ."},
                 {"erased in all, after one was written", NAN, {{1, 0, 6}, {0, 0, NAN}, {1, 0, NAN}}, S_OK, ". 2 . | . 5 ."},
                 {"with a value", 250, {{0, 0, NAN}, {1, 2, 9}}, S_OK, ". 2 . | 4 5 9"},
                 {"and back", 250, {{0, 0, NAN}, {1, 2, 9}, {0, 0, 7}, {1, 2, NAN}}, S_OK, "7 2 . | 4 5 ."}};
    for (const auto& [name, noData, edits, result, stored] : cases) {
        const TemporaryFolder folder;
        auto dataset = makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .bands = 2, .values = {1, 2, NAN, 4, 5, NAN}});
        if (!std::isnan(noData)) check(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(noData)));
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        // Opened before the edits, so that it and the editing dataset both have the file open
        // while the changes are still waiting.
        auto other = openDataset(folder / "a.tif");
        for (const auto& [band, column, value, hidden] : edits) {
            const auto edited = bandOf(dataset, band);
            const auto block = makeBlock(1, 1, 1, rstPixelU8, {value});
            if (hidden) *planeOf(block.get(), 0).as<uint8_t>() = hidden;
            check(query<IRawPixels>(edited)->Write(makePnt(column, 0).get(), block.get()));
        }
        EXPECT_EQ(query<IRasterDataset3>(other)->RefreshRasterBlocks(), result) << name;  // lets the editor store its changes first
        dataset.reset(), other.reset();
        std::filesystem::remove(folder / "a.tif.aux.xml");  // the file may be passed on alone
        EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), stored) << name;
    }
}

// The file may have to be closed before the other bands follow.
TEST(FilePixels, GoMissingBandAfterBandWhileOthersLook) {
    const TemporaryFolder folder;
    auto dataset = makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .bands = 2, .values = {1, 2, NAN, 4, 5, NAN}});
    // Each step writes the row `first`, 8, 9 to one band. After the first, column 0 is missing in
    // one band and column 2 in the other; after the second, the bands agree. The third makes
    // column 0 valid in the first band alone.
    const struct { int32_t band; double first; const char* seen; HRESULT result; } steps[] = {
        {0, NAN, ". 8 9 | 4 5 .", E_NOTIMPL}, {1, NAN, ". 8 9 | . 8 9", S_OK}, {0, 7, "7 8 9 | . 8 9", E_NOTIMPL}};
    for (const auto& [band, first, seen, result] : steps) {
        const auto edited = bandOf(dataset, band);
        check(query<IRawPixels>(edited)->Write(makePnt(0, 0).get(), makeBlock(1, 3, 1, rstPixelU8, {first, 8, 9}).get()));
        openDataset(folder / "a.tif");
        // The editing dataset still shows its own changes, even those that the refresh below
        // refuses. A refusal does not silently bring back the old pixels.
        EXPECT_EQ(pixels(dataset.get()), seen);
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), result) << seen;
    }
    // The third step is still refused, and closing must report this too, as the edit is lost then.
    // The file keeps the row of the second step, the last that it could store.
    EXPECT_EQ(query<IRasterDatasetPrivate>(dataset)->Close(), E_NOTIMPL);
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), ". 8 9 | . 8 9");
}

// Compression changes the NoData value as well.
TEST(FilePixels, StayInAJpegThatCannotTellWhichBandLacksThem) {
    GDALAllRegister();
    const TemporaryFolder folder;
    {
        const char* const options[] = {"COMPRESS=JPEG", nullptr};
        const GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            (folder / "a.tif").c_str(), 16, 16, 3, GDT_Byte, const_cast<char**>(options)));
        for (GDALRasterBand* band : file->GetBands()) ASSERT_EQ(band->Fill(128), CE_None);
        ASSERT_EQ(file->CreateMaskBand(GMF_PER_DATASET), CE_None);
        // All pixels are valid at first. The one mask is shared by the three bands, so reaching it
        // through the first is enough.
        ASSERT_EQ(file->GetRasterBand(1)->GetMaskBand()->Fill(255), CE_None);
    }
    auto dataset = openDataset(folder / "a.tif");
    check(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(250)));
    auto first = bandOf(dataset);
    check(query<IRawPixels>(first)->Write(makePnt(3, 3).get(), makeBlock(1, 1, 1, rstPixelU8, {NAN}).get()));
    // The NoData value 250 was set, but cannot be used here, and the mask would hide the pixel in
    // all bands. Refusing the edit keeps the 128 in each of them.
    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), E_NOTIMPL);
    dataset.reset(), first.reset();
    EXPECT_EQ(pixels(fullRaster(openDataset(folder / "a.tif").get()).get(), 2, 3, 2, 1), "128 128 | 128 128 | 128 128");
}

TEST(FilePixels, ComeBackWhenARefusedEditIsDiscarded) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 2, .values = {1, NAN, 4, NAN}});
    const auto raster = fullRaster(dataset.get());
    const auto edit = query<ITransactionalRasterEdit>(raster);
    const auto first = bandOf(dataset);
    check(edit->Enable(1));
    check(edit->Begin());
    check(query<IRawPixels>(first)->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {NAN}).get()));
    check(edit->End());
    EXPECT_EQ(edit->Commit(), E_NOTIMPL);
    // After the refused commit, the raster still shows the edit, so the caller can decide what to
    // do with it. The other band keeps its 4.
    EXPECT_EQ(pixels(raster.get()), ". . | 4 .");
    check(edit->Discard());
    EXPECT_EQ(pixels(raster.get()), "1 . | 4 .");
    // Succeeds only if discarding also removed the refused change from what waits to be stored,
    // and not just from what is shown.
    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
}

// The first row as GDAL alone reads it
static std::string pixelsForOthers(const std::filesystem::path& path) {
    const ScopedPlainLocale plain;
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str()));
    std::string text;
    for (GDALRasterBand* band : file->GetBands())
        for (int column = 0; column < band->GetXSize(); ++column) {
            double value = 0;
            uint8_t valid = 0;
            EXPECT_EQ(band->RasterIO(GF_Read, column, 0, 1, 1, &value, 1, 1, GDT_Float64, 0, 0, nullptr), CE_None);
            EXPECT_EQ(band->GetMaskBand()->RasterIO(GF_Read, column, 0, 1, 1, &valid, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
            // Puts nothing before the very first pixel, a space between columns and a bar before
            // each further band: two bands of two columns give "1 2 | 3 4", with a dot for each
            // pixel that the mask hides.
            text += (text.empty() ? "" : column ? " " : " | ") + (valid ? std::string(CPLSPrintf("%g", value)) : ".");
        }
    return text;
}

constexpr std::pair<const wchar_t*, const char*> editedFormats[] = {{L"TIFF", "a.tif"}, {L"IMAGINE Image", "a.img"}, {L"ENVI", "a.dat"},
                                                                   {L"BIL", "a.bil"}};

// No value is reserved for that: somebody may write it later, or choose it as the NoData value.
TEST(FilePixels, GoMissingInSingleBandsAndLeaveAllValuesFree) {
    for (const auto& [format, name] : editedFormats) {
        const TemporaryFolder folder;
        auto dataset = makeFile(folder / name, {.columns = 4, .rows = 4, .bands = 2}, format);
        const auto write = [&](int32_t band, int32_t column, double value) {
            const auto edited = bandOf(dataset, band);
            check(query<IRawPixels>(edited)->Write(makePnt(column, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {value}).get()));
        };
        write(0, 0, NAN);
        // Levels are built between the two edits, so the second pixel goes missing in a file that
        // already has them.
        EXPECT_EQ(query<IRasterPyramid3>(dataset)->BuildPyramid(1, rstResampleNearest), S_OK);
        write(1, 1, NAN);
        EXPECT_EQ(pixels(fullRaster(dataset.get()).get(), 0, 0, 4, 1), ". 1 2 3 | 100 . 102 103") << name;
        dataset.reset();
        dataset = openDataset(folder / name);
        // The greatest value of a byte would be an obvious choice for marking missing pixels. Both
        // bands write it as a real value, and it must be read back as such, by GDAL alone, too.
        for (const int32_t band : {0, 1}) write(band, 2, 255);
        dataset.reset();
        EXPECT_EQ(pixels(fullRaster(openDataset(folder / name).get()).get(), 0, 0, 4, 1), ". 1 255 3 | 100 . 255 103") << name;
        EXPECT_EQ(pixelsForOthers(folder / name), ". 1 255 3 | 100 . 255 103") << name;
        dataset = openDataset(folder / name);
        // From now on 255 means missing, so column 2 disappears in both bands. The pixels erased
        // earlier stay missing, and the 254 written next is an ordinary value again.
        check(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(255)));
        for (const int32_t band : {0, 1}) write(band, 3, 254);
        dataset.reset();
        EXPECT_EQ(pixels(fullRaster(openDataset(folder / name).get()).get(), 0, 0, 4, 1), ". 1 . 254 | 100 . . 254") << name;
    }
}

// Copies without masks for single bands use a value for it, also for datasets that still have the new file open.
TEST(FilePixels, GoMissingInSingleBandsOfPictures) {
    for (const auto& [format, name] : {std::pair(L"PNG", "a.png"), {L"COG", "a.tif"}, {L"JP2", "a.jp2"}}) {
        const TemporaryFolder folder;
        auto dataset = makeCompressed(folder / name, 4, 1, 3, rstPixelU8, format);
        // The first pixel is missing in one band of three, so hiding it in the whole picture would
        // lose the 4 and the 8.
        writePixels(dataset.get(), {.columns = 4, .rows = 1, .bands = 3, .values = {NAN, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}});
        ComPtr<IStringArray> files;  // listing them completes the file
        check(query<IRasterDatasetFiles>(dataset)->get_Files(&files));
        EXPECT_EQ(pixels(dataset.get()), ". 1 2 3 | 4 5 6 7 | 8 9 10 11") << name;
        dataset.reset();
        EXPECT_EQ(pixels(openDataset(folder / name).get()), ". 1 2 3 | 4 5 6 7 | 8 9 10 11") << name;
    }
}

// Their value must be read back exactly, whatever quality was requested.
TEST(FilePixels, GoMissingInSingleBandsOfPicturesWithLowQuality) {
    const TemporaryFolder folder;
    const auto heightAt = [](int32_t column, int32_t row, int32_t band) {
        // Missing pixels are scattered over the first band only, between heights from 0 to 39 * 39
        // = 1521. The low quality thus meets sharp edges beside real values.
        return band == 0 && column % 9 == row % 7 ? NAN : double(column * row);
    };
    const RasterSpec heights{.columns = 40, .rows = 40, .bands = 2, .type = rstPixelS16, .value = heightAt};
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(definition->put_CompressionQuality(50));
    ComPtr<IRasterDataset> saved;
    check(query<ISaveAs2>(makeRaster(heights))
              ->SaveAsRasterDataset(L"a.jp2"_bstr, openFolder(folder.path()).get(), L"JP2"_bstr, definition.get(), &saved));
    saved.reset();
    // Compares the whole text with a dataset of the same values that never passed through the
    // format: the heights must be exact as well, not just the positions of missing pixels.
    EXPECT_EQ(pixels(openDataset(folder / "a.jp2").get()), pixels(makeDataset(heights).get()));
}

// A JPEG can only indicate pixels that all bands lack.
TEST(FilePixels, AreDarkInBandsOfAPhotoThatWereNotWritten) {
    const TemporaryFolder folder;
    auto dataset = makeCompressed(folder / "a.jpg", 4, 1, 3, rstPixelU8, L"JPEG");
    auto first = bandOf(dataset);
    check(query<IRawPixels>(first)->Write(makePnt(0, 0).get(), makeBlock(1, 4, 1, rstPixelU8, {100, 100, 100, 100}).get()));
    // Unlike erasing a band of a finished pixel, this succeeds: the other two bands were never
    // written, and 0 takes their place.
    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    dataset.reset(), first.reset();
    EXPECT_EQ(pixels(openDataset(folder / "a.jpg").get()), "100 100 100 100 | 0 0 0 0 | 0 0 0 0");
}

TEST(FilePixels, OfStacksAreToldByTheNoDataValueOfOneBand) {
    const RasterSpec lower{.columns = 4, .rows = 1, .values = {4, 5, 6, 7}};
    for (const auto& [format, name] : {std::pair(L"TIFF", "a.tif"), {L"BIL", "a.bil"}, {L"IMAGINE Image", "a.img"}, {L"COG", "a.tif"},
                                       {L"PNG", "a.png"}, {L"JP2", "a.jp2"}, {L"BMP", "a.bmp"}}) {
        const TemporaryFolder folder;
        // Only this band has a NoData value and a missing pixel. The two bands appended below have
        // neither, so the copy must not hide their first pixel, the 4.
        const auto stack = makeRaster({.columns = 4, .rows = 1, .values = {NAN, 1, 2, 3}, .noData = 9});
        for (int i = 0; i < 2; ++i)
            check(query<IRasterBandCollection>(stack)->AppendBands(query<IRasterBandCollection>(makeDataset(lower)).get()));
        ComPtr<IDataset> saved;
        EXPECT_EQ(query<ISaveAs>(stack)->SaveAs(BString(String(name)), openFolder(folder.path()).get(), BString(format), &saved), S_OK);
        saved.reset();
        EXPECT_EQ(pixels(openDataset(folder / name).get()), ". 1 2 3 | 4 5 6 7 | 4 5 6 7") << String(format).ToUtf8();
        // GDAL can keep a mask in such a file beside the raster. It would be lost if the picture
        // were copied alone, so the missing pixel has to be told by the file itself.
        EXPECT_FALSE(std::filesystem::exists(folder / (name + std::string(".msk")))) << String(format).ToUtf8();
    }
}

// Most formats keep one NoData value for all bands.
TEST(FilePixels, AreMissingForOthersByTheValueOfEachBand) {
    for (const auto& [format, name] : editedFormats) {
        const TemporaryFolder folder;
        // Each row is -2, -1, 0, 1 in both bands, so the two NoData values set below hide
        // different columns.
        const RasterSpec heights{.columns = 4, .rows = 4, .bands = 2, .type = rstPixelS16, .value = [](int32_t column, int32_t, int32_t) {
            return double(column - 2);
        }};
        auto dataset = makeFile(folder / name, heights, format);
        const auto putNoData = [&](double first, double second) {
            for (const int32_t band : {0, 1}) {
                const auto own = bandOf(dataset, band);
                check(query<IRasterProps>(own)->put_NoDataValue(Variant(band ? second : first)));
            }
            EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << name;
        };
        putNoData(-1, -2);
        EXPECT_EQ(pixelsForOthers(folder / name), "-2 . 0 1 | . -1 0 1") << name;
        EXPECT_EQ(query<IRasterPyramid3>(dataset)->BuildPyramid(1, rstResampleNearest), S_OK) << name;
        // The second band changes from -2 to -1 once levels exist: its -2 has to appear again, and
        // its -1 has to vanish.
        putNoData(-1, -1);
        dataset.reset();
        EXPECT_EQ(pixelsForOthers(folder / name), "-2 . 0 1 | -2 . 0 1") << name;
    }
}

// A raster has a NoData value for each band: the placeholder for a band without one must not hide a real height.
TEST(FilePixels, AreMissingForOthersInABandWithoutAValueOfItsOwn) {
    const TemporaryFolder folder;
    const auto heights = makeFile(folder / "a.tif", {.columns = 4, .rows = 1, .bands = 2, .type = rstPixelS16,
                                                     .values = {-1, 1, 2, 3, -1, 5, NAN, 7}});
    const auto first = bandOf(heights);
    check(query<IRasterProps>(first)->put_NoDataValue(Variant(-1)));
    check(query<IRasterDataset3>(heights)->RefreshRasterBlocks());
    ComPtr<IDataset> saved;
    check(query<ISaveAs>(fullRaster(openDataset(folder / "a.tif").get()))
              ->SaveAs(L"b.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, &saved));
    saved.reset();
    // The -1 is missing in the first band and a real height in the second. The missing pixel of
    // the second band needs another value, one that does not occur among its heights.
    EXPECT_EQ(pixelsForOthers(folder / "b.tif"), ". 1 2 3 | -1 5 . 7");
}

TEST(FilePixels, OfSignedBytesKeepTheirSignInLevels) {
    // The four rows of a raster are alike, so a level of half the size has two equal rows of two
    // pixels. -128 is the NoData value: the average of -128 and -6 is -6, and it has no vote in
    // the majority unless both pixels are missing.
    const struct { rstResamplingTypes method; std::array<double, 4> row; const char* expected; } cases[] = {
        {rstResampleNearest, {-5, -5, 0, 0}, "-5 0 / -5 0"},
        {rstResampleAverage, {-10, 10, -128, -6}, "0 -6 / 0 -6"},
        {rstResampleMajority, {-128, -128, -128, -6}, ". -6 / . -6"}};
    for (const auto& [method, row, expected] : cases)
        for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}, {"a.bil", L"BIL"}}) {
            const TemporaryFolder folder;
            const auto value = [&values = row](int32_t column, int32_t, int32_t) { return values[size_t(column)]; };
            const RasterSpec spec{.columns = 4, .rows = 4, .type = rstPixelS8, .noData = -128, .value = value};
            const auto dataset = makeFile(folder / name, spec, format);
            check(query<IRasterPyramid3>(dataset)->BuildPyramid(1, method));
            const auto half = query<IRasterProps>(fullRaster(dataset.get()));
            // Half the width and height match the level just built, so the read can be answered
            // from it instead of from the full raster.
            check(half->put_Width(2));
            check(half->put_Height(2));
            EXPECT_EQ(pixels(query<IRaster>(half).get()), expected) << name << method;
        }

    const TemporaryFolder folder;  // levels in a file that does not specify the sign
    makeFile(folder / "a.tif", {.type = rstPixelS8, .value = [](int32_t, int32_t, int32_t) { return -10; }}).reset();
    makeFile(folder / "b.tif", {.columns = 2, .rows = 2, .value = [](int32_t, int32_t, int32_t) { return 251; }}).reset();
    // GDAL looks for levels in a file of this name beside the raster. Both files were closed
    // before, so nothing is written to either after the change.
    std::filesystem::rename(folder / "b.tif", folder / "a.tif.ovr");
    const auto half = fullRaster(openDataset(folder / "a.tif").get());
    check(query<IRasterProps>(half)->put_Width(2));
    check(query<IRasterProps>(half)->put_Height(2));
    // The byte 251 is 251 - 256 = -5 when read with the sign of the raster. A result of -10 would
    // come from the full pixels, and 251 or a clamped value from a level read without sign.
    EXPECT_EQ(pixels(half.get()), "-5 -5 / -5 -5");
}

}
