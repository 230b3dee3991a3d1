/*
 * Checks conversions, bit-preserving casts, and the layout, copying and borrowing of arrays. The
 * conversion cases run from a table through one helper, which also shows that a failed conversion
 * leaves its target alone. The array cases build their values with makeArray or wrap local memory,
 * then look at the raw data to confirm where an element landed.
 */
#include <gmock/gmock.h>
#include <cmath>
#include "com/variant.h"
#include "objects/messages/progress.h"

inline namespace tessarin {

namespace {

Variant converted(const Variant& value, VARTYPE type, HRESULT expected = S_OK) {
    // Starts with a known string, so a failed conversion can be seen to leave the target as it
    // was.
    Variant result(L"before");
    EXPECT_EQ(VariantChangeTypeEx(&result, &value, LOCALE_USER_DEFAULT, 0, type), expected)
        << "from " << value.vt << " '" << value.Text().ToUtf8() << "' to " << type;
    return result;
}

Variant typed(VARTYPE type, int64_t bits) {
    Variant value;
    value.vt = type;
    // Filling the widest integer also sets the smaller members, which read its low bytes on a
    // little-endian machine. Use it only for types that own nothing, as the destructor would take
    // the bits of a VT_BSTR for a pointer.
    value.llVal = bits;
    return value;
}

TEST(Variants, ConvertValuesOrFail) {
    const struct { Variant from; VARTYPE type; const char* text; HRESULT result = S_OK;
    } cases[]{
        {L"100", VT_I4, "100"},
        {L" 1e3 ", VT_I2, "1000"},
        {L"4326;5773", VT_I4, "", DISP_E_TYPEMISMATCH},
        {L"", VT_R8, "", DISP_E_TYPEMISMATCH},
        {L"4,5", VT_R8, "", DISP_E_TYPEMISMATCH},
        {L"18446744073709551615", VT_UI8, "18446744073709551615"},
        {L"-9223372036854775807", VT_I8, "-9223372036854775807"},
        {2.5, VT_I4, "2"},
        {3.5, VT_I4, "4"},
        {-0.5, VT_UI1, "0"},
        {255.5, VT_UI1, "", DISP_E_OVERFLOW},
        {NAN, VT_I4, "", DISP_E_OVERFLOW},
        {int32_t(-1), VT_UI4, "", DISP_E_OVERFLOW},
        {1e300, VT_R4, "", DISP_E_OVERFLOW},
        {3.40282346638529e38, VT_R4, "3.4028235E+38"},  // the largest one, written with 15 digits
        {Variant(), VT_R8, "0"},
        {Variant(), VT_BSTR, ""},
        {typed(VT_NULL, 0), VT_I4, "", DISP_E_TYPEMISMATCH},
        {L"true", VT_BOOL, "-1"},
        {L"0.5", VT_BOOL, "-1"},
        {L"yes", VT_BOOL, "", DISP_E_TYPEMISMATCH},
        {0.1, VT_BSTR, "0.1"},
        {0.1f, VT_BSTR, "0.1"},
        {100000.0, VT_BSTR, "100000"},
        {1e20, VT_BSTR, "1E+20"},
        {-1.5e-7, VT_BSTR, "-1.5E-07"},
        {5e-324, VT_BSTR, "5E-324"},
        {false, VT_BSTR, "0"},
        {true, VT_UI1, "255"},
        {true, VT_R8, "-1"},
        {L"7/4/2021 1:05:06 PM", VT_DATE, "7/4/2021 1:05:06 PM"},
    };
    for (const auto& test : cases) {
        const Variant result = converted(test.from, test.type, test.result);
        // For failing rows the text in the table is ignored, and the starting value is expected
        // instead.
        EXPECT_EQ(result.Text().ToUtf8(), FAILED(test.result) ? "before" : test.text);
    }
    Variant inPlace(L"42");
    // Source and target are the same, so the string must be read before it is freed.
    EXPECT_EQ(VariantChangeTypeEx(&inPlace, &inPlace, 0, 0, VT_I4), S_OK);
    EXPECT_EQ(int32_t(inPlace), 42);
}

TEST(Variants, OperatorsKeepTheBitsOfOneWidth) {
    // Both types are 16 bits wide, so 0xFFFF is reinterpreted as -1 and not refused as too large.
    EXPECT_EQ(int16_t(typed(VT_UI2, 65535)), -1);
    EXPECT_EQ(uint8_t(typed(VT_I1, 0xFF)), 255);
    EXPECT_EQ(int32_t(Variant(4294967295u)), -1);
    EXPECT_EQ(int16_t(Variant(40000.0 / 2)), 20000);
    // The source is a 32-bit integer, so the width differs and the value is checked against 32767.
    EXPECT_THROW(static_cast<void>(int16_t(Variant(40000))), ComError);
    EXPECT_THROW(static_cast<void>(double(Variant(L"none"))), ComError);
    EXPECT_EQ(float(Variant(L"2.5")), 2.5f);
}

Variant makeArray(VARTYPE type, std::vector<SAFEARRAYBOUND> bounds) {
    Variant value;
    value.parray = SafeArrayCreate(type, uint32_t(bounds.size()), bounds.data());
    // From here on the Variant owns the array and destroys it.
    value.vt = VT_ARRAY | type;
    return value;
}

TEST(Arrays, FirstDimensionIsFastestAndDataAreAligned) {
    // Each pair is count and first index: the first dimension runs from 1 to 3, the second from 0
    // to 1. So index 4 lies above the first dimension and 0 below it.
    const Variant value = makeArray(VT_R8, {{3, 1}, {2, 0}});
    const int32_t inside[]{2, 1}, outside[]{4, 0}, below[]{0, 0};
    const double seven = 7;
    ASSERT_EQ(SafeArrayPutElement(value.parray, inside, &seven), S_OK);
    EXPECT_EQ(SafeArrayPutElement(value.parray, outside, &seven), DISP_E_BADINDEX);
    EXPECT_EQ(SafeArrayPutElement(value.parray, below, &seven), DISP_E_BADINDEX);
    void* data = nullptr;
    SafeArrayAccessData(value.parray, &data);
    // Element (2, 1) lies at (2 - 1) + 3 * (1 - 0) = 4.
    EXPECT_EQ(static_cast<double*>(data)[4], 7);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(data) % 64, 0u);
    // The product of the counts is close to 2^96 and exceeds size_t, so creation has to fail
    // instead of allocating a wrapped size.
    const SAFEARRAYBOUND huge[]{{0xFFFFFFFF, 0}, {0xFFFFFFFF, 0}, {0xFFFFFFFF, 0}};
    EXPECT_EQ(SafeArrayCreate(VT_UI1, 3, huge), nullptr);
}

TEST(Arrays, CopiesAreDeepAndEqual) {
    const Variant list = makeArray(VT_VARIANT, {{3, 0}});
    int32_t index = 0;
    // One item for each kind of ownership: a string, a nested array and a counted object. The
    // copied object still compares equal because both lists refer to the same one.
    for (const Variant& item : {Variant(L"text"), makeArray(VT_BSTR, {{2, 0}}), Variant(makeObject<TrackCancel>()->asUnknown())}) {
        ASSERT_EQ(SafeArrayPutElement(list.parray, &index, &item), S_OK);
        ++index;
    }
    const Variant copy = list;
    EXPECT_TRUE(copy == list);
    EXPECT_EQ(copy.Hash(), list.Hash());
    index = 0;
    const Variant other(L"other");
    // Changes the copy only; the check on `first` below would fail if the two lists shared their
    // elements.
    SafeArrayPutElement(copy.parray, &index, &other);
    EXPECT_FALSE(copy == list);
    Variant first;
    SafeArrayGetElement(list.parray, &index, first.Out());
    EXPECT_EQ(first.Text(), L"text");
}

TEST(Arrays, ReferencesStayTheOwners) {
    double pixels[4]{1, 2, 3, 4};
    const SAFEARRAYBOUND bounds[]{{2, 0}, {2, 0}};
    SAFEARRAY* array = SafeArrayCreateOver(VT_R8, 2, bounds, pixels);
    Variant lent;
    // With VT_BYREF, copying the Variant copies just the address of `array`, so both lead to the
    // same SAFEARRAY.
    lent.vt = VT_BYREF | VT_ARRAY | VT_R8;
    lent.pparray = &array;
    const Variant copy = lent;
    ASSERT_EQ(copy.Array(), array);
    int16_t bytes[6]{};
    const SAFEARRAYBOUND larger[]{{3, 0}, {2, 0}};
    ASSERT_EQ(SafeArrayRedirect(array, VT_I2, larger, bytes), S_OK);
    const int32_t last[]{2, 1};
    const int16_t value = 9;
    EXPECT_EQ(SafeArrayPutElement(array, last, &value), S_OK);
    // Element (2, 1) of the new 3 x 2 layout lies at 2 + 3 * 1 = 5.
    EXPECT_EQ(bytes[5], 9);
    // Frees the wrapper but not the pixels. `lent` and `copy` are destroyed later and do not touch
    // the array, since clearing a reference frees nothing.
    SafeArrayDestroy(array);
    EXPECT_EQ(pixels[3], 4);
}

}

}
