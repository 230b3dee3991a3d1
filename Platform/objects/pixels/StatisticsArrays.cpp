/*
 * Implements the lists of statistics and of histograms once, in EntryList; the two derived classes
 * add only their class id and interfaces. Entries are references to objects and may be null, so
 * users have to test what they get.
 */
#include "objects/pixels/statistics.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

// One entry per band. T is the interface of an entry.
template <class Self, class Interface, class T> class EntryList : public RecordObject<Self, Interface> {
public:
    static constexpr const wchar_t* stateNames[] = {L"Entries"};
    auto state() { return std::tie(entries); }

    EntryList() = default;
    // Copying the vector only shares the objects; the loop then replaces them by clones, so that
    // the two lists can be changed independently.
    EntryList(const EntryList& other) : RecordObject<Self, Interface>(), entries(other.entries) {
        for (ComPtr<T>& entry : entries) entry = cloneOf(entry);
    }
    EntryList& operator=(EntryList&&) = default;

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(entries.size()), count); }
    HRESULT get_Element(int32_t index, T** entry) override {
        // Clears the result first, so that a bad index does not leave an old pointer in it.
        RETURN_IF_FAILED(answer(nullptr, entry));
        return index >= 0 && size_t(index) < entries.size() ? entries[index].copyTo(entry) : E_INVALIDARG;
    }
    HRESULT Remove(int32_t index) override {
        if (index < 0) return E_INVALIDARG;
        if (size_t(index) >= entries.size()) return S_FALSE;
        // Keeps the object until the method returns. Its release may run other code, which must
        // not meet the list halfway through erase.
        const ComPtr<T> oldEntry = std::move(entries[index]);
        entries.erase(entries.begin() + index);
        return S_OK;
    }
    HRESULT Add(T* entry) override { return guarded([&] { entries.emplace_back(entry); }); }
    HRESULT Insert(int32_t index, T* entry) override {
        if (index < 0) return E_INVALIDARG;
        return guarded([&] {
            // Inserting at 5 into a list of 2 first adds null entries at 2, 3 and 4; the count is
            // then 6.
            if (size_t(index) > entries.size()) entries.resize(index);
            entries.insert(entries.begin() + index, ComPtr<T>(entry));
        });
    }

private:
    std::vector<ComPtr<T>> entries;
};

class StatisticsList final : public EntryList<StatisticsList, IRasterStatisticsArray, IRasterStatistics> {
public:
    static constexpr GUID classId = CLSID_RasterStatisticsArray;
};
class HistogramList final : public EntryList<HistogramList, IRasterHistogramArray, IRasterHistogram> {
public:
    static constexpr GUID classId = CLSID_RasterHistogramArray;
};

const RegisterClass<StatisticsList> statisticsList{CLSID_RasterStatisticsArray, L"RasterStatisticsArray"};
const RegisterClass<HistogramList> histogramList{CLSID_RasterHistogramArray, L"RasterHistogramArray"};

}

}
