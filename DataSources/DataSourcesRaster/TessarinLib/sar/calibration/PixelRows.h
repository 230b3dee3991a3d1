// The pixels of one plane during a calibration: read as power, changed, and written in the type of the output.
#pragma once
#include <algorithm>
#include <cstdint>
#include "pixelops/MaskBits.h"
#include "platform.h"
#include "sar/calibration/RadarCalibrator.h"

inline namespace tessarin {

// Rounds towards zero. NaN and values out of range give the minimum of the type.
template <class Integer> constexpr Integer truncated(double value) {
    constexpr double low = double(std::numeric_limits<Integer>::min());
    if constexpr (sizeof(Integer) == 4) return Integer(value > low - 1 && value < -low ? value : low);
    else return Integer(value >= low && value < -low ? value : low);
}

constexpr double minPower = 0.00001;  // replaces negative results

class TESSARIN_API PixelRows {
public:
    // False if the pixel type of the source or the output is not supported. Complex output is never supported.
    bool Open(const void* sourcePixels, rstPixelType sourceType, int32_t unit, const PixelPlane& output);

    bool HasValid(int32_t row) const { return MaskBits::any(mask, size_t(row) * size_t(columns), size_t(columns)); }

    static constexpr int32_t partLength = 1024;  // pixels at a time, few enough for the L1 cache

    // Calls change(first column, count, values) for parts of a row, to convert the powers in `values` to results. Writes only valid pixels.
    template <class Change> void Process(int32_t row, Change&& change) const {
        alignas(64) double values[partLength];
        for (int32_t column = 0; column < columns; column += partLength) {
            const size_t count = size_t(std::min(partLength, columns - column)), first = size_t(row) * size_t(columns) + size_t(column);
            if (!MaskBits::any(mask, first, count)) continue;
            read(source, first, count, values);
            change(column, count, values);
            WriteValid(values, first, count);
        }
    }

    int32_t columns = 0, rows = 0;
    bool isComplex = false;  // the power is I² + Q², whatever the unit

private:
    void WriteValid(const double* values, size_t first, size_t count) const;

    const void* source = nullptr;
    void* target = nullptr;
    const uint8_t* mask = nullptr;
    void (*read)(const void* source, size_t first, size_t count, double* powers) = nullptr;
    void (*write)(const double* values, size_t count, void* target, size_t first) = nullptr;
};

}
