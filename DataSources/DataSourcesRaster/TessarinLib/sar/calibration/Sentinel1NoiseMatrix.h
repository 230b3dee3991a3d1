#pragma once
#include "sar/calibration/Sentinel1Tables.h"

inline namespace tessarin {

// A noise vector along a line of the image. Its time is in seconds.
struct Sentinel1Calibrator::NoiseVector {
    double time = 0;
    int32_t line = 0;
    records::Longs pixels;
    records::Doubles levels;
};

// Columns and rows of the image, the last ones included.
struct Sentinel1Calibrator::Window { int32_t firstColumn, lastColumn, firstRow, lastRow; };

// The noise of the part of a block that one azimuth vector covers. `azimuth` contains a factor for each row of the window, `range` the
// levels of all its columns, one range vector after the other.
struct Sentinel1Calibrator::NoisePatch {
    Window window;
    std::vector<int32_t> lines = {};  // of the range vectors
    std::vector<double> range = {}, azimuth = {};
};

// Data of a block from which the noise of its rows is computed.
struct Sentinel1Calibrator::NoiseMatrix {
    Window block;
    double firstLineTime = 0, lineInterval = 0;
    std::vector<NoiseVector> vectors = {};  // only those with a line, a time and at least two pixels
    ComPtr<IPropertySetArray> swaths = {};
    std::vector<NoisePatch> patches = {};

    double TimeOfLine(int32_t line) const { return line * lineInterval + firstLineTime; }
};

inline int32_t countOfSets(IPropertySetArray* sets) {
    int32_t count = 0;
    return sets && SUCCEEDED(sets->get_Count(&count)) ? count : 0;
}

inline ComPtr<IPropertySet> setAt(IPropertySetArray* sets, int32_t index) {  // null if there is none
    ComPtr<IPropertySet> set;
    if (sets) sets->get_Element(index, &set);
    return set;
}

}
