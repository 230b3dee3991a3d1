/*
 * Copies objects, looks for rasters inside them, and reads values from property sets and argument
 * sets in the type that the caller needs. The property getters share find, which decides what
 * counts as missing, and ChangeVariantType, which converts; they write their output only after
 * both have succeeded. HoldsRaster and GivenValue follow references between objects, which can
 * form a cycle, so one remembers the objects it has visited and the other limits its steps.
 */
#include "functions/Values.h"
#include <set>
#include "frame/Conversions.h"
#include "paths/ObjectGraph.h"

inline namespace tessarin {

namespace {

constexpr LCID usersLocale = 1024;

// Searches depth first. Objects are compared by their IUnknown pointer, which COM requires to be
// the same whichever interface the object was reached through. An object met again gives false,
// which ends cycles and loses nothing, since its first visit reports what it holds.
bool holdsRaster(IUnknown* object, std::set<IUnknown*>& visitedObjects) {
    if (!object || !visitedObjects.insert(query<IUnknown>(object).get()).second) return false;
    if (query<IRaster>(object)) return !query<IPersistStream>(object);
    bool found = false;
    // Once a raster is found, the remaining values are no longer searched.
    const auto look = [&](const auto&, IUnknown* value) { found = found || holdsRaster(value, visitedObjects); };
    if (const auto functionTemplate = query<IFunctionTemplate>(object)) {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        functionTemplate->get_Function(&function);
        functionTemplate->get_Arguments(&arguments);
        return holdsRaster(function.get(), visitedObjects) || holdsRaster(arguments.get(), visitedObjects);
    }
    if (const auto variable = query<IRasterFunctionVariable>(object)) return holdsRaster(valueOf(variable.get()).get(), visitedObjects);
    // The first interface that fits decides how the contents are listed. Argument sets come before
    // property sets because an object can be both, as BasicFunctionArguments is.
    if (const auto arguments = query<IRasterFunctionArguments>(object)) eachObjectArgument(arguments.get(), look);
    else if (const auto properties = query<IPropertySet>(object)) eachObjectProperty(properties.get(), look);
    else if (const auto array = query<IArray>(object)) eachElement(array.get(), look);
    return found;
}

// A result other than S_OK and an empty value both count as missing.
bool find(IPropertySet* properties, const wchar_t* name, Variant& value) {
    return properties && properties->GetProperty(BString(name), &value) == S_OK && !value.IsEmpty();
}

}

HRESULT CloneObject(IUnknown* source, IUnknown** copy) {
    if (!query<IPersistStream>(source) && !query<IPersistClass>(source)) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, copy));
    ComPtr<IObjectStream> stream;
    RETURN_IF_FAILED(CreateMemoryStream(nullptr, &stream, 1));
    RETURN_IF_FAILED(SaveObject(source, stream.get(), 1));
    // Saving leaves the position behind the data; loading must start at the beginning.
    RETURN_IF_FAILED(stream->Seek(0, 0, nullptr));
    return LoadObject(stream.get(), IUnknown::iid, nullptr, reinterpret_cast<void**>(copy));
}

bool HoldsRaster(IUnknown* object) {
    std::set<IUnknown*> visitedObjects;
    return holdsRaster(object, visitedObjects);
}

HRESULT ChangeVariantType(VARIANT* target, const VARIANT* source, uint16_t, VARTYPE type) {
    if (!target || !source) return E_INVALIDARG;
    if (source->vt == VT_DATE && type == VT_BSTR) return VariantToText(target, source);
    return VariantChangeTypeEx(target, source, usersLocale, 0, type);
}

HRESULT GetPropertyAsDouble(IPropertySet* properties, const wchar_t* name, double* value) {
    Variant found;
    if (!value || !find(properties, name, found)) return E_FAIL;
    if (found.IsText()) *value = ToDouble(found.Text());
    else {
        if (FAILED(ChangeVariantType(&found, &found, 0, VT_R8))) return E_FAIL;
        *value = found.dblVal;
    }
    return S_OK;
}

HRESULT GetPropertyAsBool(IPropertySet* properties, const wchar_t* name, bool* value) {
    Variant found;
    if (!value || !find(properties, name, found) || FAILED(ChangeVariantType(&found, &found, 0, VT_BOOL))) return E_FAIL;
    *value = found.boolVal != VARIANT_FALSE;
    return S_OK;
}

String RemoveSpaces(String text) {
    text.Replace(L" ", L"");
    return text;
}

Variant GivenValue(IUnknown* source, const wchar_t* name) {
    const wchar_t* const key = CompareText(name, L"$$") == 0 ? L"Raster" : name;  // the name of the input in argument sets
    Variant value;
    if (const auto values = query<IRasterFunctionArguments>(source)) {
        if (values->GetValue(BString(key), value.Out()) != S_OK) return {};
    }
    else if (source && CompareNoCase(key, L"Raster") == 0) value = Variant(source);
    // Each pass opens one variable, and a value is returned only by the pass after that. A
    // variable that contains a variable that contains 5 thus takes three passes. Variables that
    // contain each other use up the passes and give an empty value.
    for (int32_t i = 0; i < longestVariableChain; ++i) {
        const auto variable = plainVariable(value.Object().get());
        if (!variable) return value;
        if (FAILED(variable->get_Value(value.Out()))) return {};
    }
    return {};
}

HRESULT PutMinimumMaximum(IRasterInfoBands* bands, double minimum, double maximum) {
    ComPtr<IRasterStatistics> statistics;
    int32_t count = 0;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStatistics, statistics));
    RETURN_IF_FAILED(statistics->put_Minimum(minimum));
    RETURN_IF_FAILED(statistics->put_Maximum(maximum));
    RETURN_IF_FAILED(statistics->put_IsValid(VARIANT_TRUE));  // though mean and standard deviation are not known
    RETURN_IF_FAILED(bands->get_BandCount(&count));
    // If a band fails, the bands before it keep their new statistics.
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(bands->put_Statistics(i, statistics.get()));
    return S_OK;
}

}
