/*
 * Tests where the geometric function puts an image on the map. Most tests build the arguments with
 * a transform, create a function dataset and compare its extent with one worked out by hand. The
 * transforms are simple enough for that: two envelopes laid on each other, or a camera that looks
 * straight down. Other checks concern changed arguments, the height of the ground and a transform
 * whose height file is gone.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "functions/inputs/Footprints.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// A transform that stretches and shifts: the corners of image go to those of map.
ComPtr<IGeodataXform> between(const ComPtr<IEnvelope>& image, const ComPtr<IEnvelope>& map) {
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    check(xform->DefineFromEnvelopes(image.get(), map.get()));
    return need<IGeodataXform>(xform);
}

ComPtr<IFrameXform> makeCamera() {  // 1,000 m above sea level
    const auto frame = create<IFrameXform>(CLSID_FrameXform);
    const auto camera = makePoint(500000, 5200000, spatialReference(32632).get());
    check(camera->put_Z(1000));
    check(need<IGeodataXform>(frame)->putref_SpatialReference(spatialReference(32632).get()));
    check(frame->putref_CameraPosition(camera.get()));
    check(frame->put_FocalLength(1000));
    // Four by four pixels become -2 to 2 in the camera's image plane. With a focal length of 1000
    // and a height of 1,000 m, one unit there is one metre on the ground, so the image covers 2 m
    // on each side of the camera.
    check(frame->putref_InteriorOrientation(between(makeEnvelope(0, 0, 4, 4), makeEnvelope(-2, -2, 2, 2)).get()));
    return frame;
}

std::string extentOf(const ComPtr<IFunctionRasterDataset>& dataset) {
    ComPtr<IEnvelope> extent;
    check(need<IGeoDataset>(dataset)->get_Extent(&extent));
    return extentText(extent.get());
}

}

TEST(GeometricFunction, ShowsTheInputWhereItsTransformLeads) {
    const auto image = makeEnvelope(0, 0, 4, 3);
    // The first transform enlarges ten times and shifts by 100 and 200. The further one doubles
    // and adds 1 to x. Applied after the first, it takes x from 100 and 140 to 201 and 281, and y
    // from 200 and 230 to 400 and 460.
    const auto toMap = between(image, makeEnvelope(100, 200, 140, 230)),
               further = between(image, makeEnvelope(1, 0, 9, 6));  // twice as large
    const auto plain = makeDataset(), placed = makeDataset();
    check(need<IGeoDatasetSchemaEdit2>(placed)->AlterGeodataXform(toMap.get()));
    struct Case {
        const char* what;
        ComPtr<IRasterDataset> input;
        ComPtr<IGeodataXform> stored;
        // An empty value leaves the argument unset, so that the function's default is tested.
        Variant usesOwn, overwrites;
        const char* extent;
    };
    const Variant none;
    const Case cases[]{{"of a plain picture", plain, toMap, none, none, "100 200 140 230"},
                       {"the input's own", placed, nullptr, none, none, "100 200 140 230"},
                       {"not even that", placed, nullptr, Variant(false), none, "0 0 4 3"},
                       {"after the input's own", placed, further, none, none, "201 400 281 460"},
                       {"in its place", placed, further, Variant(false), Variant(true), "1 0 9 6"}};
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        auto arguments = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
        check(need<IGeometricFunctionArguments>(arguments)->putref_GeodataXform(each.stored.get()));
        if (!each.usesOwn.IsEmpty()) check(arguments->PutValue(L"UseRasterXform"_bstr, each.usesOwn));
        if (!each.overwrites.IsEmpty()) check(arguments->PutValue(L"Overwrite"_bstr, each.overwrites));
        // The transform and both switches have to survive being stored; the input is added
        // afterwards.
        arguments = stored(arguments);
        check(arguments->PutValue(L"Raster"_bstr, Variant(each.input)));
        ComPtr<IFunctionRasterDataset> dataset;
        ASSERT_EQ(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &dataset), S_OK);
        EXPECT_EQ(extentOf(dataset), each.extent);
        // The same in each case: the transform changes the place and size of the image, and its
        // pixels stay as they are.
        EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");
    }
}

TEST(GeometricFunction, TellsItsGeometryAndFollowsChanges) {
    const auto arguments = create<IGeometricFunctionArguments>(CLSID_GeometricFunctionArguments);
    check(need<IRasterFunctionArguments>(arguments)->PutValue(L"Raster"_bstr, Variant(makeDataset())));
    check(arguments->putref_GeodataXform(between(makeEnvelope(0, 0, 4, 3), makeEnvelope(0, 0, 8, 6)).get()));
    ComPtr<IFunctionRasterDataset> dataset;
    ASSERT_EQ(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &dataset), S_OK);
    ComPtr<IGeodataXform> xform;
    ComPtr<IPnt> cellSize;
    ComPtr<IEnvelope> extent;
    double width = 0;
    ASSERT_EQ(ComputeGeodataXform(dataset.get(), &xform, &cellSize, &extent), S_OK);
    // Extent and cell size are those of the image before the transform, which doubles it to 8 by 6
    // on the map.
    EXPECT_EQ(extentText(extent.get()), "0 0 4 3");
    cellSize->get_X(&width);
    EXPECT_EQ(width, 1);

    // The dataset was created from these same arguments. Refresh has to read them again and move
    // it to the new place.
    check(arguments->putref_GeodataXform(between(makeEnvelope(0, 0, 4, 3), makeEnvelope(50, 0, 54, 3)).get()));
    ASSERT_EQ(need<IFunctionRasterDatasetRefresh>(dataset)->Refresh(), S_OK);
    EXPECT_EQ(extentOf(dataset), "50 0 54 3");

    // Text in place of a transform must be refused, not ignored.
    const auto wrong = makeArguments({{L"Raster", Variant(makeDataset())}, {L"GeodataXform", Variant(L"up")}});
    EXPECT_EQ(CreateFunctionDataset(CLSID_GeometricFunction, wrong.get(), nullptr, &dataset), E_INVALIDARG);
}

// The height in the arguments is that of the ground, and the caller's transform keeps its own.
TEST(GeometricFunction, PutsTheGroundAtItsHeight) {
    const auto frame = makeCamera();
    const auto arguments = create<ISensorModelArguments>(CLSID_GeometricFunctionArguments);
    const auto input = makeDataset({.columns = 4, .rows = 4});
    check(need<IRasterFunctionArguments>(arguments)->PutValue(L"Raster"_bstr, Variant(input)));
    check(need<IGeometricFunctionArguments>(arguments)->putref_GeodataXform(need<IGeodataXform>(frame).get()));
    // With the ground at 500 m, the camera is just 500 m above it, so the image reaches 1 m to
    // each side in place of 2 m. The first round leaves the height unset.
    for (const auto& [height, extent] : {std::pair{0.0, "499998 5199998 500002 5200002"}, {500.0, "499999 5199999 500001 5200001"}}) {
        if (height > 0) check(arguments->put_ConstantZ(height));
        ComPtr<IFunctionRasterDataset> dataset;
        ASSERT_EQ(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &dataset), S_OK);
        EXPECT_EQ(extentOf(dataset), extent);
        double kept = NAN;
        // The camera is used in both rounds, so a height written into it would show here in the
        // second.
        check(need<ISensorXform>(frame)->get_ConstantZ(&kept));
        EXPECT_EQ(kept, 0);
    }
}

// Without its heights, an image would be displaced.
TEST(GeometricFunction, NeedsTheHeightsOfAStoredTransform) {
    const TemporaryFolder folder;
    // The heights cover the camera's position and a few metres around it, more than the image
    // shows. Releasing the dataset leaves just the file.
    makeFile(folder / "heights.tif", {.columns = 9, .rows = 9, .left = 499996, .bottom = 5199996, .wkid = 32632}).reset();
    const auto frame = makeCamera();
    check(need<ISensorXform>(frame)->putref_DEM(fullRaster(openDataset(folder / "heights.tif").get()).get()));
    const auto place = [&](bool appliesHeights) {
        check(need<IRasterXform>(frame)->put_ApplyDEM(appliesHeights));
        // The arguments get a stored copy of the transform, which has to find the height file
        // again by its path.
        const auto arguments = makeArguments({{L"Raster", Variant(makeDataset({.columns = 4, .rows = 4}))},
                                              {L"GeodataXform", Variant(stored(need<IGeodataXform>(frame)))}});
        ComPtr<IFunctionRasterDataset> dataset;
        return CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &dataset);
    };
    EXPECT_EQ(place(true), S_OK);
    std::filesystem::rename(folder / "heights.tif", folder / "renamed.tif");
    // The file is no longer under its stored name. Creation has to fail while heights are to be
    // applied, and to succeed below once they aren't needed.
    EXPECT_EQ(place(true), RASTER_E_OPEN);
    EXPECT_EQ(place(false), S_OK);
}

}
