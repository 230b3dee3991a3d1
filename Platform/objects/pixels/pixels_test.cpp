/*
 * Checks pixel blocks, their compression to bytes, the statistics and histograms computed from
 * them, and some small raster objects such as filters, colormaps and storage definitions. Each
 * test creates its own objects by class id, so the tests share no state and can run in any order.
 * The block tests mostly follow one path: blockOf or blockWith initialises a block, planeOf gives
 * plain pointers to its live arrays, the test writes values or clears mask bits through them, and
 * the COM interfaces must then report the change. For statistics, check compares the calculator's
 * results with numbers worked out by hand. PixelTally is also driven directly, with a second add
 * of the same plane when it asks for one.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <cstring>
#include <malloc.h>
#include <numeric>
#include <random>
#include "Modules/testing/testing.h"
#include "objects/pixels/PixelTally.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

// Uses EXPECT because gtest's ASSERT macros return without a value and so don't compile in a
// function with a result. If Initialize fails, the failure is recorded and the caller still gets
// the block.
ComPtr<IPixelBlock> blockOf(int32_t planes, int32_t width, int32_t height, rstPixelType type) {
    const auto block = create<IPixelBlock>(CLSID_PixelBlock);
    EXPECT_EQ(query<IPixelBlockInit>(block)->Initialize(planes, width, height, type), S_OK);
    return block;
}
// Makes a single row as wide as the vector, with all pixels valid. T must be the element type that
// belongs to the pixel type, because the values are copied through a typed pointer to the plane
// without conversion.
template <class T> ComPtr<IPixelBlock> blockWith(const std::vector<T>& pixels, rstPixelType type) {
    const auto block = blockOf(1, int32_t(pixels.size()), 1, type);
    std::copy(pixels.begin(), pixels.end(), planeOf(block.get(), 0).as<T>());
    return block;
}
// Clears the pixel's mask bit and leaves its value in place. Bits count from the highest one down:
// pixel 7 is bit 0x01 of byte 0, pixel 200 is bit 0x80 of byte 25.
void invalidate(const PixelPlane& plane, size_t pixel) { plane.mask[pixel / 8] &= uint8_t(~(0x80 >> pixel % 8)); }

TEST(PixelBlock, IsEmptyUntilInitialisedAndRefusesNonsense) {
    const auto block = create<IPixelBlock>(CLSID_PixelBlock);
    // Starting at -1 shows that the getters write zeros even for a block that has no planes yet.
    int32_t planes = -1, width = -1, height = -1;
    block->get_Planes(&planes);
    block->get_Width(&width);
    block->get_Height(&height);
    EXPECT_EQ(planes + width + height, 0);
    EXPECT_FALSE(planeOf(block.get(), 0));
    const auto init = query<IPixelBlockInit>(block);
    EXPECT_EQ(init->Reset(), S_OK);
    EXPECT_EQ(init->Initialize(0, 5, 5, rstPixelU8), E_INVALIDARG);
    EXPECT_EQ(init->Initialize(1, 5, -1, rstPixelU8), E_INVALIDARG);
    EXPECT_EQ(init->Initialize(1, 5, 5, rstPixelUnknown), E_INVALIDARG);
    EXPECT_EQ(init->Initialize(1, 5, 5, rstPixelType(70)), E_INVALIDARG);
    // 2e9 × 2e9 still fits in 64 bits, but the third factor does not, so the size calculation has
    // to notice the overflow rather than wrap to a small size that could be allocated.
    EXPECT_EQ(init->Initialize(2000000000, 2000000000, 2000000000, rstPixelF64), E_OUTOFMEMORY);
    // 46400 × 46400 is 2,152,960,000, just above the largest signed 32-bit number, 2,147,483,647,
    // although each side alone is harmless.
    EXPECT_EQ(init->Initialize(1, 46400, 46400, rstPixelU8), E_OUTOFMEMORY);  // kernels count pixels in 32 bits
    EXPECT_EQ(init->Initialize(1, 5, 5, rstPixelU8), S_OK);
}

TEST(PixelBlock, IsWrittenInPlaceAndMasksEachPlane) {
    const auto block = blockOf(2, 5, 3, rstPixelS16);
    const PixelPlane first = planeOf(block.get(), 0), second = planeOf(block.get(), 1);
    ASSERT_TRUE(first && second && !planeOf(block.get(), 2));
    // 5 × 3 = 15 pixels need 2 bytes. The mask runs on from row to row; with each row padded to a
    // whole byte it would take 3.
    EXPECT_EQ(first.maskBytes(), 2u);
    // Neither remainder can be negative, so a sum of 0 means that both planes start on a 64-byte
    // boundary.
    EXPECT_EQ(uintptr_t(first.data) % 64 + uintptr_t(second.data) % 64, 0u);
    // Index 7 is column 2 of row 1, since 1 × 5 + 2 = 7. The GetValue calls below address the same
    // pixel by column and row.
    first.as<int16_t>()[7] = -32768;
    invalidate(second, 7);
    Variant value, none;
    ASSERT_EQ(block->GetValue(0, 2, 1, value.Out()), S_OK);
    ASSERT_EQ(block->GetValue(1, 2, 1, none.Out()), S_OK);
    EXPECT_EQ(value.vt, VT_I2);
    EXPECT_EQ(value.iVal, -32768);
    EXPECT_TRUE(none.IsEmpty());
    // Column 5 is one past the end of the row. Without a check of each coordinate it would read
    // index 5, which is a real pixel: column 0 of row 1.
    EXPECT_EQ(block->GetValue(0, 5, 0, value.Out()), E_INVALIDARG);

    const auto state = query<IPixelBlockState>(block);
    VARIANT_BOOL has = 0;
    state->get_HasInvalidPixels(&has);
    EXPECT_FALSE(has);   // valid in the first plane
    invalidate(first, 7);
    state->get_HasInvalidPixels(&has);
    EXPECT_TRUE(has);
    VARIANT mask{};
    ASSERT_EQ(query<IPixelBlock3>(block)->get_MaskByRef(0, &mask), S_OK);
    VariantClear(&mask);   // frees nothing
    // These reads go through the pointer taken at the start, so they also show that the mask
    // outlives the variant that referred to it.
    EXPECT_TRUE(first.isValid(6) && !first.isValid(7));
    state->Reset();
    state->get_HasData(&has);
    EXPECT_FALSE(has);
    // Reset clears the values in place: the pointers obtained before it still refer to the plane.
    EXPECT_EQ(first.as<int16_t>()[7], 0);
}

TEST(PixelBlock, TakesEveryPixelTypeAndPackedOnes) {
    // Bytes per pixel, indexed by the numeric value of the pixel type. The order must match the
    // enumeration, and types smaller than a byte still take a whole one.
    const int32_t sizes[] = {1, 1, 1, 1, 1, 2, 2, 4, 4, 4, 8, 8, 16, 4, 8, 8, 10, 12, 16, 20, 24, 32, 36};
    for (int32_t type = 0; type < 23; ++type) {
        const auto block = blockOf(1, 3, 2, rstPixelType(type));
        int32_t bytes = 0;
        query<IPixelBlock3>(block)->get_BytesPerPixel(&bytes);
        EXPECT_EQ(bytes, sizes[type]) << type;
        const PixelPlane plane = planeOf(block.get(), 0);
        // Fills all bytes of the plane with a pattern that is an ordinary finite number in
        // floating-point types too: 0x3F3F3F3F is about 0.747 as a float.
        std::memset(plane.data, 0x3F, plane.count() * bytes);
        Variant value;
        EXPECT_EQ(block->GetValue(0, 2, 1, value.Out()), S_OK);
        EXPECT_FALSE(value.IsEmpty());
    }
    // A packed type carries the number of values above the low byte: 0x309 is 3 values of type 9,
    // which the plane reports as F32.
    const auto packed = blockOf(1, 2, 2, rstPixelType(0x309));
    const PixelPlane plane = planeOf(packed.get(), 0);
    EXPECT_EQ(plane.type, rstPixelF32);
    EXPECT_EQ(plane.values, 3);
    // Pixel (1, 1) of a block 2 wide is pixel 3, so its three values are at 9, 10 and 11. The last
    // one must come back as element 2 of the array that GetValue returns.
    plane.as<float>()[11] = 2.5f;
    Variant values;
    packed->GetValue(0, 1, 1, values.Out());
    float last = 0;
    const int32_t index = 2;
    ASSERT_EQ(SafeArrayGetElement(values.Array(), &index, &last), S_OK);
    EXPECT_EQ(last, 2.5f);
}

TEST(PixelBlock, InitialisedAndResetAgainAllocatesNothing) {
    // Sets the capacity for the rest of the test: 3 × 512 × 512 × 4 = 3,145,728 bytes. The later
    // sizes need far less, at most 301 × 199 pixels in a plane, so the first buffer can serve them
    // all.
    const auto block = blockOf(3, 512, 512, rstPixelF32);
    const auto init = query<IPixelBlockInit>(block);
    init->Initialize(3, 256, 100, rstPixelU8);
    // uordblks counts ordinary heap memory in use and hblkhd the memory of large allocations that
    // malloc maps separately. A buffer of this size may be in either, hence the sum.
    const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
    const void* data = planeOf(block.get(), 0).data;
    for (int32_t round = 1; round < 200; ++round) {
        ASSERT_EQ(init->Initialize(1 + round % 3, 500 - round, round, round % 2 ? rstPixelU16 : rstPixelF32), S_OK);
        init->Reset();
        EXPECT_EQ(planeOf(block.get(), 0).data, data);
    }
    EXPECT_EQ(mallinfo2().uordblks + mallinfo2().hblkhd, before);
}

TEST(PixelBlock, CopiesAndTakesPixelData) {
    const auto block = blockWith<uint8_t>({1, 2, 3}, rstPixelU8);
    const auto buffers = query<IPixelBlock3>(block);
    Variant copy;
    ASSERT_EQ(buffers->get_PixelData(0, copy.Out()), S_OK);
    ComPtr<IClone> clone;
    query<IClone>(block)->Clone(&clone);
    // Changes the block after both the copy and the clone were made. The clone must still hold 2,
    // and putting the copy back must make the block equal to the clone again.
    planeOf(block.get(), 0).as<uint8_t>()[1] = 9;
    EXPECT_EQ(planeOf(clone.get(), 0).as<uint8_t>()[1], 2);
    ASSERT_EQ(buffers->put_PixelData(0, copy), S_OK);
    VARIANT_BOOL equal = 0;
    query<IClone>(block)->IsEqual(clone.get(), &equal);
    EXPECT_TRUE(equal);
    Variant pixelArray;
    buffers->get_PixelDataByRef(0, pixelArray.Out());
    // Here source and destination are the same memory, which put_PixelData has to accept.
    EXPECT_EQ(buffers->put_PixelData(0, pixelArray), S_OK);
    EXPECT_EQ(buffers->put_PixelData(0, Variant(int32_t(3))), E_INVALIDARG);
    // The copy holds three values and this block has four pixels, so the length does not fit.
    EXPECT_EQ(query<IPixelBlock3>(blockOf(1, 4, 1, rstPixelU8))->put_PixelData(0, copy), E_INVALIDARG);
}

TEST(PixelBlockBytes, BringBackPixelsAndMasksAndRefuseDamage) {
    const auto block = blockOf(2, 37, 11, rstPixelF32);
    // Only the second plane gets values, rising by 1 from -3.5; the first stays 0. Pixel 200, made
    // invalid next, holds 196.5, so both the masks and the planes differ from each other.
    std::iota(planeOf(block.get(), 1).as<float>(), planeOf(block.get(), 1).as<float>() + 37 * 11, -3.5f);
    invalidate(planeOf(block.get(), 1), 200);
    const auto converter = create<IPixelBlockBytes>(CLSID_PixelBlockBytes);
    SAFEARRAY* bytes = nullptr;
    ASSERT_EQ(converter->Export(block.get(), 0, &bytes), S_OK);
    Variant holder;
    holder.vt = VT_ARRAY | VT_UI1;
    holder.parray = bytes;
    void* data = nullptr;
    SafeArrayAccessData(bytes, &data);
    int32_t last = 0;
    SafeArrayGetUBound(bytes, 1, &last);
    // The vector is taken by value: each call has its own bytes, and they live until after
    // SafeArrayDestroy has run on the array made from them.
    const auto import = [&](std::vector<uint8_t> content, IPixelBlock* target) {
        const SAFEARRAYBOUND bound{uint32_t(content.size()), 0};
        SAFEARRAY* array = SafeArrayCreateOver(VT_UI1, 1, &bound, content.data());
        const HRESULT result = converter->Import(array, target);
        SafeArrayDestroy(array);
        return result;
    };
    // The upper bound is the index of the last byte, so the length is one more.
    std::vector<uint8_t> content(static_cast<uint8_t*>(data), static_cast<uint8_t*>(data) + last + 1);
    const auto target = blockOf(2, 37, 11, rstPixelF32), untouched = blockOf(2, 37, 11, rstPixelF32);
    VARIANT_BOOL equal = 0;
    std::vector<uint8_t> longer = content;
    longer.insert(longer.end(), 3, 0x55);
    ASSERT_EQ(import(longer, target.get()), S_OK);
    query<IClone>(target)->IsEqual(query<IClone>(block).get(), &equal);
    EXPECT_TRUE(equal);
    EXPECT_EQ(import({}, target.get()), S_FALSE);
    EXPECT_EQ(import(content, blockOf(2, 36, 11, rstPixelF32).get()), E_INVALIDARG);
    // Flips one bit in each byte in turn. Import may then either refuse, leaving the new block as
    // it was, or succeed with exactly the original content; wrong pixels reported as S_OK would
    // fail.
    for (size_t at = 0; at < content.size(); ++at) {
        std::vector<uint8_t> damaged = content;
        damaged[at] ^= 0x10;
        const auto fresh = blockOf(2, 37, 11, rstPixelF32);
        // a bit of the stream's header that means nothing
        if (import(damaged, fresh.get()) == S_OK) query<IClone>(fresh)->IsEqual(query<IClone>(block).get(), &equal);
        else query<IClone>(fresh)->IsEqual(query<IClone>(untouched).get(), &equal);
        EXPECT_TRUE(equal) << at;
        // Keeps the first bytes up to this position, so every possible truncation is tried. An
        // empty array is the one that gives S_FALSE instead of an error.
        damaged.assign(content.begin(), content.begin() + at);
        EXPECT_EQ(import(damaged, fresh.get()), at == 0 ? S_FALSE : E_INVALIDARG) << at;
    }
}

// Statistics, from one pass with a table or two passes over doubles, compared with the plain definition.
struct Expected { double minimum, maximum, mean, deviation, low, high; int32_t bins; };
// Computes twice into the same result object, each time with a new calculator. The tolerance for
// mean and deviation is relative above 1 and absolute below it, because sums of doubles are
// rounded.
void check(const ComPtr<IPixelBlock>& block, const Expected& expected) {
    const auto result = create<IStatsHistogram>(CLSID_StatsHistogram);
    const auto results = create<IArray>(CLSID_ObjectArray);
    results->Add(result.get());
    for (int run = 0; run < 2; ++run) {   // the second starts afresh
        ASSERT_EQ(create<IRasterCalcStatsHistogramImpl>(CLSID_StatsCalculator)->Compute(block.get(), -1, results.get()), S_OK);
        double minimum = 0, maximum = 0, mean = 0, deviation = 0, width = 0, low = 0, high = 0;
        int32_t bins = 0;
        ASSERT_EQ(result->GetStatistics(&minimum, &maximum, &mean, &deviation), S_OK);
        ASSERT_EQ(result->GetBins(&bins, &width, &low, &high), S_OK);
        EXPECT_DOUBLE_EQ(minimum, expected.minimum);
        EXPECT_DOUBLE_EQ(maximum, expected.maximum);
        EXPECT_NEAR(mean, expected.mean, 1e-9 * std::max(1.0, std::fabs(expected.mean)));
        EXPECT_NEAR(deviation, expected.deviation, 1e-9 * std::max(1.0, expected.deviation));
        EXPECT_EQ(bins, expected.bins);
        EXPECT_DOUBLE_EQ(low, expected.low);
        EXPECT_DOUBLE_EQ(high, expected.high);
    }
}

TEST(StatsCalculator, CountsEveryPixelType) {
    // The sum is 260, so the mean is 52, and the squared distances add up to 49,010. Dividing by
    // all 5 pixels gives 9802: this is the deviation of a population, not of a sample.
    check(blockWith<uint8_t>({1, 2, 3, 4, 250}, rstPixelU8), {1, 250, 52, std::sqrt(9802), -0.5, 255.5, 256});
    check(blockWith<int8_t>({-128, 127}, rstPixelS8), {-128, 127, -0.5, 127.5, -128.5, 127.5, 256});
    check(blockWith<uint16_t>({0, 65535}, rstPixelU16), {0, 65535, 32767.5, 32767.5, -0.5, 65535.5, 65536});
    // The bins depend on the values, not just on the type: with a maximum of 5 the histogram has
    // 256 bins, while 65535 in the line above needs 65,536.
    check(blockWith<uint16_t>({3, 5}, rstPixelU16), {3, 5, 4, 1, -0.5, 255.5, 256});
    check(blockWith<int16_t>({-5, -1}, rstPixelS16), {-5, -1, -3, 2, -5.5, -0.5, 5});
    // Equal values give a single bin of width 1. 4,000,000,000 would turn negative if it were read
    // as a signed number.
    check(blockWith<uint32_t>({4000000000u, 4000000000u}, rstPixelU32), {4e9, 4e9, 4e9, 0, 4e9 - 0.5, 4e9 + 0.5, 1});
    // When whole numbers span too much for a bin each, 256 bins are centred from minimum to
    // maximum. The width is 510 / 255 = 2, so the outer edges lie 1 beyond the values, at -511 and
    // 1.
    check(blockWith<int32_t>({-510, 0}, rstPixelS32), {-510, 0, -255, 255, -511, 1, 256});
    // NaN and infinity are left out: the results are those of 0 and 255 alone.
    check(blockWith<float>({0, NAN, 255, INFINITY}, rstPixelF32), {0, 255, 127.5, 127.5, -0.5, 255.5, 256});
    // Squares near 1e18 exceed the 53 bits of a double, so a plain sum of squares would lose the
    // small deviation of about 0.816. The bin width is 2 / 255, half of it on each side.
    check(blockWith<double>({1e9 + 1, 1e9 + 2, 1e9 + 3}, rstPixelF64),
          {1e9 + 1, 1e9 + 3, 1e9 + 2, std::sqrt(2 / 3.0), 1e9 + 1 - 1 / 255.0, 1e9 + 3 + 1 / 255.0, 256});
    // Complex pixels are counted by magnitude: 3 + 4i gives 5. The width is 5 / 255, so the edges
    // lie 5 / 510 outside 0 and 5.
    const auto complex = blockOf(1, 2, 1, rstPixelC16);   // 3 + 4i, 0
    planeOf(complex.get(), 0).as<int16_t>()[0] = 3;
    planeOf(complex.get(), 0).as<int16_t>()[1] = 4;
    check(complex, {0, 5, 2.5, 2.5, -5 / 510.0, 5 + 5 / 510.0, 256});
}

TEST(StatsCalculator, LeavesOutInvalidPixelsWhereverTheyLie) {
    // The fixed seed gives the same pixels and gaps in each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (const rstPixelType type : {rstPixelU8, rstPixelS16, rstPixelF32}) {
        // 1031 is not a multiple of 8, so the later rows start in the middle of a mask byte.
        const auto block = blockOf(1, 1031, 5, type);
        const PixelPlane plane = planeOf(block.get(), 0);
        double pixels = 0, sum = 0;
        bool isValid = true;
        for (size_t i = 0; i < plane.count(); ++i) {
            const int32_t value = int32_t(random() % 100);
            // The visitor passes an element of the plane's own type, which selects the pointer
            // type for the write. Values from 0 to 99 fit in all three types.
            visitElementType(type, [&](auto element) { plane.as<decltype(element)>()[i] = decltype(element)(value); });
            if (random() % 40 == 0) isValid = !isValid;   // runs of all lengths
            if (isValid) ++pixels, sum += value;
            else invalidate(plane, i);
        }
        PixelTally tally(type, {});
        tally.add(plane);
        if (tally.needsSecondPass()) tally.add(plane);
        const PixelSummary summary = tally.summary();
        EXPECT_EQ(summary.pixels, pixels) << type;
        EXPECT_NEAR(summary.mean, sum / pixels, 1e-9) << type;
        // Each valid pixel must be in exactly one bin, so the counts add up to the number of valid
        // pixels.
        EXPECT_EQ(std::accumulate(summary.counts.begin(), summary.counts.end(), 0.0), pixels) << type;
    }
}

TEST(PixelTally, CountsPixelsThatChangeBetweenThePasses) {
    const auto block = blockOf(1, 3, 1, rstPixelF64);
    const PixelPlane plane = planeOf(block.get(), 0);
    std::copy_n(std::initializer_list<double>{10, 11, 12}.begin(), 3, plane.as<double>());
    PixelTally tally(rstPixelF64, {});
    tally.add(plane);
    ASSERT_TRUE(tally.needsSecondPass());
    // The first pass saw 10 to 12, and the bins come from that range. Values far outside it in the
    // second pass must go to the end bins, because an index computed from them would lie outside
    // the counts.
    std::copy_n(std::initializer_list<double>{-1e9, 11, 1e9}.begin(), 3, plane.as<double>());
    tally.add(plane);
    const std::vector<double> counts = tally.summary().counts;
    EXPECT_EQ(counts.front() + counts.back(), 2);
    EXPECT_EQ(std::accumulate(counts.begin(), counts.end(), 0.0), 3);
}

TEST(RasterHistogram, TakesCountsOnly) {
    const auto histogram = create<IRasterHistogram2>(CLSID_RasterHistogram);
    // The first three are refused for their own value. 1e308 is a finite count, but together with
    // the second 1e308 the total overflows to infinity.
    for (const double odd : {-1.0, double(NAN), double(INFINITY), 1e308}) {
        const double counts[] = {odd, 1e308};
        EXPECT_EQ(histogram->Define(2, 0, 1, nullptr, counts), E_INVALIDARG) << odd;
    }
}

TEST(StatsCalculator, AccumulatesPlanesAndSaysWhenNothingIsValid) {
    const auto block = blockOf(2, 2, 1, rstPixelU8);
    planeOf(block.get(), 0).as<uint8_t>()[0] = 10;
    planeOf(block.get(), 1).as<uint8_t>()[1] = 20;
    const auto both = create<IStatsHistogram>(CLSID_StatsHistogram);
    const auto results = create<IArray>(CLSID_ObjectArray), calculator = results;
    // The same object is entered once for each plane, so the pixels of both planes accumulate in
    // it: 10, 0, 0 and 20 give a mean of 30 / 4 = 7.5.
    results->Add(both.get());
    results->Add(both.get());
    const auto compute = create<IRasterCalcStatsHistogramImpl>(CLSID_StatsCalculator);
    ASSERT_EQ(compute->Compute(block.get(), -1, results.get()), S_OK);
    double mean = 0;
    both->get_Mean(&mean);
    EXPECT_EQ(mean, 7.5);
    // Now no pixel is valid. The next Compute must also remove the statistics left from the
    // previous one.
    query<IPixelBlockInit>(block)->Reset();
    ASSERT_EQ(compute->Compute(block.get(), -1, results.get()), S_OK);
    VARIANT_BOOL has = -1;
    both->get_HasStatistics(&has);
    EXPECT_FALSE(has);
    EXPECT_EQ(compute->Compute(blockOf(2, 2, 1, rstPixelD12).get(), -1, results.get()), E_NOTIMPL);
}

TEST(StatsHistogram, AccumulatesValuesOnBinCentres) {
    const auto result = create<IStatsHistogram>(CLSID_StatsHistogram);
    ASSERT_EQ(result->SetUp(11, 0.1, 0, 1), S_OK);
    // Values go to the bin with the nearest centre: 0.3 and 0.34 both to bin 3, which gets 2 + 1 =
    // 3. 5.0 lies beyond the last centre and goes to bin 10, and NaN must not disturb either
    // count.
    for (const auto& [value, count] : {std::pair(0.3, 2.0), {0.34, 1.0}, {5.0, 1.0}, {double(NAN), 1.0}}) result->Add(value, count);
    VARIANT_BOOL has = -1;
    result->get_HasStatistics(&has);
    EXPECT_FALSE(has);
    // Statistics exist only after Complete; until then the object reports none, even though values
    // were added.
    ASSERT_EQ(result->Complete(), S_OK);
    Variant counts;
    result->get_Counts(counts.Out());
    void* data = nullptr;
    ASSERT_EQ(SafeArrayAccessData(counts.Array(), &data), S_OK);
    EXPECT_EQ(static_cast<double*>(data)[3], 3);
    EXPECT_EQ(static_cast<double*>(data)[10], 1);
    ComPtr<IRasterStatistics> first, second;
    query<IStatsHistogramResult>(result)->get_Statistics(&first);
    query<IStatsHistogramResult>(result)->get_Statistics(&second);
    EXPECT_TRUE(first && sameObject(first.get(), second.get()));
}

TEST(RasterHistogram, CutsSharesOffBothEnds) {
    const auto histogram = create<IRasterHistogram2>(CLSID_RasterHistogram);
    std::vector<double> counts(100, 1.0);
    counts[0] = counts[99] = 0;
    ASSERT_EQ(histogram->Define(100, -0.5, 99.5, nullptr, counts.data()), S_OK);
    double low = 0, high = 0;
    // The tiny shares are just above 0, so the empty bins at both ends are skipped and the results
    // are the first and last bins with pixels, 1 and 98.
    histogram->GetValuesAt(2.2e-16, 2.2e-16, &low, &high);
    EXPECT_EQ(low, 1);
    EXPECT_EQ(high, 98);
    // The shares are percentages of the 98 pixels. 50% is 49, exactly bins 1 to 49, so the low
    // value is 50. 10% is 9.8: bins 98 to 90 hold 9, and bin 89 passes the limit.
    histogram->GetValuesAt(50, 10, &low, &high);
    EXPECT_EQ(low, 50);
    EXPECT_EQ(high, 89);
    histogram->put_FirstBin(3);
    histogram->put_LastBin(50);
    histogram->GetValuesAt(0, 0, &low, &high);
    EXPECT_EQ(low, 3);
    EXPECT_EQ(high, 50);
    int32_t bin = 0;
    // A bin includes its lower edge, so 0.5 belongs to bin 1. Values outside go to the end bins,
    // including 1e300, which no integer index could hold. The first and last bin set above don't
    // limit this lookup.
    for (const auto& [value, expected] : {std::pair(-9.0, 0), {0.4, 0}, {0.5, 1}, {99.5, 99}, {1e300, 99}}) {
        query<IRasterHistogram>(histogram)->GetBin(value, &bin);
        EXPECT_EQ(bin, expected) << value;
    }
}

TEST(StatisticsArray, FillsGapsAndReplaces) {
    const auto list = create<IRasterStatisticsArray>(CLSID_RasterStatisticsArray);
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    EXPECT_EQ(list->Remove(2), S_FALSE);
    // Inserting at 2 into an empty list creates entries 0 and 1 as null, which can be read with
    // S_OK. Index 3 remains outside the list.
    ASSERT_EQ(list->Insert(2, statistics.get()), S_OK);
    ComPtr<IRasterStatistics> entry;
    EXPECT_EQ(list->get_Element(0, &entry), S_OK);
    EXPECT_FALSE(entry);
    EXPECT_EQ(list->get_Element(2, &entry), S_OK);
    EXPECT_TRUE(sameObject(entry.get(), statistics.get()));
    EXPECT_EQ(list->get_Element(3, &entry), E_INVALIDARG);
}

TEST(RasterStatistics, AreValidByTheirRangeUnlessPut) {
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    VARIANT_BOOL valid = -1;
    statistics->get_IsValid(&valid);
    EXPECT_FALSE(valid);
    statistics->put_Maximum(0);
    statistics->get_IsValid(&valid);
    EXPECT_TRUE(valid);
    // An explicit flag overrides the judgement by range, and the clone must carry that flag along
    // with the numbers.
    statistics->put_IsValid(VARIANT_FALSE);
    ComPtr<IClone> copy;
    query<IClone>(statistics)->Clone(&copy);
    query<IRasterStatistics>(copy)->get_IsValid(&valid);
    EXPECT_FALSE(valid);
    EXPECT_EQ(statistics->put_SkipFactorX(0), E_INVALIDARG);
}

TEST(UniqueValues, ComeSortedWithTheirCounts) {
    const auto values = create<IUniqueValues>(CLSID_UniqueValues);
    int32_t count = 0;
    // The repeated 5 adds to an existing entry and NaN is not taken, which leaves -3, 5 and 1e12
    // in this order.
    for (const double value : {5.0, -3.0, 5.0, 1e12, double(NAN)}) values->Add(value, 1, &count);
    EXPECT_EQ(count, 3);
    Variant first;
    values->get_Value(0, first.Out());
    EXPECT_EQ(first, Variant(-3.0));
    int32_t index = 0;
    // The value is looked up as an integer although it was added as a double, so the comparison is
    // by number and not by VARIANT type.
    EXPECT_EQ(values->GetIndex(Variant(int32_t(5)), &index), S_OK);
    EXPECT_EQ(index, 1);
    EXPECT_EQ(values->GetIndex(Variant(int32_t(6)), &index), S_FALSE);
    EXPECT_EQ(index, -1);
    double amount = 0;
    values->GetValueCount(1, &amount);
    EXPECT_EQ(amount, 2);
}

TEST(ValueRangeFilter, MakesValuesInAnyRangeInvalid) {
    const auto filter = create<IPixelFilter>(CLSID_ValueRangeFilter);
    const auto block = blockWith<float>({0, 1, 2, 3, NAN, 5, 6, 7, 8, 9}, rstPixelF32);
    // Without ranges the filter changes nothing; the loop at the end would show pixels lost here.
    ASSERT_EQ(filter->Filter(block.get()), S_OK);
    // Both ends of a range belong to it: 1 to 2 removes both values, and 9 to 9 removes a single
    // one. NaN lies in no range and stays valid.
    query<IValueRanges>(filter)->AddRange(1, 2);
    query<IValueRanges>(filter)->AddRange(9, 9);
    ASSERT_EQ(filter->Filter(block.get()), S_OK);
    const PixelPlane plane = planeOf(block.get(), 0);
    for (size_t i = 0; i < 10; ++i) EXPECT_EQ(plane.isValid(i), i != 1 && i != 2 && i != 9) << i;
}

TEST(RasterColormap, KeepsTheBitsOfColours) {
    const auto colormap = create<IRasterColormap>(CLSID_RasterColormap);
    Variant none;
    EXPECT_EQ(colormap->get_Colors(none.Out()), S_OK);
    EXPECT_TRUE(none.IsEmpty());
    EXPECT_EQ(colormap->get_Values(none.Out()), S_FALSE);
    const SAFEARRAYBOUND bound{2, 0};
    Variant colors;
    colors.vt = VT_ARRAY | VT_UI4;
    colors.parray = SafeArrayCreate(VT_UI4, 1, &bound);
    void* data = nullptr;
    SafeArrayAccessData(colors.parray, &data);
    // The highest bit is set, so the colour reads back as the negative VT_I4 number -16776961. The
    // cast to unsigned in the comparison shows that no bit was lost.
    static_cast<uint32_t*>(data)[1] = 0xFF0000FF;
    ASSERT_EQ(colormap->put_Colors(colors), S_OK);
    Variant read;
    colormap->get_Colors(read.Out());
    EXPECT_EQ(read.vt, VT_ARRAY | VT_I4);
    int32_t color = 0;
    const int32_t index = 1;
    SafeArrayGetElement(read.parray, &index, &color);
    EXPECT_EQ(uint32_t(color), 0xFF0000FFu);
}

TEST(RasterStorageDef, ItsPyramidFlagFollowsTheLevel) {
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    int32_t level = 0;
    // Turning the flag on changes level 0 to -1, and turning it off returns the level to 0.
    for (const auto& [build, expected] : {std::pair(-1, -1), {0, 0}, {-1, -1}}) {
        definition->put_BuildPyramids(VARIANT_BOOL(build));
        definition->get_PyramidLevel(&level);
        EXPECT_EQ(level, expected);
    }
    definition->put_PyramidLevel(5);
    // A level that is already set is kept: turning the flag on does not replace 5 with -1.
    definition->put_BuildPyramids(VARIANT_TRUE);
    definition->get_PyramidLevel(&level);
    EXPECT_EQ(level, 5);
    int32_t bundles = 0;
    // 4096 is a multiple of 512 and 4097 goes one pixel beyond it, so the estimate has to round up
    // to a second bundle.
    EXPECT_EQ(create<IBundleEstimator>(CLSID_BundleEstimator)->Estimate(rstPixelU8, 1, 4097, 4096, 512, &bundles), S_OK);
    EXPECT_EQ(bundles, 2);
}

}

}
