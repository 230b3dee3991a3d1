// Shared by the examples: functions that open, create and save rasters in a line each. Copy what your program needs.
#pragma once
#include <cmath>
#include <fstream>
#include <random>
#include "pixelops/statistics.h"
#include "program.h"
#include "util/SpatialReferences.h"

namespace fs = std::filesystem;

// A new folder for the results of each run: results/mosaic1, then results/mosaic2. So none of your files is replaced.
struct ResultFolder {
    fs::path path;
    explicit ResultFolder(const std::string& example) {
        for (int run = 1; !fs::create_directories(path = fs::absolute("results/" + example + std::to_string(run))); ++run) {}
    }
    ~ResultFolder() { if (std::error_code ignored; std::uncaught_exceptions() > 0) fs::remove_all(path, ignored); }  // the run failed
};

inline double numberOf(const std::string& text) {
    char* end = nullptr;
    const double number = std::strtod(text.c_str(), &end);
    if (end == text.c_str() || *end) throw std::runtime_error(text + " is not a number");
    return number;
}

inline ComPtr<ISpatialReference> referenceOf(int32_t code) {  // 4326: longitude and latitude; 32633: metres in UTM zone 33 north
    ComPtr<ISpatialReference> reference;
    check(create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)->CreateSpatialReference(code, &reference));
    return reference;
}

template <class Source> ComPtr<ISpatialReference> referenceOf(const ComPtr<Source>& source) {  // of a raster or its dataset
    ComPtr<ISpatialReference> reference;
    check(need<IGeoDataset>(source)->get_SpatialReference(&reference));
    return reference;
}

inline bool isOnMap(const auto& source) { return IsValidSpatialReference(referenceOf(source).get()); }  // false for photographs

inline ComPtr<IWorkspace> openMemory() {  // for rasters and tables that need no file
    ComPtr<IWorkspace> workspace;
    check(RasterUtil::OpenRasterWorkspace(L"in_memory", &workspace));
    return workspace;
}

inline ComPtr<IWorkspace> openFolder(const fs::path& folder) {  // created if missing
    fs::create_directories(fs::absolute(folder));
    ComPtr<IWorkspace> workspace;
    check(RasterUtil::OpenRasterWorkspace(String(fs::absolute(folder).c_str()), &workspace));
    return workspace;
}

inline ComPtr<IRasterDataset> openRaster(const fs::path& path) {
    ComPtr<IRasterDataset> dataset;
    check(RasterUtil::OpenRasterDataset(String(fs::absolute(path).c_str()), &dataset));
    return dataset;
}

// All bands of a dataset at full resolution. The raster's size, extent and reference can be changed; reading and saving use them.
template <class Dataset> ComPtr<IRaster> fullRaster(const ComPtr<Dataset>& dataset) {
    ComPtr<IRaster> raster;
    check(need<IRasterDataset2>(dataset)->CreateFullRaster(&raster));
    return raster;
}

// Saves a dataset unchanged, or a raster with its settings. The format is "TIFF", "COG", "PNG", ...; norvCompressionDeflate is lossless.
template <class Source> ComPtr<IRasterDataset> save(const ComPtr<Source>& source, const fs::path& path, const wchar_t* format = L"TIFF",
                                                    norvRasterCompressionType compression = norvCompressionNone) {
    ComPtr<IRasterDataset> result;
    const auto folder = openFolder(fs::absolute(path).parent_path());
    const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(storage->put_BuildPyramids(VARIANT_FALSE));
    check(storage->put_CompressionType(compression));
    check(need<ISaveAs2>(source)->SaveAsRasterDataset(BString(String(path.filename().c_str())), folder.get(), BString(format),
                                                      storage.get(), &result));
    return result;
}

// The output of a raster function: a dataset that computes its pixels when they are read. It can be the "Raster" of the next function.
inline ComPtr<IFunctionRasterDataset> computed(const GUID& function, std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IFunctionRasterDataset> dataset;
    check(CreateFunctionArguments(values, &arguments));
    check(CreateFunctionDataset(function, arguments.get(), nullptr, &dataset));
    return dataset;
}

// Projects to another spatial reference, with square cells and nearest neighbour resampling. For smooth heights, save a fullRaster() of
// the result after put_ResampleMethod().
template <class Source> ComPtr<IFunctionRasterDataset> projected(const ComPtr<Source>& source, const ComPtr<ISpatialReference>& map) {
    return computed(CLSID_ReprojectFunction, {{L"Raster", Variant(source)}, {L"SpatialReference", Variant(map)}});
}

inline ComPtr<IPnt> pixelPoint(double column, double row) {  // a position in a raster, or the size of a block
    const auto point = create<IPnt>(CLSID_Pnt);
    check(point->PutCoords(column, row));
    return point;
}

struct RasterSize { int32_t columns = 0, rows = 0; };
inline RasterSize sizeOf(const ComPtr<IRaster>& raster) {
    RasterSize size;
    check(need<IRasterProps>(raster)->get_Width(&size.columns));
    check(need<IRasterProps>(raster)->get_Height(&size.rows));
    return size;
}

inline void setSize(const ComPtr<IRaster>& raster, int32_t columns, int32_t rows) {  // keeps the extent, and changes the cells
    check(need<IRasterProps>(raster)->put_Width(columns));
    check(need<IRasterProps>(raster)->put_Height(rows));
}

inline WKSEnvelope boxOf(const ComPtr<IRaster>& raster) {  // its extent, in its spatial reference
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    check(need<IRasterProps>(raster)->get_Extent(&extent));
    check(extent->QueryWKSEnvelope(&box));
    return box;
}

inline int32_t bandCountOf(const ComPtr<IRaster>& raster) {
    int32_t count = 0;
    check(need<IRasterBandCollection>(raster)->get_Count(&count));
    return count;
}

// Statistics of the valid pixels of a band. They are also stored with the file. The first band has the index 0.
inline auto statisticsOf(const ComPtr<IRaster>& raster, int32_t index) {
    struct { double minimum = 0, maximum = 0, mean = 0, deviation = 0; } result;
    ComPtr<IRasterBand> band;
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    check(need<IRasterBandCollection>(raster)->Item(index, &band));
    check(ComputeStatistics(band.get(), statistics.get()));
    check(statistics->get_Minimum(&result.minimum));
    check(statistics->get_Maximum(&result.maximum));
    check(statistics->get_Mean(&result.mean));
    check(statistics->get_StandardDeviation(&result.deviation));
    return result;
}

// Reads a block of pixels that begins at this column and row. Pixels outside the raster are missing.
inline ComPtr<IPixelBlock> readBlock(const ComPtr<IRaster>& raster, int32_t column, int32_t row, int32_t columns, int32_t rows) {
    ComPtr<IPixelBlock> block;
    check(raster->CreatePixelBlock(pixelPoint(columns, rows).get(), &block));
    check(raster->Read(pixelPoint(column, row).get(), block.get()));
    return block;
}

// Writes all pixels of a raster that fits in memory. valueAt(column, row, band) returns the value; NAN: the pixel is missing.
inline void setPixels(const ComPtr<IRaster>& raster, const auto& valueAt) {
    const auto [columns, rows] = sizeOf(raster);
    ComPtr<IPixelBlock> block;
    check(raster->CreatePixelBlock(pixelPoint(columns, rows).get(), &block));
    for (int32_t band = 0; band < bandCountOf(raster); ++band) {
        const PixelPlane plane = planeOf(block.get(), band);
        for (size_t pixel = 0; pixel < plane.count(); ++pixel) {
            const double value = valueAt(int32_t(pixel % size_t(columns)), int32_t(pixel / size_t(columns)), band);
            plane.setValid(pixel, !std::isnan(value));
            visitElementType(plane.type, [&](auto element) { plane.as<decltype(element)>()[pixel] = std::isnan(value) ? 0 : value; });
        }
    }
    check(need<IRasterEdit>(raster)->Write(pixelPoint(0, 0).get(), block.get()));
    check(need<IRasterEdit>(raster)->Refresh());
}

// Resamples a raster to the cells of another: pixels with the same column and row then cover the same area.
inline void putOnGrid(const ComPtr<IRaster>& raster, const ComPtr<IRaster>& gridRaster) {
    const auto [columns, rows] = sizeOf(gridRaster);
    ComPtr<IEnvelope> extent;
    check(need<IRasterProps>(gridRaster)->get_Extent(&extent));
    check(need<IRasterProps>(raster)->put_SpatialReference(referenceOf(gridRaster).get()));
    check(need<IRasterProps>(raster)->put_Extent(extent.get()));
    setSize(raster, columns, rows);
}

struct SceneGrid {
    int32_t columns = 400, rows = 300, bands = 1;
    rstPixelType type = rstPixelF32;
    double left = 500000, bottom = 5200000, cellSize = 10;
    int32_t reference = 32633;  // 0: none
};
inline SceneGrid photographGrid(int32_t columns, int32_t rows) {  // not georeferenced; the centre of its first pixel is 0, 0
    return {.columns = columns, .rows = rows, .type = rstPixelU8, .left = -0.5, .bottom = 0.5 - rows, .cellSize = 1, .reference = 0};
}

// Creates a TIFF whose pixels are all missing.
inline ComPtr<IRasterDataset> makeRaster(const fs::path& path, const SceneGrid& scene) {
    ComPtr<IRasterDataset> dataset;
    const auto folder = need<IFileRasterWorkspace>(openFolder(fs::absolute(path).parent_path()));
    const auto reference = scene.reference ? referenceOf(scene.reference) : nullptr;
    check(folder->CreateRasterDataset(BString(String(path.filename().c_str())), L"TIFF"_bstr, makePoint(scene.left, scene.bottom).get(),
                                      scene.columns, scene.rows, scene.cellSize, scene.cellSize, scene.bands, scene.type,
                                      reference.get(), VARIANT_TRUE, &dataset));
    // Missing floating-point pixels are stored as NaN, which other programs only recognise if it is the NoData value of the file.
    if (scene.type == rstPixelF32 || scene.type == rstPixelF64) check(need<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(NAN)));
    return dataset;
}

// A small TIFF to try things on, with the pixels that valueAt returns (see setPixels).
inline ComPtr<IRasterDataset> makeScene(const fs::path& path, const SceneGrid& scene, const auto& valueAt) {
    const auto dataset = makeRaster(path, scene);
    setPixels(fullRaster(dataset), valueAt);
    return dataset;
}

// Two years of temperatures to try things on, in cells of one degree: warm in July, colder towards the north, and missing over the sea in
// the west. The result is a Zarr folder, in which each array is a folder with its values and two JSON files that describe it.
inline ComPtr<IRasterDataset> makeCube(const fs::path& path) {
    const auto write = [&](const char* name, const char* chunk, const char* sizes, const char* axes, const char* unit, const auto& data) {
        fs::create_directories(path / name);
        std::ofstream(path / name / ".zarray") << R"({"zarr_format": 2, "dtype": "<f4", "order": "C", "fill_value": "NaN", )"
            << R"("filters": null, "compressor": null, "shape": [)" << sizes << R"(], "chunks": [)" << sizes << "]}";
        std::ofstream(path / name / ".zattrs") << R"({"_ARRAY_DIMENSIONS": [)" << axes << R"(], "units": ")" << unit << "\"}";
        std::ofstream(path / name / chunk).write(reinterpret_cast<const char*>(data.data()), std::streamsize(4 * data.size()));
    };
    std::vector<float> days, north, east, values;
    for (float day = 0; day < 730; ++day) days.push_back(day);
    for (float y = 54.5f; y > 35; --y) north.push_back(y);
    for (float x = 0.5f; x < 30; ++x) east.push_back(x);
    for (const float day : days)
        for (const float y : north)
            for (const float x : east) values.push_back(x < 5 ? NAN : 35.25f - y / 2 - 10 * std::cos((day - 15) / 58.1f));
    write("time", "0", "730", R"("time")", "days since 2021-01-01", days);
    write("lat", "0", "20", R"("lat")", "degrees_north", north);
    write("lon", "0", "30", R"("lon")", "degrees_east", east);
    write("temperature", "0.0.0", "730, 20, 30", R"("time", "lat", "lon")", "degC", values);
    std::ofstream(path / ".zgroup") << R"({"zarr_format": 2})";
    return openRaster(path);
}

// Eight drone photographs to try things on, in two strips 90 m above flat land, with positions as drones store them. The land consists of
// fields of 2.5 m, each 10 pixels wide. The one around 500101.25, 5199918.75 in UTM zone 33 is white.
inline std::vector<fs::path> makeFlight(const fs::path& folder) {
    std::mt19937 random(1);
    std::vector<uint32_t> greys(80 * 60);
    for (uint32_t& grey : greys) grey = random() % 200;
    greys[32 * 80 + 40] = 255;
    std::vector<fs::path> paths;
    for (int i = 0; i < 8; ++i) {
        const int left = 100 * (i % 4), top = 220 - 140 * (i / 4);
        paths.push_back(folder / ("photograph" + std::to_string(i) + ".tif"));
        const auto photograph = makeScene(paths.back(), photographGrid(480, 360), [&](int32_t column, int32_t row, int32_t) {
            return greys[(top + row) / 10 * 80 + (left + column) / 10];
        });
        const auto point = makePoint(500000 + (left + 240) / 4.0, 5200000 - (top + 180) / 4.0, referenceOf(32633).get());
        WKSPoint at;
        check(point->Project(referenceOf(4326).get()));
        check(point->QueryCoords(&at.x, &at.y));
        for (const auto& [name, value] : {std::pair(L"EXIF_GPSLongitude", at.x), {L"EXIF_GPSLatitude", at.y}, {L"EXIF_GPSAltitude", 90.0}})
            check(need<IRasterKeyProperties>(photograph)->SetProperty(BString(name), Variant(String().Format(L"(%.9f)", value))));
    }
    return paths;
}

// An empty table with these fields: numbers, strings, and geometries in degrees.
inline ComPtr<ITable> makeTable(const ComPtr<IWorkspace>& workspace, const wchar_t* name,
                                std::initializer_list<std::pair<const wchar_t*, norvFieldType>> columns) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    const auto shape = create<IGeometryDef>(CLSID_GeometryDef);
    check(shape->putref_SpatialReference(referenceOf(4326).get()));  // one for all rows, so that scenes in any reference can be compared
    for (const auto& [column, type] : columns) {
        const auto field = create<IFieldEdit>(CLSID_Field);
        check(field->put_Name(BString(column)));
        check(field->put_Type(type));
        if (type == norvFieldGeometry) check(field->putref_GeometryDef(shape.get()));
        check(fields->AddField(field.get()));
    }
    ComPtr<ITable> table;
    check(need<ITableWorkspace>(workspace)->CreateTable(BString(name), fields.get(), nullptr, nullptr, L""_bstr, &table));
    return table;
}

inline void addRow(const ComPtr<ITable>& table, std::initializer_list<Variant> values) {  // in the order of the fields
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    int32_t field = 0;  // 1 in a dBase file, which has an additional first field
    check(table->Insert(VARIANT_TRUE, &rows));
    check(table->CreateRowBuffer(&row));
    for (const Variant& value : values) check(row->put_Value(field++, value));
    check(rows->InsertRow(row.get(), nullptr));
}
