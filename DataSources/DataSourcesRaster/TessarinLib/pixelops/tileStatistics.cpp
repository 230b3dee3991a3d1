#include "pixelops/tileStatistics.h"
#include <cmath>
#include <limits>
#include "frame/RasterRegistry.h"
#include "pixelops/noData.h"

inline namespace tessarin {

namespace {

constexpr double largest = std::numeric_limits<double>::max();
constexpr int32_t binCount = 256;

struct Bins {
    double scale, offset;
    explicit Bins(const StatDescriptor& descriptor)
        : scale(binCount / (descriptor.maximum - descriptor.minimum)), offset(-scale * descriptor.minimum) {}
    int32_t of(double value) const {
        const double position = value * scale + offset;
        return position > 0 ? position < binCount - 1 ? int32_t(position) : binCount - 1 : 0;  // NaN if all values are equal: bin 0
    }
};

bool isNoData(const StatDescriptor& descriptor, double value) {
    return std::isnan(value) || (descriptor.hasNoData && value == descriptor.noData);
}

void readNoData(IRasterProps* properties, rstPixelType type, StatDescriptor& descriptor) {
    descriptor.hasNoData = 0;
    descriptor.noData = -largest;
    Variant value, element, number;
    if (properties->get_NoDataValue(value.Out()) < 0 || value.IsEmpty()) return;
    descriptor.hasNoData = 1;
    if (GetNoDataElement(value, 0, element) < 0 || VariantChangeTypeEx(&number, &element, LOCALE_USER_DEFAULT, 0, VT_R8) < 0) return;
    descriptor.noData = number.dblVal;
    if (float rounded = 0; type == rstPixelF32 && NoDataAs(number, type, &rounded)) descriptor.noData = rounded;  // as the pixels store it
}

template <class T, class Visit> void forEachPixel(const PixelPlane& plane, int32_t width, int32_t height, Visit visit) {
    for (int32_t row = 0; row < height; ++row) {
        const T* pixels = plane.as<T>() + size_t(row) * plane.width;
        for (int32_t column = 0; column < width; ++column) visit(pixels[column]);
    }
}

// False if the pass can end early: it only lists values, and there are too many.
template <class T> bool addTile(StatDescriptor& descriptor, const PixelPlane& plane, int32_t width, int32_t height) {
    const bool needsMoments = descriptor.mode == statCalcStatistics || descriptor.mode == statCalcStatisticsAndValues;
    bool tooMany = false;
    if (descriptor.collector && (descriptor.mode == statCalcValues || descriptor.mode == statCalcStatisticsAndValues))
        forEachPixel<T>(plane, width, height, [&](T pixel) {
            int32_t distinct = 0;
            if (tooMany || std::isnan(double(pixel))) return;
            descriptor.collector->Add(pixel, 1, &distinct);
            tooMany = distinct > descriptor.maxTableRange;
        });

    // Copies, which the loops can keep in registers.
    const double noData = descriptor.hasNoData ? descriptor.noData : std::numeric_limits<double>::quiet_NaN();  // equal to no value
    double minimum = descriptor.minimum, maximum = descriptor.maximum, sum = 0, squares = 0;
    int64_t validCount = 0;
    if (descriptor.mode == statCalcHistogram)
        forEachPixel<T>(plane, width, height, [&, bins = Bins(descriptor), histogram = descriptor.histogram](T pixel) {
            const double value = pixel;
            if (std::isnan(value) || value == noData) return;
            ++validCount;
            ++histogram[bins.of(value)];
        });
    else
        forEachPixel<T>(plane, width, height, [&](T pixel) {
            const double value = pixel;
            if (std::isnan(value) || value == noData) return;
            ++validCount;
            minimum = std::min(minimum, value);
            maximum = std::max(maximum, value);
            sum += value;
            squares += value * value;
        });
    descriptor.pixelCount += double(validCount);
    if (needsMoments) {
        descriptor.minimum = minimum;
        descriptor.maximum = maximum;
        descriptor.sum += sum;
        descriptor.sumOfSquares += squares;
    }
    if (!tooMany) return true;
    if (descriptor.mode == statCalcValues) return false;
    descriptor.mode = statCalcStatistics;
    descriptor.distinctCount = -1;
    return true;
}

void finishMoments(StatDescriptor& descriptor) {
    const double count = descriptor.pixelCount,
                 variance = (descriptor.sumOfSquares - descriptor.sum * descriptor.sum / count) / (count - 1);
    descriptor.mean = descriptor.sum / count;
    descriptor.standardDeviation = std::sqrt(variance < 0 ? 0 : variance);  // below 0 by rounding only
    descriptor.statsDone = 1;
}

void resetMoments(StatDescriptor& descriptor) {
    descriptor.minimum = largest;
    descriptor.maximum = -largest;
    descriptor.sum = descriptor.sumOfSquares = 0;
}

void addMoments(StatDescriptor& descriptor, const StatValueCount& entry) {
    descriptor.minimum = std::min(descriptor.minimum, entry.value);
    descriptor.maximum = std::max(descriptor.maximum, entry.value);
    descriptor.sum += entry.value * entry.count;
    descriptor.sumOfSquares += entry.value * entry.value * entry.count;
}

void finishTable(StatDescriptor& descriptor) {  // histogram and moments from the distinct values
    descriptor.histogram = new double[binCount]();
    const Bins bins(descriptor);
    for (int32_t i = 0; i < descriptor.distinctCount; ++i)
        descriptor.histogram[bins.of(descriptor.distinctTable[i].value)] += descriptor.distinctTable[i].count;
    finishMoments(descriptor);
}

void finishCollected(StatDescriptor& descriptor) {
    int32_t count = 0;
    if (descriptor.collector) descriptor.collector->get_Count(&count);
    if (count > descriptor.maxTableRange) return void(descriptor.distinctCount = -1);
    descriptor.distinctTable = new StatValueCount[std::max(count, 1)];
    descriptor.distinctCount = 0;
    resetMoments(descriptor);
    descriptor.pixelCount = 0;
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        StatValueCount entry{};
        if (descriptor.collector->get_Value(i, value.Out()) < 0 || descriptor.collector->GetValueCount(i, &entry.count) < 0) continue;
        entry.value = double(value);
        if (isNoData(descriptor, entry.value)) continue;
        descriptor.distinctTable[descriptor.distinctCount++] = entry;
        descriptor.pixelCount += entry.count;
        addMoments(descriptor, entry);
    }
    finishTable(descriptor);
}

struct ValueSpan { int32_t size, low; };

ValueSpan spanOf(const StatDescriptor& descriptor) {  // of pixels up to 16 bits
    const bool isSigned = descriptor.pixelType == rstPixelS8 || descriptor.pixelType == rstPixelS16;
    const int32_t size = descriptor.pixelType <= rstPixelS8 ? 256 : 65536;
    return {size, isSigned ? -size / 2 : 0};
}

void finishCounts(StatDescriptor& descriptor) {
    const auto [size, low] = spanOf(descriptor);
    const bool isByte = size == 256;
    const auto entryOf = [&, mask = size - 1](int32_t value) {
        return StatValueCount{double(value), descriptor.valueCounts[value & mask]};
    };
    const auto isValid = [&](const StatValueCount& entry) { return entry.count != 0 && !isNoData(descriptor, entry.value); };
    resetMoments(descriptor);
    descriptor.distinctCount = 0;
    descriptor.byteHistogram = new double[binCount]();
    for (int32_t value = low; value < low + size; ++value) {
        const StatValueCount entry = entryOf(value);
        if (!isValid(entry)) continue;
        ++descriptor.distinctCount;
        addMoments(descriptor, entry);
        descriptor.byteHistogram[isByte ? value & 0xFF : (value - low) >> 8] += entry.count;
    }
    descriptor.distinctTable = new StatValueCount[std::max(descriptor.distinctCount, 1)];
    StatValueCount* next = descriptor.distinctTable;
    for (int32_t value = low; value < low + size; ++value)
        if (const StatValueCount entry = entryOf(value); isValid(entry)) *next++ = entry;
    finishTable(descriptor);
    if (descriptor.distinctCount <= descriptor.maxTableRange) return;
    delete[] descriptor.distinctTable;
    descriptor.distinctTable = nullptr;
    descriptor.distinctCount = -1;
}

template <class T> void countTile(StatDescriptor& descriptor, const PixelPlane& plane, int32_t width, int32_t height) {
    forEachPixel<T>(plane, width, height, [counts = descriptor.valueCounts](T bits) { ++counts[bits]; });
}

}

int32_t StatCalcInit(IRasterBand* band, StatDescriptor& descriptor, int32_t mode) {
    const auto properties = query<IRasterProps>(band);
    const auto pixels = query<IRawPixels>(band);
    if (!properties || !pixels) return 0;
    rstPixelType type = rstPixelUnknown;
    properties->get_PixelType(&type);
    readNoData(properties.get(), type, descriptor);
    if (type >= rstPixelU1 && type <= rstPixelU4) type = rstPixelU8;
    descriptor.pixelType = type;
    descriptor.pixelCount = 0;
    descriptor.mode = mode;
    if (type >= rstPixelU8 && type <= rstPixelS16) {
        descriptor.mode = statCalcCounts;
        descriptor.valueCounts = new double[type <= rstPixelS8 ? 256 : 65536]();
    } else if (mode == statCalcValues && !descriptor.statsDone) descriptor.mode = statCalcStatisticsAndValues;
    else if (mode == statCalcCounts) descriptor.mode = statCalcStatistics;  // there is no table for wider pixels
    if (descriptor.mode == statCalcHistogram) descriptor.histogram = new double[binCount]();
    if (descriptor.mode == statCalcStatistics || descriptor.mode == statCalcStatisticsAndValues) resetMoments(descriptor);

    descriptor.band = band;
    properties->get_Width(&descriptor.width);
    properties->get_Height(&descriptor.height);
    if (descriptor.width < 1 || descriptor.height < 1) return 0;
    const int32_t across = std::min((descriptor.width - 1) / 256 + 1, 4), down = std::min((descriptor.height - 1) / 256 + 1, 4 / across);
    descriptor.tileWidth = 256 * across;
    descriptor.tileHeight = 256 * down;
    descriptor.tileColumns = (descriptor.width - 1) / descriptor.tileWidth + 1;
    descriptor.tileRows = (descriptor.height - 1) / descriptor.tileHeight + 1;
    descriptor.tileColumn = descriptor.tileRow = 0;
    descriptor.block = nullptr;
    ComPtr<IPnt> size;
    if (HxCreateInstance(CLSID_Pnt, size) < 0 || size->PutCoords(descriptor.tileWidth, descriptor.tileHeight) < 0
        || pixels->CreatePixelBlock(size.get(), &descriptor.block) < 0)
        return 0;
    descriptor.maxTableRange = std::max(RasterRegistry(L"Raster\\Preferences").GetStringAsLong(L"grid.max_table_range", 65536), 0);
    return descriptor.tileRows * descriptor.tileColumns;
}

int32_t StatCalcNextTile(StatDescriptor& descriptor) {
    if (descriptor.mode == statCalcFinish || !descriptor.block) { StatCalcFinish(descriptor); return 0; }
    const auto pixels = query<IRawPixels>(descriptor.band);
    const int32_t x = descriptor.tileWidth * descriptor.tileColumn, y = descriptor.tileHeight * descriptor.tileRow;
    ComPtr<IPnt> topLeft;
    const bool isRead = pixels && HxCreateInstance(CLSID_Pnt, topLeft) >= 0 && topLeft->PutCoords(x, y) >= 0
                        && pixels->Read(topLeft.get(), descriptor.block) >= 0;
    const PixelPlane plane = isRead ? planeOf(descriptor.block, 0) : PixelPlane();
    if (plane && plane.values == 1) {
        const int32_t width = std::min({descriptor.tileWidth, descriptor.width - x, plane.width}),
                      height = std::min({descriptor.tileHeight, descriptor.height - y, plane.height});
        bool needsMore = true;
        if (descriptor.mode == statCalcCounts) {
            const auto [size, low] = spanOf(descriptor);
            const bool hasEntry = descriptor.hasNoData && descriptor.noData == std::floor(descriptor.noData) && descriptor.noData >= low
                                  && descriptor.noData < low + size;
            const double* noDataCount = hasEntry ? &descriptor.valueCounts[int32_t(descriptor.noData) & (size - 1)] : nullptr;
            const double oldCount = noDataCount ? *noDataCount : 0;
            if (size == 256) countTile<uint8_t>(descriptor, plane, width, height);
            else countTile<uint16_t>(descriptor, plane, width, height);
            descriptor.pixelCount += double(width) * height - (noDataCount ? *noDataCount - oldCount : 0);
        } else visitElementType(plane.type, [&](auto zero) { needsMore = addTile<decltype(zero)>(descriptor, plane, width, height); });
        if (!needsMore) { StatCalcFinish(descriptor); return 0; }
    }
    if (++descriptor.tileColumn == descriptor.tileColumns) descriptor.tileColumn = 0, ++descriptor.tileRow;
    if (descriptor.tileRow < descriptor.tileRows) return 1;
    StatCalcFinish(descriptor); return 0;
}

void StatCalcFinish(StatDescriptor& descriptor) {
    switch (descriptor.mode) {
    case statCalcFinish:
        descriptor.pixelCount = descriptor.sum = descriptor.sumOfSquares = 0;
        for (int32_t i = 0; i < descriptor.distinctCount; ++i) {
            const auto [value, count] = descriptor.distinctTable[i];
            descriptor.pixelCount += count;
            descriptor.sum += value * count;
            descriptor.sumOfSquares += value * value * count;
        }
        finishTable(descriptor);
        break;
    case statCalcStatistics: finishMoments(descriptor); break;
    case statCalcStatisticsAndValues: case statCalcValues: descriptor.mode = statCalcValues; finishCollected(descriptor); break;
    case statCalcCounts: finishCounts(descriptor); break;
    default: break;
    }
    descriptor.band = nullptr;
    if (descriptor.block) descriptor.block->Release();
    descriptor.block = nullptr;
}

}
