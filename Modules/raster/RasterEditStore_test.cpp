#include <cmath>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct Editing : testing::Test {
    ComPtr<IRasterDataset> dataset = makeDataset({.columns = 40, .rows = 40, .value = [](int32_t, int32_t, int32_t) { return 1; }});
    ComPtr<IRaster> raster = fullRaster(dataset.get());
    ComPtr<ITransactionalRasterEdit> edit = query<ITransactionalRasterEdit>(raster);

    void set(int32_t column, int32_t row, double value) {
        ASSERT_EQ(edit->Begin(), S_OK);
        ASSERT_EQ(edit->SetPixelValue(column, row, Variant(value)), S_OK);
        ASSERT_EQ(edit->End(), S_OK);
    }
    std::string window(IRaster* from) { return pixels(from, 14, 15, 4, 2); }  // over the corner of four tiles
};

}

TEST_F(Editing, PendingEditsShowUndoAndCommit) {
    ASSERT_EQ(edit->Enable(2), S_OK);
    set(15, 15, 5);
    set(16, 16, 6);
    set(15, 15, NAN);
    EXPECT_EQ(window(raster.get()), "1 . 1 1 / 1 1 6 1");
    int32_t done = 0;
    ASSERT_EQ(edit->Undo(5, &done), S_OK);  // two levels: the first step can no longer be taken back
    EXPECT_EQ(done, 2);
    EXPECT_EQ(window(raster.get()), "1 5 1 1 / 1 1 1 1");
    ASSERT_EQ(edit->Redo(1, &done), S_OK);
    EXPECT_EQ(window(raster.get()), "1 5 1 1 / 1 1 6 1");
    VARIANT_BOOL dirty = VARIANT_FALSE;
    EXPECT_EQ(edit->IsDirty(30, 30, 39, 39, &dirty), S_OK);
    EXPECT_FALSE(dirty);
    ComPtr<IEnvelope> extent;
    ASSERT_EQ(edit->GetDirtyExtent(&extent), S_OK);
    EXPECT_EQ(extentText(extent.get()), "15 22 18 25");  // edits of single pixels take 2 × 2 along
    ASSERT_EQ(edit->Commit(), S_OK);
    EXPECT_EQ(window(fullRaster(dataset.get()).get()), "1 5 1 1 / 1 1 6 1");
}

TEST_F(Editing, DiscardedEditsLeaveThePixelsAlone) {
    ASSERT_EQ(edit->Enable(1), S_OK);
    set(15, 15, 5);
    ASSERT_EQ(edit->Discard(), S_OK);
    EXPECT_EQ(window(raster.get()), "1 1 1 1 / 1 1 1 1");
    set(15, 15, 7);
    ASSERT_EQ(edit->Disable(), S_OK);
    EXPECT_EQ(window(raster.get()), "1 1 1 1 / 1 1 1 1");
}

}
