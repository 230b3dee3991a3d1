/*
 * Tests band selection by wavelength and by name, band definitions read from JSON files,
 * pansharpening weights, saving and restoring of raster state, merging of property sets, and the
 * combining of queries and filters. The functions answer with an HRESULT and fill out-parameters,
 * so many cases compare both, the exact success code included. Small helpers build the array
 * arguments and turn index arrays into text, and tables of cases feed them to the functions. The
 * raster type tests depend on shared state: their fixture has to write its files and point the
 * environment at them before the definitions are first requested.
 */
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "paths/FunctionTemplates.h"
#include "util/BandDefinitions.h"
#include "util/BandIndexes.h"
#include "util/DatasetNames.h"
#include "util/EnumerationNames.h"
#include "util/GeometryTransforms.h"
#include "util/PansharpeningWeights.h"
#include "util/QueryFilters.h"
#include "util/RasterKeyPropertiesHelper.h"
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
// Entries are added in order and as they stand, blank ones included, so a test can see how blank
// names are treated.
ComPtr<IStringArray> texts(std::initializer_list<const wchar_t*> values) {
    const auto array = createObject<IStringArray>(CLSID_StringArray);
    for (const auto* value : values) array->Add(BString(value));
    return array;
}

ComPtr<IDoubleArray> numbers(std::initializer_list<double> values) {
    const auto array = createObject<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) array->Add(value);
    return array;
}

// Joins the elements with single spaces, so {2, 1, 0} becomes "2 1 0". A null array gives the same
// empty text as an array without elements, which lets failing calls be compared with "".
std::string show(ILongArray* array) {
    int32_t count = 0;
    if (array) array->get_Count(&count);
    std::string text;
    // The comma expression fetches the element before it is appended; value has no initial value
    // and depends on that order.
    for (int32_t i = 0, value; i < count; ++i) array->get_Element(i, &value), text += (i ? " " : "") + std::to_string(value);
    return text;
}

// A raster whose bands are centred at these wavelengths.
ComPtr<IRasterBandCollection> bandsAt(std::initializer_list<double> centres) {
    // Each band spans 30 to either side of its centre: 480 becomes 450 to 510. The index advances
    // in the second call only, so both limits land on the same band.
    const auto dataset = makeDataset({.bands = int32_t(centres.size())});
    int32_t band = 0;
    for (const double centre : centres) {
        query<IRasterKeyProperties>(dataset)->SetBandProperty(L"WavelengthMin"_bstr, band, Variant(centre - 30));
        query<IRasterKeyProperties>(dataset)->SetBandProperty(L"WavelengthMax"_bstr, band++, Variant(centre + 30));
    }
    return query<IRasterBandCollection>(dataset);
}
}

// Requests are matched by distance to the band centres, not by whether they fall inside a band.
// 560 lies within the band from 520 to 580, yet a tolerance of 5 misses its centre at 550, while a
// tolerance of 10 just reaches it, so the limit is inclusive.
TEST(Properties, BandsByWavelength) {
    const auto bands = bandsAt({480, 550, 660, 810});
    // Action 0 falls back to the nearest band and action 1 fails. For 600 the distances are 50 to
    // the centre at 550 and 60 to the one at 660, both beyond 45, so action 0 picks band 1; for
    // 900 it picks band 3 at 810.
    const struct {
        std::initializer_list<double> request;
        double tolerance;
        int32_t action;
        HRESULT result;
        const char* indexes;
    } cases[] = {{{600, 900}, 45, 0, S_OK, "1 3"},
                 {{600, 900}, 45, 1, HRESULT(0x8004825C), ""},
                 {{560}, 10, 1, S_OK, "1"},
                 {{560}, 5, 1, HRESULT(0x8004825C), ""},
                 {{560}, 5, 0, S_OK, "1"}};
    for (const auto& c : cases) {
        ComPtr<ILongArray> indexes;
        // A request comes as names, as wavelengths or as a keyword, in the second, third and
        // fourth arguments; the ones not used are null.
        EXPECT_EQ(ComputeBandIndexes(bands.get(), nullptr, numbers(c.request).get(), nullptr, c.tolerance, norvMissingBandAction(c.action),
                                     nullptr, &indexes),
                  c.result);
        EXPECT_EQ(show(indexes.get()), c.indexes);
    }
    ComPtr<ILongArray> natural, none;
    // The keyword expands to red, green and blue in that order, which are the bands at 660, 550
    // and 480.
    EXPECT_EQ(ComputeBandIndexes(bands.get(), nullptr, nullptr, L"naturalcolor", 5, norvMissingBandAction(0), nullptr, &natural), S_OK);
    EXPECT_EQ(show(natural.get()), "2 1 0");
    // S_FALSE also passes SUCCEEDED, so the exact code is what tells this keyword from one that
    // gave indexes.
    EXPECT_EQ(ComputeBandIndexes(bands.get(), nullptr, nullptr, L"Vector-UV", 5, norvMissingBandAction(0), nullptr, &none), S_FALSE);
    int32_t red, green, blue;
    EXPECT_EQ(ComputeRGBBandIndices(bands.get(), &red, &green, &blue), S_OK);
    // Packs the three indexes into one number: red 2, green 1 and blue 0 give 210.
    EXPECT_EQ(red * 100 + green * 10 + blue, 210);
    // The test sets no wavelengths on these four bands. The call fails but still fills in the
    // indexes 0, 1 and 2, which pack to 12.
    EXPECT_EQ(ComputeRGBBandIndices(query<IRasterBandCollection>(makeDataset({.bands = 4})).get(), &red, &green, &blue), E_FAIL);
    EXPECT_EQ(red * 100 + green * 10 + blue, 12);
}

// Names match regardless of case, and the result follows the order of the request, not that of the
// bands.
TEST(Properties, BandsByName) {
    const auto dataset = makeDataset({.bands = 3});
    int32_t band = 0;
    for (const wchar_t* name : {L"Red", L"Green", L"Blue"})
        query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, band++, Variant(name));
    // The blank name is skipped and not reported as missing, so three entries give two indexes: 2
    // for blue and 0 for red.
    const auto request = texts({L"blue", L"  ", L"red"});
    ComPtr<ILongArray> indexes;
    ASSERT_EQ(ComputeBandIndexes(query<IRasterBandCollection>(dataset).get(), request.get(), nullptr, nullptr, 45, norvMissingBandAction(0),
                                 nullptr, &indexes),
              S_OK);
    EXPECT_EQ(show(indexes.get()), "2 0");
    ComPtr<ILongArray> missing;
    // One unmatched name fails the whole request under action 1, although Red exists. The code
    // differs from the one for a missing wavelength.
    EXPECT_EQ(ComputeBandIndexes(query<IRasterBandCollection>(dataset).get(), texts({L"Red", L"NearInfrared"}).get(), nullptr, nullptr, 45,
                                 norvMissingBandAction(1), nullptr, &missing),
              HRESULT(0x8004825A));
}

// A process reads them once, when the first one is requested.
struct RasterTypes : testing::Test {
    // Runs once, before the first test of the suite. It writes the definition files, sets the
    // variable that locates them and makes one request so that they are read; the tests then work
    // from what was loaded.
    static void SetUpTestSuite() {
        const TemporaryFolder installation;
        const std::filesystem::path types = installation / "Resources/Raster/Types";
        std::filesystem::create_directories(types);
        // The stream is a temporary that closes at the end of the statement, so the text is on
        // disk before the definitions are requested. A named stream still open at that point could
        // leave the file incomplete.
        std::ofstream(types / "Comet 2.json") << R"({"BandDefinitionKeyword": "Comet", "Aliases": ["C2"],
            "BandProperties": [{"DatasetTag": "Pan", "BandName": "Panchromatic", "WavelengthMin": 450.0},
                               {"DatasetTag": "MS"}, {"DatasetTag": "ms-1"}]})";
        // Two of these files repeat the keyword of "Comet 2.json" and one uses that file's name as
        // its keyword. Lookups therefore meet duplicates, and each of these files lists just one
        // band.
        const std::pair<const char*, const char*> pans[] = {
            {"Comet 1 Pan.json", "Comet"}, {"Comet 2 Pan.json", "Comet 2"}, {"Comet 3 Pan.json", "Comet"}};
        for (const auto& [file, keyword] : pans)
            std::ofstream(types / file) << R"({"BandProperties": [{"DatasetTag": "Pan"}], "BandDefinitionKeyword": ")" << keyword << "\"}";
        // Has to come before the first request, because a later change would no longer be seen.
        // The last argument replaces a value that is already set.
        setenv("NORV_INSTALL", installation.path().c_str(), 1);
        ComPtr<IStringArray> keywords;
        // Called for its side effect of loading the files. The second output is optional and may
        // be null.
        EXPECT_EQ(GetBandDefinitionKeywords(&keywords, nullptr), S_OK);
        // Removed once the files are read, so the variable doesn't leak into later tests.
        unsetenv("NORV_INSTALL");
    }
};

TEST_F(RasterTypes, BandDefinitions) {
    ComPtr<IArray> bands;
    // The built-in keyword, the keyword from a file, the file's name and an alias all lead to a
    // definition. The count of 2 for the last three shows that the one-band Pan files don't win
    // over "Comet 2.json".
    const std::pair<const wchar_t*, int32_t> cases[] = {{L"naturalcolor", 3}, {L"Comet", 2}, {L"Comet 2", 2}, {L"C2", 2}};
    for (const auto& [keyword, expected] : cases) {
        int32_t count = 0;
        ASSERT_EQ(GetBandDefinition(keyword, &bands), S_OK) << String(keyword).ToUtf8();
        bands->get_Count(&count);
        EXPECT_EQ(count, expected) << String(keyword).ToUtf8();
    }
    // An unknown keyword is an invalid argument here, whereas the lookup of band properties at the
    // end of this test answers E_FAIL.
    EXPECT_EQ(GetBandDefinition(L"none of them", &bands), E_INVALIDARG);
    ComPtr<IStringArray> keywords, names;
    ASSERT_EQ(GetBandDefinitionKeywords(&keywords, &names), S_OK);
    BString first, name;
    // The positions are part of the check: a keyword added ahead of Comet would move it away from
    // index 5.
    keywords->get_Element(0, &first);
    keywords->get_Element(5, &name);
    EXPECT_EQ(String(first), L"NaturalColor");
    EXPECT_EQ(String(name), L"Comet");

    ComPtr<IStringArray> wellKnown, ofDataset;
    int32_t count = 0;
    // Without a dataset the call lists the well-known band names instead of those of a raster.
    ASSERT_EQ(GetBandNames(nullptr, &wellKnown), S_OK);
    wellKnown->get_Count(&count);
    EXPECT_EQ(count, 22);
    // No band names are set on this dataset, so they are generated, counting from one: index 1 is
    // "Band_2".
    ASSERT_EQ(GetBandNames(makeDataset({.bands = 2}).get(), &ofDataset), S_OK);
    ofDataset->get_Element(1, &name);
    EXPECT_EQ(String(name), L"Band_2");

    ComPtr<IPropertySet> pan;
    Variant value;
    // The 450.0 is written only in "Comet 2.json", whose keyword is "Comet", so "Comet 2" here
    // agrees with the file's name. The band name matches despite its lower case.
    ASSERT_EQ(GetRasterTypeBandProperties(L"Comet 2", L"panchromatic", &pan), S_OK);
    EXPECT_EQ(pan->GetProperty(L"WavelengthMin"_bstr, &value), S_OK);
    EXPECT_EQ(value, Variant(450.0));
    EXPECT_EQ(GetRasterTypeBandProperties(L"none of them", L"Panchromatic", &pan), E_FAIL);
}

// Both rows add up to 1, for instance 0.166 + 0.167 + 0.167 + 0.5. Only the first four elements
// are compared; the length of the array isn't checked.
TEST_F(RasterTypes, PansharpeningWeights) {
    const struct {
        const wchar_t* sensor;
        std::vector<double> weights;
    } cases[] = {{L"ultracam", {0.326, 0.645, 0.029, 0}}, {L"UNKNOWN", {0.166, 0.167, 0.167, 0.5}}};
    for (const auto& c : cases) {
        ComPtr<IDoubleArray> weights;
        ASSERT_EQ(GetMsToPanWeights(c.sensor, norvPansharpeningType(4), &weights), S_OK);
        for (int32_t i = 0; i < 4; ++i) {
            // Starts at a value that no row expects, so an element that is never written fails the
            // comparison.
            double weight = -1;
            weights->get_Element(i, &weight);
            EXPECT_DOUBLE_EQ(weight, c.weights[size_t(i)]);
        }
    }
    ComPtr<IDoubleArray> none;
    // The same sensor succeeds with type 4 above, so it is the type that is refused.
    EXPECT_EQ(GetMsToPanWeights(L"ultracam", norvPansharpeningType(3), &none), E_INVALIDARG);
}

// The helper records a raster's properties when it is constructed and writes them back when its
// scope ends. The bare blocks matter: each state is compared only after the closing brace has
// destroyed the helper.
TEST(Properties, RastersGetTheirPropertiesBack) {
    const auto raster = makeRaster({.columns = 6, .rows = 4, .wkid = 32633});
    const auto properties = query<IRasterProps>(raster);
    const auto change = [&] {
        properties->put_Width(3);
        properties->put_Height(2);
        properties->put_PixelType(rstPixelF32);
    };
    // Reads size and pixel type into one text such as "6x4" followed by the type's number, so that
    // a single comparison covers all three.
    const auto state = [&] {
        int32_t width, height;
        rstPixelType type;
        properties->get_Width(&width);
        properties->get_Height(&height);
        properties->get_PixelType(&type);
        return std::to_string(width) + "x" + std::to_string(height) + " " + std::to_string(int(type));
    };
    const std::string before = state();
    {
        RasterPropertyHelper saved(raster.get(), saveRasterAll);
        change();
        // Clears the thread's COM error object, so the helper's destructor starts with no error
        // pending.
        SetErrorInfo(0, nullptr);
    }
    EXPECT_EQ(state(), before);
    {
        // This option covers the size but not the pixel type, so the raster returns to 6 by 4 and
        // stays F32.
        RasterPropertyHelper saved(raster.get(), saveRasterGrid);
        change();
    }
    EXPECT_EQ(state(), "6x4 " + std::to_string(int(rstPixelF32)));

    // Declared outside the block, so it is still alive when the helper that was given its pointer
    // is destroyed.
    const auto second = makeRaster();
    {
        // Assigning another raster drops the recorded values without writing them back, so the
        // first raster keeps its 3 by 2 size.
        RasterPropertyHelper saved(raster.get(), saveRasterAll);
        change();
        saved = second.get();  // discards the first
    }
    EXPECT_EQ(state(), "3x2 " + std::to_string(int(rstPixelF32)));
}

TEST(Properties, SetsMerge) {
    // Prefix and suffix are joined to the name with dots. The text to remove is matched regardless
    // of case and more than once: taking "band" out of BandBandName leaves Name.
    const struct { const wchar_t *name, *prefix, *suffix, *remove, *expected;
    } cases[] = {{L"Min", L"Band1", nullptr, nullptr, L"Band1.Min"},
                 {L"Min", L"Band1", L"x", nullptr, L"Band1.Min.x"},
                 {L"BandBandName", nullptr, nullptr, L"band", L"Name"}};
    for (const auto& c : cases) {
        const auto source = createObject<IPropertySet>(CLSID_PropertySet), target = createObject<IPropertySet>(CLSID_PropertySet);
        source->SetProperty(BString(c.name), Variant(5));
        ASSERT_EQ(MergePropertySets(source.get(), target.get(), _norvPropertySetMergeOptions(0), c.prefix, c.suffix, c.remove), S_OK);
        Variant value;
        EXPECT_EQ(target->GetProperty(BString(c.expected), &value), S_OK) << String(c.expected).ToUtf8();
        // The integer has to arrive as an integer and not as text or a double; the value itself
        // isn't compared.
        EXPECT_EQ(value.vt, VT_I4) << String(c.expected).ToUtf8();
    }
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(L"a"_bstr, Variant(L"TRUE"));
    set->SetProperty(L"b"_bstr, Variant(L"yes"));
    const auto names = texts({L"b", L"c"});
    const auto values = createObject<IVariantArray>(CLSID_VariantArray);
    values->Add(Variant(L"old"));
    // Two names face one value here, and there is no output either. The value added next makes the
    // two arrays equal in length, as the loop needs.
    EXPECT_EQ(RasterUtil::ToPropertySet(names.get(), values.get(), nullptr), E_INVALIDARG);
    values->Add(Variant(3));
    // The first pair fixes the element type, which lets the second one be written as bare braces.
    for (const auto& [overwrites, expected] : {std::pair(false, L"old"), {true, L"yes"}}) {
        // A fresh target for each pass, since the copy changes it and would otherwise affect the
        // next pass.
        ComPtr<IPropertySet> target;
        ASSERT_EQ(RasterUtil::ToPropertySet(names.get(), values.get(), &target), S_OK);
        // Spaces around the listed names are ignored, and names the source lacks are skipped, so c
        // keeps its 3. The flag matters only for b, which both sets hold; a is new to the target
        // and is copied either way.
        ASSERT_EQ(CopyProperties(set.get(), target.get(), L"a, b,none,c", overwrites), S_OK);
        Variant a, b, c;
        target->GetProperty(L"a"_bstr, &a);
        target->GetProperty(L"b"_bstr, &b);
        target->GetProperty(L"c"_bstr, &c);
        EXPECT_EQ(a, Variant(L"TRUE"));
        EXPECT_EQ(b, Variant(expected));
        EXPECT_EQ(c, Variant(3));
    }
    // The text "TRUE" counts as enabled, but "yes" does not.
    EXPECT_TRUE(IsPropEnabled(set.get(), L"a"));
    EXPECT_FALSE(IsPropEnabled(set.get(), L"b"));
}

TEST(Properties, KeyPropertiesCopyAndConvert) {
    const auto source = makeDataset(), target = makeDataset();
    const auto from = query<IRasterKeyProperties>(source), to = query<IRasterKeyProperties>(target);
    from->SetProperty(L"CloudCover"_bstr, Variant(0.25));
    from->SetProperty(L"SensorName"_bstr, Variant(L"new"));
    to->SetProperty(L"SensorName"_bstr, Variant(L"old"));
    // With these arguments the copy only fills gaps: CloudCover is new to the target and arrives,
    // while the SensorName already there stays "old".
    ASSERT_EQ(RasterKeyPropertiesHelper::CopyProperties(from.get(), to.get(), 1, VARIANT_TRUE), S_OK);
    Variant cover, sensor;
    ASSERT_EQ(to->GetProperty(L"CloudCover"_bstr, &cover), S_OK);
    EXPECT_EQ(cover.dblVal, 0.25);
    ASSERT_EQ(to->GetProperty(L"SensorName"_bstr, &sensor), S_OK);
    EXPECT_EQ(sensor.Text(), L"old");

    String text;
    // Doubles are written with a fixed number of decimals, trailing zeros included, so stored
    // texts compare equal only in that form.
    EXPECT_EQ(RasterKeyPropertiesHelper::ConvertKeyProperty(L"a", Variant(0.5), text), S_OK);
    EXPECT_EQ(text, L"0.500000000000000000");
    // An object has no text form and is refused. The cast selects the interface pointer that the
    // Variant is built from.
    EXPECT_EQ(RasterKeyPropertiesHelper::ConvertKeyProperty(L"a", Variant(static_cast<IUnknown*>(source.get())), text), E_INVALIDARG);
}

// Cyclic structures must not send the functions into endless recursion; the calls here have to
// return at all, with the codes given.
TEST(Properties, ObjectsInsideThemselves) {
    const auto function = create<IRasterFunction>(CLSID_IdentityFunction);
    const auto arguments = create<IRasterFunctionArguments>(CLSID_RasterFunctionArguments);
    arguments->PutValue(L"Raster"_bstr, Variant(makeDataset()));
    ASSERT_EQ(function->Bind(arguments.get()), S_OK);
    // Closes the circle after binding: the function holds the arguments, and they now hold the
    // function.
    arguments->PutValue(L"Previous"_bstr, Variant(function));
    Variant value;
    EXPECT_EQ(need<IRasterKeyProperties>(function)->GetProperty(L"CloudCover"_bstr, &value), S_FALSE);
    // Breaks the circle. Otherwise the reference counts would never reach zero and the objects
    // would leak; the self-reference of the set below is removed for the same reason.
    arguments->RemoveAll();

    const auto set = create<IPropertySet>(CLSID_PropertySet);
    ComPtr<IUnknown> converted;
    set->SetProperty(L"self"_bstr, Variant(set));
    EXPECT_EQ(ConvertFunctionArgument(set.get(), 0, &converted), S_OK);
    set->RemoveProperty(L"self"_bstr);
}

TEST(Properties, QueriesCombine) {
    // An empty side yields the other one unchanged. Clauses that differ only in case collapse into
    // the second, and all others are bracketed before AND, so that an OR inside one of them keeps
    // its meaning.
    const struct { const wchar_t *first, *second, *expected;
    } cases[] = {{L"", L"B = 2", L"B = 2"},
                 {L"a = 1", L"A = 1", L"A = 1"},
                 {L"a = 1", L"", L"a = 1"},
                 {L"a = 1", L"b = 2", L"( a = 1 ) AND ( b = 2 )"}};
    for (const auto& c : cases) EXPECT_EQ(String(CombineQueryExpression(BString(c.first), BString(c.second))), c.expected);

    const auto filter = [](const wchar_t* fields, const wchar_t* where) {
        const auto result = createObject<IQueryFilter>(CLSID_QueryFilter);
        result->put_SubFields(BString(fields));
        result->put_WhereClause(BString(where));
        return result;
    };
    ComPtr<IQueryFilter> combined;
    // The field lists are united regardless of case, keeping the first spelling: oid is dropped in
    // favour of OID, and Shape is appended.
    ASSERT_EQ(CombineQueryFilters(filter(L"Name,OID", L"x > 1").get(), filter(L"oid,Shape", L"x > 1").get(), &combined), S_OK);
    BString fields, where;
    combined->get_SubFields(&fields);
    combined->get_WhereClause(&where);
    EXPECT_EQ(String(fields), L"Name,OID,Shape");
    // Unlike the expressions above, equal clauses of two filters are not collapsed.
    EXPECT_EQ(String(where), L"( x > 1 ) AND ( x > 1 )");

    // This filter has a spatial relationship but is given no geometry. The other one asks for all
    // fields with no clause, so the refusal comes from this side.
    const auto spatial = createObject<ISpatialFilter>(CLSID_SpatialFilter);
    spatial->put_SpatialRelationship(3);
    ComPtr<IQueryFilter> impossible;
    EXPECT_EQ(CombineQueryFilters(query<IQueryFilter>(spatial).get(), filter(L"*", L"").get(), &impossible), E_INVALIDARG);
}

// Filters made of others select the same rows.
TEST(Properties, QueriesBecomeOthers) {
    // Acts as its own enumerator and yields the ids 1 and 2, then S_FALSE. The position lives in
    // the object and is never reset, so a second walk over the same instance would find nothing.
    struct Selection : ComObject<Selection, ISelectionSet, IEnumObjectId> {
        int64_t id = 0;
        HRESULT get_IDs(IEnumObjectId** ids) override { return ComPtr<IEnumObjectId>(this).copyTo(ids); }
        HRESULT Next(int64_t* next) override { return ++id < 3 ? answer(id, next) : S_FALSE; }
    };
    const auto table = makeTable(memoryWorkspace().get(), L"selected", {{L"A", norvFieldInteger}}, {{5}, {6}, {7}});
    // The count starts at -1, which can't be mistaken for a number of rows.
    const auto selected = [&](IQueryFilter* filter) {
        int64_t count = -1;
        check(table->RowCount(filter, &count));
        return count;
    };
    ComPtr<IQueryFilter> ofSelection;
    ASSERT_EQ(GetSelectionSetQueryFilter(makeObject<Selection>().get(), &ofSelection), S_OK);
    EXPECT_EQ(selected(ofSelection.get()), 2);
    // The ids 1 and 2 stand for the rows with 5 and 6, so this clause leaves one row. A result of
    // 2 would mean that the selection had been lost.
    ofSelection->put_WhereClause(L"A > 5"_bstr);
    ComPtr<ISpatialFilter> spatial, copy, empty;
    ASSERT_EQ(CreateSpatialFilter(ofSelection.get(), &spatial), S_OK);
    EXPECT_EQ(selected(spatial.get()), 1);
    // A filter that is already spatial is still copied into a new object, so changing the copy
    // leaves the source alone.
    ASSERT_EQ(CreateSpatialFilter(spatial.get(), &copy), S_OK);
    EXPECT_NE(copy.get(), spatial.get());
    EXPECT_EQ(selected(copy.get()), 1);
    // A null filter becomes one without conditions, which selects all three rows.
    ASSERT_EQ(CreateSpatialFilter(nullptr, &empty), S_OK);
    EXPECT_EQ(selected(empty.get()), 3);
}

// Each number is turned into its text and back, so a name that is missing or shared by two values
// shows up as a mismatch.
TEST(Properties, EnumerationNames) {
    for (int32_t type = 0; type <= 14; ++type)
        EXPECT_EQ(ConvertXMLStringToPixelType(String(ConvertPixelTypeToXMLString(rstPixelType(type)))), type);
    EXPECT_EQ(ConvertXMLStringToPixelType(L"none"), -1);
    for (int32_t type = 0; type <= 10; ++type)
        EXPECT_EQ(ConvertXMLStringToResamplingType(String(ConvertResamplingTypeToXMLString(rstResamplingTypes(type)))), type);
    // Only the listed values are checked; the gaps between them are left out.
    for (const int32_t type : {0, 2, 3, 4, 7, 8})
        EXPECT_EQ(ConvertXMLStringToDataType(String(ConvertDataTypeToXMLString(norvRasterDataType(type)))), type);
    for (const auto& [name, operation] : {std::pair(L"time", 3), {L"**", 5}, {L"%", 6}, {L"", 1}})
        EXPECT_EQ(StringToRasterArithmeticOperation(name), operation) << String(name).ToUtf8();
    EXPECT_EQ(StringToArgStatisticsType(L"medianDimension"), 7);
}

}
