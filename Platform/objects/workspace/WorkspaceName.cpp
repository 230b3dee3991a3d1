#include <optional>
#include "com/factory.h"
#include "com/stream.h"
#include "halvex/text.h"
#include "objects/json/converters.h"
#include "objects/json/json.h"
#include "objects/property/propertySet.h"
#include "objects/streams/streams.h"
#include "objects/table/copies.h"
#include "objects/workspace/WorkspaceKinds.h"
#include "objects/workspace/Workspaces.h"
#include "objects/xml/xml.h"
#include "tilvane/tilvane.h"

inline namespace tessarin {

namespace workspaces {
namespace {

class WorkspaceName final : public ValueObject<WorkspaceName, IWorkspaceName, IName, IWorkspaceNameConnection, IPersistStream,
                                                       IXMLSerialize, IJSONRasterSerialize> {
public:
    String path, browseName, progId = L"norvDataSourcesRaster.RasterWorkspaceFactory", connection, nameString;
    std::optional<FolderPath> folder;  // of the workspace that returned this name; its path stays valid if the working directory changes
    ComPtr<IPropertySet> properties;

    void copy(const WorkspaceName& other) {
        for (const auto& text : texts) this->*text.member = other.*text.member;
        folder = other.folder;
        properties = tables::copyOf(other.properties);
    }
    bool equals(const WorkspaceName& other) const {
        for (const auto& text : texts) if (currentText(text.member) != other.currentText(text.member)) return false;
        return tables::sameValue(properties, other.properties);
    }

    HRESULT get_PathName(BSTR* text) override { return guarded([&] { return answer(currentText(&WorkspaceName::path), text); }); }
    HRESULT put_PathName(BSTR text) override { path = text; folder.reset(); return S_OK; }
    HRESULT get_BrowseName(BSTR* text) override {
        return guarded([&] {
            return answer(browseName.IsEmpty() ? GPCatalogPath(currentText(&WorkspaceName::path)).GetFile() : browseName, text);
        });
    }
    HRESULT put_BrowseName(BSTR text) override { browseName = text; return S_OK; }
    HRESULT get_WorkspaceFactoryProgID(BSTR* text) override { return answer(progId, text); }
    HRESULT put_WorkspaceFactoryProgID(BSTR text) override { progId = text; return S_OK; }
    HRESULT get_Type(norvWorkspaceType* type) override {
        const WorkspaceKind* kind = findKind(progId);
        return answer(kind ? kind->type : norvWorkspaceFolder, type);
    }
    HRESULT get_ConnectionString(BSTR* text) override { return answer(connection, text); }
    HRESULT put_ConnectionString(BSTR text) override { connection = text; return S_OK; }

    HRESULT get_ConnectionProperties(IPropertySet** set) override {
        RETURN_IF_FAILED(answer(nullptr, set));
        if (properties) return properties.copyTo(set);
        return guarded([&]() -> HRESULT {
            ComPtr<IPropertySet> newProperties;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, newProperties));
            if (const BString database(currentText(&WorkspaceName::path)); !database.IsEmpty())
                newProperties->SetProperty(L"DATABASE"_bstr, Variant(database));
            for (const String& item : DelimitedList(connection, L';'))
                if (const int32_t sign = item.Find(L'='); sign > 0)
                    newProperties->SetProperty(BString(item.Left(sign)), Variant(static_cast<const wchar_t*>(item.Mid(sign + 1))));
            return newProperties.copyTo(set);
        });
    }
    HRESULT putref_ConnectionProperties(IPropertySet* set) override {
        properties = set;
        connection.Clear();
        return S_OK;
    }

    HRESULT put_NameString(BSTR text) override { nameString = text; return S_OK; }
    HRESULT get_NameString(BSTR* text) override { return answer(nameString, text); }
    HRESULT Open(IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        return guarded([&]() -> HRESULT {
            ComPtr<IWorkspaceFactory> factory;
            ComPtr<IWorkspace> workspace;
            RETURN_IF_FAILED(HxCreateInstance(progId, IWorkspaceFactory::iid, reinterpret_cast<void**>(&factory)));
            if (!connection.IsEmpty() || (properties && path.IsEmpty())) {
                ComPtr<IPropertySet> set;
                RETURN_IF_FAILED(get_ConnectionProperties(&set));
                RETURN_IF_FAILED(factory->Open(set.get(), 0, &workspace));
            } else RETURN_IF_FAILED(factory->OpenFromFile(BString(currentText(&WorkspaceName::path)), 0, &workspace));
            return ComPtr<IUnknown>(workspace).copyTo(object);
        });
    }

    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_WorkspaceName, clsid); }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_INVALIDARG;
        RETURN_IF_FAILED(HxStreamWrite(stream, recordVersion));
        for (const auto& text : texts) RETURN_IF_FAILED(currentText(text.member).Write(stream));
        return SaveObject(properties.get(), stream, clearDirty);
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        int16_t version = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != recordVersion) return E_FAIL;
        folder.reset();
        for (const auto& text : texts) RETURN_IF_FAILED((this->*text.member).Read(stream));
        return LoadObject(stream, properties);
    }

    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        RETURN_IF_FAILED(data->put_TypeName(L"WorkspaceName"_bstr));
        RETURN_IF_FAILED(data->put_TypeNamespace(XmlNamespaceUtil::GetDocumentNamespace(data)));
        for (const auto& text : texts)
            if (const BString value(currentText(text.member)); !value.IsEmpty()) RETURN_IF_FAILED(data->AddString(text.element, value));
        return properties ? data->AddObject(L"ConnectionProperties"_bstr, properties.get()) : S_OK;
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        int32_t index = -1;
        folder.reset();
        for (const auto& text : texts) {
            BString value;
            RETURN_IF_FAILED(data->Find(text.element, &index));
            if (index >= 0) RETURN_IF_FAILED(data->GetString(index, &value));
            this->*text.member = index >= 0 ? String(value) : String();
        }
        ComPtr<IUnknown> object;
        RETURN_IF_FAILED(data->Find(L"ConnectionProperties"_bstr, &index));
        if (index >= 0) RETURN_IF_FAILED(data->GetObject(index, L"PropertySet"_bstr, c_bstr_xml_ns_norv, &object));
        properties = query<IPropertySet>(object);
        return S_OK;
    }

    HRESULT get_TypeName(BSTR* name) override { return answer(L"WorkspaceName", name); }
    HRESULT SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
        if (!json) return E_POINTER;
        for (const auto& text : texts)
            if (const BString value(currentText(text.member)); !value.IsEmpty()) RETURN_IF_FAILED(json->PutString(text.key, value));
        ComPtr<IRasterJSONConverter> converter;
        if (!properties) return S_OK;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
        return converter->WriteObject(json, L"connectionProperties"_bstr, properties.get());
    }
    HRESULT DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
        if (!json) return E_POINTER;
        folder.reset();
        for (const auto& text : texts) {
            BString value;
            this->*text.member = json->GetString(text.key, &value, nullptr) == S_OK ? String(value) : String();
        }
        ComPtr<IJSONObject> member;
        ComPtr<IRasterJSONConverter> converter;
        ComPtr<IUnknown> object;
        properties.reset();
        if (json->GetObject(L"connectionProperties"_bstr, &member, nullptr) != S_OK) return S_OK;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
        RETURN_IF_FAILED(converter->ToObject(member.get(), L"PropertySet"_bstr, &object));
        properties = query<IPropertySet>(object);
        return S_OK;
    }

private:
    String currentText(String WorkspaceName::* text) const { return folder && text == &WorkspaceName::path ? folder->Path() : this->*text; }

    static constexpr int16_t recordVersion = 1;
    struct StoredText { String WorkspaceName::* member; BSTR element, key; };
    static const StoredText texts[5];
};
const WorkspaceName::StoredText WorkspaceName::texts[5] = {{&WorkspaceName::path, L"PathName"_bstr, L"pathName"_bstr},
                                                           {&WorkspaceName::browseName, L"BrowseName"_bstr, L"browseName"_bstr},
                                                           {&WorkspaceName::progId, L"WorkspaceFactoryProgID"_bstr,
                                                            L"workspaceFactoryProgID"_bstr},
                                                           {&WorkspaceName::connection, L"ConnectionString"_bstr, L"connectionString"_bstr},
                                                           {&WorkspaceName::nameString, L"NameString"_bstr, L"nameString"_bstr}};
const RegisterClass<WorkspaceName> registration{CLSID_WorkspaceName, L"WorkspaceName"};

}

ComPtr<IWorkspaceName> makeWorkspaceName(const FolderPath& folder, const GUID& factory) {
    auto name = makeObject<WorkspaceName>();
    name->path = folder.Path();
    name->folder = folder;
    if (const WorkspaceKind* kind = findKind(factory)) name->progId = kind->progId;
    return name;
}

}

}
