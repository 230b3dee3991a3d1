// The where clause that selects the slices of a multidimensional definition. fields: those of the table; dimensions without a field are
// left out. S_FALSE and an empty text for a definition that selects everything.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// options: "UseBetweenOperator" and "VariableFieldExists" (VT_BOOL), and under a dimension's name the field that holds it. May be null.
TESSARIN_API HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                              IFields* fields, IPropertySet* options, BSTR* whereClause);
TESSARIN_API HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                              IFields* fields, BSTR* whereClause);
}

}
