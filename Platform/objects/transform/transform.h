#pragma once
#include <functional>
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

// Transforms points from the native space of a dataset (IGeoDataset2) to map coordinates (forward), and back (reverse).
struct IGeodataXform : IUnknown {
    static constexpr GUID iid = "{5E6CF525-4E74-419B-946F-7DA9BFDF815D}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;  // of the map; the live object; null and S_OK if there is none
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;  // may be null
    // Where the transform is valid. Null and S_OK: everywhere.
    virtual HRESULT get_Domains(IGeometryCollection** domains) = 0;
    virtual HRESULT get_IsIdentity(VARIANT_BOOL* identity) = 0;  // true: reading may skip the transform
    // In place. Points that cannot be transformed become NaN. E_FAIL, with all points unchanged, if a projection or sensor model can
    // transform none of them, or if the iterative inverse of a polynomial fails for one.
    virtual HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) = 0;
    // Transforms the size of a cell at the centre of the extent, or at (0, 0) if extent is null. width and height become 0 if the new size
    // cannot be determined, still with S_OK.
    virtual HRESULT TransformCellsize(norvTransformDirection direction, double* width, double* height, IEnvelope* extent) = 0;
    // In place. The envelope gets the reference of its new space. S_OK for null.
    virtual HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) = 0;
    // The points get the reference of their new space. S_FALSE for null or no points.
    virtual HRESULT TransformPoints(norvTransformDirection direction, IPointCollection* points) = 0;
};
// Transforms that depend on heights: sensor models, and chains and wrappers, which may contain one.
struct IGeodataXform2 : IUnknown {
    static constexpr GUID iid = "{A079EE4B-9E92-40CE-B83D-6BD811E33A1C}"_guid;
    // Sensor models return S_OK only if all points were transformed. S_FALSE without points.
    virtual HRESULT Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
    virtual HRESULT Transform3DPoints(norvTransformDirection direction, IPointCollection* points) = 0;
    virtual HRESULT ComputeFootprint(norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) = 0;
    // The height that a sensor model uses for the point: from its elevation raster or, without one, the constant Z. S_FALSE if the raster
    // has no value there (z is -9999), or without a sensor model (z is unchanged).
    virtual HRESULT GetZ(double x, double y, double* z) = 0;
    virtual HRESULT Simplify(IGeodataXform** simpler) = 0;  // the only member of a chain or wrapper, simplified; otherwise this transform
};
// Reads the heights of an area at once, before many points are transformed. Without Prepare, each height is read separately.
struct IRasterXform : IUnknown {
    static constexpr GUID iid = "{6E000020-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_FullExtent(IEnvelope** extent) = 0;       // does nothing
    virtual HRESULT put_FullExtent(IEnvelope* extent) = 0;        // does nothing
    // Reads the heights of the area for cells of this size; 0: the cell size of the elevation raster. option is ignored.
    virtual HRESULT Prepare(int32_t option, double cellWidth, double cellHeight, IEnvelope* area) = 0;
    virtual HRESULT Finish() = 0;                                 // releases the heights
    // S_FALSE and false if heights of the area must still be read.
    virtual HRESULT Prepared(int32_t option, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) = 0;
    virtual HRESULT get_ApplyDEM(VARIANT_BOOL* apply) = 0;
    virtual HRESULT put_ApplyDEM(VARIANT_BOOL apply) = 0;         // false: points are transformed at exactly the constant Z
};
// Kept for other programs; has no effect.
struct IRasterXform2 : IRasterXform {
    static constexpr GUID iid = "{6E000021-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IRasterXform;
    virtual HRESULT get_Rigorious(VARIANT_BOOL* rigorous) = 0;  // always true
    virtual HRESULT put_Rigorious(VARIANT_BOOL rigorous) = 0;  // has no effect
};
// The longitudes for which a transform is valid. The transforms of this library do not know them.
struct IRasterXform3 : IRasterXform2 {
    static constexpr GUID iid = "{6E000022-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IRasterXform2;
    virtual HRESULT QueryLongitudeExtent(double* west, double* east) = 0;  // E_NOTIMPL
    virtual HRESULT PutLongitudeExtent(double west, double east) = 0;  // E_NOTIMPL
};
// The heights that a sensor model uses: an elevation raster, or one constant height.
struct ISensorXform : IUnknown {
    static constexpr GUID iid = "{4FC73B78-D994-457A-90EE-A6D0015B6548}"_guid;
    // used where no raster provides a height
    virtual HRESULT get_ConstantZ(double* z) = 0;                 virtual HRESULT put_ConstantZ(double z) = 0;
    virtual HRESULT get_ZFactor(double* factor) = 0;              virtual HRESULT put_ZFactor(double factor) = 0;
    // added after applying the factor
    virtual HRESULT get_ZOffset(double* offset) = 0;              virtual HRESULT put_ZOffset(double offset) = 0;
    // null removes it
    virtual HRESULT get_DEM(IRaster** dem) = 0;                   virtual HRESULT putref_DEM(IRaster* dem) = 0;
    // true: without an elevation raster the transform is treated as the identity; false by default
    virtual HRESULT get_RequireDEM(VARIANT_BOOL* required) = 0;   virtual HRESULT put_RequireDEM(VARIANT_BOOL required) = 0;
    // true: heights are above mean sea level, and the geoid height is added; with ApplyDEM off the constant Z is used as it is. True by
    // default, but false for a FrameXform: its camera and the ground have one height system.
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) = 0;  virtual HRESULT put_CorrectGeoid(VARIANT_BOOL correct) = 0;
};
// The range of heights, and transforms of points with their own heights.
struct ISensorXform2 : ISensorXform {
    static constexpr GUID iid = "{6E000023-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = ISensorXform;
    virtual HRESULT get_MinimumZ(double* z) = 0;   virtual HRESULT put_MinimumZ(double z) = 0;
    virtual HRESULT get_MaximumZ(double* z) = 0;   virtual HRESULT put_MaximumZ(double z) = 0;
    // Sets MinimumZ and MaximumZ from the elevation raster. S_FALSE if it has no heights in the area. A constant Z of 0 outside this range
    // is replaced by the mean height.
    virtual HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) = 0;
    // Image to ground coordinates at height z. NaN or -9999: the height is looked up. Points that cannot be transformed become NaN, with
    // S_OK.
    virtual HRESULT ImageToMap(int32_t count, WKSPointZ* points) = 0;
    // Ground to image coordinates. z receives the height that was used.
    virtual HRESULT MapToImage(int32_t count, WKSPointZ* points) = 0;
    virtual HRESULT GetNearestZ(double x, double y, double* z) = 0;               // like GetZ, but searches nearby if there is no height
    virtual HRESULT Resect(IPointCollection* image, IPointCollection* map) = 0;   // E_NOTIMPL
};
// The name of a transform. Every transform implements it.
struct IGeodataXformInfo : IUnknown {
    static constexpr GUID iid = "{6386EE5E-7835-4DB4-9C06-B81D44772C04}"_guid;
    // Empty by default. "ADJUSTMENT…" (case-insensitive) identifies an adjustment, "MS_BAND_ALIGNMENT" the alignment of a band.
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
};
// Settings that sensor models store; not used by this library. The getters of flags accept null, and return S_OK for true, S_FALSE for
// false.
struct IGeodataXformApproximation : IUnknown {
    static constexpr GUID iid = "{6E000024-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // E_INVALIDARG unless above 0
    virtual HRESULT put_Tolerance(double tolerance) = 0;                 virtual HRESULT get_Tolerance(double* tolerance) = 0;
    // E_INVALIDARG unless above 0
    virtual HRESULT put_GridSize(int32_t size) = 0;                      virtual HRESULT get_GridSize(int32_t* size) = 0;
    virtual HRESULT put_RecalculateTolerance(VARIANT_BOOL again) = 0;    virtual HRESULT get_RecalculateTolerance(VARIANT_BOOL* again) = 0;
    virtual HRESULT get_Approximation(VARIANT_BOOL* allowed) = 0;        virtual HRESULT put_Approximation(VARIANT_BOOL allowed) = 0;
};

// A marker interface of identity transforms. Rasters use the first transform of their bands, but skip an identity without a known
// spatial reference. Geodatabases store an identity only with a spatial reference.
struct IIdentityXform : IUnknown {
    static constexpr GUID iid = "{476EA691-0668-4A2D-B575-9B1FA74455E4}"_guid;
};
// A marker interface of transforms between two spatial references; get_SpatialReference returns the target.
struct IProjectionXform : IUnknown {
    static constexpr GUID iid = "{64F70678-9CC7-48DB-ACD1-FAA7E9E8E5C7}"_guid;
};
// The source reference of an IProjectionXform.
struct IProjectionXformSettings : IUnknown {
    static constexpr GUID iid = "{71ABCACF-B2AC-4074-A99B-F6AE0264F293}"_guid;
    // has no effect
    virtual HRESULT put_Relabelled(VARIANT_BOOL relabelled) = 0;
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;  // of the points before this transform
    virtual HRESULT putref_NativeSpatialReference(ISpatialReference* reference) = 0;  // IXformChain::Update sets it
};

// A polynomial that is fitted to control points. It uses the reference of its target points if that is known. If a direction has no
// solution, defining the polynomial succeeds, but transforming in that direction fails.
// Coefficients are VT_ARRAY | VT_R8 with two dimensions, each from 0: element [i][0] is term i of x, [i][1] that of y. The 3, 6 or 10 terms
// are 1, x, y, x², xy, y², x³, x²y, xy², y³. An array of one dimension is accepted, too: all terms of x, then all of y.
struct IPolynomialXform : IGeodataXform {
    static constexpr GUID iid = "{B8A34DB7-E73B-4A09-8815-A7B729E33504}"_guid;
    using Extends = IGeodataXform;
    // Forward transforms source to target. Orders 1 to 3 require at least 3, 6 or 10 pairs, otherwise E_INVALIDARG. Copies the points.
    virtual HRESULT DefineFromControlPoints(IPointCollection* source, IPointCollection* target, int32_t order) = 0;
    virtual HRESULT DefineFromEnvelopes(IEnvelope* source, IEnvelope* target) = 0;  // order 1, without control points
    // A direction given as VT_EMPTY, or as any value that is not an array, is the inverse of the other one. If neither is an array, the
    // transform is the identity. Above order 1, the inverse is computed iteratively, and get_Coefficients approximates it by fitted
    // coefficients.
    virtual HRESULT DefineFromCoefficients(VARIANT forward, VARIANT reverse, int32_t order) = 0;
    virtual HRESULT get_Order(int32_t* order) = 0;  // 1 by default
    virtual HRESULT get_Coefficients(norvTransformDirection direction, VARIANT* coefficients) = 0;  // as described above
    // The live collections; either pointer may be null. Null and S_FALSE without control points.
    virtual HRESULT get_ControlPoints(IPointCollection** source, IPointCollection** target) = 0;
    // Root mean square error at the control points, in the units of the transformed points. S_FALSE without points.
    virtual HRESULT get_FitError(norvTransformDirection direction, double* error) = 0;
    // Makes the transform pass through the control points in both directions, and interpolates smoothly between them; order, coefficients
    // and points are unchanged. S_FALSE, and the transform remains a plain polynomial, unless its order is above 1 and the points fill a
    // grid of 4 by 4 or more without folds. A new definition makes it a plain polynomial again.
    virtual HRESULT PassThroughControlPoints() = 0;
};
// A projective transform from one plane to another, fitted to control points. References and missing solutions are handled as by
// IPolynomialXform.
struct IProjectiveXform : IGeodataXform {
    static constexpr GUID iid = "{6E000030-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IGeodataXform;
    // least squares; at least 4 pairs
    virtual HRESULT DefineFromControlPoints(IPointCollection* source, IPointCollection* target) = 0;
    virtual HRESULT get_ControlPoints(IPointCollection** source, IPointCollection** target) = 0;  // as IPolynomialXform's
    // 8 numbers h0 to h7 in one dimension: x' = (h0 x + h1 y + h2) / (h6 x + h7 y + 1), y' = (h3 x + h4 y + h5) / (h6 x + h7 y + 1).
    virtual HRESULT get_Coefficients(norvTransformDirection direction, VARIANT* coefficients) = 0;
    virtual HRESULT put_Coefficients(norvTransformDirection direction, VARIANT coefficients) = 0;
    virtual HRESULT get_FitError(norvTransformDirection direction, double* error) = 0;
};

// A transform that applies an ITransformation.
struct ITransformationXform : IUnknown {
    static constexpr GUID iid = "{E6924FCB-4067-491B-A731-C175917A4AF7}"_guid;
    virtual HRESULT putref_Transformation(ITransformation* transformation) = 0;
    virtual HRESULT get_Transformation(ITransformation** transformation) = 0;
};

// The identity. Implements IIdentityXform.
inline constexpr GUID CLSID_IdentityXform = "{C4709A2E-299E-4609-9904-6C595319B30F}"_guid;
// Projects from its native reference to its own; the identity if these are equal, ignoring vertical systems. Implements IProjectionXform,
// IProjectionXformSettings and ITransformationHolder: uses the datum transformations that are set there, but does not save them.
inline constexpr GUID CLSID_ProjectionXform = "{6E000130-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// initially the identity, of order 1
inline constexpr GUID CLSID_PolynomialXform = "{B3CAA849-5523-4490-AA2D-780ACA41E1DD}"_guid;
inline constexpr GUID CLSID_ProjectiveXform = "{6E000131-1FB0-492E-BAB1-4151B6C88A8C}"_guid;  // initially the identity
// Implements ITransformationXform. The transform of a dataset may be of this class, and contain an IPolynomialXform.
inline constexpr GUID CLSID_TransformationXform = "{067C3B10-6091-4804-82AB-1E066F3151A6}"_guid;

// A sequence of transforms: forward from the first to the last.
struct IXformChain : IGeodataXform {
    static constexpr GUID iid = "{17AC03FF-547D-4714-AF19-C474E1F1C153}"_guid;
    using Extends = IGeodataXform;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Item(int32_t index, IGeodataXform** xform) = 0;  // the live member
    virtual HRESULT get_First(IGeodataXform** xform) = 0;
    virtual HRESULT get_Last(IGeodataXform** xform) = 0;
    virtual HRESULT Append(IGeodataXform* xform) = 0;  // the object itself, not a copy
    virtual HRESULT Insert(int32_t index, IGeodataXform* xform) = 0;
    virtual HRESULT Replace(int32_t index, IGeodataXform* xform) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    // Needed after a projection was added: sets the native reference of each projection to the reference of the member before it.
    virtual HRESULT Update() = 0;
};
// Delegates to another transform, which can be replaced.
struct IXformWrapper : IGeodataXform {
    static constexpr GUID iid = "{59B8596F-2C6A-4DFD-BB63-D413B4703851}"_guid;
    using Extends = IGeodataXform;
    virtual HRESULT putref_Xform(IGeodataXform* inner) = 0;
    virtual HRESULT get_Xform(IGeodataXform** inner) = 0;  // the live object; null and S_OK when there is none
};
inline constexpr GUID CLSID_XformChain = "{44923EBB-D988-4847-9B29-11AA8E6E132C}"_guid;  // initially empty
inline constexpr GUID CLSID_XformWrapper = "{C072EAE6-F85D-470F-ABB5-7CAD9657D16A}"_guid;  // initially empty

// Transforms image to ground coordinates, including heights.
struct IXform3D : IUnknown {
    static constexpr GUID iid = "{A17ED9EB-23D8-48B4-8F05-A6E55BDFFED7}"_guid;
    // option is ignored
    virtual HRESULT Transform(IGeodataXform* xform, int32_t option, int32_t count, WKSPointZ* points) = 0;
};
// Generates control points from a transform.
struct IControlPointGenerator : IUnknown {
    static constexpr GUID iid = "{756E0ADA-7C43-4FA8-92BA-A262BA8DBF51}"_guid;
    // Appends pairs of points: a grid over the map extent, and its positions in the image. count: 9 gives 3 × 3; at least 2 × 2.
    virtual HRESULT Sample(IGeodataXform* xform, IEnvelope* mapExtent, int32_t count, IPointCollection* imagePoints,
                           IPointCollection* mapPoints) = 0;
};
// Implements IXform3D and IControlPointGenerator.
inline constexpr GUID CLSID_Xform3D = "{001A7AAD-3ACF-4D06-86FB-F9F0E7ED2016}"_guid;

// A function that transforms points in place. The next four functions apply it to point collections, extents and cell sizes.
using PointTransform = std::function<HRESULT(int32_t count, WKSPoint* points)>;
HRESULT transformPoints(const PointTransform& transform, IPointCollection* points, ISpatialReference* resultReference);
// Replaces the extent by the bounding box of its transformed corners, and of points that divide each side into `steps` parts.
HRESULT transformCorners(const PointTransform& transform, IEnvelope* extent, ISpatialReference* resultReference, int32_t steps = 1);
// Multiplies width and height by one factor: the square root of the ratio of the cell's areas after and before the transform.
HRESULT transformCellsizeAt(const PointTransform& transform, double x, double y, double* width, double* height);
// tries the centre, then the corners
HRESULT transformCellsize(const PointTransform& transform, IEnvelope* extent, double* width, double* height);
// Returns a transformed copy of the geometry. An envelope becomes a polygon, whose edges are at most perimeter / segments long before the
// transform. If simplifying the result leaves nothing, the transformed bounding box is returned.
HRESULT transformFootprint(IGeodataXform2* xform, norvTransformDirection direction, IGeometry* geometry, int32_t segments,
                           IGeometry** footprint);

}
