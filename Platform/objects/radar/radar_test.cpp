#include <gtest/gtest.h>
#include "platform.h"

inline namespace tessarin {

namespace {

Variant get(RadarSupportData& data, const wchar_t* name) {
    Variant value;
    data.GetProperty(const_cast<BSTR>(name), value.Out());
    return value;
}

TEST(RadarSupportData, KeepsKeysAndFormsExactly) {
    const auto data = makeObject<RadarSupportData>();
    data->SetText(L"SAR_Mode", L"  Interferometric \n\t Wide ");
    ASSERT_EQ(data->SetJSON(L"SAR_List", LR"([{"a": "1"}])"), S_OK);
    EXPECT_EQ(data->SetJSON(L"SAR_Bad", L"no JSON"), E_INVALIDARG);
    EXPECT_EQ(get(*data, L"SAR_Mode"), Variant(L"Interferometric Wide"));
    EXPECT_TRUE(query<IJSONArray>(get(*data, L"SAR_List").Object()));
    Variant missing;
    for (const wchar_t* name : {L"SAR_mode", L"SAR_Bad"}) EXPECT_EQ(data->GetProperty(const_cast<BSTR>(name), missing.Out()), E_FAIL);
}

TEST(RadarSupportData, ComesBackWhole) {
    const auto data = makeObject<RadarSupportData>(), loaded = makeObject<RadarSupportData>();
    VARIANT small{};
    small.vt = VT_I2;
    small.iVal = -3;
    const std::pair<const wchar_t*, Variant> values[] = {{L"text", L"5"},       {L"real", 5.0},
                                                         {L"long", int32_t(5)}, {L"small", Variant(small)},
                                                         {L"empty", Variant()}, {L"flag", true}};
    for (const auto& [name, value] : values) data->SetProperty(const_cast<BSTR>(name), value);
    data->SetJSON(L"record", LR"({"b": [1, 2.5]})");
    ASSERT_EQ(loaded->Load(data->Save()), S_OK);
    for (const auto& [name, value] : values) EXPECT_EQ(get(*loaded, name), value) << std::wstring(name).c_str();
    EXPECT_EQ(loaded->Save(), data->Save());
    EXPECT_EQ(loaded->Load(L"{"), E_INVALIDARG);
    EXPECT_EQ(get(*loaded, L"text"), Variant(L"5"));
}

}

}
