#pragma once
#include "com/unknown.h"

inline namespace tessarin {

struct IErrorInfo : IUnknown {  // what failed, and where; for a chain, its newest entry
    static constexpr GUID iid = "{1CF2B120-547D-101B-8E65-08002B2BD119}"_guid;
    virtual HRESULT GetGUID(GUID* iid) = 0;  // the interface that failed
    virtual HRESULT GetSource(BSTR* source) = 0;
    virtual HRESULT GetDescription(BSTR* description) = 0;
};
struct ERRORINFO { HRESULT hrError; uint32_t dwMinor; GUID clsid; GUID iid; int32_t dispid; };  // code and interface of an entry
struct IErrorRecords : IUnknown {  // the entries of a chain, newest first; DISP_E_BADINDEX for an index past the last
    static constexpr GUID iid = "{0C733A67-2A1C-11CE-ADE5-00AA0044773D}"_guid;
    virtual HRESULT GetRecordCount(uint32_t* count) = 0;
    virtual HRESULT GetBasicErrorInfo(uint32_t index, ERRORINFO* info) = 0;  // code and interface
    virtual HRESULT GetErrorInfo(uint32_t index, LCID locale, IErrorInfo** info) = 0;  // source and description
};
struct IErrorMessages : IUnknown {  // the descriptions, newest first
    static constexpr GUID iid = "{6C000008-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Message(int32_t index, BSTR* message) = 0;
};
struct IErrorMessages2 : IUnknown {  // IErrorMessages under another identifier; not implemented in this library
    static constexpr GUID iid = "{6C000009-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Message(int32_t index, BSTR* message) = 0;
};
HRESULT GetErrorInfo(uint32_t reserved, IErrorInfo** info);  // returns and removes the thread's error information; S_FALSE and null: none
HRESULT SetErrorInfo(uint32_t reserved, IErrorInfo* info);  // replaces the thread's error information; null: none

struct IErrorChain : IUnknown {  // the errors of the calling thread, newest first
    static constexpr GUID iid = "{7173AE81-241B-11D3-80B2-00C04F686238}"_guid;
    // Adds an error as the newest and returns its code. Only the newest 1000 are kept.
    virtual HRESULT Add(HRESULT code, int32_t reserved, BSTR source, const GUID& iid, BSTR message) = 0;
    virtual HRESULT Clear() = 0;
};
inline constexpr GUID CLSID_ErrorChain = "{8768D0C9-2423-11D3-80B2-00C04F686238}"_guid;

}
