#pragma once
#include "com/unknown.h"

inline namespace tessarin {

struct IMosaicDataset : IUnknown {  // many rasters shown as one, listed in a catalog
    static constexpr GUID iid = "{73B65B1D-3314-444D-A1E1-64BAE578DF7A}"_guid;
    virtual HRESULT get_Catalog(IUnknown** catalog) = 0;  // catalog table of the items: ITable, IDataset, IMosaicCatalog
    virtual HRESULT get_ItemSelector(IUnknown** selector) = 0;  // answers IMosaicItemSelector; the same object serves
};
struct IMosaicCatalog : IUnknown {
    static constexpr GUID iid = "{6C0DEB2D-98A1-4C0B-AA94-FF3B801AF421}"_guid;
    virtual HRESULT Close() = 0;  // one closing call, without arguments, when work on the catalog ends
};
struct IMosaicItemSelector : IUnknown {  // selects items of a mosaic dataset
    static constexpr GUID iid = "{A6E8318F-E0FA-4CB3-87F8-5BCCD63C21BE}"_guid;
    // "Category = 1"; null when none. An item answers IRasterKeyProperties
    virtual HRESULT get_FirstItem(BSTR whereClause, IUnknown** item) = 0;
};  // ("ImageType", "MultispectralCamera", "ThermalCamera") and IRasterCatalogItem
struct IMosaicVersion : IUnknown {  // version interface of a mosaic dataset; without it the dataset counts as older
    static constexpr GUID iid = "{F2B556C2-F901-4244-840B-B84E0C215A8F}"_guid;
    virtual HRESULT get_IsOlderVersion(VARIANT_BOOL* older) = 0;
};

}
