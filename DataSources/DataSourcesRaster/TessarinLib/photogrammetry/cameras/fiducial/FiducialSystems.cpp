/*
 * Finds out how a film lies in its scan by comparing the direction of one line in the image and on
 * the film. systemOf does this for all callers: ComputeFCS passes it two measured pairs of points,
 * EstimateFCS a line sent through the transform. ChangeFCS starts from the result of ComputeFCS
 * and rotates the film points by the quarters still lacking. GetFiducials supplies the points for
 * a dataset, and falls back on the image's corners if the interior orientation has no control
 * points.
 */
#include "photogrammetry/cameras/fiducial/FiducialSystems.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

// 0 if the film is not rotated by about a multiple of 90 degrees.
int32_t systemOf(const WKSPoint* image, const WKSPoint* film) {
    const auto direction = [](const WKSPoint* points) { return WKSPoint{points[1].x - points[0].x, points[1].y - points[0].y}.Angle(); };
    // fmod keeps the sign of the difference, so negative rotations are moved up into 0 to 2 pi.
    double rotation = std::fmod(direction(image) - direction(film), 2 * M_PI);
    if (rotation < 0) rotation += 2 * M_PI;
    // Runs to 4 because a rotation just below a full turn also means no rotation: 6.2 is within
    // 0.3 of 2 pi, and 4 % 4 + 1 gives system 1.
    for (int32_t quarter = 0; quarter <= 4; ++quarter)
        if (std::abs(rotation - quarter * M_PI_2) < 0.3) return quarter % 4 + 1;
    return 0;
}

// Turns clockwise about the origin: one quarter takes (100, 0) to (0, -100). This raises the
// film's system by one, since systemOf subtracts the film's direction.
WKSPoint rotated(const WKSPoint& point, int32_t quarters) {
    switch (quarters) {
        case 1: return {point.y, -point.x};
        case 2: return {-point.x, -point.y};
        case 3: return {-point.y, point.x};
        default: return point;
    }
}

}

HRESULT ToFCSID(const wchar_t* name, int32_t* system) {
    if (!name) return E_INVALIDARG;
    // The index is the returned id, so the order must follow tagFCSID.
    constexpr const wchar_t* names[]{c_str_FCS_NoChange, c_str_FCS_XRightYUp, c_str_FCS_XUpYLeft, c_str_FCS_XLeftYDown,
                                     c_str_FCS_XDownYRight};
    for (int32_t i = 0; i < 5; ++i)
        if (CompareNoCase(name, names[i]) == 0) return answer(i, system);
    return answer(0, system);
}

HRESULT ToFPTYPE(const wchar_t* code, int32_t* bit) {
    if (!code) return E_INVALIDARG;
    if (!bit) return E_POINTER;
    const int32_t location = locationOf(code);
    *bit = location < 0 ? 0 : framePositions[location].bit;
    return location < 0 ? S_FALSE : S_OK;
}

HRESULT ComputeFCS(IPointCollection* imagePoints, IPointCollection* filmPoints, int32_t* system) {
    if (!imagePoints || !filmPoints) return E_INVALIDARG;
    if (!system) return E_POINTER;
    WKSPoint image[2], film[2];
    int32_t imageCount = 0, filmCount = 0;
    if (imagePoints->get_PointCount(&imageCount) < 0 || filmPoints->get_PointCount(&filmCount) < 0 || std::min(imageCount, filmCount) < 2 ||
        imagePoints->QueryPoints(0, 2, image) < 0 || filmPoints->QueryPoints(0, 2, film) < 0)
        return E_FAIL;
    const int32_t found = systemOf(image, film);
    if (!found) return E_FAIL;
    *system = found;
    return S_OK;
}

HRESULT ComputeFCS(IRasterDataset* dataset, int32_t* system) {
    if (!dataset) return E_INVALIDARG;
    if (!system) return E_POINTER;
    ComPtr<IPointCollection> image, film;
    return GetFiducials(dataset, &image, &film, nullptr) == S_OK && ComputeFCS(image.get(), film.get(), system) == S_OK ? S_OK : E_FAIL;
}

HRESULT EstimateFCS(IPolynomialXform* xform, int32_t* system) {
    if (!xform) return E_INVALIDARG;
    constexpr WKSPoint image[]{{0, 0}, {100, 0}};
    // Transformed in place, so it starts as a copy of the image points.
    WKSPoint film[]{image[0], image[1]};
    if (xform->Transform(norvTransformForward, 2, film) < 0) return S_OK;
    if (const int32_t found = systemOf(image, film); found && system) *system = found;
    return S_OK;
}

HRESULT ChangeFCS(IPointCollection* imagePoints, IPointCollection* filmPoints, int32_t system) {
    if (!imagePoints || !filmPoints) return E_INVALIDARG;
    if (system < FCS_XRightYUp || system > FCS_XDownYRight) return S_FALSE;
    return guarded([&]() -> HRESULT {
        int32_t currentSystem = 0;
        RETURN_IF_FAILED(ComputeFCS(imagePoints, filmPoints, &currentSystem));
        if (currentSystem == system) return S_FALSE;
        std::vector<WKSPoint> points = pointsOf(filmPoints);
        // Checked only after the direction, so a short list that already has the right one still
        // gives S_FALSE.
        if (points.size() < 4) return E_INVALIDARG;
        // Adding 4 keeps the count from going negative: from system 4 to 1 it is one quarter, from
        // 2 to 1 three.
        for (WKSPoint& point : points) point = rotated(point, (system - currentSystem + 4) % 4);
        return filmPoints->SetPoints(int32_t(points.size()), points.data());
    });
}

HRESULT GetFiducials(IRasterDataset* dataset, IPointCollection** imagePoints, IPointCollection** filmPoints, bool* estimated) {
    if (!dataset) return E_INVALIDARG;
    if (!imagePoints && !filmPoints) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const auto interior = interiorOrientation(FindFrameXform(dataset).get());
        if (!interior) return E_FAIL;
        ComPtr<IPointCollection> image, film;
        const bool isStored = interior->get_ControlPoints(&image, &film) == S_OK;
        if (!isStored) {
            int32_t columns = 0, rows = 0;
            if (!queryPixelCounts(dataset, columns, rows)) return E_INVALIDARG;
            // Pixel centres are whole numbers and rows count downwards as negative y, so the outer
            // edges lie half a pixel further out. The first two corners run along the top edge,
            // which gives ComputeFCS a line in the direction of the columns.
            const std::vector<WKSPoint> corners{{-0.5, 0.5}, {columns - 0.5, 0.5}, {columns - 0.5, 0.5 - rows}, {-0.5, 0.5 - rows}};
            std::vector<WKSPoint> filmCorners = corners;
            RETURN_IF_FAILED(interior->Transform(norvTransformForward, int32_t(filmCorners.size()), filmCorners.data()));
            image = newPoints(corners);
            film = newPoints(filmCorners);
        }
        if (estimated) *estimated = !isStored;
        // Handed out only after every step has succeeded, so a failure leaves the caller's
        // pointers as they were.
        if (imagePoints) image.copyTo(imagePoints);
        if (filmPoints) film.copyTo(filmPoints);
        return S_OK;
    });
}

ComPtr<IPolynomialXform> interiorOrientation(IFrameXform* frame) {
    ComPtr<IGeodataXform> interior;
    if (frame) frame->get_InteriorOrientation(&interior);
    // Also null if the interior orientation is a transform of another kind.
    return query<IPolynomialXform>(interior);
}

// Judges by the two counts alone, so callers set them to 0 beforehand.
bool queryPixelCounts(IRasterDataset* dataset, int32_t& columns, int32_t& rows) {
    queryImageSize(dataset, columns, rows);
    return columns > 0 && rows > 0;
}

// An empty list stands for a null collection, one without points and a failed query alike.
std::vector<WKSPoint> pointsOf(IPointCollection* points) {
    int32_t count = 0;
    if (!points || points->get_PointCount(&count) < 0 || count < 1) return {};
    std::vector<WKSPoint> list(count);
    return points->QueryPoints(0, count, list.data()) < 0 ? std::vector<WKSPoint>() : list;
}

ComPtr<IPointCollection> newPoints(const std::vector<WKSPoint>& points) {
    const auto collection = createObject<IPointCollection>(CLSID_Multipoint);
    // Throws instead of returning null, so callers need to run inside `guarded`, as GetFiducials
    // does.
    if (!collection || collection->SetPoints(int32_t(points.size()), points.data()) < 0) throw ComError(E_OUTOFMEMORY);
    return collection;
}

}

}
