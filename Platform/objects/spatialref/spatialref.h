#pragma once
#include "com/unknown.h"
#include "halvex/records.h"
#include "objects/forward.h"

inline namespace tessarin {

// A coordinate system, and the resolution of stored coordinates. CLSID_SpatialReferenceEnvironment creates them from codes and texts.
struct ISpatialReference : IUnknown {
    static constexpr GUID iid = "{6E000010-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // "Unknown" for a CLSID_UnknownCoordinateSystem
    virtual HRESULT get_Name(BSTR* name) = 0;
    // 4326, 3857, …; 0 if the system has no code. A system that was read from a text has a code if PROJ recognises it.
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    // Note the order of the parameters. S_FALSE and four NaN for a new object.
    virtual HRESULT QueryXYDomain(double* xmin, double* xmax, double* ymin, double* ymax) = 0;
    virtual HRESULT PutXYDomain(double xmin, double xmax, double ymin, double ymax) = 0;
    virtual HRESULT get_HasXYDomain(VARIANT_BOOL* defined) = 0;
    virtual HRESULT get_HasZDomain(VARIANT_BOOL* defined) = 0;
    virtual HRESULT get_HasMDomain(VARIANT_BOOL* defined) = 0;
    // The XY domain begins at (falseX, falseY) and has steps of 1 / units. For Z and M, only the fact that they have a domain is stored.
    virtual HRESULT PutXYOriginAndUnits(double falseX, double falseY, double units) = 0;
    virtual HRESULT PutZOriginAndUnits(double falseZ, double units) = 0;
    virtual HRESULT PutMOriginAndUnits(double falseM, double units) = 0;
    virtual HRESULT get_XYTolerance(double* tolerance) = 0;  // NaN: unset
    virtual HRESULT put_XYTolerance(double tolerance) = 0;
    virtual HRESULT SetDefaultXYTolerance() = 0;  // 0.001 m, in the system's unit
    virtual HRESULT SetDefaultXYResolution() = 0;  // a tenth of the default tolerance; turns on high precision
};

// A marker interface of planes whose position on the Earth is unknown.
struct IUnknownSpatialReference : IUnknown {
    static constexpr GUID iid = "{B6EA1E3B-15E5-11D2-AACD-00C04FA33C20}"_guid;
};
// VARIANT_TRUE: the XY domain is 2^53 steps wide instead of 2^31. Set it before PutXYOriginAndUnits.
struct IPrecisionSwitch : IUnknown {
    static constexpr GUID iid = "{6E000011-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT put_HighPrecision(VARIANT_BOOL high) = 0;
    virtual HRESULT get_HighPrecision(VARIANT_BOOL* high) = 0;
};
// A marker interface of unknown references: their XY domain must come from the data.
struct IOwnPrecision : IUnknown {
    static constexpr GUID iid = "{6E000012-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
};
// Compares references, except for projected ones: these implement IProjectedCoordinateSystem2.
struct ISpatialReferenceComparison : IUnknown {
    static constexpr GUID iid = "{75F37757-465C-43B1-AFE8-8A4FDCB02839}"_guid;
    // compares names and vertical systems, too
    virtual HRESULT IsEqualWithNames(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
    // ignores names and vertical systems; option has no effect
    virtual HRESULT IsEqualNoNames(ISpatialReference* other, int32_t option, VARIANT_BOOL* equal) = 0;
};

// A unit of length or angle.
struct IUnit : IUnknown {
    static constexpr GUID iid = "{0AE02580-1DD2-11B2-BF4A-08002022F573}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    // 9001 metre, 9002 foot, 9003 US survey foot, 9102 degree, …; 0 when it is unknown
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    virtual HRESULT get_Abbreviation(BSTR* text) = 0;          // "m", "ft", "deg"; may be empty
};
struct ILinearUnit : IUnit {
    static constexpr GUID iid = "{6E000013-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IUnit;
    virtual HRESULT get_MetersPerUnit(double* factor) = 0;  // exactly 0.3048, 1200.0 / 3937.0, …
};
struct IAngularUnit : IUnit {
    static constexpr GUID iid = "{6E000014-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    using Extends = IUnit;
    virtual HRESULT get_RadiansPerUnit(double* factor) = 0;  // 0.017453292519943295 for degrees
};
struct ISpheroid : IUnknown {
    static constexpr GUID iid = "{6E000015-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_SemiMajorAxis(double* metres) = 0;
    virtual HRESULT get_Flattening(double* flattening) = 0;
};
// A geodetic datum. IClone compares datums by their registered identifiers, otherwise by name and spheroid.
struct IDatum : IUnknown {
    static constexpr GUID iid = "{6E000016-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_Spheroid(IUnknown** spheroid) = 0;  // an ISpheroid; null and S_FALSE when there is none
};
// The datum of heights that aren't measured from an ellipsoid. Also implements IClone.
struct IVerticalDatum : IUnknown {
    static constexpr GUID iid = "{6E000017-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
};
struct IPrimeMeridian : IUnknown {
    static constexpr GUID iid = "{6E000018-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_Longitude(double* degrees) = 0;
};

// Longitudes and latitudes on a datum.
struct IGeographicCoordinateSystem : ISpatialReference {
    static constexpr GUID iid = "{40870D80-1DD2-11B2-BF4C-08002022F573}"_guid;
    using Extends = ISpatialReference;
    virtual HRESULT get_Datum(IDatum** datum) = 0;
    virtual HRESULT get_PrimeMeridian(IPrimeMeridian** meridian) = 0;
    virtual HRESULT get_CoordinateUnit(IUnit** unit) = 0;      // an IAngularUnit
};
// The range of longitudes of a geographic system.
struct IGeographicHorizon : IUnknown {
    static constexpr GUID iid = "{F78B2A38-89C4-11D4-9F9F-00C04F6BC8E8}"_guid;
    // inDegrees false: in the system's unit. Initially -180 degrees. Points projected to the system get longitudes in [left, left + 360).
    virtual HRESULT get_LeftLongitude(VARIANT_BOOL inDegrees, double* longitude) = 0;
    virtual HRESULT put_LeftLongitude(VARIANT_BOOL inDegrees, double longitude) = 0;
    virtual HRESULT QueryHorizon(WKSEnvelope* horizon) = 0;                              // (left, -90, left + 360, 90) in the system's unit
    // changes the left longitude, if necessary, so that the envelope (in the system's unit) is within the range
    virtual HRESULT FitLongitudeRange(double xmin, double ymin, double xmax, double ymax) = 0;
};
// A projected coordinate system, based on a geographic one.
struct IProjectedCoordinateSystem : ISpatialReference {
    static constexpr GUID iid = "{F94E4C00-1DD1-11B2-BF4E-08002022F573}"_guid;
    using Extends = ISpatialReference;
    virtual HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** system) = 0;  // the live object, always the same
    virtual HRESULT get_CoordinateUnit(IUnit** unit) = 0;      // an ILinearUnit
};
// Compares projected systems regardless of their left longitudes.
struct IProjectedCoordinateSystem2 : IProjectedCoordinateSystem {
    static constexpr GUID iid = "{A690307D-6C11-43A1-966A-9E8DB0672033}"_guid;
    using Extends = IProjectedCoordinateSystem;
    // ignores names, left longitudes and vertical systems
    virtual HRESULT IsEqualLeftLongitudeNoNames(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
};
// The area where a projection can be used.
struct IProjectedHorizon : IUnknown {
    static constexpr GUID iid = "{734E8D44-09B8-4796-8FB7-1985A32BE7BE}"_guid;
    // In map units: at least the system's area of use, extended as far as projection and inverse agree. 3857: ±20037508.342789244.
    virtual HRESULT QueryHorizon(WKSEnvelope* horizon) = 0;
};

// The vertical system of a geographic or projected reference.
struct IVerticalAccess : IUnknown {
    static constexpr GUID iid = "{6E000019-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_VerticalCoordinateSystem(IVerticalCoordinateSystem** system) = 0;  // null and S_OK when there is none
    virtual HRESULT putref_VerticalCoordinateSystem(IVerticalCoordinateSystem* system) = 0;    // null removes it
};
// The datum, unit and direction of heights. Also implements IClone and IPersistStream.
struct IVerticalCoordinateSystem : IUnknown {
    static constexpr GUID iid = "{6E00001A-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    // IVerticalDatum for heights above mean sea level, IDatum for ellipsoidal heights; may be null
    virtual HRESULT get_Datum(IUnknown** datum) = 0;
    virtual HRESULT get_CoordinateUnit(ILinearUnit** unit) = 0;   // may be null
    virtual HRESULT get_VerticalShift(double* shift) = 0;      // in the system's own unit
    virtual HRESULT get_Direction(int32_t* direction) = 0;     // 1, or -1 if values increase downwards
};
// The registered code of a vertical system. Only systems that have one support this interface.
struct IAuthorityInfo : IUnknown {
    static constexpr GUID iid = "{6E00001B-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_AuthorityName(BSTR* name) = 0;         // "EPSG"
    virtual HRESULT get_AuthorityCode(int32_t* code) = 0;
};
// Whether the heights of a vertical system are measured from an ellipsoid.
struct IHeightModel : IUnknown {
    static constexpr GUID iid = "{6E00001C-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT get_IsEllipsoidal(VARIANT_BOOL* ellipsoidal) = 0;
};

// Exports a reference as a string. All kinds except image coordinate systems implement it.
struct ISpatialReferenceExport : IUnknown {
    static constexpr GUID iid = "{F90E304C-A0F7-4A7D-9F62-25FD2A5C96AF}"_guid;
    // Returns WKT, which CreateFromText reads. bytes, which may be null, receives the size of the text as UTF-16, in bytes.
    virtual HRESULT Export(BSTR* text, int32_t* bytes) = 0;
};
// The contents of projection files. Implemented by geographic and projected systems.
struct IProjectionFileText : IUnknown {
    static constexpr GUID iid = "{6E00001D-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT ExportPrj(BSTR* text) = 0;  // of a .prj file: WKT 1 in one line
    virtual HRESULT ExportGridPrj(BSTR* text) = 0;  // of a grid's prj.ywk: WKT 1 in one line
};

// The image space of a dataset with a transform to map coordinates. IImageCoordinateSystemHelper (transform/rasterXformer.h) switches
// datasets to it. All getters and Transform return E_PENDING before Define.
struct IImageCoordinateSystem : IUnknown {
    static constexpr GUID iid = "{550C91C6-6815-4BDA-BCCF-9CBF1B558C20}"_guid;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;  // forward: image to map
    virtual HRESULT get_MapSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_GroundExtent(IEnvelope** extent) = 0;  // in map coordinates
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;  // in image space
    virtual HRESULT get_CellSize(IPnt** size) = 0;  // in image space
    // Transforms the geometry in place, and sets its new reference. toMap: 1 to map coordinates, 0 to image space; this is not a
    // norvTransformDirection.
    virtual HRESULT Transform(int32_t toMap, IGeometry* geometry) = 0;
    virtual HRESULT Define(IGeodataXform* xform, IEnvelope* imageExtent, IPnt* cellSize) = 0;  // shares xform; copies extent and cell size
};

// A plane whose position on the Earth is unknown. It can have an XY domain, too.
inline constexpr GUID CLSID_UnknownCoordinateSystem = "{B286C06B-0879-11D2-AACA-00C04FA33C20}"_guid;
inline constexpr GUID CLSID_GeographicCoordinateSystem = "{6E000110-1FB0-492E-BAB1-4151B6C88A8C}"_guid;  // initially undefined
inline constexpr GUID CLSID_ProjectedCoordinateSystem = "{6E000111-1FB0-492E-BAB1-4151B6C88A8C}"_guid;  // initially undefined
inline constexpr GUID CLSID_VerticalCoordinateSystem = "{6E000112-1FB0-492E-BAB1-4151B6C88A8C}"_guid;  // initially undefined
inline constexpr GUID CLSID_ImageCoordinateSystem = "{6E000113-1FB0-492E-BAB1-4151B6C88A8C}"_guid;  // initially undefined

}
