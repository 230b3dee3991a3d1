#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Cells of one row whose centres lie inside a polygon.
struct TESSARIN_API Run {
    double x0 = 0, x1 = 0, y = 0;  // where the row's centre line enters and leaves
    int32_t col0 = 0, col1 = 0;    // first and last column; col1 below col0: no centre lies inside
    int32_t row = 0, id = 0;       // id of the edge on the left
    void Init(double x0, double x1, double y, int32_t col0, int32_t col1, int32_t row, int32_t id);
};

// Polygons as runs of cells, row by row from the top: add the rings, set the grid, then take runs until there is none left. Overlapping
// polygons cancel each other (even-odd rule).
class TESSARIN_API PolygonRasterizer {
public:
    PolygonRasterizer() = default;
    PolygonRasterizer(const PolygonRasterizer& other);  // the edges, not the grid
    PolygonRasterizer& operator=(const PolygonRasterizer& other);
    virtual ~PolygonRasterizer() = default;

    HRESULT Add(int32_t pointCount, const WKSPoint* points, int32_t id);  // one ring; closed when it is not
    HRESULT Add(ISegmentCollection* segments, int32_t id);
    static HRESULT RasterizeDomain(IGeometry* geometry, PolygonRasterizer* rasterizer);  // id 1

    // Rows count from the top of the extent. Only centres below yTop and above yBottom are scanned; yTop < yBottom: the whole extent.
    // E_PENDING with fewer than 3 edges.
    HRESULT Init(double cellWidth, double cellHeight, IEnvelope* extent, double yTop, double yBottom);
    HRESULT Next(Run* run);  // S_FALSE when there is none left
    HRESULT Next(int32_t* count, Run* runs);  // up to count runs; count becomes how many there were

private:
    struct Edge {
        double xTop, yTop, xBottom, yBottom, slope;
        int32_t id;
        double x;  // at the scan line
    };
    void addEdge(double x1, double y1, double x2, double y2, int32_t id);
    bool advance();  // the active edges to the scan line; false when none is left

    std::vector<Edge> edges;       // by top, highest first
    std::vector<Edge> active;      // those that cross the scan line, by x
    size_t upcoming = 0;           // first edge below the scan line
    size_t crossing = 0;           // next one of the active edges
    double cellWidth = 0, cellHeight = 0, originX = 0, gridTop = 0, scanY = 0, stopY = 0;
    int32_t row = 0;
};

}
