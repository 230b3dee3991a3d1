/*
 * Supplies the default behaviour of commands and filters, most of which derived classes can
 * override. GetDataset turns a command's argument into a dataset, going from a property set to a
 * name and from the name to the opened object, and GetRaster builds on it. Opened objects can be
 * kept in a cache that is requested anew for each access, so entries are found again only if
 * CLSID_CommandCache yields a shared object.
 */
#include "frame/CommandBases.h"
#include "paths/Opening.h"
#include "paths/ScopedDataSources.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

namespace {

constexpr int16_t streamVersion = 1;
constexpr norvVeltisVersion filterVersion = norvVeltisVersion(2);

HRESULT answerVersion(norvVeltisVersion version, norvVeltisVersion oldest, VARIANT_BOOL* supported) {
    return answer(version >= oldest, supported);
}


ComPtr<IRasterObjectCache> commandCache() {
    ComPtr<IRasterObjectCache> cache;
    HxCreateInstance(CLSID_CommandCache, cache);
    return cache;
}

}

HRESULT BasicDocumentVersionSupport::IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) {
    return answerVersion(version, oldestVersion, supported);
}
HRESULT BasicDocumentVersionSupport::ConvertToSupportedObject(norvVeltisVersion, IUnknown**) { return S_OK; }

BasicCommand::~BasicCommand() {
    // Empties the whole cache, not just the entries that this command added.
    CommandCache::RemoveAll();
}

HRESULT BasicCommand::get_Name(BSTR* text) { return answer(name, text); }
HRESULT BasicCommand::get_MachineName(BSTR* text) { return answer(machineName, text); }
HRESULT BasicCommand::put_MachineName(BSTR text) { machineName = text; return S_OK; }

HRESULT BasicCommand::get_ID(int32_t* number) { return answer(id, number); }

HRESULT BasicCommand::get_Argument(VARIANT* value) {
    if (!value) return E_POINTER;
    // The caller's variant may be uninitialised, and VariantCopy first clears its target, which
    // would release whatever the random bytes seem to point to.
    VariantInit(value);
    return VariantCopy(value, &argument);
}

HRESULT BasicCommand::Init(BSTR newName, int32_t newId, VARIANT newArgument) {
    name = newName;
    id = newId;
    argument = newArgument;
    return S_OK;
}

HRESULT BasicCommand::CanExecute(VARIANT_BOOL* can) {
    // The base command can do nothing: it answers no here and E_NOTIMPL in Execute, so a derived
    // command overrides both.
    RETURN_IF_FAILED(answer(VARIANT_FALSE, can));
    return S_FALSE;
}

HRESULT BasicCommand::Execute(VARIANT*) { return E_NOTIMPL; }
HRESULT BasicCommand::get_TrackCancel(IDCTrackCancel** object) { return tracker.copyTo(object); }
HRESULT BasicCommand::putref_TrackCancel(IDCTrackCancel* object) { tracker = object; return S_OK; }

HRESULT BasicCommand::IsDirty() { return -1; }  // unknown: derived commands that can change override this
HRESULT BasicCommand::GetSizeMax(ULARGE_INTEGER*) { return E_NOTIMPL; }

HRESULT BasicCommand::Save(IStream* stream, BOOL) {
    if (!stream) return E_POINTER;
    constexpr int16_t versions[]{-1, -1, -1, -1, -1, -1, -1, -1, streamVersion};
    const int16_t version = HxStreamGetSaveVersion(HxStreamGetDocumentVersion(stream), int32_t(std::size(versions)), versions);
    // Refused before the first write, so a document version without a format leaves the stream
    // untouched.
    if (version < 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamWrite(stream, version));
    // Load reads the fields in exactly this order. A field that is added or moved needs a new
    // streamVersion and a matching branch in Load.
    RETURN_IF_FAILED(HxStreamWrite(stream, name));
    RETURN_IF_FAILED(HxStreamWrite(stream, id));
    RETURN_IF_FAILED(HxStreamWrite(stream, argument));
    return HxStreamWrite(stream, machineName);
}

HRESULT BasicCommand::Load(IStream* stream) {
    if (!stream) return E_POINTER;
    int16_t version = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    // A newer version may have other fields, and reading them as these would misplace everything
    // that follows in the stream.
    if (version > streamVersion) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, name));
    RETURN_IF_FAILED(HxStreamRead(stream, id));
    RETURN_IF_FAILED(HxStreamRead(stream, argument));
    return HxStreamRead(stream, machineName);
}

// Resolves `value` in up to three steps. S_OK does not promise a dataset: an object without
// IDataset leaves the pointer null, so callers check the pointer too.
HRESULT BasicCommand::GetDataset(VARIANT value, const wchar_t* key, bool memoize, IDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (value.vt != VT_UNKNOWN || !value.punkVal) return E_INVALIDARG;
    ComPtr<IUnknown> object = value.punkVal;

    if (const auto properties = query<IPropertySet>(object)) {
        Variant property;
        properties->GetProperty(BString(key), property.Out());
        // An object in the property is used directly and another value is unpacked into one. If
        // the property is empty, the property set itself goes on to the next steps.
        if (property.vt == VT_UNKNOWN) object = property.punkVal;
        else if (!property.IsEmpty()) {
            ComPtr<IUnknown> unpackedObject;
            RETURN_IF_FAILED(UnpackObject(property, &unpackedObject));
            object = unpackedObject;
        }
    }
    if (const auto source = query<IName>(object)) {
        BString text;
        RasterUtil::GetCompleteName(source.get(), &text);
        const Variant cacheKey(text);
        ComPtr<IUnknown> namedObject;
        const bool isShared = !text.IsEmpty();  // empty names do not identify a dataset
        // The cache is consulted even without `memoize`, which decides only whether a newly opened
        // object is added. A hit without an object counts as a miss.
        if (!isShared || Get(cacheKey, &namedObject) != S_OK || !namedObject) {
            RETURN_IF_FAILED(source->Open(&namedObject));
            if (memoize && isShared) Add(cacheKey, namedObject.get());
        }
        object = namedObject;
    }
    *dataset = query<IDataset>(object).detach();
    return S_OK;
}

HRESULT BasicCommand::GetDataset(VARIANT value, const wchar_t* key, IDataset** dataset) { return GetDataset(value, key, false, dataset); }
// Looks under the key "Raster" when the argument is a property set.
HRESULT BasicCommand::GetDataset(VARIANT value, IDataset** dataset) { return GetDataset(value, L"Raster", false, dataset); }

HRESULT BasicCommand::GetRaster(VARIANT value, const wchar_t* key, IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    ComPtr<IDataset> dataset;
    // The result need not be checked, because a failure leaves the dataset null. Whatever went
    // wrong, the caller gets E_INVALIDARG.
    GetDataset(value, key, false, &dataset);
    const auto source = query<IRasterDataset2>(dataset);
    return source ? source->CreateFullRaster(raster) : E_INVALIDARG;
}

HRESULT CommandCache::Get(const Variant& key, IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    const auto cache = commandCache();
    // Without a cache this is a miss and not an error, so GetDataset goes on and opens the object.
    return cache ? cache->Get(key, object) : S_FALSE;
}

HRESULT CommandCache::Add(const Variant& key, IUnknown* object) {
    if (!object) return E_INVALIDARG;
    // S_FALSE means that the object was not kept. GetDataset ignores the result, since it has the
    // opened object in any case.
    if (!RasterUtil::CanMemoize(object)) return S_FALSE;
    const auto cache = commandCache();
    return cache ? cache->Add(key, object) : E_FAIL;
}

HRESULT CommandCache::Remove(const Variant& key) {
    const auto cache = commandCache();
    return cache ? cache->Remove(key) : E_FAIL;
}

HRESULT CommandCache::RemoveAll() {
    const auto cache = commandCache();
    return cache ? cache->RemoveAll() : E_FAIL;
}

HRESULT BasicFilter::GetSize(int32_t* columns, int32_t* rows) {
    // Both pointers are checked before either is written, so a refused call changes nothing.
    if (!columns || !rows) return E_POINTER;
    *columns = width;
    *rows = height;
    return S_OK;
}

HRESULT BasicFilter::GetCenterPosition(int32_t* column, int32_t* row) {
    if (!column || !row) return E_POINTER;
    *column = centerX;
    *row = centerY;
    return S_OK;
}

// Filters cannot be stored unless a derived class provides the class identifier, Load and Save.
HRESULT BasicFilter::GetClassID(GUID*) { return E_NOTIMPL; }
HRESULT BasicFilter::Load(IStream*) { return E_NOTIMPL; }
HRESULT BasicFilter::Save(IStream*, BOOL) { return E_NOTIMPL; }
// In IPersistStream S_OK means changed, so a filter always reports that it needs saving.
HRESULT BasicFilter::IsDirty() { return S_OK; }
HRESULT BasicFilter::GetSizeMax(ULARGE_INTEGER*) { return S_OK; }

HRESULT BasicFilter::IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) {
    return answerVersion(version, filterVersion, supported);
}
HRESULT BasicFilter::ConvertToSupportedObject(norvVeltisVersion, IUnknown**) { return S_OK; }

HRESULT BasicFilter::get_Access(norvFilterAccessType* mode) { return answer(access, mode); }

HRESULT BasicFilter::put_Access(norvFilterAccessType mode) { access = mode; return S_OK; }

}
