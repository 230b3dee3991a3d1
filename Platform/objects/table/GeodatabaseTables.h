#pragma once
#include "objects/table/Database.h"
#include "objects/table/TableLocks.h"

inline namespace tessarin {

namespace tables {

bool isRasterTable(const std::string& name);  // one of the four of a raster, whose own name begins after 9 letters

// The tables of a geodatabase: a GeoPackage, with what only we know about fields and ids in tables of our own ("norv_..."). So any GIS
// reads it.
class GeodatabaseTables final : public Database {
public:
    // file: UTF-8; empty for one in memory. make: a missing file is made.
    static HRESULT open(const std::string& file, bool make, std::shared_ptr<GeodatabaseTables>& result);
    ~GeodatabaseTables() override;

    HRESULT openTable(const String& name, SchemaPtr& schema) override;
    HRESULT createTable(const String& name, FieldInfos fields, SchemaPtr& schema) override;
    HRESULT addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) override;
    HRESULT deleteTable(const TableSchema& table) override;
    HRESULT renameTable(const TableSchema& table, const String& name, SchemaPtr& schema) override;
    HRESULT newestSchema(SchemaPtr& schema) override;

    HRESULT execute(const wchar_t* statement);
    HRESULT tableNames(std::vector<String>& names);  // in order
    bool hasTable(const String& name);
    bool isReadOnly() const { return readOnly; }
    HRESULT discard();  // deletes the file; TABLE_E_LOCKED while another process changes it or uses a table

    // Rasters, by the name of their column.
    // TABLE_E_LOCKED, within the process too. ownUses: how many shared locks may stand beside an exclusive one, being the caller's.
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
    bool isTaken(const std::string& name);
    HRESULT forgetTable(const std::string& name);
    HRESULT removeFile();
    void markLog();
    void foldLog();
    // One of the raster's four tables moves, or is deleted (null): nobody else may have it open. Its document goes with the first table.
    HRESULT moveRaster(const std::string& table, const std::string* newTable);
    std::string lockFile(const std::string& table) const;

    std::string file, lockFolder;
    bool readOnly = false, hasOwnTables = false;
    bool isImmutable = false;  // read as a file that does not change
    bool isReader = false;  // lent by the main one
    std::mutex readersMutex;
    std::vector<std::shared_ptr<Database>> readers;  // idle ones
    bool lendsReaders = false;
    std::map<std::string, SchemaPtr> schemas;  // by table; dropped with every change
    int64_t schemaVersion = -1;
    std::vector<std::pair<int32_t, ComPtr<ISpatialReference>>> references;
};

}

}
