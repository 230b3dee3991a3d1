// Minimal dataset and band derived from the base classes, for their tests. Pixels are column + 10 * row.
#pragma once
#include "Modules/testing/testing.h"
#include "raster/BasicRasterBand.h"
#include "raster/BasicRasterDataset.h"

inline namespace tessarin {

// The using declarations make these members of the base class public, so that a test can set up a
// band and check its state directly. ReadBasic computes pixels instead of storing them, and
// WriteBasic only records what it is given, so a written block does not change what a later read
// returns.
struct TestBand : ComObject<TestBand, BasicRasterBand, IRasterBandEdit> {
    using BasicRasterBand::colormap, BasicRasterBand::extent, BasicRasterBand::flags, BasicRasterBand::height, BasicRasterBand::name,
        BasicRasterBand::nativeExtent, BasicRasterBand::noData, BasicRasterBand::pixelType, BasicRasterBand::rasterDataset,
        BasicRasterBand::representationType, BasicRasterBand::width;
    using BasicRasterBand::AlterHistogram, BasicRasterBand::AlterStatistics;
    ComPtr<ITable> table;
    std::vector<std::string> written;  // pixels of the blocks that were written
    // Gives bands different pixels: with offset 100, the pixel at column 3, row 2 is 123 instead
    // of 23.
    double offset = 0;  // added to all pixels
    // Counts the bands that are constructed but not yet destroyed, in the whole process. A test
    // for leaked references should compare it with the value from before its own objects were
    // created.
    static inline int alive = 0;

    TestBand() { ++alive; }
    ~TestBand() { --alive; }
    uint32_t AddRef() override { return InternalAddRef(); }
    uint32_t Release() override { return InternalRelease(); }

    // Computes each pixel from its position. For a block at column 2, row 1 that is 4 pixels wide,
    // i = 5 is one column and one row further, so the pixel is 3 + 10 * 2 = 23. Values are unique
    // only up to 10 columns: column 10 of row 0 and column 0 of row 1 are both 10. Positions
    // outside the band are not refused, and the values have to fit the pixel type.
    HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) override {
        double column = 0, row = 0;
        topLeft->QueryCoords(&column, &row);
        // Only the first plane is filled; a block with more planes keeps its old content in the
        // others.
        const PixelPlane plane = planeOf(block, 0);
        visitElementType(plane.type, [&](auto element) {
            for (size_t i = 0; i < plane.count(); ++i)
                plane.as<decltype(element)>()[i] = decltype(element)(offset + column + i % plane.width + 10 * (row + i / plane.width));
        });
        // Every byte of the mask is written, so that no bits of an earlier read remain when a
        // block is reused.
        std::fill_n(plane.mask, plane.maskBytes(), uint8_t(0xFF));
        return S_OK;
    }
    // Adds one entry per call, in the order of the writes. The position is ignored.
    HRESULT WriteBasic(IPnt*, IPixelBlock* block) override { written.push_back(testing_support::pixelsOfBlock(block)); return S_OK; }

    // The call has to name the base class; without the qualification the method would call itself
    // endlessly.
    HRESULT AlterStatistics(IRasterStatistics* statistics) override { return BasicRasterBand::AlterStatistics(statistics); }
    HRESULT AlterHistogram(IRasterHistogram* histogram) override { return BasicRasterBand::AlterHistogram(histogram); }
    // Follows the table member, so a test gives the band a table, or takes it away, just by
    // assigning it.
    HRESULT HasTable(VARIANT_BOOL* has) override { return answer(asVariantBool(bool(table)), has); }
    HRESULT get_AttributeTable(ITable** result) override { return answer(table, result); }
    HRESULT get_FullName(IName**) override { return E_NOTIMPL; }
    HRESULT get_Category(BSTR*) override { return E_NOTIMPL; }
    HRESULT CanCopy(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT CanDelete(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Format(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_SensorType(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_CompressionType(BSTR*) override { return E_NOTIMPL; }
    HRESULT OpenFromFile(BSTR) override { return E_NOTIMPL; }
    HRESULT get_CompleteName(BSTR*) override { return E_NOTIMPL; }
};

// The dataset's name, which stores the metadata document.
struct TestName : ComObject<TestName, IName, IMetadata> {
    ComPtr<IPropertySet> document;

    HRESULT put_NameString(BSTR) override { return E_NOTIMPL; }
    HRESULT get_NameString(BSTR*) override { return E_NOTIMPL; }
    HRESULT Open(IUnknown**) override { return E_NOTIMPL; }
    HRESULT get_Metadata(IPropertySet** result) override { return answer(document, result); }
    // Replaces the whole document; nothing is merged with the earlier one.
    HRESULT put_Metadata(IPropertySet* newDocument) override { document = newDocument; return S_OK; }
    HRESULT Synchronize(norvMetadataSyncAction, int32_t) override { return E_NOTIMPL; }
};

// A dataset whose bands are TestBand objects. Calls such as BuildPyramid, put_Changed and
// RefreshRasterBlocks do no work but leave a trace in a member that a test can check afterwards.
struct TestDataset : ComObject<TestDataset, BasicRasterDataset, IMultidimensionalDataset> {
    using BasicRasterDataset::attributeTable, BasicRasterDataset::bandCount, BasicRasterDataset::bands, BasicRasterDataset::blockHeight,
        BasicRasterDataset::blockWidth, BasicRasterDataset::browseName, BasicRasterDataset::completeName, BasicRasterDataset::extent,
        BasicRasterDataset::geodataXform, BasicRasterDataset::height, BasicRasterDataset::name, BasicRasterDataset::nativeExtent,
        BasicRasterDataset::noDataValues, BasicRasterDataset::pixelType, BasicRasterDataset::pyramidLevel,
        BasicRasterDataset::pyramidResamplingMethod, BasicRasterDataset::spatialReference, BasicRasterDataset::width,
        BasicRasterDataset::workspace;
    using BasicRasterDataset::AdjustPixeBlock, BasicRasterDataset::CopyMetadata, BasicRasterDataset::CopyStatistics,
        BasicRasterDataset::CreateRaster, BasicRasterDataset::CreateRasters, BasicRasterDataset::EstimateABPP,
        BasicRasterDataset::GetDirectory, BasicRasterDataset::GetFunctionTemplates, BasicRasterDataset::GetNoDataValueString,
        BasicRasterDataset::GetUOMSymbol, BasicRasterDataset::MakeDatasetName, BasicRasterDataset::PixelTypeToString,
        BasicRasterDataset::PutFunctionTemplates, BasicRasterDataset::SetupVAT, BasicRasterDataset::Synchronize;

    // The same bands as in the bands member and in the same order, but with their concrete type.
    // These raw pointers hold no references, so they are valid only while something else keeps the
    // bands alive.
    std::vector<TestBand*> testBands;
    // Created once per dataset and returned by each get_FullName call, so metadata stored through
    // one call is found again through the next.
    ComPtr<TestName> fullName = makeObject<TestName>();
    // Also decides get_IsMultidimensional: the dataset is multidimensional as long as this is not
    // null.
    ComPtr<IMultidimensionalInfo> info;
    String format, compression = L"Unknown";
    // Stays -1 until BuildPyramid is called.
    int32_t pyramidMethod = -1;  // resampling method of the last BuildPyramid call
    int32_t refreshes = 0;
    bool changed = false;

    // The default is a single 8-bit band with 10 columns and 5 rows, whose pixels run from 0 to
    // 49. At least one band is needed for ReadRasterBlock.
    explicit TestDataset(int32_t count = 1, rstPixelType type = rstPixelU8, int32_t columns = 10, int32_t rows = 5) {
        bandCount = count;
        pixelType = type;
        width = columns;
        height = rows;
        // Smaller than the default raster and no divisor of its size: 10 x 5 pixels take 3 x 2
        // blocks, with partial ones at the right and bottom.
        blockWidth = blockHeight = 4;
        name = L"test";
        // Cells have size 1 in both extents. In native space the pixel centres lie on whole
        // numbers and rows run downwards, so 10 x 5 pixels reach from -0.5 to 9.5 and from -4.5 to
        // 0.5.
        extent = makeEnvelope(0, 0, columns, rows);
        nativeExtent = makeEnvelope(-0.5, 0.5 - rows, columns - 0.5, 0.5);
        for (int32_t i = 0; i < count; ++i) {
            auto band = ComPtr<IRasterBand>::adopt(testBands.emplace_back(new TestBand));
            bands.Append(band);
            TestBand& last = *testBands.back();
            last.name = String().Format(L"Band_%d", i + 1);
            last.pixelType = type;
            last.width = columns;
            last.height = rows;
            last.extent = extent;
            last.nativeExtent = nativeExtent;
        }
        // This has to follow the loop that appends the bands. If the dataset's own references to
        // its bands counted for the dataset too, it would keep itself alive.
        for (TestBand* band : testBands) band->rasterDataset = this;  // from now on, references to them also count for the dataset
    }

    HRESULT get_FullName(IName** result) override { return answer(ComPtr<IName>(fullName), result); }
    HRESULT get_Format(BSTR* result) override { return answer(format, result); }
    HRESULT get_CompressionType(BSTR* result) override { return answer(compression, result); }
    HRESULT get_CompleteName(BSTR* result) override { return answer(completeName.IsEmpty() ? name : completeName, result); }
    HRESULT BuildPyramid(int32_t, rstResamplingTypes method) override { pyramidMethod = method; return S_OK; }
    HRESULT put_Changed(VARIANT_BOOL value) override { changed = value; return S_OK; }
    HRESULT RefreshRasterBlocks() override { ++refreshes; return S_OK; }
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override { return answer(VARIANT_TRUE, editable); }
    // Reads from the first band, whatever raster is passed.
    HRESULT ReadRasterBlock(IPnt* topLeft, IRaster*, IPixelBlock* block) override { return testBands[0]->ReadBasic(topLeft, block); }
    HRESULT WriteRasterBlock(IPnt*, IRaster*, int32_t, IPixelBlock*) override { return E_NOTIMPL; }
    HRESULT ReadPyramidBlock(IPnt*, int32_t, IRaster*, IPixelBlock*) override { return E_NOTIMPL; }
    HRESULT get_Category(BSTR*) override { return E_NOTIMPL; }
    HRESULT CanDelete(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }
    HRESULT OpenFromFile(BSTR) override { return E_NOTIMPL; }
    HRESULT AlterSpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
    HRESULT AlterGeodataXform(IGeodataXform*) override { return E_NOTIMPL; }

    HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* newInfo) override { info = newInfo; return S_OK; }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override { return answer(info, result); }
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override { return answer(asVariantBool(bool(info)), is); }
    HRESULT ConstructQueryExpression(IMultidimensionalDefinition*, BSTR*) override { return E_NOTIMPL; }
};

}
