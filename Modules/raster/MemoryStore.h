// Pixels in memory, with one mask per band.
#pragma once
#include <cstdlib>
#include <memory>
#include <shared_mutex>
#include <vector>
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

struct BandSampling { rstResamplingTypes method = rstResampleNearest; Variant noData; };  // of a band's pyramid levels

class MemoryStore final : public PixelStore {
public:
    // Initially, all pixels are invalid. Pixels that were never written take no memory. E_OUTOFMEMORY if the allocation fails.
    HRESULT Create(int32_t width, int32_t height, int32_t bands, rstPixelType type);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    StorageBlock Block() const override { return {1, 1}; }
    int32_t FindLevel(int32_t level) const override;

    HRESULT BuildLevels(int32_t count, std::span<const BandSampling> samplings);  // one for each band; 0 levels: deletes them
    int32_t LevelCount() const;

private:
    struct Free { void operator()(uint8_t* memory) const { std::free(memory); } };
    struct Plane { std::unique_ptr<uint8_t[], Free> pixels, mask; };
    struct Level { int32_t width = 0, height = 0; std::vector<Plane> bands; };
    HRESULT makeLevel(int32_t width, int32_t height, size_t bands, Level& level) const;
    PixelPlane view(const Level& level, size_t band) const;

    mutable std::shared_mutex mutex;
    std::vector<Level> levels;
    rstPixelType type = rstPixelUnknown;
};

}
