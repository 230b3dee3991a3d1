// Photographs without positions: what several of them show tells where each camera stood, and how the ground lies in space.
//     imageNetwork [focal-length photograph...]     at least three in a strip, each with 70 % of the one before. Cameras write the focal
//     length into their photographs as FocalLengthIn35mmFilm. The result is points.xyz
#include <map>
#include "paths/ObjectGraph.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/network.h"
#include "sample.h"

constexpr int32_t width = 300;  // tie points are found sooner in small pictures, and as many

struct TiePoints {  // the lists go in step: place, photograph and tie point of each observation
    std::vector<Obs> places;
    std::vector<int> photographs, points;
    int count = 0;
};

// The same corners of a photograph are looked for in each neighbour. Points in three photographs link them to one network.
void findTiePoints(const std::vector<ComPtr<IRaster>>& photographs, int middle, TiePoints& found) {
    const auto matcher = create<ITiePointMatcher>(CLSID_TiePointMatcher);
    check(matcher->PutParameter(L"SearchRadius"_bstr, Variant(width * 2 / 5)));
    check(matcher->PutParameter(L"MatchPointDensity"_bstr, Variant(100)));
    std::map<std::pair<double, double>, int> known;  // by the place of the corner
    const int32_t height = sizeOf(photographs[size_t(middle)]).rows;
    const auto add = [&](int photograph, const ComPtr<IPoint>& place, int point) {
        double column, minusRow;
        check(place->QueryCoords(&column, &minusRow));
        found.places.push_back({float(column - (width - 1) / 2.0), float(-minusRow - (height - 1) / 2.0)});  // from the middle
        found.photographs.push_back(photograph);
        found.points.push_back(point);
    };
    for (const int other : {middle - 1, middle + 1}) {
        if (other < 0 || other >= int(photographs.size())) continue;
        ComPtr<IArray> pairs;
        check(matcher->Match(photographs[size_t(middle)].get(), photographs[size_t(other)].get(), &pairs));
        eachElement(pairs.get(), [&](int32_t, IUnknown* pair) {
            ComPtr<IPoint> corner, match;
            std::pair<double, double> key;
            check(need<ITiePoint>(pair)->get_BandPoint(&corner));
            check(need<ITiePoint>(pair)->get_ReferencePoint(&match));
            check(corner->QueryCoords(&key.first, &key.second));
            const auto [entry, isNew] = known.try_emplace(key, found.count);
            if (isNew) add(middle, corner, found.count++);
            add(other, match, entry->second);
        });
    }
}

// Three photographs from 1000 m, 100 m apart, over hills of up to 20 m.
std::vector<fs::path> makeSampleFlight(const fs::path& folder) {
    std::vector<fs::path> paths;
    for (const int i : {0, 1, 2})
        makeScene(paths.emplace_back(folder / ("photograph" + std::to_string(i) + ".tif")), photographGrid(width, 200),
                  [&](int32_t column, int32_t row, int32_t) {
                      double x = 0, y = 0, height = 0;
                      for (int step = 0; step < 5; ++step) {  // down the ray of the pixel to the ground
                          x = 100 * i + (column - (width - 1) / 2.0) / width * (1000 - height);
                          y = (99.5 - row) / width * (1000 - height);
                          height = 20 * std::sin(x / 90) * std::cos(y / 70);
                      }
                      return 128 + 60 * std::sin(x / 5 + 3 * std::sin(y / 13)) + 60 * std::sin(y / 6 + 3 * std::sin(x / 17));
                  });
    return paths;
}

int main(int count, char** arguments) {
    try {
        const bool isSample = count == 1;
        if (!isSample && count < 5) throw std::runtime_error("a focal length and three photographs are needed");
        const double focalLength = isSample ? 36 : numberOf(arguments[1]);
        const ResultFolder results("imageNetwork");
        std::vector<ComPtr<IRaster>> photographs;
        for (const fs::path& path : isSample ? makeSampleFlight(results.path) : std::vector<fs::path>(arguments + 2, arguments + count)) {
            const auto photograph = photographs.emplace_back(fullRaster(openRaster(path)));
            const auto [columns, rows] = sizeOf(photograph);
            setSize(photograph, width, int32_t(std::lround(double(rows) * width / columns)));
        }
        TiePoints found;
        for (int i = 0; i < int(photographs.size()); ++i) findTiePoints(photographs, i, found);

        // The film is 36 mm wide. A few photographs cannot tell a bent lens from bent ground: keep it straight.
        const InteriorOrientation camera{.focalLength = float(focalLength / 36 * width)};  // in pixels
        const ConfigIncrementalBuilder rules{.distortionWeight = 1, .distortionPrior = 1};
        const std::vector<int> cameraOfEach(photographs.size());  // the first of the list
        constexpr int mostPhotographs = 4000;
        FreeNetworkBuilder builder(int(photographs.size()), found.count, int(found.places.size()), found.places.data(),
                                   found.photographs.data(), found.points.data(), cameraOfEach, true, {camera}, mostPhotographs, rules);
        RasterStatusHelper status;
        if (builder.BuildNetwork(nullptr, status, false) < 2) throw std::runtime_error("the photographs have too little in common");

        // The network has a frame and a scale of its own, with y and z downwards. Here the first camera stands at 0, the second 1 away from
        // it, and z leads up. Known positions of some cameras would lead to the map (absoluteOrientation).
        const std::vector<int> joined = builder.returnImageInNetwork();  // those that share too little with the others are left out
        const std::vector<ExteriorOrientation> orientations = builder.returnImages();
        const Point3D origin = projectionCentre(orientations[0]), second = projectionCentre(orientations[1]);
        const double unit = std::hypot(second.x - origin.x, second.y - origin.y, second.z - origin.z);
        const auto textOf = [&](const Point3D& place) {
            const double x = (place.x - origin.x) / unit, y = (origin.y - place.y) / unit, z = (origin.z - place.z) / unit;
            return String().Format(L"%.3f %.3f %.3f", x, y, z).ToUtf8();
        };
        for (size_t i = 0; i < joined.size(); ++i)
            std::printf("photograph %d from %s\n", joined[i], textOf(projectionCentre(orientations[i])).c_str());
        std::ofstream points(results.path / "points.xyz");
        for (const Point3D& point : builder.returnPoints()) points << textOf(point) << '\n';
        if (!points.flush()) throw std::runtime_error("points.xyz cannot be written");
        std::printf("%zu points of the ground in %s/points.xyz\n", builder.returnPoints().size(), results.path.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "imageNetwork: %s\n", error.what());
        return 1;
    }
}
