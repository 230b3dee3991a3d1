#pragma once
#include "objects/table/Database.h"
#include "objects/table/TableLocks.h"

inline namespace tessarin {

namespace tables {

bool isRasterTable(const std::string& name);  // one of a raster's four tables, named by a prefix of 9 characters and the raster's name

// The tables of a geodatabase, which is a GeoPackage. Additional tables ("norv_...") store properties of fields and ids that GeoPackage
// does not support.
class GeodatabaseTables final : public Database {
public:
    // file: path in UTF-8; empty for a geodatabase in memory. make: creates the file if it is missing.
    static HRESULT open(const std::string& file, bool make, std::shared_ptr<GeodatabaseTables>& result);
    ~GeodatabaseTables() override;

    HRESULT openTable(const String& name, SchemaPtr& schema) override;
    HRESULT createTable(const String& name, FieldInfos fields, SchemaPtr& schema) override;
    HRESULT addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) override;
    HRESULT deleteTable(const TableSchema& table) override;
    HRESULT renameTable(const TableSchema& table, const String& name, SchemaPtr& schema) override;
    HRESULT newestSchema(SchemaPtr& schema) override;

    HRESULT execute(const wchar_t* statement);
    HRESULT tableNames(std::vector<String>& names);  // sorted
    bool hasTable(const String& name);
    bool isReadOnly() const { return readOnly; }
    HRESULT discard();  // deletes the file; TABLE_E_LOCKED while another process changes it or uses a table

    // Rasters. name: as in the tables "fras_ras_<name>" and "fras_blk_<name>".
    // lockRaster: TABLE_E_LOCKED if any process, including this one, holds a conflicting lock. ownUses: the number of shared locks that the
    // caller holds itself, which do not prevent an exclusive one.
    HRESULT lockRaster(const String& name, bool exclusive, std::shared_ptr<TableLock>& lock, int ownUses = 0);
    HRESULT countTileChanges(const String& name, int64_t& count);
    HRESULT readDocument(const String& name, String& document);
    HRESULT writeDocument(const String& name, const String& document);

    std::shared_ptr<Database> acquireReader() override;
    void releaseReader(std::shared_ptr<Database> reader) override;

    HRESULT registerReference(ISpatialReference* reference, int32_t* srid);
    HRESULT findReference(int32_t srid, ISpatialReference** reference);

protected:
    HRESULT prepareForWriting() override;
    bool keepsObjectIds() const override { return true; }

private:
    GeodatabaseTables() = default;
    HRESULT initialize();
    HRESULT makeSystemTables();
    HRESULT readSchema(const std::string& name, SchemaPtr& schema);
    HRESULT describeField(const TableSchema& table, const FieldInfo& field);
    HRESULT describeShapes(const TableSchema& table, const FieldInfo& field);
    HRESULT connect();
    bool contains(const std::string& name);
    HRESULT deleteTableEntries(const std::string& name);
    HRESULT removeFile();
    void markWal();
    void disableWal();
    // Called before one of a raster's four tables is renamed to newTable, or deleted if that is null. TABLE_E_LOCKED while the raster is
    // open. Its metadata document is renamed or deleted with the table "fras_ras_...".
    HRESULT moveRaster(const std::string& table, const std::string* newTable);
    std::string lockFile(const std::string& table) const;

    std::string file, lockFolder;
    bool readOnly = false, hasOwnTables = false;
    bool isImmutable = false;  // opened with "immutable=1": SQLite assumes that the file does not change
    bool isReader = false;  // created by acquireReader of another object
    std::mutex readersMutex;
    std::vector<std::shared_ptr<Database>> readers;  // idle ones
    bool lendsReaders = false;
    std::map<std::string, SchemaPtr> schemas;  // by table; cleared by every change of fields or tables
    int64_t schemaVersion = -1;
    std::vector<std::pair<int32_t, ComPtr<ISpatialReference>>> references;
};

}

}
