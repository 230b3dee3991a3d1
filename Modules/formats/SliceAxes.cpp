#include "Modules/formats/SliceAxes.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>
#include <stdexcept>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

std::string textOf(const GDALIHasAttribute& on, const char* name) {
    const auto attribute = on.GetAttribute(name);
    const char* const text = attribute ? attribute->ReadAsString() : nullptr;
    return String(text ? text : "").ToUtf8();  // old files have other encodings
}

void putText(GDALIHasAttribute& on, const char* name, const std::string& text) {
    if (text.empty()) return;
    if (const auto attribute = on.CreateAttribute(name, {}, GDALExtendedDataType::CreateString(), nullptr)) attribute->Write(text.c_str());
}

void putNoData(GDALMDArray& array, double value, bool isZarr) {
    if (!isZarr || !GDALDataTypeIsComplex(array.GetDataType().GetNumericDataType())) array.SetNoDataValue(value);
}

std::shared_ptr<GDALGroup> makeGroups(std::shared_ptr<GDALGroup> group, std::string& path, bool isZarr) {
    if (isZarr) std::ranges::replace(path, ':', '_');  // GDAL refuses colons in Zarr
    for (size_t slash; group && (slash = path.find('/')) != std::string::npos; path = path.substr(slash + 1)) {
        const auto inner = group->OpenGroup(path.substr(0, slash));
        group = inner ? inner : group->CreateGroup(path.substr(0, slash));
    }
    return group;
}

std::string SliceAxes::freeName(std::string name) {
    while (!names.insert(name).second) name += "_";
    return name;
}

static bool isFloating(const GDALExtendedDataType& type) {
    return type.GetClass() == GEDTC_NUMERIC && GDALDataTypeIsFloating(type.GetNumericDataType());
}

SliceAxes::Array SliceAxes::MakeArray(const std::string& path, const Dimensions& dimensions, const GDALExtendedDataType& type,
                                      CSLConstList options) {
    std::string name = path;
    if (!isZarr && grid.reference && name == "crs") name = "crs_";  // GDAL would store the spatial reference in it
    const auto group = makeGroups(root, name, isZarr);
    const bool isComplete = group && std::ranges::find(dimensions, nullptr) == dimensions.end();
    const Array array = isComplete ? group->CreateMDArray(name, dimensions, type, options) : nullptr;
    if (!array || !isZarr) return array;
    // GDAL omits blocks of zeros, and other programs then return uninitialised memory.
    if (isFloating(type)) putNoData(*array, NAN, isZarr);
    CPLStringList own;  // GDAL only writes these names if all dimensions have values
    for (const Dimension& dimension : dimensions) own.AddString(dimension->GetName().c_str());
    array->CreateAttribute("_ARRAY_DIMENSIONS", {dimensions.size()}, GDALExtendedDataType::CreateString(), nullptr)->Write(own.List());
    return array;
}

SliceAxes::Array SliceAxes::makeNumbers(const std::string& name, const Dimensions& dimensions, const std::vector<double>& values) {
    const auto type = GDALExtendedDataType::Create(GDT_Float64);
    const Array array = MakeArray(name, dimensions, type);
    const std::vector<GUInt64> start(dimensions.size());
    std::vector<size_t> count;
    for (const Dimension& dimension : dimensions) count.push_back(dimension ? size_t(dimension->GetSize()) : 0);
    return array && array->Write(start.data(), count.data(), nullptr, nullptr, type, values.data()) ? array : nullptr;
}

namespace {

struct SourceDimension {
    std::string name, kind, unit;
    std::vector<double> values;
    std::vector<std::string> members;  // strings instead of `values`, if the dimension has these
    std::vector<std::pair<const char*, std::string>> texts;
};

// Dates before 1899-12-30 are negative, but their time of day still counts forwards. They are converted to continuous days.
SourceDimension describeComputed(const BString& name, std::vector<double> values) {
    if (name != L"StdTime") return {String(name).ToUtf8(), "", "", std::move(values), {}, {}};
    for (double& value : values) value = value < 0 ? 2 * std::trunc(value) - value : value;
    return {"time", GDAL_DIM_TYPE_TEMPORAL, "days since 1899-12-30", std::move(values), {}, {{"calendar", "proleptic_gregorian"}}};
}

std::vector<std::string> membersAt(const GDALMDArray& array, const std::vector<double>& indexes) {
    std::vector<std::string> members;
    for (const double index : indexes) {
        const GUInt64 start = GUInt64(index);
        const size_t count = 1;
        char* member = nullptr;
        const bool isRead = array.Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::CreateString(), &member);
        members.emplace_back(isRead && member ? member : "");
        CPLFree(member);
    }
    return members;
}

SliceAxes::Array positionsOf(GDALDataset& file, const SliceStore::Variable& variable, size_t dimension) {
    const std::string& path = variable.positions[dimension];
    return path.empty() ? nullptr : file.GetRootGroup()->OpenMDArrayFromFullname(path);
}

// The dimension as stored in the file, with its own unit and calendar. False: the file lacks some of the values, or has them in another
// order.
bool findTold(SliceStore& source, const BString& variable, const BString& name, const std::vector<double>& values, SourceDimension& told) {
    const auto* const shown = source.FindVariable(variable);
    const auto* const known = shown ? shown->FindDimension(name) : nullptr;
    std::vector<double> stored;
    for (size_t i = 0; known && i < known->values.size() && stored.size() < values.size(); ++i)
        if (known->values[i] == values[stored.size()]) stored.push_back(known->stored[i]);
    if (!known || stored.size() < values.size()) return false;
    auto visitor = source.Visit();
    visitor.Keep();
    const GDALMDArray* const pixels = visitor.Dataset() ? visitor.Array(shown->path) : nullptr;
    if (!pixels || known->index >= pixels->GetDimensionCount()) return false;
    const auto& from = pixels->GetDimensions()[known->index];
    const auto array = positionsOf(*visitor.Dataset(), *shown, known->index);
    const std::string kind = positionsAlong(*from) ? from->GetType() : "";
    told = {from->GetName(), kind, array ? String(array->GetUnit().c_str()).ToUtf8() : "", stored, {}, {}};
    if (array && array->GetDataType().GetClass() == GEDTC_STRING) told.members = membersAt(*array, stored);
    for (const char* const item : {"calendar", "standard_name", "long_name", "positive"})
        if (array) told.texts.emplace_back(item, textOf(*array, item));
    return true;
}

}

SliceAxes::Array SliceAxes::makeNames(const std::string& name, const Dimension& dimension, const std::vector<std::string>& members) {
    const size_t longest = std::ranges::max(members, {}, &std::string::size).size();
    const Array array = MakeArray(name, {dimension}, GDALExtendedDataType::CreateString(isZarr ? longest + 1 : 0));
    if (array && isZarr) putText(*array, "_Encoding", "utf-8");
    std::vector<const char*> texts;
    for (const std::string& member : members) texts.push_back(member.c_str());
    const GUInt64 start = 0;
    const size_t count = texts.size();
    return array && array->Write(&start, &count, nullptr, nullptr, GDALExtendedDataType::CreateString(), texts.data()) ? array : nullptr;
}

SliceAxes::Dimension SliceAxes::MakeDimension(const BString& variable, const BString& name, const std::vector<double>& values) {
    Dimension& dimension = made[{String(name).ToUtf8(), values}];
    if (dimension) return dimension;
    SourceDimension told = describeComputed(name, values);
    std::ranges::any_of(sources, [&](const auto& source) { return findTold(*source, variable, name, values, told); });
    const std::string own = freeName(told.name);
    const Dimension axis = root->CreateDimension(own, told.kind, "", values.size(), nullptr);
    const Array array = told.members.empty() ? makeNumbers(own, {axis}, told.values) : makeNames(own, axis, told.members);
    if (!array) return nullptr;
    const bool isTime = name == L"StdTime";
    array->SetUnit(told.unit);
    putText(*array, "axis", isTime ? "T" : told.kind == GDAL_DIM_TYPE_VERTICAL ? "Z" : "");
    for (const auto& [item, text] : told.texts) putText(*array, item, text);
    if (isTime && textOf(*array, "standard_name").empty()) putText(*array, "standard_name", "time");
    return dimension = axis;
}

// Replaces the evenly spaced cell centres of a raster by the positions in its file, which are only nearly even. False if these are
// missing, too uneven, or those of other cells.
static bool takeOwn(const std::vector<double>& own, double first, double step, std::vector<double>& centres) {
    if (own.empty() || !(std::fabs(first - std::round(first)) < 1e-3)) return false;
    std::vector<double> taken = centres;
    for (size_t i = 0; i < taken.size(); ++i) {
        const double index = std::round(first) + double(i);
        if (index < 0 || index >= double(own.size())) continue;
        taken[i] = own[size_t(index)];
        if (std::fabs(taken[i] - centres[i]) > 0.05 * std::fabs(step)) return false;
    }
    double start = 0, even = 0;
    if (taken.size() > 1 && !findSteps(taken, start, even)) return false;
    centres = std::move(taken);
    return true;
}

SliceAxes::Dimension SliceAxes::makeAxis(bool isRows) {
    const bool isTurned = grid.reference && grid.reference->IsDerivedGeographic(),  // its latitudes are not those of the Earth
               isGlobe = grid.reference && grid.reference->IsGeographic() && !isTurned,
               isMap = grid.reference && grid.reference->IsProjected();
    const int32_t size = isRows ? grid.rows : grid.columns;
    const double start = isRows ? grid.extent.ymax : grid.extent.xmin, end = isRows ? grid.extent.ymin : grid.extent.xmax;
    const std::string name = freeName(isTurned ? (isRows ? "rlat" : "rlon") : isGlobe ? (isRows ? "lat" : "lon") : isRows ? "y" : "x");
    const Dimension axis = root->CreateDimension(name, isRows ? GDAL_DIM_TYPE_HORIZONTAL_Y : GDAL_DIM_TYPE_HORIZONTAL_X, "", size, nullptr);
    const double step = (end - start) / size;
    std::vector<double> centres;
    for (int32_t i = 0; i < size; ++i) centres.push_back(start + (end - start) * (i + 0.5) / size);
    std::ranges::any_of(sources, [&](const auto& source) {
        const WKSEnvelope& whole = source->place.native;
        return isRows ? takeOwn(source->centres.y, (start - whole.ymax) / step, step, centres)
                      : takeOwn(source->centres.x, (start - whole.xmin) / step, step, centres);
    });
    const Array array = makeNumbers(name, {axis}, centres);
    if (!array) return nullptr;
    putText(*array, "axis", isRows ? "Y" : "X");
    if (isTurned) {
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
        array->SetUnit(metres == 1 ? "m" : metres == 1000 ? "km" : std::fabs(metres - 1200.0 / 3937) < 1e-12 ? "US_survey_foot" : unit);
    }
    if (size > 1) return axis;
    const std::string limits = freeName(name + "_bnds");  // a single centre does not define the cell size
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
    if (!grid.reference || takesReference(pixels, *grid.reference)) return true;
    if (mapping.empty()) {
        const Array told = MakeArray(mapping = freeName("spatial_ref"), {}, GDALExtendedDataType::Create(GDT_Int32));
        if (!told) return false;
        for (const char* const name : {"crs_wkt", "spatial_ref"}) putText(*told, name, textOf(referenceOf(&*grid.reference).get()));
    }
    for (const char* const role : {"grid_mapping", "coordinates"}) putText(pixels, role, mapping);
    return true;
}

HRESULT SliceAxes::MakePlace(const BString& variable, Place& place) {
    for (const auto& source : sources)
        if (const auto* const own = source->FindVariable(variable))
            if (const HRESULT copied = copyPlace(*source, *own, place); copied != S_FALSE) return copied;
    Place& shown = places[""];
    if (!shown.rows) shown = {makeAxis(true), makeAxis(false), "", ""};
    place = shown;
    return S_OK;
}

namespace {

// Many files repeat the same positions for each time: returns those of the first time. Null if the positions change.
SliceAxes::Array firstOfSame(const GDALMDArray& repeated) {
    std::vector<double> known, next;
    for (GUInt64 i = 0; i < repeated.GetDimensions()[0]->GetSize(); ++i, known.swap(next)) {
        const SliceAxes::Array one = repeated.GetView(CPLSPrintf("[%d,...]", int(i)));
        const std::vector<GUInt64> start(one->GetDimensionCount());
        std::vector<size_t> count;
        for (const auto& dimension : one->GetDimensions()) count.push_back(size_t(dimension->GetSize()));
        next.resize(size_t(one->GetTotalElementsCount()));
        const auto type = GDALExtendedDataType::Create(GDT_Float64);
        if (!one->Read(start.data(), count.data(), nullptr, nullptr, type, next.data())) return nullptr;
        if (i > 0 && std::memcmp(known.data(), next.data(), next.size() * sizeof(double)) != 0) return nullptr;
    }
    return repeated.GetView("[0,...]");
}

// Arrays with the position of each pixel of a grid. An array is null if its positions change from slice to slice.
SliceAxes::Coordinates coordinatesOf(GDALGroup& root, const GDALMDArray& pixels, const std::set<std::string>& grid) {
    SliceAxes::Coordinates coordinates;
    std::istringstream listed(textOf(pixels, "coordinates"));
    for (std::string name; listed >> name;) {
        const SliceAxes::Array one = root.ResolveMDArray(name, pixels.GetFullName());
        const auto isOfGrid = [&](const SliceAxes::Dimension& dimension) { return grid.contains(dimension->GetFullName()); };
        const SliceAxes::Dimensions dimensions = one ? one->GetDimensions() : SliceAxes::Dimensions();
        const size_t others = !dimensions.empty() && !isOfGrid(dimensions[0]);
        if (dimensions.size() == others || !std::all_of(dimensions.begin() + others, dimensions.end(), isOfGrid)) continue;
        const SliceAxes::Array own = others ? firstOfSame(*one) : one;
        if (own || STARTS_WITH_CI(one->GetUnit().c_str(), "degree")) coordinates.emplace_back(one->GetName(), own);
    }
    return coordinates;
}

}

// Copies georeferencing that a raster cannot have: uneven spacing, a position for each pixel, or a rotated pole. S_FALSE: that of the
// raster is sufficient.
HRESULT SliceAxes::copyPlace(SliceStore& source, const SliceStore::Variable& variable, Place& place) {
    auto visitor = source.Visit();
    visitor.Keep();
    const GDALMDArray* const pixels = visitor.Dataset() ? visitor.Array(variable.path) : nullptr;
    if (!pixels || std::max(variable.x, variable.y) >= pixels->GetDimensionCount() || (variable.isPlaced && grid.reference)) return S_FALSE;
    const auto group = visitor.Dataset()->GetRootGroup();
    const Dimension rows = pixels->GetDimensions()[variable.y], columns = pixels->GetDimensions()[variable.x];
    Place& known = places[rows->GetFullName() + columns->GetFullName()];
    if (known.rows) {
        place = known;
        return S_OK;
    }
    const auto coordinates = coordinatesOf(*group, *pixels, {rows->GetFullName(), columns->GetFullName()});
    const std::string mapping = textOf(*pixels, "grid_mapping");
    const Array alongRows = positionsOf(*visitor.Dataset(), variable, variable.y),
                alongColumns = positionsOf(*visitor.Dataset(), variable, variable.x);
    const bool isUneven = !variable.isPlaced && alongRows && alongColumns;
    if (coordinates.empty() && mapping.empty() && !isUneven) return S_FALSE;
    if (std::ranges::find(coordinates, nullptr, &std::pair<std::string, Array>::second) != coordinates.end())
        return reportFailure(E_INVALIDARG, source.Name(), "the positions of its pixels differ between slices: save each slice separately");
    const WKSEnvelope &own = source.place.native, &shown = grid.extent;
    if (grid.columns != source.columns || grid.rows != source.rows || own.xmin != shown.xmin || own.ymin != shown.ymin
        || own.xmax != shown.xmax || own.ymax != shown.ymax)
        return reportFailure(E_INVALIDARG, source.Name(),
                             "its georeferencing only applies to the complete image: save it without clipping or resampling");
    // A known spatial reference is written by PutReference. In Zarr, other programs do not open files with arrays that have no dimension.
    const Array told = grid.reference || isZarr || mapping.empty() ? nullptr : group->ResolveMDArray(mapping, variable.path);
    known = copyArrays(*visitor.Dataset(), {{rows, alongRows}, {columns, alongColumns}}, coordinates, told);
    known.isBottomUp = variable.isBottomUp && (!coordinates.empty() || alongRows);  // otherwise nothing defines the order of rows
    place = known;
    return S_OK;
}

SliceAxes::Place SliceAxes::copyArrays(GDALDataset& file, const std::pair<Dimension, Array> (&ofGrid)[2], const Coordinates& coordinates,
                                       const Array& mapping) {
    std::map<std::string, Dimension> copies;
    const auto copyOf = [&](const Dimension& from) {
        Dimension& copy = copies[from->GetFullName()];
        if (!copy) copy = root->CreateDimension(freeName(from->GetName()), from->GetType(), from->GetDirection(), from->GetSize(), nullptr);
        return copy;
    };
    const auto copy = [&](const Array& from, const std::string& name) {
        Dimensions dimensions;
        for (const Dimension& dimension : from->GetDimensions()) dimensions.push_back(copyOf(dimension));
        GUInt64 done = 0;
        const auto& type = from->GetDataType();
        const bool isWhole = type.GetClass() == GEDTC_NUMERIC && !isFloating(type), lacksMissing = isZarr && !from->GetRawNoDataValue();
        const Array to = MakeArray(name, dimensions, isWhole && lacksMissing ? GDALExtendedDataType::Create(GDT_Float64) : type);
        return to && to->CopyFrom(&file, from.get(), false, done, from->GetTotalCopyCost(), cancellableProgress, nullptr);
    };
    for (const auto& [from, positions] : ofGrid) {
        const Dimension own = copyOf(from);
        if (!own || (positions && !copy(positions, own->GetName()))) return {};
    }
    Place place{copyOf(ofGrid[0].first), copyOf(ofGrid[1].first), "", ""};
    for (const auto& [known, one] : coordinates) {
        const std::string name = freeName(known);
        if (!copy(one, name)) return {};
        if (!place.coordinates.empty()) place.coordinates += ' ';
        place.coordinates += name;
    }
    if (mapping && !copy(mapping, place.mapping = freeName(mapping->GetName()))) return {};
    return place;
}

}
