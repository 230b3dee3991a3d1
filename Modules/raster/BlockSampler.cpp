/*
 * Fills a pixel block by sampling a raster at positions stored for a sparse grid of nodes and
 * interpolated linearly between them. sampleBlock picks the working pixel type and the raster
 * level, clears the targets and hands the whole block to Sampling. There, run works out which
 * pixels of the level a part needs and either marks the part invalid, splits it and calls itself
 * for the pieces, or reads one window and samples from it. The targets must be in place before
 * prepare, and prepare must come before run, which relies on its grid, margins and size limit.
 */
#include "Modules/raster/BlockSampler.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include "pixelops/MaskBits.h"
#include "pixelops/pixelops.h"
#include "yorb/workers.h"
#include "yorb/yorb.h"

inline namespace tessarin {

// An affine mapping is linear throughout, so the step spans the longer side and at most two nodes
// per axis are enough. The 0.5 places each node at the centre of its cell, half a cell inside the
// corner given by x and y.
PositionGrid PositionGrid::Affine(int32_t width, int32_t height, double x, double y, double cellWidth, double cellHeight) {
    PositionGrid grid;
    grid.width = width;
    grid.height = height;
    grid.Resize(std::max({width, height, 1}));
    for (int32_t j = 0; j < grid.rows; ++j)
        for (int32_t i = 0; i < grid.columns; ++i)
            grid.nodes[size_t(j * grid.columns + i)] = {x + (double(i) * grid.step + 0.5) * cellWidth,
                                                        y + (double(j) * grid.step + 0.5) * cellHeight};
    return grid;
}

void PositionGrid::Resize(int32_t newStep) {
    step = newStep;
    // The last node lies on or beyond the last column, so interpolation covers the whole width.
    // With step 4, a width of 5 gives 7 / 4 + 1 = 2 nodes (columns 0 and 4), and a width of 6
    // gives 8 / 4 + 1 = 3, the last at column 8.
    columns = (width + step - 2) / step + 1;
    rows = (height + step - 2) / step + 1;
    nodes.resize(size_t(columns) * size_t(rows));
}

WKSPoint PositionGrid::At(int32_t column, int32_t row) const {
    // Interpolation would multiply a neighbour by a weight of 0, and that is still NaN if the
    // neighbour is not finite.
    if (step == 1 && column < columns && row < rows)  // known, whatever its neighbours are
        return nodes[size_t(row) * size_t(columns) + size_t(column)];
    // Stops at the last but one node so that the right and lower neighbours exist. With step 4 and
    // 2 nodes, column 4 uses i = 0 and fx = 1, which yields the second node. An axis with a single
    // node uses that node as its own neighbour.
    const int32_t i = std::min(column / step, std::max(columns - 2, 0)), j = std::min(row / step, std::max(rows - 2, 0));
    const double fx = double(column - i * step) / step, fy = double(row - j * step) / step;
    const int32_t right = columns > 1 ? 1 : 0, below = rows > 1 ? columns : 0;
    const WKSPoint* node = &nodes[size_t(j) * size_t(columns) + size_t(i)];
    const auto interpolate = [&](double WKSPoint::* axis) {
        const double upper = node[0].*axis + (node[right].*axis - node[0].*axis) * fx;
        return upper + (node[below].*axis + (node[below + right].*axis - node[below].*axis) * fx - upper) * fy;
    };
    return {interpolate(&WKSPoint::x), interpolate(&WKSPoint::y)};
}

// Gives the same positions as At for a run of columns, but calls it only at the nodes and steps
// linearly between them. The row and columns must lie within the grid, as the branch for step 1
// indexes the nodes directly.
PIXEL_LOOP void PositionGrid::Row(int32_t row, int32_t firstColumn, int32_t count, double* x, double* y) const {
    if (step == 1) {
        const WKSPoint* node = &nodes[size_t(row) * size_t(columns) + size_t(firstColumn)];
        for (int32_t i = 0; i < count; ++i) x[i] = node[i].x, y[i] = node[i].y;
        return;
    }
    const int32_t end = firstColumn + count;
    // Begins at the node at or before firstColumn, so the first piece may start left of the
    // requested range; `first` and `last` trim it.
    for (int32_t start = firstColumn / step * step; start < end; start += step) {
        // At the last node both ends coincide and the increments become 0, so nothing is
        // extrapolated beyond the grid.
        const WKSPoint from = At(start, row), to = At(std::min(start + step, (columns - 1) * step), row);
        const double dx = (to.x - from.x) / step, dy = (to.y - from.y) / step;
        const int32_t first = std::max(start, firstColumn), last = std::min(start + step, end);
        for (int32_t i = first; i < last; ++i) {
            x[i - firstColumn] = from.x + (i - start) * dx;
            y[i - firstColumn] = from.y + (i - start) * dy;
        }
    }
}

WKSEnvelope PositionGrid::Bounds(const BlockPart& part) const {
    WKSEnvelope box;
    double xmin = INFINITY, ymin = INFINITY, xmax = -INFINITY, ymax = -INFINITY;
    const auto addPoint = [&](int32_t column, int32_t row) {
        const WKSPoint point = At(column, row);
        // Points without a finite position are left out. If no point remains, the box stays as
        // constructed, and windowOf tests it with IsEmpty.
        if (!std::isfinite(point.x) || !std::isfinite(point.y)) return;
        xmin = std::min(xmin, point.x), xmax = std::max(xmax, point.x);
        ymin = std::min(ymin, point.y), ymax = std::max(ymax, point.y);
    };
    // Positions are linear between the nodes: the ends and the nodes determine the bounds.
    const auto visit = [this](int32_t first, int32_t count, auto action) {
        action(first);
        // With step 4, first 3 and count 8, this visits 3, then the nodes 4 and 8, then 10. A
        // count of 1 visits the same index twice, which does not change the bounds.
        for (int32_t at = (first / step + 1) * step; at < first + count - 1; at += step) action(at);
        action(first + count - 1);
    };
    visit(part.row, part.rows, [&](int32_t row) { visit(part.column, part.columns, [&](int32_t column) { addPoint(column, row); }); });
    if (xmin <= xmax) box = {xmin, ymin, xmax, ymax};
    return box;
}

namespace {

LevelGrid gridOf(const NativePixels& source, int32_t level) {
    return source.findGrid ? source.findGrid(level) : LevelGrid::Stretched(source.width, source.height, level);
}

// The coarsest level whose pixels are no larger than the block's cells. Those of odd sizes are a little smaller than 2, 4, 8 ... pixels.
int32_t chooseLevel(const NativePixels& source, double cellWidth, double cellHeight, std::span<const rstResamplingTypes> methods) {
    constexpr double rounding = 1.001;
    const double scale = std::min(cellWidth, cellHeight) * rounding;
    // The negated test also sends a NaN size to level 0. One area method is enough to keep the
    // whole block at level 0, because all methods share one window.
    if (!(scale > 1) || std::any_of(methods.begin(), methods.end(), isArea)) return 0;
    // Tries one level beyond the safe power of two first, since its pixels may be just small
    // enough. A cell of 3.99 gives a scale of 3.994 and next = 2: that level is taken if its
    // pixels are at most 3.994 wide and high, otherwise findLevel(1) decides. The cap keeps the
    // conversion to an integer in range.
    const int32_t next = int32_t(std::log2(std::min(scale, 1e9))) + 1, level = source.findLevel(next);
    const LevelGrid grid = gridOf(source, level);
    const bool fits = grid.cellWidth <= cellWidth * rounding && grid.cellHeight <= cellHeight * rounding;
    return level < next || fits ? level : source.findLevel(next - 1);
}

// The state of one sampleBlock call. It refers to the caller's source, positions and methods, so
// it must not outlive them. The fields from `targets` on are filled in before run and stay
// unchanged while parts are processed.
struct Sampling {
    const NativePixels& source;
    const PositionGrid& positions;
    double cellWidth, cellHeight;
    std::span<const rstResamplingTypes> methods;
    int32_t level = 0;
    std::vector<PixelPlane> targets = {};
    LevelGrid grid = {};
    int32_t marginX = 0, marginY = 0;  // in pixels of the level
    StorageBlock block = {};
    bool isStorageKnown = false;
    double largestWindow = 0;  // pixels held at a time

    struct Window {  // of the level
        int32_t left = 0, top = 0, right = 0, bottom = 0;
        double size() const { return left < right && top < bottom ? double(right - left) * (bottom - top) : 0; }
    };

    void prepare() {
        grid = gridOf(source, level);
        block = level == 0 ? source.block : StorageBlock();
        isStorageKnown = block.width > 0;
        if (!isStorageKnown) block = {grid.width, 1};  // most files are stored in rows
        // `minWindow` pixels fit into the processor's cache, and memory of many MB is returned to the system after each window. But storage
        // blocks that a window cuts are decoded again for the next one.
        constexpr double maxWindow = 1 << 24, maxBytes = 1 << 24;
        // Four planes of 4 bytes give 2^24 / 16 = 1048576 pixels, three planes of 1 byte reach the
        // cap of 2097152. The result never exceeds maxWindow, as std::clamp requires below.
        const double minWindow = std::min(double(1 << 21), maxBytes / (double(targets.size()) * bytesPerPixel(pixelTypeOf(targets[0]))));
        largestWindow = isStorageKnown ? std::clamp(4.0 * block.width * block.height, minWindow, maxWindow) : maxWindow;
        for (const rstResamplingTypes method : methods) {
            // One window serves all methods, so the widest margin counts. The ratio expresses the
            // cell size in pixels of the level.
            marginX = std::max(marginX, samplingMargin(method, cellWidth / grid.cellWidth));
            marginY = std::max(marginY, samplingMargin(method, cellHeight / grid.cellHeight));
        }
    }

    Window windowOf(const BlockPart& part) const {
        const WKSEnvelope box = positions.Bounds(part);
        if (box.IsEmpty()) return {};
        // Limits the value before the conversion, since a distant position would not fit into an
        // int32_t. A box well beyond an edge gets both sides clipped to the same value, so its
        // window has size 0. NaN becomes 0.
        const auto clip = [](double value, int32_t limit) { return int32_t(value > 0 ? std::min(value, double(limit)) : 0); };
        // The pixels that contain the points after the shift, with a margin for rounding errors
        const auto first = [&](double position, int32_t margin, int32_t limit) {
            return clip(std::floor(position + samplingShift * 0.5) - margin, limit);
        };
        const auto end = [&](double position, int32_t margin, int32_t limit) {
            return clip(std::floor(position + samplingShift * 1.5) + 1 + margin, limit);
        };
        return {first((box.xmin - grid.x) / grid.cellWidth, marginX, grid.width),
                first((box.ymin - grid.y) / grid.cellHeight, marginY, grid.height),
                end((box.xmax - grid.x) / grid.cellWidth, marginX, grid.width),
                end((box.ymax - grid.y) / grid.cellHeight, marginY, grid.height)};
    }

    // Only clears the mask bits, because sampleBlock has already zeroed the data.
    void invalidate(const BlockPart& part) {
        for (const PixelPlane& plane : targets)
            for (int32_t row = part.row; row < part.row + part.rows; ++row)
                MaskBits::fill(plane.mask, size_t(row) * size_t(plane.width) + size_t(part.column), size_t(part.columns), false);
    }

    // The recursion ends because each split leaves fewer rows or columns, and a single cell is
    // filled however large its window is. Parts run one after another, so halves that meet within
    // a byte of the mask do not conflict.
    HRESULT run(const BlockPart& part) {
        const Window window = windowOf(part);
        if (window.size() == 0) {
            invalidate(part);
            return S_OK;
        }
        if (areRowsApart(part, window)) return runRows(part);
        return window.size() > largestWindow && (part.rows > 1 || part.columns > 1) ? runHalves(part) : fill(part, window);
    }

    // The cost of reading the window of a part: the pixels of all storage blocks that it touches, plus its own.
    double costOf(const BlockPart& part) const {
        const Window window = windowOf(part);
        if (window.size() == 0) return 0;
        // Rounds a range out to whole storage blocks: pixels 100 to 299 with a size of 128 touch
        // blocks 0 to 2, which is 3 * 128 = 384.
        const auto blockSpan = [](int32_t first, int32_t end, int32_t size) { return double((end - 1) / size - first / size + 1) * size; };
        return blockSpan(window.left, window.right, block.width) * blockSpan(window.top, window.bottom, block.height) + window.size();
    }

    // Whether most of the window lies between the block's rows, in storage blocks that need not be decoded.
    bool areRowsApart(const BlockPart& part, const Window& window) const {
        // A part of one row never passes the cost test below, as its cost is not under half of
        // itself. That keeps run and runRows from calling each other endlessly.
        if (!isStorageKnown || window.bottom - window.top < 2 * part.rows) return false;
        const double limit = costOf(part) / 2;
        double cost = 0;
        for (int32_t row = part.row; row < part.row + part.rows && cost < limit; ++row) cost += costOf({part.column, row, part.columns, 1});
        return cost < limit;
    }

    HRESULT runRows(const BlockPart& part) {
        for (int32_t row = part.row; row < part.row + part.rows; ++row) RETURN_IF_FAILED(run({part.column, row, part.columns, 1}));
        return S_OK;
    }

    // Cuts the part into an upper and a lower half, or a left and a right one, whichever takes less to read.
    HRESULT runHalves(const BlockPart& part) {
        BlockPart upper = part, lower = part, left = part, right = part;
        upper.rows = part.rows / 2;
        lower.row += upper.rows;
        lower.rows -= upper.rows;
        left.columns = part.columns / 2;
        right.column += left.columns;
        right.columns -= left.columns;
        // A side of length 1 cannot be cut, and run makes sure that the other one is longer. Five
        // rows become 2 and 3. Equal costs favour the cut by rows.
        const bool byRows = part.columns == 1 || (part.rows > 1 && costOf(upper) + costOf(lower) <= costOf(left) + costOf(right));
        RETURN_IF_FAILED(run(byRows ? upper : left));
        return run(byRows ? lower : right);
    }

    HRESULT fill(const BlockPart& part, const Window& area) {
        ComPtr<IPixelBlock> window;
        const rstPixelType type = pixelTypeOf(targets[0]);
        RETURN_IF_FAILED(makeBlock(int32_t(targets.size()), area.right - area.left, area.bottom - area.top, type, window));
        RETURN_IF_FAILED(source.read(area.left, area.top, level, window.get()));
        std::vector<PixelPlane> planes;
        for (size_t i = 0; i < targets.size(); ++i) {
            planes.push_back(planeOf(window.get(), int32_t(i)));
            // A null mask stands for a window whose pixels are all valid.
            if (planes[i].mask && MaskBits::isFull(planes[i].mask, 0, planes[i].count())) planes[i].mask = nullptr;
        }
        constexpr int32_t stripe = 16;  // rows, counted from the block's first one: no two stripes share a byte of a mask
        constexpr int64_t manyPixels = 1 << 19;  // more than a map tile: callers read tiles in parallel
        // Stripes are aligned to the block and not to the part. Rows 20 to 49 give stripes 1 to 3:
        // rows 20 to 31, 32 to 47 and 48 to 49. Sixteen rows take 2 * width whole bytes of a mask,
        // so workers can write without locks.
        const int32_t firstStripe = part.row / stripe, endRow = part.row + part.rows;
        const int32_t workers = int64_t(part.rows) * part.columns < manyPixels ? 1 : usefulWorkers();
        const ScopedOperation untracked(nullptr);  // the caller's tracker may only be usable on its own thread
        return runWorkers((endRow - 1) / stripe + 1 - firstStripe, workers, [&](int64_t item, int32_t) {
            const int32_t start = (firstStripe + int32_t(item)) * stripe, top = std::max(start, part.row);
            fillRows({part.column, top, part.columns, std::min(start + stripe, endRow) - top}, area, planes);
            return S_OK;
        });
    }

    PIXEL_LOOP void fillRows(const BlockPart& part, const Window& area, const std::vector<PixelPlane>& planes) const {
        const double scaleX = 1 / grid.cellWidth, scaleY = 1 / grid.cellHeight;
        const bool isWithin = grid.IsWithin(source.width, source.height);
        const size_t count = size_t(part.columns);
        // Local to the call, so that workers share no buffers.
        std::vector<double> x(count), y(count);
        const SamplePoints points{x.data(), y.data(), part.columns, cellWidth * scaleX, cellHeight * scaleY};
        for (int32_t row = part.row; row < part.row + part.rows; ++row) {
            positions.Row(row, part.column, part.columns, x.data(), y.data());
            // Has to precede the conversion below, while x and y are still in pixels of the
            // dataset. The negated test catches NaN positions too.
            for (size_t i = 0; !isWithin && i < count; ++i)  // pixels of the level are invalid where they extend beyond the dataset
                if (!(x[i] >= 0 && x[i] < source.width && y[i] >= 0 && y[i] < source.height)) x[i] = NAN;
            // From pixels of the dataset to pixels of the level, counted from the window's corner,
            // because the planes hold only the window.
            for (size_t i = 0; i < count; ++i) x[i] = (x[i] - grid.x) * scaleX - area.left, y[i] = (y[i] - grid.y) * scaleY - area.top;
            const size_t first = size_t(row) * size_t(positions.width) + size_t(part.column);
            for (size_t i = 0; i < targets.size(); ++i) samplePixels(planes[i], methods[i], points, targets[i], first);
        }
    }
};

}

// Plane i of the block is sampled with methods[i], so at least one method is needed and the block
// must have the size of the position grid. Each plane needs a mask, or the call fails with
// E_INVALIDARG.
HRESULT sampleBlock(const NativePixels& source, const PositionGrid& positions, double cellWidth, double cellHeight,
                    std::span<const rstResamplingTypes> methods, IPixelBlock* block) {
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(block->get_PixelType(0, &type));
    // Interpolates in the wider of the two types: heights read as floating point keep their fractions, narrow pixels are converted once.
    const rstPixelType workType = type <= rstPixelF64 && source.type <= rstPixelF64 ? MaxPixelType(type, source.type) : type;
    ComPtr<IPixelBlock> target = block;
    // Works in a separate block if the working type does not fit the caller's pixels. Types up to
    // rstPixelU8 with the same bytes per pixel are written directly.
    if (bytesPerPixel(workType) != bytesPerPixel(type) || (workType != type && workType > rstPixelU8))
        RETURN_IF_FAILED(makeBlock(int32_t(methods.size()), positions.width, positions.height, workType, target));

    Sampling sampling{source, positions, cellWidth, cellHeight, methods, chooseLevel(source, cellWidth, cellHeight, methods)};
    for (size_t i = 0; i < methods.size(); ++i) {
        sampling.targets.push_back(planeOf(target.get(), int32_t(i)));
        const PixelPlane& plane = sampling.targets[i];
        if (!plane || !plane.mask) return E_INVALIDARG;
        std::memset(plane.data, 0, plane.count() * size_t(bytesPerPixel(plane.type)) * size_t(plane.values));
    }
    sampling.prepare();
    RETURN_IF_FAILED(sampling.run({0, 0, positions.width, positions.height}));
    // A separate block is converted only after all parts succeeded, so a failure before that
    // leaves the caller's pixels as they were.
    return target.get() == block ? S_OK : Convert(query<IPixelBlock3>(target).get(), query<IPixelBlock3>(block).get(), 0);
}

}
