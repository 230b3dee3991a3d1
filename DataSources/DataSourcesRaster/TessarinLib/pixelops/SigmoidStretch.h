// Lookup tables for S-shaped display curves (cubic polynomials) that stretch the centre of a value range.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// full: if not 0, the table has an output level from 0 to 255 for every value of an 8- or 16-bit type; otherwise it maps only the values
// from low to high, to values in the same range. curve: 1 to 6. coefficients: four, the constant one first.
TESSARIN_API HRESULT ComputeSigmoidLUT(rstPixelType type, int32_t curve, int32_t low, int32_t high, int32_t full, ILongArray** table);
TESSARIN_API HRESULT ComputeSigmoidLUT1(rstPixelType type, double* coefficients, int32_t low, int32_t high, int32_t full,
                                        ILongArray** table);

// The table for the bands of an image, with the value range taken from their histograms.
class TESSARIN_API SigmoidStretch {
public:
    HRESULT ComputeSigmoidLUTFromHist(rstPixelType type, int32_t bandCount, int32_t curve, IArray* statsHistograms);  // curve: 0 to 5
    HRESULT GetValueMinMax(double* minimum, double* maximum);  // the range that the curve stretches
    HRESULT GetHistMinMax(double* minimum, double* maximum);  // the range of the histograms
    HRESULT GetLUT(ILongArray** table);  // a copy
    HRESULT GetSigParam(int32_t curve, double* coefficients);  // curve: 0 to 5

private:
    rstPixelType type = rstPixelUnknown;
    int32_t bandCount = 0, curve = 3;
    double histogramMinimum = 0, histogramMaximum = 0, valueMinimum = 0, valueMaximum = 0;
    ComPtr<ILongArray> table;  // shared by copies, never changed
};

}
