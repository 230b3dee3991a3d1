#pragma once
#include <shared_mutex>
#include "com/unknown.h"
#include "com/variant.h"
#include "halvex/String.h"
#include "objects/forward.h"
#include "objects/property/NameTable.h"

inline namespace tessarin {

// What is known about a radar product, as named values: its times, orbit, calibration and noise. Names match in this letter case alone.
struct IRadarSupportData : IUnknown {
    static constexpr GUID iid = "{47FC23E3-AE3D-4675-ADFF-9DC12DAFE528}"_guid;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;           // adds or replaces; any value
    virtual HRESULT GetPropertyNames(IStringArray** names) = 0;          // in the order of adding
};

// A dataset that has radar support data, or can take them.
struct IRadarDataset : IUnknown {
    static constexpr GUID iid = "{0B8EDC5F-A562-431D-BB5A-2807C5A6210E}"_guid;
    virtual HRESULT get_SupportData(IRadarSupportData** data) = 0;       // null and E_FAIL when there are none
    // Gives the dataset a new, empty object. The one before stays whole for those who hold it.
    virtual HRESULT CreateSupportData(IRadarSupportData** data) = 0;
};

inline constexpr GUID CLSID_RadarSupportData = "{BED1ADD9-F696-4998-9E26-C9A58DD6A49A}"_guid;   // empty at birth

// The class itself, for code that fills it from the product's files.
class RadarSupportData final : public ComObject<RadarSupportData, IRadarSupportData> {
public:
    HRESULT GetProperty(BSTR name, VARIANT* value) override;  HRESULT SetProperty(BSTR name, VARIANT value) override;
    HRESULT GetPropertyNames(IStringArray** names) override;
    void SetText(const wchar_t* name, const String& value);              // white space becomes single blanks, and goes at the ends
    // The text is parsed at once, into an IJSONObject or IJSONArray. E_INVALIDARG when it is no JSON.
    HRESULT SetJSON(const wchar_t* name, const String& text);
    String Save() const;                                                 // one JSON text, from which Load restores everything
    HRESULT Load(const String& text);
private:
    mutable std::shared_mutex lock;
    NameTable<Variant, false> values;
};

}
