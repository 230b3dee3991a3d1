#include <cmath>
#include <numeric>
#include "objects/geometry/Paths.h"
#include "objects/geometry/Topology.h"

inline namespace tessarin {

namespace {

double* heightsOf(Part& part) { return part.heights.empty() ? nullptr : part.heights.data(); }

// Splits edges so that they follow their projected curve: the midpoint of an edge gives its deviation, which falls with the square of the
// length of the pieces.
void densifyAlong(Part& part, bool isRing, const Projection& projection, double deviation) {
    constexpr double maxPieces = 1000;
    if (part.size() < 2) return;
    if (isRing) part.close();
    std::vector<WKSPoint> halves;
    for (size_t i = 0; i + 1 < part.size(); ++i) {
        const WKSPoint &from = part.points[i], &to = part.points[i + 1];
        halves.push_back(from);
        halves.push_back({std::midpoint(from.x, to.x), std::midpoint(from.y, to.y)});
    }
    halves.push_back(part.points.back());
    projection.projectContinuously(int32_t(halves.size()), halves.data());
    if (!(deviation > 0)) {
        WKSEnvelope box;
        for (const WKSPoint& point : halves) include(box, point);
        deviation = std::hypot(box.xmax - box.xmin, box.ymax - box.ymin) / 10000;
        if (!(deviation > 0)) return;
    }
    const WKSEnvelope source = boxOf(part);
    const double extent = std::hypot(source.xmax - source.xmin, source.ymax - source.ymin);
    Part result;
    result.isHole = part.isHole;
    result.isPlaced = part.isPlaced;
    result.append(part.points[0], part.height(0));
    for (size_t i = 0; i + 1 < part.size(); ++i) {
        const WKSPoint &start = halves[2 * i], &middle = halves[2 * i + 1], &end = halves[2 * i + 2];
        const double distance = std::hypot(middle.x - std::midpoint(start.x, end.x), middle.y - std::midpoint(start.y, end.y));
        const WKSPoint &from = part.points[i], &to = part.points[i + 1];
        // Many maps show some places at infinity: near there, even the short edges of a coast seem to need hundreds of pieces.
        const double shortest = extent / (std::isnan(start.x) && std::isnan(end.x) ? 100 : 10000);
        const double pieces = std::min({std::isnan(distance) ? 64 : std::ceil(std::sqrt(distance / deviation)), maxPieces,
                                        std::ceil(from.Distance(to) / shortest)});
        for (double piece = 1; piece < pieces && from.Distance(to) > 0; ++piece) {  // not next to missing points
            const double share = piece / pieces;
            result.append({std::lerp(from.x, to.x, share), std::lerp(from.y, to.y, share)},
                          std::lerp(part.height(i), part.height(i + 1), share));
        }
        result.append(to, part.height(i + 1));
    }
    part = std::move(result);
}

// The latitude of the pole that a ring encloses. source, box: extents of the ring before and after projecting it to longitudes.
double poleWithin(const Projection& projection, const WKSEnvelope& source, const WKSEnvelope& box) {
    const WKSEnvelope horizon = projection.targetHorizon();
    const auto isInside = [&](double latitude) {
        WKSPoint pole{box.xmin, latitude};
        return projection.reversed().project(1, &pole) == 1 && pole.x >= source.xmin && pole.x <= source.xmax && pole.y >= source.ymin
               && pole.y <= source.ymax;
    };
    const bool isNorth = isInside(horizon.ymax), isSouth = isInside(horizon.ymin);
    return (isNorth == isSouth ? box.ymin + box.ymax > 0 : isNorth) ? horizon.ymax : horizon.ymin;
}

// Cuts a ring around a pole open along the edge of the world, so that its longitudes are those of other shapes. Where the ring crosses this
// meridian nearest to the pole, the cut meets no other edge.
void openAtEdge(Part& ring, double pole, const WKSEnvelope& world) {
    const double fullTurn = world.xmax - world.xmin;
    const double turn = std::round((ring.points.back().x - ring.points.front().x) / fullTurn) * fullTurn;
    ring.points.back().x = ring.points.front().x + turn;  // exactly, so that it crosses the edge
    const auto turnOf = [&](const WKSPoint& point) { return std::floor((point.x - world.xmin) / fullTurn); };
    size_t previous = 0, cut = 0;
    WKSPoint end{0, INFINITY};
    double height = NAN;
    for (size_t i = 1; i < ring.size(); ++i) {
        if (std::isnan(ring.points[i].x)) continue;
        const WKSPoint &a = ring.points[previous], &b = ring.points[i];
        const double x = world.xmin + std::max(turnOf(a), turnOf(b)) * fullTurn, share = (x - a.x) / (b.x - a.x);
        const double y = std::lerp(a.y, b.y, share);
        if (turnOf(a) != turnOf(b) && std::abs(y - pole) < std::abs(end.y - pole))
            cut = i, end = {x, y}, height = std::lerp(ring.height(previous), ring.height(i), share);
        previous = i;
    }
    const double start = end.x - turn, shift = world.xmin - std::min(start, end.x);
    for (size_t i = cut; i < ring.size(); ++i) ring.points[i].x -= turn;
    ring.points.insert(ring.points.begin() + ptrdiff_t(cut), {end, {end.x, pole}, {start, pole}, {start, end.y}});
    if (!ring.heights.empty()) ring.heights.insert(ring.heights.begin() + ptrdiff_t(cut), 4, height);
    for (WKSPoint& point : ring.points) point.x += shift;
}

// False if points were lost, or if parts must be clipped to the horizon.
bool projectPoints(Parts& parts, bool areRings, const Projection& projection) {
    const WKSEnvelope horizon = projection.targetHorizon();
    const double fullTurn = projection.hasGeographicTarget() ? horizon.xmax - horizon.xmin : 0;
    WKSEnvelope first, outer;
    bool isComplete = true;
    for (Part& part : parts) {
        if (part.size() == 0) continue;
        const bool wasClosed = part.isClosed();
        const WKSEnvelope source = boxOf(part);
        isComplete &= projection.projectContinuously(int32_t(part.size()), part.points.data(), heightsOf(part)) == int32_t(part.size());
        part.isSimple = false;
        WKSEnvelope box = boxOf(part);
        if (!fullTurn) {
            // Beyond the horizon, long straight edges deviate too much. So wide shapes are clipped, and those from a projected system are
            // first converted to longitudes and latitudes.
            isComplete &= (box.xmin >= horizon.xmin && box.ymin >= horizon.ymin && box.xmax <= horizon.xmax && box.ymax <= horizon.ymax)
                          || (source.xmax - source.xmin < projection.sourceTurn() / 2 && projection.mayLieBeyond(box));
            continue;
        }
        // the ring encloses a pole
        if (areRings && wasClosed && std::abs(part.points.back().x - part.points.front().x) > fullTurn / 2) {
            openAtEdge(part, poleWithin(projection, source, box), horizon);
            box = boxOf(part);
        }
        if (first.IsEmpty()) first = outer = box;
        const WKSEnvelope& near = part.isHole ? outer : first;  // holes stay in their ring
        const double shift = std::round((std::midpoint(near.xmin, near.xmax) - std::midpoint(box.xmin, box.xmax)) / fullTurn) * fullTurn;
        if (shift)
            for (WKSPoint& point : part.points) point.x += shift;
        if (!part.isHole) outer = boxOf(part);
    }
    return isComplete;
}

void dropLost(Parts& parts, size_t minPoints) {
    for (Part& part : parts) {
        size_t keptCount = 0;
        for (size_t i = 0; i < part.size(); ++i) {
            if (std::isnan(part.points[i].x)) continue;
            part.points[keptCount] = part.points[i];
            if (!part.heights.empty()) part.heights[keptCount] = part.heights[i];
            ++keptCount;
        }
        part.points.resize(keptCount);
        if (!part.heights.empty()) part.heights.resize(keptCount);
    }
    std::erase_if(parts, [minPoints](const Part& part) { return part.size() < minPoints; });
}

// The area of the source that can be projected to the target, in source units.
Parts projectableArea(const Projection& projection) {
    const Parts rectangle{ringOf(projection.reversed().targetHorizon())};
    if (projection.hasGeographicTarget() && projection.sourceTurn()) return rectangle;
    if (const WKSEnvelope side = projection.nearSide(); !side.IsEmpty()) return {ringOf(side)};
    const Projection inverse = projection.reversed();
    WKSEnvelope horizon = projection.targetHorizon();
    if (const double seam = inverse.seam(0); !std::isnan(seam)) horizon.xmin = seam, horizon.xmax = seam + inverse.sourceTurn();
    const double dx = (horizon.xmax - horizon.xmin) * 1e-9, dy = (horizon.ymax - horizon.ymin) * 1e-9;
    horizon = {horizon.xmin + dx, horizon.ymin + dy, horizon.xmax - dx, horizon.ymax - dy};
    // The middle of a side may be the only point on the Earth. At exactly 45 degrees, PROJ fails on the edge of Robinson's map.
    Parts area{ringOf(horizon, 62)};
    densifyAlong(area[0], true, inverse, 0);
    projectPoints(area, true, inverse);
    dropLost(area, 3);
    if (!projection.hasGeographicTarget()) return area;
    return !area.empty() && areaWithin(area[0]) > areaWithin(rectangle[0]) / 2 ? area : rectangle;
}

WKSEnvelope boxOf(const Parts& parts) {
    WKSEnvelope box;
    for (const Part& part : parts)
        for (const WKSPoint& point : part.points) include(box, point);
    return box;
}

void shiftBy(Parts& parts, double distance) {
    for (Part& part : parts)
        for (WKSPoint& point : part.points) point.x += distance;
}

// Longitudes in `rings` may differ from those of a shape by a full turn: adds copies on both sides. Adjacent ones are merged, so that no
// edge is left between them.
OgrShape inAllTurns(Parts rings, double fullTurn) {
    const Parts original = rings;
    for (const double shift : {-fullTurn, fullTurn}) {
        Parts copy = original;
        shiftBy(copy, shift);
        if (fullTurn) rings.insert(rings.end(), copy.begin(), copy.end());
    }
    OgrShape result = ogrPolygon(rings);
    makeValid(result);
    return result;
}

// In longitudes, a ring around a pole ends a full turn from its start. Its holes may lie across these ends or have ends of their own, so
// they are subtracted in all turns.
Parts cutHoles(const Parts& rings, double fullTurn) {
    Parts pieces;
    for (auto ring = rings.begin(); ring != rings.end();) {
        OgrShape shape = ogrPolygon({*ring});
        makeValid(shape);
        Parts holes;
        for (++ring; ring != rings.end() && ring->isHole; ++ring) holes.push_back(*ring);
        for (Part& hole : holes) hole.isHole = false;
        const OgrShape allHoles = inAllTurns(std::move(holes), fullTurn);
        shape.reset(shape && allHoles ? shape->Difference(allHoles.get()) : nullptr);
        if (!shape) throw ComError(E_FAIL);
        const Parts found = ringsOf(*shape);
        pieces.insert(pieces.end(), found.begin(), found.end());
    }
    return pieces;
}

// GEOS fails on some shapes. That is not the same as an empty intersection.
Parts commonRings(const OGRGeometry* shape, const OGRGeometry* other) {
    const OgrShape intersection(shape && other ? shape->Intersection(other) : nullptr);
    if (!intersection) throw ComError(E_FAIL);
    return ringsOf(*intersection);
}

// Adds the part of the shape that is in the frame, moved by the shift.
void cutOut(const OGRGeometry& shape, const WKSEnvelope& frame, double shift, Parts& pieces) {
    Parts found = commonRings(&shape, ogrPolygon({ringOf(frame)}).get());
    shiftBy(found, shift);
    pieces.insert(pieces.end(), found.begin(), found.end());
}

// Piece by piece: GEOS fails on neighbours whose common edge is rounded on each side.
Parts cutEach(const Parts& rings, const WKSEnvelope& frame) {
    Parts pieces;
    const OgrShape shape = ogrPolygon(rings);
    const auto cut = [&](const OGRGeometry& piece) {
        const char* const byRings[] = {"METHOD=STRUCTURE", nullptr};  // removes a slit from the outline to a pole
        const OgrShape valid(piece.IsValid() ? piece.clone() : piece.MakeValid(byRings));
        if (valid) cutOut(*valid, frame, 0, pieces);
    };
    if (wkbFlatten(shape->getGeometryType()) != wkbMultiPolygon) cut(*shape);
    else for (const OGRPolygon* piece : *shape->toMultiPolygon()) cut(*piece);
    return pieces;
}

// Cuts rings in longitudes at the seam of the target's map and shifts the pieces into the full turn east of it: otherwise they would be
// projected to the opposite edge.
Parts cutAtSeam(Parts rings, const Projection& projection) {
    const double fullTurn = projection.sourceTurn();
    const WKSEnvelope box = boxOf(rings);
    const double seam = fullTurn && !box.IsEmpty() ? projection.seam(std::midpoint(box.ymin, box.ymax)) : NAN;
    const bool inHalves = std::isnan(seam) && fullTurn && !box.IsEmpty() && projection.isCutAlongEquator(box);
    if (std::isnan(seam) && !inHalves) return rings;
    const double tolerance = fullTurn * 3e-10;  // the seam itself belongs to both edges
    const double from = std::floor((box.xmin - seam - tolerance) / fullTurn), to = std::ceil((box.xmax - seam + tolerance) / fullTurn) - 1;
    if (!inHalves && from >= to) {
        if (from != 0) shiftBy(rings, -from * fullTurn);
        return rings;
    }
    OgrShape source = ogrPolygon(rings);
    makeValid(source);
    Parts pieces;
    if (source && inHalves)
        for (const auto& [south, north] : {std::pair(box.ymin - fullTurn, -fullTurn * 1e-12), {fullTurn * 1e-12, box.ymax + fullTurn}})
            cutOut(*source, {box.xmin - fullTurn, south, box.xmax + fullTurn, north}, 0, pieces);
    for (double k = from; source && k <= to && k < from + 4; ++k) {
        const double left = seam + k * fullTurn;
        cutOut(*source, {left + tolerance, box.ymin - fullTurn, left + fullTurn - tolerance, box.ymax + fullTurn}, -k * fullTurn, pieces);
    }
    return pieces;
}

// Whether rings cross a map's seam, or enclose a pole that the map doesn't show as a point inside.
bool meetSeam(const Parts& rings, const Projection& firstStep, const Projection& secondStep) {
    const double fullTurn = secondStep.sourceTurn();
    for (const Part& ring : rings) {
        // Between geographic systems, positions hardly change.
        std::vector<WKSPoint> points = firstStep.sourceTurn() ? ringOf(boxOf(ring)).points : ring.points;
        if (points.empty()) continue;
        points.push_back(points.front());
        firstStep.projectContinuously(int32_t(points.size()), points.data());
        WKSEnvelope box;
        for (const WKSPoint& point : points) include(box, point);
        if (box.IsEmpty()) continue;
        if (secondStep.isCutAlongEquator(box)) return true;
        const double seam = secondStep.seam(std::midpoint(box.ymin, box.ymax));
        if (!(std::abs(points.back().x - points.front().x) < fullTurn / 2)) {
            WKSPoint pole{box.xmin, poleWithin(firstStep, boxOf(ring), box)};
            secondStep.project(1, &pole);
            WKSEnvelope poleBox{pole.x, pole.y, pole.x, pole.y};
            poleBox.Intersect(secondStep.targetHorizon());
            if (!std::isnan(seam) || poleBox.IsEmpty()) return true;
        }
        if (std::isnan(seam)) continue;
        const double tolerance = fullTurn * 1e-9;
        if (std::floor((box.xmin - seam + tolerance) / fullTurn) < std::ceil((box.xmax - seam - tolerance) / fullTurn) - 1) return true;
    }
    return false;
}

}

Parts projectParts(Parts parts, bool areRings, const Projection& projection, bool edges, double maximumSegment, double maximumDeviation) {
    const QuietShapes quiet;
    Projection firstStep, secondStep;
    const bool hasDetour = areRings && projection.splitAtGeographic(firstStep, secondStep);
    const auto throughLongitudes = [&] {
        const WKSEnvelope horizon = projection.targetHorizon();
        const double deviation = maximumDeviation * secondStep.sourceTurn() / (horizon.xmax - horizon.xmin);
        return projectParts(projectParts(std::move(parts), true, firstStep, true, maximumSegment, deviation), true, secondStep, edges,
                            edges ? 0 : maximumSegment, maximumDeviation);
    };
    if (hasDetour && meetSeam(parts, firstStep, secondStep)) return throughLongitudes();
    if (areRings) parts = cutAtSeam(std::move(parts), projection);
    if (maximumSegment > 0)
        for (Part& part : parts) densify(part, areRings, maximumSegment);
    if (edges)
        for (Part& part : parts) densifyAlong(part, areRings, projection, maximumDeviation);
    Parts result = parts;
    if (projectPoints(result, areRings, projection)) {
        const auto sameSize = [](const Part& a, const Part& b) { return a.size() == b.size(); };  // rings around a pole get more points
        if (parts.size() < 2 || std::equal(parts.begin(), parts.end(), result.begin(), sameSize)) return result;
        result = ringsOf(*ogrPolygon(parts));
        projectPoints(result, true, projection);
        return cutHoles(result, projection.reversed().sourceTurn());
    }
    if (!areRings) {
        dropLost(result, 2);
        return result;
    }
    if (hasDetour && !projection.hasGeographicTarget()) return throughLongitudes();
    // The poles of another datum are not on the edge of the map, so it is first converted to its own.
    if (projection.hasGeographicTarget() && projection.reversed().splitAtGeographic(secondStep, firstStep))
        return projectParts(projectParts(std::move(parts), true, firstStep.reversed(), edges, 0, maximumDeviation), true,
                            secondStep.reversed(), false, 0, 0);
    // Part of it is outside the horizon: only the rest is projected.
    OgrShape source = ogrPolygon(parts);
    makeValid(source);
    const OgrShape area = inAllTurns(simpleRings(projectableArea(projection)), projection.sourceTurn());
    result = commonRings(source.get(), area.get());
    if (edges)
        for (Part& part : result) densifyAlong(part, true, projection, maximumDeviation);
    projectPoints(result, true, projection);
    dropLost(result, 3);
    for (Part& ring : result) ring.close();
    if (projection.hasGeographicTarget()) return result;
    const WKSEnvelope horizon = projection.targetHorizon(), box = boxOf(result);
    if (box.IsEmpty() || (box.xmin >= horizon.xmin && box.ymin >= horizon.ymin && box.xmax <= horizon.xmax && box.ymax <= horizon.ymax))
        return result;
    return cutEach(result, horizon);
}

HRESULT projectOutline(const WKSEnvelope& box, ISpatialReference* reference, ISpatialReference* target, ITransformation* transformation,
                       int32_t segmentsPerSide, double maximumDeviation, IGeometryCollection** out) {
    Projection projection;
    RETURN_IF_FAILED(Projection::find(reference, target, transformation, false, projection));
    WKSEnvelope sourceBox = box;
    if (projection.sourceTurn()) {  // no latitudes beyond a pole
        const WKSEnvelope earth = projection.reversed().targetHorizon();
        sourceBox.Intersect({box.xmin, earth.ymin, box.xmax, earth.ymax});
    }
    Parts rings;
    if (!sourceBox.IsEmpty()) rings.push_back(ringOf(sourceBox, segmentsPerSide));
    const bool isKnown = target && !query<IUnknownSpatialReference>(target);
    // Cuts along the curved edge of a map are split like the sides: longer edges would cut across.
    const double side = projection.sourceTurn() ? std::max(sourceBox.xmax - sourceBox.xmin, sourceBox.ymax - sourceBox.ymin) : 0;
    if (!projection.isIdentity())
        rings = simpleRings(projectParts(std::move(rings), true, projection, maximumDeviation > 0, side / std::max(segmentsPerSide, 1),
                                         maximumDeviation));
    *out = makeObject<Polygon>(std::move(rings), isKnown ? target : reference).detach();
    return S_OK;
}
}
