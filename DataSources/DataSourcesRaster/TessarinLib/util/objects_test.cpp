/*
 * Checks that objects come back unchanged after being packed into variants, streams, XML files and
 * compressed buffers, and that JSON text turns into the expected raster objects. The helpers build
 * small inputs: a blob from bytes, an array from JSON text, a property set with one entry. A
 * typical test writes an object, rewinds or reopens the storage, reads it back and compares.
 * Failure cases follow in the same tests and look at what the failed call leaves behind: outputs,
 * variants and folders. Tests that touch the disk work inside their own TemporaryFolder.
 */
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "com/safeArray.h"
#include "util/JsonObjects.h"
#include "util/JsonReader.h"
#include "util/ObjectDigests.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
// The length comes from the string and not from a terminator, so zero bytes inside it are imported
// too. It is passed as int32_t, which limits the input to 2 GB.
ComPtr<IMemoryBlobStream> makeBlob(const std::string& bytes) {
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    blob->ImportMemory(bytes.data(), int32_t(bytes.size()));
    return blob;
}

// The text is wrapped as the member "a" of an object, so "[1, 2]" is parsed as {"a": [1, 2]} and
// then fetched by that name. A malformed text is reported by EXPECT_TRUE, which does not stop the
// test.
ComPtr<IJSONArray> parseArray(const char* text) {
    const JSON json("{\"a\": " + std::string(text) + "}");
    ComPtr<IJSONArray> array;
    EXPECT_TRUE(json.isValid());
    json.get()->GetArray(L"a"_bstr, &array, nullptr);
    return array;
}

ComPtr<IPropertySet> makeSet(const wchar_t* name, const Variant& value) {
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(BString(name), value);
    return set;
}
}

TEST(Objects, DigestsFollowTheContent) {
    const struct {
        std::string bytes;
        const wchar_t* digest;
    } cases[] = {{"", L"d41d8cd98f00b204e9800998ecf8427e"}, {std::string(64, 'a'), L"014842d480b571495a4a0363793f7367"}};
    // The expected digests are fixed texts, so a different algorithm fails here even if it is
    // consistent with itself. The property sets below are only compared with each other: two
    // separate objects with equal content must agree, and a changed value must show.
    for (const auto& [bytes, expected] : cases) {
        BString digest;
        ASSERT_EQ(RasterUtil::GetDigest(makeBlob(bytes).get(), &digest), S_OK);
        EXPECT_EQ(String(digest), expected);
    }
    BString first, second, other;
    RasterUtil::GetDigest(makeSet(L"a", Variant(1)).get(), &first);
    RasterUtil::GetDigest(makeSet(L"a", Variant(1)).get(), &second);
    RasterUtil::GetDigest(makeSet(L"a", Variant(2)).get(), &other);
    EXPECT_EQ(String(first), String(second));
    EXPECT_NE(String(first), String(other));
}

TEST(Objects, PackInBytesAndFiles) {
    const TemporaryFolder folder;
    const String path = String((folder / "object").c_str());
    // One pass has no file path and one has a path. UnpackObject receives only the variant, so
    // whatever it needs to find the object again must be in there. The casts give both list
    // elements the same type.
    for (const wchar_t* filePath : {static_cast<const wchar_t*>(L""), static_cast<const wchar_t*>(path)}) {
        Variant packed;
        ASSERT_EQ(PackObject(makeSet(L"name", Variant(L"value")).get(), filePath, packed), S_OK);
        ComPtr<IUnknown> object;
        ASSERT_EQ(UnpackObject(packed, &object), S_OK);
        Variant value;
        ASSERT_EQ(query<IPropertySet>(object)->GetProperty(L"name"_bstr, &value), S_OK);
        EXPECT_EQ(value.Text(), L"value");
    }
    ComPtr<IMemoryBlobStream> blob;
    ComPtr<IUnknown> fromBlob, fromXml, none;
    const auto set = makeSet(L"name", Variant(L"value"));
    ASSERT_EQ(PackObject(set.get(), &blob), S_OK);
    // Packing leaves the stream position behind the written bytes, so it is moved back to the
    // start before reading.
    check(blob->Seek(0, 0, nullptr));
    ASSERT_EQ(UnpackObject(blob.get(), &fromBlob), S_OK);
    EXPECT_TRUE(areEqual(fromBlob, set));
    ASSERT_EQ(SaveAsXmlFile(set.get(), L"Set", path), S_OK);
    // Reads the whole file through stream buffer iterators, which keep white space. The stream is
    // declared after the folder and is therefore closed before the folder goes away.
    std::ifstream file(folder / "object");
    ASSERT_EQ(DeserializeObject(String(std::string(std::istreambuf_iterator<char>(file), {}).c_str()), &fromXml), S_OK);
    EXPECT_TRUE(areEqual(fromXml, set));
    // A number is neither packed bytes nor a path, so it is refused as an argument.
    EXPECT_EQ(UnpackObject(Variant(4), &none), E_INVALIDARG);
    // This overload replaces the variant in place. A variant without an object has nothing to
    // pack, which counts as success and leaves the text alone.
    Variant text(L"plain");
    EXPECT_EQ(PackObject(&text), S_OK);
    EXPECT_EQ(text.Text(), L"plain");
    Variant dataset(makeDataset());  // cannot be serialized
    EXPECT_TRUE(FAILED(PackObject(&dataset)));
    // A failed call must not cost the caller the object: the variant still holds it.
    EXPECT_TRUE(dataset.Object());
}

TEST(Objects, CompressedBuffersComeBackWhole) {
    const auto compressor = createObject<IZlibCompression>(CLSID_ZlibCompression);
    const std::string content(100000, 'x');
    Variant packed;
    ASSERT_EQ(CompressBuffer(makeBlob(content).get(), compressor.get(), &packed), S_OK);
    // 100000 equal bytes must shrink to fewer than 1000, which shows that the buffer is really
    // compressed and not just copied.
    ASSERT_LT(packed.parray->count, 1000u);
    ComPtr<IMemoryBlobStream> blob;
    ASSERT_EQ(UncompressBuffer(packed, compressor.get(), &blob), S_OK);
    BString before, after;
    RasterUtil::GetDigest(makeBlob(content).get(), &before);
    RasterUtil::GetDigest(blob.get(), &after);
    EXPECT_EQ(String(before), String(after));

    auto* bytes = static_cast<unsigned char*>(packed.parray->data);
    // Each pass spoils one byte and restores it afterwards, so the failure printed with i belongs
    // to that byte alone.
    for (int i = 0; i < 8; ++i) {  // a stored length that does not match the data
        const auto saved = bytes[i];
        bytes[i] = 0x7F;
        ComPtr<IMemoryBlobStream> broken;
        EXPECT_TRUE(FAILED(UncompressBuffer(packed, compressor.get(), &broken))) << i;
        bytes[i] = saved;
    }
}

TEST(Objects, RastersInStreams) {
    const TemporaryFolder folder;
    const auto path = folder / "scene.tif";
    const auto dataset = makeFile(path, {.columns = 7, .rows = 5, .bands = 3, .left = 100, .bottom = 200, .cellSize = 2, .wkid = 32633});
    const auto stream = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto raster = fullRaster(dataset.get());
    ASSERT_EQ(SaveRaster(stream.get(), raster.get(), 0), S_OK);
    // Saving and loading share one stream position, so the stream has to go back to its start in
    // between.
    const auto rewind = [&] { stream->Seek(0, 0, nullptr); };

    rewind();
    ComPtr<IRaster> loaded;
    ASSERT_EQ(LoadRaster(stream.get(), &loaded), S_OK);
    EXPECT_EQ(pixels(loaded.get()), pixels(raster.get()));
    ComPtr<IEnvelope> extent;
    query<IRasterProps>(loaded)->get_Extent(&extent);
    // The extent follows from the file: 7 columns of 2 reach from 100 to 114, and 5 rows of 2 from
    // 200 to 210.
    EXPECT_EQ(extentText(extent.get()), "100 200 114 210");

    const auto away = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto lost = folder / "lost.tif";
    // The dataset is a temporary that ends with this statement, so the test no longer holds the
    // file when it is removed. Loading then has to fail without handing out a raster.
    ASSERT_EQ(SaveRaster(away.get(), fullRaster(makeFile(lost).get()).get(), 0), S_OK);
    std::filesystem::remove(lost);
    away->Seek(0, 0, nullptr);
    ComPtr<IRaster> none;
    EXPECT_NE(LoadRaster(away.get(), &none), S_OK);
    EXPECT_FALSE(none);
}

TEST(Objects, TransformsInFiles) {
    const TemporaryFolder folder;
    const String path = String((folder / "xform.xml").c_str());
    ComPtr<IGeodataXform> xform, loaded;
    ASSERT_EQ(
        ToGeodataXForm(
            parseArray(
                R"([{"geodataTransform": "Polynomial", "geodataTransformArguments": {"polynomialOrder": 1, "coeffx": [100, 2, 0], "coeffy": [500, 0, -2]}}])")
                .get(),
            &xform),
        S_OK);
    ASSERT_EQ(SerializeXform(path, L"Xform", xform.get()), S_OK);
    ASSERT_EQ(DeserializeXform(path, &loaded), S_OK);
    // Runs the same point through the original and the reloaded transform. With the coefficients
    // as constant, x and y terms, (3, -4) gives x = 100 + 2 * 3 = 106 and y = 500 - 2 * -4 = 508.
    // Input and output are the same memory, so the point is changed in place.
    for (const auto& one : {xform, loaded}) {
        WKSPoint point{3, -4};
        ASSERT_EQ(query<ITransformation>(one)->TransformPointsFF(norvTransformForward, 1, &point.x, &point.x), S_OK);
        EXPECT_DOUBLE_EQ(point.x, 106);
        EXPECT_DOUBLE_EQ(point.y, 508);
    }
    // The parent folder does not exist, so writing fails. The single remaining entry is xform.xml,
    // which means that the failed call created neither the folder nor a leftover file.
    const std::filesystem::path missing = folder / "none" / "xform.xml";
    EXPECT_TRUE(FAILED(SerializeXform(String(missing.c_str()), L"Xform", xform.get())));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

TEST(Json, Members) {
    JSON json(std::string_view(
        R"({"text": "  abc\t", "blank": "   ", "comma": "1,5", "number": 2.5, "count": 7, "list": [1, 2, 3], "yes": true})"));
    ASSERT_TRUE(json.isValid());
    EXPECT_EQ(json.getString(L"text", L""), L"abc");
    // A blank member is trimmed to an empty string but still counts as present, so the default "x"
    // is not used. A text that is no number does give the default, as getInt shows below.
    EXPECT_EQ(json.getString(L"blank", L"x"), L"");
    EXPECT_EQ(json.getDouble(L"comma", 0), 1.5);
    EXPECT_EQ(json.getDouble(L"number", 0), 2.5);
    EXPECT_EQ(json.getInt(L"count", 0), 7);
    EXPECT_EQ(json.getInt(L"text", -3), -3);
    EXPECT_TRUE(json.getBool(L"yes", false));
    std::vector<double> values{9};
    // The last argument is the index where the list starts. The vector holds one value, so index 1
    // is filled with 0 and the list follows from index 2. A missing list leaves the vector as it
    // is, even with another start index.
    json.getDoubleList(L"list", values, 2);
    EXPECT_EQ(values, (std::vector<double>{9, 0, 1, 2, 3}));
    json.getDoubleList(L"none", values, 4);
    EXPECT_EQ(values.size(), 5u);
    JSON broken(std::string_view("{\"a\": 1"));
    EXPECT_FALSE(broken.isValid());
    // Nothing is read from a text that failed to parse: the default 4 comes back, although the 1
    // stands before the missing brace.
    EXPECT_EQ(broken.getInt(L"a", 4), 4);
}

TEST(Json, RasterObjects) {
    ComPtr<IRasterColormap> colormap;
    ASSERT_EQ(ToRasterColormap(parseArray("[[1, 255, 0, 0], [2, 0, 255, 0]]").get(), &colormap), S_OK);
    EXPECT_EQ(ToRasterColormap(parseArray("[1, 2]").get(), &colormap), E_FAIL);

    ComPtr<IRasterHistogramArray> histograms;
    // Neither entry yields a histogram: one has no counts, the other states two billion and brings
    // one. The call still succeeds and leaves the output null, so callers must check the pointer
    // as well as the result.
    ASSERT_EQ(ToRasterHistogram(
                  parseArray(R"([{"size": 0, "min": 0, "max": 1, "counts": []}, {"size": 2000000000, "min": 0, "max": 1, "counts": [1]}])")
                      .get(),
                  &histograms),
              S_OK);
    EXPECT_FALSE(histograms);

    ComPtr<IArray> objects;
    ComPtr<IRasterStatisticsArray> statistics;
    // An entry needs four numbers. The one with three is skipped without an error, which leaves a
    // count of 1.
    ASSERT_EQ(ToRasterStatistics(parseArray("[[1, 9, 5], [1, 9, 5, 2]]").get(), &objects, &statistics), S_OK);
    int32_t count = 0;
    objects->get_Count(&count);
    EXPECT_EQ(count, 1);

    const auto strings = ToStringArray(parseArray(R"(["a", "", "b"])").get()),
               all = ToStringArrayWithEmptyValues(parseArray(R"(["a", "", "b"])").get());
    strings->get_Count(&count);
    EXPECT_EQ(count, 2);
    all->get_Count(&count);
    EXPECT_EQ(count, 3);

    ComPtr<IGeodataXform> xform;
    EXPECT_EQ(ToGeodataXForm(parseArray(R"([{"geodataTransform": "Polynomial", "geodataTransformArguments": {"polynomialOrder": 4}}])")
                                 .get(),
                             &xform),
              E_FAIL);
    // A latitude of 500 cannot be projected to UTM. The other three points would be enough for a
    // first-order polynomial, so the failure shows that a bad point fails the whole transform and
    // is not dropped.
    for (const auto& [latitude, expected] : {std::pair{"2", S_OK}, {"500", E_FAIL}}) {  // of the last control point
        std::string points;
        for (const auto& [x, y] : {std::pair{"15", "0"}, {"16", "0"}, {"16", "2"}, {"15", latitude}})
            points += (points.empty() ? "" : ", ") + std::string(R"({"spatialReference": {"wkid": 4326}, "x": )") + x + R"(, "y": )" + y
                      + "}";
        const std::string text =
            R"([{"geodataTransform": "Polynomial", "geodataTransformArguments": {"polynomialOrder": 1, "spatialReference": {"wkid": 32633}, "sourcePoints": [)"
            + points + R"(], "targetPoints": [)" + points + "]}}]";
        EXPECT_EQ(ToGeodataXForm(parseArray(text.c_str()).get(), &xform), expected) << latitude;
    }
    ASSERT_EQ(ToGeodataXForm(parseArray(R"([{"geodataTransform": "identity", "geodataTransformArguments": {}}])").get(), &xform), S_OK);
    // The flag is a VARIANT_BOOL, where true is -1, so it is tested for being nonzero and not
    // compared with 1.
    int16_t isIdentity = 0;
    xform->get_IsIdentity(&isIdentity);
    EXPECT_TRUE(isIdentity);
}

}
