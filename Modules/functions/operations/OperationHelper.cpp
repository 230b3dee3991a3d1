/*
 * Gives block-wise operations their default block size, their temporary folder and the number of
 * tiles along each side of a packet.
 */
#include <cmath>
#include "objects/pixels/PixelPlane.h"
#include "platform.h"

inline namespace tessarin {

namespace {

// How block-wise operations divide their output.
class OperationHelper final : public ComObject<OperationHelper, IOperationHelper> {
public:
    HRESULT get_DefaultBlockSize(int32_t* cells) override { return answer(512, cells); }
    HRESULT get_TemporaryFolder(BSTR* folder) override { return answer(GetTempPath(), folder); }

    HRESULT ComputePacketSize(rstPixelType type, int32_t bands, int32_t columns, int32_t rows, int32_t blockSize, int32_t* tiles) override {
        if (!tiles) return E_POINTER;
        if (bands < 1 || columns < 1 || rows < 1 || blockSize < 1) return E_INVALIDARG;
        constexpr double largestBlock = 64 << 20;  // bytes
        const double tileBytes = double(blockSize) * blockSize * bands * std::max(bytesPerPixel(type), 1);
        // With blocks of 512 cells, 3 bands and 1 byte per value, a tile has 786432 bytes, and the
        // root of 85.3 allows 9 tiles. An output of 2000 cells needs only 4, which is then the
        // limit.
        const int32_t maxTiles = int32_t((int64_t(std::max(columns, rows)) + blockSize - 1) / blockSize);
        *tiles = std::clamp(int32_t(std::sqrt(largestBlock / tileBytes)), 1, maxTiles);
        return S_OK;
    }
};

const RegisterClass<OperationHelper> registration{CLSID_OperationHelper, L"OperationHelper"};

}

}
