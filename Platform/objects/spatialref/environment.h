#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ISpatialReferenceFactory : IUnknown {      // makes references and transformations from their codes
    static constexpr GUID iid = "{6CD10B60-C4F6-11D1-BC92-0000F875BCCE}"_guid;
    // geographic or projected; EPSG's codes first, then those of PROJ's other authorities, here and below; E_INVALIDARG for a code that
    // an unknown one
    virtual HRESULT CreateSpatialReference(int32_t code, ISpatialReference** reference) = 0;
    // 4326 = WGS 1984; names are those of PROJ's database ("WGS 84")
    virtual HRESULT CreateGeographicCoordinateSystem(int32_t code, IGeographicCoordinateSystem** system) = 0;
    virtual HRESULT CreateProjectedCoordinateSystem(int32_t code, IProjectedCoordinateSystem** system) = 0;
    virtual HRESULT CreateVerticalCoordinateSystem(int32_t code, IVerticalCoordinateSystem** system) = 0;            // 5773 = EGM96 heights
    // WKT of any age, PROJ text, "EPSG:n"; E_INVALIDARG when none. A compound text brings its vertical system along
    virtual HRESULT CreateFromText(BSTR text, ISpatialReference** reference) = 0;
    // a .prj (or prj.ywk) file
    virtual HRESULT CreateFromFile(BSTR path, ISpatialReference** reference) = 0;
};
struct ISpatialReferenceFactory2 : ISpatialReferenceFactory {  // also handed to the JSON spatial reference reader
    static constexpr GUID iid = "{049CA1D5-CEE1-4C4D-B718-B465AA3A08F3}"_guid;
    using Extends = ISpatialReferenceFactory;
    virtual HRESULT FindTransformation(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to,
                                       IEnvelope* extent /* or null */,
                                       // best usable one for the extent, an HV transformation when vertical; S_OK and null when none
                                       ITransformation** transformation, norvTransformDirection* direction) = 0;
    virtual HRESULT ListTransformations(int32_t maximum, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                                        int32_t bestFirst, IArray** list) = 0;
    // callers pass -1 (all) and 1. "Transformation list": anything but S_OK or a null list = not
    // supported; an empty list = none needed
};
struct IDefaultTransformations : IUnknown {
    static constexpr GUID iid = "{1F050200-DA7F-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Transformations(IGeoTransformationOperationSet** set) = 0;    // the one live process-wide default set
};
struct ITransformationSettings : IUnknown {  // how datum transformations are chosen, for the whole process
    static constexpr GUID iid = "{D2515B2F-5946-4697-BEFF-F3271B0403C8}"_guid;
    // false at start
    virtual HRESULT get_AllowHVTransformations(VARIANT_BOOL* allow) = 0;
    // saved, set and restored around a projection, also around cell-size projections
    virtual HRESULT put_AllowHVTransformations(VARIANT_BOOL allow) = 0;
    virtual HRESULT IsTransformationNeeded(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to, VARIANT_BOOL* needed) = 0;
                                                                           // false on one geographic system, and for null or unknown ones;
                                                                           // vertical: true when both carry vertical systems and these
                                                                           // differ
    // either way round
    virtual HRESULT IsTransformationApplicable(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to,
                                               ITransformation* transformation, VARIANT_BOOL* fits) = 0;
};
// answers the four above; any number of instances, one state; thread-safe
inline constexpr GUID CLSID_SpatialReferenceEnvironment = "{7B5B7020-C4F6-11D1-BC92-0000F875BCCE}"_guid;

// the form in which transformations are stored, passed and handed back; all geodata transforms answer it too
struct ITransformation : IUnknown {
    static constexpr GUID iid = "{6F2CF924-7E00-11D0-82F4-0000F8034032}"_guid;
    // these four and the last three: E_NOTIMPL
    virtual HRESULT TransformMValuesFF(norvTransformDirection direction, int32_t count, double* in, double* out) = 0;
    virtual HRESULT TransformMValuesFI(norvTransformDirection direction, int32_t count, double* in, int32_t* out) = 0;
    virtual HRESULT TransformMValuesIF(norvTransformDirection direction, int32_t count, int32_t* in, double* out) = 0;
    virtual HRESULT TransformMValuesII(norvTransformDirection direction, int32_t count, int32_t* in, int32_t* out) = 0;
    // count (x, y) pairs; in may be out
    virtual HRESULT TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) = 0;
    virtual HRESULT TransformPointsFI(norvTransformDirection direction, int32_t count, double* in, int32_t* out) = 0;
    virtual HRESULT TransformPointsIF(norvTransformDirection direction, int32_t count, int32_t* in, double* out) = 0;
    virtual HRESULT TransformPointsII(norvTransformDirection direction, int32_t count, int32_t* in, int32_t* out) = 0;
};
struct IGeoTransformation : ITransformation {     // between two geographic systems, points in degrees; persistable
    static constexpr GUID iid = "{9273BB60-C611-11D2-BD08-0000F875BCCE}"_guid;
    using Extends = ITransformation;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT QuerySystems(IGeographicCoordinateSystem** from, IGeographicCoordinateSystem** to) = 0;
    // pipeline: PROJ text
    virtual HRESULT Define(BSTR name, BSTR pipeline, IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to) = 0;
};
// changes horizontal and vertical datum together ("HV transformation"); so such an object is both kinds
struct IHVCompositeDatumTransformation : IGeoTransformation {
    static constexpr GUID iid = "{E599F69C-AA1A-4731-B39D-F328B064277B}"_guid;
    using Extends = IGeoTransformation;
    // in place: degrees, and heights in metres; shapes use it
    virtual HRESULT TransformPointsZ(norvTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
};
struct ITransformationUsability : IUnknown {      // without it a transformation is not installed
    static constexpr GUID iid = "{8379A0C5-3911-4A61-8DC1-F416C2381255}"_guid;
    virtual HRESULT IsUsable() = 0;                            // S_OK, or E_FAIL when its grids are missing
};
struct ITransformationEnabled : IUnknown {  // whether a stored transformation is in use
    static constexpr GUID iid = "{3BE52788-DDA4-11D3-9F61-00C04F6BDD7F}"_guid;
    // false: not handed out; absence of the interface counts as true. Ours answer true
    virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) = 0;
};
struct ITransformationRestored : IUnknown {       // called once after a transformation was loaded from a stream
    static constexpr GUID iid = "{B807845E-DA8A-11D3-9F60-00C04F6BDD7F}"_guid;
    virtual HRESULT Restored() = 0;                            // looks the pipeline up in the installed PROJ database again
};
// IGeoTransformation, the three above, IClone, IPersistStream
inline constexpr GUID CLSID_GeoTransformation = "{6E000120-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// IHVCompositeDatumTransformation and the same
inline constexpr GUID CLSID_HVTransformation = "{6E000121-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

struct IGeoTransformationOperationSet : IUnknown {   // ordered set of (direction, transformation) pairs; the direction is the 32-bit key
    static constexpr GUID iid = "{0049530E-E3EC-11D3-9F62-00C04F6BDD7F}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Get(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                        IGeoTransformation** transformation) = 0;
    // also found the other way round, with the
    // direction flipped; plain ones before HV ones; S_OK and null when none
    virtual HRESULT Reset() = 0;                     // restarts this enumeration and the HV one
    // S_FALSE and null at the end; yields HV transformations too
    virtual HRESULT Next(norvTransformDirection* direction, IGeoTransformation** transformation) = 0;
    // by value (IClone)
    virtual HRESULT Find(norvTransformDirection direction, IGeoTransformation* transformation, VARIANT_BOOL* found) = 0;
    // adds the pair; a pair already there stays single
    virtual HRESULT Set(norvTransformDirection direction, IGeoTransformation* transformation) = 0;
    // from both enumerations; S_FALSE when absent
    virtual HRESULT Remove(norvTransformDirection direction, IGeoTransformation* transformation) = 0;
};
struct IHVTransformationOperationSet : IUnknown {  // the set for transformations that change heights as well
    static constexpr GUID iid = "{61F5A2FD-1476-4E99-AF6A-77D7F9919083}"_guid;
    virtual HRESULT GetHV(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                          IHVCompositeDatumTransformation** transformation) = 0;
    virtual HRESULT NextHV(norvTransformDirection* direction, IHVCompositeDatumTransformation** transformation) = 0;
    virtual HRESULT FindHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation, VARIANT_BOOL* found) = 0;
    virtual HRESULT SetHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation) = 0;
};
// both sets, IClone; empty ("geographic transformation set")
inline constexpr GUID CLSID_GeoTransformationOperationSet = "{38AC4B99-A4C9-41E8-88E0-CEEA37888932}"_guid;

struct ITransformationHolder : IUnknown {
    static constexpr GUID iid = "{1E0BD206-6370-4A39-B79A-CAE98F94640B}"_guid;
    virtual HRESULT putref_Transformations(IGeoTransformationOperationSet* set, int32_t option) = 0;    // option 0; held, not copied
    virtual HRESULT get_Transformations(IGeoTransformationOperationSet** set) = 0;
};
inline constexpr GUID CLSID_TransformationHolder = "{212F1227-8E51-4545-A7B9-18C5C1531E63}"_guid;   // holds none

struct IAffineTransformation : ITransformation {
    static constexpr GUID iid = "{D12F81B4-D263-11D2-9F29-00C04F6BDD7F}"_guid;
    using Extends = ITransformation;
    // maps the first onto the second; E_INVALIDARG when either has no area
    virtual HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) = 0;
};
// IAffineTransformation, IClone, IPersistStream; identity at birth
inline constexpr GUID CLSID_AffineTransformation = "{6FA1A8D6-D264-11D2-9F29-00C04F6BDD7F}"_guid;

}
