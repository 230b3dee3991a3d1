/*
 * Starts a free network from two images. A pair is picked by its number of shared tie points,
 * orientPair finds the pose of the second image relative to the first, and seedNetwork intersects
 * the rays and fills the network's lists. A pair that fails is undone and, in the searching
 * functions, the next one is tried. The lists for points and adjustment observations must be empty
 * at the start, because seedNetwork takes its new indices from their sizes.
 */
#include <algorithm>
#include <cmath>
#include <opencv2/calib3d.hpp>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/RandomIndex.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

// The pose of the second image relative to the first, with the matches it came from. inA, inB and
// tiePoints run in parallel: element k of each belongs to the same tie point.
struct FreeNetworkBuilder::PairPose {
    double rotation[9], translation[3];
    std::vector<Obs> inA, inB;
    std::vector<int> tiePoints;

    // The first image keeps its default orientation and so defines the frame of the network. Not
    // const, because clampRotation works on the stored matrix itself.
    std::pair<ExteriorOrientation, ExteriorOrientation> Orientations() {
        std::pair<ExteriorOrientation, ExteriorOrientation> result;
        auto& [first, second] = result;
        updateRotationMatrix(first, first.rotationVector);
        std::copy_n(translation, 3, second.translation);
        clampRotation(rotation);
        setRotationFromMatrix(second, rotation);
        return result;
    }
};

// Only the focal length is filled in; the other parameters keep their defaults even if the list
// has an entry for this image.
InteriorOrientation FreeNetworkBuilder::pairCamera(int image) const {
    InteriorOrientation camera;
    const InteriorOrientation* const entry = useCameraList ? listedCamera(image) : nullptr;
    camera.focalLength = entry ? entry->focalLength : float(config.defaultFocalLength);
    return camera;
}

std::vector<int> FreeNetworkBuilder::cameraIndexOfAll(std::vector<int> imageCameraIndex, int numImages,
                                                      const std::vector<InteriorOrientation>& cameras) {
    // Images without an index get camera 0 if it is the only one, otherwise -1, which listedCamera
    // turns into no camera.
    if (int(imageCameraIndex.size()) < numImages) imageCameraIndex.resize(numImages, cameras.size() == 1 ? 0 : -1);
    return imageCameraIndex;
}

const InteriorOrientation* FreeNetworkBuilder::listedCamera(int image) const {
    // The conversion to size_t makes a negative index huge, so the single comparison below also
    // rejects -1.
    const size_t index = size_t(image) < imageCameraIndex.size() ? size_t(imageCameraIndex[image]) : cameras.size();
    return index < cameras.size() ? &cameras[index] : nullptr;
}

bool FreeNetworkBuilder::orientPair(int a, int b, PairPose& pose) {
    const auto focalLength = [&](int image) {
        const InteriorOrientation* const entry = useCameraList ? listedCamera(image) : nullptr;
        return entry ? double(entry->focalLength) : config.defaultFocalLength;
    };
    pose = {};
    if (!computeEssential(a, b, focalLength(a), focalLength(b), pose.rotation, pose.translation, pose.inA, pose.inB, pose.tiePoints))
        return false;
    // Has to come before the test of the baseline, as it may replace the translation.
    choosePoseOverPlane(a, b, pose);
    // For a translation of length 1, 0.9 rejects baselines within about 26 degrees of the axis.
    return std::abs(pose.translation[2]) <= 0.9;  // a baseline along the viewing axis gives no depths
}

// Over a plane, two poses fit a pair equally well, but only one of them gives points that also fit a third image.
void FreeNetworkBuilder::choosePoseOverPlane(int a, int b, PairPose& pose) {
    // A header over the list's own memory, without a copy. It relies on Obs being exactly two
    // floats.
    const auto asMatrix = [](std::vector<Obs>& list) { return cv::Mat(int(list.size()), 1, CV_32FC2, list.data()); };
    cv::Mat inlierMask;
    const cv::Mat homography = cv::findHomography(asMatrix(pose.inA), asMatrix(pose.inB), cv::RANSAC, 5, inlierMask);  // pixels
    // Goes on only if at least a third of the matches lie on one plane: of 100, 33 are too few and
    // 34 enough.
    if (homography.empty() || 3 * cv::countNonZero(inlierMask) < inlierMask.rows) return;

    // Looks for the image that sees most of the pair's tie points. The pair itself is set to 0 so
    // that it cannot win, and fewer than 8 shared points are too few to judge by.
    std::vector<int> sharedCounts(numImages);
    for (const int t : pose.tiePoints)
        for (const int image : tiePointImages[t]) ++sharedCounts[image];
    sharedCounts[a] = sharedCounts[b] = 0;
    const int third = int(std::max_element(sharedCounts.begin(), sharedCounts.end()) - sharedCounts.begin());
    if (sharedCounts[third] < 8) return;
    const InteriorOrientation cameraA = pairCamera(a), cameraB = pairCamera(b), cameraOfThird = pairCamera(third);
    // Sums up how closely points fit, within 6 pixels: the mean error of a few that fit would not be meaningful.
    const auto support = [&](PairPose& candidate) {
        // Each candidate gets its own points and its own pose of the third image, so that
        // candidates compete only by how well the three images agree.
        const auto [first, second] = candidate.Orientations();
        std::vector<Obs> observations;
        std::vector<Point3D> points;
        for (size_t k = 0; k < candidate.tiePoints.size(); ++k) {
            const int t = candidate.tiePoints[k];
            const auto found = std::find(tiePointImages[t].begin(), tiePointImages[t].end(), third);
            Point3D point;
            double unused = 0;
            if (found == tiePointImages[t].end()
                || !computeIntersection(candidate.inA[k], cameraA, first, candidate.inB[k], cameraB, second, point, unused))
                continue;
            // tiePointObs[t] runs parallel to tiePointImages[t], so the position of the image also
            // finds its observation.
            observations.push_back(obs[tiePointObs[t][found - tiePointImages[t].begin()]]);
            points.push_back(point);
        }
        double thirdPose[10]{}, sum = 0;
        resectCamera(observations, points, thirdPose, cameraOfThird);
        ExteriorOrientation orientation;
        std::copy_n(thirdPose, 3, orientation.translation);
        setRotationFromVector(orientation, thirdPose[3], thirdPose[4], thirdPose[5]);
        for (size_t i = 0; i < observations.size(); ++i) {
            const ProjectedPoint pixel = project(cameraOfThird, orientation, points[i]);
            // An error of 2 pixels adds 4, one of 10 adds nothing, so a single outlier cannot
            // spoil a good candidate.
            sum += std::max(0.0, 6 - std::hypot(pixel.u - observations[i].x, pixel.v - observations[i].y));
        }
        return sum;
    };
    std::vector<cv::Mat> rotations, translations, normals;
    const auto scale = [](double factor) { return cv::Matx33d::diag({factor, factor, 1}); };
    // Scaling by the focal lengths turns the homography between pixels into one between normalised
    // coordinates, which is why the camera matrix passed along is the identity.
    cv::decomposeHomographyMat(scale(1 / cameraB.focalLength) * cv::Matx33d(homography) * scale(cameraA.focalLength), cv::Matx33d::eye(),
                               rotations, translations, normals);
    // The existing pose is scored first and replaced only by a strictly better one, so it survives
    // a tie.
    double bestSupport = support(pose);
    for (size_t i = 0; i < rotations.size(); ++i) {
        PairPose candidate = pose;
        std::copy_n(rotations[i].ptr<double>(), 9, candidate.rotation);
        // The decomposition gives translations relative to the distance of the plane; here they
        // get length 1. The header has the right size and type, so the result is written straight
        // into candidate.translation.
        cv::normalize(translations[i], cv::Mat(3, 1, CV_64F, candidate.translation));
        if (const double result = support(candidate); result > bestSupport) {
            bestSupport = result;
            pose = candidate;
        }
    }
}

// Puts a at position 0 and b at position 1 of the network, and each match whose rays intersect
// becomes a point with two observations. Returns false, with the lists emptied again, if fewer
// than half of commonCount became points.
bool FreeNetworkBuilder::seedNetwork(int a, int b, int commonCount, PairPose& pose) {
    imageCameras[0] = pairCamera(a);
    imageCameras[1] = pairCamera(b);
    std::tie(imageOrientations[0], imageOrientations[1]) = pose.Orientations();
    imageNetworkPosition[a] = 0;
    imageNetworkPosition[b] = 1;
    for (size_t k = 0; k < pose.tiePoints.size(); ++k) {
        Point3D point;
        double unused = 0;
        if (!computeIntersection(pose.inA[k], imageCameras[0], imageOrientations[0], pose.inB[k], imageCameras[1], imageOrientations[1],
                                 point, unused))
            continue;
        // Both indices are taken before anything is appended: p is the new point, o its
        // observation in a, and o + 1 the one in b.
        const int p = int(points.size()), o = int(adjustObs.size());
        points.push_back(point);
        adjustObs.insert(adjustObs.end(), {pose.inA[k], pose.inB[k]});
        adjustObsPoint.insert(adjustObsPoint.end(), {p, p});
        adjustObsImage.insert(adjustObsImage.end(), {0, 1});
        tiePointPoint[pose.tiePoints[k]] = p;
        pointTiePoint[p] = pose.tiePoints[k];
        pointImages[p].insert(pointImages[p].end(), {0, 1});
        pointAdjustObs[p].insert(pointAdjustObs[p].end(), {o, o + 1});
    }
    // With 100 common tie points, 50 points are enough and 49 are not.
    if (commonCount <= 2 * int(points.size())) return true;

    // Undoes the steps above so that the next pair starts again at index 0. imageOrientations is
    // left as it is: the next seed overwrites its first two entries, and InitializeFirstPair
    // resets it itself.
    adjustObs.clear();
    points.clear();
    adjustObsPoint.clear();
    adjustObsImage.clear();
    imageCameras.assign(numImages, {});
    std::fill(tiePointPoint.begin(), tiePointPoint.end(), -1);
    std::fill(pointTiePoint.begin(), pointTiePoint.end(), -1);
    for (auto& list : pointImages) list.clear();
    for (auto& list : pointAdjustObs) list.clear();
    imageNetworkPosition[a] = imageNetworkPosition[b] = -1;
    return false;
}

// Returns the number of tie points that the chosen pair shares, or -1 if no pair is left or the
// chosen one shares fewer than 8. first and second may then still hold a rejected pair, so check
// the result before using them.
int FreeNetworkBuilder::findFirstPair(int& first, int& second, const std::vector<std::pair<int, int>>& excluded) {
    std::vector<std::vector<int>> triedPartners(numImages);
    // Stored in both directions, because imagePairs may list a pair under either image.
    const auto markTried = [&](int a, int b) { triedPartners[a].push_back(b); triedPartners[b].push_back(a); };
    for (const auto& [a, b] : excluded) markTried(a, b);
    for (;;) {
        const auto forEachUntried = [&](auto&& visit) {
            for (int i = 0; i < numImages; ++i)
                for (const auto& [j, count] : imagePairs[i])
                    if (std::find(triedPartners[i].begin(), triedPartners[i].end(), j) == triedPartners[i].end()) visit(i, j, count);
        };
        // Worked out anew in each round, as the strongest pair may have been tried by now. With
        // counts 400, 310 and 120 the target is 300 and 310 wins; once that has failed, 400 is
        // nearer than 120.
        int maxCount = -1, minDifference = 999999;
        forEachUntried([&](int, int, int count) { maxCount = std::max(maxCount, count); });
        if (maxCount < 0) return -1;
        const int target = 3 * maxCount / 4;  // not the strongest pair: its baseline is short
        forEachUntried([&](int i, int j, int count) {
            if (std::abs(count - target) >= minDifference) return;
            minDifference = std::abs(count - target);
            first = i;
            second = j;
        });
        const int commonCount = std::find_if(imagePairs[first].begin(), imagePairs[first].end(), [&](const auto& pair) {
                               return pair.first == second;
                           })->second;
        if (commonCount < 8) return -1;
        PairPose pose;
        if (orientPair(first, second, pose) && seedNetwork(first, second, commonCount, pose)) return commonCount;
        // Each failure removes a pair from the choice, which is what ends the loop.
        markTried(first, second);
    }
}

// Tries the partners of a given image from the strongest down, unlike findFirstPair with its
// target below the maximum. With counts 40, 25 and 8 it tries 40, then 25, then returns -1, as 9
// is the minimum. Without candidates, all partners of the image compete.
int FreeNetworkBuilder::seedWithPartner(int first, int& second, const std::vector<int>* candidates) {
    std::vector<uint8_t> tried(numImages);
    for (;;) {
        int maxCount = -1;
        const auto consider = [&](int j, int count) {
            if (tried[j] || count <= maxCount) return;
            maxCount = count;
            second = j;
        };
        const auto& pairs = imagePairs[first];
        if (candidates) {
            for (int j : *candidates) {
                const auto found = std::find_if(pairs.begin(), pairs.end(), [&](const auto& pair) { return pair.first == j; });
                // Candidates that are not paired with the first image are skipped.
                if (found != pairs.end()) consider(j, found->second);
            }
        } else for (const auto& [j, count] : pairs) consider(j, count);
        if (maxCount < 9) return -1;
        tried[second] = 1;
        PairPose pose;
        if (orientPair(first, second, pose) && seedNetwork(first, second, maxCount, pose)) return maxCount;
    }
}

int FreeNetworkBuilder::initializeFirstPair(int first, int& second) { return seedWithPartner(first, second, nullptr); }
int FreeNetworkBuilder::initializeFirstPair(int first, int& second, const std::vector<int>& candidates) {
    return seedWithPartner(first, second, &candidates);
}

int FreeNetworkBuilder::InitializeFirstPair(int first, int second) {
    PairPose pose;
    if (!orientPair(first, second, pose)) return 0;
    // After a failed seed the points are already cleared, so the function returns 0. The
    // orientations still have to be reset here.
    if (!seedNetwork(first, second, int(pose.tiePoints.size()), pose)) imageOrientations.assign(numImages, {});
    return int(points.size());
}

// Only compares counts and orients nothing. Without any pairs, first and second stay unchanged.
void FreeNetworkBuilder::FindFirstPair(int& first, int& second) {
    int maxCount = -1;
    for (int i = 0; i < numImages; ++i)
        for (const auto& [j, count] : imagePairs[i])
            if (count > maxCount) {
                maxCount = count;
                first = i;
                second = j;
            }
}

void FreeNetworkBuilder::findTiePointsInCommon(int a, int b, std::vector<Obs>& inA, std::vector<Obs>& inB, std::vector<int>& tiePoints) {
    // Uses the observation lists of both images, instead of iterating over all tie points.
    const auto tiePointsOf = [&](int image) {
        std::vector<int> result;
        result.reserve(imageObs[image].size());
        for (int o : imageObs[image]) result.push_back(obsTiePoint[o]);
        // set_intersection needs sorted input, and removing duplicates keeps a tie point that an
        // image observes twice from appearing twice in the result.
        std::sort(result.begin(), result.end());
        result.erase(std::unique(result.begin(), result.end()), result.end());
        return result;
    };
    const std::vector<int> tiePointsA = tiePointsOf(a), tiePointsB = tiePointsOf(b);
    // Appends, and the loop below goes over the whole list, so all three lists must be empty on
    // entry. inA and inB then follow the order of tiePoints, provided that a tie point lists each
    // image once.
    std::set_intersection(tiePointsA.begin(), tiePointsA.end(), tiePointsB.begin(), tiePointsB.end(), std::back_inserter(tiePoints));
    for (int t : tiePoints)
        for (size_t k = 0; k < tiePointImages[t].size(); ++k) {
            if (tiePointImages[t][k] == a) inA.push_back(obs[tiePointObs[t][k]]);
            if (tiePointImages[t][k] == b) inB.push_back(obs[tiePointObs[t][k]]);
        }
}

void FreeNetworkBuilder::ChoosePoints(int n, int k, int* out) {
    // With k > n there would not be enough different numbers and the loop below could not end. out
    // is left untouched.
    if (k > n || k < 1) return;
    for (int i = 0; i < k;) {
        out[i] = randomIndex(randomEngine, n);
        // i advances only for a number not drawn before; a duplicate is overwritten by the next
        // draw.
        if (std::find(out, out + i, out[i]) == out + i) ++i;
    }
}

}
