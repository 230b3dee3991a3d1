/*
 * Derives one spatial reference, extent and cell size for a list of rasters that may differ in all
 * three. The spatial reference comes first, as the caller hands it to the extent and cell size
 * methods, which bring the inputs into it before they compare them. The inputs are borrowed
 * pointers, and a null one fails a call as soon as it is reached.
 */
#include "functions/base/BasicFunction.h"
#include "util/CellSizeProjection.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// Tells a null input, E_INVALIDARG, from one without raster properties, E_FAIL.
HRESULT propertiesOf(IRaster* input, ComPtr<IRasterProps>& properties) {
    if (!input) return E_INVALIDARG;
    properties = query<IRasterProps>(input);
    return properties ? S_OK : E_FAIL;
}

HRESULT extentIn(ISpatialReference* reference, IRaster* input, ComPtr<IEnvelope>& extent) {
    ComPtr<IRasterProps> properties;
    RETURN_IF_FAILED(propertiesOf(input, properties));
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    return extent ? extent->Project(reference) : E_FAIL;
}

HRESULT cellSizeOf(IRasterProps* properties, double& x, double& y) {
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(properties->MeanCellSize(&size));
    return size ? size->QueryCoords(&x, &y) : E_FAIL;
}

// Inputs without a valid spatial reference are treated as being in the target's.
HRESULT cellSizeIn(ISpatialReference* reference, IRaster* input, double& x, double& y) {
    ComPtr<IRasterProps> properties;
    ComPtr<ISpatialReference> from;
    RETURN_IF_FAILED(propertiesOf(input, properties));
    RETURN_IF_FAILED(cellSizeOf(properties.get(), x, y));
    // If this fails, the reference stays null and the cell size is used as it is.
    properties->get_SpatialReference(&from);
    if (IsValidSpatialReference(reference) && IsValidSpatialReference(from.get())) ProjectCellSize(x, y, from.get(), reference, nullptr);
    return S_OK;
}

}

HRESULT BasicFunction::ComputeSpatialReference(BaseArray<IRaster*>& inputs, ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    for (IRaster* input : inputs) {
        ComPtr<IRasterProps> properties;
        ComPtr<ISpatialReference> inputReference;
        RETURN_IF_FAILED(propertiesOf(input, properties));
        properties->get_SpatialReference(&inputReference);
        // The first valid reference wins. Inputs after it are not looked at, not even for null.
        if (IsValidSpatialReference(inputReference.get())) return inputReference.copyTo(reference);
    }
    return S_FALSE;
}

HRESULT BasicFunction::ComputeExtent(BaseArray<IRaster*>& inputs, ISpatialReference* reference, norvExtentType rule, IEnvelope** extent) {
    RETURN_IF_FAILED(answer(nullptr, extent));
    const int32_t count = inputs.Count();
    // An empty list is no error: the call succeeds without an extent.
    if (count < 1) return S_OK;
    ComPtr<IEnvelope> result;
    RETURN_IF_FAILED(extentIn(reference, inputs[rule == norvExtentLast ? count - 1 : 0], result));
    const bool usesOneInput = rule == norvExtentFirst || rule == norvExtentLast || int32_t(rule) == -1;
    for (int32_t i = 1; i < count && !usesOneInput; ++i) {
        ComPtr<IEnvelope> next;
        RETURN_IF_FAILED(extentIn(reference, inputs[i], next));
        // Unknown rules intersect too. 0 to 40 and 20 to 100 give 20 to 40, or 0 to 100 as a
        // union.
        RETURN_IF_FAILED(rule == norvExtentUnion ? result->Union(next.get()) : result->Intersect(next.get()));
    }
    return result.copyTo(extent);
}

HRESULT BasicFunction::ComputeCellsize(BaseArray<IRaster*>& inputs, ISpatialReference* reference, norvCellsizeType rule, double& x,
                                       double& y) {
    x = y = 0;
    const int32_t count = inputs.Count();
    if (count < 1) return S_OK;
    RETURN_IF_FAILED(cellSizeIn(reference, inputs[rule == norvCellsizeLast ? count - 1 : 0], x, y));
    if (rule == norvCellsizeFirst || rule == norvCellsizeLast || int32_t(rule) == -1) return S_OK;
    for (int32_t i = 1; i < count; ++i) {
        double width = 0, height = 0;
        RETURN_IF_FAILED(cellSizeIn(reference, inputs[i], width, height));
        // Width and height are compared apart, so the result may match no input: 10 by 40 and 20
        // by 30 have the smallest size 10 by 30.
        if (rule == norvCellsizeSmallest) { x = std::min(x, width); y = std::min(y, height); }
        else if (rule == norvCellsizeLargest) { x = std::max(x, width); y = std::max(y, height); }
        else if (rule == norvCellsizeMean) { x += width; y += height; }
    }
    // Until here x and y are sums: widths of 10, 20 and 15 add up to 45, and 45 / 3 is 15.
    if (rule == norvCellsizeMean && x > 0 && y > 0) { x /= count; y /= count; }
    return S_OK;
}

HRESULT BasicFunction::GetCellSize(IRasterProps* properties, double& x, double& y) const {
    return properties ? cellSizeOf(properties, x, y) : E_POINTER;
}

}
