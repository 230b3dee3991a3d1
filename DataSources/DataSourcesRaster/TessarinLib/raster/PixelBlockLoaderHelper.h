#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Returns the pixels of a block plane by plane in chunks of rows, in the layout for storage: 1-, 2- and 4-bit pixels are packed, and each
// chunk's mask starts at a byte boundary. Also copies windows of single planes.
class TESSARIN_API PixelBlockLoaderHelper {
public:
    PixelBlockLoaderHelper() = default;
    virtual ~PixelBlockLoaderHelper() = default;
    PixelBlockLoaderHelper(const PixelBlockLoaderHelper&) = delete;
    PixelBlockLoaderHelper& operator=(const PixelBlockLoaderHelper&) = delete;

    HRESULT Init(IPixelBlock* source, int32_t fillMode);  // fillMode 2: CopyWindow marks pixels outside the source as valid
    void SetRowsPerChunk(int32_t rows) { rowsPerChunk = rows; }  // by default all rows of a plane

    // The pointers are valid until the next call. After the last plane, they are null and the sizes 0.
    virtual HRESULT NextRows(int32_t* pixelBytes, const uint8_t** pixels, int32_t* maskBytes, const uint8_t** mask);
    // Copies the source from (sourceColumn, sourceRow) on into a block of width × height pixels, from (column, row) on. The next call may
    // reuse the returned block.
    virtual HRESULT CopyWindow(int32_t sourceColumn, int32_t sourceRow, int32_t width, int32_t height, int32_t column, int32_t row,
                               int32_t plane, IPixelBlock** result);
    virtual HRESULT GetPlaneArrays(IPixelBlock* block, int32_t plane, VARIANT* pixels, VARIANT* mask);  // the block's own arrays

private:
    ComPtr<IPixelBlock> source, window;
    int32_t columns = 0, rows = 0, planes = 0;
    int32_t currentRow = 0, currentPlane = 0;
    int32_t rowsPerChunk = 0, fillMode = 0;
    rstPixelType type = rstPixelUnknown, windowType = rstPixelUnknown;
    std::vector<uint8_t> packBuffer, maskBuffer;
};

}
