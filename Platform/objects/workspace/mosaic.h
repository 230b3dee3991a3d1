#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Many rasters that are shown as one. Not implemented in this library, but by the mosaic datasets of host applications.
struct IMosaicDataset : IUnknown {
    static constexpr GUID iid = "{73B65B1D-3314-444D-A1E1-64BAE578DF7A}"_guid;
    virtual HRESULT get_Catalog(IUnknown** catalog) = 0;  // the table of its rasters: ITable, IDataset and IMosaicCatalog
    virtual HRESULT get_ItemSelector(IUnknown** selector) = 0;  // implements IMosaicItemSelector
};
// A further interface of the table of a mosaic dataset. Not implemented in this library.
struct IMosaicCatalog : IUnknown {
    static constexpr GUID iid = "{6C0DEB2D-98A1-4C0B-AA94-FF3B801AF421}"_guid;
    virtual HRESULT Close() = 0;  // called when the work on the table ends
};
// Finds a raster of a mosaic dataset. Not implemented in this library.
struct IMosaicItemSelector : IUnknown {
    static constexpr GUID iid = "{A6E8318F-E0FA-4CB3-87F8-5BCCD63C21BE}"_guid;
    // whereClause: "Category = 1". The item implements IRasterCatalogItem, and IRasterKeyProperties with "ImageType", "MultispectralCamera"
    // and "ThermalCamera". Null if there is none.
    virtual HRESULT get_FirstItem(BSTR whereClause, IUnknown** item) = 0;
};
// Whether an older version created the mosaic dataset. Mosaic datasets without this interface are treated as older. Not implemented in this
// library.
struct IMosaicVersion : IUnknown {
    static constexpr GUID iid = "{F2B556C2-F901-4244-840B-B84E0C215A8F}"_guid;
    virtual HRESULT get_IsOlderVersion(VARIANT_BOOL* older) = 0;
};

}
