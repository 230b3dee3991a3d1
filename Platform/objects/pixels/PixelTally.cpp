/*
 * Gathers the count, range, mean, deviation and histogram of pixels along one of two routes,
 * chosen by pixel type. Narrow integers go through countValues into partial tables, which flush
 * folds into one table that tableSummary evaluates. Other types go through measureValues, which
 * turns them into doubles and hands them in chunks to measure in the first pass and to bin in the
 * second. needsSecondPass switches between these passes and fixes the range that the bins rely on.
 * merge joins tallies that were filled separately, and summary comes last.
 */
#include "objects/pixels/PixelTally.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

inline namespace tessarin {

namespace {

// Also the most values that bin accepts in one call, as its index buffer has this size.
constexpr size_t chunk = 2048;
constexpr int32_t binCount = 256;
constexpr size_t binLists = 4;

// Calls visit(start, length) for every continuous run of valid pixels.
template <class Visitor> void eachValidRun(const uint8_t* mask, size_t count, Visitor&& visit) {
    // Without a mask there is one run, of length 0 if there are no pixels; visitors must accept
    // that.
    if (!mask) return visit(size_t(0), count);
    size_t start = 0;
    bool inRun = false;
    // Called where validity changes: it reports the run that ends here, or notes the start of a
    // new one. The mask byte 0x3C toggles at pixels 2 and 6, which gives visit(2, 4).
    const auto toggleRun = [&](size_t pixel) {
        if (inRun) visit(start, pixel - start);
        start = pixel;
        inRun = !inRun;
    };
    size_t pixel = 0;
    while (pixel < count) {
        // Skips 64 pixels at once if none of them changes the state. Asking for 64 remaining
        // pixels keeps the read inside the mask, and byte order is irrelevant for a word of equal
        // bits.
        if (pixel % 64 == 0 && count - pixel >= 64) {
            uint64_t word = 0;
            std::memcpy(&word, mask + pixel / 8, 8);
            if (word == (inRun ? ~uint64_t(0) : 0)) { pixel += 64; continue; }
        }
        const size_t end = std::min(count, pixel + 8 - pixel % 8);
        for (; pixel < end; ++pixel)
            if (((mask[pixel / 8] & 0x80 >> pixel % 8) != 0) != inRun) toggleRun(pixel);
    }
    // A run that reaches the last pixel has met no change that would report it.
    if (inRun) visit(start, count - start);
}

struct Complex16 { int16_t real, imaginary; };
struct Complex32 { int32_t real, imaginary; };
struct Complex64 { float real, imaginary; };
struct Complex128 { double real, imaginary; };

template <class T> double magnitude(const T& value) {
    if constexpr (std::is_arithmetic_v<T>) return double(value);
    else return std::hypot(double(value.real), double(value.imaginary));
}

// One infinity or NaN turns its lane's sum into NaN, which fails the comparison with 0; negative
// values add -0.0, which passes. This breaks if the compiler is allowed to assume finite numbers.
bool areFinite(const double* values, size_t count) {   // without a branch per value: infinity and NaN times zero are not zero
    double sums[8]{};
    const size_t laneEnd = count / 8 * 8;
    for (size_t i = 0; i < laneEnd; i += 8)
        for (size_t lane = 0; lane < 8; ++lane) sums[lane] += values[i + lane] * 0.0;
    for (size_t i = laneEnd; i < count; ++i) sums[0] += values[i] * 0.0;
    return std::all_of(std::begin(sums), std::end(sums), [](double sum) { return sum == 0; });
}

// Compares by enumeration order; the range must cover the same types that add sends to
// countValues.
bool usesTable(rstPixelType type) { return type >= rstPixelU1 && type <= rstPixelS16; }
size_t entriesOf(rstPixelType type) { return type <= rstPixelS8 ? 256 : 65536; }  // the size of its table
// Table entries are bit patterns, so signed types need their sign back: entry 255 of S8 is -1, and
// entry 128 is -128.
int32_t valueOf(rstPixelType type, size_t entry) {
    return type == rstPixelS8 ? int8_t(entry) : type == rstPixelS16 ? int16_t(entry) : int32_t(entry);
}

}

// An empty tally has the range from infinity to -infinity, so the first value measured replaces
// both ends. `maximum` reads `minimum`, which therefore has to be declared before it.
PixelTally::PixelTally(rstPixelType type, std::vector<double> ignoredValues)
    : type(type), ignored(std::move(ignoredValues)), minimum(std::numeric_limits<double>::infinity()), maximum(-minimum) {
    // Ignored values are found by exact comparison, so they need the same rounding as the pixels.
    for (double& value : ignored) value = asStored(value, type);
}

bool PixelTally::isCountable(rstPixelType type) { return type >= rstPixelU1 && type <= rstPixelC32; }

// The plane chooses the route, but the table's size and the summary follow the tally's own type,
// so both types must agree.
void PixelTally::add(const PixelPlane& plane) {
    // The argument only carries its type; its value is unused.
    const auto measureAs = [&](auto element) { measureValues(plane.as<decltype(element)>(), plane.mask, plane.count()); };
    switch (plane.type) {
    case rstPixelU1:
    case rstPixelU2:
    case rstPixelU4:
    case rstPixelU8:
    case rstPixelS8: return countValues(plane.as<uint8_t>(), plane.mask, plane.count());
    case rstPixelU16:
    case rstPixelS16: return countValues(plane.as<uint16_t>(), plane.mask, plane.count());
    case rstPixelU32: return measureAs(uint32_t{});
    case rstPixelS32: return measureAs(int32_t{});
    case rstPixelF32: return measureAs(float{});
    case rstPixelF64: return measureAs(double{});
    case rstPixelC64: return measureAs(Complex64{});
    case rstPixelC128: return measureAs(Complex128{});
    case rstPixelC16: return measureAs(Complex16{});
    case rstPixelC32: return measureAs(Complex32{});
    default: return;
    }
}

void PixelTally::flush() {
    table.resize(entriesOf(type));  // allocated here, since most tallies never need it
    // The partial tables lie end to end: with 256 entries, index 600 is value 88 in the third one.
    for (size_t i = 0; i < newCounts.size(); ++i) table[i % table.size()] += newCounts[i];
    // Zeroed but not resized, because countValues keeps pointers into this vector across a flush.
    std::fill(newCounts.begin(), newCounts.end(), 0);
    newPixels = 0;
}

// Neighbours are often equal. Separate tables keep each count from waiting for the one before it.
template <class T> void PixelTally::countValues(const T* pixels, const uint8_t* mask, size_t count) {
    // Flushing before 2^31 pixels are exceeded keeps a 32-bit count from wrapping, even if all
    // pixels are equal.
    constexpr size_t entries = size_t(1) << sizeof(T) * 8, lanes = sizeof(T) == 1 ? 4 : 2, limit = size_t(1) << 31;
    newCounts.resize(entries * lanes);
    uint32_t* const lane0 = newCounts.data();
    eachValidRun(mask, count, [&](size_t start, size_t length) {
        const T* value = pixels + start;
        while (length > 0) {
            const size_t part = std::min(length, limit);
            if (newPixels + part > limit) flush();
            newPixels += part;
            const T* const end = value + part;
            if constexpr (sizeof(T) == 1) {
                uint32_t *const lane1 = lane0 + entries, *const lane2 = lane1 + entries, *const lane3 = lane2 + entries;
                // Eight equal pixels raise each of four counts twice. Byte order only changes
                // which lane counts a pixel, and flush adds the lanes up anyway.
                for (; end - value >= 8; value += 8) {
                    uint64_t word;
                    std::memcpy(&word, value, 8);
                    ++lane0[word & 0xFF]; ++lane1[word >> 8 & 0xFF]; ++lane2[word >> 16 & 0xFF]; ++lane3[word >> 24 & 0xFF];
                    ++lane0[word >> 32 & 0xFF]; ++lane1[word >> 40 & 0xFF]; ++lane2[word >> 48 & 0xFF]; ++lane3[word >> 56];
                }
            }
            else {
                uint32_t* const lane1 = lane0 + entries;
                for (; end - value >= 4; value += 4) {
                    uint64_t word;
                    std::memcpy(&word, value, 8);
                    ++lane0[word & 0xFFFF]; ++lane1[word >> 16 & 0xFFFF]; ++lane0[word >> 32 & 0xFFFF]; ++lane1[word >> 48];
                }
            }
            for (; value != end; ++value) ++lane0[*value];
            length -= part;
        }
    });
}

// Values collect across runs, so a mask with many short runs still yields large chunks. The buffer
// is emptied at the end of each call, so chunks never span two planes.
template <class T> void PixelTally::measureValues(const T* pixels, const uint8_t* mask, size_t count) {
    double values[chunk];
    size_t filled = 0;
    const auto processValues = [&] {
        if (!ignored.empty())
            filled = std::remove_if(values, values + filled,
                                    [&](double value) { return std::find(ignored.begin(), ignored.end(), value) != ignored.end(); })
                     - values;
        if (isSecondPass) bin(values, filled);
        else measure(values, filled);
        filled = 0;
    };
    eachValidRun(mask, count, [&](size_t start, size_t length) {
        const T* value = pixels + start;
        while (length > 0) {
            // Never 0, because a full buffer is processed at once; so each round makes progress.
            const size_t part = std::min(length, chunk - filled);
            double* const target = values + filled;
            for (size_t i = 0; i < part; ++i) target[i] = magnitude(value[i]);
            // Integers are always finite. For other types the quick test avoids the slower
            // removal, which closes the gaps left by NaN and infinity.
            filled += std::is_integral_v<T> || areFinite(target, part)
                          ? part
                          : size_t(std::remove_if(target, target + part, [](double number) { return !std::isfinite(number); }) - target);
            value += part;
            length -= part;
            if (filled == chunk) processValues();
        }
    });
    processValues();
}

// Eight parallel sums: the processor adds them at once, and the order of addition is the same everywhere.
void PixelTally::measure(const double* values, size_t count) {
    if (count == 0) return;
    constexpr size_t lanes = 8;
    double sums[lanes]{}, lows[lanes], highs[lanes];
    // Starts from a real value, so lanes that receive no others cannot distort the range.
    std::fill_n(lows, lanes, values[0]);
    std::fill_n(highs, lanes, values[0]);
    // With 21 values, 16 go through the lanes and the last 5 into lane 0.
    const size_t laneEnd = count / lanes * lanes;
    for (size_t i = 0; i < laneEnd; i += lanes)
        for (size_t lane = 0; lane < lanes; ++lane) {
            const double value = values[i + lane];
            sums[lane] += value;
            lows[lane] = value < lows[lane] ? value : lows[lane];
            highs[lane] = value > highs[lane] ? value : highs[lane];
        }
    for (size_t i = laneEnd; i < count; ++i) {
        sums[0] += values[i];
        lows[0] = std::min(lows[0], values[i]);
        highs[0] = std::max(highs[0], values[i]);
    }
    double sum = 0;
    for (size_t lane = 0; lane < lanes; ++lane) {
        sum += sums[lane];
        minimum = std::min(minimum, lows[lane]);
        maximum = std::max(maximum, highs[lane]);
    }
    // Squares are taken around the chunk's own mean in a second loop, which loses less precision
    // than subtracting two large sums.
    const double mean = sum / count;
    double squareSums[lanes]{};
    for (size_t i = 0; i < laneEnd; i += lanes)
        for (size_t lane = 0; lane < lanes; ++lane) {
            const double difference = values[i + lane] - mean;
            squareSums[lane] += difference * difference;
        }
    for (size_t i = laneEnd; i < count; ++i) squareSums[0] += (values[i] - mean) * (values[i] - mean);
    double squares = 0;
    for (const double difference : squareSums) squares += difference;
    addMoments({double(count), mean, squares});
}
// Joins two groups without their values: {2, 1, 2} for 0 and 2, with {1, 4, 0} for 4, has
// difference 3 and gives squares 2 + 9 * 2 * 1 / 3 = 8, mean 2. The squares need the old pixel
// count, so that is updated last.
void PixelTally::addMoments(const PixelMoments& other) {
    if (other.pixels == 0) return;
    const double total = moments.pixels + other.pixels, difference = other.mean - moments.mean;
    moments.squares += other.squares + difference * difference * moments.pixels * other.pixels / total;
    moments.mean += difference * other.pixels / total;
    moments.pixels = total;
}

// Neighbours often fall into the same bin, so they are counted in parallel lists.
void PixelTally::bin(const double* values, size_t count) {
    const double scale = maximum > minimum ? 1 / spacing() : 0, last = double(bins.size() / binLists - 1);
    int32_t binIndexes[chunk];
    for (size_t i = 0; i < count; ++i) {
        // Adding 0.5 rounds to the nearest bin centre, since the minimum is the centre of bin 0.
        // With a range of 0 to 510 the spacing is 2, and value 5 gives 5 * 0.5 + 0.5 = 3. The
        // maximum gives 255.5, which is limited to bin 255.
        const double position = (values[i] - minimum) * scale + 0.5;
        binIndexes[i] = int32_t(position < last ? position > 0 ? position : 0 : last);  // pixels may change between the passes
    }
    // The lists are interleaved: bin 3 owns the counters 12 to 15.
    for (size_t i = 0; i < count; ++i) ++bins[size_t(binIndexes[i]) * binLists + i % binLists];
}
// maximum - minimum may overflow
double PixelTally::spacing() const { return maximum > minimum ? maximum / (binCount - 1) - minimum / (binCount - 1) : 1; }

void PixelTally::merge(const PixelTally& other) {
    if (usesTable(type)) {
        // Gives `table` its full size first; the other table is either empty or just as large. The
        // other tally is const, so its pending counts are added from here.
        flush();
        for (size_t entry = 0; entry < other.table.size(); ++entry) table[entry] += other.table[entry];
        for (size_t i = 0; i < other.newCounts.size(); ++i) table[i % table.size()] += other.newCounts[i];
        return;
    }
    // Bins only correspond if both tallies entered the second pass with the same range.
    if (isSecondPass) {
        for (size_t i = 0; i < bins.size(); ++i) bins[i] += other.bins[i];
        return;
    }
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
    addMoments(other.moments);
}

// Moments removed by takeMoments must be added back before this call, or the tally looks empty and
// gets no second pass.
bool PixelTally::needsSecondPass() {
    if (usesTable(type) || isSecondPass || moments.pixels == 0) return false;
    isSecondPass = true;
    // A single distinct value gets one bin, otherwise there are 256, each with four counters.
    bins.assign((maximum > minimum ? binCount : 1) * binLists, 0);
    return true;
}

// Needs a flushed table. Entries are reordered by value, so for S8 the entry 255, which is -1,
// moves to position 127.
PixelSummary PixelTally::tableSummary() const {
    const size_t entries = table.size();
    const int32_t lowest = valueOf(type, type == rstPixelS8 || type == rstPixelS16 ? entries / 2 : 0);
    std::vector<double> counts(entries);   // in order of the values
    for (size_t entry = 0; entry < entries; ++entry) {
        const int32_t value = valueOf(type, entry);
        if (std::find(ignored.begin(), ignored.end(), double(value)) == ignored.end()) counts[value - lowest] = double(table[entry]);
    }
    PixelSummary result;
    const auto isUsed = [](double count) { return count > 0; };
    const auto first = std::find_if(counts.begin(), counts.end(), isUsed);
    // No pixels: the defaults remain, with a maximum below the minimum and a deviation of -1.
    if (first == counts.end()) return result;
    const auto last = std::find_if(counts.rbegin(), counts.rend(), isUsed).base() - 1;
    const double origin = double(lowest + (first - counts.begin()));   // sums of small integers are exact
    double sum = 0;
    // Sums offsets from the first used value: 100 twice and 103 once give sum 3 and mean 100 + 3 /
    // 3 = 101.
    for (auto count = first; count <= last; ++count) result.pixels += *count, sum += *count * double(count - first);
    result.minimum = origin;
    result.maximum = double(lowest + (last - counts.begin()));
    result.mean = origin + sum / result.pixels;
    double squares = 0;
    for (auto count = first; count <= last; ++count) {
        const double difference = double(count - first) - sum / result.pixels;
        squares += *count * difference * difference;
    }
    result.deviation = std::sqrt(squares / result.pixels);
    result.firstCentre = type == rstPixelS16 ? result.minimum : double(lowest);
    const auto begin = type == rstPixelS16 ? first : counts.begin();
    // S16 covers just the used range, so -5 to 10 gives 16 bins. The others start at their lowest
    // value and have at least 256 bins: a U16 maximum of 300 gives 301.
    result.counts.assign(begin, type == rstPixelS16 ? last + 1 : std::max(last + 1, begin + 256));
    return result;
}

// For wide types the counts stay empty unless the second pass has run.
PixelSummary PixelTally::summary() {
    if (usesTable(type)) {
        flush();
        return tableSummary();
    }
    PixelSummary result;
    if (moments.pixels == 0) return result;
    result.pixels = moments.pixels;
    result.minimum = minimum;
    result.maximum = maximum;
    // Rounding can push the mean slightly outside the range.
    result.mean = std::clamp(moments.mean, minimum, maximum);
    result.deviation = std::sqrt(moments.squares / moments.pixels);
    result.firstCentre = minimum;
    result.spacing = spacing();
    result.counts.resize(bins.size() / binLists);
    for (size_t i = 0; i < bins.size(); ++i) result.counts[i / binLists] += double(bins[i]);
    return result;
}

}
