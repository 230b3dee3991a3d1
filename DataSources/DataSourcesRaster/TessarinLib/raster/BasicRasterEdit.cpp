// Writing: blocks into the dataset, storage blocks and single pixels into the bands; and reading while edits are pending.
#include <algorithm>
#include <cmath>
#include "pixelops/conversion.h"
#include "pixelops/masking.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using namespace rasterobject;

// Shared by Write and FindCornersOnBand, so that callers get the same explanation whichever way an
// edit takes.
static HRESULT refuseResampled() {
    return refuse(E_INVALIDARG, L"Pixels can only be edited where the raster shows its bands without resampling or projection.");
}

// Gives S_OK with VARIANT_TRUE if edits are possible. An editable but empty dataset is accepted at
// once; otherwise each band must have the pixel type and the cell size of the raster.
HRESULT BasicRaster::CanEdit(VARIANT_BOOL* can) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, can));
    ComPtr<IRasterDataset> dataset;
    get_RasterDataset(&dataset);
    if (auto dataset3 = query<IRasterDataset3>(dataset)) {
        // The dataset writes its answer straight into can, so the value is already true when an
        // empty dataset returns S_OK below. It is set back to false before the bands are checked,
        // because the returns in that loop leave it as it is.
        if (FAILED(dataset3->get_IsEditable(can)) || *can != VARIANT_TRUE) return S_FALSE;
        VARIANT_BOOL empty = VARIANT_FALSE;
        if (SUCCEEDED(dataset3->get_IsEmpty(&empty)) && empty == VARIANT_TRUE) return S_OK;  // adopts the raster's grid
    }
    *can = VARIANT_FALSE;

    // The raster must show its bands unconverted and unresampled.
    double cellX = 0, cellY = 0;
    MeanCellSize(&cellX, &cellY);
    // The tolerance is relative: a cell size of 30 may differ by about 3e-7. A division of zero by
    // zero gives NaN, which fails the comparison and so counts as different.
    const auto same = [](double a, double b) { return std::fabs(a / b - 1) <= 1e-8; };
    for (const ComPtr<IRasterBand>& band : bands) {
        const auto properties = query<IRasterProps>(band);
        rstPixelType type = rstPixelUnknown;
        ComPtr<IPnt> size;
        double x = 0, y = 0;
        if (!properties || FAILED(properties->get_PixelType(&type)) || type != pixelType) return S_FALSE;
        if (FAILED(properties->MeanCellSize(&size)) || !size || FAILED(size->QueryCoords(&x, &y)) || !same(cellX, x) || !same(cellY, y))
            return S_FALSE;
    }
    *can = VARIANT_TRUE;
    return S_OK;
}

HRESULT BasicRaster::Refresh() {
    return guarded([&]() -> HRESULT {
        const PixelChange change;
        // The list of datasets must be brought up to date before the loop walks it. Datasets
        // without IRasterDataset3 are passed over, and the first failure ends the refresh.
        RETURN_IF_FAILED(FindRasterDatasets());
        for (IRasterDataset* const dataset : datasets)
            if (const auto dataset3 = query<IRasterDataset3>(dataset)) RETURN_IF_FAILED(dataset3->RefreshRasterBlocks());
        return S_OK;
    });
}

// Brings the block to the element type of the raster, then lets the dataset write it. If the
// dataset has no IRasterDataset3, WriteExternal takes the block instead.
HRESULT BasicRaster::Write(IPnt* topLeft, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!block) return E_POINTER;
        if (!topLeft) return E_INVALIDARG;
        RETURN_IF_FAILED(EvaluateSelf());
        ComPtr<IPixelBlock> convertedBlock = block;
        const BlockShape shape = shapeOf(block);
        // Surplus planes are accepted, but each band needs a plane of its own.
        if (shape.planes < bands.Count()) return refusePlanes(shape.planes, bands.Count());
        // Element types are compared rather than pixel types, so pixel types that share an element
        // type need no conversion. A conversion goes to a new block, which leaves the caller's
        // block unchanged.
        if (elementType(shape.type) != elementType(pixelType)) {
            RETURN_IF_FAILED(CreatePixelBlock(shape.width, shape.height, pixelType, &convertedBlock));
            RETURN_IF_FAILED(Convert(query<IPixelBlock3>(block).get(), query<IPixelBlock3>(convertedBlock).get(), 0));
        }
        const PixelChange change;
        ComPtr<IRasterDataset> dataset;
        get_RasterDataset(&dataset);
        if (auto dataset3 = query<IRasterDataset3>(dataset)) {
            const HRESULT status = dataset3->WriteRasterBlock(topLeft, query<IRaster>(this).get(), 1, convertedBlock.get());
            // E_INVALIDARG from the dataset is replaced by the refusal that carries a readable
            // reason; other results pass through unchanged.
            return status == E_INVALIDARG ? refuseResampled() : status;
        }
        return WriteExternal(topLeft, convertedBlock.get());
    });
}

// Takes the same way through the dataset as Write, but passes 2 where Write passes 1. The block is
// not converted, and there is no other way to erase if the dataset lacks IRasterDataset3.
HRESULT BasicRaster::Erase(IPnt* topLeft, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!block) return E_POINTER;
        const PixelChange change;
        ComPtr<IRasterDataset> dataset;
        get_RasterDataset(&dataset);
        const auto dataset3 = query<IRasterDataset3>(dataset);
        return dataset3 ? dataset3->WriteRasterBlock(topLeft, query<IRaster>(this).get(), 2, block) : E_INVALIDARG;
    });
}

// Storage blocks. A block with one plane is passed to the bands unchanged, one after the other.

HRESULT BasicRaster::ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        const int32_t planes = shapeOf(block).planes;
        // Only level 0 is served. A block has either one plane or at least one for each band: with
        // three bands, two planes are refused.
        if (level != 0 || !block || (planes > 1 && planes < bands.Count())) return E_INVALIDARG;
        ComPtr<IPixelBlock> bandBlock;
        RETURN_IF_FAILED(PreparePixelBlock(block, &bandBlock));
        for (int32_t i = 0; i < bands.Count(); ++i) {
            const auto storage = query<IRawBlocks>(bands[i]);
            if (!storage) return E_NOINTERFACE;
            RETURN_IF_FAILED(storage->ReadBlock(blockColumn, blockRow, 0, bandBlock.get()));
            // With several planes, bandBlock is a buffer that each band overwrites, so its pixels
            // must be copied to plane i before the next band is read. With one plane the bands
            // share the caller's block, and the pixels of the last band remain in it.
            if (planes > 1) RETURN_IF_FAILED(CopyPixelBlock(bandBlock.get(), 0, block, i));
        }
        return S_OK;
    });
}

HRESULT BasicRaster::WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        const int32_t planes = shapeOf(block).planes;
        if (level != 0 || !block || (planes > 1 && planes < bands.Count())) return E_INVALIDARG;
        const PixelChange change;
        ComPtr<IPixelBlock> bandBlock;
        RETURN_IF_FAILED(PreparePixelBlock(block, &bandBlock));
        for (int32_t i = 0; i < bands.Count(); ++i) {
            const auto storage = query<IRawBlocks>(bands[i]);
            if (!storage) return E_NOINTERFACE;
            // The reverse order of ReadBlock: the plane is copied to the buffer before the band
            // writes it. A block with one plane goes to every band. If a band fails, the bands
            // before it have already been written.
            if (planes > 1) RETURN_IF_FAILED(CopyPixelBlock(block, i, bandBlock.get(), 0));
            RETURN_IF_FAILED(storage->WriteBlock(blockColumn, blockRow, 0, bandBlock.get()));
        }
        return S_OK;
    });
}

HRESULT BasicRaster::Flush() {
    // A failing band does not keep the others from being flushed. The first failure is remembered
    // and returned at the end.
    HRESULT result = S_OK;
    for (const ComPtr<IRasterBand>& band : bands)
        if (const auto storage = query<IRawBlocks>(band))
            if (const HRESULT status = storage->Flush(); FAILED(status) && SUCCEEDED(result)) result = status;
    return result;
}

// Position of the raster in pixels of its bands

namespace {

// Rounds a position that was computed from map units to a whole pixel if it is within a twentieth of one.
double snapped(double position) {
    const double rounded = std::round(position);
    // 11.96 becomes 12, while 11.9 stays as it is. Whole numbers let FindCornersOnBand test
    // positions for equality in spite of rounding errors.
    return std::fabs(position - rounded) <= 0.05 ? rounded : position;
}

}

// Expresses the upper left corner of the raster in pixels of the band, and the cell size of the
// raster as a multiple of the band's. S_FALSE means that the position cannot be determined and
// grid is unchanged. Spatial references are not compared here; FindCornersOnBand does that.
HRESULT BasicRaster::FindOnBand(int32_t band, BandGrid& grid) {
    const auto geoDataset = query<IGeoDataset2>(bands[band]);
    const auto properties = query<IRasterProps>(bands[band]);
    if (!geoDataset || !properties || !extent) return S_FALSE;
    ComPtr<IEnvelope> bandExtent;
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(geoDataset->get_NativeExtent(&bandExtent));
    RETURN_IF_FAILED(properties->get_Width(&columns));
    RETURN_IF_FAILED(properties->get_Height(&rows));
    double cellX = 0, cellY = 0;
    RETURN_IF_FAILED(MeanCellSize(&cellX, &cellY));
    const WKSEnvelope area = cornersOf(extent.get()), box = cornersOf(bandExtent.get());
    const double bandCellX = (box.xmax - box.xmin) / columns, bandCellY = (box.ymax - box.ymin) / rows;
    // Written as a negation so that NaN is rejected too, which a test for <= 0 would let through.
    if (!(bandCellX > 0) || !(bandCellY > 0)) return S_FALSE;
    // Rows count downwards from ymax, hence the reversed difference. For a band with cells of 10
    // from x = 0 and a raster with cells of 20 from x = 30, the column is 3 and scaleX is 2.
    grid = {snapped((area.xmin - box.xmin) / bandCellX), snapped((box.ymax - area.ymax) / bandCellY), cellX / bandCellX, cellY / bandCellY};
    return S_OK;
}

// Finds the offset to add to a column and row of the raster to get the pixel of the band. Any grid
// that would need resampling is refused, since an edited pixel would then have no single
// counterpart.
HRESULT BasicRaster::FindCornersOnBand(int32_t band, int32_t column, int32_t row, int32_t columns, int32_t rows,
                                       std::vector<WKSPoint>& corners) {
    BandGrid grid;
    const HRESULT status = FindOnBand(band, grid);
    RETURN_IF_FAILED(status);
    corners = {{0, 0}};
    // Without a known position, the offset stays 0 and raster pixels are taken as band pixels.
    if (status != S_OK) return S_OK;
    // Projected or rotated images are resampled, unless only the range of longitudes differs.
    if (geodataXform && !isIdentity(geodataXform.get())) {
        RETURN_IF_FAILED(InitializeXformer());
        // With a transformation, only the transformer can tell where the pixels lie. If it offers
        // no INativeCellFinder or cannot find the corners, the edit is refused.
        const auto finder = query<INativeCellFinder>(rasterXformer);
        return finder && SUCCEEDED(finder->FindCorners(column, row, columns, rows, corners)) ? S_OK : refuseResampled();
    }
    ComPtr<ISpatialReference> rasterReference, bandReference;
    get_SpatialReference(&rasterReference);
    if (const auto geoDataset = query<IGeoDataset2>(bands[band])) geoDataset->get_NativeSpatialReference(&bandReference);
    // The references are compared only if both are valid; a missing one does not prevent editing.
    if (IsValidSpatialReference(rasterReference.get()) && IsValidSpatialReference(bandReference.get())
        && !IsEqualLeftLongitudeNoNames(rasterReference.get(), bandReference.get()))
        return refuseResampled();
    // Limits the error summed over the whole raster, not per pixel. With 4000 columns a scale of
    // 1.00001 drifts by 0.04 pixels and passes, while 1.0001 drifts by 0.4 and is refused. The
    // negation also refuses NaN.
    const auto differs = [](double scale, int32_t count) { return !(std::fabs(scale - 1) * count <= 0.05); };
    // The exact comparison works because FindOnBand has already snapped the position. The limit
    // keeps it well within the range of int32_t.
    const auto isInteger = [](double position) { return std::fabs(position) < 1e9 && position == std::round(position); };
    if (differs(grid.scaleX, width) || differs(grid.scaleY, height) || !isInteger(grid.column) || !isInteger(grid.row))
        return refuseResampled();
    corners = {{grid.column, grid.row}};
    return S_OK;
}

// Single pixels

namespace {

// One number for each band, or a failure.
HRESULT numbersOf(const VARIANT& value, int32_t count, std::vector<double>& numbers) {
    const Variant variant = value;
    if (variant.IsNumeric()) {
        // A single number applies to all bands. NaN is let through here, and SetPixelValue takes
        // it as a request to erase.
        numbers.assign(count, double(variant));
        return S_OK;
    }
    const wchar_t* const reason = L"A pixel value must be a number, or an array with one number per band.";
    if (!variant.IsArray()) return refuse(E_FAIL, reason);
    // Only the first count elements are read; further ones are ignored. The numbers are appended,
    // so the vector must be empty on entry.
    for (int32_t i = 0; i < count; ++i) {
        Variant element;
        if (FAILED(GetSafeArrayElement(value, i, element)) || !element.IsNumeric()) return refuse(E_INVALIDARG, reason);
        numbers.push_back(double(element));
    }
    return S_OK;
}

}

// Writes one pixel into every band, each with its own number, by reading it into a block of one
// pixel, changing it there and writing it back. NaN erases the pixel.
HRESULT BasicRaster::SetPixelValue(int32_t column, int32_t row, VARIANT value) {
    const int32_t count = bands.Count();
    // The count must match the one in editBandCount, so an edit does not go on after the number of
    // bands has changed.
    if (count < 1 || editBandCount != count) return refuse(E_PENDING, L"No edit has begun on this raster.");
    return guarded([&]() -> HRESULT {
        std::vector<double> numbers;
        RETURN_IF_FAILED(numbersOf(value, count, numbers));
        ComPtr<IPixelBlock> pixelBlock;
        RETURN_IF_FAILED(makeBlock(1, 1, 1, pixelType, pixelBlock));
        // Positions outside the raster are ignored.
        if (extent && (column < 0 || row < 0 || column >= width || row >= height)) return S_OK;
        // If one band refuses because it is resampled, the function returns while all bands are
        // still unchanged.
        std::vector<ComPtr<IPnt>> corners(static_cast<size_t>(count));  // all of them before the first edit
        for (int32_t i = 0; i < count; ++i) {
            std::vector<WKSPoint> bandCorners;
            RETURN_IF_FAILED(FindCornersOnBand(i, column, row, 1, 1, bandCorners));
            // The corner is an offset: with (5, 2), pixel (3, 1) of the raster is pixel (8, 3) of
            // the band.
            RETURN_IF_FAILED(makePnt(bandCorners[0].x + column, bandCorners[0].y + row, corners[size_t(i)]));
        }
        Variant fallback;
        ::GetNoDataValue(pixelType, &fallback);
        const PixelChange change;

        for (int32_t i = 0; i < count; ++i) {
            const auto pixels = query<IRawPixels>(bands[i]);
            const ComPtr<IPnt>& corner = corners[size_t(i)];
            const PixelPlane plane = planeOf(pixelBlock.get(), 0);
            if (!pixels || !plane) return E_NOINTERFACE;
            double number = numbers[i];
            const bool erase = std::isnan(number);
            if (erase) {  // the stored value then marks the pixel as invalid
                Variant bandNoData;
                GetNoDataElement(GetNoData(), i, bandNoData);
                // The NoData value of the raster for this band comes first; the default of the
                // pixel type serves only if there is none.
                if (!bandNoData.IsNumeric()) bandNoData = fallback;
                if (bandNoData.IsNumeric()) number = double(bandNoData);
            }
            // Types that cannot hold a plain number keep their value.
            RETURN_IF_FAILED(pixels->Read(corner.get(), pixelBlock.get()));
            const bool isWritten = visitElementType(plane.type, [&](auto element) {
                using T = decltype(element);
                // The number is first limited to 64 bits and then cut to the size of the type, so
                // 300 is stored in an unsigned byte as 44, not as 255.
                if constexpr (std::is_integral_v<T>) *plane.as<T>() = T(saturated<int64_t>(number));  // keeps the low bits
                else *plane.as<T>() = T(number);
            });
            // The block has a single pixel, whose validity is the highest bit of the first mask
            // byte: 0x7F clears it and 0x80 sets it. A pixel that got no new value is not made
            // valid.
            if (plane.mask && erase) plane.mask[0] &= 0x7F;
            else if (plane.mask && isWritten) plane.mask[0] |= 0x80;
            // Bands are written one by one, so a failure here leaves the earlier bands with their
            // new values.
            RETURN_IF_FAILED(pixels->Write(corner.get(), pixelBlock.get()));
        }
        return S_OK;
    });
}

// Reading while edits are pending

namespace {

// Copies the centre pixel of each cell of factor × factor pixels from the tile to the block, where the first one is at (left, top).
template <class T> void copyDecimated(const PixelPlane& tile, int32_t factor, int32_t left, int32_t top, const PixelPlane& block) {
    // Limited by the tile as well as by the room left in the block, so tiles at the right and
    // lower edges are cut off.
    const int32_t columns = std::min(tile.width / factor, block.width - left), rows = std::min(tile.height / factor, block.height - top);
    // Counted from 0, the centre is pixel 1 of 3 and pixel 2 of 4; with a factor of 1 it is the
    // pixel itself.
    const int32_t values = tile.values, centre = factor / 2;
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x) {
            // With a factor of 3 and a tile 9 pixels wide, x = 2 and y = 1 give row 4 and column
            // 7, which is index 43.
            const size_t from = size_t(y * factor + centre) * tile.width + size_t(x) * factor + centre;
            const size_t to = size_t(top + y) * block.width + left + x;
            std::copy_n(tile.as<T>() + from * values, values, block.as<T>() + to * values);
            // Only sets validity and does not clear it: for an invalid pixel of the tile, the
            // block keeps the mark it had.
            if (block.mask && tile.isValid(from)) block.setValid(to, true);
        }
}

// Picks an element type by size alone. Pixels are copied without arithmetic, so signed, unsigned
// and floating types of the same size can share one version. Tile and block must therefore agree
// in type; otherwise the result is false, and ReadEdit gives up with S_FALSE.
bool copyDecimated(const PixelPlane& tile, int32_t factor, int32_t left, int32_t top, const PixelPlane& block) {
    struct Sixteen { uint8_t bytes[16]; };
    if (tile.type != block.type || tile.values != block.values) return false;
    switch (bytesPerPixel(tile.type)) {
        case 1: copyDecimated<uint8_t>(tile, factor, left, top, block); return true;
        case 2: copyDecimated<uint16_t>(tile, factor, left, top, block); return true;
        case 4: copyDecimated<uint32_t>(tile, factor, left, top, block); return true;
        case 8: copyDecimated<uint64_t>(tile, factor, left, top, block); return true;
        case 16: copyDecimated<Sixteen>(tile, factor, left, top, block); return true;
        default: return false;
    }
}

}

// Fills the block directly from the raw pixels of the bands, reduced by a whole factor. S_FALSE
// means that the pixels cannot or need not be read this way; the block may then be partly filled.
HRESULT BasicRaster::ReadEdit(IPnt* topLeft, IPixelBlock* block) {
    RETURN_IF_FAILED(EvaluateSelf());
    const BlockShape shape = shapeOf(block);
    if (!topLeft || !extent || shape.planes != bands.Count()) return S_FALSE;
    double column = 0, row = 0;
    topLeft->QueryCoords(&column, &row);

    ComPtr<IPixelBlock> tile;
    ComPtr<IPnt> corner;
    RETURN_IF_FAILED(makePnt(0, 0, corner));
    for (int32_t band = 0; band < bands.Count(); ++band) {
        const auto transaction = query<IRasterTransaction2>(bands[band]);
        const auto pixels = query<IRawPixels>(bands[band]);
        BandGrid grid;
        if (!transaction || !pixels || FindOnBand(band, grid) != S_OK) return S_FALSE;

        // Each pixel of the raster covers factor × factor pixels of the band and shows the centre one. Tiles contain whole pixels of the
        // raster.
        const int32_t factor = saturated<int32_t>(grid.scaleX + 0.5);
        if (factor < 1 || factor > 4096) return S_FALSE;  // tiles would not fit into memory
        const auto drift = [factor](double scale, int32_t count) { return std::fabs(scale - factor) * count; };
        // The grids may not drift apart by a pixel across the block.
        if (drift(grid.scaleX, shape.width) >= factor || drift(grid.scaleY, shape.height) >= factor) return S_FALSE;
        // The smallest multiple of the factor above 511: 512 for a factor of 1, 513 for 3 and 1000
        // for 1000.
        const int32_t tileSize = 511 - 511 % factor + factor;
        // The centre of an odd number of pixels lies in a pixel, that of an even number between two.
        const auto firstPixel = [factor](double position) { return std::floor(snapped(position) + factor % 2 * 0.5); };
        const double firstColumn = firstPixel(grid.column + column * grid.scaleX), firstRow = firstPixel(grid.row + row * grid.scaleY);
        // A single band is read here only if its area has pending edits. With several bands this
        // test is not made.
        if (bands.Count() == 1) {
            const auto x = saturated<int32_t>(firstColumn), y = saturated<int32_t>(firstRow);
            // Computed as double and then limited, because start plus length times factor can
            // exceed the range of int32_t.
            const auto end = [&](int32_t start, int32_t length) { return saturated<int32_t>(start + double(length) * factor); };
            if (transaction->IsDirty(x, y, end(x, shape.width), end(y, shape.height), nullptr) != S_OK) return S_FALSE;
        }
        // Small blocks need no full tile: 100 columns with a factor of 3 take 300 pixels instead
        // of 513.
        const auto tileLength = [&](int32_t length) { return int32_t(std::min<int64_t>(tileSize, int64_t(length) * factor)); };
        RETURN_IF_FAILED(reuseBlock({1, tileLength(shape.width), tileLength(shape.height), shape.type}, tile));
        const PixelPlane target = planeOf(block, band);
        // Raster pixels per full tile, without remainder because tileSize is a multiple of the
        // factor: 513 / 3 = 171.
        const int32_t step = tileSize / factor;
        for (int32_t top = 0; top < shape.height; top += step)
            for (int32_t left = 0; left < shape.width; left += step) {
                // Left and top count pixels of the raster, so they are scaled by the factor to
                // move the corner on the band.
                corner->PutCoords(firstColumn + double(left) * factor, firstRow + double(top) * factor);
                RETURN_IF_FAILED(pixels->Read(corner.get(), tile.get()));
                if (!copyDecimated(planeOf(tile.get(), 0), factor, left, top, target)) return S_FALSE;
            }
    }
    // Applied once all planes are filled, because the raw pixels were copied without regard to the
    // NoData values of the raster.
    if (GetNoData().vt != VT_EMPTY) Mask(GetNoData(), query<IPixelBlock3>(block).get());
    return S_OK;
}

}
