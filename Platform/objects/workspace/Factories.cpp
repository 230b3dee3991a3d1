/*
 * Maps each supported kind of workspace to a factory object that can open, create and recognise
 * it. One table drives everything: its rows supply the class ID, the program ID and the file
 * extension, and the factory template is instantiated once per row. Opening by connection
 * properties or by path ends in one function, which chooses between memory, database and folder
 * workspaces. Creating prepares the location first, then opens it and returns the name of the new
 * workspace.
 */
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/base/base.h"
#include "objects/property/propertySet.h"
#include "objects/table/Database.h"
#include "objects/workspace/WorkspaceKinds.h"
#include "objects/workspace/Workspaces.h"
#include "os/files.h"
#include "tilvane/tilvane.h"

inline namespace tessarin {

namespace workspaces {

// The position of a row is the template argument of its Factory, and the index list of
// `registrations` must cover every row. An empty extension marks a folder or memory kind; the
// others are recognised by their extension.
const WorkspaceKind workspaceKinds[] = {
    {CLSID_RasterWorkspaceFactory, L"norvDataSourcesRaster.RasterWorkspaceFactory", L"", norvWorkspaceFolder},
    {CLSID_ShapefileWorkspaceFactory, L"norvDataSourcesFile.ShapefileWorkspaceFactory", L"", norvWorkspaceFolder},
    {CLSID_DravelWorkspaceFactory, L"norvDataSourcesFile.DravelWorkspaceFactory", L"", norvWorkspaceFolder},
    {CLSID_TextFileWorkspaceFactory, L"norvDataSourcesFile.TextFileWorkspaceFactory", L"", norvWorkspaceFolder},
    {CLSID_FileJOVWorkspaceFactory, L"norvDataSourcesJOV.FileJOVWorkspaceFactory", L".jov", norvWorkspaceLocalDatabase, true},
    {CLSID_SqlWorkspaceFactory, L"norvDataSourcesJOV.SqlWorkspaceFactory", L".gpkg", norvWorkspaceLocalDatabase},
    {CLSID_AccessWorkspaceFactory, L"norvDataSourcesJOV.AccessWorkspaceFactory", L".mdb", norvWorkspaceLocalDatabase, true},
    {CLSID_QuvWorkspaceFactory, L"norvDataSourcesJOV.QuvWorkspaceFactory", L".quv", norvWorkspaceRemoteDatabase, true},
    {CLSID_InMemoryWorkspaceFactory, L"norvDataSourcesJOV.InMemoryWorkspaceFactory", L"", norvWorkspaceLocalDatabase},
    {CLSID_MemoryWorkspaceFactory, L"norvDataSourcesJOV.MemoryWorkspaceFactory", L"", norvWorkspaceLocalDatabase}};

std::span<const WorkspaceKind> kinds() { return workspaceKinds; }

const WorkspaceKind* findKind(const GUID& factory) {
    for (const WorkspaceKind& kind : workspaceKinds)
        if (kind.factory == factory) return &kind;
    return nullptr;
}
// Rows with an empty extension are skipped; otherwise a path without extension would match the
// first folder kind. Case is ignored, so "a.GPKG" finds the ".gpkg" row. Null means that the path
// has no database extension.
const WorkspaceKind* findKindOfPath(const wchar_t* path) {
    const String extension = FileSystemPath(path).GetExtension();
    for (const WorkspaceKind& kind : workspaceKinds)
        if (*kind.extension && extension.CompareNoCase(kind.extension) == 0) return &kind;
    return nullptr;
}
// Gives null both for an unknown program ID and for a registered class that has no row in the
// table.
const WorkspaceKind* findKind(const wchar_t* progId) {
    GUID factory;
    return SUCCEEDED(CLSIDFromProgID(progId, &factory)) ? findKind(factory) : nullptr;
}

namespace {

bool isMemory(const WorkspaceKind& kind) {
    return kind.factory == CLSID_InMemoryWorkspaceFactory || kind.factory == CLSID_MemoryWorkspaceFactory;
}

// Removes trailing separators of both styles but keeps the last character: "data//" becomes
// "data", while "/" stays the root folder.
String withoutSeparator(const wchar_t* path) {
    String text = path;
    while (text.Length() > 1 && (text[text.Length() - 1] == L'/' || text[text.Length() - 1] == L'\\')) text = text.Left(text.Length() - 1);
    return text;
}

HRESULT openPath(const WorkspaceKind& kind, const wchar_t* path, IWorkspace** workspace) {
    // Memory kinds come first because they need no path; the check below would reject an empty
    // one.
    if (isMemory(kind)) return openMemoryWorkspace(kind.factory, workspace);
    if (!path || !*path) return E_INVALIDARG;
    String target = withoutSeparator(path);
    if (*kind.extension) {
        // Only these two database kinds can be opened. The ".mdb" and ".quv" kinds get as far as
        // this message.
        if (kind.factory != CLSID_FileJOVWorkspaceFactory && kind.factory != CLSID_SqlWorkspaceFactory)
            return tables::reportFailure(WORKSPACE_E_CONNECT, L"No database engine is available for \"" + target + L"\".");
        // `make` is true for the Sql kind only. Create therefore calls openGeodatabase itself when
        // it needs a new FileJOV geodatabase.
        return openGeodatabase(target, kind.factory, kind.factory == CLSID_SqlWorkspaceFactory, workspace);
    }
    const FileSystemPath filePath(target);
    // A file stands for the folder that contains it, unless it ends in ".ywq": "data/roads.shp"
    // opens "data", and "roads.shp" leaves an empty text for the next line.
    if (filePath.IsFile() && filePath.GetExtension().CompareNoCase(L".ywq") != 0) target = withoutSeparator(filePath.GetPath(false));
    if (target.IsEmpty()) target = L".";  // the folder of a file name without a path
    if (!FileSystemPath(target).IsDirectory()) return tables::reportFailure(DATASET_E_MISSING, L"There is no folder \"" + target + L"\".");
    return kind.factory == CLSID_RasterWorkspaceFactory ? openRasterFolder(target, workspace)
                                                        : openTableFolder(target, kind.factory, workspace);
}

// Returns an empty text if there is no connection, no DATABASE property, or a value that is not
// text. Callers treat all three alike.
String databaseOf(IPropertySet* connection) {
    Variant value;
    return connection && connection->GetProperty(L"DATABASE"_bstr, value.Out()) == S_OK && value.IsText() ? value.Text() : String();
}

template <int index> class Factory final : public ComObject<Factory<index>, IWorkspaceFactory> {
public:
    HRESULT Open(IPropertySet* connection, int32_t window, IWorkspace** workspace) override {
        if (!connection) return E_INVALIDARG;
        return guarded([&] { return OpenFromFile(BString(databaseOf(connection)), window, workspace); });
    }
    HRESULT OpenFromFile(BSTR path, int32_t, IWorkspace** workspace) override {
        RETURN_IF_FAILED(answer(nullptr, workspace));
        return guarded([&] { return openPath(kind, path, workspace); });
    }
    HRESULT Create(BSTR parentFolder, BSTR baseName, IPropertySet* connection, int32_t, IWorkspaceName** name) override {
        RETURN_IF_FAILED(answer(nullptr, name));
        return guarded([&]() -> HRESULT {
            // A DATABASE property takes precedence; the parent folder and base name are used only
            // without one.
            FileSystemPath path(databaseOf(connection));
            if (path.IsEmpty()) {
                if (!baseName || !*baseName) return E_INVALIDARG;
                path = FileSystemPath(parentFolder);
                const String file = baseName;
                // Appends the extension only if it is not there yet: for the ".gpkg" kind,
                // "parcels" becomes "parcels.gpkg" and "parcels.GPKG" stays as it is.
                path.AppendFile(GPCatalogPath(file).GetExtension(true).CompareNoCase(kind.extension) == 0 ? file : file + kind.extension);
            }
            if (!isMemory(kind)) {
                // Without this check, openPath could open existing data and return it as if it
                // were new.
                if (path.Exists()) return tables::reportFailure(DATASET_E_EXISTS, L"\"" + path.Text() + L"\" already exists.");
                if (!*kind.extension && !CreateDirectoryW(path)) return STG_E_ACCESSDENIED;
            }
            ComPtr<IWorkspace> newWorkspace;
            RETURN_IF_FAILED(kind.factory == CLSID_FileJOVWorkspaceFactory
                                 ? openGeodatabase(withoutSeparator(path), kind.factory, true, &newWorkspace)
                                 : openPath(kind, path, &newWorkspace));
            ComPtr<IName> fullName;
            RETURN_IF_FAILED(query<IDataset>(newWorkspace)->get_FullName(&fullName));
            return query<IWorkspaceName>(fullName).copyTo(name);
        });
    }
    // For database kinds only the spelling of the path counts, so the file need not exist. Folder
    // kinds accept any existing directory, which means that one path can suit several factories.
    HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) override {
        return guarded([&] {
            if (!path || !*path) return answer(VARIANT_FALSE, is);
            if (isMemory(kind))
                return answer(CompareNoCase(path, L"GPInMemoryWorkspace") == 0 || CompareNoCase(path, L"GPTrelMemoryWorkspace") == 0
                                  || CompareNoCase(path, L"in_memory") == 0,
                              is);
            if (*kind.extension) return answer(GPCatalogPath(path).GetExtension(true).CompareNoCase(kind.extension) == 0, is);
            return answer(FileSystemPath(path).IsDirectory(), is);
        });
    }
    HRESULT get_ClassID(IUID** classId) override {
        RETURN_IF_FAILED(answer(nullptr, classId));
        ComPtr<IUID> id;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_UID, id));
        RETURN_IF_FAILED(id->PutGuid(kind.factory));
        return id.copyTo(classId);
    }
private:
    const WorkspaceKind& kind = workspaceKinds[index];
};

// Inherits one RegisterClass per index, so a single static object registers all factories. It must
// be defined after workspaceKinds, whose rows its constructor reads.
template <int... index> struct Registrations : RegisterClass<Factory<index>>... {
    Registrations() : RegisterClass<Factory<index>>(workspaceKinds[index].factory, workspaceKinds[index].progId)... {}
};
const Registrations<0, 1, 2, 3, 4, 5, 6, 7, 8, 9> registrations;

}

// Prefers the path name and falls back on the DATABASE property. The result is empty if neither is
// available, which callers must handle.
String locationOf(IDatasetName* name) {
    ComPtr<IWorkspaceName> workspace;
    ComPtr<IPropertySet> connection;
    BString path;
    name->get_WorkspaceName(&workspace);
    if (workspace) workspace->get_PathName(&path);
    const auto nameConnection = query<IWorkspaceNameConnection>(workspace);
    if (!path.IsEmpty() || !nameConnection) return String(path);
    nameConnection->get_ConnectionProperties(&connection);
    return databaseOf(connection.get());
}

}

}
