#pragma once
#include "Modules/functions/pixels/StoredByClass.h"
#include "functions/templates/TemplateResolution.h"

inline namespace tessarin {

// The argument set of every function without one of its own. Functions look into any set through one of these, for the typed getters.
class RasterFunctionArguments final
    : public StoredByClass<RasterFunctionArguments, BasicFunctionArguments, IRasterNameArguments, IPathFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_RasterFunctionArguments;
    RasterFunctionArguments() = default;
    explicit RasterFunctionArguments(IPropertySet* values);  // shared with their owner; null: none
    using BasicFunctionArguments::GetDereferencedValue;
    using BasicFunctionArguments::GetValue;
    bool has(const wchar_t* name);
    template <class T> ComPtr<T> object(const wchar_t* name) {
        ComPtr<IUnknown> value;
        GetValue(name, &value);
        return query<T>(value);
    }
    bool numbers(const wchar_t* name, std::vector<double>& list);  // false: none, or no numbers
    // As GetValue, but a text that is no number fails: the usual one in its place would give other results without a word.
    template <class Number> HRESULT number(const wchar_t* name, Number* value, std::type_identity_t<Number> usual) {
        Variant given;
        GetDereferencedValue(name, &given);
        const HRESULT result = GetValue(name, value, usual);
        return result == S_FALSE && given.IsText() && given != Variant(L"") ? E_INVALIDARG : result;
    }
    int32_t choice(const wchar_t* name, int32_t usual);  // by its number; -1, which no choice has, for a text that is none

    HRESULT Resolve(IRow* row, IPropertySet* values) override { return ResolveFields(this, row, values); }
    HRESULT get_RasterName(IUnknown** nameOrObject) override;
    HRESULT get_Path(VARIANT* path) override;
    HRESULT put_Path(VARIANT path) override;
    HRESULT put_Names(IStringArray* names) override;
};

}
