/*
 * Takes in two photographs, converts points between ground and stereo coordinates, and reports the
 * properties of the finished model. Create stores the rasters and drops the pixels of earlier
 * ones. The conversions rest on one 3x4 matrix per side and on its inverse from
 * ComputeInverseTransformationMatrix, and a single status covers both sides: while it is unset,
 * points pass through unchanged. Swap stands apart, as it reads only the camera positions of its
 * arguments.
 */
#include "photogrammetry/cameras/stereo/StereoPair.h"
#include <algorithm>
#include <cmath>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/stereo/StereoImages.h"
#include "photogrammetry/network/PmLib.h"
#include "util/PixelMapping.h"
#include "util/SensorTransforms.h"

inline namespace tessarin {

namespace NORV {

namespace {

ComPtr<IGeodataXform> sensorOf(IGeodataXform* xform) {
    ComPtr<IGeodataXform> sensor;
    // The HRESULT is dropped; a null result is what tells callers that there is no sensor model.
    GetSensorXform(xform, 0, &sensor);
    return sensor;
}

// The position of a raster's camera; false unless it is a frame camera.
bool findCamera(IRaster* raster, double& x, double& y) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IGeodataXform> xform;
    ComPtr<IPoint> position;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    if (const auto geoDataset = query<IGeoDataset2>(dataset)) geoDataset->get_GeodataXform(&xform);
    const auto camera = query<IFrameXform>(sensorOf(xform.get()));
    return camera && camera->get_CameraPosition(&position) == S_OK && position && position->QueryCoords(&x, &y) == S_OK;
}

// Opens a photograph for reading in image space. Only function datasets need a mode for that: on a stored one it would affect all users.
void openImage(IRaster* raster, ComPtr<IRasterDataset>& dataset) {
    // Without this, a raster that lacks IRaster2 would keep the dataset of the previous Create.
    dataset.reset();
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    if (query<IFunctionRasterDataset>(dataset)) EnableImageCoordinateSystem(raster, &dataset);
}

}

HRESULT StereoPair::Create(IRaster* leftRaster, IRaster* rightRaster, ISpatialReference* reference) {
    if (!leftRaster || !rightRaster) return E_FAIL;
    return guarded([&] {
        // Comes first so that pixels of earlier photographs cannot be matched under the new ones.
        // Matrices and epipolar transforms stay as they are.
        CleanUpWhenExit();
        openImage(leftRaster, m_leftDataset);
        openImage(rightRaster, m_rightDataset);
        m_leftRaster = leftRaster;
        m_rightRaster = rightRaster;
        m_stereoSpatialReference = reference;
    });
}

void StereoPair::CleanUpWhenExit() {
    // The flag has to fall together with the buffers, as it vouches for their content.
    m_stereoCorrelationReady.value = VARIANT_FALSE;
    m_leftLevelPixels.clear();
    m_rightLevelPixels.clear();
}

HRESULT StereoPair::ComputeInverseTransformationMatrix() {
    if (!m_transformationMatrixStatus) return S_OK;
    for (const Image& image : {left(), right()}) {
        const double(&m)[12] = image.groundToStereo;
        // The left 3x3 part of the row-major 3x4 matrix; m[3], m[7] and m[11] are its translation
        // column.
        double inverse[9]{m[0], m[1], m[2], m[4], m[5], m[6], m[8], m[9], m[10]};
        if (pmlibCom3x3_Reverse(inverse) != 0) {  // not invertible: the images are still correct
            // One singular side switches off the conversions for both, even if the left inverse
            // has already been written.
            m_transformationMatrixStatus = VARIANT_FALSE;
            return S_OK;
        }
        for (int row = 0; row < 3; ++row) {
            const double* const b = inverse + 3 * row;
            double* const q = image.stereoToGround + 4 * row;
            std::copy_n(b, 3, q);
            // The ground point at which x, y and w all become 0. For the rows (2 0 0 100), (0 2 0
            // 200), (0 0 0.001 1) the inverse is diagonal with 0.5, 0.5, 1000, which gives the
            // centre (-50, -100, -1000).
            q[3] = -(b[0] * m[3] + b[1] * m[7] + b[2] * m[11]);
        }
    }
    return S_OK;
}

HRESULT StereoPair::TransformGroundToStereo(int32_t count, WKSPointZ* points, int16_t side) {
    // Tested before the pointer, so null is accepted with a count of 0.
    if (!m_transformationMatrixStatus || count < 1) return S_OK;
    if (!points) return E_POINTER;
    const double(&m)[12] = side == -1 ? m_leftGroundToStereo : m_rightGroundToStereo;
    for (WKSPointZ* point = points; point != points + count; ++point) {
        // Copies, because x is overwritten before y is computed from it.
        const auto [x, y, z] = *point;
        // With the matrix above, (10, 20, 500) has w = 1.5 and lands at (120 / 1.5, 240 / 1.5) =
        // (80, 160). z stays, since the way back needs it.
        const double w = m[8] * x + m[9] * y + m[10] * z + m[11];
        point->x = (m[0] * x + m[1] * y + m[2] * z + m[3]) / w;
        point->y = (m[4] * x + m[5] * y + m[6] * z + m[7]) / w;
    }
    return S_OK;
}

HRESULT StereoPair::TransformStereoToGround(int32_t count, WKSPointZ* points, int16_t side) {
    if (!m_transformationMatrixStatus || count < 1) return S_OK;
    if (!points) return E_POINTER;
    const double(&q)[12] = side == -1 ? m_leftStereoToGround : m_rightStereoToGround;
    for (WKSPointZ* point = points; point != points + count; ++point) {  // along the ray from the projection centre to the height
        const auto [x, y, z] = *point;
        // Equals w of the forward direction. For (80, 160, 500) it is (500 + 1000) / 1000 = 1.5,
        // so x = 80 * 0.5 * 1.5 - 50 = 10.
        const double reach = (z - q[11]) / (q[8] * x + q[9] * y + q[10]);
        point->x = (q[0] * x + q[1] * y + q[2]) * reach + q[3];
        point->y = (q[4] * x + q[5] * y + q[6]) * reach + q[7];
    }
    return S_OK;
}

HRESULT StereoPair::QueryEpipolarXform(IGeodataXform** leftXform, IGeodataXform** rightXform) {
    if (!leftXform || !rightXform) return E_FAIL;
    *leftXform = nullptr;
    if (!m_leftEpipolarXform || !m_rightEpipolarXform) return E_FAIL;
    m_leftEpipolarXform.copyTo(leftXform);
    return m_rightEpipolarXform.copyTo(rightXform);
}

HRESULT StereoPair::QueryGroundToStereoMatrices(double* leftMatrix, double* rightMatrix) {
    if (!leftMatrix || !rightMatrix) return E_POINTER;
    std::copy_n(m_leftGroundToStereo, 12, leftMatrix);
    std::copy_n(m_rightGroundToStereo, 12, rightMatrix);
    return S_OK;
}

HRESULT StereoPair::QueryInitialPosition(WKSPointZ* position) {
    return answer({m_initialPosition[0], m_initialPosition[1], m_initialPosition[2]}, position);
}

HRESULT StereoPair::QueryFlightHeightAndZRange(double* flightHeight, double* meanHeight, double* minimumZ, double* maximumZ) {
    if (!flightHeight || !meanHeight || !minimumZ || !maximumZ) return E_POINTER;
    *minimumZ = m_initialPosition[2] - m_zRangeHalfWidth;
    *maximumZ = m_initialPosition[2] + m_zRangeHalfWidth;
    *flightHeight = *meanHeight = (*maximumZ + *minimumZ) * 0.5;
    // Still a success code: FAILED() lets it pass, but a comparison with S_OK does not.
    return S_FALSE;
}

HRESULT StereoPair::QueryDeltaScaleXYZ(double* scales) {
    if (!scales) return E_POINTER;
    std::copy_n(m_deltaScale, 3, scales);
    return S_OK;
}

HRESULT StereoPair::QueryTransformationMatrixStatus(int16_t* status) { return answer(m_transformationMatrixStatus, status); }

// The sensor model of an epipolar transform's source image.
static ComPtr<IGeodataXform> sourceSensor(const ComPtr<IGeodataXform>& epipolarXform) {
    ComPtr<IGeodataXform> source;
    if (const auto epipolar = query<IEpipolarXform>(epipolarXform)) epipolar->get_SourceXform(&source);
    return sensorOf(source.get());
}
HRESULT StereoPair::QueryIsADS(int16_t* result) { return answer(bool(query<IADSXform>(sourceSensor(m_leftEpipolarXform))), result); }
HRESULT StereoPair::QueryIsRPC(int16_t* result) { return answer(bool(query<IRPCXform>(sourceSensor(m_leftEpipolarXform))), result); }
HRESULT StereoPair::QueryAdjustYSeperation(int16_t* adjust) {
    return answer(!query<IFrameXform>(sourceSensor(m_leftEpipolarXform)), adjust);
}

HRESULT StereoPair::QueryValidStereoRegion(IEnvelope** region) {
    // Sets the result to null first, so that the failures below do not leave a stale pointer with
    // the caller.
    RETURN_IF_FAILED(answer(nullptr, region));
    if (!m_leftDataset || !m_rightDataset) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IEnvelope> extents[2];
        ComPtr<ISpatialReference> reference;
        for (const Image& image : {left(), right()}) {
            ComPtr<IEnvelope> extent;
            const auto grid = query<IRasterProps>(image.raster);
            if (!grid) return E_FAIL;
            RETURN_IF_FAILED(grid->get_Extent(&extent));
            // side + 1 turns -1 and 0 into the indices 0 and 1. The clone is needed because
            // Project and Intersect change the envelope in place.
            extents[image.side + 1] = cloneOf(extent);
        }
        extents[0]->get_SpatialReference(&reference);
        // The result is in the left raster's reference; without one, the coordinates are
        // intersected as they stand.
        if (reference) extents[1]->Project(reference.get());
        RETURN_IF_FAILED(extents[0]->Intersect(extents[1].get()));
        return extents[0].copyTo(region);
    });
}

int16_t StereoPair::Swap(IRaster* first, IRaster* second, int32_t order) {
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    // Without two frame cameras there is nothing to compare, and 0 keeps the order.
    if (!findCamera(first, x1, y1) || !findCamera(second, x2, y2)) return 0;
    const bool firstIsEast = order > 1, firstIsNorth = order == 1 || order == 3;
    // With the first camera at (0, 0) and the second at (100, 10), x decides: order 2 wants the
    // first in the east, but it is in the west, so the answer is -1. Equal distances are left to
    // y.
    if (std::abs(x1 - x2) > std::abs(y1 - y2)) return asVariantBool((x2 > x1) == firstIsEast);
    return asVariantBool((y2 > y1) == firstIsNorth);
}

}

}
