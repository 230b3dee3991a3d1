// Projecting and transforming geometries, most of them in place; ToPropertySet.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ShapePreservingProject(IGeometry* geometry, ISpatialReference* target, IGeometry** result);
TESSARIN_API HRESULT GetHorizon(ISpatialReference* reference, IEnvelope** horizon);

namespace RasterUtil {

TESSARIN_API HRESULT Project(ISpatialReference* target, IGeometry* geometry);
TESSARIN_API HRESULT Project(IGeometry* geometry, ISpatialReference* target);  // S_FALSE: failed, empty or not simple
TESSARIN_API HRESULT Transform(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction,
                               IGeometry* geometry);
TESSARIN_API HRESULT TransformPoint(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction,
                                    IPoint* point);
TESSARIN_API bool CrossesAntimeridian(IEnvelope* first, IEnvelope* second, IGeodataXform* xform);
TESSARIN_API bool Covered(IGeoDataset* first, IGeoDataset* second, double fraction);
TESSARIN_API HRESULT ScaleToMapConversion(ISpatialReference* reference, double scale, double* conversion);
TESSARIN_API HRESULT ComputePixelXform(IRasterDataset* dataset, IGeodataXform** xform);  // forward leads to pixels; rows count downwards
TESSARIN_API HRESULT RemoveGeodataXform(IRaster* raster, IGeodataXform** removed);
TESSARIN_API HRESULT ToPropertySet(IStringArray* names, IVariantArray* values, IPropertySet** properties);

}

}
