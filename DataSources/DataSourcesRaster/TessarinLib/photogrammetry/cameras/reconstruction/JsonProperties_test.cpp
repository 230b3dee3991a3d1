/*
 * Checks the conversions by sending JSON text to property sets and back, at the greatest permitted
 * depth and with a set that contains itself.
 */
#include <gtest/gtest.h>
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

TEST(JsonProperties, GoOverAndBack) {
    const wchar_t* text = LR"({"list":[{"a":1},{"b":[true,"x"]},2.5],"none":{},"name":"y"})";
    const auto object = create<IJSONObject>(CLSID_JSONObject);
    ASSERT_EQ(object->Parse(const_cast<BSTR>(text)), S_OK);
    ComPtr<IPropertySet> properties;
    ASSERT_EQ(CameraUtil::JO2PS(object.get(), &properties), S_OK);
    // The JSON value true shows as -1, which is VARIANT_TRUE.
    EXPECT_EQ(textOf(properties.get()), "list=[{a=1} {b=[-1 x]} 2.5] none={} name=y");

    // A point is an object but neither a set nor an array, so the way back must drop it and still
    // succeed.
    properties->SetProperty(L"place"_bstr, Variant(makePoint(1, 2)));
    ComPtr<IJSONObject> back;
    ASSERT_EQ(CameraUtil::PS2JO(properties.get(), &back), S_OK);
    BString written;
    back->ToText(0, &written);
    EXPECT_EQ(written, BString(text)) << "without the point, which JSON has no form for";
}

TEST(JsonProperties, GoAsDeepAsTheirTexts) {
    constexpr int deepest = 256;
    std::wstring text = L"1";
    // Each pass wraps the text in one more object, so the number 1 ends up inside exactly 256 of
    // them.
    for (int i = 0; i < deepest; ++i) text = L"{\"a\":" + text + L"}";
    const auto object = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IPropertySet> properties;
    ComPtr<IJSONObject> back;
    BString written;
    ASSERT_EQ(object->Parse(text.data()), S_OK);
    ASSERT_EQ(CameraUtil::JO2PS(object.get(), &properties), S_OK);
    ASSERT_EQ(CameraUtil::PS2JO(properties.get(), &back), S_OK);
    back->ToText(0, &written);
    EXPECT_EQ(String(written), text.c_str());
    // One more set around the 256 makes 257 levels, the first depth that is refused.
    EXPECT_EQ(CameraUtil::PS2JO(makeSet({{L"a", Variant(properties)}}).get(), &back), E_FAIL);
}

TEST(JsonProperties, EndWithASetThatHoldsItself) {
    const auto set = makeSet({});
    set->SetProperty(L"self"_bstr, Variant(set));
    ComPtr<IJSONObject> object;
    EXPECT_EQ(CameraUtil::PS2JO(set.get(), &object), E_FAIL);
    EXPECT_FALSE(object);
    // The set holds a reference to itself and would not be released without this.
    set->RemoveProperty(L"self"_bstr);
    EXPECT_EQ(CameraUtil::PS2JO(nullptr, &object), E_INVALIDARG);
}

}
