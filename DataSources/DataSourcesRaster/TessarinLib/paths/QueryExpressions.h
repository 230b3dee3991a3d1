// The where clause that selects the slices of a multidimensional definition. fields: those of the table; dimensions without a field are
// omitted. S_FALSE and an empty string for a definition that selects everything.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// options: "UseBetweenOperator" and "VariableFieldExists" (VT_BOOL), and under a dimension's name the field that contains it. May be null.
TESSARIN_API HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                              IFields* fields, IPropertySet* options, BSTR* whereClause);
TESSARIN_API HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                              IFields* fields, BSTR* whereClause);
}

}
