/*
 * Shows a raster in another spatial reference with square cells. openInput works on a clone of the
 * source raster: it notes the old reference, extent and cell size, sets the target reference, and
 * then looks for a cell size that suits the new map. A size computed from the extent is preferred,
 * and a plainer estimate replaces it where the projection fails or distorts too much. define then
 * puts the map extent into the raster's description.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "util/CellSizeProjection.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

class ReprojectFunction final : public StoredByClass<ReprojectFunction, PixelFunction> {
public:
    ReprojectFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_ReprojectFunction;

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;
};

// At most half of the outline lies on the Earth: that part is not representative of the area within.
bool isOutlineLost(IEnvelope* extent, ISpatialReference* source, ISpatialReference* target) {
    constexpr int32_t side = 16;  // points
    WKSEnvelope box;
    extent->QueryWKSEnvelope(&box);
    std::vector<WKSPoint> outline;
    // The shares run from 1/32 to 31/32 in steps of 1/16, so each side gets 16 points and no
    // corner. Both fractions are exact in binary, which makes the loop end after 16 rounds with
    // the 64 points that Project is told to expect.
    for (double share = 0.5 / side; share < 1; share += 1.0 / side) {
        const double x = std::lerp(box.xmin, box.xmax, share), y = std::lerp(box.ymin, box.ymax, share);
        outline.insert(outline.end(), {{x, box.ymin}, {x, box.ymax}, {box.xmin, y}, {box.xmax, y}});
    }
    int32_t count = 0;
    const auto projector = createObject<IPointProjector>(CLSID_PointProjector);
    if (projector) projector->Project(4 * side, outline.data(), source, target, &count, norvTransformForward, nullptr, 4, VARIANT_FALSE);
    // With 64 points, 32 projected ones still count as lost and 33 do not. Without a projector the
    // count stays 0, which is lost as well.
    return count <= 2 * side;
}

// Returns 0 if the cell size can't be read.
double shorterSide(IRasterProps* raster) {  // of its cells
    ComPtr<IPnt> size;
    double width = 0, height = 0;
    if (SUCCEEDED(raster->MeanCellSize(&size))) size->QueryCoords(&width, &height);
    return std::min(width, height);
}

HRESULT ReprojectFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    ComPtr<IRaster> source;
    RETURN_IF_FAILED(PixelFunction::openInput(values, source));
    const auto target = values.object<ISpatialReference>(L"SpatialReference");
    if (!target) return invalid(L"SpatialReference");
    RETURN_IF_FAILED(CloneAs(source.get(), &input));
    const auto raster = query<IRasterProps>(input);
    ComPtr<ISpatialReference> from;
    ComPtr<IEnvelope> extent;
    raster->get_SpatialReference(&from);
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    // Reference, extent and cell are read before the target reference is set, while they still
    // describe the source.
    double cell = shorterSide(raster.get()), height = cell, atEquator = cell;
    RETURN_IF_FAILED(raster->put_SpatialReference(target.get()));
    if (!IsValidSpatialReference(from.get()) || !IsValidSpatialReference(target.get()) || IsSameSpatialReference(from.get(), target.get()))
        return S_OK;
    // Computed without an extent, as a yardstick for the size sampled from the extent below. The
    // variable height just takes the second result of these calls.
    ProjectCellSize(atEquator, height, from.get(), target.get(), nullptr);
    const bool intoDegrees = bool(query<IGeographicCoordinateSystem>(target));
    const HRESULT status = intoDegrees ? ProjectCellSize(cell, height, from.get(), target.get(), extent.get())
                                       : ProjectCellSize2(norvCellSizeByArea, extent.get(), target.get(), cell, height);
    // If the extent hardly lies in the target's area, or its outline hardly on the Earth, sampled cell sizes are unusable: the number of
    // columns or rows is kept.
    const double keptCell = shorterSide(raster.get());
    // With a kept cell of 0.3, a sampled one of 0.05 is below 0.1 and gives way to the smaller of
    // 0.3 and atEquator. The outline is tested last because that projects 64 points.
    if (status != S_OK || cell < keptCell / 3 || (cell < atEquator && intoDegrees && isOutlineLost(extent.get(), from.get(), target.get())))
        cell = std::min(keptCell, atEquator);
    return FAILED(putSquareCells(raster.get(), cell)) ? invalid(L"SpatialReference") : S_OK;
}

HRESULT ReprojectFunction::define(RasterFunctionArguments&, IRasterInfo* info) {
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(info->get_Extent(&extent));
    return putMapExtent(info, extent.get());
}

const RegisterClass<ReprojectFunction> registration{CLSID_ReprojectFunction, L"ReprojectFunction"};

}

}
