// Compares and replaces pixels 512 bits at a time if the processor has AVX-512; otherwise these functions do nothing. They return the
// number of pixels that they processed, from the first one on: a multiple of eight, from which plain loops continue.
#pragma once
#include <cstddef>
#include <cstdint>
#include "frame/api.h"

inline namespace tessarin {

namespace WidePixels {

extern TESSARIN_API bool isUsed;  // if set to false, plain loops process all pixels, as on older processors

// Pixels that equal noData or other, or are NaN, become invalid; every invalid pixel is set to noData. mask null: all were valid.
template <class T> size_t mask(uint8_t* mask, T* pixels, size_t count, T noData, T other);

// Sets the bits of the pixels that equal the value, or if isEqual is false, of those that do not.
template <class T> size_t mark(uint8_t* mask, const T* pixels, size_t count, T value, bool isEqual);

}

}
