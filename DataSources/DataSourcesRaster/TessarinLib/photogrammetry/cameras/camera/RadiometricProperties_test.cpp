/*
 * Checks what the library reads from a photograph's metadata and how a radiometric quantity is set
 * in a tree of function datasets. Photographs come in two forms: datasets in memory that get their
 * metadata as items, and TIFF files in a temporary folder whose tags are written one by one, so
 * that the parsers run too. The results are compared as text, partly with the variant type in
 * front, because a number delivered as a string would otherwise look the same.
 */
#include <gtest/gtest.h>
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

const RasterSpec sixteenBits{.columns = 4, .rows = 3, .type = rstPixelU16, .left = -0.5, .bottom = -2.5};

// Whatever items a case passes, the photograph counts as a MicaSense RedEdge-M. The band's name is
// a property of band 0, not one of the items.
ComPtr<IRasterDataset> band(Items items, const wchar_t* name, const RasterSpec& spec = sixteenBits) {
    items.insert(items.begin(), {{L"EXIF_Make", L"MicaSense"}, {L"EXIF_Model", L"RedEdge-M"}});
    const auto photo = makePhoto(items, spec);
    check(need<IRasterKeyProperties>(photo)->SetBandProperty(L"BandName"_bstr, 0, Variant(name)));
    return photo;
}

// The packet holds values in three XMP forms: an attribute (BandName), the text of an element
// (PrincipalPoint) and an rdf:Seq (VignettingCenter). The tests expect the members of the sequence
// joined by a space, as in "623.5 440".
constexpr char packet[] = R"(<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
<rdf:Description rdf:about="" xmlns:MicaSense="http://micasense.com/MicaSense/1.0/" MicaSense:BandName="Blue"/>
<rdf:Description rdf:about="" xmlns:Camera="http://pix4d.com/camera/1.0"><Camera:PrincipalPoint>2.4,1.8</Camera:PrincipalPoint>
<Camera:VignettingCenter><rdf:Seq><rdf:li>623.5</rdf:li><rdf:li>440</rdf:li></rdf:Seq></Camera:VignettingCenter>
</rdf:Description></rdf:RDF></x:xmpmeta>)";

// As the camera writes it.
ComPtr<IRasterDataset> bandFile(const std::filesystem::path& path, const std::string& xmp = packet) {
    makeFile(path, sixteenBits);
    // The last entry is a nested folder; exposure time, focal length and the pixel dimension of
    // 1280 are found by descending into it. The 1280 differs from the 4 columns of the raster on
    // purpose of comparison: the tests can tell which of the two a property reports.
    addTiffTags(path, {{.tag = 271, .text = "MicaSense"},
                       {.tag = 272, .text = "Altum"},
                       {.tag = 700, .type = TiffTag::Ascii, .text = xmp},
                       {.tag = 50714, .type = TiffTag::Short, .numbers = {4800, 4800, 4800, 4800}},
                       {.tag = 34665, .folder = {{.tag = 33434, .type = TiffTag::Rational, .numbers = {0.00125}},
                                                 {.tag = 37386, .type = TiffTag::Rational, .numbers = {4.5}},
                                                 {.tag = 40962, .type = TiffTag::Long, .numbers = {1280}}}}});
    return openDataset(path);
}

// Gives the variant type, a colon and the value: 3 is VT_I4, 5 is VT_R8 and 8 is VT_BSTR. A null
// set, an absent property and an empty value all give an empty text.
std::string valueOf(const ComPtr<IPropertySet>& set, const wchar_t* name) {
    Variant value;
    return set && set->GetProperty(BString(name), &value) == S_OK && !value.IsEmpty() ? std::to_string(value.vt) + ":" + textOf(value) : "";
}

}

TEST(RadiometricProperties, OfMultispectralBands) {
    // An exposure time of 0 makes the query fail for Blue but not for THERMAL, which reports just
    // its name and model. The exposure arrives in parentheses, "(0.00125)", and has to come out as
    // a plain number. Without GPS items, the position is nan and the altitude -9999.
    const struct { const char* what; ComPtr<IRasterDataset> photo; HRESULT result; const char* expected; } cases[]{
        {"a band", band({{L"EXIF_ExposureTime", L"(0.00125)"}, {L"XMP:DLS:Yaw", L"-1.4"}}, L"Blue"), S_OK,
         "BandName=Blue Model=RedEdge BitsPerSample=16 ExposureTime=0.00125 ImageWidth=4 ImageHeight=3 GPSLongitude=nan GPSLatitude=nan "
         "GPSAltitude=-9999 DLSYaw=-1.4"},
        {"the thermal band", band({{L"EXIF_ExposureTime", L"(0)"}}, L"THERMAL"), S_OK, "BandName=THERMAL Model=RedEdge"},
        {"no exposure", band({{L"EXIF_ExposureTime", L"(0)"}}, L"Blue"), E_FAIL, "none"},
        {"8 bits", band({}, L"Blue", {.columns = 4, .rows = 3}), HRESULT(0x80048020), "none"},
        {"another camera", makePhoto({{L"EXIF_ExposureTime", L"(1)"}}, sixteenBits), S_OK, "BandName=memory"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IPropertySet> found;
        EXPECT_EQ(CameraUtil::QueryRadiometricProps(each.photo.get(), &found), each.result);
        EXPECT_EQ(textOf(found.get()), each.expected);
    }
}

TEST(RadiometricProperties, ComeFromTheCamerasFile) {
    const TemporaryFolder folder;
    ComPtr<IPropertySet> found;
    ASSERT_EQ(CameraUtil::QueryRadiometricProps(bandFile(folder / "band.tif").get(), &found), S_OK);
    EXPECT_EQ(valueOf(found, L"Model"), "8:Altum");
    EXPECT_EQ(valueOf(found, L"BlackLevel"), "8:4800 4800 4800 4800");
    EXPECT_EQ(valueOf(found, L"ExposureTime"), "5:0.00125");
    EXPECT_EQ(valueOf(found, L"VignettingCenter"), "8:623.5 440");
}

TEST(ImageMetadata, IsOneSet) {
    // Declared first and therefore destroyed last, after the datasets that use files in the folder
    // have been released.
    const TemporaryFolder folder;
    const auto file = bandFile(folder / "band.tif");
    ComPtr<IPropertySet> all, photo;
    // The two queries share their names but not their value types: the first keeps the focal
    // length as the text "(4.5)", the second converts it to the number 4.5 and adds width, height
    // and planes.
    ASSERT_EQ(CameraUtil::QueryMetadata((folder / "band.tif").wstring().c_str(), &all), S_OK);
    ASSERT_EQ(CameraUtil::QueryEXIFMetadata(file.get(), &photo), S_OK);
    for (const auto& set : {all, photo}) {
        EXPECT_EQ(valueOf(set, L"EXIF_Make"), "8:MicaSense");
        EXPECT_EQ(valueOf(set, L"XMP:MicaSense:BandName"), "8:Blue");
        EXPECT_EQ(valueOf(set, L"XMP:Camera:PrincipalPoint"), "8:2.4,1.8");
    }
    EXPECT_EQ(valueOf(all, L"EXIF_FocalLength"), "8:(4.5)");
    EXPECT_EQ(valueOf(all, L"width"), "");
    EXPECT_EQ(valueOf(photo, L"EXIF_FocalLength"), "5:4.5");
    EXPECT_EQ(valueOf(photo, L"EXIF_PixelXDimension"), "3:1280");
    // The three texts are joined without separators: "3:4", "3:3" and "3:1" give "3:43:33:1", that
    // is 4 columns, 3 rows and 1 plane.
    EXPECT_EQ(valueOf(photo, L"width") + valueOf(photo, L"height") + valueOf(photo, L"planes"), "3:43:33:1");

    // Computed from that file, from none, and a packet that is not XML.
    ComPtr<IFunctionRasterDataset> computed;
    // The identity function has no file of its own, so the EXIF query must find the file below it.
    // QueryMetadata rejects such a dataset.
    check(CreateFunctionDataset(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(file)}}).get(), nullptr, &computed));
    ASSERT_EQ(CameraUtil::QueryEXIFMetadata(need<IRasterDataset>(computed).get(), &photo), S_OK);
    EXPECT_EQ(valueOf(photo, L"XMP:MicaSense:BandName"), "8:Blue");
    EXPECT_EQ(CameraUtil::QueryMetadata(need<IRasterDataset>(computed).get(), &all), E_INVALIDARG);
    EXPECT_EQ(CameraUtil::QueryEXIFMetadata(makeDataset().get(), &photo), E_INVALIDARG);
    // A torn packet costs just the XMP entries; the query itself still succeeds.
    ASSERT_EQ(CameraUtil::QueryMetadata(bandFile(folder / "torn.tif", "<x:xmpmeta><rdf").get(), &all), S_OK);
    EXPECT_EQ(textOf(all.get()).find("XMP:"), std::string::npos);
}

// The quantity function lies below an identity function. Reading and changing the quantity at the
// root must therefore pass through the outer function and reach the inner one.
TEST(RadiometricQuantity, IsChangedAllOverATree) {
    const auto wrapped = [](const GUID& function, const ComPtr<IUnknown>& input) {
        ComPtr<IFunctionRasterDataset> dataset;
        check(CreateFunctionDataset(function, makeArguments({{L"Raster", Variant(input)}}).get(), nullptr, &dataset));
        return need<IRasterDataset>(dataset);
    };
    const auto inner = wrapped(CLSID_RadiometricQuantityFunction, makeDataset({.columns = 2, .rows = 1}));
    const auto whole = wrapped(CLSID_IdentityFunction, inner);
    // Starts at -1, so that the 0 expected below can come only from the call.
    int32_t type = -1;
    ASSERT_EQ(CameraUtil::GetRadiometricQuantityType(whole.get(), &type), S_OK);
    EXPECT_EQ(type, 0);
    EXPECT_EQ(CameraUtil::GetSupportedRadiometricQuantityType(whole.get(), &type), S_OK);
    EXPECT_EQ(pixels(inner.get()), "0 1");

    // Setting an unsupported quantity is accepted here, and the error appears when pixels are
    // read. Setting 0 again makes the same dataset readable.
    ASSERT_GE(CameraUtil::ChangeRadiometricQuantityType(whole.get(), 2), 0);
    EXPECT_EQ(CameraUtil::GetRadiometricQuantityType(whole.get(), &type), S_OK);
    EXPECT_EQ(type, 2);
    EXPECT_THROW(pixels(inner.get()), ComError);  // only 0, the values as stored, is supported
    ASSERT_GE(CameraUtil::ChangeRadiometricQuantityType(whole.get(), 0), 0);
    EXPECT_EQ(pixels(inner.get()), "0 1");

    EXPECT_EQ(CameraUtil::GetRadiometricQuantityType(makeDataset().get(), &type), E_FAIL);
    EXPECT_EQ(CameraUtil::ChangeRadiometricQuantityType(nullptr, 1), E_INVALIDARG);
}

}
