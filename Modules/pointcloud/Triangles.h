#pragma once
#include <memory>
#include <vector>
#include <gdal_alg.h>
#include "platform.h"

inline namespace tessarin {

struct Site { double x, y; float z; };

// The triangles between sites whose circumcircles hold no other site. Sites along one line have none.
class Triangles {
public:
    HRESULT Build(std::vector<Site> corners);

    int At(double x, double y) { return find(last, x, y); }  // -1: outside all; fast near the place that was asked for before
    float HeightIn(int triangle, double x, double y) const;
    bool HasCircleIn(const WKSEnvelope& box, int triangle) const { return circleOf(triangle).LiesIn(box); }  // its circumcircle

    // The sites that are needed to fill places outside all triangles, and in triangles whose circles leave the box: the corners of these
    // triangles, and whatever may be the nearest site from outside.
    std::vector<bool> AroundGaps(const WKSEnvelope& box);

private:
    struct Circle {
        double x, y, radius;
        bool LiesIn(const WKSEnvelope& box) const;
    };
    Circle circleOf(int triangle) const;
    int find(int start, double x, double y);

    std::vector<Site> sites;
    double scale = 1;  // of GDAL's triangles, which counts those of less than 0.00001 as lines: in degrees whole houses
    std::unique_ptr<GDALTriangulation, decltype(&GDALTriangulationFree)> triangles{nullptr, GDALTriangulationFree};
    int last = 0;
};

}
