/*
 * Implements the point sequences that multipoints, lines and rings share: editing, measuring,
 * splitting edges, comparing and saving them. Heights are either absent or as many as the points,
 * and append and putHeight keep it so. Missing values are NaN, both in heights and in boxes.
 * Functions that build a new sequence go through append when heights matter, and writePart and
 * readPart must agree on one record layout.
 */
#include "objects/geometry/Part.h"
#include <algorithm>
#include <cmath>
#include <new>
#include "objects/geometry/Shape.h"

inline namespace tessarin {

void Part::putHeight(size_t index, double height) {
    // The first defined height creates the whole list: with three points, height 5 at index 1
    // gives NaN, 5, NaN. Storing NaN in a part without heights keeps the list empty.
    if (heights.empty()) {
        if (std::isnan(height)) return;
        heights.assign(points.size(), NAN);
    }
    heights[index] = height;
}

void Part::append(const WKSPoint& point, double height) {
    // The point goes first, because putHeight sizes the heights by the number of points.
    points.push_back(point);
    if (!heights.empty()) heights.push_back(height);
    else putHeight(points.size() - 1, height);
}

// Compares x and y exactly and ignores heights; a single point is not closed.
bool Part::isClosed() const { return size() > 1 && points.front().x == points.back().x && points.front().y == points.back().y; }

void Part::close() {
    // The point is copied because append may reallocate the vector that holds it.
    if (size() > 1 && !isClosed()) append(WKSPoint(points.front()), height(0));
}

bool arePlaced(const Parts& rings) {
    return std::all_of(rings.begin(), rings.end(), [](const Part& ring) { return ring.isPlaced; });
}

void include(WKSEnvelope& box, const WKSPoint& point) {
    if (std::isnan(point.x) || std::isnan(point.y)) return;
    // Testing one side is enough, as the four are set together.
    if (std::isnan(box.xmin)) box = {point.x, point.y, point.x, point.y};
    else box = {std::min(box.xmin, point.x), std::min(box.ymin, point.y), std::max(box.xmax, point.x), std::max(box.ymax, point.y)};
}

WKSEnvelope boxOf(const Part& part) {
    WKSEnvelope box;
    for (const WKSPoint& point : part.points) include(box, point);
    return box;
}

Part ringOf(const WKSEnvelope& box, int32_t segmentsPerSide) {
    Part ring;
    if (box.IsEmpty()) return ring;
    const WKSPoint corners[] = {{box.xmin, box.ymin}, {box.xmin, box.ymax}, {box.xmax, box.ymax}, {box.xmax, box.ymin}};
    // Two segments per side give 2 * 4 + 1 = 9 points. Zero or negative requests count as one.
    const int32_t segments = std::clamp(segmentsPerSide, 1, 1 << 20);
    ring.points.reserve(size_t(segments) * 4 + 1);
    for (int side = 0; side < 4; ++side) {
        const WKSPoint &from = corners[side], &to = corners[(side + 1) % 4];
        // Each side omits its end, which is the start of the next one, so no corner is doubled.
        for (int32_t i = 0; i < segments; ++i)
            ring.points.push_back({std::lerp(from.x, to.x, double(i) / segments), std::lerp(from.y, to.y, double(i) / segments)});
    }
    ring.points.push_back(corners[0]);
    return ring;
}

double areaWithin(const Part& ring) {  // relative to the first point: map coordinates are large compared with the ring
    double doubleArea = 0;
    for (size_t i = 1; i + 1 < ring.size(); ++i) {
        const WKSPoint &origin = ring.points[0], &a = ring.points[i], &b = ring.points[i + 1];
        // Sums twice the signed areas of triangles that share the first point. A clockwise
        // rectangle of 4 by 3 gives -12 - 12 = -24, hence area 12.
        doubleArea += (a.x - origin.x) * (b.y - origin.y) - (b.x - origin.x) * (a.y - origin.y);
    }
    return std::abs(doubleArea) / 2;
}

void densify(Part& part, bool isRing, double maxLength) {
    // Written as a negation so that NaN also means no splitting.
    if (!(maxLength > 0) || part.size() < 2) return;
    if (isRing) part.close();
    constexpr double maxPoints = 1e8;
    double total = 0;
    const auto piecesOf = [&](size_t i) {
        const double length = std::hypot(part.points[i].x - part.points[i - 1].x, part.points[i].y - part.points[i - 1].y);
        // The small tolerance keeps a rounding error from adding a piece: a quotient just above 4
        // still gives 4.
        return length > maxLength ? std::ceil(length / maxLength - 1e-9) : 1.0;
    };
    for (size_t i = 1; i < part.size(); ++i) total += piecesOf(i);
    // Counted before anything is reserved, and in floating point, so that a huge or infinite
    // number cannot overflow.
    if (!(total < maxPoints)) throw std::bad_alloc();
    Part result;
    // isSimple is not carried over, as the points change.
    result.isHole = part.isHole;
    result.isPlaced = part.isPlaced;
    result.points.reserve(size_t(total) + 1);
    result.append(part.points[0], part.height(0));
    for (size_t i = 1; i < part.size(); ++i) {
        const WKSPoint &from = part.points[i - 1], &to = part.points[i];
        const double pieces = piecesOf(i);
        // Four pieces add points at 0.25, 0.5 and 0.75; the original end follows unrounded.
        for (double piece = 1; piece < pieces; ++piece) {
            const double share = piece / pieces;
            result.append({std::lerp(from.x, to.x, share), std::lerp(from.y, to.y, share)},
                          std::lerp(part.height(i - 1), part.height(i), share));
        }
        result.append(to, part.height(i));
    }
    part = std::move(result);
}

bool samePart(const Part& a, const Part& b) {
    // isSimple and isPlaced are left out: they tell what is known about a part, not its shape.
    if (a.size() != b.size() || a.isHole != b.isHole) return false;
    for (size_t i = 0; i < a.size(); ++i)
        if (!sameNumber(a.points[i].x, b.points[i].x) || !sameNumber(a.points[i].y, b.points[i].y) || !sameNumber(a.height(i), b.height(i)))
            return false;
    return true;
}

namespace {

// A damaged count must not reserve more than the stream can fill.
template <class T> HRESULT readRun(IStream* stream, uint32_t count, std::vector<T>& items) {
    constexpr uint32_t maxCount = 1 << 16;
    items.clear();
    while (count > 0) {
        const uint32_t size = std::min(count, maxCount);
        const size_t oldSize = items.size();
        items.resize(oldSize + size);
        uint32_t bytesRead = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, items.data() + oldSize, size * uint32_t(sizeof(T)), &bytesRead));
        // A read may succeed with fewer bytes than requested.
        if (bytesRead != size * sizeof(T)) return E_FAIL;
        count -= size;
    }
    return S_OK;
}

template <class T> HRESULT writeRun(IStream* stream, const std::vector<T>& items) {
    // Limits the items per call so that the byte count fits into 32 bits.
    constexpr size_t chunk = 1 << 20;
    for (size_t start = 0; start < items.size(); start += chunk)
        RETURN_IF_FAILED(HxStreamWrite(stream, items.data() + start, uint32_t(std::min(chunk, items.size() - start) * sizeof(T))));
    return S_OK;
}

}

// Record: flags, count, (x, y) pairs, heights if there are any.
HRESULT writePart(IStream* stream, const Part& part) {
    // A placed hole with heights that isn't known to be simple gives 1 + 4 + 8 = 13.
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(part.isHole | part.isSimple << 1 | !part.heights.empty() << 2 | part.isPlaced << 3)));
    RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(part.size())));
    RETURN_IF_FAILED(writeRun(stream, part.points));
    return writeRun(stream, part.heights);
}

HRESULT readPart(IStream* stream, Part& part) {
    uint8_t flags = 0;
    uint32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, flags));
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    part.isHole = flags & 1;
    part.isSimple = flags & 2;
    part.isPlaced = flags & (2 | 8);  // older records of simple rings lack the second bit
    RETURN_IF_FAILED(readRun(stream, count, part.points));
    // Without the flag, heights are left untouched, so the part passed in should have none.
    return flags & 4 ? readRun(stream, count, part.heights) : S_OK;
}

}
