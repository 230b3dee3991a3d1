/*
 * Runs stored rasters through writing, extending, merging, copying, measuring and failing, in
 * temporary geodatabases. The fixture's write feeds pixels from a Source into a raster; the tests
 * then compare the keys of the stored tiles and the decoded pixels, which are found by row and
 * column and may have negative positions. Tests of failures take the keys before the write and
 * expect the same ones after it. Two tests fork a second process, since a killed writer and a
 * reader at work during writes need one; no database may be open in the parent at that moment.
 */
#include <atomic>
#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include "storage/geodatabase/StoredRasterFixture.h"

using namespace stored_rasters;
using testing::ElementsAre;

TEST(TileKeys, AreWhatStoredRastersHave) {
    // A key is the band in eight hexadecimal digits, the level in two, then row and column in four
    // each, with a minus sign before negative ones. 255, 12, 300 and -4660 give 000000FF, 0C, 012C
    // and -1234. A level of 0x1FF is cut to FF.
    const struct { int32_t band, level, row, column; const wchar_t* key; } cases[] = {
        {255, 12, 300, -4660, L"000000FF0C012C-1234"}, {-1, 0x1FF, -1, 0, L"FFFFFFFFFF-00010000"}, {1, 0, 0, 0, L"000000010000000000"},
        {0x2A, 3, -1, 17, L"0000002A03-00010011"},
    };
    for (const auto& [band, level, row, at, key] : cases) EXPECT_TRUE(PloxRasterTile::generateKey(band, level, row, at) == key);
    // Four digits hold magnitudes up to 65535, so 65536 has no key.
    EXPECT_FALSE(PloxRasterTile::isStorable(0, 65536, 0));
    EXPECT_TRUE(PloxRasterTile::isStorable(0, -65535, 0));
}

TEST(GeodatabaseRaster, IsWrittenAndReadTileByTile) {
    Store store;
    auto writer = openRaster(store.workspace.get(), 0, true);
    Source source{300, 200, pattern};
    write(*writer, source, 0.5, 199.5, false, {.levels = 1, .compression = QV_COMPRESSION_NONE});
    // 300 x 200 pixels take 3 x 2 tiles of 128, and level 1 with 150 x 100 takes 2 x 1. These keys
    // are without the band's digits.
    EXPECT_THAT(keys(store.workspace.get()), ElementsAre("0000000000", "0000000001", "0000000002", "0000010000", "0000010001", "0000010002",
                                                         "0100000000", "0100000001"));

    auto reader = openRaster(store.workspace.get(), writer->getRasterID());
    PloxRasterConstraint constraint;
    constraint.setEnvelope(0, 0, 2, 1);
    reader->queryRasterTile(&constraint);
    std::vector<int32_t> lengths;
    while (const PloxRasterTile* tile = reader->nextRasterTile()) {
        lengths.push_back(tile->record().length);
        // The sixth tile is column 2 of row 1, so its pixel 5 of row 7 is x = 2 * 128 + 5 = 261, y
        // = 128 + 7 = 135 of the source.
        if (lengths.size() == 6) { EXPECT_EQ(tile->record().data[7 * 128 + 5], 164); }
    }
    // Two tiles are full and hold 128 * 128 bytes. The others reach over the right or lower edge
    // and carry 2048 bytes of mask as well.
    EXPECT_THAT(lengths, ElementsAre(16384, 16384, 18432, 18432, 18432, 18432));
    int32_t width, height, columnOffset, rowOffset, bands;
    reader->getImageSize(width, height, columnOffset, rowOffset, bands, 1);
    EXPECT_THAT((std::vector{width, height, columnOffset, rowOffset, bands}), ElementsAre(150, 100, 0, 0, 1));
    EXPECT_EQ(pixelsOf(*reader, 0).size(), 60000u);
}

TEST(GeodatabaseRaster, GrowsToTheLeftAndKeepsItsTiles) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{256, 256, pattern}, addition{128, 256, [](int32_t, int32_t, int32_t) { return 9; }};
    write(*attribute, source, 0.5, 255.5, false);
    // The 128 new columns end just left of the old first pixel at 0.5, so they fill exactly tile
    // column -1.
    write(*attribute, addition, -127.5, 255.5, true, {.mergeMode = 1});
    EXPECT_THAT(keys(store.workspace.get()), ElementsAre("000000-0001", "0000000000", "0000000001", "000001-0001", "0000010000",
                                                         "0000010001"));
    const QvRasterBand grown = openRaster(store.workspace.get(), attribute->getRasterID())->getRasterBand(0)->record();
    EXPECT_EQ(grown.width, 384);
    EXPECT_EQ(grown.extent.minX, -127.5);
    // The origin of the tiles stays where the first write put it, although the extent now begins
    // at -127.5. If it moved, the keys of the stored tiles would no longer fit their places.
    EXPECT_EQ(grown.blockOriginX, 0.5);
    EXPECT_EQ(grown.blockOriginY, 255.5);
    const auto pixels = pixelsOf(*attribute, 0);
    EXPECT_EQ(pixels.size(), 384u * 256);
    EXPECT_EQ(pixels.at({7, -1}), 9);
    EXPECT_EQ(pixels.at({7, 0}), 21);
}

// After any sequence of additions, the levels are those of the same pixels written at once.
TEST(GeodatabaseRaster, LevelsFollowEveryAddition) {
    uint32_t seed = 11;
    // Repeatable from the fixed seed. After the shift the number has 24 bits, so it is not
    // negative as int32_t and the remainder lies in 0 to below - 1.
    const auto random = [&](int32_t below) { return int32_t((seed = seed * 1664525 + 1013904223) >> 8) % below; };
    for (int round = 0; round < 6; ++round) {
        Store store;
        auto attribute = openRaster(store.workspace.get(), 0, true);
        const Options options{.levels = round % 2 ? -1 : 4, .tile = 16, .interpolation = QV_INTERPOLATION_BILINEAR};
        std::map<std::pair<int32_t, int32_t>, int32_t> expected;
        for (int step = 0; step < 5; ++step) {
            // Later additions start between -120 and 79 in both directions, so they overlap, leave
            // gaps and grow the raster to any side.
            const int32_t x = step ? random(200) - 120 : 0, y = step ? random(200) - 120 : 0;  // y counts down
            Source source{2 + random(90), 2 + random(90), [&](int32_t at, int32_t row, int32_t) {
                // About a fifth or more of the pixels are -1, which means none, so that additions
                // have holes through which older pixels must stay visible.
                return (at * row + step) % 5 ? (at + row + step) % 200 : -1;
            }};
            write(*attribute, source, x, -y, step > 0, options);
            for (int32_t row = 0; row < source.height; ++row) {
                for (int32_t at = 0; at < source.width; ++at) {
                    if (const int32_t value = source.pixels(at, row, 0); value >= 0) expected[{y + row, x + at}] = value;
                }
            }
            ASSERT_EQ(pixelsOf(*attribute, 0), expected) << round << " " << step;
            std::map<int32_t, std::map<std::pair<int32_t, int32_t>, int32_t>> levels;
            int32_t levelCount;
            bool skips;
            QV_INTERPOLATION_TYPE interpolation;
            // The number of levels is asked for, as odd rounds pass -1 instead of a count.
            attribute->getPyramidInfo(levelCount, skips, interpolation);
            for (int32_t level = 1; level <= levelCount; ++level) levels[level] = pixelsOf(*attribute, level);
            int32_t none = 0, all = levelCount;
            // Drops the levels that the additions have kept up to date and builds them again from
            // the full resolution; both must agree pixel by pixel. The next step then extends the
            // rebuilt raster.
            attribute->buildPyramid(none, QV_INTERPOLATION_BILINEAR, 0);
            attribute->buildPyramid(all, QV_INTERPOLATION_BILINEAR, 0);
            for (const auto& [level, pixels] : levels) {
                ASSERT_EQ(pixelsOf(*attribute, level), pixels) << round << " " << step << " " << level;
            }
        }
    }
}

TEST(GeodatabaseRaster, DeletesNegativeColumnsAndNoOthers) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source source{96, 16, pattern};
    write(*attribute, source, 0, 0, false, {.tile = 16});
    Source left{48, 16, pattern};
    write(*attribute, left, -48, 0, true, {.tile = 16});
    ComPtr<ITable> tiles;
    attribute->getBlkTable(&tiles);
    PloxPyramidIO deleter(tiles.get());
    deleter.bandId = attribute->getRasterBand(0)->getBandId();
    // Columns -2 to 1 go; -3 and 2 to 5 stay. In text order -0003 lies between -0002 and 0001, so
    // a single range of keys would delete it too.
    deleter.deleteRegion(0, 0, {-2, 0, 1, 0});
    EXPECT_THAT(keys(store.workspace.get()), ElementsAre("000000-0003", "0000000002", "0000000003", "0000000004", "0000000005"));
}

TEST(GeodatabaseRaster, MergesWithWhatIsStored) {
    const auto half = [](int32_t left, int32_t right) { return [=](int32_t x, int32_t, int32_t) { return x < 64 ? left : right; }; };
    // In modes 0 and 1 new pixels replace stored ones, and where the addition has none the old
    // ones stay. In mode 2 the addition acts as a stencil: stored pixels keep their value 10 where
    // it has pixels and vanish where it has none.
    const struct { int32_t mode; Pixels pixels; int32_t left, right; } cases[] = {
        {1, half(20, -1), 20, 10}, {0, half(20, -1), 20, 10}, {1, half(-1, -1), 10, 10}, {2, half(20, -1), 10, -1},
        {2, half(-1, -1), -1, -1}, {1, half(5, 6), 5, 6},
    };
    for (const auto& [mode, pixels, left, right] : cases) {
        Store store;
        auto attribute = openRaster(store.workspace.get(), 0, true);
        Source first{128, 128, [](int32_t, int32_t, int32_t) { return 10; }}, second{128, 128, pixels};
        write(*attribute, first, 0, 0, false);
        write(*attribute, second, 0, 0, true, {.mergeMode = mode});
        const auto found = pixelsOf(*attribute, 0);
        // Pixels without a value are absent from the map, which this turns into -1 to match the
        // table of cases.
        const auto at = [&](int32_t x) { return found.contains({3, x}) ? found.at({3, x}) : -1; };
        EXPECT_EQ(at(63), left) << mode;
        EXPECT_EQ(at(64), right) << mode;
        // The raster is a single tile. When no pixel is left in it, its row must be gone, not
        // stored empty.
        EXPECT_EQ(keys(store.workspace.get()).size(), left < 0 ? 0u : 1u);
    }
}

TEST(GeodatabaseRaster, CountsItsPixels) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    // Each of the 100 values from 100 to 199 occurs twice in a row of 200 pixels, so 400 times in
    // 200 rows, with a mean of 149.5.
    Source source{200, 200, [](int32_t x, int32_t, int32_t) { return 100 + x % 100; }};
    write(*attribute, source, 0, 0, false, {.type = 128});
    PloxRasterBandIO* band = attribute->getRasterBand(0);
    band->setBinFunction(QV_BIN_AUTO, 0, nullptr);
    // Statistics reach the tables here; the raster opened next has to read them from there.
    attribute->alter(band);

    const auto reopened = openRaster(store.workspace.get(), attribute->getRasterID());
    const QvStatistics* statistics = reopened->getRasterBand(0)->getStatsAndHistogram();
    ASSERT_TRUE(statistics);
    EXPECT_EQ(statistics->pixelCount, 40000);
    EXPECT_EQ(statistics->minimum, 100);
    EXPECT_EQ(statistics->maximum, 199);
    EXPECT_DOUBLE_EQ(statistics->mean, 149.5);
    // The automatic choice is stored as the function that it led to: one bin for each of the 100
    // values.
    EXPECT_EQ(statistics->binFunction, QV_BIN_UNIQUE);
    EXPECT_EQ(statistics->histogram, std::vector<double>(100, 400));
}

// Whatever ends a write, the raster is unchanged, in memory and in the tables.
TEST(GeodatabaseRaster, AFailedWriteLeavesEverythingAsItWas) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source good{300, 300, pattern};
    write(*attribute, good, 0, 0, false, {.levels = 2});
    const auto before = keys(store.workspace.get());
    const auto pixels = pixelsOf(*attribute, 1);
    Source bad{300, 3000, pattern};
    // Fails when two thirds of the rows are read, so the write breaks off in the middle and not at
    // its start.
    bad.onRead = [](int32_t y) { if (y > 2000) throw ComError(STG_E_MEDIUMFULL); };
    // Both ways of writing are tried: extending the raster and replacing it.
    for (const bool isUpdate : {true, false}) {
        EXPECT_EQ(failureOf([&] { write(*attribute, bad, -150, 150, isUpdate, {.levels = 2}); }), STG_E_MEDIUMFULL);
        EXPECT_EQ(attribute->getRasterBand(0)->record().width, 300);
        EXPECT_EQ(keys(store.workspace.get()), before);
        EXPECT_EQ(pixelsOf(*attribute, 1), pixels);
    }
    Source coarse{10, 10, pattern};  // cells that do not fit
    _QV_RasterAttrRecord* record = *attribute;
    // 10 pixels from centre to centre over 18 units make cells of 18 / 9 = 2, while the stored
    // ones measure 1.
    clntRasterAttr::setImageSize(record, 10, 10, 1);
    clntRasterAttr::setExtent(record, {0, -18, 18, 0});
    record->readerContext = record->source = &coarse;
    record->updateIndicator = 1;
    EXPECT_EQ(failureOf([&] { attribute->writeRaster(); }), E_FAIL);
}

// A second process extends the raster, and is killed or fills the disk.
TEST(GeodatabaseRaster, AWriterThatDiesOrFillsTheDiskLeavesAReadableRaster) {
    for (const bool isKilled : {true, false}) {
        Store store;
        auto attribute = openRaster(store.workspace.get(), 0, true);
        Source good{300, 300, pattern};
        write(*attribute, good, 0, 0, false, {.levels = 2});
        const int32_t id = attribute->getRasterID();
        const auto before = keys(store.workspace.get());
        BString path;
        check(store.workspace->get_PathName(&path));
        const std::filesystem::path databasePath = String(path).ToUtf8();
        // The raster and then its workspace are closed before the fork, so the child does not
        // inherit an open database. Id, keys and path were taken beforehand for this reason.
        attribute.reset();
        store.workspace.reset();

        const pid_t child = fork();
        if (child == 0) {
            const auto workspace = openWorkspace(CLSID_FileJOVWorkspaceFactory, databasePath);
            const auto extended = openRaster(workspace.get(), id);
            Source endless{300, 30000, pattern};
            // SIGKILL cannot be caught: no destructor and no rollback runs, and the database file
            // stays as the last write to it left it.
            if (isKilled) endless.onRead = [](int32_t y) { if (y > 20000) kill(getpid(), SIGKILL); };
            else {
                const rlimit limit{400000, 400000};
                // Without this, the signal sent at the size limit would end the process. Ignored,
                // it lets the write fail with an error that the raster has to handle.
                signal(SIGXFSZ, SIG_IGN);
                setrlimit(RLIMIT_FSIZE, &limit);
            }
            const HRESULT failure = failureOf([&] { write(*extended, endless, -150, 150, true, {.levels = 2}); });
            // Reached only by the child that fills the disk, as the other is dead by then. _exit
            // keeps the child from running the remaining tests and the parent's cleanup.
            _exit(FAILED(failure) && keys(workspace.get()) == before ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_TRUE(isKilled ? WIFSIGNALED(status) : WIFEXITED(status) && WEXITSTATUS(status) == 0) << status;

        store.workspace = openWorkspace(CLSID_FileJOVWorkspaceFactory, databasePath);
        const auto reopened = openRaster(store.workspace.get(), id);
        EXPECT_EQ(keys(store.workspace.get()), before);
        EXPECT_EQ(pixelsOf(*reopened, 0).size(), 90000u);
        // Starts at x = 300, right beside the old pixels, so the sum is 2 * 300 * 300 = 180000.
        write(*reopened, good, 300, 0, true, {.levels = 2});  // nothing blocks the next writer
        EXPECT_EQ(pixelsOf(*reopened, 0).size(), 180000u);
    }
}

TEST(GeodatabaseRaster, CopiesAndWritesAnewWithoutLeftovers) {
    Store store;
    auto original = openRaster(store.workspace.get(), 0, true), copy = openRaster(store.workspace.get(), 0, true);
    // Values of band 1 are 100 higher than those of band 0, so mixed up bands would not go
    // unnoticed.
    Source source{300, 100, [](int32_t x, int32_t y, int32_t band) { return (x + y) % 100 + 100 * band; }};
    write(*original, source, 0, 0, false, {.levels = 1, .bands = 2});
    copy->createRaster();
    copy->copyRaster(*original);
    // Opened again, so that the comparison sees what was stored and not what the copying object
    // still remembers.
    copy = openRaster(store.workspace.get(), copy->getRasterID());
    for (const int32_t band : {0, 1}) EXPECT_EQ(pixelsOf(*copy, 1, band), pixelsOf(*original, 1, band));
    copy->copyRaster(*openRaster(store.workspace.get(), copy->getRasterID()));  // onto itself
    // Two rasters with two bands each, and per band 3 tiles at full resolution and 2 at level 1.
    // Copying the raster onto itself must neither lose nor double any.
    EXPECT_EQ(keys(store.workspace.get()).size(), 2 * 2 * (3 + 2u));
    Source small{10, 10, pattern};
    write(*original, small, 0, 0, false);
    // Writing anew drops the old second band and the level: the copy keeps its 10 tiles and the
    // original has 1.
    EXPECT_EQ(keys(store.workspace.get()).size(), 2 * (3 + 2) + 1u);
}

TEST(GeodatabaseRaster, WriterThreadsStoreTheSameTiles) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    attribute->setThreadedWriting(true);
    attribute->setThreadedEncoding(false);
    Source source{700, 700, pattern};
    // 11 x 11 tiles at full resolution give the threads enough to share. Pixels are compared by
    // position, so the order in which the threads store them does not matter.
    write(*attribute, source, 0, 0, false, {.levels = 2, .tile = 64});
    const auto pixels = pixelsOf(*attribute, 0);
    EXPECT_EQ(pixels.size(), 490000u);
    EXPECT_EQ(pixels.at({699, 698}), pattern(698, 699, 0));
}

// One process extends a raster again and again, another one opens it all the time: each state that it finds is complete.
TEST(GeodatabaseRaster, IsReadWhileItGrows) {
    const TemporaryFolder folder;
    // The child leaves through _exit on each of its paths, so the folder's destructor runs in the
    // parent alone.
    const pid_t reader = fork();  // before this process has opened a database
    if (reader == 0) {
        while (!exists(folder / "ready")) usleep(1000);
        // Goes on until the raster has its final width, and for at least five rounds. Each round
        // opens the workspace anew.
        for (int32_t width = 0, rounds = 0; width < 1300 || rounds < 5; ++rounds) {
            const auto workspace = openWorkspace(CLSID_FileJOVWorkspaceFactory, folder / "test.jov");
            const auto attribute = openRaster(workspace.get(), 1);
            int32_t height, bands;
            attribute->getImageSize(width, height, bands);
            const QvRasterBand band = attribute->getRasterBand(0)->record();
            int32_t left, top;
            // The raster also grows to the left, so its first pixel has a negative column after a
            // while.
            RasterBand(band).getFirstPixel(left, top);
            const auto pixels = pixelsOf(*attribute, 0);
            for (int32_t y = 0; y < height; ++y) {
                for (int32_t x = 0; x < width; ++x) {
                    // A size that is already visible while some of its tiles are not would show as
                    // a missing pixel here. Status 2 tells the parent.
                    if (!pixels.contains({top + y, left + x})) _exit(2);
                }
            }
        }
        _exit(0);
    }
    int status = -1;
    {
        const auto workspace = makeGeodatabase(folder.path());
        check(CreateRasterTables(workspace.get(), column));
        const auto attribute = openRaster(workspace.get(), 0, true);
        Source source{100, 200, pattern};
        write(*attribute, source, 0, 0, false, {.levels = 2, .tile = 32});
        // Written after the first raster is complete; before that the child would find nothing to
        // open. The temporary stream closes the file at once.
        std::ofstream(folder / "ready").put('1');
        // With WNOHANG the call gives 0 while the child runs, so the parent writes until the
        // reader has finished.
        for (int round = 0; waitpid(reader, &status, WNOHANG) == 0; ++round) {  // once it has grown, its parts are rewritten
            const int step = round % 12 + 1;
            // Odd steps go right, to x = 100, 200 and up to 600; even ones go left, to -100 and
            // down to -600. With a source 100 wide the raster ends up from -600 to 699, the 1300
            // columns that the reader waits for.
            write(*attribute, source, step % 2 ? 50 * (step + 1) : -50 * step, 0, true, {.levels = 2, .tile = 32});
            usleep(20000);
        }
    }
    // A child ended by a signal has no exit status and counts as -1.
    EXPECT_EQ(WIFEXITED(status) ? WEXITSTATUS(status) : -1, 0);
}

namespace {

// Outside the class, because the raster code creates the object through its registration and the
// test never holds it.
std::atomic<int> questions;

// Simulates the caller's progress display, and cancels after a while.
class Impatient final : public ComObject<Impatient, IRasterStatus, IRasterStatusCancel> {
public:
    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    HRESULT Position(int32_t) override { return S_OK; }
    HRESULT Stop() override { return S_OK; }
    HRESULT Message(BSTR) override { return S_OK; }
    // Agrees three times and refuses at the fourth question.
    HRESULT Continue(VARIANT_BOOL* goOn) override { return answer(++questions < 4, goOn); }
};

}

TEST(GeodatabaseRaster, ACancelledWriteIsTakenBack) {
    Store store;
    auto attribute = openRaster(store.workspace.get(), 0, true);
    Source good{100, 100, pattern}, large{600, 600, pattern};
    // Written before the class is registered, so this write is neither counted nor cancelled.
    write(*attribute, good, 0, 0, false, {.tile = 16});
    const auto before = keys(store.workspace.get());
    const RegisterClass<Impatient> status{CLSID_RasterStatus, L"RasterStatus"};
    for (const bool isUpdate : {false, true}) {
        questions = 0;
        EXPECT_EQ(failureOf([&] { write(*attribute, large, -50, 50, isUpdate, {.tile = 16}); }), RASTER_E_CANCELLED);
        // After the refusal the write must stop without asking again.
        EXPECT_EQ(questions, 4);
        EXPECT_EQ(keys(store.workspace.get()), before);
    }
}
