#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

// Makes spatial references from their codes and texts. EPSG's codes come first, then those of PROJ's other authorities; an unknown one is
// E_INVALIDARG.
struct ISpatialReferenceFactory : IUnknown {
    static constexpr GUID iid = "{6CD10B60-C4F6-11D1-BC92-0000F875BCCE}"_guid;
    virtual HRESULT CreateSpatialReference(int32_t code, ISpatialReference** reference) = 0;  // geographic or projected
    // 4326: WGS 1984. Names are those of PROJ's database: "WGS 84".
    virtual HRESULT CreateGeographicCoordinateSystem(int32_t code, IGeographicCoordinateSystem** system) = 0;
    virtual HRESULT CreateProjectedCoordinateSystem(int32_t code, IProjectedCoordinateSystem** system) = 0;
    virtual HRESULT CreateVerticalCoordinateSystem(int32_t code, IVerticalCoordinateSystem** system) = 0;  // 5773: heights above EGM96
    // text: WKT of any version, a PROJ string or an identifier such as "EPSG:n"; otherwise E_INVALIDARG. A compound system includes its
    // vertical system.
    virtual HRESULT CreateFromText(BSTR text, ISpatialReference** reference) = 0;
    // a file .prj, or prj.ywk of a grid
    virtual HRESULT CreateFromFile(BSTR path, ISpatialReference** reference) = 0;
};
// Finds the datum transformations between two spatial references, too.
struct ISpatialReferenceFactory2 : ISpatialReferenceFactory {
    static constexpr GUID iid = "{049CA1D5-CEE1-4C4D-B718-B465AA3A08F3}"_guid;
    using Extends = ISpatialReferenceFactory;
    // The best one that can be used in the extent, which may be null. With vertical it changes heights, too: an HV transformation. Null and
    // S_OK when there is none, or none is needed. direction: always forward.
    virtual HRESULT FindTransformation(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                                       ITransformation** transformation, norvTransformDirection* direction) = 0;
    // The one that FindTransformation finds, or an empty list. maximum is 0 for none; bestFirst is ignored.
    virtual HRESULT ListTransformations(int32_t maximum, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                                        int32_t bestFirst, IArray** list) = 0;
};
// The datum transformations that are used where no others are given.
struct IDefaultTransformations : IUnknown {
    static constexpr GUID iid = "{1F050200-DA7F-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Transformations(IGeoTransformationOperationSet** set) = 0;  // the live set, one for the whole process
};
// How datum transformations are chosen, for the whole process: put old values back.
struct ITransformationSettings : IUnknown {
    static constexpr GUID iid = "{D2515B2F-5946-4697-BEFF-F3271B0403C8}"_guid;
    // Whether programs may use transformations that also change heights; false by default. Stored for the whole process, but without effect
    // in this library: restore the previous value afterwards.
    virtual HRESULT get_AllowHVTransformations(VARIANT_BOOL* allow) = 0;
    virtual HRESULT put_AllowHVTransformations(VARIANT_BOOL allow) = 0;
    // vertical false: whether the geographic systems differ; true: whether both references have a vertical system, and these differ. False
    // for null and unknown references.
    virtual HRESULT IsTransformationNeeded(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to, VARIANT_BOOL* needed) = 0;
    // Whether the transformation connects the geographic systems of both references, in either direction; if vertical is true, it must also
    // change heights.
    virtual HRESULT IsTransformationApplicable(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to,
                                               ITransformation* transformation, VARIANT_BOOL* fits) = 0;
};
// Answers ISpatialReferenceFactory2, IDefaultTransformations and ITransformationSettings. All objects share one state; any thread may use
// them.
inline constexpr GUID CLSID_SpatialReferenceEnvironment = "{7B5B7020-C4F6-11D1-BC92-0000F875BCCE}"_guid;

// Moves points from one plane to another, and back. Datum transformations and all geodata transforms answer it. Only TransformPointsFF
// works here: the other methods are E_NOTIMPL.
struct ITransformation : IUnknown {
    static constexpr GUID iid = "{6F2CF924-7E00-11D0-82F4-0000F8034032}"_guid;
    virtual HRESULT TransformMValuesFF(norvTransformDirection direction, int32_t count, double* in, double* out) = 0;
    virtual HRESULT TransformMValuesFI(norvTransformDirection direction, int32_t count, double* in, int32_t* out) = 0;
    virtual HRESULT TransformMValuesIF(norvTransformDirection direction, int32_t count, int32_t* in, double* out) = 0;
    virtual HRESULT TransformMValuesII(norvTransformDirection direction, int32_t count, int32_t* in, int32_t* out) = 0;
    // in and out: count pairs of x and y; both may be the same
    virtual HRESULT TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) = 0;
    virtual HRESULT TransformPointsFI(norvTransformDirection direction, int32_t count, double* in, int32_t* out) = 0;
    virtual HRESULT TransformPointsIF(norvTransformDirection direction, int32_t count, int32_t* in, double* out) = 0;
    virtual HRESULT TransformPointsII(norvTransformDirection direction, int32_t count, int32_t* in, int32_t* out) = 0;
};
// Leads from one geographic system to another. Points are degrees; what has no place there becomes NaN, and it is S_OK.
struct IGeoTransformation : ITransformation {
    static constexpr GUID iid = "{9273BB60-C611-11D2-BD08-0000F875BCCE}"_guid;
    using Extends = ITransformation;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT QuerySystems(IGeographicCoordinateSystem** from, IGeographicCoordinateSystem** to) = 0;
    // pipeline: a text for PROJ. E_INVALIDARG when PROJ cannot run it.
    virtual HRESULT Define(BSTR name, BSTR pipeline, IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to) = 0;
};
// Changes heights together with the datum: "HV" is horizontal and vertical.
struct IHVCompositeDatumTransformation : IGeoTransformation {
    static constexpr GUID iid = "{E599F69C-AA1A-4731-B39D-F328B064277B}"_guid;
    using Extends = IGeoTransformation;
    // in place; degrees, and metres of height
    virtual HRESULT TransformPointsZ(norvTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
};
// Whether a transformation can run here. Ours can when their grids are installed.
struct ITransformationUsability : IUnknown {
    static constexpr GUID iid = "{8379A0C5-3911-4A61-8DC1-F416C2381255}"_guid;
    virtual HRESULT IsUsable() = 0;  // S_OK, or E_FAIL when a grid is missing
};
// Whether a stored transformation is in use. Ours always are.
struct ITransformationEnabled : IUnknown {
    static constexpr GUID iid = "{3BE52788-DDA4-11D3-9F61-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) = 0;
};
// Brings a transformation up to date after it was loaded.
struct ITransformationRestored : IUnknown {
    static constexpr GUID iid = "{B807845E-DA8A-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT Restored() = 0;  // takes its pipeline from the PROJ database that is installed
};
// Answers IGeoTransformation, ITransformationUsability, ITransformationEnabled, ITransformationRestored, IClone and IPersistStream.
inline constexpr GUID CLSID_GeoTransformation = "{6E000120-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// Answers IHVCompositeDatumTransformation and what CLSID_GeoTransformation does.
inline constexpr GUID CLSID_HVTransformation = "{6E000121-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// Datum transformations, each with the direction in which it is applied, in the order of adding.
struct IGeoTransformationOperationSet : IUnknown {
    static constexpr GUID iid = "{0049530E-E3EC-11D3-9F62-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    // The one that leads from one system to the other, whichever way round it was put. One that changes heights comes last. Null and S_OK
    // when there is none.
    virtual HRESULT Get(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                        IGeoTransformation** transformation) = 0;
    virtual HRESULT Reset() = 0;  // back to the first, here and for NextHV
    // Those that change heights, too. Null and S_FALSE at the end.
    virtual HRESULT Next(norvTransformDirection* direction, IGeoTransformation** transformation) = 0;
    // compares by value (IClone)
    virtual HRESULT Find(norvTransformDirection direction, IGeoTransformation* transformation, VARIANT_BOOL* found) = 0;
    // an equal pair stays single
    virtual HRESULT Set(norvTransformDirection direction, IGeoTransformation* transformation) = 0;
    // S_FALSE when there is none
    virtual HRESULT Remove(norvTransformDirection direction, IGeoTransformation* transformation) = 0;
};
// An IGeoTransformationOperationSet, for those of its transformations that change heights.
struct IHVTransformationOperationSet : IUnknown {
    static constexpr GUID iid = "{61F5A2FD-1476-4E99-AF6A-77D7F9919083}"_guid;
    virtual HRESULT GetHV(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                          IHVCompositeDatumTransformation** transformation) = 0;
    virtual HRESULT NextHV(norvTransformDirection* direction, IHVCompositeDatumTransformation** transformation) = 0;
    virtual HRESULT FindHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation, VARIANT_BOOL* found) = 0;
    virtual HRESULT SetHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation) = 0;
};
// Empty at birth. Answers IGeoTransformationOperationSet, IHVTransformationOperationSet and IClone.
inline constexpr GUID CLSID_GeoTransformationOperationSet = "{38AC4B99-A4C9-41E8-88E0-CEEA37888932}"_guid;

// Keeps a set of transformations for other objects.
struct ITransformationHolder : IUnknown {
    static constexpr GUID iid = "{1E0BD206-6370-4A39-B79A-CAE98F94640B}"_guid;
    virtual HRESULT putref_Transformations(IGeoTransformationOperationSet* set, int32_t option) = 0;  // the set itself; option is ignored
    virtual HRESULT get_Transformations(IGeoTransformationOperationSet** set) = 0;
};
inline constexpr GUID CLSID_TransformationHolder = "{212F1227-8E51-4545-A7B9-18C5C1531E63}"_guid;  // empty at birth

// Maps one box onto another.
struct IAffineTransformation : ITransformation {
    static constexpr GUID iid = "{D12F81B4-D263-11D2-9F29-00C04F6BDD7F}"_guid;
    using Extends = ITransformation;
    // E_INVALIDARG when one has no area
    virtual HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) = 0;
};
// Changes nothing at birth. Answers IAffineTransformation, IClone and IPersistStream.
inline constexpr GUID CLSID_AffineTransformation = "{6FA1A8D6-D264-11D2-9F29-00C04F6BDD7F}"_guid;

}
