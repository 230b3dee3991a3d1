#pragma once
#include "Modules/pointcloud/LasFile.h"

inline namespace tessarin {

// Aggressive: ridges and steep hills are treated as ground, too
enum class GroundMethod : int32_t { Standard = 0, Conservative = 1, Aggressive = 2 };

// Classifies every point as Ground or Unclassified. distance: the largest distance of ground points from the bare surface, in the unit of
// the heights; on slopes, a little more is allowed. In cells with objects such as buildings and trees, distances between 0.5 m and 10 m are
// reduced to a third, but not below 0.5 m. If cancelled, the file keeps its previous classes.
HRESULT classifyGround(LasFile& file, GroundMethod method, double distance, ITrackCancel* tracker);

}
