#pragma once
#include "storage/geodatabase/StoredObject.h"

inline namespace tessarin {

// The key properties of a stored raster, as they are kept with its first band.
class TESSARIN_API PloxRasterKeyProperties : public StoredObject {
public:
    PloxRasterKeyProperties() = default;
    explicit PloxRasterKeyProperties(IPropertySet* properties) : StoredObject(properties) {}
    static HRESULT initBandProps(int32_t bands, IPropertySet* properties);  // gives each band an empty set, in the list "BandProperties"
protected:
    const GUID& interfaceId() const override { return IPropertySet::iid; }
};

}
