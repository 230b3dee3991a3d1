// Photogrammetric maths under plain names, which programs in any language can call. Arrays are lent: matrices row by row, points as x0, y0,
// x1, y1. Angles are radians. A status is 0 for success; nothing is remembered between calls.
#pragma once
#include <cstdint>
#include <vector>
#include "frame/api.h"

inline namespace tessarin {

struct EpipoPointPair {
    int32_t isBlunder;
    double x1, y1, x2, y2;
};
static_assert(sizeof(EpipoPointPair) == 40);

extern "C" {

// Matches a point of one 8-bit image in another, from an estimate; the score from 0 to 100 (PointMatching.cpp).
TESSARIN_API uint8_t pmlibSPtMatch(const unsigned char* image1, int width1, int height1, const unsigned char* image2, int width2,
                                   int height2, double x1, double y1, double* x2, double* y2);
TESSARIN_API uint8_t pmlibSPtMatchOrigin(unsigned char* image1, int width1, int height1, unsigned char* image2, int width2, int height2,
                                         double x1, double y1, double* x2, double* y2);

// Plane and space transforms (PlaneTransforms.cpp).
TESSARIN_API void pmlibRotateMatrix(const double angles[3], double matrix[9], int16_t mode);
TESSARIN_API int16_t pmlibCom3x3_Reverse(double matrix[9]);
TESSARIN_API int16_t pmlibReverse3Symmetry(double matrix[9]);
TESSARIN_API int16_t pmlibGeneralSimilarity(int n, const double* source, double* target, double out[4], int mirror);
TESSARIN_API double pmlibAffineFunction(int n, const double* source, double* target, double coefficients[6]);
TESSARIN_API int16_t pmlibReverseAffine(double coefficients[6]);
TESSARIN_API int16_t pmlibSimilarBlundStd(int n, const double* source, const double* target, double* weight, double* sigma);
TESSARIN_API int16_t pmlibEpipoBlundStd(int n, std::vector<EpipoPointPair>* pairs, double parameters[10], int orientationMode,
                                        int singlePass, double* sigma);
TESSARIN_API int16_t pmlibSpaceRayIntersection(const double ray1[6], const double ray2[6], double point[3]);

// Symmetric equation systems: 8 by 8, n by n, and banded (EquationSolvers.cpp).
TESSARIN_API int16_t pmlibSymDecompose8(double matrix[64]);
TESSARIN_API int16_t pmlibSymSolution8(const double matrix[64], double right[8]);
TESSARIN_API int16_t pmlibSymInverse8(double matrix[64]);
TESSARIN_API int16_t pmlibSym1DimDecompose(int n, double* matrix);
TESSARIN_API int16_t pmlibSym1DimSolution(int n, const double* matrix, double* right);
TESSARIN_API int16_t pmlibSym1DimInverseLD(int n, double* matrix);
TESSARIN_API int16_t pmlibResolveWide(double* matrix, const int* rows, int width, int start, int n);
TESSARIN_API int16_t pmlibSolutionWide(const double* matrix, const int* rows, int width, int start, int n, double* right);
TESSARIN_API int16_t pmlibInverldWide(double* matrix, const int* rows, int width, int start, int n);

// Rational polynomial camera models: 90 doubles in the order of the RPC00B record, without its error fields (RationalPolynomials.cpp).
TESSARIN_API bool pmlibFitRPC(const double* ground, const double* image, int n, double* rms, double rpc[90]);
TESSARIN_API bool ComputeReverseRPC(const double forward[90], double* rms, double reverse[90]);
TESSARIN_API double ApplyRPC(const double coefficients[20], const double* latitude, const double* longitude, const double* height);
TESSARIN_API void getErrorEquation(const double* latitude, const double* longitude, const double* height, double terms[20]);

// Satellite rays, corrected for the speed of the satellite and for the air (SatelliteRays.cpp).
TESSARIN_API bool getEqualInterLagrangeCoef(double t, double t0, double dt, int n, double* weight);  // nodes one apart, whatever dt
TESSARIN_API void QuaternionToRotationMatrix(const double quaternion[4], double matrix[9]);
TESSARIN_API double getDotProduct(const double* a, const double* b, int n);
TESSARIN_API void getUnitVector(const double* in, double* out, int n);
TESSARIN_API double getDisVector(const double* v, int n);
TESSARIN_API void satFortSpeedAberratCorrectVect(const double position[3], const double velocity[3], const double look[3], double out[3]);
TESSARIN_API void satBackSpeedAberratCorrectECF(const double position[3], const double velocity[3], const double ground[3], double out[3]);
TESSARIN_API void SatAtmosphereCorrectVector(const double position[3], const double look[3], double out[3], int backward);
TESSARIN_API void getSpeedAndAtmosVectFort(const double position[3], const double velocity[3], const double look[3], double out[3]);
TESSARIN_API void getSpeedAndAtmosVectBack(const double position[3], const double velocity[3], const double ground[3], double out[3]);

}

}
