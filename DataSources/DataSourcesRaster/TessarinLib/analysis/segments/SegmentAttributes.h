#pragma once
#include <vector>
#include "analysis/segments/UsedAttributes.h"
#include "raster/BitMask.h"

inline namespace tessarin {

class SegmentRows;

// Computes attributes of the segments of an image: first an index raster that gives each segment an identifier, then a table with one row
// per segment. An index raster has one band of signed 32-bit pixels. Rasters are read tile by tile; only the table grows with the number of
// segments. Not thread-safe.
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

    // Tile (i, j) begins at pixel (x0 + i * width, y0 + j * height) of the raster. Grid-aligned tiles, whose grid is fixed in map
    // coordinates, begin at or before the corner of the raster. If there is an envelope, only the tiles that intersect it are returned:
    // E_FAIL if no tile does, E_NOTIMPL if its spatial reference is not that of the raster.
    HRESULT GetTilingParams(IEnvelope* envelope, IRaster* raster, double& x0, double& y0, int32_t& tilesX, int32_t& tilesY) const;
    HRESULT GetTilingParams(IRaster* raster, double& x0, double& y0, int32_t& tilesX, int32_t& tilesY) const;

    // Fill the table with a row for each of `segments` segments. mapper: converts identifiers to rows. If it is empty, the identifier is
    // the row. If it has two elements and there are more than two segments, the identifiers mapper[0] to mapper[1] - 1 have the rows from 0
    // on. Otherwise mapper[identifier] is the row; negative: none. Only identifiers from 1 on are used. segmented: 8 bits, 1, 3 or 4 bands,
    // for colours; extra: for means and standard deviations, in which missing pixels are treated as 0. Both may be null. `used` receives
    // the numbers of bands.
    HRESULT Compute(IEnvelope* envelope, IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments,
                    const std::vector<int32_t>& mapper, UsedAttributes& used);
    HRESULT Compute(IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments, const std::vector<int32_t>& mapper,
                    UsedAttributes& used);
    HRESULT Compute(IPixelBlock* index, IPixelBlock* segmented, IPixelBlock* extra, int32_t segments, const std::vector<int32_t>& mapper,
                    UsedAttributes& used);
    // The attributes that older classifiers were trained on: identifier 0 is used, too, and `segmented` must have the grid of `index`.
    HRESULT Compute_OLD(IRaster* index, IRaster* segmented, IRaster* extra, int32_t segments, const std::vector<int32_t>& mapper,
                        UsedAttributes& used);

    // Connected-component labelling of pixels with equal value or colour. Diagonal neighbours are connected, too, but the upper right one
    // only if the pixel below it is valid. `count` includes label 0, which stands for no segment. S_FALSE if there are no segments. Blocks
    // have a border of one pixel: positive labels in the first row and column are continued, the last row and column stay unchanged.
    HRESULT CreateIndexBlockFromSegmentBlock(IPixelBlock* segmented, IPixelBlock* index, int32_t& count, double& largest) const;
    // Like CreateIndexBlockFromSegmentBlock, but first invalidates the pixels of the segmented block that are numbered in the inter-index
    // block.
    HRESULT CreateIntraIndexBlockFromSegmentBlock(IPixelBlock* interIndex, IPixelBlock* segmented, IPixelBlock* index, int32_t& count,
                                                  double& largest) const;
    // Numbers the valid pixels from 0, row by row; the others get -1. S_FALSE if no pixel is valid.
    HRESULT SetupMapperVec(const BitMask& mask, std::vector<int32_t>& pixelToIndex, std::vector<int32_t>& indexToPixel) const;
    // The segmented raster is read on the grid of the index raster, which must be editable. interOnly: numbers only segments that extend
    // into a neighbouring tile; the pixels of others become -1.
    HRESULT CreateIndexRasterFromSegmentRaster(IRaster* segmented, IRaster* index, int32_t& count, double& largest, bool interOnly) const;

    // For visual inspection: pixels inside the rectangles fitted to their segments, in one colour per segment (8 bits, three bands), or the
    // rectangularity of each segment (32-bit floats). Identifiers are rows of the table.
    HRESULT RenderFittedRectanglesTest(IRaster* index, int32_t segments, IRaster* output, bool showRectangularity);

    // Stacks the bands of both blocks, in the larger pixel type. Pixels are valid if they are valid in both blocks. `output` must be a
    // third block.
    HRESULT MergeBlocks(IPixelBlock* first, IPixelBlock* second, IPixelBlock* output) const;
    // The pixel type of the target must not be smaller.
    HRESULT CopyBand(IPixelBlock* source, int32_t sourceBand, IPixelBlock* target, int32_t targetBand) const;

private:
    struct SpatialStatsItem {  // sums first, then the moments
        double count = 0, x = 0, xx = 0, y = 0, yy = 0, xy = 0;
    };
    struct RectItem {  // normals as long as the sides; inside, dot products with the offset from the centre are within +/- halfArea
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
