/*
 * Computes how water leaves a cell, from the drops and distances to its eight neighbours.
 * FlowPartitionHelper turns both forms of input into slopes, which share raises to a power and
 * scales to a total of 200. ComputeDinfinity instead looks for the steepest direction on eight
 * triangular facets, and CanFlow and FlowProportion split an angle of that kind between two
 * adjacent neighbours. Cells without descent fall back on their stored direction code, decoded by
 * FlowDirectionIndex.
 */
#include "pixelops/flow.h"
#include <cmath>

inline namespace tessarin {

namespace {

constexpr double diagonal = 2.82842712474619;  // the distance that is stored as 3, and the largest one that is used
constexpr double slopePerDrop = 0.02;
constexpr double pi = 3.14159, quarterPi = 0.7853975;  // the precision with which stored directions were computed
constexpr double weights[] = {0.5, 0.35355};  // cardinal, diagonal

constexpr uint8_t directions[256] = {
    0, 1, 2, 1, 4, 4, 4, 2, 8, 8, 8, 2, 4, 4, 4, 4,
    16, 1, 2, 1, 16, 4, 4, 2, 16, 16, 8, 2, 8, 8, 4, 4,
    32, 32, 32, 1, 32, 4, 4, 2, 8, 32, 8, 1, 8, 4, 4, 4,
    16, 16, 16, 16, 16, 16, 16, 2, 16, 16, 16, 16, 16, 8, 8, 4,
    64, 64, 2, 1, 64, 1, 4, 2, 8, 1, 2, 1, 4, 4, 4, 2,
    16, 64, 64, 1, 16, 16, 4, 2, 16, 16, 16, 16, 8, 8, 8, 4,
    64, 64, 64, 1, 64, 64, 64, 2, 32, 64, 64, 64, 4, 4, 4, 4,
    32, 32, 32, 32, 16, 32, 32, 32, 16, 32, 32, 32, 16, 16, 16, 8,
    128, 1, 128, 1, 128, 1, 2, 1, 8, 1, 2, 1, 4, 4, 4, 2,
    128, 1, 2, 1, 4, 1, 4, 2, 16, 16, 16, 1, 8, 8, 8, 4,
    32, 128, 128, 1, 32, 1, 4, 1, 32, 1, 32, 1, 4, 4, 4, 2,
    32, 128, 16, 1, 16, 1, 4, 2, 16, 16, 16, 16, 16, 8, 8, 4,
    64, 128, 128, 1, 64, 128, 2, 1, 64, 128, 64, 128, 64, 128, 4, 1,
    64, 128, 64, 128, 64, 128, 64, 1, 16, 128, 64, 128, 8, 128, 8, 2,
    64, 64, 64, 128, 64, 128, 64, 1, 64, 128, 64, 128, 64, 128, 4, 1,
    64, 64, 64, 64, 32, 64, 32, 128, 32, 64, 32, 64, 16, 32, 16, 64,
};

// Distances are whole numbers, so those up to 2 pass the first test, while 3 counts only if the
// caller replaces it by the true diagonal.
bool hasDescent(const uint16_t* neighbourhood, bool replaceDiagonal) {
    for (int k = 0; k < 8; ++k) {
        const uint16_t distance = neighbourhood[2 * k + 1];
        if (neighbourhood[2 * k] != 0 && (distance <= diagonal || (replaceDiagonal && distance == 3))) return true;
    }
    return false;
}

// Converts slopes to shares of the flow, in units of 1/200; false if no neighbour gets any.
bool share(const FlowPartitionHelper& helper, const double (&slopes)[8], uint8_t* shares) {
    // Slopes 1, 0.5 and 0.2 to the first three neighbours with exponent 1.1 give parts 0.5, 0.165
    // and 0.085, which become shares 133, 44 and 23 of 200.
    double parts[8], sum = 0;
    for (int k = 0; k < 8; ++k) sum += parts[k] = std::pow(slopes[k], helper.Partition(slopes[k])) * weights[k % 2];
    // Written this way, the test also refuses a sum that is not a number; the shares are then left
    // untouched.
    if (!(sum > 0)) return false;
    for (int k = 0; k < 8; ++k) {
        const double part = parts[k] * 200 / sum;
        shares[k] = part < 255 ? uint8_t(part + 0.5) : 255;
    }
    return true;
}

}

FlowPartitionHelper::FlowPartitionHelper(norvFlowPartitionType type) : type(type) {}

double FlowPartitionHelper::Partition(double slope) const {
    if (type == norvFlowMinimumExponent) return minimumExponent;
    // The exponent grows linearly from 1.1 for level ground to 10 for slopes of 1 and more; slope
    // 0.5 gives 5.55.
    return type == norvFlowSlopeExponent ? minimumExponent + (maximumExponent - minimumExponent) * std::min(slope, 1.0) : 0;
}

int32_t FlowPartitionHelper::ComputePartitions(const uint16_t* neighbourhood, uint8_t* shares) const {
    // Cleared first because share writes nothing if no neighbour gets a part.
    std::fill_n(shares, 8, uint8_t(0));
    if (!hasDescent(neighbourhood, true)) {
        // Without descent the whole flow follows the cell's own direction; an invalid code leaves
        // all shares at 0.
        if (const int32_t k = FlowDirectionIndex(neighbourhood[16]); k >= 0) shares[k] = 200;
        return 0;
    }
    double slopes[8];
    for (int k = 0; k < 8; ++k) {
        const double distance = neighbourhood[2 * k + 1] == 3 ? diagonal : neighbourhood[2 * k + 1];
        slopes[k] = distance > 0 ? neighbourhood[2 * k] * slopePerDrop / distance : 0;
    }
    share(*this, slopes, shares);
    return 0;
}

int32_t FlowPartitionHelper::ComputePartitions(const uint8_t* drops, uint8_t* shares) const {
    double slopes[8];
    // A drop of at most 255 over 200 gives slopes up to 0.0255, so the slope-dependent exponent
    // stays below 1.33 here.
    for (int k = 0; k < 8; ++k) slopes[k] = drops[k] * slopePerDrop / 200.0;
    share(*this, slopes, shares);
    return 0;
}

float ComputeDinfinity(const uint16_t* neighbourhood, norvFlowDirectionType type) {
    if (!hasDescent(neighbourhood, false)) {
        const int32_t k = FlowDirectionIndex(neighbourhood[16]);
        // Neighbours count clockwise but angles counter-clockwise: k = 1, southeast, gives 7 * 45
        // = 315.
        if (type == norvFlowAngle) return k < 0 ? -1.0f : float((8 - k) % 8 * 45);
        return k < 0 || neighbourhood[2 * k + 1] == 0 ? 0.0f : float(neighbourhood[2 * k]) * 0.02f / float(neighbourhood[2 * k + 1]);
    }
    // Facet i lies between cardinals[i] and diagonals[i], beginning with east and southeast and
    // going clockwise.
    constexpr int cardinals[] = {0, 2, 2, 4, 4, 6, 6, 0}, diagonals[] = {1, 1, 3, 3, 5, 5, 7, 7};
    double bestSlope = -1, bestAngle = 0;
    int bestFacet = 0;
    for (int facet = 0; facet < 8; ++facet) {
        const double distance = neighbourhood[2 * cardinals[facet] + 1];
        if (distance == 0) continue;
        const double along = neighbourhood[2 * cardinals[facet]] * slopePerDrop / distance;
        // The drop from the cardinal to the diagonal neighbour also runs over one cell width, so
        // both slopes are divided by the cardinal distance.
        const double across = neighbourhood[2 * diagonals[facet]] * slopePerDrop / distance, sideSlope = across - along;
        double angle = quarterPi, slope = across * 0.7071067811865476;  // straight to the diagonal neighbour
        if (std::abs(along) >= 1e-6) {
            const double facetAngle = std::atan(sideSlope / along);
            // If the steepest direction leaves the facet, it is moved to the nearer edge: the
            // cardinal one here, or the diagonal one set above for angles over 45 degrees.
            if (!(facetAngle >= 1e-6)) angle = 0, slope = along;
            else if (facetAngle <= quarterPi) angle = facetAngle, slope = std::sqrt(along * along + sideSlope * sideSlope);
        }
        if (slope < bestSlope) continue;  // the last of equal ones is used
        bestSlope = slope;
        bestAngle = angle;
        bestFacet = facet;
    }
    if (type != norvFlowAngle) return type == norvFlowSlope ? float(bestSlope) : 0.0f;
    // The facet's angle is measured from its cardinal edge, so it is added to or subtracted from a
    // multiple of 90 degrees. Facet 0 has index 7 and 4 quarter turns: 26.565 degrees become 360 -
    // 26.565 = 333.435.
    const int index = 7 - bestFacet, quarterTurns = (index + 1) / 2;
    const double sign = index % 2 ? -1 : 1;
    const float degrees = float((sign * bestAngle + quarterTurns * pi * 0.5) * 180.0 / pi);
    return degrees >= 360 ? degrees - 360 : degrees;
}

bool CanFlow(float angle, int32_t neighbour) {
    if (!(angle >= 0)) return false;
    const float steps = angle / 45;
    // At 22.5 degrees there are 0.5 steps; rounding down gives neighbour 8 mod 8 = 0, rounding up
    // gives 7. A multiple of 45 gives the same neighbour twice.
    return neighbour == std::fmod(8 - std::floor(steps), 8.0f) || neighbour == std::fmod(8 - std::ceil(steps), 8.0f);
}

float FlowProportion(float angle, int32_t neighbour) {
    if (!CanFlow(angle, neighbour)) return 0;
    // Doubling the angle stretches the 45 degrees between two neighbours to 90, so the squares of
    // cosine and sine add up to 1.
    const float twice = 2 * angle * 0.017453292f, part = neighbour % 2 ? std::sin(twice) : std::cos(twice);
    return part * part;
}

double DropU(const uint16_t* values, int32_t r, int32_t c) { return values[2 * (c + 9 * r) + 1]; }
double DropV(const uint16_t* values, int32_t r, int32_t c) { return values[2 * (c + 9 * r)]; }
double Drop(const uint16_t* values, int32_t r, int32_t c) { return DropV(values, r, c) / DropU(values, r, c); }

// The range is tested first because __builtin_ctz is undefined for 0. A code with several bits,
// such as 3, gives -1; 4 gives 2.
int32_t FlowDirectionIndex(int32_t code) { return code >= 1 && code <= 128 && (code & (code - 1)) == 0 ? __builtin_ctz(code) : -1; }

const uint8_t* FlowDirectionLUT() { return directions; }

}
