/*
 * Maps the pixels of one band to class numbers or display levels by selecting a kernel in Init and
 * running it in Classify. Every Init goes through putMarks, which stores the pixel type, converts
 * the two special values to it and empties the ranges of an earlier call. Mappings for 8 and 16
 * bit pixels are mostly evaluated beforehand for every possible value and stored as a table, while
 * wider pixels get a kernel that computes or searches. Class bounds pass through prepareRanges
 * into rangeStarts and rangeClasses, which classOf reads, so those two must run in that order
 * after putMarks.
 */
#include "pixelops/ClassifyPixelRect.h"
#include <cmath>
#include <limits>
#include "pixelops/classifyKernels.h"
#include "pixelops/pixelTypes.h"
#include "pixelops/valueRanges.h"

inline namespace tessarin {

using namespace ClassifyKernels;

namespace {

bool convertToPixelType(rstPixelType type, double& value) {  // converts value to the pixel type; false if that cannot represent it
    double low = 0, high = 0;
    if (type < rstPixelU8 || type > rstPixelF64) return false;
    // NaN fails every range comparison, so it is decided here: only the two floating-point types
    // can hold it.
    if (type == rstPixelF64 || std::isnan(value)) return type >= rstPixelF32;
    QueryMinMax(type, &low, &high);
    if (!(value >= low && value <= high)) return false;
    // Pixels are compared with the converted value, so 0.1 has to become the float nearest to 0.1;
    // otherwise no rstPixelF32 pixel could equal it.
    if (type == rstPixelF32) value = float(value);
    return type == rstPixelF32 || value == std::trunc(value);
}

// The number of values of a type with 8 or 16 bits; 0 for other types.
size_t tableSize(rstPixelType type) { return type < rstPixelU8 ? 0 : type <= rstPixelS8 ? 256 : type <= rstPixelS16 ? 65536 : 0; }
// The index is the bit pattern of the pixel, so signed values wrap: -1 in a table of 256 gives
// entry 255, and -128 gives 128. The mask works because the sizes are powers of two.
size_t bitsOf(double value, size_t size) { return size_t(saturated<int64_t>(value)) & (size - 1); }

// The background only adds a bit and leaves the class in place, while NoData replaces the whole
// entry. NoData has to come second: if both values are equal, the entry ends up as plain NoData.
void markEntries(std::vector<uint16_t>& table, const ClassifyPixelRect::Marks& marks) {
    if (marks.hasBackground) table[bitsOf(marks.background, table.size())] |= backgroundBit;
    if (marks.hasNoData) table[bitsOf(marks.noData, table.size())] = noDataEntry;
}

// Gives the smallest float that is not below value, so a float pixel is >= the result exactly when
// it is >= value. For 20.000000000000004 the nearest float is 20, which is too low, so the next
// float above 20 is returned.
float roundUpToFloat(double value) {
    const float nearest = float(value);
    return nearest < value ? std::nextafter(nearest, std::numeric_limits<float>::infinity()) : nearest;
}

int32_t result(const std::shared_ptr<const ClassifyPixelRect::Kernel>& kernel) { return kernel ? 0 : -1; }

}

// Keeps the marks in converted form and reports whether the type is one of the supported ones.
// With dropEqual, NoData wins over an equal background; the comparison follows the conversion, so
// two doubles that round to the same float count as equal.
bool ClassifyPixelRect::putMarks(rstPixelType type, const double* noData, const double* background, bool dropEqual) {
    pixelType = type;
    rangeStarts.clear();
    rangeClasses.clear();
    marks = {false, false, noData ? *noData : 0, background ? *background : 0};
    marks.hasNoData = noData && convertToPixelType(type, marks.noData);
    marks.hasBackground = background && convertToPixelType(type, marks.background);
    if (dropEqual && marks.hasNoData && marks.noData == marks.background) marks.hasBackground = false;
    return type >= rstPixelU8 && type <= rstPixelF64;
}

int32_t ClassifyPixelRect::Init(rstPixelType type, double* noData, double* background) {
    putMarks(type, noData, background, false);
    kernel = masksOnly(type, marks);
    return 0;
}

int32_t ClassifyPixelRect::Init(uint16_t* table, int32_t count, rstPixelType type, double* noData, double* background) {
    putMarks(type, noData, background, false);
    const size_t size = tableSize(type);
    if (!size || !table) return -1;
    // A negative count is treated as 0, and entries beyond the size of the type are ignored, so
    // the copy never reads more than the type can index.
    std::vector<uint16_t> entries(table, table + std::clamp<int64_t>(count, 0, size));
    entries.resize(size, noDataEntry);  // values that the caller's table lacks
    markEntries(entries, marks);
    kernel = valueTable(type, entries, false);
    return 0;
}

// Wider pixels get a kernel that receives the stretch limits with each Classify call, so PutMinMax
// affects it later without a new Init. For 8 and 16 bit pixels the limits are worked into the
// table here, and PutMinMax has to come before.
int32_t ClassifyPixelRect::initStretch(rstPixelType type, const double* noData, const double* background) {
    putMarks(type, noData, background, true);
    const size_t size = tableSize(type);
    if (!size) {
        kernel = stretch(type, marks);
        return result(kernel);
    }
    double low = 0, high = 0;
    QueryMinMax(type, &low, &high);
    // The limits are widened to whole numbers and kept inside the type: for rstPixelS8, -10.5 to
    // 9.2 becomes -11 to 10.
    const double first = stretchMin > low ? std::min(std::floor(stretchMin), high) : low;
    // Never below first, so a stretch that lies outside the type collapses to one value: 300 to
    // 400 for rstPixelU8 gives 255 for both, and the scale of 0 avoids a division by zero.
    const double last = std::max(stretchMax < high ? std::ceil(stretchMax) : high, first);
    const double scale = last > first ? 256 / (last - first) : 0;
    std::vector<uint16_t> entries(size);
    // The interval is divided into 256 equal steps and the top is clamped. From 10 to 20 the scale
    // is 25.6, so 15 gives 384 - 256 = 128, and 20 gives 256, which becomes 255.
    for (double value = low; value <= high; ++value)
        entries[bitsOf(value, size)] = value < first  ? 0
                                       : value > last ? 255
                                                      : uint16_t(std::clamp(value * scale - scale * first, 0.0, 255.0));
    markEntries(entries, marks);
    kernel = valueTable(type, entries, false);
    return 0;
}

int32_t ClassifyPixelRect::Init(double newDataMin, double newDataMax, double newStretchMin, double newStretchMax, rstPixelType type,
                                double* noData, double* background) {
    PutMinMax(newDataMin, newDataMax, newStretchMin, newStretchMax);
    return initStretch(type, noData, background);
}

int32_t ClassifyPixelRect::Init(ILongArray* table, double newDataMin, double newDataMax, double newStretchMin, double newStretchMax,
                                rstPixelType type, double* noData, double* background) {
    // Adopted before anything can return, so that the reference is given up on every path,
    // including the one for wider pixels that does not use the table.
    const auto ownedTable = ComPtr<ILongArray>::adopt(table);
    PutMinMax(newDataMin, newDataMax, newStretchMin, newStretchMax);
    const size_t size = tableSize(type);
    if (!size) return initStretch(type, noData, background);
    putMarks(type, noData, background, true);
    const int32_t* values = nullptr;
    int32_t count = 0;
    if (!ownedTable || ownedTable->GetData(&values, &count) < 0) return -1;
    std::vector<uint16_t> entries(size, noDataEntry);
    for (size_t i = 0; i < std::min<size_t>(count, size); ++i) entries[i] = uint16_t(values[i]);
    markEntries(entries, marks);
    kernel = valueTable(type, entries, false);
    return 0;
}

int32_t ClassifyPixelRect::Init(double* bounds, int32_t boundCount, int32_t* classes, rstPixelType type, double* noData,
                                double* background) {
    const size_t size = tableSize(type);
    // putMarks runs first because it empties the ranges that prepareRanges appends to. Without
    // bounds, boundCount is 0 and classes[0] applies to the whole range of the type.
    if (!putMarks(type, noData, background, !size) || !classes || boundCount < 0 || (boundCount && !bounds)) return -1;
    prepareRanges(bounds, boundCount, classes, type);
    if (!size) {
        kernel = ClassifyKernels::valueRanges(type, rangeStarts, rangeClasses, marks);
        return result(kernel);
    }
    double low = 0, high = 0;
    QueryMinMax(type, &low, &high);
    std::vector<uint16_t> entries(size);
    for (double value = low; value <= high; ++value) entries[bitsOf(value, size)] = uint16_t(classOf(value));
    markEntries(entries, marks);
    kernel = valueTable(type, entries, false);
    return 0;
}

int32_t ClassifyPixelRect::Init(double* bounds, int32_t boundCount, int32_t* classes, rstPixelType type, double* keys, double* fieldValues,
                                int32_t count, double* noData) {
    if (!putMarks(type, noData, nullptr, false) || (bounds && !classes) || (fieldValues && !bounds) || count < 0) return -1;
    if (bounds) prepareRanges(bounds, boundCount, classes, type);
    // The class of element i comes from the most specific source given: the range around its field
    // value, then its own class, then its index.
    const auto classAt = [&](int32_t i) { return fieldValues ? classOf(fieldValues[i]) : classes ? classes[i] : i; };
    // NoData counts as one more value, so 256 elements with a NoData value are already wide, but
    // 255 are not.
    const bool wide = count + marks.hasNoData > 256;
    const size_t size = tableSize(type);

    if (!keys) {
        if (type > rstPixelS32) return -1;
        const bool isSigned = type == rstPixelS8 || type == rstPixelS16;
        // Pixel values serve as indexes here. A 32-bit type cannot have an entry per value, so its
        // table ends after count entries.
        std::vector<uint16_t> entries(size ? size : count, noDataEntry);
        for (size_t i = 0; i < std::min<size_t>(count, entries.size()); ++i) entries[i] = uint16_t(classAt(int32_t(i)));
        const size_t limit = isSigned ? entries.size() / 2 : entries.size();
        // A negative NoData value becomes a huge unsigned number, -1 for instance 4294967295, and
        // fails this test like any value past the end of the table.
        if (marks.hasNoData && uint32_t(int64_t(marks.noData)) < limit) entries[uint32_t(int64_t(marks.noData))] = noDataEntry;
        kernel = size ? valueTable(type, entries, wide) : shortTable(std::move(entries), wide);
        return 0;
    }
    if (size) {
        std::vector<uint16_t> entries(size, noDataEntry);
        // If a key occurs twice, the later element overwrites the earlier one.
        for (int32_t i = 0; i < count; ++i) entries[bitsOf(keys[i], size)] = uint16_t(classAt(i));
        markEntries(entries, marks);
        kernel = valueTable(type, entries, wide);
        return 0;
    }
    std::vector<std::pair<double, int32_t>> list;
    // A key that no pixel can equal is left out, such as 2.5 for rstPixelS32; the others enter the
    // list in converted form.
    for (int32_t i = 0; i < count; ++i)
        if (double key = keys[i]; convertToPixelType(type, key)) list.emplace_back(key, classAt(i));
    kernel = valueList(type, list, wide);
    return result(kernel);
}

int32_t ClassifyPixelRect::Init(rstPixelType type, IPixelFilter* filter, double* noData, double* background) {
    putMarks(type, noData, background, false);
    kernel = filtered(type, filter, marks);
    return 0;
}

int32_t ClassifyPixelRect::Init(rstPixelType type, IPixelFilter* filter, int32_t, double* noData, double* background) {
    return Init(type, filter, noData, background);
}

int32_t ClassifyPixelRect::Init_fit_to_16bit(double minimum, double maximum, rstPixelType type) {
    putMarks(type, nullptr, nullptr, false);
    constexpr double window = 65535, signOffset = 2147483648.0;
    fitScale = 1;
    fitOffset = 0;
    fitFlip = 0;
    fitDirect = type < rstPixelF32;
    double low = 0, high = 0;
    QueryMinMax(type, &low, &high);
    fitMin = low;
    fitMax = low + window;
    switch (type) {
    case rstPixelU8: case rstPixelU16: break;
    // Flipping the top bit puts signed values in unsigned order: -128 (0x80) becomes 0 and 127
    // (0x7F) becomes 255, which fits a window that starts at low.
    case rstPixelS8: fitFlip = 0x80; break;
    case rstPixelS16: fitFlip = 0x8000; break;
    case rstPixelU32: case rstPixelS32: {
        const double shift = type == rstPixelU32 ? signOffset : 0;  // the kernel sees unsigned pixels as value - 2^31
        if (shift) fitFlip = 0x80000000;
        const double first = std::trunc(minimum), range = std::trunc(maximum) - first;
        if (range <= window) {
            // A range that fits is centred in a window of 65536 values, then pushed back inside
            // the type. For 100 to 200 in rstPixelU32 the centred start is 100 - 32717, which is
            // clamped to 0, so the window is 0 to 65535.
            fitMin = std::clamp(first - std::floor((window - range) / 2), low, high - window);
            fitMax = fitMin + window;
            fitOffset = fitMin - shift;
        } else {
            fitDirect = false;
            // The range + 1 whole values share 65536 levels, each value covering half a unit to
            // either side. That is why start lies at minimum - 0.5, and fitMin and fitMax are the
            // values in the middle of the first and last level.
            fitScale = 65536 / (range + 1);
            const double start = (minimum - 0.5) * fitScale;
            fitMin = (start + 0.5) / fitScale;
            fitMax = (start + 65535.5) / fitScale;
            fitOffset = start - fitScale * shift;
        }
        break;
    }
    case rstPixelF32: case rstPixelF64:
        // With equal limits the scale stays 1, which avoids a division by zero: 5 to 5 gives an
        // offset of 5 and a fitMin of 5.5.
        if (maximum != minimum) fitScale = 65536 / (maximum - minimum);
        fitOffset = fitScale * minimum;
        fitMin = (fitOffset + 0.5) / fitScale;
        fitMax = (fitOffset + 65535.5) / fitScale;
        break;
    default: return -1;
    }
    kernel = fitTo16Bits(type, fitFlip, fitScale, fitOffset);
    return 0;
}

void ClassifyPixelRect::Classify(uint8_t* out, uint8_t* noDataMask, uint8_t* backgroundMask, const void* in, int32_t columns, int32_t rows,
                                 int32_t pitch, int32_t outStep) const {
    if (kernel && columns > 0)
        kernel->classify(
            {out, noDataMask, backgroundMask, static_cast<const uint8_t*>(in), columns, rows, pitch, outStep, stretchMin, stretchMax});
}

void ClassifyPixelRect::PutMinMax(double newDataMin, double newDataMax, double newStretchMin, double newStretchMax) {
    dataMin = newDataMin;
    dataMax = newDataMax;
    stretchMin = newStretchMin;
    stretchMax = newStretchMax;
}

void ClassifyPixelRect::Get_16bit_min_max(double& minimum, double& maximum, int16_t& direct) const {
    minimum = fitMin;
    maximum = fitMax;
    direct = fitDirect ? -1 : 0;
}

// Answers from the setup without looking at pixels. Floating-point types always count, since NaN
// may occur in them.
int32_t ClassifyPixelRect::IsNoDataPresent() const {
    return marks.hasNoData || pixelType == rstPixelF32 || pixelType == rstPixelF64
        || std::any_of(rangeClasses.begin(), rangeClasses.end(), [](int32_t value) { return value < 0; });
}

// Range 0 contains everything below the others. For floating-point pixels, that is -infinity and NaN, which are NoData; so is everything
// from infinity up.
void ClassifyPixelRect::prepareRanges(double* bounds, int32_t boundCount, const int32_t* classes, rstPixelType type) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // This changes the caller's array, so passing the same array to Init again moves its inner
    // bounds a further step.
    for (int32_t i = boundCount - 2; i >= 1; --i) bounds[i] = NextSmallestNumber(bounds[i]);  // the bound itself belongs to the class below
    double low = 0, high = 0;
    QueryMinMax(type, &low, &high);
    const bool isInteger = type < rstPixelF32;
    // The first value past the type, 256 for rstPixelU8; it closes the last range that pixels can
    // reach.
    const double end = isInteger ? high + 1 : infinity;
    if (!isInteger) {
        rangeStarts.push_back(-std::numeric_limits<double>::quiet_NaN());
        rangeClasses.push_back(-1);
    }
    rangeStarts.push_back(low);
    rangeClasses.push_back(classes[0]);
    for (int32_t i = 0; i < boundCount && rangeStarts.back() < end; ++i) {
        const double start = isInteger ? std::ceil(bounds[i]) : type == rstPixelF32 ? double(roundUpToFloat(bounds[i])) : bounds[i];
        // A bound that does not lie above the current start opens no new range but replaces its
        // class. For rstPixelU8 with bounds -5 and 10 and classes 0, 1, 2, the range at 0 changes
        // from class 0 to 1, and class 2 starts at 10.
        if (rangeStarts.back() >= bounds[i]) rangeClasses.back() = classes[i + 1];  // not above the start of the previous range
        else {
            rangeStarts.push_back(start);
            rangeClasses.push_back(classes[i + 1]);
        }
    }
    if (rangeStarts.back() < end) {
        rangeStarts.push_back(end);
        rangeClasses.push_back(0);
    }
    // If a bound at or beyond end stopped the loop, the range it opened is moved to end, so the
    // list finishes there in either case.
    rangeStarts.back() = end;
    rangeClasses.back() = isInteger ? classes[boundCount] : -1;
}

// Finds the first start above the value and takes the range before it. The search compares orderOf
// instead of the doubles because the first start can be NaN, which < cannot order.
int32_t ClassifyPixelRect::classOf(double value) const {
    const auto next = std::upper_bound(rangeStarts.begin(), rangeStarts.end(), orderOf(value),
                                       [](int64_t order, double start) { return order < orderOf(start); });
    return rangeClasses[next == rangeStarts.begin() ? 0 : next - rangeStarts.begin() - 1];
}

}
