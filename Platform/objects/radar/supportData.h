#pragma once
#include <shared_mutex>
#include "com/unknown.h"
#include "com/variant.h"
#include "halvex/String.h"
#include "objects/forward.h"
#include "objects/property/NameTable.h"

inline namespace tessarin {

// Metadata of a radar product, as named values: times, orbit, calibration and noise. Names are case-sensitive.
struct IRadarSupportData : IUnknown {
    static constexpr GUID iid = "{47FC23E3-AE3D-4675-ADFF-9DC12DAFE528}"_guid;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;           // adds or replaces the value, which may have any type
    virtual HRESULT GetPropertyNames(IStringArray** names) = 0;          // in the order in which they were added
};

// A dataset that has radar support data, or can take them.
struct IRadarDataset : IUnknown {
    static constexpr GUID iid = "{0B8EDC5F-A562-431D-BB5A-2807C5A6210E}"_guid;
    virtual HRESULT get_SupportData(IRadarSupportData** data) = 0;       // null and E_FAIL if there are none
    // Replaces the support data by a new, empty object. Callers may continue to use the previous one.
    virtual HRESULT CreateSupportData(IRadarSupportData** data) = 0;
};

inline constexpr GUID CLSID_RadarSupportData = "{BED1ADD9-F696-4998-9E26-C9A58DD6A49A}"_guid;   // initially empty

// The class of CLSID_RadarSupportData, for code that fills the object from the product's files.
class RadarSupportData final : public ComObject<RadarSupportData, IRadarSupportData> {
public:
    HRESULT GetProperty(BSTR name, VARIANT* value) override;  HRESULT SetProperty(BSTR name, VARIANT value) override;
    HRESULT GetPropertyNames(IStringArray** names) override;
    void SetText(const wchar_t* name, const String& value);              // white space becomes single spaces, and is trimmed at the ends
    // Stores the parsed text: an IJSONObject or IJSONArray. E_INVALIDARG if it is neither.
    HRESULT SetJSON(const wchar_t* name, const String& text);
    String Save() const;                                                 // one JSON text, from which Load restores everything
    HRESULT Load(const String& text);
private:
    mutable std::shared_mutex lock;
    NameTable<Variant, false> values;
};

}
