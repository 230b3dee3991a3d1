#pragma once
#include <functional>
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IGeodataXform : IUnknown {
    static constexpr GUID iid = "{5E6CF525-4E74-419B-946F-7DA9BFDF815D}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;      // of map space; live; S_OK also when empty
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;    // null allowed
    // where the transform is valid; S_OK and null = everywhere
    virtual HRESULT get_Domains(IGeometryCollection** domains) = 0;
    virtual HRESULT get_IsIdentity(VARIANT_BOOL* identity) = 0;                   // true = reads may bypass the transform
    virtual HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) = 0;
    // extent may be null; 0 and 0 when nowhere possible; always S_OK
    virtual HRESULT TransformCellsize(norvTransformDirection direction, double* width, double* height, IEnvelope* extent) = 0;
    // null gives S_OK; the envelope takes the reference of its new space
    virtual HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) = 0;
    // null or empty gives S_FALSE; same for the reference
    virtual HRESULT TransformPoints(norvTransformDirection direction, IPointCollection* points) = 0;
};
struct IGeodataXform2 : IUnknown {                // sensor models, chains, wrappers
    static constexpr GUID iid = "{A079EE4B-9E92-40CE-B83D-6BD811E33A1C}"_guid;
    // S_OK only when all points were transformed; S_FALSE for none
    virtual HRESULT Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
    virtual HRESULT Transform3DPoints(norvTransformDirection direction, IPointCollection* points) = 0;
    virtual HRESULT ComputeFootprint(norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) = 0;
    // height of the attached elevation model; S_FALSE, with z left alone or -9999.0, where there is none
    virtual HRESULT GetZ(double x, double y, double* z) = 0;
    virtual HRESULT Simplify(IGeodataXform** simpler) = 0;        // itself when nothing simpler exists
};
struct IRasterXform : IUnknown {  // what sensor models need before they move points: area, elevations
    static constexpr GUID iid = "{6E000020-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_FullExtent(IEnvelope** extent) = 0;
    virtual HRESULT put_FullExtent(IEnvelope* extent) = 0;
    virtual HRESULT Prepare(int32_t option, double cellWidth, double cellHeight, IEnvelope* area) = 0;
    virtual HRESULT Finish() = 0;
    virtual HRESULT Prepared(int32_t option, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) = 0;
    virtual HRESULT get_ApplyDEM(VARIANT_BOOL* apply) = 0;
    virtual HRESULT put_ApplyDEM(VARIANT_BOOL apply) = 0;         // false: heights are the constant Z, exactly
};
struct IRasterXform2 : IRasterXform {
    static constexpr GUID iid = "{6E000021-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IRasterXform;
    virtual HRESULT get_Rigorious(VARIANT_BOOL* rigorous) = 0;    // always -1
    virtual HRESULT put_Rigorious(VARIANT_BOOL rigorous) = 0;     // S_FALSE
};
struct IRasterXform3 : IRasterXform2 {
    static constexpr GUID iid = "{6E000022-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IRasterXform2;
    virtual HRESULT QueryLongitudeExtent(double* west, double* east) = 0;    // E_NOTIMPL, both
    virtual HRESULT PutLongitudeExtent(double west, double east) = 0;
};
struct ISensorXform : IUnknown {
    static constexpr GUID iid = "{4FC73B78-D994-457A-90EE-A6D0015B6548}"_guid;
    // elevation where no DEM applies
    virtual HRESULT get_ConstantZ(double* z) = 0;                 virtual HRESULT put_ConstantZ(double z) = 0;
    virtual HRESULT get_ZFactor(double* factor) = 0;              virtual HRESULT put_ZFactor(double factor) = 0;
    // after the factor
    virtual HRESULT get_ZOffset(double* offset) = 0;              virtual HRESULT put_ZOffset(double offset) = 0;
    // null removes it
    virtual HRESULT get_DEM(IRaster** dem) = 0;                   virtual HRESULT putref_DEM(IRaster* dem) = 0;
    virtual HRESULT get_RequireDEM(VARIANT_BOOL* required) = 0;   virtual HRESULT put_RequireDEM(VARIANT_BOOL required) = 0;
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) = 0;  virtual HRESULT put_CorrectGeoid(VARIANT_BOOL correct) = 0;
};
struct ISensorXform2 : ISensorXform {
    static constexpr GUID iid = "{6E000023-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = ISensorXform;
    virtual HRESULT get_MinimumZ(double* z) = 0;   virtual HRESULT put_MinimumZ(double z) = 0;
    virtual HRESULT get_MaximumZ(double* z) = 0;   virtual HRESULT put_MaximumZ(double z) = 0;
    virtual HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) = 0;
    // (u, v, height) to ground at that height, elevation model off; z NaN or -9999.0: height looked up
    virtual HRESULT ImageToMap(int32_t count, WKSPointZ* points) = 0;
    // ground to (u, v); z comes back as the height used; anything but S_OK = failed
    virtual HRESULT MapToImage(int32_t count, WKSPointZ* points) = 0;
    virtual HRESULT GetNearestZ(double x, double y, double* z) = 0;
    virtual HRESULT Resect(IPointCollection* image, IPointCollection* map) = 0;   // E_NOTIMPL
};
struct IGeodataXformInfo : IUnknown {             // naming of a transform; every class below answers it
    static constexpr GUID iid = "{6386EE5E-7835-4DB4-9C06-B81D44772C04}"_guid;
    // empty at birth. "ADJUSTMENT…" (any case) marks an adjustment, "MS_BAND_ALIGNMENT" a band alignment
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
};
struct IGeodataXformApproximation : IUnknown {    // stored settings; boolean getters allow null and answer S_OK for true, S_FALSE for false
    static constexpr GUID iid = "{6E000024-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // E_INVALIDARG unless above 0
    virtual HRESULT put_Tolerance(double tolerance) = 0;                 virtual HRESULT get_Tolerance(double* tolerance) = 0;
    // the same
    virtual HRESULT put_GridSize(int32_t size) = 0;                      virtual HRESULT get_GridSize(int32_t* size) = 0;
    virtual HRESULT put_RecalculateTolerance(VARIANT_BOOL again) = 0;    virtual HRESULT get_RecalculateTolerance(VARIANT_BOOL* again) = 0;
    virtual HRESULT get_Approximation(VARIANT_BOOL* allowed) = 0;        virtual HRESULT put_Approximation(VARIANT_BOOL allowed) = 0;
};

// A mark: such a transform counts as missing, and a search through bands stops at it.
struct IIdentityXform : IUnknown {
    // without a spatial reference it is not stored
    static constexpr GUID iid = "{476EA691-0668-4A2D-B575-9B1FA74455E4}"_guid;
};
// A mark of transforms between two references; its own comes from IGeodataXform.
struct IProjectionXform : IUnknown {
    static constexpr GUID iid = "{64F70678-9CC7-48DB-ACD1-FAA7E9E8E5C7}"_guid;
};
struct IProjectionXformSettings : IUnknown {      // with every IProjectionXform
    static constexpr GUID iid = "{71ABCACF-B2AC-4074-A99B-F6AE0264F293}"_guid;
    // TRUE before an existing step gets another target; the native reference stays
    virtual HRESULT put_Relabelled(VARIANT_BOOL relabelled) = 0;
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;      // that points have before this step
    virtual HRESULT putref_NativeSpatialReference(ISpatialReference* reference) = 0;    // set by IXformChain::Update
};

struct IPolynomialXform : IGeodataXform {         // fitted to control points; callers ask for it before IProjectiveXform
    static constexpr GUID iid = "{B8A34DB7-E73B-4A09-8815-A7B729E33504}"_guid;
    using Extends = IGeodataXform;
    // least squares, forward = source to target; order 1 to 3 needs 3, 6, 10 pairs, else E_INVALIDARG; keeps copies of the points
    virtual HRESULT DefineFromControlPoints(IPointCollection* source, IPointCollection* target, int32_t order) = 0;
    virtual HRESULT DefineFromEnvelopes(IEnvelope* source, IEnvelope* target) = 0;      // affine, order 1, no control points
    // VT_EMPTY or no array: the inverse of the other; both empty: identity. Above order 1 a missing direction moves points by Newton steps,
    // and its get_Coefficients fits them
    virtual HRESULT DefineFromCoefficients(VARIANT forward, VARIANT reverse, int32_t order) = 0;
    virtual HRESULT get_Order(int32_t* order) = 0;                                      // 1 at birth
    virtual HRESULT get_Coefficients(norvTransformDirection direction, VARIANT* coefficients) = 0;
    // either may be null; exactly S_OK when there are any: the live collections; S_FALSE and null else
    virtual HRESULT get_ControlPoints(IPointCollection** source, IPointCollection** target) = 0;
    // root mean square over the control points, in units of that direction's result; S_FALSE, untouched, without points
    virtual HRESULT get_FitError(norvTransformDirection direction, double* error) = 0;
};
// Coefficients: VT_ARRAY | VT_R8, two-dimensional, bounds n x 2 from 0, n = 3, 6, 10; element [i][0] is term i of x, [i][1] of y. In memory
// all x terms come first, then all y terms: c0..c5 with x' = c0 + c1 x + c2 y, y' = c3 + c4 x + c5 y. Terms: 1, x, y, x², xy, y², x³, x²y,
// xy², y³. A one-dimensional array of 2n values in memory order is taken too. DefineFromControlPoints, here and below: the arguments may be
// the transform's own live collections. Fit centred, scaled coordinates (map coordinates reach 1e7). Takes over the targets' reference when
// they have a known one. A direction without a solution (heights given as both target coordinates) is no failure before it is used.

struct IProjectiveXform : IGeodataXform {         // a homography, fitted to control points
    static constexpr GUID iid = "{6E000030-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IGeodataXform;
    // homography by least squares, at least 4 pairs
    virtual HRESULT DefineFromControlPoints(IPointCollection* source, IPointCollection* target) = 0;
    virtual HRESULT get_ControlPoints(IPointCollection** source, IPointCollection** target) = 0;       // as above
    virtual HRESULT get_Coefficients(norvTransformDirection direction, VARIANT* coefficients) = 0;     // 8 doubles h0..h7, one-dimensional:
    // x' = (h0 x + h1 y + h2)/(h6 x + h7 y + 1), y' = (h3 x + h4 y + h5)/(h6 x + h7 y + 1)
    virtual HRESULT put_Coefficients(norvTransformDirection direction, VARIANT coefficients) = 0;
    virtual HRESULT get_FitError(norvTransformDirection direction, double* error) = 0;
};

struct ITransformationXform : IUnknown {
    static constexpr GUID iid = "{E6924FCB-4067-491B-A731-C175917A4AF7}"_guid;
    virtual HRESULT putref_Transformation(ITransformation* transformation) = 0;
    virtual HRESULT get_Transformation(ITransformation** transformation) = 0;
};

// IIdentityXform: carries only a spatial reference; IsIdentity true; one for every new raster: cheap
inline constexpr GUID CLSID_IdentityXform = "{C4709A2E-299E-4609-9904-6C595319B30F}"_guid;
// IProjectionXform: forward projects from the native into its own reference; IsIdentity when they are equal, vertical systems aside.
// Answers ITransformationHolder too: projects with that set's datum transformation where it has one; not stored.
inline constexpr GUID CLSID_ProjectionXform = "{6E000130-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// identity of order 1 at birth
inline constexpr GUID CLSID_PolynomialXform = "{B3CAA849-5523-4490-AA2D-780ACA41E1DD}"_guid;
inline constexpr GUID CLSID_ProjectiveXform = "{6E000131-1FB0-492E-BAB1-4151B6C88A8C}"_guid;   // identity at birth
// Applies a plane transformation. A dataset's affine pixel transform is one, holding a polynomial: chains know it by this class.
inline constexpr GUID CLSID_TransformationXform = "{067C3B10-6091-4804-82AB-1E066F3151A6}"_guid;

struct IXformChain : IGeodataXform {  // transforms that follow one another
    static constexpr GUID iid = "{17AC03FF-547D-4714-AF19-C474E1F1C153}"_guid;
    using Extends = IGeodataXform;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Item(int32_t index, IGeodataXform** xform) = 0;       // live, from 0; the first acts on image space
    // tells whether a pixel transform leads the chain
    virtual HRESULT get_First(IGeodataXform** xform) = 0;
    // a projection step found here is relabelled instead of appending another
    virtual HRESULT get_Last(IGeodataXform** xform) = 0;
    virtual HRESULT Append(IGeodataXform* xform) = 0;                         // held, not copied
    virtual HRESULT Insert(int32_t index, IGeodataXform* xform) = 0;
    virtual HRESULT Replace(int32_t index, IGeodataXform* xform) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    // after a projection step was appended: each projection step learns the reference of the step before it
    virtual HRESULT Update() = 0;
};
struct IXformWrapper : IGeodataXform {  // lets another transform do its work
    static constexpr GUID iid = "{59B8596F-2C6A-4DFD-BB63-D413B4703851}"_guid;
    using Extends = IGeodataXform;
    virtual HRESULT putref_Xform(IGeodataXform* inner) = 0;
    virtual HRESULT get_Xform(IGeodataXform** inner) = 0;                     // live; S_OK and null when empty
};
inline constexpr GUID CLSID_XformChain = "{44923EBB-D988-4847-9B29-11AA8E6E132C}"_guid;   // empty
inline constexpr GUID CLSID_XformWrapper = "{C072EAE6-F85D-470F-ABB5-7CAD9657D16A}"_guid;   // empty

struct IXform3D : IUnknown {  // moves image points to the ground, heights included
    static constexpr GUID iid = "{A17ED9EB-23D8-48B4-8F05-A6E55BDFFED7}"_guid;
    // option 0; image points become ground points with their height
    virtual HRESULT Transform(IGeodataXform* xform, int32_t option, int32_t count, WKSPointZ* points) = 0;
};
struct IControlPointGenerator : IUnknown {
    static constexpr GUID iid = "{756E0ADA-7C43-4FA8-92BA-A262BA8DBF51}"_guid;
    virtual HRESULT Sample(IGeodataXform* xform, IEnvelope* mapExtent, int32_t count, IPointCollection* imagePoints,
                           IPointCollection* mapPoints) = 0;
    // callers pass 9: a grid of 3 x 3 over the map extent and its image points by the reverse
    // transform, appended pair by pair; a failing transform is returned
};
// answers both; no state
inline constexpr GUID CLSID_Xform3D = "{001A7AAD-3ACF-4D06-86FB-F9F0E7ED2016}"_guid;

// What every transform needs once it can move an array of points. The plain transforms and the library's BasicXform use the same functions.
using MovePoints = std::function<HRESULT(int32_t count, WKSPoint* points)>;
HRESULT transformPoints(const MovePoints& move, IPointCollection* points, ISpatialReference* resultReference);
HRESULT transformCorners(const MovePoints& move, IEnvelope* extent, ISpatialReference* resultReference);   // box of the four corners
// both sizes times the square root of the area ratio
HRESULT transformCellsizeAt(const MovePoints& move, double x, double y, double* width, double* height);
HRESULT transformCellsize(const MovePoints& move, IEnvelope* extent, double* width, double* height);      // centre, then corners
HRESULT transformFootprint(IGeodataXform2* xform, norvTransformDirection direction, IGeometry* geometry, int32_t segments,
                           IGeometry** footprint);
// an envelope becomes a polygon with edges of at most perimeter / segments; vertices go
// through Transform3DPoints; a result that cannot be simplified becomes its box

}
