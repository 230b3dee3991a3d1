/*
 * Holds the tie points of a radar image and, for Sentinel-1, resamples them to regular nodes
 * across the whole image. The static creators call constructors that throw when lists do not fit
 * together, and orNull turns this into a null pointer. GeoLocationGridS1 derives the shape of the
 * grid from the sample numbers, converts the times and passes the quantities through
 * GetDataInEvenlySpacingGrid, which looks up neighbours separately for rows and columns and
 * interpolates between them. The latitude and longitude grids then feed the geocoding.
 */
#include "sar/supportdata/GeoLocationGrid.h"
#include <algorithm>
#include "sar/foundation/OrNull.h"
#include "sar/foundation/Require.h"

inline namespace tessarin {

namespace {

struct WeightedNeighbours {  // two neighbours, and the weight of the second
    size_t first;
    // Above 1 for a node beyond the second neighbour, which makes the interpolation extrapolate.
    double weight;
};

// The tie points that enclose each node, or the outermost ones.
bool findNeighbours(const std::vector<size_t>& pixels, size_t nodes, double spacing, size_t end, std::vector<WeightedNeighbours>& result) {
    for (size_t node = 0; node < nodes; ++node) {
        // The last node can fall one past the last pixel: with 1000 samples and a spacing of 250,
        // node 4 is at 1000 and is moved to 999.
        const double pixel = std::min(double(end - 1), double(node) * spacing);
        // Leaving the outermost tie points out of the search keeps next[-1] and *next valid, even
        // if there are only two. Positions must ascend. With tie points at 0, 500 and 900, pixel
        // 999 gets the last two and the weight 499 / 400, about 1.25.
        const auto next = std::upper_bound(pixels.begin() + 1, pixels.end() - 1, pixel, [](double a, size_t b) { return a < double(b); });
        const double from = double(next[-1]), to = double(*next);
        // Coinciding tie points would make the division below one by zero.
        if (from == to) return false;
        result.push_back({size_t(next - pixels.begin()) - 1, (pixel - from) / (to - from)});
    }
    return true;
}

// Removes the jump at 180 degrees, across which interpolation would run around the globe.
RSD::Numbers unwrapLongitudes(RSD::Numbers longitudes) {
    // Relative to the first value, 179.5 and -179.5 become 179.5 and 180.5. The first value itself
    // does not change, so the reference holds throughout the loop.
    for (double& longitude : longitudes) longitude = longitudes.front() + std::remainder(longitude - longitudes.front(), 360);
    return longitudes;
}

}

RSD::GeoLocationGrid::GeoLocationGrid(size_t sceneLines, size_t sceneSamples) : sceneLines(sceneLines), sceneSamples(sceneSamples) {
    require(sceneLines >= 2 && sceneSamples >= 2);
}

GeoLocationGridRCM::GeoLocationGridRCM(const RSD::GeographicInformation::GeoLocationGrid& points, size_t lines, size_t samples)
    : GeoLocationGrid(lines, samples) {
    // Positions are in imageRows and imageColumns; lines, samples, times and angles stay empty.
    lineSampleInput = false;
    heights = points.GetEllipsoidalHeights();
    imageColumns = points.GetImageColumns();
    imageRows = points.GetImageRows();
    latitudes = points.GetGeodeticLatitudes();
    longitudes = points.GetGeodeticLongitudes();
    const size_t count = heights.size();
    require(count >= 4 && imageColumns.size() == count && imageRows.size() == count && latitudes.size() == count &&
            longitudes.size() == count);
}

GeoLocationGridRCM* GeoLocationGridRCM::NewGeoLocationGridRCM(const RSD::GeographicInformation::GeoLocationGrid& points, size_t lines,
                                                              size_t samples) {
    return orNull([&] { return new GeoLocationGridRCM(points, lines, samples); });
}

GeoLocationGridS1* GeoLocationGridS1::NewGeoLocationGridS1(size_t lines, size_t samples, const TiePoints& points) {
    return orNull([&] { return new GeoLocationGridS1(lines, samples, points); });
}

GeoLocationGridS1::GeoLocationGridS1(size_t sceneLines, size_t sceneSamples, const TiePoints& points)
    : GeoLocationGrid(sceneLines, sceneSamples) {
    const size_t count = points.times.size();
    require(count >= 4 && points.lines.size() == count && points.samples.size() == count);
    for (const auto* list : {&points.elevationAngles, &points.heights, &points.incidenceAngles, &points.latitudes, &points.longitudes})
        require(list->size() == count);
    elevationAngles = points.elevationAngles;
    heights = points.heights;
    incidenceAngles = points.incidenceAngles;
    latitudes = points.latitudes;
    longitudes = points.longitudes;
    lines = points.lines;
    samples = points.samples;
    times = points.times;

    // Rows begin at sample 0, so the zeros count the rows, and the distance to the second zero is
    // the number of columns: 0, 100, 200, 0, 100, 200 gives 2 and 3. Without a second zero there
    // is one row, which is refused.
    gridRows = size_t(std::count(samples.begin(), samples.end(), 0u));
    gridColumns = size_t(std::find(samples.begin() + 1, samples.end(), 0u) - samples.begin());
    // The product catches an incomplete row: 0, 100, 200, 0, 100 gives 2 * 3 = 6 for five points.
    require(gridRows >= 2 && gridColumns >= 2 && gridRows * gridColumns == count);

    RSD::Numbers azimuthTimes, slantRangeTimes;
    for (const auto& [utc, seconds] : times) {
        double mjd = NAN;
        require(SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(utc.c_str(), mjd) && !std::isnan(mjd) && !std::isnan(seconds));
        azimuthTimes.push_back(mjd);
        slantRangeTimes.push_back(seconds * 1e9);
    }

    const double sampleSpacing = double(sceneSamples) / double(gridColumns - 1), lineSpacing = double(sceneLines) / double(gridRows - 1);
    const auto makeGrid = [&](const char* name, const char* unit, const RSD::Numbers& values, uint32_t mode = TiePointGrid::None) {
        RSD::Numbers gridValues;
        const EvenGrid grid{sampleSpacing, lineSpacing, sceneLines, sceneSamples, gridRows, gridColumns, gridRows, gridColumns};
        // A false result, for coinciding tie points, must also end the construction, so that the
        // creator returns null.
        require(GetDataInEvenlySpacingGrid(grid, values, gridValues, lines, samples));
        // Unwrapped longitudes can exceed 180 after interpolation; 180.5 goes back to -179.5.
        if (mode == TiePointGrid::At180)
            for (double& angle : gridValues) angle = std::remainder(angle, 360);
        return std::make_unique<TiePointGrid>(0.5, 0.5, sampleSpacing, lineSpacing, mode, gridRows, gridColumns, sceneLines, sceneSamples,
                                              name, unit, gridValues);
    };
    azimuthTime = makeGrid("azimuth time", "seconds", azimuthTimes);
    elevationAngle = makeGrid("elevation angle", "degrees", elevationAngles);
    incidenceAngle = makeGrid("incidence angle", "degrees", incidenceAngles);
    latitude = makeGrid("latitude", "degrees", latitudes);
    // Unwrapping works on a copy, so the member longitudes keeps the values of the product.
    longitude = makeGrid("longitude", "degrees", unwrapLongitudes(longitudes), TiePointGrid::At180);
    slantRangeTime = makeGrid("slant range time", "nanoseconds", slantRangeTimes);
    // Takes plain pointers, so both grids must exist first; declared as the last member, geocoding
    // is also destroyed before them.
    geocoding = std::make_unique<TiePointGeocoding>(latitude.get(), longitude.get());
}

bool GeoLocationGridS1::GetDataInEvenlySpacingGrid(const EvenGrid& grid, const RSD::Numbers& values, RSD::Numbers& result,
                                                   const std::vector<size_t>& lines, const std::vector<size_t>& samples) {
    // Emptied first, so a false return leaves no values behind; result must not be the same list
    // as values.
    result.clear();
    for (size_t size : {grid.lines, grid.samples, grid.sourceRows, grid.sourceColumns, grid.rows, grid.columns}) require(size >= 2);
    const size_t columns = grid.sourceColumns, count = grid.sourceRows * columns;
    require(grid.sampleSpacing > 0 && grid.lineSpacing > 0 && values.size() == count && lines.size() == count && samples.size() == count);

    std::vector<size_t> rowLines;
    // The first column supplies the line of a whole row, and the first row below supplies the
    // sample of a whole column, so the tie points are taken as a rectangular grid.
    for (size_t row = 0; row < grid.sourceRows; ++row) rowLines.push_back(lines[row * columns]);
    std::vector<WeightedNeighbours> down, across;
    if (!findNeighbours(rowLines, grid.rows, grid.lineSpacing, grid.lines, down) ||
        !findNeighbours({samples.begin(), samples.begin() + ptrdiff_t(columns)}, grid.columns, grid.sampleSpacing, grid.samples, across))
        return false;
    for (const auto& y : down)
        for (const auto& x : across) {
            // The first neighbour is at most the last but one in both directions, so the points to
            // the right and below exist.
            const double* upper = &values[y.first * columns + x.first];
            result.push_back(MathUtils::Interpolate2D(x.weight, y.weight, upper[0], upper[1], upper[columns], upper[columns + 1]));
        }
    return true;
}

}
