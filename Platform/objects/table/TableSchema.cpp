/*
 * Derives the quoted column names and the positions of special fields from a schema's field list,
 * starting afresh on each call.
 */
#include "objects/table/TableSchema.h"
#include "halvex/text.h"
#include "objects/table/SqlText.h"

inline namespace tessarin {

namespace tables {

void TableSchema::index() {
    columns.clear();
    objectId = shape = raster = blockKey = -1;
    for (size_t i = 0; i < fields.size(); ++i) {
        const auto position = int32_t(i);
        columns.push_back(quotedName(fields[i].name.ToUtf8()));
        // The tests for < 0 keep the first match: with such fields at 0 and 3, objectId stays 0.
        if (fields[i].type == norvFieldObjectId && objectId < 0) objectId = position;
        if (fields[i].type == norvFieldGeometry && shape < 0) shape = position;
        if (fields[i].type == norvFieldRaster && raster < 0) raster = position;
        if (CompareNoCase(fields[i].name, L"block_key") == 0) blockKey = position;
    }
}

}

}
