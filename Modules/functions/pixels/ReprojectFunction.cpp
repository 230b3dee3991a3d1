#include <cmath>
#include "Modules/functions/pixels/PixelFunction.h"
#include "util/CellSizeProjection.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

class ReprojectFunction final : public StoredByClass<ReprojectFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_ReprojectFunction;

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;
};

// Square cells about as large as those of the input, over the whole extent.
HRESULT putCellSize(IRasterProps* raster, double cell) {
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    const auto cells = [cell](double length) { return std::max(std::floor(length / cell + 0.8), 1.0); };  // a fifth of a cell is one more
    const double columns = cells(box.xmax - box.xmin), rows = cells(box.ymax - box.ymin);
    if (!(cell > 0) || !(columns < INT32_MAX) || !(rows < INT32_MAX)) return E_INVALIDARG;
    RETURN_IF_FAILED(extent->PutCoords(box.xmin, box.ymax - rows * cell, box.xmin + columns * cell, box.ymax));
    RETURN_IF_FAILED(raster->put_Width(int32_t(columns)));
    RETURN_IF_FAILED(raster->put_Height(int32_t(rows)));
    return raster->put_Extent(extent.get());
}

HRESULT ReprojectFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    ComPtr<IRaster> source;
    RETURN_IF_FAILED(PixelFunction::openInput(values, source));
    const auto target = values.object<ISpatialReference>(L"SpatialReference");
    if (!target) return invalid(L"SpatialReference");
    RETURN_IF_FAILED(CloneAs(source.get(), &input));
    const auto raster = query<IRasterProps>(input);
    ComPtr<ISpatialReference> own;
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> size;
    double width = 0, height = 0;
    raster->get_SpatialReference(&own);
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    RETURN_IF_FAILED(raster->MeanCellSize(&size));
    RETURN_IF_FAILED(size->QueryCoords(&width, &height));
    if (FAILED(raster->put_SpatialReference(target.get()))) return invalid(L"SpatialReference");  // the input has no place there
    if (!IsValidSpatialReference(own.get()) || !IsValidSpatialReference(target.get()) || IsSameSpatialReference(own.get(), target.get())) return S_OK;
    ProjectCellSize(width, height, own.get(), target.get(), extent.get());
    return FAILED(putCellSize(raster.get(), std::min(width, height))) ? invalid(L"SpatialReference") : S_OK;
}

HRESULT ReprojectFunction::define(RasterFunctionArguments&, IRasterInfo* info) {
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(info->get_Extent(&extent));
    return place(info, extent.get());
}

const RegisterClass<ReprojectFunction> registration{CLSID_ReprojectFunction, L"ReprojectFunction"};

}

}
