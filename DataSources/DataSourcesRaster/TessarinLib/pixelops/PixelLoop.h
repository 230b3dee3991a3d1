// Marks a function that iterates over many pixels: it is also compiled for wider vector units, and the version for the processor is
// selected at load time. The results are the same. Functions called in its loop must be inlined.
#pragma once

#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define PIXEL_LOOP __attribute__((target_clones("arch=x86-64-v4", "avx2", "default")))
#else
#define PIXEL_LOOP
#endif
#define PIXEL_INLINE inline __attribute__((always_inline))
