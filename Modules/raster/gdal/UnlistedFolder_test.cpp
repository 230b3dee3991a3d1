/*
 * Opens a PNG while the user's option hides what lies beside it, and expects the missing pixel,
 * the extent and the spatial reference all the same.
 */
#include <cpl_conv.h>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

// Many users set this option for a whole container, since files in object stores open faster with it.
TEST(UnlistedFolder, IsNotNeededToFindWhatLiesBesideAFile) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {.columns = 3, .rows = 2, .values = {1, 2, NAN, 4, 5, 6}, .left = 100, .wkid = 32633}, L"PNG").reset();
    CPLSetConfigOption("GDAL_DISABLE_READDIR_ON_OPEN", "EMPTY_DIR");
    const auto dataset = openDataset(folder / "a.png");
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    check(need<IGeoDataset>(dataset)->get_Extent(&extent));
    check(need<IGeoDataset>(dataset)->get_SpatialReference(&reference));
    check(reference->get_FactoryCode(&code));
    EXPECT_EQ(pixels(dataset.get()), "1 2 . / 4 5 6");
    // Three columns from 100 on end at 103, and two rows reach from 0 to 2.
    EXPECT_EQ(extentText(extent.get()), "100 0 103 2");
    EXPECT_EQ(code, 32633);
    // The option holds for the whole process, so later tests would see it too.
    CPLSetConfigOption("GDAL_DISABLE_READDIR_ON_OPEN", nullptr);
}

}

}
