#pragma once
#include "objects/geometry/VertexShape.h"

inline namespace tessarin {

// A ring of a polygon or a line of a polyline. get_Geometry returns the live object: changing its points changes the shape.
class Path final : public VertexShape<Path, IGeometry, IArea> {
public:
    static constexpr GUID classId = CLSID_Polygon;
    Path() = default;
    Path(Part part, bool isRing, ISpatialReference* newReference, bool isZAware);
    bool answers(const GUID& iid) const { return isClosed || iid != IArea::iid; }

    HRESULT get_GeometryType(norvGeometryType* type) override;
    HRESULT get_Area(double* area) override;  // negative for a hole, so that the areas of all rings add up to the polygon's
    HRESULT get_Centroid(IPoint** centroid) override;
    HRESULT GetClassID(GUID* clsid) override;  // a path that is stored on its own is read back as a polygon or polyline of one part

    int32_t partCount() const { return 1; }
    Part& part(int32_t) { return points; }
    void putSinglePart(Part&& part) { points = std::move(part); }
    void dropEmptyParts() {}
    void apply(const Projection& projection, const Densification& densification);
    bool sameShape(const Path& other) const { return isClosed == other.isClosed && samePart(points, other.points); }
    HRESULT writeShape(IStream* stream) const;
    HRESULT readShape(IStream* stream);
    using VertexShape::setReference;

    Part points;
    bool isClosed = true;
};

// Common base of polygons and polylines, which consist of paths.
template <class Self, class Kind, class... Others>
class PathShape : public HeightedShape<Self, Kind, IGeometryCollection, ISegmentCollection, IGeometryTopology, IDensify, Others...> {
public:
    PathShape() = default;
    PathShape(const PathShape& other);
    PathShape& operator=(const PathShape& other);

    HRESULT get_GeometryCount(int32_t* count) override;
    HRESULT get_Geometry(int32_t index, IGeometry** part) override;
    HRESULT AddGeometry(IGeometry* part) override;  // copies the points of `part`
    HRESULT get_SegmentCount(int32_t* count) override;
    HRESULT get_Segment(int32_t index, ISegment** segment) override;
    HRESULT get_IsSimple(VARIANT_BOOL* simple) override;
    HRESULT get_IsKnownSimple(VARIANT_BOOL* known) override;
    HRESULT Simplify() override;
    HRESULT Intersect(IGeometry* other, int32_t dimension, IGeometry** result) override;
    HRESULT Densify(double maximumSegmentLength, double maximumDeviation) override;

    int32_t partCount() const { return int32_t(paths.size()); }
    Part& part(int32_t index) { return paths[size_t(index)]->points; }
    void putSinglePart(Part&& part);
    void dropEmptyParts();
    void putParts(Parts&& parts);  // keeps the Path objects, which callers may hold, if their number is unchanged
    Parts copyOfParts() const;

    void setReference(ISpatialReference* newReference);
    void apply(const Projection& projection, const Densification& densification);
    bool sameShape(const Self& other) const;
    HRESULT writeShape(IStream* stream) const;
    HRESULT readShape(IStream* stream);

protected:
    bool isKnownSimple() const;
    std::vector<ComPtr<Path>> paths;
};

class Polygon final : public PathShape<Polygon, IPolygon, IArea, IRelationalTest, IRectangleShape, IFilterFlag> {
public:
    static constexpr GUID classId = CLSID_Polygon;
    static constexpr bool isClosed = true;
    Polygon() = default;
    Polygon(Parts&& parts, ISpatialReference* newReference);

    HRESULT get_GeometryType(norvGeometryType* type) override;
    HRESULT get_Area(double* area) override;
    HRESULT get_Centroid(IPoint** centroid) override;
    HRESULT Contains(IGeometry* other, VARIANT_BOOL* contained) override;
    HRESULT SetRectangle(IEnvelope* box) override;
    HRESULT get_FilterFlag(VARIANT_BOOL* flag) override;
    HRESULT put_FilterFlag(VARIANT_BOOL flag) override;

private:
    bool filterFlag = false;
};

class Polyline final : public PathShape<Polyline, IGeometry> {
public:
    static constexpr GUID classId = CLSID_Polyline;
    static constexpr bool isClosed = false;
    Polyline() = default;
    Polyline(Parts&& parts, ISpatialReference* newReference);
    HRESULT get_GeometryType(norvGeometryType* type) override;
};

}
