/*
 * Checks the radar helpers against expected texts, property names and NoData values. Two fakes
 * provoke conditions that ordinary objects rarely show: a dataset that refuses one property, and a
 * stream that returns little per read and can end with an error. The copying of support data
 * between datasets is tested here as well.
 */
#include "sar/foundation/RadarUtil.h"
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "sar/supportdata/SupportData.h"

using namespace testing_support;

namespace {

// A dataset whose support data accept every property except one.
class FussyDataset final : public ComObject<FussyDataset, testing_support::PartialDataset, IRadarDataset, IRadarSupportData> {
public:
    // The dataset is its own support data, so code that asks it for support data ends up in the
    // property methods below.
    HRESULT get_SupportData(IRadarSupportData** out) override { return queryTo(this->asUnknown(), out); }
    HRESULT CreateSupportData(IRadarSupportData** out) override { return get_SupportData(out); }
    HRESULT GetProperty(BSTR name, VARIANT* value) override { return data->GetProperty(name, value); }
    // Only the refused name fails, with a code that the copy test can recognise in the result.
    HRESULT SetProperty(BSTR name, VARIANT value) override {
        return String(name) == refused ? E_OUTOFMEMORY : data->SetProperty(name, value);
    }
    HRESULT GetPropertyNames(IStringArray** names) override { return data->GetPropertyNames(names); }


    String refused;
    // Holds the properties. Tests can fill it directly and so bypass the refusal in SetProperty.
    ComPtr<RadarSupportData> data = ComPtr<RadarSupportData>(new RadarSupportData);
};

// Returns a few bytes per read, like a network, and then fails if requested.
class SlowStream final : public ComObject<SlowStream, IStream> {
public:
    // `step` is the largest number of bytes per read, and `end` is what Read returns once the
    // bytes are used up.
    SlowStream(std::string bytes, uint32_t step, HRESULT end = S_OK) : bytes(std::move(bytes)), step(step), end(end) {}
    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        *read = uint32_t(bytes.copy(static_cast<char*>(buffer), std::min(count, step)));
        // Removes what was delivered, so the next read continues behind it.
        bytes.erase(0, *read);
        return *read ? S_OK : end;
    }
    HRESULT Write(const void*, uint32_t, uint32_t*) override { return E_NOTIMPL; }
    HRESULT Seek(int64_t, uint32_t, uint64_t*) override { return E_NOTIMPL; }

private:
    std::string bytes;
    uint32_t step;
    HRESULT end;
};

}

TEST(RadarUtil, EncodesStreams) {
    // The inputs cover every padding: two bytes give one "=", three give none, four give two. The
    // first one also yields both special characters, "/" and "+". Each expected text starts with
    // the "x" already present, which shows that the result is appended.
    const std::pair<std::string, std::string> cases[] = {{"\xFF\xEE", "x/+4="}, {"abc", "xYWJj"}, {"abcd", "xYWJjZA=="}, {"", "x"}};
    for (const auto& [bytes, expected] : cases)
        for (const uint32_t step : {1, 2, 1000}) {
            String text = L"x";
            EXPECT_EQ(RadarUtil::EncodeStreamAsBase64(ComPtr<IStream>(new SlowStream(bytes, step)).get(), text, 0), S_OK);
            EXPECT_EQ(text.ToUtf8(), expected) << step;
            EXPECT_EQ(size_t(text.Length()), expected.size());
        }

    String text = L"x", large;
    // The three bytes arrive one by one before the error, so data has been read by then, yet the
    // text must still be "x".
    EXPECT_EQ(RadarUtil::EncodeStreamAsBase64(ComPtr<IStream>(new SlowStream("abc", 1, E_FAIL)).get(), text, 0), E_FAIL);
    EXPECT_EQ(text.ToUtf8(), "x");
    EXPECT_EQ(RadarUtil::EncodeStreamAsBase64(nullptr, text, 0), E_INVALIDARG);
    // 10,000 bytes fill the 3072-byte buffer three times and leave 784, and reads of 7 bytes do
    // not line up with its end. As 10,000 = 3 * 3333 + 1, the result ends in "==".
    EXPECT_EQ(RadarUtil::EncodeStreamAsBase64(ComPtr<IStream>(new SlowStream(std::string(10'000, 'a'), 7)).get(), large, 0), S_OK);
    // The first "=" must be the second-last character, which proves that no block before the end
    // was padded.
    EXPECT_EQ(large.Find(L"="), large.Length() - 2);
}

TEST(RadarUtil, DespeckleHistoryHoldsWhatTheFilterTakes) {
    const struct {
        norvSpeckleFilterType type;
        norvSpeckleNoiseModel model;
        std::vector<std::wstring> names;
    } cases[] = {
        {norvSpeckleLee, norvSpeckleMultiplicative, {L"FilterType", L"FilterSize", L"NLooks", L"NoiseModel", L"MultiplicativeNoiseMean"}},
        {norvSpeckleLee, norvSpeckleAdditive, {L"FilterType", L"FilterSize", L"NoiseModel", L"NoiseVar"}},
        {norvSpeckleLee, norvSpeckleAdditiveAndMultiplicative,
         {L"FilterType", L"FilterSize", L"NoiseModel", L"NoiseVar", L"AdditiveNoiseMean", L"MultiplicativeNoiseMean"}},
        {norvSpeckleLee, norvSpeckleNoiseModel(9), {L"FilterType", L"FilterSize", L"NoiseModel"}},
        {norvSpeckleEnhancedLee, norvSpeckleMultiplicative, {L"FilterType", L"FilterSize", L"NLooks", L"DampFactor"}},
        {norvSpeckleFrost, norvSpeckleMultiplicative, {L"FilterType", L"FilterSize", L"DampFactor"}},
        {norvSpeckleGammaMAP, norvSpeckleMultiplicative, {L"FilterType", L"FilterSize", L"NLooks"}},
        {norvSpeckleRefinedLee, norvSpeckleMultiplicative, {L"FilterType", L"FilterSize"}}
    };
    for (const auto& [type, model, names] : cases) {
        ComPtr<IPropertySet> history;
        int32_t count = 0;
        // Every case passes the same full set of numbers, so differences in the history come from
        // the type and model alone.
        ASSERT_EQ(RadarUtil::GetDespeckleProcessingHistory(type, norvSpeckleKernel11x11, 4, 1, 0.25, 0, 1, model, &history), S_OK);
        history->get_Count(&count);
        // The count reveals surplus properties and the loop below reveals missing ones; together
        // they require exactly the listed names.
        EXPECT_EQ(size_t(count), names.size()) << type << " " << model;
        for (const auto& name : names) {
            Variant value;
            EXPECT_EQ(history->GetProperty(BString(name.c_str()), value.Out()), S_OK) << type << " " << String(name).ToUtf8();
        }
        Variant size;
        history->GetProperty(L"FilterSize"_bstr, size.Out());
        EXPECT_EQ(size.Text().ToUtf8(), "11x11");
    }
    EXPECT_EQ(RadarUtil::CalibrationToString(norvRadarGammaNought).ToUtf8(), "Gamma nought");
    // Covers the fallback for a value that has no entry in the list of names.
    EXPECT_EQ(RadarUtil::CalibrationToString(norvRadarNone).ToUtf8(), "None");
}

TEST(RadarUtil, NoDataOfFloatingImages) {
    // Floating-point images change from 0 to -9999 in their own precision. The integer image keeps
    // its 5, and the image without a value stays without one.
    const struct {
        rstPixelType type;
        Variant before, after;
    } cases[] = {{rstPixelF32, Variant(0.0), Variant(-9999.0f)}, {rstPixelF64, Variant(0.0), Variant(-9999.0)},
                 {rstPixelS16, Variant(5), Variant(5)}, {rstPixelF32, Variant(), Variant()}};
    for (const auto& [type, before, after] : cases) {
        const auto info = create<IRasterInfo>(CLSID_RasterInfo);
        info->put_PixelType(type);
        info->put_NoData(before);
        EXPECT_EQ(RadarUtil::SetRadarNoDataValue(info.get()), S_OK);
        Variant value;
        info->get_NoData(value.Out());
        EXPECT_TRUE(value == after) << type;
    }
}

// Expects S_FALSE when the source has nothing to copy, and the error of a refused property when
// one fails.
TEST(RadarUtil, CopiesWhatItCanAndTellsOfTheRest) {
    const ComPtr<FussyDataset> source(new FussyDataset), target(new FussyDataset);
    const auto copy = [&] { return RadarUtil::CopySupportData(source->asUnknown(), target->asUnknown()); };
    EXPECT_EQ(copy(), S_FALSE);
    for (const wchar_t* name : {L"A", L"B", L"C"}) source->data->SetText(name, name);
    target->refused = L"B";
    EXPECT_EQ(copy(), E_OUTOFMEMORY);
    Variant value;
    // C was set in the source after the refused B; its arrival shows that one failure does not
    // keep the other properties from being copied.
    EXPECT_EQ(target->GetProperty(L"C"_bstr, value.Out()), S_OK);
    target->refused = L"";
    // Copying again must succeed although the target already holds C.
    EXPECT_EQ(copy(), S_OK);
}
