/*
 * Chooses, converts and compares the numbers that mark missing pixels, held in a VARIANT as one
 * number or as an array by band. Values are written through put, with putUnsigned and putSigned
 * looking for a small type that fits. ChangeType brings a value into the VARIANT type of a pixel
 * type, and NoDataAs goes on to the bytes of one element. GetNoDataElement lets callers read
 * single numbers and arrays alike. FixNoData joins these steps for a raster: it finds a value,
 * tries wider pixel types until changeAll succeeds, and stores both.
 */
#include "pixelops/noData.h"
#include <cstring>
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

// T must have exactly the size that `type` implies, for example uint16_t for VT_UI2, since only
// sizeof number bytes are filled. The old content is released first, so value must be an
// initialised VARIANT.
template <class T> void put(VARIANT* value, VARTYPE type, T number) {  // sets the whole record: comparisons include all of it
    VARIANT record{};
    record.vt = type;
    std::memcpy(record.bytes, &number, sizeof number);
    VariantClear(value);
    *value = record;
}

// Needs a value that is not negative. 300 becomes VT_UI2, 70000 VT_UI4 and 5e9 VT_R8; fractions
// are cut off in the integer types.
void putUnsigned(VARIANT* out, double value) {
    if (value <= 65535) put(out, VT_UI2, uint16_t(value));
    else if (value <= 4294967295.0) put(out, VT_UI4, uint32_t(value));
    else put(out, VT_R8, value);
}

// smallestType is the lower limit of the search: 100 becomes VT_I1, VT_I2 or VT_I4 when started
// from these, and 200 started from VT_I1 becomes VT_I2. NaN fails every comparison and so ends as
// VT_R8.
void putSigned(VARIANT* out, double value, VARTYPE smallestType) {
    if (smallestType == VT_I1 && value >= -128 && value <= 127) put(out, VT_I1, int8_t(value));
    else if (smallestType != VT_I4 && value >= -32768 && value <= 32767) put(out, VT_I2, int16_t(value));
    else if (value >= -2147483648.0 && value <= 2147483647.0) put(out, VT_I4, int32_t(value));
    else put(out, VT_R8, value);
}

// Number of bytes that count when two values are compared. It is 0 for VT_EMPTY and VT_NULL, so
// two such values are equal whatever their bytes hold.
uint32_t elementSize(VARTYPE type) {
    switch (type) {
    case VT_EMPTY: case VT_NULL: return 0;
    case VT_I1: case VT_UI1: return 1;
    case VT_I2: case VT_UI2: case VT_BOOL: return 2;
    case VT_I4: case VT_UI4: case VT_R4: case VT_INT: case VT_UINT: return 4;
    case VT_DECIMAL: return 16;
    default: return 8;
    }
}

// The array still belongs to the VARIANT, so callers must not destroy it. With VT_BYREF, the
// record holds a pointer to the array pointer.
SAFEARRAY* arrayOf(const VARIANT& value) {
    if (!(value.vt & VT_ARRAY)) return nullptr;
    return value.vt & VT_BYREF ? *value.pparray : value.parray;
}

// Looks at the first dimension only. Both bounds are inclusive: 0 and 2 mean three elements. Null
// or unreadable arrays count as empty.
int32_t countOf(SAFEARRAY* array) {
    int32_t low = 0, high = -1;
    if (!array || SafeArrayGetLBound(array, 1, &low) < 0 || SafeArrayGetUBound(array, 1, &high) < 0) return 0;
    return high - low + 1;
}

// A value that no pixel of the type has. If it were much larger, GDAL would never finish averaging 32-bit integers.
void getUnusedValue(rstPixelType type, VARIANT* value) {
    // The defaults of these types and of S16 are values that a pixel can have. U32 and S32
    // therefore get the number just above the range of U32, and S16 borrows 2147483647 from S32.
    if (type == rstPixelU32 || type == rstPixelS32) put(value, VT_R8, 4294967296.0);
    else GetNoDataValue(type == rstPixelS16 ? rstPixelS32 : type, value);
}

int32_t bandCountOf(const VARIANT& noData) { return noData.vt & VT_ARRAY ? countOf(arrayOf(noData)) : 1; }

// Converts into a temporary, so value keeps its type; number is set only on success.
bool readNumber(const VARIANT& value, double& number) {
    if (!Variant(value).IsNumeric()) return false;
    Variant numericValue;
    if (VariantChangeTypeEx(&numericValue, &value, LOCALE_USER_DEFAULT, 0, VT_R8) < 0) return false;
    number = numericValue.dblVal;
    return true;
}

}

HRESULT GetNoDataValue(rstPixelType type, VARIANT* value) {
    switch (type) {
    case rstPixelU1: case rstPixelU2: case rstPixelU4: put(value, VT_UI1, uint8_t(16)); break;
    // 256 does not fit in a byte, so the VARIANT type is wider than the pixel's own. The same goes
    // for S8 and U16 below.
    case rstPixelU8: put(value, VT_UI2, uint16_t(256)); break;
    case rstPixelS8: put(value, VT_I2, int16_t(256)); break;
    case rstPixelU16: put(value, VT_UI4, uint32_t(65536)); break;
    case rstPixelS16: case rstPixelC16: put(value, VT_I2, int16_t(32767)); break;
    case rstPixelU32: case rstPixelS32: case rstPixelC32: put(value, VT_I4, int32_t(2147483647)); break;
    case rstPixelF32: case rstPixelC64: put(value, VT_R4, 3.4e38f); break;
    case rstPixelF64: case rstPixelC128: put(value, VT_R8, 1.79e308); break;
    default: break;
    }
    return S_OK;
}

HRESULT ComputeNoDataValue(rstPixelType type, double minimum, double maximum, VARIANT* value) {
    // Written as a negation so that NaN limits are refused too.
    if (!(minimum <= maximum) || type < 0 || type > rstPixelU16) return S_OK;
    double lowest = 0, highest = 0;
    QueryMinMax(type, &lowest, &highest);
    // Zero is tried first, but only for types up to U4. U4 data from 2 to 15 give 0, data from 0
    // to 9 give 15, and data from 0 to 15 leave no free value.
    if (type <= rstPixelU4 && minimum > 0) put(value, VT_UI1, uint8_t(0));
    else if (!(highest > maximum)) return S_OK;
    else if (type == rstPixelU16) put(value, VT_UI2, uint16_t(highest));
    else put(value, VariantTypeOf(type), uint8_t(highest));
    return S_OK;
}

HRESULT MakeNoData(double value, rstPixelType type, VARIANT& noData) {
    switch (type) {
    case rstPixelF32: case rstPixelC64: put(&noData, VT_R4, float(value)); break;
    case rstPixelF64: case rstPixelC128: put(&noData, VT_R8, value); break;
    case rstPixelU1: case rstPixelU2: case rstPixelU4: case rstPixelU8:
        // 200 stays a byte, 256 goes to putUnsigned and becomes VT_UI2, and -1.5 goes to putSigned
        // and becomes VT_I1 with the value -1. NaN fails both tests and ends as VT_R8.
        if (value >= 0 && value <= 255) put(&noData, VT_UI1, uint8_t(value));
        else if (value > 255) putUnsigned(&noData, value);
        else putSigned(&noData, value, VT_I1);
        break;
    case rstPixelU16:
        if (value >= 0) putUnsigned(&noData, value);
        else putSigned(&noData, value, VT_I1);
        break;
    case rstPixelU32:
        // Values within the range keep VT_UI4, even small ones such as 3. Outside it, -7 becomes
        // VT_I1 and 5e9 VT_R8.
        if (value >= 0 && value <= 4294967295.0) put(&noData, VT_UI4, uint32_t(value));
        else putSigned(&noData, value, VT_I1);
        break;
    case rstPixelS8: putSigned(&noData, value, VT_I1); break;
    case rstPixelS16: case rstPixelC16: putSigned(&noData, value, VT_I2); break;
    case rstPixelS32: case rstPixelC32: putSigned(&noData, value, VT_I4); break;
    default: VariantClear(&noData); noData = VARIANT{}; break;
    }
    return S_OK;
}

HRESULT MakeNoData(BaseArray<VARIANT>& values, VARTYPE& type, VARIANT& noData, rstPixelType pixels) {
    VariantClear(&noData);
    noData = VARIANT{};
    if (values.Count() == 0) return S_OK;

    Variant unusedValue;
    if (type == VT_EMPTY) {
        rstPixelType widest = rstPixelUnknown;
        bool hasGaps = false;
        for (const VARIANT& value : values) {
            // Elements whose VARIANT type matches no pixel type have no say in the choice of the
            // common type.
            if (value.vt == VT_EMPTY) hasGaps = true;
            else if (const rstPixelType next = VTToPixelType(value.vt); next >= 0) widest = widest < 0 ? next : MaxPixelType(widest, next);
        }
        if (widest == rstPixelUnknown) return S_OK;
        // The filler can widen the array. For {7 as VT_UI1, empty} and U8 pixels, the filler is
        // 256 as VT_UI2, so the common type rises from U8 to U16 and the array becomes {7, 256} as
        // VT_UI2.
        if (hasGaps) {
            GetNoDataValue(widest, &unusedValue);  // getUnusedValue leaves this value unchanged for raw pixels
            getUnusedValue(pixels < 0 ? widest : pixels, &unusedValue);
            widest = MaxPixelType(widest, VTToPixelType(unusedValue.vt));
        }
        type = VariantTypeOf(widest);  // holds all of them, whatever their signs
    }

    const SAFEARRAYBOUND bound{uint32_t(values.Count()), 0};
    // For a type that is not numeric, such as VT_BSTR, noData stays empty and the result is still
    // S_OK.
    SAFEARRAY* array = VTToPixelType(type) == rstPixelUnknown ? nullptr : SafeArrayCreate(type, 1, &bound);
    if (!array) return S_OK;
    // noData owns the array before it is filled, so an early return below does not lose it. The
    // caller then finds a partly filled array.
    noData.vt = VT_ARRAY | type;
    noData.parray = array;
    for (int32_t i = 0; i < values.Count(); ++i) {
        const VARIANT& value = values[i].vt == VT_EMPTY ? static_cast<const VARIANT&>(unusedValue) : values[i];
        Variant element;
        RETURN_IF_FAILED(value.vt == type ? VariantCopy(&element, &value)
                                          : VariantChangeTypeEx(&element, &value, LOCALE_USER_DEFAULT, 0, type));
        RETURN_IF_FAILED(SafeArrayPutElement(array, &i, element.bytes));
    }
    return S_OK;
}

HRESULT ChangeType(VARIANT* value, rstPixelType type) {
    if (type == rstPixelUnknown || !value || value->vt == VT_EMPTY) return E_INVALIDARG;
    const rstPixelType element = elementType(type);
    const VARTYPE carrier = VariantTypeOf(element);
    if (value->vt == carrier && element >= rstPixelU8) return S_OK;  // narrower types share the carrier of U8, but not its range

    if (element <= rstPixelS32) {
        double number = 0, minimum = 0, maximum = 0;
        // Strings, dates, booleans and arrays are refused here, even if their content could be
        // converted.
        switch (value->vt) {
        case VT_I1: case VT_I2: case VT_I4: case VT_UI1: case VT_UI2: case VT_UI4: case VT_R4: case VT_R8: break;
        default: return E_FAIL;
        }
        QueryMinMax(element, &minimum, &maximum);
        // The negated range test also refuses NaN. The conversion follows only after it, which is
        // why a refused value stays as it was: 256 for U8 remains a VT_I4.
        if (!readNumber(*value, number) || !(number >= minimum && number <= maximum)) return E_FAIL;
    }
    VariantChangeTypeEx(value, value, LOCALE_USER_DEFAULT, 0, carrier);
    return S_OK;
}

bool NoDataAs(const VARIANT& noData, rstPixelType type, void* element) {
    const rstPixelType base = elementType(type);
    if (base < 0 || base > rstPixelF64) return false;
    Variant value;
    // An S_OK from ChangeType does not prove that the value was converted, so the resulting type
    // is checked before its bytes are used. An empty noData already fails in ChangeType.
    if (VariantCopy(&value, &noData) < 0 || ChangeType(&value, base) < 0 || value.vt != VariantTypeOf(base)) return false;
    std::memcpy(element, value.bytes, bytesPerPixel(base));
    return true;
}

HRESULT GetSafeArrayElement(const VARIANT& array, int32_t index, VARIANT& element) {
    // element is emptied before array is read, so the two must not be the same VARIANT.
    VariantClear(&element);
    element = VARIANT{};
    if (!(array.vt & VT_ARRAY)) return E_INVALIDARG;
    SAFEARRAY* elements = arrayOf(array);
    VARIANT copy{};
    if (SafeArrayGetDim(elements) != 1 || SafeArrayGetVartype(elements, &copy.vt) < 0) return E_FAIL;
    const bool isVariant = copy.vt == VT_VARIANT;
    // An array of VARIANTs delivers a whole record, which replaces copy together with its type;
    // other arrays deliver only the value, and the type read above stays. An index outside the
    // bounds gives E_FAIL and leaves element empty.
    return SafeArrayGetElement(elements, &index, isVariant ? static_cast<void*>(&copy) : copy.bytes) < 0 ? E_FAIL : (element = copy, S_OK);
}

HRESULT GetNoDataElement(const VARIANT& noData, int32_t band, VARIANT& element) {
    // With two elements, band 5 reads index 1. An array without elements gives index -1, which
    // fails.
    if (noData.vt & VT_ARRAY) return GetSafeArrayElement(noData, std::min(band, bandCountOf(noData) - 1), element);
    return VariantCopy(&element, &noData);
}

HRESULT CompareNoData(VARIANT& a, VARIANT& b) {
    if (a.vt == b.vt) {
        if (!(a.vt & VT_ARRAY)) {
            if (a.vt == VT_BSTR) return CompareText(a.bstrVal, b.bstrVal) == 0 ? S_OK : S_FALSE;
            // Bytes behind the value are ignored. As bits are compared, a NaN equals an identical
            // NaN, while 0.0 and -0.0 differ.
            return std::memcmp(a.bytes, b.bytes, elementSize(a.vt)) == 0 ? S_OK : S_FALSE;
        }
        if (arrayOf(a) == arrayOf(b)) return S_OK;
        const int32_t count = countOf(arrayOf(a));
        if (count != countOf(arrayOf(b))) return S_FALSE;
        if (count == 0) return S_OK;
        void *first = nullptr, *second = nullptr;
        if (SafeArrayAccessData(arrayOf(a), &first) < 0 || SafeArrayAccessData(arrayOf(b), &second) < 0) return S_FALSE;
        const bool equal = std::memcmp(first, second, size_t(count) * elementSize(a.vt & ~(VT_ARRAY | VT_BYREF))) == 0;
        SafeArrayUnaccessData(arrayOf(a));
        SafeArrayUnaccessData(arrayOf(b));
        return equal ? S_OK : S_FALSE;
    }
    // Reached only if the VARIANT types differ, so numbers are compared band by band: 5 as integer
    // equals 5.0. A single number stands for all bands, so {1, 2} differs from 1 in band 1.
    const int32_t bands = std::max(bandCountOf(a), bandCountOf(b));
    for (int32_t band = 0; band < bands; ++band) {
        Variant first, second;
        double x = 0, y = 0;
        if (GetNoDataElement(a, band, first) < 0 || GetNoDataElement(b, band, second) < 0) return S_FALSE;
        if (!readNumber(first, x) || !readNumber(second, y) || x != y) return S_FALSE;  // NaN differs from itself
    }
    return S_OK;
}

bool IsSameNoData(VARIANT& a, VARIANT& b, rstPixelType type) {
    // Both buffers start as zeros because NoDataAs fills only the size of the element, while all
    // eight bytes are compared.
    uint8_t first[sizeof(double)]{}, second[sizeof(double)]{};
    // Two values that do not fit the type are the same only if CompareNoData says so: -1 and -2
    // are different for U8, although neither fits.
    return CompareNoData(a, b) == S_OK
           || (NoDataAs(a, type, first) && NoDataAs(b, type, second) && std::memcmp(first, second, sizeof first) == 0);
}

namespace {

// Converts every element of an array, or the value itself; false, without any change, if one does not fit.
bool changeAll(Variant& noData, rstPixelType type) {
    if (!(noData.vt & VT_ARRAY)) return ChangeType(&noData, type) >= 0;
    BaseArray<VARIANT> elements;
    std::vector<Variant> newElements(size_t(std::max(countOf(arrayOf(noData)), 0)));
    for (size_t i = 0; i < newElements.size(); ++i) {
        if (GetSafeArrayElement(noData, int32_t(i), newElements[i]) < 0 || ChangeType(&newElements[i], type) < 0) return false;
        elements.Append(newElements[i]);
    }
    VARTYPE carrier = VariantTypeOf(elementType(type));
    // The result is built apart and moved into noData at the end, so a failure at any element
    // changes nothing. MakeNoData reports S_OK even when it made no array, hence the test for an
    // empty result.
    Variant newNoData;
    if (newElements.empty() || MakeNoData(elements, carrier, newNoData) < 0 || newNoData.IsEmpty()) return false;
    noData = std::move(newNoData);
    return true;
}

}

HRESULT FixNoData(IRaster* raster, VARIANT noData) {
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_INVALIDARG;

    Variant value;
    if (noData.vt == VT_EMPTY) properties->get_NoDataValue(value.Out());
    else if (noData.vt == VT_BSTR) {
        double number = 0;
        ParseDouble(noData.bstrVal, &number);
        value = Variant(number);
    } else value = Variant(noData);
    if (value.IsEmpty()) {
        // The raster is asked for a new value only when neither the argument nor its own property
        // supplied one. S_FALSE means that none was found and the raster was not changed.
        if (const auto privates = query<IRasterPrivate>(raster)) privates->ComputeNoDataValue(value.Out());
        if (value.IsEmpty()) return S_FALSE;
    }

    rstPixelType type = rstPixelUnknown;
    properties->get_PixelType(&type);
    if (type >= 0 && type < rstPixelF32) {
        // For 300, U8 fails and U16 succeeds. For 200 on U1, the steps are U1, U4, S8 and S16. If
        // no integer type takes the value, as with -5 on U8, type and value stay as they were, and
        // both are stored below.
        for (int32_t wider = type; wider < rstPixelF32; wider += 2) {  // steps of two keep the sign from U8 up
            if (!changeAll(value, rstPixelType(wider))) continue;
            type = rstPixelType(wider);
            break;
        }
    }
    properties->put_NoDataValue(value);
    properties->put_PixelType(type);
    return S_OK;
}

}
