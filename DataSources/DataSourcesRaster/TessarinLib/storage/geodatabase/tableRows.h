// Operations on table rows for the classes of this folder. Failures are thrown.
#pragma once
#include "platform.h"

inline namespace tessarin {

namespace rasterRows {

inline void check(HRESULT result) { if (FAILED(result)) throw ComError(result); }

// Runs code that throws ComError or codes of the storage engine, and returns an HRESULT.
template <class Work> HRESULT statusOf(Work&& work) {
    return guarded([&]() -> HRESULT {
        try { work(); }
        catch (int32_t) { return E_FAIL; }
        return S_OK;
    });
}

template <class... Arguments> ComPtr<IQueryFilter> rowsWhere(const wchar_t* clause, const Arguments&... arguments) {
    ComPtr<IQueryFilter> filter;
    check(HxCreateInstance(CLSID_QueryFilter, filter));
    check(filter->put_WhereClause(BString(String().Format(clause, arguments...))));
    return filter;
}

// All tiles of a band: "G" sorts after the hexadecimal digits of their keys.
inline ComPtr<IQueryFilter> tilesOf(int32_t bandId) {
    return rowsWhere(L"block_key BETWEEN '%08X' AND '%08XG'", uint32_t(bandId), uint32_t(bandId));
}

template <class Work> void forRows(ITable* table, IQueryFilter* filter, Work&& work) {
    ComPtr<ICursor> rows;
    check(table->Search(filter, VARIANT_TRUE, &rows));
    if (!rows) throw ComError(E_FAIL);
    for (;;) {
        ComPtr<IRow> row;
        const HRESULT status = rows->NextRow(&row);
        check(status);
        if (status != S_OK) return;
        work(row.get());
    }
}

inline Variant valueOf(IRowBuffer* row, int32_t position) {
    Variant value;
    check(row->get_Value(position, &value));
    return value;
}

template <class T> T numberOf(IRowBuffer* row, int32_t position) {
    const Variant value = valueOf(row, position);
    return value.vt == VT_NULL ? T() : T(value);
}

// Inserts rows into a table. Nothing stays open after its destruction.
class Inserter {
public:
    explicit Inserter(ITable* table) {
        check(table->Insert(VARIANT_FALSE, &rows));
        check(table->CreateRowBuffer(&buffer));
        if (!rows || !buffer) throw ComError(E_FAIL);
    }
    void put(int32_t position, const Variant& value) { check(buffer->put_Value(position, value)); }
    int64_t insert() {
        Variant id;
        check(rows->InsertRow(buffer.get(), &id));
        return id.vt == VT_I8 ? id.llVal : int32_t(id);
    }
    void insertWithId() {  // with the ID that was set in the row
        const auto preset = query<IPresetIdCursor>(rows);
        if (!preset) throw ComError(E_FAIL);
        check(preset->InsertRowWithId(buffer.get()));
    }
    IRowBuffer* row() const { return buffer.get(); }
private:
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> buffer;
};

}

}
