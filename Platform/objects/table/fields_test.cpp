/*
 * Tests name checking, the streaming of query filters and the reading of records from JSON through
 * their COM interfaces. Each test creates its objects by class id and shares no state with the
 * others.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using testing_support::create;

TEST(FieldChecker, MakesNamesThatTheWorkspaceTakes) {
    testing_support::TemporaryFolder folder;
    const auto geodatabase = testing_support::makeGeodatabase(folder.path()), tables = testing_support::openTableFolder(folder.path());
    testing_support::makeTable(geodatabase.get(), L"taken", {{L"A", norvFieldText}});
    // The space and the quote in the second name each become "_". "1st" and "_x" do not begin with
    // a letter and get a "T" in front. "Taken" collides with the table "taken" although the case
    // differs, so it gets "_1". The dot is kept only in the folder.
    const struct { IWorkspace* workspace; const wchar_t *name, *valid;
    } cases[] = {{geodatabase.get(), L"roads", L"roads"},
                 {geodatabase.get(), L"my roads\"", L"my_roads_"},
                 {geodatabase.get(), L"a.b", L"a_b"},
                 {tables.get(), L"a.b", L"a.b"},
                 {geodatabase.get(), L"1st", L"T1st"},
                 {geodatabase.get(), L"Taken", L"Taken_1"},
                 {nullptr, L"_x", L"T_x"},
                 {nullptr, L"Zürich", L"Zürich"}};
    for (const auto& [workspace, name, valid] : cases) {
        auto checker = create<IFieldChecker>(CLSID_FieldChecker);
        BString found;
        // Starts at a value other than 0, so a call that leaves it unset fails the check for names
        // that need no change.
        int32_t problem = -1;
        checker->putref_Workspace(workspace);
        EXPECT_EQ(checker->ValidateTableName(BString(name), &found, &problem), S_OK);
        EXPECT_EQ(String(found), String(valid));
        EXPECT_EQ(problem != 0, String(name) != String(valid));
    }

    auto fields = create<IFieldsEdit>(CLSID_Fields);
    // The first two names have 14 characters and share their first 10, the limit in a table
    // folder. The first is cut to "Population"; the second would then be the same, so it keeps 8
    // characters and "_1", again 10 in all. "Count" fits as it is.
    for (const wchar_t* name : {L"Population2020", L"Population2021", L"Count"}) {
        auto field = create<IFieldEdit>(CLSID_Field);
        field->put_Name(BString(name));
        fields->AddField(field.get());
    }
    auto checker = create<IFieldChecker>(CLSID_FieldChecker);
    ComPtr<IUnknown> errors;
    ComPtr<IFields> valid;
    std::string names;
    checker->putref_Workspace(tables.get());
    ASSERT_EQ(checker->Validate(fields.get(), &errors, &valid), S_OK);
    for (int32_t i = 0; i < 3; ++i) {
        ComPtr<IField> field;
        BString name;
        valid->get_Field(i, &field);
        field->get_Name(&name);
        names += String(name).ToUtf8() + " ";
    }
    EXPECT_EQ(names, "Population Populati_1 Count ");
    EXPECT_TRUE(errors);
}

TEST(QueryFilters, SurviveStreamsWhole) {
    auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    auto ids = create<IFIDSet>(CLSID_FIDSet);
    // The repeated 9 must be kept once, and the ids must come back sorted, as the loop at the end
    // checks.
    for (const int64_t id : {9, 2, 9, 5}) ids->Add(id);
    filter->put_SubFields(L"Name"_bstr);
    // Differs from "Name" only in case, so it must not be added a second time.
    filter->AddField(L"NAME"_bstr);
    filter->AddField(L"Shape"_bstr);
    filter->put_WhereClause(L"Name = 'ä'"_bstr);
    filter->putref_Geometry(makeEnvelope(1, 2, 3, 4).get());
    query<IQueryFilterIds>(filter)->putref_FIDSet(ids.get());
    ComPtr<IPropertySet> properties;
    query<IQueryFilterExtras>(filter)->get_Properties(&properties);
    properties->SetProperty(L"_raster_query"_bstr, Variant(L"x"));

    auto stream = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    ComPtr<IQueryFilter> copy;
    VARIANT_BOOL equal = VARIANT_FALSE;
    ASSERT_EQ(SaveObject(filter.get(), stream.get(), true), S_OK);
    // Saving leaves the position behind the written data; loading has to begin at the start.
    stream->Seek(0, 0, nullptr);
    ASSERT_EQ(LoadObject(stream.get(), copy), S_OK);
    query<IClone>(copy)->IsEqual(query<IClone>(filter).get(), &equal);
    EXPECT_EQ(equal, VARIANT_TRUE);
    BString subFields;
    copy->get_SubFields(&subFields);
    EXPECT_EQ(subFields, L"Name,Shape");
    EXPECT_FALSE(query<ISpatialFilter>(create<IQueryFilter>(CLSID_QueryFilter)));

    std::string order;
    // Adding 3 while the loop stands at 2 must make 3 the next id, without repeating 2 or skipping
    // 5.
    for (int64_t id; ids->Next(&id) == S_OK;) {
        order += std::to_string(id) + " ";
        if (id == 2) ids->Add(3);  // the position is unchanged
    }
    EXPECT_EQ(order, "2 3 5 9 ");
}

TEST(RecordSets, ComeFromJson) {
    auto json = create<IJSONObject>(CLSID_JSONObject);
    auto converter = create<IRecordSetConverter>(CLSID_RecordSetConverter);
    ComPtr<IRecordSet> records;
    // The second feature has neither values nor a geometry, and must not make the conversion fail.
    ASSERT_EQ(
        json->Parse(
            LR"({"fields": [{"name": "Id", "type": "norvFieldTypeInteger"}, {"name": "When", "type": "Date"}, {"name": "Shape", "type": "Geometry"}],
        "features": [{"attributes": {"Id": 4, "When": 86400000}, "geometry": {"x": 1, "y": 2}}, {"attributes": {}}]})"_bstr),
        S_OK);
    ASSERT_EQ(converter->ReadRecordSet(json.get(), &records), S_OK);
    ComPtr<IRecord> record;
    Variant id, when, shape;
    ASSERT_EQ(records->get_Record(0, &record), S_OK);
    record->get_Value(0, id.Out());
    record->get_Value(1, when.Out());
    record->get_Value(2, shape.Out());
    EXPECT_EQ(id, Variant(4));
    // VARIANT dates count days from 30 December 1899, so 1 January 1970 is 25569; 86400000
    // milliseconds add one day.
    EXPECT_EQ(when.date, 25570);  // 2 January 1970
    EXPECT_TRUE(query<IPoint>(shape.Object()));
    json->Parse(L"{}"_bstr);
    // An object without fields and features is no error, but gives S_FALSE instead of S_OK.
    EXPECT_EQ(converter->ReadRecordSet(json.get(), &records), S_FALSE);
}

}

}
