/*
 * Draws the shapes of a feature class into a raster whose grid is given by a raster info, with a
 * numeric field or the object ID as the pixel value. define settles the pixel type and NoData and
 * loads the shapes into memory. Each read projects them to the grid's spatial reference, unless
 * the last projection still fits, and lets GDAL burn them. What is burned is the index of a shape,
 * not its value. Only after all passes does read turn indexes into values and set the mask, so
 * projectedFeatures must not change in between.
 */
#include <cmath>
#include <gdal_alg.h>
#include <gdal_priv.h>
#include <ogr_geometry.h>
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/pixels/TypedArguments.h"
#include "objects/geometry/wkb.h"
#include "os/gdalDrivers.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

class TableToRasterFunctionArguments final : public TypedArguments<TableToRasterFunctionArguments, ITableToRasterFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_TableToRasterFunctionArguments, functionId = CLSID_TableToRasterFunction;
    static constexpr ArgumentType types[] = {{L"RasterInfo", ResolveAndUpdate_ValueTypeRasterInfo}};
    HRESULT put_Table(ITable* table) override { return table ? PutValue(L"Table"_bstr, Variant(table)) : E_INVALIDARG; }
    HRESULT put_RasterInfo(IRasterInfo* info) override { return info ? PutValue(L"RasterInfo"_bstr, Variant(info)) : E_INVALIDARG; }
    // Null or empty text is accepted here, unlike in the other setters. define then uses the
    // object ID as the value.
    HRESULT put_FieldName(BSTR field) override { return PutValue(L"ValueField"_bstr, Variant(field)); }
};

// GDAL allocates these geometries and has to free them itself, as it may use another heap.
struct GeometryDeleter { void operator()(OGRGeometry* geometry) const { OGRGeometryFactory::destroyGeometry(geometry); } };

// Shapes of a table as pixels, later ones over earlier ones.
class TableToRasterFunction final : public StoredByClass<TableToRasterFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_TableToRasterFunction;
    TableToRasterFunction() { m_keyPropertySource = 0; }
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override { return guarded([&] { return read(topLeft, grid, block); }); }

protected:
    // There is no input raster to open. define takes the grid from the RasterInfo argument.
    HRESULT openInput(RasterFunctionArguments&, ComPtr<IRaster>&) override { return S_OK; }
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    // Kept in the spatial reference of the table, so that the shapes can be projected anew for
    // another grid.
    struct Feature {
        ComPtr<IGeometry> shape;
        double value;
    };
    struct ProjectedFeature {  // in the spatial reference of the last grid
        OGREnvelope box;
        std::unique_ptr<OGRGeometry, GeometryDeleter> shape;
        double value;
    };
    HRESULT load(ITable* table, IQueryFilter* filter, int32_t fieldIndex);
    HRESULT projectShapes(ISpatialReference* reference, double cellSize);
    HRESULT read(IPnt* topLeft, IRaster* grid, IPixelBlock* block);
    HRESULT burn(const WKSEnvelope& bounds, const PixelPlane& plane, std::vector<double>& cells) const;

    std::vector<Feature> features;
    std::vector<ProjectedFeature> projectedFeatures;
    ComPtr<ISpatialReference> projectedReference;
    double projectedCellSize = 0;
    bool isProjected = false;
};

HRESULT TableToRasterFunction::define(RasterFunctionArguments& values, IRasterInfo* info) {
    ComPtr<ITable> table;
    auto filter = values.object<IQueryFilter>(L"QueryFilter");
    ComPtr<IRasterInfo> grid;
    Variant text, noData;
    values.GetValue(L"Table", &table);
    values.GetValue(L"RasterInfo", &grid);
    if (!table) return invalid(L"Table");
    if (!grid) return invalid(L"RasterInfo");
    // The filter may also be given as text, which is then used as a where clause.
    if (!filter && values.GetDereferencedValue(L"QueryFilter", text.Out()) == S_OK && text.IsText()) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_QueryFilter, filter));
        RETURN_IF_FAILED(filter->put_WhereClause(text.bstrVal));
    }

    // Object IDs are burned as 32-bit integers unless the raster info names a type.
    rstPixelType type = rstPixelUnknown, fieldType = rstPixelS32;
    int32_t fieldIndex = -1;
    text.Clear();
    if (values.GetDereferencedValue(L"ValueField", text.Out()) == S_OK && text.IsText() && !text.Text().IsEmpty()) {
        ComPtr<IFields> fields;
        ComPtr<IField> valueField;
        VARTYPE variantType = VT_EMPTY;
        if (FAILED(table->FindField(text.bstrVal, &fieldIndex)) || fieldIndex < 0) return invalid(L"ValueField");
        RETURN_IF_FAILED(table->get_Fields(&fields));
        RETURN_IF_FAILED(fields->get_Field(fieldIndex, &valueField));
        RETURN_IF_FAILED(valueField->get_VarType(&variantType));
        if (fieldType = VTToPixelType(variantType); fieldType == rstPixelUnknown) return invalid(L"ValueField");
    }
    grid->get_PixelType(&type);
    // The type of the raster info comes first. Only if it is unknown does the type of the field
    // decide.
    if (type == rstPixelUnknown) type = fieldType;
    if (FAILED(Define(grid.get(), nullptr, type))) return invalid(L"RasterInfo");
    RETURN_IF_FAILED(m_helper->BindInput(nullptr));
    RETURN_IF_FAILED(info->put_PixelType(type));
    RETURN_IF_FAILED(info->put_BandCount(1));
    RETURN_IF_FAILED(RemoveColormapStatsHistograms(info));
    grid->get_NoData(noData.Out());
    // The NoData value of the grid is kept. The default of the pixel type is only a substitute.
    if (noData.IsEmpty()) GetNoDataValue(type, noData.Out());
    RETURN_IF_FAILED(info->put_NoData(noData));
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(info->get_Extent(&extent));
    RETURN_IF_FAILED(putMapExtent(info, extent.get()));
    return FAILED(load(table.get(), filter.get(), fieldIndex)) ? invalid(L"Table") : S_OK;
}

HRESULT TableToRasterFunction::load(ITable* table, IQueryFilter* filter, int32_t fieldIndex) {
    ComPtr<ICursor> rows;
    features.clear();
    // The projected shapes belong to the features that were just discarded.
    isProjected = false;
    if (!query<IFeatureClass>(table)) return E_INVALIDARG;
    RETURN_IF_FAILED(table->Search(filter, VARIANT_TRUE, &rows));
    for (ComPtr<IRow> row;;) {
        ComPtr<IGeometry> shape;
        Variant value;
        int64_t id = 0;
        RETURN_IF_FAILED(rows->NextRow(&row));
        if (!row) return S_OK;
        if (const auto feature = query<IFeature>(row)) feature->get_Shape(&shape);
        if (fieldIndex < 0) RETURN_IF_FAILED(row->get_OID(&id));
        else RETURN_IF_FAILED(row->get_Value(fieldIndex, value.Out()));
        // Rows without a shape or a numeric value are left out altogether, so they do not cover
        // earlier shapes. The order of the rows is kept, because it decides which shape lies on
        // top.
        if (shape && (fieldIndex < 0 || value.IsNumeric())) features.push_back({shape, fieldIndex < 0 ? double(id) : double(value)});
    }
}

// Straight edges become curves when they are projected. The shapes follow them to a hundredth of a cell, or to a tenth if they were
// projected for larger cells.
HRESULT TableToRasterFunction::projectShapes(ISpatialReference* reference, double cellSize) {
    // Comparing the pointers first also covers two null references.
    const bool isSameReference = projectedReference.get() == reference || IsSameSpatialReference(projectedReference.get(), reference);
    // Shapes projected for cells of size 10 are accurate to 0.1. They serve all larger cells and
    // smaller ones down to size 1, where 0.1 is a tenth of a cell. For cells of 0.5 they are
    // projected again.
    if (isProjected && isSameReference && cellSize >= projectedCellSize / 10) return S_OK;
    isProjected = false;
    projectedFeatures.clear();
    for (const auto& [shape, value] : features) {
        ComPtr<IGeometry> projectedShape = shape;
        ComPtr<ISpatialReference> from;
        shape->get_SpatialReference(&from);
        // If either reference is not valid, the coordinates are used as they are.
        if (IsValidSpatialReference(from.get()) && IsValidSpatialReference(reference) && !IsSameSpatialReference(from.get(), reference)) {
            // ProjectWith changes the shape itself, so it works on a clone. The original in
            // features is needed for the next projection.
            RETURN_IF_FAILED(CloneAs(shape.get(), &projectedShape));
            const auto projection = query<IDatumProjection>(projectedShape);
            RETURN_IF_FAILED(projection->ProjectWith(reference, norvTransformForward, nullptr, VARIANT_FALSE, 0, cellSize / 100));
        }
        const std::string bytes = ToWkb(projectedShape.get());
        // Skipped shapes leave no gap, so positions in projectedFeatures can differ from those in
        // features. The burned indexes refer to projectedFeatures.
        OGRGeometry* ogrShape = nullptr;
        if (bytes.empty() || OGRGeometryFactory::createFromWkb(bytes.data(), nullptr, &ogrShape, bytes.size()) != OGRERR_NONE || !ogrShape)
            continue;  // empty or invalid
        projectedFeatures.push_back({{}, std::unique_ptr<OGRGeometry, GeometryDeleter>(ogrShape), value});
        ogrShape->getEnvelope(&projectedFeatures.back().box);
    }
    // These are set last. After a failure above, isProjected is still false and the next read
    // starts over.
    projectedReference = reference;
    projectedCellSize = cellSize;
    isProjected = true;
    return S_OK;
}

HRESULT TableToRasterFunction::read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    const auto raster = query<IRasterProps>(grid);
    const PixelPlane plane = planeOf(block, 0);
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    WKSEnvelope box;
    double column = 0, row = 0;
    int32_t columns = 0, rows = 0;
    // Without arguments the function has not been bound yet.
    if (!m_arguments) return E_PENDING;
    if (!topLeft || !raster || !plane || !plane.mask) return E_INVALIDARG;
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(raster->get_Width(&columns));
    RETURN_IF_FAILED(raster->get_Height(&rows));
    RETURN_IF_FAILED(topLeft->QueryCoords(&column, &row));
    raster->get_SpatialReference(&reference);
    if (columns < 1 || rows < 1) return E_INVALIDARG;

    const double cellWidth = (box.xmax - box.xmin) / columns, cellHeight = (box.ymax - box.ymin) / rows;
    RETURN_IF_FAILED(projectShapes(reference.get(), std::min(cellWidth, cellHeight)));
    // Rows are counted downwards from the upper edge. With xmin 100, ymax 500 and cells of 10,
    // column 5 and row 20 give a left edge of 150 and a top of 300.
    const double left = box.xmin + column * cellWidth, top = box.ymax - row * cellHeight;
    const WKSEnvelope bounds{left, top - plane.height * cellHeight, left + plane.width * cellWidth, top};
    // NaN marks a cell without a shape, since 0 is the index of the first one. A double holds any
    // index that can occur here exactly.
    std::vector<double> cells(plane.count(), NAN);  // index of the last shape on each cell, then its value
    // If this is 0, there is a single pass without a shift. With 360, a block from 170 to 190 is
    // also burned as -190 to -170 and as 530 to 550, so a shape at -175 appears at 185.
    const double fullTurn = GetFullTurn(reference.get());
    // grids begin at any longitude, and a shape may lie at both ends
    for (int32_t shift = fullTurn ? -1 : 0; shift <= (fullTurn ? 1 : 0); ++shift)
        RETURN_IF_FAILED(burn({bounds.xmin + shift * fullTurn, bounds.ymin, bounds.xmax + shift * fullTurn, bounds.ymax}, plane, cells));
    // All pixels start as invalid, and the loop below sets the bits of those that have a value.
    std::memset(plane.mask, 0, plane.maskBytes());
    for (size_t i = 0; i < cells.size(); ++i) {
        // The index is replaced by the value of its shape. A value that is itself NaN is treated
        // like a cell without a shape: it becomes 0, as not every pixel type can hold NaN, and
        // stays masked.
        const double value = std::isnan(cells[i]) ? NAN : projectedFeatures[size_t(cells[i])].value;
        cells[i] = std::isnan(value) ? 0 : value;
        if (!std::isnan(value)) plane.mask[i / 8] |= uint8_t(0x80 >> i % 8);
    }
    return computePixels<double>(plane, [&](size_t first, size_t count, double* numbers) { std::copy_n(&cells[first], count, numbers); });
}

// Burns the indexes of the shapes, so that later ones stay above earlier ones that lie on the same cells a full turn away.
HRESULT TableToRasterFunction::burn(const WKSEnvelope& bounds, const PixelPlane& plane, std::vector<double>& cells) const {
    std::vector<OGRGeometryH> shapes;
    std::vector<double> indexes;
    // Shapes that cannot touch the block are left out to save work. The indexes still count all
    // projected shapes, so they mean the same in each pass and each block.
    for (size_t i = 0; i < projectedFeatures.size(); ++i) {
        const OGREnvelope& box = projectedFeatures[i].box;
        if (box.MinX > bounds.xmax || box.MaxX < bounds.xmin || box.MinY > bounds.ymax || box.MaxY < bounds.ymin) continue;
        shapes.push_back(OGRGeometry::ToHandle(projectedFeatures[i].shape.get()));
        indexes.push_back(double(i));
    }
    // The cells keep what earlier passes have burned.
    if (shapes.empty()) return S_OK;
    std::vector<double> result(plane.count());
    RegisterGdalDrivers();
    auto* const driver = GetGDALDriverManager()->GetDriverByName("MEM");
    const std::unique_ptr<GDALDataset> canvas(driver ? driver->Create("", plane.width, plane.height, 1, GDT_Float64, nullptr) : nullptr);
    // The origin is the upper left corner, and the cell height is negative because rows run
    // downwards while y grows upwards.
    double affine[]{bounds.xmin, (bounds.xmax - bounds.xmin) / plane.width, 0, bounds.ymax, 0, (bounds.ymin - bounds.ymax) / plane.height};
    int band = 1;
    if (!canvas || canvas->SetGeoTransform(affine) != CE_None) return E_FAIL;
    GDALRasterBand* const pixels = canvas->GetRasterBand(1);
    // The canvas starts as NaN so that untouched cells differ from index 0. GDAL burns the shapes
    // in the given order, so the highest index remains where they overlap.
    if (pixels->Fill(NAN) != CE_None
        || GDALRasterizeGeometries(canvas.get(), 1, &band, int(shapes.size()), shapes.data(), nullptr, nullptr, indexes.data(), nullptr,
                                   nullptr, nullptr)
               != CE_None
        || pixels->RasterIO(GF_Read, 0, 0, plane.width, plane.height, result.data(), plane.width, plane.height, GDT_Float64, 0, 0, nullptr)
               != CE_None)
        return E_FAIL;
    // The higher index wins, whichever pass it comes from: if an earlier pass left 7 and this one
    // gives 3, the cell keeps 7. Comparisons with NaN are false, so an untouched cell of this pass
    // does not erase an index.
    for (size_t i = 0; i < result.size(); ++i)
        if (result[i] >= cells[i] || std::isnan(cells[i])) cells[i] = result[i];
    return S_OK;
}

const RegisterClass<TableToRasterFunctionArguments> argumentsRegistration{CLSID_TableToRasterFunctionArguments,
                                                                          L"TableToRasterFunctionArguments"};
const RegisterClass<TableToRasterFunction> registration{CLSID_TableToRasterFunction, L"TableToRasterFunction"};

}

}
