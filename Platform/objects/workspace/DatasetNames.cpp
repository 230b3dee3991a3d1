/*
 * Provides small persistent objects that name a table or a mosaic dataset without opening it. A
 * shared base holds the texts and the workspace name, and handles comparison, copying and
 * streaming. Opening a table name runs in steps: the workspace name is opened, the resulting
 * object is asked for its table interface, and that opens the table by its name. A mosaic name can
 * be stored and compared, but opening it ends in DATASET_E_MISSING. Static objects register both
 * classes by class ID.
 */
#include "com/factory.h"
#include "com/stream.h"
#include "objects/streams/streams.h"
#include "objects/table/copies.h"
#include "objects/table/table.h"
#include "objects/workspace/codes.h"
#include "objects/workspace/mosaic.h"
#include "objects/workspace/names.h"
#include "objects/workspace/workspace.h"

inline namespace tessarin {

namespace workspaces {
namespace {

// Common base of the names of tables and mosaic datasets.
template <class Self> class StoredName : public ValueObject<Self, IDatasetName, IName, IPersistStream> {
public:
    void copy(const StoredName& other) {
        name = other.name;
        category = other.category;
        nameString = other.nameString;
        workspace = tables::copyOf(other.workspace);
    }
    // nameString takes no part, so two names that differ only there count as equal.
    bool equals(const StoredName& other) const {
        return name == other.name && category == other.category && tables::sameValue(workspace, other.workspace);
    }

    HRESULT get_Name(BSTR* text) override { return answer(name, text); }
    HRESULT put_Name(BSTR text) override { name = text; return S_OK; }
    HRESULT get_Category(BSTR* text) override { return answer(category, text); }
    HRESULT put_Category(BSTR text) override { category = text; return S_OK; }
    HRESULT get_WorkspaceName(IWorkspaceName** result) override { return workspace.copyTo(result); }
    HRESULT putref_WorkspaceName(IWorkspaceName* workspaceName) override { workspace = workspaceName; return S_OK; }
    // The result is set to null before E_NOTIMPL is returned, so a caller that ignores the status
    // does not use an unset pointer.
    HRESULT get_SubsetNames(IEnumDatasetName** names) override { return names ? (*names = nullptr, E_NOTIMPL) : E_POINTER; }
    HRESULT put_NameString(BSTR text) override { nameString = text; return S_OK; }
    HRESULT get_NameString(BSTR* text) override { return answer(nameString, text); }

    // In IPersistStream, S_OK means "changed". No change flag is kept here, so a container that
    // asks first will save the name every time.
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    // The stream holds the version, then name, category and nameString, then the workspace object.
    // Load reads in exactly this order, so both methods must change together.
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_INVALIDARG;
        RETURN_IF_FAILED(HxStreamWrite(stream, recordVersion));
        for (const String* text : {&name, &category, &nameString}) RETURN_IF_FAILED(text->Write(stream));
        return SaveObject(workspace.get(), stream, clearDirty);
    }
    // A wrong version returns before any field is touched. After that the fields are overwritten
    // one by one, so a read that fails halfway leaves new and old values mixed.
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        int16_t version = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != recordVersion) return E_FAIL;
        for (String* text : {&name, &category, &nameString}) RETURN_IF_FAILED(text->Read(stream));
        return LoadObject(stream, workspace);
    }

protected:
    // Load accepts this value only: a stream that starts with 2 gives E_FAIL. A new layout needs a
    // new number.
    static constexpr int16_t recordVersion = 1;
    String name, category, nameString;
    ComPtr<IWorkspaceName> workspace;
};

class TableName final : public StoredName<TableName> {
public:
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_TableName, clsid); }
    HRESULT get_Type(norvDatasetType* type) override { return answer(norvDatasetTypeOther, type); }
    HRESULT Open(IUnknown** object) override {
        // Clears the result first, so that each later failure leaves the caller with null.
        RETURN_IF_FAILED(answer(nullptr, object));
        auto workspaceName = query<IName>(workspace);
        if (!workspaceName) return DATASET_E_MISSING;
        return guarded([&]() -> HRESULT {
            ComPtr<IUnknown> workspaceObject;
            RETURN_IF_FAILED(workspaceName->Open(&workspaceObject));
            auto tableWorkspace = query<ITableWorkspace>(workspaceObject);
            if (!tableWorkspace) return DATASET_E_MISSING;
            ComPtr<ITable> table;
            RETURN_IF_FAILED(tableWorkspace->OpenTable(BString(name), &table));
            return ComPtr<IUnknown>(table).copyTo(object);
        });
    }
};
const RegisterClass<TableName> registerTableName{CLSID_TableName, L"TableName"};

class MosaicDatasetName final : public StoredName<MosaicDatasetName> {
public:
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_MosaicDatasetName, clsid); }
    HRESULT get_Type(norvDatasetType* type) override { return answer(norvDatasetTypeMosaic, type); }
    // no workspace in this library contains mosaic datasets
    HRESULT Open(IUnknown** object) override { return object ? (*object = nullptr, DATASET_E_MISSING) : E_POINTER; }
};
const RegisterClass<MosaicDatasetName> registerMosaicDatasetName{CLSID_MosaicDatasetName, L"MosaicDatasetName"};

}
}

}
