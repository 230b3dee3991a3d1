// Marks a function that runs over many pixels: it also exists for wider vector units, and the processor decides at load which one serves.
// The results are the same. What it calls in its loop must be inlined.
#pragma once

#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define PIXEL_LOOP __attribute__((target_clones("arch=x86-64-v4", "avx2", "default")))
#else
#define PIXEL_LOOP
#endif
#define PIXEL_INLINE inline __attribute__((always_inline))
