// The mappings of ClassifyPixelRect. Each is created once with all its tables and then only read, so copies and threads may share it.
#pragma once
#include <utility>
#include "pixelops/ClassifyPixelRect.h"

inline namespace tessarin {

struct ClassifyPixelRect::Kernel {  // a mapping of pixels to classes or levels
    struct Block {  // the pixels to be mapped, and the outputs
        uint8_t *out, *noDataMask, *backgroundMask;
        const uint8_t* in;
        int32_t columns, rows, pitch, outStep;
        double stretchMin, stretchMax;
    };
    virtual ~Kernel() = default;
    virtual void classify(const Block& block) const = 0;
};

namespace ClassifyKernels {

using KernelPointer = std::shared_ptr<const ClassifyPixelRect::Kernel>;

using Marks = ClassifyPixelRect::Marks;

// Entries of value tables: a class or level, plus backgroundBit for the background value; noDataEntry for NoData.
inline constexpr uint16_t noDataEntry = 0xFFFF, backgroundBit = 0x4000;

// valueTable has an entry for each bit pattern of 8 or 16 bits; valueList, valueRanges and stretch are for pixels of 32 and 64 bits.
// wide: classes are written with 16 bits instead of 8 if Block::outStep is 2 or more.
KernelPointer valueTable(rstPixelType type, const std::vector<uint16_t>& entries, bool wide);
KernelPointer shortTable(std::vector<uint16_t> entries, bool wide);  // for 32-bit pixels; values past its end are NoData
KernelPointer valueList(rstPixelType type, const std::vector<std::pair<double, int32_t>>& classes, bool wide);
KernelPointer valueRanges(rstPixelType type, const std::vector<double>& starts, const std::vector<int32_t>& classes, const Marks& marks);
KernelPointer stretch(rstPixelType type, const Marks& marks);
KernelPointer masksOnly(rstPixelType type, const Marks& marks);
KernelPointer filtered(rstPixelType type, IPixelFilter* filter, const Marks& marks);
KernelPointer fitTo16Bits(rstPixelType type, uint32_t flip, double scale, double offset);

int64_t orderOf(double value);  // keys in the order of all doubles: -NaN, -infinity, …, -0, 0, …, infinity, NaN

}

}
