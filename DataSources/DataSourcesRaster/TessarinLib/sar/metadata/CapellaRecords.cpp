/*
 * Reads the parts of Capella records that a plain key can't describe: rings of points,
 * two-dimensional coefficients, and state vectors with nested axes. The two array readers run
 * while their record is being filled and return what they could read, leaving out unusable
 * elements. The state vector walks over the members of its object instead and writes into storage
 * that its base class provides.
 */
#include "sar/metadata/CapellaRecords.h"

inline namespace tessarin {

namespace MetadataUtil {

// The JSON holds one flat list of points, so the result has at most one ring: none if the array is
// missing, an empty one if the array is empty.
CapellaGeometry::Rings CapellaGeometry::readRings() {
    Rings rings;
    ComPtr<IJSONArray> points;
    int32_t count = 0;
    if (!readArray(L"coordinates", Required, points)) return rings;
    auto& ring = rings.emplace_back();
    points->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IJSONObject> point;
        VARIANT_BOOL found = VARIANT_FALSE, hasLatitude = VARIANT_FALSE, hasLongitude = VARIANT_FALSE;
        double latitude = 0, longitude = 0;
        if (FAILED(points->GetObject(i, &point, &found)) || !point) continue;
        point->GetDouble(L"latitude"_bstr, &latitude, &hasLatitude);
        point->GetDouble(L"longitude"_bstr, &longitude, &hasLongitude);
        // A point needs both values. Without this test a missing longitude would enter the ring as
        // 0.
        if (hasLatitude && hasLongitude) ring.emplace_back(latitude, longitude);
    }
    return rings;
}

CapellaPolynomial::Rows CapellaPolynomial::readRows() {
    Rows rows;
    ComPtr<IJSONArray> lists;
    int32_t count = 0;
    // Missing coefficients are recorded in the status, whatever the dimension.
    if (!readArray(L"coefficients", Required, lists) || Dimension_ != 2) return rows;
    lists->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IJSONArray> list;
        VARIANT_BOOL found = VARIANT_FALSE;
        int32_t length = 0;
        if (FAILED(lists->GetArray(i, &list, &found)) || !list) continue;
        // The row is added only once an inner array is at hand, so an empty inner array gives an
        // empty row and any other element gives none.
        auto& row = rows.emplace_back();
        list->get_Count(&length);
        for (int32_t j = 0; j < length; ++j) {
            double number = 0;
            // Testing `found` as well keeps the initial 0 of an absent number out of the row.
            if (SUCCEEDED(list->GetDouble(j, &number, &found)) && found) row.push_back(number);
        }
    }
    return rows;
}

// A null object fails at once. A bad time does not: it is recorded in the status and the axes are
// still read.
HRESULT CapellaStateVector::Init(IJSONObjectEx* object) {
    if (!object) return E_FAIL;
    std::string text;
    int16_t found = 0;
    // The last argument tells the cases apart: 1 if the key was found but gave no usable time, 0
    // if it was not found.
    if (FAILED(TryGetValueFromString(object, L"time", text, found)) || !setTime(text))
        set_status(L"SAR_Product_OrbitStateVectors", L"time", false, found ? 1 : 0);
    return eachMember(object, [&](const String& name, const Variant& value) -> HRESULT {
        double* axes = axesOf(name);
        const auto components = axes && value.vt == VT_UNKNOWN ? query<IJSONObjectEx>(value.punkVal) : nullptr;
        if (!components) return S_OK;
        // `axes` points to three doubles in a row, so x, y and z must be listed in this order.
        for (const BSTR axis : {L"x"_bstr, L"y"_bstr, L"z"_bstr}) components->GetDouble(axis, axes++, nullptr);
        return S_OK;
    });
}

}

}
