#pragma once
#include "halvex/records.h"
#include "objects/spatialref/SystemDefinition.h"

inline namespace tessarin {

// One way between two systems as PROJ goes it, for the thread that asked.
class Route {
public:
    // Null when PROJ knows no way. Found again for the same systems; stays valid until this thread asks for the next one.
    static const Route* between(const SystemDefinition& from, const VerticalDefinition* fromVertical, const SystemDefinition& to,
                                const VerticalDefinition* toVertical);

    // In place. PROJ gives places beyond the horizon plausible numbers without an error: a point that the way back doesn't lead home again
    // becomes NaN. Heights move only on a route between vertical systems, and only defined ones.
    void move(int32_t count, WKSPoint* points, double* heights) const;
    // All of the box arrives, in one piece.
    bool isSafe(const WKSEnvelope& box) const {
        return box.xmin >= safe.xmin && box.ymin >= safe.ymin && box.xmax <= safe.xmax && box.ymax <= safe.ymax;
    }

private:
    struct Cache;
    bool isSafe(const WKSPoint& point) const {
        return point.x >= safe.xmin && point.y >= safe.ymin && point.x <= safe.xmax && point.y <= safe.ymax;
    }
    bool leadsHome(const WKSPoint& source, const WKSPoint& target) const;
    bool isSafeArea(const WKSEnvelope& box) const;
    void findSafeArea(const SystemDefinition& from, const SystemDefinition& to);

    ProjObject way;
    bool movesHeights = false;
    double sourceTurn = 0;       // of a geographic source: 360 degrees in its unit
    double sourceTolerance = 0;  // of the way back, in source units
    WKSEnvelope safe;            // source coordinates that need no way back
};

}
