#pragma once
#include <memory>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Converts the pixels of one band to classes or display levels, and marks those that are NoData and those that differ from a background
// value. An Init method selects the mapping; Classify then processes any number of blocks. Copies share their tables.
//
// Every Init returns 0, or -1 if the mapping does not support the pixel type. noData and background may be null, and are ignored if pixels
// cannot have these values. Classes are numbers up to 0x3FFF; -1 means NoData.
class TESSARIN_API ClassifyPixelRect {
public:
    int32_t Init(rstPixelType type, double* noData, double* background);  // Classify fills only the masks
    // For pixels of up to 16 bits. table: one entry per bit pattern of a pixel.
    int32_t Init(uint16_t* table, int32_t count, rstPixelType type, double* noData, double* background);
    // Stretches the values from stretchMin to stretchMax to the levels 0 to 255.
    int32_t Init(double dataMin, double dataMax, double stretchMin, double stretchMax, rstPixelType type, double* noData,
                 double* background);
    // Uses the table for pixels of up to 16 bits, the stretch for wider ones. Takes ownership of the caller's reference to the table.
    int32_t Init(ILongArray* table, double dataMin, double dataMax, double stretchMin, double stretchMax, rstPixelType type, double* noData,
                 double* background);

    // classes: boundCount + 1 classes for the values below, between and above the bounds. A value equal to an inner bound gets the class
    // below it, one equal to the first or last bound the class above it. In the caller's array, the inner bounds are increased by one unit
    // in the last place.
    int32_t Init(double* bounds, int32_t boundCount, int32_t* classes, rstPixelType type, double* noData, double* background);

    // Maps single values: element i of the arrays is for pixels with the value keys[i], or i if keys is null. Their class is that of the
    // range that contains fieldValues[i]; without fieldValues, it is classes[i]; without classes, it is i. fieldValues requires bounds, and
    // bounds requires classes.
    int32_t Init(double* bounds, int32_t boundCount, int32_t* classes, rstPixelType type, double* keys, double* fieldValues, int32_t count,
                 double* noData);

    // Writes the low byte of the filter's result for each pixel. The bits of noDataMask then mark pixels that differ from noData.
    int32_t Init(rstPixelType type, IPixelFilter* filter, double* noData, double* background);
    int32_t Init(rstPixelType type, IPixelFilter* filter, int32_t unused, double* noData, double* background);
    int32_t Init_fit_to_16bit(double minimum, double maximum, rstPixelType type);  // maps values to 0 to 65535

    // Pixel (row, column) of in, whose rows are pitch pixels long, is written to byte (row * pitch + column) * outStep of out. Mask rows
    // occupy whole 32-bit words; bits are only set, so clear the masks before. Either mask may be null.
    void Classify(uint8_t* out, uint8_t* noDataMask, uint8_t* backgroundMask, const void* in, int32_t columns, int32_t rows, int32_t pitch,
                  int32_t outStep) const;

    void PutMinMax(double dataMin, double dataMax, double stretchMin, double stretchMax);  // a new stretch for pixels of more than 16 bits
    // Returns the values that are mapped to 0 and 65535; direct: -1 if values are mapped without scaling, otherwise 0.
    void Get_16bit_min_max(double& minimum, double& maximum, int16_t& direct) const;
    int32_t IsNoDataPresent() const;
    int32_t IsBkValuePresent() const { return marks.hasBackground; }
    rstPixelType GetRequiredPixelType() const { return pixelType; }

    struct Kernel;  // one mapping with its tables
    struct Marks {  // values converted to the pixel type
        bool hasNoData = false, hasBackground = false;
        double noData = 0, background = 0;
    };

private:
    bool putMarks(rstPixelType type, const double* noData, const double* background, bool dropEqual);
    void prepareRanges(double* bounds, int32_t boundCount, const int32_t* classes, rstPixelType type);
    int32_t classOf(double value) const;
    int32_t initStretch(rstPixelType type, const double* noData, const double* background);

    std::shared_ptr<const Kernel> kernel;
    rstPixelType pixelType = rstPixelUnknown;
    double dataMin = 0, dataMax = 0, stretchMin = 0, stretchMax = 0;
    Marks marks;
    std::vector<double> rangeStarts;   // range j ends before start j + 1
    std::vector<int32_t> rangeClasses;
    double fitMin = 0, fitMax = 0, fitScale = 1, fitOffset = 0;
    uint32_t fitFlip = 0;
    bool fitDirect = false;
};

}
