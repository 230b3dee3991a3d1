// The internals of a SAFEARRAY, for code that copies, compares and stores whole arrays. All other code uses the functions of variant.h.
#pragma once
#include <vector>
#include "com/variant.h"

inline namespace tessarin {

struct SAFEARRAY {
    VARTYPE type;
    size_t elementSize, count;
    std::vector<SAFEARRAYBOUND> bounds;
    void* data;
    void* block = nullptr;  // allocated with calloc; null for borrowed data
};

size_t VariantValueSize(VARTYPE type);  // size of a value or an element in bytes; 0 for types without a value
bool HasOwningElements(VARTYPE type);  // strings, objects and VARIANTs, which are copied and freed one by one

}
