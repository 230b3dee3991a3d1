/*
 * Reads single arguments by name and collects the variables of a whole tree. The readers return
 * S_FALSE for a name that is not there and leave the output as it was. The search goes depth first
 * through templates, variables, arguments, arrays and property sets; the path it keeps ends
 * cycles, and the set of visited containers keeps shared ones from being searched again.
 */
#include "functions/templates/RasterValues.h"
#include "functions/tree/Maintenance.h"
#include "functions/tree/WalkPath.h"
#include "objects/property/ValueObject.h"
#include "paths/ObjectGraph.h"
#include "util/ArrayConversions.h"

inline namespace tessarin {

namespace {

bool find(IRasterFunctionArguments* arguments, const wchar_t* name, Variant& value) {
    return arguments && arguments->GetValue(BString(name), value.Out()) == S_OK;
}

// Appends to the caller's array. A variable that is reached twice on separate ways is added twice,
// because only the containers are remembered.
class VariableSearch {
public:
    explicit VariableSearch(IArray& variables) : variables(variables) {}
    HRESULT visit(IUnknown* node) {
        return path.enter(node, [&](IUnknown* child) { return visitNode(child); });
    }

private:
    HRESULT visitNode(IUnknown* node) {
        // Only the arguments of a template are searched. If its function is a template as well,
        // that one's variables are not collected.
        if (const auto functionTemplate = query<IFunctionTemplate>(node)) {
            ComPtr<IUnknown> arguments;
            functionTemplate->get_Arguments(&arguments);
            return visit(arguments.get());
        }
        if (const auto variable = query<IRasterFunctionVariable>(node)) {
            Variant value;
            // Added before its value is searched, so an outer variable precedes those inside it.
            // If the value cannot be read or is no object, the search goes on with the result of
            // Add.
            const HRESULT result = variables.Add(node);
            return SUCCEEDED(result) && SUCCEEDED(variable->get_Value(value.Out())) && value.vt == VT_UNKNOWN ? visit(value.punkVal)
                                                                                                              : result;
        }
        return sets.enter(node, [&] { return visitChildren(node); });  // once: they may contain one another twice, at every level
    }

    HRESULT visitChildren(IUnknown* node) {
        // An array is its own list of children; for the other containers the pointer is replaced
        // by a list made for them.
        ComPtr<IArray> children = query<IArray>(node);
        if (const auto arguments = query<IRasterFunctionArguments>(node)) GetObjects(arguments.get(), &children);
        else if (const auto values = query<IVariantArray>(node)) VariantArrayToArray(values.get(), &children);
        else if (const auto properties = query<IPropertySet>(node)) GetObjects(properties.get(), &children);
        int32_t count = 0;
        if (children) children->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> child;
            // An element that cannot be read is skipped, but a failure inside one ends the search.
            if (SUCCEEDED(children->get_Element(i, &child))) RETURN_IF_FAILED(visit(child.get()));
        }
        return S_OK;
    }

    IArray& variables;
    WalkPath path;
    VisitedObjects sets;
};

}

HRESULT GetDereferencedValue(const wchar_t* name, IRasterFunctionArguments* arguments, VARIANT* value) {
    if (!arguments) return E_INVALIDARG;
    if (!value) return E_POINTER;
    Variant found;
    if (!find(arguments, name, found)) return S_FALSE;
    // Null if the argument is not such a variable; then the argument itself is the value. The code
    // below needs to know which, to write back to the right place.
    const auto variable = plainVariable(found.Object().get());
    if (variable) RETURN_IF_FAILED(variable->get_Value(found.Out()));
    if (const auto reference = query<IObjectReference>(found.Object())) {  // resolved only once: the object replaces the reference
        ComPtr<IUnknown> object;
        RETURN_IF_FAILED(reference->get_Object(&object));
        found = Variant(object);
        // The object goes back to where the reference was: a variable stays in the arguments and
        // only its value changes.
        if (variable) variable->put_Value(found);
        else arguments->PutValue(BString(name), found);
    }
    // Frees what the caller's VARIANT holds, so it must be initialized before the call. Afterwards
    // the caller owns the new content.
    VariantClear(value);
    *value = found.Detach();
    return S_OK;
}

HRESULT TryGetValueAsDouble(IRasterFunctionArguments* arguments, const wchar_t* name, double* value) {
    if (!value) return E_POINTER;
    Variant found;
    // The caller's number is untouched here, so a default set before the call survives.
    if (!find(arguments, name, found) || !found.IsNumeric()) return S_FALSE;
    *value = double(found);
    return S_OK;
}

HRESULT TryGetValueAsObject(IRasterFunctionArguments* arguments, const wchar_t* name, IUnknown** object) {
    if (!object) return E_POINTER;
    Variant found;
    // With S_FALSE the pointer is not written; callers that test it must set it to null first.
    return find(arguments, name, found) && found.vt == VT_UNKNOWN ? found.Object().copyTo(object) : S_FALSE;
}

HRESULT QueryVariables(IUnknown* node, IArray* variables) {
    // Comes before the check of the array: without a node the result is S_FALSE even if the array
    // is null, too.
    if (!node) return S_FALSE;
    if (!variables) return E_INVALIDARG;
    return guarded([&] { return VariableSearch(*variables).visit(node); });
}

}
