#pragma once
#include <atomic>
#include <vector>
#include "platform.h"

inline namespace tessarin {

// The name of a function raster dataset, with all that the dataset is made of: function, arguments and properties. The dataset works with
// the very object that it gives as its name, and looks at `revision` to learn of changes.
class FunctionRasterDatasetName final : public ComObject<FunctionRasterDatasetName, IFunctionRasterDatasetName, IName, IDatasetName,
                                                         IPersistStream, INativeTypeInfo, IMetadata, IMetadataEdit> {
public:
    ComPtr<FunctionRasterDatasetName> Copy() const;  // shares function, arguments and properties, but not its place

    // Function, arguments and properties, each as one object: the content of a file, and part of the name's own record. In version 2 the
    // folder follows where relative paths among them begin, and the way there from the file's own: who moves both finds it by that. In
    // version 1 it is the file's own.
    HRESULT SaveContent(IStream* stream, const String& inputFolder, BOOL clearDirty) const;
    HRESULT LoadContent(IStream* stream, int16_t version);  // a failure leaves the old content
    String InputFolderFor(IStream* stream) const;  // empty when the file that is written lies there: both may be moved together
    static int16_t VersionWith(const String& inputFolder) { return inputFolder.IsEmpty() ? 1 : 2; }
    HRESULT MakeProperties();  // unless there are some
    void PassBasePath(const wchar_t* folder) const;  // to the argument sets of all inputs that know none: relative paths begin there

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
    HRESULT Open(IUnknown** object) override;  // a bound dataset; from the file when there is no function
    HRESULT get_Name(BSTR* text) override;  // the file, else how it is shown, else the function's name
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
    std::atomic<uint32_t> revision = 0;  // counts what was put for function and arguments, and refreshes

private:
    HRESULT openNew(ComPtr<IUnknown>& dataset);

    ComPtr<IWorkspaceName> folder;
    String file, browseName, nameString;
};

// What the names in the arguments of one dataset opened to. Binding and every key property ask for those inputs; opening them anew each
// time would multiply from function to function of a chain.
class OpenedInputs {
public:
    class Scope {  // within it, this thread's names open to what is kept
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
    void Clear() { const auto released = std::exchange(inputs, {}); }

private:
    static inline thread_local OpenedInputs* current = nullptr;
    std::vector<std::pair<ComPtr<FunctionRasterDatasetName>, ComPtr<IUnknown>>> inputs;
};

}
