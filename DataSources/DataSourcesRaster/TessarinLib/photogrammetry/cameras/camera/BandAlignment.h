// Aligns the bands of a multispectral camera, whose lenses see the ground from different positions. A band's alignment is the last step of
// the transform in its geometric function.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Registers the bands of the dataset's first member to the reference band and removes their older alignments. `alignment` receives
// "FlightID", the lowest and the highest correlation ("MinCC", "MaxCC") and, under the name of each other band, a property set with
// "Xform" (the transform to the reference band) and "CC" (the correlation). If all bands are already aligned, they are unchanged, and
// `alignment` receives "FlightID", "Existing" and, under the name of each other band, its transform. referenceBandName: null or empty: the
// dataset specifies the reference band; unknown: the first band. S_FALSE if alignment is disabled or there is only one band. E_FAIL if two
// bands to align have the same name. After a failure the bands have their old alignments.
TESSARIN_API HRESULT ComputeBandAlignment(IRasterDataset* dataset, const wchar_t* referenceBandName, IPropertySet** alignment);

// Applies the result of ComputeBandAlignment to the bands. Bands without a property set in `alignment` are unchanged.
TESSARIN_API HRESULT ApplyBandAlignment(IRasterDataset* dataset, IPropertySet* alignment);

// Appends `xform` to the transform of the dataset's geometric function. S_FALSE for a dataset without such a function.
TESSARIN_API HRESULT AppendGeodataXformToGeometric(IGeodataXform* xform, IRasterDataset* dataset);

}

TESSARIN_API HRESULT QueryBandName(IRasterDataset* band, BSTR* name);  // E_FAIL if the band has no name
TESSARIN_API bool IsBandAlignmentXform(IUnknown* xform);  // projective or polynomial; unnamed, or named "MS_BAND_ALIGNMENT"
TESSARIN_API HRESULT RemoveBandAlignmentXforms(IRasterDataset* band);  // S_FALSE for a dataset without a geometric function
// Returns the transforms that align the bands, by band name. E_FAIL unless every band except the reference band has exactly one.
TESSARIN_API HRESULT QueryExistingBandAlignment(IArray* bands, int32_t referenceIndex, IPropertySet** alignment);

}
