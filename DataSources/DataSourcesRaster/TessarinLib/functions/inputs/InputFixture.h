// The smallest raster function, which shows what functions get from their base to deal with inputs.
#pragma once
#include "Modules/testing/testing.h"
#include "functions/functions.h"

struct InputFunction : ComObject<InputFunction, BasicFunction> {
    using BasicFunction::ChainBindError, BasicFunction::ChainParamBindError, BasicFunction::ComputeCellsize, BasicFunction::ComputeExtent,
        BasicFunction::ComputeSpatialReference, BasicFunction::CopyArguments, BasicFunction::CopyXform, BasicFunction::CreateScalingXform,
        BasicFunction::Dereference, BasicFunction::InvalidRaster, BasicFunction::MakeBaseArray, BasicFunction::Open, BasicFunction::OpenNC,
        BasicFunction::OpenRaster, BasicFunction::OpenRasters, BasicFunction::PrepareArguments, BasicFunction::ResetRaster,
        BasicFunction::SynchronizeConstantZ, BasicFunction::m_resampling;

    InputFunction() : ComObject(norvVeltisVersionOldest) {
        m_name = L"Test";
        m_errorContext = L"first input";
    }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
};

struct EndlessVariable : ComObject<EndlessVariable, IRasterFunctionVariable> {  // its value is itself
    HRESULT get_Name(BSTR*) override { return E_NOTIMPL; }
    HRESULT put_Name(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Value(VARIANT* value) override { return *value = Variant(asUnknown()).Detach(), S_OK; }
    HRESULT put_Value(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_Aliases(IStringArray**) override { return E_NOTIMPL; }
    HRESULT get_IsDataset(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT put_IsDataset(VARIANT_BOOL) override { return E_NOTIMPL; }
};

inline ComPtr<IRasterFunctionVariable> makeVariable(const Variant& value) {
    const auto variable = testing_support::create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    testing_support::check(variable->put_Value(value));
    return variable;
}

inline ComPtr<IArray> makeArray(std::initializer_list<ComPtr<IUnknown>> elements) {
    const auto array = testing_support::create<IArray>(CLSID_ObjectArray);
    for (const auto& element : elements) testing_support::check(array->Add(element.get()));
    return array;
}

inline ComPtr<IRasterFunctionArguments> makeArguments(std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    ComPtr<IRasterFunctionArguments> arguments;
    testing_support::check(CreateFunctionArguments(values, &arguments));
    return arguments;
}
