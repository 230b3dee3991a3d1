/*
 * Exercises a raster's SQLite tables from several threads and processes at once, to show who sees
 * which tiles and who has to wait. putTiles writes rows whose bytes all carry one letter, and
 * tiles reads them back as a string, so that "aaab" stands for three first tiles and a later one.
 * The fixture supplies a new folder and its make method the state "aaa", from which the tests
 * start. Where a second process takes part, tell and await keep the two in step: each tell lets
 * the other side pass one await, so the calls on both sides must pair up in order.
 */
#include <atomic>
#include <thread>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "objects/workspace/Workspaces.h"
#include "platform.h"

// The other process is started while this one has no workspace open, since SQLite connections must
// not be carried across a fork.
inline namespace tessarin {

namespace {

using testing_support::OtherProcess, testing_support::TemporaryFolder;

ComPtr<IWorkspace> open(const std::filesystem::path& file) { return testing_support::openWorkspace(CLSID_SqlWorkspaceFactory, file); }
// The result of OpenTable is dropped: a table that cannot be opened shows as a null pointer, which
// the tests use to ask whether it exists.
ComPtr<ITable> table(IWorkspace* workspace, const wchar_t* name) {
    ComPtr<ITable> found;
    query<ITableWorkspace>(workspace)->OpenTable(BString(name), &found);
    return found;
}

// Goes through the list until a name matches. Null if none does or if there is no list.
ComPtr<IDatasetName> rasterName(IWorkspace* workspace, const wchar_t* wanted) {
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    workspace->get_DatasetNames(norvDatasetTypeRaster, &names);
    for (BString text; names && names->Next(&name) == S_OK && name;)
        if (name->get_Name(&text) == S_OK && text == wanted) return name;
    return {};
}

// Tile n has the key "0000n" and 40,000 bytes of `value`.
HRESULT putTiles(IWorkspace* workspace, int32_t first, int32_t count, char value) {
    // The tiles go to the raster "dem", whatever other rasters the workspace has.
    const auto tiles = table(workspace, L"fras_blk_dem");
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ComPtr<IMemoryBlobStream> content;
    const std::string bytes(40000, value);
    // A failure here or in InsertRow ends the work and is returned, so that a test can expect
    // TABLE_E_LOCKED from the whole call.
    RETURN_IF_FAILED(tiles->Insert(VARIANT_TRUE, &cursor));
    tiles->CreateRowBuffer(&buffer);
    HxCreateInstance(CLSID_MemoryBlobStream, content);
    content->Write(bytes.data(), int32_t(bytes.size()), nullptr);
    buffer->put_Value(1, Variant(7));
    buffer->put_Value(5, Variant(content));
    // One buffer serves for all rows: only the number and the key change, while band 7 and the
    // content stay set.
    for (int32_t i = first; i < first + count; ++i) {
        buffer->put_Value(4, Variant(i));
        // Five digits make the order of the texts that of the numbers, on which the key ranges in
        // tiles rely. Its default range from "0" to "A" encloses all such keys.
        buffer->put_Value(6, Variant(static_cast<const wchar_t*>(String().Format(L"%05d", i))));
        RETURN_IF_FAILED(cursor->InsertRow(buffer.get(), nullptr));
    }
    return S_OK;
}

// The first byte of each tile, or '?' for a damaged one.
std::string tiles(IWorkspace* workspace, const wchar_t* first = L"0", const wchar_t* last = L"A") {
    std::string found;
    const auto rows = query<ITileRows>(table(workspace, L"fras_blk_dem"));
    // This text and "failure" differ from every expected string, so a comparison fails visibly
    // instead of taking an error for an empty table.
    if (!rows) return "no table";
    const HRESULT result = rows->Read(first, last, [&](const TileRow& tile) {
        // Comparing the first byte with the last reveals a tile that mixes two contents, and 7 is
        // the band that putTiles stored.
        found += tile.length == 40000 && tile.bandId == 7 && tile.data[0] == tile.data[39999] ? char(tile.data[0]) : '?';
        return S_OK;
    });
    return result == S_OK ? found : "failure";
}

struct RasterAccess : testing::Test {
    // Must stay before the file's path, which is initialized from it.
    TemporaryFolder folder;
    const std::filesystem::path file = folder / "data.gpkg";
    // Creates "dem" with the tiles 0 to 2, read as "aaa". A failed ASSERT leaves only this method;
    // the test itself goes on.
    void make(IWorkspace* workspace) {
        ASSERT_EQ(CreateRasterTables(workspace, L"dem"), S_OK);
        ASSERT_EQ(putTiles(workspace, 0, 3, 'a'), S_OK);
    }
};

TEST_F(RasterAccess, ReadersGoOnWhileAnotherProcessWrites) {
    OtherProcess writer([&](OtherProcess& parent) {
        auto workspace = open(file);
        make(workspace.get());
        parent.tell();
        parent.await();
        // Nothing of this change may be visible to the parent before commit, although its rows are
        // already being written.
        RasterChange change(workspace.get());
        EXPECT_EQ(change.begin(), S_OK);
        EXPECT_EQ(putTiles(workspace.get(), 3, 2000, 'b'), S_OK);  // 80 MB, more than the cache holds
        parent.tell();
        parent.await();
        EXPECT_EQ(change.commit(), S_OK);
        parent.tell();
        parent.await();
    });
    writer.await();
    auto workspace = open(file);
    ComPtr<ICursor> kept, search;
    // This cursor stays open until the end of the test, so both the writing and the commit happen
    // beside an unfinished search.
    ASSERT_EQ(table(workspace.get(), L"fras_blk_dem")->Search(nullptr, VARIANT_TRUE, &kept), S_OK);  // blocks no writer
    std::atomic<bool> done = false;
    std::atomic<int> reads = 0, failures = 0;
    std::vector<std::thread> readers;
    // Each thread reads the same three tiles until it is stopped; both ends of the range are
    // included. A wrong result adds 1 to the failures.
    for (int i = 0; i < 4; ++i) readers.emplace_back([&] {
        for (; !done; ++reads) failures += tiles(workspace.get(), L"00000", L"00002") != "aaa";
    });
    writer.tell();
    writer.await();
    // The 2000 new tiles are written by now but not committed.
    EXPECT_EQ(tiles(workspace.get()), "aaa");
    EXPECT_EQ(table(workspace.get(), L"fras_blk_dem")->Search(nullptr, VARIANT_TRUE, &search), S_OK);  // and is not blocked by a writer
    done = true;
    for (std::thread& reader : readers) reader.join();
    // Shows that the readers made progress during the writing instead of waiting for its end.
    EXPECT_GT(reads, 100);
    EXPECT_EQ(failures, 0);
    writer.tell();
    writer.await();
    // 3 tiles from make and 2000 from the change, visible to a workspace that was opened before
    // the commit.
    EXPECT_EQ(tiles(workspace.get()).size(), 2003u);
    // Releases the last await of the other process, which kept its workspace open while the tiles
    // were counted.
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
}

TEST_F(RasterAccess, OtherThreadsReadTheLastFinishedState) {
    auto workspace = open(file);
    make(workspace.get());
    // Joins at once, so the steps run one after another and only the thread's identity differs.
    const auto elsewhere = [](auto work) { std::thread(work).join(); };
    {
        // It is never committed, so the end of the block undoes all that is written in it, by
        // whichever thread.
        RasterChange change(workspace.get());
        ASSERT_EQ(change.begin(), S_OK);
        ASSERT_EQ(putTiles(workspace.get(), 3, 1, 'b'), S_OK);
        ASSERT_EQ(CreateRasterTables(workspace.get(), L"second"), S_OK);
        EXPECT_EQ(tiles(workspace.get()), "aaab");
        // A thread outside the change sees neither its tile nor its new table, in the row count as
        // well as in the rows.
        elsewhere([&] {
            int64_t rows = 0;
            table(workspace.get(), L"fras_blk_dem")->RowCount(nullptr, &rows);
            EXPECT_EQ(rows, 3);
            EXPECT_EQ(tiles(workspace.get()), "aaa");
            EXPECT_FALSE(table(workspace.get(), L"fras_ras_second"));
        });
        elsewhere([&] {
            // With the helper, this thread takes part in the change: it sees the uncommitted "b"
            // and may add a tile of its own.
            const RasterChangeHelper helper(workspace.get());
            EXPECT_EQ(putTiles(workspace.get(), 4, 1, 'c'), S_OK);
            EXPECT_EQ(tiles(workspace.get()), "aaabc");
        });
        // The workers see the uncommitted tiles too, without creating a helper here.
        EXPECT_EQ(runWorkers(4, 4, [&](int64_t, int32_t) { return tiles(workspace.get()) == "aaabc" ? S_OK : E_FAIL; }), S_OK);
        auto& database = *dynamic_cast<workspaces::TransactionalWorkspace*>(workspace.get())->database;
        // Without patience the refusal comes at once. Waiting would be in vain, since the thread
        // that holds the change is itself waiting in join.
        database.patience = std::chrono::seconds(0);
        elsewhere([&] { EXPECT_EQ(putTiles(workspace.get(), 5, 1, 'd'), TABLE_E_LOCKED); });  // the writer may be waiting for this thread
        // Gives the thread further down time to wait until the outer change is committed.
        database.patience = std::chrono::seconds(60);
    }
    EXPECT_EQ(tiles(workspace.get()), "aaa");  // rolled back
    EXPECT_FALSE(table(workspace.get(), L"fras_ras_second"));

    RasterChange whole(workspace.get());
    ASSERT_EQ(whole.begin(), S_OK);
    {
        // A change within a change: without a commit it takes back only its own "x", and tile 3
        // can then be written as "b" in the outer one.
        RasterChange part(workspace.get());
        ASSERT_EQ(part.begin(), S_OK);
        putTiles(workspace.get(), 3, 1, 'x');
    }
    putTiles(workspace.get(), 3, 1, 'b');
    // If the thread starts only after the commit, the result is the same.
    std::thread other([&] { EXPECT_EQ(putTiles(workspace.get(), 4, 1, 'c'), S_OK); });  // waits for its turn
    EXPECT_EQ(whole.commit(), S_OK);
    // Joining before the commit would block: the thread waits for the change that is held here.
    other.join();
    EXPECT_EQ(tiles(workspace.get()), "aaabc");
}

TEST_F(RasterAccess, ASnapshotShowsOneState) {
    auto workspace = open(file);
    make(workspace.get());
    std::thread([&] {
        const RasterSnapshot oneState(workspace.get());
        // The write is finished before the snapshot's first read. That "aaa" is still seen shows
        // that the state is fixed when the snapshot is constructed, not when it is first used.
        std::thread([&] { EXPECT_EQ(putTiles(workspace.get(), 3, 1, 'b'), S_OK); }).join();
        int64_t rows = 0;
        table(workspace.get(), L"fras_blk_dem")->RowCount(nullptr, &rows);
        EXPECT_EQ(rows, 3);
        EXPECT_EQ(tiles(workspace.get()), "aaa");
    }).join();
    // Outside the snapshot the new tile is visible.
    EXPECT_EQ(tiles(workspace.get()), "aaab");
}

TEST_F(RasterAccess, ARasterInUseIsNeitherDeletedNorRenamed) {
    OtherProcess user([&](OtherProcess& parent) {
        parent.await();
        auto workspace = open(file);
        // The raster counts as in use as long as this pointer holds the lock; reset gives it up.
        std::shared_ptr<tables::TableLock> use;
        EXPECT_EQ(UseRaster(workspace.get(), L"dem", use), S_OK);
        parent.tell();
        parent.await();
        use.reset();
        parent.tell();
        parent.await();
    });
    auto workspace = open(file);
    make(workspace.get());
    // Written as "DEM" and later found for the renamed "dem": the case of the name does not
    // matter.
    ASSERT_EQ(WriteRasterDocument(workspace.get(), L"DEM", L"<metadata/>"), S_OK);
    user.tell();
    user.await();
    const auto name = rasterName(workspace.get(), L"dem");
    ASSERT_TRUE(name);
    const auto deletion = query<IDatasetDeletion>(workspace);
    const auto rename = [&](const wchar_t* from, const wchar_t* to) {
        return query<IDataset>(table(workspace.get(), from))->Rename(BString(to));
    };
    EXPECT_EQ(deletion->DeleteByName(name.get()), TABLE_E_LOCKED);
    EXPECT_EQ(rename(L"fras_ras_dem", L"fras_ras_dtm"), TABLE_E_LOCKED);
    EXPECT_EQ(tiles(workspace.get()), "aaa");
    user.tell();
    user.await();

    String document;
    // A raster consists of four tables, which are renamed one by one. Afterwards its document is
    // found under the new name, and reading the old one yields S_OK with an empty text.
    for (const wchar_t* part : {L"ras", L"bnd", L"aux", L"blk"})
        EXPECT_EQ(rename(String().Format(L"fras_%s_dem", part), String().Format(L"fras_%s_dtm", part)), S_OK);
    EXPECT_EQ(ReadRasterDocument(workspace.get(), L"dtm", document), S_OK);
    EXPECT_EQ(document, L"<metadata/>");
    EXPECT_EQ(ReadRasterDocument(workspace.get(), L"dem", document), S_OK);
    EXPECT_TRUE(document.IsEmpty());
    make(workspace.get());  // its indexes get the names that those of the renamed tables had
    // Collides with fras_blk_dtm although the case differs.
    EXPECT_EQ(rename(L"fras_blk_dem", L"FRAS_BLK_DTM"), DATASET_E_EXISTS);
    // Takes the document along but leaves the new "dem" alone, whose tiles are read below.
    EXPECT_EQ(deletion->DeleteByName(rasterName(workspace.get(), L"dtm").get()), S_OK);
    EXPECT_EQ(ReadRasterDocument(workspace.get(), L"dtm", document), S_OK);
    EXPECT_TRUE(document.IsEmpty());
    EXPECT_EQ(tiles(workspace.get()), "aaa");
    user.tell();
    EXPECT_EQ(user.end(), 0);
}

TEST_F(RasterAccess, ARastersNameKeepsItsDocument) {
    auto workspace = open(file);
    make(workspace.get());
    ComPtr<IPropertySet> document, read;
    Variant title;
    ASSERT_EQ(HxCreateInstance(CLSID_XmlPropertySet, document), S_OK);
    document->SetProperty(L"title"_bstr, Variant(L"Heights"));
    ASSERT_EQ(query<IMetadata>(rasterName(workspace.get(), L"dem"))->put_Metadata(document.get()), S_OK);
    // The name is looked up anew, so the document has to come from what the workspace keeps, not
    // from the object that received it.
    ASSERT_EQ(query<IMetadata>(rasterName(workspace.get(), L"dem"))->get_Metadata(&read), S_OK);
    EXPECT_EQ(read->GetProperty(L"title"_bstr, title.Out()), S_OK);
    EXPECT_EQ(title.Text(), L"Heights");
}

TEST_F(RasterAccess, ReadersWithoutTheRightToWriteSeeWhatIsFinished) {
    if (getuid() != 0) GTEST_SKIP() << "only root can become somebody else";
    // Others may enter the folder and read it, but not create files in it.
    chmod(folder.path().c_str(), 0755);
    OtherProcess reader([&](OtherProcess& parent) {
        parent.await();
        // Sets the real, effective and saved user, so there is no way back to root. It has to
        // precede open, which would otherwise use root's rights.
        EXPECT_EQ(setresuid(65534, 65534, 65534), 0);
        auto workspace = open(file);
        EXPECT_EQ(tiles(workspace.get()), "aaa");
        EXPECT_EQ(CreateRasterTables(workspace.get(), L"mine"), STG_E_ACCESSDENIED);
        parent.tell();
        parent.await();
        EXPECT_EQ(tiles(workspace.get()), "aaab");
        // The tile must be visible both to the workspace that was open during the write and to one
        // opened afterwards.
        workspace.reset();
        EXPECT_EQ(tiles(open(file).get()), "aaab");
        parent.tell();
        parent.await();
    });
    auto workspace = open(file);
    make(workspace.get());
    reader.tell();
    reader.await();
    ASSERT_EQ(putTiles(workspace.get(), 3, 1, 'b'), S_OK);
    reader.tell();
    reader.await();
    reader.tell();
    EXPECT_EQ(reader.end(), 0);
}

// Asks SQLite directly, without a workspace that might change the mode by being opened. The text
// stays empty if the statement returns no row.
std::string journalMode(const std::filesystem::path& file, const char* statement = "PRAGMA journal_mode") {
    sqlite3* database = nullptr;
    std::string mode;
    sqlite3_open(file.c_str(), &database);
    sqlite3_exec(
        database, statement,
        [](void* found, int, char** values, char**) {
            *static_cast<std::string*>(found) = values[0];
            // Any other value would make sqlite3_exec stop with an error.
            return 0;
        },
        &mode, nullptr);
    sqlite3_close(database);
    return mode;
}

TEST_F(RasterAccess, TheLogComesThoughOthersReadAndGoesWhenItIsOurs) {
    // The workspace is closed at the end of this statement, so the mode below is the one that it
    // leaves behind.
    make(open(file).get());
    EXPECT_EQ(journalMode(file), "delete");
    OtherProcess reader([&](OtherProcess& parent) {  // holds the file for a moment, as every search does
        sqlite3* database = nullptr;
        sqlite3_open(file.c_str(), &database);
        // BEGIN alone takes no lock; only the SELECT makes the connection a reader, until COMMIT.
        sqlite3_exec(database, "BEGIN; SELECT count(*) FROM sqlite_master", nullptr, nullptr, nullptr);
        parent.tell();
        usleep(100000);
        sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);
        sqlite3_close(database);
    });
    {
        auto workspace = open(file);
        reader.await();
        // The reader may still hold its lock for up to about 0.1 seconds, so the switch to the log
        // must wait for it instead of giving up.
        ASSERT_EQ(putTiles(workspace.get(), 3, 1, 'b'), S_OK);
        EXPECT_TRUE(std::filesystem::exists(file.string() + "-wal"));
        EXPECT_EQ(reader.end(), 0);
    }
    EXPECT_EQ(journalMode(file), "delete");
    // Only the database is left: the log and its index file are gone.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);

    EXPECT_EQ(journalMode(file, "PRAGMA journal_mode = WAL"), "wal");  // as another program left it
    EXPECT_EQ(tiles(open(file).get()), "aaab");
    // The workspace found the log already in use, so closing it does not switch the mode back.
    EXPECT_EQ(journalMode(file), "wal");
}

}

}
