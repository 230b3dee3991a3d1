#pragma once
#include "com/unknown.h"

inline namespace tessarin {

struct IJSONArray; struct IJSONWriter;

// An object of a JSON document: named members in order. The typed getters set `found` (VARIANT_TRUE or VARIANT_FALSE; may be null) to
// whether the member exists and has that type; if not, they return S_FALSE and leave the value unchanged. Names match exactly.
struct IJSONObject : IUnknown {
    static constexpr GUID iid = "{EEA70515-FA6B-4DEE-AB79-D7935BF3A838}"_guid;
    virtual HRESULT Parse(BSTR text) = 0;                                   // not a JSON object: E_INVALIDARG, and the object is empty
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetMember(int32_t index, BSTR* name, VARIANT* value) = 0;       // in document order; index out of range: E_INVALIDARG
    virtual HRESULT GetValue(BSTR name, VARIANT* value, VARIANT_BOOL* found) = 0;   // any type
    virtual HRESULT GetString(BSTR name, BSTR* value, VARIANT_BOOL* found) = 0;     // a number or boolean is converted: "1498", "true"
    virtual HRESULT GetBoolean(BSTR name, VARIANT_BOOL* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetLong(BSTR name, int32_t* value, VARIANT_BOOL* found) = 0;    // a number without fraction that fits; never a string
    virtual HRESULT GetDouble(BSTR name, double* value, VARIANT_BOOL* found) = 0;   // any number; never a string
    virtual HRESULT GetObject(BSTR name, IJSONObject** value, VARIANT_BOOL* found) = 0;   // the live member
    virtual HRESULT GetArray(BSTR name, IJSONArray** value, VARIANT_BOOL* found) = 0;     // the live member
    virtual HRESULT Exists(BSTR name, VARIANT_BOOL* exists) = 0;
    virtual HRESULT PutValue(BSTR name, VARIANT value) = 0;                 // adds or replaces
    virtual HRESULT PutString(BSTR name, BSTR value) = 0;
    virtual HRESULT PutObject(BSTR name, IJSONObject* value) = 0;           // E_INVALIDARG if value is this object, or contains it
    virtual HRESULT PutArray(BSTR name, IJSONArray* value) = 0;
    virtual HRESULT AddNewObject(BSTR name, IJSONObject** value) = 0;       // an empty one
    virtual HRESULT Remove(BSTR name) = 0;                                  // missing: S_FALSE
    virtual HRESULT put_EscapeText(VARIANT_BOOL escape) = 0;                // true: escapes non-ASCII characters. False by default
    virtual HRESULT ToText(int32_t indentation, BSTR* text) = 0;            // 0: one line
    virtual HRESULT Write(IJSONWriter* writer) = 0;                         // writes itself through a writer
};

// IJSONObject under another identifier, for objects that write themselves to JSON and for reading radar metadata. It adds nothing.
struct IJSONObjectEx : IJSONObject {
    static constexpr GUID iid = "{F02F60B9-323F-4B0C-BE43-07F798D3922C}"_guid;
    using Extends = IJSONObject;
};
// Initially empty. Implements IJSONObject, IJSONObjectEx, IClone and IPersistStream (as JSON text).
inline constexpr GUID CLSID_JSONObject = "{DB25E387-8D9F-4D79-B1DF-8F65694465F0}"_guid;

// An array of a JSON document. Its methods work like those of IJSONObject.
struct IJSONArray : IUnknown {
    static constexpr GUID iid = "{99EDD4E2-2D7D-4996-BDF5-184B6420BDAC}"_guid;
    virtual HRESULT Parse(BSTR text) = 0;                                   // not a JSON array: E_INVALIDARG, and the array is empty
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetValue(int32_t index, VARIANT* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetString(int32_t index, BSTR* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetBoolean(int32_t index, VARIANT_BOOL* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetLong(int32_t index, int32_t* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetDouble(int32_t index, double* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetObject(int32_t index, IJSONObject** value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetArray(int32_t index, IJSONArray** value, VARIANT_BOOL* found) = 0;
    virtual HRESULT AddValue(VARIANT value) = 0;
    virtual HRESULT AddString(BSTR value) = 0;
    virtual HRESULT AddObject(IJSONObject* value) = 0;
    virtual HRESULT AddArray(IJSONArray* value) = 0;
    virtual HRESULT put_EscapeText(VARIANT_BOOL escape) = 0;
    virtual HRESULT ToText(int32_t indentation, BSTR* text) = 0;
    virtual HRESULT Write(IJSONWriter* writer) = 0;
};
inline constexpr GUID CLSID_JSONArray = "{7F763998-814E-45BD-9EBD-28CDA2A10FC6}"_guid;   // empty; IJSONArray, IClone, IPersistStream

// Returns the whole text of a stream, for parsing.
struct IJSONReader : IUnknown {
    static constexpr GUID iid = "{06F1AE06-907C-482A-879B-0C53B0407BF2}"_guid;
    virtual HRESULT put_Stream(IStream* stream) = 0;
    virtual HRESULT get_Text(BSTR* text) = 0;  // UTF-8, or UTF-16 by its byte order mark; E_FAIL beyond 102400000 bytes
};
inline constexpr GUID CLSID_JSONReader = "{56483979-CC86-4C32-B4A5-ED11BABF64F7}"_guid;

// Writes JSON to a stream, as UTF-8. Names are null in arrays and for the outermost value.
struct IJSONWriter : IUnknown {
    static constexpr GUID iid = "{F852CCC2-4B26-4F36-8436-04C135EF497C}"_guid;
    virtual HRESULT put_Stream(IStream* stream) = 0;
    virtual HRESULT put_Indented(VARIANT_BOOL indented) = 0;                // with line breaks and indentation, for people
    virtual HRESULT BeginObject(BSTR name) = 0;
    virtual HRESULT EndObject() = 0;
    virtual HRESULT BeginArray(BSTR name) = 0;
    virtual HRESULT EndArray() = 0;
    virtual HRESULT WriteLong(BSTR name, int32_t value) = 0;
    virtual HRESULT WriteBoolean(BSTR name, VARIANT_BOOL value) = 0;
    virtual HRESULT WriteValue(BSTR name, VARIANT value) = 0;
};
inline constexpr GUID CLSID_JSONWriter = "{6BBF1E12-FDE4-4C73-BFD5-A99E9B303188}"_guid;

}
