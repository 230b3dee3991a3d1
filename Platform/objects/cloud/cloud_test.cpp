/*
 * Exercises the storage, connector, lister and path classifier objects through their COM
 * interfaces. The fixture writes a connection file, store.ywq, whose root is the local folder
 * "bucket", so store.ywq/a.txt and bucket/a.txt name the same file. Tests act through one of these
 * names and check the outcome through the other or through the plain file system.
 */
#include <atomic>
#include <cpl_vsi.h>
#include <fstream>
#include <thread>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using std::filesystem::path;

// A file that cannot be opened gives an empty string, so a match with non-empty text also proves
// that the file exists.
std::string contentOf(const path& file) {
    std::ifstream in(file, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(in), {});
}
BString text(const path& file) { return BString(String(file.c_str())); }

// A connection file whose store is a local folder.
struct CloudStore : testing::Test {
    testing_support::TemporaryFolder folder;
    ComPtr<IRasterCloudStorage> storage;
    void SetUp() override {
        // This is a folder in spite of its extension; ListsOneFolder relies on that.
        std::filesystem::create_directories(folder / "bucket/tiles.vrk");
        std::ofstream(folder / "bucket/a.txt") << "old";
        // Streaming a path puts quotation marks around it, which makes it a JSON string here. The
        // temporary stream closes at the end of the statement, so the file is complete before it
        // is used.
        std::ofstream(folder / "store.ywq") << "{\"root\": " << folder / "bucket" << ", \"options\": {\"AWS_HTTPS\": \"NO\"}}";
        ASSERT_EQ(HxCreateInstance(CLSID_RasterCloudStorage, storage), S_OK);
    }
    // A failing call counts as "not there", so a false result does not tell an error from a
    // missing file.
    bool exists(const path& file) {
        VARIANT_BOOL is = VARIANT_FALSE;
        return storage->FileExists(text(file), &is) == S_OK && is == VARIANT_TRUE;
    }
};

TEST_F(CloudStore, IsReachedThroughItsConnectionFile) {
    EXPECT_TRUE(exists(folder / "store.ywq/a.txt") && exists(folder / "bucket/a.txt"));
    EXPECT_FALSE(exists(folder / "store.ywq/none.txt") || exists(folder / "store.ywq/../../store.ywq"));  // never leaves its root
    std::ofstream(folder / "new.txt") << "new content";
    // Neither "deep" in the store nor "down" below exists yet; the copy has to create the parent
    // folder of its target.
    EXPECT_EQ(storage->UploadFile(text(folder / "new.txt"), text(folder / "store.ywq/deep/a.txt"), 0), S_OK);
    EXPECT_EQ(contentOf(folder / "bucket/deep/a.txt"), "new content");
    EXPECT_EQ(storage->DownloadFile(text(folder / "store.ywq/deep/a.txt"), text(folder / "down/b.txt"), 0), S_OK);
    EXPECT_EQ(contentOf(folder / "down/b.txt"), "new content");
    // A missing source must be noticed before the target is touched, hence the check that a.txt
    // keeps its content.
    EXPECT_LT(storage->UploadFile(text(folder / "none.txt"), text(folder / "store.ywq/a.txt"), 0), 0);
    EXPECT_EQ(contentOf(folder / "bucket/a.txt"), "old");
    // The move goes from the store to GDAL's memory file system, so the source must be gone
    // afterwards although both ends lie in different file systems.
    EXPECT_EQ(storage->MoveFile(text(folder / "store.ywq/deep/a.txt"), L"/vsimem/moved.txt"_bstr), S_OK);
    EXPECT_TRUE(exists("/vsimem/moved.txt") && !exists(folder / "bucket/deep/a.txt"));
    EXPECT_EQ(storage->DeleteFile(L"/vsimem/moved.txt"_bstr), S_OK);
    EXPECT_LT(storage->DeleteFile(L"/vsimem/moved.txt"_bstr), 0);
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IWorkspace> workspace;
    HxCreateInstance(CLSID_RasterWorkspaceFactory, factory);
    EXPECT_EQ(factory->OpenFromFile(text(folder / "store.ywq"), 0, &workspace), DATASET_E_MISSING);  // not the folder of the file
}

TEST_F(CloudStore, ReportsAFullDisk) {
    std::ofstream(folder / "new.txt") << std::string(2 << 20, 'x');
    VSIFilesystemPluginCallbacksStruct* const disk = VSIAllocFilesystemPluginCallbacksStruct();
    // GDAL takes a null handle for a failed open. The other callbacks ignore the handle, so it is
    // never dereferenced.
    disk->open = [](void*, const char*, const char*) -> void* { return &errno; };  // any address
    // The comma expression sets errno first and then returns 0 items written; errno is what tells
    // a full disk from other write errors.
    disk->write = [](void*, const void*, size_t, size_t) -> size_t { return errno = ENOSPC, 0; };
    disk->close = [](void*) { return 0; };
    VSIInstallPluginHandler("/vsifull/", disk);
    VSIFreeFilesystemPluginCallbacksStruct(disk);
    EXPECT_EQ(storage->DownloadFile(text(folder / "new.txt"), L"/vsifull/a.txt"_bstr, 0), STG_E_MEDIUMFULL);
}

TEST_F(CloudStore, DownloadsToTheSamePlaceAtOnce) {
    const std::string content(4 << 20, 'x');
    std::ofstream(folder / "new.txt") << content;
    std::atomic<int> succeeded = 0;
    {
        // The threads are joined when this block ends, so the counter and the file are read only
        // after all eight downloads are done.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] { succeeded += storage->DownloadFile(text(folder / "new.txt"), text(folder / "a.txt"), 0) == S_OK; });
    }
    EXPECT_EQ(succeeded, 8);
    // A plain comparison keeps 4 MiB of text out of the failure message.
    EXPECT_TRUE(contentOf(folder / "a.txt") == content);
}

TEST_F(CloudStore, KeepsAFileThatIsMovedOntoItself) {
    // The link's target is relative to "bucket", so both names lead to one file. Deleting the
    // target before copying would lose the only content.
    std::filesystem::create_symlink("a.txt", folder / "bucket/link.txt");
    EXPECT_EQ(storage->MoveFile(text(folder / "bucket/link.txt"), text(folder / "bucket/a.txt")), S_OK);
    EXPECT_EQ(contentOf(folder / "bucket/a.txt"), "old");
    EXPECT_EQ(storage->MoveFile(text(folder / "bucket/a.txt"), text(folder / "bucket/link.txt")), S_OK);  // replaces the link
    EXPECT_FALSE(exists(folder / "bucket/a.txt"));
    EXPECT_EQ(contentOf(folder / "bucket/link.txt"), "old");
}

TEST_F(CloudStore, ConnectorTakesPathsApart) {
    ComPtr<ICloudStoreConnector> connector;
    HxCreateInstance(CLSID_CloudStoreConnector, connector);
    // Opens a location and joins the second part, the storage's root, the first part and the third
    // part, in this order, to the full GDAL path. Any code but S_OK gives "failed".
    const auto object = [&](const BString& location) {
        ComPtr<IUnknown> found;
        BString root, parts[3];
        if (const HRESULT code = connector->Open(location, 0); code != S_OK) return String(L"failed");
        connector->get_Storage(&found);
        query<IRasterCloudStorage>(found)->get_Root(&root);
        connector->get_Part1(&parts[0]);
        connector->get_Part2(&parts[1]);
        connector->get_Part3(&parts[2]);
        return String(parts[1]) + root + parts[0] + parts[2];
    };
    EXPECT_EQ(object(text(folder / "store.ywq/dir/a.tif")), String((folder / "bucket/dir/a.tif").c_str()));
    EXPECT_EQ(object(L"/vsis3/b/c.tif"_bstr), L"/vsis3/b/c.tif");
    EXPECT_EQ(object(L"https://h/c.tif"_bstr), L"/vsicurl/https://h/c.tif");
    EXPECT_EQ(object(L"/cloudStores/x/c.tif"_bstr), L"failed");
}

TEST_F(CloudStore, ListsOneFolder) {
    ComPtr<ICloudLister> lister;
    HxCreateInstance(CLSID_CloudLister, lister);
    std::filesystem::create_directory(folder / "bucket/sub");
    // Lies one level deeper, so it must not turn up in the list.
    std::ofstream(folder / "bucket/sub/below.txt");
    ASSERT_EQ(lister->Open(text(folder / "store.ywq"), 0), S_OK);
    std::vector<std::string> found;
    while (lister->Next() == S_OK) {
        BString name;
        lister->get_PathName(&name);
        // Cuts off the temporary folder, which leaves "/store.ywq/a.txt" of a full path: entries
        // are named below the connection file, not below "bucket".
        found.push_back(String(name).ToUtf8().substr(folder.path().string().size()) + (lister->IsFolder() == S_OK ? " folder" : ""));
    }
    EXPECT_THAT(found, testing::UnorderedElementsAre("/store.ywq/a.txt", "/store.ywq/sub folder", "/store.ywq/tiles.vrk/"));
    EXPECT_LT(lister->Open(text(folder / "none"), 0), 0);
}

TEST(CloudPaths, AreThoseOfObjectStores) {
    ComPtr<ICloudPathClassifier> classifier;
    HxCreateInstance(CLSID_CloudPathClassifier, classifier);
    for (const wchar_t* path : {L"/vsis3/b/k", L"/vsiaz_streaming/c/k", L"/vsiwebhdfs/h"}) EXPECT_EQ(classifier->Test(BString(path), nullptr), S_OK) << String(path).ToUtf8();
    // The prefix counts only at the start of a path, as "/data/vsis3/" shows, and an empty path is
    // a plain no rather than an error.
    for (const wchar_t* path : {L"/vsimem/a", L"/vsizip/a.zip/b", L"/vsicurl/http://x", L"https://x", L"/data/vsis3/", L""}) EXPECT_EQ(classifier->Test(BString(path), nullptr), S_FALSE) << String(path).ToUtf8();
}

}

}
