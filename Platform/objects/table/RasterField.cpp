/*
 * Stores a raster in a field as the serialized name of its dataset, not as pixels, and finds the
 * dataset again by opening that name. packRaster makes the bytes from a dataset, a name or another
 * field value. unpackRaster wraps bytes in an object that opens the dataset on the first request
 * and keeps it for later ones.
 */
#include "objects/table/RasterField.h"
#include "com/factory.h"
#include "objects/raster/raster.h"
#include "objects/raster/rasterDataset.h"
#include "objects/streams/streams.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

namespace tables {
namespace {

class RasterFieldValue final : public ComObject<RasterFieldValue, IRasterFieldValue> {
public:
    explicit RasterFieldValue(const std::string& bytes) : bytes(bytes) {}

    HRESULT get_RasterDataset(IRasterDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        if (!rasterDataset) {
            ComPtr<IMemoryBlobStream> blob;
            ComPtr<IName> name;
            ComPtr<IUnknown> object;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob));
            RETURN_IF_FAILED(blob->ImportMemory(bytes.data(), int32_t(bytes.size())));
            RETURN_IF_FAILED(LoadObject(blob.get(), name));
            // A record without a name is not an error: the caller gets S_OK and a null dataset.
            // Nothing is kept in this case or after a failure, so the next call tries again.
            if (!name) return S_OK;
            RETURN_IF_FAILED(name->Open(&object));
            rasterDataset = query<IRasterDataset>(object);
        }
        return rasterDataset.copyTo(dataset);
    }
    HRESULT get_Raster(IRaster** raster) override {
        RETURN_IF_FAILED(answer(nullptr, raster));
        ComPtr<IRasterDataset> dataset;
        RETURN_IF_FAILED(get_RasterDataset(&dataset));
        // The full raster is preferred where the dataset offers IRasterDataset2. Without a dataset
        // the result is S_OK and a null raster.
        if (auto dataset2 = query<IRasterDataset2>(dataset)) return dataset2->CreateFullRaster(raster);
        return dataset ? dataset->CreateDefaultRaster(raster) : S_OK;
    }

private:
    const std::string bytes;
    ComPtr<IRasterDataset> rasterDataset;
};

// A raster in memory whose name opens nothing, or a file of that name: only a memory workspace finds its rasters again.
bool isUnreachable(IDataset* dataset, IName* name) {
    const auto raster = query<IRasterDataset>(dataset);
    BString format;
    ComPtr<IUnknown> object;
    // Only the format "MEM" is examined further; other datasets, and a null one, count as
    // reachable. Opening the name must lead to the very same object, since a different one of that
    // name would be the wrong raster.
    return raster && raster->get_Format(&format) == S_OK && format == L"MEM"
           && (!name || FAILED(name->Open(&object)) || !sameObject(object.get(), dataset));
}

}

std::string packRaster(IUnknown* value) {
    auto dataset = query<IDataset>(value);
    auto name = query<IName>(value);
    // A value read from another row is replaced by its dataset, so that its name is determined
    // anew.
    if (auto field = query<IRasterFieldValue>(value)) {
        ComPtr<IRasterDataset> raster;
        field->get_RasterDataset(&raster);
        dataset = query<IDataset>(raster);
    }
    // The dataset's own name takes precedence over one that the value itself offers.
    if (dataset) dataset->get_FullName(&name);
    if (isUnreachable(dataset.get(), name.get())) return {};
    ComPtr<IMemoryBlobStream> blob;
    void* data = nullptr;
    // An empty string stands for every failure, as there is no error code. The conditions must
    // keep their order: the stream is created, then filled, then asked for its memory.
    int32_t size = 0;
    if (!name || FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob)) || FAILED(SaveObject(name.get(), blob.get(), true))
        || FAILED(blob->GetMemory(&data, &size))) return {};
    // Copied, because the memory belongs to the stream, which is released on return.
    return std::string(static_cast<const char*>(data), size_t(size));
}

// Opens and checks nothing, so reading a row stays cheap; damaged bytes cause an error only in
// get_RasterDataset.
ComPtr<IUnknown> unpackRaster(const std::string& bytes) { return ComPtr<IUnknown>(makeObject<RasterFieldValue>(bytes)->asUnknown()); }

}

}
