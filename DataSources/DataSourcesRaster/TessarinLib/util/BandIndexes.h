// Finding bands by name, wavelength or well-known combination.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ComputeBandIndexes(IRasterBandCollection* bands, IStringArray* names, IDoubleArray* wavelengths,
                                        const wchar_t* combination, double tolerance, norvMissingBandAction action, const wchar_t* reserved,
                                        ILongArray** indexes);
TESSARIN_API HRESULT ComputeRGBBandIndices(IRasterBandCollection* bands, int32_t* red, int32_t* green, int32_t* blue);
TESSARIN_API HRESULT IsEmptyExtent(IEnvelope* extent, int16_t* empty);

}
