/*
 * Checks tables kept in ordinary files (dBase, shapefiles, a grid's table, delimited text) through
 * the library's COM interfaces, with GDAL as the other program that writes or reads the same
 * files. Fixtures fill a temporary folder, a test changes a table through one object, and the
 * outcome is read back by rows(), by a second workspace object or by GDAL. Failing reads come from
 * a pread() for the whole process that counts down a shared atomic, so a test must set the counter
 * back to zero before it relies on reads again.
 */
#include <atomic>
#include <chrono>
#include <ctime>
#include <fcntl.h>
#include <fstream>
#include <thread>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>
#include <gdal.h>
#include <gtest/gtest.h>
#include <ogrsf_frmts.h>
#include "Modules/testing/testing.h"

// At 0 all reads pass. With 3, two reads pass, the third fails, and the counter then stands at 0,
// so later reads work again without a reset.
static std::atomic<int32_t> readsLeft = 0;  // 1: the next one fails

// Replaces the program's pread(), which reads dBase tables.
extern "C" ssize_t pread(int file, void* bytes, size_t size, off_t position) {
    // The read goes through preadv() with a single part, because a call of pread() would end up in
    // this function again.
    const iovec part{bytes, size};
    // The comma sets errno before -1 becomes the result, as callers expect of a failed read. The
    // first test keeps the counter from going below zero.
    return readsLeft > 0 && --readsLeft == 0 ? errno = EIO, -1 : preadv(file, &part, 1, position);
}

inline namespace tessarin {

namespace {

using testing_support::TemporaryFolder, testing_support::openWorkspace, testing_support::openTableFolder, testing_support::makeTable,
    testing_support::rows;

// A failure is recorded but does not end the test, so the caller may get a null table.
ComPtr<ITable> open(const ComPtr<IWorkspace>& workspace, const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_EQ(query<ITableWorkspace>(workspace)->OpenTable(BString(name), &table), S_OK);
    return table;
}

// Automation dates count days from 30 December 1899: 44381 is 4 July 2021, the day that the tests
// below look for.
Variant date(double days) {
    Variant value;
    value.vt = VT_DATE;
    value.date = days;
    return value;
}

// Another program adds a copy of the first row with a string of its own.
void addByGdal(const std::filesystem::path& file, const char* field, const std::string& text) {
    // Without its id, the copy asks for a new row instead of the place of row 0. The feature is
    // declared after the dataset and so destroyed before it, and closing the dataset at the end of
    // the function completes the file for the next reader.
    GDALAllRegister();
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(file.c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE));
    const OGRFeatureUniquePtr feature(dataset->GetLayer(0)->GetFeature(0));
    feature->SetFID(OGRNullFID);
    feature->SetField(field, text.c_str());
    EXPECT_EQ(dataset->GetLayer(0)->CreateFeature(feature.get()), OGRERR_NONE);
}

// Starts each test with a dBase table of two rows. The members depend on each other in this order:
// the workspace needs the folder and the table needs the workspace, and they are released in
// reverse.
struct DbaseTables : testing::Test {
    TemporaryFolder folder;
    ComPtr<IWorkspace> workspace = openTableFolder(folder.path());
    ComPtr<ITable> table = makeTable(workspace.get(), L"image.tif.vat",
                                     {{L"OBJECTID", norvFieldObjectId},
                                      {L"Value", norvFieldInteger},
                                      {L"Count", norvFieldDouble},
                                      {L"Class", norvFieldText},
                                      {L"Seen", norvFieldDate}});
    // One buffer serves both rows, so every field is set again for the second, even the empty
    // date. The id 99 is accepted but not kept: the rows are later found under 0 and 1, their
    // positions in the file.
    void SetUp() override {
        ComPtr<ICursor> cursor;
        ComPtr<IRowBuffer> buffer;
        table->Insert(VARIANT_FALSE, &cursor);
        table->CreateRowBuffer(&buffer);
        for (const auto& row :
             std::vector<std::vector<Variant>>{{99, -5, 1234567.25, L"Wälder", date(44381)}, {99, 6, 1e300, L"", Variant()}}) {
            for (size_t i = 0; i < row.size(); ++i) ASSERT_EQ(buffer->put_Value(int32_t(i), row[i]), S_OK);
            ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
        }
    }
};

TEST_F(DbaseTables, HaveTheirUsualForm) {
    // 32 bytes of header, 32 for each of four columns and an end mark make 161. Two rows of 88
    // bytes, each with a deletion mark before its fields, and the final byte bring it to 338.
    // OBJECTID has no column, since the ids follow from the positions.
    EXPECT_EQ(std::filesystem::file_size(folder / "image.tif.vat.dbf"), 32u + 4 * 32 + 1 + 2 * (1 + 10 + 19 + 50 + 8) + 1);
    GDALAllRegister();
    const GDALDatasetH file = GDALOpenEx((folder / "image.tif.vat.dbf").c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    ASSERT_TRUE(file);
    const OGRFeatureH feature = OGR_L_GetFeature(GDALDatasetGetLayer(file, 0), 0);
    ASSERT_TRUE(feature);
    EXPECT_EQ(OGR_F_GetFieldAsInteger64(feature, 0), -5);
    EXPECT_EQ(OGR_F_GetFieldAsDouble(feature, 1), 1234567.25);
    EXPECT_STREQ(OGR_F_GetFieldAsString(feature, 2), "Wälder");
    EXPECT_STREQ(OGR_F_GetFieldAsString(feature, 3), "2021/07/04");
    OGR_F_Destroy(feature);
    GDALClose(file);
}

TEST_F(DbaseTables, RefuseWhatDoesNotFit) {
    ComPtr<IRowBuffer> buffer;
    table->CreateRowBuffer(&buffer);
    // The column for integers is ten characters wide, as the size above shows, so a value can fit
    // 32 bits and still be refused.
    EXPECT_EQ(buffer->put_Value(1, Variant(-2000000000)), TABLE_E_VALUE_REFUSED);  // eleven characters
    // One character more than the 50 that the text column holds; it must be refused, not cut.
    EXPECT_EQ(buffer->put_Value(3, Variant(static_cast<const wchar_t*>(String(std::wstring(51, L'x'))))), TABLE_E_VALUE_REFUSED);
    // The name is taken by the fixture's table, which must not be overwritten.
    EXPECT_THROW(makeTable(workspace.get(), L"image.tif.vat", {{L"Value", norvFieldInteger}}), ComError);
    // Ten bytes, fewer than the 32 of a header: a plausible first byte alone must not be enough to
    // open a table.
    std::ofstream(folder / "short.dbf") << "\3too short";
    ComPtr<ITable> damaged;
    EXPECT_LT(query<ITableWorkspace>(workspace)->OpenTable(L"short"_bstr, &damaged), 0);
}

TEST_F(DbaseTables, AreSearchedAndChangedLikeAllOthers) {
    const auto again = open(openTableFolder(folder.path()), L"image.tif.vat");  // another workspace object on the same folder
    // Column names match in any case, and the id column also answers to OID.
    EXPECT_EQ(rows(again.get(), {L"OID", L"value", L"Count"}), "0 -5 1234567.25 / 1 6 1E+300");
    EXPECT_EQ(rows(again.get(), {L"Value"}, L"OID = 1 AND Count > 5"), "6");
    EXPECT_EQ(rows(again.get(), {L"Class"}, L"Seen = date '2021-07-04'"), "Wälder");
    // The table's name contains dots and still works unquoted inside a subquery.
    EXPECT_EQ(rows(again.get(), {L"Value"}, L"Value = (SELECT MAX(Value) FROM image.tif.vat)"), "6");

    ComPtr<IFieldEdit> red;
    ComPtr<ICursor> update;
    ComPtr<IRow> row;
    HxCreateInstance(CLSID_Field, red);
    red->put_Name(L"Red"_bstr);
    red->put_Type(norvFieldInteger);
    EXPECT_EQ(again->AddField(red.get()), S_OK);
    // The field was added through the other object. This one has to notice the new layout, or it
    // would read the rows with their old length.
    ASSERT_EQ(table->Update(nullptr, VARIANT_FALSE, &update), S_OK);  // knows the new field too
    ASSERT_EQ(update->NextRow(&row), S_OK);
    // Index 5 follows the id, Value, Count, Class and Seen, so it is the column just added.
    EXPECT_EQ(row->put_Value(5, Variant(200)), S_OK);
    EXPECT_EQ(update->UpdateRow(row.get()), S_OK);
    ASSERT_EQ(update->NextRow(&row), S_OK);
    EXPECT_EQ(update->DeleteRow(), S_OK);
    update.reset();
    EXPECT_EQ(rows(again.get(), {L"OID", L"Class", L"Red"}), "0 Wälder 200");
    EXPECT_EQ(query<IDataset>(table)->Delete(), S_OK);
    // An empty folder also shows that neither adding the field nor deleting the row has left a
    // helper file behind.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

// Both an inserted row and a new column, which makes every row longer, must reach the real file
// behind a link. Putting a new file in the place of the link would leave the real one unchanged
// and lose its permissions.
TEST_F(DbaseTables, StayWhereTheyAreWithTheirRights) {
    std::filesystem::create_directory(folder / "shared");
    std::filesystem::rename(folder / "image.tif.vat.dbf", folder / "shared/real.dbf");
    std::filesystem::create_symlink("shared/real.dbf", folder / "image.tif.vat.dbf");
    // Group write permission is usually masked out for new files, so a replaced file would show
    // here.
    chmod((folder / "shared/real.dbf").c_str(), 0660);
    const auto linked = open(openTableFolder(folder.path()), L"image.tif.vat");
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_EQ(linked->Insert(VARIANT_FALSE, &cursor), S_OK);
    linked->CreateRowBuffer(&buffer);
    buffer->put_Value(3, Variant(L"new"));
    ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
    const auto field = testing_support::create<IFieldEdit>(CLSID_Field);
    field->put_Name(L"Red"_bstr);
    ASSERT_EQ(linked->AddField(field.get()), S_OK);
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "image.tif.vat.dbf"));
    EXPECT_EQ(std::filesystem::status(folder / "shared/real.dbf").permissions(), std::filesystem::perms(0660));
    // Read through the real file's own folder. Red is empty in all three rows, which leaves a
    // space after each Class; the second row has neither text.
    EXPECT_EQ(rows(open(openTableFolder(folder / "shared"), L"real").get(), {L"Class", L"Red"}), "Wälder  /   / new ");
}

TEST_F(DbaseTables, KeepTheRowsThatOthersAdd) {
    // Returns the cursor so that a caller can keep it open and pass it in again. If the result is
    // dropped, the cursor is released at once.
    const auto insert = [](const ComPtr<ITable>& table, const wchar_t* text, ComPtr<ICursor> cursor = {}) {
        ComPtr<IRowBuffer> buffer;
        if (!cursor) check(table->Insert(VARIANT_FALSE, &cursor));
        table->CreateRowBuffer(&buffer);
        buffer->put_Value(3, Variant(text));
        EXPECT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
        return cursor;
    };
    const std::string file = folder / "image.tif.vat.dbf", longText(60, 'x');
    addByGdal(file, "Class", "a");
    insert(table, L"b");
    addByGdal(file, "Class", longText);  // makes the column wider
    // This cursor stays open while the other program adds "d". Its row "c" is expected after "d",
    // so it reaches the file only later, and must then go behind the rows that are there by that
    // time.
    auto kept = insert(table, L"c");
    addByGdal(file, "Class", "d");
    insert(table, L"e", kept);
    kept.reset();
    // The condition leaves out the fixture's rows 0 and 1.
    EXPECT_EQ(rows(table.get(), {L"Class"}, L"OID > 1"), "a / b / " + longText + " / d / c / e");

    ComPtr<ICursor> reader;  // would continue at the old positions of the rows
    ComPtr<IRow> row;
    ASSERT_EQ(table->Search(nullptr, VARIANT_TRUE, &reader), S_OK);
    // 120 characters widen the column once more and move every row after the first. The open
    // reader must report an error instead of returning bytes from the wrong places.
    addByGdal(file, "Class", longText + longText);
    EXPECT_TRUE(FAILED(reader->NextRow(&row)));
}

// Lets each of the first eleven reads fail in turn, once during a search and once during an
// insertion. An operation may fail, but it must say so, and the table must then hold exactly the
// rows whose insertion was reported as successful.
TEST_F(DbaseTables, LoseNoRowsWhenAReadFails) {
    std::string values = "-5 / 6";
    int32_t count = 2;
    for (int32_t read = 1; read < 12; ++read) {
        ComPtr<ICursor> reader, inserter, next;
        ComPtr<IRowBuffer> buffer;
        int32_t found = 0;
        readsLeft = read;
        HRESULT status = table->Search(nullptr, VARIANT_TRUE, &reader);
        // The loop ends with S_FALSE after the last row or with an error. Ending early without an
        // error is what the next line catches.
        for (ComPtr<IRow> row; SUCCEEDED(status) && (status = reader->NextRow(&row)) == S_OK;) ++found;
        EXPECT_TRUE(FAILED(status) || found == count) << read;

        // The buffer is prepared with working reads, so that the countdown begins with the
        // insertion itself.
        readsLeft = 0;
        table->CreateRowBuffer(&buffer);
        buffer->put_Value(1, Variant(read));
        readsLeft = read;
        status = table->Insert(VARIANT_FALSE, &inserter);
        if (SUCCEEDED(status)) status = inserter->InsertRow(buffer.get(), nullptr);
        // Released while the failure is still armed, because the last step of writing can happen
        // here, where no status can be returned.
        inserter.reset();
        readsLeft = 0;
        const HRESULT late = table->Search(nullptr, VARIANT_TRUE, &next);  // returns failures of the last step
        if (SUCCEEDED(status)) status = late;
        // The value is expected only if both the insertion and the later search succeeded. If,
        // say, the third read spoils the insertion, 3 must not appear in the table.
        if (SUCCEEDED(status)) values += " / " + std::to_string(read), ++count;
        EXPECT_EQ(rows(table.get(), {L"Value"}), values) << read;
    }
}

TEST(DbaseColumns, KeepNumbersAndDatesForOtherPrograms) {
    const TemporaryFolder folder;
    // Each case is one column, with the text GDAL writes first and the value set later.
    // 9007199254740993 is 2^53 + 1, which a double cannot hold, so a detour through floating point
    // would show. In six characters 12345.678 gives up its decimals and is rounded to 12346, while
    // 1234567.25 has seven digits before the point and is refused. A date with a time attached is
    // refused too, and years before 1000 keep their leading zero.
    const struct { OGRFieldType type; int width, decimals; const char* first; Variant value; const char* expected;  // null: refused
    } cases[] = {{OFTInteger64, 18, 0, "123456789012345678", Variant(100000), "100000"},
                 {OFTInteger64, 18, 0, "1", Variant(int64_t(123456789012345678)), "123456789012345678"},
                 {OFTInteger64, 18, 0, "9007199254740993", Variant(int64_t(-9007199254740993)), "-9007199254740993"},
                 {OFTInteger64, 18, 0, "2", Variant(2.7), "3"},
                 {OFTInteger64, 10, 0, "5000000000", Variant(int64_t(9876543210)), "9876543210"},
                 {OFTReal, 6, 2, "999.99", Variant(1234567.25), nullptr},
                 {OFTReal, 6, 2, "0.01", Variant(2 / 3.0), "0.67"},
                 {OFTReal, 6, 2, "0.01", Variant(12345.678), "12346.00"},
                 {OFTDate, 8, 0, "2024/02/28", Variant(L"2024-02-29 12-30"), nullptr},
                 {OFTDate, 8, 0, "0987/06/05", Variant(L"0988-06-05"), "0988/06/05"}};
    constexpr int count = std::size(cases);
    GDALAllRegister();
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("ESRI Shapefile");
    GDALDatasetUniquePtr file(driver->Create((folder / "a.dbf").c_str(), 0, 0, 0, GDT_Unknown, nullptr));
    OGRLayer* const layer = file->CreateLayer("a", nullptr, wkbNone, nullptr);
    for (int i = 0; i < count; ++i) {
        OGRFieldDefn field(("F" + std::to_string(i)).c_str(), cases[i].type);
        field.SetWidth(cases[i].width);
        field.SetPrecision(cases[i].decimals);
        ASSERT_EQ(layer->CreateField(&field), OGRERR_NONE);
    }
    OGRFeatureUniquePtr feature(OGRFeature::CreateFeature(layer->GetLayerDefn()));
    for (int i = 0; i < count; ++i) feature->SetField(i, cases[i].first);
    ASSERT_EQ(layer->CreateFeature(feature.get()), OGRERR_NONE);
    // The feature goes first because it uses the layer's definition, which belongs to the file.
    // Closing the file writes it out before the library opens it.
    feature.reset();
    file.reset();

    const auto table = open(openTableFolder(folder.path()), L"a");
    // The first round shows that storing unchanged values alters no digit. The second stores the
    // new ones, and a column whose value was refused must keep its first text although the rest of
    // the row is stored.
    for (const bool isChange : {false, true}) {  // false: each value is set to what it is
        ComPtr<IRow> row;
        ASSERT_EQ(table->GetRow(0, &row), S_OK);
        for (int i = 0; i < count; ++i) {
            Variant value = cases[i].value;
            // Index 0 is the row's id, so GDAL's column i is field i + 1 here.
            if (!isChange) row->get_Value(i + 1, value.Out());
            EXPECT_EQ(row->put_Value(i + 1, value), isChange && !cases[i].expected ? TABLE_E_VALUE_REFUSED : S_OK) << i;
        }
        EXPECT_EQ(row->Store(), S_OK);
        file.reset(GDALDataset::Open((folder / "a.dbf").c_str(), GDAL_OF_VECTOR));
        feature.reset(file->GetLayer(0)->GetFeature(0));
        for (int i = 0; i < count; ++i)
            EXPECT_STREQ(feature->GetFieldAsString(i), isChange && cases[i].expected ? cases[i].expected : cases[i].first) << i;
        // Freed while its dataset is still open; the next round replaces the dataset.
        feature.reset();
    }
    // 100000 / 32000 is 3.125 only if integers are divided with a fraction; whole division would
    // give 3 and find nothing.
    EXPECT_EQ(rows(table.get(), {L"F0"}, L"F0 / 32000 = 3.125"), "100000");
}

// GDAL's "LAKES", with a polygon and its name in eight bytes.
struct ShapeFiles : testing::Test {
    const TemporaryFolder folder;
    // The encoding is a complete GDAL layer option such as "ENCODING=UTF-8". Null makes the list
    // of options empty, and GDAL uses its default.
    void make(const char* encoding, const char* lake) {
        GDALAllRegister();
        const char* const options[] = {encoding, nullptr};
        const GDALDatasetH file = GDALCreate(GDALGetDriverByName("ESRI Shapefile"), (folder / "LAKES.shp").c_str(), 0, 0, 0, GDT_Unknown,
                                             nullptr);
        const OGRLayerH layer = GDALDatasetCreateLayer(file, "LAKES", nullptr, wkbPolygon, const_cast<char**>(options));
        const OGRFieldDefnH name = OGR_Fld_Create("Name", OFTString);
        OGR_Fld_SetWidth(name, 8);
        OGR_L_CreateField(layer, name, true);
        OGR_Fld_Destroy(name);
        const OGRFeatureH feature = OGR_F_Create(OGR_L_GetLayerDefn(layer));
        OGRGeometryH shape = nullptr;
        // Parsing moves the pointer forward, so it is a variable of its own beside the buffer.
        char wkt[] = "POLYGON((1 2, 1 5, 4 5, 1 2))", *text = wkt;
        OGR_G_CreateFromWkt(&text, nullptr, &shape);
        // The feature takes over the shape, which therefore must not be destroyed separately.
        OGR_F_SetGeometryDirectly(feature, shape);
        OGR_F_SetFieldString(feature, 0, lake);
        EXPECT_EQ(OGR_L_CreateFeature(layer, feature), OGRERR_NONE);
        OGR_F_Destroy(feature);
        GDALClose(file);
    }
    std::string readByGdal() {  // "field value field value"
        const GDALDatasetH file = GDALOpenEx((folder / "LAKES.dbf").c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
        const OGRFeatureH feature = OGR_L_GetFeature(GDALDatasetGetLayer(file, 0), 0);
        std::string text;
        for (int i = 0; i < OGR_F_GetFieldCount(feature); ++i) {
            text += std::string(i ? " " : "") + OGR_Fld_GetNameRef(OGR_F_GetFieldDefnRef(feature, i)) + " ";
            text += OGR_F_GetFieldAsString(feature, i);
        }
        OGR_F_Destroy(feature);
        GDALClose(file);
        return text;
    }
    static ComPtr<IRow> firstRow(const ComPtr<ITable>& table) {
        ComPtr<IRow> row;
        check(table->GetRow(0, &row));
        return row;
    }
};

TEST_F(ShapeFiles, ShowTheirShapes) {
    make(nullptr, "Thun");
    for (const auto& [from, to] : {std::pair("LAKES.shp", "LAKES.SHP"), {"LAKES.shx", "LAKES.SHX"}, {"LAKES.dbf", "LAKES.DBF"}})
        std::filesystem::rename(folder / from, folder / to);  // as older programs name them
    const auto table = open(openTableFolder(folder.path()), L"LAKES.SHP");
    ComPtr<IEnvelope> extent;
    EXPECT_EQ(rows(table.get(), {L"Name"}), "Thun");
    ASSERT_TRUE(query<IGeoDataset>(table));
    ASSERT_EQ(query<IGeoDataset>(table)->get_Extent(&extent), S_OK);
    // The polygon's x runs from 1 to 4 and its y from 2 to 5.
    EXPECT_EQ(testing_support::extentText(extent.get()), "1 2 4 5");

    Variant added;
    // The row is added while the table is open, and both its text and its shape must be found
    // without opening the table again.
    addByGdal(folder / "LAKES.SHP", "Name", "Brienz");
    EXPECT_EQ(rows(table.get(), {L"Name"}), "Thun / Brienz");
    ComPtr<IRow> second;
    ASSERT_EQ(table->GetRow(1, &second), S_OK);
    EXPECT_EQ(second->get_Value(1, added.Out()), S_OK);
    EXPECT_TRUE(query<IGeometry>(added.Object()));

    // Only the shape that a row already has can be set on it, as programs do that copy complete rows.
    const auto row = firstRow(table);
    Variant shape;
    ASSERT_EQ(row->get_Value(1, shape.Out()), S_OK);
    EXPECT_EQ(row->put_Value(1, shape), S_OK);
    // Neither an empty value nor another shape may replace the stored one: the refusal has to be
    // reported, not passed over.
    EXPECT_EQ(row->put_Value(1, Variant()), TABLE_E_VALUE_REFUSED);
    EXPECT_EQ(row->put_Value(1, Variant(extent)), TABLE_E_VALUE_REFUSED);
}

TEST_F(ShapeFiles, KeepTheCodingOfTheirTexts) {
    // "better" fits the column and the coding, "foreign" does not: è is missing in CP1251 and
    // Cyrillic in CP1252, while Nürnberg takes nine bytes in UTF-8 for a column of eight. A dBase
    // column name has room for ten bytes, so Straßenlänge is cut before its ä, which would need
    // bytes ten and eleven. In the other cases the short name is the name itself.
    const struct { const char *encoding, *lake; const wchar_t *better, *field, *foreign, *shortField = field;
    } cases[] = {{"ENCODING=CP1251", "Москва", L"Новгород", L"Город", L"Genève"},
                 {"ENCODING=LDID/201", "Москва", L"Новгород", L"Город", L"Genève"},  // in the header
                 {"ENCODING=CP1252", "Genève", L"Nürnberg", L"Größe", L"Москва"},
                 {"ENCODING=UTF-8", "Genève", L"Zürich", L"Straßenlänge", L"Nürnberg", L"Straßenl"}};  // nine bytes
    for (const auto& c : cases) {
        make(c.encoding, c.lake);
        const auto table = open(openTableFolder(folder.path()), L"LAKES");
        EXPECT_EQ(rows(table.get(), {L"Name"}), c.lake) << c.encoding;
        const auto field = testing_support::create<IFieldEdit>(CLSID_Field);
        field->put_Name(BString(c.field));
        field->put_Length(9);
        EXPECT_EQ(table->AddField(field.get()), S_OK);
        const auto row = firstRow(table);
        // A refusal leaves the row usable: the next lines set a fitting text on the same field and
        // store it.
        EXPECT_EQ(row->put_Value(2, Variant(c.foreign)), TABLE_E_VALUE_REFUSED) << c.encoding;
        EXPECT_EQ(row->put_Value(2, Variant(c.better)), S_OK) << c.encoding;
        EXPECT_EQ(row->put_Value(3, Variant(c.better)), S_OK) << c.encoding;
        EXPECT_EQ(row->Store(), S_OK);
        // The condition is compared with decoded text, not with the bytes in the file.
        EXPECT_EQ(rows(table.get(), {L"Name"}, String(L"Name = '") + c.better + L"'"), String(c.better).ToUtf8());
        EXPECT_EQ(readByGdal(), (String(L"Name ") + c.better + L" " + c.shortField + L" " + c.better).ToUtf8());
        // All cases use the name LAKES, so a file left behind, such as one that names the coding,
        // could affect the next case.
        for (const auto& file : std::filesystem::directory_iterator(folder.path())) std::filesystem::remove(file);
    }
}

TEST(GridTables, LieInTheGridsFolder) {
    TemporaryFolder folder;
    const auto workspace = openWorkspace(CLSID_DravelWorkspaceFactory, folder.path());
    const auto table = makeTable(workspace.get(), L"dem", {{L"Value", norvFieldInteger}, {L"Count", norvFieldInteger}}, {{1, 2}});
    // Starts as true, so that a call that sets nothing cannot pass for the expected answer.
    VARIANT_BOOL hasIds = VARIANT_TRUE;
    EXPECT_EQ(query<ITableFile>(table)->put_Path(BString(String((folder / "dem/vat.ywk").c_str()))), S_OK);
    table->get_HasOID(&hasIds);
    EXPECT_EQ(hasIds, VARIANT_FALSE);
    EXPECT_TRUE(query<ITableCountWidth>(table) && std::filesystem::exists(folder / "dem/vat.ywk"));
    EXPECT_EQ(rows(table.get(), {L"Count"}, L"Value = 1"), "2");
}

TEST(TextTables, TakeTypesFromTheirColumns) {
    TemporaryFolder folder;
    // The quoted comma belongs to the name, and the missing name in the second row is read as
    // null. 2.5 makes Height a column of fractions, although the second row has a whole number.
    std::ofstream(folder / "list.csv") << "Objectid,Name,Height\n1,\"one, two\",2.5\n7,,3\n";
    std::ofstream(folder / "tabs.txt") << "A;B\nx;5\n";
    const auto workspace = openWorkspace(CLSID_TextFileWorkspaceFactory, folder.path());
    const auto list = open(workspace, L"list.csv");
    ComPtr<ICursor> cursor;
    ComPtr<ITable> outside;
    EXPECT_EQ(rows(list.get(), {L"Name"}, L"Height > 2.7 OR Objectid = 1"), "one, two / null");
    EXPECT_LT(list->Insert(VARIANT_FALSE, &cursor), 0);
    // The extension can be left out, and the semicolon is recognised as the separator.
    EXPECT_EQ(rows(open(workspace, L"tabs").get(), {L"B"}), "5");
    EXPECT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"../list.csv"_bstr, &outside), DATASET_E_MISSING);

    // As a geodatabase table, its own numbers become the rows' ids.
    const auto geodatabase = testing_support::makeGeodatabase(folder.path());
    const auto target = makeTable(geodatabase.get(), L"list",
                                  {{L"Objectid", norvFieldObjectId}, {L"Name", norvFieldText}, {L"Height", norvFieldDouble}});
    ComPtr<IRowLoader> loader;
    HxCreateInstance(CLSID_RowLoader, loader);
    loader->put_SkipFailedRows(VARIANT_FALSE);
    EXPECT_EQ(loader->Load(list.get(), target.get()), S_OK);
    EXPECT_EQ(rows(target.get(), {L"Objectid", L"Name", L"Height"}), "1 one, two 2.5 / 7 null 3");

    // Other programs also store 64-bit numbers in integer fields.
    const auto numbers = makeTable(geodatabase.get(), L"numbers", {{L"Number", norvFieldInteger}}, {{1}});
    const auto ids = makeTable(geodatabase.get(), L"ids", {{L"Number", norvFieldObjectId}});
    // 7000000000 is beyond 2147483647, the largest 32-bit integer, so the loader must not go by
    // the declared type of the field.
    geodatabase->ExecuteSQL(L"UPDATE numbers SET Number = 7000000000"_bstr);
    EXPECT_EQ(loader->Load(numbers.get(), ids.get()), S_OK);
    EXPECT_EQ(rows(ids.get(), {L"Number"}), "7000000000");
}

TEST(TextTables, KeepLongNumbersAndTimesWithZones) {
    const TemporaryFolder folder;
    // The first four times are the same moment: 12:30:15 less two hours, 08:00:15 plus two and a
    // half, and 00:30:15 on 1 March less fourteen are all 10:30:15 on 29 February. The fifth has
    // no zone and is taken as it stands, so it does not match.
    std::ofstream(folder / "a.csv") << "Id,Seen\n1234567890123456781,2024-02-29T10:30:15Z\n2,2024-02-29T12:30:15+02:00\n"
                                       "3,2024-02-29 08:00:15-02:30\n4,2024-03-01T00:30:15+14:00\n5,2024-02-29T12:30:15\n";
    const auto table = open(openWorkspace(CLSID_TextFileWorkspaceFactory, folder.path()), L"a.csv");
    EXPECT_EQ(rows(table.get(), {L"Id"}, L"Seen = timestamp '2024-02-29 10:30:15'"), "1234567890123456781 / 2 / 3 / 4");
    // Only 3 / 2 gives 1.5. The ids are divided with a fraction although the column holds 64-bit
    // integers.
    EXPECT_EQ(rows(table.get(), {L"Id"}, L"Id / 2 = 1.5"), "3");
}

TEST(TextTables, KeepTimesOfDayInDbaseCopies) {
    const TemporaryFolder folder;
    std::ofstream(folder / "a.csv") << "Id,At\n1,12:41:00\n2,07:05:59.125\n";
    const auto source = open(openWorkspace(CLSID_TextFileWorkspaceFactory, folder.path()), L"a.csv");
    ComPtr<IFields> fields;
    ComPtr<ITable> copy;
    ComPtr<IRowLoader> loader;
    source->get_Fields(&fields);
    // The copy takes over the fields of the text table. A dBase date has room for a day only, so a
    // time of day needs another form there, and its milliseconds must survive.
    query<ITableWorkspace>(openTableFolder(folder.path()))->CreateTable(L"b"_bstr, fields.get(), nullptr, nullptr, L""_bstr, &copy);
    HxCreateInstance(CLSID_RowLoader, loader);
    EXPECT_EQ(loader->Load(source.get(), copy.get()), S_OK);
    EXPECT_EQ(rows(copy.get(), {L"At"}), "12:41:00 / 07:05:59.125");
}

// GDAL's drivers must not be registered on two threads at once: each process begins with eight.
TEST(TextTables, AreOpenedFirstOnManyThreads) {
    // In this style the child process starts the program afresh and runs this test up to the
    // checked statement, so no driver is registered yet when its threads begin.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const TemporaryFolder folder;
    std::ofstream(folder / "a.csv") << "Name,Value\nx,3\n";
    const auto openAll = [&] {
        std::vector<std::thread> threads;
        std::atomic<int> opened = 0;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] { opened += bool(open(openWorkspace(CLSID_TextFileWorkspaceFactory, folder.path()), L"a.csv")); });
        for (auto& thread : threads) thread.join();
        // _Exit() runs no destructors, so the folder that the child made for itself has to be
        // removed by hand.
        std::filesystem::remove_all(folder.path());  // of the process that ends here
        std::_Exit(opened == 8 ? 0 : 1);
    };
    // Repeated because a clash between threads does not show in every run.
    for (int i = 0; i < 4; ++i) EXPECT_EXIT(openAll(), testing::ExitedWithCode(0), "");
}

// Anybody who may read a folder can hold its lock.
TEST_F(DbaseTables, AreRefusedWhileSomebodyKeepsTheFolder) {
    // The leading colons select the system's open(), which the helper of that name above would
    // hide.
    const int folderLock = ::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY);
    // The lock belongs to this opened descriptor, so it also stands against other descriptors of
    // the folder within the same process.
    ASSERT_EQ(flock(folderLock, LOCK_EX | LOCK_NB), 0);
    ComPtr<ICursor> cursor;
    const TemporaryFolder free;
    const auto other = makeTable(openTableFolder(free.path()).get(), L"other", {{L"Value", norvFieldInteger}}, {{7}});
    std::atomic<bool> isAnswered = false;
    std::thread patient([&] {
        ComPtr<ICursor> none;
        EXPECT_EQ(table->Search(nullptr, VARIANT_TRUE, &none), TABLE_E_LOCKED);
        isAnswered = true;
    });
    // Gives the other thread time to start waiting. Meanwhile a table in a free folder must be
    // readable, so waiting for one folder may not hold up the others.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(rows(other.get(), {L"Value"}), "7");
    // The search must still be waiting here: a lock is not refused at once, but only after some
    // patience.
    EXPECT_FALSE(isAnswered);
    // Joined before the lock is given up; otherwise the search could still succeed.
    patient.join();
    close(folderLock);
    EXPECT_EQ(table->Search(nullptr, VARIANT_TRUE, &cursor), S_OK);
}

TEST_F(DbaseTables, EndlessConditionsCanBeCancelled) {
    const auto tracker = makeObject<TrackCancel>();
    const ScopedOperation operation(tracker.get());
    ComPtr<IQueryFilter> filter;
    ASSERT_EQ(HxCreateInstance(CLSID_QueryFilter, filter), S_OK);
    // c counts 1, 2, 3 and so on, and never yields a value below 0, so the condition finds no
    // first result and comes to no end by itself.
    filter->put_WhereClause(L"Value IN (WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM c) SELECT x FROM c WHERE x < 0)"_bstr);
    std::thread impatient([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        tracker->Cancel();
    });
    ComPtr<ICursor> cursor;
    HRESULT result = table->Search(filter.get(), VARIANT_TRUE, &cursor);
    ComPtr<IRow> row;
    // The condition may be evaluated while searching or only when the first row is fetched, so the
    // cancellation may come from either call.
    if (result == S_OK) result = cursor->NextRow(&row);
    EXPECT_EQ(result, RASTER_E_CANCELLED);
    impatient.join();
}

TEST(TextTables, OddFilesAreAnsweredAtOnce) {
    const TemporaryFolder folder;
    // Opening a pipe without a writer for reading normally blocks, so the library has to refuse it
    // before that.
    mkfifo((folder / "pipe.csv").c_str(), 0600);
    std::ofstream wide(folder / "wide.csv");
    // The first pass writes 1900 headings that are all "A", the second a row of ones. The first
    // column keeps its name and column i becomes A_i, up to A_1899.
    for (int row = 0; row < 2; ++row)
        for (int column = 0; column < 1900; ++column) wide << (row ? "1" : "A") << (column == 1899 ? '\n' : ',');
    wide.close();
    const auto workspace = openWorkspace(CLSID_TextFileWorkspaceFactory, folder.path());
    ComPtr<ITable> table;
    const std::clock_t start = std::clock();
    EXPECT_LT(query<ITableWorkspace>(workspace)->OpenTable(L"pipe.csv"_bstr, &table), 0);
    EXPECT_EQ(rows(open(workspace, L"wide.csv").get(), {L"A", L"A_1", L"A_1899"}), "1 1 1");
    // clock() measures processor time, which limits the work of making the names unique. Waiting
    // at the pipe would not count here but would keep the test from ending.
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
}

}

}
