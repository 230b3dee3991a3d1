/*
 * Checks flow partition, D-infinity and the direction helpers against results worked out from
 * small neighbourhoods. Neighbourhood builds the 17 numbers with distance 1 throughout, so a drop
 * of 50 is a slope of 1; share collects the eight shares as integers for comparison.
 */
#include "pixelops/flow.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>

inline namespace tessarin {

using testing::ElementsAre;

namespace {

struct Neighbourhood {
    uint16_t values[17] = {};
    explicit Neighbourhood(std::initializer_list<int> drops, int direction = 0) {
        int k = 0;
        // Drops that are not listed stay 0, so those neighbours are level.
        for (const int drop : drops) values[2 * k++] = uint16_t(drop);
        for (k = 0; k < 8; ++k) values[2 * k + 1] = 1;
        values[16] = uint16_t(direction);
    }
};

std::vector<int> share(norvFlowPartitionType type, const Neighbourhood& cell) {
    uint8_t shares[8];
    FlowPartitionHelper(type).ComputePartitions(cell.values, shares);
    return {shares, shares + 8};
}

TEST(Flow, isSharedAmongLowerNeighbours) {
    EXPECT_THAT(share(norvFlowMinimumExponent, Neighbourhood({50, 25, 10})), ElementsAre(133, 44, 23, 0, 0, 0, 0, 0));
    // The exponents are 10, 5.55 and 2.88 for slopes 1, 0.5 and 0.2, so the steepest neighbour
    // takes nearly everything.
    EXPECT_THAT(share(norvFlowSlopeExponent, Neighbourhood({50, 25, 10})), ElementsAre(195, 3, 2, 0, 0, 0, 0, 0));
    EXPECT_THAT(share(norvFlowMinimumExponent, Neighbourhood({}, 4)), ElementsAre(0, 0, 200, 0, 0, 0, 0, 0));
    const uint8_t drops[8] = {50, 25, 10}, level[8] = {};
    uint8_t shares[8];
    FlowPartitionHelper(norvFlowMinimumExponent).ComputePartitions(drops, shares);
    EXPECT_THAT(shares, ElementsAre(133, 44, 23, 0, 0, 0, 0, 0));
    FlowPartitionHelper(norvFlowMinimumExponent).ComputePartitions(level, shares);
    EXPECT_THAT(shares, ElementsAre(133, 44, 23, 0, 0, 0, 0, 0));  // unchanged
    // 3 is not the code of a single neighbour, so there is no direction to fall back on.
    EXPECT_THAT(share(norvFlowMinimumExponent, Neighbourhood({}, 3)), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0));
}

TEST(Flow, takesTheSteepestFacet) {
    // In the first case the slope is 1 to the east and 0.5 from there to the southeast: atan(0.5)
    // = 26.565 degrees below 360, and sqrt(1.25) = 1.118.
    const struct { Neighbourhood cell; float angle, slope; } cases[] = {
        {Neighbourhood({50, 75}), 333.4349f, 1.118034f}, {Neighbourhood({50}), 0, 1}, {Neighbourhood({0, 0, 0, 0, 0, 0, 50, 50}), 90, 1}};
    for (const auto& [cell, angle, slope] : cases) {
        EXPECT_NEAR(ComputeDinfinity(cell.values, norvFlowAngle), angle, 1e-4);
        EXPECT_NEAR(ComputeDinfinity(cell.values, norvFlowSlope), slope, 1e-6);
    }
    EXPECT_EQ(ComputeDinfinity(Neighbourhood({}, 3).values, norvFlowAngle), -1);
}

TEST(Flow, reachesTheNeighboursOfAnAngle) {
    EXPECT_TRUE(CanFlow(0, 0) && !CanFlow(0, 1) && CanFlow(22.5f, 0) && CanFlow(22.5f, 7) && !CanFlow(-1, 0) && !CanFlow(405, 0));
    EXPECT_NEAR(FlowProportion(22.5f, 0), 0.5, 1e-6);
    // The chosen direction must be a single code and one of those in the set; the empty set is
    // left out.
    for (int set = 1; set < 256; ++set)
        EXPECT_TRUE(FlowDirectionLUT()[set] & set && FlowDirectionIndex(FlowDirectionLUT()[set]) >= 0) << set;
}

}

}
