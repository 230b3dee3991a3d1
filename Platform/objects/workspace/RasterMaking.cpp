#include "objects/workspace/RasterMaking.h"
#include <algorithm>
#include <filesystem>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>
#include "com/bstr.h"
#include "com/factory.h"
#include "halvex/String.h"
#include "objects/property/arrays.h"
#include "objects/workspace/codes.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/names.h"
#include "os/exactPaths.h"
#include "os/files.h"

inline namespace tessarin {

namespace workspaces {

namespace {

// Some formats list the picture of somebody else that they show, and folders may hold links.
void keepFilesBelowFirst(StringArray& files) {
    const auto folderOf = [](const String& file) {
        std::error_code ignored;
        return std::filesystem::weakly_canonical(std::filesystem::absolute(ExactHostPath(file), ignored).parent_path(), ignored);
    };
    const std::filesystem::path own = folderOf(files.front());
    std::erase_if(files, [&](const String& file) {
        const std::filesystem::path folder = folderOf(file);
        return std::mismatch(own.begin(), own.end(), folder.begin(), folder.end()).first != own.end();
    });
}

}

HRESULT openRaster(const GUID& datasetClass, IWorkspace* workspace, BSTR name, IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    if (!name || !*name) return E_INVALIDARG;
    ComPtr<IRasterDatasetInit> made;
    RETURN_IF_FAILED(HxCreateInstance(datasetClass, made));
    RETURN_IF_FAILED(made->Open(workspace, name));
    return query<IRasterDataset>(made).copyTo(dataset);
}

HRESULT createRaster(const GUID& datasetClass, IWorkspace* workspace, const NewRaster& raster, IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    if (!raster.name || !*raster.name) return E_INVALIDARG;
    ComPtr<IRasterDatasetInit> made;
    RETURN_IF_FAILED(HxCreateInstance(datasetClass, made));
    RETURN_IF_FAILED(made->Create(workspace, raster.name, raster.format, raster.lowerLeft, raster.columns, raster.rows, raster.cellWidth,
                                  raster.cellHeight, raster.bands, raster.pixelType, raster.reference, raster.permanent, raster.storage));
    return query<IRasterDataset>(made).copyTo(dataset);
}

HRESULT deleteRasterFiles(IDataset* dataset) {
    auto files = query<IRasterDatasetFiles>(dataset);
    if (!files) return E_INVALIDARG;
    ComPtr<IStringArray> list;
    RETURN_IF_FAILED(files->get_Files(&list));
    int32_t count = 0;
    if (list) list->get_Count(&count);
    StringArray paths;
    for (int32_t i = 0; i < count; ++i) {
        BString path;
        if (SUCCEEDED(list->get_Element(i, &path)) && !path.IsEmpty()) paths.emplace_back(path);
    }
    if (paths.empty()) return DATASET_E_MISSING;
    keepFilesBelowFirst(paths);

    auto object = query<IRasterDatasetPrivate>(dataset);
    if (object) object->Close();
    const int main = open(HostPath(paths.front()).c_str(), O_RDONLY | O_CLOEXEC);
    if (main >= 0 && flock(main, LOCK_EX | LOCK_NB) != 0) {
        close(main);
        if (object) object->Reopen();
        return E_PENDING;
    }
    HRESULT result = S_OK;
    for (const String& path : paths) {
        const bool gone = FileSystemPath(path).IsDirectory() ? File::DeleteDirectory(path) : DeleteFileW(path) || !FileExists(path);
        if (!gone) result = STG_E_ACCESSDENIED;
    }
    if (main >= 0) close(main);
    return result;
}

HRESULT openNamed(IDatasetName* given, ComPtr<IDataset>& dataset) {
    auto name = query<IName>(given);
    if (!name) return E_INVALIDARG;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(name->Open(&object));
    dataset = query<IDataset>(object);
    return dataset ? S_OK : E_FAIL;
}

}

}
