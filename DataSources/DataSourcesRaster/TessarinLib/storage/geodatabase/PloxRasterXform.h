#pragma once
#include "storage/geodatabase/StoredObject.h"

inline namespace tessarin {

// The transform from a stored band to map coordinates, as stored with the band.
class TESSARIN_API PloxRasterXform : public StoredObject {
public:
    PloxRasterXform() = default;
    explicit PloxRasterXform(IGeodataXform* transform) : StoredObject(transform) {}
    bool serializable() const override;  // false for an identity without a spatial reference, which is not stored
protected:
    const GUID& interfaceId() const override { return IGeodataXform::iid; }
};

}
