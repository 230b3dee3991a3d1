#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A value that wraps an object, such as one read from XML. GetDereferencedValue (functions/templates/RasterValues.h) replaces it by the
// object.
struct IObjectReference : IUnknown {
    static constexpr GUID iid = "{E2015546-27B9-4AC4-BB8B-64B429513D44}"_guid;
    virtual HRESULT get_Object(IUnknown** object) = 0;
};

// A named placeholder for a value. With "@Field.X" as name or alias, it takes the value of field X of a table row.
struct IRasterFunctionVariable : IUnknown {
    static constexpr GUID iid = "{BF661E16-879D-4B7E-8A05-96E2476EEF17}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Value(VARIANT* value) = 0;                     // a copy; may hold another variable
    virtual HRESULT put_Value(VARIANT value) = 0;
    virtual HRESULT get_Aliases(IStringArray** names) = 0;             // tried in order after the name; never null
    virtual HRESULT get_IsDataset(VARIANT_BOOL* dataset) = 0;
    virtual HRESULT put_IsDataset(VARIANT_BOOL dataset) = 0;           // true for raster inputs
};
// Initially with empty name and value, and not a dataset.
inline constexpr GUID CLSID_RasterFunctionVariable = "{1799317A-C5AB-4AEE-8C99-96A5CF1BA0E6}"_guid;

// A raster function together with its arguments. Setters only store. A template that also implements IRasterFunctionVariable refers to a
// stored function raster dataset, whose name is its value.
struct IFunctionTemplate : IUnknown {
    static constexpr GUID iid = "{C395D08B-7FC8-4A61-AC3F-C114D690BE52}"_guid;
    virtual HRESULT get_Function(IRasterFunction** function) = 0;      // may itself be a template
    virtual HRESULT put_Function(IRasterFunction* function) = 0;
    virtual HRESULT get_Arguments(IUnknown** arguments) = 0;
    virtual HRESULT put_Arguments(IUnknown* arguments) = 0;
};
struct IRasterFunctionTemplate : IUnknown {       // a template as JSON
    static constexpr GUID iid = "{A4D65F9B-2ACE-4089-941D-EB9ADE49A29B}"_guid;
    virtual HRESULT ToJSON(IJSONObject** json) = 0;                    // the whole chain
    virtual HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) = 0;   // S_OK on success; mapper may be null
};
struct IRasterFunctionTemplateFile : IUnknown {  // a template as XML
    static constexpr GUID iid = "{86C12DF8-C854-4289-B3B4-F54AB0A9198E}"_guid;
    virtual HRESULT LoadXMLFile(BSTR path) = 0;
    virtual HRESULT LoadXML(BSTR text) = 0;
    virtual HRESULT SaveXMLFile(BSTR path) = 0;
};
struct IRasterFunctionTemplateMapper : IUnknown {  // finds functions by name while a template is read; returned by IRasterJSONConverter
    static constexpr GUID iid = "{FAD854E0-E6E6-42B3-9505-A44D62607932}"_guid;
    virtual HRESULT CreateFunction(BSTR typeName, IRasterFunction** function) = 0;            // S_FALSE and null for an unknown name
};

// Initially empty. Implements IRasterFunction and the other interfaces of functions, IFunctionTemplate, IRasterFunctionTemplate and
// IRasterFunctionTemplateFile.
inline constexpr GUID CLSID_RasterFunctionTemplate = "{0B67BD89-4783-4A6F-BE52-143DB3660C11}"_guid;

}
