// The steps from five point pairs to the pose of the second camera. Matrices stand row by row. The unknowns x, y and z are the factors of
// the first three matrices of the basis; the fourth has the factor 1.
#pragma once
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

// a, b: x and y of five points in the first and the second image, divided by the focal length. basis: four matrices of 3 by 3, which add
// up to every essential matrix of these points, each with a factor. Always true.
TESSARIN_API bool computeFivePointNullSpace(const float a[10], const float b[10], double basis[36]);
int singularValueDecomposition(double* matrix, int rows, int columns, double* left, double* right, double epsilon);  // 5 by 9; 5, or -1
void multiplyPolynomials(double product[20], const double quadratic[10], const double linear[4]);
// Ten cubic equations, each with the coefficients of its 20 monomials, and what elimination leaves of them.
void buildFivePointConstraints(const double basis[36], double constraints[200]);
void reduceConstraintMatrix(const double constraints[200], double reduced[100]);
void buildActionMatrix(const double reduced[100], double action[100]);  // its eigenvectors hold the solutions
// Up to ten essential matrices; -1 when the eigenvalues can't be found.
int solveActionMatrix(const double action[100], const double basis[36], int& count, double candidates[90]);
void reduceToHessenberg(double matrix[100]);
// limit: of iterations for an eigenvalue; -1 past it
int hessenbergEigenvalues(double matrix[100], int n, double real[10], double imaginary[10], double tolerance, int limit);
void actionEigenvector(const double action[100], double eigenvalue, double vector[10]);
void decomposeEssential(const double essential[9], double rotation1[9], double rotation2[9], double translation[3]);
// Of the two rotations and both directions of the translation those that put most points in front of both cameras; false when none do.
bool choosePose(int n, const Obs* a, double focalA, const Obs* b, double focalB, const double rotation1[9], const double rotation2[9],
                const double translation[3], double rotation[9], double chosenTranslation[3]);

}
