/*
 * Checks the NoData functions and, beside them, the pixel type, masking, conversion, resampling,
 * mosaicking and pyramid functions. Several tests loop over a table of inputs and expected
 * results, so a new case is one more row. The helpers value and array build VARIANTs of an exact
 * type, because the type of the record decides many results, not only its number. Blocks are
 * compared as text, in which a dot stands for an invalid pixel.
 */
#include "pixelops/noData.h"
#include <gtest/gtest.h>
#include <array>
#include <cmath>
#include <cstring>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// T must have the size that `type` implies, because the number's bytes are copied into the record
// as they are.
template <class T> Variant value(VARTYPE type, T number) {
    Variant result;
    result.vt = type;
    std::memcpy(result.bytes, &number, sizeof number);
    return result;
}
// Always makes doubles, with one element per band from index 0, so comparisons with integer values
// run through the path for different types.
Variant array(std::initializer_list<double> numbers) {
    const SAFEARRAYBOUND bound{uint32_t(numbers.size()), 0};
    Variant result;
    result.vt = VT_ARRAY | VT_R8;
    result.parray = SafeArrayCreate(VT_R8, 1, &bound);
    int32_t i = 0;
    for (const double number : numbers) SafeArrayPutElement(result.parray, &i, &number), ++i;
    return result;
}

// Covers both sides of the limits: 256 is one too many for a byte, 200 is too large for VT_I1, and
// 5e9 exceeds VT_UI4. Small values for U32 keep VT_UI4, and D12 yields no value at all.
TEST(NoData, takesTheSmallestFittingType) {
    const struct { double number; rstPixelType type; VARTYPE expected;
    } cases[] = {{256, rstPixelU8, VT_UI2},  {-1.5, rstPixelU8, VT_I1}, {200, rstPixelS8, VT_I2}, {70000, rstPixelS16, VT_I4},
                 {1e10, rstPixelS32, VT_R8}, {5e9, rstPixelU32, VT_R8}, {-7, rstPixelU32, VT_I1}, {3, rstPixelU32, VT_UI4},
                 {7, rstPixelF32, VT_R4},    {3, rstPixelD12, VT_EMPTY}};
    for (const auto& [number, type, expected] : cases) {
        Variant noData;
        EXPECT_EQ(MakeNoData(number, type, noData), S_OK);
        EXPECT_EQ(noData.vt, expected) << number << " as type " << type;
        // Integer types cut off the fraction, so -1.5 is expected as -1, and an empty result reads
        // as 0. Floating-point types must return the number itself.
        EXPECT_EQ(double(noData), expected == VT_EMPTY ? 0 : expected == VT_R8 || expected == VT_R4 ? number : std::trunc(number));
    }
}

TEST(NoData, makesOneArrayForAllBands) {
    // An empty Variant is a band without a value. Its filler depends on `pixels`, and the array
    // type must hold the filler as well: for S32, it is 4294967296, which turns an array of bytes
    // into VT_R8. The rows without a gap test the common type alone; VT_I4 with VT_UI4 needs
    // VT_R8, since neither integer type covers both.
    const struct { std::vector<Variant> values; VARTYPE type; std::vector<double> expected; rstPixelType pixels = rstPixelU8; } cases[] = {
        {{value(VT_UI1, uint8_t(7)), Variant()}, VT_UI2, {7, 256}},
        {{value(VT_UI1, uint8_t(7)), Variant()}, VT_UI4, {7, 65536}, rstPixelU16},
        {{value(VT_UI1, uint8_t(7)), Variant()}, VT_R8, {7, 4294967296.0}, rstPixelS32},
        {{value(VT_UI1, uint8_t(7)), Variant()}, VT_R4, {7, 3.4e38f}, rstPixelF32},
        {{value(VT_UI1, uint8_t(3)), Variant(), value(VT_I2, int16_t(-5))}, VT_I4, {3, 2147483647, -5}, rstPixelS16},
        {{value(VT_I1, int8_t(-5)), value(VT_I1, int8_t(4))}, VT_I1, {-5, 4}},
        {{value(VT_UI4, uint32_t(4294967295))}, VT_UI4, {4294967295.0}},
        {{value(VT_UI2, uint16_t(65535)), value(VT_I2, int16_t(-32768))}, VT_I4, {65535, -32768}},
        {{value(VT_I4, int32_t(-1)), value(VT_UI4, uint32_t(4294967295))}, VT_R8, {-1, 4294967295.0}},
        {{value(VT_UI4, uint32_t(4294967295)), Variant()}, VT_R8, {4294967295.0, 4294967296.0}, rstPixelU32}};
    for (const auto& [values, expectedType, expected, pixels] : cases) {
        BaseArray<VARIANT> list;
        for (const Variant& each : values) list.Append(each);
        // VT_EMPTY asks MakeNoData to choose the type; any other value would be taken as given.
        VARTYPE type = VT_EMPTY;
        Variant noData;
        ASSERT_EQ(MakeNoData(list, type, noData, pixels), S_OK);
        EXPECT_EQ(type, expectedType);
        EXPECT_EQ(noData.vt, VT_ARRAY | expectedType);
        for (size_t band = 0; band < expected.size() + 2; ++band) {  // the last element also applies to further bands
            Variant element;
            EXPECT_EQ(GetNoDataElement(noData, int32_t(band), element), S_OK);
            EXPECT_EQ(double(element), expected[std::min(band, expected.size() - 1)]);
        }
    }
}

TEST(NoData, takesNumbersForEachBandOnly) {
    BaseArray<VARIANT> list;
    const Variant seven(int32_t(7));
    list.Append(seven);
    // A string type cannot carry numbers for bands. MakeNoData then answers S_OK with an empty
    // result, so callers have to look at noData itself.
    VARTYPE type = VT_BSTR;
    Variant noData, element;
    EXPECT_EQ(MakeNoData(list, type, noData), S_OK);
    EXPECT_TRUE(noData.IsEmpty());
    // Two dimensions of 2 and 1 elements: the array is valid, but only arrays with one dimension
    // are read by band.
    const SAFEARRAYBOUND table[] = {{2, 0}, {1, 0}};
    noData.vt = VT_ARRAY | VT_R8;
    noData.parray = SafeArrayCreate(VT_R8, 2, table);
    EXPECT_EQ(GetNoDataElement(noData, 0, element), E_FAIL);
}

TEST(NoData, convertsOnlyWhatFits) {
    // The value 16 already has the VARIANT type of U4, which is that of U8, and must still be
    // refused, because U4 ends at 15. NaN is refused for integers, and the text 7 fails for its
    // type, not its content.
    const struct { Variant from; rstPixelType type; HRESULT expected; VARTYPE carrier;
    } cases[] = {{Variant(int32_t(256)), rstPixelU8, E_FAIL, VT_I4},  {Variant(int32_t(255)), rstPixelU8, S_OK, VT_UI1},
                 {Variant(int32_t(-1)), rstPixelU32, E_FAIL, VT_I4},  {value(VT_UI1, uint8_t(16)), rstPixelU4, E_FAIL, VT_UI1},
                 {Variant(L"7"), rstPixelU8, E_FAIL, VT_BSTR},        {Variant(), rstPixelF32, E_INVALIDARG, VT_EMPTY},
                 {Variant(std::nan("")), rstPixelS16, E_FAIL, VT_R8}, {Variant(2.5), rstPixelF32, S_OK, VT_R4}};
    for (const auto& [from, type, expected, carrier] : cases) {
        Variant changed(from);
        EXPECT_EQ(ChangeType(&changed, type), expected) << from.vt << " to " << type;
        // For the refused rows, carrier is the type before the call, which shows that a failure
        // leaves the value alone.
        EXPECT_EQ(changed.vt, carrier);
    }
    // Starts at 7 so that a write despite the failure would show.
    float element = 7;
    EXPECT_FALSE(NoDataAs(Variant(1e300), rstPixelF32, &element));  // S_OK above, although it is not a float
    EXPECT_EQ(element, 7);
}

TEST(NoData, comparesValuesNotRecords) {
    Variant five(int32_t(5)), littered(int32_t(5)), two = array({1, 2});
    // An int32_t fills the first four bytes, so byte 12 lies behind the value and must not
    // influence the comparison.
    littered.bytes[12] = 9;
    Variant seven(7.0), realFive(5.0), one(int32_t(1)), same = array({1, 2}), longer = array({1, 2, 2}), nan(std::nan("")),
                                                        otherNan(std::nanf(""));
    EXPECT_EQ(CompareNoData(five, littered), S_OK);
    EXPECT_EQ(CompareNoData(five, realFive), S_OK);
    EXPECT_EQ(CompareNoData(five, seven), S_FALSE);
    EXPECT_EQ(CompareNoData(two, same), S_OK);
    EXPECT_EQ(CompareNoData(two, longer), S_FALSE);
    // The single 1 applies to both bands, and the second band of the array holds 2.
    EXPECT_EQ(CompareNoData(two, one), S_FALSE);
    // The same record compares by its bytes, so even NaN is equal. The next line has a double and
    // a float, which are compared as numbers, and there NaN equals nothing.
    EXPECT_EQ(CompareNoData(nan, nan), S_OK);
    EXPECT_EQ(CompareNoData(nan, otherNan), S_FALSE);
}

TEST(NoData, isTheSameWhenNoPixelTellsThemApart) {
    // 0.1 rounded to float is 0.1f, so F32 pixels cannot tell the two apart, while F64 pixels can.
    // Two empty values agree because there is nothing to mark, but empty and 0 do not, since 0
    // marks pixels. The last row has two values that no byte can equal, and still they count as
    // different.
    const struct { Variant a, b; rstPixelType type; bool isSame; } cases[] = {
        {0.1, 0.1f, rstPixelF32, true},
        {0.1, 0.1f, rstPixelF64, false},
        {std::nan(""), std::nanf(""), rstPixelF32, true},
        {Variant(), Variant(), rstPixelU8, true},
        {Variant(), int32_t(0), rstPixelU8, false},
        {int32_t(-1), int32_t(-2), rstPixelU8, false},
    };
    // The row is copied because IsSameNoData takes references that are not const.
    for (auto [a, b, type, isSame] : cases) EXPECT_EQ(IsSameNoData(a, b, type), isSame) << a.Text().ToUtf8() << " of " << type;
}

TEST(NoData, widensTheRasterUntilTheValueFits) {
    // U1 passes through U4 and S8, neither of which holds 200, and stops at S16. U8 reaches U16
    // for 300. No unsigned type holds -5, so the pixel type stays U8 and the value is stored all
    // the same.
    const struct { rstPixelType type; Variant noData; rstPixelType expected; Variant value; } cases[] = {
        {rstPixelU1, Variant(L"200"), rstPixelS16, value(VT_I2, int16_t(200))},
        {rstPixelU8, Variant(L"300"), rstPixelU16, value(VT_UI2, uint16_t(300))},
        {rstPixelU8, Variant(int32_t(-5)), rstPixelU8, Variant(int32_t(-5))}};
    for (const auto& [type, noData, expected, expectedValue] : cases) {
        const auto raster = makeRaster({.type = type});
        EXPECT_EQ(FixNoData(raster.get(), noData), S_OK);
        const auto properties = query<IRasterProps>(raster);
        rstPixelType found = rstPixelUnknown;
        Variant stored, first;
        properties->get_PixelType(&found);
        properties->get_NoDataValue(stored.Out());
        // The stored value may be one number or an array; reading band 0 works for both.
        GetNoDataElement(stored, 0, first);
        EXPECT_EQ(found, expected);
        EXPECT_EQ(double(first), double(expectedValue));
    }
    const auto raster = makeRaster({.type = rstPixelU8, .noData = 300});
    // With an empty argument, the raster's own value of 300 is used, and it widens the type just
    // as a given one would.
    EXPECT_EQ(FixNoData(raster.get(), VARIANT{}), S_OK);
    rstPixelType widened = rstPixelUnknown;
    query<IRasterProps>(raster)->get_PixelType(&widened);
    EXPECT_EQ(widened, rstPixelU16);
    EXPECT_EQ(FixNoData(nullptr, VARIANT{}), E_INVALIDARG);
}

TEST(PixelTypes, holdBothValues) {
    // Types of the same size but different sign need the next larger one. S32 with F32 needs F64,
    // because a float holds whole numbers exactly only up to 16777216; S16 stays within that, so
    // F32 is enough.
    const rstPixelType cases[][3] = {{rstPixelU8, rstPixelS8, rstPixelS16},   {rstPixelS16, rstPixelU16, rstPixelS32},
                                     {rstPixelS32, rstPixelU32, rstPixelF64}, {rstPixelF32, rstPixelS32, rstPixelF64},
                                     {rstPixelF32, rstPixelS16, rstPixelF32}, {rstPixelU16, rstPixelS32, rstPixelS32},
                                     {rstPixelF64, rstPixelC64, rstPixelC64}};
    for (const auto& [a, b, expected] : cases)
        EXPECT_TRUE(MaxPixelType(a, b) == expected && MaxPixelType(b, a) == expected) << a << " " << b;
    const std::tuple<Variant, rstPixelType, rstPixelType> grids[] = {{Variant(3e9), rstPixelU8, rstPixelF64},
                                                                     {value(VT_UI4, 5u), rstPixelU8, rstPixelS32},
                                                                     {Variant(0.5), rstPixelS32, rstPixelS32},
                                                                     {Variant(), rstPixelU16, rstPixelU16}};
    for (const auto& [noData, otherwise, expected] : grids) EXPECT_EQ(GetGRIDPixelType(noData, otherwise), expected) << noData.vt;
    // The packed type becomes F32, and the count grows from 10 to 30 to match.
    rstPixelType packed = rstPixelType(0x309);
    int32_t count = 10;
    EXPECT_EQ(AdjustPixelType(packed, count), S_OK);
    EXPECT_TRUE(packed == rstPixelF32 && count == 30);
    // With two bytes per pixel, 32768 by 32768 makes 2147483648 bytes, one more than an int32_t
    // holds, and one row less makes 2147418112. The third case would overflow 32 bits by its
    // number of pixels alone and must still be recognised as too large.
    EXPECT_TRUE(ExceedsMaxBlockSize(32768, 32768, rstPixelU16));
    EXPECT_FALSE(ExceedsMaxBlockSize(32768, 32767, rstPixelU16));
    EXPECT_TRUE(ExceedsMaxBlockSize(INT32_MAX, INT32_MAX, rstPixelD36));
}

TEST(Masking, strictnessDecidesAboutValuesThatDoNotFit) {
    const auto block = makeBlock(1, 3, 1, rstPixelU8, {0, 17, 255});
    const auto buffers = query<IPixelBlock3>(block);
    // No byte equals 256, so Mask has nothing to do and succeeds, while MaskStrict treats the same
    // value as an error. An empty value is accepted even there.
    EXPECT_EQ(Mask(Variant(int32_t(256)), buffers.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), "0 17 255");
    EXPECT_EQ(MaskStrict(Variant(int32_t(256)), buffers.get()), E_FAIL);
    EXPECT_EQ(MaskStrict(Variant(), buffers.get()), S_OK);
    // The two values are single numbers, not the ends of a range: 17 lies between them and stays
    // valid.
    EXPECT_EQ(Mask(Variant(int32_t(0)), Variant(int32_t(255)), buffers.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), ". 17 .");
    // One valid pixel is enough for S_FALSE; S_OK below needs all pixels to be invalid.
    EXPECT_EQ(MissingPixelBlock(block.get()), S_FALSE);
    EXPECT_EQ(Clear(Variant(int32_t(3)), buffers.get()), S_OK);
    EXPECT_EQ(MissingPixelBlock(block.get()), S_OK);
    ComPtr<IPixelFilter> filter;
    EXPECT_EQ(CreateIgnoreFilter(Variant(), &filter), S_FALSE);
    EXPECT_EQ(CreateIgnoreFilter(array({0, 255}), &filter), S_OK);
    const auto filtered = makeBlock(1, 3, 1, rstPixelU8, {0, 17, 255});
    EXPECT_EQ(filter->Filter(filtered.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(filtered.get()), ". 17 .");
}

TEST(Conversion, complexPixelsCountWithTheirMagnitude) {
    // Two pixels, each a real part followed by an imaginary one: 3 and 4 have the magnitude 5, -6
    // and 8 have 10. The intensity is the square, 25 for the first.
    int16_t complex[] = {3, 4, -6, 8};
    uint8_t bytes[2] = {};
    double intensities[2] = {};
    EXPECT_EQ(Convert(complex, bytes, rstPixelC16, rstPixelU8, 2, 0, 1, 1), S_OK);
    EXPECT_EQ(bytes[0], 5);
    EXPECT_EQ(bytes[1], 10);
    EXPECT_EQ(ComputeIntensity(complex, intensities, rstPixelC16, 2), S_OK);
    EXPECT_EQ(intensities[0], 25);
    EXPECT_EQ(ComputeAmplitude(complex, intensities, rstPixelF32, 2), S_FALSE);
    EXPECT_EQ(Convert(complex, bytes, rstPixelD8, rstPixelU8, 1, 0, 1, 1), E_INVALIDARG);
}

TEST(Conversion, complexPixelsKeepBothParts) {
    const float complex[] = {3.5f, -4, 40000, 8};
    const uint8_t bytes[] = {7, 9};
    std::array<int16_t, 4> integers{1, 1, 1, 1};
    EXPECT_EQ(Convert(const_cast<float*>(complex), integers.data(), rstPixelC64, rstPixelC16, 2, 0, 1, 1), S_OK);
    // Both parts are converted on their own: 3.5 is rounded to 4, and 40000 is limited to 32767,
    // the largest int16_t.
    EXPECT_EQ(integers, (std::array<int16_t, 4>{4, -4, 32767, 8}));
    EXPECT_EQ(Convert(const_cast<uint8_t*>(bytes), integers.data(), rstPixelU8, rstPixelC16, 2, 0, 1, 1), S_OK);
    // Real pixels get an imaginary part of 0. The buffer still holds -4 and 8 in these places from
    // the call before, so the zeros must have been written.
    EXPECT_EQ(integers, (std::array<int16_t, 4>{7, 0, 9, 0}));
}

// Unsigned types of 1 to 8 bits are all bytes; others can only be copied to the same type.
TEST(Blocks, moveWhereTheirElementsAreAlike) {
    // U8 and S8 have the same size but are refused, as are S16 and U16. The target starts with 9
    // everywhere, so a refused row shows that nothing was written.
    const struct { rstPixelType from, to; HRESULT expected; const char* pixels; } cases[] = {
        {rstPixelU1, rstPixelU8, S_OK, "1 0 1"}, {rstPixelU8, rstPixelU4, S_OK, "1 0 1"}, {rstPixelU8, rstPixelS8, E_INVALIDARG, "9 9 9"},
        {rstPixelS16, rstPixelU16, E_INVALIDARG, "9 9 9"}};
    for (const auto& [from, to, expected, text] : cases) {
        const auto source = makeBlock(1, 3, 1, from, {1, 0, 1});
        const auto resampled = makeBlock(1, 3, 1, to, {9, 9, 9}), mosaicked = makeBlock(1, 3, 1, to, {9, 9, 9});
        EXPECT_EQ(Resample(query<IPixelBlock3>(source).get(), query<IPixelBlock3>(resampled).get(), 0.0, 0.0, 1.0, 1.0), expected)
            << from << " " << to;
        // rstMosaicLast takes the source pixel wherever it is valid, so the merge should equal a
        // plain copy. It needs no rule, hence the null pointer.
        EXPECT_EQ(Mosaic(0, 0, rstMosaicLast, nullptr, source.get(), mosaicked.get()), expected) << from << " " << to;
        EXPECT_EQ(pixelsOfBlock(resampled.get()), text);
        EXPECT_EQ(pixelsOfBlock(mosaicked.get()), text);
    }
}

TEST(Blocks, areMixedOnlyByARule) {
    const auto source = makeBlock(1, 3, 1, rstPixelU8, {1, 0, 1}), target = makeBlock(1, 3, 1, rstPixelU8, {9, 9, 9});
    // The missing rule is detected before any band is touched.
    for (const auto type : {rstMosaicMean, rstMosaicBlend, rstMosaicCustom})
        EXPECT_EQ(Mosaic(0, 0, type, nullptr, source.get(), target.get()), E_INVALIDARG) << type;
}

TEST(PyramidLevels, followTheHint) {
    const struct {
        double scale;
        int32_t hint, expected;
    } cases[] = {{1, 1, 0}, {2, 1, 1}, {4, 1, 2}, {3, 1, 1}, {3.2, 1, 2}, {0.3, 1, 0}, {2.9, 0, 1}, {2.1, 3, 2}, {INFINITY, 1, 0}};
    for (const auto& [scale, hint, expected] : cases)
        EXPECT_EQ(Snap(scale, norvRasterResamplingHint(hint)), expected) << scale << " " << hint;
    EXPECT_EQ(Log2(8, 1), 3);
    EXPECT_EQ(Log2(8, 3), 1);
    EXPECT_EQ(Log2(8, 0), 0);
    // The smaller side counts: 2 to the power of 8 is 256 and still fits into 300.
    EXPECT_EQ(ComputePyramidLevel(512, 300), 8);
    // For distances between 1 and 2, cubic convolution gives a * (x^3 - 5x^2 + 8x - 4). With x =
    // 1.5 and a = -0.5 this is -0.5 * 0.125, which a double holds exactly, so EXPECT_EQ is enough.
    EXPECT_EQ(CubicKernel(1.5, -0.5), -0.0625);
    // Reversal uses the range of the pixel type: for U4 each value becomes 15 minus itself, so 3
    // turns into 12.
    const auto block = makeBlock(1, 3, 1, rstPixelU4, {0, 3, 15});
    EXPECT_EQ(Reverse(query<IPixelBlock3>(block).get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), "15 12 0");
}

}

}
