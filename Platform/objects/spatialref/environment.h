#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

// Creates spatial references from their codes and texts. Codes of EPSG take precedence over those of PROJ's other authorities; E_INVALIDARG
// for an unknown code.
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
    // a .prj file, or the prj.ywk of a grid
    virtual HRESULT CreateFromFile(BSTR path, ISpatialReference** reference) = 0;
};
// Also finds the datum transformations between two spatial references.
struct ISpatialReferenceFactory2 : ISpatialReferenceFactory {
    static constexpr GUID iid = "{049CA1D5-CEE1-4C4D-B718-B465AA3A08F3}"_guid;
    using Extends = ISpatialReferenceFactory;
    // The best transformation for the extent, which may be null. vertical: an HV transformation, which also changes heights. Null and S_OK
    // if there is none, or if none is needed (ITransformationSettings::IsTransformationNeeded). direction: always forward.
    virtual HRESULT FindTransformation(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                                       ITransformation** transformation, norvTransformDirection* direction) = 0;
    // A list of at most one element: the transformation that FindTransformation finds, an HV transformation if both references have
    // vertical systems, and these differ. Empty if no transformation is needed or found, or if maximum is 0. bestFirst is ignored.
    virtual HRESULT ListTransformations(int32_t maximum, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                                        int32_t bestFirst, IArray** list) = 0;
};
// The datum transformations that are used unless others are given.
struct IDefaultTransformations : IUnknown {
    static constexpr GUID iid = "{1F050200-DA7F-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Transformations(IGeoTransformationOperationSet** set) = 0;  // the live set, one for the whole process
};
// A setting for datum transformations, and tests whether one is needed or applicable.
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
// Implements ISpatialReferenceFactory2, IDefaultTransformations and ITransformationSettings. All objects share one state. Thread-safe.
inline constexpr GUID CLSID_SpatialReferenceEnvironment = "{7B5B7020-C4F6-11D1-BC92-0000F875BCCE}"_guid;

// Transforms points from one plane to another, and back. Implemented by datum transformations and all geodata transforms. This library
// supports only TransformPointsFF: the other methods return E_NOTIMPL.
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
// Transforms from one geographic system to another. Points are in degrees; those that cannot be transformed become NaN, with S_OK.
struct IGeoTransformation : ITransformation {
    static constexpr GUID iid = "{9273BB60-C611-11D2-BD08-0000F875BCCE}"_guid;
    using Extends = ITransformation;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT QuerySystems(IGeographicCoordinateSystem** from, IGeographicCoordinateSystem** to) = 0;
    // pipeline: a string for PROJ. E_INVALIDARG if PROJ cannot run it.
    virtual HRESULT Define(BSTR name, BSTR pipeline, IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to) = 0;
};
// Changes heights together with the datum: "HV" is horizontal and vertical.
struct IHVCompositeDatumTransformation : IGeoTransformation {
    static constexpr GUID iid = "{E599F69C-AA1A-4731-B39D-F328B064277B}"_guid;
    using Extends = IGeoTransformation;
    // in place; points in degrees, heights in metres
    virtual HRESULT TransformPointsZ(norvTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
};
// Whether a transformation can be used: the grids that it needs must be installed.
struct ITransformationUsability : IUnknown {
    static constexpr GUID iid = "{8379A0C5-3911-4A61-8DC1-F416C2381255}"_guid;
    virtual HRESULT IsUsable() = 0;  // S_OK, or E_FAIL when a grid is missing
};
// Whether a stored transformation is enabled. Always true for the transformations of this library.
struct ITransformationEnabled : IUnknown {
    static constexpr GUID iid = "{3BE52788-DDA4-11D3-9F61-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) = 0;
};
// Brings a transformation up to date after it was loaded.
struct ITransformationRestored : IUnknown {
    static constexpr GUID iid = "{B807845E-DA8A-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT Restored() = 0;  // replaces its pipeline by that of the same name from the installed PROJ database, if any
};
// Implements IGeoTransformation, ITransformationUsability, ITransformationEnabled, ITransformationRestored, IClone and IPersistStream.
inline constexpr GUID CLSID_GeoTransformation = "{6E000120-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// Implements IHVCompositeDatumTransformation and the interfaces of CLSID_GeoTransformation.
inline constexpr GUID CLSID_HVTransformation = "{6E000121-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// Datum transformations, each with the direction in which it is applied, in the order in which they were added.
struct IGeoTransformationOperationSet : IUnknown {
    static constexpr GUID iid = "{0049530E-E3EC-11D3-9F62-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    // Returns the transformation between the two systems, and the direction that transforms from `from` to `to`. A transformation that
    // changes heights is returned only if there is no other. Null and S_OK if there is none.
    virtual HRESULT Get(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                        IGeoTransformation** transformation) = 0;
    virtual HRESULT Reset() = 0;  // restarts Next and NextHV
    // Includes transformations that change heights. Null and S_FALSE at the end.
    virtual HRESULT Next(norvTransformDirection* direction, IGeoTransformation** transformation) = 0;
    // compares by value (IClone)
    virtual HRESULT Find(norvTransformDirection direction, IGeoTransformation* transformation, VARIANT_BOOL* found) = 0;
    // adds the pair unless an equal one exists
    virtual HRESULT Set(norvTransformDirection direction, IGeoTransformation* transformation) = 0;
    // S_FALSE if the set does not contain the pair
    virtual HRESULT Remove(norvTransformDirection direction, IGeoTransformation* transformation) = 0;
};
// Those transformations of an IGeoTransformationOperationSet that change heights.
struct IHVTransformationOperationSet : IUnknown {
    static constexpr GUID iid = "{61F5A2FD-1476-4E99-AF6A-77D7F9919083}"_guid;
    virtual HRESULT GetHV(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                          IHVCompositeDatumTransformation** transformation) = 0;
    virtual HRESULT NextHV(norvTransformDirection* direction, IHVCompositeDatumTransformation** transformation) = 0;
    virtual HRESULT FindHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation, VARIANT_BOOL* found) = 0;
    virtual HRESULT SetHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation) = 0;
};
// Initially empty. Implements IGeoTransformationOperationSet, IHVTransformationOperationSet and IClone.
inline constexpr GUID CLSID_GeoTransformationOperationSet = "{38AC4B99-A4C9-41E8-88E0-CEEA37888932}"_guid;

// Keeps a set of transformations for other objects.
struct ITransformationHolder : IUnknown {
    static constexpr GUID iid = "{1E0BD206-6370-4A39-B79A-CAE98F94640B}"_guid;
    virtual HRESULT putref_Transformations(IGeoTransformationOperationSet* set, int32_t option) = 0;  // not copied; option is ignored
    virtual HRESULT get_Transformations(IGeoTransformationOperationSet** set) = 0;
};
inline constexpr GUID CLSID_TransformationHolder = "{212F1227-8E51-4545-A7B9-18C5C1531E63}"_guid;  // initially empty

// Maps one box onto another.
struct IAffineTransformation : ITransformation {
    static constexpr GUID iid = "{D12F81B4-D263-11D2-9F29-00C04F6BDD7F}"_guid;
    using Extends = ITransformation;
    // E_INVALIDARG if either envelope has no area
    virtual HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) = 0;
};
// Initially the identity. Implements IAffineTransformation, IClone and IPersistStream.
inline constexpr GUID CLSID_AffineTransformation = "{6FA1A8D6-D264-11D2-9F29-00C04F6BDD7F}"_guid;

}
