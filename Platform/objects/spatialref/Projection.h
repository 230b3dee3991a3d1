#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/geometry/geometry.h"
#include "objects/spatialref/environment.h"
#include "objects/spatialref/spatialref.h"

inline namespace tessarin {

struct SystemDefinition;
struct VerticalDefinition;

// The way from one spatial reference to another. Cheap to find and to copy, and usable on any thread: what PROJ needs is made once a
// thread and found again for the same two definitions. Shapes and transforms project through this.
class Projection {
public:
    // Without a transformation the best datum shift that PROJ has for each place. A transformation is applied the way round that fits
    // the two references; one that fits neither way is left out. E_FAIL when there is no way at all.
    // With `heights`, heights change too where both references have a vertical system.
    static HRESULT find(ISpatialReference* from, ISpatialReference* to, ITransformation* transformation, bool heights,
                        Projection& projection);

    // Coordinates stay as they are: a null, unknown or image reference on either side, or the same system on both.
    bool movesNothing() const { return !from; }
    // Points beyond the horizon of the target become NaN. `heights` may be null. Answers how many points arrived.
    int32_t move(int32_t count, WKSPoint* points, double* heights = nullptr) const;
    // The box of the projected outline, cut off at the horizon of the target unless it may lie beyond; across the antimeridian xmax grows
    // past the left longitude + 360. False and an empty box when nothing of it arrives.
    bool moveBox(WKSEnvelope& box) const;
    // A closed outline or a line, whose longitudes go on over the antimeridian in place of jumping.
    int32_t moveOutline(int32_t count, WKSPoint* points, double* heights = nullptr) const;
    Projection reversed() const;
    // The target's usable area in its own units.
    WKSEnvelope targetHorizon() const;
    // Whether a shape with this box on the target stays complete beyond the horizon, if all of it arrives. The horizon is a rectangle,
    // unlike the area that most maps show. False for shapes larger than half of it, and on web maps, which end at their square.
    bool mayLieBeyond(const WKSEnvelope& box) const;
    bool intoLongitudes() const;  // the target is a geographic system
    double sourceTurn() const;  // 360 degrees in the unit of a geographic source; 0 for projected ones
    // The longitude at which a map of the whole world is split, opposite its central meridian. NaN if the source is projected, if the
    // target has no central meridian, and if the map is continuous at this latitude, as around a pole.
    double seam(double latitude) const;
    // Transverse maps of the whole world are cut open along the equator, on the far side of the Earth. True when a box in longitudes
    // reaches over that cut, or may hold both poles of other longitudes.
    bool isCutAlongEquator(const WKSEnvelope& box) const;
    // The side of the Earth that such a map shows around its centre, in longitudes of the source; empty for other maps.
    WKSEnvelope nearSide() const;
    // The way in two steps: to a map by its own longitudes, from a map to those of another pole by the map's. False for all else, and when
    // the source has these longitudes.
    bool byLongitudes(Projection& there, Projection& onwards) const;

private:
    double oppositeMeridian() const;  // of a map's centre, in longitudes of the source; NaN when one of them has none
    bool areApart(WKSPoint first, WKSPoint second) const;  // neighbours that the map tears apart
    int32_t moveRaw(int32_t count, WKSPoint* points, double* heights) const;

    const SystemDefinition* from = nullptr;
    const SystemDefinition* to = nullptr;
    const VerticalDefinition* fromVertical = nullptr;
    const VerticalDefinition* toVertical = nullptr;
    ComPtr<IGeoTransformation> datumShift;
    norvTransformDirection direction = norvTransformForward;
    double sourceLeft = -180, targetLeft = -180;  // degrees
};

bool equalReferences(ISpatialReference* a, ISpatialReference* b);  // by definition and vertical system; null equals null

}
