#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

inline constexpr GUID CLSID_Raster              = "{EDF73EFF-8ABF-4FFA-9A97-54778281ED3B}"_guid;
inline constexpr GUID CLSID_GdalRasterDataset   = "{51298BDE-B405-446C-8A12-3EABC2716B0B}"_guid;   // FileRasterDataset; closed at birth
inline constexpr GUID CLSID_MemoryRasterDataset = "{E3F04C19-BD71-4560-B34D-912ED48FB6A0}"_guid;
inline constexpr GUID CLSID_RasterDatasetName   = "{1016AD35-2D1D-472E-BD6E-DB7051610794}"_guid;
// CLSID_GeneralRaster {C0A039BA-5329-11D2-AAAD-00C04FA375FB} and CLSID_RasterCursor: pixels.
// CLSID_RasterXformer {779BCAAD-7557-4AAE-A2A9-1A4B19573AD4}: geo.

// How a workspace makes datasets without knowing the classes above it. Answered by both dataset classes.
struct IRasterDatasetInit : IUnknown {
    static constexpr GUID iid = "{DB6773A4-3EE8-4AAD-8F5C-6D151D577178}"_guid;
    // name: a file in the workspace's folder, a full path, a URL or a subdataset name. workspace may be null.
    // A dataset that is missing or unreadable: 0x80048018 "Failed to open raster dataset".
    virtual HRESULT Open(IWorkspace* workspace, BSTR name) = 0;
    // lowerLeft: outer corner of the lower-left cell. reference and definition may be null; creation options come with the definition.
    // 0 columns and rows (geodatabases): no grid yet.
    // All pixels start as NoData and invalid. Unknown format: E_INVALIDARG; one that cannot be written: E_NOTIMPL.
    virtual HRESULT Create(IWorkspace* workspace, BSTR name, BSTR format, IPoint* lowerLeft, int32_t columns, int32_t rows,
                           double cellWidth, double cellHeight, int32_t bands, rstPixelType type, ISpatialReference* reference,
                           VARIANT_BOOL permanent, IRasterStorageDef* definition) = 0;
};

}
