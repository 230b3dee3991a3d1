#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ISpatialReference : IUnknown {
    static constexpr GUID iid = "{6E000010-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // "Unknown" for the unknown kind; projected systems keep special names such as "World_Cube"
    virtual HRESULT get_Name(BSTR* name) = 0;
    // 4326, 3857, …; 0 when no code is known (a code is also found for a known definition read from text)
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    // XY domain: mind the order xmin, xmax, ymin, ymax. Undefined on a new object: S_FALSE and four NaN.
    virtual HRESULT QueryXYDomain(double* xmin, double* xmax, double* ymin, double* ymax) = 0;
    virtual HRESULT PutXYDomain(double xmin, double xmax, double ymin, double ymax) = 0;
    virtual HRESULT get_HasXYDomain(VARIANT_BOOL* defined) = 0;
    virtual HRESULT get_HasZDomain(VARIANT_BOOL* defined) = 0;
    virtual HRESULT get_HasMDomain(VARIANT_BOOL* defined) = 0;
    // a workspace completes undefined ones with (0, 0, 1),
    virtual HRESULT PutXYOriginAndUnits(double falseX, double falseY, double units) = 0;
    virtual HRESULT PutZOriginAndUnits(double falseZ, double units) = 0;                   // (0, 1)
    virtual HRESULT PutMOriginAndUnits(double falseM, double units) = 0;                   // and (0, 1) before it stores the reference
    virtual HRESULT get_XYTolerance(double* tolerance) = 0;    // NaN = unset; callers put the NaN back
    virtual HRESULT put_XYTolerance(double tolerance) = 0;
    virtual HRESULT SetDefaultXYTolerance() = 0;               // 0.001 m in the system's unit
    virtual HRESULT SetDefaultXYResolution() = 0;              // a tenth of that
};

struct IUnknownSpatialReference : IUnknown {      // such a reference never counts as valid
    static constexpr GUID iid = "{B6EA1E3B-15E5-11D2-AACD-00C04FA33C20}"_guid;
};
// second reference-kind interface; given -1 before a domain is set or the reference is registered
struct IPrecisionSwitch : IUnknown {
    static constexpr GUID iid = "{6E000011-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT put_HighPrecision(VARIANT_BOOL high) = 0;
    virtual HRESULT get_HighPrecision(VARIANT_BOOL* high) = 0;
};
struct IOwnPrecision : IUnknown {                 // first reference-kind interface, a mark: the XY domain must come from the data
    static constexpr GUID iid = "{6E000012-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
};
struct ISpatialReferenceComparison : IUnknown {   // never answered together with IProjectedCoordinateSystem2
    static constexpr GUID iid = "{75F37757-465C-43B1-AFE8-8A4FDCB02839}"_guid;
    virtual HRESULT IsEqualWithNames(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
    // option 0. Only -1 counts as true
    virtual HRESULT IsEqualNoNames(ISpatialReference* other, int32_t option, VARIANT_BOOL* equal) = 0;
};

struct IUnit : IUnknown {  // a unit of length or angle
    static constexpr GUID iid = "{0AE02580-1DD2-11B2-BF4A-08002022F573}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    // 9001 metre, 9002 foot, 9003 us-foot, 9102 degree, 1025, 1033, 9005, 9035-9042, 9062, 9084, 9085, 9094, 9301, 109002, 109005, 109009,
    // 109030, 109031 … ; 0 when unknown (callers answer E_FAIL)
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    virtual HRESULT get_Abbreviation(BSTR* text) = 0;          // "m", "ft", "deg"; may be empty
};
struct ILinearUnit : IUnit {
    static constexpr GUID iid = "{6E000013-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IUnit;
    virtual HRESULT get_MetersPerUnit(double* factor) = 0;     // compared exactly: 0.3048, 1200.0 / 3937.0, …
};
struct IAngularUnit : IUnit {
    static constexpr GUID iid = "{6E000014-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IUnit;
    virtual HRESULT get_RadiansPerUnit(double* factor) = 0;    // degree 0.017453292519943295
};
struct ISpheroid : IUnknown {
    static constexpr GUID iid = "{6E000015-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_SemiMajorAxis(double* metres) = 0;
    virtual HRESULT get_Flattening(double* flattening) = 0;
};
struct IDatum : IUnknown {                        // answers IClone: IsEqual compares datums (names aside)
    static constexpr GUID iid = "{6E000016-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_Spheroid(IUnknown** spheroid) = 0;     // an ISpheroid; S_FALSE and null when there is none
};
struct IVerticalDatum : IUnknown {                // such an object does not answer IDatum, but IClone
    static constexpr GUID iid = "{6E000017-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
};
struct IPrimeMeridian : IUnknown {
    static constexpr GUID iid = "{6E000018-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_Longitude(double* degrees) = 0;
};

struct IGeographicCoordinateSystem : ISpatialReference {
    static constexpr GUID iid = "{40870D80-1DD2-11B2-BF4C-08002022F573}"_guid;
    using Extends = ISpatialReference;
    virtual HRESULT get_Datum(IDatum** datum) = 0;
    virtual HRESULT get_PrimeMeridian(IPrimeMeridian** meridian) = 0;
    virtual HRESULT get_CoordinateUnit(IUnit** unit) = 0;      // an IAngularUnit
};
struct IGeographicHorizon : IUnknown {            // geographic systems
    static constexpr GUID iid = "{F78B2A38-89C4-11D4-9F9F-00C04F6BC8E8}"_guid;
    virtual HRESULT get_LeftLongitude(VARIANT_BOOL inDegrees, double* longitude) = 0;    // callers pass VARIANT_TRUE; -180 on a new system;
    // projected longitudes come out in [left, left + 360)
    virtual HRESULT put_LeftLongitude(VARIANT_BOOL inDegrees, double longitude) = 0;
    virtual HRESULT QueryHorizon(WKSEnvelope* horizon) = 0;                              // (left, -90, left + 360, 90) in the system's unit
    // moves the left longitude so that the envelope fits
    virtual HRESULT FitLongitudeRange(double xmin, double ymin, double xmax, double ymax) = 0;
};
struct IProjectedCoordinateSystem : ISpatialReference {  // a map projection over a geographic system
    static constexpr GUID iid = "{F94E4C00-1DD1-11B2-BF4E-08002022F573}"_guid;
    using Extends = ISpatialReference;
    virtual HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** system) = 0;   // live, always the same object
    virtual HRESULT get_CoordinateUnit(IUnit** unit) = 0;      // an ILinearUnit
};
struct IProjectedCoordinateSystem2 : IProjectedCoordinateSystem {
    static constexpr GUID iid = "{A690307D-6C11-43A1-966A-9E8DB0672033}"_guid;
    using Extends = IProjectedCoordinateSystem;
    // ignores names and the left longitude; only -1 counts as true
    virtual HRESULT IsEqualLeftLongitudeNoNames(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
};
struct IProjectedHorizon : IUnknown {             // second horizon query; projected systems
    static constexpr GUID iid = "{734E8D44-09B8-4796-8FB7-1985A32BE7BE}"_guid;
    // where the projection is usable, in map units: at least its area of use, widened as long as forward and inverse agree; 3857:
    // ±20037508.342789244
    virtual HRESULT QueryHorizon(WKSEnvelope* horizon) = 0;
};

struct IVerticalAccess : IUnknown {  // the vertical system of a reference
    static constexpr GUID iid = "{6E000019-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_VerticalCoordinateSystem(IVerticalCoordinateSystem** system) = 0;      // S_OK and null when there is none
    virtual HRESULT putref_VerticalCoordinateSystem(IVerticalCoordinateSystem* system) = 0;    // null removes it
};
struct IVerticalCoordinateSystem : IUnknown {     // answers IClone, IPersistStream
    static constexpr GUID iid = "{6E00001A-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;                  // compared without regard to case
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    // IVerticalDatum (gravity-related) or IDatum (ellipsoidal heights: PROJ's axis says so; the geodetic datum of that name, aliases
    // included); may be null
    virtual HRESULT get_Datum(IUnknown** datum) = 0;
    virtual HRESULT get_CoordinateUnit(ILinearUnit** unit) = 0;   // may be null
    virtual HRESULT get_VerticalShift(double* shift) = 0;      // in the system's own unit
    virtual HRESULT get_Direction(int32_t* direction) = 0;     // 1, or -1 when values grow downwards
};
// answered only by systems made from a registered code
struct IAuthorityInfo : IUnknown {
    static constexpr GUID iid = "{6E00001B-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_AuthorityName(BSTR* name) = 0;         // "EPSG"
    virtual HRESULT get_AuthorityCode(int32_t* code) = 0;      // overrides the factory code for callers
};
// Heights above the geoid or the ellipsoid. Optional; without it callers answer S_FALSE.
struct IHeightModel : IUnknown {
    static constexpr GUID iid = "{6E00001C-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_IsEllipsoidal(VARIANT_BOOL* ellipsoidal) = 0;
};

struct ISpatialReferenceExport : IUnknown {       // every kind but the image one
    static constexpr GUID iid = "{F90E304C-A0F7-4A7D-9F62-25FD2A5C96AF}"_guid;
    virtual HRESULT Export(BSTR* text, int32_t* bytes) = 0;    // WKT that CreateFromText reads back; bytes = its UTF-16 length in bytes
};
struct IProjectionFileText : IUnknown {           // geographic and projected systems only: without it an old projection file is deleted
    static constexpr GUID iid = "{6E00001D-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT ExportPrj(BSTR* text) = 0;                 // the one-line WKT 1 of .prj files
    virtual HRESULT ExportGridPrj(BSTR* text) = 0;             // text of a grid folder's prj.ywk: the same line does
};

struct IImageCoordinateSystem : IUnknown {        // an image space with a way to the ground; a mark as well
    static constexpr GUID iid = "{550C91C6-6815-4BDA-BCCF-9CBF1B558C20}"_guid;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;                  // forward = image to map
    virtual HRESULT get_MapSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_GroundExtent(IEnvelope** extent) = 0;                     // map coordinates
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;                           // image space
    virtual HRESULT get_CellSize(IPnt** size) = 0;                                // x, y = cell width, height in image space
    // 1 = image to MAP, 0 = map to image: NOT norvTransformDirection. In place, label included
    virtual HRESULT Transform(int32_t toMap, IGeometry* geometry) = 0;
    virtual HRESULT Define(IGeodataXform* xform, IEnvelope* imageExtent, IPnt* cellSize) = 0;   // for the object that makes one
};

// two are made by every geodata transform: cheap; accepts an XY domain
inline constexpr GUID CLSID_UnknownCoordinateSystem = "{B286C06B-0879-11D2-AACA-00C04FA33C20}"_guid;
// these four are made by the environment (or by loading); a fresh one is undefined
inline constexpr GUID CLSID_GeographicCoordinateSystem = "{6E000110-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_ProjectedCoordinateSystem = "{6E000111-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_VerticalCoordinateSystem = "{6E000112-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
inline constexpr GUID CLSID_ImageCoordinateSystem = "{6E000113-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

}
