#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

// image to map, map to image; test for 0: any other value is reverse
enum norvTransformDirection : int32_t { norvTransformForward = 0, norvTransformReverse = 1 };
enum norvGeometryType : int32_t {
    norvGeometryPoint = 1,
    norvGeometryMultipoint = 2,
    norvGeometryPolyline = 3,
    norvGeometryPolygon = 4,
    norvGeometryEnvelope = 5
};

struct IGeometry : IUnknown {
    static constexpr GUID iid = "{1B07790D-38C5-11D0-92D2-00805F7C28B0}"_guid;
    virtual HRESULT get_GeometryType(norvGeometryType* type) = 0;
    virtual HRESULT get_Envelope(IEnvelope** box) = 0;                     // a new envelope in the shape's reference
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // S_OK and null when there is none
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0; // labels, never projects; null allowed
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
    virtual HRESULT Project(ISpatialReference* target) = 0;                // in place; exactly S_OK when it worked
};
struct IFilterFlag : IUnknown {               // copied from a filter's geometry to the combined one
    static constexpr GUID iid = "{6E00000D-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // kept and cloned, without effect; false at birth; envelopes and polygons
    virtual HRESULT get_FilterFlag(VARIANT_BOOL* flag) = 0;
    virtual HRESULT put_FilterFlag(VARIANT_BOOL flag) = 0;
};

// Projection with a datum transformation; Every shape answers both.
struct IDatumProjection : IUnknown {
    static constexpr GUID iid = "{B79B2D7E-DBC8-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT ProjectWith(ISpatialReference* target, norvTransformDirection direction, ITransformation* transformation,
                                // callers pass 0, transformation, false, 0, 0
                                VARIANT_BOOL densifyByAngle, double maximumSegment, double maximumDeviation) = 0;
};
// 7: edges densified, result simple; 0x80: heights too, where both references have a vertical system; 0x87 both
enum norvProjectionFlags : int32_t { norvProjectDensified = 7, norvProjectVertical = 0x80 };
// An HV transformation changes the heights of Z-aware shapes whatever the flags.
struct IDatumProjection2 : IDatumProjection {                              // the geometry interface that projection helpers ask for
    static constexpr GUID iid = "{134B247E-83F6-471C-9AD1-11C35312D5EF}"_guid;
    using Extends = IDatumProjection;
    // plain or "extended" projection: flags 0x80 or 7
    virtual HRESULT ProjectFlagged(ISpatialReference* target, int32_t flags) = 0;
    virtual HRESULT ProjectFlaggedWith(ISpatialReference* target, norvTransformDirection direction,
                                       ITransformation* transformation /* or null */, VARIANT_BOOL densifyByAngle, double maximumSegment,
                                       double maximumDeviation, int32_t flags) = 0;
};

struct IEnvelope : IGeometry {
    static constexpr GUID iid = "{1B077914-38C5-11D0-92D2-00805F7C28B0}"_guid;
    using Extends = IGeometry;
    virtual HRESULT QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) = 0;
    // swapped ends are put right; any NaN makes it empty
    virtual HRESULT PutCoords(double xmin, double ymin, double xmax, double ymax) = 0;
    virtual HRESULT QueryWKSEnvelope(WKSEnvelope* box) = 0;
    // Setters of single numbers and corners store them as they come: callers set one after another, also on an empty envelope, which stays
    // empty until all four are there.
    virtual HRESULT get_XMin(double* value) = 0;    virtual HRESULT put_XMin(double value) = 0;
    virtual HRESULT get_YMin(double* value) = 0;    virtual HRESULT put_YMin(double value) = 0;
    virtual HRESULT get_XMax(double* value) = 0;    virtual HRESULT put_XMax(double value) = 0;
    virtual HRESULT get_YMax(double* value) = 0;    virtual HRESULT put_YMax(double value) = 0;
    virtual HRESULT get_Width(double* width) = 0;   virtual HRESULT get_Height(double* height) = 0;      // NaN when empty
    virtual HRESULT get_LowerLeft(IPoint** corner) = 0;    virtual HRESULT put_LowerLeft(IPoint* corner) = 0;
    // both corners at one point: a zero-size envelope
    virtual HRESULT get_UpperRight(IPoint** corner) = 0;   virtual HRESULT put_UpperRight(IPoint* corner) = 0;
    virtual HRESULT Union(IEnvelope* other) = 0;
    virtual HRESULT Intersect(IEnvelope* other) = 0;
    // false: every side moves out by dx or dy; true: width and height are multiplied about the centre
    virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
    virtual HRESULT Move(double dx, double dy) = 0;
    virtual HRESULT ProjectOutline(double maximumDeviation, int32_t segmentsPerSide, ISpatialReference* target,
                                   norvTransformDirection direction, ITransformation* transformation, IGeometryCollection** parts) = 0;
                                   // callers pass 0.0, 100, target, 0, null. New parts in target units, each with an area; the envelope
                                   // stays as it is. A null or unknown target: the outline unprojected
};

struct IPoint : IGeometry {
    static constexpr GUID iid = "{1B077915-38C5-11D0-92D2-00805F7C28B0}"_guid;
    using Extends = IGeometry;
    virtual HRESULT QueryCoords(double* x, double* y) = 0;
    virtual HRESULT PutCoords(double x, double y) = 0;                        // Z stays
    virtual HRESULT get_X(double* x) = 0;   virtual HRESULT put_X(double x) = 0;
    virtual HRESULT get_Y(double* y) = 0;   virtual HRESULT put_Y(double y) = 0;
    virtual HRESULT get_Z(double* z) = 0;   virtual HRESULT put_Z(double z) = 0;    // NaN while undefined
};

struct IPolygon : IGeometry {                                                 // a mark with the shape's operations
    static constexpr GUID iid = "{6E000001-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IGeometry;
};

// points of a multipoint, polyline, ring or polygon (all rings, closing points included); "vertex enumeration"
struct IPointCollection : IUnknown {
    static constexpr GUID iid = "{DE08A214-4FC2-11D1-834E-0000F8775BE9}"_guid;
    virtual HRESULT get_PointCount(int32_t* count) = 0;
    // a copy, with Z and the collection's reference; E_INVALIDARG past the end
    virtual HRESULT get_Point(int32_t index, IPoint** point) = 0;
    virtual HRESULT UpdatePoint(int32_t index, IPoint* point) = 0;            // replaces it, Z included
    virtual HRESULT AddPoint(IPoint* point) = 0;                              // coordinates as they are, at the end
    virtual HRESULT RemovePoints(int32_t index, int32_t count) = 0;
    virtual HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) = 0;     // in order, (x, y) pairs of 16 bytes
    // same count: parts, rings and Zs stay; another count: one part
    virtual HRESULT SetPoints(int32_t count, const WKSPoint* points) = 0;
};
struct IPointCollectionZ : IUnknown {         // the sibling with WKSPointZ records (24 bytes a point)
    static constexpr GUID iid = "{6E000002-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT QueryPointsZ(int32_t first, int32_t count, WKSPointZ* points) = 0;   // z NaN where undefined
    virtual HRESULT SetPointsZ(int32_t count, const WKSPointZ* points) = 0;   // as SetPoints; makes the shape Z-aware when a z is defined
};

struct IGeometryCollection : IUnknown {       // parts of a shape; also the domains of a transform
    static constexpr GUID iid = "{6E000003-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_GeometryCount(int32_t* count) = 0;
    virtual HRESULT get_Geometry(int32_t index, IGeometry** part) = 0;        // live; a ring answers IGeometry, IPointCollection, IArea
    virtual HRESULT AddGeometry(IGeometry* part) = 0;
};
struct ISegmentCollection : IUnknown {        // over all rings; each ring closed by its own segments
    static constexpr GUID iid = "{6E000004-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_SegmentCount(int32_t* count) = 0;                     // 4 for a rectangle
    virtual HRESULT get_Segment(int32_t index, ISegment** segment) = 0;
};
struct ISegment : IUnknown {                  // a straight edge
    static constexpr GUID iid = "{6E000005-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT QueryStart(IPoint* start) = 0;                            // start point and end point, copied into the caller's points
    virtual HRESULT QueryEnd(IPoint* end) = 0;
};

struct IArea : IUnknown {                     // envelopes, rings, polygons
    static constexpr GUID iid = "{6E000006-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // map units squared; outer rings positive, holes subtract; 0 when empty
    virtual HRESULT get_Area(double* area) = 0;
    virtual HRESULT get_Centroid(IPoint** centroid) = 0;                      // in the shape's reference
};
struct IRelationalTest : IUnknown {           // envelopes and polygons
    static constexpr GUID iid = "{6E000007-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // a point or a shape; the border counts as inside; both in one reference
    virtual HRESULT Contains(IGeometry* other, VARIANT_BOOL* contained) = 0;
};
struct IGeometryTopology : IUnknown {         // envelopes and polygons
    static constexpr GUID iid = "{1B077911-38C5-11D0-92D2-00805F7C28B0}"_guid;
    virtual HRESULT get_IsSimple(VARIANT_BOOL* simple) = 0;                   // tests
    virtual HRESULT get_IsKnownSimple(VARIANT_BOOL* known) = 0;               // remembered; any change of points clears it
    // S_OK exactly when the shape is usable afterwards (self-crossing rings mended), S_FALSE when nothing is left
    virtual HRESULT Simplify() = 0;
    // 4 = two-dimensional; a new, possibly empty polygon in this shape's reference
    virtual HRESULT Intersect(IGeometry* other, int32_t dimension, IGeometry** result) = 0;
};
struct IRectangleShape : IUnknown {           // polygons
    static constexpr GUID iid = "{B3FE6B20-4FC2-11D1-834E-0000F8775BE9}"_guid;
    // one ring of 5 points; keeps the polygon's own reference, takes the box's when it has none
    virtual HRESULT SetRectangle(IEnvelope* box) = 0;
};
struct IDensify : IUnknown {                  // polygons and polylines
    static constexpr GUID iid = "{4AFF82E0-F984-11D1-BCA7-0000F875BCCE}"_guid;
    // splits each side evenly; deviation 0 = not tested; a length not above 0 changes nothing
    virtual HRESULT Densify(double maximumSegmentLength, double maximumDeviation) = 0;
};
struct IZAwareGeometry : IUnknown {           // whether heights count; all shapes
    static constexpr GUID iid = "{EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D}"_guid;
    virtual HRESULT get_ZAware(VARIANT_BOOL* aware) = 0;
    virtual HRESULT put_ZAware(VARIANT_BOOL aware) = 0;                       // true leaves new Zs undefined (NaN)
    virtual HRESULT get_ZSimple(VARIANT_BOOL* simple) = 0;                    // all Zs defined
    virtual HRESULT DropZs() = 0;                                             // Zs become NaN
};
struct IZOperations : IUnknown {              // multipoints, polylines, polygons (not points, not envelopes)
    static constexpr GUID iid = "{6E000008-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT SetConstantZ(double z) = 0;                               // every Z
    // fills missing Zs between two end heights
    virtual HRESULT FillZsBetween(double first, double last) = 0;
    virtual HRESULT FillMissingZs(double z) = 0;                              // only undefined ones
};

struct IGeometryArray : IUnknown {
    static constexpr GUID iid = "{6E000009-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT Add(IGeometry* geometry) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IGeometry** geometry) = 0;
};
struct IImageFeaturePoint : IUnknown {
    static constexpr GUID iid = "{313B1AC4-D7EB-4994-BEBE-BD1AE67F8947}"_guid;
    virtual HRESULT get_Point(IPoint** point) = 0;          virtual HRESULT putref_Point(IPoint* point) = 0;       // held, not copied
    virtual HRESULT get_Attribute(VARIANT* value) = 0;      virtual HRESULT put_Attribute(VARIANT value) = 0;      // copied unchanged
};

// IEnvelope, IArea, IRelationalTest, IGeometryTopology, IFilterFlag; not IPointCollection: "is it an envelope" decides
// how it is densified
inline constexpr GUID CLSID_Envelope = "{30707212-52D5-11D0-A8F2-00608C85EDE5}"_guid;
inline constexpr GUID CLSID_Point = "{00A5CB41-52DA-11D0-A8F2-00608C85EDE5}"_guid;   // IPoint
// IGeometry, IPointCollection, IPointCollectionZ, IZOperations; "point set", "point-collection geometry"
inline constexpr GUID CLSID_Multipoint = "{00A5CB40-52DA-11D0-A8F2-00608C85EDE5}"_guid;
// IPolygon, both point collections, IGeometryCollection, ISegmentCollection, IArea, IRelationalTest, IGeometryTopology, IRectangleShape,
// IDensify, IZOperations, IFilterFlag
inline constexpr GUID CLSID_Polygon = "{00A5CB42-52DA-11D0-A8F2-00608C85EDE5}"_guid;
// as the polygon without area, relation and rectangle
inline constexpr GUID CLSID_Polyline = "{6E000101-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_GeometryArray = "{664ABF52-70E1-469F-AAD3-5A7C2505528E}"_guid;   // IGeometryArray; empty; persistable
inline constexpr GUID CLSID_ImageFeaturePoint = "{A5C64D18-A64A-4CF5-9AA2-F6925B291DDD}"_guid;   // IImageFeaturePoint; no point, VT_EMPTY

struct IPointProjector : IUnknown {  // projects plain points in one call
    static constexpr GUID iid = "{6E00000A-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT Project(int32_t count, WKSPoint* points, ISpatialReference* from, ISpatialReference* to, int32_t* projected,
                            norvTransformDirection direction, ITransformation* transformation, int32_t flags, VARIANT_BOOL densify) = 0;
                            // in place; callers pass 0, null, 4, false. projected counts those that succeeded; the others become NaN; still
                            // S_OK
};
struct IShapePreservingProjector : IUnknown {
    static constexpr GUID iid = "{6E00000B-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT Define(ISpatialReference* from, ISpatialReference* to) = 0;
    // edges densified so that they follow their true course; only exactly S_OK counts
    virtual HRESULT Project(IGeometry* geometry, ITransformation* transformation, IGeometry** result) = 0;
};
struct IPlaceholderTest : IUnknown {  // tells extents that only stand for "none"
    static constexpr GUID iid = "{6E00000C-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // asked about an extent's (xmin, ymax), then its (width, height). S_OK: a placeholder, not usable as extent or domain
    virtual HRESULT Test(double x, double y, VARIANT_BOOL* placeholder) = 0;
// (a number not finite or beyond 1e15); else S_FALSE. The out-parameter may be null
};
inline constexpr GUID CLSID_PointProjector = "{6E000102-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_ShapePreservingProjector = "{6E000103-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_PlaceholderTest = "{6E000104-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// Shorthands, for library and tests alike; empty when the factory fails.
ComPtr<IEnvelope> makeEnvelope(double xmin, double ymin, double xmax, double ymax, ISpatialReference* reference = nullptr);
ComPtr<IPoint>    makePoint(double x, double y, ISpatialReference* reference = nullptr);

}
