#pragma once
#include "objects/table/TableObject.h"
struct sqlite3;

inline namespace tessarin {

namespace tables {

// Rows to be inserted together. SQLite reads them from the table "norv_batch(?1)", whose parameter is a pointer to the batch; its columns
// are "c0", "c1", ... in the order of the fields.
struct RowBatch {
    static constexpr size_t maxRows = 256, maxColumns = 100;
    static constexpr const char* pointerType = "RowBatch";
    std::vector<Cells> rows;  // only the first `count` are valid; the others are kept to reuse their memory
    size_t count = 0;

    void add(const RowData& row) {
        if (count == rows.size()) rows.emplace_back();
        rows[count++] = row.cells;
    }
};
void registerRowBatches(sqlite3* connection);

}

}
