// The basis of all raster functions: reads their input on any grid, and describes rasters.
#include <algorithm>
#include "Modules/multidimensional/selections.h"
#include "objects/property/fields.h"
#include "objects/raster/RasterInfoObject.h"
#include "pixelops/pixelops.h"
#include "raster/raster.h"

inline namespace tessarin {

namespace {

// Collects the properties of an object. Nothing is computed, and the object's own raster information is never read: it is created here.
class Description {
public:
    explicit Description(IUnknown* object) : object(object) {}

    HRESULT fill(RasterInfo& info) {
        const auto collection = query<IRasterBandCollection>(object);
        ComPtr<IRasterBand> first = query<IRasterBand>(object);
        if (collection) collection->get_Count(&info.bandCount);
        else if (first) info.bandCount = 1;
        if (!first && info.bandCount > 0) RETURN_IF_FAILED(collection->Item(0, &first));
        const auto place = query<IGeoDataset>(object);
        if (!place || (!collection && !first)) return E_INVALIDARG;

        place->get_Extent(&info.extent);
        if (query<IRasterBand>(object)) info.extent = cloneOf(info.extent);  // a band returns the live object
        place->get_SpatialReference(&info.reference);
        if (const auto native = query<IGeoDataset2>(object)) {
            native->get_NativeExtent(&info.nativeExtent);
            native->get_NativeSpatialReference(&info.nativeReference);
            native->get_GeodataXform(&info.xform);
        }
        fillSize(info, first.get());
        fillBands(info, collection.get(), first.get());
        fillStorage(info, first.get());
        return S_OK;
    }

private:
    void fillSize(RasterInfo& info, IRasterBand* first) {
        auto props = query<IRasterProps>(object);
        if (!props) props = query<IRasterProps>(first);  // a dataset is as large as its bands
        int32_t columns = 0, rows = 0;
        if (!props) return;
        props->get_Width(&columns);
        props->get_Height(&rows);
        props->get_PixelType(&info.pixelType);
        double width = 0, height = 0;
        if (info.extent && columns > 0 && rows > 0 && SUCCEEDED(info.extent->get_Width(&width))
            && SUCCEEDED(info.extent->get_Height(&height)) && SUCCEEDED(HxCreateInstance(CLSID_Pnt, info.cellSize)))
            info.cellSize->PutCoords(width / columns, height / rows);
        info.put_Columns(columns);
        info.put_Rows(rows);
        if (query<IRasterProps>(object)) props->get_NoDataValue(info.noData.Out());
    }

    void fillBands(RasterInfo& info, IRasterBandCollection* collection, IRasterBand* first) {
        BaseArray<VARIANT> noData;
        std::vector<Variant> owned(size_t(std::max(info.bandCount, 0)));
        for (int32_t i = 0; i < info.bandCount; ++i) {
            ComPtr<IRasterBand> band = first;
            if (collection && FAILED(collection->Item(i, &band))) break;
            ComPtr<IRasterStatistics> statistics;
            ComPtr<IRasterHistogram> histogram;
            band->get_Statistics(&statistics);
            band->get_Histogram(&histogram);
            info.statistics.push_back(statistics);
            info.histograms.push_back(histogram);
            if (const auto props = query<IRasterProps>(band)) props->get_NoDataValue(owned[size_t(i)].Out());
            noData.Append(owned[size_t(i)]);
        }
        Variant ofBands;
        VARTYPE type = VT_EMPTY;
        MakeNoData(noData, type, *ofBands.Out(), info.pixelType);
        if (!query<IRasterProps>(object)) info.noData = ofBands;
        else if (query<IRaster>(object) && CompareNoData(info.noData, ofBands) != S_OK) info.ClearStatsHistograms();  // of other pixels
        if (const auto raster = query<IRaster2>(object)) {
            ComPtr<ITable> table;
            raster->get_Colormap(&info.colormap);
            raster->get_AttributeTable(&table);
            info.attributeTable = query<IUnknown>(table);
        }
        else if (first) first->get_Colormap(&info.colormap);
    }

    void fillStorage(RasterInfo& info, IRasterBand* first) {
        ComPtr<IRasterDataset> dataset = query<IRasterBand>(object) ? ComPtr<IRasterDataset>() : query<IRasterDataset>(object);
        if (const auto raster = query<IRaster2>(object)) raster->get_RasterDataset(&dataset);
        else if (!dataset && first) first->get_RasterDataset(&dataset);
        if (const auto blocks = query<IRasterDataset3>(dataset)) {
            blocks->get_BlockWidth(&info.blockWidth);
            blocks->get_BlockHeight(&info.blockHeight);
            blocks->get_FirstPyramidLevel(&info.firstPyramidLevel);
            blocks->get_MaximumPyramidLevel(&info.maximumPyramidLevel);
        }
        if (const auto raster = query<IMultidimensionalRaster2>(object)) raster->get_MultidimensionalInfo(&info.multidimensionalInfo);
        else if (const auto cube = query<IMultidimensionalDataset>(dataset)) cube->get_MultidimensionalInfo(&info.multidimensionalInfo);
    }

    ComPtr<IUnknown> object;
};

class RasterFunctionHelper final : public ComObject<RasterFunctionHelper, IRasterFunctionHelper, IRasterInfoBuilder> {
public:
    RasterFunctionHelper() : info(makeObject<RasterInfo>()) {}

    // IRasterInfoBuilder
    HRESULT Describe(IUnknown* described) override {
        if (!described) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            auto fresh = makeObject<RasterInfo>();  // one that was returned before remains unchanged
            if (const auto computed = query<IFunctionRasterDataset>(described)) {
                ComPtr<IRasterInfo> bound;
                RETURN_IF_FAILED(computed->get_RasterInfo(&bound));
                RETURN_IF_FAILED(fresh->Assign(query<IClone>(bound).get()));
                fresh->resamplesItself = true;
            }
            else RETURN_IF_FAILED(Description(described).fill(*fresh));
            info = fresh;
            return S_OK;
        });
    }
    HRESULT get_RasterInfo(IRasterInfo** result) override { return ComPtr<IRasterInfo>(info).copyTo(result); }

    // IRasterFunctionHelper
    HRESULT BindInput(IUnknown* raster) override {
        input.reset();
        if (!raster) return S_OK;
        ComPtr<IRaster> own;
        if (query<IRaster>(raster)) RETURN_IF_FAILED(CloneAs(raster, &own));
        else if (const auto dataset = query<IRasterDataset2>(raster)) RETURN_IF_FAILED(dataset->CreateFullRaster(&own));
        else return E_INVALIDARG;
        input = own;
        ownXform.reset();
        shownImage.reset();
        if (const auto placed = query<IRaster2>(input)) placed->get_GeodataXform(&ownXform);
        if (const auto props = query<IRasterProps>(input)) props->get_Extent(&ownExtent);
        given.reset();
        if (const auto cube = query<IMultidimensionalRaster>(input)) cube->get_MultidimensionalDefinition(&given);
        shown = given;
        if (!resampling) query<IRasterPrivate>(input)->put_Resampling(VARIANT_FALSE);
        return describeInput();
    }
    HRESULT Update() override { return input ? describeInput() : S_OK; }
    HRESULT get_InputRaster(IUnknown** raster) override { return query<IUnknown>(input).copyTo(raster); }
    HRESULT put_ReadOption(int32_t option) override { readOption = option; return S_OK; }
    HRESULT put_Resampling(VARIANT_BOOL value) override {
        resampling = value != VARIANT_FALSE;
        const auto settings = query<IRasterPrivate>(input);
        return settings ? settings->put_Resampling(value) : S_OK;
    }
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
            RasterInfo fresh;
            RETURN_IF_FAILED(Description(query<IUnknown>(input).get()).fill(fresh));
            *info = std::move(fresh);
            return S_OK;
        });
    }
    HRESULT alignInput(IRaster* grid);
    HRESULT projectInput(ISpatialReference* reference);
    HRESULT selectSlice(IRaster* grid);

    ComPtr<RasterInfo> info;
    ComPtr<IRaster> input;  // this helper's own: its grid changes with every read
    ComPtr<IMultidimensionalDefinition> given, shown;  // the selection that the input had initially, and the last one
    ComPtr<IGeodataXform> ownXform;  // the input's initial one
    ComPtr<IEnvelope> ownExtent;
    ComPtr<ISpatialReference> shownImage;  // the image space in which the input is read at present
    int32_t readOption = 0;
    bool resampling = true;
};

// There is no projection to image space: the output's image is that of the input, without its transform to map coordinates.
HRESULT RasterFunctionHelper::projectInput(ISpatialReference* reference) {
    if (shownImage && sameObject(reference, shownImage.get())) return S_OK;
    const auto image = query<IImageCoordinateSystem>(reference);
    const auto placed = query<IRaster2>(input);
    ComPtr<IGeodataXform> toMap;
    if (image) image->get_GeodataXform(&toMap);
    if (placed && ownXform && toMap && sameValue(toMap.get(), ownXform.get())) {
        ComPtr<IGeodataXform> identity;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, identity));
        RETURN_IF_FAILED(identity->putref_SpatialReference(reference));
        RETURN_IF_FAILED(placed->put_GeodataXform(identity.get()));
        shownImage = reference;
        return S_OK;
    }
    if (shownImage) RETURN_IF_FAILED(placed->put_GeodataXform(ownXform.get()));
    shownImage.reset();
    const auto props = query<IRasterProps>(input);
    const HRESULT moved = props->put_SpatialReference(reference);
    if (SUCCEEDED(moved) || !ownXform) return moved;
    // The extent read last may lie beyond the area of the spatial reference, although the input does not.
    SetErrorInfo(0, nullptr);
    RETURN_IF_FAILED(placed->put_GeodataXform(ownXform.get()));
    RETURN_IF_FAILED(props->put_Extent(ownExtent.get()));
    return props->put_SpatialReference(reference);
}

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
    if (reference) RETURN_IF_FAILED(projectInput(reference.get()));
    RETURN_IF_FAILED(to->put_Extent(extent.get()));
    RETURN_IF_FAILED(to->put_Width(columns));
    RETURN_IF_FAILED(to->put_Height(rows));
    if (readOption != 4) RETURN_IF_FAILED(grid->get_ResampleMethod(&method));
    RETURN_IF_FAILED(input->put_ResampleMethod(method));
    return info->multidimensionalInfo ? selectSlice(grid) : S_OK;
}

// A slice selected on the output is also selected on the input, unless the function selects slices itself.
HRESULT RasterFunctionHelper::selectSlice(IRaster* grid) {
    const auto from = query<IMultidimensionalRaster>(grid), to = query<IMultidimensionalRaster>(input);
    ComPtr<IMultidimensionalDefinition> current, wanted;
    if (!to) return S_OK;
    to->get_MultidimensionalDefinition(&current);
    if (current.get() != shown.get()) return S_OK;
    if (from) from->get_MultidimensionalDefinition(&wanted);
    std::vector<Selection> selections;
    if (wanted) readSelections(wanted.get(), selections);
    const bool isKnown = std::ranges::all_of(selections, [this](const Selection& one) {
        ComPtr<IPropertySet> variable;
        return meansAll(one.variable) || info->multidimensionalInfo->GetVariableInfo(BString(one.variable), &variable) == S_OK;
    });
    RETURN_IF_FAILED(to->putref_MultidimensionalDefinition(wanted && isKnown ? wanted.get() : given.get()));
    to->get_MultidimensionalDefinition(&shown); return S_OK;  // the raster may have kept an equal selection
}

HRESULT RasterFunctionHelper::Read(IPnt* topLeft, IUnknown*, IRaster* grid, IPixelBlock* block) {
    if (!input) return E_PENDING;
    if (!topLeft || !grid || !block) return E_INVALIDARG;
    RETURN_IF_FAILED(alignInput(grid));
    int32_t planes = 0, bands = 0, width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;
    block->get_Planes(&planes);
    query<IRasterBandCollection>(input)->get_Count(&bands);
    if (planes == bands) return input->Read(topLeft, block);
    if (planes > bands) return E_INVALIDARG;
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_PixelType(0, &type);
    ComPtr<IPixelBlockInit> all;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, all));
    RETURN_IF_FAILED(all->Initialize(bands, width, height, type));
    const auto pixels = query<IPixelBlock>(all);
    RETURN_IF_FAILED(input->Read(topLeft, pixels.get()));
    std::vector<int32_t> map(static_cast<size_t>(planes));
    for (size_t i = 0; i < map.size(); ++i) map[i] = int32_t(i);
    return ::Copy(0, 0, width, height, map.data(), pixels.get(), block);
}

const RegisterClass<RasterFunctionHelper> registration{CLSID_RasterFunctionHelper, L"RasterFunctionHelper"};

}

}
