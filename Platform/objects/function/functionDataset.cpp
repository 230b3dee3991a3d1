/*
 * Creates function arguments and function raster datasets, registers the options object for path
 * listings, and recognises function files. Both creation functions clear the caller's output
 * first, build the result in a local pointer and hand it over as the last step, so a failure in
 * between leaves the output null.
 */
#include "platform.h"

inline namespace tessarin {

HRESULT CreateFunctionArguments(std::initializer_list<std::pair<const wchar_t*, Variant>> values, IRasterFunctionArguments** arguments) {
    RETURN_IF_FAILED(answer(nullptr, arguments));
    ComPtr<IRasterFunctionArguments> result;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFunctionArguments, result));
    // Stops at the first value that is refused; the values stored before it are released with the
    // local object.
    for (const auto& [name, value] : values) RETURN_IF_FAILED(result->PutValue(BString(name), value));
    return result.copyTo(arguments);
}

HRESULT CreateFunctionDataset(const GUID& functionClass, IUnknown* arguments, IPropertySet* properties, IFunctionRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    ComPtr<IRasterFunction> function;
    RETURN_IF_FAILED(HxCreateInstance(functionClass, function));
    ComPtr<IFunctionRasterDataset> result;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, result));
    // Set before Init, which binds at once, so that the properties are already in place during
    // binding.
    if (properties) RETURN_IF_FAILED(result->put_Properties(properties));
    RETURN_IF_FAILED(result->Init(function.get(), arguments));
    return result.copyTo(dataset);
}

namespace {

class PathQueryOptions final : public ComObject<PathQueryOptions, IPathQueryOptions> {
public:
    HRESULT get_MissingOnly(VARIANT_BOOL* out) override { return answer(missingOnly, out); }
    HRESULT put_MissingOnly(VARIANT_BOOL value) override { missingOnly = value; return S_OK; }
    HRESULT get_FoldersOnly(VARIANT_BOOL* out) override { return answer(foldersOnly, out); }
    HRESULT put_FoldersOnly(VARIANT_BOOL value) override { foldersOnly = value; return S_OK; }

private:
    VARIANT_BOOL missingOnly = VARIANT_FALSE, foldersOnly = VARIANT_FALSE;
};

const RegisterClass<PathQueryOptions> registration{CLSID_PathQueryOptions, L"PathQueryOptions"};

}

// The extension is compared with its dot and without regard to case: "A.WVF" matches, "wvf" does
// not.
bool isFunctionFile(const wchar_t* name) {
    const String extension = FileSystemPath(name).GetExtension();
    return extension.CompareNoCase(L".wvf") == 0 || extension.CompareNoCase(L".wvfx") == 0;
}

}
