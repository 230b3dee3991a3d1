/*
 * Builds small rasters in memory, edits them through the raster interfaces and compares the
 * resulting pixels as text. In that text a dot is NoData, a slash separates rows and a bar
 * separates bands; unless a test gives its own values, a pixel holds column + 10 * row + 100 *
 * band. Block edits go straight through IRasterEdit or IRawBlocks. Transactional edits need
 * Enable, then Begin, before SetPixelValue or CopyFrom is accepted, and End, Discard, Undo or
 * Commit decide what becomes of them. Many tests read back through a second raster or the dataset
 * itself, because edits are written to the shared bands.
 */
#include <fstream>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

Variant arrayOf(const std::vector<int32_t>& numbers) {
    // The lower bound is 0, so the index given to SafeArrayPutElement is also the position in the
    // vector.
    const SAFEARRAYBOUND bound{uint32_t(numbers.size()), 0};
    Variant value;
    value.parray = SafeArrayCreate(VT_I4, 1, &bound);
    value.vt = VT_ARRAY | VT_I4;
    for (int32_t i = 0; i < int32_t(numbers.size()); ++i) SafeArrayPutElement(value.parray, &i, &numbers[size_t(i)]);
    return value;
}

// Fails to read and to write, and counts the attempts to write.
class BrokenBand : public ComObject<BrokenBand, IRasterBand, IRawPixels, IRasterTransaction> {
public:
    HRESULT HasTable(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT HasStatistics(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT HasColormap(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT get_Statistics(IRasterStatistics**) override { return E_NOTIMPL; }
    HRESULT get_Histogram(IRasterHistogram**) override { return E_NOTIMPL; }
    HRESULT get_Colormap(IRasterColormap**) override { return E_NOTIMPL; }
    HRESULT get_AttributeTable(ITable**) override { return E_NOTIMPL; }
    HRESULT get_ContrastTable(IUnknown**) override { return E_NOTIMPL; }
    HRESULT put_ContrastTable(IUnknown*) override { return E_NOTIMPL; }
    HRESULT get_DescriptorTable(IUnknown**) override { return E_NOTIMPL; }
    HRESULT get_ClassNames(IStringArray**) override { return E_NOTIMPL; }
    // Succeeds with a null dataset, so whoever asks must cope with a band that belongs to no
    // dataset.
    HRESULT get_RasterDataset(IRasterDataset** dataset) override { *dataset = nullptr; return S_OK; }
    HRESULT get_RepresentationType(rstRepresentationType*) override { return E_NOTIMPL; }
    HRESULT put_RepresentationType(rstRepresentationType) override { return E_NOTIMPL; }
    HRESULT get_Bandname(BSTR*) override { return E_NOTIMPL; }
    HRESULT put_DirectlyOpened(VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT get_DirectlyOpened(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT CreatePixelBlock(IPnt*, IPixelBlock**) override { return E_NOTIMPL; }
    // With readFailure set to S_OK the call succeeds but leaves the pixel block as it was. That is
    // enough to let an edit go on to its write.
    HRESULT Read(IPnt*, IPixelBlock*) override { return readFailure; }
    // Counts the attempt before failing, so a test can tell a write that was refused from one that
    // was not tried.
    HRESULT Write(IPnt*, IPixelBlock*) override { ++writes; return STG_E_MEDIUMFULL; }
    HRESULT AcquireCache(IUnknown**) override { return E_NOTIMPL; }
    HRESULT ReturnCache(IUnknown*, int32_t*) override { return E_NOTIMPL; }
    HRESULT get_NumCacheRefs(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_UndoLevels(int32_t value) override { levels = value; return S_OK; }
    HRESULT Commit() override { return S_OK; }
    HRESULT Start() override { return S_OK; }
    HRESULT End() override { return S_OK; }
    HRESULT Undo(int32_t, int32_t* done) override { *done = 0; return S_OK; }
    HRESULT get_UndoLevels(int32_t* value) override { *value = levels; return S_OK; }
    HRESULT readFailure = STG_E_ACCESSDENIED;
    int32_t writes = 0, levels = 0;
};

}

TEST(BasicRasterEdit, WritesConvertedBlocks) {
    const auto dataset = makeDataset({.columns = 3, .rows = 1, .bands = 2});
    const auto raster = fullRaster(dataset.get());
    Variant before, after;
    // Reads the pixel before the edit, so that a value kept from this read would show up as a
    // stale result in the second GetPixelValue.
    query<IRaster2>(raster)->GetPixelValue(0, 1, 0, before.Out());
    const auto edit = query<IRasterEdit>(raster);
    // The block has 2 planes of 3 by 1 pixels and starts at column 1, so its third column falls
    // outside the raster and is dropped. Values are clamped to the 8-bit range, 300 to 255 and -5
    // to 0, and NAN becomes NoData.
    ASSERT_EQ(edit->Write(makePnt(1, 0).get(), makeBlock(2, 3, 1, rstPixelS16, {300, NAN, 1, 8, -5, 1}).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 255 . | 100 8 0");
    query<IRaster2>(raster)->GetPixelValue(0, 1, 0, after.Out());
    EXPECT_EQ(double(after), 255);  // not what was read before

    EXPECT_LT(edit->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelS16, {9}).get()), 0);  // a band is missing
    // Erase takes only the place and size from the block here: pixel (0, 0) turns into NoData in
    // both bands, and its neighbours keep what Write stored.
    ASSERT_EQ(edit->Erase(makePnt(0, 0).get(), makeBlock(2, 1, 1, rstPixelU8).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), ". 255 . | . 8 0");
}

TEST(BasicRasterEdit, IsEditableOnlyUnchanged) {
    const auto raster = makeRaster({.columns = 4, .rows = 4});
    const auto edit = query<IRasterEdit>(raster);
    VARIANT_BOOL can = VARIANT_FALSE;
    EXPECT_EQ(edit->CanEdit(&can), S_OK);
    EXPECT_EQ(can, VARIANT_TRUE);
    // One column fewer over the same extent means that cells and stored pixels no longer coincide.
    query<IRasterProps>(raster)->put_Width(3);
    EXPECT_EQ(edit->CanEdit(&can), S_FALSE);
    EXPECT_EQ(can, VARIANT_FALSE);
    // The width is restored first, so that the pixel type is the only difference left and must be
    // enough to prevent editing.
    query<IRasterProps>(raster)->put_Width(4);
    query<IRasterProps>(raster)->put_PixelType(rstPixelF32);
    EXPECT_EQ(edit->CanEdit(&can), S_FALSE);
}

TEST(BasicRasterEdit, PassesStorageBlocksToItsBands) {
    const auto raster = makeRaster({.columns = 2, .rows = 1, .bands = 3});
    const auto blocks = query<IRawBlocks>(raster);
    const auto block = makeBlock(3, 2, 1, rstPixelU8);
    ASSERT_EQ(blocks->ReadBlock(0, 0, 0, block.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), "0 1 | 100 101 | 200 201");
    // Plane n of the block goes to band n, and the values fill one plane after the other: 1 and 2
    // go to the first band, 5 and 6 to the third.
    ASSERT_EQ(blocks->WriteBlock(0, 0, 0, makeBlock(3, 2, 1, rstPixelU8, {1, 2, 3, 4, 5, 6}).get()), S_OK);
    EXPECT_EQ(pixels(raster.get()), "1 2 | 3 4 | 5 6");
    EXPECT_EQ(blocks->ReadBlock(0, 0, 1, block.get()), E_INVALIDARG);
    EXPECT_EQ(blocks->ReadBlock(0, 0, 0, makeBlock(2, 2, 1, rstPixelU8).get()), E_INVALIDARG);  // too few planes
}

TEST(BasicRasterEdit, NeverWritesOverPixelsItCouldNotRead) {
    ComPtr<IRaster> raster;
    HxCreateInstance(CLSID_Raster, raster);
    const auto band = makeObject<BrokenBand>();
    query<IRasterPrivate>(raster)->put_Update(VARIANT_FALSE);
    query<IRasterBandCollection>(raster)->AppendBand(band.get());
    // The band offers no IRasterProps from which a pixel type could be taken, so it is set by
    // hand.
    query<IRasterProps>(raster)->put_PixelType(rstPixelU8);
    const auto edit = query<ITransactionalRasterEdit>(raster);
    edit->Enable(1);
    edit->Begin();
    // Setting one pixel first reads the pixels around it. If that read fails, its error must come
    // back and nothing may be written, or the neighbours would be overwritten with undefined
    // values.
    EXPECT_EQ(edit->SetPixelValue(0, 0, Variant(1)), STG_E_ACCESSDENIED);
    EXPECT_EQ(band->writes, 0);
    band->readFailure = S_OK;
    // Now that the read succeeds, the write is attempted, and its own error code reaches the
    // caller unchanged.
    EXPECT_EQ(edit->SetPixelValue(0, 0, Variant(1)), STG_E_MEDIUMFULL);
}

TEST(BasicRasterEdit, EditsSinglePixelsWithUndo) {
    const auto raster = makeRaster({.columns = 3, .rows = 2, .bands = 2, .type = rstPixelS16});
    // One NoData value for each band, so that the test can see whether an edit uses the value of
    // the right band.
    query<IRasterProps>(raster)->put_NoDataValue(arrayOf({-1, -2}));
    const auto edit = query<ITransactionalRasterEdit>(raster);
    // Begin needs Enable first. The number given to Enable must be positive; repeating the call
    // with the same number is harmless, but a different number is refused while editing is
    // enabled.
    EXPECT_EQ(edit->Begin(), E_PENDING);
    EXPECT_EQ(edit->Enable(0), E_INVALIDARG);
    ASSERT_EQ(edit->Enable(3), S_OK);
    EXPECT_EQ(edit->Enable(3), S_OK);
    EXPECT_EQ(edit->Enable(4), E_FAIL);
    EXPECT_EQ(edit->SetPixelValue(1, 0, Variant(1)), E_PENDING);  // between Begin and End alone

    const std::string before = "0 1 2 / 10 11 12 | 100 101 102 / 110 111 112";
    ASSERT_EQ(edit->Begin(), S_OK);
    // A single value goes to every band. Unlike Write, which clamps, this drops the fraction and
    // wraps round: 40000.7 becomes 40000, and 40000 - 65536 = -25536.
    ASSERT_EQ(edit->SetPixelValue(1, 0, Variant(40000.7)), S_OK);
    edit->End();
    EXPECT_EQ(pixels(raster.get()), "0 -25536 2 / 10 11 12 | 100 -25536 102 / 110 111 112");
    edit->Begin();
    ASSERT_EQ(edit->SetPixelValue(1, 0, Variant(NAN)), S_OK);
    // An array must have one element for each band, and an empty variant is no value. Both calls
    // fail without changing pixel (0, 0), as the block read below shows.
    EXPECT_EQ(edit->SetPixelValue(0, 0, arrayOf({7})), E_INVALIDARG);
    EXPECT_EQ(edit->SetPixelValue(0, 0, Variant()), E_FAIL);
    edit->End();
    const auto block = makeBlock(2, 3, 2, rstPixelS16);
    ASSERT_EQ(raster->Read(makePnt(0, 0).get(), block.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), "0 . 2 / 10 11 12 | 100 . 102 / 110 111 112");
    // The text shows a dot for either band, so the stored numbers are compared too: NAN was
    // written as -1 in the first band and as -2 in the second.
    EXPECT_EQ(planeOf(block.get(), 0).as<int16_t>()[1], -1);
    EXPECT_EQ(planeOf(block.get(), 1).as<int16_t>()[1], -2);

    int32_t done = 0;
    // Each pair of Begin and End is one step, so two steps lead back to the original pixels. The
    // refused calls in the second pair add no step of their own.
    EXPECT_EQ(edit->Undo(2, &done), S_OK);
    EXPECT_EQ(done, 2);
    EXPECT_EQ(pixels(raster.get()), before);
    // Redo repeats the oldest undone step first, which brings back -25536 and not the later
    // NoData.
    EXPECT_EQ(edit->Redo(1, &done), S_OK);
    EXPECT_EQ(pixels(raster.get(), 1, 0, 1, 1), "-25536 | -25536");
}

TEST(BasicRasterEdit, DiscardsAndCommits) {
    const auto dataset = makeDataset({.columns = 2, .rows = 1, .bands = 2});
    const auto raster = fullRaster(dataset.get());
    const auto edit = query<ITransactionalRasterEdit>(raster);
    edit->Enable(5);
    edit->Begin();
    edit->SetPixelValue(0, 0, Variant(9));
    ComPtr<IEnvelope> dirty;
    edit->GetDirtyExtent(&dirty);
    // Only the first two numbers, the left and bottom of the extent, are compared. Pixel (0, 0) of
    // this one-row raster begins at the origin.
    EXPECT_EQ(extentText(dirty.get()).substr(0, 3), "0 0");
    // Discard takes back the edits since Begin and also closes the edit, so another Begin is
    // needed before the next SetPixelValue.
    ASSERT_EQ(edit->Discard(), S_OK);
    EXPECT_EQ(edit->SetPixelValue(0, 0, Variant(9)), E_PENDING);  // would reach the dataset without undo
    EXPECT_EQ(pixels(raster.get()), "0 1 | 100 101");

    edit->Begin();
    edit->SetPixelValue(1, 0, Variant(9));
    edit->End();
    EXPECT_EQ(pixels(dataset.get()), "0 9 | 100 9");  // every raster over the bands sees pending edits
    ASSERT_EQ(edit->Commit(), S_OK);
    // Commit comes before Disable, and the last comparison checks that disabling does not take
    // committed edits back.
    ASSERT_EQ(edit->Disable(), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 9 | 100 9");
}

TEST(BasicRasterEdit, ShowsPendingEditsAtLowerResolution) {
    const auto raster = makeRaster({.columns = 8, .rows = 4, .value = [](int32_t, int32_t, int32_t) { return 0; }});
    const auto edit = query<ITransactionalRasterEdit>(raster);
    edit->Enable(1);
    edit->Begin();
    // At half the resolution a cell covers 2 by 2 pixels. The middle of cell (1, 0) is at 1.5 * 2
    // = 3 and 0.5 * 2 = 1, which is pixel (3, 1).
    edit->SetPixelValue(3, 1, Variant(7));  // the middle pixel of cell (1, 0)
    // Cell (2, 1) covers columns 4 and 5 of rows 2 and 3 and shows pixel (5, 3), so the 8 must not
    // appear in the smaller picture.
    edit->SetPixelValue(4, 2, Variant(8));  // not the one that is shown
    edit->End();
    query<IRasterProps>(raster)->put_Width(4);
    query<IRasterProps>(raster)->put_Height(2);
    EXPECT_EQ(pixels(raster.get()), "0 7 0 0 / 0 0 0 0");
}

TEST(BasicRasterEdit, ShowsPixelsInPlaceWhereCellsDoNotFit) {
    const auto dataset = makeDataset({.columns = 6, .rows = 1});
    const auto whole = fullRaster(dataset.get()), raster = fullRaster(dataset.get());
    query<IRasterPrivate>(raster)->put_Resampling(VARIANT_FALSE);
    // Six columns shown in four cells give 1.5 pixels for each cell, so cells and pixels share few
    // borders.
    query<IRasterProps>(raster)->put_Width(4);
    const std::string before = pixels(raster.get());
    const auto edit = query<ITransactionalRasterEdit>(whole);
    edit->Enable(1);
    edit->Begin();
    // Pixel 0 already holds 0, so the data stay the same and only the fact that an edit is pending
    // differs. The picture read through the other raster must not shift because of it.
    ASSERT_EQ(edit->SetPixelValue(0, 0, Variant(0)), S_OK);
    EXPECT_EQ(pixels(raster.get()), before);
}

TEST(BasicRasterEdit, PastesOnItsOwnCells) {
    const auto raster = makeRaster(
        {.columns = 10, .rows = 20, .bands = 2, .cellSize = 10, .cellHeight = 5, .value = [](int32_t, int32_t, int32_t) { return 0; }});
    const auto source = makeRaster(
        {.columns = 33, .rows = 67, .bands = 2, .left = 14, .bottom = 21, .value = [](int32_t, int32_t, int32_t band) {
             return 7 + band;
         }});
    const auto edit = query<ITransactionalRasterEdit>(raster);
    edit->Enable(1);
    EXPECT_EQ(edit->CopyFrom(source.get()), E_PENDING);
    edit->Begin();
    EXPECT_EQ(edit->CopyFrom(makeRaster().get()), E_INVALIDARG);  // one band
    // The speck is 1 unit wide and high, a small part of a cell of 10 by 5, and is refused because
    // it does not amount to a cell of the target.
    const auto speck = makeRaster({.columns = 1, .rows = 1, .bands = 2, .left = 14});
    EXPECT_EQ(edit->CopyFrom(speck.get()), E_INVALIDARG);
    EXPECT_EQ(pixels(speck.get()), "0 | 100");  // left as it was
    // Pasting also changes the source raster: it is aligned with the cells of the target, as the
    // checks of its extent and size below show.
    ASSERT_EQ(edit->CopyFrom(source.get()), S_OK);
    edit->End();

    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    const auto properties = query<IRasterProps>(source);
    properties->get_Extent(&extent);
    properties->get_Width(&columns);
    properties->get_Height(&rows);
    // The source covered 14 to 47 across and 21 to 88 upwards. With cells of 10 by 5 its edges
    // move to 10, 50, 20 and 90.
    EXPECT_EQ(extentText(extent.get()), "10 20 50 90");
    // Packs both counts into one number: (50 - 10) / 10 = 4 columns and (90 - 20) / 5 = 14 rows
    // give 414.
    EXPECT_EQ(columns * 100 + rows, 414);
    const std::vector<double> values = readPixels(raster.get());
    for (int32_t i = 0; i < 400; ++i) {
        // The values come band by band and row by row, with 10 * 20 = 200 in each band. Rows count
        // from the top at 100, so the pasted area from 90 down to 20 is rows 2 to 15.
        const int32_t band = i / 200, row = i % 200 / 10, column = i % 10;
        const bool inside = column >= 1 && column < 5 && row >= 2 && row < 16;
        ASSERT_EQ(values[size_t(i)], inside ? 7 + band : 0) << column << ' ' << row;
    }
}

TEST(BasicRasterEdit, PastesFromAnotherReference) {
    const auto raster = makeRaster({.columns = 10,
                                    .rows = 10,
                                    .left = 500000,
                                    .bottom = 5000000,
                                    .cellSize = 1000,
                                    .wkid = 32632,
                                    .value = [](int32_t, int32_t, int32_t) { return 0; }});
    // Around 9.06 E, 45.2 N: at 504715, 5005175.
    const auto source = makeRaster(
        {.columns = 20, .rows = 20, .left = 9.05, .bottom = 45.19, .cellSize = 0.001, .wkid = 4326, .value = [](int32_t, int32_t, int32_t) {
             return 7;
         }});
    const auto edit = query<ITransactionalRasterEdit>(raster);
    edit->Enable(1);
    edit->Begin();
    ASSERT_EQ(edit->CopyFrom(source.get()), S_OK);
    // The top of the raster is at 5010000, so the point lies 4.7 cells from the left and 4.8 cells
    // from the top, in cell (4, 4). The first cells of the top row are kilometres away and must
    // stay 0.
    EXPECT_EQ(pixels(raster.get(), 4, 4, 1, 1), "7");
    EXPECT_EQ(pixels(raster.get(), 0, 0, 3, 1), "0 0 0");
}

TEST(BasicRasterEdit, PastesNothingRoundTheScene) {
    const auto seven = [](int32_t, int32_t, int32_t) { return 7; };
    const auto half = [](int32_t, int32_t, int32_t) { return 0.5; };  // not a value of the pasted type
    const auto turned = makeDataset({.columns = 20, .rows = 20, .value = seven});
    const auto rotation = create<IPolynomialXform>(CLSID_PolynomialXform);
    const auto from = create<IPointCollection>(CLSID_Multipoint), to = create<IPointCollection>(CLSID_Multipoint);
    // Three pairs of points fix a transformation of first order. (1, 0) goes to (31, 6) and (0, 1)
    // to (29, 6), which turns the scene by 45 degrees and doubles its area.
    for (const WKSPoint& point : {WKSPoint{0, 0}, {1, 0}, {0, 1}}) {
        from->AddPoint(makePoint(point.x, point.y).get());
        to->AddPoint(makePoint(30 + point.x - point.y, 5 + point.x + point.y).get());
    }
    ASSERT_EQ(rotation->DefineFromControlPoints(from.get(), to.get(), 1), S_OK);
    // The transformation is stored before fullRaster opens the dataset below, so the scene starts
    // out turned.
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(turned)->AlterGeodataXform(rotation.get()), S_OK);

    // The area is the number of map cells that the scene should cover. The turned one has 20 * 20
    // * 2 = 800, and that of the next zone 40 * 40 = 1600 cells of equal size. A cell of the world
    // map is 360 / 60 = 6 degrees wide, so 24 degrees across and about as many upwards make 4 * 4
    // = 16.
    const struct { const char* what; ComPtr<IRaster> map, scene; double area; } cases[] = {
        {"turned", makeRaster({.columns = 60, .rows = 60, .type = rstPixelF32, .value = half}), fullRaster(turned.get()), 800},
        {"of the next zone",
         makeRaster({.columns = 60, .rows = 60, .type = rstPixelF32, .left = 734000, .bottom = 4985000, .cellSize = 100, .wkid = 32632,
                     .value = half}),
         makeRaster({.columns = 40, .rows = 40, .left = 262000, .bottom = 4986000, .cellSize = 100, .wkid = 32633, .value = seven}), 1600},
        {"over the edge of the world",
         makeRaster({.columns = 60, .rows = 60, .type = rstPixelF32, .left = -20037508, .bottom = -20037508, .cellSize = 667916.94,
                     .wkid = 3857, .value = half}),
         makeRaster({.columns = 24, .rows = 24, .left = 168, .bottom = -12, .wkid = 4326, .value = seven}), 16}};
    for (const auto& [what, map, scene, area] : cases) {
        const auto edit = query<ITransactionalRasterEdit>(map);
        edit->Enable(1);
        edit->Begin();
        ASSERT_EQ(edit->CopyFrom(scene.get()), S_OK) << what;
        const std::vector<double> values = readPixels(map.get());
        const auto pasted = std::ranges::count(values, 7);
        // The tolerance of a fiftieth allows for cells along slanted edges. For the smallest case
        // it is 0.32, so exactly 16 cells are required.
        EXPECT_NEAR(double(pasted), area, area / 50) << what;
        // Each remaining cell must still hold 0.5. NoData or a fill value from the corners of the
        // scene's bounding box would lower this count.
        EXPECT_EQ(std::ranges::count(values, 0.5), 3600 - pasted) << what;
    }
}

TEST(BasicRasterEdit, PastesGapsAcrossThe180thMeridian) {
    const auto map = makeRaster({.columns = 36, .rows = 1, .left = -180, .cellSize = 10, .wkid = 4326});
    const auto edit = query<ITransactionalRasterEdit>(map);
    edit->Enable(1);
    edit->Begin();
    // The scene runs from 170 to 210 degrees. Its first pixel lands in the last column, 35, and
    // the other three continue in columns 0 to 2.
    const auto scene = makeRaster({.columns = 4, .rows = 1, .values = {6, 7, NAN, 9}, .left = 170, .cellSize = 10, .wkid = 4326});
    ASSERT_EQ(edit->CopyFrom(scene.get()), S_OK);
    // The gap replaces the 1 that column 1 held with NoData. Columns 3 and 34, next to the pasted
    // pixels, keep their own numbers.
    EXPECT_EQ(pixels(map.get(), 0, 0, 4, 1) + ", " + pixels(map.get(), 34, 0, 2, 1), "7 . 9 3, 34 6");
}

namespace {

// Corner and cell size are not round numbers, so that every position is computed with a rounding error.
const RasterSpec oddGrid{.columns = 60,
                         .rows = 40,
                         .bands = 2,
                         .type = rstPixelS16,
                         .left = 1234567.89,
                         .bottom = 765432.1,
                         .cellSize = 300.04,
                         .value = [](int32_t column, int32_t row, int32_t band) { return column + 100 * row + 10000 * band; }};

struct Begun {  // edits are possible through this raster
    // Enable must come before Begin. The edit is not ended here, so the tests that use this read
    // pixels while it is still open.
    explicit Begun(IRaster* raster) : edit(query<ITransactionalRasterEdit>(raster)) { edit->Enable(5), edit->Begin(); }
    ComPtr<ITransactionalRasterEdit> edit;
};

// Limits a raster to some of the dataset's cells.
void cut(IRaster* raster, int32_t left, int32_t top, int32_t columns, int32_t rows) {
    const auto properties = query<IRasterProps>(raster);
    // Rows count from the top but coordinates from the bottom: with top = 5 the upper edge lies 40
    // - 5 = 35 cells above the bottom of the grid.
    const double cell = oddGrid.cellSize, x = oddGrid.left + left * cell, y = oddGrid.bottom + (oddGrid.rows - top) * cell;
    properties->put_Width(columns);
    properties->put_Height(rows);
    properties->put_Extent(makeEnvelope(x, y - rows * cell, x + columns * cell, y).get());
}

}

TEST(BasicRasterEdit, ReadsEveryBlockInPlaceWhileEditsArePending) {
    const auto raster = makeRaster(oddGrid);
    const Begun begun(raster.get());
    // Edits the last pixel. The loops stop before the last row and column, so every pixel they
    // compare must have its original value.
    ASSERT_EQ(begun.edit->SetPixelValue(59, 39, Variant(-1)), S_OK);
    for (int32_t row = 0; row < 39; ++row)
        for (int32_t column = 0; column < 59; ++column)
            ASSERT_THAT(readPixels(raster.get(), column, row, 1, 1), testing::ElementsAre(column + 100 * row, column + 100 * row + 10000));
}

TEST(BasicRasterEdit, EditsAndPastesWhereTheRasterStands) {
    const auto dataset = makeDataset(oddGrid);
    const auto part = fullRaster(dataset.get()), whole = fullRaster(dataset.get());
    cut(part.get(), 7, 5, 20, 10);
    const Begun begun(part.get());
    // The part begins at column 7 and row 5 of the dataset, so its pixel (3, 2) is pixel (10, 7)
    // there, where 710 stood between 709 and 711.
    ASSERT_EQ(begun.edit->SetPixelValue(3, 2, Variant(-1)), S_OK);
    // This would be pixel (6, 5) of the dataset, which exists but lies outside the part. The call
    // succeeds without effect, and 506 remains.
    ASSERT_EQ(begun.edit->SetPixelValue(-1, 0, Variant(-1)), S_OK);  // outside the raster
    EXPECT_EQ(pixels(whole.get(), 9, 7, 3, 1), "709 -1 711 | 10709 -1 10711");
    EXPECT_EQ(pixels(whole.get(), 6, 5, 1, 1), "506 | 10506");
    VARIANT_BOOL dirty = VARIANT_FALSE;
    EXPECT_EQ(begun.edit->IsDirty(3, 2, 3, 2, &dirty), S_OK);
    EXPECT_TRUE(dirty);
    // IsDirty counts from the corner of the part as well, so the dataset's position of the edited
    // pixel is not reported as dirty.
    EXPECT_EQ(begun.edit->IsDirty(10, 7, 10, 7, &dirty), S_OK);
    EXPECT_FALSE(dirty);

    RasterSpec patch = oddGrid;
    patch.columns = patch.rows = 1;
    patch.left += 30 * patch.cellSize;
    patch.bottom += 30 * patch.cellSize;  // row 9
    patch.value = [](int32_t, int32_t, int32_t) { return -7; };
    // Moves the raster while the edit is open. The paste must follow the new position, columns 20
    // to 39 and rows 5 to 14, which includes the patch at (30, 9).
    cut(part.get(), 20, 5, 20, 10);
    ASSERT_EQ(begun.edit->CopyFrom(makeRaster(patch).get()), S_OK);
    EXPECT_EQ(pixels(whole.get(), 29, 9, 3, 1), "929 -7 931 | 10929 -7 10931");
}

// The centres of its cells lie on the tiles' borders, where rounding puts them on either side.
TEST(BasicRasterEdit, TilesHalfACellOffFillTheirPlace) {
    for (const double corner : {0.0, -1234567.89, 4000000 + 1 / 3.0})
        for (const double cell : {1.0, 0.1, 300.04}) {
            const auto raster = makeRaster({.columns = 8, .rows = 8, .left = corner, .bottom = corner, .cellSize = cell});
            const Begun begun(raster.get());
            for (const int32_t x : {0, 3})
                for (const int32_t y : {0, 3})
                    ASSERT_EQ(begun.edit->CopyFrom(makeRaster({.columns = 3,
                                                               .rows = 3,
                                                               .left = corner + (x + 0.5) * cell,
                                                               .bottom = corner + (y + 0.5) * cell,
                                                               .cellSize = cell,
                                                               .value = [=](int32_t column, int32_t row, int32_t) {
                                                                   // Here y counts upwards, so the tiles with y = 3 are
                                                                   // the upper ones and hold the tens 0 to 2, while
                                                                   // those with y = 0 hold 3 to 5. Together the four
                                                                   // tiles form one sequence in which a gap or an
                                                                   // overlap would be visible.
                                                                   return 100 + x + column + 10 * (3 - y + row);
                                                               }})
                                                       .get()),
                              S_OK);
            // A shift of half a cell is settled to the right and downwards for every corner and
            // cell size: the tiles fill columns 1 to 6 and rows 2 to 7.
            EXPECT_EQ(pixels(raster.get(), 0, 1, 8, 7),
                      "10 11 12 13 14 15 16 17 / 20 100 101 102 103 104 105 27 / 30 110 111 112 113 114 115 37 / "
                      "40 120 121 122 123 124 125 47 / 50 130 131 132 133 134 135 57 / 60 140 141 142 143 144 145 67 / "
                      "70 150 151 152 153 154 155 77")
                << corner << ' ' << cell;
        }
    // A rounded cell size makes it a little wider than seven cells, and eight centres lie on it.
    const auto raster = makeRaster({.columns = 9, .rows = 1});
    const Begun begun(raster.get());
    const std::vector<double> values{100, 101, 102, 103, 104, 105, 106};
    const auto wide = makeRaster({.columns = 7, .rows = 1, .values = values, .left = 0.4986, .cellSize = 1.0001, .cellHeight = 1});
    ASSERT_EQ(begun.edit->CopyFrom(wide.get()), S_OK);
    // The ends are compared: 100 to 102 stand in columns 0 to 2, but 106 stands in column 7, so
    // seven values are spread over eight columns. Column 8 keeps its own 8.
    EXPECT_EQ(pixels(raster.get(), 0, 0, 3, 1), "100 101 102");
    EXPECT_EQ(pixels(raster.get(), 6, 0, 3, 1), "105 106 8");
}

TEST(BasicRasterEdit, EditsEachOfSeveralDatasetsInPlace) {
    RasterSpec spec = oddGrid;
    spec.columns = 4, spec.rows = 1, spec.bands = 1;
    const auto raster = makeRaster(spec);
    // The neighbour begins two cells further right, so the two bands overlap in two columns and
    // together span six.
    spec.left += 2 * spec.cellSize;
    const auto neighbour = makeDataset(spec);
    query<IRasterBandCollection>(raster)->AppendBands(query<IRasterBandCollection>(neighbour).get());
    // Extends the raster to the extent of both datasets, and cells without data in one band read
    // as NoData there.
    query<IRasterDefaultProps>(raster)->ResetToDefault();
    ASSERT_EQ(pixels(raster.get()), "0 1 2 3 . . | . . 0 1 2 3");
    const Begun begun(raster.get());
    // Column 3 of the raster is column 3 of the first dataset but column 1 of the second, so each
    // band needs its own offset.
    ASSERT_EQ(begun.edit->SetPixelValue(3, 0, Variant(-1)), S_OK);
    EXPECT_EQ(pixels(raster.get()), "0 1 2 -1 . . | . . 0 -1 2 3");
}

TEST(BasicRasterEdit, RefreshStoresTheEditsOfSeveralFiles) {
    const TemporaryFolder folder;
    const auto first = makeFile(folder / "a.bil", {.columns = 2, .rows = 1}, L"BIL");
    const auto second = makeFile(folder / "b.bil", {.columns = 2, .rows = 1}, L"BIL");
    const auto raster = fullRaster(first.get());
    check(query<IRasterBandCollection>(raster)->AppendBands(query<IRasterBandCollection>(second).get()));
    const auto edit = query<IRasterEdit>(raster);
    // Letters serve as pixel values because each 8-bit pixel is one byte of the file, which can
    // then be read as text.
    check(edit->Write(makePnt(0, 0).get(), makeBlock(2, 2, 1, rstPixelU8, {'a', 'b', 'c', 'd'}).get()));
    // Both datasets are still held when the files are read, so Refresh itself must have brought
    // the pixels to disk.
    ASSERT_EQ(edit->Refresh(), S_OK);
    for (const auto& [name, expected] : {std::pair("a.bil", "ab"), {"b.bil", "cd"}}) {
        std::string bytes;
        std::ifstream(folder / name) >> bytes;
        EXPECT_EQ(bytes, expected);
    }
}

TEST(BasicRasterEdit, RefusesToEditResampledPixels) {
    const struct { const char* what; std::function<void(IRasterProps*)> change; } cases[] = {
        {"half the resolution", [](IRasterProps* raster) { raster->put_Width(4), raster->put_Height(4); }},
        {"half a cell away", [](IRasterProps* raster) { raster->put_Extent(makeEnvelope(500500, 5000000, 508500, 5008000).get()); }},
        {"projected", [](IRasterProps* raster) {
            // The numbers of the extent and the size stay the same, and only the zone differs, so
            // the pixels must be projected to be shown.
            raster->put_SpatialReference(spatialReference(32633).get());
            raster->put_Width(8), raster->put_Height(8);
            raster->put_Extent(makeEnvelope(500000, 5000000, 508000, 5008000).get());
        }}};
    for (const auto& [what, change] : cases) {
        // Each case gets a new dataset, so that an edit let through in one case could not affect
        // the next.
        const auto dataset = makeDataset({.columns = 8, .rows = 8, .left = 500000, .bottom = 5000000, .cellSize = 1000, .wkid = 32632});
        const auto raster = fullRaster(dataset.get());
        change(query<IRasterProps>(raster).get());
        const Begun begun(raster.get());
        EXPECT_EQ(begun.edit->SetPixelValue(1, 1, Variant(7)), E_INVALIDARG) << what;
        // The pasted raster has the reference, cell size and alignment of the dataset, so only the
        // state of the target can be the reason for the refusal.
        EXPECT_EQ(begun.edit->CopyFrom(makeRaster({.left = 501000, .bottom = 5001000, .cellSize = 1000, .wkid = 32632}).get()),
                  E_INVALIDARG)
            << what;
        EXPECT_EQ(pixels(dataset.get()), pixels(makeDataset({.columns = 8, .rows = 8}).get())) << what;
    }
}

}
