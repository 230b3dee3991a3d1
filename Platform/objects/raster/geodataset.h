#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Image space of everything below: x is the column, y the negated row, whole numbers are pixel centres.
// A picture without map position has the native extent (-0.5, 0.5 - rows, columns - 0.5, 0.5).

struct IGeoDataset : IUnknown {
    static constexpr GUID iid = "{34C20004-4D3C-11D0-92D8-00805F7C28B0}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // may be null
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;                        // a copy, cell corners; E_PENDING or null when there is none
};

struct IGeoDataset2 : IGeoDataset {
    static constexpr GUID iid = "{8FEFCCB6-9519-4700-9E01-3450106A11A4}"_guid;
    using Extends = IGeoDataset;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;               // image to map; may be null
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;                  // in image space
};

struct IGeoDatasetSchemaEdit : IUnknown {
    static constexpr GUID iid = "{6B267C02-28CC-11D3-9F67-00C04F6BDF0C}"_guid;
    virtual HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) = 0;
    virtual HRESULT AlterSpatialReference(ISpatialReference* reference) = 0;   // relabels, moves no pixel; stored in or beside the file
};

struct IGeoDatasetSchemaEdit2 : IGeoDatasetSchemaEdit {
    static constexpr GUID iid = "{0A6A2FAA-047D-4792-8732-D766D496BECA}"_guid;
    using Extends = IGeoDatasetSchemaEdit;
    virtual HRESULT AlterGeodataXform(IGeodataXform* xform) = 0;               // stored with the dataset; a new dataset gets it after its
// pixels were written in native space, and before its spatial reference
};

// Elevation source: every raster is one.
struct IElevation : IUnknown {
    static constexpr GUID iid = "{3CC91D7F-77D4-4CF4-B1AD-B8751A639C97}"_guid;
    // projects the point in place; S_FALSE and -9999.0 without a value
    virtual HRESULT GetZ(IPoint* point, double* z) = 0;
};

}
