/*
 * Tests band alignment on synthetic camera images whose true displacements are known. writeBand
 * draws one ground texture into a TIFF per band, shifted by the band's lens offset; placedBand
 * gives the file a map position, and Camera joins the bands into one dataset. After computing and
 * applying alignments, the tests measure the result through the transforms with distance and, in
 * the first test, through resampled pixels with difference. The last test needs no images of the
 * ground and checks how transforms are appended and removed.
 */
#include <gtest/gtest.h>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/XformKinds.h"
#include "photogrammetry/cameras/stereo/StereoTest.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t wide = 640, high = 480;
// Indexed by band number like lensOffsets, so the two arrays must keep the same order and length.
// The first band has no offset and serves as the origin for the others.
const wchar_t* const names[]{L"Blue", L"Green", L"Red", L"NIR", L"Panchro"};
// For example, the ground at pixel (100, 80) of the first band is at (107, 84) in the second.
constexpr WKSPoint lensOffsets[]{{0, 0}, {7, 4}, {-12, 9}, {5, -14}, {9, -6}};  // pixels by which the same ground is further right and down

// The last band's lens is twice as long: its pixels are half as wide, and it lacks the edges of the ground.
constexpr size_t fineBand = 4;
// Counted in pixels of the first band and cut off on each side: the fine band has 2 * (640 - 100)
// = 1080 columns and 2 * (480 - 100) = 760 rows.
constexpr int32_t rim = 50;
int32_t pixelsIn(size_t band, int32_t ofFirst) { return band == fineBand ? 2 * (ofFirst - 2 * rim) : ofFirst; }
WKSPoint pixelOf(size_t band, WKSPoint ofFirst) {
    const WKSPoint pixel{ofFirst.x + lensOffsets[band].x, ofFirst.y + lensOffsets[band].y};
    // A pixel of the first band covers two fine ones in each direction, and its centre lies
    // between them, hence the 0.5. For the fine band, (100, 80) moves to (109, 74) and becomes
    // (118.5, 48.5).
    return band == fineBand ? WKSPoint{2 * (pixel.x - rim) + 0.5, 2 * (pixel.y - rim) + 0.5} : pixel;
}

// Files as the camera writes them: one per band, all with the camera's position.
void writeBand(const std::filesystem::path& path, size_t band) {
    // Where the first band's pixel (0, 0) would appear in this band; it can lie outside the image.
    const WKSPoint corner = pixelOf(band, {0, 0});
    // 2 for the fine band and 1 for the others.
    const double finer = pixelOf(band, {1, 1}).x - corner.x;
    // With pixels one unit wide, these edges put pixel centres at whole coordinates (column,
    // -row), the form in which distance passes pixels to the transforms.
    makeFile(path, {.columns = pixelsIn(band, wide),
                    .rows = pixelsIn(band, high),
                    .type = rstPixelU16,
                    .left = -0.5,
                    .bottom = 0.5 - pixelsIn(band, high),
                    .value = [=](int32_t column, int32_t row, int32_t) {
                        // Undoes pixelOf, so that all bands sample the same ground: column 107 of
                        // the second band gives 100 again.
                        const double seen = groundTexture((column - corner.x) / finer, (row - corner.y) / finer, 9);
                        // Bands with odd numbers are negatives. A brightness of 0.25 becomes 12500
                        // in even bands and 35000 in odd ones, so a registration that expects
                        // equal values would fail.
                        return std::round(band % 2 ? 40000 - 20000 * seen : 5000 + 30000 * seen);
                    }});
    const auto rational = [](uint16_t tag, std::vector<double> values) {
        return TiffTag{.tag = tag, .type = TiffTag::Rational, .numbers = values};
    };
    const auto number = [](uint16_t tag, double value) { return TiffTag{.tag = tag, .type = TiffTag::Short, .numbers = {value}}; };
    // The band names that the tests expect as keys of the alignment are written here.
    const std::string packet = "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
                               "<rdf:Description xmlns:Camera='http://pix4d.com/camera/1.0'><Camera:BandName>" +
                               String(names[band]).ToUtf8() + "</Camera:BandName></rdf:Description></rdf:RDF></x:xmpmeta>";
    // The values fit the other constants: the fine band's lens is 11 against 5.5, 1 / 266.666667
    // is the pixel size 0.00375 in the first test, and 120 is the height used there. The position
    // is the same for all bands, so the lens offsets show only in the pixels.
    addTiffTags(path, {{.tag = 271, .text = "MicaSense"},
                       {.tag = 272, .text = "RedEdge-M"},
                       {.tag = 700, .text = packet},
                       {.tag = 34665,
                        .folder = {rational(37386, {band == fineBand ? 11 : 5.5}), rational(41486, {266.666667}),
                                   rational(41487, {266.666667}), number(41488, 4)}},
                       {.tag = 34853,
                        .folder = {{.tag = 1, .text = "N"},
                                   rational(2, {47, 30, 0}),
                                   {.tag = 3, .text = "E"},
                                   rational(4, {8, 15, 0}),
                                   rational(6, {120})}}});
}

// A band, georeferenced by its own metadata.
ComPtr<IFunctionRasterDataset> placedBand(const std::filesystem::path& path) {
    const auto image = openDataset(path);
    ComPtr<ISpatialReference> zone;
    ComPtr<IGeodataXform> frame;
    check(CameraUtil::CreateUTMZoneSpatialReference(path.wstring().c_str(), &zone));
    // The turn by kappa keeps the image axes from being parallel to the map axes, so a lens offset
    // does not simply run along x or y on the map.
    check(CameraUtil::CreateFrameXform(image.get(), zone.get(), 0, nullptr, makeSet({{L"kappa", 20.0}}).get(), nullptr, &frame));
    const auto arguments = create<IGeometricFunctionArguments>(CLSID_GeometricFunctionArguments);
    check(arguments->putref_GeodataXform(frame.get()));
    check(need<IRasterFunctionArguments>(arguments)->PutValue(L"Raster"_bstr, Variant(image)));
    ComPtr<IFunctionRasterDataset> band;
    check(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &band));
    return band;
}

// `bands` gives the tests direct access to the members of the joined dataset `all`. Cameras built
// from the same members share them, so aligning one camera also changes the bands seen through the
// other.
struct Camera {
    std::vector<ComPtr<IFunctionRasterDataset>> bands;
    ComPtr<IRasterDataset> all;

    explicit Camera(const std::vector<ComPtr<IFunctionRasterDataset>>& members) : bands(members) {
        // The first member is called "Raster" without a number; the others follow as "Raster1",
        // "Raster2" and so on.
        const auto arguments = makeArguments({{L"Raster", Variant(bands[0])}});
        for (size_t i = 1; i < bands.size(); ++i)
            check(arguments->PutValue(BString(String().Format(L"Raster%d", int(i))), Variant(bands[i])));
        const auto type = create<IUID>(CLSID_UID);
        Variant text;
        check(type->PutGuid(CLSID_MultispectralRasterType));
        check(type->get_Value(&text));
        ComPtr<IFunctionRasterDataset> joined;
        check(CreateFunctionDataset(CLSID_IdentityFunction, arguments.get(), makeSet({{L"RasterTypeID", text}}).get(), &joined));
        all = need<IRasterDataset>(joined);
        // The type matters: IsNotForEveryDataset replaces this boolean by the text "true", and the
        // dataset is then refused.
        check(need<IRasterKeyProperties>(all)->SetProperty(L"MultispectralCamera"_bstr, Variant(true)));
    }
};

// Takes the first `count` bands, so the fine band is present only with all five.
Camera flownCamera(const std::filesystem::path& folder, size_t count = 5) {
    std::vector<ComPtr<IFunctionRasterDataset>> bands;
    for (size_t i = 0; i < count; ++i) {
        writeBand(folder / (std::to_string(i) + ".tif"), i);
        bands.push_back(placedBand(folder / (std::to_string(i) + ".tif")));
    }
    return Camera(bands);
}

// Reads the arguments anew on each call, because aligning a band can replace its transform object.
ComPtr<IGeodataXform> xformOf(const ComPtr<IFunctionRasterDataset>& band) {
    ComPtr<IUnknown> arguments;
    ComPtr<IGeodataXform> xform;
    check(band->get_Arguments(&arguments));
    check(need<IGeometricFunctionArguments>(arguments)->get_GeodataXform(&xform));
    return xform;
}

// The distance in metres between the same ground in a band and in the first band.
double distance(const Camera& camera, size_t band) {
    double farthest = 0;
    for (const WKSPoint pixel : {WKSPoint{100, 80}, {540, 90}, {320, 240}, {110, 400}, {530, 390}}) {
        const WKSPoint there = pixelOf(band, pixel);
        // Rows count downwards but y grows upwards, hence the minus signs. Transform overwrites
        // the points with their map coordinates.
        WKSPoint first{pixel.x, -pixel.y}, same{there.x, -there.y};
        check(xformOf(camera.bands[0])->Transform(norvTransformForward, 1, &first));
        check(xformOf(camera.bands[band])->Transform(norvTransformForward, 1, &same));
        farthest = std::max(farthest, std::hypot(first.x - same.x, first.y - same.y));
    }
    return farthest;
}

// All bands on the grid of the first.
ComPtr<IRaster> joined(const Camera& camera) {
    const auto picture = fullRaster(camera.bands[0].get());
    for (size_t band = 1; band < camera.bands.size(); ++band)
        check(need<IRasterBandCollection>(picture)->AppendBands(need<IRasterBandCollection>(fullRaster(camera.bands[band].get())).get()));
    return picture;
}

// How much the ground's brightness, from 0 to 1, differs on average between the first band and another.
double difference(const std::vector<double>& pixels, size_t band) {
    const size_t count = pixels.size() / 5;
    double sum = 0, valid = 0;
    for (size_t i = 0; i < count; ++i) {
        const double first = (pixels[i] - 5000) / 30000, value = pixels[band * count + i];
        // Pixels that one of the two bands does not cover are left out.
        if (std::isnan(first) || std::isnan(value)) continue;
        sum += std::abs((band % 2 ? (40000 - value) / 20000 : (value - 5000) / 30000) - first);
        ++valid;
    }
    // With too little overlap the mean says nothing. NAN makes a comparison in either direction
    // fail, so the test cannot pass by accident.
    return valid > 0.3 * count ? sum / valid : NAN;
}

}

TEST(BandAlignment, LaysTheBandsOfACameraOnOneAnother) {
    const TemporaryFolder folder;
    const Camera camera = flownCamera(folder.path());
    constexpr double pixel = 120 / 5.5 * 0.00375;  // metres on the ground
    // The bands must differ at first, or the small differences after the alignment would prove
    // nothing.
    for (size_t band = 1; band < camera.bands.size(); ++band) EXPECT_GT(difference(readPixels(joined(camera).get()), band), 0.05);
    // Checks the test's own geometry: the offset (7, 4) is 8.06 pixels, about 0.66 metres at 0.082
    // metres per pixel.
    EXPECT_NEAR(distance(camera, 1), std::hypot(7, 4) * pixel, 0.05 * pixel);

    ComPtr<IPropertySet> alignment;
    // The name is written in lower case on purpose, as the reference band is found regardless of
    // case.
    ASSERT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), L"blue", &alignment), S_OK);
    int32_t count = 0;
    alignment->get_Count(&count);
    // Four aligned bands plus "FlightID", "MinCC" and "MaxCC".
    EXPECT_EQ(count, 7);
    EXPECT_EQ(textOf(alignment.get()).substr(0, 6), "Green=");
    ASSERT_EQ(CameraUtil::ApplyBandAlignment(camera.all.get(), alignment.get()), S_OK);
    const auto whole = joined(camera);
    ComPtr<IDataset> saved;
    // Saving and reopening shows that the alignment also reaches pixels written to a file.
    ASSERT_EQ(need<ISaveAs>(whole)->SaveAs(BString((folder / "all.tif").wstring().c_str()), nullptr, L"TIFF"_bstr, &saved), S_OK);
    const auto pixels = readPixels(fullRaster(openDataset(folder / "all.tif").get()).get());
    for (size_t band = 1; band < camera.bands.size(); ++band) {
        EXPECT_LT(distance(camera, band), 0.2 * pixel) << band;
        EXPECT_LT(difference(pixels, band), 0.01) << band;
    }
}

// The band to align is here the coarser one, so shareGrid has to swap the two rasters and change
// the grid of the reference.
TEST(BandAlignment, TakesAFinerBandAsReference) {
    const TemporaryFolder folder;
    const Camera camera = flownCamera(folder.path()), two({camera.bands[0], camera.bands[fineBand]});
    ComPtr<IPropertySet> alignment;
    ASSERT_EQ(CameraUtil::ComputeBandAlignment(two.all.get(), L"Panchro", &alignment), S_OK);
    ASSERT_EQ(CameraUtil::ApplyBandAlignment(two.all.get(), alignment.get()), S_OK);
    // `two` shares its bands with `camera`, so the alignment can be measured there, where band
    // numbers still match lensOffsets.
    EXPECT_LT(distance(camera, fineBand), 0.2 * 120 / 5.5 * 0.00375);  // a fifth of the first band's pixel
}

TEST(BandAlignment, StaysWhenItCannotBeFoundAnew) {
    const TemporaryFolder folder;
    const Camera camera = flownCamera(folder.path(), 3);
    ComPtr<IPropertySet> alignment, again;
    ASSERT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), L"Blue", &alignment), S_OK);
    ASSERT_EQ(CameraUtil::ApplyBandAlignment(camera.all.get(), alignment.get()), S_OK);
    ASSERT_EQ(CameraUtil::ComputeBandAlignment(stored(camera.all).get(), L"Blue", &again), S_OK);
    // -1 is how a true VARIANT_BOOL reads as a number. The text ends after the flight, so there
    // are no correlations: nothing was registered.
    EXPECT_EQ(textOf(again.get()).substr(textOf(again.get()).find("Existing")), "Existing=-1 FlightID=Unknown");
    // The entries are bare transforms instead of property sets, and alignBand passes over them.
    ASSERT_EQ(CameraUtil::ApplyBandAlignment(camera.all.get(), again.get()), S_OK);  // nothing to change

    const double aligned = distance(camera, 1);
    // With one alignment missing, the stored ones no longer suffice and all bands are registered
    // again.
    ASSERT_EQ(RemoveBandAlignmentXforms(need<IRasterDataset>(camera.bands[2]).get()), S_OK);
    const auto file = openDataset(folder / "2.tif");
    // Shows other ground in the third band, so that its registration fails after the second band
    // has already been stripped and registered.
    writePixels(file.get(), {.columns = wide, .rows = high, .type = rstPixelU16, .value = [](int32_t column, int32_t row, int32_t) {
                                 return std::round(60000 * groundTexture(70000 + 3 * column, row, 5));
                             }});
    // Makes the dataset read the new pixels instead of blocks it may still hold.
    check(need<IRasterDataset3>(file)->RefreshRasterBlocks());
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), L"Blue", &again), E_FAIL);
    // Exact equality is intended: the old transform itself is put back, not a similar one computed
    // anew.
    EXPECT_EQ(distance(camera, 1), aligned);
}

TEST(BandAlignment, IsNotForEveryDataset) {
    const TemporaryFolder folder;
    const Camera camera = flownCamera(folder.path(), 2), alone({camera.bands[0]});
    ComPtr<IPropertySet> alignment;
    const auto properties = need<IRasterKeyProperties>(camera.all);
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), L"", &alignment), E_FAIL);  // which band is the reference?
    check(properties->SetProperty(L"ReferenceBandName"_bstr, Variant(L"Green")));
    check(properties->SetProperty(L"EnableBandAlignment"_bstr, Variant(0)));
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), nullptr, &alignment), S_FALSE);
    // A text that is not a clear "false" does not switch alignment off.
    check(properties->SetProperty(L"EnableBandAlignment"_bstr, Variant(L"yes")));
    // A null name falls back on the property, so "Green" is the reference and "Blue" is the band
    // that gets an entry.
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), nullptr, &alignment), S_OK);
    EXPECT_EQ(textOf(alignment.get()).substr(0, 5), "Blue=");
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(alone.all.get(), L"Blue", &alignment), S_FALSE);
    // Opens the second file once more, which gives two bands named "Green" that both need an
    // entry.
    const Camera alike({camera.bands[0], camera.bands[1], placedBand(folder / "1.tif")});
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(alike.all.get(), L"Blue", &alignment), E_FAIL);
    const Camera twice({need<IFunctionRasterDataset>(camera.all)});  // a member of the raster type in another
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(twice.all.get(), L"Blue", &alignment), E_FAIL);
    check(properties->SetProperty(L"MultispectralCamera"_bstr, Variant(L"true")));
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(camera.all.get(), L"Blue", &alignment), E_FAIL);
    EXPECT_EQ(CameraUtil::ApplyBandAlignment(camera.all.get(), makeSet({}).get()), E_FAIL);
    EXPECT_EQ(CameraUtil::ComputeBandAlignment(makeDataset().get(), L"Blue", &alignment), E_INVALIDARG);
}

TEST(BandAlignment, IsTheLastStepOfABandsTransform) {
    const auto named = [](const GUID& kind, const wchar_t* name) {
        const auto xform = create<IGeodataXform>(kind);
        check(need<IGeodataXformInfo>(xform)->put_Name(BString(name)));
        return xform;
    };
    // Writes a transform as text: round brackets for a wrapper, square ones for a chain, X for
    // projective and P for the remaining kind, polynomial. A lambda cannot name itself, so it
    // receives itself as `self`.
    const auto textOfXform = [](const auto& self, const ComPtr<IGeodataXform>& xform) -> std::string {
        if (query<IXformWrapper>(xform)) return "(" + self(self, unwrapped(xform.get())) + ")";
        if (query<IXformChain>(xform)) {
            std::string text;
            for (const auto& step : stepsOf(xform.get())) text += (text.empty() ? "[" : " ") + self(self, step);
            return text + "]";
        }
        return !xform ? "none" : query<IIdentityXform>(xform) ? "identity" : query<IProjectiveXform>(xform) ? "X" : "P";
    };
    const auto wrapped = [](const ComPtr<IGeodataXform>& inner) {
        const auto wrapper = create<IXformWrapper>(CLSID_XformWrapper);
        check(wrapper->putref_Xform(inner.get()));
        return need<IGeodataXform>(wrapper);
    };
    const auto chain = create<IXformChain>(CLSID_XformChain);
    check(chain->Append(named(CLSID_PolynomialXform, L"lens").get()));
    check(chain->Append(named(CLSID_PolynomialXform, L"film").get()));
    // Each row has the band's first transform, the name of the projective one appended, and the
    // expected text after appending and after removing. In the second row the unnamed polynomial
    // also counts as an alignment, so both steps go and an identity remains; "adjustment" is a
    // foreign name, so that step stays. In the last two rows there is nothing to chain, and X
    // stands alone.
    const struct { ComPtr<IGeodataXform> band; const wchar_t* alignment; const char *appended, *removed; } cases[]{
        {wrapped(named(CLSID_PolynomialXform, L"lens")), L"ms_band_alignment", "([P X])", "(P)"},
        {wrapped(named(CLSID_PolynomialXform, L"")), L"", "([P X])", "(identity)"},
        {named(CLSID_PolynomialXform, L"lens"), L"MS_BAND_ALIGNMENT", "[P X]", "P"},
        {need<IGeodataXform>(chain), L"", "[P P X]", "[P P]"},
        {named(CLSID_PolynomialXform, L"lens"), L"adjustment", "[P X]", "[P X]"},
        {create<IGeodataXform>(CLSID_IdentityXform), L"", "X", "identity"},
        {nullptr, L"", "X", "identity"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const auto arguments = create<IGeometricFunctionArguments>(CLSID_GeometricFunctionArguments);
        check(need<IRasterFunctionArguments>(arguments)->PutValue(L"Raster"_bstr, Variant(makeDataset())));
        check(arguments->putref_GeodataXform(each.band.get()));
        ComPtr<IFunctionRasterDataset> band;
        check(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &band));
        const auto dataset = need<IRasterDataset>(band);
        ASSERT_EQ(CameraUtil::AppendGeodataXformToGeometric(named(CLSID_ProjectiveXform, each.alignment).get(), dataset.get()), S_OK);
        EXPECT_EQ(textOfXform(textOfXform, xformOf(band)), each.appended);
        ASSERT_EQ(RemoveBandAlignmentXforms(dataset.get()), S_OK);
        EXPECT_EQ(textOfXform(textOfXform, xformOf(band)), each.removed);
        if (query<IXformWrapper>(each.band)) {
            // Compares the objects themselves: the wrapper must survive both operations with
            // changed content.
            EXPECT_EQ(xformOf(band).get(), each.band.get());
        }
    }
    EXPECT_EQ(RemoveBandAlignmentXforms(makeDataset().get()), S_FALSE);
    EXPECT_EQ(CameraUtil::AppendGeodataXformToGeometric(chain.get(), makeDataset().get()), S_FALSE);
    // The null transform is reported before the dataset is looked at, which would otherwise give
    // S_FALSE.
    EXPECT_EQ(CameraUtil::AppendGeodataXformToGeometric(nullptr, makeDataset().get()), E_INVALIDARG);
}

}
