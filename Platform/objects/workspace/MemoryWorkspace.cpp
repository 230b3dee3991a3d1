#include <mutex>
#include "com/answer.h"
#include "halvex/text.h"
#include "objects/table/GeodatabaseTables.h"
#include "objects/workspace/RasterCreation.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace workspaces {
namespace {

class MemoryWorkspace final
    : public ComObject<MemoryWorkspace, TransactionalWorkspace, IFileRasterWorkspace, IExtendedRasterWorkspace, IDatasetDeletion> {
public:
    MemoryWorkspace(const String& name, const GUID& factory, std::shared_ptr<tables::GeodatabaseTables> content)
        : ComObject(FolderPath::InMemory(name), factory, std::move(content)) {}

    HRESULT ExecuteSQL(BSTR statement) override {
        return guarded([&] { return static_cast<tables::GeodatabaseTables&>(*database).execute(statement); });
    }

    HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        const std::lock_guard guard(mutex);
        const auto found = find(name);
        return found == rasters.end() ? DATASET_E_MISSING : found->second.copyTo(dataset);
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
        RETURN_IF_FAILED(
            createRaster(CLSID_MemoryRasterDataset, this,
                         {name, format, origin, columns, rows, cellWidth, cellHeight, bands, pixelType, reference, permanent, storage},
                         dataset));
        return guarded([&] {
            ComPtr<IRasterDataset> oldRaster;  // released outside the lock
            const std::lock_guard guard(mutex);
            if (const auto found = find(name); found != rasters.end()) { oldRaster = found->second; found->second = *dataset; }
            else rasters.emplace_back(name, *dataset);
            return S_OK;
        });
    }

    HRESULT CanDelete(VARIANT_BOOL* can) override { return Workspace::CanDelete(can); }
    HRESULT Delete() override { return Workspace::Delete(); }
    HRESULT CanDelete(IDataset* dataset, VARIANT_BOOL* can) override { return answer(bool(dataset), can); }
    HRESULT Delete(IDataset* dataset) override {
        if (!dataset) return E_INVALIDARG;
        if (const HRESULT result = deleteTable(dataset); result != S_FALSE) return result;
        ComPtr<IRasterDataset> oldRaster;
        const std::lock_guard guard(mutex);
        for (auto entry = rasters.begin(); entry != rasters.end(); ++entry) {
            if (!sameObject(entry->second.get(), dataset)) continue;
            oldRaster = entry->second;
            rasters.erase(entry);
            return S_OK;
        }
        return DATASET_E_MISSING;
    }
    HRESULT DeleteByName(IDatasetName* name) override { return deleteNamed(*this, name); }

private:
    using Rasters = std::vector<std::pair<String, ComPtr<IRasterDataset>>>;
    Rasters::iterator find(const wchar_t* name) {
        return std::find_if(rasters.begin(), rasters.end(), [&](const auto& entry) { return CompareNoCase(entry.first, name) == 0; });
    }

    std::mutex mutex;
    Rasters rasters;
};
}

HRESULT openMemoryWorkspace(const GUID& factory, IWorkspace** workspace) {
    static std::mutex mutex;
    static ComPtr<IWorkspace>* cache = new ComPtr<IWorkspace>[2];  // until the process ends, even after the last static object is destroyed
    const std::lock_guard guard(mutex);
    const bool isFirst = factory == CLSID_InMemoryWorkspaceFactory;
    ComPtr<IWorkspace>& instance = cache[isFirst ? 0 : 1];
    if (!instance) {
        std::shared_ptr<tables::GeodatabaseTables> content;
        RETURN_IF_FAILED(tables::GeodatabaseTables::open("", true, content));
        instance = makeObject<MemoryWorkspace>(isFirst ? L"GPInMemoryWorkspace" : L"GPTrelMemoryWorkspace", factory, std::move(content));
    }
    return instance.copyTo(workspace);
}

}

}
