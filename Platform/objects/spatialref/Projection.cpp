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

double fullTurnOf(const SystemDefinition& system) { return system.projected ? 0 : system.fullTurn(); }

// Whether the system has a rotated pole, as in weather models: its longitudes are not those of the Earth.
bool hasOwnPole(const SystemDefinition& system) { return system.text.find("DERIVINGCONVERSION") != std::string::npos; }

double intoTurn(double x, double left, double turn) {  // [left, left + turn); NaN is unchanged
    if (x >= left && x < left + turn) return x;
    const double moved = x - std::floor((x - left) / turn) * turn;
    return moved >= left + turn ? left : moved;
}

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
    const double across = (box.xmax - box.xmin) / 2, along = (box.ymax - box.ymin) / 2;
    for (size_t i = 1; i < outline.size(); ++i)
        if (std::abs(outline[i].x - outline[i - 1].x) > across || std::abs(outline[i].y - outline[i - 1].y) > along) return false;
    return true;
}

bool isWebMap(const SystemDefinition& system) { return system.text.find("Popular Visualisation Pseudo Mercator") != std::string::npos; }

// The longitudes of the box and of the point may differ by a full turn.
bool contains(const WKSEnvelope& box, WKSPoint point, double turn) {
    if (turn) point.x = intoTurn(point.x, box.xmin, turn);
    return contains(box, point);
}

}

HRESULT Projection::find(ISpatialReference* from, ISpatialReference* to, ITransformation* transformation, bool heights,
                         Projection& projection) {
    projection = Projection();
    const auto source = query<IDefinedSystem>(from), target = query<IDefinedSystem>(to);
    const SystemDefinition* const sourceSystem = source ? source->definition() : nullptr;
    const SystemDefinition* const targetSystem = target ? target->definition() : nullptr;
    if (!sourceSystem || !targetSystem) return S_OK;

    Projection found;
    found.sourceLeft = source->leftLongitude();
    found.targetLeft = target->leftLongitude();
    if (heights) {
        found.fromVertical = source->verticalDefinition();
        found.toVertical = target->verticalDefinition();
        if (!found.fromVertical || !found.toVertical || found.fromVertical->sameAs(*found.toVertical))
            found.fromVertical = found.toVertical = nullptr;
    }
    const bool sameHeights = !found.fromVertical;
    if (auto shift = query<IGeoTransformation>(transformation);
        shift && !(sourceSystem->geographic->sameAs(*targetSystem->geographic) && sameHeights)) {
        ComPtr<IGeographicCoordinateSystem> first, second;
        RETURN_IF_FAILED(shift->QuerySystems(&first, &second));
        const auto firstSystem = query<IDefinedSystem>(first), secondSystem = query<IDefinedSystem>(second);
        const auto fits = [](const ComPtr<IDefinedSystem>& end, const SystemDefinition& system) {
            return end && end->definition() && end->definition()->geographic->sameAs(*system.geographic);
        };
        const bool forward = fits(firstSystem, *sourceSystem) && fits(secondSystem, *targetSystem);
        const bool backward = fits(firstSystem, *targetSystem) && fits(secondSystem, *sourceSystem);
        if (forward || backward) {
            found.datumShift = shift;
            found.direction = forward ? norvTransformForward : norvTransformReverse;
        }
    } else if (transformation && !shift) {
        return E_INVALIDARG;
    }
    const bool sameSystem = sourceSystem->sameAs(*targetSystem) && sameHeights && !found.datumShift;
    if (sameSystem && (sourceSystem->projected || found.sourceLeft == found.targetLeft)) return S_OK;
    if (!found.datumShift && !Pipeline::between(*sourceSystem, found.fromVertical, *targetSystem, found.toVertical)) return E_FAIL;
    found.from = sourceSystem;
    found.to = targetSystem;
    projection = found;
    return S_OK;
}

bool Projection::hasGeographicTarget() const { return to && !to->projected; }

double Projection::sourceTurn() const { return from ? fullTurnOf(*from) : 0; }

double Projection::oppositeMeridian() const {
    const double turn = sourceTurn();
    if (!turn || !to || !to->projected) return NAN;
    return (to->centralMeridian - from->meridianLongitude - 180) / 360 * turn;
}

bool Projection::areApart(WKSPoint first, WKSPoint second) const {
    WKSPoint sides[]{first, second};
    const WKSEnvelope horizon = targetHorizon();
    return projectRaw(2, sides, nullptr) != 2 || !(sides[0].Distance(sides[1]) < (horizon.xmax - horizon.xmin) * 1e-5);
}

double Projection::seam(double latitude) const {
    const double opposite = oppositeMeridian(), beside = sourceTurn() * 1e-9;
    return !std::isnan(opposite) && areApart({opposite + beside, latitude}, {opposite - beside, latitude}) ? opposite : NAN;
}

bool Projection::isCutAlongEquator(const WKSEnvelope& box) const {
    const double opposite = oppositeMeridian(), turn = sourceTurn(), beside = turn * 1e-9;
    if (!(box.ymin < 0 && box.ymax > 0)) return false;
    // The outline of a box with both poles would only describe the area outside it.
    if (std::isnan(opposite)) return (hasOwnPole(*from) || hasOwnPole(*to)) && box.xmax - box.xmin > turn / 2;
    const double middle = std::midpoint(box.xmin, box.xmax), reach = (box.xmax - box.xmin) / 2 + turn / 4;
    return std::abs(std::remainder(middle - opposite, turn)) < reach && areApart({opposite, beside}, {opposite, -beside});
}

WKSEnvelope Projection::nearSide() const {
    const double degree = sourceTurn() / 360, centre = oppositeMeridian() + 180 * degree;
    constexpr double reach = 86;  // the poles of such maps lie on the equator, 90 degrees from the centre
    if (!isCutAlongEquator({centre - 180 * degree, -90 * degree, centre + 180 * degree, 90 * degree})) return {};
    return {centre - reach * degree, -90 * degree, centre + reach * degree, 90 * degree};
}

bool Projection::splitAtGeographic(Projection& there, Projection& onwards) const {
    if (!from || !(to->projected || hasOwnPole(*to))) return false;
    const SystemDefinition* const between = (to->projected ? to : from)->geographic;
    if (from->sameAs(*between)) return false;
    there = *this;
    there.to = between;
    onwards = Projection();
    onwards.from = between;
    onwards.to = to;
    onwards.sourceLeft = onwards.targetLeft = targetLeft;
    return true;
}

WKSEnvelope Projection::targetHorizon() const {
    if (!to) return {};
    if (to->projected) return to->horizon();
    const double degree = to->fullTurn() / 360;
    return {targetLeft * degree, -90 * degree, (targetLeft + 360) * degree, 90 * degree};
}

bool Projection::mayLieBeyond(const WKSEnvelope& box) const {
    const WKSEnvelope horizon = targetHorizon();
    const double width = horizon.xmax - horizon.xmin, height = horizon.ymax - horizon.ymin;
    return box.xmax - box.xmin < width / 2 && box.ymax - box.ymin < height / 2 && !isWebMap(*to);
}

Projection Projection::reversed() const {
    Projection back = *this;
    std::swap(back.from, back.to);
    std::swap(back.fromVertical, back.toVertical);
    std::swap(back.sourceLeft, back.targetLeft);
    back.direction = direction == norvTransformForward ? norvTransformReverse : norvTransformForward;
    return back;
}

int32_t Projection::projectRaw(int32_t count, WKSPoint* points, double* heights) const {
    const auto along = [&](const SystemDefinition& a, const VerticalDefinition* va, const SystemDefinition& b, const VerticalDefinition* vb,
                           double* z) {
        if (a.known == b.known && !va) return;
        if (const Pipeline* route = Pipeline::between(a, va, b, vb)) route->transform(count, points, z);
        else std::fill_n(points, count, WKSPoint{NAN, NAN});
    };
    if (datumShift) {
        along(*from, nullptr, *from->inDegrees, nullptr, nullptr);
        const auto both = heights ? query<IHVCompositeDatumTransformation>(datumShift) : nullptr;
        if (both) {
            const double unitBefore = fromVertical ? fromVertical->unit.factor : 1, unitAfter = toVertical ? toVertical->unit.factor : 1;
            std::vector<WKSPointZ> solid(size_t(count), WKSPointZ{});
            for (int32_t i = 0; i < count; ++i) solid[i] = {points[i].x, points[i].y, heights[i] * unitBefore};
            if (both->TransformPointsZ(direction, count, solid.data()) < 0) std::fill(solid.begin(), solid.end(), WKSPointZ{NAN, NAN, NAN});
            for (int32_t i = 0; i < count; ++i) {
                points[i] = {solid[i].x, solid[i].y};
                heights[i] = solid[i].z / unitAfter;
            }
        } else if (datumShift->TransformPointsFF(direction, count, &points->x, &points->x) < 0) {
            std::fill_n(points, count, WKSPoint{NAN, NAN});
        }
        along(*to->inDegrees, nullptr, *to, nullptr, nullptr);
    } else {
        along(*from, fromVertical, *to, toVertical, heights);
    }
    int32_t arrived = 0;
    for (int32_t i = 0; i < count; ++i) arrived += !std::isnan(points[i].x);
    return arrived;
}

int32_t Projection::project(int32_t count, WKSPoint* points, double* heights) const {
    if (isIdentity() || count <= 0) return count;
    const int32_t arrived = projectRaw(count, points, heights);
    if (const double turn = fullTurnOf(*to)) {
        const double left = targetLeft / 360 * turn;
        for (int32_t i = 0; i < count; ++i) points[i].x = intoTurn(points[i].x, left, turn);
    }
    return arrived;
}

namespace {

// Makes the longitudes of an outline continue across the antimeridian instead of jumping. quarter: a quarter of the Earth's circumference,
// in source units.
void joinLongitudes(const Projection& projection, const std::vector<WKSPoint>& sources, WKSPoint* points, double turn, double quarter) {
    const auto step = [turn](double from, double to) { return std::remainder(to - from, turn); };
    size_t before = sources.size();
    double offset = 0;
    for (size_t i = 0; i < sources.size(); ++i) {
        if (std::isnan(points[i].x)) continue;
        if (before < i) {
            const double x = points[i].x + offset, previous = points[before].x;
            // Points between the ends of a long edge show in which direction it runs around the Earth.
            if (std::abs(x - previous) > turn / 4 || std::abs(sources[i].x - sources[before].x) > quarter) {
                constexpr int parts = 16;
                double reached = previous;
                for (int part = 1; part <= parts; ++part) {
                    WKSPoint between{std::lerp(sources[before].x, sources[i].x, double(part) / parts),
                                     std::lerp(sources[before].y, sources[i].y, double(part) / parts)};
                    projection.project(1, &between);
                    if (!std::isnan(between.x)) reached += step(reached, between.x);
                }
                offset += std::round((reached - x) / turn) * turn;
            }
            points[i].x += offset;
        }
        before = i;
    }
}

}

int32_t Projection::projectContinuously(int32_t count, WKSPoint* points, double* heights) const {
    if (isIdentity() || count <= 0) return count;
    const double turn = fullTurnOf(*to), sourceTurn = fullTurnOf(*from);
    if (!turn) return project(count, points, heights);

    const std::vector<WKSPoint> sources(points, points + count);
    const int32_t arrived = project(count, points, heights);
    if (arrived == 0) return 0;
    const bool keepsLongitudes = sourceTurn && !hasOwnPole(*from) && !hasOwnPole(*to);
    if (!keepsLongitudes) joinLongitudes(*this, sources, points, turn, sourceTurn ? sourceTurn / 4 : 1e7 / from->unit.factor);
    for (int32_t i = 0; keepsLongitudes && i < count; ++i) {
        // Another datum hardly changes positions. But its poles are some hundred metres away, and the corners of the world would coincide
        // there.
        constexpr double nearPole = 89.99;
        const double scale = turn / sourceTurn, latitude = sources[i].y * scale;
        const double longitude = sources[i].x * scale + (from->meridianLongitude - to->meridianLongitude) / 360 * turn;
        if (std::abs(latitude) > nearPole / 360 * turn) points[i] = {longitude, latitude};
        else points[i].x = longitude + std::remainder(points[i].x - longitude, turn);
    }
    double leftmost = INFINITY;
    for (int32_t i = 0; i < count; ++i) leftmost = std::min(leftmost, points[i].x);
    // a datum shift must not move the western edge of the world to the eastern one
    const double left = targetLeft / 360 * turn, tolerance = turn / 36000;
    const double home = intoTurn(leftmost + tolerance, left, turn) - tolerance;
    const double shift = std::round((home - leftmost) / turn) * turn;
    if (shift)
        for (int32_t i = 0; i < count; ++i) points[i].x += shift;
    return arrived;
}

bool Projection::projectBox(WKSEnvelope& box) const {
    if (isIdentity() || box.IsEmpty()) return !box.IsEmpty();
    const WKSEnvelope source = box;
    std::vector<WKSPoint> outline = ringOf(source, outlineSteps).points;
    const int32_t count = int32_t(outline.size());
    const int32_t arrived = projectContinuously(count, outline.data());
    const WKSEnvelope horizon = targetHorizon();
    const double sourceTurn = fullTurnOf(*from);
    box = WKSEnvelope{};

    if (const double turn = fullTurnOf(*to)) {
        bool isOverAntimeridian = false;
        if (arrived == count) {
            for (const WKSPoint& point : outline) include(box, point);
        } else {  // part of it is outside the usable area of the source system
            WKSEnvelope usable = reversed().targetHorizon();
            if (sourceTurn) usable.xmin = source.xmin, usable.xmax = source.xmax;  // longitudes may exceed one turn
            usable.Intersect(source);
            if (usable.xmax - usable.xmin < source.xmax - source.xmin || usable.ymax - usable.ymin < source.ymax - source.ymin) {
                box = usable;
                return projectBox(box);
            }
            std::vector<WKSPoint> inside = gridOf(source, 3 * outlineSteps);
            project(int32_t(inside.size()), inside.data());
            std::erase_if(inside, [](const WKSPoint& point) { return std::isnan(point.y); });
            for (const WKSPoint& point : inside) include(box, point);
            const auto isLeap = [turn](const WKSPoint& one, const WKSPoint& next) { return std::abs(next.x - one.x) > turn / 2; };
            isOverAntimeridian = std::adjacent_find(inside.begin(), inside.end(), isLeap) != inside.end();
        }
        bool roundThePole = arrived == count && std::abs(outline.back().x - outline.front().x) > turn / 2;
        if (roundThePole || hasOwnPole(*from) || hasOwnPole(*to))
            for (const double latitude : {horizon.ymin, horizon.ymax}) {
                WKSPoint pole{horizon.xmin, latitude};
                if (!reversed().project(1, &pole) || !contains(source, pole, sourceTurn)) continue;
                include(box, {box.xmin, latitude});
                roundThePole = true;
            }
        if (roundThePole || isOverAntimeridian || box.xmax - box.xmin >= turn) {
            box.xmin = horizon.xmin;
            box.xmax = horizon.xmax;
        }
        return !box.IsEmpty();
    }

    bool whole = arrived == count;
    for (const WKSPoint& point : outline) {
        if (contains(horizon, point)) include(box, point);
        else whole = false;
    }
    const Pipeline* const route = Pipeline::between(*from, nullptr, *to, nullptr);
    if (whole && route && route->isSafe(source) && isInOnePiece(outline, box)) return true;
    // Part of it is outside the horizon, where the rest ends.
    const Part edge = ringOf(horizon, 3 * outlineSteps);
    for (const WKSPoint& point : edge.points) {
        WKSPoint home = point;
        if (reversed().project(1, &home) && contains(source, home, sourceTurn)) include(box, point);
    }
    WKSEnvelope shown = source;
    if (arrived == 0 && !sourceTurn) shown.Intersect(reversed().targetHorizon());  // the corners of a full-disk image show no Earth
    std::vector<WKSPoint> inside = gridOf(shown, 3 * outlineSteps);
    const double cut = intoTurn(oppositeMeridian(), source.xmin, sourceTurn), beside = sourceTurn * 1e-9;
    if (cut - beside > source.xmin && cut + beside < source.xmax) {  // its two sides lie at opposite edges of the map
        const std::vector<WKSPoint> sides = gridOf({cut - beside, source.ymin, cut + beside, source.ymax}, outlineSteps);
        inside.insert(inside.end(), sides.begin(), sides.end());
    }
    whole = project(int32_t(inside.size()), inside.data()) == int32_t(inside.size());
    WKSEnvelope all = box;
    for (const WKSPoint& point : inside) {
        include(all, point);
        if (contains(horizon, point)) include(box, point);
    }
    if (whole && mayLieBeyond(all)) box = all;
    return !box.IsEmpty();
}

// Starts from the area of use and extends each side in turn, as long as projection and inverse agree.
const WKSEnvelope& SystemDefinition::horizon() const {
    std::call_once(horizonFound, [this] {
        if (isWebMap(*this) && datum.spheroid.semiMajorAxis > 0) {
            const double half = M_PI * datum.spheroid.semiMajorAxis / unit.factor;  // square by convention
            usable = {-half, -half, half, half};
            return;
        }
        const double farthest = 3e7 / unit.factor;
        // Eastings may be prefixed with the zone number, up to 64 million metres.
        const bool isZone = falseEasting > farthest || text.find("Transverse Mercator") != std::string::npos;
        const auto isNear = [&, origin = isZone ? falseEasting : 0](const WKSPoint& point) {
            return std::abs(point.x - origin) < farthest && std::abs(point.y) < farthest;
        };
        const auto add = [&](const std::vector<WKSPoint>& points) {
            for (const WKSPoint& point : points)
                if (isNear(point)) include(usable, point);
        };
        // Up to just before the edge of a map, where both ends are the same meridian. A geostationary satellite sees up to 81 degrees from
        // the point below it.
        const double centre = std::isnan(centralMeridian) ? 0 : centralMeridian - meridianLongitude;
        const bool isFromSpace = text.find("Geostationary Satellite") != std::string::npos;
        const double across = isFromSpace ? 81 : 180 - 5e-8, along = isFromSpace ? 81 : 90;
        const WKSEnvelope world{centre - across, -along, centre + across, along};
        const bool isOfTheWorld = areaOfUse.IsEmpty() || areaOfUse.ymax - areaOfUse.ymin >= 180;
        std::vector<WKSPoint> area = gridOf(areaOfUse.IsEmpty() ? world : areaOfUse, outlineSteps),
                              all = isOfTheWorld ? gridOf(world, 3 * outlineSteps) : std::vector<WKSPoint>(),
                              equator{{world.xmin, 0}, {world.xmax, 0}};
        const Pipeline* route = Pipeline::between(*inDegrees, nullptr, *this, nullptr);
        if (!route) return;
        for (std::vector<WKSPoint>* points : {&area, &all, &equator}) route->transform(int32_t(points->size()), points->data(), nullptr);
        add(area);
        if (usable.IsEmpty()) return;

        const Pipeline* back = Pipeline::between(*this, nullptr, *inDegrees, nullptr);
        if (!back) return;
        // An oblique cylindrical projection always has an inverse, even after a full turn around the Earth.
        const bool isOblique = text.find("Oblique Mercator") != std::string::npos;
        const double reach = isOblique ? 6e6 / unit.factor : INFINITY;
        const WKSPoint middle{std::midpoint(usable.xmin, usable.xmax), std::midpoint(usable.ymin, usable.ymax)};
        const auto works = [&](const WKSEnvelope& edge) {
            for (const WKSPoint& point : gridOf(edge, 8)) {
                WKSPoint moved = point;
                back->transform(1, &moved, nullptr);
                if (std::isnan(moved.x) || !isNear(point)
                    || std::max(std::abs(point.x - middle.x), std::abs(point.y - middle.y)) > reach)
                    return false;
            }
            return true;
        };
        struct Side { double WKSEnvelope::*edge; bool upwards, across; double step, smallest; };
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
                if (works(strip)) usable.*side.edge = to, side.step *= 2;
                else side.step /= 4;
            }
        }
        add(all);
        const WKSEnvelope round{equator[0].x, usable.ymin, equator[1].x, usable.ymax};  // cylindrical projections
        if (round.xmin < usable.xmin && round.xmax > usable.xmax && works(round)) usable = round;
    });
    return usable;
}

bool equalReferences(ISpatialReference* a, ISpatialReference* b) {
    if (a == b) return true;
    if (!a || !b) return false;
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto first = query<IClone>(a);
    return first && first->IsEqual(query<IClone>(b).get(), &equal) >= 0 && equal;
}

}
