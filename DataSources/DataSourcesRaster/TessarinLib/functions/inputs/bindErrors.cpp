#include "frame/ErrorChain.h"
#include "functions/Values.h"
#include "functions/base/BasicFunction.h"
#include "util/Create.h"

inline namespace tessarin {

namespace {

constexpr HRESULT RASTER_E_OPEN = HRESULT(0x80048018);
enum Text : uint32_t { parameterText = 389, bindText = 390, bindTextAfterMessage = 391 };

String ignoredArguments() {
    const auto cache = createObject<IRasterObjectCache>(CLSID_RasterObjectCache);
    ComPtr<IUnknown> entry;
    Variant names;
    if (cache) cache->Get(Variant(L"_IgnoreFunctionArguments_"), &entry);
    const auto holder = query<IValueHolder>(entry);
    return holder && SUCCEEDED(holder->get_Value(&names)) && names.IsText() ? names.Text() : String(L"");
}

String nameOf(IUnknown* object) {  // of a dataset that does not open; argument sets may hold its path
    Variant path;
    if (const auto arguments = query<IRasterFunctionArguments>(object)) arguments->GetValue(L"Raster"_bstr, &path);
    if (path.IsText()) return path.Text();
    const auto name = query<IName>(object);
    const auto dataset = name ? query<IDatasetName>(object) : nullptr;
    BString text;
    if (name) name->get_NameString(&text);
    if (dataset && text.IsEmpty()) dataset->get_Name(&text);
    return text;
}

bool isEmpty(const wchar_t* text) { return !text || !*text; }

}

HRESULT BasicFunction::PrepareArguments(IUnknown* arguments, IRasterFunctionArguments** prepared) {
    if (!prepared) return E_POINTER;
    *prepared = nullptr;
    ComPtr<IRasterFunctionArguments> result = query<IRasterFunctionArguments>(arguments);
    if (!result) return E_INVALIDARG;
    const DelimitedList ignored(ignoredArguments(), L';');
    if (ignored.Count() > 0) {  // the caller's set stays whole
        ComPtr<IUnknown> copy;
        RETURN_IF_FAILED(CloneObject(arguments, &copy));
        result = query<IRasterFunctionArguments>(copy);
        if (!result) return E_FAIL;
    }
    for (const String& name : ignored) {
        Variant value;
        const BString key(name);
        if (result->GetValue(key, &value) == S_OK) result->Remove(key);
    }
    return result.copyTo(prepared);
}

HRESULT BasicFunction::InvalidRaster(IUnknown* input, const wchar_t* label) {
    ComPtr<IUnknown> object;
    Dereference(input, &object);
    String detail = nameOf(object.get());
    if (!isEmpty(label)) detail = detail.IsEmpty() ? String(label) : String().Format(L"[%s]: %s", label, detail);
    return RasterUtil::ChainError(RASTER_E_OPEN, IRasterFunction::iid, m_name, nullptr, detail);
}

HRESULT BasicFunction::ChainParamBindError(const wchar_t* parameter, HRESULT failure, const wchar_t* detail) {
    return ChainParamBindError(parameter, nullptr, norvDatasetType(-1), failure, detail);
}

HRESULT BasicFunction::ChainParamBindError(const wchar_t* parameter, IUnknown* value, norvDatasetType type, HRESULT failure, const wchar_t* detail) {
    const bool isRaster = value && type == norvDatasetTypeRaster;
    const HRESULT code = isRaster ? InvalidRaster(value, nullptr) : failure;
    const String message = String().Format(RasterUtil::LoadStringW(parameterText), parameter);
    return ChainBindError(code, message, detail, !isRaster);
}

HRESULT BasicFunction::ChainBindError(HRESULT failure, const wchar_t* message, const wchar_t* detail, bool chainOwnText) {
    const HRESULT code = FAILED(failure) ? failure : E_INVALIDARG;
    if (const String own = chainOwnText ? RasterUtil::LoadErrorString(code, true) : String(); !own.IsEmpty()) {
        RasterUtil::ChainError(code, IRasterFunction::iid, m_name, own, detail);
        detail = nullptr;
    }
    const String sentence = isEmpty(message) ? String().Format(RasterUtil::LoadStringW(bindText), m_name, m_errorContext)
                                             : String().Format(RasterUtil::LoadStringW(bindTextAfterMessage), message, m_name, m_errorContext);
    return RasterUtil::ChainError(code, IRasterFunction::iid, m_name, sentence, detail);
}

}
