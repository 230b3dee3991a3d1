// A photograph from the air on the map: each pixel where its ground lies, which needs the heights of the terrain.
//     orthophoto [photograph positions cameras heights]     two tables and a height model; their columns are those of makeSampleFlight
#include <fstream>
#include "photogrammetry/cameras/cameras.h"
#include "sample.h"

// A camera 500 m above a hillside that rises to the east, with fields of 50 m.
void makeSampleFlight() {
    constexpr double east = 500000, north = 5205164, rise = 0.3;
    std::ofstream("positions.csv") << "image,lon,lat,alt,omega,phi,kappa\nphotograph,15,47,1100,0,0,0\n";  // degrees, metres
    std::ofstream("cameras.csv") << "cameraid,pixelsize,focallength\nsample,0.01,5\n";  // millimetres
    makeScene("heights.tif", {.columns = 100, .rows = 100, .left = east - 500, .bottom = north - 500, .cellSize = 10},
              [&](int32_t column, int32_t, int32_t) { return 600 + rise * (10 * column - 495); });
    makeScene("photograph.tif",
              {.columns = 600, .rows = 400, .type = rstPixelU8, .left = -0.5, .bottom = -399.5, .cellSize = 1, .reference = 0},
              [&](int32_t column, int32_t row, int32_t) {
                  const double right = (column - 299.5) / 500, up = (199.5 - row) / 500;  // where the ray of the pixel leads
                  const double x = right * 500 / (1 + rise * right), y = up * (500 - rise * x);
                  return 60 + 40 * (int32_t(std::floor(x / 50) + 2 * std::floor(y / 50)) & 3);
              });
}

int main(int count, char** arguments) {
    try {
        if (count < 5) makeSampleFlight();
        const fs::path path = count < 5 ? "photograph.tif" : arguments[1];
        const auto photograph = openRaster(path);
        const auto heights = fullRaster(openRaster(count < 5 ? "heights.tif" : arguments[4]));
        ComPtr<IPropertySet> positions, position, cameras;
        check(CameraUtil::LoadOrientationInfo(String(count < 5 ? "positions.csv" : arguments[2]), nullptr, &positions));
        check(CameraUtil::LoadCameraInfo(String(count < 5 ? "cameras.csv" : arguments[3]), &cameras));
        check(CameraUtil::GetOrientation(positions.get(), String(path.c_str()), &position));
        if (!position) throw std::runtime_error("the table of positions lacks " + path.string());

        // The map becomes that of the heights.
        ComPtr<ISpatialReference> map;
        ComPtr<IGeodataXform> camera;
        check(need<IRasterProps>(heights)->get_SpatialReference(&map));
        constexpr double flightHeight = 0;  // above the ground, for tables without altitudes
        // What the tables lack the photograph may tell: for those of drones null will do as cameras.
        check(CameraUtil::CreateFrameXform(photograph.get(), map.get(), flightHeight, cameras.get(), position.get(),
                                           need<IElevation>(heights).get(), &camera));
        check(need<ISensorXform>(camera)->putref_DEM(heights.get()));  // so far it knows the height below the camera alone

        const auto placed = computed(CLSID_GeometricFunction, {{L"Raster", Variant(photograph)}, {L"GeodataXform", Variant(camera)}});
        const auto orthophoto = computed(CLSID_ReprojectFunction, {{L"Raster", Variant(placed)}, {L"SpatialReference", Variant(map)}});
        const auto saved = fullRaster(save(orthophoto, "orthophoto.tif"));

        ComPtr<IEnvelope> extent;
        double left, bottom, right, top;
        check(need<IRasterProps>(saved)->get_Extent(&extent));
        check(extent->QueryCoords(&left, &bottom, &right, &top));
        std::printf("%s shows %.8g to %.8g east, %.8g to %.8g north\n", fs::absolute("orthophoto.tif").c_str(), left, right, bottom, top);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "orthophoto: %s\n", error.what());
        return 1;
    }
}
