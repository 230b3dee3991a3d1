// Projecting and transforming geometries, most of them in place; ToPropertySet.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Returns a projected copy. Edges follow their projected curves if the geometry has fewer than 50 segments.
TESSARIN_API HRESULT ShapePreservingProject(IGeometry* geometry, ISpatialReference* target, IGeometry** result);
TESSARIN_API HRESULT GetHorizon(ISpatialReference* reference, IEnvelope** horizon);  // the usable area inside the XY domain

namespace RasterUtil {

TESSARIN_API HRESULT Project(ISpatialReference* target, IGeometry* geometry);  // also to and from image coordinates
TESSARIN_API HRESULT Project(IGeometry* geometry, ISpatialReference* target);  // S_FALSE: failed, or the result is empty or not simple
// Forward: from columns and rows, which are integers at the centres of cells, to map coordinates; reverse: from map coordinates to columns
// and rows. (x0, y0) is the grid's upper left corner. S_FALSE: nothing was transformed.
TESSARIN_API HRESULT Transform(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction,
                               IGeometry* geometry);
TESSARIN_API HRESULT TransformPoint(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction,
                                    IPoint* point);
// first: in image coordinates; second: in map coordinates. Whether xform transforms the centre of the first extent to a point outside the
// second.
TESSARIN_API bool CrossesAntimeridian(IEnvelope* first, IEnvelope* second, IGeodataXform* xform);
// Whether the extent of the second dataset covers at least this fraction of that of the first.
TESSARIN_API bool Covered(IGeoDataset* first, IGeoDataset* second, double fraction);
// An inch in map units, divided by the scale.
TESSARIN_API HRESULT ScaleToMapConversion(ISpatialReference* reference, double scale, double* conversion);
TESSARIN_API HRESULT ComputePixelXform(IRasterDataset* dataset, IGeodataXform** xform);  // forward: map to pixels; rows increase downwards
// Resets the raster to the grid of its image, without a transform. removed: receives the transform, if there was one; may be null.
TESSARIN_API HRESULT RemoveGeodataXform(IRaster* raster, IGeodataXform** removed);
TESSARIN_API HRESULT ToPropertySet(IStringArray* names, IVariantArray* values, IPropertySet** properties);

}

}
