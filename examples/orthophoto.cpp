// Orthorectifies an aerial photograph: the heights of the terrain are needed to find the ground position of each pixel.
//     orthophoto [photograph heights [positions [cameras]]]     positions, cameras: tables with the columns of makeSampleFlight. Drone
//     photographs contain these data, and satellite images have rational polynomials instead. The result is orthophoto.tif
#include "photogrammetry/cameras/cameras.h"
#include "sample.h"

// A camera 500 m above a hillside that rises to the east, with fields of 50 m.
std::vector<fs::path> makeSampleFlight(const fs::path& folder) {
    constexpr double east = 500000, north = 5205164, rise = 0.3;
    const std::vector<fs::path> paths{folder / "photograph.tif", folder / "heights.tif", folder / "positions.csv", folder / "cameras.csv"};
    makeScene(paths[0], photographGrid(600, 400), [&](int32_t column, int32_t row, int32_t) {
        const double right = (column - 299.5) / 500, up = (199.5 - row) / 500;  // direction of the pixel's ray
        const double x = right * 500 / (1 + rise * right), y = up * (500 - rise * x);
        return 60 + 40 * (int32_t(std::floor(x / 50) + 2 * std::floor(y / 50)) & 3);
    });
    makeScene(paths[1], {.columns = 100, .rows = 100, .left = east - 500, .bottom = north - 500, .cellSize = 10},
              [&](int32_t column, int32_t, int32_t) { return 600 + rise * (10 * column - 495); });
    std::ofstream(paths[2]) << "image,lon,lat,alt,omega,phi,kappa\nphotograph,15,47,1100,0,0,0\n";  // degrees, metres
    std::ofstream(paths[3]) << "cameraid,pixelsize,focallength\nsample,0.01,5\n";  // millimetres
    return paths;
}

bool hasValue(const ComPtr<IPropertySet>& position, const wchar_t* name) {
    Variant value;
    return SUCCEEDED(position->GetProperty(BString(name), value.Out()));
}

// Adds the height and orientation of the camera from the metadata that drones store in their photographs, unless a table has them.
void addMetadata(const ComPtr<IRasterDataset>& photograph, const ComPtr<IPropertySet>& position) {
    constexpr double degree = M_PI / 180;
    ComPtr<IPropertySet> metadata;
    check(CameraUtil::QueryEXIFMetadata(photograph.get(), &metadata));
    const auto numberOf = [&](const wchar_t* name) {
        Variant number;
        return SUCCEEDED(metadata->GetProperty(BString(name), number.Out())) ? double(number) : NAN;
    };
    const auto put = [&](const wchar_t* name, const Variant& value) { check(position->SetProperty(BString(name), value)); };
    // Altitudes above sea level may be wrong by tens of metres. The altitude above the take-off point is more accurate: it is used as the
    // height above ground if it is above 0.
    const double height = numberOf(L"XMP:drone-dji:RelativeAltitude");
    if (!hasValue(position, L"alt") && height > 0) {
        put(L"alt", Variant(height));
        put(L"IsAltitudeFlightHeight", Variant(true));
    }
    if (hasValue(position, L"omega") || hasValue(position, L"roll")) return;
    const double roll = numberOf(L"XMP:drone-dji:GimbalRollDegree") * degree, yaw = numberOf(L"XMP:drone-dji:GimbalYawDegree") * degree;
    const double tilt = (numberOf(L"XMP:drone-dji:GimbalPitchDegree") + 90) * degree;  // drones store -90 for straight down
    if (std::isnan(roll + yaw + tilt)) return;
    // Drones roll about the line of sight: straight down, a roll of 180 rotates the image. The library's roll is that of an aircraft.
    const double yawOffset = std::atan2(std::sin(roll), std::cos(roll) * std::cos(tilt));
    put(L"roll", Variant(std::atan2(std::sin(roll) * std::sin(tilt), std::cos(tilt)) / degree));
    put(L"pitch", Variant(std::asin(std::cos(roll) * std::sin(tilt)) / degree));
    put(L"yaw", Variant((yaw + yawOffset) / degree));
}

// The transformation from photograph to ground coordinates: the rational polynomials of a satellite image, or a camera model.
ComPtr<IGeodataXform> cameraOf(const ComPtr<IRasterDataset>& photograph, const ComPtr<IRaster>& heights,
                               const std::vector<fs::path>& paths) {
    const auto mapReference = referenceOf(heights);
    ComPtr<IGeodataXform> storedTransform, camera;
    check(need<IGeoDataset2>(photograph)->get_GeodataXform(&storedTransform));
    if (query<IRPCXform>(storedTransform)) {
        check(CloneAs(storedTransform.get(), &camera));  // the photograph's own transform stays unchanged
        check(camera->putref_SpatialReference(mapReference.get()));
        return camera;
    }

    ComPtr<IPropertySet> positions, cameras;  // null: taken from the photograph
    auto position = create<IPropertySet>(CLSID_PropertySet);
    if (paths.size() > 2) {
        if (FAILED(CameraUtil::LoadOrientationInfo(String(paths[2].c_str()), nullptr, &positions)))
            throw std::runtime_error(paths[2].string() + " is not a table of positions");
        check(CameraUtil::GetOrientation(positions.get(), String(paths[0].c_str()), &position));
        if (!position) throw std::runtime_error("the table of positions lacks " + paths[0].string());
    }
    if (paths.size() > 3 && FAILED(CameraUtil::LoadCameraInfo(String(paths[3].c_str()), &cameras)))
        throw std::runtime_error(paths[3].string() + " is not a table of cameras");
    addMetadata(photograph, position);
    if (!hasValue(position, L"omega") && !hasValue(position, L"yaw"))
        std::puts("Roll, pitch and yaw are unknown: assuming a view straight down, with north at the top of the photograph");
    constexpr double flightHeight = 0;  // above the ground, if the altitude is unknown
    const HRESULT status = CameraUtil::CreateFrameXform(photograph.get(), mapReference.get(), flightHeight, cameras.get(), position.get(),
                                                        need<IElevation>(heights).get(), &camera);
    if (status == RASTER_E_CAMERA_LOCATION)
        throw std::runtime_error("a photograph needs a position; a satellite image needs rational polynomials, but no control points or "
                                 "map coordinates (remove them with gdal_translate -nogcp or gdal_edit.py -unsetgt)");
    check(status);
    return camera;
}

// Throws if heights are missing at the centre or a corner: the ground would be treated as flat there or, below the camera, as 0 m high,
// and the photograph would get a wrong size.
void checkHeights(const ComPtr<IRaster>& heights, const ComPtr<IRasterDataset>& photograph, const ComPtr<IGeodataXform>& camera) {
    ComPtr<IEnvelope> imageExtent;
    WKSEnvelope box;
    check(need<IGeoDataset2>(photograph)->get_NativeExtent(&imageExtent));
    check(imageExtent->QueryWKSEnvelope(&box));
    const WKSPoint middle{(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2};
    for (WKSPoint at : {middle, {box.xmin, box.ymin}, {box.xmin, box.ymax}, {box.xmax, box.ymin}, {box.xmax, box.ymax}}) {
        double height = 0;
        if (FAILED(camera->Transform(norvTransformForward, 1, &at)))
            throw std::runtime_error("the photograph shows the sky, or its camera is below the ground or outside the elevation model");
        const auto point = makePoint(at.x, at.y, referenceOf(heights).get());
        if (need<IElevation>(heights)->GetZ(point.get(), &height) != S_OK)
            throw std::runtime_error("the heights don't cover the photograph");
    }
}

int main(int count, char** arguments) {
    try {
        if (count == 2) throw std::runtime_error("the heights of the terrain are missing");
        const ResultFolder results("orthophoto");
        const auto paths = count == 1 ? makeSampleFlight(results.path) : std::vector<fs::path>(arguments + 1, arguments + count);
        const auto photograph = openRaster(paths[0]);
        const auto heights = fullRaster(openRaster(paths[1]));
        if (!isOnMap(heights)) throw std::runtime_error(paths[1].string() + " has no spatial reference");
        const auto camera = cameraOf(photograph, heights, paths);
        check(need<ISensorXform>(camera)->putref_DEM(heights.get()));  // until now, the camera model used one height for all pixels
        checkHeights(heights, photograph, camera);

        // "Overwrite": replaces the photograph's own transformation to map coordinates.
        const auto output = computed(CLSID_GeometricFunction,
                                     {{L"Raster", Variant(photograph)}, {L"GeodataXform", Variant(camera)}, {L"Overwrite", Variant(true)}});
        const fs::path path = results.path / "orthophoto.tif";
        const WKSEnvelope box = boxOf(fullRaster(save(projected(output, referenceOf(heights)), path)));
        std::printf("%s shows %.8g to %.8g east, %.8g to %.8g north\n", path.c_str(), box.xmin, box.xmax, box.ymin, box.ymax);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "orthophoto: %s\n", error.what());
        return 1;
    }
}
