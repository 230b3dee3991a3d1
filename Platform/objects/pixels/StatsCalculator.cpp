/*
 * Counts the pixels of a raster, a band or a single block into result objects. The Compute methods
 * build a list of targets, count splits it into groups that fit into memory, and countTogether
 * walks the pixels once, or twice if a tally asks for it. Blocks may arrive on several threads: a
 * worker writes only to its own tally and moments, which endPass joins when the walk is over.
 * Results are handed over with take after all counting has succeeded.
 */
#include <algorithm>
#include <cmath>
#include <span>
#include "objects/geometry/geometry.h"
#include "objects/pixels/PixelWalk.h"
#include "objects/pixels/StatsHistogram.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/property/arrays.h"
#include "objects/raster/band.h"
#include "objects/raster/bandCollection.h"
#include "objects/raster/raster.h"
#include "yorb/workers.h"

inline namespace tessarin {

namespace {

// The skips are whole numbers, rounded up; scale is the unrounded number of band pixels for one
// pixel of the raster.
struct Sampling { int32_t skipX = 1, skipY = 1; double scale = 1; };

// The sampling density at which the raster shows the pixels of one of its bands.
Sampling samplingOf(IRaster* raster, int32_t index) {
    // Returned unchanged if a size or the band cannot be had: the pixels then count as complete.
    Sampling result;
    const auto rasterProps = query<IRasterProps>(raster);
    const auto bands = query<IRasterBandCollection>(raster);
    ComPtr<IRasterBand> band;
    if (!rasterProps || !bands || bands->Item(index, &band) != S_OK) return result;
    const auto bandProps = query<IRasterProps>(band);
    int32_t columns = 0, rows = 0, nativeColumns = 0, nativeRows = 0;
    if (!bandProps || rasterProps->get_Width(&columns) < 0 || rasterProps->get_Height(&rows) < 0 || bandProps->get_Width(&nativeColumns) < 0
        || bandProps->get_Height(&nativeRows) < 0 || columns < 1 || rows < 1 || nativeColumns < 1 || nativeRows < 1)
        return result;

    // They stay 1 if an extent is missing or empty, as if the raster showed the whole band.
    double shareX = 1, shareY = 1;   // fractions of the band's width and height that the raster covers
    bool isPart = false;
    ComPtr<IEnvelope> area, nativeArea;
    rasterProps->get_Extent(&area);
    bandProps->get_Extent(&nativeArea);
    if (area && nativeArea) {
        ComPtr<ISpatialReference> reference;
        // The two extents can be compared only in the same spatial reference, so that of the
        // raster is projected to the band's.
        if (nativeArea->get_SpatialReference(&reference) >= 0 && reference) area->Project(reference.get());
        WKSEnvelope box, nativeBox;
        if (area->QueryWKSEnvelope(&box) >= 0 && nativeArea->QueryWKSEnvelope(&nativeBox) >= 0) {
            const double width = nativeBox.xmax - nativeBox.xmin, height = nativeBox.ymax - nativeBox.ymin;
            // Edges may differ by up to half a cell of the band before the raster counts as a
            // part, which absorbs rounding and small shifts from projecting.
            const double halfCellX = width / nativeColumns / 2, halfCellY = height / nativeRows / 2;
            if (width > 0 && height > 0 && box.xmax > box.xmin && box.ymax > box.ymin) {
                shareX = (box.xmax - box.xmin) / width;
                shareY = (box.ymax - box.ymin) / height;
                isPart = box.xmin > nativeBox.xmin + halfCellX || box.xmax < nativeBox.xmax - halfCellX
                         || box.ymin > nativeBox.ymin + halfCellY || box.ymax < nativeBox.ymax - halfCellY;
            }
        }
    }
    // A raster of 2500 columns over a whole band of 10000 has 4 band pixels in each of its own;
    // over half the band it has 2. A raster finer than its band would give less than 1 and is held
    // at 1.
    const double pixelsX = std::max(1.0, nativeColumns * shareX / columns), pixelsY = std::max(1.0, nativeRows * shareY / rows);
    // The small tolerance keeps 4.0005 at 4 instead of 5, while 4.2 becomes 5. A part of a band
    // gets at least 2, even at full density, so its factors differ from the 1 and 1 of a complete
    // count. The limit comes before the conversion because a double too large for int32_t has no
    // defined result.
    const auto factor = [&](double pixels) { return std::max(isPart ? 2 : 1, int32_t(std::min(std::ceil(pixels - 1e-3), 2147483647.0))); };
    result.skipX = factor(pixelsX);
    result.skipY = factor(pixelsY);
    // A density that differs from 1 only by rounding is taken as exactly 1, so that counts are not
    // scaled by it.
    result.scale = pixelsX * pixelsY < 1 + 2e-3 ? 1 : pixelsX * pixelsY;
    return result;
}

// A result object with the planes that are counted into it; there may be several.
struct Target {
    // Holds the reference that keeps `result`, a plain pointer to the same object, valid.
    ComPtr<IStatsHistogram> object;
    StatsHistogram* result = nullptr;
    std::vector<int32_t> planes;
    std::vector<PixelTally> tallies = {};   // one per worker, until counting is complete
    // The number with each entry is the index of its block, by which endPass restores the order.
    std::vector<std::vector<std::pair<int64_t, PixelMoments>>> moments = {};   // of each block, by worker
    PixelSummary summary = {};

    void begin(rstPixelType type, const std::vector<double>& ignored, int32_t workers) {
        tallies.assign(workers, PixelTally(type, ignored));
        moments.assign(workers, {});
    }
    // True if the same pixels are needed a second time. Results do not depend on which worker counted what.
    bool endPass() {
        std::vector<std::pair<int64_t, PixelMoments>> blocks;
        for (size_t worker = 0; worker < tallies.size(); ++worker) {
            blocks.insert(blocks.end(), moments[worker].begin(), moments[worker].end());
            if (worker > 0) tallies[0].merge(tallies[worker]);
            moments[worker].clear();
        }
        // Sums of floating-point numbers depend on their order. Adding the blocks by index gives
        // the same digits however the threads shared them out.
        std::sort(blocks.begin(), blocks.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
        for (const auto& block : blocks) tallies[0].addMoments(block.second);
        if (tallies[0].needsSecondPass()) {
            // The other workers need the joined state of the first pass too, as any of them may
            // get any block in the second.
            std::fill(tallies.begin() + 1, tallies.end(), tallies[0]);
            return true;
        }
        summary = tallies[0].summary();
        // Empty tallies mark the target as finished: a second pass made for other targets skips
        // it.
        tallies.clear();
        return false;
    }
};

// One entry of the list for each plane from `first` on.
HRESULT targetsOf(IArray* results, int32_t first, std::vector<Target>& targets) {
    int32_t count = 0;
    RETURN_IF_FAILED(results->get_Count(&count));
    if (count < 1) return E_INVALIDARG;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        RETURN_IF_FAILED(results->get_Element(i, &element));
        const auto object = query<IStatsHistogram>(element);
        // Results are filled through the class itself, so another implementation of the interface
        // is refused.
        StatsHistogram* result = dynamic_cast<StatsHistogram*>(object.get());
        if (!result) return E_INVALIDARG;
        // An object listed more than once becomes one target with several planes: for the list A,
        // B, A and `first` 0, A counts planes 0 and 2 and B counts plane 1.
        auto entry = std::find_if(targets.begin(), targets.end(), [&](const Target& target) { return target.result == result; });
        if (entry == targets.end()) entry = targets.insert(targets.end(), Target{object, result, {}});
        entry->planes.push_back(first + i);
    }
    return S_OK;
}

// Each call of Walk passes all blocks of the pixels to the given function, on the given number of workers.
template <class Walk>
HRESULT countTogether(std::span<Target> targets, rstPixelType type, const std::vector<double>& ignored, int32_t workers, Walk&& walk) {
    for (Target& target : targets) target.begin(type, ignored, workers);
    bool isFirstPass = true;
    // May run on several threads at once. The targets themselves are only read here; what is
    // written belongs to position.worker.
    const BlockVisitor add = [&](IPixelBlock* block, const BlockPosition& position) -> HRESULT {
        for (Target& target : targets) {
            if (target.tallies.empty()) continue;
            PixelTally& tally = target.tallies[position.worker];
            for (const int32_t index : target.planes) {
                const PixelPlane plane = planeOf(block, index);
                // The tallies were set up for one pixel type, so a plane that is missing or of
                // another type ends the walk.
                if (!plane || plane.type != type) return E_INVALIDARG;
                tally.add(plane);
            }
            // Taken after every block, so that the moments do not run on from one block to the
            // next. The second pass sees the same pixels and must not add them again.
            if (isFirstPass) target.moments[position.worker].emplace_back(position.index, tally.takeMoments());
        }
        return S_OK;
    };
    RETURN_IF_FAILED(walk(workers, add));
    bool needsSecondPass = false;
    // The operator does not short-circuit, which matters: endPass has to run for every target,
    // also after one has asked for a second pass.
    for (Target& target : targets) needsSecondPass |= target.endPass();
    if (!needsSecondPass) return S_OK;
    // Changed only between the walks, while no worker is reading it.
    isFirstPass = false;
    RETURN_IF_FAILED(walk(workers, add));
    for (Target& target : targets)
        if (!target.tallies.empty()) target.endPass();
    return S_OK;
}

// A 16-bit band takes half a megabyte or more for each worker, and files may have thousands of bands: fewer workers are then used, and the
// pixels are read several times.
template <class Walk>
HRESULT count(std::span<Target> targets, rstPixelType type, const std::vector<double>& ignored, int32_t workers, Walk&& walk) {
    if (valuesPerPixel(type) != 1 || !PixelTally::isCountable(type)) return E_NOTIMPL;
    // With 8 workers, 100 targets of 16 bits use all 8, as 1024 / 100 is 10; 300 targets get 3.
    // 3000 targets are split into groups of 1024, 1024 and 952, with one worker and at least one
    // walk over the pixels for each group.
    const size_t maxTallies = type == rstPixelU16 || type == rstPixelS16 ? 1024 : 65536;  // tallies at a time
    for (; !targets.empty(); targets = targets.subspan(std::min(maxTallies, targets.size()))) {
        const auto group = targets.first(std::min(maxTallies, targets.size()));
        const auto workerCount = int32_t(std::clamp<size_t>(maxTallies / group.size(), 1, size_t(workers)));
        RETURN_IF_FAILED(countTogether(group, type, ignored, workerCount, walk));
    }
    return S_OK;
}

class StatsCalculator final : public ComObject<StatsCalculator, IRasterStatsCalculator, IRasterBandStatsCalculator,
                                               IRasterBandsStatsCalculator, IRasterBandsStatsCalculator2, IRasterCalcStatsHistogramImpl> {
public:
    HRESULT Compute(IRaster* raster, int32_t band, IStatsHistogram* result) override {
        StatsHistogram* statsHistogram = dynamic_cast<StatsHistogram*>(result);
        if (!raster || !statsHistogram || band < 0) return E_INVALIDARG;
        return guarded([&] {
            std::vector<Target> targets;
            targets.push_back({result, statsHistogram, {band}});
            return computeRaster(raster, targets);
        });
    }
    HRESULT Compute(IRaster* raster, IArray* results) override {
        if (!raster || !results) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            std::vector<Target> targets;
            RETURN_IF_FAILED(targetsOf(results, 0, targets));
            return computeRaster(raster, targets);
        });
    }
    // The third argument is not used. A band is read at its native size and has a single plane,
    // hence plane 0 and the factors 1, 1 and 1 at the end.
    HRESULT Compute(IRasterBand* band, VARIANT ignoredValues, int32_t, IStatsHistogram* result) override {
        StatsHistogram* statsHistogram = dynamic_cast<StatsHistogram*>(result);
        if (!band || !statsHistogram) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            std::vector<double> ignored;
            // A copy of the caller's value, used twice: as numbers for counting, and in its given
            // form for the result.
            const Variant values = ownedValue(ignoredValues);
            if (!values.IsEmpty() && !numbersOf(values, ignored)) return E_INVALIDARG;
            std::vector<Target> targets;
            targets.push_back({result, statsHistogram, {0}});
            rstPixelType type = rstPixelUnknown;
            const auto properties = query<IRasterProps>(band);
            RETURN_IF_FAILED(properties ? properties->get_PixelType(&type) : E_INVALIDARG);
            const auto walk = [&](int32_t workers, const BlockVisitor& visitor) { return walkBand(band, workers, visitor); };
            RETURN_IF_FAILED(count(targets, type, ignored, usefulWorkers(), walk));
            return statsHistogram->take(targets.front().summary, values, 1, 1, 1);
        });
    }
    // Entry i of the list gets plane `plane` + i; -1 starts at plane 0, just as 0 does.
    HRESULT Compute(IPixelBlock* block, int32_t plane, IArray* results) override {
        if (!block || !results || plane < -1) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            std::vector<Target> targets;
            rstPixelType type = rstPixelUnknown;
            RETURN_IF_FAILED(targetsOf(results, std::max(plane, 0), targets));
            RETURN_IF_FAILED(block->get_PixelType(0, &type));
            // The walk is a single call with the one block, as worker 0 and index 0; a second pass
            // simply visits the block again.
            RETURN_IF_FAILED(count(targets, type, {}, 1, [&](int32_t, const BlockVisitor& visitor) { return visitor(block, {}); }));
            for (const Target& target : targets) RETURN_IF_FAILED(target.result->take(target.summary, Variant(), 1, 1, 1));
            return S_OK;
        });
    }

private:
    static HRESULT computeRaster(IRaster* raster, std::vector<Target>& targets) {
        rstPixelType type = rstPixelUnknown;
        const auto properties = query<IRasterProps>(raster);
        RETURN_IF_FAILED(properties ? properties->get_PixelType(&type) : E_INVALIDARG);
        const auto walk = [&](int32_t workers, const BlockVisitor& visitor) { return walkRaster(raster, workers, visitor); };
        // Finishes for all targets before the first take, so a failed read leaves every result
        // object untouched.
        RETURN_IF_FAILED(count(targets, type, {}, usefulWorkers(), walk));
        for (const Target& target : targets) {
            // The planes of one target share a result, so the first of them stands for the
            // sampling of all.
            const Sampling sampling = samplingOf(raster, target.planes.front());
            RETURN_IF_FAILED(target.result->take(target.summary, Variant(), sampling.skipX, sampling.skipY, sampling.scale));
        }
        return S_OK;
    }
};

const RegisterClass<StatsCalculator> registration{CLSID_StatsCalculator, L"StatsCalculator"};

}

}
