// Updating arguments that were created from a template. `controls` is a property set with the names of the arguments to update and,
// optionally, the function with which to test them.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Updates the arguments with those of the template, resolved for the row, but only if a function of the class `functionClass` can be bound
// to the result; otherwise returns the result of Bind. Arguments that are variables without a value in the template are removed.
TESSARIN_API HRESULT UpdateFromTemplateArg(IRasterFunctionArguments* arguments, GUID functionClass, IRow* row, IPropertySet* controls,
                                           IRasterFunctionArguments* templateArguments);

TESSARIN_API HRESULT GetRFxArgParamsToUpdate(IPropertySet* controls, IStringArray** names);
TESSARIN_API HRESULT PutRFxArgParamsToUpdate(IPropertySet* controls, IStringArray* names);
TESSARIN_API HRESULT GetCopyOfBindingRFx(IPropertySet* controls, IRasterFunction** function);
TESSARIN_API HRESULT PutCopyOfBindingRFx(IPropertySet* controls, IRasterFunction* function);

TESSARIN_API GUID GetCLSIDOfPersistableObject(IUnknown* object);  // all zero if unknown

}
