// Projection, digests and compression, compared with the libraries that do the work.
#include <benchmark/benchmark.h>
#include <proj.h>
#include <zlib.h>
#include "Modules/testing/testing.h"
#include "util/GeometryTransforms.h"
#include "util/ObjectDigests.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t points = 1000000;

// A grid of 1000 x 1000 points, 200 apart. The division is one of integers and gives the row:
// point 1001 is at (400200, 5000200).
WKSPoint pointAt(int32_t i) { return {400000 + i % 1000 * 200., 5000000 + i / 1000 * 200.}; }

void PlainProj(benchmark::State& state) {
    PJ* const operation = proj_normalize_for_visualization(nullptr, proj_create_crs_to_crs(nullptr, "EPSG:32633", "EPSG:3857", nullptr));
    std::vector<WKSPoint> buffer(points);
    for (auto _ : state) {
        // The projection works in place, so each pass needs fresh coordinates; ProjectPoints fills
        // its buffer in the same way, which keeps the two times comparable.
        for (int32_t i = 0; i < points; ++i) buffer[size_t(i)] = pointAt(i);
        // x and y are interleaved in one buffer, so both start one double apart and advance by a
        // whole point. Heights and times are absent.
        proj_trans_generic(operation, PJ_FWD, &buffer[0].x, sizeof(WKSPoint), points, &buffer[0].y, sizeof(WKSPoint), points, nullptr, 0, 0,
                           nullptr, 0, 0);
    }
    proj_destroy(operation);
}

void ProjectPoints(benchmark::State& state) {
    const auto multipoint = createObject<IPointCollection>(CLSID_Multipoint);
    const auto geometry = query<IGeometry>(multipoint);
    const auto from = spatialReference(32633), to = spatialReference(3857);
    std::vector<WKSPoint> buffer(points);
    for (auto _ : state) {
        for (int32_t i = 0; i < points; ++i) buffer[size_t(i)] = pointAt(i);
        multipoint->SetPoints(points, buffer.data());
        // The pass before has left the geometry in the target system, so both the points and their
        // reference are set back.
        geometry->putref_SpatialReference(from.get());
        if (RasterUtil::Project(geometry.get(), to.get()) != S_OK) state.SkipWithError("not projected");
    }
}

// Built at the first call and then shared. The benchmarks call it before their loops, so building
// it is not timed.
const std::string& text() {
    static const std::string numbers = [] {
        std::string result;
        for (int i = 0; result.size() < 16000000; ++i) result += std::to_string(i * 7919) + ',';
        return result;
    }();
    return numbers;
}

ComPtr<IMemoryBlobStream> makeBlob() {
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    // The length is just over 16 million, well within 32 bits.
    blob->ImportMemory(text().data(), int32_t(text().size()));
    return blob;
}

void PlainZlib(benchmark::State& state) {
    std::vector<Bytef> packed(compressBound(text().size()));
    for (auto _ : state) {
        // compress reads the capacity from this variable and writes the packed size to it, so it
        // has to be reset in each pass.
        uLongf size = packed.size();
        compress(packed.data(), &size, reinterpret_cast<const Bytef*>(text().data()), text().size());
    }
}

void Compress(benchmark::State& state) {
    const auto blob = makeBlob();
    const auto compressor = createObject<IZlibCompression>(CLSID_ZlibCompression);
    for (auto _ : state) {
        // A new variant for each pass, so its release is part of the time.
        Variant packed;
        if (CompressBuffer(blob.get(), compressor.get(), packed.Out()) != S_OK) state.SkipWithError("not compressed");
    }
}

void Digest(benchmark::State& state) {
    const auto blob = makeBlob();
    for (auto _ : state) {
        BString digest;
        RasterUtil::GetDigest(blob.get(), &digest);
    }
    // Reports a rate in bytes per second beside the time.
    state.SetBytesProcessed(state.iterations() * int64_t(text().size()));
}

BENCHMARK(PlainProj)->Unit(benchmark::kMillisecond);
BENCHMARK(ProjectPoints)->Unit(benchmark::kMillisecond);
BENCHMARK(PlainZlib)->Unit(benchmark::kMillisecond);
BENCHMARK(Compress)->Unit(benchmark::kMillisecond);
BENCHMARK(Digest)->Unit(benchmark::kMillisecond);

}

}
