// Fixtures: images of marks, and a scanned film with a frame camera.
#pragma once
#include <cmath>
#include <filesystem>
#include "Modules/testing/testing.h"
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"

inline namespace tessarin {

namespace testing_support {

template <class Value> FiducialUtil::PixelBuffer drawImage(int32_t width, int32_t height, Value&& value) {  // value(column, row)
    FiducialUtil::PixelBuffer buffer{width, height, {}};
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column) buffer.pixels.push_back(uint32_t(value(double(column), double(row)) + 0.5));
    return buffer;
}

// The pixel value at an offset from a mark's centre: a dot, half a ring above it and an arm to the right. Rotated marks look different.
inline double markPixel(double x, double y) {
    const auto below = [](double distance) { return 1 / (1 + std::exp(distance / 0.6)); };  // a soft edge at 0
    const double radius = std::hypot(x, y), dot = below(radius - 3), ring = below(std::abs(radius - 14) - 1.5) * below(y);
    const double arm = below(std::abs(y) - 1.5) * below(7 - x) * below(x - 24);
    return 30 + 200 * std::max({dot, ring, arm});
}

// A film with a mark in each corner (and at each side's centre), slightly rotated in its scan. Micrometres on the film.
struct Film {
    int32_t columns = 2400, rows = 2300;
    double pixelSize = 100, rotation = 0.8 * M_PI / 180;
    WKSPoint middle{1211.3, 1139.8};  // the film's origin in the scan
    bool hasSides = false;

    static constexpr double reach = 105000;

    // Corners from the upper right, then sides from the right, counter-clockwise as seen in the image. quarters: the film's rotation.
    std::vector<WKSPoint> marks(int32_t quarters = 0) const {
        std::vector<WKSPoint> points;
        for (const int32_t location : {1, 3, 5, 7, 0, 2, 4, 6}) {
            if (location % 2 == 0 && !hasSides) continue;
            const double angle = (location - 2 * quarters) * M_PI_4, radius = location % 2 ? reach * M_SQRT2 : reach;
            points.push_back({radius * std::cos(angle), radius * std::sin(angle)});
        }
        return points;
    }
    WKSPoint inImage(const WKSPoint& film, int32_t quarters = 0) const {  // column and row
        const double angle = quarters * M_PI_2 + rotation;
        return {middle.x + (film.x * std::cos(angle) - film.y * std::sin(angle)) / pixelSize,
                middle.y - (film.x * std::sin(angle) + film.y * std::cos(angle)) / pixelSize};
    }

    ComPtr<IRasterDataset> scan(const std::filesystem::path& path) const {
        RasterSpec spec{.columns = columns, .rows = rows, .left = -0.5, .bottom = 0.5 - rows};
        spec.values.resize(size_t(columns) * rows);
        uint32_t noise = 1;
        for (double& value : spec.values) value = 40 + (noise = noise * 1664525 + 1013904223) / double(UINT32_MAX) * 10;
        const auto filmMarks = marks();
        for (size_t i = 0; i < filmMarks.size(); ++i) {
            const WKSPoint centre = inImage(filmMarks[i]);
            const double angle = (i % 4) * M_PI_2 + rotation, c = std::cos(angle), s = std::sin(angle);
            constexpr int32_t size = 30;
            for (int32_t row = int32_t(centre.y) - size; row <= int32_t(centre.y) + size; ++row)
                for (int32_t column = int32_t(centre.x) - size; column <= int32_t(centre.x) + size; ++column) {
                    const double x = column - centre.x, y = row - centre.y;
                    spec.values[size_t(row) * columns + column] += std::max(markPixel(x * c - y * s, x * s + y * c) - 30, 0.0) * 0.8;
                }
        }
        for (double& value : spec.values) value = std::floor(value);
        return makeFile(path, spec);
    }

    // A camera 2,500 metres above the ground, with only approximate positions of the marks.
    ComPtr<IGeodataXform> camera(int32_t quarters = 0) const {
        const auto image = create<IPointCollection>(CLSID_Multipoint), film = create<IPointCollection>(CLSID_Multipoint);
        const Film straightFilm{
            .columns = columns, .rows = rows, .pixelSize = pixelSize, .rotation = 0, .middle = {(columns - 1) / 2.0, (rows - 1) / 2.0}};
        for (const WKSPoint& mark : marks(quarters)) {
            const WKSPoint imagePoint = straightFilm.inImage(mark, quarters);
            check(image->AddPoint(makePoint(imagePoint.x, -imagePoint.y).get()));
            check(film->AddPoint(makePoint(mark.x, mark.y).get()));
        }
        const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
        check(interior->DefineFromControlPoints(image.get(), film.get(), 1));
        const auto frame = create<IFrameXform>(CLSID_FrameXform);
        const auto position = makePoint(500000, 5200000, spatialReference(32632).get());
        check(position->put_Z(3000));
        check(need<IGeodataXform>(frame)->putref_SpatialReference(spatialReference(32632).get()));
        check(frame->putref_CameraPosition(position.get()));
        check(frame->put_GroundHeight(500));
        check(frame->put_FocalLength(150000));
        check(frame->putref_InteriorOrientation(interior.get()));
        return need<IGeodataXform>(frame);
    }
};

inline std::vector<WKSPoint> pointsIn(const ComPtr<IPointCollection>& collection) {
    int32_t count = 0;
    check(collection->get_PointCount(&count));
    std::vector<WKSPoint> points(count);
    check(collection->QueryPoints(0, count, points.data()));
    return points;
}
inline ComPtr<IPointCollection> collectionOf(const std::vector<WKSPoint>& points) {
    const auto collection = create<IPointCollection>(CLSID_Multipoint);
    check(collection->SetPoints(int32_t(points.size()), points.data()));
    return collection;
}

}

}
