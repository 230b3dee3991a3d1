#pragma once
#include "com/answer.h"

inline namespace tessarin {

// Versions of the product family for which documents can be stored, numbered without gaps. Transforms and filters are supported from 2 on,
// functions and argument lists from 4, commands from 8, block-wise operations from 9.
enum norvVeltisVersion : int32_t { norvVeltisVersionOldest = 0, norvVeltisVersionNewest = 9 };

norvVeltisVersion HxStreamGetDocumentVersion(IStream* stream);  // the version of an object stream; the newest for other streams
// The record version to write: table[version], or the last entry for versions beyond the table. -1: the object cannot be saved.
int16_t HxStreamGetSaveVersion(norvVeltisVersion version, int32_t length, const int16_t* table);

struct IDocumentVersionSupport : IUnknown {  // specifies for which versions of the family an object can be stored
    static constexpr GUID iid = "{6C000006-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) = 0;
    // Converts nothing in this library: returns S_OK and leaves object unchanged.
    virtual HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** object) = 0;
};
struct IDocumentVersionSupportGEN : IUnknown {  // IDocumentVersionSupport for transforms
    static constexpr GUID iid = "{6C000007-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) = 0;
    virtual HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** object) = 0;
};

// Copies and compares objects by value. Rasters are an exception: a clone has the same bands, and a raster is only equal to itself.
struct IClone : IUnknown {
    static constexpr GUID iid = "{9BFF8AEB-E415-11D0-943C-080009EEBECB}"_guid;
    virtual HRESULT Clone(IClone** copy) = 0;  // deep; never null on success
    virtual HRESULT Assign(IClone* source) = 0;  // copies the state of `source`
    virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) = 0;  // by value; false for null and other classes
    virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) = 0;  // whether both are the same object
};

// A copy through IClone, as the requested interface. A null source gives null and S_OK; E_NOINTERFACE if the object cannot be cloned.
template <class T> HRESULT CloneAs(IUnknown* source, T** copy) {
    RETURN_IF_FAILED(answer(nullptr, copy));
    if (!source) return S_OK;
    const auto cloneable = query<IClone>(source);
    if (!cloneable) return E_NOINTERFACE;
    ComPtr<IClone> clone;
    RETURN_IF_FAILED(cloneable->Clone(&clone));
    if (!clone) return E_FAIL;
    return queryTo(clone, copy);
}

struct IUID : IUnknown {  // a class identifier as an object
    static constexpr GUID iid = "{3B916CDD-E139-11D2-9F38-00C04F6BC61A}"_guid;
    virtual HRESULT get_Value(VARIANT* text) = 0;  // "{...}"
    virtual HRESULT put_Value(VARIANT text) = 0;  // identifier or class name; CO_E_CLASSSTRING if it is unknown
    virtual HRESULT PutGuid(const GUID& value) = 0;
    virtual HRESULT GetGuid(GUID* value, int32_t reserved) = 0;  // reserved is ignored
    virtual HRESULT Compare(IUID* other, VARIANT_BOOL* equal) = 0;
};
// Implements IUID, IClone and IPersistStream; initially all zero.
inline constexpr GUID CLSID_UID = "{78FF7FA1-FB2F-11D1-94A2-080009EEBECB}"_guid;

struct IConnectionPointContainer : IUnknown {  // marker interface of datasets that raise events; not implemented in this library
    static constexpr GUID iid = "{B196B284-BAB4-101A-B69C-00AA00341D07}"_guid;
};

}
