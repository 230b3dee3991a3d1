#pragma once
#include "storage/geodatabase/StoredObject.h"

inline namespace tessarin {

// The transform that leads a stored band to the map, as it is kept with the band.
class TESSARIN_API PloxRasterXform : public StoredObject {
public:
    PloxRasterXform() = default;
    explicit PloxRasterXform(IGeodataXform* transform) : StoredObject(transform) {}
    bool serializable() const override;  // not an identity without a spatial reference: it says nothing
protected:
    const GUID& interfaceId() const override { return IGeodataXform::iid; }
};

}
