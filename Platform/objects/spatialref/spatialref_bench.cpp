// Projecting through the object model against PROJ's own calls: one point at a time, and arrays.
#include <benchmark/benchmark.h>
#include <proj.h>
#include <vector>
#include "platform.h"

inline namespace tessarin {

namespace {

// The start is in the coordinates of the source system, x before y, and the step is added to both
// for each point. The first route therefore runs from (13, 47) to (13.99999, 47.99999), and the
// second ends at (499999, 5299999).
struct Route { const char* name; int32_t from, to; WKSPoint start; double step; };
const Route routes[] = {{"degrees to UTM", 4326, 32633, {13, 47}, 1e-5}, {"UTM to web Mercator", 32633, 3857, {400000, 5200000}, 1}};
constexpr int32_t size = 100000;

ComPtr<ISpatialReference> referenceOf(int32_t code) {
    ComPtr<ISpatialReferenceFactory> factory;
    ComPtr<ISpatialReference> reference;
    HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory);
    factory->CreateSpatialReference(code, &reference);
    return reference;
}
std::vector<WKSPoint> pointsOf(const Route& route) {
    std::vector<WKSPoint> points;
    for (int32_t i = 0; i < size; ++i) points.push_back({route.start.x + route.step * i, route.start.y + route.step * i});
    return points;
}

void projectArray(benchmark::State& state) {
    const Route& route = routes[state.range(0)];
    state.SetLabel(route.name);
    const auto from = referenceOf(route.from), to = referenceOf(route.to);
    ComPtr<IPointProjector> projector;
    HxCreateInstance(CLSID_PointProjector, projector);
    const auto points = pointsOf(route);
    for (auto _ : state) {
        // Project overwrites its input, so each round needs fresh points. The copy is timed, but
        // projectArrayByProj makes the same one, so the two remain comparable.
        auto copy = points;
        int32_t arrived = 0;
        projector->Project(size, copy.data(), from.get(), to.get(), &arrived, norvTransformForward, nullptr, 4, VARIANT_FALSE);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetItemsProcessed(state.iterations() * size);
}

void projectArrayByProj(benchmark::State& state) {
    const Route& route = routes[state.range(0)];
    state.SetLabel(route.name);
    PJ_CONTEXT* const context = proj_context_create();
    PJ* const registered = proj_create_crs_to_crs(context, ("EPSG:" + std::to_string(route.from)).c_str(),
                                                  ("EPSG:" + std::to_string(route.to)).c_str(), nullptr);
    // EPSG:4326 is registered with latitude first, while the points hold longitude in x.
    // Normalising returns a second object, so both are destroyed at the end, before their context.
    PJ* const eastFirst = proj_normalize_for_visualization(context, registered);
    const auto points = pointsOf(route);
    for (auto _ : state) {
        auto copy = points;
        // The stride of a whole WKSPoint lets PROJ walk the interleaved x and y in place. There
        // are no heights or times, hence the null pointers.
        proj_trans_generic(eastFirst, PJ_FWD, &copy[0].x, sizeof(WKSPoint), size, &copy[0].y, sizeof(WKSPoint), size, nullptr, 0, 0,
                           nullptr, 0, 0);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetItemsProcessed(state.iterations() * size);
    proj_destroy(eastFirst);
    proj_destroy(registered);
    proj_context_destroy(context);
}

void projectSinglePoint(benchmark::State& state) {
    const auto from = referenceOf(4326), to = referenceOf(32633);
    const auto point = makePoint(13, 47, from.get());
    for (auto _ : state) {
        // Project leaves the point in UTM. Without restoring both position and reference, later
        // rounds would project from 32633 to itself. The restoring is part of the measured time.
        point->PutCoords(13, 47);
        point->putref_SpatialReference(from.get());
        point->Project(to.get());
    }
}

}

BENCHMARK(projectSinglePoint);
// The arguments are indexes into routes.
BENCHMARK(projectArray)->Arg(0)->Arg(1);
BENCHMARK(projectArrayByProj)->Arg(0)->Arg(1);

}
