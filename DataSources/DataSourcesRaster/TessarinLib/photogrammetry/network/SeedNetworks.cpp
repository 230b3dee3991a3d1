/*
 * Builds small networks from many starting images and joins them into one. BuildNetwork grows a
 * block around each image not yet covered, and mergeBlocks joins blocks that share tie points,
 * with alignBlock bringing each into the coordinate system of the group it enters. takeLargest
 * puts the biggest result into the builder's members. The blocks are worked on one after another
 * in those same members, so a finished block is copied out before the next seed resets them.
 */
#include <algorithm>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

// The two lists run in parallel; an image's slot is its index in both.
struct FreeNetworkBuilder::OrientedImages {
    std::vector<int> images;
    std::vector<ExteriorOrientation> orientations;
};

// Entries at the same index belong to one observation. The residuals are an output, written by
// computeIntersection.
struct FreeNetworkBuilder::TiePointRays {  // of one tie point, seen from some oriented images
    std::vector<Obs> obs, residuals;
    std::vector<InteriorOrientation> cameras;
    std::vector<ExteriorOrientation> orientations;
    std::vector<int> slots;
};

namespace {

// Maps a point p to scale * rotation * p + translation.
struct Similarity { double scale, rotation[9], translation[3]; };

Point3D applySimilarity(const Similarity& s, const Point3D& p) {
    const double* const r = s.rotation;
    return {s.scale * (r[0] * p.x + r[1] * p.y + r[2] * p.z) + s.translation[0],
            s.scale * (r[3] * p.x + r[4] * p.y + r[5] * p.z) + s.translation[1],
            s.scale * (r[6] * p.x + r[7] * p.y + r[8] * p.z) + s.translation[2]};
}

void applySimilarity(const Similarity& s, ExteriorOrientation& image) {
    // The centre is computed while the old rotation is still in place and stored after the new one
    // is set.
    const Point3D centre = applySimilarity(s, projectionCentre(image));
    double rotation[9];
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            rotation[3 * i + j] = 0;
            // The image rotation is multiplied by the transposed similarity rotation. This cancels
            // the turn of the object space, so the image still sees the moved points in the same
            // directions.
            for (int k = 0; k < 3; ++k) rotation[3 * i + j] += image.rotation[3 * i + k] * s.rotation[3 * j + k];
        }
    // Rounding in the products can push an element just past 1, which setRotationFromMatrix would
    // refuse, leaving the old rotation with the new centre.
    clampRotation(rotation);
    setRotationFromMatrix(image, rotation);
    setCentre(image, centre);
}

}

// Collects the observations of tie point t in the given images and intersects their rays. slotOf
// must come from slotsOf(from.images). False if there are fewer than two observations or the
// intersection fails; rays is overwritten in either case.
bool FreeNetworkBuilder::intersectTiePoint(int t, const OrientedImages& from, const std::vector<int>& slotOf, TiePointRays& rays,
                                           Point3D& point) {
    rays = {};
    for (int o : tiePointObs[t]) {
        const int slot = slotOf[obsImage[o]];
        if (slot < 0) continue;
        const InteriorOrientation* const entry = listedCamera(obsImage[o]);
        rays.obs.push_back(obs[o]);
        rays.cameras.push_back(entry ? *entry : pairCamera(obsImage[o]));
        rays.orientations.push_back(from.orientations[slot]);
        rays.slots.push_back(slot);
    }
    rays.residuals.resize(rays.obs.size());
    return rays.obs.size() >= 2
           && computeIntersection(int(rays.obs.size()), rays.obs.data(), rays.cameras.data(), rays.orientations.data(), point,
                                  rays.residuals.data());
}

std::vector<int> FreeNetworkBuilder::slotsOf(const std::vector<int>& images) const {
    std::vector<int> slots(numImages, -1);
    // Going backwards lets the first occurrence of a repeated image win: {7, 3, 7} gives slot 0
    // for 7 and 1 for 3. Images not in the list keep -1.
    for (int i = int(images.size()) - 1; i >= 0; --i) slots[images[i]] = i;
    return slots;
}

// The result is in ascending order, which std::set_intersection in mergeBlocks depends on.
std::vector<int> FreeNetworkBuilder::tiePointsSeenTwice(const std::vector<int>& images) const {
    const std::vector<int> slots = slotsOf(images);
    std::vector<int> result;
    for (int t = 0; t < numTiePoints; ++t)
        if (std::count_if(tiePointImages[t].begin(), tiePointImages[t].end(), [&](int image) { return slots[image] >= 0; }) >= 2)
            result.push_back(t);
    return result;
}

// Transforms the block to the group's coordinate system, using the best of 2000 samples of three points.
bool FreeNetworkBuilder::alignBlock(const OrientedImages& group, OrientedImages& block, const std::vector<int>& tiePoints) {
    const std::vector<int> groupSlots = slotsOf(group.images), blockSlots = slotsOf(block.images);
    std::vector<Point3D> target, source;
    TiePointRays rays;
    for (int t : tiePoints) {
        Point3D a, b;
        // Each tie point is intersected once from the group and once from the block, giving the
        // same point in both coordinate systems. Unless both succeed it is dropped, so target and
        // source stay paired.
        if (!intersectTiePoint(t, group, groupSlots, rays, a) || !intersectTiePoint(t, block, blockSlots, rays, b)) continue;
        target.push_back(a);
        source.push_back(b);
    }
    if (target.size() < 3) return false;
    int bestCount = 0;
    Similarity bestSimilarity{};
    for (int sample = 0; sample < 2000; ++sample) {
        int k[3];
        ChoosePoints(int(target.size()), 3, k);
        Similarity s;
        // Three point pairs fix a similarity. Samples that give none are skipped but still use up
        // one of the 2000 tries.
        if (!absoluteOrientation({target[k[0]], target[k[1]], target[k[2]]}, {source[k[0]], source[k[1]], source[k[2]]}, s.scale,
                                 s.rotation, s.translation))
            continue;
        int count = 0;
        for (size_t i = 0; i < target.size(); ++i) {
            const Point3D p = applySimilarity(s, source[i]);
            const double dx = p.x - target[i].x, dy = p.y - target[i].y, dz = p.z - target[i].z;
            // Counts the pairs that agree within 0.02, a distance in units of the group's
            // coordinate system.
            count += dx * dx + dy * dy + dz * dz < 0.02 * 0.02;
        }
        if (count > bestCount) { bestCount = count; bestSimilarity = s; }
    }
    // Fewer than 16 agreeing pairs are taken as chance. The block is not changed before this test,
    // so after a failure it can still start a group of its own.
    if (bestCount < 16) return false;
    for (ExteriorOrientation& image : block.orientations) applySimilarity(bestSimilarity, image);
    return true;
}

// Intersects the group's tie points anew and refines its orientations by bundle adjustment. The
// points and residuals serve only this run and are discarded.
void FreeNetworkBuilder::adjustGroup(OrientedImages& group) {
    const std::vector<int> slots = slotsOf(group.images);
    std::vector<InteriorOrientation> groupCameras(group.images.size());
    std::vector<Point3D> groupPoints;
    std::vector<Obs> groupObs, newResiduals;
    std::vector<int> groupObsImage, groupObsPoint;
    TiePointRays rays;
    for (int t = 0; t < numTiePoints; ++t) {
        Point3D point;
        if (!intersectTiePoint(t, group, slots, rays, point)) continue;
        groupObs.insert(groupObs.end(), rays.obs.begin(), rays.obs.end());
        groupObsImage.insert(groupObsImage.end(), rays.slots.begin(), rays.slots.end());
        // Must come before the point is added, as the current size is the index it is about to
        // get.
        groupObsPoint.insert(groupObsPoint.end(), rays.obs.size(), int(groupPoints.size()));
        groupPoints.push_back(point);
    }
    // The observations hold slots of this group, so the builder's image list has to name the same
    // images in the same order. Its previous content is lost.
    imageInNetwork = group.images;
    runBundleAdjustment(groupCameras, group.orientations, groupPoints, groupObs, groupObsImage, groupObsPoint, newResiduals);
}

// Starts a group from each block not yet merged and keeps adding the block with the most tie
// points in common. Blocks that fit no group come back as groups of their own.
std::vector<FreeNetworkBuilder::OrientedImages> FreeNetworkBuilder::mergeBlocks(std::vector<OrientedImages> blocks, bool adjust) {
    constexpr size_t largestGroup = 170, minCommon = 50;
    std::vector<std::vector<int>> inBlock;
    // Computed once, as aligning a block changes its orientations but not its images.
    for (const OrientedImages& block : blocks) inBlock.push_back(tiePointsSeenTwice(block.images));
    std::vector<uint8_t> isMerged(blocks.size());
    std::vector<OrientedImages> groups;
    for (size_t start = 0; start < blocks.size(); ++start) {
        if (isMerged[start]) continue;
        isMerged[start] = 1;
        OrientedImages group = blocks[start];
        do {
            const std::vector<int> inGroup = tiePointsSeenTwice(group.images);
            size_t bestBlock = 0;
            std::vector<int> tiePoints, inBoth;
            for (size_t j = 0; j < blocks.size(); ++j) {
                if (isMerged[j]) continue;
                inBoth.clear();
                std::set_intersection(inGroup.begin(), inGroup.end(), inBlock[j].begin(), inBlock[j].end(), std::back_inserter(inBoth));
                if (inBoth.size() > tiePoints.size()) { bestBlock = j; tiePoints = inBoth; }
            }
            // At least 51 common tie points are needed. If the best block cannot be aligned, the
            // group ends here without trying the next best.
            if (tiePoints.size() <= minCommon || !alignBlock(group, blocks[bestBlock], tiePoints)) break;
            isMerged[bestBlock] = 1;
            const std::vector<int> slots = slotsOf(group.images);
            for (size_t i = 0; i < blocks[bestBlock].images.size(); ++i) {
                // An image in both keeps the orientation it has in the group.
                if (slots[blocks[bestBlock].images[i]] >= 0) continue;
                group.images.push_back(blocks[bestBlock].images[i]);
                group.orientations.push_back(blocks[bestBlock].orientations[i]);
            }
            if (adjust) adjustGroup(group);
        } while (!adjust || group.images.size() < largestGroup);
        groups.push_back(std::move(group));
    }
    return groups;
}

// Returns the number of images in the largest network, or the negative code E_ABORT if the tracker
// stops it.
int FreeNetworkBuilder::BuildNetwork(int blockSize, ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress) {
    const int targetSize = std::min(numImages, blockSize);
    constexpr GrowthRules rules{.knownCamera = true, .cautious = true};
    std::vector<uint8_t> isCovered(numImages);
    std::vector<OrientedImages> blocks;
    resetSlots();
    for (int seed = 0; seed < numImages; ++seed) {
        // Coverage only decides which images become seeds. It does not restrict growth, so blocks
        // can overlap, and the shared images and tie points are what mergeBlocks joins them by.
        if (isCovered[seed]) continue;
        if (showProgress) {
            if (mustStop(tracker)) return E_ABORT;
            status.FirePosition(seed);
        }
        initialize();
        clearNetwork();
        int partner;
        // A seed without a good enough partner is skipped but stays uncovered; a later block may
        // still take it in.
        if (initializeFirstPair(seed, partner) < 8) continue;
        imageInNetwork = {seed, partner};
        adjustNetwork(false);
        std::vector<int> outliers;
        findLargeResiduals(residuals, outliers);
        removeBadPoints(outliers);
        // Screening can remove the last point, here as well as during growth and the final
        // adjustment, so each of these stages is followed by this test.
        if (points.empty()) continue;
        markAdjustedTiePoints();
        GrowthState state;
        while (state.size < targetSize && growOnce(rules, state) && state.size <= maxNetworkImages) {}
        if (points.empty()) continue;
        adjustIteratively([this] { adjustNetwork(false); });
        if (points.empty()) continue;
        for (int image : imageInNetwork) isCovered[image] = 1;
        // Only as many orientations as the network has images are copied, which keeps the two
        // lists of the block equally long.
        blocks.push_back({imageInNetwork, {imageOrientations.begin(), imageOrientations.begin() + long(imageInNetwork.size())}});
    }
    // The inner call merges with adjustment up to the size limit; the outer one joins the
    // resulting groups without either.
    return takeLargest(mergeBlocks(mergeBlocks(std::move(blocks), true), false));
}

// Joins finished networks, one per entry, where images[i] and orientations[i] must match in
// length. Empty ones are skipped. The result is in the coordinate system of the first network of
// the winning group.
int FreeNetworkBuilder::joinFrames(const std::vector<std::vector<int>>& images,
                                   const std::vector<std::vector<ExteriorOrientation>>& orientations) {
    std::vector<OrientedImages> blocks;
    for (size_t i = 0; i < images.size(); ++i)
        if (!images[i].empty()) blocks.push_back({images[i], orientations[i]});
    return takeLargest(mergeBlocks(std::move(blocks), false));
}

// On equal sizes the first group wins; without groups the network becomes empty and 0 is returned.
// Only images and orientations are replaced, so points and observations still belong to whatever
// was built last.
int FreeNetworkBuilder::takeLargest(std::vector<OrientedImages> groups) {
    const auto largest = std::max_element(groups.begin(), groups.end(),
                                          [](const auto& a, const auto& b) { return a.images.size() < b.images.size(); });
    imageInNetwork = largest == groups.end() ? std::vector<int>() : std::move(largest->images);
    imageOrientations = largest == groups.end() ? std::vector<ExteriorOrientation>() : std::move(largest->orientations);
    return int(imageInNetwork.size());
}

}
