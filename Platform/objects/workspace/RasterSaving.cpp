#include "objects/workspace/RasterSaving.h"
#include <algorithm>
#include "com/variant.h"
#include "objects/geometry/geometry.h"
#include "objects/pixels/access.h"
#include "objects/pixels/colormap.h"
#include "objects/pixels/statistics.h"
#include "objects/pixels/storageDef.h"
#include "objects/raster/band.h"
#include "objects/raster/bandCollection.h"
#include "objects/raster/raster.h"
#include "objects/table/fields.h"
#include "objects/table/table.h"

inline namespace tessarin {

namespace workspaces {

HRESULT gridOf(IRaster* raster, IRasterDef* definition, NewRaster& grid, ComPtr<IPoint>& corner, ComPtr<ISpatialReference>& reference) {
    auto properties = query<IRasterProps>(raster);
    auto bands = query<IRasterBandCollection>(raster);
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    if (!properties || !bands) return E_INVALIDARG;
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    RETURN_IF_FAILED(properties->get_Width(&grid.columns));
    RETURN_IF_FAILED(properties->get_Height(&grid.rows));
    RETURN_IF_FAILED(properties->get_PixelType(&grid.pixelType));
    RETURN_IF_FAILED(bands->get_Count(&grid.bands));
    if (!extent || grid.columns < 1 || grid.rows < 1 || grid.bands < 1) return E_INVALIDARG;
    extent->QueryWKSEnvelope(&box);
    grid.cellWidth = (box.xmax - box.xmin) / grid.columns;
    grid.cellHeight = (box.ymax - box.ymin) / grid.rows;
    if (definition) definition->get_SpatialReference(&reference);
    if (!reference) properties->get_SpatialReference(&reference);
    corner = makePoint(box.xmin, box.ymin, reference.get());
    grid.lowerLeft = corner.get();
    grid.reference = reference.get();
    grid.format = L"ZIREZ"_bstr;
    grid.permanent = VARIANT_TRUE;
    return S_OK;
}

namespace {

// From one value for all bands, or an array with one each.
Variant noDataOf(const Variant& all, int32_t band, IRasterBand* source) {
    SAFEARRAY* array = all.Array();
    if (!array) return all;
    VARTYPE type = VT_EMPTY;
    Variant element;
    SafeArrayGetVartype(array, &type);
    if (type == VT_VARIANT) SafeArrayGetElement(array, &band, element.Out());
    else if (SUCCEEDED(SafeArrayGetElement(array, &band, &element.bytes))) element.vt = type;
    // A band without a value has the default of the array's type in its place, which may be a pixel like any other.
    constexpr double defaults[] = {16, 256, 32767, 65536, 2147483647, 3.4e38f, 1.79e308};
    Variant own;
    const auto properties = query<IRasterProps>(source);
    const bool hasNone = properties && SUCCEEDED(properties->get_NoDataValue(own.Out())) && own.IsEmpty() && element.IsNumeric()
                      && std::find(std::begin(defaults), std::end(defaults), double(element)) != std::end(defaults);
    return hasNone ? own : element;
}

// Statistics describe all pixels of a band, so they hold for a raster only while it shows them all as they are.
bool showsWholeBands(IRaster* raster) {
    auto properties = query<IRasterProps>(raster);
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> whole;
    if (auto source = query<IRaster2>(raster)) source->get_RasterDataset(&dataset);
    auto full = query<IRasterDataset2>(dataset);
    if (!properties || !full || full->CreateFullRaster(&whole) != S_OK) return false;
    auto native = query<IRasterProps>(whole);
    int32_t sizes[4] = {};
    rstPixelType types[2] = {};
    ComPtr<IEnvelope> extents[2];
    WKSEnvelope boxes[2];
    for (int i = 0; i < 2; ++i) {
        IRasterProps& one = i ? *native : *properties;
        one.get_Width(&sizes[i]);
        one.get_Height(&sizes[2 + i]);
        one.get_PixelType(&types[i]);
        if (one.get_Extent(&extents[i]) != S_OK || !extents[i]) return false;
        extents[i]->QueryWKSEnvelope(&boxes[i]);
    }
    return sizes[0] == sizes[1] && sizes[2] == sizes[3] && types[0] == types[1] && boxes[0].xmin == boxes[1].xmin
           && boxes[0].ymin == boxes[1].ymin && boxes[0].xmax == boxes[1].xmax && boxes[0].ymax == boxes[1].ymax;
}

}

HRESULT fillFromRaster(IRasterDataset* dataset, IRaster* raster, IRasterStorageDef* storage) {
    auto sources = query<IRasterBandCollection>(raster), targets = query<IRasterBandCollection>(dataset);
    auto edit = query<IRasterDatasetEdit>(dataset);
    if (!sources || !targets || !edit) return E_NOINTERFACE;
    Variant noData;
    query<IRasterProps>(raster)->get_NoDataValue(noData.Out());
    int32_t count = 0;
    sources->get_Count(&count);
    std::vector<std::pair<ComPtr<IRasterBand>, ComPtr<IRasterBand>>> bands(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) {
        auto& [source, target] = bands[i];
        rstRepresentationType representation{};
        RETURN_IF_FAILED(sources->Item(i, &source));
        RETURN_IF_FAILED(targets->Item(i, &target));
        if (const Variant value = noDataOf(noData, i, source.get()); !value.IsEmpty()) query<IRasterProps>(target)->put_NoDataValue(value);
        if (source->get_RepresentationType(&representation) == S_OK) target->put_RepresentationType(representation);
    }
    RETURN_IF_FAILED(edit->WriteRaster(raster, 0.0));

    if (auto extras = query<IRaster2>(raster)) {
        ComPtr<IRasterColormap> colormap;
        ComPtr<ITable> table;
        if (extras->get_Colormap(&colormap) == S_OK && colormap) RETURN_IF_FAILED(edit->AlterColormap(colormap.get()));
        if (extras->get_AttributeTable(&table) == S_OK && table) RETURN_IF_FAILED(edit->AlterAttributeTable(table.get()));
    }
    if (showsWholeBands(raster)) {
        for (const auto& [source, target] : bands) {
            ComPtr<IRasterStatistics> statistics;
            auto targetEdit = query<IRasterBandEdit>(target);
            if (targetEdit && source->get_Statistics(&statistics) == S_OK && statistics)
                RETURN_IF_FAILED(targetEdit->AlterStatistics(statistics.get()));
        }
    }
    int32_t level = 0;
    rstResamplingTypes method{};
    if (storage) storage->get_PyramidLevel(&level);
    if (storage) storage->get_PyramidResamplingMethod(&method);
    auto pyramid = query<IRasterPyramid3>(dataset);
    return level != 0 && pyramid ? pyramid->BuildPyramid(level, method) : S_OK;
}

}

}
