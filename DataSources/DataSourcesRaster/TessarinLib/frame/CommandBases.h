// Base classes of persistable objects, raster commands and pixel filters in modules. Derived classes implement IUnknown (see ComObject).
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Specifies in which document versions an object can be stored.
class TESSARIN_API BasicDocumentVersionSupport : public Implements<IDocumentVersionSupport> {
public:
    explicit BasicDocumentVersionSupport(norvVeltisVersion oldest) : oldestVersion(oldest) {}
    virtual ~BasicDocumentVersionSupport() = default;
    HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) override;
    HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** converted) override;  // S_OK, with `converted` unchanged

private:
    norvVeltisVersion oldestVersion;
};

// A process-wide cache of open datasets for commands and block-wise operations, by complete name. Emptied whenever a command is destroyed
// or an operation is done.
struct TESSARIN_API CommandCache {
    static HRESULT Get(const Variant& key, IUnknown** object);  // S_FALSE and null if it is not cached
    static HRESULT Add(const Variant& key, IUnknown* object);  // S_FALSE for objects that must not be cached
    static HRESULT Remove(const Variant& key);  // S_FALSE if it is not cached
    static HRESULT RemoveAll();
};

// A command with a name, an ID and one argument. Execute returns E_NOTIMPL: derived classes implement it.
class TESSARIN_API BasicCommand : public Implements<BasicDocumentVersionSupport, IRasterCommand3, IPersistStream> {
public:
    explicit BasicCommand(norvVeltisVersion oldest) : Implements(oldest) {}
    ~BasicCommand() override;  // destroying any command empties the command cache for all

    HRESULT get_Name(BSTR* text) override;
    HRESULT get_ID(int32_t* number) override;
    HRESULT get_Argument(VARIANT* value) override;
    HRESULT Init(BSTR newName, int32_t newId, VARIANT newArgument) override;
    HRESULT get_MachineName(BSTR* text) override;
    HRESULT put_MachineName(BSTR text) override;
    HRESULT CanExecute(VARIANT_BOOL* can) override;
    HRESULT Execute(VARIANT* result) override;
    HRESULT get_TrackCancel(IDCTrackCancel** object) override;
    HRESULT putref_TrackCancel(IDCTrackCancel* object) override;

    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

protected:
    // value: a dataset, its name, or a property set that contains one of these as `key`. A name is opened unless the command cache contains
    // its dataset; with `memoize`, the opened dataset is added to the cache.
    HRESULT GetDataset(VARIANT value, const wchar_t* key, bool memoize, IDataset** dataset);
    HRESULT GetDataset(VARIANT value, const wchar_t* key, IDataset** dataset);
    HRESULT GetDataset(VARIANT value, IDataset** dataset);  // key "Raster"
    HRESULT GetRaster(VARIANT value, const wchar_t* key, IRaster** raster);
    HRESULT Get(const Variant& key, IUnknown** object) { return CommandCache::Get(key, object); }
    HRESULT Add(const Variant& key, IUnknown* object) { return CommandCache::Add(key, object); }

private:
    String name = L"";
    int32_t id = -1;
    Variant argument;
    String machineName = L"*";
    ComPtr<IDCTrackCancel> tracker;
};

// Base of pixel filters: kernel size, centre and access mode. Not persistable: GetClassID, Load and Save return E_NOTIMPL.
class TESSARIN_API BasicFilter : public Implements<IPixelFilter, IPersistStream, IDocumentVersionSupport, IFilterAccess> {
public:
    virtual ~BasicFilter() = default;
    HRESULT GetSize(int32_t* columns, int32_t* rows) override;
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override;

    HRESULT GetClassID(GUID* clsid) override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT IsDirty() override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

    HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) override;
    HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** converted) override;
    HRESULT get_Access(norvFilterAccessType* mode) override;
    HRESULT put_Access(norvFilterAccessType mode) override;

protected:
    int32_t width = 1, height = 1, centerX = 0, centerY = 0;
    norvFilterAccessType access = norvFilterAccessDefault;
};

}
