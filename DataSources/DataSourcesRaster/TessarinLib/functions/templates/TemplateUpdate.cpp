/*
 * Refreshes selected arguments from a template in two passes. The template's values first go into
 * a trial copy of the arguments, to which a function is bound; only if that succeeds are they
 * copied into the caller's arguments. The names to copy and an optional function for the trial
 * travel in a property set, under two keys that the getters and setters here share. The template's
 * arguments are resolved for the row before the first pass, because both passes read from them.
 */
#include "functions/templates/TemplateUpdate.h"
#include "functions/templates/ArgumentCopies.h"

inline namespace tessarin {

namespace {

constexpr BSTR namesKey = L"RFxArgParamsToUpdate"_bstr, functionKey = L"CopyOfBindingRFx"_bstr;

template <class T> HRESULT getControl(IPropertySet* controls, BSTR key, T** out) {
    RETURN_IF_FAILED(answer(nullptr, out));
    Variant value;
    // A missing set, a missing key and a value without an object all give E_INVALIDARG, so callers
    // cannot tell them apart.
    if (!controls || controls->GetProperty(key, value.Out()) != S_OK || !value.Object()) return E_INVALIDARG;
    return queryTo(value.Object(), out);
}

HRESULT putControl(IPropertySet* controls, BSTR key, IUnknown* object) {
    // Null is stored as an empty value; the key is not removed. getControl then finds no object
    // under it.
    return controls ? controls->SetProperty(key, object ? Variant(object) : Variant()) : E_INVALIDARG;
}

// False also for a variable whose value cannot be read, so that copyValues does not remove an
// argument because of a failed read.
bool isUnboundVariable(const Variant& value) {
    const auto variable = query<IRasterFunctionVariable>(value.Object());
    Variant content;
    return variable && variable->get_Value(content.Out()) == S_OK && content.IsEmpty();
}

HRESULT copyValues(IStringArray* names, int32_t count, IRasterFunctionArguments* source, IRasterFunctionArguments* target) {
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        // Compares with S_OK because a success code such as S_FALSE must end the copying, too.
        // Names handled before that stay written in the target.
        if (const HRESULT status = source->GetValue(name, value.Out()); status != S_OK) return status;
        if (isUnboundVariable(value)) {
            // The result is not checked: a target that lacks the name does not end the copying.
            target->Remove(name);
            continue;
        }
        if (query<IRasterFunctionVariable>(value.Object())) {  // the template's own variable changes with the next row
            ComPtr<IUnknown> copy;
            RETURN_IF_FAILED(CopyArgumentTree(value.punkVal, &copy));
            value = Variant(copy);
        }
        if (const HRESULT status = target->PutValue(name, value); status != S_OK) return status;
    }
    return S_OK;
}

ComPtr<IRasterFunction> functionToTry(IPropertySet* controls, const GUID& functionClass) {
    ComPtr<IRasterFunction> function;
    // A stored function of another class is passed over, since success with it would say nothing
    // about functionClass. A matching one is bound itself, not a copy of it.
    if (SUCCEEDED(GetCopyOfBindingRFx(controls, &function)) && GetCLSIDOfPersistableObject(function.get()) == functionClass)
        return function;
    return createObject<IRasterFunction>(functionClass);
}

}

HRESULT GetRFxArgParamsToUpdate(IPropertySet* controls, IStringArray** names) { return getControl(controls, namesKey, names); }
HRESULT PutRFxArgParamsToUpdate(IPropertySet* controls, IStringArray* names) { return putControl(controls, namesKey, names); }
HRESULT GetCopyOfBindingRFx(IPropertySet* controls, IRasterFunction** function) { return getControl(controls, functionKey, function); }
HRESULT PutCopyOfBindingRFx(IPropertySet* controls, IRasterFunction* function) { return putControl(controls, functionKey, function); }

GUID GetCLSIDOfPersistableObject(IUnknown* object) {
    GUID clsid{};
    if (const auto persist = query<IPersist>(object)) {
        // Clears whatever a failed call may have written, so that failure and "unknown" look the
        // same to callers.
        if (FAILED(persist->GetClassID(&clsid))) clsid = {};
    }
    else if (const auto persistClass = query<IPersistClass>(object)) {
        ComPtr<IUnknown> identifier;
        persistClass->get_ClassIdentifier(&identifier);
        if (const auto uid = query<IUID>(identifier); uid && FAILED(uid->GetGuid(&clsid, 0))) clsid = {};
    }
    return clsid;
}

HRESULT UpdateFromTemplateArg(IRasterFunctionArguments* arguments, GUID functionClass, IRow* row, IPropertySet* controls,
                              IRasterFunctionArguments* templateArguments) {
    if (!arguments || !templateArguments) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const GUID argumentsClass = GetCLSIDOfPersistableObject(templateArguments);
        // The test for all zero comes first because two objects of unknown class would otherwise
        // compare as equal.
        if (argumentsClass == GUID{} || argumentsClass != GetCLSIDOfPersistableObject(arguments)) return E_INVALIDARG;
        ComPtr<IStringArray> names;
        ComPtr<IUnknown> copy;
        int32_t count = 0;
        RETURN_IF_FAILED(GetRFxArgParamsToUpdate(controls, &names));
        RETURN_IF_FAILED(names->get_Count(&count));
        // An empty list is a success that leaves everything as it is, including the template,
        // which is not resolved yet.
        if (count < 1) return S_OK;
        if (const HRESULT status = templateArguments->Resolve(row, nullptr); status != S_OK) return status;

        RETURN_IF_FAILED(CopyArgumentTree(arguments, &copy));  // shares the inputs: some cannot be stored
        const auto trial = query<IRasterFunctionArguments>(copy);
        if (!trial) return E_FAIL;
        RETURN_IF_FAILED(copyValues(names.get(), count, templateArguments, trial.get()));
        const auto function = functionToTry(controls, functionClass);
        if (!function) return E_OUTOFMEMORY;
        // Only the trial copy is bound, so a refusal here leaves the caller's arguments unchanged.
        if (const HRESULT status = function->Bind(trial.get()); status != S_OK) return status;
        // Copies from the template again and not from the trial, so that the arguments get their
        // own copies of the variables and not those the function was just bound to.
        return copyValues(names.get(), count, templateArguments, arguments);
    });
}

}
