#include "Modules/raster/FileAxes.h"
#include <algorithm>
#include <cmath>
#include <functional>
#include <sstream>
#include "Modules/raster/gdal/Georeferencing.h"

inline namespace tessarin {

std::string attributeOf(const GDALMDArray& array, const char* name) {
    const auto attribute = array.GetAttribute(name);
    const char* text = attribute ? attribute->ReadAsString() : nullptr;
    return text ? text : "";
}

std::shared_ptr<GDALMDArray> positionsAlong(const GDALDimension& dimension) {
    const auto array = dimension.GetIndexingVariable();
    const bool isAlong = array && array->GetDimensionCount() == 1 && array->GetDimensions()[0]->GetFullName() == dimension.GetFullName();
    return isAlong ? array : nullptr;
}

static bool hasPositions(const GDALMDArray* axis) {  // false if each pixel has its own position, or if the axis only has names
    return axis && axis->GetDimensionCount() == 1 && axis->GetDataType().GetClass() == GEDTC_NUMERIC;
}

std::vector<double> valuesOf(const GDALDimension& dimension, const GDALMDArray* axis) {
    std::vector<double> values(size_t(dimension.GetSize()));
    for (size_t i = 0; i < values.size(); ++i) values[i] = double(i);
    const GUInt64 start = 0;
    const size_t count = values.size();
    if (hasPositions(axis))
        axis->Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), values.data());
    return values;
}

// Gaussian latitudes, and positions in single precision, deviate from an even spacing by a few hundredths of a step. GDAL 3.13 would cache
// the steps by file name, even if the file has been replaced by another one.
bool findSteps(const std::vector<double>& positions, double& start, double& step) {
    start = positions.front(), step = (positions.back() - start) / double(positions.size() - 1);
    for (size_t i = 0; i < positions.size(); ++i)
        if (!(std::fabs(start + double(i) * step - positions[i]) < 0.05 * std::fabs(step))) return false;
    return true;
}

namespace {

bool areLatitudes(const GDALMDArray& array) {
    return array.GetDataType().GetClass() == GEDTC_NUMERIC && isLatitudeUnit(array.GetUnit().c_str());
}

// Dimensions without names of their own ("dim1") may be different ones in two arrays.
bool isSame(const GDALDimension& a, const GDALDimension& b) {
    return a.GetFullName().starts_with("/") && a.GetFullName() == b.GetFullName();
}

// The factor from the unit of an axis to that of the spatial reference. Satellite projections use viewing angles. Other units are
// unreliable: many files have "m" for any.
double unitOf(const GDALMDArray& axis, const OGRSpatialReference* reference) {
    if (!reference || !reference->IsProjected()) return 1;
    const double radian = reference->GetNormProjParm(SRS_PP_SATELLITE_HEIGHT, 0);
    for (const auto& [name, metres] : {std::pair("km", 1000.0), {"US_survey_foot", 1200.0 / 3937}, {"rad", radian}, {"radian", radian},
                                       {"microradian", radian / 1e6}})
        if (metres > 0 && EQUAL(axis.GetUnit().c_str(), name)) return metres / reference->GetLinearUnits();
    return 1;
}

}

FileAxes::FileAxes(const std::vector<Array>& arrays) : allArrays(arrays) {
    std::ranges::copy_if(allArrays, std::back_inserter(latitudes), [](const Array& array) { return areLatitudes(*array); });
    std::set<std::string> referencedNames;
    for (const Array& array : allArrays)
        for (const char* role : {"bounds", "climatology", "coordinates", "grid_mapping"}) {
            std::istringstream names(attributeOf(*array, role));
            for (std::string name; names >> name;) referencedNames.insert(name);
        }
    helpers = referencedNames;
    for (const Array& array : allArrays)
        for (const auto& dimension : array->GetDimensions()) {
            const auto [entry, isNew] = axes.try_emplace(dimension->GetFullName());
            if (isNew) entry->second = findAxis(*dimension, referencedNames);
            if (entry->second.positions) helpers.insert(entry->second.positions->GetName());
        }
}

// In Zarr, GDAL finds positions only under the name of their dimension, and in netCDF it may return other arrays instead.
FileAxes::Axis FileAxes::findAxis(const GDALDimension& dimension, const std::set<std::string>& referencedNames) const {
    if (const Array positions = positionsAlong(dimension)) return {positions, dimension.GetType()};
    std::vector<Array> candidates;
    std::ranges::copy_if(allArrays, std::back_inserter(candidates), [&](const Array& array) {
        return hasPositions(array.get()) && isSame(*array->GetDimensions()[0], dimension)
               && (referencedNames.contains(array->GetName()) || !attributeOf(*array, "axis").empty());
    });
    return {candidates.size() == 1 ? candidates[0] : nullptr, ""};
}

FileAxes::Array FileAxes::Unpacked(const GDALDimension& dimension) const {
    const Array positions = PositionsOf(dimension);
    return positions ? positions->GetUnscaled() : nullptr;
}

// Columns and rows are identified by the types of their positions (such as longitudes and latitudes), else by an array with a latitude for
// each pixel. Otherwise they are the last two dimensions or, if "time" is the last one, the two before it if they are named like the axes
// of a map: first the rows, unless such names identify the columns first.
FileAxes::Grid FileAxes::FindGrid(const GDALMDArray& array) const {
    const auto& dimensions = array.GetDimensions();
    Grid grid{dimensions.size() - 1, dimensions.size() - 2};
    const auto indexOf = [&](const GDALDimension& dimension) {
        return size_t(std::ranges::find_if(dimensions, [&](const auto& other) { return isSame(*other, dimension); }) - dimensions.begin());
    };
    for (const Array& latitudeArray : latitudes) {
        const auto& latitudeDimensions = latitudeArray->GetDimensions();
        if (latitudeDimensions.size() < 2) continue;
        const size_t rows = indexOf(*latitudeDimensions[latitudeDimensions.size() - 2]), columns = indexOf(*latitudeDimensions.back());
        if (std::max(rows, columns) >= dimensions.size()) continue;
        grid = {std::max(rows, columns), std::min(rows, columns), true};  // the array of latitudes may be transposed
        break;
    }
    size_t columns = dimensions.size(), rows = columns;
    for (size_t i = 0; i < dimensions.size(); ++i) {
        const auto& [positions, type] = axes.at(dimensions[i]->GetFullName());
        if (type == GDAL_DIM_TYPE_HORIZONTAL_X) grid.x = columns = i;
        if (type == GDAL_DIM_TYPE_HORIZONTAL_Y) grid.y = rows = i;
        const std::string unit = positions ? positions->GetUnit() : "";  // which GDAL ignores in Zarr
        if (isLongitudeUnit(unit.c_str())) columns = i;
        if (isLatitudeUnit(unit.c_str())) rows = i;
    }
    const bool hasColumns = columns < dimensions.size(), hasRows = rows < dimensions.size();
    grid.isSection = hasColumns != hasRows;
    grid.isMap = !grid.isSection && (hasColumns || grid.isMap);
    if (hasColumns && hasRows) grid.x = columns, grid.y = rows;  // sections stay as they are
    const auto isNamed = [&](size_t i, const char* name) { return EQUAL(dimensions[i]->GetName().c_str(), name); };
    const auto areNamed = [&](size_t x, size_t y) {
        static constexpr std::pair<const char*, const char*> names[] = {
            {"x", "y"}, {"lon", "lat"}, {"longitude", "latitude"}, {"easting", "northing"}};
        return std::ranges::any_of(names, [&](const auto& name) { return isNamed(x, name.first) && isNamed(y, name.second); });
    };
    const bool endsWithTime = !grid.isSection && !grid.isMap && grid.x > 1 && isNamed(grid.x, "time");
    if (endsWithTime && (areNamed(grid.x - 1, grid.y - 1) || areNamed(grid.y - 1, grid.x - 1))) --grid.x, --grid.y;
    if (grid.x == grid.y) grid.x = grid.y > 0 ? grid.y - 1 : grid.y + 1;
    const Array xAxis = PositionsOf(*dimensions[grid.x]), yAxis = PositionsOf(*dimensions[grid.y]);
    grid.hasAxes = xAxis && yAxis;
    grid.isPlain = grid.hasAxes && !grid.isSection && xAxis->GetUnit() == yAxis->GetUnit() && attributeOf(*yAxis, "positive").empty();
    if (grid.isPlain && !hasColumns && areNamed(grid.y, grid.x)) std::swap(grid.x, grid.y);
    return grid;
}

// In Zarr, GDAL only finds spatial references in its own format: others are stored as WKT in the array that "grid_mapping" names.
std::shared_ptr<OGRSpatialReference> FileAxes::ReferenceOf(const GDALMDArray& array) const {
    if (const auto spatialReference = array.GetSpatialRef()) return spatialReference;
    const std::string name = attributeOf(array, "grid_mapping");
    const auto mapping = std::ranges::find_if(allArrays, [&](const Array& candidate) { return candidate->GetName() == name; });
    const auto reference = std::make_shared<OGRSpatialReference>();
    reference->SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    for (const char* const item : {"crs_wkt", "spatial_ref"})
        if (mapping != allArrays.end() && reference->importFromWkt(attributeOf(**mapping, item).c_str()) == OGRERR_NONE) return reference;
    return nullptr;
}

// A single position has no step, but the bounds of its cell may define one.
bool FileAxes::findCell(const GDALDimension& dimension, double& centre, double& size) const {
    const Array position = PositionsOf(dimension);
    const std::string name = position && dimension.GetSize() == 1 ? attributeOf(*position, "bounds") : "";
    const auto limits = std::ranges::find_if(allArrays, [&](const Array& array) { return array->GetName() == name; });
    if (limits == allArrays.end() || (*limits)->GetTotalElementsCount() != 2) return false;
    const std::vector<GUInt64> start((*limits)->GetDimensionCount());
    std::vector<size_t> count;
    for (const auto& boundsDimension : (*limits)->GetDimensions()) count.push_back(size_t(boundsDimension->GetSize()));
    double ends[2]{};
    (*limits)->Read(start.data(), count.data(), nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), ends);
    centre = (ends[0] + ends[1]) / 2, size = ends[1] - ends[0];
    return std::isnormal(size);
}

// Longitudes may restart at 0 in Greenwich, or at -180 at the date line: 360 degrees are subtracted from those before.
bool FileAxes::FindGeoTransform(const GDALMDArray& array, size_t x, size_t y, double* geo, Centres& centres) const {
    const auto& dimensions = array.GetDimensions();
    const Array xAxis = Unpacked(*dimensions[x]), yAxis = Unpacked(*dimensions[y]);
    double left = 0, width = 0, top = 0, height = 0;
    if (!hasPositions(xAxis.get()) || !hasPositions(yAxis.get())) return false;
    std::vector<double> columnCentres = valuesOf(*dimensions[x], xAxis.get()), rowCentres = valuesOf(*dimensions[y], yAxis.get());
    if (!findSteps(rowCentres, top, height) && !findCell(*dimensions[y], top, height)) return false;
    if (!findSteps(columnCentres, left, width) && !findCell(*dimensions[x], left, width)) {
        const auto last = std::adjacent_find(columnCentres.begin(), columnCentres.end(), std::greater<>());
        if (last == columnCentres.end()) return false;
        std::for_each(columnCentres.begin(), last + 1, [](double& longitude) { longitude -= 360; });
        if (!findSteps(columnCentres, left, width)) return false;
    }
    const auto reference = ReferenceOf(array);
    const double xFactor = unitOf(*xAxis, reference.get()), yFactor = unitOf(*yAxis, reference.get());
    const double geoTransform[] = {(left - width / 2) * xFactor, width * xFactor, 0, (top - height / 2) * yFactor, 0, height * yFactor};
    std::copy_n(geoTransform, 6, geo);
    for (double& centre : columnCentres) centre *= xFactor;
    for (double& centre : rowCentres) centre *= yFactor;
    centres = {std::move(columnCentres), std::move(rowCentres)};
    return true;
}

// If each pixel has a latitude, the middle column is used: corners may be off the globe.
bool FileAxes::IsBottomUp(const GDALDimension& rows) {
    const auto [entry, isNew] = areBottomUp.try_emplace(rows.GetFullName());
    for (size_t i = 0; isNew && i < latitudes.size(); ++i) {
        std::string view = "[";
        for (const auto& dimension : latitudes[i]->GetDimensions())
            view += (isSame(*dimension, rows) ? ":" : std::to_string(dimension->GetSize() / 2)) + ",";
        view.back() = ']';
        const Array axis = latitudes[i]->GetUnscaled()->GetView(view);
        if (!hasPositions(axis.get())) continue;
        std::vector<double> values = valuesOf(rows, axis.get());
        std::erase_if(values, [](double latitude) { return !(std::fabs(latitude) <= 90); });
        if (values.empty()) continue;
        entry->second = values.front() < values.back();
        break;
    }
    return entry->second;
}

}
