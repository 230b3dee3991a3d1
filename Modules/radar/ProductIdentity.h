#pragma once
#include "Modules/radar/radarProduct.h"

inline namespace tessarin {

// Whose product a file or folder is, told by names and first bytes.
RadarMission FindRadarMission(const String& name);

}
