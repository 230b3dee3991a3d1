/*
 * Checks the helpers around spatial references: converting heights to metres, projecting
 * geometries and transforms, finding the parts of a transform tree, translating names and formats,
 * and relating map places to pixels. Most tests walk a table of inputs and expected results, and
 * print the failing row where the values alone would not identify it. Small builders make points,
 * transform chains and references; Product stands in for a sensor product. Transformations
 * installed through a ProjectionHelper reach an environment that other helpers see too, so the
 * test for them counts the entries before, during and after the helper's life.
 */
#include <cmath>
#include <filesystem>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/DatasetNames.h"
#include "util/EnumerationNames.h"
#include "util/PixelMapping.h"
#include "util/ProjectedTransforms.h"
#include "util/ProjectionHelper.h"
#include "util/SensorTransforms.h"
#include "util/SpatialReferenceHelper.h"
#include "util/TableNames.h"
#include "util/TimeFormats.h"
#include "util/VerticalSystems.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The vertical code may be left out, as in "4230", which gives a reference without heights. A text
// that cannot be parsed ends in check, so callers need not test the result.
ComPtr<ISpatialReference> parse(const wchar_t* text) {  // "horizontal code;vertical code"
    ComPtr<ISpatialReference> reference;
    check(RasterUtil::ParseSRS(Variant(text), &reference));
    return reference;
}

// The reference may be null, which leaves the point without a coordinate system.
ComPtr<IPoint> makePoint3D(double x, double y, double z, ISpatialReference* reference) {
    const auto point = create<IPoint>(CLSID_Point);
    need<IZAwareGeometry>(point)->put_ZAware(VARIANT_TRUE);
    point->PutCoords(x, y);
    point->put_Z(z);
    need<IGeometry>(point)->putref_SpatialReference(reference);
    return point;
}

// Starts from NAN, which equals nothing, so a height that could not be read fails any comparison
// instead of passing as 0.
double heightOf(const ComPtr<IPoint>& point) {
    double z = NAN;
    point->get_Z(&z);
    return z;
}

// The places are taken by value because SetPoints wants a pointer to data it could change. A wkid
// of 0 means that the points get no spatial reference at all, which OfTransforms uses on purpose.
ComPtr<IPointCollection> makePoints(std::vector<WKSPoint> places, int32_t wkid) {
    const auto points = create<IPointCollection>(CLSID_Multipoint);
    check(points->SetPoints(int32_t(places.size()), places.data()));
    if (wkid) check(need<IGeometry>(points)->putref_SpatialReference(spatialReference(wkid).get()));
    return points;
}

// The steps are appended in the order of the list, which is the order the searches in
// AreFoundInTheirTree depend on. An empty list gives an empty chain.
ComPtr<IGeodataXform> chainOf(std::initializer_list<ComPtr<IGeodataXform>> steps) {
    const auto chain = create<IXformChain>(CLSID_XformChain);
    for (const auto& step : steps) check(chain->Append(step.get()));
    return chain;
}

// A dataset with just enough behaviour for OfProducts: a catalog path, a changeable browse name
// and a Save that can be told to fail. The other calls mostly answer E_NOTIMPL, so code under test
// that starts to rely on one of them gets an error and not an invented value.
class Product final : public ComObject<Product, IFunctionRasterDataset, IDataset, IPersistStream> {
public:
    // The catalog path is the only hint about the location, since the workspace and the full name
    // are not available from this class.
    explicit Product(const String& path) { check(properties->SetProperty(L"CatalogPath"_bstr, Variant(path))); }
    HRESULT get_Properties(IPropertySet** out) override { return properties.copyTo(out); }
    // The caller receives its own copy of the name and has to free it.
    HRESULT get_BrowseName(BSTR* out) override { *out = SysAllocString(name); return S_OK; }
    HRESULT put_BrowseName(BSTR newName) override { name = newName; return S_OK; }
    // Writes five bytes without a terminator, the size that OfProducts looks for in the file. A
    // broken product fails before it writes anything.
    HRESULT Save(IStream* stream, BOOL) override { return isBroken ? E_FAIL : stream->Write("whole", 5, nullptr); }

    HRESULT get_RasterInfo(IRasterInfo**) override { return E_NOTIMPL; }
    HRESULT Init(IRasterFunction*, IUnknown*) override { return E_NOTIMPL; }
    HRESULT get_Function(IRasterFunction**) override { return E_NOTIMPL; }
    HRESULT put_Function(IRasterFunction*) override { return E_NOTIMPL; }
    HRESULT get_Arguments(IUnknown**) override { return E_NOTIMPL; } HRESULT put_Arguments(IUnknown*) override { return E_NOTIMPL; }
    HRESULT put_Properties(IPropertySet*) override { return E_NOTIMPL; } HRESULT get_SourceDatasets(IArray**) override { return E_NOTIMPL; }
    HRESULT FindMembers(IUID*, IArray**) override { return E_NOTIMPL; } HRESULT get_Name(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_FullName(IName**) override { return E_NOTIMPL; } HRESULT get_Type(norvDatasetType*) override { return E_NOTIMPL; }
    HRESULT get_Category(BSTR*) override { return E_NOTIMPL; } HRESULT get_Subsets(IEnumDataset**) override { return E_NOTIMPL; }
    HRESULT get_Workspace(IWorkspace**) override { return E_NOTIMPL; }
    HRESULT get_PropertySet(IPropertySet**) override { return E_NOTIMPL; }
    HRESULT CanCopy(VARIANT_BOOL*) override { return E_NOTIMPL; } HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT CanDelete(VARIANT_BOOL*) override { return E_NOTIMPL; } HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL*) override { return E_NOTIMPL; } HRESULT Rename(BSTR) override { return E_NOTIMPL; }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    // For IPersistStream, S_OK means that there are unsaved changes.
    HRESULT IsDirty() override { return S_OK; }
    HRESULT Load(IStream*) override { return E_NOTIMPL; }
    HRESULT GetSizeMax(uint64_t*) override { return E_NOTIMPL; }

    // Public so that a test can switch the same object between working and failing saves.
    bool isBroken = false;
private:
    ComPtr<IPropertySet> properties = create<IPropertySet>(CLSID_PropertySet);
    BString name;
};

}

TEST(Heights, BecomeMetres) {
    // A factor of 0 leaves the unit to the vertical system: 3937 US survey feet are 3937 * 1200 /
    // 3937 = 1200 metres, and a depth of 7 becomes a height of -7. A given factor is applied
    // instead. Integers are rounded, so 5 * 0.5 = 2.5 becomes 3, and limited to the int range, so
    // 5 * 1e12 becomes 2147483647. A double keeps its 2.5.
    const struct { const wchar_t* reference; double factor; Variant value; double expected; } cases[] = {
        {L"4326;5703", 0, Variant(5), 5},            // metres already
        {L"4326;5703", 0.5, Variant(5), 3},          // half away from zero
        {L"4326;5703", 0.5, Variant(-5), -3},
        {L"4326;5703", 0.5, Variant(5.0), 2.5},
        {L"4326;5703", 1e12, Variant(5), 2147483647},
        {L"4326;6360", 0, Variant(3937.0), 1200},             // US survey feet
        {L"4326;5715", 0, Variant(7.0), -7}};                 // depths
    for (const auto& [reference, factor, value, expected] : cases) {
        RasterUtil::SpatialReferenceHelper helper(parse(reference).get());
        // The helper gets pointers to both numbers, so each row works on copies and the table
        // stays constant.
        Variant converted = value;
        double unitFactor = factor;
        ASSERT_EQ(helper.ConvertToMeter(&converted, &unitFactor), S_OK);
        EXPECT_NEAR(double(converted), expected, 1e-9);
        // The variant must keep its type: an integer comes back as an integer, which is why
        // rounding is needed at all.
        EXPECT_EQ(converted.vt, value.vt);
    }
    RasterUtil::SpatialReferenceHelper feet(parse(L"4326;6360").get()), none(spatialReference(4326).get());
    const auto block = makeBlock(2, 2, 1, rstPixelU8, {10, NAN, 255, 2});
    // Without a vertical system there is no unit to convert from, so the answer is S_FALSE. The
    // same block is converted next, so a change made here would show up in the expected pixels.
    EXPECT_EQ(none.PixelBlockConvertToMeter(block.get(), nullptr), S_FALSE);
    ASSERT_EQ(feet.PixelBlockConvertToMeter(block.get(), nullptr), S_OK);
    // In feet, 10 is 3.05, 255 is 77.7 and 2 is 0.61, which round to 3, 78 and 1 in the byte
    // block. The missing pixel stays missing and is not converted.
    EXPECT_EQ(pixelsOfBlock(block.get()), "3 . | 78 1");
}

TEST(Heights, SurfaceOfAProjectedRaster) {
    const auto from = parse(L"32633;5773"), to = parse(L"32633;115700");  // above the geoid, above the ellipsoid
    const auto raster = makeRaster({.columns = 300,
                                    .rows = 300,
                                    .type = rstPixelF32,
                                    .left = 500000,
                                    .bottom = 5000000,
                                    .cellSize = 30,
                                    .wkid = 32633,
                                    .value = [](int, int, int) { return 100; }});
    // The raster was made with the horizontal system only. This adds the vertical one, without
    // which its values would not count as heights above the geoid.
    check(need<IRasterProps>(raster)->put_SpatialReference(from.get()));
    RasterUtil::SpatialReferenceHelper helper(from.get());
    // The first pass leaves the choice of transformation to the helper, the second attaches one to
    // the raster. Both must lead to the same surface. The raster is shared by the passes, so the
    // plain one has to come first.
    for (const bool withTransformation : {false, true}) {
        if (withTransformation) {
            RasterUtil::ProjectionHelper finder;
            ComPtr<ITransformation> found;
            norvTransformDirection direction = norvTransformForward;
            // The direction comes from the search as well, because a transformation may be stored
            // for the opposite way. It has to go into the set together with the transformation.
            check(finder.FindTransformation(VARIANT_TRUE, from.get(), to.get(), nullptr, &found, &direction));
            const auto set = create<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet);
            check(need<IHVTransformationOperationSet>(set)->SetHV(direction, need<IHVCompositeDatumTransformation>(found).get()));
            check(need<IRaster2>(raster)->putref_GeoTransformations(set.get()));
        }
        ComPtr<IDoubleArray> surface;
        ComPtr<IEnvelope> data, full;
        ASSERT_EQ(helper.Compute3DTransParamters(raster.get(), to, &surface, &data, &full), S_OK);
        // The surface is a cubic polynomial in map coordinates with ten coefficients, and these
        // terms list its powers in the order of the coefficients. The place is the centre of the
        // raster: 300 cells of 30 are 9000 wide, so 500000 + 4500 and 5000000 + 4500.
        const double x = 504500, y = 5004500, terms[]{1, x, y, x * x, x * y, y * y, x * x * x, x * x * y, x * y * y, y * y * y};
        double height = 0;
        for (int32_t i = 0; i < 10; ++i) {
            double coefficient = 0;
            check(surface->get_Element(i, &coefficient));
            height += coefficient * terms[i];
        }
        // The raster is 100 everywhere and the surface should be near 146 here, as the geoid lies
        // about 46 metres above the ellipsoid in this area. One metre of tolerance covers the
        // polynomial fit.
        EXPECT_NEAR(height, 146, 1) << withTransformation;
    }
}

TEST(Heights, ExtentsOfTheSamples) {
    // Without missing rows both extents agree. In the second raster, which covers 0 to 20, the
    // three missing rows of size 2 leave values only up to 20 - 3 * 2 = 14. The data extent
    // therefore ends at 13.6, while the full extent goes on to 17.56.
    const struct { int32_t columns, rows, missing; const char *data, *full; } cases[] = {
        {5, 2, 0, "0.2 0.5 9.8 3.5", "0.2 0.5 9.8 3.5"}, {10, 10, 3, "0.1 0.4 19.9 13.6", "0.1 0.4 19.9 17.56"}};
    for (const auto& [columns, rows, missing, expectedData, expectedFull] : cases) {
        const auto raster = makeRaster(
            {.columns = columns, .rows = rows, .type = rstPixelF32, .cellSize = 2, .value = [&](int, int row, int) {
                 return row < missing ? NAN : 1;
             }});
        ComPtr<IDoubleArray> surface;
        ComPtr<IEnvelope> data, full;
        // The result is not checked because no surface can be expected from every raster here. The
        // extents have to be filled in regardless. Both references are null, so the coordinates
        // stay those of the raster.
        RasterUtil::SpatialReferenceHelper(nullptr).Compute3DTransParamters(raster.get(), nullptr, &surface, &data,
                                                                            &full);  // two rows do not define a surface
        EXPECT_EQ(extentText(data.get()), expectedData);
        EXPECT_EQ(extentText(full.get()), expectedFull);
    }
}

TEST(Heights, AccuracyLeavesTheRasterAsItWas) {
    const auto utm = spatialReference(32633);
    RasterUtil::SpatialReferenceHelper helper(utm.get());
    // A small and a larger raster are tried, so that a helper which resamples only above some size
    // is covered too.
    for (const int32_t size : {10, 400}) {
        const auto raster = makeRaster(
            {.columns = size, .rows = size, .type = rstPixelF32, .left = 500000, .bottom = 5000000, .cellSize = 30, .wkid = 32633});
        const auto properties = need<IRasterProps>(raster);
        // Gathers what a calculation could change on the raster, namely its size, extent,
        // transform and some of its pixels, in one text that is easy to compare and to read in a
        // failure.
        const auto state = [&] {
            int32_t width = 0, height = 0;
            ComPtr<IEnvelope> extent;
            ComPtr<IGeodataXform> xform;
            properties->get_Width(&width);
            properties->get_Height(&height);
            properties->get_Extent(&extent);
            need<IRaster2>(raster)->get_GeodataXform(&xform);
            return std::to_string(width) + " " + std::to_string(height) + " " + extentText(extent.get())
                   + (query<IIdentityXform>(xform) ? " plain " : " ") + pixels(raster.get(), 3, 3, 4, 4);
        };
        const std::string before = state();
        // Starting at -1 makes unwritten outputs visible: the sum would be -4 and not 0.
        // Projecting into the raster's own system must give no error in any direction.
        double x = -1, y = -1, both = -1, z = -1;
        ASSERT_EQ(helper.ComputeVerticalProjectionAccuracy(raster.get(), utm, &x, &y, &both, &z), S_OK);
        EXPECT_EQ(x + y + both + z, 0);
        ASSERT_EQ(helper.ComputeVerticalProjectionAccuracy(raster.get(), spatialReference(4326), &x, &y, &both, &z), S_OK);
        // Taken after both calls, so this covers the one that has nothing to project as well as
        // the one that goes to another system.
        EXPECT_EQ(state(), before);
    }
}

TEST(Projections, ReportMissingTransformations) {
    // The first two rows change only the horizontal or only the vertical system. The last one
    // needs a step between two different height systems that is not available, and its longitude
    // of -100 puts the point in North America, where NAD83 applies.
    const struct { const wchar_t *from, *to; double longitude; HRESULT result; } cases[] = {
        {L"4326;5773", L"32633;5773", 15, S_OK}, {L"4326;5773", L"4326;115700", 15, S_OK},
        {L"4269;5703", L"4326;5773", -100, HRESULT(0x8004806B)}};
    for (const auto& [fromText, toText, longitude, expected] : cases) {
        const auto from = parse(fromText), to = parse(toText);
        const auto point = makePoint3D(longitude, 45, 100, from.get());
        RasterUtil::ProjectionHelper helper;
        // 7 is neither VARIANT_TRUE, which is -1, nor VARIANT_FALSE, so a flag that was never
        // written fails both checks.
        int16_t geographicMissing = 7, verticalMissing = 7;
        EXPECT_EQ(helper.Project(need<IGeometry>(point).get(), to.get(), &geographicMissing, &verticalMissing), expected);
        EXPECT_EQ(geographicMissing, VARIANT_FALSE);
        EXPECT_EQ(verticalMissing, expected == S_OK ? VARIANT_FALSE : VARIANT_TRUE);
        ComPtr<ISpatialReference> now;
        need<IGeometry>(point)->get_SpatialReference(&now);
        // The point ends up in the target system even when the vertical transformation is missing.
        // The error reports an incomplete result, not an untouched geometry.
        EXPECT_TRUE(areEqual(now, to));
        BString message;
        // The check without a geometry must agree with the projection itself. The last two texts
        // are labels for the message, which has to mention the input exactly when something is
        // missing.
        EXPECT_EQ(helper.ValidateTransformation(from.get(), to.get(), nullptr, VARIANT_TRUE, &message, L"input", L"output"), expected);
        EXPECT_EQ(String(message).Find(L"input (") >= 0, expected != S_OK);
    }
}

TEST(Projections, TellWhetherHeightsCanFollow) {
    // The last pair has no vertical systems, so there are no heights to carry over.
    const struct { const wchar_t *from, *to; bool expected; } cases[] = {
        {L"4326;5773", L"32633;5773", true}, {L"4326;5773", L"4326;115700", true}, {L"4230", L"4326", false}};
    for (const auto& [from, to, expected] : cases)
        EXPECT_EQ(RasterUtil::SpatialReferenceHelper(parse(from).get()).SupportVerticalTransformation(parse(to).get(), nullptr), expected)
            << String(from).ToUtf8();
}

TEST(Projections, InstalledTransformationsServeAndGoWithTheirHelper) {
    const auto from = parse(L"32633;5773"), to = parse(L"25833;115701");
    // Creates a new environment object on each call and still sees what a helper installed, so the
    // counted set is shared and not kept per object.
    const auto defaults = [&] {
        ComPtr<IGeoTransformationOperationSet> set;
        int32_t count = 0;
        check(create<IDefaultTransformations>(CLSID_SpatialReferenceEnvironment)->get_Transformations(&set));
        set->get_Count(&count);
        return count;
    };
    const int32_t before = defaults();
    {
        // The block around the helper matters: its end destroys the helper, which has to take the
        // installed transformation out again before the last count.
        RasterUtil::ProjectionHelper helper;
        ComPtr<ITransformation> found;
        norvTransformDirection direction = norvTransformForward;
        check(helper.FindTransformation(VARIANT_TRUE, from.get(), to.get(), nullptr, &found, &direction));
        const auto set = create<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet);
        check(need<IHVTransformationOperationSet>(set)->SetHV(direction, need<IHVCompositeDatumTransformation>(found).get()));
        EXPECT_EQ(helper.InstallTransformations(set.get(), VARIANT_TRUE), S_OK);
        // Installing the same set twice is allowed and adds only one entry, as the next count
        // shows.
        EXPECT_EQ(helper.InstallTransformations(set.get(), VARIANT_TRUE), S_OK);
        EXPECT_EQ(defaults(), before + 1);
        // The search runs on a fresh helper, so it can only find the transformation through the
        // shared environment. It must return the very same object, whether heights are asked for
        // or not.
        for (const int16_t withHeights : {VARIANT_TRUE, VARIANT_FALSE}) {
            ComPtr<ITransformation> installed;
            check(RasterUtil::ProjectionHelper().FindTransformation(withHeights, from.get(), to.get(), nullptr, &installed, &direction));
            EXPECT_TRUE(sameObject(installed.get(), found.get())) << withHeights;
        }
    }
    // Back to the earlier count. An entry left behind would change the transformations found by
    // tests that run later.
    EXPECT_EQ(defaults(), before);
}

TEST(Projections, OfTransforms) {
    // The control points describe a shift of 100 to the east. The second list holds pixel
    // positions, which have no meaning as UTM coordinates.
    const std::vector<WKSPoint> corners{{500000, 5000000}, {500000, 5010000}, {510000, 5010000}, {510000, 5000000}};
    std::vector<WKSPoint> moved = corners;
    for (WKSPoint& corner : moved) corner.x += 100;
    const std::vector<WKSPoint> pixels{{0, 0}, {0, 10}, {10, 10}, {10, 0}};  // cannot be projected
    // Points without a system of their own are accepted when their coordinates fit the one set on
    // the transform, as in the second row. The pixel positions fail whether or not the target
    // points state their system.
    const struct { std::vector<WKSPoint> source; int32_t sourceSystem, targetSystem; HRESULT result; } cases[] = {
        {corners, 32633, 32633, S_OK}, {corners, 0, 0, S_OK}, {pixels, 0, 32633, E_INVALIDARG}, {pixels, 0, 0, E_INVALIDARG}};
    for (const auto& [source, sourceSystem, targetSystem, expected] : cases) {
        const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
        check(xform->DefineFromControlPoints(makePoints(source, sourceSystem).get(), makePoints(moved, targetSystem).get(), 1));
        check(need<IGeodataXform>(xform)->putref_SpatialReference(spatialReference(32633).get()));
        EXPECT_EQ(Project(xform.get(), spatialReference(4326).get(), nullptr), expected);
        // After a success the transform works in degrees. Longitude 15 is the central meridian of
        // this UTM zone, and 100 metres to the east at latitude 45.153 are about 0.00127 degrees,
        // hence 15.00127. After a failure it must still work as before: (0, 0) goes to the first
        // moved corner with x = 500100.
        WKSPoint position = expected == S_OK ? WKSPoint{15, 45.153} : source[0];
        check(xform->Transform(norvTransformForward, 1, &position));
        EXPECT_NEAR(position.x, expected == S_OK ? 15.00127 : 500100, 1e-5);
    }
}

TEST(Projections, MissingHeightsAreFilled) {
    const auto flat = create<IPoint>(CLSID_Point);
    flat->PutCoords(1, 2);
    const auto high = makePoint3D(1, 2, 8, nullptr);
    // The point without a height receives the default 5. The one that already has a height keeps
    // its 8, so the default never replaces real data.
    for (const auto& [point, expected] : {std::pair(flat, 5.0), std::pair(high, 8.0)}) {
        EXPECT_EQ(MakeZAware(need<IGeometry>(point).get(), 5), S_OK);
        EXPECT_EQ(heightOf(point), expected);
    }
}

TEST(Transforms, AreFoundInTheirTree) {
    const auto polynomial = create<IGeodataXform>(CLSID_PolynomialXform), model = create<IGeodataXform>(CLSID_RPCXform),
               frame = create<IGeodataXform>(CLSID_FrameXform), first = create<IGeodataXform>(CLSID_ProjectionXform),
               last = create<IGeodataXform>(CLSID_ProjectionXform);
    check(need<IGeodataXformInfo>(polynomial)->put_Name(L"adjustment polynomial"_bstr));
    // The wrapper hides a whole chain behind one transform, so the searches have to look inside it
    // as they do for nested chains.
    const auto wrapper = create<IXformWrapper>(CLSID_XformWrapper);
    check(wrapper->putref_Xform(chainOf({model, last}).get()));
    const ComPtr<IGeodataXform> none;
    // The sensor is the first sensor model in the tree, the coordinate transform the last
    // projection. In the long chain this gives model and not frame, and last and not first. The
    // polynomial is an adjustment when it stands before the RPC model, but not after it or before
    // the frame transform.
    const struct { ComPtr<IGeodataXform> tree, sensor, firstSensor, coordinate, adjustment; } cases[] = {
        {chainOf({}), none, none, none, none},
        {model, model, model, none, none},
        {chainOf({polynomial, model, frame, first, last}), model, none, last, polynomial},
        {chainOf({polynomial, frame}), frame, none, none, none},
        {chainOf({chainOf({model, polynomial}), first}), model, model, first, none},
        {wrapper, model, model, last, none}};
    for (const auto& c : cases) {
        ComPtr<IGeodataXform> sensor, firstSensor, coordinate, adjustment;
        EXPECT_EQ(GetSensorXform(c.tree.get(), &sensor), c.sensor ? S_OK : S_FALSE);
        // With the argument 1 a sensor counts only if the first step leads to it. The long chain
        // starts with the polynomial and gives nothing, while a nested chain that starts with the
        // model does give it.
        EXPECT_EQ(GetSensorXform(c.tree.get(), 1, &firstSensor), c.firstSensor ? S_OK : S_FALSE);
        EXPECT_EQ(GetCoordinateXform(c.tree.get(), &coordinate), c.coordinate ? S_OK : S_FALSE);
        EXPECT_EQ(GetSensorAdjustment(c.tree.get(), &adjustment), c.adjustment ? S_OK : S_FALSE);
        // Compares identity, not content, because the searches must return the part of the tree
        // itself and no copy. Where nothing is expected, both pointers are null, which has to
        // count as equal. The row number is printed on failure.
        EXPECT_TRUE(sameObject(sensor.get(), c.sensor.get()) && sameObject(firstSensor.get(), c.firstSensor.get())
                    && sameObject(coordinate.get(), c.coordinate.get()) && sameObject(adjustment.get(), c.adjustment.get()))
            << &c - cases;
    }
    // The two transforms are of different classes, so the constant height must travel through the
    // common sensor interface.
    check(need<ISensorXform>(model)->put_ConstantZ(120));
    EXPECT_EQ(CopySensorXformProperties(model.get(), frame.get()), S_OK);
    double height = 0;
    need<ISensorXform>(frame)->get_ConstantZ(&height);
    EXPECT_EQ(height, 120);
}

TEST(Names, OfEnumerations) {
    EXPECT_EQ(ConvertXMLStringToPixelType(L"U8"), rstPixelU8);
    // Pixel type names are matched with their case, and an unknown one gives -1.
    EXPECT_EQ(ConvertXMLStringToPixelType(L"u8"), -1);
    EXPECT_EQ(ConvertPixelTypeToXMLString(rstPixelC128), L"C128");
    // The way there and back need not return the same text: more than one spelling can stand for a
    // compression, but only one is written. A code without a name is written as "Uncompressed".
    EXPECT_EQ(ConvertCompressionTypeToXMLString(ConvertXMLStringToCompressionType(L"ccittfax4")), L"CCITTRLE");
    EXPECT_EQ(ConvertCompressionTypeToXMLString(norvRasterCompressionType(9)), L"Uncompressed");
    // The prefix RSP_ is optional but must be in capitals, otherwise the name is unknown and gives
    // 0. A text made of digits is taken as the code itself.
    const std::pair<const wchar_t*, int> resamplings[] = {{L"Majority", 3}, {L"RSP_Average", 7}, {L"rsp_Average", 0}, {L"12", 12}};
    for (const auto& [text, code] : resamplings) EXPECT_EQ(ConvertXMLStringToResamplingType(text), code);
    // Only a single leading capital is lowered. "ID" starts with two and stays as it is, as does a
    // name that starts with another character.
    const std::pair<const wchar_t*, const wchar_t*> names[] = {{L"PixelType", L"pixelType"},
                                                               {L"N", L"n"},
                                                               {L"ID", L"ID"},
                                                               {L"_A", L"_A"},
                                                               {L"", L""}};
    for (const auto& [text, name] : names) EXPECT_EQ(AsJSONName(text), name);
}

TEST(Names, OfTablesAndFormats) {
    // The prefix and suffix go around the last part of the name, so the qualifiers "db.owner."
    // stay in front.
    const std::pair<norvWorkspaceType, std::pair<const wchar_t*, const wchar_t*>> tables[] = {
        {norvWorkspaceType(2), {L"db.owner.mosaic", L"db.owner.WVM_mosaic_CAT"}}, {norvWorkspaceType(1), {L"mosaic", L"WVM_mosaic_CAT"}}};
    for (const auto& [type, names] : tables) {
        BString table;
        EXPECT_EQ(ConstructTableName(type, names.first, L"CAT", &table), S_OK);
        EXPECT_EQ(table, names.second);
    }
    // The extension decides, regardless of case. Without one, the folder above is looked at: elev
    // alone is a GRID, but inside x.jov or x.quv it belongs to that container. Both kinds of
    // slashes separate folders. A web address is a cache even though it ends in .tif, so that test
    // has to come before the extension.
    const std::pair<const wchar_t*, const wchar_t*> formats[] = {{L"/a/x.TIF", L"TIFF"},          {L"/a/data.dt2", L"DTED"},
                                                                 {L"/a/elev", L"GRID"},           {L"/a/x.jov/elev", L"ZIREZ"},
                                                                 {L"C:\\a\\x.quv\\elev", L"QVR"}, {L"HTTPS://a/x.tif", L"CACHE"}};
    for (const auto& [path, format] : formats) {
        BString derived;
        EXPECT_EQ(DeriveRasterFormat(path, &derived), S_OK);
        EXPECT_EQ(derived, format);
    }
    EXPECT_TRUE(IsMapCacheDataset(L"cache/jpeg"));
    EXPECT_FALSE(IsMapCacheDataset(L"Cache/Raw"));
    EXPECT_TRUE(IsNonGDALFormat(L"cache"));
    EXPECT_FALSE(IsNonGDALFormat(L"bmp"));
}

TEST(Names, OfTimes) {
    // 18 is the answer for a text that matches no form, which includes an empty one, a year alone
    // and mixed separators. Dates with dashes and dates without separators share the code 10.
    const std::pair<const wchar_t*, int> forms[] =
        {{L"2021/03/05", 4},       {L"2021-03-05", 10},       {L"20210305", 10}, {L"2021/03/05 14:30:00", 1},
         {L"2021-03-05 14:30", 8}, {L"2021/03-05/01-02", 18}, {L"2021", 18},     {L"", 18}};
    for (const auto& [text, form] : forms) EXPECT_EQ(GetTimeValueFormat(text), form) << String(text).ToUtf8();
    // Completes a date to four digits for the year and two each for month and day, so 21/3/5
    // becomes 2021/03/05. A time behind a full date is kept with its PM, but one behind a bare
    // year is dropped. An empty text stays empty.
    const std::pair<const wchar_t*, const wchar_t*> times[] = {{L"21/3/5", L"2021/03/05"},
                                                               {L"2021/3/5 10:00:00 PM", L"2021/03/05 10:00:00 PM"},
                                                               {L"2021 10:00", L"2021"},
                                                               {L"123/4", L"20123/04"},
                                                               {L"", L""}};
    for (const auto& [text, complete] : times) EXPECT_EQ(ValidateTimeValue(text), complete);
}

TEST(Names, OfWorkspaces) {
    const std::pair<const wchar_t*, const wchar_t*> paths[] = {{L"D:\\gis\\city.JOV", L"norvDataSourcesJOV.FileJOVWorkspaceFactory"},
                                                               {L"/gis/rasters", L"norvDataSourcesRaster.RasterWorkspaceFactory"}};
    // The extension of the folder chooses the factory, again regardless of case. A path without a
    // known extension is treated as a folder of rasters.
    for (const auto& [path, factory] : paths) {
        ComPtr<IWorkspaceName> name;
        BString progID;
        ASSERT_EQ(ConstructWorkspaceName(path, &name), S_OK);
        name->get_WorkspaceFactoryProgID(&progID);
        EXPECT_EQ(progID, factory);
    }
    ComPtr<IName> location;
    String path;
    ASSERT_EQ(ConvertCachePathToLocation(L"/cache/a", &location), S_OK);
    EXPECT_EQ(ConvertCacheLocationToPath(location.get(), path), S_OK);
    EXPECT_EQ(path, L"/cache/a");

    const TemporaryFolder folder;
    const auto geodatabase = makeGeodatabase(folder.path());
    const auto table = makeTable(geodatabase.get(), L"own", {{L"A", norvFieldInteger}});
    EXPECT_EQ(UserIsOwner(query<IDataset>(table).get()), S_OK);
    // A dataset outside a workspace has no owner to compare with, so the answer is S_FALSE and not
    // an error.
    EXPECT_EQ(UserIsOwner(query<IDataset>(makeDataset()).get()), S_FALSE);  // not stored anywhere
    const auto kind = create<IUID>(CLSID_UID);
    // The type is given by the program ID of the first path above. The geodatabase and the opened
    // folder start from the same directory, so only the kind of workspace can make the difference.
    check(kind->put_Value(Variant(paths[0].second)));
    EXPECT_TRUE(IsSameWorkspaceType(geodatabase.get(), kind.get()));
    EXPECT_FALSE(IsSameWorkspaceType(openFolder(folder.path()).get(), kind.get()));
}

TEST(Names, OfProducts) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "scene");
    makeFile(folder / "scene/a.tif");
    // The path goes one step beyond the file, as the last part names a product inside a.tif. The
    // workspace is therefore two levels up, in the folder scene.
    const auto product = makeObject<Product>(String((folder / "scene/a.tif/Multispectral").c_str()));
    ComPtr<IName> workspace;
    BString found;
    ASSERT_EQ(GetSensorMetFileWorkspaceName(product.get(), &workspace), S_OK);
    check(need<IWorkspaceName>(workspace)->get_PathName(&found));
    EXPECT_EQ(String(found), String((folder / "scene").c_str()));

    const struct {
        const wchar_t* name;
        bool isBroken;
        HRESULT result;
    } products[] = {{L"ndvi", false, S_OK}, {L"../ndvi", false, E_INVALIDARG}, {L"..", false, E_INVALIDARG}, {L"ndvi", true, E_FAIL}};
    for (const auto& [name, isBroken, result] : products) {
        product->put_BrowseName(BString(name));
        product->isBroken = isBroken;
        EXPECT_EQ(SaveProductAsWVFX(product.get(), String((folder / "scene").c_str())), result);
    }
    EXPECT_EQ(std::filesystem::file_size(folder / "scene/ndvi.wvfx"), 5u);  // unchanged by the failed one
    // Only a.tif and ndvi.wvfx are in the folder, so the failed save left no partial file. The
    // single entry in the parent shows that "../ndvi" did not get there.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "scene"), {}), 2);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

TEST(Pixels, AtPlacesOnTheMap) {
    const auto raster = makeRaster({.columns = 4, .rows = 3, .bands = 2, .left = 100, .bottom = 200, .cellSize = 10});
    const auto feature = create<IImageFeaturePoint>(CLSID_ImageFeaturePoint);
    const auto position = create<IPoint>(CLSID_Point);
    // This is the centre of a pixel: (125 - 100) / 10 = 2.5 lies in column 2 and, counted from the
    // top at 230, (230 - 215) / 10 = 1.5 lies in row 1. Going back gives the centre again, so the
    // round trip is exact only for such a place.
    position->PutCoords(125, 215);
    feature->putref_Point(position.get());
    feature->put_Attribute(Variant(7));
    ComPtr<IImageFeaturePoint> pixel, map;
    ASSERT_EQ(MapToPixel(raster.get(), feature.get(), &pixel), S_OK);
    ASSERT_EQ(PixelToMap(raster.get(), pixel.get(), &map), S_OK);
    for (const auto& [point, x, y] : {std::tuple(pixel, 2., 1.), std::tuple(map, 125., 215.)}) {
        ComPtr<IPoint> reached;
        Variant attribute;
        double column = 0, row = 0;
        point->get_Point(&reached);
        point->get_Attribute(&attribute);
        reached->QueryCoords(&column, &row);
        EXPECT_EQ(std::pair(column, row), std::pair(x, y));
        // The attribute has to be carried along in both directions.
        EXPECT_EQ(double(attribute), 7);
    }
    BaseArray<double> values;
    // A value that is already there shows that the results are appended: the array grows from one
    // to three entries, with one for each band behind the -1.
    values.Append(-1);
    EXPECT_EQ(GetPixelValues(raster.get(), 125, 215, values), S_OK);
    ASSERT_EQ(values.Count(), 3);
    // Column 2 in row 1 holds 12 in the first band and 100 more in the second.
    EXPECT_EQ(values[1], 12);
    EXPECT_EQ(values[2], 112);
    EXPECT_EQ(GetPixelValues(makeRaster({.columns = 1, .rows = 1, .values = {NAN}, .noData = 0}).get(), 0.5, 0.5, values), E_FAIL);
    // The call on a missing pixel fails but still appends an entry, so after an error the array
    // must not be taken as unchanged.
    EXPECT_EQ(values.Count(), 4);

    const struct {
        std::vector<double> values;
        bool empty;
    } cases[] = {{{NAN, 1, 1, 1, NAN, 1, 1, 1, NAN}, true},
                 {{NAN, 1, 1, 1, NAN, 1, 1, 1, 1}, false},
                 {{NAN, NAN, NAN, NAN, 1, NAN, NAN, NAN, NAN}, false}};
    for (const auto& c : cases)
        EXPECT_EQ(IsEmptyRaster(makeRaster({.columns = 3, .rows = 3, .values = c.values, .noData = 0}).get()), c.empty);
}

}
