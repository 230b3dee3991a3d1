/*
 * Tests the life of a block from its first pass to the output, and the parameters, masks and
 * rasters that an operation reads on the way. Most tests bind a set of arguments to a
 * SpreadOperation, give it a grid with describe and then call either single methods or whole
 * passes through operate. ScriptedOperation and TakenRaster replace the computation and the
 * storage where a test needs a certain status. The last test puts the parts together: several
 * threads exchange strips until nothing changes, two processes write the blocks, and the result
 * has to equal that of the whole region computed in one piece.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <csignal>
#include <fstream>
#include <mutex>
#include <optional>
#include "functions/operations/TestOperation.h"
#include "paths/Opening.h"
#include "pixelops/ArrayElements.h"
#include "raster/BasicRaster.h"

extern char** environ;

inline namespace tessarin {

namespace {

using namespace testing_support;
using testing::ElementsAre;

// Objects that are loaded from a stream are made by their class, so loadOperation depends on this
// registration.
const RegisterClass<SpreadOperation> registration{CLSID_SpreadOperation, L"SpreadOperation"};

ComPtr<IPropertySet> makeSet(NamedValues values) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    for (const auto& [name, value] : values) check(set->SetProperty(BString(name), value));
    return set;
}

struct Outcome {
    HRESULT code = S_OK;
    Variant values;
    // Gives an empty value when the pass returned no set or the set lacks the name, so a test can
    // ask for a result after a failure as well.
    Variant operator[](const wchar_t* name) const {
        Variant value;
        if (const auto set = query<IPropertySet>(values.Object())) set->GetProperty(BString(name), value.Out());
        return value;
    }
};

// Checks the making of the arguments but not the status of the pass, as many tests expect a
// failure and compare the code themselves.
Outcome operate(IBellmanOperation* operation, const wchar_t* pass, NamedValues values) {
    const auto set = makeSet(values);
    check(set->SetProperty(L"Pass"_bstr, Variant(pass)));
    Outcome outcome;
    outcome.code = operation->Operate(set.get(), 0, outcome.values.Out());
    return outcome;
}

// Cells of one unit with the lower left corner at 0, 0. Rows count from the top, but shapes in the
// tests have y upwards: in a grid of two rows, y from 1 to 2 is row 0.
ComPtr<IRasterInfo> describe(int32_t columns, int32_t rows, int32_t tile) {
    const auto info = create<IRasterInfo>(CLSID_RasterInfo);
    const auto extent = create<IEnvelope>(CLSID_Envelope);
    check(extent->PutCoords(0, 0, columns, rows));
    check(info->put_Extent(extent.get()));
    check(info->put_CellSize(makePnt(1, 1).get()));
    check(info->put_BandCount(1));
    check(info->put_PixelType(rstPixelS32));
    check(info->put_BlockWidth(tile));
    check(info->put_BlockHeight(tile));
    return info;
}

// Column, row, width and height as the block holds them, border included: the block for cells 0 to
// 7 reads "-1 -1 10 10".
std::string extentOf(IUnknown* block) {
    int32_t column = 0, row = 0, width = 0, height = 0;
    need<IBellmanBlock>(ComPtr(block))->GetExtent(&column, &row, &width, &height);
    std::ostringstream text;
    text << column << ' ' << row << ' ' << width << ' ' << height;
    return text.str();
}

// A missing list and an empty one both give no texts. Where the difference matters, the test has
// to look at the object itself.
std::vector<std::string> extentsOf(const Variant& list) {
    std::vector<std::string> texts;
    const auto array = query<IArray>(list.Object());
    int32_t count = 0;
    if (array) array->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        check(array->get_Element(i, &element));
        texts.push_back(extentOf(element.get()));
    }
    return texts;
}

// Reports one changed cell and does nothing else.
class ScriptedOperation final : public SpreadOperation {
public:
    // The position of the changed cell within the block with its border, so 0 to 9 for the blocks
    // of 8 by 8 used here. A negative x reports no change.
    int32_t x = -1, y = -1;
    HRESULT iterateStatus = S_OK, completeStatus = S_OK;

protected:
    HRESULT Initialize(IPropertySet* pass, IBellmanBlock** block) override { return CreateBlock(pass, 7, rstPixelS32, 1, block); }
    HRESULT Iterate(IPropertySet*, IBellmanBlock*, IArray*, int32_t* changes, IPropertySet*) override {
        if (x >= 0) ComputeChangeInfo(changes, x, y, 10, 10, true);
        return iterateStatus;
    }
    HRESULT Complete(IPropertySet*, IBellmanBlock*, IArray*) override { return completeStatus; }
};

// Follows one block file through its passes: it appears with Initialization, outlives a Completion
// that fails, goes with one that succeeds, and its folder goes with Done. The steps build on each
// other, since they share the path and the folder.
TEST(BlockPasses, KeepABlockUntilItIsWritten) {
    const TemporaryFolder folder;
    const auto operation = makeObject<ScriptedOperation>();
    operation->m_rasterInfo = describe(16, 16, 8);
    const Variant session(String(folder.path().wstring()));
    const auto start = [&](int32_t x, int32_t y) {
        operation->x = x;
        operation->y = y;
        return operate(
            operation.get(), L"initialization",
            {{L"DCSessionDir", session}, {L"Column", Variant(0)}, {L"Row", Variant(0)}, {L"Width", Variant(8)}, {L"Height", Variant(8)}});
    };
    // Cell (8, 8) is in the last two columns and rows of ten, so it counts for the right, the
    // lower and the corner strip. The block starts at -1, hence the strips start at -1 + 10 - 2 =
    // 7. Cell (1, 1) is near the left and upper edges, where the raster ends, so its list exists
    // but has no strips.
    const Outcome atCorner = start(8, 8), inside = start(1, 1);
    EXPECT_EQ(atCorner.code, S_OK);
    EXPECT_THAT(extentsOf(atCorner[L"Blocks"]), ElementsAre("7 -1 2 10", "-1 7 10 2", "7 7 2 2"));
    EXPECT_TRUE(inside[L"Blocks"].Object());
    EXPECT_THAT(extentsOf(inside[L"Blocks"]), ElementsAre());

    operation->iterateStatus = S_FALSE;  // a block that starts as it will stay is needed all the same
    const String path = start(-1, -1)[L"URI"].Text();
    BString name;
    operation->get_Name(&name);
    ASSERT_TRUE(FileSystemPath(path).IsFile());
    // The file is in a folder with the name of the operation, below the session folder. Done
    // relies on this to know what it may remove.
    EXPECT_EQ(FileSystemPath(path).GetPath(false), String((folder / std::wstring(name)).wstring()));
    ComPtr<IBellmanBlock> block;
    ASSERT_EQ(operation->LoadBlock(path, &block), S_OK);
    EXPECT_EQ(extentOf(block.get()), "-1 -1 10 10");
    EXPECT_EQ(operate(operation.get(), L"Spread", {{L"URI", Variant(path)}}).code, S_OK);

    // After a failed Completion the file is the sole copy of the result, so it has to stay for
    // another try. Once the block is written the file goes, and a repeated Completion finds none
    // and answers S_FALSE rather than an error.
    operation->completeStatus = E_ABORT;
    EXPECT_EQ(operate(operation.get(), L"Completion", {{L"URI", Variant(path)}}).code, E_ABORT);
    EXPECT_TRUE(FileExists(path));
    operation->completeStatus = S_OK;
    const Outcome outcome = operate(operation.get(), L"Completion", {{L"URI", Variant(path)}});
    EXPECT_EQ(outcome.code, S_OK);
    EXPECT_EQ(int32_t(outcome[L"BlockSaved"]), 1);
    EXPECT_FALSE(FileExists(path));
    EXPECT_EQ(operate(operation.get(), L"Completion", {{L"URI", Variant(path)}}).code, S_FALSE);

    // A file that exists but cannot be loaded is an error, unlike a missing one, and it is kept.
    std::ofstream(std::filesystem::path(std::wstring(path))) << "damaged";
    EXPECT_LT(operate(operation.get(), L"Spread", {{L"URI", Variant(path)}}).code, 0);
    EXPECT_LT(operate(operation.get(), L"Completion", {{L"URI", Variant(path)}}).code, 0);
    EXPECT_TRUE(FileExists(path));

    // Done must not take along a file that is not its own: with the letter in it, the folder stays
    // and the answer is S_FALSE. The same goes for a path whose folder does not bear the name of
    // the operation. When the letter is gone, the same call removes the folder.
    const auto blockFolder = folder / std::wstring(name);
    std::ofstream(blockFolder / "letter.txt") << "mine";
    EXPECT_EQ(operate(operation.get(), L"Done", {{L"URI", Variant(path)}}).code, S_FALSE);
    EXPECT_TRUE(std::filesystem::exists(blockFolder / "letter.txt"));
    std::filesystem::remove(blockFolder / "letter.txt");
    EXPECT_EQ(operate(operation.get(), L"Done", {{L"URI", Variant(String((folder / "a.dat").wstring()))}}).code, S_FALSE);
    EXPECT_EQ(operate(operation.get(), L"Done", {{L"URI", Variant(path)}}).code, S_OK);
    EXPECT_FALSE(std::filesystem::exists(blockFolder));

    // The name becomes a part of a path, so one that leads out of the session folder is refused
    // before a block is made.
    operation->put_Name(L"../outside"_bstr);
    EXPECT_EQ(start(1, 1).code, E_INVALIDARG);
    EXPECT_LT(operate(operation.get(), L"Cumulative", {{L"cCellsSaved", Variant(L"many")}}).code, 0);
}

// SaveAs leaves out the border and writes the cells within it, which must begin where a tile of
// the output begins.
TEST(BlockOutput, IsWrittenInWholeTiles) {
    const auto raster = makeRaster({.columns = 10, .rows = 10, .type = rstPixelS32, .value = [](int32_t, int32_t, int32_t) { return 0; }});
    const auto operation = makeObject<SpreadOperation>();
    operation->m_rasterInfo = describe(10, 10, 4);
    const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
    // From 3 with a width of 6, the cells without the border are columns 4 to 7 and rows 0 to 3,
    // exactly the second tile of four. Columns 3 and 8 and row 4 must keep their 0.
    check(block->Initialize(3, -1, 6, 6, 5, rstPixelS32));
    ASSERT_EQ(operation->SaveAs(block.get(), 0, raster.get(), nullptr), S_OK);
    EXPECT_EQ(pixels(raster.get(), 3, 0, 6, 1), "0 5 5 5 5 0");
    EXPECT_EQ(pixels(raster.get(), 4, 3, 1, 2), "5 / 0");
    // The last tile is cut off by the raster: 8 to 9 are its two columns, so the block is 4 wide
    // with its border. Column 7 is border here and keeps the 5 of the block before.
    check(block->Initialize(7, -1, 4, 6, 6, rstPixelS32));
    ASSERT_EQ(operation->SaveAs(block.get(), 0, raster.get(), nullptr), S_OK);
    EXPECT_EQ(pixels(raster.get(), 7, 0, 3, 1), "5 6 6");
    ComPtr<IPixelBlock> blockPixels;
    check(block->get_Pixels(&blockPixels));
    const PixelPlane plane = planeOf(blockPixels.get(), 0);
    EXPECT_TRUE(plane.isValid(2) && !plane.isValid(3));
    // Without its border this block would start at column 3, which is not a multiple of 4, so it
    // is refused.
    check(block->Initialize(2, -1, 6, 6, 5, rstPixelS32));
    EXPECT_EQ(operation->SaveAs(block.get(), 0, raster.get(), nullptr), E_INVALIDARG);
}

// The extent is fitted to whole cells in two ways. The snap raster has cell borders at 3 + 10n and
// 4 + 10n, so 0 to 100 widens to -7 to 103 and 0 to 50 to -6 to 54, which makes 11 by 6 cells.
// Without one, the lower left corner stays and the size is rounded to the nearest count: 95 gives
// 10 columns, 44 gives 4 rows.
TEST(BlockOutput, IsDefinedByTheEnvironment) {
    const auto input = makeDataset({.columns = 10, .rows = 5, .cellSize = 10});
    const auto grid = makeDataset({.columns = 2, .rows = 2, .left = 3, .bottom = 4, .cellSize = 10});
    struct Case { NamedValues arguments; const char* extent; int32_t columns, rows; };
    for (const Case& test : {Case{{{L"SA.SNAPRASTER", Variant(grid)}}, "-7 -6 103 54", 11, 6},
                             {{{L"SA.EXTENT", Variant(L"0 0 95 44")}, {L"SA.CELLSIZE", Variant(L"10")}}, "0 0 100 40", 10, 4}}) {
        const auto operation = makeObject<SpreadOperation>();
        ComPtr<IRasterInfo> info;
        ComPtr<IEnvelope> extent;
        int32_t columns = 0, rows = 0;
        check(operation->Bind(makeSet(test.arguments).get()));
        ASSERT_EQ(operation->Define(query<IDataset>(input).get(), rstPixelS32, &info), S_OK);
        info->get_Extent(&extent);
        info->get_Columns(&columns);
        info->get_Rows(&rows);
        EXPECT_EQ(extentText(extent.get()), test.extent);
        EXPECT_EQ(std::pair(columns, rows), std::pair(test.columns, test.rows));
    }
    // Define works out the extent from that of the input, and must not change the input on the
    // way.
    ComPtr<IEnvelope> inputExtent;
    query<IGeoDataset>(input)->get_Extent(&inputExtent);
    EXPECT_EQ(extentText(inputExtent.get()), "0 0 100 50");
}

// Cells need a table of their own just when the field is not the value itself. "VALUE" names the
// value column whatever its case, so the answer is S_FALSE and the outputs stay as they were. For
// a text field each value is mapped to the number of its row: 5 to 1 and 6 to 2, and the range is
// that of the row numbers.
TEST(BlockParameters, LookUpTextsByTheirRows) {
    const TemporaryFolder folder;
    const auto raster = makeRaster({.columns = 2, .rows = 1, .values = {5, 6}});
    const auto table = makeTable(makeGeodatabase(folder.path()).get(), L"classes",
                                 {{L"Value", norvFieldInteger}, {L"Class", norvFieldText}}, {{5, L"water"}, {6, L"wood"}});
    check(need<IRaster2>(raster)->putref_AttributeTable(table.get()));
    const auto operation = makeObject<SpreadOperation>();
    std::map<int32_t, int32_t>* lut = nullptr;
    double minimum = -1, maximum = -1;
    check(operation->Bind(makeSet({{L"Zones", Variant(raster)}, {L"ValueField", Variant(L"VALUE")}}).get()));
    EXPECT_EQ(operation->LoadLUT(L"Zones", &lut, &minimum, &maximum), S_FALSE);
    EXPECT_TRUE(!lut && minimum == -1);
    check(operation->Bind(makeSet({{L"Zones", Variant(raster)}, {L"ValueField", Variant(L"Class")}}).get()));
    ASSERT_EQ(operation->LoadLUT(L"Zones", &lut, &minimum, &maximum), S_OK);
    // The map belongs to the caller, who has to delete it.
    const std::unique_ptr<std::map<int32_t, int32_t>> owner(lut);
    EXPECT_EQ(*lut, (std::map<int32_t, int32_t>{{5, 1}, {6, 2}}));
    EXPECT_EQ(std::pair(minimum, maximum), std::pair(1.0, 2.0));
}

// Creates a dataset of two bands for several names and pixel types, then looks at what came out:
// its tiles, its bands and its NoData value.
TEST(BlockOutput, IsMadeWhereTheArgumentSays) {
    struct WithNoData : SpreadOperation {
        Variant noData;
        // The caller owns what it receives, so it gets a detached copy and the member stays for
        // the next call.
        HRESULT get_NoData(VARIANT* value) override { *value = Variant(noData).Detach(); return S_OK; }
    };
    const TemporaryFolder folder;
    Variant oneForAll;
    check(makeArray<double>({7}, &oneForAll));
    struct Case { const char* file; rstPixelType type; Variant noData; HRESULT result; double expected; };
    // A NoData value that the type cannot hold moves to the nearest one that it can: 40000 becomes
    // 32767 for 16 bits with a sign, while -32768 just fits. An array with a single number is
    // valid for both bands.
    for (const Case& test : {Case{"a.tif", rstPixelF32, -9999, S_OK, -9999},
                             {"b.tiff", rstPixelS16, 40000, S_OK, 32767},
                             {"c.tif", rstPixelS16, -32768, S_OK, -32768},
                             {"e.tif", rstPixelU8, oneForAll, S_OK, 7},
                             {"grid", rstPixelU8, 0, E_NOTIMPL, 0},
                             {"d.png", rstPixelF32, 0, HRESULT(0x80048020), 0}}) {
        SCOPED_TRACE(test.file);
        const auto operation = makeObject<WithNoData>();
        operation->m_rasterInfo = describe(5, 4, 4);
        operation->noData = test.noData;
        ComPtr<IDataset> output, reopened;
        const auto arguments = makeSet({{L"Output", Variant(String((folder / test.file).wstring()))}});
        check(operation->Bind(arguments.get()));
        ASSERT_EQ(operation->CreateDataset(L"Output", test.type, 2, nullptr, &output), test.result);
        if (FAILED(test.result)) continue;
        Variant value, name;
        int32_t bands = 0;
        need<IRasterBandCollection>(output)->get_Count(&bands);
        const auto band = bandOf(output, 1);
        need<IRasterProps>(band)->get_NoDataValue(value.Out());
        int32_t tileWidth = 0;
        need<IRasterDataset3>(output)->get_BlockWidth(&tileWidth);
        EXPECT_EQ(tileWidth, 64) << "a block would rewrite whole rows";
        EXPECT_EQ(bands, 2);
        EXPECT_EQ(double(value), test.expected);
        // CreateDataset has replaced the path in the arguments by a name object. OpenDataset then
        // has to find the dataset by the same argument.
        arguments->GetProperty(L"Output"_bstr, name.Out());
        EXPECT_TRUE(query<IName>(name.Object()));
        EXPECT_EQ(operation->OpenDataset(L"Output", &reopened), S_OK);
        EXPECT_TRUE(reopened);
    }
}

// A Completion that cannot get at the output has to leave the block file, so that the host can
// repeat the pass later.
TEST(BlockOutput, KeepsTheBlockWhileSomebodyElseWrites) {
    const TemporaryFolder folder;
    makeFile(folder / "out.tif", {.columns = 8, .rows = 8, .type = rstPixelS32});
    const auto operation = makeObject<SpreadOperation>();
    const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
    const String path((folder / "block.dat").wstring());
    operation->m_rasterInfo = describe(8, 8, 8);
    // Little patience, so that the test does not sit through the usual wait for the lock.
    operation->m_writePatience = 20;
    check(operation->Bind(makeSet({{L"Output", Variant(String((folder / "out.tif").wstring()))}}).get()));
    check(block->Initialize(-1, -1, 10, 10, 5, rstPixelS32));
    check(operation->SaveBlock(path, block.get()));
    // A lock by flock belongs to the opened file, not to the process. A second open in the same
    // process therefore meets it just as a stranger would, and closing this descriptor gives it
    // up.
    const int lockFile = open((folder / "out.tif").c_str(), O_RDONLY | O_CLOEXEC);
    ASSERT_EQ(flock(lockFile, LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(operate(operation.get(), L"Completion", {{L"URI", Variant(path)}}).code, E_PENDING);
    EXPECT_TRUE(FileExists(path));
    close(lockFile);
    EXPECT_EQ(operate(operation.get(), L"Completion", {{L"URI", Variant(path)}}).code, S_OK);
    EXPECT_FALSE(FileExists(path));
}

// A raster whose storage is taken at first.
struct TakenRaster final : ComObject<TakenRaster, BasicRaster> {
    std::vector<HRESULT> refusals;
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT Write(IPnt* corner, IPixelBlock* block) override {
        if (refusals.empty()) return BasicRaster::Write(corner, block);
        // Taken from the end, so the last status in the list is the first to be returned. When the
        // list is empty, writing works.
        const HRESULT refusal = refusals.back();
        refusals.pop_back();
        return refusal;
    }
};

TEST(BlockOutput, WaitsForFilesAndGeodatabases) {
    const auto dataset = makeDataset({.columns = 8, .rows = 8, .type = rstPixelS32});
    const auto operation = makeObject<SpreadOperation>();
    const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
    const auto raster = makeObject<TakenRaster>();
    raster->AppendBands(query<IRasterBandCollection>(dataset).get());
    operation->m_rasterInfo = describe(8, 8, 8);
    check(block->Initialize(-1, -1, 10, 10, 5, rstPixelS32));
    // Both codes say that the storage is taken for the moment: E_PENDING comes first, then
    // TABLE_E_LOCKED, and the third attempt writes.
    raster->refusals = {TABLE_E_LOCKED, E_PENDING};
    EXPECT_EQ(operation->SaveAs(block.get(), 0, query<IRaster>(raster).get(), nullptr), S_OK);
    EXPECT_EQ(pixels(dataset.get()).substr(0, 3), "5 5");
    // A refused access is not waited for. The list holds one refusal, so a second attempt would
    // have succeeded; that the code comes back shows that there was none.
    raster->refusals = {STG_E_ACCESSDENIED};
    EXPECT_EQ(operation->SaveAs(block.get(), 0, query<IRaster>(raster).get(), nullptr), STG_E_ACCESSDENIED);
}

// The host keeps the new dataset, while others write its blocks. Nobody computes for hours to learn that a PNG takes only one.
TEST(BlockOutput, CanBeWrittenByOthersAtOnce) {
    const TemporaryFolder folder;
    // Name, columns and whether the output can be made. 16 columns are two blocks of 8, which
    // different writers may bring, and 8 columns are a single one. Without an expectation, either
    // answer passes, but the rest must agree with it.
    const std::tuple<const char*, int32_t, std::optional<bool>> cases[] = {
        {"a.tif", 16, true}, {"a.img", 16, true}, {"a.mrf", 16, false}, {"a.bmp", 16, {}},  // GDAL 3.6 makes one that it cannot open
        {"a.png", 16, false}, {"a.jp2", 16, false}, {"b.png", 8, true}};
    for (const auto& [name, columns, expected] : cases) {
        SCOPED_TRACE(name);
        const auto path = folder / name;
        const auto operation = makeObject<SpreadOperation>();
        ComPtr<IDataset> host;
        ComPtr<IRaster> raster;
        operation->m_rasterInfo = describe(columns, 8, 8);
        check(operation->Bind(makeSet({{L"Output", Variant(String(path.wstring()))}}).get()));
        const HRESULT status = operation->CreateDataset(L"Output", rstPixelU8, nullptr, &host);
        const bool isPossible = expected.value_or(status == S_OK);
        ASSERT_EQ(status, isPossible ? S_OK : E_NOTIMPL);
        // A refused format must leave no file. The PNG of one block is accepted, but its file does
        // not exist until the block is written.
        EXPECT_EQ(std::filesystem::exists(path), isPossible && columns == 16);
        if (!isPossible) continue;
        // The host still has the dataset open here, and must not hold a lock that would keep other
        // writers out. Where there is no file yet, there is nothing to test.
        if (const int lockFile = open(path.c_str(), O_RDONLY | O_CLOEXEC); lockFile >= 0) {
            EXPECT_EQ(flock(lockFile, LOCK_EX | LOCK_NB), 0);
            close(lockFile);
        }
        check(operation->GetValue(L"Output", &raster));
        for (int32_t column = 0; column < columns; column += 8) {
            const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
            check(block->Initialize(column - 1, -1, 10, 10, 5 + column, rstPixelU8));
            EXPECT_EQ(operation->SaveAs(block.get(), 0, raster.get(), nullptr), S_OK);
        }
        // Both references are given up before the file is opened again, so that what is read comes
        // from the finished file.
        raster.reset();
        host.reset();
        // The last cell has the value of the last block: 5 + 8 = 13 with two blocks, 5 with one.
        EXPECT_EQ(pixels(fullRaster(openDataset(path).get()).get(), columns - 1, 7, 1, 1), columns == 16 ? "13" : "5");
    }
}

// Three workers write two blocks in three bands to the same file, in no fixed order. A write of
// one band must not damage what another worker has put into the other bands or the neighbouring
// block.
TEST(BlockOutput, BandsAreWrittenOneByOne) {
    constexpr int32_t bands = 3, workers = 3;
    const TemporaryFolder folder;
    const auto arguments = makeSet({{L"Output", Variant(String((folder / "out.tif").wstring()))}});
    std::vector<ComPtr<SpreadOperation>> operations;
    ComPtr<IDataset> output;
    for (int32_t i = 0; i < workers; ++i) {
        operations.push_back(makeObject<SpreadOperation>());
        operations.back()->m_rasterInfo = describe(16, 8, 8);
        check(operations.back()->Bind(arguments.get()));
    }
    check(operations[0]->CreateDataset(L"Output", rstPixelS32, bands, nullptr, &output));
    const auto save = [&](int32_t worker, int32_t column, int32_t band) -> HRESULT {
        const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
        const auto allBands = fullRaster(output.get());
        ComPtr<IRaster> raster = allBands;
        // The first block is written through a raster of all bands, the second through one that
        // was made for its band. SaveAs gets the same band number in both cases.
        if (column > 0) RETURN_IF_FAILED(need<IRasterImpl>(allBands)->GetRaster(band, &raster));  // that shows no other band
        RETURN_IF_FAILED(block->Initialize(column - 1, -1, 10, 10, 1 + column + band, rstPixelS32));
        return operations[size_t(worker)]->SaveAs(block.get(), band, raster.get(), nullptr);
    };
    // Items 0 to 2 are the bands of the block at column 0, items 3 to 5 those of the block at
    // column 8. The values are 1 + column + band, so band 1 has 2 on the left and 10 on the right.
    EXPECT_EQ(runWorkers(2 * bands, workers,
                         [&](int64_t item, int32_t worker) { return save(worker, int32_t(item) / bands * 8, int32_t(item) % bands); }),
              S_OK);
    // Bands count from 0, so this number is one past the last.
    EXPECT_LT(save(0, 0, bands), 0);
    output.reset();
    EXPECT_EQ(pixels(fullRaster(openDataset(folder / "out.tif").get()).get(), 7, 7, 2, 1), "1 9 | 2 10 | 3 11");
}

// A type has to hold both ends of the range. 70000 is too much for 16 bits and gets the type with
// a sign, as it fits; 3e9 does not fit there and needs the one without. From -1 to 4294967295 no
// integer of 32 bits is enough, and the type with a sign is the answer. A reversed range or NaN
// says nothing, so the type of the raster info is used.
TEST(BlockOutput, GetsTheSmallestIntegersThatHoldItsRange) {
    const auto operation = makeObject<SpreadOperation>();
    operation->m_rasterInfo = describe(5, 8, 8);
    rstPixelType outputType = rstPixelUnknown, type = rstPixelUnknown;
    check(operation->m_rasterInfo->get_PixelType(&outputType));
    const std::tuple<double, double, rstPixelType> cases[] = {
        {0, 1, rstPixelU1},    {0, 2, rstPixelU2},      {-1, 100, rstPixelS8}, {0, 70000, rstPixelS32}, {0, 3e9, rstPixelU32},
        {-1, 4294967295.0, rstPixelS32}, {0.2, 0.7, rstPixelU1}, {5, 1, outputType}, {NAN, 1, outputType}};
    for (const auto& [minimum, maximum, expected] : cases) {
        EXPECT_EQ(operation->ComputePixelType(minimum, maximum, type), S_OK);
        EXPECT_EQ(type, expected) << minimum << " to " << maximum;
    }
}

// A host may give the last block just the cells that are left.
TEST(BlockOutput, StatisticsAreThoseOfTheBlocksCells) {
    const auto operation = makeObject<SpreadOperation>();
    const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
    const auto statistics = create<IArray>(CLSID_ObjectArray);
    ComPtr<IUnknown> element;
    double minimum = -1;
    operation->m_rasterInfo = describe(5, 8, 8);
    // Five cells are left of a tile of eight, so the block is 5 + 2 wide instead of 10. The
    // statistics must take in no cells beyond these.
    check(block->Initialize(-1, -1, 7, 10, 7, rstPixelS32));
    check(operation->SaveAs(block.get(), 0, makeRaster({.columns = 5, .rows = 8, .type = rstPixelS32}).get(), statistics.get()));
    check(statistics->get_Element(0, &element));
    check(need<IStatsHistogram>(element)->get_Minimum(&minimum));
    EXPECT_EQ(minimum, 7);
}

// The last pass of a run empties the cache of open datasets, but a run may end before.
TEST(BlockOutput, IsTheNewOneAfterARunThatWasGivenUp) {
    for (int32_t run = 1; run <= 2; ++run) {
        const auto operation = makeObject<SpreadOperation>();
        const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
        ComPtr<IDataset> output;
        ComPtr<IRaster> raster;
        operation->m_rasterInfo = describe(2, 1, 8);
        check(operation->Bind(makeSet({{L"Output", Variant(L"in_memory/again")}}).get()));
        check(operation->CreateDataset(L"Output", rstPixelS32, nullptr, &output));
        check(operation->GetValue(L"Output", &raster));
        check(block->Initialize(-1, -1, 4, 3, run, rstPixelS32));
        check(operation->SaveAs(block.get(), 0, raster.get(), nullptr));
        EXPECT_EQ(pixels(output.get()), run == 1 ? "1 1" : "2 2");
    }
}

// Lets the write of the output fail halfway and then repeats it. The block file must survive the
// failure, and the repeated pass must repair whatever the first one left in the output.
TEST(BlockOutput, KeepsTheBlockWhenTheDiskIsFull) {
    const TemporaryFolder folder;
    const auto operation = makeObject<SpreadOperation>();
    const auto block = create<IBellmanBlock>(CLSID_BellmanBlock);
    const String path((folder / "block.dat").wstring());
    ComPtr<IDataset> output;
    operation->m_rasterInfo = describe(64, 64, 64);
    check(operation->Bind(makeSet({{L"Output", Variant(String((folder / "out.tif").wstring()))}}).get()));
    check(operation->CreateDataset(L"Output", rstPixelS32, nullptr, &output));
    check(block->Initialize(-1, -1, 66, 66, 5, rstPixelS32));
    // Saved before the limit applies, for the block file would exceed it as well.
    check(operation->SaveBlock(path, block.get()));
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Writing beyond the limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write fails with an error instead, much as on a full disk.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // The tile has 64 * 64 * 4 = 16384 bytes uncompressed, far more than 2000. The hard limit
    // stays as it was, since an ordinary process could not raise it again.
    const rlimit small{2000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const Outcome outcome = operate(operation.get(), L"Completion", {{L"URI", Variant(path)}});
    // Restored before the first expectation, because the limit holds for the whole process,
    // including the output of the test itself.
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
    EXPECT_LT(outcome.code, 0);
    EXPECT_TRUE(FileExists(path));
    EXPECT_EQ(operate(operation.get(), L"Completion", {{L"URI", Variant(path)}}).code, S_OK);
    EXPECT_EQ(pixels(fullRaster(openDataset(folder / "out.tif").get()).get(), 62, 63, 2, 1), "5 5");
}

ComPtr<IGeometry> rectangle(double left, double bottom, double right, double top) {
    const auto box = create<IEnvelope>(CLSID_Envelope);
    const auto shape = create<IRectangleShape>(CLSID_Polygon);
    check(box->PutCoords(left, bottom, right, top));
    check(shape->SetRectangle(box.get()));
    return need<IGeometry>(shape);
}

TEST(BlockParameters, BecomeRasters) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    // In the grid of 3 by 2 cells the first shape covers the left two cells of the upper row, the
    // second the right column in both rows.
    const auto zones = makeTable(workspace.get(), L"zones", {{L"Shape", norvFieldGeometry}, {L"Height", norvFieldDouble}},
                                 {{Variant(rectangle(0, 1, 2, 2)), 2.5}, {Variant(rectangle(2, 0, 3, 2)), 7.0}});
    makeFile(folder / "classes.tif", {.columns = 3, .rows = 1, .values = {1, 2, 3}});
    const auto classes = openDataset(folder / "classes.tif");
    const auto table = makeTable(workspace.get(), L"classes", {{L"Value", norvFieldInteger}, {L"Class", norvFieldText}},
                                 {{1, L"water"}, {2, L"wood"}, {3, L"water"}});
    check(need<IRasterDatasetEdit>(classes)->AlterAttributeTable(table.get()));
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter), wrong = create<IQueryFilter>(CLSID_QueryFilter);
    check(filter->put_WhereClause(L"Class = 'water'"_bstr));
    check(wrong->put_WhereClause(L"Nothing = 1"_bstr));

    // Each reading has an operation of its own, so no result can come from an earlier one.
    const auto read = [&](NamedValues arguments, const wchar_t* name) -> std::string {
        const auto operation = makeObject<SpreadOperation>();
        operation->m_rasterInfo = describe(3, 2, 4);
        ComPtr<IRaster> raster;
        check(operation->Bind(makeSet(arguments).get()));
        return FAILED(operation->GetValue(name, &raster)) ? "failed" : pixels(raster.get());
    };
    // Without a value field the cells get the number of the row, and with one its value. A filter
    // removes shapes but does not renumber the rest, so the second shape is still 2.
    EXPECT_EQ(read({{L"Zones", Variant(zones)}}, L"Zones"), "1 1 2 / . . 2");
    EXPECT_EQ(read({{L"Zones", Variant(zones)}, {L"ValueField", Variant(L"Height")}}, L"Zones"), "2.5 2.5 7 / . . 7");
    EXPECT_EQ(read({{L"Zones", Variant(zones)}, {L"Zones.QueryFilter", Variant(L"Height > 3")}}, L"Zones"), ". . 2 / . . 2");
    EXPECT_EQ(read({{L"Classes", Variant(classes)}}, L"Classes"), "1 2 3");
    // For a raster, the filter selects rows of its attribute table, and cells whose value has no
    // selected row become NoData. A filter that cannot be evaluated must make the call fail,
    // rather than let the raster through unfiltered.
    EXPECT_EQ(read({{L"Classes", Variant(classes)}, {L"Classes.QueryFilter", Variant(filter)}}, L"Classes"), "1 . 3");
    EXPECT_EQ(read({{L"Classes", Variant(classes)}, {L"Classes.QueryFilter", Variant(wrong)}}, L"Classes"), "failed");
}

// What is stored of a table is its name.
TEST(TableToRasterFunction, OpensItsTable) {
    const TemporaryFolder folder;
    const auto zones = makeTable(makeGeodatabase(folder.path()).get(), L"zones", {{L"Shape", norvFieldGeometry}},
                                 {{Variant(rectangle(0, 0, 1, 1))}, {Variant(rectangle(1, 0, 2, 1))}});
    // The table comes once as an object and once as a path. The function has to give the same
    // raster for both after it was stored.
    for (const Variant& table : {Variant(zones), Variant(String((folder / "test.jov/zones").wstring()))}) {
        ComPtr<IFunctionRasterDataset> dataset;
        check(CreateFunctionDataset(CLSID_TableToRasterFunction,
                                    makeArguments({{L"Table", table}, {L"RasterInfo", Variant(describe(2, 1, 4))}}).get(), nullptr,
                                    &dataset));
        EXPECT_EQ(pixels(stored(dataset).get()), "1 2");
    }
}

// The northern border bends by 46 km between its two corners. The second extent has cells of 1 m.
TEST(TableToRasterFunction, BendsLongEdgesWithTheProjection) {
    const TemporaryFolder folder;
    const auto table = makeTable(makeGeodatabase(folder.path()).get(), L"lands", {{L"Shape", norvFieldGeometry}},
                                 {{Variant(rectangle(5, 45, 25, 50))}}, 4326);
    // Four rows of 10 km from 5520459 to 5560459. The border passes near 5540459, so the centres
    // of the upper two rows are outside and those of the lower two inside.
    const auto map = makeDataset({.columns = 1, .rows = 4, .left = 635000, .bottom = 5520459, .cellSize = 10000, .wkid = 32633});
    ComPtr<IRasterInfo> grid;
    ComPtr<IFunctionRasterDataset> dataset;
    check(need<IRawBlocks>(map)->get_RasterInfo(&grid));
    check(CreateFunctionDataset(CLSID_TableToRasterFunction, makeArguments({{L"Table", Variant(table)}, {L"RasterInfo", Variant(grid)}}).get(),
                                nullptr, &dataset));
    const auto raster = fullRaster(dataset.get());
    EXPECT_EQ(pixels(raster.get()), ". / . / 1 / 1");
    // The same border seen closely: the centres are at 5540460.85, 5540459.85, 5540458.85 and
    // 5540457.85, and it must pass between the second and the third. The points added along an
    // edge therefore have to follow the curve to about a metre.
    check(need<IRasterProps>(raster)->put_Extent(makeEnvelope(639999.5, 5540457.35, 640000.5, 5540461.35, spatialReference(32633).get()).get()));
    EXPECT_EQ(pixels(raster.get()), ". / . / 1 / 1");
}

// There is no ice (2) between sea (1) and land (3), however large they are shown.
TEST(BlockParameters, FilterClassesBeforeTheyAreResampled) {
    const TemporaryFolder folder;
    const auto table = makeTable(makeGeodatabase(folder.path()).get(), L"classes", {{L"Value", norvFieldInteger}}, {{1}, {2}, {3}});
    const auto classes = makeFile(folder / "classes.tif", {.columns = 3, .rows = 1, .values = {1, 3, 2}});
    check(need<IRasterDatasetEdit>(classes)->AlterAttributeTable(table.get()));
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    check(filter->put_WhereClause(L"Value = 2"_bstr));
    ComPtr<IFunctionRasterDataset> ice;
    const auto arguments = makeArguments({{L"Raster", Variant(classes)}, {L"QueryFilter", Variant(filter)}});
    check(CreateFunctionDataset(CLSID_QueryFilterFunction, arguments.get(), nullptr, &ice));
    const auto raster = fullRaster(ice.get());
    // Twice the width of the source, so each of its cells becomes two, and just the last two may
    // show the class.
    check(need<IRasterProps>(raster)->put_Width(6));
    check(raster->put_ResampleMethod(rstResampleBilinear));
    EXPECT_EQ(pixels(raster.get()), ". . . . 2 2");
}

// In a grid with longitudes from 0 to 360, 100 degrees west is in the 27th column of ten degrees. The last shape is at both ends of the
// grid, and over a part of the second one.
TEST(BlockParameters, RasteriseShapesATurnAway) {
    const TemporaryFolder folder;
    const auto zones = makeTable(makeGeodatabase(folder.path()).get(), L"zones", {{L"Shape", norvFieldGeometry}},
                                 {{Variant(rectangle(-100, 0, -80, 10))}, {Variant(rectangle(330, 0, 350, 10))},
                                  {Variant(rectangle(-20, 0, 20, 10))}});
    const auto operation = makeObject<SpreadOperation>();
    const auto world = makeDataset({.columns = 36, .rows = 1, .cellSize = 10, .wkid = 4326});
    ComPtr<IRaster> raster;
    check(need<IRawBlocks>(world)->get_RasterInfo(&operation->m_rasterInfo));
    check(operation->Bind(makeSet({{L"Zones", Variant(zones)}}).get()));
    check(operation->GetValue(L"Zones", &raster));
    EXPECT_EQ(pixels(raster.get()), "3 3 . . . . . . . . . . . . . . . . . . . . . . . . 1 1 . . . . . 2 3 3");
}

// Turning a table into a raster is costly, so the result is kept while table, filter, field and
// grid are the same, and has to be made anew as soon as one of them differs.
TEST(BlockParameters, RasteriseATableOnceForAGrid) {
    const TemporaryFolder folder;
    makeTable(makeGeodatabase(folder.path()).get(), L"zones", {{L"Shape", norvFieldGeometry}, {L"Height", norvFieldDouble}},
              {{Variant(rectangle(0, 0, 1, 1)), 2.5}, {Variant(rectangle(1, 0, 2, 1)), 7.0}});
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    const auto operation = makeObject<SpreadOperation>();
    const auto arguments = makeSet({{L"Zones", Variant(String((folder / "test.jov/zones").wstring()))},
                                    {L"Zones.QueryFilter", Variant(filter)}});
    operation->m_rasterInfo = describe(2, 1, 4);
    check(operation->Bind(arguments.get()));
    const auto read = [&](ComPtr<IRasterDataset>& dataset) {
        ComPtr<IRaster> raster;
        check(operation->GetValue(L"Zones", &raster));
        check(need<IRaster2>(raster)->get_RasterDataset(&dataset));
        return pixels(raster.get());
    };
    ComPtr<IRasterDataset> first, again, other;
    EXPECT_EQ(read(first), "1 2");
    EXPECT_EQ(read(again), "1 2");
    EXPECT_TRUE(sameObject(first.get(), again.get()));
    // The clause changes within the same filter object. The kept raster must be recognised by the
    // text of the clause, as the object alone would look unchanged.
    check(filter->put_WhereClause(L"Height > 3"_bstr));
    EXPECT_EQ(read(other), ". 2");
    // A wider grid adds a column that no shape covers. Then the field changes in the arguments
    // that are already bound, so it has to be read with each call.
    operation->m_rasterInfo = describe(3, 1, 4);
    EXPECT_EQ(read(other), ". 2 .");
    check(arguments->SetProperty(L"ValueField"_bstr, Variant(L"Height")));
    EXPECT_EQ(read(other), ". 7 .");
}

// The masks are shifted against the input by the position of the block. If they were applied from
// their first cell, the second block would lose its 4.
TEST(BlockMasks, HoldForTheirOwnPlace) {
    const auto mask = makeRaster({.columns = 4, .rows = 1, .values = {1, NAN, 1, 1}}),
               other = makeRaster({.columns = 4, .rows = 1, .values = {NAN, 1, 1, 1}});
    const auto input = makeRaster({.columns = 4, .rows = 1, .values = {1, 2, 3, 4}});
    const auto operation = makeObject<SpreadOperation>();
    operation->m_rasterInfo = describe(4, 1, 4);
    check(operation->Bind(makeSet({{L"SA.MASK", Variant(mask)}, {L"SA.POSTMASK", Variant(other)}}).get()));
    ComPtr<IPixelBlock> first, second;
    ASSERT_EQ(operation->Read(input.get(), 0, 0, 2, 1, true, &first), S_OK);
    ASSERT_EQ(operation->Read(input.get(), 2, 0, 2, 1, true, &second), S_OK);
    EXPECT_EQ(pixelsOfBlock(first.get()) + "|" + pixelsOfBlock(second.get()), "1 .|3 4");
    // The second mask is open where the first was closed and the other way round, so after both of
    // them nothing is left of the first block.
    ASSERT_EQ(operation->PostMask(0, 0, first.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(first.get()), ". .");
    // The position is beyond the four columns, so there is nothing to read, and the block keeps
    // what it had.
    ASSERT_EQ(operation->Read(input.get(), 9, 0, true, second.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(second.get()), "3 4");
    check(operation->Bind(makeSet({{L"SA.MASK", Variant(L"")}}).get()));
    EXPECT_EQ(operation->Read(input.get(), 0, 0, true, first.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(first.get()), "1 2");
}

// One region of walls and seeds, spread by several threads and written by two processes.

constexpr int32_t side = 40, tile = 8, across = side / tile;

// Row 20 is a wall from side to side, so nothing passes between the upper and the lower part.
// Column 12 divides the upper part except for a gap at row 5, and what starts from 900 at the
// upper right can reach the left just through it. That takes many blocks and rounds. The remaining
// cells start with 0, 1 or 2.
int32_t seed(int32_t column, int32_t row, int32_t) {
    if (row == 20 || (column == 12 && row != 5 && row < 20)) return -1;
    return column == 39 && row == 0 ? 900 : column == 3 && row == 33 ? 700 : column % 3;
}

// Counts the blocks that report themselves as saved. A pass that fails does not stop the others,
// so the caller has to compare the count with the number of paths.
int32_t complete(IBellmanOperation* operation, const std::vector<String>& paths) {
    int32_t saved = 0;
    for (const String& path : paths) saved += int32_t(operate(operation, L"Completion", {{L"URI", Variant(path)}})[L"BlockSaved"]) == 1;
    return saved;
}

// Makes a new object from the stored one, with its arguments and its grid, as a host does for each
// worker.
ComPtr<SpreadOperation> loadOperation(const std::filesystem::path& path) {
    const auto file = create<IFileStream>(CLSID_FileStream);
    ComPtr<IPersistStream> loaded;
    check(file->Open(BString(path.wstring().c_str()), 1));
    check(LoadObject(need<IStream>(file).get(), loaded));
    return ComPtr(dynamic_cast<SpreadOperation*>(loaded.get()));
}

// The part of the second process in the test below, which starts this program again with a filter
// for this test. It is disabled because it needs the folder in the environment and the two files
// that the other process writes there. A failure shows in the exit status.
TEST(OtherBlockWorker, DISABLED_CompleteInAnotherProcess) {
    const std::filesystem::path folder = std::getenv("OPERATION_FOLDER");
    const auto operation = loadOperation(folder / "operation");
    std::vector<String> paths;
    std::ifstream list(folder / "blocks");
    for (std::string line; std::getline(list, line);) paths.emplace_back(line.c_str());
    EXPECT_EQ(complete(operation.get(), paths), int32_t(paths.size()));
}

struct BlockWorkers : testing::TestWithParam<const char*> {};

ComPtr<IRasterDataset> openOutput(const std::filesystem::path& path) {
    ComPtr<IRasterDataset> dataset;
    check(RasterUtil::OpenRasterDataset(String(path.wstring()), &dataset));
    return dataset;
}

// First a round of Initialization for all blocks, then rounds of Spread as long as strips are
// under way, then Completion in two processes, and Done at the end. The workers share nothing but
// the files and the strips that the test hands over in place of a host.
TEST_P(BlockWorkers, SpreadOverBlocksAndProcesses) {
    const TemporaryFolder folder;
    makeGeodatabase(folder.path());
    const std::filesystem::path outputPath = folder / GetParam();
    makeFile(folder / "in.tif", {.columns = side, .rows = side, .type = rstPixelS32, .value = seed});
    const auto operation = makeObject<SpreadOperation>();
    ComPtr<IDataset> output;
    check(operation->Bind(makeSet({{L"Input", Variant(String((folder / "in.tif").wstring()))},
                                   {L"Output", Variant(String(outputPath.wstring()))},
                                   {L"DistributeTinyBlocks.Size", Variant(tile)}}).get()));
    ASSERT_EQ(operation->Define(query<IDataset>(openDataset(folder / "in.tif")).get(), rstPixelS32, &operation->m_rasterInfo), S_OK);
    ASSERT_EQ(operation->CreateDataset(L"Output", rstPixelS32, nullptr, &output), S_OK);
    {
        // Stored after Define and CreateDataset, so that the loaded operations know the grid and
        // the created output. The braces close the file before it is read.
        const auto file = create<IFileStream>(CLSID_FileStream);
        check(file->Open(BString((folder / "operation").wstring().c_str()), 2));
        ASSERT_EQ(SaveObject(operation->asUnknown(), need<IStream>(file).get(), 1), S_OK);
    }
    constexpr int32_t workers = 4, blocks = across * across;
    std::vector<ComPtr<SpreadOperation>> operations;
    for (int32_t i = 0; i < workers; ++i) operations.push_back(loadOperation(folder / "operation"));

    std::mutex mutex;
    std::vector<String> paths(blocks);
    // Strips that arrive during a round wait in next until the round is over, so no worker reads a
    // list while another adds to it.
    std::vector<std::vector<ComPtr<IUnknown>>> incoming(blocks), next(blocks);
    const auto route = [&](int32_t block, const Variant& strips) {
        // The same order as the directions of the strips. A strip from block 6 with direction 4,
        // the upper left, goes to 6 - 1 - 5 = 0. No strip points beyond the raster, so the index
        // stays in range.
        constexpr int32_t x[]{-1, 0, 1, 0, -1, 1, 1, -1}, y[]{0, -1, 0, 1, -1, -1, 1, 1};
        const auto list = query<IArray>(strips.Object());
        int32_t count = 0, direction = -1;
        if (list) list->get_Count(&count);
        // Workers finish at the same time and may have strips for the same neighbour. The paths
        // need no lock, as each block writes its own element.
        const std::lock_guard guard(mutex);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> strip;
            list->get_Element(i, &strip);
            need<IBellmanBlock>(strip)->get_Direction(&direction);
            next[size_t(block + x[direction] + across * y[direction])].push_back(strip);
        }
    };
    ASSERT_EQ(runWorkers(blocks, workers,
                         [&](int64_t block, int32_t worker) {
                             const Outcome outcome = operate(operations[size_t(worker)].get(), L"Initialization",
                                                             {{L"DCSessionDir", Variant(String(folder.path().wstring()))},
                                                              {L"Column", Variant(int32_t(block) % across * tile)},
                                                              {L"Row", Variant(int32_t(block) / across * tile)},
                                                              {L"Width", Variant(tile)},
                                                              {L"Height", Variant(tile)}});
                             paths[size_t(block)] = outcome[L"URI"].Text();
                             route(int32_t(block), outcome[L"Blocks"]);
                             return outcome.code;
                         }),
              S_OK);
    // The rounds end when no block has news for another. The limit keeps an exchange that does not
    // settle from running for ever.
    for (int32_t rounds = 0; rounds < 50 && std::any_of(next.begin(), next.end(), [](const auto& strips) { return !strips.empty(); });
         ++rounds) {
        // Takes out the strips of the last round and leaves empty lists for those of this one.
        incoming = std::exchange(next, std::vector<std::vector<ComPtr<IUnknown>>>(blocks));
        ASSERT_EQ(runWorkers(blocks, workers, [&](int64_t block, int32_t worker) {
            // A block without strips cannot change, since it has already been computed to the end
            // with what it knew.
            if (incoming[size_t(block)].empty()) return S_OK;
            const auto strips = create<IArray>(CLSID_PersistableArray);
            for (const auto& strip : incoming[size_t(block)]) strips->Add(strip.get());
            const Outcome outcome = operate(operations[size_t(worker)].get(), L"Spread",
                                            {{L"URI", Variant(paths[size_t(block)])}, {L"Blocks", Variant(strips)}});
            route(int32_t(block), outcome[L"Blocks"]);
            return outcome.code;
        }), S_OK);
    }

    // O_CLOEXEC matters here: a child that inherited the descriptor would keep the lock after this
    // process has closed it. The results of open and flock are not tested, as the path in the
    // geodatabase need not be a file that can be opened.
    const int lockFile = open(outputPath.c_str(), O_RDONLY | O_CLOEXEC);  // somebody has a file at first
    output.reset();
    flock(lockFile, LOCK_EX | LOCK_NB);
    // Gives up the lock while the blocks are being completed, so the writers have to wait for it
    // instead of failing.
    std::jthread release([&] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); close(lockFile); });
    // Of the 25 blocks, 12 are completed here and 13 in the other process.
    const std::vector<String> firstHalf(paths.begin(), paths.begin() + blocks / 2);
    std::ofstream list(folder / "blocks");
    for (size_t i = firstHalf.size(); i < paths.size(); ++i) list << paths[i].ToUtf8() << '\n';
    // Closed before the other process starts, which would otherwise read an incomplete list.
    list.close();
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    // posix_spawn takes pointers to characters that are not const, so the options are kept in
    // strings of their own.
    std::string filter = "--gtest_filter=*DISABLED_CompleteInAnotherProcess", disabled = "--gtest_also_run_disabled_tests";
    char* arguments[]{const_cast<char*>(program.c_str()), filter.data(), disabled.data(), nullptr};
    // Set before the start, as the child gets the environment of this moment.
    setenv("OPERATION_FOLDER", folder.path().c_str(), 1);
    pid_t process = 0;
    int status = -1;
    ASSERT_EQ(posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, environ), 0);
    // Runs while the other process writes its half, so both compete for the same output.
    EXPECT_EQ(complete(operations[0].get(), firstHalf), int32_t(firstHalf.size()));
    waitpid(process, &status, 0);
    // Zero means that the process ended by itself and its test passed; a signal or a failed
    // expectation gives another status.
    EXPECT_EQ(status, 0);
    // Done comes after both processes have finished, for it removes the folder from which they
    // read their blocks.
    EXPECT_EQ(operate(operations[0].get(), L"Done", {{L"URI", Variant(paths[0])}}).code, S_OK);
    EXPECT_FALSE(FileExists(FileSystemPath(paths[0]).GetPath(false)));

    std::vector<int32_t> expected(side * side);
    for (int32_t i = 0; i < side * side; ++i) expected[size_t(i)] = seed(i % side, i / side, 0);
    // The same computation on the whole region at once, without blocks or strips. A strip that was
    // lost or went to the wrong neighbour would show as a difference.
    SpreadOperation::spread(expected.data(), side, side);
    const auto result = readPixels(fullRaster(openOutput(outputPath).get()).get());
    EXPECT_EQ(std::vector<int32_t>(result.begin(), result.end()), expected);
}

// The same run for both kinds of storage, as they lock in different ways: a single file, and a
// raster in the geodatabase that the test makes at its start.
INSTANTIATE_TEST_SUITE_P(IntoFilesAndGeodatabases, BlockWorkers, testing::Values("out.tif", "test.jov/out"));

}

}
