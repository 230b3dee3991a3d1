// A raster over multidimensional data shows what its definition selects: a variable, a range of slices or one of them.
#include "paths/SmallUtilities.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

// True if the definition names a slice with at least the given index. A definition without an
// index, or with a negative one, selects several slices and gives false. With leastIndex 1, slice
// 0 gives false too.
bool isSingleRaster(IMultidimensionalDefinition* definition, int32_t leastIndex = 0) {
    int32_t slice = -1;
    const auto singleDefinition = query<ISingleRasterDefinition>(definition);
    return singleDefinition && singleDefinition->get_SliceIndex(&slice) == S_OK && slice >= leastIndex;
}

ComPtr<IMultidimensionalInfo> infoOf(IUnknown* dataset) {
    ComPtr<IMultidimensionalInfo> info;
    if (auto multidimensionalDataset = query<IMultidimensionalDataset>(dataset)) multidimensionalDataset->get_MultidimensionalInfo(&info);
    return info;
}

// The result code is passed separately because callers tell a failure from an empty answer.
// Without information, or without its second interface, it is E_FAIL.
ComPtr<IArray> slicesOf(IMultidimensionalInfo* info, HRESULT* hr) {
    ComPtr<IArray> slices;
    const auto source = query<IMultidimensionalInfo2>(info);
    *hr = source ? source->GetAllSlices(&slices) : E_FAIL;
    return slices;
}

// The first band with information speaks for the whole collection. Null means that no band has
// slices to choose from, which JoinSlices relies on.
ComPtr<IMultidimensionalInfo> infoOfBands(IRasterBandCollection* bands) {
    int32_t count = 0;
    bands->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        bands->Item(i, &band);
        if (const auto info = infoOf(band.get())) return info;
    }
    return {};
}

// Null: the first slice of the dataset, which needs no definition. The first one of a variable or period may be a different one.
IMultidimensionalDefinition* selectionOf(IMultidimensionalDefinition* definition, IRasterBandCollection* bands) {
    // Only slice 0 needs a look at the dataset. A definition without an index, or with index 1 or
    // higher, cannot be mistaken for the default and is returned as it is.
    if (!isSingleRaster(definition) || isSingleRaster(definition, 1)) return definition;
    HRESULT hr = S_OK;
    ComPtr<IUnknown> firstSlice;
    if (const auto slices = slicesOf(infoOfBands(bands).get(), &hr)) slices->get_Element(0, &firstSlice);
    return RasterUtil::CompareObject(definition, firstSlice.get()) == S_OK ? nullptr : definition;
}

}

// A raster without a definition is no error: the result is null with S_FALSE.
HRESULT BasicRaster::get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) {
    RETURN_IF_FAILED(answer(nullptr, definition));
    RETURN_IF_FAILED(EvaluateSelf());
    multidimensionalDefinition.copyTo(definition);
    return *definition ? S_OK : S_FALSE;
}

HRESULT BasicRaster::putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) {
    RETURN_IF_FAILED(EvaluateSelf());
    // Cleared even if the definition turns out to be the same: from now on it counts as set by the
    // caller, and neither Clear nor JoinSlices drops it. JoinSlices sets the flag again after its
    // own call.
    areSlicesJoined = false;
    // An equal definition keeps the caches and avoids the Invalidate below.
    if (RasterUtil::CompareObject(definition, multidimensionalDefinition.get()) == S_OK) return S_OK;
    multidimensionalDefinition = definition;
    // Both caches were narrowed to the old definition and would go on showing its slices.
    multidimensionalInfo.reset();
    slices.reset();
    return Invalidate();
}

// All bands have the same definition, including those that are added without one.
HRESULT BasicRaster::JoinSlices(IRasterBandCollection* other) {
    // The bands that brought the joined definition may have been removed since. If none of the
    // remaining ones has slices, the definition goes, so that it cannot conflict with that of the
    // new bands.
    if (areSlicesJoined && !infoOfBands(this)) RETURN_IF_FAILED(putref_MultidimensionalDefinition(nullptr));
    ComPtr<IMultidimensionalDefinition> definition, otherDefinition;
    if (const auto raster = query<IMultidimensionalRaster>(other)) raster->get_MultidimensionalDefinition(&otherDefinition);
    if (!otherDefinition) return S_OK;
    get_MultidimensionalDefinition(&definition);
    // selectionOf turns an explicit first slice into null, so it matches a raster that has no
    // definition and shows that slice by default.
    const bool isSame = RasterUtil::CompareObject(selectionOf(otherDefinition.get(), other), selectionOf(definition.get(), this)) == S_OK;
    if (isSame || !infoOfBands(other)) return S_OK;
    // The present bands, if there are any, have no slices, so the definition of the new ones can
    // be taken over for the whole raster. The flag is set after the call, which clears it.
    if (!infoOfBands(this)) {
        const HRESULT result = putref_MultidimensionalDefinition(otherDefinition.get());
        areSlicesJoined = SUCCEEDED(result);
        return result;
    }
    // Reached when both sides have slices and select different ones, for example slice 1 here and
    // slice 2 there.
    return RasterUtil::ChainError(E_INVALIDARG, IRaster::iid, L"BasicRaster",
                                  L"A raster can only show one slice: bands of another slice cannot be added. Save each slice and join the "
                                  L"copies, or open NETCDF:\"file\":variable, which has all dates as bands", nullptr);
}

// Without a definition this is the information of the dataset itself, otherwise a version narrowed
// to the selection. It is kept until the bands or the definition change; a null answer is not
// kept, so the dataset is asked again next time.
HRESULT BasicRaster::get_MultidimensionalInfo(IMultidimensionalInfo** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!multidimensionalInfo) {
        ComPtr<IRasterDataset> dataset;
        get_RasterDataset(&dataset);
        const ComPtr<IMultidimensionalInfo> datasetInfo = infoOf(dataset.get());
        if (!datasetInfo || !multidimensionalDefinition) multidimensionalInfo = datasetInfo;
        else if (auto datasetInfo3 = query<IMultidimensionalInfo3>(datasetInfo))
            datasetInfo3->Narrow(multidimensionalDefinition.get(), &multidimensionalInfo);
    }
    multidimensionalInfo.copyTo(result);
    return *result ? S_OK : S_FALSE;
}

// Cached information is proof enough. Otherwise the dataset answers directly, which avoids
// narrowing its information just for a yes or no.
HRESULT BasicRaster::get_IsMultidimensional(VARIANT_BOOL* is) {
    if (!is) return E_POINTER;
    *is = multidimensionalInfo ? VARIANT_TRUE : VARIANT_FALSE;
    if (multidimensionalInfo) return S_OK;
    ComPtr<IRasterDataset> dataset;
    get_RasterDataset(&dataset);
    const auto multidimensionalDataset = query<IMultidimensionalDataset>(dataset);
    return multidimensionalDataset ? multidimensionalDataset->get_IsMultidimensional(is) : S_OK;
}

// Uses the cached information if there is any, else that of the dataset without narrowing it, and
// leaves the cache as it was.
HRESULT BasicRaster::get_Layout(int32_t* layout) {
    RETURN_IF_FAILED(answer(0, layout));
    ComPtr<IMultidimensionalInfo> info = multidimensionalInfo;
    if (!info) {
        ComPtr<IRasterDataset> dataset;
        get_RasterDataset(&dataset);
        info = infoOf(dataset.get());
    }
    const auto details = query<IMultidimensionalInfo3>(info);
    return details ? details->get_Layout(layout) : S_FALSE;
}

HRESULT BasicRaster::get_RasterCount(int32_t* count) {
    RETURN_IF_FAILED(answer(0, count));
    // One selected slice is one raster by definition, so the dataset need not be asked.
    if (isSingleRaster(multidimensionalDefinition.get())) {
        *count = 1;
        return S_OK;
    }
    ComPtr<IMultidimensionalInfo> info;
    get_MultidimensionalInfo(&info);
    const auto details = query<IMultidimensionalInfo3>(info);
    return details ? details->get_RasterCount(count) : S_FALSE;
}

// For a single slice the list holds one name, taken from the first item of its definition.
// Otherwise the names come from the information, which is already narrowed to the selection.
HRESULT BasicRaster::get_Variables(IStringArray** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!isSingleRaster(multidimensionalDefinition.get())) {
        ComPtr<IMultidimensionalInfo> info;
        get_MultidimensionalInfo(&info);
        return info ? info->GetVariableNames(result) : S_FALSE;
    }
    ComPtr<IDimensionalDefinition> firstItem;
    BString name;
    RETURN_IF_FAILED(multidimensionalDefinition->get_Item(0, &firstItem));
    if (firstItem) firstItem->get_VariableName(&name);
    ComPtr<IStringArray> names;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, names));
    RETURN_IF_FAILED(names->Add(name));
    return names.copyTo(result);
}

// Slices

HRESULT BasicRaster::get_Slice(int32_t index, IMultidimensionalDefinition** slice) {
    RETURN_IF_FAILED(answer(nullptr, slice));
    // The list is fetched once and kept until BandsChanged or a new definition resets it. A raster
    // without information fails here, before the index is looked at.
    if (!slices) {
        ComPtr<IMultidimensionalInfo> info;
        get_MultidimensionalInfo(&info);
        HRESULT hr = S_OK;
        slices = slicesOf(info.get(), &hr);
        RETURN_IF_FAILED(hr);
    }
    int32_t count = 0;
    if (slices) slices->get_Count(&count);
    // A negative index is an error, but one past the end is S_FALSE, so callers can count up until
    // the slices run out. Of three slices, 0 to 2 succeed and 3 gives S_FALSE.
    if (index < 0) return E_INVALIDARG;
    if (index >= count) return S_FALSE;
    ComPtr<IUnknown> element;
    slices->get_Element(index, &element);
    return element ? element->QueryInterface(IMultidimensionalDefinition::iid, reinterpret_cast<void**>(slice)) : E_UNEXPECTED;
}

// The list gets this raster itself, whereas CreateRasters makes a clone for each slice.
HRESULT BasicRaster::get_Rasters(IEnumRaster** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRasterList> list;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_EnumRaster, list));
    RETURN_IF_FAILED(list->putref_Raster(this));
    return list->QueryInterface(IEnumRaster::iid, reinterpret_cast<void**>(result));
}

// Returns an array with one raster per slice, in the order of the slices. Without slices the
// result is S_FALSE and null.
HRESULT BasicRaster::CreateRasters(IArray** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IMultidimensionalInfo> info;
    get_MultidimensionalInfo(&info);
    HRESULT hr = S_OK;
    const ComPtr<IArray> definitions = slicesOf(info.get(), &hr);
    if (hr != S_OK || !definitions) return S_FALSE;
    ComPtr<IArray> rasters;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, rasters));
    int32_t count = 0;
    definitions->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IClone> copy;
        // Each slice needs its own clone, since the definition set below applies to a whole
        // raster. This raster keeps its own definition.
        RETURN_IF_FAILED(Clone(&copy));
        ComPtr<IUnknown> element;
        definitions->get_Element(i, &element);
        const auto definition = query<IMultidimensionalDefinition>(element);
        const auto raster = query<IMultidimensionalRaster>(copy);
        if (!definition || !raster) return E_UNEXPECTED;
        raster->putref_MultidimensionalDefinition(definition.get());
        RETURN_IF_FAILED(rasters->Add(copy.get()));
    }
    return rasters.copyTo(result);
}

HRESULT BasicRaster::CreatePixelBlock(int32_t columns, int32_t rows, int32_t values, IPixelBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    // Less than 1 asks for one value per raster of the selection. If that count is unknown it
    // stays 0, and the block gets the plain pixel type.
    if (values < 1) get_RasterCount(&values);
    // Several values per pixel are coded in the type: the low byte is the type of one value, the
    // rest their number. Type 9 with 3 values gives 9 + 3 * 256 = 0x309. The mask removes a number
    // that pixelType may already contain.
    const rstPixelType type = values < 2 ? pixelType : rstPixelType((pixelType & 0xFF) + values * 256);
    return CreatePixelBlock(columns, rows, type, block);
}

// Settings

HRESULT BasicRaster::get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) { return answer(ignoreMultidimensionalRules, ignore); }

HRESULT BasicRaster::put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) {
    ignoreMultidimensionalRules = ignore;
    return S_OK;
}

// Gives the target a clone, so that its layout and changed mark can be set without touching the
// information of this raster. Having nothing to copy counts as success and leaves the target
// alone; a target that cannot hold such information is refused.
HRESULT BasicRaster::CopyMultidimensionalInfo(int32_t layout, IRasterDataset* target) {
    const auto multidimensionalDataset = query<IMultidimensionalDataset>(target);
    if (!multidimensionalDataset) return E_INVALIDARG;
    ComPtr<IMultidimensionalInfo> info, copy;
    if (get_MultidimensionalInfo(&info) != S_OK || !info) return S_OK;
    CloneAs<IMultidimensionalInfo>(info.get(), &copy);
    if (!copy) return S_OK;
    if (auto details = query<IMultidimensionalInfo3>(copy)) details->put_Layout(layout);
    if (auto edit = query<IMultidimensionalInfoEdit>(copy)) edit->put_Changed(VARIANT_FALSE);  // its statistics are not of these pixels
    multidimensionalDataset->putref_MultidimensionalInfo(copy.get());
    if (auto dataset3 = query<IRasterDataset3>(target)) dataset3->RefreshRasterBlocks();  // later reads follow the new information
    return S_OK;
}

}
