#pragma once
#include <memory>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Turns the pixels of one band into classes or display levels, and tells which are NoData and which differ from a background value. One
// Init chooses the mapping; Classify then takes any number of blocks. Copies share their tables.
//
// Every Init answers 0, or -1 when the mapping does not suit the pixel type. noData and background may be null, and count only where pixels
// can have them. Classes are numbers up to 0x3FFF, -1 stands for NoData.
class TESSARIN_API ClassifyPixelRect {
public:
    int32_t Init(rstPixelType type, double* noData, double* background);  // masks only
    // The table has an entry for each bit pattern of the pixels, which have 16 bits at most.
    int32_t Init(uint16_t* table, int32_t count, rstPixelType type, double* noData, double* background);
    // Spreads the values from stretchMin to stretchMax over the levels 0 to 255.
    int32_t Init(double dataMin, double dataMax, double stretchMin, double stretchMax, rstPixelType type, double* noData,
                 double* background);
    // The table where pixels have up to 16 bits, the stretch where they have more. Takes over the caller's reference to the table.
    int32_t Init(ILongArray* table, double dataMin, double dataMax, double stretchMin, double stretchMax, rstPixelType type, double* noData,
                 double* background);

    // boundCount + 1 classes for the values between the bounds. A value on an inner bound has the class below, one on the first or the last
    // bound that above. The inner ones are moved up by one unit in the last place, also in the array that was given.
    int32_t Init(double* bounds, int32_t boundCount, int32_t* classes, rstPixelType type, double* noData, double* background);

    // Single values: element i stands for the pixel keys[i], or i without keys. Its class is that of fieldValues[i] among the bounds, else
    // classes[i], else i. Any of the arrays may be null, but bounds need classes, and fieldValues bounds.
    int32_t Init(double* bounds, int32_t boundCount, int32_t* classes, rstPixelType type, double* keys, double* fieldValues, int32_t count,
                 double* noData);

    // Writes the low byte of the filter's result for each pixel. The bits of noDataMask then mark pixels that differ from noData.
    int32_t Init(rstPixelType type, IPixelFilter* filter, double* noData, double* background);
    int32_t Init(rstPixelType type, IPixelFilter* filter, int32_t unused, double* noData, double* background);
    int32_t Init_fit_to_16bit(double minimum, double maximum, rstPixelType type);  // onto 0 to 65535

    // Pixel (row, column) of in, whose rows are pitch pixels long, goes to byte (row * pitch + column) * outStep of out. Mask rows take
    // whole 32-bit words; bits are only set, so clear the masks before. Either mask may be null.
    void Classify(uint8_t* out, uint8_t* noDataMask, uint8_t* backgroundMask, const void* in, int32_t columns, int32_t rows, int32_t pitch,
                  int32_t outStep) const;

    void PutMinMax(double dataMin, double dataMax, double stretchMin, double stretchMax);  // a new stretch for pixels of more than 16 bits
    // The values that 0 and 65535 stand for; direct: -1 when nothing was scaled.
    void Get_16bit_min_max(double& minimum, double& maximum, int16_t& direct) const;
    int32_t IsNoDataPresent() const;
    int32_t IsBkValuePresent() const { return marks.hasBackground; }
    rstPixelType GetRequiredPixelType() const { return pixelType; }

    struct Kernel;  // one mapping with its tables
    struct Marks {  // values as the pixel type holds them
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
    std::vector<double> rangeStarts;   // range j reaches up to, not including, start j + 1
    std::vector<int32_t> rangeClasses;
    double fitMin = 0, fitMax = 0, fitScale = 1, fitOffset = 0;
    uint32_t fitFlip = 0;
    bool fitDirect = false;
};

}
