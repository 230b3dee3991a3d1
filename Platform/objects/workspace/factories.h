#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Opens and creates workspaces of one kind. If there is no engine for a database, opening it returns WORKSPACE_E_CONNECT.
struct IWorkspaceFactory : IUnknown {
    static constexpr GUID iid = "{F173FC16-D63A-11D1-AA81-00C04FA33A15}"_guid;
    // connection: its property "DATABASE" is the path. window is ignored.
    virtual HRESULT Open(IPropertySet* connection, int32_t window, IWorkspace** workspace) = 0;
    // For folders, the path of a file opens the folder that contains it.
    virtual HRESULT OpenFromFile(BSTR path, int32_t window, IWorkspace** workspace) = 0;
    // Creates the path in "DATABASE", or parentFolder/baseName with the extension of the kind. The name opens the new workspace.
    // DATASET_E_EXISTS if the path exists.
    virtual HRESULT Create(BSTR parentFolder, BSTR baseName, IPropertySet* connection, int32_t window, IWorkspaceName** name) = 0;
    virtual HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) = 0;  // checks only the path, opens nothing
    virtual HRESULT get_ClassID(IUID** classId) = 0;  // such as CLSID_RasterWorkspaceFactory
};

inline constexpr GUID CLSID_RasterWorkspaceFactory    = "{4C91D963-3390-11D2-8D25-0000F8780535}"_guid;  // a folder of raster files
inline constexpr GUID CLSID_ShapefileWorkspaceFactory = "{A06ADB96-D95C-11D1-AA81-00C04FA33A15}"_guid;  // a folder of *.dbf and *.shp files
inline constexpr GUID CLSID_InMemoryWorkspaceFactory  = "{7F2BC55C-B902-43D0-A566-AA47EA9FDA2C}"_guid;  // memory, one for the process
inline constexpr GUID CLSID_DravelWorkspaceFactory    = "{63DED2D5-4DD5-4D3C-AA7D-ECB28A95ED28}"_guid;  // a folder of grids with vat.ywk
inline constexpr GUID CLSID_TextFileWorkspaceFactory  = "{D9E85B1E-7D03-4833-A96D-2D402FEC8173}"_guid;  // a folder of text tables
inline constexpr GUID CLSID_FileJOVWorkspaceFactory   = "{435C5382-0B1B-4927-910B-22BD2000FD12}"_guid;  // a geodatabase: the folder *.jov
inline constexpr GUID CLSID_SqlWorkspaceFactory       = "{6D1B29EA-466E-4F67-B6B4-98770315B79B}"_guid;  // GeoPackage *.gpkg, created if new
inline constexpr GUID CLSID_AccessWorkspaceFactory    = "{2E6FF121-2333-44D7-944A-7FF2AD844C7E}"_guid;  // *.mdb: no engine in this library
inline constexpr GUID CLSID_QuvWorkspaceFactory       = "{4F395B33-4045-4C09-8C3A-DB72649A824D}"_guid;  // *.quv: no engine in this library
inline constexpr GUID CLSID_MemoryWorkspaceFactory    = "{B406B22C-6EFA-4565-810E-95C9D24FA246}"_guid;  // a second memory workspace

inline constexpr GUID CLSID_GeodatabaseRasterDataset = "{07C76644-58EB-4F6B-8EF5-A776AF1E9654}"_guid;

}
