/*
 * Turns blocks of raster pixels into byte levels or 16-bit classes, and sets bits in a NoData mask
 * and a background mask. The factory functions at the end choose a kernel template by pixel type,
 * and some return null for types they do not handle. Most kernels derive from RowKernel, which
 * walks the rows of a block and hands each to classifyRow as a Row that computes its addresses. In
 * these kernels a NoData bit means that the pixel is NoData, whereas a background bit means that
 * it is not background. Kernels are filled by their constructors and not changed by classify.
 */
#include "pixelops/classifyKernels.h"
#include <bit>
#include <cstring>
#include <limits>
#include "pixelops/MaskBits.h"
#include "pixelops/PixelLoop.h"
#include "pixelops/WidePixels.h"

inline namespace tessarin {

namespace ClassifyKernels {
namespace {

using Block = ClassifyPixelRect::Kernel::Block;

// The pitch counts pixels, also for the output, where outStep is the distance in bytes from one
// pixel to the next. The Row refers to the block and must not outlive it.
struct Row {
    const Block& block;
    int32_t index;
    template <class T> const T* pixels() const { return reinterpret_cast<const T*>(block.in) + size_t(index) * block.pitch; }
    uint8_t* out() const { return block.out + size_t(index) * block.pitch * block.outStep; }
    uint8_t* noDataMask() const { return mask(block.noDataMask); }
    uint8_t* backgroundMask() const { return mask(block.backgroundMask); }
private:
    // Mask rows are padded to whole groups of 32 bits: a pitch of 33 gives (33 + 31) / 32 * 4 = 8
    // bytes per row. A mask that is not wanted stays null for every row, so callers can test the
    // result.
    uint8_t* mask(uint8_t* start) const { return start ? start + size_t(index) * ((block.pitch + 31) / 32 * 4) : nullptr; }
};

// Sets the bits of the pixels for which test returns true; other bits are unchanged.
template <class Test> PIXEL_INLINE void setBits(uint8_t* mask, int32_t columns, Test test) {
    for (int32_t start = 0; start < columns; start += 64) {
        const int32_t n = std::min(64, columns - start);
        alignas(64) uint8_t flags[64] = {};
        uint8_t any = 0;
        // The test runs exactly once for each pixel, in ascending order, even if no bit results;
        // ValueRanges relies on this because its test also writes the output. A full group has a
        // constant count of 64, which compilers can turn into vector code. In a shorter last group
        // the remaining flags stay 0.
        if (n == 64) for (int32_t i = 0; i < 64; ++i) any |= flags[i] = test(start + i);
        else for (int32_t i = 0; i < n; ++i) any |= flags[i] = test(start + i);
        // A group without hits skips the mask altogether, and otherwise the old bits are merged
        // in. Bits set earlier therefore survive, so a mask must start out cleared if it is to
        // show this run alone.
        if (any) MaskBits::write(mask, start, n, MaskBits::pack(flags) | MaskBits::read(mask, start, n));
    }
}

// One byte per pixel, or a class of 16 bits if outStep is 2 or more and the kernel is wide.
template <class Level> void writeBytes(const Row& row, Level level) {
    uint8_t* out = row.out();
    const int32_t columns = row.block.columns, step = row.block.outStep;
    // The conversion keeps the low 8 bits, so class -1 is written as 255 and a table entry loses
    // its flag bits.
    if (step == 1) for (int32_t i = 0; i < columns; ++i) out[i] = uint8_t(level(i));
    else for (int32_t i = 0; i < columns; ++i) out[size_t(i) * step] = uint8_t(level(i));
}

template <class Class> void writeClasses(const Row& row, bool wide, Class classOf) {
    // With an outStep of 1 there is no room for 16 bits, so even a wide kernel writes bytes.
    if (!wide || row.block.outStep == 1) return writeBytes(row, classOf);
    uint8_t* out = row.out();
    for (int32_t i = 0; i < row.block.columns; ++i, out += row.block.outStep) {
        const uint16_t value = uint16_t(classOf(i));
        // Copied as bytes because out need not be aligned for uint16_t. Class -1 becomes 65535.
        std::memcpy(out, &value, sizeof value);
    }
}

template <class T> PIXEL_LOOP void markFrom(int32_t start, uint8_t* mask, const T* pixels, int32_t columns, T value, bool isEqual) {
    // The start must be a multiple of 8, since start / 8 drops any remainder: 64 pixels already
    // done advance the mask by 8 bytes.
    setBits(mask + start / 8, columns - start, [=, pixels = pixels + start](int32_t i) { return (pixels[i] == value) == isEqual; });
}
// Sets the bits of the pixels that equal the value, or of those that do not.
template <class T> void mark(uint8_t* mask, const T* pixels, int32_t columns, T value, bool isEqual) {
    // WidePixels::mark returns how many pixels it has dealt with, and the loop above finishes the
    // rest of the row.
    const int32_t start = int32_t(WidePixels::mark(mask, pixels, columns, value, isEqual));
    if (start < columns) markFrom(start, mask, pixels, columns, value, isEqual);
}

template <class T> void markNoData(const Row& row, const Marks& marks) {
    if (marks.hasNoData && row.noDataMask()) mark(row.noDataMask(), row.pixels<T>(), row.block.columns, T(marks.noData), true);
}
// Sets the bits of pixels that differ from the value. Without a value the mask is left untouched,
// unlike in ValueTable, which then sets all bits of the row.
template <class T> void markDifference(uint8_t* mask, const Row& row, bool hasValue, double value) {
    if (hasValue && mask) mark(mask, row.pixels<T>(), row.block.columns, T(value), false);
}

// The derived kernel passes itself as Derived, so classifyRow is bound at compile time and a block
// costs one virtual call, however many rows it has.
template <class Derived> struct RowKernel : ClassifyPixelRect::Kernel {
    void classify(const Block& block) const override {
        for (int32_t row = 0; row < block.rows; ++row) static_cast<const Derived*>(this)->classifyRow(Row{block, row});
    }
};

// The bits above count may be meaningless, because lookUpWithMasks decodes 64 entries even for a
// shorter run; count tells how many belong to the mask.
void orBits(uint8_t* mask, int32_t start, int32_t count, uint64_t bits) {
    if (bits) MaskBits::write(mask, start, count, bits | MaskBits::read(mask, start, count));
}

// Reads eight bytes of pixels at a time: the speed of a table look-up is limited by loads.
template <class T, class Entry> PIXEL_INLINE void lookUp(const T* pixels, const Entry* table, int32_t count, Entry* out) {
    constexpr int32_t step = 8 / sizeof(T);
    int32_t i = 0;
    for (; i + step <= count; i += step) {
        uint64_t bytes;
        std::memcpy(&bytes, pixels + i, sizeof bytes);
        // Takes the pixels out of the 8 bytes from the lowest bits up, which matches their order
        // in memory on little-endian machines. With 16-bit pixels, step is 4 and k = 2 shifts by
        // 32. The table is read without a bounds check, so it needs an entry for every value of T:
        // 256 or 65536.
        for (int32_t k = 0; k < step; ++k) out[i + k] = table[T(bytes >> 8 * sizeof(T) * k)];
    }
    for (; i < count; ++i) out[i] = table[pixels[i]];
}

// Decodes the entries of up to 64 pixels: writes levels to out, returns the bits of NoData and background pixels.
struct EntryBits { uint64_t noData = 0, background = 0; };
// Reads 64 entries and writes 64 levels in every case, so both arrays must have that room.
PIXEL_INLINE EntryBits decodeEntries(const uint16_t* entries, uint8_t* out) {
    alignas(64) uint8_t flags[64];
    uint16_t combinedEntries = 0;
    for (int32_t i = 0; i < 64; ++i) {
        out[i] = uint8_t(entries[i]);
        // Collects the flags of all entries, so that the passes below are skipped for the common
        // group that has neither kind.
        combinedEntries |= entries[i];
    }
    EntryBits bits;
    if (combinedEntries & 0x8000) {
        for (int32_t i = 0; i < 64; ++i) flags[i] = entries[i] >> 15;
        bits.noData = MaskBits::pack(flags);
    }
    if (combinedEntries & backgroundBit) {
        // An entry that also has the NoData bit does not count as background.
        for (int32_t i = 0; i < 64; ++i) flags[i] = (entries[i] & 0xC000) == backgroundBit;
        bits.background = MaskBits::pack(flags);
    }
    return bits;
}

template <class T> PIXEL_LOOP void lookUpWithMasks(const T* pixels, const uint16_t* entries, int32_t columns, uint8_t* out,
                                                   uint8_t* noDataMask, uint8_t* backgroundMask) {
    constexpr int32_t chunkSize = 1024;  // long enough for the entries to have reached the cache when they are read again
    // Starts as zeros because the last group may decode entries that lookUp did not fill. The
    // chunk size is a multiple of 64, so such reads stay inside the array.
    alignas(64) uint16_t pixelEntries[chunkSize] = {};
    for (int32_t start = 0; start < columns; start += chunkSize) {
        const int32_t length = std::min(chunkSize, columns - start);
        lookUp(pixels + start, entries, length, pixelEntries);
        for (int32_t i = 0; i < length; i += 64) {
            alignas(64) uint8_t lastLevels[64];
            const int32_t n = std::min(64, length - i);
            // A short last group is decoded into lastLevels, and just its n bytes are copied, so
            // nothing is written beyond the row. For 100 columns the second group starts at 64 and
            // copies 36 bytes.
            const EntryBits bits = decodeEntries(pixelEntries + i, n == 64 ? out + start + i : lastLevels);
            if (n < 64) std::memcpy(out + start + i, lastLevels, n);
            if (noDataMask) orBits(noDataMask, start + i, n, bits.noData);
            // Inverted, because the background mask marks the pixels that are not background;
            // NoData pixels get their bit here too.
            if (backgroundMask) orBits(backgroundMask, start + i, n, ~bits.background);
        }
    }
}

// Classifies pixels of 8 or 16 bits through a table with one entry per possible value. In an entry
// the low byte is the level, bit 15 means NoData and backgroundBit means background. A wide kernel
// writes the whole entry as the class.
template <class T> struct ValueTable : RowKernel<ValueTable<T>> {
    std::vector<uint16_t> entries;
    std::vector<uint8_t> levels;  // as separate bytes, a table of 65,536 stays in the cache
    std::vector<T> noData, background;  // pixel values marked as NoData or background
    bool wide;

    ValueTable(const std::vector<uint16_t>& from, bool wide) : entries(from), levels(from.begin(), from.end()), wide(wide) {
        for (size_t value = 0; value < from.size(); ++value) {
            // The lists tell classifyRow how many pixel values carry a flag. None, one and several
            // are handled in different ways, and NoData takes precedence over background.
            if (from[value] >= 0x8000) noData.push_back(T(value));
            else if (from[value] & backgroundBit) background.push_back(T(value));
        }
    }
    void classifyRow(const Row& row) const {
        const T* pixels = row.pixels<T>();
        const int32_t columns = row.block.columns;
        const bool writesWide = wide && row.block.outStep != 1;
        // A null pointer here switches a mask off for the rest of the method: NoData if no entry
        // has that flag, background if whole entries are written as classes.
        uint8_t *noDataMask = noData.empty() ? nullptr : row.noDataMask(), *backgroundMask = writesWide ? nullptr : row.backgroundMask();
        if (backgroundMask && background.empty()) {
            // No pixel value is background, so every pixel gets the bit that says so.
            MaskBits::fill(backgroundMask, 0, columns, true);
            backgroundMask = nullptr;
        }
        // Comparing pixels with a single value is much quicker than looking up their entries again.
        const bool looksAtEntries = (noDataMask && noData.size() > 1) || (backgroundMask && background.size() > 1);
        // If a mask needs the entries anyway, levels and masks come from a single pass. That pass
        // writes adjacent bytes, hence the condition on outStep.
        if (row.block.outStep == 1 && looksAtEntries)
            return lookUpWithMasks(pixels, entries.data(), columns, row.out(), noDataMask, backgroundMask);
        const auto entry = [pixels, table = entries.data()](int32_t i) { return table[pixels[i]]; };
        if (writesWide) writeClasses(row, true, entry);
        else if (row.block.outStep == 1) lookUp(pixels, levels.data(), columns, row.out());
        else writeBytes(row, [pixels, table = levels.data()](int32_t i) { return table[pixels[i]]; });
        if (noDataMask && noData.size() == 1) mark(noDataMask, pixels, columns, noData[0], true);
        else if (noDataMask) setBits(noDataMask, columns, [&](int32_t i) { return entry(i) >= 0x8000; });
        if (backgroundMask && background.size() == 1) mark(backgroundMask, pixels, columns, background[0], false);
        else if (backgroundMask) setBits(backgroundMask, columns, [&](int32_t i) { return (entry(i) & 0xC000) != backgroundBit; });
    }
};

// Serves 32-bit pixels whose values are small enough for a table. Pixels beyond its end get
// noDataEntry; a negative signed pixel reads as a large unsigned number, -1 as 4294967295, and so
// falls there as well. The background mask is not touched.
struct ShortTable : RowKernel<ShortTable> {
    std::vector<uint16_t> entries;
    bool wide;
    ShortTable(std::vector<uint16_t> entries, bool wide) : entries(std::move(entries)), wide(wide) {}
    void classifyRow(const Row& row) const {
        const uint32_t* pixels = row.pixels<uint32_t>();
        const auto entry = [&](int32_t i) { return pixels[i] < entries.size() ? entries[pixels[i]] : noDataEntry; };
        writeClasses(row, wide, entry);
        if (row.noDataMask()) setBits(row.noDataMask(), row.block.columns, [&](int32_t i) { return entry(i) >= 0x8000; });
    }
};

// Values by their bits in an open hash table, at most half full.
template <class Bits> struct ValueList : RowKernel<ValueList<Bits>> {
    struct Slot { Bits bits; int32_t valueClass; bool used; };
    std::vector<Slot> slots;
    int shift;
    bool wide;

    ValueList(const std::vector<std::pair<Bits, int32_t>>& classes, bool wide)
        : shift(64 - std::max<int>(4, std::bit_width(classes.size() * 2))), wide(wide) {
        slots.resize(size_t(1) << (64 - shift));
        for (const auto& [bits, valueClass] : classes) slots[find(bits)] = {bits, valueClass, true};  // the last of equal values is used
    }
    // Returns the slot that holds the bits, or the free slot where they belong, so the constructor
    // and classifyRow share it. The shift keeps the top bits of the product as the first position,
    // and collisions move on to the next slot, wrapping at the end. Bits are compared and not
    // values, so 0.0 and -0.0 are different keys.
    size_t find(Bits bits) const {
        size_t at = (uint64_t(bits) * 0x9E3779B97F4A7C15) >> shift;
        while (slots[at].used && slots[at].bits != bits) at = (at + 1) & (slots.size() - 1);
        return at;
    }
    void classifyRow(const Row& row) const {
        const Bits* pixels = row.pixels<Bits>();
        // A value that is not listed gets class -1, which is written as 255 or 65535 and sets the
        // NoData bit below.
        const auto classOf = [&](int32_t i) { const Slot& slot = slots[find(pixels[i])]; return slot.used ? slot.valueClass : -1; };
        writeClasses(row, wide, classOf);
        if (row.noDataMask()) setBits(row.noDataMask(), row.block.columns, [&](int32_t i) { return classOf(i) < 0; });
    }
};

// Pixel bits as unsigned numbers in the order of their values.
template <class T> auto orderedBits(T value) {
    using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    constexpr Bits sign = Bits(1) << (8 * sizeof(T) - 1);
    const Bits bits = std::bit_cast<Bits>(value);
    // Unsigned numbers are in order already, and signed ones need their sign bit flipped.
    // Floating-point numbers grow with their bits when positive but fall when negative, so
    // negative ones are inverted: -1.0f, 0xBF800000, becomes 0x407FFFFF, and 1.0f, 0x3F800000,
    // becomes 0xBF800000.
    if constexpr (std::is_unsigned_v<T>) return bits;
    else if constexpr (std::is_integral_v<T>) return Bits(bits ^ sign);
    else return Bits(bits & sign ? ~bits : bits | sign);
}

// The span between the lowest and the highest start is divided into equal cells, each of which stores the ranges that begin inside it: one
// look-up nearly always finds the range, and a binary search among a cell's few starts always does.
template <class T> struct ValueRanges : RowKernel<ValueRanges<T>> {
    using Bits = decltype(orderedBits(T()));
    static constexpr int cellBits = 12;
    // Strictly ascending and beginning with 0, the lowest ordered bits, so every pixel belongs to
    // some range. The classes run parallel to it, and a negative class means NoData.
    std::vector<Bits> starts;
    std::vector<int16_t> classes;
    std::vector<uint32_t> cells;  // last range that begins at or before the cell
    Bits low, high;            // the span of the cells, and the ranges that begin there
    // Indexes of the ranges that begin at low and high. Ranges outside them are found by binary
    // search without cells.
    uint32_t lowest, highest;
    int shift;
    Marks marks;

    // The range starts must be in ascending order, since both the merging of equal starts and the
    // binary searches depend on it.
    ValueRanges(const std::vector<double>& rangeStarts, const std::vector<int32_t>& rangeClasses, const Marks& marks) : marks(marks) {
        for (size_t i = 0; i < rangeStarts.size(); ++i) {
            // No integer pixel can reach a start above the maximum of T, so this range and all
            // later ones are left out.
            if constexpr (std::is_integral_v<T>) if (rangeStarts[i] > double(std::numeric_limits<T>::max())) break;
            const Bits start = i == 0 ? 0 : orderedBits(T(rangeStarts[i]));  // the first range contains all lower values
            // Two starts can become equal when converted to T, as 1.0 and 1.00000001 do in float.
            // The earlier range is then empty and gives way to the later one.
            if (i && start == starts.back()) starts.pop_back(), classes.pop_back();
            starts.push_back(start);
            classes.push_back(int16_t(rangeClasses[i]));
        }
        // -infinity, infinity and values below the lowest bound would make the cells of floating-point pixels uselessly large.
        const uint32_t last = uint32_t(starts.size()) - 1, margin = std::is_integral_v<T> ? 1 : 2;
        // With five ranges, last is 4: integer pixels get cells from start 1 to start 4,
        // floating-point pixels from start 2 to start 3.
        lowest = std::min(margin, last);
        highest = std::max(last + 1 - margin, lowest);
        low = starts[lowest];
        high = starts[highest];
        // Keeps the cell numbers within 12 bits: a span 20 bits wide gives a shift of 8 and
        // numbers up to 4095.
        shift = std::max(0, int(std::bit_width(Bits(high - low))) - cellBits);
        // Goes one cell past the end, because classOf also reads the entry after the pixel's cell.
        // The minimum stops the last positions at high, so adding low cannot overflow.
        for (uint64_t cell = 0; cell <= (uint64_t(high - low) >> shift) + 1; ++cell) {
            const auto next = std::upper_bound(starts.begin(), starts.end(), Bits(low + std::min<uint64_t>(cell << shift, high - low)));
            cells.push_back(uint32_t(next - starts.begin()) - 1);
        }
    }
    int16_t classOf(T pixel) const {
        const Bits bits = orderedBits(pixel);
        // Assumes a pixel below the cells. If lowest is 0, the subtraction wraps, but low is then
        // 0 too, no pixel lies below it, and one of the branches replaces last.
        uint32_t first = 0, last = lowest - 1;
        if (bits >= high) first = highest, last = uint32_t(starts.size()) - 1;
        else if (bits >= low) {
            const size_t cell = size_t(Bits(bits - low) >> shift);
            // The wanted range begins no earlier than the one in force at the start of this cell
            // and no later than the one in force at the next. If the two are equal, the search
            // below has nothing to do.
            first = cells[cell];
            last = cells[cell + 1];
        }
        while (first < last) {
            // Rounds up so that each step makes progress. With first 2 and last 3 it tries 3;
            // rounding down would try 2 again and never end.
            const uint32_t middle = (first + last + 1) / 2;
            if (starts[middle] <= bits) first = middle;
            else last = middle - 1;
        }
        return classes[first];
    }
    void classifyRow(const Row& row) const {
        // For pixels of 4 bytes, negative classes and the NoData value are marked in the same pass
        // that writes the levels. For pixels of 8 bytes the mask comes from comparison with the
        // NoData value alone, and a negative class sets no bit.
        constexpr bool marksClasses = sizeof(T) == 4;
        const T* pixels = row.pixels<T>();
        const bool testsNoData = marks.hasNoData && row.noDataMask(), overwrites = marksClasses && testsNoData;
        const T noData = testsNoData ? T(marks.noData) : T();
        const auto classAt = [&](int32_t i) { return overwrites && pixels[i] == noData ? int16_t(-1) : classOf(pixels[i]); };
        if (!marksClasses || !row.noDataMask()) {
            writeBytes(row, classAt);
            markNoData<T>(row, marks);
        } else {
            uint8_t* out = row.out();
            setBits(row.noDataMask(), row.block.columns, [&, step = size_t(row.block.outStep)](int32_t i) {
                const int16_t pixelClass = classAt(i);
                // The output is written inside the test, which setBits calls for each pixel. A
                // NoData pixel has class -1 here and writes 255.
                out[i * step] = uint8_t(pixelClass);
                return pixelClass < 0;
            });
        }
        markDifference<T>(row.backgroundMask(), row, marks.hasBackground, marks.background);
    }
};

template <class T> PIXEL_LOOP void stretchRun(const T* pixels, int32_t columns, double scale, double offset, uint8_t* out) {
    for (int32_t i = 0; i < columns; ++i) {
        // With limits of 100 and 612, scale is 0.5 and offset 50: pixel 100 gives level 0, 111
        // gives 5.5 and thus 5, and 356 gives 128. Pixel 612 gives 256, which is cut to 255.
        double level = pixels[i] * scale - offset;
        level = level > 0 ? level : 0;  // also NaN
        out[i] = uint8_t(int32_t(level < 255 ? level : 255));
    }
}

template <class T> struct Stretch : RowKernel<Stretch<T>> {
    Marks marks;
    explicit Stretch(const Marks& marks) : marks(marks) {}
    void classifyRow(const Row& row) const {
        const T* pixels = row.pixels<T>();
        const double low = row.block.stretchMin, high = row.block.stretchMax;
        // Equal limits would make the scale a division by zero, so the stretch becomes a
        // threshold: 255 above the limit, 0 at or below it.
        if (low == high) writeBytes(row, [=](int32_t i) { return pixels[i] > high ? 255 : 0; });
        else {
            const double scale = 256 / (high - low), offset = scale * low;
            if (row.block.outStep == 1) stretchRun(pixels, row.block.columns, scale, offset, row.out());
            else writeBytes(row, [=](int32_t i) {
                uint8_t level;
                // Runs of one pixel keep the arithmetic the same as for adjacent output. The
                // limits come from the block and not from the kernel, so one kernel can serve
                // blocks with different limits.
                stretchRun(pixels + i, 1, scale, offset, &level);
                return level;
            });
        }
        markNoData<T>(row, marks);
        markDifference<T>(row.backgroundMask(), row, marks.hasBackground, marks.background);
    }
};

// Leaves the output bytes alone, for callers that need nothing but the masks.
template <class T> struct MasksOnly : RowKernel<MasksOnly<T>> {
    Marks marks;
    explicit MasksOnly(const Marks& marks) : marks(marks) {}
    void classifyRow(const Row& row) const {
        markNoData<T>(row, marks);
        markDifference<T>(row.backgroundMask(), row, marks.hasBackground, marks.background);
    }
};

struct Filtered : ClassifyPixelRect::Kernel {
    rstPixelType type;
    ComPtr<IPixelFilter> filter;
    Marks marks;
    Filtered(rstPixelType type, IPixelFilter* filter, const Marks& marks) : type(type), filter(filter), marks(marks) {}
    // The masks are taken from the pixels before filtering, and they are set even if there is no
    // filter or the pixel block cannot be made; the output then stays unwritten.
    void classify(const Block& block) const override {
        visitElementType(type, [&](auto zero) {
            using T = decltype(zero);
            for (int32_t row = 0; row < block.rows; ++row) {  // here the bits of the NoData mask mean pixels that have data
                markDifference<T>(Row{block, row}.noDataMask(), {block, row}, marks.hasNoData, marks.noData);
                markDifference<T>(Row{block, row}.backgroundMask(), {block, row}, marks.hasBackground, marks.background);
            }
        });
        ComPtr<IPixelBlockInit> pixels;
        if (!filter || block.rows < 1 || HxCreateInstance(CLSID_PixelBlock, pixels) < 0
            || pixels->Initialize(1, block.pitch, block.rows, type) < 0)
            return;
        const PixelPlane plane = planeOf(pixels.get(), 0);
        if (!plane) return;
        // The last row is copied only up to its last column, so that nothing is read behind the
        // input: 3 rows with a pitch of 10 and 7 columns make 27 pixels, not 30.
        std::memcpy(plane.data, block.in, (size_t(block.rows - 1) * block.pitch + block.columns) * bytesPerPixel(type));
        filter->Filter(query<IPixelBlock>(pixels).get());
        // The plane is fetched again because the filter may have changed the type or the size of
        // the block. A changed type is handled below, while a changed size ends the method, since
        // the row addresses would no longer match.
        const PixelPlane result = planeOf(pixels.get(), 0);
        if (result.width != block.pitch || result.height != block.rows) return;
        visitElementType(result.type, [&](auto zero) {
            using T = decltype(zero);
            for (int32_t row = 0; row < block.rows; ++row) {
                const T* values = result.as<T>() + size_t(row) * block.pitch;
                writeBytes(Row{block, row}, [=](int32_t i) {
                    if constexpr (std::is_integral_v<T>) return values[i];
                    else return std::abs(values[i]) < 2147483648.0 ? int32_t(values[i]) : 0;
                });
            }
        });
    }
};

// Writes 16 bits per pixel whatever the pixel type, so outStep must be at least 2, or neighbouring
// pixels would overwrite each other. It sets no masks.
template <class T> struct Fit : RowKernel<Fit<T>> {
    uint32_t flip;
    double scale, offset;
    Fit(uint32_t flip, double scale, double offset) : flip(flip), scale(scale), offset(offset) {}
    void classifyRow(const Row& row) const {
        const T* pixels = row.pixels<T>();
        const auto level = [this](T pixel) -> uint16_t {
            // Narrow pixels are not scaled, only flipped. With 0x80 as flip, the signed bytes
            // -128, -1 and 127 become 0, 127 and 255, which keeps their order.
            if constexpr (sizeof(T) < 4) return uint16_t(pixel ^ T(flip));
            else {
                const double value = [&] {
                    // After the flip the bits are read as signed. With 0x80000000 as flip,
                    // unsigned 0 becomes -2147483648, so scale and offset must be chosen for the
                    // flipped numbers.
                    if constexpr (std::is_integral_v<T>) return double(int32_t(pixel ^ flip));
                    else return double(pixel);
                }() * scale - offset;
                // The comparisons limit the level to the range from 0 to 65535 before it is
                // converted; NaN fails the first one and becomes 0.
                return uint16_t(int32_t(value > 0 ? value < 65535 ? value : 65535.0 : 0.0));
            }
        };
        uint8_t* out = row.out();
        for (int32_t i = 0; i < row.block.columns; ++i, out += row.block.outStep) {
            const uint16_t value = level(pixels[i]);
            std::memcpy(out, &value, sizeof value);
        }
    }
};

// Makes Kernel<T> for pixels of more than 16 bits; null for all others.
template <template <class> class Kernel, class... Args> KernelPointer forWidePixels(rstPixelType type, const Args&... args) {
    switch (type) {
    case rstPixelU32: return std::make_shared<Kernel<uint32_t>>(args...);
    case rstPixelS32: return std::make_shared<Kernel<int32_t>>(args...);
    case rstPixelF32: return std::make_shared<Kernel<float>>(args...);
    case rstPixelF64: return std::make_shared<Kernel<double>>(args...);
    default: return nullptr;
    }
}

template <class T, class Bits> KernelPointer makeValueList(const std::vector<std::pair<double, int32_t>>& classes, bool wide) {
    std::vector<std::pair<Bits, int32_t>> list;
    // The value is converted to the pixel type before its bits are taken. The double 0.1 has other
    // bits than the float 0.1f, and without this step no float pixel would match it.
    for (const auto& [value, valueClass] : classes) list.emplace_back(std::bit_cast<Bits>(T(value)), valueClass);
    return std::make_shared<ValueList<Bits>>(list, wide);
}

}

// Flipping the top bit turns the unsigned order into the order of int64_t: 0.0 gives 0, the next
// larger double gives 1 and -0.0 gives -1. The difference of two results thus counts the steps
// between neighbouring doubles.
int64_t orderOf(double value) { return int64_t(orderedBits(value) ^ uint64_t(1) << 63); }

// The pixel type decides only the width. Signed pixels index the table by their bits, so the entry
// for -1 in a signed byte is number 255.
KernelPointer valueTable(rstPixelType type, const std::vector<uint16_t>& entries, bool wide) {
    if (bytesPerPixel(type) == 1) return std::make_shared<ValueTable<uint8_t>>(entries, wide);
    return std::make_shared<ValueTable<uint16_t>>(entries, wide);
}

KernelPointer shortTable(std::vector<uint16_t> entries, bool wide) { return std::make_shared<ShortTable>(std::move(entries), wide); }

KernelPointer valueList(rstPixelType type, const std::vector<std::pair<double, int32_t>>& classes, bool wide) {
    // The three 32-bit types share ValueList<uint32_t>, since the search sees only bits; they
    // differ in how the listed values are converted.
    switch (type) {
    case rstPixelU32: return makeValueList<uint32_t, uint32_t>(classes, wide);
    case rstPixelS32: return makeValueList<int32_t, uint32_t>(classes, wide);
    case rstPixelF32: return makeValueList<float, uint32_t>(classes, wide);
    case rstPixelF64: return makeValueList<double, uint64_t>(classes, wide);
    default: return nullptr;
    }
}

KernelPointer valueRanges(rstPixelType type, const std::vector<double>& starts, const std::vector<int32_t>& classes, const Marks& marks) {
    return forWidePixels<ValueRanges>(type, starts, classes, marks);
}

KernelPointer stretch(rstPixelType type, const Marks& marks) { return forWidePixels<Stretch>(type, marks); }

KernelPointer masksOnly(rstPixelType type, const Marks& marks) {
    KernelPointer kernel;
    // Types below rstPixelU8 get no kernel, so the caller must be ready for null.
    if (type >= rstPixelU8) visitElementType(type, [&](auto zero) { kernel = std::make_shared<MasksOnly<decltype(zero)>>(marks); });
    return kernel;
}

KernelPointer filtered(rstPixelType type, IPixelFilter* filter, const Marks& marks) {
    return std::make_shared<Filtered>(type, filter, marks);
}

KernelPointer fitTo16Bits(rstPixelType type, uint32_t flip, double scale, double offset) {
    // Signed and unsigned types of one width share a kernel, and flip accounts for the difference
    // between them.
    switch (type) {
    case rstPixelU8: case rstPixelS8: return std::make_shared<Fit<uint8_t>>(flip, scale, offset);
    case rstPixelU16: case rstPixelS16: return std::make_shared<Fit<uint16_t>>(flip, scale, offset);
    case rstPixelU32: case rstPixelS32: return std::make_shared<Fit<uint32_t>>(flip, scale, offset);
    case rstPixelF32: return std::make_shared<Fit<float>>(flip, scale, offset);
    case rstPixelF64: return std::make_shared<Fit<double>>(flip, scale, offset);
    default: return nullptr;
    }
}

}

}
