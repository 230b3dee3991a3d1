/*
 * Checks bundles, their lock and the cached cloud tables against real files, processes and a small
 * web server. The fixture gives each case a new, empty bundle that is open for writing. Other
 * tables on the same path then act as readers, rival writers or clients of the cloud, so the cases
 * show what one handle sees of another's work. The lock cases fork, because a lock has to end with
 * its process.
 */
#include <atomic>
#include <csignal>
#include <fstream>
#include <thread>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#include "Modules/testing/testing.h"
#include "storage/cache/CloudTileTable.h"

inline namespace tessarin {

using namespace testing_support;
using namespace CacheUtil;

namespace {

ComPtr<IMemoryBlobStream> blobOf(const std::string& bytes = "") {
    const auto blob = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    check(blob->ImportMemory(bytes.data(), int32_t(bytes.size())));
    return blob;
}
std::string read(TileTable& table, int32_t row, int32_t column) {
    const auto blob = blobOf();
    // Any failure reads as "none", not only an empty tile.
    if (table.QueryTile(row, column, blob.get()) != S_OK) return "none";
    void* bytes = nullptr;
    int32_t length = 0;
    check(blob->GetMemory(&bytes, &length));
    return {static_cast<const char*>(bytes), size_t(length)};
}

struct TileCache : testing::Test {
    TemporaryFolder folder;
    const String path = String((folder / "R0080C0100.bundle").c_str());
    // The block starts at row 128 and column 256, which are 0080 and 0100 in the file name, and
    // ends at (255, 383).
    TileTable table{128, 256, 128};
    void SetUp() override { ASSERT_EQ(table.Create(path, L""), S_OK); }
    HRESULT store(int32_t row, int32_t column, const std::string& bytes) { return table.InsertTile(row, column, blobOf(bytes).get()); }
};

}

TEST(TileCacheNames, FollowTheFirstTile) {
    String level;
    GenerateLevelDirName(7, level);
    EXPECT_EQ(level, L"L07");
    EXPECT_EQ(GetBlockFileName(65536, 640), L"R10000C0280.bundle");
    EXPECT_EQ(GetTileMetaTableName(128, 0), L"R0080C0000.meta");
    EXPECT_EQ(GetLockFile(L"/cache/L07", 0, 128), L"/cache/L07/R0000C0080.bundle.lock");
}

TEST_F(TileCache, KeepsTheTilesOfItsBlock) {
    EXPECT_EQ(table.GetMetaOffset(150, 300), 2861);
    // The last tile: 127 * 128 + 127 + 1 = 16384, which is also the number of tiles in the block.
    EXPECT_EQ(table.GetMetaOffset(255, 383), 16384);
    uint32_t total = 9;
    EXPECT_EQ(table.GetValidTileCount(total) + total + uint32_t(table.HasTiles()), 0u);
    ASSERT_EQ(store(255, 383, "first"), S_OK);
    // Replaces the first tile, so there is still one tile and the total is the 10 bytes of the new
    // one.
    ASSERT_EQ(store(255, 383, "second one"), S_OK);
    EXPECT_EQ(table.GetValidTileCount(total), 1u);
    EXPECT_EQ(total, 10u);
    EXPECT_EQ(table.HasTiles(), 1);
    EXPECT_EQ(store(128, 384, "beside the block"), E_FAIL);
    EXPECT_FALSE(table.TileExists(129, 256)) << "the record that such a tile would have";
    TileTable reader(128, 256, 128);
    // Opened before Flush and the next store, to show that a reader keeps up with a bundle that is
    // rewritten beneath it.
    ASSERT_EQ(reader.Open(path, true), S_OK);
    EXPECT_EQ(table.Flush(), S_OK);
    EXPECT_EQ(store(128, 256, "after"), S_OK);
    EXPECT_EQ(read(reader, 255, 383) + read(reader, 128, 256), "second oneafter");
    EXPECT_FALSE(reader.IsOpenForWrite());
    // The tile must exist here, since deleting an empty one succeeds without writing.
    EXPECT_EQ(reader.Delete(128, 256), E_FAIL);
    EXPECT_EQ(reader.GetLastErrorMessage(), L"ACCESS_DENIED");
    EXPECT_EQ(table.Delete(128, 256), S_OK);
    EXPECT_EQ(read(reader, 128, 256), "none");
    table.Close();
    EXPECT_EQ(table.GetLastErrorMessage(), L"");
    // A closed bundle has only empty tiles, so there is nothing to delete, whereas storing needs
    // the file.
    EXPECT_EQ(table.Delete(255, 383), S_OK);
    EXPECT_EQ(store(128, 256, "closed"), E_FAIL);
}

TEST_F(TileCache, LockEndsWithItsProcess) {
    const String lock = GetLockFile(String(folder.path().c_str()), 128, 256);
    // The child reports through this pipe once it has tried to get the lock, so the parent does
    // not look too early.
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t other = fork();
    if (other == 0) {
        TileTable writer(128, 256, 128);
        const char answer = writer.AcquireUpdateLock(lock) == S_OK ? 'y' : 'n';
        if (::write(ready[1], &answer, 1) != 1) _exit(1);
        // Stays alive with the lock until it is killed, so no destructor releases it.
        for (;;) pause();
    }
    char answer = 0;
    // Results are collected first and judged after the child is gone, so that a failed expectation
    // cannot leave it running.
    const bool hasAnswer = ::read(ready[0], &answer, 1) == 1;
    const bool existed = table.LockExists(lock);
    const HRESULT refused = table.AcquireUpdateLock(lock);
    kill(other, SIGKILL);
    // Only after this has the child surely ended and its lock with it.
    waitpid(other, nullptr, 0);
    EXPECT_TRUE(hasAnswer && answer == 'y' && existed);
    EXPECT_EQ(refused, E_FAIL);
    EXPECT_TRUE(FileSystemPath(lock).IsFile()) << "nobody was left to delete it";
    // Finds no owner and deletes the leftover file, as the next line checks.
    EXPECT_FALSE(table.LockExists(lock));
    EXPECT_FALSE(FileSystemPath(lock).IsFile());
    EXPECT_EQ(table.AcquireUpdateLock(lock), S_OK);
    EXPECT_EQ(table.AcquireUpdateLock(lock + L"2"), E_FAIL) << "one lock a table";
    TileTable second(128, 256, 128);
    // Two tables in one process exclude each other just as two processes do.
    EXPECT_EQ(second.AcquireUpdateLock(lock), E_FAIL);
    table.ReleaseUpdateLock();
    EXPECT_FALSE(FileSystemPath(lock).IsFile());
    EXPECT_EQ(second.AcquireUpdateLock(lock), S_OK);
    const pid_t forked = fork();
    // The child shares the parent's lock through the fork. Releasing its copy must neither end
    // that lock nor delete the file, so the table is still refused below.
    if (forked == 0) _exit(second.ReleaseUpdateLock());  // its copy
    waitpid(forked, nullptr, 0);
    EXPECT_EQ(table.AcquireUpdateLock(lock), E_FAIL);
    close(ready[0]);
    close(ready[1]);
}

// Writers take turns: the owner of the lock finds the bundle free.
TEST_F(TileCache, IsOpenedByWhoeverHasTheLock) {
    // The fixture's own handle would otherwise keep the bundle in use.
    table.Close();
    const String lock = GetLockFile(String(folder.path().c_str()), 128, 256);
    std::atomic<int32_t> refused = 0;
    const auto takeTurns = [&] {
        for (int32_t turns = 0; turns < 2000;) {
            TileTable writer(128, 256, 128);
            // Only turns with the lock count, so both threads together open the bundle 4000 times.
            if (writer.AcquireUpdateLock(lock) != S_OK) continue;
            // The writer's destructor closes the bundle before it gives up the lock. In the
            // opposite order the other thread could find the bundle still in use here.
            refused += writer.Open(path, false) != S_OK;
            ++turns;
        }
    };
    std::thread other(takeTurns);
    takeTurns();
    other.join();
    EXPECT_EQ(refused, 0);
}

TEST_F(TileCache, CloudTilesAreFetchedOnce) {
    ASSERT_EQ(store(130, 260, "first"), S_OK);
    TemporaryFolder local;
    const auto copy = local / "R0080C0100.bundle";
    const FileSystemPath cache(String(local.path().c_str()));
    CloudTileTable cloud(128, 256, 128);
    EXPECT_EQ(cloud.CacheOpen(cache), E_PENDING);
    ASSERT_EQ(cloud.Open(path, true), S_OK);
    // Not a bundle, so CacheOpen has to delete the file and create a new one.
    std::ofstream(copy) << "damaged";
    ASSERT_EQ(cloud.CacheOpen(cache), S_OK);
    EXPECT_EQ(read(cloud, 130, 260), "first");
    EXPECT_EQ(read(cloud, 130, 261), "none");
    ASSERT_EQ(store(130, 260, "changed"), S_OK);
    // The bundle now holds "changed", so the old text proves that the tile came from the local
    // copy.
    EXPECT_EQ(read(cloud, 130, 260), "first");
    EXPECT_EQ(cloud.InsertTile(130, 260, blobOf("x").get()), E_NOTIMPL);
    EXPECT_EQ(cloud.Flush(), E_FAIL) << "the bundle itself stays as it is";

    CloudTileTable second(128, 256, 128);
    ASSERT_EQ(second.Open(path, true), S_OK);
    EXPECT_EQ(second.CacheOpen(cache), E_FAIL) << "in use, so not deleted";
    // Without a copy of its own, this table reads the bundle and sees the new tile.
    EXPECT_EQ(read(second, 130, 260), "changed");
    cloud.Close();
    // The first table has closed the copy, which can now be opened with the tile it already holds.
    ASSERT_EQ(second.CacheOpen(cache), S_OK);
    EXPECT_EQ(read(second, 130, 260), "first") << "from the copy that was there";
}

TEST_F(TileCache, OpensAddressesAndConnections) {
    ASSERT_EQ(store(130, 260, "far away"), S_OK);
    table.Close();
    std::ifstream file(folder / "R0080C0100.bundle", std::ios::binary);
    // The server answers from these bytes, read after the table was closed.
    const std::string content((std::istreambuf_iterator<char>(file)), {});
    const WebServer server(
        [&](const std::string& request) { return request.find("/R0080C0100.bundle") == std::string::npos ? "" : content; });
    // The connection file directs the S3 client to the test's server, unsigned and without HTTPS.
    std::ofstream(folder / "store.ywq") << R"({"root": "/vsis3/tiles", "options": {"AWS_S3_ENDPOINT": ")" << server.Host()
                                        << R"(", "AWS_HTTPS": "NO", "AWS_VIRTUAL_HOSTING": "FALSE", "AWS_NO_SIGN_REQUEST": "YES"}})";
    // The same bundle is reached once by a plain web address and once through the connection file.
    for (const std::string& location : {server.Address(), (folder / "store.ywq").string()}) {
        CloudTileTable cloud(128, 256, 128);
        ASSERT_EQ(cloud.Open(String((location + "/R0080C0100.bundle").c_str()), true), S_OK) << location;
        EXPECT_EQ(read(cloud, 130, 260), "far away");
    }
}

}
