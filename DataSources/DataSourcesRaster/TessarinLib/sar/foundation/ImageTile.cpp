/*
 * Builds tiles, either by copying the pixels of a source block or as zeroed arrays for an
 * operator's results, and converts their types and values. Both constructors share one size check
 * and fill exactly one of the three sample arrays, chosen by data type. The arrays are separate
 * from the pixel block: a source tile keeps the block it was given, while a target tile creates an
 * empty one on first request.
 */
#include "sar/foundation/ImageTile.h"
#include <algorithm>
#include "sar/foundation/Band.h"
#include "sar/foundation/Require.h"

inline namespace tessarin {

namespace {

// Searched in both directions, so a type may appear only once on either side. It lists more types
// than a tile can store; IsSupportedDataType narrows the choice.
constexpr std::pair<rstPixelType, SARSysCnst::DataType> pixelTypes[] = {
    {rstPixelU16, SARSysCnst::DataTypeUInt16}, {rstPixelS16, SARSysCnst::DataTypeInt16}, {rstPixelU32, SARSysCnst::DataTypeUInt32},
    {rstPixelS32, SARSysCnst::DataTypeInt32}, {rstPixelF32, SARSysCnst::DataTypeFloat32}, {rstPixelF64, SARSysCnst::DataTypeFloat64}};

template<typename Sample> std::unique_ptr<Sample[]> copyOf(const PixelPlane& plane) {
    auto samples = std::make_unique_for_overwrite<Sample[]>(plane.count());
    std::copy_n(plane.as<Sample>(), plane.count(), samples.get());
    return samples;
}

// Without a mask nothing is changed. A mask byte covers eight pixels, and 0xFF means that all
// eight are valid, so they are skipped together.
void blankInvalid(const PixelPlane& plane, float* samples) {
    for (size_t byte = 0; plane.mask && byte < plane.maskBytes(); ++byte) {
        if (plane.mask[byte] == 0xFF) continue;
        // The last byte may cover fewer than eight pixels: with 10 pixels, byte 1 stands for
        // pixels 8 and 9 only.
        const size_t end = std::min(plane.count(), byte * 8 + 8);
        for (size_t pixel = byte * 8; pixel < end; ++pixel)
            if (!plane.isValid(pixel)) samples[pixel] = NAN;
    }
}

bool hasValidPixel(const PixelPlane& plane) {
    for (size_t pixel = 0; pixel < plane.count(); ++pixel)
        if (plane.isValid(pixel)) return true;
    return false;
}

}

// Reads the full tile size from `place`, which must therefore be set first. A negative size cast
// to uint64_t becomes huge and fails the upper limit.
void ImageTile::setSize(uint64_t newWidth, uint64_t newHeight) {
    require(newWidth >= 2 && newHeight >= 2 && newWidth <= place.fullTileWidth && newHeight <= place.fullTileHeight);
    width = newWidth;
    height = newHeight;
}

ImageTile::ImageTile(const Band* band, IPixelBlock* block, const TilePosition& place)
    : band(band), place(place), targetTile(false), pixelBlock(block) {
    require(band && band->GetBandType() >= Band::Detected && band->GetBandType() <= Band::DetectedIntensity);
    const PixelPlane plane = planeOf(block, 0);
    require(plane && plane.values == 1);
    setSize(uint64_t(plane.width), uint64_t(plane.height));
    dataType = GetPixelType(plane.type);
    require(IsSupportedDataType(dataType));
    if (dataType == SARSysCnst::DataTypeFloat32) {
        float32Samples = copyOf<float>(plane);
        blankInvalid(plane, float32Samples.get());
    } else if (dataType == SARSysCnst::DataTypeFloat64) {
        float64Samples = hasValidPixel(plane) ? copyOf<double>(plane) : std::make_unique<double[]>(plane.count());
    } else {
        uint16Samples = copyOf<uint16_t>(plane);
    }
}

ImageTile::ImageTile(const Band* band, SARSysCnst::DataType type, const TilePosition& place, uint64_t height, uint64_t width)
    : band(band), place(place), targetTile(true) {
    require(band && band->GetBandType() == Band::Output);
    setSize(width, height);
    const auto raster = ComPtr<IRaster>::adopt(band->GetSourceRaster());
    rstPixelType pixelType = rstPixelUnknown;
    const auto properties = query<IRasterProps>(raster);
    require(properties && SUCCEEDED(properties->get_PixelType(&pixelType)));
    dataType = GetPixelType(pixelType);
    require(IsSupportedDataType(dataType));
    switch (type) {
    case SARSysCnst::DataTypeInt16:
    // The type changes together with the array, because CreateTargetPixelBlock derives the pixel
    // type of the block from dataType.
    case SARSysCnst::DataTypeUInt8: dataType = SARSysCnst::DataTypeFloat32; [[fallthrough]];
    case SARSysCnst::DataTypeFloat32: float32Samples = std::make_unique<float[]>(GetNumberOfSamples()); break;
    case SARSysCnst::DataTypeFloat64: float64Samples = std::make_unique<double[]>(GetNumberOfSamples()); break;
    case SARSysCnst::DataTypeUInt16: uint16Samples = std::make_unique<uint16_t[]>(GetNumberOfSamples()); break;
    default: require(false);
    }
}

bool ImageTile::IsIdenticalTileGeometry(const ImageTile& other) const {
    return place.minX == other.place.minX && place.minY == other.place.minY && height == other.height && width == other.width;
}

IPixelBlock* ImageTile::GetPixelBlock() {
    if (targetTile && !CreateTargetPixelBlock()) return nullptr;
    // The temporary copy adds a reference and detach hands it to the caller, so the tile keeps its
    // own.
    return ComPtr(pixelBlock).detach();
}

bool ImageTile::CreateTargetPixelBlock() {
    if (pixelBlock) return true;
    ComPtr<IPixelBlock> block;
    const auto status = guarded([&] {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, block));
        const auto blockInit = query<IPixelBlockInit>(block);
        return blockInit ? blockInit->Initialize(1, int32_t(width), int32_t(height), GetNorvPixelTypeCode(dataType)) : E_NOINTERFACE;
    });
    if (FAILED(status)) return false;
    // Stored only after Initialize has succeeded, so a failed attempt leaves no half-made block
    // and can be repeated.
    pixelBlock = block;
    return true;
}

bool ImageTile::SetScaleFactor(double factor) { return factor != 0 && (scaleFactor = factor, true); }

double ImageTile::Scale(double value) const {
    const double linear = scaleFactor * value + scalingOffset;
    return log10Scaled ? std::pow(10, linear) : linear;
}

double ImageTile::ScaleInverse(double value) const {
    // The negated comparison also catches NaN, the state before a factor is set. Example on the
    // log10 scale with factor 2 and offset 1: Scale(1) is 10^3 = 1000, and ScaleInverse(1000) is
    // (3 - 1) / 2 = 1.
    if (!(scaleFactor > 0) || (log10Scaled && value == 0)) return NAN;
    return ((log10Scaled ? std::log10(value) : value) - scalingOffset) / scaleFactor;
}

bool ImageTile::IsSupportedDataType(SARSysCnst::DataType type) {
    return type == SARSysCnst::DataTypeFloat32 || type == SARSysCnst::DataTypeFloat64 || type == SARSysCnst::DataTypeUInt16;
}

SARSysCnst::DataType ImageTile::GetPixelType(rstPixelType type) {
    for (const auto& [pixelType, dataType] : pixelTypes)
        if (pixelType == type) return dataType;
    return SARSysCnst::DataTypeInvalid;
}

rstPixelType ImageTile::GetNorvPixelTypeCode(SARSysCnst::DataType type) {
    for (const auto& [pixelType, dataType] : pixelTypes)
        if (dataType == type) return pixelType;
    return rstPixelUnknown;
}

// The stride is the tile's own width, so cut-off tiles are indexed correctly too. Example: for a
// tile at (100, 50) of width 10, row 52 gives offset 100 - 2 * 10 = 80, and x = 103 gives index
// 23, the fourth pixel of the third row.
ImageTile::TileIndex::TileIndex(const ImageTile* tile) {
    require(tile, "Invalid input argument.");
    tileMinX = int(tile->place.minX);
    tileMinY = int(tile->place.minY);
    indexStride = int(tile->width);
}

}
