/*
 * Turns a JSON description into a raster and exposes that raster through the reader itself. Read
 * first lets the raster converter build an object; if that yields no raster, it opens the dataset
 * named by the url or uri member. The raster is kept until the next Read, and queries for IRaster
 * are passed on to it, so Read has to find one before such a query can reach it.
 */
#include "com/factory.h"
#include "com/variant.h"
#include "objects/json/converters.h"
#include "objects/json/json.h"
#include "objects/property/ValueObject.h"
#include "objects/raster/raster.h"
#include "objects/raster/rasterDataset.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/locations.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

namespace {

class JSONRasterReader final : public ComObject<JSONRasterReader, IJSONRasterReader> {
public:
    HRESULT Read(IJSONObject* json) override {
        // Dropped first, so that a failed Read does not leave the previous raster on offer.
        raster.reset();
        if (!json) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IRasterJSONConverter> converter;
            ComPtr<IUnknown> object;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
            if (converter->ToObject(json, nullptr, &object) == S_OK) raster = rasterOf(object);
            BString location;
            if (!raster
                && (json->GetString(L"url"_bstr, &location, nullptr) == S_OK || json->GetString(L"uri"_bstr, &location, nullptr) == S_OK)) {
                ComPtr<IDatasetOpener> opener;
                ComPtr<IDataset> dataset;
                if (HxCreateInstance(CLSID_DatasetOpener, opener) >= 0
                    && opener->OpenDataset(Variant(static_cast<const wchar_t*>(location)), &dataset) >= 0)
                    raster = rasterOf(query<IUnknown>(dataset));
            }
            // S_FALSE is a success code, so a caller must compare with S_OK to learn whether a
            // raster was found.
            return raster ? S_OK : S_FALSE;
        });
    }

    // The raster is a separate object, returned by queries for IRaster.
    HRESULT QueryInterface(const GUID& iid, void** object) override {
        if (iid == IRaster::iid && object && raster) return raster->QueryInterface(iid, object);
        return ComObject::QueryInterface(iid, object);
    }

private:
    static ComPtr<IRaster> rasterOf(ComPtr<IUnknown> object) {
        if (auto found = query<IRaster>(object)) return found;
        // A name only refers to data, so the object it opens takes its place before the dataset
        // interfaces are tried.
        if (const auto name = query<IName>(object)) {
            ComPtr<IUnknown> openedObject;
            if (name->Open(&openedObject) < 0) return {};
            object = openedObject;
        }
        ComPtr<IRaster> result;
        if (const auto dataset2 = query<IRasterDataset2>(object)) dataset2->CreateFullRaster(&result);  // with all its bands
        else if (const auto dataset = query<IRasterDataset>(object)) dataset->CreateDefaultRaster(&result);
        return result;
    }
    ComPtr<IRaster> raster;
};

const RegisterClass<JSONRasterReader> registration{CLSID_JSONRasterReader, L"JSONRasterReader"};

}

}
