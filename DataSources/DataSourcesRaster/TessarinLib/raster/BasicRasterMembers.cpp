// Adding and removing the bands of a raster.
#include "pixelops/pixelTypes.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using namespace rasterobject;

// Inserts a band without calling Update, so that AppendBands can add many bands and update once. A
// negative index appends; an index equal to the number of bands does so too, and a larger one is
// refused.
HRESULT BasicRaster::AddBasic(IRasterBand* band, int32_t index) {
    if (!band) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    const int32_t position = index < 0 ? bands.Count() : index;
    if (position > bands.Count()) return E_INVALIDARG;
    // Entry i of noDataValues belongs to band i, so the list is filled up before the insertion.
    // With three bands and an empty list, a band for position 3 first adds three empty entries and
    // then its own value at 3.
    RETURN_IF_FAILED(guarded([&] {
        while (noDataValues.Count() < bands.Count()) noDataValues.Append(Variant());  // these bands have no NoData value
        noDataValues.Insert(position, noDataOf(band));
        bands.Insert(position, band);
        return S_OK;
    }));
    rstPixelType type = rstPixelUnknown;
    if (auto properties = query<IRasterProps>(band)) properties->get_PixelType(&type);
    // A negative type means unknown: the first known type is taken as it is, a band of unknown
    // type changes nothing, and two known types are combined by MaxPixelType.
    pixelType = pixelType < 0 ? type : type < 0 ? pixelType : MaxPixelType(pixelType, type);
    BandsChanged(position);
    return S_OK;
}

// Discards everything that was derived from the bands.
void BasicRaster::BandsChanged(int32_t index) {
    EmptyDatasets();
    noData.Clear();
    // Clear leaves the variant empty; null is a different state and has to be set separately.
    noData.vt = VT_NULL;
    ++noDataRevision;
    xformerBindPending = true;
    externalIO.reset();
    multidimensionalInfo.reset();
    slices.reset();
    DropPixelCache();
    if (index == 0) nativeExtent.reset();  // the native grid is the first band's
}

HRESULT BasicRaster::Add(IRasterBand* band, int32_t index) {
    RETURN_IF_FAILED(AddBasic(band, index));
    return Update();
}

// Adds the bands one by one with AddBasic and calls Update once at the end.
HRESULT BasicRaster::AppendBands(IRasterBandCollection* other) {
    int32_t count = 0;
    if (!other || FAILED(other->get_Count(&count)) || count < 1) return E_INVALIDARG;
    // Comes before the first band is added, so that a refusal leaves the raster with the bands it
    // had.
    RETURN_IF_FAILED(JoinSlices(other));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        other->Item(i, &band);
        if (band) AddBasic(band.get(), -1);
    }
    // A dataset that reads on any grid by itself makes resampling on top of it pointless.
    if (query<IRasterDataset>(other)) {
        ComPtr<IRasterInfo> info;
        VARIANT_BOOL resamplesItself = VARIANT_FALSE;
        if (auto blocks = query<IRawBlocks>(other); blocks && SUCCEEDED(blocks->get_RasterInfo(&info)) && info)
            info->get_ResamplesItself(&resamplesItself);
        if (resamplesItself == VARIANT_TRUE) put_Resampling(VARIANT_FALSE);
    }
    return Update();
}

// A negative index means the last band. An empty raster turns it into -1 again and answers
// S_FALSE, as does an index past the end.
HRESULT BasicRaster::Remove(int32_t index) {
    RETURN_IF_FAILED(EvaluateSelf());
    if (index < 0) index = bands.Count() - 1;
    if (index < 0 || index >= bands.Count()) return S_FALSE;
    EmptyDatasets();  // before the band is removed, which keeps its dataset alive
    bands.Remove(index);
    // The list may be shorter than the bands, because AddBasic fills it up only when a band is
    // added.
    if (index < noDataValues.Count()) noDataValues.Remove(index);
    BandsChanged(index);
    if (index == 0) DropVATandColormap();
    // Without bands, what was derived from them goes, while an extent, analysis extent or cell
    // size that was set explicitly stays for the bands to come.
    if (bands.Count() == 0) {
        DropXform();
        if (!extentSet) extent.reset();
        if (!analysisExtentSet) analysisExtent.reset();
        if (!analysisCellSizeSet) analysisCellWidth = analysisCellHeight = 0;
        Invalidate();
    }
    return Update();
}

// Goes further than removing the last band: explicit settings lose their protection too. The flags
// are reset first because DropXform does nothing while xformSet is true.
HRESULT BasicRaster::Clear() {
    // A definition that JoinSlices took over from added bands leaves with them; one that was set
    // by a caller stays.
    if (areSlicesJoined) RETURN_IF_FAILED(putref_MultidimensionalDefinition(nullptr));
    xformSet = extentSet = sizeSet = analysisCellSizeSet = analysisExtentSet = false;
    EmptyDatasets();
    ReleaseBands();
    BandsChanged(0);
    DropVATandColormap();
    DropXform();
    return S_OK;
}

void BasicRaster::DropVATandColormap() {  // they are those of the first band
    attributeTable.reset();
    colormap.reset();
    colormapSet = tableSet = false;
}

// An explicitly set transformation protects the spatial reference as well, since both are skipped
// together.
void BasicRaster::DropXform() {
    if (xformSet) return;
    geodataXform = makeIdentityXform();
    spatialReference.reset();
}

// Compares pointers, so a different object for the same band is not found. The index is then -1
// and the result E_FAIL.
HRESULT BasicRaster::get_BandIndex(IRasterBand* band, int32_t* index) {
    if (!index) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    for (int32_t i = 0; i < bands.Count(); ++i)
        if (bands[i].get() == band) {
            *index = i;
            return S_OK;
        }
    *index = -1;
    return E_FAIL;
}

HRESULT BasicRaster::get_BandCount(int32_t* count) { return get_Count(count); }

HRESULT BasicRaster::GetRaster(int32_t band, IRaster** raster) {
    RETURN_IF_FAILED(EvaluateSelf());
    return CreateRaster(band, raster);
}

// Builds a new raster around one band, sharing the band object and copying the settings of this
// raster. It reads the members as they are, which is why GetRaster calls EvaluateSelf first.
HRESULT BasicRaster::CreateRaster(int32_t band, IRaster** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (band < 0 || band >= bands.Count()) return E_INVALIDARG;
    ComPtr<IRaster> raster;
    if (FAILED(HxCreateInstance(CLSID_Raster, raster))) return E_OUTOFMEMORY;
    // The band goes in before the settings, since adding a band to a BasicRaster discards its
    // NoData value and other derived state.
    if (auto rasterBands = query<IRasterBandCollection>(raster)) rasterBands->Add(bands[band].get(), 0);
    if (auto properties = query<IRasterProps>(raster)) {
        ComPtr<ISpatialReference> reference;
        get_SpatialReference(&reference);
        properties->put_PixelType(pixelType);
        properties->put_SpatialReference(reference.get());
        // Size and extent are those of this raster and not of the band, so the result lies on the
        // same grid.
        properties->put_Width(width);
        properties->put_Height(height);
        properties->put_Extent(extent.get());
        if (band < noDataValues.Count()) properties->put_NoDataValue(noDataValues[band]);
    }
    if (auto multidimensionalRaster = multidimensionalDefinition ? query<IMultidimensionalRaster>(raster) : nullptr)
        multidimensionalRaster->putref_MultidimensionalDefinition(multidimensionalDefinition.get());
    raster->put_ResampleMethod(resampleMethod);
    ComPtr<IPixelFilter> filter;
    if (auto operation = query<IPixelOperation>(raster); operation && SUCCEEDED(GetFilter(band, &filter)))
        operation->putref_PixelFilter(filter.get());
    if (auto control = query<IRasterResamplingControl>(raster)) control->put_ResamplingHint(resamplingHint);
    CopyVATandColormapandXform(raster.get());
    return raster.copyTo(result);
}

// Hands out a copy, so that a caller who changes the envelope does not change the one the band
// returned.
HRESULT BasicRaster::CopyFirstBandExtent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IEnvelope> bandExtent;
    if (auto geoDataset = bands.Count() > 0 ? query<IGeoDataset>(bands[0]) : nullptr) geoDataset->get_Extent(&bandExtent);
    const ComPtr<IEnvelope> copy = copyOf(bandExtent.get());
    return copy ? copy.copyTo(result) : E_FAIL;
}

}
