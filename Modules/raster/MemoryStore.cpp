/*
 * Holds pixels and validity bits in planes, one pair per band and level, with level 0 at full
 * resolution. Create allocates level 0, Write changes it, and BuildLevels derives the others, each
 * from the one before. Writing does not update the derived levels, so BuildLevels has to be called
 * again afterwards. Readers share the mutex, while the functions that change pixels or levels hold
 * it alone.
 */
#include "Modules/raster/MemoryStore.h"
#include <algorithm>
#include <cstring>
#include <mutex>
#include "Modules/raster/Resampling.h"
#include "pixelops/MaskBits.h"
#include "pixelops/noData.h"
#include "raster/BitMask.h"

inline namespace tessarin {

namespace {

// Copies a window of pixels and mask bits between two planes of one type.
void copyWindow(const PixelPlane& from, int32_t fromX, int32_t fromY, const PixelPlane& to, int32_t toX, int32_t toY, int32_t width,
                int32_t height) {
    // A pixel can consist of several values, so offsets count whole pixels: with 3 values of 1
    // byte, column 2 starts at byte 6.
    const size_t pixelSize = size_t(bytesPerPixel(from.type)) * size_t(from.values);
    for (int32_t row = 0; row < height; ++row)
        std::memcpy(to.as<uint8_t>() + (size_t(toY + row) * size_t(to.width) + size_t(toX)) * pixelSize,
                    from.as<uint8_t>() + (size_t(fromY + row) * size_t(from.width) + size_t(fromX)) * pixelSize, size_t(width) * pixelSize);
    // The target needs a mask. A source without one counts as fully valid, so its window is marked
    // valid there.
    BitMask target(to.width, to.height, to.mask, false);
    if (from.mask) target.Copy(BitMask(from.width, from.height, from.mask, false), toX, toY, fromX, fromY, width, height);
    else target.SetValid(toX, toY, width, height);
}

// Fills a pyramid level from the valid pixels of the finer one.
void fillLevel(PixelPlane finer, const BandSampling& sampling, const PixelPlane& level) {
    std::vector<uint8_t> mask(finer.mask, finer.mask + finer.maskBytes());  // a copy: NoData pixels become valid when the value changes
    finer.mask = mask.data();
    // Other methods mix several pixels, so NoData must be taken out of the mask first. The nearest
    // one picks a single pixel and mixes nothing.
    if (finer.values == 1 && sampling.method != rstResampleNearest)
        visitElementType(finer.type, [&](auto value) {
            const bool hasValue = NoDataAs(sampling.noData, finer.type, &value);
            const auto* const pixels = finer.as<decltype(value)>();
            // The second comparison is true for NaN alone, so NaN pixels are left out even if the
            // band has no NoData value.
            for (size_t i = 0; i < finer.count(); ++i)
                if ((hasValue && pixels[i] == value) || pixels[i] != pixels[i]) finer.setValid(i, false);
        });
    if (MaskBits::isFull(finer.mask, 0, finer.count())) finer.mask = nullptr;  // interpolates much faster

    // Halving 4 columns puts the first centre at 0.5 * 2 = 1, right between columns 0 and 1. The
    // small shift makes it fall into column 0, and the next one, at 3, into column 2.
    constexpr double tie = 2 * samplingShift;  // between two pixels, the first one is the nearest, as in files
    // Not exactly 2 when the finer side is odd.
    const double cellWidth = double(finer.width) / level.width, cellHeight = double(finer.height) / level.height;
    std::vector<double> xs(size_t(level.width)), ys(xs.size());
    for (size_t i = 0; i < xs.size(); ++i) xs[i] = (double(i) + 0.5) * cellWidth - tie;
    for (int32_t row = 0; row < level.height; ++row) {
        std::fill(ys.begin(), ys.end(), (row + 0.5) * cellHeight - tie);
        samplePixels(finer, sampling.method, {xs.data(), ys.data(), level.width, cellWidth, cellHeight}, level, size_t(row) * xs.size());
    }
}

}

HRESULT MemoryStore::makeLevel(int32_t width, int32_t height, size_t bands, Level& level) const {
    level = {width, height, std::vector<Plane>(bands)};
    const size_t pixels = size_t(width) * size_t(height);
    for (Plane& plane : level.bands) {
        plane.pixels.reset(static_cast<uint8_t*>(std::calloc(pixels, size_t(bytesPerPixel(type)))));
        // The added byte covers the remainder and keeps the size above zero: 12 pixels take 2
        // bytes. Zeroed bits mean invalid.
        plane.mask.reset(static_cast<uint8_t*>(std::calloc(pixels / 8 + 1, 1)));
        if (!plane.pixels || !plane.mask) return E_OUTOFMEMORY;
    }
    return S_OK;
}

HRESULT MemoryStore::Create(int32_t width, int32_t height, int32_t bands, rstPixelType pixelType) {
    std::unique_lock lock(mutex);
    // Set before makeLevel, which takes the pixel size from it. If the allocation fails, the store
    // stays without levels and Read answers E_PENDING.
    type = pixelType;
    levels.clear();
    Level level;
    RETURN_IF_FAILED(makeLevel(width, height, size_t(bands), level));
    levels.push_back(std::move(level));
    return S_OK;
}

PixelPlane MemoryStore::view(const Level& level, size_t band) const {
    return {level.bands[band].pixels.get(),
            level.bands[band].mask.get(),
            level.width,
            level.height,
            elementType(type),
            valuesPerPixel(type)};
}

HRESULT MemoryStore::Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    std::shared_lock lock(mutex);
    // A negative level becomes a huge unsigned number, so this one comparison refuses it too.
    if (size_t(window.level) >= levels.size()) return E_PENDING;
    const Level& level = levels[size_t(window.level)];
    for (const BandPlane& band : bands)
        copyWindow(view(level, size_t(band.band)), window.x, window.y, band.plane, x, y, window.width, window.height);
    return S_OK;
}

HRESULT MemoryStore::Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    std::unique_lock lock(mutex);
    if (window.level != 0 || levels.empty()) return E_INVALIDARG;
    for (const BandPlane& band : bands)
        copyWindow(band.plane, x, y, view(levels[0], size_t(band.band)), window.x, window.y, window.width, window.height);
    return S_OK;
}

int32_t MemoryStore::LevelCount() const {
    std::shared_lock lock(mutex);
    return levels.empty() ? 0 : int32_t(levels.size()) - 1;
}

// Falls back to the coarsest level there is: asked for 5 with 3 built, it returns 3.
int32_t MemoryStore::FindLevel(int32_t level) const { return std::min(level, LevelCount()); }

// Holds the mutex throughout, so nothing in here may call LevelCount or FindLevel, which lock it
// themselves.
HRESULT MemoryStore::BuildLevels(int32_t count, std::span<const BandSampling> samplings) {
    std::unique_lock lock(mutex);
    if (levels.empty()) return E_PENDING;
    // Keeps the full resolution and drops the old levels; with a count of 0 that is all that
    // happens.
    levels.resize(1);
    for (int32_t l = 1; l <= count; ++l) {
        // Refers into the vector, so it must not be used after the push_back below, which may move
        // the elements.
        const Level& finer = levels.back();
        Level level;
        RETURN_IF_FAILED(makeLevel(levelSize(finer.width, 1), levelSize(finer.height, 1), finer.bands.size(), level));
        for (size_t band = 0; band < level.bands.size(); ++band) fillLevel(view(finer, band), samplings[band], view(level, band));
        levels.push_back(std::move(level));
    }
    return S_OK;
}

}
