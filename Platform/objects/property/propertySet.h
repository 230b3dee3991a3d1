#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Named values in insertion order. Names are case-insensitive.
struct IPropertySet : IUnknown {
    static constexpr GUID iid = "{F0BA6ABC-8E9F-11D0-B4AB-0000F8037368}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;             // missing: E_FAIL and VT_EMPTY
    // names: an array of BSTR. values: receives an array of VARIANT, with VT_EMPTY for missing properties.
    virtual HRESULT GetProperties(VARIANT names, VARIANT* values) = 0;
    // An array of BSTR and one of VARIANT, in the same order, each with one dimension from 0. Both are VT_EMPTY if there are no properties.
    virtual HRESULT GetAllProperties(VARIANT* names, VARIANT* values) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;              // adds or replaces; VT_EMPTY is a value, too
    virtual HRESULT SetProperties(VARIANT names, VARIANT values) = 0;       // lengths differ: E_INVALIDARG, nothing changed
    virtual HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) = 0;  // same names and values in any order
    virtual HRESULT RemoveProperty(BSTR name) = 0;                          // missing: S_FALSE
};
// Also compares property sets without regard to the case of strings.
struct IPropertySet2 : IPropertySet {
    static constexpr GUID iid = "{613C41D5-3325-11D4-8141-00C04F686238}"_guid;
    using Extends = IPropertySet;
    virtual HRESULT IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* equal) = 0;   // string values are case-insensitive, too
};

// Initially empty. Implements IPropertySet2, IClone, IPersistStream, IXMLSerialize, IJSONRasterSerialize and the marker interface
// IFunctionProperties. Datasets are stored as their names.
inline constexpr GUID CLSID_PropertySet = "{588E5A11-D09B-11D1-AA7C-00C04FA33A15}"_guid;

// The properties of a node in a function tree. Not implemented in this library.
struct IPropertiesHolder : IUnknown {
    static constexpr GUID iid = "{487A7198-A95E-43CF-8FDF-4B3729176980}"_guid;
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;          // the live property set; may be null
    virtual HRESULT put_Properties(IPropertySet* properties) = 0;           // to be called after each change
};

// An object that holds one value: a number, an array of doubles, or a string. Functions accept it wherever they accept constants.
struct IValueHolder : IUnknown {
    static constexpr GUID iid = "{3F1DF485-3892-4EE3-BC03-403C63460005}"_guid;
    virtual HRESULT get_Value(VARIANT* value) = 0;
    virtual HRESULT put_Value(VARIANT value) = 0;
};
// Initially VT_EMPTY. Implements IValueHolder, IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_ValueHolder = "{A5B2BF59-7876-4BAC-AB34-7C2F3684B95F}"_guid;

// Properties of a function's argument that are stored with it in binary streams. Not implemented in this library.
struct IValueProperties : IUnknown {
    static constexpr GUID iid = "{D0A1150C-A66F-4E76-B2D9-9A81DABEFF98}"_guid;
    virtual HRESULT FillProperties(IPropertySet* properties) = 0;           // called before storing, with an empty set to fill
    virtual HRESULT TakeProperties(IPropertySet* properties) = 0;           // called after loading, unless the set was empty; may be null
};

}
