#include "Modules/raster/BlockSampler.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include "pixelops/MaskBits.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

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
    columns = (width + step - 2) / step + 1;
    rows = (height + step - 2) / step + 1;
    nodes.resize(size_t(columns) * size_t(rows));
}

WKSPoint PositionGrid::At(int32_t column, int32_t row) const {
    const int32_t i = std::min(column / step, std::max(columns - 2, 0)), j = std::min(row / step, std::max(rows - 2, 0));
    const double fx = double(column - i * step) / step, fy = double(row - j * step) / step;
    const int32_t right = columns > 1 ? 1 : 0, below = rows > 1 ? columns : 0;
    const WKSPoint* node = &nodes[size_t(j) * size_t(columns) + size_t(i)];
    const auto between = [&](double WKSPoint::* axis) {
        const double upper = node[0].*axis + (node[right].*axis - node[0].*axis) * fx;
        return upper + (node[below].*axis + (node[below + right].*axis - node[below].*axis) * fx - upper) * fy;
    };
    return {between(&WKSPoint::x), between(&WKSPoint::y)};
}

void PositionGrid::Row(int32_t row, double* x, double* y) const {
    if (step == 1) {
        const WKSPoint* node = &nodes[size_t(row) * size_t(columns)];
        for (int32_t i = 0; i < width; ++i) x[i] = node[i].x, y[i] = node[i].y;
        return;
    }
    for (int32_t first = 0; first < width; first += step) {
        const int32_t count = std::min(step, width - first);
        const WKSPoint from = At(first, row), to = At(std::min(first + step, (columns - 1) * step), row);
        const double dx = (to.x - from.x) / step, dy = (to.y - from.y) / step;
        for (int32_t i = 0; i < count; ++i) x[first + i] = from.x + i * dx, y[first + i] = from.y + i * dy;
    }
}

WKSEnvelope PositionGrid::Bounds(int32_t firstRow, int32_t rowCount) const {
    WKSEnvelope box;
    double xmin = INFINITY, ymin = INFINITY, xmax = -INFINITY, ymax = -INFINITY;
    const int32_t lastRow = firstRow + rowCount - 1;
    const auto look = [&](int32_t row) {
        for (int32_t i = 0; i < columns; ++i) {
            const WKSPoint point = At(std::min(i * step, width - 1), row);
            if (!std::isfinite(point.x) || !std::isfinite(point.y)) continue;
            xmin = std::min(xmin, point.x), xmax = std::max(xmax, point.x);
            ymin = std::min(ymin, point.y), ymax = std::max(ymax, point.y);
        }
    };
    look(firstRow);
    for (int32_t row = (firstRow / step + 1) * step; row < lastRow; row += step) look(row);
    look(lastRow);
    if (xmin <= xmax) box = {xmin, ymin, xmax, ymax};
    return box;
}

namespace {

constexpr double largestWindow = 1 << 24;  // native pixels held at a time

// The coarsest level whose pixels are no larger than the block's cells.
int32_t chooseLevel(const NativePixels& source, double cellWidth, double cellHeight, std::span<const rstResamplingTypes> methods) {
    if (std::any_of(methods.begin(), methods.end(), isArea)) return 0;
    const double scale = std::min(cellWidth, cellHeight) * 1.001;
    return scale >= 2 ? source.findLevel(int32_t(std::log2(std::min(scale, 1e9)))) : 0;
}

struct Sampling {
    const NativePixels& source;
    const PositionGrid& positions;
    double cellWidth, cellHeight;
    std::span<const rstResamplingTypes> methods;
    int32_t level = 0;
    std::vector<PixelPlane> targets;
    std::vector<double> x, y;

    void invalidate(int32_t firstRow, int32_t rowCount) {
        for (const PixelPlane& plane : targets)
            MaskBits::fill(plane.mask, size_t(firstRow) * size_t(plane.width), size_t(rowCount) * size_t(plane.width), false);
    }

    HRESULT run(int32_t firstRow, int32_t rowCount) {
        const LevelGrid grid = source.findGrid ? source.findGrid(level) : LevelGrid::Stretched(source.width, source.height, level);
        const double scaleX = 1 / grid.cellWidth, scaleY = 1 / grid.cellHeight;
        const bool isWithin = grid.IsWithin(source.width, source.height);
        const SamplePoints cell{nullptr, nullptr, positions.width, cellWidth * scaleX, cellHeight * scaleY};
        int32_t marginX = 0, marginY = 0;
        for (const rstResamplingTypes method : methods) {
            marginX = std::max(marginX, samplingMargin(method, cell.cellWidth));
            marginY = std::max(marginY, samplingMargin(method, cell.cellHeight));
        }
        const WKSEnvelope box = positions.Bounds(firstRow, rowCount);
        const auto clip = [](double value, int32_t limit) { return int32_t(value > 0 ? std::min(value, double(limit)) : 0); };
        const int32_t left = clip(std::floor((box.xmin - grid.x) * scaleX) - marginX, grid.width);
        const int32_t right = clip(std::ceil((box.xmax - grid.x) * scaleX) + marginX, grid.width);
        const int32_t top = clip(std::floor((box.ymin - grid.y) * scaleY) - marginY, grid.height);
        const int32_t bottom = clip(std::ceil((box.ymax - grid.y) * scaleY) + marginY, grid.height);
        if (box.IsEmpty() || left >= right || top >= bottom) {
            invalidate(firstRow, rowCount);
            return S_OK;
        }
        if (double(right - left) * (bottom - top) > largestWindow && rowCount > 1) {
            RETURN_IF_FAILED(run(firstRow, rowCount / 2));
            return run(firstRow + rowCount / 2, rowCount - rowCount / 2);
        }

        ComPtr<IPixelBlock> window;
        RETURN_IF_FAILED(makeBlock(int32_t(targets.size()), right - left, bottom - top, typeOf(targets[0]), window));
        RETURN_IF_FAILED(source.read(left, top, level, window.get()));
        std::vector<PixelPlane> planes;
        for (size_t i = 0; i < targets.size(); ++i) {
            planes.push_back(planeOf(window.get(), int32_t(i)));
            if (planes[i].mask && MaskBits::isFull(planes[i].mask, 0, planes[i].count())) planes[i].mask = nullptr;
        }
        SamplePoints points = cell;
        points.x = x.data();
        points.y = y.data();
        for (int32_t row = firstRow; row < firstRow + rowCount; ++row) {
            positions.Row(row, x.data(), y.data());
            for (size_t i = 0; !isWithin && i < x.size(); ++i)  // pixels of the level that stand out show nothing there
                if (!(x[i] >= 0 && x[i] < source.width && y[i] >= 0 && y[i] < source.height)) x[i] = NAN;
            for (size_t i = 0; i < x.size(); ++i) x[i] = (x[i] - grid.x) * scaleX - left, y[i] = (y[i] - grid.y) * scaleY - top;
            for (size_t i = 0; i < targets.size(); ++i) samplePixels(planes[i], methods[i], points, targets[i], size_t(row) * x.size());
        }
        return S_OK;
    }

    static rstPixelType typeOf(const PixelPlane& plane) {
        return plane.values == 1 ? plane.type : rstPixelType(plane.values << 8 | plane.type);
    }
};

}

HRESULT sampleBlock(const NativePixels& source, const PositionGrid& positions, double cellWidth, double cellHeight,
                    std::span<const rstResamplingTypes> methods, IPixelBlock* block) {
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(block->get_PixelType(0, &type));
    // Interpolated in the wider of the two types: heights read as floating point keep their fractions, narrow pixels are cut once.
    const rstPixelType work = type <= rstPixelF64 && source.type <= rstPixelF64 ? MaxPixelType(type, source.type) : type;
    ComPtr<IPixelBlock> target = block;
    if (bytesPerPixel(work) != bytesPerPixel(type) || (work != type && work > rstPixelU8))
        RETURN_IF_FAILED(makeBlock(int32_t(methods.size()), positions.width, positions.height, work, target));

    Sampling sampling{source, positions, cellWidth, cellHeight, methods, chooseLevel(source, cellWidth, cellHeight, methods), {}, {}, {}};
    for (size_t i = 0; i < methods.size(); ++i) {
        sampling.targets.push_back(planeOf(target.get(), int32_t(i)));
        const PixelPlane& plane = sampling.targets[i];
        if (!plane || !plane.mask) return E_INVALIDARG;
        std::memset(plane.data, 0, plane.count() * size_t(bytesPerPixel(plane.type)) * size_t(plane.values));
    }
    sampling.x.resize(size_t(positions.width));
    sampling.y.resize(size_t(positions.width));
    RETURN_IF_FAILED(sampling.run(0, positions.height));
    return target.get() == block ? S_OK : Convert(query<IPixelBlock3>(target).get(), query<IPixelBlock3>(block).get(), 0);
}

}
