#pragma once
#include "sar/calibration/Sentinel1Tables.h"

inline namespace tessarin {

// A noise vector along a line of the image. Seconds.
struct Sentinel1Calibrator::NoiseVector {
    double time = 0;
    int32_t line = 0;
    records::Longs pixels;
    records::Doubles levels;
};

// Columns and rows of the image, the last ones included.
struct Sentinel1Calibrator::Window { int32_t firstColumn, lastColumn, firstRow, lastRow; };

// What one azimuth vector says of a block: a factor for each row of the window, and the range levels of its columns, vector after vector.
struct Sentinel1Calibrator::NoisePatch {
    Window window;
    std::vector<int32_t> lines = {};  // of the range vectors
    std::vector<double> range = {}, azimuth = {};
};

// The noise of a block, from which that of its rows is computed one by one.
struct Sentinel1Calibrator::NoiseMatrix {
    Window block;
    double firstLineTime = 0, lineInterval = 0;
    std::vector<NoiseVector> vectors = {};  // only those that can be interpolated
    ComPtr<IPropertySetArray> swaths = {};
    std::vector<NoisePatch> patches = {};

    double TimeOfLine(int32_t line) const { return line * lineInterval + firstLineTime; }
};

inline int32_t countOfSets(IPropertySetArray* sets) {
    int32_t count = 0;
    return sets && SUCCEEDED(sets->get_Count(&count)) ? count : 0;
}

inline ComPtr<IPropertySet> setAt(IPropertySetArray* sets, int32_t index) {  // empty outside the list
    ComPtr<IPropertySet> set;
    if (sets) sets->get_Element(index, &set);
    return set;
}

}
