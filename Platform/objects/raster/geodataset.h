#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// The georeferencing of a dataset.
struct IGeoDataset : IUnknown {
    static constexpr GUID iid = "{34C20004-4D3C-11D0-92D8-00805F7C28B0}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // may be null
    // The outer edges of the cells; null or a failure if there is no extent. Returns a copy, but bands return the live object, which
    // must be cloned before it is changed.
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
};

// The native space of a dataset, with which its pixels are aligned, and the transformation to map coordinates. If the pixels are aligned
// with the axes of the map, native space is the map, and the transform is the identity. Otherwise, as for photographs and rotated scenes,
// native space is image space: x is the column, y the negated row, and pixel centres have integer coordinates. The native extent is
// then (-0.5, 0.5 - rows, columns - 0.5, 0.5).
struct IGeoDataset2 : IGeoDataset {
    static constexpr GUID iid = "{8FEFCCB6-9519-4700-9E01-3450106A11A4}"_guid;
    using Extends = IGeoDataset;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;               // forward: native space to map; may be null
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;
};

// Changes the spatial reference of a dataset.
struct IGeoDatasetSchemaEdit : IUnknown {
    static constexpr GUID iid = "{6B267C02-28CC-11D3-9F67-00C04F6BDF0C}"_guid;
    virtual HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) = 0;
    // Pixels and coordinates are unchanged: only the reference is replaced. The new one is stored in the file or next to it.
    virtual HRESULT AlterSpatialReference(ISpatialReference* reference) = 0;
};

// Also changes the transformation to map coordinates.
struct IGeoDatasetSchemaEdit2 : IGeoDatasetSchemaEdit {
    static constexpr GUID iid = "{0A6A2FAA-047D-4792-8732-D766D496BECA}"_guid;
    using Extends = IGeoDatasetSchemaEdit;
    // The transform is stored with the dataset. It applies to the native extent, which is unchanged: for a transform from image space
    // (IGeoDataset2), create the dataset with its lower left corner at (-0.5, 0.5 - rows) and cells of 1. Set the transform of a new
    // dataset after its pixels and before its spatial reference.
    virtual HRESULT AlterGeodataXform(IGeodataXform* xform) = 0;
};

// Heights at map positions. Implemented by every raster.
struct IElevation : IUnknown {
    static constexpr GUID iid = "{3CC91D7F-77D4-4CF4-B1AD-B8751A639C97}"_guid;
    // Projects `point` itself to the raster's reference: pass a new point to each call. S_FALSE and -9999 if there is no valid pixel.
    virtual HRESULT GetZ(IPoint* point, double* z) = 0;
};

}
