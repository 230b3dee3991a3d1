#pragma once
#include "halvex/records.h"
#include "objects/spatialref/SystemDefinition.h"

inline namespace tessarin {

// A PROJ transformation between two systems, for the calling thread.
class Pipeline {
public:
    // Null if PROJ has no such transformation. The result is cached, and valid until the next call on this thread.
    static const Pipeline* between(const SystemDefinition& from, const VerticalDefinition* fromVertical, const SystemDefinition& to,
                                   const VerticalDefinition* toVertical);

    // Transforms in place. Outside the horizon, PROJ returns plausible numbers without an error: a point becomes NaN if the inverse does
    // not return it to its original position. Heights change only between vertical systems; undefined ones stay NaN.
    void transform(int32_t count, WKSPoint* points, double* heights) const;
    // Whether the whole box is known to be projected in one piece.
    bool isSafe(const WKSEnvelope& box) const {
        return box.xmin >= safe.xmin && box.ymin >= safe.ymin && box.xmax <= safe.xmax && box.ymax <= safe.ymax;
    }

private:
    struct Cache;
    bool isSafe(const WKSPoint& point) const {
        return point.x >= safe.xmin && point.y >= safe.ymin && point.x <= safe.xmax && point.y <= safe.ymax;
    }
    bool isReversible(const WKSPoint& source, const WKSPoint& target) const;
    bool isSafeArea(const WKSEnvelope& box) const;
    void findSafeArea(const SystemDefinition& from, const SystemDefinition& to);

    ProjObject operation;
    bool movesHeights = false;
    double sourceTurn = 0;       // of a geographic source: 360 degrees in its unit
    double sourceTolerance = 0;  // of the inverse, in source units
    WKSEnvelope safe;            // source coordinates that need no check by the inverse
};

}
