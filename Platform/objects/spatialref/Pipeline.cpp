/*
 * Finds PROJ's transformation between two systems and applies it to points, rejecting results that
 * cannot be trusted. between builds a route once per thread and pair of systems; while doing so,
 * findSafeArea looks for a box of source coordinates in which sampled points survive the way there
 * and back. transform then needs the costly inverse only for points outside that box. Building a
 * route from a projected system asks between for a second route, so the cache has to allow nested
 * calls.
 */
#include "objects/spatialref/Pipeline.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <unordered_map>
#include "objects/geometry/Part.h"

inline namespace tessarin {

namespace {

using Key = std::array<const void*, 4>;
// Mixes the four addresses in order, so swapping source and target normally gives another hash.
// Dividing by 16 drops the low bits, which hardly vary between allocated objects.
struct KeyHash {
    size_t operator()(const Key& key) const {
        size_t hash = 0;
        for (const void* part : key) hash = hash * 1000003 + reinterpret_cast<uintptr_t>(part) / 16;
        return hash;
    }
};

constexpr size_t maxRoutes = 200;

// Reads and writes x and y in place, stepping from point to point by the size of WKSPoint. Count
// must be at least 1.
void transformArray(PJ* pj, PJ_DIRECTION direction, int32_t count, WKSPoint* points) {
    proj_trans_generic(pj, direction, &points->x, sizeof(WKSPoint), size_t(count), &points->y, sizeof(WKSPoint), size_t(count), nullptr, 0,
                       0, nullptr, 0, 0);
}

// Each side moves by a share of the box's size: 0 to 10 with a share of 0.25 becomes -2.5 to 12.5.
WKSEnvelope grown(const WKSEnvelope& box, double share) {
    const double dx = (box.xmax - box.xmin) * share, dy = (box.ymax - box.ymin) * share;
    return {box.xmin - dx, box.ymin - dy, box.xmax + dx, box.ymax + dy};
}

}

struct Pipeline::Cache {
    std::unordered_map<Key, std::unique_ptr<Pipeline>, KeyHash> routes;
    Key lastKey{};
    const Pipeline* last = nullptr;
    int depth = 0;  // finding a route may require another one

    static Cache& ofThread() {
        projContext();  // has to outlive the routes
        thread_local Cache cache;
        return cache;
    }
};

const Pipeline* Pipeline::between(const SystemDefinition& from, const VerticalDefinition* fromVertical, const SystemDefinition& to,
                                  const VerticalDefinition* toVertical) {
    const bool heights = fromVertical && toVertical;
    // Systems are told apart by the address of their canonical definition. Vertical systems count
    // only as a pair; with just one of them, the route is the same as without heights.
    const Key key{from.canonical, heights ? fromVertical : nullptr, to.canonical, heights ? toVertical : nullptr};
    Cache& cache = Cache::ofThread();
    if (key == cache.lastKey && cache.last) return cache.last;
    auto found = cache.routes.find(key);
    if (found == cache.routes.end()) {
        // Only the outermost call empties the cache; nested calls may exceed the limit a little.
        // The shortcut has to go too, since it points to one of the deleted routes.
        if (cache.depth == 0 && cache.routes.size() >= maxRoutes) {
            cache.routes.clear();
            cache.last = nullptr;
        }
        ++cache.depth;
        auto route = std::make_unique<Pipeline>();
        const ProjObject source = projSystem(*from.canonical, heights ? fromVertical : nullptr),
                         target = projSystem(*to.canonical, heights ? toVertical : nullptr);
        PJ_CONTEXT* context = projContext();
        const ProjObject asRegistered(
            source && target ? proj_create_crs_to_crs_from_pj(context, source.get(), target.get(), nullptr, nullptr) : nullptr);
        // Puts longitude or easting first, whatever axis order the system's registration
        // prescribes.
        if (asRegistered) route->operation.reset(proj_normalize_for_visualization(context, asRegistered.get()));
        if (route->operation) {
            route->movesHeights = heights;
            route->sourceTurn = from.projected ? 0 : from.fullTurn();
            // Datum shifts chosen by position differ by some hundred metres; the errors of points outside the horizon are much larger.
            route->sourceTolerance = from.projected ? 1000 / from.unit.factor : from.fullTurn() / 36000;
            route->findSafeArea(*from.canonical, *to.canonical);
        }
        --cache.depth;
        found = cache.routes.emplace(key, std::move(route)).first;
    }
    // A route that PROJ cannot provide is cached as well, without an operation, so the search for
    // it is not repeated.
    if (!found->second->operation) return nullptr;
    cache.lastKey = key;
    return cache.last = found->second.get();
}

bool Pipeline::isReversible(const WKSPoint& source, const WKSPoint& target) const {
    if (!std::isfinite(target.x) || !std::isfinite(target.y)) return false;
    WKSPoint inverse = target;
    transformArray(operation.get(), PJ_INV, 1, &inverse);
    double dx = std::abs(inverse.x - source.x);
    const double dy = std::abs(inverse.y - source.y);
    // Longitudes a full turn apart are the same place, and degrees of longitude shrink towards the
    // poles. At latitude 60, a difference of 359.984 degrees becomes 0.016 and then 0.008, which
    // is within the tolerance of 0.01.
    if (sourceTurn) dx = std::abs(std::remainder(dx, sourceTurn)) * std::cos(source.y / sourceTurn * 2 * std::numbers::pi);
    return dx <= sourceTolerance && dy <= sourceTolerance;  // false for NaN
}

// Samples 13 by 13 points including the corners. A single failure rejects the box.
bool Pipeline::isSafeArea(const WKSEnvelope& box) const {
    constexpr int steps = 12;
    for (int i = 0; i <= steps; ++i)
        for (int j = 0; j <= steps; ++j) {
            const WKSPoint source{std::lerp(box.xmin, box.xmax, double(i) / steps), std::lerp(box.ymin, box.ymax, double(j) / steps)};
            WKSPoint target = source;
            transformArray(operation.get(), PJ_FWD, 1, &target);
            if (!isReversible(source, target)) return false;
        }
    return true;
}

// Nearly all points to be projected are in the areas of use of both systems. These areas are tested once.
void Pipeline::findSafeArea(const SystemDefinition& from, const SystemDefinition& to) {
    const double unit = from.projected ? 1 : from.fullTurn() / 360;
    if (!from.projected && !to.projected) {
        // Between geographic systems there is no horizon, so a wide range of longitudes is
        // accepted without a test.
        safe = {-360 * unit, -90 * unit, 540 * unit, 90 * unit};
        return;
    }
    WKSEnvelope area = from.projected ? from.areaOfUse : to.areaOfUse;
    if (from.projected && to.projected) area.Intersect(to.areaOfUse);
    if (area.IsEmpty()) return;
    // Tries the area enlarged by its full size on each side, then by a quarter, then as it is, and
    // takes the first that passes. If none does, the inverse checks the points one by one.
    for (const double share : {1.0, 0.25, 0.0}) {
        WKSEnvelope testBox = grown(area, share);
        const double middle = (area.xmin + area.xmax) / 2;  // a box wider than one turn would be split at the edge of the map
        testBox.xmin = std::max(testBox.xmin, middle - 180);
        testBox.xmax = std::min(testBox.xmax, middle + 180);
        testBox.ymin = std::max(testBox.ymin, -90.0);
        testBox.ymax = std::min(testBox.ymax, 90.0);
        // The box is needed in source coordinates, so its grid of degrees is projected into the
        // source plane first. The nested route starts from degrees and therefore does not come
        // back to this branch.
        if (from.projected) {
            const Pipeline* toPlane = between(*from.inDegrees, nullptr, from, nullptr);
            if (!toPlane) return;
            WKSEnvelope plane;
            for (int i = 0; i <= 16; ++i)
                for (int j = 0; j <= 16; ++j) {
                    WKSPoint point{std::lerp(testBox.xmin, testBox.xmax, i / 16.0), std::lerp(testBox.ymin, testBox.ymax, j / 16.0)};
                    toPlane->transform(1, &point, nullptr);
                    include(plane, point);
                }
            testBox = plane;
        } else {
            testBox = {testBox.xmin * unit, testBox.ymin * unit, testBox.xmax * unit, testBox.ymax * unit};
        }
        if (!testBox.IsEmpty() && isSafeArea(testBox)) {
            safe = testBox;
            return;
        }
    }
}

void Pipeline::transform(int32_t count, WKSPoint* points, double* heights) const {
    constexpr int32_t chunk = 256;
    std::array<WKSPoint, chunk> sources;
    // Working in chunks keeps the copy of the sources in a small array on the stack: 600 points
    // are handled as 256, 256 and 88.
    for (int32_t start = 0; start < count; start += chunk) {
        WKSPoint* const part = points + start;
        const int32_t size = std::min(chunk, count - start);
        bool allSafe = true;
        for (int32_t i = 0; i < size; ++i) allSafe &= isSafe(part[i]);
        // The originals are needed only if some point has to be checked, since the transformation
        // overwrites them.
        if (!allSafe) std::copy_n(part, size, sources.begin());

        if (movesHeights && heights) {
            // A point without a height is calculated with 0, so that its position is still
            // transformed; its height stays NaN.
            for (int32_t i = 0; i < size; ++i) {
                double& height = heights[start + i];
                const bool hasHeight = !std::isnan(height);
                const PJ_COORD result = proj_trans(operation.get(), PJ_FWD, proj_coord(part[i].x, part[i].y, hasHeight ? height : 0, 0));
                part[i] = {result.xyz.x, result.xyz.y};
                if (hasHeight && std::isfinite(result.xyz.z)) height = result.xyz.z;
            }
        } else {
            transformArray(operation.get(), PJ_FWD, size, part);
        }
        for (int32_t i = 0; i < size; ++i) {
            // The sources are filled only if allSafe is false, so allSafe has to be tested first.
            bool isValid = allSafe || isSafe(sources[i]) ? std::isfinite(part[i].x) && std::isfinite(part[i].y)
                                                         : isReversible(sources[i], part[i]);
            if (!isValid && !allSafe) {  // points on the edge of a world map are lost to rounding, but not those just inside
                const WKSPoint inside{sources[i].x * (1 - 1e-9), sources[i].y * (1 - 1e-9)};
                part[i] = inside;
                transformArray(operation.get(), PJ_FWD, 1, &part[i]);
                isValid = isReversible(inside, part[i]);
            }
            // Both coordinates become NaN, so callers may test either one.
            if (!isValid) part[i] = {NAN, NAN};
        }
    }
}

}
