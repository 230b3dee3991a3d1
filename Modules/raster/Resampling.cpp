/*
 * Fills a run of target pixels by looking up a source plane at arbitrary points, for numeric,
 * complex and raw pixels. samplePixels recasts both planes as plain numbers and picks the element
 * type, then sample picks a sampler for the method. run walks through the points in batches, asks
 * the sampler for values and writes the outcome to the target's mask; nearest sampling of single
 * values has a faster route of its own. Samplers turn coordinates into indexes unchecked, so run
 * must first reject points outside the source. No state is kept between calls.
 */
#include "Modules/raster/Resampling.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>
#include "Modules/raster/gdal/MaskFlags.h"
#include "pixelops/PixelLoop.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

// Halves round away from zero, and results beyond an integer type's range become its nearest
// limit: as uint8_t, 2.5 gives 3, 270.9 gives 255 and -0.3 gives 0. Cubic sampling needs the
// limits, since its weights can overshoot the values they combine.
template <class T> T toPixel(double value) {
    if constexpr (std::is_floating_point_v<T>) return T(value);
    else {
        const double rounded = value + (value < 0 ? -0.5 : 0.5);
        if (rounded >= double(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
        if (rounded <= double(std::numeric_limits<T>::lowest())) return std::numeric_limits<T>::lowest();
        return T(rounded);
    }
}

// Borrows the plane, which must outlive it. isValid expects indexes inside the plane, so contains
// has to be asked before coordinates are cast to int32_t.
struct Source {
    const PixelPlane& plane;
    bool isValid(int32_t column, int32_t row) const { return plane.isValid(size_t(row) * size_t(plane.width) + size_t(column)); }
    bool contains(double x, double y) const { return x >= 0 && y >= 0 && x < plane.width && y < plane.height; }  // false for NaN
};

// Each sampler returns whether the point has a value, and writes the pixel's values.
template <class T> struct Nearest {
    Source source;
    bool operator()(double x, double y, T* pixel) const {
        const int32_t column = int32_t(x), row = int32_t(y);
        if (!source.isValid(column, row)) return false;
        const int32_t values = source.plane.values;
        const T* from = source.plane.as<T>() + (size_t(row) * source.plane.width + column) * values;
        for (int32_t i = 0; i < values; ++i) pixel[i] = from[i];
        return true;
    }
};

template <class T> struct Bilinear {
    Source source;
    bool operator()(double x, double y, T* pixel) const {
        if (!source.isValid(int32_t(x), int32_t(y))) return false;
        const int32_t width = source.plane.width, height = source.plane.height, values = source.plane.values;
        // Pixel centres lie at halves, so these are the first of the two columns and rows whose
        // centres surround the point. x = 2.3 gives left = 1 and fx = 0.8: pixel 2 weighs most.
        // Adding 0.5 before the cast keeps it from truncating a negative number: x = 0.2 gives
        // left = -1, while casting x - 0.5 would give 0.
        const int32_t left = int32_t(x + 0.5) - 1, top = int32_t(y + 0.5) - 1;
        const double fx = x - 0.5 - left, fy = y - 0.5 - top;
        const T* pixels = source.plane.as<T>();
        // With no mask and all four pixels inside, the weights add up to 1 and no pixel needs a
        // test.
        if (!source.plane.mask && left >= 0 && top >= 0 && left + 1 < width && top + 1 < height) {
            const T* upper = pixels + (size_t(top) * width + left) * values;
            const T* lower = upper + size_t(width) * values;
            for (int32_t i = 0; i < values; ++i) {
                const double above = upper[i] + (double(upper[i + values]) - upper[i]) * fx;
                const double below = lower[i] + (double(lower[i + values]) - lower[i]) * fx;
                pixel[i] = toPixel<T>(above + (below - above) * fy);
            }
            return true;
        }
        const double weightX[2] = {1 - fx, fx}, weightY[2] = {1 - fy, fy};
        return weighted<2>(source, left, top, weightX, weightY, pixel);
    }

    // Leaves out pixels that are outside or invalid and divides by the weight that remains. At x =
    // y = 0.2 a bilinear point has only pixel (0, 0) inside, with weight 0.7 * 0.7 = 0.49, and
    // gets exactly its value.
    template <int size>
    static bool weighted(const Source& source, int32_t left, int32_t top, const double* weightX, const double* weightY, T* pixel) {
        const int32_t width = source.plane.width, height = source.plane.height, values = source.plane.values;
        const T* pixels = source.plane.as<T>();
        for (int32_t value = 0; value < values; ++value) {
            double sum = 0, weights = 0;
            for (int j = 0; j < size; ++j) {
                const int32_t row = top + j;
                if (row < 0 || row >= height) continue;
                for (int i = 0; i < size; ++i) {
                    const int32_t column = left + i;
                    if (column < 0 || column >= width || !source.isValid(column, row)) continue;
                    const double weight = weightX[i] * weightY[j];
                    sum += weight * pixels[(size_t(row) * width + column) * values + value];
                    weights += weight;
                }
            }
            // Validity does not depend on the value's number, so this fails at the first value or
            // not at all, and a failed point leaves the target untouched. Bilinear weights do not
            // fail here: the point's own valid pixel has at least 0.25.
            if (weights < 1e-3) return false;
            pixel[value] = toPixel<T>(sum / weights);
        }
        return true;
    }
};

template <class T> struct Cubic {
    Source source;
    // f runs from 0 up to 1, from the second of the four pixels to the third. The weights add up
    // to 1: f = 0 gives 0, 1, 0, 0 and f = 0.5 gives -0.0625, 0.5625, 0.5625, -0.0625.
    static void weights(double f, double* weight) {  // Catmull-Rom: a = -0.5
        weight[0] = ((-0.5 * f + 1) * f - 0.5) * f;
        weight[1] = (1.5 * f - 2.5) * f * f + 1;
        weight[2] = ((-1.5 * f + 2) * f + 0.5) * f;
        weight[3] = (0.5 * f - 0.5) * f * f;
    }
    bool operator()(double x, double y, T* pixel) const {
        if (!source.isValid(int32_t(x), int32_t(y))) return false;
        const int32_t left = int32_t(x + 0.5) - 1, top = int32_t(y + 0.5) - 1;
        double weightX[4], weightY[4];
        weights(x - 0.5 - left, weightX);
        weights(y - 0.5 - top, weightY);
        // If many neighbours are missing, the negative lobes dominate: then the pixel itself is used.
        return Bilinear<T>::template weighted<4>(source, left - 1, top - 1, weightX, weightY, pixel) || Nearest<T>{source}(x, y, pixel);
    }
};

// Methods that use all native pixels whose centres lie under the target cell.
template <class T> struct Area {
    Source source;
    rstResamplingTypes method;
    double halfWidth, halfHeight;
    std::vector<T>& labels;

    // Finds the pixels whose centres are in [centre - half, centre + half), cut to the plane. For
    // a point at 4 with half = 1.5, middle is 3.499999, so first = ceil(1.999999) = 2 and last =
    // ceil(4.999999) - 1 = 4: centre 2.5 on the left border counts, 5.5 on the right one does not.
    static void range(double centre, double half, int32_t limit, int32_t& first, int32_t& last) {
        // Pixels whose centres lie on the left or upper border belong to the cell, whatever rounding does. `centre` is already shifted.
        const double middle = centre - 0.5 - 2 * samplingShift;
        first = int32_t(std::ceil(std::max(middle - half, 0.0)));
        last = int32_t(std::ceil(std::min(middle + half, double(limit)))) - 1;
        // A cell smaller than a pixel may cover no centre; the pixel under the point then stands
        // in.
        if (last < first) first = last = int32_t(centre);
    }
    bool operator()(double x, double y, T* pixel) const {
        int32_t left, right, top, bottom;
        range(x, halfWidth, source.plane.width, left, right);
        range(y, halfHeight, source.plane.height, top, bottom);
        const int32_t values = source.plane.values;
        const T* pixels = source.plane.as<T>();
        for (int32_t value = 0; value < values; ++value) {
            double sum = 0, lowest = std::numeric_limits<double>::max(), highest = std::numeric_limits<double>::lowest();
            int64_t count = 0;
            // The buffer belongs to sample, so its memory is reused from point to point, and this
            // const method can change it through the reference.
            labels.clear();
            for (int32_t row = top; row <= bottom; ++row)
                for (int32_t column = left; column <= right; ++column) {
                    if (!source.isValid(column, row)) continue;
                    const T pixelValue = pixels[(size_t(row) * source.plane.width + column) * values + value];
                    ++count;
                    if (method == rstResampleMajority) labels.push_back(pixelValue);
                    sum += pixelValue;
                    lowest = std::min(lowest, double(pixelValue));
                    highest = std::max(highest, double(pixelValue));
                }
            if (!count) return false;
            pixel[value] = method == rstResampleMajority ? mostFrequent() : toPixel<T>(method == rstResampleMinimum ? lowest
                           : method == rstResampleMaximum ? highest : sum / double(count));
        }
        return true;
    }
    // Compares the lengths of runs of equal values after sorting. 3 1 3 1 2 becomes 1 1 2 3 3, and
    // as only a longer run replaces the best, 1 wins over 3. There must be at least one label,
    // which the count check before the call ensures.
    T mostFrequent() const {  // the lowest, if several are equally frequent
        std::sort(labels.begin(), labels.end());
        T best = labels.front();
        size_t maxCount = 0;
        for (size_t i = 0; i < labels.size();) {
            size_t end = i + 1;
            while (end < labels.size() && labels[end] == labels[i]) ++end;
            if (end - i > maxCount) maxCount = end - i, best = labels[i];
            i = end;
        }
        return best;
    }
};

template <class T, class Sampler>
void run(const Source& source, const Sampler& sampler, const SamplePoints& points, const PixelPlane& target, size_t first) {
    uint8_t flags[512];
    T* pixel = target.as<T>() + first * target.values;
    for (int32_t start = 0; start < points.count;) {
        const int32_t count = std::min<int32_t>(points.count - start, sizeof flags);
        for (int32_t i = 0; i < count; ++i, pixel += target.values) {
            const double x = points.x[start + i] + samplingShift, y = points.y[start + i] + samplingShift;
            // pixel also moves on after a failed point, so that values stay in step with flags.
            flags[i] = source.contains(x, y) && sampler(x, y, pixel);
        }
        if (target.mask) writeMaskFlags(target.mask, first + size_t(start), flags, size_t(count));
        start += count;
    }
}

// The indexes of the pixels that contain the points, in a plane of that size. flags: whether there is one.
PIXEL_LOOP void findPixels(const double* x, const double* y, int32_t count, int32_t width, int32_t height, int64_t* pixels,
                           uint8_t* flags) {
    for (int32_t i = 0; i < count; ++i) {
        const double column = x[i] + samplingShift, row = y[i] + samplingShift;
        // The single & evaluates all four comparisons without branching. Points outside, NaN
        // included, get index 0, so that the casts stay in range and takeNearest can look up their
        // validity without a test; their flag of 0 still keeps them from being written.
        const bool isInside = (column >= 0) & (row >= 0) & (column < width) & (row < height);
        pixels[i] = int64_t(int32_t(isInside ? row : 0)) * width + int32_t(isInside ? column : 0);
        flags[i] = isInside;
    }
}

// Nearest pixels with one value each. They are located and read in separate loops, so that the processor reads many at the same time.
template <class T> void takeNearest(const PixelPlane source, const SamplePoints& points, const PixelPlane& target, size_t first) {
    constexpr int32_t batchSize = 512;
    int64_t pixels[batchSize];
    uint8_t flags[batchSize];
    for (int32_t firstPoint = 0; firstPoint < points.count; firstPoint += batchSize) {
        const int32_t count = std::min(points.count - firstPoint, batchSize);
        const size_t firstTarget = first + size_t(firstPoint);
        const T* const from = source.as<T>();
        T* const to = target.as<T>() + firstTarget;
        findPixels(points.x + firstPoint, points.y + firstPoint, count, source.width, source.height, pixels, flags);
        for (int32_t i = 0; i < count; ++i)
            if (flags[i] &= source.isValid(size_t(pixels[i]))) to[i] = from[pixels[i]];
        if (target.mask) writeMaskFlags(target.mask, firstTarget, flags, size_t(count));
    }
}

template <class T>
void sample(const PixelPlane& plane, rstResamplingTypes method, const SamplePoints& points, const PixelPlane& target, size_t first) {
    const Source source{plane};
    switch (method) {
    case rstResampleNearest: case rstResampleUnknown:
        if (plane.values == 1) return takeNearest<T>(plane, points, target, first);
        return run<T>(source, Nearest<T>{source}, points, target, first);
    case rstResampleCubic:
        return run<T>(source, Cubic<T>{source}, points, target, first);
    case rstResampleMajority: case rstResampleAverage: case rstResampleMinimum: case rstResampleMaximum: {
        std::vector<T> labels;
        return run<T>(source, Area<T>{source, method, points.cellWidth / 2, points.cellHeight / 2, labels}, points, target, first);
    }
    default:
        return run<T>(source, Bilinear<T>{source}, points, target, first);
    }
}

// Complex pixels are two numbers side by side; raw ones are bytes that cannot be mixed.
PixelPlane asNumbers(PixelPlane plane, bool& isRaw) {
    isRaw = false;
    // Each part of a complex pixel counts as a value of its own, so a minimum or majority is taken
    // for each part separately. For raw pixels, the size must be asked before the type is
    // overwritten.
    if (const rstPixelType part = ComplexPartType(plane.type); part != plane.type) plane.type = part, plane.values *= 2;
    else if (plane.type > rstPixelF64) isRaw = true, plane.values *= bytesPerPixel(plane.type), plane.type = rstPixelU8;
    return plane;
}

}

void samplePixels(const PixelPlane& source, rstResamplingTypes method, const SamplePoints& points, const PixelPlane& target, size_t first) {
    bool isRaw;
    // Both planes have the same type, so the second call gives the same isRaw as the first.
    const PixelPlane from = asNumbers(source, isRaw), to = asNumbers(target, isRaw);
    visitElementType(from.type,
                     [&](auto element) { sample<decltype(element)>(from, isRaw ? rstResampleNearest : method, points, to, first); });
}

int32_t samplingMargin(rstResamplingTypes method, double cellSize) {
    switch (method) {
    case rstResampleNearest: case rstResampleUnknown: return 0;
    // A cell of 5 source pixels reaches 2.5 to each side, which gives 3.
    case rstResampleMajority: case rstResampleAverage: case rstResampleMinimum: case rstResampleMaximum: return int32_t(cellSize / 2) + 1;
    // Around column 2, x = 2.3 reads columns 0 to 3 and x = 2.7 reads columns 1 to 4.
    case rstResampleCubic: return 2;
    default: return 1;
    }
}

rstResamplingTypes methodFor(rstResamplingTypes method, bool thematic) {
    // Majority may stay because it returns a value that occurs in the source, whereas an average
    // of classes 2 and 4 would name class 3.
    return thematic && method != rstResampleMajority ? rstResampleNearest : method;
}

}
