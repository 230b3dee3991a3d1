// Combining and making query filters; ConstructMaskFRD, which masks a range of pixel values.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API BString CombineQueryExpression(BString first, BString second);
TESSARIN_API HRESULT CombineQueryFilters(IQueryFilter* first, IQueryFilter* second, IQueryFilter** result);
TESSARIN_API HRESULT GetSelectionSetQueryFilter(ISelectionSet* selection, IQueryFilter** filter);
TESSARIN_API HRESULT CreateSpatialFilter(IQueryFilter* filter, ISpatialFilter** result);
TESSARIN_API HRESULT ConstructMaskFRD(IFunctionRasterDataset* dataset, Variant first, Variant second, IFunctionRasterDataset** result);

}
