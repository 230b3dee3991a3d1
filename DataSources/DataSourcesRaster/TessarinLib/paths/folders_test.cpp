/*
 * Tests the functions that walk, filter, open, copy and replace paths, on real files in temporary
 * folders. The cloud tests share a fixture in which a small .ywq file stands for a store: paths
 * that continue below that file name objects, which really lie in a local "bucket" folder. A test
 * can therefore change the store behind the library's back and compare both sides. The fixture
 * also points TEMP into its own folder, so that fetched copies can be found and counted.
 */
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <latch>
#include <locale>
#include <set>
#include <thread>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "paths/CloudFiles.h"
#include "paths/DirectoryListing.h"
#include "paths/FileAdapter.h"
#include "paths/FolderIterator.h"
#include "paths/Opening.h"
#include "paths/ReplacePaths.h"
#include "paths/ScopedDataSources.h"

inline namespace tessarin {

using testing_support::TemporaryFolder;

namespace {
String text(const std::filesystem::path& path) { return String(path.c_str()); }

std::string contentOf(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The iterator and the path replacement take arrays of folders; this makes one with a single
// element.
ComPtr<IStringArray> list(const std::filesystem::path& folder) {
    const auto array = createObject<IStringArray>(CLSID_StringArray);
    array->Add(BString(text(folder)));
    return array;
}

// A cloud store whose objects are in a local folder.
struct CloudFolder : testing::Test {
    TemporaryFolder folder;
    // Read before SetUp changes the variable. Null means that it was not set, and TearDown then
    // removes it again.
    const char* temporary = std::getenv("TEMP");
    void SetUp() override {
        std::filesystem::create_directories(folder / "bucket/dir");
        std::filesystem::create_directories(folder / "temp");
        std::ofstream(folder / "bucket/dir/a.txt") << "old";
        // Streaming a path puts it in quotes, which makes it a valid JSON string here.
        std::ofstream(folder / "store.ywq") << "{\"root\": " << folder / "bucket" << "}";
        setenv("TEMP", (folder / "temp").c_str(), 1);
    }
    void TearDown() override { temporary ? setenv("TEMP", temporary, 1) : unsetenv("TEMP"); }
};
}

TEST(FolderIterator, GivesEveryPathOnce) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "sub");
    for (int i = 0; i < 25000; ++i) std::ofstream(folder / ("f" + std::to_string(i)));
    for (int i = 0; i < 3; ++i) std::ofstream(folder / "sub" / std::to_string(i));
    FolderIterator iterator;
    ASSERT_EQ(iterator.Reset(list(folder.path()).get(), nullptr, true, false, false), S_OK);
    std::set<std::string> seen;
    int count = 0, folders = 0;
    String path;
    while (iterator.Next(path) == S_OK) ++count, folders += iterator.IsFolder(path), seen.insert(path.ToUtf8());
    // 25000 files, the folder "sub" and its 3 files make 25004. The set has the same size only if
    // no path came twice.
    EXPECT_EQ(count, 25004);
    EXPECT_EQ(seen.size(), 25004u);
    EXPECT_EQ(folders, 1);
    // Asking again after the end must give the end again, not fail or start over.
    EXPECT_EQ(iterator.Next(path), S_FALSE);

    FolderIterator stopped;
    ASSERT_EQ(stopped.Reset(list(folder.path()).get(), nullptr, true, false, false), S_OK);
    for (int i = 0; i < 5; ++i) ASSERT_EQ(stopped.Next(path), S_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // by then its thread waits for space: the destructor must wake it
}

TEST(FolderIterator, LinksInACircleEnd) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "a");
    // The link leads from "a" back to the folder that contains it, so following it blindly would
    // never end.
    std::filesystem::create_directory_symlink(folder.path(), folder / "a/up");
    FolderIterator iterator;
    ASSERT_EQ(iterator.Reset(list(folder.path()).get(), nullptr, true, false, false), S_OK);
    String path;
    int count = 0;
    while (iterator.Next(path) == S_OK && count < 100) ++count;
    // The loop above stops at 100, so that a failure shows up here instead of hanging the test.
    // The bound leaves open whether the link and what lies behind it are reported once.
    EXPECT_LE(count, 3);
}

TEST(NameFilters, Patterns) {
    // Copied into a string because later calls of setlocale may overwrite the returned buffer.
    const std::string localeName = std::setlocale(LC_ALL, nullptr);
    const std::locale oldLocale = std::locale::global(std::locale(localeName));  // as programs in C++ set it
    // Covers upper and lower case, also outside ASCII, lists separated by ";" or "|", and sets in
    // brackets with and without "^". Characters such as "+" and "(" stand for themselves outside
    // of REGEX patterns, and so does a bracket that is never closed. An invalid regular expression
    // matches nothing, not even its own text.
    const struct { const wchar_t *pattern, *name; bool matches;
    } cases[] = {{L"*.tif;*.img", L"A.TIF", true},
                 {L"*.tif;*.img", L"b.img", true},
                 {L"*.tif;*.img", L"c.tif.aux", false},
                 {L"Ä*.tif", L"äb.tif", true},
                 {L"REGEX:^[a-c].*", L"Alpha.dat", true},
                 {L"REGEX:(", L"(", false},
                 {L"a+b(1).*", L"a+b(1).tif", true},
                 {L"img_[0-9].tif", L"img_7.tif", true},
                 {L"img_[^0-9].tif", L"img_7.tif", false},
                 {L"*.tif|*.img", L"a.img", true},
                 {L"a [1.*", L"a [1.tif", true}};
    for (const auto& c : cases) EXPECT_EQ(RegexFilter(c.pattern).Match(c.name), c.matches) << String(c.pattern).ToUtf8();
    EXPECT_TRUE(RasterUtil::MatchFileNoCase(L"IMAGE.TIF", L"*.tif"));
    // An empty pattern accepts any name, but a null name matches nothing, even "*".
    EXPECT_TRUE(RasterUtil::MatchFileNoCase(L"a", L""));
    EXPECT_FALSE(RasterUtil::MatchFileNoCase(nullptr, L"*"));
    // Setting the C++ locale can change the C locale too, so the C locale is restored last.
    std::locale::global(oldLocale);
    std::setlocale(LC_ALL, localeName.c_str());
}

TEST(DirectoryListing, FiltersFilesAndPassesFolders) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "c");
    for (const char* name : {"a.tif", "b.txt"}) std::ofstream(folder / name);
    std::set<std::string> names;
    for (VSIDirectoryCursor cursor(text(folder.path()), L"*.tif"); cursor.Next();)
        if (!cursor.IsDots()) names.insert(String(cursor.GetName()).ToUtf8());
    // "c" does not match the pattern but is expected, because a caller that descends into folders
    // needs to see them.
    EXPECT_EQ(names, (std::set<std::string>{"a.tif", "c"}));
    // A plain local folder is no cloud store, so it is refused even though the callback would
    // accept everything.
    EXPECT_EQ(CrawlCloudStorage(text(folder.path()), [](const wchar_t*, bool) { return true; }, L"*"), E_INVALIDARG);
}

TEST_F(CloudFolder, FilesGoBothWays) {
    const auto object = folder / "store.ywq/dir/a.txt";
    EXPECT_TRUE(RasterUtil::FileExistsHelper(text(object)));
    EXPECT_FALSE(RasterUtil::FileExistsHelper(text(folder / "store.ywq/dir/none.txt")));
    // The first element is written as a pair to fix the type of the list. An object is not a
    // folder, and ordinary local folders must work as well.
    for (const auto& [folderPath, exists] : {std::pair(folder / "store.ywq/dir", true), {object, false}, {folder.path(), true}})
        EXPECT_EQ(RasterUtil::FolderExistsHelper(text(folderPath)), exists) << folderPath;
    std::ofstream(folder / "new.txt") << "new";
    // The last argument forbids overwriting: with true the copy fails and the object keeps "old",
    // with false it becomes "new".
    EXPECT_FALSE(RasterUtil::CopyFileHelper(text(folder / "new.txt"), text(object), true));
    EXPECT_EQ(contentOf(folder / "bucket/dir/a.txt"), "old");
    EXPECT_TRUE(RasterUtil::CopyFileHelper(text(folder / "new.txt"), text(object), false));
    EXPECT_EQ(contentOf(folder / "bucket/dir/a.txt"), "new");
    BString local;
    ASSERT_EQ(RasterUtil::DownloadCloudFileToTemp(text(object), &local), S_OK);
    EXPECT_EQ(contentOf(String(local).ToUtf8()), "new");
    EXPECT_TRUE(String(local).BeginsWithNoCase(text(folder / "temp")));
    // What is created directly in the temporary folder must be open to its owner alone.
    for (const auto& entry : std::filesystem::directory_iterator(folder / "temp"))
        EXPECT_EQ(entry.status().permissions(), std::filesystem::perms::owner_all) << entry.path();
    EXPECT_TRUE(FAILED(RasterUtil::DownloadCloudFileToTemp(text(folder / "store.ywq/dir/none.txt"), &local)));
    // Moving out of the store must also delete the object, as the next line checks in the bucket.
    EXPECT_TRUE(RasterUtil::MoveFileHelper(text(object), text(folder / "moved.txt")));
    EXPECT_FALSE(std::filesystem::exists(folder / "bucket/dir/a.txt"));
    EXPECT_EQ(contentOf(folder / "moved.txt"), "new");
}

// As readers with functions of their own for files use them.
TEST_F(CloudFolder, FilesAreReadThroughFunctions) {
    // The same calls must work for an object in the store and for a plain local file.
    for (const auto& path : {folder / "store.ywq/dir/a.txt", folder / "bucket/dir/a.txt"}) {
        const String name = text(path);
        // CloudIOGetLength takes the address of a pointer to the name, not the open file, so the
        // pointer needs a variable of its own.
        const wchar_t* const characters = name;
        const std::unique_ptr<RasterUtil::FileAdapter> file(static_cast<RasterUtil::FileAdapter*>(CloudIOOpen(name)));
        // The zeros end the string after a short read: from offset 1 of "old" there are just the 2
        // bytes "ld", although 4 are requested. The position is then 3.
        char buffer[4]{};
        ASSERT_TRUE(file) << path;
        EXPECT_TRUE(CloudIOSeek(file.get(), 1, SEEK_SET));
        EXPECT_EQ(CloudIORead(buffer, 4, file.get()), 2);
        EXPECT_STREQ(buffer, "ld");
        EXPECT_EQ(CloudIOTell(file.get()), 3);
        EXPECT_EQ(CloudIOGetLength(const_cast<const wchar_t**>(&characters)), 3);
    }
    EXPECT_FALSE(CloudIOOpen(text(folder / "store.ywq/dir/none.txt")));
}

TEST_F(CloudFolder, ThreadsFetchAtOnce) {
    // The deep path gives the threads many folders to create at the same time.
    const std::filesystem::path object = "a/b/c/d/e/f/g.txt";
    std::filesystem::create_directories((folder / "bucket" / object).parent_path());
    std::ofstream(folder / "bucket" / object) << "new";
    for (int round = 0; round < 10; ++round) {  // the folders of the copy are new each time
        std::filesystem::remove_all(folder / "temp");
        std::filesystem::create_directory(folder / "temp");
        // Lets the 8 threads go together once the last one has arrived, which makes collisions
        // likely.
        std::latch start(8);
        std::atomic<int> fetched = 0;
        std::vector<std::jthread> threads(8);
        for (std::jthread& thread : threads)
            thread = std::jthread([&] {
                BString local;
                start.arrive_and_wait();
                fetched += RasterUtil::DownloadCloudFileToTemp(text(folder / "store.ywq" / object), &local) == S_OK;
            });
        // Destroying the threads joins them, so the count is final when it is compared.
        threads.clear();
        // A thread that finds a folder or file already made by another must succeed too.
        ASSERT_EQ(fetched, 8);
    }
}

// A store may lack parts that it had the last time.
TEST_F(CloudFolder, ShapefilesComeWithAllParts) {
    const auto store = folder / "bucket/dir";
    testing_support::makeTable(testing_support::openTableFolder(store).get(), L"b", {{L"Value", norvFieldInteger}}, {{7}});
    // These parts hold a single blank, so the value read below must come from the table made
    // above.
    for (const char* part : {"b.shp", "b.shx", "b.prj"}) std::ofstream(store / part) << ' ';
    // The first round removes nothing, because there is no file "none". The second takes away a
    // part that the first round has already fetched.
    for (const char* lost : {"none", "b.prj"}) {
        std::filesystem::remove(store / lost);
        ComPtr<ITable> table;
        ASSERT_EQ(RasterUtil::OpenTable(text(folder / "store.ywq/dir/b.shp"), &table), S_OK);
        EXPECT_EQ(testing_support::rows(table.get(), {L"Value"}), "7");
        std::set<std::string> stored, fetched;
        for (const auto& file : std::filesystem::directory_iterator(store)) stored.insert(file.path().filename());
        // The search is recursive because the copies may lie in subfolders.
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder / "temp"))
            if (file.is_regular_file()) fetched.insert(file.path().filename());
        stored.erase("a.txt");
        // Equality works both ways: no stored part may be absent, and in the second round the
        // earlier copy of b.prj must be gone.
        EXPECT_EQ(fetched, stored);
    }
}

// The object is never given up for a copy that failed.
TEST_F(CloudFolder, LocalCopiesGoBackWhenChanged) {
    const auto object = text(folder / "store.ywq/dir/a.txt");
    {
        RasterUtil::FileAdapter file(object);
        // Sync returns the path of the local copy, or an empty string if there is none.
        const String copy = file.Sync(0);
        ASSERT_FALSE(copy.IsEmpty());
        std::ofstream(copy.ToUtf8()) << "changed here";
        // Closing is what writes the changed copy back to the store.
        EXPECT_TRUE(file.Close());
    }
    EXPECT_EQ(contentOf(folder / "bucket/dir/a.txt"), "changed here");

    {
        RasterUtil::FileAdapter file(object);
        std::ofstream(file.Sync(0).ToUtf8()) << "lost";
        // With a plain file in place of the bucket, writing back has to fail, and Close must
        // report it.
        std::filesystem::rename(folder / "bucket", folder / "away");
        std::ofstream(folder / "bucket") << ' ';  // the store cannot take it
        EXPECT_FALSE(file.Close());
        std::filesystem::remove(folder / "bucket");
        // The bucket returns before the adapter is destroyed, so the check after the block also
        // shows that the destructor does not write "lost" later.
        std::filesystem::rename(folder / "away", folder / "bucket");
    }
    EXPECT_EQ(contentOf(folder / "bucket/dir/a.txt"), "changed here");

    std::ofstream(folder / "noFolder") << ' ';
    // A plain file as TEMP leaves no place for a copy. Closing without one must not touch the
    // object.
    setenv("TEMP", (folder / "noFolder").c_str(), 1);
    RasterUtil::FileAdapter file(object);
    EXPECT_TRUE(file.Sync(0).IsEmpty());
    file.Close();
    EXPECT_EQ(contentOf(folder / "bucket/dir/a.txt"), "changed here");
}

TEST(FileAdapter, ReadsAndWritesLocalFiles) {
    const TemporaryFolder folder;
    const String path = text(folder / "a.txt");
    RasterUtil::FileAdapter file(path);
    ASSERT_TRUE(file.Create(1));
    EXPECT_EQ(file.Write("0123456789", 10), 10);
    file.Close();
    ASSERT_TRUE(file.Open(1));
    char buffer[4] = {};
    EXPECT_TRUE(file.Seek(7, 0));
    // Only three of the ten bytes remain after position 7, so the read is short but no error.
    EXPECT_EQ(file.Read(buffer, 4), 3);
    EXPECT_EQ(std::string(buffer, 3), "789");
    EXPECT_EQ(file.GetLength(), 10);
    file.Close();

    std::istringstream stream;
    // A size of 4 yields three characters.
    EXPECT_EQ(RasterUtil::GetTextBuffer(path, 4, stream), S_OK);
    EXPECT_EQ(stream.str(), "012");
    std::ofstream(folder / "empty.txt");
    // An empty file is a failure for GetTextBuffer, while a missing one gives S_FALSE below, which
    // SUCCEEDED would accept.
    EXPECT_EQ(RasterUtil::GetTextBuffer(text(folder / "empty.txt"), stream), E_FAIL);
    ComPtr<IMemoryBlobStream> blob;
    EXPECT_EQ(RasterUtil::ReadTextFileContents(text(folder / "none.txt"), -1, &blob), S_FALSE);
}

// "old2" also begins with "old": what has been replaced already must not be replaced again.
TEST(ReplacePaths, MovesEachDatasetOnce) {
    const TemporaryFolder folder;
    // Replacing "old" by "old2" twice would lead to "old22". That folder has a dataset as well, so
    // the mistake would open without an error and show in the path.
    for (const char* name : {"old", "old2", "old22"}) {
        std::filesystem::create_directory(folder / name);
        testing_support::makeFile(folder / name / "a.tif");
    }
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    const auto twice = createObject<IArray>(CLSID_ObjectArray);
    properties->SetProperty(L"Raster"_bstr, Variant(testing_support::openDataset(folder / "old/a.tif")));
    // The same property set is in the array twice, so the replacement meets its dataset a second
    // time after it has moved.
    for (int i = 0; i < 2; ++i) twice->Add(properties.get());
    ComPtr<IUnknown> replacement;
    EXPECT_EQ(RasterUtil::ReplaceDatasetPaths(twice.get(), &replacement, list(folder / "old").get(), list(folder / "old2").get(),
                                              VARIANT_FALSE, VARIANT_FALSE),
              S_OK);
    Variant moved;
    BString path;
    properties->GetProperty(L"Raster"_bstr, &moved);
    ASSERT_TRUE(query<IRasterDataset>(moved.Object()));
    query<IRasterDataset>(moved.Object())->get_CompleteName(&path);
    EXPECT_EQ(String(path), text(folder / "old2/a.tif"));
}

TEST(Opening, NothingLiesInAPlainFile) {
    const TemporaryFolder folder;
    for (const char* name : {"a.tif", "b.tif"}) testing_support::makeFile(folder / name);
    ComPtr<IRasterDataset> dataset;
    // b.tif exists beside a.tif, not in it, and must not be opened in its place.
    EXPECT_EQ(RasterUtil::OpenRasterDataset(text(folder / "a.tif/b.tif"), &dataset), DATASET_E_MISSING);
}

TEST(ScopedWorkingDirectory, ComesBack) {
    const TemporaryFolder folder;
    const auto before = std::filesystem::current_path();
    {
        RasterUtil::ScopedWorkingDirectory inside(text(folder.path()));
        // Compares the folders themselves, since the temporary path may contain links that the
        // current path does not.
        EXPECT_TRUE(std::filesystem::equivalent(std::filesystem::current_path(), folder.path()));
        // A folder that does not exist leaves the current one in place, and the end of this object
        // must not disturb the way back either.
        RasterUtil::ScopedWorkingDirectory nowhere(text(folder / "none"));
        EXPECT_TRUE(std::filesystem::equivalent(std::filesystem::current_path(), folder.path()));
    }
    EXPECT_EQ(std::filesystem::current_path(), before);
}

}
