/*
 * Prepares the arguments of a raster function for binding and builds the chain of errors if
 * binding fails. The ChainParamBindError overloads add the name of the parameter and end in
 * ChainBindError, which adds the function and its context. For a raster value, InvalidRaster first
 * records which raster could not be opened.
 */
#include "frame/ErrorChain.h"
#include "functions/Values.h"
#include "functions/base/BasicFunction.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

// Numbers of the texts loaded by LoadStringW. Their placeholders must match the Format calls
// below: the parameter; name and context; message, name and context.
enum Text : uint32_t { parameterText = 389, bindText = 390, bindTextAfterMessage = 391 };

// The list lies in the object cache as one text, separated by semicolons. A missing entry or a
// value that is not text gives an empty list.
String ignoredArguments() {
    const auto cache = createObject<IRasterObjectCache>(CLSID_RasterObjectCache);
    ComPtr<IUnknown> entry;
    Variant names;
    if (cache) cache->Get(Variant(L"_IgnoreFunctionArguments_"), &entry);
    const auto holder = query<IValueHolder>(entry);
    return holder && SUCCEEDED(holder->get_Value(&names)) && names.IsText() ? names.Text() : String(L"");
}

String nameOf(IUnknown* object) {  // of a dataset that cannot be opened
    const auto name = query<IName>(object);
    const auto dataset = name ? query<IDatasetName>(object) : nullptr;
    BString text;
    if (name) name->get_NameString(&text);
    if (dataset && text.IsEmpty()) dataset->get_Name(&text);
    return text;
}

bool isEmpty(const wchar_t* text) { return !text || !*text; }

}

// If nothing is to be ignored, the result is the caller's own object. Otherwise it is a copy, of
// the same class where that can be created, without the ignored arguments.
HRESULT BasicFunction::PrepareArguments(IUnknown* arguments, IRasterFunctionArguments** prepared) {
    RETURN_IF_FAILED(answer(nullptr, prepared));
    ComPtr<IRasterFunctionArguments> result = query<IRasterFunctionArguments>(arguments);
    if (!result) return E_INVALIDARG;
    const DelimitedList ignored(ignoredArguments(), L';');
    if (ignored.Count() > 0) {  // the caller's set must not change
        GUID clsid{};
        ComPtr<IRasterFunctionArguments> copy;
        const auto persist = query<IPersist>(arguments);
        if (!persist || FAILED(persist->GetClassID(&clsid)) || FAILED(HxCreateInstance(clsid, copy)))
            RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFunctionArguments, copy));
        RETURN_IF_FAILED(CopyArguments(result.get(), copy.get()));
        // The base path has an interface of its own and is set on the copy separately.
        if (const auto pathSupport = query<IBasePathSupport>(copy)) pathSupport->put_BasePath(BasePathOf(arguments));
        result = copy;
    }
    for (const String& name : ignored) {
        Variant value;
        const BString key(name);
        if (result->GetValue(key, &value) == S_OK) result->Remove(key);
    }
    return result.copyTo(prepared);
}

// A path given as text in the argument Raster is preferred to the name of the object. With the
// label Pan and the path a.tif the detail is "[Pan]: a.tif"; without a path it is the label alone.
HRESULT BasicFunction::InvalidRaster(IUnknown* input, const wchar_t* label) {
    ComPtr<IUnknown> object;
    Variant path;
    Dereference(input, &object);
    if (const auto arguments = query<IRasterFunctionArguments>(input)) arguments->GetValue(L"Raster"_bstr, path.Out());
    String detail = path.IsText() ? path.Text() : nameOf(object.get());
    if (!isEmpty(label)) detail = detail.IsEmpty() ? String(label) : String().Format(L"[%s]: %s", label, detail);
    return RasterUtil::ChainError(RASTER_E_OPEN, IRasterFunction::iid, m_name, nullptr, detail);
}

HRESULT BasicFunction::ChainParamBindError(const wchar_t* parameter, HRESULT failure, const wchar_t* detail) {
    return ChainParamBindError(parameter, nullptr, norvDatasetTypeNone, failure, detail);
}

HRESULT BasicFunction::ChainParamBindError(const wchar_t* parameter, IUnknown* value, norvDatasetType type, HRESULT failure,
                                           const wchar_t* detail) {
    // For a raster the error from InvalidRaster replaces the failure passed in, and its own text
    // is left out later because the chain already describes it.
    const bool isRaster = value && type == norvDatasetTypeRaster;
    const HRESULT code = isRaster ? InvalidRaster(value, nullptr) : failure;
    const String message = String().Format(RasterUtil::LoadStringW(parameterText), parameter);
    return ChainBindError(code, message, detail, !isRaster);
}

HRESULT BasicFunction::ChainBindError(HRESULT failure, const wchar_t* message, const wchar_t* detail, bool chainOwnText) {
    // A success code cannot stand for an error, so it becomes E_INVALIDARG.
    const HRESULT code = FAILED(failure) ? failure : E_INVALIDARG;
    if (const String errorText = chainOwnText ? RasterUtil::LoadErrorString(code, true) : String(); !errorText.IsEmpty()) {
        RasterUtil::ChainError(code, IRasterFunction::iid, m_name, errorText, detail);
        // The detail is now attached to the error text and must not appear again with the sentence
        // below. If no such text was found, the sentence carries it.
        detail = nullptr;
    }
    const String sentence = isEmpty(message)
                                ? String().Format(RasterUtil::LoadStringW(bindText), m_name, m_errorContext)
                                : String().Format(RasterUtil::LoadStringW(bindTextAfterMessage), message, m_name, m_errorContext);
    return RasterUtil::ChainError(code, IRasterFunction::iid, m_name, sentence, detail);
}

}
