// What the examples share: rasters opened, made and saved in a line each. Take from here what your program needs.
#pragma once
#include <cmath>
#include <functional>
#include "program.h"

namespace fs = std::filesystem;

inline double numberOf(const char* text) {
    char* end = nullptr;
    const double number = std::strtod(text, &end);
    if (end == text || *end) throw std::runtime_error(std::string(text) + " is no number");
    return number;
}

inline ComPtr<ISpatialReference> referenceOf(int32_t code) {  // 4326: longitude and latitude; 32633: metres in UTM zone 33 north
    ComPtr<ISpatialReference> reference;
    check(create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)->CreateSpatialReference(code, &reference));
    return reference;
}

inline ComPtr<IWorkspace> openFolder(const fs::path& folder) {  // made when it is missing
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

// All bands of a dataset, at their own size. Its size, extent and reference can then be changed; reading and saving follow them.
template <class Dataset> ComPtr<IRaster> fullRaster(const ComPtr<Dataset>& dataset) {
    ComPtr<IRaster> raster;
    check(need<IRasterDataset2>(dataset)->CreateFullRaster(&raster));
    return raster;
}

// A dataset's pixels as they are, or what a raster shows. The format is "TIFF", "COG", "PNG", ...
template <class Source> ComPtr<IRasterDataset> save(const ComPtr<Source>& source, const fs::path& path, const wchar_t* format = L"TIFF") {
    ComPtr<IDataset> saved;
    const auto folder = openFolder(fs::absolute(path).parent_path());
    check(need<ISaveAs>(source)->SaveAs(BString(String(path.filename().c_str())), folder.get(), BString(format), &saved));
    return need<IRasterDataset>(saved);
}

// What a function makes of its "Raster": a dataset that computes its pixels when they are read, and the input of the next function.
inline ComPtr<IFunctionRasterDataset> computed(const GUID& function, std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IFunctionRasterDataset> dataset;
    check(CreateFunctionArguments(values, &arguments));
    check(CreateFunctionDataset(function, arguments.get(), nullptr, &dataset));
    return dataset;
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

// Pixels from a column and row on. Those outside the raster are missing.
inline ComPtr<IPixelBlock> readBlock(const ComPtr<IRaster>& raster, int32_t column, int32_t row, int32_t columns, int32_t rows) {
    ComPtr<IPixelBlock> block;
    check(raster->CreatePixelBlock(pixelPoint(columns, rows).get(), &block));
    check(raster->Read(pixelPoint(column, row).get(), block.get()));
    return block;
}

// Writes every pixel of a raster that fits in the memory. The function tells their values; NAN: the pixel is missing.
using PixelFunction = std::function<double(int32_t column, int32_t row, int32_t band)>;
inline void setPixels(const ComPtr<IRaster>& raster, const PixelFunction& valueAt) {
    const auto [columns, rows] = sizeOf(raster);
    int32_t bands = 0;
    ComPtr<IPixelBlock> block;
    check(need<IRasterBandCollection>(raster)->get_Count(&bands));
    check(raster->CreatePixelBlock(pixelPoint(columns, rows).get(), &block));
    for (int32_t band = 0; band < bands; ++band) {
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

// Shows a raster in the cells of another: pixels of the same column and row are the same place then.
inline void putOnGrid(const ComPtr<IRaster>& raster, const ComPtr<IRaster>& other) {
    const auto shown = need<IRasterProps>(raster), grid = need<IRasterProps>(other);
    const auto [columns, rows] = sizeOf(other);
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> extent;
    check(grid->get_SpatialReference(&reference));
    check(grid->get_Extent(&extent));
    check(shown->put_SpatialReference(reference.get()));
    check(shown->put_Extent(extent.get()));
    check(shown->put_Width(columns));
    check(shown->put_Height(rows));
}

struct SceneGrid {
    int32_t columns = 400, rows = 300, bands = 1;
    rstPixelType type = rstPixelF32;
    double left = 500000, bottom = 5200000, cellSize = 10;
    int32_t reference = 32633;  // 0: none, as photographs have
};

// A small TIFF to try things on. The function tells the value of each pixel; NAN: it is missing.
inline ComPtr<IRasterDataset> makeScene(const fs::path& path, const SceneGrid& scene, const PixelFunction& valueAt) {
    ComPtr<IRasterDataset> dataset;
    const auto folder = need<IFileRasterWorkspace>(openFolder(fs::absolute(path).parent_path()));
    const auto reference = scene.reference ? referenceOf(scene.reference) : nullptr;
    check(folder->CreateRasterDataset(BString(String(path.filename().c_str())), L"TIFF"_bstr, makePoint(scene.left, scene.bottom).get(),
                                      scene.columns, scene.rows, scene.cellSize, scene.cellSize, scene.bands, scene.type,
                                      reference.get(), VARIANT_TRUE, &dataset));
    setPixels(fullRaster(dataset), valueAt);
    return dataset;
}
