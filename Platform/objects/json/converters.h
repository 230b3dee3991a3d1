#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// For objects that write themselves to JSON and read themselves back. options may be null or empty.
struct IJSONObjectSerialize : IUnknown {
    static constexpr GUID iid = "{99AC96CA-0038-482F-816F-C6784A7D4057}"_guid;
    virtual HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) = 0;
    virtual HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) = 0;
};
// Also provides the name of the object's class.
struct IJSONRasterSerialize : IJSONObjectSerialize {
    static constexpr GUID iid = "{6D7E3A0F-78EA-4859-AA1B-0D9245E9128C}"_guid;
    using Extends = IJSONObjectSerialize;
    virtual HRESULT get_TypeName(BSTR* name) = 0;                           // the class's XML type name
};

// Converts objects to JSON and back.
struct IRasterJSONConverter : IUnknown {
    static constexpr GUID iid = "{B069E5DA-F833-474A-A1F0-D9E77383963F}"_guid;
    virtual HRESULT WriteObject(IJSONObjectEx* json, BSTR key, IUnknown* object) = 0;        // adds a member; null: adds nothing
    // typeName: the expected type; may be null if the JSON specifies its type. E_FAIL if they differ. The object is never null on success.
    virtual HRESULT ToObject(IJSONObject* json, BSTR typeName, IUnknown** object) = 0;
    virtual HRESULT ToJSON(IUnknown* object, IJSONObject** json) = 0;       // without the type, such as "Point": pass it to ToObject
    // Without effect.
    virtual HRESULT put_TemplateMode(VARIANT_BOOL on) = 0;
    virtual HRESULT get_FunctionTemplateMapper(IUnknown** mapper) = 0;      // implements IRasterFunctionTemplateMapper
};
inline constexpr GUID CLSID_RasterJSONConverter = "{AC906933-870D-41BC-A78A-506389AB67BC}"_guid;

// Converts geometries to JSON and back: points as {"x": 1, "y": 2}, envelopes as {"xmin": 0, "ymin": 0, "xmax": 2, "ymax": 1}, all others
// as GeoJSON geometries. All may also have a "spatialReference": {"wkid": 4326} or {"wkt": …}.
struct IJSONConverterGeometry : IUnknown {
    static constexpr GUID iid = "{ACA34588-121D-4C21-945E-B5E486C261E8}"_guid;
    // type: 0 for any; E_FAIL if the JSON has another type. norvGeometryEnvelope also accepts GeoJSON, and returns its envelope. hasZ: not
    // 0 for a Z-aware geometry; hasM is ignored.
    virtual HRESULT ToGeometry(IJSONObject* json, norvGeometryType type, int32_t hasZ, int32_t hasM, IGeometry** geometry) = 0;
    virtual HRESULT ToJSON(IGeometry* geometry, IJSONObject** json) = 0;
};
inline constexpr GUID CLSID_JSONConverterGeometry = "{AD041A31-21A7-4FB7-9309-3836A7333E6C}"_guid;

// Opens the raster that a JSON object describes, such as {"url": path} or the output of IRasterJSONConverter::WriteObject for a dataset.
// The reader then also implements IRaster.
struct IJSONRasterReader : IUnknown {
    static constexpr GUID iid = "{E47D7D22-E953-4549-AEF4-22367E7E5E92}"_guid;
    virtual HRESULT Read(IJSONObject* json) = 0;                            // S_FALSE: the JSON describes no raster
};
inline constexpr GUID CLSID_JSONRasterReader = "{1375C45E-1F1E-4687-A62F-13EA270772C5}"_guid;

}
