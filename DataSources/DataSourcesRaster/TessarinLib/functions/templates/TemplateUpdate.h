// Arguments that were made from a template, brought up to date with it. The controls of an update are a property set that tells which
// arguments change and, if there is one, the function to try them on.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The arguments change only when a function of that class can be bound to the new ones; otherwise the code of the bind is the answer. A
// value that is still open in the template removes the argument.
TESSARIN_API HRESULT UpdateFromTemplateArg(IRasterFunctionArguments* arguments, GUID functionClass, IRow* row, IPropertySet* controls,
                                           IRasterFunctionArguments* templateArguments);

TESSARIN_API HRESULT GetRFxArgParamsToUpdate(IPropertySet* controls, IStringArray** names);
TESSARIN_API HRESULT PutRFxArgParamsToUpdate(IPropertySet* controls, IStringArray* names);
TESSARIN_API HRESULT GetCopyOfBindingRFx(IPropertySet* controls, IRasterFunction** function);
TESSARIN_API HRESULT PutCopyOfBindingRFx(IPropertySet* controls, IRasterFunction* function);

TESSARIN_API GUID GetCLSIDOfPersistableObject(IUnknown* object);  // all zero: not known

}
