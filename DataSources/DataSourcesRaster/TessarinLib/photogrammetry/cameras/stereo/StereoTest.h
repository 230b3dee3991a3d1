// Fixtures: photographs of a known surface, from a camera with known position and lens.
#pragma once
#include <cmath>
#include <functional>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

namespace testing_support {

using Surface = std::function<double(double x, double y)>;

// Random numbers from 0 to 1 at the corners of a grid, smooth between them.
inline double smoothNoise(double x, double y) {
    const auto at = [](int64_t i, int64_t j) {
        uint64_t hash = uint64_t(i) * 0x9E3779B97F4A7C15u ^ uint64_t(j) * 0xC2B2AE3D27D4EB4Fu;
        hash = (hash ^ hash >> 29) * 0xBF58476D1CE4E5B9u;
        return double((hash ^ hash >> 32) & 0xFFFF) / 65535;
    };
    const auto smooth = [](double t) { return t * t * (3 - 2 * t); };
    const double column = std::floor(x), row = std::floor(y), right = smooth(x - column), up = smooth(y - row);
    const auto i = int64_t(column), j = int64_t(row);
    return std::lerp(std::lerp(at(i, j), at(i + 1, j), right), std::lerp(at(i, j + 1), at(i + 1, j + 1), right), up);
}

// Brightness of the ground from 0 to 1, with features of the given size and, like real ground, larger ones.
inline double groundTexture(double x, double y, double size) {
    return 0.3 * smoothNoise(x / size, y / size) + 0.3 * smoothNoise((0.8 * x - 0.6 * y) / size, (0.6 * x + 0.8 * y) / size) +
           0.2 * smoothNoise(x / (4 * size), y / (4 * size)) + 0.2 * smoothNoise(x / (16 * size), y / (16 * size));
}

struct Photo {
    WKSPointZ camera;
    double ground = 0;  // the ground height of the camera's transform
    double omega = 0, phi = 0, kappa = 0;  // degrees
    double focal = 10, pixel = 0.01;  // mm
    double k1 = 0;  // of the lens, per square millimetre of film
    int32_t columns = 1500, rows = 1500;
    int32_t wkid = 0;
    double textureSize = 12;  // ground units
    rstPixelType type = rstPixelU16;
    WKSPoint corner{-0.5, 0.5};  // upper left; other values here and in cellSize are like those of a world file
    double cellSize = 1;
};

inline ComPtr<IGeodataXform> photoXform(IRasterDataset* dataset, const Photo& photo) {
    const auto centre = makePoint(photo.camera.x, photo.camera.y, spatialReference(photo.wkid).get());
    check(centre->put_Z(photo.ground));
    const auto lens = makeSet({{L"pixelsize", photo.pixel}, {L"focallength", photo.focal}, {L"k1", photo.k1}});
    const auto orientation = makeSet({{L"alt", photo.camera.z}, {L"omega", photo.omega}, {L"phi", photo.phi}, {L"kappa", photo.kappa}});
    ComPtr<IGeodataXform> xform;
    check(CameraUtil::CreateFrameXform(dataset, centre.get(), 0, lens.get(), orientation.get(), &xform));
    return xform;
}

// Renders a window of the camera's image, brightness from 0 to 1. Ground positions are interpolated between every eighth pixel.
inline std::vector<double> render(const Photo& photo, IGeodataXform* xform, const Surface& surface, int32_t left, int32_t top,
                                  int32_t width, int32_t height) {
    constexpr int32_t step = 8;
    const int32_t nodes = width / step + 2, rows = height / step + 2;
    std::vector<WKSPoint> ground;
    for (int32_t j = 0; j < rows; ++j)
        for (int32_t i = 0; i < nodes; ++i) {
            const WKSPoint imagePoint{photo.corner.x + (left + i * step + 0.5) * photo.cellSize,
                                      photo.corner.y - (top + j * step + 0.5) * photo.cellSize};
            WKSPointZ groundPoint{imagePoint.x, imagePoint.y, photo.ground};
            for (int round = 0; round < 8; ++round) {
                const double z = round ? surface(groundPoint.x, groundPoint.y) : photo.ground;
                groundPoint = {imagePoint.x, imagePoint.y, z};
                check(need<ISensorXform2>(ComPtr<IGeodataXform>(xform))->ImageToMap(1, &groundPoint));
            }
            ground.push_back({groundPoint.x, groundPoint.y});
        }
    std::vector<double> picture;
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column) {
            const WKSPoint* const a = &ground[size_t(row / step) * size_t(nodes) + size_t(column / step)], *const b = a + nodes;
            const double right = double(column % step) / step, down = double(row % step) / step;
            picture.push_back(groundTexture(std::lerp(std::lerp(a[0].x, a[1].x, right), std::lerp(b[0].x, b[1].x, right), down),
                                            std::lerp(std::lerp(a[0].y, a[1].y, right), std::lerp(b[0].y, b[1].y, right), down),
                                            photo.textureSize));
        }
    return picture;
}

inline double brightness(rstPixelType type, double intensity) { return type == rstPixelU8 ? 20 + 200 * intensity : 300 + 3000 * intensity; }

// Returns the image without georeferencing, and its transform to the ground. The image is in memory, or in a file if `path` is not empty.
inline ComPtr<IRasterDataset> takePhoto(const Photo& photo, const Surface& surface, ComPtr<IGeodataXform>& xform,
                                        const std::filesystem::path& path = {}) {
    RasterSpec spec{.columns = photo.columns, .rows = photo.rows, .type = photo.type, .left = photo.corner.x,
                    .bottom = photo.corner.y - photo.rows * photo.cellSize, .cellSize = photo.cellSize};
    xform = photoXform(makeDataset(spec).get(), photo);
    const auto picture = render(photo, xform.get(), surface, 0, 0, photo.columns, photo.rows);
    spec.value = [&](int32_t column, int32_t row, int32_t) {
        return std::round(brightness(photo.type, picture[size_t(row) * size_t(photo.columns) + size_t(column)]));
    };
    return path.empty() ? makeDataset(spec) : makeFile(path, spec);
}
inline ComPtr<IRasterDataset> takePhoto(const Photo& photo, const Surface& surface, const std::filesystem::path& path = {}) {
    ComPtr<IGeodataXform> xform;
    const auto dataset = takePhoto(photo, surface, xform, path);
    check(need<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(xform.get()));
    return dataset;
}

// A generated pair.
struct StereoScene {
    ComPtr<IRaster> sources[2], pictures[2];
    NORV::StereoPair pair;

    HRESULT build(const ComPtr<IRasterDataset>& left, const ComPtr<IRasterDataset>& right, IRaster* elevation = nullptr) {
        sources[0] = fullRaster(left.get());
        sources[1] = fullRaster(right.get());
        RETURN_IF_FAILED(pair.Create(sources[0].get(), sources[1].get(), nullptr));
        return pair.GenerateStereoRasterPair(&pictures[0], &pictures[1], nullptr, elevation);
    }
    struct Snap { HRESULT code; int32_t result; double z; };
    Snap snap(double x, double y, double z, ICancelTracker* tracker = nullptr) {
        WKSPointZ point{x, y, z};
        Snap found{S_OK, -1, 0};
        found.code = pair.SnapToSurfaceFromCorrelation(&point, &found.result, tracker, false, nullptr, nullptr);
        found.z = point.z;
        return found;
    }
};

}

}
