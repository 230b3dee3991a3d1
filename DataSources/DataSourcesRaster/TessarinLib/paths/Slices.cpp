#include "paths/Slices.h"

inline namespace tessarin {

namespace {

ComPtr<IUnknown> elementOf(IArray* array, int32_t index) {
    ComPtr<IUnknown> element;
    array->get_Element(index, &element);
    return element;
}

int32_t countOf(IArray* array) {
    int32_t count = 0;
    array->get_Count(&count);
    return count;
}

ComPtr<IDimensionalDefinition> itemOf(IMultidimensionalDefinition* definition, int32_t index) {
    ComPtr<IDimensionalDefinition> item;
    definition->get_Item(index, &item);
    return item;
}

// every requested range contains one of the slice's values
bool matches(IMultidimensionalDefinition* slice, IMultidimensionalDefinition* request) {
    int32_t requestCount = 0, sliceCount = 0;
    request->get_Count(&requestCount);
    slice->get_Count(&sliceCount);
    for (int32_t i = 0; i < requestCount; ++i) {
        const auto range = itemOf(request, i);
        bool found = false;
        for (int32_t k = 0; k < sliceCount && !found; ++k) {
            ComPtr<IDimensionalDefinition> intersection;
            const auto value = query<IDimensionalIntersection>(itemOf(slice, k));
            found = value && SUCCEEDED(value->Intersect(range.get(), &intersection)) && intersection;
        }
        if (!found) return false;
    }
    return true;
}

}

namespace RasterUtil {

HRESULT FilterSlices(IArray* slices, IMultidimensionalDefinition* definition, IArray** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!slices || !definition) return ComPtr<IArray>(slices).copyTo(result);
    const auto matchingSlices = createObject<IArray>(CLSID_ObjectArray);
    if (!matchingSlices) return E_FAIL;
    for (int32_t i = 0, count = countOf(slices); i < count; ++i) {
        const auto element = elementOf(slices, i);
        const auto slice = query<IMultidimensionalDefinition>(element);
        if (slice && matches(slice.get(), definition)) RETURN_IF_FAILED(matchingSlices->Add(element.get()));
    }
    return countOf(matchingSlices.get()) ? matchingSlices.copyTo(result) : S_FALSE;
}

HRESULT FilterSliceIndexes(IArray* slices, IMultidimensionalDefinition* definition, std::vector<int>& indexes) {
    indexes.clear();
    if (!slices || !definition) {
        indexes.push_back(0);
        return S_OK;
    }
    float best = 0;
    std::vector<int> leaders;  // each better than all before it: the last one comes first
    for (int32_t i = 0, count = countOf(slices); i < count; ++i) {
        const auto slice = query<IMultidimensionalSlice>(elementOf(slices, i));
        float score = 0;
        if (!slice || FAILED(slice->GetSliceScore(definition, &score)) || !(score > 0)) continue;
        if (score > best) {
            best = score;
            leaders.push_back(i);
        } else indexes.push_back(i);
    }
    indexes.insert(indexes.begin(), leaders.rbegin(), leaders.rend());
    return indexes.empty() ? S_FALSE : S_OK;
}

HRESULT AssignSliceIndex(IArray* slices) {
    if (!slices) return E_INVALIDARG;
    for (int32_t i = 0, count = countOf(slices); i < count; ++i)
        if (const auto slice = query<IMultidimensionalSlice>(elementOf(slices, i))) slice->put_SliceIndex(i);
    return S_OK;
}

HRESULT UpdateRasterInfoXform(IRasterInfo* info, IGeodataXform* xform) {
    if (!info || !xform) return E_INVALIDARG;
    int32_t columns = 0, rows = 0;
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(info->get_Columns(&columns));
    RETURN_IF_FAILED(info->get_Rows(&rows));
    RETURN_IF_FAILED(info->get_Extent(&extent));
    if (!extent || columns < 1 || rows < 1) return E_FAIL;
    RETURN_IF_FAILED(xform->TransformExtent(norvTransformForward, extent.get()));
    info->put_GeodataXform(xform);
    info->put_Extent(extent.get());
    double width = 0, height = 0;
    extent->get_Width(&width);
    extent->get_Height(&height);
    const auto cell = createObject<IPnt>(CLSID_Pnt);
    if (!cell) return E_FAIL;
    cell->PutCoords(width / columns, height / rows);
    info->put_CellSize(cell.get());
    return S_OK;
}

}

}
