#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

// Forward transforms image to map coordinates, or from the first of two systems to the second. Any value other than 0 means reverse.
enum norvTransformDirection : int32_t { norvTransformForward = 0, norvTransformReverse = 1 };
enum norvGeometryType : int32_t {
    norvGeometryPoint = 1,
    norvGeometryMultipoint = 2,
    norvGeometryPolyline = 3,
    norvGeometryPolygon = 4,
    norvGeometryEnvelope = 5
};

struct IGeometry : IUnknown {  // a shape with its spatial reference
    static constexpr GUID iid = "{1B07790D-38C5-11D0-92D2-00805F7C28B0}"_guid;
    virtual HRESULT get_GeometryType(norvGeometryType* type) = 0;
    virtual HRESULT get_Envelope(IEnvelope** box) = 0;                     // a new envelope in the shape's reference
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // S_OK and null when there is none
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0; // assigns it without projecting; null allowed
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
    virtual HRESULT Project(ISpatialReference* target) = 0;                // in place; exactly S_OK on success
};
// A flag that programs may set on an envelope or polygon of a spatial filter. A combined filter has the flag if one of its parts has it.
// The flag has no other effect.
struct IFilterFlag : IUnknown {
    static constexpr GUID iid = "{6E00000D-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // False by default.
    virtual HRESULT get_FilterFlag(VARIANT_BOOL* flag) = 0;
    virtual HRESULT put_FilterFlag(VARIANT_BOOL flag) = 0;
};

// Projection with a datum transformation; all shapes implement it. direction and densifyByAngle are ignored: a transformation, which may be
// null, is applied in the direction that matches the two references. If maximumSegment (in units of the source) or maximumDeviation (in
// units of the target) is above 0, edges are densified so that they follow their projected curve.
struct IDatumProjection : IUnknown {
    static constexpr GUID iid = "{B79B2D7E-DBC8-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT ProjectWith(ISpatialReference* target, norvTransformDirection direction, ITransformation* transformation,
                                VARIANT_BOOL densifyByAngle, double maximumSegment, double maximumDeviation) = 0;
};
// norvProjectDensified: edges are densified, and polygons become simple. norvProjectVertical: heights are transformed, too, if both
// references have a vertical system. If the geographic systems of the references differ, an HV transformation changes the heights of
// Z-aware shapes regardless of the flags.
enum norvProjectionFlags : int32_t { norvProjectDensified = 7, norvProjectVertical = 0x80 };
// Projection with flags for densifying edges and transforming heights; all shapes implement it.
struct IDatumProjection2 : IDatumProjection {
    static constexpr GUID iid = "{134B247E-83F6-471C-9AD1-11C35312D5EF}"_guid;
    using Extends = IDatumProjection;
    // flags: a combination of norvProjectionFlags.
    virtual HRESULT ProjectFlagged(ISpatialReference* target, int32_t flags) = 0;
    virtual HRESULT ProjectFlaggedWith(ISpatialReference* target, norvTransformDirection direction, ITransformation* transformation,
                                       VARIANT_BOOL densifyByAngle, double maximumSegment, double maximumDeviation, int32_t flags) = 0;
};

struct IEnvelope : IGeometry {  // a rectangle parallel to the axes of its spatial reference
    static constexpr GUID iid = "{1B077914-38C5-11D0-92D2-00805F7C28B0}"_guid;
    using Extends = IGeometry;
    virtual HRESULT QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) = 0;
    // Swapped minimum and maximum values are corrected; any NaN makes the envelope empty.
    virtual HRESULT PutCoords(double xmin, double ymin, double xmax, double ymax) = 0;
    virtual HRESULT QueryWKSEnvelope(WKSEnvelope* box) = 0;
    // Single sides and corners are stored unchecked. An empty envelope remains empty until all four sides are set.
    virtual HRESULT get_XMin(double* value) = 0;    virtual HRESULT put_XMin(double value) = 0;
    virtual HRESULT get_YMin(double* value) = 0;    virtual HRESULT put_YMin(double value) = 0;
    virtual HRESULT get_XMax(double* value) = 0;    virtual HRESULT put_XMax(double value) = 0;
    virtual HRESULT get_YMax(double* value) = 0;    virtual HRESULT put_YMax(double value) = 0;
    virtual HRESULT get_Width(double* width) = 0;   virtual HRESULT get_Height(double* height) = 0;      // NaN when empty
    virtual HRESULT get_LowerLeft(IPoint** corner) = 0;    virtual HRESULT put_LowerLeft(IPoint* corner) = 0;
    virtual HRESULT get_UpperRight(IPoint** corner) = 0;   virtual HRESULT put_UpperRight(IPoint* corner) = 0;
    virtual HRESULT Union(IEnvelope* other) = 0;
    virtual HRESULT Intersect(IEnvelope* other) = 0;
    // asRatio false: every side moves outwards by dx or dy; true: width and height are multiplied by dx and dy about the centre.
    virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
    virtual HRESULT Move(double dx, double dy) = 0;
    // The outline as new parts in the target's units, clipped to the area where the target can be used, with segmentsPerSide edges per side
    // (more if maximumDeviation is above 0 and requires them). direction is ignored. The outline isn't projected if the target is null or
    // unknown.
    virtual HRESULT ProjectOutline(double maximumDeviation, int32_t segmentsPerSide, ISpatialReference* target,
                                   norvTransformDirection direction, ITransformation* transformation, IGeometryCollection** parts) = 0;
};

struct IPoint : IGeometry {
    static constexpr GUID iid = "{1B077915-38C5-11D0-92D2-00805F7C28B0}"_guid;
    using Extends = IGeometry;
    virtual HRESULT QueryCoords(double* x, double* y) = 0;
    virtual HRESULT PutCoords(double x, double y) = 0;                        // Z is unchanged
    virtual HRESULT get_X(double* x) = 0;   virtual HRESULT put_X(double x) = 0;
    virtual HRESULT get_Y(double* y) = 0;   virtual HRESULT put_Y(double y) = 0;
    virtual HRESULT get_Z(double* z) = 0;   virtual HRESULT put_Z(double z) = 0;    // NaN while undefined
};

struct IPolygon : IGeometry {  // a marker interface of polygons
    static constexpr GUID iid = "{6E000001-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IGeometry;
};

// The points of a multipoint, polyline, ring or polygon; those of a polygon are the points of all rings, including closing points.
struct IPointCollection : IUnknown {
    static constexpr GUID iid = "{DE08A214-4FC2-11D1-834E-0000F8775BE9}"_guid;
    virtual HRESULT get_PointCount(int32_t* count) = 0;
    // A copy, with Z and the collection's reference; E_INVALIDARG past the end.
    virtual HRESULT get_Point(int32_t index, IPoint** point) = 0;
    // Replaces the point, Z included. The closing point of a ring follows its first one: to move all points, use SetPoints.
    virtual HRESULT UpdatePoint(int32_t index, IPoint* point) = 0;
    virtual HRESULT AddPoint(IPoint* point) = 0;                              // appends a copy without projecting it
    virtual HRESULT RemovePoints(int32_t index, int32_t count) = 0;
    virtual HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) = 0;     // E_INVALIDARG past the end
    // Replaces all points, including closing points. If count is the current number of points, parts and Zs are unchanged; otherwise all
    // points form one part, and their Zs are undefined.
    virtual HRESULT SetPoints(int32_t count, const WKSPoint* points) = 0;
};
struct IPointCollectionZ : IUnknown {  // the points of an IPointCollection with their heights
    static constexpr GUID iid = "{6E000002-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT QueryPointsZ(int32_t first, int32_t count, WKSPointZ* points) = 0;   // z NaN where undefined
    virtual HRESULT SetPointsZ(int32_t count, const WKSPointZ* points) = 0;   // like SetPoints; makes the shape Z-aware if a z is defined
};

struct IGeometryCollection : IUnknown {  // the parts of a polygon or polyline; also the domains of a transform
    static constexpr GUID iid = "{6E000003-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_GeometryCount(int32_t* count) = 0;
    virtual HRESULT get_Geometry(int32_t index, IGeometry** part) = 0;        // the live object; rings implement IPointCollection, IArea
    virtual HRESULT AddGeometry(IGeometry* part) = 0;                         // copies the points of `part`
};
struct ISegmentCollection : IUnknown {  // the edges of all rings or lines, closing ones included
    static constexpr GUID iid = "{6E000004-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_SegmentCount(int32_t* count) = 0;                     // 4 for a rectangle
    virtual HRESULT get_Segment(int32_t index, ISegment** segment) = 0;
};
struct ISegment : IUnknown {                  // a straight edge
    static constexpr GUID iid = "{6E000005-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT QueryStart(IPoint* start) = 0;                            // copies the position, with Z, to `start`
    virtual HRESULT QueryEnd(IPoint* end) = 0;
};

struct IArea : IUnknown {  // area and centroid of envelopes, rings and polygons
    static constexpr GUID iid = "{6E000006-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // In square map units; outer rings are positive, holes are subtracted; 0 if empty.
    virtual HRESULT get_Area(double* area) = 0;
    virtual HRESULT get_Centroid(IPoint** centroid) = 0;                      // in the shape's reference
};
struct IRelationalTest : IUnknown {  // tests whether envelopes and polygons contain other shapes
    static constexpr GUID iid = "{6E000007-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // The boundary is treated as inside. Both shapes must have the same spatial reference.
    virtual HRESULT Contains(IGeometry* other, VARIANT_BOOL* contained) = 0;
};
struct IGeometryTopology : IUnknown {  // repairs envelopes, polygons and polylines; intersects envelopes and polygons
    static constexpr GUID iid = "{1B077911-38C5-11D0-92D2-00805F7C28B0}"_guid;
    virtual HRESULT get_IsSimple(VARIANT_BOOL* simple) = 0;                   // tests the shape unless it is known to be simple
    virtual HRESULT get_IsKnownSimple(VARIANT_BOOL* known) = 0;               // known to be simple, as after Simplify, until points change
    // Repairs self-intersecting rings, and removes rings without area and lines without length. S_FALSE if the shape is empty afterwards.
    virtual HRESULT Simplify() = 0;
    // The intersection of both areas as a new polygon in this shape's reference, possibly empty. dimension must be 4 (two-dimensional).
    virtual HRESULT Intersect(IGeometry* other, int32_t dimension, IGeometry** result) = 0;
};
struct IRectangleShape : IUnknown {  // turns a polygon into a rectangle
    static constexpr GUID iid = "{B3FE6B20-4FC2-11D1-834E-0000F8775BE9}"_guid;
    // Replaces all parts by one ring of 5 points. The polygon gets the reference of the box only if it has none.
    virtual HRESULT SetRectangle(IEnvelope* box) = 0;
};
struct IDensify : IUnknown {  // adds points along the edges of polygons and polylines
    static constexpr GUID iid = "{4AFF82E0-F984-11D1-BCA7-0000F875BCCE}"_guid;
    // Splits longer edges into equal pieces; has no effect unless maximumSegmentLength is above 0. maximumDeviation is ignored.
    virtual HRESULT Densify(double maximumSegmentLength, double maximumDeviation) = 0;
};
struct IZAwareGeometry : IUnknown {           // whether a shape has heights (Z); all shapes implement it
    static constexpr GUID iid = "{EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D}"_guid;
    virtual HRESULT get_ZAware(VARIANT_BOOL* aware) = 0;
    virtual HRESULT put_ZAware(VARIANT_BOOL aware) = 0;                       // true: undefined Zs stay NaN; false: all Zs become NaN
    virtual HRESULT get_ZSimple(VARIANT_BOOL* simple) = 0;                    // whether all Zs are defined
    virtual HRESULT DropZs() = 0;                                             // Zs become NaN
};
struct IZOperations : IUnknown {  // sets heights of multipoints, polylines and polygons
    static constexpr GUID iid = "{6E000008-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT SetConstantZ(double z) = 0;                               // sets every Z
    // Sets undefined Zs by linear interpolation over the point index: `first` at the first point, `last` at the last. Defined Zs are kept.
    virtual HRESULT FillZsBetween(double first, double last) = 0;
    virtual HRESULT FillMissingZs(double z) = 0;                              // sets only undefined Zs
};

struct IGeometryArray : IUnknown {  // a list of shapes
    static constexpr GUID iid = "{6E000009-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT Add(IGeometry* geometry) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IGeometry** geometry) = 0;
};
struct IImageFeaturePoint : IUnknown {  // a point with a value
    static constexpr GUID iid = "{313B1AC4-D7EB-4994-BEBE-BD1AE67F8947}"_guid;
    virtual HRESULT get_Point(IPoint** point) = 0;          virtual HRESULT putref_Point(IPoint* point) = 0;       // held, not copied
    virtual HRESULT get_Attribute(VARIANT* value) = 0;      virtual HRESULT put_Attribute(VARIANT value) = 0;      // copied unchanged
};

// Implements IEnvelope, IArea, IRelationalTest, IGeometryTopology and IFilterFlag.
inline constexpr GUID CLSID_Envelope = "{30707212-52D5-11D0-A8F2-00608C85EDE5}"_guid;
inline constexpr GUID CLSID_Point = "{00A5CB41-52DA-11D0-A8F2-00608C85EDE5}"_guid;   // IPoint
// Implements IGeometry, IPointCollection, IPointCollectionZ and IZOperations.
inline constexpr GUID CLSID_Multipoint = "{00A5CB40-52DA-11D0-A8F2-00608C85EDE5}"_guid;
// Implements IPolygon, IPointCollection, IPointCollectionZ, IGeometryCollection, ISegmentCollection, IArea, IRelationalTest,
// IGeometryTopology, IRectangleShape, IDensify, IZOperations and IFilterFlag.
inline constexpr GUID CLSID_Polygon = "{00A5CB42-52DA-11D0-A8F2-00608C85EDE5}"_guid;
// Implements the interfaces of CLSID_Polygon except IPolygon, IArea, IRelationalTest, IRectangleShape and IFilterFlag.
inline constexpr GUID CLSID_Polyline = "{6E000101-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_GeometryArray = "{664ABF52-70E1-469F-AAD3-5A7C2505528E}"_guid;   // IGeometryArray; initially empty; persistable
inline constexpr GUID CLSID_ImageFeaturePoint = "{A5C64D18-A64A-4CF5-9AA2-F6925B291DDD}"_guid;   // IImageFeaturePoint; initially empty

struct IPointProjector : IUnknown {  // projects an array of points
    static constexpr GUID iid = "{6E00000A-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // projected, which may be null, receives the number of points that could be projected; the others become NaN, and the result is still
    // S_OK. direction, flags and densify are ignored.
    virtual HRESULT Project(int32_t count, WKSPoint* points, ISpatialReference* from, ISpatialReference* to, int32_t* projected,
                            norvTransformDirection direction, ITransformation* transformation, int32_t flags, VARIANT_BOOL densify) = 0;
};
struct IShapePreservingProjector : IUnknown {  // projects whole shapes
    static constexpr GUID iid = "{6E00000B-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT Define(ISpatialReference* from, ISpatialReference* to) = 0;
    // Returns a new shape whose edges follow their projected curve; an envelope becomes a polygon. E_PENDING before Define.
    virtual HRESULT Project(IGeometry* geometry, ITransformation* transformation, IGeometry** result) = 0;
};
// Recognises extents that are placeholders for a missing one.
struct IPlaceholderTest : IUnknown {
    static constexpr GUID iid = "{6E00000C-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // x and y: a corner or a size. S_OK if one of them is not finite or beyond ±1e15, otherwise S_FALSE. `placeholder` may be null.
    virtual HRESULT Test(double x, double y, VARIANT_BOOL* placeholder) = 0;
};
inline constexpr GUID CLSID_PointProjector = "{6E000102-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_ShapePreservingProjector = "{6E000103-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_PlaceholderTest = "{6E000104-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// Return null if out of memory.
ComPtr<IEnvelope> makeEnvelope(double xmin, double ymin, double xmax, double ymax, ISpatialReference* reference = nullptr);
ComPtr<IPoint>    makePoint(double x, double y, ISpatialReference* reference = nullptr);

}
