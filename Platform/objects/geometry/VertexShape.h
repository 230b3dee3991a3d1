/*
 * Implements the point and height interfaces once for shapes that consist of parts, reaching the
 * parts through the functions that Self supplies. Callers number points over the whole shape;
 * find(), copyOut() and RemovePoints() translate this into positions within parts. Methods that
 * change positions also clear the isSimple mark of the parts concerned, and defined heights make
 * the shape Z-aware. HeightedShape builds its height operations on changeHeights().
 */
#pragma once
#include "objects/geometry/Part.h"
#include "objects/geometry/Point.h"
#include "objects/geometry/Shape.h"

inline namespace tessarin {

// Shapes made of many points, which are numbered consecutively over all parts.
// Self supplies partCount(), part(index), putSinglePart(Part&&), dropEmptyParts(), and `isClosed`: whether the parts are rings.
template <class Self, class Kind, class... Others>
class VertexShape : public Shape<Self, Kind, IPointCollection, IPointCollectionZ, Others...> {
public:
    HRESULT get_Envelope(IEnvelope** out) override {
        if (!out) return E_POINTER;
        const WKSEnvelope box = this->box();
        *out = makeEnvelope(box.xmin, box.ymin, box.xmax, box.ymax, this->reference.get()).detach();
        return *out ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override { return answer(box().IsEmpty(), empty); }

    HRESULT get_PointCount(int32_t* count) override { return answer(pointCount(), count); }
    HRESULT get_Point(int32_t index, IPoint** point) override {
        RETURN_IF_FAILED(answer(nullptr, point));
        const PointInPart vertex = find(index);
        if (!vertex.part) return E_INVALIDARG;
        return guarded([&] {
            const WKSPoint& position = vertex.part->points[vertex.index];
            *point = makeObject<Point>(position.x, position.y, vertex.part->height(vertex.index), this->reference.get()).detach();
        });
    }
    HRESULT UpdatePoint(int32_t index, IPoint* point) override {
        if (!point) return E_INVALIDARG;
        const PointInPart vertex = find(index);
        if (!vertex.part) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            WKSPoint position;
            double height = NAN;
            // Both values are read before the part is touched, so a point that fails to supply
            // them leaves the shape unchanged.
            RETURN_IF_FAILED(point->QueryCoords(&position.x, &position.y));
            RETURN_IF_FAILED(point->get_Z(&height));
            Part& part = *vertex.part;
            // Must be decided before the loop writes, since a moved first point makes the ring
            // look open. In a ring of five points, changing index 0 also writes index 4. If
            // nothing has to be closed, the same point is simply written twice.
            const bool closes = this->self().isClosed && vertex.index == 0 && part.isClosed();  // the closing point changes, too
            for (const size_t changedIndex : {vertex.index, closes ? part.size() - 1 : vertex.index}) {
                part.points[changedIndex] = position;
                part.putHeight(changedIndex, height);
            }
            noteChange(part, height);
            return S_OK;
        });
    }
    HRESULT AddPoint(IPoint* point) override {
        if (!point) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            WKSPoint position;
            double height = NAN;
            RETURN_IF_FAILED(point->QueryCoords(&position.x, &position.y));
            RETURN_IF_FAILED(point->get_Z(&height));
            // An empty shape has no part to append to, so it gets one first.
            if (this->self().partCount() == 0) this->self().putSinglePart({});
            Part& last = this->self().part(this->self().partCount() - 1);
            last.append(position, height);
            noteChange(last, height);
            return S_OK;
        });
    }
    HRESULT RemovePoints(int32_t index, int32_t count) override {
        // Comparing with the difference avoids an overflow of index + count, which the loop below
        // can then compute freely.
        if (index < 0 || count < 0 || count > pointCount() - index) return E_INVALIDARG;
        int32_t start = 0;
        for (int32_t i = 0; i < this->self().partCount(); ++i) {
            Part& part = this->self().part(i);
            // Cuts the range down to this part. With parts of 5 and 4 points, index 3 and count 4
            // remove points 3 and 4 of the first part and points 0 and 1 of the second.
            const int32_t size = int32_t(part.size()), from = std::max(index - start, 0), to = std::min(index + count - start, size);
            start += size;
            if (from >= to) continue;
            // A ring that loses its first point but not its last has to be closed anew: A B C D A
            // without its first point is B C D A and becomes B C D B.
            const bool closes = this->self().isClosed && from == 0 && to < size && part.isClosed();
            part.points.erase(part.points.begin() + from, part.points.begin() + to);
            if (!part.heights.empty()) part.heights.erase(part.heights.begin() + from, part.heights.begin() + to);
            if (closes) {
                part.points.back() = part.points.front();
                part.putHeight(part.size() - 1, part.height(0));
            }
            part.isSimple = false;
        }
        // Waits until the loop is over, since dropping a part would shift the indices of those
        // after it.
        this->self().dropEmptyParts();
        return S_OK;
    }
    HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) override {
        return copyOut(first, count, points, [](const Part& part, size_t i) { return part.points[i]; });
    }
    HRESULT QueryPointsZ(int32_t first, int32_t count, WKSPointZ* points) override {
        return copyOut(first, count, points, [](const Part& part, size_t i) {
            return WKSPointZ{part.points[i].x, part.points[i].y, part.height(i)};
        });
    }
    HRESULT SetPoints(int32_t count, const WKSPoint* points) override {
        return copyIn(count, points, [](Part& part, size_t i, const WKSPoint& point) { part.points[i] = point; });
    }
    HRESULT SetPointsZ(int32_t count, const WKSPointZ* points) override {
        return copyIn(count, points, [this](Part& part, size_t i, const WKSPointZ& point) {
            part.points[i] = {point.x, point.y};
            part.putHeight(i, point.z);
            // Turns Z-awareness on but never off, even if all new heights are NaN.
            this->zAware |= !std::isnan(point.z);
        });
    }

    void dropHeights() {
        for (int32_t i = 0; i < this->self().partCount(); ++i) this->self().part(i).heights.clear();
    }
    bool allHeightsDefined() {
        for (int32_t i = 0; i < this->self().partCount(); ++i) {
            const Part& part = this->self().part(i);
            for (size_t j = 0; j < part.size(); ++j)
                if (std::isnan(part.height(j))) return false;
        }
        // A shape without points doesn't count as having its heights defined.
        return pointCount() > 0;
    }

protected:
    struct PointInPart {
        Part* part = nullptr;
        size_t index = 0;
    };
    // Turns an index over all parts into a part and an index within it: with parts of 5 and 4
    // points, 6 is point 1 of the second part. A null part means that the index is out of range.
    // The pointer leads to the live part, so writing through it changes the shape.
    PointInPart find(int32_t index) {
        if (index < 0) return {};
        for (int32_t i = 0; i < this->self().partCount(); ++i) {
            Part& part = this->self().part(i);
            if (size_t(index) < part.size()) return {&part, size_t(index)};
            index -= int32_t(part.size());
        }
        return {};
    }
    int32_t pointCount() {
        size_t count = 0;
        for (int32_t i = 0; i < this->self().partCount(); ++i) count += this->self().part(i).size();
        return int32_t(count);
    }
    WKSEnvelope box() {
        WKSEnvelope result;
        for (int32_t i = 0; i < this->self().partCount(); ++i)
            for (const WKSPoint& point : this->self().part(i).points) include(result, point);
        return result;
    }
    // Belongs after a change of position, because a part known to be simple may no longer be so.
    // An undefined height leaves Z-awareness as it was.
    void noteChange(Part& part, double height) {
        part.isSimple = false;
        this->zAware |= !std::isnan(height);
    }

    // Calls `change` with the height of each point, in order, and stores the result.
    template <class Change> HRESULT changeHeights(Change&& change) {
        return guarded([&] {
            for (int32_t i = 0; i < this->self().partCount(); ++i) {
                Part& part = this->self().part(i);
                for (size_t j = 0; j < part.size(); ++j) part.putHeight(j, change(part.height(j)));
            }
            // Set even if heights are still NaN. The isSimple marks stay, because x and y haven't
            // changed.
            this->zAware = true;
        });
    }

private:
    // Copies a range that may span several parts. `first - start` is where it begins in the
    // current part: parts that end earlier are passed over, and those after the beginning are read
    // from 0. The shrinking count ends both loops.
    template <class Record, class Read> HRESULT copyOut(int32_t first, int32_t count, Record* records, Read&& read) {
        if (first < 0 || count < 0 || count > pointCount() - first) return E_INVALIDARG;
        if (count > 0 && !records) return E_POINTER;
        for (int32_t i = 0, start = 0; i < this->self().partCount() && count > 0; ++i) {
            const Part& part = this->self().part(i);
            for (size_t j = size_t(std::max(first - start, 0)); j < part.size() && count > 0; ++j, --count) *records++ = read(part, j);
            start += int32_t(part.size());
        }
        return S_OK;
    }
    template <class Record, class Write> HRESULT copyIn(int32_t count, const Record* records, Write&& write) {
        if (count < 0) return E_INVALIDARG;
        if (count > 0 && !records) return E_POINTER;
        return guarded([&] {
            // A different count discards the parts and their heights. Either way the loop below
            // then visits exactly `count` points, so it never reads past the caller's records.
            if (count != pointCount()) {
                Part newPart;
                newPart.points.resize(size_t(count));
                this->self().putSinglePart(std::move(newPart));
            }
            for (int32_t i = 0; i < this->self().partCount(); ++i) {
                Part& part = this->self().part(i);
                for (size_t j = 0; j < part.size(); ++j) write(part, j, *records++);
                part.isSimple = false;
            }
        });
    }
};

// Implements IZOperations for multipoints, polylines and polygons.
template <class Self, class Kind, class... Others> class HeightedShape : public VertexShape<Self, Kind, IZOperations, Others...> {
public:
    HRESULT SetConstantZ(double z) override {
        return this->changeHeights([z](double) { return z; });
    }
    HRESULT FillZsBetween(double first, double last) override {
        // At least 1, so that a single point gets `first` instead of dividing zero by zero.
        const double steps = std::max(this->pointCount() - 1, 1);
        // index advances for every point, including those that keep their height. From 10 to 30
        // over five points, steps is 4 and the third point gets 10 + 20 * 2 / 4 = 20.
        return this->changeHeights([=, index = 0.0](double height) mutable {
            const double filled = std::lerp(first, last, index++ / steps);
            return std::isnan(height) ? filled : height;
        });
    }
    HRESULT FillMissingZs(double z) override {
        return this->changeHeights([z](double height) { return std::isnan(height) ? z : height; });
    }
};

}
