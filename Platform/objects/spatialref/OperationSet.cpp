/*
 * Keeps an ordered list of geographic transformations with their directions, and looks up the one
 * that connects two systems. Set, Find and Remove recognise a transformation by its value, while
 * Get and GetHV search by the systems at its two ends. Next and NextHV walk the list with separate
 * cursors, which Reset sets back to the start and Remove adjusts. The mutex guards the list and
 * both cursors; indexOf and between do not lock, so their callers must. A small holder class for
 * such a set is registered here too.
 */
#include "objects/spatialref/OperationSet.h"
#include <algorithm>
#include "com/factory.h"
#include "objects/spatialref/DefinedSystem.h"
#include "objects/spatialref/SystemDefinition.h"

inline namespace tessarin {

static const RegisterClass<OperationSet> registration{CLSID_GeoTransformationOperationSet, L"GeoTransformationOperationSet"};

namespace {

using Guard = std::lock_guard<std::recursive_mutex>;

// The cheap identity test comes first. An object without IClone, or a comparison that fails,
// counts as unequal.
bool equalTransformations(IGeoTransformation* a, IGeoTransformation* b) {
    if (sameObject(a, b)) return true;
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto first = query<IClone>(a);
    return first && first->IsEqual(query<IClone>(b).get(), &equal) >= 0 && equal;
}

// A transformation connects two geographic systems, regardless of their vertical systems.
bool sameSystem(ISpatialReference* a, ISpatialReference* b) {
    const auto first = query<IDefinedSystem>(a), second = query<IDefinedSystem>(b);
    // A system without a definition matches nothing, not even another one without a definition.
    return first && second && first->definition() && second->definition()
           && first->definition()->geographic->sameAs(*second->definition()->geographic);
}

// Keeps a reference to the set and not a copy, so changes made to the set later are visible
// through the holder.
class TransformationHolder final : public ComObject<TransformationHolder, ITransformationHolder> {
public:
    HRESULT putref_Transformations(IGeoTransformationOperationSet* set, int32_t) override {
        transformations = set;
        return S_OK;
    }
    HRESULT get_Transformations(IGeoTransformationOperationSet** set) override { return transformations.copyTo(set); }
private:
    ComPtr<IGeoTransformationOperationSet> transformations;
};
const RegisterClass<TransformationHolder> holderRegistration{CLSID_TransformationHolder, L"TransformationHolder"};

}

std::vector<OperationSet::Entry> OperationSet::copyOfEntries() const {
    const Guard guard(lock);
    return entries;
}

// The cursors keep their default of 0, so a walk over the copy starts at its beginning, wherever
// the original stands.
OperationSet::OperationSet(const OperationSet& other) : entries(other.copyOfEntries()) {}

OperationSet& OperationSet::operator=(const OperationSet& other) {
    // The other set is copied before this one is locked. The two locks are never held together, so
    // two threads assigning a to b and b to a cannot block each other, and self-assignment works.
    auto newEntries = other.copyOfEntries();
    const Guard guard(lock);
    entries = std::move(newEntries);
    // The cursors counted entries of the old list and mean nothing in the new one.
    next = nextHV = 0;
    return *this;
}

// The direction is part of the identity: the same transformation may be listed once forward and
// once in reverse.
int32_t OperationSet::indexOf(norvTransformDirection direction, IGeoTransformation* transformation) const {
    for (size_t i = 0; i < entries.size(); ++i)
        if (entries[i].direction == direction && equalTransformations(entries[i].transformation.get(), transformation)) return int32_t(i);
    return -1;
}

HRESULT OperationSet::get_Count(int32_t* count) {
    if (!count) return E_POINTER;
    const Guard guard(lock);
    *count = int32_t(entries.size());
    return S_OK;
}

// The first fitting entry wins, so the order of adding decides between several. The direction
// reported follows from the ends of the transformation and not from the direction stored in the
// entry: one from A to B answers a request from B to A with norvTransformReverse.
ComPtr<IGeoTransformation> OperationSet::between(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, bool withHeights,
                                                 norvTransformDirection* direction) const {
    for (const Entry& entry : entries) {
        if (entry.withHeights != withHeights) continue;
        ComPtr<IGeographicCoordinateSystem> first, second;
        // An entry that cannot name its systems is passed over, so that it does not end the
        // search.
        if (entry.transformation->QuerySystems(&first, &second) < 0) continue;
        const bool forward = sameSystem(first.get(), from) && sameSystem(second.get(), to);
        if (!forward && !(sameSystem(first.get(), to) && sameSystem(second.get(), from))) continue;
        if (direction) *direction = forward ? norvTransformForward : norvTransformReverse;
        return entry.transformation;
    }
    return nullptr;
}

HRESULT OperationSet::Get(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                          IGeoTransformation** transformation) {
    RETURN_IF_FAILED(answer(nullptr, transformation));
    if (!from || !to) return E_INVALIDARG;
    const Guard guard(lock);
    // A transformation without heights is preferred, even if one with heights was added earlier.
    // The direction may be null, and is left unchanged if nothing is found.
    ComPtr<IGeoTransformation> found = between(from, to, false, direction);
    if (!found) found = between(from, to, true, direction);
    return found.copyTo(transformation);
}

HRESULT OperationSet::GetHV(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                            IHVCompositeDatumTransformation** transformation) {
    RETURN_IF_FAILED(answer(nullptr, transformation));
    if (!from || !to) return E_INVALIDARG;
    // S_OK is returned even if nothing is found, so callers have to test the pointer.
    const Guard guard(lock);
    *transformation = query<IHVCompositeDatumTransformation>(between(from, to, true, direction)).detach();
    return S_OK;
}

HRESULT OperationSet::Reset() {
    const Guard guard(lock);
    next = nextHV = 0;
    return S_OK;
}

HRESULT OperationSet::Next(norvTransformDirection* direction, IGeoTransformation** transformation) {
    if (!direction || !transformation) return E_POINTER;
    *transformation = nullptr;
    const Guard guard(lock);
    // The cursor stays at the end, so an entry added after S_FALSE is returned by the following
    // call.
    if (next >= entries.size()) return S_FALSE;
    *direction = entries[next].direction;
    return entries[next++].transformation.copyTo(transformation);
}

HRESULT OperationSet::NextHV(norvTransformDirection* direction, IHVCompositeDatumTransformation** transformation) {
    if (!direction || !transformation) return E_POINTER;
    *transformation = nullptr;
    // Entries without heights are skipped here, and only nextHV moves: a walk with Next is not
    // disturbed.
    const Guard guard(lock);
    while (nextHV < entries.size() && !entries[nextHV].withHeights) ++nextHV;
    if (nextHV >= entries.size()) return S_FALSE;
    *direction = entries[nextHV].direction;
    *transformation = query<IHVCompositeDatumTransformation>(entries[nextHV++].transformation).detach();
    return S_OK;
}

// The result is written before a null transformation is refused, so it is false along with
// E_INVALIDARG.
HRESULT OperationSet::Find(norvTransformDirection direction, IGeoTransformation* transformation, VARIANT_BOOL* found) {
    if (!found) return E_POINTER;
    const Guard guard(lock);
    *found = asVariantBool(transformation && indexOf(direction, transformation) >= 0);
    return transformation ? S_OK : E_INVALIDARG;
}

HRESULT OperationSet::Set(norvTransformDirection direction, IGeoTransformation* transformation) {
    if (!transformation) return E_INVALIDARG;
    return guarded([&] {
        const Guard guard(lock);
        // An equal entry with the same direction is not added twice. Whether the transformation
        // handles heights is asked once, here, and kept for the searches.
        if (indexOf(direction, transformation) < 0)
            entries.push_back({direction, transformation, bool(query<IHVCompositeDatumTransformation>(transformation))});
    });
}

HRESULT OperationSet::Remove(norvTransformDirection direction, IGeoTransformation* transformation) {
    if (!transformation) return E_INVALIDARG;
    const Guard guard(lock);
    const int32_t index = indexOf(direction, transformation);
    if (index < 0) return S_FALSE;
    entries.erase(entries.begin() + index);
    // Entries behind the removed one move up by one, and a cursor beyond it has to follow. With A,
    // B, C, D and next at 2, removing A leaves next at 1, which is still C. Removing C leaves next
    // at 2, which is now D.
    for (size_t* cursor : {&next, &nextHV})
        if (*cursor > size_t(index)) --*cursor;
    return S_OK;
}

HRESULT OperationSet::FindHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation, VARIANT_BOOL* found) {
    return Find(direction, transformation, found);
}
HRESULT OperationSet::SetHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation) {
    return Set(direction, transformation);
}

// The order of the entries matters, the cursors do not. Working on copies means that neither lock
// is held while transformations compare themselves.
bool OperationSet::equals(const OperationSet& other) const {
    const std::vector<Entry> entries1 = copyOfEntries(), entries2 = other.copyOfEntries();
    return std::equal(entries1.begin(), entries1.end(), entries2.begin(), entries2.end(), [](const Entry& a, const Entry& b) {
        return a.direction == b.direction && equalTransformations(a.transformation.get(), b.transformation.get());
    });
}

}
