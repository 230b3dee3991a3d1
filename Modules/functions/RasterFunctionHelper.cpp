// The basis of all raster functions: reads their input on any grid, and describes rasters.
#include <algorithm>
#include "Modules/multidimensional/selections.h"
#include "objects/property/fields.h"
#include "objects/raster/RasterInfoObject.h"
#include "pixelops/pixelops.h"
#include "raster/raster.h"

// Describes rasters, datasets and bands, and reads a function's input on whatever grid is asked
// for. Binding makes a private raster from the input, remembers its initial transform, extent and
// slice selection, and fills the description. Each read then moves that raster to the requested
// grid, in the order of reference, extent, size, resampling and slice, before it fetches pixels.
// Reading therefore changes the state of the helper, and later reads compare against what earlier
// ones left behind. An input must be bound before the first read.
inline namespace tessarin {

namespace {

// Collects the properties of an object. Nothing is computed, and the object's own raster information is never read: it is created here.
class Description {
public:
    explicit Description(IUnknown* object) : object(object) {}

    // The order of the steps matters: the cell size needs the extent, and the bands need the pixel
    // type and the NoData value that fillSize has stored.
    HRESULT fill(RasterInfo& info) {
        const auto collection = query<IRasterBandCollection>(object);
        ComPtr<IRasterBand> firstBand = query<IRasterBand>(object);
        // An object that is both a collection and a band counts as a collection.
        if (collection) collection->get_Count(&info.bandCount);
        else if (firstBand) info.bandCount = 1;
        // An empty collection has no first band. It is described all the same, without size and
        // pixel type unless the object itself knows them.
        if (!firstBand && info.bandCount > 0) RETURN_IF_FAILED(collection->Item(0, &firstBand));
        const auto geoDataset = query<IGeoDataset>(object);
        // The object needs a place on the map and bands, or at least a collection that could hold
        // some. The results of the calls below are not checked: what an object cannot tell stays
        // unset.
        if (!geoDataset || (!collection && !firstBand)) return E_INVALIDARG;

        geoDataset->get_Extent(&info.extent);
        if (query<IRasterBand>(object)) info.extent = cloneOf(info.extent);  // a band returns the live object
        geoDataset->get_SpatialReference(&info.reference);
        if (const auto geoDataset2 = query<IGeoDataset2>(object)) {
            geoDataset2->get_NativeExtent(&info.nativeExtent);
            geoDataset2->get_NativeSpatialReference(&info.nativeReference);
            geoDataset2->get_GeodataXform(&info.xform);
        }
        fillSize(info, firstBand.get());
        fillBands(info, collection.get(), firstBand.get());
        fillStorage(info, firstBand.get());
        return S_OK;
    }

private:
    void fillSize(RasterInfo& info, IRasterBand* firstBand) {
        auto props = query<IRasterProps>(object);
        if (!props) props = query<IRasterProps>(firstBand);  // a dataset is as large as its bands
        int32_t columns = 0, rows = 0;
        if (!props) return;
        props->get_Width(&columns);
        props->get_Height(&rows);
        props->get_PixelType(&info.pixelType);
        double width = 0, height = 0;
        // Without an extent or with no pixels there is no cell size, which also avoids dividing by
        // zero. An extent 300 wide with 100 columns gives cells 3 wide.
        if (info.extent && columns > 0 && rows > 0 && SUCCEEDED(info.extent->get_Width(&width))
            && SUCCEEDED(info.extent->get_Height(&height)) && SUCCEEDED(HxCreateInstance(CLSID_Pnt, info.cellSize)))
            info.cellSize->PutCoords(width / columns, height / rows);
        info.put_Columns(columns);
        info.put_Rows(rows);
        // Only a value of the object itself is taken here. If the size came from the first band,
        // fillBands derives the value from all bands instead.
        if (query<IRasterProps>(object)) props->get_NoDataValue(info.noData.Out());
    }

    void fillBands(RasterInfo& info, IRasterBandCollection* collection, IRasterBand* firstBand) {
        BaseArray<VARIANT> noData;
        std::vector<Variant> bandValues(size_t(std::max(info.bandCount, 0)));
        for (int32_t i = 0; i < info.bandCount; ++i) {
            // A lone band is used as it is; in a collection the item replaces it.
            ComPtr<IRasterBand> band = firstBand;
            // A band that cannot be had ends the list, so statistics and histograms may be fewer
            // than bandCount.
            if (collection && FAILED(collection->Item(i, &band))) break;
            ComPtr<IRasterStatistics> statistics;
            ComPtr<IRasterHistogram> histogram;
            band->get_Statistics(&statistics);
            band->get_Histogram(&histogram);
            // Added even if the band has none, so that position i in both lists still means band
            // i.
            info.statistics.push_back(statistics);
            info.histograms.push_back(histogram);
            if (const auto props = query<IRasterProps>(band)) props->get_NoDataValue(bandValues[size_t(i)].Out());
            noData.Append(bandValues[size_t(i)]);
        }
        Variant bandNoData;
        VARTYPE type = VT_EMPTY;
        MakeNoData(noData, type, *bandNoData.Out(), info.pixelType);
        // An object without properties takes the combined value of its bands. A raster may have
        // been given another NoData value than its bands; then other pixels are missing, and the
        // statistics of the bands no longer describe it.
        if (!query<IRasterProps>(object)) info.noData = bandNoData;
        else if (query<IRaster>(object) && CompareNoData(info.noData, bandNoData) != S_OK) info.ClearStatsHistograms();  // of other pixels
        if (const auto raster = query<IRaster2>(object)) {
            ComPtr<ITable> table;
            raster->get_Colormap(&info.colormap);
            raster->get_AttributeTable(&table);
            info.attributeTable = query<IUnknown>(table);
        }
        else if (firstBand) firstBand->get_Colormap(&info.colormap);
    }

    void fillStorage(RasterInfo& info, IRasterBand* firstBand) {
        // A band is asked for its dataset below, even if it could pass for one itself.
        ComPtr<IRasterDataset> dataset = query<IRasterBand>(object) ? ComPtr<IRasterDataset>() : query<IRasterDataset>(object);
        if (const auto raster = query<IRaster2>(object)) raster->get_RasterDataset(&dataset);
        else if (!dataset && firstBand) firstBand->get_RasterDataset(&dataset);
        if (const auto dataset3 = query<IRasterDataset3>(dataset)) {
            dataset3->get_BlockWidth(&info.blockWidth);
            dataset3->get_BlockHeight(&info.blockHeight);
            dataset3->get_FirstPyramidLevel(&info.firstPyramidLevel);
            dataset3->get_MaximumPyramidLevel(&info.maximumPyramidLevel);
        }
        // What the raster says comes first; the dataset is asked only if the object is no
        // multidimensional raster.
        if (const auto raster = query<IMultidimensionalRaster2>(object)) raster->get_MultidimensionalInfo(&info.multidimensionalInfo);
        else if (const auto cube = query<IMultidimensionalDataset>(dataset)) cube->get_MultidimensionalInfo(&info.multidimensionalInfo);
    }

    ComPtr<IUnknown> object;
};

class RasterFunctionHelper final : public ComObject<RasterFunctionHelper, IRasterFunctionHelper, IRasterInfoBuilder> {
public:
    // The description exists from the start, so get_RasterInfo returns an object even before
    // anything is described or bound.
    RasterFunctionHelper() : info(makeObject<RasterInfo>()) {}

    // IRasterInfoBuilder
    HRESULT Describe(IUnknown* object) override {
        if (!object) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            auto newInfo = makeObject<RasterInfo>();  // one that was returned before remains unchanged
            // A function dataset already carries a description, which is copied instead of being
            // collected anew. Copying keeps the flag set below out of the dataset's own object.
            if (const auto functionDataset = query<IFunctionRasterDataset>(object)) {
                ComPtr<IRasterInfo> functionInfo;
                RETURN_IF_FAILED(functionDataset->get_RasterInfo(&functionInfo));
                RETURN_IF_FAILED(newInfo->Assign(query<IClone>(functionInfo).get()));
                newInfo->resamplesItself = true;
            }
            else RETURN_IF_FAILED(Description(object).fill(*newInfo));
            // Reached only on success: after a failure the previous description stays in place.
            info = newInfo;
            return S_OK;
        });
    }
    HRESULT get_RasterInfo(IRasterInfo** result) override { return ComPtr<IRasterInfo>(info).copyTo(result); }

    // IRasterFunctionHelper
    HRESULT BindInput(IUnknown* raster) override {
        // The old input goes first, so a failed change leaves no raster bound unless only the
        // final description failed. Null just unbinds; the last description remains.
        input.reset();
        if (!raster) return S_OK;
        ComPtr<IRaster> newInput;
        // A raster is cloned because reads change its extent, size and reference, which its owner
        // must not notice. A dataset gets a new raster anyway.
        if (query<IRaster>(raster)) RETURN_IF_FAILED(CloneAs(raster, &newInput));
        else if (const auto dataset = query<IRasterDataset2>(raster)) RETURN_IF_FAILED(dataset->CreateFullRaster(&newInput));
        else return E_INVALIDARG;
        input = newInput;
        // What was remembered belongs to the old input. A leftover image reference would make
        // projectInput skip its work for the new one.
        inputXform.reset();
        imageReference.reset();
        if (const auto raster2 = query<IRaster2>(input)) raster2->get_GeodataXform(&inputXform);
        if (const auto props = query<IRasterProps>(input)) props->get_Extent(&inputExtent);
        initialSelection.reset();
        if (const auto cube = query<IMultidimensionalRaster>(input)) cube->get_MultidimensionalDefinition(&initialSelection);
        // Starting out equal tells selectSlice that nobody has changed the selection yet.
        lastSelection = initialSelection;
        // The setting may have been made before there was an input, so it is passed on here.
        if (!resampling) query<IRasterPrivate>(input)->put_Resampling(VARIANT_FALSE);
        return describeInput();
    }
    HRESULT Update() override { return input ? describeInput() : S_OK; }
    HRESULT get_InputRaster(IUnknown** raster) override { return query<IUnknown>(input).copyTo(raster); }
    // Only the value 4 has an effect: it keeps alignInput at the nearest pixel, whatever method
    // the grid asks for.
    HRESULT put_ReadOption(int32_t option) override { readOption = option; return S_OK; }
    HRESULT put_Resampling(VARIANT_BOOL value) override {
        resampling = value != VARIANT_FALSE;
        const auto settings = query<IRasterPrivate>(input);
        return settings ? settings->put_Resampling(value) : S_OK;
    }
    // Read ignores its context, so none is required, and CreateReadContext answers with null and
    // S_FALSE.
    HRESULT IsReadContextRequired(VARIANT_BOOL* required, IRaster*, IPixelBlock*) override {
        return answer(VARIANT_FALSE, required);
    }
    HRESULT CreateReadContext(IUnknown*, IRaster*, IUnknown*, IUnknown** context) override {
        return context ? *context = nullptr, S_FALSE : E_POINTER;
    }
    HRESULT Read(IPnt* topLeft, IUnknown* context, IRaster* grid, IPixelBlock* block) override;

private:
    // Updates the live object, which a function may have returned already.
    HRESULT describeInput() {
        return guarded([&]() -> HRESULT {
            // Everything is collected in a separate object and moved over only on success, so a
            // failure does not leave the live one half filled.
            RasterInfo newInfo;
            RETURN_IF_FAILED(Description(query<IUnknown>(input).get()).fill(newInfo));
            *info = std::move(newInfo);
            return S_OK;
        });
    }
    HRESULT alignInput(IRaster* grid);
    HRESULT projectInput(ISpatialReference* reference);
    HRESULT selectSlice(IRaster* grid);

    ComPtr<RasterInfo> info;
    ComPtr<IRaster> input;  // this helper's own: its grid changes with every read
    ComPtr<IMultidimensionalDefinition> initialSelection, lastSelection;  // the selection that the input had initially, and the last one
    ComPtr<IGeodataXform> inputXform;  // the input's initial one
    ComPtr<IEnvelope> inputExtent;
    ComPtr<ISpatialReference> imageReference;  // the image space in which the input is read at present
    int32_t readOption = 0;
    bool resampling = true;
};

// There is no projection to image space: the output's image is that of the input, without its transform to map coordinates.
HRESULT RasterFunctionHelper::projectInput(ISpatialReference* reference) {
    // Reads usually come in series for the same output, and the input is then already in its image
    // space.
    if (imageReference && sameObject(reference, imageReference.get())) return S_OK;
    const auto image = query<IImageCoordinateSystem>(reference);
    const auto raster2 = query<IRaster2>(input);
    ComPtr<IGeodataXform> toMap;
    if (image) image->get_GeodataXform(&toMap);
    // The transforms are compared by value, since the output may hold an equal one that is another
    // object. With the identity in its place, the input is read in plain image coordinates.
    if (raster2 && inputXform && toMap && sameValue(toMap.get(), inputXform.get())) {
        ComPtr<IGeodataXform> identity;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, identity));
        RETURN_IF_FAILED(identity->putref_SpatialReference(reference));
        RETURN_IF_FAILED(raster2->put_GeodataXform(identity.get()));
        imageReference = reference;
        return S_OK;
    }
    // Leaving the image space: the initial transform has to return before a map reference is set,
    // or the identity would still be in effect. imageReference is only ever set along with a
    // usable raster2, so no test is needed.
    if (imageReference) RETURN_IF_FAILED(raster2->put_GeodataXform(inputXform.get()));
    imageReference.reset();
    const auto props = query<IRasterProps>(input);
    const HRESULT status = props->put_SpatialReference(reference);
    // Without a transform there is nothing to start over from, and the failure is final.
    if (SUCCEEDED(status) || !inputXform) return status;
    // The extent read last may lie beyond the area of the spatial reference, although the input does not.
    SetErrorInfo(0, nullptr);
    // Starts again from the input's initial transform and extent, then repeats the projection. The
    // error of the first attempt has been cleared, so a success leaves no stale message.
    RETURN_IF_FAILED(raster2->put_GeodataXform(inputXform.get()));
    RETURN_IF_FAILED(props->put_Extent(inputExtent.get()));
    return props->put_SpatialReference(reference);
}

// Puts the input on the grid of the output. The reference comes before the extent, whose
// coordinates are given in it.
HRESULT RasterFunctionHelper::alignInput(IRaster* grid) {
    const auto from = query<IRasterProps>(grid), to = query<IRasterProps>(input);
    if (!from || !to) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    rstResamplingTypes method = rstResampleNearest;
    RETURN_IF_FAILED(from->get_Extent(&extent));
    RETURN_IF_FAILED(from->get_Width(&columns));
    RETURN_IF_FAILED(from->get_Height(&rows));
    from->get_SpatialReference(&reference);
    // A grid without a reference leaves the input in the one it has at present.
    if (reference) RETURN_IF_FAILED(projectInput(reference.get()));
    RETURN_IF_FAILED(to->put_Extent(extent.get()));
    RETURN_IF_FAILED(to->put_Width(columns));
    RETURN_IF_FAILED(to->put_Height(rows));
    // The method stays at nearest if the grid is not asked.
    if (readOption != 4) RETURN_IF_FAILED(grid->get_ResampleMethod(&method));
    RETURN_IF_FAILED(input->put_ResampleMethod(method));
    return info->multidimensionalInfo ? selectSlice(grid) : S_OK;
}

// A slice selected on the output is also selected on the input, unless the function selects slices itself.
HRESULT RasterFunctionHelper::selectSlice(IRaster* grid) {
    const auto from = query<IMultidimensionalRaster>(grid), to = query<IMultidimensionalRaster>(input);
    ComPtr<IMultidimensionalDefinition> currentSelection, outputSelection;
    if (!to) return S_OK;
    to->get_MultidimensionalDefinition(&currentSelection);
    // Compares identity, not content: if the input holds another selection than the helper left
    // there, someone else has set it, and it is not touched.
    if (currentSelection.get() != lastSelection.get()) return S_OK;
    if (from) from->get_MultidimensionalDefinition(&outputSelection);
    std::vector<Selection> selections;
    if (outputSelection) readSelections(outputSelection.get(), selections);
    // The input must know each variable that is named. If the output selects one that exists only
    // after the function, the input goes back to its initial selection. An empty list passes.
    const bool canSelect = std::ranges::all_of(selections, [this](const Selection& selection) {
        ComPtr<IPropertySet> variable;
        return meansAll(selection.variable) || info->multidimensionalInfo->GetVariableInfo(BString(selection.variable), &variable) == S_OK;
    });
    RETURN_IF_FAILED(to->putref_MultidimensionalDefinition(outputSelection && canSelect ? outputSelection.get() : initialSelection.get()));
    to->get_MultidimensionalDefinition(&lastSelection); return S_OK;  // the raster may have kept an equal selection
}

// Delivers as many bands as the block has planes. The grid is aligned even if the band counts turn
// out not to match.
HRESULT RasterFunctionHelper::Read(IPnt* topLeft, IUnknown*, IRaster* grid, IPixelBlock* block) {
    if (!input) return E_PENDING;
    if (!topLeft || !grid || !block) return E_INVALIDARG;
    RETURN_IF_FAILED(alignInput(grid));
    int32_t planes = 0, bands = 0, width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;
    block->get_Planes(&planes);
    query<IRasterBandCollection>(input)->get_Count(&bands);
    if (planes == bands) return input->Read(topLeft, block);
    // There are no pixels for the additional planes.
    if (planes > bands) return E_INVALIDARG;
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_PixelType(0, &type);
    // With fewer planes than bands, all bands are read into a block of the same size and type
    // first.
    ComPtr<IPixelBlockInit> blockInit;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, blockInit));
    RETURN_IF_FAILED(blockInit->Initialize(bands, width, height, type));
    const auto pixels = query<IPixelBlock>(blockInit);
    RETURN_IF_FAILED(input->Read(topLeft, pixels.get()));
    // Plane i takes band i: with two planes and four bands the map is 0, 1, and the last two bands
    // are dropped.
    std::vector<int32_t> map(static_cast<size_t>(planes));
    for (size_t i = 0; i < map.size(); ++i) map[i] = int32_t(i);
    return ::Copy(0, 0, width, height, map.data(), pixels.get(), block);
}

const RegisterClass<RasterFunctionHelper> registration{CLSID_RasterFunctionHelper, L"RasterFunctionHelper"};

}

}
