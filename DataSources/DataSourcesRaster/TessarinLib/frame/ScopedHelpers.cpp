/*
 * Pairs changes of locks, settings and cache entries with their reversal at the end of a scope.
 * Constructors note the old value or the acquired object in members, and destructors take a null
 * or empty member as the sign that there is nothing to undo. Two classes differ:
 * LeftLongitudeResetHelper starts with a call of reset, and MultithreadedCommanderHelper does its
 * work in the destructor.
 */
#include "frame/ScopedHelpers.h"

inline namespace tessarin {

LocaleC::LocaleC() {
    const locale_t copy = duplocale(uselocale(nullptr));
    // On success newlocale takes over the copy, so that only own is freed later; on failure the
    // copy is still ours to free. Categories other than the numeric one stay as the thread had
    // them.
    own = copy ? newlocale(LC_NUMERIC_MASK, "C", copy) : nullptr;
    if (own) previous = uselocale(own);
    else if (copy) freelocale(copy);
}

LocaleC::~LocaleC() {
    if (!own) return;
    // The thread has to leave the locale before it is freed.
    uselocale(previous);
    freelocale(own);
}

FormatControlHelper::FormatControlHelper(bool enable) {
    if (!enable || FAILED(HxCreateInstance(CLSID_RasterFormatCatalogue, control))) return;
    control->get_Control(&saved);
    control->put_Control(1);
}

FormatControlHelper::~FormatControlHelper() {
    if (control) control->put_Control(saved);
}

RasterLockHelper::RasterLockHelper(std::recursive_mutex* section) : section(section) {
    if (section) section->lock();
}

RasterLockHelper::~RasterLockHelper() {
    if (section) section->unlock();
}

MultiresolutionDatasetHelper::MultiresolutionDatasetHelper(IRaster* raster) {
    ComPtr<IRasterDataset> rasterDataset;
    if (const auto source = query<IRaster2>(raster)) source->get_RasterDataset(&rasterDataset);
    dataset = query<IMultiresolutionDataset>(rasterDataset);
    if (dataset) dataset->put_CellSize(-1.0);
}

MultiresolutionDatasetHelper::~MultiresolutionDatasetHelper() {
    // No earlier cell size was noted, so the dataset is reset instead of being given one back.
    if (dataset) dataset->Reset();
}

RemoveProgressor::RemoveProgressor(ITrackCancel* tracker) : tracker(tracker) {
    if (tracker) tracker->get_Progressor(&progressor);
    if (const auto stepProgressor = query<IStepProgressor>(progressor)) {
        stepProgressor->put_Position(0);
        stepProgressor->Hide();
    }
}

RemoveProgressor::~RemoveProgressor() {
    // The constructor leaves the progressor attached. Putting it back undoes a replacement made
    // within the scope, but does not show it again.
    if (tracker) tracker->put_Progressor(progressor.get());
}

RasterObjectCacheHelper::RasterObjectCacheHelper(const wchar_t* key, IUnknown* object) {
    ComPtr<IRasterObjectCache> cache;
    if (!object || FAILED(HxCreateInstance(CLSID_RasterObjectCache, cache))) return;
    // Set only once the cache is available, since the destructor removes whatever key it finds
    // here. A helper that entered nothing thus leaves another helper's entry with the same key
    // alone.
    entered = Variant(key);
    cache->Add(entered, object);
}

RasterObjectCacheHelper::RasterObjectCacheHelper(const wchar_t* key, const wchar_t* path) {
    ComPtr<IRasterObjectCache> cache;
    ComPtr<IValueHolder> holder;
    if (!path || !*path || FAILED(HxCreateInstance(CLSID_RasterObjectCache, cache)) || FAILED(HxCreateInstance(CLSID_ValueHolder, holder)))
        return;
    // The cache takes objects, so the path is wrapped in one.
    holder->put_Value(Variant(path));
    entered = Variant(key);
    cache->Add(entered, holder.get());
}

RasterObjectCacheHelper::~RasterObjectCacheHelper() {
    ComPtr<IRasterObjectCache> cache;
    if (!entered.IsEmpty() && SUCCEEDED(HxCreateInstance(CLSID_RasterObjectCache, cache))) cache->Remove(entered);
}

namespace RasterUtil {

HVTransformHelper::HVTransformHelper(bool enable) {
    if (FAILED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, setting))) return;
    setting->get_AllowHVTransformations(&saved);
    setting->put_AllowHVTransformations(enable ? VARIANT_TRUE : VARIANT_FALSE);
}

HVTransformHelper::~HVTransformHelper() { Restore(); }

void HVTransformHelper::Restore() {
    if (setting) setting->put_AllowHVTransformations(saved);
    // Keeps the destructor from writing the saved value a second time, over changes made after an
    // explicit Restore.
    setting.reset();
}

LeftLongitudeResetHelper::~LeftLongitudeResetHelper() { reset(nullptr); }

void LeftLongitudeResetHelper::reset(IGeographicCoordinateSystem* next) {
    // The old system is restored before the next one is read. If both are the same, with -180
    // saved and 0 set since, -180 is put back first and then saved again.
    if (system) system->put_LeftLongitude(VARIANT_TRUE, saved);
    system = query<IGeographicHorizon>(next);
    if (system) system->get_LeftLongitude(VARIANT_TRUE, &saved);
}

MultithreadedCommanderHelper::MultithreadedCommanderHelper(IMultithreadedCommander* commander, IRasterCommand* command)
    : commander(commander), command(command) {}

MultithreadedCommanderHelper::~MultithreadedCommanderHelper() {
    if (!commander) return;
    // Added before Run, so that this run includes it. Without a command, the commander still runs.
    if (command) commander->Add(command.get());
    commander->Run();
}

}

}
