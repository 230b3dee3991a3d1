// The where clause that selects the slices of a multidimensional definition.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                              IFields* fields, IPropertySet* options, BSTR* whereClause);
TESSARIN_API HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                              IFields* fields, BSTR* whereClause);
}

}
