/*
 * Counts how often each distinct number occurs, for example in a table column or raster band. A
 * hash map collects the counts, and a sorted list is rebuilt from it when a call needs ascending
 * order, so an index is a rank that can shift after the next Add. The builder fills such an object
 * through Add: table rows go in one by one, while raster pixels are tallied in a local map first.
 */
#include <algorithm>
#include <cmath>
#include <unordered_map>
#include "objects/pixels/PixelWalk.h"
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/pixels/statistics.h"
#include "objects/property/ValueObject.h"
#include "objects/table/table.h"

inline namespace tessarin {

namespace {

class UniqueValues final : public ComObject<UniqueValues, IUniqueValues, IPersistStream> {
public:
    HRESULT get_Count(int32_t* count) override { return answer(int32_t(counts.size()), count); }
    HRESULT get_Value(int32_t index, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return at(index, [&](const Entry& entry) { value->vt = VT_R8; value->dblVal = entry.first; });
    }
    HRESULT GetIndex(VARIANT value, int32_t* index) override {
        RETURN_IF_FAILED(answer(-1, index));
        return guarded([&]() -> HRESULT {
            std::vector<double> number;
            if (!numbersOf(value, number) || number.size() != 1 || !counts.contains(number[0])) return S_FALSE;
            // The value is known to be present, and -INFINITY sorts before its count, so the
            // search lands on its entry: with (10, 3) and (20, 5), looking for 20 gives index 1.
            sort();
            *index = int32_t(std::lower_bound(sorted.begin(), sorted.end(), Entry(number[0], -INFINITY)) - sorted.begin());
            return S_OK;
        });
    }
    HRESULT get_SmallestValue(int32_t* value) override {
        if (!value) return E_POINTER;
        double smallest = 0, largest = 0;
        // Without entries, smallest stays 0 and S_FALSE is passed on. The conversion below drops
        // the fraction, so 2.7 gives 2, and limits 3e9 to 2147483647.
        const HRESULT result = GetRange(&smallest, &largest);
        *value = int32_t(std::clamp(smallest, -2147483648.0, 2147483647.0));
        return result;
    }
    HRESULT GetValueCount(int32_t index, double* count) override {
        if (!count) return E_POINTER;
        return at(index, [&](const Entry& entry) { *count = entry.second; });
    }
    HRESULT GetRange(double* smallest, double* largest) override {
        if (!smallest || !largest) return E_POINTER;
        if (counts.empty()) return S_FALSE;
        return guarded([&] { sort(); *smallest = sorted.front().first; *largest = sorted.back().first; });
    }
    HRESULT Add(double value, double count, int32_t* distinct) override {
        // NaN is refused because it never equals itself: each one would become a new key and break
        // the ordering that std::sort needs.
        const HRESULT status = std::isnan(value) ? S_FALSE : guarded([&] { counts[value] += count; isSorted = false; });
        if (distinct) *distinct = int32_t(counts.size());
        return status;
    }

    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_UniqueValues, clsid); }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Save(IStream* stream, BOOL) override {
        if (!stream) return E_INVALIDARG;
        return guarded([&] {
            // Sorting makes the stream independent of the map's order. The pairs are written flat:
            // (10, 3) and (20, 5) become 10, 3, 20, 5.
            sort();
            std::vector<double> numbers;
            for (const auto& [value, count] : sorted) numbers.push_back(value), numbers.push_back(count);
            return writeField(stream, numbers);
        });
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            std::vector<double> numbers;
            RETURN_IF_FAILED(readField(stream, numbers));
            if (numbers.size() % 2 != 0) return E_FAIL;
            // Filled apart from the live map, so a stream refused for an odd length, a NaN or a
            // repeated value leaves the present counts as they were.
            decltype(counts) newCounts;
            for (size_t i = 0; i < numbers.size(); i += 2)
                if (std::isnan(numbers[i]) || !newCounts.emplace(numbers[i], numbers[i + 1]).second) return E_FAIL;
            counts = std::move(newCounts);
            isSorted = false;
            return S_OK;
        });
    }

private:
    using Entry = std::pair<double, double>;   // value, count

    void sort() {
        if (isSorted) return;
        sorted.assign(counts.begin(), counts.end());
        std::sort(sorted.begin(), sorted.end());
        isSorted = true;
    }
    template <class Visitor> HRESULT at(int32_t index, Visitor&& visit) {
        // Checked against the map, since the list may be out of date until sort has run.
        if (index < 0 || size_t(index) >= counts.size()) return E_INVALIDARG;
        return guarded([&] { sort(); visit(sorted[index]); });
    }

    std::unordered_map<double, double> counts;
    std::vector<Entry> sorted;
    // True while sorted matches counts; both start empty. Code that changes counts must set it to
    // false, or indexes and ranges come from the old list.
    bool isSorted = true;
};

class UniqueValuesBuilder final : public ComObject<UniqueValuesBuilder, IUniqueValuesBuilder> {
public:
    HRESULT FromTable(ICursor* rows, int32_t valueField, int32_t countField, IUniqueValues* values) override {
        if (!rows || !values || valueField < 0) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            for (ComPtr<IRow> row;;) {
                const HRESULT status = rows->NextRow(&row);
                if (status < 0) return status;
                if (status != S_OK || !row) return S_OK;
                Variant value, amount;
                std::vector<double> number, count;
                RETURN_IF_FAILED(row->get_Value(valueField, value.Out()));
                if (countField >= 0) RETURN_IF_FAILED(row->get_Value(countField, amount.Out()));
                if (!numbersOf(value, number)) continue;   // a row without a value
                // A count that is not a number adds 0, yet the value is still passed on. Rows
                // added before a failure stay in values.
                RETURN_IF_FAILED(values->Add(number[0], countField < 0 ? 1 : numbersOf(amount, count) ? count[0] : 0, nullptr));
            }
        });
    }
    HRESULT FromRaster(IRaster* raster, int32_t band, IUniqueValues* values) override {
        if (!raster || !values || band < 0) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            // Allows one Add per distinct value instead of one per pixel, and nothing reaches
            // values if reading fails.
            std::unordered_map<double, double> counts;
            RETURN_IF_FAILED(walkRaster(raster, 1, [&](IPixelBlock* block, const BlockPosition&) -> HRESULT {
                const PixelPlane plane = planeOf(block, band);
                if (!plane) return E_INVALIDARG;
                return plane.values == 1 && visitElementType(plane.type, [&](auto element) { count<decltype(element)>(plane, counts); })
                           ? S_OK
                           : E_NOTIMPL;
            }));
            for (const auto& [value, count] : counts) RETURN_IF_FAILED(values->Add(value, count, nullptr));
            return S_OK;
        });
    }

private:
    template <class T> static void count(const PixelPlane& plane, std::unordered_map<double, double>& counts) {
        const T* pixels = plane.as<T>();
        double* lastCount = nullptr;   // neighbours are often equal
        T lastValue{};
        for (size_t i = 0; i < plane.count(); ++i) {
            if (!plane.isValid(i) || pixels[i] != pixels[i]) continue;
            // Looks in the map only when the value changes: 7, 7, 7, 9 needs two lookups. The null
            // test covers a first pixel that equals the initial lastValue. The pointer stays valid
            // while the map grows, because unordered_map does not move its elements when it
            // rehashes.
            if (!lastCount || pixels[i] != lastValue) lastCount = &counts[double(lastValue = pixels[i])];
            ++*lastCount;
        }
    }
};

const RegisterClass<UniqueValues> values{CLSID_UniqueValues, L"UniqueValues"};
const RegisterClass<UniqueValuesBuilder> builder{CLSID_UniqueValuesBuilder, L"UniqueValuesBuilder"};

}

}
