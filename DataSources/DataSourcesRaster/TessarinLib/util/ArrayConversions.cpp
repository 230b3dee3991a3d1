#include "util/ArrayConversions.h"

inline namespace tessarin {

namespace {

template <class Array, class Value> HRESULT toArray(const Value* values, int32_t count, const GUID& clsid, Array** array) {
    RETURN_IF_FAILED(answer(nullptr, array));
    const auto result = createObject<Array>(clsid);
    if (!result) return E_FAIL;
    for (int32_t i = 0; values && i < count; ++i) RETURN_IF_FAILED(result->Add(values[i]));
    return result.copyTo(array);
}

HRESULT elementOf(IDoubleArray* array, int32_t index, double* value) { return array->get_Element(index, value); }
HRESULT elementOf(IJSONArray* array, int32_t index, double* value) { return array->GetDouble(index, value, nullptr); }

template <class Array> HRESULT toNewBuffer(Array* array, double** values, int32_t* count) {
    if (!values || !count) return E_POINTER;
    *values = nullptr;
    *count = 0;
    int32_t length = 0;
    if (!array || FAILED(array->get_Count(&length)) || length < 1) return S_FALSE;
    *values = new (std::nothrow) double[size_t(length)]();
    if (!*values) return E_OUTOFMEMORY;
    *count = length;
    for (int32_t i = 0; i < length; ++i) elementOf(array, i, *values + i);
    return S_OK;
}

template <class Array> HRESULT toBuffer(Array* array, double* values, int32_t length) {
    if (!array) return E_INVALIDARG;
    if (!values) return E_POINTER;
    int32_t count = 0;
    RETURN_IF_FAILED(array->get_Count(&count));
    for (int32_t i = 0; i < std::min(count, length); ++i) elementOf(array, i, values + i);
    return S_OK;
}

template <class Source, class Target, class Convert>
HRESULT convert(Source* source, const GUID& clsid, Target** result, Convert&& element) {
    if (!source) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    const auto target = createObject<Target>(clsid);
    if (!target) return E_FAIL;
    int32_t count = 0;
    RETURN_IF_FAILED(source->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(element(*target, i));
    return target.copyTo(result);
}

template <class Visit> bool visitNumbers(SAFEARRAY* array, Visit&& visit) {  // false for element types that are not numbers
    VARTYPE type = VT_EMPTY;
    void* data = nullptr;
    if (FAILED(SafeArrayGetVartype(array, &type)) || FAILED(SafeArrayAccessData(array, &data))) return false;
    switch (type) {
        case VT_I1: visit(static_cast<const int8_t*>(data)); return true;
        case VT_UI1: visit(static_cast<const uint8_t*>(data)); return true;
        case VT_I2: visit(static_cast<const int16_t*>(data)); return true;
        case VT_UI2: visit(static_cast<const uint16_t*>(data)); return true;
        case VT_I4: visit(static_cast<const int32_t*>(data)); return true;
        case VT_UI4: visit(static_cast<const uint32_t*>(data)); return true;
        case VT_R4: visit(static_cast<const float*>(data)); return true;
        case VT_R8: visit(static_cast<const double*>(data)); return true;
        default: return false;
    }
}

bool bounds(SAFEARRAY* array, int32_t& first, int32_t& last) {
    return array && SafeArrayGetDim(array) == 1 && SUCCEEDED(SafeArrayGetLBound(array, 1, &first))
           && SUCCEEDED(SafeArrayGetUBound(array, 1, &last));
}

int32_t asLong(const Variant& value) {
    Variant number;
    return SUCCEEDED(VariantChangeTypeEx(&number, &value, 0, 0, VT_I4)) ? number.lVal : 0;
}

}

bool VariantArrayToDouble(const VARIANT& array, int32_t index, double* value) {
    if (!(array.vt & VT_ARRAY) || !value) return false;
    SAFEARRAY* const elements = array.vt & VT_BYREF ? *array.pparray : array.parray;
    int32_t first = 0, last = -1;
    if (!bounds(elements, first, last) || index < first || index > last) return false;
    visitNumbers(elements, [&](const auto* numbers) { *value = double(numbers[index - first]); });
    return true;
}

void VariantFromPixelType(double value, rstPixelType type, VARIANT* result) {
    if (!result) return;
    const auto low = [value] { return saturated<int64_t>(value); };  // its low bits are the result
    switch (type) {
        case rstPixelU8: result->vt = VT_UI1; result->bVal = uint8_t(low()); break;
        case rstPixelS8: result->vt = VT_I1; result->cVal = int8_t(low()); break;
        case rstPixelU16: result->vt = VT_UI2; result->uiVal = uint16_t(low()); break;
        case rstPixelS16: case rstPixelC16: result->vt = VT_I2; result->iVal = int16_t(low()); break;
        case rstPixelU32: result->vt = VT_UI4; result->ulVal = uint32_t(low()); break;
        case rstPixelS32: case rstPixelC32: result->vt = VT_I4; result->lVal = saturated<int32_t>(value); break;
        case rstPixelF32: case rstPixelC64: result->vt = VT_R4; result->fltVal = float(value); break;
        case rstPixelF64: case rstPixelC128: result->vt = VT_R8; result->dblVal = value; break;
        default: break;
    }
}

HRESULT LongToArray(const int32_t* values, int32_t count, ILongArray** array) { return toArray(values, count, CLSID_LongArray, array); }
HRESULT DoubleToArray(const double* values, int32_t count, IDoubleArray** array) {
    return toArray(values, count, CLSID_DoubleArray, array);
}

HRESULT DoubleToArray(const double* values, int32_t count, IJSONArray* array) {
    if (!array) return E_INVALIDARG;
    for (int32_t i = 0; values && i < count; ++i) RETURN_IF_FAILED(array->AddValue(Variant(values[i])));
    return S_OK;
}

HRESULT ArrayToDouble(IDoubleArray* array, double** values, int32_t* count) { return toNewBuffer(array, values, count); }
HRESULT ArrayToDouble(IDoubleArray* array, double* values, int32_t length) { return toBuffer(array, values, length); }
HRESULT ArrayToDouble(IJSONArray* array, double** values, int32_t* count) { return toNewBuffer(array, values, count); }
HRESULT ArrayToDouble(IJSONArray* array, double* values, int32_t length) { return toBuffer(array, values, length); }

HRESULT ArrayToDouble(IJSONArray* json, IDoubleArray** array) {
    return convert(json, CLSID_DoubleArray, array, [json](IDoubleArray& target, int32_t i) {
        double value = 0;
        json->GetDouble(i, &value, nullptr);
        return target.Add(value);
    });
}

HRESULT VariantArrayToArray(IVariantArray* array, IArray** result) {
    return convert(array, CLSID_ObjectArray, result, [array](IArray& target, int32_t i) -> HRESULT {
        Variant value;
        RETURN_IF_FAILED(array->get_Element(i, &value));
        return target.Add(value.Object().get());
    });
}

HRESULT LongArrayToDoubleArray(ILongArray* array, IDoubleArray** result) {
    return convert(array, CLSID_DoubleArray, result, [array](IDoubleArray& target, int32_t i) -> HRESULT {
        int32_t value = 0;
        RETURN_IF_FAILED(array->get_Element(i, &value));
        return target.Add(value);
    });
}

HRESULT DoubleArrayToLongArray(IDoubleArray* array, ILongArray** result) {
    return convert(array, CLSID_LongArray, result, [array](ILongArray& target, int32_t i) -> HRESULT {
        double value = 0;
        RETURN_IF_FAILED(array->get_Element(i, &value));
        return target.Add(saturated<int32_t>(value));
    });
}

HRESULT CopyStrings(IStringArray* source, IStringArray* target) {
    if (!source || !target) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(source->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString text;
        RETURN_IF_FAILED(source->get_Element(i, &text));
        RETURN_IF_FAILED(target->Add(text));
    }
    return S_OK;
}

HRESULT CopyDoubleValues(IDoubleArray* source, IDoubleArray* target) {
    if (!source || !target) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(source->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        double value = 0;
        RETURN_IF_FAILED(source->get_Element(i, &value));
        RETURN_IF_FAILED(target->Add(value));
    }
    return S_OK;
}

int32_t QueryIndexes(const VARIANT& indexes, int32_t* result) {
    if (!result) return 0;
    if (!(indexes.vt & VT_ARRAY)) {
        *result = asLong(Variant(indexes));
        return 1;
    }
    SAFEARRAY* const elements = indexes.vt & VT_BYREF ? *indexes.pparray : indexes.parray;
    int32_t first = 0, last = -1;
    VARTYPE type = VT_EMPTY;
    if (!bounds(elements, first, last) || FAILED(SafeArrayGetVartype(elements, &type))) return 0;
    const int32_t count = last - first + 1;
    if (type == VT_VARIANT) {
        for (int32_t i = 0; i < count; ++i) {
            Variant value;
            const int32_t index = first + i;
            result[i] = SUCCEEDED(SafeArrayGetElement(elements, &index, static_cast<VARIANT*>(&value))) ? asLong(value) : 0;
        }
        return count;
    }
    const bool areNumbers = visitNumbers(elements, [&]<class Number>(const Number* numbers) {
        for (int32_t i = 0; i < count; ++i)
            if constexpr (std::is_floating_point_v<Number>) result[i] = saturated<int32_t>(numbers[i]);
            else result[i] = int32_t(numbers[i]);
    });
    return areNumbers ? count : 0;
}

}
