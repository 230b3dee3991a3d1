// Photogrammetric functions with C linkage, for programs in any language. Arrays are owned by the caller: matrices row by row, points as
// x0, y0, x1, y1. Angles are in radians. A status of 0 is success; there is no state between calls.
#pragma once
#include <cstdint>
#include <vector>
#include "frame/api.h"

inline namespace tessarin {

struct EpipoPointPair {  // a point in two images
    int32_t isBlunder;
    double x1, y1, x2, y2;
};
static_assert(sizeof(EpipoPointPair) == 40);

extern "C" {

// Finds a point of one 8-bit image in another (PointMatching.cpp). x2, y2: in, an estimate; out, the match. Returns the score from 0 to
// 100; 0 if the point or the estimate is too near to an edge. pmlibSPtMatchOrigin stretches the contrast of the images in place,
// pmlibSPtMatch only in copies.
TESSARIN_API uint8_t pmlibSPtMatch(const unsigned char* image1, int width1, int height1, const unsigned char* image2, int width2,
                                   int height2, double x1, double y1, double* x2, double* y2);
TESSARIN_API uint8_t pmlibSPtMatchOrigin(unsigned char* image1, int width1, int height1, unsigned char* image2, int width2, int height2,
                                         double x1, double y1, double* x2, double* y2);

// angles: mode 0: omega, phi, kappa; 1: phi, omega, kappa; 2: like 1, with the sign of phi reversed.
TESSARIN_API void pmlibRotateMatrix(const double angles[3], double matrix[9], int16_t mode);
TESSARIN_API int16_t pmlibCom3x3_Reverse(double matrix[9]);  // inverts in place; 1: there is no inverse
TESSARIN_API int16_t pmlibReverse3Symmetry(double matrix[9]);  // the same for a symmetric matrix
// Fits a similarity from source to target. out: shift in x and y, scale, angle. mirror: below 0 if the target's y axis has the opposite
// direction.
TESSARIN_API int16_t pmlibGeneralSimilarity(int n, const double* source, double* target, double out[4], int mirror);
// Fits X = c0 + c1 x + c2 y, Y = c3 + c4 x + c5 y from source to target. Returns the root mean square error; -1 for fewer than two points,
// -2 for two identical points, or for three or more on one line. Two points give a similarity that mirrors y.
TESSARIN_API double pmlibAffineFunction(int n, const double* source, double* target, double coefficients[6]);
TESSARIN_API int16_t pmlibReverseAffine(double coefficients[6]);  // in place
// Sets the weights of up to three outliers of a similarity to 0, and returns their number; 1 also for fewer than three points.
TESSARIN_API int16_t pmlibSimilarBlundStd(int n, const double* source, const double* target, double* weight, double* sigma);
// Fits the fundamental matrix, and sets isBlunder for the pairs that do not fit. parameters: receives the matrix and the rotation between
// the images. orientationMode: above 0: images side by side, below 0: one above the other, 0: determined from the pairs. singlePass: if not
// 0, blunders are not searched. Needs at least 8 pairs, or 10 for a single pass.
TESSARIN_API int16_t pmlibEpipoBlundStd(int n, std::vector<EpipoPointPair>* pairs, double parameters[10], int orientationMode,
                                        int singlePass, double* sigma);
// ray1, ray2: two points of each ray. point: halfway between the rays, where they are closest. Returns 1 for parallel rays.
TESSARIN_API int16_t pmlibSpaceRayIntersection(const double ray1[6], const double ray2[6], double point[3]);

// Symmetric systems of equations (EquationSolvers.cpp): names with 8 take 8 by 8 matrices, those with 1Dim n by n, and those with Wide
// banded ones. Only the upper triangle is used. pmlibSymDecompose8, pmlibSym1DimDecompose and pmlibResolveWide replace the matrix by its
// factors, which the other functions take, except pmlibSymInverse8: it takes the matrix itself. The solution replaces `right`. All return 1
// if there is no solution. In a band, column j of row i is at rows[i] + j, width includes the diagonal, and rows before `start` are
// ignored.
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
// ground: longitude, latitude, height of each point; image: sample, line. n: at least 100 points; if it is negative, -n points are used,
// and the offsets and scales in `rpc` are kept. rms is in pixels.
TESSARIN_API bool pmlibFitRPC(const double* ground, const double* image, int n, double* rms, double rpc[90]);
TESSARIN_API bool ComputeReverseRPC(const double forward[90], double* rms, double reverse[90]);  // from the image and heights to the ground
// The value of one of the four polynomials. Coordinates are normalised: minus their offset, divided by their scale.
TESSARIN_API double ApplyRPC(const double coefficients[20], const double* latitude, const double* longitude, const double* height);
// The 20 terms of each polynomial, for normalised coordinates.
TESSARIN_API void getErrorEquation(const double* latitude, const double* longitude, const double* height, double terms[20]);

TESSARIN_API bool getEqualInterLagrangeCoef(double t, double t0, double dt, int n, double* weight);  // nodes t0, t0 + 1, ... for any dt > 0
TESSARIN_API void QuaternionToRotationMatrix(const double quaternion[4], double matrix[9]);  // x, y, z, w
TESSARIN_API double getDotProduct(const double* a, const double* b, int n);
TESSARIN_API void getUnitVector(const double* in, double* out, int n);
TESSARIN_API double getDisVector(const double* v, int n);  // length of v
// Lines of sight of satellites (SatelliteRays.cpp). Names with "Speed" correct for aberration, those with "Atmos" for atmospheric
// refraction. Geocentric coordinates in metres. "Fort" is from the image to the ground, "Back" the reverse; out is a unit vector.
TESSARIN_API void satFortSpeedAberratCorrectVect(const double position[3], const double velocity[3], const double look[3], double out[3]);
TESSARIN_API void satBackSpeedAberratCorrectECF(const double position[3], const double velocity[3], const double ground[3], double out[3]);
TESSARIN_API void SatAtmosphereCorrectVector(const double position[3], const double look[3], double out[3], int backward);
TESSARIN_API void getSpeedAndAtmosVectFort(const double position[3], const double velocity[3], const double look[3], double out[3]);
TESSARIN_API void getSpeedAndAtmosVectBack(const double position[3], const double velocity[3], const double ground[3], double out[3]);

}

}
