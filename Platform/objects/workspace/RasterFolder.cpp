/*
 * Presents a folder of raster files as a workspace that lists, opens, creates and deletes rasters.
 * Listing compares the names in the folder with the extensions of the format catalogue and opens
 * none of the files. Opening and creating choose a dataset class and pass the workspace itself to
 * openRaster or createRaster, except that function files are opened through a dataset name.
 * Deletion goes through deleteRasterFiles or deleteNamed.
 */
#include <set>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/function/functionDataset.h"
#include "objects/pixels/formats.h"
#include "objects/workspace/RasterCreation.h"
#include "objects/workspace/Workspaces.h"
#include "os/files.h"

inline namespace tessarin {

namespace workspaces {
namespace {

// The extensions of the format catalogue, in lower case and with their dots.
std::set<String> rasterExtensions(bool ofFolders) {
    std::set<String> extensions;
    ComPtr<IRasterFormatEnumeration> catalogue;
    int32_t count = 0;
    // Without a catalogue the count stays 0 and the set empty, so that no raster is listed and no
    // error is reported.
    if (SUCCEEDED(HxCreateInstance(CLSID_RasterFormatCatalogue, catalogue))) catalogue->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterFormat> format;
        BString pattern;
        VARIANT_BOOL isFolder = VARIANT_FALSE;
        if (catalogue->get_Format(i, &format) != S_OK || format->get_ExtensionTemplate(&pattern) != S_OK) continue;
        format->get_IsFolder(&isFolder);
        if (bool(isFolder) != ofFolders) continue;
        // A template such as "*.tif;*.tiff" gives ".tif" and ".tiff", because Mid(1) drops the
        // asterisk. Items of one or two characters, such as "*.", contain no extension.
        for (const String& item : DelimitedList(pattern, L';'))
            if (item.Length() > 2) extensions.insert(item.Mid(1));
    }
    return extensions;
}

HRESULT openFunctionDataset(const String& folder, const wchar_t* name, IRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    // An absolute name replaces the folder, while a relative one is appended to it.
    FileSystemPath path(PathIsRelativeW(name) ? folder : String(name));
    if (PathIsRelativeW(name)) path.AppendFile(name);
    ComPtr<IFunctionRasterDatasetName> datasetName;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDatasetName, datasetName));
    RETURN_IF_FAILED(datasetName->put_Path(BString(path.Text())));
    RETURN_IF_FAILED(query<IName>(datasetName)->Open(&object));
    return query<IRasterDataset>(object).copyTo(dataset);
}

class RasterFolder final : public ComObject<RasterFolder, Workspace, IFileRasterWorkspace, IExtendedRasterWorkspace, IDatasetDeletion> {
public:
    explicit RasterFolder(const String& folder) : ComObject(folder, CLSID_RasterWorkspaceFactory) {}

    HRESULT get_DatasetNames(norvDatasetType type, IEnumDatasetName** names) override {
        RETURN_IF_FAILED(answer(nullptr, names));
        if (type != norvDatasetTypeRaster) return E_NOTIMPL;
        return guarded([&] {
            const std::set<String> fileExtensions = rasterExtensions(false), folderExtensions = rasterExtensions(true);
            std::vector<String> rasters;
            DirectoryCursor entries;
            for (entries.Open(location.Path()); entries.Next();) {
                const String name = entries.GetName();
                // The last dot counts: in "Dem.TIF" it is at 3, and Mid(3) in lower case is
                // ".tif". A name without a dot (-1), or with its only dot at the start, is no
                // raster.
                const int32_t dot = name.ReverseFind(L'.');
                if (entries.IsDots() || dot <= 0) continue;
                // Folders are compared only with folder formats, and files only with file formats.
                // The result keeps the name's own case.
                if ((entries.IsDirectory() ? folderExtensions : fileExtensions).count(name.Mid(dot).MakeLower())) rasters.push_back(name);
            }
            return makeRasterNames(std::move(rasters), location, factory).copyTo(names);
        });
    }

    HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) override {
        return guarded([&] {
            return isFunctionFile(name) ? openFunctionDataset(location.Path(), name, dataset)
                                        : openRaster(CLSID_GdalRasterDataset, this, name, dataset);
        });
    }
    HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth, double cellHeight,
                                int32_t bands, rstPixelType pixelType, ISpatialReference* reference, VARIANT_BOOL permanent,
                                IRasterDataset** dataset) override {
        return CreateRasterDataset(name, format, origin, columns, rows, cellWidth, cellHeight, bands, pixelType, reference, permanent,
                                   nullptr, nullptr, dataset);
    }
    HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth, double cellHeight,
                                int32_t bands, rstPixelType pixelType, ISpatialReference* reference, VARIANT_BOOL permanent,
                                IRasterStorageDef* storage, BSTR, IRasterDataset** dataset) override {
        // MEM, in upper or lower case, selects the dataset in memory; other formats go to the GDAL
        // class. The unnamed BSTR parameter is ignored.
        const GUID& datasetClass = CompareNoCase(format, L"MEM") == 0 ? CLSID_MemoryRasterDataset : CLSID_GdalRasterDataset;
        return createRaster(datasetClass, this,
                            {name, format, origin, columns, rows, cellWidth, cellHeight, bands, pixelType, reference, permanent, storage},
                            dataset);
    }

    // The overloads for a dataset below would hide these inherited ones, so they are declared
    // again and forwarded.
    HRESULT CanDelete(VARIANT_BOOL* can) override { return Workspace::CanDelete(can); }
    HRESULT Delete() override { return Workspace::Delete(); }
    HRESULT CanDelete(IDataset* dataset, VARIANT_BOOL* can) override {
        // Tests only whether the dataset has raster files. That another process is writing them
        // becomes known only in Delete.
        return answer(bool(query<IRasterDatasetFiles>(dataset)), can);
    }
    HRESULT Delete(IDataset* dataset) override {
        return dataset ? guarded([&] { return deleteRasterFiles(dataset); }) : E_INVALIDARG;
    }
    HRESULT DeleteByName(IDatasetName* name) override { return deleteNamed(*this, name); }
};

}

// detach passes the new object's reference to the caller, who has to release it.
HRESULT openRasterFolder(const String& folder, IWorkspace** workspace) {
    *workspace = makeObject<RasterFolder>(folder).detach();
    return S_OK;
}

}

}
