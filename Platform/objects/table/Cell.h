#pragma once
#include <string>
#include <vector>
#include "objects/table/FieldInfo.h"
struct sqlite3_stmt;
struct sqlite3_value;

inline namespace tessarin {

namespace tables {

// One value of one row in its stored form: timestamps are strings, shapes and rasters are bytes.
struct Cell {
    enum Kind : uint8_t { Absent, Null, Integer, Real, Text, Blob };  // Absent: not selected by the query
    Kind kind = Null;
    bool changed = false;
    union { int64_t integer = 0; double real; };
    std::string bytes;
    ComPtr<IUnknown> stream;  // a blob as passed by the caller; read when the row is written

    void setNull() { kind = Null; stream.reset(); }
    void setInteger(int64_t value) { kind = Integer; integer = value; stream.reset(); }
    void setReal(double value) { kind = Real; real = value; stream.reset(); }
};
using Cells = std::vector<Cell>;

struct TableSchema;

bool haveSameCells(const FieldInfo& a, const FieldInfo& b);  // whether a cell of field a can be stored in field b unchanged
// TABLE_E_VALUE_REFUSED if the field cannot store the value; the cell is then unchanged.
HRESULT toCell(const VARIANT& value, const FieldInfo& field, const TableSchema& schema, Cell& cell);
HRESULT toVariant(const Cell& cell, const FieldInfo& field, VARIANT* value);

void readCell(sqlite3_stmt* statement, int column, Cell& cell);
// returns the SQLite result code; the cell must not change until the statement has run
int bindCell(sqlite3_stmt* statement, int parameter, const Cell& cell);
size_t bytesOf(const Cell& cell);  // the size of a string or blob; 0 for a stream that is not in memory

}

}
