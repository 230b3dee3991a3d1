#pragma once
#include "Modules/functions/pixels/StoredByClass.h"
#include "functions/templates/TemplateResolution.h"

inline namespace tessarin {

// The argument set of all functions without one of their own. Functions read every argument set through this class, for its typed getters.
class RasterFunctionArguments final
    : public StoredByClass<RasterFunctionArguments, BasicFunctionArguments, IRasterNameArguments, IPathFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_RasterFunctionArguments;
    RasterFunctionArguments() = default;
    explicit RasterFunctionArguments(IPropertySet* values);  // shares the property set; null: no values
    using BasicFunctionArguments::GetDereferencedValue;
    using BasicFunctionArguments::GetValue;
    bool has(const wchar_t* name);
    template <class T> ComPtr<T> object(const wchar_t* name) {
        ComPtr<IUnknown> value;
        GetValue(name, &value);
        return query<T>(value);
    }
    bool numbers(const wchar_t* name, std::vector<double>& list);  // false: missing, empty, or not numbers
    // Like GetValue, but E_INVALIDARG for a string that is neither empty nor numeric: the default `fallback` would silently change results.
    template <class Number> HRESULT number(const wchar_t* name, Number* value, std::type_identity_t<Number> fallback) {
        Variant rawValue;
        GetDereferencedValue(name, &rawValue);
        const HRESULT result = GetValue(name, value, fallback);
        return result == S_FALSE && rawValue.IsText() && rawValue != Variant(L"") ? E_INVALIDARG : result;
    }
    int32_t choice(const wchar_t* name, int32_t fallback);  // an enumeration value; -1, which is never one, for a non-numeric string

    HRESULT Resolve(IRow* row, IPropertySet* values) override { return ResolveFields(this, row, values); }
    HRESULT get_RasterName(IUnknown** nameOrObject) override;
    HRESULT get_Path(VARIANT* path) override;
    HRESULT put_Path(VARIANT path) override;
    HRESULT put_Names(IStringArray* names) override;
};

}
