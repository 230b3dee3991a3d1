// Metadata of radar products, as one tree per product: the base classes, the readers of single values, and the tree of each family of
// satellites.
#pragma once
#include "sar/metadata/CapellaMetadata.h"
#include "sar/metadata/CoordinateConversion.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/metadata/RCMMetadata.h"
#include "sar/metadata/S1Metadata.h"
