/*
 * Removes one template per call: its function takes the template's place, and its arguments are
 * filled with the values from the dataset's arguments.
 */
#include "functions/tree/TemplateRemoval.h"
#include "functions/Values.h"
#include "functions/templates/ArgumentCopies.h"

inline namespace tessarin {

namespace {

// A template may set the pixel type of its function. It is set on a copy, since others may use the function, too.
HRESULT putPixelType(IRasterFunction* functionTemplate, ComPtr<IRasterFunction>& function) {
    rstPixelType type = rstPixelUnknown;
    ComPtr<IUnknown> copy;
    functionTemplate->get_PixelType(&type);
    // Without a pixel type of its own, the template leaves the function as it is, shared and not
    // copied.
    if (type == rstPixelUnknown) return S_OK;
    RETURN_IF_FAILED(query<IFunctionTemplate>(function) ? CopyArgumentTree(function.get(), &copy) : CloneObject(function.get(), &copy));
    function = query<IRasterFunction>(copy);
    return function ? function->put_PixelType(type) : E_NOINTERFACE;
}

}

bool TemplateRemoval::removeTemplate(ComPtr<IRasterFunction>& function, ComPtr<IUnknown>& arguments) {
    const auto functionTemplate = query<IFunctionTemplate>(function);
    ComPtr<IRasterFunction> inner;
    ComPtr<IUnknown> values, result;
    if (!functionTemplate || left < 1 || FAILED(functionTemplate->get_Function(&inner)) || !inner) return false;
    if (FAILED(functionTemplate->get_Arguments(&values)) || FAILED(FillArgumentTree(values.get(), arguments.get(), &result))) return false;
    // The last step that can fail. The outputs and the budget change only after it, so on false
    // the caller still has a matching pair of function and arguments.
    if (FAILED(putPixelType(function.get(), inner))) return false;
    --left;
    function = inner;
    arguments = result;
    return true;
}

}
