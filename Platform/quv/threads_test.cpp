/*
 * Tests the tile buffer with real threads and the behaviour under a tight thread limit. In the
 * first test one producer feeds three readers through eight slots, and the sum of the row numbers
 * shows whether a tile was lost or read twice. The second runs on one thread and would hang if an
 * error did not end the wait. The third lowers the process limit in a child process, whose exit
 * code carries the result.
 */
#include <cpl_conv.h>
#include <cstdlib>
#include <gtest/gtest.h>
#include <mutex>
#include <string>
#include <sys/resource.h>
#include "os/gdalDrivers.h"
#include "quv/quv.h"

using namespace quv;

namespace {

struct Reader {
    RasterTileBuffer* buffer;
    int32_t sum = 0;

    static void* run(void* argument) {
        auto& self = *static_cast<Reader*>(argument);
        for (;;) {
            // The lock lasts for the whole round, because getTile returns a reference into a slot
            // that the producer could refill once the mutex is free.
            const std::lock_guard lock(self.buffer->mutex);
            self.buffer->waitToRemoveData();
            // The wait ended without a tile, so done or errorCode is set. Tiles still waiting when
            // done is set are read first.
            if (self.buffer->tileCount == 0) return nullptr;
            const QvRasterTile& tile = self.buffer->getTile();
            self.sum += tile.data[tile.length - 1] * tile.row;
            self.buffer->spaceCondition.broadcast();
        }
    }
};

}

TEST(TileBuffer, HandsOverEveryTileAndLetsAllThreadsGo) {
    RasterTileBuffer buffer;
    buffer.initialize(16, 8);
    Reader readers[3]{{&buffer}, {&buffer}, {&buffer}};
    SystemThread threads[3];
    for (int i = 0; i < 3; ++i) threads[i].create(&Reader::run, &readers[i]);
    uint8_t bytes[2] = {0, 1};
    for (int32_t row = 1; row <= 1000; ++row) {
        QvRasterTile tile{};
        tile.row = row;
        tile.data = bytes;
        tile.length = 2;
        const std::lock_guard lock(buffer.mutex);
        buffer.waitToAddData();
        buffer.putTile(tile);
        buffer.dataCondition.broadcast();
    }
    {
        const std::lock_guard lock(buffer.mutex);
        // done must change under the mutex; otherwise a reader could check it, miss the broadcast
        // and then wait forever.
        buffer.done = true;
        buffer.dataCondition.broadcast();
    }
    for (auto& thread : threads) thread.join();
    // The last byte of each tile is 1, so each adds its row: 1 + 2 + ... + 1000 = 1000 * 1001 / 2
    // = 500500.
    EXPECT_EQ(readers[0].sum + readers[1].sum + readers[2].sum, 500500);
}

TEST(TileBuffer, AnErrorEndsEveryWait) {
    RasterTileBuffer buffer;
    buffer.initialize(16, 1);
    const std::lock_guard lock(buffer.mutex);
    // An empty tile still takes the one slot, so without the error the wait below would have no
    // end.
    buffer.putTile({});
    buffer.errorCode = -1;
    buffer.waitToAddData();
    buffer.putTile({});
    EXPECT_EQ(buffer.tileCount, 1);  // no room, no tile
}

// GDAL would wait forever for threads that the system refuses.
TEST(Threads, AreNotStartedWhereFewAreAllowed) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // a new process, which reads the limits again
    const auto countThreads = [] {
        const rlimit few{8, 8};
        setrlimit(RLIMIT_NPROC, &few);
        RegisterGdalDrivers();
        // The processor count, expected to be 1, becomes the exit code; 0 means that GDAL was not
        // limited to one thread.
        std::_Exit(CPLGetConfigOption("GDAL_NUM_THREADS", "") == std::string("1") ? Utility::getProcessorCount() : 0);
    };
    EXPECT_EXIT(countThreads(), testing::ExitedWithCode(1), "");
}
