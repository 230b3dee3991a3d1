// Colormaps, histograms, statistics, transforms and arrays from JSON.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ToRasterColormap(IJSONArray* entries, IRasterColormap** colormap);
TESSARIN_API HRESULT ToRasterHistogram(IJSONArray* histograms, IRasterHistogramArray** result);
// For each band [minimum, maximum, mean, standard deviation], or an object with "min", "max", "mean" and "standardDeviation". Incomplete
// statistics are omitted. Both lists contain the same objects; typed may be null.
TESSARIN_API HRESULT ToRasterStatistics(IJSONArray* statistics, IArray** objects, IRasterStatisticsArray** typed);
// Each element specifies its type in "geodataTransform": Polynomial, Projective, Identity or RPC. Several elements become a chain.
TESSARIN_API HRESULT ToGeodataXForm(IJSONArray* transforms, IGeodataXform** xform);
// arguments: the "geodataTransformArguments" of such an element.
TESSARIN_API HRESULT ReadPolynomialXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                         IGeodataXform** xform);
TESSARIN_API HRESULT ReadProjectiveXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                         IGeodataXform** xform);
TESSARIN_API HRESULT ReadIdentityXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                       IGeodataXform** xform);
TESSARIN_API HRESULT ReadRPCXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                                  IGeodataXform** xform);
// Returns points in the given reference. Points that specify another reference are projected.
TESSARIN_API HRESULT ReadPointsArray(IJSONArray* array, IJSONConverterGeometry* converter, ISpatialReference* reference,
                                     IPointCollection** points);
TESSARIN_API bool IsArrayDouble(IJSONArray* array);  // whether any element is a floating-point number
TESSARIN_API bool IsArrayLong(IJSONArray* array);
// Null for an empty array. Numbers and Booleans become strings; empty strings, nulls, arrays and objects are omitted.
TESSARIN_API ComPtr<IStringArray> ToStringArray(IJSONArray* array);
TESSARIN_API ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array);  // the same, but keeps empty strings
TESSARIN_API ComPtr<IDoubleArray> ToDoubleArray(IJSONArray* array);  // null for an empty array; elements that are not numbers are omitted
// Null for an empty array. Elements that are not 32-bit integers are omitted, and so is 2147483647.
TESSARIN_API ComPtr<ILongArray> ToLongArray(IJSONArray* array);
TESSARIN_API HRESULT GetLong(IJSONObject* object, const wchar_t* key, int32_t* value);  // S_FALSE, with value unchanged, if there is none

}
