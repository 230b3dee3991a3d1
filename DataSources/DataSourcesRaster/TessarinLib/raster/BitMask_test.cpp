/*
 * Checks masks through their public methods: counting, searching, resizing, sharing a block's
 * bits, neighbours, windows and files. Small masks are compared as text made by show, while window
 * operations are compared pixel by pixel with a simple model on random masks. File tests work in a
 * temporary folder and include hand-written bytes, so the stored format itself is pinned down.
 * Random generators have fixed seeds, which makes a failure repeatable.
 */
#include <fstream>
#include <gmock/gmock.h>
#include <random>
#include "Modules/testing/testing.h"
#include "raster/BitMask.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// One digit per pixel with a slash between rows; a mask without pixels gives an empty text.
std::string show(const BitMask& mask) {
    std::string text;
    for (int32_t row = 0; row < mask.GetHeight(); ++row) {
        if (row) text += '/';
        for (int32_t column = 0; column < mask.GetWidth(); ++column) text += mask.IsValid(row, column) ? '1' : '0';
    }
    return text;
}

BitMask randomMask(int32_t columns, int32_t rows, std::mt19937& random) {
    BitMask mask(columns, rows);
    // Whole bytes are random, so the padding bits are too, and code that wrongly counts or
    // compares them shows up.
    for (int64_t i = 0; i < mask.Size64(); ++i) mask.Bits()[i] = uint8_t(random());
    return mask;
}

String asPath(const std::filesystem::path& path) { return String(path.c_str()); }

void writeFile(const std::filesystem::path& path, const std::vector<uint8_t>& bytes) {
    // The stream is a temporary and closes at the end of the statement, so the bytes can be read
    // back on return.
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

}

TEST(BitMask, CountsAndComparesPixelsNotPadding) {
    BitMask one(1, 1), other(1, 1);
    // This sets the whole byte to 0xFF, while `other` holds 0x80: the same single pixel with
    // different padding.
    one.SetAllValid();
    other.SetValid(0, 0);
    EXPECT_EQ(one.CountValidBits64(), 1);
    EXPECT_TRUE(one.IsEqual(other));
    other.FlipBits();
    EXPECT_FALSE(one.IsEqual(other));
    EXPECT_EQ(other.NextValidPixel64(0), -1) << "only padding bits are set";
    EXPECT_EQ(BitMask().CountValidBits64(), -1);
}

TEST(BitMask, FindsTheNextValidPixel) {
    BitMask mask(100, 3);
    mask.SetValid(1, 30);
    mask.SetValid(2, 99);
    // Row 1, column 30 is pixel 100 + 30. The search includes its start, so 130 finds itself and
    // only 131 moves on to 299, the last pixel.
    EXPECT_EQ(mask.NextValidPixel64(0), 130);
    EXPECT_EQ(mask.NextValidPixel64(130), 130);
    EXPECT_EQ(mask.NextValidPixel(131), 299);
    // One before the first and one after the last of the 300 pixels.
    for (const int64_t none : {-1, 300}) EXPECT_EQ(mask.NextValidPixel64(none), -1);
    EXPECT_EQ(mask.CountValidBits(), 2);
}

TEST(BitMask, SizesAndOwnership) {
    BitMask mask;
    EXPECT_EQ(mask.SetSize(0, 0), 1);
    EXPECT_EQ(mask.SetSize(0, 5), 0);
    EXPECT_EQ(mask.SetSize(9, 2), 1);
    mask.SetValid(1, 8);
    EXPECT_EQ(mask.SetSize(9, 2), 1);
    EXPECT_EQ(mask.CountValidBits(), 1) << "an own buffer of that size keeps its bits";
    // This would take about 2^59 bytes. The old buffer is released before the attempt, so the mask
    // is empty afterwards.
    EXPECT_EQ(mask.SetSize(INT32_MAX, INT32_MAX), 0) << "no memory for it";
    EXPECT_EQ(mask.Bits(), nullptr);

    uint8_t lent[] = {0xFF};
    BitMask view(4, 2, lent, false);
    // The size is the same, but the bits are only lent: the view must take a buffer of its own and
    // must not free the array.
    EXPECT_EQ(view.SetSize(4, 2), 1);
    EXPECT_NE(view.Bits(), lent);
    EXPECT_EQ(view.CountValidBits(), 0);
}

TEST(BitMask, LooksAtThePixelBlock) {
    // Two planes of 3 columns and 2 rows; the NAN values in the second become its invalid pixels.
    const auto block = makeBlock(2, 3, 2, rstPixelU8, {1, 2, 3, 4, 5, 6, 1, NAN, 3, 4, 5, NAN});
    BitMask second(block.get(), 1);
    EXPECT_EQ(show(second), "101/110");
    // The change goes through to the block, so a second mask made from the same plane sees it.
    second.SetValid(0, 1);
    EXPECT_EQ(show(BitMask(block.get(), 1)), "111/110");
    for (const int32_t none : {-1, 2}) EXPECT_EQ(BitMask(block.get(), none).Bits(), nullptr);
    EXPECT_EQ(BitMask(static_cast<IPixelBlock*>(nullptr), 0).GetWidth(), 0);
}

TEST(BitMask, SeesNeighbours) {
    BitMask mask(5, 5);
    mask.SetValid(1, 1, 3, 3);
    EXPECT_EQ(show(mask), "00000/01110/01110/01110/00000");
    EXPECT_TRUE(mask.IsValid3x3(2, 2));
    EXPECT_FALSE(mask.IsValid3x3(2, 3));
    // Pixel 12 is row 2, column 2, the centre. Pixel 6 is the corner at row 1, column 1, with
    // valid neighbours only to the right, below and diagonally between. Pixel 0 is invalid and
    // gives 0 without a look at the row above it.
    EXPECT_EQ(mask.CountValidAroundValidPixel(12), 8);
    EXPECT_EQ(mask.CountValidAroundValidPixel(6), 3);
    EXPECT_EQ(mask.CountValidAroundValidPixel(0), 0);
}

// Compared with the same operation pixel by pixel, for sizes and positions of every alignment.
TEST(BitMask, CombinesWindows) {
    std::mt19937 random(7);
    const auto below = [&](int32_t limit) { return int32_t(random() % limit); };
    for (int round = 0; round < 4000; ++round) {
        // Every fourth round combines full rows of equally wide masks, a case that random widths
        // would seldom hit.
        const bool whole = round % 4 == 0;
        const int32_t columns = 1 + below(200), rows = 1 + below(4), sourceColumns = whole ? columns : 1 + below(200),
                      sourceRows = 1 + below(4);
        const BitMask before = randomMask(columns, rows, random), source = randomMask(sourceColumns, sourceRows, random);
        // The start column may equal the width, which leaves an empty window.
        const int32_t c = whole ? 0 : below(columns + 1), r = below(rows), sc = whole ? 0 : below(sourceColumns + 1),
                      sr = below(sourceRows);
        const int32_t width = whole ? 0 : below(200), height = below(4);
        // The expected window, worked out independently: zero means the source's size, then the
        // smallest of the request and what remains in source and target.
        const int32_t w = std::min({width ? width : sourceColumns, sourceColumns - sc, columns - c}),
                      h = std::min({height ? height : sourceRows, sourceRows - sr, rows - r});
        BitMask copied = before, common = before, united = before, filled = before;
        copied.Copy(source, c, r, sc, sr, width, height);
        common.Intersect(source, c, r, sc, sr, width, height);
        united.Union(source, c, r, sc, sr, width, height);
        // Here a zero width or height fills nothing, unlike in the three calls above.
        filled.SetValid(c, r, width, height);
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x) {
                const bool old = before.IsValid(y, x), inside = x >= c && x < c + w && y >= r && y < r + h;
                const bool other = inside && source.IsValid(y - r + sr, x - c + sc);
                ASSERT_EQ(copied.IsValid(y, x), inside ? other : old);
                ASSERT_EQ(common.IsValid(y, x), inside ? old && other : old);
                // `other` is false outside the window, so the old pixel must remain there.
                ASSERT_EQ(united.IsValid(y, x), old || other);
                ASSERT_EQ(filled.IsValid(y, x), old || (x >= c && x < c + width && y >= r && y < r + height));
            }
    }
}

TEST(BitMask, IsSavedAndLoaded) {
    const TemporaryFolder folder;
    std::mt19937 random(3);
    // 301 * 77 = 23177 pixels leave one used bit in the last byte, so the comparison after loading
    // depends on ignoring the padding.
    BitMask mask = randomMask(301, 77, random);
    // Forty full rows of valid pixels add a long run to the random bytes, so both kinds of data
    // pass through the encoder.
    mask.SetValid(0, 10, 301, 40);
    ASSERT_TRUE(mask.SaveTo(asPath(folder / "a.msk")));
    EXPECT_TRUE(BitMask(asPath(folder / "a.msk")).IsEqual(mask));
    EXPECT_FALSE(BitMask().SaveTo(asPath(folder / "empty.msk")));
    EXPECT_FALSE(std::filesystem::exists(folder / "empty.msk"));
    // The folder does not exist, so the file cannot be created.
    EXPECT_FALSE(mask.SaveTo(asPath(folder / "missing" / "a.msk")));
}

TEST(BitMask, TakesNothingFromDamagedFiles) {
    const TemporaryFolder folder;
    // Tag 16, version 1, 10 columns, 2 rows and 7 stream bytes, each number with its lowest byte
    // first. The stream starts with the count 3, followed by the mask bytes 0xFF, 0x00 and 0xF0;
    // their 24 bits are 20 pixels and 4 bits of padding.
    const std::vector<uint8_t> good = {16, 0, 1, 0, 10, 0, 0, 0, 2, 0, 0, 0, 7, 0, 0, 0, 3, 0, 0xFF, 0x00, 0xF0, 0, 0x80};
    const auto changed = [&](std::initializer_list<std::pair<size_t, uint8_t>> bytes) {
        auto copy = good;
        for (const auto& [position, byte] : bytes) copy[position] = byte;
        return copy;
    };
    // An empty expected text means that the file must be refused. Most cases change single bytes
    // of `good`: position 0 is the tag, 2 the version, 4 the columns, 8 the rows, 12 the stream
    // size, and 16 the first byte of the stream.
    struct { const char* what; std::vector<uint8_t> file; std::string expected;
    } cases[] = {
        {"as written", good, "1111111100/0000001111"},
        {"header of a big-endian machine",
         {0, 16, 0, 1, 0, 0, 0, 10, 0, 0, 0, 2, 0, 0, 0, 7, 3, 0, 0xFF, 0x00, 0xF0, 0, 0x80},
         "1111111100/0000001111"},
        {"other tag", changed({{0, 17}}), ""},
        {"newer version", changed({{2, 2}}), ""},
        {"no columns", changed({{4, 0}}), ""},
        {"negative rows", changed({{11, 0x80}}), ""},
        {"stream longer than the file", changed({{12, 8}}), ""},
        {"negative stream size", changed({{15, 0x80}}), ""},
        {"more bits than the mask holds", changed({{4, 4}}), ""},
        {"fewer bits: the rest is invalid", changed({{8, 3}}), "1111111100/0000001111/0000000000"},
        {"more pixels than the stream can stand for", changed({{4, 0}, {6, 1}, {8, 64}}), ""},
        {"run beyond the stream", changed({{16, 90}}), ""},
        {"cut header", {16, 0, 1, 0, 10}, ""},
    };
    for (const auto& [what, file, expected] : cases) {
        writeFile(folder / "mask", file);
        const BitMask mask(asPath(folder / "mask"));
        EXPECT_EQ(show(mask), expected) << what;
        // A refused file must leave no buffer at all, not just a mask without valid pixels.
        EXPECT_EQ(mask.Bits() == nullptr, expected.empty()) << what;
    }
    EXPECT_EQ(BitMask(asPath(folder / "missing")).Bits(), nullptr);
}

}
