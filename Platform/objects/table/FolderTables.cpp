/*
 * Serves the dBase, grid and text files of one folder as tables of a temporary SQLite database.
 * fileOf turns a table name into an absolute path, which is the key of the shared map of opened
 * files. openDbase puts a virtual table over a file, while openText has importText copy the rows
 * through GDAL; both return the known schema as long as the file has not changed. createTable,
 * addField and moveTable change the file and then have openDbase describe the result. openTable
 * and the methods that change tables hold the mutex while they use the map.
 */
#include "objects/table/FolderTables.h"
#include <map>
#include <cpl_conv.h>
#include <cpl_vsi.h>
#include <gdal.h>
#include <ogr_api.h>
#include <ogr_srs_api.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/spatialref/environment.h"
#include "objects/table/DbaseFile.h"
#include "objects/table/SqlText.h"
#include "os/files.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace tables {
namespace {

bool endsWith(const String& name, const wchar_t* ending) { return name.Right(int32_t(wcslen(ending))).CompareNoCase(ending) == 0; }

// Gives -1 for anything that is not a regular file, which openText reports as missing. The shift
// binds tighter than the xor, so the size is mixed in from bit 40 upwards: a file that grows from
// 100 to 101 bytes gets another stamp even if its modification time was preserved.
int64_t stampOf(const std::string& file) {
    struct stat info;
    if (stat(file.c_str(), &info) != 0 || !S_ISREG(info.st_mode)) return -1;  // a pipe may never send anything
    return (info.st_mtim.tv_sec * 1000000000 + info.st_mtim.tv_nsec) ^ info.st_size << 40;
}

// Repeated column names get numbers: "Value", "Value_1", "Value_2".
class RepeatedNames {
public:
    // For the columns "Value", "Value_1", "Value" the third one collides, tries "Value_1", which
    // is taken, and ends as "Value_2". The caller must add the name to the fields before it asks
    // for the next one.
    void makeUnique(const FieldInfos& fields, String& name) {
        if (findField(fields, name) < 0) return;
        const String baseName = name;
        // A reference into the map, so the count survives this call: a file with hundreds of equal
        // names does not try the suffixes from 1 again for each of them.
        int& number = lastNumbers[std::wstring(String(baseName).MakeLower())];
        do name.Format(L"%s_%d", baseName, ++number);
        while (findField(fields, name) >= 0);
    }
private:
    std::map<std::wstring, int> lastNumbers;
};

// GDAL accepts no text file with a single column, but ignores an additional empty one, which such a file gets in memory.
std::shared_ptr<void> openSingleColumn(const std::string& file, const char* const* options) {
    GByte* bytes = nullptr;
    vsi_l_offset size = 0;
    // Files above 1 << 28 = 268,435,456 bytes are refused, since the whole text is held in memory,
    // and a second time with the commas.
    if (!VSIIngestFile(nullptr, file.c_str(), &bytes, &size, 1 << 28)) return {};
    const std::unique_ptr<GByte, decltype(&VSIFree)> owner(bytes, VSIFree);
    const auto text = std::make_shared<std::string>();
    bool inQuotes = false;
    for (vsi_l_offset i = 0; i < size; ++i) {
        // The comma goes before the first character of a line end: "Name\r\nA\r\n" becomes
        // "Name,\r\nA,\r\n". The "\n" after "\r" counts as first in its line and gets none, nor
        // does an empty line. Line ends within quotes belong to a value and are left alone.
        const bool endsLine = !inQuotes && (bytes[i] == '\n' || bytes[i] == '\r'),
                   isFirst = text->empty() || text->back() == '\n' || text->back() == '\r';
        if (bytes[i] == '"') inQuotes = !inQuotes;
        if (endsLine && !isFirst) *text += ',';
        *text += char(bytes[i]);
    }
    // Files below /vsimem/ are shared by the whole process, so a unique name keeps two text files
    // that are open at the same time apart.
    GUID id{};
    CoCreateGuid(&id);
    const std::string copyPath = "/vsimem/" + StringFromGUID(id).ToUtf8() + ".csv";
    // With false GDAL does not take over the bytes: they stay in text, which must outlive the
    // memory file. Closing the handle leaves the file in place.
    VSIFCloseL(VSIFileFromMemBuffer(copyPath.c_str(), reinterpret_cast<GByte*>(text->data()), text->size(), false));
    auto dataset = openVector(copyPath, "CSV", options);
    // The deleter keeps dataset, path and text alive and ends them in the necessary order: first
    // the dataset is closed, then the memory file removed, and its bytes go last, with the
    // deleter. It also runs if the dataset could not be opened, so the memory file does not stay
    // behind.
    return std::shared_ptr<void>(dataset.get(), [dataset, copyPath, text](void*) mutable {
        dataset.reset();
        VSIUnlink(copyPath.c_str());
    });
}

// The type and spatial reference of the shapes, from the dataset that contains them.
ComPtr<IGeometryDef> describeShapes(void* dataset) {
    const OGRLayerH layer = GDALDatasetGetLayer(dataset, 0);
    // Flattening drops the marks for Z and M, so that a point with heights compares equal to
    // wkbPoint; the last line reads the height from the original type.
    const OGRwkbGeometryType type = wkbFlatten(OGR_L_GetGeomType(layer));
    ComPtr<ISpatialReference> reference;
    ComPtr<ISpatialReferenceFactory> factory;
    char* text = nullptr;
    // The reference stays null if the layer has none or if one of the steps fails; the shapes are
    // then described without it.
    if (const OGRSpatialReferenceH found = OGR_L_GetSpatialRef(layer);
        found && OSRExportToWkt(found, &text) == OGRERR_NONE && SUCCEEDED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory)))
        factory->CreateFromText(BString(String816(text)), &reference);
    // CPLFree accepts null, so this also holds where nothing was exported.
    CPLFree(text);
    // Single and multiple lines share one shape type, because shapefiles do not tell them apart.
    // Types that are not listed here get 4, like polygons.
    const int32_t shape = type == wkbPoint ? 1 : type == wkbMultiPoint ? 2 : type == wkbLineString || type == wkbMultiLineString ? 3 : 4;
    return makeGeometryDef(shape, wkbHasZ(OGR_L_GetGeomType(layer)), reference.get());
}

}

std::shared_ptr<void> openVector(const std::string& file, const char* driver, const char* const* options) {
    // GDAL tries just this one driver, so a file is not taken for another format because of its
    // content. The list must end with null.
    const char* const drivers[] = {driver, nullptr};
    RegisterGdalDrivers();
    const QuietErrors quiet;
    const GDALDatasetH dataset = GDALOpenEx(file.c_str(), GDAL_OF_VECTOR | GDAL_OF_READONLY, drivers, options, nullptr);
    // The last owner of the pointer closes the dataset; layers and features taken from it must not
    // be used after that.
    return dataset ? std::shared_ptr<void>(dataset, GDALClose) : nullptr;
}

HRESULT FolderTables::open(const String& folder, Kind kind, std::shared_ptr<FolderTables>& result) {
    std::shared_ptr<FolderTables> tables(new FolderTables(folder, kind));
    RETURN_IF_FAILED(tables->Database::open("", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE));  // a temporary database of its own
    // The module must be registered before openDbase runs its first CREATE VIRTUAL TABLE, which
    // names it.
    registerDbaseModule(*tables, *tables);
    result = std::move(tables);
    return S_OK;
}
// Runs while the map of sources still exists: the members of this class are destroyed before the
// base class, which holds the connection.
FolderTables::~FolderTables() { finalizeStatements(); }

// Compares quoted names, since the schema stores its table that way. The pointer leads into the
// map and is valid until the entry is erased or opened again; other files may be added meanwhile.
const FolderTables::Source* FolderTables::source(const std::string& table) const {
    for (const auto& [file, entry] : opened)
        if (entry.schema && entry.schema->source == quotedName(table)) return &entry.source;
    return nullptr;
}

std::string FolderTables::fileOf(const String& name) const {
    // Names with separators and the two dot names are refused, so that a table name cannot lead
    // out of the folder.
    if (name.IsEmpty() || name == L"." || name == L".." || name.Find(L'/') >= 0 || name.Find(L'\\') >= 0) return {};
    FileSystemPath path(String816(workspaces::AbsoluteFolderPath(HostPath(folder.Path()))));  // absolute: the working directory may change
    // A grid is a folder of its own, and its table has a fixed file name in it.
    if (kind == Grid) {
        path.AppendFile(name);
        path.AppendFile(L"vat.ywk");
        return HostPath(path);
    }
    if (kind == Dbase) {
        // "roads", "roads.shp" and "roads.dbf" all lead to "roads.dbf", so the parts of a
        // shapefile open the same table.
        String file = endsWith(name, L".shp") ? name.Left(name.Length() - 4) : name;
        path.AppendFile(endsWith(file, L".dbf") ? file : file + L".dbf");
        return HostPath(path);
    }
    path.AppendFile(name);
    // An existing file is taken under its exact name, and a name with a known ending even if the
    // file is missing. Otherwise "data" becomes "data.csv" if there is such a file and "data.txt"
    // if not; openText then finds out whether that one exists.
    if (path.IsFile() || endsWith(name, L".csv") || endsWith(name, L".txt")) return HostPath(path);
    path.SetExtension(L"csv");
    if (!path.IsFile()) path.SetExtension(L"txt");
    return HostPath(path);
}

HRESULT FolderTables::openTable(const String& name, SchemaPtr& schema) {
    const std::lock_guard guard(mutex);
    const std::string file = fileOf(name);
    if (file.empty()) return DATASET_E_MISSING;
    return kind == Text ? openText(name, file, schema) : openDbase(name, file, schema);
}

HRESULT FolderTables::newestSchema(SchemaPtr& schema) {
    const auto found = opened.find(schema->file);
    if (found == opened.end()) return DATASET_E_MISSING;
    // Text tables have no source.file, so the kind must be tested first. Their files are looked at
    // again by openTable, not here.
    const bool isCurrent = kind == Text || !found->second.source.file->isOutdated();
    if (isCurrent) { schema = found->second.schema; return S_OK; }
    // The name and the path are references into the schema that is being replaced, which works
    // because openDbase assigns its result as the last step.
    return openDbase(schema->name, schema->file, schema);
}

HRESULT FolderTables::openDbase(const String& name, const std::string& file, SchemaPtr& result) {
    // Adds an empty entry for a new file, so each failure below has to leave through fail, which
    // takes it out again.
    Opened& entry = opened[file];
    if (entry.schema && !entry.source.file->isOutdated()) { result = entry.schema; return S_OK; }
    if (entry.schema) {  // the file was rewritten, perhaps with other fields
        // SQLite refuses to drop a table that running statements still read.
        finalizeStatements();
        run("DROP TABLE " + entry.schema->source);
    }
    // Lets go of the old file and shapes before they are opened again.
    entry = {};
    const auto fail = [&](HRESULT code) { opened.erase(file); return code; };
    if (const HRESULT code = DbaseFile::open(file, entry.source.file); FAILED(code)) return fail(code);
    auto schema = std::make_shared<TableSchema>();
    schema->name = name;
    schema->file = schema->lockFile = file;
    schema->fixedWidth = true;
    schema->encoding = entry.source.file->encoding();
    schema->readOnly = entry.source.file->isReadOnly();
    schema->isGrid = kind == Grid;
    entry.source.hasObjectId = kind != Grid;
    // The object id is no column of the file, so it is put before the file's own fields. Grids do
    // without it.
    if (entry.source.hasObjectId) {
        FieldInfo id;
        id.name = L"OID";
        id.type = norvFieldObjectId;
        id.nullable = id.editable = false;
        id.required = true;
        schema->fields.push_back(std::move(id));
    }
    // "/data/roads.dbf" gives "/data/roads.shp". If that file is missing or GDAL cannot open it,
    // the table is opened without a shape field.
    const std::string shapeFile = HostPath(String816(file.substr(0, file.size() - 4) + ".shp"));
    if (kind == Dbase && access(shapeFile.c_str(), R_OK) == 0) entry.source.shapes = openVector(shapeFile, "ESRI Shapefile", nullptr);
    if (entry.source.shapes) {
        FieldInfo shape;
        shape.name = L"Shape";
        shape.type = norvFieldGeometry;
        shape.editable = false;
        shape.geometry = describeShapes(entry.source.shapes.get());
        schema->fields.push_back(std::move(shape));
    }
    // The file's names are also compared with the fields added above: a column "OID" in the file
    // appears as "OID_1".
    RepeatedNames names;
    for (FieldInfo& field : entry.source.file->fields()) {
        names.makeUnique(schema->fields, field.name);
        schema->fields.push_back(std::move(field));
    }
    // Fills the list of quoted columns from the fields, so it has to follow the last push_back.
    schema->index();
    entry.source.columns = schema->columns;
    // The number only grows, so a table opened again gets a new name, such as "t2" after "t1", and
    // is not mistaken for the old one.
    const std::string table = std::string("t").append(std::to_string(++number));
    schema->source = quotedName(table);
    // Must be set before the virtual table is created, because source() finds a table through the
    // schema in its entry.
    entry.schema = schema;
    if (const HRESULT code = run("CREATE VIRTUAL TABLE " + schema->source + " USING dbase"); FAILED(code)) return fail(code);
    result = schema;
    return S_OK;
}

HRESULT FolderTables::createTable(const String& name, FieldInfos fields, SchemaPtr& schema) {
    const std::lock_guard guard(mutex);
    const std::string file = fileOf(name);
    if (kind == Text) return E_NOTIMPL;
    if (file.empty()) return E_INVALIDARG;
    // An existing file is never overwritten, even if it is not a readable table.
    if (access(file.c_str(), F_OK) == 0) return reportFailure(DATASET_E_EXISTS, L"The table \"" + name + L"\" already exists.");
    FieldInfos fileFields;  // without the object id, which is the record number
    for (FieldInfo& field : fields) {
        if (field.type == norvFieldObjectId) continue;
        if (field.type == norvFieldGeometry) return E_NOTIMPL;
        DbaseFile::adjust(field);
        fileFields.push_back(std::move(field));
    }
    // The result is ignored: the folder may exist already, and if it is still missing, creating
    // the file fails.
    if (kind == Grid) mkdir(file.substr(0, file.rfind('/')).c_str(), 0777);
    RETURN_IF_FAILED(DbaseFile::create(file, fileFields));
    // The schema is read back from the new file and thus shows the fields as they were stored, not
    // as they were asked for.
    return openDbase(name, file, schema);
}

HRESULT FolderTables::addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) {
    const std::lock_guard guard(mutex);
    if (kind == Text) return E_NOTIMPL;
    if (findField(table.fields, field.name) >= 0) return E_INVALIDARG;
    FieldInfo newField = field;
    DbaseFile::adjust(newField);
    // The columns of a virtual table are fixed when it is created, so the file is changed and
    // openDbase replaces the table once isOutdated notices that.
    RETURN_IF_FAILED(DbaseFile::addField(table.file, newField));
    return openDbase(table.name, table.file, schema);
}

HRESULT FolderTables::deleteTable(const TableSchema& table) {
    const std::lock_guard guard(mutex);
    // Tables with shapes are refused, as this method deletes just the table's file and its ".cpg"
    // file and would leave the shapes behind.
    if (kind == Text || table.shape >= 0) return E_NOTIMPL;
    const auto entry = opened.find(table.file);
    if (entry != opened.end()) {
        finalizeStatements();
        run("DROP TABLE " + entry->second.schema->source);
        opened.erase(entry);
    }
    if (unlink(table.file.c_str()) != 0) return errno == ENOENT ? DATASET_E_MISSING : STG_E_ACCESSDENIED;
    // The ".cpg" file names the encoding and would otherwise be applied to a new table of the same
    // name. Often there is none, so the result is ignored.
    unlink(HostPath(String816(table.file.substr(0, table.file.size() - 4) + ".cpg")).c_str());
    return S_OK;
}

HRESULT FolderTables::moveTable(const TableSchema& table, const wchar_t* path, SchemaPtr& schema) {
    const std::lock_guard guard(mutex);
    const std::string target = HostPath(path);
    if (target == table.file) return S_OK;
    mkdir(target.substr(0, target.rfind('/')).c_str(), 0777);
    // rename replaces an existing target and works within one file system only. Nothing has been
    // dropped so far, so the table stays usable if it fails.
    if (rename(table.file.c_str(), target.c_str()) != 0) return errno == ENOENT ? DATASET_E_MISSING : STG_E_ACCESSDENIED;
    rmdir(table.file.substr(0, table.file.rfind('/')).c_str());  // the folder that was created for it, if it is empty
    // The entry is filed under the old path, so it is removed with its virtual table, and
    // openDbase makes both anew for the target.
    finalizeStatements();
    run("DROP TABLE " + table.source);
    opened.erase(table.file);
    return openDbase(table.name, target, schema);
}

HRESULT FolderTables::openText(const String& name, const std::string& file, SchemaPtr& result) {
    // Taken before the import: if the file changes while it is read, the stamp is already out of
    // date and the next call imports it again.
    const int64_t stamp = stampOf(file);
    if (stamp == -1) return DATASET_E_MISSING;
    Opened& entry = opened[file];
    if (entry.schema && entry.stamp == stamp) { result = entry.schema; return S_OK; }
    auto schema = std::make_shared<TableSchema>();
    schema->name = name;
    schema->file = file;
    schema->readOnly = true;
    schema->source = quotedName(std::string("t").append(std::to_string(++number)));  // cursors on the old content keep their table
    if (const HRESULT code = importText(file, *schema); FAILED(code)) {
        // An entry with an older import stays, while one that was just added is removed.
        if (!entry.schema) opened.erase(file);
        return code;
    }
    entry.schema = result = schema;
    entry.stamp = stamp;
    return S_OK;
}

HRESULT FolderTables::importText(const std::string& file, TableSchema& schema) {
    // The types are detected from the whole file, since a column may start with numbers and have
    // text further down. The widths of text columns are needed for field.length below.
    const char* const options[] = {"HEADERS=YES",
                                   "AUTODETECT_TYPE=YES",
                                   "AUTODETECT_SIZE_LIMIT=0",
                                   "AUTODETECT_WIDTH=STRING_ONLY",
                                   "EMPTY_STRING_AS_NULL=YES",
                                   nullptr};
    // The prefix makes the driver accept files whatever their ending is.
    std::shared_ptr<void> dataset = openVector("CSV:" + file, "CSV", options);
    if (!dataset) dataset = openSingleColumn(file, options);
    const OGRLayerH layer = dataset ? GDALDatasetGetLayer(dataset.get(), 0) : nullptr;
    if (!layer) return reportFailure(E_FAIL, String816("\"" + file + "\" cannot be read as a table."));
    const OGRFeatureDefnH definition = OGR_L_GetLayerDefn(layer);
    const int count = OGR_FD_GetFieldCount(definition);
    RepeatedNames names;
    for (int i = 0; i < count; ++i) {
        const OGRFieldDefnH column = OGR_FD_GetFieldDefn(definition, i);
        FieldInfo field;
        field.name = String816(OGR_Fld_GetNameRef(column));
        names.makeUnique(schema.fields, field.name);
        switch (OGR_Fld_GetType(column)) {
            case OFTInteger: field.type = norvFieldInteger; break;
            // 64-bit integers are declared as double; the rows below keep the exact value where a
            // double could not hold it.
            case OFTInteger64: case OFTReal: field.type = norvFieldDouble; break;
            case OFTDate: case OFTDateTime: field.type = norvFieldDate; break;
            // "23:59:59.999" has 12 characters.
            case OFTTime: field.length = 12; break;  // with milliseconds
            // A column without any text has the width 0, which becomes 1.
            default: field.length = std::max(OGR_Fld_GetWidth(column), 1);
        }
        schema.fields.push_back(std::move(field));
    }
    schema.index();
    if (count < 1) return reportFailure(E_FAIL, String816("\"" + file + "\" has no columns."));

    std::string columnList, placeholders;
    // Two columns give the list "a", "b" and the placeholders ?, ?. The columns are created
    // without a type, so SQLite stores the values just as they are bound.
    for (int i = 0; i < count; ++i) {
        columnList += (i ? ", " : "") + schema.columns[i];
        placeholders += i ? ", ?" : "?";
    }
    // One change spans the table and its rows, which also spares SQLite a transaction for each
    // row. The statement is declared later and therefore destroyed before the change.
    Change change(*this);
    Statement insert;
    RETURN_IF_FAILED(change.begin());
    RETURN_IF_FAILED(run("CREATE TABLE " + schema.source + "(" + columnList + ")"));
    RETURN_IF_FAILED(prepare("INSERT INTO " + schema.source + " VALUES (" + placeholders + ")", insert));
    OGR_L_ResetReading(layer);
    while (const OGRFeatureH feature = OGR_L_GetNextFeature(layer)) {
        const std::unique_ptr<void, decltype(&OGR_F_Destroy)> owner(feature, OGR_F_Destroy);
        for (int i = 0; i < count; ++i) {
            // GDAL counts fields from 0 and SQLite counts parameters from 1.
            if (!OGR_F_IsFieldSetAndNotNull(feature, i)) { sqlite3_bind_null(insert, i + 1); continue; }
            double date;
            switch (schema.fields[i].type) {
                case norvFieldInteger: sqlite3_bind_int(insert, i + 1, OGR_F_GetFieldAsInteger(feature, i)); break;
                case norvFieldDouble: {
                    const bool isInteger = OGR_Fld_GetType(OGR_FD_GetFieldDefn(definition, i)) == OFTInteger64;
                    // As a double, 9007199254740993 would turn into 9007199254740992, so such
                    // integers are bound with 64 bits. For real numbers the test gets 0.
                    if (const int64_t integer = isInteger ? OGR_F_GetFieldAsInteger64(feature, i) : 0; exceedsDoublePrecision(integer))
                        sqlite3_bind_int64(insert, i + 1, integer);
                    else sqlite3_bind_double(insert, i + 1, OGR_F_GetFieldAsDouble(feature, i));
                    break;
                }
                case norvFieldDate: {
                    // Dates are parsed and written again, so that the table has one notation
                    // whatever the file uses.
                    const bool isDate = parseTimestamp(OGR_F_GetFieldAsString(feature, i), &date);
                    const std::string text = isDate ? timestampText(date) : std::string();
                    // SQLite has to copy the text, which is gone at the end of this block, before
                    // the row is inserted.
                    sqlite3_bind_text(insert, i + 1, text.data(), int(text.size()), SQLITE_TRANSIENT);
                    break;
                }
                // GDAL reuses the buffer of this string with the next call, so it is copied as
                // well.
                default: sqlite3_bind_text(insert, i + 1, OGR_F_GetFieldAsString(feature, i), -1, SQLITE_TRANSIENT);
            }
        }
        RETURN_IF_FAILED(run(insert));
    }
    return change.commit();
}

}

}
