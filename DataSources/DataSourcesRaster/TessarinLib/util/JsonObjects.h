// Colormaps, histograms, statistics, transforms and arrays from JSON.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ToRasterColormap(IJSONArray* entries, IRasterColormap** colormap);
TESSARIN_API HRESULT ToRasterHistogram(IJSONArray* histograms, IRasterHistogramArray** result);
TESSARIN_API HRESULT ToRasterStatistics(IJSONArray* statistics, IArray** objects, IRasterStatisticsArray** typed);
TESSARIN_API HRESULT ToGeodataXForm(IJSONArray* transforms, IGeodataXform** xform);
TESSARIN_API HRESULT ReadPolynomialXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                         IGeodataXform** xform);
TESSARIN_API HRESULT ReadProjectiveXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                         IGeodataXform** xform);
TESSARIN_API HRESULT ReadIdentityXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                       IGeodataXform** xform);
TESSARIN_API HRESULT ReadRPCXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                  IGeodataXform** xform);
TESSARIN_API HRESULT ReadPointsArray(IJSONArray* array, IJSONConverterGeometry* converter, ISpatialReference* reference,
                                     IPointCollection** points);
TESSARIN_API bool IsArrayDouble(IJSONArray* array);
TESSARIN_API bool IsArrayLong(IJSONArray* array);
TESSARIN_API ComPtr<IStringArray> ToStringArray(IJSONArray* array);
TESSARIN_API ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array);
TESSARIN_API ComPtr<IDoubleArray> ToDoubleArray(IJSONArray* array);
TESSARIN_API ComPtr<ILongArray> ToLongArray(IJSONArray* array);
TESSARIN_API HRESULT GetLong(IJSONObject* object, const wchar_t* key, int32_t* value);

}
