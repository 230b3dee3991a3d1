// Named values in insertion order. Short lists are searched, long ones have a hash table. Several threads may read at the same time.
#pragma once
#include <cstdint>
#include <utility>
#include <vector>
#include "com/bstr.h"
#include "halvex/text.h"

inline namespace tessarin {

template <class Value, bool anyCase> class NameTable {   // anyCase: "Unit" and "UNIT" are the same name, the first spelling stays
public:
    struct Entry { BString name; uint32_t hash; Value value; };

    size_t size() const { return entries.size(); }
    const Entry& operator[](size_t index) const { return entries[index]; }
    Entry& operator[](size_t index) { return entries[index]; }
    auto begin() const { return entries.begin(); }
    auto end() const { return entries.end(); }
    auto begin() { return entries.begin(); }
    auto end() { return entries.end(); }

    int32_t indexOf(const wchar_t* name) const {   // -1 when missing
        const uint32_t hash = hashOf(name);
        if (buckets.empty()) {
            for (size_t i = 0; i < entries.size(); ++i)
                if (entries[i].hash == hash && isSame(entries[i].name, name)) return int32_t(i);
            return -1;
        }
        for (size_t bucket = hash & (buckets.size() - 1); buckets[bucket] >= 0; bucket = (bucket + 1) & (buckets.size() - 1)) {
            const Entry& entry = entries[buckets[bucket]];
            if (entry.hash == hash && isSame(entry.name, name)) return buckets[bucket];
        }
        return -1;
    }
    const Value* find(const wchar_t* name) const {
        const int32_t index = indexOf(name);
        return index < 0 ? nullptr : &entries[index].value;
    }
    Value* find(const wchar_t* name) { return const_cast<Value*>(std::as_const(*this).find(name)); }

    // Adds a value, or replaces the value of that name in place and returns the old one.
    Value set(const wchar_t* name, Value value) {
        if (Value* oldValue = find(name)) return std::exchange(*oldValue, std::move(value));
        entries.push_back({BString(name ? name : L""), hashOf(name), std::move(value)});
        if (entries.size() * 2 > buckets.size()) index();
        else enter(entries.size() - 1);
        return Value();
    }
    Value erase(size_t position) {
        Value released = std::move(entries[position].value);
        entries.erase(entries.begin() + position);
        index();
        return released;
    }

private:
    static constexpr size_t longList = 12;

    // Names that differ only in case have equal hashes: all non-ASCII characters are hashed alike.
    static uint32_t hashOf(const wchar_t* name) {
        uint32_t hash = 2166136261u;
        for (; name && *name; ++name) {
            const uint32_t character = *name >= L'A' && *name <= L'Z' ? uint32_t(*name) + 32 : *name < 128 ? uint32_t(*name) : 128;
            hash = (hash ^ character) * 16777619u;
        }
        return hash;
    }
    static bool isSame(const wchar_t* a, const wchar_t* b) { return (anyCase ? CompareNoCase(a, b) : CompareText(a, b)) == 0; }
    void enter(size_t entry) {
        size_t bucket = entries[entry].hash & (buckets.size() - 1);
        while (buckets[bucket] >= 0) bucket = (bucket + 1) & (buckets.size() - 1);
        buckets[bucket] = int32_t(entry);
    }
    void index() {
        buckets.clear();
        if (entries.size() < longList) return;
        size_t size = 64;
        while (size < entries.size() * 3) size *= 2;
        buckets.assign(size, -1);
        for (size_t i = 0; i < entries.size(); ++i) enter(i);
    }

    std::vector<Entry> entries;
    std::vector<int32_t> buckets;   // indexes of entries, -1: free; empty for short lists
};

}
