/*
 * Measures the time for one orbit position, and for ellipsoidal heights computed either in one
 * call on arrays or point by point. Both height benchmarks use the same grid, so their rates can
 * be compared directly.
 */
#include <benchmark/benchmark.h>
#include <memory>
#include <vector>
#include "sar/foundation/OrbitStateVectors.h"
#include "sar/foundation/SARUtilCoordSys.h"

inline namespace tessarin {

// Geocoding needs positions many times per pixel: one may take 200 ns.
static void positionOnOrbit(benchmark::State& state) {
    std::vector<OrbitStateVector*> list;
    for (int i = 0; i < 17; ++i) list.push_back(OrbitStateVector::NewOrbitStateVector(59000 + i * 1e-4, 7e6 - i, 75000 * i, 0, 0, 7500, 0));
    const std::unique_ptr<OrbitStateVectors> orbit(OrbitStateVectors::NewOrbitStateVectors(list));
    // The orbit is used after this, so it must not depend on the vectors in the list.
    OrbitStateVector::DeleteOrbitStateVectorList(list);
    // Lies inside the span of the 17 vectors, 59000 to 59000.0016. Each pass then asks for a
    // slightly later time.
    auto time = 59000.0005;
    PosVector position;
    for (auto _ : state) {
        orbit->GetPosition(time += 1e-11, position);
        benchmark::DoNotOptimize(position);
    }
}
BENCHMARK(positionOnOrbit);

struct GroundPoints {
    static constexpr int count = 100'000;
    // The order matters: out is initialised as a copy of heights and so gets its size.
    std::vector<double> latitudes, longitudes, heights = std::vector<double>(count, 100), out = heights;

    GroundPoints() {
        for (int i = 0; i < count; ++i) {
            // Integer division gives 100 rows of 1000 points: i = 2345 lies at latitude 45.002 and
            // longitude 7.345.
            latitudes.push_back(45 + i / 1000 * 0.001);
            longitudes.push_back(7 + i % 1000 * 0.001);
        }
    }
};

static void heightsInArrays(benchmark::State& state) {
    GroundPoints points;
    for (auto _ : state)
        SARUtilCoordSys::GetEllipsoidalHeights(points.latitudes.data(), points.longitudes.data(), points.heights.data(), points.count,
                                               points.out.data(), nullptr);
    state.SetItemsProcessed(state.iterations() * points.count);
}
BENCHMARK(heightsInArrays);

static void heightsOneByOne(benchmark::State& state) {
    GroundPoints points;
    for (auto _ : state)
        for (int i = 0; i < points.count; ++i)
            SARUtilCoordSys::GetEllipsoidalHeight(points.latitudes[i], points.longitudes[i], points.heights[i], points.out[i], nullptr);
    // Counts points rather than passes, as in heightsInArrays.
    state.SetItemsProcessed(state.iterations() * points.count);
}
BENCHMARK(heightsOneByOne);

}
