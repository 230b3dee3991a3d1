// Counts the valid pixels of one band for its statistics and histogram.
#pragma once
#include <utility>
#include <vector>
#include "objects/pixels/PixelPlane.h"

inline namespace tessarin {

constexpr double asStored(double value, rstPixelType type) {   // what a pixel of the type holds for it: -3.4e38 and 0.1 are no floats
    const float nearest = type == rstPixelF32 ? float(value) : 0;
    return type == rstPixelF32 && nearest - nearest == 0 ? nearest : value;
}

struct PixelSummary {
    double pixels = 0, minimum = 0, maximum = -1, mean = 0, deviation = -1;   // population deviation
    double firstCentre = 0, spacing = 1;                                      // of the bins
    std::vector<double> counts;
};

struct PixelMoments { double pixels = 0, mean = 0, squares = 0; };   // squares: sum of squared differences from the mean

// Pixels of 8 and 16 bits are counted in a table, one entry a value: a single pass gives everything. Wider ones need their range first and
// their bins in a second pass. Complex pixels count with their magnitude; NaN, infinity and ignored values do not count.
class PixelTally {
public:
    PixelTally(rstPixelType type, std::vector<double> ignoredValues);
    static bool isCountable(rstPixelType type);   // false for raw and packed types

    void add(const PixelPlane& plane);
    void merge(const PixelTally& other);   // of the same type and ignored values, in the same pass
    // Sums depend on the order of adding. Who counts blocks side by side takes the moments of each, and puts all back in order at the end.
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
    std::vector<uint64_t> table;   // 8 and 16 bits: by the value's bits
    std::vector<uint32_t> fresh;   // counts that are still to be added to the table, in several tables side by side
    size_t freshPixels = 0;
    double minimum, maximum;
    PixelMoments moments;
    bool isSecondPass = false;
    std::vector<uint64_t> bins;
};

}
