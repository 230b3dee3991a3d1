// Prepares the data for snapping: both images as pyramids, or buffers for the surroundings of a point if they are too large for that.
#include <algorithm>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/fiducial/RawImage.h"
#include "photogrammetry/cameras/stereo/PyramidLevels.h"
#include "photogrammetry/cameras/stereo/SearchRegion.h"
#include "photogrammetry/cameras/stereo/StereoImages.h"

inline namespace tessarin {

namespace NORV {

namespace {

constexpr int32_t smallestImage = 32;
// Both limits are compared with the larger image of the pair. Above about 164 million pixels a
// stored level of half size is read if possible; above about 655 million the images are not held
// whole, and only buffers for regions are allocated.
constexpr int64_t maxPixelsReadWhole = 12800 * 12800, maxPixelsInMemory = 25600LL * 25600;

// An even number of halvings that brings images of this size to about 512.
int32_t topLevelFor(int32_t size) {
    int32_t halvings = 0;
    for (; size > 512; size >>= 1) ++halvings;
    // Rounds down to an even level. A size of 6000 is halved four times, to 375, and gives 4. A
    // size of 3000 is halved three times and gives 2, where the image still measures 750. Sizes up
    // to 512 give 0.
    return std::min(halvings / 2 * 2, levelCount - 1);
}

}

HRESULT StereoPair::SetStereoCorrelationReady(bool) { return PreparedCorrelation(); }

HRESULT StereoPair::PreparedCorrelation() {
    // The work is done once. The flag is set only after every step has succeeded, so a failed
    // attempt starts from the beginning at the next call.
    if (m_stereoCorrelationReady.value) return S_OK;
    return guarded([&]() -> HRESULT {
        // The order matters. The parameters need the image sizes, the contrast needs the raw
        // raster and the band index, the readers are compared with the image sizes, and reading
        // the levels needs the top level and the choice of reader.
        if (openImages() < 0) return E_FAIL;
        chooseParameters();
        chooseContrast();
        openReaders();
        if (readLevels() < 0) return E_FAIL;
        m_stereoCorrelationReady.value = VARIANT_TRUE;
        return S_OK;
    });
}

HRESULT StereoPair::openImages() {
    // What is assigned through image has to reach the fields of the pair, such as m_leftWidth,
    // which the later steps read directly.
    for (const Image& image : {left(), right()}) {
        ComPtr<IRaster> raster;
        const auto dataset = query<IRasterDataset2>(image.dataset);
        if (!dataset || dataset->CreateFullRaster(&raster) < 0 || !raster) return E_FAIL;
        const auto epipolar = query<IEpipolarXform>(image.epipolarXform);
        ComPtr<IGeodataXform> source;
        if (epipolar) epipolar->get_SourceXform(&source);
        image.xform = cloneOf(source);  // copies of the model share the epipolar transforms
        if (!image.xform) return E_FAIL;
        // Here only S_OK counts as success, so S_FALSE also ends the preparation.
        if (Convert2RawImageRaster(raster.get(), &image.rawRaster) != S_OK) return E_FAIL;
        const auto grid = query<IRasterProps>(image.rawRaster);
        if (!grid) return E_FAIL;
        RETURN_IF_FAILED(grid->get_Width(&image.width));
        RETURN_IF_FAILED(grid->get_Height(&image.height));
        if (image.width < smallestImage || image.height < smallestImage) return E_FAIL;
    }
    return S_OK;
}

void StereoPair::chooseParameters() {
    // Averages the shorter sides of the two images: 8000 and 4000 give 6000, hence top level 4.
    // The sum is formed in 64 bits so that it cannot overflow.
    m_topLevel = topLevelFor(int32_t((int64_t(std::min(m_leftWidth, m_leftHeight)) + std::min(m_rightWidth, m_rightHeight)) / 2));
    m_minScore = 6000;
    m_topLevelSteps = 13;
    m_levelSteps = 8;
    // A window reaches this far to both sides of its centre pixel, so 5 means 11 by 11 pixels.
    m_halfWindowWidth = m_halfWindowHeight = 5;
    m_wideWindowGrowth = 2;
    m_lateralSearchRadius = 5;
    m_bandIndex = 0;
}

// The statistics of the left image determine which windows have too little contrast.
void StereoPair::chooseContrast() {
    // Remains off if the band has no statistics. The two thresholds then keep their former values.
    m_useContrastTest = VARIANT_FALSE;
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> statistics;
    VARIANT_BOOL hasStatistics = VARIANT_FALSE;
    if (const auto bands = query<IRasterBandCollection>(m_leftRawRaster)) bands->Item(m_bandIndex, &band);
    if (!band || band->HasStatistics(&hasStatistics) < 0 || !hasStatistics || band->get_Statistics(&statistics) < 0 || !statistics) return;
    double deviation = 1, lowest = 0, highest = 255;
    statistics->get_StandardDeviation(&deviation);
    statistics->get_Minimum(&lowest);
    statistics->get_Maximum(&highest);
    // Also true for a deviation that is not a number, which a test for <= 0 would let through.
    if (!(deviation > 0)) return;
    const bool isUsable = highest < 4096;
    m_minPixelValue = lowest;
    // Two percent of the range of values: 0 to 255 gives 5.1. A range below 1 gives 1 instead, as
    // do images whose highest value is 4096 or more, for which the test is switched off anyway.
    m_minContrast = isUsable && highest - lowest >= 1 ? 0.02 * (highest - lowest) : 1;
    m_useContrastTest = asVariantBool(isUsable);
}

void StereoPair::openReaders() {
    // One flag serves both images: if either fails the check below, both are read through their
    // raw rasters.
    m_gdalReadAvailable = VARIANT_TRUE;
    for (const Image& image : {left(), right()}) {
        ComPtr<IRaster> storedRaster;
        ComPtr<IUnknown> reader;
        Convert2ImageReaderRaster(image.dataset.get(), &storedRaster, &reader);
        image.gdalDataset = query<IRasterDataset3>(reader);
        // Cleared first, so that no raster from an earlier attempt is left if the dataset yields
        // none now.
        image.gdalRaster = nullptr;
        if (storedRaster) Convert2RawImageRaster(storedRaster.get(), &image.gdalRaster);
        // If a function has resampled or clipped the image, its pixels are not those of its source.
        int32_t width = 0, height = 0;
        // Without a raster both sizes stay 0 and cannot match, since openImages has refused images
        // smaller than 32 pixels.
        if (const auto grid = query<IRasterProps>(image.gdalRaster)) {
            grid->get_Width(&width);
            grid->get_Height(&height);
        }
        if (!image.gdalDataset || width != image.width || height != image.height) m_gdalReadAvailable = VARIANT_FALSE;
    }
}

HRESULT StereoPair::readLevels() {
    const int64_t pixels = std::max(int64_t(m_leftWidth) * m_leftHeight, int64_t(m_rightWidth) * m_rightHeight);
    m_regionalBuffers = asVariantBool(pixels > maxPixelsInMemory);
    for (const Image& image : {left(), right()}) {
        image.levelPixels.clear();
        for (int32_t level = 0; level <= m_topLevel; ++level) {
            // With regional buffers the sizes start at 0, because no region has been read yet.
            image.levelWidth[level] = m_regionalBuffers ? 0 : image.width >> level;
            image.levelHeight[level] = m_regionalBuffers ? 0 : image.height >> level;
            image.levelOffsetX[level] = image.levelOffsetY[level] = 0;
            const int64_t side = largestRegion >> level;
            // A regional buffer is a square that halves its side with each level. For whole
            // images, levels 0 and 1 get no buffer here; level 2 of an image of 6000 by 4000 takes
            // 1500 * 1000 pixels.
            const int64_t size = m_regionalBuffers ? side * side
                                 : level < 2       ? 0
                                                   : int64_t(image.levelWidth[level]) * image.levelHeight[level];
            if (size > 0) image.levelPixels.levels[level].reset(new uint16_t[size_t(size)]);
        }
        // Nothing is read in advance for regional buffers; their allocation is all that is done
        // here.
        if (m_regionalBuffers) continue;
        IRasterDataset3* const reader = m_gdalReadAvailable ? image.gdalDataset.get() : nullptr;
        // Reader and raster must come from the same choice: the stored raster with the reader, the
        // raw raster without one.
        IRaster* const raster = m_gdalReadAvailable ? image.gdalRaster.get() : image.rawRaster.get();
        auto* const levels = image.levelPixels.levels;
        // Reading a stored level of half size avoids reading large images in full. It must be followed by two more levels.
        const bool fromPyramid = reader && m_topLevel > 2 && pixels > maxPixelsReadWhole;
        RETURN_IF_FAILED(
            fromPyramid
                ? GetRasterPixelByPyramidRead(reader, raster, levels, image.levelWidth, image.levelHeight, m_topLevel, 1, m_bandIndex)
                : GetRasterPixelByDirectRead(reader, raster, levels, image.levelWidth, image.levelHeight, m_topLevel, m_bandIndex));
    }
    // In these cases the decision that chooseContrast made from the statistics stands.
    if (m_regionalBuffers || m_topLevel <= 2) return S_OK;
    // Otherwise the pixels of level 2 of the left image replace that decision: the contrast test
    // is used only if their range could be determined with S_OK.
    m_useContrastTest = asVariantBool(GetRasterPixelMinMaxRange(m_leftLevelPixels.levels[2].get(), m_leftLevelWidth[2],
                                                                m_leftLevelHeight[2], m_minPixelValue, m_minContrast)
                                      == S_OK);
    return S_OK;
}

}

}
