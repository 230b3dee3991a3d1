#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Cells of one row whose centres lie inside a polygon.
struct TESSARIN_API Run {
    double x0 = 0, x1 = 0, y = 0;  // where the row's centre line enters and leaves the polygon
    int32_t col0 = 0, col1 = 0;    // first and last column; col1 below col0: no centre lies inside
    int32_t row = 0, id = 0;       // id of the edge on the left
    void Init(double x0, double x1, double y, int32_t col0, int32_t col1, int32_t row, int32_t id);
};

// Converts polygons to runs of cells, row by row from the top: add the rings, set the grid (Init), then get runs (Next) until there is none
// left. Overlapping polygons cancel each other (even-odd rule). Coordinates are not projected: project polygons to the spatial reference of
// the grid first.
class TESSARIN_API PolygonRasterizer {
public:
    PolygonRasterizer() = default;
    PolygonRasterizer(const PolygonRasterizer& other);  // copies the edges, not the grid
    PolygonRasterizer& operator=(const PolygonRasterizer& other);
    virtual ~PolygonRasterizer() = default;

    HRESULT Add(int32_t pointCount, const WKSPoint* points, int32_t id);  // one ring, which is closed if it is open
    HRESULT Add(ISegmentCollection* segments, int32_t id);
    static HRESULT RasterizeDomain(IGeometry* geometry, PolygonRasterizer* rasterizer);  // adds the geometry with id 1

    // Rows are numbered from the top of the extent. Only rows whose centres are below yTop and above yBottom are scanned; if yTop <
    // yBottom, all rows of the extent. E_PENDING with fewer than 3 edges.
    HRESULT Init(double cellWidth, double cellHeight, IEnvelope* extent, double yTop, double yBottom);
    HRESULT Next(Run* run);  // S_FALSE after the last run
    HRESULT Next(int32_t* count, Run* runs);  // count: in, the maximum number of runs; out, the actual one

private:
    struct Edge {
        double xTop, yTop, xBottom, yBottom, slope;
        int32_t id;
        double x;  // at the scan line
    };
    void addEdge(double x1, double y1, double x2, double y2, int32_t id);
    bool advance();  // updates the active edges for the scan line; false if none is left

    std::vector<Edge> edges;       // by top, highest first
    std::vector<Edge> active;      // those that cross the scan line, by x
    size_t upcoming = 0;           // first edge below the scan line
    size_t crossing = 0;           // next one of the active edges
    double cellWidth = 0, cellHeight = 0, originX = 0, gridTop = 0, scanY = 0, stopY = 0;
    int32_t row = 0;
};

}
