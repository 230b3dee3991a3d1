/*
 * Checks, without a database server, how engine error codes turn into HRESULTs, texts and chained
 * error records, and what the enterprise helpers do for different kinds of database. The fake
 * workspace answers with the kind it was built with and collects the SQL it is given, so a test
 * can compare the resulting statements as text. Its connection has no engine behind it, so a call
 * that gets as far as the engine ends in an error. The test of field names needs real fields and
 * makes a table in a temporary geodatabase instead.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "storage/geodatabase/QuvUtil.h"
#include "storage/geodatabase/QuvUtilities.h"

inline namespace tessarin {

namespace {

TEST(EngineErrors, BecomeResults) {
    // -1 and -6 map to 0x80041500 plus their magnitude, while -42 lands five higher: 0x80041500 +
    // 0x2A + 5 = 0x8004152F. For -1010, -1029, -2000 and 5 the result is 0x80046000 minus the
    // code, so 5 gives 0x80045FFB. -37, -302 and -1028 follow neither rule.
    const std::pair<int32_t, uint32_t> cases[] = {
        {0, 0}, {-1, 0x80041501}, {-6, 0x80041506}, {-37, 0x80040351}, {-42, 0x8004152F}, {-222, 0x800415E3}, {-302, 0x80040263},
        {-1010, 0x800463F2}, {-1028, 0x8004161F}, {-1029, 0x80046405}, {-2000, 0x800467D0}, {5, 0x80045FFB}};
    for (const auto& [code, expected] : cases) EXPECT_EQ(uint32_t(QuvUtil::QuvErrorToHResult(code)), expected) << code;
}

TEST(EngineErrors, AreTextsWithTheConnectionsOwnWords) {
    quv::QV_EXT_ERROR extended{};
    const std::wstring plain = quv::QV_error_get_stringW(-9);
    EXPECT_EQ(QuvUtil::FormatErrorMessage(-9, extended, L""), BString(plain.c_str()));
    // With message1 still empty, message2 stands alone in its brackets, without the :: that joins
    // the two further down.
    wcscpy(extended.message2, L"second");
    EXPECT_EQ(QuvUtil::FormatErrorMessage(-9, extended, L"extra"), BString((plain + L" [second] [extra]").c_str()));
    wcscpy(extended.message1, L"first");
    EXPECT_EQ(QuvUtil::FormatErrorMessage(-9, extended, nullptr), BString((plain + L" [first::second]").c_str()));
}

TEST(EngineErrors, ChainUp) {
    // Clears the thread's error object, or records left by an earlier test would add to the two
    // counted below.
    SetErrorInfo(0, nullptr);
    for (const int32_t code : {-1, -42})
        EXPECT_EQ(QuvUtil::ChainQuvError(nullptr, code, IWorkspace::iid), QuvUtil::QuvErrorToHResult(code));
    ComPtr<IErrorInfo> information;
    uint32_t count = 0;
    ASSERT_EQ(GetErrorInfo(0, &information), S_OK);
    query<IErrorRecords>(information)->GetRecordCount(&count);
    EXPECT_EQ(count, 2u);
}

TEST(DbmsKinds, AreKnownByNameAndId) {
    EXPECT_EQ(QuvUtil::DbmsId(L"SQL Server"), 6);
    EXPECT_EQ(QuvUtil::DbmsName(5), L"PostgreSQL");
    // Names must match in case; an unknown one gives -1.
    EXPECT_EQ(QuvUtil::DbmsId(L"sql server"), -1);
    EXPECT_TRUE(QuvUtil::DbmsName(10).IsEmpty());  // its driver is not installed
}

// An enterprise workspace whose configuration cannot be read.
class Enterprise final : public ComObject<Enterprise, IWorkspace, IEngineConnection, IDbmsKind> {
public:
    explicit Enterprise(int32_t kind) : kind(kind) {}
    // What was executed, in order and with a semicolon after each statement, so that a missing,
    // repeated or reordered one shows in the comparison.
    std::wstring statements;

    HRESULT get_PathName(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_Type(norvWorkspaceType*) override { return E_NOTIMPL; }
    HRESULT get_WorkspaceFactory(IWorkspaceFactory**) override { return E_NOTIMPL; }
    HRESULT get_DatasetNames(norvDatasetType, IEnumDatasetName**) override { return E_NOTIMPL; }
    HRESULT ExecuteSQL(BSTR statement) override { statements += statement; statements += L';'; return S_OK; }
    // No quv::Connection lies behind this pointer. It is merely not null, and must not be
    // dereferenced as one.
    HRESULT get_Connection(quv::Connection** connection) override { *connection = reinterpret_cast<quv::Connection*>(this); return S_OK; }
    HRESULT get_Client(quv::ClientRecord**) override { return E_NOTIMPL; }
    HRESULT get_DbmsKind(int32_t* result) override { return answer(kind, result); }
private:
    const int32_t kind;
};

TEST(EnterpriseRasters, AreStoredOutsideTheirRows) {
    // Kinds 1 and 4 need no statement. For kind 5 the table name is put in lower case and quoted
    // part by part, while kind 3 gets it as it was passed.
    const struct { int32_t kind; QuvUtilities::enumQuvRasterStorage storage; const wchar_t* statements;
    } cases[] = {
        {1, QuvUtilities::RasterBlob, L""},
        {4, QuvUtilities::Binary, L""},
        {3, QuvUtilities::RasterBlob, L"EXEC sp_tableoption N'Gis.Roads', 'large value types out of row', 1;"},
        {5, QuvUtilities::RasterBlob,
         L"ALTER TABLE \"gis\".\"roads\" ALTER COLUMN \"uri\" SET STORAGE EXTERNAL;ALTER TABLE \"gis\".\"roads\" ALTER COLUMN \"raster\" SET STORAGE EXTERNAL;"}};
    for (const auto& expected : cases) {
        auto workspace = makeObject<Enterprise>(expected.kind);
        // No case expects this value, so a match below proves that the function has set it.
        auto storage = QuvUtilities::GeoRaster;
        EXPECT_EQ(QuvUtilities::GetRasterStorage(workspace.get(), nullptr, &storage), S_OK);
        EXPECT_EQ(storage, expected.storage) << expected.kind;
        wchar_t table[] = L"Gis.Roads";
        EXPECT_EQ(QuvUtilities::SetBlobStorageOutOfRow(workspace.get(), table, nullptr), S_OK);
        EXPECT_EQ(workspace->statements, expected.statements) << expected.kind;
        // Quotes, a third part, an empty part and a leading digit are refused, for the kinds that
        // run no statement too.
        for (std::wstring bad : {L"a\" b", L"a'; DROP TABLE b --", L"a.b.c", L"", L".a", L"1a"})
            EXPECT_EQ(QuvUtilities::SetBlobStorageOutOfRow(workspace.get(), bad.data(), nullptr), E_INVALIDARG);
        EXPECT_EQ(workspace->statements, expected.statements);
    }
}

TEST(EnterpriseRasters, FieldsOfTheEnginesNameGetTheirTables) {
    const testing_support::TemporaryFolder folder;
    const auto table = testing_support::makeTable(testing_support::makeGeodatabase(folder.path()).get(), L"T",
                                                  {{L"area", norvFieldDouble}, {L"AREA_KM", norvFieldDouble}});
    ComPtr<IFields> fields;
    ASSERT_EQ(table->get_Fields(&fields), S_OK);
    // The result matches the one field that changes: area becomes T.area, while AREA_KM merely
    // begins with the same letters and stays.
    EXPECT_EQ(QuvUtilities::QualifyFieldsUsedByQUV(query<IObjectClass>(table).get(), fields.get()), 1);
    int32_t position = -1;
    for (const auto& [name, isThere] : {std::pair(L"T.area", true), {L"area", false}, {L"AREA_KM", true}}) {
        fields->FindField(BString(name), &position);
        EXPECT_EQ(position >= 0, isThere) << String(name).ToUtf8();
    }
    EXPECT_EQ(QuvUtilities::QualifyFieldsUsedByQUV(nullptr, fields.get()), 0);
}

TEST(EnterpriseRasters, UpdateTakesNumbersOnly) {
    auto workspace = makeObject<Enterprise>(5);
    wchar_t table[] = L"t", column[] = L"c", bad[] = L"c = 1, d", where[] = L"";
    // The text value and the column with extra SQL must be refused before the engine is used,
    // which would give the result of -1 instead.
    EXPECT_EQ(QuvUtilities::Update(workspace.get(), table, column, where, Variant(L"text")), E_INVALIDARG);
    EXPECT_EQ(QuvUtilities::Update(workspace.get(), table, bad, where, Variant(1.0)), E_INVALIDARG);
    // there is no engine here
    EXPECT_EQ(QuvUtilities::Update(workspace.get(), table, column, where, Variant(int32_t(1))), QuvUtil::QuvErrorToHResult(-1));
}

}

}
