#pragma once
#include <vector>
#include "analysis/segments/UsedAttributes.h"
#include "raster/BitMask.h"

inline namespace tessarin {

class SegmentRows;

// The segments of an image as numbers: first an index raster that gives each segment an identifier, then one row of attributes a segment.
// An index raster has one band of signed 32-bit pixels. Rasters are read tile by tile; only the table grows with the number of segments.
// One computation at a time.
class TESSARIN_API SegmentAttributes {
public:
    SegmentAttributes() = default;
    SegmentAttributes(int32_t tileWidth, int32_t tileHeight, bool gridAligned)
        : tileWidth(tileWidth), tileHeight(tileHeight), gridAlignedTiles(gridAligned) {}
    SegmentAttributes(const SegmentAttributes&) = default;
    SegmentAttributes& operator=(const SegmentAttributes&) = default;
    virtual ~SegmentAttributes() = default;

    void Clear() { attributeTable.clear(), activeCols.clear(), spatialStats.clear(); }
    int32_t NumActiveSegments() const { return int32_t(attributeTable.size() / tableColumns); }
    void GetActiveAttributes(int32_t segment, std::vector<double>& values) const;  // segments from 0 to NumActiveSegments - 1

    // Tile (i, j) begins at pixel (x0 + i * width, y0 + j * height) of the raster. Tiles that lie on a common grid of the map begin at or
    // before its corner. With an envelope only tiles that it reaches into: E_FAIL when there is none, E_NOTIMPL in another spatial
    // reference.
    HRESULT GetTilingParams(IEnvelope* envelope, IRaster* raster, double& x0, double& y0, int32_t& tilesX, int32_t& tilesY) const;
    HRESULT GetTilingParams(IRaster* raster, double& x0, double& y0, int32_t& tilesX, int32_t& tilesY) const;

    // Fill the table: a row for each of `segments` segments. The mapper finds the row of an identifier: empty: the identifier itself; two
    // numbers and more than two segments: identifiers from the first up to before the second; else a list by identifier, negative for none.
    // Identifiers from 1 up count. The segmented raster (8 bits, 1, 3 or 4 bands) gives colours, the extra one means and deviations; both
    // may be null. `used` receives the band numbers. Means divide by all pixels of the segment, also those that the extra raster lacks.
    HRESULT Compute(IEnvelope* envelope, IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments,
                    const std::vector<int32_t>& mapper, UsedAttributes& used);
    HRESULT Compute(IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments, const std::vector<int32_t>& mapper,
                    UsedAttributes& used);
    HRESULT Compute(IPixelBlock* index, IPixelBlock* segmented, IPixelBlock* extra, int32_t segments, const std::vector<int32_t>& mapper,
                    UsedAttributes& used);
    // What older classifiers were trained on: identifier 0 counts too, and the segmented raster must lie on the index raster's grid.
    HRESULT Compute_OLD(IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments, const std::vector<int32_t>& mapper,
                        UsedAttributes& used);

    // Number connected pixels of one value or colour. Neighbours at a corner count, too, but those at the upper right only where the pixel
    // below them is valid. `count` includes 0, which stands for no segment. S_FALSE: nothing to number.
    // Blocks carry a border of one pixel: positive labels in the first row and column go on, the last ones are left alone.
    HRESULT CreateIndexBlockFromSegmentBlock(IPixelBlock* segmented, IPixelBlock* index, int32_t& count, double& largest) const;
    // The same without the pixels that the inter-index block numbers; they become invalid in the segmented block.
    HRESULT CreateIntraIndexBlockFromSegmentBlock(IPixelBlock* interIndex, IPixelBlock* segmented, IPixelBlock* index, int32_t& count,
                                                  double& largest) const;
    // Numbers the valid pixels from 0, row by row; the others get -1. S_FALSE if no pixel is valid.
    HRESULT SetupMapperVec(const BitMask& mask, std::vector<int32_t>& pixelToIndex, std::vector<int32_t>& indexToPixel) const;
    // The segmented raster is read on the grid of the index raster, which must be editable. interOnly: numbers only segments that extend
    // into a neighbouring tile; the pixels of others become -1.
    HRESULT CreateIndexRasterFromSegmentRaster(IRaster* segmented, IRaster* index, int32_t& count, double& largest, bool interOnly) const;

    // For looking at: pixels within the rectangles fitted to their segments, each segment in a colour (8 bits, three bands), or the
    // rectangularity of each segment (32-bit floats). Identifiers are rows of the table.
    HRESULT RenderFittedRectanglesTest(IRaster* index, int32_t segments, IRaster* output, bool showRectangularity);

    // The bands of both blocks one after the other, in the larger pixel type; valid where both are. The output is a third block.
    HRESULT MergeBlocks(IPixelBlock* first, IPixelBlock* second, IPixelBlock* output) const;
    // Never into a smaller pixel type.
    HRESULT CopyBand(IPixelBlock* source, int32_t sourceBand, IPixelBlock* target, int32_t targetBand) const;

private:
    struct SpatialStatsItem {  // sums first, then the moments
        double count = 0, x = 0, xx = 0, y = 0, yy = 0, xy = 0;
    };
    struct RectItem {  // both normals are as long as the side along them; projections on them lie below half the area inside
        double normal1X = 0, normal1Y = 0, halfArea = 0, normal2X = 0, normal2Y = 0, overlap = 0;
        bool Contains(double dx, double dy) const;
    };
    HRESULT ComputeRasters(IEnvelope* envelope, IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments,
                           const std::vector<int32_t>& mapper, UsedAttributes& used, bool forOldClassifiers);
    void StartTable(int32_t segments, int32_t colourBands, int32_t extraBands, UsedAttributes& used);
    void CountPixels(const PixelPlane& index, const std::vector<PixelPlane>& colours, const SegmentRows& rows);
    HRESULT AccumulateExtraBands(const PixelPlane& index, IPixelBlock* extra, const SegmentRows& rows);
    void FinishBands();
    void GatherMoments(const PixelPlane& index, const SegmentRows& rows, double x0, double y0);
    void FinishMoments();
    HRESULT ComputeSpatialStats(IPixelBlock* index, int32_t segments, const std::vector<int32_t>& mapper);
    HRESULT ComputeSpatialStatsTest(IRaster* index, int32_t segments, const std::vector<int32_t>& mapper);
    void ComputeSegmentsCompactness();
    void ComputeSegmentRectangles(std::vector<RectItem>& rectangles) const;
    HRESULT ComputeSegmentsOverlapWithRectangles(IEnvelope* envelope, IRaster* index, int32_t segments, const std::vector<int32_t>& mapper,
                                                 std::vector<RectItem>& rectangles) const;
    HRESULT ComputeSegmentsOverlapWithRectangles(IPixelBlock* index, int32_t segments, const std::vector<int32_t>& mapper,
                                                 std::vector<RectItem>& rectangles) const;
    void CountOverlap(const PixelPlane& index, const SegmentRows& rows, double x0, double y0, std::vector<RectItem>& rectangles) const;
    void ComputeSegmentsRectangular(const std::vector<RectItem>& rectangles);
    double* Row(size_t segment) { return &attributeTable[segment * tableColumns]; }

    int32_t tileWidth = 1024, tileHeight = 1024;
    bool gridAlignedTiles = false;
    size_t tableColumns = 1;
    std::vector<double> attributeTable;  // row after row
    std::vector<int32_t> activeCols;
    std::vector<SpatialStatsItem> spatialStats;
    UsedAttributes usedAttributes;
};

}
