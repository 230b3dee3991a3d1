#pragma once
#include "Modules/radar/radarProduct.h"

inline namespace tessarin {

// The mission of the product in a file or folder, identified by names and first bytes.
RadarMission FindRadarMission(const String& name);

}
