// Pixels compared and replaced 512 bits at a time, where the processor has AVX-512; elsewhere these functions do nothing. They answer how
// many pixels they dealt with, from the first one on: a multiple of eight, for plain loops to go on from.
#pragma once
#include <cstddef>
#include <cstdint>
#include "frame/api.h"

inline namespace tessarin {

namespace WidePixels {

extern TESSARIN_API bool isUsed;  // put to false, plain loops do everything, as on older processors

// Pixels that equal noData or other, or are no number, become invalid; every invalid pixel becomes noData. A null mask: all were valid.
template <class T> size_t mask(uint8_t* mask, T* pixels, size_t count, T noData, T other);

// Sets the bits of the pixels that equal the value, or of those that do not.
template <class T> size_t mark(uint8_t* mask, const T* pixels, size_t count, T value, bool isEqual);

}

}
