/*
 * Adds one image to a growing network. Its pose is resected from tie points that already have
 * coordinates, checked against the mirrored pose and stored in the next slot; then existing points
 * gain a ray and new points are intersected with earlier images. JoiningImage does this last part
 * in two passes: FindPoints tests and claims observations, then ExtendPoints and AddPoints test
 * again and write. joinCamera and JoiningImage both take the new slot from the length of
 * imageInNetwork, so the image may be appended there only after its points are in.
 */
#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

struct PointCandidate { Obs obs; int tiePoint, observation, slot; };

double distance(const Point3D& a, const Point3D& b) {
    return std::sqrt((a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y) + (a.z - b.z) * (a.z - b.z));
}

template <class T> void sortRightToLeft(std::vector<T>& list) {
    std::stable_sort(list.begin(), list.end(), [](const T& a, const T& b) { return a.obs.x > b.obs.x; });
}

}

bool FreeNetworkBuilder::InitializeOneCamera(int image, InteriorOrientation camera) { return joinCamera(image, &camera); }
bool FreeNetworkBuilder::InitializeOneCamera(int image, double) { return joinCamera(image, nullptr); }

// With a known camera only the pose is taken from the resection; with null, focal length and three
// radial coefficients are taken from it too.
bool FreeNetworkBuilder::joinCamera(int image, const InteriorOrientation* knownCamera) {
    struct Correspondence { Obs obs; Point3D point; };
    std::vector<Correspondence> correspondences;
    correspondences.reserve(imageObs[image].size());
    std::set<int> neighbours;
    for (int o : imageObs[image]) {
        const int t = obsTiePoint[o], p = tiePointPoint[t];
        if (!tiePointAdjusted[t] || p < 0) continue;
        correspondences.push_back({obs[o], points[p]});
        // The slot of the first image of each point. The set drops repeats, so each neighbour
        // counts once in the distance sums of oppositeCamera.
        neighbours.insert(pointImages[p][0]);
    }
    sortRightToLeft(correspondences);
    std::vector<Obs> rays;
    std::vector<Point3D> xyz;
    for (const Correspondence& c : correspondences) { rays.push_back(c.obs); xyz.push_back(c.point); }

    // Translation in 0 to 2, rotation vector in 3 to 5, focal length in 6, radial coefficients in
    // 7 to 9.
    double pose[10]{};
    const InteriorOrientation* const entry = listedCamera(image);
    const double residual = knownCamera ? resectCamera(rays, xyz, pose, *knownCamera)
                                        : resectCamera(rays, xyz, pose, entry ? double(entry->focalLength) : config.defaultFocalLength);
    // The negated comparison refuses a NaN residual as well. It stands before the first write to
    // the new slot, so a refused image leaves no entry behind.
    if (!(residual <= config.maxResidual)) return false;
    oppositeCamera(rays, xyz, neighbours, pose);

    const int slot = int(imageInNetwork.size());
    ExteriorOrientation& orientation = imageOrientations[slot];
    for (int i = 0; i < 3; ++i) {
        orientation.translation[i] = pose[i];
        orientation.rotationVector[i] = float(pose[3 + i]);
    }
    // The matrix is rebuilt from the stored vector, after its rounding to float, so that both
    // describe the same rotation.
    updateRotationMatrix(orientation, orientation.rotationVector);
    InteriorOrientation& camera = imageCameras[slot];
    if (knownCamera) camera = *knownCamera;
    else {
        camera = {};
        camera.focalLength = float(pose[6]);
        camera.k1 = pose[7];
        camera.k2 = pose[8];
        camera.k3 = pose[9];
    }
    // Appending the image first would shift JoiningImage's slot by one, past the pose just stored.
    AddPoints(camera, orientation, image);
    imageNetworkPosition[image] = slot;
    imageInNetwork.push_back(image);
    return true;
}

void FreeNetworkBuilder::oppositeCamera(std::vector<Obs>& rays, std::vector<Point3D>& xyz, const std::set<int>& neighbours, double* pose) {
    oppositeCamera(rays, xyz, std::vector<int>(neighbours.begin(), neighbours.end()), pose);
}

// A resection can end in the pose mirrored through the projection centre; the neighbours determine which of the two is real.
void FreeNetworkBuilder::oppositeCamera(std::vector<Obs>&, std::vector<Point3D>& xyz, const std::vector<int>& neighbours, double* pose) {
    if (neighbours.empty() || xyz.empty()) return;
    ExteriorOrientation orientation;
    std::copy_n(pose, 3, orientation.translation);
    setRotationFromVector(orientation, pose[3], pose[4], pose[5]);
    cv::Vec3d centre, mirroredCentre;
    std::vector<cv::Vec3d> mirroredPoints;
    size_t behindCount = 0;
    for (const Point3D& p : xyz) {
        const CameraPoint q = toCamera(orientation, p);
        behindCount += q.z < 0;
        centre += cv::Vec3d(p.x, p.y, p.z);
        // A camera point and its negative fall on the same image position, since x / z and y / z
        // do not change: (1, 2, -10) and (-1, -2, 10) both give -0.1 and -0.2. The observations
        // alone therefore cannot tell the two apart.
        mirroredCentre += mirroredPoints.emplace_back(-q.x, -q.y, -q.z);
    }
    if (2 * behindCount <= xyz.size()) return;  // at least half of the points are in front: the pose is not mirrored
    centre *= 1.0 / double(xyz.size());
    mirroredCentre *= 1.0 / double(xyz.size());
    // Feeds a best fit from the object points to the negated camera points, both relative to their
    // centres. Negation is a reflection, which a rotation can reproduce exactly for points in a
    // plane but in general only approximates.
    cv::Matx33d covariance;
    for (size_t i = 0; i < xyz.size(); ++i)
        covariance += (cv::Vec3d(xyz[i].x, xyz[i].y, xyz[i].z) - centre) * (mirroredPoints[i] - mirroredCentre).t();
    cv::Matx33d r;
    rotationFromCovariance(covariance.val, r.val);
    // The shift takes one centre of gravity onto the other; c is where the mirrored camera stands,
    // from r * c + t = 0.
    const cv::Vec3d t = mirroredCentre - r * centre, c = -(r.t() * t);
    const Point3D resectedPosition = projectionCentre(orientation), mirroredPosition{c[0], c[1], c[2]};
    double toResected = 0, toMirrored = 0;
    for (int slot : neighbours) {
        const Point3D neighbour = projectionCentre(imageOrientations[slot]);
        toResected += distance(resectedPosition, neighbour);
        toMirrored += distance(mirroredPosition, neighbour);
    }
    // On equal or NaN distances the resected pose stays. Otherwise only the first six values are
    // replaced; focal length and distortion are kept.
    if (!(toMirrored < toResected)) return;
    ExteriorOrientation mirroredOrientation;
    clampRotation(r.val);
    setRotationFromMatrix(mirroredOrientation, r.val);
    for (int i = 0; i < 3; ++i) {
        pose[i] = t[i];
        pose[3 + i] = mirroredOrientation.rotationVector[i];
    }
}

// The rays of an image that joins: which of its observations fit existing points, and which create new ones.
class FreeNetworkBuilder::JoiningImage {
public:
    JoiningImage(FreeNetworkBuilder& network, const InteriorOrientation& camera, const ExteriorOrientation& orientation)
        : network(network), camera(camera), orientation(orientation), slot(int(network.imageInNetwork.size())) {}

    // Tests observations of existing points once, and those of new points with each earlier image that shows them, slot by slot.
    void FindPoints(int image) {
        const std::vector<uint8_t> farEnough = findFarImages();
        std::vector<PointCandidate> trials;
        Point3D point;
        for (int o : network.imageObs[image]) {
            const int t = network.obsTiePoint[o], p = network.tiePointPoint[t];
            if (network.obsUsed[o]) continue;
            if (p >= 0) {
                // The first image has no earlier rays to extend. The point computed here serves
                // only as a test; ExtendPoints computes it again before storing it.
                if (slot == 0 || !extend(p, o, point)) continue;
                extensions.push_back({network.obs[o], t, o, 0});
                network.obsUsed[o] = 1;
            } else if (!network.tiePointAdjusted[t]) {
                for (int otherImage : network.tiePointImages[t]) {
                    const int otherSlot = network.imageNetworkPosition[otherImage];
                    if (otherSlot >= 0 && otherSlot < slot && farEnough[otherSlot]) trials.push_back({network.obs[o], t, o, otherSlot});
                }
            }
        }
        // Low slots are tried first. An observation with trials in slots 2 and 5 is paired with 2
        // if that fits, and its trial with 5 is then skipped.
        std::stable_sort(trials.begin(), trials.end(), [](const PointCandidate& a, const PointCandidate& b) { return a.slot < b.slot; });
        for (const PointCandidate& c : trials) {
            if (network.obsUsed[c.observation]) continue;
            // Not -1 here, as c.slot came from this tie point's own image list; this relies on
            // imageNetworkPosition and imageInNetwork being inverse to each other.
            const int partner = findPartner(c);
            const Obs& match = network.obs[partner];
            if (std::abs(match.x - c.obs.x) < 1.0f && std::abs(match.y - c.obs.y) < 1.0f) continue;  // same pixel in both: dirt on the lens
            if (!pair(c, partner, point)) continue;
            newPoints.push_back(c);
            network.obsUsed[c.observation] = network.obsUsed[partner] = 1;
        }
    }

    void ExtendPoints() {
        sortRightToLeft(extensions);
        Point3D point;
        for (const PointCandidate& c : extensions) {
            const int p = network.tiePointPoint[c.tiePoint];
            // Tested again because an earlier round may have added a ray to the same point, when
            // the image shows its tie point twice.
            if (!extend(p, c.observation, point)) continue;
            network.points[p] = point;
            network.pointImages[p].push_back(slot);
            // The index is taken before the observation is appended, so it refers to that entry.
            // pointImages and pointAdjustObs must grow in step, because extend matches them by
            // position; so must the three adjustObs lists.
            network.pointAdjustObs[p].push_back(int(network.adjustObs.size()));
            network.adjustObs.push_back(c.obs);
            network.adjustObsImage.push_back(slot);
            network.adjustObsPoint.push_back(p);
        }
    }

    void AddPoints() {
        sortRightToLeft(newPoints);
        Point3D point;
        for (const PointCandidate& c : newPoints) {
            if (network.tiePointPoint[c.tiePoint] >= 0) continue;  // seen twice in this image
            const int partner = findPartner(c);
            if (!pair(c, partner, point)) continue;
            // Both rays go to the end of the observation lists: with 40 entries there, the new
            // point refers to 40 and 41.
            const int q = int(network.points.size()), first = int(network.adjustObs.size());
            network.adjustObs.insert(network.adjustObs.end(), {c.obs, network.obs[partner]});
            network.adjustObsImage.insert(network.adjustObsImage.end(), {slot, c.slot});
            network.adjustObsPoint.insert(network.adjustObsPoint.end(), {q, q});
            network.tiePointPoint[c.tiePoint] = q;
            network.pointTiePoint[q] = c.tiePoint;
            network.points.push_back(point);
            // The joining image comes first, and joinCamera later takes this first entry as the
            // point's neighbour.
            network.pointImages[q].insert(network.pointImages[q].end(), {slot, c.slot});
            network.pointAdjustObs[q].insert(network.pointAdjustObs[q].end(), {first, first + 1});
        }
    }

private:
    std::vector<uint8_t> findFarImages() const {
        const Point3D centre = projectionCentre(orientation);
        std::vector<uint8_t> far(slot);
        for (int otherSlot = 0; otherSlot < slot; ++otherSlot) {
            const double baseline = distance(centre, projectionCentre(network.imageOrientations[otherSlot]));
            // Distances under about 0.032 count as zero: 0.03 squared is 0.0009 and drops to 0,
            // while 0.04 squared is 0.0016 and stays. Any positive minBaseline then excludes them.
            far[otherSlot] = (baseline * baseline < 0.001 ? 0.0 : baseline) >= network.config.minBaseline;
        }
        return far;
    }
    int findPartner(const PointCandidate& c) const {  // the tie point's first observation in the slot's image, or -1
        const auto& images = network.tiePointImages[c.tiePoint];
        const auto found = std::find(images.begin(), images.end(), network.imageInNetwork[c.slot]);
        // Relies on tiePointObs listing observations in the same order as tiePointImages lists
        // their images.
        return found == images.end() ? -1 : network.tiePointObs[c.tiePoint][found - images.begin()];
    }

    void addRay(const Obs& o, const InteriorOrientation& c, const ExteriorOrientation& e) {
        rays.push_back(o);
        cameras.push_back(c);
        images.push_back(e);
    }
    bool intersect(Point3D& point) {
        // computeIntersection writes residuals by index, so the buffer needs its size beforehand.
        // The ray lists are emptied after each attempt, accepted or not, so that the next one
        // starts without old rays.
        residuals.assign(rays.size(), {});
        const bool accepted = network.computeIntersection(int(rays.size()), rays.data(), cameras.data(), images.data(), point,
                                                          residuals.data());
        rays.clear();
        cameras.clear();
        images.clear();
        return accepted;
    }
    bool extend(int p, int o, Point3D& point) {  // the point's rays and one more
        for (size_t i = 0; i < network.pointAdjustObs[p].size(); ++i) {
            const int otherSlot = network.pointImages[p][i];
            addRay(network.adjustObs[network.pointAdjustObs[p][i]], network.imageCameras[otherSlot], network.imageOrientations[otherSlot]);
        }
        addRay(network.obs[o], camera, orientation);
        return intersect(point);
    }
    // The joining image's ray goes first, so its focal length sets the spread that
    // computeIntersection demands.
    bool pair(const PointCandidate& c, int partner, Point3D& point) {
        addRay(network.obs[c.observation], camera, orientation);
        addRay(network.obs[partner], network.imageCameras[c.slot], network.imageOrientations[c.slot]);
        return intersect(point);
    }

    FreeNetworkBuilder& network;
    const InteriorOrientation& camera;
    const ExteriorOrientation& orientation;
    const int slot;  // its position in the network
    std::vector<PointCandidate> extensions, newPoints;
    std::vector<Obs> rays, residuals;
    std::vector<InteriorOrientation> cameras;
    std::vector<ExteriorOrientation> images;
};

// The value parameters are copies that outlive joiningImage, which keeps references to them.
// FindPoints must run first, since it fills the lists the other two calls work through.
void FreeNetworkBuilder::AddPoints(InteriorOrientation camera, ExteriorOrientation orientation, int image) {
    JoiningImage joiningImage(*this, camera, orientation);
    joiningImage.FindPoints(image);
    joiningImage.ExtendPoints();
    joiningImage.AddPoints();
}

}
