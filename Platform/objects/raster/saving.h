#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Saves what a raster shows, or the pixels of a dataset, as a new dataset. An existing file of that name is replaced. DATASET_E_EXISTS if
// this process has the file open, or if a geodatabase already contains the name. format: a name of the format catalogue, such as "TIFF".
//
// Missing pixels get the NoData value. Without one, a TIFF stores them in a mask, or, if its pixels are floating-point, as NaN, which the
// file does not declare as its NoData value. Set one on the raster (IRasterProps) if other programs need it.
struct ISaveAs : IUnknown {
    static constexpr GUID iid = "{C7A92E97-597E-4A69-A872-29CB60B5E0DB}"_guid;
    // Exactly S_OK if everything is saved. With a workspace, a folder in the name is ignored; without one, the name specifies the folder,
    // by default the current one. If the raster shows several slices, only the first one is saved: SaveAsRasterDatasetEx saves all.
    virtual HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) = 0;
};

// Saves with options for the new dataset, such as its compression. The definition must not be null.
struct ISaveAs2 : ISaveAs {
    static constexpr GUID iid = "{BA3968E7-A18B-416D-8140-E4A06068CF1B}"_guid;
    using Extends = ISaveAs;
    virtual HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) = 0;
    virtual HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                        IRasterDataset** dataset) = 0;
};

// Can also save all slices of a raster.
struct ISaveAsImpl : IUnknown {
    static constexpr GUID iid = "{21812BBA-BABF-4372-B38A-C37E1A28E66C}"_guid;
    // With the option "ProcessAsMultidimensional" (true), netCDF and Zarr files get all variables and slices that the raster shows; other
    // formats then reject a raster with several slices. options may be null, the definition must not.
    virtual HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                          IPropertySet* options, IRasterDataset** dataset) = 0;
};

}
