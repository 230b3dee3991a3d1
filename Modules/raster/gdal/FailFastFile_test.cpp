// Single reads that fail, as from a dying disk or a share that drops out for a moment.
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <limits>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// A count that starts here never gets down to 0, so nothing fails until a test sets a smaller
// number.
constexpr int64_t plenty = std::numeric_limits<int64_t>::max();
thread_local int64_t readsLeft = plenty;  // of this thread, until one fails
thread_local int64_t sideCarsLeft = plenty;  // the same for opening .aux.xml files, and for looking whether there are any

// Fails the one read that brings the count to 0: with readsLeft = 3, two reads pass, the third
// fails and later ones pass again, as the count is negative by then. The assignment gives errno
// its value and, being nonzero, makes the result true.
bool isDue() { return --readsLeft == 0 && (errno = EIO); }
bool isDue(std::string_view file) { return file.ends_with(".aux.xml") && --sideCarsLeft == 0 && (errno = ESTALE); }

// A network share refuses some calls of stat in a row after this number of others. If it is a single file, it refuses those of lstat.
std::string share;
// Atomic, because unlike the counts above it includes the calls of all threads.
std::atomic<int> callsBeforeFailure;
int refusedCalls = 0;

// With callsBeforeFailure = 3 and refusedCalls = 2, callsLeft runs 3, 2, 1, 0, -1, -2: the fourth
// and fifth calls are refused, then the share works again. Calls for other paths get 1, which is
// never refused, and leave the counter alone.
bool isRefused(std::string_view file, bool isLink = false) {
    const bool isOnShare = !share.empty() && (isLink ? file == share : file.starts_with(share + '/'));
    const int callsLeft = isOnShare ? callsBeforeFailure-- : 1;
    return callsLeft <= 0 && callsLeft > -refusedCalls && (errno = EIO);
}

// Includes the extent, so that a lost georeference shows up as well as wrong pixels.
std::string contentOf(const ComPtr<IRasterDataset>& dataset) {
    ComPtr<IEnvelope> extent;
    check(need<IGeoDataset>(dataset)->get_Extent(&extent));
    return extentText(extent.get()) + ": " + pixels(dataset.get());
}

}

// Each read in turn: what is read and stored is right, or the call fails.
TEST(FailFastFile, TakesNoFailedReadForZerosOrForTheEndOfAHeader) {
    const TemporaryFolder folder;
    const auto block = makeBlock(2, 9, 5, rstPixelS16, std::vector<double>(90, 7));
    for (const auto& [name, format] : {std::pair("a.dat", L"ENVI"), std::pair("a.bil", L"BIL")}) {
        const auto original = folder / format;
        std::filesystem::create_directory(original);
        makeFile(original / name, {.columns = 40, .rows = 30, .bands = 2, .type = rstPixelS16, .noData = -9, .left = 300}, format).reset();
        std::string oldContent, newContent;
        int64_t failures = 0;
        // Round 0 supplies the expected contents. Round n lets the nth read fail, and the loop
        // ends once a round needs fewer than n reads, which leaves a positive count.
        for (int64_t read = 0, left = 0; left <= 0; ++read) {  // the first time, none fails
            const auto copy = folder / (name + std::to_string(read));  // files stay open under their names
            std::filesystem::copy(original, copy);
            ComPtr<IRasterDataset> dataset;
            std::string content, laterContent;
            bool isStored = false;
            readsLeft = read ? read : plenty;
            try {
                dataset = openDataset(copy / name);
                content = contentOf(dataset);
                check(need<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(11, 8).get(), block.get()));
                check(need<IRasterDataset3>(dataset)->RefreshRasterBlocks());
                isStored = true;
            }
            catch (const ComError&) { ++failures; }
            // Ends the failures before the same dataset is read again below, so that this shows
            // what the failed read left behind in it.
            left = read ? std::exchange(readsLeft, plenty) : 0;
            try { if (dataset) laterContent = contentOf(dataset); }
            catch (const ComError&) {}
            if (!read) oldContent = content, newContent = laterContent;
            EXPECT_TRUE(content.empty() || content == oldContent) << name << ", read " << read;
            // After a successful write, the new content is required. After a failed call, the old
            // content or an error will do as well, but no mixture of the two.
            EXPECT_TRUE(laterContent == newContent || (!isStored && (laterContent.empty() || laterContent == oldContent)))
                << name << ", read " << read;
        }
        // If the replaced functions were not called, the loop would end after round 1 and the
        // checks above would prove nothing.
        EXPECT_GT(failures, 0);
    }
}

// Here no error is accepted, unlike above: one failed access to the side-car must not change the
// content or make opening fail.
TEST(FailFastFile, TakesNoSideCarForMissing) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {.left = 300}, L"PNG").reset();
    const std::string content = contentOf(openDataset(folder / "a.png"));
    for (int64_t access = 1, left = 0; left <= 0; ++access) {
        const auto copy = folder / std::to_string(access);  // files stay open under their names
        std::filesystem::create_directory(copy);
        for (const char* name : {"a.png", "a.png.aux.xml"}) std::filesystem::copy(folder / name, copy / name);
        sideCarsLeft = access;
        EXPECT_EQ(contentOf(openDataset(copy / "a.png")), content) << access;
        left = std::exchange(sideCarsLeft, plenty);
    }
}

TEST(FailFastFile, LeavesTheOldOrTheNewRasterWhenAShareFails) {
    for (const auto& [name, format, seemsMissing] : {std::tuple("a.png", L"PNG", false), {"a.img", L"IMAGINE Image", false},
                                                     {"a.bil", L"BIL", false}, {"a.bil", L"BIL", true}}) {
        // Windows of 20 refused calls move on by 10, and those of 2 by 1, so each call is refused
        // in some round. A counter that stays above 0 shows that saving ended before the window
        // began.
        int calls = 0;
        do {
            const TemporaryFolder folder;
            makeFile(folder / name, {.columns = 2, .rows = 1, .value = [](auto...) { return 7; }}, format).reset();
            ComPtr<IDataset> saved;
            const auto raster = makeRaster({.columns = 2, .rows = 1, .value = [](auto...) { return 9; }});
            const auto workspace = openFolder(folder.path());
            callsBeforeFailure = calls;
            refusedCalls = seemsMissing ? 2 : 20;
            share = seemsMissing ? folder / name : folder.path();
            const HRESULT status = query<ISaveAs>(raster)->SaveAs(BString(String(name)), workspace.get(), BString(format), &saved);
            // Closed while the share still fails, so that whatever is written on closing is tested
            // too. Only then is the share cleared for reading the result.
            saved.reset();
            share.clear();
            const std::string content = pixels(openDataset(folder / name).get());
            EXPECT_TRUE(content == "9 9" || (content == "7 7" && status != S_OK)) << name << " " << calls << ": " << content;
        } while (callsBeforeFailure <= 0 && (calls += seemsMissing ? 1 : 10));
    }
}

}

// Replace those of the system in this program, also for GDAL.
extern "C" size_t fread(void* bytes, size_t size, size_t count, FILE* file) {
    // RTLD_NEXT finds the definition that this one hides. Calling fread by name would end up here
    // again.
    static const auto systemRead = reinterpret_cast<decltype(&fread)>(dlsym(RTLD_NEXT, "fread"));
    if (!tessarin::isDue()) return systemRead(bytes, size, count, file);
    file->_flags |= _IO_ERR_SEEN;  // for ferror()
    return 0;
}
extern "C" FILE* fopen64(const char* file, const char* access) {
    static const auto systemOpen = reinterpret_cast<decltype(&fopen64)>(dlsym(RTLD_NEXT, "fopen64"));
    return tessarin::isDue(file) ? nullptr : systemOpen(file, access);
}
extern "C" int lstat(const char* file, struct stat* status) noexcept {
    // Asks through fstatat, which is not replaced here. The flag makes it describe a link itself,
    // as lstat does.
    return tessarin::isRefused(file, true) ? -1 : fstatat(AT_FDCWD, file, status, AT_SYMLINK_NOFOLLOW);
}
extern "C" int stat64(const char* file, struct stat64* status) noexcept {
    return tessarin::isDue(file) || tessarin::isRefused(file) ? -1 : fstatat64(AT_FDCWD, file, status, 0);
}
// Shares its count with fread, so a test need not know through which of the two GDAL reads a
// format.
extern "C" ssize_t read(int file, void* bytes, size_t size) { return tessarin::isDue() ? -1 : syscall(SYS_read, file, bytes, size); }
