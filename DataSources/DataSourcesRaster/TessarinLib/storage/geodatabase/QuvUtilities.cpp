/*
 * Works on enterprise geodatabases partly through the engine's own connection and partly through
 * workspace interfaces and SQL. Names of tables and columns are checked before they become part of
 * a statement. SetBlobStorageOutOfRow relies on GetRasterStorage to learn whether a keyword leads
 * to RasterBlob, and then sends SQL that depends on the database system. Opening a dataset and
 * renaming fields are independent of this; no state is kept between calls.
 */
#include "storage/geodatabase/QuvUtilities.h"
#include <algorithm>
#include "storage/geodatabase/QuvUtil.h"

inline namespace tessarin {

namespace {

// These differ from the IDs of QuvUtil, where SQL Server is 6; do not mix the two.
enum DbmsKind : int32_t { SqlServer = 3, PostgreSql = 5 };  // as returned by workspaces

// SetBlobStorageOutOfRow pastes names into SQL text, so each character permitted here can end up
// in a statement. Widen this set only together with the quoting used there.
bool isPlainName(std::wstring_view name) {
    constexpr size_t maxLength = 128;
    const auto isPart = [](wchar_t c) { return IsWordCharacter(c) || c == L'_' || c == L'$' || c == L'#'; };
    return !name.empty() && name.size() <= maxLength && !(name[0] >= L'0' && name[0] <= L'9')
           && std::all_of(name.begin(), name.end(), isPart);
}
// "TABLE" or "SCHEMA.TABLE"
bool isTableName(std::wstring_view name) {
    // The first dot separates the parts, and both must be plain names: ".T" and "T." fail because
    // one part is empty.
    const size_t dot = name.find(L'.');
    return dot == name.npos ? isPlainName(name) : isPlainName(name.substr(0, dot)) && isPlainName(name.substr(dot + 1));
}

// Without the engine interface, connection is left as it was, so callers set it to null
// beforehand.
HRESULT connectionOf(IWorkspace* workspace, quv::Connection*& connection) {
    const auto engine = query<IEngineConnection>(workspace);
    return engine ? engine->get_Connection(&connection) : E_FAIL;
}

// Frees the list on every way out of GetRasterStorage, which has several returns after the list
// was fetched.
struct KeywordList {
    quv::QV_DBTUNE_KEYWORDINFO** keywords = nullptr;
    int32_t count = 0;
    ~KeywordList() { if (keywords) quv::QV_dbtune_free_list(keywords, count); }
};

bool isEngineColumn(const wchar_t* name) {
    constexpr const wchar_t* names[] = {L"FID",   L"AREA",  L"LEN",   L"POINTS", L"NUMOFPTS", L"ENTITY",      L"EMINX",
                                        L"EMINY", L"EMAXX", L"EMAXY", L"EMINZ",  L"EMAXZ",    L"MIN_MEASURE", L"MAX_MEASURE"};
    // Case is ignored, so a field called "Area" counts as an engine column as well.
    return std::any_of(std::begin(names), std::end(names), [&](const wchar_t* column) { return CompareNoCase(column, name) == 0; });
}

}

HRESULT QuvUtilities::Update(IWorkspace* workspace, wchar_t* table, wchar_t* column, wchar_t* where, VARIANT value) {
    return guarded([&]() -> HRESULT {
        quv::Connection* connection = nullptr;
        RETURN_IF_FAILED(connectionOf(workspace, connection));
        const Variant number(value);
        if (!table || !column || !isTableName(table) || !isPlainName(column) || !number.IsNumeric()) return E_INVALIDARG;
        double boundValue = double(number);
        try {
            quv::clntStream statement(connection);
            statement.update(table, column, 1, where);
            // The number is passed as a bound parameter and does not become part of the SQL text,
            // unlike the table, the column and the condition.
            statement.bind(1, &boundValue);
            statement.execute();
        }
        catch (const int32_t engineCode) {
            // The engine's stream reports failures by throwing its code as an integer; here it
            // becomes an HRESULT with error information.
            return QuvUtil::ChainQuvError(nullptr, engineCode, IEngineConnection::iid);
        }
        return S_OK;
    });
}

HRESULT QuvUtilities::GetRasterStorage(IWorkspace* workspace, wchar_t* keyword, enumQuvRasterStorage* storage) {
    if (!storage) return E_POINTER;
    return guarded([&]() -> HRESULT {
        constexpr size_t longestKeyword = 31, longestValue = 2048;
        quv::Connection* connection = nullptr;
        // A workspace without an engine connection is not an error here. The caller's value stays,
        // so it should be set to a default before the call.
        if (FAILED(connectionOf(workspace, connection)) || !connection) return S_OK;
        // Longer keywords are cut to 31 characters before the lookup, so two that differ only
        // after that find the same entry.
        const std::wstring key = keyword && *keyword ? std::wstring(keyword).substr(0, longestKeyword) : L"DEFAULTS";
        KeywordList list;
        // If the lookup fails for whatever reason, the database system decides: RasterBlob for
        // kind 1, SQL Server and PostgreSQL, Binary for other kinds. If the kind cannot be read
        // either, storage is unchanged.
        if (quv::QV_dbtune_get_listW(connection, key.c_str(), L"RASTER_STORAGE", &list.keywords, &list.count) != 0) {
            int32_t dbmsKind = 0;
            const auto dbms = query<IDbmsKind>(workspace);
            if (dbms && SUCCEEDED(dbms->get_DbmsKind(&dbmsKind)))
                *storage = dbmsKind == 1 || dbmsKind == SqlServer || dbmsKind == PostgreSql ? RasterBlob : Binary;
            return S_OK;
        }
        if (list.count < 1 || !list.keywords) return S_OK;
        quv::QV_DBTUNE_PARAMETERINFO** parameters = nullptr;
        int32_t count = 0;
        // Just the first parameter of the first keyword entry is evaluated; further ones are
        // ignored.
        if (const int32_t code = quv::QV_dbtunekeywordinfo_get_parameters(list.keywords[0], &parameters, &count))
            return QuvUtil::ChainQuvError(connection, code, IEngineConnection::iid);
        if (count < 1 || !parameters) return S_OK;
        std::vector<wchar_t> value(longestValue + 1);
        if (const int32_t code = quv::QV_dbtuneparameterinfo_get_valueW(parameters[0], value.data()))
            return QuvUtil::ChainQuvError(connection, code, IEngineConnection::iid);
        // Ends the text even if the engine filled the buffer completely; the extra element
        // allocated above makes room for this.
        value[longestValue] = 0;
        // The position in this list is the value of enumQuvRasterStorage, so both must keep the
        // same order: "blob" at index 2 becomes Blob. Case is ignored, and a value that is not
        // listed leaves storage unchanged.
        constexpr const wchar_t* names[] = {L"rasterblob", L"st_raster", L"blob", L"binary", L"sdo_georaster"};
        for (int32_t i = 0; i < int32_t(std::size(names)); ++i)
            if (CompareNoCase(names[i], value.data()) == 0) *storage = enumQuvRasterStorage(i);
        return S_OK;
    });
}

HRESULT QuvUtilities::SetBlobStorageOutOfRow(IWorkspace* workspace, wchar_t* table, wchar_t* keyword) {
    if (!workspace || !table || !isTableName(table)) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // GetRasterStorage may succeed without setting a value. Starting with Binary makes that
        // case end below without changing the table.
        enumQuvRasterStorage storage = Binary;  // if the workspace cannot provide it
        RETURN_IF_FAILED(GetRasterStorage(workspace, keyword, &storage));
        const auto dbms = query<IDbmsKind>(workspace);
        int32_t dbmsKind = 0;
        if (storage != RasterBlob || !dbms || FAILED(dbms->get_DbmsKind(&dbmsKind))) return S_OK;
        if (dbmsKind == PostgreSql) {  // the engine's names are in lower case there
            String name = table;
            name.MakeLower();
            // Closes and reopens the quotes around the dot, so that schema and table are quoted
            // separately: "GIS.Hills" becomes "gis"."hills" in the statement. Quoted names are
            // case-sensitive in PostgreSQL, which is why the lower case comes first.
            name.Replace(L".", L"\".\"");
            for (const wchar_t* column : {L"uri", L"raster"})
                RETURN_IF_FAILED(
                    workspace->ExecuteSQL(BString(L"ALTER TABLE \"" + name + L"\" ALTER COLUMN \"" + column + L"\" SET STORAGE EXTERNAL")));
        }
        // The name stands in a string literal here, so its parts need no quotes of their own.
        if (dbmsKind == SqlServer)
            return workspace->ExecuteSQL(BString(L"EXEC sp_tableoption N'" + String(table) + L"', 'large value types out of row', 1"));
        return S_OK;
    });
}

HRESULT QuvUtilities::OpenRasterDataset(wchar_t* connection, wchar_t* name, IDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (!connection || !name) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IWorkspace> workspace;
        // An encrypted password is passed on within the whole connection string, through a
        // workspace name. Other strings are split into properties here and given to the factory
        // directly. The search is case-sensitive.
        if (std::wstring_view(connection).find(L"ENCRYPTED_PASSWORD=") != std::wstring_view::npos) {
            ComPtr<IWorkspaceName> workspaceName;
            ComPtr<IUnknown> object;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_WorkspaceName, workspaceName));
            RETURN_IF_FAILED(workspaceName->put_WorkspaceFactoryProgID(L"norvDataSourcesJOV.QuvWorkspaceFactory"_bstr));
            RETURN_IF_FAILED(workspaceName->put_ConnectionString(BString(connection)));
            RETURN_IF_FAILED(query<IName>(workspaceName)->Open(&object));
            workspace = query<IWorkspace>(object);
        } else {
            ComPtr<IPropertySet> properties;
            ComPtr<IWorkspaceFactory> factory;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
            std::wstring_view rest = connection;
            while (!rest.empty()) {
                // "SERVER=a;PASSWORD=x=y" gives the items "SERVER=a" and "PASSWORD=x=y"; the
                // second one is split at its first equals sign, so its value is "x=y". A semicolon
                // always ends an item, so values cannot contain one.
                const std::wstring_view item = rest.substr(0, rest.find(L';'));
                // Also removes the semicolon. The last item may have none, and the minimum keeps
                // the removal within the text.
                rest.remove_prefix(std::min(rest.size(), item.size() + 1));
                const size_t equals = item.find(L'=');  // a password may contain further ones
                // Skips items without an equals sign, such as the empty one between two
                // semicolons.
                if (equals == item.npos) continue;
                RETURN_IF_FAILED(properties->SetProperty(BString(std::wstring(item.substr(0, equals)).c_str()),
                                                         Variant(std::wstring(item.substr(equals + 1)).c_str())));
            }
            RETURN_IF_FAILED(HxCreateInstance(CLSID_QuvWorkspaceFactory, factory));
            RETURN_IF_FAILED(factory->Open(properties.get(), 0, &workspace));
        }
        ComPtr<IRasterDataset> raster;
        // The general raster interface is preferred; the geodatabase one is asked for if the
        // workspace lacks it.
        if (const auto rasters = query<IRasterWorkspace>(workspace)) RETURN_IF_FAILED(rasters->OpenRasterDataset(BString(name), &raster));
        else if (const auto database = query<IGeodatabaseRasterWorkspace>(workspace))
            RETURN_IF_FAILED(database->OpenRasterDataset(BString(name), &raster));
        else return E_NOINTERFACE;
        const auto result = query<IDataset>(raster);
        return result ? result.copyTo(dataset) : E_NOINTERFACE;
    });
}

int32_t QuvUtilities::QualifyFieldsUsedByQUV(IObjectClass* objectClass, IFields* fields) {
    // Declared outside the lambda because the status of guarded is dropped: after a failure the
    // caller gets the number of fields renamed so far, which is 0 if the preparation failed.
    int32_t result = 0;
    guarded([&]() -> HRESULT {
        const auto dataset = query<IDataset>(objectClass);
        ComPtr<IWorkspace> workspace;
        BString table;
        int32_t count = 0;
        if (!dataset || !fields) return E_INVALIDARG;
        RETURN_IF_FAILED(dataset->get_Name(&table));
        RETURN_IF_FAILED(dataset->get_Workspace(&workspace));
        const auto syntax = query<ISQLSyntax>(workspace);
        if (!syntax) return E_NOINTERFACE;
        RETURN_IF_FAILED(fields->get_FieldCount(&count));
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IField> field;
            BString name, fullName;
            // A field that cannot be read is passed over, so that the remaining ones are still
            // handled.
            if (FAILED(fields->get_Field(i, &field)) || FAILED(field->get_Name(&name)) || !isEngineColumn(name)) continue;
            const auto edit = query<IFieldEdit>(field);
            // Renames the field object taken from the caller's collection, and counts it only once
            // the new name was accepted.
            if (edit && SUCCEEDED(syntax->QualifyColumnName(table, name, &fullName)) && SUCCEEDED(edit->put_Name(fullName))) ++result;
        }
        return S_OK;
    });
    return result;
}

}
