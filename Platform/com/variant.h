#pragma once
#include <concepts>
#include <cstddef>
#include "com/unknown.h"
#include "halvex/String.h"

inline namespace tessarin {

using VARTYPE = uint16_t;
// The type of a VARIANT's value. VT_CY, VT_DECIMAL, VT_DATE and VT_UI8 also hold NoData values of complex pixels (pixel types 11, 12, 13,
// 14): the real and the imaginary part side by side as two floats, doubles, 16-bit or 32-bit integers.
enum : VARTYPE {
    VT_EMPTY = 0,  // no value; as a raster's NoData value: the raster has none
    VT_NULL = 1,  // database null; as a raster's NoData value: query the bands
    VT_I2 = 2, VT_I4 = 3, VT_R4 = 4, VT_R8 = 5, VT_CY = 6, VT_DATE = 7, VT_BSTR = 8,
    VT_DISPATCH = 9,  // stored like VT_UNKNOWN, but Variant::Object() returns null for it
    VT_BOOL = 11, VT_VARIANT = 12, VT_UNKNOWN = 13, VT_DECIMAL = 14,
    VT_I1 = 16, VT_UI1 = 17, VT_UI2 = 18, VT_UI4 = 19, VT_I8 = 20, VT_UI8 = 21, VT_INT = 22, VT_UINT = 23,
    VT_ARRAY = 0x2000, VT_BYREF = 0x4000
};

struct SAFEARRAYBOUND { uint32_t cElements; int32_t lLbound; };  // for one dimension: the number of elements, and the first index
struct SAFEARRAY;
struct VARIANT {  // 24 bytes: a type, and the value in the member of that type
    VARTYPE vt; uint16_t wReserved1, wReserved2, wReserved3;
    union {
        int8_t cVal; uint8_t bVal; int16_t iVal; uint16_t uiVal; int32_t lVal; uint32_t ulVal; int32_t intVal; uint32_t uintVal;
        int64_t llVal; uint64_t ullVal; float fltVal; double dblVal; double date; VARIANT_BOOL boolVal;
        BSTR bstrVal; IUnknown* punkVal; IUnknown* pdispVal; SAFEARRAY* parray; SAFEARRAY** pparray; VARIANT* pvarVal; void* byref;
        int64_t cyVal; double decVal[2]; uint8_t bytes[16];
    };
};
void VariantInit(VARIANT* value);
HRESULT VariantClear(VARIANT* value);  // frees strings and arrays, releases objects; VT_BYREF: only clears the reference
HRESULT VariantCopy(VARIANT* to, const VARIANT* from);  // copies strings and arrays, adds a reference to objects; VT_BYREF is kept

// Converts a value, in place if `to` equals `from`. On failure `to` is unchanged: DISP_E_TYPEMISMATCH if there is no such conversion or a
// string is not a number, DISP_E_OVERFLOW if the value is out of range. VT_EMPTY gives 0, false and "". VT_NULL, objects and arrays fail.
// Numbers to VT_BOOL: non-zero is true. String to number: the whole string except for surrounding white space, "." only, exponents allowed;
// "4326;5773" fails. String to VT_BOOL: "True", "False" (case-insensitive) and numbers; "yes" fails. To string: the shortest that is read
// back as the same number; VT_BOOL "-1" and "0"; VT_DATE as FormatDate and FormatTime. locale and flags are ignored.
HRESULT VariantChangeTypeEx(VARIANT* to, const VARIANT* from, LCID locale, uint16_t flags, VARTYPE type);

// Element types: VT_I1 to VT_R8, VT_BOOL, VT_DATE, VT_BSTR, VT_UNKNOWN, VT_VARIANT. The first dimension varies fastest in memory. Data
// start on a 64-byte boundary, zeroed. DISP_E_BADINDEX for an index out of bounds.
SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds);  // null on failure
// Wraps memory that the array does not own.
SAFEARRAY* SafeArrayCreateOver(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds, void* data);
// Points an array from SafeArrayCreateOver to other memory, with the same number of dimensions. Allocates nothing.
HRESULT SafeArrayRedirect(SAFEARRAY* array, VARTYPE type, const SAFEARRAYBOUND* bounds, void* data);
HRESULT SafeArrayDestroy(SAFEARRAY* array);  // with the strings, objects and VARIANTs that it owns; null allowed
HRESULT SafeArrayCopy(SAFEARRAY* array, SAFEARRAY** copy);
HRESULT SafeArrayGetVartype(SAFEARRAY* array, VARTYPE* type);
uint32_t SafeArrayGetDim(SAFEARRAY* array);
HRESULT SafeArrayGetLBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound);  // dimensions are numbered from 1
HRESULT SafeArrayGetUBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound);
HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* indexes, void* element);  // a copy, owned by the caller
// Stores a copy. Strings and objects are passed directly, other values by their address.
HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* indexes, const void* element);
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);  // the data in place; no lock needed, valid as long as the array
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);

class Variant : public VARIANT {  // owns one VARIANT. &value is its plain address: conversions work in place
public:
    Variant() : VARIANT{} {}  // VT_EMPTY
    Variant(const VARIANT& value);  // VariantCopy; throws std::bad_alloc if that fails
    Variant(const wchar_t* text);
    Variant(int32_t);
    Variant(uint32_t);
    Variant(int64_t);
    Variant(double);
    Variant(float);
    Variant(IUnknown* object);
    template <class T> Variant(const ComPtr<T>& object) : Variant(static_cast<IUnknown*>(object.get())) {}
    // bool only: a pointer never turns into VT_BOOL
    template <std::same_as<bool> T> Variant(T value) : Variant() { vt = VT_BOOL; boolVal = value ? VARIANT_TRUE : VARIANT_FALSE; }
    Variant(const Variant&);  Variant(Variant&& other) noexcept;  // leaves `other` VT_EMPTY
    Variant& operator=(Variant other) noexcept;  ~Variant();
    // Out: clears the value and returns its address, for out-parameters: getters overwrite a value without freeing it
    void Clear();  VARIANT* Out();
    VARIANT Detach();
    bool IsEmpty() const;  // VT_EMPTY only
    bool IsNumeric() const;  // integers of 8 to 64 bits, VT_INT, VT_UINT, VT_R4, VT_R8: exactly these
    bool IsInteger() const;  // integers of 8 to 64 bits, VT_INT, VT_UINT
    bool IsText() const;  bool IsArray() const;
    SAFEARRAY* Array() const;  // owned or referred to; null if there is none
    // Throw ComError if the conversion fails (not a number, out of range). VT_EMPTY gives 0. Integers of the same width keep their bits.
    explicit operator uint8_t() const;
    explicit operator int16_t() const;
    explicit operator int32_t() const;
    explicit operator uint64_t() const;
    explicit operator float() const;  explicit operator double() const;
    ComPtr<IUnknown> Object() const;  // the object of a VT_UNKNOWN, otherwise empty
    String Text() const;
    // Record: 16-bit type, value; strings like String, objects with SaveObject, arrays with bounds. skipObjects: null instead of objects.
    HRESULT Write(IStream* stream, bool skipObjects) const;
    HRESULT Read(IStream* stream, bool skipObjects);
    friend bool operator==(const Variant&, const Variant&);  // type and value, strings exactly, objects by identity
    size_t Hash() const;
};

}
