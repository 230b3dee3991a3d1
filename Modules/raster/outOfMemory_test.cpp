// What a raster's callers meet when memory runs out: a failure, and an object that works afterwards.
#include <gtest/gtest.h>
#include "Modules/testing/failingAllocations.h"
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Each case is called with enough memory, then passed to failEachAllocation with its check of the
// result, then called again on the same objects. These objects live through all cases, so a
// failure that damaged one of them can also show up in a later case.
TEST(OutOfMemory, EveryCallAnswersAFailureAndWorksAfterwards) {
    const TemporaryFolder folder;
    const auto path = folder.path() / "a.tif";
    makeFile(path, {.columns = 600, .rows = 500, .wkid = 32618});
    const auto file = openDataset(path);  // its pyramid is stored next to it
    const auto other = makeFile(folder / "b.tif", {.columns = 60, .rows = 50});
    const auto edited = fullRaster(other.get());
    const auto plain = fullRaster(file.get()), projected = fullRaster(file.get()), memory = makeRaster({.columns = 40, .rows = 30});
    // The projected raster has the same source as the plain one, but another spatial reference, so
    // that reading it includes reprojection.
    ASSERT_EQ(query<IRasterProps>(projected)->put_SpatialReference(spatialReference(4326).get()), S_OK);
    const auto block = makeBlock(1, 40, 30, rstPixelU8), written = makeBlock(1, 40, 30, rstPixelU8, std::vector<double>(1200, 7));
    const auto corner = makePnt(0, 0);
    const auto band = bandOf(file);
    const auto raw = query<IRawPixels>(band);
    const BString name(path.wstring().c_str());
    // For calls that are judged by their HRESULT alone.
    const auto always = [] { return true; };
    // Read before allocations fail, as the measure for the cases that use isRead. The copy in the
    // geodatabase must match it as well.
    const std::string expected = pixels(plain.get(), 0, 0, 40, 30);
    const auto isRead = [&] { return pixelsOfBlock(block.get()) == expected; };
    const auto geodatabase = makeGeodatabase(folder.path());
    ComPtr<IDataset> copy;
    ASSERT_EQ(query<IDataset>(file)->Copy(L"a"_bstr, geodatabase.get(), &copy), S_OK);
    const auto kept = fullRaster(copy.get());
    int32_t writes = 0;
    // Writes alternate between 7 and 9, so that a write without effect does not pass: the first
    // call makes `writes` 1 and stores 9, the next one stores 7.
    const ComPtr<IPixelBlock> inTurn[] = {written, makeBlock(1, 40, 30, rstPixelU8, std::vector<double>(1200, 9))};

    struct Case { const char* name; std::function<HRESULT()> call; std::function<bool()> isRight; };
    const Case cases[] = {
        {"read", [&] { return plain->Read(corner.get(), block.get()); }, isRead},
        {"read reprojected", [&] { return projected->Read(corner.get(), block.get()); }, always},
        {"read a band", [&] { return raw->Read(corner.get(), block.get()); }, isRead},
        {"write", [&] { return query<IRasterEdit>(memory)->Write(corner.get(), written.get()); },
            [&] { return readPixels(memory.get())[0] == 7; }},
        {"write into a file, and again", [&] {
            ++writes;
            const auto write = [&] { return query<IRasterEdit>(edited)->Write(corner.get(), inTurn[writes % 2].get()); };
            // If the first attempt fails, the second one on the same raster decides the result, so
            // the raster must recover from the failure.
            const HRESULT first = write(), result = FAILED(first) ? write() : first;
            // Lifts the limit during the refresh, which must not fail, and then restores what was
            // left of it.
            const int64_t left = std::exchange(allocationsLeft, std::numeric_limits<int64_t>::max());
            check(query<IRasterDataset3>(other)->RefreshRasterBlocks());  // here, since this thread may have a lock of GDAL's
            allocationsLeft = left;
            return result;
        }, [&] { return readPixels(edited.get())[0] == (writes % 2 ? 9 : 7); }},
        {"open", [&] {
            ComPtr<IRasterDatasetInit> dataset;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, dataset));
            return dataset->Open(nullptr, name);
        }, always},
        {"pyramid", [&] { return query<IPyramidBuilder>(file)->Build(1, rstResampleNearest, 0, 0, VARIANT_FALSE, 0); }, always},
        {"statistics", [&] { return query<IDatasetStatistics>(file)->ComputeStatistics(0); }, always},
        {"copy", [&] { ComPtr<IClone> copy; return query<IClone>(plain)->Clone(&copy); }, always},
        {"read from a geodatabase", [&] { return kept->Read(corner.get(), block.get()); }, isRead},
        {"refresh in a geodatabase", [&] {
            const HRESULT result = query<IRasterDataset3>(copy)->RefreshRasterBlocks();
            // A failed refresh must leave the copy readable.
            if (FAILED(result)) check(kept->Read(corner.get(), block.get()));  // the thread goes on reading
            return result;
        }, always},
        {"write into a geodatabase", [&] { return query<IRasterEdit>(kept)->Write(corner.get(), inTurn[++writes % 2].get()); },
            [&] { return readPixels(kept.get())[0] == (writes % 2 ? 9 : 7); }},
    };
    for (const Case& test : cases) {
        ASSERT_EQ(test.call(), S_OK) << test.name;
        const AllocationCheck check = failEachAllocation(test.call, test.isRight);
        // A call without allocations would pass the checks below without having tested anything.
        EXPECT_GT(check.allocations, 0) << test.name;
        EXPECT_EQ(check.thrown, 0) << test.name << ", of " << check.allocations;
        EXPECT_EQ(check.wrong, 0) << test.name;
        EXPECT_EQ(test.call(), S_OK) << test.name;
    }
}

}

}
