/*
 * Converts geometry objects to and from JSON objects in two notations. Envelopes and points are
 * read and written member by member, while other shapes pass through OGR as GeoJSON text and ISO
 * WKB. The spatial reference is handled apart from the coordinates: ToGeometry parses it once the
 * shape is read, and ToJSON adds it once the shape is written. When writing, that order is
 * required, because the GeoJSON branch fills the result with Parse, which replaces the members
 * already there.
 */
#include <cmath>
#include <memory>
#include <ogr_api.h>
#include <ogr_geometry.h>
#include "halvex/text.h"
#include "marvosk/marvosk.h"
#include "objects/geometry/geometry.h"
#include "objects/geometry/wkb.h"
#include "objects/json/converters.h"
#include "objects/json/json.h"
#include "objects/property/ValueObject.h"
#include "objects/spatialref/environment.h"
#include "objects/spatialref/spatialref.h"

inline namespace tessarin {

namespace {

// The order matches the arguments of QueryCoords, so write can pair names with corners by index.
constexpr const wchar_t* boxMembers[] = {L"xmin", L"ymin", L"xmax", L"ymax"};

bool has(IJSONObject* json, const wchar_t* name) {
    VARIANT_BOOL exists = VARIANT_FALSE;
    return json->Exists(const_cast<BSTR>(name), &exists) >= 0 && exists;
}
double numberOf(IJSONObject* json, const wchar_t* name) {   // NaN for null: the coordinates of an empty shape
    double value = NAN;
    json->GetDouble(const_cast<BSTR>(name), &value, nullptr);
    return value;
}

// Prefers factory codes and falls back to WKT. A null or unknown reference leaves the JSON without
// the member.
HRESULT writeReference(ISpatialReference* reference, IJSONObject* json) {
    if (!reference || query<IUnknownSpatialReference>(reference)) return S_OK;
    ComPtr<IJSONObject> member;
    int32_t code = 0;
    RETURN_IF_FAILED(json->AddNewObject(L"spatialReference"_bstr, &member));
    ComPtr<IVerticalCoordinateSystem> vertical;
    int32_t verticalCode = 0;
    if (const auto access = query<IVerticalAccess>(reference)) access->get_VerticalCoordinateSystem(&vertical);
    if (vertical) vertical->get_FactoryCode(&verticalCode);
    // Codes are used only if they describe the whole reference. A horizontal code of 4326 with a
    // vertical system whose code is 0 goes to the WKT branch, since the wkid alone would drop the
    // vertical part.
    if (reference->get_FactoryCode(&code) >= 0 && code != 0 && (!vertical || verticalCode != 0)) {
        RETURN_IF_FAILED(member->PutValue(L"wkid"_bstr, Variant(code)));
        return vertical ? member->PutValue(L"vcsWkid"_bstr, Variant(verticalCode)) : S_OK;
    }
    const auto exporter = query<ISpatialReferenceExport>(reference);
    BString wkt;
    int32_t bytes = 0;
    if (exporter && exporter->Export(&wkt, &bytes) >= 0) return member->PutString(L"wkt"_bstr, wkt);
    // Neither form could be written, so the member added above is taken out again instead of
    // staying behind as an empty object.
    return json->Remove(L"spatialReference"_bstr) < 0 ? E_FAIL : S_OK;
}

class GeometryConverter final : public ComObject<GeometryConverter, IJSONConverterGeometry> {
public:
    HRESULT ToGeometry(IJSONObject* json, norvGeometryType type, int32_t hasZ, int32_t, IGeometry** geometry) override {
        RETURN_IF_FAILED(answer(nullptr, geometry));
        if (!json) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IGeometry> shape;
            RETURN_IF_FAILED(read(json, type, shape));
            norvGeometryType foundType{};
            RETURN_IF_FAILED(shape->get_GeometryType(&foundType));
            // A type of 0 accepts whatever shape was found; another type must match exactly. The
            // check follows read because read replaces a GeoJSON shape by its envelope when an
            // envelope is requested.
            if (type != norvGeometryType(0) && foundType != type) return E_FAIL;
            ComPtr<IJSONObject> referenceJson;
            // A missing member gives S_FALSE, which is a success code, hence the comparison with
            // S_OK. Such a shape simply gets no reference.
            if (json->GetObject(L"spatialReference"_bstr, &referenceJson, nullptr) == S_OK) {
                ComPtr<ISpatialReferenceFactory2> factory;
                ComPtr<ISpatialReference> reference;
                RETURN_IF_FAILED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory));
                RETURN_IF_FAILED(JSONHandlerHelpersJOV::ParseSpatialReference(referenceJson.get(), this, factory.get(), &reference));
                RETURN_IF_FAILED(shape->putref_SpatialReference(reference.get()));
            }
            // A hasZ of 0 does not switch heights off: a point that had a z member stays Z-aware.
            if (const auto heights = hasZ ? query<IZAwareGeometry>(shape) : nullptr) heights->put_ZAware(VARIANT_TRUE);
            *geometry = shape.detach();
            return S_OK;
        });
    }

    HRESULT ToJSON(IGeometry* geometry, IJSONObject** json) override {
        RETURN_IF_FAILED(answer(nullptr, json));
        if (!geometry) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IJSONObject> result;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, result));
            RETURN_IF_FAILED(write(geometry, result.get()));
            ComPtr<ISpatialReference> reference;
            if (geometry->get_SpatialReference(&reference) >= 0) RETURN_IF_FAILED(writeReference(reference.get(), result.get()));
            *json = result.detach();
            return S_OK;
        });
    }

private:
    static HRESULT read(IJSONObject* json, norvGeometryType type, ComPtr<IGeometry>& shape) {
        if (has(json, L"xmin")) {
            ComPtr<IEnvelope> box;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Envelope, box));
            // Needed because numberOf gives NaN for a missing side as well as for a null one. A
            // null side exists and passes, so an empty envelope can still be read.
            for (const wchar_t* name : boxMembers) if (!has(json, name)) return E_FAIL;
            RETURN_IF_FAILED(
                box->PutCoords(numberOf(json, L"xmin"), numberOf(json, L"ymin"), numberOf(json, L"xmax"), numberOf(json, L"ymax")));
            shape = box;
            return S_OK;
        }
        if (has(json, L"x")) {
            ComPtr<IPoint> point;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Point, point));
            if (!has(json, L"y")) return E_FAIL;
            RETURN_IF_FAILED(point->PutCoords(numberOf(json, L"x"), numberOf(json, L"y")));
            if (has(json, L"z")) {
                if (const auto heights = query<IZAwareGeometry>(point)) heights->put_ZAware(VARIANT_TRUE);
                RETURN_IF_FAILED(point->put_Z(numberOf(json, L"z")));
            }
            shape = point;
            return S_OK;
        }
        if (!has(json, L"coordinates")) return E_FAIL;
        BString text;
        RETURN_IF_FAILED(json->ToText(0, &text));
        const std::unique_ptr<OGRGeometry> ogrGeometry(
            OGRGeometry::FromHandle(OGR_G_CreateGeometryFromJson(String816Helper::convert(text).c_str())));
        if (!ogrGeometry) return E_FAIL;
        std::vector<unsigned char> bytes(ogrGeometry->WkbSize());
        if (bytes.empty() || ogrGeometry->exportToWkb(wkbNDR, bytes.data(), wkbVariantIso) != OGRERR_NONE) return E_FAIL;
        // The reference stays null here, since ToGeometry sets it from the JSON afterwards.
        shape = FromWkb(bytes.data(), bytes.size(), nullptr);
        if (!shape || type != norvGeometryEnvelope) return shape ? S_OK : E_FAIL;
        ComPtr<IEnvelope> box;
        RETURN_IF_FAILED(shape->get_Envelope(&box));
        shape = box;
        return S_OK;
    }

    static HRESULT write(IGeometry* geometry, IJSONObject* json) {
        // Envelopes are caught before the OGR branch, where ToWkb would turn them into polygons.
        if (const auto box = query<IEnvelope>(geometry)) {
            double corners[4];
            RETURN_IF_FAILED(box->QueryCoords(&corners[0], &corners[1], &corners[2], &corners[3]));
            for (int side = 0; side < 4; ++side)
                RETURN_IF_FAILED(json->PutValue(const_cast<BSTR>(boxMembers[side]), Variant(corners[side])));
            return S_OK;
        }
        if (const auto point = query<IPoint>(geometry)) {
            double x = NAN, y = NAN, z = NAN;
            VARIANT_BOOL isAware = VARIANT_FALSE;
            RETURN_IF_FAILED(point->QueryCoords(&x, &y));
            if (const auto heights = query<IZAwareGeometry>(point)) heights->get_ZAware(&isAware);
            // The JSON object stores NaN as null, and numberOf turns null back into NaN, so an
            // empty point keeps both members.
            RETURN_IF_FAILED(json->PutValue(L"x"_bstr, Variant(x)));
            RETURN_IF_FAILED(json->PutValue(L"y"_bstr, Variant(y)));
            // read makes a point Z-aware as soon as it sees z, so the member is left out unless
            // there is a real height.
            return isAware && point->get_Z(&z) >= 0 && !std::isnan(z) ? json->PutValue(L"z"_bstr, Variant(z)) : S_OK;
        }
        const std::string bytes = ToWkb(geometry);
        OGRGeometry* pointer = nullptr;
        if (bytes.empty() || OGRGeometryFactory::createFromWkb(bytes.data(), nullptr, &pointer, bytes.size()) != OGRERR_NONE) return E_FAIL;
        const std::unique_ptr<OGRGeometry> shape(pointer);
        // Seventeen significant digits are enough for a double to survive the way to text and back
        // unchanged.
        char digits[] = "SIGNIFICANT_FIGURES=17";
        char* options[] = {digits, nullptr};
        // GDAL allocates the text, so it has to be released with VSIFree and not with delete.
        const std::unique_ptr<char, decltype(&VSIFree)> text(OGR_G_ExportToJsonEx(OGRGeometry::ToHandle(shape.get()), options), VSIFree);
        return text ? json->Parse(BString(String(text.get()))) : E_FAIL;
    }
};

const RegisterClass<GeometryConverter> registration{CLSID_JSONConverterGeometry, L"JSONConverterGeometry"};

}

}
