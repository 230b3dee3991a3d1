#pragma once
#include <string>
#include <vector>
#include "objects/table/FieldInfo.h"
struct sqlite3_stmt;
struct sqlite3_value;

inline namespace tessarin {

namespace tables {

// One value of one row in its stored form: moments, shapes and rasters are texts and bytes here.
struct Cell {
    enum Kind : uint8_t { Absent, Null, Integer, Real, Text, Blob };  // Absent: left out by the query
    Kind kind = Null;
    bool changed = false;
    union { int64_t integer = 0; double real; };
    std::string bytes;
    ComPtr<IUnknown> stream;  // a blob as the caller gave it; read when the row is written

    void setNull() { kind = Null; stream.reset(); }
    void setInteger(int64_t value) { kind = Integer; integer = value; stream.reset(); }
    void setReal(double value) { kind = Real; real = value; stream.reset(); }
};
using Cells = std::vector<Cell>;

struct TableSchema;

bool haveSameCells(const FieldInfo& a, const FieldInfo& b);  // those of one can be stored in the other as they are
// TABLE_E_VALUE_REFUSED when the field cannot take the value; the cell is then as it was.
HRESULT toCell(const VARIANT& value, const FieldInfo& field, const TableSchema& schema, Cell& cell);
HRESULT toVariant(const Cell& cell, const FieldInfo& field, VARIANT* value);

void readCell(sqlite3_stmt* statement, int column, Cell& cell);
// the cell must stay as it is until the statement ran; answers SQLite's code
int bindCell(sqlite3_stmt* statement, int parameter, const Cell& cell);
size_t bytesOf(const Cell& cell);  // of texts and blobs; 0 for a stream that is not in memory

}

}
