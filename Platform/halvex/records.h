#pragma once
#include <cmath>
#include "com/types.h"

// Plain elements from malloc, or interface pointers and Variants as BaseArray<ComPtr<T>>, BaseArray<Variant>. First buffer 64 bytes;
// a full one grows to max(8, (capacity + 1) * 3 / 2), in integers. Errors: std::bad_alloc (the array stays as it was),
// std::out_of_range "value outside of BaseArray bounds", std::runtime_error "You do not own the buffer!" (would have to grow a wrapped
// one), "Reserved is less than elements" (a wrapped one without room), "Cannot call Remove on empty BaseArray".
template <class T> class BaseArray {  // BaseArray<long> is BaseArray<int32_t>
public:
    BaseArray();  explicit BaseArray(int32_t reserve);
    BaseArray(T* buffer, int32_t count, int32_t capacity);  // wraps; not owned
    int32_t Count() const;  int32_t Capacity() const;  T* Data();  const T* Data() const;
    T& operator[](int32_t index);  const T& operator[](int32_t index) const;  // unchecked
    void Append(const T& element);  void Insert(int32_t index, const T& element);  void Remove(int32_t index);
    void Reserve(int32_t capacity);  void Resize(int32_t count);  void Clear();
    T* begin();  T* end();  const T* begin() const;  const T* end() const;
};

struct WKSPoint {  // 16 bytes; empty: not a number
    double x, y;
    bool IsEmpty() const;  double Distance(const WKSPoint& other) const;  double Angle() const;  // atan2(y, x)
};
struct WKSPointZ { double x, y, z; };  // 24 bytes; fiducials carry their quality code in z
struct WKSEnvelope {  // empty at birth
    double xmin = NAN, ymin = NAN, xmax = NAN, ymax = NAN;
    void Put(double xmin, double ymin, double xmax, double ymax);
    void Intersect(const WKSEnvelope& other);  // disjoint: empty
    bool IsEmpty() const;
};

class Matrix {  // zeros at birth
public:
    Matrix(int32_t rows, int32_t columns);
    double& operator()(int32_t row, int32_t column);  double operator()(int32_t row, int32_t column) const;
    bool Inverse(Matrix& inverse) const;  // false when singular; inverse then untouched
};

enum norvUnits : int32_t {
    norvUnknownUnits = 0, norvInches = 1, norvPoints = 2, norvFeet = 3, norvYards = 4, norvMiles = 5, norvNauticalMiles = 6, norvMillimeters = 7,
    norvCentimeters = 8, norvMeters = 9, norvKilometers = 10, norvDecimalDegrees = 11, norvDecimeters = 12,
    norvIntInches = 13, norvIntFeet = 14, norvIntYards = 15, norvIntMiles = 16, norvIntNauticalMiles = 17,
    norvMetersPerSecond = 100, norvKilometersPerHour = 101, norvKnots = 102, norvFeetPerSecond = 103, norvMilesPerHour = 104,
    norvCelsius = 200, norvFahrenheit = 201, norvKelvin = 202,
    norvAmplitude = 300, norvIntensity = 301, norvAmplitudeDB = 302, norvIntensityDB = 303
};
// Lengths: 1 inch = 0.0254 m, 1 point = 1/72 inch, 1 degree = 111319.49079327357 m. Other units leave the value as it is.
double ConvertUnits(double value, norvUnits from, norvUnits to);

enum norvTimeUnits : int32_t {
    norvTimeUnitsUnknown = 0, norvTimeUnitsMilliseconds, norvTimeUnitsSeconds, norvTimeUnitsMinutes, norvTimeUnitsHours, norvTimeUnitsDays, norvTimeUnitsWeeks,
    norvTimeUnitsMonths, norvTimeUnitsYears, norvTimeUnitsDecades, norvTimeUnitsCenturies, norvTimeUnitsQuarters, norvTimeUnitsDekads, norvTimeUnitsPentads  // 13
};
enum norvTimeStringFormat : int32_t {  // each group from the fraction of a second down to the month; the forms stand with the time object (docs)
    norvTimeSlashedFraction = 0, norvTimeSlashedSecond, norvTimeSlashedMinute, norvTimeSlashedHour, norvTimeSlashedDay, norvTimeSlashedMonth,
    norvTimeDashedFraction = 6, norvTimeDashedSecond, norvTimeDashedMinute, norvTimeDashedHour, norvTimeDashedDay, norvTimeDashedMonth,
    norvTimeCompactFraction = 12, norvTimeCompactSecond, norvTimeCompactMinute, norvTimeCompactHour, norvTimeCompactDay, norvTimeCompactMonth,
    norvTimeYear = 18  // the year alone; also the answer for a text that fits no form
};
