#pragma once
#include <map>
#include "platform.h"

inline namespace tessarin {

constexpr HRESULT RASTER_E_TEMPLATE = HRESULT(0x800481C8);  // "The function template is missing or invalid."

// The arguments that a template passes to its function: copies in which variables are replaced by values, and templates by datasets.
// Datasets, their names and rasters are shared; everything else that a function could change is copied.
class BoundArguments {
public:
    explicit BoundArguments(IUnknown* given);  // an argument set, or the input itself; keep this object until the function is bound
    ~BoundArguments();
    BoundArguments(const BoundArguments&) = delete;

    HRESULT bind(IUnknown* own, ComPtr<IUnknown>& bound);  // own: the template's arguments; null: `bound` is `given`
    const String& missing() const { return missingName; }  // the dataset variable whose missing value made `bind` fail

private:
    HRESULT resolve(const Variant& value, Variant& bound);
    HRESULT resolve(IUnknown* object, Variant& bound);
    HRESULT resolveVariable(IRasterFunctionVariable* variable, Variant& bound);
    HRESULT compute(IFunctionTemplate* nested, Variant& bound);
    HRESULT copyValues(IPropertySet* own, Variant& bound);
    HRESULT copyElements(IArray* own, Variant& bound);
    HRESULT copyElements(IVariantArray* own, Variant& bound);

    ComPtr<IUnknown> given;
    std::map<IUnknown*, Variant> made;  // by the objects that they replace
    String missingName;
    BString basePath;  // of the argument set that is being copied, else of the one that contains it
};

// A copy of a function that can be bound separately; null if it cannot be copied. The copy of a template shares its arguments.
ComPtr<IRasterFunction> copyFunction(IRasterFunction* function);
void putPixelType(IUnknown* functionTemplate, IRasterFunction* function);  // if the template specifies one

}
