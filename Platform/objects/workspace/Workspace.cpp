/*
 * Supplies the behaviour that workspaces share, and defaults for what a particular kind may
 * override. A workspace is described by its location and its factory identifier: names, type and
 * connection properties are derived from these two when asked for. It also acts as a dataset, one
 * that by default cannot be copied, deleted or renamed. The enumerator at the end turns a list of
 * raster names into dataset names, one for each call.
 */
#include "com/answer.h"
#include "com/factory.h"
#include "objects/property/propertySet.h"
#include "objects/workspace/WorkspaceKinds.h"
#include "objects/workspace/Workspaces.h"
#include "tilvane/tilvane.h"

inline namespace tessarin {

namespace workspaces {

HRESULT Workspace::get_PathName(BSTR* name) { return guarded([&] { return answer(location.Path(), name); }); }
HRESULT Workspace::get_Type(norvWorkspaceType* type) {
    const WorkspaceKind* const kind = findKind(factory);  // null for factories of other programs
    return answer(kind ? kind->type : norvWorkspaceLocalDatabase, type);
}
// Creates the factory anew from its identifier, since the workspace keeps no reference to one.
HRESULT Workspace::get_WorkspaceFactory(IWorkspaceFactory** result) {
    return result ? HxCreateInstance(factory, IWorkspaceFactory::iid, reinterpret_cast<void**>(result)) : E_POINTER;
}
// By default no datasets are listed; RasterFolder overrides this for rasters.
HRESULT Workspace::get_DatasetNames(norvDatasetType, IEnumDatasetName** names) { return names ? (*names = nullptr, E_NOTIMPL) : E_POINTER; }

HRESULT Workspace::get_Name(BSTR* name) { return guarded([&] { return answer(GPCatalogPath(location.Path()).GetFile(), name); }); }
HRESULT Workspace::get_FullName(IName** name) {
    return name ? guarded([&] { return query<IName>(makeWorkspaceName(location, factory)).copyTo(name); }) : E_POINTER;
}
// Without a browse name of its own, the workspace shows the last part of its path.
HRESULT Workspace::get_BrowseName(BSTR* name) { return browseName.IsEmpty() ? get_Name(name) : answer(browseName, name); }
HRESULT Workspace::get_Type(norvDatasetType* type) { return answer(norvDatasetTypeOther, type); }
HRESULT Workspace::get_Category(BSTR* category) { return answer(L"Workspace", category); }
HRESULT Workspace::get_Subsets(IEnumDataset** subsets) { return subsets ? (*subsets = nullptr, E_NOTIMPL) : E_POINTER; }
// As a dataset, the workspace belongs to itself. The caller receives a reference of its own.
HRESULT Workspace::get_Workspace(IWorkspace** workspace) { return ComPtr<IWorkspace>(this).copyTo(workspace); }

HRESULT Workspace::get_PropertySet(IPropertySet** properties) {
    RETURN_IF_FAILED(answer(nullptr, properties));
    return guarded([&]() -> HRESULT {
        ComPtr<IPropertySet> set;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, set));
        // The path is the only connection property. The set is passed on only after this has
        // succeeded.
        RETURN_IF_FAILED(set->SetProperty(L"DATABASE"_bstr, Variant(static_cast<const wchar_t*>(location.Path()))));
        return set.copyTo(properties);
    });
}

HRESULT Workspace::CanCopy(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT Workspace::Copy(BSTR, IWorkspace*, IDataset** copy) { return copy ? (*copy = nullptr, E_NOTIMPL) : E_POINTER; }
HRESULT Workspace::CanDelete(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT Workspace::CanRename(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }

namespace {

// Keeps its own copies of the names, the folder and the factory identifier, so that it does not
// depend on the workspace that made it.
class RasterNames final : public ComObject<RasterNames, IEnumDatasetName> {
public:
    RasterNames(std::vector<String> names, const FolderPath& folder, const GUID& factory)
        : names(std::move(names)), folder(folder), factory(factory) {}
    HRESULT Next(IDatasetName** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        // S_FALSE marks the end, with a null result: two names give S_OK twice, then S_FALSE until
        // Reset.
        if (next == names.size()) return S_FALSE;
        return guarded([&]() -> HRESULT {
            ComPtr<IDatasetName> name;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterDatasetName, name));
            // The position advances here, after the object has been created. If creation fails,
            // the next call tries the same name again; if a later step fails, that name is
            // skipped.
            RETURN_IF_FAILED(name->put_Name(BString(names[next++])));
            RETURN_IF_FAILED(name->putref_WorkspaceName(makeWorkspaceName(folder, factory).get()));
            return name.copyTo(result);
        });
    }
    HRESULT Reset() override { next = 0; return S_OK; }
private:
    const std::vector<String> names;
    const FolderPath folder;
    const GUID factory;
    size_t next = 0;
};

}

ComPtr<IEnumDatasetName> makeRasterNames(std::vector<String> names, const FolderPath& folder, const GUID& factory) {
    return makeObject<RasterNames>(std::move(names), folder, factory);
}
}

}
