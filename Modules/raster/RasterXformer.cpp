// Reads that are resampled, projected or not aligned with the dataset's cells.
#include <algorithm>
#include <cmath>
#include <optional>
#include "Modules/raster/BlockSampler.h"
#include "Modules/raster/Raster.h"
#include "Modules/raster/StoredRasterDataset.h"
#include "pixelops/pixelops.h"
#include "util/CellSizeProjection.h"
#include "util/GeometryTransforms.h"
#include "util/SpatialReferences.h"

// Fills blocks on a raster's grid from native pixels that lie elsewhere. Read describes both
// sides, finds the position of the block's cells in native pixels, then either copies the pixels
// or has them sampled. Without a transform the positions are a plain scaling; otherwise locate()
// transforms a coarse grid of nodes and refines it until interpolation is good enough. FindCorners
// uses the same positions to tell whether the raster's cells are native ones. The transform's
// copy, the inner raster and the thematic flags are kept between calls, and resetState() must drop
// them when the raster changes.
inline namespace tessarin {

namespace {

class RasterXformer final : public ComObject<RasterXformer, IRasterXformer, INativeCellFinder> {
public:
    HRESULT get_ApproximationTolerance(double* pixels) override { return answer(tolerance, pixels); }
    // Zero is allowed and makes locate() transform each cell. The comparison is false for NaN, so
    // that is rejected like a negative number.
    HRESULT put_ApproximationTolerance(double pixels) override { return pixels >= 0 ? tolerance = pixels, S_OK : E_INVALIDARG; }
    HRESULT get_PixelResampler(IUnknown** object) override { return resampler.copyTo(object); }
    HRESULT putref_PixelResampler(IUnknown* object) override { resampler = object; return S_OK; }

    HRESULT putref_Raster(IRaster* newRaster) override {
        raster = newRaster;
        return resetState();
    }
    // Null keeps the present raster and only drops the cached state, whereas
    // putref_Raster(nullptr) detaches the raster and makes Read answer E_PENDING.
    HRESULT Reset(IRaster* newRaster) override {
        if (newRaster) raster = newRaster;
        return resetState();
    }

    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT FindCorners(int32_t column, int32_t row, int32_t width, int32_t height, std::vector<WKSPoint>& corners) override;

private:
    struct Native {  // the dataset's pixels as described by the raster's first band
        // The level 30 stands for "no limit known": only the smaller of the two levels is used, so
        // a storedLevel that nobody sets leaves highestLevel in force.
        int32_t width = 0, height = 0, highestLevel = 30, storedLevel = 30;  // coarser levels than the stored ones are computed on read
        rstPixelType type = rstPixelUnknown;
        WKSEnvelope extent;
        ComPtr<IRasterDataset> dataset;
        NativePixels pixels;  // of datasets that store their pixels, or compute them from stored ones
        ComPtr<IGeodataXform> xform;  // from there to map coordinates; null: the raster uses native coordinates
        double CellWidth() const { return (extent.xmax - extent.xmin) / width; }
        double CellHeight() const { return (extent.ymax - extent.ymin) / height; }
    };

    // Drops what was derived from the raster. The level -1 matches no real one, so
    // readThroughInner sets the grid of the next inner raster; empty flags make describeBands ask
    // the bands again.
    HRESULT resetState() {
        xform.reset();
        originalXform.reset();
        innerRaster.reset();
        innerLevel = -1;
        thematicFlags.clear();
        return S_OK;
    }
    HRESULT describeNative(RasterRequest& grid, Native& native);
    HRESULT describeBands(const RasterRequest& grid, Native& native);
    HRESULT prepareXform(IGeodataXform* current);
    double longestStep();
    double heightCellSize();
    void locate(const RasterRequest& grid, const Native& native, double column, double row, PositionGrid& positions);
    void locateParts(const RasterRequest& grid, const Native& native, double column, double row, PositionGrid& positions);
    bool evaluate(const RasterRequest& grid, const Native& native, double column, double row, PositionGrid& positions);
    void toImage(WKSPoint* points, int32_t count);
    HRESULT readNative(const RasterRequest& grid, const Native& native, int32_t column, int32_t row, int32_t level, IPixelBlock* block);
    HRESULT readThroughInner(const RasterRequest& grid, const Native& native, IPnt* corner, int32_t level, IPixelBlock* block);
    HRESULT readBands(const RasterRequest& grid, IPnt* corner, IPixelBlock* block);
    HRESULT findProjectedCorners(RasterRequest grid, const Native& native, const BlockPart& part, std::vector<WKSPoint>& corners);

    // Not counted: a counted reference back to the holder would keep both objects alive for good.
    IRaster* raster = nullptr;  // holds this object
    double tolerance = 0.1;
    ComPtr<IUnknown> resampler;
    ComPtr<IGeodataXform> originalXform, xform;  // the raster's transform, and a copy for this thread alone
    ComPtr<IRaster> innerRaster;
    int32_t innerLevel = -1;
    std::vector<bool> thematicFlags;
};

// The distance between neighbouring cells, in native pixels: the median of several positions, because neighbours at a pole or on both sides
// of the date line are a whole world apart.
double spacing(const PositionGrid& positions, int32_t right, int32_t down) {
    constexpr int32_t samples = 5;
    std::vector<double> distances;
    for (int32_t j = 0; j < samples; ++j)
        for (int32_t i = 0; i < samples; ++i) {
            // Spreads the samples from the first to the last cell: a width of 101 gives the
            // columns 0, 25, 50, 75 and 100. The product is computed in 64 bits because it can
            // exceed 32 for wide blocks.
            const int32_t column = int32_t(int64_t(positions.width - 1) * i / (samples - 1)),
                          row = int32_t(int64_t(positions.height - 1) * j / (samples - 1));
            const WKSPoint from = positions.At(column, row), to = positions.At(column + right, row + down);
            const double distance = std::hypot(to.x - from.x, to.y - from.y);
            // Cells outside the world have NaN positions and do not count. If none are left, the
            // answer is 1, so that callers get a usable cell size.
            if (std::isfinite(distance) && distance > 0) distances.push_back(distance);
        }
    if (distances.empty()) return 1;
    const auto median = distances.begin() + ptrdiff_t(distances.size() / 2);
    std::nth_element(distances.begin(), median, distances.end());
    return *median;
}

// 12.03 passes and 12.1 does not. NaN fails both comparisons, and the upper limit keeps the
// rounded value within the range of int32_t, to which Read converts it.
bool isWhole(double position, double tolerance = 0.05) {  // in native pixels
    return std::fabs(position - std::round(position)) <= tolerance && std::fabs(position) < 1e9;
}

// Whether a block's cells are native pixels or whole parts of them; cellSize is in native pixels. addCorner receives the position of the
// block's upper left corner as computed from each node, and may reject it.
template <class AddCorner> bool isOnPixels(const PositionGrid& positions, double cellSize, double tolerance, AddCorner&& addCorner) {
    const double halfCell = cellSize / 2, step = cellSize * positions.step;
    for (int32_t j = 0; j < positions.rows; ++j)
        for (int32_t i = 0; i < positions.columns; ++i) {
            const WKSPoint& node = positions.nodes[size_t(j) * size_t(positions.columns) + size_t(i)];
            // A node lies at the centre of its cell, so half a cell and the distance from the
            // block's first cell are subtracted. With a cell size of 1, a step of 4 and the corner
            // at 10, node 2 is at 18.5, and 18.5 - 0.5 - 8 is 10 again. Where cells are not native
            // pixels the results drift away from whole numbers.
            const double x = node.x - halfCell - i * step, y = node.y - halfCell - j * step;
            if (!isWhole(x, tolerance) || !isWhole(y, tolerance) || !addCorner(WKSPoint{std::round(x), std::round(y)})) return false;
        }
    return true;
}

const RegisterClass<RasterXformer> registration{CLSID_RasterXformer, L"RasterXformer"};

HRESULT RasterXformer::describeNative(RasterRequest& grid, Native& native) {
    // Collects all that a read needs to know of the raster's grid and the dataset's pixels. The
    // order matters: GetNativePixels works on the extent from describeBands and, for computed
    // pixels, on the transform, so both must be there before.
    RETURN_IF_FAILED(grid.ReadFrom(raster));
    // Native is still unfilled in this case: callers must check for empty bands before they divide
    // by its cell sizes.
    if (grid.bands.empty()) return S_OK;
    RETURN_IF_FAILED(describeBands(grid, native));
    query<IRaster2>(raster)->get_GeodataXform(&native.xform);
    if (auto* const dataset = dynamic_cast<StoredRasterDataset*>(native.dataset.get()))
        RETURN_IF_FAILED(dataset->GetNativePixels(grid, native.pixels, native.extent));
    else if (const auto computed = query<IComputedPixels>(native.dataset)) {
        RETURN_IF_FAILED(computed->GetNativePixels(raster, native.pixels, native.extent, native.xform));
        if (native.pixels.read) native.storedLevel = native.pixels.findLevel(native.highestLevel);
    }
    // Tested only after the computed pixels had their turn with the transform. An identity is
    // dropped, so that a null transform is the one sign for plain scaling in Read and FindCorners.
    VARIANT_BOOL identity = VARIANT_TRUE;
    if (native.xform) native.xform->get_IsIdentity(&identity);
    if (identity) native.xform.reset();
    if (!native.pixels.read) return S_OK;
    // The size must belong to the same pixels as the extent, or the cell sizes would be wrong.
    native.width = native.pixels.width;
    native.height = native.pixels.height;
    return S_OK;
}

HRESULT RasterXformer::describeBands(const RasterRequest& grid, Native& native) {
    // The first band stands for all: size, pixel type, extent and dataset are taken from it.
    const ComPtr<IRasterBand>& first = grid.bands[0];
    const auto props = query<IRasterProps>(first);
    const auto geoDataset = query<IGeoDataset2>(first);
    ComPtr<IEnvelope> extent;
    if (!props || !geoDataset) return E_NOINTERFACE;
    RETURN_IF_FAILED(props->get_Width(&native.width));
    RETURN_IF_FAILED(props->get_Height(&native.height));
    RETURN_IF_FAILED(props->get_PixelType(&native.type));
    RETURN_IF_FAILED(geoDataset->get_NativeExtent(&extent));
    // CellWidth() and CellHeight() divide by these numbers.
    if (!extent || native.width < 1 || native.height < 1) return E_PENDING;
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&native.extent));
    RETURN_IF_FAILED(first->get_RasterDataset(&native.dataset));
    if (const auto dataset = query<IRasterDataset3>(native.dataset)) dataset->get_MaximumPyramidLevel(&native.highestLevel);
    else native.highestLevel = 0;
    // Only datasets with both interfaces tell how far their stored levels go.
    if (const auto pyramid = query<INativeRasterDataset>(native.dataset) ? query<IRasterPyramid2>(native.dataset) : nullptr)
        pyramid->get_PyramidLevel(&native.storedLevel);
    // Asked once and kept until resetState() or until the number of bands changes.
    if (thematicFlags.size() == grid.bands.size()) return S_OK;
    thematicFlags.clear();
    for (const ComPtr<IRasterBand>& band : grid.bands) {
        rstRepresentationType type = rstRepresentationContinuous;
        VARIANT_BOOL hasColors = VARIANT_FALSE;
        band->get_RepresentationType(&type);
        band->HasColormap(&hasColors);
        // Values with a colormap are indexes into it: a mean of two indexes would be an unrelated
        // colour. So such bands count as thematic when Read chooses their resampling method.
        thematicFlags.push_back(type == rstRepresentationThematic || hasColors);
    }
    return S_OK;
}

// Rasters of one dataset share its transform, and a sensor model may be used by one thread at a time: this class uses a copy. Callers
// change a sensor model's settings on the original, so these are copied each time.
HRESULT RasterXformer::prepareXform(IGeodataXform* current) {
    // The copy is kept as long as the raster hands out the same object. A failed copy leaves xform
    // null, and the next call tries again.
    if (!sameObject(current, originalXform.get()) || !xform) {
        xform.reset();
        RETURN_IF_FAILED(CloneAs(current, &xform));
        originalXform = current;
        ComPtr<IGeoTransformationOperationSet> transformations;
        if (const auto settings = query<IRaster2>(raster)) settings->get_GeoTransformations(&transformations);
        // The geographic transformations go to the copy only. In a chain any step may need them,
        // so each step that can hold them gets them; they are set once per copy, unlike the sensor
        // settings below.
        const auto setTransformations = [&](IUnknown* step) {
            if (const auto holder = query<ITransformationHolder>(step); holder && transformations)
                holder->putref_Transformations(transformations.get(), 0);
        };
        int32_t count = 0;
        if (const auto chain = query<IXformChain>(xform); chain && SUCCEEDED(chain->get_Count(&count)))
            for (int32_t i = 0; i < count; ++i) {
                ComPtr<IGeodataXform> step;
                if (SUCCEEDED(chain->get_Item(i, &step))) setTransformations(step.get());
            }
        else setTransformations(xform.get());
    }
    const auto from = query<ISensorXform>(originalXform), to = query<ISensorXform>(xform);
    if (from && to) {
        double number = 0;
        VARIANT_BOOL flag = VARIANT_FALSE;
        // A setting that the original cannot tell is left alone in the copy, instead of being
        // overwritten with the last number read.
        if (SUCCEEDED(from->get_ConstantZ(&number))) to->put_ConstantZ(number);
        if (SUCCEEDED(from->get_ZFactor(&number))) to->put_ZFactor(number);
        if (SUCCEEDED(from->get_ZOffset(&number))) to->put_ZOffset(number);
        if (SUCCEEDED(from->get_CorrectGeoid(&flag))) to->put_CorrectGeoid(flag);
    }
    const auto fromRaster = query<IRasterXform>(originalXform), toRaster = query<IRasterXform>(xform);
    VARIANT_BOOL apply = VARIANT_TRUE;
    if (fromRaster && toRaster && SUCCEEDED(fromRaster->get_ApplyDEM(&apply))) toRaster->put_ApplyDEM(apply);
    return S_OK;
}

// From map to image coordinates. One point that cannot be transformed makes the call fail for all: halves them until it is alone.
void RasterXformer::toImage(WKSPoint* points, int32_t count) {
    // With one bad point among 8, there are 7 calls: one for 8 points, then two each for 4, 2 and
    // 1. The second attempts pass the same points again, so this relies on a failed Transform
    // leaving them unchanged. The count must be at least 1.
    if (xform->Transform(norvTransformReverse, count, points) == S_OK) return;
    if (count == 1) {
        *points = {NAN, NAN};
        return;
    }
    toImage(points, count / 2);
    toImage(points + count / 2, count - count / 2);
}

// False when some positions are known and others are not: nothing may be interpolated then.
bool RasterXformer::evaluate(const RasterRequest& grid, const Native& native, double column, double row, PositionGrid& positions) {
    // Sets each node to the centre of its cell in map coordinates, with rows counted downwards
    // from ymax, and has all of them transformed in one call. For xmin 100, a cell width of 10,
    // column 2 and a step of 4, the second node is at 100 + (2 + 4 + 0.5) * 10 = 165.
    const double cellWidth = grid.CellWidth(), cellHeight = grid.CellHeight();
    for (int32_t j = 0; j < positions.rows; ++j)
        for (int32_t i = 0; i < positions.columns; ++i)
            positions.nodes[size_t(j) * size_t(positions.columns) + size_t(i)] = {grid.extent.xmin
                                                                                      + (column + i * positions.step + 0.5) * cellWidth,
                                                                                  grid.extent.ymax
                                                                                      - (row + j * positions.step + 0.5) * cellHeight};
    toImage(positions.nodes.data(), int32_t(positions.nodes.size()));
    const double nativeWidth = native.CellWidth(), nativeHeight = native.CellHeight();
    size_t invalidNodes = 0;
    for (WKSPoint& point : positions.nodes) {
        // From image coordinates to native pixels, counted from the upper left corner: 0.5 is the
        // centre of the first pixel. NaN from toImage stays NaN.
        point = {(point.x - native.extent.xmin) / nativeWidth, (native.extent.ymax - point.y) / nativeHeight};
        invalidNodes += !std::isfinite(point.x) || !std::isfinite(point.y);
    }
    // A grid without a single valid node counts as smooth, because interpolation gives NaN
    // throughout, too. locate() takes care of valid cells between such nodes.
    return invalidNodes == 0 || invalidNodes == positions.nodes.size();
}

// Positions repeat after a full turn around the world: nodes that far apart would seem to coincide. No step may be that long.
double RasterXformer::longestStep() {
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> horizon;
    double width = NAN;
    xform->get_SpatialReference(&reference);
    if (SUCCEEDED(GetHorizon(reference.get(), &horizon))) horizon->get_Width(&width);
    // In map units: a world 360 degrees wide allows steps of 90. If the width is unknown it is
    // still NaN, the comparison is false and the step has no limit.
    return width > 0 ? width / 4 : INFINITY;
}

// The cell size of the sensor model's elevation raster, in map units; infinite if it has none.
double RasterXformer::heightCellSize() {
    ComPtr<IRaster> heights;
    ComPtr<ISpatialReference> heightReference, mapReference;
    ComPtr<IPnt> cell;
    double width = INFINITY, height = INFINITY;
    // Each of these queries may find nothing. The size then stays infinite, and in locate()
    // heights do not limit the step.
    if (const auto sensor = query<ISensorXform>(xform)) sensor->get_DEM(&heights);
    if (const auto grid = query<IRasterProps>(heights); grid && SUCCEEDED(grid->MeanCellSize(&cell))) {
        cell->QueryCoords(&width, &height);
        grid->get_SpatialReference(&heightReference);
        xform->get_SpatialReference(&mapReference);
        ProjectCellSize(width, height, heightReference.get(), mapReference.get(), nullptr);
    }
    return std::min(width, height);
}

constexpr int32_t largestPart = 64;  // pixels per side, of blocks at the edge of the world

void RasterXformer::locate(const RasterRequest& grid, const Native& native, double column, double row, PositionGrid& positions) {
    // A coarser grid at the beginning would miss towers and hills.
    const double maxStep = std::min(longestStep() / grid.CellWidth(), std::max(8., 2 * heightCellSize() / grid.CellWidth()));
    // Starts with 64 and halves while half the step would still span the block or the step exceeds
    // maxStep. A block of 20 by 10 cells starts with 32. Elevation cells as large as 10 grid cells
    // give a maxStep of 20, hence a step of 16. Elevation alone never forces the first step below
    // 8.
    int32_t step = 64;
    while (step > 1 && (step / 2 >= std::max(positions.width, positions.height) || step > maxStep)) step /= 2;
    positions.Resize(tolerance > 0 ? step : 1);
    bool isSmooth = evaluate(grid, native, column, row, positions);
    // Parts are at most 64 cells wide and high, so the locate() call for a part cannot split it
    // again.
    const bool hasParts = step > 8 && std::max(positions.width, positions.height) > largestPart;  // a world of few pixels needs none
    // Each round transforms the nodes of a grid with half the step and compares them with what the
    // coarser grid would have interpolated there. The finer grid replaces the coarser one in any
    // case, so the measured error is that of the grid just given up. A grid that is not smooth
    // goes straight to step 1, where nothing is interpolated and the loop ends.
    while (positions.step > 1) {
        if (!isSmooth && hasParts) return locateParts(grid, native, column, row, positions);
        PositionGrid finer = positions;
        finer.Resize(isSmooth ? positions.step / 2 : 1);
        isSmooth = evaluate(grid, native, column, row, finer);
        double error = 0;
        for (int32_t j = 0; isSmooth && j < finer.rows; ++j)
            for (int32_t i = 0; i < finer.columns; ++i) {
                const WKSPoint guess = positions.At(i * finer.step, j * finer.step),
                               &exact = finer.nodes[size_t(j) * size_t(finer.columns) + size_t(i)];
                error = std::max({error, std::fabs(guess.x - exact.x), std::fabs(guess.y - exact.y)});
            }
        positions = std::move(finer);
        // Above a step of 8 the tolerance is therefore not widened. At finer steps it is: with
        // cells 20 native pixels apart, a tolerance of 0.1 accepts an error of 2 native pixels.
        const bool mayHideSome = positions.step > 8;  // a hill, or a corner of the world between invalid nodes
        // At small scales, a pixel covers many native ones: the tolerance is relative to its size.
        const double pixelSize = mayHideSome ? 1 : std::max(1., std::min(spacing(positions, 1, 0), spacing(positions, 0, 1)));
        // In a smooth grid the nodes are all valid or all NaN, so the first one speaks for all.
        // The extra test is needed because NaN never raises the error: a grid of NaN would look
        // perfect.
        if (isSmooth && error <= tolerance * pixelSize && !(mayHideSome && std::isnan(positions.nodes[0].x))) return;
        isSmooth &= error < native.width / 4.0;  // a larger error means that neighbours are at opposite edges of the world
    }
}

// Only pixels near the edge of the world are transformed one by one.
void RasterXformer::locateParts(const RasterRequest& grid, const Native& native, double column, double row, PositionGrid& positions) {
    // Step 1, because the parts may end with different steps: their positions are written out cell
    // by cell. A width of 200 is split into 64, 64, 64 and 8.
    positions.Resize(1);
    for (int32_t top = 0; top < positions.height; top += largestPart)
        for (int32_t left = 0; left < positions.width; left += largestPart) {
            PositionGrid part;
            part.width = std::min(largestPart, positions.width - left);
            part.height = std::min(largestPart, positions.height - top);
            locate(grid, native, column + left, row + top, part);
            for (int32_t j = 0; j < part.height; ++j)
                for (int32_t i = 0; i < part.width; ++i)
                    positions.nodes[size_t(top + j) * size_t(positions.width) + size_t(left + i)] = part.At(i, j);
        }
}

HRESULT RasterXformer::readNative(const RasterRequest& grid, const Native& native, int32_t column, int32_t row, int32_t level,
                                  IPixelBlock* block) {
    ComPtr<IPnt> corner;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
    corner->PutCoords(column, row);
    const auto dataset = query<IRasterDataset3>(native.dataset);
    // The level is not passed to readBands: describeBands gives datasets without IRasterDataset3
    // the highest level 0, so no other is asked for. Only E_NOTIMPL leads to the inner raster;
    // other failures are returned.
    const HRESULT result = dataset ? dataset->ReadPyramidBlock(corner.get(), level, raster, block) : readBands(grid, corner.get(), block);
    return dataset && result == E_NOTIMPL ? readThroughInner(grid, native, corner.get(), level, block) : result;
}

// Reads through a raster on the native grid, for datasets that only support reading on a raster's grid.
HRESULT RasterXformer::readThroughInner(const RasterRequest& grid, const Native& native, IPnt* corner, int32_t level, IPixelBlock* block) {
    const auto dataset = query<IRasterDataset3>(native.dataset);
    // Made once and kept until resetState(). The member is set only when the raster is complete,
    // so a failure on the way leads to a new attempt, not to a half-made raster.
    if (!innerRaster) {
        ComPtr<IRaster> newRaster;
        RETURN_IF_FAILED(dataset->CreateRaster(&newRaster));
        const auto bands = query<IRasterBandCollection>(newRaster);
        const auto settings = query<IRasterPrivate>(newRaster);
        if (!bands || !settings) return E_NOINTERFACE;
        // With resampling off and the transform removed, the cells of this raster are the native
        // pixels. Otherwise the read could come back to a resampling one.
        settings->put_Resampling(VARIANT_FALSE);
        // The same order as in the request, because the block's planes are matched to bands by
        // index.
        for (const ComPtr<IRasterBand>& band : grid.bands) RETURN_IF_FAILED(bands->AppendBand(band.get()));
        settings->RemoveGeodataXform();
        innerRaster = newRaster;
    }
    // The extent is the same for all levels; only the number of columns and rows shrinks. The
    // level is noted last, so that a setter that fails is tried again by the next read.
    if (innerLevel != level) {
        const auto props = query<IRasterProps>(innerRaster);
        ComPtr<ISpatialReference> reference;
        props->get_SpatialReference(&reference);
        RETURN_IF_FAILED(props->put_Extent(
            makeEnvelope(native.extent.xmin, native.extent.ymin, native.extent.xmax, native.extent.ymax, reference.get()).get()));
        RETURN_IF_FAILED(props->put_Width(levelSize(native.width, level)));
        RETURN_IF_FAILED(props->put_Height(levelSize(native.height, level)));
        innerLevel = level;
    }
    return dataset->ReadRasterBlock(corner, innerRaster.get(), block);
}

HRESULT RasterXformer::readBands(const RasterRequest& grid, IPnt* corner, IPixelBlock* block) {
    for (size_t i = 0; i < grid.bands.size(); ++i) {
        const auto pixels = query<IRawPixels>(grid.bands[i]);
        const PixelPlane target = planeOf(block, int32_t(i));
        ComPtr<IPixelBlock> plane;
        if (!pixels || !target) return E_NOINTERFACE;
        // Each band is read into a block of its own with the size and type of the target plane.
        // The byte copies below depend on this match: 256 by 256 pixels of 2 bytes are 131072
        // bytes on both sides.
        RETURN_IF_FAILED(makeBlock(1, target.width, target.height, target.type, plane));
        RETURN_IF_FAILED(pixels->Read(corner, plane.get()));
        const PixelPlane source = planeOf(plane.get(), 0);
        std::copy_n(source.as<uint8_t>(), source.count() * size_t(bytesPerPixel(source.type)), target.as<uint8_t>());
        std::copy_n(source.mask, source.maskBytes(), target.mask);
    }
    return S_OK;
}

HRESULT RasterXformer::Read(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_INVALIDARG;
    if (!raster) return E_PENDING;
    RasterRequest grid;
    Native native;
    RETURN_IF_FAILED(describeNative(grid, native));
    // A raster without bands leaves the block as it is.
    if (grid.bands.empty()) return S_OK;
    const NativePixels& pixels = native.pixels;
    double column = 0, row = 0;
    PositionGrid positions;
    topLeft->QueryCoords(&column, &row);
    RETURN_IF_FAILED(block->get_Width(&positions.width));
    RETURN_IF_FAILED(block->get_Height(&positions.height));

    // Raster cells of 30 units on native ones of 10 give 3.
    double cellWidth = grid.CellWidth() / native.CellWidth(), cellHeight = grid.CellHeight() / native.CellHeight();  // in native pixels
    // Without a transform, the block's corner is the distance between the two upper left corners
    // plus the block's own offset. With the grid's xmin at 130, the native one at 100, native
    // cells of 10 and a cell size of 3 native pixels, column 2 begins at 3 + 2 * 3 = 9.
    if (!native.xform)
        positions = PositionGrid::Affine(positions.width, positions.height,
                                         (grid.extent.xmin - native.extent.xmin) / native.CellWidth() + column * cellWidth,
                                         (native.extent.ymax - grid.extent.ymax) / native.CellHeight() + row * cellHeight, cellWidth,
                                         cellHeight);
    else {
        RETURN_IF_FAILED(prepareXform(native.xform.get()));
        // A raster transform is told the block's map extent and cell size before locate() asks it
        // for positions.
        if (const auto heights = query<IRasterXform>(xform)) {
            ComPtr<ISpatialReference> reference;
            xform->get_SpatialReference(&reference);
            const double left = grid.extent.xmin + column * grid.CellWidth(), top = grid.extent.ymax - row * grid.CellHeight();
            heights->Prepare(0, grid.CellWidth(), grid.CellHeight(),
                             makeEnvelope(left, top - positions.height * grid.CellHeight(), left + positions.width * grid.CellWidth(), top,
                                          reference.get())
                                 .get());
        }
        locate(grid, native, column, row, positions);
        // Under a transform the size of a cell varies from place to place, so measured medians
        // replace the quotients from above.
        cellWidth = spacing(positions, 1, 0);
        cellHeight = spacing(positions, 0, 1);
    }

    // One method per band, in band order: thematic and continuous bands of one raster may be
    // sampled differently.
    std::vector<rstResamplingTypes> methods;
    for (const bool isThematic : thematicFlags) methods.push_back(methodFor(grid.method, isThematic));
    // Levels computed while reading save memory, but shift pixels by up to half a cell. Nearest neighbour without a transform avoids them.
    constexpr double fewPixels = 1 << 24;
    const WKSEnvelope box = positions.Bounds({0, 0, positions.width, positions.height});
    const int32_t coarsestStored = std::min(native.highestLevel, native.storedLevel);
    // An estimate of the pixels to read at the coarsest stored level, where each level has a
    // quarter of the pixels of the one before. A box of 40000 by 40000 pixels at level 2 gives
    // 1.6e9 / 16 = 1e8, which is above the limit of about 16.8 million, so computed levels are
    // allowed.
    const double storedPixels = (box.xmax - box.xmin) * (box.ymax - box.ymin) * std::exp2(-2 * coarsestStored);
    const bool isStraight = !native.xform && std::ranges::count(methods, rstResampleNearest) == std::ssize(methods);
    const int32_t coarsest = isStraight || storedPixels <= fewPixels ? coarsestStored : native.highestLevel;
    // Puts one reader in front of both kinds of datasets, so that sampleBlock need not know which
    // it gets. Levels beyond the coarsest are cut: if that is 3, a wish for 5 gives 3. Each window
    // has its NoData cells masked as it is read.
    const NativePixels source{native.width,
                              native.height,
                              native.type,
                              [&](int32_t level) { return std::min(level, coarsest); },
                              [&](int32_t x, int32_t y, int32_t level, IPixelBlock* window) -> HRESULT {
                                  RETURN_IF_FAILED(pixels.read ? pixels.read(x, y, level, window)
                                                               : readNative(grid, native, x, y, level, window));
                                  // Before any values are interpolated.
                                  return grid.NoData().vt == VT_EMPTY ? S_OK : Mask(grid.NoData(), query<IPixelBlock3>(window).get());
                              },
                              pixels.findGrid,
                              pixels.block};
    // Cells that are native pixels need no resampling, even if the map's longitudes begin elsewhere. Neighbouring blocks may be resampled:
    // no offset may be visible between them.
    constexpr double maxOffset = 1e-3;
    // Only a quick first check, as 5 percent would add up over a block. isOnPixels then checks
    // each node against maxOffset.
    const auto isNative = [](double cellSize) { return std::fabs(cellSize - 1) <= 0.05; };
    std::optional<WKSPoint> corner;
    // The first node sets the corner, and the others must agree. Exact comparison works because
    // isOnPixels rounds the values. A block that crosses the date line has two corners and is
    // sampled instead.
    const auto isOneCorner = [&](const WKSPoint& position) {
        if (!corner) corner = position;
        return corner->x == position.x && corner->y == position.y;
    };
    // Goes through source, not pixels, so that NoData is masked here as well.
    if (pixels.read && isNative(cellWidth) && isNative(cellHeight) && isOnPixels(positions, 1, maxOffset, isOneCorner))
        return source.read(int32_t(corner->x), int32_t(corner->y), 0, block);
    RETURN_IF_FAILED(sampleBlock(source, positions, cellWidth, cellHeight, methods, block));
    // The windows were masked before sampling; this pass is for the values that sampling has
    // produced.
    return grid.NoData().vt == VT_EMPTY ? S_OK : Mask(grid.NoData(), query<IPixelBlock3>(block).get());
}

HRESULT RasterXformer::FindCorners(int32_t column, int32_t row, int32_t width, int32_t height, std::vector<WKSPoint>& corners) {
    if (!raster) return E_PENDING;
    // The answer must describe the raster as it is now, so nothing cached by earlier reads may be
    // used.
    resetState();
    RasterRequest grid;
    Native native;
    RETURN_IF_FAILED(describeNative(grid, native));
    if (grid.bands.empty()) return E_INVALIDARG;
    if (native.xform) {
        RETURN_IF_FAILED(prepareXform(native.xform.get()));
        return findProjectedCorners(grid, native, {column, row, width, height}, corners);
    }
    const double x = (grid.extent.xmin - native.extent.xmin) / native.CellWidth(),
                 y = (native.extent.ymax - grid.extent.ymax) / native.CellHeight();
    // The difference of one cell times the number of cells: 10.0001 instead of 10 gives 0.01 over
    // 1000 columns, which is accepted, and 0.1 over 10000, which is not. The negated comparisons
    // below reject NaN as well.
    const auto drift = [](double cell, double nativeCell, int32_t count) { return std::fabs(cell / nativeCell - 1) * count; };
    // Over the whole raster its cells and the native ones may drift apart by a twentieth of a cell.
    if (!(drift(grid.CellWidth(), native.CellWidth(), grid.columns) <= 0.05) || !isWhole(x)
        || !(drift(grid.CellHeight(), native.CellHeight(), grid.rows) <= 0.05) || !isWhole(y))
        return E_INVALIDARG;
    // The corner is the native position of the raster's first cell, not of the requested block. If
    // it is 3, raster column c shows native column c + 3.
    corners = {{std::round(x), std::round(y)}};
    return S_OK;
}

// Checks half cells: rasters that show every third or fifth pixel hit pixel centres, too, but not with both halves of a cell. If the cells
// along the edges of a block are native ones, so are those between them.
HRESULT RasterXformer::findProjectedCorners(RasterRequest grid, const Native& native, const BlockPart& part,
                                            std::vector<WKSPoint>& corners) {
    ComPtr<ISpatialReference> reference;
    xform->get_SpatialReference(&reference);
    // A full turn in whole cells. It must be computed before the columns are doubled, which halves
    // the cell width.
    const double fullTurn = GetFullTurn(reference.get()) / grid.CellWidth();
    corners.clear();
    // Changes only this function's copy of the request. On the doubled grid, cell c consists of
    // the columns 2c and 2c + 1.
    grid.columns *= 2;
    grid.rows *= 2;
    // Computed as double and then limited, because the sum may exceed the range of int32_t. Column
    // 10 with 5 columns gives 14.
    const int32_t right = saturated<int32_t>(part.column - 1.0 + part.columns), bottom = saturated<int32_t>(part.row - 1.0 + part.rows);
    // The top, bottom, left and right edges, each one cell thick. All four add to the same list of
    // corners.
    for (const BlockPart& edge : {BlockPart{part.column, part.row, part.columns, 1}, {part.column, bottom, part.columns, 1},
                                  {part.column, part.row, 1, part.rows}, {right, part.row, 1, part.rows}}) {
        PositionGrid halves;
        halves.width = 2 * edge.columns;
        halves.height = 2 * edge.rows;
        locate(grid, native, 2.0 * edge.column, 2.0 * edge.row, halves);
        const auto addCorner = [&](const WKSPoint& position) {
            // Subtracting the edge's place gives the offset between raster and native cells, which
            // is comparable among edges.
            const double x = position.x - edge.column, y = position.y - edge.row;
            const auto isThere = [&](const WKSPoint& corner) { return corner.x == x && corner.y == y; };
            if (std::ranges::any_of(corners, isThere)) return true;
            // A further corner is accepted only in the same row and a full turn away. With 360
            // cells to a turn, a block across the date line may have the offsets -180 and 180. Any
            // other difference means that the cells do not follow the native ones.
            if (!corners.empty() && (y != corners[0].y || !(std::fabs(std::fabs(x - corners[0].x) - fullTurn) <= 0.05))) return false;
            corners.push_back({x, y});
            return true;
        };
        // Half cells must be 0.5 native pixels apart. In a raster that shows every third pixel
        // they are 1.5 apart: the first centre is at 0.75, and less a quarter that is 0.5, which
        // is not whole.
        if (!isOnPixels(halves, 0.5, 0.05, addCorner)) return E_INVALIDARG;
    }
    return S_OK;
}

}

}
