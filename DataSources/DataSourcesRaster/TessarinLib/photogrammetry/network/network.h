// Orients blocks of overlapping images from their tie points alone, without ground control.
#pragma once
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/FreeNetworkBuilderParallel.h"
#include "photogrammetry/network/PmLib.h"
