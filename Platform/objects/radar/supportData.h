#pragma once
#include <shared_mutex>
#include "com/unknown.h"
#include "com/variant.h"
#include "halvex/String.h"
#include "objects/forward.h"
#include "objects/property/NameTable.h"

inline namespace tessarin {

// Named values of one radar product
struct IRadarSupportData : IUnknown {
    static constexpr GUID iid = "{47FC23E3-AE3D-4675-ADFF-9DC12DAFE528}"_guid;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;           // adds or replaces; any VARIANT, kept as it is
    virtual HRESULT GetPropertyNames(IStringArray** names) = 0;          // in the order of writing; empty list when none
};

// Answered by datasets that carry, or can take, support data.
struct IRadarDataset : IUnknown {
    static constexpr GUID iid = "{0B8EDC5F-A562-431D-BB5A-2807C5A6210E}"_guid;
    virtual HRESULT get_SupportData(IRadarSupportData** data) = 0;       // none: E_FAIL and null
    virtual HRESULT CreateSupportData(IRadarSupportData** data) = 0;     // attaches a new, empty object in place of
};                                                                       // an earlier one, which stays whole for those who hold it

inline constexpr GUID CLSID_RadarSupportData = "{BED1ADD9-F696-4998-9E26-C9A58DD6A49A}"_guid;   // IRadarSupportData only; empty at birth

// The class behind it, for those who fill it.
class RadarSupportData final : public ComObject<RadarSupportData, IRadarSupportData> {
public:
    HRESULT GetProperty(BSTR name, VARIANT* value) override;  HRESULT SetProperty(BSTR name, VARIANT value) override;
    HRESULT GetPropertyNames(IStringArray** names) override;
    void SetText(const wchar_t* name, const String& value);              // white space: none at the ends, single blanks inside
    // parsed here, once, into an IJSONArray or IJSONObject; no JSON: E_INVALIDARG
    HRESULT SetJSON(const wchar_t* name, const String& text);
    String Save() const;                                                 // one JSON text, from which Load restores everything
    HRESULT Load(const String& text);
private:
    mutable std::shared_mutex lock;
    NameTable<Variant, false> values;
};

}
