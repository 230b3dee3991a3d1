#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Objects by key ("object cache", "process-wide object table"). Keys are VT_BSTR and match exactly.
struct IRasterObjectCache : IUnknown {
    static constexpr GUID iid = "{70E17160-11C3-40F5-87FD-3E58826B3B3A}"_guid;
    virtual HRESULT Add(VARIANT key, IUnknown* object) = 0;                 // also "put": replaces; a null object removes
    virtual HRESULT Get(VARIANT key, IUnknown** object) = 0;                // also "look up": S_OK on a hit, else S_FALSE and null
    virtual HRESULT Remove(VARIANT key) = 0;                                // missing: S_FALSE
    virtual HRESULT RemoveAll() = 0;                                        // also "clear"; objects are released outside the lock
};
// Keys in use: "__CloneMD__", "SystemFunctionTemplates", "_IgnoreFunctionArguments_" (an IValueHolder with
// argument names separated by ";").
inline constexpr GUID CLSID_RasterObjectCache = "{A8805EE5-2694-40D8-8008-01935DF017D9}"_guid;
// a second, separate store. Datasets opened by block-wise operations, by complete name.
// It is emptied whenever any command is destroyed and at the end of an operation.
inline constexpr GUID CLSID_CommandCache = "{C3AD4010-B5E2-4D43-8CC1-C37F482AA247}"_guid;

// Settings of the running tool: "GPT", "GPEnvMgr", "GPLyrProps", "_gptbkup" and every raster
// environment setting. Names match in any letter case.
struct ISharedPropertyStore : IUnknown {
    static constexpr GUID iid = "{67A6A891-6328-410A-B06C-F838DFC6FBE2}"_guid;
    virtual HRESULT GetValue(BSTR name, VARIANT* value) = 0;                // S_OK always; absent: VT_EMPTY
    virtual HRESULT SetValue(BSTR name, VARIANT value) = 0;                 // VT_EMPTY removes
};
inline constexpr GUID CLSID_SharedPropertyStore = "{FD11A9D1-5E34-4A95-802A-5B9CEC40AF10}"_guid;

}
