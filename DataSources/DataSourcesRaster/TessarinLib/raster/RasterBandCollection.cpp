/*
 * Looks up, enumerates and saves the bands of a list that derived classes fill, and keeps a NoData
 * value for each band beside it. The methods that change the list refuse here, while lookups by
 * name go through get_BandIndex and Item. The two lists are matched by position: noDataValues may
 * be shorter than bands, and ComputeNoDataValue then appends what is missing. An empty list of
 * values means that there is no NoData value, so GetNoDataValue does not fill it.
 */
#include "raster/RasterBandCollection.h"
#include <algorithm>
#include "pixelops/noData.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using namespace rasterobject;

RasterBandCollection::RasterBandCollection() = default;
RasterBandCollection::~RasterBandCollection() { ReleaseBands(); }

HRESULT RasterBandCollection::Add(IRasterBand*, int32_t) { return E_FAIL; }
HRESULT RasterBandCollection::Clear() { return E_FAIL; }
HRESULT RasterBandCollection::Remove(int32_t) { return E_FAIL; }
HRESULT RasterBandCollection::AppendBands(IRasterBandCollection*) { return E_FAIL; }
// Goes through the virtual Add, so a derived class that overrides Add gets this method as well.
// The index -1 stands for the end of the list.
HRESULT RasterBandCollection::AppendBand(IRasterBand* band) { return Add(band, -1); }

HRESULT RasterBandCollection::get_Count(int32_t* count) { return answer(bands.Count(), count); }

HRESULT RasterBandCollection::Item(int32_t index, IRasterBand** band) {
    RETURN_IF_FAILED(answer(nullptr, band));
    if (index >= 0 && index < bands.Count()) return bands[index].copyTo(band);
    return rasterobject::refuse(E_FAIL, String().Format(L"There is no band at index %d: the count is %d.", index, bands.Count()));
}

// Finds the first band of that name, so later duplicates can be reached by index only. Without a
// match, the index is -1 and the result E_FAIL.
HRESULT RasterBandCollection::get_BandIndex(BSTR name, int32_t* index) {
    if (!index) return E_POINTER;
    for (int32_t i = 0; i < bands.Count(); ++i) {
        BString bandName;
        bands[i]->get_Bandname(&bandName);
        // A null name can match only a band whose name is null too, not one with an empty name.
        if (bandName.IsNull() != !name || CompareText(bandName, name) != 0) continue;
        *index = i;
        return S_OK;
    }
    *index = -1;
    return E_FAIL;
}

HRESULT RasterBandCollection::get_BandByName(BSTR name, IRasterBand** band) {
    RETURN_IF_FAILED(answer(nullptr, band));
    int32_t index = -1;
    if (SUCCEEDED(get_BandIndex(name, &index))) return Item(index, band);
    return rasterobject::refuse(E_FAIL, String().Format(L"There is no band named \"%s\".", name));
}

HRESULT RasterBandCollection::get_Bands(IEnumRasterBand** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRasterBandEnumInit> enumeration;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_EnumRasterBand, enumeration));
    RETURN_IF_FAILED(enumeration->Init(this));
    return enumeration->QueryInterface(IEnumRasterBand::iid, reinterpret_cast<void**>(result));
}

HRESULT RasterBandCollection::SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));

    // The copy gets pyramids if the original has them and is large enough for them.
    bool buildPyramids = false;
    VARIANT_BOOL present = VARIANT_FALSE;
    // The first band answers for the whole list; without bands or without pyramids, the copy gets
    // none.
    if (auto pyramid = bands.Count() > 0 ? query<IRasterPyramid>(bands[0]) : nullptr;
        pyramid && SUCCEEDED(pyramid->get_Present(&present)) && present == VARIANT_TRUE) {
        ComPtr<IPnt> minimumSize;
        double columns = 0, rows = 0;
        // Exceeding the minimum in one direction is enough: with a minimum of 500 x 500, a raster
        // of 2000 x 300 gets pyramids, one of 500 x 500 does not.
        if (SUCCEEDED(pyramid->get_MinimumSize(&minimumSize)) && minimumSize && SUCCEEDED(minimumSize->QueryCoords(&columns, &rows)))
            buildPyramids = columns < width || rows < height;
    }
    ComPtr<IRasterStorageDef> definition;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStorageDef, definition));
    definition->put_BuildPyramids(buildPyramids ? VARIANT_TRUE : VARIANT_FALSE);

    ComPtr<IRasterDataset> savedDataset;
    RETURN_IF_FAILED(SaveAsRasterDatasetEx(name, workspace, format, definition.get(), nullptr, &savedDataset));
    // Success without a dataset is turned into a failure, so that the caller does not get S_OK
    // with a null pointer.
    return savedDataset ? savedDataset->QueryInterface(IDataset::iid, reinterpret_cast<void**>(dataset)) : E_FAIL;
}

HRESULT RasterBandCollection::GetNoDataValue(VARIANT* value) {
    if (!value) return E_POINTER;
    VariantInit(value);
    if (noDataValues.Count() == 0) return S_OK;
    // Must come before the values are borrowed below, since it appends to the list and changes its
    // count.
    if (noDataValues.Count() < bands.Count()) RETURN_IF_FAILED(ComputeNoDataValue());
    BaseArray<VARIANT> values(noDataValues.Data(), noDataValues.Count(), noDataValues.Count());  // the same values, borrowed
    VARTYPE type = VT_EMPTY;
    return MakeNoData(values, type, *value, pixelType);
}

HRESULT RasterBandCollection::PutNoDataValue(VARIANT value) {
    return guarded([&] {
        noDataValues.Clear();
        // VT_EMPTY ends the loop before the first band and leaves the list empty.
        for (int32_t i = 0; value.vt != VT_EMPTY && i < bands.Count(); ++i) {
            Variant bandNoData;
            // If this fails, the bands before this one keep their new value, and the list stays
            // shorter than the bands.
            RETURN_IF_FAILED(GetNoDataElement(value, i, bandNoData));
            if (auto properties = query<IRasterProps>(bands[i])) properties->put_NoDataValue(bandNoData);
            noDataValues.Append(bandNoData);
        }
        return S_OK;
    });
}

HRESULT RasterBandCollection::ComputeNoDataValue() {
    return guarded([&] {
        // Existing entries are kept and new ones start at the first band without a value. This is
        // right only if new bands were appended: code that inserts or removes a band elsewhere has
        // to change noDataValues at the same index.
        for (int32_t i = noDataValues.Count(); i < bands.Count(); ++i) noDataValues.Append(noDataOf(bands[i].get()));
        return S_OK;
    });
}

HRESULT RasterBandCollection::ReleaseBands() {
    // Both lists are emptied together, because their entries belong together by index. Size and
    // pixel type are kept.
    bands = {};
    noDataValues = {};
    return S_OK;
}

bool RasterBandCollection::IsEditing() {
    return std::any_of(bands.begin(), bands.end(), [](const ComPtr<IRasterBand>& band) {
        int32_t pendingSteps = 0;
        auto transaction = query<IRasterTransaction>(band);
        // Undoes 0 steps, just to get the number of pending ones. A band without
        // IRasterTransaction counts as not being edited.
        return transaction && SUCCEEDED(transaction->Undo(0, &pendingSteps)) && pendingSteps != 0;
    });
}

}
