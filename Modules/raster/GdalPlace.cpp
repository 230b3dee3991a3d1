/*
 * Translates between the ways GDAL places a raster on the ground and a transformation object with
 * a native extent and a spatial reference. Reading takes the first source that works: stored XML,
 * geotransform, ground control points, rational polynomials, and at last plain pixel space.
 * Writing puts the native extent into the geotransform and anything beyond an identity
 * transformation into an XML metadata domain, which reading consults first. Two further functions
 * carry objects to and from Base64 text.
 */
#include "Modules/raster/GdalPlace.h"
#include <cmath>
#include <cstring>
#include <string>
#include <vector>
#include <gdal_mdreader.h>
#include "Modules/raster/GdalErrors.h"
#include "util/util.h"

inline namespace tessarin {

namespace {

constexpr const char* xformDomain = "xml:XFORM";

// The product of the sizes must equal the number of values, since all values are copied in one
// block: {3, 2} goes with 6 numbers, {90} with 90.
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
    // The half pixel leads from centres to outer edges: 4 columns and 3 rows give x from -0.5 to
    // 3.5 and y from -2.5 to 0.5.
    return {-0.5, 0.5 - dataset.GetRasterYSize(), dataset.GetRasterXSize() - 0.5, 0.5};
}

HRESULT affine(const double* geo, ComPtr<IGeodataXform>& xform) {
    ComPtr<IPolynomialXform> polynomial;
    ComPtr<ITransformationXform> holder;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, polynomial));
    // GDAL counts from the top left corner and downwards, image space from the first pixel's
    // centre and upwards. So half a pixel goes into the constants and the row terms change sign.
    // {100, 2, 1, 500, 1, -2} becomes 101.5, 2, -1 for x and 499.5, 1, 2 for y; column 0 of row 1,
    // at (0, -1), then lies at (102.5, 497.5).
    RETURN_IF_FAILED(polynomial->DefineFromCoefficients(numbers({geo[0] + (geo[1] + geo[2]) / 2, geo[1], -geo[2], geo[3] + (geo[4] + geo[5]) / 2, geo[4], -geo[5]}, {3, 2}), Variant(), 1));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_TransformationXform, holder));
    RETURN_IF_FAILED(holder->putref_Transformation(query<ITransformation>(polynomial).get()));
    xform = query<IGeodataXform>(holder);
    return S_OK;
}

// The caller makes sure of at least three points. The output is set only after everything has
// succeeded, so after a failure the caller can still try another source.
HRESULT controlPoints(GDALDataset& dataset, ISpatialReference* reference, ComPtr<IGeodataXform>& xform) {
    ComPtr<IPointCollection> source, target;
    ComPtr<IPolynomialXform> polynomial;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Multipoint, source));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Multipoint, target));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, polynomial));
    const int count = dataset.GetGCPCount();
    for (int i = 0; i < count; ++i) {
        const GDAL_GCP& point = dataset.GetGCPs()[i];
        RETURN_IF_FAILED(source->AddPoint(makePoint(point.dfGCPPixel - 0.5, 0.5 - point.dfGCPLine).get()));
        const auto ground = makePoint(point.dfGCPX, point.dfGCPY, reference);
        RETURN_IF_FAILED(target->AddPoint(ground.get()));
    }
    if (const auto shape = query<IGeometry>(target)) shape->putref_SpatialReference(reference);
    // A second-order polynomial has six coefficients for each axis and so needs six points; with
    // three to five, a first-order one is fitted.
    RETURN_IF_FAILED(polynomial->DefineFromControlPoints(source.get(), target.get(), count >= 6 ? 2 : 1));
    xform = ComPtr<IGeodataXform>(polynomial);
    return S_OK;
}

// S_FALSE means that the raster has no usable polynomials. It counts as success for SUCCEEDED, so
// callers must compare with S_OK.
HRESULT rationalPolynomials(GDALDataset& dataset, ComPtr<IGeodataXform>& xform) {
    GDALRPCInfoV2 info;
    if (!GDALExtractRPCInfoV2(dataset.GetMetadata("RPC"), &info)) return S_FALSE;
    std::vector<double> values{info.dfLINE_OFF, info.dfSAMP_OFF, info.dfLAT_OFF, info.dfLONG_OFF, info.dfHEIGHT_OFF,
                               info.dfLINE_SCALE, info.dfSAMP_SCALE, info.dfLAT_SCALE, info.dfLONG_SCALE, info.dfHEIGHT_SCALE};
    // Ten offsets and scales followed by four sets of 20 terms make the 90 values handed over
    // below. Their order matters: line before sample, numerator before denominator.
    for (const double* terms : {info.adfLINE_NUM_COEFF, info.adfLINE_DEN_COEFF, info.adfSAMP_NUM_COEFF, info.adfSAMP_DEN_COEFF}) values.insert(values.end(), terms, terms + 20);
    ComPtr<IRPCXform> model;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RPCXform, model));
    RETURN_IF_FAILED(model->put_Coefficients(numbers(values, {90})));
    xform = query<IGeodataXform>(model);
    return S_OK;
}

HRESULT storedXform(GDALDataset& dataset, ComPtr<IGeodataXform>& xform) {
    char** items = dataset.GetMetadata(xformDomain);
    // The whole XML is the first item of its domain; without it, S_FALSE lets the caller go on to
    // the geotransform.
    if (!items || !*items || !**items) return S_FALSE;
    ComPtr<IMemoryBlobStream> stream;
    const std::string text = *items;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream));
    RETURN_IF_FAILED(stream->ImportMemory(text.data(), int32_t(text.size())));
    return DeserializeXform(stream.get(), &xform);
}

}

// Gives an unknown coordinate system, not null, when there is no reference, when it cannot be
// exported, or when its text is not understood.
ComPtr<ISpatialReference> referenceOf(const OGRSpatialReference* reference) {
    ComPtr<ISpatialReference> result;
    ComPtr<ISpatialReferenceFactory2> factory;
    char* text = nullptr;
    const char* const options[] = {"FORMAT=WKT2_2019", nullptr};
    if (reference && reference->exportToWkt(&text, options) == OGRERR_NONE && SUCCEEDED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory)))
        factory->CreateFromText(BString(String(text)), &result);
    // Stands outside the condition because a failed export may also have allocated text; freeing
    // null does nothing.
    CPLFree(text);
    if (!result) HxCreateInstance(CLSID_UnknownCoordinateSystem, result);
    return result;
}

std::string textOf(ISpatialReference* reference) {
    BString text;
    int32_t bytes = 0;
    const auto exporting = query<ISpatialReferenceExport>(reference);
    // An unknown reference gives empty text, which writePlace takes as having none.
    if (!exporting || query<IUnknownSpatialReference>(reference)) return {};
    exporting->Export(&text, &bytes);
    return String(text).ToUtf8();
}

// The native extent is settled before any transformation is looked for, so the early returns below
// leave it valid too.
HRESULT readPlace(GDALDataset& dataset, GdalPlace& place) {
    place.native = pixelGrid(dataset);
    double geo[6];
    // GDAL's default geotransform, 0, 1, 0, 0, 0, 1, counts as no placement even when the call
    // succeeds. This leaves the way open for control points and polynomials.
    const bool none = dataset.GetGeoTransform(geo) != CE_None || (geo[0] == 0 && geo[1] == 1 && geo[2] == 0 && geo[3] == 0 && geo[4] == 0 && geo[5] == 1);
    const bool northUp = !none && geo[2] == 0 && geo[4] == 0 && geo[1] > 0 && geo[5] < 0;
    // Only an unrotated, north-up raster has its native extent on the map. {100, 10, 0, 500, 0,
    // -10} with 4 columns and 3 rows gives x from 100 to 140 and y from 470 to 500. Other rasters
    // keep the pixel grid, and the transformation does the rest.
    if (northUp) place.native = {geo[0], geo[3] + geo[5] * dataset.GetRasterYSize(), geo[0] + geo[1] * dataset.GetRasterXSize(), geo[3]};
    if (storedXform(dataset, place.xform) == S_OK && place.xform) return S_OK;  // begins where the native extent lies
    OGRSpatialReference own;
    const char* text = dataset.GetMetadataItem("SpatialReference", ownDomain);
    const bool isOwn = text && own.importFromWkt(text) == OGRERR_NONE;
    // The raster's own item outranks what the driver reports. If it is there but cannot be
    // imported, the result is an unknown reference, not the driver's. The control points'
    // reference is used only when no geotransform competes with them.
    const auto reference = text ? referenceOf(isOwn ? &own : nullptr) : referenceOf(dataset.GetGCPCount() && none ? dataset.GetGCPSpatialRef() : dataset.GetSpatialRef());
    if (northUp) RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, place.xform));
    else if (!none) RETURN_IF_FAILED(affine(geo, place.xform));
    else if (dataset.GetGCPCount() >= 3 && SUCCEEDED(controlPoints(dataset, reference.get(), place.xform))) {}
    else if (rationalPolynomials(dataset, place.xform) == S_OK) return S_OK;  // in WGS 1984 by itself
    else RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, place.xform));
    return place.xform->putref_SpatialReference(reference.get());
}

// A dataset open for update takes the reference itself; for others the exact text goes into the
// own metadata item, where readPlace finds it before the driver's version.
CPLErr writePlace(GDALDataset& dataset, IGeodataXform* xform, const WKSEnvelope& native) {
    ComPtr<ISpatialReference> reference;
    xform->get_SpatialReference(&reference);
    const std::string text = textOf(reference.get());
    OGRSpatialReference spatial;
    spatial.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    CPLErr result = CE_None;
    const bool known = !text.empty() && spatial.importFromWkt(text.c_str()) == OGRERR_NONE;
    if (dataset.GetAccess() == GA_Update) {
        // Skipped when there is neither a reference to write nor an old one to clear.
        if (known || dataset.GetSpatialRef()) result = dataset.SetSpatialRef(known ? &spatial : nullptr);
        // A leftover item would outrank the reference just written when the file is next read.
        if (dataset.GetMetadataItem("SpatialReference", ownDomain)) dataset.SetMetadataItem("SpatialReference", nullptr, ownDomain);
    } else {  // what the driver makes of it is for other programs
        const QuietGdal quiet;
        dataset.SetSpatialRef(known ? &spatial : nullptr);
        dataset.SetMetadataItem("SpatialReference", text.c_str(), ownDomain);
    }
    const WKSEnvelope grid = pixelGrid(dataset);
    // An extent equal to the pixel grid is written as GDAL's default geotransform, which readPlace
    // takes as none.
    const bool plain = native.xmin == grid.xmin && native.ymin == grid.ymin && native.xmax == grid.xmax && native.ymax == grid.ymax;
    double none[6] = {0, 1, 0, 0, 0, 1}, old[6];
    // The reverse of readPlace: x from 100 to 140 and y from 470 to 500 over 4 columns and 3 rows
    // give {100, 10, 0, 500, 0, -10}.
    double placed[6] = {native.xmin, (native.xmax - native.xmin) / dataset.GetRasterXSize(), 0, native.ymax, 0, (native.ymin - native.ymax) / dataset.GetRasterYSize()};
    double* const geo = plain ? none : placed;
    // A dataset without a geotransform is compared as if it had the default one, so that an
    // unplaced raster is not written to for nothing.
    if (dataset.GetGeoTransform(old) != CE_None) std::copy(none, none + 6, old);
    // CPLErr values rise with severity, so the maximum keeps the worse of two results.
    if (!std::equal(old, old + 6, geo)) result = std::max(result, dataset.SetGeoTransform(geo));
    if (query<IIdentityXform>(xform)) {
        // Old XML has to go, or readPlace would prefer it to the identity.
        if (dataset.GetMetadata(xformDomain)) dataset.SetMetadata(nullptr, xformDomain);
        return result;
    }
    ComPtr<IMemoryBlobStream> stream;
    void* data = nullptr;
    int32_t size = 0;
    if (FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream)) || FAILED(SerializeXform(stream.get(), L"GeodataXform", xform, 0, c_bstr_xml_ns_norv)) || FAILED(stream->GetMemory(&data, &size)))
        return CE_Failure;
    // GDAL's string lists need text that ends in a null character, and the stream gives only bytes
    // and a size.
    std::string xml(static_cast<const char*>(data), size_t(size));
    char* items[] = {xml.data(), nullptr};
    return std::max(result, dataset.SetMetadata(items, xformDomain));
}

// Any failure, as well as a null object, gives empty text.
std::string saveToText(IUnknown* object) {
    ComPtr<IMemoryBlobStream> stream;
    void* data = nullptr;
    int32_t size = 0;
    if (!object || FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream)) || FAILED(SaveObject(object, stream.get(), 0)) || FAILED(stream->GetMemory(&data, &size))) return {};
    char* encoded = CPLBase64Encode(size, static_cast<const GByte*>(data));
    std::string text = encoded;
    CPLFree(encoded);
    return text;
}

ComPtr<IUnknown> loadFromText(const char* text) {
    ComPtr<IMemoryBlobStream> stream;
    ComPtr<IUnknown> object;
    if (!text || FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream))) return {};
    // Decoding overwrites its input, so it works on a copy.
    std::string bytes = text;
    const int size = CPLBase64DecodeInPlace(reinterpret_cast<GByte*>(bytes.data()));
    if (size > 0 && SUCCEEDED(stream->ImportMemory(bytes.data(), size))) LoadObject(stream.get(), IUnknown::iid, nullptr, reinterpret_cast<void**>(&object));
    return object;
}

}
