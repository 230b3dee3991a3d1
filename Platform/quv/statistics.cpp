/*
 * Collects minimum, maximum, mean, standard deviation and bin counts from the pixels of one raster
 * tile. Both tile methods look for an optional validity mask behind the pixel data, let
 * visitPixels choose the pixel type, and pass over masked, NaN and ignored values. calculateStats
 * gathers a tile in an Accumulator and then merges it into the caller's statistics, whereas
 * getHistogram needs bins whose limits are already known. Both add to the caller's histogram, so
 * its counts must be initialized beforehand.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include "quv/PackedPixels.h"
#include "quv/quv.h"

inline namespace tessarin {

namespace quv {

namespace {

bool isCounted(double value, const std::vector<double>& ignored) {
    // NaN differs from itself, which the first comparison uses; std::find would not find it even
    // if it were in the list.
    return value == value && std::find(ignored.begin(), ignored.end(), value) == ignored.end();
}

// The mean and standard deviation of values that may be far from 0, in one pass.
class Accumulator {
public:
    void add(double value, double times = 1) {
        if (count == 0) first = minimum = maximum = value;
        minimum = std::min(minimum, value);
        maximum = std::max(maximum, value);
        // Differences from the first value keep the squares small, so little precision is lost far
        // from 0. For 1000 and 1002 they are 0 and 2, with sum 2 and squares 4: the mean is 1000 +
        // 2 / 2 = 1001, the variance 4 / 2 - 1 * 1 = 1.
        const double difference = value - first;
        count += times;
        sum += difference * times;
        squares += difference * difference * times;
    }
    void addTo(QvStatistics& statistics) const {
        // Without a counted pixel, the zeros in the fields are not results and must not be merged.
        if (count == 0) return;
        QvStatistics tileStatistics;
        tileStatistics.pixelCount = int64_t(count);
        tileStatistics.minimum = minimum;
        tileStatistics.maximum = maximum;
        tileStatistics.mean = first + sum / count;
        // Rounding can push the variance of nearly equal values just below 0, where the root would
        // be NaN.
        tileStatistics.standardDeviation = std::sqrt(std::max(squares / count - sum / count * (sum / count), 0.0));
        statistics.add(tileStatistics);
    }
private:
    double count = 0, first = 0, minimum = 0, maximum = 0, sum = 0, squares = 0;
};

// Calls visit with the number of each valid pixel.
template <class Visitor> void forValid(const uint8_t* mask, int32_t pixels, Visitor&& visit) {
    for (int32_t i = 0; i < pixels; ++i) {
        if (!mask || isValid(mask, i)) visit(int64_t(i));
    }
}

int32_t binOf(double value, const QvStatistics& bins, int32_t count) {
    if (bins.binFunction == QV_BIN_TABLE) {
        // Table entries are inclusive upper limits: with entries 10 and 20, the value 10 gives bin
        // 0, 10.5 gives 1 and 21 gives 2, one past the table.
        return int32_t(std::lower_bound(bins.binTable.begin(), bins.binTable.end(), value) - bins.binTable.begin());
    }
    const double offset = value - bins.minimum;
    if (!(offset >= 0) || value > bins.maximum) return -1;
    // Limiting the offset before the conversion avoids an integer overflow; the result count lies
    // past the last bin, and getHistogram drops it.
    if (bins.binFunction == QV_BIN_UNIQUE) return int32_t(std::min(offset, double(count)));
    const double range = bins.maximum - bins.minimum;
    // The maximum belongs to the last bin: from 0 to 100 with 10 bins, 25 gives bin 2, while 100
    // would give 10 and is moved to 9.
    return range > 0 ? std::min(int32_t(offset / range * count), count - 1) : 0;
}

}

void RasterTile::calculateStats(const uint8_t* data, int32_t length, QvStatistics* const* statistics, int32_t count,
                                double* histograms) const {
    if (length < 1) return;
    const int32_t pixels = tileWidth * tileHeight, step = isInterleaved(bandTypes) ? 3 : 1;
    const uint8_t* mask = length > pixelBytes() ? data + pixelBytes() : nullptr;
    visitPixels(step == 3 ? 64 : int32_t(bandTypes >> 16), data, [&](auto source) {
        using T = typename decltype(source)::Value;
        for (int32_t part = 0; part < std::min(count, step); ++part) {
            const std::vector<double>& ignored = statistics[part]->ignoreValues;
            Accumulator accumulator;
            if constexpr (sizeof(T) == 1) {
                constexpr int lowest = std::numeric_limits<T>::min();
                std::array<int32_t, 256> times{};
                // Tallying bytes first means that the ignored values are searched at most 256
                // times per band, not once per pixel. Subtracting lowest moves a signed -128 to
                // index 0.
                forValid(mask, pixels, [&](int64_t i) { ++times[source.get(i * step + part) - lowest]; });
                for (int bin = 0; bin < 256; ++bin) {
                    if (!times[bin] || !isCounted(bin + lowest, ignored)) continue;
                    accumulator.add(bin + lowest, times[bin]);
                    if (histograms) histograms[part * 256 + bin] += times[bin];
                }
            }
            else {
                forValid(mask, pixels, [&](int64_t i) {
                    const double value = double(source.get(i));
                    if (isCounted(value, ignored)) accumulator.add(value);
                });
            }
            accumulator.addTo(*statistics[part]);
        }
    });
}

void RasterTile::getHistogram(const uint8_t* data, int32_t length, const QvStatistics& bins, double* histogram) const {
    if (length < 1) return;
    const int32_t binCount = std::min(bins.binCount, 256);
    const uint8_t* mask = length > pixelBytes() ? data + pixelBytes() : nullptr;
    visitPixels(int32_t(bandTypes >> 16), data, [&](auto source) {
        forValid(mask, tileWidth * tileHeight, [&](int64_t i) {
            const double value = double(source.get(i));
            if (!isCounted(value, bins.ignoreValues)) return;
            const int32_t bin = binOf(value, bins, binCount);
            if (bin >= 0 && bin < binCount) histogram[bin] += 1;
        });
    });
}

}

}
