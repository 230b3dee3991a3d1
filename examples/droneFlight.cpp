// The photographs of a drone's flight as a map: where each camera stood and looked, the heights of the ground, and all as one picture.
//     droneFlight [cell size] [photograph...]     at least three of one camera, each with much of what others show. The cell size is that
//     of the picture, in metres: droneFlight 0.1 flight/*.JPG makes cells of 10 cm. Without it they are as fine as the photographs, without
//     photographs the program makes a small flight. The results are mosaic.tif and heights.tif
#include <map>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>
#include "photogrammetry/cameras/cameras.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/network.h"
#include "sample.h"

struct Photograph {
    fs::path path;
    Point3D position;  // of the camera on the map: first as it measured that (NAN: not at all), then as all photographs tell
    std::vector<Obs> corners = {};  // places that others may show, too: in pixels of a small picture, from its middle to the right and down
    cv::Mat looks = {};  // of each corner
    ExteriorOrientation orientation = {};  // first in a frame that the photographs share, then on the map
};

struct Flight {
    std::vector<Photograph> photographs;
    cv::Size size, small;  // of the photographs, and of the small pictures in which they are compared
    InteriorOrientation camera;  // in pixels of the small pictures
    int32_t map = 0;  // its code; 0: too few photographs tell where they were taken
    double height = 0;  // of the cameras above the ground
    std::vector<Point3D> ground;  // in the same frame
};

Point3D readPosition(const ComPtr<IRasterDataset>& photograph, int32_t& map) {
    Point3D at;
    int32_t zone = 0;
    check(CameraUtil::QueryGPSLocation(need<IDataset>(photograph).get(), at.x, at.y, at.z));
    if (FAILED(CameraUtil::ComputeUTMZone(at.x, at.y, zone)) || (at.x == 0 && at.y == 0)) return {NAN, NAN, NAN};
    if (!map) map = (at.y < 0 ? 32700 : 32600) + zone;
    const auto place = makePoint(at.x, at.y, referenceOf(4326).get());
    check(place->Project(referenceOf(map).get()));
    check(place->QueryCoords(&at.x, &at.y));
    return at;
}

double readFocalLength(const ComPtr<IRasterDataset>& photograph) {  // in widths of the picture
    ComPtr<IPropertySet> metadata;
    Variant length;
    check(CameraUtil::QueryEXIFMetadata(photograph.get(), &metadata));
    metadata->GetProperty(L"EXIF_FocalLengthIn35mmFilm"_bstr, length.Out());
    return length.IsNumeric() && double(length) > 0 ? double(length) / 35 : 0.75;  // as most drones have
}

std::vector<cv::Mat> readBands(const fs::path& path, cv::Size size) {
    const auto raster = fullRaster(openRaster(path));
    const auto [columns, rows] = sizeOf(raster);
    check(need<IRasterProps>(raster)->put_PixelType(rstPixelU8));
    const auto block = readBlock(raster, 0, 0, columns, rows);
    std::vector<cv::Mat> bands(bandCountOf(raster));
    for (int i = 0; i < int(bands.size()); ++i)
        cv::resize(cv::Mat(rows, columns, CV_8U, planeOf(block.get(), i).data), bands[i], size, 0, 0, cv::INTER_AREA);
    return bands;
}

void findCorners(Photograph& photograph, cv::Size size) {
    const std::vector<cv::Mat> bands = readBands(photograph.path, size);
    const auto sift = cv::SIFT::create();
    std::vector<cv::KeyPoint> found;
    sift->detect(bands[bands.size() / 2], found);
    // The clearest of each square: woods have so many that none would be left for a road.
    constexpr int square = 80, most = 25;
    std::map<std::pair<int, int>, int> taken;
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.response > b.response; });
    std::erase_if(found, [&](const auto& corner) { return ++taken[{int(corner.pt.x) / square, int(corner.pt.y) / square}] > most; });
    sift->compute(bands[bands.size() / 2], found, photograph.looks);
    for (const auto& corner : found)
        photograph.corners.push_back({corner.pt.x - float(size.width - 1) / 2, corner.pt.y - float(size.height - 1) / 2});
    std::printf("%s: %zu corners\n", photograph.path.filename().c_str(), found.size());
}

Flight openFlight(const std::vector<fs::path>& paths) {
    Flight flight;
    for (const fs::path& path : std::set(paths.begin(), paths.end())) {  // one may be given twice
        const auto dataset = openRaster(path);
        const auto [columns, rows] = sizeOf(fullRaster(dataset));
        if (flight.photographs.empty()) flight.size = {columns, rows};
        if (flight.size != cv::Size(columns, rows)) throw std::runtime_error(path.string() + " was taken with another camera");
        const double zoom = std::min(1.0, 1200.0 / std::max(columns, rows));  // larger pictures take longer, and tell little more
        flight.small = {int(columns * zoom), int(rows * zoom)};
        flight.camera.focalLength = float(readFocalLength(dataset) * std::max(flight.small.width, flight.small.height));
        flight.photographs.push_back({path, readPosition(dataset, flight.map)});
    }
    if (flight.photographs.size() < 3) throw std::runtime_error("at least three photographs are needed");
    for (Photograph& photograph : flight.photographs) findCorners(photograph, flight.small);
    return flight;
}

// Corners that look alike, and lie as the same places do when they are seen from two points.
std::vector<cv::DMatch> compare(const Photograph& a, const Photograph& b) {
    std::vector<std::vector<cv::DMatch>> nearest;
    std::vector<cv::DMatch> alike;
    std::vector<Obs> inA, inB;
    cv::setRNGSeed(1);  // each run finds the same
    cv::FlannBasedMatcher().knnMatch(a.looks, b.looks, nearest, 2);
    for (const auto& match : nearest) {
        if (match.size() < 2 || match[0].distance > 0.7f * match[1].distance) continue;
        alike.push_back(match[0]);
        inA.push_back(a.corners[match[0].queryIdx]);
        inB.push_back(b.corners[match[0].trainIdx]);
    }
    const auto fits = std::make_unique<bool[]>(alike.size());
    FreeNetworkBuilder::FundementalRansac(inA, inB, fits.get(), 2);  // pixels
    std::erase_if(alike, [&, i = 0](const auto&) mutable { return !fits[i++]; });
    return alike;
}

using Place = std::map<int, Obs>;  // on the ground: the photographs that show it, and where

std::vector<Place> findPlaces(const std::vector<Photograph>& photographs) {
    const int count = int(photographs.size());
    std::printf("each photograph is compared with each: %d pairs\n", count * (count - 1) / 2);
    std::vector<std::vector<cv::DMatch>> common(count * count);
    cv::parallel_for_({0, count * count}, [&](const cv::Range& range) {
        for (int i = range.start; i < range.end; ++i)
            if (i / count < i % count) common[i] = compare(photographs[i / count], photographs[i % count]);
    });
    std::vector<Place> places;
    std::map<std::pair<int, int>, size_t> known;  // by photograph and corner
    for (int i = 0; i < count * count; ++i)
        for (const auto& match : common[i]) {
            const std::pair a(i / count, match.queryIdx), b(i % count, match.trainIdx);
            const size_t place = known.try_emplace(a, known.contains(b) ? known[b] : places.size()).first->second;
            known.try_emplace(b, place);
            if (place == places.size()) places.emplace_back();
            for (const auto& [photograph, corner] : {a, b}) places[place].emplace(photograph, photographs[photograph].corners[corner]);
        }
    std::stable_sort(places.begin(), places.end(), [](const Place& a, const Place& b) { return a.size() > b.size(); });
    std::printf("%zu places are in several photographs\n", places.size());
    return places;
}

Point3D pointOf(const cv::Vec3d& place) { return {place[0], place[1], place[2]}; }

// Where the rays of a place meet, in a few steps from any point of the ground. NAN: a match is wrong, or they hardly cross.
Point3D intersect(const Place& place, const std::vector<ExteriorOrientation>& orientations, const InteriorOrientation& camera, Point3D at) {
    cv::Matx33d spread;
    double error = 0, depth = 0;
    for (int step = 0; step < 10; ++step) {
        cv::Matx33d normal;
        cv::Vec3d sum;
        error = 0;
        for (const auto& [photograph, corner] : place) {
            const Projected seen = project(camera, orientations[photograph], at);
            const double right = corner.x - camera.principalX - seen.u, down = corner.y - camera.principalY - seen.v;
            const cv::Vec3d u(seen.du), v(seen.dv);
            normal += u * u.t() + v * v.t();
            sum += right * u + down * v;
            error = std::max(error, std::hypot(right, down));
            depth = toCamera(orientations[photograph], at).z;
        }
        spread = normal.inv();
        at = pointOf(cv::Vec3d(&at.x) + spread * sum);
    }
    return error < 2 && cv::trace(spread) < std::pow(depth / 50, 2) ? at : Point3D{NAN, NAN, NAN};
}

// How the cameras stood to each other. Places in two photographs alone can hide a wrong match: they count where the others don't suffice.
void orientCameras(Flight& flight, const std::vector<Place>& places) {
    const int count = int(flight.photographs.size());
    const InteriorOrientation camera = flight.camera;
    std::vector<Photograph> joined;
    RasterStatusHelper status;
    for (const auto& [fewest, core] : {std::pair(3, 10), {3, 5}, {3, 3}, {2, 10}, {2, 5}, {2, 3}}) {
        constexpr int enough = 600;  // places of a photograph: more take minutes, and tell little more
        std::vector<Obs> corners;  // in step: where, in which photograph, and which place
        std::vector<int> photographs, numbers, used(count);
        for (int i = 0; i < int(places.size()) && int(places[i].size()) >= fewest; ++i) {
            if (std::all_of(places[i].begin(), places[i].end(), [&](const auto& seen) { return used[seen.first] >= enough; })) continue;
            for (const auto& [photograph, corner] : places[i])
                corners.push_back(corner), photographs.push_back(photograph), numbers.push_back(i), ++used[photograph];
        }
        // Over flat land a bent lens looks like bent ground: it counts as straight unless much speaks against that.
        const ConfigIncrementalBuilder rules{.coreImageCount = core,  // so many must fit together before others join
                                             .focalLengthWeight = 0.003, .distortionWeight = 0.003, .distortionPrior = 1};
        FreeNetworkBuilder builder(count, int(places.size()), int(corners.size()), corners.data(), photographs.data(), numbers.data(),
                                   std::vector<int>(count), true, {camera}, count, rules);
        if (builder.BuildNetwork(nullptr, status, false) <= int(joined.size())) continue;
        joined.clear();
        std::vector<ExteriorOrientation> orientations(count);  // zeros for those that don't join: they give NAN
        for (const int i : builder.returnImageInNetwork()) {
            orientations[i] = builder.returnImages()[joined.size()];
            joined.push_back(flight.photographs[i]);
            joined.back().orientation = orientations[i];
        }
        flight.camera = builder.returnCameras()[0];
        flight.ground.clear();
        const Point3D start = builder.returnPoints().at(0);
        for (const Place& place : places) {  // now those in two photographs count, too
            const Point3D point = intersect(place, orientations, flight.camera, start);
            if (!std::isnan(point.x)) flight.ground.push_back(point);
        }
        if (double(joined.size()) > 0.9 * count) break;
    }
    if (joined.size() < 3 || flight.ground.empty()) throw std::runtime_error("the photographs have too little in common");
    std::printf("%zu of %d photographs fit together\n", joined.size(), count);
    flight.photographs = joined;
}

void putOnMap(Flight& flight) {
    const ExteriorOrientation first = flight.photographs[0].orientation;
    std::vector<Point3D> here, there;
    std::vector<double> depths;
    cv::Vec3d down;  // where the cameras look on the whole
    for (const Point3D& point : flight.ground) depths.push_back(toCamera(first, point).z);
    std::sort(depths.begin(), depths.end());
    const double depth = depths[depths.size() / 2];
    for (const Photograph& photograph : flight.photographs) {
        down += cv::Vec3d(photograph.orientation.rotation + 6) / double(flight.photographs.size());
        if (std::isnan(photograph.position.x)) continue;
        here.push_back(projectionCentre(photograph.orientation));
        there.push_back(photograph.position);
    }
    if (here.size() < 3) {
        std::puts("Too few tell where they were taken: the map begins below the first of them, as if its camera had stood 100 m high");
        here.assign(2, projectionCentre(first));
        here[1] = pointOf(cv::Vec3d(&here[0].x) + depth * cv::Vec3d(first.rotation));
        there = {{0, 0, 100}, {100, 0, 100}};
        flight.map = 0;
    }
    double scale = 1;
    cv::Matx33d turn;
    cv::Vec3d shift;
    FreeNetworkBuilder().absoluteOrientation(there, here, scale, turn.val, shift.val);
    // Cameras in a line don't tell what is level: the ground below them does.
    here.push_back(pointOf(cv::Vec3d(&here[0].x) + depth * down));
    there.push_back({there[0].x, there[0].y, there[0].z - scale * depth});
    FreeNetworkBuilder().absoluteOrientation(there, here, scale, turn.val, shift.val);

    const auto onMap = [&](const Point3D& point) { return pointOf(scale * (turn * cv::Vec3d(&point.x)) + shift); };
    for (auto& [path, at, corners, looks, orientation] : flight.photographs) {
        at = onMap(projectionCentre(orientation));
        std::copy_n((cv::Matx33d(orientation.rotation) * turn.t()).val, 9, orientation.rotation);
        setCentre(orientation, at);
        const double top = std::atan2(-orientation.rotation[3], -orientation.rotation[4]) * 180 / M_PI;
        std::printf("%s from %.1f %.1f, %.1f high, top to %.0f degrees\n", path.filename().c_str(), at.x, at.y, at.z, top);
    }
    for (Point3D& point : flight.ground) point = onMap(point);
    flight.height = scale * depth;
}

// The map in squares: each has a height, and side x side cells of the picture.
struct Squares {
    SceneGrid grid;
    int side;
    cv::Mat_<float> heights;
    Point3D middle(int row, int column) const {
        return {grid.left + (column + 0.5) * grid.cellSize, grid.bottom + (grid.rows - row - 0.5) * grid.cellSize, heights(row, column)};
    }
};

// Each height is the mean of the points around it, from as far as it takes to find some.
Squares makeHeights(const Flight& flight, double cell) {
    const double pixel = flight.height / flight.camera.focalLength, reach = pixel * std::hypot(flight.small.width, flight.small.height) / 2;
    if (!(cell > 0)) cell = pixel * flight.small.width / flight.size.width;
    const int side = std::max(1, int(flight.height / 200 / cell));
    const double square = side * cell, level = flight.photographs[0].position.z - flight.height;
    WKSEnvelope box{INFINITY, INFINITY, -INFINITY, -INFINITY};
    for (const auto& [path, at, corners, looks, orientation] : flight.photographs)
        box = {std::min(box.xmin, at.x), std::min(box.ymin, at.y), std::max(box.xmax, at.x), std::max(box.ymax, at.y)};
    box.xmin -= reach, box.ymin -= reach;
    const int columns = int((box.xmax + reach - box.xmin) / square) + 1, rows = int((box.ymax + reach - box.ymin) / square) + 1;
    cv::Mat_<float> sums(rows, columns, 0.f), counts(rows, columns, 0.f), heights(rows, columns, 0.f), sum, count;
    for (const auto& [x, y, z] : flight.ground) {
        const cv::Point at(int((x - box.xmin) / square), rows - 1 - int((y - box.ymin) / square));
        if (!cv::Rect(0, 0, columns, rows).contains(at) || std::abs(z - level) > 2 * flight.height) continue;
        sums(at) += float(z - level);
        counts(at) += 1;
    }
    for (double width = 2; width < columns + rows && cv::countNonZero(heights == 0); width *= 1.4) {
        cv::GaussianBlur(sums, sum, {}, width, width, cv::BORDER_CONSTANT);
        cv::GaussianBlur(counts, count, {}, width, width, cv::BORDER_CONSTANT);
        cv::Mat(sum / count).copyTo(heights, (heights == 0) & (count > 0.25 / (width * width)));  // about three points
    }
    cv::GaussianBlur(heights, heights, {}, 2);
    return {{columns, rows, 1, rstPixelF32, box.xmin, box.ymin, square, flight.map}, side, heights + level};
}

cv::Point2f placeIn(const Flight& flight, const Photograph& photograph, const Point3D& ground) {
    const Projected at = project(flight.camera, photograph.orientation, ground);
    return {float((at.u + flight.camera.principalX) * flight.size.width / flight.small.width + (flight.size.width - 1) / 2.0),
            float((at.v + flight.camera.principalY) * flight.size.height / flight.small.height + (flight.size.height - 1) / 2.0)};
}

// The photograph that looks straightest down on each square; -1: none shows it.
cv::Mat_<int> choosePhotographs(const Flight& flight, const Squares& map) {
    cv::Mat_<int> chosen(map.heights.size(), -1);
    const float margin = 2 * float(map.side);  // neighbours are shown, too
    const cv::Rect_<float> inside(margin, margin, float(flight.size.width) - 2 * margin, float(flight.size.height) - 2 * margin);
    chosen.forEach([&](int& best, const int* at) {
        const Point3D ground = map.middle(at[0], at[1]);
        double least = flight.height / flight.camera.focalLength * std::hypot(flight.small.width, flight.small.height);
        for (const Photograph& photograph : flight.photographs) {
            const double distance = std::hypot(ground.x - photograph.position.x, ground.y - photograph.position.y);
            if (!(distance < least) || !inside.contains(placeIn(flight, photograph, ground))) continue;
            least = distance;
            best = int(&photograph - flight.photographs.data());
        }
    });
    return chosen;
}

// Each photograph where it is the chosen one. Over a square it fades into its neighbours.
ComPtr<IRaster> makeMosaic(const Flight& flight, const Squares& map, const cv::Mat_<int>& chosen, const fs::path& path) {
    SceneGrid grid = map.grid;
    grid = {grid.columns * map.side, grid.rows * map.side, int32_t(readBands(flight.photographs[0].path, flight.small).size()), rstPixelU8,
            grid.left, grid.bottom, grid.cellSize / map.side, grid.reference};
    const auto mosaic = fullRaster(makeRaster(path, grid));
    for (int i = 0; i < int(flight.photographs.size()); ++i) {
        const cv::Mat own = chosen == i;
        const cv::Rect part = (cv::boundingRect(own) + cv::Size(2, 2) - cv::Point(1, 1)) & cv::Rect({0, 0}, chosen.size());
        if (!cv::countNonZero(own)) continue;
        cv::Mat_<cv::Point2f> places(part.size());
        places.forEach([&](cv::Point2f& place, const int* at) {
            place = placeIn(flight, flight.photographs[i], map.middle(part.y + at[0], part.x + at[1]));
        });
        cv::Mat weights, shown, picture;
        const cv::Size cells = part.size() * map.side;
        cv::resize(places, places, cells);
        cv::resize(own(part), weights, cells);
        cv::resize(chosen(part) >= 0, shown, cells);
        const std::vector<cv::Mat> bands = readBands(flight.photographs[i].path, flight.size);
        const auto block = readBlock(mosaic, part.x * map.side, part.y * map.side, cells.width, cells.height);
        for (int band = 0; band < grid.bands; ++band) {
            const PixelPlane plane = planeOf(block.get(), band);
            cv::remap(bands[band], picture, places, cv::noArray(), cv::INTER_LINEAR);
            cv::multiply(picture, weights, picture, 1 / 255.0);
            cv::Mat(cells, CV_8U, plane.data) += picture;
            for (size_t pixel = 0; pixel < plane.count(); ++pixel) plane.setValid(pixel, shown.data[pixel] == 255);
        }
        check(need<IRasterEdit>(mosaic)->Write(pixelPoint(part.x * map.side, part.y * map.side).get(), block.get()));
        std::printf("%s is in the picture\n", flight.photographs[i].path.filename().c_str());
    }
    check(need<IRasterEdit>(mosaic)->Refresh());
    return mosaic;
}

constexpr WKSPoint mark{500040, 5200020};  // white, on the sample's ground

// Two strips of four photographs, 90 m above flat land: each is a part of one picture of it, with pixels of 0.25 m.
std::vector<fs::path> makeSampleFlight(const fs::path& folder) {
    cv::Mat_<uint8_t> land(60, 80);
    cv::RNG(1).fill(land, cv::RNG::UNIFORM, 0, 200);
    cv::resize(land, land, {}, 10, 10, cv::INTER_CUBIC);
    cv::circle(land, {400, 320}, 3, 255, cv::FILLED);
    std::vector<fs::path> paths;
    for (const int i : {0, 1, 2, 3, 4, 5, 6, 7}) {
        const int left = 100 * (i % 4), top = 220 - 140 * (i / 4);
        const auto greyAt = [&](int32_t column, int32_t row, int32_t) { return land(top + row, left + column); };
        paths.push_back(folder / ("photograph" + std::to_string(i) + ".tif"));
        const auto photograph = makeScene(paths.back(), photographGrid(480, 360), greyAt);
        const auto place = makePoint(mark.x + (left + 239.5 - 400) / 4, mark.y - (top + 179.5 - 320) / 4, referenceOf(32633).get());
        WKSPoint at;
        check(place->Project(referenceOf(4326).get()));
        check(place->QueryCoords(&at.x, &at.y));
        for (const auto& [name, value] : {std::pair(L"EXIF_GPSLongitude", at.x), {L"EXIF_GPSLatitude", at.y}, {L"EXIF_GPSAltitude", 90.0}})
            check(need<IRasterKeyProperties>(photograph)->SetProperty(BString(name), Variant(String().Format(L"(%.9f)", value))));
    }
    return paths;
}

int main(int count, char** arguments) {
    try {
        const bool hasCell = count > 1 && std::string_view(arguments[1]).find_first_not_of("0123456789.") == std::string_view::npos;
        const std::vector<fs::path> paths(arguments + (hasCell ? 2 : 1), arguments + count);
        const ResultFolder results("droneFlight");
        Flight flight = openFlight(paths.empty() ? makeSampleFlight(results.path) : paths);
        orientCameras(flight, findPlaces(flight.photographs));
        putOnMap(flight);
        const Squares map = makeHeights(flight, hasCell ? numberOf(arguments[1]) : 0);
        const cv::Mat_<int> chosen = choosePhotographs(flight, map);
        makeScene(results.path / "heights.tif", map.grid,
                  [&](int32_t column, int32_t row, int32_t) { return chosen(row, column) < 0 ? NAN : map.heights(row, column); });
        const auto mosaic = makeMosaic(flight, map, chosen, results.path / "mosaic.tif");
        if (paths.empty()) {
            int32_t column = 0, row = 0;
            Variant grey;
            check(need<IRaster2>(mosaic)->MapToPixel(mark.x, mark.y, &column, &row));
            check(need<IRaster2>(mosaic)->GetPixelValue(0, column, row, grey.Out()));
            std::printf("the white mark on the ground has a grey of %.0f there\n", double(grey));
        }
        std::printf("mosaic.tif and heights.tif lie in %s\n", results.path.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "droneFlight: %s\n", error.what());
        return 1;
    }
}
