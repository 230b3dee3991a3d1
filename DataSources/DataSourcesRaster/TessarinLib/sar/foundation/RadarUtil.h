// Descriptions of how radar images were processed, and helpers for radar metadata.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RadarUtil {

TESSARIN_API String CalibrationToString(norvRadarCalibration calibration);
TESSARIN_API String SpeckleFilterTypeToString(norvSpeckleFilterType type);
TESSARIN_API String SpeckleKernelSizeToString(norvSpeckleFilterKernel size);

// Creates a property set with the settings of a speckle filter, but only those that apply to its type.
TESSARIN_API HRESULT GetDespeckleProcessingHistory(norvSpeckleFilterType type, norvSpeckleFilterKernel size, int32_t looks,
    double dampingFactor, double noiseVariance, double additiveNoiseMean, double multiplicativeNoiseMean,
    norvSpeckleNoiseModel noiseModel, IPropertySet** history);

// Changes the NoData value of floating-point images, real or complex, to -9999. Images without a NoData value are left unchanged.
TESSARIN_API HRESULT SetRadarNoDataValue(IRasterInfo* info);

// Appends the rest of the stream in Base64 to `text`, which is unchanged on failure. `capacity`: the expected length of the result.
TESSARIN_API HRESULT EncodeStreamAsBase64(IStream* stream, String& text, size_t capacity);

}

}
