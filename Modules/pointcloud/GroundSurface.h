#pragma once
#include <vector>
#include "Modules/pointcloud/LasFile.h"
#include "Modules/pointcloud/Triangles.h"

inline namespace tessarin {

// The ground points of a cloud as heights in the centres of a grid's cells.
class GroundSurface {
public:
    GroundSurface(const WKSEnvelope& extent, int32_t columns, int32_t rows);

    HRESULT Collect(LasFile& cloud, ITrackCancel* tracker);  // E_FAIL: no ground point
    // Cells without a point in their centre: linear over the triangles of the points, the nearest point outside them.
    HRESULT Interpolate(ITrackCancel* tracker);

    int32_t Columns() const { return columns; }
    int32_t Rows() const { return rows; }
    const float* Row(int32_t row) const { return &heights[size_t(row) * size_t(columns)]; }

private:
    // x and y count from the middle of the extent.
    double xOf(int32_t column) const { return (column + 0.5) * cellWidth - width / 2; }
    double yOf(int32_t row) const { return height / 2 - (row + 0.5) * cellHeight; }
    void takeRimsOfGaps();
    // Calls work(x, y, height) for each cell without a height whose centre lies in the box.
    template <class Work> HRESULT forGaps(const WKSEnvelope& box, ITrackCancel* tracker, Work&& work);
    HRESULT fillSmallGaps(ITrackCancel* tracker);  // leaves those sites that the other gaps need

    WKSEnvelope extent;
    int32_t columns, rows;
    double width, height, cellWidth, cellHeight;
    std::vector<float> heights;  // NaN until known
    std::vector<Site> sites;  // what the triangles stand on
};

}
