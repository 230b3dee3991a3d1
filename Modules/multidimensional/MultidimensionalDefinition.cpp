/*
 * Groups dimensional selections into one list with an optional slice index, and rates how well a
 * slice fits a requested definition. Items enter through Add or load and are held by reference.
 * Scoring turns both lists into Selection values, looks for the best match for each request and
 * averages the results.
 */
#include "Modules/multidimensional/selections.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class MultidimensionalDefinition final
    : public PersistentObject<MultidimensionalDefinition, IMultidimensionalDefinition, IMultidimensionalSlice, ISingleRasterDefinition> {
public:
    static constexpr GUID classId = CLSID_MultidimensionalDefinition;

    MultidimensionalDefinition() = default;
    MultidimensionalDefinition(const MultidimensionalDefinition& other)
        : PersistentObject(), items(other.items), sliceIndex(other.sliceIndex) {
        // The copied vector still points at the source's items, so each is replaced by a clone;
        // otherwise an edit to one definition would show in both.
        for (auto& item : items) item = cloneOf(item);
    }
    MultidimensionalDefinition& operator=(MultidimensionalDefinition&&) = default;
    bool equals(const MultidimensionalDefinition& other) const { return sliceIndex == other.sliceIndex && sameField(items, other.items); }

    HRESULT save(IStream* stream) const {
        RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
        RETURN_IF_FAILED(HxStreamWrite(stream, sliceIndex));
        RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(items.size())));
        for (const auto& item : items) {
            const auto content = query<IPersistStream>(item);
            // An item that can't be streamed fails the save, since skipping it would make the
            // count written above wrong.
            if (!content) return E_NOINTERFACE;
            RETURN_IF_FAILED(content->Save(stream, 0));
        }
        return S_OK;
    }
    HRESULT load(IStream* stream) {
        int16_t version = 0;
        uint32_t count = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != 1) return E_FAIL;
        RETURN_IF_FAILED(HxStreamRead(stream, sliceIndex));
        RETURN_IF_FAILED(HxStreamRead(stream, count));
        for (uint32_t i = 0; i < count; ++i) {
            ComPtr<IDimensionalDefinition> item;
            // Items are created as DimensionalDefinition whatever class was added, so their saved
            // bytes must follow that class's format.
            RETURN_IF_FAILED(HxCreateInstance(CLSID_DimensionalDefinition, item));
            RETURN_IF_FAILED(query<IPersistStream>(item)->Load(stream));
            items.push_back(item);
        }
        return S_OK;
    }

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(items.size()), count); }
    HRESULT get_Item(int32_t index, IDimensionalDefinition** item) override {
        RETURN_IF_FAILED(answer(nullptr, item));
        return index >= 0 && size_t(index) < items.size() ? items[index].copyTo(item) : E_INVALIDARG;
    }
    HRESULT Add(IDimensionalDefinition* item) override { return item ? guarded([&] { items.emplace_back(item); }) : E_INVALIDARG; }

    // Each item of the definition must match one of this slice, whose other items are ignored.
    HRESULT GetSliceScore(IMultidimensionalDefinition* definition, float* score) override {
        RETURN_IF_FAILED(answer(0, score));
        return guarded([&]() -> HRESULT {
            std::vector<Selection> sliceItems, requests;
            RETURN_IF_FAILED(readSelections(this, sliceItems));
            RETURN_IF_FAILED(readSelections(definition, requests));
            float sum = 0;
            for (const Selection& request : requests) {
                // Best fit so far for this request, where 0 means no match. A request without a
                // dimension or without values scores 1 as soon as the names fit.
                float best = 0;
                for (const Selection& item : sliceItems) {
                    if (!request.hasVariable(item.variable)) continue;
                    // the whole variable or dimension
                    if (request.dimension.IsEmpty() || (request.hasDimension(item.dimension) && request.ranges.empty())) best = 1;
                    else if (request.hasDimension(item.dimension))
                        for (const Range& range : item.ranges) best = std::max(best, request.score(range));
                }
                // One unmatched request rejects the slice: the score stays at the 0 set above, yet
                // the call succeeds.
                if (best == 0) return S_OK;
                // Best scores of 1 and 0.5 average to 0.75. A definition without requests scores
                // 1, which also avoids a division by zero.
                sum += best;
            }
            *score = requests.empty() ? 1 : sum / float(requests.size());
            return S_OK;
        });
    }
    HRESULT put_SliceIndex(int32_t index) override { sliceIndex = index; return S_OK; }
    HRESULT get_SliceIndex(int32_t* index) override {
        if (!index) return E_POINTER;
        // A negative index means that none is set; the caller's variable then keeps its value, and
        // S_FALSE tells the cases apart.
        if (sliceIndex < 0) return S_FALSE;
        *index = sliceIndex;
        return S_OK;
    }

private:
    std::vector<ComPtr<IDimensionalDefinition>> items;
    int32_t sliceIndex = -1;
};

const RegisterClass<MultidimensionalDefinition> registration{CLSID_MultidimensionalDefinition, L"MultidimensionalDefinition"};

}

}
