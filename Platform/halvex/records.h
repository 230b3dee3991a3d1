// Growable arrays, plain structs for points and envelopes, a small matrix, and the codes of units and times.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>
#include "com/types.h"

inline namespace tessarin {

// A double as an integer, truncated toward zero. NaN gives 0, a value out of range the nearest limit: for these a cast is undefined.
template <class Integer> constexpr Integer saturated(double value) {
    constexpr Integer lowest = std::numeric_limits<Integer>::min(), highest = std::numeric_limits<Integer>::max();
    if (value != value) return 0;
    return value <= double(lowest) ? lowest : value >= double(highest) ? highest : Integer(value);
}

// A growable array of plain elements, or of interface pointers and Variants as BaseArray<ComPtr<T>>, BaseArray<Variant>. The first buffer
// has 64 bytes; a full one grows to max(8, (capacity + 1) * 3 / 2) elements (integer division). Errors: std::bad_alloc (the array is
// unchanged), std::out_of_range "value outside of BaseArray bounds", std::runtime_error "You do not own the buffer!" (a wrapped buffer
// would have to grow), "Reserved is less than elements" (a wrapped buffer of capacity 0), "Cannot call Remove on empty BaseArray".
template <class T> class BaseArray {  // BaseArray<long> is BaseArray<int32_t>
public:
    BaseArray() = default;
    explicit BaseArray(int32_t reserve) { Reserve(reserve); }
    BaseArray(T* buffer, int32_t count, int32_t capacity) requires std::is_trivially_copyable_v<T>  // wraps the caller's buffer
        : buffer(buffer), count(count), capacity(capacity), owned(false) {}
    BaseArray(const BaseArray& other) {
        Reserve(other.count);
        for (const T& element : other) Append(element);
    }
    BaseArray(BaseArray&& other) noexcept { Swap(other); }
    BaseArray& operator=(BaseArray other) noexcept { Swap(other); return *this; }
    ~BaseArray() {
        if (!owned) return;
        Clear();
        std::free(static_cast<void*>(buffer));
    }

    int32_t Count() const { return count; }
    int32_t Capacity() const { return capacity; }
    T* Data() { return buffer; }
    const T* Data() const { return buffer; }
    T& operator[](int32_t index) { return buffer[index]; }  // unchecked
    const T& operator[](int32_t index) const { return buffer[index]; }
    T* begin() { return buffer; }
    T* end() { return buffer + count; }
    const T* begin() const { return buffer; }
    const T* end() const { return buffer + count; }

    void Append(const T& element) { Insert(count, element); }
    void Insert(int32_t index, const T& element) {
        if (index < 0 || index > count) throw std::out_of_range("value outside of BaseArray bounds");
        T copy(element);  // element may belong to this array
        if (count == capacity) Grow();
        new (buffer + count) T(std::move(copy));
        ++count;
        std::rotate(buffer + index, buffer + count - 1, buffer + count);
    }
    void Remove(int32_t index) {
        if (count == 0) throw std::runtime_error("Cannot call Remove on empty BaseArray");
        if (index < 0 || index >= count) throw std::out_of_range("value outside of BaseArray bounds");
        std::move(buffer + index + 1, buffer + count, buffer + index);
        std::destroy_at(buffer + --count);
    }
    void Reserve(int32_t newCapacity) {
        if (newCapacity < 0) throw std::out_of_range("value outside of BaseArray bounds");
        if (newCapacity <= capacity) return;
        if (!owned) throw std::runtime_error(capacity == 0 ? "Reserved is less than elements" : "You do not own the buffer!");
        if constexpr (std::is_trivially_copyable_v<T>) {
            void* larger = std::realloc(static_cast<void*>(buffer), size_t(newCapacity) * sizeof(T));
            if (!larger) throw std::bad_alloc();
            buffer = static_cast<T*>(larger);
        } else {
            T* larger = static_cast<T*>(std::malloc(size_t(newCapacity) * sizeof(T)));
            if (!larger) throw std::bad_alloc();
            std::uninitialized_move(begin(), end(), larger);
            std::destroy(begin(), end());
            std::free(static_cast<void*>(buffer));
            buffer = larger;
        }
        capacity = newCapacity;
    }
    void Resize(int32_t newCount) {  // new elements are zero or empty
        if (newCount < 0) throw std::out_of_range("value outside of BaseArray bounds");
        Reserve(newCount);
        if (newCount > count) std::uninitialized_value_construct(buffer + count, buffer + newCount);
        else std::destroy(buffer + newCount, buffer + count);
        count = newCount;
    }
    void Clear() { std::destroy(begin(), end()); count = 0; }  // keeps the buffer
    void Swap(BaseArray& other) noexcept {
        std::swap(buffer, other.buffer);
        std::swap(count, other.count);
        std::swap(capacity, other.capacity);
        std::swap(owned, other.owned);
    }

private:
    void Grow() {
        const int64_t target = capacity == 0 && owned ? std::max<int64_t>(1, 64 / sizeof(T))
                                                      : std::max<int64_t>(8, (int64_t(capacity) + 1) * 3 / 2);
        if (capacity == INT32_MAX) throw std::bad_alloc();
        Reserve(int32_t(std::min<int64_t>(target, INT32_MAX)));
    }

    T* buffer = nullptr;
    int32_t count = 0, capacity = 0;
    bool owned = true;
};

struct WKSPoint {  // 16 bytes; empty if a coordinate is NaN
    double x, y;
    bool IsEmpty() const;  double Distance(const WKSPoint& other) const;  double Angle() const;  // atan2(y, x)
};
struct WKSPointZ { double x, y, z; };  // 24 bytes; fiducials carry their quality code in z
struct WKSEnvelope {  // initially empty
    double xmin = NAN, ymin = NAN, xmax = NAN, ymax = NAN;
    void Put(double xmin, double ymin, double xmax, double ymax);
    void Intersect(const WKSEnvelope& other);  // empty if they are disjoint
    bool IsEmpty() const;
};

class Matrix {  // initially all zeros
public:
    Matrix(int32_t rows, int32_t columns);
    double& operator()(int32_t row, int32_t column);  double operator()(int32_t row, int32_t column) const;
    bool Inverse(Matrix& inverse) const;  // false if singular; `inverse` is then unchanged
private:
    int32_t rows, columns;
    std::vector<double> values;  // row by row
};

enum norvUnits : int32_t {
    norvUnknownUnits = 0,
    norvInches = 1,
    norvPoints = 2,
    norvFeet = 3,
    norvYards = 4,
    norvMiles = 5,
    norvNauticalMiles = 6,
    norvMillimeters = 7,
    norvCentimeters = 8,
    norvMeters = 9,
    norvKilometers = 10,
    norvDecimalDegrees = 11,
    norvDecimeters = 12,
    norvIntInches = 13,
    norvIntFeet = 14,
    norvIntYards = 15,
    norvIntMiles = 16,
    norvIntNauticalMiles = 17,
    norvMetersPerSecond = 100,
    norvKilometersPerHour = 101,
    norvKnots = 102,
    norvFeetPerSecond = 103,
    norvMilesPerHour = 104,
    norvCelsius = 200,
    norvFahrenheit = 201,
    norvKelvin = 202,
    norvAmplitude = 300,
    norvIntensity = 301,
    norvAmplitudeDB = 302,
    norvIntensityDB = 303
};
// Lengths: 1 inch = 0.0254 m, 1 point = 1/72 inch, 1 degree = 111319.49079327357 m. Other units leave the value unchanged.
double ConvertUnits(double value, norvUnits from, norvUnits to);

enum norvTimeUnits : int32_t {
    norvTimeUnitsUnknown = 0,
    norvTimeUnitsMilliseconds,
    norvTimeUnitsSeconds,
    norvTimeUnitsMinutes,
    norvTimeUnitsHours,
    norvTimeUnitsDays,
    norvTimeUnitsWeeks,
    norvTimeUnitsMonths,
    norvTimeUnitsYears,
    norvTimeUnitsDecades,
    norvTimeUnitsCenturies,
    norvTimeUnitsQuarters,
    norvTimeUnitsDekads,
    norvTimeUnitsPentads
};
// Written as "2021/07/04 13:05:06.5", "2021-07-04 13:05:06.5" or "20210704130506.5", up to the component that the name ends with.
enum norvTimeStringFormat : int32_t {
    norvTimeSlashedFraction = 0,
    norvTimeSlashedSecond,
    norvTimeSlashedMinute,
    norvTimeSlashedHour,
    norvTimeSlashedDay,
    norvTimeSlashedMonth,
    norvTimeDashedFraction = 6,
    norvTimeDashedSecond,
    norvTimeDashedMinute,
    norvTimeDashedHour,
    norvTimeDashedDay,
    norvTimeDashedMonth,
    norvTimeCompactFraction = 12,
    norvTimeCompactSecond,
    norvTimeCompactMinute,
    norvTimeCompactHour,
    norvTimeCompactDay,
    norvTimeCompactMonth,
    norvTimeYear = 18  // the year alone
};
}
