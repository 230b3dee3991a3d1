/*
 * Builds small rasters from a RasterSpec and turns pixels back into numbers or text that tests can
 * compare. Datasets in memory and in files take the same path: createDataset creates the dataset,
 * and writePixels fills a block for each band and writes it. Reading goes the other way, from a
 * pixel block through valuesOf to a flat list, which text can format. NaN stands for an invalid
 * pixel in both directions, while the blocks themselves keep validity in a bit mask.
 */
#include "Modules/testing/rasters.h"
#include <cmath>
#include <sstream>
#include "Modules/testing/objects.h"

inline namespace tessarin {

namespace testing_support {

namespace {

// The function wins over the list, and the list over the default pattern. With 4 columns and 3
// rows, column 3 of row 2 in band 1 is element (1 * 3 + 2) * 4 + 3 = 23 of the list, or 123 by the
// pattern. A list that is too short throws from at().
double valueAt(const RasterSpec& spec, int32_t column, int32_t row, int32_t band) {
    if (spec.value) return spec.value(column, row, band);
    if (spec.values.empty()) return column + 10.0 * row + 100.0 * band;
    return spec.values.at((size_t(band) * size_t(spec.rows) + size_t(row)) * size_t(spec.columns) + size_t(column));
}

void fill(const PixelPlane& plane, const std::function<double(int32_t, int32_t)>& value) {
    visitElementType(plane.type, [&](auto element) {
        using Element = decltype(element);
        for (int32_t row = 0; row < plane.height; ++row)
            for (int32_t column = 0; column < plane.width; ++column) {
                const size_t pixel = size_t(row) * size_t(plane.width) + size_t(column);
                const double one = value(column, row);
                // The mask starts at the highest bit of each byte: pixel 10 is bit 0x20 of byte 1.
                const uint8_t bit = uint8_t(0x80 >> pixel % 8);
                plane.mask[pixel / 8] = uint8_t(std::isnan(one) ? plane.mask[pixel / 8] & ~bit : plane.mask[pixel / 8] | bit);
                // Integers take the way through int64_t because converting a double directly to a
                // type that cannot hold it is undefined. For 8 unsigned bits, 300 becomes 44 and
                // -1 becomes 255.
                plane.as<Element>()[pixel] = std::isnan(one)                   ? Element(0)
                                             : std::is_integral_v<Element> ? Element(int64_t(one))  // large values wrap around
                                                                           : Element(one);
            }
    });
}

ComPtr<IRasterDataset> createDataset(const GUID& clsid, const String& name, const RasterSpec& spec, const wchar_t* format) {
    const auto dataset = create<IRasterDatasetInit>(clsid);
    const auto corner = makePoint(spec.left, spec.bottom);
    // Code 0 passes a null reference here, whereas spatialReference(0) would create an unknown
    // coordinate system object.
    const auto reference = spec.wkid ? spatialReference(spec.wkid) : ComPtr<ISpatialReference>();
    check(dataset->Create(nullptr, BString(name), BString(format), corner.get(), spec.columns, spec.rows, spec.cellSize,
                          spec.cellHeight > 0 ? spec.cellHeight : spec.cellSize, spec.bands, spec.type, reference.get(), VARIANT_TRUE,
                          nullptr));
    const auto result = need<IRasterDataset>(dataset);
    writePixels(result.get(), spec);
    return result;
}

std::string text(const std::vector<double>& values, int32_t width, int32_t height) {
    std::ostringstream out;
    for (size_t i = 0; i < values.size(); ++i) {
        // The test for a new band comes first, since each band also starts a row. With width 3 and
        // height 2, " / " precedes element 3 and " | " element 6.
        if (i) out << (i % (size_t(width) * size_t(height)) == 0 ? " | " : i % size_t(width) == 0 ? " / " : " ");
        if (std::isnan(values[i])) out << '.';
        else out << values[i];
    }
    return out.str();
}

std::vector<double> valuesOf(IPixelBlock* block) {
    std::vector<double> values;
    int32_t planes = 0;
    check(block->get_Planes(&planes));
    for (int32_t i = 0; i < planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        // Advances by plane.values elements per pixel, so a plane whose pixels hold several values
        // yields the first of each.
        const bool isSupported = visitElementType(plane.type, [&](auto element) {
            for (size_t pixel = 0; pixel < plane.count(); ++pixel)
                values.push_back(plane.isValid(pixel) ? double(plane.as<decltype(element)>()[pixel * size_t(plane.values)]) : NAN);
        });
        // Throws for a pixel type that cannot be visited, as the list would otherwise lack a whole
        // plane.
        if (!isSupported) throw ComError(E_NOTIMPL);
    }
    return values;
}

}

ComPtr<ISpatialReference> spatialReference(int32_t wkid) {
    if (!wkid) return create<ISpatialReference>(CLSID_UnknownCoordinateSystem);
    const auto factory = create<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment);
    ComPtr<ISpatialReference> reference;
    check(factory->CreateSpatialReference(wkid, &reference));
    return reference;
}

void writePixels(IRasterDataset* dataset, const RasterSpec& spec) {
    const auto bands = need<IRasterBandCollection>(dataset);
    const auto corner = makePnt(0, 0);
    for (int32_t i = 0; i < spec.bands; ++i) {
        ComPtr<IRasterBand> band;
        check(bands->Item(i, &band));
        // Independent of the pixels: those given as NaN are marked in the mask even if the band
        // gets no NoData value.
        if (!std::isnan(spec.noData)) check(need<IRasterProps>(band)->put_NoDataValue(Variant(spec.noData)));
        const auto block = makeBlock(1, spec.columns, spec.rows, spec.type);
        // Each band has a block of its own with a single plane, so the plane is 0 while i selects
        // the band's values.
        fill(planeOf(block.get(), 0), [&](int32_t column, int32_t row) { return valueAt(spec, column, row, i); });
        check(need<IRawPixels>(band)->Write(corner.get(), block.get()));
    }
}

ComPtr<IRasterDataset> makeDataset(const RasterSpec& spec) { return createDataset(CLSID_MemoryRasterDataset, L"memory", spec, L"MEM"); }
ComPtr<IRaster> makeRaster(const RasterSpec& spec) { return fullRaster(makeDataset(spec).get()); }

ComPtr<IRasterDataset> makeFile(const std::filesystem::path& path, const RasterSpec& spec, const wchar_t* format) {
    const auto dataset = createDataset(CLSID_GdalRasterDataset, String(path.c_str()), spec, format);
    check(need<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    return dataset;
}

ComPtr<IRasterDataset> openDataset(const std::filesystem::path& path) {
    const auto dataset = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
    check(dataset->Open(nullptr, BString(String(path.c_str()))));
    return need<IRasterDataset>(dataset);
}

ComPtr<IRaster> fullRaster(IUnknown* dataset) {
    ComPtr<IRaster> raster;
    check(need<IRasterDataset2>(dataset)->CreateFullRaster(&raster));
    return raster;
}

ComPtr<IRasterBand> bandOf(const ComPtr<IUnknown>& rasterOrDataset, int32_t index) {
    ComPtr<IRasterBand> band;
    check(need<IRasterBandCollection>(rasterOrDataset)->Item(index, &band));
    return band;
}

// A raster of 4 x 3 cells of size 1, placed with 400 and 300, gets cells of size 100.
void placeOnMap(IRasterDataset* dataset, double width, double height) {
    ComPtr<IEnvelope> image;
    const auto map = create<IEnvelope>(CLSID_Envelope);
    const auto transform = create<IPolynomialXform>(CLSID_PolynomialXform);
    check(need<IGeoDataset>(dataset)->get_Extent(&image));
    check(map->PutCoords(0, 0, width, height));
    check(transform->DefineFromEnvelopes(image.get(), map.get()));
    check(need<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(transform.get()));
}

std::vector<double> readPixels(IRaster* raster, int32_t left, int32_t top, int32_t width, int32_t height) {
    const auto props = need<IRasterProps>(raster);
    int32_t columns = 0, rows = 0;
    check(props->get_Width(&columns));
    check(props->get_Height(&rows));
    ComPtr<IPixelBlock> block;
    // Size 0 means the rest of the raster: with 4 columns and left 1, the block is 3 wide.
    check(raster->CreatePixelBlock(makePnt(width ? width : columns - left, height ? height : rows - top).get(), &block));
    check(raster->Read(makePnt(left, top).get(), block.get()));
    return valuesOf(block.get());
}

std::string pixels(IRaster* raster, int32_t left, int32_t top, int32_t width, int32_t height) {
    int32_t columns = 0, rows = 0;
    check(need<IRasterProps>(raster)->get_Width(&columns));
    check(need<IRasterProps>(raster)->get_Height(&rows));
    // Resolves size 0 just as readPixels does; with another size, the breaks between rows would
    // fall in the wrong places.
    return text(readPixels(raster, left, top, width, height), width ? width : columns - left, height ? height : rows - top);
}

std::string pixels(IUnknown* dataset) { return pixels(fullRaster(dataset).get()); }

std::string pixelsOfBlock(IPixelBlock* block) {
    int32_t width = 0, height = 0;
    check(block->get_Width(&width));
    check(block->get_Height(&height));
    return text(valuesOf(block), width, height);
}

ComPtr<IRasterColormap> redMap() {
    const auto colormap = create<IRasterColormap>(CLSID_RasterColormap);
    const SAFEARRAYBOUND bound{3, 0};
    Variant colors;
    // SafeArrayCreate zeroes the three elements, so the entries for values 0 and 2 stay 0.
    colors.parray = SafeArrayCreate(VT_I4, 1, &bound);
    colors.vt = VT_ARRAY | VT_I4;
    void* data;
    SafeArrayAccessData(colors.parray, &data);
    static_cast<uint32_t*>(data)[1] = 0xFF0000FFu;
    check(colormap->put_Colors(colors));
    return colormap;
}

// Without values, the block stays as Initialize leaves it, for callers such as writePixels that
// fill it themselves.
ComPtr<IPixelBlock> makeBlock(int32_t planes, int32_t width, int32_t height, rstPixelType type, const std::vector<double>& values) {
    const auto block = create<IPixelBlockInit>(CLSID_PixelBlock);
    check(block->Initialize(planes, width, height, type));
    for (int32_t i = 0; i < planes && !values.empty(); ++i)
        fill(planeOf(block.get(), i), [&](int32_t column, int32_t row) {
            // With planes of 3 x 2 pixels, column 2 of row 0 in plane 1 is element (1 * 2 + 0) * 3
            // + 2 = 8.
            return values.at((size_t(i) * size_t(height) + size_t(row)) * size_t(width) + size_t(column));
        });
    return need<IPixelBlock>(block);
}

ComPtr<IPnt> makePnt(double x, double y) {
    const auto point = create<IPnt>(CLSID_Pnt);
    check(point->PutCoords(x, y));
    return point;
}

std::string extentText(IEnvelope* extent) {
    if (!extent) return "none";
    double xmin, ymin, xmax, ymax;
    check(extent->QueryCoords(&xmin, &ymin, &xmax, &ymax));
    std::ostringstream out;
    // The default of 6 digits would print 1234567 as 1.23457e+06 and hide small differences
    // between map coordinates.
    out.precision(10);
    out << xmin << ' ' << ymin << ' ' << xmax << ' ' << ymax;
    return out.str();
}

}

}
