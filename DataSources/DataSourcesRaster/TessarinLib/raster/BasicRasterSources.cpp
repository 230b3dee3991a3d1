// Reads of rasters whose bands come from several datasets, and of pixels that pack the values of several slices.
#include <algorithm>
#include <cstring>
#include "frame/RasterStatusHelper.h"
#include "pixelops/conversion.h"
#include "pixelops/masking.h"
#include "raster/BasicRasterPixels.h"
#include "raster/BasicRasterPlanes.h"
#include "raster/BasicRasterSubRaster.h"

inline namespace tessarin {

using namespace rasterobject;

// Groups the bands by dataset and returns the number of datasets as a success code. Bands from A,
// B, A give the datasets A, B and the band lists {0, 2}, {1}. A result above zero is kept until
// EmptyDatasets; zero is looked up again at the next call.
HRESULT BasicRaster::FindRasterDatasets() {
    RETURN_IF_FAILED(EvaluateSelf());
    if (datasets.Count() > 0) return datasets.Count();
    const HRESULT status = guarded([&]() -> HRESULT {
        std::vector<ComPtr<IUnknown>> identities;  // a dataset may come through different interface pointers
        for (int32_t i = 0; i < bands.Count(); ++i) {
            const ComPtr<IRasterDataset> dataset = datasetOf(bands[i].get());
            // COM guarantees one IUnknown pointer per object, which makes this comparison
            // reliable. A band without a dataset is skipped and appears in no list.
            const auto identity = query<IUnknown>(dataset);
            if (!identity) continue;
            const auto entry = std::find_if(identities.begin(), identities.end(),
                                            [&](const ComPtr<IUnknown>& other) { return other.get() == identity.get(); });
            // Computed before push_back, which may invalidate the iterator. For a new dataset the
            // distance to the end is just the index that it is about to get.
            const size_t index = size_t(entry - identities.begin());
            if (entry == identities.end()) {
                identities.push_back(identity);
                bandsOfDataset.emplace_back();
                datasets.Append(dataset.get());
            }
            bandsOfDataset[index].push_back(i);
        }
        return S_OK;
    });
    // A partly filled list would pass the early return above as a complete one, so it is emptied.
    if (FAILED(status)) {
        EmptyDatasets();
        return status;
    }
    if (datasets.Count() == 0) return 0;
    // With several datasets, the first one decides the pyramid levels.
    if (auto firstDataset = query<IRasterDataset3>(datasets[0])) {
        firstDataset->get_FirstPyramidLevel(&firstPyramidLevel);
        firstDataset->get_MaximumPyramidLevel(&maximumPyramidLevel);
        firstDataset->get_LODInfos(&lodInfos);
    }
    datasetWritesAll = datasets.Count() == 1 && query<INativeRasterDataset>(datasets[0]);
    datasetAsyncIO = datasets.Count() == 1 ? query<IRasterAsynchronousIO>(datasets[0]) : nullptr;
    return datasets.Count();
}

// Sub-rasters and their states share the index of the dataset list, so they must go together with
// it.
HRESULT BasicRaster::EmptyDatasets() {
    subRasters = {};
    subRasterStates.clear();
    datasets = {};
    bandsOfDataset.clear();
    datasetAsyncIO.reset();
    return S_OK;
}

namespace {

// A transform that is no chain, or whose count fails, becomes a list with itself as the single
// step.
std::vector<ComPtr<IGeodataXform>> stepsOf(IGeodataXform* xform) {
    std::vector<ComPtr<IGeodataXform>> steps;
    int32_t count = 0;
    const auto chain = query<IXformChain>(xform);
    if (!chain || FAILED(chain->get_Count(&count))) return {xform};
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IGeodataXform> step;
        chain->get_Item(i, &step);
        steps.push_back(step);
    }
    return steps;
}

// Whether a raster's transform is that of a band, possibly followed by a projection or with another reference.
bool stemsFrom(IGeodataXform* xform, IGeodataXform* bandXform) {
    auto steps = stepsOf(xform), bandSteps = stepsOf(bandXform);
    // Drops one projection at most, from the end, so a chain of P and a projection matches a band
    // that has just P. Projections further inside still count.
    const auto dropProjection = [](auto& list) { if (!list.empty() && query<IProjectionXform>(list.back())) list.pop_back(); };
    dropProjection(steps);
    dropProjection(bandSteps);
    // Lists of different lengths are unequal. Cheap tests come first: the same pointer or two
    // identities settle a step before IsEqual is asked, and a step that cannot be cloned or
    // compared counts as different.
    return std::equal(steps.begin(), steps.end(), bandSteps.begin(), bandSteps.end(), [](const auto& a, const auto& b) {
        if (a.get() == b.get() || (isIdentity(a.get()) && isIdentity(b.get()))) return true;
        const auto left = query<IClone>(a), right = query<IClone>(b);
        VARIANT_BOOL equal = VARIANT_FALSE;
        return left && right && SUCCEEDED(left->IsEqual(right.get(), &equal)) && equal == VARIANT_TRUE;
    });
}

}

// Each dataset has its own transform unless the caller sets a common one.
bool BasicRaster::HasForeignXform() const {
    if (!xformSet || !geodataXform) return false;
    // One matching band is enough to call the transform its own. If no band has a transform, one
    // set by the caller is foreign.
    return std::none_of(bands.begin(), bands.end(), [this](const ComPtr<IRasterBand>& band) {
        ComPtr<IGeodataXform> bandXform;
        if (auto geoDataset = query<IGeoDataset2>(band)) geoDataset->get_GeodataXform(&bandXform);
        return bandXform && stemsFrom(geodataXform.get(), bandXform.get());
    });
}

// Appends to the end of the list, so it must be called in the order of the datasets, as the loop
// in Read does.
HRESULT BasicRaster::MakeSubRaster(int32_t dataset) {
    const auto source = query<IRasterDataset2>(datasets[dataset]);
    if (!source) return E_NOINTERFACE;
    ComPtr<IRaster> raster;
    RETURN_IF_FAILED(source->CreateRaster(&raster));
    const auto settings = query<IRasterPrivate>(raster);
    const auto rasterBands = query<IRasterBandCollection>(raster);
    if (!settings || !rasterBands) return E_NOINTERFACE;
    settings->put_Update(VARIANT_FALSE);
    // Bands go in by their order in the dataset's list, so plane i of the sub-raster is band
    // bandsOfDataset[dataset][i] of this raster.
    for (const int32_t band : bandsOfDataset[size_t(dataset)]) RETURN_IF_FAILED(rasterBands->AppendBand(bands[band].get()));
    const bool usesNativeGrid = ignoreXform || HasForeignXform();
    settings->UpdateDefaultProperties(asVariantBool(usesNativeGrid), VARIANT_FALSE);

    const auto raster2 = query<IRaster2>(raster);
    const auto properties = query<IRasterProps>(raster);
    if (usesNativeGrid && geodataXform && !isIdentity(geodataXform.get()) && raster2 && properties) {
        raster2->put_GeodataXform(geodataXform.get());
        // On the native grid the extent is still untransformed, so it is carried forward through
        // the common transform in place. If either step fails, the extent stays as it was.
        ComPtr<IEnvelope> area;
        if (SUCCEEDED(properties->get_Extent(&area)) && SUCCEEDED(geodataXform->TransformExtent(norvTransformForward, area.get())))
            properties->put_Extent(area.get());
    }
    return guarded([&] {
        // Both lists grow together to keep their indexes equal. The new state is blank, meaning
        // that nothing has been passed yet.
        subRasters.Append(raster);
        subRasterStates.emplace_back();
        return S_OK;
    });
}

// Passes this raster's grid and settings to a sub-raster, once after each change. S_FALSE: its dataset is outside the range of the raster's
// coordinate system.
HRESULT BasicRaster::UpdateSubRaster(int32_t dataset) {
    // Collects all that a sub-raster depends on, to compare with what it was last given. A
    // revision number stands for the NoData values, which spares comparing them.
    SubRasterState currentState;
    currentState.width = width;
    currentState.height = height;
    currentState.pixelType = pixelType;
    currentState.resampleMethod = resampleMethod;
    currentState.corners = cornersOf(extent.get());
    currentState.transformations = geoTransformations;
    currentState.definition = multidimensionalDefinition;
    currentState.noDataRevision = noDataRevision;
    get_SpatialReference(&currentState.reference);
    SubRasterState& passedState = subRasterStates[dataset];
    if (passedState == currentState) return S_OK;

    const ComPtr<IRaster>& raster = subRasters[dataset];
    if (auto raster2 = query<IRaster2>(raster)) raster2->putref_GeoTransformations(geoTransformations.get());
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_NOINTERFACE;
    if (currentState.reference) {
        const HRESULT hr = properties->put_SpatialReference(currentState.reference.get());
        // E_INVALIDARG is taken to mean that the dataset cannot be expressed in this reference.
        // The state is not recorded then, so the next read tries again.
        if (FAILED(hr)) return hr == E_INVALIDARG ? S_FALSE : hr;
    }
    properties->put_Width(width);
    properties->put_Height(height);
    if (extent) RETURN_IF_FAILED(properties->put_Extent(extent.get()));
    properties->put_PixelType(pixelType);
    RETURN_IF_FAILED(guarded([&] {
        BaseArray<Variant> bandValues;
        // Selects the NoData values in the sub-raster's own band order: for the bands 0 and 2, its
        // second value is that of band 2.
        for (const int32_t band : bandsOfDataset[size_t(dataset)]) {
            Variant value;
            RETURN_IF_FAILED(GetNoDataElement(GetNoData(), band, value));
            bandValues.Append(value);
        }
        BaseArray<VARIANT> values(bandValues.Data(), bandValues.Count(), bandValues.Count());
        VARTYPE type = VT_EMPTY;
        Variant value;
        RETURN_IF_FAILED(MakeNoData(values, type, value));
        return properties->put_NoDataValue(value);
    }));
    raster->put_ResampleMethod(resampleMethod);
    if (auto multidimensionalRaster = query<IMultidimensionalRaster>(raster))
        multidimensionalRaster->putref_MultidimensionalDefinition(multidimensionalDefinition.get());
    // Recorded last, so that a failure on the way leaves the old state and the next read passes
    // everything again.
    passedState = currentState;
    return S_OK;
}

// Fills only the planes of the block that belong to the given dataset; the caller reads each
// dataset in turn to complete the block.
HRESULT BasicRaster::Read(IPnt* topLeft, int32_t dataset, IPixelBlock* block) {
    if (dataset < 0 || dataset >= datasets.Count()) return E_INVALIDARG;
    while (subRasters.Count() <= dataset) RETURN_IF_FAILED(MakeSubRaster(subRasters.Count()));
    const HRESULT status = UpdateSubRaster(dataset);
    // S_FALSE is a success code and passes this check; it is handled below by clearing planes.
    RETURN_IF_FAILED(status);
    const std::vector<int32_t>& planes = bandsOfDataset[size_t(dataset)];
    if (!ownPlanes) ownPlanes = makeObject<BlockPlanes>();
    if (status == S_FALSE) {
        // Planes are cleared one by one because each may have its own NoData value. The loop
        // variable is a reference, so the address taken for the span is that of the list element.
        for (const int32_t& plane : planes) {
            Variant value;
            GetNoDataElement(GetNoData(), plane, value);
            ownPlanes->SetBlock(block, {&plane, 1});
            ::Clear(value, ownPlanes.get());
        }
        // The helper object is kept between reads, so it must let go of the caller's block and the
        // span here.
        ownPlanes->SetBlock(nullptr, {});
        return S_OK;
    }

    // Stored datasets write directly to the caller's planes. Others may need a block with more interfaces.
    if (query<INativeRasterDataset>(datasets[dataset])) {
        ownPlanes->SetBlock(block, planes);
        const HRESULT hr = subRasters[dataset]->Read(topLeft, ownPlanes.get());
        // Done before the result is returned, so a failed read does not keep the block either.
        ownPlanes->SetBlock(nullptr, {});
        return hr;
    }
    // Same size and pixel type as the caller's block, but just as many planes as this dataset has
    // bands. With the bands 0 and 2, plane 1 of the transfer block ends in plane 2 of the
    // caller's.
    BlockShape shape = shapeOf(block);
    shape.planes = int32_t(planes.size());
    RETURN_IF_FAILED(reuseBlock(shape, transferBlock));
    RETURN_IF_FAILED(subRasters[dataset]->Read(topLeft, transferBlock.get()));
    for (int32_t i = 0; i < shape.planes; ++i) RETURN_IF_FAILED(CopyPixelBlock(transferBlock.get(), i, block, planes[size_t(i)]));
    return S_OK;
}

// Reads the slices one after another and places slice n as value n of each pixel, in every plane.
HRESULT BasicRaster::Transpose(IPnt* topLeft, IPixelBlock* block) {
    // The filter is applied to the gathered pixels, not to each slice.
    struct WithoutFilter {
        // Moving the pointer leaves the raster without a filter while the slices are read. The
        // destructor puts it back on each way out, including the early returns.
        explicit WithoutFilter(BasicRaster& raster) : raster(raster), filter(std::move(raster.pixelFilter)) {}
        ~WithoutFilter() { raster.pixelFilter = filter; }
        BasicRaster& raster;
        ComPtr<IPixelFilter> filter;
    } withoutFilter(*this);

    ComPtr<IEnumRaster> rasters;
    int32_t count = 0;
    if (get_Rasters(&rasters) != S_OK || !rasters) return E_INVALIDARG;
    if (auto list = query<IRasterList>(rasters)) list->get_Count(&count);
    if (count <= 0) return E_INVALIDARG;

    const BlockShape shape = shapeOf(block);
    const int32_t values = std::max(valuesPerPixel(shape.type), 1);
    ComPtr<IPixelBlock> sliceBlock;
    // Holds one value per pixel, so a slice is read in the element type and not in the packed type
    // of the target.
    RETURN_IF_FAILED(CreatePixelBlock(shape.width, shape.height, elementType(shape.type), &sliceBlock));
    RasterStatusHelper status;
    for (int32_t slice = 0; slice < values; ++slice) {
        ComPtr<IRaster> raster;
        // If there are fewer slices than values, the remaining values of each pixel are left
        // untouched.
        if (rasters->Next(&raster) != S_OK || !raster) break;
        if (status.IsCancelled()) return RASTER_E_CANCELLED;
        RETURN_IF_FAILED(raster->Read(topLeft, sliceBlock.get()));
        for (int32_t plane = 0; plane < shape.planes; ++plane) {
            const PixelPlane from = planeOf(sliceBlock.get(), plane), to = planeOf(block, plane);
            if (!from || !to) continue;
            if (!copyStrided(from, slice, to)) return E_NOTIMPL;
            // The flag is true for the first slice only; later ones meet a mask that already has a
            // share from the slices before.
            uniteMasks(from, to, slice == 0);
        }
    }
    return S_OK;
}

// Blocks

HRESULT BasicRaster::CreatePixelBlock(IPnt* size, IPixelBlock** block) {
    // Clears the result first, so a failure below leaves no stale pointer with the caller.
    RETURN_IF_FAILED(answer(nullptr, block));
    if (!size) return E_INVALIDARG;
    RETURN_IF_FAILED(EvaluateSelf());
    double columns = 0, rows = 0;
    RETURN_IF_FAILED(size->QueryCoords(&columns, &rows));
    // Coordinates are doubles, and converting one beyond the range of int32_t is undefined; a
    // width of 3e9 is held to 2147483647.
    return CreatePixelBlock(saturated<int32_t>(columns), saturated<int32_t>(rows), pixelType, block);
}

HRESULT BasicRaster::CreatePixelBlock(int32_t columns, int32_t rows, rstPixelType type, IPixelBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    if (bands.Count() == 0) return E_PENDING;
    ComPtr<IPixelBlock> newBlock;
    RETURN_IF_FAILED(makeBlock(bands.Count(), columns, rows, type, newBlock));
    return newBlock.copyTo(block);
}

// A block of one plane is handed back itself, so writing to the result writes to the caller's
// block. For more planes the result is a separate block in the raster's pixel type, whose content
// has to be copied over afterwards.
HRESULT BasicRaster::PreparePixelBlock(IPixelBlock* block, IPixelBlock** onePlane) {
    if (!block) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, onePlane));
    const BlockShape shape = shapeOf(block);
    ComPtr<IPixelBlock> planeBlock = block;
    if (shape.planes > 1) RETURN_IF_FAILED(makeBlock(1, shape.width, shape.height, pixelType, planeBlock));
    return planeBlock.copyTo(onePlane);
}

// Size and values per pixel must agree; only the pixel type may differ, and is then converted.
// Equal types are copied by memcpy, so the two planes must not overlap.
HRESULT BasicRaster::CopyPixelBlock(IPixelBlock* from, int32_t fromPlane, IPixelBlock* to, int32_t toPlane) {
    const PixelPlane source = planeOf(from, fromPlane), target = planeOf(to, toPlane);
    if (!source || !target || source.width != target.width || source.height != target.height || source.values != target.values)
        return E_INVALIDARG;
    if (source.type == target.type)
        std::memcpy(target.data, source.data, source.count() * source.values * bytesPerPixel(source.type));
    else
        RETURN_IF_FAILED(
            Convert(source.data, target.data, source.type, target.type, int32_t(source.count()), 0, source.values, target.values));
    // A target without a mask takes the values alone, and the validity of the source's pixels is
    // not carried over.
    if (target.mask) uniteMasks(source, target, true);
    return S_OK;
}

}
