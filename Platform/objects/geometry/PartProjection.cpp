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
    Part dense;
    dense.isHole = part.isHole;
    dense.append(part.points[0], part.height(0));
    for (size_t i = 0; i + 1 < part.size(); ++i) {
        const WKSPoint &start = halves[2 * i], &middle = halves[2 * i + 1], &end = halves[2 * i + 2];
        const double strayed = std::hypot(middle.x - std::midpoint(start.x, end.x), middle.y - std::midpoint(start.y, end.y));
        const WKSPoint &from = part.points[i], &to = part.points[i + 1];
        // Many maps show some places at infinity: near there, even the short edges of a coast seem to need hundreds of pieces.
        const double shortest = extent / (std::isnan(start.x) && std::isnan(end.x) ? 100 : 10000);
        const double pieces = std::min({std::isnan(strayed) ? 64 : std::ceil(std::sqrt(strayed / deviation)), maxPieces,
                                        std::ceil(from.Distance(to) / shortest)});
        for (double piece = 1; piece < pieces; ++piece) {
            const double share = piece / pieces;
            dense.append({std::lerp(from.x, to.x, share), std::lerp(from.y, to.y, share)},
                         std::lerp(part.height(i), part.height(i + 1), share));
        }
        dense.append(to, part.height(i + 1));
    }
    part = std::move(dense);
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

// False if points were lost, or if parts must be clipped to the horizon.
bool projectPoints(Parts& parts, bool areRings, const Projection& projection) {
    const WKSEnvelope horizon = projection.targetHorizon();
    const double turn = projection.hasGeographicTarget() ? horizon.xmax - horizon.xmin : 0;
    WKSEnvelope first;
    bool whole = true;
    for (Part& part : parts) {
        if (part.size() == 0) continue;
        const bool wasClosed = part.isClosed();
        const WKSEnvelope source = boxOf(part);
        whole &= projection.projectContinuously(int32_t(part.size()), part.points.data(), heightsOf(part)) == int32_t(part.size());
        part.isSimple = false;
        WKSEnvelope box = boxOf(part);
        if (!turn) {
            // Beyond the horizon, long straight edges deviate too much. So wide shapes are clipped, and those from a projected system are
            // first converted to longitudes and latitudes.
            whole &= (box.xmin >= horizon.xmin && box.ymin >= horizon.ymin && box.xmax <= horizon.xmax && box.ymax <= horizon.ymax)
                     || (source.xmax - source.xmin < projection.sourceTurn() / 2 && projection.mayLieBeyond(box));
            continue;
        }
        // the ring encloses a pole
        if (areRings && wasClosed && std::abs(part.points.back().x - part.points.front().x) > turn / 2) {
            const double pole = poleWithin(projection, source, box);
            const WKSPoint start = part.points.front(), end = part.points.back();
            part.append({end.x, pole}, part.height(part.size() - 1));
            part.append({start.x, pole}, part.height(0));
            part.append(start, part.height(0));
        }
        if (first.IsEmpty()) first = box;
        // holes stay in their ring
        const double shift = std::round((std::midpoint(first.xmin, first.xmax) - std::midpoint(box.xmin, box.xmax)) / turn) * turn;
        if (shift)
            for (WKSPoint& point : part.points) point.x += shift;
    }
    return whole;
}

void dropLost(Parts& parts, size_t fewest) {
    for (Part& part : parts) {
        size_t kept = 0;
        for (size_t i = 0; i < part.size(); ++i) {
            if (std::isnan(part.points[i].x)) continue;
            part.points[kept] = part.points[i];
            if (!part.heights.empty()) part.heights[kept] = part.heights[i];
            ++kept;
        }
        part.points.resize(kept);
        if (!part.heights.empty()) part.heights.resize(kept);
    }
    std::erase_if(parts, [fewest](const Part& part) { return part.size() < fewest; });
}

// The area of the source that can be projected to the target, in source units.
Parts projectableArea(const Projection& projection) {
    if (projection.hasGeographicTarget()) return {ringOf(projection.reversed().targetHorizon())};
    if (const WKSEnvelope side = projection.nearSide(); !side.IsEmpty()) return {ringOf(side)};
    WKSEnvelope horizon = projection.targetHorizon();
    const double dx = (horizon.xmax - horizon.xmin) * 1e-9, dy = (horizon.ymax - horizon.ymin) * 1e-9;
    horizon = {horizon.xmin + dx, horizon.ymin + dy, horizon.xmax - dx, horizon.ymax - dy};
    Parts reach{ringOf(horizon, 60)};
    projectPoints(reach, true, projection.reversed());
    dropLost(reach, 3);
    return reach;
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

// Longitudes in `reach` may differ from those of a shape by a full turn: adds copies on both sides. Adjacent ones are merged, so that no
// edge is left between them.
OgrShape inAllTurns(Parts reach, double turn) {
    const Parts once = reach;
    for (const double shift : {-turn, turn}) {
        Parts other = once;
        shiftBy(other, shift);
        if (turn) reach.insert(reach.end(), other.begin(), other.end());
    }
    OgrShape all = ogrPolygon(reach);
    if (!all->IsValid()) all.reset(all->MakeValid());
    return all;
}

// GEOS fails on some shapes. That is not the same as an empty intersection.
Parts commonRings(const OGRGeometry* shape, const OGRGeometry* other) {
    const OgrShape common(shape && other ? shape->Intersection(other) : nullptr);
    if (!common) throw ComError(E_FAIL);
    return ringsOf(*common);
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
    const OgrShape all = ogrPolygon(rings);
    const auto cut = [&](const OGRGeometry& piece) {
        const char* const byRings[] = {"METHOD=STRUCTURE", nullptr};  // removes a slit from the outline to a pole
        const OgrShape valid(piece.IsValid() ? piece.clone() : piece.MakeValid(byRings));
        if (valid) cutOut(*valid, frame, 0, pieces);
    };
    if (wkbFlatten(all->getGeometryType()) != wkbMultiPolygon) cut(*all);
    else for (const OGRPolygon* piece : *all->toMultiPolygon()) cut(*piece);
    return pieces;
}

// Cuts rings in longitudes at the seam of the target's map and shifts the pieces into the full turn east of it: otherwise they would be
// projected to the opposite edge.
Parts cutAtSeam(Parts rings, const Projection& projection) {
    const double turn = projection.sourceTurn();
    const WKSEnvelope box = boxOf(rings);
    const double seam = turn && !box.IsEmpty() ? projection.seam(std::midpoint(box.ymin, box.ymax)) : NAN;
    const bool inHalves = std::isnan(seam) && turn && !box.IsEmpty() && projection.isCutAlongEquator(box);
    if (std::isnan(seam) && !inHalves) return rings;
    const double tolerance = turn * 3e-10;  // the seam itself belongs to both edges
    const double first = std::floor((box.xmin - seam - tolerance) / turn), last = std::ceil((box.xmax - seam + tolerance) / turn) - 1;
    if (!inHalves && first >= last) {
        if (first != 0) shiftBy(rings, -first * turn);
        return rings;
    }
    OgrShape source = ogrPolygon(rings);
    if (!source->IsValid()) source.reset(source->MakeValid());
    Parts pieces;
    if (source && inHalves)
        for (const auto& [south, north] : {std::pair(box.ymin - turn, -turn * 1e-12), {turn * 1e-12, box.ymax + turn}})
            cutOut(*source, {box.xmin - turn, south, box.xmax + turn, north}, 0, pieces);
    for (double k = first; source && k <= last && k < first + 4; ++k) {
        const double left = seam + k * turn;
        cutOut(*source, {left + tolerance, box.ymin - turn, left + turn - tolerance, box.ymax + turn}, -k * turn, pieces);
    }
    return pieces;
}

// Whether rings cross a map's seam, or enclose a pole that the map doesn't show as a point inside.
bool meetSeam(const Parts& rings, const Projection& there, const Projection& onwards) {
    const double turn = onwards.sourceTurn();
    for (const Part& ring : rings) {
        // Between geographic systems, positions hardly change.
        std::vector<WKSPoint> points = there.sourceTurn() ? ringOf(boxOf(ring)).points : ring.points;
        if (points.empty()) continue;
        points.push_back(points.front());
        there.projectContinuously(int32_t(points.size()), points.data());
        WKSEnvelope box;
        for (const WKSPoint& point : points) include(box, point);
        if (box.IsEmpty()) continue;
        if (onwards.isCutAlongEquator(box)) return true;
        const double seam = onwards.seam(std::midpoint(box.ymin, box.ymax));
        if (!(std::abs(points.back().x - points.front().x) < turn / 2)) {
            WKSPoint pole{box.xmin, poleWithin(there, boxOf(ring), box)};
            onwards.project(1, &pole);
            WKSEnvelope shown{pole.x, pole.y, pole.x, pole.y};
            shown.Intersect(onwards.targetHorizon());
            if (!std::isnan(seam) || shown.IsEmpty()) return true;
        }
        if (std::isnan(seam)) continue;
        const double tolerance = turn * 1e-9;
        if (std::floor((box.xmin - seam + tolerance) / turn) < std::ceil((box.xmax - seam - tolerance) / turn) - 1) return true;
    }
    return false;
}

}

Parts projectParts(Parts parts, bool areRings, const Projection& projection, bool edges, double maximumSegment, double maximumDeviation) {
    const QuietShapes quiet;
    Projection there, onwards;
    const bool hasDetour = areRings && projection.splitAtGeographic(there, onwards);
    const auto throughLongitudes = [&] {
        const WKSEnvelope horizon = projection.targetHorizon();
        const double deviation = maximumDeviation * onwards.sourceTurn() / (horizon.xmax - horizon.xmin);
        return projectParts(projectParts(std::move(parts), true, there, true, maximumSegment, deviation), true, onwards, edges,
                            edges ? 0 : maximumSegment, maximumDeviation);
    };
    if (hasDetour && meetSeam(parts, there, onwards)) return throughLongitudes();
    if (areRings) parts = cutAtSeam(std::move(parts), projection);
    if (maximumSegment > 0)
        for (Part& part : parts) densify(part, areRings, maximumSegment);
    if (edges)
        for (Part& part : parts) densifyAlong(part, areRings, projection, maximumDeviation);
    Parts moved = parts;
    if (projectPoints(moved, areRings, projection)) return moved;
    if (!areRings) {
        dropLost(moved, 2);
        return moved;
    }
    if (hasDetour && !projection.hasGeographicTarget()) return throughLongitudes();
    // Part of it is outside the horizon: only the rest is projected.
    OgrShape source = ogrPolygon(parts);
    if (!source->IsValid()) source.reset(source->MakeValid());
    const OgrShape reach = inAllTurns(simpleRings(projectableArea(projection)), projection.sourceTurn());
    moved = commonRings(source.get(), reach.get());
    if (edges)
        for (Part& part : moved) densifyAlong(part, true, projection, maximumDeviation);
    projectPoints(moved, true, projection);
    dropLost(moved, 3);
    for (Part& ring : moved) ring.close();
    if (projection.hasGeographicTarget()) return moved;
    const WKSEnvelope horizon = projection.targetHorizon(), box = boxOf(moved);
    if (box.IsEmpty() || (box.xmin >= horizon.xmin && box.ymin >= horizon.ymin && box.xmax <= horizon.xmax && box.ymax <= horizon.ymax))
        return moved;
    return cutEach(moved, horizon);
}

HRESULT projectOutline(const WKSEnvelope& box, ISpatialReference* reference, ISpatialReference* target, ITransformation* transformation,
                       int32_t segmentsPerSide, double maximumDeviation, IGeometryCollection** out) {
    Projection projection;
    RETURN_IF_FAILED(Projection::find(reference, target, transformation, false, projection));
    WKSEnvelope shown = box;
    if (projection.sourceTurn()) {  // no latitudes beyond a pole
        const WKSEnvelope earth = projection.reversed().targetHorizon();
        shown.Intersect({box.xmin, earth.ymin, box.xmax, earth.ymax});
    }
    Parts rings;
    if (!shown.IsEmpty()) rings.push_back(ringOf(shown, segmentsPerSide));
    const bool usable = target && !query<IUnknownSpatialReference>(target);
    // Cuts along the curved edge of a map are split like the sides: longer edges would cut across.
    const double side = projection.sourceTurn() ? std::max(shown.xmax - shown.xmin, shown.ymax - shown.ymin) : 0;
    if (!projection.isIdentity())
        rings = simpleRings(projectParts(std::move(rings), true, projection, maximumDeviation > 0, side / std::max(segmentsPerSide, 1),
                                         maximumDeviation));
    *out = makeObject<Polygon>(std::move(rings), usable ? target : reference).detach();
    return S_OK;
}
}
