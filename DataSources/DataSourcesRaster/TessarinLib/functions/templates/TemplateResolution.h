// Variables of templates that stand for the fields of a table's rows: "@Field.X", by name, by an alias or by the variable that they hold,
// or an expression as a name. A row gives them their values, one row after the other; what a row has no value for is open again.
#pragma once
#include <span>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// 1: the value is a variable that names a field of the row; reference tells how. A variable that holds such a variable takes over its name.
TESSARIN_API int32_t DoesReferenceFieldInRow(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row,
                                             IRasterFunctionVariable** variable, BSTR* reference);
TESSARIN_API int32_t DoesReferenceFieldInRow(VARIANT value, IRow* row, IRasterFunctionVariable** variable, BSTR* reference);
TESSARIN_API int32_t DoesReferenceFieldInRow(IRasterFunctionVariable* variable, IRow* row, BSTR* reference);

TESSARIN_API int32_t IsRFVNameAValueExpression(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, int32_t allowArithmetic,
                                               IRasterFunctionVariable** variable, BSTR* expression);
TESSARIN_API int32_t IsRFVNameAValueExpression(VARIANT value, IRow* row, int32_t allowArithmetic, IRasterFunctionVariable** variable,
                                               BSTR* expression);
TESSARIN_API int32_t IsRFVNameAValueExpression(IRasterFunctionVariable* variable, IRow* row, int32_t allowArithmetic, BSTR* expression);

// 1: the row can give the variable a value; text is the reference or expression that says so. mode: 0 takes fields only, 1 lists of fields
// too, 2 also arithmetic.
TESSARIN_API int32_t CanResolve(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, int32_t mode,
                                IRasterFunctionVariable** variable, BSTR* text);
TESSARIN_API int32_t CanResolve(VARIANT value, IRow* row, int32_t mode, IRasterFunctionVariable** variable, BSTR* text);
TESSARIN_API int32_t CanResolve(IRasterFunctionVariable* variable, IRow* row, int32_t mode, BSTR* text);

// The value goes into the variable, the variable into the arguments, and the value into values under the reference. Each may be null.
TESSARIN_API void UpdateValue(IRasterFunctionArguments* arguments, const wchar_t* name, IRasterFunctionVariable* variable,
                              IPropertySet* values, const wchar_t* reference, VARIANT value);

// The argument of that name takes its value from the row, as the type that its function wants. values may be null; it gets what was found,
// under the text that referred to it.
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
// a nested set
TESSARIN_API void ResolveAndUpdate_ValueTypeRFxArguments(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);

// For argument sets: resolves what hangs below the arguments (nested sets, templates, lists) and the arguments themselves, but for the
// typed ones, which their class has resolved. Variables for datasets take the dataset that the field names, others the number or the list
// of numbers that the field holds, else its text. A dataset that does not open is the answer, after all the others.
TESSARIN_API HRESULT ResolveFields(IRasterFunctionArguments* arguments, IRow* row, IPropertySet* values,
                                   std::span<const wchar_t* const> typed = {});

// A dataset that runs a template with the values of a row. The template stays as it was, and the dataset keeps its own copy: it goes on
// showing this row when the template serves another one. Datasets and rasters are shared. properties may be null.
TESSARIN_API HRESULT CreateFunctionDataset(IFunctionTemplate* functionTemplate, IRow* row, IPropertySet* properties,
                                           IFunctionRasterDataset** dataset);

}
