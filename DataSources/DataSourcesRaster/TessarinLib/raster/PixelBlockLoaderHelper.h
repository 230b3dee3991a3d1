#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Hands out the pixels of a block in chunks of rows, plane after plane, as storage wants them: 1-, 2- and 4-bit pixels packed, masks from
// their first bit on. Also cuts windows out of single planes.
class TESSARIN_API PixelBlockLoaderHelper {
public:
    PixelBlockLoaderHelper() = default;
    virtual ~PixelBlockLoaderHelper() = default;
    PixelBlockLoaderHelper(const PixelBlockLoaderHelper&) = delete;
    PixelBlockLoaderHelper& operator=(const PixelBlockLoaderHelper&) = delete;

    HRESULT Init(IPixelBlock* source, int32_t fillMode);  // fillMode 2: what a window has beyond the source is valid
    void SetRowsPerChunk(int32_t rows) { rowsPerChunk = rows; }  // all rows of a plane unless put

    // The pointers are valid until the next call. After the last plane, they are null and the sizes 0.
    virtual HRESULT NextRows(int32_t* pixelBytes, const uint8_t** pixels, int32_t* maskBytes, const uint8_t** mask);
    // Copies the source from (sourceColumn, sourceRow) on into a block of width × height pixels, from (column, row) on. The next call may
    // reuse the returned block.
    virtual HRESULT CopyWindow(int32_t sourceColumn, int32_t sourceRow, int32_t width, int32_t height, int32_t column, int32_t row,
                               int32_t plane, IPixelBlock** result);
    virtual HRESULT GetPlaneArrays(IPixelBlock* block, int32_t plane, VARIANT* pixels, VARIANT* mask);  // live, by reference

private:
    ComPtr<IPixelBlock> source, window;
    int32_t columns = 0, rows = 0, planes = 0;
    int32_t currentRow = 0, currentPlane = 0;
    int32_t rowsPerChunk = 0, fillMode = 0;
    rstPixelType type = rstPixelUnknown, windowType = rstPixelUnknown;
    std::vector<uint8_t> packBuffer, maskBuffer;
};

}
