#include "Modules/raster/gdal/FilePixels.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalCache.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/MaskFlags.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "pixelops/pixelops.h"
#include "raster/BitMask.h"

inline namespace tessarin {

namespace {

constexpr int64_t overheadBytes = 256;  // of a storage block in GDAL's cache, in addition to its pixels, more or less

uint8_t* pixelAt(const PixelPlane& plane, int32_t x, int32_t y) {
    return plane.as<uint8_t>() + (size_t(y) * size_t(plane.width) + size_t(x)) * size_t(bytesPerPixel(plane.type));
}

size_t countOf(const PixelWindow& window) { return size_t(window.width) * size_t(window.height); }

CPLErr transfer(GDALRWFlag mode, GDALRasterBand& band, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y,
                GDALDataType dataType) {
    if (flushForDirectAccess(band, window) != CE_None && mode == GF_Write) return CE_Failure;
    if (plane.type == rstPixelS8 && band.GetRasterDataType() == GDT_Byte) dataType = GDT_Byte;  // in GDAL 3.6, levels do not know the sign
    const int32_t pixelBytes = bytesPerPixel(plane.type);
    return band.RasterIO(mode, window.x, window.y, window.width, window.height, pixelAt(plane, x, y), window.width, window.height, dataType,
                         pixelBytes, GSpacing(pixelBytes) * plane.width, nullptr);
}

bool endsBlock(int32_t end, int32_t blockSize, int32_t imageSize) { return end == imageSize || end % blockSize == 0; }

// Whether a window has whole blocks of an uncompressed TIFF. GDAL would keep each in its cache, which is more useful for compressed ones.
bool areWholeBlocks(GDALDataset& dataset, GDALRasterBand& band, const PixelWindow& window, GDALDataType dataType) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    return window.x % width == 0 && window.y % height == 0 && endsBlock(window.x + window.width, width, band.GetXSize())
           && endsBlock(window.y + window.height, height, band.GetYSize()) && band.GetRasterDataType() == dataType
           && isOfDriver(dataset, "GTiff") && !dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
}

// Blocks of one band each, read through one small buffer.
CPLErr readWholeBlocks(GDALRasterBand& band, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const size_t pixelBytes = size_t(bytesPerPixel(plane.type)), line = size_t(width) * pixelBytes;
    std::vector<uint8_t> block(line * size_t(height));
    for (int32_t top = 0; top < window.height; top += height)
        for (int32_t left = 0; left < window.width; left += width) {
            const CPLErr status = band.ReadBlock((window.x + left) / width, (window.y + top) / height, block.data());
            if (status != CE_None) return status;
            for (int32_t row = 0; row < std::min(height, window.height - top); ++row)
                std::memcpy(pixelAt(plane, x + left, y + top + row), &block[size_t(row) * line],
                            size_t(std::min(width, window.width - left)) * pixelBytes);
        }
    return CE_None;
}

// A copy of a window in which missing pixels have a value. (x, y) is the position of its first pixel in the plane.
PixelPlane fillGaps(const PixelPlane& plane, int32_t x, int32_t y, const PixelWindow& window, const uint8_t* value,
                    std::vector<uint8_t>& copy) {
    const size_t pixelBytes = size_t(bytesPerPixel(plane.type));
    copy.resize(countOf(window) * pixelBytes);
    uint8_t* next = copy.data();
    for (int32_t row = y; row < y + window.height; ++row)
        for (int32_t column = x; column < x + window.width; ++column, next += pixelBytes) {
            const bool valid = plane.isValid(size_t(row) * size_t(plane.width) + size_t(column));
            std::memcpy(next, valid ? pixelAt(plane, column, row) : value, pixelBytes);
        }
    return {copy.data(), nullptr, window.width, window.height, plane.type, plane.values};
}

// Splits a window along storage blocks into parts that touch at most `blocks` of them.
std::vector<PixelWindow> partsOf(GDALRasterBand& band, const PixelWindow& window, int64_t blocks) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const int64_t across = std::min<int64_t>(blocks, window.width / width + 2), down = blocks / across;
    std::vector<PixelWindow> parts;
    for (int32_t top = 0, rows = 0; top < window.height; top += rows) {
        rows = int32_t(std::min<int64_t>(window.height - top, down * height - (window.y + top) % height));
        for (int32_t left = 0, columns = 0; left < window.width; left += columns) {
            columns = int32_t(std::min<int64_t>(window.width - left, across * width - (window.x + left) % width));
            parts.push_back({window.x + left, window.y + top, columns, rows});
        }
    }
    return parts;
}

// A process that was killed while building levels leaves some, or their masks, in a TIFF without blocks. Remote files are not checked,
// since that takes time.
bool isEmptyLevel(GDALDataset& dataset, GDALRasterBand& level) {
    const auto isEmpty = [](GDALRasterBand* band) {
        if (!band || !band->GetMetadataItem("IFD_OFFSET", "TIFF")) return false;
        int width = 0, height = 0;
        band->GetBlockSize(&width, &height);
        for (int row = 0; row * height < band->GetYSize(); ++row)
            for (int column = 0; column * width < band->GetXSize(); ++column)
                if (isStored(*band, column, row)) return false;
        return true;
    };
    return RasterFiles::IsLocal(dataset.GetDescription()) && (isEmpty(&level) || isEmpty(level.GetMaskBand()));
}

// None if random access is slow: for remote files, and for formats that are decompressed from their start.
StorageBlock findBlock(GDALDataset& dataset, GDALRasterBand& band) {
    if (*dataset.GetDescription() == '<') {  // the XML description of a radar product, which has an image for each band
        const CPLStringList files(dataset.GetFileList());
        if (files.empty() || !RasterFiles::IsLocal(files[0])) return {};
        const GDALDatasetUniquePtr image(GDALDataset::Open(files[0], GDAL_OF_RASTER));
        const bool isWhole = image && image->GetRasterXSize() == band.GetXSize() && image->GetRasterYSize() == band.GetYSize();
        return isWhole ? findBlock(*image, *image->GetRasterBand(1)) : StorageBlock();
    }
    const bool isTiff = isOfDriver(dataset, "GTiff");
    if (!RasterFiles::IsLocal(dataset.GetDescription()) || !(isTiff || isWrittenInPlace(dataset))) return {};
    StorageBlock block;
    band.GetBlockSize(&block.width, &block.height);
    // GDAL shows the rows of a single large strip as blocks.
    const bool isOneStrip = isTiff && block.height == 1 && !isStored(band, 0, 1);
    return isOneStrip ? StorageBlock() : block;
}

// Levels inside a TIFF have the mask flags of the raster even if they find no level of its mask.
bool lacksMask(GDALDataset& dataset, int overview) {
    for (GDALRasterBand* band : dataset.GetBands()) {
        GDALRasterBand* const level = isMask(band->GetMaskFlags()) ? band->GetOverview(overview) : nullptr;
        GDALRasterBand* const mask = level ? level->GetMaskBand() : nullptr;
        const bool isImplicit = dynamic_cast<GDALAllValidMaskBand*>(mask) || dynamic_cast<GDALNoDataMaskBand*>(mask);
        if (level && (isImplicit || !isMask(level->GetMaskFlags()))) return true;
    }
    return false;
}

}

bool isMask(int flags) { return flags == 0 || flags == GMF_PER_DATASET; }  // 0: of the band alone

bool bandHasMask(GDALDataset& dataset, int band) {
    const int flags = dataset.GetRasterBand(band)->GetMaskFlags();
    return flags == 0 || (flags == GMF_PER_DATASET && band == 1);
}

void storeBlocks(GDALDataset& dataset) {
    for (GDALRasterBand* band : dataset.GetBands()) {
        band->FlushCache(false);
        if (bandHasMask(dataset, band->GetBand())) band->GetMaskBand()->FlushCache(false);
    }
}

bool isWhole(const PixelPlane& plane, int32_t x, int32_t y, const PixelWindow& window) {
    for (int32_t row = y; plane.mask && row < y + window.height; ++row)
        if (!MaskBits::isFull(plane.mask, size_t(row) * size_t(plane.width) + size_t(x), size_t(window.width))) return false;
    return true;
}

CPLErr transferFlags(GDALRWFlag mode, GDALRasterBand* mask, const PixelWindow& window, std::vector<uint8_t>& flags) {
    flags.resize(countOf(window));
    int width = 0, height = 0;
    mask->GetBlockSize(&width, &height);
    PinnedBlock pinnedBlock;
    const auto isHeld = [&](const PixelWindow& part) { return pinnedBlock.Hold(std::span(&mask, 1), part.x / width, part.y / height); };
    if (mask->GetAccess() == GA_Update && !std::ranges::all_of(partsOf(*mask, window, 1), isHeld)) {
        pinnedBlock = {};
        mask->FlushCache(false);  // only this waits for other threads that are storing blocks of a mask
    }
    return mask->RasterIO(mode, window.x, window.y, window.width, window.height, flags.data(), window.width, window.height, GDT_Byte, 0, 0,
                          nullptr);
}

void showFlags(const std::vector<uint8_t>& valid, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) {
    for (int32_t row = 0; row < window.height; ++row)
        writeMaskFlags(plane.mask, size_t(y + row) * size_t(plane.width) + size_t(x), &valid[size_t(row) * size_t(window.width)],
                       size_t(window.width));
}

bool FilePixels::Describe(GDALDataset& dataset) {
    const FailedReads failedReads;
    width = dataset.GetRasterXSize();
    height = dataset.GetRasterYSize();
    bandCount = dataset.GetRasterCount();
    noData.resize(size_t(bandCount));
    photoNoData.assign(size_t(bandCount), {});
    keepsEachNoData = traitsOf(dataset).keepsEachNoData;
    overviews.clear();
    pending = {};
    hasMask = ownMasks = levelsLackMask = areLevelsRoundedDown = losesNoData = false;
    if (!bandCount) return !failedReads;
    GDALRasterBand* band = dataset.GetRasterBand(1);
    type = pixelTypeOf(band);
    for (int32_t i = 2; i <= bandCount; ++i) type = MaxPixelType(type, pixelTypeOf(dataset.GetRasterBand(i)));
    otherNoData = readOtherNoData(band);
    keepsNaN = true;
    for (int32_t i = 0; i < bandCount; ++i) {
        const GDALDataType storedType = dataset.GetRasterBand(i + 1)->GetRasterDataType();
        keepsNaN &= storedType == GDT_Float32 || storedType == GDT_Float64;
        ownMasks |= dataset.GetRasterBand(i + 1)->GetMaskFlags() == 0;
        hasMask |= bandHasMask(dataset, i + 1);
        const char* const photoValue = dataset.GetRasterBand(i + 1)->GetMetadataItem(photoNoDataItem, ownDomain);
        const char* const newValue = dataset.GetRasterBand(i + 1)->GetMetadataItem("NoData", ownDomain);
        losesNoData |= photoValue != nullptr;
        if (photoValue && !(newValue && isNone(newValue))) photoNoData[size_t(i)] = CPLAtof(photoValue);
    }
    const char* interleave = dataset.GetMetadataItem("INTERLEAVE", "IMAGE_STRUCTURE");
    bandInterleaved = bandCount == 1 || (interleave && EQUAL(interleave, "BAND"));
    const char* const compression = dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
    isPacked = compression || band->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
    isLossy = isLossyCompression(compression, dataset.GetMetadataItem("MAX_Z_ERROR", "IMAGE_STRUCTURE"));
    block = findBlock(dataset, *band);
    int blockWidth = 0, blockHeight = 0;
    band->GetBlockSize(&blockWidth, &blockHeight);
    if (blockWidth > 0 && blockHeight > 0)  // 0: there are no pixels
        lineBytes = DIV_ROUND_UP(width, blockWidth) * (int64_t(blockWidth) * bytesPerPixel(type) + overheadBytes / blockHeight) * bandCount;
    for (int32_t i = 0; i < band->GetOverviewCount() && !failedReads; ++i) {  // GDAL crashes on levels that it failed to read
        GDALRasterBand* overview = band->GetOverview(i);
        if (!overview || overview->GetXSize() < 1 || isEmptyLevel(dataset, *overview)) continue;
        const Level candidate{i, overview->GetXSize(), overview->GetYSize()};
        const auto level = int32_t(std::lround(std::log2(double(width) / candidate.width)));
        if (level < 1 || level > 30) continue;
        const bool isRoundedUp = candidate.width == levelSize(width, level) && candidate.height == levelSize(height, level);
        const auto isHalved = [&](int32_t rasterSize, int32_t size) {
            return size == levelSize(rasterSize, level) || size == std::max(rasterSize >> level, 1);
        };
        if (!isHalved(width, candidate.width) || !isHalved(height, candidate.height)) continue;
        areLevelsRoundedDown = areLevelsRoundedDown || !isRoundedUp;
        if (overviews.size() < size_t(level)) overviews.resize(size_t(level));
        overviews[size_t(level) - 1] = candidate;
        levelsLackMask = levelsLackMask || lacksMask(dataset, i);
    }
    return !failedReads;
}

int32_t FilePixels::FindLevel(int32_t level) const {
    level = levelsLackMask ? 0 : std::min(level, int32_t(overviews.size()));
    while (level > 0 && overviews[size_t(level) - 1].overview < 0) --level;
    return level;
}

int32_t FilePixels::LevelCount() const {
    return levelsLackMask ? 0 : int32_t(std::ranges::count_if(overviews, [](const Level& level) { return level.overview >= 0; }));
}

LevelGrid FilePixels::FindGrid(int32_t columns, int32_t rows, int32_t level) const {
    if (level < 1 || FindLevel(level) != level) return LevelGrid::Stretched(columns, rows, level);
    const Level& overview = overviews[size_t(level) - 1];
    return {overview.width, overview.height, 0, 0, double(columns) / overview.width, double(rows) / overview.height};
}

HRESULT FilePixels::Read(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) const {
    if (window.level > 0 && FindLevel(window.level) != window.level) return E_PENDING;
    std::vector<GDALRasterBand*> sources;
    for (const BandPlane& target : bands) {
        GDALRasterBand* band = dataset.GetRasterBand(target.band + 1);
        if (band && window.level > 0) band = band->GetOverview(overviews[size_t(window.level) - 1].overview);
        if (!band) return E_FAIL;
        sources.push_back(band);
    }
    // Reads a few storage blocks in all bands, then the next ones: GDAL's cache also has to hold the blocks of other files. For remote
    // files and mosaics, it fetches the whole window at once. While a file is written, only one block at a time may be read: for several,
    // GDAL's threads would write dirty ones to make room, block each other, and might never end.
    constexpr int64_t batch = 4 << 20;  // bytes
    const int64_t size = int64_t(block.width) * block.height * bandCount * bytesPerPixel(type);
    const bool areKept = bandInterleaved || bandCount < 128;  // with more, GDAL decompresses a block per band, unless it was the last one
    const int64_t blocks = dataset.GetAccess() == GA_Update ? 1 : size == 0 ? INT32_MAX : areKept ? std::max<int64_t>(batch / size, 1) : 1;
    // Remote blocks (size 0) would be fetched again for the next request, and levels may be compressed. What was written may still be in
    // GDAL's cache.
    const bool passesCache = size > 0 && window.level == 0 && dataset.GetAccess() != GA_Update
                             && areWholeBlocks(dataset, *sources[0], window, gdalPixels(type).type);
    const bool isDirect = passesCache && bandInterleaved;
    for (size_t i = 0; isDirect && i < bands.size(); ++i)
        if (readWholeBlocks(*sources[i], window, bands[i].plane, x, y) != CE_None) return E_FAIL;
    const auto sharedBands = dataset.GetAccess() == GA_Update ? withSharedBlocks(sources) : std::vector<GDALRasterBand*>();
    int blockWidth = 0, blockHeight = 0;
    sources[0]->GetBlockSize(&blockWidth, &blockHeight);
    const auto discardBlocks = [&](const PixelWindow& readPart) {
        for (const PixelWindow& blockPart : partsOf(*sources[0], readPart, 1))
            for (GDALRasterBand* band : sources) band->FlushBlock(blockPart.x / blockWidth, blockPart.y / blockHeight, false);
    };
    PixelWindow lastPart;  // dropped after the next one is read: otherwise the system reclaims the memory, and clears it again
    for (const PixelWindow& part : isDirect ? std::vector<PixelWindow>() : partsOf(*sources[0], window, blocks)) {
        PinnedBlock pinnedBlock;
        if (!pinnedBlock.Prepare(sharedBands, part.x / blockWidth, part.y / blockHeight)) return E_FAIL;
        for (size_t i = 0; i < bands.size(); ++i)
            if (transfer(GF_Read, *sources[i], part, bands[i].plane, x + part.x - window.x, y + part.y - window.y, gdalPixels(type).type)
                != CE_None)
                return E_FAIL;
        if (passesCache && bands.size() >= size_t(bandCount)) discardBlocks(std::exchange(lastPart, part));
    }
    discardBlocks(lastPart);  // none stays: it would be mixed with new ones once another process has edited the file
    std::vector<uint8_t> flags;
    for (size_t i = 0; i < bands.size(); ++i) {
        const PixelPlane& plane = bands[i].plane;
        if (!hasMask) BitMask(plane.width, plane.height, plane.mask, false).SetValid(x, y, window.width, window.height);
        else {
            if (flags.empty() || ownMasks) {
                if (transferFlags(GF_Read, sources[i]->GetMaskBand(), window, flags) != CE_None) return E_FAIL;
                for (uint8_t& flag : flags) flag = flag != 0;
            }
            showFlags(flags, window, plane, x, y);
        }
        for (const double other : otherNoData) Mask(plane.mask, plane.data, plane.type, Variant(other), int32_t(plane.count()));
        const std::optional<double>& value = noData[size_t(bands[i].band)];
        if (value && withFullPrecision(*value) != value)
            Mask(plane.mask, plane.data, plane.type, Variant(withFullPrecision(*value)), int32_t(plane.count()));
        if (value && window.level > 0 && type != rstPixelS8) {
            // GDAL builds levels in single precision: there the value is rounded like all others.
            Variant exact(*value), rounded(GDALAdjustValueToDataType(gdalPixels(type).type, double(float(*value)), nullptr, nullptr));
            if (!IsSameNoData(exact, rounded, type)) Mask(plane.mask, plane.data, plane.type, rounded, int32_t(plane.count()));
        }
    }
    return S_OK;
}

const std::optional<double>& FilePixels::MissingValue(int32_t band) const {
    return noData[size_t(band)] ? noData[size_t(band)] : photoNoData[size_t(band)];
}

bool FilePixels::FindMissing(int32_t band, uint8_t* element) const {
    const std::optional<double>& value = MissingValue(band);
    if ((value && NoDataAs(Variant(*value), type, element)) || (keepsNaN && NoDataAs(Variant(NAN), type, element))) return true;
    if (const auto sharedValue = sharedNoData(noData, type)) NoDataAs(Variant(*sharedValue), type, element);  // some programs ignore masks
    return false;
}

HRESULT FilePixels::Write(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    if (bands.empty()) return S_OK;
    GDALRasterBand& firstBand = *dataset.GetRasterBand(1);
    int blockWidth = 0, blockHeight = 0;
    firstBand.GetBlockSize(&blockWidth, &blockHeight);
    const bool isTiff = isOfDriver(dataset, "GTiff"), haveAll = bandInterleaved || bands.size() == size_t(bandCount);
    std::vector<GDALRasterBand*> targets;
    for (const BandPlane& source : bands) targets.push_back(dataset.GetRasterBand(source.band + 1));
    const std::vector<GDALRasterBand*> sharedBands = withSharedBlocks(targets);
    std::vector<uint8_t> copy;
    int64_t dirtyBytes = 0;  // bytes of the dirty storage blocks, in one band
    for (const PixelWindow& part : partsOf(firstBand, window, 1)) {
        const int column = part.x / blockWidth, row = part.y / blockHeight;
        int columns = 0, rows = 0;
        firstBand.GetActualBlockSize(column, row, &columns, &rows);
        const bool isBlock = part.width == columns && part.height == rows;
        // The rest of a storage block is written later. If GDAL's cache has dropped it by then, it is compressed again, and the file grows.
        if (!isBlock) growCacheFor(std::max(window.height, blockHeight) * lineBytes);
        PinnedBlock pinnedBlock;
        if (isBlock) pinnedBlock.Hold(targets, column, row);  // keeps threads with older pixels from storing theirs last
        else if (!pinnedBlock.Prepare(sharedBands, column, row)) return STG_E_WRITEFAULT;
        for (const BandPlane& source : bands) {
            GDALRasterBand* const band = dataset.GetRasterBand(source.band + 1);
            PixelPlane plane = source.plane;
            int32_t left = x + part.x - window.x, top = y + part.y - window.y;
            if (!isWhole(plane, left, top, part)) {
                uint8_t missing[16] = {};
                FindMissing(source.band, missing);
                plane = fillGaps(plane, left, top, part, missing, copy);
                left = top = 0;
            }
            if (transfer(GF_Write, *band, part, plane, left, top, gdalPixels(type).type) != CE_None) return STG_E_WRITEFAULT;
            if (!isBlock) pinnedBlock.Hold(std::span(&band, 1), column, row);
        }
        // New blocks are written to the file at once: those of many saves would fill the cache. Existing ones stay there, since the file
        // may grow each time that they are compressed.
        if (!isTiff || !isBlock || !haveAll) {
            dirtyBytes += int64_t(columns) * rows * bytesPerPixel(type) + overheadBytes;
            continue;
        }
        pinnedBlock = {};
        std::vector<GDALRasterBand*> newBands;  // found before any is flushed: later, this would wait for the thread that compresses it
        for (GDALRasterBand* band : targets)
            if (!isStored(*band, column, row)) newBands.push_back(band);
        if (newBands.size() < targets.size()) dirtyBytes += int64_t(columns) * rows * bytesPerPixel(type) + overheadBytes;
        for (GDALRasterBand* band : newBands)
            if (band->FlushBlock(column, row) != CE_None) return STG_E_WRITEFAULT;
    }
    if (!dirtyBytes) return S_OK;
    pending.written += int64_t(countOf(window) * bands.size()) * bytesPerPixel(type);
    pending.top = std::min(pending.top, window.y / blockHeight * blockHeight);
    pending.bottom = std::max(pending.bottom, std::min(((window.y + window.height - 1) / blockHeight + 1) * blockHeight, height));
    pending.bytes = std::min(pending.bytes + dirtyBytes * int64_t(sharedBands.size()), lineBytes * (pending.bottom - pending.top));
    // Blocks that contain several bands wait for the last one; otherwise they would be read for each.
    const bool isLast = std::ranges::count(targets, sharedBands.back());
    const int64_t line = int64_t(width) * int64_t(sharedBands.size()) * bytesPerPixel(type);
    const int32_t edge = (window.y - window.height) / blockHeight * blockHeight;  // no window is expected above, even with several threads
    return !isLast || SUCCEEDED(storeFinished(dataset, line, edge)) ? S_OK : STG_E_WRITEFAULT;
}

// GDAL has one cache for all files, and searches all dirty blocks in it when it needs room for its own work. So lines are stored once all
// of their pixels were received, or half of them and writing continues further down. Other lines would have to be stored again, and
// compressed ones may grow the file each time.
HRESULT FilePixels::storeFinished(GDALDataset& dataset, int64_t line, int32_t edge) {
    const int64_t allBytes = line * (pending.bottom - pending.top);
    const int32_t end = pending.written < allBytes ? edge : pending.bottom;
    const int64_t limit = std::max<int64_t>(32 << 20, isPacked ? GDALGetCacheMax64() / 2 : 0);  // further edits would compress them again
    if (DirtyBytes::TotalOfAllFiles() < limit || pending.written < allBytes / 2 || end <= pending.top) return S_OK;
    const int64_t storedBytes = line * (end - pending.top);
    RETURN_IF_FAILED(storeLines(dataset, end));
    pending.written = std::max<int64_t>(pending.written - storedBytes, 0);
    return S_OK;
}

HRESULT FilePixels::FlushDirty(GDALDataset& dataset, int64_t maxBytes) {
    return pending.bytes <= maxBytes ? S_OK : storeLines(dataset, pending.bottom);
}

HRESULT FilePixels::storeLines(GDALDataset& dataset, int32_t end) {
    const GdalErrors errors;
    for (GDALRasterBand* band : dataset.GetBands()) {
        int width = 0, height = 0;
        band->GetBlockSize(&width, &height);
        for (int row = pending.top / height; row * height < end; ++row)
            for (int column = 0; column * width < band->GetXSize(); ++column) {
                if (!storeBlock(*band, column, row)) return errors.Failure(dataset.GetDescription());
                band->FlushBlock(column, row);
            }
    }
    if (end >= pending.bottom) { pending = {}; return S_OK; }
    pending.top = end;
    pending.bytes = std::min<int64_t>(pending.bytes, lineBytes * (pending.bottom - end));
    return S_OK;
}

HRESULT FilePixels::WriteMask(GDALDataset& dataset, int32_t band, const PixelWindow& window, std::vector<uint8_t>& valid) const {
    if (!bandHasMask(dataset, band + 1)) return S_OK;
    for (uint8_t& flag : valid) flag = flag ? 255 : 0;
    return transferFlags(GF_Write, dataset.GetRasterBand(band + 1)->GetMaskBand(), window, valid) == CE_None ? S_OK : STG_E_WRITEFAULT;
}

HRESULT FilePixels::MakeMasks(GDALDataset& dataset, bool areOwn, bool haveAll) {
    RETURN_IF_FAILED(FlushDirty(dataset, 32 << 20));
    const GdalOption internal("GDAL_TIFF_INTERNAL_MASK", areOwn ? "NO" : "YES");
    // After writing pixels to a TIFF, GDAL creates no mask until it has read the directory again, as it does with a new one.
    if (!areOwn && isOfDriver(dataset, "GTiff")) {
        dataset.SetMetadataItem("Mask", "new", ownDomain);
        dataset.SetMetadataItem("Mask", nullptr, ownDomain);
        const GdalErrors errors;
        dataset.FlushCache(false);
        if (errors.Any()) return STG_E_WRITEFAULT;  // GDAL would crash on the missing directory
    }
    for (int32_t band = 1; band <= (areOwn ? bandCount : 1); ++band) {
        GDALRasterBand* const pixels = dataset.GetRasterBand(band);
        if ((areOwn ? pixels->CreateMaskBand(0) : dataset.CreateMaskBand(GMF_PER_DATASET)) != CE_None)
            return reportFailure(E_NOTIMPL, String(dataset.GetDescription()),
                                 "some pixels are missing, and the format cannot store a mask: set a NoData value");
        if (haveAll && pixels->GetMaskBand()->Fill(255) != CE_None) return STG_E_WRITEFAULT;
    }
    hasMask = true;
    ownMasks = areOwn;
    return S_OK;
}

}
