/*
 * Checks the network builders and the numerical steps beneath them against synthetic image blocks,
 * whose true projection centres, rotations and tie points are known. A test usually makes a
 * SyntheticBlock, may spoil some of its observations, hands it to a builder, and compares the
 * centres that come back with the true ones. Networks built without positions have a frame of
 * their own, so they are first fitted to the truth; those built with known positions are compared
 * directly. The builders receive plain pointers into the block, so a test has to finish changing
 * the block's arrays before it makes a builder. Steps that a builder does not offer publicly are
 * reached through a friend struct.
 */
#include <gtest/gtest.h>
#include <algorithm>
#include <cmath>
#include <numeric>
#include "photogrammetry/network/FreeNetworkBuilderParallel.h"
#include "photogrammetry/network/ImageBlocks.h"
#include "photogrammetry/network/ModelEstimator.h"
#include "photogrammetry/network/PCGBundleAdjustment.h"
#include "photogrammetry/network/RelativeOrientation.h"
#include "photogrammetry/network/SyntheticBlock.h"

inline namespace tessarin {

struct FreeNetworkBuilderTest {  // a friend: some rules show only inside
    // ChoosePoints writes through a bare pointer, so the vector must have its k elements before
    // the call.
    static std::vector<int> choose(FreeNetworkBuilder& builder, int n, int k) {
        std::vector<int> out(k);
        builder.ChoosePoints(n, k, out.data());
        return out;
    }
    static std::vector<int> large(FreeNetworkBuilder& builder, std::vector<Obs> residuals) {
        std::vector<int> found;
        builder.findLargeResiduals(residuals, found);
        return found;
    }
    static std::pair<double, double> means(FreeNetworkBuilder& builder, const std::vector<Obs>& residuals) {
        double mean, screened;
        builder.calcRootMeanSquareError(residuals, mean, screened);
        return {mean, screened};
    }
    // One focal length serves both images. The matched observations and tie points that
    // computeEssential also hands back are dropped, as the tests look only at the rotation and the
    // baseline.
    static bool essential(FreeNetworkBuilder& builder, int a, int b, double focal, double* rotation, double* translation) {
        std::vector<Obs> inA, inB;
        std::vector<int> tiePoints;
        return builder.computeEssential(a, b, focal, focal, rotation, translation, inA, inB, tiePoints);
    }
    // The reset comes first so that one builder can orient pair after pair, as the test over hills
    // does; a pair would otherwise start from what the last one left behind.
    static int orientPair(FreeNetworkBuilder& builder, int first, int second) {
        builder.initializeNetwork();
        return builder.InitializeFirstPair(first, second);
    }
    // Call orientPair(builder, 0, 1) first: this uses the orientations and observations that it
    // leaves in the builder. One observation is moved by 1000 in x and the pair is adjusted again.
    // The result is the distance between the two centres, which would drop towards 0 if the
    // adjustment shrank the network to please the wrong match.
    static double baselineBesideWrongMatch(FreeNetworkBuilder& builder) {
        builder.imageInNetwork = {0, 1};
        builder.adjustObs[1].x += 1000;
        builder.adjustNetwork(true);
        const Point3D a = projectionCentre(builder.imageOrientations[0]), b = projectionCentre(builder.imageOrientations[1]);
        return std::hypot(a.x - b.x, a.y - b.y, a.z - b.z);
    }
    // The overloads differ in what is known of the camera: here a focal length alone, below a full
    // interior orientation. With a focal length of 0 it is estimated as well and comes back in
    // pose[6].
    static double resect(FreeNetworkBuilder& builder, std::vector<Obs> obs, std::vector<Point3D> points, double* pose, double focalLength) {
        return builder.resectCamera(obs, points, pose, focalLength);
    }
    static double resect(FreeNetworkBuilder& builder, std::vector<Obs> obs, std::vector<Point3D> points, double* pose,
                         const InteriorOrientation& camera) {
        return builder.resectCamera(obs, points, pose, camera);
    }
    // Gives the order in which blocks enter the merged network. Images are numbered straight
    // through the blocks, so the first image of a block identifies it: sizes 20, 30, 12 and 8
    // start at images 0, 20, 50 and 62. Meeting image 50 in the network therefore means block 2. A
    // size of 0 is not allowed, because the first image of each block is read.
    static std::vector<int> mergeOrder(int blockSize, const std::vector<FreeNetworkBuilder::BlockStatistics>& statistics,
                                       const std::vector<int>& sizes) {
        FreeNetworkBuilderParallel builder;
        std::vector<std::vector<int>> images;
        std::vector<std::vector<ExteriorOrientation>> orientations;
        int next = 0;
        for (int size : sizes) {
            images.emplace_back();
            for (int i = 0; i < size; ++i) images.back().push_back(next++);
            orientations.emplace_back(size);
        }
        // One flag per image, all 0, so that no image counts as merged at the start.
        std::vector<int> placed(next), order;
        builder.SetNetworkResultsBySequence(statistics, {}, images, orientations, blockSize, placed);
        for (int image : builder.returnImageInNetwork())
            for (size_t k = 0; k < images.size(); ++k) if (images[k][0] == image) order.push_back(int(k));
        return order;
    }
};
using Inside = FreeNetworkBuilderTest;

namespace {

// The observation arrays are passed as addresses inside the block. Keep the block alive while the
// builder is in use, and add no observations to it in that time, since a growing vector may move
// its elements.
FreeNetworkBuilder builderOf(const SyntheticBlock& block, const ConfigIncrementalBuilder& config = {}) {
    return {block.numImages(),
            block.numPoints(),
            block.numObs(),
            block.obs.data(),
            block.obsImage.data(),
            block.obsTiePoint.data(),
            block.imageCamera,
            true,
            block.cameras,
            4000,
            config};
}

// This builder stores the three observation arrays as pointers, and a copy of it shares them, so
// the block has to outlive them all. The camera indexes and the cameras are held as vectors of its
// own.
FreeNetworkBuilderParallel parallelBuilderOf(const SyntheticBlock& block) {
    return {block.numImages(),
            block.numPoints(),
            block.numObs(),
            block.obs.data(),
            block.obsImage.data(),
            block.obsTiePoint.data(),
            block.imageCamera,
            true,
            block.cameras,
            4000,
            {}};
}

// The largest distance between the true centres and those of the network, transformed to them.
double worstCentre(FreeNetworkBuilder& builder, const std::vector<Point3D>& centres, const std::vector<int>& images,
                   const std::vector<ExteriorOrientation>& orientations) {
    // The builder only lends its absoluteOrientation here, so a default-constructed one will do
    // for results that come from another builder.
    std::vector<Point3D> truth, found;
    for (size_t i = 0; i < images.size(); ++i) {
        truth.push_back(centres[images[i]]);
        found.push_back(projectionCentre(orientations[i]));
    }
    double scale, r[9], t[3], worst = 0;
    // Without a transformation there is nothing to measure. Infinity makes each upper limit in the
    // tests fail, where a 0 would pass as a perfect result.
    if (!builder.absoluteOrientation(truth, found, scale, r, t)) return INFINITY;
    for (size_t i = 0; i < truth.size(); ++i) {
        // The found centre is turned by the row-major matrix r, scaled and then shifted, in that
        // order, because t is given in the units of the true centres.
        const Point3D& p = found[i];
        worst = std::max(worst, std::hypot(scale * (r[0] * p.x + r[1] * p.y + r[2] * p.z) + t[0] - truth[i].x,
                                           scale * (r[3] * p.x + r[4] * p.y + r[5] * p.z) + t[1] - truth[i].y,
                                           scale * (r[6] * p.x + r[7] * p.y + r[8] * p.z) + t[2] - truth[i].z));
    }
    return worst;
}

// The same without a transformation: for networks that were built with known positions.
double farthestFrom(const std::vector<Point3D>& centres, FreeNetworkBuilder& builder) {
    // The two lists run in parallel: orientations[i] belongs to image images[i]. An empty network
    // gives 0, which would pass any limit, so the tests also check how many images were oriented.
    const std::vector<int> images = builder.returnImageInNetwork();
    const std::vector<ExteriorOrientation> orientations = builder.returnImages();
    double worst = 0;
    for (size_t i = 0; i < images.size(); ++i) {
        const Point3D found = projectionCentre(orientations[i]), &truth = centres[images[i]];
        worst = std::max(worst, std::hypot(found.x - truth.x, found.y - truth.y, found.z - truth.z));
    }
    return worst;
}

bool same(const std::vector<ExteriorOrientation>& a, const std::vector<ExteriorOrientation>& b) {  // bit for bit, padding aside
    // Both ends are passed, so lists of different length are unequal. The order counts too: the
    // same orientations in another sequence are a difference. A NaN equals nothing, not even
    // itself, so a single one makes the result false.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](const ExteriorOrientation& x, const ExteriorOrientation& y) {
        return std::equal(x.translation, x.translation + 3, y.translation)
               && std::equal(x.rotationVector, x.rotationVector + 3, y.rotationVector)
               && std::equal(x.rotation, x.rotation + 9, y.rotation);
    });
}

// Asks for a stop at the first question and counts the questions. The count lets a test tell a
// build that was stopped at once from one that went on asking, and shows when a build does not ask
// at all.
class StoppingTracker final : public ComObject<StoppingTracker, ITrackCancel> {
public:
    int asked = 0;
    HRESULT Continue(VARIANT_BOOL* goOn) override { ++asked; *goOn = VARIANT_FALSE; return S_OK; }
    HRESULT get_Progressor(IUnknown** progressor) override { *progressor = nullptr; return S_OK; }
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }
};

// The expected indexes are fixed numbers, so a change in the generator or in how its output is
// mapped to 0..n-1 shows up here, and with it a change in what the random searches try. Each list
// comes from a fresh builder, because a first draw would shift the next one.
TEST(ChoosePoints, DrawsTheSameOnEveryMachine) {
    FreeNetworkBuilder first, second;
    EXPECT_EQ(Inside::choose(first, 10, 5), (std::vector<int>{0, 8, 2, 6, 9}));
    EXPECT_EQ(Inside::choose(second, 50, 3), (std::vector<int>{30, 8, 20}));
}

TEST(Rotation, MatricesAndVectorsAgree) {
    ExteriorOrientation image;
    // A half turn about the x axis. Its angle is stored as a float, 3.1415927, which exceeds pi by
    // 8.742278e-8. The sine of that angle is -8.742278e-8, and this is what elements 5 and 7 must
    // show: the stored matrix is computed again from the rounded vector, so that matrix and vector
    // agree, and is no copy of the input with its zeros.
    const double half[9]{1, 0, 0, 0, -1, 0, 0, 0, -1};
    ASSERT_TRUE(setRotationFromMatrix(image, half));
    EXPECT_EQ(image.rotationVector[0], 3.1415927f);
    EXPECT_EQ(image.rotationVector[1], 0);
    EXPECT_NEAR(image.rotation[5], 8.742278e-8, 1e-14);
    EXPECT_NEAR(image.rotation[7], -8.742278e-8, 1e-14);
    // The trace is 3.0000001, so the cosine of the angle would be (3.0000001 - 1) / 2 =
    // 1.00000005, which no angle has. The call must refuse it and leave the vector of the half
    // turn in place.
    const double beyond[9]{1.0000001, 0, 0, 0, 1, 0, 0, 0, 1};
    EXPECT_FALSE(setRotationFromMatrix(image, beyond));
    EXPECT_EQ(image.rotationVector[0], 3.1415927f);

    const float vector[3]{0.3f, -0.5f, 0.2f};
    double derivatives[27], plus[9], minus[9];
    // Elements 9k to 9k+8 hold the derivative of the matrix by component k of the vector. They are
    // compared with the difference of two matrices 0.02 apart, whose own error is of the order of
    // 0.01 squared over 6, about 2e-5, and so well below the tolerance.
    rotationMatrixDerivatives(vector, derivatives);
    for (int k = 0; k < 3; ++k) {
        double step[3]{};
        step[k] = 0.01;
        rotationMatrixWithIncrement(vector, step, plus);
        step[k] = -0.01;
        rotationMatrixWithIncrement(vector, step, minus);
        for (int e = 0; e < 9; ++e) EXPECT_NEAR((plus[e] - minus[e]) / 0.02, derivatives[9 * k + e], 1e-4);
    }
}

TEST(Screening, FindsOutliersAndMeans) {
    FreeNetworkBuilder builder;
    // The three special residuals follow the ordinary ones, so with 100 of those they have the
    // indexes 100, 101 and 102.
    const auto list = [](int ordinary) {
        std::vector<Obs> residuals(ordinary, Obs{0.125f, -0.125f});
        residuals.insert(residuals.end(), {{2.5f, 0}, {30, 0}, {2, -2}});
        return residuals;
    };
    // The limit depends on the rest of the list: 2.5 is large among 100 ordinary residuals, but
    // not among 20, where only the 30 stands out. Length alone does not decide either, as (2, -2)
    // is longer than (2.5, 0) and is not listed.
    EXPECT_EQ(Inside::large(builder, list(100)), (std::vector<int>{100, 101}));
    EXPECT_EQ(Inside::large(builder, list(20)), (std::vector<int>{21}));
    // The lengths are 5, 1, 20 and 21. The first result leaves out the 21 and is (5 + 1 + 20) / 3
    // = 26 / 3; the second covers all four and is 47 / 4 = 11.75. Both are plain means of the
    // lengths, and 20 still counts as ordinary.
    const auto [mean, screened] = Inside::means(builder, {{3, 4}, {0, 1}, {0, 20}, {21, 0}});
    EXPECT_NEAR(mean, 26.0 / 3, 1e-6);
    EXPECT_NEAR(screened, 11.75, 1e-6);
}

TEST(RelativeOrientation, NullSpaceIsOrthonormalAndSolvesThePairs) {
    std::mt19937 random(2);
    std::uniform_real_distribution<float> coordinate(-0.5f, 0.5f);
    for (int round = 0; round < 200; ++round) {
        float a[10], b[10];
        for (int i = 0; i < 10; ++i) { a[i] = coordinate(random); b[i] = coordinate(random); }
        double basis[36];
        computeFivePointNullSpace(a, b, basis);
        for (int i = 0; i < 4; ++i) {
            // Products are symmetric, so j up to i is enough. With i equal to j the product is the
            // squared length, which must be 1; otherwise it must be 0.
            for (int j = 0; j <= i; ++j) {
                double product = 0;
                for (int k = 0; k < 9; ++k) product += basis[9 * i + k] * basis[9 * j + k];
                ASSERT_NEAR(product, i == j, 1e-9);
            }
            for (int k = 0; k < 5; ++k) {
                // The row holds the factors of the nine matrix elements, row by row, in the
                // condition that b times the matrix times a is 0, where a and b are extended by a
                // 1. The products are rounded to float before they are widened, which is why the
                // tolerance is looser than that for the orthonormality.
                const double row[9]{b[2 * k] * a[2 * k],
                                    b[2 * k] * a[2 * k + 1],
                                    b[2 * k],
                                    b[2 * k + 1] * a[2 * k],
                                    b[2 * k + 1] * a[2 * k + 1],
                                    b[2 * k + 1],
                                    a[2 * k],
                                    a[2 * k + 1],
                                    1};
                double sum = 0;
                for (int e = 0; e < 9; ++e) sum += row[e] * basis[9 * i + e];
                ASSERT_NEAR(sum, 0, 1e-6);
            }
        }
    }
}

// Without tilt the relative rotation is the identity, and the essential matrix is the
// skew-symmetric matrix of the baseline, with zeros on its diagonal. A solution that fixes the
// scale by setting the last element to 1 would find nothing here.
TEST(RelativeOrientation, FindsASidewaysBaseline) {  // whose essential matrix ends in 0
    SyntheticBlock block({.strips = 1, .perStrip = 2, .noise = 0, .tilt = 0});
    for (int o = 1; o < block.numObs(); ++o)  // the first common tie point is seen twice in one image: the others still pair up
        if (block.obsTiePoint[o] == block.obsTiePoint[o - 1]) {
            block.obs.push_back(Obs(block.obs[o]));
            block.obsImage.push_back(int(block.obsImage[o]));
            block.obsTiePoint.push_back(int(block.obsTiePoint[o]));
            break;
        }
    // Made only now, as the arrays grew above and their earlier addresses may no longer hold.
    FreeNetworkBuilder builder = builderOf(block);
    double r[9], t[3];
    ASSERT_TRUE(Inside::essential(builder, 0, 1, 3000, r, t));
    double baseline[3];
    const Point3D d{block.centres[1].x - block.centres[0].x, block.centres[1].y - block.centres[0].y,
                    block.centres[1].z - block.centres[0].z};
    const double length = std::hypot(d.x, d.y, d.z);
    // With the first camera at the origin, the translation of the second is minus its rotation
    // times the vector between the centres. Images alone do not tell the length of the baseline,
    // so the vector is divided by its length before the comparison.
    for (int i = 0; i < 3; ++i)
        baseline[i] = -(block.images[1].rotation[3 * i] * d.x + block.images[1].rotation[3 * i + 1] * d.y
                        + block.images[1].rotation[3 * i + 2] * d.z)
                      / length;
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(t[i], baseline[i], 1e-3);
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(r[i], i % 4 == 0, 1e-3);
}

// In hills, some plane fits a third of the points by chance, and gives wrong camera poses.
TEST(FirstPair, LooksWhereItLookedOverHills) {
    for (unsigned seed = 9; seed <= 11; ++seed) {
        const SyntheticBlock block({.strips = 1, .perStrip = 6, .forward = 100, .pointSpacing = 80, .noise = 0.8, .wrong = 0.1,
                                    .ahead = 0.6, .relief = 50, .seed = seed});
        FreeNetworkBuilder builder = builderOf(block);
        for (int i = 0; i + 1 < block.numImages(); ++i) {
            ASSERT_GT(Inside::orientPair(builder, i, i + 1), 0);
            const ExteriorOrientation found = builder.returnImages()[1];  // in the frame of the first
            const double *const first = block.images[i].rotation, *const truth = block.images[i + 1].rotation + 6;
            // Elements 6 to 8 of a rotation are the viewing axis. The true axis of the second
            // image is turned into the frame of the first, by the inner products with the rows of
            // the first rotation, and then multiplied with the axis found. The result is the
            // cosine of the angle between them.
            double cosine = 0;
            for (int k = 0; k < 3; ++k) cosine += found.rotation[6 + k] * std::inner_product(truth, truth + 3, first + 3 * k, 0.0);
            EXPECT_GT(cosine, 0.999) << "seed " << seed << ", image " << i;  // 2.6 degrees
        }
    }
}

// The rays of a wrong match diverge, and so does its point. The rest must not shrink to nothing because of that.
TEST(SparseBundleAdjustment, KeepsItsScaleBesideAWrongMatch) {
    const SyntheticBlock block({.strips = 1, .perStrip = 2, .pointSpacing = 55});
    FreeNetworkBuilder builder = builderOf(block);
    ASSERT_GT(Inside::orientPair(builder, 0, 1), 200);  // a unit apart
    EXPECT_GT(Inside::baselineBesideWrongMatch(builder), 0.5);
}

TEST(AbsoluteOrientation, MeanScaleAndLines) {
    FreeNetworkBuilder builder;
    double scale, r[9], t[3];
    // Seen from their centre, the target points lie 2, 2, 3 and 3 away, the source points 2, 2, 1
    // and 1. The scale is the mean of the four ratios, (1 + 1 + 3 + 3) / 4 = 2. Least squares
    // would give 14 / 10 and the ratio of the sums 10 / 6, so the test tells these rules apart.
    ASSERT_TRUE(builder.absoluteOrientation({{12, 0, 0}, {8, 0, 0}, {10, 3, 0}, {10, -3, 0}},
                                            {{2, 0, 0}, {-2, 0, 0}, {0, 1, 0}, {0, -1, 0}}, scale, r, t));
    EXPECT_NEAR(scale, 2, 1e-12);
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(r[i], i % 4 == 0, 1e-12);
    EXPECT_NEAR(t[0], 10, 1e-12);
    // Target points that all coincide fix neither scale nor direction, so the call has to report
    // failure.
    EXPECT_FALSE(builder.absoluteOrientation({{1, 1, 1}, {1, 1, 1}}, {{0, 0, 0}, {1, 0, 0}}, scale, r, t));
    // Over a length of 300, an offset of 10 still counts as straight and one of 30 does not. Two
    // points are a line in any case.
    EXPECT_TRUE(builder.StraightLine({{0, 0, 0}, {100, 0, 0}, {200, 0, 0}, {300, 10, 0}}));
    EXPECT_FALSE(builder.StraightLine({{0, 0, 0}, {100, 0, 0}, {200, 0, 0}, {300, 30, 0}}));
    EXPECT_TRUE(builder.StraightLine({{0, 0, 0}, {100, 0, 0}}));
}

TEST(Resection, RecoversAPose) {
    SyntheticBlock block({.strips = 1, .perStrip = 1, .pointSpacing = 100, .noise = 0, .tilt = 0.1});
    FreeNetworkBuilder builder;
    std::vector<Obs> obs = block.obs;
    obs[3].x += 500;  // a wrong match
    double pose[10]{};
    EXPECT_LT(Inside::resect(builder, obs, block.points, pose, block.cameras[0]), 0.01);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(pose[3 + i], block.images[0].rotationVector[i], 1e-5);
    // Focal length 0 asks for an estimate of it. The pose has one more unknown then, so the limit
    // on the error is wider than with the known camera.
    EXPECT_LT(Inside::resect(builder, obs, block.points, pose, 0.0), 0.1);
    EXPECT_NEAR(pose[6], 3000, 5);
    // A list as short as six gives exactly 10000, far above what the usable calls return, so a
    // caller that compares errors will reject it.
    EXPECT_EQ(Inside::resect(builder, {obs.begin(), obs.begin() + 6}, {block.points.begin(), block.points.begin() + 6}, pose, 3000.0),
              10000.0);
}

TEST(FundementalRansac, SeparatesWrongPairs) {
    std::vector<Obs> first, second;
    std::vector<bool> expected;
    std::mt19937 random(5);
    std::uniform_real_distribution<double> x(-800, 800), depth(700, 1300);
    for (int i = 0; i < 40; ++i) {  // two views side by side: epipolar lines are rows
        // The shift along the row runs from 300000 / 1300 = 231 to 300000 / 700 = 429 pixels with
        // the depth and fits the geometry at any value. The 50 rows added to each fifth pair do
        // not, which makes 8 of the 40 wrong.
        const double u = x(random), v = x(random);
        first.push_back({float(u), float(v)});
        second.push_back({float(u - 300000 / depth(random)), float(v + (i % 5 == 0 ? 50 : 0))});
        expected.push_back(i % 5 != 0);
    }
    // The second run must give the same flags, so nothing that the first one leaves behind may
    // influence it.
    for (int run = 0; run < 2; ++run) {
        bool flags[40];
        FreeNetworkBuilder::FundementalRansac(first, second, flags, 1);
        for (int i = 0; i < 40; ++i) EXPECT_EQ(flags[i], expected[i]) << i;
    }
    // The flags start uninitialized, so the counts of 0 below also need the function to write each
    // flag when it finds no solution. Points on one line do not determine the geometry.
    bool flags[12];
    std::vector<Obs> line;
    for (int i = 0; i < 12; ++i) line.push_back({float(i), float(i)});
    FreeNetworkBuilder::FundementalRansac(line, {second.begin(), second.begin() + 12}, flags, 1);
    EXPECT_EQ(std::count(flags, flags + 12, true), 0);
    // Seven pairs are too few, even though five of them are right (0 and 5 are the wrong ones).
    FreeNetworkBuilder::FundementalRansac({first.begin(), first.begin() + 7}, {second.begin(), second.begin() + 7}, flags, 1);
    EXPECT_EQ(std::count(flags, flags + 7, true), 0);
}

TEST(PCGBundleAdjustment, IndexScaleAndJacobians) {
    SyntheticBlock block({.strips = 1, .perStrip = 3, .pointSpacing = 150, .noise = 0, .cameras = 1, .tilt = 0.1});
    // Images 0 and 2 share camera 0, and image 1 has camera 1. Groups of different size make a
    // mistake in the index arithmetic visible. The distortion values are spread over both cameras
    // so that their terms take part in the projection.
    block.cameras = {block.cameras[0], block.cameras[0]};
    block.cameras[0].k1 = 0.05;  block.cameras[0].p1 = 0.01;  block.cameras[1].k2 = -0.03;  block.cameras[1].p2 = 0.02;
    int imageCamera[3]{0, 1, 0};
    PCGBundleAdjustment a;
    a.nImages = 3;  a.exterior = block.images.data();
    a.nCameras = 2;  a.interior = block.cameras.data();  a.imageCamera = imageCamera;
    a.nPoints = block.numPoints();  a.objectPoints = block.points.data();
    a.nObservations = block.numObs();  a.observations = block.obs.data();
    a.observationImage = block.obsImage.data();  a.observationPoint = block.obsTiePoint.data();
    // The order matters: each scale is computed before it is applied, and the storage is allocated
    // after the scaling. The focal scale turns the focal length of 3000 into 0.5.
    a.computeSceneScale();  a.scaleScene();  a.computeFocalScale();  a.scaleInterior();
    EXPECT_NEAR(a.focalScale, 0.5 / 3000, 1e-9);
    ASSERT_EQ(a.allocate(), 1);
    EXPECT_EQ(a.nParameters, 3 * 6 + 2 * 8 + 3 * a.nPoints);
    // A group holds the images of one camera and then the camera. Group 0 has 2 * 6 + 8 = 20
    // parameters, so group 1 starts at 20. Its blocks of the normal matrix take 2 * 36 for the
    // images, 2 * 48 between images and camera and 64 for the camera, 232 in all.
    EXPECT_EQ(a.groupParameterStart[1], 20);
    EXPECT_EQ(a.groupBlockStart[1], 232);

    a.computeJacobians();
    // Image and camera derivatives are stored in the order of the images, point derivatives in the
    // order of the points, hence the two positions q and p. Per observation there are 2 rows of 6,
    // of 8 and of 4 values; the fourth value of a point row is not a derivative that is tested.
    // Parameters 0 to 5 are the image, 6 to 13 the camera, 14 to 16 the point.
    const auto columnOf = [&](int o, int parameter, int row) {  // by the layout of the rows
        const int i = block.obsImage[o], q = a.imageObsStart[i] + a.rankInImage[o],
                  p = a.pointObsStart[block.obsTiePoint[o]] + a.rankInPoint[o];
        return parameter < 6    ? a.imageJacobian[12 * q + 6 * row + parameter]
               : parameter < 14 ? a.cameraJacobian[16 * q + 8 * row + parameter - 6]
                                : a.pointJacobian[8 * p + 4 * row + parameter - 14];
    };
    const int o = block.numObs() / 2, i = block.obsImage[o], c = imageCamera[i], rankInCamera = i == 2 ? 1 : 0;
    // The parameters are laid out as image 0 at 0, image 2 at 6, camera 0 at 12, image 1 at 20,
    // camera 1 at 26, and the points from 34 on.
    const int starts[3]{a.groupParameterStart[c] + 6 * rankInCamera, a.groupParameterStart[c] + (c == 0 ? 12 : 6),
                        34 + 3 * block.obsTiePoint[o]};
    for (int parameter = 0; parameter < 17; ++parameter) {
        const int index = parameter < 6 ? starts[0] + parameter : parameter < 14 ? starts[1] + parameter - 6 : starts[2] + parameter - 14;
        Obs at[2];
        for (int side = 0; side < 2; ++side) {
            // One parameter at a time is moved by -0.01 and then by +0.01. The quotient below
            // takes the first side minus the second, so the stored column is minus the derivative
            // of the residual. The element must return to 0 afterwards, or it would take part in
            // the next parameter's test.
            a.step[index] = side ? 0.01 : -0.01;
            a.trialResiduals();
            at[side] = a.trialObsResiduals[o];
        }
        a.step[index] = 0;
        EXPECT_NEAR((at[0].x - at[1].x) / 0.02, columnOf(o, parameter, 0), 2e-3) << parameter;
        EXPECT_NEAR((at[0].y - at[1].y) / 0.02, columnOf(o, parameter, 1), 2e-3) << parameter;
    }
    a.computeResiduals();
    a.buildNormalEquations();
    a.solveStep();  // the remaining residual is the gradient minus the normal matrix times the step
    for (int k = 0; k < a.nParameters; ++k) {
        // The multiplication works on the search direction, so the step is put in its place, both
        // plain and scaled by the diagonal. multiplyJacobian has to come first, as its product
        // feeds multiplyNormalMatrix.
        a.cgDirection[k] = float(a.step[k]);
        a.scaledDirection[k] = float(a.step[k] * a.diagonal[k]);
    }
    a.multiplyJacobian();
    a.multiplyNormalMatrix();
    const float largest = *std::max_element(a.gradient.get(), a.gradient.get() + a.nParameters);
    for (int k = 0; k < a.nParameters; ++k) EXPECT_NEAR(a.normalDirection[k], a.gradient[k] - a.cgResidual[k], 1e-4 * largest) << k;
    double decrease = 0;  // of half the squared residuals, which also follows from the gradient
    for (int o = 0; o < a.nObservations; ++o) {
        // After multiplyJacobian, trialObsResiduals holds the Jacobian times the step, in the
        // order of the images, whereas trialResiduals above filled it in the order of the
        // observations. Summed with the residuals, this must equal the step times the gradient,
        // because the gradient is the transposed Jacobian times the residuals.
        const Obs &r = a.obsResiduals[o], &change = a.trialObsResiduals[a.imageObsStart[block.obsImage[o]] + a.rankInImage[o]];
        decrease += r.x * change.x + r.y * change.y;
    }
    const double expected = std::inner_product(a.step.get(), a.step.get() + a.nParameters, a.gradient.get(), 0.0);
    EXPECT_NEAR(decrease / expected, 1, 1e-4);
    // With no iteration allowed, optimize reports false and the points must stay exactly as they
    // are.
    a.iterationLimit = 0;
    const Point3D before = block.points[0];
    EXPECT_FALSE(a.optimize());
    EXPECT_EQ(block.points[0].x, before.x);
}

TEST(ImageBlocks, NeedFiveImagesAndCoverTheRest) {
    SyntheticBlock block({.strips = 3, .perStrip = 8});
    FreeNetworkBuilderParallel parallel = parallelBuilderOf(block);
    std::vector<int> leftOut;
    RasterStatusHelper status;
    // Blocks of four images are too small to be built. Nothing is oriented then, and leftOut has
    // to name each image.
    EXPECT_EQ(parallel.BuildNetworkParallel(block.centres, 0, 4, leftOut, nullptr, status, false), 0);
    EXPECT_EQ(leftOut.size(), size_t(block.numImages()));
}

TEST(FreeNetworkBuilderParallel, MergesGoodNetworksFirst) {
    // The ratio is given as a count out of 1000, so 0.7 becomes 700 of 1000.
    const auto statistics = [](double ratio, double residual) {
        return FreeNetworkBuilder::BlockStatistics{0, residual, int(1000 * ratio), 0, 1000, 0};
    };
    // A, B, C, D with 20, 30, 12 and 8 images.
    EXPECT_EQ(Inside::mergeOrder(20, {statistics(0.7, 1.0), statistics(0.5, 1.0), statistics(0.9, 1.5), statistics(0.95, 0.5)},
                                 {20, 30, 12, 8}),
              (std::vector<int>{0, 2, 1, 3}));
}

struct WholeBuild { const char* name; SyntheticBlock::Options options; double within; };
class WholeBuilds : public testing::TestWithParam<WholeBuild> {};

TEST_P(WholeBuilds, RecoverTheCentres) {
    const SyntheticBlock block(GetParam().options);
    RasterStatusHelper status;
    std::vector<std::vector<int>> orders;
    std::vector<std::vector<ExteriorOrientation>> results;
    // Two fresh builders on the same data must agree in the order of the images as well as in the
    // orientations, so neither chance nor thread timing may show in the result.
    for (int run = 0; run < 2; ++run) {
        FreeNetworkBuilder builder = builderOf(block);
        ASSERT_EQ(builder.BuildNetwork(nullptr, status, false), block.numImages());
        std::vector<ExteriorOrientation> orientations = builder.returnImages();
        orders.push_back(builder.returnImageInNetwork());
        EXPECT_LT(worstCentre(builder, block.centres, orders.back(), orientations), GetParam().within);
        results.push_back(orientations);
    }
    EXPECT_EQ(orders[0], orders[1]);
    EXPECT_TRUE(same(results[0], results[1]));
}

// The last argument names the tests. GoogleTest accepts only letters, digits and underscores
// there, and each name once, so keep to that when adding cases. The allowed distance grows with
// the share of wrong matches.
INSTANTIATE_TEST_SUITE_P(
    FreeNetworkBuilder, WholeBuilds,
    testing::Values(WholeBuild{"Clean", {.strips = 3, .perStrip = 4}, 2},
                    WholeBuild{"TenthWrong", {.strips = 3, .perStrip = 4, .wrong = 0.1}, 3},
                    WholeBuild{"ThirdWrong", {.strips = 3, .perStrip = 4, .wrong = 0.3}, 5},
                    WholeBuild{"TwoCamerasOff", {.strips = 4, .perStrip = 4, .cameras = 2, .startFocalError = 0.02}, 15}),
    [](const auto& info) { return info.param.name; });

// Wrong matches, a flat scene or an image that fits nowhere may leave images out, but never put one in the wrong place.
TEST(FreeNetworkBuilder, OrientsOnlyWhatStandsWhereItWas) {
    // fewest is the full number of images, 24 or 12, except in the case with a stranger, where
    // that one image may be missing and 11 are enough.
    struct Case { SyntheticBlock::Options options; int fewest; };
    const Case cases[] = {
        {{.strips = 4, .perStrip = 6, .wrong = 0.3}, 24}, {{.strips = 4, .perStrip = 6, .wrong = 0.3, .cameras = 2}, 24},
        {{.strips = 3, .perStrip = 4, .relief = 0}, 12}, {{.strips = 3, .perStrip = 4, .wrong = 0.3, .relief = 0}, 12},
        {{.strips = 3, .perStrip = 4, .wrong = 0.1, .stranger = 5}, 11}};
    constexpr unsigned seeds = 2;
    for (const Case& test : cases)
        for (unsigned seed = 1; seed <= seeds; ++seed) {
            SyntheticBlock::Options options = test.options;
            options.seed = seed;
            const SyntheticBlock block(options);
            FreeNetworkBuilder builder = builderOf(block);
            RasterStatusHelper status;
            const int oriented = builder.BuildNetwork(nullptr, status, false);
            // The number of the case follows from the address of test within the array, so the
            // loop must go on using a reference; a copy would have an unrelated address.
            const auto named = [&] { return testing::Message() << "case " << &test - cases << " seed " << seed; };
            EXPECT_GE(oriented, test.fewest) << named();
            ASSERT_GT(oriented, 0) << named();
            EXPECT_LT(worstCentre(builder, block.centres, builder.returnImageInNetwork(), builder.returnImages()), 15) << named();
        }
}

TEST(FreeNetworkBuilder, BuildsSmallSetsWithoutTheImageThatNobodyMatches) {
    SyntheticBlock block({.strips = 2, .perStrip = 4});
    for (int o = 0; o < block.numObs(); ++o)
        if (block.obsImage[o] == 3) {
            // Each observation of image 3 gets a tie point of its own, which no other image sees.
            // The index is taken before the point is appended, so that it is the index of the new
            // point.
            block.obsTiePoint[o] = block.numPoints();
            block.points.emplace_back();
        }
    FreeNetworkBuilder builder = builderOf(block);
    RasterStatusHelper status;
    ASSERT_EQ(builder.BuildNetwork(nullptr, status, false), 7);
    EXPECT_LT(worstCentre(builder, block.centres, builder.returnImageInNetwork(), builder.returnImages()), 3);
}

TEST(TiePointFilter, ListsOnlyWrongMatches) {
    for (const double wrong : {0.0, 0.05}) {
        SyntheticBlock block({.strips = 2, .perStrip = 4});
        std::mt19937 random(4);
        // Marks tie points, not observations, because the filter lists tie points. One moved
        // observation is enough to mark its point.
        std::vector<uint8_t> moved(size_t(block.numPoints()));
        for (int o = 0; o < block.numObs(); ++o)
            if (std::uniform_real_distribution<double>(0, 1)(random) < wrong) {
                block.obs[o].x += 200;
                block.obs[o].y += 200;
                moved[size_t(block.obsTiePoint[o])] = 1;
            }
        std::vector<int> listed;
        RasterStatusHelper status;
        ASSERT_EQ(builderOf(block).RANSACFilter(3, listed, nullptr, status), S_OK);
        // A tie point may be listed more than once, and unique removes only neighbours that are
        // equal, so the list is sorted first. Duplicates would distort both counts below.
        std::sort(listed.begin(), listed.end());
        listed.erase(std::unique(listed.begin(), listed.end()), listed.end());
        const auto found = std::count_if(listed.begin(), listed.end(), [&](int t) { return moved[size_t(t)]; });
        // At most one point in a hundred may be listed wrongly, and at least 80 percent of the
        // moved ones must be found. With no moved observations the second condition holds by
        // itself, and the first one is the test.
        EXPECT_LE(int(listed.size()) - found, block.numPoints() / 100) << wrong;
        EXPECT_GE(found, 0.8 * double(std::count(moved.begin(), moved.end(), 1))) << wrong;
    }
}

TEST(FreeNetworkBuilder, OtherBuildsAndOneAfterAnother) {
    const SyntheticBlock block({.strips = 3, .perStrip = 5});
    const int n = block.numImages();
    FreeNetworkBuilder builder = builderOf(block);
    RasterStatusHelper status;
    ASSERT_EQ(builder.BuildNetwork(n, nullptr, status, false), n);
    EXPECT_LT(worstCentre(builder, block.centres, builder.returnImageInNetwork(), builder.returnImages()), 3);

    ASSERT_EQ(builder.BuildNetworkBlockMode(block.centres, 8, nullptr, status, false), n);
    EXPECT_LT(farthestFrom(block.centres, builder), 5);
    // Empties the network, so that the next build starts afresh and does not go on from the images
    // already in it.
    builder.SetImageInNetwork({});
    ASSERT_EQ(builder.BuildNetwork(block.centres, n, nullptr, status, false), n);
    EXPECT_LT(farthestFrom(block.centres, builder), 5);
    ASSERT_FALSE(builder.returnBlockStatistics().empty());
    std::vector<int> before = builder.returnImageInNetwork();
    // Shortening the list keeps its beginning, so the first ten orientations still belong to these
    // ten images. The build that follows is stopped at its first question and must leave them as
    // they are.
    before.resize(10);
    builder.SetImageInNetwork(before);
    EXPECT_EQ(builder.BuildNetwork(block.centres, n, makeObject<StoppingTracker>().get(), status, true), E_ABORT);
    EXPECT_EQ(builder.returnImageInNetwork(), before);  // stopped at once
    EXPECT_LT(farthestFrom(block.centres, builder), 5);
    EXPECT_EQ(builder.BuildNetwork(std::vector<Point3D>(3), n, nullptr, status, false), 0);  // too few positions
    EXPECT_EQ(builder.BuildNetwork(std::vector<Point3D>(n, Point3D{1, 1, 1}), n, nullptr, status, false), 0);  // all in one place
}

TEST(FreeNetworkBuilder, OneCameraNeedsNoIndices) {
    SyntheticBlock block({.strips = 3, .perStrip = 5, .focalLength = 6000, .halfFrame = 3000, .relief = 0});
    // With a single camera in the list, images without an index can only belong to it, so an empty
    // index list is valid for all three ways to build.
    block.imageCamera.clear();
    const int n = block.numImages();
    FreeNetworkBuilder builder = builderOf(block);
    RasterStatusHelper status;
    EXPECT_EQ(builder.BuildNetwork(block.centres, n, nullptr, status, false), n);
    EXPECT_LT(farthestFrom(block.centres, builder), 1);
    EXPECT_EQ(builder.BuildNetworkBlockMode(block.centres, 8, nullptr, status, false), n);
    EXPECT_LT(farthestFrom(block.centres, builder), 1);
    FreeNetworkBuilderParallel parallel = parallelBuilderOf(block);
    std::vector<int> leftOut;
    EXPECT_EQ(parallel.BuildNetworkParallel(block.centres, 0, 10, leftOut, nullptr, status, false), n);
    EXPECT_LT(worstCentre(builder, block.centres, parallel.returnImageInNetwork(), parallel.returnImages()), 1);
}

// It is then unknown which of them took an image.
TEST(FreeNetworkBuilder, SeveralCamerasNeedIndices) {
    SyntheticBlock block({.strips = 3, .perStrip = 5, .cameras = 2});
    block.imageCamera.clear();
    const int n = block.numImages();
    // Built directly, since builderOf always switches the camera list on. With it off, the same
    // data gives a full network, so it is the missing indexes that prevent the other build and not
    // the images.
    for (const bool isListed : {true, false}) {
        FreeNetworkBuilder builder(n, block.numPoints(), block.numObs(), block.obs.data(), block.obsImage.data(), block.obsTiePoint.data(),
                                   {}, isListed, block.cameras, 4000, {});
        RasterStatusHelper status;
        EXPECT_EQ(builder.BuildNetwork(block.centres, n, nullptr, status, false), isListed ? 0 : n);
        EXPECT_EQ(builder.BuildNetworkBlockMode(block.centres, 8, nullptr, status, false), isListed ? 0 : n);
    }
}

// One image joins in the wrong place and loses nearly all its observations again. It must not pull the others away from their positions.
TEST(FreeNetworkBuilder, KnownPositionsHoldWithoutTheImageThatFellOut) {
    // The case depends on this seed: with other options or another seed, the image that joins
    // wrongly and falls out again may not occur.
    const SyntheticBlock block({.strips = 4, .perStrip = 6, .wrong = 0.3, .seed = 40});
    FreeNetworkBuilder builder = builderOf(block);
    RasterStatusHelper status;
    ASSERT_EQ(builder.BuildNetwork(block.centres, block.numImages(), nullptr, status, false), block.numImages());
    EXPECT_LT(farthestFrom(block.centres, builder), 15);
}

// A few of many matches agree on some position by chance.
TEST(FreeNetworkBuilder, LeavesOutTheImageThatATenthOfItsMatchesPutElsewhere) {
    constexpr int stranger = 7;
    SyntheticBlock block({.strips = 3, .perStrip = 5, .pointSpacing = 100, .stranger = stranger});
    ExteriorOrientation elsewhere = block.images[stranger];
    setCentre(elsewhere, {block.centres[stranger].x + 150, block.centres[stranger].y, block.centres[stranger].z});
    // seen advances only on observations of the stranger, because the right side of && is skipped
    // for the others. Its observations 0, 10, 20 and so on are replaced by what a camera 150 away
    // would see, so a tenth of them agree perfectly on a false position.
    for (int o = 0, seen = 0; o < block.numObs(); ++o)
        if (block.obsImage[o] == stranger && seen++ % 10 == 0) {
            const ProjectedPoint at = project(block.cameras[0], elsewhere, block.points[block.obsTiePoint[o]]);
            block.obs[o] = {float(at.u), float(at.v)};
        }
    FreeNetworkBuilder builder = builderOf(block);
    RasterStatusHelper status;
    EXPECT_EQ(builder.BuildNetwork(nullptr, status, false), block.numImages() - 1);
    EXPECT_LT(worstCentre(builder, block.centres, builder.returnImageInNetwork(), builder.returnImages()), 5);
    // Without this, the second build would start with the images of the first one, in a frame that
    // does not belong to the positions.
    builder.SetImageInNetwork({});
    EXPECT_EQ(builder.BuildNetwork(block.centres, block.numImages(), nullptr, status, false), block.numImages() - 1);
    EXPECT_LT(farthestFrom(block.centres, builder), 5);
}

TEST(FreeNetworkBuilder, PlacesNoPairByTwoPercentOfItsObservations) {
    SyntheticBlock block({.strips = 1, .perStrip = 2, .pointSpacing = 300});  // nine points
    RasterStatusHelper status;
    EXPECT_EQ(builderOf(block).BuildNetwork(block.centres, 2, nullptr, status, false), 2);
    // Nine common points give each image 9 observations, and 450 more are added to each. The pair
    // that was placed before now rests on 9 of 459, about 2 percent, and must be refused.
    for (int i = 0; i < 900; ++i) {  // that only one of them sees
        block.obs.push_back({float(i), 0});
        block.obsImage.push_back(i % 2);
        block.obsTiePoint.push_back(block.numPoints());
        block.points.push_back({});
    }
    EXPECT_EQ(builderOf(block).BuildNetwork(block.centres, 2, nullptr, status, false), 0);
}

// The errors of the positions are up to a quarter of the distance between neighbours.
TEST(FreeNetworkBuilder, IsAsGoodAsThePositions) {
    struct Case { SyntheticBlock::Options options; double error, within; };
    for (const Case& test : {Case{{.strips = 5, .perStrip = 5}, 20, 60}, {{.strips = 1, .perStrip = 15}, 50, 120},
                             {{.strips = 1, .perStrip = 15, .ahead = 0.19}, 0.5, 3},
                             {{.ahead = 0.52, .relief = 0}, 0.5, 3}})
        for (unsigned seed = 1; seed <= 3; ++seed) {
            SyntheticBlock::Options options = test.options;
            options.seed = seed;
            const SyntheticBlock block(options);
            std::mt19937 random(seed);
            std::normal_distribution<double> error(0, test.error);
            std::vector<Point3D> positions;
            // The braces fix the order of the three draws as x, y, z. As arguments in parentheses
            // they could be drawn in any order, and the errors would differ between compilers.
            for (const Point3D& p : block.centres) positions.push_back({p.x + error(random), p.y + error(random), p.z + error(random)});
            FreeNetworkBuilder builder = builderOf(block);
            RasterStatusHelper status;
            ASSERT_EQ(builder.BuildNetwork(positions, block.numImages(), nullptr, status, false), block.numImages());
            EXPECT_LT(farthestFrom(block.centres, builder), test.within) << test.error << " m, seed " << seed;
            const std::vector<int> images = builder.returnImageInNetwork();
            const std::vector<ExteriorOrientation> orientations = builder.returnImages();
            for (size_t i = 0; i < images.size(); ++i) {
                const double *const found = orientations[i].rotation + 6, *const truth = block.images[images[i]].rotation + 6;
                // In networks at known positions the viewing axis points the opposite way to that
                // of the synthetic images, so a correct orientation gives a product near -1. The
                // minus sign turns this into a cosine near 1.
                EXPECT_GT(-std::inner_product(found, found + 3, truth, 0.0), 0.98) << test.error << " m, seed " << seed;  // 11 degrees
            }
        }
}

// Without positions, two images give -1. With known positions a pair can be enough, as the test
// with nine points shows.
TEST(FreeNetworkBuilder, NeedsMoreThanAPair) {
    const SyntheticBlock block({.strips = 1, .perStrip = 2});
    RasterStatusHelper status;
    EXPECT_EQ(builderOf(block).BuildNetwork(nullptr, status, false), -1);
}

TEST(FreeNetworkBuilder, StopsWhenAsked) {
    const SyntheticBlock block({.strips = 2, .perStrip = 4});
    const ComPtr<StoppingTracker> tracker = makeObject<StoppingTracker>();
    RasterStatusHelper status;
    // The number is E_ABORT, 0x80004004, as a signed value. The tracker is asked once and the
    // build ends there.
    EXPECT_EQ(builderOf(block).BuildNetwork(tracker.get(), status, true), -2147467260);
    EXPECT_EQ(tracker->asked, 1);
    // Without progress the tracker is not asked, so the build runs to its end although the tracker
    // would stop it, and the count stays at 1.
    EXPECT_EQ(builderOf(block).BuildNetwork(tracker.get(), status, false), block.numImages());
    EXPECT_EQ(tracker->asked, 1);
}

TEST(FreeNetworkBuilderParallel, BuildsBlockByBlock) {
    SyntheticBlock block({.strips = 4, .perStrip = 8});
    RasterStatusHelper status;
    // Starts with an entry, so that the check below shows that a build clears the list first.
    std::vector<int> leftOut{1};
    FreeNetworkBuilderParallel builder = parallelBuilderOf(block);
    FreeNetworkBuilder helper;
    const int n = block.numImages();
    ASSERT_EQ(builder.BuildNetworkParallel(block.centres, 0, 10, leftOut, nullptr, status, false), n);
    EXPECT_TRUE(leftOut.empty());
    EXPECT_LT(worstCentre(helper, block.centres, builder.returnImageInNetwork(), builder.returnImages()), 5);
    const std::vector<ExteriorOrientation> first = builder.returnImages();
    ASSERT_EQ(builder.BuildNetworkParallel(block.centres, 0, 10, leftOut, nullptr, status, false), n);
    EXPECT_TRUE(same(first, builder.returnImages()));

    const ComPtr<StoppingTracker> tracker = makeObject<StoppingTracker>();
    // A cancelled build must keep the result of the build before it, which is why the network
    // still has all its images.
    EXPECT_EQ(builder.BuildNetworkParallel(block.centres, 0, 10, leftOut, tracker.get(), status, true), -2147467260);
    EXPECT_EQ(builder.returnImageInNetwork().size(), size_t(n));
    ASSERT_EQ(builder.BuildNetworkParallelByOrder(block.centres, 0, 10, leftOut, nullptr, status, false), n);
    EXPECT_EQ(builder.BuildNetworkParallelByOrder(block.centres, 1, 10, leftOut, nullptr, status, false), 0);
    EXPECT_EQ(leftOut.size(), size_t(n));

    // Mode 1 does not read the positions, so an empty list is allowed. Images that cannot be tied
    // to the common frame must appear in leftOut. One transformation is fitted to the whole
    // result, so a block left in a frame of its own would show as a large distance.
    std::vector<Point3D> unknown;  // all in one frame, or left out
    const int free = builder.BuildNetworkParallel(unknown, 1, 12, leftOut, nullptr, status, false);
    EXPECT_GE(free, 12);
    EXPECT_EQ(free + int(leftOut.size()), n);
    EXPECT_LT(worstCentre(helper, block.centres, builder.returnImageInNetwork(), builder.returnImages()), 15);
}

TEST(DetectBlunder, NamesTheWrongTiePoints) {
    SyntheticBlock block({.strips = 2, .perStrip = 4});
    std::vector<double> centres, rotations;
    for (int i = 0; i < block.numImages(); ++i) {
        centres.insert(centres.end(), {block.centres[i].x, block.centres[i].y, block.centres[i].z});
        rotations.insert(rotations.end(), block.images[i].rotation, block.images[i].rotation + 9);
    }
    std::vector<int> wrong;
    for (int o : {500, 900, 1300}) {
        block.obs[o].y += 60;  // across the epipolar lines
        // The comparison below includes the order, so the tie points are expected in the order of
        // these observations.
        wrong.push_back(block.obsTiePoint[o]);
    }
    FreeNetworkBuilder builder = builderOf(block);
    for (int run = 0; run < 2; ++run) {  // the second call starts afresh
        std::vector<int> found;
        ASSERT_TRUE(builder.DetectBlunder(block.numImages(), centres.data(), rotations.data(), found));
        EXPECT_EQ(found, wrong);
        // Negating the second and third row is a half turn about the camera's x axis, which leaves
        // a proper rotation. Both conventions must lead to the same tie points. The two runs flip
        // the matrices twice, so they end as they began.
        for (size_t k = 0; k < rotations.size(); ++k)  // the cameras of networks at known positions look the other way
            if (k % 9 >= 3) rotations[k] = -rotations[k];
    }
    std::vector<int> found;
    // The number of images must match that of the builder. The next check uses matrices that are
    // in their first form again, so that only the element of 1.1, which no rotation can have,
    // makes the call fail.
    EXPECT_FALSE(builder.DetectBlunder(3, centres.data(), rotations.data(), found));
    rotations[0] = 1.1;
    EXPECT_FALSE(builder.DetectBlunder(block.numImages(), centres.data(), rotations.data(), found));
}

}

}
