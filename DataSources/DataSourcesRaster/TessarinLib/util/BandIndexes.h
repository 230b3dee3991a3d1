// Finding bands by name, wavelength or well-known combination; IsEmptyExtent.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Finds bands by their names; if there are no names, those nearest to the wavelengths, in nanometres; if there are no wavelengths either,
// those of the combination, such as "NaturalColor". S_FALSE: the combination is unknown or has no wavelengths. With norvMissingBandFail, a
// band that is missing, or further from its wavelength than the tolerance, is a failure; otherwise another band is used instead.
TESSARIN_API HRESULT ComputeBandIndexes(IRasterBandCollection* bands, IStringArray* names, IDoubleArray* wavelengths,
                                        const wchar_t* combination, double tolerance, norvMissingBandAction action, const wchar_t* reserved,
                                        ILongArray** indexes);
// Identifies the bands by their wavelengths; 0, 1, 2 and E_FAIL if that is not possible.
TESSARIN_API HRESULT ComputeRGBBandIndices(IRasterBandCollection* bands, int32_t* red, int32_t* green, int32_t* blue);
// S_OK for an empty extent and for a placeholder for "none" (IPlaceholderTest), otherwise S_FALSE. *empty is true only for the placeholder.
TESSARIN_API HRESULT IsEmptyExtent(IEnvelope* extent, int16_t* empty);

}
