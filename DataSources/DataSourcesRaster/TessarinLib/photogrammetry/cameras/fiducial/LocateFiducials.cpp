#include "photogrammetry/cameras/fiducial/LocateFiducials.h"
#include <algorithm>
#include "photogrammetry/cameras/fiducial/FilmFrame.h"
#include "util/ArrayConversions.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

struct MeasuredMarks {
    std::vector<WKSPoint> image;
    std::vector<double> scores;
    std::vector<int32_t> flags;
    double sigma = 0;
};

HRESULT measure(IRaster* scan, const std::vector<WKSPoint>& film, double pixelSize, const FiducialTemplateCollection& templates,
                int32_t system, const wchar_t* cameraID, MeasuredMarks& marks) {
    AutoFiducialOrientation search;
    search.SetRasterImage(scan);
    if (!search.SetFilmFiducials(int32_t(film.size()), film.data())) return E_FAIL;
    search.SetPixelSizeInMicron(pixelSize);
    FiducialTemplateCollection corners, sides;
    if (findTemplates(templates, cornerPositions, cameraID, &corners) == S_OK) search.SetFiduTemplateCorner(&corners);
    if (findTemplates(templates, sidePositions, cameraID, &sides) == S_OK) search.SetFiduTemplateSide(&sides);
    if (corners.Count() + sides.Count() < 1) return E_FAIL;
    search.SetFiduTemplateNumber(corners.Count() + sides.Count());

    double orientation[6];
    int32_t count = 0;
    if (!search.RunAutoFiduMeasurement(orientation, tagFCSID(system))) return E_FAIL;
    const WKSPointZ* measuredMarks = search.GetMeasuredFiducials(&count, &marks.sigma);
    if (!measuredMarks || count < 1) return E_FAIL;
    for (size_t i = 0; i < film.size(); ++i) {
        const double score = measuredMarks[i].z > FilmMark::missing ? measuredMarks[i].z : 0;
        marks.image.push_back({measuredMarks[i].x, -measuredMarks[i].y});
        marks.scores.push_back(score);
        marks.flags.push_back(score > FilmMark::lowestFound);
    }
    return S_OK;
}

HRESULT refill(IPointCollection* collection, const std::vector<WKSPoint>& points) {
    int32_t count = 0;
    RETURN_IF_FAILED(collection->get_PointCount(&count));
    if (count > 0) RETURN_IF_FAILED(collection->RemovePoints(0, count));
    for (const auto& [x, y] : points) RETURN_IF_FAILED(collection->AddPoint(makePoint(x, y).get()));
    return S_OK;
}

}

HRESULT LocateFiducials(IRasterDataset* dataset, FiducialTemplateCollection* templates, int32_t system, const wchar_t* cameraID,
                        IPointCollection** imagePoints, IPointCollection** filmPoints, IDoubleArray** scores, ILongArray** flags,
                        double* sigma) {
    if (!dataset || !templates) return E_INVALIDARG;
    if (!imagePoints || !filmPoints || !scores || !flags || !sigma) return E_POINTER;
    return guarded([&]() -> HRESULT {
        if (system <= 0) RETURN_IF_FAILED(ComputeFCS(dataset, &system));
        const auto interior = interiorOrientation(FindFrameXform(dataset).get());
        ComPtr<IPointCollection> image, film;
        if (!interior || interior->get_ControlPoints(&image, &film) != S_OK) return E_INVALIDARG;

        MeasuredMarks marks;
        const bool isMeasured = templates->Count() > 0;
        if (isMeasured) {
            const std::vector<WKSPoint> filmMarks = pointsOf(film.get());
            if (filmMarks.size() > AutoFiducialOrientation::maxMarks) return E_FAIL;
            double width = 1, height = 1;
            RETURN_IF_FAILED(interior->TransformCellsize(norvTransformForward, &width, &height, nullptr));
            ComPtr<IRaster> scan;
            RETURN_IF_FAILED(dataset->CreateDefaultRaster(&scan));
            if (!scan) return E_FAIL;
            RETURN_IF_FAILED(measure(scan.get(), filmMarks, (width + height) / 2, *templates, system, cameraID, marks));
            RETURN_IF_FAILED(refill(image.get(), marks.image));
            RETURN_IF_FAILED(refill(film.get(), filmMarks));
        } else {
            RETURN_IF_FAILED(ChangeFCS(image.get(), film.get(), system));
            int32_t count = 0;
            marks.sigma = std::numeric_limits<double>::max();
            interior->get_FitError(norvTransformForward, &marks.sigma);
            RETURN_IF_FAILED(film->get_PointCount(&count));
            marks.scores.assign(count, 0);
            marks.flags.assign(count, marks.sigma > 0);
        }
        ComPtr<IDoubleArray> scoreArray;
        ComPtr<ILongArray> flagArray;
        RETURN_IF_FAILED(DoubleToArray(marks.scores.data(), int32_t(marks.scores.size()), &scoreArray));
        RETURN_IF_FAILED(LongToArray(marks.flags.data(), int32_t(marks.flags.size()), &flagArray));
        image.copyTo(imagePoints);
        film.copyTo(filmPoints);
        scoreArray.copyTo(scores);
        flagArray.copyTo(flags);
        *sigma = marks.sigma;
        return isMeasured ? S_OK : S_FALSE;
    });
}

HRESULT LocateFiducials(IFeature* feature, FiducialTemplateCollection* templates, int32_t system, IPointCollection** imagePoints,
                        IPointCollection** filmPoints, IDoubleArray** scores, ILongArray** flags, double* sigma) {
    if (!feature || !templates) return E_INVALIDARG;
    if (!imagePoints || !filmPoints || !scores || !flags) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const auto item = query<IRasterCatalogItem>(feature);
        ComPtr<IRasterDataset> dataset;
        if (!item) return E_FAIL;
        RETURN_IF_FAILED(item->get_RasterDataset(&dataset));
        if (!dataset) return E_FAIL;
        ComPtr<ITable> table;
        int32_t index = -1;
        Variant camera;
        if (feature->get_Table(&table) >= 0 && table) table->FindField(BString(c_Field_CameraID), &index);
        const bool hasCamera = index >= 0 && feature->get_Value(index, &camera) >= 0 && !camera.IsEmpty() && camera.vt != VT_NULL &&
                               VariantChangeTypeEx(&camera, &camera, 0, 0, VT_BSTR) >= 0;
        const String id = hasCamera ? camera.Text() : String(L"");
        return LocateFiducials(dataset.get(), templates, system, id, imagePoints, filmPoints, scores, flags, sigma);
    });
}

HRESULT EstimateImageFiducials(IRasterDataset* dataset, IPointCollection* filmPoints, int32_t system, IPointCollection** imagePoints) {
    if (!dataset || !filmPoints) return E_INVALIDARG;
    if (!imagePoints) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const auto frame = FindFrameXform(dataset);
        int32_t columns = 0, rows = 0;
        if (!frame || !queryPixelCounts(dataset, columns, rows)) return E_INVALIDARG;
        if (system == 0 && ComputeFCS(dataset, &system) < 0) return E_INVALIDARG;
        std::vector<WKSPoint> points = pointsOf(filmPoints);
        if (points.empty()) return E_INVALIDARG;

        Variant value;
        double pixelSize = 0;
        if (const auto camera = query<ICameraProperties>(frame);
            camera && camera->GetProperty(L"PixelSize"_bstr, &value) >= 0 && !value.IsEmpty())
            pixelSize = double(value);
        if (!(pixelSize > 0)) {
            const auto [left, right] =
                std::minmax_element(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.x < b.x; });
            const auto [low, high] =
                std::minmax_element(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.y < b.y; });
            pixelSize = std::hypot(right->x - left->x, high->y - low->y) / std::hypot(columns, rows) * 1.05;
        }
        constexpr double rotations[]{0, 0, M_PI_2, -M_PI, -M_PI_2};
        const double rotation = system >= FCS_XRightYUp && system <= FCS_XDownYRight ? rotations[system] : 0;
        for (WKSPoint& point : points) {
            const double radius = std::hypot(point.x, point.y) / pixelSize, angle = point.Angle() + rotation;
            point = {std::cos(angle) * radius + columns / 2.0 - 0.5, std::sin(angle) * radius - rows / 2.0 + 0.5};
        }
        return newPoints(points).copyTo(imagePoints);
    });
}

HRESULT ComputeFootprint(IRasterDataset* dataset, IGeometry** footprint) {
    if (!dataset) return E_INVALIDARG;
    if (!footprint) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const auto frame = FindFrameXform(dataset);
        const auto interior = interiorOrientation(frame.get());
        if (!interior) return E_INVALIDARG;
        ComPtr<IPointCollection> film;
        ComPtr<IEnvelope> extent;
        if (GetFiducials(dataset, nullptr, &film, nullptr) != S_OK || !film) return E_FAIL;
        if (const auto shape = query<IGeometry>(film)) shape->get_Envelope(&extent);
        if (!extent) return E_INVALIDARG;
        RETURN_IF_FAILED(interior->TransformExtent(norvTransformReverse, extent.get()));
        const auto polygon = createObject<IPolygon>(CLSID_Polygon);
        const auto rectangle = query<IRectangleShape>(polygon);
        if (!rectangle) return E_FAIL;
        RETURN_IF_FAILED(rectangle->SetRectangle(extent.get()));
        RETURN_IF_FAILED(query<IGeodataXform>(frame)->TransformPoints(norvTransformForward, query<IPointCollection>(polygon).get()));
        return queryTo(polygon, footprint);
    });
}

}

}
