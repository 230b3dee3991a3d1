// Numbers connected pixels of equal value in a block.
#include <cstring>
#include "analysis/segments/LabelTable.h"
#include "analysis/segments/SegmentAttributes.h"
#include "analysis/segments/SegmentPixels.h"
#include "pixelops/MaskBits.h"

inline namespace tessarin {

namespace {

// Labels the inner pixels. Those of the first row and column are already labelled and serve as neighbours.
template <class T> void labelInnerPixels(const T* values, const PixelPlane& index, LabelTable& table) {
    // One pass from top left to bottom right compares each pixel with its upper, left and upper
    // left neighbours, all labelled by then. Labels given here are provisional: the table records
    // which ones belong together, and labelBlock replaces them with final numbers.
    int32_t* const labels = index.as<int32_t>();
    const size_t width = size_t(index.width);
    // Adding 1 on the left avoids an unsigned wrap for a height of 0, which height - 1 would
    // cause.
    for (size_t row = 1; row + 1 < size_t(index.height); ++row)
        for (size_t column = 1; column + 1 < width; ++column) {
            const size_t pixel = row * width + column, up = pixel - width, left = pixel - 1, corner = up - 1;
            int32_t& label = labels[pixel];
            // Written before the validity test so that an invalid pixel does not keep an old
            // label.
            label = 0;
            if (!index.isValid(pixel)) continue;
            // A 0 stands for a neighbour that cannot be joined, be it invalid or without a label.
            int32_t upperLabel = index.isValid(up) ? labels[up] : 0, leftLabel = index.isValid(left) ? labels[left] : 0;
            // the neighbours touch diagonally: one segment
            if (upperLabel > 0 && leftLabel > 0 && upperLabel != leftLabel && values[left] == values[up])
                upperLabel = leftLabel = labels[left] = labels[up] = table.Merge(leftLabel, upperLabel);
            // The stored label may have been merged into another since it was written, so Find
            // supplies the one that stands for it now. The corner is tried last, as it matters
            // only if neither direct neighbour matches.
            if (upperLabel > 0 && values[pixel] == values[up]) label = table.Find(upperLabel);
            else if (leftLabel > 0 && values[pixel] == values[left]) label = table.Find(leftLabel);
            else if (index.isValid(corner) && labels[corner] > 0 && values[pixel] == values[corner]) label = table.Find(labels[corner]);
            else label = table.NewLabel();
        }
}

// All but the last row and column.
template <class Visit> void forEachOwnPixel(const PixelPlane& plane, const Visit& visit) {
    for (size_t row = 0; row + 1 < size_t(plane.height); ++row)
        for (size_t column = 0; column + 1 < size_t(plane.width); ++column) visit(row * size_t(plane.width) + column);
}

// Labels from an earlier block must be consecutive from 1 on.
HRESULT takeCarriedLabels(const PixelPlane& index, LabelTable& table) {
    // Distinct positive labels run from 1 without a gap exactly if the highest equals their
    // number: 1, 1, 2 reduce to two labels with a maximum of 2, whereas 1 and 3 fail. The corner
    // pixel is taken twice, which the removal of duplicates absorbs.
    std::vector<int32_t> carriedLabels;
    const auto take = [&](size_t pixel) {
        if (index.isValid(pixel) && index.as<int32_t>()[pixel] > 0) carriedLabels.push_back(index.as<int32_t>()[pixel]);
    };
    for (size_t column = 0; column + 1 < size_t(index.width); ++column) take(column);
    for (size_t row = 0; row + 1 < size_t(index.height); ++row) take(row * size_t(index.width));
    std::sort(carriedLabels.begin(), carriedLabels.end());
    carriedLabels.erase(std::unique(carriedLabels.begin(), carriedLabels.end()), carriedLabels.end());
    if (!carriedLabels.empty() && size_t(carriedLabels.back()) != carriedLabels.size()) return E_FAIL;
    // Registers the carried labels so that the scan can find and merge them, and so that its own
    // new labels come after them.
    for (size_t i = 0; i < carriedLabels.size(); ++i) table.NewLabel();
    return S_OK;
}

// Copies the mask, labels the inner pixels, then renumbers the merged labels without gaps and
// counts their pixels. count includes the number 0. A block with nothing to label yields S_FALSE,
// zeros and a count of 0, which is not a failure.
HRESULT labelBlock(const std::vector<PixelPlane>& segmented, const PixelPlane& index, int32_t& count, double& largest) {
    int32_t* const labels = index.as<int32_t>();
    const auto returnEmpty = [&] {
        std::fill_n(labels, index.count(), 0);
        count = 0, largest = 0;
        return S_FALSE;
    };
    // The mask has to be in place before takeCarriedLabels, which accepts labels at valid pixels
    // only.
    if (segmented[0].mask) std::memcpy(index.mask, segmented[0].mask, index.maskBytes());
    else std::memset(index.mask, 0xFF, index.maskBytes());
    if (!MaskBits::any(index.mask, 0, index.count())) return returnEmpty();

    LabelTable table;
    RETURN_IF_FAILED(takeCarriedLabels(index, table));
    if (segmented.size() > 1) {
        // Packing the three bands into one number lets a single comparison cover them all: 7, 7, 8
        // becomes 0x070708, which differs from 0x070707.
        std::vector<uint32_t> colours(index.count());
        for (size_t i = 0; i < colours.size(); ++i)
            colours[i] = uint32_t(segmented[0].as<uint8_t>()[i]) << 16 | uint32_t(segmented[1].as<uint8_t>()[i]) << 8 |
                         segmented[2].as<uint8_t>()[i];
        labelInnerPixels(colours.data(), index, table);
    }
    else if (segmented[0].type < rstPixelU8) return E_NOTIMPL;
    else if (segmented[0].type <= rstPixelS8) labelInnerPixels(segmented[0].as<uint8_t>(), index, table);
    else if (segmented[0].type <= rstPixelS16) labelInnerPixels(segmented[0].as<uint16_t>(), index, table);
    else labelInnerPixels(segmented[0].as<uint32_t>(), index, table);

    bool allKnown = true;
    // takeCarriedLabels passes over invalid pixels, so an unknown label can still stand at one of
    // them in the first row or column. It must not reach the lookup by class below.
    forEachOwnPixel(index, [&](size_t pixel) { allKnown &= labels[pixel] <= 0 || table.Has(labels[pixel]); });
    if (!allKnown) return E_FAIL;
    const int32_t classes = table.Resolve();
    // Only the class of 0 exists, for example if the valid pixels all lie outside the inner area
    // and carry no label.
    if (classes <= 1) return returnEmpty();
    std::vector<int32_t> sizes(static_cast<size_t>(classes));
    forEachOwnPixel(index, [&](size_t pixel) {
        // Replaces the provisional label with its final number and counts the pixel under that
        // number in one step.
        if (labels[pixel] > 0) ++sizes[size_t(labels[pixel] = table.Class(labels[pixel]))];
    });
    // Slot 0 is left out because pixels without a label are not counted. Any other number must
    // occur in the block.
    if (std::find(sizes.begin() + 1, sizes.end(), 0) != sizes.end()) return E_FAIL;
    count = classes;
    largest = *std::max_element(sizes.begin(), sizes.end());
    return S_OK;
}

}

HRESULT SegmentAttributes::CreateIndexBlockFromSegmentBlock(IPixelBlock* segmented, IPixelBlock* index, int32_t& count,
                                                            double& largest) const {
    if (!segmented || !index) return E_POINTER;
    return guarded([&] {
        PixelPlane target;
        const auto shape = rasterobject::shapeOf(segmented);
        // The index block needs a mask of its own, since labelBlock writes into it.
        if (FAILED(indexPlane(index, target)) || !target.mask || shape.width != target.width || shape.height != target.height)
            return E_INVALIDARG;
        // Types narrower than 8 bits pass this range test and are answered with E_NOTIMPL in
        // labelBlock.
        if (shape.type < rstPixelU1 || shape.type > rstPixelS32 || (shape.planes != 1 && shape.planes != 3 && shape.planes != 4))
            return E_INVALIDARG;
        std::vector<PixelPlane> planes;
        for (int32_t i = 0; i < std::min(shape.planes, 3); ++i) {
            planes.push_back(planeOf(segmented, i));
            if (!planes.back() || (shape.planes > 1 && planes.back().type != rstPixelU8)) return E_INVALIDARG;
        }
        return labelBlock(planes, target, count, largest);
    });
}

// Labels only those pixels that interIndex does not number yet. It does so by clearing valid bits
// in the first plane of segmented, so the caller's block stays changed afterwards. labelBlock
// takes its mask from that plane, which is why the other planes need no change.
HRESULT SegmentAttributes::CreateIntraIndexBlockFromSegmentBlock(IPixelBlock* interIndex, IPixelBlock* segmented, IPixelBlock* index,
                                                                 int32_t& count, double& largest) const {
    if (!interIndex || !segmented || !index) return E_POINTER;
    PixelPlane indexes;
    const PixelPlane pixels = planeOf(segmented, 0);
    if (FAILED(indexPlane(interIndex, indexes)) || indexes.width != pixels.width || indexes.height != pixels.height || !pixels.mask)
        return E_INVALIDARG;
    for (size_t i = 0; i < pixels.count(); ++i)
        if (indexes.isValid(i) && indexes.as<int32_t>()[i] >= 1) pixels.setValid(i, false);
    return CreateIndexBlockFromSegmentBlock(segmented, index, count, largest);
}

// Builds both directions between pixel positions and consecutive indexes of the valid pixels. For
// three pixels with the middle one invalid, pixelToIndex is 0, -1, 1 and indexToPixel is 0, 2. A
// mask without valid pixels gives S_FALSE and two empty vectors.
HRESULT SegmentAttributes::SetupMapperVec(const BitMask& mask, std::vector<int32_t>& pixelToIndex,
                                          std::vector<int32_t>& indexToPixel) const {
    pixelToIndex.clear();
    indexToPixel.clear();
    // The product is formed in 64 bits because it may exceed the 32-bit range, which is tested
    // only afterwards.
    const int64_t count = mask.CountValidBits64(), pixels = int64_t(mask.GetWidth()) * mask.GetHeight();
    if (count == 0) return S_FALSE;
    if (count < 0 || pixels > INT32_MAX) return E_OUTOFMEMORY;
    return guarded([&] {
        pixelToIndex.assign(size_t(pixels), -1);
        indexToPixel.reserve(size_t(count));
        // The search is not started beyond the last pixel; the -1 ends the loop instead.
        for (int64_t pixel = mask.NextValidPixel64(0); pixel >= 0; pixel = pixel + 1 < pixels ? mask.NextValidPixel64(pixel + 1) : -1) {
            pixelToIndex[size_t(pixel)] = int32_t(indexToPixel.size());
            indexToPixel.push_back(int32_t(pixel));
        }
    });
}
}
