#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Named values of rasters, datasets and functions, for the object as a whole and for each band (from 0).
struct IRasterKeyProperties : IUnknown {
    static constexpr GUID iid = "{01002227-F833-40AA-A0C9-429EA383C51F}"_guid;
    // Missing properties: S_FALSE from rasters and functions, a failure from datasets. Pass VT_EMPTY: functions may leave value unchanged.
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;
    virtual HRESULT RemoveProperty(BSTR name) = 0;
    virtual HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) = 0;
    virtual HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) = 0;   // missing: S_FALSE from datasets, too
    virtual HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) = 0;
    virtual HRESULT RemoveBandProperty(BSTR name, int32_t band) = 0;
    virtual HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) = 0;
};

}
