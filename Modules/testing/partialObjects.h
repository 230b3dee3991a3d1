// Interfaces of which a test needs only a few methods: a class derived from these overrides them, all others return E_NOTIMPL.
#pragma once
#include "platform.h"

inline namespace tessarin {

namespace testing_support {

// The stubs leave their output parameters untouched, so a caller has to test the HRESULT before it
// uses them. Because of `override`, a signature that changes in the interface stops compilation
// here instead of leaving an unrelated method behind.
struct PartialDataset : Implements<IRasterDataset> {
    HRESULT get_Format(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_SensorType(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_CompressionType(BSTR*) override { return E_NOTIMPL; }
    HRESULT CreateDefaultRaster(IRaster**) override { return E_NOTIMPL; }
    // Fails instead of answering VARIANT_FALSE: the caller gets an error, not a "no".
    HRESULT CanCopy(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT OpenFromFile(BSTR) override { return E_NOTIMPL; }
    HRESULT get_CompleteName(BSTR*) override { return E_NOTIMPL; }
};

// Works like PartialDataset. A test that serves only slices can override GetAllSlices alone; code
// that then asks for variable names or dimensions gets an error it has to handle.
struct PartialSlices : Implements<IMultidimensionalInfo3> {
    HRESULT AddVariable(BSTR, IUnknown*) override { return E_NOTIMPL; }
    HRESULT GetVariableInfo(BSTR, IPropertySet**) override { return E_NOTIMPL; }
    HRESULT GetVariableNames(IStringArray**) override { return E_NOTIMPL; }
    HRESULT GetDimensionNames(BSTR, IStringArray**) override { return E_NOTIMPL; }
    HRESULT GetDimensionInfo(BSTR, BSTR, IPropertySet**) override { return E_NOTIMPL; }
    HRESULT AddVariableDimension(BSTR, BSTR, IPropertySet*) override { return E_NOTIMPL; }
    HRESULT GetDimensionValues(BSTR, BSTR, IDoubleArray**, IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT SetDimensionValues(BSTR, BSTR, IDoubleArray*, IDoubleArray*) override { return E_NOTIMPL; }
    HRESULT AddDimensionValue(BSTR, BSTR, double, double) override { return E_NOTIMPL; }
    HRESULT get_GlobalProperties(IPropertySet**) override { return E_NOTIMPL; }
    HRESULT GetAllSlices(IArray**) override { return E_NOTIMPL; }
    HRESULT Narrow(IMultidimensionalDefinition*, IMultidimensionalInfo**) override { return E_NOTIMPL; }
    // Writes no number, which keeps "not implemented" distinct from a count of 0.
    HRESULT get_RasterCount(int32_t*) override { return E_NOTIMPL; }
    HRESULT get_Layout(int32_t*) override { return E_NOTIMPL; }
    // Setters fail too, so that a change is not silently dropped.
    HRESULT put_Layout(int32_t) override { return E_NOTIMPL; }
    HRESULT GetVariableSlices(BSTR, int32_t, IArray**) override { return E_NOTIMPL; }
    HRESULT MergeInfo(IMultidimensionalInfo*, int16_t, int16_t) override { return E_NOTIMPL; }
    // Reports neither empty nor filled; a test whose code depends on the answer must override it.
    HRESULT IsEmptyInfo(int16_t*) override { return E_NOTIMPL; }
    HRESULT ParseDimensionValue(BSTR, BSTR, BSTR, double*) override { return E_NOTIMPL; }
    HRESULT GenerateDimensionValues(BSTR, double, double, double, double, norvTimeUnits, int16_t, IDoubleArray**, IDoubleArray**) override {
        return E_NOTIMPL;
    }
};

}

}
