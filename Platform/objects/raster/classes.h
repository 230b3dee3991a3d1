// The classes of rasters and raster datasets. CLSID_GeneralRaster and CLSID_RasterCursor stand in pixels/access.h, CLSID_RasterXformer in
// transform/rasterXformer.h.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

inline constexpr GUID CLSID_Raster              = "{EDF73EFF-8ABF-4FFA-9A97-54778281ED3B}"_guid;  // without bands; datasets make full ones
inline constexpr GUID CLSID_GdalRasterDataset   = "{51298BDE-B405-446C-8A12-3EABC2716B0B}"_guid;  // on files; closed at birth
inline constexpr GUID CLSID_MemoryRasterDataset = "{E3F04C19-BD71-4560-B34D-912ED48FB6A0}"_guid;
inline constexpr GUID CLSID_RasterDatasetName   = "{1016AD35-2D1D-472E-BD6E-DB7051610794}"_guid;

// How a workspace opens and makes datasets without knowing their classes. Answered by the datasets on files, in memory and in geodatabases.
struct IRasterDatasetInit : IUnknown {
    static constexpr GUID iid = "{DB6773A4-3EE8-4AAD-8F5C-6D151D577178}"_guid;
    // name: a file in the workspace's folder, a full path, an address or the name of a subdataset. workspace may be null. A dataset that is
    // missing or cannot be read: RASTER_E_OPEN.
    virtual HRESULT Open(IWorkspace* workspace, BSTR name) = 0;
    // lowerLeft: outer corner of the lower left cell. reference and definition may be null; creation options come with the definition.
    // Geodatabases take 0 columns and rows for a raster that has no grid yet. All pixels begin as NoData, and invalid. A format that is
    // unknown or not written here: E_INVALIDARG or E_NOTIMPL.
    virtual HRESULT Create(IWorkspace* workspace, BSTR name, BSTR format, IPoint* lowerLeft, int32_t columns, int32_t rows,
                           double cellWidth, double cellHeight, int32_t bands, rstPixelType type, ISpatialReference* reference,
                           VARIANT_BOOL permanent, IRasterStorageDef* definition) = 0;
};

}
