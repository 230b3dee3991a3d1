#pragma once
#include "com/answer.h"

inline namespace tessarin {

// Versions of the product family, for which documents are stored; those between count on. From 2 transforms and filters are supported, from
// 4 functions and argument lists, from 8 commands, from 9 block-wise operations.
enum norvVeltisVersion : int32_t { norvVeltisVersionOldest = 0, norvVeltisVersionNewest = 9 };

norvVeltisVersion HxStreamGetDocumentVersion(IStream* stream);  // of an object stream its own, of any other the newest
// The record version to write: table[version], or the last entry for versions beyond the table; -1: cannot be saved.
int16_t HxStreamGetSaveVersion(norvVeltisVersion version, int32_t length, const int16_t* table);

struct IDocumentVersionSupport : IUnknown {  // tells from which version of the family on an object can be stored
    static constexpr GUID iid = "{6C000006-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) = 0;
    // No class here converts anything: S_OK, and object stays as it was.
    virtual HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** object) = 0;
};
struct IDocumentVersionSupportGEN : IUnknown {  // IDocumentVersionSupport for transforms
    static constexpr GUID iid = "{6C000007-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) = 0;
    virtual HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** object) = 0;
};

// Copies and compares objects by value. But a raster's clone shows the same bands, and a raster equals none but itself.
struct IClone : IUnknown {
    static constexpr GUID iid = "{9BFF8AEB-E415-11D0-943C-080009EEBECB}"_guid;
    virtual HRESULT Clone(IClone** copy) = 0;  // deep; a success always comes with an object
    virtual HRESULT Assign(IClone* source) = 0;  // takes over the other's state
    virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) = 0;  // by value; false for null and other classes
    virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) = 0;  // the same object
};

// A copy through IClone, as the wanted interface. Null gives null and S_OK; E_NOINTERFACE for an object that cannot be cloned.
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
    virtual HRESULT put_Value(VARIANT text) = 0;  // identifier or programmatic name; unknown: CO_E_CLASSSTRING
    virtual HRESULT PutGuid(const GUID& value) = 0;
    virtual HRESULT GetGuid(GUID* value, int32_t reserved) = 0;  // reserved is ignored
    virtual HRESULT Compare(IUID* other, VARIANT_BOOL* equal) = 0;
};
// IUID, IClone, IPersistStream; all zero
inline constexpr GUID CLSID_UID = "{78FF7FA1-FB2F-11D1-94A2-080009EEBECB}"_guid;

struct IConnectionPointContainer : IUnknown {  // a mark of datasets that tell of events; no class here has it
    static constexpr GUID iid = "{B196B284-BAB4-101A-B69C-00AA00341D07}"_guid;
};

}
