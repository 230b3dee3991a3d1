/*
 * Interpolates latitude and longitude at an image position, and inverts this by iteration to find
 * the image position of a point on the ground. Both grids must have the same nodes, so that one
 * index serves both. The inverse calls the forward conversion in each pass and so shares its
 * limits. Distances and headings are computed separately on a sphere, without the grids.
 */
#include "sar/terrain/TiePointGeocoding.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

namespace {

// Maps a difference of longitudes to -180 to 180, so that 359 becomes -1 and points on both sides
// of the meridian count as near.
double wrap360(double degrees) { return std::remainder(degrees, 360.0); }

}

TiePointGeocoding::TiePointGeocoding(const TiePointGrid* latitudes, const TiePointGrid* longitudes)
    : latitudes(latitudes), longitudes(longitudes) {
    if (!latitudes || !longitudes || latitudes->GetRows() != longitudes->GetRows() || latitudes->GetColumns() != longitudes->GetColumns() ||
        latitudes->GetOffsetX() != longitudes->GetOffsetX() || latitudes->GetOffsetY() != longitudes->GetOffsetY() ||
        latitudes->GetSubsamplingX() != longitudes->GetSubsamplingX() || latitudes->GetSubsamplingY() != longitudes->GetSubsamplingY())
        throw std::invalid_argument("Invalid input argument(s).");
    const auto& values = longitudes->GetValues();
    for (size_t i = 0, columns = longitudes->GetColumns(); i < values.size(); ++i) {
        // Compares each node with its left neighbour, or at the start of a row with the node
        // above, since the end of the previous row may be far away. A step from 179.5 to -179.5
        // differs by 359 and so reveals the meridian.
        const double previous = i % columns ? values[i - 1] : i ? values[i - columns] : values[i];
        crossesMeridian |= std::abs(values[i] - previous) > 180;
    }
}

bool TiePointGeocoding::GetGeoPosition(double line, double pixel, double& latitude, double& longitude) const {
    latitude = longitude = NAN;
    const auto lines = latitudes->GetSceneLines(), samples = latitudes->GetSceneSamples();
    if (lines != longitudes->GetSceneLines() || samples != longitudes->GetSceneSamples()) return false;
    // Written as a negation so that NaN fails too. The far edges are included, because the search
    // in GetPixelPosition may stop exactly on them.
    if (!(line >= 0 && line <= double(lines) && pixel >= 0 && pixel <= double(samples))) return false;
    const double y = latitudes->GetValue(line, pixel), x = longitudes->GetValue(line, pixel);
    if (std::isnan(x) || std::isnan(y)) return false;
    latitude = y;
    longitude = x;
    return true;
}

// Newton's method, from the nearest node on. Steps end at the edge of the image, since the grids contain nothing beyond it.
bool TiePointGeocoding::GetPixelPosition(double latitude, double longitude, double& pixel, double& line) const {
    pixel = line = NAN;
    if (!(std::abs(latitude) <= 90 && std::abs(longitude) <= 180)) return false;
    const double lines = double(latitudes->GetSceneLines()), samples = double(latitudes->GetSceneSamples());
    // Scales differences of longitude to those of latitude: at 60 degrees, a degree of longitude
    // is half as long.
    const double cosine = std::cos(latitude * SARSysCnst::DEG_TO_RAD);
    size_t nearest = 0;
    double minDistance = INFINITY;
    for (size_t i = 0; i < latitudes->GetValues().size(); ++i) {
        const double distance = std::hypot(latitudes->GetValues()[i] - latitude, wrap360(longitudes->GetValues()[i] - longitude) * cosine);
        if (distance < minDistance) minDistance = distance, nearest = i;
    }
    const size_t columns = latitudes->GetColumns();
    // Nodes may lie outside the image, so the start is moved to its edge. With 5 columns, node 7
    // is row 1, column 2.
    double y = std::clamp(latitudes->GetOffsetY() + double(nearest / columns) * latitudes->GetSubsamplingY(), 0.0, lines);
    double x = std::clamp(latitudes->GetOffsetX() + double(nearest % columns) * latitudes->GetSubsamplingX(), 0.0, samples);

    for (int pass = 0; pass < 50; ++pass) {
        // Derivatives are taken over one pixel, backwards where a forward step would leave the
        // image. Dividing by the signed step keeps their signs right.
        const double stepY = y + 1 <= lines ? 1 : -1, stepX = x + 1 <= samples ? 1 : -1;
        double centre[2], below[2], right[2];
        if (!GetGeoPosition(y, x, centre[0], centre[1]) || !GetGeoPosition(y + stepY, x, below[0], below[1]) ||
            !GetGeoPosition(y, x + stepX, right[0], right[1]))
            return false;
        const double latY = (below[0] - centre[0]) / stepY, lonY = wrap360(below[1] - centre[1]) / stepY;
        const double latX = (right[0] - centre[0]) / stepX, lonX = wrap360(right[1] - centre[1]) / stepX;
        const double latError = latitude - centre[0], lonError = wrap360(longitude - centre[1]), determinant = latY * lonX - latX * lonY;
        // Solves the two linear equations for the step by Cramer's rule. Where the grids don't
        // determine a position, the determinant is 0, the step is not finite and the search fails.
        const double moveY = (latError * lonX - latX * lonError) / determinant, moveX = (latY * lonError - latError * lonY) / determinant;
        if (!std::isfinite(moveY) || !std::isfinite(moveX)) return false;
        // Tests the step before it is cut off at the edge. For a point outside the image the steps
        // keep pointing outwards, so the search doesn't end here with a position on the edge.
        if (std::abs(moveY) < 1e-6 && std::abs(moveX) < 1e-6) {
            line = y;
            pixel = x;
            return true;
        }
        y = std::clamp(y + moveY, 0.0, lines);
        x = std::clamp(x + moveX, 0.0, samples);
    }
    return false;
}

TiePointGeocoding* NewTiePointGeocoding(const TiePointGrid* latitudes, const TiePointGrid* longitudes) {
    return orNull([&] { return new TiePointGeocoding(latitudes, longitudes); });
}

std::optional<DistanceAndHeading> ComputeDistanceAndHeading(double latitude1, double longitude1, double latitude2, double longitude2) {
    const auto isPosition = [](double latitude, double longitude) { return std::abs(latitude) <= 90 && std::abs(longitude) <= 180; };
    if (!isPosition(latitude1, longitude1) || !isPosition(latitude2, longitude2)) return {};
    // Points count as the same if both coordinates differ by less than 1e-5 degrees, about a metre
    // of latitude.
    if (std::abs(latitude1 - latitude2) < 1e-5 && std::abs(longitude1 - longitude2) < 1e-5) return {};
    const double radian = SARSysCnst::DEG_TO_RAD, deltaLongitude = (longitude2 - longitude1) * radian;
    const double sine1 = std::sin(latitude1 * radian), cosine1 = std::cos(latitude1 * radian);
    const double sine2 = std::sin(latitude2 * radian), cosine2 = std::cos(latitude2 * radian);
    // Components of the direction to the second point, seen from the first. Their length is the
    // sine of the arc, and atan2 with the cosine stays accurate for very short arcs, where acos
    // would not.
    const double north = cosine1 * sine2 - sine1 * cosine2 * std::cos(deltaLongitude), east = cosine2 * std::sin(deltaLongitude);
    const double arc = std::atan2(std::hypot(north, east), sine1 * sine2 + cosine1 * cosine2 * std::cos(deltaLongitude));
    // The same formula with the points exchanged, which reverses the sign of the longitude
    // difference.
    const double backAngle = std::atan2(-cosine1 * std::sin(deltaLongitude), cosine2 * sine1 - sine2 * cosine1 * std::cos(deltaLongitude));
    const auto azimuth = [](double radians) {
        return radians < 0 ? radians * SARSysCnst::RAD_TO_DEG + 360 : radians * SARSysCnst::RAD_TO_DEG;
    };
    // From 0, 0 to latitude 0, longitude 1 this gives about 111319 m, 90 degrees forward and 270
    // back.
    return DistanceAndHeading{arc * 6378137.0, azimuth(std::atan2(east, north)), azimuth(backAngle)};
}

}
