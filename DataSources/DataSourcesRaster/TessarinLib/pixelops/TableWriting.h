// Functions shared by the writers of value attribute tables.
#pragma once
#include "platform.h"

inline namespace tessarin {

// For tables that store counts as 32-bit integers: disables the check of counts until the end of the scope.
class CountWidthScope {
public:
    explicit CountWidthScope(ITable* table) : counts(query<ITableCountWidth>(table)) {
        if (!counts) return;
        counts->get_CheckCounts(&saved);
        counts->put_CheckCounts(VARIANT_FALSE);
    }
    ~CountWidthScope() { if (counts) counts->put_CheckCounts(saved); }
    CountWidthScope(const CountWidthScope&) = delete;
    CountWidthScope& operator=(const CountWidthScope&) = delete;
    explicit operator bool() const { return bool(counts); }

private:
    ComPtr<ITableCountWidth> counts;
    VARIANT_BOOL saved = VARIANT_FALSE;
};

// Inserts rows in load-only mode. Leaving this mode writes the buffered rows, and fails if they cannot be stored.
template <class Work> HRESULT loadRows(ITable* table, const Work& insert) {
    const auto mode = query<ITableLoadMode>(table);
    if (mode) mode->put_LoadOnlyMode(VARIANT_TRUE);
    const HRESULT insertStatus = guarded(insert);
    const HRESULT storeStatus = mode ? mode->put_LoadOnlyMode(VARIANT_FALSE) : S_OK;
    return FAILED(insertStatus) ? insertStatus : storeStatus;
}

inline constexpr double largestCount = 2147483647;
inline constexpr HRESULT TABLE_E_COUNT = HRESULT(0x8004802A);  // a count needs more than 32 bits
inline constexpr int32_t rowsPerReport = 65536;

template <class Fields> int32_t findField(Fields* fields, const wchar_t* name) {  // ITable, IFields or ICursor; -1 when absent
    int32_t index = -1;
    return fields->FindField(const_cast<BSTR>(name), &index) < 0 ? -1 : index;
}

// Databases to which "Value" and "Count" are reserved words append "_".
template <class Fields> int32_t findValueField(Fields* fields) {
    const int32_t index = findField(fields, L"Value");
    return index < 0 ? findField(fields, L"Value_") : index;
}
template <class Fields> int32_t findCountField(Fields* fields) {
    const int32_t index = findField(fields, L"Count");
    return index < 0 ? findField(fields, L"Count_") : index;
}

ComPtr<IField> makeField(const wchar_t* name, norvFieldType type);  // precision and scale 0

// The value of an empty field: null in databases, 0 and "" in files. VT_NULL for types that have no such value.
Variant missingValue(norvWorkspaceType workspace, norvFieldType type);

void deleteTable(ComPtr<ITable>& table);

}
