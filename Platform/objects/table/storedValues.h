#pragma once
#include "objects/table/table.h"

inline namespace tessarin {

// Row buffers take a value as another row stores it: tables are copied without making a variant of each.
struct IStoredValues : IUnknown {
    static constexpr GUID iid = "{58FC3087-AF36-4424-A23C-8AFD79E02645}"_guid;
    virtual HRESULT TakeValue(int32_t index, IRowBuffer* row, int32_t from) = 0;  // S_FALSE: nothing taken, put_Value is needed
};

}
