// Flow of water from a cell of an elevation grid. Neighbours are numbered clockwise from the east: 0 east, 1 southeast, … 7 northeast; the
// code of neighbour k is 1 << k. A neighbourhood consists of 17 numbers: drop and distance of each neighbour, then the code of the cell's
// own direction. The slope to a neighbour is 0.02 * drop / distance.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Distributes the flow from a cell among its neighbours.
class TESSARIN_API FlowPartitionHelper {
public:
    explicit FlowPartitionHelper(norvFlowPartitionType type = norvFlowSlopeExponent);
    double Partition(double slope) const;  // exponent for this slope: a larger one gives the steepest neighbour a larger share

    // shares: receives the share of each neighbour in 1/200 of the flow. drops: the drop to each neighbour over a distance of 200; if all
    // are 0, the shares are unchanged. Always returns 0.
    int32_t ComputePartitions(const uint16_t* neighbourhood, uint8_t* shares) const;
    int32_t ComputePartitions(const uint8_t* drops, uint8_t* shares) const;

private:
    double maximumExponent = 10.0, minimumExponent = 1.1;
    norvFlowPartitionType type;
};

// D-infinity: the angle of the steepest descent in degrees counter-clockwise from the east, or the slope in that direction. Without a lower
// neighbour, the cell's own direction is used; if it has none, the angle is -1 and the slope 0.
TESSARIN_API float ComputeDinfinity(const uint16_t* neighbourhood, norvFlowDirectionType type);
TESSARIN_API bool CanFlow(float angle, int32_t neighbour);  // whether flow at this angle reaches the neighbour
TESSARIN_API float FlowProportion(float angle, int32_t neighbour);  // share of the flow that reaches the neighbour, 0 to 1

TESSARIN_API double Drop(const uint16_t* values, int32_t r, int32_t c);   // first number of pair c + 9 × r, divided by the second
TESSARIN_API double DropU(const uint16_t* values, int32_t r, int32_t c);  // second number of the pair
TESSARIN_API double DropV(const uint16_t* values, int32_t r, int32_t c);  // first number of the pair

TESSARIN_API int32_t FlowDirectionIndex(int32_t code);  // number of the neighbour; -1 if the code is invalid
TESSARIN_API const uint8_t* FlowDirectionLUT();  // 256 entries: for a sum of the codes of equally good directions, the code to choose

}
