#pragma once
#include "Modules/pointcloud/LasFile.h"

inline namespace tessarin {

// aggressive: ridges and steep hills count as ground too
enum class GroundMethod : int32_t { Standard = 0, Conservative = 1, Aggressive = 2 };

// Gives every point the class Ground or Unclassified. distance: how far off the bare surface a point still belongs to it, in the unit of
// the heights. Where something stands, only a third of distances below 10 m counts, though never less than half a metre. Cancelled, the
// file keeps the classes that it had.
HRESULT classifyGround(LasFile& file, GroundMethod method, double distance, ITrackCancel* tracker);

}
