/*
 * Declares one list of transformations that serves two interfaces, one for transformations in
 * general and one for those that also handle heights. Both see the same entries, but each has its
 * own cursor for walking through them.
 */
#pragma once
#include <mutex>
#include <vector>
#include "objects/property/ValueObject.h"
#include "objects/spatialref/environment.h"

inline namespace tessarin {

// Pairs of a direction and a transformation, in the order in which they were added. Thread-safe, since threads share the default set.
class OperationSet final : public ValueObject<OperationSet, IGeoTransformationOperationSet, IHVTransformationOperationSet> {
public:
    OperationSet() = default;
    // Copying is written out because a mutex cannot be copied: each set has its own.
    OperationSet(const OperationSet& other);
    OperationSet& operator=(const OperationSet& other);

    HRESULT get_Count(int32_t* count) override;
    HRESULT Get(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                IGeoTransformation** transformation) override;
    HRESULT Reset() override;
    HRESULT Next(norvTransformDirection* direction, IGeoTransformation** transformation) override;
    HRESULT Find(norvTransformDirection direction, IGeoTransformation* transformation, VARIANT_BOOL* found) override;
    HRESULT Set(norvTransformDirection direction, IGeoTransformation* transformation) override;
    HRESULT Remove(norvTransformDirection direction, IGeoTransformation* transformation) override;

    HRESULT GetHV(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, norvTransformDirection* direction,
                  IHVCompositeDatumTransformation** transformation) override;
    HRESULT NextHV(norvTransformDirection* direction, IHVCompositeDatumTransformation** transformation) override;
    HRESULT FindHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation, VARIANT_BOOL* found) override;
    HRESULT SetHV(norvTransformDirection direction, IHVCompositeDatumTransformation* transformation) override;

    bool equals(const OperationSet& other) const;

private:
    struct Entry {
        norvTransformDirection direction;
        ComPtr<IGeoTransformation> transformation;
        // Whether the transformation also offers IHVCompositeDatumTransformation.
        bool withHeights;
    };
    // Returns -1 if there is no such entry. The caller must hold the lock, also for between.
    int32_t indexOf(norvTransformDirection direction, IGeoTransformation* transformation) const;
    ComPtr<IGeoTransformation> between(IGeographicCoordinateSystem* from, IGeographicCoordinateSystem* to, bool withHeights,
                                       norvTransformDirection* direction) const;
    std::vector<Entry> copyOfEntries() const;

    // Mutable, so that const methods can lock. Recursive, so that a thread already holding it may
    // call the set again.
    mutable std::recursive_mutex lock;
    std::vector<Entry> entries;
    // Index of the entry to be returned next, from 0 to the number of entries. The position
    // belongs to the set, so all its callers share it.
    size_t next = 0, nextHV = 0;
};

}
