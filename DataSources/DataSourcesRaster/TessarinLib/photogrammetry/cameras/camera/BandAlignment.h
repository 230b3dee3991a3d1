// Lays the bands of a multispectral camera on one another. The alignment of a band is the last step of the transform that its geometric
// function sees it through.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Of the first member of a dataset, whose bands lose the alignments that they had. A set by band name, each with "Xform" (between the
// places of the two bands) and "CC" (how well they correlate), besides "FlightID", "MinCC" and "MaxCC". Where all bands are aligned
// already: their transforms by name, "FlightID" and "Existing". A null or empty name asks the dataset for its reference band; unknown names
// mean the first band. S_FALSE when alignment is switched off or there is one band only. E_FAIL when two bands to align have one name.
// After a failure the bands are as they were.
TESSARIN_API HRESULT ComputeBandAlignment(IRasterDataset* dataset, const wchar_t* referenceBandName, IPropertySet** alignment);

// Bands that the set does not name, or names with a transform alone, stay as they are.
TESSARIN_API HRESULT ApplyBandAlignment(IRasterDataset* dataset, IPropertySet* alignment);

// After all other steps. S_FALSE for a dataset without a geometric function.
TESSARIN_API HRESULT AppendGeodataXformToGeometric(IGeodataXform* xform, IRasterDataset* dataset);

}

TESSARIN_API HRESULT QueryBandName(IRasterDataset* band, BSTR* name);  // E_FAIL for a band without one
TESSARIN_API bool IsBandAlignmentXform(IUnknown* xform);  // projective or polynomial, and without another name
TESSARIN_API HRESULT RemoveBandAlignmentXforms(IRasterDataset* band);  // S_FALSE for a dataset without a geometric function
// E_FAIL unless every band but the reference has exactly one.
TESSARIN_API HRESULT QueryExistingBandAlignment(IArray* bands, int32_t referenceIndex, IPropertySet** alignment);

}
