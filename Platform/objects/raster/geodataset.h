#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Where a dataset lies on the map.
struct IGeoDataset : IUnknown {
    static constexpr GUID iid = "{34C20004-4D3C-11D0-92D8-00805F7C28B0}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // may be null
    // To the edges of the cells; null or a failure when there is none. A copy, but for a band the live object: clone it before you change
    // it.
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
};

// The native space of a dataset, in which its pixels lie, and the way from there to the map. For a dataset along the axes of its map that
// space is the map itself, and the transform changes nothing. For others, such as photographs and turned scenes, it is image space: x is
// the column, y the negated row, whole numbers are pixel centres, and the extent is (-0.5, 0.5 - rows, columns - 0.5, 0.5).
struct IGeoDataset2 : IGeoDataset {
    static constexpr GUID iid = "{8FEFCCB6-9519-4700-9E01-3450106A11A4}"_guid;
    using Extends = IGeoDataset;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;               // forward: native space to map; may be null
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;
};

// Gives a dataset another place.
struct IGeoDatasetSchemaEdit : IUnknown {
    static constexpr GUID iid = "{6B267C02-28CC-11D3-9F67-00C04F6BDF0C}"_guid;
    virtual HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) = 0;
    // Pixels and coordinates stay: only the reference is another one. It is stored in the file or beside it.
    virtual HRESULT AlterSpatialReference(ISpatialReference* reference) = 0;
};

// Gives a dataset another way to the map, too.
struct IGeoDatasetSchemaEdit2 : IGeoDatasetSchemaEdit {
    static constexpr GUID iid = "{0A6A2FAA-047D-4792-8732-D766D496BECA}"_guid;
    using Extends = IGeoDatasetSchemaEdit;
    // Stored with the dataset. It leads from the native extent, which stays: for one from image space (IGeoDataset2) make the dataset with
    // its lower left corner at (-0.5, 0.5 - rows) and cells of 1. A new dataset gets its transform after its pixels and before its spatial
    // reference.
    virtual HRESULT AlterGeodataXform(IGeodataXform* xform) = 0;
};

// Heights at places on the map. Every raster is a source of them.
struct IElevation : IUnknown {
    static constexpr GUID iid = "{3CC91D7F-77D4-4CF4-B1AD-B8751A639C97}"_guid;
    // Projects the point itself into the raster's reference: give each call one of its own. S_FALSE and -9999 without a value.
    virtual HRESULT GetZ(IPoint* point, double* z) = 0;
};

}
