/*
 * Projects points, outlines and boxes between two spatial references. Projection::find chooses the
 * systems, vertical systems and datum shift; projectRaw applies them, project brings longitudes
 * into the target's range, and projectContinuously removes the jumps this causes in outlines.
 * projectBox combines these with samples of the interior, the poles and the horizon, because the
 * extremes of a projected box need not lie on its outline. SystemDefinition::horizon finds, once
 * per system, the part of the plane in which coordinates are usable.
 */
#include "objects/geometry/Part.h"
#include "objects/spatialref/Projection.h"
#include <algorithm>
#include <cmath>
#include <numeric>
#include <string>
#include <vector>
#include "objects/base/base.h"
#include "objects/spatialref/DefinedSystem.h"
#include "objects/spatialref/Pipeline.h"

inline namespace tessarin {

namespace {

constexpr int outlineSteps = 20;  // per side

// The 0 for projected systems also serves as a flag: code below tests the turn to see whether x is
// a longitude.
double fullTurnOf(const SystemDefinition& system) { return system.projected ? 0 : system.fullTurn(); }

// Whether the system has a rotated pole, as in weather models: its longitudes are not those of the Earth.
bool hasOwnPole(const SystemDefinition& system) { return system.text.find("DERIVINGCONVERSION") != std::string::npos; }

double intoTurn(double x, double left, double fullTurn) {  // [left, left + fullTurn); NaN is unchanged
    // Values already in range are returned as they are, without rounding. Otherwise whole turns
    // are removed: 190 with left at -180 gives -170.
    if (x >= left && x < left + fullTurn) return x;
    const double result = x - std::floor((x - left) / fullTurn) * fullTurn;
    // A value a tiny bit below left can be rounded to exactly left + fullTurn, which is outside
    // the half-open range.
    return result >= left + fullTurn ? left : result;
}

// Returns (steps + 1) squared points, with y changing fastest. Neighbours in the list are
// therefore neighbours in the box, except where a new column starts.
std::vector<WKSPoint> gridOf(const WKSEnvelope& box, int steps) {
    std::vector<WKSPoint> points;
    for (int i = 0; i <= steps; ++i)
        for (int j = 0; j <= steps; ++j)
            points.push_back({std::lerp(box.xmin, box.xmax, double(i) / steps), std::lerp(box.ymin, box.ymax, double(j) / steps)});
    return points;
}

bool contains(const WKSEnvelope& box, const WKSPoint& point) {
    return point.x >= box.xmin && point.x <= box.xmax && point.y >= box.ymin && point.y <= box.ymax;
}

// False if the outline continues at the opposite side, as around a pole or across the edge of a world map.
bool isInOnePiece(const std::vector<WKSPoint>& outline, const WKSEnvelope& box) {
    // Neighbouring points of a finely divided outline are close together, so a step over half the
    // box's width or height must be a jump.
    const double across = (box.xmax - box.xmin) / 2, along = (box.ymax - box.ymin) / 2;
    for (size_t i = 1; i < outline.size(); ++i)
        if (std::abs(outline[i].x - outline[i - 1].x) > across || std::abs(outline[i].y - outline[i - 1].y) > along) return false;
    return true;
}

bool isWebMap(const SystemDefinition& system) { return system.text.find("Popular Visualisation Pseudo Mercator") != std::string::npos; }

// The longitudes of the box and of the point may differ by a full turn.
bool contains(const WKSEnvelope& box, WKSPoint point, double fullTurn) {
    // For a box from 170 to 200 degrees, a point at -170 is moved to 190 and found inside.
    // Projected points, with a turn of 0, are compared as they are.
    if (fullTurn) point.x = intoTurn(point.x, box.xmin, fullTurn);
    return contains(box, point);
}

}

HRESULT Projection::find(ISpatialReference* from, ISpatialReference* to, ITransformation* transformation, bool heights,
                         Projection& projection) {
    // The result is an identity until everything has been found. It stays one, with S_OK, if
    // either reference has no definition.
    projection = Projection();
    const auto source = query<IDefinedSystem>(from), target = query<IDefinedSystem>(to);
    const SystemDefinition* const sourceSystem = source ? source->definition() : nullptr;
    const SystemDefinition* const targetSystem = target ? target->definition() : nullptr;
    if (!sourceSystem || !targetSystem) return S_OK;

    Projection result;
    result.sourceLeft = source->leftLongitude();
    result.targetLeft = target->leftLongitude();
    if (heights) {
        result.fromVertical = source->verticalDefinition();
        result.toVertical = target->verticalDefinition();
        // Heights change only between two different vertical systems. Otherwise both pointers are
        // cleared together, so testing one of them is enough.
        if (!result.fromVertical || !result.toVertical || result.fromVertical->sameAs(*result.toVertical))
            result.fromVertical = result.toVertical = nullptr;
    }
    const bool sameHeights = !result.fromVertical;
    if (auto shift = query<IGeoTransformation>(transformation);
        shift && !(sourceSystem->geographic->sameAs(*targetSystem->geographic) && sameHeights)) {
        ComPtr<IGeographicCoordinateSystem> first, second;
        RETURN_IF_FAILED(shift->QuerySystems(&first, &second));
        const auto firstSystem = query<IDefinedSystem>(first), secondSystem = query<IDefinedSystem>(second);
        const auto fits = [](const ComPtr<IDefinedSystem>& end, const SystemDefinition& system) {
            return end && end->definition() && end->definition()->geographic->sameAs(*system.geographic);
        };
        // The transformation may be given for either direction; its ends are compared by their
        // geographic systems, so projected systems on the same datum fit too.
        const bool forward = fits(firstSystem, *sourceSystem) && fits(secondSystem, *targetSystem);
        const bool backward = fits(firstSystem, *targetSystem) && fits(secondSystem, *sourceSystem);
        // A transformation that fits neither way is left out, and PROJ chooses the datum shift
        // itself.
        if (forward || backward) {
            result.datumShift = shift;
            result.direction = forward ? norvTransformForward : norvTransformReverse;
        }
    } else if (transformation && !shift) {
        // A geographic transformation that is not needed also gets into this branch and is
        // ignored; only one of another kind is an error.
        return E_INVALIDARG;
    }
    const bool sameSystem = sourceSystem->sameAs(*targetSystem) && sameHeights && !result.datumShift;
    // The same geographic system with another leftmost longitude, such as 0 to 360 instead of -180
    // to 180, is not an identity: project still has to move the longitudes.
    if (sameSystem && (sourceSystem->projected || result.sourceLeft == result.targetLeft)) return S_OK;
    // Asking for the route now reports a missing one as an error here, instead of as NaN for every
    // point later. The route stays in the thread's cache.
    if (!result.datumShift && !Pipeline::between(*sourceSystem, result.fromVertical, *targetSystem, result.toVertical)) return E_FAIL;
    result.from = sourceSystem;
    result.to = targetSystem;
    projection = result;
    return S_OK;
}

// False for an identity, which has no target system.
bool Projection::hasGeographicTarget() const { return to && !to->projected; }

double Projection::sourceTurn() const { return from ? fullTurnOf(*from) : 0; }

double Projection::oppositeMeridian() const {
    const double fullTurn = sourceTurn();
    if (!fullTurn || !to || !to->projected) return NAN;
    // The central meridian is converted to count from the source's own prime meridian, and then to
    // its unit. A central meridian of 9 gives -171 degrees, or -190 in a unit with 400 to the
    // turn.
    return (to->centralMeridian - from->meridianLongitude - 180) / 360 * fullTurn;
}

bool Projection::areApart(WKSPoint first, WKSPoint second) const {
    WKSPoint sides[]{first, second};
    const WKSEnvelope horizon = targetHorizon();
    // A point that cannot be projected counts as apart. The negated comparison also gives true if
    // the distance is NaN.
    return projectRaw(2, sides, nullptr) != 2 || !(sides[0].Distance(sides[1]) < (horizon.xmax - horizon.xmin) * 1e-5);
}

// Probes both sides of the opposite meridian, a billionth of a turn away. Where the map is
// continuous at this latitude there is no seam, and the result is NaN.
double Projection::seam(double latitude) const {
    const double opposite = oppositeMeridian(), offset = sourceTurn() * 1e-9;
    return !std::isnan(opposite) && areApart({opposite + offset, latitude}, {opposite - offset, latitude}) ? opposite : NAN;
}

// Only a box with parts on both sides of the equator can be cut by it. Needs a source and a target
// system.
bool Projection::isCutAlongEquator(const WKSEnvelope& box) const {
    const double opposite = oppositeMeridian(), fullTurn = sourceTurn(), offset = fullTurn * 1e-9;
    if (!(box.ymin < 0 && box.ymax > 0)) return false;
    // The outline of a box with both poles would only describe the area outside it.
    if (std::isnan(opposite)) return (hasOwnPole(*from) || hasOwnPole(*to)) && box.xmax - box.xmin > fullTurn / 2;
    // The opposite meridian matters if it is less than a quarter turn from the box. For a box from
    // 100 to 140 and an opposite meridian at -171, the reach is 110 and the distance 69, so the
    // map is probed just north and south of the equator.
    const double middle = std::midpoint(box.xmin, box.xmax), reach = (box.xmax - box.xmin) / 2 + fullTurn / 4;
    return std::abs(std::remainder(middle - opposite, fullTurn)) < reach && areApart({opposite, offset}, {opposite, -offset});
}

WKSEnvelope Projection::nearSide() const {
    const double degree = sourceTurn() / 360, centre = oppositeMeridian() + 180 * degree;
    constexpr double reach = 86;  // the poles of such maps lie on the equator, 90 degrees from the centre
    // Tested with the whole world; a map that is not cut along the equator gives an empty box. For
    // a projected source, degree is 0 and the box is empty too. With a centre at 9, the result
    // runs from -77 to 95.
    if (!isCutAlongEquator({centre - 180 * degree, -90 * degree, centre + 180 * degree, 90 * degree})) return {};
    return {centre - reach * degree, -90 * degree, centre + reach * degree, 90 * degree};
}

// Divides the projection into a step to a geographic system and a step from there. Returns false,
// leaving both outputs unchanged, if the source already is that geographic system or the target
// needs no second step.
bool Projection::splitAtGeographic(Projection& first, Projection& second) const {
    if (!from || !(to->projected || hasOwnPole(*to))) return false;
    const SystemDefinition* const geographic = (to->projected ? to : from)->geographic;
    if (from->sameAs(*geographic)) return false;
    // The first step keeps the datum shift and the heights; the second starts out empty, so
    // neither is applied twice.
    first = *this;
    first.to = geographic;
    second = Projection();
    second.from = geographic;
    second.to = to;
    // The first step delivers longitudes in the target's range, so the second has to expect them
    // there.
    second.sourceLeft = second.targetLeft = targetLeft;
    return true;
}

WKSEnvelope Projection::targetHorizon() const {
    if (!to) return {};
    if (to->projected) return to->horizon();
    const double degree = to->fullTurn() / 360;
    // One full turn from the leftmost longitude, converted from degrees to the target's unit: with
    // 400 units to the turn, -180 becomes -200.
    return {targetLeft * degree, -90 * degree, (targetLeft + 360) * degree, 90 * degree};
}

bool Projection::mayLieBeyond(const WKSEnvelope& box) const {
    const WKSEnvelope horizon = targetHorizon();
    const double width = horizon.xmax - horizon.xmin, height = horizon.ymax - horizon.ymin;
    // Beyond the horizon only a box smaller than half of it in both directions is accepted; a
    // larger one may well be a wrong result. The web map's square is a fixed limit, so nothing may
    // lie beyond it.
    return box.xmax - box.xmin < width / 2 && box.ymax - box.ymin < height / 2 && !isWebMap(*to);
}

// The datum shift object stays the same and is only run the other way. The leftmost longitudes
// change places with their systems.
Projection Projection::reversed() const {
    Projection result = *this;
    std::swap(result.from, result.to);
    std::swap(result.fromVertical, result.toVertical);
    std::swap(result.sourceLeft, result.targetLeft);
    result.direction = direction == norvTransformForward ? norvTransformReverse : norvTransformForward;
    return result;
}

int32_t Projection::projectRaw(int32_t count, WKSPoint* points, double* heights) const {
    const auto apply = [&](const SystemDefinition& a, const VerticalDefinition* va, const SystemDefinition& b, const VerticalDefinition* vb,
                           double* z) {
        // Systems with the same canonical definition are skipped, so their coordinates do not even
        // change by rounding.
        if (a.canonical == b.canonical && !va) return;
        if (const Pipeline* route = Pipeline::between(a, va, b, vb)) route->transform(count, points, z);
        else std::fill_n(points, count, WKSPoint{NAN, NAN});
    };
    if (datumShift) {
        // The datum shift works in degrees, so it is enclosed by a step into degrees and one out
        // of them. Neither step gets the heights, which are the shift's own concern.
        apply(*from, nullptr, *from->inDegrees, nullptr, nullptr);
        // Without heights, even a shift that supports them is applied in two dimensions below.
        const auto hvShift = heights ? query<IHVCompositeDatumTransformation>(datumShift) : nullptr;
        if (hvShift) {
            // The shift gets heights multiplied by the source unit's factor and its results are
            // divided by the target's. With a factor of 0.3048, 100 becomes 30.48 before the
            // shift.
            const double unitBefore = fromVertical ? fromVertical->unit.factor : 1, unitAfter = toVertical ? toVertical->unit.factor : 1;
            std::vector<WKSPointZ> xyz(size_t(count), WKSPointZ{});
            for (int32_t i = 0; i < count; ++i) xyz[i] = {points[i].x, points[i].y, heights[i] * unitBefore};
            // If the shift fails, the whole batch becomes NaN, since it is not known which points
            // were converted.
            if (hvShift->TransformPointsZ(direction, count, xyz.data()) < 0) std::fill(xyz.begin(), xyz.end(), WKSPointZ{NAN, NAN, NAN});
            for (int32_t i = 0; i < count; ++i) {
                points[i] = {xyz[i].x, xyz[i].y};
                heights[i] = xyz[i].z / unitAfter;
            }
        } else if (datumShift->TransformPointsFF(direction, count, &points->x, &points->x) < 0) {
            std::fill_n(points, count, WKSPoint{NAN, NAN});
        }
        apply(*to->inDegrees, nullptr, *to, nullptr, nullptr);
    } else {
        apply(*from, fromVertical, *to, toVertical, heights);
    }
    int32_t validCount = 0;
    // Testing x is enough, because failed points have NaN in both coordinates.
    for (int32_t i = 0; i < count; ++i) validCount += !std::isnan(points[i].x);
    return validCount;
}

int32_t Projection::project(int32_t count, WKSPoint* points, double* heights) const {
    if (isIdentity() || count <= 0) return count;
    const int32_t validCount = projectRaw(count, points, heights);
    if (const double fullTurn = fullTurnOf(*to)) {
        // Neighbouring points may end up at opposite edges: with the range starting at -180, 179
        // stays and 181 becomes -179. Use projectContinuously for outlines.
        const double left = targetLeft / 360 * fullTurn;
        for (int32_t i = 0; i < count; ++i) points[i].x = intoTurn(points[i].x, left, fullTurn);
    }
    return validCount;
}

namespace {

// Makes the longitudes of an outline continue across the antimeridian instead of jumping. quarter: a quarter of the Earth's circumference,
// in source units.
void joinLongitudes(const Projection& projection, const std::vector<WKSPoint>& sources, WKSPoint* points, double fullTurn, double quarter) {
    // The shortest signed way between two longitudes: from 179 to -179 it is 2 and not -358.
    const auto step = [fullTurn](double from, double to) { return std::remainder(to - from, fullTurn); };
    // The number of points means that there is no valid point yet, since no index reaches it.
    size_t lastValid = sources.size();
    // The whole turns added so far. They apply to the following points too, so one crossing moves
    // the rest of the outline along.
    double offset = 0;
    for (size_t i = 0; i < sources.size(); ++i) {
        // Invalid points are left out; the next valid one is compared with the last valid one
        // before the gap.
        if (std::isnan(points[i].x)) continue;
        if (lastValid < i) {
            const double x = points[i].x + offset, previous = points[lastValid].x;
            // Points between the ends of a long edge show in which direction it runs around the Earth.
            if (std::abs(x - previous) > fullTurn / 4 || std::abs(sources[i].x - sources[lastValid].x) > quarter) {
                constexpr int parts = 16;
                // Follows the edge in 16 short steps, adding the shortest way for each, and so
                // arrives at a longitude that has not been wrapped.
                double longitude = previous;
                for (int part = 1; part <= parts; ++part) {
                    WKSPoint between{std::lerp(sources[lastValid].x, sources[i].x, double(part) / parts),
                                     std::lerp(sources[lastValid].y, sources[i].y, double(part) / parts)};
                    projection.project(1, &between);
                    if (!std::isnan(between.x)) longitude += step(longitude, between.x);
                }
                // The difference is rounded to whole turns, so the point itself keeps its exact
                // position. If 170 is followed by -170 and the steps lead to 190, the offset grows
                // by 360 and the point becomes 190.
                offset += std::round((longitude - x) / fullTurn) * fullTurn;
            }
            points[i].x += offset;
        }
        lastValid = i;
    }
}

}

int32_t Projection::projectContinuously(int32_t count, WKSPoint* points, double* heights) const {
    if (isIdentity() || count <= 0) return count;
    const double fullTurn = fullTurnOf(*to), sourceTurn = fullTurnOf(*from);
    if (!fullTurn) return project(count, points, heights);

    // project overwrites the points, but the source positions are needed to follow the edges.
    const std::vector<WKSPoint> sources(points, points + count);
    const int32_t validCount = project(count, points, heights);
    if (validCount == 0) return 0;
    // Between ordinary geographic systems the longitude can be predicted from the source, so there
    // is no need to follow the edges.
    const bool keepsLongitudes = sourceTurn && !hasOwnPole(*from) && !hasOwnPole(*to);
    // For a projected source, a quarter of the circumference is ten million metres, converted to
    // its unit.
    if (!keepsLongitudes) joinLongitudes(*this, sources, points, fullTurn, sourceTurn ? sourceTurn / 4 : 1e7 / from->unit.factor);
    for (int32_t i = 0; keepsLongitudes && i < count; ++i) {
        // Another datum hardly changes positions. But its poles are some hundred metres away, and the corners of the world would coincide
        // there.
        constexpr double nearPole = 89.99;
        const double scale = fullTurn / sourceTurn, latitude = sources[i].y * scale;
        // The longitude expected in the target's unit, counted from its prime meridian. The
        // projected longitude is then moved by whole turns to the nearest place: for a source at
        // 190, a result of -169.999 becomes 190.001.
        const double longitude = sources[i].x * scale + (from->meridianLongitude - to->meridianLongitude) / 360 * fullTurn;
        if (std::abs(latitude) > nearPole / 360 * fullTurn) points[i] = {longitude, latitude};
        else points[i].x = longitude + std::remainder(points[i].x - longitude, fullTurn);
    }
    double leftmost = INFINITY;
    // In this order of arguments std::min ignores NaN, so failed points do not matter.
    for (int32_t i = 0; i < count; ++i) leftmost = std::min(leftmost, points[i].x);
    // a datum shift must not move the western edge of the world to the eastern one
    const double left = targetLeft / 360 * fullTurn, tolerance = fullTurn / 36000;
    // With left at -180 and a leftmost point at -180.001, the tolerance of 0.01 keeps the point
    // where it is. Without it, the outline would move to 179.999.
    const double leftInRange = intoTurn(leftmost + tolerance, left, fullTurn) - tolerance;
    // All points move by the same number of turns, so the outline stays connected; its right end
    // may then exceed the target's range.
    const double shift = std::round((leftInRange - leftmost) / fullTurn) * fullTurn;
    if (shift)
        for (int32_t i = 0; i < count; ++i) points[i].x += shift;
    return validCount;
}

// Replaces the box by the one around its projection. Returns false, with an empty box, if nothing
// of it can be projected.
bool Projection::projectBox(WKSEnvelope& box) const {
    if (isIdentity() || box.IsEmpty()) return !box.IsEmpty();
    const WKSEnvelope source = box;
    std::vector<WKSPoint> outline = ringOf(source, outlineSteps).points;
    const int32_t count = int32_t(outline.size());
    const int32_t validCount = projectContinuously(count, outline.data());
    const WKSEnvelope horizon = targetHorizon();
    const double sourceTurn = fullTurnOf(*from);
    box = WKSEnvelope{};

    if (const double fullTurn = fullTurnOf(*to)) {
        bool isOverAntimeridian = false;
        if (validCount == count) {
            for (const WKSPoint& point : outline) include(box, point);
        } else {  // part of it is outside the usable area of the source system
            // The horizon of the reversed projection is the usable area of the source. If it cuts
            // the box, the work starts again with the overlap; this ends because a second cut
            // would have nothing left to remove.
            WKSEnvelope overlap = reversed().targetHorizon();
            if (sourceTurn) overlap.xmin = source.xmin, overlap.xmax = source.xmax;  // longitudes may exceed one turn
            overlap.Intersect(source);
            if (overlap.xmax - overlap.xmin < source.xmax - source.xmin || overlap.ymax - overlap.ymin < source.ymax - source.ymin) {
                box = overlap;
                return projectBox(box);
            }
            // With parts of the outline missing, 61 by 61 points of the interior have to show what
            // the box covers.
            std::vector<WKSPoint> grid = gridOf(source, 3 * outlineSteps);
            project(int32_t(grid.size()), grid.data());
            // Removing failed points lets the search for leaps compare valid neighbours only.
            std::erase_if(grid, [](const WKSPoint& point) { return std::isnan(point.y); });
            for (const WKSPoint& point : grid) include(box, point);
            const auto isLeap = [fullTurn](const WKSPoint& a, const WKSPoint& b) { return std::abs(b.x - a.x) > fullTurn / 2; };
            isOverAntimeridian = std::adjacent_find(grid.begin(), grid.end(), isLeap) != grid.end();
        }
        // The outline is a closed ring. If its end is a whole turn from its start after joining,
        // it has run around a pole.
        bool roundThePole = validCount == count && std::abs(outline.back().x - outline.front().x) > fullTurn / 2;
        if (roundThePole || hasOwnPole(*from) || hasOwnPole(*to))
            for (const double latitude : {horizon.ymin, horizon.ymax}) {
                // The outline never touches a pole inside the box, so each pole is projected back
                // and looked up in the source box. Any longitude would do for it.
                WKSPoint pole{horizon.xmin, latitude};
                if (!reversed().project(1, &pole) || !contains(source, pole, sourceTurn)) continue;
                // Only the latitude is new; repeating xmin leaves the width unchanged.
                include(box, {box.xmin, latitude});
                roundThePole = true;
            }
        // In these cases no narrower range of longitudes describes the box, so it gets the full
        // turn.
        if (roundThePole || isOverAntimeridian || box.xmax - box.xmin >= fullTurn) {
            box.xmin = horizon.xmin;
            box.xmax = horizon.xmax;
        }
        return !box.IsEmpty();
    }

    bool isComplete = validCount == count;
    for (const WKSPoint& point : outline) {
        // Points outside the horizon do not count, but show that the outline alone is not enough.
        if (contains(horizon, point)) include(box, point);
        else isComplete = false;
    }
    // The usual case of a small box in the area of use ends here. The datum shift is not
    // considered, as only the shape of the map matters for this test.
    const Pipeline* const route = Pipeline::between(*from, nullptr, *to, nullptr);
    if (isComplete && route && route->isSafe(source) && isInOnePiece(outline, box)) return true;
    // Part of the box is outside the horizon: the rest may reach the horizon's edge.
    const Part edge = ringOf(horizon, 3 * outlineSteps);
    for (const WKSPoint& point : edge.points) {
        WKSPoint sourcePoint = point;
        if (reversed().project(1, &sourcePoint) && contains(source, sourcePoint, sourceTurn)) include(box, point);
    }
    WKSEnvelope sourceBox = source;
    if (validCount == 0 && !sourceTurn) sourceBox.Intersect(reversed().targetHorizon());  // the corners of a full-disk image show no Earth
    // Extremes may lie inside the box, for example where a parallel bends, so its interior is
    // sampled as well.
    std::vector<WKSPoint> grid = gridOf(sourceBox, 3 * outlineSteps);
    // The cut is moved into the turn that starts at the box's left edge. Without an opposite
    // meridian it is NaN, and the next condition is false.
    const double cut = intoTurn(oppositeMeridian(), source.xmin, sourceTurn), offset = sourceTurn * 1e-9;
    if (cut - offset > source.xmin && cut + offset < source.xmax) {  // its two sides lie at opposite edges of the map
        const std::vector<WKSPoint> sides = gridOf({cut - offset, source.ymin, cut + offset, source.ymax}, outlineSteps);
        grid.insert(grid.end(), sides.begin(), sides.end());
    }
    isComplete = project(int32_t(grid.size()), grid.data()) == int32_t(grid.size());
    // Collects all projected points, whereas box takes only those inside the horizon. It is used
    // at the end if every sample could be projected and the result is small.
    WKSEnvelope fullBox = box;
    for (const WKSPoint& point : grid) {
        include(fullBox, point);
        if (contains(horizon, point)) include(box, point);
    }
    if (isComplete && mayLieBeyond(fullBox)) box = fullBox;
    return !box.IsEmpty();
}

// Starts from the area of use and extends each side in turn, as long as projection and inverse agree.
const WKSEnvelope& SystemDefinition::horizon() const {
    // Several threads may ask at once; one does the work and the others wait. Nothing called in
    // here may ask for the horizon of the same system, or it would wait for itself.
    std::call_once(horizonFound, [this] {
        if (isWebMap(*this) && datum.spheroid.semiMajorAxis > 0) {
            const double half = M_PI * datum.spheroid.semiMajorAxis / unit.factor;  // square by convention
            usable = {-half, -half, half, half};
            return;
        }
        const double farthest = 3e7 / unit.factor;
        // Eastings may be prefixed with the zone number, up to 64 million metres.
        const bool isZone = falseEasting > farthest || text.find("Transverse Mercator") != std::string::npos;
        // For a zone, distances count from the false easting. At a false easting of 32500000
        // metres, points around it would otherwise be more than the permitted 30000000 from the
        // origin.
        const auto isNear = [&, origin = isZone ? falseEasting : 0](const WKSPoint& point) {
            return std::abs(point.x - origin) < farthest && std::abs(point.y) < farthest;
        };
        const auto add = [&](const std::vector<WKSPoint>& points) {
            for (const WKSPoint& point : points)
                if (isNear(point)) include(usable, point);
        };
        // `world` ends just before the edges of the map, which are the same meridian. A geostationary satellite sees up to 81 degrees from
        // the point below it.
        const double centre = std::isnan(centralMeridian) ? 0 : centralMeridian - meridianLongitude;
        const bool isFromSpace = text.find("Geostationary Satellite") != std::string::npos;
        const double across = isFromSpace ? 81 : 180 - 5e-8, along = isFromSpace ? 81 : 90;
        const WKSEnvelope world{centre - across, -along, centre + across, along};
        // The grid of the whole globe is used only if the system claims no area or one reaching
        // from pole to pole.
        const bool isOfTheWorld = areaOfUse.IsEmpty() || areaOfUse.ymax - areaOfUse.ymin >= 180;
        std::vector<WKSPoint> area = gridOf(areaOfUse.IsEmpty() ? world : areaOfUse, outlineSteps),
                              globe = isOfTheWorld ? gridOf(world, 3 * outlineSteps) : std::vector<WKSPoint>(),
                              equator{{world.xmin, 0}, {world.xmax, 0}};
        const Pipeline* route = Pipeline::between(*inDegrees, nullptr, *this, nullptr);
        if (!route) return;
        // The route is valid only until between is called again, so all three lists are projected
        // before the inverse is requested.
        for (std::vector<WKSPoint>* points : {&area, &globe, &equator}) route->transform(int32_t(points->size()), points->data(), nullptr);
        add(area);
        // Without a single usable point there is nothing to extend, and the horizon stays empty.
        if (usable.IsEmpty()) return;

        const Pipeline* inverse = Pipeline::between(*this, nullptr, *inDegrees, nullptr);
        if (!inverse) return;
        // An oblique cylindrical projection always has an inverse, even after a full turn around the Earth.
        const bool isOblique = text.find("Oblique Mercator") != std::string::npos;
        const double reach = isOblique ? 6e6 / unit.factor : INFINITY;
        const WKSPoint middle{std::midpoint(usable.xmin, usable.xmax), std::midpoint(usable.ymin, usable.ymax)};
        // Tests 9 by 9 points. The inverse route returns NaN unless projecting its result leads
        // back to the point.
        const auto isReversible = [&](const WKSEnvelope& edge) {
            for (const WKSPoint& point : gridOf(edge, 8)) {
                WKSPoint position = point;
                inverse->transform(1, &position, nullptr);
                if (std::isnan(position.x) || !isNear(point)
                    || std::max(std::abs(point.x - middle.x), std::abs(point.y - middle.y)) > reach)
                    return false;
            }
            return true;
        };
        // Describes one movable side through a pointer to its member, so the same loop handles all
        // four. Across means that the side moves along x.
        struct Side { double WKSEnvelope::*edge; bool upwards, across; double step, smallest; };
        // The first step is a quarter of the current size, and a side stops when its step has
        // shrunk to a 64th of that.
        const double width = (usable.xmax - usable.xmin) / 4, height = (usable.ymax - usable.ymin) / 4;
        Side sides[]{{&WKSEnvelope::xmin, false, true, width, width / 64}, {&WKSEnvelope::ymin, false, false, height, height / 64},
                     {&WKSEnvelope::xmax, true, true, width, width / 64}, {&WKSEnvelope::ymax, true, false, height, height / 64}};
        for (bool isGrowing = !areaOfUse.IsEmpty(); isGrowing;) {  // in turn: once one side is fully extended, others may not work any more
            isGrowing = false;
            for (Side& side : sides) {
                if (!(side.step > side.smallest)) continue;
                isGrowing = true;
                WKSEnvelope strip = usable;  // that would be added
                const double from = usable.*side.edge, to = from + (side.upwards ? side.step : -side.step);
                (side.across ? strip.xmin : strip.ymin) = std::min(from, to);
                (side.across ? strip.xmax : strip.ymax) = std::max(from, to);
                // Success doubles the step and failure quarters it. A side that fails from the
                // start is tried with the full step, a quarter and a sixteenth of it. Growth ends
                // in any case, since isNear limits the distance.
                if (isReversible(strip)) usable.*side.edge = to, side.step *= 2;
                else side.step /= 4;
            }
        }
        add(globe);
        // The ends of the equator give the full width of a cylindrical map. It is taken only if it
        // is wider on both sides and the whole rectangle can be projected back.
        const WKSEnvelope cylinder{equator[0].x, usable.ymin, equator[1].x, usable.ymax};  // cylindrical projections
        if (cylinder.xmin < usable.xmin && cylinder.xmax > usable.xmax && isReversible(cylinder)) usable = cylinder;
    });
    return usable;
}

// Two null references are equal, and a null equals nothing else. An object that cannot be
// compared, or fails to, counts as different.
bool equalReferences(ISpatialReference* a, ISpatialReference* b) {
    if (a == b) return true;
    if (!a || !b) return false;
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto first = query<IClone>(a);
    return first && first->IsEqual(query<IClone>(b).get(), &equal) >= 0 && equal;
}

}
