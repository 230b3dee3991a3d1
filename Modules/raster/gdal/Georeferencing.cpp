/*
 * Turns the place of a raster on the ground into a transform object and a native extent, and
 * writes both back in a form that GDAL keeps. Reading tries the stored XML first, then the
 * geotransform, control points and rational polynomials, and ends with an identity. Writing
 * settles the spatial reference first, clears what an earlier transform left behind, then stores
 * the nearest GDAL equivalent and, where that is not enough, the XML. Both directions share one
 * image space, whose origin is the centre of the first pixel and whose y axis points up. Spatial
 * references pass between the two libraries as WKT, and two caches behind mutexes spare repeated
 * conversions and tests.
 */
#include "Modules/raster/gdal/Georeferencing.h"
#include <algorithm>
#include <bitset>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <vector>
#include <gdal_mdreader.h>
#include <gdal_pam.h>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "Modules/raster/gdal/GdalVersions.h"
#include "Modules/raster/gdal/ImageTags.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "analysis/Svd.h"
#include "objects/property/fields.h"
#include "util/util.h"

inline namespace tessarin {

namespace {

constexpr const char* xformDomain = "xml:XFORM";
constexpr const char* nativeItem = "NativeExtent";  // stored with a transform: xmin ymin xmax ymax
// GDAL's placeholder for a missing geotransform. Reading treats a dataset that reports it as
// having none, so writing it amounts to removing one.
constexpr double noGeoTransform[6]{0, 1, 0, 0, 0, 1};

// The product of the sizes must equal the number of values, as all of them are copied into the
// array. The first size is the dimension that varies fastest: {3, 2} holds three terms for x,
// followed by three for y.
Variant numbers(const std::vector<double>& values, std::initializer_list<uint32_t> sizes) {
    std::vector<SAFEARRAYBOUND> bounds;
    for (const uint32_t size : sizes) bounds.push_back({size, 0});
    Variant result;
    result.parray = SafeArrayCreate(VT_R8, uint32_t(bounds.size()), bounds.data());
    if (!result.parray) throw std::bad_alloc();
    result.vt = VT_ARRAY | VT_R8;
    void* data = nullptr;
    SafeArrayAccessData(result.parray, &data);
    std::memcpy(data, values.data(), values.size() * sizeof(double));
    return result;
}

// Image space: the pixel in column c of row r has its centre at (c, -r).
WKSEnvelope pixelGrid(GDALDataset& dataset) {
    // The outer edges of the pixels, half a pixel beyond the centres: 100 columns by 50 rows give
    // xmin -0.5, ymin -49.5, xmax 99.5, ymax 0.5.
    return {-0.5, 0.5 - dataset.GetRasterYSize(), dataset.GetRasterXSize() - 0.5, 0.5};
}

// Builds a first-order polynomial from image space to the map, and wraps it in a transformation
// holder, which affineOf unwraps again. xform is assigned last, so a failed creation leaves it as
// it was.
HRESULT affine(const double* geo, ComPtr<IGeodataXform>& xform) {
    ComPtr<IPolynomialXform> polynomial;
    ComPtr<ITransformationXform> holder;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, polynomial));
    // A geotransform counts from the corner of the first pixel and downwards, image space from its
    // centre and upwards. Hence half a cell is added to the constants and the row terms change
    // sign: {100, 0, 2, 200, 2, 0} becomes 101, 0, -2 for x and 201, 2, 0 for y.
    RETURN_IF_FAILED(polynomial->DefineFromCoefficients(numbers({geo[0] + (geo[1] + geo[2]) / 2, geo[1], -geo[2],
                                                                 geo[3] + (geo[4] + geo[5]) / 2, geo[4], -geo[5]},
                                                                {3, 2}),
                                                        Variant(), 1));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_TransformationXform, holder));
    RETURN_IF_FAILED(holder->putref_Transformation(query<ITransformation>(polynomial).get()));
    xform = query<IGeodataXform>(holder);
    return S_OK;
}

// Longitudes jump where one full turn ends and the next begins, but an image across that meridian is contiguous. The points of a world map
// may also be near both of its edges only, but it covers more latitudes than an image.
void joinLongitudes(std::vector<WKSPoint>& ground, ISpatialReference* reference) {
    // Without a geographic horizon, as when the reference is not in longitudes and latitudes, the
    // points stay as they are.
    WKSEnvelope world;
    const auto horizon = query<IGeographicHorizon>(reference);
    if (!horizon || FAILED(horizon->QueryHorizon(&world))) return;
    const double fullCircle = world.xmax - world.xmin;
    // The points must not be empty here, because minmax needs at least one. The caller asks for
    // three.
    const auto [south, north] = std::ranges::minmax(ground, {}, &WKSPoint::y);
    // Only finite longitudes are sorted, since a NaN has no place in the order and would make the
    // sort undefined.
    std::vector<double> longitudes;
    for (const WKSPoint& point : ground)
        if (std::isfinite(point.x)) longitudes.push_back(point.x);
    std::ranges::sort(longitudes);
    // Longitudes 178, 179, -179 and -178 are sorted as -179, -178, 178, 179. The gap of 356 is
    // more than 180 and less than 360, so leap points to -178, and the two points up to there
    // become 181 and 182. A gap of a full turn or more does not count.
    const auto leap = std::ranges::adjacent_find(longitudes, [&](double west, double east) {
        return east - west > fullCircle / 2 && east - west < fullCircle;
    });
    // In degrees, the points must span less than 90 from south to north to be joined.
    if (leap == longitudes.end() || north.y - south.y >= fullCircle / 4) return;
    for (WKSPoint& point : ground)
        if (point.x <= *leap) point.x += fullCircle;
}

// Whether each of 5 by 5 fields of the image contains a point. Otherwise a third-order polynomial diverges between them.
bool areSpreadOut(const std::vector<WKSPoint>& image, const WKSEnvelope& grid) {
    constexpr int fields = 5;
    std::bitset<fields * fields> filled;
    for (const WKSPoint& point : image) {
        // Both positions run from 0 to 1, the row from the top edge down. A point on the right or
        // lower edge has exactly 1, which would fall into field 5, so the index is limited to 4.
        const double column = (point.x - grid.xmin) / (grid.xmax - grid.xmin), row = (grid.ymax - point.y) / (grid.ymax - grid.ymin);
        // Points outside the image do not fill a field, nor do NaN coordinates, for which each
        // comparison is false. A third order thus needs at least 25 points inside the image.
        if (column >= 0 && column <= 1 && row >= 0 && row <= 1)
            filled.set(size_t(std::min(int(row * fields), fields - 1) * fields + std::min(int(column * fields), fields - 1)));
    }
    return filled.all();
}

// Whether the points determine all six terms of a second-order polynomial. Those at the corners and in the centre of two sides are on two
// lines, which leaves one term undetermined. The bound is the same for any number of points: a hundred along a valley do determine its
// curvature.
bool determineQuadratic(const std::vector<WKSPoint>& image, const WKSEnvelope& grid) {
    SvdMatrix terms(int32_t(image.size()), 6), left, right;
    std::vector<double> singularValues;
    for (int32_t row = 0; const WKSPoint& point : image) {
        // Scaled to run from -1 to 1 across the image, so that the bound below does not depend on
        // its size in pixels. If all points are on the left and right edges, x * x is 1 for each,
        // the same as the constant term, and a singular value drops to zero.
        const double x = (2 * point.x - grid.xmin - grid.xmax) / (grid.xmax - grid.xmin),
                     y = (2 * point.y - grid.ymin - grid.ymax) / (grid.ymax - grid.ymin);
        terms.SetRow(row++, {1, x, y, x * x, x * y, y * y});
    }
    return Svd().Decompose(terms, left, singularValues, right, true) && singularValues.back() > 0.1;
}

// Fits a polynomial to the control points, from image space to the map. Needs at least one point,
// because the first serves as a test. xform is assigned only after all steps succeeded, so the
// caller can go on to the rational polynomials after a failure.
HRESULT controlPoints(GDALDataset& dataset, ISpatialReference* reference, ComPtr<IGeodataXform>& xform) {
    ComPtr<IPointCollection> source, target;
    ComPtr<IPolynomialXform> polynomial;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Multipoint, source));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Multipoint, target));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, polynomial));
    const int count = dataset.GetGCPCount();
    std::vector<WKSPoint> image, ground;
    for (const GDAL_GCP& point : std::span(dataset.GetGCPs(), size_t(count))) {
        image.push_back({point.dfGCPPixel - 0.5, 0.5 - point.dfGCPLine});
        ground.push_back({point.dfGCPX, point.dfGCPY});
    }
    // Must come before the points are handed over, or the polynomial would be fitted to a jump of
    // a full turn.
    joinLongitudes(ground, reference);
    RETURN_IF_FAILED(source->SetPoints(count, image.data()));
    RETURN_IF_FAILED(target->SetPoints(count, ground.data()));
    if (const auto shape = query<IGeometry>(target)) shape->putref_SpatialReference(reference);
    const WKSEnvelope grid = pixelGrid(dataset);
    // The highest order that the distribution of the points supports, since a polynomial of too
    // high an order swings widely where no point holds it.
    const int32_t order = areSpreadOut(image, grid) ? 3 : determineQuadratic(image, grid) ? 2 : 1;
    RETURN_IF_FAILED(polynomial->DefineFromControlPoints(source.get(), target.get(), order));
    RETURN_IF_FAILED(polynomial->PassThroughControlPoints());
    WKSPoint testPoint = image[0];  // forward and back: fails if all points coincide or lie on a line
    RETURN_IF_FAILED(polynomial->Transform(norvTransformForward, 1, &testPoint));
    RETURN_IF_FAILED(polynomial->Transform(norvTransformReverse, 1, &testPoint));
    xform = ComPtr<IGeodataXform>(polynomial);
    return S_OK;
}

// Returns S_FALSE if the dataset has no usable coefficients. xform is already set when the final
// test runs, so a caller must replace it unless the result is S_OK.
HRESULT rationalPolynomials(GDALDataset& dataset, ComPtr<IGeodataXform>& xform) {
    GDALRPCInfoV2 info;
    if (!GDALExtractRPCInfoV2(dataset.GetMetadata("RPC"), &info)) return S_FALSE;
    std::vector<double> values{info.dfLINE_OFF, info.dfSAMP_OFF, info.dfLAT_OFF, info.dfLONG_OFF, info.dfHEIGHT_OFF,
                               info.dfLINE_SCALE, info.dfSAMP_SCALE, info.dfLAT_SCALE, info.dfLONG_SCALE, info.dfHEIGHT_SCALE};
    // Ten offsets and scales and four groups of twenty terms make the 90 numbers of the model.
    // putRationalPolynomials relies on the same order.
    for (const double* terms : {info.adfLINE_NUM_COEFF, info.adfLINE_DEN_COEFF, info.adfSAMP_NUM_COEFF, info.adfSAMP_DEN_COEFF})
        values.insert(values.end(), terms, terms + 20);
    ComPtr<IRPCXform> model;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RPCXform, model));
    RETURN_IF_FAILED(model->put_Coefficients(numbers(values, {90})));
    xform = query<IGeodataXform>(model);
    // The line is negated because y points up in image space.
    WKSPoint centre{info.dfSAMP_OFF, -info.dfLINE_OFF};  // fails if the polynomials are empty
    return xform->Transform(norvTransformForward, 1, &centre);
}

// The position of pixels in the input coordinates of a transform.
struct PixelPositions {
    const WKSEnvelope native;
    // The size of a pixel in native units: an extent from 100 to 300 over 100 columns gives a
    // width of 2. For the extent of pixelGrid both are 1.
    const double cellWidth, cellHeight;

    PixelPositions(GDALDataset& dataset, const WKSEnvelope& native)
        : native(native),
          cellWidth((native.xmax - native.xmin) / dataset.GetRasterXSize()),
          cellHeight((native.ymax - native.ymin) / dataset.GetRasterYSize()) {}

    // An extent equal to the pixel grid says nothing about the ground and yields the placeholder,
    // which reading takes for no geotransform. The comparison is exact, as the extent comes back
    // unchanged from reading. Any other extent becomes a north-up geotransform from its upper left
    // corner.
    void plainGeoTransform(GDALDataset& dataset, double* geo) const {
        const WKSEnvelope grid = pixelGrid(dataset);
        const bool isPlain = native.xmin == grid.xmin && native.ymin == grid.ymin && native.xmax == grid.xmax && native.ymax == grid.ymax;
        const double nativeGeo[6] = {native.xmin, cellWidth, 0, native.ymax, 0, -cellHeight};
        std::copy_n(isPlain ? noGeoTransform : nativeGeo, 6, geo);
    }
};

// A transform of first order without control points is a geotransform, which every program reads.
bool affineOf(IGeodataXform* xform, const PixelPositions& positions, double* geo) {
    // The polynomial may be the transform itself or sit inside a transformation holder, as
    // affine() builds it.
    ComPtr<ITransformation> inner;
    if (const auto holder = query<ITransformationXform>(xform)) holder->get_Transformation(&inner);
    const auto polynomial = inner ? query<IPolynomialXform>(inner) : query<IPolynomialXform>(xform);
    int32_t order = 0;
    Variant coefficients;
    // A polynomial with control points is refused even at first order, because putControlPoints
    // can then store the points themselves.
    if (!polynomial || polynomial->get_Order(&order) != S_OK || order != 1 || polynomial->get_ControlPoints(nullptr, nullptr) == S_OK
        || polynomial->get_Coefficients(norvTransformForward, coefficients.Out()) != S_OK)
        return false;
    void* data = nullptr;
    if (SafeArrayAccessData(coefficients.Array(), &data) < 0) return false;
    const double* const terms = static_cast<const double*>(data);
    for (int axis = 0; axis < 2; ++axis) {
        const double* const axisTerms = terms + 3 * axis;
        // Replaces the native coordinates by xmin + cellWidth * column and ymax - cellHeight *
        // row. This undoes affine(): terms 101, 0, -2 with xmin -0.5, ymax 0.5 and cells of 1 give
        // 101 - 2 * 0.5 = 100, then 0 and 2.
        geo[3 * axis] = axisTerms[0] + axisTerms[1] * positions.native.xmin + axisTerms[2] * positions.native.ymax;
        geo[3 * axis + 1] = axisTerms[1] * positions.cellWidth;
        geo[3 * axis + 2] = -axisTerms[2] * positions.cellHeight;
    }
    SafeArrayUnaccessData(coefficients.Array());
    return true;
}

// Returns false if the transform has no control points or the dataset does not take them. The
// caller then writes a geotransform instead.
bool putControlPoints(GDALDataset& dataset, IGeodataXform* xform, const PixelPositions& positions, const OGRSpatialReference* reference) {
    ComPtr<IPointCollection> source, target;
    if (const auto polynomial = query<IPolynomialXform>(xform)) polynomial->get_ControlPoints(&source, &target);
    else if (const auto projective = query<IProjectiveXform>(xform)) projective->get_ControlPoints(&source, &target);
    int32_t count = 0;
    if (!source || !target || FAILED(source->get_PointCount(&count)) || count < 1) return false;
    std::vector<GDAL_GCP> points(size_t(count), GDAL_GCP{});
    // Gives each point its own empty id and info strings, which GDALDeinitGCPs frees below. No
    // return may come between the two.
    GDALInitGCPs(count, points.data());
    for (int32_t i = 0; i < count; ++i) {
        WKSPoint from{}, to{};
        source->QueryPoints(i, 1, &from);
        target->QueryPoints(i, 1, &to);
        // The inverse of the shift in controlPoints: an x of 0 with xmin -0.5 and cells of 1 gives
        // pixel 0.5.
        points[size_t(i)].dfGCPPixel = (from.x - positions.native.xmin) / positions.cellWidth;
        points[size_t(i)].dfGCPLine = (positions.native.ymax - from.y) / positions.cellHeight;
        points[size_t(i)].dfGCPX = to.x;
        points[size_t(i)].dfGCPY = to.y;
    }
    const QuietGdal quiet;  // a format without control points keeps the transform all the same
    const bool isStored = dataset.SetGCPs(count, points.data(), reference) == CE_None;
    GDALDeinitGCPs(count, points.data());
    return isStored;
}

bool putRationalPolynomials(GDALDataset& dataset, IGeodataXform* xform, const PixelPositions& positions) {
    // In the order of the 90 coefficients: ten single numbers, then four groups of twenty.
    static constexpr const char* names[] = {"LINE_OFF",       "SAMP_OFF",       "LAT_OFF",        "LONG_OFF",   "HEIGHT_OFF",
                                            "LINE_SCALE",     "SAMP_SCALE",     "LAT_SCALE",      "LONG_SCALE", "HEIGHT_SCALE",
                                            "LINE_NUM_COEFF", "LINE_DEN_COEFF", "SAMP_NUM_COEFF", "SAMP_DEN_COEFF"};
    const auto model = query<IRPCXform>(xform);
    Variant coefficients;
    std::vector<double> values;
    if (!model || model->get_Coefficients(coefficients.Out()) != S_OK || !numbersOf(coefficients, values)) return false;
    // The model counts lines downwards, so its y is the negative of the line, and ymax is added
    // rather than subtracted. For the extent of pixelGrid the result is the unchanged offset: (L +
    // 0.5) / 1 - 0.5 = L.
    values[0] = (values[0] + positions.native.ymax) / positions.cellHeight - 0.5;  // from the centre of the first pixel
    values[1] = (values[1] - positions.native.xmin) / positions.cellWidth - 0.5;
    // Scales are lengths, not positions, so they are divided by the cell size but not shifted.
    values[5] /= positions.cellHeight;
    values[6] /= positions.cellWidth;
    std::string texts[std::size(names)];
    // Numbers 0 to 9 have a text each, 10 to 29 are joined with spaces in texts[10], 30 to 49 in
    // texts[11], and so on. More than 90 values would run past the end of the array.
    for (size_t i = 0; i < values.size(); ++i) texts[i < 10 ? i : 10 + (i - 10) / 20] += CPLSPrintf(i < 10 ? "%.15g" : "%.15g ", values[i]);
    CPLStringList items;
    for (size_t i = 0; i < std::size(names); ++i) items.SetNameValue(names[i], texts[i].c_str());
    return dataset.SetMetadata(items.List(), MD_DOMAIN_RPC) == CE_None;
}

// Returns S_FALSE if nothing is stored, which differs from a failure to read what is there. An XML
// domain holds its whole document in the first string of the list.
HRESULT storedXform(GDALDataset& dataset, ComPtr<IGeodataXform>& xform) {
    const CSLConstList items = dataset.GetMetadata(xformDomain);
    if (!items || !*items || !**items) return S_FALSE;
    ComPtr<IMemoryBlobStream> stream;
    const std::string text = *items;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream));
    RETURN_IF_FAILED(stream->ImportMemory(text.data(), int32_t(text.size())));
    return DeserializeXform(stream.get(), &xform);
}

// Polynomials in files next to a TIFF: GDAL would delete these together with those inside, though other images may use them. It reads them
// first, anyway.
bool hasRpcFile(GDALDataset& dataset) {
    const std::string file = dataset.GetDescription(), stem = file.substr(0, file.rfind('.'));
    return isOfDriver(dataset, "GTiff") && (RasterFiles::Exists(stem + ".RPB") || RasterFiles::Exists(stem + "_RPC.TXT"));
}

}

// EQUAL ignores case but compares the whole text, so "Degrees_North" matches and plain "degrees"
// does not.
bool isLatitudeUnit(const char* unit) {
    const char* const units[] = {"degrees_north", "degree_north", "degrees_N", "degree_N", "degreesN", "degreeN"};
    return std::ranges::any_of(units, [&](const char* name) { return EQUAL(unit, name); });
}

bool isLongitudeUnit(const char* unit) {
    const char* const units[] = {"degrees_east", "degree_east", "degrees_E", "degree_E", "degreesE", "degreeE"};
    return std::ranges::any_of(units, [&](const char* name) { return EQUAL(unit, name); });
}

// Export errors and WKT that the factory rejects both end in an unknown coordinate system, so
// callers test for IUnknownSpatialReference rather than for null.
ComPtr<ISpatialReference> referenceOf(const OGRSpatialReference* reference) {
    ComPtr<ISpatialReference> result;
    ComPtr<ISpatialReferenceFactory2> factory;
    char* text = nullptr;
    const char* const options[] = {"FORMAT=WKT2_2019", nullptr};
    if (reference && reference->exportToWkt(&text, options) == OGRERR_NONE
        && SUCCEEDED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory)))
        factory->CreateFromText(BString(String(text)), &result);
    // Also needed if the export or the factory failed. CPLFree accepts null.
    CPLFree(text);
    if (!result) HxCreateInstance(CLSID_UnknownCoordinateSystem, result);
    return result;
}

std::string textOf(ISpatialReference* reference) {
    BString text;
    int32_t bytes = 0;
    const auto exporter = query<ISpatialReferenceExport>(reference);
    if (!exporter || query<IUnknownSpatialReference>(reference)) return {};
    exporter->Export(&text, &bytes);
    return String(text).ToUtf8();
}

// Whether a file of this driver has the same reference when it is opened again, tested with a tiny one in memory.
static bool preservesReference(const std::string& driver, const std::string& text) {
    // Failures are expected from drivers that cannot store this reference, and they count as an
    // answer.
    const QuietGdal quiet;
    // The address of a local variable differs between calls that run at the same time, so threads
    // do not share a folder.
    const std::string folder = CPLSPrintf("/vsimem/%p/", &quiet), name = folder + "a";
    const char* const drivers[] = {driver.c_str(), nullptr};
    OGRSpatialReference reference;
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    reference.importFromWkt(text.c_str());
    GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName(driver.c_str())->Create(name.c_str(), 1, 1, 1, GDT_Byte, nullptr));
    if (file) file->SetSpatialRef(&reference);
    // Closing the file writes it out. Without this the next line would open an unfinished one.
    file.reset();
    file.reset(GDALDataset::Open(name.c_str(), GDAL_OF_RASTER, drivers));
    // If the file could not be created or opened, this is an unknown reference, which differs from
    // a known one, so the reference counts as changed.
    const auto stored = referenceOf(file ? file->GetSpatialRef() : nullptr);
    VARIANT_BOOL isSame = VARIANT_FALSE;
    // Both sides went through referenceOf, so whatever that conversion alters is the same in both
    // and only the driver's own changes show.
    query<IClone>(stored)->IsEqual(query<IClone>(referenceOf(&reference)).get(), &isSame);
    file.reset();
    VSIRmdirRecursive(folder.c_str());
    return isSame;
}

bool changesReference(const std::string& driver, const std::string& text) {
    if (text.empty() || !traitsOf(driver).changesReferences) return false;
    // Neither object is ever destroyed, so a thread that still runs at exit can use them.
    static std::mutex& mutex = *new std::mutex;
    static auto& results = *new std::map<std::string, bool>;  // the test takes as long as saving a small file
    const std::string key = driver + text;
    {
        std::lock_guard guard(mutex);
        if (const auto found = results.find(key); found != results.end()) return found->second;
    }
    // The lock is not held during the test, so others need not wait for it. Two threads may test
    // the same pair, and then store the same answer.
    const bool isChanged = !preservesReference(driver, text);
    std::lock_guard guard(mutex);
    if (results.size() > 1000) results.clear();
    return results[key] = isChanged;
}

namespace {

// Climate data often has no spatial reference, and specifies only that its rows are in degrees north.
bool isInDegrees(GDALDataset& dataset) {
    double geo[6];
    if (dataset.GetSpatialRef() || dataset.GetGeoTransform(geo) != CE_None) return false;
    // If rows have their centres on the poles, the top edge lies half a cell beyond: with cells of
    // one degree, 90.5 passes, as the limit is 91.
    if (std::fabs(geo[3]) > 90 + std::fabs(geo[5])) return false;  // the unit is that of the columns, or the image has new georeferencing
    const CSLConstList items = dataset.GetMetadata();
    return std::any_of(items, items + CSLCount(items), [](const char* item) {
        // Matches an item such as "lat#units=degrees_north", whatever the name of the variable.
        // The rest of the item must be the unit alone.
        const char* const unit = std::strstr(item, "#units=");
        return unit && isLatitudeUnit(unit + std::strlen("#units="));
    });
}

// GDAL needs a millisecond for the coordinate system of a TIFF file, twenty times what the rest of opening takes, and most files of a
// folder share one.
ComPtr<ISpatialReference> sharedReferenceOf(GDALDataset& dataset) {
    static std::mutex& mutex = *new std::mutex;
    static auto& references = *new std::map<std::string, ComPtr<ISpatialReference>>;
    const char* const path = dataset.GetDescription();
    // Limited to local files opened for reading. In update mode the reference in memory may
    // already differ from the keys in the file.
    const bool isPlain = isOfDriver(dataset, "GTiff") && path[0] == '/' && !STARTS_WITH(path, "/vsi")
                         && dataset.GetAccess() == GA_ReadOnly;
    VSIStatBufL status;  // a side-car may name another one
    const std::string keys = isPlain && VSIStatL((std::string(path) + ".aux.xml").c_str(), &status) != 0 ? readGeoKeys(path) : "";
    // No keys means no sharing: the reference is converted for this dataset alone.
    if (keys.empty()) return referenceOf(isInDegrees(dataset) ? OGRSpatialReference::GetWGS84SRS() : dataset.GetSpatialRef());
    ComPtr<ISpatialReference> sharedReference, copy;
    {
        std::lock_guard guard(mutex);
        if (const auto entry = references.find(keys); entry != references.end()) sharedReference = entry->second;
    }
    if (!sharedReference) {
        sharedReference = referenceOf(dataset.GetSpatialRef());
        // An unknown result is not stored, or one passing failure would apply to each later file
        // with the same keys.
        if (query<IUnknownSpatialReference>(sharedReference)) return sharedReference;  // perhaps memory has run out
        std::lock_guard guard(mutex);
        if (references.size() > 1000) references.clear();
        references[keys] = sharedReference;
    }
    CloneAs(sharedReference.get(), &copy);  // a caller may change its own
    return copy ? copy : referenceOf(dataset.GetSpatialRef());
}

// Georeferencing is stored where every program finds it again: in the file, or in its side-car if the file's own header has no room for it.
// A NITF header has corners in degrees and nothing else, if it was created with room for them.
GDALPamDataset* sideCarInPlaceOfHeader(GDALDataset& dataset) {
    // Null means that the dataset's own methods are to be used, as for drivers other than NITF or
    // a header whose corners are in degrees.
    const char* corners = dataset.GetMetadataItem("NITF_ICORDS");
    return isOfDriver(dataset, "NITF") && !(corners && EQUAL(corners, "G")) ? dynamic_cast<GDALPamDataset*>(&dataset) : nullptr;
}

CPLErr putSpatialReference(GDALDataset& dataset, const OGRSpatialReference* reference) {
    GDALPamDataset* const pamDataset = sideCarInPlaceOfHeader(dataset);
    // The qualified name calls the side-car's version directly. A plain call would go to the
    // driver's override and so to the header.
    return pamDataset ? pamDataset->GDALPamDataset::SetSpatialRef(reference) : dataset.SetSpatialRef(reference);
}

CPLErr putGeoTransform(GDALDataset& dataset, double* geo) {
    double oldGeo[6];
    // Reading fails if there is no geotransform. That counts as the placeholder, so writing the
    // placeholder to such a file changes nothing.
    if (dataset.GetGeoTransform(oldGeo) != CE_None) std::copy_n(noGeoTransform, 6, oldGeo);
    // Leaves the file and its side-car untouched if the numbers are already there, and reports
    // success even for a driver that could not store them.
    if (std::equal(oldGeo, oldGeo + 6, geo)) return CE_None;
    GDALPamDataset* const pamDataset = sideCarInPlaceOfHeader(dataset);
    return pamDataset ? pamDataset->GDALPamDataset::SetGeoTransform(GeoTransformBeside(geo)) : dataset.SetGeoTransform(geo);
}

// Other programs prefer a geotransform to polynomials and control points. In a TIFF, six zeros mean none.
CPLErr dropGeoTransform(GDALDataset& dataset) {
    double geo[6], zeros[6]{};
    if (dataset.GetGeoTransform(geo) != CE_None) return CE_None;
    if (isOfDriver(dataset, "GTiff")) return dataset.SetGeoTransform(zeros);
    std::copy_n(noGeoTransform, 6, geo);
    // The placeholder comes first, as the deletion below reaches only the side-car's entry. A
    // placeholder left in the file itself is read as none.
    const CPLErr result = putGeoTransform(dataset, geo);
    if (auto* const pamDataset = dynamic_cast<GDALPamDataset*>(&dataset)) pamDataset->DeleteGeoTransform();
    return result;
}

}

// The sources are tried in a fixed order, and native must match the input coordinates of whichever
// transform is chosen: the map extent for an identity over a north-up geotransform, the pixel grid
// for transforms computed from image space.
HRESULT readGeoreferencing(GDALDataset& dataset, Georeferencing& result) {
    result.native = pixelGrid(dataset);
    double geo[6];
    const bool none = dataset.GetGeoTransform(geo) != CE_None || std::ranges::equal(geo, noGeoTransform);
    const bool northUp = !none && geo[2] == 0 && geo[4] == 0 && geo[1] > 0 && geo[5] < 0;
    // The geotransform {100, 2, 0, 200, 0, -2} of an image with 100 columns and 50 rows gives xmin
    // 100, ymin 200 - 2 * 50 = 100, xmax 300, ymax 200. A rotated one leaves the pixel grid in
    // place.
    if (northUp) result.native = {geo[0], geo[3] + geo[5] * dataset.GetRasterYSize(), geo[0] + geo[1] * dataset.GetRasterXSize(), geo[3]};
    if (storedXform(dataset, result.xform) == S_OK && result.xform) {  // its input coordinates are those of the native extent
        const char* native = dataset.GetMetadataItem(nativeItem, ownDomain);
        const CPLStringList numbers(native ? CSLTokenizeString(native) : nullptr);
        // Without four numbers the extent stays that of the geotransform or the pixel grid.
        if (numbers.size() == 4) result.native = {CPLAtof(numbers[0]), CPLAtof(numbers[1]), CPLAtof(numbers[2]), CPLAtof(numbers[3])};
        return S_OK;
    }
    OGRSpatialReference itemReference;
    // An own item takes precedence over the reference in the file. One that is not valid WKT means
    // that the reference is unknown, not that the file's should be used.
    const char* text = dataset.GetMetadataItem("SpatialReference", ownDomain);
    const bool isOwn = text && itemReference.importFromWkt(text) == OGRERR_NONE;
    const auto reference = text ? referenceOf(isOwn ? &itemReference : nullptr)
                           : dataset.GetGCPCount() && none ? referenceOf(dataset.GetGCPSpatialRef())
                                                           : sharedReferenceOf(dataset);
    // Coordinates of satellite images may be pixel numbers, those of tiles in the whole scene: then the polynomials georeference the image.
    const bool countsPixels = northUp && geo[1] == 1 && geo[5] == -1 && !text && query<IUnknownSpatialReference>(reference)
                              && (dataset.GetSpatialRef() ? dataset.GetSpatialRef()->IsLocal() : std::hypot(geo[0], geo[3]) < 2);
    if (countsPixels && rationalPolynomials(dataset, result.xform) == S_OK) {
        // The polynomials take image space, but native was set from the geotransform above.
        result.native = pixelGrid(dataset);
        return S_OK;
    }
    // The order matters: control points and polynomials are reached only without a geotransform,
    // and a failed fit to control points goes on to the polynomials.
    if (northUp) RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, result.xform));
    else if (!none) RETURN_IF_FAILED(affine(geo, result.xform));
    else if (dataset.GetGCPCount() >= 3 && SUCCEEDED(controlPoints(dataset, reference.get(), result.xform))) {}
    else if (rationalPolynomials(dataset, result.xform) == S_OK) return S_OK;  // always in WGS 1984
    else {
        // Replaces whatever a failed attempt above left in the transform.
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, result.xform));
        if (dataset.GetGCPCount() && !text) return S_OK;  // pixel numbers are not degrees
    }
    return result.xform->putref_SpatialReference(reference.get());
}

// text: WKT, empty for an unknown reference. gdalRef: the same for GDAL; null if it is unknown.
static CPLErr writeReference(GDALDataset& dataset, const std::string& text, const OGRSpatialReference* gdalRef) {
    CPLErr result = CE_None;
    const bool hasItem = dataset.GetMetadataItem("SpatialReference", ownDomain), mustClear = !gdalRef && dataset.GetSpatialRef();
    // A function rather than a value, because changesReference may have to write a test file. It
    // runs only if the conditions before it leave the question open.
    const auto needsItem = [&] { return mustClear || hasItem || changesReference(dataset.GetDriver()->GetDescription(), text); };
    if (dataset.GetAccess() == GA_Update && (keepsDeletions(dataset) || !needsItem())) {
        if (gdalRef || dataset.GetSpatialRef()) result = putSpatialReference(dataset, gdalRef);
        // Reading prefers the item, so an old one would hide the reference just written to the
        // file.
        if (hasItem) dataset.SetMetadataItem("SpatialReference", nullptr, ownDomain);
    } else {  // what the driver makes of it is for other programs
        const QuietGdal quiet;
        if (gdalRef || !traitsOf(dataset).cannotLoseReference) dataset.SetSpatialRef(gdalRef);
        // An unknown reference is stored explicitly, since without an item reading would fall back
        // on the one in the file.
        dataset.SetMetadataItem("SpatialReference", text.empty() ? noneItem : text.c_str(), ownDomain);
    }
    return result;
}

CPLErr writeGeoreferencing(GDALDataset& dataset, IGeodataXform* xform, const WKSEnvelope& native) {
    ComPtr<ISpatialReference> reference;
    xform->get_SpatialReference(&reference);
    const std::string text = textOf(reference.get());
    OGRSpatialReference spatial;
    spatial.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    // Null if the reference is unknown or GDAL cannot parse its WKT. In the second case the text
    // can still be kept as an item.
    const OGRSpatialReference* const gdalRef = !text.empty() && spatial.importFromWkt(text.c_str()) == OGRERR_NONE ? &spatial : nullptr;
    const CPLErr referenceStatus = writeReference(dataset, text, gdalRef);
    // Old control points go before new ones are written below, as the new transform may have none.
    if (dataset.GetGCPCount()) dataset.SetGCPs(0, nullptr, static_cast<const OGRSpatialReference*>(nullptr));
    ComPtr<IGeodataXform> oldXform;  // its polynomials would give other programs the old georeferencing
    // Polynomials are removed only if the stored transform was itself made of them. Others came
    // with the image and stay.
    if (storedXform(dataset, oldXform) == S_OK && query<IRPCXform>(oldXform) && !hasRpcFile(dataset))
        dataset.SetMetadata(nullptr, MD_DOMAIN_RPC);
    // Reading applies this item to any stored transform, so an old extent must not outlive its
    // own.
    if (dataset.GetMetadataItem(nativeItem, ownDomain)) dataset.SetMetadataItem(nativeItem, nullptr, ownDomain);
    const PixelPositions positions(dataset, native);
    double geo[6];
    const bool identity = bool(query<IIdentityXform>(xform));
    // affineOf fills geo before putGeoTransform reads it. If either fails, the plain geotransform
    // is written below.
    const bool affine = !identity && affineOf(xform, positions, geo) && putGeoTransform(dataset, geo) == CE_None;
    const bool isTold = putRationalPolynomials(dataset, xform, positions)
                        || putControlPoints(dataset, xform, positions, gdalRef);
    // Reading takes a geotransform before control points, so it must go if either of the two forms
    // was stored.
    CPLErr result = isTold ? dropGeoTransform(dataset) : CE_None;
    if (!isTold && !affine) {
        positions.plainGeoTransform(dataset, geo);
        result = putGeoTransform(dataset, geo);
    }
    // Here the geotransform alone brings the transform back, so any old XML has to be deleted: it
    // would be read first.
    const bool isKept = affine && dataset.GetAccess() == GA_Update && traitsOf(dataset).keepsRotatedGeoTransform;
    if (identity || isKept) {
        if (dataset.GetMetadata(xformDomain)) dataset.SetMetadata(nullptr, xformDomain);
        // The values of CPLErr rise with severity, so the larger one is the worse outcome of the
        // two steps.
        return std::max(result, referenceStatus);
    }
    // In these cases the file has a geotransform that no longer describes the native extent, or
    // none, so the extent is stored beside the XML. Seventeen digits restore each double exactly.
    if (affine || isTold)
        dataset.SetMetadataItem(nativeItem, CPLSPrintf("%.17g %.17g %.17g %.17g", native.xmin, native.ymin, native.xmax, native.ymax),
                                ownDomain);
    ComPtr<IMemoryBlobStream> stream;
    void* data = nullptr;
    int32_t size = 0;
    if (FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream))
        || FAILED(SerializeXform(stream.get(), L"GeodataXform", xform, 0, c_bstr_xml_ns_norv)) || FAILED(stream->GetMemory(&data, &size)))
        return CE_Failure;
    // The stream gives a length, and the copy adds the terminating zero that a GDAL string list
    // needs.
    std::string xml(static_cast<const char*>(data), size_t(size));
    char* items[] = {xml.data(), nullptr};
    return std::max(result, dataset.SetMetadata(items, xformDomain));
}

GeoTransform worldFileGeoTransform(const std::string& image, const std::string& driver) {
    GeoTransform geo{0, 1, 0, 0, 0, 1};
    if (!traitsOf(driver).putsWorldFileFirst) return geo;
    const GuardedFile guarded(image, cloud::StoreScope::Current());
    const QuietGdal quiet;
    const FailedReads failedReads;
    if (const GDALDatasetUniquePtr file(GDALDataset::Open(image.c_str(), GDAL_OF_RASTER)); file) file->GetGeoTransform(geo.data());
    // NaN marks a failed read, so it cannot be mistaken for an image without georeferencing. It
    // equals nothing, not even itself, so comparisons with it fail.
    if (failedReads) geo.fill(NAN);
    return geo;
}

// GDAL's own function for world files rounds the numbers.
static bool writeWorldFile(const std::string& image, const GeoTransform& geo) {
    const std::string extension = CPLGetExtension(image.c_str());
    if (extension.empty()) return false;
    // The first and last letters of the extension and a w: "tif" gives "tfw". The last character
    // decides the case, and a digit sorts before 'a', so "jp2" gives "J2W".
    CPLString suffix = CPLSPrintf("%c%cw", extension.front(), extension.back());
    suffix = extension.back() < 'a' ? suffix.toupper() : suffix.tolower();  // GDAL looks for no others
    // A world file lists the column terms, the row terms and then the centre of the first pixel,
    // not its corner: {100, 2, 0, 200, 0, -2} becomes 2, 0, 0, -2, 101, 199.
    const std::string name = CPLResetExtension(image.c_str(), suffix.c_str()),
                      text = CPLSPrintf("%.17g\n%.17g\n%.17g\n%.17g\n%.17g\n%.17g\n", geo[1], geo[4], geo[2], geo[5],
                                        geo[0] + (geo[1] + geo[2]) / 2, geo[3] + (geo[4] + geo[5]) / 2);
    VSIUnlink(name.c_str());  // a link there would be followed
    VSILFILE* const file = VSIFOpenL(name.c_str(), "wb");
    // The file is closed even if writing failed, and an error on closing counts too, as buffered
    // data may be written only then.
    const bool hasText = file && VSIFWriteL(text.data(), text.size(), 1, file) == 1, isWritten = file && VSIFCloseL(file) == 0 && hasText;
    // An incomplete world file would be read before all other georeferencing of the image.
    if (!isWritten) VSIUnlink(name.c_str());
    return isWritten;
}

bool preserveGeoTransform(const std::string& image, const std::string& driver, const GeoTransform& geo) {
    // Nothing is written if the image already yields these numbers, which includes an identity for
    // formats that do not put world files first. A NaN in geo comes from a failed read and gives
    // false rather than a file.
    return worldFileGeoTransform(image, driver) == geo || (!std::isnan(geo[0]) && writeWorldFile(image, geo));
}

}
