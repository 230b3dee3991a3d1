/*
 * Reads the properties of a vertical coordinate system, compares two such systems and looks up
 * transformations between references. The constructor fetches the system once, and the getters
 * query this stored pointer, each through the interface that has the property. The methods that
 * return several values are built from the single getters and stop at the first one without a
 * result. Comparisons collect the properties of both sides in a Description first, through a
 * second helper for the other reference.
 */
#include "util/SpatialReferenceHelper.h"
#include "frame/ErrorChain.h"
#include "util/SpatialReferences.h"
#include "util/VerticalSystems.h"

inline namespace tessarin {

namespace {

// Pairs the factory code of a linear unit with the number of its text in the string resources.
struct UnitText { int32_t code; uint32_t text; };
// The lookup goes through the entries one by one and needs no order. A unit that is not listed
// makes LinearUnitToString return E_FAIL, and GetHeightModelInfo with it.
constexpr UnitText unitTexts[]{{1025, 339},   {1033, 341},   {9001, 320},   {9002, 321},   {9003, 322},  {9005, 323},
                               {9035, 337},   {9036, 342},   {9037, 324},   {9039, 325},   {9040, 326},  {9041, 327},
                               {9042, 328},   {9062, 329},   {9084, 330},   {9085, 331},   {9094, 332},  {9301, 333},
                               {109002, 338}, {109005, 340}, {109009, 336}, {109030, 334}, {109031, 335}};

// The properties that must be equal for two vertical systems to be the same.
struct Description {
    BString name, unit, datum;
    double metres = 0, shift = 0;
    int direction = 0;

    // The results of the getters are not needed: a property without a value keeps its null string
    // or zero, and sameText deals with the null strings.
    explicit Description(RasterUtil::SpatialReferenceHelper& helper) {
        helper.GetVerticalCSName(&name);
        helper.GetVerticalUnit(&unit, &metres);
        helper.GetVerticalDatumName(&datum);
        helper.GetVerticalDirection(&direction);
        helper.GetVerticalShift(&shift);
    }
    // A missing text equals nothing, not even another missing text. Two systems that both lack a
    // datum therefore count as different.
    static bool sameText(const BString& a, const BString& b) { return !a.IsNull() && !b.IsNull() && CompareNoCase(a, b) == 0; }
    bool sameAs(const Description& other) const {
        // Numbers are compared exactly, without a tolerance: units of 0.3048 and 0.3048006 metres
        // differ even if their names are the same.
        return sameText(name, other.name) && sameText(datum, other.datum) && sameText(unit, other.unit) && metres == other.metres
               && direction == other.direction && shift == other.shift;
    }
};

}

namespace RasterUtil {

// `vertical` stays null if the reference has no vertical system; HasVertical and the S_FALSE
// results of the getters rest on that.
SpatialReferenceHelper::SpatialReferenceHelper(ISpatialReference* reference) : reference(reference) {
    if (const auto access = query<IVerticalAccess>(reference)) access->get_VerticalCoordinateSystem(&vertical);
}

SpatialReferenceHelper::~SpatialReferenceHelper() = default;

bool SpatialReferenceHelper::HasVertical() { return bool(vertical); }

HRESULT SpatialReferenceHelper::GetVerticalCS(IVerticalCoordinateSystem** system) {
    if (!system) return E_POINTER;
    return vertical ? vertical.copyTo(system) : S_FALSE;
}

// Writes to the reference only. The getters of this object go on reading the system that the
// constructor fetched.
HRESULT SpatialReferenceHelper::PutVerticalCS(IVerticalCoordinateSystem* system) {
    const auto access = query<IVerticalAccess>(reference);
    return access ? access->putref_VerticalCoordinateSystem(system) : E_FAIL;
}

HRESULT SpatialReferenceHelper::GetVerticalWKID(int32_t* code) {
    if (!code) return E_POINTER;
    if (!vertical) return S_FALSE;
    // The factory code is the fallback: where the system offers authority information, the
    // authority's code is written over it.
    vertical->get_FactoryCode(code);
    if (const auto authority = query<IAuthorityInfo>(vertical)) authority->get_AuthorityCode(code);
    return S_OK;
}

// S_OK does not prove that there is a name: without authority information, the string stays as the
// caller passed it, so it should be null before the call.
HRESULT SpatialReferenceHelper::GetVerticalAuthority(BSTR* name) {
    if (!name) return E_POINTER;
    if (!vertical) return S_FALSE;
    if (const auto authority = query<IAuthorityInfo>(vertical)) authority->get_AuthorityName(name);
    return S_OK;
}

HRESULT SpatialReferenceHelper::GetVerticalCSName(BSTR* name) {
    if (!name) return E_POINTER;
    if (!vertical) return S_FALSE;
    vertical->get_Name(name);
    return S_OK;
}

HRESULT SpatialReferenceHelper::GetVerticalUnitName(BSTR* name) {
    double metres = 0;
    return GetVerticalUnit(name, &metres);
}

// S_FALSE stands for a missing system as well as for a system without a unit; both outputs are
// unchanged then.
HRESULT SpatialReferenceHelper::GetVerticalUnit(BSTR* name, double* metersPerUnit) {
    if (!name || !metersPerUnit) return E_POINTER;
    ComPtr<ILinearUnit> unit;
    if (vertical) vertical->get_CoordinateUnit(&unit);
    if (!unit) return S_FALSE;
    unit->get_Name(name);
    unit->get_MetersPerUnit(metersPerUnit);
    return S_OK;
}

HRESULT SpatialReferenceHelper::GetVerticalDatumName(BSTR* name) {
    if (!name) return E_POINTER;
    ComPtr<IUnknown> datum;
    if (vertical) vertical->get_Datum(&datum);
    if (!datum) return S_FALSE;
    // The datum may be a vertical one or a geodetic one, as for heights above an ellipsoid. Both
    // have a name, but behind different interfaces.
    if (const auto verticalDatum = query<IVerticalDatum>(datum)) verticalDatum->get_Name(name);
    else if (const auto geodetic = query<IDatum>(datum)) geodetic->get_Name(name);
    return S_OK;
}

// No vertical datum specifies a transformation: the string is unchanged.
HRESULT SpatialReferenceHelper::GetVerticalDatumTransform(BSTR* name) { return !name ? E_POINTER : vertical ? S_OK : S_FALSE; }

// The caller owns the new string and has to free it.
HRESULT SpatialReferenceHelper::GetHeightModel(BSTR* model) {
    if (!model) return E_POINTER;
    const auto heights = query<IHeightModel>(vertical);
    if (!heights) return S_FALSE;
    VARIANT_BOOL isEllipsoidal = VARIANT_FALSE;
    heights->get_IsEllipsoidal(&isEllipsoidal);
    *model = SysAllocString(isEllipsoidal == VARIANT_TRUE ? L"ellipsoidal" : L"gravity_related_height");
    return S_OK;
}

HRESULT SpatialReferenceHelper::GetHeightModelInfo(BSTR* model, BSTR* name, BSTR* unit) {
    if (!model || !name || !unit) return E_POINTER;
    // Stops at S_FALSE, too. After S_OK, `vertical` cannot be null, which the call of
    // get_CoordinateUnit below relies on.
    if (const HRESULT status = GetHeightModel(model); status != S_OK) return status;
    GetVerticalCSName(name);
    ComPtr<ILinearUnit> linearUnit;
    vertical->get_CoordinateUnit(&linearUnit);
    // This is the text from the string resources, not the unit's own name that GetVerticalUnit
    // returns.
    return linearUnit ? LinearUnitToString(linearUnit.get(), unit) : S_FALSE;
}

// The outputs are filled one after the other. If a later step stops, the earlier ones remain set,
// and the caller still has to free their strings.
HRESULT SpatialReferenceHelper::GetHeightModelFullInfo(int32_t* code, BSTR* authority, BSTR* model, BSTR* name, BSTR* datum, BSTR* unit,
                                                       double* shift, int* direction) {
    // Tested before the pointers, so that a missing system gives S_FALSE even if some of them are
    // null. The single getters check their own pointers.
    if (!vertical) return S_FALSE;
    if (const HRESULT status = GetVerticalWKID(code); status != S_OK) return status;
    if (const HRESULT status = GetVerticalAuthority(authority); status != S_OK) return status;
    if (const HRESULT status = GetVerticalDatumName(datum); status != S_OK) return status;
    // S_FALSE need not be tested here: these two return it only without a vertical system, which
    // is excluded above.
    RETURN_IF_FAILED(GetVerticalShift(shift));
    RETURN_IF_FAILED(GetVerticalDirection(direction));
    return GetHeightModelInfo(model, name, unit);
}

HRESULT SpatialReferenceHelper::GetEllipsoid(BSTR* name) {
    if (!name) return E_POINTER;
    ComPtr<IUnknown> datum, spheroid;
    if (vertical) vertical->get_Datum(&datum);
    if (!datum) return S_FALSE;
    const auto geodetic = query<IDatum>(datum);
    // A vertical datum has no ellipsoid. The result is S_OK with the name unchanged, whereas a
    // missing datum or spheroid gives S_FALSE.
    if (!geodetic) return S_OK;
    geodetic->get_Spheroid(&spheroid);
    const auto shape = query<ISpheroid>(spheroid);
    if (!shape) return S_FALSE;
    shape->get_Name(name);
    return S_OK;
}

HRESULT SpatialReferenceHelper::GetVerticalDirection(int* direction) {
    if (!direction) return E_POINTER;
    if (!vertical) return S_FALSE;
    vertical->get_Direction(direction);
    return S_OK;
}

HRESULT SpatialReferenceHelper::GetVerticalShift(double* shift) {
    if (!shift) return E_POINTER;
    if (!vertical) return S_FALSE;
    vertical->get_VerticalShift(shift);
    return S_OK;
}

// Two references without a vertical system are not the same here, so NeedVerticalProj has to test
// that both have one before it negates this result.
bool SpatialReferenceHelper::IsVCSSame(ISpatialReference* other) {
    SpatialReferenceHelper second(other);
    return HasVertical() && second.HasVertical() && Description(*this).sameAs(Description(second));
}

bool SpatialReferenceHelper::NeedVerticalProj(ISpatialReference* other) { return HasVertical() && HasVCS(other) && !IsVCSSame(other); }

bool SpatialReferenceHelper::SupportVerticalTransformation(ISpatialReference* other, IEnvelope* extent) {
    const auto factory = createObject<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment);
    ComPtr<IArray> list;
    int32_t count = 0;
    // Only S_OK counts as an answer; S_FALSE is treated like a failure.
    if (!factory || factory->ListTransformations(-1, reference.get(), other, extent, 1, &list) != S_OK || !list
        || FAILED(list->get_Count(&count)))
        return false;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> item;
        // A single transformation without heights is enough for false. An empty list has none and
        // gives true.
        if (FAILED(list->get_Element(i, &item)) || !query<IHVCompositeDatumTransformation>(query<ITransformation>(item))) return false;
    }
    return true;
}

// Either output may be null, but not both. The status is that of the last lookup made, so with two
// outputs it says nothing about the first. If only the composite is wanted and the set does not
// offer height transformations, the result is S_OK with a null composite: callers must test the
// pointers, too.
HRESULT SpatialReferenceHelper::GeHVCompositeDatumTransformation(IGeoTransformationOperationSet* set, ISpatialReference* other,
                                                                 IGeoTransformation** transformation,
                                                                 IHVCompositeDatumTransformation** composite) {
    // Cleared before any return, so that the caller never finds an old pointer.
    if (transformation) *transformation = nullptr;
    if (composite) *composite = nullptr;
    if (!transformation && !composite) return E_POINTER;
    if (!set || !reference) return S_FALSE;
    ComPtr<IGeographicCoordinateSystem> from, to;
    GetGeographicCoordinateSystem(reference.get(), &from);
    GetGeographicCoordinateSystem(other, &to);
    if (!from || !to) return S_FALSE;
    norvTransformDirection direction = norvTransformForward;
    HRESULT result = S_OK;
    if (transformation) result = set->Get(from.get(), to.get(), &direction, transformation);
    if (const auto heights = composite ? query<IHVTransformationOperationSet>(set) : nullptr)
        result = heights->GetHV(from.get(), to.get(), &direction, composite);
    return result;
}

// The unit must not be null; GetHeightModelInfo tests that before the call.
HRESULT SpatialReferenceHelper::LinearUnitToString(ILinearUnit* unit, BSTR* name) {
    int32_t code = 0;
    unit->get_FactoryCode(&code);
    for (const UnitText& entry : unitTexts)
        if (entry.code == code) {
            *name = LoadStringW(entry.text).ToBSTR();
            return S_OK;
        }
    return E_FAIL;
}

}

}
