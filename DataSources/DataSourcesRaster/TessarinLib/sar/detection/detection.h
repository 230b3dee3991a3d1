// Finds ships, shorelines and dark spots in the intensities of a radar scene.
#pragma once
#include "sar/detection/DetectionMasks.h"
#include "sar/detection/DetectionStatistics.h"
#include "sar/detection/IslandLabels.h"
#include "sar/detection/OilSpillDetector.h"
#include "sar/detection/ShipDetectionOperator.h"
#include "sar/detection/ShipDetector.h"
#include "sar/detection/ShorelineDetector.h"
#include "sar/detection/TwoDimStorage.h"
