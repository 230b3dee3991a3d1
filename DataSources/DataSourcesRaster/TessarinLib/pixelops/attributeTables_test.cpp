/*
 * Checks what CopyVAT makes of an existing table, of unique values, of a colormap and of a raster
 * cut down to part of its columns, and also how colormaps are reduced and field names shortened.
 * The fixture gives each test its own temporary folder and a table workspace opened on it. A
 * typical test prepares a source, copies it into that folder and reopens the result by name, so
 * that it compares what was stored and not the objects used for writing. The rows helper turns a
 * table into one line of text, so a single comparison covers the values, their order and the
 * number of rows.
 */
#include "pixelops/attributeTables.h"
#include <csignal>
#include <sys/resource.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;

namespace {

// Above 2147483647, the largest int32_t, yet held exactly by a double, so the source table can
// store it while a count of 32 bits cannot.
constexpr double tooMany = 3000000000;

// Every way to read a value fails with E_ABORT. A caller that returns E_ABORT has therefore
// accepted the count and gone on to the values, while any other error means that it stopped
// earlier.
struct ManyValues final : ComObject<ManyValues, IUniqueValues> {  // returns only the number of values
    const int32_t count;
    explicit ManyValues(int32_t count) : count(count) {}
    HRESULT get_Count(int32_t* result) override { return answer(count, result); }
    HRESULT get_SmallestValue(int32_t* result) override { return answer(0, result); }
    HRESULT get_Value(int32_t, VARIANT*) override { return E_ABORT; }
    HRESULT GetIndex(VARIANT, int32_t*) override { return E_ABORT; }
    HRESULT GetValueCount(int32_t, double*) override { return E_ABORT; }
    HRESULT GetRange(double*, double*) override { return E_ABORT; }
    HRESULT Add(double, double, int32_t*) override { return E_ABORT; }
};

class AttributeTables : public testing::Test {
protected:
    // The folder must be declared before the workspace: members are initialized in this order, and
    // the workspace is opened on the folder's path. They are destroyed in reverse, so the
    // workspace goes first.
    TemporaryFolder folder;
    ComPtr<IWorkspace> tables = openTableFolder(folder.path());

    // The result of OpenTable is dropped, so a failure shows only in the returned pointer. Callers
    // that pass it on to rows need a table that exists.
    ComPtr<ITable> open(const wchar_t* name) {
        ComPtr<ITable> table;
        query<ITableWorkspace>(tables)->OpenTable(const_cast<BSTR>(name), &table);
        return table;
    }
    // Writes each value followed by a space and each row followed by "/ ". A null value leaves
    // just its space, so {2, 7, null} reads "2 7  / " with two spaces before the slash. The rows
    // come in the order of the cursor, without sorting.
    static std::string rows(ITable* table, std::initializer_list<const wchar_t*> names) {
        ComPtr<ICursor> cursor;
        std::string text;
        table->Search(nullptr, VARIANT_FALSE, &cursor);
        for (ComPtr<IRow> row; cursor->NextRow(&row) == S_OK && row; text += "/ ")
            for (const wchar_t* name : names) {
                int32_t index = -1;
                Variant value;
                table->FindField(const_cast<BSTR>(name), &index);
                // A missing field and a value that cannot be read both become a question mark,
                // which makes the comparison fail visibly instead of ending the loop.
                if (index < 0 || row->get_Value(index, value.Out()) < 0) text += "? ";
                else text += value.Text().ToUtf8() + " ";
            }
        return text;
    }
    static ComPtr<IUniqueValues> values(std::initializer_list<std::pair<double, double>> list) {
        ComPtr<IUniqueValues> result;
        // EXPECT and not ASSERT, because ASSERT returns without a value and works only in
        // functions that return void.
        EXPECT_EQ(HxCreateInstance(CLSID_UniqueValues, result), S_OK);
        for (const auto& [value, count] : list) result->Add(value, count, nullptr);
        return result;
    }
    static Variant integers(std::initializer_list<int32_t> numbers) {
        const SAFEARRAYBOUND bound{uint32_t(numbers.size()), 0};
        Variant array;
        array.vt = VT_ARRAY | VT_I4;
        array.parray = SafeArrayCreate(VT_I4, 1, &bound);
        int32_t i = 0;
        for (const int32_t number : numbers) SafeArrayPutElement(array.parray, &i, &number), ++i;
        return array;
    }
    static ComPtr<IRasterColormap> colormap(std::initializer_list<int32_t> values, std::initializer_list<int32_t> colors) {
        ComPtr<IRasterColormap> result;
        EXPECT_EQ(HxCreateInstance(CLSID_RasterColormap, result), S_OK);
        result->put_Colors(integers(colors));
        // Values are set only if some are given. An empty list thus makes a colormap that has
        // colours alone, which the reduction test at the end of keepColoursThatAreThere needs.
        if (values.size()) result->put_Values(integers(values));
        return result;
    }
};

TEST_F(AttributeTables, areCopiedRowByRow) {
    const auto source = makeTable(memoryWorkspace().get(), L"source",
                                  {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"Class", norvFieldText}},
                                  {{Variant(int32_t(1)), Variant(5.0), Variant(L"water")}, {Variant(int32_t(2)), Variant(7.0), Variant()}});
    ComPtr<IDataset> created;
    ASSERT_EQ(CopyVAT(source.get(), L"a.tif.vat", L"DEFAULTS", tables.get(), &created, false), S_OK);
    // The table is asked for as "a.tif.vat" and is stored with ".dbf" appended to the whole name;
    // the dots already in the name do not count as its extension.
    EXPECT_TRUE(created && std::filesystem::exists(folder / "a.tif.vat.dbf"));
    EXPECT_EQ(rows(open(L"a.tif.vat").get(), {L"Value", L"Count", L"Class"}), "1 5 water / 2 7  / ");
}

TEST_F(AttributeTables, keepValuesThatNeedMoreRoom) {
    std::wstring text(49, L'x');  // the field holds 50
    // 49 letters and the two bytes of the umlaut in UTF-8 make 51, one more than the field holds.
    // The expected text ends before the umlaut: no half character is stored, and the letters after
    // it are not moved up into the free byte.
    text += L"\u00E4bc";  // two bytes, of which one would fit
    const auto source = makeTable(memoryWorkspace().get(), L"wide",
                                  {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"Class", norvFieldText}},
                                  {{Variant(int32_t(-2000000000)), Variant(5.0), Variant(text.c_str())}});
    ASSERT_EQ(CopyVAT(source.get(), L"a.tif.vat", L"DEFAULTS", tables.get(), nullptr, false), S_OK);
    EXPECT_EQ(rows(open(L"a.tif.vat").get(), {L"Value", L"Class"}), "-2000000000 " + std::string(49, 'x') + " / ");
}

TEST_F(AttributeTables, keepANumberFieldCalledRowId) {
    const auto source = makeTable(memoryWorkspace().get(), L"rowIds",
                                  {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"ROWID", norvFieldInteger}},
                                  {{Variant(int32_t(1)), Variant(5.0), Variant(int32_t(77))}});
    ASSERT_EQ(CopyVAT(source.get(), L"a.tif.vat", L"DEFAULTS", tables.get(), nullptr, false), S_OK);
    // The numbers of a source field called ROWID are ordinary data and survive, but under the name
    // OID_1.
    EXPECT_EQ(rows(open(L"a.tif.vat").get(), {L"Value", L"OID_1"}), "1 77 / ");
}

TEST_F(AttributeTables, tellThatTheDiskIsFull) {
    const auto source = makeTable(memoryWorkspace().get(), L"many", {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}},
                                  {{Variant(int32_t(1)), Variant(5.0)}});
    // Imitates a full disk by limiting the size of files that the process may write. SIGXFSZ must
    // be ignored while the limit holds, since its default action ends the process; once ignored,
    // the write fails with an error that CopyVAT can report. Only the soft limit is lowered, so
    // that it can be raised again.
    const auto disk = [](rlim_t bytes) {
        std::signal(SIGXFSZ, bytes == RLIM_INFINITY ? SIG_DFL : SIG_IGN);
        const rlimit limit{bytes, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
    };
    for (const bool fromValues : {false, true}) {
        disk(110);  // the header fits, the rows do not
        const HRESULT hr = fromValues ? CopyVAT(values({{1, 5}}).get(), L"full", L"DEFAULTS", tables.get(), nullptr)
                                      : CopyVAT(source.get(), L"full", L"DEFAULTS", tables.get(), nullptr, false);
        // The limit holds for all files of the process, so it is lifted before the checks, whose
        // messages may themselves be written to a file.
        disk(RLIM_INFINITY);
        EXPECT_LT(hr, 0) << fromValues;
        // A failed copy must not leave a table that has a header but lacks rows.
        EXPECT_FALSE(std::filesystem::exists(folder / "full.dbf")) << fromValues;
    }
}

TEST_F(AttributeTables, refuseCountsThatTheTableCannotHold) {
    const auto source = makeTable(memoryWorkspace().get(), L"largeCounts", {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}},
                                  {{Variant(int32_t(1)), Variant(tooMany)}});
    ComPtr<IWorkspace> grids;
    ASSERT_EQ(OpenVATWorkspace(FileSystemPath(String(folder.path().wstring())), L"GRID", &grids), S_OK);
    ComPtr<IDataset> created;
    // With false as the last argument the copy fails and leaves neither an object nor a table
    // behind. With true, the same source is accepted and the count that does not fit is stored as
    // 0.
    EXPECT_EQ(CopyVAT(source.get(), L"grid", L"", grids.get(), &created, false), HRESULT(0x8004802A));
    EXPECT_FALSE(created);
    ComPtr<ITable> left;
    EXPECT_LT(query<ITableWorkspace>(grids)->OpenTable(L"grid"_bstr, &left), 0);
    ASSERT_EQ(CopyVAT(source.get(), L"grid", L"", grids.get(), &created, true), S_OK);
    EXPECT_EQ(rows(query<ITable>(created).get(), {L"VALUE", L"COUNT"}), "1 0 / ");
}

TEST_F(AttributeTables, areBuiltAndUpdatedFromValues) {
    ASSERT_EQ(CopyVAT(values({{9, 1}, {3, 4}}).get(), L"b", L"", tables.get(), nullptr), S_OK);
    auto table = open(L"b");
    // The values were added as 9 and 3, but the rows are expected in ascending order.
    EXPECT_EQ(rows(table.get(), {L"Value", L"Count"}), "3 4 / 9 1 / ");
    ComPtr<IFieldEdit> field;
    ASSERT_EQ(HxCreateInstance(CLSID_Field, field), S_OK);
    field->put_Name(L"Note"_bstr), field->put_Length(10);
    ASSERT_EQ(table->AddField(field.get()), S_OK);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    int32_t note = -1;
    table->FindField(L"Note"_bstr, &note);
    table->Update(nullptr, VARIANT_FALSE, &cursor);
    // The first row is that of value 3, so the note belongs to a value that also occurs in the
    // second copy.
    cursor->NextRow(&row);
    row->put_Value(note, Variant(L"kept"));
    cursor->UpdateRow(row.get());
    // Row, cursor and table are released before the next copy changes the same table, and the
    // check below opens it again.
    row.reset(), cursor.reset(), table.reset();

    ASSERT_EQ(CopyVAT(values({{3, 8}, {5, 2}, {4, 1}}).get(), L"b", L"", tables.get(), nullptr), S_OK);  // 9 no longer occurs
    // The update keeps the row of value 3 with its note and replaces the count 4 by 8. The row of
    // 9 is gone, and 4 and 5 are added in order with an empty note.
    EXPECT_EQ(rows(open(L"b").get(), {L"Value", L"Count", L"Note"}), "3 8 kept / 4 1  / 5 2  / ");
    ASSERT_EQ(CopyVAT(values({{-1000000000, 1}}).get(), L"wide", L"", tables.get(), nullptr), S_OK);
    EXPECT_EQ(rows(open(L"wide").get(), {L"Value"}), "-1000000000 / ");
}

TEST_F(AttributeTables, endBeforeTheirFileHasTwoGigabytes) {  // a record of Value and Count has 1 + 10 + 19 bytes
    // 71582788 records of 30 bytes take 2147483640 bytes, just within 2147483647, so the copy goes
    // on and meets E_ABORT at the first value. One record more makes 2147483670, and the copy must
    // fail before it reads values. No file may remain in either case.
    for (const auto& [count, expected] : {std::pair(71582788, E_ABORT), {71582789, HRESULT(0x8004805C)}}) {
        const ComPtr<IUniqueValues> many(new ManyValues(count));
        EXPECT_EQ(CopyVAT(many.get(), L"many", L"", tables.get(), nullptr), expected) << count;
        EXPECT_FALSE(std::filesystem::exists(folder / "many.dbf"));
    }
}

TEST_F(AttributeTables, followTheirRasterAndItsParts) {
    // Columns 0 to 3 hold 1, columns 4 and 5 hold 2, and columns 6 and 7 hold 3. Over four rows
    // this gives the counts 16, 8 and 8 of the table below.
    const RasterSpec spec{.columns = 8, .rows = 4, .wkid = 32632, .value = [](int32_t column, int32_t, int32_t) {
                              return column < 4 ? 1 : column < 6 ? 2 : 3;
                          }};
    const auto classes = makeTable(memoryWorkspace().get(), L"classes",
                                   {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"Class", norvFieldText}},
                                   {{Variant(int32_t(1)), Variant(16.0), Variant(L"water")},
                                    {Variant(int32_t(2)), Variant(8.0), Variant(L"wood")},
                                    {Variant(int32_t(3)), Variant(8.0), Variant(L"rock")}});
    const auto source = makeFile(folder / "a.tif", spec);
    for (const auto& [columns, name, expected] :
         {std::tuple{8, L"8.tif", "1 16 water / 2 8 wood / 3 8 rock / "}, {5, L"5.tif", "1 16 water / 2 4 wood / "}}) {
        const auto raster = fullRaster(source.get());
        const auto properties = query<IRasterProps>(raster);
        properties->put_Width(columns);
        properties->put_Extent(makeEnvelope(0, 0, columns, 4).get());
        RasterSpec part = spec;
        part.columns = columns;
        ASSERT_EQ(CopyVAT(classes.get(), raster.get(), makeFile(folder / name, part).get()), S_OK);
        const auto table = open((String(name) + L".vat"));
        ASSERT_TRUE(table) << columns;
        EXPECT_EQ(rows(table.get(), {L"Value", L"Count", L"Class"}), expected);
    }
}

TEST_F(AttributeTables, keepColoursThatAreThere) {
    makeTable(tables.get(), L"c",
              {{L"Value", norvFieldInteger}, {L"Red", norvFieldInteger}, {L"Green", norvFieldInteger}, {L"Opacity", norvFieldInteger}},
              {{Variant(int32_t(3)), Variant(int32_t(77)), Variant(int32_t(1)), Variant(int32_t(1))},
               {Variant(int32_t(7)), Variant(int32_t(78)), Variant(int32_t(2)), Variant(int32_t(2))}});
    // Red is the lowest byte of a colour: 0x00030201 means red 1, green 2 and blue 3.
    const auto colors = colormap({3, 7, 9}, {0x00030201, 0x00060504, 0x00090807});
    ASSERT_EQ(CopyVAT(colors.get(), L"c", L"", tables.get(), nullptr), S_OK);
    // Red 77 and 78 and the greens 1 and 2 stay as they were in the table. The missing Blue field
    // is added and filled from the colormap, and the new row of 9 takes all its colours from
    // there.
    EXPECT_EQ(rows(open(L"c").get(), {L"Value", L"Red", L"Green", L"Blue"}), "3 77 1 3 / 7 78 2 6 / 9 7 8 9 / ");
    ASSERT_EQ(CopyVAT(colors.get(), L"d", L"", tables.get(), nullptr), S_OK);
    EXPECT_EQ(rows(open(L"d").get(), {L"Value", L"Red", L"Green", L"Blue", L"Opacity"}), "3 1 2 3 0 / 7 4 5 6 0 / 9 7 8 9 0 / ");

    ComPtr<IRasterColormap> reduced;
    // This colormap has six colours and no values of its own, so its colours go by position from 0
    // to 5. The positions that occur among the unique values, 0, 2 and 5, are kept.
    ASSERT_EQ(ReduceColormapToMatchingValues(colormap({}, {10, 11, 12, 13, 14, 15}).get(), values({{0, 1}, {2, 1}, {5, 1}}).get(),
                                             &reduced),
              S_OK);
    Variant kept;
    reduced->get_Values(kept.Out());
    void* data = nullptr;
    SafeArrayAccessData(kept.Array(), &data);
    EXPECT_THAT(std::vector<int32_t>(static_cast<int32_t*>(data), static_cast<int32_t*>(data) + 3), ElementsAre(0, 2, 5));
}

TEST(FieldNames, loseTheirTable) {
    // Everything up to the last dot or colon is removed, and RowId is renamed to OID. S_FALSE
    // tells that the name was left as it is.
    for (const auto& [name, expected, changed] : {std::tuple{L"owner.table.Value", L"Value", true},
                                                  {L"table:Value", L"Value", true},
                                                  {L"RowId", L"OID", true},
                                                  {L"Value", L"Value", false}}) {
        String text(name);
        EXPECT_EQ(TruncateFieldName(nullptr, text), changed ? S_OK : S_FALSE);
        EXPECT_TRUE(text == expected);
    }
}

}

}
