/*
 * Keeps multidimensional infos in memory as compressed bytes, found by path, in one list that all
 * cache objects of the process share. Add saves and compresses an info and puts it at the end of
 * the list, while Lookup hands each caller a new blob filled from the stored bytes. One mutex
 * guards the list.
 */
#include <list>
#include <mutex>
#include "objects/property/ValueObject.h"
#include "platform.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

namespace {

constexpr size_t maxEntries = 256;

class MultidimensionalInfoCache final : public ComObject<MultidimensionalInfoCache, IMultidimensionalInfoCache> {
public:
    HRESULT Lookup(VARIANT path, IMemoryBlobStream** blob) override {
        RETURN_IF_FAILED(answer(nullptr, blob));
        return guarded([&]() -> HRESULT {
            const Variant key = ownedValue(path);
            Variant bytes;
            {
                // Held only while the bytes are fetched; the blob is created and filled after its
                // release.
                const std::lock_guard guard(shared().lock);
                const auto found = find(key);
                // On a miss the caller's blob stays null, as set above.
                if (found == shared().entries.end()) return S_FALSE;
                bytes = found->second;
            }
            ComPtr<IMemoryBlobStream> copy;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, copy));
            RETURN_IF_FAILED(query<IBlobBytes>(copy)->Import(&bytes));
            *blob = copy.detach();
            return S_OK;
        });
    }
    HRESULT Add(VARIANT path, IMultidimensionalInfo* info) override {
        return guarded([&]() -> HRESULT {
            const Variant key = ownedValue(path);
            if (key.vt != VT_BSTR || !info) return E_INVALIDARG;
            ComPtr<IObjectStream> stream;
            Variant bytes;
            RETURN_IF_FAILED(CreateMemoryStream(nullptr, &stream, 1));
            RETURN_IF_FAILED(stream->SaveObject(info));
            RETURN_IF_FAILED(CompressBuffer(query<IMemoryBlobStream>(stream).get(), nullptr, bytes.Out()));
            const std::lock_guard guard(shared().lock);
            const auto found = find(key);
            // A replaced entry moves to the end and counts as the newest. Lookup does not change
            // the order.
            if (found != shared().entries.end()) shared().entries.erase(found);
            shared().entries.emplace_back(key, std::move(bytes));
            if (shared().entries.size() > maxEntries) shared().entries.pop_front();
            return S_OK;
        });
    }

private:
    struct Shared {
        std::mutex lock;
        std::list<std::pair<Variant, Variant>> entries;   // path and compressed information, oldest first
    };
    static Shared& shared() {
        // Never destroyed, so it can still be used while other static objects are.
        static Shared& instance = *new Shared;
        return instance;
    }
    // Call it with the lock held, and use the iterator only until its release.
    static std::list<std::pair<Variant, Variant>>::iterator find(const Variant& key) {
        return std::find_if(shared().entries.begin(), shared().entries.end(), [&](const auto& entry) { return entry.first == key; });
    }
};

const RegisterClass<MultidimensionalInfoCache> registration{CLSID_MultidimensionalInfoCache, L"MultidimensionalInfoCache"};

}

}
