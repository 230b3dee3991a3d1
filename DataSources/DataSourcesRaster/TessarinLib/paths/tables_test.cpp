/*
 * Checks how multidimensional requests become SQL conditions, how they are split, changed and
 * intersected, and how they pick slices, then how rows are copied, edited in bulk and described.
 * Small helpers build requests from variable, dimension and values, and most request checks
 * compare the generated condition text instead of walking the objects. The table tests create a
 * geodatabase in a temporary folder of their own, so they share no data and can run in any order.
 * Many checks tell S_OK from S_FALSE, which both count as success, so they compare the exact code.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "paths/BulkEdits.h"
#include "paths/MultidimensionalDefinitions.h"
#include "paths/MultidimensionalTables.h"
#include "paths/QueryExpressions.h"
#include "paths/RowCopy.h"
#include "paths/Slices.h"
#include "paths/TableSchema.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
// Builds one element of a request. The values are stored as minimum values alone and no maximum is
// set, so {5} means the single depth 5 and an empty list leaves the dimension without a condition.
// IsSlice is written in every case, as true unless the caller says otherwise.
ComPtr<IDimensionalDefinition> dimension(const wchar_t* variable, const wchar_t* name, std::initializer_list<double> values,
                                         bool slices = true) {
    const auto element = createObject<IDimensionalDefinition>(CLSID_DimensionalDefinition);
    element->put_VariableName(BString(variable));
    element->put_DimensionName(BString(name));
    const auto array = createObject<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) array->Add(value);
    element->put_MinimumValues(array.get());
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    properties->SetProperty(L"IsSlice"_bstr, Variant(slices));
    element->put_Properties(properties.get());
    return element;
}

// Adds the elements in the order given, which lets a test show that the output order does not
// depend on it. An empty list gives a definition without elements, the input for the S_FALSE
// cases.
ComPtr<IMultidimensionalDefinition> definition(std::initializer_list<ComPtr<IDimensionalDefinition>> elements) {
    const auto result = createObject<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    for (const auto& element : elements) result->Add(element.get());
    return result;
}

// Returns the condition for a request so that two requests can be compared as text. S_FALSE passes
// the check as well, since SUCCEEDED looks only for failure codes; a test that cares about the
// difference has to call ConstructQueryExpression itself.
String expression(IMultidimensionalDefinition* request) {
    BString where;
    EXPECT_TRUE(SUCCEEDED(RasterUtil::ConstructQueryExpression(request, nullptr, nullptr, nullptr, nullptr, &where)));
    return String(where);
}

// Holds the ids 1 to count, which the tests match against the object ids of freshly filled tables.
// Reset comes after the last Add so that reading starts at the first id.
ComPtr<IFIDSet> identifiers(int32_t count) {
    const auto set = createObject<IFIDSet>(CLSID_FIDSet);
    for (int32_t i = 1; i <= count; ++i) set->Add(i);
    set->Reset();
    return set;
}
}

// Pins the exact text of the conditions, so a change in spacing, brackets or number format fails
// here even if the SQL means the same.
TEST(QueryExpressions, FollowDefinitions) {
    // A dimension value is widened by about 1.19e-07 on both sides, so 5 becomes 4.99999988079071
    // to 5.00000011920929, and rows without a value match too. OBJECTID is compared with =
    // instead, but the bracketed name gets the range. The variable * adds no condition on
    // Variable, b and a come out sorted, and a quote in a name is doubled. A dimension name that
    // carries SQL yields empty text.
    const struct { ComPtr<IMultidimensionalDefinition> request; const wchar_t* expected;
    } cases[] = {{definition({dimension(L"salinity", L"Depth", {5})}),
                  L"Variable = 'salinity' AND ( Depth BETWEEN 4.99999988079071 AND 5.00000011920929 OR Depth IS NULL )"},
                 {definition({dimension(L"*", L"Depth", {5})}),
                  L"( Depth BETWEEN 4.99999988079071 AND 5.00000011920929 OR Depth IS NULL )"},
                 {definition({dimension(L"b", L"", {}), dimension(L"a", L"", {})}), L"( Variable = 'a' ) OR ( Variable = 'b' )"},
                 {definition({dimension(L"it's", L"", {})}), L"Variable = 'it''s'"},
                 {definition({dimension(L"*", L"OBJECTID", {3})}), L"( OBJECTID = 3 )"},
                 {definition({dimension(L"*", L"[OBJECTID]", {0})}),
                  L"( [OBJECTID] BETWEEN -1.192092895507812e-07 AND 1.192092895507812e-07 OR [OBJECTID] IS NULL )"},
                 {definition({dimension(L"*", L"1=1; DROP TABLE x --", {3})}), L""}};
    for (const auto& c : cases) EXPECT_EQ(expression(c.request.get()), String(c.expected));
    // A request without elements is no error but reports S_FALSE, while a null output pointer is
    // refused with E_POINTER even though the request is just as empty.
    BString none;
    EXPECT_EQ(RasterUtil::ConstructQueryExpression(definition({}).get(), nullptr, nullptr, nullptr, nullptr, &none), S_FALSE);
    EXPECT_EQ(RasterUtil::ConstructQueryExpression(definition({}).get(), nullptr, nullptr, nullptr, nullptr, nullptr), E_POINTER);
}

TEST(MultidimensionalDefinitions, Ranges) {
    // StdTime does not follow plain number order: 44270 is inside a range that ends at 8 and
    // outside one that ends at 7. For Depth the upper end belongs to the range, so 10 lies in 0 to
    // 10. The span 5 to 15 sticks out of 0 to 10 and counts only when overlap is enough.
    const struct { const wchar_t* name; double lower, upper, from, to; bool overlap, inside; } cases[] = {
        {L"StdTime", 44270, 44270, -657446, 8, false, true}, {L"StdTime", 44270, 44270, -657446, 7, false, false},
        {L"Depth", 10, 10, 0, 10, false, true}, {L"Depth", 5, 15, 0, 10, false, false}, {L"Depth", 5, 15, 0, 10, true, true}};
    for (const auto& c : cases)
        EXPECT_EQ(InDimensionRange(c.name, c.lower, c.upper, c.from, c.to, c.overlap), c.inside) << c.from << ' ' << c.to;
    double value = 0;
    // A decimal comma is accepted, so the text 2,5 is read as 2.5 and not cut off at 2.
    EXPECT_EQ(StringToDimensionValue(L"Depth", L"2,5", value), S_OK);
    EXPECT_EQ(value, 2.5);
}

TEST(MultidimensionalDefinitions, Split) {
    const auto request = definition({dimension(L"temp", L"StdTime", {44270}), dimension(L"temp", L"Depth", {5})});
    ComPtr<IMultidimensionalDefinition> selected, rest;
    // The dimension is asked for in lower case while the request spells it StdTime, so the match
    // must ignore case. Just the StdTime element ends up in the first output.
    ASSERT_EQ(RasterUtil::SplitByDimensionDefinition(request.get(), L"stdtime", &selected, &rest), S_OK);
    int32_t count = 0;
    selected->get_Count(&count);
    EXPECT_EQ(count, 1);
    rest->get_Count(&count);
    EXPECT_EQ(count, 2);
    // Two null definitions count as equal, and null against a real one gives S_FALSE, a plain
    // difference and not an error.
    EXPECT_EQ(RasterUtil::CompareMdimDefns(nullptr, nullptr), S_OK);
    EXPECT_EQ(RasterUtil::CompareMdimDefns(request.get(), nullptr), S_FALSE);
    EXPECT_EQ(RasterUtil::CompareMdimDefns(request.get(), request.get()), S_OK);
}

TEST(MultidimensionalDefinitions, ChangeAndMeet) {
    const auto request = definition({dimension(L"temp", L"Depth", {5}, false)});
    // The first call finds the existing Depth despite the lower case and replaces its value 5 by
    // the range 0 to 10, keeping the spelling Depth. The second finds no Height and adds it with 1
    // to 3. Both ranges are widened in the text, so 0 to 10 starts slightly below zero and ends at
    // 10.00000011920929.
    ASSERT_EQ(RasterUtil::UpdateDefinition(request.get(), L"depth", L"temp", 0, 10), S_OK);
    ASSERT_EQ(RasterUtil::UpdateDefinition(request.get(), L"Height", L"temp", 1, 3), S_OK);
    EXPECT_EQ(expression(request.get()),
              L"Variable = 'temp' AND ( Depth BETWEEN -1.192092895507812e-07 AND 10.00000011920929 OR Depth IS NULL )"
              L" AND ( Height BETWEEN 0.9999998807907104 AND 3.00000011920929 OR Height IS NULL )");
    BString variable;
    EXPECT_EQ(RasterUtil::GetDefinitionVariable(request.get(), &variable), S_OK);
    EXPECT_EQ(String(variable), L"temp");
    // Without elements there is no variable to name, which is reported as S_FALSE.
    EXPECT_EQ(RasterUtil::GetDefinitionVariable(definition({}).get(), &variable), S_FALSE);

    const auto other = definition({});
    ASSERT_EQ(RasterUtil::UpdateDefinition(other.get(), L"Depth", L"*", 5, 20), S_OK);
    ComPtr<IMultidimensionalDefinition> common, alone;
    // Depth 7 lies within 5 to 20, so the result keeps the single value 7. The variable * on the
    // other side matches temp, and the named variable is the one that remains.
    ASSERT_EQ(RasterUtil::IntersectDefinition(definition({dimension(L"temp", L"Depth", {7}, false)}).get(), other.get(), &common), S_OK);
    EXPECT_EQ(expression(common.get()), expression(definition({dimension(L"temp", L"Depth", {7})}).get()));
    // A null operand sets no limit: the other definition comes back as the very same object, which
    // is why pointers are compared here and not text.
    ASSERT_EQ(RasterUtil::IntersectDefinition(nullptr, other.get(), &alone), S_OK);
    EXPECT_EQ(alone.get(), other.get());
}

namespace {
// A slice whose score is fixed by the test, whatever definition it is asked about. Numbering is
// refused with E_NOTIMPL, so the ordering test passes only if FilterSliceIndexes gets by without
// it.
class Slice final : public ComObject<Slice, IMultidimensionalSlice> {
public:
    explicit Slice(float score) : score(score) {}
    HRESULT GetSliceScore(IMultidimensionalDefinition*, float* value) override { *value = score; return S_OK; }
    HRESULT put_SliceIndex(int32_t) override { return E_NOTIMPL; }
private:
    const float score;
};
}

TEST(Slices, TheBestComesFirst) {
    const auto slices = createObject<IArray>(CLSID_ObjectArray);
    for (const float score : {0.2f, 0.7f, 0.7f, 0.9f, 0.1f, 0.f}) slices->Add(makeObject<Slice>(score).get());
    std::vector<int> indexes;
    ASSERT_EQ(RasterUtil::FilterSliceIndexes(slices.get(), definition({}).get(), indexes), S_OK);
    // This is not a full sort. The expected order is what results when a score above the best so
    // far goes to the front and any other goes to the end: 0 gives {0}, 1 gives {1, 0}, 2 only
    // ties and gives {1, 0, 2}, 3 gives {3, 1, 0, 2}, and 4 is appended. The slice with score 0 is
    // left out.
    EXPECT_EQ(indexes, (std::vector<int>{3, 1, 0, 2, 4}));
}

TEST(Slices, AreFilteredAndNumbered) {
    const auto info = create<IMultidimensionalInfo3>(CLSID_MultidimensionalInfo);
    check(info->AddVariable(L"salt"_bstr, nullptr));
    check(info->AddVariableDimension(L"Depth"_bstr, L"salt"_bstr, nullptr));
    // Lower and upper value are the same, so these are three single depths and not ranges.
    for (const double depth : {0, 10, 20}) check(info->AddDimensionValue(L"Depth"_bstr, L"salt"_bstr, depth, depth));
    const auto request = definition({});
    // The range 5 to 30 leaves out depth 0 and keeps 10 and 20, for any variable because of the *.
    check(RasterUtil::UpdateDefinition(request.get(), L"Depth", L"*", 5, 30));
    ComPtr<IArray> slices, deep;
    check(info->GetAllSlices(&slices));
    ASSERT_EQ(RasterUtil::FilterSlices(slices.get(), request.get(), &deep), S_OK);
    ASSERT_EQ(RasterUtil::AssignSliceIndex(deep.get()), S_OK);
    int32_t count = 0;
    deep->get_Count(&count);
    ASSERT_EQ(count, 2);
    // The numbers count within the filtered array: depth 10 gets 0 and depth 20 gets 1, although
    // depth 0 came before them in the full list.
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> slice;
        int32_t index = -1;
        deep->get_Element(i, &slice);
        EXPECT_EQ(expression(query<IMultidimensionalDefinition>(slice).get()),
                  expression(definition({dimension(L"salt", L"Depth", {i ? 20.0 : 10.0})}).get()));
        EXPECT_EQ(query<ISingleRasterDefinition>(slice)->get_SliceIndex(&index), S_OK);
        EXPECT_EQ(index, i);
    }
    // The same request is changed to a range that no depth reaches. FilterSlices starts again from
    // the full array, so S_FALSE comes from the new range and not from the earlier filtering.
    check(RasterUtil::UpdateDefinition(request.get(), L"Depth", L"*", 50, 60));
    EXPECT_EQ(RasterUtil::FilterSlices(slices.get(), request.get(), &deep), S_FALSE);
}

TEST(Slices, TakeTheirPlaceFromATransform) {
    const auto image = makeEnvelope(0, 0, 100, 50), map = makeEnvelope(500, 0, 1500, 1000);
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    const auto info = create<IRasterInfo>(CLSID_RasterInfo);
    // The transform takes the 100 by 50 image to a map area 1000 wide and 1000 high. Over 100
    // columns and 50 rows that makes cells 10 wide and 20 high, so swapped axes would show.
    check(xform->DefineFromEnvelopes(image.get(), map.get()));
    check(info->put_Columns(100));
    check(info->put_Rows(50));
    check(info->put_Extent(image.get()));
    // Columns, rows and the image extent are set before this call, since the new extent and cell
    // size can only be worked out from them and the transform.
    ASSERT_EQ(RasterUtil::UpdateRasterInfoXform(info.get(), need<IGeodataXform>(xform).get()), S_OK);
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cell;
    double width = 0, height = 0;
    info->get_Extent(&extent);
    info->get_CellSize(&cell);
    cell->QueryCoords(&width, &height);
    EXPECT_EQ(extentText(extent.get()), "500 0 1500 1000");
    EXPECT_NEAR(width, 10, 1e-9);
    EXPECT_NEAR(height, 20, 1e-9);
}

TEST(RowCopy, MissingValuesStayMissing) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto source = makeTable(workspace.get(), L"source", {{L"Name", norvFieldText}, {L"Note", norvFieldText}},
                                  {{L"A", L"x"}, {L"B", Variant()}});
    const auto target = makeTable(workspace.get(), L"target", {{L"Name", norvFieldText}, {L"Note", norvFieldText}});
    ComPtr<ICursor> cursor;
    ASSERT_EQ(source->Search(nullptr, VARIANT_FALSE, &cursor), S_OK);
    ASSERT_EQ(RasterUtil::CopyRows(cursor.get(), target.get()), S_OK);
    EXPECT_EQ(rows(target.get(), {L"Name", L"Note"}), rows(source.get(), {L"Name", L"Note"}));
    // Asking the database for IS NULL tests the stored value itself. An empty text in place of the
    // missing note would not be found by this query.
    EXPECT_EQ(rows(target.get(), {L"Name"}, L"Note IS NULL"), "B");
}

TEST(RowCopy, FailsIfARowCannotBeRead) {
    const TemporaryFolder folder;
    const auto source = makeTable(openTableFolder(folder.path()).get(), L"a", {{L"Name", norvFieldText}}, {{L"A"}});
    const auto target = makeTable(makeGeodatabase(folder.path()).get(), L"target", {{L"Name", norvFieldText}});
    ComPtr<ICursor> cursor;
    ASSERT_EQ(source->Search(nullptr, VARIANT_FALSE, &cursor), S_OK);
    // The file is cut to 10 bytes, less than a dBASE header, and only after the cursor is open.
    // The search therefore succeeds and the failure falls into the copying.
    std::filesystem::resize_file(folder / "a.dbf", 10);
    // Failure codes are negative, so S_FALSE, which is 1, would not pass: a copy that stops early
    // must not look like success.
    EXPECT_LT(RasterUtil::CopyRows(cursor.get(), target.get()), 0);
}

TEST(RowCopy, PixelPositionsAreThoseOfTheRow) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto square = createObject<IRectangleShape>(CLSID_Polygon);
    const auto extent = createObject<IEnvelope>(CLSID_Envelope);
    extent->PutCoords(0, 0, 5, 5);
    square->SetRectangle(extent.get());
    // Row B has no shape, so it shows whether a position left over from row A is written to the
    // next row.
    const auto source = makeTable(workspace.get(), L"source", {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}},
                                  {{L"A", Variant(square)}, {L"B", Variant()}});
    const auto target = makeTable(workspace.get(), L"target",
                                  {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}, {L"IShape", norvFieldBlob}});
    const auto info = createObject<IRasterInfo>(CLSID_RasterInfo);
    const auto options = createObject<IPropertySet>(CLSID_PropertySet);
    info->put_SpatialReference(spatialReference(32633).get());
    // The raster description travels to CopyRows as a property under the name RasterInfo.
    options->SetProperty(L"RasterInfo"_bstr, Variant(info));
    ComPtr<ICursor> cursor;
    ASSERT_EQ(source->Search(nullptr, VARIANT_FALSE, &cursor), S_OK);
    ASSERT_EQ(RasterUtil::CopyRows(cursor.get(), options.get(), target.get()), S_OK);
    // The source has no IShape field, so its content must be worked out during the copy. Only A,
    // the row with a shape, may have one.
    EXPECT_EQ(rows(target.get(), {L"Name"}, L"IShape IS NOT NULL"), "A");
}

TEST(RowCopy, FieldsThatNeedAValueGetTheirDefault) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto source = makeTable(workspace.get(), L"source", {{L"Count", norvFieldInteger}}, {{4}, {Variant()}});
    // The target field is built by hand because it needs settings beyond name and type: it refuses
    // nulls and has the default 1.
    const auto fields = createObject<IFieldsEdit>(CLSID_Fields);
    const auto count = createObject<IFieldEdit>(CLSID_Field);
    count->put_Name(L"Count"_bstr);
    count->put_Type(norvFieldInteger);
    count->put_IsNullable(VARIANT_FALSE);
    count->put_DefaultValue(Variant(1));
    fields->AddField(count.get());
    ComPtr<ITable> target;
    ComPtr<ICursor> cursor;
    ASSERT_EQ(query<ITableWorkspace>(workspace)->CreateTable(L"target"_bstr, fields.get(), nullptr, nullptr, nullptr, &target), S_OK);
    ASSERT_EQ(source->Search(nullptr, VARIANT_FALSE, &cursor), S_OK);
    ASSERT_EQ(RasterUtil::CopyRows(cursor.get(), target.get()), S_OK);
    // The 4 is copied unchanged, and the missing value turns into the default 1 instead of making
    // the insert fail.
    EXPECT_EQ(rows(target.get(), {L"Count"}), "4 / 1");
}

TEST(RowCopy, RecordsHoldRows) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto table = makeTable(workspace.get(), L"T", {{L"Name", norvFieldText}, {L"Depth", norvFieldDouble}}, {{L"A", 2.5}});
    const auto record = create<IRecord>(CLSID_Record);
    ComPtr<IFields> fields;
    ComPtr<ICursor> inserter;
    ComPtr<IRow> row;
    ComPtr<IRowBuffer> copy;
    check(table->get_Fields(&fields));
    check(table->GetRow(1, &row));
    check(table->CreateRowBuffer(&copy));
    check(table->Insert(VARIANT_FALSE, &inserter));
    // The row goes into a record and from there into a row buffer, and both steps use the same
    // field list. The buffer is then inserted into the table it came from, so a lossless round
    // trip shows as two equal rows.
    ASSERT_EQ(CopyRowToRecord(row.get(), fields.get(), record.get()), S_OK);
    ASSERT_EQ(CopyRecordToRowBuffer(record.get(), fields.get(), copy.get()), S_OK);
    check(inserter->InsertRow(copy.get(), nullptr));
    // The insert cursor is let go before the table is read back, so the check does not run beside
    // an open cursor.
    inserter.reset();
    EXPECT_EQ(rows(table.get(), {L"Name", L"Depth"}), "A 2.5 / A 2.5");

    const auto json = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IPropertySet> properties;
    Variant name, depth;
    // The types must survive as well as the values: JSON text becomes a text variant and 2.5 a
    // double.
    check(json->Parse(LR"({"Name": "A", "Depth": 2.5})"_bstr));
    ASSERT_EQ(RasterUtil::JSONToPropertySet(json.get(), &properties), S_OK);
    check(properties->GetProperty(L"Name"_bstr, &name));
    check(properties->GetProperty(L"Depth"_bstr, &depth));
    EXPECT_EQ(name, Variant(L"A"));
    EXPECT_EQ(depth, Variant(2.5));
}

TEST(RowCopy, RecordSetsFromText) {
    ComPtr<IRecordSet> records;
    // The text is valid JSON but an array of numbers, not a record set, and this is answered with
    // S_FALSE rather than a failure code.
    EXPECT_EQ(RasterUtil::ConstructRecordSetFromJSON(L"[1]", &records), S_FALSE);
}

TEST(BulkEdits, UpdateAndDelete) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    std::vector<std::vector<Variant>> values(2500, {Variant(0), Variant(L"x")});
    const auto table = makeTable(workspace.get(), L"T", {{L"Value", norvFieldInteger}, {L"Name", norvFieldText}}, values);
    ASSERT_EQ(RasterUtil::BulkUpdateTable(table.get(), identifiers(2400).get(), L"Value = 7", nullptr), S_OK);
    int64_t count = 0;
    // Counts the rows that match a condition; an empty one counts the whole table. The result
    // passes through the captured count, which is overwritten by each call.
    const auto countWhere = [&](const wchar_t* where) {
        const auto filter = createObject<IQueryFilter>(CLSID_QueryFilter);
        filter->put_WhereClause(BString(where));
        table->RowCount(filter.get(), &count);
        return count;
    };
    // Of the 2500 rows, ids 1 to 2400 now hold 7 and the last 100 still hold 0.
    EXPECT_EQ(countWhere(L"Value = 7"), 2400);
    // The condition contains OR and has to be bracketed when it is combined with the ids. Every
    // row has the name x, so just ids 1 to 10 go and 2490 remain. Without brackets, Value = 0
    // would stand alone and take the last 100 rows too.
    ASSERT_EQ(RasterUtil::BulkDeleteRows(identifiers(10).get(), workspace.get(), L"T", L"OBJECTID", L"Name = 'x' OR Value = 0"), S_OK);
    EXPECT_EQ(countWhere(L""), 2490);
    // A table name that carries a second statement must be refused before anything runs, so the
    // count stays at 2490.
    EXPECT_NE(RasterUtil::BulkDeleteRows(identifiers(10).get(), workspace.get(), L"T; DROP TABLE T", L"OBJECTID", L"Value = 7"), S_OK);
    EXPECT_EQ(countWhere(L""), 2490);
    double largest = 0, second = 0;
    EXPECT_EQ(RasterUtil::ComputeFieldValue(table.get(), norvSQLMaximum, L"Value", largest, second), S_OK);
    EXPECT_EQ(largest, 7);
}

TEST(BulkEdits, TransactionsEndWithTheirHelper) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto table = makeTable(workspace.get(), L"T", {{L"Value", norvFieldInteger}}, {{1}});
    for (const bool commit : {false, true}) {
        // The helper lives for one pass of the loop. Since a second Start is refused while a
        // transaction is open, the S_OK in the second pass also shows that the uncommitted first
        // one ended with its helper.
        TransactionHelper transaction(workspace.get());
        ASSERT_EQ(transaction.Start(), S_OK);
        ASSERT_EQ(RasterUtil::BulkUpdateTable(table.get(), identifiers(1).get(), L"Value = 2", nullptr), S_OK);
        // Without a commit the change is still visible inside the open transaction, so this reads
        // 2 before the helper goes.
        if (commit) { EXPECT_EQ(transaction.Commit(), S_OK); }
        else { EXPECT_EQ(rows(table.get(), {L"Value"}), "2"); }
    }
    EXPECT_EQ(rows(table.get(), {L"Value"}), "2");

    TransactionHelper outer(workspace.get());
    ASSERT_EQ(outer.Start(), S_OK);
    ASSERT_EQ(RasterUtil::BulkUpdateTable(table.get(), identifiers(1).get(), L"Value = 3", nullptr), S_OK);
    { EXPECT_TRUE(FAILED(TransactionHelper(workspace.get()).Start())); }  // one is open: it must outlive the refused helper
    EXPECT_EQ(outer.Commit(), S_OK);
    EXPECT_EQ(rows(table.get(), {L"Value"}), "3");

    for (const bool commit : {false, true}) {
        for (int i = 0; i < 2; ++i) ASSERT_EQ(RasterUtil::BeginTransaction(workspace.get(), 0), S_OK);  // the second joins the first
        ASSERT_EQ(RasterUtil::BulkUpdateTable(table.get(), identifiers(1).get(), L"Value = 4", nullptr), S_OK);
        // A single commit or abort ends the transaction although it was begun twice. The abort
        // runs first, while the table still holds 3, so the value must fall back from 4 to 3; the
        // second pass then commits 4.
        EXPECT_EQ(commit ? RasterUtil::CommitTransaction(workspace.get()) : query<ITransactions>(workspace)->AbortTransaction(), S_OK);
        EXPECT_EQ(rows(table.get(), {L"Value"}), commit ? "4" : "3");
    }
}

TEST(TableSchema, NamesAndFields) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto table = makeTable(workspace.get(), L"T", {{L"Name", norvFieldText}, {L"Raster", norvFieldInteger}});
    ComPtr<IFields> fields;
    table->get_Fields(&fields);
    int32_t index = -1;
    // The field is found although its name is written in lower case, and the position returned
    // counts from 0.
    EXPECT_EQ(RasterUtil::FindField(fields.get(), L"name", &index), S_OK);
    EXPECT_EQ(index, 0);
    const auto filter = createObject<IQueryFilter>(CLSID_QueryFilter);
    const auto excluded = createObject<IStringArray>(CLSID_StringArray);
    excluded->Add(L"RASTER"_bstr);
    // Raster is dropped because the excluded names are compared without regard to case. OBJECTID,
    // which the test did not ask for, is part of the list because the table has it.
    ASSERT_EQ(RasterUtil::UpdateSubFieldNames(filter.get(), fields.get(), excluded.get()), S_OK);
    BString names, valid;
    filter->get_SubFields(&names);
    EXPECT_EQ(String(names), L"Name,OBJECTID");
    // S_FALSE means that the name was not usable as given and a changed one was returned, here
    // without the space.
    EXPECT_EQ(RasterUtil::ValidateTableName(workspace.get(), L"new name", &valid), S_FALSE);
    EXPECT_EQ(String(valid).Find(L' '), -1);

    const auto square = create<IRectangleShape>(CLSID_Polygon);
    check(square->SetRectangle(makeEnvelope(0, 0, 5, 5).get()));
    for (const bool isEmpty : {true, false}) {
        // The vector holds no row or one row with the square, so the two catalogs differ only in
        // content, not in fields.
        const std::vector<std::vector<Variant>> shapes(isEmpty ? 0 : 1, {Variant(square)});
        const auto catalog = makeTable(workspace.get(), isEmpty ? L"Empty" : L"Full", {{L"Shape", norvFieldGeometry}}, shapes);
        EXPECT_EQ(RasterUtil::IsEmptyCatalog(need<IFeatureClass>(catalog).get()), isEmpty);
    }
}

TEST(MultidimensionalTables, DescribeRows) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto table = makeTable(workspace.get(), L"T", {{L"Variable", norvFieldText}, {L"Depth", norvFieldDouble}},
                                 {{L"salt", 0.0}, {L"salt", 10.0}, {L"temp", 5.0}});
    ComPtr<IMultidimensionalInfo> info;
    ASSERT_EQ(RasterUtil::ComputeMultidimensionalInfo(table.get(), nullptr, L"Variable", L"Depth", &info), S_OK);
    ComPtr<IMultidimensionalDefinition> first;
    ASSERT_EQ(RasterUtil::ConstructDefaultDefinition(info.get(), &first), S_OK);
    // Of the depths 0, 5 and 10 the default takes the lowest, 0, shown with the usual margin on
    // both sides. No variable is named, so the text has no condition on Variable.
    EXPECT_EQ(expression(first.get()), L"( Depth BETWEEN -1.192092895507812e-07 AND 1.192092895507812e-07 OR Depth IS NULL )");
    ComPtr<IMultidimensionalInfo> none;
    // A dimension the table has no field for leaves nothing to describe, which gives S_FALSE and
    // not an error.
    EXPECT_EQ(RasterUtil::ComputeMultidimensionalInfo(table.get(), nullptr, L"Variable", L"Nothing", &none), S_FALSE);

    const auto fields = create<IFields>(CLSID_Fields);
    ComPtr<IField> depth;
    norvFieldType type{};
    int32_t index = -1;
    // The field list starts empty, so the Depth field found next was added from the description.
    // It must be a double, as in the table the description was computed from.
    ASSERT_EQ(RasterUtil::AddFields(info.get(), fields.get()), S_OK);
    ASSERT_EQ(RasterUtil::FindField(fields.get(), L"Depth", &index), S_OK);
    fields->get_Field(index, &depth);
    depth->get_Type(&type);
    EXPECT_EQ(type, norvFieldDouble);
}

}
