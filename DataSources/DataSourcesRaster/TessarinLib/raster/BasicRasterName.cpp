/*
 * Holds the name of a raster dataset together with that of its workspace, and stores both as XML
 * or JSON. For a workspace that is a folder, the path is used to correct the name of a subdataset
 * and to form the full path. Both writers take the workspace from storableWorkspaceName, which
 * leaves out the connection properties of a remote database. Both readers replace only what they
 * find in the input. Writing XML needs the type name from the caller, so the one-argument
 * Serialize is not implemented here.
 */
#include "raster/BasicRasterName.h"
#include "paths/paths.h"

inline namespace tessarin {

namespace {

const BSTR typeOfWorkspaceName = L"WorkspaceName"_bstr;

norvWorkspaceType typeOf(IWorkspaceName* workspace) {
    // Folder is assumed if the workspace does not report a type.
    norvWorkspaceType type = norvWorkspaceFolder;
    workspace->get_Type(&type);
    return type;
}

BString pathOf(IWorkspaceName* workspace) {
    BString path;
    workspace->get_PathName(&path);
    return path;
}

}

HRESULT BasicRasterName::put_NameString(BSTR text) {
    if (!text) return E_POINTER;
    nameString = text;
    return S_OK;
}

HRESULT BasicRasterName::get_NameString(BSTR* text) { return answer(nameString, text); }

HRESULT BasicRasterName::get_Name(BSTR* text) {
    if (!text) return E_POINTER;
    // The name of a subdataset contains the path of its file, which is out of date once the
    // workspace points to another folder. That part is then replaced: with the folder C:\a in
    // NETCDF:"C:\a\x.nc":t and a workspace at D:\b, the name becomes NETCDF:"D:\b\x.nc":t. The new
    // name is kept in the member, so this getter changes the object.
    if (workspaceName && IsSubDataset(name) && !IsSubDatasetURL(name) && typeOf(workspaceName.get()) == norvWorkspaceFolder) {
        const BString path = pathOf(workspaceName.get());
        const String folder = FileSystemPath(ExtractFileName(name)).GetPath(false);
        // An empty folder must not count as found, or the path would be inserted into a name that
        // has none.
        const int32_t position = folder.IsEmpty() ? -1 : name.FindNoCase(folder);
        if (!path.IsEmpty() && position >= 0 && CompareNoCase(path, folder) != 0)
            name = name.Left(position) + path + name.Mid(position + folder.Length());
    }
    return answer(name, text);
}

HRESULT BasicRasterName::put_Name(BSTR text) {
    name = text;
    return S_OK;
}

HRESULT BasicRasterName::get_Type(norvDatasetType* type) { return answer(datasetType, type); }
// The default text is only for display: the writers store the category as it is, even if empty.
HRESULT BasicRasterName::get_Category(BSTR* text) { return answer(category.IsEmpty() ? L"Raster Dataset" : category, text); }

HRESULT BasicRasterName::put_Category(BSTR text) {
    category = text;
    return S_OK;
}

HRESULT BasicRasterName::get_WorkspaceName(IWorkspaceName** workspace) { return answer(workspaceName, workspace); }

HRESULT BasicRasterName::putref_WorkspaceName(IWorkspaceName* workspace) {
    workspaceName = workspace;
    // The full path is formed only here, from the name known at this moment. The name therefore
    // has to be set before the workspace; put_Name does not update the path.
    if (!workspace || typeOf(workspace) != norvWorkspaceFolder || name.IsEmpty() || IsDatasetURL(name)) return S_OK;
    if (const BString path = pathOf(workspace); !path.IsEmpty()) fullPath = AppendFile(path, name);
    return S_OK;
}

HRESULT BasicRasterName::get_SubsetNames(IEnumDatasetName**) { return E_NOTIMPL; }

// For a persistent object S_OK means changed, so it is always reported as needing to be saved.
HRESULT BasicRasterName::IsDirty() { return S_OK; }
HRESULT BasicRasterName::GetSizeMax(ULARGE_INTEGER*) { return S_OK; }

// Returns the workspace itself unless it is a remote database. In that case it is a copy without
// connection properties, so the workspace in use keeps its connection. If they cannot be removed
// the result is null, and the properties are still not written.
ComPtr<IWorkspaceName> BasicRasterName::storableWorkspaceName() const {
    if (!workspaceName || typeOf(workspaceName.get()) != norvWorkspaceRemoteDatabase) return workspaceName;
    ComPtr<IWorkspaceName> copy;
    CloneAs(workspaceName.get(), &copy);
    const auto connection = query<IWorkspaceNameConnection>(copy);
    return connection && SUCCEEDED(connection->putref_ConnectionProperties(nullptr)) ? copy : nullptr;
}

HRESULT BasicRasterName::Serialize(IXMLSerializeData*) { return E_NOTIMPL; }

HRESULT BasicRasterName::Serialize(IXMLSerializeData* data, const wchar_t* typeName) {
    if (!data || !typeName) return E_INVALIDARG;
    data->put_TypeName(const_cast<BSTR>(typeName));
    data->put_TypeNamespace(XmlNamespaceUtil::GetDocumentNamespace(data));
    data->AddObject(L"WorkspaceName"_bstr, storableWorkspaceName().get());
    data->AddString(L"Name"_bstr, BString(name));
    data->AddString(L"NameString"_bstr, BString(nameString));
    data->AddString(L"Category"_bstr, BString(category));
    return S_OK;
}

// Elements are looked up by name, so their order does not matter and a missing one leaves its
// member unchanged. An element that is present but cannot be read ends the reading, with the
// members before it already replaced.
HRESULT BasicRasterName::Deserialize(IXMLSerializeData* data) {
    if (!data) return E_POINTER;
    const auto indexOf = [&](BSTR element) {
        int32_t index = -1;
        data->Find(element, &index);
        return index;
    };
    if (const int32_t index = indexOf(L"WorkspaceName"_bstr); index >= 0) {
        ComPtr<IUnknown> object;
        RETURN_IF_FAILED(data->GetObject(index, typeOfWorkspaceName, c_bstr_xml_ns_norv, &object));
        workspaceName = query<IWorkspaceName>(object);
    }
    const std::pair<BSTR, String*> texts[] = {{L"Name"_bstr, &name}, {L"NameString"_bstr, &nameString}, {L"Category"_bstr, &category}};
    for (const auto& [element, member] : texts) {
        const int32_t index = indexOf(element);
        if (index < 0) continue;
        BString text;
        RETURN_IF_FAILED(data->GetString(index, &text));
        *member = text;
    }
    return S_OK;
}

HRESULT BasicRasterName::get_MinNamespaceSupported(BSTR* text) { return answer(c_xml_ns_norv_10, text); }

// Created at the first use and then kept. If that fails the result is null and the next call tries
// again; both callers then go on without converting the workspace.
IRasterJSONConverter* BasicRasterName::Converter() {
    if (!jsonConverter) HxCreateInstance(CLSID_RasterJSONConverter, jsonConverter);
    return jsonConverter.get();
}

// The keys start with a small letter, unlike the XML elements, and must match those in
// DeserializeJSONObject.
HRESULT BasicRasterName::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    if (IRasterJSONConverter* converter = Converter()) converter->WriteObject(json, L"workspaceName"_bstr, storableWorkspaceName().get());
    json->PutString(L"name"_bstr, BString(name));
    json->PutString(L"nameString"_bstr, BString(nameString));
    json->PutString(L"category"_bstr, BString(category));
    return S_OK;
}

HRESULT BasicRasterName::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_POINTER;
    VARIANT_BOOL found = VARIANT_FALSE;
    ComPtr<IJSONObject> member;
    // A member counts only if the call succeeds and also reports it as found. If it is there but
    // cannot be converted, the workspace name becomes null.
    if (json->GetObject(L"workspaceName"_bstr, &member, &found) == S_OK && found) {
        ComPtr<IUnknown> object;
        if (IRasterJSONConverter* converter = Converter()) converter->ToObject(member.get(), typeOfWorkspaceName, &object);
        workspaceName = query<IWorkspaceName>(object);
    }
    const std::pair<BSTR, String*> texts[] = {{L"name"_bstr, &name}, {L"nameString"_bstr, &nameString}, {L"category"_bstr, &category}};
    for (const auto& [key, text] : texts) {
        BString value;
        // Unlike in XML, a text that cannot be read is passed over, and the member keeps its
        // value.
        if (json->GetString(key, &value, &found) == S_OK && found) *text = value;
    }
    return S_OK;
}

HRESULT BasicRasterName::get_TypeName(BSTR*) { return E_NOTIMPL; }

}
