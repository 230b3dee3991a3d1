// Footprint and transform of the data of any object in a function tree: datasets, functions, arguments, names, variables, arrays.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Transforms the geometry. An envelope becomes a polygon with at least `segments` segments.
TESSARIN_API HRESULT ComputeFootprint(IGeodataXform* xform, norvTransformDirection direction, IGeometry* geometry, int32_t segments,
                                      IGeometry** footprint);
TESSARIN_API HRESULT ComputeFootprint(IUnknown* object, int32_t segments, IGeometry** footprint);  // S_FALSE or null: there is no footprint

// The first transform in the tree that does more than project. cellSize and extent receive those of its image space, and may be null.
// S_FALSE: there is no such transform.
TESSARIN_API HRESULT ComputeGeodataXform(IUnknown* object, IGeodataXform** xform, IPnt** cellSize = nullptr, IEnvelope** extent = nullptr);

}
