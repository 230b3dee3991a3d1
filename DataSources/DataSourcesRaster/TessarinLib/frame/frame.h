// The library's frame: settings, error texts, progress, locks, timing and conversions that everything above relies on.
#pragma once
#include "frame/AutoLock.h"
#include "frame/Conversions.h"
#include "frame/ErrorChain.h"
#include "frame/RasterProfile.h"
#include "frame/RasterRegistry.h"
#include "frame/RasterStatusHelper.h"
#include "frame/ScopedEnvironment.h"
#include "frame/ScopedHelpers.h"
#include "frame/TableFieldProperties.h"
#include "frame/api.h"
