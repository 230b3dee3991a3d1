/*
 * Measures the bundle adjustment against Ceres on the same disturbed synthetic block, and the
 * parallel network builder on blocks of growing size. The two adjustments start from copies of one
 * block and report their final cost, so that speed can be judged together with the result reached.
 */
#include <benchmark/benchmark.h>
#include <ceres/ceres.h>
#include <ceres/rotation.h>
#include "photogrammetry/network/FreeNetworkBuilderParallel.h"
#include "photogrammetry/network/PCGBundleAdjustment.h"
#include "photogrammetry/network/SyntheticBlock.h"

inline namespace tessarin {

namespace {

constexpr int iterations = 10;

// 200 images and about 100,000 points, moved away from the truth.
SyntheticBlock largeBlock() {
    // The grid has 321 by 301 candidate points, 96,621 in all.
    SyntheticBlock block({.strips = 10, .perStrip = 20, .forward = 170, .sideways = 330, .pointSpacing = 13.2, .noise = 0.3});
    std::mt19937 random(4);
    std::normal_distribution<double> normal;
    for (ExteriorOrientation& image : block.images) {
        for (double& t : image.translation) t += 2 * normal(random);
        for (float& r : image.rotationVector) r += float(0.002 * normal(random));
        // The matrix has to follow the changed rotation vector, or the two would describe
        // different orientations.
        updateRotationMatrix(image, image.rotationVector);
    }
    for (Point3D& p : block.points) p = {p.x + 2 * normal(random), p.y + 2 * normal(random), p.z + 2 * normal(random)};
    return block;
}

// Built on first use and then kept, so both adjustments start from identical values.
const SyntheticBlock& start() {
    static const SyntheticBlock block = largeBlock();
    return block;
}

void OwnAdjustment(benchmark::State& state) {
    double cost = 0;
    for (auto _ : state) {
        state.PauseTiming();
        // The adjustment gets pointers into the block, so each pass needs a new copy; copying is
        // left out of the time.
        SyntheticBlock block = start();
        std::vector<int> imageCamera(block.numImages());
        PCGBundleAdjustment a;
        state.ResumeTiming();
        a.nImages = block.numImages();  a.exterior = block.images.data();
        a.nCameras = 1;  a.interior = block.cameras.data();  a.imageCamera = imageCamera.data();
        a.nPoints = block.numPoints();  a.objectPoints = block.points.data();
        a.nObservations = block.numObs();  a.observations = block.obs.data();
        a.observationImage = block.obsImage.data();  a.observationPoint = block.obsTiePoint.data();
        // Both benchmarks set tolerances of zero and the same iteration limit, so that their times
        // stand for similar amounts of work.
        a.tolerance = 0;
        a.iterationLimit = iterations;
        a.run();
        state.PauseTiming();
        // Starts again in each pass, so the counter shows the last one.
        cost = 0;
        for (int o = 0; o < a.nObservations; ++o)
            cost += double(a.obsResiduals[o].x) * a.obsResiduals[o].x + double(a.obsResiduals[o].y) * a.obsResiduals[o].y;
        state.ResumeTiming();
    }
    state.counters["observations"] = start().numObs();
    state.counters["cost"] = cost;
}
BENCHMARK(OwnAdjustment)->Unit(benchmark::kMillisecond);

// image holds the translation and then the rotation vector; camera holds the focal length, the two
// offsets of the image centre, three radial and two tangential terms. The operator is a template
// because Ceres also calls it with its own number type to obtain derivatives.
struct Reprojection {  // the same camera model
    double x, y;
    template <class T> bool operator()(const T* image, const T* camera, const T* point, T* residuals) const {
        T p[3];
        ceres::AngleAxisRotatePoint(image + 3, point, p);
        const T u = (p[0] + image[0]) / (p[2] + image[2]), v = (p[1] + image[1]) / (p[2] + image[2]), r2 = u * u + v * v;
        const T radial = 1.0 + r2 * (camera[3] + r2 * (camera[4] + r2 * camera[5]));
        residuals[0] = x - (camera[0] * (u * radial + 2.0 * camera[6] * u * v + camera[7] * (r2 + 2.0 * u * u)) + camera[1]);
        residuals[1] = y - (camera[0] * (v * radial + camera[6] * (r2 + 2.0 * v * v) + 2.0 * camera[7] * u * v) + camera[2]);
        return true;
    }
};

void CeresIterativeSchur(benchmark::State& state) {
    double cost = 0;
    for (auto _ : state) {
        state.PauseTiming();
        SyntheticBlock block = start();
        std::vector<std::array<double, 6>> images;
        for (const ExteriorOrientation& e : block.images)
            images.push_back(
                {e.translation[0], e.translation[1], e.translation[2], e.rotationVector[0], e.rotationVector[1], e.rotationVector[2]});
        // One camera for all images, starting at the block's focal length with the other seven
        // values zero.
        double camera[8]{3000};
        ceres::Problem problem;
        ceres::Solver::Options options;
        auto* ordering = new ceres::ParameterBlockOrdering;
        // Ceres keeps the addresses of the parameters, so images must be complete before this loop
        // and must not grow afterwards. A point is passed by the address of x, which relies on y
        // and z following directly.
        for (int o = 0; o < block.numObs(); ++o)
            problem.AddResidualBlock(new ceres::AutoDiffCostFunction<Reprojection, 2, 6, 8, 3>(
                                         new Reprojection{block.obs[o].x, block.obs[o].y}),
                                     nullptr, images[block.obsImage[o]].data(), camera, &block.points[block.obsTiePoint[o]].x);
        // Group 0 is eliminated first, which makes the points the eliminated part of the Schur
        // complement.
        for (Point3D& p : block.points) ordering->AddElementToGroup(&p.x, 0);
        for (auto& image : images) ordering->AddElementToGroup(image.data(), 1);
        ordering->AddElementToGroup(camera, 1);
        options.linear_solver_ordering.reset(ordering);
        options.linear_solver_type = ceres::ITERATIVE_SCHUR;
        options.preconditioner_type = ceres::SCHUR_JACOBI;
        options.max_num_iterations = iterations;
        options.function_tolerance = options.gradient_tolerance = options.parameter_tolerance = 0;
        options.num_threads = 1;
        options.logging_type = ceres::SILENT;
        state.ResumeTiming();
        ceres::Solver::Summary summary;
        ceres::Solve(options, &problem, &summary);
        // Ceres reports half the sum of squares; doubling makes it comparable with the cost of
        // OwnAdjustment.
        cost = 2 * summary.final_cost;
    }
    state.counters["cost"] = cost;
}
BENCHMARK(CeresIterativeSchur)->Unit(benchmark::kMillisecond);

// Time must grow with the number of images, not with its square; CPU over wall time shows the cores in use.
void ParallelBuild(benchmark::State& state) {
    // Twenty images per strip, so the arguments 100, 500 and 2000 give 5, 25 and 100 strips.
    SyntheticBlock block({.strips = int(state.range(0)) / 20, .perStrip = 20, .pointSpacing = 60});
    for (auto _ : state) {
        FreeNetworkBuilderParallel builder(block.numImages(), block.numPoints(), block.numObs(), block.obs.data(), block.obsImage.data(),
                                           block.obsTiePoint.data(), block.imageCamera, true, block.cameras, 4000, {});
        std::vector<int> leftOut;
        RasterStatusHelper status;
        // Shows whether a run was fast merely because few images were oriented.
        state.counters["oriented"] = builder.BuildNetworkParallel(block.centres, 0, 20, leftOut, nullptr, status, false);
    }
}
BENCHMARK(ParallelBuild)
    ->Arg(100)
    ->Arg(500)
    ->Arg(2000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Iterations(1);
}

}
