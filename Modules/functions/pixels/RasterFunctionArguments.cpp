/*
 * Gives functions typed access to a set of named arguments and exposes its raster, path and
 * variable names through the argument interfaces. The getters and setters share one property set,
 * so a value put through one interface is seen by the others.
 */
#include "Modules/functions/pixels/RasterFunctionArguments.h"

inline namespace tessarin {

namespace {

constexpr BSTR raster = L"Raster"_bstr, variables = L"Variables"_bstr;

}

RasterFunctionArguments::RasterFunctionArguments(IPropertySet* values) {
    if (values) m_properties = values;
}

bool RasterFunctionArguments::has(const wchar_t* name) {
    Variant value;
    return GetDereferencedValue(name, &value) == S_OK && !value.IsEmpty();
}

// On failure the list may hold old or partial values, so use it only after true.
bool RasterFunctionArguments::numbers(const wchar_t* name, std::vector<double>& list) {
    ComPtr<IDoubleArray> array;
    int32_t count = 0;
    if (GetValue(name, &array) != S_OK || !array || FAILED(array->get_Count(&count))) return false;
    list.resize(size_t(std::max(count, 0)));
    for (int32_t i = 0; i < count; ++i)
        if (FAILED(array->get_Element(i, &list[size_t(i)]))) return false;
    return count > 0;
}

// A missing value gives the fallback, while text such as "abc" makes number fail and gives -1.
int32_t RasterFunctionArguments::choice(const wchar_t* name, int32_t fallback) {
    int32_t value = fallback;
    return FAILED(number(name, &value, fallback)) ? -1 : value;
}

// A raster given as a path is no object, so the result is null with S_FALSE.
HRESULT RasterFunctionArguments::get_RasterName(IUnknown** nameOrObject) {
    RETURN_IF_FAILED(answer(nullptr, nameOrObject));
    Variant value;
    GetProperty(raster, value.Out());
    value.Object().copyTo(nameOrObject);
    return *nameOrObject ? S_OK : S_FALSE;
}

// Succeeds with an empty variant if the raster is not text. Detach hands the string to the caller,
// who must free it.
HRESULT RasterFunctionArguments::get_Path(VARIANT* path) {
    if (!path) return E_POINTER;
    VariantInit(path);
    Variant value;
    if (GetProperty(raster, value.Out()) == S_OK && value.vt == VT_BSTR) *path = value.Detach();
    return S_OK;
}

HRESULT RasterFunctionArguments::put_Path(VARIANT path) { return PutValue(raster, path); }

// Null removes the argument instead of storing an empty one.
HRESULT RasterFunctionArguments::put_Names(IStringArray* names) {
    if (names) return PutValue(variables, Variant(names));
    Remove(variables);
    return S_OK;
}

static const RegisterClass<RasterFunctionArguments> registration{CLSID_RasterFunctionArguments, L"RasterFunctionArguments"};

}
