// Lists, and a set. The lists also implement IClone, IPersistStream and IXMLSerialize, and return E_INVALIDARG for an index out of range.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A list of objects; elements may be null.
struct IArray : IUnknown {
    static constexpr GUID iid = "{AAFB54D9-AAF8-11D2-87F3-0000F8751720}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IUnknown** element) = 0;
    virtual HRESULT Add(IUnknown* element) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
};
// Replaces an element. Every IArray of this library implements it.
struct IArrayReplace : IUnknown {
    static constexpr GUID iid = "{C4B2BFC5-EB46-4909-801C-C32A6EDE120D}"_guid;
    virtual HRESULT Replace(int32_t index, IUnknown* element) = 0;
};

struct IStringArray : IUnknown {
    static constexpr GUID iid = "{206216C9-7253-4A4D-92DD-60329FD9D792}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, BSTR* text) = 0;
    virtual HRESULT put_Element(int32_t index, BSTR text) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(BSTR text) = 0;
};
struct ILongArray : IUnknown {                                              // 32-bit integers
    static constexpr GUID iid = "{54F9FFB6-E91F-11D2-9F81-00C04F8ECE27}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, int32_t* value) = 0;
    virtual HRESULT put_Element(int32_t index, int32_t value) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(int32_t value) = 0;
    virtual HRESULT GetData(const int32_t** values, int32_t* count) = 0;    // the list's own memory: valid until the list changes
};
struct IDoubleArray : IUnknown {
    static constexpr GUID iid = "{60C06CA6-E09E-11D2-9F7B-00C04F8ECE27}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, double* value) = 0;
    virtual HRESULT put_Element(int32_t index, double value) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(double value) = 0;
    virtual HRESULT GetData(const double** values, int32_t* count) = 0;     // the list's own memory: valid until the list changes
};
struct IVariantArray : IUnknown {
    static constexpr GUID iid = "{3A10189D-0377-4DDF-8C05-A2672AF6A403}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, VARIANT* value) = 0;
    virtual HRESULT put_Element(int32_t index, VARIANT value) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(VARIANT value) = 0;
};

// A list of property sets, such as the noise vectors or swaths of a radar product.
struct IPropertySetArray : IUnknown {
    static constexpr GUID iid = "{063D6BE3-2CEA-4144-8926-FDF3DA7A698D}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IPropertySet** record) = 0;
    virtual HRESULT Add(IPropertySet* record) = 0;
};

// A list that is filled in one step. ConvertFunctionArgument returns such a list unchanged.
struct IPersistableArray : IUnknown {
    static constexpr GUID iid = "{C6E38C8F-1D82-419A-AF62-060A61F14282}"_guid;
    virtual HRESULT Fill(IArray* elements) = 0;                             // replaces all elements
};

// Distinct objects in insertion order: adding one again has no effect.
struct ISet : IUnknown {
    static constexpr GUID iid = "{A9E98FBC-ED40-4BBE-A491-6172AE24ACCB}"_guid;
    virtual HRESULT Add(IUnknown* object) = 0;
    virtual HRESULT Reset() = 0;                                            // back to the first
    virtual HRESULT Next(IUnknown** object) = 0;                            // S_FALSE and null at the end
};

inline constexpr GUID
    // implements IArray and IArrayReplace
    CLSID_ObjectArray      = "{8F2B6061-AB00-11D2-87F4-0000F8751720}"_guid,
    // implements IArray, IArrayReplace and IPersistableArray
    CLSID_PersistableArray = "{926DCB90-DA33-45A2-8A24-907B66367AA9}"_guid,
    CLSID_StringArray      = "{A7F92065-36CE-47B6-A463-4763DA947CC2}"_guid,
    CLSID_LongArray        = "{98BFB808-E91F-11D2-9F81-00C04F8ECE27}"_guid,
    CLSID_DoubleArray      = "{60C06CA7-E09E-11D2-9F7B-00C04F8ECE27}"_guid,
    CLSID_VariantArray     = "{762F0474-ECA2-475B-99F4-26678D79436E}"_guid,
    CLSID_PropertySetArray = "{75420C59-7A0E-4E8C-8883-66E82A010F42}"_guid,
    CLSID_Set              = "{F6B79810-18D9-465E-A6EB-E9754DE400FB}"_guid; // implements only ISet

}
