/*
 * Checks how raster functions read the place of their inputs: common spatial reference, extent,
 * cell size, footprint, geodata transform and sensor height. Rasters are built with affine or
 * sensor transforms whose results can be worked out by hand, and the shared entry points are
 * called on them directly. Small COM classes answer just the calls that a search needs, or answer
 * without end, to show that a search stops and discards half an answer. Extents are compared as
 * text in the order left, bottom, right, top.
 */
#include <cmath>
#include <gtest/gtest.h>
#include "functions/inputs/InputFixture.h"
#include "objects/property/fields.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct Rasters {  // lent to functions as they take them
    // The list holds plain pointers, so these references must live as long as the list is used.
    std::vector<ComPtr<IRaster>> owned;
    BaseArray<IRaster*> list;
    Rasters(std::initializer_list<ComPtr<IRaster>> rasters) : owned(rasters) {
        for (const auto& raster : owned) list.Append(raster.get());
    }
};

ComPtr<IGeodataXform> affine(const std::vector<double>& coefficients) {  // x' = c0 + c1 x + c2 y, y' = c3 + c4 x + c5 y
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    // The last argument is the order: 6 coefficients give 1, and the 12 of the bent transform
    // further down give 2.
    check(xform->DefineFromCoefficients(arrayValue(coefficients), Variant(), int32_t(coefficients.size()) / 6));
    return xform;
}

// Latitude falls with the rows, longitude grows with the columns: 0.001 degrees a pixel, from 10 E, 50 N.
ComPtr<IGeodataXform> satellite(double z) {
    std::vector<double> coefficients{500, 500, 49.5, 10.5, 0, 500, 500, 0.5, 0.5, 1000};
    // Terms that are not set below stay 0, those of the height among them, so z does not move a
    // point on the ground.
    coefficients.resize(90);
    // The row is 500 - 500 * (latitude - 49.5) / 0.5, so 50 N is row 0 and 49 N is row 1000.
    coefficients[12] = -1;
    // Both denominators become the constant 1, which keeps the model linear.
    coefficients[30] = coefficients[70] = 1;
    coefficients[51] = 1;
    const auto xform = create<IRPCXform>(CLSID_RPCXform);
    check(xform->put_Coefficients(arrayValue(coefficients)));
    check(need<ISensorXform>(xform)->put_ConstantZ(z));
    return need<IGeodataXform>(xform);
}

ComPtr<IRaster> withXform(const RasterSpec& spec, const ComPtr<IGeodataXform>& xform) {
    const auto raster = makeRaster(spec);
    // CopyXform sets the extent along with the transform, so the raster lies on the ground
    // afterwards.
    check(makeObject<InputFunction>()->CopyXform(xform.get(), raster.get()));
    return raster;
}

std::vector<WKSPoint> pointsOf(IUnknown* shape) {
    int32_t count = 0;
    const auto points = need<IPointCollection>(shape);
    check(points->get_PointCount(&count));
    std::vector<WKSPoint> result(size_t(count), WKSPoint{});
    check(points->QueryPoints(0, count, result.data()));
    return result;
}

// A missing shape gives "none", so cases that must find nothing are compared like the others.
std::string boxOf(const ComPtr<IGeometry>& shape) {
    ComPtr<IEnvelope> box;
    if (shape) check(shape->get_Envelope(&box));
    return box ? extentText(box.get()) : "none";
}

// Each Open makes two new names, so a search cannot recognise one that it has met, and its work
// doubles with each level: 2, 4, 8. It needs a limit of its own to end.
struct EndlessName : ComObject<EndlessName, IName> {  // as a file that names itself twice
    HRESULT put_NameString(BSTR) override { return E_NOTIMPL; }
    HRESULT get_NameString(BSTR*) override { return E_NOTIMPL; }
    HRESULT Open(IUnknown** object) override {
        *object = makeArray({makeObject<EndlessName>(), makeObject<EndlessName>()}).detach(); return S_OK;
    }
};

// Carries a sensor height in the arguments of a function. The height is public, so a test can read
// what a traversal has written.
struct SensorArguments : ComObject<SensorArguments, BasicFunctionArguments, ISensorModelArguments> {
    double z;
    explicit SensorArguments(double z) : ComObject(norvVeltisVersionOldest), z(z) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_PrincipalMember(IUnknown**) override { return E_NOTIMPL; }
    HRESULT get_ConstantZ(double* height) override { *height = z; return S_OK; }
    HRESULT put_ConstantZ(double height) override { z = height; return S_OK; }
};

// Leads a traversal to its input through get_Input, not through a value named "Raster" as in the
// other arguments.
struct LeafArguments : ComObject<LeafArguments, BasicFunctionArguments, ILeafFunctionArguments> {
    ComPtr<IUnknown> input;
    explicit LeafArguments(const ComPtr<IUnknown>& input) : ComObject(norvVeltisVersionOldest), input(input) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_Input(IUnknown** object) override { return input.copyTo(object); }
    HRESULT get_RasterInfo(IRasterInfo**) override { return E_NOTIMPL; }
};

// The size of 7 differs from the 1 of the test rasters, so a result shows whether it was kept
// although there is no transform to go with it.
struct LostXform : ComObject<LostXform, BasicFunction, IGeodataXformFunction> {  // knows its cell size only
    LostXform() : ComObject(norvVeltisVersionOldest) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_CellSize(IPnt** size) override {
        const auto found = create<IPnt>(CLSID_Pnt);
        found->PutCoords(7, 7);
        return found.copyTo(size);
    }
    HRESULT get_Extent(IEnvelope**) override { return E_FAIL; }
    HRESULT get_GeodataXform(IGeodataXform**) override { return E_FAIL; }
};

// The function is just the identity. The tree is formed by the arguments, which may hold another
// such name as their "Raster".
ComPtr<IUnknown> nameOver(const ComPtr<IRasterFunctionArguments>& arguments) {  // of a function raster dataset
    const auto name = create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
    check(name->put_Function(create<IRasterFunction>(CLSID_IdentityFunction).get()));
    check(name->put_Arguments(arguments.get()));
    return name;
}

}

TEST(InputPlace, FollowsTheRules) {
    const auto function = makeObject<InputFunction>();
    // With 4 columns and 3 rows each, the rasters cover 0 0 40 120, 20 10 100 100 and -5 20 55
    // 125.
    Rasters inputs{makeRaster({.cellSize = 10, .cellHeight = 40, .wkid = 32633}),
                   makeRaster({.left = 20, .bottom = 10, .cellSize = 20, .cellHeight = 30, .wkid = 32633}),
                   makeRaster({.left = -5, .bottom = 20, .cellSize = 15, .cellHeight = 35, .wkid = 32633})};
    const auto reference = spatialReference(32633);
    // -1 acts like the first rule, and the unknown 9 like an intersection. The intersection has
    // the largest left and bottom, 20 and 20, and the smallest right and top, 40 and 100.
    const std::pair<int, const char*> extents[] = {
        {-1, "0 0 40 120"}, {0, "0 0 40 120"}, {1, "20 20 40 100"}, {2, "-5 0 100 125"}, {3, "-5 20 55 125"}, {9, "20 20 40 100"}};
    for (const auto& [rule, expected] : extents) {
        ComPtr<IEnvelope> extent;
        ASSERT_EQ(function->ComputeExtent(inputs.list, reference.get(), norvExtentType(rule), &extent), S_OK);
        EXPECT_EQ(extentText(extent.get()), expected) << rule;
    }
    // Width and height are chosen apart: the smallest size is 10 by 30, with the width of the
    // first raster and the height of the second. The mean is 45 / 3 by 105 / 3.
    const struct { int rule; double x, y; } sizes[] = {{-1, 10, 40}, {0, 10, 40}, {1, 10, 30}, {2, 20, 40}, {3, 15, 35}, {4, 15, 35}};
    for (const auto& each : sizes) {
        double x = -1, y = -1;
        ASSERT_EQ(function->ComputeCellsize(inputs.list, reference.get(), norvCellsizeType(each.rule), x, y), S_OK);
        EXPECT_TRUE(x == each.x && y == each.y) << each.rule << ": " << x << " " << y;
    }
    // Union and mean read all inputs and so reach the null at the end. A rule that uses the first
    // input alone would not notice it.
    inputs.list.Append(nullptr);
    ComPtr<IEnvelope> extent;
    double x = 0, y = 0;
    EXPECT_EQ(function->ComputeExtent(inputs.list, reference.get(), norvExtentUnion, &extent), E_INVALIDARG);
    EXPECT_EQ(function->ComputeCellsize(inputs.list, reference.get(), norvCellsizeMean, x, y), E_INVALIDARG);
}

TEST(InputPlace, IsInOneSpatialReference) {
    const auto function = makeObject<InputFunction>();
    const auto unknown = makeRaster({.cellSize = 2}),
               utm = makeRaster({.columns = 100, .rows = 100, .left = 500000, .bottom = 5000000, .cellSize = 10, .wkid = 32633}),
               geographic = makeRaster({.columns = 10, .rows = 10, .left = 15, .bottom = 45.15, .cellSize = 0.001, .wkid = 4326});
    ComPtr<ISpatialReference> reference;
    // The raster without a spatial reference gives none when it is alone, and is passed over when
    // others follow it.
    Rasters nowhere{unknown}, none{}, all{unknown, utm, geographic}, placed{utm, geographic};
    for (Rasters* inputs : {&nowhere, &none}) {
        EXPECT_EQ(function->ComputeSpatialReference(inputs->list, &reference), S_FALSE);
        EXPECT_FALSE(reference);
    }
    ASSERT_EQ(function->ComputeSpatialReference(all.list, &reference), S_OK);
    EXPECT_TRUE(areEqual(reference, spatialReference(32633)));

    ComPtr<IEnvelope> extent;
    // The last input is the geographic one. Its left edge is 15 E, the central meridian of the
    // target's zone, where the easting is 500000.
    ASSERT_EQ(function->ComputeExtent(placed.list, reference.get(), norvExtentLast, &extent), S_OK);
    WKSEnvelope box;
    extent->QueryWKSEnvelope(&box);
    EXPECT_NEAR(box.xmin, 500000, 1);
    EXPECT_NEAR(box.xmax - box.xmin, 786.5, 1);  // a hundredth of a degree of longitude
    EXPECT_NEAR(box.ymin, 4999690, 100);
    double x = 0, y = 0;
    // 0.001 degrees become about 111.3 metres, more than the 10 of the other raster. The projected
    // extent has only 78.65 metres per column, so the cell size cannot be derived from it.
    ASSERT_EQ(function->ComputeCellsize(placed.list, reference.get(), norvCellsizeLargest, x, y), S_OK);
    EXPECT_NEAR(x, 111.3, 0.1);
}

TEST(Footprints, GoThroughTheTransform) {
    // x' = 1000 - y and y' = 2000 + x, so the box 0 0 100 50 becomes 950 2000 1000 2100.
    const auto rotation = affine({1000, 0, -1, 2000, 1, 0});  // by 90 degrees
    const auto box = makeEnvelope(0, 0, 100, 50);
    check(need<IZAwareGeometry>(box)->put_ZAware(VARIANT_TRUE));
    // A closed ring has one point more than it has segments. For zero or a negative number the
    // four corners and the closing point remain.
    const std::pair<int32_t, size_t> cases[] = {{30, 31}, {0, 5}, {-4, 5}};  // segments wanted, points
    for (const auto& [segments, points] : cases) {
        ComPtr<IGeometry> footprint;
        ASSERT_EQ(ComputeFootprint(rotation.get(), norvTransformForward, need<IGeometry>(box).get(), segments, &footprint), S_OK);
        EXPECT_EQ(pointsOf(footprint.get()).size(), points);
        EXPECT_EQ(boxOf(footprint), "950 2000 1000 2100");
        // The footprint loses the Z awareness, but the box that was passed in must keep it, so it
        // cannot be changed in place.
        VARIANT_BOOL aware = VARIANT_TRUE;
        need<IZAwareGeometry>(footprint)->get_ZAware(&aware);
        EXPECT_FALSE(aware);
        need<IZAwareGeometry>(box)->get_ZAware(&aware);
        EXPECT_TRUE(aware);
    }
    ComPtr<IGeometry> ground;
    const auto model = satellite(0);
    // The image reaches half a pixel beyond the centres of its outer pixels. On the ground it
    // spans about 10 to 11 E and 49 to 50 N, and the limits below allow some 10 pixels more.
    ASSERT_EQ(ComputeFootprint(withXform({.columns = 1000, .rows = 1000, .left = -0.5, .bottom = -999.5}, model).get(), 40, &ground), S_OK);
    const auto corners = pointsOf(ground.get());
    EXPECT_GE(corners.size(), 41u);
    for (const auto& [x, y] : corners) EXPECT_TRUE(x > 9.99 && x < 11.01 && y > 48.99 && y < 50.01) << x << " " << y;
}

TEST(Footprints, AreFoundInAnyObject) {
    const auto a = makeRaster({.columns = 10, .rows = 10}), b = makeRaster({.columns = 10, .rows = 10, .left = 4, .bottom = 6});
    const auto number = create<IValueHolder>(CLSID_ValueHolder);
    ComPtr<IFunctionRasterDataset> functionDataset;
    // The dataset is made over one raster and then given the other, so a footprint kept from the
    // first arguments would show as 0 0 10 10.
    check(CreateFunctionDataset(CLSID_IdentityFunction, makeArguments({{L"Raster", a}}).get(), nullptr, &functionDataset));
    check(functionDataset->put_Arguments(makeArguments({{L"Raster", b}}).get()));
    // Declared before the cases, so the folder is destroyed after the datasets that refer to files
    // in it.
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 10, .rows = 5});
    // The input is a path and not an object, so the file has to be opened before there is a
    // footprint.
    const auto computedFrom = [&](const char* file) {
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        check(dataset->put_Function(create<IRasterFunction>(CLSID_IdentityFunction).get()));
        check(dataset->put_Arguments(makeArguments({{L"Raster", Variant(String((folder / file).c_str()))}}).get()));
        return dataset;
    };
    const auto circle = makeArray({a});
    check(circle->Add(circle.get()));
    // Inputs without a place, such as a number or a raster without bands, are passed over, and the
    // others are intersected: 0 0 10 10 and 4 6 14 16 share 4 6 10 10. An input that cannot be
    // opened fails the whole call, even beside a good raster.
    const struct { const char* what; ComPtr<IUnknown> object; HRESULT result; const char* box; } cases[] = {
        {"raster", a, S_OK, "0 0 10 10"},
        {"overlap", makeArray({a, number, b}), S_OK, "4 6 10 10"},
        {"arguments", makeArguments({{L"Size", 3}, {L"Raster", makeVariable(L"", a)}, {L"Raster2", b}}), S_OK, "4 6 10 10"},
        {"function dataset with new arguments", functionDataset, S_OK, "4 6 14 16"},
        {"function dataset over a path", computedFrom("a.tif"), S_OK, "0 0 10 5"},
        {"broken input", makeArray({a, computedFrom("lost.tif")}), HRESULT(0x80048018), "none"},
        {"raster without bands", makeArray({a, create<IRaster>(CLSID_Raster)}), S_OK, "0 0 10 10"},
        {"list that holds itself", circle, S_OK, "0 0 10 10"},
        {"files that name each other", makeObject<EndlessName>(), E_FAIL, "none"},
        {"number", number, S_FALSE, "none"},
        {"nothing", nullptr, S_FALSE, "none"}};
    for (const auto& each : cases) {
        ComPtr<IGeometry> footprint;
        EXPECT_EQ(ComputeFootprint(each.object.get(), 0, &footprint), each.result) << each.what;
        EXPECT_EQ(boxOf(footprint), each.box) << each.what;
    }
    // Ends the list's reference to itself, which would otherwise keep it alive after the test.
    circle->RemoveAll();
}

TEST(Xforms, AreFoundInAnyObject) {
    const auto rotation = affine({1000, 0, -1, 2000, 1, 0});
    const auto raster = withXform({.columns = 10, .rows = 5}, rotation), plain = makeRaster();
    const auto chain = create<IXformChain>(CLSID_XformChain);
    // A chain of just an identity and a projection is expected to count as no transform.
    check(chain->Append(create<IGeodataXform>(CLSID_IdentityXform).get()));
    check(chain->Append(create<IGeodataXform>(CLSID_ProjectionXform).get()));
    // S_FALSE means that the search found nothing. Endless names end that way here, while
    // ComputeFootprint gives E_FAIL for them; null is an error here, but S_FALSE there.
    const struct { const char* what; ComPtr<IUnknown> object; HRESULT result; } cases[] = {
        {"raster", raster, S_OK},
        {"arguments of a sharpening", makeArguments({{L"Pan", raster}, {L"Raster", Variant()}}), S_OK},
        {"list", makeArray({plain, makeVariable(L"", raster)}), S_OK},
        {"plain raster", plain, S_FALSE},
        {"projected raster", withXform({}, chain), S_FALSE},
        {"variable that holds itself", makeObject<EndlessVariable>(), S_FALSE},
        {"files that name each other", makeObject<EndlessName>(), S_FALSE},
        {"nothing", nullptr, E_INVALIDARG}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IGeodataXform> xform;
        ComPtr<IPnt> cellSize;
        ComPtr<IEnvelope> extent;
        EXPECT_EQ(ComputeGeodataXform(each.object.get(), &xform, &cellSize, &extent), each.result);
        ASSERT_EQ(bool(xform), each.result == S_OK);
        if (!xform) continue;
        // The result must be the very object that the raster was given, not a copy.
        EXPECT_TRUE(sameObject(xform.get(), rotation.get()));
        double x = 0, y = 0, width = 0;
        ASSERT_TRUE(cellSize && extent);
        cellSize->QueryCoords(&x, &y);
        extent->get_Width(&width);
        // Cell size and extent are those of the image: its width is 10, but would be 5 on the
        // ground, where the rotation swaps the sides.
        EXPECT_TRUE(x == 1 && y == 1 && width == 10) << x << " " << y << " " << width;
    }
}

TEST(Xforms, BringTheirOwnCellSize) {
    const auto halfKnown = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(halfKnown->put_Function(makeObject<LostXform>().get()));
    const auto rotation = affine({1000, 0, -1, 2000, 1, 0});
    ComPtr<IGeodataXform> xform;
    ComPtr<IPnt> cellSize;
    // An input that knows a cell size but no transform gives neither. The search then goes on to
    // the next raster, which brings its own size of 1.
    EXPECT_EQ(ComputeGeodataXform(makeArray({halfKnown}).get(), &xform, &cellSize), S_FALSE);
    EXPECT_FALSE(cellSize);
    EXPECT_EQ(ComputeGeodataXform(makeArray({halfKnown, withXform({}, rotation)}).get(), &xform, &cellSize), S_OK);
    double x = 0, y = 0;
    cellSize->QueryCoords(&x, &y);
    EXPECT_EQ(x, 1);
}

TEST(Xforms, ThatFailLeaveTheRasterAsItIs) {
    const auto raster = makeRaster();
    // Without coefficients the transform cannot map the extent, and CopyXform fails before it puts
    // anything into the raster.
    const auto undefined = create<IGeodataXform>(CLSID_RPCXform);
    EXPECT_TRUE(FAILED(makeObject<InputFunction>()->CopyXform(undefined.get(), raster.get())));
    ComPtr<IGeodataXform> xform;
    check(need<IRaster2>(raster)->get_GeodataXform(&xform));
    EXPECT_FALSE(sameObject(xform.get(), undefined.get()));
}

TEST(Xforms, ScaleOneRasterOntoAnother) {
    const auto function = makeObject<InputFunction>();
    // The first two cover the same ground, 100 to 180 in x, with 40 pixels of 2 and 20 pixels of
    // 4. The second-order term of the third cannot be matched by a linear fit.
    const auto fine = withXform({.columns = 40, .rows = 40}, affine({100, 2, 0, 200, 0, 2})),
               coarse = withXform({.columns = 20, .rows = 20}, affine({100, 4, 0, 200, 0, 4})),
               bent = withXform({.columns = 20, .rows = 20}, affine({100, 4, 0, 1, 0, 0, 200, 0, 4, 0, 0, 0}));
    ComPtr<IGeodataXform> xform;
    ASSERT_EQ(function->CreateScalingXform(fine.get(), coarse.get(), &xform), S_OK);
    // Pixel (3, 5) of the coarse raster lies at (112, 220) on the ground, which is pixel (6, 10)
    // of the fine one. The transform thus leads from the second raster to the first.
    WKSPoint pixel{3, 5};
    check(xform->Transform(norvTransformForward, 1, &pixel));
    EXPECT_NEAR(pixel.x, 6, 1e-9);
    EXPECT_NEAR(pixel.y, 10, 1e-9);
    // CreateScalingXform leaves its output alone when it returns S_FALSE, so the earlier result
    // has to go before the check for null.
    xform.reset();
    EXPECT_EQ(function->CreateScalingXform(fine.get(), bent.get(), &xform), S_FALSE);
    EXPECT_FALSE(xform);
    // With 0 the fit error is not measured, and the poor fit is accepted.
    function->m_resampling = 0;
    EXPECT_EQ(function->CreateScalingXform(fine.get(), bent.get(), &xform), S_OK);
}

TEST(Xforms, OfSensorsMoveToOtherSizesOfTheImage) {
    const auto model = satellite(120);
    const auto full = withXform({.columns = 1000, .rows = 1000, .left = -0.5, .bottom = -999.5}, model),
               half = makeRaster({.columns = 500, .rows = 500, .left = -0.5, .bottom = -499.5});
    EXPECT_EQ(makeObject<InputFunction>()->CopyXform(full.get(), half.get()), S_OK);
    ComPtr<IGeodataXform> copied;
    check(need<IRaster2>(half)->get_GeodataXform(&copied));
    ASSERT_TRUE(query<ISensorXform>(copied));
    // The same two corners in both images, full size first. The scaling takes x of the half image
    // to 2x + 0.5, so 499.5 becomes 999.5 and -0.5 stays.
    WKSPoint corners[2]{{-0.5, 0.5}, {-0.5, 0.5}}, ends[2]{{999.5, -999.5}, {499.5, -499.5}};
    for (WKSPoint* pair : {corners, ends}) {
        check(model->Transform(norvTransformForward, 1, &pair[0]));
        check(copied->Transform(norvTransformForward, 1, &pair[1]));
        EXPECT_NEAR(pair[0].x, pair[1].x, 1e-9);
        EXPECT_NEAR(pair[0].y, pair[1].y, 1e-9);
    }
}

TEST(Xforms, OfSensorsAreLeftForImageSpace) {
    const auto function = makeObject<InputFunction>();
    const auto extentOf = [](const ComPtr<IRaster>& raster) {
        ComPtr<IEnvelope> extent;
        check(need<IRasterAnalysisProps>(raster)->get_AnalysisExtent(&extent));
        return extentText(extent.get());
    };
    const auto image = makeDataset({.columns = 100, .rows = 80, .left = -0.5, .bottom = -79.5}), map = makeDataset();
    check(need<IGeoDatasetSchemaEdit2>(image)->AlterGeodataXform(satellite(0).get()));
    // Measured before a case turns on image space for the dataset.
    const std::string onGround = extentOf(fullRaster(image.get()));
    // When plain is false, the image opens with its pixel extent, and a reset brings back the
    // ground. The map has no image space, so both calls leave it at 0 0 4 3.
    const struct { const char* what; ComPtr<IRasterDataset> dataset; bool plain; std::string extent, reset; } cases[] = {
        {"image on the ground", image, true, onGround, onGround},
        {"image", image, false, "-0.5 -79.5 99.5 0.5", onGround},
        {"map", map, false, "0 0 4 3", "0 0 4 3"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IRaster> raster, reset;
        check(function->OpenRaster(each.dataset.get(), each.plain, &raster));
        EXPECT_EQ(extentOf(raster), each.extent);
        ASSERT_EQ(function->ResetRaster(raster.get(), &reset), S_OK);
        EXPECT_EQ(extentOf(reset), each.reset);
    }
}

TEST(SensorHeights, BecomeTheSameInATree) {
    const auto image = satellite(0);  // the traversal begins with the leaf
    const auto inner = makeObject<SensorArguments>(120), outer = makeObject<SensorArguments>(95);
    inner->PutValue(L"Raster"_bstr, Variant(nameOver(makeObject<LeafArguments>(withXform({}, image)))));
    outer->PutValue(L"Raster"_bstr, Variant(nameOver(inner)));
    const auto root = nameOver(outer);
    const auto function = makeObject<InputFunction>();
    // Given NaN, the tree decides: the 0 of the leaf yields to the 120 of the inner arguments,
    // which is met before the 95 of the outer ones. A given 300 replaces them all. The NaN case
    // must come first, as it needs the heights that the tree was built with. NAN is a float, and
    // the cast gives both pairs one type.
    for (const auto& [height, expected] : {std::pair(double(NAN), 120.0), std::pair(300.0, 300.0)}) {
        double z = height, atLeaf = NAN;
        EXPECT_EQ(function->SynchronizeConstantZ(root.get(), z), S_OK);
        need<ISensorXform>(image)->get_ConstantZ(&atLeaf);
        // The extra parentheses keep the macro from splitting the braces at their commas. NaN
        // equals nothing, so a height that was not set fails here.
        EXPECT_EQ((std::vector{z, atLeaf, inner->z, outer->z}), std::vector(4, expected));
    }
    const auto flat = makeObject<SensorArguments>(0), unknown = makeObject<SensorArguments>(NAN);  // 0 is met first
    unknown->PutValue(L"Raster"_bstr, Variant(nameOver(flat)));
    double ground = NAN;
    // A height of 0 counts when the tree has no other, while NaN stands for none and is
    // overwritten.
    EXPECT_EQ(function->SynchronizeConstantZ(nameOver(unknown).get(), ground), S_OK);
    EXPECT_EQ((std::vector{ground, flat->z, unknown->z}), std::vector(3, 0.0));
    double none = NAN;
    // Without a sensor in the tree the call still succeeds, and the height keeps its NaN.
    EXPECT_EQ(function->SynchronizeConstantZ(makeRaster().get(), none), S_OK);
    EXPECT_TRUE(std::isnan(none));
}

}
