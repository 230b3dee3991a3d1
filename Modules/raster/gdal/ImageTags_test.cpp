/*
 * Tests the metadata of small images that each test writes into a temporary folder and then opens
 * as a dataset. makeTiff creates them through GDAL, and camera tags are added to the finished file
 * where a test needs them. itemsOf turns a whole domain into one line of text, so that one
 * comparison covers names, values and their order.
 */
#include <gtest/gtest.h>
#include <filesystem>
#include <fstream>
#include <gdal_priv.h>
#include "Modules/testing/testing.h"
#include "util/OrientationAngles.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

void makeTiff(const std::filesystem::path& path, CSLConstList options, CSLConstList thermalItems = nullptr) {
    GDALAllRegister();
    // The file is complete only when this pointer closes it at the end of the function, so callers
    // can open or extend it afterwards.
    const GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), 2, 2, 1, GDT_UInt16, options));
    if (!thermalItems) return;
    file->SetMetadata(const_cast<char**>(thermalItems), "FLIR");
    // Stored in the default domain, where repairThermalItems looks for it.
    file->SetMetadataItem("RelativeHumidity", "55 %");
}

// Joins the items as "a=1|b=2". A domain that cannot be read gives an empty string.
std::string itemsOf(IRasterDataset* dataset, const wchar_t* domain) {
    ComPtr<IPropertySet> items;
    Variant names, values;
    std::string list;
    if (query<IGdalDataset>(dataset)->GetMetadata(BString(domain), &items) != S_OK) return list;
    check(items->GetAllProperties(&names, &values));
    // The count is requested before each comparison, and a failure of that call ends the loop.
    for (int32_t i = 0, count = 0; items->get_Count(&count) >= 0 && i < count; ++i) {
        BString name;
        Variant value;
        check(SafeArrayGetElement(names.Array(), &i, &name));
        check(SafeArrayGetElement(values.Array(), &i, &value));
        list += (i ? "|" : "") + String(name).ToUtf8() + "=" + value.Text().ToUtf8();
    }
    return list;
}

// Covers values inside and outside of an entry: the model and the pairs of short numbers fit into
// 4 bytes, while the make and the two rationals, 16 bytes, do not even fit into the 8 of a
// BigTIFF.
const std::vector<TiffTag> cameraTags{{.tag = 271, .text = "MicaSense"},
                                      {.tag = 272, .text = "M"},
                                      {.tag = 274, .type = TiffTag::Short, .numbers = {3}},
                                      {.tag = 50713, .type = TiffTag::Short, .numbers = {2, 2}},
                                      {.tag = 50714, .type = TiffTag::Rational, .numbers = {4000, 4000.5}}};

}

// Byte order and layout are combined in all four ways, since TiffDirectory finds its offsets and
// sizes differently in each.
TEST(ImageTags, ComeFromTheFirstDirectoryOfATiff) {
    for (const char* order : {"LITTLE", "BIG"})
        for (const char* large : {"NO", "YES"}) {
            SCOPED_TRACE(std::string(order) + large);
            const TemporaryFolder folder;
            CPLStringList options;
            options.SetNameValue("ENDIANNESS", order).SetNameValue("BIGTIFF", large);
            makeTiff(folder / "band.tif", options.List());
            addTiffTags(folder / "band.tif", cameraTags);
            const auto band = openDataset(folder / "band.tif");
            // The 16 bits come from the pixel type in makeTiff, the other items from cameraTags.
            EXPECT_EQ(itemsOf(band.get(), L"EXIF"),
                      "EXIF_BitsPerSample=16|EXIF_Make=MicaSense|EXIF_Model=M|EXIF_Orientation=3|EXIF_BlackLevelRepeatDim=2 2|"
                      "EXIF_BlackLevel=4000 4000.5");
            Variant make;
            ASSERT_EQ(need<IRasterKeyProperties>(band)->GetProperty(L"EXIF_Make"_bstr, &make), S_OK);
            EXPECT_EQ(make.Text(), L"MicaSense");
        }
}

// Truncated anywhere, and with any byte of the directory changed.
TEST(ImageTags, OfADamagedFileDoNoHarm) {
    const TemporaryFolder folder;
    makeTiff(folder / "band.tif", nullptr);
    // The size before the tags are added: the loop below damages only what lies behind it.
    const auto size = std::filesystem::file_size(folder / "band.tif");
    addTiffTags(folder / "band.tif", cameraTags);
    std::ifstream stored(folder / "band.tif", std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(stored), {}};
    const auto band = openDataset(folder / "band.tif");  // a damaged file would hardly open
    // Without this, the loop could pass because there was hardly anything to damage.
    ASSERT_GT(bytes.size(), size + 100);
    for (size_t at = size; at < bytes.size(); ++at)
        for (const bool isCut : {false, true}) {
            // A cut keeps the bytes before this position. Otherwise the length stays, and a single
            // byte becomes 0xFF, which makes counts and offsets large.
            std::string damaged = bytes.substr(0, isCut ? at : bytes.size());
            if (!isCut) damaged[at] = char(0xFF);
            // The temporary stream closes at the end of this statement, so the file is written
            // before the tags are read again from its path.
            std::ofstream(folder / "band.tif", std::ios::binary) << damaged;
            // Which items survive depends on the byte, so only the length of the list is limited.
            EXPECT_LT(itemsOf(band.get(), L"EXIF").size(), 1000);
        }
}

TEST(ImageTags, GiveThermalItemsTheirOwnNames) {
    // makeTiff stores the humidity in both cases, but it is expected only in the first, where the
    // transmission has to be moved. In the second, both names exist and the items stay as they
    // are.
    const struct { std::initializer_list<const char*> stored; const char* expected; } cases[]{
        {{"Emissivity=0.95", "IRWindowTemperature=0.98"}, "Emissivity=0.95|IRWindowTransmission=0.98|RelativeHumidity=55 %"},
        {{"IRWindowTemperature=20 C", "IRWindowTransmission=0.98"}, "IRWindowTemperature=20 C|IRWindowTransmission=0.98"}};
    for (const auto& each : cases) {
        const TemporaryFolder folder;
        CPLStringList items;
        for (const char* item : each.stored) items.AddString(item);
        makeTiff(folder / "thermal.tif", nullptr, items.List());
        const auto image = openDataset(folder / "thermal.tif");
        EXPECT_EQ(itemsOf(image.get(), L"FLIR"), each.expected);
        Variant value;
        ASSERT_EQ(need<IRasterKeyProperties>(image)->GetProperty(L"FLIR:IRWindowTransmission"_bstr, &value), S_OK);
        EXPECT_EQ(value.Text(), L"0.98");
    }
}

// The header of a NITF specifies the direction of north, in a record of 107 characters.
TEST(ImageTags, ComeFromTheHeaderOfANitf) {
    const TemporaryFolder folder;
    makeTiff(folder / "a.tif", nullptr);
    const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "a.tif").c_str()));
    // The angle takes the first 3 characters, and 104 spaces fill the record up to 107.
    const std::string record = "TRE=USE00A=045" + std::string(104, ' ');
    CPLStringList options;
    options.AddString(record.c_str());
    // Closing the copy completes the file before it is opened again below.
    GDALClose(GetGDALDriverManager()->GetDriverByName("NITF")->CreateCopy((folder / "a.ntf").c_str(), source.get(), FALSE, options.List(),
                                                                          nullptr, nullptr));
    double angle = 0;
    EXPECT_EQ(RasterUtil::GetTopAngle(openDataset(folder / "a.ntf").get(), nullptr, &angle), S_OK);
    EXPECT_EQ(angle, 45);
}

}
