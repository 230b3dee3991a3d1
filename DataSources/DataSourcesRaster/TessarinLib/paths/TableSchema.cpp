/*
 * Prepares table names and field lists for a workspace and tells whether a catalog has rows. The
 * two ValidateTableName overloads share one path: the one that takes a workspace name opens the
 * workspace and hands the bare table name to the other, which refuses names in use and then lets a
 * field checker replace characters. AddFields skips fields that are already there, so the same
 * templates can be applied again. Several functions answer S_FALSE, which SUCCEEDED accepts, so
 * callers that need the difference must compare with S_OK.
 */
#include "paths/TableSchema.h"
#include <set>
#include "frame/frame.h"
#include "util/TableNames.h"

inline namespace tessarin {

namespace {

// Values of get_DbmsKind for which IsEmptyCatalog fetches one row instead of counting.
constexpr int32_t sqlServer = 3, postgreSql = 5;

// Raster datasets and raster catalogs are looked up separately, and either one makes the name
// taken. A workspace that cannot answer such queries passes, but a query that fails is an error,
// not a free name.
HRESULT checkNew(IWorkspace* workspace, const wchar_t* name) {
    const auto names = query<INameExistence>(workspace);
    if (!names) return S_OK;
    for (const auto type : {norvDatasetTypeRaster, norvDatasetTypeRasterCatalog}) {
        VARIANT_BOOL exists = VARIANT_FALSE;
        if (FAILED(names->get_NameExists(type, BString(name), &exists))) return E_FAIL;
        if (exists) return RasterUtil::ChainError(HRESULT(0x800481D1), IWorkspace::iid, L"");
    }
    return S_OK;
}

// Appends to the checker's own sets, so characters that it already refuses stay refused.
void forbidSpacesAndQuotes(IFieldChecker* checker) {
    BString characters, first;
    checker->get_InvalidCharacters(&characters);
    checker->put_InvalidCharacters(BString(String(characters) + L" \""));
    checker->get_InvalidStartingCharacters(&first);
    checker->put_InvalidStartingCharacters(BString(String(first) + L"\""));
}

// Returns 0 if the workspace or its kind cannot be had. That equals neither constant above, so the
// caller then counts rows.
int32_t databaseKind(IFeatureClass* catalog) {
    ComPtr<IWorkspace> workspace;
    int32_t dbmsKind = 0;
    if (const auto dataset = query<IDataset>(catalog)) dataset->get_Workspace(&workspace);
    if (const auto database = query<IDbmsKind>(workspace)) database->get_DbmsKind(&dbmsKind);
    return dbmsKind;
}

// A failed lookup and a missing field both give -1.
int32_t find(IFields* fields, const wchar_t* name) {
    int32_t index = -1;
    return SUCCEEDED(fields->FindField(BString(name), &index)) ? index : -1;
}

}

// With prefix "a" and suffix "b", a name whose table part is "roads" becomes "a_roads_b", and the
// qualifier is put back afterwards. A null prefix or suffix keeps its underscore: "_roads_".
// Without ISQLSyntax the whole name counts as the table part.
HRESULT ConstructTableName(IWorkspace* workspace, const wchar_t* name, const wchar_t* prefix, const wchar_t* suffix, BSTR* result) {
    if (!result) return E_POINTER;
    BString database, owner, table(name);
    const auto syntax = query<ISQLSyntax>(workspace);
    if (syntax) syntax->ParseTableName(BString(name), &database, &owner, &table);
    const String constructed = String().Format(L"%s_%s_%s", prefix ? prefix : L"", static_cast<const wchar_t*>(String(table)),
                                               suffix ? suffix : L"");
    if (syntax) return syntax->QualifyTableName(database, owner, BString(constructed), result);
    *result = constructed.ToBSTR();
    return S_OK;
}

namespace RasterUtil {

HRESULT ValidateTableName(IWorkspace* workspace, const wchar_t* name, BSTR* validName) {
    if (!name || !*name) return E_FAIL;
    if (!validName) return E_POINTER;
    BString table(name);
    if (workspace) {
        norvWorkspaceType type = norvWorkspaceLocalDatabase;
        workspace->get_Type(&type);
        // The existence check needs the name as given, so it comes before the qualifier is split
        // off.
        RETURN_IF_FAILED(checkNew(workspace, name));
        if (const auto syntax = type == norvWorkspaceRemoteDatabase ? query<ISQLSyntax>(workspace) : nullptr) {
            BString database, owner;
            syntax->ParseTableName(BString(name), &database, &owner, &table);
            if (table.IsEmpty()) return E_FAIL;
        }
    }
    const auto checker = createObject<IFieldChecker>(CLSID_FieldChecker);
    if (!checker) return E_FAIL;
    checker->putref_Workspace(workspace);
    // Must follow putref_Workspace, so that the two characters are added to the sets the checker
    // has for this workspace.
    forbidSpacesAndQuotes(checker.get());
    int32_t problem = 0;
    RETURN_IF_FAILED(checker->ValidateTableName(table, validName, &problem));
    return problem ? S_FALSE : S_OK;
}

// Success is always S_OK here, even if characters were replaced: to learn of a change, compare the
// names.
HRESULT ValidateTableName(IWorkspaceName* workspaceName, const wchar_t* name, BSTR* validName) {
    if (!name || !*name) return E_FAIL;
    const auto opener = query<IName>(workspaceName);
    if (!opener) return E_INVALIDARG;
    norvWorkspaceType type{};
    workspaceName->get_Type(&type);
    BString database, owner, table(name);
    if (type == norvWorkspaceRemoteDatabase) {
        // Cleared first, so that a parse that finds no table is noticed below instead of passing
        // the full name on.
        table = BString();
        ParseTableName(name, &database, &owner, &table);
        if (table.IsEmpty()) return E_FAIL;
    }
    ComPtr<IUnknown> workspace;
    RETURN_IF_FAILED(opener->Open(&workspace));
    RETURN_IF_FAILED(ValidateTableName(query<IWorkspace>(workspace).get(), table, validName));
    return S_OK;
}

// On S_FALSE the index is whatever the alias lookup left there and must not be used.
HRESULT FindField(IFields* fields, const wchar_t* name, int32_t* index) {
    if (!fields || !name || !*name) return E_INVALIDARG;
    if (!index) return E_POINTER;
    const BString text(name);
    if (SUCCEEDED(fields->FindField(text, index)) && *index >= 0) return S_OK;
    return SUCCEEDED(fields->FindFieldByAliasName(text, index)) && *index >= 0 ? S_OK : S_FALSE;
}

// S_FALSE means that the filter was left as it was. Otherwise fields A, B and C with B excluded
// give "A,C". The names come in the order of the set, not of the table, and a repeated name
// appears once.
HRESULT UpdateSubFieldNames(IQueryFilter* filter, IFields* fields, IStringArray* excluded) {
    if (!filter) return E_INVALIDARG;
    int32_t fieldCount = 0, excludedCount = 0;
    if (!fields || FAILED(fields->get_FieldCount(&fieldCount)) || fieldCount == 0 || !excluded
        || FAILED(excluded->get_Count(&excludedCount)) || excludedCount == 0)
        return S_FALSE;
    std::set<String, StringLess> excludedNames, includedNames;
    for (int32_t i = 0; i < excludedCount; ++i) {
        BString name;
        if (SUCCEEDED(excluded->get_Element(i, &name))) excludedNames.insert(String(name));
    }
    for (int32_t i = 0; i < fieldCount; ++i) {
        ComPtr<IField> field;
        BString name;
        if (SUCCEEDED(fields->get_Field(i, &field)) && field && SUCCEEDED(field->get_Name(&name)) && !name.IsEmpty()
            && !excludedNames.contains(String(name)))
            includedNames.insert(String(name));
    }
    String names(L"");
    for (const String& name : includedNames) {
        if (!names.IsEmpty()) names += L',';
        names += name;
    }
    filter->put_SubFields(BString(names));
    return S_OK;
}

// The geometry and raster definitions are used just for templates of those field types. If adding
// a field fails, the fields added before it remain.
HRESULT AddFields(const TableFieldProperties* templates, int32_t count, IGeometryDef* geometry, IRasterDef* raster, IFields* fields) {
    const auto edit = query<IFieldsEdit>(fields);
    if (!edit || !templates) return E_INVALIDARG;
    if (count == 0) return S_FALSE;
    // Bounds the loop when the caller gives no count. A template without a name ends the loop even
    // if a positive count promises more.
    constexpr int32_t maxFields = 1000;
    for (int32_t i = 0; i < (count < 0 ? maxFields : count) && templates[i].name && *templates[i].name; ++i) {
        const TableFieldProperties& fieldTemplate = templates[i];
        if (find(fields, fieldTemplate.name) >= 0) continue;
        const auto field = createObject<IFieldEdit>(CLSID_Field);
        if (!field) return E_FAIL;
        field->put_Name(BString(fieldTemplate.name));
        field->put_AliasName(BString(fieldTemplate.aliasName));
        field->put_Type(fieldTemplate.fieldType);
        field->put_Length(fieldTemplate.length);
        field->put_Precision(fieldTemplate.precision);
        field->put_Scale(fieldTemplate.scale);
        field->put_Required(fieldTemplate.required);
        field->put_IsNullable(fieldTemplate.isNullable);
        field->put_DefaultValue(fieldTemplate.defaultValue);
        if (fieldTemplate.fieldType == norvFieldGeometry) field->putref_GeometryDef(geometry);
        if (fieldTemplate.fieldType == norvFieldRaster) field->putref_RasterDef(raster);
        RETURN_IF_FAILED(edit->AddField(field.get()));
    }
    return S_OK;
}

// True also for a null catalog and whenever no row can be fetched, including a failed search.
bool IsEmptyCatalog(IFeatureClass* catalog) {
    if (!catalog) return true;
    const int32_t dbmsKind = databaseKind(catalog);
    int64_t count = 0;
    // Only a positive count settles the matter here; zero or a failed count still leads to the
    // search below.
    if (dbmsKind != sqlServer && dbmsKind != postgreSql && SUCCEEDED(catalog->FeatureCount(nullptr, &count)) && count > 0) return false;
    const auto filter = createObject<IQueryFilter>(CLSID_QueryFilter);  // counting is slow in these two databases: one row is enough
    BString identifier;
    catalog->get_OIDFieldName(&identifier);
    // The limit goes after the statement in one database and before the field in the other: an
    // identifier "ID" gives "top 1 ID".
    if (filter && dbmsKind == postgreSql) {
        filter->put_SubFields(identifier);
        if (const auto extras = query<IQueryFilterExtras>(filter)) extras->put_PostfixClause(L"fetch first row only"_bstr);
    } else if (filter && dbmsKind == sqlServer) filter->put_SubFields(BString(L"top 1 " + String(identifier)));
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    // NextRow can succeed without a row, hence the comparison with S_OK and the test of the
    // pointer.
    return !(SUCCEEDED(catalog->Search(filter.get(), VARIANT_FALSE, &rows)) && rows && rows->NextRow(&row) == S_OK && row);
}

}

}
