// Names of key properties that were set or removed since they were last stored.
#pragma once
#include <set>
#include <utility>
#include "platform.h"

inline namespace tessarin {

// Others may have stored properties of the same raster meanwhile: only those named here are copied to the stored property set.
class PropertyChanges {
public:
    static constexpr int32_t ofDataset = -1;  // as `band`: a property of the dataset itself

    void Add(const wchar_t* name, int32_t band = ofDataset) { names.emplace(band, name); }
    void Add(PropertyChanges others) { names.merge(others.names); }
    bool IsEmpty() const { return names.empty(); }
    bool Has(const wchar_t* name, int32_t band) const { return names.contains({band, name}); }
    HRESULT CarryOver(IPropertySet* source, IPropertySet* target) const;  // a named property that `source` lacks is removed from `target`

private:
    struct Order {  // the dataset first: the list of all bands' properties is one of its own properties
        bool operator()(const std::pair<int32_t, String>& a, const std::pair<int32_t, String>& b) const {
            return a.first != b.first ? a.first < b.first : CompareNoCase(a.second, b.second) < 0;
        }
    };
    std::set<std::pair<int32_t, String>, Order> names;
};

// The live property set of a band within the key properties of its dataset; null if there is none and `make` is false.
ComPtr<IPropertySet> propertiesOfBand(IPropertySet* properties, int32_t band, bool make);

}
