/*
 * Labels islands of bright pixels in a scene and edits the masks that go with them.
 * growIslandsAboveThreshold fills a label array together with a list of boxes indexed by label;
 * computeIslandBoxes rebuilds such a list from labels alone. flagIslandStreakPixels then walks
 * only the boxes, but compares labels too, because the boxes of different islands can overlap. Its
 * flags can be combined over several channels by intersectChannelMasks. The other functions paint
 * borders, frames or grid cells into a mask, or read labels and values from text.
 */
#include "sar/detection/DetectionMasks.h"
#include <fstream>
#include <sstream>
#include "sar/detection/DiagnosticLog.h"
#include "sar/detection/InParallel.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

Boxes computeIslandBoxes(const TwoDimIntArray& labels) {
    Boxes boxes;
    for (int32_t j = 0; j < labels.nj; ++j)
        for (int32_t i = 0; i < labels.ni; ++i)
            if (const int32_t label = labels(i, j); label > 0) {
                // Numbers that no pixel uses get an empty box, so that the index stays equal to
                // the label. Without any island the list is empty and lacks even the entry for
                // label 0.
                if (size_t(label) >= boxes.size()) boxes.resize(size_t(label) + 1);
                boxes[size_t(label)].extend(i, j);
            }
    return boxes;
}

// Flood-fills from every seed that no brighter island has reached yet. The arrays share one linear
// index, so they must have the same size.
void growIslandsAboveThreshold(TwoDimIntArray& labels, Boxes& boxes, const TwoDimDoubleArray& values, const TwoDimCharArray& mask,
                               signed char validValue, double threshold) {
    labels.clear();
    // The entry for label 0 remains, so the first island gets label 1.
    boxes.resize(1);
    using Seeds = std::vector<std::pair<double, int32_t>>;  // brightness and position
    // Rounded up: 10 rows in parts of 4 make 3 parts, the last with 2 rows. Each part has its own
    // list, so that parallel parts never append to the same one.
    std::vector<Seeds> seedsPerPart(size_t((values.nj + rowsAtOnce - 1) / rowsAtOnce));
    inParallel(int64_t(seedsPerPart.size()), [&](int64_t part) {
        const int64_t first = part * rowsAtOnce * values.ni,
                      end = std::min(first + int64_t(rowsAtOnce) * values.ni, int64_t(values.size()));
        for (int64_t k = first; k < end; ++k)
            if (values[k] > threshold && mask[k] == validValue) seedsPerPart[size_t(part)].emplace_back(values[k], int32_t(k));
    });
    Seeds seeds;
    for (const Seeds& part : seedsPerPart) seeds.insert(seeds.end(), part.begin(), part.end());
    // Sorting through reverse iterators puts the brightest first. Equal values are ordered by
    // position, so the numbering does not depend on how the rows were split into parts.
    std::sort(seeds.rbegin(), seeds.rend());

    std::vector<int32_t> stack;
    for (const auto& [brightness, seed] : seeds) {
        if (labels[seed]) continue;
        const int32_t label = int32_t(boxes.size());
        // This reference stays valid because no box is added until the island is complete.
        DataUtilities::bbox& box = boxes.emplace_back();
        const auto addPixel = [&](int32_t i, int32_t j) {
            const int32_t k = labels.ij2l(i, j);
            // The negated comparison also rejects NaN. A pixel gets its label before it is pushed,
            // so none enters the stack twice.
            if (labels[k] || mask[k] != validValue || !(values[k] > threshold)) return;
            labels[k] = label;
            box.extend(i, j);
            stack.push_back(k);
        };
        addPixel(seed % labels.ni, seed / labels.ni);
        while (!stack.empty()) {
            const int32_t i = stack.back() % labels.ni, j = stack.back() / labels.ni;
            stack.pop_back();
            // Two pixels each way bridge a gap of one: from column 10 the island reaches column 12
            // even if 11 is dark, but not 13.
            DataUtilities::bbox{i, i, j, j}.widened(2, labels.ni, labels.nj).visit(addPixel);
        }
    }
}

void shrinkValidArea(TwoDimCharArray& mask, int32_t halfWidth, signed char validValue, signed char fillValue) {
    if (halfWidth == 0) return;
    // The edge is collected before anything is filled. Otherwise filled pixels would count as
    // invalid neighbours and the border would creep on through the mask.
    std::vector<std::pair<int32_t, int32_t>> edge;
    const auto collect = [&](int32_t i, int32_t j) {
        if (i >= 0 && i < mask.ni && j >= 0 && j < mask.nj && mask(i, j) == validValue) edge.emplace_back(i, j);
    };
    for (int32_t j = 0; j < mask.nj; ++j)
        for (int32_t i = 0; i < mask.ni; ++i)
            if (mask(i, j) != validValue) collect(i - 1, j), collect(i, j - 1), collect(i + 1, j), collect(i, j + 1);
    // The edge pixel itself is filled too. If columns from 10 on are valid and `halfWidth` is 2,
    // columns 8 to 12 are filled and the valid area begins at 13. The outside of the array does
    // not count as invalid.
    for (const auto& [i, j] : edge)
        DataUtilities::bbox{i, i, j, j}.widened(halfWidth, mask.ni, mask.nj).visit([&](int32_t column, int32_t row) {
            mask(column, row) = fillValue;
        });
}

// `result` must already have the common size; it is unchanged when false is returned.
bool intersectChannelMasks(TwoDimCharArray& result, const std::vector<TwoDimCharArray>& flags,
                           const std::vector<const TwoDimIntArray*>& labels) {
    if (flags.empty() || flags.size() != labels.size()) return false;
    for (size_t channel = 0; channel < flags.size(); ++channel)
        if (!flags[channel].sameSize(result) || !labels[channel]->sameSize(result)) return false;
    result = flags[0];
    // Where another channel has no island, it has no say and the flag stays. Where it has one, its
    // own flag must be set as well.
    for (size_t channel = 1; channel < flags.size(); ++channel)
        for (size_t k = 0; k < result.size(); ++k)
            if ((*labels[channel])[k] && !flags[channel][k]) result[k] = 0;
    return true;
}

bool flagIslandStreakPixels(TwoDimCharArray& flags, const TwoDimIntArray& labels, const TwoDimDoubleArray& values) {
    return flagIslandStreakPixels(flags, labels, computeIslandBoxes(labels), values);
}

bool flagIslandStreakPixels(TwoDimCharArray& flags, const TwoDimIntArray& labels, const Boxes& boxes, const TwoDimDoubleArray& values) {
    if (!flags.sameSize(labels) || !flags.sameSize(values)) return false;
    flags.clear();
    std::vector<double> segment;
    // Examines the pixels of one island along a single row or column. A pixel is flagged if either
    // its row or its column asks for it.
    const auto flagSegment = [&](int32_t label, const DataUtilities::bbox& line) {
        segment.clear();
        line.visit([&](int32_t i, int32_t j) { if (labels(i, j) == label) segment.push_back(values(i, j)); });
        if (segment.empty()) return;
        std::sort(segment.begin(), segment.end());
        // For the values 1, 2, 3, 4 and 1000, the peak is 333 times the median 3, so all below
        // 1000 / 20 = 50 are flagged. With one or two pixels the element taken as median is the
        // peak itself, and nothing is flagged.
        const double peak = segment.back(), dimLimit = peak / 20;
        if (!(peak / segment[segment.size() / 2] > 100) || !(dimLimit > 0)) return;
        line.visit([&](int32_t i, int32_t j) { if (labels(i, j) == label && values(i, j) < dimLimit) flags(i, j) = 1; });
    };
    for (int32_t label = 1; label < int32_t(boxes.size()); ++label) {
        const DataUtilities::bbox& box = boxes[size_t(label)];
        // Removed islands have an empty box, for which neither loop runs.
        for (int32_t i = box.iMin; i <= box.iMax; ++i) flagSegment(label, {i, i, box.jMin, box.jMax});
        for (int32_t j = box.jMin; j <= box.jMax; ++j) flagSegment(label, {box.iMin, box.iMax, j, j});
    }
    return true;
}

void drawFrames(TwoDimCharArray& mask, Boxes& boxes, signed char value) {
    for (DataUtilities::bbox& box : boxes) {
        if (box.empty()) continue;
        // The caller's box is changed as well. An island in columns 10 to 12 gets the box 9 to 13,
        // and the frame covers 6 to 9 and 13 to 16.
        box = box.widened(1, mask.ni, mask.nj);
        const DataUtilities::bbox frame = box.widened(3, mask.ni, mask.nj);
        frame.visit([&](int32_t i, int32_t j) {
            if (i <= box.iMin || i >= box.iMax || j <= box.jMin || j >= box.jMax) mask(i, j) = value;
        });
    }
}

bool DataUtilities::computeMaskCoveredByLatLonCellsWithValidRangeAzim(TwoDimCharArray& mask, signed char value,
                                                                      const TwoDimDoubleArray& range, const TwoDimDoubleArray& azimuth) {
    if (!range.sameSize(azimuth) || !mask.size()) return false;
    struct Cell {  // one coordinate at a cell's corners
        double at00, at10, at01, at11;
        Cell(const TwoDimDoubleArray& grid, int32_t i, int32_t j)
            : at00(grid(i, j)), at10(grid(i + 1, j)), at01(grid(i, j + 1)), at11(grid(i + 1, j + 1)) {}
        bool touches(int32_t size) const {
            const auto [lowest, highest] = std::minmax({at00, at10, at01, at11});
            // A NaN or infinity at any corner makes the sum non-finite.
            return std::isfinite(at00 + at10 + at01 + at11) && highest >= -1 && lowest < size;
        }
        // If the other corners are 3.2, 0.4 and 3.6 away from the first, this gives 2 * round(4.6)
        // = 10 steps. There are at least 2, so the divisions by the number of steps are defined.
        double steps() const { return 2 * std::round(std::max({std::abs(at10 - at00), std::abs(at01 - at00), std::abs(at11 - at00)}) + 1); }
        // Bilinear interpolation, rounded to a whole pixel: `s` runs from node i to i + 1, `t`
        // from j to j + 1.
        double at(double s, double t) const { return std::round(((1 - s) * at01 + s * at11) * t + ((1 - s) * at00 + s * at10) * (1 - t)); }
    };
    for (int32_t j = 0; j + 1 < range.nj; ++j)
        for (int32_t i = 0; i + 1 < range.ni; ++i) {
            const Cell across(range, i, j), along(azimuth, i, j);
            if (!across.touches(mask.ni) || !along.touches(mask.nj)) continue;
            const double rangeSteps = across.steps(), azimuthSteps = along.steps();  // half a pixel each
            for (double s = 0; s <= rangeSteps; ++s)
                for (double t = 0; t <= azimuthSteps; ++t) {
                    const double r = across.at(s / rangeSteps, t / azimuthSteps), a = along.at(s / rangeSteps, t / azimuthSteps);
                    // Compared as floating-point numbers, so that positions far outside never
                    // reach the conversion to an integer.
                    if (r >= 0 && r < mask.ni && a >= 0 && a < mask.nj) mask(int32_t(r), int32_t(a)) = value;
                }
        }
    return true;
}

std::pair<TwoDimIntArray, TwoDimDoubleArray> DebugIO::readData(const std::string& path) {
    logLine("will read data from ", path);
    std::ifstream file(path);
    std::string line;
    std::getline(file, line);
    std::vector<int32_t> labels;
    std::vector<double> values;
    int64_t ni = 0, nj = 0;
    while (std::getline(file, line)) {
        std::array<std::string, 4> fields;
        std::istringstream record(line);
        if (!std::getline(record, fields[0], ',') || !std::getline(record, fields[1], ',') || !std::getline(record, fields[2], ',') ||
            !std::getline(record, fields[3]))
            break;
        // Each record overwrites the size, so the last one decides: "4,2,..." means 5 x 3 pixels.
        // The positions serve for nothing else; values are stored in the order of the lines.
        ni = int64_t(std::atoi(fields[0].c_str())) + 1;
        nj = int64_t(std::atoi(fields[1].c_str())) + 1;
        values.push_back(StringToValue(String816(fields[2])));
        labels.push_back(std::atoi(fields[3].c_str()));
    }
    // Also reached with a size of 0 if the file could not be opened, and with too few records if a
    // malformed line ended the loop early.
    if (ni <= 0 || nj <= 0 || ni * nj != int64_t(values.size())) throw std::runtime_error("cannot read data from " + path);
    logLine("Read ", values.size(), " = ", ni, " x ", nj, " records.");
    std::pair result(TwoDimIntArray(int32_t(ni), int32_t(nj), 0), TwoDimDoubleArray(int32_t(ni), int32_t(nj), 0));
    std::copy(labels.begin(), labels.end(), result.first.data.begin());
    std::copy(values.begin(), values.end(), result.second.data.begin());
    return result;
}

}

}
