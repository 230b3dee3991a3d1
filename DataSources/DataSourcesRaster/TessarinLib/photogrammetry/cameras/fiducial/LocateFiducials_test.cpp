#include <gtest/gtest.h>
#include "functions/tree/FunctionTree.h"
#include "photogrammetry/cameras/fiducial/ApplyIO.h"
#include "photogrammetry/cameras/fiducial/FiducialOrientation.h"
#include "photogrammetry/cameras/fiducial/FilmFixture.h"
#include "photogrammetry/cameras/fiducial/LocateFiducials.h"

inline namespace tessarin {

using namespace testing_support;
using namespace FiducialUtil;

namespace {

// One template in a geodatabase: the mark in the upper right corner, as another film showed it.
FiducialTemplateCollection templatesFrom(const std::filesystem::path& folder) {
    constexpr WKSPoint at{100.4, 79.7};
    makeFile(folder / "mark.tif", {.columns = 201, .rows = 161, .value = [&](int32_t column, int32_t row, int32_t) {
                                       return std::round(markPixel(column - at.x, row - at.y));
                                   }});
    const auto table = makeTable(makeGeodatabase(folder).get(), L"marks",
                                 {{c_Field_FiducialPhoto, norvFieldText},
                                  {c_Field_CameraID, norvFieldText},
                                  {c_Field_FiducialPosition, norvFieldText},
                                  {c_Field_PixelSize, norvFieldDouble},
                                  {c_Field_CenterRow, norvFieldDouble},
                                  {c_Field_CenterColumn, norvFieldDouble},
                                  {c_Field_Width, norvFieldInteger},
                                  {c_Field_Height, norvFieldInteger}},
                                 {{L"mark.tif", L"RC30", L"UR", 100.0, at.y, at.x, 61, 61}});
    FiducialTemplateCollection templates;
    check(templates.Read(table.get(), nullptr));
    return templates;
}

struct Located {
    ComPtr<IPointCollection> image, film;
    ComPtr<IDoubleArray> scores;
    ComPtr<ILongArray> flags;
    double sigma = NAN;
    HRESULT result = E_FAIL;

    Located(const ComPtr<IRasterDataset>& scan, FiducialTemplateCollection templates, const wchar_t* camera = L"RC30", int32_t system = 0)
        : result(LocateFiducials(scan.get(), &templates, system, camera, &image, &film, &scores, &flags, &sigma)) {}
    double score(int32_t index) const {
        double value = NAN;
        scores->get_Element(index, &value);
        return value;
    }
    int32_t flag(int32_t index) const {
        int32_t value = -1;
        flags->get_Element(index, &value);
        return value;
    }
};

ComPtr<IRasterDataset> withCamera(const std::filesystem::path& path, const ComPtr<IGeodataXform>& camera) {
    check(need<IGeoDatasetSchemaEdit2>(openDataset(path))->AlterGeodataXform(camera.get()));
    return openDataset(path);
}

ComPtr<IPolynomialXform> interiorOf(const ComPtr<IGeodataXform>& frame) {
    ComPtr<IGeodataXform> interior;
    check(need<IFrameXform>(frame)->get_InteriorOrientation(&interior));
    return need<IPolynomialXform>(interior);
}

}

// From files alone, whichever way the film lay on the scanner. Marks at the sides look like those in the corners.
TEST(LocateFiducials, FindsTheMarksOfAScannedFilm) {
    for (const bool hasSides : {false, true}) {
        const TemporaryFolder folder;
        const Film film{.hasSides = hasSides};
        film.scan(folder.path() / "film.tif");
        const FiducialTemplateCollection templates = templatesFrom(folder.path());
        for (int32_t quarters = 0; quarters < (hasSides ? 1 : 4); ++quarters) {
            SCOPED_TRACE(quarters + 10 * hasSides);
            const Located found(withCamera(folder.path() / "film.tif", film.camera(quarters)), templates);
            ASSERT_EQ(found.result, S_OK);
            const auto image = pointsIn(found.image), onFilm = pointsIn(found.film);
            ASSERT_EQ(image.size(), hasSides ? 8 : 4);
            for (size_t i = 0; i < image.size(); ++i) {
                const WKSPoint truth = film.inImage(onFilm[i], quarters);
                EXPECT_NEAR(image[i].x, truth.x, 0.1) << i;
                EXPECT_NEAR(-image[i].y, truth.y, 0.1) << i;
                EXPECT_GT(found.score(int32_t(i)), 90) << i;
                EXPECT_EQ(found.flag(int32_t(i)), 1) << i;
            }
            EXPECT_LT(found.sigma, 0.1);
        }
    }
}

// Also through functions, whether they leave the film in image space or georeference it.
TEST(LocateFiducials, FindsThemBehindFunctions) {
    const TemporaryFolder folder;
    const Film film;
    film.scan(folder.path() / "film.tif");
    const auto templates = templatesFrom(folder.path());
    const auto computed = [](const GUID& function, const ComPtr<IRasterDataset>& input) {
        ComPtr<IFunctionRasterDataset> dataset;
        check(CreateFunctionDataset(function, makeArguments({{L"Raster", Variant(input)}}).get(), nullptr, &dataset));
        return need<IRasterDataset>(dataset);
    };
    const auto scan = withCamera(folder.path() / "film.tif", film.camera());
    for (const auto& seen :
         {computed(CLSID_IdentityFunction, scan), computed(CLSID_IdentityFunction, computed(CLSID_GeometricFunction, scan))}) {
        const auto onMap = fullRaster(seen.get());
        const auto before = readPixels(onMap.get(), 900, 900, 9, 9);
        const Located found(seen, templates);
        ASSERT_EQ(found.result, S_OK);
        const auto image = pointsIn(found.image), onFilm = pointsIn(found.film);
        ASSERT_EQ(image.size(), 4);
        for (size_t i = 0; i < image.size(); ++i) {
            const WKSPoint truth = film.inImage(onFilm[i]);
            EXPECT_NEAR(image[i].x, truth.x, 0.1) << i;
            EXPECT_NEAR(-image[i].y, truth.y, 0.1) << i;
        }
        EXPECT_EQ(readPixels(onMap.get(), 900, 900, 9, 9), before);
    }
}

TEST(LocateFiducials, AsksACatalogRowForItsCamera) {
    const TemporaryFolder folder;
    const Film film;
    film.scan(folder.path() / "film.tif");
    auto templates = templatesFrom(folder.path());
    const Variant scan(withCamera(folder.path() / "film.tif", film.camera()));
    const auto catalog = makeTable(makeGeodatabase(folder.path(), "catalog").get(), L"films",
                                   {{L"Shape", norvFieldGeometry}, {L"Raster", norvFieldRaster}, {c_Field_CameraID, norvFieldText}},
                                   {{Variant(), scan, L"RC30"}, {Variant(), scan, L"RMK"}, {Variant(), scan, Variant()}});
    for (const auto& [id, result] : {std::pair{1, S_OK}, {2, E_FAIL}, {3, S_OK}}) {
        SCOPED_TRACE(id);
        ComPtr<IRow> row;
        ComPtr<IPointCollection> image, onFilm;
        ComPtr<IDoubleArray> scores;
        ComPtr<ILongArray> flags;
        double sigma = NAN;
        check(catalog->GetRow(id, &row));
        EXPECT_EQ(LocateFiducials(need<IFeature>(row).get(), &templates, 0, &image, &onFilm, &scores, &flags, &sigma), result);
        if (result == S_OK) {
            EXPECT_EQ(pointsIn(image).size(), 4);
            EXPECT_LT(sigma, 0.1);
        }
    }
}

// The marks are bars that begin at their positions, all in the same direction. Rotated by 180 degrees, a template fits the opposite mark,
// but begins at its end.
TEST(AutoFiducialOrientation, TakesTheTemplateOfTheSameMarkHoweverTheFilmsLay) {
    const auto turnedFilm = [](int32_t quarters) {
        return makeRaster({.columns = 400, .rows = 400, .value = [quarters](int32_t column, int32_t row, int32_t) {
                               const int32_t x = column % 300 - 50, y = row % 300 - 50, directions[]{x, -y, -x, y};
                               const int32_t along = directions[quarters], across = directions[(quarters + 1) % 4];
                               return along >= 0 && along <= 12 && std::abs(across) <= 3 ? 200 : 40;
                           }});
    };
    const ComPtr<IRaster> scans[]{turnedFilm(0), turnedFilm(1), turnedFilm(2), turnedFilm(3)};
    constexpr struct { const wchar_t* position; WKSPoint image; } corners[]{
        {L"UR", {350, 50}}, {L"UL", {50, 50}}, {L"LL", {50, 350}}, {L"LR", {350, 350}}};
    constexpr WKSPoint film[]{{15000, 15000}, {-15000, 15000}, {-15000, -15000}, {15000, -15000}};
    constexpr double pixelSize = 100;
    for (int32_t run = 0; run < 16; ++run) {
        SCOPED_TRACE(run);
        const int32_t quarters = run % 4, templateQuarters = run / 4;
        FiducialTemplateCollection templates;
        for (const auto& [position, centre] : corners) {
            FiducialTemplate mark(scans[templateQuarters].get(), centre, 41, 41, L"RC30", position, pixelSize, templateQuarters + 1, false);
            check(templates.AddTemplate(&mark));
        }
        AutoFiducialOrientation search;
        const double c = pixelSize * std::cos(quarters * M_PI_2), s = pixelSize * std::sin(quarters * M_PI_2);
        double orientation[]{200 * (s - c), c, -s, 200 * (s + c), -s, -c}, sigma = NAN;
        search.SetFiduTemplateNumber(4);
        ASSERT_TRUE(search.SetRasterImage(scans[quarters].get()) && search.SetFilmFiducials(4, film) &&
                    search.SetFiduTemplateCorner(&templates) && search.SetInitialOrientation(orientation) &&
                    search.RunAutoFiduMeasurement(orientation, tagFCSID(quarters + 1)));
        int32_t count = 0;
        const WKSPointZ* found = search.GetMeasuredFiducials(&count, &sigma);
        ASSERT_EQ(count, 4);
        for (int32_t i = 0; i < 4; ++i) {
            const WKSPoint expected = corners[(i + quarters) % 4].image;
            EXPECT_NEAR(found[i].x, expected.x, 0.1) << i;
            EXPECT_NEAR(found[i].y, expected.y, 0.1) << i;
        }
    }
}

TEST(LocateFiducials, TellsWhatIsMissing) {
    const TemporaryFolder folder;
    const Film film{.columns = 2100, .rows = 2100, .pixelSize = 110, .middle = {1049, 1049}};
    const FiducialTemplateCollection templates = templatesFrom(folder.path());
    makeFile(folder.path() / "blank.tif", {.columns = film.columns, .rows = film.rows, .left = -0.5, .bottom = 0.5 - film.rows,
                                           .value = [](int32_t, int32_t, int32_t) { return 7; }});
    const auto blank = withCamera(folder.path() / "blank.tif", film.camera());
    EXPECT_EQ(Located(blank, templates).result, E_FAIL);  // nothing to see
    EXPECT_EQ(Located(blank, templates, L"RMK").result, E_FAIL);  // no template of that camera
    EXPECT_EQ(Located(openDataset(folder.path() / "mark.tif"), templates, L"RC30", 1).result, E_INVALIDARG);  // no film

    AutoFiducialOrientation search;
    FiducialTemplateCollection corners = templates;
    search.SetFiduTemplateNumber(1);
    double orientation[]{0, film.pixelSize, 0, 0, 0, -film.pixelSize};
    ASSERT_TRUE(search.SetFilmFiducials(4, film.marks().data()) && search.SetFiduTemplateCorner(&corners) &&
                search.SetInitialOrientation(orientation));
    EXPECT_FALSE(search.RunAutoFiduMeasurement(orientation, FCS_XRightYUp));  // no image yet
    EXPECT_FALSE(search.SetRasterImage(makeRaster({.columns = 1}).get()));
    EXPECT_FALSE(search.RunAutoFiduMeasurement(orientation, FCS_XRightYUp));

    const Located stored(blank, {});  // no templates at all
    ASSERT_EQ(stored.result, S_FALSE);
    EXPECT_EQ(pointsIn(stored.image).size(), 4);
    EXPECT_EQ(stored.score(0), 0);

    ComPtr<IGeometry> footprint;
    ComPtr<IEnvelope> box;
    WKSEnvelope extent;
    ASSERT_EQ(ComputeFootprint(blank.get(), &footprint), S_OK);
    footprint->get_Envelope(&box);
    box->QueryWKSEnvelope(&extent);
    constexpr double reach = Film::reach / 150000 * 2500;  // of the marks on the ground
    EXPECT_NEAR(extent.xmin, 500000 - reach, 1);
    EXPECT_NEAR(extent.ymax, 5200000 + reach, 1);
    EXPECT_EQ(ComputeFootprint(openDataset(folder.path() / "mark.tif").get(), &footprint), E_INVALIDARG);
}

TEST(ApplyIO, ReachesFrameCamerasInChainsAndWrappers) {
    const Film film;
    const auto fresh = need<IGeodataXform>(create<IPolynomialXform>(CLSID_PolynomialXform));
    const auto wrapped = [](const ComPtr<IGeodataXform>& inner) {
        const auto wrapper = create<IXformWrapper>(CLSID_XformWrapper);
        check(wrapper->putref_Xform(inner.get()));
        return need<IGeodataXform>(wrapper);
    };
    const auto chained = [](std::initializer_list<ComPtr<IGeodataXform>> members) {
        const auto chain = create<IXformChain>(CLSID_XformChain);
        for (const auto& member : members) check(chain->Append(member.get()));
        return need<IGeodataXform>(chain);
    };
    const auto polynomial = [] { return create<IGeodataXform>(CLSID_PolynomialXform); };
    const auto a = film.camera(), b = film.camera(), c = film.camera(), hidden = film.camera();
    const struct { ComPtr<IGeodataXform> stored, camera; HRESULT result; } cases[]{
        {a, a, S_OK},
        {wrapped(wrapped(b)), b, S_OK},
        {chained({polynomial(), c}), c, S_OK},
        {chained({polynomial(), wrapped(hidden)}), nullptr, S_FALSE},
        {polynomial(), nullptr, S_FALSE}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const auto arguments = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
        check(need<IGeometricFunctionArguments>(arguments)->putref_GeodataXform(each.stored.get()));
        ApplyIO visitor(fresh.get());
        EXPECT_EQ(visitor.Operate(arguments.get()), each.result);
        if (each.camera) {
            EXPECT_EQ(interiorOf(each.camera).get(), need<IPolynomialXform>(fresh).get());
        }
        Variant overwrite;
        arguments->GetValue(L"Overwrite"_bstr, &overwrite);
        EXPECT_TRUE(overwrite.IsEmpty());
    }
    ApplyIO visitor(fresh.get());
    EXPECT_EQ(visitor.Operate(makeDataset().get()), S_FALSE);
    const auto arguments = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
    check(arguments->PutValue(L"Raster"_bstr, Variant(makeVariable(L"Raster", L"film.tif"))));
    EXPECT_EQ(visitor.Operate(arguments.get()), E_FAIL);
}

// The whole workflow: marks are measured, a new orientation is fitted to them, and the georeferenced image moves.
TEST(ApplyIO, MovesTheFilmOnTheMap) {
    const TemporaryFolder folder;
    const Film film;
    film.scan(folder.path() / "film.tif");
    const auto scan = withCamera(folder.path() / "film.tif", film.camera());
    const Located found(scan, templatesFrom(folder.path()));
    ASSERT_EQ(found.result, S_OK);
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    ASSERT_EQ(interior->DefineFromControlPoints(found.image.get(), found.film.get(), 1), S_OK);

    ComPtr<IName> name;
    check(need<IDataset>(scan)->get_FullName(&name));
    const auto arguments = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
    check(arguments->PutValue(L"Raster"_bstr, Variant(name)));
    ComPtr<IFunctionRasterDataset> onMap;
    ASSERT_EQ(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &onMap), S_OK);
    const auto brightnessOfMark = [&] {  // where the upper right mark's dot belongs on the ground
        const auto raster = need<IRaster2>(fullRaster(onMap.get()));
        constexpr double reach = Film::reach / 150000 * 2500;
        int32_t column = 0, row = 0;
        check(raster->MapToPixel(500000 + reach, 5200000 + reach, &column, &row));
        return readPixels(need<IRaster>(raster).get(), column, row, 1, 1)[0];
    };
    EXPECT_LT(brightnessOfMark(), 100);
    ApplyIO visitor(interior.get());
    ASSERT_GE(ForeachDataset(onMap.get(), &visitor), 0);
    ASSERT_EQ(need<IFunctionRasterDatasetRefresh>(onMap)->Refresh(), S_OK);
    EXPECT_GT(brightnessOfMark(), 150);
}

}
