// Shadow and layover: slopes that face away cast shadows on the ground behind them, and slopes that lean over appear together with ground
// in front of them.
#include <algorithm>
#include <atomic>
#include "sar/terrain/TerrainNodes.h"

inline namespace tessarin {

namespace TerrainFlattening {

namespace {

constexpr int newFlagShift = 4;  // flags added by the search are shifted by this many bits, so that they start no search themselves

// How the positions in the image change from one node to the next.
struct Trend {
    double lineDown = 0, lineAcross = 0, rangeDown = 0, rangeAcross = 0;

    explicit Trend(const NodeGrid& nodes) {
        constexpr int64_t stride = 16;  // a sample is sufficient
        double downCount = 0, acrossCount = 0;
        for (int64_t row = 0; row + 1 < nodes.rows(); row += stride)
            for (int64_t column = nodes.span(row).begin; column + 1 < nodes.span(row).end; column += stride) {
                const Node &node = nodes[row][column], &below = nodes[row + 1][column], &right = nodes[row][column + 1];
                if (node.flags && below.flags) {
                    ++downCount;
                    lineDown += below.line - node.line;
                    rangeDown += below.ellipsoidSlantRange - node.ellipsoidSlantRange;
                }
                if (node.flags && right.flags) {
                    ++acrossCount;
                    lineAcross += right.line - node.line;
                    rangeAcross += right.ellipsoidSlantRange - node.ellipsoidSlantRange;
                }
            }
        lineDown /= downCount, rangeDown /= downCount, lineAcross /= acrossCount, rangeAcross /= acrossCount;
    }
};

// The nodes that the satellite saw at the same time as a given node are in a narrow band across the grid. It is followed outwards, a column
// at a time, or a row if it runs along columns.
class Band {
public:
    explicit Band(const Trend& trend) : alongRow(std::abs(trend.lineDown) >= std::abs(trend.lineAcross)) {
        linesPerNode = alongRow ? trend.lineDown : trend.lineAcross;
        drift = -(alongRow ? trend.lineAcross : trend.lineDown) / linesPerNode;
        const double range = alongRow ? trend.rangeAcross + drift * trend.rangeDown : trend.rangeDown + drift * trend.rangeAcross;
        outwards = range > 0 ? 1 : -1;
    }

    // Ends at the first step without a node for which `isHidden` is true. `direction` is 1 away from the satellite, -1 towards it.
    template<typename IsHidden>
    void follow(NodeGrid& nodes, int64_t row, int64_t column, double firstLine, double lastLine, int direction, int8_t flag,
                const IsHidden& isHidden) const {
        constexpr double slack = 2;  // nodes by which relief and the curvature of the earth displace the band
        const double line = nodes[row][column].line;
        const auto [lowest, highest] = std::minmax({(firstLine - line) / linesPerNode, (lastLine - line) / linesPerNode});
        const int64_t start = alongRow ? column : row, side = alongRow ? row : column;
        const int64_t steps = alongRow ? nodes.columns() : nodes.rows(), width = alongRow ? nodes.rows() : nodes.columns();
        const int64_t stride = direction * outwards;
        for (int64_t index = start + stride; index >= 0 && index < steps; index += stride) {
            const double centre = double(side) + drift * double(index - start);
            const auto first = std::max(int64_t(std::ceil(centre + lowest - slack)), int64_t(0));
            const auto last = std::min(int64_t(std::floor(centre + highest + slack)), width - 1);
            bool anyHidden = false;
            for (int64_t across = first; across <= last; ++across) {
                Node& node = alongRow ? nodes[across][index] : nodes[index][across];
                const std::atomic_ref<int8_t> flags(node.flags);
                const int8_t oldFlags = flags.load(std::memory_order_relaxed);
                if (!oldFlags || !(node.line >= firstLine && node.line <= lastLine) || !isHidden(node)) continue;
                anyHidden = true;
                if (!(oldFlags & flag)) flags.fetch_or(flag, std::memory_order_relaxed);
            }
            if (!anyHidden) return;
        }
    }

private:
    bool alongRow;
    int outwards;
    double linesPerNode, drift;  // lines per node across the band; nodes by which the band shifts with each step
};

}

bool extendLayoverAndShadowGeometry(NodeGrid& nodes) {
    const Trend trend(nodes);
    if (!std::isfinite(trend.lineDown + trend.lineAcross) || (trend.lineDown == 0 && trend.lineAcross == 0)) return true;
    const Band band(trend);
    const bool completed = forRows(nodes.rows(), [&](int64_t row) {
        for (int64_t column = nodes.span(row).begin; column < nodes.span(row).end; ++column) {
            Node& seed = nodes[row][column];
            const int8_t flags = std::atomic_ref(seed.flags).load(std::memory_order_relaxed);
            if (!(flags & (ShadowNode | LayoverNode))) continue;
            double firstLine = seed.line, lastLine = seed.line;
            for (int64_t r = std::max(row - 1, int64_t(0)); r <= std::min(row + 1, nodes.rows() - 1); ++r)
                for (int64_t c = std::max(column - 1, int64_t(0)); c <= std::min(column + 1, nodes.columns() - 1); ++c) {
                    if (!nodes[r][c].isPlaced) continue;
                    firstLine = std::min(firstLine, nodes[r][c].line);
                    lastLine = std::max(lastLine, nodes[r][c].line);
                }
            if (flags & LayoverNode)
                band.follow(nodes, row, column, firstLine, lastLine, -1, LayoverNode << newFlagShift, [&](const Node& node) {
                    return node.ellipsoidSlantRange < seed.ellipsoidSlantRange && node.slantRange >= seed.slantRange;
                });
            if (flags & ShadowNode)
                band.follow(nodes, row, column, firstLine, lastLine, 1, ShadowNode << newFlagShift, [&](const Node& node) {
                    return node.ellipsoidSlantRange > seed.ellipsoidSlantRange && node.depressionAngle >= seed.depressionAngle;
                });
        }
    });
    return completed && forRows(nodes.rows(), [&](int64_t row) {
               for (int64_t column = nodes.span(row).begin; column < nodes.span(row).end; ++column) {
                   int8_t& flags = nodes[row][column].flags;
                   flags = int8_t((flags | flags >> newFlagShift) & (ShadowNode | LayoverNode | FacingNode | ComputedNode));
               }
           });
}

}

}
