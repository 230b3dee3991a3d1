// A rectangle of one band with its pixels: the unit in which operators read and write images.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

class Band;

// The division of an image into tiles. The last column and the last row may be smaller than the others.
struct TileGrid {
    uint64_t lines = 0, samples = 0, tileWidth = 0, tileHeight = 0;

    bool IsSet() const { return tileWidth >= 2 && tileHeight >= 2; }
    bool Set(uint64_t width, uint64_t height) {  // succeeds only once; each size from 2 to that of the image
        if (IsSet() || width < 2 || height < 2 || width > samples || height > lines) return false;
        tileWidth = width;
        tileHeight = height;
        return true;
    }
    uint64_t FullColumns() const { return IsSet() ? samples / tileWidth : 0; }
    uint64_t FullRows() const { return IsSet() ? lines / tileHeight : 0; }
    uint64_t PartialWidth() const { return IsSet() ? samples % tileWidth : 0; }
    uint64_t PartialHeight() const { return IsSet() ? lines % tileHeight : 0; }
    uint64_t Columns() const { return FullColumns() + (PartialWidth() != 0); }
    uint64_t Rows() const { return FullRows() + (PartialHeight() != 0); }
};

// The pixels are in the array of their type, row-major. The band must outlive its tiles. The constructors throw std::invalid_argument for a
// width or height below 2 or above that of a full tile.
class TESSARIN_API ImageTile {
public:
    struct TilePosition {
        uint64_t fullTileWidth = 0, fullTileHeight = 0;  // of tiles that the edge of the image does not cut off
        uint64_t minX = 0, minY = 0;                     // image coordinates of the first pixel
        uint64_t tileColumn = 0, tileRow = 0;
    };

    struct Rectangle {
        uint64_t x = 0, y = 0, width = 0, height = 0;

        bool IsValid() const { return width && height; }
    };

    // A source tile copies the pixels of a block of unsigned 16-bit integers or of floating-point numbers. Missing 32-bit floating-point
    // pixels become NaN. 64-bit pixels are copied unchanged, but all become 0 if none is valid.
    ImageTile(const Band* band, IPixelBlock* block, const TilePosition& place);
    // A target tile belongs to a band that an operator writes; its pixels are initially 0. UInt8 and Int16 are stored as 32-bit floats.
    ImageTile(const Band* band, SARSysCnst::DataType type, const TilePosition& place, uint64_t height, uint64_t width);
    ImageTile(const ImageTile&) = delete;
    ImageTile& operator=(const ImageTile&) = delete;

    const Band* GetAssociatedBand() const { return band; }
    SARSysCnst::DataType GetDataType() const { return dataType; }
    float* GetPixelArrayFloatingPoint32Data() const { return float32Samples.get(); }  // null for tiles of another type
    double* GetPixelArrayFloatingPoint64Data() const { return float64Samples.get(); }  // null for tiles of another type
    uint16_t* GetPixelArrayUInt16() const { return uint16Samples.get(); }  // null for tiles of another type
    uint64_t GetNumberOfSamples() const { return width * height; }

    uint64_t GetMinX() const { return place.minX; }
    uint64_t GetMinY() const { return place.minY; }
    uint64_t GetTileWidth() const { return width; }
    uint64_t GetTileHeight() const { return height; }
    uint64_t GetTileColumn() const { return place.tileColumn; }
    uint64_t GetTileRow() const { return place.tileRow; }
    bool GetMinXY(uint64_t& x, uint64_t& y) const { x = place.minX; y = place.minY; return true; }
    bool GetMaxXY(uint64_t& x, uint64_t& y) const { x = place.minX + width - 1; y = place.minY + height - 1; return true; }
    bool GetFullTileDimension(uint64_t& fullWidth, uint64_t& fullHeight) const {
        return (fullWidth = place.fullTileWidth) >= 2 && (fullHeight = place.fullTileHeight) >= 2;
    }
    bool IsFullTile() const { return width == place.fullTileWidth && height == place.fullTileHeight; }
    bool IsTargetTile() const { return targetTile; }
    bool IsIdenticalTileGeometry(const ImageTile& other) const;

    // The block that a source tile was created from; for a target tile, an empty block for its results. The caller releases the block.
    IPixelBlock* GetPixelBlock();
    bool CreateTargetPixelBlock();

    // Convert stored to physical values and back; NaN unless both the scale and the offset are set.
    bool SetScaleFactor(double factor);  // false for 0
    bool SetScalingOffset(double offset) { scalingOffset = offset; return true; }
    void SetLog10Scaled(bool scaled) { log10Scaled = scaled; }
    double Scale(double value) const;
    double ScaleInverse(double value) const;
    double ToGeoPhysical(double value) const { return Scale(value); }
    double ToRawData(double value) const { return ScaleInverse(value); }

    static bool IsSupportedDataType(SARSysCnst::DataType type);
    static SARSysCnst::DataType GetPixelType(rstPixelType type);  // DataTypeInvalid if there is no equivalent
    static rstPixelType GetNorvPixelTypeCode(SARSysCnst::DataType type);  // rstPixelUnknown if there is no equivalent

    // Converts pixel positions in the image to indexes of the pixel arrays: CalculateStrideOffset selects a row, GetIndex a pixel in it.
    class TESSARIN_API TileIndex {
    public:
        TileIndex() = default;
        explicit TileIndex(const ImageTile* tile);  // throws std::invalid_argument for null

        int CalculateStrideOffset(int row) { return offset = tileMinX - (row - tileMinY) * indexStride; }
        int GetIndex(int x) const { return x - offset; }
        int GetOffset() const { return offset; }
        int GetTileMinX() const { return tileMinX; }
        bool GetTileMinXY(int& x, int& y) const { return (x = tileMinX) >= 0 && (y = tileMinY) >= 0; }

    private:
        int offset = 0, tileMinX = 0, tileMinY = 0, indexStride = 0;
    };

private:
    void setSize(uint64_t newWidth, uint64_t newHeight);

    const Band* band;
    TilePosition place;
    uint64_t width = 0, height = 0;
    bool targetTile, log10Scaled = false;
    double scaleFactor = NAN, scalingOffset = NAN;
    SARSysCnst::DataType dataType = SARSysCnst::DataTypeInvalid;
    std::unique_ptr<float[]> float32Samples;
    std::unique_ptr<double[]> float64Samples;
    std::unique_ptr<uint16_t[]> uint16Samples;
    ComPtr<IPixelBlock> pixelBlock;
};

}
