/*
 * Builds the axes and georeferencing of an output file with slices through GDAL's multidimensional
 * API, for Zarr and for formats without its special cases. MakeDimension describes an axis by its
 * values and replaces this description by that of the first source file that has them all.
 * MakeGridAxes first lets copyGridAxes take over what a raster cannot express, and otherwise lets
 * makeAxis derive both axes from the extent. Arrays are created by MakeArray, and a null pointer
 * from GDAL is passed on as null. The axes are cached in maps, so variables with equal dimensions
 * share them, and freeName keeps new names apart from those already in use.
 */
#include "Modules/formats/SliceAxes.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>
#include <stdexcept>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

// A missing attribute and one that GDAL cannot return as a string both give an empty text, so
// callers need only one test.
std::string textOf(const GDALIHasAttribute& object, const char* name) {
    const auto attribute = object.GetAttribute(name);
    const char* const text = attribute ? attribute->ReadAsString() : nullptr;
    return String(text ? text : "").ToUtf8();  // old files have other encodings
}

void putText(GDALIHasAttribute& object, const char* name, const std::string& text) {
    if (text.empty()) return;
    // The empty list of dimensions makes this a single string instead of an array of strings. The
    // function returns nothing, so callers go on without the attribute if GDAL refuses it.
    if (const auto entry = object.CreateAttribute(name, {}, GDALExtendedDataType::CreateString(), nullptr)) entry->Write(text.c_str());
}

void putNoData(GDALMDArray& array, double value, bool isZarr) {
    if (!isZarr || !GDALDataTypeIsComplex(array.GetDataType().GetNumericDataType())) array.SetNoDataValue(value);
}

// For "a/b/c" it opens or creates "a", then "b" inside it, returns "b" and leaves "c" in `path`. A
// path without a slash returns the given group.
std::shared_ptr<GDALGroup> makeGroups(std::shared_ptr<GDALGroup> group, std::string& path, bool isZarr) {
    // This applies to the complete path, so the array name that the caller reads back from it has
    // no colons either.
    if (isZarr) std::ranges::replace(path, ':', '_');  // GDAL refuses colons in Zarr
    // A group that cannot be created ends the loop through the test of `group`, and null is
    // returned.
    for (size_t slash; group && (slash = path.find('/')) != std::string::npos; path = path.substr(slash + 1)) {
        const auto inner = group->OpenGroup(path.substr(0, slash));
        // Opening comes first, so that several arrays can be put into the same group.
        group = inner ? inner : group->CreateGroup(path.substr(0, slash));
    }
    return group;
}

// Also reserves the name it returns. If "time" is in use, the result is "time_", and the next
// request for "time" gets "time__". The names of the output variables are in the set from the
// start, so an axis cannot take one of them.
std::string SliceAxes::freeName(std::string name) {
    while (!names.insert(name).second) name += "_";
    return name;
}

// The class is tested first because strings and compounds have no numeric type. Complex floating
// types count as floating too; putNoData then leaves them out in Zarr.
static bool isFloating(const GDALExtendedDataType& type) {
    return type.GetClass() == GEDTC_NUMERIC && GDALDataTypeIsFloating(type.GetNumericDataType());
}

// Groups in `path` are created on the way. Null means that a group, a dimension or the array
// itself could not be made.
SliceAxes::Array SliceAxes::MakeArray(const std::string& path, const Dimensions& dimensions, const GDALExtendedDataType& type,
                                      CSLConstList options) {
    std::string name = path;
    // The whole path is compared, so an array of this name inside a group keeps its name.
    if (!isZarr && grid.reference && name == "crs") name = "crs_";  // GDAL would store the spatial reference in it
    const auto group = makeGroups(root, name, isZarr);
    // Testing the dimensions here lets callers pass the result of CreateDimension without checking
    // it: a null one makes the array null instead of reaching GDAL.
    const bool isComplete = group && std::ranges::find(dimensions, nullptr) == dimensions.end();
    const Array array = isComplete ? group->CreateMDArray(name, dimensions, type, options) : nullptr;
    if (!array || !isZarr) return array;
    // GDAL omits blocks of zeros, and other programs then return uninitialised memory.
    if (isFloating(type)) putNoData(*array, NAN, isZarr);
    CPLStringList list;  // GDAL only writes these names if all dimensions have values
    for (const Dimension& dimension : dimensions) list.AddString(dimension->GetName().c_str());
    // Programs such as xarray read the names of a Zarr array's dimensions from this attribute.
    array->CreateAttribute("_ARRAY_DIMENSIONS", {dimensions.size()}, GDALExtendedDataType::CreateString(), nullptr)->Write(list.List());
    return array;
}

// `values` must hold as many numbers as the product of the dimension sizes, with the last
// dimension varying fastest. Null if the array cannot be created or written.
SliceAxes::Array SliceAxes::makeNumbers(const std::string& name, const Dimensions& dimensions, const std::vector<double>& values) {
    const auto type = GDALExtendedDataType::Create(GDT_Float64);
    const Array array = MakeArray(name, dimensions, type);
    const std::vector<GUInt64> start(dimensions.size());
    std::vector<size_t> count;
    // MakeArray has already returned null if a dimension is null. The 0 only avoids dereferencing
    // it before the last line returns.
    for (const Dimension& dimension : dimensions) count.push_back(dimension ? size_t(dimension->GetSize()) : 0);
    return array && array->Write(start.data(), count.data(), nullptr, nullptr, type, values.data()) ? array : nullptr;
}

namespace {

// What MakeDimension writes for one axis. It is filled by describeDimension and then replaced as a
// whole if readAxis finds the axis in a source file.
struct SourceDimension {
    std::string name, type, unit;
    std::vector<double> values;
    std::vector<std::string> members;  // strings instead of `values`, if the dimension has these
    // Names and texts of further attributes. Empty texts can stay in the list, because putText
    // skips them.
    std::vector<std::pair<const char*, std::string>> texts;
};

// Dates before 1899-12-30 are negative, but their time of day still counts forwards. They are converted to continuous days.
SourceDimension describeDimension(const BString& name, std::vector<double> values) {
    // Other dimensions keep their values and get neither type nor unit, because nothing more is
    // known without a source file.
    if (name != L"StdTime") return {String(name).ToUtf8(), "", "", std::move(values), {}, {}};
    // For example, -1.25 is 6:00 on 1899-12-29. It becomes 2 * -1 + 1.25 = -0.75, which is three
    // quarters of a day before the start of 1899-12-30. A value of -0.25 becomes 0.25.
    for (double& value : values) value = value < 0 ? 2 * std::trunc(value) - value : value;
    return {"time", GDAL_DIM_TYPE_TEMPORAL, "days since 1899-12-30", std::move(values), {}, {{"calendar", "proleptic_gregorian"}}};
}

// Reads the strings one by one, because the indexes need not be adjacent. A string that cannot be
// read becomes empty, so the result stays parallel to `indexes`.
std::vector<std::string> membersAt(const GDALMDArray& array, const std::vector<double>& indexes) {
    std::vector<std::string> members;
    for (const double index : indexes) {
        const GUInt64 start = GUInt64(index);
        const size_t count = 1;
        char* member = nullptr;
        const bool isRead = array.Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::CreateString(), &member);
        members.emplace_back(isRead && member ? member : "");
        // GDAL allocates each string that it reads, and the caller has to free it. The pointer
        // starts as null, so this also works after a failed read.
        CPLFree(member);
    }
    return members;
}

// Null if the dimension has no array with positions. `dimension` must be a valid index into
// `variable.positions`.
SliceAxes::Array positionsOf(GDALDataset& file, const SliceStore::Variable& variable, size_t dimension) {
    const std::string& path = variable.positions[dimension];
    return path.empty() ? nullptr : file.GetRootGroup()->OpenMDArrayFromFullname(path);
}

// The dimension as stored in the file, with its own unit and calendar. False: the file lacks some of the values, or has them in another
// order.
bool readAxis(SliceStore& source, const BString& variable, const BString& name, const std::vector<double>& values, SourceDimension& info) {
    // `info` is only assigned after the last return of false, so a source that does not fit leaves
    // the earlier description intact.
    const auto* const sourceVariable = source.FindVariable(variable);
    const auto* const dimension = sourceVariable ? sourceVariable->FindDimension(name) : nullptr;
    std::vector<double> storedValues;
    // Walks through the file's values once and looks for the next wanted one. With 1, 2, 3, 4 in
    // the file, the request 2, 4 finds both, but 4, 2 finds only the 4 and is refused. The
    // comparison is exact, and the stored numbers are collected because they belong to the file's
    // own unit.
    for (size_t i = 0; dimension && i < dimension->values.size() && storedValues.size() < values.size(); ++i)
        if (dimension->values[i] == values[storedValues.size()]) storedValues.push_back(dimension->storedValues[i]);
    if (!dimension || storedValues.size() < values.size()) return false;
    auto visitor = source.Visit();
    visitor.Keep();
    const GDALMDArray* const pixels = visitor.Dataset() ? visitor.Array(sourceVariable->path) : nullptr;
    // The index comes from the description of the variable, so it is checked against the opened
    // array before it is used.
    if (!pixels || dimension->index >= pixels->GetDimensionCount()) return false;
    const auto& fileDimension = pixels->GetDimensions()[dimension->index];
    const auto array = positionsOf(*visitor.Dataset(), *sourceVariable, dimension->index);
    const std::string type = positionsAlong(*fileDimension) ? fileDimension->GetType() : "";
    info = {fileDimension->GetName(), type, array ? String(array->GetUnit().c_str()).ToUtf8() : "", storedValues, {}, {}};
    // For an array of strings, the stored values serve as indexes into it.
    if (array && array->GetDataType().GetClass() == GEDTC_STRING) info.members = membersAt(*array, storedValues);
    for (const char* const item : {"calendar", "standard_name", "long_name", "positive"})
        if (array) info.texts.emplace_back(item, textOf(*array, item));
    return true;
}

}

// `members` must not be empty, since the maximum of an empty range is undefined. MakeDimension
// only calls this if there are members.
SliceAxes::Array SliceAxes::makeNames(const std::string& name, const Dimension& dimension, const std::vector<std::string>& members) {
    const size_t maxLength = std::ranges::max(members, {}, &std::string::size).size();
    // Zarr gets strings of a fixed length in bytes: if the longest has 6, the length is 7. The
    // extra byte also keeps the length above 0 if all strings are empty, because 0 means unlimited
    // to GDAL.
    const Array array = MakeArray(name, {dimension}, GDALExtendedDataType::CreateString(isZarr ? maxLength + 1 : 0));
    if (array && isZarr) putText(*array, "_Encoding", "utf-8");
    // These pointers refer to the strings in `members`, which must stay unchanged until Write has
    // returned.
    std::vector<const char*> texts;
    for (const std::string& member : members) texts.push_back(member.c_str());
    const GUInt64 start = 0;
    const size_t count = texts.size();
    return array && array->Write(&start, &count, nullptr, nullptr, GDALExtendedDataType::CreateString(), texts.data()) ? array : nullptr;
}

// The key is the name with the values, not the variable, so variables with the same times share
// one axis. The same name with other values gets an axis of its own, such as "time_".
SliceAxes::Dimension SliceAxes::MakeDimension(const BString& variable, const BString& name, const std::vector<double>& values) {
    // The reference stays valid because inserting into a map does not move its entries. It remains
    // null until the last line, so a failed attempt is not mistaken for a finished axis.
    Dimension& dimension = axes[{String(name).ToUtf8(), values}];
    if (dimension) return dimension;
    SourceDimension info = describeDimension(name, values);
    // Stops at the first source that describes the axis. If none does, the description from
    // describeDimension stays in use, so the result is not needed.
    std::ranges::any_of(sources, [&](const auto& source) { return readAxis(*source, variable, name, values, info); });
    const std::string axisName = freeName(info.name);
    const Dimension axis = root->CreateDimension(axisName, info.type, "", values.size(), nullptr);
    // An array with the same name as its dimension is what netCDF programs recognise as the
    // coordinates of that dimension.
    const Array array = info.members.empty() ? makeNumbers(axisName, {axis}, info.values) : makeNames(axisName, axis, info.members);
    if (!array) return nullptr;
    const bool isTime = name == L"StdTime";
    array->SetUnit(info.unit);
    putText(*array, "axis", isTime ? "T" : info.type == GDAL_DIM_TYPE_VERTICAL ? "Z" : "");
    for (const auto& [item, text] : info.texts) putText(*array, item, text);
    // A name copied from the source file takes precedence. This only fills the gap.
    if (isTime && textOf(*array, "standard_name").empty()) putText(*array, "standard_name", "time");
    return dimension = axis;
}

// Replaces the evenly spaced cell centres of a raster by the positions in its file, which are only nearly even. False if these are
// missing, too uneven, or those of other cells.
static bool adoptPositions(const std::vector<double>& positions, double first, double step, std::vector<double>& centres) {
    // `first` is the source cell at which the output starts, and must be a whole number, or the
    // cells would be shifted against each other. The negated comparison also refuses NaN.
    if (positions.empty() || !(std::fabs(first - std::round(first)) < 1e-3)) return false;
    // Works on a copy, so that `centres` is unchanged after a false and makeAxis can try the next
    // source.
    std::vector<double> newCentres = centres;
    for (size_t i = 0; i < newCentres.size(); ++i) {
        const double index = std::round(first) + double(i);
        // Cells beyond the source keep their calculated centre.
        if (index < 0 || index >= double(positions.size())) continue;
        newCentres[i] = positions[size_t(index)];
        // `step` is negative for rows, hence the absolute value. With cells of 0.25, a position
        // may differ by 0.0125. This also rejects positions from a grid with clearly different
        // cells.
        if (std::fabs(newCentres[i] - centres[i]) > 0.05 * std::fabs(step)) return false;
    }
    double start = 0, evenStep = 0;
    // A single centre has no spacing that could be tested.
    if (newCentres.size() > 1 && !findSteps(newCentres, start, evenStep)) return false;
    centres = std::move(newCentres);
    return true;
}

// Creates the axis from the extent of the raster. The kind of spatial reference decides on names
// and units, and without one the axis is a plain "x" or "y".
SliceAxes::Dimension SliceAxes::makeAxis(bool isRows) {
    const bool isRotated = grid.reference && grid.reference->IsDerivedGeographic(),  // its latitudes are not those of the Earth
               isGlobe = grid.reference && grid.reference->IsGeographic() && !isRotated,
               isMap = grid.reference && grid.reference->IsProjected();
    const int32_t size = isRows ? grid.rows : grid.columns;
    // Rows run from the top down, so `start` is the larger value and `step` becomes negative.
    const double start = isRows ? grid.extent.ymax : grid.extent.xmin, end = isRows ? grid.extent.ymin : grid.extent.xmax;
    const std::string name = freeName(isRotated ? (isRows ? "rlat" : "rlon") : isGlobe ? (isRows ? "lat" : "lon") : isRows ? "y" : "x");
    const Dimension axis = root->CreateDimension(name, isRows ? GDAL_DIM_TYPE_HORIZONTAL_Y : GDAL_DIM_TYPE_HORIZONTAL_X, "", size, nullptr);
    const double step = (end - start) / size;
    std::vector<double> centres;
    // From 90 to -90 with 180 rows, the centres are 89.5, 88.5 and so on to -89.5. Each is
    // calculated from `start`, so rounding errors do not add up.
    for (int32_t i = 0; i < size; ++i) centres.push_back(start + (end - start) * (i + 0.5) / size);
    std::ranges::any_of(sources, [&](const auto& source) {
        const WKSEnvelope& sourceExtent = source->fileGeoref.native;
        // If the output starts at 80, the source at 90 and the step is -1, the first output row is
        // row 10 of the source.
        return isRows ? adoptPositions(source->centres.y, (start - sourceExtent.ymax) / step, step, centres)
                      : adoptPositions(source->centres.x, (start - sourceExtent.xmin) / step, step, centres);
    });
    const Array array = makeNumbers(name, {axis}, centres);
    if (!array) return nullptr;
    putText(*array, "axis", isRows ? "Y" : "X");
    if (isRotated) {
        putText(*array, "standard_name", isRows ? "grid_latitude" : "grid_longitude");
        putText(*array, "long_name", isRows ? "latitude in rotated pole grid" : "longitude in rotated pole grid");
        array->SetUnit("degrees");
    }
    if (isGlobe) putText(*array, "standard_name", isRows ? "latitude" : "longitude");
    if (isMap) putText(*array, "standard_name", isRows ? "projection_y_coordinate" : "projection_x_coordinate");
    if (isGlobe) array->SetUnit(isRows ? "degrees_north" : "degrees_east");
    if (isMap) {
        const char* unit = nullptr;
        const double metres = grid.reference->GetLinearUnits(&unit);
        // `metres` is the length of one unit. The survey foot is a fraction without exact binary
        // form, so it is compared with a tolerance. Other units keep the name that GDAL gives.
        array->SetUnit(metres == 1 ? "m" : metres == 1000 ? "km" : std::fabs(metres - 1200.0 / 3937) < 1e-12 ? "US_survey_foot" : unit);
    }
    // With two or more centres, their distance shows the cell size.
    if (size > 1) return axis;
    const std::string limits = freeName(name + "_bnds");  // a single centre does not define the cell size
    // The array has one row with the two edges of the cell, in the direction of the axis: for
    // rows, the top comes first. If both axes have a single cell, freeName gives the second "nv"
    // another name.
    if (!makeNumbers(limits, {axis, root->CreateDimension(freeName("nv"), "", "", 2, nullptr)}, {start, end})) return nullptr;
    putText(*array, "bounds", limits);
    return axis;
}

static bool takesReference(GDALMDArray& pixels, const OGRSpatialReference& reference) {
    try { return pixels.SetSpatialRef(&reference); }
    catch (const std::logic_error&) { return false; }  // thrown by GDAL 3.10 instead of returning false
}

// GDAL cannot write some projections to netCDF. Their WKT is then stored in an array that `grid_mapping` names, for other programs. It is
// also listed in `coordinates`, so that it is not mistaken for data.
bool SliceAxes::PutReference(GDALMDArray& pixels) {
    // Nothing more is needed without a reference or if GDAL accepts it.
    if (!grid.reference || takesReference(pixels, *grid.reference)) return true;
    // The array is created for the first variable that needs it, and later ones refer to the same
    // array by its name.
    if (mapping.empty()) {
        // It has no dimensions and serves only to carry the attributes.
        const Array mappingArray = MakeArray(mapping = freeName("spatial_ref"), {}, GDALExtendedDataType::Create(GDT_Int32));
        if (!mappingArray) return false;
        for (const char* const name : {"crs_wkt", "spatial_ref"}) putText(*mappingArray, name, textOf(referenceOf(&*grid.reference).get()));
    }
    for (const char* const role : {"grid_mapping", "coordinates"}) putText(pixels, role, mapping);
    return true;
}

// The first source that has the variable and does not answer S_FALSE decides, be it with axes or
// an error. After S_OK, `rows` or `columns` can still be null if GDAL failed, so callers have to
// test them.
HRESULT SliceAxes::MakeGridAxes(const BString& variable, GridAxes& gridAxes) {
    for (const auto& source : sources)
        if (const auto* const sourceVariable = source->FindVariable(variable))
            if (const HRESULT status = copyGridAxes(*source, *sourceVariable, gridAxes); status != S_FALSE) return status;
    GridAxes& rasterAxes = axesByGrid[""];
    // The raster's axes are made once and shared by all variables that have no georeferencing of
    // their own to copy.
    if (!rasterAxes.rows) rasterAxes = {makeAxis(true), makeAxis(false), "", ""};
    gridAxes = rasterAxes;
    return S_OK;
}

namespace {

// Many files repeat the same positions for each time: returns those of the first time. Null if the positions change.
SliceAxes::Array constantPositions(const GDALMDArray& array) {
    // Only two slices are in memory at a time: the swap after each pass turns the one just read
    // into the previous one.
    std::vector<double> previous, next;
    for (GUInt64 i = 0; i < array.GetDimensions()[0]->GetSize(); ++i, previous.swap(next)) {
        const SliceAxes::Array slice = array.GetView(CPLSPrintf("[%d,...]", int(i)));
        const std::vector<GUInt64> start(slice->GetDimensionCount());
        std::vector<size_t> count;
        for (const auto& dimension : slice->GetDimensions()) count.push_back(size_t(dimension->GetSize()));
        next.resize(size_t(slice->GetTotalElementsCount()));
        const auto type = GDALExtendedDataType::Create(GDT_Float64);
        if (!slice->Read(start.data(), count.data(), nullptr, nullptr, type, next.data())) return nullptr;
        // Comparing bytes treats identical NaN values as equal. With ==, positions that are
        // missing in every slice would seem to change.
        if (i > 0 && std::memcmp(previous.data(), next.data(), next.size() * sizeof(double)) != 0) return nullptr;
    }
    return array.GetView("[0,...]");
}

// Arrays with the position of each pixel of a grid. An array is null if its positions change from slice to slice.
SliceAxes::Coordinates coordinatesOf(GDALGroup& root, const GDALMDArray& pixels, const std::set<std::string>& grid) {
    SliceAxes::Coordinates coordinates;
    // By the netCDF conventions, this attribute lists array names separated by blanks.
    std::istringstream names(textOf(pixels, "coordinates"));
    for (std::string name; names >> name;) {
        const SliceAxes::Array array = root.ResolveMDArray(name, pixels.GetFullName());
        const auto isOfGrid = [&](const SliceAxes::Dimension& dimension) { return grid.contains(dimension->GetFullName()); };
        // A name that cannot be resolved gets no dimensions and is skipped below like a single
        // number.
        const SliceAxes::Dimensions dimensions = array ? array->GetDimensions() : SliceAxes::Dimensions();
        // 1 if the array starts with a dimension outside the grid, such as time, otherwise 0.
        const size_t sliceAxes = !dimensions.empty() && !isOfGrid(dimensions[0]);
        // Accepts (y, x) and (time, y, x). An array along time alone has nothing left after its
        // slice axis, and (time, level, y, x) has a second dimension outside the grid, so both are
        // skipped.
        if (dimensions.size() == sliceAxes || !std::all_of(dimensions.begin() + sliceAxes, dimensions.end(), isOfGrid)) continue;
        const SliceAxes::Array positions = sliceAxes ? constantPositions(*array) : array;
        // Changing positions in degrees are kept as null, which copyGridAxes reports as an error.
        // Other arrays that change, such as heights in metres, are dropped without one.
        if (positions || STARTS_WITH_CI(array->GetUnit().c_str(), "degree")) coordinates.emplace_back(array->GetName(), positions);
    }
    return coordinates;
}

}

// Copies georeferencing that a raster cannot have: uneven spacing, a position for each pixel, or a rotated pole. S_FALSE: that of the
// raster is sufficient.
HRESULT SliceAxes::copyGridAxes(SliceStore& source, const SliceStore::Variable& variable, GridAxes& gridAxes) {
    auto visitor = source.Visit();
    visitor.Keep();
    const GDALMDArray* const pixels = visitor.Dataset() ? visitor.Array(variable.path) : nullptr;
    // An evenly spaced variable with a known reference is fully described by the raster's axes.
    if (!pixels || std::max(variable.x, variable.y) >= pixels->GetDimensionCount() || (variable.isEven && grid.reference)) return S_FALSE;
    const auto group = visitor.Dataset()->GetRootGroup();
    const Dimension rows = pixels->GetDimensions()[variable.y], columns = pixels->GetDimensions()[variable.x];
    // Still empty after an error or S_FALSE, so the test of `rows` below only finds finished axes.
    GridAxes& entry = axesByGrid[rows->GetFullName() + columns->GetFullName()];
    if (entry.rows) {
        gridAxes = entry;
        return S_OK;
    }
    const auto coordinates = coordinatesOf(*group, *pixels, {rows->GetFullName(), columns->GetFullName()});
    const std::string mapping = textOf(*pixels, "grid_mapping");
    const Array alongRows = positionsOf(*visitor.Dataset(), variable, variable.y),
                alongColumns = positionsOf(*visitor.Dataset(), variable, variable.x);
    // Both directions need stored positions, since uneven spacing cannot be rebuilt from the
    // extent.
    const bool isUneven = !variable.isEven && alongRows && alongColumns;
    if (coordinates.empty() && mapping.empty() && !isUneven) return S_FALSE;
    if (std::ranges::find(coordinates, nullptr, &std::pair<std::string, Array>::second) != coordinates.end())
        return reportFailure(E_INVALIDARG, source.Name(), "the positions of its pixels differ between slices: save each slice separately");
    const WKSEnvelope &sourceBox = source.fileGeoref.native, &outputBox = grid.extent;
    // The arrays are copied as a whole, so the output must have exactly the cells of the source.
    // The extents are compared without tolerance for that reason.
    if (grid.columns != source.columns || grid.rows != source.rows || sourceBox.xmin != outputBox.xmin || sourceBox.ymin != outputBox.ymin
        || sourceBox.xmax != outputBox.xmax || sourceBox.ymax != outputBox.ymax)
        return reportFailure(E_INVALIDARG, source.Name(),
                             "its georeferencing only applies to the complete image: save it without clipping or resampling");
    // A known spatial reference is written by PutReference. In Zarr, other programs do not open files with arrays that have no dimension.
    const Array mappingArray = grid.reference || isZarr || mapping.empty() ? nullptr : group->ResolveMDArray(mapping, variable.path);
    // If copying fails, this stores empty axes. The caller then gets null dimensions, and a later
    // call tries again.
    entry = copyArrays(*visitor.Dataset(), {{rows, alongRows}, {columns, alongColumns}}, coordinates, mappingArray);
    entry.isBottomUp = variable.isBottomUp && (!coordinates.empty() || alongRows);  // otherwise nothing defines the order of rows
    gridAxes = entry;
    return S_OK;
}

// All arrays share the copied dimensions, so positions, coordinates and pixels refer to the same
// rows and columns. Any failure returns empty axes.
SliceAxes::GridAxes SliceAxes::copyArrays(GDALDataset& file, const std::pair<Dimension, Array> (&ofGrid)[2], const Coordinates& coordinates,
                                          const Array& mapping) {
    std::map<std::string, Dimension> copies;
    const auto copyOf = [&](const Dimension& from) {
        // Keyed by the full name in the source: the first request creates the dimension under a
        // free name, and later ones get the same one.
        Dimension& copy = copies[from->GetFullName()];
        if (!copy) copy = root->CreateDimension(freeName(from->GetName()), from->GetType(), from->GetDirection(), from->GetSize(), nullptr);
        return copy;
    };
    const auto copy = [&](const Array& from, const std::string& name) {
        Dimensions dimensions;
        for (const Dimension& dimension : from->GetDimensions()) dimensions.push_back(copyOf(dimension));
        GUInt64 currentCost = 0;
        const auto& type = from->GetDataType();
        const bool isInteger = type.GetClass() == GEDTC_NUMERIC && !isFloating(type), lacksNoData = isZarr && !from->GetRawNoDataValue();
        // Zarr arrays need a no-data value because blocks of zeros are omitted, but MakeArray only
        // sets NaN for floating types. Integers without a value of their own are therefore stored
        // as Float64.
        const Array to = MakeArray(name, dimensions, isInteger && lacksNoData ? GDALExtendedDataType::Create(GDT_Float64) : type);
        // The false lets GDAL continue if it cannot copy a detail such as an attribute.
        return to && to->CopyFrom(&file, from.get(), false, currentCost, from->GetTotalCopyCost(), cancellableProgress, nullptr);
    };
    for (const auto& [from, positions] : ofGrid) {
        const Dimension dimension = copyOf(from);
        // The positions take the name of the copied dimension, which may differ from that in the
        // source, so that the two still belong together.
        if (!dimension || (positions && !copy(positions, dimension->GetName()))) return {};
    }
    GridAxes gridAxes{copyOf(ofGrid[0].first), copyOf(ofGrid[1].first), "", ""};
    for (const auto& [sourceName, array] : coordinates) {
        // The list must contain the names in the output: if "lat" is in use, it becomes "lat_
        // lon".
        const std::string name = freeName(sourceName);
        if (!copy(array, name)) return {};
        if (!gridAxes.coordinates.empty()) gridAxes.coordinates += ' ';
        gridAxes.coordinates += name;
    }
    if (mapping && !copy(mapping, gridAxes.mapping = freeName(mapping->GetName()))) return {};
    return gridAxes;
}

}
