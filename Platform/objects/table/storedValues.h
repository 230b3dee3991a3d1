#pragma once
#include "objects/table/table.h"

inline namespace tessarin {

// Row buffers copy values of other rows in their stored form, so that tables are copied without a VARIANT for each value.
struct IStoredValues : IUnknown {
    static constexpr GUID iid = "{58FC3087-AF36-4424-A23C-8AFD79E02645}"_guid;
    virtual HRESULT TakeValue(int32_t index, IRowBuffer* row, int32_t from) = 0;  // S_FALSE: not copied, use put_Value
};

}
