// Radiometric calibration of radar products by the lookup tables of their support data, and removal of thermal noise.
#pragma once
#include "sar/calibration/RCMCalibrator.h"
#include "sar/calibration/Sentinel1Calibrator.h"
