/*
 * Finds, remembers and applies datum transformations between two spatial references, for positions
 * as well as heights. Lookups go through the object's own set, then the defaults of the shared
 * environment, then a search by the factory, and what was found can be kept in the own set for the
 * next call. Validation runs the same lookup as projection, without moving a geometry. Additions
 * to the defaults are recorded, and the destructor takes them out again. If the constructor could
 * not create its objects, the factory is null, and the main methods answer E_PENDING.
 */
#include "util/ProjectionHelper.h"
#include "frame/frame.h"
#include "util/Helpers.h"
#include "util/VerticalSystems.h"

inline namespace tessarin {

namespace {

// All three are failure codes. neither means that both transformations are missing and is a code
// of its own, so callers have to compare with each of them.
constexpr HRESULT noGeographic = HRESULT(0x8004806A), noVertical = HRESULT(0x8004806B), neither = HRESULT(0x8004806C);

HRESULT missing(bool geographic, bool vertical) { return geographic ? (vertical ? neither : noGeographic) : vertical ? noVertical : S_OK; }

// VARIANT_TRUE is -1, so a plain conversion of true, which gives 1, would not equal it.
VARIANT_BOOL asFlag(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

ComPtr<IGeoTransformationOperationSet> defaultsOf(IUnknown* factory) {
    ComPtr<IGeoTransformationOperationSet> set;
    if (const auto defaults = query<IDefaultTransformations>(factory)) defaults->get_Transformations(&set);
    return set;
}

// Without settings, or if the question fails, no transformation counts as needed, and so none is
// reported as missing.
bool isNeeded(IUnknown* factory, bool vertical, ISpatialReference* from, ISpatialReference* to) {
    VARIANT_BOOL needed = VARIANT_FALSE;
    const auto settings = query<ITransformationSettings>(factory);
    return settings && SUCCEEDED(settings->IsTransformationNeeded(asFlag(vertical), from, to, &needed)) && needed;
}

// The opposite default of isNeeded: a null transformation, missing settings or a failed test mean
// that it does not fit.
bool fits(IUnknown* factory, bool vertical, ISpatialReference* from, ISpatialReference* to, ITransformation* transformation) {
    VARIANT_BOOL applicable = VARIANT_FALSE;
    const auto settings = query<ITransformationSettings>(factory);
    return transformation && settings
           && SUCCEEDED(settings->IsTransformationApplicable(asFlag(vertical), from, to, transformation, &applicable)) && applicable;
}

bool isUsable(IUnknown* transformation) {
    const auto test = query<ITransformationUsability>(transformation);
    return test && SUCCEEDED(test->IsUsable());
}

// Both enumerations of a set: some sets list transformations with heights only in the second one.
template <class Visit> void eachTransformation(IGeoTransformationOperationSet* set, Visit&& visit) {
    norvTransformDirection direction = norvTransformForward;
    set->Reset();
    for (ComPtr<IGeoTransformation> plain; set->Next(&direction, &plain) == S_OK && plain;) visit(direction, plain.get());
    // Both loops move through the same set, so it starts over before the second one. This also
    // means that the position of a set passed in by a caller is lost, and that a transformation
    // listed in both enumerations is visited twice.
    set->Reset();
    const auto heights = query<IHVTransformationOperationSet>(set);
    for (ComPtr<IHVCompositeDatumTransformation> composite; heights && heights->NextHV(&direction, &composite) == S_OK && composite;)
        visit(direction, composite.get());
}

}

namespace RasterUtil {

ProjectionHelper::ProjectionHelper()
    : factory(createObject<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)),
      own(createObject<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet)),
      addedDefaults(createObject<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet)) {
    // All or nothing: a factory that is not null guarantees both sets, so the other methods test
    // only the factory.
    if (!factory || !own || !addedDefaults) factory.reset();
}

ProjectionHelper::~ProjectionHelper() {
    const auto defaults = factory ? defaultsOf(factory.get()) : nullptr;
    // Only entries that this object added are removed; defaults that existed before were never
    // recorded. The loop runs over addedDefaults and changes the other set, so the enumeration is
    // not disturbed.
    if (defaults)
        eachTransformation(addedDefaults.get(), [&](norvTransformDirection direction, IGeoTransformation* transformation) {
            defaults->Remove(direction, transformation);
        });
}

// A transformation that offers both interfaces is entered in both parts of the set. One that
// offers neither is ignored, and the result is still S_OK.
HRESULT ProjectionHelper::SetTransformation(norvTransformDirection direction, ITransformation* transformation, int16_t global) {
    const auto set = global ? defaultsOf(factory.get()) : own;
    if (!set) return E_FAIL;
    if (const auto plain = query<IGeoTransformation>(transformation)) {
        VARIANT_BOOL found = VARIANT_FALSE;
        set->Find(direction, plain.get(), &found);
        // Skipping known entries avoids duplicates, and it also keeps a default that was there
        // before out of addedDefaults, from where the destructor would remove it.
        if (!found) {
            RETURN_IF_FAILED(set->Set(direction, plain.get()));
            if (global) RETURN_IF_FAILED(addedDefaults->Set(direction, plain.get()));
        }
    }
    const auto composite = query<IHVCompositeDatumTransformation>(transformation);
    if (const auto heights = composite ? query<IHVTransformationOperationSet>(set) : nullptr) {
        VARIANT_BOOL found = VARIANT_FALSE;
        heights->FindHV(direction, composite.get(), &found);
        if (!found) {
            RETURN_IF_FAILED(heights->SetHV(direction, composite.get()));
            if (global) RETURN_IF_FAILED(query<IHVTransformationOperationSet>(addedDefaults)->SetHV(direction, composite.get()));
        }
    }
    return S_OK;
}

HRESULT ProjectionHelper::InstallTransformations(IGeoTransformationOperationSet* transformations, int16_t global) {
    if (!factory) return E_PENDING;
    if (!transformations) return E_INVALIDARG;
    // Unusable transformations are skipped and a failure for one does not stop the others, so S_OK
    // does not mean that all were installed.
    eachTransformation(transformations, [&](norvTransformDirection direction, ITransformation* transformation) {
        if (isUsable(transformation)) SetTransformation(direction, transformation, global);
    });
    return S_OK;
}

HRESULT ProjectionHelper::GetTransformation(int16_t vertical, ISpatialReference* from, ISpatialReference* to, int16_t fromDefaults,
                                            ITransformation** transformation, norvTransformDirection* direction) {
    ComPtr<IGeographicCoordinateSystem> source, target;
    // The sets are asked by geographic coordinate systems, so these are taken from the references
    // first. S_FALSE stands for every kind of absence: no set, no geographic system or no entry.
    GetGCS(from, &source);
    GetGCS(to, &target);
    const auto set = fromDefaults ? defaultsOf(factory.get()) : own;
    if (!set || !source || !target) return S_FALSE;
    if (vertical) {
        ComPtr<IHVCompositeDatumTransformation> composite;
        if (const auto heights = query<IHVTransformationOperationSet>(set))
            heights->GetHV(source.get(), target.get(), direction, &composite);
        return composite ? query<ITransformation>(composite).copyTo(transformation) : S_FALSE;
    }
    ComPtr<IGeoTransformation> plain;
    set->Get(source.get(), target.get(), direction, &plain);
    // Transformations without this option count as enabled; a disabled one is treated as if it
    // were not in the set.
    VARIANT_BOOL isEnabled = VARIANT_TRUE;
    if (const auto option = query<ITransformationEnabled>(plain)) option->get_Enabled(&isEnabled);
    return plain && isEnabled ? query<ITransformation>(plain).copyTo(transformation) : S_FALSE;
}

HRESULT ProjectionHelper::FindTransformation(int16_t vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                                             ITransformation** transformation, norvTransformDirection* direction) {
    if (!factory) return E_PENDING;
    ComPtr<ITransformation> found;
    norvTransformDirection foundDirection = norvTransformForward;
    // The own set wins over the defaults, which are asked only if it has no entry for the pair.
    if (useOwn) GetTransformation(vertical, from, to, VARIANT_FALSE, &found, &foundDirection);
    if (!found && useDefaults) GetTransformation(vertical, from, to, VARIANT_TRUE, &found, &foundDirection);
    // A transformation that changes heights is also used as a geographic one.
    const bool isWantedKind = !vertical || query<IHVCompositeDatumTransformation>(found);
    // An entry of the wrong kind or one that does not apply is dropped. The factory's search comes
    // next then; the defaults are not asked if the dropped entry came from the own set.
    if (found && (!isWantedKind || !fits(factory.get(), vertical != 0, from, to, found.get()))) found.reset();
    if (!found) {
        const auto search = query<ISpatialReferenceFactory2>(factory);
        if (search) search->FindTransformation(asFlag(vertical != 0), from, to, extent, &found, &foundDirection);
        // The result of the search is not used directly: a failed search leaves found null, and
        // fits rejects that as well.
        if (!fits(factory.get(), vertical != 0, from, to, found.get())) found.reset();
    }
    // Remembered for later calls, so with useOwn even a validation can add to the own set.
    if (useOwn && found) SetTransformation(foundDirection, found.get(), VARIANT_FALSE);
    if (direction) *direction = foundDirection;
    return transformation ? found.copyTo(transformation) : S_OK;
}

HRESULT ProjectionHelper::ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent) {
    if (!factory) return E_PENDING;
    if (!from || !to) return S_OK;
    const auto isMissing = [&](bool vertical) {
        // Heights matter only if both references have a vertical system; otherwise a vertical
        // transformation cannot be missing.
        if ((vertical && !(HasVCS(from) && HasVCS(to))) || !isNeeded(factory.get(), vertical, from, to)) return false;
        ComPtr<ITransformation> transformation;
        return FAILED(FindTransformation(asFlag(vertical), from, to, extent, &transformation, nullptr)) || !transformation
               || !isUsable(transformation.get());
    };
    const bool geographic = isMissing(false);
    return missing(geographic, isMissing(true));
}

HRESULT ProjectionHelper::ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, int16_t bothWays,
                                                 BSTR* message, const wchar_t* fromLabel, const wchar_t* toLabel) {
    HRESULT result = ValidateTransformation(from, to, extent);
    // The reverse way is tried only if the first one succeeded, so the result describes the first
    // way that fails.
    if (SUCCEEDED(result) && bothWays) result = ValidateTransformation(to, from, extent);
    // Only the three codes for missing transformations produce a message; for other results,
    // message is not written.
    if (!message || (result != noGeographic && result != noVertical && result != neither)) return result;
    String source = GetSRSBrowseName(from), target = GetSRSBrowseName(to);
    // A single label is ignored: both are needed for the text with labels.
    const bool areLabelled = fromLabel && toLabel;
    if (areLabelled) {
        source = String().Format(L"%s (%s)", fromLabel, source);
        target = String().Format(L"%s (%s)", toLabel, target);
    }
    *message = FormatMessageText(LoadStringW(areLabelled ? 444 : 443), static_cast<const wchar_t*>(source),
                                 static_cast<const wchar_t*>(target))
                   .ToBSTR();
    return result;
}

// Projects the geometry in place, even if a needed transformation was not found. A failure code
// for a missing transformation therefore tells about accuracy, and the geometry is already in the
// new reference then.
HRESULT ProjectionHelper::Project(IGeometry* geometry, ISpatialReference* to, ITransformation* transformation, int16_t* geographicMissing,
                                  int16_t* verticalMissing) {
    if (!factory) return E_PENDING;
    const auto shape = query<IDatumProjection2>(geometry);
    if (!shape) return E_INVALIDARG;
    VARIANT_BOOL isAware = VARIANT_FALSE;
    ComPtr<ISpatialReference> from;
    if (const auto heights = query<IZAwareGeometry>(geometry)) heights->get_ZAware(&isAware);
    RETURN_IF_FAILED(geometry->get_SpatialReference(&from));
    // Heights are converted only if the geometry has them and both references have a vertical
    // system; otherwise only positions are projected.
    const bool withHeights = isAware && HasVCS(from.get()) && HasVCS(to);
    bool needsGeographic = isNeeded(factory.get(), false, from.get(), to),
         needsVertical = withHeights && isNeeded(factory.get(), true, from.get(), to);

    ComPtr<ITransformation> operation = transformation;
    norvTransformDirection direction = norvTransformForward;
    // A transformation from the caller is applied forward and without a test, and nothing is
    // reported as missing.
    if (operation) needsGeographic = needsVertical = false;
    else if (needsGeographic || needsVertical) {
        ComPtr<IEnvelope> extent;
        RETURN_IF_FAILED(geometry->get_Envelope(&extent));
        RETURN_IF_FAILED(FindTransformation(asFlag(needsVertical), from.get(), to, extent.get(), &operation, &direction));
        // If nothing covers the heights, a purely geographic transformation still improves the
        // positions. needsVertical stays set in that case: verticalMissing becomes VARIANT_TRUE,
        // and the method returns noVertical.
        if (!operation && needsVertical && needsGeographic)
            RETURN_IF_FAILED(FindTransformation(VARIANT_FALSE, from.get(), to, extent.get(), &operation, &direction));
        if (operation) {  // a transformation that changes heights serves both purposes
            needsGeographic = false;
            needsVertical = needsVertical && !query<IHVCompositeDatumTransformation>(operation);
        }
    }
    {
        // Limited to this block, so that it ends right after the projection.
        const HVTransformHelper allowHeights(withHeights);
        const int32_t flags = norvProjectDensified | (withHeights ? norvProjectVertical : 0);
        RETURN_IF_FAILED(shape->ProjectFlaggedWith(to, direction, operation.get(), VARIANT_FALSE, 0, 0, flags));
    }
    if (geographicMissing) *geographicMissing = asFlag(needsGeographic);
    if (verticalMissing) *verticalMissing = asFlag(needsVertical);
    return missing(needsGeographic, needsVertical);
}

HRESULT ProjectionHelper::Project(IGeometry* geometry, ISpatialReference* to, int16_t* geographicMissing, int16_t* verticalMissing) {
    // Without a given transformation, the other overload looks one up itself.
    return Project(geometry, to, nullptr, geographicMissing, verticalMissing);
}

}

}
