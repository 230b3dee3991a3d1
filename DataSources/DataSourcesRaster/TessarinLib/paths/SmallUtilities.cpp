#include "paths/SmallUtilities.h"
#include <cstring>
#include "frame/frame.h"
#include "frame/libraryModule.h"
#include "functions/Values.h"

inline namespace tessarin {

namespace {

constexpr HRESULT commandFailed = HRESULT(0x8004803C);

template <class Visit> void eachText(IStringArray* array, Visit&& visit) {  // until the visitor returns true
    int32_t count = 0;
    if (array) array->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString text;
        if (SUCCEEDED(array->get_Element(i, &text)) && visit(text)) return;
    }
}

template <class Visit> void eachNumber(IDoubleArray* array, Visit&& visit) {
    int32_t count = 0;
    if (array) array->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        double value = 0;
        if (SUCCEEDED(array->get_Element(i, &value)) && visit(value)) return;
    }
}

constexpr const wchar_t* pixelTypeNames[]{L"1_BIT",
                                          L"2_BIT",
                                          L"4_BIT",
                                          L"8_BIT_UNSIGNED",
                                          L"8_BIT_SIGNED",
                                          L"16_BIT_UNSIGNED",
                                          L"16_BIT_SIGNED",
                                          L"32_BIT_UNSIGNED",
                                          L"32_BIT_SIGNED",
                                          L"32_BIT_FLOAT",
                                          L"64_BIT",
                                          L"32_BIT_COMPLEX_FLOAT",
                                          L"64_BIT_COMPLEX_FLOAT",
                                          L"16_BIT_COMPLEX",
                                          L"32_BIT_COMPLEX",
                                          L"8_BYTE_RAW",
                                          L"10_BYTE_RAW",
                                          L"12_BYTE_RAW",
                                          L"16_BYTE_RAW",
                                          L"20_BYTE_RAW",
                                          L"24_BYTE_RAW",
                                          L"32_BYTE_RAW",
                                          L"36_BYTE_RAW"};

template <class Array> HRESULT valuesAs(IJSONArray* json, int32_t count, const GUID& clsid, VARTYPE type, IUnknown** values) {
    const auto result = createObject<Array>(clsid);
    if (!result) return E_FAIL;
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        VARIANT_BOOL found = VARIANT_FALSE;
        if (FAILED(json->GetValue(i, &value, &found)) || FAILED(ChangeVariantType(&value, &value, 0, type))) return E_INVALIDARG;
        if constexpr (std::is_same_v<Array, ILongArray>) RETURN_IF_FAILED(result->Add(value.lVal));
        else if constexpr (std::is_same_v<Array, IDoubleArray>) RETURN_IF_FAILED(result->Add(value.dblVal));
        else RETURN_IF_FAILED(result->Add(value.bstrVal));
    }
    return query<IUnknown>(result).copyTo(values);
}

}

namespace RasterUtil {

bool MatchPrefix(IStringArray* prefixes, const wchar_t* text) {
    bool found = false;
    eachText(prefixes, [&](const BString& prefix) { return prefix.IsEmpty() || (found = String(text).BeginsWithNoCase(prefix)); });
    return found;
}

bool ValueFound(IStringArray* values, const wchar_t* text) {
    bool found = false;
    eachText(values, [&](const BString& value) { return found = !value.IsEmpty() && CompareNoCase(value, text) == 0; });
    return found;
}

bool ValueFound(IDoubleArray* values, double value) {
    bool found = false;
    eachNumber(values, [&](double element) { return found = element == value; });
    return found;
}

HRESULT AddUnique(IStringArray* source, IStringArray* target) {
    if (!source || !target) return E_INVALIDARG;
    eachText(source, [&](const BString& text) {
        if (!text.IsEmpty() && !MatchPrefix(target, text)) target->Add(text);
        return false;
    });
    return S_OK;
}

HRESULT AddUnique(IDoubleArray* source, IDoubleArray* target) {
    if (!source || !target) return E_INVALIDARG;
    eachNumber(source, [&](double value) {
        if (!ValueFound(target, value)) target->Add(value);
        return false;
    });
    return S_OK;
}

HRESULT Minmax(IDoubleArray* values, double& minimum, double& maximum) {
    if (!values) return E_INVALIDARG;
    eachNumber(values, [&](double value) {
        if (minimum > maximum) minimum = maximum = value;  // the range is still empty
        if (minimum > value) minimum = value;
        if (value > maximum) maximum = value;
        return false;
    });
    return S_OK;
}

void SetSize(BaseArray<double>& values, int32_t count) {
    values.Clear();
    values.Resize(std::max(count, 0));
}

rstPixelType ConvertPixelType(const wchar_t* name) {
    for (size_t i = 0; name && i < std::size(pixelTypeNames); ++i)
        if (CompareNoCase(name, pixelTypeNames[i]) == 0) return rstPixelType(i);
    return rstPixelUnknown;
}

BString ConvertPixelType(rstPixelType type) {
    return type >= 0 && size_t(type) < std::size(pixelTypeNames) ? pixelTypeNames[type] : L"UNKNOWN";
}

HRESULT SaveObject(IUnknown* object, IMemoryBlobStream** stream) {
    RETURN_IF_FAILED(answer(nullptr, stream));
    if (!query<IPersistStream>(object)) return E_INVALIDARG;
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    if (!blob) return E_OUTOFMEMORY;
    const HRESULT status = ::SaveObject(object, blob.get(), 0);
    return status == S_OK ? blob.copyTo(stream) : status;
}

HRESULT CompareObject(IUnknown* first, IUnknown* second) {
    if (first == second) return S_OK;
    ComPtr<IMemoryBlobStream> a, b;
    void *dataA = nullptr, *dataB = nullptr;
    int32_t sizeA = 0, sizeB = 0;
    if (!first || !second || SaveObject(first, &a) != S_OK || SaveObject(second, &b) != S_OK) return S_FALSE;
    a->GetMemory(&dataA, &sizeA);
    b->GetMemory(&dataB, &sizeB);
    return sizeA == sizeB && (sizeA == 0 || std::memcmp(dataA, dataB, size_t(sizeA)) == 0) ? S_OK : S_FALSE;
}

HRESULT Execute(const wchar_t* program, const wchar_t* arguments) {
    const auto fail = [](HRESULT code, const wchar_t* message, const wchar_t* detail) {
        return ChainError(code, GUID_NULL, L"", message, detail);
    };
    FileSystemPath path(program);
    if (PathIsRelativeW(program)) {
        path = FileSystemPath(FileSystemPath(GetModuleFileNameW(libraryModule())).GetPath(false));
        path.AppendFile(program);
    }
    const String command = String().Format(L"\"%s\" %s", static_cast<const wchar_t*>(path), arguments ? arguments : L"");
    Process process;
    if (!process.Start(command)) return fail(E_FAIL, command, L"");
    RasterStatusHelper status(nullptr);
    while (!process.Wait(2000))
        if (status.IsCancelled()) process.Terminate(E_ABORT);
    const HRESULT code = process.ExitCode();
    if (code == E_ABORT) return fail(code, L"Operation cancelled by user", path);
    if (code == E_OUTOFMEMORY) return fail(code, L"Failed because of out of memory", path);
    const bool isSuccess = code == 0 || (code > 0 && process.HasFullExitCode());  // a plain exit code other than 0 is a failure
    return isSuccess ? S_OK : fail(commandFailed, L"Failed to execute command.", path);
}

HRESULT JSONToRasterArray(IJSONArray* json, IArray** rasters) {
    if (!json) return E_INVALIDARG;
    if (!rasters) return E_POINTER;
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    const auto result = createObject<IArray>(CLSID_ObjectArray);
    int32_t count = 0;
    if (!opener || !result) return E_FAIL;
    RETURN_IF_FAILED(json->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        VARIANT_BOOL found = VARIANT_FALSE;
        ComPtr<IUnknown> object;
        json->GetValue(i, &value, &found);
        if (value.IsText()) opener->OpenObject(value.bstrVal, &object);
        else {
            const auto description = query<IJSONObject>(value.Object());
            BString text;
            if (!description) return E_INVALIDARG;
            RETURN_IF_FAILED(description->ToText(0, &text));
            RETURN_IF_FAILED(opener->OpenObject(text, &object));
        }
        if (!object) return E_INVALIDARG;  // the opener does not fail if there is nothing to open
        RETURN_IF_FAILED(result->Add(object.get()));
    }
    return result.copyTo(rasters);
}

HRESULT JSONToValueArray(IJSONArray* json, IUnknown** values) {
    if (!json) return E_INVALIDARG;
    if (!values) return E_POINTER;
    int32_t count = 0;
    if (FAILED(json->get_Count(&count)) || count == 0) return S_FALSE;
    Variant first;
    VARIANT_BOOL found = VARIANT_FALSE;
    json->GetValue(0, &first, &found);
    if (first.IsInteger()) return valuesAs<ILongArray>(json, count, CLSID_LongArray, VT_I4, values);
    if (first.IsNumeric()) return valuesAs<IDoubleArray>(json, count, CLSID_DoubleArray, VT_R8, values);
    return valuesAs<IStringArray>(json, count, CLSID_StringArray, VT_BSTR, values);
}

bool WillLog(ILog* log, int32_t level) {
    const auto filter = query<ILogFilter>(log);
    VARIANT_BOOL isAccepted = VARIANT_FALSE;
    return log && (!filter || (SUCCEEDED(filter->WillLog(level, &isAccepted)) && isAccepted == VARIANT_TRUE));
}

}

}
