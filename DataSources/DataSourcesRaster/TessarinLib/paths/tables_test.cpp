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

ComPtr<IMultidimensionalDefinition> definition(std::initializer_list<ComPtr<IDimensionalDefinition>> elements) {
    const auto result = createObject<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    for (const auto& element : elements) result->Add(element.get());
    return result;
}

String expression(IMultidimensionalDefinition* request) {
    BString where;
    EXPECT_TRUE(SUCCEEDED(RasterUtil::ConstructQueryExpression(request, nullptr, nullptr, nullptr, nullptr, &where)));
    return String(where);
}

ComPtr<IFIDSet> identifiers(int32_t count) {
    const auto set = createObject<IFIDSet>(CLSID_FIDSet);
    for (int32_t i = 1; i <= count; ++i) set->Add(i);
    set->Reset();
    return set;
}
}

TEST(QueryExpressions, FollowDefinitions) {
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
    BString none;
    EXPECT_EQ(RasterUtil::ConstructQueryExpression(definition({}).get(), nullptr, nullptr, nullptr, nullptr, &none), S_FALSE);
    EXPECT_EQ(RasterUtil::ConstructQueryExpression(definition({}).get(), nullptr, nullptr, nullptr, nullptr, nullptr), E_POINTER);
}

TEST(MultidimensionalDefinitions, Ranges) {
    const struct { const wchar_t* name; double lower, upper, from, to; bool overlap, inside; } cases[] = {
        {L"StdTime", 44270, 44270, -657446, 8, false, true}, {L"StdTime", 44270, 44270, -657446, 7, false, false},
        {L"Depth", 10, 10, 0, 10, false, true}, {L"Depth", 5, 15, 0, 10, false, false}, {L"Depth", 5, 15, 0, 10, true, true}};
    for (const auto& c : cases)
        EXPECT_EQ(InDimensionRange(c.name, c.lower, c.upper, c.from, c.to, c.overlap), c.inside) << c.from << ' ' << c.to;
    double value = 0;
    EXPECT_EQ(StringToDimensionValue(L"Depth", L"2,5", value), S_OK);
    EXPECT_EQ(value, 2.5);
}

TEST(MultidimensionalDefinitions, Split) {
    const auto request = definition({dimension(L"temp", L"StdTime", {44270}), dimension(L"temp", L"Depth", {5})});
    ComPtr<IMultidimensionalDefinition> selected, rest;
    ASSERT_EQ(RasterUtil::SplitByDimensionDefinition(request.get(), L"stdtime", &selected, &rest), S_OK);
    int32_t count = 0;
    selected->get_Count(&count);
    EXPECT_EQ(count, 1);
    rest->get_Count(&count);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(RasterUtil::CompareMdimDefns(nullptr, nullptr), S_OK);
    EXPECT_EQ(RasterUtil::CompareMdimDefns(request.get(), nullptr), S_FALSE);
    EXPECT_EQ(RasterUtil::CompareMdimDefns(request.get(), request.get()), S_OK);
}

namespace {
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
    EXPECT_EQ(indexes, (std::vector<int>{3, 1, 0, 2, 4}));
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
    EXPECT_EQ(rows(target.get(), {L"Name"}, L"Note IS NULL"), "B");
}

TEST(RowCopy, PixelPositionsAreThoseOfTheRow) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto square = createObject<IRectangleShape>(CLSID_Polygon);
    const auto extent = createObject<IEnvelope>(CLSID_Envelope);
    extent->PutCoords(0, 0, 5, 5);
    square->SetRectangle(extent.get());
    const auto source = makeTable(workspace.get(), L"source", {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}},
                                  {{L"A", Variant(square)}, {L"B", Variant()}});
    const auto target = makeTable(workspace.get(), L"target",
                                  {{L"Name", norvFieldText}, {L"Shape", norvFieldGeometry}, {L"IShape", norvFieldBlob}});
    const auto info = createObject<IRasterInfo>(CLSID_RasterInfo);
    const auto options = createObject<IPropertySet>(CLSID_PropertySet);
    info->put_SpatialReference(spatialReference(32633).get());
    options->SetProperty(L"RasterInfo"_bstr, Variant(info));
    ComPtr<ICursor> cursor;
    ASSERT_EQ(source->Search(nullptr, VARIANT_FALSE, &cursor), S_OK);
    ASSERT_EQ(RasterUtil::CopyRows(cursor.get(), options.get(), target.get()), S_OK);
    EXPECT_EQ(rows(target.get(), {L"Name"}, L"IShape IS NOT NULL"), "A");
}

TEST(RowCopy, FieldsThatNeedAValueGetTheirDefault) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto source = makeTable(workspace.get(), L"source", {{L"Count", norvFieldInteger}}, {{4}, {Variant()}});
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
    EXPECT_EQ(rows(target.get(), {L"Count"}), "4 / 1");
}

TEST(RowCopy, RecordSetsFromText) {
    ComPtr<IRecordSet> records;
    EXPECT_EQ(RasterUtil::ConstructRecordSetFromJSON(L"[1]", &records), S_FALSE);
}

TEST(BulkEdits, UpdateAndDelete) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    std::vector<std::vector<Variant>> values(2500, {Variant(0), Variant(L"x")});
    const auto table = makeTable(workspace.get(), L"T", {{L"Value", norvFieldInteger}, {L"Name", norvFieldText}}, values);
    ASSERT_EQ(RasterUtil::BulkUpdateTable(table.get(), identifiers(2400).get(), L"Value = 7", nullptr), S_OK);
    int64_t count = 0;
    const auto countWhere = [&](const wchar_t* where) {
        const auto filter = createObject<IQueryFilter>(CLSID_QueryFilter);
        filter->put_WhereClause(BString(where));
        table->RowCount(filter.get(), &count);
        return count;
    };
    EXPECT_EQ(countWhere(L"Value = 7"), 2400);
    ASSERT_EQ(RasterUtil::BulkDeleteRows(identifiers(10).get(), workspace.get(), L"T", L"OBJECTID", L"Name = 'x' OR Value = 0"), S_OK);
    EXPECT_EQ(countWhere(L""), 2490);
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
        TransactionHelper transaction(workspace.get());
        ASSERT_EQ(transaction.Start(), S_OK);
        ASSERT_EQ(RasterUtil::BulkUpdateTable(table.get(), identifiers(1).get(), L"Value = 2", nullptr), S_OK);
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
}

TEST(TableSchema, NamesAndFields) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const auto table = makeTable(workspace.get(), L"T", {{L"Name", norvFieldText}, {L"Raster", norvFieldInteger}});
    ComPtr<IFields> fields;
    table->get_Fields(&fields);
    int32_t index = -1;
    EXPECT_EQ(RasterUtil::FindField(fields.get(), L"name", &index), S_OK);
    EXPECT_EQ(index, 0);
    const auto filter = createObject<IQueryFilter>(CLSID_QueryFilter);
    const auto excluded = createObject<IStringArray>(CLSID_StringArray);
    excluded->Add(L"RASTER"_bstr);
    ASSERT_EQ(RasterUtil::UpdateSubFieldNames(filter.get(), fields.get(), excluded.get()), S_OK);
    BString names, valid;
    filter->get_SubFields(&names);
    EXPECT_EQ(String(names), L"Name,OBJECTID");
    EXPECT_EQ(RasterUtil::ValidateTableName(workspace.get(), L"new name", &valid), S_FALSE);
    EXPECT_EQ(String(valid).Find(L' '), -1);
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
    EXPECT_EQ(expression(first.get()), L"( Depth BETWEEN -1.192092895507812e-07 AND 1.192092895507812e-07 OR Depth IS NULL )");
    ComPtr<IMultidimensionalInfo> none;
    EXPECT_EQ(RasterUtil::ComputeMultidimensionalInfo(table.get(), nullptr, L"Variable", L"Nothing", &none), S_FALSE);
}

}
