// How radar images were treated, in words, and small services for such records.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RadarUtil {

TESSARIN_API String CalibrationToString(norvRadarCalibration calibration);
TESSARIN_API String SpeckleFilterTypeToString(norvSpeckleFilterType type);
TESSARIN_API String SpeckleKernelSizeToString(norvSpeckleFilterKernel size);

// The settings of a speckle filter under their names, as far as that filter has them.
TESSARIN_API HRESULT GetDespeckleProcessingHistory(norvSpeckleFilterType type, norvSpeckleFilterKernel size, int32_t looks,
    double dampingFactor, double noiseVariance, double additiveNoiseMean, double multiplicativeNoiseMean,
    norvSpeckleNoiseModel noiseModel, IPropertySet** history);

// Changes the NoData value of floating-point images, real or complex, to -9999. Images without a NoData value are left unchanged.
TESSARIN_API HRESULT SetRadarNoDataValue(IRasterInfo* info);

// Appends the rest of the stream to the text, which a failure leaves as it was. `capacity` is the expected length of the text.
TESSARIN_API HRESULT EncodeStreamAsBase64(IStream* stream, String& text, size_t capacity);

}

}
