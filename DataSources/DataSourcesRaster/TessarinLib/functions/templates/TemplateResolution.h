// Template variables that refer to fields of a table: the name or an alias of the variable, or of a variable that it contains, is
// "@Field.X" or an expression. They get their values from one row after the other; a variable for which a row has no value becomes empty.
#pragma once
#include <span>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// 1 if the value is a variable whose name or alias refers to a field of the row; `reference` receives this name or alias. If only a
// variable nested in it, as its value, refers to a field, the outer variable is renamed to that reference.
TESSARIN_API int32_t DoesReferenceFieldInRow(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row,
                                             IRasterFunctionVariable** variable, BSTR* reference);
TESSARIN_API int32_t DoesReferenceFieldInRow(VARIANT value, IRow* row, IRasterFunctionVariable** variable, BSTR* reference);
TESSARIN_API int32_t DoesReferenceFieldInRow(IRasterFunctionVariable* variable, IRow* row, BSTR* reference);

TESSARIN_API int32_t IsRFVNameAValueExpression(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, int32_t allowArithmetic,
                                               IRasterFunctionVariable** variable, BSTR* expression);
TESSARIN_API int32_t IsRFVNameAValueExpression(VARIANT value, IRow* row, int32_t allowArithmetic, IRasterFunctionVariable** variable,
                                               BSTR* expression);
TESSARIN_API int32_t IsRFVNameAValueExpression(IRasterFunctionVariable* variable, IRow* row, int32_t allowArithmetic, BSTR* expression);

// 1 if the variable can get a value from the row; `text` receives the reference or expression. mode: 0 fields only, 1 also lists of fields,
// 2 also arithmetic.
TESSARIN_API int32_t CanResolve(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, int32_t mode,
                                IRasterFunctionVariable** variable, BSTR* text);
TESSARIN_API int32_t CanResolve(VARIANT value, IRow* row, int32_t mode, IRasterFunctionVariable** variable, BSTR* text);
TESSARIN_API int32_t CanResolve(IRasterFunctionVariable* variable, IRow* row, int32_t mode, BSTR* text);

// Sets the variable's value, stores the variable in `arguments` as `name`, and the value in `values` as `reference`. variable, arguments
// and values may be null.
TESSARIN_API void UpdateValue(IRasterFunctionArguments* arguments, const wchar_t* name, IRasterFunctionVariable* variable,
                              IPropertySet* values, const wchar_t* reference, VARIANT value);

// Sets the argument `name` to its value in the row, as the type that its function expects. `values` may be null; it receives the value
// under the reference or expression.
TESSARIN_API void ResolveAndUpdate_ValueTypeBoolean(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeLong(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeDouble(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeString(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeDataset(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeGeometry(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values,
                                                     int32_t envelopeOnly);
TESSARIN_API void ResolveAndUpdate_ValueTypeGeodataTransform(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeRasterInfo(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeLongArray(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values,
                                                      int32_t offset);
TESSARIN_API void ResolveAndUpdate_ValueTypeDoubleArray(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeStringArray(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeDatasets(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeStatistics(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeCacheWorkspaceName(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
TESSARIN_API void ResolveAndUpdate_ValueTypeCellsize(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
// For a nested argument set.
TESSARIN_API void ResolveAndUpdate_ValueTypeRFxArguments(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);

// Resolves an argument set: nested sets, templates, lists, and variables except those in `resolvedNames`, the names of
// arguments that their class has resolved. Variables for datasets get the dataset that the field specifies, others the number or the list
// of numbers in the field, otherwise its string. If a dataset cannot be opened, the other values are still resolved, and the error is
// returned.
TESSARIN_API HRESULT ResolveFields(IRasterFunctionArguments* arguments, IRow* row, IPropertySet* values,
                                   std::span<const wchar_t* const> resolvedNames = {});

// Creates a dataset that runs a copy of the template with the values of a row. The template does not change, and can be used for other rows
// without affecting the dataset. Datasets and rasters are shared. properties may be null.
TESSARIN_API HRESULT CreateFunctionDataset(IFunctionTemplate* functionTemplate, IRow* row, IPropertySet* properties,
                                           IFunctionRasterDataset** dataset);

}
