/*
 * Fits one set of points to another by a scale, a rotation and a translation, and uses this to
 * move a network of images to known camera positions. The fit works on offsets from the two
 * centroids: directions give the rotation, length ratios the scale, and the centroids then give
 * the translation. If the cameras lie nearly on a line, the first fit supplies the scale and the
 * line's direction for auxiliary points, and a second fit replaces it. The orientations are
 * changed after the last fit has succeeded, so a failure leaves them as they were.
 */
#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

cv::Vec3d vector(const Point3D& p) { return {p.x, p.y, p.z}; }

cv::Vec3d centroid(const std::vector<Point3D>& points) {
    cv::Vec3d sum;
    for (const Point3D& p : points) sum += vector(p);
    return sum * (1.0 / double(points.size()));
}

double meanDistance(const std::vector<Point3D>& points, const cv::Vec3d& from) {
    double sum = 0;
    for (const Point3D& p : points) sum += cv::norm(vector(p) - from);
    return sum / double(points.size());
}

// The line must have unit length. The result is shorter than the direction unless both are
// perpendicular: (0, 0, -1) and the line (0.6, 0, 0.8) give (0.48, 0, -0.36), of length 0.6.
cv::Vec3d perpendicular(const cv::Vec3d& direction, const cv::Vec3d& line) { return direction - direction.dot(line) * line; }

Point3D moved(const Point3D& p, const cv::Vec3d& by) { return {p.x + by[0], p.y + by[1], p.z + by[2]}; }

}

// Finds target = scale * rotation * source + translation for points paired by index. The outputs
// are not written if it returns false.
bool FreeNetworkBuilder::absoluteOrientation(std::vector<Point3D> target, std::vector<Point3D> source, double& scale, double* rotation,
                                             double* translation) {
    if (target.size() != source.size() || target.empty()) return false;
    constexpr double minLength = 0.001;  // a point closer to the centroid gives no direction
    const cv::Vec3d targetCentre = centroid(target), sourceCentre = centroid(source);
    const double minScaleLength = meanDistance(source, sourceCentre) / 2;  // near the centroid, small errors distort the ratio
    cv::Matx33d covariance;
    double ratioSum = 0;
    int ratioCount = 0;
    for (size_t i = 0; i < target.size(); ++i) {
        const cv::Vec3d a = vector(target[i]) - targetCentre, b = vector(source[i]) - sourceCentre;
        const double lengthA = cv::norm(a), lengthB = cv::norm(b);
        // Written as a negation so that NaN coordinates are skipped too.
        if (!(lengthA > minLength && lengthB > minLength)) continue;
        covariance += b * a.t();
        // Such a point still helps to determine the rotation. With source distances of 10, 10 and
        // 1 the limit is 3.5, so the third point gives no ratio.
        if (lengthB < minScaleLength) continue;
        ratioSum += lengthA / lengthB;
        ++ratioCount;
    }
    // Happens with a single point, or if all points of one set coincide.
    if (!ratioCount) return false;
    rotationFromCovariance(covariance.val, rotation);
    scale = ratioSum / ratioCount;
    const cv::Vec3d t = targetCentre - scale * (cv::Matx33d(rotation) * sourceCentre);
    std::copy_n(t.val, 3, translation);
    return true;
}

bool FreeNetworkBuilder::StraightLine(std::vector<Point3D> points) {
    if (points.size() < 3) return true;
    const cv::Vec3d centre = centroid(points);
    cv::Mat_<double> centred(int(points.size()), 3);
    for (int i = 0; i < centred.rows; ++i)
        for (int j = 0; j < 3; ++j) centred(i, j) = (vector(points[i]) - centre)[j];
    cv::Mat_<double> values;
    cv::SVD::compute(centred, values, cv::SVD::NO_UV);
    const double largest = *std::max_element(values.begin(), values.end());
    // The singular values measure the spread along three perpendicular axes. A spread of 4 across
    // a line against 100 along it counts as straight. If all points coincide, 0 / 0 is NaN, no
    // value is counted and the result is true.
    return std::count_if(values.begin(), values.end(), [&](double value) { return value / largest > 0.05; }) < 2;
}

// Transforms the orientations to the known positions, and reverses the y and z axes of the cameras. Rotation vectors are unchanged.
bool FreeNetworkBuilder::SimilarityTransformation(std::vector<ExteriorOrientation>& orientations, std::vector<int> images,
                                                  std::vector<Point3D> positions) {
    const int n = int(images.size());
    std::vector<Point3D> target(n), source(n);
    for (int i = 0; i < n; ++i) {
        // Orientation i belongs to image images[i], while positions are indexed by image.
        target[i] = positions[images[i]];
        source[i] = projectionCentre(orientations[i]);
    }
    double scale, r[9], t[3];
    if (!absoluteOrientation(target, source, scale, r, t)) return false;
    // Cameras on a flight line do not determine the rotation about this line, even if inaccurate positions are not exactly on it. Points
    // added below the cameras determine only this rotation: all are in one direction perpendicular to the line, at the same distance in
    // both coordinate systems.
    if (StraightLine(target) || StraightLine(source)) {
        double maxDistance = -1, minDistance = INFINITY;
        cv::Vec3d line, view;
        for (int i = 0; i < n; ++i) {
            // The third row of the rotation is the camera's viewing axis in network coordinates;
            // this averages it over the images.
            view += cv::Vec3d(orientations[i].rotation + 6) / n;
            for (int j = i + 1; j < n; ++j) {
                const cv::Vec3d baseline = vector(target[j]) - vector(target[i]);
                const double distance = cv::norm(baseline);
                // The longest baseline gives the direction of the line, as errors in the positions
                // turn it least.
                if (distance > maxDistance) maxDistance = distance, line = baseline / distance;
                minDistance = std::min(minDistance, distance);
            }
        }
        const double depth = (maxDistance + minDistance) / 2;
        const cv::Vec3d below = perpendicular({0, 0, -1}, line);
        // The transposed rotation brings the line from target coordinates back to network
        // coordinates, where view is given.
        view = perpendicular(view, cv::Matx33d(r).t() * line);
        for (int i = 0; i < n; ++i) {
            // Both offsets contain the lengths of view and below, so they differ just by the
            // scale. With depth 300, scale 2 and lengths 1 and 0.6, the target point moves by 180
            // and the source point by 90.
            target.push_back(moved(target[i], depth * cv::norm(view) * below));
            source.push_back(moved(source[i], depth / scale * cv::norm(below) * view));
        }
        if (!absoluteOrientation(target, source, scale, r, t)) return false;
    }
    const cv::Matx33d networkRotation(r);
    for (int i = 0; i < n; ++i) {
        const cv::Vec3d centre = scale * (networkRotation * vector(projectionCentre(orientations[i]))) + cv::Vec3d(t);
        // Read from right to left: from target axes to network axes, to camera axes, then y and z
        // reversed. Points in front of a camera have negative z from here on.
        const cv::Matx33d rotation = cv::Matx33d::diag({1, -1, -1}) * cv::Matx33d(orientations[i].rotation) * networkRotation.t();
        std::copy_n(rotation.val, 9, orientations[i].rotation);
        setCentre(orientations[i], {centre[0], centre[1], centre[2]});
    }
    return true;
}
}
