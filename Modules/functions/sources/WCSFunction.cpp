/*
 * Declares a raster function that cannot open an input: asked for one, it answers with a bind
 * error for the Raster argument that carries the text of the given path. The argument class adds a
 * table of names and types to what PathArguments provides, and both classes are registered under
 * their own class ids.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/sources/PathArguments.h"

inline namespace tessarin {

namespace {

class WCSFunctionArguments final : public PathArguments<WCSFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_WCSFunctionArguments, functionId = CLSID_WCSFunction;
    static constexpr ArgumentType types[] = {
        {L"Raster", ResolveAndUpdate_ValueTypeString}, {L"Variables", ResolveAndUpdate_ValueTypeStringArray},
        {L"InterpolationMethod", ResolveAndUpdate_ValueTypeString}, {L"Format", ResolveAndUpdate_ValueTypeString},
        {L"BlockSize", ResolveAndUpdate_ValueTypeString}, {L"Subset", ResolveAndUpdate_ValueTypeString},
        {L"RangeSubset", ResolveAndUpdate_ValueTypeString}};
};

class WCSFunction final : public StoredByClass<WCSFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_WCSFunction;

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>&) override {  // there is no reader of web coverages
        Variant path;
        // The path is read just for the error; the output raster is left as it is.
        values.get_Path(&path);
        return ChainParamBindError(L"Raster", values.asUnknown(), norvDatasetTypeRaster, E_FAIL, path.Text());
    }
};

const RegisterClass<WCSFunctionArguments> argumentsRegistration{CLSID_WCSFunctionArguments, L"WCSFunctionArguments"};
const RegisterClass<WCSFunction> registration{CLSID_WCSFunction, L"WCSFunction"};

}

}
