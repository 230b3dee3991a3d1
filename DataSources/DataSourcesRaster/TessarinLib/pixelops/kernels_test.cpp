// Every kernel is compared with a plain loop that defines its result, on random blocks of every pixel type: odd sizes, windows that begin
// anywhere, random masks, pixels at the ends of their range.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <cmath>
#include <limits>
#include <random>
#include "pixelops/WidePixels.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

namespace {

struct Pixels {  // one plane of a block, each element as a double
    int32_t width = 0, height = 0, values = 1;
    rstPixelType type = rstPixelUnknown;
    std::vector<double> elements;
    // A vector of char, not bool, because the tests bind a char& to single entries to change them.
    std::vector<char> valid;

    Pixels() = default;
    // Copies the plane, so a test can take one copy before the kernel runs, edit it into the
    // expected result and compare it with a second copy taken afterwards.
    Pixels(IUnknown* block, int32_t band) {
        const PixelPlane plane = planeOf(block, band);
        width = plane.width, height = plane.height, values = plane.values, type = plane.type;
        // The visitor passes a zero of the element type; only its type matters, as it selects the
        // pointer type for the copy. A double holds the 32-bit integers and floats exactly, so
        // nothing is lost.
        visitElementType(type, [&](auto zero) {
            elements.assign(plane.as<decltype(zero)>(), plane.as<decltype(zero)>() + plane.count() * values);
        });
        for (size_t i = 0; i < plane.count(); ++i) valid.push_back(plane.isValid(i));
    }
    size_t index(int32_t column, int32_t row) const { return size_t(row) * width + column; }
    // The values of a pixel lie next to each other. With a width of 10 and 3 values, value 1 at
    // column 2, row 1 is element (10 + 2) * 3 + 1 = 37.
    double& at(int32_t column, int32_t row, int32_t value = 0) { return elements[index(column, row) * values + value]; }
    // Elements of invalid pixels are compared too, so a kernel must also leave the expected values
    // under the mask. NaN counts as equal to NaN, or blocks that contain it could not match. The
    // height needs no check of its own, since it follows from the width and the number of mask
    // entries.
    friend bool operator==(const Pixels& a, const Pixels& b) {
        const auto same = [](double x, double y) { return x == y || (std::isnan(x) && std::isnan(y)); };
        return a.width == b.width && a.valid == b.valid
               && std::equal(a.elements.begin(), a.elements.end(), b.elements.begin(), b.elements.end(), same);
    }
    // GoogleTest finds this function by its name when an assertion fails. Each row of the block
    // gets its own line, slashes separate the values of a pixel, and a trailing minus marks an
    // invalid one, as in 3/4/5-.
    friend void PrintTo(const Pixels& pixels, std::ostream* out) {
        for (size_t i = 0; i < pixels.valid.size(); ++i) {
            *out << (i % pixels.width ? " " : "\n");
            for (int32_t k = 0; k < pixels.values; ++k) *out << (k ? "/" : "") << pixels.elements[i * pixels.values + k];
            *out << (pixels.valid[i] ? "" : "-");
        }
    }
};

// The convert test picks its target with an index from 0 to 10, so that range has to grow with
// this list.
const rstPixelType allTypes[] = {rstPixelU1,  rstPixelU2,  rstPixelU4,  rstPixelU8,  rstPixelS8, rstPixelU16,
                                 rstPixelS16, rstPixelU32, rstPixelS32, rstPixelF32, rstPixelF64};

class Kernels : public testing::TestWithParam<rstPixelType> {
protected:
    // Seeded by the pixel type. GoogleTest makes a new fixture for each test, so a test sees the
    // same numbers in every run of the same build, even when it runs alone. Another compiler may
    // evaluate the arguments of a call in a different order and so get other blocks.
    std::mt19937 random{uint32_t(GetParam()) + 1};

    // Both ends are included.
    int32_t between(int32_t low, int32_t high) { return std::uniform_int_distribution<int32_t>(low, high)(random); }

    // Favours the values where kernels tend to differ: two in ten are the ends of the range, and
    // floating-point types also get NaN and infinities.
    template <class T> T pixel() {
        using Limits = std::numeric_limits<T>;
        const int32_t kind = between(0, 9);
        if (kind == 0) return Limits::max();
        if (kind == 1) return Limits::lowest();
        if constexpr (std::is_floating_point_v<T>) {
            if (kind == 2) return Limits::quiet_NaN();
            if (kind == 3) return between(0, 1) ? Limits::infinity() : -Limits::infinity();
            // Half steps from -4 to 260 test rounding. One kind in ten is scaled up, which gives
            // doubles that a float cannot hold exactly.
            return T(between(-8, 520)) / 2 * (kind == 4 ? T(16777217) : 1);
        } else return T(kind < 5 ? between(0, 1) * 200 : between(-8, 260));
    }
    // The type may carry a number of values per pixel in the bits above the lowest eight, as in 3
    // << 8 | type; a plain type means one value.
    ComPtr<IPixelBlock> block(int32_t bands, int32_t width, int32_t height, int32_t type) {
        ComPtr<IPixelBlockInit> newBlock;
        EXPECT_EQ(HxCreateInstance(CLSID_PixelBlock, newBlock), S_OK);
        EXPECT_EQ(newBlock->Initialize(bands, width, height, rstPixelType(type)), S_OK);
        const int32_t density = between(0, 3);  // all valid, many, few, none
        for (int32_t band = 0; band < bands; ++band) {
            const PixelPlane plane = planeOf(newBlock.get(), band);
            visitElementType(plane.type, [&](auto zero) {
                for (size_t i = 0; i < plane.count() * plane.values; ++i) plane.as<decltype(zero)>()[i] = pixel<decltype(zero)>();
            });
            // A density of 1 makes about one pixel in three invalid, 2 makes two in three invalid,
            // and 3 all of them, because between(1, 3) is then never larger.
            for (size_t i = 0; i < plane.count(); ++i)
                if (between(1, 3) <= density) plane.setValid(i, false);
        }
        return query<IPixelBlock>(newBlock);
    }
    ComPtr<IPixelBlock> block(int32_t width, int32_t height) { return block(1, width, height, GetParam()); }
};

// A suite of its own, so that it can be instantiated with another list of types while it still
// uses the generators of Kernels.
class ByteKernels : public Kernels {};  // for functions that only support bytes

IPixelBlock3* buffers(const ComPtr<IPixelBlock>& block) { return query<IPixelBlock3>(block).get(); }  // the block outlives the call

// Runs body often, and says which round failed.
template <class Body> void rounds(int count, Body body) {
    // An ASSERT inside body only returns from body, so the loop itself has to look for a failure.
    // Without that check, later rounds would bury the first report.
    for (int round = 0; round < count && !testing::Test::HasFailure(); ++round) {
        SCOPED_TRACE(round);
        // The switch is shared by the whole program and keeps the value of the last round.
        WidePixels::isUsed = round % 2 == 0;  // both code paths, whatever the processor supports
        body();
    }
}

// Defines the conversion: clamp to the range of the target, then round halves up, so 2.5 becomes 3
// and -2.5 becomes -2. Types below eight bits use the range of a byte, so 200 stays 200 there.
double converted(double x, rstPixelType to) {
    double low = 0, high = 0;
    QueryMinMax(to <= rstPixelU4 ? rstPixelU8 : to, &low, &high);
    // Has to come before the clamp, which cannot order NaN. Integers have no NaN and get 0.
    if (std::isnan(x)) return to < rstPixelF32 ? 0 : x;
    x = std::clamp(x, low, high);
    // Where long double is wider than double, the sum is not rounded up: 0.49999999999999994 + 0.5
    // would be 1 in double and give the wrong integer.
    if (to < rstPixelF32) return double(std::floor((long double)x + 0.5L));
    return to == rstPixelF32 ? float(x) : x;
}

TEST_P(Kernels, convert) {
    rounds(40, [&] {
        const rstPixelType to = allTypes[between(0, 10)];
        // Half of the targets have one slot more than the source has values. With 2 values and 3
        // slots the offset is 1: the values go to slots 1 and 2, and slot 0 must keep its old
        // content.
        const int32_t values = between(1, 3), slots = values + between(0, 1), offset = slots - values;
        const auto source = block(1, between(1, 150), between(1, 5), values == 1 ? GetParam() : values << 8 | GetParam());
        const Pixels before(source.get(), 0);
        const auto target = block(1, before.width, before.height, slots == 1 ? to : slots << 8 | to);
        Pixels expected(target.get(), 0);
        for (size_t i = 0; i < before.valid.size(); ++i)
            for (int32_t k = 0; k < values; ++k) expected.elements[i * slots + offset + k] = converted(before.elements[i * values + k], to);
        // The mask is taken over as it is, and the values of invalid pixels are converted like the
        // others.
        expected.valid = before.valid;
        ASSERT_EQ(Convert(buffers(source), buffers(target), offset), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << "to " << to << before.type;
    });
}

TEST_P(Kernels, mask) {
    rounds(60, [&] {
        const int32_t values = between(0, 3) ? 1 : 3;
        const auto target = block(1, between(1, 150), between(1, 5), values == 1 ? GetParam() : values << 8 | GetParam());
        Pixels expected(target.get(), 0);
        const Variant noData(double(between(0, 3))), other(double(between(0, 1) * 200));
        // A second value that the type cannot hold must be ignored. Converting 1e9 gives the upper
        // end of the integer types up to 16 bits, so 200 is rejected for signed bytes, whose
        // maximum is 127. Below eight bits only 0 fits.
        const bool hasOther = between(0, 1),
                   fits = other.dblVal <= converted(1e9, GetParam()) && (GetParam() > rstPixelU4 || other.dblVal == 0);
        double low = 0, high = 0;
        QueryMinMax(GetParam(), &low, &high);
        // If the NoData value lies above the range of the type, the block has to stay as it was,
        // including its NaN and invalid pixels.
        if (noData.dblVal <= high)
            for (size_t i = 0; i < expected.valid.size(); ++i)
                for (int32_t k = 0; k < values; ++k) {
                    double& x = expected.elements[i * values + k];
                    // Determined before x is overwritten, since both of the next steps need the
                    // old value.
                    const bool isOther = hasOther && fits && x == other.dblVal;
                    // Only pixels with a single value can become invalid. In packed pixels the
                    // second value is merely replaced, and NaN stays.
                    if (values == 1 && (x == noData.dblVal || isOther || std::isnan(x))) expected.valid[i] = 0;
                    if (!expected.valid[i] || isOther) x = noData.dblVal;
                }
        ASSERT_EQ(hasOther ? Mask(noData, other, buffers(target)) : Mask(noData, buffers(target)), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << noData.dblVal << " " << (hasOther ? other.dblVal : -1);
    });
}

TEST_P(Kernels, classify) {  // rows as their pixels one by one
    // The classifier is only tested for types of at least eight bits.
    if (GetParam() < rstPixelU8) return;
    ClassifyPixelRect classifier;
    double noData = 3, background = 100;
    ASSERT_EQ(classifier.Init(0, 255, 20, 200, GetParam(), &noData, &background), 0);
    rounds(40, [&] {
        // Mask rows are padded to whole 32-bit words: a width of 32 needs 4 bytes, a width of 33
        // needs 8.
        const int32_t width = between(1, 200), height = between(1, 3), maskPitch = (width + 31) / 32 * 4;
        const auto source = block(width, height);
        const PixelPlane plane = planeOf(source.get(), 0);
        std::vector<uint8_t> out(plane.count()), noDataMask(maskPitch * height), backgroundMask(noDataMask),
            expected[] = {out, noDataMask, noDataMask};
        classifier.Classify(out.data(), noDataMask.data(), backgroundMask.data(), plane.data, width, height, width, 1);
        for (size_t i = 0; i < plane.count(); ++i) {
            uint8_t masks[2][4] = {};
            // Each call handles a single pixel, whose mask row is one word of 4 bytes. This checks
            // that position and row length do not matter, not that the classes themselves are
            // right.
            classifier.Classify(&expected[0][i], masks[0], masks[1], plane.as<uint8_t>() + i * bytesPerPixel(plane.type), 1, 1, 1, 1);
            // Moves the bit of the single pixel from the top of its byte to its column. With a
            // width of 40 the pitch is 8, so pixel 53 is column 13 of row 1: byte 8 + 1 = 9,
            // shifted by 5.
            for (int k = 0; k < 2; ++k) expected[k + 1][i / width * maskPitch + i % width / 8] |= masks[k][0] >> i % width % 8;
        }
        EXPECT_EQ(out, expected[0]);
        EXPECT_EQ(noDataMask, expected[1]);
        EXPECT_EQ(backgroundMask, expected[2]);
    });
}

TEST_P(Kernels, clear) {
    rounds(30, [&] {
        const auto target = block(between(1, 90), between(1, 9));
        Pixels expected(target.get(), 0);
        // Columns may be 0, which means the whole width. Rows start at 1, so the case that clears
        // the whole block does not occur here.
        const int32_t columns = between(0, 100), rows = between(1, 10);
        for (int32_t row = 0; row < expected.height; ++row)
            for (int32_t column = 0; column < expected.width; ++column) {
                char& valid = expected.valid[expected.index(column, row)];
                if (row >= rows || (columns > 0 && column >= columns)) valid = 0;
                // Pixels that were already invalid inside the kept window are filled too, unless
                // the window covers the whole block, in which case nothing changes.
                if (!valid && !(columns >= expected.width && rows >= expected.height)) expected.at(column, row) = 1;
            }
        ASSERT_EQ(Clear(Variant(1.0), columns, rows, buffers(target)), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << columns << " " << rows;
    });
}

TEST_P(Kernels, copy) {
    rounds(80, [&] {
        const int32_t from = between(0, 2) ? 1 : 2, to = between(0, 2) ? 1 : 3;
        const auto source = block(1, between(1, 140), between(1, 9), from == 1 ? GetParam() : from << 8 | GetParam());
        const auto target = block(1, between(1, 140), between(1, 9), to == 1 ? GetParam() : to << 8 | GetParam());
        Pixels in(source.get(), 0), expected(target.get(), 0);
        const int32_t x = between(-20, 20), y = between(-5, 5), width = between(1, 150), height = between(1, 10);
        // Names the source value for each target value: 1, 0, 1 for a source with two values and
        // 0, 0, 0 for a source with one.
        const std::vector<int32_t> slots{from - 1, 0, from - 1};
        for (int32_t row = 0; row < expected.height; ++row)
            for (int32_t column = 0; column < expected.width; ++column) {
                // With a negative offset the copy begins inside the source, and the width counts
                // from there: x = -5 and width 10 move source columns 5 to 14 to target columns 0
                // to 9.
                const int32_t sourceColumn = column - x, sourceRow = row - y, firstColumn = std::max(-x, 0), firstRow = std::max(-y, 0);
                if (sourceColumn < firstColumn || sourceRow < firstRow || sourceColumn >= std::min(in.width, firstColumn + width)
                    || sourceRow >= std::min(in.height, firstRow + height))
                    continue;
                for (int32_t k = 0; k < to; ++k) expected.at(column, row, k) = in.at(sourceColumn, sourceRow, from == to ? k : slots[k]);
                expected.valid[expected.index(column, row)] = in.valid[in.index(sourceColumn, sourceRow)];
            }
        ASSERT_EQ(Copy(x, y, width, height, nullptr, slots, source.get(), target.get()), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected)
            << x << " " << y << " " << width << " " << height << " from" << Pixels(source.get(), 0).valid.size();
    });
}

TEST_P(Kernels, subsetAndSlice) {
    rounds(40, [&] {
        const int32_t values = between(1, 4), value = between(0, values - 1);
        const auto source = block(1, between(3, 140), between(3, 9), values == 1 ? GetParam() : values << 8 | GetParam());
        Pixels in(source.get(), 0);
        // The window always lies completely inside the source, so Subset is not tested with one
        // that reaches beyond it.
        const int32_t x = between(0, in.width - 1), y = between(0, in.height - 1);
        const auto window = block(1, between(1, in.width - x), between(1, in.height - y),
                                  values == 1 ? GetParam() : values << 8 | GetParam());
        Pixels expected(window.get(), 0);
        for (int32_t row = 0; row < expected.height; ++row)
            for (int32_t column = 0; column < expected.width; ++column) {
                for (int32_t k = 0; k < values; ++k) expected.at(column, row, k) = in.at(x + column, y + row, k);
                expected.valid[expected.index(column, row)] = in.valid[in.index(x + column, y + row)];
            }
        ASSERT_EQ(Subset(x, y, source.get(), window.get()), S_OK);
        ASSERT_EQ(Pixels(window.get(), 0), expected) << x << " " << y;

        const auto slice = block(in.width, in.height);
        Pixels sliced(slice.get(), 0);
        // Slice copies the whole mask but only the values of valid pixels; under invalid ones the
        // slice keeps what it had.
        for (size_t i = 0; i < in.valid.size(); ++i)
            if (in.valid[i]) sliced.elements[i] = in.elements[i * values + value];
        sliced.valid = in.valid;
        ASSERT_EQ(Slice(source.get(), slice.get(), value), S_OK);
        ASSERT_EQ(Pixels(slice.get(), 0), sliced) << value;
    });
}

TEST_P(Kernels, resample) {
    rounds(40, [&] {
        const auto source = block(between(1, 200), between(1, 20)), target = block(between(1, 200), between(1, 20));
        Pixels in(source.get(), 0), expected(target.get(), 0);
        // Scales and origins are multiples of 1/8, which a double holds exactly. Sums and products
        // are then exact as well, and truncation gives the same pixel in whatever order a kernel
        // computes them.
        double xScale = between(0, 3) ? between(1, 30) / 8.0 : 1, yScale = between(1, 30) / 8.0, xOrigin = between(0, 20) / 8.0,
               yOrigin = between(0, 20) / 8.0;
        if (between(0, 3) == 0) xScale = -xScale, xOrigin = in.width - 1;  // mirrored
        for (int32_t row = 0; row < expected.height; ++row)
            for (int32_t column = 0; column < expected.width; ++column) {
                // Nearest pixel by truncation: column 3 with scale 1.5 and origin 0.5 reads column
                // 5. Mirrored columns can fall below 0 and need both limits; rows cannot, as their
                // scale and origin are not negative.
                const int32_t x = std::clamp(int32_t(column * xScale + xOrigin), 0, in.width - 1),
                              y = std::min(int32_t(row * yScale + yOrigin), in.height - 1);
                expected.at(column, row) = in.at(x, y);
                expected.valid[expected.index(column, row)] = in.valid[in.index(x, y)];
            }
        ASSERT_EQ(Resample(buffers(source), buffers(target), xOrigin, yOrigin, xScale, yScale), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << xScale << " " << yScale;
    });
}

TEST_P(Kernels, decimate) {
    rounds(40, [&] {
        const auto source = block(between(1, 200), between(1, 20)), target = block(between(1, 90), between(1, 20));
        Pixels in(source.get(), 0), expected(target.get(), 0);
        const int32_t xStep = between(1, 5), yStep = between(1, 5), xOffset = between(-3, 9), yOffset = between(-3, 9);
        // Takes the middle pixel of each step: with a step of 4, columns 2, 6 and 10 go to
        // xOffset, xOffset + 1 and xOffset + 2. A source narrower than half a step gives no pixel
        // at all.
        for (int32_t row = yStep / 2; row < in.height; row += yStep)
            for (int32_t column = xStep / 2; column < in.width; column += xStep) {
                const int32_t x = xOffset + column / xStep, y = yOffset + row / yStep;
                // The offsets may push samples over any edge of the target. Those are dropped, and
                // target pixels without a sample stay unchanged.
                if (x < 0 || y < 0 || x >= expected.width || y >= expected.height) continue;
                expected.at(x, y) = in.at(column, row);
                expected.valid[expected.index(x, y)] = in.valid[in.index(column, row)];
            }
        ASSERT_EQ(Resample(buffers(source), buffers(target), xOffset, yOffset, xStep, yStep), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << xStep << " " << yStep << " " << xOffset << " " << yOffset;
    });
}

TEST_P(Kernels, mosaic) {
    // Integer sums wrap instead of saturating: 200 + 100 is stored in an unsigned byte as 44. The
    // way through int64_t keeps the double within range before it is cut to the type.
    const auto wrapped = [&](double sum) {
        double result = sum;
        visitElementType(GetParam(), [&](auto zero) {
            using T = decltype(zero);
            if constexpr (std::is_integral_v<T>) result = T(int64_t(sum));
            else result = T(sum);
        });
        return result;
    };
    rounds(60, [&] {
        const auto type = rstMosaicOperatorType(std::array{1, 2, 3, 4, 7}[between(0, 4)]);
        const auto target = block(between(1, 200), between(1, 12));
        Pixels expected(target.get(), 0);
        const int32_t x = between(0, expected.width - 1), y = between(0, expected.height - 1);
        const auto source = block(between(1, expected.width - x), between(1, expected.height - y));
        Pixels in(source.get(), 0);
        for (int32_t row = 0; row < in.height; ++row)
            for (int32_t column = 0; column < in.width; ++column) {
                // An invalid source pixel changes neither the value nor the mask of the target.
                if (!in.valid[in.index(column, row)]) continue;
                char& valid = expected.valid[expected.index(x + column, y + row)];
                const double a = in.at(column, row);
                double& b = expected.at(x + column, y + row);
                // An invalid target pixel takes the source under every operator. Comparisons with
                // NaN are false, so minimum and maximum keep the target if either side is NaN. An
                // operator not named here leaves valid target pixels alone.
                if (!valid || type == rstMosaicLast || (type == rstMosaicMinimum && a < b) || (type == rstMosaicMaximum && a > b)) b = a;
                else if (type == rstMosaicSum) b = wrapped(a + b);
                valid = 1;
            }
        ASSERT_EQ(Mosaic(x, y, type, nullptr, source.get(), target.get()), S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << "operator " << type << " at " << x << " " << y;
    });
}

TEST_P(ByteKernels, mosaic) {
    rounds(60, [&] {
        const bool replaces = between(0, 1), hasSourceMask = between(0, 1), hasTargetMask = between(0, 1);
        const auto target = block(between(1, 90), between(1, 9));
        Pixels expected(target.get(), 0);
        const int32_t x = between(0, expected.width - 1), y = between(0, expected.height - 1);
        const auto source = block(between(1, expected.width - x), between(1, expected.height - y));
        Pixels in(source.get(), 0);
        for (int32_t row = 0; row < in.height; ++row)
            for (int32_t column = 0; column < in.width; ++column) {
                const bool isValid = !hasSourceMask || in.valid[in.index(column, row)];
                char& valid = expected.valid[expected.index(x + column, y + row)];
                // Unless it replaces, the function only fills gaps: the source pixel must be valid
                // and the target pixel invalid. Without a target mask there are no gaps, so
                // nothing changes.
                if (!replaces && (!isValid || !hasTargetMask || valid)) continue;
                expected.at(x + column, y + row) = in.at(column, row);
                // When replacing, invalid source pixels are copied with their values, and their
                // state goes to the target mask if there is one.
                if (hasTargetMask) valid = isValid;
            }
        const PixelPlane from = planeOf(source.get(), 0), to = planeOf(target.get(), 0);
        ASSERT_EQ(Mosaic8(x, y, from.width, from.height, to.width, to.height, replaces ? 0 : 1, from.as<uint8_t>(),
                          hasSourceMask ? from.mask : nullptr, to.as<uint8_t>(), hasTargetMask ? to.mask : nullptr),
                  S_OK);
        ASSERT_EQ(Pixels(target.get(), 0), expected) << replaces << hasSourceMask << hasTargetMask << " at " << x << " " << y;
    });
}

INSTANTIATE_TEST_SUITE_P(AllTypes, Kernels, testing::ValuesIn(allTypes));
// A parameterised suite only runs for the values it is instantiated with, so ByteKernels needs its
// own line.
INSTANTIATE_TEST_SUITE_P(Bytes, ByteKernels, testing::Values(rstPixelU8));

}

}
