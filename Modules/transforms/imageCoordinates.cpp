#include "Modules/transforms/imageCoordinates.h"
#include "Modules/transforms/StereoModel.h"
#include "objects/property/ValueObject.h"
#include "util/OrientationAngles.h"

inline namespace tessarin {

namespace {

// The extent of the whole image in native space; empty if the dataset does not know it.
ComPtr<IEnvelope> nativeExtentOf(IRasterDataset* dataset) {
    ComPtr<IEnvelope> extent;
    if (const auto geodataset = query<IGeoDataset2>(dataset)) geodataset->get_NativeExtent(&extent);
    return extent;
}

// The dataset of a function that georeferences an image has other columns and rows than the image.
bool findFunctionCellSize(IRasterDataset* dataset, WKSPoint& size) {
    ComPtr<IRasterFunction> function;
    ComPtr<IPnt> cellSize;
    if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_Function(&function);
    const auto xformFunction = query<IGeodataXformFunction>(function);
    return xformFunction && xformFunction->get_CellSize(&cellSize) == S_OK && cellSize && cellSize->QueryCoords(&size.x, &size.y) == S_OK;
}

// Size of a pixel in native space: 1, unless a world file defines other units.
WKSPoint cellSizeOf(IRasterDataset* dataset, IEnvelope* nativeExtent) {
    if (WKSPoint size; findFunctionCellSize(dataset, size)) return size;
    ComPtr<IRasterInfo> info;
    WKSEnvelope extent{};
    int32_t columns = 0, rows = 0;
    if (const auto source = query<IRawBlocks>(dataset)) source->get_RasterInfo(&info);
    if (!info || nativeExtent->QueryWKSEnvelope(&extent) != S_OK || info->get_Columns(&columns) < 0 || info->get_Rows(&rows) < 0)
        return {1, 1};
    const WKSPoint size{(extent.xmax - extent.xmin) / columns, (extent.ymax - extent.ymin) / rows};
    return columns > 0 && rows > 0 && size.x > 0 && size.y > 0 ? size : WKSPoint{1, 1};
}

class ImageCoordinateSystemHelper final : public ComObject<ImageCoordinateSystemHelper, IImageCoordinateSystemHelper> {
public:
    HRESULT put_IncludePlainImages(VARIANT_BOOL include) override {
        includePlain = include != 0;
        return S_OK;
    }
    HRESULT putref_RasterDataset(IRasterDataset* newDataset) override {
        dataset = newDataset;
        return S_OK;
    }
    HRESULT get_RasterDataset(IRasterDataset** out) override { return dataset.copyTo(out); }

    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        RETURN_IF_FAILED(answer(nullptr, reference));
        if (!dataset) return E_PENDING;
        return guarded([&]() -> HRESULT {
            const auto xform = transformOfImage();
            const auto extent = nativeExtentOf(dataset.get());
            if (!xform || !extent) return S_FALSE;
            ComPtr<IPnt> cellSize;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, cellSize));
            const WKSPoint size = cellSizeOf(dataset.get(), extent.get());
            RETURN_IF_FAILED(cellSize->PutCoords(size.x, size.y));
            ComPtr<IImageCoordinateSystem> system;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ImageCoordinateSystem, system));
            RETURN_IF_FAILED(system->Define(xform.get(), extent.get(), cellSize.get()));
            *reference = query<ISpatialReference>(system).detach();
            return S_OK;
        });
    }

    HRESULT put_Enabled(VARIANT_BOOL enabled) override {
        const auto mode = query<IImageCoordinateMode>(dataset);
        if (!mode) return dataset ? S_FALSE : E_PENDING;
        if (enabled && !transformOfImage()) return S_FALSE;  // plain datasets pass through unchanged
        return mode->put_ImageCoordinates(enabled);
    }
    HRESULT Reset() override { return put_Enabled(VARIANT_FALSE); }
    HRESULT putref_Raster(IRaster* newRaster) override {
        raster = newRaster;
        return S_OK;
    }
    HRESULT GetTopAngle(IEnvelope* extent, double* angle) override {
        ComPtr<ISpatialReference> reference;
        const HRESULT status = get_SpatialReference(&reference);
        return status == S_OK ? RasterUtil::GetTopAngle(reference.get(), extent, angle) : S_FALSE;
    }

private:
    // Empty for images without image coordinates.
    ComPtr<IGeodataXform> transformOfImage() const {
        ComPtr<IGeodataXform> xform;
        if (const auto geodataset = query<IGeoDataset2>(dataset)) geodataset->get_GeodataXform(&xform);
        return xform && (includePlain || findSensor<ISensorXform>(xform.get())) ? xform : nullptr;
    }

    bool includePlain = false;
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;  // only kept alive
};

const RegisterClass<ImageCoordinateSystemHelper> registration{CLSID_ImageCoordinateSystemHelper, L"ImageCoordinateSystemHelper"};

}

HRESULT PutImageCoordinates(IRasterDataset* dataset, IRaster* raster) {
    const auto properties = query<IRasterAnalysisProps>(raster);
    if (!dataset || !properties) return E_INVALIDARG;
    const auto extent = nativeExtentOf(dataset);
    // S_FALSE if there is no analysis cell size, which is not needed
    if (extent) RETURN_IF_FAILED(properties->putref_AnalysisExtent(extent.get()));
    return S_OK;
}

}
