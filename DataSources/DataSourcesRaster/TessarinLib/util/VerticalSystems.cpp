/*
 * Reads, sets, compares and parses the vertical coordinate system that a spatial reference
 * carries. The reference is queried for IVerticalAccess, and one without that interface cannot
 * hold such a system. Setting goes through two steps, first the datum check in fitsDatum, then
 * putCopy, which attaches a clone so that target and caller do not share an object. The parsers
 * try a value as a number first and as text second, and text is taken as a file name before it is
 * taken as a definition.
 */
#include "util/VerticalSystems.h"
#include "util/SpatialReferenceHelper.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// A system on a vertical datum is always compatible, one with ellipsoidal heights only with references on the same geodetic datum.
bool fitsDatum(ISpatialReference* reference, IVerticalCoordinateSystem* vertical) {
    ComPtr<IGeographicCoordinateSystem> geographic;
    GetGeographicCoordinateSystem(reference, &geographic);
    ComPtr<IDatum> datum;
    ComPtr<IUnknown> systemDatum;
    if (geographic) geographic->get_Datum(&datum);
    vertical->get_Datum(&systemDatum);
    // Nothing contradicts the pair if either datum is missing, if the system has a vertical datum,
    // or if its datum is of neither kind. What remains is a geodetic datum, the mark of
    // ellipsoidal heights, and that one is compared.
    if (!datum || !systemDatum || query<IVerticalDatum>(systemDatum) || !query<IDatum>(systemDatum)) return true;
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto clone = query<IClone>(datum);
    // equal is read last, after the call has succeeded. A datum that cannot be queried for IClone
    // counts as different.
    return clone && SUCCEEDED(clone->IsEqual(query<IClone>(systemDatum).get(), &equal)) && equal;
}

// The target is touched in the last step alone, so a failure while cloning leaves its present
// vertical system in place. The clone arrives as IClone and has to be queried for the vertical
// interface again.
HRESULT putCopy(IVerticalAccess* target, IVerticalCoordinateSystem* vertical) {
    const auto clone = query<IClone>(vertical);
    if (!clone) return E_NOINTERFACE;
    ComPtr<IClone> copy;
    RETURN_IF_FAILED(clone->Clone(&copy));
    if (!copy) return E_FAIL;
    const auto system = query<IVerticalCoordinateSystem>(copy);
    return system ? target->putref_VerticalCoordinateSystem(system.get()) : E_NOINTERFACE;
}

// Null stands both for a reference without the interface and for one without a vertical system.
// Callers that must tell these apart query IVerticalAccess themselves, as CopyVCS does.
ComPtr<IVerticalCoordinateSystem> verticalOf(ISpatialReference* reference) {
    ComPtr<IVerticalCoordinateSystem> vertical;
    if (const auto access = query<IVerticalAccess>(reference)) access->get_VerticalCoordinateSystem(&vertical);
    return vertical;
}

// An empty variant is refused first because the conversion would turn it into 0, a seemingly valid
// code. Numeric text converts too, so "4326" counts as a code.
bool toCode(const VARIANT& value, int32_t& code) {
    Variant number;
    if (value.vt == VT_EMPTY || FAILED(VariantChangeTypeEx(&number, &value, LOCALE_USER_DEFAULT, 0, VT_I4))) return false;
    code = number.lVal;
    return true;
}

bool toText(const VARIANT& value, String& text) {
    Variant textValue;
    if (FAILED(VariantChangeTypeEx(&textValue, &value, LOCALE_USER_DEFAULT, 0, VT_BSTR))) return false;
    text = textValue.Text();
    return true;
}

HRESULT fromFileOrText(ISpatialReferenceFactory* factory, const String& text, ComPtr<ISpatialReference>& reference) {
    return FileSystemUtil::FileExists(text) ? factory->CreateFromFile(BString(text), &reference)
                                            : factory->CreateFromText(BString(text), &reference);
}

}

namespace RasterUtil {

HRESULT GetVCS(ISpatialReference* reference, IVerticalCoordinateSystem** vertical) {
    const auto access = query<IVerticalAccess>(reference);
    if (!access) return E_INVALIDARG;
    return vertical ? access->get_VerticalCoordinateSystem(vertical) : E_POINTER;
}

bool HasVCS(ISpatialReference* reference) { return bool(verticalOf(reference)); }

HRESULT SetVCS(ISpatialReference* reference, IVerticalCoordinateSystem* vertical) {
    const auto access = query<IVerticalAccess>(reference);
    if (!access) return E_INVALIDARG;
    // A null system passes this check, which is what lets the next line remove the present one.
    if (!IsVCSCompatible(reference, vertical)) return E_FAIL;
    return vertical ? putCopy(access.get(), vertical) : access->putref_VerticalCoordinateSystem(nullptr);
}

HRESULT CopyVCS(ISpatialReference* from, ISpatialReference* to) {
    const auto target = query<IVerticalAccess>(to);
    // The source is checked here as well: without the interface it would look like a reference
    // with no vertical system, and the target would lose its own.
    if (!target || !query<IVerticalAccess>(from)) return E_INVALIDARG;
    const auto vertical = verticalOf(from);
    if (!vertical) return target->putref_VerticalCoordinateSystem(nullptr);
    return fitsDatum(to, vertical.get()) ? putCopy(target.get(), vertical.get()) : E_FAIL;
}

HRESULT GetGCS(ISpatialReference* reference, IGeographicCoordinateSystem** geographic) {
    if (!reference) return E_INVALIDARG;
    return geographic ? GetGeographicCoordinateSystem(reference, geographic) : E_POINTER;
}

bool IsVCSSame(ISpatialReference* first, ISpatialReference* second) {
    const auto a = verticalOf(first), b = verticalOf(second);
    if (sameObject(a.get(), b.get())) return true;
    // The detailed comparison needs a system on both sides, so it is skipped when either is null.
    return a && b && SpatialReferenceHelper(first).IsVCSSame(second);
}

bool IsVCSCompatible(ISpatialReference* reference, IVerticalCoordinateSystem* vertical) {
    return !reference || !vertical || fitsDatum(reference, vertical);
}

HRESULT ParseSRS(VARIANT value, ISpatialReference** result) {
    if (value.vt == VT_EMPTY) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    const auto factory = createObject<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    if (!factory) return E_FAIL;
    ComPtr<ISpatialReference> reference;
    int32_t code;
    String text;
    // Numbers come first, so a text such as "4326" is used as a code even if a file of that name
    // exists.
    if (toCode(value, code)) RETURN_IF_FAILED(factory->CreateSpatialReference(code, &reference));
    else if (toText(value, text)) {
        const DelimitedList codes(text, L';');
        // "32633;5773" yields two items, the horizontal code and the vertical code. Text with
        // another number of items, or with a code below 1, is passed on as a file name or
        // definition.
        if (codes.Count() == 2 && codes.Item(0).AsLong() >= 1 && codes.Item(1).AsLong() >= 1) {
            ComPtr<IVerticalCoordinateSystem> vertical;
            RETURN_IF_FAILED(factory->CreateSpatialReference(codes.Item(0).AsLong(), &reference));
            RETURN_IF_FAILED(factory->CreateVerticalCoordinateSystem(codes.Item(1).AsLong(), &vertical));
            const auto access = query<IVerticalAccess>(reference);
            if (!access) return E_INVALIDARG;
            if (!fitsDatum(reference.get(), vertical.get())) return E_FAIL;
            RETURN_IF_FAILED(putCopy(access.get(), vertical.get()));
        } else RETURN_IF_FAILED(fromFileOrText(factory.get(), text, reference));
    }
    return reference.copyTo(result);
}

HRESULT ParseVCS(VARIANT value, IVerticalCoordinateSystem** vertical) {
    if (value.vt == VT_EMPTY) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, vertical));
    const auto factory = createObject<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    if (!factory) return E_FAIL;
    int32_t code;
    String text;
    // A number is the code of a vertical system here, not of a spatial reference. Text, in
    // contrast, has to describe a whole reference, from which the vertical system is then taken.
    if (toCode(value, code)) return factory->CreateVerticalCoordinateSystem(code, vertical);
    if (!toText(value, text)) return S_OK;
    ComPtr<ISpatialReference> reference;
    RETURN_IF_FAILED(fromFileOrText(factory.get(), text, reference));
    return GetVCS(reference.get(), vertical);
}

String GetSRSBrowseName(ISpatialReference* reference) {
    BString name, verticalName;
    if (reference) reference->get_Name(&name);
    if (const auto vertical = verticalOf(reference)) vertical->get_Name(&verticalName);
    // A missing reference and one with an empty name both show as "Unknown". With the names A and
    // B the result is "A / VCS: B".
    const String displayName = name.IsEmpty() ? String(L"Unknown") : String(name);
    return verticalName.IsEmpty() ? displayName : String().Format(L"%s / VCS: %s", displayName, verticalName);
}

}

}
