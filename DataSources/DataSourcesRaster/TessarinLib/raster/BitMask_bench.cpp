/*
 * Measures the throughput of combining, counting, encoding and decoding masks against a plain
 * memcpy. Each benchmark builds the same kind of square mask with lake, outside the timed loop,
 * and passes the unpacked mask size to report, so the rates can be compared with each other. The
 * argument of a benchmark is the side length in pixels.
 */
#include <benchmark/benchmark.h>
#include <cmath>
#include <cstring>
#include "raster/BitMask.h"
#include "raster/RLE.h"

inline namespace tessarin {

namespace {

// A lake with a ragged shore: long runs, and some pixels that change one by one.
BitMask lake(int32_t size) {
    BitMask mask(size, size);
    // The fixed start value gives the same mask in every run.
    uint32_t random = 1;
    for (int32_t row = 0; row < size; ++row) {
        random = random * 1664525 + 1013904223;
        // Half the width of an ellipse at this row, plus 0 to 31 random pixels from the top five
        // bits. For size 1000, row 500 gives 400 to 431, and row 0 only the random part.
        const int32_t half = int32_t(size * 0.4 * std::sqrt(std::max(0.0, 1 - std::pow(2.0 * row / size - 1, 2)))) + int32_t(random >> 27);
        mask.SetValid(size / 2 - half, row, 2 * half, 1);
        for (int32_t i = 0; i < 8; ++i) mask.SetInvalid(row, int32_t((random = random * 1664525 + 1013904223) % size));
    }
    return mask;
}

void report(benchmark::State& state, int64_t bytes) { state.SetBytesProcessed(state.iterations() * bytes); }

void copyMemory(benchmark::State& state) {  // the baseline for the others
    const BitMask source = lake(int32_t(state.range(0)));
    BitMask target = source;
    for (auto _ : state) {
        std::memcpy(target.Bits(), source.Bits(), source.Size64());
        // Makes the compiler assume that the memory is read, so it cannot drop the repeated
        // writes.
        benchmark::ClobberMemory();
    }
    report(state, source.Size64());
}

// Zero width and height select the whole source. The target starts as a copy of it, so every pass
// does the same work on the same bits.
template <auto Operation> void combine(benchmark::State& state) {
    const BitMask source = lake(int32_t(state.range(0)));
    BitMask target = source;
    for (auto _ : state) {
        (target.*Operation)(source, 0, 0, 0, 0, 0, 0);
        benchmark::ClobberMemory();
    }
    report(state, source.Size64());
}

template <auto Operation> void combineShifted(benchmark::State& state) {  // all bits are shifted by three
    // Both sizes in use are multiples of 8, so each row starts on a byte and the shift is three
    // bits in all rows.
    const int32_t size = int32_t(state.range(0));
    const BitMask source = lake(size);
    BitMask target = source;
    for (auto _ : state) {
        (target.*Operation)(source, 3, 0, 0, 0, size - 3, size);
        benchmark::ClobberMemory();
    }
    report(state, source.Size64());
}

void count(benchmark::State& state) {
    const BitMask mask = lake(int32_t(state.range(0)));
    for (auto _ : state) benchmark::DoNotOptimize(mask.CountValidBits64());
    report(state, mask.Size64());
}

void encode(benchmark::State& state) {
    const BitMask mask = lake(int32_t(state.range(0)));
    for (auto _ : state) {
        uint8_t* encoded = nullptr;
        uint64_t size = 0;
        RLE().compress(mask.Bits(), mask.Size64(), &encoded, &size);
        // compress hands over a new buffer on each pass, so allocating and freeing are part of the
        // measured time.
        std::free(encoded);
    }
    report(state, mask.Size64());
}

void decode(benchmark::State& state) {
    BitMask mask = lake(int32_t(state.range(0)));
    uint8_t* encoded = nullptr;
    uint64_t size = 0;
    // Encoded once before the loop; only decoding back into the mask's own buffer is timed.
    RLE().compress(mask.Bits(), mask.Size64(), &encoded, &size);
    for (auto _ : state) benchmark::DoNotOptimize(RLE::decompress(encoded, size, mask.Bits(), mask.Size64()));
    std::free(encoded);
    report(state, mask.Size64());
}

}

// The sides 1000 and 10000 give masks of 125000 and 12500000 bytes.
BENCHMARK(copyMemory)->Arg(1000)->Arg(10000);
BENCHMARK(combine<&BitMask::Copy>)->Name("copy")->Arg(1000)->Arg(10000);
BENCHMARK(combine<&BitMask::Union>)->Name("union")->Arg(1000)->Arg(10000);
BENCHMARK(combine<&BitMask::Intersect>)->Name("intersect")->Arg(1000)->Arg(10000);
BENCHMARK(combineShifted<&BitMask::Copy>)->Name("copyShifted")->Arg(1000)->Arg(10000);
BENCHMARK(combineShifted<&BitMask::Union>)->Name("unionShifted")->Arg(1000)->Arg(10000);
BENCHMARK(count)->Arg(1000)->Arg(10000);
BENCHMARK(encode)->Arg(1000)->Arg(10000);
BENCHMARK(decode)->Arg(1000)->Arg(10000);

}
