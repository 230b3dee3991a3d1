/*
 * Updates validity masks of one bit per pixel with AVX-512 instructions. The two public functions
 * decide at run time whether to enter a vector loop; otherwise they return 0, and the caller's
 * plain loop takes over from the returned position. Both loops use the same helpers, which keep
 * the pixels reversed within groups of eight, so that comparison results combine directly with
 * mask bytes. For other compilers or platforms, functions that return 0 take their place.
 */
#include "pixelops/WidePixels.h"
#include <cstring>
#include <type_traits>
#include <utility>
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)
#include <immintrin.h>

// Only functions with this attribute are compiled for AVX-512, so they must not run before
// `available` has been checked.
#define WIDE __attribute__((target("avx512f,avx512bw,avx512dq,avx512vl")))
#define WIDE_INLINE WIDE inline __attribute__((always_inline))
#endif

inline namespace tessarin {

bool WidePixels::isUsed = true;

#ifdef WIDE

namespace {

// All four extensions are tested because WIDE lets the compiler use any of them anywhere in such a
// function.
const bool available = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512dq")
                       && __builtin_cpu_supports("avx512vl");

template <class T> inline constexpr size_t lanes = 64 / sizeof(T);
template <class T> using Vector [[gnu::vector_size(64)]] = T;
// One bit per lane: 64 bits for 8-bit pixels, 8 bits for double. Its size is also the number of
// mask bytes that one vector covers.
template <class T> using Bits = std::conditional_t<sizeof(T) == 1, uint64_t, std::conditional_t<sizeof(T) == 2, uint32_t,
                                std::conditional_t<sizeof(T) == 4, uint16_t, uint8_t>>>;

template <class T> WIDE_INLINE Vector<T> repeat(T value) {
    Vector<T> vector;
    for (size_t lane = 0; lane < lanes<T>; ++lane) vector[lane] = value;
    return vector;
}
// A comparison returns one bit per pixel. With the pixels in reverse order within each group of eight, these bits are the bytes of a mask.
template <class T, size_t... lane> WIDE_INLINE Vector<T> reverseInEights(Vector<T> pixels, std::index_sequence<lane...>) {
    // lane ^ 7 exchanges 0 with 7, 1 with 6, 8 with 15. The first pixel thus gives bit 7 of the
    // first mask byte. Doing it twice restores the order, which store relies on.
    return __builtin_shufflevector(pixels, pixels, lane ^ 7 ...);
}
template <class T> WIDE_INLINE Vector<T> load(const T* pixels) {
    Vector<T> vector;
    // memcpy allows pixels at any alignment.
    std::memcpy(&vector, pixels, sizeof vector);
    return reverseInEights<T>(vector, std::make_index_sequence<lanes<T>>());
}
template <class T> WIDE_INLINE void store(T* pixels, Vector<T> vector) {
    vector = reverseInEights<T>(vector, std::make_index_sequence<lanes<T>>());
    std::memcpy(pixels, &vector, sizeof vector);
}

template <class T> WIDE_INLINE Bits<T> equal(Vector<T> pixels, Vector<T> value) {
    // The ordered comparison is false for NaN, even against NaN.
    if constexpr (std::is_same_v<T, float>) return _mm512_cmp_ps_mask(__m512(pixels), __m512(value), _CMP_EQ_OQ);
    else if constexpr (std::is_same_v<T, double>) return _mm512_cmp_pd_mask(__m512d(pixels), __m512d(value), _CMP_EQ_OQ);
    else if constexpr (sizeof(T) == 1) return _mm512_cmpeq_epi8_mask(__m512i(pixels), __m512i(value));
    else if constexpr (sizeof(T) == 2) return _mm512_cmpeq_epi16_mask(__m512i(pixels), __m512i(value));
    else return _mm512_cmpeq_epi32_mask(__m512i(pixels), __m512i(value));
}

template <class T> WIDE_INLINE Vector<T> replace(Vector<T> pixels, Bits<T> where, Vector<T> value) {
    if constexpr (sizeof(T) == 1) return Vector<T>(_mm512_mask_mov_epi8(__m512i(pixels), where, __m512i(value)));
    else if constexpr (sizeof(T) == 2) return Vector<T>(_mm512_mask_mov_epi16(__m512i(pixels), where, __m512i(value)));
    else if constexpr (sizeof(T) == 4) return Vector<T>(_mm512_mask_mov_epi32(__m512i(pixels), where, __m512i(value)));
    else return Vector<T>(_mm512_mask_mov_epi64(__m512i(pixels), where, __m512i(value)));
}

template <class T> WIDE size_t maskAll(uint8_t* mask, T* pixels, size_t count, T noData, T other) {
    const Vector<T> value = repeat(noData), otherValue = repeat(other);
    const bool hasOther = std::memcmp(&noData, &other, sizeof(T)) != 0;
    size_t start = 0;
    // Only full vectors are processed: of 100 pixels of 8 bits, 64 are done and 64 is returned. As
    // start is a multiple of eight, start / 8 is an exact byte position.
    for (; start + lanes<T> <= count; start += lanes<T>) {
        Bits<T> valid = Bits<T>(~Bits<T>(0));
        if (mask) std::memcpy(&valid, mask + start / 8, sizeof valid);
        const Vector<T> vector = load(pixels + start);
        // For types narrower than int, ~ yields an int; the cast drops the extra bits.
        valid &= Bits<T>(~equal<T>(vector, value));
        if (hasOther) valid &= Bits<T>(~equal<T>(vector, otherValue));
        if constexpr (std::is_floating_point_v<T>) valid &= equal<T>(vector, vector);  // NaN does not equal itself
        if (mask) std::memcpy(mask + start / 8, &valid, sizeof valid);
        // This also overwrites pixels that the mask had already marked as invalid.
        store<T>(pixels + start, replace<T>(vector, Bits<T>(~valid), value));
    }
    return start;
}

// Bits are only added, so marks from earlier calls stay. With isEqual false, NaN pixels are marked
// too, because they equal nothing.
template <class T> WIDE size_t markAll(uint8_t* mask, const T* pixels, size_t count, T value, bool isEqual) {
    const Vector<T> values = repeat(value);
    size_t start = 0;
    for (; start + lanes<T> <= count; start += lanes<T>) {
        Bits<T> bits;
        std::memcpy(&bits, mask + start / 8, sizeof bits);
        const Bits<T> found = equal<T>(load(pixels + start), values);
        bits |= isEqual ? found : Bits<T>(~found);
        std::memcpy(mask + start / 8, &bits, sizeof bits);
    }
    return start;
}

}

template <class T> size_t WidePixels::mask(uint8_t* mask, T* pixels, size_t count, T noData, T other) {
    return available && isUsed ? maskAll(mask, pixels, count, noData, other) : 0;
}
template <class T> size_t WidePixels::mark(uint8_t* mask, const T* pixels, size_t count, T value, bool isEqual) {
    return available && isUsed ? markAll(mask, pixels, count, value, isEqual) : 0;
}

#else

template <class T> size_t WidePixels::mask(uint8_t*, T*, size_t, T, T) { return 0; }
template <class T> size_t WidePixels::mark(uint8_t*, const T*, size_t, T, bool) { return 0; }

#endif

// The template bodies are visible only here, so a pixel type that is not listed fails to link.
#define INSTANTIATE(T) \
    template size_t WidePixels::mask(uint8_t*, T*, size_t, T, T); \
    template size_t WidePixels::mark(uint8_t*, const T*, size_t, T, bool);
INSTANTIATE(uint8_t)
INSTANTIATE(int8_t)
INSTANTIATE(uint16_t)
INSTANTIATE(int16_t)
INSTANTIATE(uint32_t)
INSTANTIATE(int32_t)
INSTANTIATE(float)
INSTANTIATE(double)

}
