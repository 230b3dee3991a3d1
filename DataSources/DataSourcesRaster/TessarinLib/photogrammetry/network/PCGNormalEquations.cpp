/*
 * Builds the normal equations of the damped adjustment and solves them for a step by conjugate
 * gradients. The full matrix is never formed: its product with a direction is computed from the
 * rows of the Jacobian, observation by observation. Only diagonal blocks are stored, one for each
 * camera with its images and one for each point, and their inverses serve as the preconditioner.
 * The Jacobian and residuals have to be current before the equations are built, and the equations
 * before a step is solved.
 */
#include <algorithm>
#include <opencv2/core.hpp>
#include "photogrammetry/network/PCGBundleAdjustment.h"

inline namespace tessarin {

namespace {

// Separate partial sums can be computed side by side, which a single float sum does not allow
// without changing the rounding. With n = 10, eight products go to the lanes and two to the tail.
double dotProduct(const float* x, const float* y, int n) {  // four partial sums
    float sums[4]{}, tail = 0;
    int k = 0;
    for (; k + 4 <= n; k += 4)
        for (int lane = 0; lane < 4; ++lane) sums[lane] += x[k + lane] * y[k + lane];
    for (; k < n; ++k) tail += x[k] * y[k];
    return (sums[0] + sums[1]) + (sums[2] + sums[3]) + tail;
}

template <int n> inline void addRows(float* out, float a, const float* x, float b, const float* y) {
    for (int k = 0; k < n; ++k) out[k] += a * x[k] + b * y[k];
}

// Needs n of at least 4, as four partial sums are joined at the end. With n = 6, products 4 and 5
// are first added to 0 and 1.
template <int n> inline float dot(const float* x, const float* y) {
    float products[n];
    for (int k = 0; k < n; ++k) products[k] = x[k] * y[k];
    for (int k = 4; k < n; ++k) products[k - 4] += products[k];
    return (products[0] + products[2]) + (products[1] + products[3]);
}

// Adds the contribution of one observation to a block: the product of its x rows plus that of its
// y rows. Floats are multiplied, but the sum is kept in double.
template <int rows, int columns>
inline void addProducts(double* block, const float* ax, const float* ay, const float* bx, const float* by) {
    for (int a = 0; a < rows; ++a)
        for (int b = 0; b < columns; ++b) block[a * columns + b] += ax[a] * bx[b] + ay[a] * by[b];
}

void invertBySvd(const double* matrix, int n, double* inverse) {  // a pseudo-inverse where the block is singular
    // This header refers to the caller's memory. Its size and type already fit the result, so
    // OpenCV writes there instead of allocating a new matrix.
    cv::Mat result(n, n, CV_64F, inverse);
    cv::invert(cv::Mat(n, n, CV_64F, const_cast<double*>(matrix)), result, cv::DECOMP_SVD);
}

}

// Parameters 0 to 2 are focal length and principal point, 3 to 7 the distortion. The gradient, the
// blocks and the matrix product all take the priors from here, so they agree on which parameters
// are held.
template <class Change> void PCGBundleAdjustment::eachPrior(Change change) const {
    for (int c = 0; c < nCameras; ++c) {
        if (focalPriorOn) for (int k = 0; k < 3; ++k) change(c, k, focalPriorWeight);
        if (distortionPriorOn) for (int k = 3; k < 8; ++k) change(c, k, distortionPriorWeight);
    }
}

// Rows for image and camera are stored in the order of the images and share one position; rows for
// the point are stored in the order of the points.
inline PCGBundleAdjustment::Rows PCGBundleAdjustment::rowsOf(int o) const {
    const size_t q = size_t(imagePosition(o));
    return {observationPairs[o].first, observationPairs[o].second, q, imageJacobian.get() + 12 * q, cameraJacobian.get() + 16 * q,
            pointJacobian.get() + 8 * size_t(pointPosition(o))};
}

// Adds to the sums, so callers have to set them first. Image and camera parts are collected in
// slots of eight floats, found directly by image or camera number, and moved to their places in
// the groups at the end. Point parts go straight to their places.
template <class PairOf> void PCGBundleAdjustment::addTransposed(float* sums, PairOf pairOf) {
    std::fill_n(laneProducts.get(), 8 * size_t(nImages + nCameras), 0.0f);
    for (int o = 0; o < nObservations; ++o) {
        const size_t prefetchRow = size_t(imagePosition(std::min(o + 32, nObservations - 1)));
        __builtin_prefetch(imageJacobian.get() + 12 * prefetchRow + 11);  // an observation's rows are far from the previous one's
        __builtin_prefetch(cameraJacobian.get() + 16 * prefetchRow);
        const Rows rows = rowsOf(o);
        const auto [i, j, q, ix, cx, px] = rows;
        const Obs r = pairOf(o, rows);
        addRows<6>(laneProducts.get() + 8 * size_t(i), r.x, ix, r.y, ix + 6);
        addRows<8>(laneProducts.get() + 8 * size_t(nImages + imageCamera[i]), r.x, cx, r.y, cx + 8);
        addRows<3>(sums + pointStart(j), r.x, px, r.y, px + 4);
    }
    for (int i = 0; i < nImages; ++i)
        for (int k = 0; k < 6; ++k) sums[imageStart(i) + k] += laneProducts[8 * size_t(i) + k];
    for (int c = 0; c < nCameras; ++c)
        for (int k = 0; k < 8; ++k) sums[cameraStart(c) + k] += laneProducts[8 * size_t(nImages + c) + k];
}

// The gradient points downhill: it is the transposed Jacobian times the residuals, plus the pull
// of the priors. With weight 10, a prior of 0.5 and a value of 0.48, the pull is 0.2, towards the
// prior.
void PCGBundleAdjustment::buildNormalEquations() {
    std::fill_n(gradient.get(), nParameters, 0.0f);
    addTransposed(gradient.get(), [&](int o, const Rows&) { return obsResiduals[o]; });
    if (priorInterior)
        eachPrior([&](int c, int k, double weight) {
            const auto value = [k](const InteriorOrientation& camera) {
                // The order has to match the columns of the camera Jacobian and the numbers used
                // by eachPrior.
                const double values[8]{camera.focalLength, camera.principalX, camera.principalY, camera.k1,
                                       camera.k2,          camera.k3,         camera.p1,         camera.p2};
                return values[k];
            };
            float& g = gradient[cameraStart(c) + k];
            g = float(g + weight * (value(priorInterior[c]) - value(interior[c])));
        });
    buildGroupBlocks();
    buildPointBlocks();
}

// The blocks of a group: 6 by 6 per image, 8 by 8 for the camera, 6 by 8 per image with the camera.
void PCGBundleAdjustment::buildGroupBlocks() {
    const double dampingFactor = 1 + damping;
    // A group stores all image blocks, then the camera block, then the mixed blocks. With two
    // images, the image blocks begin at 0 and 36, the camera block at 72, and the mixed blocks at
    // 136 and 184.
    const auto cameraBlock = [&](int c) { return blockDiagonal.get() + groupBlockStart[c] + 36 * cameraImageCount[c]; };
    for (int c = 0; c < nCameras; ++c) std::fill_n(cameraBlock(c), 64 + 48 * size_t(cameraImageCount[c]), 0.0);
    for (int i = 0; i < nImages; ++i) {
        const int c = imageCamera[i], rank = imageRankInCamera[i];
        double *const v = blockDiagonal.get() + groupBlockStart[c] + 36 * rank, *const camera = cameraBlock(c),
                      *const w = camera + 64 + 48 * rank;
        double vSum[36]{}, cSum[64]{}, wSum[48]{};
        for (int q = imageObsStart[i]; q < imageObsStart[i + 1]; ++q) {
            const float *const ix = imageJacobian.get() + 12 * size_t(q), *const cx = cameraJacobian.get() + 16 * size_t(q);
            addProducts<6, 6>(vSum, ix, ix + 6, ix, ix + 6);
            addProducts<6, 8>(wSum, ix, ix + 6, cx, cx + 8);
            addProducts<8, 8>(cSum, cx, cx + 8, cx, cx + 8);
        }
        std::copy_n(vSum, 36, v);
        std::copy_n(wSum, 48, w);
        // Images sharing a camera all add to its block, which is why it was cleared above; image
        // and mixed blocks belong to one image and are simply overwritten.
        for (int k = 0; k < 64; ++k) camera[k] += cSum[k];
        for (int a = 0; a < 6; ++a) {
            // The diagonal is saved before damping, because the solver multiplies it by the
            // current damping itself. In a 6 by 6 block, diagonal elements are 7 apart.
            diagonal[imageStart(i) + a] = v[7 * a];
            v[7 * a] *= dampingFactor;
        }
    }
    // The priors have to be added before the camera diagonal is saved and damped below, so that
    // their weights are part of both.
    eachPrior([&](int c, int k, double weight) { cameraBlock(c)[9 * k] += weight; });
    for (int c = 0; c < nCameras; ++c)
        for (int a = 0; a < 8; ++a) {
            diagonal[cameraStart(c) + a] = cameraBlock(c)[9 * a];
            cameraBlock(c)[9 * a] *= dampingFactor;
        }
}

void PCGBundleAdjustment::buildPointBlocks() {
    // Point blocks follow those of all groups, which take 84 doubles per image and 64 per camera.
    double* out = blockDiagonal.get() + 84 * size_t(nImages) + 64 * size_t(nCameras);
    for (int j = 0; j < nPoints; ++j, out += 6) {
        float b[6]{};  // 00 01 02 11 12 22
        for (int q = pointObsStart[j]; q < pointObsStart[j + 1]; ++q) {
            const float *const x = pointJacobian.get() + 8 * size_t(q), *const y = x + 4;
            b[0] += x[0] * x[0] + y[0] * y[0];  b[1] += x[0] * x[1] + y[0] * y[1];  b[2] += x[0] * x[2] + y[0] * y[2];
            b[3] += x[1] * x[1] + y[1] * y[1];  b[4] += x[1] * x[2] + y[1] * y[2];  b[5] += x[2] * x[2] + y[2] * y[2];
        }
        for (int m = 0; m < 3; ++m) {
            float& element = b[m == 0 ? 0 : m == 1 ? 3 : 5];
            diagonal[pointStart(j) + m] = element;
            element += float(damping * element);
        }
        const float determinant = b[0] * b[3] * b[5] + 2 * b[1] * b[4] * b[2] - b[2] * b[2] * b[3] - b[4] * b[4] * b[0]
                                  - b[1] * b[1] * b[5];
        // Written as a negation so that a determinant that is not a number is caught as well. A
        // zero inverse keeps the point where it is during this step; this also happens to a point
        // without observations.
        if (!(determinant > 2.3509887e-38f && determinant < 3.4028235e38f)) {
            std::fill_n(out, 6, 0.0);
            continue;
        }
        // The block is symmetric, so six cofactors in the order of b give the whole inverse.
        const float cofactors[6]{b[3] * b[5] - b[4] * b[4], -(b[1] * b[5] - b[4] * b[2]), b[1] * b[4] - b[2] * b[3],
                                 b[0] * b[5] - b[2] * b[2], -(b[0] * b[4] - b[2] * b[1]), b[0] * b[3] - b[1] * b[1]};
        for (int k = 0; k < 6; ++k) out[k] = cofactors[k] / determinant;
    }
}

// Inverts each group as a whole. Its image part V consists of separate 6 by 6 blocks, since an
// observation lies in only one image. With W for the mixed blocks and C for the camera block, only
// S = C - W^T V^-1 W, 8 by 8, remains to be inverted. Stored are V^-1, S^-1 and the lower left
// part of the inverse, -S^-1 (V^-1 W)^T.
void PCGBundleAdjustment::buildPreconditioner() {
    double *inverses = imageBlockInverses.get(), *cross = crossInverses.get();
    for (int c = 0; c < nCameras; ++c) {
        const int n = cameraImageCount[c];
        const double *const v = blockDiagonal.get() + groupBlockStart[c], *const camera = v + 36 * n, *const w = camera + 64;
        double *const inverseTimesW = groupWork.get(), *const schur = cameraWork.get(), *const schurInverse = schurInverses.get() + 64 * c;
        std::copy_n(camera, 64, schur);
        for (int i = 0; i < n; ++i) {
            invertBySvd(v + 36 * i, 6, inverses + 36 * i);
            for (int a = 0; a < 6; ++a)  // V^-1 W
                for (int b = 0; b < 8; ++b) {
                    double sum = 0;
                    for (int k = 0; k < 6; ++k) sum += inverses[36 * i + 6 * a + k] * w[48 * i + 8 * k + b];
                    inverseTimesW[48 * i + 8 * a + b] = sum;
                }
            for (int a = 0; a < 8; ++a)
                for (int b = 0; b < 8; ++b)
                    for (int k = 0; k < 6; ++k) schur[8 * a + b] -= w[48 * i + 8 * k + a] * inverseTimesW[48 * i + 8 * k + b];
        }
        invertBySvd(schur, 8, schurInverse);
        for (int a = 0; a < 8; ++a)
            for (int r = 0; r < 6 * n; ++r) {
                double sum = 0;
                for (int k = 0; k < 8; ++k) sum -= schurInverse[8 * a + k] * inverseTimesW[8 * r + k];
                cross[6 * n * a + r] = sum;
            }
        // The inverses lie one behind the other by camera and rank in the camera, not by image
        // number; applyPreconditioner walks them in the same order.
        inverses += 36 * n;
        cross += 48 * n;
    }
}

// Multiplies the residual by the inverted blocks, without ever forming the upper left part of a
// group's inverse. The work arrays are the ones buildPreconditioner uses, so nothing in them
// survives from there.
void PCGBundleAdjustment::applyPreconditioner() {
    const double *inverses = imageBlockInverses.get(), *cross = crossInverses.get();
    for (int c = 0; c < nCameras; ++c) {
        const int n = cameraImageCount[c], size = 6 * n;
        const double *const w = blockDiagonal.get() + groupBlockStart[c] + 36 * n + 64, *const schurInverse = schurInverses.get() + 64 * c;
        const float *const r = cgResidual.get() + groupParameterStart[c], *const rc = r + size;
        float *const z = cgPreconditioned.get() + groupParameterStart[c], *const zc = z + size;
        double *const t = cameraWork.get(), *const u = groupWork.get();
        // t is the lower left part times the image residuals. It is used twice: for the images
        // through W and directly for the camera.
        for (int a = 0; a < 8; ++a) {
            t[a] = 0;
            for (int k = 0; k < size; ++k) t[a] += cross[size * a + k] * r[k];
        }
        for (int k = 0; k < size; ++k) {
            u[k] = 0;
            for (int a = 0; a < 8; ++a) u[k] += w[8 * k + a] * t[a];
        }
        // The image part is V^-1 (r - W t) plus the transposed lower left part times the camera
        // residuals.
        for (int i = 0; i < n; ++i)
            for (int a = 0; a < 6; ++a) {
                double sum = 0;
                for (int k = 0; k < 6; ++k) sum += inverses[36 * i + 6 * a + k] * (r[6 * i + k] - u[6 * i + k]);
                for (int b = 0; b < 8; ++b) sum += cross[size * b + 6 * i + a] * rc[b];
                z[6 * i + a] = float(sum);
            }
        for (int a = 0; a < 8; ++a) {
            double sum = t[a];
            for (int b = 0; b < 8; ++b) sum += schurInverse[8 * a + b] * rc[b];
            zc[a] = float(sum);
        }
        inverses += 36 * n;
        cross += 48 * n;
    }
    const double* b = blockDiagonal.get() + 84 * size_t(nImages) + 64 * size_t(nCameras);
    const float* r = cgResidual.get() + pointStart(0);
    float* z = cgPreconditioned.get() + pointStart(0);
    for (int j = 0; j < nPoints; ++j, b += 6, r += 3, z += 3) {
        z[0] = float(b[0] * r[0] + b[1] * r[1] + b[2] * r[2]);
        z[1] = float(b[1] * r[0] + b[3] * r[1] + b[4] * r[2]);
        z[2] = float(b[2] * r[0] + b[4] * r[1] + b[5] * r[2]);
    }
}

inline Obs PCGBundleAdjustment::timesDirection(const Rows& rows) const {
    const auto [i, j, q, ix, cx, px] = rows;
    const float *const p = cgDirection.get(), *const atImage = p + imageStart(i), *const atCamera = p + cameraStart(imageCamera[i]),
                *const atPoint = p + pointStart(j);
    // The point is read with four lanes although it has three parameters. The fourth value of the
    // direction belongs to the next point, or to the padding of the storage, so the fourth float
    // of a point's row has to be zero.
    return {dot<6>(ix, atImage) + dot<8>(cx, atCamera) + dot<4>(px, atPoint),
            dot<6>(ix + 6, atImage) + dot<8>(cx + 8, atCamera) + dot<4>(px + 4, atPoint)};
}

void PCGBundleAdjustment::multiplyJacobian() {
    for (int o = 0; o < nObservations; ++o) jacobianDirection()[imagePosition(o)] = timesDirection(rowsOf(o));
}

void PCGBundleAdjustment::multiplyNormalMatrix() {
    for (int k = 0; k < nParameters; ++k) normalDirection[k] = float(damping * scaledDirection[k]);
    addTransposed(normalDirection.get(), [&](int, const Rows& rows) { return jacobianDirection()[rows.position]; });
}

double PCGBundleAdjustment::focalPriorCurvature() {
    double sum = 0;
    for (int c = 0; c < nCameras; ++c)
        for (int k = 0; k < 3; ++k) sum += double(cgDirection[cameraStart(c) + k]) * cgDirection[cameraStart(c) + k];
    return focalPriorWeight * sum;
}

double PCGBundleAdjustment::distortionPriorCurvature() {
    double sum = 0;
    for (int c = 0; c < nCameras; ++c)
        for (int k = 3; k < 8; ++k) sum += double(cgDirection[cameraStart(c) + k]) * cgDirection[cameraStart(c) + k];
    return distortionPriorWeight * sum;
}

void PCGBundleAdjustment::subtractScaled(double alpha) {
    for (int k = 0; k < nParameters; ++k) cgResidual[k] = float(cgResidual[k] - alpha * normalDirection[k]);
}

void PCGBundleAdjustment::updateDirection(double beta) {
    for (int k = 0; k < nParameters; ++k) cgDirection[k] = float(cgPreconditioned[k] + beta * cgDirection[k]);
}

// Solves the damped system approximately, with at most 20 iterations and no test of the remaining
// error; optimize judges the step by the cost it reaches. The step starts at zero, so the first
// residual is the gradient itself.
void PCGBundleAdjustment::solveStep() {
    std::fill_n(step.get(), nParameters, 0.0);
    std::copy_n(gradient.get(), nParameters, cgResidual.get());
    buildPreconditioner();
    applyPreconditioner();
    std::copy_n(cgPreconditioned.get(), nParameters, cgDirection.get());
    double rho = dotProduct(cgResidual.get(), cgPreconditioned.get(), nParameters);
    for (int iteration = 0; iteration < 20; ++iteration) {
        for (int k = 0; k < nParameters; ++k) {
            scaledDirection[k] = float(cgDirection[k] * diagonal[k]);
            // The damping term has to be set first, since addTransposed only adds to it.
            normalDirection[k] = float(damping * scaledDirection[k]);
        }
        addTransposed(normalDirection.get(), [&](int, const Rows& rows) {  // computes both products in one pass
            return jacobianDirection()[rows.position] = timesDirection(rows);
        });
        // The curvature is the direction times the matrix times the direction. The part of the
        // Jacobian is the sum of squares of its product, read as two floats per observation;
        // priors and damping add theirs.
        double curvature = dotProduct(&jacobianDirection()->x, &jacobianDirection()->x, 2 * nObservations);
        if (focalPriorOn) curvature += focalPriorCurvature();
        if (distortionPriorOn) curvature += distortionPriorCurvature();
        curvature += damping * dotProduct(cgDirection.get(), scaledDirection.get(), nParameters);
        // A zero gradient leads here at once, before anything is divided by zero; a curvature that
        // is not a number ends the loop, too.
        if (!(curvature > 0)) return;  // solved
        const double alpha = rho / curvature;
        for (int k = 0; k < nParameters; ++k) step[k] += alpha * cgDirection[k];
        // The priors have to enter the product as they entered the curvature, or alpha would not
        // fit the residual update below.
        eachPrior([&](int c, int k, double weight) {
            float& value = normalDirection[cameraStart(c) + k];
            value = float(value + weight * cgDirection[cameraStart(c) + k]);
        });
        subtractScaled(alpha);
        applyPreconditioner();
        const double nextRho = dotProduct(cgPreconditioned.get(), cgResidual.get(), nParameters);
        // Uses the ratio of the new to the previous rho, so rho may be replaced only afterwards.
        updateDirection(nextRho / rho);
        rho = nextRho;
    }
}

}
