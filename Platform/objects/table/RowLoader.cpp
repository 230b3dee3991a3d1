/*
 * Copies rows from one table to another through their cursors, and separately keeps a list that
 * pairs tables with bands. Load matches the fields by name once, then copyRow moves the values of
 * each source row into one shared buffer and inserts it. If the source has a whole-number field
 * named like the target's object id, the rows keep those numbers as their ids. The list holds bare
 * pointers, so entries must be removed before their objects go away.
 */
#include "com/answer.h"
#include "com/factory.h"
#include "objects/table/FieldInfo.h"
#include "objects/table/table.h"

inline namespace tessarin {

namespace tables {
namespace {

class RowLoader final : public ComObject<RowLoader, IRowLoader> {
public:
    HRESULT put_SkipFailedRows(VARIANT_BOOL skip) override { skipsFailedRows = skip; return S_OK; }

    HRESULT Load(ITable* source, ITable* target) override {
        if (!source || !target) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IFields> from, to;
            RETURN_IF_FAILED(source->get_Fields(&from));
            RETURN_IF_FAILED(target->get_Fields(&to));
            const FieldInfos sourceFields = describe(from.get()), targetFields = describe(to.get());
            std::vector<std::pair<int32_t, int32_t>> map;
            int32_t idField = -1;
            for (size_t i = 0; i < targetFields.size(); ++i) {
                const int32_t match = findField(sourceFields, targetFields[i].name);
                if (match < 0) continue;
                const norvFieldType type = sourceFields[match].type;
                // An object id cannot be written like a value, so it stays out of the map. With
                // target fields OID and Name, and source fields Name and OID as an integer, the
                // map is {(0, 1)} and idField is 1. If the source field is itself an object id,
                // idField stays -1 and rows are inserted without a given id.
                if (targetFields[i].type != norvFieldObjectId) map.emplace_back(match, int32_t(i));
                else if (type == norvFieldInteger || type == norvFieldSmallInteger) idField = match;
            }
            ComPtr<ICursor> rows, inserts;
            ComPtr<IRowBuffer> buffer;
            // Reusing one row object is enough, because a row is copied completely before the next
            // is read.
            RETURN_IF_FAILED(source->Search(nullptr, VARIANT_TRUE, &rows));
            RETURN_IF_FAILED(target->Insert(VARIANT_TRUE, &inserts));
            RETURN_IF_FAILED(target->CreateRowBuffer(&buffer));
            ComPtr<IRow> row;
            HRESULT status;
            while ((status = rows->NextRow(&row)) == S_OK) {
                const HRESULT result = copyRow(row.get(), buffer.get(), map, idField, inserts.get());
                // By default a row that cannot be copied is passed over without a report. A
                // failure of NextRow itself ends the loop and is returned in either mode.
                if (FAILED(result) && !skipsFailedRows) return result;
            }
            return FAILED(status) ? status : S_OK;
        });
    }

private:
    static HRESULT copyRow(IRow* row, IRowBuffer* buffer, const std::vector<std::pair<int32_t, int32_t>>& map, int32_t idField,
                           ICursor* inserts) {
        for (const auto& [from, to] : map) {
            Variant value;
            RETURN_IF_FAILED(row->get_Value(from, value.Out()));
            // The buffer still holds the previous row. Mapped fields are written even when empty,
            // so no old value is carried over, also after a row that failed halfway.
            RETURN_IF_FAILED(buffer->put_Value(to, value));
        }
        if (idField < 0) return inserts->InsertRow(buffer, nullptr);
        Variant id;
        RETURN_IF_FAILED(row->get_Value(idField, id.Out()));
        // A row whose id is null or not a whole number is still inserted, only without a given id.
        if (!id.IsInteger()) return inserts->InsertRow(buffer, nullptr);
        // A 64-bit id is taken directly, since 5000000000, for example, does not fit in an
        // int32_t.
        query<IRowObjectId>(buffer)->put_OID(id.vt == VT_I8 ? id.llVal : int32_t(id));
        return query<IPresetIdCursor>(inserts)->InsertRowWithId(buffer);
    }
    bool skipsFailedRows = true;
};
const RegisterClass<RowLoader> registerLoader{CLSID_RowLoader, L"RowLoader"};

class AttributeTableRegistry final : public ComObject<AttributeTableRegistry, IAttributeTableRegistry> {
public:
    HRESULT Register(ITable* table, IGeoDataset* band) override {
        if (!table || !band) return E_INVALIDARG;
        // Removing the old entry first keeps at most one band per table; registering again
        // replaces it.
        return guarded([&] { Unregister(table); entries.emplace_back(table, band); return S_OK; });
    }
    HRESULT Unregister(ITable* table) override {
        const size_t oldCount = entries.size();
        // Tables are compared by pointer, so the same ITable pointer must be given as at
        // registration.
        std::erase_if(entries, [&](const auto& entry) { return entry.first == table; });
        return entries.size() < oldCount ? S_OK : S_FALSE;
    }
private:
    std::vector<std::pair<ITable*, IGeoDataset*>> entries;  // no references: both live longer than their dataset's registry
};
const RegisterClass<AttributeTableRegistry> registerRegistry{CLSID_AttributeTableRegistry, L"AttributeTableRegistry"};

}
}

}
