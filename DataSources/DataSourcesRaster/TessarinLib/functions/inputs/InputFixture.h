// A minimal raster function that exposes the methods of its base class for inputs.
#pragma once
#include "Modules/testing/testing.h"
#include "functions/functions.h"

// Helpers for tests of input handling: a raster function whose inherited input methods can be
// called from outside, and a variable that leads back to itself. The first gives direct access to
// the base class, the second shows whether code that follows variables comes to an end.
inline namespace tessarin {

struct InputFunction : ComObject<InputFunction, BasicFunction> {
    using BasicFunction::ChainBindError, BasicFunction::ChainParamBindError, BasicFunction::ComputeCellsize, BasicFunction::ComputeExtent,
        BasicFunction::ComputeSpatialReference, BasicFunction::CopyArguments, BasicFunction::CopyXform, BasicFunction::CreateScalingXform,
        BasicFunction::Dereference, BasicFunction::InvalidRaster, BasicFunction::MakeBaseArray, BasicFunction::Open, BasicFunction::OpenNC,
        BasicFunction::OpenRaster, BasicFunction::OpenRasters, BasicFunction::PrepareArguments, BasicFunction::ResetRaster,
        BasicFunction::SynchronizeConstantZ, BasicFunction::m_resampling;

    InputFunction() : ComObject(norvVeltisVersionOldest) {
        // ChainBindError inserts this name and the context below into its sentences, so tests can
        // expect fixed text.
        m_name = L"Test";
        m_errorContext = L"first input";
    }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
};

struct EndlessVariable : ComObject<EndlessVariable, IRasterFunctionVariable> {  // its value is itself
    HRESULT get_Name(BSTR*) override { return E_NOTIMPL; }
    HRESULT put_Name(BSTR) override { return E_NOTIMPL; }
    // The Variant holds a reference to this object, and Detach hands it over to the caller, who
    // has to clear the value.
    HRESULT get_Value(VARIANT* value) override { *value = Variant(asUnknown()).Detach(); return S_OK; }
    HRESULT put_Value(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_Aliases(IStringArray**) override { return E_NOTIMPL; }
    HRESULT get_IsDataset(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT put_IsDataset(VARIANT_BOOL) override { return E_NOTIMPL; }
};

}
