/*
 * Computes the pixels of a raster's coarser levels and writes them into level bands that must
 * already exist: both filling functions look them up by width and fail if one is absent.
 * fillLevels makes each level from the one before it, copying pixels itself for NEAREST and MODE,
 * and otherwise letting GDAL interpolate through wrapper bands that present signed bytes and
 * missing pixels in a form it can handle. fillLikeGdal takes the bands as they are and computes
 * all levels in the same pass. The other entry points only inspect a dataset: which treatment its
 * pixels need, and how many bytes its strips take.
 */
#include "Modules/raster/gdal/FilledLevels.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/FilePixels.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalVersions.h"

inline namespace tessarin {

namespace {

bool isFloating(GDALRasterBand& band) { return GDALDataTypeIsFloating(band.GetRasterDataType()); }

// GDAL 3.6 has no type for them, and treats them as unsigned.
bool areSignedBytes(GDALRasterBand& band) { return band.GetRasterDataType() == GDT_Byte && pixelTypeOf(&band) == rstPixelS8; }

// Presents signed bytes as 16-bit integers, so that GDAL calculates with -1 where it would
// otherwise see 255. The stored bytes pass through unconverted as GDT_Byte; they get their sign
// only from being held as int8_t here.
class SignedNumbers final : public ForwardingBand {
public:
    explicit SignedNumbers(GDALRasterBand& bytes) : ForwardingBand(bytes) {
        eDataType = GDT_Int16;
        eAccess = bytes.GetAccess();
    }

protected:
    CPLErr IRasterIO(GDALRWFlag mode, int x, int y, int width, int height, void* data, int columns, int rows, GDALDataType type,
                     GSpacing pixel, GSpacing line, GDALRasterIOExtraArg* extra) override {
        // Both arrays have the size of the caller's buffer, not of the window, because RasterIO
        // may resample between the two. They are packed without gaps, which is what the spacings
        // of 0 in pass mean, while the caller's own spacings are applied row by row in eachRow.
        std::vector<int8_t> bytes(size_t(columns) * size_t(rows));
        std::vector<int16_t> numbers(bytes.size());
        const auto pass = [&] { return pixels.RasterIO(mode, x, y, width, height, bytes.data(), columns, rows, GDT_Byte, 0, 0, extra); };
        const auto eachRow = [&](auto&& copy) {
            for (int row = 0; row < rows; ++row) copy(static_cast<uint8_t*>(data) + row * line, &numbers[size_t(row) * size_t(columns)]);
        };
        if (mode == GF_Write) {
            eachRow([&](void* callerRow, void* buffer) { GDALCopyWords(callerRow, type, int(pixel), buffer, GDT_Int16, 2, columns); });
            // Interpolation can overshoot the range of a byte. Clamping stores 200 as 127; a plain
            // cast would wrap it to -56.
            std::ranges::transform(numbers, bytes.begin(), [](int16_t number) { return int8_t(std::clamp<int>(number, -128, 127)); });
            return pass();
        }
        const CPLErr status = pass();
        std::ranges::copy(bytes, numbers.begin());
        eachRow([&](void* callerRow, void* buffer) { GDALCopyWords(buffer, GDT_Int16, 2, callerRow, type, int(pixel), columns); });
        return status;
    }
};

// The value that indicates a missing pixel, in addition to a mask, as it is read from the band
std::optional<double> missingValue(GDALRasterBand& band) {
    if (band.GetColorInterpretation() == GCI_AlphaBand) return {};  // transparent pixels are valid
    const std::optional<double> value = readNoData(&band);
    const GDALDataType type = band.GetRasterDataType();
    if (value && (type == GDT_Int32 || type == GDT_UInt32)) return std::clamp(*value, -0x1p32, 0x1p32);  // GDAL hangs on larger ones
    // The pixels were rounded to 32 bits when they were stored, so the value has to be rounded
    // likewise: 0.1 as a double equals no pixel, but float(0.1) does.
    if (value && type == GDT_Float32) return float(*value);
    // A floating-point band without a NoData value still gets one, NaN. An integer band without
    // one gets an empty result, meaning that no value marks a missing pixel.
    return value || !isFloating(band) ? value : NAN;
}

// A mask that is calculated while it is read: 0 for a missing pixel, and otherwise the band's own
// mask or 255. It has the size and blocks of the band, so one block of it needs just one block of
// pixels. GDAL caches the blocks, so a mask has to be made after the pixels are final; fillLevels
// makes new ones for each level.
struct MissingMask final : GDALRasterBand {
    GDALRasterBand& pixels;
    const std::optional<double> missing;
    const std::vector<double> otherValues;
    std::vector<double> values;  // of one block

    MissingMask(GDALRasterBand& pixels, const std::optional<double>& missing)
        : pixels(pixels), missing(missing), otherValues(readOtherNoData(&pixels)) {
        eDataType = GDT_Byte;
        nRasterXSize = pixels.GetXSize();
        nRasterYSize = pixels.GetYSize();
        pixels.GetBlockSize(&nBlockXSize, &nBlockYSize);
    }
    CPLErr IReadBlock(int column, int row, void* data) override {
        // Blocks at the right and bottom edges are cut to the raster, but their rows keep the full
        // block width in memory. With 300 columns and blocks of 256, the second block reads 44
        // columns from x = 256 and still advances 256 values per row. The loops below also visit
        // the padding, which lies outside the raster, so its flags have no effect.
        const int x = column * nBlockXSize, y = row * nBlockYSize, width = std::min(nBlockXSize, nRasterXSize - x),
                  height = std::min(nBlockYSize, nRasterYSize - y);
        const auto read = [&](GDALRasterBand& from, void* to, GDALDataType type) {
            const int size = GDALGetDataTypeSizeBytes(type);
            return from.RasterIO(GF_Read, x, y, width, height, to, width, height, type, size, GSpacing(size) * nBlockXSize, nullptr);
        };
        auto* const flags = static_cast<uint8_t*>(data);
        values.resize(size_t(nBlockXSize) * size_t(nBlockYSize));
        CPLErr status = read(pixels, values.data(), GDT_Float64);
        // No pixel is missing, or only those with a NoData value, which may have been replaced by another
        if (pixels.GetMaskFlags() & (GMF_ALL_VALID | GMF_NODATA)) std::fill_n(flags, values.size(), uint8_t(255));
        else status = std::max(status, read(*pixels.GetMaskBand(), flags, GDT_Byte));
        // NaN stands for "no such value" here because it equals nothing, and a number compared
        // with an empty optional is unequal too. A missing value that is itself NaN is found by
        // the isnan test instead.
        const double fullValue = missing ? withFullPrecision(*missing) : NAN;
        for (size_t i = 0; i < values.size(); ++i)
            if (std::isnan(values[i]) || values[i] == missing || values[i] == fullValue) flags[i] = 0;
        for (const double other : otherValues)
            for (size_t i = 0; i < values.size(); ++i)
                if (values[i] == other) flags[i] = 0;
        return status;
    }
};

// A band with a mask of all missing pixels
class MaskedSource final : public ForwardingBand {
public:
    MaskedSource(GDALRasterBand& pixels, const std::optional<double>& missing) : ForwardingBand(pixels), mask(pixels, missing) {}
    // The value of a pixel that is interpolated from no valid one. GDAL converts it to a float first; other programs recognise the file's
    // value and NaN.
    double GetNoDataValue(int* hasNoData) override {
        if (hasNoData) *hasNoData = mask.missing.has_value();
        const double value = mask.missing.value_or(0);
        // Example: a 64-bit band with the NoData value 0.1 returns NaN, since float(0.1) differs
        // from 0.1 and the rounded number would match nothing. With -9999, which a float holds
        // exactly, the value itself is returned. Integer bands return theirs unchanged, or 0 if
        // they have none.
        return isFloating(pixels) && float(pixels.GetNoDataValue()) != value ? NAN : value;
    }
    // Claims a separate mask whatever the band itself reports, so that GDAL asks GetMaskBand for
    // the weights instead of comparing pixels with a NoData value.
    int GetMaskFlags() override { return GMF_PER_DATASET; }
    GDALRasterBand* GetMaskBand() override { return &mask; }

protected:
    // GDAL gives missing pixels the weight 0, but 0 times NaN is NaN.
    CPLErr IRasterIO(GDALRWFlag mode, int x, int y, int width, int height, void* data, int columns, int rows, GDALDataType type,
                     GSpacing pixel, GSpacing line, GDALRasterIOExtraArg* extra) override {
        const CPLErr status = GDALProxyRasterBand::IRasterIO(mode, x, y, width, height, data, columns, rows, type, pixel, line, extra);
        // Walks the caller's buffer with the caller's spacings, as its pixels may not be adjacent.
        // A NaN can be replaced by 0 without loss, because the mask already marks it as missing
        // and it has no weight.
        const auto clear = [&](auto zero) {
            for (int row = 0; row < rows; ++row)
                for (int column = 0; column < columns; ++column) {
                    auto& value = *reinterpret_cast<decltype(zero)*>(static_cast<uint8_t*>(data) + row * line + column * pixel);
                    if (std::isnan(value)) value = zero;
                }
        };
        // This is the type of the caller's buffer, not of the band. Integer buffers cannot hold
        // NaN and are left alone.
        if (type == GDT_Float32) clear(0.0f);
        if (type == GDT_Float64) clear(0.0);
        return status;
    }

private:
    MissingMask mask;
};

// These methods copy pixels of the finer level unchanged, while GDAL converts them to 32-bit floats.
bool isCopied(const std::string& method) { return method == "NEAREST" || method == "MODE"; }

// For each pixel of a coarser level, the first of the pixels that it covers; then the end of the last ones
std::vector<int> startsOf(int cells, int pixels, bool isNearest) {
    // For 5 pixels and 3 cells, nearest gives 0, 2, 4, 5 and the other rounding 0, 2, 3, 5. The
    // rounding is less than cells, so the last entry is exactly the number of pixels, and callers
    // can use entry i + 1 as the end of cell i. The product needs 64 bits: 50000 times 100000 does
    // not fit in an int.
    const int64_t rounding = isNearest ? cells - 1 : cells / 2;  // the first one inside it; otherwise the edges are as close as possible
    std::vector<int> starts;
    for (int64_t i = 0; i <= cells; ++i) starts.push_back(int((i * pixels + rounding) / cells));
    return starts;
}

// Finds the most frequent valid pixel of a cell. Pixels are compared as bit patterns, since
// copyRows passes unsigned integers or arrays of the same size instead of the real type.
template <class Pixel> struct Majority {
    const Pixel none;  // for a pixel that covers no valid one
    const size_t width;  // of the finer level
    std::vector<Pixel> values = {};

    Pixel Of(const Pixel* cell, const uint8_t* valid, int columns, int rows) {
        values.clear();
        for (int row = 0; row < rows; ++row, cell += width, valid += width)
            for (int column = 0; column < columns; ++column)
                if (valid[column]) values.push_back(cell[column]);
        Pixel result = none;
        ptrdiff_t count = 0;
        // Counting starts at next, so the first occurrence of a value gets its full count and
        // later ones a lower count that cannot win. The search ends once no more values remain
        // than the best count. For 3, 7, 7, 3 the count of 3 is 2, 7 only equals it, and the
        // result is 3: on a tie, the value met first wins.
        for (auto next = values.begin(); values.end() - next > count; ++next)
            if (const ptrdiff_t equal = std::count(next, values.end(), *next); equal > count) result = *next, count = equal;
        return result;
    }
};

struct CopiedRows { std::vector<uint8_t> pixels, valid, copies; };  // reused for the next ones: allocating memory takes longer than copying

// Fills some rows of a level with pixels of the finer one. mask: that of the finer level, to take the most frequent valid value; null: the
// nearest pixel.
template <class Pixel>
CPLErr copyRows(GDALRasterBand& finer, MissingMask* mask, GDALRasterBand& level, int row, int rows, CopiedRows& buffers) {
    const std::vector<int> x = startsOf(level.GetXSize(), finer.GetXSize(), !mask), y = startsOf(level.GetYSize(), finer.GetYSize(), !mask);
    const auto transfer = [](GDALRWFlag mode, GDALRasterBand& band, int top, int end, std::vector<uint8_t>& pixels, GDALDataType type) {
        const int width = band.GetXSize(), height = end - top;
        pixels.resize(size_t(width) * size_t(height) * size_t(GDALGetDataTypeSizeBytes(type)));
        return band.RasterIO(mode, 0, top, width, height, pixels.data(), width, height, type, 0, 0, nullptr);
    };
    const GDALDataType type = finer.GetRasterDataType();
    // These are the rows of the finer level that the requested rows cover. The buffers start at
    // top, so each row index into them has to be reduced by it.
    const int top = y[size_t(row)], end = y[size_t(row + rows)];
    CPLErr status = transfer(GF_Read, finer, top, end, buffers.pixels, type);
    if (mask) status = std::max(status, transfer(GF_Read, *mask, top, end, buffers.valid, GDT_Byte));
    // Nothing is written if reading failed, as the buffers may then hold leftovers of the previous
    // strip.
    if (status != CE_None) return status;
    // Remains zero if there is no missing value. Otherwise GDAL converts the value to the band's
    // type, so that its bits can be stored like those of any other pixel.
    Pixel none{};
    if (mask && mask->missing) GDALCopyWords(&*mask->missing, GDT_Float64, 0, &none, type, 0, 1);
    Majority<Pixel> majority{none, size_t(finer.GetXSize())};
    buffers.copies.resize((x.size() - 1) * size_t(rows) * sizeof(Pixel));
    const auto* const pixels = reinterpret_cast<const Pixel*>(buffers.pixels.data());
    auto* copy = reinterpret_cast<Pixel*>(buffers.copies.data());
    for (size_t i = size_t(row); i < size_t(row + rows); ++i)
        for (size_t j = 0; j + 1 < x.size(); ++j) {
            const size_t cell = size_t(y[i] - top) * majority.width + size_t(x[j]);
            *copy++ = mask ? majority.Of(&pixels[cell], &buffers.valid[cell], x[j + 1] - x[j], y[i + 1] - y[i]) : pixels[cell];
        }
    return transfer(GF_Write, level, row, row + rows, buffers.copies, type);
}

// Pixels are only moved or compared for equality, so their size is enough to choose a type, and no
// conversion can change them. The default is for the 16 bytes of a complex number with two
// doubles.
CPLErr copyRows(GDALRasterBand& finer, MissingMask* mask, GDALRasterBand& level, int row, int rows, CopiedRows& buffers) {
    switch (GDALGetDataTypeSizeBytes(finer.GetRasterDataType())) {
    case 1: return copyRows<uint8_t>(finer, mask, level, row, rows, buffers);
    case 2: return copyRows<uint16_t>(finer, mask, level, row, rows, buffers);
    case 4: return copyRows<uint32_t>(finer, mask, level, row, rows, buffers);
    case 8: return copyRows<uint64_t>(finer, mask, level, row, rows, buffers);
    default: return copyRows<std::array<uint64_t, 2>>(finer, mask, level, row, rows, buffers);
    }
}

// Levels are written in whole rows of storage blocks: if another thread stores an incomplete block, to make room in GDAL's cache, GDAL may
// lose parts of it. And the next level is computed from the stored pixels.
CPLErr storeLevels(std::span<GDALRasterBand* const> levels) {
    // CPLErr values grow with severity, so the maximum keeps the worst one. The remaining levels
    // are flushed even after a failure.
    CPLErr status = CE_None;
    for (GDALRasterBand* level : levels) status = std::max(status, level->FlushCache(false));
    return status;
}

// The masks are null for nearest neighbour.
CPLErr copyLevel(std::span<GDALRasterBand* const> from, std::span<const std::unique_ptr<MissingMask>> masks,
                 std::span<GDALRasterBand* const> to, GDALProgressFunc progress) {
    int blockWidth = 0, blockHeight = 0;
    to[0]->GetBlockSize(&blockWidth, &blockHeight);
    CopiedRows buffers;
    // The smallest multiple of the block height that is at least 128: blocks of 50 rows give (2 +
    // 1) * 50 = 150, and blocks of 256 give 256. Only the last strip may be shorter.
    const int strip = (127 / blockHeight + 1) * blockHeight, rows = to[0]->GetYSize();  // of all bands: they may be compressed together
    for (int row = 0; row < rows; row += strip) {
        // A progress function that returns false cancels the work, which is reported as a failure.
        // The rows before this one have been written by then.
        if (progress && !progress(double(row) / rows, nullptr, nullptr)) return CE_Failure;
        const int end = std::min(row + strip, rows);
        for (size_t i = 0; i < from.size(); ++i) {
            const CPLErr status = copyRows(*from[i], masks[i].get(), *to[i], row, end - row, buffers);
            if (status != CE_None) return status;
        }
    }
    return storeLevels(to);
}

// The next rows of a level, by nearest neighbour
class NearestRows {
public:
    // The starts are rounded to the nearest edge here, unlike those in copyRows without a mask: 5
    // pixels in 3 columns show the pixels 0, 2 and 3 rather than 0, 2 and 4.
    NearestRows(GDALRasterBand& raster, GDALRasterBand& level)
        : level(level), type(raster.GetRasterDataType()), x(startsOf(level.GetXSize(), raster.GetXSize(), false)),
          y(startsOf(level.GetYSize(), raster.GetYSize(), false)) {
        level.GetBlockSize(&blockWidth, &blockHeight);
    }
    // Call this for each block in a row of blocks, then WriteAbove once. A level pixel is taken
    // from the part that contains its start. As find returns the first start at or after an edge,
    // adjacent parts share the level without gaps or overlaps: with the starts 0, 2, 3, 5, the
    // part from 0 to 3 fills columns 0 and 1, and the part from 3 to 5 fills column 2.
    void Take(const std::vector<uint8_t>& pixels, int left, int top, int right, int bottom) {  // a part of the raster, in its pixel type
        const int firstColumn = find(x, left), endColumn = find(x, right), endRow = find(y, bottom);
        // The buffer must not shrink or be cleared here: it holds the columns from blocks further
        // left, and rows that still wait for a complete block.
        rows.resize(std::max(rows.size(), sizeOf(endRow - start)));
        const auto copy = [&]<class Pixel>(Pixel) {
            const auto* const part = reinterpret_cast<const Pixel*>(pixels.data());
            for (int row = find(y, top); row < endRow; ++row) {
                const Pixel* const line = part + size_t(y[size_t(row)] - top) * size_t(right - left);
                auto* const to = reinterpret_cast<Pixel*>(rows.data() + sizeOf(row - start));
                for (int column = firstColumn; column < endColumn; ++column) to[column] = line[x[size_t(column)] - left];
            }
        };
        size == 1 ? copy(uint8_t()) : size == 2 ? copy(uint16_t()) : copy(uint32_t());  // wider types need levels of their own
    }
    CPLErr WriteAbove(int bottom) {  // a row of the raster
        // Rows whose starts lie above bottom are complete, but only whole blocks of them are
        // written until the level is finished. With blocks of 128 rows and a limit of 200, rows 0
        // to 127 are written and the other 72 wait for the next call.
        const int limit = find(y, bottom), end = limit < level.GetYSize() ? limit / blockHeight * blockHeight : limit, height = end - start;
        if (!height) return CE_None;
        const int width = level.GetXSize();
        const CPLErr status = level.RasterIO(GF_Write, 0, start, width, height, rows.data(), width, height, type, 0, 0, nullptr);
        // Moves the waiting rows to the front, because Take places a row at its distance from
        // start. Both have to change together.
        rows.erase(rows.begin(), rows.begin() + ptrdiff_t(sizeOf(height)));
        start = end;
        return status;
    }

private:
    static int find(const std::vector<int>& starts, int pixel) { return int(std::ranges::lower_bound(starts, pixel) - starts.begin()); }
    size_t sizeOf(int height) const { return size_t(height) * size_t(level.GetXSize()) * size; }
    GDALRasterBand& level;
    const GDALDataType type;
    // Initialised from type, so it has to be declared after it.
    const size_t size = size_t(GDALGetDataTypeSizeBytes(type));
    const std::vector<int> x, y;  // of the pixels that it shows
    int blockWidth = 0, blockHeight = 0, start = 0;  // of the rows that are not written yet
    std::vector<uint8_t> rows;
};

// Reads each storage block of the raster once for all bands and levels.
CPLErr copyNearest(std::span<GDALRasterBand* const> from, std::span<const std::vector<GDALRasterBand*>> to, GDALProgressFunc progress) {
    const int width = from[0]->GetXSize(), height = from[0]->GetYSize();
    int blockWidth = 0, blockHeight = 0;
    from[0]->GetBlockSize(&blockWidth, &blockHeight);
    // The buffer and the reads use the type and block size of the first band, while NearestRows
    // goes by the type of its own band. So all bands passed here need the same type.
    const GDALDataType type = from[0]->GetRasterDataType();
    std::vector<uint8_t> pixels(size_t(blockWidth) * size_t(blockHeight) * size_t(GDALGetDataTypeSizeBytes(type)));
    std::vector<std::vector<NearestRows>> levels(from.size());
    for (size_t band = 0; band < from.size(); ++band)
        for (GDALRasterBand* level : to[band]) levels[band].emplace_back(*from[band], *level);
    CPLErr status = CE_None;
    for (int top = 0; top < height && status == CE_None; top += blockHeight) {
        if (progress && !progress(double(top) / height, nullptr, nullptr)) return CE_Failure;
        const int bottom = std::min(top + blockHeight, height);
        for (int left = 0; left < width; left += blockWidth)
            for (size_t band = 0; band < from.size(); ++band) {
                const int right = std::min(left + blockWidth, width), columns = right - left, rows = bottom - top;
                status = from[band]->RasterIO(GF_Read, left, top, columns, rows, pixels.data(), columns, rows, type, 0, 0, nullptr);
                if (status != CE_None) return status;
                for (NearestRows& level : levels[band]) level.Take(pixels, left, top, right, bottom);
            }
        // Only now do the rows have all their columns. Writing after each block would store rows
        // whose right part is not filled yet.
        for (auto& bandLevels : levels)
            for (NearestRows& level : bandLevels) status = std::max(status, level.WriteAbove(bottom));
    }
    for (const auto& bandLevels : to) status = std::max(status, storeLevels(bandLevels));
    return status;
}

GDALRasterBand* findLevel(GDALRasterBand* band, int factor) {
    // Levels are recognised by their width, rounded up: a raster of 1001 columns has 501 at factor
    // 2.
    for (int i = 0; i < band->GetOverviewCount(); ++i)
        if (band->GetOverview(i)->GetXSize() == (band->GetXSize() + factor - 1) / factor) return band->GetOverview(i);
    return nullptr;
}

}

static bool arePackedTogether(GDALDataset* dataset) {  // dataset: null for levels inside IMAGINE files
    const char* const interleave = dataset ? dataset->GetMetadataItem("INTERLEAVE", "IMAGE_STRUCTURE") : nullptr;
    return interleave && dataset->GetRasterCount() > 1 && EQUAL(interleave, "PIXEL");
}

static bool hasOneStrip(GDALRasterBand& band, int blockHeight) {
    // Starts at the second block, since a file offset for it or a later one proves that there is
    // more than one strip.
    for (int block = 1; block * blockHeight < band.GetYSize(); ++block)  // some may be empty, and lines of a tall strip are shown as blocks
        if (band.GetMetadataItem(CPLSPrintf("BLOCK_OFFSET_0_%d", block), "TIFF")) return false;
    return true;
}

int64_t sizeOfStrips(GDALDataset& dataset, bool areReadOnce) {
    GDALRasterBand* const firstBand = dataset.GetRasterBand(1);
    int blockWidth = 0, blockHeight = 0;
    firstBand->GetBlockSize(&blockWidth, &blockHeight);
    // Only strips that hold all bands count: separate bands, or tiles narrower than the raster,
    // give 0.
    if (!arePackedTogether(&dataset) || blockWidth < dataset.GetRasterXSize()) return 0;
    const int64_t line = int64_t(dataset.GetRasterCount()) * blockWidth * GDALGetDataTypeSizeBytes(firstBand->GetRasterDataType());
    // Example: 3 bands of bytes with 10000 columns have lines of 30000 bytes, so strips of 16 rows
    // need 160 * 30000 = 4.8 million bytes.
    if (areReadOnce) return (blockHeight + 144) * line;  // the blocks of all levels together have the pixels of 128 lines
    const bool isOne = isOfDriver(dataset, "GTiff") && hasOneStrip(*firstBand, blockHeight);
    // 2^60 bytes are more than any memory holds, so no cache can count as large enough.
    if (isOne) return int64_t(1) << 60;  // GDAL reads it from its start for each band
    // GDAL resamples 256 rows at a time, which may be in two strips. Masks and levels take as much space as one.
    return 3 * std::min(std::max(blockHeight, 256), dataset.GetRasterYSize()) * line;
}

// Calls fill(first, count) for all bands at once, or for one after the other.
template <class Fill> static CPLErr fillBands(size_t bands, bool hasRoom, GDALRasterBand& level, const Fill& fill) {
    // The step is either all bands, which gives a single call, or one band per call. A failure
    // ends the sequence.
    const size_t step = hasRoom || arePackedTogether(level.GetDataset()) ? bands : 1;  // levels would be compressed again for each
    CPLErr status = CE_None;
    for (size_t i = 0; i < bands && status == CE_None; i += step) status = fill(i, step);
    return status;
}

bool needOwnLevels(GDALDataset& dataset, const std::string& method) {
    const bool isInterpolated = !isCopied(method), isNearest = method == "NEAREST";
    bool need = false;
    for (GDALRasterBand* band : dataset.GetBands()) {
        const GDALDataType type = band->GetRasterDataType();
        const bool isUnsupported = GDALDataTypeIsComplex(type) || band->GetMetadataItem("NBITS", "IMAGE_STRUCTURE");
        // Interpolation is refused for the whole dataset by one complex band, one with NBITS, or
        // one of another type than the first, whatever earlier bands needed.
        if (isInterpolated && (isUnsupported || type != dataset.GetRasterBand(1)->GetRasterDataType())) return false;
        const std::optional<double> missing = isNearest ? std::nullopt : missingValue(*band);
        const bool hasValue = band->GetMaskFlags() & GMF_NODATA;
        // True if one band has a real mask, values that GDAL would misread or round, or a missing
        // value other than the one GDAL would use. For copying methods, a type that a float cannot
        // hold is enough: the integer 16777217 would become 16777216. The last condition also
        // covers an alpha band with a NoData value, which GDAL would skip although missingValue is
        // empty. NEAREST ignores missing values, since it copies them like others.
        need |= isMask(band->GetMaskFlags()) || (!isNearest && (isFloating(*band) || !readOtherNoData(band).empty()))
                || (isInterpolated && areSignedBytes(*band)) || (!isInterpolated && GDALDataTypeUnion(type, GDT_Float32) != GDT_Float32)
                || (missing ? !hasValue || band->GetNoDataValue() != missing : hasValue && !isNearest);
    }
    return need;
}

CPLErr fillLevels(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                  GDALProgressFunc progress) {
    const auto fill = [&](std::vector<GDALRasterBand*> from, std::vector<GDALRasterBand*> to, const auto& missing) {
        std::vector<std::unique_ptr<MissingMask>> masks(from.size());
        // The masks stay null for other methods, and copyRows takes a null mask as a request for
        // the nearest pixel.
        for (size_t i = 0; i < from.size() && method == "MODE"; ++i) masks[i] = std::make_unique<MissingMask>(*from[i], missing(i));
        // Can be dereferenced because the loop over the factors checks that the levels exist
        // before it calls fill. The factors must not be empty.
        GDALRasterBand& firstLevel = *findLevel(dataset.GetRasterBand(1), factors[0]);
        if (isCopied(method))
            return fillBands(from.size(), arePackedTogether(&dataset), firstLevel, [&](size_t i, size_t count) {
                return copyLevel(std::span(from).subspan(i, count), std::span(masks).subspan(i, count), std::span(to).subspan(i, count),
                                 progress);
            });
        // Owns the wrappers until GDAL is done, as from holds only plain pointers to them. Each
        // target is an array of one level, hence the address of the element in to.
        std::vector<std::unique_ptr<MaskedSource>> sources;
        std::vector<GDALRasterBand**> targets;
        for (size_t i = 0; i < from.size(); ++i) {
            targets.push_back(&to[i]);
            from[i] = sources.emplace_back(std::make_unique<MaskedSource>(*from[i], missing(i))).get();
        }
        return fillBands(from.size(), hasRoom, firstLevel, [&](size_t i, size_t count) {
            return GDALRegenerateOverviewsMultiBand(int(count), &from[i], 1, &targets[i], method.c_str(), progress, nullptr, nullptr);
        });
    };
    // Keeps the wrappers for the whole function, not for one factor: those around one level are
    // read again as the finer bands of the next.
    std::vector<std::unique_ptr<SignedNumbers>> numbers;
    const auto ofEachBand = [&](auto&& find) {
        std::vector<GDALRasterBand*> levelBands;
        for (GDALRasterBand* band : dataset.GetBands()) {
            levelBands.push_back(find(band));
            if (levelBands.back() && areSignedBytes(*band))
                levelBands.back() = numbers.emplace_back(std::make_unique<SignedNumbers>(*levelBands.back())).get();
        }
        return levelBands;
    };
    std::vector<GDALRasterBand*> finer = ofEachBand(std::identity());
    for (const int factor : factors) {
        const std::vector<GDALRasterBand*> levels = ofEachBand([&](GDALRasterBand* band) { return findLevel(band, factor); });
        if (std::count(levels.begin(), levels.end(), nullptr)) return CE_Failure;
        CPLErr status = fill(finer, levels, [&](size_t i) { return missingValue(*dataset.GetRasterBand(int(i) + 1)); });
        // A mask is reduced after its pixels, with 0 as its missing value. Averaging 255, 0, 0, 0
        // thus gives 255 instead of 64, and a pixel becomes 0 only if it covers no valid one. This
        // has to be finished before the next factor, which reads the mask of this level.
        for (size_t i = 0; i < levels.size() && status == CE_None; ++i)
            if (bandHasMask(dataset, int(i) + 1))
                status = fill({finer[i]->GetMaskBand()}, {levels[i]->GetMaskBand()}, [](size_t) { return std::optional(0.0); });
        if (status != CE_None) return status;
        // The next level is computed from this one, so the factors have to be in ascending order.
        finer = levels;
    }
    return CE_None;
}

bool areFilledInParts(GDALDataset& dataset, const std::string& method, bool areExternal) {
    GDALRasterBand* const firstBand = dataset.GetRasterBand(1);
    const GDALDataType type = firstBand->GetRasterDataType();
    const int flags = firstBand->GetMaskFlags();
    const bool isNearest = method == "NEAREST",
               canAverage = !GDALDataTypeIsComplex(type) && !firstBand->GetColorTable() && (flags == GMF_ALL_VALID || flags == GMF_NODATA),
               isAtOnce = !areExternal && isOfDriver(dataset, "GTiff") && (dataset.GetRasterCount() == 1 || arePackedTogether(&dataset));
    // Levels inside a GeoTIFF with one band or packed bands rule this out, as do bands that differ
    // in type and alpha bands. Averaging also needs equal mask flags and NoData values; nearest
    // neighbour does not.
    bool result = (isNearest || canAverage) && !isAtOnce;
    for (GDALRasterBand* band : dataset.GetBands()) {
        const bool lackAlike = band->GetMaskFlags() == flags && readNoData(band) == readNoData(firstBand);
        result &= band->GetRasterDataType() == type && band->GetColorInterpretation() != GCI_AlphaBand && (isNearest || lackAlike);
    }
    return result;
}

CPLErr fillLikeGdal(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                    GDALProgressFunc progress) {
    std::vector<GDALRasterBand*> bands;
    std::vector<std::vector<GDALRasterBand*>> levels;
    std::vector<GDALRasterBand**> targets;
    for (GDALRasterBand* band : dataset.GetBands()) {
        bands.push_back(band);
        for (levels.emplace_back(); const int factor : factors) levels.back().push_back(findLevel(band, factor));
        if (std::ranges::count(levels.back(), nullptr)) return CE_Failure;
        // The pointer is taken after the last level is added. It stays valid when the outer vector
        // grows, because moving a vector keeps its elements in place.
        targets.push_back(levels.back().data());
    }
    int blockWidth = 0, blockHeight = 0;
    bands[0]->GetBlockSize(&blockWidth, &blockHeight);
    GDALDataset* const levelFile = levels[0][0]->GetDataset();
    // Compressed levels of a single band, and levels with packed bands, are left to GDAL even for
    // nearest neighbour. Without a level file there is no compression to look up, and the bands
    // count as separate.
    const bool isPacked = bands.size() == 1 && levelFile && levelFile->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE"),
               canCopy = method == "NEAREST" && !isPacked && !arePackedTogether(levelFile);
    // GDAL keeps the strip that it decompressed last, and one of so many rows fills most blocks of the levels at once.
    const bool areTogether = arePackedTogether(&dataset) && (hasRoom || (canCopy && blockHeight >= 256));
    return fillBands(bands.size(), areTogether, *levels[0][0], [&](size_t first, size_t count) {
        if (canCopy) return copyNearest(std::span(bands).subspan(first, count), std::span(levels).subspan(first, count), progress);
        return GDALRegenerateOverviewsMultiBand(int(count), &bands[first], int(factors.size()), &targets[first], method.c_str(), progress,
                                                nullptr, nullptr);
    });
}

}
