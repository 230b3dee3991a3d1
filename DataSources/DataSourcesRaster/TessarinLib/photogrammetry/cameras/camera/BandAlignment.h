// Lays the bands of a multispectral camera on one another, as each lens sees the ground from a place of its own. A band's alignment is the
// last step of the transform in its geometric function.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Measures how the bands of the dataset's first member lie on the reference band. The result has a set for each band name, with "Xform" (to
// the place in the reference) and "CC" (how well the two correlate), besides "FlightID", "MinCC" and "MaxCC"; older alignments are taken
// off the bands. Where all are aligned already, it has their transforms by name, "FlightID" and "Existing". A null or empty name asks the
// dataset for its reference band, an unknown one stands for the first band. S_FALSE when alignment is switched off or there is one band
// only. E_FAIL when two bands to align have one name. After a failure the bands are as they were.
TESSARIN_API HRESULT ComputeBandAlignment(IRasterDataset* dataset, const wchar_t* referenceBandName, IPropertySet** alignment);

// Puts a measured alignment on the bands. Those that have no set in it stay as they are.
TESSARIN_API HRESULT ApplyBandAlignment(IRasterDataset* dataset, IPropertySet* alignment);

// Makes the transform the last step of the dataset's geometric function. S_FALSE for a dataset without such a function.
TESSARIN_API HRESULT AppendGeodataXformToGeometric(IGeodataXform* xform, IRasterDataset* dataset);

}

TESSARIN_API HRESULT QueryBandName(IRasterDataset* band, BSTR* name);  // E_FAIL for a band without one
TESSARIN_API bool IsBandAlignmentXform(IUnknown* xform);  // projective or polynomial, and without another name
TESSARIN_API HRESULT RemoveBandAlignmentXforms(IRasterDataset* band);  // S_FALSE for a dataset without a geometric function
// The transforms that align the bands, by band name. E_FAIL unless every band but the reference has exactly one.
TESSARIN_API HRESULT QueryExistingBandAlignment(IArray* bands, int32_t referenceIndex, IPropertySet** alignment);

}
