// The steps of the five-point algorithm, from five point pairs to the pose of the second camera. Matrices are row-major. The unknowns x, y
// and z are the coefficients of the first three matrices of the basis; that of the fourth is 1.
#pragma once
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

// a, b: x and y of five points in the first and the second image, divided by the focal length. basis: four 3 by 3 matrices, of which every
// essential matrix of these points is a linear combination. Always returns true.
TESSARIN_API bool computeFivePointNullSpace(const float a[10], const float b[10], double basis[36]);
// For 5 by 9 matrices. Returns 5, or -1 if it fails.
int singularValueDecomposition(double* matrix, int rows, int columns, double* left, double* right, double epsilon);
void multiplyPolynomials(double product[20], const double quadratic[10], const double linear[4]);
// Ten cubic equations with 20 coefficients each. reduceConstraintMatrix eliminates ten of the monomials; `reduced` receives the
// coefficients of the others.
void buildFivePointConstraints(const double basis[36], double constraints[200]);
void reduceConstraintMatrix(const double constraints[200], double reduced[100]);
void buildActionMatrix(const double reduced[100], double action[100]);  // its eigenvectors contain the solutions
// Up to ten essential matrices; returns -1 if the eigenvalues cannot be computed.
int solveActionMatrix(const double action[100], const double basis[36], int& count, double candidates[90]);
void reduceToHessenberg(double matrix[100]);
// limit: maximum iterations per eigenvalue; returns -1 if it is exceeded
int hessenbergEigenvalues(double matrix[100], int n, double real[10], double imaginary[10], double tolerance, int limit);
void actionEigenvector(const double action[100], double eigenvalue, double vector[10]);
void decomposeEssential(const double essential[9], double rotation1[9], double rotation2[9], double translation[3]);
// Selects the rotation and the direction of the translation that put most points in front of both cameras; false if none do.
bool choosePose(int n, const Obs* a, double focalA, const Obs* b, double focalB, const double rotation1[9], const double rotation2[9],
                const double translation[3], double rotation[9], double chosenTranslation[3]);

}
