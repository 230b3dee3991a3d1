// One row of attributes per segment, from pixel blocks or from rasters tile by tile.
#include <climits>
#include <cmath>
#include "analysis/segments/SegmentAttributes.h"
#include "analysis/segments/SegmentPixels.h"

inline namespace tessarin {

namespace {

using rasterobject::shapeOf;

// The inputs that are used: an index block, and colours and extra bands if they are requested and available.
struct Inputs {
    // A block is set only if its attributes are requested, so a null pointer here means that this
    // input takes no part.
    ComPtr<IPixelBlock> index, segmented, extra;
    int32_t colourBands = 0, extraBands = 0;

    // The index block comes first because its size is the measure for the others. A band number
    // stays 0 when its block is absent, and the callers read that 0 as the sign to skip the input.
    // Unsuitable colour types or plane counts give E_FAIL, a different size E_INVALIDARG.
    HRESULT check() {
        PixelPlane plane;
        RETURN_IF_FAILED(indexPlane(index.get(), plane));
        const auto hasIndexSize = [&](const auto& shape) { return shape.width == plane.width && shape.height == plane.height; };
        if (segmented) {
            const auto shape = shapeOf(segmented.get());
            if (shape.type != rstPixelU8 || (shape.planes != 1 && shape.planes != 3 && shape.planes != 4)) return E_FAIL;
            if (!hasIndexSize(shape)) return E_INVALIDARG;
            colourBands = shape.planes;
        }
        if (extra) {
            const auto shape = shapeOf(extra.get());
            if (!hasIndexSize(shape)) return E_INVALIDARG;
            extraBands = shape.planes;
        }
        return S_OK;
    }
    std::vector<PixelPlane> colours() const {
        std::vector<PixelPlane> planes;
        // A block of four planes passes the check, but only its first three are read as colour.
        for (int32_t i = 0; i < std::min(colourBands, 3); ++i) planes.push_back(planeOf(segmented.get(), i));
        return planes;
    }
};

// Both attributes are derived from the spatial statistics, which are left out if neither is
// requested.
bool needsShape(const UsedAttributes& used) { return used.UseCompactness() || used.UseRectangular(); }

}

// The band numbers go into the caller's used first, because the stored copy, the active columns
// and the row length are all taken from it afterwards. The zeros matter: counts and sums are added
// onto them, and CountPixels reads a 0 in column 1 as a colour not yet found.
void SegmentAttributes::StartTable(int32_t segments, int32_t colourBands, int32_t extraBands, UsedAttributes& used) {
    used.SetBandNumbers(colourBands, extraBands);
    usedAttributes = used;
    used.GetActiveTableCols(activeCols);
    attributeTable.clear();
    tableColumns = size_t(used.TableNumCols());
    // Converted to size_t, a negative count would turn into a huge table size.
    if (segments < 0) throw std::length_error("segments");
    attributeTable.assign(size_t(segments) * tableColumns, 0);
}

// The colour is that of the segment's first pixel whose first band is not 0.
void SegmentAttributes::CountPixels(const PixelPlane& index, const std::vector<PixelPlane>& colours, const SegmentRows& rows) {
    forEachSegmentPixel(index, rows, [&](size_t pixel, size_t segment, int32_t, int32_t) {
        double* const row = Row(segment);
        row[0] += 1;
        // A segment with the colours (0, 5, 9) and then (12, 5, 9) first stores the former, still
        // finds 0 in column 1 and replaces it with the latter. From then on the colour stays.
        if (!colours.empty() && row[1] == 0)
            for (size_t band = 0; band < colours.size(); ++band) row[1 + band] = colours[band].as<uint8_t>()[pixel];
    });
}

// Only adds up: until FinishBands runs, the mean columns hold sums and the sigma columns hold sums
// of squares. That lets a segment collect its values over several tiles. At least one extra band
// is required, since the first one is read without a test.
HRESULT SegmentAttributes::AccumulateExtraBands(const PixelPlane& index, IPixelBlock* extra, const SegmentRows& rows) {
    std::vector<PixelPlane> bands;
    for (int32_t i = 0; i < usedAttributes.NumExtraBands(); ++i) bands.push_back(planeOf(extra, i));
    const PixelPlane& first = bands[0];
    if (first.type < rstPixelU8 || first.type > rstPixelF64 || first.values != 1) return E_NOTIMPL;
    // One element type is chosen for the whole loop, so a band of another type would be read with
    // the wrong width.
    if (std::any_of(bands.begin(), bands.end(), [&](const PixelPlane& band) { return band.type != first.type; })) return E_INVALIDARG;
    if (!first.mask) return S_OK;
    const size_t means = size_t(usedAttributes.TableColMean()), squares = size_t(usedAttributes.TableColSigma());
    visitElementType(first.type, [&](auto element) {
        forEachSegmentPixel(index, rows, [&](size_t pixel, size_t segment, int32_t, int32_t) {
            // A pixel that is invalid in the first band is skipped for all bands, whereas one that
            // is invalid in a later band is skipped for that band alone.
            if (!first.isValid(pixel)) return;
            double* const row = Row(segment);
            for (size_t band = 0; band < bands.size(); ++band) {
                if (!bands[band].isValid(pixel)) continue;
                const double value = double(bands[band].template as<decltype(element)>()[pixel]);
                row[means + band] += value;
                if (usedAttributes.UseSigma()) row[squares + band] += value * value;
            }
        });
    });
    return S_OK;
}

// Turns the sums into mean and standard deviation, so it must run exactly once, after the last
// pixel. The values 2, 4 and 6 leave the sums 12 and 56 with a count of 3: the mean is 4, the
// variance 56 / 3 - 16 = 2.67 and the deviation 1.63.
void SegmentAttributes::FinishBands() {
    const size_t bands = size_t(usedAttributes.NumExtraBands()), means = size_t(usedAttributes.TableColMean()),
                 squares = size_t(usedAttributes.TableColSigma());
    for (size_t segment = 0; bands > 0 && segment < size_t(NumActiveSegments()); ++segment) {
        double* const row = Row(segment);
        // A segment without pixels keeps its zeros instead of getting NaN from 0 / 0.
        if (!(row[0] > 0)) continue;
        for (size_t band = 0; band < bands; ++band) {
            double& mean = row[means + band];
            mean /= row[0];
            if (!usedAttributes.UseSigma()) continue;
            const double variance = row[squares + band] / row[0] - mean * mean;
            // Rounding can push the variance of equal values slightly below 0, where the root
            // would be NaN.
            row[squares + band] = variance > 0 ? std::sqrt(variance) : 0;
        }
    }
}

HRESULT SegmentAttributes::Compute(IPixelBlock* index, IPixelBlock* segmented, IPixelBlock* extra, int32_t segments,
                                   const std::vector<int32_t>& mapper, UsedAttributes& used) {
    if (!index) return E_POINTER;
    return guarded([&] {
        Inputs inputs;
        inputs.index = index;
        if (used.UseColor()) inputs.segmented = segmented;
        if (used.UseMean() || used.UseSigma()) inputs.extra = extra;
        RETURN_IF_FAILED(inputs.check());
        StartTable(segments, inputs.colourBands, inputs.extraBands, used);
        const PixelPlane plane = planeOf(index, 0);
        const SegmentRows rows(mapper, segments);
        CountPixels(plane, inputs.colours(), rows);
        if (inputs.extraBands > 0) RETURN_IF_FAILED(AccumulateExtraBands(plane, extra, rows));
        FinishBands();
        // The order is fixed from here on: compactness and rectangles need the spatial statistics,
        // the overlap needs the rectangles, and the rectangular score needs the overlap.
        if (needsShape(used)) RETURN_IF_FAILED(ComputeSpatialStats(index, segments, mapper));
        if (used.UseCompactness()) ComputeSegmentsCompactness();
        if (!used.UseRectangular()) return S_OK;
        std::vector<RectItem> rectangles;
        ComputeSegmentRectangles(rectangles);
        RETURN_IF_FAILED(ComputeSegmentsOverlapWithRectangles(index, segments, mapper, rectangles));
        ComputeSegmentsRectangular(rectangles);
        return S_OK;
    });
}

// Shared by the current and the old raster entry points. The first loop over the tiles gathers
// everything that can be summed; whatever depends on complete sums follows after it.
// forOldClassifiers selects the counting rule, the way colours are read and the source of the
// spatial statistics.
HRESULT SegmentAttributes::ComputeRasters(IEnvelope* envelope, IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments,
                                          const std::vector<int32_t>& mapper, UsedAttributes& used, bool forOldClassifiers) {
    Inputs inputs;
    IndexRasterTiles grid{tileWidth, tileHeight};
    AlignedRaster colourSource, extraSource;
    RETURN_IF_FAILED(grid.cover(index));
    RETURN_IF_FAILED(grid.createBlock(index, inputs.index));
    if (segmented && used.UseColor()) {
        RETURN_IF_FAILED(grid.createBlock(segmented, inputs.segmented));
        RETURN_IF_FAILED(colourSource.bind(segmented, index));
    }
    if (extra && (used.UseMean() || used.UseSigma())) {
        RETURN_IF_FAILED(grid.createBlock(extra, inputs.extra));
        RETURN_IF_FAILED(extraSource.bind(extra, index));
    }
    // Only the shapes of the still unread blocks are tested, so unsuitable input fails before the
    // first tile is read.
    RETURN_IF_FAILED(inputs.check());
    StartTable(segments, inputs.colourBands, inputs.extraBands, used);
    // Moments are summed in the same loop as the pixel counts. Old classifiers instead use
    // ComputeSpatialStatsTest after the loop.
    const bool gathersMoments = needsShape(used) && !forOldClassifiers;
    if (gathersMoments) spatialStats.assign(size_t(segments), {});
    // Old classifiers keep the extent that cover took from the index raster.
    if (!forOldClassifiers) RETURN_IF_FAILED(GetTilingParams(envelope, index, grid.x0, grid.y0, grid.columns, grid.rows));

    // Pixel counts and colours go through countedRows, moments and extra bands through rows. A
    // change to one of them does not reach the other.
    const SegmentRows rows(mapper, segments), countedRows(mapper, segments, forOldClassifiers ? INT_MIN : 1);
    RETURN_IF_FAILED(grid.forEach([&](IPnt* corner, double x, double y) {
        PixelPlane plane;
        // The same blocks are filled again for each tile, so the plane is fetched anew after the
        // read.
        RETURN_IF_FAILED(index->Read(corner, inputs.index.get()));
        RETURN_IF_FAILED(indexPlane(inputs.index.get(), plane));
        if (inputs.colourBands > 0)
            RETURN_IF_FAILED(forOldClassifiers ? segmented->Read(corner, inputs.segmented.get())
                                               : colourSource.read(corner, inputs.segmented.get()));
        CountPixels(plane, inputs.colours(), countedRows);
        if (gathersMoments) GatherMoments(plane, rows, x, y);
        // Ends this tile only; the loop goes on with the next one.
        if (inputs.extraBands == 0) return S_OK;
        RETURN_IF_FAILED(extraSource.read(corner, inputs.extra.get()));
        return AccumulateExtraBands(plane, inputs.extra.get(), rows);
    }));
    // A segment may lie in several tiles, so its sums are complete only now.
    FinishBands();
    if (gathersMoments) FinishMoments();
    else if (needsShape(used)) RETURN_IF_FAILED(ComputeSpatialStatsTest(index, segments, mapper));
    if (used.UseCompactness()) ComputeSegmentsCompactness();
    if (!used.UseRectangular()) return S_OK;
    std::vector<RectItem> rectangles;
    ComputeSegmentRectangles(rectangles);
    // The overlap needs the index pixels once more, because the rectangles are not known until all
    // moments are finished.
    RETURN_IF_FAILED(ComputeSegmentsOverlapWithRectangles(envelope, index, segments, mapper, rectangles));
    ComputeSegmentsRectangular(rectangles);
    return S_OK;
}

HRESULT SegmentAttributes::Compute(IEnvelope* envelope, IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments,
                                   const std::vector<int32_t>& mapper, UsedAttributes& used) {
    if (!index) return E_POINTER;
    // Cleared before the early return, so that S_FALSE does not leave the results of an earlier
    // run behind.
    attributeTable.clear();
    spatialStats.clear();
    if (segments == 0) return S_FALSE;
    return guarded([&] { return ComputeRasters(envelope, index, segmented, extra, segments, mapper, used, false); });
}

HRESULT SegmentAttributes::Compute(IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments, const std::vector<int32_t>& mapper,
                                   UsedAttributes& used) {
    return Compute(nullptr, index, segmented, extra, segments, mapper, used);
}

HRESULT SegmentAttributes::Compute_OLD(IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments,
                                       const std::vector<int32_t>& mapper, UsedAttributes& used) {
    if (!index) return E_POINTER;
    // Tiles aligned to a grid are supported by the other raster overloads only.
    if (gridAlignedTiles) return E_NOTIMPL;
    return guarded([&] { return ComputeRasters(nullptr, index, segmented, extra, segments, mapper, used, true); });
}
}
