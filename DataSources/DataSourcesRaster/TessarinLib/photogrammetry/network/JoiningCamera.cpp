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

bool FreeNetworkBuilder::joinCamera(int image, const InteriorOrientation* known) {
    struct Correspondence { Obs obs; Point3D point; };
    std::vector<Correspondence> correspondences;
    correspondences.reserve(imageObs[image].size());
    std::set<int> neighbours;
    for (int o : imageObs[image]) {
        const int t = obsTiePoint[o], p = tiePointPoint[t];
        if (!tiePointAdjusted[t] || p < 0) continue;
        correspondences.push_back({obs[o], points[p]});
        neighbours.insert(pointImages[p][0]);
    }
    sortRightToLeft(correspondences);
    std::vector<Obs> seen;
    std::vector<Point3D> at;
    for (const Correspondence& c : correspondences) { seen.push_back(c.obs); at.push_back(c.point); }

    double pose[10]{};
    const InteriorOrientation* const listed = listedCamera(image);
    const double residual = known ? resectCamera(seen, at, pose, *known)
                                  : resectCamera(seen, at, pose, listed ? double(listed->focalLength) : config.defaultFocalLength);
    if (!(residual <= config.maxResidual)) return false;
    oppositeCamera(seen, at, neighbours, pose);

    const int slot = int(imageInNetwork.size());
    ExteriorOrientation& orientation = imageOrientations[slot];
    for (int i = 0; i < 3; ++i) {
        orientation.translation[i] = pose[i];
        orientation.rotationVector[i] = float(pose[3 + i]);
    }
    updateRotationMatrix(orientation, orientation.rotationVector);
    InteriorOrientation& camera = imageCameras[slot];
    if (known) camera = *known;
    else {
        camera = {};
        camera.focalLength = float(pose[6]);
        camera.k1 = pose[7];
        camera.k2 = pose[8];
        camera.k3 = pose[9];
    }
    AddPoints(camera, orientation, image);
    imageNetworkPosition[image] = slot;
    imageInNetwork.push_back(image);
    return true;
}

void FreeNetworkBuilder::oppositeCamera(std::vector<Obs>& seen, std::vector<Point3D>& at, const std::set<int>& neighbours, double* pose) {
    oppositeCamera(seen, at, std::vector<int>(neighbours.begin(), neighbours.end()), pose);
}

// A resection can end in the pose mirrored through the projection centre; the neighbours tell which of the two is real.
void FreeNetworkBuilder::oppositeCamera(std::vector<Obs>&, std::vector<Point3D>& at, const std::vector<int>& neighbours, double* pose) {
    if (neighbours.empty() || at.empty()) return;
    ExteriorOrientation resected;
    std::copy_n(pose, 3, resected.translation);
    setRotationFromVector(resected, pose[3], pose[4], pose[5]);
    cv::Vec3d centre, mirroredCentre;
    std::vector<cv::Vec3d> mirrored;
    size_t behind = 0;
    for (const Point3D& p : at) {
        const CameraPoint q = toCamera(resected, p);
        behind += q.z < 0;
        centre += cv::Vec3d(p.x, p.y, p.z);
        mirroredCentre += mirrored.emplace_back(-q.x, -q.y, -q.z);
    }
    if (2 * behind <= at.size()) return;  // the mirrored camera would see nothing
    centre *= 1.0 / double(at.size());
    mirroredCentre *= 1.0 / double(at.size());
    cv::Matx33d covariance;
    for (size_t i = 0; i < at.size(); ++i)
        covariance += (cv::Vec3d(at[i].x, at[i].y, at[i].z) - centre) * (mirrored[i] - mirroredCentre).t();
    cv::Matx31d values;
    cv::Matx33d u, vt;
    cv::SVD::compute(covariance, values, u, vt);
    cv::Matx33d r = vt.t() * u.t();
    if (cv::determinant(r) < 0) {
        for (int i = 0; i < 3; ++i) vt(2, i) = -vt(2, i);
        r = vt.t() * u.t();
    }
    const cv::Vec3d t = mirroredCentre - r * centre, c = -(r.t() * t);
    const Point3D resectedPlace = projectionCentre(resected), mirroredPlace{c[0], c[1], c[2]};
    double toResected = 0, toMirrored = 0;
    for (int slot : neighbours) {
        const Point3D neighbour = projectionCentre(imageOrientations[slot]);
        toResected += distance(resectedPlace, neighbour);
        toMirrored += distance(mirroredPlace, neighbour);
    }
    if (!(toMirrored < toResected)) return;
    ExteriorOrientation turned;
    clampRotation(r.val);
    setRotationFromMatrix(turned, r.val);
    for (int i = 0; i < 3; ++i) {
        pose[i] = t[i];
        pose[3 + i] = turned.rotationVector[i];
    }
}

void FreeNetworkBuilder::AddPoints(InteriorOrientation camera, ExteriorOrientation orientation, int image) {
    const int joining = int(imageInNetwork.size());
    std::vector<Obs> rays, rayResiduals;
    std::vector<InteriorOrientation> rayCameras;
    std::vector<ExteriorOrientation> rayImages;
    const auto addRay = [&](const Obs& o, const InteriorOrientation& c, const ExteriorOrientation& e) {
        rays.push_back(o);
        rayCameras.push_back(c);
        rayImages.push_back(e);
    };
    const auto intersect = [&](Point3D& point) {
        rayResiduals.assign(rays.size(), {});
        const bool accepted = computeIntersection(int(rays.size()), rays.data(), rayCameras.data(), rayImages.data(), point,
                                                  rayResiduals.data());
        rays.clear();
        rayCameras.clear();
        rayImages.clear();
        return accepted;
    };
    const auto extend = [&](int p, int o, Point3D& point) {  // the point's rays and one more
        for (size_t i = 0; i < pointAdjustObs[p].size(); ++i)
            addRay(adjustObs[pointAdjustObs[p][i]], imageCameras[pointImages[p][i]], imageOrientations[pointImages[p][i]]);
        addRay(obs[o], camera, orientation);
        return intersect(point);
    };
    const auto partnerObs = [&](int t, int slot) {  // the tie point's first observation in the slot's image, or -1
        const auto& images = tiePointImages[t];
        const auto found = std::find(images.begin(), images.end(), imageInNetwork[slot]);
        return found == images.end() ? -1 : tiePointObs[t][found - images.begin()];
    };
    const auto pair = [&](int o, int o2, int slot, Point3D& point) {
        addRay(obs[o], camera, orientation);
        addRay(obs[o2], imageCameras[slot], imageOrientations[slot]);
        return intersect(point);
    };

    // Which observations fit. Observations of existing points are tested once; new points with every earlier image, slot by slot.
    const Point3D centre = projectionCentre(orientation);
    std::vector<uint8_t> farEnough(joining);
    for (int slot = 0; slot < joining; ++slot) {
        const double baseline = distance(centre, projectionCentre(imageOrientations[slot]));
        farEnough[slot] = (baseline * baseline < 0.001 ? 0.0 : baseline) >= config.minBaseline;
    }
    std::vector<PointCandidate> existing, fresh, trials;
    Point3D point;
    for (int o : imageObs[image]) {
        const int t = obsTiePoint[o], p = tiePointPoint[t];
        if (obsUsed[o]) continue;
        if (p >= 0) {
            if (joining == 0 || !extend(p, o, point)) continue;
            existing.push_back({obs[o], t, o, 0});
            obsUsed[o] = 1;
        } else if (!tiePointAdjusted[t]) {
            for (int other : tiePointImages[t]) {
                const int slot = imageNetworkPosition[other];
                if (slot >= 0 && slot < joining && farEnough[slot]) trials.push_back({obs[o], t, o, slot});
            }
        }
    }
    std::stable_sort(trials.begin(), trials.end(), [](const PointCandidate& a, const PointCandidate& b) { return a.slot < b.slot; });
    for (const PointCandidate& c : trials) {
        if (obsUsed[c.observation]) continue;
        const int o2 = partnerObs(c.tiePoint, c.slot);
        // the same pixel: something on the lens
        if (std::abs(obs[o2].x - c.obs.x) < 1.0f && std::abs(obs[o2].y - c.obs.y) < 1.0f) continue;
        if (!pair(c.observation, o2, c.slot, point)) continue;
        fresh.push_back(c);
        obsUsed[c.observation] = obsUsed[o2] = 1;
    }

    sortRightToLeft(existing);
    for (const PointCandidate& c : existing) {
        const int p = tiePointPoint[c.tiePoint];
        if (!extend(p, c.observation, point)) continue;
        points[p] = point;
        pointImages[p].push_back(joining);
        pointAdjustObs[p].push_back(int(adjustObs.size()));
        adjustObs.push_back(c.obs);
        adjustObsImage.push_back(joining);
        adjustObsPoint.push_back(p);
    }
    sortRightToLeft(fresh);
    for (const PointCandidate& c : fresh) {
        if (tiePointPoint[c.tiePoint] >= 0) continue;  // seen twice in this image
        const int o2 = partnerObs(c.tiePoint, c.slot);
        if (!pair(c.observation, o2, c.slot, point)) continue;
        const int q = int(points.size()), first = int(adjustObs.size());
        adjustObs.insert(adjustObs.end(), {c.obs, obs[o2]});
        adjustObsImage.insert(adjustObsImage.end(), {joining, c.slot});
        adjustObsPoint.insert(adjustObsPoint.end(), {q, q});
        tiePointPoint[c.tiePoint] = q;
        pointTiePoint[q] = c.tiePoint;
        points.push_back(point);
        pointImages[q].insert(pointImages[q].end(), {joining, c.slot});
        pointAdjustObs[q].insert(pointAdjustObs[q].end(), {first, first + 1});
    }
}

}
