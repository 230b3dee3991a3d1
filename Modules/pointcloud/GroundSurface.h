#pragma once
#include <vector>
#include "Modules/pointcloud/LasFile.h"
#include "Modules/pointcloud/Triangles.h"

inline namespace tessarin {

// Heights at the cell centres of a grid, from the ground points of a point cloud.
class GroundSurface {
public:
    GroundSurface(const WKSEnvelope& extent, int32_t columns, int32_t rows);

    HRESULT Collect(LasFile& cloud, ITrackCancel* tracker);  // E_FAIL: no ground point
    // Fills cells without a point at their centre: by linear interpolation in the triangles between the points, outside of them with the
    // nearest point.
    HRESULT Interpolate(ITrackCancel* tracker);

    int32_t Columns() const { return columns; }
    int32_t Rows() const { return rows; }
    const float* Row(int32_t row) const { return &heights[size_t(row) * size_t(columns)]; }

private:
    // x and y are measured from the centre of the extent.
    double xOf(int32_t column) const { return (column + 0.5) * cellWidth - width / 2; }
    double yOf(int32_t row) const { return height / 2 - (row + 0.5) * cellHeight; }
    void addRimSites();
    // Calls visit(x, y, height) for each cell without a height whose centre lies in the box.
    template <class Visitor> HRESULT forGaps(const WKSEnvelope& box, ITrackCancel* tracker, Visitor&& visit);
    HRESULT fillSmallGaps(ITrackCancel* tracker);  // keeps only the sites that the remaining gaps need

    WKSEnvelope extent;
    int32_t columns, rows;
    double width, height, cellWidth, cellHeight;
    std::vector<float> heights;  // NaN until known
    std::vector<Site> sites;  // the corners of the triangles
};

}
