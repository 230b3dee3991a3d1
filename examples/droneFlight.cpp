// Makes a map from the photographs of a drone flight: computes the camera positions, the heights of the ground, and a mosaic.
//     droneFlight [cell size] [photograph...]     at least three photographs of one camera, which must overlap a lot. The cell size is that
//     of the mosaic, in metres: droneFlight 0.1 flight/*.JPG makes cells of 10 cm. By default it is that of the photographs on the ground.
//     Without photographs the program generates a small flight. The results are mosaic.tif and heights.tif
#include <map>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>
#include "photogrammetry/cameras/cameras.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/network.h"
#include "sample.h"

struct Photograph {
    fs::path path;
    std::vector<Obs> corners = {};  // key points, in pixels to the right of the centre of the reduced image, and below it
    std::vector<float> greys = {};  // the average around each corner
    cv::Mat descriptors = {};  // the descriptor of each corner
    cv::FlannBasedMatcher matcher = {};  // finds corners by their descriptors
    double gain = 1;  // a factor that makes the photograph as bright as the others
    ExteriorOrientation orientation = {};  // first in a local frame that the photographs share, then in map coordinates
};

struct Flight {
    std::vector<Photograph> photographs;
    cv::Size size, reducedSize;  // of the photographs, and of the reduced images used for matching
    int bands = 0;
    rstPixelType type = rstPixelU8;  // of the mosaic: bytes stay bytes, all other types become floats
    InteriorOrientation camera;  // in pixels of the reduced images
    std::vector<Point3D> ground;  // in the frame of the orientations
    int32_t reference = 0;  // EPSG code; 0: fewer than three photographs have a position
    double groundHeight = 0, height = 0;  // height of the ground, and of the cameras above it
};

std::vector<cv::Mat> readBands(const fs::path& path, cv::Size size, rstPixelType type) {  // missing pixels of floats are NaN
    const auto raster = fullRaster(openRaster(path));
    const auto [columns, rows] = sizeOf(raster);
    check(need<IRasterProps>(raster)->put_PixelType(type));
    const auto block = readBlock(raster, 0, 0, columns, rows);
    std::vector<cv::Mat> bands(bandCountOf(raster));
    for (int i = 0; i < int(bands.size()); ++i) {
        const PixelPlane plane = planeOf(block.get(), i);
        for (size_t pixel = 0; type == rstPixelF32 && pixel < plane.count(); ++pixel)
            if (!plane.isValid(pixel)) plane.as<float>()[pixel] = NAN;
        cv::resize(cv::Mat(rows, columns, type == rstPixelF32 ? CV_32F : CV_8U, plane.data), bands[i], size, 0, 0, cv::INTER_AREA);
    }
    return bands;
}

double readFocalLength(const ComPtr<IRasterDataset>& photograph) {  // relative to the longer side of the image
    ComPtr<IPropertySet> metadata;
    Variant length;
    check(CameraUtil::QueryEXIFMetadata(photograph.get(), &metadata));
    metadata->GetProperty(L"EXIF_FocalLengthIn35mmFilm"_bstr, length.Out());
    return length.IsNumeric() && double(length) > 0 ? double(length) / 35 : 0.75;  // as most drones have
}

Flight openFlight(const std::vector<fs::path>& paths) {
    Flight flight;
    for (const fs::path& path : std::set(paths.begin(), paths.end())) {  // a path may be given twice
        const auto dataset = openRaster(path);
        const auto raster = fullRaster(dataset);
        const auto [columns, rows] = sizeOf(raster);
        if (flight.photographs.empty()) {
            const double zoom = std::min(1.0, 1200.0 / std::max(columns, rows));  // larger images take longer, and add little
            flight.size = {columns, rows};
            flight.reducedSize = {int(columns * zoom), int(rows * zoom)};
            flight.bands = bandCountOf(raster);
            flight.camera.focalLength = float(readFocalLength(dataset) * zoom * std::max(columns, rows));
        }
        rstPixelType type = rstPixelUnknown;
        check(need<IRasterProps>(raster)->get_PixelType(&type));
        if (type != rstPixelU8) flight.type = rstPixelF32;
        if (flight.size != cv::Size(columns, rows) || flight.bands != bandCountOf(raster))
            throw std::runtime_error(path.string() + " has another size or number of bands");
        flight.photographs.push_back({path});
    }
    if (flight.photographs.size() < 3) throw std::runtime_error("at least three photographs are needed");
    return flight;
}

// For corner detection, which needs bytes. The contrast ignores the darkest and the brightest 5 %: one glint would make the rest black.
cv::Mat toBytes(cv::Mat& band) {  // sets its missing pixels to the median
    std::vector<float> greys{0};
    std::copy_if(band.begin<float>(), band.end<float>(), std::back_inserter(greys), [](float grey) { return !std::isnan(grey); });
    std::sort(greys.begin(), greys.end());
    const double darkest = greys[greys.size() / 20], brightest = greys[greys.size() * 19 / 20], scale = 200 / (brightest - darkest);
    cv::patchNaNs(band, greys[greys.size() / 2]);
    cv::Mat bytes;
    band.convertTo(bytes, CV_8U, scale, 25 - scale * darkest);
    return bytes;
}

void findCorners(Photograph& photograph, const Flight& flight) {
    cv::Mat band = readBands(photograph.path, flight.reducedSize, flight.type)[0], greys;
    const cv::Mat image = flight.type == rstPixelU8 ? band : toBytes(band);
    cv::boxFilter(band, greys, CV_32F, {61, 61});
    const auto sift = cv::SIFT::create();
    std::vector<cv::KeyPoint> corners;
    sift->detect(image, corners);
    // Only the strongest corners of each square: otherwise forests, which have very many, would leave none for a road.
    constexpr int square = 80, limit = 25;
    std::map<std::pair<int, int>, int> counts;
    std::sort(corners.begin(), corners.end(), [](const auto& a, const auto& b) { return a.response > b.response; });
    std::erase_if(corners, [&](const auto& corner) { return ++counts[{int(corner.pt.x) / square, int(corner.pt.y) / square}] > limit; });
    sift->compute(image, corners, photograph.descriptors);
    for (const auto& corner : corners) {
        photograph.corners.push_back({corner.pt.x - float(image.cols - 1) / 2, corner.pt.y - float(image.rows - 1) / 2});
        photograph.greys.push_back(greys.at<float>(corner.pt));
    }
    std::printf("%s: %zu corners\n", photograph.path.filename().c_str(), corners.size());
    if (corners.empty()) return;
    cv::setRNGSeed(1);  // for reproducible results
    photograph.matcher.add(photograph.descriptors);
    photograph.matcher.train();
}

// Corners with similar descriptors, whose positions fit the epipolar geometry of the two photographs.
std::vector<cv::DMatch> compare(const Photograph& a, Photograph& b) {
    std::vector<std::vector<cv::DMatch>> nearest;
    std::vector<cv::DMatch> matches;
    std::vector<Obs> inA, inB;
    b.matcher.knnMatch(a.descriptors, nearest, 2);
    for (const auto& match : nearest) {
        if (match.size() < 2 || match[0].distance > 0.7f * match[1].distance) continue;
        matches.push_back(match[0]);
        inA.push_back(a.corners[match[0].queryIdx]);
        inB.push_back(b.corners[match[0].trainIdx]);
    }
    const auto isInlier = std::make_unique<bool[]>(matches.size());
    FreeNetworkBuilder::FundementalRansac(inA, inB, isInlier.get(), 2);  // pixels
    std::erase_if(matches, [&, i = 0](const auto&) mutable { return !isInlier[i++]; });
    return matches;
}

using TiePoint = std::map<int, int>;  // a ground point: the photographs that show it, and the index of its corner in each

std::vector<TiePoint> findTiePoints(std::vector<Photograph>& photographs) {
    std::vector<TiePoint> points;
    std::map<std::pair<int, int>, size_t> indexes;  // by photograph and corner
    for (int a = 0; a < int(photographs.size()); ++a) {
        std::vector<std::vector<cv::DMatch>> matches(a);
        cv::parallel_for_({0, a}, [&](const cv::Range& range) {
            for (int b = range.start; b < range.end; ++b) matches[b] = compare(photographs[a], photographs[b]);
        });
        for (int b = 0; b < a; ++b)
            for (const auto& match : matches[b]) {
                const std::pair inA(a, match.queryIdx), inB(b, match.trainIdx);
                const size_t index = indexes.try_emplace(inB, indexes.contains(inA) ? indexes[inA] : points.size()).first->second;
                indexes.try_emplace(inA, index);
                points.resize(std::max(points.size(), index + 1));
                points[index].insert({inA, inB});
            }
        std::printf("%s was compared with the previous photographs: %zu tie points so far\n",
                    photographs[a].path.filename().c_str(), points.size());
    }
    std::stable_sort(points.begin(), points.end(), [](const TiePoint& a, const TiePoint& b) { return a.size() > b.size(); });
    return points;
}

// Clouds and exposures change: with these gains, photographs show the same places with about the same brightness. Fewer iterations would
// leave seams. More would make long flights dark at one end: with the sun behind the camera, the ground is brighter, which accumulates.
void findGains(std::vector<Photograph>& photographs, const std::vector<TiePoint>& points) {
    const int count = int(photographs.size());
    cv::Mat_<double> greySums = cv::Mat_<double>::eye(count, count);  // greys of photograph `row`, summed over points shared with `column`
    for (const TiePoint& point : points)
        for (const auto& [row, corner] : point) {
            const double grey = photographs[row].greys[corner];
            if (grey < 0) return;  // temperatures in degrees, which no gain makes equal
            for (const auto& [column, otherCorner] : point) greySums(row, column) += grey;
        }
    cv::Mat_<double> gains(count, 1, 1.0), sums;
    cv::reduce(greySums, sums, 1, cv::REDUCE_SUM);
    for (int round = 0; round < 10; ++round) gains = greySums.t() * gains / sums;
    for (int i = 0; i < count; ++i) photographs[i].gain = gains(i);
}

Point3D pointOf(const cv::Vec3d& coordinates) { return {coordinates[0], coordinates[1], coordinates[2]}; }

// Computes how the cameras were oriented relative to each other, and the ground points below them.
void orientCameras(Flight& flight, const std::vector<TiePoint>& points) {
    const int count = int(flight.photographs.size());
    FreeNetworkBuilder best;
    RasterStatusHelper status;
    for (const int minImages : {3, 2}) {  // points in only two photographs can hide wrong matches: used only if there are too few others
        constexpr int limit = 600;  // points per photograph: more take minutes, and add little
        std::vector<Obs> corners;  // parallel lists: position in the image, photograph, and ground point
        std::vector<int> photographs, pointIndexes, counts(count);
        for (int i = 0; i < int(points.size()) && int(points[i].size()) >= minImages; ++i) {
            if (std::all_of(points[i].begin(), points[i].end(), [&](const auto& entry) { return counts[entry.first] >= limit; })) continue;
            for (const auto& [photograph, corner] : points[i]) {
                corners.push_back(flight.photographs[photograph].corners[corner]);
                photographs.push_back(photograph);
                pointIndexes.push_back(i);
                ++counts[photograph];
            }
        }
        // Over flat land, lens distortion looks like curved ground: it is kept near zero unless there is strong evidence for it.
        const ConfigIncrementalBuilder config{.maxResidual = 5, .coreImageCount = 3,  // for reduced images and short flights
                                              .focalLengthWeight = 0.1, .distortionWeight = 0.1, .distortionPrior = 1};
        FreeNetworkBuilder builder(count, int(points.size()), int(corners.size()), corners.data(), photographs.data(), pointIndexes.data(),
                                   std::vector<int>(count), true, {flight.camera}, count, config);
        const int orientedCount = builder.BuildNetwork(nullptr, status, false);
        if (int(builder.returnPoints().size()) < 20 * orientedCount) continue;  // so few points may fit by chance
        if (orientedCount > int(best.returnImageInNetwork().size())) best = builder;
        if (best.returnImageInNetwork().size() > 0.9 * count) break;
    }
    const std::vector<int> imageIndexes = best.returnImageInNetwork();
    const std::vector<ExteriorOrientation> orientations = best.returnImages();
    if (imageIndexes.empty()) throw std::runtime_error("the photographs have too little in common");
    std::printf("%zu of %d photographs were oriented\n", imageIndexes.size(), count);
    flight.camera = best.returnCameras()[0];
    for (size_t i = 0; i < imageIndexes.size(); ++i) flight.photographs[imageIndexes[i]].orientation = orientations[i];
    flight.ground = best.returnPoints();
    std::erase_if(flight.photographs, [](const Photograph& photograph) { return photograph.orientation.rotation[8] == 0; });
}

Point3D readPosition(const fs::path& photograph, int32_t& code) {  // in map coordinates, or NAN; the first position determines the UTM zone
    Point3D position;
    int32_t zone = 0;
    check(CameraUtil::QueryGPSLocation(need<IDataset>(openRaster(photograph)).get(), position.x, position.y, position.z));
    if (FAILED(CameraUtil::ComputeUTMZone(position.x, position.y, zone)) || (position.x == 0 && position.y == 0)) return {NAN, NAN, NAN};
    if (!code) code = (position.y < 0 ? 32700 : 32600) + zone;
    const auto point = makePoint(position.x, position.y, referenceOf(4326).get());
    check(point->Project(referenceOf(code).get()));
    check(point->QueryCoords(&position.x, &position.y));
    return position;
}

// The perpendicular from a point to the plane of the ground. Single points may be far off: the farthest 5 % are ignored.
cv::Vec3d findGround(std::vector<Point3D>& ground, const cv::Vec3d& from) {
    const auto distance = [&](const Point3D& point) { return cv::norm(cv::Vec3d(&point.x) - from); };
    const int pointCount = int(ground.size()) * 19 / 20;
    std::nth_element(ground.begin(), ground.begin() + pointCount, ground.end(),
                     [&](const Point3D& a, const Point3D& b) { return distance(a) < distance(b); });
    const cv::PCA plane(cv::Mat(pointCount, 3, CV_64F, ground.data()), cv::noArray(), cv::PCA::DATA_AS_ROW);
    const cv::Vec3d normal(plane.eigenvectors.ptr<double>(2));
    return normal.dot(cv::Vec3d(plane.mean.ptr<double>()) - from) * normal;
}

void putOnMap(Flight& flight) {
    std::vector<Point3D> localPoints, mapPoints;
    cv::Vec3d middle, down;  // the centre of the cameras, and their mean viewing direction
    for (const Photograph& photograph : flight.photographs) {
        const Point3D centre = projectionCentre(photograph.orientation), position = readPosition(photograph.path, flight.reference);
        middle += cv::Vec3d(&centre.x) / double(flight.photographs.size());
        down += cv::Vec3d(photograph.orientation.rotation + 6) / double(flight.photographs.size());
        if (std::isnan(position.x)) continue;
        localPoints.push_back(centre);
        mapPoints.push_back(position);
    }
    const cv::Vec3d toGround = findGround(flight.ground, middle);
    const double depth = cv::norm(toGround);
    if (localPoints.size() < 3) {
        std::puts("Too few photographs have a position: the map has local coordinates and assumes a flight height of 100 m");
        const cv::Vec3d right = cv::normalize(cv::Vec3d(flight.photographs[0].orientation.rotation + 3).cross(toGround));
        localPoints = {pointOf(middle), pointOf(middle + depth * right)};
        mapPoints = {{0, 0, 100}, {100, 0, 100}};
        down = toGround / depth;
        flight.reference = 0;
    }
    double scale = 1;
    cv::Matx33d rotation;
    cv::Vec3d shift;
    const auto toMap = [&](const Point3D& point) { return scale * (rotation * cv::Vec3d(&point.x)) + shift; };
    // Recorded positions are accurate to a few metres: those farther off are ignored, as long as most remain.
    for (const size_t minCount = localPoints.size() / 2 + 1;;) {
        FreeNetworkBuilder().absoluteOrientation(mapPoints, localPoints, scale, rotation.val, shift.val);
        std::vector<double> errors;
        for (size_t i = 0; i < localPoints.size(); ++i) errors.push_back(cv::norm(toMap(localPoints[i]) - cv::Vec3d(&mapPoints[i].x)));
        const auto worst = std::max_element(errors.begin(), errors.end()) - errors.begin();
        if (errors[worst] < 10 || localPoints.size() <= minCount) break;
        localPoints.erase(localPoints.begin() + worst);
        mapPoints.erase(mapPoints.begin() + worst);
    }
    // Cameras in a line don't determine the rotation about it: one more point, down on the ground, does.
    const cv::Vec3d mapCentre = toMap(pointOf(middle));
    flight.height = scale * depth;
    flight.groundHeight = mapCentre[2] - flight.height;
    localPoints.push_back(pointOf(middle + depth * down));
    mapPoints.push_back({mapCentre[0], mapCentre[1], flight.groundHeight});
    FreeNetworkBuilder().absoluteOrientation(mapPoints, localPoints, scale, rotation.val, shift.val);

    for (Photograph& photograph : flight.photographs) {
        ExteriorOrientation& orientation = photograph.orientation;
        const Point3D position = pointOf(toMap(projectionCentre(orientation)));
        std::copy_n((cv::Matx33d(orientation.rotation) * rotation.t()).val, 9, orientation.rotation);
        setCentre(orientation, position);
        std::printf("%s: camera at %.1f %.1f, height %.1f\n", photograph.path.filename().c_str(), position.x, position.y, position.z);
    }
    for (Point3D& point : flight.ground) point = pointOf(toMap(point));
}

double pixelSizeOf(const Flight& flight) {  // of the photographs, on the ground
    return flight.height / flight.camera.focalLength * flight.reducedSize.width / flight.size.width;
}

// The map in squares: the ground point at the centre of each, and side x side cells of the mosaic.
struct Squares {
    SceneGrid grid;
    int side;
    cv::Mat_<cv::Vec3d> centres;
};

Squares makeHeights(const Flight& flight, double cell) {
    // relative to the camera height
    const double width = std::hypot(flight.reducedSize.width, flight.reducedSize.height) / flight.camera.focalLength;
    cv::Rect2d box;
    for (const Photograph& photograph : flight.photographs) {
        const Point3D at = projectionCentre(photograph.orientation);
        const double height = at.z - flight.groundHeight;
        const cv::Vec3d view(photograph.orientation.rotation + 6);
        box |= cv::Rect2d(at.x + height * (view[0] - width / 2), at.y + height * (view[1] - width / 2), height * width, height * width);
    }
    const int side = std::max(1, int(flight.height / 100 / cell));
    const double square = side * cell;
    const SceneGrid grid{int(box.width / square) + 1, int(box.height / square) + 1, 1, rstPixelF32, box.x, box.y, square, flight.reference};
    cv::Mat_<cv::Vec3d> centres(grid.rows, grid.columns);
    centres.forEach([&](cv::Vec3d& centre, const int* at) {
        const double east = box.x + (at[1] + 0.5) * square, north = box.y + (grid.rows - at[0] - 0.5) * square;
        const auto distance = [&](const Point3D& point) { return std::hypot(point.x - east, point.y - north); };
        std::vector<Point3D> nearest(9);  // the median of their heights is used: single points may be wrong
        std::partial_sort_copy(flight.ground.begin(), flight.ground.end(), nearest.begin(), nearest.end(),
                               [&](const Point3D& a, const Point3D& b) { return distance(a) < distance(b); });
        std::nth_element(nearest.begin(), nearest.begin() + 4, nearest.end(), [](const Point3D& a, const Point3D& b) { return a.z < b.z; });
        centre = {east, north, nearest[4].z};
    });
    const int blur = 2 * int(flight.height / 15 / square) + 1;  // in squares; without blurring, straight roads get kinks
    cv::Mat heights;
    cv::extractChannel(centres, heights, 2);
    // Roofs would distort the roads next to them. Unlike hills they rise more than 0.6 m per metre from their edges to their centre.
    for (int width = 3; width * square < 0.4 * flight.height; width += 2) {
        cv::Mat ground;
        cv::morphologyEx(heights, ground, cv::MORPH_OPEN, cv::Mat::ones(width, width, CV_8U));
        ground.copyTo(heights, heights - ground > 0.6 * width / 2 * square);
    }
    cv::blur(heights, heights, {blur, blur});
    cv::insertChannel(heights, centres, 2);
    return {grid, side, centres};
}

cv::Point2f positionIn(const Flight& flight, const Photograph& photograph, const Point3D& ground, cv::Size size) {
    const ProjectedPoint at = project(flight.camera, photograph.orientation, ground);
    return {float((at.u + flight.camera.principalX) * size.width / flight.reducedSize.width + (size.width - 1) / 2.0),
            float((at.v + flight.camera.principalY) * size.height / flight.reducedSize.height + (size.height - 1) / 2.0)};
}

double angleTo(const CameraPoint& point) { return std::atan2(std::hypot(point.x, point.y), point.z); }  // from the z axis, in radians

// Fills each cell from the photograph that shows it most vertically and centrally. Squares that no photograph shows lose their height.
ComPtr<IRaster> makeMosaic(const Flight& flight, Squares& map, const fs::path& path) {
    const SceneGrid grid{map.grid.columns * map.side, map.grid.rows * map.side, flight.bands, flight.type,
                         map.grid.left, map.grid.bottom, map.grid.cellSize / map.side, flight.reference};
    const auto mosaic = fullRaster(makeRaster(path, grid));
    const double zoom = std::min(1.0, pixelSizeOf(flight) / grid.cellSize);  // photographs are read at the mosaic's resolution at most
    const cv::Size size(int(std::ceil(flight.size.width * zoom)), int(std::ceil(flight.size.height * zoom)));
    const float margin = 0.015f * float(size.width);  // only centres are tested, but whole squares are copied
    const cv::Rect2f imageArea(margin, margin, float(size.width) - 2 * margin, float(size.height) - 2 * margin);
    constexpr double maxAngle = 1;  // points farther from the axis would be mapped back into the image by the distortion polynomial
    cv::Mat_<double> angles(map.centres.size(), maxAngle);  // of the best photograph so far
    for (const Photograph& photograph : flight.photographs) {
        const Point3D camera = projectionCentre(photograph.orientation);
        const std::vector<cv::Mat> bands = readBands(photograph.path, size, rstPixelF32);
        const cv::Mat validPixels = bands[0] == bands[0];  // NaN, a missing pixel, differs from itself
        cv::Mat_<cv::Point2f> positions(angles.size());
        cv::Mat_<uint8_t> selection(angles.size(), uint8_t(0));
        positions.forEach([&](cv::Point2f& position, const int* at) {
            const Point3D ground = pointOf(map.centres(at));
            const double angle = std::max(angleTo(toCamera(photograph.orientation, ground)),
                                          angleTo({ground.x - camera.x, ground.y - camera.y, camera.z - ground.z}));
            position = positionIn(flight, photograph, ground, size);
            if (angle >= angles(at) || !imageArea.contains(position) || !validPixels.at<uint8_t>(position)) return;
            angles(at) = angle;
            selection(at) = 255;
        });
        const cv::Rect part = (cv::boundingRect(selection) + cv::Size(2, 2) - cv::Point(1, 1)) & cv::Rect({0, 0}, selection.size());
        const cv::Size cells = part.size() * map.side;
        cv::Mat cellMask, image;
        cv::resize(selection(part), cellMask, cells);
        cv::resize(positions(part), positions, cells);
        const auto block = readBlock(mosaic, part.x * map.side, part.y * map.side, cells.width, cells.height);
        for (int band = 0; band < grid.bands; ++band) {
            const PixelPlane plane = planeOf(block.get(), band);
            cv::remap(bands[band], image, positions, cv::noArray(), cv::INTER_LINEAR, cv::BORDER_REPLICATE);
            const cv::Mat valid = (cellMask >= 128) & (image == image);
            image.convertTo(image, grid.type == rstPixelU8 ? CV_8U : CV_32F, photograph.gain);
            image.copyTo(cv::Mat(cells, image.type(), plane.data), valid);
            for (size_t pixel = 0; pixel < plane.count(); ++pixel)
                if (valid.data[pixel]) plane.setValid(pixel, true);
        }
        check(need<IRasterEdit>(mosaic)->Write(pixelPoint(part.x * map.side, part.y * map.side).get(), block.get()));
        std::printf("%s was added to the mosaic\n", photograph.path.filename().c_str());
    }
    check(need<IRasterEdit>(mosaic)->Refresh());
    map.centres.setTo(NAN, angles == maxAngle);
    return mosaic;
}

int main(int count, char** arguments) {
    try {
        setenv("GDAL_ERROR_ON_LIBJPEG_WARNING", "TRUE", 0);  // makes reading a truncated photograph fail: its rest would be grey
        const bool hasCell = count > 1 && std::string_view(arguments[1]).find_first_not_of("0123456789.") == std::string_view::npos;
        double cell = hasCell ? numberOf(arguments[1]) : 0;
        const std::vector<fs::path> paths(arguments + (hasCell ? 2 : 1), arguments + count);
        const ResultFolder results("droneFlight");
        Flight flight = openFlight(paths.empty() ? makeFlight(results.path) : paths);
        for (Photograph& photograph : flight.photographs) findCorners(photograph, flight);
        const std::vector<TiePoint> tiePoints = findTiePoints(flight.photographs);
        findGains(flight.photographs, tiePoints);
        orientCameras(flight, tiePoints);
        putOnMap(flight);
        if (!(cell > 0)) cell = pixelSizeOf(flight);
        Squares map = makeHeights(flight, cell);
        const auto mosaic = makeMosaic(flight, map, results.path / "mosaic.tif");
        makeScene(results.path / "heights.tif", map.grid, [&](int column, int row, int) { return map.centres(row, column)[2]; });
        if (paths.empty()) {
            int32_t column = 0, row = 0;
            Variant grey;
            check(need<IRaster2>(mosaic)->MapToPixel(500101.25, 5199918.75, &column, &row));
            check(need<IRaster2>(mosaic)->GetPixelValue(0, column, row, grey.Out()));
            std::printf("the white field has a grey value of %.0f in the mosaic\n", double(grey));
        }
        std::printf("mosaic.tif and heights.tif are in %s\n", results.path.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "droneFlight: %s\n", error.what());
        return 1;
    }
}
