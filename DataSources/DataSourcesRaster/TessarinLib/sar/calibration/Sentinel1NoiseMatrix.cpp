// The noise of every pixel of a block: the level of its column by the range vectors, times the factor of its row by the azimuth vector.
#include "sar/calibration/Sentinel1NoiseMatrix.h"
#include "sar/foundation/S1Bursts.h"

// Computes the noise of a block in two stages. First the complete range vectors are read, and each
// azimuth vector that overlaps the block gets a patch with the overlap, the range levels at its
// columns and the factors of its rows. Then ComputeNoiseMatrix combines these prepared numbers for
// a part of a row at a time, so the matrix must be populated before. Range vectors are matched to
// azimuth vectors by time, while the interpolation inside a patch goes by line.
inline namespace tessarin {

using namespace records;

namespace {

PIXEL_LOOP void multiply(double* noise, const double* levels, size_t count, double factor) {
    for (size_t i = 0; i < count; ++i) noise[i] = factor * levels[i];
}

PIXEL_LOOP void interpolateAndMultiply(double* noise, const double* above, const double* below, size_t count, double weight,
                                       double factor) {
    for (size_t i = 0; i < count; ++i) noise[i] = (weight * (below[i] - above[i]) + above[i]) * factor;
}

// Iterates over the pairs of adjacent positions, at least two and in ascending order. Beyond the ends, the outer pairs apply.
class Segment {
public:
    Segment(std::span<const int32_t> positions, int32_t x) : positions(positions), index(std::max(positionBefore(positions, x), 0)) {}
    // Moves on by one pair at most, so x has to start at the constructor's value and grow by no
    // more than 1 per call. At a shared position the walk still uses the earlier pair, which gives
    // the same level: with positions 0, 10 and 20, a walk from 0 changes pairs at 11.
    int32_t At(int32_t x) {  // the pair around the next x
        if (x > positions[size_t(index) + 1] && index < int32_t(positions.size()) - 2) ++index;
        return index;
    }
private:
    std::span<const int32_t> positions;
    int32_t index;
};

}

// The time of the first line and the interval must be set before the patches are built, because
// TimeOfLine depends on both.
HRESULT Sentinel1Calibrator::PopulateNoiseAzimuthBlock(IPropertySet* tables, NoiseMatrix& matrix) {
    Variant firstLine, interval;
    m_supportData->GetProperty(L"SAR_Product_FirstLineUtcTime"_bstr, firstLine.Out());
    m_supportData->GetProperty(L"SAR_Product_AzimuthTimeInterval"_bstr, interval.Out());
    RETURN_IF_FAILED(RadarUtil::VariantToTime(firstLine, &matrix.firstLineTime));
    matrix.lineInterval = ToDouble(interval, 0);

    const auto vectors = objectOf<IPropertySetArray>(tables, L"NoiseRangeVectors");
    for (int32_t i = 0, count = countOfSets(vectors.get()); i < count; ++i) {
        const auto record = setAt(vectors.get(), i);
        const auto line = longOf(record.get(), L"line");
        NoiseVector vector{.line = line.value_or(0), .pixels{record.get(), L"pixel"}, .levels{record.get(), L"noiseRangeLut"}};
        Variant time;
        record->GetProperty(L"azimuthTime"_bstr, time.Out());
        const bool hasTime = SUCCEEDED(RadarUtil::VariantToTime(time, &vector.time));
        // An incomplete vector is left out and the others still serve. RemoveNoiseBetweenVectors
        // is stricter and fails when it needs such a vector.
        if (line && hasTime && vector.pixels.size() >= 2) matrix.vectors.push_back(std::move(vector));
    }
    matrix.swaths = objectOf<IPropertySetArray>(tables, L"SwathMergeList");
    return BuildNoiseLUTForTOPSGRD(tables, matrix);
}

HRESULT Sentinel1Calibrator::BuildNoiseLUTForTOPSGRD(IPropertySet* tables, NoiseMatrix& matrix) {
    const auto azimuthVectors = objectOf<IPropertySetArray>(tables, L"NoiseAzimuthVectors");
    if (!azimuthVectors) return E_FAIL;
    const auto& [left, right, top, bottom] = matrix.block;
    for (int32_t i = 0, count = countOfSets(azimuthVectors.get()); i < count; ++i) {
        const auto record = setAt(azimuthVectors.get(), i);
        const auto firstSample = longOf(record.get(), L"firstRangeSample"), lastSample = longOf(record.get(), L"lastRangeSample");
        const auto firstLine = longOf(record.get(), L"firstAzimuthLine"), lastLine = longOf(record.get(), L"lastAzimuthLine");
        if (!firstSample || !lastSample || !firstLine || !lastLine) return E_FAIL;
        // The overlap of block and vector, both with inclusive ends: columns 10 to 13 of a block
        // and samples 0 to 11 of a vector leave 10 to 11.
        const Window window{std::max(left, *firstSample), std::min(right, *lastSample),
                            std::max(top, *firstLine), std::min(bottom, *lastLine)};
        // Without a common pixel a first index exceeds its last one, and the vector adds no patch.
        if (window.firstColumn <= window.lastColumn && window.firstRow <= window.lastRow)
            RETURN_IF_FAILED(PopulateNoiseMatrixForTOPSGRD(record.get(), window, matrix));
    }
    return S_OK;
}

// Chooses the range vectors for one azimuth vector, cuts them down to those the window needs and
// appends the finished patch. The matrix gets no patch if a step fails.
HRESULT Sentinel1Calibrator::PopulateNoiseMatrixForTOPSGRD(IPropertySet* azimuthVector, const Window& window, NoiseMatrix& matrix) {
    const double start = matrix.TimeOfLine(longOf(azimuthVector, L"firstAzimuthLine").value_or(0));
    const double end = matrix.TimeOfLine(longOf(azimuthVector, L"lastAzimuthLine").value_or(0)), middle = (end + start) * 0.5;
    std::vector<const NoiseVector*> selectedVectors;
    const auto select = [&](double from, double to) {
        // Half a line allows for small differences between the time of a vector and the time
        // computed from a line number. The absolute value keeps the range from shrinking if the
        // interval is negative.
        const double tolerance = std::abs(matrix.lineInterval) / 2;  // vectors are on the first and the last line
        for (const NoiseVector& vector : matrix.vectors)
            if (from - tolerance <= vector.time && vector.time <= to + tolerance) selectedVectors.push_back(&vector);
    };
    select(start, end);
    if (selectedVectors.empty()) {  // uses only the nearest vector of the swath or, if it has none, of the image
        double swathStart = 0, swathEnd = 0;
        const BString swath(textOf(azimuthVector, L"swath").value_or(L""));
        // No such swath and unreadable bounds are treated alike: the search goes on over the whole
        // image.
        if (GetSwathStartEndTime(matrix, swath, &swathStart, &swathEnd) == S_OK) select(swathStart, swathEnd);
        if (selectedVectors.empty()) select(-INFINITY, INFINITY);
        if (selectedVectors.empty()) return E_FAIL;
        const auto distance = [&](const NoiseVector* vector) { return std::abs(middle - vector->time); };
        selectedVectors = std::vector(1, *std::ranges::min_element(selectedVectors, {}, distance));
    }

    NoisePatch patch{window};
    for (const NoiseVector* vector : selectedVectors) patch.lines.push_back(vector->line);
    if (selectedVectors.size() > 2) {  // only those around the window's rows are needed
        const int32_t first = std::max(positionBefore(patch.lines, window.firstRow), 0);
        const int32_t last = std::max(positionBefore(patch.lines, window.lastRow), first) + 1;
        // Both lists are cut alike, because the position of a line in patch.lines also locates its
        // levels in patch.range.
        selectedVectors = {selectedVectors.begin() + first, selectedVectors.begin() + last + 1};
        patch.lines = {patch.lines.begin() + first, patch.lines.begin() + last + 1};
    }
    for (const NoiseVector* vector : selectedVectors)
        RETURN_IF_FAILED(InterpolNoiseRangeVector(*vector, window.firstColumn, window.lastColumn, patch.range));
    RETURN_IF_FAILED(InterpolNoiseAzimuthVector(azimuthVector, window.firstRow, window.lastRow, patch.azimuth));
    matrix.patches.push_back(std::move(patch));
    return S_OK;
}

// The swath runs from the first line of its first bounds to the last line of its last: 0 to 9 and
// 10 to 19 give 0 to 19. The loop does not stop at a match, so a later entry of the same name
// replaces the times.
HRESULT Sentinel1Calibrator::GetSwathStartEndTime(const NoiseMatrix& matrix, const BString& swath, double* start, double* end) {
    HRESULT result = S_FALSE;  // no such swath
    for (int32_t i = 0, count = countOfSets(matrix.swaths.get()); i < count; ++i) {
        const auto entry = setAt(matrix.swaths.get(), i);
        const auto name = textOf(entry.get(), L"swath");
        if (!name || name->CompareNoCase(swath) != 0) continue;
        const auto bounds = objectOf<IPropertySetArray>(entry.get(), L"swathBoundsList");
        const auto first = longOf(setAt(bounds.get(), 0).get(), L"firstAzimuthLine");
        const auto last = longOf(setAt(bounds.get(), countOfSets(bounds.get()) - 1).get(), L"lastAzimuthLine");
        if (!first || !last) return E_FAIL;
        *start = matrix.TimeOfLine(*first);
        *end = matrix.TimeOfLine(*last);
        result = S_OK;
    }
    return result;
}

// Appends to levels rather than replacing them, so calls for several vectors put their rows of
// levels one after the other.
HRESULT Sentinel1Calibrator::InterpolNoiseRangeVector(const NoiseVector& vector, int32_t first, int32_t last, std::vector<double>& levels) {
    if (vector.pixels.size() < 2) return E_FAIL;
    Segment segment(vector.pixels, first);
    // A 64-bit counter lets the loop end even if last is the greatest int32_t.
    for (int64_t column = first; column <= last; ++column) {
        const int32_t i = segment.At(int32_t(column));
        const auto& [time, line, pixels, table] = vector;
        levels.push_back(interpol(pixels.at(i), pixels.at(i + 1), table.at(i), table.at(i + 1), int32_t(column)));
    }
    return S_OK;
}

HRESULT Sentinel1Calibrator::InterpolNoiseAzimuthVector(IPropertySet* azimuthVector, int32_t first, int32_t last,
                                                        std::vector<double>& factors) {
    const Longs lines(azimuthVector, L"line");
    const Doubles table(azimuthVector, L"noiseAzimuthLut");
    // One position gives no slope, so the first factor applies to all rows of the window.
    if (lines.size() < 2) {
        factors.insert(factors.end(), size_t(int64_t(last) - first + 1), table.at(0));
        return S_OK;
    }
    Segment segment(lines, first);
    for (int64_t row = first; row <= last; ++row) {
        const int32_t i = segment.At(int32_t(row));
        factors.push_back(interpol(lines.at(i), lines.at(i + 1), table.at(i), table.at(i + 1), int32_t(row)));
    }
    return S_OK;
}

// Fills the levels of one row from the given column on. Patches are written in order and not added
// up, so where windows overlap the later one counts.
HRESULT Sentinel1Calibrator::ComputeNoiseMatrix(const NoiseMatrix& matrix, int32_t row, int32_t column, std::span<double> levels) {
    std::ranges::fill(levels, 0.0);  // pixels that no vector covers keep their power
    for (const auto& [window, lines, range, azimuth] : matrix.patches) {
        const int32_t first = std::max(window.firstColumn, column), last = std::min(window.lastColumn, column + int32_t(levels.size()) - 1);
        if (row < window.firstRow || row > window.lastRow || first > last) continue;
        const size_t columns = size_t(window.lastColumn - window.firstColumn + 1), count = size_t(last - first + 1);
        const double factor = azimuth[size_t(row - window.firstRow)];
        double* noise = &levels[size_t(first - column)];
        const double* above = &range[size_t(first - window.firstColumn)];
        // A single range vector holds for all rows of the window, and just the azimuth factor
        // varies.
        if (lines.size() == 1) {
            multiply(noise, above, count, factor);
            continue;
        }
        const size_t i = size_t(std::max(positionBefore(lines, row), 0));
        const double weight = (double(row) - lines[i]) / (double(lines[i + 1]) - lines[i]);
        interpolateAndMultiply(noise, above + i * columns, above + (i + 1) * columns, count, weight, factor);
    }
    return S_OK;
}

}
