// How water leaves a cell of an elevation grid. Neighbours count clockwise from the east: 0 east, 1 southeast, … 7 northeast; the code of
// neighbour k is 1 << k. A neighbourhood is 17 numbers: drop and distance of each neighbour, then the code of the cell's own direction.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API FlowPartitionHelper {
public:
    explicit FlowPartitionHelper(norvFlowPartitionType type = norvFlowSlopeExponent);
    double Partition(double slope) const;  // exponent of the slope: the larger, the more the steepest neighbour gets

    // Shares of the eight neighbours in 1/200 of the flow.
    int32_t ComputePartitions(const uint16_t* neighbourhood, uint8_t* shares) const;
    int32_t ComputePartitions(const uint8_t* drops, uint8_t* shares) const;

private:
    double maximumExponent = 10.0, minimumExponent = 1.1;
    norvFlowPartitionType type;
};

// Of the steepest descent: its angle in degrees, counter-clockwise from the east, or its slope.
TESSARIN_API float ComputeDinfinity(const uint16_t* neighbourhood, norvFlowDirectionType type);
TESSARIN_API bool CanFlow(float angle, int32_t neighbour);
TESSARIN_API float FlowProportion(float angle, int32_t neighbour);

TESSARIN_API double Drop(const uint16_t* values, int32_t r, int32_t c);   // of pair c + 9 × r: first divided by second
TESSARIN_API double DropU(const uint16_t* values, int32_t r, int32_t c);  // second
TESSARIN_API double DropV(const uint16_t* values, int32_t r, int32_t c);  // first

TESSARIN_API int32_t FlowDirectionIndex(int32_t code);  // neighbour of a direction code, -1 when it is none
TESSARIN_API const uint8_t* FlowDirectionLUT();  // 256 codes: the one to take out of a set of equally good directions

}
