// Conversions between orthometric and ellipsoidal heights, and between geographic and geocentric coordinates.
#pragma once
#include "com/types.h"

inline namespace tessarin {

extern "C" {
struct rq_object;                                                       // a vertical transformation
rq_object* rq_factory_verttran(int32_t code);                           // 110007: EGM96, bilinear; 110084: EGM96, natural spline; else null
// type 0x80000, code "110007" or "110084": ready to use; else null.
rq_object* rq_factory_object_from_string_by_type(int32_t type, const char* code);
int  rq_verttran_load_constants(rq_object* transformation, int32_t option);         // reads the geoid; 0: there is none. option is ignored
int  rq_verttran_p(const rq_object* object);                            // above 0: a usable vertical transformation; null gives 0
void rq_verttran_del(rq_object* transformation);                        // null allowed
// Convert heights in place; lonLat has pairs of longitude and latitude in degrees, with any longitude. Return 1 on success; 0, with
// unchanged heights, if the transformation is unusable. A position without a geoid height gives NaN.
// Orthometric to ellipsoidal: h = H + N.
int  rq_vert2_to_vert1(const rq_object* transformation, int32_t count, const double* lonLat, double* heights);
// Ellipsoidal to orthometric: H = h - N.
int  rq_vert1_to_vert2(const rq_object* transformation, int32_t count, const double* lonLat, double* heights);
// a: semi-major axis, e2: first eccentricity squared; radians and metres. Mind the order latitude, longitude, height.
void rq_curv_to_cart(double a, double e2, double latitude, double longitude, double height, double* x, double* y, double* z);
void rq_cart_to_curv(double a, double e2, double x, double y, double z, double* latitude, double* longitude, double* height);
}

}
