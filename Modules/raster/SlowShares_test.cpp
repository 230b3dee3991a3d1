// Folders whose server takes its time for each answer.
#include <thread>
#include <gtest/gtest.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/slowShare.h"
#include "Modules/testing/testing.h"
#include "pixelops/statistics.h"

// Checks that files on a slow folder come out right when many threads and a second process store
// at a time, and that edits do not ask the folder again for each pixel. The first test raises
// `answerTime` only around its threads and sets it back to 0. The second sets `requests` to 0 just
// before its writes and reads it after them.
inline namespace tessarin {

using namespace testing_support;

namespace {

std::filesystem::path fileOf(const TemporaryFolder& folder, int number) { return folder / (std::to_string(number) + ".tif"); }

}

TEST(SlowShares, KeepWhatManyThreadsAndAnotherProcessStore) {
    constexpr int count = 32;
    const TemporaryFolder folder;
    // It makes its file, then waits until the threads below have been started, so that both
    // processes store at the same time.
    OtherProcess other([&](OtherProcess& parent) {
        makeFile(folder / "other.tif").reset();
        parent.tell();
        parent.await();
        for (int i = 0; i < 3; ++i) {
            const auto dataset = openDataset(folder / "other.tif");
            check(query<IRasterKeyProperties>(dataset)->SetProperty(L"SensorName"_bstr, Variant(int32_t(i))));
            EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << i;
        }
    });
    other.await();
    for (int i = 0; i < count; ++i) makeFile(fileOf(folder, i)).reset();
    answerTime = 4;
    std::vector<std::thread> threads;
    for (int i = 0; i < count; ++i)
        threads.emplace_back([&, i] { EXPECT_EQ(query<IDatasetStatistics>(openDataset(fileOf(folder, i)))->ComputeStatistics(0), S_OK); });
    other.tell();
    for (std::thread& thread : threads) thread.join();
    answerTime = 0;
    EXPECT_EQ(other.end(), 0);
    for (int i = 0; i < count; ++i) EXPECT_TRUE(HasStatistics(bandOf(openDataset(fileOf(folder, i))).get())) << i;
}

TEST(SlowShares, AreNotAskedForRoomAtEachPixel) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif", {.columns = 150, .rows = 100});
    const auto edit = query<IRasterEdit>(fullRaster(dataset.get()));
    const auto pixel = makeBlock(1, 1, 1, rstPixelU8, {7});
    requests = 0;
    // i % 150 and i / 150 visit each of the 150 x 100 pixels once, so the limit allows less than
    // one request for three writes.
    for (int i = 0; i < 15000; ++i) check(edit->Write(makePnt(i % 150, i / 150).get(), pixel.get()));
    EXPECT_LT(requests, 5000);
}

}
