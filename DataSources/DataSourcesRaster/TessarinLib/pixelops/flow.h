// How water leaves a cell of an elevation grid. Neighbours count clockwise from the east: 0 east, 1 southeast, … 7 northeast; the code of
// neighbour k is 1 << k. A neighbourhood is 17 numbers: drop and distance of each neighbour, then the code of the cell's own direction. The
// slope to a neighbour is 0.02 * drop / distance.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Shares a cell's water out among its neighbours.
class TESSARIN_API FlowPartitionHelper {
public:
    explicit FlowPartitionHelper(norvFlowPartitionType type = norvFlowSlopeExponent);
    double Partition(double slope) const;  // exponent for this slope: the larger, the more the steepest neighbour gets

    // shares: receives the share of each neighbour in 1/200 of the flow. drops: the drop to each neighbour over a distance of 200; if all
    // are 0, the shares are unchanged. Always returns 0.
    int32_t ComputePartitions(const uint16_t* neighbourhood, uint8_t* shares) const;
    int32_t ComputePartitions(const uint8_t* drops, uint8_t* shares) const;

private:
    double maximumExponent = 10.0, minimumExponent = 1.1;
    norvFlowPartitionType type;
};

// Of the steepest descent, else of the cell's own direction: the angle in degrees, counter-clockwise from the east, or the slope. -1 and 0
// when there is neither.
TESSARIN_API float ComputeDinfinity(const uint16_t* neighbourhood, norvFlowDirectionType type);
TESSARIN_API bool CanFlow(float angle, int32_t neighbour);  // whether water at this angle reaches the neighbour
TESSARIN_API float FlowProportion(float angle, int32_t neighbour);  // how much of it, 0 to 1

TESSARIN_API double Drop(const uint16_t* values, int32_t r, int32_t c);   // of pair c + 9 × r: first divided by second
TESSARIN_API double DropU(const uint16_t* values, int32_t r, int32_t c);  // second
TESSARIN_API double DropV(const uint16_t* values, int32_t r, int32_t c);  // first

TESSARIN_API int32_t FlowDirectionIndex(int32_t code);  // neighbour of a direction code, -1 when it is none
TESSARIN_API const uint8_t* FlowDirectionLUT();  // 256 codes: the one to take out of a set of equally good directions

}
