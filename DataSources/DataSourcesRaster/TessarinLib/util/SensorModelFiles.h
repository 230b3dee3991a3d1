// Sensor models from text files, and first-order polynomial transforms.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// path: the image. The values come from a file next to it, in the order of that file; false if there is no file, or it contains fewer
// values.
TESSARIN_API bool ReadAsciiRPC(const wchar_t* path, double* values);  // 90 values of a.rpb or a_rpc.txt
TESSARIN_API bool ReadAsciiGCP(const wchar_t* path, double* values);  // 12 values of the last band in a.imd
TESSARIN_API HRESULT CreateCoefficients(int32_t count, VARIANT* coefficients);  // count x 2: element [i][0] for x, [i][1] for y
// x = c0 + c1 u + c2 v and y = c3 + c4 u + c5 v, from columns and rows to map coordinates or, in reverse, from map coordinates to columns
// and rows. Here, rows increase downwards; in the image space of the resulting transform, y increases upwards.
TESSARIN_API HRESULT CreatePolynomialXform(double c0, double c1, double c2, double c3, double c4, double c5,
                                           norvTransformDirection direction, IPolynomialXform** xform);
}
