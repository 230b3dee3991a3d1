// The datasets of a raster, as a list of names that can be changed and set again.
#include "Modules/raster/Raster.h"
#include "raster/BasicRasterHelpers.h"

// Lets a caller take the raster's datasets as a list, give some of them new names and hand the
// list back. get_Sources wraps each dataset in a new RasterSource, whose putref_Name only records
// a name. put_Sources then opens the renamed sources, finds the matching band of each new dataset
// and swaps the raster's bands. The elements must come from get_Sources, because the swap needs
// the old dataset that each one remembers.
inline namespace tessarin {

namespace {

class RasterSource final : public ComObject<RasterSource, IRasterSourceItem, INameHolder> {
public:
    explicit RasterSource(const ComPtr<IRasterDataset>& dataset) : dataset(dataset) {}
    HRESULT get_DatasetName(IName** result) override { return get_Name(result); }
    HRESULT get_Name(IName** result) override {
        if (!result) return E_POINTER;
        // The dataset is asked once and its name is kept for later calls. A name set by
        // putref_Name is found here first, so it hides the dataset's own.
        if (const auto dataset2 = name ? nullptr : query<IDataset>(dataset)) dataset2->get_FullName(&name);
        return answer(ComPtr(name), result);
    }
    HRESULT putref_Name(IName* newName) override {
        if (!newName) return E_INVALIDARG;
        name = newName;
        // The name alone cannot show a change, as get_Name fills it, too.
        hasNewName = true;
        return S_OK;
    }

    HRESULT open() {  // the dataset with the new name
        ComPtr<IUnknown> object;
        // Only called when hasNewName is set, so the name is not null here.
        RETURN_IF_FAILED(name->Open(&object));
        newBands = query<IRasterBandCollection>(object);
        return newBands ? S_OK : E_NOINTERFACE;
    }
    // The new dataset's band with the index that this band has in the old one; null for bands of other datasets.
    ComPtr<IRasterBand> follow(IRasterBand* band) const {
        // Bands are compared by object identity: if the band is item 2 of the old dataset, the
        // answer is item 2 of the new one. open() must have succeeded before, as it sets newBands.
        const auto members = query<IRasterBandCollection>(dataset);
        int32_t count = 0;
        if (members) members->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IRasterBand> member, result;
            if (FAILED(members->Item(i, &member)) || !sameObject(member.get(), band)) continue;
            newBands->Item(i, &result);
            return result;
        }
        return {};
    }

    const ComPtr<IRasterDataset> dataset;
    bool hasNewName = false;

private:
    ComPtr<IName> name;
    ComPtr<IRasterBandCollection> newBands;
};

}

HRESULT Raster::get_Sources(IArray** sources) {
    RETURN_IF_FAILED(answer(nullptr, sources));
    return guarded([&]() -> HRESULT {
        ComPtr<IArray> list;
        // Must come first: the loop below reads the datasets it finds.
        RETURN_IF_FAILED(FindRasterDatasets());
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
        for (int32_t i = 0; i < datasets.Count(); ++i)
            RETURN_IF_FAILED(list->Add(makeObject<RasterSource>(ComPtr<IRasterDataset>(datasets[i]))->asUnknown()));
        return list.copyTo(sources);
    });
}

HRESULT Raster::put_Sources(IArray* sources) {
    int32_t count = 0;
    if (!sources || FAILED(sources->get_Count(&count))) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // One slot for each band, null where the band stays. All slots are filled before the
        // raster is touched, so a source that fails to open leaves it as it was.
        std::vector<ComPtr<IRasterBand>> replacements(size_t(bands.Count()));
        bool isChanged = false;
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            RETURN_IF_FAILED(sources->get_Element(i, &element));
            auto* source = dynamic_cast<RasterSource*>(query<IRasterSourceItem>(element).get());
            if (!source) return E_INVALIDARG;
            if (!source->hasNewName) continue;
            RETURN_IF_FAILED(source->open());
            for (int32_t band = 0; band < bands.Count(); ++band) {
                ComPtr<IRasterDataset> bandDataset;
                bands[band]->get_RasterDataset(&bandDataset);
                // Several bands can belong to one source; those of other datasets wait for their
                // own.
                if (!sameObject(bandDataset.get(), source->dataset.get())) continue;
                auto& replacement = replacements[size_t(band)] = source->follow(bands[band].get());
                if (!replacement) return E_INVALIDARG;  // the new dataset has fewer bands
                isChanged = true;
            }
        }
        if (!isChanged) return S_FALSE;
        // The raster keeps its grid and pixel type: the caller may have set them.
        const VARIANT_BOOL oldUpdate = std::exchange(update, VARIANT_FALSE);
        const rstPixelType type = pixelType;
        // The attribute table goes only when the first band changes, and a colormap marked by
        // colormapSet stays.
        if (replacements[0]) {
            attributeTable.reset();
            if (!colormapSet) colormap.reset();
        }
        HRESULT result = S_OK;
        for (int32_t band = 0; band < bands.Count() && SUCCEEDED(result); ++band) {
            if (!replacements[size_t(band)]) continue;
            // The new band goes in before the old one, which is then removed from the next
            // position. With bands A, B, C and a replacement X for B: A, X, B, C, then Remove(2)
            // gives A, X, C. The count is the same after each round, so the later indexes still
            // fit.
            result = AddBasic(replacements[size_t(band)].get(), band);
            if (SUCCEEDED(result)) result = Remove(band + 1);
        }
        pixelType = type;
        update = oldUpdate;
        Invalidate();
        return FAILED(result) ? result : S_OK;
    });
}

}
