#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Saves as a new dataset: of a raster what it shows, of a dataset its pixels. A file of that name is replaced, unless this process has it
// open; then, and for a name that a geodatabase has already: DATASET_E_EXISTS. format: a name of the format catalogue, such as "TIFF".
//
// Missing pixels get the NoData value. Without one a mask tells them in a TIFF, unless its pixels are floating-point: there they are NaN,
// and the file declares no NoData value for it. Put one on the raster (IRasterProps) where other programs need it.
struct ISaveAs : IUnknown {
    static constexpr GUID iid = "{C7A92E97-597E-4A69-A872-29CB60B5E0DB}"_guid;
    // Exactly S_OK when all is saved. With a workspace a folder in the name is dropped; without one the name brings the folder, or the
    // current one counts. Of several slices the file gets the one that the raster shows first: SaveAsRasterDatasetEx saves all.
    virtual HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) = 0;
};

// Saves with options of the new dataset, such as its compression. The definition may not be null.
struct ISaveAs2 : ISaveAs {
    static constexpr GUID iid = "{BA3968E7-A18B-416D-8140-E4A06068CF1B}"_guid;
    using Extends = ISaveAs;
    virtual HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) = 0;
    virtual HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                        IRasterDataset** dataset) = 0;
};

// Saves slices, too.
struct ISaveAsImpl : IUnknown {
    static constexpr GUID iid = "{21812BBA-BABF-4372-B38A-C37E1A28E66C}"_guid;
    // With the option "ProcessAsMultidimensional" (true) netCDF and Zarr files get all variables and slices that the raster shows; other
    // formats refuse a raster with several slices then. options may be null, the definition may not.
    virtual HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                          IPropertySet* options, IRasterDataset** dataset) = 0;
};

}
