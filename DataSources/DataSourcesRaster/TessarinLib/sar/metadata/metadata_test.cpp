/*
 * Tests the shared value readers, the status bookkeeping and the Capella and ICEYE trees against
 * small JSON texts. Most tests build a property set or a JSON object from a literal, construct a
 * node on it, and compare values and the status text. A status entry names a key by its group and
 * tells whether it was absent (0) or present but unusable (1). The reader tests go through
 * readBoth, which runs one reader on both kinds of source and joins the outcomes in one string.
 */
#include <fstream>
#include "sar/metadata/CapellaMetadata.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/metadata/MetadataFixture.h"

inline namespace tessarin {

using namespace MetadataUtil;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsNan;
using testing::Pair;

namespace {

TEST(MetadataNode, namesItsStatusByGroupAndKey) {
    AbstractMetadataNode node;
    node.set_status("type", false, 1);
    node.set_status("type", false, 0);  // replaces
    node.set_group(std::vector<std::string>{"a", "b"});
    // An empty group doesn't clear the earlier one: the next key still comes out as a:b:type.
    node.set_group(std::vector<std::string>{});
    node.set_status(L"type", false, 1);
    // A group passed along with the key is used in place of the node's own, hence orbit:time and
    // not a:b:orbit:time.
    node.set_status(L"orbit", L"time", false, 0);
    node.set_status(std::vector<std::string>{"x", "y", "z"}, false, 0);
    // Entries come out sorted by name, not in the order of the calls.
    EXPECT_EQ(statusText(node.GetStatus()), "a:b:type 1, orbit:time 0, type 0, x:y:z 0");
}

// Numbers, booleans and texts that look like them stand side by side because the readers treat
// them differently: "real" is a JSON number, while "part" is a text holding one. "wrapped" has a
// complete CDATA wrapper, "short" only its beginning.
constexpr const char* values = R"({"text": "1 2", "empty": "", "real": 2.5, "whole": 7, "flag": true, "word": "TRUE", "one": " 1 ",
    "zero": "0", "comma": "2,5 3", "mixed": "4 x", "blanks": "  ", "part": "12.7", "array": [1, 2.5, "x"], "wrapped": "![CDATA[[1, 2]]]",
    "short": "![CDATA["})";

// The result, the flag and what the value is afterwards, from a property and from a member of an object.
template <class Value, class Read> std::string readBoth(Value before, Read&& read) {
    // Both sources come from the same text, so a difference between the two halves of the result
    // is due to the reader.
    const auto properties = makeProperties(values);
    const auto object = makeJSON(values);
    std::string texts;
    const auto note = [&](auto* source) {
        // A fresh copy for each source; otherwise what the property reader appends would show up
        // in the object's half.
        Value value = before;
        // The readers report 0 or -1, so a 5 in the result would mean that the flag was never
        // written.
        int16_t found = 5;
        const HRESULT result = read(source, value, found);
        const std::string name = result == S_OK ? "ok" : result == E_FAIL ? "fail" : result == E_INVALIDARG ? "invalid" : "?";
        texts += (texts.empty() ? "" : " | ") + name + " " + std::to_string(found) + " " + testing::PrintToString(value);
    };
    note(static_cast<IRadarSupportData*>(properties.get()));
    note(object.get());
    return texts;
}

// A macro, because an overloaded function name can't be passed as an argument; inside the generic
// lambda the overload is chosen once the types are known. Extra arguments, such as the separator
// of a list, are passed on after found. A braced value with a comma, like Doubles{1, 2}, would be
// split by the preprocessor, so starting lists have one element at most.
#define READ(reader, before, key, ...)                                   \
    readBoth(before, [](auto* source, auto& value, int16_t& found) {     \
        return reader(source, key, value, found __VA_OPT__(, ) __VA_ARGS__); \
    })

// Expected texts read "result flag value", first for the property and then for the object. The
// flag is -1 when the key was there, even if its text couldn't be converted.
TEST(MetadataReaders, convertTextsAndTellWhatWasThere) {
    using Doubles = std::vector<double>;
    using Ints = std::vector<int>;
    EXPECT_EQ(READ(TryGetValueFromString, std::string("x"), L"empty"), "ok -1 \"\" | ok -1 \"\"");
    EXPECT_EQ(READ(TryGetValueFromString, std::string("x"), L"none"), "fail 0 \"x\" | fail 0 \"x\"");
    EXPECT_EQ(READ(TryGetValueFromString, 9, L"empty"), "invalid -1 9 | invalid -1 9");
    // Whole numbers are cut, not rounded: "12.7" gives 12.
    EXPECT_EQ(READ(TryGetValueFromString, 9, L"part"), "ok -1 12 | ok -1 12");
    EXPECT_EQ(READ(TryGetValueFromString, 9., L"real"), "fail 0 9 | ok -1 2.5");  // a numeric property is not read as a string
    EXPECT_EQ(READ(TryGetValueFromString, false, L"word"), "ok -1 true | ok -1 true");
    // Blanks around the 1 are accepted in a property but make the object's value false.
    EXPECT_EQ(READ(TryGetValueFromString, false, L"one"), "ok -1 true | ok -1 false");
    EXPECT_EQ(READ(TryGetValueFromString, true, L"zero"), "ok -1 false | ok -1 false");
    EXPECT_EQ(READ(TryGetValueFromString, true, L"blanks"), "ok -1 true | ok -1 false");
    // A comma counts as a decimal point, so "2,5 3" is 2.5 and 3. The property reader appends to
    // the list, keeping the 9, whereas the object reader replaces it.
    EXPECT_EQ(READ(TryGetValueFromString, Doubles{9}, L"comma", " "), "ok -1 { 9, 2.5, 3 } | ok -1 { 2.5, 3 }");
    // A text without any number leaves the old list alone in both cases, but the error codes
    // differ.
    EXPECT_EQ(READ(TryGetValueFromString, Doubles{9}, L"blanks", " "), "invalid -1 { 9 } | fail -1 { 9 }");
    // Reading stops at the first word that isn't a number, and the 4 before it is kept despite the
    // error.
    EXPECT_EQ(READ(TryGetValueFromString, Ints{}, L"mixed", " "), "invalid -1 { 4 } | invalid -1 { 4 }");
}

TEST(MetadataReaders, takeValuesOfTheirTypeFirst) {
    using Doubles = std::vector<double>;
    EXPECT_EQ(READ(TryGetValueAsDouble, 9., L"real"), "ok -1 2.5 | ok -1 2.5");
    // A whole number in a property isn't taken as a double, though the object's is.
    EXPECT_EQ(READ(TryGetValueAsDouble, 9., L"whole"), "fail 0 9 | ok -1 7");
    EXPECT_EQ(READ(TryGetValueAsInteger, int64_t(9), L"whole"), "ok -1 7 | ok -1 7");
    // Falls back to the text when the value is no integer, with the same cut to 12.
    EXPECT_EQ(READ(TryGetValueAsInteger, 9, L"part"), "ok -1 12 | ok -1 12");
    // Here the flag is 0 although the key exists, unlike the -1 that TryGetValueFromString gives
    // for a text it can't convert.
    EXPECT_EQ(READ(TryGetValueAsInteger, 9, L"word"), "fail 0 9 | fail 0 9");
    // The "x" is skipped without an error, and both sources append, so the 9 stays in each half.
    EXPECT_EQ(READ(TryGetValueAsDoubleArray, Doubles{9}, L"array"), "ok -1 { 9, 1, 2.5 } | ok -1 { 9, 1, 2.5 }");
    // The wrapper is stripped before parsing: "![CDATA[[1, 2]]]" leaves [1, 2].
    EXPECT_EQ(READ(TryGetValueAsDoubleArray, Doubles{}, L"wrapped"), "ok -1 { 1, 2 } | ok -1 { 1, 2 }");
    EXPECT_EQ(READ(TryGetValueAsDoubleArray, Doubles{}, L"short"), "fail 0 {} | fail 0 {}");

    bool flag = false;
    int16_t found = 0;
    // The temporary property set lives until the end of the full expression, so the raw pointer is
    // valid throughout the call.
    EXPECT_EQ(TryGetValueAsBoolean(makeProperties(values).get(), L"flag", flag, found), S_OK);
    EXPECT_TRUE(flag);
}

// Builds real files, since the search reports the path of the dataset whose support data it found,
// and that file name is what tells the members apart.
TEST(MetadataReaders, findTheSupportDataOfTheNamedMember) {
    const TemporaryFolder folder;
    const auto make = [&](const char* name, const char* json) {
        const auto dataset = makeFile(folder / name);
        ComPtr<IRadarSupportData> data;
        // A null json makes a dataset without support data, which is different from one with the
        // empty object "{}".
        if (json) {
            check(need<IRadarDataset>(dataset)->CreateSupportData(&data));
            check(static_cast<RadarSupportData*>(data.get())->Load(String(json)));
        }
        return dataset;
    };
    const auto find = [](IRasterDataset* dataset, const char* name) {
        std::string path;
        ComPtr<IRadarSupportData> data;
        if (FAILED(TryGetSupportData(dataset, name, path, &data))) return std::string("none");
        return std::filesystem::path(path).filename().string();
    };
    const auto first = make("x-vh-1.tif", "{}"), second = make("x-vv-2.tif", "{}"), plain = make("x-hh-3.tif", nullptr);
    // A dataset that isn't composed of others is taken whatever its name: VV still finds the vh
    // file.
    EXPECT_EQ(find(first.get(), "VV"), "x-vh-1.tif");
    EXPECT_EQ(find(plain.get(), ""), "none");

    const auto compute = [](const GUID& function, IRasterFunctionArguments* arguments) {
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        check(dataset->Init(create<IRasterFunction>(function).get(), arguments));
        return need<IRasterDataset>(dataset);
    };
    // Puts two datasets among the arguments of one function, so that the search has two members to
    // choose from.
    const auto combine = [&](const ComPtr<IRasterDataset>& a, const ComPtr<IRasterDataset>& b) {
        return compute(CLSID_ExtractBandFunction,
                       makeArguments({{L"Raster", Variant(a)}, {L"Other", Variant(b)}, {L"Bands", longs({0})}}).get());
    };
    const auto both = combine(first, second), broken = combine(plain, second);
    // An empty name takes the first member.
    EXPECT_EQ(find(both.get(), ""), "x-vh-1.tif");
    // The name is looked for in the file name regardless of case, so VV picks x-vv-2.tif.
    EXPECT_EQ(find(both.get(), "VV"), "x-vv-2.tif");
    // Both file names contain a v, yet a single letter isn't enough to match.
    EXPECT_EQ(find(both.get(), "V"), "none");
    EXPECT_EQ(find(broken.get(), "VV"), "none");  // a member without support data ends the search

    const auto placed = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
    // This dataset has no support data and would end the search, as in broken; the result below
    // shows that the DEM argument is passed over in favour of Raster.
    check(placed->PutValue(L"DEM"_bstr, Variant(plain)));
    check(placed->PutValue(L"Raster"_bstr, Variant(second)));
    EXPECT_EQ(find(compute(CLSID_GeometricFunction, placed.get()).get(), ""), "x-vv-2.tif");
}

TEST(MetadataReaders, findFilesByTheirExtension) {
    const TemporaryFolder folder;
    std::filesystem::create_directories(folder / "b");
    // The names cover an extension in capitals, a file one folder down, and the similar .tif,
    // which must not be found.
    for (const char* name : {"c.tiff", "a.TIFF", "b/iw1.tiff", "b/x.tif"}) std::ofstream(folder / name) << "x";
    // A link to b would make iw1.tiff turn up a second time as d/iw1.tiff if the search followed
    // it.
    std::filesystem::create_directory_symlink(folder / "b", folder / "d");
    const auto find = [&](std::map<std::string, const wchar_t*> filters, bool firstOnly, bool recurse) {
        std::vector<String> files;
        const bool any = FindFileInDirectory(String((folder / "").c_str()), L".tiff", files, filters, firstOnly, recurse);
        std::string names = any ? "" : "none";
        // Relative paths keep the temporary folder's name out of the result; every name is
        // followed by a blank, which the expected texts include.
        for (const String& file : files) names += std::filesystem::path(file.ToUtf8()).lexically_relative(folder / "").string() + " ";
        return names;
    };
    // Shows the order too: files are sorted by path, with those of b between a.TIFF and c.tiff.
    EXPECT_EQ(find({}, false, true), "a.TIFF b/iw1.tiff c.tiff ");
    EXPECT_EQ(find({}, false, false), "a.TIFF c.tiff ");
    // The filter value IW1 matches iw1 in the file name, so case doesn't matter here either.
    EXPECT_EQ(find({{"swath", L"IW1"}}, true, true), "b/iw1.tiff ");
    EXPECT_EQ(find({{"swath", L"IW2"}}, false, true), "none");
}

TEST(CapellaRecords, readWhatTheirTypeHas) {
    // With dimension 2 each inner array becomes a row of its own length, and the "x" is dropped
    // without a status entry.
    const CapellaPolynomial rows(makeJSON(R"({"type": "t", "degree": 1, "dimension": 2, "coefficients": [[1, 2.5], "x", [3]]})").get());
    EXPECT_THAT(rows.GetCoefficients2D(), ElementsAre(ElementsAre(1, 2.5), ElementsAre(3)));
    EXPECT_EQ(statusText(rows.GetStatus()), "");
    // A dimension other than 1 or 2 reads no coefficients, and they aren't reported as missing.
    const CapellaPolynomial cube(makeJSON(R"({"type": "t", "degree": 1, "dimension": 3, "coefficients": [1]})").get());
    EXPECT_THAT(cube.GetCoefficients1D(), IsEmpty());
    EXPECT_EQ(statusText(cube.GetStatus()), "");

    // The type is compared regardless of case, and it decides which keys are read: dx is given but
    // stays NaN because a slant plane has none.
    const CapellaImageGeometry slant(makeJSON(R"({"type": "SLANT_PLANE", "first_line_time": "t", "delta_line_time": 0.5,
        "range_to_first_sample": 700000, "delta_range_sample": 0.25, "dx": 3,
        "doppler_centroid_polynomial": {"dimension": 1, "coefficients": [4]}})").get());
    EXPECT_EQ(slant.GetRangeToFirstSample(), 700000);
    EXPECT_THAT(slant.GetDx(), IsNan());
    EXPECT_THAT(slant.GetDopplerCentroidPolynomial()->GetCoefficients1D(), ElementsAre(4));
    EXPECT_EQ(statusText(slant.GetStatus()), "");
    // Without a surface_type only that key is reported; dx and the other details that depend on it
    // are not.
    const CapellaImageGeometry surface(makeJSON(R"({"type": "surface", "dx": 3, "coordinate_system": {"type": "WKT", "wkt": "w"}})").get());
    EXPECT_EQ(surface.GetCoordinateSystem()->GetWkt(), "w");
    EXPECT_EQ(statusText(surface.GetStatus()), "SAR_Product_ImageGeometry:surface_type 0");
    const std::pair<const char*, const char*> kinds[] = {  // and what is missed in each
        {R"({"type": "geotransform"})", "coordinate_system 0, geotransform 0"},
        {R"({"type": "surface", "surface_type": "Affine"})", "coordinate_system 0, geotransform 0"},
        {R"({"type": "surface", "surface_type": "equispace", "dx": 1, "dy": 1, "x0": 1})",
         "SAR_Product_ImageGeometry:y0 0, coordinate_system 0"},
        {R"({"type": "pfa"})", ""}};
    // Values are reported with the group in front, nested nodes by their bare key: compare y0 with
    // coordinate_system. The pfa kind expects none of these, so its status is empty.
    for (const auto& [json, missed] : kinds) EXPECT_EQ(statusText(CapellaImageGeometry(makeJSON(json).get()).GetStatus()), missed) << json;
    // A null object counts as one without a type, whereas the default constructor below reads
    // nothing and so reports nothing.
    EXPECT_EQ(statusText(CapellaImageGeometry(nullptr).GetStatus()), "SAR_Product_ImageGeometry:type 0");
    EXPECT_EQ(statusText(CapellaImageGeometry().GetStatus()), "");

    // Points come out as latitude and longitude, in one inner list. The second lacks its longitude
    // and the 4 is no object, so both are left out.
    const CapellaGeometry ring(makeJSON(R"({"coordinates": [{"latitude": 1, "longitude": 2.5}, {"latitude": 3}, 4]})").get());
    EXPECT_THAT(ring.GetCoordinates(), ElementsAre(ElementsAre(Pair(1, 2.5))));
    // The two blanks between a and b don't produce an empty item.
    EXPECT_THAT(CapellaPrf(makeJSON(R"({"prf": 1, "start_timestamps": "a  b"})").get()).GetStartTimestamps(), ElementsAre("a", "b"));
}

// The numbers are the time, then position x, y, z, then velocity x, y, z; NaN stands for a value
// that must not have been read.
template <class StateVector> void expectStateVector(const char* json, std::vector<double> numbers, const char* status) {
    const StateVector vector(makeJSON(json).get());
    const std::vector read{vector.GetTimeMJD(),   vector.GetPositionX(), vector.GetPositionY(), vector.GetPositionZ(),
                           vector.GetVelocityX(), vector.GetVelocityY(), vector.GetVelocityZ()};
    // NaN never equals itself, so the matcher has to treat two NaNs as equal. The tolerance of
    // 1e-9 days is about 0.09 milliseconds.
    EXPECT_THAT(read, testing::Pointwise(testing::NanSensitiveDoubleNear(1e-9), numbers)) << json;
    EXPECT_EQ(statusText(vector.GetStatus()), status) << json;
}

TEST(StateVectors, takeTimesAsTextsOrDays) {
    const std::vector<double> nothing(7, NAN);
    // Noon is half a day, so 4 March 2021 at 12:00 is 59277.5. The capital in Position does no
    // harm, and the missing z stays NaN without a status entry.
    expectStateVector<CapellaStateVector>(R"({"time": "2021-03-04T12:00:00Z", "Position": {"x": 1, "y": 2.5},
        "velocity": {"x": 4, "y": 5, "z": 6}})", {59277.5, 1, 2.5, NAN, 4, 5, 6}, "");
    expectStateVector<CapellaStateVector>(R"({"time": "59277.25"})", {59277.25, NAN, NAN, NAN, NAN, NAN, NAN}, "");
    // Month 13 is no date and the text is no number either, so the key is reported with 1: present
    // but unusable.
    expectStateVector<CapellaStateVector>(R"({"time": "2021-13-04"})", nothing, "SAR_Product_OrbitStateVectors:time 1");
    // ICEYE values are texts, with a comma allowed as decimal point. The y of the velocity is a
    // JSON number, which isn't accepted and ends the reading of that vector, so z is NaN although
    // "6" would convert.
    expectStateVector<ICEYEStateVector>(R"({"time": "2021-03-04T12:00:00", "position": {"X": "1", "Y": "2,5", "Z": "3"},
        "velocity": {"x": "4", "y": 5, "z": "6"}})", {59277.5, 1, 2.5, 3, 4, NAN, NAN}, "");
    // Unlike Capella's, an unusable ICEYE time leaves no status entry.
    expectStateVector<ICEYEStateVector>(R"({"time": "2021 and more"})", nothing, "");
}

TEST(CapellaMetadata, readsItsSections) {
    const CapellaMetadata tree(makeProperties(R"({"SAR_Product_Collection": "c", "SAR_Product_BBox": "![CDATA[[1, 2.5, 3, 4]]]",
        "SAR_Product_Rows": "12", "SAR_Product_Polarisations": "VV VH", "SAR_Product_CalibrationFactor": 0.5,
        "SAR_Product_AzimuthBeamPatternCorrected": true,
        "SAR_Product_TerrainModels": [{"type": "a", "name": "old"}, {"type": "a", "name": "new"}], "SAR_Product_Prf": [{"prf": 1}],
        "SAR_Product_Pointing": ["x"], "SAR_Product_OrbitStateVectors": [{"time": "1"}, {"time": "2"}]})").get());
    EXPECT_THAT(tree.GetBBox(), ElementsAre(1, 2.5, 3, 4));
    EXPECT_THAT(tree.GetPolarizations(), ElementsAre("VV", "VH"));
    // Keys that were read have no entry at all; only the missed ones are listed.
    EXPECT_EQ(tree.GetStatus().count("SAR_Product_Collection") + tree.GetStatus().count("SAR_Product_BBox"), 0);
    EXPECT_EQ(tree.GetStatus().at("SAR_Product_Type"), std::pair(false, 0));

    const auto* image = tree.GetCapellaCollect()->GetImage();
    EXPECT_EQ(image->GetNumberOfRows(), 12);
    EXPECT_EQ(image->GetScaleFactor(), 0.5);
    EXPECT_TRUE(image->GetAzimuthBeamPatternCorrected());
    // Terrain models are stored by their type, so two of type "a" make one entry and the later one
    // wins.
    ASSERT_EQ(image->GetTerrainModels().size(), 1);
    EXPECT_EQ(image->GetTerrainModels().at("a")->GetName(), "new");
    EXPECT_EQ(image->GetImageGeometry(), nullptr);
    // Missing from the properties yet not reported, in contrast to SAR_Product_Type above.
    EXPECT_FALSE(image->GetStatus().contains("SAR_Product_MultilookingAlgorithm"));

    const auto* radar = tree.GetCapellaCollect()->GetRadar();  // no pulse frequencies without time-varying parameters
    EXPECT_THAT(radar->GetPrf(), IsEmpty());
    EXPECT_FALSE(radar->GetStatus().contains("SAR_Product_Prf"));
    // An empty list of time-varying parameters is enough for the pulse frequencies to be read.
    const auto pulses = makeProperties(R"({"SAR_Product_TimeVaryingParams": [], "SAR_Product_Prf": [{"prf": 1}]})");
    EXPECT_EQ(CapellaRadar(pulses.get()).GetPrf().size(), 1);
    // The only element is a text, not an object, so it is dropped.
    EXPECT_THAT(tree.GetCapellaCollect()->GetPointing(), IsEmpty());
    // The time "2" isn't a date and is read as a number of days.
    EXPECT_EQ(tree.GetCapellaCollect()->GetState()->GetOrbitList()[1]->GetTimeMJD(), 2);
}

TEST(ICEYEMetadata, readsTextsAndNodes) {
    const ICEYEMetadata tree(makeProperties(R"({"SAR_Product_ChirpBandwidth": "299.9", "SAR_Product_CoordCenter": "1 2.5",
        "SAR_Product_Heading": 5.5,
        "SAR_Product_DopplerRate": "![CDATA[{\"reference_pixel_time\": 0.5, \"coefficients\": [{\"number\": 0, \"value\": \"1.5\"}]}]]",
        "SAR_Product_CoordinateConversion": [{"gr0": "0", "grsrCoefficients": "1 2 3"}],
        "SAR_Product_DopplerCentroidCoefficients": [{"number": 3, "coefficients": []}]})").get());
    // The text "299.9" ends up in a whole number and is cut to 299.
    EXPECT_EQ(tree.GetChirpBandwidth(), 299);
    EXPECT_THAT(tree.GetCoordCenter(), ElementsAre(1, 2.5));
    // The heading is a JSON number, but this tree expects texts, so the value stays NaN and the
    // key is reported like an absent one.
    EXPECT_THAT(tree.GetHeading(), IsNan());
    EXPECT_EQ(tree.GetStatus().at("SAR_Product_Heading"), std::pair(false, 0));
    // The whole node arrives as a wrapped text that has to be unwrapped and parsed before its
    // coefficients can be read.
    EXPECT_EQ(tree.GetDopplerRate()->GetCoefficients().at(0)->GetValue(), 1.5);
    EXPECT_EQ(tree.GetIncidenceAngleCoefficients(), nullptr);

    const auto* conversion = tree.GetCoordinateConversion()->GetCoordinateConversionList().at(0);
    EXPECT_THAT(conversion->GetGrsrCoefficients(), ElementsAre(1, 2, 3));
    // Only the three keys absent from the entry are listed; gr0 and grsrCoefficients were found.
    EXPECT_EQ(statusText(conversion->GetStatus()),
              "CoordinateConversion:azimuthTime 0, CoordinateConversion:slantRangeTime 0, CoordinateConversion:sr0 0");
    ICEYECoordConversion again;
    // Empty objects still count as entries, so Init succeeds with two conversions that hold no
    // values.
    EXPECT_EQ(again.Init(makeProperties(R"({"SAR_Product_CoordinateConversion": [{}, {}]})").get()), S_OK);
    EXPECT_EQ(again.GetCoordinateConversionList().size(), 2);
    EXPECT_EQ(again.Init(nullptr), E_FAIL);

    const auto* centroid = tree.GetDopplerCentroidCoefficients().at(0);
    EXPECT_EQ(centroid->GetNumber(), 3);
    EXPECT_TRUE(centroid->GetStatus().contains("coefficient"));
}

TEST(MetadataRoot, buildsOneTreeAName) {
    const auto dataset = makeDataset();
    std::map<std::string, AbstractMetadata*> trees;
    // VV is given twice but makes one tree, since the map has a single entry for a name. The
    // result is false because the dataset has no support data, yet the trees are created all the
    // same.
    EXPECT_FALSE(ICEYEMetadata().GetAbstractMetadata(dataset.get(), trees, {"VV", "VH", "VV"}, nullptr));
    ASSERT_EQ(trees.size(), 2);
    const auto* empty = dynamic_cast<const ICEYEMetadata*>(trees.at("VV"));  // there is no support data
    ASSERT_TRUE(empty);
    EXPECT_EQ(empty->GetCoordinateConversion(), nullptr);
    EXPECT_THAT(empty->GetStatus(), IsEmpty());
    // The sensor name doesn't come from the product, so even an empty tree has it.
    EXPECT_EQ(empty->GetSensorName(), "ICEYE");
    // The map holds plain pointers that the caller has to delete. This must stay last, because
    // empty points to one of these trees.
    for (const auto& [name, tree] : trees) delete tree;
}

}

}
