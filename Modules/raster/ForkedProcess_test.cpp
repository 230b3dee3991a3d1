// A program that has rasters open starts others by fork(), as servers do with their workers.
#include <atomic>
#include <chrono>
#include <fstream>
#include <functional>
#include <latch>
#include <map>
#include <sstream>
#include <thread>
#include <gdal_priv.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "paths/UnfinishedFiles.h"

// Forks child processes while raster datasets are open and checks what parent and child can each
// read, write and store through the same objects. The helpers write a computed pattern and count
// the small reads that differ from it, so either process can check a window on its own. A child
// runs its lambda on a copy of the parent's memory, so an EXPECT that fails there has to reach the
// parent as the status from end(); tell() and await() keep the steps of both in order. Pixels
// unstored at the fork stay the parent's to store with RefreshRasterBlocks.
inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t size = 400;

// The name selects the format when the file is made; isPacked asks for LZW compression, so that
// TIFF is tried both plain and packed.
struct Format { const wchar_t* name; const char* file; bool isPacked = false; };
const Format formats[] = {{L"TIFF", "a.tif"}, {L"TIFF", "packed.tif", true}, {L"ENVI", "a.dat"}, {L"BIL", "b.bil"},
                          {L"IMAGINE Image", "a.img"}, {L"NetCDF", "a.nc"}};

// Gives 1 to 251, which fits a U8 pixel and is never 0, so an area that reads as zeros counts as
// wrong. Column 2, row 3 gives (14 + 39) % 251 + 1 = 54.
double valueAt(int32_t column, int32_t row, int32_t) { return (column * 7 + row * 13) % 251 + 1; }

ComPtr<IRasterDataset> createFile(const std::filesystem::path& path, const Format& format) {
    const auto dataset = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    if (format.isPacked) check(definition->put_CompressionType(norvCompressionLZW));
    check(dataset->Create(nullptr, BString(String(path.c_str())), BString(format.name), makePoint(0, 0).get(), size, size, 1, 1, 1,
                          rstPixelU8, nullptr, VARIANT_TRUE, definition.get()));
    return need<IRasterDataset>(dataset);
}

// Values go in row by row, the order in which countWrong compares them. Nothing is stored here:
// callers that need the file whole call RefreshRasterBlocks afterwards.
void writeRows(IRasterDataset* dataset, int32_t top, int32_t count) {
    std::vector<double> values;
    for (int32_t row = top; row < top + count; ++row)
        for (int32_t column = 0; column < size; ++column) values.push_back(valueAt(column, row, 0));
    check(need<IRasterEdit>(fullRaster(dataset))->Write(makePnt(0, top).get(), makeBlock(1, size, count, rstPixelU8, values).get()));
}

// Returns the number of 50 x 50 windows with at least one wrong pixel, not the number of pixels. A
// failing read throws instead of being counted.
int countWrong(IRasterDataset* dataset, int reads) {  // of so many small reads
    const auto raster = fullRaster(dataset);
    int wrong = 0;
    for (int i = 0; i < reads; ++i) {
        // Spreads the windows over the raster and keeps them inside: a start is at most 349, so
        // the last pixel is at most 399. Read 0 starts at (0, 0), thus a single read touches the
        // top half alone; read 4 starts at column 148, row 404 % 350 = 54.
        const int32_t column = i * 37 % (size - 50), row = i * 101 % (size - 50);
        const std::vector<double> values = readPixels(raster.get(), column, row, 50, 50);
        for (int32_t k = 0; k < 2500; ++k)
            if (values[size_t(k)] != valueAt(column + k % 50, row + k / 50, 0)) { ++wrong; break; }
    }
    return wrong;
}

// Maps each file name to its bytes, so comparing two results shows a file that was added, removed
// or changed, whatever order the directory lists them in.
std::map<std::string, std::string> contentOf(const TemporaryFolder& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
        std::ostringstream bytes;
        bytes << std::ifstream(entry.path(), std::ios::binary).rdbuf();
        files[entry.path().filename()] = bytes.str();
    }
    return files;
}

}

TEST(ForkedProcess, ReadsWhatItsParentReads) {
    for (const Format& format : formats) {
        const TemporaryFolder folder;
        makeFile(folder / format.file, {.columns = size, .rows = size, .value = valueAt}, format.name).reset();
        const auto dataset = openDataset(folder / format.file);
        // Uses the dataset before the fork, so the children inherit one that has already been
        // read. Descriptors passed on by fork() share one file position, which matters once three
        // processes read at the same time.
        EXPECT_EQ(countWrong(dataset.get(), 3), 0);
        const auto work = [&](OtherProcess&) {
            EXPECT_EQ(countWrong(openDataset(folder / format.file).get(), 300), 0) << format.file;
            EXPECT_EQ(countWrong(dataset.get(), 300), 0) << format.file;
        };
        OtherProcess one(work), other(work);
        // As many reads as each child does, 300 through its own dataset and 300 through the
        // inherited one, to keep the parent reading alongside them.
        EXPECT_EQ(countWrong(dataset.get(), 600), 0) << format.file;
        EXPECT_EQ(one.end(), 0);
        EXPECT_EQ(other.end(), 0);
    }
}

// Whatever the new process does with its copy of the dataset, and however it ends.
TEST(ForkedProcess, LeavesToItsParentWhatThatWrites) {
    for (const Format& format : formats)
        for (const bool isNew : {true, false}) {
            // The view compares characters; == on the two pointers would compare addresses.
            if (!isNew && format.name == std::wstring_view(L"NetCDF")) continue;  // is only written whole
            const TemporaryFolder folder;
            auto dataset = createFile(folder / format.file, format);
            // Here the file is already whole on disk when the top half is written again with the
            // same values, so the stored pixels stay right whether or not the second write
            // arrives.
            if (!isNew) {
                writeRows(dataset.get(), 0, size);
                check(need<IRasterDataset3>(dataset)->RefreshRasterBlocks());
            }
            writeRows(dataset.get(), 0, size / 2);
            check(need<IRasterKeyProperties>(dataset)->SetProperty(L"Sensor"_bstr, Variant(L"A")));
            check(need<IRasterDatasetPrivate>(dataset)->put_Permanent(VARIANT_FALSE));
            // Taken after the last change before the fork. The parent then leaves the dataset
            // alone until the child has ended, so a difference can come only from the child.
            const auto before = contentOf(folder);
            OtherProcess child([&](OtherProcess&) {
                // The temporary dataset is released at the end of this statement, before its file
                // is removed; own.tif must be gone by the time the parent compares the folder.
                countWrong(makeFile(folder / "own.tif", {.columns = size, .rows = size, .value = valueAt}).get(), 1);
                while (GDALFlushCacheBlock()) {}  // as when there is no more room in the cache
                std::filesystem::remove(folder / "own.tif");
                EXPECT_THROW(countWrong(dataset.get(), 1), ComError) << format.file << isNew;
                EXPECT_EQ(need<IRasterDataset3>(dataset)->RefreshRasterBlocks(), STG_E_WRITEFAULT) << format.file << isNew;
                // After the refused store the child can read the file as it was stored before. A
                // new dataset has no such earlier state, so it is not asked.
                if (!isNew) { EXPECT_EQ(countWrong(dataset.get(), 1), 0) << format.file; }
                // Has to be explicit, because std::exit does not destroy local objects. For the
                // same reason the child's copy of folder does not get destroyed here.
                dataset.reset();
                // Runs the exit handlers and static destructors too, which must not write the
                // parent's pixels either. The status is 1 if an EXPECT failed in the child.
                std::exit(testing::Test::HasFailure());
            });
            EXPECT_EQ(child.end(), 0);
            // EXPECT_EQ would print the bytes of whole files on a failure.
            EXPECT_TRUE(contentOf(folder) == before) << format.file << isNew;
            check(need<IRasterDatasetPrivate>(dataset)->put_Permanent(VARIANT_TRUE));
            writeRows(dataset.get(), size / 2, size / 2);
            EXPECT_EQ(need<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << format.file << isNew;
            dataset.reset();
            // Reads from a newly opened dataset, in windows from both halves: the rows written
            // before the fork and those written after the child ended.
            EXPECT_EQ(countWrong(openDataset(folder / format.file).get(), 100), 0) << format.file << isNew;
        }
}

TEST(ForkedProcess, ReadsWhatItsParentHasStoredSince) {
    for (const Format& format : formats) {
        const TemporaryFolder folder;
        const auto dataset = createFile(folder / format.file, format);
        writeRows(dataset.get(), 0, size / 2);
        // The child awaits twice and tells once, the parent the reverse. The first read falls
        // between the parent's flush and its store, the later ones after the store; a missing
        // tell() would leave the other side waiting.
        OtherProcess child([&](OtherProcess& parent) {
            parent.await();
            EXPECT_THROW(countWrong(dataset.get(), 1), ComError) << format.file;
            parent.tell();
            parent.await();
            const auto opened = format.isPacked ? openDataset(folder / format.file) : nullptr;  // before anybody reads
            EXPECT_EQ(countWrong(dataset.get(), 100), 0) << format.file;
            EXPECT_EQ(need<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << format.file;
        });
        writeRows(dataset.get(), size / 2, size / 2);
        while (GDALFlushCacheBlock()) {}  // the file changes, and is not whole yet
        child.tell();
        child.await();
        check(need<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        child.tell();
        EXPECT_EQ(child.end(), 0);
    }
}

TEST(ForkedProcess, EditsThroughTheObjectsOfItsParent) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif");
    OtherProcess child([&](OtherProcess&) {
        check(need<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(1, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
        EXPECT_EQ(need<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    });
    // The child must have ended before the parent refreshes, or the 99 might not be in the file
    // yet. The refresh must take up that pixel, not put back the 1 the parent knew.
    EXPECT_EQ(child.end(), 0);
    EXPECT_EQ(need<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 99 2 3 / 10 11 12 13 / 20 21 22 23");
}

TEST(ForkedProcess, ChangesWhatItsParentHasStoredSince) {
    const std::function<HRESULT(IRasterDataset*)> changes[] = {
        [](IRasterDataset* dataset) {
            return need<IRasterEdit>(fullRaster(dataset))->Write(makePnt(1, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get());
        },
        [](IRasterDataset* dataset) { return query<IDataset>(dataset)->Rename(L"b.tif"_bstr); }};
    // With readsFirst false, the change itself is the child's first use of the dataset since the
    // parent stored it; with true, a read has come before it.
    for (const auto& change : changes)
        for (const bool readsFirst : {false, true}) {
            const TemporaryFolder folder;
            const auto dataset = createFile(folder / "a.tif", formats[0]);
            writeRows(dataset.get(), 0, size);
            OtherProcess child([&](OtherProcess& parent) {
                parent.await();
                if (readsFirst) { EXPECT_EQ(countWrong(dataset.get(), 1), 0); }
                EXPECT_EQ(change(dataset.get()), S_OK) << readsFirst;
            });
            check(need<IRasterDataset3>(dataset)->RefreshRasterBlocks());
            child.tell();
            EXPECT_EQ(child.end(), 0);
        }
}

// Those threads may wait for a lock that the process takes to fork.
TEST(ForkedProcess, StartsAtOnceWhileOthersOpenFiles) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "threads of the parent leave the sanitizer's own locks to the new process";
#endif
    const TemporaryFolder folder;
    std::ofstream(folder / "none.tif") << "no raster";
    EXPECT_THROW(openDataset(folder / "none.tif"), ComError);
    std::atomic<bool> isDone = false;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { while (!isDone) EXPECT_THROW(openDataset(folder / "none.tif"), ComError); });
    int late = 0;
    for (int i = 0; i < 40; ++i) {
        const auto start = std::chrono::steady_clock::now();
        OtherProcess child([](OtherProcess&) {});
        // Adds 1 if the constructor alone took over 90 ms; the child's end is not timed. With 40
        // starts, at least 7 must be quick enough.
        late += std::chrono::steady_clock::now() - start > std::chrono::milliseconds(90);
        EXPECT_EQ(child.end(), 0);
    }
    // The loops watch only this flag, and the jthread destructors join: without it the test would
    // never return.
    isDone = true;
    EXPECT_LT(late, 34);  // a busy machine delays many
}

// These threads do not exist in the new process, and may have held locks.
TEST(ForkedProcess, GoesOnWithoutTheThreadsOfItsParent) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "threads of the parent leave the sanitizer's own locks to the new process";
#endif
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = size, .rows = size, .value = valueAt}).reset();
    const auto dataset = openDataset(folder / "a.tif");
    std::atomic<bool> isDone = false;
    std::atomic<int> wrong = 0;
    std::latch haveRead(4);  // a static object that a thread is just making would never be there in the new process
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            // Odd threads share one dataset, even ones open their own for each round. That
            // temporary lives until countWrong has returned.
            const auto read = [&] { wrong += countWrong((i % 2 ? dataset : openDataset(folder / "a.tif")).get(), 20); };
            read();
            haveRead.count_down();
            while (!isDone) read();
        });
    threads.emplace_back([&] { while (!isDone) ForgetUnfinishedFiles(folder / "a.tif"); });  // its lock belongs to no open file
    haveRead.wait();
    int hanging = 0;
    for (int i = 0; i < 20; ++i) {
        OtherProcess child([&](OtherProcess& parent) {
            // Ends a child stuck on a lock by SIGALRM after 60 seconds, which the parent counts as
            // hanging. It is set in the child because fork() does not pass alarms on.
            alarm(60);
            // The result does not matter, only that the call returns although a thread of the
            // parent may have held the lock at the fork.
            HasUnfinishedFiles(folder / "a.tif");
            parent.tell();
            EXPECT_EQ(countWrong(openDataset(folder / "a.tif").get(), 5) + countWrong(dataset.get(), 5), 0);
        });
        child.await();
        const int status = child.end();
        if (status == SIGALRM) ++hanging;
        else EXPECT_EQ(status, 0);
    }
    EXPECT_LE(hanging, 1);  // who opens a file first asks GDAL where it is: that takes a lock for a moment, which no fork can wait for
    isDone = true;
    // Joins the threads, so that wrong has its final value when it is checked.
    threads.clear();
    EXPECT_EQ(wrong, 0);
}

}
