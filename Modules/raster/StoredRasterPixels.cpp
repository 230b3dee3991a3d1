// Reading and writing the pixels of a stored dataset.
#include <algorithm>
#include <cmath>
#include <unistd.h>
#include "Modules/raster/BlockSampler.h"
#include "Modules/raster/Raster.h"
#include "Modules/raster/StoredRasterDataset.h"
#include "pixelops/MaskBits.h"
#include "pixelops/PixelLoop.h"
#include "pixelops/pixelops.h"
#include "raster/BasicRasterHelpers.h"

// Turns requests for blocks into windows on the stored pixels. A read takes a NativeGrid first,
// then goes to readStored if its cells coincide with stored ones, and otherwise to readResampled,
// which samples windows that it fetches through readStored in turn. Writes end in writeStored,
// which changes native pixels and no coarser level. In both directions StoredPlanes stands between
// the pixel type of the caller and that of the store, while the mask of the caller's block says
// which pixels are valid.
inline namespace tessarin {

using rasterobject::pixelAt;

namespace {

// Planes of a caller's block in the pixel type of the store, with buffers of our own if the block has another type.
struct StoredPlanes {
    // The first two lists run in parallel: entry i belongs to plane i of the block and to the i-th
    // band asked for, whose index in the dataset may be another one.
    std::vector<PixelPlane> ofCaller;
    std::vector<BandPlane> stored;
    // The planes point into these buffers. Growing the outer list moves the inner vectors, which
    // leaves their memory where it is, so earlier pointers stay valid.
    std::vector<std::vector<uint8_t>> buffers;

    HRESULT open(IPixelBlock* block, std::span<const int32_t> bands, rstPixelType type) {
        if (!block) return E_INVALIDARG;
        ofCaller.resize(bands.size());
        stored.resize(bands.size());
        for (size_t i = 0; i < bands.size(); ++i) {
            ofCaller[i] = planeOf(block, int32_t(i));
            if (!ofCaller[i] || !ofCaller[i].mask) return E_INVALIDARG;
            // Begins as the caller's plane itself, mask included. The mask stays shared even if
            // the pixels get a buffer of their own, so validity needs no conversion.
            stored[i] = {bands[i], ofCaller[i]};
            PixelPlane& plane = stored[i].plane;
            // With the same type the store works directly in the caller's memory, and nothing is
            // copied.
            if (plane.type == elementType(type) && plane.values == valuesPerPixel(type)) continue;
            buffers.emplace_back(ofCaller[i].count() * size_t(bytesPerPixel(type)));
            plane.type = elementType(type);
            plane.values = valuesPerPixel(type);
            plane.data = buffers.back().data();
        }
        return S_OK;
    }
    // A plane with a buffer of its own has another address than the caller's, so no separate flag
    // is needed.
    bool isConverted(size_t i) const { return ofCaller[i].data != stored[i].plane.data; }
};

// Whether a pixel equals the value or is NaN. Most blocks hold none, and this costs a fraction of masking them.
template <class T> PIXEL_LOOP bool occurs(const T* pixels, size_t count, T value) {
    using Flag = std::conditional_t<sizeof(T) == 1, uint8_t,
                                    std::conditional_t<sizeof(T) == 2, uint16_t, std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>>>;
    // The inner loop has no exit, which suits vector instructions, and the result is looked at
    // once per 4096 pixels. For 10000 pixels the runs end at 4096, 8192 and 10000, and a hit in
    // the first saves the other two.
    constexpr size_t step = 4096;
    for (size_t start = 0; start < count; start += step) {
        const size_t end = std::min(count, start + step);
        Flag any = 0;
        // A value that differs from itself is NaN; for integers this half is never true.
        for (size_t i = start; i < end; ++i) any |= Flag(pixels[i] == value) | Flag(pixels[i] != pixels[i]);
        if (any) return true;
    }
    return false;
}

// Masks the NoData pixels of a plane of the stored type.
void maskNoData(const PixelPlane& plane, const Variant& noData) {
    // The search can replace the masking only if the mask is still full. Then a plane without the
    // value and without NaN has nothing to mask, and Mask is left out.
    bool isNeeded = true;
    if (MaskBits::isFull(plane.mask, 0, plane.count()))
        visitElementType(plane.type, [&](auto element) {
            isNeeded = NoDataAs(noData, plane.type, &element) && occurs(plane.as<decltype(element)>(), plane.count(), element);
        });
    if (isNeeded) Mask(plane.mask, plane.data, plane.type, noData, int32_t(plane.count()));
}

bool isWhole(double value) { return std::fabs(value - std::round(value)) <= 0.05; }

}

// Takes store, size and extent together under the lock, so that one request works with values that
// belong together even if the dataset changes meanwhile. Without a store the extent stays unset,
// so callers that use it test the store first.
StoredRasterDataset::NativeGrid StoredRasterDataset::nativeGrid() const {
    std::lock_guard guard(lock);
    NativeGrid grid{store, width, height, {}};
    if (const HRESULT result = store ? nativeExtent->QueryWKSEnvelope(&grid.extent) : S_OK; FAILED(result)) throw ComError(result);
    return grid;
}

HRESULT StoredRasterDataset::readStored(const NativeGrid& native, const PixelWindow& corner, std::span<const int32_t> bandIndexes,
                                        IPixelBlock* block) {
    // The size of the window comes from the block; the corner brings position, level and slice,
    // and its position may lie outside the grid.
    StoredPlanes planes;
    RETURN_IF_FAILED(planes.open(block, bandIndexes, pixelType));
    const PixelPlane& first = planes.ofCaller[0];
    PixelWindow window = corner;
    // How many columns and rows of the block lie before the grid. A corner at x = -3 with a block
    // 8 wide gives left = 3, and the window starts at 0 with at most 5 columns. At x = -100, left
    // is 8 and no column remains. Clamping comes before the change of sign, because -INT32_MIN
    // would overflow.
    const int32_t left = -std::clamp(corner.x, -first.width, 0), top = -std::clamp(corner.y, -first.height, 0);
    window.x = std::max(corner.x, 0);
    window.y = std::max(corner.y, 0);
    const LevelGrid grid = native.store->FindGrid(native.width, native.height, corner.level);
    // Zero or negative if the block lies wholly outside; the test below relies on that.
    window.width = int32_t(std::min<int64_t>(first.width - int64_t(left), int64_t(grid.width) - window.x));
    window.height = int32_t(std::min<int64_t>(first.height - int64_t(top), int64_t(grid.height) - window.y));
    const bool isComplete = window.width == first.width && window.height == first.height;
    if (!isComplete)
        for (const BandPlane& band : planes.stored) {
            // The store fills no more than the window, so the rest has to be cleared first, or
            // pixels of an earlier read would remain in a block used again.
            std::fill_n(band.plane.mask, band.plane.maskBytes(), uint8_t(0));
            std::fill_n(band.plane.as<uint8_t>(), band.plane.count() * size_t(bytesPerPixel(band.plane.type)) * size_t(band.plane.values),
                        uint8_t(0));
        }
    if (window.width < 1 || window.height < 1) return S_OK;
    const HRESULT status = native.store->Read(window, planes.stored, left, top);
    // The corner goes from cells of the level to native pixels: with cells of 4 and a grid that
    // begins at 0, cell 5 starts at column 20. On level 0 there is nothing finer to fall back on,
    // so E_PENDING goes to the caller.
    if (status == E_PENDING && corner.level > 0)  // the level was deleted meanwhile: averages finer pixels
        return readResampled(native, grid.x + corner.x * grid.cellWidth, grid.y + corner.y * grid.cellHeight, grid.cellWidth,
                             grid.cellHeight, corner.slice, rstResampleAverage, bandIndexes, block);
    RETURN_IF_FAILED(status);

    // The order counts. Edits go on top of the stored pixels first, so that NoData is looked for
    // in them as well. The type is converted last, because a NoData value such as -9999 can no
    // longer be recognised once it has been cut to the range of U8.
    for (size_t i = 0; i < planes.stored.size(); ++i) {
        PixelPlane& plane = planes.stored[i].plane;
        if (corner.slice == 0)
            RETURN_IF_FAILED(storedBands[size_t(bandIndexes[i])]->OverlayEdits(grid.x + corner.x * grid.cellWidth,
                                                                               grid.y + corner.y * grid.cellHeight, grid.cellWidth,
                                                                               grid.cellHeight, plane));
        const bool isFloating = plane.type == rstPixelF32 || plane.type == rstPixelF64;
        Variant value = storedBands[size_t(bandIndexes[i])]->StoredNoData();
        // Sends floating-point bands without a NoData value through the masking too, which then
        // hides their NaN pixels.
        if (value.IsEmpty() && isFloating) value = Variant(NAN);
        // Pixels made of several values are not compared with NoData; the mask from the store
        // stands.
        if (plane.values == 1 && !value.IsEmpty()) maskNoData(plane, value);
        if (planes.isConverted(i))
            RETURN_IF_FAILED(Convert(plane.data, planes.ofCaller[i].data, plane.type, planes.ofCaller[i].type, int32_t(plane.count()), 0,
                                     plane.values, planes.ofCaller[i].values));
    }
    return S_OK;
}

// Reads a block whose corner is counted in cells of the given level, whether that level is stored
// or not.
HRESULT StoredRasterDataset::ReadNative(const PixelWindow& corner, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        const NativeGrid native = nativeGrid();
        if (!native.store) return E_PENDING;
        if (corner.level == 0) return readStored(native, corner, bandIndexes, block);
        if (corner.level > 30) return E_INVALIDARG;
        // Callers expect the stretched grid; a level of the same size that begins at the dataset's corner is equivalent.
        const LevelGrid storedGrid = native.store->FindGrid(native.width, native.height, corner.level),
                        grid = LevelGrid::Stretched(native.width, native.height, corner.level);
        // FindLevel may answer with another level than the one asked for; only the same number
        // means that this one is stored.
        if (storedGrid.x == 0 && storedGrid.y == 0 && storedGrid.width == grid.width && storedGrid.height == grid.height
            && native.store->FindLevel(corner.level) == corner.level)
            return readStored(native, corner, bandIndexes, block);
        // The levels do not coincide, so the cells of the stretched grid are looked up by their
        // position in native pixels.
        return readResampled(native, corner.x * grid.cellWidth, corner.y * grid.cellHeight, grid.cellWidth, grid.cellHeight, corner.slice,
                             rstResampleNearest, bandIndexes, block);
    });
}

// Describes the native pixels for a caller that does the sampling itself: size, type, levels, and
// a function that reads them.
HRESULT StoredRasterDataset::GetNativePixels(const RasterRequest& request, NativePixels& pixels, WKSEnvelope& extent) {
    const NativeGrid native = nativeGrid();
    if (!native.store) return E_PENDING;
    std::vector<int32_t> indexes;
    RETURN_IF_FAILED(request.FindBands(bands, indexes));
    extent = native.extent;
    pixels.width = native.width;
    pixels.height = native.height;
    pixels.type = pixelType;
    pixels.findLevel = [native](int32_t level) { return native.store->FindLevel(level); };
    pixels.findGrid = [native](int32_t level) { return native.store->FindGrid(native.width, native.height, level); };
    pixels.block = native.store->Block();
    // Store, band indexes and slice are captured by value, as the function is called after this
    // method has returned. The dataset is captured as a bare pointer and has to outlive it.
    pixels.read = [this, native, indexes, slice = FindSlice(request)](int32_t column, int32_t row, int32_t level,
                                                                     IPixelBlock* block) -> HRESULT {
        // The sampler may ask for a level that is not stored. Its cells are then picked from other
        // pixels by nearest position.
        if (level == 0 || native.store->FindLevel(level) == level)
            return readStored(native, {column, row, 0, 0, level, slice}, indexes, block);
        const LevelGrid grid = native.store->FindGrid(native.width, native.height, level);
        return readResampled(native, grid.x + column * grid.cellWidth, grid.y + row * grid.cellHeight, grid.cellWidth, grid.cellHeight,
                             slice, rstResampleNearest, indexes, block);
    };
    return S_OK;
}

// Position and cell size are in native pixels and may be fractions: a column of 2.5 with a cell
// width of 0.5 begins in the middle of a pixel and shows half of it per cell.
HRESULT StoredRasterDataset::readResampled(const NativeGrid& native, double column, double row, double cellWidth, double cellHeight,
                                           int32_t slice, rstResamplingTypes method, std::span<const int32_t> bandIndexes,
                                           IPixelBlock* block) {
    int32_t blockColumns = 0, blockRows = 0;
    RETURN_IF_FAILED(block->get_Width(&blockColumns));
    RETURN_IF_FAILED(block->get_Height(&blockRows));
    // Chosen for each band, since thematic bands hold class numbers: the mean of classes 1 and 3
    // is not class 2.
    std::vector<rstResamplingTypes> methods;
    for (const int32_t band : bandIndexes)
        methods.push_back(methodFor(method, method != rstResampleNearest && storedBands[size_t(band)]->IsThematic()));
    // The functions hold references to the arguments, unlike those of GetNativePixels, because the
    // sampling is over before this method returns.
    const NativePixels source{native.width,
                              native.height,
                              pixelType,
                              [&](int32_t level) { return native.store->FindLevel(level); },
                              [&](int32_t x, int32_t y, int32_t level, IPixelBlock* window) {
                                  return readStored(native, {x, y, 0, 0, level, slice}, bandIndexes, window);
                              },
                              [&](int32_t level) { return native.store->FindGrid(native.width, native.height, level); },
                              native.store->Block()};
    return sampleBlock(source, PositionGrid::Affine(blockColumns, blockRows, column, row, cellWidth, cellHeight), cellWidth, cellHeight,
                       methods, block);
}

HRESULT StoredRasterDataset::ReadRasterBlock(IPnt* topLeft, IRaster* raster, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!topLeft || !raster || !block) return E_INVALIDARG;
        const NativeGrid native = nativeGrid();
        if (!native.store) return E_PENDING;
        RasterRequest grid;
        std::vector<int32_t> indexes;
        RETURN_IF_FAILED(grid.ReadFrom(raster));
        RETURN_IF_FAILED(grid.FindBands(bands, indexes));
        // Without a band to read, the block is left as it came.
        if (indexes.empty()) return S_OK;
        const WKSEnvelope& box = native.extent;
        double x = 0, y = 0;
        topLeft->QueryCoords(&x, &y);
        static thread_local const int32_t thread = gettid();  // querying it takes as long as reading a few pixels
        // The exchange leaves this position for the next reader and fetches the previous one in a
        // single step. With blocks of 128 rows, a read at row 128 after one at row 256 by the same
        // thread counts as a reread, since 128 + 128 <= 256; one at row 200 merely overlaps.
        const Reading reading{thread, float(y)}, last = lastReading.exchange(reading);
        int32_t rows = 0;
        block->get_Height(&rows);
        // Neighbouring blocks may overlap by their margins, and row 0 begins a new scan: neither is a reread.
        if (reading.thread == last.thread && 0 < reading.row && reading.row + float(rows) <= last.row)
            native.store->ExpectRereads();
        // Everything below is in native pixels. On a dataset with xmin 0, ymax 16 and cells of 2,
        // a raster with xmin 4 and ymax 14 begins at column 2 and row 1; rows count downwards from
        // ymax. A scale of 2 means that a raster cell is as wide as two native ones.
        const double nativeWidth = (box.xmax - box.xmin) / native.width, nativeHeight = (box.ymax - box.ymin) / native.height;
        const double scaleX = grid.CellWidth() / nativeWidth, scaleY = grid.CellHeight() / nativeHeight;
        const double column = (grid.extent.xmin - box.xmin) / nativeWidth + x * scaleX,
                     row = (box.ymax - grid.extent.ymax) / nativeHeight + y * scaleY;
        // Written as !(scale > 0) so that NaN fails as well as zero and negative scales.
        if (!std::isfinite(column) || !std::isfinite(row) || !(scaleX > 0) || !(scaleY > 0)) return E_INVALIDARG;

        // Levels are aligned with the native grid only if each of their cells covers whole native ones.
        const int32_t level = std::max(int32_t(std::lround(std::log2(scaleX))), 0), slice = FindSlice(grid);
        // The level is the power of two nearest to the scale: scale 2 gives level 1, while 3 gives
        // level 2 with factor 4 and then fails the match. Scales below 1 stay on level 0.
        const double factor = std::exp2(level);
        const LevelGrid storedGrid = level <= 30 ? native.store->FindGrid(native.width, native.height, level) : LevelGrid();
        const double left = (column - storedGrid.x) / factor, top = (row - storedGrid.y) / factor;
        // The cell sizes may differ a little, as long as the error adds up to less than half a
        // cell over the whole raster: with 1000 columns, less than 0.0005 per cell. The bound of
        // 1e9 keeps the rounded positions within int32_t.
        const bool match = std::fabs(scaleX / factor - 1) * grid.columns < 0.5 && std::fabs(scaleY / factor - 1) * grid.rows < 0.5
                           && std::fabs(left) < 1e9 && std::fabs(top) < 1e9;
        // On level 0 equal cell sizes are enough, and the position is rounded to a whole cell. A
        // coarser level must also be stored, have cells of exactly the factor and begin on a whole
        // cell; methods that work on an area go to the sampler instead.
        if (match
            && (level == 0
                || (level <= 30 && !isArea(grid.method) && isWhole(left) && isWhole(top) && storedGrid.cellWidth == factor
                    && storedGrid.cellHeight == factor && storedGrid.IsWithin(native.width, native.height)
                    && native.store->FindLevel(level) == level)))
            RETURN_IF_FAILED(
                readStored(native, {int32_t(std::lround(left)), int32_t(std::lround(top)), 0, 0, level, slice}, indexes, block));
        else
            RETURN_IF_FAILED(readResampled(native, column, row, scaleX, scaleY, slice, grid.method, indexes, block));
        // The raster's NoData value is masked last. That step can be skipped for native pixels
        // known not to hold it, but not for resampled ones, since mixing can produce the value: 4
        // and 6 average to 5.
        const bool isMasked = match && level == 0 && isFreeOfNoData(grid.NoData(), indexes, block);
        return grid.NoData().vt == VT_EMPTY || isMasked ? S_OK : Mask(grid.NoData(), query<IPixelBlock3>(block).get());
    });
}

// Whether a block read as stored cannot hold the raster's NoData value: the bands have the same one, and all pixels are valid.
bool StoredRasterDataset::isFreeOfNoData(const VARIANT& noData, std::span<const int32_t> bandIndexes, IPixelBlock* block) const {
    rstPixelType type = rstPixelUnknown;
    // A conversion could create the value, as when 300 becomes 255 in U8, so the block must have
    // the stored type.
    if (noData.vt == VT_EMPTY || block->get_PixelType(0, &type) != S_OK || type != pixelType) return false;
    for (size_t i = 0; i < bandIndexes.size(); ++i) {
        const Variant bandValue = storedBands[size_t(bandIndexes[i])]->StoredNoData();
        Variant rasterValue;
        if (!bandValue.IsNumeric() || FAILED(GetNoDataElement(noData, int32_t(i), rasterValue)) || !rasterValue.IsNumeric()
            || double(rasterValue) != double(bandValue))
            return false;
        // readStored has already masked the pixels equal to the band's value; if the mask is still
        // full, there were none.
        if (const PixelPlane plane = planeOf(block, int32_t(i)); !MaskBits::isFull(plane.mask, 0, plane.count())) return false;
    }
    return true;
}

// The point is counted in cells of the level. The raster only says which bands and which slice to
// read; its extent and cell size play no part.
HRESULT StoredRasterDataset::ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* raster, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!topLeft || !raster || !block || level < 0) return E_INVALIDARG;
        RasterRequest grid;
        std::vector<int32_t> indexes;
        RETURN_IF_FAILED(grid.ReadFrom(raster));
        RETURN_IF_FAILED(grid.FindBands(bands, indexes));
        double x = 0, y = 0;
        topLeft->QueryCoords(&x, &y);
        return indexes.empty() ? S_OK
                               : ReadNative({pixelAt(std::floor(x)), pixelAt(std::floor(y)), 0, 0, level, FindSlice(grid)}, indexes, block);
    });
}

HRESULT StoredRasterDataset::WriteNative(int32_t column, int32_t row, std::span<const int32_t> bandIndexes, bool erase,
                                         IPixelBlock* block) {
    return guarded([&] { return writeStored(nativeGrid(), column, row, bandIndexes, erase, block); });
}

HRESULT StoredRasterDataset::writeStored(const NativeGrid& native, int32_t column, int32_t row, std::span<const int32_t> bandIndexes,
                                         bool erase, IPixelBlock* block) {
    VARIANT_BOOL editable = VARIANT_FALSE;
    // Starts as not editable, so a failing query also refuses the write.
    if (get_IsEditable(&editable); !editable) return STG_E_ACCESSDENIED;
    StoredPlanes planes;
    RETURN_IF_FAILED(planes.open(block, bandIndexes, pixelType));
    const PixelPlane& first = planes.ofCaller[0];
    PixelWindow window;
    // Clips as readStored does, but against the native grid. A block of 4 columns written at
    // column 1 of a dataset 4 wide keeps 3 of them; left and top tell the store where in the block
    // the window begins.
    const int32_t left = -std::clamp(column, -first.width, 0), top = -std::clamp(row, -first.height, 0);
    window.x = std::max(column, 0);
    window.y = std::max(row, 0);
    window.width = int32_t(std::min<int64_t>(first.width - int64_t(left), int64_t(native.width) - window.x));
    window.height = int32_t(std::min<int64_t>(first.height - int64_t(top), int64_t(native.height) - window.y));
    // A block wholly outside is no error: there is nothing to write.
    if (window.width < 1 || window.height < 1) return S_OK;

    // Erasing is writing with an empty mask. It replaces the mask of the block, so every pixel in
    // the window becomes invalid, whatever the caller had masked. All planes have the size of the
    // block, so one mask serves them all.
    const std::vector<uint8_t> emptyMask(erase ? first.maskBytes() : 0);
    for (size_t i = 0; i < planes.stored.size(); ++i) {
        PixelPlane& plane = planes.stored[i].plane;
        if (erase) plane.mask = const_cast<uint8_t*>(emptyMask.data());
        if (planes.isConverted(i))
            RETURN_IF_FAILED(Convert(planes.ofCaller[i].data, plane.data, planes.ofCaller[i].type, plane.type, int32_t(plane.count()), 0,
                                     planes.ofCaller[i].values, plane.values));
    }
    RETURN_IF_FAILED(native.store->Write(window, planes.stored, left, top));
    // Comes after the write has succeeded, because a failed one returns above and keeps the
    // statistics.
    PixelsWritten(bandIndexes);
    return S_OK;
}

void StoredRasterDataset::PixelsWritten(std::span<const int32_t> bandIndexes) {
    for (const int32_t band : bandIndexes)
        if (size_t(band) < storedBands.size()) storedBands[size_t(band)]->DropStatistics();  // another program may have added some
}

// The raster's own transformer finds the cells, as for its reads.
static HRESULT findCorners(IRaster* raster, int32_t column, int32_t row, IPixelBlock* block, std::vector<WKSPoint>& corners) {
    ComPtr<IRasterXformer> xformer;
    int32_t columns = 0, rows = 0;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterXformer(&xformer);
    const auto finder = query<INativeCellFinder>(xformer);
    // Without a transformer that can locate native cells, the write is refused instead of guessing
    // where the block belongs.
    if (!finder) return E_NOINTERFACE;
    RETURN_IF_FAILED(block->get_Width(&columns));
    RETURN_IF_FAILED(block->get_Height(&rows));
    return finder->FindCorners(column, row, columns, rows, corners);
}

HRESULT StoredRasterDataset::WriteRasterBlock(IPnt* topLeft, IRaster* raster, int32_t mode, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!topLeft || !raster || !block || mode < 1 || mode > 2) return E_INVALIDARG;
        RasterRequest grid;
        std::vector<int32_t> indexes;
        RETURN_IF_FAILED(grid.ReadFrom(raster));
        RETURN_IF_FAILED(grid.FindBands(bands, indexes));
        if (indexes.empty()) return S_OK;
        // The first write to an empty dataset gives it the grid of the raster. This has to come
        // before nativeGrid, whose copy would otherwise still have no size and clip everything
        // away.
        if (width < 1 || height < 1) RETURN_IF_FAILED(AdoptGrid(grid));
        const NativeGrid native = nativeGrid();
        if (!native.store) return E_PENDING;
        double x = 0, y = 0;
        topLeft->QueryCoords(&x, &y);
        // The same tolerance as in isWhole: 2.97 is taken as 3, while 2.9 stays in cell 2.
        const int32_t column = pixelAt(std::floor(x + 0.05)), row = pixelAt(std::floor(y + 0.05));
        std::vector<WKSPoint> corners;
        RETURN_IF_FAILED(findCorners(raster, column, row, block, corners));
        for (const WKSPoint& corner : corners)  // each is clipped to the dataset, and writes what the other does not
            RETURN_IF_FAILED(writeStored(native, pixelAt(column + corner.x), pixelAt(row + corner.y), indexes, mode == 2, block));
        return S_OK;
    });
}

// Multiplies as double, since block 3000000 with a width of 1024 begins beyond the range of
// int32_t.
PixelWindow StoredRasterDataset::CornerOf(int32_t blockColumn, int32_t blockRow, int32_t level) const {
    return {pixelAt(double(blockColumn) * blockWidth), pixelAt(double(blockRow) * blockHeight), 0, 0, level};
}

HRESULT StoredRasterDataset::ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!block || level < 0) return E_INVALIDARG;
        // Blocks hold all bands in the order of the dataset, so the caller's block needs a plane
        // with a mask for each, or open refuses it.
        std::vector<int32_t> allBands(storedBands.size());
        for (size_t i = 0; i < allBands.size(); ++i) allBands[i] = int32_t(i);
        return ReadNative(CornerOf(blockColumn, blockRow, level), allBands, block);
    });
}

HRESULT StoredRasterDataset::WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        // Only native pixels can be written; coarser levels are refused.
        if (!block || level != 0) return E_INVALIDARG;
        std::vector<int32_t> allBands(storedBands.size());
        for (size_t i = 0; i < allBands.size(); ++i) allBands[i] = int32_t(i);
        const PixelWindow corner = CornerOf(blockColumn, blockRow, level);
        return WriteNative(corner.x, corner.y, allBands, false, block);
    });
}

}
