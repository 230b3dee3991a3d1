/*
 * Moves pixels between rasters and blocks on the grid of the output, which m_rasterInfo describes
 * and without which reading and writing return E_PENDING. Read clips a request to that grid, reads
 * the part inside and masks it if asked. SaveAs goes the other way: it masks what lies beyond the
 * grid, copies the cells inside the border to a block of whole tiles, and passes that to Write,
 * which tries again while the target is locked. The mask pixels last used are kept in members and
 * shared by successive reads. The remaining methods choose a pixel type and estimate temporary
 * storage.
 */
#include <chrono>
#include <thread>
#include "functions/Values.h"
#include "functions/operations/BasicOperation.h"
#include "paths/Opening.h"
#include "pixelops/copying.h"
#include "pixelops/pixelTypes.h"
#include "raster/BitMask.h"
#include "util/Addresses.h"

inline namespace tessarin {

namespace {

// Sets the raster's grid to that of the output. If `reference` is null, the raster keeps its spatial reference.
HRESULT putGrid(IRaster* raster, IRasterInfo* info, ISpatialReference* reference) {
    const auto properties = query<IRasterProps>(raster);
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    if (!properties) return E_NOINTERFACE;
    if (reference) properties->put_SpatialReference(reference);
    info->get_Extent(&extent);
    info->get_Columns(&columns);
    info->get_Rows(&rows);
    properties->put_Extent(extent.get());
    properties->put_Width(columns);
    properties->put_Height(rows);
    return S_OK;
}

// Points serve both as pixel positions and, in makeBlock, as sizes.
HRESULT makePoint(double x, double y, ComPtr<IPnt>& point) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, point));
    return point->PutCoords(x, y);
}

HRESULT makeBlock(IRaster* raster, int32_t width, int32_t height, ComPtr<IPixelBlock>& block) {
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(makePoint(width, height, size));
    return raster->CreatePixelBlock(size.get(), &block);
}

// Of the same type, so that reads convert in the same way.
HRESULT makeSimilarBlock(IPixelBlock* block, int32_t width, int32_t height, ComPtr<IPixelBlock>& result) {
    int32_t planes = 0;
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(block->get_Planes(&planes));
    // The type of plane 0 is used for all planes of the new block.
    RETURN_IF_FAILED(block->get_PixelType(0, &type));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, result));
    return query<IPixelBlockInit>(result)->Initialize(planes, width, height, type);
}

HRESULT sizeOf(IPixelBlock* block, int32_t& width, int32_t& height) {
    RETURN_IF_FAILED(block->get_Width(&width));
    return block->get_Height(&height);
}

HRESULT maskBeyond(IPixelBlock* block, int32_t columns, int32_t rows) {  // masks all but the first columns and rows
    int32_t width = 0, height = 0;
    BitMask inside;
    RETURN_IF_FAILED(sizeOf(block, width, height));
    // A block that ends within the limits has nothing to mask, which saves building a mask for
    // most inner blocks.
    if (width <= columns && height <= rows) return S_OK;
    if (!inside.SetSize(width, height)) return E_OUTOFMEMORY;
    // For a block 512 wide and a limit of 500 columns, columns 0 to 499 stay as they are and 500
    // to 511 become invalid.
    inside.SetValid(0, 0, std::min(width, columns), std::min(height, rows));
    BitMask(block, 0).Intersect(inside, 0, 0, 0, 0, width, height);
    return S_OK;
}

HRESULT rasterOfBand(IRaster* output, int32_t band, ComPtr<IRaster>& raster) {  // the raster itself if it has only one band
    const auto bands = query<IRasterBandCollection>(output);
    ComPtr<IRasterBand> singleBand;
    int32_t count = 0;
    if (bands) RETURN_IF_FAILED(bands->get_Count(&count));
    // This also covers a raster without a band collection, for which count stays 0. The band
    // number is then ignored.
    if (count < 2) { raster = output; return S_OK; }
    RETURN_IF_FAILED(bands->Item(band, &singleBand));
    // The new raster holds the output's own band, so what SaveAs writes to it ends up in that
    // band.
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Raster, raster));
    return query<IRasterBandCollection>(raster)->AppendBand(singleBand.get());
}

}

HRESULT BasicOperation::Read(IRaster* raster, int32_t column, int32_t row, bool mask, IPixelBlock* block) {
    if (!m_rasterInfo) return E_PENDING;
    if (!raster || !block) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    // If the request lies wholly inside the grid, part remains the caller's block and no copy is
    // needed.
    ComPtr<IPixelBlock> part = block;
    ComPtr<IPnt> corner;
    int32_t columns = 0, rows = 0, width = 0, height = 0;
    m_rasterInfo->get_SpatialReference(&reference);
    RETURN_IF_FAILED(putGrid(raster, m_rasterInfo.get(), reference.get()));
    RETURN_IF_FAILED(m_rasterInfo->get_Columns(&columns));
    RETURN_IF_FAILED(m_rasterInfo->get_Rows(&rows));
    RETURN_IF_FAILED(sizeOf(block, width, height));

    // Clips the request to the grid. With 1000 columns, column -1 and width 514, left is 0 and
    // partWidth is min(513, 1000) - 0 = 513; the copy below then starts at offset 0 - (-1) = 1.
    // The sums are 64-bit, since column + width may exceed the 32-bit range.
    const int32_t left = std::max(column, 0), top = std::max(row, 0);
    const int64_t partWidth = std::min<int64_t>(int64_t(column) + width, columns) - left,
                  partHeight = std::min<int64_t>(int64_t(row) + height, rows) - top;
    // Nothing of the request lies on the grid: the block is left as it was, and this is no error.
    if (partWidth < 1 || partHeight < 1) return S_OK;
    const bool isWhole = partWidth == width && partHeight == height;
    if (!isWhole) RETURN_IF_FAILED(makeSimilarBlock(block, int32_t(partWidth), int32_t(partHeight), part));
    RETURN_IF_FAILED(makePoint(left, top, corner));
    RETURN_IF_FAILED(raster->Read(corner.get(), part.get()));
    // The mask is applied to the clipped part, hence the clipped corner. S_FALSE, the answer of
    // MaskImpl when there is no mask, passes as success.
    if (mask) RETURN_IF_FAILED(Mask(left, top, part.get()));
    return isWhole ? S_OK : Copy(left - column, top - row, {}, false, part.get(), block);
}

HRESULT BasicOperation::Read(IRaster* raster, int32_t column, int32_t row, int32_t width, int32_t height, bool mask, IPixelBlock** block) {
    // Clears the output first, so that the early returns leave no stale pointer with the caller.
    RETURN_IF_FAILED(answer(nullptr, block));
    if (!m_rasterInfo) return E_PENDING;
    if (!raster || width < 1 || height < 1) return E_INVALIDARG;
    ComPtr<IPixelBlock> newBlock;
    RETURN_IF_FAILED(makeBlock(raster, width, height, newBlock));
    RETURN_IF_FAILED(Read(raster, column, row, mask, newBlock.get()));
    return answer(newBlock, block);
}

HRESULT BasicOperation::Write(IRaster* raster, int32_t column, int32_t row, IPixelBlock* block) {
    if (!m_rasterInfo) return E_PENDING;
    const auto edit = query<IRasterEdit>(raster);
    const auto blocks = query<IRawBlocks>(raster);
    ComPtr<IPnt> corner;
    if (!edit || !blocks || !block) return E_INVALIDARG;
    // A null reference leaves the target its own spatial reference, whereas Read sets that of the
    // output.
    RETURN_IF_FAILED(putGrid(raster, m_rasterInfo.get(), nullptr));
    RETURN_IF_FAILED(makePoint(column, row, corner));

    using std::chrono::milliseconds, std::chrono::steady_clock;
    // The limit is set once, before the first attempt, so time spent inside slow attempts counts
    // too.
    const auto end = steady_clock::now() + milliseconds(m_writePatience);
    // The pauses double from 2 ms: 2, 4, 8, 16, 32, 64, and then 100 each time. If any of the
    // three steps meets a lock, all of them are repeated with the same pixels.
    for (milliseconds pause(2);; pause = std::min(pause * 2, milliseconds(100))) {
        HRESULT status = edit->Write(corner.get(), block);
        if (SUCCEEDED(status)) status = blocks->Flush();
        if (SUCCEEDED(status)) status = edit->Refresh();  // lets others write
        const bool isLocked = status == E_PENDING || status == TABLE_E_LOCKED;  // another process has the file, or the geodatabase
        // Tested after an attempt, so there is at least one even if m_writePatience is 0. When
        // time runs out, the caller gets the lock status itself.
        if (!isLocked || steady_clock::now() >= end) return status;
        if (YorbThreading::IsCanceled()) return E_ABORT;
        std::this_thread::sleep_for(pause);
    }
}

HRESULT BasicOperation::MaskImpl(const wchar_t* name, int32_t column, int32_t row, IPixelBlock* block) {
    if (!block) return E_INVALIDARG;
    int32_t width = 0, height = 0, maskWidth = 0, maskHeight = 0;
    RETURN_IF_FAILED(sizeOf(block, width, height));
    if (m_maskBlock) RETURN_IF_FAILED(sizeOf(m_maskBlock.get(), maskWidth, maskHeight));
    // The cached mask fits only if name, corner and size all agree. This pays off when several
    // rasters are read for the same block. Without a cached block the mask size is 0 by 0, which
    // leads to loading.
    if (width != maskWidth || height != maskHeight || column != maskColumn || row != maskRow || maskName != name) {
        // Dropped before loading, so that a failure below cannot leave the old mask in use.
        m_maskBlock.reset();
        ComPtr<IRaster> raster;
        BString path;
        const bool isEmptyText = GetValue(m_arguments.get(), name, path) == S_OK && path.IsEmpty();
        // S_FALSE means that no mask was given, and the block stays unmasked.
        if (isEmptyText || !Exist(m_arguments.get(), name)) return S_FALSE;
        RETURN_IF_FAILED(GetValue(name, &raster));
        ComPtr<IPixelBlock> pixels;
        RETURN_IF_FAILED(makeBlock(raster.get(), width, height, pixels));
        // Read puts the mask raster on the output's grid, so its cells match those of the block
        // one to one. The mask argument is false because Read would otherwise call Mask for the
        // mask raster itself.
        RETURN_IF_FAILED(Read(raster.get(), column, row, false, pixels.get()));
        // The block and its keys are stored together, and only after a complete read, so they stay
        // consistent.
        m_maskBlock = pixels;
        maskName = name;
        maskColumn = column;
        maskRow = row;
    }
    BitMask blockMask(block, 0);
    blockMask.Intersect(BitMask(m_maskBlock.get(), 0), 0, 0, 0, 0, width, height);
    return S_OK;
}

HRESULT BasicOperation::SaveAs(IBellmanBlock* block, int32_t band, IRaster* raster, IArray* statsHistograms) {
    if (!m_rasterInfo) return E_PENDING;
    if (!block || !raster) return E_INVALIDARG;
    // Looking up the dataset's name serves the message alone, so it is skipped when nothing is
    // logged.
    if (isLogging()) {
        ComPtr<IRasterDataset> dataset;
        ComPtr<IName> name;
        BString address;
        if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
        if (const auto namedDataset = query<IDataset>(dataset)) namedDataset->get_FullName(&name);
        if (name) RasterUtil::GetCompleteName(name.get(), &address);
        log(300007, L"BasicOperation::SaveAs: Writing output block to RDS: ", WithoutSecrets(address));
    }

    int32_t columns = 0, rows = 0, tileWidth = 0, tileHeight = 0, column = 0, row = 0, width = 0, height = 0;
    m_rasterInfo->get_Columns(&columns);
    m_rasterInfo->get_Rows(&rows);
    m_rasterInfo->get_BlockWidth(&tileWidth);
    m_rasterInfo->get_BlockHeight(&tileHeight);
    if (const HRESULT status = block->GetExtent(&column, &row, &width, &height); status != S_OK) return status;
    // The block has a border of one cell on each side. The first block of a raster therefore
    // starts at column -1, and its inner cells at 0.
    const int32_t left = column + 1, top = row + 1;  // of the cells inside the border
    // A width or height of 3 is the least that leaves one inner cell. The inner cells must start
    // at a tile corner, since the output block below is made of whole tiles.
    if (tileWidth < 1 || tileHeight < 1 || width < 3 || height < 3 || left < 0 || top < 0 || left % tileWidth || top % tileHeight)
        return E_INVALIDARG;

    ComPtr<IRaster> target;
    ComPtr<IPixelBlock> pixels, output;
    RETURN_IF_FAILED(rasterOfBand(raster, band, target));
    RETURN_IF_FAILED(block->get_Pixels(&pixels));
    // The limits count from the block's own first column. With 1000 columns and column -1, the
    // first 1001 are kept: the border and cells 0 to 999.
    RETURN_IF_FAILED(maskBeyond(pixels.get(), columns - column, rows - row));
    // Rounds the inner size up to whole tiles. For tiles of 128, a width of 514 has 512 inner
    // cells and gives 511 / 128 + 1 = 4 tiles; a width of 515 gives 512 / 128 + 1 = 5.
    RETURN_IF_FAILED(makeBlock(target.get(), ((width - 3) / tileWidth + 1) * tileWidth, ((height - 3) / tileHeight + 1) * tileHeight,
                               output));
    Variant noData;
    if (const auto properties = query<IRasterProps>(target)) properties->get_NoDataValue(noData.Out());
    if (const auto outputNoData = query<IPixelBlockNoData>(output); outputNoData && !noData.IsEmpty())
        RETURN_IF_FAILED(outputNoData->put_NoDataValue(noData));
    RETURN_IF_FAILED(CopyToOutput(pixels.get(), output.get(), band, 0, 0));
    // Masks the columns and rows by which the rounding exceeds the inner cells. With 513 inner
    // cells in 640 columns, these are columns 513 to 639.
    RETURN_IF_FAILED(maskBeyond(output.get(), width - 2, height - 2));
    RETURN_IF_FAILED(Write(target.get(), left, top, output.get()));
    if (!statsHistograms) return S_OK;
    ComPtr<IStatsHistogram> statistics;
    // Computed from the output block after masking, not from the block with its border, whose
    // cells overlap the neighbouring blocks.
    RETURN_IF_FAILED(ComputeStatsHistogram(output.get(), band, &statistics));
    return statsHistograms->Add(statistics.get());
}

HRESULT BasicOperation::ComputeStatsHistogram(IPixelBlock* pixels, int32_t band, IStatsHistogram** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!pixels) return E_INVALIDARG;
    ComPtr<IStatsHistogram> statistics;
    ComPtr<IArray> planes;
    ComPtr<IRasterCalcStatsHistogramImpl> calculator;
    int32_t count = 0;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsHistogram, statistics));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, planes));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
    RETURN_IF_FAILED(pixels->get_Planes(&count));
    // Each plane gets the same object, so the result is one set of statistics for all planes
    // together.
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(planes->Add(statistics.get()));
    RETURN_IF_FAILED(InitializeHistogramInfo(calculator.get(), band));
    RETURN_IF_FAILED(calculator->Compute(pixels, -1, planes.get()));
    return answer(statistics, result);
}

HRESULT BasicOperation::PutMinimumMaximum(double minimum, double maximum) {
    const auto bands = query<IRasterInfoBands>(m_rasterInfo);
    // The leading "::" is needed because this method hides the free function of the same name.
    // Without m_rasterInfo there are no bands, and the answer is E_PENDING.
    return bands ? ::PutMinimumMaximum(bands.get(), minimum, maximum) : E_PENDING;
}

HRESULT BasicOperation::QueryMinimumMaximum(double* minimum, double* maximum) {
    const auto bands = query<IRasterInfoBands>(m_rasterInfo);
    ComPtr<IRasterStatistics> statistics;
    if (!bands) return E_PENDING;
    if (!minimum || !maximum) return E_POINTER;
    // Only the first band is asked. If it has no statistics, both outputs remain unchanged.
    if (FAILED(bands->get_Statistics(0, &statistics)) || !statistics) return S_FALSE;
    RETURN_IF_FAILED(statistics->get_Minimum(minimum));
    return statistics->get_Maximum(maximum);
}

HRESULT BasicOperation::ComputePixelType(double minimum, double maximum, rstPixelType& type) {
    type = rstPixelS32;
    // Written as a negation so that NaN on either side also counts as an unknown range. The
    // output's own type is then taken if it is an integer type up to rstPixelS32, else
    // rstPixelS32.
    if (!(minimum <= maximum)) {
        rstPixelType outputType = rstPixelUnknown;
        if (m_rasterInfo) m_rasterInfo->get_PixelType(&outputType);
        if (outputType >= 0 && outputType <= rstPixelS32) type = outputType;
        return S_OK;
    }
    for (int32_t i = rstPixelU1; i <= rstPixelU32; ++i) {
        double smallest = 0, largest = 0;
        QueryMinMax(rstPixelType(i), &smallest, &largest);
        if (smallest > minimum || maximum > largest) continue;
        // The first type that holds both limits wins, but U32 only where S32 is too small: 0 to
        // 100000 stays S32, and 0 to 3000000000 becomes U32. A range that fits none of the types
        // also keeps S32.
        if (i != rstPixelU32 || maximum > INT32_MAX) type = rstPixelType(i);
        break;
    }
    return S_OK;
}

uint32_t BasicOperation::StandardActualTempMB(rstPixelType type, uint64_t cells) {
    // Megabytes of 1000000 bytes, rounded down: one band of 200000 cells with 4 bytes each gives
    // 0. The factors are widened first, so the product is formed in 64 bits.
    return uint32_t(uint64_t(bytesPerPixel(type)) * uint64_t(m_bandCount) * cells / 1000000);
}

uint32_t BasicOperation::StandardEstimatedTempMB(rstPixelType type) {
    const auto storage = query<IRasterInfoStorage>(m_rasterInfo);
    int32_t columns = 0, rows = 0, tileWidth = 0, tileHeight = 0, packetSize = 0;
    if (!storage) return 0;
    m_rasterInfo->get_Columns(&columns);
    m_rasterInfo->get_Rows(&rows);
    m_rasterInfo->get_BlockWidth(&tileWidth);
    m_rasterInfo->get_BlockHeight(&tileHeight);
    storage->get_PacketSize(&packetSize);
    // Without usable sizes the estimate is 0; this also keeps the divisions below from dividing by
    // zero.
    if (columns < 0 || rows < 0 || tileWidth < 1 || tileHeight < 1 || packetSize < 1) return 0;
    const auto withBorders = [&](uint64_t cells, uint64_t tile) {
        // Rounds up to whole tiles and adds two border cells per block of packetSize tiles. For
        // 1000 cells, tiles of 128 and packets of 4, tiledCells is 1024 and the result 1024 + 2 *
        // (1024 / 512 + 1) = 1030. The added 1 covers a last, incomplete block.
        const uint64_t tiledCells = (cells + tile - 1) / tile * tile;
        return tiledCells + 2 * (tiledCells / (tile * uint64_t(packetSize)) + 1);
    };
    return StandardActualTempMB(type,
                                withBorders(uint64_t(columns), uint64_t(tileWidth)) * withBorders(uint64_t(rows), uint64_t(tileHeight)));
}

}
