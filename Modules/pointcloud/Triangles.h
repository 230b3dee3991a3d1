#pragma once
#include <memory>
#include <vector>
#include <gdal_alg.h>
#include "platform.h"

inline namespace tessarin {

struct Site { double x, y; float z; };

// The Delaunay triangulation of sites: no circumcircle contains another site. Sites along one line have no triangles.
class Triangles {
public:
    HRESULT Build(std::vector<Site> corners);

    int At(double x, double y) { return find(last, x, y); }  // -1: outside of all triangles; fast near the previous position
    float HeightIn(int triangle, double x, double y) const;
    bool HasCircleIn(const WKSEnvelope& box, int triangle) const { return circleOf(triangle).LiesIn(box); }  // the circumcircle

    // Whether each site is needed to fill gaps: as a corner of a triangle whose circumcircle extends beyond the box, or because it may be
    // nearest to a position outside of all triangles.
    std::vector<bool> AroundGaps(const WKSEnvelope& box);

private:
    struct Circle {
        double x, y, radius;
        bool LiesIn(const WKSEnvelope& box) const;
    };
    Circle circleOf(int triangle) const;
    int find(int start, double x, double y);

    std::vector<Site> sites;
    double scale = 1;  // of coordinates for GDAL, which treats triangles of less than 0.00001 as lines: in degrees, houses are that small
    std::unique_ptr<GDALTriangulation, decltype(&GDALTriangulationFree)> triangles{nullptr, GDALTriangulationFree};
    int last = 0;
};

}
