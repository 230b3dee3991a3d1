/*
 * Turns the name of a raster dataset into the opened dataset, stores the name in streams and XML,
 * and reads and writes the dataset's metadata without opening the dataset. Metadata lives either
 * in a geodatabase, reached through the workspace name, or in an XML document beside the raster
 * file. Which one applies follows from the workspace type, and the methods for metadata ask
 * geodatabase() and documentPath() for it. Synchronize is the exception: it opens the dataset and
 * passes the work on.
 */
#include "Modules/raster/RasterDatasetName.h"
#include <string>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "Modules/raster/gdal/SourceNames.h"
#include "objects/workspace/Workspaces.h"
#include "os/filePermissions.h"

inline namespace tessarin {

static const RegisterClass<RasterDatasetName> registration{CLSID_RasterDatasetName, L"RasterDatasetName"};

HRESULT RasterDatasetName::Open(IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    ComPtr<IWorkspace> workspace;
    BString datasetName;
    String path;
    RETURN_IF_FAILED(get_Name(&datasetName));
    RETURN_IF_FAILED(guarded([&] {
        const String source(datasetName);
        path = workspaces::locationOf(this);
        // documentPath() is empty unless the file or directory exists, so a name that looks like a
        // connection is checked as a source only when nothing on disk bears it.
        const bool isFile = !path.IsEmpty() && !documentPath().IsEmpty();  // "PG:1.tif" may be a file in its folder
        const char* const reason = isFile ? nullptr : whyNoSource(source.ToUtf8());
        // Only the part before the colon is reported: "PG:dbname=a" gives "PG".
        return reason ? reportFailure(STG_E_ACCESSDENIED, source.Left(source.Find(L':')), reason) : S_OK;  // what follows may be a password
    }));
    // Without a location no workspace is opened, and the dataset name alone must identify the
    // source.
    const auto openableName = path.IsEmpty() ? ComPtr<IName>() : query<IName>(workspaceName);
    if (openableName) {
        ComPtr<IUnknown> workspaceObject;
        RETURN_IF_FAILED(openableName->Open(&workspaceObject));
        workspace = query<IWorkspace>(workspaceObject);
    }
    ComPtr<IRasterDataset> dataset;
    // The workspace opens the dataset itself if it can, as a folder or as a geodatabase;
    // otherwise, or without a workspace, the GDAL dataset class opens it.
    if (const auto folder = query<IRasterWorkspace>(workspace)) RETURN_IF_FAILED(folder->OpenRasterDataset(datasetName, &dataset));
    else if (const auto database = query<IGeodatabaseRasterWorkspace>(workspace))
        RETURN_IF_FAILED(database->OpenRasterDataset(datasetName, &dataset));
    else {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, dataset));
        const auto datasetInit = query<IRasterDatasetInit>(dataset);
        RETURN_IF_FAILED(datasetInit->Open(workspace.get(), datasetName));
    }
    *object = query<IUnknown>(dataset).detach();
    return *object ? S_OK : E_FAIL;
}

HRESULT RasterDatasetName::GetClassID(GUID* clsid) { return answer(CLSID_RasterDatasetName, clsid); }

// Record: version 1; name, name string, category, full path; dataset type; workspace name as an object.
HRESULT RasterDatasetName::Load(IStream* stream) {
    if (!stream) return E_INVALIDARG;
    int16_t version = 0;
    int32_t type = 0;
    String texts[4];
    ComPtr<IUnknown> workspaceObject;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    for (String& text : texts) RETURN_IF_FAILED(text.Read(stream));
    RETURN_IF_FAILED(HxStreamRead(stream, type));
    RETURN_IF_FAILED(LoadObject(stream, IUnknown::iid, nullptr, reinterpret_cast<void**>(&workspaceObject)));
    // Members are assigned only after the whole record has been read, so a truncated stream leaves
    // the name as it was.
    name = texts[0];
    nameString = texts[1];
    category = texts[2];
    fullPath = texts[3];
    datasetType = norvDatasetType(type);
    workspaceName = query<IWorkspaceName>(workspaceObject);
    return S_OK;
}

// The order and the integer widths must match Load, which accepts no version but 1.
HRESULT RasterDatasetName::Save(IStream* stream, BOOL clearDirty) {
    if (!stream) return E_INVALIDARG;
    RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
    for (const String* text : {&name, &nameString, &category, &fullPath}) RETURN_IF_FAILED(text->Write(stream));
    RETURN_IF_FAILED(HxStreamWrite(stream, int32_t(datasetType)));
    return SaveObject(workspaceName.get(), stream, clearDirty);
}

HRESULT RasterDatasetName::Serialize(IXMLSerializeData* data) { return BasicRasterName::Serialize(data, L"RasterDatasetName"); }

HRESULT RasterDatasetName::get_TypeName(BSTR* text) { return answer(L"RasterDatasetName", text); }

HRESULT RasterDatasetName::get_NativeType(INativeType** type) {
    RETURN_IF_FAILED(answer(nullptr, type));
    ComPtr<IUnknown> workspaceObject;
    // A workspace that cannot be opened is no error here: the result is S_FALSE and a null type.
    if (const auto openableName = query<IName>(workspaceName)) openableName->Open(&workspaceObject);
    const auto source = query<INativeTypeSource>(workspaceObject);
    BString datasetName;
    get_Name(&datasetName);
    return source ? source->get_NativeType(datasetType, datasetName, type) : S_FALSE;
}

// The path of the XML document beside the raster: "dem.tif" in C:\data gives C:\data\dem.tif.xml.
// Empty if the workspace is not a folder or the raster does not exist.
String RasterDatasetName::documentPath() {
    const String path = workspaces::locationOf(this);
    BString datasetName;
    // The default stands for a name without a workspace, which is treated as a file name.
    norvWorkspaceType type = norvWorkspaceFolder;
    get_Name(&datasetName);
    if (workspaceName) workspaceName->get_Type(&type);
    if (type != norvWorkspaceFolder) return {};
    FileSystemPath file(datasetName);
    // An absolute dataset name is used as it is; only a relative one is joined to the folder.
    if (PathIsRelativeW(datasetName) && !path.IsEmpty()) file = FileSystemPath(path), file.AppendFile(datasetName);
    return file.IsFile() || file.IsDirectory() ? file.Text() + L".xml" : String();
}

ComPtr<IWorkspace> RasterDatasetName::geodatabase() {
    norvWorkspaceType type = norvWorkspaceFolder;
    ComPtr<IUnknown> workspaceObject;
    if (workspaceName) workspaceName->get_Type(&type);
    // The type differs from the default only if there is a workspace name, so the pointer is not
    // null when Open is reached. The order of these conditions matters.
    if (type != norvWorkspaceLocalDatabase || FAILED(query<IName>(workspaceName)->Open(&workspaceObject))
        || !query<IGeodatabaseRasterWorkspace>(workspaceObject))
        return {};
    return query<IWorkspace>(workspaceObject);
}

HRESULT RasterDatasetName::get_Metadata(IPropertySet** document) {
    RETURN_IF_FAILED(answer(nullptr, document));
    if (const auto workspace = geodatabase()) {
        String text;
        BString datasetName;
        get_Name(&datasetName);
        RETURN_IF_FAILED(ReadRasterDocument(workspace.get(), datasetName, text));
        // An empty or unreadable text falls through to the empty property set below, since
        // documentPath() is empty for a database.
        if (!text.IsEmpty() && SUCCEEDED(LoadMetadataDocument(text, document)) && *document) return S_OK;
    }
    const String path = documentPath();
    if (!path.IsEmpty() && FileSystemPath(path).IsFile()) {
        ComPtr<IXMLStream> file;
        BString text;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_XMLStream, file));
        // A document that exists but cannot be loaded is an error, so that it is not mistaken for
        // a dataset without metadata.
        if (FAILED(file->LoadFile(BString(path)))) return STG_E_ACCESSDENIED;
        RETURN_IF_FAILED(file->SaveText(&text));
        if (SUCCEEDED(LoadMetadataDocument(text, document)) && *document) return S_OK;  // a damaged document is treated as missing
    }
    // A dataset without a document yields an empty property set, not a failure.
    ComPtr<IPropertySet> empty;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_XmlPropertySet, empty));
    *document = empty.detach();
    return S_OK;
}

HRESULT RasterDatasetName::put_Metadata(IPropertySet* document) {
    if (!document) return E_INVALIDARG;
    const String path = documentPath();
    const auto workspace = geodatabase();
    // With neither a document path nor a geodatabase there is nowhere to store the metadata: the
    // call succeeds and stores nothing.
    if (path.IsEmpty() && !workspace) return S_OK;
    String text;
    RETURN_IF_FAILED(SaveMetadataDocument(document, text));
    if (workspace) {
        BString datasetName;
        get_Name(&datasetName);
        return WriteRasterDocument(workspace.get(), datasetName, text);
    }
    // An XML file that has the right name but belongs to something else must not be overwritten.
    if (RasterFiles::IsUnrelatedDocument(ExactHostPath(path))) return DATASET_E_EXISTS;
    const std::string bytes = text.ToUtf8();
    const String partPath = path + L".tmp";  // the old document is kept until the new one is complete
    DeleteFileW(partPath);  // a link there would be followed
    File file(partPath);
    if (!file.Open(0, 0, 0, 0, 0)) return STG_E_ACCESSDENIED;
    // A full disk can show up as a short count, so the number of bytes written is compared.
    const bool isComplete = file.Write(bytes.data(), int32_t(bytes.size())) == int32_t(bytes.size());
    // Close comes first in the condition: the file must be closed before it is renamed or deleted,
    // and a failure to close also counts as a failed write. In each failing case the old document
    // remains and the partial one is deleted.
    if (!file.Close() || !isComplete || !RenameOver(ExactHostPath(partPath), ExactHostPath(path))) {
        DeleteFileW(partPath);
        return STG_E_WRITEFAULT;
    }
    return S_OK;
}

HRESULT RasterDatasetName::Synchronize(norvMetadataSyncAction action, int32_t interval) {
    ComPtr<IUnknown> dataset;
    RETURN_IF_FAILED(Open(&dataset));
    const auto metadata = query<IMetadata>(dataset);
    return metadata ? metadata->Synchronize(action, interval) : E_NOINTERFACE;
}

HRESULT RasterDatasetName::get_CanEditMetadata(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    // Ownership matters only for a document beside a file; names without such a path, those in a
    // geodatabase among them, are reported as editable.
    const String path = documentPath();
    *can = path.IsEmpty() || FdaCoreUtil::UserIsOwner(this) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

}
