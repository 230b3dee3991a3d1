/*
 * Checks tables kept in GeoPackage files through the COM interfaces of workspace, table, row and
 * cursor, and looks at the same files with GDAL, plain SQLite and directory listings. The fixture
 * opens a workspace in a temporary folder and makes a table "Cities" there. Tests that need the
 * file closed let go of the table and then of the workspace, and open it again. Tests of sharing
 * fork a second process and lead both through fixed steps, in which tell() releases the partner
 * from its await(). Delays stand where one side has to be inside a blocking call, which it cannot
 * announce.
 */
#include <fstream>
#include <thread>
#include <gdal.h>
#include <gtest/gtest.h>
#include <ogr_api.h>
#include <ogr_srs_api.h>
#include <sqlite3.h>
#include "Modules/testing/otherUsers.h"
#include "Modules/testing/testing.h"
#include "objects/table/TableLocks.h"

inline namespace tessarin {

namespace {

using testing_support::TemporaryFolder, testing_support::openWorkspace, testing_support::makeTable, testing_support::rows;

// Puts the values into the first fields by position and leaves the others unset, so an empty list
// makes an empty row. The cursor is local and released on return. The id passes through double
// because it can come as VT_I4 or VT_I8; whole numbers are exact there up to 2^53. Uses EXPECT,
// since googletest's ASSERT macros need a function that returns void.
int64_t insert(ITable* table, std::initializer_list<Variant> values = {}) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    Variant id;
    int32_t index = 0;
    EXPECT_EQ(table->Insert(VARIANT_FALSE, &cursor), S_OK);
    EXPECT_EQ(table->CreateRowBuffer(&buffer), S_OK);
    for (const Variant& value : values) EXPECT_EQ(buffer->put_Value(index++, value), S_OK);
    EXPECT_EQ(cursor->InsertRow(buffer.get(), id.Out()), S_OK);
    return int64_t(double(id));
}

// Starts from -1, which no table can have as its count, so a call that fails without writing a
// result cannot be mistaken for an empty table.
int64_t rowCount(ITable* table, IQueryFilter* filter = nullptr) {
    int64_t count = -1;
    EXPECT_EQ(table->RowCount(filter, &count), S_OK);
    return count;
}

// The default "*" asks for every field. A shorter list leaves the fields it omits empty in the
// rows that are read.
ComPtr<IQueryFilter> where(const wchar_t* clause, const wchar_t* subFields = L"*") {
    ComPtr<IQueryFilter> filter;
    HxCreateInstance(CLSID_QueryFilter, filter);
    filter->put_WhereClause(BString(clause));
    filter->put_SubFields(BString(subFields));
    return filter;
}

// The members depend on their order: the folder has to exist before the workspace opens a file in
// it, and destruction runs backwards, so table and workspace are released before the folder goes.
// A test that wants the file closed has to reset both pointers, not just the workspace.
struct GeodatabaseTables : testing::Test {
    TemporaryFolder folder;
    ComPtr<IWorkspace> workspace = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg");
    ComPtr<ITable> table = makeTable(workspace.get(), L"Cities",
                                     {{L"Name", norvFieldText},
                                      {L"Count", norvFieldInteger},
                                      {L"Area", norvFieldDouble},
                                      {L"Founded", norvFieldDate},
                                      {L"Seal", norvFieldBlob}});
    // Founded and Seal stay null. Area is written as 0 when it is left out, so rows made here do
    // not match "Area IS NULL".
    void add(const wchar_t* name, int32_t count, double area = 0) { insert(table.get(), {Variant(name), Variant(count), Variant(area)}); }
    // Gives the names of the selected rows as one text such as "a / b", with "null" for a missing
    // value. A clause that is refused comes out as a ComError. The field is asked for in lower
    // case, so this also relies on names being matched without regard to case.
    std::string names(const wchar_t* clause = nullptr) { return rows(table.get(), {L"name"}, clause); }
};

// Stores values whose types differ from those of their fields, and expects the types of the fields
// after reopening: the double 7.0 returns as a 32-bit integer and the text "1.5" as a double.
TEST_F(GeodatabaseTables, KeepValuesWithTheirTypes) {
    ComPtr<IMemoryBlobStream> seal;
    HxCreateInstance(CLSID_MemoryBlobStream, seal);
    seal->Write("wax", 3, nullptr);  // the position is now at its end
    Variant founded;
    founded.vt = VT_DATE;
    founded.date = 44381.5000115741;  // one second past noon
    // The quotes, the semicolon and the two dashes would end or cut short a statement that had the
    // text pasted into it. The blob has to be stored from its beginning although its position is
    // at the end.
    EXPECT_EQ(insert(table.get(), {Variant(L"Zürich 'N\"; --"), Variant(7.0), Variant(L"1.5"), founded, Variant(seal)}), 1);
    // A row without values is allowed. It is the one that "Count IS NULL" finds further down, with
    // its name shown as "null".
    EXPECT_EQ(insert(table.get()), 2);

    table.reset();
    workspace.reset();  // closed, and opened again
    workspace = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg");
    // Opened as "cities" although it was made as "Cities".
    ASSERT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"cities"_bstr, &table), S_OK);
    ComPtr<IRow> row;
    ASSERT_EQ(table->GetRow(1, &row), S_OK);
    // One type per position. The first five belong to the fields listed in the fixture, the sixth
    // to a field that the table has beyond them.
    const VARTYPE types[] = {VT_BSTR, VT_I4, VT_R8, VT_DATE, VT_UNKNOWN, VT_I4};
    Variant values[6];
    for (int32_t i = 0; i < 6; ++i) {
        EXPECT_EQ(row->get_Value(i, values[i].Out()), S_OK);
        EXPECT_EQ(values[i].vt, types[i]) << i;
    }
    // Zeroed and longer than the blob, so the three bytes read are followed by a terminator and
    // can be compared as a string. Asking for 8 bytes where 3 exist still succeeds.
    char bytes[8] = {};
    EXPECT_EQ(values[0].Text(), L"Zürich 'N\"; --");
    // The unit is days: 1e-9 is just under a tenth of a millisecond, so the second past noon has
    // to survive, while the last digits of the double may change.
    EXPECT_NEAR(values[3].date, founded.date, 1e-9);
    EXPECT_EQ(query<IStream>(values[4].Object())->Read(bytes, 8, nullptr), S_OK);
    EXPECT_STREQ(bytes, "wax");
    EXPECT_EQ(names(L"Count IS NULL"), "null");
    // The two rows have the ids 1 and 2, so 3 is the first that is missing.
    EXPECT_EQ(table->GetRow(3, &row), DATASET_E_MISSING);
}

TEST_F(GeodatabaseTables, AreReadByOtherPrograms) {
    add(L"Bern", 7);
    // GDAL is to see the file as it is at rest, so everything that holds it open goes first.
    table.reset();
    workspace.reset();
    GDALAllRegister();
    const GDALDatasetH file = GDALOpenEx((folder / "data.gpkg").c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    ASSERT_TRUE(file);
    const OGRLayerH layer = GDALDatasetGetLayerByName(file, "Cities");
    ASSERT_TRUE(layer);
    // The feature id that GDAL uses is the object id, here 1 for the first row.
    const OGRFeatureH feature = OGR_L_GetFeature(layer, 1);
    ASSERT_TRUE(feature);
    EXPECT_STREQ(OGR_F_GetFieldAsString(feature, OGR_F_GetFieldIndex(feature, "Name")), "Bern");
    // A date field has to be declared with its time of day; as a plain date, GDAL would report
    // OFTDate.
    EXPECT_EQ(OGR_Fld_GetType(OGR_F_GetFieldDefnRef(feature, OGR_F_GetFieldIndex(feature, "Founded"))), OFTDateTime);
    OGR_F_Destroy(feature);
    GDALClose(file);
    // Counted after both programs have closed the file, as either may keep a journal or log beside
    // it while it is open. A folder of locks would count too.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);  // one plain file
}

TEST_F(GeodatabaseTables, UnderstandTheClausesOfTheirCallers) {
    // The ids are 1 to 4 in this order. The names differ in case and first character to show how
    // text is ordered, and the counts 3, 1, 2, 4 do not follow the ids.
    add(L"a", 3, 2.5); add(L"B", 1, 1); add(L"-c", 2, 7); add(L"0", 4);
    EXPECT_EQ(workspace->ExecuteSQL(L"UPDATE Cities SET Founded = date '2021-07-04 06:00:00' WHERE OBJECTID IN ( 2 )"_bstr), S_OK);
    // Pairs of a clause and the names it selects, which come in the order of their ids: "OBJECTID
    // IN ( 4,3 )" gives row 3 before row 4. A date without a time means midnight, so the range up
    // to 05:59:59 ends one second before the value of "B" and selects nothing.
    const std::pair<const wchar_t*, const char*> cases[] = {
        {L"COUNT >= 2 and name <> '0'", "a / -c"},
        {L"Count IN ( 1, 4 )", "B / 0"},
        {L"( Area BETWEEN 2.49999 AND 2.50001 OR Area IS NULL )", "a"},
        {L"Count = (SELECT MIN(Count) FROM Cities)", "B"},
        {L"Name < '0'", "-c"},  // by code: '-' before '0' before 'A' before 'a'
        {L"Name >= 'A' AND Name < 'a'", "B"},
        {L"Founded = date '2021-07-04 06:00:00'", "B"},
        {L"Founded BETWEEN date '2021-07-04' AND date '2021-07-04 05:59:59'", ""},
        {L"OBJECTID IN ( 4,3 )", "-c / 0"}};
    for (const auto& [clause, expected] : cases) EXPECT_EQ(names(clause), expected) << String(clause).ToUtf8();
    // Each of these has to fail as a whole and not select something else. They would close the
    // bracket around the clause, begin a second statement, hide what follows in a comment or leave
    // a text open. The others name a field that does not exist, put a text in double quotes, which
    // in SQL stand for names, refer to a parameter without a value, or give a day that February
    // does not have.
    for (const wchar_t* clause : {L"1=1) OR (1=1", L"1=1; DELETE FROM Cities", L"1=1 -- x", L"Name = 'open", L"Missing = 1",
                                  L"Name = \"a\"", L"Count = ?1", L"Founded = date '2021-02-30'"})
        EXPECT_THROW(names(clause), ComError) << String(clause).ToUtf8();

    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    Variant left, read;
    // Asks for one field that exists and one that does not; the unknown one is no error.
    ASSERT_EQ(table->Search(where(L"Count = 3", L"name,missing").get(), VARIANT_TRUE, &cursor), S_OK);
    ASSERT_EQ(cursor->NextRow(&row), S_OK);
    row->get_Value(0, read.Out());
    // Area is 2.5 in this row but was not asked for, so it reads as empty.
    row->get_Value(2, left.Out());
    EXPECT_TRUE(read.IsText() && left.IsEmpty());  // positions stay
}

// Bulk edits come as SQL text. Single UPDATE and DELETE statements are run, and anything that
// would do more is turned down.
TEST_F(GeodatabaseTables, TakeTheStatementsOfBulkEdits) {
    for (int32_t i = 1; i <= 5; ++i) add(L"x", i);
    EXPECT_EQ(workspace->ExecuteSQL(L"UPDATE Cities SET Name = 'y' WHERE OBJECTID IN ( 1,2 )"_bstr), S_OK);
    // Rows 1 and 2 are called 'y' by now, but the ids are 2 and 3, so row 2 alone meets both
    // conditions. That leaves the counts 1, 3, 4 and 5.
    EXPECT_EQ(workspace->ExecuteSQL(L"DELETE FROM Cities WHERE  Name = 'y' AND OBJECTID IN ( 2,3 )"_bstr), S_OK);
    // The first one begins with a valid DELETE, which must not run either: the rows compared below
    // would be gone.
    for (const wchar_t* statement :
         {L"DELETE FROM Cities; DROP TABLE Cities", L"ATTACH '/tmp/x' AS x", L"PRAGMA writable_schema = 1", L"COMMIT", L""})
        EXPECT_LT(workspace->ExecuteSQL(BString(statement)), 0);
    EXPECT_EQ(rows(table.get(), {L"Count"}), "1 / 3 / 4 / 5");
}

TEST_F(GeodatabaseTables, CanBeMadeAgainAfterTheyWereDropped) {
    // The name has to be entirely free afterwards. Whatever was still recorded for the old table
    // would hinder the new one or be taken for its own. Renaming, further down, has to free the
    // name in the same way.
    ASSERT_EQ(workspace->ExecuteSQL(L"DROP TABLE cities"_bstr), S_OK);
    table = makeTable(workspace.get(), L"Cities", {{L"Name", norvFieldText}}, {{L"a"}});
    EXPECT_EQ(names(), "a");
    ASSERT_EQ(workspace->ExecuteSQL(L"ALTER TABLE Cities RENAME TO Towns"_bstr), S_OK);
    // The table renamed to "Towns" still holds "a"; the new "Cities" must show nothing but its own
    // "b".
    table = makeTable(workspace.get(), L"Cities", {{L"Name", norvFieldText}}, {{L"b"}});
    EXPECT_EQ(names(), "b");

    // Filled by UseRaster. The raster counts as used for as long as this pointer, or a copy of it,
    // exists.
    std::shared_ptr<tables::TableLock> use;
    // Builds a statement for one of the raster's tables, such as "DROP TABLE fras_bnd_dem" from
    // "bnd".
    const auto drop = [&](const char* part) {
        return workspace->ExecuteSQL(BString(String816(std::string("DROP TABLE fras_") + part + "_dem")));
    };
    ASSERT_EQ(CreateRasterTables(workspace.get(), L"dem"), S_OK);
    ASSERT_EQ(UseRaster(workspace.get(), L"dem", use), S_OK);
    // Using the raster protects each of its four tables, not just the one that lists it.
    for (const char* part : {"ras", "bnd", "aux", "blk"}) EXPECT_EQ(drop(part), TABLE_E_LOCKED) << part;
    use.reset();
    for (const char* part : {"ras", "bnd", "aux", "blk"}) EXPECT_EQ(drop(part), S_OK) << part;
    // Works again because the four tables are gone; for a raster that exists the answer would be
    // DATASET_E_EXISTS.
    EXPECT_EQ(CreateRasterTables(workspace.get(), L"dem"), S_OK);
}

// Deleted here, and by another program that deletes only the table itself.
TEST_F(GeodatabaseTables, TakeNothingOverFromALayerOfAnotherProgram) {
    GDALAllRegister();
    // The first round drops the layer through the workspace. The second does it with plain SQLite,
    // which removes the table but leaves what GeoPackage records about it in other tables,
    // including the layer's spatial index.
    for (const bool elsewhere : {false, true}) {
        const std::filesystem::path path = folder / (elsewhere ? "b.gpkg" : "a.gpkg");
        const GDALDatasetH file = GDALCreate(GDALGetDriverByName("GPKG"), path.c_str(), 0, 0, 0, GDT_Unknown, nullptr);
        const OGRLayerH old = GDALDatasetCreateLayer(file, "Places", nullptr, wkbPoint, nullptr);
        for (int i = 0; i < 3; ++i) {
            const OGRFeatureH feature = OGR_F_Create(OGR_L_GetLayerDefn(old));
            const OGRGeometryH point = OGR_G_CreateGeometry(wkbPoint);
            // Far from the square stored later, so that entries left from these points cannot pass
            // for entries of the new row.
            OGR_G_SetPoint_2D(point, 0, 50, 50);
            // Hands the point over to the feature, which frees it; the point must not be destroyed
            // here as well.
            OGR_F_SetGeometryDirectly(feature, point);
            ASSERT_EQ(OGR_L_CreateFeature(old, feature), OGRERR_NONE);
            OGR_F_Destroy(feature);
        }
        // Has to come before the file is opened by anyone else, since GDAL may still be writing
        // the layer and its index until then.
        GDALClose(file);
        if (elsewhere) {
            sqlite3* connection = nullptr;
            sqlite3_open(path.c_str(), &connection);
            EXPECT_EQ(sqlite3_exec(connection, "DROP TABLE Places", nullptr, nullptr, nullptr), SQLITE_OK);
            sqlite3_close(connection);
        }
        {
            const auto other = openWorkspace(CLSID_SqlWorkspaceFactory, path);
            if (!elsewhere) { EXPECT_EQ(other->ExecuteSQL(L"DROP TABLE Places"_bstr), S_OK); }
            // The same name in other letters, so leftovers of "Places" would be matched to this
            // table as well.
            const auto places = makeTable(other.get(), L"places", {{L"Shape", norvFieldGeometry}});
            ComPtr<IPolygon> square;
            HxCreateInstance(CLSID_Polygon, square);
            query<IRectangleShape>(square)->SetRectangle(makeEnvelope(0, 0, 5, 5).get());
            insert(places.get(), {Variant(square)});
        }
        // The block above has ended, so its table and workspace are released and GDAL reads a
        // finished file.
        const GDALDatasetH now = GDALOpenEx(path.c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
        const OGRLayerH layer = GDALDatasetGetLayerByName(now, "places");
        ASSERT_TRUE(layer);
        // One new row against three old points: a count or contents taken over from the old layer
        // would show here.
        EXPECT_EQ(OGR_L_GetFeatureCount(layer, TRUE), 1);
        // The window from 1 to 2 lies inside the new square from 0 to 5 and far from the old
        // points at 50. The row has to be found by its present shape.
        OGR_L_SetSpatialFilterRect(layer, 1, 1, 2, 2);
        EXPECT_EQ(OGR_L_GetFeatureCount(layer, TRUE), 1);
        GDALClose(now);
    }
}

// Never change these three tables: people's geodatabases contain them.
TEST_F(GeodatabaseTables, CanBeAddedToStoredGeodatabases) {
    GDALAllRegister();
    // Begins with an empty GeoPackage made by GDAL, so the three tables created next are the sole
    // ones in it that belong to this program's own format.
    GDALClose(GDALCreate(GDALGetDriverByName("GPKG"), (folder / "old.gpkg").c_str(), 0, 0, 0, GDT_Unknown, nullptr));
    sqlite3* connection = nullptr;
    sqlite3_open((folder / "old.gpkg").c_str(), &connection);
    constexpr const char* ownTables = R"(
        CREATE TABLE norv_fields (table_name TEXT NOT NULL, column_name TEXT NOT NULL, alias TEXT, type INTEGER, length INTEGER,
          precision INTEGER, scale INTEGER, required INTEGER, editable INTEGER, default_value,
          PRIMARY KEY (table_name, column_name)) WITHOUT ROWID;
        CREATE TABLE norv_ids (table_name TEXT NOT NULL PRIMARY KEY, last_id INTEGER NOT NULL) WITHOUT ROWID;
        CREATE TABLE norv_references (srs_id INTEGER NOT NULL PRIMARY KEY, reference BLOB NOT NULL))";
    EXPECT_EQ(sqlite3_exec(connection, ownTables, nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(connection);
    // Replaces the workspace of the fixture; its table, which still belongs to the first file,
    // follows in the next line.
    workspace = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "old.gpkg");
    // Uses text, geometry, rows and a spatial reference at once, so that writing a table has to
    // get along with the stored definitions as they are.
    table = makeTable(workspace.get(), L"Places", {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}}, {{L"a"}, {L"b"}}, 32632);
    EXPECT_EQ(table->DeleteSearchedRows(where(L"Name = 'b'").get()), S_OK);
    // Row 2 has just been deleted. Counting on from the largest id left would give 2 again, but
    // the answer has to be 3.
    EXPECT_EQ(insert(table.get()), 3);
}

// Deletes rows in three ways, by row, by filter and by SQL, and inserts one after each. The new id
// has to continue from the highest one ever given, even when the table is empty: 4, 5 and 6.
TEST_F(GeodatabaseTables, NeverGiveAnObjectIdTwice) {
    for (int i = 0; i < 3; ++i) add(L"x", i);
    ComPtr<IRow> row;
    ASSERT_EQ(table->GetRow(3, &row), S_OK);
    EXPECT_EQ(row->Delete(), S_OK);
    EXPECT_EQ(insert(table.get()), 4);
    // No filter means every row.
    EXPECT_EQ(table->DeleteSearchedRows(nullptr), S_OK);
    EXPECT_EQ(insert(table.get()), 5);
    EXPECT_EQ(workspace->ExecuteSQL(L"DELETE FROM Cities"_bstr), S_OK);
    EXPECT_EQ(insert(table.get()), 6);

    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    table->Insert(VARIANT_FALSE, &cursor);
    table->CreateRowBuffer(&buffer);
    // An id above 2^32, which is 4294967296, so it gets lost wherever an id passes through 32
    // bits.
    query<IRowObjectId>(buffer)->put_OID(5000000000);
    EXPECT_EQ(query<IPresetIdCursor>(cursor)->InsertRowWithId(buffer.get()), S_OK);
    // The same buffer again, hence the same id: it is taken and has to be refused.
    EXPECT_LT(query<IPresetIdCursor>(cursor)->InsertRowWithId(buffer.get()), 0);
    Variant id;
    // InsertRow gives ids of its own even though the buffer was given one, and it counts on from
    // the preset 5000000000.
    for (int64_t expected = 5000000001; expected < 5000000004; ++expected) {
        EXPECT_EQ(cursor->InsertRow(buffer.get(), id.Out()), S_OK);
        // Ids of this size do not fit into VT_I4, the type in which small ones can arrive.
        EXPECT_EQ(id.vt, VT_I8);
        EXPECT_EQ(id.llVal, expected);
    }
    EXPECT_EQ(table->GetRow(5000000003, &row), S_OK);  // with the returned id
}

// A blob is read when its row is inserted, not when it is put into the buffer, so a stream that
// fails shows up in InsertRow. Cursor and buffer have to stay usable afterwards.
TEST_F(GeodatabaseTables, RefuseBlobsThatCannotBeRead) {
    struct ShortStream final : ComObject<ShortStream, IStream> {  // ends before its stated size, as if a server failed
        HRESULT Read(void*, uint32_t, uint32_t* read) override { *read = 0; return S_OK; }
        HRESULT Write(const void*, uint32_t, uint32_t*) override { return E_NOTIMPL; }
        // Origin 2 is STREAM_SEEK_END, the usual way to ask a stream for its length. The answer is
        // 10 bytes, of which Read then delivers none while still reporting success.
        HRESULT Seek(int64_t, uint32_t origin, uint64_t* position) override {
            if (position) *position = origin == 2 ? 10 : 0;
            return S_OK;
        }
    };
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ComPtr<IRow> row;
    Variant id;
    add(L"x", 1);
    table->Insert(VARIANT_FALSE, &cursor);
    table->CreateRowBuffer(&buffer);
    EXPECT_EQ(buffer->put_Value(4, Variant(makeObject<ShortStream>())), S_OK);
    EXPECT_LT(cursor->InsertRow(buffer.get(), nullptr), 0);
    // Takes the bad stream out of the buffer, so that the same cursor can show it has recovered.
    EXPECT_EQ(buffer->put_Value(4, Variant()), S_OK);
    EXPECT_EQ(cursor->InsertRow(buffer.get(), id.Out()), S_OK);
    // The refused row must not put the cursor's numbering out of step with the table: the id it
    // returns has to lead to the row just stored.
    EXPECT_EQ(table->GetRow(int32_t(id), &row), S_OK);  // with the returned id
}

// A change that could not be written has to remain pending in the row, so that a second Store
// writes it once there is room.
TEST_F(GeodatabaseTables, StoreWhatAFullDiskRefused) {
    add(L"Rome", 1);
    ComPtr<IRow> row;
    rlimit unlimited;
    ASSERT_EQ(table->GetRow(1, &row), S_OK);
    EXPECT_EQ(row->put_Value(0, Variant(L"Bern")), S_OK);
    getrlimit(RLIMIT_FSIZE, &unlimited);
    // Lowers the soft limit alone. The hard limit stays, because a process without privileges
    // could not raise it again.
    const rlimit full{0, unlimited.rlim_max};
    // Writing beyond the limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write fails with an error instead, much as on a full disk.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_LT(row->Store(), 0);
    // The limit is lifted before the signal gets its old handler back; in the reverse order a
    // write in between could end the process.
    setrlimit(RLIMIT_FSIZE, &unlimited);
    signal(SIGXFSZ, handler);
    // The value is not set again. A row that took itself for stored after the failure would write
    // nothing here, and the name would still be "Rome".
    EXPECT_EQ(row->Store(), S_OK);
    EXPECT_EQ(names(), "Bern");
}

// The threads share one table object while a raster change is open on the same workspace. They are
// joined before the change goes out of scope.
TEST_F(GeodatabaseTables, AreUsedOnManyThreadsWhileARasterIsSaved) {
    RasterChange change(workspace.get());
    ASSERT_EQ(change.begin(), S_OK);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            int32_t index = 0;
            // Name is field 0. The loop ends at the first other answer and leaves it in index for
            // the check below.
            for (int k = 0; k < 50000 && index == 0; ++k) table->FindField(L"Name"_bstr, &index);
            EXPECT_EQ(index, 0);
        });
    for (std::thread& thread : threads) thread.join();
}

// Overwrites one page after another with zeros, each time in a fresh copy of the file. Each copy
// must either raise an error or still give the right count and a spatial reference; a wrong answer
// without an error is the failure looked for.
TEST_F(GeodatabaseTables, ReportDamagedPages) {
    constexpr size_t pageSize = 4096;
    const auto selection = testing_support::create<IQueryFilter>(CLSID_QueryFilter);
    const auto ids = testing_support::create<IFIDSet>(CLSID_FIDSet);
    query<IQueryFilterIds>(selection)->putref_FIDSet(ids.get());
    // Two names of 3000 characters do not fit into 4096 bytes, so the rows spread over several
    // pages and damage can hit single ones.
    const std::wstring name(3000, L'x');  // a page per row
    for (int32_t id = 1; id <= 5; ++id) ids->Add(id);
    makeTable(workspace.get(), L"Places", {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}},
              std::vector<std::vector<Variant>>(5, {Variant(name.c_str())}), 25832);
    // The copies below need a complete file that nobody is writing to.
    table.reset();
    workspace.reset();

    int32_t readable = 0;  // the damage may be elsewhere
    // Starts behind the first page, which holds the header of the SQLite file.
    for (size_t page = 1; page < std::filesystem::file_size(folder / "data.gpkg") / pageSize; ++page) {
        std::filesystem::copy_file(folder / "data.gpkg", folder / "damaged.gpkg", std::filesystem::copy_options::overwrite_existing);
        // Opened for reading and writing because writing alone would empty the file. The stream is
        // a temporary, so the zeros are written out before the workspace opens the copy.
        std::fstream(folder / "damaged.gpkg", std::ios::in | std::ios::out).seekp(page * pageSize) << std::string(pageSize, '\0');
        try {
            const auto damaged = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "damaged.gpkg");
            ComPtr<ITable> places;
            ComPtr<ISpatialReference> reference;
            int64_t count = 0;
            testing_support::check(query<ITableWorkspace>(damaged)->OpenTable(L"Places"_bstr, &places));
            // Counts through a set of ids, so the rows have to be looked up one by one.
            testing_support::check(places->RowCount(selection.get(), &count));
            query<IGeoDataset>(places)->get_SpatialReference(&reference);
            EXPECT_EQ(count, 5) << page;
            EXPECT_TRUE(reference) << page;
            ++readable;
        } catch (const ComError&) {}  // reported
    }
    // Without this the test would also pass if no copy could be opened at all.
    EXPECT_GT(readable, 0);
}

// Copies a table into itself through a reading and a writing cursor. Were new rows visible to the
// reader, it would go on without end.
TEST_F(GeodatabaseTables, ReadAsTheyWereAtTheCursorsOpening) {
    for (int32_t i = 0; i < 3000; ++i) add(L"x", i);
    ComPtr<ICursor> source, target, update;
    ComPtr<IRow> row;
    ASSERT_EQ(table->Search(nullptr, VARIANT_TRUE, &source), S_OK);
    ASSERT_EQ(table->Insert(VARIANT_TRUE, &target), S_OK);
    // ends, though the table grows with every row
    while (source->NextRow(&row) == S_OK) ASSERT_EQ(target->InsertRow(row.get(), nullptr), S_OK);
    // Asking again after the end gives the end again, not the rows added meanwhile.
    EXPECT_EQ(source->NextRow(&row), S_FALSE);
    // The 3000 old and 3000 new rows, with the inserting cursor still open: reading through the
    // same workspace sees what the cursor has written so far.
    EXPECT_EQ(rowCount(table.get()), 6000);  // before the cursor commits

    // The counts 0, 1 and 2 occur twice by now, in the originals and in the copies, so the cursor
    // visits six rows.
    ASSERT_EQ(table->Update(where(L"Count < 3").get(), VARIANT_FALSE, &update), S_OK);
    for (int i = 0; update->NextRow(&row) == S_OK; ++i) {
        // Every second row goes and the others are changed, which leaves three of the six. Neither
        // kind of edit may disturb the cursor's way through the rest.
        if (i % 2) { EXPECT_EQ(update->DeleteRow(), S_OK); continue; }
        row->put_Value(0, Variant(L"changed"));
        EXPECT_EQ(update->UpdateRow(row.get()), S_OK);
    }
    EXPECT_EQ(names(L"Count < 3"), "changed / changed / changed");
}

// One cursor writes before, during and after a transaction of the caller. Aborting must take back
// the rows written inside it and no others, and the cursor has to go on working.
TEST_F(GeodatabaseTables, FollowTheCallersTransaction) {
    auto transactions = query<ITransactions>(workspace);
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    // Starts as true, so that the false expected below must come from the call.
    VARIANT_BOOL open = VARIANT_TRUE;
    table->Insert(VARIANT_FALSE, &cursor);
    table->CreateRowBuffer(&buffer);
    const auto write = [&](const wchar_t* name) {
        buffer->put_Value(0, Variant(name));
        ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
    };
    write(L"before");
    EXPECT_EQ(transactions->get_InTransaction(&open), S_OK);
    EXPECT_EQ(open, VARIANT_FALSE);  // only a cursor writes
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    // Transactions do not nest; the refused call leaves the first one open.
    EXPECT_EQ(transactions->StartTransaction(), E_FAIL);
    write(L"inside"); write(L"inside");
    EXPECT_EQ(names(), "before / inside / inside");
    write(L"inside");  // still buffered when the transaction ends
    ASSERT_EQ(transactions->AbortTransaction(), S_OK);
    write(L"after"); write(L"after");
    // Releases the cursor, so that what it still holds is written before the names are read.
    cursor.reset();
    EXPECT_EQ(names(), "before / after / after");
}

// Another connection reads the file at two awkward moments: when the first change begins and when
// a later one is committed. With SQLite's rollback journal, a reader would hold up the commit.
TEST_F(GeodatabaseTables, AreWrittenWhileOthersRead) {
    table.reset();
    workspace.reset();
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open((folder / "data.gpkg").c_str(), &other), SQLITE_OK);
    // BEGIN alone takes no lock in SQLite. The SELECT takes it, and the transaction keeps it until
    // stop() commits.
    const auto read = [&] { EXPECT_EQ(sqlite3_exec(other, "BEGIN; SELECT * FROM Cities", nullptr, nullptr, nullptr), SQLITE_OK); };
    const auto stop = [&] { EXPECT_EQ(sqlite3_exec(other, "COMMIT", nullptr, nullptr, nullptr), SQLITE_OK); };
    workspace = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg");
    ASSERT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"Cities"_bstr, &table), S_OK);
    const auto transactions = query<ITransactions>(workspace);
    read();  // also when the first change begins
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    add(L"a", 1);
    stop();
    ASSERT_EQ(transactions->CommitTransaction(), S_OK);
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    add(L"b", 2);
    read();
    // The point of the second round: the commit has to succeed although the reader has not
    // finished.
    EXPECT_EQ(transactions->CommitTransaction(), S_OK);
    stop();
    sqlite3_close(other);
    EXPECT_EQ(names(), "a / b");
}

// On POSIX systems a deleted file stays usable to those who have it open. Changes would seem to
// succeed and vanish with the last handle, so each way of changing something has to report the
// missing file instead.
TEST_F(GeodatabaseTables, TakeNothingOnceTheirFileIsGone) {
    add(L"a", 1);
    ASSERT_TRUE(std::filesystem::remove(folder / "data.gpkg"));  // as other processes do
    EXPECT_EQ(workspace->ExecuteSQL(L"DELETE FROM Cities"_bstr), DATASET_E_MISSING);
    EXPECT_EQ(CreateRasterTables(workspace.get(), L"dem"), DATASET_E_MISSING);
    EXPECT_EQ(table->DeleteSearchedRows(nullptr), DATASET_E_MISSING);
    EXPECT_EQ(query<IDataset>(workspace)->Delete(), DATASET_E_MISSING);
    // Opened at the same path while the old workspace still exists. It has to begin with a new
    // file, without the row or the table of the deleted one.
    const auto next = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg");
    EXPECT_EQ(rowCount(makeTable(next.get(), L"Cities", {{L"Name", norvFieldText}}).get()), 0);
}

// The file disappears while StartTransaction waits for the write lock, so a check made before the
// wait is not enough.
TEST_F(GeodatabaseTables, TakeNothingOnceTheirFileWentWhileTheyWaited) {
    sqlite3* other = nullptr;
    add(L"Rome", 1);
    ASSERT_EQ(sqlite3_open((folder / "data.gpkg").c_str(), &other), SQLITE_OK);
    // Takes the write lock at once, without having written anything, and holds it until the
    // connection is closed.
    ASSERT_EQ(sqlite3_exec(other, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
    std::thread writer([&] { EXPECT_EQ(query<ITransactions>(workspace)->StartTransaction(), DATASET_E_MISSING); });
    // Gives the thread time to reach its wait. If it is slower than that, it finds the file
    // missing from the start, and the expected result is the same.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    std::filesystem::remove(folder / "data.gpkg");
    // Closing ends the open transaction and with it the lock. It comes after the removal, so the
    // writer gets its lock on a file that no longer has a name.
    sqlite3_close(other);
    writer.join();
}

// Four threads insert through one workspace, each with a table object, cursor and buffer of its
// own.
TEST_F(GeodatabaseTables, ServeSeveralThreads) {
    std::vector<std::thread> threads;
    // The number is copied into the thread, since the loop variable changes while the threads run.
    for (int32_t number = 0; number < 4; ++number) threads.emplace_back([&, number] {
        ComPtr<ITable> own;
        ComPtr<ICursor> cursor;
        ComPtr<IRowBuffer> buffer;
        ASSERT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"Cities"_bstr, &own), S_OK);
        ASSERT_EQ(own->Insert(VARIANT_FALSE, &cursor), S_OK);
        own->CreateRowBuffer(&buffer);
        buffer->put_Value(1, Variant(number));
        for (int32_t i = 0; i < 500; ++i) {
            ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
            // After each hundred rows, at i = 99, 199 and so on, the thread has to find exactly
            // its own i + 1 rows, including those its open cursor has just inserted.
            if (i % 100 == 99) { EXPECT_EQ(rowCount(own.get(), where(String().Format(L"Count = %d", number)).get()), i + 1); }
        }
    });
    for (std::thread& thread : threads) thread.join();
    // Four threads times 500 rows.
    EXPECT_EQ(rowCount(table.get()), 2000);
}

// Keys are compared by character code, where '-' comes before the digits and these before the
// letters.
TEST_F(GeodatabaseTables, GiveTilesInKeyOrder) {
    const auto tiles = makeTable(workspace.get(), L"tiles", {{L"rasterband_id", norvFieldInteger}, {L"block_key", norvFieldText}},
                                 {{1, L"0B"}, {1, L"-A"}, {1, L"0A"}, {1, L"1"}, {1, L"A"}});
    // The range includes "1" itself and ends before "A". The rows come in the order of their keys,
    // not in that of their insertion.
    EXPECT_EQ(rows(tiles.get(), {L"block_key"}, L"block_key BETWEEN '-' AND '1'"), "-A / 0A / 0B / 1");
    // Without a condition on the key, the rows keep the order in which they were inserted.
    EXPECT_EQ(rows(tiles.get(), {L"block_key"}, L"rasterband_id = 1"), "0B / -A / 0A / 1 / A");
}

TEST_F(GeodatabaseTables, SelectByIdsAndByShape) {
    const auto places = makeTable(workspace.get(), L"Places", {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}});
    // Squares with sides of 5, with gaps of 5 between them; they get the ids 1 to 3.
    for (const double x : {0.0, 10.0, 20.0}) {
        ComPtr<IPolygon> square;
        HxCreateInstance(CLSID_Polygon, square);
        query<IRectangleShape>(square)->SetRectangle(makeEnvelope(x, 0, x + 5, 5).get());
        insert(places.get(), {Variant(L"x"), Variant(square)});
    }
    ComPtr<ISpatialFilter> near;
    ComPtr<IFIDSet> ids;
    HxCreateInstance(CLSID_SpatialFilter, near);
    HxCreateInstance(CLSID_FIDSet, ids);
    // The window from 4 to 12 meets the first square, which ends at 5, and the second, which
    // begins at 10. The third begins at 20.
    near->putref_Geometry(makeEnvelope(4, 4, 12, 12).get());
    EXPECT_EQ(rowCount(places.get(), near.get()), 2);
    // Unsorted, and 7 does not exist. Both conditions have to hold: 3 is outside the window and 1
    // is not in the set, so row 2 remains.
    for (const int64_t id : {7, 3, 2}) ids->Add(id);
    query<IQueryFilterIds>(near)->putref_FIDSet(ids.get());
    EXPECT_EQ(rowCount(places.get(), near.get()), 1);

    ComPtr<IEnvelope> extent;
    ComPtr<IFeature> feature;
    ComPtr<IGeometry> shape;
    ASSERT_EQ(query<IGeoDataset>(places)->get_Extent(&extent), S_OK);
    // From the first square's left edge to the third one's right edge, 20 + 5.
    EXPECT_EQ(testing_support::extentText(extent.get()), "0 0 25 5");
    ASSERT_EQ(query<IFeatureClass>(places)->GetFeature(2, &feature), S_OK);
    ASSERT_EQ(feature->get_Shape(&shape), S_OK);
    shape->get_Envelope(&extent);
    EXPECT_EQ(testing_support::extentText(extent.get()), "10 0 15 5");
}

// A shape that comes with another spatial reference is converted to that of its field, or refused
// if that cannot be done. The cases go through put_Value; the last part inserts a row taken from
// another table.
TEST_F(GeodatabaseTables, TakeShapesOfOtherMaps) {
    using testing_support::spatialReference;
    // Makes a table whose one listed field is a geometry with the given reference; 0 stands for a
    // table on no map.
    const auto makeShapes = [&](const wchar_t* name, int32_t wkid) {
        const auto fields = testing_support::create<IFieldsEdit>(CLSID_Fields);
        const auto field = testing_support::create<IFieldEdit>(CLSID_Field);
        const auto shapes = testing_support::create<IGeometryDef>(CLSID_GeometryDef);
        shapes->putref_SpatialReference(spatialReference(wkid).get());
        field->put_Name(L"Shape"_bstr);
        field->put_Type(norvFieldGeometry);
        field->putref_GeometryDef(shapes.get());
        fields->AddField(field.get());
        ComPtr<ITable> newTable;
        EXPECT_EQ(query<ITableWorkspace>(workspace)->CreateTable(BString(name), fields.get(), nullptr, nullptr, L""_bstr, &newTable), S_OK);
        return newTable;
    };
    const auto extentOf = [](const ComPtr<IRow>& row) {
        ComPtr<IGeometry> shape;
        ComPtr<IEnvelope> extent;
        query<IFeature>(row)->get_Shape(&shape);
        shape->get_Envelope(&extent);
        return testing_support::extentText(extent.get());
    };
    constexpr double degree = 20037508.342789244 / 180;  // of web maps, in metres
    const auto web = spatialReference(3857), degrees = spatialReference(4326), from0 = spatialReference(4326);
    // The same reference, except that longitudes run from 0 to 360, so 200 has to be stored as
    // -160.
    query<IGeographicHorizon>(from0)->put_LeftLongitude(VARIANT_TRUE, 0);
    const auto square = testing_support::create<IPolygon>(CLSID_Polygon);
    // One degree wide at the equator and equally high in metres. Web maps stretch distances away
    // from the equator, so the upper edge is not at latitude 1 but slightly below it, at
    // 0.9999492343.
    query<IRectangleShape>(square)->SetRectangle(makeEnvelope(degree, 0, 2 * degree, degree, web.get()).get());
    // Where shape or table has no reference, coordinates are kept as they are, even a longitude of
    // 400. The refused point lies exactly opposite 52° N, 10° E, the centre of the European
    // projection 3035, where that projection has no definite place for it.
    const struct { const char* what; int32_t table; ComPtr<IGeometry> shape; const char* expected;  // null: refused
    } cases[] = {{"polygon", 4326, square, "1 0 2 0.9999492343"},
                 {"box", 4326, makeEnvelope(degree, 0, 2 * degree, degree, web.get()), "1 0 2 0.9999492343"},
                 {"box with corners off the Earth", 4326, makeEnvelope(-18e6, -9e6, 18e6, 9e6, spatialReference(54030).get()),
                  "-180 -90 180 90"},
                 {"longitudes from 0 on", 4326, makeEnvelope(200, 0, 210, 5, from0.get()), "-160 0 -150 5"},
                 {"nothing", 4326, makePoint(NAN, NAN, web.get()), "nan nan nan nan"},
                 {"on no map", 4326, makeEnvelope(300, 0, 400, 5), "300 0 400 5"},
                 {"into a table on no map", 0, makeEnvelope(1, 0, 2, 5, degrees.get()), "1 0 2 5"},
                 {"on the far side of the Earth", 3035, makePoint(-170, -52, degrees.get()), nullptr}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        // Numbers the tables by the position of the case, which works because "each" refers to the
        // array element itself and is not a copy.
        const auto places = makeShapes((L"Places" + std::to_wstring(&each - cases)).c_str(), each.table);
        ComPtr<IRowBuffer> buffer;
        places->CreateRowBuffer(&buffer);
        // A shape that cannot be converted is refused as soon as it is put into the buffer, before
        // any insertion.
        EXPECT_EQ(buffer->put_Value(0, Variant(each.shape)), each.expected ? S_OK : TABLE_E_VALUE_REFUSED);
        if (!each.expected) continue;
        ComPtr<IRow> row;
        insert(places.get(), {Variant(each.shape)});
        ASSERT_EQ(places->GetRow(1, &row), S_OK);
        EXPECT_EQ(extentOf(row), each.expected);
    }

    const auto places = makeShapes(L"Places", 4326), onWeb = makeShapes(L"OnWeb", 3857);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    insert(onWeb.get(), {Variant(square)});
    ASSERT_EQ(onWeb->GetRow(1, &row), S_OK);
    ASSERT_EQ(places->Insert(VARIANT_FALSE, &cursor), S_OK);
    // The row serves as the buffer, so its shape does not pass through put_Value. It is still in
    // the metres of the web map and has to be converted on this path too.
    EXPECT_EQ(cursor->InsertRow(row.get(), nullptr), S_OK);
    cursor.reset();
    ASSERT_EQ(places->GetRow(1, &row), S_OK);
    EXPECT_EQ(extentOf(row), "1 0 2 0.9999492343") << "a row of a table with the same fields";
}

TEST_F(GeodatabaseTables, GrowByFields) {
    add(L"old", 1);
    ComPtr<IFieldEdit> field;
    ComPtr<ITable> second;
    // Starts as neither a position nor -1, so that both results below must come from the calls.
    int32_t index = -2;
    HxCreateInstance(CLSID_Field, field);
    field->put_Name(L"Note"_bstr);
    // Opened before the field is added. It has to learn of the change that is made through the
    // other object.
    query<ITableWorkspace>(workspace)->OpenTable(L"Cities"_bstr, &second);
    EXPECT_EQ(table->AddField(field.get()), S_OK);
    EXPECT_EQ(second->FindField(L"NOTE"_bstr, &index), S_OK);
    // New fields go to the end: the five listed ones and one more take the positions 0 to 5.
    EXPECT_EQ(index, 6);
    // A name that is not found is no error; the answer is the position -1.
    EXPECT_EQ(second->FindField(L"Other"_bstr, &index), S_OK);
    EXPECT_EQ(index, -1);
    // The field exists by now, and a second one of that name is refused.
    EXPECT_LT(table->AddField(field.get()), 0);
    // Rows older than the field read as null in it.
    EXPECT_EQ(rows(second.get(), {L"Note"}), "null");
}

TEST_F(GeodatabaseTables, RegisterSpatialReferencesOnce) {
    auto store = query<ISpatialReferenceStore>(workspace);
    int32_t first = 0, again = 0, other = 0;
    EXPECT_EQ(store->Register(testing_support::spatialReference(32632).get(), &first), S_OK);
    EXPECT_EQ(store->Register(testing_support::spatialReference(32632).get(), &again), S_OK);
    // Even the reference that stands for no map gets an id of its own, distinct from 0.
    EXPECT_EQ(store->Register(testing_support::spatialReference(0).get(), &other), S_OK);
    EXPECT_TRUE(first != 0 && first == again && other != 0 && other != first);
    ComPtr<ISpatialReference> read;
    VARIANT_BOOL equal = VARIANT_FALSE;
    ASSERT_EQ(store->Get(first, &read), S_OK);
    // Compared by content, since Get may return an object other than the one registered.
    query<IClone>(read)->IsEqual(query<IClone>(testing_support::spatialReference(32632)).get(), &equal);
    EXPECT_EQ(equal, VARIANT_TRUE);
    VARIANT_BOOL hasDomain = VARIANT_TRUE;
    read->get_HasXYDomain(&hasDomain);
    EXPECT_EQ(hasDomain, VARIANT_FALSE) << "rasters would be clipped to it";
    EXPECT_EQ(store->Get(77, &read), DATASET_E_MISSING);
}

// The first can be expressed in WKT 1, the others have theirs in a column of their own.
TEST_F(GeodatabaseTables, KnowTheReferencesOfOtherPrograms) {
    GDALAllRegister();
    for (const int32_t code : {3035, 4979, 8857}) {
        const auto path = folder / (std::to_string(code) + ".gpkg");
        const OGRSpatialReferenceH reference = OSRNewSpatialReference(nullptr);
        ASSERT_EQ(OSRImportFromEPSG(reference, code), OGRERR_NONE);
        const GDALDatasetH file = GDALCreate(GDALGetDriverByName("GPKG"), path.c_str(), 0, 0, 0, GDT_Unknown, nullptr);
        GDALDatasetCreateLayer(file, "areas", reference, wkbPolygon25D, nullptr);
        GDALClose(file);
        OSRRelease(reference);
        ComPtr<ISpatialReference> read;
        // GDAL stores a reference under its EPSG code, so the code serves as the id to ask for.
        EXPECT_EQ(query<ISpatialReferenceStore>(openWorkspace(CLSID_SqlWorkspaceFactory, path))->Get(code, &read), S_OK) << code;
        // A reference that is not understood could still come back as an object, but of the
        // unknown kind, which does not count.
        EXPECT_TRUE(read && !query<IUnknownSpatialReference>(read)) << code;
    }
}

// A raster field holds a reference to a raster, so it takes just those that can be found again
// later.
TEST_F(GeodatabaseTables, ReferToRasters) {
    const auto items = makeTable(workspace.get(), L"items", {{L"Raster", norvFieldRaster}});
    insert(items.get(), {Variant(testing_support::makeFile(folder / "a.tif"))});
    ComPtr<IRow> row;
    ComPtr<IRasterDataset> dataset;
    ASSERT_EQ(items->GetRow(1, &row), S_OK);
    ASSERT_TRUE(query<IRasterCatalogItem>(row));
    ASSERT_EQ(query<IRasterCatalogItem>(row)->get_RasterDataset(&dataset), S_OK);
    EXPECT_EQ(testing_support::pixels(dataset.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");

    // A raster in memory can only be found again if a memory workspace contains it.
    const auto kept = testing_support::memoryWorkspace();
    ASSERT_EQ(query<IExtendedRasterWorkspace>(kept)->CreateRasterDataset(L"kept"_bstr, L"MEM"_bstr, makePoint(0, 0).get(), 2, 1, 1, 1, 1,
                                                                         rstPixelU8, nullptr, VARIANT_TRUE, nullptr, nullptr, &dataset),
              S_OK);
    EXPECT_EQ(row->put_Value(0, Variant(dataset)), S_OK);
    // Deletes the raster while its object lives on. The same object that was accepted a moment ago
    // has to be refused now.
    EXPECT_EQ(query<IDatasetDeletion>(kept)->Delete(query<IDataset>(dataset).get()), S_OK);
    EXPECT_EQ(row->put_Value(0, Variant(dataset)), TABLE_E_VALUE_REFUSED);
    // An in-memory raster that no workspace contains.
    EXPECT_EQ(row->put_Value(0, Variant(testing_support::makeDataset())), TABLE_E_VALUE_REFUSED);
}

TEST_F(GeodatabaseTables, HoldRastersInFourTables) {
    EXPECT_EQ(CreateRasterTables(workspace.get(), L"dem"), S_OK);
    // Names are compared without regard to case, so this is the raster that exists already.
    EXPECT_EQ(CreateRasterTables(workspace.get(), L"DEM"), DATASET_E_EXISTS);
    // Each entry has a table and one of its fields, separated by a space, and the field's position
    // counted from 0. The test fixes these positions, so a field inserted before them would be
    // noticed.
    const std::pair<const wchar_t*, int32_t> keys[] = {{L"fras_bnd_dem raster_id", 2},
                                                       {L"fras_aux_dem type", 2},
                                                       {L"fras_blk_dem rasterband_id", 1},
                                                       {L"fras_blk_dem block_key", 6}};
    for (const auto& [key, position] : keys) {
        const DelimitedList parts(key, L' ');
        ComPtr<ITable> part;
        int32_t index = -1;
        ASSERT_EQ(query<ITableWorkspace>(workspace)->OpenTable(BString(parts.Item(0)), &part), S_OK);
        part->FindField(BString(parts.Item(1)), &index);
        EXPECT_EQ(index, position) << String(key).ToUtf8();
    }
    VARIANT_BOOL exists = VARIANT_FALSE;
    // The raster is found under its own name, although its tables are called fras_..._dem.
    query<INameExistence>(workspace)->get_NameExists(norvDatasetTypeRaster, L"dem"_bstr, &exists);
    EXPECT_EQ(exists, VARIANT_TRUE);
}

TEST_F(GeodatabaseTables, LeaveFilesForOtherThings) {
    // When this returns true there is nothing left to do here.
    if (testing_support::runsWithFewFiles(200)) return;
    // Uses more rasters than the 200 given above, one after the other. Each use ends with its
    // round, and must not leave a file open behind it.
    for (int32_t i = 0; i < 300; ++i) {
        std::shared_ptr<tables::TableLock> use;
        ASSERT_EQ(UseRaster(workspace.get(), String().Format(L"r%d", i), use), S_OK);
    }
    EXPECT_NO_THROW(makeTable(openWorkspace(CLSID_SqlWorkspaceFactory, folder / "other.gpkg").get(), L"a", {{L"Name", norvFieldText}}));
    table.reset();
    workspace.reset();
    // The two geodatabases. The 300 uses have left no locks in the folder.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

TEST_F(GeodatabaseTables, LeaveNoLocksToTheNextOneOfTheirName) {  // whose users might not have access to the folder
    table.reset();
    workspace.reset();
    // Opened afresh, so that no lock has been taken through this workspace before the file moves.
    workspace = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg");
    std::filesystem::rename(folder / "data.gpkg", folder / "moved.gpkg");
    std::shared_ptr<tables::TableLock> use;
    // Still succeeds, but must not create a folder of locks beside the old name; the moved file
    // has to be the sole entry, even while the lock is held.
    EXPECT_EQ(UseRaster(workspace.get(), L"dem", use), S_OK);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

// Closing a geodatabase clears away its lock files. If their folder has meanwhile become a link,
// the files at its target have to stay.
TEST_F(GeodatabaseTables, DeleteNothingThroughALinkInPlaceOfTheirLocks) {  // which another user may create there
    const TemporaryFolder elsewhere;
    const std::filesystem::path locks = tables::lockFolderOf(folder / "data.gpkg");
    add(L"Rome", 1);
    // Gives the other folder empty files with the same names as the locks, as these are what a
    // cleanup that followed the link would delete.
    for (const auto& entry : std::filesystem::directory_iterator(locks)) std::ofstream(elsewhere / entry.path().filename());
    const auto count = [&] { return std::distance(std::filesystem::directory_iterator(elsewhere.path()), {}); };
    const auto before = count();
    std::filesystem::rename(locks, folder / "aside");
    std::filesystem::create_directory_symlink(elsewhere.path(), locks);
    // Releasing table and workspace sets off the cleanup.
    table.reset();
    workspace.reset();
    // Makes sure there was something to lose; with no files, the next check would prove nothing.
    EXPECT_GT(before, 0);
    EXPECT_EQ(count(), before);
}

// The forked process gets a copy of the lock and takes one of its own. Whatever it releases, the
// lock of this process must hold until it is released here.
TEST_F(GeodatabaseTables, StayLockedWhenAForkedProcessLetsGo) {
    std::shared_ptr<tables::TableLock> use;
    ASSERT_EQ(UseRaster(workspace.get(), L"dem", use), S_OK);
    // Tries to take the raster's lock itself and lets go of it at once, as the object is a
    // temporary.
    const auto isFree = [&] { return bool(tables::TableLock(tables::lockFolderOf(folder / "data.gpkg") + "/fras_ras_dem", true, true)); };
    testing_support::OtherProcess forked([&](testing_support::OtherProcess& parent) {
        std::shared_ptr<tables::TableLock> own;
        EXPECT_EQ(UseRaster(workspace.get(), L"dem", own), S_OK);
        // Destroys the inherited copy, which must not end the lock that the first process holds.
        use.reset();
        parent.tell();
        parent.await();
        own.reset();
        EXPECT_FALSE(isFree());
        parent.tell();
        // Keeps the process alive until the last check, so the raster becomes free because its
        // locks were released and not because the process ended.
        parent.await();
    });
    forked.await();
    // At this point the forked process has dropped the inherited copy and still holds its own
    // lock.
    EXPECT_FALSE(isFree());
    forked.tell();
    forked.await();
    use.reset();
    EXPECT_TRUE(isFree());
    forked.tell();
    EXPECT_EQ(forked.end(), 0);
}

TEST(SharedGeodatabases, NeedNoLogAtRest) {
    const TemporaryFolder folder;
    const std::string file = folder / "data.gpkg";
    testing_support::OtherProcess early([&](testing_support::OtherProcess& parent) {  // does not know the log that others begin
        const auto workspace = openWorkspace(CLSID_SqlWorkspaceFactory, file);
        parent.tell();
        parent.await();
    });
    // Returns once the other process has the file open, which is before anything is written here.
    early.await();
    {
        const auto workspace = openWorkspace(CLSID_SqlWorkspaceFactory, file);
        EXPECT_EQ(CreateRasterTables(workspace.get(), L"dem"), S_OK);
        early.tell();
        // The process that knows nothing of the log closes first; the workspace that wrote is
        // closed after it, at the end of the block.
        EXPECT_EQ(early.end(), 0);
    }
    // Skips 18 bytes and reads the next one, the write version in SQLite's header: 1 stands for
    // the rollback journal and 2 for the write-ahead log.
    EXPECT_EQ(std::ifstream(file).ignore(18).get(), 1);  // as SQLite's file format has it
}

TEST(SharedGeodatabases, KeepRastersThatAColleagueHasOpen) {
    using namespace testing_support;
    // Changing owners and acting as other users takes root.
    if (geteuid() != 0) GTEST_SKIP();
    // Covers both directions between two members of a group, also in a folder with the sticky bit
    // (01000), where members cannot delete each other's files. In the last two cases the modes
    // keep the group from writing, and root is one of the two users.
    const struct { uid_t reader, writer; mode_t folder, file; } cases[] = {
        {anna, bert, 02775, 0664}, {bert, anna, 02775, 0664}, {bert, anna, 03775, 0664}, {anna, 0, 0755, 0600}, {0, anna, 0755, 0600}};
    for (const auto& [reader, writer, folderMode, fileMode] : cases) {
        const TemporaryFolder folder;
        const std::string file = folder / "data.gpkg";
        const auto open = [&] { return openWorkspace(CLSID_SqlWorkspaceFactory, file); };
        const auto drop = [&] { return open()->ExecuteSQL(L"DROP TABLE fras_ras_dem"_bstr); };
        ASSERT_TRUE(chown(folder.path().c_str(), anna, team) == 0 && chmod(folder.path().c_str(), folderMode) == 0);
        actAs(anna, [&] { EXPECT_EQ(CreateRasterTables(open().get(), L"dem"), S_OK); });
        ASSERT_TRUE(chown(file.c_str(), anna, team) == 0 && chmod(file.c_str(), fileMode) == 0);
        // Starts a process that uses a raster as the given user and keeps it until told to end. It
        // returns after the process has reported, so the lock is in place by then.
        const auto use = [&](uid_t user, const wchar_t* name) {
            auto process = std::make_unique<OtherProcess>([&](OtherProcess& parent) {
                actAs(user, [&] {
                    const auto workspace = open();
                    std::shared_ptr<tables::TableLock> lock;
                    EXPECT_EQ(UseRaster(workspace.get(), name, lock), S_OK);
                    parent.tell();
                    parent.await();
                });
            });
            process->await();
            return process;
        };
        const auto first = use(writer, L"other"), second = use(reader, L"dem");  // into a folder of locks that the first one made
        // The drop has to notice the lock of a different user, whatever the modes of folder and
        // file.
        actAs(writer, [&] { EXPECT_EQ(drop(), TABLE_E_LOCKED) << reader << " " << writer; });
        for (const auto& process : {first.get(), second.get()}) {
            process->tell();
            EXPECT_EQ(process->end(), 0);
        }
        actAs(writer, [&] { EXPECT_EQ(drop(), S_OK); });
        // Once both processes have ended and the table is dropped, the geodatabase alone remains,
        // without locks of either user.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
    }
}

// An open transaction of another process prevents the deletion. A process that merely has the file
// open does not, but it has to notice afterwards that the file is gone.
TEST(SharedGeodatabases, AreDeletedOnlyWhileNobodyChangesThem) {
    const TemporaryFolder folder;
    const std::string file = folder / "data.gpkg";
    const auto open = [&] { return openWorkspace(CLSID_SqlWorkspaceFactory, file); };
    testing_support::OtherProcess writer([&](testing_support::OtherProcess& parent) {
        const auto workspace = open();
        const auto transactions = query<ITransactions>(workspace);
        const auto table = makeTable(workspace.get(), L"Cities", {{L"Name", norvFieldText}});
        EXPECT_EQ(transactions->StartTransaction(), S_OK);
        insert(table.get());
        parent.tell();
        parent.await();
        EXPECT_EQ(transactions->CommitTransaction(), S_OK);
        // The refused deletion has done no harm: the row is there after the commit.
        EXPECT_EQ(rowCount(table.get()), 1);
        parent.tell();
        parent.await();
        // By now the file has been deleted by the other process, while this workspace is still
        // open.
        EXPECT_EQ(transactions->StartTransaction(), DATASET_E_MISSING);
    });
    writer.await();
    const auto workspace = open();
    EXPECT_EQ(query<IDataset>(workspace)->Delete(), TABLE_E_LOCKED);
    writer.tell();
    writer.await();
    EXPECT_EQ(query<IDataset>(workspace)->Delete(), S_OK);
    EXPECT_EQ(query<IDataset>(workspace)->Delete(), DATASET_E_MISSING);
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
    // Neither a log nor locks may outlive the geodatabase.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

// Creates the table "Cities" and returns an update cursor at its only row.
ComPtr<ICursor> editNewTable(const ComPtr<IWorkspace>& workspace) {
    const auto table = makeTable(workspace.get(), L"Cities", {{L"Name", norvFieldText}}, {{L"Rome"}});
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    EXPECT_EQ(table->Update(nullptr, VARIANT_FALSE, &cursor), S_OK);
    EXPECT_EQ(cursor->NextRow(&row), S_OK);
    // Table and row are released on return. The cursor alone keeps the table locked, until the
    // caller lets go of it.
    return cursor;
}

// Another process waits for the transaction, and this one for a table that the other has locked.
TEST(SharedGeodatabases, EndMutualWaits) {
    // The other process has a cursor on "Cities"; this one opens a transaction and then wants that
    // table, while the other wants to write. Neither could go on, so the request for the table has
    // to fail.
    const TemporaryFolder folder;
    const auto open = [&] { return openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg"); };
    testing_support::OtherProcess other([&](testing_support::OtherProcess& parent) {
        const auto cursor = editNewTable(open());
        parent.tell();
        parent.await();
        EXPECT_EQ(cursor->DeleteRow(), S_OK);
        parent.tell();
        // Holds the cursor a little longer, so that the Search below meets a table that is still
        // locked.
        usleep(100000);
    });
    other.await();
    const auto workspace = open();
    const auto transactions = query<ITransactions>(workspace);
    ComPtr<ITable> cities;
    ComPtr<ICursor> cursor;
    ASSERT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"Cities"_bstr, &cities), S_OK);
    EXPECT_EQ(transactions->StartTransaction(), S_OK);
    const auto towns = makeTable(workspace.get(), L"Towns", {{L"Name", norvFieldText}}, {{L"Bern"}});
    other.tell();
    // Both refusals have to come before the other process gives up its own wait, or its DeleteRow
    // would fail.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(cities->Insert(VARIANT_FALSE, &cursor), TABLE_E_LOCKED);  // the other one waits for 5 s
    EXPECT_EQ(transactions->CommitTransaction(), S_OK);
    other.await();
    EXPECT_EQ(cities->Search(nullptr, VARIANT_TRUE, &cursor), S_OK);  // waits until the cursor is released
    EXPECT_EQ(other.end(), 0);
    // "Cities" has lost its row and "Towns" has kept its one.
    EXPECT_EQ(rowCount(cities.get()) + rowCount(towns.get()), 1);
}

// Inserting into "Cities" has to wait for the other process's cursor. That process still has to
// write before it lets go, so the waiting one must not keep the file locked for writing.
TEST(SharedGeodatabases, CanBeChangedWhileOthersWaitForATable) {
    const TemporaryFolder folder;
    const auto open = [&] { return openWorkspace(CLSID_SqlWorkspaceFactory, folder / "data.gpkg"); };
    testing_support::OtherProcess other([&](testing_support::OtherProcess& parent) {
        const auto cursor = editNewTable(open());
        parent.tell();
        usleep(100000);
        EXPECT_EQ(cursor->DeleteRow(), S_OK);
    });
    other.await();
    const auto workspace = open();
    const auto towns = makeTable(workspace.get(), L"Towns", {{L"Name", norvFieldText}});
    ComPtr<ITable> cities;
    ComPtr<ICursor> cursor;
    ASSERT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"Cities"_bstr, &cities), S_OK);
    // A cursor on another table that has written nothing; it stays open through the wait and must
    // not hold up the other process either.
    EXPECT_EQ(towns->Update(nullptr, VARIANT_FALSE, &cursor), S_OK);
    insert(cities.get());
    EXPECT_EQ(other.end(), 0);
}

// The other process wants to change a table while a transaction is open here. While it waits, it
// must not keep the table locked, because the transaction still has to write to it.
TEST(SharedGeodatabases, LeaveTablesToTheTransactionThatTheyWaitFor) {
    const TemporaryFolder folder;
    const auto changeRow = [](ITable* table) {
        ComPtr<IRow> row;
        EXPECT_EQ(table->GetRow(1, &row), S_OK);
        EXPECT_EQ(row->put_Value(0, Variant(L"Rome")), S_OK);
        EXPECT_EQ(row->Store(), S_OK);
    };
    // Two ways of writing, storing a changed row and inserting one, each tried with a file of its
    // own.
    const std::function<void(ITable*)> changes[] = {changeRow, [](ITable* table) { insert(table); }};
    for (const auto& change : changes) {
        const std::string file = folder / (std::to_string(&change - changes) + ".gpkg");
        // Forked before this process opens the file, so it inherits no connection to it; it waits
        // until the table exists.
        testing_support::OtherProcess other([&](testing_support::OtherProcess& parent) {
            parent.await();
            ComPtr<ITable> table;
            query<ITableWorkspace>(openWorkspace(CLSID_SqlWorkspaceFactory, file))->OpenTable(L"Cities"_bstr, &table);
            parent.tell();
            change(table.get());
        });
        const auto workspace = openWorkspace(CLSID_SqlWorkspaceFactory, file);
        const auto table = makeTable(workspace.get(), L"Cities", {{L"Name", norvFieldText}}, {{L"Bern"}});
        EXPECT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
        other.tell();
        other.await();
        // The other process has reported just before its change. This gives it time to get into
        // the wait.
        usleep(100000);
        insert(table.get());
        EXPECT_EQ(query<ITransactions>(workspace)->CommitTransaction(), S_OK);
        EXPECT_EQ(other.end(), 0);
    }
}

// With the sticky bit, a file can be removed by its owner, the folder's owner or root. Bert may
// write to the file through the group but not delete it.
TEST(SharedGeodatabases, StayWhereTheirFileMayNotGo) {
    using namespace testing_support;
    if (geteuid() != 0) GTEST_SKIP();
    const TemporaryFolder folder;
    const std::string file = folder / "data.gpkg";
    // 03775 also contains the setgid bit, so the file that anna makes belongs to the group of the
    // folder.
    ASSERT_TRUE(chown(folder.path().c_str(), 0, team) == 0 && chmod(folder.path().c_str(), 03775) == 0);
    actAs(anna, [&] { EXPECT_EQ(CreateRasterTables(openWorkspace(CLSID_SqlWorkspaceFactory, file).get(), L"dem"), S_OK); });
    ASSERT_EQ(chmod(file.c_str(), 0664), 0);
    actAs(bert, [&] {
        const auto workspace = openWorkspace(CLSID_SqlWorkspaceFactory, file);
        EXPECT_EQ(query<IDataset>(workspace)->Delete(), STG_E_ACCESSDENIED);
        // The refused deletion must leave the workspace in working order, not half closed.
        EXPECT_EQ(CreateRasterTables(workspace.get(), L"dtm"), S_OK);
    });
    EXPECT_TRUE(std::filesystem::exists(file));
}

// Others would be empty ones in memory, where everything saved would be lost.
TEST(Geodatabases, AreRefusedWhereNoFileCanBe) {
    using namespace testing_support;
    const TemporaryFolder folder;
    // Longer than the 255 bytes that usual file systems allow for a name.
    const std::string longName(300, 'x');
    // Calls the factory directly, in order to get its result code for comparison.
    const auto open = [&](const GUID& factory, const std::filesystem::path& path) {
        ComPtr<IWorkspaceFactory> workspaces;
        ComPtr<IWorkspace> workspace;
        HxCreateInstance(factory, workspaces);
        return workspaces->OpenFromFile(BString(String(path.c_str())), 0, &workspace);
    };
    EXPECT_EQ(open(CLSID_SqlWorkspaceFactory, folder / (longName + ".gpkg")), WORKSPACE_E_CONNECT);
    EXPECT_EQ(open(CLSID_SqlWorkspaceFactory, folder / longName / "a.gpkg"), WORKSPACE_E_CONNECT);
    EXPECT_EQ(open(CLSID_FileJOVWorkspaceFactory, folder / (longName + ".jov")), WORKSPACE_E_CONNECT);
    // The checks above hold for any user, so the test ends here without being marked as skipped.
    if (geteuid() != 0) return;
    makeGeodatabase(folder.path(), "closed");
    actAs(anna, [&] {
        EXPECT_EQ(open(CLSID_SqlWorkspaceFactory, folder / "new.gpkg"), WORKSPACE_E_CONNECT);
        EXPECT_EQ(open(CLSID_FileJOVWorkspaceFactory, folder / "closed.jov"), WORKSPACE_E_CONNECT);
    });
}

// A forked process has the open transaction too, and ends it when its copies of the objects are destroyed.
TEST_F(GeodatabaseTables, LoseNoRowsToForkedProcesses) {
    // Returns the cursor still open, so the caller decides when the 1000 rows are committed.
    const auto addMany = [&] {
        ComPtr<ICursor> cursor;
        ComPtr<IRowBuffer> buffer;
        Variant id;
        EXPECT_EQ(table->Insert(VARIANT_TRUE, &cursor), S_OK);
        EXPECT_EQ(table->CreateRowBuffer(&buffer), S_OK);
        for (int i = 0; i < 1000; ++i) EXPECT_EQ(cursor->InsertRow(buffer.get(), id.Out()), S_OK);
        return cursor;
    };
    ComPtr<ICursor> cursor = addMany();
    // Forked while the transaction of the first 1000 rows is open, and waits, so that its copies
    // outlive that transaction.
    testing_support::OtherProcess child([&](testing_support::OtherProcess& parent) {
        parent.await();
        cursor.reset();
        table.reset();
        workspace.reset();
    });
    cursor.reset();
    // The temporary cursor is reset at once, which completes a second batch before the child
    // destroys its copies. Ending the old transaction there must not undo either batch.
    addMany().reset();
    child.tell();
    EXPECT_EQ(child.end(), 0);
    // One more write shows that the file can still be changed afterwards; 1000 + 1000 + 1 rows are
    // expected.
    add(L"Rome", 1);
    EXPECT_EQ(rowCount(table.get()), 2001);
}

}

}
