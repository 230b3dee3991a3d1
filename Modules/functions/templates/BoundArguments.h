#pragma once
#include <map>
#include "platform.h"

inline namespace tessarin {

constexpr HRESULT RASTER_E_TEMPLATE = HRESULT(0x800481C8);  // "The function template is missing or invalid."

// The arguments of a template as its function gets them: copies in which variables have become values and templates datasets. Datasets,
// their names and rasters are shared, everything else that a function could change is its own.
class BoundArguments {
public:
    explicit BoundArguments(IUnknown* given);  // an argument set, or the input itself; lives until the function is bound
    ~BoundArguments();
    BoundArguments(const BoundArguments&) = delete;

    HRESULT bind(IUnknown* own, ComPtr<IUnknown>& bound);  // null: what was given
    const String& missing() const { return missingName; }  // the dataset variable without a value that ended a bind

private:
    HRESULT resolve(const Variant& value, Variant& bound);
    HRESULT resolve(IUnknown* object, Variant& bound);
    HRESULT resolveVariable(IRasterFunctionVariable* variable, Variant& bound);
    HRESULT compute(IFunctionTemplate* nested, Variant& bound);
    HRESULT copyValues(IPropertySet* own, Variant& bound);
    HRESULT copyElements(IArray* own, Variant& bound);
    HRESULT copyElements(IVariantArray* own, Variant& bound);

    ComPtr<IUnknown> given;
    std::map<IUnknown*, Variant> made;  // by what they were made from
    String missingName;
    BString basePath;  // of the set that is being copied, else of the one around it
};

// Another function of the same kind and settings, to bind on its own; empty when it cannot be copied. That of a template shares its
// arguments.
ComPtr<IRasterFunction> copyFunction(IRasterFunction* function);
void putPixelType(IUnknown* functionTemplate, IRasterFunction* function);  // where the template sets one

}
