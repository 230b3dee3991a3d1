/*
 * Keeps a set of object ids in a vector that is sorted and freed of duplicates only when it is
 * read, which makes adding many ids cheap. Add merely appends, and values restores the order
 * before ids are counted, compared, intersected or saved. The function objectIds gives other code
 * the ids of an IFIDSet, straight from the vector for this class and by enumeration for another
 * one.
 */
#include "objects/table/ObjectIds.h"
#include <algorithm>
#include "com/factory.h"
#include "com/stream.h"
#include "objects/property/ValueObject.h"
#include "objects/streams/streams.h"
#include "objects/table/filters.h"

inline namespace tessarin {

namespace tables {
namespace {

class FIDSet final : public ValueObject<FIDSet, IFIDSet, IFIDSetOperations, IPersistStream> {
public:
    const std::vector<int64_t>& values() const {
        if (!sorted) {
            std::sort(ids.begin(), ids.end());
            ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
            // An enumeration goes on after the last id it returned, wherever that id is now. If 3
            // was returned from {3, 7} and then 5 and 1 are added, the vector becomes {1, 3, 5, 7}
            // and the position 2, so 5 is next and 1 is passed over.
            if (started) position = size_t(std::upper_bound(ids.begin(), ids.end(), lastId) - ids.begin());
            sorted = true;
        }
        return ids;
    }
    void copy(const FIDSet& other) { ids = other.values(); sorted = true; started = false; position = 0; }
    bool equals(const FIDSet& other) const { return values() == other.values(); }

    HRESULT Add(int64_t id) override {
        return guarded([&] {
            // Ids that arrive in ascending order never need a sort. With {4, 9}, 9 is dropped, 12
            // is appended and 6 clears the flag; from then on duplicates are also appended, until
            // values removes them.
            if (sorted && !ids.empty() && id <= ids.back()) {
                if (id == ids.back()) return S_OK;
                sorted = false;
            }
            ids.push_back(id);
            return S_OK;
        });
    }
    HRESULT Reset() override { position = 0; started = false; return S_OK; }
    HRESULT Next(int64_t* id) override {
        if (!id) return E_POINTER;
        if (position >= values().size()) return S_FALSE;
        *id = lastId = ids[position++];
        started = true;
        return S_OK;
    }
    HRESULT get_Count(int64_t* count) override { return answer(values().size(), count); }

    HRESULT Intersect(IFIDSet* other, IFIDSet** common) override {
        RETURN_IF_FAILED(answer(nullptr, common));
        if (!other) return E_INVALIDARG;
        return guarded([&] {
            const std::vector<int64_t> otherIds = objectIds(other);
            auto result = makeObject<FIDSet>();
            // Both inputs are ascending, as the algorithm requires. Its output is ascending too
            // and has no duplicates, so the new set may keep its initial sorted = true.
            std::set_intersection(values().begin(), values().end(), otherIds.begin(), otherIds.end(), std::back_inserter(result->ids));
            *common = result.detach();
            return S_OK;
        });
    }

    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_FIDSet, clsid); }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Save(IStream* stream, BOOL) override {
        if (!stream) return E_INVALIDARG;
        // The call of values also sorts the vector that the next line writes, so the record is the
        // count followed by ascending ids without duplicates.
        RETURN_IF_FAILED(HxStreamWrite(stream, int64_t(values().size())));
        for (const int64_t id : ids) RETURN_IF_FAILED(HxStreamWrite(stream, id));
        return S_OK;
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        int64_t count = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, count));
        if (count < 0) return E_FAIL;
        return guarded([&]() -> HRESULT {
            std::vector<int64_t> newIds;  // grows with the data: the count may be damaged
            for (int64_t i = 0; i < count; ++i) {
                int64_t id = 0;
                RETURN_IF_FAILED(HxStreamRead(stream, id));
                newIds.push_back(id);
            }
            // Only reached when all ids were read, so a stream that ends early leaves the set
            // unchanged. The order in the stream is not relied on.
            ids.swap(newIds);
            sorted = false;
            return Reset();
        });
    }

private:
    mutable std::vector<int64_t> ids;  // sorted on first use
    mutable bool sorted = true;
    mutable size_t position = 0;  // of the next id to return; `lastId` finds it again after others were added
    // Tells whether lastId holds an id that Next has returned since the last Reset.
    bool started = false;
    int64_t lastId = 0;
};
const RegisterClass<FIDSet> registration{CLSID_FIDSet, L"FIDSet"};

}

// A null set gives no ids. The result must be ascending because callers use it for binary searches
// and intersections.
std::vector<int64_t> objectIds(IFIDSet* set) {
    if (auto* setImpl = dynamic_cast<FIDSet*>(set)) return setImpl->values();
    std::vector<int64_t> ids;
    if (!set) return ids;
    set->Reset();
    for (int64_t id; set->Next(&id) == S_OK;) ids.push_back(id);
    std::sort(ids.begin(), ids.end());
    return ids;
}

}

}
