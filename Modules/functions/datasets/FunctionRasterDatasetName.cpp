/*
 * Holds the definition of a function raster dataset (function, arguments and properties) together
 * with the place of its file, and turns it into an opened dataset or into a stream record and
 * back. Save writes the name's own fields and leaves the rest to SaveContent; Load reads the same
 * order through LoadContent. Relative paths in the arguments depend on a base folder: saving
 * collects it from the function tree, and loading hands it back with PassBasePath. Open first asks
 * the inputs cached for the current thread; otherwise it builds the dataset from the definition
 * or, without a function, from the file.
 */
#include "Modules/functions/datasets/FunctionRasterDatasetName.h"
#include <filesystem>
#include "Modules/functions/datasets/FunctionRasterDataset.h"
#include "functions/Values.h"
#include "functions/tree/FunctionTree.h"
#include "objects/property/ValueObject.h"
#include "paths/ObjectGraph.h"
#include "paths/paths.h"
#include "util/util.h"

inline namespace tessarin {

static const RegisterClass<FunctionRasterDatasetName> registration{CLSID_FunctionRasterDatasetName, L"FunctionRasterDatasetName"};

namespace {

constexpr BSTR metadataName = L"Metadata"_bstr;

// A null part skips the conversion and reaches SaveObject as null, so the record keeps its three
// places even when, for example, the properties are missing.
HRESULT savePart(IUnknown* object, IStream* stream, BOOL clearDirty) {
    ComPtr<IUnknown> persistable;
    if (object) RETURN_IF_FAILED(ConvertFunctionArgument(object, 0, &persistable));
    return SaveObject(persistable.get(), stream, clearDirty);
}

std::filesystem::path folderOf(IStream* stream) {  // of its file; empty when it has none
    BString file;
    std::error_code error;
    if (const auto source = query<IFileOfStream>(stream)) source->get_File(&file);
    // The path is made absolute before its last element is cut off: "b.wvf" alone would have an
    // empty parent, which means "no file" to the callers.
    return file.IsEmpty() ? std::filesystem::path() : std::filesystem::absolute(HostPath(file), error).parent_path();
}

// The base folder of relative paths in a template or an argument set. Datasets among the arguments have their own.
BString inputFolderOf(IUnknown* node, VisitedObjects& visited) {
    BString folder;
    // Once a folder is found, the remaining children are not searched, so the order of the calls
    // below decides which base path wins.
    const auto visit = [&](IUnknown* child) { if (child && folder.IsEmpty()) folder = inputFolderOf(child, visited); };
    visited.enter(node, [&] {
        // The arguments of a template are asked before its function, which may be another template
        // with its own arguments.
        if (const auto functionTemplate = query<IFunctionTemplate>(node)) {
            ComPtr<IRasterFunction> function;
            ComPtr<IUnknown> arguments;
            functionTemplate->get_Function(&function);
            functionTemplate->get_Arguments(&arguments);
            visit(arguments.get());
            visit(function.get());
        } else if (const auto arguments = query<IRasterFunctionArguments>(node)) {
            // The set's own base path comes first; its values are searched only if it has none.
            folder = BasePathOf(node);
            eachObjectArgument(arguments.get(), [&](BSTR, IUnknown* value) { visit(value); });
        } else {
            visit(valueOf(query<IRasterFunctionVariable>(node).get()).get());
        }
        return S_OK;
    });
    return folder;
}

}

// The copy's revision starts at 0 again. The path goes through put_Path, which makes a new
// workspace name, so that a later change of one name's folder object does not reach the other.
ComPtr<FunctionRasterDatasetName> FunctionRasterDatasetName::Copy() const {
    const auto copy = makeObject<FunctionRasterDatasetName>();
    copy->function = function;
    copy->arguments = arguments;
    copy->properties = properties;
    copy->browseName = browseName;
    copy->nameString = nameString;
    if (const String path = Path(); !path.IsEmpty()) copy->put_Path(BString(path));
    return copy;
}

// The arguments take precedence over the function tree. A folder that is the stream's own is
// reported as empty, which leads to a version 1 record. The comparison asks the file system, so
// different spellings of one folder count as the same; if either folder does not exist, it yields
// false and the folder is returned.
String FunctionRasterDatasetName::InputFolderFor(IStream* stream) const {
    VisitedObjects visited;
    BString folder = inputFolderOf(arguments.get(), visited);
    if (folder.IsEmpty()) folder = inputFolderOf(function.get(), visited);
    std::error_code error;
    return String(std::filesystem::equivalent(folderOf(stream), HostPath(folder), error) ? nullptr : static_cast<const wchar_t*>(folder));
}

// The caller must have written the version that VersionWith gives for the same `inputFolder`,
// because LoadContent decides by it whether the two strings at the end are read. Rasters are
// refused before the first byte of the content is written.
HRESULT FunctionRasterDatasetName::SaveContent(IStream* stream, const String& inputFolder, BOOL clearDirty) const {
    if (HoldsRaster(function.get()) || HoldsRaster(arguments.get())) return E_NOINTERFACE;
    for (IUnknown* part : {static_cast<IUnknown*>(function.get()), arguments.get(), static_cast<IUnknown*>(properties.get())})
        RETURN_IF_FAILED(savePart(part, stream, clearDirty));
    if (inputFolder.IsEmpty()) return S_OK;
    std::error_code error;
    const std::filesystem::path base = folderOf(stream);
    RETURN_IF_FAILED(inputFolder.Write(stream));
    // For a file in /p/2024 with inputs in /p/2023 this is "../2023". Without a file there is no
    // folder to start from, and an empty string is written in its place.
    return String(base.empty() ? "" : std::filesystem::relative(HostPath(inputFolder), base, error).c_str()).Write(stream);
}

HRESULT FunctionRasterDatasetName::LoadContent(IStream* stream, int16_t version) {
    if (version != 1 && version != 2) return E_FAIL;
    String inputFolder, relativePath;
    ComPtr<IRasterFunction> newFunction;
    ComPtr<IUnknown> newArguments;
    ComPtr<IPropertySet> newProperties;
    // Everything is read into local variables first, in the order of SaveContent; the members
    // change only after the last read has succeeded.
    RETURN_IF_FAILED(LoadObject(stream, newFunction));
    RETURN_IF_FAILED(LoadObject(stream, newArguments));
    RETURN_IF_FAILED(LoadObject(stream, newProperties));
    if (version == 2) {
        RETURN_IF_FAILED(inputFolder.Read(stream));
        RETURN_IF_FAILED(relativePath.Read(stream));
        // With the file now in /moved/2024, "../2023" gives /moved/2023. If that folder exists, it
        // replaces the stored absolute one, which stays in use otherwise.
        const std::filesystem::path base = folderOf(stream), target = (base / relativePath.ToUtf8()).lexically_normal();
        std::error_code error;
        if (!base.empty() && !relativePath.IsEmpty() && std::filesystem::is_directory(target, error)) inputFolder = String(target.c_str());
    }
    function = newFunction;
    arguments = newArguments;
    properties = newProperties;
    // In version 1 the folder is still empty here, and the call changes nothing; Load passes the
    // name's own folder afterwards.
    PassBasePath(inputFolder);
    ++revision;
    return S_OK;
}

// IFunctionRasterDatasetName

HRESULT FunctionRasterDatasetName::get_Function(IRasterFunction** result) { return answer(function, result); }
HRESULT FunctionRasterDatasetName::get_Arguments(IUnknown** result) { return answer(arguments, result); }
HRESULT FunctionRasterDatasetName::get_Properties(IPropertySet** result) { return answer(properties, result); }
// The revision stays as it is, since it counts changes of function and arguments.
HRESULT FunctionRasterDatasetName::put_Properties(IPropertySet* newProperties) { properties = newProperties; return S_OK; }
HRESULT FunctionRasterDatasetName::MakeProperties() { return properties ? S_OK : HxCreateInstance(CLSID_PropertySet, properties); }

HRESULT FunctionRasterDatasetName::put_Function(IRasterFunction* newFunction) {
    function = newFunction;
    ++revision;
    return S_OK;
}

HRESULT FunctionRasterDatasetName::put_Arguments(IUnknown* newArguments) {
    arguments = newArguments;
    ++revision;
    return S_OK;
}

void FunctionRasterDatasetName::PassBasePath(const wchar_t* path) const {
    struct BasePathSetter final : ForeachOperator {
        explicit BasePathSetter(const wchar_t* path) : path(path) {}
        // For a set that has a base path, no children are reported and S_OK is returned, so the
        // walk does not go below it.
        HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** children) override {  // each set once: others may contain it, too
            return BasePathOf(arguments).IsEmpty() ? ForeachOperator::GetObjects(arguments, children) : S_OK;
        }
        HRESULT Operate(IUnknown* node) override {
            const auto pathSupport = query<IBasePathSupport>(node);
            return pathSupport && BasePathOf(node).IsEmpty() ? pathSupport->put_BasePath(path) : S_OK;
        }
        const BString path;
    } setter(path);
    // A function that is no template is left out, because the query gives null for it. With an
    // empty path there is nothing to set, and the walk is skipped.
    for (IUnknown* part : {static_cast<IUnknown*>(query<IFunctionTemplate>(function).get()), arguments.get()})
        if (part && !setter.path.IsEmpty()) ForeachDatasetName(part, &setter);
}

String FunctionRasterDatasetName::Folder() const {
    BString folderPath;
    if (folder) folder->get_PathName(&folderPath);
    return String(folderPath);
}

String FunctionRasterDatasetName::Path() const {
    const String folderPath = Folder();
    return file.IsEmpty() || folderPath.IsEmpty() ? file : AppendFile(folderPath, file);
}

HRESULT FunctionRasterDatasetName::get_Path(BSTR* path) { return answer(Path(), path); }

// The old path is dropped first, so null or an empty text clears it. "/data/b.wvf" becomes the
// folder /data and the file "b.wvf"; without a folder part, the workspace name stays null and Path
// returns the file alone.
HRESULT FunctionRasterDatasetName::put_Path(BSTR path) {
    String folderPath;
    file = L"";
    folder.reset();
    if (!path || !*path) return S_OK;
    RETURN_IF_FAILED(SplitPath(path, folderPath, file));
    return folderPath.IsEmpty() ? S_OK : ConstructWorkspaceName(folderPath, &folder);
}

HRESULT FunctionRasterDatasetName::put_BrowseName(BSTR text) { browseName = text; return S_OK; }

// An explicit browse name wins, then the file name without its extension ("b" for "b.wvf"), then
// the name of the function.
String FunctionRasterDatasetName::BrowseName() const {
    BString name(browseName.IsEmpty() ? FileSystemPath(file).GetBaseName() : browseName);
    if (name.IsEmpty() && function) function->get_Name(&name);
    return String(name);
}

// IName, IDatasetName

HRESULT FunctionRasterDatasetName::put_NameString(BSTR text) { nameString = text; return S_OK; }
HRESULT FunctionRasterDatasetName::get_NameString(BSTR* text) { return answer(nameString, text); }

HRESULT FunctionRasterDatasetName::Open(IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    return guarded([&]() -> HRESULT {
        // Without a Scope on this thread there is no cache, and each call makes a new dataset. A
        // dataset is kept only after openNew succeeded, so a failed input is tried again next
        // time.
        OpenedInputs* const openedInputs = OpenedInputs::Current();
        ComPtr<IUnknown> dataset = openedInputs ? openedInputs->Find(*this) : nullptr;
        if (!dataset) {
            RETURN_IF_FAILED(openNew(dataset));
            if (openedInputs) openedInputs->Keep(*this, dataset);
        }
        return dataset.copyTo(object);
    });
}

// A name with neither function nor path gives E_PENDING. `dataset` is assigned last, after
// binding, so the caller gets no dataset that failed to bind.
HRESULT FunctionRasterDatasetName::openNew(ComPtr<IUnknown>& dataset) {
    const auto newDataset = makeObject<FunctionRasterDataset>();
    if (function) newDataset->CopyDefinition(*this);
    else if (const String path = Path(); path.IsEmpty()) return E_PENDING;
    else RETURN_IF_FAILED(newDataset->OpenFromFile(BString(path)));
    RETURN_IF_FAILED(newDataset->EnsureBound());
    dataset = query<IUnknown>(newDataset);
    return S_OK;
}

// Names that only specify a file are created again for each path that is read.
ComPtr<IUnknown> OpenedInputs::Find(const FunctionRasterDatasetName& name) const {
    // Names with a function match by identity alone, as two of them may share a path and still
    // differ in their definition.
    for (const auto& [cachedName, dataset] : inputs)
        if (cachedName.get() == &name || (!name.function && !cachedName->function && cachedName->Path() == name.Path())) return dataset;
    return {};
}

HRESULT FunctionRasterDatasetName::get_Name(BSTR* text) { return answer(file.IsEmpty() ? BrowseName() : file, text); }
HRESULT FunctionRasterDatasetName::put_Name(BSTR text) { file = text; return S_OK; }
HRESULT FunctionRasterDatasetName::get_Type(norvDatasetType* type) { return answer(norvDatasetTypeRaster, type); }
HRESULT FunctionRasterDatasetName::get_Category(BSTR* text) { return answer(L"Function Raster Dataset", text); }
HRESULT FunctionRasterDatasetName::put_Category(BSTR) { return E_NOTIMPL; }
HRESULT FunctionRasterDatasetName::get_WorkspaceName(IWorkspaceName** workspace) { return answer(folder, workspace); }
HRESULT FunctionRasterDatasetName::putref_WorkspaceName(IWorkspaceName* workspace) { folder = workspace; return S_OK; }
HRESULT FunctionRasterDatasetName::get_SubsetNames(IEnumDatasetName**) { return E_NOTIMPL; }

// IPersistStream. Record: version; file, browse name, name string; the folder's name as an object; the content.

HRESULT FunctionRasterDatasetName::GetClassID(GUID* clsid) { return answer(CLSID_FunctionRasterDatasetName, clsid); }
// S_OK means "changed since the last save" in IPersistStream, so callers that ask first will save
// the name.
HRESULT FunctionRasterDatasetName::IsDirty() { return S_OK; }
HRESULT FunctionRasterDatasetName::GetSizeMax(ULARGE_INTEGER*) { return E_NOTIMPL; }

HRESULT FunctionRasterDatasetName::Load(IStream* stream) {
    if (!stream) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        int16_t version = 0;
        String texts[3];
        ComPtr<IWorkspaceName> newFolder;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        for (String& text : texts) RETURN_IF_FAILED(text.Read(stream));
        RETURN_IF_FAILED(LoadObject(stream, newFolder));
        // LoadContent is the last step that reads. If it fails, the old folder and texts are still
        // in place; after it, they are replaced together.
        RETURN_IF_FAILED(LoadContent(stream, version));
        file = texts[0];
        browseName = texts[1];
        nameString = texts[2];
        folder = newFolder;
        // If the stored folder is gone and the stream's folder has the same last element, the file
        // is expected beside the stream: /a/maps/b.wvf, read from a file in /c/maps, becomes
        // /c/maps/b.wvf.
        const std::filesystem::path oldFolder = HostPath(Folder()), base = folderOf(stream);
        std::error_code error;
        if (!base.empty() && base.filename() == oldFolder.filename() && !std::filesystem::exists(oldFolder, error))  // both were moved
            RETURN_IF_FAILED(put_Path(BString(String((base / file.ToUtf8()).c_str()))));
        // Sets that got a base path from a version 2 record keep it, since PassBasePath leaves
        // them out; the others now get the name's folder.
        PassBasePath(Folder());
        return S_OK;
    });
}

HRESULT FunctionRasterDatasetName::Save(IStream* stream, BOOL clearDirty) {
    if (!stream) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        String inputFolder = InputFolderFor(stream);
        // Load passes the name's own folder to sets without a base path, so version 1 is enough in
        // this case.
        if (folderOf(stream).empty() && inputFolder == Folder()) inputFolder = L"";  // the record holds it already
        RETURN_IF_FAILED(HxStreamWrite(stream, VersionWith(inputFolder)));
        for (const String* text : {&file, &browseName, &nameString}) RETURN_IF_FAILED(text->Write(stream));
        RETURN_IF_FAILED(SaveObject(folder.get(), stream, clearDirty));
        return SaveContent(stream, inputFolder, clearDirty);
    });
}

// INativeTypeInfo, IMetadata, IMetadataEdit

HRESULT FunctionRasterDatasetName::get_NativeType(INativeType** type) {
    RETURN_IF_FAILED(answer(nullptr, type));
    return S_FALSE;
}

HRESULT FunctionRasterDatasetName::get_Metadata(IPropertySet** document) {
    RETURN_IF_FAILED(answer(nullptr, document));
    Variant storedValue;
    // A missing property leaves the variant empty; the query below then gives null, and an empty
    // document is returned.
    if (properties) properties->GetProperty(metadataName, storedValue.Out());
    if (const auto storedDocument = query<IPropertySet>(storedValue.Object())) return CloneAs(storedDocument.get(), document);
    ComPtr<IPropertySet> emptyDocument;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_XmlPropertySet, emptyDocument));
    return answer(emptyDocument, document);
}

HRESULT FunctionRasterDatasetName::put_Metadata(IPropertySet* document) {
    if (!document) return E_INVALIDARG;
    ComPtr<IPropertySet> copy;
    // The copy is made before the property set, so a document that cannot be cloned leaves the
    // name unchanged. Later edits of the caller's document do not reach the stored one.
    RETURN_IF_FAILED(CloneAs(document, &copy));
    RETURN_IF_FAILED(MakeProperties());
    return properties->SetProperty(metadataName, Variant(copy));
}

HRESULT FunctionRasterDatasetName::Synchronize(norvMetadataSyncAction action, int32_t interval) {
    ComPtr<IUnknown> dataset;
    RETURN_IF_FAILED(MakeProperties());  // the dataset writes its document there
    RETURN_IF_FAILED(Open(&dataset));
    const auto metadata = query<IMetadata>(dataset);
    return metadata ? metadata->Synchronize(action, interval) : E_NOINTERFACE;
}

HRESULT FunctionRasterDatasetName::get_CanEditMetadata(VARIANT_BOOL* can) { return answer(VARIANT_TRUE, can); }

}
