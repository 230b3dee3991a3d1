// Enumerators of the bands of a collection and of the slices of a raster.
#include "platform.h"

inline namespace tessarin {

namespace {

// Walks a collection by index. It keeps a reference to the collection instead of a list of its
// bands, so each band is looked up when it is asked for. Init must come before Next, which
// otherwise returns E_UNEXPECTED.
class EnumRasterBand final : public ComObject<EnumRasterBand, IRasterBandEnumInit, IEnumRasterBand, IEnumDataset> {
public:
    HRESULT Init(IRasterBandCollection* collection) override {
        if (!collection) return E_INVALIDARG;
        bands = collection;
        return Reset();
    }
    HRESULT Next(IRasterBand** band) override {
        RETURN_IF_FAILED(answer(nullptr, band));
        if (!bands) return E_UNEXPECTED;
        // Whatever goes wrong in Item, including an index past the end, is reported as S_FALSE,
        // and the position then stays where it is.
        return bands->Item(next, band) == S_OK && *band ? ++next, S_OK : S_FALSE;
    }
    // Shares its position with the other Next, so mixed calls continue one sequence. A band
    // without IDataset has already been passed when E_NOINTERFACE is returned.
    HRESULT Next(IDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        ComPtr<IRasterBand> band;
        const HRESULT result = Next(&band);
        if (result != S_OK) return result;
        *dataset = query<IDataset>(band).detach();
        return *dataset ? S_OK : E_NOINTERFACE;
    }
    HRESULT Reset() override { next = 0; return S_OK; }

private:
    ComPtr<IRasterBandCollection> bands;
    int32_t next = 0;
};

class EnumRaster final : public ComObject<EnumRaster, IRasterList, IEnumRaster> {
public:
    HRESULT putref_Raster(IMultidimensionalRaster* source) override {
        raster = query<IMultidimensionalRaster2>(source);
        return raster ? Reset() : E_INVALIDARG;
    }
    HRESULT Reset() override { next = 0; return S_OK; }
    HRESULT get_Count(int32_t* count) override { return raster ? raster->get_RasterCount(count) : E_UNEXPECTED; }
    HRESULT Next(IRaster** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        if (!raster) return E_UNEXPECTED;
        // The position moves on S_OK alone, so after a failure the next call tries the same slice
        // again.
        const HRESULT status = make(next, result);
        if (status == S_OK) ++next;
        return status;
    }
    HRESULT get_Rasters(IArray** rasters) override {
        RETURN_IF_FAILED(answer(nullptr, rasters));
        if (!raster) return E_UNEXPECTED;
        ComPtr<IArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
        HRESULT result = S_OK;
        // Runs until make returns something other than S_OK, without using or moving the position
        // of Next. S_FALSE ends the list normally; an error is returned below and the partial list
        // is dropped.
        for (int32_t i = 0; result == S_OK; ++i) {
            ComPtr<IRaster> slice;
            result = make(i, &slice);
            if (result == S_OK) RETURN_IF_FAILED(list->Add(slice.get()));
        }
        RETURN_IF_FAILED(result);
        *rasters = list.detach();
        return S_OK;
    }

private:
    // Each slice is a clone with its own definition, so the source raster keeps the one it has.
    HRESULT make(int32_t index, IRaster** result) {
        ComPtr<IMultidimensionalDefinition> definition;
        // S_FALSE must be passed on too: RETURN_IF_FAILED would let it through and continue
        // without a slice definition.
        if (const HRESULT status = raster->get_Slice(index, &definition); status != S_OK) return status;
        ComPtr<IClone> copy;
        RETURN_IF_FAILED(query<IClone>(raster)->Clone(&copy));
        const auto slice = query<IMultidimensionalRaster>(copy);
        if (!slice) return E_NOINTERFACE;
        RETURN_IF_FAILED(slice->putref_MultidimensionalDefinition(definition.get()));
        *result = query<IRaster>(copy).detach();
        return S_OK;
    }
    ComPtr<IMultidimensionalRaster2> raster;
    int32_t next = 0;
};

const RegisterClass<EnumRasterBand> bandRegistration{CLSID_EnumRasterBand, L"EnumRasterBand"};
const RegisterClass<EnumRaster> rasterRegistration{CLSID_EnumRaster, L"EnumRaster"};

}

}
