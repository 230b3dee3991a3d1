/*
 * Implements a multipoint as one Part that holds its points and optional heights; comparing and
 * saving are handed to the functions for parts.
 */
#include "com/factory.h"
#include "objects/geometry/VertexShape.h"

inline namespace tessarin {

namespace {

class Multipoint final : public HeightedShape<Multipoint, IGeometry> {
public:
    static constexpr GUID classId = CLSID_Multipoint;
    static constexpr bool isClosed = false;

    HRESULT get_GeometryType(norvGeometryType* type) override { return answer(norvGeometryMultipoint, type); }

    // One even without points, so the index passed to part() is irrelevant.
    int32_t partCount() const { return 1; }
    Part& part(int32_t) { return points; }
    void putSinglePart(Part&& part) { points = std::move(part); }
    // The only part has to stay, even if it is empty.
    void dropEmptyParts() {}

    // Number and order of the points are unchanged, whatever densification is requested.
    void apply(const Projection& projection, const Densification&) {
        // A null pointer tells the projection that no heights are defined.
        projection.project(int32_t(points.size()), points.points.data(), points.heights.empty() ? nullptr : points.heights.data());
    }
    bool sameShape(const Multipoint& other) const { return samePart(points, other.points); }
    HRESULT writeShape(IStream* stream) const { return writePart(stream, points); }
    HRESULT readShape(IStream* stream) { return readPart(stream, points); }

private:
    Part points;
};

const RegisterClass<Multipoint> registration{CLSID_Multipoint, L"Multipoint"};

}

}
