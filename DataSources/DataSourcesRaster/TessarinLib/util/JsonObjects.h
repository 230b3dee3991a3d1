// Colormaps, histograms, statistics, transforms and arrays from JSON.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ToRasterColormap(IJSONArray* entries, IRasterColormap** colormap);
TESSARIN_API HRESULT ToRasterHistogram(IJSONArray* histograms, IRasterHistogramArray** result);
// Of each band [minimum, maximum, mean, deviation], or an object with "min", "max", "mean" and "standardDeviation". Incomplete ones are
// left out. Both lists hold the same objects; typed may be null.
TESSARIN_API HRESULT ToRasterStatistics(IJSONArray* statistics, IArray** objects, IRasterStatisticsArray** typed);
// Each element names its kind in "geodataTransform": Polynomial, Projective, Identity or RPC. Several become a chain.
TESSARIN_API HRESULT ToGeodataXForm(IJSONArray* transforms, IGeodataXform** xform);
// From the "geodataTransformArguments" of such an element.
TESSARIN_API HRESULT ReadPolynomialXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                         IGeodataXform** xform);
TESSARIN_API HRESULT ReadProjectiveXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                         IGeodataXform** xform);
TESSARIN_API HRESULT ReadIdentityXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                       IGeodataXform** xform);
TESSARIN_API HRESULT ReadRPCXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                  IGeodataXform** xform);
// In the reference; points that name another one are projected.
TESSARIN_API HRESULT ReadPointsArray(IJSONArray* array, IJSONConverterGeometry* converter, ISpatialReference* reference,
                                     IPointCollection** points);
TESSARIN_API bool IsArrayDouble(IJSONArray* array);  // whether any element is such a number
TESSARIN_API bool IsArrayLong(IJSONArray* array);
// Null for an empty array. Numbers and truth values become texts; empty texts, null, arrays and objects are left out.
TESSARIN_API ComPtr<IStringArray> ToStringArray(IJSONArray* array);
TESSARIN_API ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array);  // the same, but for the empty texts
TESSARIN_API ComPtr<IDoubleArray> ToDoubleArray(IJSONArray* array);  // null for an empty array; what is no number is left out
// Null for an empty array. What is no whole number of 32 bits is left out, and so is 2147483647.
TESSARIN_API ComPtr<ILongArray> ToLongArray(IJSONArray* array);
TESSARIN_API HRESULT GetLong(IJSONObject* object, const wchar_t* key, int32_t* value);  // S_FALSE: there is none, and value stays

}
