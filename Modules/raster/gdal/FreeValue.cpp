#include "Modules/raster/gdal/FreeValue.h"
#include <algorithm>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <vector>

inline namespace tessarin {

namespace {

// Calls visit(pixels, valid, count) for one row after the other; valid holds 0 for missing ones.
template <class T, class Visit> bool eachRow(const MaskedBand& masked, GDALDataType type, Visit&& visit) {
    GDALRasterBand* band = masked.pixels;
    const int width = band->GetXSize();
    std::vector<T> pixels(static_cast<size_t>(width));
    std::vector<uint8_t> valid(pixels.size());
    GDALRasterBand* mask = masked.missing ? masked.missing : band->GetMaskBand();
    for (int row = 0; row < band->GetYSize(); ++row) {
        if (band->RasterIO(GF_Read, 0, row, width, 1, pixels.data(), width, 1, type, 0, 0, nullptr) != CE_None) return false;
        if (mask->RasterIO(GF_Read, 0, row, width, 1, valid.data(), width, 1, GDT_Byte, 0, 0, nullptr) != CE_None) return false;
        if (masked.missing)
            for (uint8_t& flag : valid) flag = !flag;
        if (!visit(row, pixels, valid)) return false;
    }
    return true;
}

// The values in order from the preferred one on. Those of 32 bits are counted by their upper half first.
template <class T> std::optional<double> find(const std::vector<MaskedBand>& bands, GDALDataType type) {
    using Index = std::make_unsigned_t<T>;
    constexpr bool large = sizeof(T) == 4;
    constexpr T preferred = std::is_signed_v<T> ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
    const auto indexOf = [](T value) {
        return std::is_signed_v<T> ? Index(Index(value) - Index(preferred)) : Index(Index(preferred) - Index(value));
    };
    const auto valueAt = [](Index index) {
        return double(T(std::is_signed_v<T> ? Index(Index(preferred) + index) : Index(Index(preferred) - index)));
    };
    std::vector<uint64_t> counts(size_t(1) << (sizeof(T) == 1 ? 8 : 16));
    const auto count = [&](auto&& use) {
        return std::all_of(bands.begin(), bands.end(), [&](const MaskedBand& band) {
            return eachRow<T>(band, type, [&](int, const std::vector<T>& pixels, const std::vector<uint8_t>& valid) {
                for (size_t i = 0; i < pixels.size(); ++i)
                    if (valid[i]) use(indexOf(pixels[i]));
                return true;
            });
        });
    };
    if (!count([&](Index index) { ++counts[large ? index >> 16 * large : index]; })) return {};
    const auto least = std::min_element(counts.begin(), counts.end());
    const auto part = Index(least - counts.begin());
    if (*least == 0) return valueAt(large ? Index(part << 16 * large) : part);
    if (!large) return {};
    std::fill(counts.begin(), counts.end(), 0);
    if (!count([&](Index index) { if (index >> 16 * large == part) ++counts[index & 0xFFFF]; })) return {};
    const auto unused = std::find(counts.begin(), counts.end(), 0u);
    return unused == counts.end() ? std::nullopt
                                  : std::optional(valueAt(Index(Index(part << 16 * large) | Index(unused - counts.begin()))));
}

}

std::optional<double> findFreeValue(const std::vector<MaskedBand>& bands) {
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
    return eachRow<double>(band, GDT_Float64, [&](int row, std::vector<double>& pixels, const std::vector<uint8_t>& valid) {
        if (std::find(valid.begin(), valid.end(), 0) == valid.end()) return true;
        for (size_t i = 0; i < pixels.size(); ++i)
            if (!valid[i]) pixels[i] = value;
        const int width = int(pixels.size());
        return band.pixels->RasterIO(GF_Write, 0, row, width, 1, pixels.data(), width, 1, GDT_Float64, 0, 0, nullptr) == CE_None;
    });
}

}
