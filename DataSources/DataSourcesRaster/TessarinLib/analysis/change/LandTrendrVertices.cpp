/*
 * Turns a yearly series into a short list of turning points. Desawtooth flattens spikes in place;
 * FindVertices then starts from the two ends and keeps splitting the segment that fits its own
 * line worst, and VetVerts3 drops the flattest turns until few enough are left. Residuals from a
 * fitted line decide where to split, angles decide what to drop. A vertex belongs to both segments
 * that meet there, so point counts include both ends.
 */
#include "analysis/change/LandTrendrVertices.h"
#include <algorithm>
#include <cmath>
#include "analysis/change/lines.h"

inline namespace tessarin {

namespace RasterUtil {

namespace {

double largestOf(const double* y, size_t count) {
    double largest = 0;
    for (size_t i = 0; i < count; ++i) largest = std::max(largest, std::abs(y[i]));
    return largest;
}

// Distances from the fitted line; mere rounding errors are treated as 0.
struct Residuals {
    // The arrays are borrowed and must outlive this object. `rounding` grows with the values: if
    // the largest is 1000, a residual up to 0.000001 counts as 0. Otherwise a straight segment
    // could keep a tiny score, and FindVertices would go on splitting it.
    const double *x, *y;
    const change::Line line;
    const double rounding;
    Residuals(const double* x, const double* y, size_t count)
        : x(x), y(y), line(change::leastSquares(x, y, count)), rounding(1e-9 * largestOf(y, count)) {}
    double operator()(size_t i) const {
        const double residual = std::abs(line.at(x[i]) - y[i]);
        return residual <= rounding ? 0 : residual;
    }
};

double score(const double* x, const double* y, size_t count) {
    if (count < 3) return 0;
    const Residuals residual(x, y, count);
    double sum = 0;
    for (size_t i = 0; i < count; ++i) sum += residual(i) * residual(i);
    return sum / double(count);
}

// The point at which a segment is farthest from its line; 0 if it need not be split. A split must not leave one year of recovery at an end
// of the series, or anywhere with preventOneYearRecovery.
size_t splitPoint(const double* x, const double* y, size_t count, bool isFirst, bool isLast, double recovery, bool preventOneYearRecovery) {
    if (count < 3) return 0;
    const Residuals residual(x, y, count);
    // Equal values count as recovery too. With recovery 1 and 5, 7, 9, 4 as the first segment, the
    // rise from 5 to 7 rules out index 1, while the fall from 9 to 4 leaves index 2 open.
    const bool skipsSecond = (isFirst || preventOneYearRecovery) && (y[1] - y[0]) * recovery >= 0;
    const bool skipsLastButOne = (isLast || preventOneYearRecovery) && (y[count - 1] - y[count - 2]) * recovery >= 0;
    size_t split = 0;
    double largest = 0;
    for (size_t i = 1; i + 1 < count; ++i) {
        if ((i == 1 && skipsSecond) || (i == count - 2 && skipsLastButOne)) continue;
        if (const double distance = residual(i); distance > largest) largest = distance, split = i;
    }
    return split;
}

bool angleScore(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices, size_t k, double range,
                double recovery, double& score) {
    const size_t left = size_t(vertices[k - 1]), middle = size_t(vertices[k]), right = size_t(vertices[k + 1]);
    const double dx1 = x[middle] - x[left], dx2 = x[right] - x[middle], drop = y[right] - y[middle];
    if (dx1 == 0 || dx2 == 0) return false;
    // The difference of the two slope angles, raised if the values then move against recovery.
    // With recovery 1, a fall by half the range doubles the score and a fall by the whole range
    // triples it, so VetVerts3 keeps such a vertex longer.
    score = std::abs(std::atan((y[middle] - y[left]) / dx1) - std::atan(drop / dx2)) * (1 + std::max(0.0, -2 * recovery * drop / range));
    return true;
}
}

HRESULT FindCorrection(const std::vector<double>& y, std::vector<double>& proportions, std::vector<double>& corrections, double) {
    if (y.size() < 2) return E_FAIL;
    if (proportions.size() < y.size() || corrections.size() < y.size()) return E_INVALIDARG;
    for (size_t i = 1; i + 1 < y.size(); ++i) {
        const double difference = std::abs(y[i - 1] - y[i + 1]);
        const double height = std::max(std::abs(y[i] - y[i - 1]), std::abs(y[i] - y[i + 1]));
        // Values 10, 50, 12 give a difference of 2 and a height of 40, so a proportion of 0.95 and
        // a correction of (11 - 50) * 0.95 = -37.05. An even ramp such as 1, 2, 3 gives 1 - 2 / 1
        // = -1.
        proportions[i] = 1 - difference / (height == 0 ? difference : height);
        corrections[i] = ((y[i - 1] + y[i + 1]) / 2 - y[i]) * proportions[i];
    }
    return S_OK;
}

HRESULT Desawtooth(std::vector<double>& y, double spikeThreshold) {
    if (!(spikeThreshold < 1)) return S_OK;
    std::vector<double> proportions(y.size()), corrections(y.size());
    // One value changes per pass, since its correction alters the sharpness of its neighbours.
    // Reaching the limit is no error: the series stays as it is by then.
    for (int32_t pass = 0; pass < 101; ++pass) {
        RETURN_IF_FAILED(FindCorrection(y, proportions, corrections, 0));
        // The entries of the two ends remain 0, so without any spike the first entry wins and its
        // correction of 0 changes nothing. Starting from that 0 also passes over the NaN that
        // three equal values give.
        const size_t sharpest = size_t(std::max_element(proportions.begin(), proportions.end(), [](double a, double b) { return a < b; }) -
                                       proportions.begin());
        y[sharpest] += corrections[sharpest];  // also the last correction, although its spike is within the threshold
        if (!(proportions[sharpest] > spikeThreshold)) break;
    }
    return S_OK;
}

HRESULT ScoreSegments(const std::vector<double>& x, const std::vector<double>& y, std::vector<double>& scores,
                      const std::vector<int32_t>& vertices, int32_t vertexCount) {
    if (x.size() != y.size() || vertexCount < 0 || size_t(vertexCount) != vertices.size()) return E_FAIL;
    if (scores.size() + 1 < vertices.size() || !change::areVertices(vertices, x.size())) return E_INVALIDARG;
    for (size_t k = 0; k + 1 < vertices.size(); ++k) {
        const size_t first = size_t(vertices[k]);
        scores[k] = score(&x[first], &y[first], size_t(vertices[k + 1]) - first + 1);
    }
    return S_OK;
}

HRESULT SplitSeries(const std::vector<double>& x, const std::vector<double>& y, bool isFirst, bool isLast, int32_t& split, bool& found,
                    double recovery, int16_t preventOneYearRecovery) {
    if (x.empty() || x.size() != y.size()) return E_FAIL;
    if (x.size() == 1) return E_INVALIDARG;
    split = int32_t(splitPoint(x.data(), y.data(), x.size(), isFirst, isLast, recovery, preventOneYearRecovery != 0));
    // Index 0 cannot be a split, so it stands for none. Two points therefore succeed with `found`
    // false.
    found = split > 0;
    return S_OK;
}

HRESULT FindVertices(const std::vector<double>& x, const std::vector<double>& y, std::vector<int32_t>& vertices, int32_t maxVertices,
                     int32_t vertexCountOvershoot, double recovery, int16_t preventOneYearRecovery) {
    if (x.empty() || x.size() != y.size()) return E_FAIL;
    const int32_t last = int32_t(x.size()) - 1;
    // Capped at two less than the number of years: ten years with maxVertices 7 and an overshoot
    // of 3 give min(10, 8) = 8. Up to four years, the loop below does not run and the ends are the
    // result.
    const int64_t targetCount = std::min<int64_t>(int64_t(maxVertices) + vertexCountOvershoot, last - 1);
    vertices.assign({0});
    if (last > 0) vertices.push_back(last);
    const auto scoreOf = [&](size_t k) {
        const size_t first = size_t(vertices[k]);
        return score(&x[first], &y[first], size_t(vertices[k + 1]) - first + 1);
    };
    std::vector<double> scores(1, last > 0 ? scoreOf(0) : 0);
    while (int64_t(vertices.size()) < targetCount) {
        std::vector<double> openScores = scores;  // 0 for segments found to have no split point
        for (int32_t attempt = 1;; ++attempt) {
            const size_t worst = size_t(std::max_element(openScores.begin(), openScores.end()) - openScores.begin());
            // No open segment has an error left. Ending with fewer vertices than the target is a
            // success.
            if (openScores[worst] == 0) return S_OK;
            const size_t first = size_t(vertices[worst]), count = size_t(vertices[worst + 1]) - first + 1;
            const size_t split =
                splitPoint(&x[first], &y[first], count, worst == 0, worst + 1 == openScores.size(), recovery, preventOneYearRecovery != 0);
            if (attempt > 100) return E_FAIL;
            if (split == 0) { openScores[worst] = 0; continue; }
            // `split` counts from the start of the segment: in one from 4 to 12, a split of 3 adds
            // vertex 7. The insertion must come first, since scoreOf reads the ends of both halves
            // from `vertices`.
            vertices.insert(vertices.begin() + ptrdiff_t(worst) + 1, int32_t(first + split));
            scores[worst] = scoreOf(worst);
            scores.insert(scores.begin() + ptrdiff_t(worst) + 1, scoreOf(worst + 1));
            break;
        }
        if (vertices.size() > 102) return E_FAIL;
    }
    return S_OK;
}

HRESULT AngleDiff(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices,
                  std::vector<double>& scores, double range, int32_t vertex, double recovery) {
    if (x.size() != y.size()) return E_FAIL;
    if (!change::areVertices(vertices, x.size())) return E_INVALIDARG;
    // The two modes index `scores` differently: a single vertex k writes to scores[k] in a list
    // sized by the caller, whereas the full run rebuilds the list with vertex k at k - 1.
    if (vertex >= 0) {
        const size_t k = size_t(vertex);
        if (k < 1 || k + 1 >= vertices.size() || k >= scores.size()) return E_INVALIDARG;
        return angleScore(x, y, vertices, k, range, recovery, scores[k]) ? S_OK : E_FAIL;
    }
    scores.clear();
    for (size_t k = 1; k + 1 < vertices.size(); ++k) {
        scores.push_back(0);
        if (!angleScore(x, y, vertices, k, range, recovery, scores.back())) return E_FAIL;
    }
    return S_OK;
}

HRESULT VetVerts3(const std::vector<double>& x, const std::vector<double>& y, std::vector<int32_t>& vertices, int32_t maxVertices,
                  double recovery) {
    if (x.size() != y.size()) return E_FAIL;
    int64_t excess = int64_t(vertices.size()) - maxVertices;
    if (vertices.size() <= 3 || excess <= 0) return S_OK;
    const auto [lowest, highest] = std::minmax_element(y.begin(), y.end());
    const auto keepEnds = [&] { vertices.assign({0, int32_t(vertices.back())}); return S_OK; };
    if (x.empty() || *highest == *lowest) return keepEnds();
    const auto [earliest, latest] = std::minmax_element(x.begin(), x.end());
    const double span = *latest - *earliest;  // angles are computed with values scaled to the time span
    std::vector<double> scaledY(y.size()), scores;
    // Otherwise the angles would depend on the unit of the values. With values from 200 to 600
    // over 3650 days, 300 becomes 912.5.
    for (size_t i = 0; i < y.size(); ++i) scaledY[i] = (y[i] - *lowest) / (*highest - *lowest) * span;
    RETURN_IF_FAILED(AngleDiff(x, scaledY, vertices, scores, span, -1, recovery));
    if (*std::max_element(scores.begin(), scores.end()) == 0) return keepEnds();
    for (; excess > 0 && !scores.empty(); --excess) {
        // scores[0] belongs to vertex 1, hence the + 1; the ends have no score and so remain. A
        // removal changes the angles at its neighbours, so the scores are computed again before
        // the next one.
        vertices.erase(vertices.begin() + 1 + (std::min_element(scores.begin(), scores.end()) - scores.begin()));
        RETURN_IF_FAILED(AngleDiff(x, scaledY, vertices, scores, span, -1, recovery));
    }
    return S_OK;
}
}

}
