/*
 * Replaces the table of a crawler with a copy in a temporary geodatabase if the table's name ends
 * in .csv, and puts the original back on Reset or destruction. Helpers in the process that need
 * the same table share one copy: the map holds weak pointers by folder and name, and the helpers
 * hold the strong ones. When the last helper lets go, the copy takes itself out of the object
 * cache and deletes its geodatabase. Making and releasing copies both happen under the lock in
 * Copies.
 */
#include "paths/TempTableHelper.h"
#include <map>
#include <mutex>
#include "paths/TableSchema.h"

inline namespace tessarin {

namespace {

struct TableLocation {
    ComPtr<IWorkspace> workspace;
    String folder, name;

    // If the table is no dataset, the members stay empty, and convert() gives up because there is
    // no workspace.
    explicit TableLocation(ITable* table) {
        BString path, text;
        const auto dataset = query<IDataset>(table);
        if (!dataset) return;
        dataset->get_Workspace(&workspace);
        dataset->get_Name(&text);
        if (workspace) workspace->get_PathName(&path);
        folder = String(path);
        name = String(text);
    }
    String key() const { return folder + name; }
};

ComPtr<IRasterObjectCache> objectCache() { return createObject<IRasterObjectCache>(CLSID_RasterObjectCache); }

// The copy of a text table in its own geodatabase. Its last user deletes it, and removes it from the process-wide object cache.
struct TableCopy {
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    String key, folder;

    // The table is released before its geodatabase is deleted, so that this object does not keep
    // it in use. The key is still empty if copying failed before registration; then there is
    // nothing to remove from the cache.
    ~TableCopy() {
        table.reset();
        if (const auto cache = objectCache(); cache && !key.IsEmpty()) {
            cache->Remove(Variant(static_cast<const wchar_t*>(key)));
            cache->Remove(Variant(static_cast<const wchar_t*>(folder)));
        }
        if (const auto dataset = query<IDataset>(workspace)) dataset->Delete();
    }
};

struct Copies {
    std::mutex lock;
    std::map<String, std::weak_ptr<TableCopy>> byKey;
    // Never destroyed, so a helper that lives until the process exits can still take the lock.
    static Copies& all() {
        static Copies& copies = *new Copies;
        return copies;
    }
};

// Stores the path even if creation fails. The GUID loses its braces and hyphens, which leaves 32
// hexadecimal digits, and "mx" in front ensures that the name begins with a letter.
ComPtr<IWorkspace> createGeodatabase(String& path) {
    GUID guid;
    CoCreateGuid(&guid);
    String name = StringFromGUID(guid).Trim(L"{}");
    name.Replace(L"-", L"");
    name = L"mx" + name;
    FileSystemPath filePath(GetTempPath());
    filePath.AppendFile(name);
    filePath.SetExtension(L"jov");
    path = filePath.Text();
    const auto connection = createObject<IPropertySet>(CLSID_PropertySet);
    const auto factory = createObject<IWorkspaceFactory>(CLSID_FileJOVWorkspaceFactory);
    ComPtr<IWorkspaceName> workspaceName;
    ComPtr<IWorkspace> workspace;
    if (!connection || !factory) return nullptr;
    connection->SetProperty(L"DATABASE"_bstr, Variant(static_cast<const wchar_t*>(path)));
    if (SUCCEEDED(factory->Create(BString(GetTempPath()), BString(name), connection.get(), 0, &workspaceName)))
        factory->Open(connection.get(), 0, &workspace);
    return workspace;
}

// Used when the dataset cannot be copied directly: makes an empty table with the same fields and
// loads the rows.
ComPtr<ITable> createTable(IWorkspace* workspace, ITable* source, const BString& name) {
    ComPtr<IFields> fields, sourceFields;
    VARIANT_BOOL hasIdentifier = VARIANT_TRUE;
    source->get_Fields(&sourceFields);
    source->get_HasOID(&hasIdentifier);
    // The fields are cloned because the type of one may change below, which must not affect the
    // source.
    if (FAILED(CloneAs(sourceFields.get(), &fields)) || !fields) return nullptr;
    int32_t index = -1;
    if (!hasIdentifier && SUCCEEDED(fields->FindField(L"Objectid"_bstr, &index)) && index >= 0) {
        ComPtr<IField> field;
        fields->get_Field(index, &field);
        if (const auto edit = query<IFieldEdit>(field)) edit->put_Type(norvFieldObjectId);
    }
    const auto tables = query<ITableWorkspace>(workspace);
    const auto rowClass = createObject<IUID>(CLSID_UID);
    const auto loader = createObject<IRowLoader>(CLSID_RowLoader);
    ComPtr<ITable> table;
    if (!tables || !rowClass || !loader || FAILED(rowClass->PutGuid(CLSID_Row))
        || FAILED(tables->CreateTable(name, fields.get(), rowClass.get(), nullptr, L"DEFAULTS"_bstr, &table)) || !table)
        return nullptr;
    loader->put_SkipFailedRows(VARIANT_FALSE);
    return SUCCEEDED(loader->Load(source, table.get())) ? table : nullptr;
}

// When this returns null, the local copy is destroyed, and its destructor deletes the geodatabase
// already created.
std::shared_ptr<TableCopy> copyTable(ITable* source, const TableLocation& location) {
    auto copy = std::make_shared<TableCopy>();
    copy->workspace = createGeodatabase(copy->folder);
    if (!copy->workspace) return nullptr;
    BString name;
    // The extension is dropped first: "roads.csv" is validated as "roads".
    RasterUtil::ValidateTableName(copy->workspace.get(), FileSystemPath(location.name).GetBaseName(), &name);
    const auto dataset = query<IDataset>(source);
    VARIANT_BOOL canCopy = VARIANT_FALSE;
    ComPtr<IDataset> newDataset;
    if (SUCCEEDED(dataset->CanCopy(&canCopy)) && canCopy) dataset->Copy(name, copy->workspace.get(), &newDataset);
    copy->table = query<ITable>(newDataset);
    if (!copy->table) copy->table = createTable(copy->workspace.get(), source, name);
    return copy->table ? copy : nullptr;
}

// Adds two entries: the table under its key, and the source folder under the path of the
// geodatabase. The destructor of TableCopy must remove the same two.
void registerCopy(const TableCopy& copy, const String& sourceFolder) {
    const auto cache = objectCache();
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    if (!cache || !properties) return;
    properties->SetProperty(L"basepath"_bstr, Variant(static_cast<const wchar_t*>(sourceFolder)));
    cache->Add(Variant(static_cast<const wchar_t*>(copy.key)), copy.table.get());
    cache->Add(Variant(static_cast<const wchar_t*>(copy.folder)), properties.get());
}

}

namespace RasterUtil {

TempTableHelper::TempTableHelper(ITableCrawler* crawler) : crawler(crawler) {
    if (crawler) convert();
}

TempTableHelper::~TempTableHelper() { Reset(); }

void TempTableHelper::convert() {
    ComPtr<ITable> table;
    if (FAILED(crawler->get_Table(&table)) || !table) return;
    const TableLocation location(table.get());
    if (!location.workspace || FileSystemPath(location.name).GetExtension().CompareNoCase(L".csv") != 0) return;
    const String key = location.key();
    // Held while copying, so a second helper for the same table waits and then finds the finished
    // copy. It is declared before the copy, so a copy dropped on return is also deleted under the
    // lock.
    const std::lock_guard guard(Copies::all().lock);
    std::shared_ptr<TableCopy> copy = Copies::all().byKey[key].lock();
    if (!copy) {
        copy = copyTable(table.get(), location);
        if (!copy) return;
        copy->key = key;
        Copies::all().byKey[key] = copy;
        registerCopy(*copy, location.folder);
    }
    if (FAILED(crawler->putref_Table(copy->table.get()))) return;
    // Set only once the crawler has accepted the copy, since Reset takes a source as the sign that
    // there is something to undo.
    source = table;
    geodatabase = copy;
}

void TempTableHelper::Reset() {
    // The crawler must let go of the copied table before the geodatabase is released.
    if (crawler && source) crawler->putref_Table(source.get());
    source.reset();
    // Without the lock, another thread could register a new copy under the same key while the old
    // one is being destroyed, and the old one would then remove the new cache entries.
    const std::lock_guard guard(Copies::all().lock);
    geodatabase.reset();
}

}

}
