// A photograph from the air on the map: each pixel where its ground lies, which needs the heights of the terrain.
//     orthophoto [photograph heights [positions [cameras]]]     drones write position and camera into the photograph; for others two
//     tables tell them, with the columns of makeSampleFlight
#include "photogrammetry/cameras/cameras.h"
#include "sample.h"

// A camera 500 m above a hillside that rises to the east, with fields of 50 m.
std::vector<fs::path> makeSampleFlight() {
    constexpr double east = 500000, north = 5205164, rise = 0.3;
    std::ofstream("positions.csv") << "image,lon,lat,alt,omega,phi,kappa\nphotograph,15,47,1100,0,0,0\n";  // degrees, metres
    std::ofstream("cameras.csv") << "cameraid,pixelsize,focallength\nsample,0.01,5\n";  // millimetres
    makeScene("heights.tif", {.columns = 100, .rows = 100, .left = east - 500, .bottom = north - 500, .cellSize = 10},
              [&](int32_t column, int32_t, int32_t) { return 600 + rise * (10 * column - 495); });
    makeScene("photograph.tif", photographGrid(600, 400), [&](int32_t column, int32_t row, int32_t) {
        const double right = (column - 299.5) / 500, up = (199.5 - row) / 500;  // where the ray of the pixel leads
        const double x = right * 500 / (1 + rise * right), y = up * (500 - rise * x);
        return 60 + 40 * (int32_t(std::floor(x / 50) + 2 * std::floor(y / 50)) & 3);
    });
    return {"photograph.tif", "heights.tif", "positions.csv", "cameras.csv"};
}

// Which way the camera looked, as drones write it into their photographs. Without that: straight down, with north at the top.
ComPtr<IPropertySet> anglesOf(const ComPtr<IRasterDataset>& photograph) {
    ComPtr<IPropertySet> metadata;
    check(CameraUtil::QueryEXIFMetadata(photograph.get(), &metadata));
    const auto angles = create<IPropertySet>(CLSID_PropertySet);
    for (const auto& [name, item] : {std::pair{L"roll", L"XMP:drone-dji:GimbalRollDegree"},
                                     {L"pitch", L"XMP:drone-dji:GimbalPitchDegree"},
                                     {L"yaw", L"XMP:drone-dji:GimbalYawDegree"}}) {
        Variant angle;
        if (FAILED(metadata->GetProperty(BString(item), angle.Out()))) continue;
        const double offset = name == std::wstring(L"pitch") ? 90 : 0;  // drones write -90 for straight down
        check(angles->SetProperty(BString(name), Variant(double(angle) + offset)));
    }
    return angles;
}

int main(int count, char** arguments) {
    try {
        if (count == 2) throw std::runtime_error("the heights of the terrain are missing");
        const auto paths = count == 1 ? makeSampleFlight() : std::vector<fs::path>(arguments + 1, arguments + count);
        const auto photograph = openRaster(paths[0]);
        const auto heights = fullRaster(openRaster(paths[1]));
        ComPtr<IPropertySet> positions, position, cameras;  // null: the photograph tells
        if (paths.size() > 2) {
            check(CameraUtil::LoadOrientationInfo(String(paths[2].c_str()), nullptr, &positions));
            check(CameraUtil::GetOrientation(positions.get(), String(paths[0].c_str()), &position));
            if (!position) throw std::runtime_error("the table of positions lacks " + paths[0].string());
        } else {
            position = anglesOf(photograph);
        }
        if (paths.size() > 3) check(CameraUtil::LoadCameraInfo(String(paths[3].c_str()), &cameras));

        const auto map = referenceOf(heights);  // that of the photograph, too, from now on
        ComPtr<IGeodataXform> camera;
        constexpr double flightHeight = 0;  // above the ground, where no altitude is known
        check(CameraUtil::CreateFrameXform(photograph.get(), map.get(), flightHeight, cameras.get(), position.get(),
                                           need<IElevation>(heights).get(), &camera));
        check(need<ISensorXform>(camera)->putref_DEM(heights.get()));  // so far it knows the height below the camera alone

        const auto placed = computed(CLSID_GeometricFunction, {{L"Raster", Variant(photograph)}, {L"GeodataXform", Variant(camera)}});
        const WKSEnvelope box = boxOf(fullRaster(save(projected(placed, map), "orthophoto.tif")));
        std::printf("%s shows %.8g to %.8g east, %.8g to %.8g north\n", fs::absolute("orthophoto.tif").c_str(),
                    box.xmin, box.xmax, box.ymin, box.ymax);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "orthophoto: %s\n", error.what());
        return 1;
    }
}
