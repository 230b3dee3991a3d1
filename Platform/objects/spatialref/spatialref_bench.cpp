// Projecting through the object model against PROJ's own calls: one point at a time, and arrays.
#include <benchmark/benchmark.h>
#include <proj.h>
#include <vector>
#include "platform.h"

inline namespace tessarin {

namespace {

struct Way { const char* name; int32_t from, to; WKSPoint start; double step; };
const Way ways[] = {{"degrees to UTM", 4326, 32633, {13, 47}, 1e-5}, {"UTM to web Mercator", 32633, 3857, {400000, 5200000}, 1}};
constexpr int32_t size = 100000;

ComPtr<ISpatialReference> referenceOf(int32_t code) {
    ComPtr<ISpatialReferenceFactory> factory;
    ComPtr<ISpatialReference> reference;
    HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory);
    factory->CreateSpatialReference(code, &reference);
    return reference;
}
std::vector<WKSPoint> pointsOf(const Way& way) {
    std::vector<WKSPoint> points;
    for (int32_t i = 0; i < size; ++i) points.push_back({way.start.x + way.step * i, way.start.y + way.step * i});
    return points;
}

void projectArray(benchmark::State& state) {
    const Way& way = ways[state.range(0)];
    state.SetLabel(way.name);
    const auto from = referenceOf(way.from), to = referenceOf(way.to);
    ComPtr<IPointProjector> projector;
    HxCreateInstance(CLSID_PointProjector, projector);
    const auto points = pointsOf(way);
    for (auto _ : state) {
        auto moved = points;
        int32_t arrived = 0;
        projector->Project(size, moved.data(), from.get(), to.get(), &arrived, norvTransformForward, nullptr, 4, VARIANT_FALSE);
        benchmark::DoNotOptimize(moved.data());
    }
    state.SetItemsProcessed(state.iterations() * size);
}

void projectArrayByProj(benchmark::State& state) {
    const Way& way = ways[state.range(0)];
    state.SetLabel(way.name);
    PJ_CONTEXT* const context = proj_context_create();
    PJ* const registered = proj_create_crs_to_crs(context, ("EPSG:" + std::to_string(way.from)).c_str(),
                                                  ("EPSG:" + std::to_string(way.to)).c_str(), nullptr);
    PJ* const eastFirst = proj_normalize_for_visualization(context, registered);
    const auto points = pointsOf(way);
    for (auto _ : state) {
        auto moved = points;
        proj_trans_generic(eastFirst, PJ_FWD, &moved[0].x, sizeof(WKSPoint), size, &moved[0].y, sizeof(WKSPoint), size, nullptr, 0, 0,
                           nullptr, 0, 0);
        benchmark::DoNotOptimize(moved.data());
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
        point->PutCoords(13, 47);
        point->putref_SpatialReference(from.get());
        point->Project(to.get());
    }
}

}

BENCHMARK(projectSinglePoint);
BENCHMARK(projectArray)->Arg(0)->Arg(1);
BENCHMARK(projectArrayByProj)->Arg(0)->Arg(1);

}
