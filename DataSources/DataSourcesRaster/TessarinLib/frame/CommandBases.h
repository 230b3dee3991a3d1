// Bases from which modules derive persistable objects, raster commands and pixel filters. They leave the identity of an object open.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Tells which versions of documents can hold an object.
class TESSARIN_API BasicDocumentVersionSupport : public Implements<IDocumentVersionSupport> {
public:
    explicit BasicDocumentVersionSupport(norvVeltisVersion oldest) : oldestVersion(oldest) {}
    virtual ~BasicDocumentVersionSupport() = default;
    HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) override;
    HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** converted) override;  // converts nothing

private:
    norvVeltisVersion oldestVersion;
};

// Opened datasets that commands and block-wise operations share, by their complete names. When any of these ends, it is emptied for all.
struct TESSARIN_API CommandCache {
    static HRESULT Get(const Variant& key, IUnknown** object);  // S_FALSE and null when it is not there
    static HRESULT Add(const Variant& key, IUnknown* object);  // S_FALSE for objects that do not want to be kept
    static HRESULT Remove(const Variant& key);  // S_FALSE when it is not there
    static HRESULT RemoveAll();
};

// A named, numbered command with one argument. It cannot execute: derived ones do.
class TESSARIN_API BasicCommand : public Implements<BasicDocumentVersionSupport, IRasterCommand3, IPersistStream> {
public:
    explicit BasicCommand(norvVeltisVersion oldest) : Implements(oldest) {}
    ~BasicCommand() override;  // the end of any command empties the command cache for all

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
    // The dataset that an argument stands for: itself, a name to open, or the value under a key of a property set. Opened ones are shared
    // between commands through the command cache, and added to it when asked to.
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

// A pixel filter without its filtering: kernel size, centre and access mode. It is not stored: GetClassID, Load and Save answer E_NOTIMPL.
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
