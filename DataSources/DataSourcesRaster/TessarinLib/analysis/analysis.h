// Image analysis: change in time series of pixels, attributes of the segments of an image, singular value decomposition.
#pragma once
#include "analysis/RawPixelHelper.h"
#include "analysis/Svd.h"
#include "analysis/change/CCDC.h"
#include "analysis/change/LandTrendr.h"
#include "analysis/segments/InterIndexRasterHelper.h"
#include "analysis/segments/SegmentAttributes.h"
