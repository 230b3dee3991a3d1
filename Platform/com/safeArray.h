// The inside of a SAFEARRAY, for the code that copies, compares and stores whole ones. Everybody else uses the functions of variant.h.
#pragma once
#include <vector>
#include "com/variant.h"

inline namespace tessarin {

struct SAFEARRAY {
    VARTYPE type;
    size_t elementSize, count;
    std::vector<SAFEARRAYBOUND> bounds;
    void* data;
    void* block = nullptr;  // what calloc gave; null for borrowed data
};

size_t VariantValueSize(VARTYPE type);  // bytes of a value or an element; 0 for types that hold none
bool HasOwnElements(VARTYPE type);  // texts, objects and values, which are copied and freed one by one

}
