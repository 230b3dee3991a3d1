/*
 * Copies a raster in two steps: gridOf derives size, cells and origin for a new dataset, and
 * fillFromRaster writes the contents once that dataset exists. Statistics and attribute table are
 * copied only if showsWholeBands finds that the raster shows its stored bands unchanged. That test
 * builds on showsWholeGrid, which compares the raster's grid with that of its first band. noDataOf
 * serves both the copying and the comparison, so a change to its rules affects both.
 */
#include "objects/workspace/RasterSaving.h"
#include <algorithm>
#include <cmath>
#include "com/variant.h"
#include "objects/function/functionDataset.h"
#include "objects/geometry/geometry.h"
#include "objects/pixels/access.h"
#include "objects/pixels/colormap.h"
#include "objects/pixels/filters.h"
#include "objects/pixels/multidimensional.h"
#include "objects/pixels/statistics.h"
#include "objects/pixels/storageDef.h"
#include "objects/raster/band.h"
#include "objects/raster/bandCollection.h"
#include "objects/raster/editing.h"
#include "objects/raster/geodataset.h"
#include "objects/raster/raster.h"
#include "objects/table/fields.h"
#include "objects/table/table.h"
#include "objects/transform/transform.h"

inline namespace tessarin {

namespace workspaces {

// Leaves grid.name and grid.storage to the caller. When an error is returned, `grid` may already
// be partly filled.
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
    // The cell size follows from the extent: 100 to 400 in x with 30 columns gives a width of 10.
    // The test above keeps the divisors from being 0.
    grid.cellWidth = (box.xmax - box.xmin) / grid.columns;
    grid.cellHeight = (box.ymax - box.ymin) / grid.rows;
    // The reference must be settled before the corner is made, because the point receives it. A
    // definition that has no reference falls back to the raster's.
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

// The NoData value of one band. `values` is an array of such values, or one value for all bands.
Variant noDataOf(const Variant& values, int32_t band, IRasterBand* source) {
    SAFEARRAY* array = values.Array();
    if (!array) return values;
    VARTYPE type = VT_EMPTY;
    Variant element;
    SafeArrayGetVartype(array, &type);
    // An array of VARIANT delivers a complete variant. Other arrays deliver only the bare value,
    // so the type is set afterwards. For an index outside the array the element stays empty, and
    // fillFromRaster then sets no NoData value.
    if (type == VT_VARIANT) SafeArrayGetElement(array, &band, element.Out());
    else if (SUCCEEDED(SafeArrayGetElement(array, &band, &element.bytes))) element.vt = type;
    // For a band without a value, the array contains the default of its element type, which may be an ordinary pixel value.
    constexpr double defaults[] = {16, 256, 32767, 65536, 2147483647, 3.4e38f, 1.79e308};
    Variant noData;
    const auto properties = query<IRasterProps>(source);
    // The default is dropped only if the band itself reports no value: 256 becomes empty for such
    // a band, but stays 256 for a band with a NoData value of its own. The comparison is exact,
    // which is why 3.4e38f is a float; the double 3.4e38 would differ from an element of type
    // VT_R4.
    const bool hasNone = properties && SUCCEEDED(properties->get_NoDataValue(noData.Out())) && noData.IsEmpty() && element.IsNumeric()
                      && std::find(std::begin(defaults), std::end(defaults), double(element)) != std::end(defaults);
    return hasNone ? noData : element;
}

bool isSameNoData(const Variant& first, const Variant& second) {
    // Numbers are compared by value whatever their types, so that a short 255 equals a double
    // 255.0. NaN needs its own test because it is not equal to itself.
    if (!first.IsNumeric() || !second.IsNumeric()) return first == second;
    return double(first) == double(second) || (std::isnan(double(first)) && std::isnan(double(second)));
}

// False if the raster changes the pixels of its bands: by a selection of slices, a filter, or edits that are not stored yet.
bool showsStoredPixels(IRaster* raster) {
    ComPtr<IMultidimensionalDefinition> selection;
    ComPtr<IPixelFilter> filter;
    ComPtr<IEnvelope> dirtyExtent;
    // An interface that the raster lacks leaves its pointer null and so counts as no change.
    if (const auto slices = query<IMultidimensionalRaster>(raster)) slices->get_MultidimensionalDefinition(&selection);
    if (const auto pixelOperation = query<IPixelOperation>(raster)) pixelOperation->get_PixelFilter(&filter);
    if (const auto edit = query<ITransactionalRasterEdit>(raster)) edit->GetDirtyExtent(&dirtyExtent);
    return !selection && !filter && !dirtyExtent;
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
        // If the dataset has fewer bands than the raster, the copy ends here, before any pixel is
        // written.
        RETURN_IF_FAILED(targets->Item(i, &target));
        if (const Variant value = noDataOf(noData, i, source.get()); !value.IsEmpty()) query<IRasterProps>(target)->put_NoDataValue(value);
        if (source->get_RepresentationType(&representation) == S_OK) target->put_RepresentationType(representation);
    }
    RETURN_IF_FAILED(edit->WriteRaster(raster, 0.0));

    const auto raster2 = query<IRaster2>(raster);
    ComPtr<IRasterColormap> colormap;
    if (raster2 && raster2->get_Colormap(&colormap) == S_OK && colormap) RETURN_IF_FAILED(edit->AlterColormap(colormap.get()));
    if (showsWholeBands(raster)) {
        ComPtr<ITable> table;
        // raster2 cannot be null here, because showsWholeBands is false for a raster without
        // IRaster2.
        if (raster2->get_AttributeTable(&table) == S_OK && table) RETURN_IF_FAILED(edit->AlterAttributeTable(table.get()));
        for (const auto& [source, target] : bands) {
            ComPtr<IRasterStatistics> statistics;
            auto targetEdit = query<IRasterBandEdit>(target);
            // A band without statistics is skipped, but a failure to store existing ones ends the
            // copy.
            if (targetEdit && source->get_Statistics(&statistics) == S_OK && statistics)
                RETURN_IF_FAILED(targetEdit->AlterStatistics(statistics.get()));
        }
    }
    // A pyramid is computed from the pixels, so this must come after WriteRaster. Level 0, which
    // also applies without a storage definition, builds none. A dataset without IRasterPyramid3
    // gets none either, and the result is still S_OK.
    int32_t level = 0;
    rstResamplingTypes method{};
    if (storage) storage->get_PyramidLevel(&level);
    if (storage) storage->get_PyramidResamplingMethod(&method);
    auto pyramid = query<IRasterPyramid3>(dataset);
    return level != 0 && pyramid ? pyramid->BuildPyramid(level, method) : S_OK;
}

}

bool showsWholeGrid(IRaster* raster) {
    const auto raster2 = query<IRaster2>(raster);
    const auto bands = query<IRasterBandCollection>(raster);
    const auto properties = query<IRasterProps>(raster);
    ComPtr<IRasterDataset> dataset;
    ComPtr<IGeodataXform> xform;
    ComPtr<IRasterBand> firstBand;
    VARIANT_BOOL isIdentity = VARIANT_FALSE;
    if (!raster2 || !bands || !properties) return false;
    raster2->get_RasterDataset(&dataset);
    raster2->get_GeodataXform(&xform);
    bands->Item(0, &firstBand);
    // If the raster returns no transformation, isIdentity stays false and the answer is false.
    if (xform) xform->get_IsIdentity(&isIdentity);
    const auto bandProperties = query<IRasterProps>(firstBand);
    const auto geoDataset = query<IGeoDataset2>(firstBand);
    if (!dataset || !isIdentity || !bandProperties || !geoDataset) return false;

    int32_t columns = 0, rows = 0, storedColumns = 0, storedRows = 0;
    ComPtr<IEnvelope> extent, storedExtent;
    WKSEnvelope box, storedBox;
    properties->get_Width(&columns);
    properties->get_Height(&rows);
    properties->get_Extent(&extent);
    bandProperties->get_Width(&storedColumns);
    bandProperties->get_Height(&storedRows);
    geoDataset->get_NativeExtent(&storedExtent);
    if (!extent || !storedExtent || columns < 1 || rows < 1 || columns != storedColumns || rows != storedRows) return false;
    extent->QueryWKSEnvelope(&box);
    storedExtent->QueryWKSEnvelope(&storedBox);
    constexpr double tolerance = 0.01;  // of a cell
    // The extents may differ by rounding. A stored width of 300 with 30 columns has cells of 10,
    // so each edge may be off by 0.1, while a shift by a whole cell fails.
    const double x = (storedBox.xmax - storedBox.xmin) / columns * tolerance, y = (storedBox.ymax - storedBox.ymin) / rows * tolerance;
    return std::fabs(box.xmin - storedBox.xmin) <= x && std::fabs(box.xmax - storedBox.xmax) <= x
           && std::fabs(box.ymin - storedBox.ymin) <= y && std::fabs(box.ymax - storedBox.ymax) <= y;
}

bool showsWholeBands(IRaster* raster) {
    ComPtr<IRasterDataset> dataset;
    // showsWholeGrid must come first: it is false without the interfaces that are used below
    // without a test.
    if (!showsWholeGrid(raster) || !workspaces::showsStoredPixels(raster)) return false;
    query<IRaster2>(raster)->get_RasterDataset(&dataset);
    // The pixels of a function dataset are computed, not stored.
    if (query<IFunctionRasterDataset>(dataset)) return false;

    const auto properties = query<IRasterProps>(raster);
    const auto bands = query<IRasterBandCollection>(raster);
    rstPixelType type{}, storedType{};
    int32_t count = 0;
    Variant noData;
    properties->get_PixelType(&type);
    properties->get_NoDataValue(noData.Out());
    bands->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        Variant storedNoData;
        bands->Item(i, &band);
        const auto props = query<IRasterProps>(band);
        // Each band must have the raster's pixel type and NoData value. The raster's array may
        // contain 256 for a band without NoData; noDataOf makes this empty, so that the default is
        // not taken for a difference.
        if (!props || FAILED(props->get_PixelType(&storedType)) || storedType != type || FAILED(props->get_NoDataValue(storedNoData.Out()))
            || !workspaces::isSameNoData(storedNoData, workspaces::noDataOf(noData, i, band.get())))
            return false;
    }
    return true;
}

}
