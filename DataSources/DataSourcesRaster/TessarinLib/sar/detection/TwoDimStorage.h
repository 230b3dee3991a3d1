#pragma once
#include <iostream>
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Allocator of zeros, which take neither time nor memory until they are accessed. Vectors that use it must not grow within their capacity.
template <class T> struct ZeroedMemory {
    using value_type = T;
    ZeroedMemory() = default;
    template <class Other> ZeroedMemory(const ZeroedMemory<Other>&) {}
    T* allocate(size_t count) {
        if (void* memory = std::calloc(count, sizeof(T))) return static_cast<T*>(memory);
        throw std::bad_alloc();
    }
    void deallocate(T* memory, size_t) { std::free(memory); }
    template <class Element> void construct(Element*) {}
    template <class Element, class... Arguments> void construct(Element* target, Arguments&&... arguments) {
        ::new (target) Element(std::forward<Arguments>(arguments)...);
    }
    bool operator==(const ZeroedMemory&) const = default;
};

// A channel, a mask or labels of a scene. i runs along range and varies fastest, j along azimuth. The size of an array never changes: only
// arrays of the same size can be assigned to it. Indexes are 32-bit numbers, so the constructor throws std::length_error for larger scenes.
template <class T> struct TwoDimStorage {
    int32_t ni, nj;
    using Elements = std::vector<T, ZeroedMemory<T>>;
    Elements data;

    TwoDimStorage(int32_t ni, int32_t nj, T value)
        : ni(ni), nj(nj), data(value == T() ? Elements(checkedSize(ni, nj)) : Elements(checkedSize(ni, nj), value)) {}
    TwoDimStorage(const TwoDimStorage&) = default;
    TwoDimStorage& operator=(const TwoDimStorage& other) {
        if (ni != other.ni || nj != other.nj) throw std::runtime_error("Cannot use copy operator between TwoD arrays of different sizes!");
        data = other.data;
        return *this;
    }

    int32_t ij2l(int32_t i, int32_t j) const { return i + j * ni; }
    T& operator[](uint64_t position) { return data[position]; }
    const T& operator[](uint64_t position) const { return data[position]; }
    T& operator()(int32_t i, int32_t j) { return data[ij2l(i, j)]; }
    const T& operator()(int32_t i, int32_t j) const { return data[ij2l(i, j)]; }
    T& getVal(int32_t i, int32_t j) { return (*this)(i, j); }
    const T& getVal(int32_t i, int32_t j) const { return (*this)(i, j); }
    uint64_t size() const { return data.size(); }
    void reset(T value) { data.assign(checkedSize(ni, nj), value); }
    void clear() { data = Elements(data.size()); }  // to zeros; faster than reset if few elements are accessed afterwards
    template <class Other> bool sameSize(const TwoDimStorage<Other>& other) const { return ni == other.ni && nj == other.nj; }

    TwoDimStorage getTile(int32_t i0, int32_t j0, int32_t width, int32_t height) const {  // the part inside the array; may be empty
        const auto [i, iEnd] = clipped(i0, width, ni);
        const auto [j, jEnd] = clipped(j0, height, nj);
        TwoDimStorage tile(iEnd - i, jEnd - j, T());
        for (int32_t row = j; row < jEnd && i < iEnd; ++row) std::copy_n(&(*this)(i, row), tile.ni, &tile(0, row - j));
        return tile;
    }

    int32_t count(T value) const { return int32_t(std::count(data.begin(), data.end(), value)); }
    int32_t count(T lo, T hi) const { return int32_t(std::count_if(data.begin(), data.end(), within(lo, hi))); }
    std::pair<int32_t, int32_t> count2(T a, T b) const { return {count(a), a == b ? 0 : count(b)}; }
    bool have(T value) const { return std::find(data.begin(), data.end(), value) != data.end(); }
    bool have(T lo, T hi) const { return std::any_of(data.begin(), data.end(), within(lo, hi)); }

    // i1 and j1 are exclusive. Returns the number of elements set.
    int32_t fillValuesInBox(int32_t i0, int32_t i1, int32_t j0, int32_t j1, T value, bool verbose) {
        int32_t filled = 0;
        for (int32_t j = std::max(j0, 0); j < std::min(j1, nj); ++j)
            for (int32_t i = std::max(i0, 0); i < std::min(i1, ni); ++i, ++filled) (*this)(i, j) = value;
        if (verbose)
            std::cerr << "filled " << filled << " values with " << value << " in box [" << i0 << ", " << i1 << "]x[" << j0 << ", " << j1
                      << "]\n";
        return filled;
    }

    std::vector<T> getMaskedValues(const TwoDimStorage<int32_t>& mask, int32_t maskValue) const {
        std::vector<T> values;
        for (size_t k = 0; k < data.size(); ++k)
            if (mask.data[k] == maskValue) values.push_back(data[k]);
        return values;
    }

private:
    static size_t checkedSize(int64_t ni, int64_t nj) {
        if (ni < 0 || nj < 0 || ni * nj > std::numeric_limits<int32_t>::max())
            throw std::length_error("A scene of this size cannot be searched.");
        return size_t(ni * nj);
    }
    static std::pair<int32_t, int32_t> clipped(int64_t start, int64_t length, int64_t end) {
        const int64_t first = std::clamp<int64_t>(start, 0, end);
        return {int32_t(first), int32_t(std::clamp(start + length, first, end))};
    }
    static auto within(T lo, T hi) { return [=](T value) { return lo <= value && value <= hi; }; }
};

using TwoDimCharArray = TwoDimStorage<signed char>;  // plain char is unsigned on some processors
using TwoDimIntArray = TwoDimStorage<int32_t>;
using TwoDimDoubleArray = TwoDimStorage<double>;

}

}
