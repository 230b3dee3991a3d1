/*
 * Implements how tagged values are owned, converted, compared and hashed. A conversion first
 * passes through resolve, which swaps a reference to a single value for the value itself, and then
 * through convert, which builds text with toText and takes nearly all other routes over one wide
 * number type, with toNumber reading and putNumber writing. The free functions report an HRESULT,
 * while constructors and casts turn such codes into exceptions. Plain VARIANTs made by resolve and
 * element borrow their strings and objects, so they must never be cleared.
 */
#include "com/variant.h"
#include <cmath>
#include <cstring>
#include <limits>
#include "com/safeArray.h"
#include "halvex/locale.h"
#include "halvex/text.h"
#include "objects/streams/streams.h"
#include "os/dates.h"

inline namespace tessarin {

namespace {

using Number = long double;  // holds every 64-bit integer and every double exactly
// Where long double is no wider than double, 2^53 + 1 would already change on its way through
// toNumber and putNumber, so the build stops there.
static_assert(std::numeric_limits<Number>::digits >= 64);

VARTYPE plainType(VARTYPE type) {
    if (type == VT_INT) return VT_I4;
    return type == VT_UINT ? VARTYPE(VT_UI4) : type;
}
bool isObject(VARTYPE type) { return type == VT_UNKNOWN || type == VT_DISPATCH; }

// Resolves a reference to a single value; others are returned unchanged.
VARIANT resolve(const VARIANT& value) {
    // An array reference and a null reference keep their VT_BYREF flag, so a later toNumber ends
    // in its default case with a type mismatch.
    if (!(value.vt & VT_BYREF) || (value.vt & VT_ARRAY) || !value.byref) return value;
    const VARTYPE type = value.vt & ~VT_BYREF;
    // Follows one level only. The returned VARIANT shares its string, array or object with the
    // source.
    if (type == VT_VARIANT) return *value.pvarVal;
    VARIANT result{};
    result.vt = type;
    std::memcpy(result.bytes, value.byref, std::min(VariantValueSize(type), sizeof result.bytes));
    return result;
}

HRESULT toNumber(const VARIANT& value, bool exact, Number& number) {
    switch (plainType(value.vt)) {
    case VT_EMPTY: number = 0; return S_OK;
    case VT_I1: number = value.cVal; return S_OK;
    case VT_UI1: number = value.bVal; return S_OK;
    // VT_BOOL is read as its stored 16-bit integer, so true becomes -1, not 1.
    case VT_I2: case VT_BOOL: number = value.iVal; return S_OK;
    case VT_UI2: number = value.uiVal; return S_OK;
    case VT_I4: number = value.lVal; return S_OK;
    case VT_UI4: number = value.ulVal; return S_OK;
    case VT_I8: number = value.llVal; return S_OK;
    case VT_UI8: number = value.ullVal; return S_OK;
    case VT_R4: number = value.fltVal; return S_OK;
    case VT_R8: case VT_DATE: number = value.dblVal; return S_OK;
    case VT_BSTR: break;
    default: return DISP_E_TYPEMISMATCH;
    }
    const wchar_t* end = nullptr;
    double real = 0;
    // `end` may be used only after a successful parse, hence the order. Trailing white space is
    // skipped and anything left fails: "4326;5773" stops at the semicolon.
    if (!ParseDouble(value.bstrVal, &real, &end) || *(end += std::wcsspn(end, L" \t\n\r\v\f"))) return DISP_E_TYPEMISMATCH;
    number = real;
    // Above 2^53 a double skips integers: "18446744073709551615" would become 18446744073709551616
    // and then overflow VT_UI8. The second parse keeps the last digit.
    if (exact && std::fabs(real) > 0x1p53) number = wcstold_l(value.bstrVal, nullptr, plainLocale());  // more digits than a double holds
    return S_OK;
}

template <class Integer> HRESULT putInteger(Number number, Integer& result) {
    // Rounds before the range check, with halves going to the even neighbour in the default
    // rounding mode: 2.5 gives 2, 3.5 gives 4, and 255.5 gives 256, which no longer fits a
    // uint8_t.
    number = std::rint(number);
    // Written as a negated "in range" because comparisons with NaN are false, so NaN is refused
    // here too. The cast below is undefined for values outside the range.
    if (!(number >= Number(std::numeric_limits<Integer>::min()) && number <= Number(std::numeric_limits<Integer>::max())))
        return DISP_E_OVERFLOW;
    result = Integer(number);
    return S_OK;
}

// Fills only the value member that belongs to the type; setting `vt` is left to the caller.
HRESULT putNumber(Number number, VARTYPE type, VARIANT& result) {
    switch (plainType(type)) {
    case VT_I1: return putInteger(number, result.cVal);
    case VT_UI1: return putInteger(number, result.bVal);
    case VT_I2: return putInteger(number, result.iVal);
    case VT_UI2: return putInteger(number, result.uiVal);
    case VT_I4: return putInteger(number, result.lVal);
    case VT_UI4: return putInteger(number, result.ulVal);
    case VT_I8: return putInteger(number, result.llVal);
    case VT_UI8: return putInteger(number, result.ullVal);
    // Compared without rounding, so 0.5 is true although it would round to 0.
    case VT_BOOL: result.boolVal = number != 0 ? VARIANT_TRUE : VARIANT_FALSE; return S_OK;
    case VT_R8: case VT_DATE: result.dblVal = double(number); return S_OK;
    case VT_R4:
        // Only a finite number that turns infinite is an overflow, such as 1e300; infinity and NaN
        // pass through. 3.40282346638529e38 lies just above the largest float but rounds back to
        // it, so it is accepted.
        if (std::isfinite(number) && !std::isfinite(float(number))) return DISP_E_OVERFLOW;
        result.fltVal = float(number);
        return S_OK;
    default: return DISP_E_TYPEMISMATCH;
    }
}

String dateText(double date) {
    SYSTEMTIME time;
    // The null String is the failure signal that toText turns into DISP_E_OVERFLOW.
    if (!VariantTimeToSystemTime(date, &time)) return String();
    const bool hasTime = time.wHour || time.wMinute || time.wSecond;
    if (!hasTime) return FormatDate(time);
    // Day 0 stands for a time without a date: 0.5 is written as a time only, 1.5 as date and time.
    // A value at midnight has already left as a date only.
    return std::trunc(date) == 0 ? FormatTime(time) : FormatDate(time) + L" " + FormatTime(time);
}

HRESULT toText(const VARIANT& value, String& text) {
    switch (plainType(value.vt)) {
    case VT_EMPTY: text = L""; return S_OK;
    case VT_BSTR: text = String(value.bstrVal); return S_OK;
    // Kept apart from VT_R8 because the shortest text depends on the precision: 0.1f gives "0.1",
    // but widened to double it would need about 17 digits.
    case VT_R4: text = ShortestText(value.fltVal); return S_OK;
    case VT_R8: text = ShortestText(value.dblVal); return S_OK;
    case VT_DATE: text = dateText(value.date); return text.IsNull() ? DISP_E_OVERFLOW : S_OK;
    // Values from 2^63 up would not fit the int64_t used for the other integers below.
    case VT_UI8: text.Format(L"%u", value.ullVal); return S_OK;
    default: break;
    }
    Number number = 0;
    RETURN_IF_FAILED(toNumber(value, true, number));
    text.Format(L"%d", int64_t(number));
    return S_OK;
}

// Expects a resolved value and leaves `result.vt` alone. The special cases for strings and
// booleans come first, because the route through Number would refuse them or give another result.
HRESULT convert(const VARIANT& value, VARTYPE type, VARIANT& result) {
    if (type == VT_BSTR) {
        String text;
        RETURN_IF_FAILED(toText(value, text));
        result.bstrVal = text.ToBSTR();
        return result.bstrVal ? S_OK : E_OUTOFMEMORY;
    }
    if (value.vt == VT_BSTR && type == VT_BOOL) {
        const String text = String(value.bstrVal).Trim();
        const bool isTrue = text.CompareNoCase(L"True") == 0;
        // Other strings fall through to the number route, where "0.5" becomes true and "yes" fails
        // as a type mismatch.
        if (isTrue || text.CompareNoCase(L"False") == 0) return putNumber(isTrue, type, result);
    }
    // A string that ParseDate refuses still gets its chance as a plain number below.
    if (value.vt == VT_BSTR && type == VT_DATE && ParseDate(value.bstrVal, &result.date)) return S_OK;
    if (value.vt == VT_BOOL && (type == VT_UINT || type == VT_UI1 || type == VT_UI2 || type == VT_UI4 || type == VT_UI8)) {
        std::memset(result.bytes, value.boolVal ? 0xFF : 0, VariantValueSize(type));  // true sets all bits and is never out of range
        return S_OK;
    }
    Number number = 0;
    // Floating-point targets do not ask for the exact parse, so VT_R8 and VT_DATE keep the very
    // double that ParseDouble found instead of a long double rounded a second time.
    RETURN_IF_FAILED(toNumber(value, plainType(type) != VT_R4 && type != VT_R8 && type != VT_DATE, number));
    return putNumber(number, type, result);
}

[[noreturn]] void throwFailure(HRESULT code) {
    if (code == E_OUTOFMEMORY) throw std::bad_alloc();
    throw ComError(code);
}

// The result's `vt` stays VT_EMPTY, so callers must read the member that matches the type they
// asked for.
VARIANT convertOrThrow(const VARIANT& value, VARTYPE type) {
    const VARIANT plainValue = resolve(value);
    VARIANT result{};
    const HRESULT status = convert(plainValue, type, result);
    if (FAILED(status)) throwFailure(status);
    return result;
}

// The bits of an integer that has the requested width, otherwise the converted value.
template <class Integer> Integer asInteger(const VARIANT& value, VARTYPE type) {
    const VARIANT plainValue = resolve(value);
    const bool isInteger = static_cast<const Variant&>(plainValue).IsInteger();
    // Equal width skips the range check: a VT_UI2 of 65535 read as int16_t gives -1. A 32-bit
    // 40000 read as int16_t is converted instead, and throws.
    const VARIANT source = isInteger && VariantValueSize(plainValue.vt) == sizeof(Integer) ? plainValue : convertOrThrow(value, type);
    Integer result;
    std::memcpy(&result, source.bytes, sizeof result);
    return result;
}

SAFEARRAY* arrayOf(const VARIANT& value) {
    if (!(value.vt & VT_ARRAY)) return nullptr;
    // With VT_BYREF the union holds the address of an array pointer, one level more than for an
    // owned array. The caller borrows the array in both cases.
    return !(value.vt & VT_BYREF) ? value.parray : value.pparray ? *value.pparray : nullptr;
}

// Works byte by byte, so the order of calls matters. With size 0 the hash is unchanged and `data`
// may be null.
void mix(size_t& hash, const void* data, size_t size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    for (size_t i = 0; i < size; ++i) hash = (hash ^ bytes[i]) * 0x100000001B3u;
}

const Variant& element(const SAFEARRAY& array, size_t index, VARIANT& buffer) {  // an element as a VARIANT, borrowed
    const void* data = static_cast<const uint8_t*>(array.data) + index * array.elementSize;
    if (array.type == VT_VARIANT) return *static_cast<const Variant*>(data);
    // The bytes are copied without taking ownership, and a plain VARIANT has no destructor that
    // could free them. The next call overwrites the buffer, so comparing two elements takes two
    // buffers.
    buffer.vt = array.type;
    std::memcpy(buffer.bytes, data, array.elementSize);
    return static_cast<const Variant&>(buffer);
}

}

void VariantInit(VARIANT* value) { *value = VARIANT{}; }

HRESULT VariantClear(VARIANT* value) {
    if (!value) return E_INVALIDARG;
    // The value is emptied before anything is released, so code run by Release that reaches this
    // VARIANT again finds VT_EMPTY and cannot free it twice.
    const VARIANT oldValue = std::exchange(*value, VARIANT{});
    // Must precede the array test: an array reference carries both flags, and its union holds a
    // SAFEARRAY** that belongs to someone else.
    if (oldValue.vt & VT_BYREF) return S_OK;
    if (oldValue.vt & VT_ARRAY) return SafeArrayDestroy(oldValue.parray);
    if (oldValue.vt == VT_BSTR) SysFreeString(oldValue.bstrVal);
    else if (isObject(oldValue.vt) && oldValue.punkVal) oldValue.punkVal->Release();
    return S_OK;
}

HRESULT VariantCopy(VARIANT* to, const VARIANT* from) {
    if (!to || !from) return E_INVALIDARG;
    if (to == from) return S_OK;
    VARIANT copy = *from;
    if (!(copy.vt & VT_BYREF)) {
        if (copy.vt & VT_ARRAY) RETURN_IF_FAILED(SafeArrayCopy(from->parray, &copy.parray));
        else if (copy.vt == VT_BSTR) {
            copy.bstrVal = SysAllocString(from->bstrVal);
            // A null string copies to null, which is not a failed allocation.
            if (from->bstrVal && !copy.bstrVal) return E_OUTOFMEMORY;
        }
        else if (isObject(copy.vt) && copy.punkVal) copy.punkVal->AddRef();
    }
    // `to` is cleared only once the copy is complete. That keeps it intact on failure and lets
    // `from` lie inside something that `to` owns, such as an element of its array.
    VariantClear(to);
    *to = copy;
    return S_OK;
}

HRESULT VariantChangeTypeEx(VARIANT* to, const VARIANT* from, LCID, uint16_t, VARTYPE type) {
    if (!to || !from) return E_INVALIDARG;
    const VARIANT value = resolve(*from);
    // The same type is a plain copy, which is also how VT_NULL, objects and arrays succeed here
    // though convert refuses them.
    if (value.vt == type) {
        VARIANT copy{};
        RETURN_IF_FAILED(VariantCopy(&copy, &value));
        VariantClear(to);
        *to = copy;
        return S_OK;
    }
    try {
        VARIANT result{};
        result.vt = type;
        RETURN_IF_FAILED(convert(value, type, result));
        // In an in-place call `value` borrows the string of `to`, so the old value may be freed
        // only after convert has read it.
        VariantClear(to);
        *to = result;
        return S_OK;
    } catch (const std::bad_alloc&) { return E_OUTOFMEMORY; }
}

Variant::Variant(const VARIANT& value) : Variant() {
    // Delegating to Variant() first gives VariantCopy a valid empty target to clear.
    if (const HRESULT status = VariantCopy(this, &value); FAILED(status)) throwFailure(status);
}
Variant::Variant(const Variant& value) : Variant(static_cast<const VARIANT&>(value)) {}
Variant::Variant(Variant&& other) noexcept : VARIANT(other.Detach()) {}
// `vt` is set last, so if making the string throws, the destructor still sees VT_EMPTY.
Variant::Variant(const wchar_t* text) : Variant() { bstrVal = BString(text).Detach(); vt = VT_BSTR; }
Variant::Variant(int32_t value) : Variant() { vt = VT_I4; lVal = value; }
Variant::Variant(uint32_t value) : Variant() { vt = VT_UI4; ulVal = value; }
Variant::Variant(int64_t value) : Variant() { vt = VT_I8; llVal = value; }
Variant::Variant(double value) : Variant() { vt = VT_R8; dblVal = value; }
Variant::Variant(float value) : Variant() { vt = VT_R4; fltVal = value; }
Variant::Variant(IUnknown* object) : Variant() {
    vt = VT_UNKNOWN;
    // A null object is allowed and leaves a VT_UNKNOWN holding null, not VT_EMPTY.
    if ((punkVal = object)) object->AddRef();
}
// The parameter already is the copy, and its destructor frees the old value. Swapping as VARIANT
// matters, since swapping as Variant would call this operator again.
Variant& Variant::operator=(Variant other) noexcept { std::swap<VARIANT>(*this, other); return *this; }
Variant::~Variant() { VariantClear(this); }

void Variant::Clear() { VariantClear(this); }
VARIANT* Variant::Out() { Clear(); return this; }
VARIANT Variant::Detach() { return std::exchange<VARIANT>(*this, VARIANT{}); }

bool Variant::IsEmpty() const { return vt == VT_EMPTY; }
bool Variant::IsNumeric() const { return IsInteger() || vt == VT_R4 || vt == VT_R8; }
// VT_I1 to VT_UINT are the consecutive codes 16 to 23; VT_I2 and VT_I4 lie outside that run. A
// code with VT_BYREF or VT_ARRAY is too large to match.
bool Variant::IsInteger() const { return (vt >= VT_I1 && vt <= VT_UINT) || vt == VT_I2 || vt == VT_I4; }
bool Variant::IsText() const { return vt == VT_BSTR; }
bool Variant::IsArray() const { return vt & VT_ARRAY; }
SAFEARRAY* Variant::Array() const { return arrayOf(*this); }

Variant::operator uint8_t() const { return asInteger<uint8_t>(*this, VT_UI1); }
Variant::operator int16_t() const { return asInteger<int16_t>(*this, VT_I2); }
Variant::operator int32_t() const { return asInteger<int32_t>(*this, VT_I4); }
Variant::operator uint64_t() const { return asInteger<uint64_t>(*this, VT_UI8); }
Variant::operator float() const { return convertOrThrow(*this, VT_R4).fltVal; }
Variant::operator double() const { return convertOrThrow(*this, VT_R8).dblVal; }
ComPtr<IUnknown> Variant::Object() const { return vt == VT_UNKNOWN ? punkVal : nullptr; }

String Variant::Text() const {
    String text;
    // Values without a text form, such as VT_NULL, objects and arrays, give a null String instead
    // of an exception.
    return SUCCEEDED(toText(resolve(*this), text)) ? text : String();
}

bool operator==(const Variant& a, const Variant& b) {
    if (a.vt != b.vt) return false;
    if (a.vt & VT_ARRAY) {
        const SAFEARRAY *left = arrayOf(a), *right = arrayOf(b);
        if (left == right) return true;
        if (!left || !right || left->type != right->type || left->bounds.size() != right->bounds.size()) return false;
        if (std::memcmp(left->bounds.data(), right->bounds.data(), left->bounds.size() * sizeof(SAFEARRAYBOUND)) != 0) return false;
        // Compares bits, not numbers: a NaN equals an identical NaN, while 0.0 and -0.0 differ.
        // This agrees with Hash, which also works on the bytes.
        if (!HasOwningElements(left->type)) return std::memcmp(left->data, right->data, left->count * left->elementSize) == 0;
        VARIANT leftBuffer{}, rightBuffer{};
        for (size_t i = 0; i < left->count; ++i) {
            if (!(element(*left, i, leftBuffer) == element(*right, i, rightBuffer))) return false;
        }
        return true;
    }
    if (a.vt & VT_BYREF) return a.byref == b.byref;
    // A null string and an empty one count as different.
    if (a.vt == VT_BSTR) return !a.bstrVal == !b.bstrVal && CompareText(a.bstrVal, b.bstrVal) == 0;
    if (isObject(a.vt)) return sameObject(a.punkVal, b.punkVal);
    return std::memcmp(a.bytes, b.bytes, VariantValueSize(a.vt)) == 0;
}

// Has to follow operator==: whatever compares equal must feed the same bytes into the hash. A
// change to one of them needs a look at the other.
size_t Variant::Hash() const {
    size_t hash = 0xCBF29CE484222325u;
    mix(hash, &vt, sizeof vt);
    if (const SAFEARRAY* array = Array()) {
        if (!HasOwningElements(array->type)) mix(hash, array->data, array->count * array->elementSize);
        else for (size_t i = 0; i < array->count; ++i) {
            VARIANT buffer{};
            const size_t elementHash = element(*array, i, buffer).Hash();
            mix(hash, &elementHash, sizeof elementHash);
        }
    }
    else if (vt == VT_BSTR) mix(hash, bstrVal, bstrVal ? std::wcslen(bstrVal) * sizeof(wchar_t) : 0);
    else if (isObject(vt)) {
        // COM gives an object one IUnknown address whichever interface it is reached through. The
        // pointer is used only as a number, so it may outlive the temporary reference.
        const IUnknown* identity = query<IUnknown>(punkVal).get();
        mix(hash, &identity, sizeof identity);
    }
    else mix(hash, bytes, vt & VT_BYREF ? sizeof byref : VariantValueSize(vt));
    return hash;
}

}
