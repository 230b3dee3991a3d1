// The classes of rasters and raster datasets. CLSID_GeneralRaster and CLSID_RasterCursor are in pixels/access.h, CLSID_RasterXformer is in
// transform/rasterXformer.h.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

inline constexpr GUID CLSID_Raster              = "{EDF73EFF-8ABF-4FFA-9A97-54778281ED3B}"_guid;  // initially without bands
inline constexpr GUID CLSID_GdalRasterDataset   = "{51298BDE-B405-446C-8A12-3EABC2716B0B}"_guid;  // on files; initially closed
inline constexpr GUID CLSID_MemoryRasterDataset = "{E3F04C19-BD71-4560-B34D-912ED48FB6A0}"_guid;
inline constexpr GUID CLSID_RasterDatasetName   = "{1016AD35-2D1D-472E-BD6E-DB7051610794}"_guid;

// Lets a workspace open and create datasets without knowing their classes. Implemented by datasets on files, in memory and in geodatabases.
struct IRasterDatasetInit : IUnknown {
    static constexpr GUID iid = "{DB6773A4-3EE8-4AAD-8F5C-6D151D577178}"_guid;
    // name: a file in the workspace's folder, a full path, a URL or the name of a subdataset. workspace may be null. RASTER_E_OPEN if the
    // dataset is missing or cannot be read.
    virtual HRESULT Open(IWorkspace* workspace, BSTR name) = 0;
    // lowerLeft: outer corner of the lower left cell. reference and definition may be null; the definition contains the creation options.
    // Geodatabases accept 0 columns and rows for a raster that has no grid yet. All pixels are initially NoData, and invalid. E_INVALIDARG
    // if the format is unknown, E_NOTIMPL if it is not written here.
    virtual HRESULT Create(IWorkspace* workspace, BSTR name, BSTR format, IPoint* lowerLeft, int32_t columns, int32_t rows,
                           double cellWidth, double cellHeight, int32_t bands, rstPixelType type, ISpatialReference* reference,
                           VARIANT_BOOL permanent, IRasterStorageDef* definition) = 0;
};

}
