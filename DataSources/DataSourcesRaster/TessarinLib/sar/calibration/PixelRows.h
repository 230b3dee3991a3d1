// The pixels of one plane on their way through a calibration: read as power, changed, and written in the type of the output.
#pragma once
#include <algorithm>
#include <cstdint>
#include "pixelops/MaskBits.h"
#include "platform.h"
#include "sar/calibration/RadarCalibrator.h"

inline namespace tessarin {

// Rounds towards zero. What does not fit, or is no number, becomes the most negative one.
template <class Integer> constexpr Integer truncated(double value) {
    constexpr double low = double(std::numeric_limits<Integer>::min());
    if constexpr (sizeof(Integer) == 4) return Integer(value > low - 1 && value < -low ? value : low);
    else return Integer(value >= low && value < -low ? value : low);
}

constexpr double leastPower = 0.00001;  // in place of a negative result

class TESSARIN_API PixelRows {
public:
    // False when no kernel reads the source type or writes the type of the output; complex pixels are written by none.
    bool Open(const void* sourcePixels, rstPixelType sourceType, int32_t unit, const PixelPlane& output);

    bool HasValid(int32_t row) const { return MaskBits::any(mask, size_t(row) * size_t(columns), size_t(columns)); }

    static constexpr int32_t partLength = 1024;  // pixels at a time, which stay in the nearest cache

    // change(first column, count, values) turns the powers of some pixels of the row into results. Only valid pixels are written.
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
