// Rotations as single-precision vectors (axis times angle), row-major matrices and angle triples. Matrices made from a vector hold
// values rounded to single precision.
#pragma once
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

TESSARIN_API void updateRotationMatrix(ExteriorOrientation& orientation, const float vector[3]);
TESSARIN_API void setRotationFromVector(ExteriorOrientation& orientation, double x, double y, double z);  // the matrix alone
TESSARIN_API void rotationMatrixWithIncrement(const float vector[3], const double increment[3], double matrix[9]);
TESSARIN_API void rotationMatrixDerivatives(const float vector[3], double derivatives[27]);
// False for a matrix with an element beyond 1.
TESSARIN_API bool setRotationFromMatrix(ExteriorOrientation& orientation, const double matrix[9]);
TESSARIN_API void clampRotation(double matrix[9]);  // into what setRotationFromMatrix takes: rounding lifts elements just above 1

// The rotation that carries one set of points best onto another. Its covariance adds up each point times the transposed other one, both
// less their centres.
void rotationFromCovariance(const double covariance[9], double matrix[9]);

TESSARIN_API void rotationFromAngles(double omega, double phi, double kappa, double matrix[9]);
TESSARIN_API void rotationDerivativeOmega(double omega, double phi, double kappa, double matrix[9]);
TESSARIN_API void rotationDerivativePhi(double omega, double phi, double kappa, double matrix[9]);
TESSARIN_API void rotationDerivativeKappa(double omega, double phi, double kappa, double matrix[9]);

}
