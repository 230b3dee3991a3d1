/*
 * Creates spatial references from codes, text and files, and finds or checks the transformations
 * between them. Each way of creating a reference first yields a ReferenceDefinition, which
 * returnReference turns into an object of the interface asked for. The transformation methods
 * reduce both references to their definitions with Ends, decide whether a shift is needed, and
 * leave the search to findDatumPipeline. The default transformation set and the flag for height
 * transformations are shared by all instances.
 */
#include <ogr_srs_api.h>
#include <cpl_string.h>
#include <atomic>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/spatialref/CoordinateSystems.h"
#include "objects/spatialref/GeoTransformation.h"
#include "objects/spatialref/OperationSet.h"
#include "objects/spatialref/Projection.h"
#include "objects/geometry/geometry.h"
#include "os/files.h"

inline namespace tessarin {

namespace {

// One state for all instances.
std::atomic<bool> allowHVTransformations = false;
// Created at the first call and never deleted, so no destructor runs at program exit while a
// client may still hold the set.
OperationSet& defaultTransformations() {
    static OperationSet* const set = new OperationSet;
    return *set;
}

// Fails with E_INVALIDARG in two cases: the definition is empty, or the reference is of another
// kind than T, such as a projected code passed to CreateGeographicCoordinateSystem. It does not
// touch out when it fails, so callers clear it first.
template <class T> HRESULT returnReference(const ReferenceDefinition& definition, T** out) {
    const auto reference = query<T>(makeReference(definition));
    if (!reference) return E_INVALIDARG;
    return reference.copyTo(out);
}

// The keyword lines of the oldest projection files: "Projection UTM", "Zone 33", …
ReferenceDefinition referenceFromKeywords(const std::string& text) {
    // Both characters separate lines and empty pieces are dropped, so files with either line
    // ending give the same list. The import needs this null-terminated list, one string per line.
    const std::unique_ptr<char*, decltype(&CSLDestroy)> lines(CSLTokenizeString2(text.c_str(), "\r\n", 0), CSLDestroy);
    const std::unique_ptr<void, decltype(&OSRDestroySpatialReference)> system(OSRNewSpatialReference(nullptr), OSRDestroySpatialReference);
    char* wkt = nullptr;
    ReferenceDefinition result;
    if (OSRImportFromESRI(system.get(), lines.get()) == OGRERR_NONE && OSRExportToWkt(system.get(), &wkt) == OGRERR_NONE && wkt)
        result = referenceFromText(wkt);
    // Freed outside the condition because the export may have allocated text even where the
    // condition fails; null is allowed here.
    CPLFree(wkt);
    return result;
}

ReferenceDefinition readText(const std::string& text) {
    // The usual text form is tried first. Only if that fails are the first 10 characters, the
    // length of "Projection", compared without regard to case. Other text gives an empty
    // definition, which returnReference reports as E_INVALIDARG.
    if (const ReferenceDefinition found = referenceFromText(text)) return found;
    return CompareNoCase(String816(std::string_view(text).substr(0, 10)), L"Projection") == 0 ? referenceFromKeywords(text)
                                                                                              : ReferenceDefinition{};
}

struct Ends {  // the references that a transformation connects; null if either is undefined or unknown
    const SystemDefinition *from = nullptr, *to = nullptr;
    const VerticalDefinition *fromVertical = nullptr, *toVertical = nullptr;
    Ends(ISpatialReference* a, ISpatialReference* b) {
        const auto first = query<IDefinedSystem>(a), second = query<IDefinedSystem>(b);
        // Leaves before the first assignment, so from and to are either both set or both null.
        // That is why later code tests only one of them. The vertical definitions can still be
        // null when these two are set.
        if (!first || !second || !first->definition() || !second->definition()) return;
        from = first->definition();
        to = second->definition();
        fromVertical = first->verticalDefinition();
        toVertical = second->verticalDefinition();
    }
    // Heights need a shift only if both sides have a vertical system and these differ. Otherwise
    // the underlying geographic systems decide: UTM zones 32 and 33 on WGS 84 need no
    // transformation, because only the projection differs.
    bool isNeeded(bool vertical) const {
        if (!from) return false;
        return vertical ? fromVertical && toVertical && !fromVertical->sameAs(*toVertical) : !from->geographic->sameAs(*to->geographic);
    }
};

// Turns an extent into degrees for the search. Where that is impossible, for example because the
// extent has no defined reference, a default envelope comes back instead of an error, so the
// search still runs.
WKSEnvelope inDegrees(IEnvelope* extent) {
    WKSEnvelope area;
    if (!extent) return area;
    ComPtr<ISpatialReference> reference;
    extent->get_SpatialReference(&reference);
    extent->QueryWKSEnvelope(&area);
    const auto definedSystem = query<IDefinedSystem>(reference);
    if (!definedSystem || !definedSystem->definition()) return {};
    // The target is the definition's own system in degrees, so no transformation has to be passed
    // to the projection below.
    const auto degrees = makeReference({definedSystem->definition()->inDegrees});
    Projection projection;
    // projectBox changes area in place, so after a failure its contents must not be returned.
    if (Projection::find(reference.get(), degrees.get(), nullptr, false, projection) < 0 || !projection.projectBox(area)) return {};
    return area;
}

class SpatialReferenceEnvironment final
    : public ComObject<SpatialReferenceEnvironment, ISpatialReferenceFactory2, IDefaultTransformations, ITransformationSettings> {
public:
    HRESULT CreateSpatialReference(int32_t code, ISpatialReference** reference) override { return create(code, reference); }
    HRESULT CreateGeographicCoordinateSystem(int32_t code, IGeographicCoordinateSystem** system) override { return create(code, system); }
    HRESULT CreateProjectedCoordinateSystem(int32_t code, IProjectedCoordinateSystem** system) override { return create(code, system); }

    HRESULT CreateVerticalCoordinateSystem(int32_t code, IVerticalCoordinateSystem** system) override {
        // Clears the result first, so that the error returns below leave null behind and not an
        // old pointer. The other creating methods do the same.
        RETURN_IF_FAILED(answer(nullptr, system));
        return guarded([&]() -> HRESULT {
            const VerticalDefinition* definition = verticalFromCode(code);
            if (!definition) return E_INVALIDARG;
            *system = makeObject<VerticalSystem>(definition).detach();
            return S_OK;
        });
    }

    HRESULT CreateFromText(BSTR text, ISpatialReference** reference) override {
        RETURN_IF_FAILED(answer(nullptr, reference));
        if (!text) return E_INVALIDARG;
        return guarded([&] { return returnReference(readText(String(text).ToUtf8()), reference); });
    }

    HRESULT CreateFromFile(BSTR path, ISpatialReference** reference) override {
        RETURN_IF_FAILED(answer(nullptr, reference));
        if (!path) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            File file(path);
            if (!file.Open(1, 1, 0, 0, 0)) return STG_E_FILENOTFOUND;
            // a projection file has a few thousand characters
            std::string text(size_t(std::min<int64_t>(file.GetLength64(), 1 << 20)), '\0');
            // Read may deliver less than asked for or a negative number. Cutting the text to what
            // arrived keeps filler zeros out of the parser, and a failed read becomes empty text.
            text.resize(size_t(std::max(0, file.Read(text.data(), int32_t(text.size())))));
            return returnReference(readText(String816(std::string_view(text)).ToUtf8()), reference);
        });
    }

    // Finding nothing is no error: the transformation stays null if none is needed or none is
    // available. Callers have to test the pointer as well as the status.
    HRESULT FindTransformation(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                               ITransformation** transformation, norvTransformDirection* direction) override {
        RETURN_IF_FAILED(answer(nullptr, transformation));
        // The search runs from the first reference to the second, so the direction is always
        // forward. Callers may pass null if they don't need it.
        if (direction) *direction = norvTransformForward;
        return guarded([&] {
            const Ends ends(from, to);
            if (!ends.isNeeded(vertical)) return;
            // Without heights, both vertical definitions are passed as null, so that the search
            // compares the horizontal systems alone.
            const DatumPipeline found = findDatumPipeline(*ends.from, vertical ? ends.fromVertical : nullptr, *ends.to,
                                                          vertical ? ends.toVertical : nullptr, inDegrees(extent));
            if (!found.text.empty()) *transformation = makeTransformation(found, vertical).detach();
        });
    }

    // Gives a list of at most one entry, the best match of FindTransformation. A maximum of 0
    // gives an empty list without a search.
    HRESULT ListTransformations(int32_t maximum, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, int32_t,
                                IArray** list) override {
        RETURN_IF_FAILED(answer(nullptr, list));
        ComPtr<IArray> result;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, result));
        const Ends ends(from, to);
        // Differing heights take precedence: one search then covers the horizontal and the
        // vertical shift together. A horizontal search is made only if the heights need nothing.
        const bool movesHeights = ends.isNeeded(true);
        if (maximum != 0 && (movesHeights || ends.isNeeded(false))) {
            ComPtr<ITransformation> transformation;
            norvTransformDirection direction = norvTransformForward;
            RETURN_IF_FAILED(FindTransformation(asVariantBool(movesHeights), from, to, extent, &transformation, &direction));
            if (transformation) RETURN_IF_FAILED(result->Add(transformation.get()));
        }
        return result.copyTo(list);
    }

    // Hands out the shared set itself, so a change made through one instance is seen by the
    // others.
    HRESULT get_Transformations(IGeoTransformationOperationSet** set) override {
        return ComPtr<IGeoTransformationOperationSet>(&defaultTransformations()).copyTo(set);
    }
    HRESULT get_AllowHVTransformations(VARIANT_BOOL* allow) override {
        return answer(allowHVTransformations.load(), allow);
    }
    HRESULT put_AllowHVTransformations(VARIANT_BOOL allow) override {
        allowHVTransformations = allow != 0;
        return S_OK;
    }
    // Undefined or unknown references give false, not an error.
    HRESULT IsTransformationNeeded(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to, VARIANT_BOOL* needed) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, needed));
        return guarded([&] { *needed = asVariantBool(Ends(from, to).isNeeded(vertical)); });
    }
    HRESULT IsTransformationApplicable(VARIANT_BOOL vertical, ISpatialReference* from, ISpatialReference* to,
                                       ITransformation* transformation, VARIANT_BOOL* fits) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, fits));
        return guarded([&]() -> HRESULT {
            const Ends ends(from, to);
            const auto shift = query<IGeoTransformation>(transformation);
            // These cases leave the answer at false and still succeed: an undefined end, an object
            // that is no datum transformation, or a request for heights with a transformation that
            // handles only positions.
            if (!ends.from || !shift || (vertical && !query<IHVCompositeDatumTransformation>(shift))) return S_OK;
            ComPtr<IGeographicCoordinateSystem> first, second;
            RETURN_IF_FAILED(shift->QuerySystems(&first, &second));
            const Ends shiftEnds(first.get(), second.get());
            if (!shiftEnds.from) return S_OK;
            // Only the geographic systems count, so projected references fit too. A transformation
            // from A to B also fits references given as B and A, since it can be run in the
            // inverse direction.
            const SystemDefinition &a = *shiftEnds.from->geographic, &b = *shiftEnds.to->geographic, &source = *ends.from->geographic,
                                   &target = *ends.to->geographic;
            *fits = asVariantBool((a.sameAs(source) && b.sameAs(target)) || (a.sameAs(target) && b.sameAs(source)));
            return S_OK;
        });
    }

private:
    template <class T> static HRESULT create(int32_t code, T** out) {
        RETURN_IF_FAILED(answer(nullptr, out));
        const HRESULT status = guarded([&] { return returnReference(referenceFromCode(code), out); });
        ComPtr<IErrorChain> chain;
        // The error chain only adds an explanation. If it cannot be created, the caller still gets
        // the original status.
        if (SUCCEEDED(status) || FAILED(HxCreateInstance(CLSID_ErrorChain, chain))) return status;
        return guarded([&] {
            const String reason = String().Format(L"There is no suitable coordinate system with the code %d.", code);
            // What Add returns becomes the result of the create call, which is why the failed
            // status is passed to it.
            return chain->Add(status, 0, L"SpatialReferenceEnvironment"_bstr, T::iid, BString(reason));
        });
    }
};

// The constructor of this constant registers the class while the program or library is loaded,
// before a client can ask for it.
const RegisterClass<SpatialReferenceEnvironment> registration{CLSID_SpatialReferenceEnvironment, L"SpatialReferenceEnvironment"};

}

}
