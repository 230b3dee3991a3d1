// Projecting and transforming geometries, most of them in place; ToPropertySet.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A new shape. Edges follow their true course, unless the shape has 50 or more.
TESSARIN_API HRESULT ShapePreservingProject(IGeometry* geometry, ISpatialReference* target, IGeometry** result);
TESSARIN_API HRESULT GetHorizon(ISpatialReference* reference, IEnvelope** horizon);  // where it can be used, inside its XY domain

namespace RasterUtil {

TESSARIN_API HRESULT Project(ISpatialReference* target, IGeometry* geometry);  // also to and from the coordinates of an image
TESSARIN_API HRESULT Project(IGeometry* geometry, ISpatialReference* target);  // S_FALSE: failed, empty or not simple
// Forward from columns and rows, whole numbers at the centres of cells, to the map; reverse back. (x0, y0) is the grid's upper left corner.
// S_FALSE: nothing was moved.
TESSARIN_API HRESULT Transform(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction,
                               IGeometry* geometry);
TESSARIN_API HRESULT TransformPoint(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction,
                                    IPoint* point);
// Whether the centre of the first, which lies in the image, comes to lie outside the second, which lies on the map.
TESSARIN_API bool CrossesAntimeridian(IEnvelope* first, IEnvelope* second, IGeodataXform* xform);
// Whether the second covers that fraction of the first's extent, or more.
TESSARIN_API bool Covered(IGeoDataset* first, IGeoDataset* second, double fraction);
// An inch in units of the map, divided by the scale.
TESSARIN_API HRESULT ScaleToMapConversion(ISpatialReference* reference, double scale, double* conversion);
TESSARIN_API HRESULT ComputePixelXform(IRasterDataset* dataset, IGeodataXform** xform);  // forward leads to pixels; rows count downwards
// Leads the raster back to the grid of its image. removed may be null; it stays as it was when there was no transform.
TESSARIN_API HRESULT RemoveGeodataXform(IRaster* raster, IGeodataXform** removed);
TESSARIN_API HRESULT ToPropertySet(IStringArray* names, IVariantArray* values, IPropertySet** properties);

}

}
