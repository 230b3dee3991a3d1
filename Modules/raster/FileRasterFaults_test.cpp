// Faults around raster files: other processes, full disks, many threads, odd names.
#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "pixelops/statistics.h"

// Puts a raster dataset under outside trouble and checks both the HRESULT and the error text it
// gives. Pixels go in through write(), which may succeed before they are on disk; refresh() pushes
// them out, and that is where a loss shows up at the latest. The trouble is made with plain system
// calls: flock() for a competing user, a file size limit for a full disk, permissions, and
// hand-written damaged files. The size limit and the SIGXFSZ handler belong to the whole process,
// so tests that change them must put them back before they end.
inline namespace tessarin {

using namespace testing_support;
using testing::HasSubstr;

namespace {

// The point is the upper left pixel of the block, counted in columns and rows of the full raster.
HRESULT write(IRasterDataset* dataset, int32_t column, int32_t row, IPixelBlock* block) {
    return query<IRasterEdit>(fullRaster(dataset))->Write(makePnt(column, row).get(), block);
}
// Besides writing out pending pixels, this ends the hold on the file: the lock that write() takes
// lasts until here.
HRESULT refresh(IRasterDataset* dataset) { return query<IRasterDataset3>(dataset)->RefreshRasterBlocks(); }

// Makes a TIFF with one band of bytes and cells of size 1. The out parameter is assigned only
// after Create has succeeded, so on failure the caller's pointer stays as it was.
HRESULT create(const std::filesystem::path& path, int32_t columns, int32_t rows, ComPtr<IRasterDataset>& dataset) {
    ComPtr<IRasterDatasetInit> fresh;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, fresh));
    RETURN_IF_FAILED(fresh->Create(nullptr, BString(String(path.c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), columns, rows, 1, 1, 1,
                                   rstPixelU8, nullptr, VARIANT_TRUE, nullptr));
    dataset = query<IRasterDataset>(fresh);
    return S_OK;
}

// The description of the last error: what failed, and where.
std::string message() {
    ComPtr<IErrorInfo> error;
    BString text;
    // Without an error object the text stays empty, so a HasSubstr check on it fails instead of
    // passing by chance.
    if (GetErrorInfo(0, &error) == S_OK) error->GetDescription(&text);
    return String(text).ToUtf8();
}

}

// Locks belong to an open file, so a second one in this process is as good as another process.
TEST(FileRasterFaults, WhatAnotherProcessWritesIsLeftAlone) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 3, .rows = 1});
    const auto dataset = openDataset(folder / "a.tif");
    const auto pixel = makeBlock(1, 1, 1, rstPixelU8, {9});
    // Reading rights are enough, as flock() does not care how the file was opened.
    const int other = open((folder / "a.tif").c_str(), O_RDONLY);
    // LOCK_NB makes a conflict fail at once instead of hanging the test. It is an ASSERT because
    // the E_PENDING checks mean nothing without this lock.
    ASSERT_EQ(flock(other, LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(write(dataset.get(), 0, 0, pixel.get()), E_PENDING);
    EXPECT_THAT(message(), HasSubstr("a.tif"));
    // Clears the old error, so that the next text can only come from Delete.
    SetErrorInfo(0, nullptr);
    EXPECT_EQ(query<IDataset>(dataset)->Delete(), E_PENDING);
    EXPECT_THAT(message(), HasSubstr("in use"));
    EXPECT_EQ(query<IDataset>(dataset)->Rename(L"b.tif"_bstr), E_PENDING);
    // Reading goes on under the foreign lock, and the first pixel is still 0, not 9: the refused
    // write has left nothing behind.
    EXPECT_EQ(pixels(dataset.get()), "0 1 2");
    // Closing the only descriptor of this open file drops its lock, so the same write now
    // succeeds.
    close(other);
    EXPECT_EQ(write(dataset.get(), 0, 0, pixel.get()), S_OK);
    const int late = open((folder / "a.tif").c_str(), O_RDONLY);
    // The dataset now holds a lock of its own, although write() has returned. Only the refresh
    // that follows lets the second descriptor have it.
    EXPECT_NE(flock(late, LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(refresh(dataset.get()), S_OK);
    EXPECT_EQ(flock(late, LOCK_EX | LOCK_NB), 0);
    close(late);
    EXPECT_EQ(pixels(dataset.get()), "9 1 2");
}

// A child inherits the descriptors, and a flock() lock lives as long as any copy of its descriptor
// is open. If refresh merely closed the file, the child would keep the lock alive, and the second
// write would meet it as if it were a stranger's.
TEST(FileRasterFaults, ProgramsThatAreStartedMeanwhileKeepNoLock) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif");
    const auto pixel = makeBlock(1, 1, 1, rstPixelU8, {9});
    EXPECT_EQ(write(dataset.get(), 0, 0, pixel.get()), S_OK);
    // The child does nothing but sleep in pause(), so it never runs the rest of the test and holds
    // its inherited descriptors until it is killed.
    const pid_t program = _Fork();  // like system(), without the handlers of fork()
    while (program == 0) pause();
    EXPECT_EQ(refresh(dataset.get()), S_OK);
    EXPECT_EQ(write(dataset.get(), 1, 0, pixel.get()), S_OK);
    kill(program, SIGKILL);
    // Collects the killed child, which would otherwise remain as a zombie.
    waitpid(program, nullptr, 0);
}

TEST(FileRasterFaults, AFullDiskIsReported) {
    const TemporaryFolder folder;
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // Exceeding the size limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write call fails with an error instead, which is what the dataset has to
    // report.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard limit stays, since an ordinary process could not
    // raise it again.
    const rlimit small{100000, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    ComPtr<IRasterDataset> dataset;
    const rlimit none{0, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_EQ(create(folder / "b.tif", 10, 10, dataset), STG_E_MEDIUMFULL);  // not even the header fits
    dataset.reset();
    setrlimit(RLIMIT_FSIZE, &small);
    // A million pixels of one byte are ten times the limit. The error may come from creating,
    // writing or refreshing, so the first failure is kept and the later steps are skipped.
    HRESULT result = create(folder / "a.tif", 1000, 1000, dataset);
    if (SUCCEEDED(result)) result = write(dataset.get(), 0, 0, makeBlock(1, 1000, 1000, rstPixelU8).get());
    if (SUCCEEDED(result)) result = refresh(dataset.get());
    EXPECT_EQ(result, STG_E_MEDIUMFULL);
    EXPECT_THAT(message(), HasSubstr("a.tif"));
    dataset.reset();
    setrlimit(RLIMIT_FSIZE, &old);
    // The picture is made with the old limit in force, so only the pyramid has to do without room.
    dataset = makeFile(folder / "c.png", {.columns = 300, .rows = 300}, L"PNG");
    setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_EQ(query<IRasterPyramid3>(dataset)->BuildPyramid(1, rstResampleNearest), STG_E_MEDIUMFULL);
    EXPECT_THAT(message(), HasSubstr("c.png"));
    // The limit goes back before the signal handler; the other way round, a write in between could
    // end the process.
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, previous);
}

// GDAL drops cached blocks of earlier pixels if the disk refuses them.
TEST(FileRasterFaults, PixelsThatAFullDiskTookAreMissedAlthoughThereIsRoomAgain) {
    // 1200 / 300 gives 4 by 4 parts of 90,000 bytes each, 1,440,000 bytes in all.
    constexpr int32_t size = 1200, part = 300;
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    const auto definition = tessarin::create<IRasterStorageDef>(CLSID_RasterStorageDef);
    // Without compression the file grows with its pixels; equal pixels would otherwise shrink to
    // almost nothing and fit below the limit.
    check(definition->put_CompressionType(norvCompressionNone));
    check(definition->put_Tiled(VARIANT_TRUE));
    const auto tile = makeBlock(1, part, part, rstPixelU8);
    // Every limit is far below the size of all pixels, so the disk fills up in each round, but
    // after a different number of blocks.
    for (const rlim_t room : {100000, 170000, 310000, 380000, 450000}) {
        const TemporaryFolder folder;
        const auto file = tessarin::create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
        check(file->Create(nullptr, BString(String((folder / "a.tif").c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), size, size, 1, 1, 1,
                           rstPixelU8, nullptr, VARIANT_TRUE, definition.get()));
        const auto dataset = query<IRasterDataset>(file);
        const rlimit small{room, old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        for (int32_t row = 0; row < size; row += part)
            for (int32_t column = 0; column < size; column += part) {
                // At the first refusal the limit is lifted for the rest of the round and the same
                // part is written again. What can be missing afterwards are parts whose write had
                // already returned S_OK.
                if (write(dataset.get(), column, row, tile.get()) == S_OK) continue;
                setrlimit(RLIMIT_FSIZE, &old);
                write(dataset.get(), column, row, tile.get());
            }
        setrlimit(RLIMIT_FSIZE, &old);
        // Any failing code will do here. The limit is printed to tell the rounds apart.
        EXPECT_LT(refresh(dataset.get()), 0) << room;
        EXPECT_LT(refresh(dataset.get()), 0) << room;  // trying again does not bring them back
        // Writing must still be possible after a loss. Once all 16 parts have been written again
        // nothing is missing, and refresh succeeds.
        for (int32_t row = 0; row < size; row += part)
            for (int32_t column = 0; column < size; column += part) EXPECT_EQ(write(dataset.get(), column, row, tile.get()), S_OK) << room;
        EXPECT_EQ(refresh(dataset.get()), S_OK) << room;
    }
    std::signal(SIGXFSZ, previous);
}

// After closing the file, GDAL would flush the refused blocks once more.
TEST(FileRasterFaults, RawFilesLiveThroughAFullDisk) {
    constexpr int32_t size = 300, bands = 3;
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    // The limit is 90,000 bytes while three bands need 270,000. With the bands interleaved by
    // pixel a row takes 900 bytes, so only the first 100 of 300 rows fit.
    const rlimit small{size * size, old.rlim_max};
    const auto definition = tessarin::create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(definition->put_CreationOptions(L"INTERLEAVE=BIP"_bstr));
    const TemporaryFolder folder;
    const auto file = tessarin::create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
    check(file->Create(nullptr, BString(String((folder / "a.dat").c_str())), L"ENVI"_bstr, makePoint(0, 0).get(), size, size, 1, 1, bands,
                       rstPixelU8, nullptr, VARIANT_TRUE, definition.get()));
    const auto dataset = query<IRasterDataset>(file);
    setrlimit(RLIMIT_FSIZE, &small);
    // The write still succeeds because the pixels need not have reached the disk; the refresh
    // after it has to tell.
    EXPECT_EQ(write(dataset.get(), 0, 0, makeBlock(bands, size, size, rstPixelU8).get()), S_OK);
    EXPECT_EQ(refresh(dataset.get()), STG_E_MEDIUMFULL);
    setrlimit(RLIMIT_FSIZE, &old);
    std::ofstream(folder / "a.dat") << std::string(size * size * bands, 'a');  // another program has made it whole
    openDataset(folder / "a.dat");
    // Unlike the TIFF above, whose second refresh fails again, this file has been replaced from
    // outside since the loss was told, so there is nothing left to report.
    EXPECT_EQ(refresh(dataset.get()), S_OK);
    std::signal(SIGXFSZ, previous);
}

// When another object opens the file, it is closed first, and the disk may be full.
TEST(FileRasterFaults, LostPixelsAreToldAlthoughAnotherHasOpenedTheFile) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 300, .rows = 300});
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // With ten bytes allowed, even overwriting existing pixels further back in the file fails.
    const rlimit full{10, old.rlim_max};
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    // The loss must be told by whichever call comes next, refresh or Close.
    for (const bool closes : {false, true}) {
        const auto dataset = openDataset(folder / "a.tif");
        EXPECT_EQ(write(dataset.get(), 0, 200, makeBlock(1, 300, 9, rstPixelU8).get()), S_OK);
        setrlimit(RLIMIT_FSIZE, &full);
        // The write succeeded with room to spare; the limit holds only while the second object
        // opens the file. As it is lifted before the next call, the first object must have
        // remembered the failure.
        const auto other = openDataset(folder / "a.tif");
        setrlimit(RLIMIT_FSIZE, &old);
        EXPECT_EQ(closes ? query<IRasterDatasetPrivate>(dataset)->Close() : refresh(dataset.get()), STG_E_MEDIUMFULL);
    }
    const auto dataset = openDataset(folder / "a.tif");  // closing it reports lost metadata, too
    // Set while there is room, so the call itself succeeds and the value is lost only when Close
    // tries to store it.
    check(query<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant(7)));
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_EQ(query<IRasterDatasetPrivate>(dataset)->Close(), STG_E_MEDIUMFULL);
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, previous);
}

TEST(FileRasterFaults, RightsAreHeeded) {
    if (geteuid() == 0) GTEST_SKIP() << "the superuser may do anything";
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    permissions(folder / "a.tif", std::filesystem::perms::owner_read);
    {
        const auto dataset = openDataset(folder / "a.tif");
        // Starts as true, so a call that leaves the variable alone fails the test.
        VARIANT_BOOL editable = VARIANT_TRUE;
        query<IRasterDataset3>(dataset)->get_IsEditable(&editable);
        EXPECT_FALSE(editable);
        EXPECT_EQ(write(dataset.get(), 0, 0, makeBlock(1, 1, 1, rstPixelU8, {9}).get()), STG_E_ACCESSDENIED);
        EXPECT_EQ(pixels(dataset.get()), "0 1");
    }
    permissions(folder / "a.tif", std::filesystem::perms::none);
    ComPtr<IRasterDatasetInit> dataset;
    ASSERT_EQ(HxCreateInstance(CLSID_GdalRasterDataset, dataset), S_OK);
    EXPECT_EQ(dataset->Open(nullptr, BString(String((folder / "a.tif").c_str()))), HRESULT(0x80048018));
    // Without the right to write, the folder can be entered and listed but takes no new file.
    permissions(folder.path(), std::filesystem::perms::owner_read | std::filesystem::perms::owner_exec);
    ComPtr<IRasterDataset> created;
    EXPECT_EQ(create(folder / "b.tif", 2, 1, created), STG_E_ACCESSDENIED);
    // The rights are needed again to remove the files in the folder.
    permissions(folder.path(), std::filesystem::perms::owner_all);
}

TEST(FileRasterFaults, SaysWhichFormatsTakeNoEdits) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {}, L"PNG").reset();
    const auto dataset = openDataset(folder / "a.png");
    const auto pixel = makeBlock(1, 1, 1, rstPixelU8, {9});
    EXPECT_EQ(write(dataset.get(), 0, 0, pixel.get()), STG_E_ACCESSDENIED);
    EXPECT_THAT(message(), HasSubstr("written as a whole"));
    const auto edits = query<IRasterTransaction>(bandOf(dataset));
    ASSERT_EQ(edits->put_UndoLevels(1), S_OK);
    ASSERT_EQ(edits->Start(), S_OK);
    // Within an edit session the pixel is accepted at first; the refusal comes only when Commit
    // has to store it.
    ASSERT_EQ(query<IRawPixels>(edits)->Write(makePnt(0, 0).get(), pixel.get()), S_OK);
    SetErrorInfo(0, nullptr);
    EXPECT_EQ(edits->Commit(), STG_E_ACCESSDENIED);
    EXPECT_THAT(message(), HasSubstr("written as a whole"));
}

// GDAL writes a byte for each pixel and band, the last row first. Where the header says otherwise, it hits other pixels or its own memory.
TEST(FileRasterFaults, BitmapsTakeOnlyEditsThatHitTheirPixel) {
    // All pictures are 4 pixels wide. A negative number of rows means that the first row is stored
    // first, and a packing other than 0 means compressed pixels.
    const struct { uint32_t header, bits; int32_t rows; uint32_t packing; bool isEdited; } cases[] = {
        {40, 8, 2, 0, true},  {40, 24, 2, 0, true},  {12, 8, 2, 0, true},  {40, 8, -2, 0, false},
        {40, 4, 2, 0, false}, {40, 32, 2, 0, false}, {12, 4, 2, 0, false}, {40, 8, 2, 1, false}};
    const TemporaryFolder folder;
    for (const auto& [header, bits, rows, packing, isEdited] : cases) {
        std::string text = "BM";
        // Appends the lowest byte first: 1078 in four bytes becomes 36 04 00 00 in hexadecimal.
        // Negative rows pass through as two's complement.
        const auto add = [&](uint32_t value, int bytes) { for (; bytes; --bytes, value >>= 8) text += char(value); };
        const int side = header == 12 ? 2 : 4;  // of OS/2
        // The pixels start behind the 14 bytes of the file header, the second header and the
        // palette, whose entries take 3 bytes after the short header and 4 otherwise. For {40, 8}
        // that is 14 + 40 + 256 * 4 = 1078, for {12, 8} it is 14 + 12 + 256 * 3 = 794, and for
        // {40, 24}, which has no palette, 54. The 32 bytes of pixels suffice for the largest case,
        // 2 rows of 4 pixels with 4 bytes each.
        const uint32_t start = 14 + header + (bits > 8 ? 0 : 1 << bits) * (header == 12 ? 3 : 4), size = packing ? 18 : 32;
        add(start + size, 4), add(0, 4), add(start, 4);
        add(header, 4), add(4, side), add(uint32_t(rows), side), add(1, 2), add(bits, 2), add(packing, 4), add(size, 4);
        // Fills the rest of the header and the palette with zeros. After the short header, packing
        // and size have already landed in the palette, where they only change colours.
        text.resize(start);
        std::ofstream(folder / "a.bmp") << text << std::string(size, 1);
        // Opens the file anew each time, so it shows what is stored and not what an earlier object
        // remembers.
        const auto look = [&] { return readPixels(fullRaster(openDataset(folder / "a.bmp").get()).get()); };
        std::vector<double> expected = look();
        const int32_t bands = bits > 8 ? 3 : 1;
        // The values come band after band, 4 * 2 = 8 for each, so the first pixel of the bands is
        // at 0, 8 and 16. For refused edits the loop does not run, and the file must read as
        // before.
        for (int32_t band = 0; isEdited && band < bands; ++band) expected[size_t(band) * 8] = 9;
        // The dataset is a temporary that is released at the end of this statement, before look()
        // reads the file again.
        const HRESULT written = write(openDataset(folder / "a.bmp").get(), 0, 0, makeBlock(bands, 1, 1, rstPixelU8, {9, 9, 9}).get());
        EXPECT_EQ(written, isEdited ? S_OK : STG_E_ACCESSDENIED) << header << " " << bits << " " << rows << " " << packing;
        EXPECT_EQ(look(), expected) << header << " " << bits << " " << rows << " " << packing;
    }
}

TEST(FileRasterFaults, SaysWhichFileIsDamaged) {
    const TemporaryFolder folder;
    // Describes a large raster whose only source, a file that does not exist, covers 9 by 9 pixels
    // at 9000, 9000. Reading therefore fails only there.
    const auto describe = [&](const char* name, const char* place) {
        std::ofstream(folder / name) << "<VRTDataset rasterXSize='10000' rasterYSize='10000'><GeoTransform>" << place
                                     << R"(</GeoTransform><VRTRasterBand dataType="Byte" band="1">
            <SimpleSource><SourceFilename relativeToVRT="1">gone.tif</SourceFilename><SourceBand>1</SourceBand><SourceProperties RasterXSize="9" RasterYSize="9" DataType="Byte"/>
            <SrcRect xOff="0" yOff="0" xSize="9" ySize="9"/><DstRect xOff="9000" yOff="9000" xSize="9" ySize="9"/></SimpleSource></VRTRasterBand></VRTDataset>)";
    };
    describe("hole.vrt", "0, 1, 0, 0, 0, -1");  // any of the threads that count may meet the hole
    ComPtr<IRasterStatistics> statistics;
    const auto band = bandOf(openDataset(folder / "hole.vrt"));
    ASSERT_EQ(HxCreateInstance(CLSID_RasterStatistics, statistics), S_OK);
    // Error information belongs to a thread, so the text must be brought from the one that failed
    // to this one for message() to find it.
    EXPECT_LT(ComputeStatistics(band.get(), statistics.get()), 0);
    EXPECT_THAT(message(), HasSubstr("hole.vrt"));

    // These are the origin in x, the steps in x per column and row, then the same for y. They hold
    // an origin that is no number, a step that is no number, an infinite origin, and cells without
    // any size.
    for (const char* place : {"nan, 1, 0, 0, 0, -1", "0, nan, 0, 0, 0, -1", "0, 1, 0, inf, 0, -1", "5, 0, 0, 5, 0, 0"}) {
        describe("nowhere.vrt", place);
        ComPtr<IRasterDatasetInit> dataset;
        ASSERT_EQ(HxCreateInstance(CLSID_GdalRasterDataset, dataset), S_OK);
        EXPECT_EQ(dataset->Open(nullptr, BString(String((folder / "nowhere.vrt").c_str()))), HRESULT(0x80048018)) << place;
        EXPECT_THAT(message(), testing::AllOf(HasSubstr("nowhere.vrt"), HasSubstr("position"))) << place;
    }
}

TEST(FileRasterFaults, TakesAnyName) {
    const TemporaryFolder folder;
    for (const char* name :
         {"two words.tif", "it's \"quoted\".tif", "100%20 %s.tif", "höhe 高度.tif", "no ending", ".hidden.tif", "a,b;c&d<e>.tif"}) {
        makeFile(folder / name, {.columns = 2, .rows = 1});
        const auto dataset = openDataset(folder / name);
        EXPECT_EQ(pixels(dataset.get()), "0 1") << name;
        ComPtr<IName> fullName;
        ComPtr<IUnknown> again;
        ASSERT_EQ(query<IDataset>(dataset)->get_FullName(&fullName), S_OK);
        // The name object has to lead back to the same file, so special characters must survive
        // that way as well.
        ASSERT_EQ(fullName->Open(&again), S_OK) << name;
        EXPECT_EQ(pixels(again.get()), "0 1") << name;
        again.reset();
        EXPECT_EQ(query<IDataset>(dataset)->Rename(BString(L"renamed " + String(name))), S_OK) << name;
        EXPECT_TRUE(exists(folder / ("renamed " + std::string(name)))) << name;
    }
}

TEST(FileRasterFaults, ReadsOnManyThreadsWhileOneWrites) {
    const TemporaryFolder folder;
    const int32_t size = 512;
    makeFile(folder / "a.tif", {.columns = size, .rows = size, .value = [](int32_t, int32_t, int32_t) { return 1; }}).reset();
    const auto dataset = openDataset(folder / "a.tif");
    check(query<IRasterPyramid3>(dataset)->BuildPyramid(3, rstResampleNearest));
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    // Three threads read at full size and one at 512 / 8 = 64 pixels a side, where the pyramid can
    // serve. Nearest neighbour never mixes values, so 1 and 2 are the only right ones there, too.
    for (const int32_t factor : {1, 1, 1, 8})
        threads.emplace_back([&, factor] {
            // Each thread has its own raster because it sets the width and height on it; only the
            // dataset is shared.
            const auto raster = fullRaster(dataset.get());
            query<IRasterProps>(raster)->put_Width(size / factor);
            query<IRasterProps>(raster)->put_Height(size / factor);
            // The windows wander but stay inside: at full size they end at 399 + 100 = 499 of 512
            // at most, and at an eighth at 49 + 12 = 61 of 64.
            for (int i = 0; i < 60; ++i)
                for (const double value : readPixels(raster.get(), i * 7 % 400 / factor, i * 13 % 400 / factor, 100 / factor, 100 / factor))
                    wrong += value != 1 && value != 2;
        });
    const auto two = makeBlock(1, size, 64, rstPixelU8, std::vector<double>(size_t(size) * 64, 2));
    for (int32_t row = 0; row < size; row += 64) {
        // A failed EXPECT goes on, so the threads are still joined. Leaving early with an ASSERT
        // would destroy running threads, which ends the program.
        EXPECT_EQ(write(dataset.get(), 0, row, two.get()), S_OK);
        EXPECT_EQ(refresh(dataset.get()), S_OK);
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
    // The last two pixels of the last row belong to the last of the eight strips, so all the
    // writing has arrived.
    EXPECT_EQ(pixels(fullRaster(dataset.get()).get(), 510, 511), "2 2");
}

}
