// Layers created by GDAL, with its spatial index and its formats of dates.
#include <gtest/gtest.h>
#include <ogrsf_frmts.h>
#include <set>
#include <sqlite3.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

// Each test works on a fresh GeoPackage that GDAL wrote into its own folder. Members are destroyed
// in reverse order, so table and workspace let go of the file before the folder goes.
struct LayersOfOtherPrograms : testing::Test {
    const TemporaryFolder folder;
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;

    // The file is written and closed here, because the dataset pointer ends with this method.
    // Opening it is left to open(), so that a test can first add layers with gdal().
    void SetUp() override {
        GDALAllRegister();
        GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("GPKG");
        const GDALDatasetUniquePtr file(driver->Create((folder / "a.gpkg").c_str(), 0, 0, 0, GDT_Unknown, nullptr));
        OGRLayer* const layer = file->CreateLayer("places", nullptr, wkbPoint, nullptr);
        // GDAL counts these fields from 0, but the table puts the object ID and the shape before
        // them. Name is therefore field 2 there, Day 3, Seen 4 and Long 5.
        for (const auto& [name, type] : {std::pair("Name", OFTString), {"Day", OFTDate}, {"Seen", OFTDateTime}, {"Long", OFTInteger64}}) {
            OGRFieldDefn field(name, type);
            layer->CreateField(&field);
        }
        // Gives three rows with the IDs 1 to 3: "a" at (4, 4) on 4 July, "b" at (5, 5) on 5 July
        // and "c" at (6, 6) on 6 July.
        for (int day = 4; day <= 6; ++day) {
            OGRFeature feature(layer->GetLayerDefn());
            OGRPoint place(day, day);
            feature.SetField(0, std::string(1, char('a' + day - 4)).c_str());
            feature.SetField(1, 2021, 7, day);
            // The last argument is GDAL's flag for a time zone, where 100 means UTC.
            feature.SetField(2, 2021, 7, day, 12, 30, 0.f, 100);
            // Too large for 32 bits, so a value that was narrowed on its way would show.
            feature.SetField(3, GIntBig(5000000000));
            feature.SetGeometry(&place);
            ASSERT_EQ(layer->CreateFeature(&feature), OGRERR_NONE);
        }
    }
    void open() {
        workspace = openWorkspace(CLSID_SqlWorkspaceFactory, folder / "a.gpkg");
        check(need<ITableWorkspace>(workspace)->OpenTable(L"places"_bstr, &table));
    }
    // Every call opens a dataset of its own, and its changes are complete in the file once the
    // returned pointer is destroyed. Tests therefore keep it in an inner block, or use it as a
    // temporary, before they open the workspace.
    GDALDatasetUniquePtr gdal() const {
        return GDALDatasetUniquePtr(GDALDataset::Open((folder / "a.gpkg").c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE));
    }
    std::string names(const wchar_t* clause = nullptr) { return rows(table.get(), {L"Name"}, clause); }

    // Reads the first layer with GDAL alone, which answers the rectangle from the spatial index of
    // the file. An entry left stale by our edits would change the result. The rectangle is a
    // square along the diagonal, where all points of this layer lie, and the set makes the answer
    // independent of the order of rows.
    std::string foundByGdal(const char* clause, double left, double right) {
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.gpkg").c_str(), GDAL_OF_VECTOR));
        OGRLayer* const layer = file->GetLayer(0);
        layer->SetAttributeFilter(clause);
        layer->SetSpatialFilterRect(left, left, right, right);
        std::set<std::string> found;
        for (const auto& feature : *layer) found.insert(feature->GetFieldAsString(0));
        return testing::PrintToString(found);
    }
};

// Inserts, moves and deletes one row each through the workspace, then lets GDAL search the file to
// see that table and index still agree.
TEST_F(LayersOfOtherPrograms, AreEditedWithTheirIndex) {
    open();
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    const auto place = create<IPoint>(CLSID_Point);
    place->PutCoords(20, 20);
    table->CreateRowBuffer(&buffer);
    // Values stand at the index of their field. The first is a filler for the object ID, which the
    // loop skips by starting at 1.
    const Variant values[] = {Variant(), Variant(place), L"new", L"2021-07-05 10:00"};
    for (int32_t i = 1; i < 4; ++i) ASSERT_EQ(buffer->put_Value(i, values[i]), S_OK);
    ASSERT_EQ(table->Insert(VARIANT_FALSE, &cursor), S_OK);
    EXPECT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
    cursor.reset();
    ComPtr<IRow> row;
    // Row 1 is "a". It moves from (4, 4) to (20, 20), and its 64-bit number is written back as it
    // was read.
    ASSERT_EQ(table->GetRow(1, &row), S_OK);
    EXPECT_EQ(row->put_Value(1, Variant(place)), S_OK);
    Variant number;
    EXPECT_EQ(row->get_Value(5, number.Out()), S_OK);
    EXPECT_EQ(number, Variant(int64_t(5000000000)));
    EXPECT_EQ(row->put_Value(5, number), S_OK);
    EXPECT_EQ(row->Store(), S_OK);
    EXPECT_EQ(workspace->ExecuteSQL(L"DELETE FROM places WHERE Name = 'c'"_bstr), S_OK);
    // The new row was given 10:00 as its time, yet it equals the plain date: a field of dates
    // keeps the day alone.
    EXPECT_EQ(names(L"Day = date '2021-07-05'"), "b / new");
    // Everything is released first, so that GDAL finds the finished file and no open cursor or
    // connection.
    row.reset(), buffer.reset(), table.reset(), workspace.reset();

    EXPECT_EQ(foundByGdal(nullptr, 19, 21), R"({ "a", "new" })");
    // Only "b" is left near its old place, since "a" was moved to (20, 20) and "c" was deleted.
    EXPECT_EQ(foundByGdal(nullptr, 0, 10), R"({ "b" })");
    EXPECT_EQ(foundByGdal("Day = '2021-07-05'", 0, 30), R"({ "b", "new" })");
}

// Collections cannot be read here, and would be lost.
TEST_F(LayersOfOtherPrograms, PassShapesOnAsTheyAreStored) {
    {
        const auto file = gdal();
        file->CreateLayer("tall", nullptr, wkbGeometryCollection25D, nullptr);
        OGRLayer* const flat = file->CreateLayer("flat", nullptr, wkbGeometryCollection, nullptr);
        OGRFeature feature(flat->GetLayerDefn());
        // The feature takes ownership of the collection, and the collection that of the point, so
        // neither is deleted here.
        feature.SetGeometryDirectly(new OGRGeometryCollection);
        feature.GetGeometryRef()->toGeometryCollection()->addGeometryDirectly(new OGRPoint(1, 2));
        ASSERT_EQ(flat->CreateFeature(&feature), OGRERR_NONE);
    }
    open();
    ComPtr<ITable> flat, tall;
    ComPtr<IRow> row;
    ComPtr<ICursor> cursor;
    check(need<ITableWorkspace>(workspace)->OpenTable(L"flat"_bstr, &flat));
    check(need<ITableWorkspace>(workspace)->OpenTable(L"tall"_bstr, &tall));
    ASSERT_EQ(flat->GetRow(1, &row), S_OK);
    ASSERT_EQ(tall->Insert(VARIANT_FALSE, &cursor), S_OK);
    // A row of one table serves as the buffer for another. Both layers have just an ID and a
    // shape, so the fields match by position.
    EXPECT_EQ(cursor->InsertRow(row.get(), nullptr), S_OK);
    cursor.reset();
    const auto file = gdal();
    const OGRFeatureUniquePtr feature(file->GetLayerByName("tall")->GetFeature(1));
    ASSERT_TRUE(feature && feature->GetGeometryRef());
    // The text has no Z although the layer "tall" was declared with it, which shows that the
    // stored shape was copied and not converted to the type of its new layer.
    EXPECT_EQ(feature->GetGeometryRef()->exportToWkt(), "GEOMETRYCOLLECTION (POINT (1 2))");
}

// Searches a layer in degrees by shapes in several reference systems. The rows get the IDs 1 to 6
// in the order of the list below, and the expected results refer to these.
TEST_F(LayersOfOtherPrograms, AreSearchedByShapes) {
    {
        const auto file = gdal();
        OGRSpatialReference degrees;
        degrees.SetWellKnownGeogCS("WGS84");
        OGRLayer* const layer = file->CreateLayer("shapes", &degrees, wkbUnknown, nullptr);
        for (const char* wkt :
             {"POINT (3 1)", "POINT (1 3)", "POLYGON ((1 50, 1 51, 2 51))", "POINT (10 66)", "POINT (-20 67)", "POINT (-175 60)"}) {
            OGRFeature feature(layer->GetLayerDefn());
            OGRGeometry* shape = nullptr;
            OGRGeometryFactory::createFromWkt(wkt, nullptr, &shape);
            feature.SetGeometryDirectly(shape);
            ASSERT_EQ(layer->CreateFeature(&feature), OGRERR_NONE);
        }
    }
    open();
    check(need<ITableWorkspace>(workspace)->OpenTable(L"shapes"_bstr, &table));
    // Makes one polygon with a part for each box. The reference is taken from the first box, so
    // the list must not be empty and all boxes must share that reference.
    const auto polygon = [](std::initializer_list<ComPtr<IEnvelope>> boxes) {
        const auto parts = create<IGeometryCollection>(CLSID_Polygon);
        for (const auto& box : boxes) check(parts->AddGeometry(box.get()));
        ComPtr<ISpatialReference> reference;
        (*boxes.begin())->get_SpatialReference(&reference);
        need<IGeometry>(parts)->putref_SpatialReference(reference.get());
        return need<IGeometry>(parts);
    };
    // In degrees the upper edge is an arc: it reaches about 68 north at 10 east, but its ends lie
    // near 62 and 63. Joining the projected corners by straight lines would lose row 4 at 66
    // north, while a plain box of degrees would wrongly take in row 5 at 20 west, 67 north.
    const auto europe = makeEnvelope(2.5e6, 1.5e6, 6.5e6, 5e6, spatialReference(3035).get());
    // Lies beyond the pole as seen from Greenwich, from about 162 east across the 180th meridian
    // to 162 west. Row 6 at 175 west projects to about (-290000, 3310000), which is inside.
    const auto bering = makeEnvelope(-1e6, 3e6, 1e6, 4e6, spatialReference(3995).get());
    // In the first case, point (3, 1) lies on the edge of one part and within the other. Point (1,
    // 3) is in neither, though the common envelope from (0, 0) to (4, 4) contains it, so a search
    // by envelope alone would fail.
    const struct { const char* what; ComPtr<IGeometry> shape; int32_t relationship; std::vector<int64_t> expected;
    } cases[] = {{"overlapping parts", polygon({makeEnvelope(0, 0, 3, 2), makeEnvelope(2, 0, 4, 4)}), 1, {1}},
                 {"a row with an open ring", makeEnvelope(1, 50.5, 1.2, 50.6), 1, {3}},
                 {"curved edges", polygon({europe}), 1, {3, 4}},
                 {"curved edges of a box", europe, 1, {3, 4}},
                 {"across the 180th meridian", bering, 1, {6}},
                 {"its envelope", bering, 2, {6}},
                 {"everything", makeEnvelope(-INFINITY, -INFINITY, INFINITY, INFINITY), 1, {1, 2, 3, 4, 5, 6}}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
        filter->putref_Geometry(each.shape.get());
        filter->put_SpatialRelationship(each.relationship);
        ComPtr<ICursor> cursor;
        std::vector<int64_t> ids;
        ASSERT_EQ(table->Search(filter.get(), VARIANT_FALSE, &cursor), S_OK);
        // Adds a zero and lets get_OID overwrite it. The comparison below is of vectors, so the
        // rows must also come in the order of their IDs.
        for (ComPtr<IRow> row; cursor->NextRow(&row) == S_OK;) row->get_OID(&ids.emplace_back());
        EXPECT_EQ(ids, each.expected);
    }
}

// On an azimuthal map, the outline of the world encloses nothing.
TEST_F(LayersOfOtherPrograms, AreFoundByTheExtentOfTheWorld) {
    {
        OGRSpatialReference europe;
        europe.importFromEPSG(3035);
        const auto file = gdal();
        OGRLayer* const layer = file->CreateLayer("europe", &europe, wkbPoint, nullptr);
        OGRFeature feature(layer->GetLayerDefn());
        // Close to the centre of the projection, near 10 east and 52 north, so well within the
        // world.
        feature.SetGeometryDirectly(new OGRPoint(4.3e6, 3.2e6));
        ASSERT_EQ(layer->CreateFeature(&feature), OGRERR_NONE);
    }
    open();
    check(need<ITableWorkspace>(workspace)->OpenTable(L"europe"_bstr, &table));
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    // Projected to the map of the layer, the left and right edges both become the 180th meridian
    // and the other two shrink to the poles. The ring then has no area, and a plain test against
    // it would miss the point.
    filter->putref_Geometry(makeEnvelope(-180, -90, 180, 90, spatialReference(4326).get()).get());
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(table->Search(filter.get(), VARIANT_FALSE, &cursor), S_OK);
    EXPECT_EQ(cursor->NextRow(&row), S_OK);
}

// GeoPackage stores dates and times as ISO 8601 text, so literals of dates have to be matched to
// that text wherever they stand in a clause.
TEST_F(LayersOfOtherPrograms, AreSearchedByMoments) {
    open();
    // The literal stands on either side, in lists, in ranges and beside a qualified name. In the
    // last case dates count as midnight, so 12:30 on 5 July lies between the two.
    const std::pair<const wchar_t*, const char*> cases[] = {{L"Day = date '2021-07-05'", "b"},
                                                            {L"places.Day = date '2021-07-05'", "b"},
                                                            {L"date '2021-07-05' < Day", "c"},
                                                            {L"Day IN (date '2021-07-04', date '2021-07-06')", "a / c"},
                                                            {L"Day BETWEEN date '2021-07-04' AND date '2021-07-05'", "a / b"},
                                                            {L"Day = '2021-07-05'", "b"},
                                                            {L"Day LIKE '2021-07-0%' AND Day IS NOT NULL", "a / b / c"},
                                                            {L"Day = (SELECT max(Day) AS Day FROM places)", "c"},
                                                            {L"Seen = timestamp '2021-07-05 12:30:00'", "b"},
                                                            {L"Seen > date '2021-07-05' AND Seen < date '2021-07-06'", "b"}};
    for (const auto& [clause, expected] : cases) EXPECT_EQ(names(clause), expected) << String(clause).ToUtf8();
    // The second value names the rows that remain. In the last clause NOCASE makes 'B' equal to
    // the "b" that the subquery finds, so the condition holds for every row. Without the collation
    // nothing would be deleted.
    const std::pair<const wchar_t*, const char*> deletions[] = {{L"Day = date '2021-07-05'", "a / c"},
                                                                {L"Day IN (date '2021-07-04', date '2021-07-06')", "b"},
                                                                {L"Name IN ('b') OR (Day NOT IN ('', date '2021-07-04'))", "a"},
                                                                {L"Name IN ('B') OR (Day > date '2021-07-04')", "a"},
                                                                {L"'B' COLLATE NOCASE IN (SELECT Name FROM places WHERE "
                                                                 L"Day = date '2021-07-05')", ""}};
    const auto transactions = query<ITransactions>(workspace);
    for (const auto& [clause, left] : deletions) {
        // Each deletion is undone, so the next starts with three rows again. The checks in between
        // do not stop the test, so the abort is reached even if one fails.
        ASSERT_EQ(transactions->StartTransaction(), S_OK);
        EXPECT_EQ(workspace->ExecuteSQL(BString(String(L"DELETE FROM places WHERE ") + clause)), S_OK);
        EXPECT_EQ(names(), left) << String(clause).ToUtf8();
        ASSERT_EQ(transactions->AbortTransaction(), S_OK);
    }
}

TEST_F(LayersOfOtherPrograms, AreLeftToWritersBetweenTwoRows) {
    open();
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    // Matches "b" and "c", so after the first row the cursor still has one to deliver and is not
    // finished.
    filter->put_WhereClause(L"Name > 'a'"_bstr);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(table->Search(filter.get(), VARIANT_TRUE, &cursor), S_OK);
    ASSERT_EQ(cursor->NextRow(&row), S_OK);
    sqlite3* writer = nullptr;
    ASSERT_EQ(sqlite3_open((folder / "a.gpkg").c_str(), &writer), SQLITE_OK);
    // SQLite refuses this with SQLITE_BUSY while another connection holds a read lock on a file
    // with a rollback journal. Success means that the waiting cursor holds none.
    EXPECT_EQ(sqlite3_exec(writer, "BEGIN EXCLUSIVE; ROLLBACK", nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(writer);
}

// Also tables and views that are not in gpkg_contents, whenever they were created.
TEST_F(LayersOfOtherPrograms, AreAllThatGdalLists) {
    gdal()->ExecuteSQL("CREATE TABLE notes (id INTEGER)", nullptr, nullptr);
    open();
    // Makes the workspace write to the file between the two statements of GDAL, not merely open
    // it.
    EXPECT_EQ(workspace->ExecuteSQL(L"DELETE FROM places"_bstr), S_OK);
    table.reset(), workspace.reset();
    gdal()->ExecuteSQL("CREATE VIEW later AS SELECT * FROM places", nullptr, nullptr);
    const auto file = gdal();
    // These are places, notes and later. The exact count also shows that the workspace left no
    // further table that GDAL would list.
    EXPECT_EQ(file->GetLayerCount(), 3);
    EXPECT_TRUE(file->GetLayerByName("notes") && file->GetLayerByName("later"));
}

// A trigger could send rows to a server with them.
TEST_F(LayersOfOtherPrograms, GetNoFunctionsOfGdal) {
    // Stays open during the test, so GDAL and the workspace have the same file open in one
    // process.
    const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.gpkg").c_str(), GDAL_OF_VECTOR));
    open();
    EXPECT_LT(workspace->ExecuteSQL(L"UPDATE places SET Name = ogr_version()"_bstr), 0);
    // The same statement with a function built into SQLite succeeds, so the failure above is due
    // to the function and not to the update.
    EXPECT_EQ(workspace->ExecuteSQL(L"UPDATE places SET Name = upper(Name)"_bstr), S_OK);
}

}

}
