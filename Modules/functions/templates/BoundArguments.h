#pragma once
#include <map>
#include "platform.h"

inline namespace tessarin {

constexpr HRESULT RASTER_E_TEMPLATE = HRESULT(0x800481C8);  // "The function template is missing or invalid."

// The arguments that a template passes to its function: copies in which variables are replaced by values, and templates by datasets.
// Datasets, their names and rasters are shared; everything else that a function could change is copied.
class BoundArguments {
public:
    explicit BoundArguments(IUnknown* callerValues);  // an argument set, or the input itself; keep this object until the function is bound
    ~BoundArguments();
    BoundArguments(const BoundArguments&) = delete;

    HRESULT bind(IUnknown* templateArguments, ComPtr<IUnknown>& output);  // without template arguments, `output` is `callerValues`
    const String& missing() const { return missingName; }  // the dataset variable whose missing value made `bind` fail

private:
    HRESULT resolve(const Variant& value, Variant& output);
    HRESULT resolve(IUnknown* object, Variant& output);
    HRESULT resolveVariable(IRasterFunctionVariable* variable, Variant& output);
    HRESULT compute(IFunctionTemplate* functionTemplate, Variant& output);
    HRESULT copyValues(IPropertySet* source, Variant& output);
    HRESULT copyElements(IArray* source, Variant& output);
    HRESULT copyElements(IVariantArray* source, Variant& output);

    ComPtr<IUnknown> callerValues;
    std::map<IUnknown*, Variant> replacements;  // by the objects that they replace
    String missingName;
    BString basePath;  // of the argument set that is being copied, else of the one that contains it
};

// A copy of a function that can be bound separately; null if it cannot be copied. The copy of a template shares its arguments.
ComPtr<IRasterFunction> copyFunction(IRasterFunction* function);
void putPixelType(IUnknown* functionTemplate, IRasterFunction* function);  // if the template specifies one

}
