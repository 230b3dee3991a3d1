/*
 * Finds datum transformations with PROJ, stores them and applies them to points. findDatumPipeline
 * picks an operation and keeps it as a string in a DatumPipeline, and makeTransformation wraps
 * that in a COM object for positions alone or for positions with heights. The objects keep only
 * the string; threadPipeline turns it into a PROJ object when points are transformed or the string
 * is checked. Each thread has its own cache of these, so a transformation can be used from several
 * threads without sharing PROJ state.
 */
#include "objects/spatialref/GeoTransformation.h"
#include <proj_experimental.h>
#include <algorithm>
#include <cmath>
#include <unordered_map>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/spatialref/CoordinateSystems.h"
#include "objects/spatialref/PointsOnly.h"
#include "objects/spatialref/Projection.h"

inline namespace tessarin {

namespace {

// The PROJ object of a pipeline, created once per thread; null if a grid is missing or the string is invalid.
PJ* threadPipeline(const std::string& text) {
    // Thread-local objects are destroyed in the reverse order of their construction, so this call
    // has to come before the map is created.
    projContext();  // has to outlive the pipelines
    thread_local std::unordered_map<std::string, ProjObject> pipelines;
    // Failures are cached as null too, so an unusable string is not parsed again for each batch of
    // points.
    if (const auto found = pipelines.find(text); found != pipelines.end()) return found->second.get();
    // The 101st distinct string empties the whole cache. Pointers returned earlier in this thread
    // are then invalid, so callers must not keep one across another call.
    if (pipelines.size() >= 100) pipelines.clear();
    ProjObject pipeline(text.empty() ? nullptr : proj_create(projContext(), text.c_str()));
    // proj_create also accepts definitions of coordinate systems, such as "EPSG:4326", and Define
    // passes on whatever text its caller supplies.
    if (pipeline && proj_get_type(pipeline.get()) != PJ_TYPE_OTHER_COORDINATE_OPERATION
        && proj_get_type(pipeline.get()) != PJ_TYPE_CONVERSION && proj_get_type(pipeline.get()) != PJ_TYPE_TRANSFORMATION
        && proj_get_type(pipeline.get()) != PJ_TYPE_CONCATENATED_OPERATION)
        pipeline.reset();  // a coordinate system, not a transformation
    return pipelines.emplace(text, std::move(pipeline)).first->second.get();
}

PJ_DIRECTION toPj(norvTransformDirection direction) { return direction == norvTransformForward ? PJ_FWD : PJ_INV; }

const SystemDefinition* definitionOf(IUnknown* system) {
    const auto definedSystem = query<IDefinedSystem>(system);
    return definedSystem ? definedSystem->definition() : nullptr;
}

// Changes the height unit of a compound system to metres, the unit that points use here. With
// heights in feet, the pipeline would otherwise read 30.48 m as 30.48 feet. Systems without
// heights are returned as they are, and so is the original if the change fails.
ProjObject withMetres(ProjObject system) {
    if (!system || proj_get_type(system.get()) != PJ_TYPE_COMPOUND_CRS) return system;
    ProjObject inMetres(proj_crs_alter_cs_linear_unit(projContext(), system.get(), "metre", 1, "EPSG", "9001"));
    return inMetres ? std::move(inMetres) : std::move(system);
}

// Holds all that both kinds of transformation share; they differ only in their interface and in
// whether they accept points with heights.
template <class Self, class Kind> class Transformation
    : public PointsOnly<PersistentObject<Self, Kind, ITransformationUsability, ITransformationEnabled, ITransformationRestored>> {
public:
    HRESULT TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) override {
        return guarded([&] { return pipeline.transform(direction, count, in, out); });
    }

    HRESULT get_Name(BSTR* name) override { return answer(pipeline.name, name); }
    HRESULT QuerySystems(IGeographicCoordinateSystem** from, IGeographicCoordinateSystem** to) override {
        if (!from || !to) return E_POINTER;
        pipeline.from.copyTo(from);
        return pipeline.to.copyTo(to);
    }
    HRESULT Define(BSTR name, BSTR text, IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to) override {
        if (!text || !from || !to) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            DatumPipeline newPipeline{name, String(text).ToUtf8(), from, to};
            // The string is tried out before the member is replaced, so a refused definition
            // leaves the previous one working.
            if (!threadPipeline(newPipeline.text)) return E_INVALIDARG;
            pipeline = newPipeline;
            return S_OK;
        });
    }

    HRESULT IsUsable() override {
        // Fails for an object that was never defined, whose text is empty, and for a pipeline
        // whose grid is not installed.
        return guarded([&] { return threadPipeline(pipeline.text) ? S_OK : E_FAIL; });
    }
    HRESULT get_Enabled(VARIANT_BOOL* enabled) override { return answer(VARIANT_TRUE, enabled); }
    // Looks the transformation up again by name, so that a loaded object uses the pipeline that
    // the installed PROJ gives for it. Only the text is replaced. If the search finds nothing, the
    // saved text stays in use.
    HRESULT Restored() override {
        return guarded([&] {
            const SystemDefinition *from = definitionOf(pipeline.from.get()), *to = definitionOf(pipeline.to.get());
            if (!from || !to || pipeline.name.IsEmpty()) return;
            const DatumPipeline newPipeline = findDatumPipeline(*from, pipeline.fromVertical, *to, pipeline.toVertical, {}, pipeline.name);
            if (!newPipeline.text.empty()) pipeline.text = newPipeline.text;
        });
    }

    bool equals(const Self& other) const { return pipeline.sameAs(other.pipeline); }
    HRESULT save(IStream* stream) const { return pipeline.save(stream); }
    HRESULT load(IStream* stream) { return pipeline.load(stream); }

    // Public because makeTransformation fills it directly after creating the object.
    DatumPipeline pipeline;
};

class GeoTransformation final : public Transformation<GeoTransformation, IGeoTransformation> {
public:
    static constexpr GUID classId = CLSID_GeoTransformation;
};

class HVTransformation final : public Transformation<HVTransformation, IHVCompositeDatumTransformation> {
public:
    static constexpr GUID classId = CLSID_HVTransformation;
    HRESULT TransformPointsZ(norvTransformDirection direction, int32_t count, WKSPointZ* points) override {
        return guarded([&] { return pipeline.transform(direction, count, points); });
    }
};

const RegisterClass<GeoTransformation> registration{CLSID_GeoTransformation, L"GeoTransformation"};
const RegisterClass<HVTransformation> registrationHV{CLSID_HVTransformation, L"HVTransformation"};

}

// The name is left out, so transformations with the same pipeline and systems are equal whatever
// they are called.
bool DatumPipeline::sameAs(const DatumPipeline& other) const {
    return text == other.text && equalReferences(from.get(), other.from.get()) && equalReferences(to.get(), other.to.get());
}

// Record: version 1, name, pipeline, both systems, both vertical systems.
HRESULT DatumPipeline::save(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
    RETURN_IF_FAILED(HxStreamWrite(stream, name));
    RETURN_IF_FAILED(HxStreamWrite(stream, String816(text)));
    RETURN_IF_FAILED(SaveObject(from.get(), stream, 0));
    RETURN_IF_FAILED(SaveObject(to.get(), stream, 0));
    // The vertical definitions are not objects and cannot be saved as such, so each is wrapped in
    // a temporary VerticalSystem. A missing one is saved as a null object, which keeps the number
    // of records constant.
    for (const VerticalDefinition* vertical : {fromVertical, toVertical}) {
        const ComPtr<VerticalSystem> system = vertical ? makeObject<VerticalSystem>(vertical) : nullptr;
        RETURN_IF_FAILED(SaveObject(system ? system->asUnknown() : nullptr, stream, 0));
    }
    return S_OK;
}

// Reads in exactly the order in which save writes. The values go straight into the members, so
// after a failure the pipeline may be half filled and must not be used.
HRESULT DatumPipeline::load(IStream* stream) {
    uint8_t version = 0;
    String pipeline;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, name));
    RETURN_IF_FAILED(HxStreamRead(stream, pipeline));
    text = pipeline.ToUtf8();
    RETURN_IF_FAILED(LoadObject(stream, from));
    RETURN_IF_FAILED(LoadObject(stream, to));
    for (const VerticalDefinition** vertical : {&fromVertical, &toVertical}) {
        ComPtr<IVerticalCoordinateSystem> system;
        RETURN_IF_FAILED(LoadObject(stream, system));
        // Takes the definition back out of the wrapper object; a null object gives a null
        // definition.
        const auto* verticalSystem = dynamic_cast<const VerticalSystem*>(system.get());
        *vertical = verticalSystem ? verticalSystem->definition : nullptr;
    }
    return S_OK;
}

HRESULT DatumPipeline::transform(norvTransformDirection direction, int32_t count, const double* in, double* out) const {
    if (count <= 0) return S_OK;
    if (!in || !out) return E_POINTER;
    PJ* const pipeline = threadPipeline(text);
    if (!pipeline) return E_FAIL;
    // PROJ works in place on out. Both pointers may be the same buffer, but buffers that overlap
    // only in part are not allowed.
    if (in != out) std::copy_n(in, 2 * size_t(count), out);
    constexpr size_t pair = 2 * sizeof(double);
    // The points are pairs x0, y0, x1, y1, so x starts at out and y one double later, both with a
    // stride of 16 bytes. Heights and times are absent, hence null with a count of 0.
    proj_trans_generic(pipeline, toPj(direction), out, pair, size_t(count), out + 1, pair, size_t(count), nullptr, 0, 0, nullptr, 0, 0);
    // PROJ marks points it cannot transform with infinity. Callers get NaN instead, and one bad
    // point does not fail the rest.
    for (size_t i = 0; i < 2 * size_t(count); ++i)
        if (!std::isfinite(out[i])) out[i] = NAN;
    return S_OK;
}

HRESULT DatumPipeline::transform(norvTransformDirection direction, int32_t count, WKSPointZ* points) const {
    if (count <= 0) return S_OK;
    if (!points) return E_POINTER;
    PJ* const pipeline = threadPipeline(text);
    if (!pipeline) return E_FAIL;
    for (int32_t i = 0; i < count; ++i) {
        // A missing height is NaN, which would spoil the whole point in PROJ. It is calculated
        // with 0 instead, and the result gets NaN as its height again.
        const bool hasHeight = !std::isnan(points[i].z);
        const PJ_COORD output = proj_trans(pipeline, toPj(direction), proj_coord(points[i].x, points[i].y, hasHeight ? points[i].z : 0, 0));
        const bool isFinite = std::isfinite(output.xyz.x) && std::isfinite(output.xyz.y);
        points[i] = isFinite ? WKSPointZ{output.xyz.x, output.xyz.y, hasHeight ? output.xyz.z : NAN} : WKSPointZ{NAN, NAN, NAN};
    }
    return S_OK;
}

DatumPipeline findDatumPipeline(const SystemDefinition& from, const VerticalDefinition* fromVertical, const SystemDefinition& to,
                                const VerticalDefinition* toVertical, const WKSEnvelope& area, const String& name) {
    PJ_CONTEXT* const context = projContext();
    const SystemDefinition &first = *from.inDegrees->canonical, &second = *to.inDegrees->canonical;
    // Both ends are taken in degrees, even if from or to is projected, because the pipeline
    // contains only the datum shift and not the projection.
    const ProjObject source = withMetres(projSystem(first, fromVertical)), target = withMetres(projSystem(second, toVertical));
    DatumPipeline best;
    if (!source || !target) return best;

    const std::unique_ptr<PJ_OPERATION_FACTORY_CONTEXT, decltype(&proj_operation_factory_context_destroy)> search(
        proj_create_operation_factory_context(context, nullptr), proj_operation_factory_context_destroy);
    // By default, PROJ keeps only operations that cover the whole area. This setting also admits
    // those that cover a part of it.
    proj_operation_factory_context_set_spatial_criterion(context, search.get(), PROJ_SPATIAL_CRITERION_PARTIAL_INTERSECTION);
    proj_operation_factory_context_set_grid_availability_use(context, search.get(),
                                                             PROJ_GRID_AVAILABILITY_DISCARD_OPERATION_IF_MISSING_GRID);
    // Ballpark operations ignore the difference between the datums. With them excluded, an empty
    // result tells the caller that no real shift is known.
    proj_operation_factory_context_set_allow_ballpark_transformations(context, search.get(), 0);
    WKSEnvelope searchArea = area;
    // Without a given area, the part that both areas of use share is searched. It is tested for
    // emptiness again below, and without an area the search has no spatial limit.
    if (searchArea.IsEmpty() && !from.areaOfUse.IsEmpty() && !to.areaOfUse.IsEmpty()) {
        searchArea = from.areaOfUse;
        searchArea.Intersect(to.areaOfUse);
    }
    if (!searchArea.IsEmpty()) {
        // Brings longitudes into the range -180 to 180. An area from 170 to 190 becomes 170 to
        // -170; west greater than east is how PROJ expects an area across the 180th meridian.
        const auto longitude = [](double x) { return std::remainder(x, 360); };
        // A full circle needs its own case: 0 to 360 would otherwise become 0 to 0, an area
        // without width.
        const bool isGlobal = searchArea.xmax - searchArea.xmin >= 360;
        proj_operation_factory_context_set_area_of_interest(context, search.get(), isGlobal ? -180 : longitude(searchArea.xmin),
                                                            std::max(searchArea.ymin, -90.0), isGlobal ? 180 : longitude(searchArea.xmax),
                                                            std::min(searchArea.ymax, 90.0));
    }
    const ProjList operations(proj_create_operations(context, source.get(), target.get(), search.get()));
    const int count = operations ? proj_list_get_count(operations.get()) : 0;
    // PROJ sorts the operations by relevance, so the loop stops at the first one that passes all
    // tests.
    for (int i = 0; i < count && best.text.empty(); ++i) {
        const ProjObject operation(proj_list_get(context, operations.get(), i));
        if (proj_coordoperation_has_ballpark_transformation(context, operation.get())) continue;
        const String operationName = String816(proj_get_name(operation.get()));
        if (!name.IsEmpty() && operationName != name) continue;
        // Many geographic systems put latitude first by definition. This step makes the pipeline
        // take and return longitude first, as the points here are stored.
        const ProjObject eastFirst(proj_normalize_for_visualization(context, operation.get()));
        const char* text = eastFirst ? proj_as_proj_string(context, eastFirst.get(), PJ_PROJ_5, nullptr) : nullptr;
        // Some operations cannot be written as a string, and some strings cannot be used here. A
        // successful test also leaves the pipeline in this thread's cache for the first
        // transformation.
        if (!text || !threadPipeline(text)) continue;
        // Copies the text, which belongs to eastFirst and is gone at the end of this pass.
        best.text = text;
        best.name = operationName;
        // These systems are made without heights; the vertical definitions are kept beside them in
        // the two fields below.
        best.from = makeObject<GeographicSystem>(from.geographic, nullptr);
        best.to = makeObject<GeographicSystem>(to.geographic, nullptr);
        best.fromVertical = fromVertical;
        best.toVertical = toVertical;
    }
    return best;
}

// withHeights chooses the class and so the interface. IsTransformationApplicable later relies on
// that interface to tell whether a transformation can change heights.
ComPtr<IGeoTransformation> makeTransformation(const DatumPipeline& pipeline, bool withHeights) {
    if (withHeights) {
        auto result = makeObject<HVTransformation>();
        result->pipeline = pipeline;
        return result;
    }
    auto result = makeObject<GeoTransformation>();
    result->pipeline = pipeline;
    return result;
}

}
