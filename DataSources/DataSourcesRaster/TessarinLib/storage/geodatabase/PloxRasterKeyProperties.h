#pragma once
#include "storage/geodatabase/StoredObject.h"

inline namespace tessarin {

// The key properties of a stored raster, as stored with its first band.
class TESSARIN_API PloxRasterKeyProperties : public StoredObject {
public:
    PloxRasterKeyProperties() = default;
    explicit PloxRasterKeyProperties(IPropertySet* properties) : StoredObject(properties) {}
    static HRESULT initBandProps(int32_t bands, IPropertySet* properties);  // an empty property set per band, in the list "BandProperties"
protected:
    const GUID& interfaceId() const override { return IPropertySet::iid; }
};

}
