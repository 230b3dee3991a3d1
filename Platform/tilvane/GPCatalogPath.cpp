/*
 * Splits catalog paths and finds out whether they lead to something that exists. Path parts are
 * taken after removing separators at the end, while the text itself stays as given. Exists asks
 * the file system first, and opens the parent as a workspace just when that fails.
 */
#include "com/factory.h"
#include "objects/table/table.h"
#include "objects/workspace/WorkspaceKinds.h"
#include "objects/workspace/workspace.h"
#include "os/files.h"
#include "tilvane/tilvane.h"

inline namespace tessarin {

namespace {

// The parts of a path are the same with and without a separator at its end.
FileSystemPath withoutSeparator(String path) {
    while (path.Length() > 1 && (path[path.Length() - 1] == L'/' || path[path.Length() - 1] == L'\\')) path = path.Left(path.Length() - 1);
    // At least one character is kept, so the root "/" stays a path, while "/data/base//" becomes
    // "/data/base".
    return FileSystemPath(path);
}

}

GPCatalogPath::GPCatalogPath(const wchar_t* path) : text(path ? path : L"") {}
GPCatalogPath::operator const wchar_t*() const { return text; }
String GPCatalogPath::GetPath(bool keepSeparator) const { return withoutSeparator(text).GetPath(keepSeparator); }
String GPCatalogPath::GetExtension(bool withDot) const { return withoutSeparator(text).GetExtension(withDot); }
String GPCatalogPath::GetFile() const { return withoutSeparator(text).GetFile(); }
String GPCatalogPath::GetBaseName() const { return withoutSeparator(text).GetBaseName(); }

bool GPCatalogPath::Exists() const {
    if (text.IsEmpty()) return false;
    if (withoutSeparator(text).Exists()) return true;
    // For "/data/base/roads" the parent "/data/base" must itself be the workspace, and "roads" is
    // the name looked up in it.
    const GPCatalogPath parent(GetPath(false));
    const workspaces::WorkspaceKind* kind = workspaces::findKindOfPath(withoutSeparator(parent.text));
    // Checking the kind and the folder first avoids starting a factory for ordinary missing files.
    if (!kind || !withoutSeparator(parent.text).Exists()) return false;
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    VARIANT_BOOL isRaster = VARIANT_FALSE;
    if (FAILED(HxCreateInstance(kind->factory, factory)) || factory->OpenFromFile(BString(parent), 0, &workspace) != S_OK) return false;
    const BString name(GetFile());
    if (auto names = query<INameExistence>(workspace)) names->get_NameExists(norvDatasetTypeRaster, name, &isRaster);
    // A table is recognized by opening it, which is skipped once a raster of that name is found.
    return isRaster || query<ITableWorkspace>(workspace)->OpenTable(name, &table) == S_OK;
}

}
