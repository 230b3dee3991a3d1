/*
 * Checks which property values convert to numbers and flags, what a failed conversion leaves
 * behind, and that a cloned property set is independent of its source.
 */
#include "functions/Values.h"
#include <gtest/gtest.h>

inline namespace tessarin {

TEST(Values, PropertiesAsNumbersAndFlags) {
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(L"point"_bstr, Variant(L"2.5"));
    set->SetProperty(L"comma"_bstr, Variant(L"2,5"));
    set->SetProperty(L"one"_bstr, Variant(1));
    set->SetProperty(L"none"_bstr, VARIANT{});
    // A start value that no property has, so that the first check proves a write.
    double number = -7;
    EXPECT_EQ(GetPropertyAsDouble(set.get(), L"point", &number), S_OK);
    EXPECT_EQ(number, 2.5);
    EXPECT_EQ(GetPropertyAsDouble(set.get(), L"comma", &number), S_OK);
    EXPECT_EQ(number, 2.5);
    // An empty value is treated like a missing one, and neither changes the number.
    for (const wchar_t* name : {L"none", L"missing"}) EXPECT_EQ(GetPropertyAsDouble(set.get(), name, &number), E_FAIL);
    EXPECT_EQ(number, 2.5);
    bool flag = false;
    EXPECT_EQ(GetPropertyAsBool(set.get(), L"one", &flag), S_OK);
    EXPECT_TRUE(flag);
    EXPECT_EQ(GetPropertyAsBool(nullptr, L"one", &flag), E_FAIL);
}

TEST(Values, DeepCopies) {
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(L"a"_bstr, Variant(3));
    ComPtr<IUnknown> copy;
    ASSERT_EQ(CloneObject(set.get(), &copy), S_OK);
    // Changed after cloning: a copy that shared its contents would now give 4.
    set->SetProperty(L"a"_bstr, Variant(4));
    Variant value;
    ASSERT_EQ(query<IPropertySet>(copy)->GetProperty(L"a"_bstr, &value), S_OK);
    EXPECT_EQ(value.lVal, 3);
    EXPECT_EQ(CloneObject(nullptr, &copy), E_INVALIDARG);
}

}
