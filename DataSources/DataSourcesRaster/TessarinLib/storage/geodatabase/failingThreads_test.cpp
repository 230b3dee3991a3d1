// Threads that run out of memory while a raster is written or measured.
#include "Modules/testing/failingAllocations.h"
#include <gtest/gtest.h>
#include "storage/geodatabase/StoredRasterFixture.h"

inline namespace tessarin {

namespace {

using namespace stored_rasters;

// Sets how many allocations new threads may make while the work runs. failureOf turns an exception
// into its HRESULT, so the limit is lifted again after a failure as well.
HRESULT withPoorThreads(int64_t allocations, const std::function<void()>& work) {
    allocationsOfNewThreads = allocations;
    const HRESULT result = failureOf(work);
    allocationsOfNewThreads = std::numeric_limits<int64_t>::max();
    return result;
}

TEST(FailingThreads, OfAWriterEndItAndLeaveTheRasterAsItWas) {
    Store store;
    Source before{300, 300, pattern}, after{600, 600, [](int32_t, int32_t, int32_t) { return 3; }};
    write(*openRaster(store.workspace.get(), 1, true), before, 0.5, 299.5, false, {.levels = 1, .tile = 32});
    for (const int64_t allocations : {0, 1}) {
        // Opened anew in each round, so that the second failure also starts from what the tables
        // hold.
        const auto attribute = openRaster(store.workspace.get(), 1);
        EXPECT_EQ(withPoorThreads(allocations, [&] { write(*attribute, after, -299.5, 599.5, true, {.levels = 1, .tile = 32}); }),
                  E_OUTOFMEMORY)
            << allocations;
        int32_t width, height, bands;
        attribute->getImageSize(width, height, bands);
        EXPECT_EQ(width, 300);
        const auto pixels = pixelsOf(*attribute, 0);
        ASSERT_EQ(pixels.size(), 90000u);
        // Keys are row first, then column, whereas pattern takes x first. The new pixels would all
        // be 3.
        EXPECT_EQ(pixels.at({17, 250}), pattern(250, 17, 0));
    }
}

TEST(FailingThreads, OfStatisticsGiveNone) {
    Store store;
    Source source{300, 300, pattern};
    const auto attribute = openRaster(store.workspace.get(), 1, true);
    write(*attribute, source, 0.5, 299.5, false, {.tile = 32});
    QvStatistics* statistics = nullptr;
    int32_t count = 0;
    const auto measure = [&] { attribute->calculateStats(attribute->getRasterBand(0)->record(), statistics, count, 0); };
    for (const int64_t allocations : {0, 1}) EXPECT_EQ(withPoorThreads(allocations, measure), E_OUTOFMEMORY) << allocations;
    // Runs without the limit on the same variables: after two failures the count must still be
    // exactly 300 * 300, with nothing left over from the aborted threads.
    measure();
    EXPECT_EQ(statistics->pixelCount, 90000);
}

}

}
