/*
 * Spreads the values of terrain cells over the pixels that they cover, and turns the sums into the
 * output grids. Every cell is a quadrilateral between four nodes, and its exact overlap with a
 * pixel is the weight of its contribution. A first pass notes which lines the blocks of cells
 * reach; a second one lets workers handle stripes of pixel rows, skip blocks that do not reach
 * them, and pass the sums to a callback that can finish the pixels.
 */
#include "sar/terrain/PixelSums.h"
#include <algorithm>
#include <limits>

inline namespace tessarin {

namespace TerrainFlattening {

// Area below the segment inside the unit square, where heights are cut off at 0 and 1. The segment
// has to run from left to right. It is first clipped at the sides, then at the bottom, and last
// split where it crosses the top.
double ComputeAreaUnderSegment(double leftX, double leftY, double rightX, double rightY) {
    if (leftX > rightX) throw std::runtime_error("invalid call");
    constexpr double tiny = std::numeric_limits<double>::epsilon();
    if (rightX < 0 || leftX > 1 || (leftY <= 0 && rightY <= 0) || rightX - leftX < tiny) return 0;
    const double slope = (rightY - leftY) / (rightX - leftX);
    // The height has to be corrected before leftX is overwritten, as the correction depends on it.
    if (leftX < 0) leftY -= leftX * slope, leftX = 0;
    if (rightX > 1) rightY = leftY + (1 - leftX) * slope, rightX = 1;
    if (leftY <= 0 && rightY <= 0) return 0;
    if (leftY >= 1 && rightY >= 1) return rightX - leftX;
    // Has to precede the steps below, which divide by the slope.
    if (std::abs(slope) < tiny) return (rightX - leftX) * std::clamp(leftY, 0.0, 1.0);
    // A segment from (0, -1) to (1, 1) has a slope of 2 and starts to count at x = 0.5, which
    // leaves a triangle of 0.25.
    if (leftY < 0) leftX = rightX - rightY / slope, leftY = 0;
    if (rightY < 0) rightX = leftX - leftY / slope, rightY = 0;
    if (leftY > 1) {
        // Left of the crossing the full height of 1 counts: from (0, 2) to (1, 0) it is at 0.5,
        // and the area is 0.5 + 0.25 = 0.75.
        const double crossing = rightX + (1 - rightY) / slope;
        return (crossing - leftX) + (rightX - crossing) * (rightY + 1) / 2;
    }
    if (rightY <= 1) return (rightX - leftX) * (leftY + rightY) / 2;
    const double crossing = leftX + (1 - leftY) / slope;
    return (crossing - leftX) * (leftY + 1) / 2 + (rightX - crossing);
}

// Goes around the outline and adds the areas below edges that run to the right and subtracts those
// below edges that run to the left, so that the enclosed part remains. For a cell equal to the
// pixel, one edge gives 1 and the others 0. The sign depends on the direction of the outline and
// is dropped.
double ComputeQuadPixelOverlap(int32_t column, int32_t row, const ImagePoint (&corners)[4]) {
    double sum = 0;
    for (int k = 0; k < 4; ++k) {
        const ImagePoint &from = corners[k], &to = corners[(k + 1) % 4];
        const double fromX = from.column - column, fromY = from.line - row, toX = to.column - column, toY = to.line - row;
        sum += toX >= fromX ? ComputeAreaUnderSegment(fromX, fromY, toX, toY) : -ComputeAreaUnderSegment(toX, toY, fromX, fromY);
    }
    return std::abs(sum);
}

namespace {

constexpr int64_t blockLength = 64;  // nodes of a row that are skipped together
constexpr int32_t stripeHeight = 16; // rows of pixels that belong to one thread

struct Cell {
    ImagePoint corners[4];  // around
    const Node& node;

    Cell(const Node* above, const Node* current) : node(*current) {
        // Neighbours in this list have to be neighbours on the outline, because the overlap is
        // computed edge by edge.
        const Node* cornerNodes[] = {current, above, above + 1, current + 1};
        for (int k = 0; k < 4; ++k) corners[k] = {cornerNodes[k]->column, cornerNodes[k]->line};
    }
    // The values of a cell come from its first node, which therefore needs flags; the other three
    // only contribute their positions.
    static bool isKnown(const Node* above, const Node* current) {
        return current[0].flags && current[1].isPlaced && above[0].isPlaced && above[1].isPlaced;
    }
    double area() const {  // in pixels, of the two triangles
        const auto triangle = [&](int k) {
            const ImagePoint &a = corners[k], &b = corners[1], &c = corners[3];
            return std::abs((b.column - a.column) * (c.line - a.line) - (b.line - a.line) * (c.column - a.column)) / 2;
        };
        // Corners 1 and 3 are the shared diagonal. Both areas are positive, so they do not cancel
        // if the cell is folded.
        return triangle(0) + triangle(2);
    }
};

// The lines that the cells of a block reach.
struct Reach {
    // Starts as an empty range, so a block without known cells fails the comparison with every
    // stripe.
    double first = std::numeric_limits<double>::infinity(), last = -first;
    void add(double line) {
        first = std::min(first, line);
        last = std::max(last, line);
    }
};

// The first of the sums belongs to the window's row `firstRow`.
void distributeCells(const Cell& cell, const TileWindow& window, int32_t firstRow, int32_t endRow, Grid<PixelSum>& sums) {
    const double area = cell.area();
    const auto& [a, b, c, d] = cell.corners;
    const auto [left, right] = std::minmax({a.column, b.column, c.column, d.column});
    const auto [top, bottom] = std::minmax({a.line, b.line, c.line, d.line});
    // Clamps before converting, since a cell may lie so far outside that its position does not fit
    // into 32 bits.
    const auto within = [](double value, int32_t first, int32_t end) { return int32_t(std::clamp(value, double(first), double(end))); };
    const int32_t rowBegin = within(std::floor(top) - window.firstRow, firstRow, endRow);
    const int32_t rowEnd = within(std::ceil(bottom) - window.firstRow, firstRow, endRow);
    const int32_t columnBegin = within(std::floor(left) - window.firstColumn, 0, window.columns);
    const int32_t columnEnd = within(std::ceil(right) - window.firstColumn, 0, window.columns);
    const Node& node = cell.node;
    for (int32_t row = rowBegin; row < rowEnd; ++row)
        for (int32_t column = columnBegin; column < columnEnd; ++column) {
            const double weight = ComputeQuadPixelOverlap(column + window.firstColumn, row + window.firstRow, cell.corners);
            if (weight == 0) continue;
            PixelSum& sum = sums[row - firstRow][column];
            sum.flags |= node.flags;
            sum.covered += weight;
            // Ground that is only in shadow counts as covering the pixel, but contributes neither
            // area nor angles.
            if (node.flags == ShadowNode) continue;
            const auto share = float(weight);
            sum.weight += weight;
            // Areas are divided among the pixels: a cell of 4 pixels with an area of 200 gives 25
            // to a pixel that it overlaps by 0.5. The angles below are not divided but weighted,
            // and become means when the sums are finished.
            sum.gamma0Area += weight * node.gamma0Area / area;
            sum.sigma0Area += weight * node.sigma0Area / area;
            sum.localIncidenceAngle += share * node.localIncidenceAngle;
            sum.referenceIncidenceAngle += share * node.referenceIncidenceAngle;
            sum.terrainSlope += share * node.terrainSlope;
            sum.foreshortening += share * node.foreshortening;
            sum.depressionAngle += share * node.depressionAngle;
        }
}

}

// Every thread has rows of pixels of its own and visits the cells that reach them. This needs no locks, and the sums do not depend on the
// number of threads.
bool distributeCells(const NodeGrid& nodes, const TileWindow& window, const FinishSums& finish) {
    const int64_t blocks = (nodes.columns() + blockLength - 1) / blockLength;
    // Needs a row of at least 1, as cells lie between a row and the one before it. The last column
    // is left out because it has no neighbour to the right.
    const auto visit = [&](int64_t row, int64_t block, auto&& process) {
        const auto [begin, end] = nodes.span(row);
        const Node *above = nodes[row - 1], *current = nodes[row];
        for (int64_t column = std::max(block * blockLength, begin), stop = std::min({(block + 1) * blockLength, end, nodes.columns() - 1});
             column < stop; ++column)
            if (Cell::isKnown(above + column, current + column)) process(above + column, current + column);
    };
    Grid<Reach> reaches(nodes.rows(), blocks, Reach());
    // Each call writes only to its own row of reaches, so the rows can run in parallel.
    const bool completed = forRows(nodes.rows(), [&](int64_t row) {
        for (int64_t block = 0; row > 0 && block < blocks; ++block)
            visit(row, block, [&](const Node* above, const Node* current) {
                for (const Node* corner : {above, above + 1, current, current + 1}) reaches[row][block].add(corner->line);
            });
    });
    if (!completed) return false;

    const int32_t workers = usefulWorkers();
    // A worker keeps its grid for all its stripes, which is why it has to be cleared before each
    // further one.
    std::vector<Grid<PixelSum>> sums{size_t(workers)};
    const int32_t stripes = (window.rows + stripeHeight - 1) / stripeHeight;
    return runWorkers(stripes, workers, [&](int64_t stripe, int32_t worker) {
        // Rows are relative to the window here: 40 rows give the stripes 0 to 16, 16 to 32 and 32
        // to 40.
        const int32_t firstRow = int32_t(stripe) * stripeHeight, endRow = std::min(firstRow + stripeHeight, window.rows);
        Grid<PixelSum>& workerSums = sums[size_t(worker)];
        if (workerSums.empty()) workerSums = {stripeHeight, window.columns, PixelSum()};
        else workerSums.fill(PixelSum());
        for (int64_t row = 1; row < nodes.rows(); ++row)
            for (int64_t block = 0; block < blocks; ++block) {
                const Reach& reach = reaches[row][block];
                // Nodes have lines of the whole image, so the first row of the window is added to
                // the stripe.
                if (!(reach.last >= window.firstRow + firstRow && reach.first <= window.firstRow + endRow)) continue;
                visit(row, block, [&](const Node* above, const Node* current) {
                    distributeCells(Cell(above, current), window, firstRow, endRow, workerSums);
                });
            }
        // Runs on the worker's thread, at the same time as others, so the callback may only write
        // to the rows it is given.
        finish(firstRow, endRow - firstRow, workerSums);
        return S_OK;
    }) >= 0;
}

void finishPixels(const Scene& scene, const PixelSum* sums, int64_t row, bool onMap, TileGeometry& geometry) {
    const double noData = scene.outputNoData, minArea = scene.pixelArea * areaThreshold;
    for (int64_t column = 0; column < geometry.illuminatedArea.columns(); ++column) {
        const PixelSum& sum = sums[column];
        const auto set = [&](Grid<double>& grid, double value) {
            // Grids that were not requested are empty, and values that are not finite become no
            // data.
            if (!grid.empty()) grid[row][column] = std::isfinite(value) ? value : noData;
        };
        const auto mean = [&](float value) { return sum.reached() ? value / sum.weight : NAN; };
        const double coverage = std::min(sum.covered, 1.0);  // the ground is assumed to continue where its heights end
        // With a coverage of 0.5, a sum of 40 becomes 80. Where cells overlap in layover, the
        // coverage stays at 1 and their areas add up. Without coverage, 0 / 0 gives NaN and thus
        // no data.
        const double gamma0Area = sum.gamma0Area / coverage, sigma0Area = sum.sigma0Area / coverage;
        set(geometry.localIncidenceAngleGrid, mean(sum.localIncidenceAngle));
        set(geometry.foreshorteningRatioGrid, mean(sum.foreshortening));
        set(geometry.terrainSlopeGrid, mean(sum.terrainSlope));
        set(geometry.lookAngleGrid, 90 - mean(sum.depressionAngle));
        // In radar coordinates the mean is written as it is, so a pixel that was not reached gets
        // NaN here instead of no data.
        if (onMap) set(geometry.referenceIncidenceAngleGrid, mean(sum.referenceIncidenceAngle));
        else if (!geometry.referenceIncidenceAngleGrid.empty())
            geometry.referenceIncidenceAngleGrid[row][column] = mean(sum.referenceIncidenceAngle);

        MaskClass pixelClass = NoGeometry;
        bool isLit = sum.reached();
        if (isLit) {
            pixelClass = sum.maskClass();
            // A pixel with too little illuminated area is treated as shadow, and as both if it was
            // layover. Only requested areas are judged, and the negated comparisons include NaN.
            if (pixelClass != Shadow && pixelClass != LayoverAndShadow &&
                ((scene.gamma0Requested && !(gamma0Area >= minArea)) || (scene.sigma0Requested && !(sigma0Area >= minArea))))
                pixelClass = pixelClass == Layover ? LayoverAndShadow : Shadow;
            // In map coordinates, pixels in shadow keep their areas; in radar coordinates they
            // become no data.
            isLit = onMap || (pixelClass != Shadow && pixelClass != LayoverAndShadow);
            // The weights are positive, so the sum of the slopes has the sign of their mean and
            // needs no division.
            if ((pixelClass == Foreshortened || pixelClass == NotDistorted) && !geometry.terrainSlopeGrid.empty())
                pixelClass = sum.terrainSlope > 0 ? Foreshortened : NotDistorted;
        }
        set(geometry.illuminatedArea, isLit ? gamma0Area : NAN);
        set(geometry.sigma0Area, isLit ? sigma0Area : NAN);
        if (!geometry.layoverShadowMask.empty()) geometry.layoverShadowMask[row][column] = pixelClass;
    }
}

// Leaves the same result as if no ground had reached the tile, for callers that find no heights.
// The mask has a class of its own for this instead of the no data value.
void setToNoData(const Scene& scene, TileGeometry& geometry) {
    for (auto* grid : {&geometry.illuminatedArea, &geometry.sigma0Area, &geometry.localIncidenceAngleGrid,
                       &geometry.referenceIncidenceAngleGrid, &geometry.foreshorteningRatioGrid, &geometry.terrainSlopeGrid,
                       &geometry.lookAngleGrid})
        grid->fill(scene.outputNoData);
    geometry.layoverShadowMask.fill(NoGeometry);
}

}

}
