/*
 * Keeps the two point collections to which a transform is fitted and measures how closely a
 * transform maps one onto the other. set copies incoming points into fresh multipoints, while
 * copyTo hands out the held collections themselves, so their contents can change between calls.
 * That is why pairs rereads both collections each time and drops unusable points; set and fitError
 * work from its result. The constructor at the end derives the shift and scale that bring points
 * into a small box around the origin.
 */
#include "objects/transform/ControlPoints.h"
#include <algorithm>

inline namespace tessarin {

namespace {

// A null collection or a failed count gives no points, but a failed read of the points throws.
std::vector<WKSPoint> pointsOf(IPointCollection* collection) {
    int32_t count = 0;
    if (!collection || collection->get_PointCount(&count) < 0) return {};
    std::vector<WKSPoint> points(size_t(count), WKSPoint{});
    if (const HRESULT hr = count ? collection->QueryPoints(0, count, points.data()) : S_OK; hr < 0) throw ComError(hr);
    return points;
}

ComPtr<IPointCollection> multipointOf(IPointCollection* collection) {
    ComPtr<IPointCollection> copy;
    if (const HRESULT hr = HxCreateInstance(CLSID_Multipoint, copy); hr < 0) throw ComError(hr);
    int32_t count = 0;
    collection->get_PointCount(&count);
    const auto collectionZ = query<IPointCollectionZ>(collection);
    if (collectionZ && count > 0) {
        std::vector<WKSPointZ> points(size_t(count), WKSPointZ{});
        collectionZ->QueryPointsZ(0, count, points.data());
        query<IPointCollectionZ>(copy)->SetPointsZ(count, points.data());
    } else {
        const std::vector<WKSPoint> points = pointsOf(collection);
        copy->SetPoints(int32_t(points.size()), points.data());
    }
    // The arrays carry coordinates only, so the reference is copied separately;
    // knownTargetReference reads it from the copy.
    ComPtr<ISpatialReference> reference;
    if (const auto geometry = query<IGeometry>(collection)) geometry->get_SpatialReference(&reference);
    query<IGeometry>(copy)->putref_SpatialReference(reference.get());
    return copy;
}

}

HRESULT ControlPoints::set(IPointCollection* newSource, IPointCollection* newTarget, int32_t minPairs) {
    if (!newSource || !newTarget) return E_INVALIDARG;
    int32_t sourceCount = 0, targetCount = 0;
    RETURN_IF_FAILED(newSource->get_PointCount(&sourceCount));
    RETURN_IF_FAILED(newTarget->get_PointCount(&targetCount));
    if (sourceCount != targetCount) return E_INVALIDARG;
    // Both copies are made and checked before any member changes, so a rejected call keeps the old
    // points, and passing the held collections in swapped order works.
    ControlPoints newPoints;
    newPoints.source = multipointOf(newSource);
    newPoints.target = multipointOf(newTarget);
    if (int32_t(newPoints.pairs().source.size()) < minPairs) return E_INVALIDARG;
    // A collection already held here stays in place, so pointers that callers got from copyTo
    // remain connected.
    if (!sameObject(newSource, source.get())) source = newPoints.source;
    if (!sameObject(newTarget, target.get())) target = newPoints.target;
    return S_OK;
}

HRESULT ControlPoints::copyTo(IPointCollection** sourceOut, IPointCollection** targetOut) const {
    int32_t count = 0;
    // The source alone decides: once a caller has emptied it, both outputs are null even if the
    // target still has points.
    if (source) source->get_PointCount(&count);
    const ComPtr<IPointCollection> none;
    if (sourceOut) (count ? source : none).copyTo(sourceOut);
    if (targetOut) (count ? target : none).copyTo(targetOut);
    return count ? S_OK : S_FALSE;
}

ControlPoints::Pairs ControlPoints::pairs() const {
    Pairs allPairs{pointsOf(source.get()), pointsOf(target.get())}, result;
    // The shorter length is the limit because callers may have changed one collection and not yet
    // the other.
    for (size_t i = 0; i < std::min(allPairs.source.size(), allPairs.target.size()); ++i) {
        const WKSPoint &from = allPairs.source[i], &to = allPairs.target[i];
        // The sum is not finite if either coordinate is NaN or infinite, so one test covers both.
        if (!std::isfinite(from.x + from.y) || !std::isfinite(to.x + to.y)) continue;
        result.source.push_back(from);
        result.target.push_back(to);
    }
    return result;
}

ComPtr<ISpatialReference> ControlPoints::knownTargetReference() const {
    ComPtr<ISpatialReference> reference;
    if (const auto geometry = query<IGeometry>(target)) geometry->get_SpatialReference(&reference);
    const bool isKnown = query<IGeographicCoordinateSystem>(reference) || query<IProjectedCoordinateSystem>(reference);
    return isKnown ? reference : nullptr;
}

// Transforms a local copy of one side in place and compares it with the other. Without usable
// pairs it returns S_FALSE and leaves `error` unwritten.
HRESULT ControlPoints::fitError(IGeodataXform* xform, norvTransformDirection direction, double* error) const {
    if (!error) return E_POINTER;
    return guarded([&]() -> HRESULT {
        Pairs allPairs = pairs();
        if (allPairs.source.empty()) return S_FALSE;
        std::vector<WKSPoint>&points = direction == norvTransformForward ? allPairs.source : allPairs.target,
        &aims = direction == norvTransformForward ? allPairs.target : allPairs.source;
        RETURN_IF_FAILED(xform->Transform(direction, int32_t(points.size()), points.data()));
        // Distances of 5 and 0 at two pairs give a sum of 25 and an error of sqrt(12.5), about
        // 3.54.
        double sum = 0;
        for (size_t i = 0; i < points.size(); ++i) sum += std::pow(points[i].x - aims[i].x, 2) + std::pow(points[i].y - aims[i].y, 2);
        *error = std::sqrt(sum / double(points.size()));
        return S_OK;
    });
}

HRESULT ControlPoints::save(IStream* stream) const {
    RETURN_IF_FAILED(SaveObject(source.get(), stream, 0));
    return SaveObject(target.get(), stream, 0);
}
HRESULT ControlPoints::load(IStream* stream) {
    RETURN_IF_FAILED(LoadObject(stream, source));
    return LoadObject(stream, target);
}

// Needs at least one point. For x from 100 to 300 and y from 0 to 100 the centre is (200, 50) and
// the scale 0.01, so the corners land at ±1 and ±0.5.
PointNormalisation::PointNormalisation(const std::vector<WKSPoint>& points) {
    WKSPoint low = points.front(), high = low;
    for (const WKSPoint& point : points) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    }
    x = low.x + (high.x - low.x) / 2;
    y = low.y + (high.y - low.y) / 2;
    const double half = std::max(high.x - low.x, high.y - low.y) / 2;
    // If all points coincide, the scale stays 1, which avoids dividing by zero here and in
    // denormalise.
    if (half > 0) scale = 1 / half;
}

}
