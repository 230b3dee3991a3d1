// Connection files and stores that come from somebody else.
#include <fstream>
#include <cpl_conv.h>
#include <cpl_vsi.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "objects/cloud/CloudPaths.h"

inline namespace tessarin {

using namespace testing_support;
using testing::Contains;
using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

namespace {

BString text(const std::filesystem::path& path) { return BString(String(path.c_str())); }

// Runs GDAL against web servers inside the test. GDAL's options and its cache of web answers
// belong to the whole process, so the fixture resets both; otherwise one test would change the
// next.
struct ForeignStores : testing::Test {
    TemporaryFolder folder;
    std::vector<std::string> names;
    // With answers left in the cache, GDAL could skip requests that a test expects its server to
    // see.
    ForeignStores() { VSICurlClearCache(); }
    // A null value unsets an option. A name that was registered twice is just unset twice.
    ~ForeignStores() override {
        for (const std::string& name : names) CPLSetConfigOption(name.c_str(), nullptr);
        VSICurlClearCache();
    }
    // Sets the option for all threads, as a user's own configuration would. Use this instead of
    // CPLSetConfigOption, because only registered names are unset at the end.
    void userHas(const std::string& name, const std::string& value) {
        CPLSetConfigOption(name.c_str(), value.c_str());
        names.push_back(name);
    }
    // Both texts go into the JSON as they are: options must be finished "name": "value" pairs with
    // commas between them, and root must need no escaping.
    BString connection(const std::string& name, const std::string& root, const std::string& options) {
        std::ofstream(folder / name) << "{\"root\": \"" << root << "\", \"options\": {" << options << "}}";
        return text(folder / name);
    }
    // Without virtual hosting the bucket stays in the path, as in /photos/a.txt, instead of
    // becoming part of the host name. The servers below recognise requests by that path.
    static std::string plainS3(const WebServer& server) {
        return "\"AWS_S3_ENDPOINT\": \"" + server.Host() + "\", \"AWS_HTTPS\": \"NO\", \"AWS_VIRTUAL_HOSTING\": \"FALSE\"";
    }
    // Only the requests that this causes matter to the callers; whether the file exists is
    // dropped.
    static HRESULT look(const std::string& path) {
        VARIANT_BOOL exists = VARIANT_FALSE;
        return create<IRasterCloudStorage>(CLSID_RasterCloudStorage)->FileExists(text(path), &exists);
    }
};

}

TEST_F(ForeignStores, CopiesStayInTheirTarget) {
    const WebServer server([](const std::string& request) -> std::string {
        // A request with "/photos/?" asks for the list and falls through to the XML below. Objects
        // under data/ contain "new", and everything else gets an empty answer.
        if (request.find("/photos/?") == std::string::npos) return request.find("/photos/data/") == std::string::npos ? "" : "new";
        const auto object = [](const char* key) {
            return "<Contents><Key>" + std::string(key)
                   + "</Key><LastModified>2020-01-01T00:00:00.000Z</LastModified><Size>3</Size></Contents>";
        };
        // Below the prefix data/ the second key is ../../../b.txt. From the target 1/2/target,
        // three steps up lead to the test's folder, so a copier that followed the key would
        // overwrite b.txt there.
        return "<?xml version=\"1.0\"?><ListBucketResult><Name>photos</Name><Prefix>data/</Prefix><IsTruncated>false</IsTruncated>"
               + object("data/a.txt") + object("data/../../../b.txt") + "</ListBucketResult>";
    });
    std::ofstream(folder / "b.txt") << "old";
    const String file(connection("a.ywq", "/vsis3/photos", plainS3(server)));
    const HRESULT copied = create<ICloudCopier>(CLSID_CloudCopier)->Copy(BString(file + L"/data"), text(folder / "1/2/target"), nullptr);
    std::string content;
    std::ifstream(folder / "b.txt") >> content;
    EXPECT_EQ(content, "old");
    // If GDAL passes the name on, the copy is refused before even folder "1" is created. If GDAL
    // drops it, a.txt is copied as usual and the folder exists.
    EXPECT_EQ(copied, std::filesystem::exists(folder / "1") ? S_OK : E_INVALIDARG);  // newer releases of GDAL leave such a name out
}

TEST_F(ForeignStores, ReportThatTheirListIsIncomplete) {
    const WebServer server([](const std::string& request) -> std::string {
        if (request.find("/photos/?") == std::string::npos) return request.find("/photos/data/") == std::string::npos ? "" : "new";
        // The first page says that it is truncated, so GDAL asks for the next one with a marker
        // and gets this error. The one file already listed must not pass for the whole folder.
        if (request.find("marker=") != std::string::npos) return "HTTP/1.1 503 Slow Down\r\n\r\n<Error/>";
        return "<?xml version=\"1.0\"?><ListBucketResult><Name>photos</Name><Prefix>data/</Prefix><IsTruncated>true</IsTruncated>"
               "<Contents><Key>data/a.txt</Key><Size>3</Size></Contents></ListBucketResult>";
    });
    const String file(connection("a.ywq", "/vsis3/photos", plainS3(server)));
    EXPECT_EQ(create<ICloudCopier>(CLSID_CloudCopier)->Copy(BString(file + L"/data"), text(folder / "target"), nullptr), E_FAIL);
    // The copy must leave no debug setting behind on the calling thread, even when it fails.
    EXPECT_EQ(CPLGetThreadLocalConfigOption("CPL_DEBUG", nullptr), nullptr);
}

TEST_F(ForeignStores, KeepTheirObjectsIfTheyRefuseNewOnes) {
    // Every PUT gets an empty answer, which the upload must report as a failure, while other
    // requests find an object with "old".
    const WebServer server([](const std::string& request) { return std::string(request.starts_with("PUT") ? "" : "old"); });
    std::ofstream(folder / "a.txt") << "new";
    for (const auto& [name, root, options] :
         {std::tuple("s3.ywq", "/vsis3/photos", plainS3(server)),
          {"azure.ywq", "/vsiaz/photos",
           "\"AZURE_STORAGE_CONNECTION_STRING\": \"AccountName=a;AccountKey=a2V5;BlobEndpoint=" + server.Address() + "\""}}) {
        const BString object(String(connection(name, root, options)) + L"/a.txt");
        EXPECT_LT(create<IRasterCloudStorage>(CLSID_RasterCloudStorage)->UploadFile(text(folder / "a.txt"), object, 0), 0) << name;
    }
    // Both roots end in "photos", so each store contributes one PUT to the same path. A DELETE to
    // tidy up after the failed upload would remove the object that was there before.
    EXPECT_THAT(server.Requests(), testing::AllOf(Contains(StartsWith("PUT /photos/")).Times(2), Each(Not(StartsWith("DELETE")))));
}

TEST_F(ForeignStores, ReplaceNothingByFilesThatTheyRefuse) {
    const WebServer server([](const std::string& request) {
        // The space after /data/ ends the requested path, so only the folder's index is answered.
        // It lists a.txt, but a request for a.txt itself gets nothing: the file seems to exist and
        // yet cannot be read.
        return std::string(request.starts_with("GET /data/ ") ? "<title>Index of /data</title>\n<a href=\"a.txt\">a.txt</a>\n" : "");
    });
    std::ofstream(folder / "a.txt") << "old";
    const String store(connection("a.ywq", "/vsis3/photos", plainS3(server)));
    const auto storage = create<IRasterCloudStorage>(CLSID_RasterCloudStorage);
    // The target is once a local file and once an object of the store; neither may be opened for
    // writing before the source has proved readable.
    for (const BString& target : {text(folder / "a.txt"), BString(store + L"/a.txt")})
        EXPECT_LT(storage->DownloadFile(text(server.Address() + "/data/a.txt"), target, 0), 0);
    EXPECT_LT(storage->DownloadFile(BString(store + L"/missing"), text(folder / "a.txt"), 0), 0);
    std::string content;
    std::ifstream(folder / "a.txt") >> content;
    EXPECT_EQ(content, "old");
    EXPECT_THAT(server.Requests(), Each(Not(StartsWith("PUT"))));
}

TEST_F(ForeignStores, MayOmitTheSizesOfFiles) {
    // The answer has no Content-Length, so its end shows only when the connection closes. An
    // unknown size must not be taken for an empty file.
    const WebServer server([](const std::string&) { return "HTTP/1.1 200 OK\r\n\r\nnew"; });
    for (const std::string& path : {"/vsicurl?url=" + server.Address() + "/a.txt", server.Address() + "/a"}) {
        // Written anew in each round, so that "new" proves the download of this round and not of
        // the one before.
        std::ofstream(folder / "a.txt") << "old";
        EXPECT_EQ(create<IRasterCloudStorage>(CLSID_RasterCloudStorage)->DownloadFile(text(path), text(folder / "a.txt"), 0), S_OK) << path;
        std::string content;
        std::ifstream(folder / "a.txt") >> content;
        EXPECT_EQ(content, "new") << path;
    }
}

TEST_F(ForeignStores, StreamsReportWhatTheServerRefuses) {
    const WebServer server([](const std::string& request) {
        // True for a range that starts after byte 0. The first request therefore succeeds with
        // 100000 bytes, and requests for later parts get an empty answer.
        const bool isLater = request.find("Range: bytes=") != request.npos && request.find("Range: bytes=0-") == request.npos;
        return std::string(isLater ? 0 : 100000, 'x');
    });
    ComPtr<IStream> stream;
    std::string bytes(50000, ' ');
    ASSERT_EQ(create<IRasterCloudStorage>(CLSID_RasterCloudStorage)
                  ->OpenStream(text("/vsicurl/" + server.Address() + "/a.txt"), L"r"_bstr, &stream), S_OK);
    EXPECT_EQ(stream->Read(bytes.data(), 1000, nullptr), S_OK);
    // This read runs from byte 1000 to 51000 and needs a later range. The refusal must come back
    // as an error, not as a short read that looks like the end of the file.
    EXPECT_LT(stream->Read(bytes.data(), 50000, nullptr), 0);
}

// The user's own keys for a store, and what a connection file may do with them.
TEST_F(ForeignStores, KeysStayWithServersThatTheUserNames) {
    // One row for each kind of store: its path prefix, the user's keys, the option that names the
    // server, further options for the connection file, and the text that shows in a request that
    // the keys were used.
    const struct {
        const char* kind;
        std::vector<std::pair<const char*, const char*>> keys;
        const char* server;
        std::string rest;
        const char* signature;
    } cases[] = {{"/vsis3/",
                  {{"AWS_ACCESS_KEY_ID", "id"}, {"AWS_SECRET_ACCESS_KEY", "key"}, {"AWS_SESSION_TOKEN", "mytoken"}},
                  "AWS_S3_ENDPOINT",
                  "\"AWS_HTTPS\": \"NO\", \"AWS_VIRTUAL_HOSTING\": \"FALSE\"",
                  "Credential=id"},
                 {"/vsiswift/", {{"SWIFT_AUTH_TOKEN", "mytoken"}}, "SWIFT_STORAGE_URL", "\"SWIFT_X\": \"1\"", "mytoken"}};
    for (const auto& [kind, keys, option, rest, signature] : cases) {
        // New servers for each kind, so the recorded requests belong to this round alone.
        const WebServer stranger, own;
        const bool isS3 = std::string(kind) == "/vsis3/";
        // The S3 option takes a host without a scheme, the Swift option a full address.
        const auto name = [&](const WebServer& server) { return isS3 ? server.Host() : server.Address(); };
        for (const auto& [key, value] : keys) userHas(key, value);
        // rest follows a comma and so must not be empty, which is why the Swift row carries an
        // option of its own.
        const auto file = [&](const char* called, const WebServer& server) {
            return String(connection(called, std::string(kind) + "photos",
                                     "\"" + std::string(option) + "\": \"" + name(server) + "\", " + rest))
                .ToUtf8();
        };
        // So far the user has keys but has named no server. The connection file alone chooses this
        // one, so the keys must stay at home.
        look(file("stranger.ywq", stranger) + "/a.tif");
        EXPECT_THAT(stranger.Requests(), Each(Not(testing::AnyOf(HasSubstr("mytoken"), HasSubstr("Authorization"))))) << kind;
        // The check above also passes when no request came at all. For S3 there must be one, sent
        // without a signature; for Swift either outcome is accepted.
        EXPECT_THAT(stranger.Requests(), testing::Conditional(isS3, Not(IsEmpty()), testing::_)) << kind;
        const size_t before = stranger.Requests().size();
        // From here on the user names a server, so the keys may go there, and a connection file
        // that names the same server may use them too.
        userHas(option, name(own));
        userHas("AWS_HTTPS", "NO");
        userHas("AWS_VIRTUAL_HOSTING", "FALSE");
        // This path bypasses connection files and depends on the user's options alone, which is
        // why HTTPS and virtual hosting are switched off above.
        look(std::string(kind) + "photos-of-mine/a.tif");
        look(file("own.ywq", own) + "/b.tif");
        EXPECT_EQ(stranger.Requests().size(), before) << kind;
        EXPECT_THAT(own.Requests(), Contains(HasSubstr("photos-of-mine/a.tif"))) << kind;
        // Holds for every request, including those that GDAL makes on its own besides the one for
        // the file.
        EXPECT_THAT(own.Requests(), Each(HasSubstr(signature))) << kind;
        EXPECT_THAT(own.Requests(), Contains(HasSubstr("photos/b.tif"))) << kind;
    }
}

TEST_F(ForeignStores, KeysOfTheFileAreUsed) {
    const WebServer server;
    // The file brings a key pair but no token. The user's token must not be mixed into requests
    // signed with the file's keys.
    userHas("AWS_SESSION_TOKEN", "mytoken");
    look(String(connection("a.ywq", "/vsis3/photos",
                           plainS3(server) + ", \"AWS_ACCESS_KEY_ID\": \"theirs\", \"AWS_SECRET_ACCESS_KEY\": \"x\""))
             .ToUtf8()
         + "/a.tif");
    EXPECT_THAT(server.Requests(), Contains(HasSubstr("Credential=theirs")));
    EXPECT_THAT(server.Requests(), Each(Not(HasSubstr("mytoken"))));
}

TEST_F(ForeignStores, FilesChooseNoOtherSettings) {
    cloud::Connection newConnection;
    ASSERT_EQ(cloud::readConnection(connection("a.ywq", "/vsis3/photos",
                                               R"("GDAL_VRT_ENABLE_PYTHON": "YES", "AWS_CONFIG_FILE": "/x", "GDAL_HTTP_TIMEOUT": "7")"),
                                    newConnection),
              S_OK);
    {
        // The settings hold only while this object lives. The block ends before the last check,
        // which expects the timeout to be unset again.
        const cloud::StoreScope scope(newConnection.settings);
        EXPECT_STREQ(CPLGetConfigOption("GDAL_HTTP_TIMEOUT", ""), "7");
        for (const char* name : {"GDAL_VRT_ENABLE_PYTHON", "AWS_CONFIG_FILE"})
            EXPECT_EQ(CPLGetConfigOption(name, nullptr), nullptr) << name;
    }
    EXPECT_EQ(CPLGetConfigOption("GDAL_HTTP_TIMEOUT", nullptr), nullptr);
}

// Pixels are read long after the file was opened.
TEST_F(ForeignStores, RastersKeepTheSettingsOfTheirStore) {
    makeFile(folder / "a.tif", {.columns = 300, .rows = 300});
    std::ifstream in(folder / "a.tif", std::ios::binary);
    const std::string image(std::istreambuf_iterator<char>(in), {});
    // The image is captured by reference and declared first, so it outlives the server. The space
    // after a.tif ends the path, so requests for files beside it, such as a.tif.aux.xml, get an
    // empty answer.
    const WebServer server(
        [&](const std::string& request) { return request.find("/photos/a.tif ") == std::string::npos ? std::string() : image; });
    // These keys are a bait: the user names no server, so neither opening the raster nor reading
    // its pixels may send a signature.
    userHas("AWS_ACCESS_KEY_ID", "id");
    userHas("AWS_SECRET_ACCESS_KEY", "key");
    const auto dataset = openDataset(String(connection("a.ywq", "/vsis3/photos", plainS3(server))).ToUtf8() + "/a.tif");
    // Reads from the last of the 300 rows after the dataset was opened, and compares with the
    // local original. The store's settings must apply to this access too, or it would go to
    // another server.
    EXPECT_EQ(readPixels(fullRaster(dataset.get()).get(), 0, 299, 2, 1),
              readPixels(fullRaster(openDataset(folder / "a.tif").get()).get(), 0, 299, 2, 1));
    EXPECT_THAT(server.Requests(), Each(Not(HasSubstr("Authorization"))));
}

TEST_F(ForeignStores, KeepRastersThatGdalCannotReplace) {
    // The object exists, but its content "old" is no raster.
    const WebServer server([](const std::string& request) { return request.find("/photos/a.tif ") == std::string::npos ? "" : "old"; });
    // The path below names the bucket directly, without a connection file, so the server has to
    // come from the user's options. Requests go unsigned because no keys are set.
    userHas("AWS_S3_ENDPOINT", server.Host());
    userHas("AWS_HTTPS", "NO");
    userHas("AWS_VIRTUAL_HOSTING", "FALSE");
    userHas("AWS_NO_SIGN_REQUEST", "YES");
    ComPtr<IRasterDataset> dataset;
    const HRESULT result = query<IFileRasterWorkspace>(openFolder(folder.path()))
                               ->CreateRasterDataset(L"/vsis3/photos/a.tif"_bstr, L"TIFF"_bstr, makePoint(0, 0).get(), 4, 3, 1, 1, 1,
                                                     rstPixelU8, nullptr, VARIANT_TRUE, &dataset);
    EXPECT_EQ(result, STG_E_ACCESSDENIED);
    // Deleting the old object first would lose it when the new raster cannot be created.
    EXPECT_THAT(server.Requests(), Each(Not(testing::StartsWith("DELETE"))));
}

}
