#pragma once
#include "objects/table/Database.h"
#include "objects/workspace/FolderPath.h"

inline namespace tessarin {

namespace tables {

class DbaseFile;

// The tables in the files of one folder. A dBase file is a virtual table of SQLite, so that SQL clauses mean the same as in geodatabases; a
// text file is imported into a temporary table, which spills to disk if it is large.
class FolderTables final : public Database {
public:
    enum Kind { Dbase, Grid, Text };
    static HRESULT open(const String& folder, Kind kind, std::shared_ptr<FolderTables>& result);
    ~FolderTables() override;

    HRESULT openTable(const String& name, SchemaPtr& schema) override;
    HRESULT createTable(const String& name, FieldInfos fields, SchemaPtr& schema) override;
    HRESULT addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) override;
    HRESULT deleteTable(const TableSchema& table) override;
    HRESULT newestSchema(SchemaPtr& schema) override;
    bool isOurLockFile() const override { return false; }
    // moves the table's file; for grids, whose path is only known after the table was created
    HRESULT moveTable(const TableSchema& table, const wchar_t* path, SchemaPtr& schema);

    struct Source {  // the data of a virtual table
        std::shared_ptr<DbaseFile> file;
        std::shared_ptr<void> shapes;  // GDAL dataset of the ".shp" file next to it; may be null
        bool hasObjectId = false;
        std::vector<std::string> columns;  // names of the fields, quoted for SQL
    };
    const Source* source(const std::string& table) const;

private:
    FolderTables(const String& folder, Kind kind) : folder(folder), kind(kind) {}
    std::string fileOf(const String& name) const;  // empty if the name is not a plain file name
    HRESULT openDbase(const String& name, const std::string& file, SchemaPtr& schema);
    HRESULT openText(const String& name, const std::string& file, SchemaPtr& schema);
    HRESULT importText(const std::string& file, TableSchema& schema);

    struct Opened {
        SchemaPtr schema;
        Source source;
        int64_t stamp = 0;  // of text files: size and modification time, combined
    };
    const workspaces::FolderPath folder;
    const Kind kind;
    std::map<std::string, Opened> opened;  // by file
    int number = 0;
};

std::shared_ptr<void> openVector(const std::string& file, const char* driver, const char* const* options);  // GDAL dataset, or null
void registerDbaseModule(Database& database, FolderTables& tables);

}

}
