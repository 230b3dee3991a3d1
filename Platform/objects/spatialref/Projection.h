#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/geometry/geometry.h"
#include "objects/spatialref/environment.h"
#include "objects/spatialref/spatialref.h"

inline namespace tessarin {

struct SystemDefinition;
struct VerticalDefinition;

// The projection from one spatial reference to another. Cheap to find and to copy, and usable on any thread: PROJ's objects are created
// once per thread and reused for the same two definitions. Shapes and transforms project with this class.
class Projection {
public:
    // Without a transformation, PROJ chooses the best datum shift for each point. A given transformation is applied in the direction that
    // matches the two references, and ignored if no direction matches. E_FAIL if PROJ cannot transform between the references.
    // heights: heights are transformed, too, if both references have a vertical system.
    static HRESULT find(ISpatialReference* from, ISpatialReference* to, ITransformation* transformation, bool heights,
                        Projection& projection);

    // True if coordinates remain unchanged: for a null, unknown or image reference on either side, or the same system on both.
    bool isIdentity() const { return !from; }
    // Points that cannot be projected become NaN; the others may be outside the horizon of the target. `heights` may be null. Returns the
    // number of points that could be projected.
    int32_t project(int32_t count, WKSPoint* points, double* heights = nullptr) const;
    // Replaces the box by the extent of its projected outline, clipped to the horizon of the target unless mayLieBeyond() is true for that
    // extent. In longitudes, xmax may exceed the left longitude + 360: the extent then crosses that meridian. False and an empty box if no
    // part of the box can be projected.
    bool projectBox(WKSEnvelope& box) const;
    // Projects a closed outline or a line, whose longitudes continue across the antimeridian instead of jumping.
    int32_t projectContinuously(int32_t count, WKSPoint* points, double* heights = nullptr) const;
    Projection reversed() const;
    // The horizon: the area where the target can be used, in the target's unit.
    WKSEnvelope targetHorizon() const;
    // Whether a shape that crosses the horizon is kept complete instead of clipped, provided that all of its points can be projected: the
    // horizon is a rectangle, unlike the usable area of most systems. box: the extent of the shape in the target. False if the box has at
    // least half the width or height of the horizon, and for Web Mercator, whose map ends there.
    bool mayLieBeyond(const WKSEnvelope& box) const;
    bool hasGeographicTarget() const;  // the target is a geographic system
    double sourceTurn() const;  // 360 degrees in the unit of a geographic source; 0 for projected ones
    // The longitude at which a map of the whole world is split, opposite its central meridian. NaN if the source is projected, if the
    // target has no central meridian, and if the map is continuous at this latitude, as around a pole.
    double seam(double latitude) const;
    // Transverse maps of the whole world are split along the equator, on the far side of the Earth. True if a box in longitudes and
    // latitudes crosses that line or, between systems with different poles, may contain both poles of the target.
    bool isCutAlongEquator(const WKSEnvelope& box) const;
    // The side of the Earth around the centre of a transverse world map, in longitudes and latitudes of the source; empty for other maps.
    WKSEnvelope nearSide() const;
    // Splits the projection into two steps, `first` and `second`, through a geographic system: that of a projected target or, for a target
    // with a rotated pole, that of the source. False for other targets, and if the source is this geographic system.
    bool splitAtGeographic(Projection& first, Projection& second) const;

private:
    double oppositeMeridian() const;  // opposite the centre of the target's map, in longitudes of the source; NaN if there is none
    bool areApart(WKSPoint first, WKSPoint second) const;  // whether neighbouring points are far apart on the map
    int32_t projectRaw(int32_t count, WKSPoint* points, double* heights) const;

    const SystemDefinition* from = nullptr;
    const SystemDefinition* to = nullptr;
    const VerticalDefinition* fromVertical = nullptr;
    const VerticalDefinition* toVertical = nullptr;
    ComPtr<IGeoTransformation> datumShift;
    norvTransformDirection direction = norvTransformForward;
    double sourceLeft = -180, targetLeft = -180;  // degrees
};

bool equalReferences(ISpatialReference* a, ISpatialReference* b);  // compares definitions and vertical systems; null equals null

}
