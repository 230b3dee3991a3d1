// Rotations as single-precision vectors (axis times angle), row-major matrices and angle triples. Matrices made from a vector hold
// values rounded to single precision.
#pragma once
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

TESSARIN_API void updateRotationMatrix(ExteriorOrientation& orientation, const float vector[3]);
TESSARIN_API void setRotationFromVector(ExteriorOrientation& orientation, double x, double y, double z);  // sets the matrix only
TESSARIN_API void rotationMatrixWithIncrement(const float vector[3], const double increment[3], double matrix[9]);
TESSARIN_API void rotationMatrixDerivatives(const float vector[3], double derivatives[27]);
// False, with nothing changed, if an element of the matrix is outside -1..1.
TESSARIN_API bool setRotationFromMatrix(ExteriorOrientation& orientation, const double matrix[9]);
TESSARIN_API void clampRotation(double matrix[9]);  // limits elements to -1..1 for setRotationFromMatrix, as rounding may exceed that

// The rotation that best aligns one set of points with another. covariance: the sum of each point times its transposed counterpart, both
// relative to their centroids.
void rotationFromCovariance(const double covariance[9], double matrix[9]);

TESSARIN_API void rotationFromAngles(double omega, double phi, double kappa, double matrix[9]);
TESSARIN_API void rotationDerivativeOmega(double omega, double phi, double kappa, double matrix[9]);
TESSARIN_API void rotationDerivativePhi(double omega, double phi, double kappa, double matrix[9]);
TESSARIN_API void rotationDerivativeKappa(double omega, double phi, double kappa, double matrix[9]);

}
