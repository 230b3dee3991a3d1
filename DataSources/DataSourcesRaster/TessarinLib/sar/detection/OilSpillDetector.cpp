/*
 * Marks patches of the sea that are much darker than their surroundings. flagDarkSpots searches a
 * channel as it is and, if this finds nothing, a smoothed copy. For each search the scene is
 * covered with overlapping tiles, whose median and threshold come from a sample and its histogram;
 * tiles with a median but no threshold borrow the typical ratio between the two. Pixels below the
 * limit form islands, and the small ones are dropped.
 */
#include "sar/detection/OilSpillDetector.h"
#include "sar/detection/DetectionStatistics.h"
#include "sar/detection/DiagnosticLog.h"
#include "sar/detection/InParallel.h"
#include "sar/detection/IslandLabels.h"
#include "sar/detection/SumsAround.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

namespace {

constexpr double minIntensity = 1e-8, nan = std::numeric_limits<double>::quiet_NaN();

struct Tile {
    int32_t i0, i1, j0, j1;  // both ends inclusive
    double median, threshold;
};

// For each valid pixel, the mean of the valid pixels around it.
TwoDimDoubleArray smoothed(const TwoDimDoubleArray& channel, const TwoDimCharArray& mask, signed char validValue) {
    TwoDimDoubleArray means(channel.ni, channel.nj, 0);
    const auto isValid = [&](int32_t k) { return channel[k] > minIntensity && mask[k] == validValue; };
    inParallel(channel.nj, [&](int64_t row) {
        const int32_t j = int32_t(row);
        const std::vector<double> sums = sumsAround(channel.ni, channel.nj, j, [&](int32_t k) { return isValid(k) ? channel[k] : 0; }),
                                  counts = sumsAround(channel.ni, channel.nj, j, isValid);
        // Invalid pixels stay 0, which is below minIntensity, so later steps ignore them too.
        for (int32_t i = 0; i < channel.ni; ++i)
            if (isValid(channel.ij2l(i, j))) means(i, j) = sums[i] / counts[i];
    });
    return means;
}

}

bool OilSpillDetector::flagDarkSpots(TwoDimCharArray& output, const TwoDimCharArray& mask, signed char validValue,
                                     const std::vector<TwoDimDoubleArray>& channels, const std::vector<std::string>& channelNames) const {
    output.reset(0);
    bool found = false;
    for (size_t k = 0; k < channelNames.size(); ++k) {
        const std::string& name = channelNames[k];
        // The names and the channels share their indexes; HH and VV pass, HV doesn't.
        if (name.size() < 2 || name[0] != name[1]) continue;
        // Speckle may hide a slick in single pixels; means show it, but with a less sharp edge.
        found |= flagDarkSpotsOnChannelCC(output, mask, validValue, channels[k]) ||
                 flagDarkSpotsOnChannelCC(output, mask, validValue, smoothed(channels[k], mask, validValue));
    }
    return found;
}

OilSpillDetector::Sea OilSpillDetector::computeMedianAndDarkSpotThreshold(const TwoDimDoubleArray& channel, const TwoDimCharArray& mask,
                                                                          signed char validValue, int32_t i0, int32_t i1, int32_t j0,
                                                                          int32_t j1) const {
    SampleCollector collector((int64_t(i1) - i0 + 1) * (int64_t(j1) - j0 + 1));
    for (int32_t j = j0; j <= j1; ++j)
        for (int32_t i = i0; i <= i1; ++i)
            if (channel(i, j) > minIntensity && mask(i, j) == validValue) collector.add(channel(i, j));
    std::vector<double> sample = trimSample(std::move(collector.values), 0.99, 5);
    // Fewer than ten values per bin and two more, 1002 for 100 bins, count as too few for a
    // histogram, so both results are unknown.
    if (int64_t(sample.size()) < int64_t(numBins) * 10 + 2) return {nan, nan};
    const double median = computeMedian(sample);
    const auto [smallest, largest] = std::minmax_element(sample.begin(), sample.end());
    const Histogram histogram = computeHistogram(sample, numBins, *smallest, *largest);
    const std::vector<double>& centres = histogram.centres;
    // Candidates end at the median lowered by minContrastDb: 3 dB divide it by 10^0.3, about 2, so
    // a median of 0.1 limits the search to centres up to about 0.05.
    const auto tooBright = std::upper_bound(centres.begin(), centres.end(), median / std::pow(10, minContrastDb / 10));
    const int32_t valley = findHistogramValley(histogram.counts, 0.9 * median, int32_t(tooBright - centres.begin()) - 1);
    // Without a valley the median is still known, which lets the caller derive a threshold from
    // other tiles.
    return {median, valley < 0 ? nan : centres[size_t(valley)]};
}

bool OilSpillDetector::flagDarkSpotsOnChannelCC(TwoDimCharArray& output, const TwoDimCharArray& mask, signed char validValue,
                                                const TwoDimDoubleArray& channel) const {
    std::vector<Tile> tiles;
    // Tiles start a third of their size apart. With a width of 10000 and tiles of 4096, i0 runs
    // from 0 and 1365 to 6825, and the last tile is cut at 9999. The lower bound of 1 keeps the
    // loops moving for tiles below three pixels, and 64 bits keep the sums from overflowing.
    for (int64_t j0 = 0; j0 < output.nj - 2 * int64_t(tileHeight) / 3; j0 += std::max(tileHeight / 3, 1))
        for (int64_t i0 = 0; i0 < output.ni - 2 * int64_t(tileWidth) / 3; i0 += std::max(tileWidth / 3, 1))
            tiles.push_back({int32_t(i0), int32_t(std::min<int64_t>(i0 + tileWidth, output.ni - 1)), int32_t(j0),
                             int32_t(std::min<int64_t>(j0 + tileHeight, output.nj - 1)), nan, nan});
    inParallel(int64_t(tiles.size()), [&](int64_t k) {
        Tile& tile = tiles[size_t(k)];
        const Sea sea = computeMedianAndDarkSpotThreshold(channel, mask, validValue, tile.i0, tile.i1, tile.j0, tile.j1);
        tile.median = sea.median, tile.threshold = sea.threshold;
    });

    std::vector<double> ratios;
    for (const Tile& tile : tiles) {
        if (const double ratio = tile.threshold / tile.median; std::isfinite(ratio)) ratios.push_back(ratio);
        logLine("tile ", &tile - tiles.data() + 1, " [", tile.i0, ", ", tile.i1, "] x[", tile.j0, ", ", tile.j1,
                "] dark spot threshold = ", tile.threshold);
    }
    if (ratios.empty()) return false;
    const bool someUnknown = ratios.size() < tiles.size();
    const double ratio = computeMedian(ratios);
    logLine("default threshold to median ratio is ", ratio);
    // The ratio carries over between bright and dark seas: a ratio of 0.4 and a scene median of
    // 0.05 give 0.02. The extra pass over the whole scene is made only if a tile lacks a ratio.
    const double defaultThreshold =
        someUnknown ? ratio * computeMedianAndDarkSpotThreshold(channel, mask, validValue, 0, mask.ni - 1, 0, mask.nj - 1).median : nan;

    TwoDimIntArray darkSpots(output.ni, output.nj, 0);
    for (Tile& tile : tiles) {
        if (!std::isfinite(tile.median)) continue;
        if (!std::isfinite(tile.threshold)) tile.threshold = defaultThreshold;
        logLine("flagging dark spots for tile [", tile.i0, ",", tile.i1, "] x [", tile.j0, ",", tile.j1, "], using threshold ",
                tile.threshold);
    }
    // Parts own separate rows, so threads don't write to the same element: 1000 rows make 16
    // parts, the last with 40.
    inParallel((output.nj + rowsAtOnce - 1) / rowsAtOnce, [&](int64_t part) {
        std::vector<double> limits(size_t(output.ni));  // the highest threshold of the tiles that contain a pixel
        for (int32_t j = int32_t(part) * rowsAtOnce; j < std::min((int32_t(part) + 1) * rowsAtOnce, output.nj); ++j) {
            std::fill(limits.begin(), limits.end(), 0.0);
            for (const Tile& tile : tiles) {
                if (j < tile.j0 || j > tile.j1) continue;
                // The order of the arguments matters: if the tile's threshold is NaN, std::max
                // returns its first argument and the limit stays. Pixels without a usable tile
                // keep the limit 0 and are not flagged.
                for (int32_t i = tile.i0; i <= tile.i1; ++i) limits[size_t(i)] = std::max(limits[size_t(i)], tile.threshold);
            }
            for (int32_t i = 0; i < output.ni; ++i)
                if (const double value = channel(i, j); value < limits[size_t(i)] && value > minIntensity && mask(i, j) == validValue)
                    darkSpots(i, j) = 1;
        }
    });
    filterIslandsBySize(darkSpots, minSpotSize, -1);
    // The filter leaves labels, not ones, hence the comparison with 0.
    for (size_t k = 0; k < output.size(); ++k)
        if (mask[k] == validValue) output[k] = darkSpots[k] != 0;
    return output.have(1);
}

}

}
