/*
 * Presents the multidimensional arrays of a file as one read-only raster of numbered slices. Open
 * chooses a main array, whose grid gives the size and georeferencing, and then adds the arrays on
 * the same grid as variables. Slice numbers run on from one variable to the next, and within a
 * variable the last dimension varies fastest; FindSlice computes such a number from a definition
 * and readPlane splits it into array indices again. Georeferencing is adapted after Open and
 * before pixels are read, as this can change the order of rows. While a ReadAhead exists,
 * neighbouring slices are kept in boxes that threads share under boxesMutex.
 */
#include "Modules/raster/SliceStore.h"
#include <algorithm>
#include <cmath>
#include <ranges>
#include <unordered_map>
#include "Modules/multidimensional/selections.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/TimeAxis.h"
#include "objects/property/fields.h"
#include "pixelops/MaskBits.h"
#include "pixelops/pixelops.h"
#include "raster/BitMask.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

std::string nameOf(const GDALMDArray& array) {  // "/temp" is "temp", "/ocean/temp" is "ocean/temp"
    const std::string& fullName = array.GetFullName();
    return fullName.starts_with("/") ? fullName.substr(1) : fullName;
}

// Slices are identified by their positions: if these repeat, as in calendars with equal months, the earlier ones are shifted slightly.
void makeUnique(std::vector<double>& positions) {
    std::unordered_map<double, int> repeatCounts;
    // Going backwards, the last of several equal positions keeps its value and the order stays
    // ascending: 31, 31, 31 becomes 30.999998, 30.999999, 31.
    for (size_t i = positions.size(); i-- > 0;) {
        // NaN must go before the map is asked, since it never equals itself and would not be
        // counted as a repeat.
        if (!std::isfinite(positions[i])) positions[i] = double(i);  // it was never written
        // The relative part takes over above a million, where a fixed step of 1e-6 would finally
        // vanish in the rounding of a double.
        positions[i] -= repeatCounts[positions[i]]++ * std::max(1e-6, std::fabs(positions[i]) * 1e-12);
    }
}

// Stored values that an attribute lists. Floating-point attributes of integer arrays are ignored: they refer to the unpacked values.
std::vector<double> valuesOf(const GDALMDArray& array, const char* name) {
    const auto attribute = array.GetAttribute(name);
    if (!attribute || attribute->GetDataType().GetClass() != GEDTC_NUMERIC) return {};
    const GDALDataType type = array.GetDataType().GetNumericDataType();
    if (GDALDataTypeIsFloating(attribute->GetDataType().GetNumericDataType()) && !GDALDataTypeIsFloating(type)) return {};
    std::vector<double> values = attribute->ReadAsDoubleArray();
    // Attributes may be stored as double while the pixels are float. Rounded the same way, 0.1
    // becomes 0.100000001490116 and equals the pixel that was written as 0.1.
    if (type == GDT_Float32) std::ranges::transform(values, values.begin(), [](double value) { return float(value); });
    return values;
}

// Clears the mask bits of pixels below the minimum or above the maximum and never sets one, so
// earlier masking is kept. NaN fails both comparisons and leaves its bit as it was.
template <class Pixel> PIXEL_LOOP void maskOutside(const Pixel* pixels, uint8_t* mask, size_t count, double minimum, double maximum) {
    // The mask is handled in groups of 64 bits. With 100 pixels, the lengths are 64 and 36.
    for (size_t start = 0; start < count; start += 64) {
        const size_t length = std::min<size_t>(64, count - start);
        alignas(64) uint8_t outside[64] = {};
        uint8_t any = 0;
        // The single bar evaluates both comparisons without a branch, which lets the loop be
        // vectorized.
        for (size_t i = 0; i < length; ++i) any |= outside[i] = (pixels[start + i] < minimum) | (pixels[start + i] > maximum);
        // Groups without a pixel outside, usually the majority, need no access to the mask.
        if (any) MaskBits::write(mask, start, length, MaskBits::read(mask, start, length) & ~MaskBits::pack(outside));
    }
}

GDALExtendedDataType pixelsOf(rstPixelType type) { return GDALExtendedDataType::Create(gdalPixels(type).type); }

// Returns null if the property set can't be created. Attributes with several elements, such as a
// valid_range, are left out.
ComPtr<IPropertySet> propertiesOf(const GDALMDArray& array) {
    ComPtr<IPropertySet> set;
    if (FAILED(HxCreateInstance(CLSID_PropertySet, set))) return {};
    for (const auto& attribute : array.GetAttributes()) {
        const bool isText = attribute->GetDataType().GetClass() == GEDTC_STRING;
        if (attribute->GetTotalElementsCount() != 1 || attribute->GetDataType().GetClass() == GEDTC_COMPOUND) continue;
        const char* text = isText ? attribute->ReadAsString() : nullptr;
        set->SetProperty(BString(String(attribute->GetName().c_str())),
                         isText ? Variant(String(text)) : Variant(attribute->ReadAsDouble()));
    }
    if (!array.GetUnit().empty()) set->SetProperty(L"units"_bstr, Variant(String(array.GetUnit().c_str())));
    bool hasScale = false, hasOffset = false;
    const double scale = array.GetScale(&hasScale), offset = array.GetOffset(&hasOffset);
    // If the file has just one of the two, the other gets its neutral value, so whoever finds a
    // scale finds an offset as well. They are only reported here: the pixels are read as stored.
    if (hasScale || hasOffset) {
        set->SetProperty(BString(RasterDB::c_name_Scale), Variant(hasScale ? scale : 1));
        set->SetProperty(BString(RasterDB::c_name_Offset), Variant(hasOffset ? offset : 0));
    }
    return set;
}

}

// Adds the arrays of a group before those of its subgroups, going down recursively. The order
// counts, as findMain prefers earlier arrays and slices are numbered in this order.
void SliceStore::collect(const GDALGroup& group, std::vector<std::shared_ptr<GDALMDArray>>& arrays) const {
    static constexpr const char* options[] = {"USE_DEFAULT_FILL_AS_NODATA=YES", nullptr};  // the value of pixels that were never written
    for (const std::string& name : group.GetMDArrayNames()) {
        auto array = group.OpenMDArray(name, options);
        // GDAL returns 0 if the file was written without filling, and if unsigned pixels have a negative value.
        if (array && array->GetRawNoDataValue() && array->GetNoDataValueAsDouble() == 0) array = group.OpenMDArray(name);
        if (array) arrays.push_back(array);
    }
    for (const std::string& name : group.GetGroupNames())
        if (const auto subgroup = group.OpenGroup(name)) collect(*subgroup, arrays);
}

// The name under which GDAL opens this array as an image. By default, it always opens the first one.
static std::string nameInstead(const std::string& name, const GDALMDArray& array) {
    // The last quote with a colon ends the file name. NETCDF:"a.nc":temp with the array
    // /ocean/salt becomes NETCDF:"a.nc":ocean/salt, while ZARR:"a":/temp keeps the leading slash
    // of the new name.
    const size_t start = name.rfind("\":") + 2;  // NETCDF:"file":array, ZARR:"file":/array
    return name.substr(0, start) + (name[start] == '/' ? array.GetFullName() : nameOf(array));
}

// The first array with slices defines the grid: a mask of another size may precede it. Maps take precedence over sections and over images
// without positions.
static const GDALMDArray& findMain(const std::vector<std::shared_ptr<GDALMDArray>>& arrays, const FileAxes& axes) {
    const auto hasSlices = [](const auto& array) { return array->GetDimensionCount() > 2; };
    std::vector<std::shared_ptr<GDALMDArray>> cubes;
    std::ranges::copy_if(arrays, std::back_inserter(cubes), hasSlices);
    // Arrays with two dimensions are considered only if there are no others. The list can't be
    // empty, as Open has returned by then.
    const auto& candidates = cubes.empty() ? arrays : cubes;
    const FileAxes::Grid firstGrid = axes.FindGrid(*candidates[0]);
    // A first array with a usable grid is taken without looking at the rest.
    if (firstGrid.isMap || (firstGrid.hasAxes && !firstGrid.isSection)) return *candidates[0];
    const auto map = std::ranges::find_if(candidates, [&](const auto& array) {
        const FileAxes::Grid grid = axes.FindGrid(*array);
        // A map without axes is good enough to replace a section, but not to replace an image
        // without positions.
        return grid.isMap && (grid.hasAxes || firstGrid.isSection);
    });
    return map == candidates.end() ? *candidates[0] : **map;
}

// Whether GDAL finds the georeferencing of a netCDF map in the file itself: the side-car has some, too, if a reference was set.
static bool findsGeoreferencing(GDALDataset& image) {
    double geo[6];
    // With several bands or without a transform, GDAL's own reading is not used.
    if (!isOfDriver(image, "netCDF") || image.GetRasterCount() != 1 || image.GetGeoTransform(geo) != CE_None) return false;
    // Without a reference in our metadata domain, the transform can't come from one that was set,
    // so the file needn't be opened again.
    if (!image.GetMetadataItem("SpatialReference", ownDomain)) return true;
    // The option holds until the end of the function and hides the side-car from the second
    // opening. If the transform is still found, it comes from the file.
    const CPLConfigOptionSetter withoutSideCar("GDAL_PAM_ENABLED", "NO", false);
    const GDALDatasetUniquePtr file(GDALDataset::Open(image.GetDescription(), GDAL_OF_RASTER));
    return file && file->GetGeoTransform(geo) == CE_None;
}

// S_FALSE means that the file is not to be read as slices and leaves the store untouched. The part
// may have changed even then: it names the array that GDAL should open as an image.
HRESULT SliceStore::Open(const std::shared_ptr<GdalFile>& file, std::string& part, std::shared_ptr<SliceStore>& store) {
    const GdalErrors errors;
    bool isGeoreferenced = false;  // by GDAL, which then reads the map itself: slices have no pyramid levels
    file->Inspect([&](GDALDataset& image) { isGeoreferenced = findsGeoreferencing(image); return S_OK; });
    auto visitor = file->Visit();
    auto newStore = std::make_shared<SliceStore>();
    newStore->file = file;
    const auto root = visitor.Dataset() ? visitor.Dataset()->GetRootGroup() : nullptr;
    if (!root) return S_FALSE;
    if (const GDALDriver* driver = visitor.Dataset()->GetDriver()) newStore->format = driver->GetDescription();
    std::vector<std::shared_ptr<GDALMDArray>> arrays;
    newStore->collect(*root, arrays);
    if (traitsOf(newStore->format).isFolder)  // folders have no order
        std::sort(arrays.begin(), arrays.end(), [](const auto& a, const auto& b) { return a->GetFullName() < b->GetFullName(); });
    // The axes need the complete list, including arrays with one dimension that hold positions.
    // These are removed just afterwards.
    FileAxes axes(arrays);
    std::erase_if(arrays, [&](const auto& array) {
        return array->GetDimensionCount() < 2 || array->GetDataType().GetClass() != GEDTC_NUMERIC || axes.IsAuxiliary(*array)
               || array->GetTotalElementsCount() == 0;
    });
    if (arrays.empty()) return S_FALSE;
    const GDALMDArray& mainArray = findMain(arrays, axes);
    const FileAxes::Grid grid = axes.FindGrid(mainArray);
    const bool isSingle = arrays.size() == 1 && mainArray.GetDimensionCount() == 2;
    // A single array whose rows come before its columns, opened without naming a part, is what
    // GDAL would show as a plain image. AdaptGeoreferencing treats this case differently, too.
    newStore->isImage = isSingle && part.empty() && grid.y < grid.x;
    if (newStore->isImage && isGeoreferenced) return S_FALSE;
    Variable mainVariable;
    if (const HRESULT status = newStore->readGrid(mainArray, axes, mainVariable); status != S_OK) return status;
    if (!traitsOf(newStore->format).hasVariables && !(grid.isMap && mainVariable.isEven)) return S_FALSE;  // HDF5 can contain anything
    // Without known axes, even spacing is enough for a map. An image is upright if the file is
    // bottom-up and GDAL flips it, or if neither is so: then GDAL delivers the rows in the right
    // order by itself.
    const bool isMap = grid.isMap || (grid.isPlain && mainVariable.isEven),
               isUpright = newStore->isImage && !mainVariable.isEven && mainVariable.isBottomUp == newStore->isFlippedByGdal();
    // This is done before the return below, so that the caller opens this array and not the first
    // one in the file.
    if (isSingle && !isMap && !part.empty()) part = nameInstead(part, mainArray);
    if (isSingle && (!isMap || isUpright)) return S_FALSE;
    // S_FALSE is no failure here: an array on another grid is skipped and the rest are still
    // added.
    for (const auto& array : arrays) RETURN_IF_FAILED(newStore->add(array, axes));
    if (newStore->variables.empty()) return S_FALSE;
    // One NoData value stands for the whole raster only if all variables share it. With -999, -999
    // and 0 it is cleared, and readPlane masks the value of each variable instead.
    for (const Variable& variable : newStore->variables)
        if (variable.noData != newStore->noData) newStore->noData.Clear();
    visitor.Keep();
    store = std::move(newStore);
    return S_OK;
}

// Must come before the first add, because locate and isOnGrid compare other arrays with the size
// and georeferencing found here.
HRESULT SliceStore::readGrid(const GDALMDArray& mainArray, FileAxes& axes, Variable& mainVariable) {
    const FileAxes::Grid grid = axes.FindGrid(mainArray);
    const GUInt64 width = mainArray.GetDimensions()[grid.x]->GetSize(), height = mainArray.GetDimensions()[grid.y]->GetSize();
    if (width > INT32_MAX || height > INT32_MAX) return S_FALSE;
    columns = int32_t(width);
    rows = int32_t(height);
    const auto block = mainArray.GetBlockSize();
    // GDAL gives 0 for an unknown block size. Then a block is as wide as the raster and has 128
    // rows, or fewer if the raster is lower: 100 rows make a block of 100.
    blockColumns = int32_t(block[grid.x] ? std::min(block[grid.x], width) : width);
    blockRows = int32_t(std::min<GUInt64>(block[grid.y] ? block[grid.y] : 128, height));
    return locate(mainArray, axes, mainVariable, fileGeoref, centres);
}

// Finds the georeferencing by handing the transform and reference to an empty GDAL image and
// reading them back, so arrays take the same path as ordinary images. S_FALSE means that the array
// has another size than the grid.
HRESULT SliceStore::locate(const GDALMDArray& array, FileAxes& axes, Variable& variable, Georeferencing& georeferencing,
                           FileAxes::Centres& arrayCentres) const {
    const auto& dimensions = array.GetDimensions();
    const FileAxes::Grid grid = axes.FindGrid(array);
    variable.x = grid.x;
    variable.y = grid.y;
    if (dimensions[grid.x]->GetSize() != GUInt64(columns) || dimensions[grid.y]->GetSize() != GUInt64(rows)) return S_FALSE;

    // without pixels: only for the georeferencing
    const GDALDatasetUniquePtr image(
        GetGDALDriverManager()->GetDriverByName("MEM")->Create("", columns, rows, 0, GDT_Byte, nullptr));
    if (!image) return E_FAIL;
    double geo[6] = {};
    variable.isEven = axes.FindGeoTransform(array, variable.x, variable.y, geo, arrayCentres);
    if (variable.isEven) {
        variable.isBottomUp = geo[5] > 0;
        // The origin moves to the other end and the step is negated, so that row 0 is the northern
        // one. With 20 rows, an origin of 40 and a step of 0.5 become 50 and -0.5. The centres are
        // reversed along with it, or they would belong to the wrong rows.
        if (variable.isBottomUp) geo[3] += geo[5] * rows, geo[5] = -geo[5], std::ranges::reverse(arrayCentres.y);
        image->SetGeoTransform(geo);
        image->SetMetadataItem("rows#units", axes.PositionsOf(*dimensions[variable.y])->GetUnit().c_str());
    }
    else variable.isBottomUp = axes.IsBottomUp(*dimensions[variable.y]);
    if (const auto reference = axes.ReferenceOf(array)) image->SetSpatialRef(reference.get());
    return readGeoreferencing(*image, georeferencing);
}

bool SliceStore::isOnGrid(const WKSEnvelope& native) const {
    // A millionth of a column: for 720 columns over 360 degrees, this is 5e-7. Rounding in the
    // positions is accepted, but a shift by half a pixel is not.
    const double tolerance = 1e-6 * (fileGeoref.native.xmax - fileGeoref.native.xmin) / columns;
    const auto isSame = [&](double a, double b) { return std::fabs(a - b) <= tolerance; };
    return isSame(native.xmin, fileGeoref.native.xmin) && isSame(native.ymin, fileGeoref.native.ymin)
           && isSame(native.xmax, fileGeoref.native.xmax) && isSame(native.ymax, fileGeoref.native.ymax);
}

// Reconciles georeferencing from elsewhere with the grid of the file. It may change the order in
// which rows are read, so it has to run before pixels are.
void SliceStore::AdaptGeoreferencing(Georeferencing& georeferencing) {
    if (isOnGrid(georeferencing.native)) return;
    // An identity transform carries no position of its own, so taking the extent of the file is
    // enough.
    if (query<IIdentityXform>(georeferencing.xform)) georeferencing.native = fileGeoref.native;
    else if (isImage) variables[0].isBottomUp = isFlippedByGdal();
    else {  // the transform was created for the reverse order of rows
        ComPtr<ISpatialReference> reference;
        georeferencing.xform->get_SpatialReference(&reference);
        georeferencing = fileGeoref;
        // The clone keeps the file's own transform unchanged when the reference is replaced.
        georeferencing.xform = cloneOf(fileGeoref.xform);
        georeferencing.xform->putref_SpatialReference(reference.get());
    }
}

// Adds an array as a variable. The result is built in a local object and stored at the very end,
// so an array that is skipped with S_FALSE leaves no trace and uses up no slice numbers.
HRESULT SliceStore::add(const std::shared_ptr<GDALMDArray>& array, FileAxes& axes) {
    Variable variable;
    Georeferencing georeferencing;
    FileAxes::Centres unusedCentres;
    if (const HRESULT status = locate(*array, axes, variable, georeferencing, unusedCentres); status != S_OK) return status;
    if (!isOnGrid(georeferencing.native)) return S_FALSE;
    const auto& dimensions = array->GetDimensions();
    for (size_t i = 0; i < dimensions.size(); ++i) {
        const auto positions = axes.PositionsOf(*dimensions[i]);
        // There is an entry for each dimension of the array, x and y included, so that the indices
        // agree. It is empty where no positions exist.
        variable.positions.push_back(positions ? positions->GetFullName() : "");
        if (i == variable.x || i == variable.y) continue;
        const auto axis = axes.Unpacked(*dimensions[i]);
        const std::vector<double> storedValues = valuesOf(*dimensions[i], axis.get());
        // The stored values are kept next to those shown, which may be turned into dates and
        // shifted below. The index is the place in the array, where x and y are counted as well.
        Dimension dimension{BString(String(dimensions[i]->GetName().c_str())), storedValues, storedValues, false, i};
        const auto time = axis ? TimeAxis::Parse(axis->GetUnit(), attributeOf(*axis, "calendar")) : std::nullopt;
        const bool hasTime = std::any_of(variable.dimensions.begin(), variable.dimensions.end(),
                                         [](const Dimension& other) { return other.isTime; });
        // Only the first time axis becomes StdTime. A second one keeps its own name and values, as
        // two dimensions of the same name could not be told apart.
        if (time && !hasTime) {
            dimension.name = L"StdTime"_bstr;
            dimension.isTime = true;
            for (double& value : dimension.values) value = time->ToDate(value);
        }
        // This follows the conversion, since different stored values can give the same date.
        makeUnique(dimension.values);
        // FindSlice uses a binary search only if this is true, so it has to be determined from the
        // final values.
        dimension.isRising = std::ranges::is_sorted(dimension.values);
        // An array whose number of slices overflows is left out, as is one whose last slice would
        // not fit into an int32_t further below.
        if (__builtin_mul_overflow(variable.slices, int64_t(dimension.values.size()), &variable.slices)) return S_FALSE;
        variable.dimensions.push_back(std::move(dimension));
    }
    if (variable.slices < 1) return S_FALSE;
    // After a variable that starts at 12 and has 5 slices, the next one starts at 17.
    if (!variables.empty()) variable.firstSlice = variables.back().firstSlice + variables.back().slices;
    if (int64_t(variable.firstSlice) + variable.slices > INT32_MAX) return S_FALSE;

    variable.path = array->GetFullName();
    variable.name = BString(String(nameOf(*array).c_str()));
    variable.properties = propertiesOf(*array);
    bool hasNoData = false;
    const double value = array->GetNoDataValueAsDouble(&hasNoData);
    if (hasNoData) variable.noData = Variant(value);
    const auto values = array->GetAttribute("missing_value");
    // In a netCDF array without these attributes, the NoData value may be just the default fill
    // value that collect asks for.
    const bool hasFillValue = format != "netCDF" || array->GetAttribute("_FillValue") || array->GetAttribute("_Unsigned");
    variable.otherNoData = otherNoData(values ? values->ReadAsStringArray() : CPLStringList(), array->GetDataType().GetNumericDataType(),
                                       hasFillValue, hasNoData ? std::optional(value) : std::nullopt);
    // An attribute for one limit goes before the range. With a valid_min of 0 and a valid_range of
    // -5 to 40, the limits are 0 and 40. A range in the wrong order, or without exactly two
    // values, is ignored.
    const auto limitOf = [&](const char* name, size_t end, double fallback) {
        const std::vector<double> limits = valuesOf(*array, name), range = valuesOf(*array, "valid_range");
        return !limits.empty() ? limits[0] : range.size() == 2 && range[0] <= range[1] ? range[end] : fallback;
    };
    variable.validMinimum = limitOf("valid_min", 0, -INFINITY);
    variable.validMaximum = limitOf("valid_max", 1, INFINITY);
    const rstPixelType pixelType = pixelTypeOf(array->GetDataType().GetNumericDataType());
    // The raster needs one pixel type for its variables, so the type may still change until the
    // last array is added.
    type = variables.empty() ? pixelType : MaxPixelType(type, pixelType);
    if (variables.empty()) noData = variable.noData;
    variables.push_back(std::move(variable));
    return S_OK;
}

// Each band gets the same slice: the bands are just several targets. If the slice belongs to no
// variable, the call succeeds with the window masked.
HRESULT SliceStore::Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    const auto variable = std::find_if(variables.begin(), variables.end(), [&](const Variable& candidate) {
        return window.slice >= candidate.firstSlice && window.slice < candidate.firstSlice + candidate.slices;
    });
    for (const BandPlane& band : bands) {
        BitMask mask(band.plane.width, band.plane.height, band.plane.mask, false);
        // The window starts out valid, and readPlane then only takes pixels away.
        if (variable != variables.end()) mask.SetValid(x, y, window.width, window.height);
        else  // the raster selects no slice
            for (int32_t row = y; row < y + window.height; ++row)
                for (int32_t column = x; column < x + window.width; ++column) mask.SetInvalid(row, column);
    }
    if (variable == variables.end()) return S_OK;
    auto visitor = file->Visit();
    if (!visitor.Dataset()) return reportFailure(RASTER_E_OPEN, file->Name());
    visitor.Keep();
    GDALMDArray* const array = visitor.Array(variable->path);
    // The two more dimensions are x and y. With another number, the indices computed from the
    // variable would not fit the array.
    const bool isSame = array && array->GetDimensionCount() == variable->dimensions.size() + 2;  // others may have rewritten the file
    HRESULT result = isSame ? S_OK : reportFailure(E_FAIL, file->Name());
    for (const BandPlane& band : bands)
        if (SUCCEEDED(result)) result = readPlane(*array, *variable, window, band.plane, x, y);
    return result;
}

HRESULT SliceStore::readPlane(GDALMDArray& array, const Variable& variable, const PixelWindow& window, const PixelPlane& plane, int32_t x,
                              int32_t y) {
    const size_t dimensions = array.GetDimensionCount();
    std::vector<GUInt64> start(dimensions);
    std::vector<size_t> count(dimensions, 1);
    std::vector<GPtrDiff_t> stride(dimensions, 1);
    // The slice number is split from the last dimension to the first. In a variable with 5 times
    // and 4 depths, number 17 gives depth 17 % 4 = 1 and time 17 / 4 = 4.
    int64_t rest = window.slice - variable.firstSlice;
    for (size_t i = variable.dimensions.size(); i-- > 0;) {  // the last one varies fastest
        const auto size = int64_t(variable.dimensions[i].values.size());
        start[variable.dimensions[i].index] = GUInt64(rest % size);
        rest /= size;
    }
    start[variable.x] = GUInt64(window.x);
    start[variable.y] = GUInt64(variable.isBottomUp ? rows - window.y - window.height : window.y);
    count[variable.x] = size_t(window.width);
    count[variable.y] = size_t(window.height);
    stride[variable.y] = window.width;
    // If a dimension has a smaller stride than one that follows, GDAL reads into a copy.
    std::fill_n(stride.begin(), std::min(variable.x, variable.y), GPtrDiff_t(window.width) * window.height);
    const size_t pixel = size_t(bytesPerPixel(plane.type)), line = size_t(plane.width) * pixel, rowSize = size_t(window.width) * pixel;
    // The top left pixel of the window within the plane, which may be wider than the window.
    uint8_t* const corner = plane.as<uint8_t>() + size_t(y) * line + size_t(x) * pixel;
    const auto spread = [&](const uint8_t* lines) {
        for (int32_t row = 0; row < window.height; ++row) std::copy_n(lines + size_t(row) * rowSize, rowSize, corner + size_t(row) * line);
    };
    const GdalErrors errors;
    if (const auto box = readAheads ? findBox(array, variable, start, count, plane.type) : nullptr) {
        const uint8_t* from = box->pixels.data();
        // x and y add nothing, because a box always has the window of the request. The other
        // dimensions lead to the slice within the box.
        for (size_t i = 0; i < dimensions; ++i) from += size_t(box->stride[i]) * size_t(start[i] - box->start[i]) * pixel;
        spread(from);
    }
    else {
        // GDAL before 3.7 corrupts signed bytes if there are gaps between the lines.
        const auto buffer = rowSize < line ? std::make_unique_for_overwrite<uint8_t[]>(rowSize * size_t(window.height)) : nullptr;
        uint8_t* const lines = buffer ? buffer.get() : corner;
        if (!array.Read(start.data(), count.data(), nullptr, stride.data(), pixelsOf(plane.type), lines))
            return reportFailure(E_FAIL, file->Name(), errors.Reason());
        if (buffer) spread(lines);
    }
    // Lines are exchanged from the outside inwards. With an odd number, the middle one stays.
    if (variable.isBottomUp)
        for (int32_t top = 0, bottom = window.height - 1; top < bottom; ++top, --bottom) {
            uint8_t* const first = corner + size_t(top) * line;
            std::swap_ranges(first, first + size_t(window.width) * pixel, corner + size_t(bottom) * line);
        }
    if (noData.IsEmpty() && !variable.noData.IsEmpty())  // the dataset masks a value that all variables share
        Mask(plane.mask, plane.data, plane.type, variable.noData, int32_t(plane.count()));
    for (const double other : variable.otherNoData) Mask(plane.mask, plane.data, plane.type, Variant(other), int32_t(plane.count()));
    // Without limits, no pixel can be outside, which saves the pass over the plane.
    if (std::isinf(variable.validMinimum) && std::isinf(variable.validMaximum)) return S_OK;
    visitElementType(plane.type, [&](auto element) {
        maskOutside(plane.as<decltype(element)>(), plane.mask, plane.count(), variable.validMinimum, variable.validMaximum);
    });
    return S_OK;
}

SliceStore::ReadAhead::~ReadAhead() {
    // Counting and clearing share one lock with findBox, so that no box is put in after the last
    // reader has gone.
    const std::lock_guard guard(store->boxesMutex);
    if (--store->readAheads == 0) store->boxes.clear();
}

// The pixels of this slice and of those that follow in the same storage block. Null if none follows, or if they cannot be read.
std::shared_ptr<const SliceStore::Box> SliceStore::findBox(GDALMDArray& array, const Variable& variable, const std::vector<GUInt64>& start,
                                                           const std::vector<size_t>& count, rstPixelType type) {
    // A box fits only if its window and pixel type are the same. In the other dimensions, it is
    // enough that the slice lies within its range.
    const auto holds = [&](const std::shared_ptr<const Box>& box) {
        if (box->path != variable.path || box->type != type || box->count[variable.x] != count[variable.x]
            || box->count[variable.y] != count[variable.y] || box->start[variable.x] != start[variable.x]
            || box->start[variable.y] != start[variable.y])
            return false;
        return std::ranges::all_of(variable.dimensions, [&](const Dimension& dimension) {
            const size_t i = dimension.index;
            return start[i] >= box->start[i] && start[i] < box->start[i] + box->count[i];
        });
    };
    {
        // The lock is not held while reading, so other threads can use the boxes meanwhile. A box
        // that is handed out lives on through its pointer, even if it is dropped from the list.
        const std::lock_guard guard(boxesMutex);
        if (const auto found = std::ranges::find_if(boxes, holds); found != boxes.end()) return *found;
    }
    const auto box = std::make_shared<Box>(Box{variable.path, type, start, count, std::vector<GPtrDiff_t>(start.size()), {}});
    box->stride[variable.x] = 1;
    box->stride[variable.y] = GPtrDiff_t(count[variable.x]);
    const size_t pixel = size_t(bytesPerPixel(type)), plane = count[variable.x] * count[variable.y];
    size_t pixels = plane;
    const std::vector<GUInt64> block = array.GetBlockSize();
    for (const Dimension& dimension : variable.dimensions | std::views::reverse) {
        // The slices from here to the end of the storage block: with blocks of 10 and a start of
        // 23, 7 are left. A block size of 0, which means unknown, counts as 1 and avoids a
        // division by zero.
        const size_t i = dimension.index, perBlock = std::max<size_t>(1, size_t(block[i])), rest = perBlock - size_t(start[i]) % perBlock;
        box->stride[i] = GPtrDiff_t(pixels);
        // The box also ends with the dimension and at the limit in bytes. If 7 slices are left in
        // the block but the dimension has 25 values, a start of 23 allows 2. At least 1 remains,
        // even if a single plane exceeds the limit.
        box->count[i] = std::clamp<size_t>(maxWindowBytes / pixel / pixels, 1, std::min(rest, dimension.values.size() - size_t(start[i])));
        pixels *= box->count[i];
    }
    // There is nothing to read ahead, and readPlane reads the slice directly into its target.
    if (pixels == plane) return nullptr;
    {
        const std::lock_guard guard(boxesMutex);
        // The sum starts with the new box, and the list has the newest first. Once the limit is
        // passed, that box and those behind it are dropped, before memory for the new one is
        // allocated.
        size_t bytes = pixels * pixel;
        std::erase_if(boxes, [&](const std::shared_ptr<const Box>& other) { return (bytes += other->pixels.size()) > maxCachedBytes; });
    }
    box->pixels.resize(pixels * pixel);
    // A failure is not reported here: readPlane then reads its slice alone, and reports the error
    // if that fails as well.
    if (!array.Read(start.data(), box->count.data(), nullptr, box->stride.data(), pixelsOf(type), box->pixels.data())) return nullptr;
    const std::lock_guard guard(boxesMutex);
    if (readAheads) boxes.push_front(box);  // the last ReadAhead may have ended meanwhile
    return box;
}

// Slices are read-only, whatever the rights to the file are.
HRESULT SliceStore::Write(const PixelWindow&, std::span<const BandPlane>, int32_t, int32_t) { return STG_E_ACCESSDENIED; }
// There are no pyramid levels, so it is always the full resolution.
int32_t SliceStore::FindLevel(int32_t) const { return 0; }

// The name must match exactly. The pointer leads into the list of variables and is valid as long
// as this isn't changed.
const SliceStore::Variable* SliceStore::FindVariable(const BString& name) const {
    const auto found = std::ranges::find(variables, name, &Variable::name);
    return found == variables.end() ? nullptr : &*found;
}

// Tells how many consecutive slices it pays to read together because they share storage blocks. It
// returns 1 if the array can't be opened or has changed its number of dimensions.
size_t SliceStore::SlicesTogether(const Variable& variable) const {
    auto visitor = file->Visit();
    visitor.Keep();
    const GDALMDArray* const array = visitor.Dataset() ? visitor.Array(variable.path) : nullptr;
    if (!array || array->GetDimensionCount() != variable.dimensions.size() + 2) return 1;
    const std::vector<GUInt64> block = array->GetBlockSize();
    size_t inner = 1, result = 1;
    for (const Dimension& dimension : variable.dimensions | std::views::reverse) {
        // The outermost dimension with a block larger than 1 decides, and those inside it count in
        // full. With 30 times in blocks of 10 and 4 depths in blocks of 1, the result is 4 * 10 =
        // 40.
        if (block[dimension.index] > 1) result = inner * std::min(size_t(block[dimension.index]), dimension.values.size());
        inner *= dimension.values.size();
    }
    return result;
}

// Returns the number of the first slice that fits the definition, or -1 if there is none.
// Variables are tried in their order, and a dimension that nothing selects takes its first value.
int32_t SliceStore::FindSlice(IMultidimensionalDefinition* definition) const {
    if (variables.size() == 1 && variables[0].dimensions.empty()) return 0;  // a map without dates matches any date
    std::vector<Selection> selections;
    if (FAILED(readSelections(definition, selections))) return -1;
    const bool namesVariables = std::any_of(selections.begin(), selections.end(),
                                            [](const Selection& each) { return !meansAll(each.variable); });
    const auto isNamed = [&](const Selection& each, const Variable& variable) {  // files may hold both "T" and "t"
        const auto isExact = [&](const Variable& other) { return each.variable == other.name; };
        // The looser comparison of hasVariable counts only if no variable has exactly this name.
        // Otherwise, asking for "t" could yield "T".
        return isExact(variable) || (each.hasVariable(variable.name) && std::ranges::none_of(variables, isExact));
    };
    const auto isKnown = [&](const Selection& each) {
        return std::ranges::any_of(variables, [&](const Variable& variable) {
            return std::ranges::any_of(variable.dimensions, [&](const Dimension& dimension) { return each.hasDimension(dimension.name); });
        });
    };
    for (const Variable& variable : variables) {
        // Once a selection names a variable, those that aren't named are passed over, even if
        // another selection would apply to all.
        if (namesVariables && std::none_of(selections.begin(), selections.end(), [&](const Selection& each) {
                return !meansAll(each.variable) && isNamed(each, variable);
            }))
            continue;
        int64_t slice = 0;
        bool isOpen = false;
        for (const Dimension& dimension : variable.dimensions) {
            std::vector<const Selection*> filters;
            for (const Selection& each : selections)
                if (each.hasVariable(variable.name) && each.hasDimension(dimension.name) && !each.ranges.empty()) filters.push_back(&each);
            isOpen |= filters.empty();
            auto first = dimension.values.begin();
            // In rising values, nothing below the smallest lower bound can match, so the search
            // starts there. The filters are still checked from that point on.
            if (dimension.isRising && !filters.empty())
                first = std::ranges::lower_bound(dimension.values, std::ranges::min(filters, {}, &Selection::lowerBound)->lowerBound());
            const auto value = filters.empty() ? first : std::find_if(first, dimension.values.end(), [&](double point) {
                return std::any_of(filters.begin(), filters.end(), [&](const Selection* each) { return each->score({point, point}) > 0; });
            });
            if (value == dimension.values.end()) {
                // This variable has no matching slice, but one that follows may have.
                slice = -1;
                break;
            }
            // The reverse of the division in readPlane: with 4 depths, time 4 and depth 1 give 4 *
            // 4 + 1 = 17.
            slice = slice * int64_t(dimension.values.size()) + (value - dimension.values.begin());
        }
        // If a dimension was left open, the selections are checked for names that no variable has.
        // Otherwise a misspelt dimension would quietly yield the first slice.
        if (slice >= 0) return isOpen && areMisnamed(selections, isKnown) ? -1 : int32_t(variable.firstSlice + slice);
    }
    return -1;
}

// Describes the variables and their dimensions for callers. The result is handed over only when it
// is complete, so a failure leaves the argument as it was.
HRESULT SliceStore::MakeInfo(ComPtr<IMultidimensionalInfo>& info) const {
    ComPtr<IMultidimensionalInfo> newInfo;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalInfo, newInfo));
    for (const Variable& variable : variables) {
        // The caller gets a clone, so changes to it don't reach the store.
        RETURN_IF_FAILED(newInfo->AddVariable(variable.name, cloneOf(variable.properties).get()));
        for (const Dimension& dimension : variable.dimensions) {
            ComPtr<IPropertySet> properties;
            ComPtr<IDoubleArray> values;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
            // The positions are single points, which is why SetDimensionValues below gets no
            // second list.
            properties->SetProperty(L"HasRanges"_bstr, Variant(false));
            properties->SetProperty(L"FieldType"_bstr, Variant(int32_t(dimension.isTime ? norvFieldDate : norvFieldDouble)));
            RETURN_IF_FAILED(newInfo->AddVariableDimension(dimension.name, variable.name, properties.get()));
            // These are the values after conversion and shifting, the same ones that FindSlice
            // compares with.
            RETURN_IF_FAILED(makeList(dimension.values, values));
            RETURN_IF_FAILED(newInfo->SetDimensionValues(dimension.name, variable.name, values.get(), nullptr));
        }
    }
    ComPtr<IPropertySet> globalProperties;
    RETURN_IF_FAILED(newInfo->get_GlobalProperties(&globalProperties));
    if (globalProperties) globalProperties->SetProperty(L"RasterType"_bstr, Variant(formatOfDriver(format.c_str())));
    info = std::move(newInfo);
    return S_OK;
}

}
