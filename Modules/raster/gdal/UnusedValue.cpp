/*
 * Finds an integer value that no valid pixel uses, and writes a given value into the missing
 * pixels. Both tasks go through eachPart, which reads a band part by part together with its
 * validity, and writes a part back if the visitor asks for it. The search counts how often values
 * occur: in one pass for 8 and 16 bits, in up to two for 32 bits, where a counter for each value
 * would need 34 GB.
 */
#include "Modules/raster/gdal/UnusedValue.h"
#include <algorithm>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <vector>

inline namespace tessarin {

namespace {

// Calls visit(pixels, valid) for one part after the other, and stores its pixels if that returns true; valid contains 0 for missing ones.
// No part lies in two blocks: to read those together, GDAL would first write all dirty ones.
template <class T, class Visit> bool eachPart(const MaskedBand& maskedBand, GDALDataType type, Visit&& visit) {
    GDALRasterBand* const band = maskedBand.pixels;
    int width = 0, height = 0;
    band->GetBlockSize(&width, &height);
    height = std::min(height, 256);  // a whole image may be one block
    std::vector<T> pixels;
    std::vector<uint8_t> valid;
    for (int y = 0; y < band->GetYSize(); y += height)
        for (int x = 0; x < band->GetXSize(); x += width) {
            // Parts at the right and lower edges are cut: with blocks of 256, a band 600 pixels
            // wide ends with a part of 88 columns.
            const int columns = std::min(width, band->GetXSize() - x), rows = std::min(height, band->GetYSize() - y);
            const auto transfer = [&](GDALRWFlag mode, GDALRasterBand* rasterBand, void* values, GDALDataType dataType) {
                return rasterBand->RasterIO(mode, x, y, columns, rows, values, columns, rows, dataType, 0, 0, nullptr) == CE_None;
            };
            pixels.resize(size_t(columns) * size_t(rows));
            valid.resize(pixels.size());
            if (maskedBand.present) valid = maskedBand.present->Get({x, y, columns, rows});
            else if (!transfer(GF_Read, band->GetMaskBand(), valid.data(), GDT_Byte)) return false;
            if (!transfer(GF_Read, band, pixels.data(), type)) return false;
            if (visit(pixels, valid) && !transfer(GF_Write, band, pixels.data(), type)) return false;
        }
    return true;
}

// The values in order from the preferred one on. Those of 32 bits are counted by their upper half first.
template <class T> std::optional<double> find(const std::vector<MaskedBand>& bands, GDALDataType type) {
    using Index = std::make_unsigned_t<T>;
    constexpr bool isLarge = sizeof(T) == 4;
    constexpr T preferred = std::is_signed_v<T> ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
    // Maps the preferred value to 0 and the others to their distance from it: in 8 bits unsigned,
    // 255 becomes 0 and 254 becomes 1; in 16 bits signed, -32768 becomes 0.
    const auto indexOf = [](T value) {
        return std::is_signed_v<T> ? Index(Index(value) - Index(preferred)) : Index(Index(preferred) - Index(value));
    };
    const auto valueAt = [](Index index) {
        return double(T(std::is_signed_v<T> ? Index(Index(preferred) + index) : Index(Index(preferred) - index)));
    };
    std::vector<uint64_t> counts(size_t(1) << (sizeof(T) == 1 ? 8 : 16));
    const auto count = [&](auto&& add) {
        return std::all_of(bands.begin(), bands.end(), [&](const MaskedBand& band) {
            return eachPart<T>(band, type, [&](const std::vector<T>& pixels, const std::vector<uint8_t>& valid) {
                for (size_t i = 0; i < pixels.size(); ++i)
                    if (valid[i]) add(indexOf(pixels[i]));
                return false;
            });
        });
    };
    if (!count([&](Index index) { ++counts[isLarge ? index >> 16 * isLarge : index]; })) return {};
    // The first of equally rare entries wins, so they are taken in the order of preference.
    const auto rarest = std::min_element(counts.begin(), counts.end());
    const auto part = Index(rarest - counts.begin());
    // An upper half that does not occur gives its first value: with part 1 in 32 bits unsigned,
    // 4294967295 - 65536 = 4294901759.
    if (*rarest == 0) return valueAt(isLarge ? Index(part << 16 * isLarge) : part);
    if (!isLarge) return {};
    // The second pass counts the lower halves within the rarest part. If fewer than 65536 valid
    // pixels lie there, one of its 65536 values must be unused.
    std::fill(counts.begin(), counts.end(), 0);
    if (!count([&](Index index) { if (index >> 16 * isLarge == part) ++counts[index & 0xFFFF]; })) return {};
    const auto unused = std::find(counts.begin(), counts.end(), 0u);
    return unused == counts.end() ? std::nullopt
                                  : std::optional(valueAt(Index(Index(part << 16 * isLarge) | Index(unused - counts.begin()))));
}

}

// `bands` must not be empty: the first one decides the type for all. A failed read also gives no
// value.
std::optional<double> findUnusedValue(const std::vector<MaskedBand>& bands) {
    switch (bands.front().pixels->GetRasterDataType()) {
    case GDT_Byte: return find<uint8_t>(bands, GDT_Byte);
    case GDT_UInt16: return find<uint16_t>(bands, GDT_UInt16);
    case GDT_Int16: return find<int16_t>(bands, GDT_Int16);
    case GDT_UInt32: return find<uint32_t>(bands, GDT_UInt32);
    case GDT_Int32: return find<int32_t>(bands, GDT_Int32);
    default: return {};
    }
}

bool storeMissingAs(double value, const MaskedBand& band) {
    // A double holds each integer of up to 32 bits exactly, so valid pixels of the types above
    // keep their values when they are written back along with the missing ones.
    return eachPart<double>(band, GDT_Float64, [&](std::vector<double>& pixels, const std::vector<uint8_t>& valid) {
        bool isAny = false;
        for (size_t i = 0; i < pixels.size(); ++i)
            if (!valid[i]) pixels[i] = value, isAny = true;
        return isAny;
    });
}

}
