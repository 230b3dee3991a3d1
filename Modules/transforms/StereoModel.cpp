/*
 * Computes how two overlapping images are laid onto a common plane for stereo viewing, so that a
 * ground point appears at the same y in both and its height shows as a shift in x. build
 * intersects the footprints, estimates a range of heights and replaces each sensor by a pinhole
 * camera fitted to sample points. From the two camera centres it derives the plane, then the
 * matrices from ground and from image to that plane, and last the pixel sizes, which need those
 * matrices. Calculations run in metres from the centre of the overlap.
 */
#include "Modules/transforms/StereoModel.h"
#include <algorithm>
#include <vector>
#include "objects/property/ValueObject.h"
#include "objects/spatialref/Projection.h"
#include "objects/transform/ControlPoints.h"
#include "objects/transform/LeastSquares.h"

inline namespace tessarin {

namespace {

// Distance of cameras with parallel rays: far enough for the rays to be nearly parallel, near enough for heights to stay precise.
constexpr double farAway = 1e10;

WKSEnvelope boxOf(IEnvelope* extent) {
    WKSEnvelope box;
    if (extent) extent->QueryWKSEnvelope(&box);
    return box;
}

ComPtr<ISpatialReference> referenceOf(IGeodataXform* xform) {
    ComPtr<ISpatialReference> reference;
    xform->get_SpatialReference(&reference);
    return reference;
}

// Metres per unit of the ground coordinates, in x and y.
WKSPoint metresAt(ISpatialReference* reference, const WKSPoint& point) {
    const auto geographicSystem = query<IGeographicCoordinateSystem>(reference);
    ComPtr<IUnit> unit;
    double factor = 1;
    if (geographicSystem && geographicSystem->get_CoordinateUnit(&unit) == S_OK && query<IAngularUnit>(unit)) {
        query<IAngularUnit>(unit)->get_RadiansPerUnit(&factor);
        constexpr double radius = 6371008.8;
        return {radius * factor * std::cos(point.y * factor), radius * factor};
    }
    if (const auto projectedSystem = query<IProjectedCoordinateSystem>(reference);
        projectedSystem && projectedSystem->get_CoordinateUnit(&unit) == S_OK && query<ILinearUnit>(unit))
        query<ILinearUnit>(unit)->get_MetersPerUnit(&factor);
    return {factor, factor};
}

// Stands for the heights from middle - half to middle + half.
struct HeightRange { double middle, half; };

// Estimates the heights at which the camera is to be sampled. The range starts as the constant
// height plus or minus 500, is narrowed or widened by what the sensor model tells, and is finally
// centred on the elevation model if one is applied.
HeightRange heightsOver(IGeodataXform* xform, const WKSEnvelope& overlap, ISpatialReference* reference) {
    double constant = 0;
    const auto sensor = query<ISensorXform>(xform);
    if (sensor) sensor->get_ConstantZ(&constant);
    HeightRange range{constant, 500};
    if (const auto frame = findSensor<IFrameXform>(xform)) {
        ComPtr<IPoint> camera;
        double altitude = NAN;
        if (frame->get_CameraPosition(&camera) == S_OK && camera) camera->get_Z(&altitude);
        // A tenth of the height of the camera above the ground: altitude 3000 over a constant
        // height of 500 gives 250. The comparison is false for NaN, so an unknown altitude keeps
        // 500.
        if (altitude > constant) range.half = (altitude - constant) / 10;
    } else if (const auto rpcXform = findSensor<IRPCXform>(xform)) {
        Variant coefficients;
        std::vector<double> numbers;
        // Element 9 is the height scale in the layout of RPCXform; half of it stays well inside
        // the range for which the polynomials were normalised.
        if (rpcXform->get_Coefficients(coefficients.Out()) == S_OK && numbersOf(coefficients, numbers) && numbers.size() == 90
            && numbers[9] > 0)
            range.half = numbers[9] / 2;
    }
    ComPtr<IRaster> terrain;
    VARIANT_BOOL appliesDEM = VARIANT_FALSE;
    if (sensor) sensor->get_DEM(&terrain);
    if (const auto raster = query<IRasterXform>(xform)) raster->get_ApplyDEM(&appliesDEM);
    if (!terrain || !appliesDEM) return range;

    Projection projection;
    if (Projection::find(reference, referenceOf(xform).get(), nullptr, false, projection) < 0) return range;
    double lowest = INFINITY, highest = -INFINITY;
    const auto heights = query<IGeodataXform2>(xform);
    // Samples the elevation model on a grid of 5 by 5 points over the overlap, after projecting
    // them to the transform's own reference. Points without a height are left out.
    for (int i = 0; i <= 4; ++i)
        for (int j = 0; j <= 4; ++j) {
            WKSPoint point{std::lerp(overlap.xmin, overlap.xmax, i / 4.0), std::lerp(overlap.ymin, overlap.ymax, j / 4.0)};
            double z = NAN;
            projection.project(1, &point);
            if (heights->GetZ(point.x, point.y, &z) != S_OK) continue;
            lowest = std::min(lowest, z);
            highest = std::max(highest, z);
        }
    // Still infinite the wrong way round if no point had a height.
    if (lowest > highest) return range;
    // Flat terrain must not shrink the range, as the fit needs points at distinct heights: heights
    // from 100 to 300 with an earlier half of 250 give 200 plus or minus 250.
    return {(lowest + highest) / 2, std::max((highest - lowest) / 2, range.half)};
}

struct Sighting { Vector3 ground; WKSPoint image; };  // ground: metres from the centre of the overlap

// Fits the pinhole camera whose image points are closest to those of the transform.
bool fitPinhole(const std::vector<Sighting>& sightings, bool isPerspective, Pinhole& camera) {
    std::vector<WKSPoint> imagePoints;
    double reach = 0;
    for (const Sighting& sighting : sightings) {
        imagePoints.push_back(sighting.image);
        for (const double coordinate : sighting.ground) reach = std::max(reach, std::abs(coordinate));
    }
    // Without sightings, or with all of them at the origin, there is nothing to scale by.
    if (imagePoints.empty() || !(reach > 0)) return false;
    const PointNormalisation normalisation(imagePoints);
    const int32_t columns = isPerspective ? 11 : 8, rows = 2 * int32_t(sightings.size());
    // Zeros make all weights 1 in the first round.
    std::vector<double> solution(size_t(columns), 0);
    for (int round = 0; round < (isPerspective ? 4 : 1); ++round) {
        std::vector<double> matrix, rightSide, found;
        for (const Sighting& sighting : sightings) {
            // Ground coordinates are brought into -1 to 1 and image coordinates are normalised as
            // well, so that the columns of the equations have similar magnitudes.
            const Vector3 g = 1 / reach * sighting.ground;
            const WKSPoint image = normalisation.normalise(sighting.image);
            // Multiplying by the denominator also multiplies the error by it. Dividing by the
            // denominator from the previous round brings the error back to a distance in the
            // image, which is why the perspective fit is repeated.
            const double weight = isPerspective ? 1 / (solution[8] * g[0] + solution[9] * g[1] + solution[10] * g[2] + 1) : 1;
            for (const bool isY : {false, true}) {
                const double imageCoordinate = isY ? image.y : image.x;
                // Columns 0 to 3 belong to x and 4 to 7 to y, three factors and a constant each;
                // the half of the other coordinate is filled with 0. Columns 8 to 10 hold the
                // denominator.
                for (int i = 0; i < 8; ++i) matrix.push_back((i >= 4) == isY ? weight * (i % 4 < 3 ? g[i % 4] : 1) : 0);
                if (isPerspective)
                    for (const double coordinate : g) matrix.push_back(-weight * imageCoordinate * coordinate);
                rightSide.push_back(weight * imageCoordinate);
            }
        }
        if (!leastSquares(std::move(matrix), rows, columns, std::move(rightSide), found)) return false;
        solution = found;
    }
    // back into pixels and metres: (x, y) w = imageAxes * ground + shift, with w = depth * ground + 1
    Vector3 depth = isPerspective ? Vector3{solution[8] / reach, solution[9] / reach, solution[10] / reach} : Vector3{};
    std::array<Vector3, 2> imageAxes;
    std::array<double, 2> shift;
    const double offsets[] = {normalisation.x, normalisation.y};
    for (int i = 0; i < 2; ++i) {
        const double* const row = &solution[size_t(4 * i)];
        // The image offset applies after the division by w, so it enters the numerator multiplied
        // by w: offset * depth here and offset * 1 in the shift.
        imageAxes[i] = 1 / (reach * normalisation.scale) * Vector3{row[0], row[1], row[2]} + offsets[i] * depth;
        shift[i] = row[3] / normalisation.scale + offsets[i];
    }
    if (!isPerspective) {
        // Parallel rays run perpendicular to both image axes. The cross product leaves the sign
        // open, so the direction that points down is taken.
        Vector3 view = unit(cross(imageAxes[0], imageAxes[1]));
        if (view[2] > 0) view = -1 * view;  // down to the ground
        // Turns the parallel camera into a perspective one with a very distant centre, so that
        // build can treat both kinds alike. At the centre, depth * centre is -1 and w becomes 0.
        depth = 1 / farAway * view;
        // Makes both numerators vanish at the centre too, as they must where all rays meet: the
        // image axes are perpendicular to view, so shift * depth * centre = -shift cancels the
        // shift.
        for (int i = 0; i < 2; ++i) imageAxes[i] = imageAxes[i] + shift[i] * depth;
        camera.centre = -farAway * view;
    }
    camera.axes = {imageAxes[0], imageAxes[1], depth};
    // The centre is the point where both numerators and w are 0, that is axes * centre = -(shift,
    // 1).
    if (isPerspective) camera.centre = -1 * (inverse(camera.axes) * Vector3{shift[0], shift[1], 1});
    // A singular matrix shows up here as infinity or NaN.
    return std::isfinite(length(camera.centre)) && std::isfinite(camera.axes[0][0] + camera.axes[1][0]);
}

// Heights are shifted but not scaled, unlike x and y.
Vector3 inMetres(const Vector3& ground, const Vector3& middle, const WKSPoint& metres) {
    return {(ground[0] - middle[0]) * metres.x, (ground[1] - middle[1]) * metres.y, ground[2] - middle[2]};
}

// Sights a grid of 9 by 9 ground points at three heights, at most 243, and fits a camera to where
// the sensor sees them. Several heights are needed because points in one plane do not determine a
// camera.
HRESULT findPinhole(IGeodataXform* xform, ISpatialReference* reference, const WKSEnvelope& overlap, const HeightRange& heights,
                    const Vector3& middle, const WKSPoint& metres, Pinhole& camera) {
    constexpr int steps = 8;
    Projection projection;
    RETURN_IF_FAILED(Projection::find(reference, referenceOf(xform).get(), nullptr, false, projection));
    const auto sensor = query<ISensorXform2>(xform);
    std::vector<Sighting> sightings;
    for (const double level : {-1.0, 0.0, 1.0})
        for (int i = 0; i <= steps; ++i)
            for (int j = 0; j <= steps; ++j) {
                const Vector3 ground{std::lerp(overlap.xmin, overlap.xmax, double(i) / steps),
                                     std::lerp(overlap.ymin, overlap.ymax, double(j) / steps), heights.middle + level * heights.half};
                WKSPoint point{ground[0], ground[1]};
                if (projection.project(1, &point) == 0) continue;
                WKSPointZ point3D{point.x, point.y, ground[2]};
                // Points that the sensor does not see are skipped. If the transform has no
                // ISensorXform2, this skips them all and the fit fails on the empty list.
                if ((sensor ? sensor->MapToImage(1, &point3D) : E_FAIL) != S_OK || !std::isfinite(point3D.x + point3D.y)) continue;
                sightings.push_back({inMetres(ground, middle, metres), {point3D.x, point3D.y}});
            }
    const auto frame = findSensor<IFrameXform>(xform);
    if (!fitPinhole(sightings, bool(frame), camera)) return E_FAIL;

    // A distorting lens affects the fit, but all rays still meet at the position of the camera.
    ComPtr<IPoint> position;
    // Without a known position the fitted centre stands. Otherwise only the centre is replaced,
    // and the fitted axes are kept.
    if (!frame || frame->get_CameraPosition(&position) != S_OK || !position) return S_OK;
    Vector3 centre{};
    RETURN_IF_FAILED(position->Project(reference));
    RETURN_IF_FAILED(position->QueryCoords(&centre[0], &centre[1]));
    RETURN_IF_FAILED(position->get_Z(&centre[2]));
    camera.centre = inMetres(centre, middle, metres);
    return std::isfinite(length(camera.centre)) ? S_OK : E_FAIL;
}

// Size of an image pixel in the stereo plane, at the centre of the overlap.
HRESULT findPixelSize(IGeodataXform* xform, ISpatialReference* reference, const Vector3& middle, StereoImage& image) {
    Projection intoImage, ontoGround;
    RETURN_IF_FAILED(Projection::find(reference, referenceOf(xform).get(), nullptr, false, intoImage));
    RETURN_IF_FAILED(Projection::find(referenceOf(xform).get(), reference, nullptr, false, ontoGround));
    const auto sensor = query<ISensorXform2>(xform);
    if (!sensor) return E_FAIL;
    // The centre goes into the image first, because the size is measured around an image point.
    WKSPoint point{middle[0], middle[1]};
    intoImage.project(1, &point);
    WKSPointZ imagePoint{point.x, point.y, middle[2]};
    RETURN_IF_FAILED(sensor->MapToImage(1, &imagePoint));
    // Takes image points to the ground at the middle height and on through groundToStereo, which
    // must therefore be filled in before this function is called.
    const PointTransform toStereo = [&](int32_t count, WKSPoint* points) {
        for (int32_t i = 0; i < count; ++i) {
            WKSPointZ point3D{points[i].x, points[i].y, middle[2]};
            RETURN_IF_FAILED(sensor->ImageToMap(1, &point3D));
            WKSPoint ground{point3D.x, point3D.y};
            ontoGround.project(1, &ground);
            const auto& m = image.groundToStereo;
            // The matrix has three rows of four; the last row gives the divisor.
            const double w = m[8] * ground.x + m[9] * ground.y + m[10] * middle[2] + m[11];
            points[i] = {(m[0] * ground.x + m[1] * ground.y + m[2] * middle[2] + m[3]) / w,
                         (m[4] * ground.x + m[5] * ground.y + m[6] * middle[2] + m[7]) / w};
        }
        return S_OK;
    };
    double width = 1;
    image.pixelSize = 1;
    return transformCellsizeAt(toStereo, imagePoint.x, imagePoint.y, &width, &image.pixelSize);
}

}

HRESULT StereoModel::build(IGeodataXform* leftXform, IEnvelope* leftExtent, IGeodataXform* rightXform, IEnvelope* rightExtent,
                           ISpatialReference* reference) {
    WKSEnvelope overlap;
    for (const auto& [xform, extent] : {std::pair(leftXform, leftExtent), std::pair(rightXform, rightExtent)}) {
        // Works on a copy, since the steps below change the envelope and the extent belongs to the
        // caller.
        const auto footprint = cloneOf(ComPtr<IEnvelope>(extent));
        RETURN_IF_FAILED(xform->TransformExtent(norvTransformForward, footprint.get()));
        // The corners are now ground coordinates of the transform, so the envelope needs that
        // reference before it can be projected from it.
        RETURN_IF_FAILED(footprint->putref_SpatialReference(referenceOf(xform).get()));
        RETURN_IF_FAILED(footprint->Project(reference));
        const WKSEnvelope box = boxOf(footprint.get());
        // The test for the left transform keeps the right box from taking over when the left one
        // is empty; the overlap then stays empty and is rejected below.
        if (overlap.IsEmpty() && xform == leftXform) overlap = box;
        else overlap.Intersect(box);
    }
    if (overlap.IsEmpty() || !(overlap.xmax > overlap.xmin) || !(overlap.ymax > overlap.ymin)) return E_FAIL;

    const HeightRange leftHeights = heightsOver(leftXform, overlap, reference), rightHeights = heightsOver(rightXform, overlap, reference);
    // Averages the middles and takes the smaller half: 100 plus or minus 250 and 200 plus or minus
    // 300 become 150 plus or minus 250.
    const HeightRange heights{(leftHeights.middle + rightHeights.middle) / 2, std::min(leftHeights.half, rightHeights.half)};
    middle = {(overlap.xmin + overlap.xmax) / 2, (overlap.ymin + overlap.ymax) / 2, heights.middle};
    const WKSPoint metres = metresAt(reference, {middle[0], middle[1]});
    Pinhole cameras[2];
    RETURN_IF_FAILED(findPinhole(leftXform, reference, overlap, heights, middle, metres, cameras[0]));
    RETURN_IF_FAILED(findPinhole(rightXform, reference, overlap, heights, middle, metres, cameras[1]));

    const Vector3 baseline = cameras[1].centre - cameras[0].centre;
    const double distance = std::min(length(cameras[0].centre), length(cameras[1].centre));
    // The centres must be more than a millionth of their distance apart, or there is no parallax.
    // For parallel rays, with centres 1e10 m away, that is 10 km or an angle of about 1e-6. The
    // negation also rejects NaN.
    if (!(length(baseline) > 1e-6 * distance)) return E_FAIL;
    const Vector3 along = unit(baseline);
    // The mean direction towards the cameras, less its part along the baseline, is the normal of
    // the plane. With centres at (-300, 0, 1000) and (300, 0, 1000), along is x, across is y, up
    // is z and the height is 1000.
    const Vector3 upwards = unit(cameras[0].centre) + unit(cameras[1].centre);  // from the centre of the overlap, which is the origin here
    const Vector3 up = unit(upwards - dot(upwards, along) * along), across = cross(up, along);
    // The same for both cameras, because up is perpendicular to the baseline.
    const double height = dot(up, cameras[0].centre);  // of both cameras over the plane
    if (!(height > 0)) return E_FAIL;

    // Both images get the same scale, so that flat ground keeps its area; the plane may be tilted against it.
    Matrix3 planes[2];
    double area = 0;
    for (int i = 0; i < 2; ++i) {
        const Vector3& centre = cameras[i].centre;
        // Projects from the camera centre onto the plane through the origin; with the constants
        // (0, 0, 1) added, the centre itself becomes (0, 0, 0). The second row is the same for
        // both cameras, as their centres differ only along the baseline, so y agrees in both
        // images. In the example above, a point 10 m over the origin lands at x = 3 / 0.99 on the
        // left and -3 / 0.99 on the right, while points in the plane coincide.
        planes[i] = {along - dot(along, centre) / height * up, across - dot(across, centre) / height * up, -1 / height * up};
        // The z component of the cross product is the area in the plane per horizontal area on the
        // ground, at the origin where the divisor is 1. Half from each camera makes the mean.
        area += std::abs(cross(planes[i][0], planes[i][1])[2]) / 2;
    }
    const double unitSize = std::sqrt(metres.x * metres.y * area);  // metres in the plane per ground unit
    StereoImage* const images[] = {&left, &right};
    for (int i = 0; i < 2; ++i) {
        // The third row gives the divisor and has no unit, so it is not scaled.
        const Matrix3 plane{1 / unitSize * planes[i][0], 1 / unitSize * planes[i][1], planes[i][2]};
        const double constants[] = {0, 0, 1};
        for (int row = 0; row < 3; ++row) {
            // Folds inMetres into the matrix: x and y are multiplied by metres per unit, and the
            // constant below subtracts the middle. The middle of the overlap therefore ends up at
            // (0, 0) with divisor 1.
            const Vector3 scaledRow{plane[row][0] * metres.x, plane[row][1] * metres.y, plane[row][2]};
            std::copy(scaledRow.begin(), scaledRow.end(), &images[i]->groundToStereo[size_t(4 * row)]);
            images[i]->groundToStereo[size_t(4 * row + 3)] = constants[row] - dot(scaledRow, middle);
        }
        // The inverse of the axes turns an image point (x, y, 1) into the direction of its ray
        // from the camera. The plane matrix needs no constants here, since it is applied to a
        // difference from the centre.
        images[i]->imageToStereo = plane * inverse(cameras[i].axes);
        RETURN_IF_FAILED(findPixelSize(i ? rightXform : leftXform, reference, middle, *images[i]));
    }
    // Height that shifts the two images against each other by one pixel. Parallax in metres is
    // about height difference * baseline / camera height: pixels of 0.5, a unit size of 1, a
    // height of 1000 and a baseline of 600 give 0.83 m. Dividing by up[2] converts from the normal
    // of a tilted plane to the vertical.
    pixelHeight = (left.pixelSize + right.pixelSize) / 2 * unitSize * height / (length(baseline) * std::abs(up[2]));
    return std::isfinite(pixelHeight) && pixelHeight > 0 ? S_OK : E_FAIL;
}
}
