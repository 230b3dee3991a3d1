// Combining and making query filters; ConstructMaskFRD, which masks a range of pixel values.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Rows must match both conditions. An empty expression or a null filter adds no condition.
TESSARIN_API BString CombineQueryExpression(BString first, BString second);
TESSARIN_API HRESULT CombineQueryFilters(IQueryFilter* first, IQueryFilter* second, IQueryFilter** result);
TESSARIN_API HRESULT GetSelectionSetQueryFilter(ISelectionSet* selection, IQueryFilter** filter);
// Returns a filter with the same conditions, to which a shape can be added.
TESSARIN_API HRESULT CreateSpatialFilter(IQueryFilter* filter, ISpatialFilter** result);
// first, second: the limits of the range, both VT_I4.
TESSARIN_API HRESULT ConstructMaskFRD(IFunctionRasterDataset* dataset, Variant minimum, Variant maximum, IFunctionRasterDataset** result);

}
