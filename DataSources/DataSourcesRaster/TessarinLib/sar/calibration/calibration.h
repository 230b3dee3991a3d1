// Backscatter from the pixels of radar products, by the lookup tables of their support data, and their power without the sensor's noise.
#pragma once
#include "sar/calibration/RCMCalibrator.h"
#include "sar/calibration/Sentinel1Calibrator.h"
