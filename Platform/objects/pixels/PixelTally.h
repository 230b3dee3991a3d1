// Counts the valid pixels of one band for its statistics and histogram.
#pragma once
#include <utility>
#include <vector>
#include "objects/pixels/PixelPlane.h"

inline namespace tessarin {

constexpr double asStored(double value, rstPixelType type) {   // the value that a pixel of this type stores: F32 rounds 0.1 and -3.4e38
    const float nearest = type == rstPixelF32 ? float(value) : 0;
    return type == rstPixelF32 && nearest - nearest == 0 ? nearest : value;
}

struct PixelSummary {
    double pixels = 0, minimum = 0, maximum = -1, mean = 0, deviation = -1;   // population standard deviation
    double firstCentre = 0, spacing = 1;                                      // of the bins: centre of the first, and width
    std::vector<double> counts;
};

struct PixelMoments { double pixels = 0, mean = 0, squares = 0; };   // squares: sum of squared differences from the mean

// Pixels of 8 and 16 bits are counted in a table with one entry per value, in a single pass. Wider pixels need a first pass for their
// range, and a second one for the bins. Complex pixels are counted by their magnitude; NaN, infinity and ignored values are skipped.
class PixelTally {
public:
    PixelTally(rstPixelType type, std::vector<double> ignoredValues);
    static bool isCountable(rstPixelType type);   // false for raw and packed types

    void add(const PixelPlane& plane);
    void merge(const PixelTally& other);   // other: with the same type and ignored values, and in the same pass
    // Floating-point sums depend on the order of addition. Callers that count blocks in parallel take the moments after each block, and add
    // them in the order of the blocks at the end of the first pass.
    PixelMoments takeMoments() { return std::exchange(moments, {}); }
    void addMoments(const PixelMoments& other);
    bool needsSecondPass();                // call it after each pass; true: add the same pixels again
    PixelSummary summary();

private:
    template <class T> void countValues(const T* pixels, const uint8_t* mask, size_t count);
    template <class T> void measureValues(const T* pixels, const uint8_t* mask, size_t count);
    void measure(const double* values, size_t count);
    void bin(const double* values, size_t count);
    PixelSummary tableSummary() const;
    void flush();
    double spacing() const;

    rstPixelType type;
    std::vector<double> ignored;
    std::vector<uint64_t> table;   // 8 and 16 bits: indexed by the value's bits
    std::vector<uint32_t> newCounts;   // counts not yet added to `table`, in several partial tables
    size_t newPixels = 0;
    double minimum, maximum;
    PixelMoments moments;
    bool isSecondPass = false;
    std::vector<uint64_t> bins;
};

}
