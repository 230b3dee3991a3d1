#pragma once
#include <atomic>
#include <vector>
#include "platform.h"

inline namespace tessarin {

// The name of a function raster dataset, with its complete definition: function, arguments and properties. The dataset uses the same object
// that it returns as its name, and detects changes by `revision`.
class FunctionRasterDatasetName final : public ComObject<FunctionRasterDatasetName, IFunctionRasterDatasetName, IName, IDatasetName,
                                                         IPersistStream, INativeTypeInfo, IMetadata, IMetadataEdit> {
public:
    ComPtr<FunctionRasterDatasetName> Copy() const;  // shares function, arguments and properties, but has its own path

    // Write and read function, arguments and properties, each as one object: the content of a file, and part of the name's own record.
    // Version 2 adds the base folder of relative paths in these objects, and the path to it from the file's folder, by which the base
    // folder is found after both were moved. In version 1, the base folder is the file's folder.
    HRESULT SaveContent(IStream* stream, const String& inputFolder, BOOL clearDirty) const;
    HRESULT LoadContent(IStream* stream, int16_t version);  // a failure leaves the old content
    // base folder of relative paths; empty: the folder that contains the file, even after a move
    String InputFolderFor(IStream* stream) const;
    static int16_t VersionWith(const String& inputFolder) { return inputFolder.IsEmpty() ? 1 : 2; }
    HRESULT MakeProperties();  // creates the property set unless there is one
    void PassBasePath(const wchar_t* path) const;  // sets the base path in the function tree, but not in and below argument sets with one

    // IFunctionRasterDatasetName
    HRESULT get_Function(IRasterFunction** result) override;
    HRESULT put_Function(IRasterFunction* newFunction) override;
    HRESULT get_Arguments(IUnknown** result) override;
    HRESULT put_Arguments(IUnknown* newArguments) override;
    HRESULT get_Properties(IPropertySet** result) override;
    HRESULT put_Properties(IPropertySet* newProperties) override;
    HRESULT get_Path(BSTR* path) override;
    HRESULT put_Path(BSTR path) override;
    HRESULT put_BrowseName(BSTR text) override;

    // IName, IDatasetName
    HRESULT put_NameString(BSTR text) override;
    HRESULT get_NameString(BSTR* text) override;
    HRESULT Open(IUnknown** object) override;  // returns a bound dataset; if this name has no function, the dataset is read from the file
    HRESULT get_Name(BSTR* text) override;  // the file name, else the browse name, else the function's name
    HRESULT put_Name(BSTR text) override;
    HRESULT get_Type(norvDatasetType* type) override;
    HRESULT get_Category(BSTR* text) override;
    HRESULT put_Category(BSTR text) override;
    HRESULT get_WorkspaceName(IWorkspaceName** workspace) override;
    HRESULT putref_WorkspaceName(IWorkspaceName* workspace) override;
    HRESULT get_SubsetNames(IEnumDatasetName** names) override;

    // IPersistStream
    HRESULT GetClassID(GUID* clsid) override;
    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

    // INativeTypeInfo, IMetadata, IMetadataEdit
    HRESULT get_NativeType(INativeType** type) override;
    HRESULT get_Metadata(IPropertySet** document) override;
    HRESULT put_Metadata(IPropertySet* document) override;
    HRESULT Synchronize(norvMetadataSyncAction action, int32_t interval) override;
    HRESULT get_CanEditMetadata(VARIANT_BOOL* can) override;

    String Folder() const;  // of its file
    String Path() const;
    String BrowseName() const;

    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments;
    ComPtr<IPropertySet> properties;
    std::atomic<uint32_t> revision = 0;  // counts changes of function and arguments, and refreshes

private:
    HRESULT openNew(ComPtr<IUnknown>& dataset);

    ComPtr<IWorkspaceName> folder;
    String file, browseName, nameString;
};

// The datasets opened from the names in the arguments of one dataset. Binding and each key property need these inputs; opening them again
// every time would multiply the work with each function of a chain.
class OpenedInputs {
public:
    class Scope {  // while it exists, names that this thread opens return the cached datasets
    public:
        explicit Scope(OpenedInputs& inputs) : outer(std::exchange(current, &inputs)) {}
        ~Scope() { current = outer; }
        Scope(const Scope&) = delete;

    private:
        OpenedInputs* const outer;
    };

    static OpenedInputs* Current() { return current; }
    ComPtr<IUnknown> Find(const FunctionRasterDatasetName& name) const;
    void Keep(FunctionRasterDatasetName& name, const ComPtr<IUnknown>& dataset) { inputs.emplace_back(&name, dataset); }
    void Clear() { const auto oldInputs = std::exchange(inputs, {}); }

private:
    static inline thread_local OpenedInputs* current = nullptr;
    std::vector<std::pair<ComPtr<FunctionRasterDatasetName>, ComPtr<IUnknown>>> inputs;
};

}
