#pragma once
#include <memory>
#include <string>
#include <vector>
#include "objects/table/FieldInfo.h"

inline namespace tessarin {

namespace tables {

// A table as it stands in its database. Never changed: after a change of fields there is a new one.
struct TableSchema {
    String name;  // the name of its dataset
    std::string source;  // quoted, for SQL
    std::string lockFile;  // empty: the table is not locked by itself; those of a raster are locked together (UseRaster)
    FieldInfos fields;
    std::vector<std::string> columns;  // the names of the fields, quoted for SQL
    int32_t objectId = -1, shape = -1, raster = -1, blockKey = -1;  // indexes in `fields`; -1: no such field
    int32_t srid = 0;  // of the shapes
    bool fixedWidth = false;  // dBase: a value must fit the field's length
    std::string coding;  // of the texts of a dBase file; empty: UTF-8
    bool readOnly = false;
    bool isGrid = false;
    bool isOurs = false;  // made here: nothing but a missing value keeps a row out of it
    std::string file;  // of tables in files

    void index();  // finds the positions and column names from the fields
};
using SchemaPtr = std::shared_ptr<const TableSchema>;

}

}
