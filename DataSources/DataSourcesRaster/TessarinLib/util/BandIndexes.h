// Finding bands by name, wavelength or well-known combination; IsEmptyExtent.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The bands of these names; without names those nearest to the wavelengths, in nanometres; without either those of the combination, such as
// "NaturalColor". S_FALSE when nothing was asked for.
TESSARIN_API HRESULT ComputeBandIndexes(IRasterBandCollection* bands, IStringArray* names, IDoubleArray* wavelengths,
                                        const wchar_t* combination, double tolerance, norvMissingBandAction action, const wchar_t* reserved,
                                        ILongArray** indexes);
TESSARIN_API HRESULT ComputeRGBBandIndices(IRasterBandCollection* bands, int32_t* red, int32_t* green, int32_t* blue);
TESSARIN_API HRESULT IsEmptyExtent(IEnvelope* extent, int16_t* empty);

}
