#pragma once
#include <memory>
#include <string>
#include <vector>
#include "objects/table/FieldInfo.h"

inline namespace tessarin {

namespace tables {

// Describes a table in its database. Immutable: a change of fields creates a new one.
struct TableSchema {
    String name;  // the name of its dataset
    std::string source;  // quoted, for SQL
    std::string lockFile;  // empty: the table has no lock of its own; the four tables of a raster share one (UseRaster)
    FieldInfos fields;
    std::vector<std::string> columns;  // the names of the fields, quoted for SQL
    int32_t objectId = -1, shape = -1, raster = -1, blockKey = -1;  // indexes in `fields`; -1: no such field
    int32_t srid = 0;  // of the shapes
    bool fixedWidth = false;  // dBase: a value must fit the field's length
    std::string encoding;  // encoding of strings in a dBase file; empty: UTF-8
    bool readOnly = false;
    bool isGrid = false;
    bool isOurs = false;  // created by this library: the only constraints are NOT NULL and the primary key
    std::string file;  // path; empty for tables in geodatabases

    void index();  // sets the columns and indexes according to `fields`
};
using SchemaPtr = std::shared_ptr<const TableSchema>;

}

}
