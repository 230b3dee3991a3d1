#include "raster/BasicRaster.h"
#include "frame/ErrorChain.h"
#include "raster/BasicRasterSubRaster.h"
#include "raster/DatasetSupport.h"

inline namespace tessarin {

using namespace rasterobject;

BasicRaster::BasicRaster() { noData.vt = VT_NULL; }
BasicRaster::~BasicRaster() { EmptyDatasets(); }

bool BasicRaster::IsEmptyExtent(IEnvelope* envelope) {
    VARIANT_BOOL empty = VARIANT_TRUE;
    return !envelope || FAILED(envelope->get_IsEmpty(&empty)) || empty;
}

HRESULT BasicRaster::Error(HRESULT hr, const wchar_t*) { return hr; }

HRESULT BasicRaster::Error(HRESULT hr) {
    const String message = RasterUtil::LoadErrorString(hr);
    return message.IsEmpty() ? hr : Error(hr, message);
}

HRESULT BasicRaster::Columns(int32_t* columns) { return get_Width(columns); }
HRESULT BasicRaster::Rows(int32_t* rows) { return get_Height(rows); }

HRESULT BasicRaster::MeanCellSize(double* cellX, double* cellY) {
    if (!cellX || !cellY) return E_POINTER;
    *cellX = *cellY = 0;
    if (!extent || width < 1 || height < 1) return RASTER_E_CELLSIZE;
    const WKSEnvelope box = cornersOf(extent.get());
    *cellX = (box.xmax - box.xmin) / width;
    *cellY = (box.ymax - box.ymin) / height;
    return S_OK;
}

// The dataset of the bands

HRESULT BasicRaster::get_RasterDataset(IRasterDataset** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    RETURN_IF_FAILED(EvaluateSelf());
    ComPtr<IRasterDataset> commonDataset;
    for (const ComPtr<IRasterBand>& band : bands) {
        const ComPtr<IRasterDataset> dataset = datasetOf(band.get());
        if (&band == bands.begin()) commonDataset = dataset;
        else if (!sameObject(dataset.get(), commonDataset.get())) return S_OK;
    }
    return commonDataset.copyTo(result);
}

HRESULT BasicRaster::get_RasterInfo(IRasterInfo** info) {
    RETURN_IF_FAILED(answer(nullptr, info));
    return describe(asUnknown(), info);
}

HRESULT BasicRaster::CreatePixelBlock(IPixelBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    ComPtr<IRasterDataset> dataset;
    RETURN_IF_FAILED(get_RasterDataset(&dataset));
    const auto dataset3 = query<IRasterDataset3>(dataset);
    if (!dataset3) return E_FAIL;
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(dataset3->get_BlockWidth(&columns));
    RETURN_IF_FAILED(dataset3->get_BlockHeight(&rows));
    return CreatePixelBlock(columns, rows, pixelType, block);
}

// Cursors

namespace {

HRESULT makeCursor(IRaster* raster, IPnt* blockSize, IRasterCursor** cursor) {
    ComPtr<IRasterCursorInit> cursorInit;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterCursor, cursorInit));
    RETURN_IF_FAILED(cursorInit->Initialize(raster, blockSize));
    return cursorInit->QueryInterface(IRasterCursor::iid, reinterpret_cast<void**>(cursor));
}

}

HRESULT BasicRaster::CreateCursor(IRasterCursor** cursor) {
    RETURN_IF_FAILED(answer(nullptr, cursor));
    ComPtr<IPnt> blockSize;
    ComPtr<IRasterDataset> dataset;
    get_RasterDataset(&dataset);
    if (query<IMapCacheDataset>(dataset)) {  // read tile by tile
        const auto dataset3 = query<IRasterDataset3>(dataset);
        if (!dataset3) return E_NOINTERFACE;
        int32_t columns = 0, rows = 0;
        dataset3->get_BlockWidth(&columns);
        dataset3->get_BlockHeight(&rows);
        RETURN_IF_FAILED(makePnt(columns, rows, blockSize));
    }
    return makeCursor(query<IRaster>(this).get(), blockSize.get(), cursor);
}

HRESULT BasicRaster::CreateCursorEx(IPnt* size, IRasterCursor** cursor) {
    RETURN_IF_FAILED(answer(nullptr, cursor));
    ComPtr<IPnt> blockSize = size;
    if (!blockSize) RETURN_IF_FAILED(makePnt(0, 0, blockSize));
    double x = 0, y = 0;
    RETURN_IF_FAILED(blockSize->QueryCoords(&x, &y));
    if (!(x > 0 && y > 0)) {
        int32_t columns = 0, rows = 0;
        ComPtr<IRasterDataset> dataset;
        get_RasterDataset(&dataset);
        if (auto dataset3 = query<IRasterDataset3>(dataset)) {
            dataset3->get_BlockWidth(&columns);
            dataset3->get_BlockHeight(&rows);
        }
        if (columns < 1 || rows < 1) {
            columns = width;
            rows = 128;
        }
        blockSize->PutCoords(columns, rows);
    }
    return makeCursor(query<IRaster>(this).get(), blockSize.get(), cursor);
}

// Switches

HRESULT BasicRaster::put_Update(VARIANT_BOOL value) {
    update = value;
    return S_OK;
}

HRESULT BasicRaster::get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) { return answer(VARIANT_TRUE, simple); }

HRESULT BasicRaster::get_InnerRaster(IRaster** raster) {
    if (!raster) return E_POINTER;
    return QueryInterface(IRaster::iid, reinterpret_cast<void**>(raster));
}

HRESULT BasicRaster::put_Resampling(VARIANT_BOOL value) {
    resampling = value;
    return S_OK;
}

HRESULT BasicRaster::get_Resampling(VARIANT_BOOL* value) { return answer(resampling, value); }

HRESULT BasicRaster::get_CellsizeType(norvCellsizeType* type) { return answer(cellsizeType, type); }

HRESULT BasicRaster::put_CellsizeType(norvCellsizeType type) {
    cellsizeType = type;
    return S_OK;
}

HRESULT BasicRaster::get_RasterXFormerProps(IPropertySet** result) {
    if (!result) return E_INVALIDARG;
    *result = nullptr;
    if (!rasterXformer) return S_FALSE;
    ComPtr<IPropertySet> properties;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
    double tolerance = 0;
    rasterXformer->get_ApproximationTolerance(&tolerance);
    ComPtr<IUnknown> resampler;
    rasterXformer->get_PixelResampler(&resampler);
    properties->SetProperty(L"ApproximationTolerance"_bstr, Variant(tolerance));
    properties->SetProperty(L"PixelResampler"_bstr, Variant(resampler));
    return properties.copyTo(result);
}

// Asynchronous reading, controlled by the dataset if all bands belong to the same one

HRESULT BasicRaster::Start() {
    FindRasterDatasets();
    return datasetAsyncIO ? datasetAsyncIO->Start() : S_OK;
}

HRESULT BasicRaster::Finish() {
    FindRasterDatasets();
    return datasetAsyncIO ? datasetAsyncIO->Finish() : S_OK;
}

HRESULT BasicRaster::put_Enabled(VARIANT_BOOL enabled) {
    FindRasterDatasets();
    return datasetAsyncIO ? datasetAsyncIO->put_Enabled(enabled) : S_OK;
}

HRESULT BasicRaster::get_Enabled(VARIANT_BOOL* enabled) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, enabled));
    FindRasterDatasets();
    return datasetAsyncIO ? datasetAsyncIO->get_Enabled(enabled) : S_OK;
}

HRESULT BasicRaster::get_Updated(VARIANT_BOOL* updated) {
    RETURN_IF_FAILED(answer(VARIANT_TRUE, updated));
    FindRasterDatasets();
    return datasetAsyncIO ? datasetAsyncIO->get_Updated(updated) : S_OK;
}

HRESULT BasicRaster::get_Completed(VARIANT_BOOL* completed) {
    RETURN_IF_FAILED(answer(VARIANT_TRUE, completed));
    FindRasterDatasets();
    return datasetAsyncIO ? datasetAsyncIO->get_Completed(completed) : S_OK;
}

}
