// Pastes another raster as an edit.
#include <algorithm>
#include <cmath>
#include "frame/RasterStatusHelper.h"
#include "pixelops/conversion.h"
#include "pixelops/copying.h"
#include "pixelops/masking.h"
#include "pixelops/mosaicking.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

struct Cells {  // along one axis of the raster that is pasted into
    int32_t first, count;
    double start;  // where the source is read
};

// The cells whose centres are on a source that extends from `begin` to `end`. A centre on the border between two sources belongs to the
// first one, however the coordinates are rounded. That source is read with its last centre slightly before its end, or closer to it if its
// first centre would otherwise be outside.
Cells cellsBetween(double begin, double end) {
    constexpr double tolerance = 1e-3;
    const double first = std::floor(begin + 0.5 + tolerance), count = std::floor(end + 0.5 + tolerance) - first;
    const double slack = end - begin - (count - 1);
    return {saturated<int32_t>(first), saturated<int32_t>(count), std::min(first, end - (count - 0.5) - std::min(tolerance, slack / 2))};
}

// Whether the transformation from the map to the image keeps columns vertical and rows horizontal, as between different longitude ranges.
bool keepsAxes(IGeodataXform* xform, const WKSEnvelope& map) {
    constexpr int side = 4, count = side * side;
    WKSPoint points[count];
    for (int i = 0; i < count; ++i)
        points[i] = {std::lerp(map.xmin, map.xmax, i % side / (side - 1.0)), std::lerp(map.ymin, map.ymax, i / side / (side - 1.0))};
    if (xform->Transform(norvTransformReverse, count, points) != S_OK) return false;
    const double toleranceX = 1e-6 * std::fabs(points[1].x - points[0].x), toleranceY = 1e-6 * std::fabs(points[side].y - points[0].y);
    return std::ranges::all_of(points, [&, i = 0](const WKSPoint& point) mutable {
        const int column = i % side, row = i++ / side;
        return std::fabs(point.x - points[column].x) <= toleranceX && std::fabs(point.y - points[row * side].y) <= toleranceY;
    });
}

// Where pixels are missing in the block, the band keeps its own.
HRESULT writeValidPixels(IRawPixels* band, IPnt* corner, IPixelBlock* block) {
    const BlockShape shape = shapeOf(block);
    ComPtr<IPnt> size;
    ComPtr<IPixelBlock> bandBlock, convertedBlock;
    RETURN_IF_FAILED(makePnt(shape.width, shape.height, size));
    RETURN_IF_FAILED(band->CreatePixelBlock(size.get(), &bandBlock));
    RETURN_IF_FAILED(band->CreatePixelBlock(size.get(), &convertedBlock));
    RETURN_IF_FAILED(band->Read(corner, bandBlock.get()));
    RETURN_IF_FAILED(Convert(query<IPixelBlock3>(block).get(), query<IPixelBlock3>(convertedBlock).get(), 0));
    RETURN_IF_FAILED(Mosaic(0, 0, rstMosaicLast, nullptr, convertedBlock.get(), bandBlock.get()));
    return band->Write(corner, bandBlock.get());
}

// The raster that is pasted into.
struct Target {
    const BaseArray<ComPtr<IRasterBand>>& bands;
    const int32_t width, height;
    std::vector<std::vector<WKSPoint>> corners;  // position of the raster on each band
    bool keepsGaps = false;  // the source is rotated, or crosses the map's edge and thus spans the map: its missing pixels are not pasted
    ComPtr<IPnt> corner{};
    ComPtr<IPixelBlock> planeBlock{};

    // A block whose first pixel is at column x and row y. Pixels outside the raster are not written.
    HRESULT Write(IPixelBlock* block, double x, double y) {
        const BlockShape shape = shapeOf(block);
        const auto left = saturated<int32_t>(std::max(-x, 0.0)), top = saturated<int32_t>(std::max(-y, 0.0));
        const int32_t right = saturated<int32_t>(std::min<double>(shape.width, width - x)),
                      bottom = saturated<int32_t>(std::min<double>(shape.height, height - y));
        if (left >= right || top >= bottom) return S_OK;
        const bool isInside = left == 0 && top == 0 && right == shape.width && bottom == shape.height;
        for (int32_t i = 0; i < bands.Count(); ++i) {
            const auto pixels = query<IRawPixels>(bands[i]);
            if (!pixels) return E_NOINTERFACE;
            ComPtr<IPixelBlock> plane = block;
            if (bands.Count() > 1 || !isInside) {
                RETURN_IF_FAILED(reuseBlock({1, right - left, bottom - top, shape.type}, planeBlock));
                RETURN_IF_FAILED(::Copy(-left, -top, shape.width, shape.height, &i, block, planeBlock.get()));
                plane = planeBlock;
            }
            // The band's own NoData value applies, not the source's. Masking also writes it to all invalid pixels: this is done in a copy.
            const Variant noDataValue = noDataOf(bands[i].get());
            const PixelPlane view = planeOf(plane.get(), 0);
            if (noDataValue.IsNumeric() && view) {
                std::vector<uint8_t> values(view.as<uint8_t>(), view.as<uint8_t>() + view.count() * size_t(bytesPerPixel(shape.type)));
                MaskStrict(view.mask, values.data(), shape.type, noDataValue, int32_t(view.count()));
            }
            for (const WKSPoint& origin : corners[size_t(i)]) {  // the band clips pixels that belong at the other position
                corner->PutCoords(x + left + origin.x, y + top + origin.y);
                RETURN_IF_FAILED(keepsGaps ? writeValidPixels(pixels.get(), corner.get(), plane.get())
                                           : pixels->Write(corner.get(), plane.get()));
            }
        }
        return S_OK;
    }
};

}

HRESULT BasicRaster::CopyFrom(IRaster* raster) {
    const auto source = query<IRasterImpl>(raster);
    if (!source) return refuse(E_INVALIDARG, L"There is no raster to paste.");
    const int32_t count = bands.Count();
    if (count < 1 || editBandCount != count) return refuse(E_PENDING, L"No edit has begun on this raster.");
    int32_t sourceCount = 0;
    if (FAILED(source->get_BandCount(&sourceCount)) || sourceCount != count)
        return refuse(E_INVALIDARG, String().Format(L"The raster to paste has %d bands instead of %d.", sourceCount, count));
    Target target{bands, width, height, std::vector<std::vector<WKSPoint>>(size_t(count))};
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(FindCornersOnBand(i, 0, 0, width, height, target.corners[size_t(i)]));

    ComPtr<IEnvelope> sourceExtent, targetExtent;
    RETURN_IF_FAILED(source->get_Extent(&sourceExtent));
    RETURN_IF_FAILED(get_Extent(&targetExtent));
    double cellX = 0, cellY = 0;
    RETURN_IF_FAILED(MeanCellSize(&cellX, &cellY));
    if (!sourceExtent || !(cellX > 0) || !(cellY > 0)) return E_INVALIDARG;
    double widthBefore = 0, widthAfter = 0;  // in the source's own spatial reference
    sourceExtent->get_Width(&widthBefore);
    // Between two known coordinate systems the source is projected.
    ComPtr<ISpatialReference> reference, sourceReference;
    get_SpatialReference(&reference);
    source->get_SpatialReference(&sourceReference);
    const bool projects = IsValidSpatialReference(reference.get()) && IsValidSpatialReference(sourceReference.get());
    if (projects && (Project(sourceExtent.get(), reference.get()) != S_OK || IsEmptyExtent(sourceExtent.get())))
        return refuse(E_INVALIDARG, L"The raster to paste is outside the range of this raster's coordinate system.");
    if (projects) {
        RETURN_IF_FAILED(source->put_SpatialReference(reference.get()));
        RETURN_IF_FAILED(source->get_Extent(&sourceExtent));
        const ComPtr<IEnvelope> roundTrip = copyOf(sourceExtent.get());
        if (roundTrip && Project(roundTrip.get(), sourceReference.get()) == S_OK) roundTrip->get_Width(&widthAfter);
        target.keepsGaps = widthAfter > 1.001 * widthBefore;
    }
    ComPtr<IGeodataXform> xform;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_GeodataXform(&xform);
    target.keepsGaps |= xform && !keepsAxes(xform.get(), cornersOf(sourceExtent.get()));
    const WKSEnvelope box = cornersOf(sourceExtent.get()), targetBox = cornersOf(targetExtent.get());
    const Cells columns = cellsBetween((box.xmin - targetBox.xmin) / cellX, (box.xmax - targetBox.xmin) / cellX),
                rows = cellsBetween((targetBox.ymax - box.ymax) / cellY, (targetBox.ymax - box.ymin) / cellY);
    if (columns.count < 1 || rows.count < 1) return refuse(E_INVALIDARG, L"The raster to paste is smaller than half a pixel.");
    const double left = targetBox.xmin + columns.start * cellX, top = targetBox.ymax - rows.start * cellY;
    sourceExtent->PutCoords(left, top - rows.count * cellY, left + columns.count * cellX, top);
    RETURN_IF_FAILED(source->put_Width(columns.count));
    RETURN_IF_FAILED(source->put_Height(rows.count));
    RETURN_IF_FAILED(source->put_Extent(sourceExtent.get()));

    ComPtr<IPnt> blockSize;
    RETURN_IF_FAILED(makePnt(std::min(columns.count, 2048), std::min(rows.count, 512), blockSize));
    RETURN_IF_FAILED(makePnt(0, 0, target.corner));
    ComPtr<IRasterCursorInit> init;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterCursor, init));
    RETURN_IF_FAILED(init->InitializeEx(raster, blockSize.get(), 0, 0, 0, 0));
    const auto cursor = query<IRasterCursor>(init);
    if (!cursor) return E_NOINTERFACE;

    // A source that crosses the longitude at which this raster begins is written at both of its ends.
    std::vector<double> starts{double(columns.first)};
    if (const double fullTurn = std::round(GetFullTurn(reference.get()) / cellX); fullTurn > 0) {
        starts.push_back(columns.first - fullTurn);
        starts.push_back(columns.first + fullTurn);
    }
    const PixelChange change;
    RasterStatusHelper status;
    for (HRESULT cursorStatus = S_OK; cursorStatus == S_OK;) {
        if (status.IsCancelled()) return RASTER_E_CANCELLED;
        ComPtr<IPixelBlock> block;
        ComPtr<IPnt> topLeft;
        RETURN_IF_FAILED(cursor->get_PixelBlock(&block));
        RETURN_IF_FAILED(cursor->get_TopLeft(&topLeft));
        double column = 0, row = 0;
        topLeft->QueryCoords(&column, &row);
        for (const double start : starts) RETURN_IF_FAILED(target.Write(block.get(), start + column, rows.first + row));
        cursorStatus = cursor->Next(0);
        if (FAILED(cursorStatus)) return cursorStatus;
    }
    return S_OK;
}

}
