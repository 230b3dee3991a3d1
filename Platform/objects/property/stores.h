#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Objects shared by the whole process, by key. A key is VT_BSTR and matches exactly.
struct IRasterObjectCache : IUnknown {
    static constexpr GUID iid = "{70E17160-11C3-40F5-87FD-3E58826B3B3A}"_guid;
    virtual HRESULT Add(VARIANT key, IUnknown* object) = 0;                 // replaces an object of that key; null removes it
    virtual HRESULT Get(VARIANT key, IUnknown** object) = 0;                // null and S_FALSE when there is none
    virtual HRESULT Remove(VARIANT key) = 0;                                // S_FALSE when there is none
    virtual HRESULT RemoveAll() = 0;
};
// The library itself uses the keys "__CloneMD__", "SystemFunctionTemplates", "_GenerateRasterHelper" and "_IgnoreFunctionArguments_" (an
// IValueHolder with names of arguments, separated by ";").
inline constexpr GUID CLSID_RasterObjectCache = "{A8805EE5-2694-40D8-8008-01935DF017D9}"_guid;
// A separate store for objects shared by commands. It is emptied whenever a command is destroyed.
inline constexpr GUID CLSID_CommandCache = "{C3AD4010-B5E2-4D43-8CC1-C37F482AA247}"_guid;

// Process-wide settings of the running tool: "GPT", "GPEnvMgr", "GPLyrProps", "_gptbkup" (ScopedEnvironment.h) and every setting of the
// raster environment. Names are case-insensitive.
struct ISharedPropertyStore : IUnknown {
    static constexpr GUID iid = "{67A6A891-6328-410A-B06C-F838DFC6FBE2}"_guid;
    virtual HRESULT GetValue(BSTR name, VARIANT* value) = 0;                // S_OK always; VT_EMPTY when there is none
    virtual HRESULT SetValue(BSTR name, VARIANT value) = 0;                 // VT_EMPTY removes
};
inline constexpr GUID CLSID_SharedPropertyStore = "{FD11A9D1-5E34-4A95-802A-5B9CEC40AF10}"_guid;

}
