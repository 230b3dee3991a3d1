#include <gtest/gtest.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include "com/factory.h"
#include "objects/property/propertySet.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

namespace {

std::string save(IUnknown* object) {  // empty when the object cannot be stored as it is
    ComPtr<IMemoryBlobStream> blob;
    void* data = nullptr;
    int32_t size = 0;
    if (FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob)) || FAILED(SaveObject(object, blob.get(), 0))) return {};
    blob->GetMemory(&data, &size);
    return std::string(static_cast<char*>(data), size_t(size));
}

HRESULT load(const std::string& bytes, ComPtr<IUnknown>& object) {
    ComPtr<IMemoryBlobStream> blob;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob));
    blob->ImportMemory(bytes.data(), int32_t(bytes.size()));
    return LoadObject(blob.get(), object);
}

std::string nameOf(const GUID& clsid) {
    const wchar_t* name = ClassName(clsid);
    return name ? String(name).ToUtf8() : StringFromGUID(clsid).ToUtf8();
}

// Every class of the library that can be stored, in its initial state, and a property set with one of each and plain values.
const std::vector<std::pair<std::string, std::string>>& storedObjects() {
    static const auto all = [] {
        std::vector<std::pair<std::string, std::string>> list;
        ComPtr<IPropertySet> everything;
        HxCreateInstance(CLSID_PropertySet, everything);
        for (const GUID& clsid : RegisteredClasses()) {
            ComPtr<IPersistStream> object;
            if (FAILED(HxCreateInstance(clsid, object))) continue;
            std::string bytes = save(object.get());
            if (bytes.empty()) continue;
            everything->SetProperty(BString(StringFromGUID(clsid)), Variant(object));
            list.emplace_back(nameOf(clsid), std::move(bytes));
        }
        Variant numbers;
        const SAFEARRAYBOUND bounds[]{{3, 0}, {2, 1}};
        numbers.parray = SafeArrayCreate(VT_R8, 2, bounds);
        numbers.vt = VT_ARRAY | VT_R8;
        everything->SetProperty(L"numbers"_bstr, numbers);
        everything->SetProperty(L"text"_bstr, Variant(L"Größe"));
        list.emplace_back("everything", save(everything.get()));
        return list;
    }();
    return all;
}

TEST(Persistence, EveryClassComesBackWithTheSameBytes) {
    EXPECT_GT(storedObjects().size(), 5u);
    for (const auto& [name, bytes] : storedObjects()) {
        ComPtr<IUnknown> object;
        EXPECT_EQ(load(bytes, object), S_OK) << name;
        EXPECT_EQ(save(object.get()), bytes) << name;
    }
}

// Truncated and changed records fail or are read as something else; they never crash, hang or allocate more memory than their bytes can
// fill. With TESSARIN_FUZZ_SECONDS the test runs for that long, with other random numbers each time, and prints the current class.
TEST(Persistence, DamagedRecordsDoNoHarm) {
    const char* wanted = std::getenv("TESSARIN_FUZZ_SECONDS");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(wanted ? std::atoi(wanted) : 0);
    uint32_t seed = wanted ? std::random_device()() : 1;
    do {
        for (const auto& [name, bytes] : storedObjects()) {
            if (wanted) std::fprintf(stderr, "%s, start %u\n", name.c_str(), seed);
            std::mt19937 random(seed);
            for (int round = 0; round < (wanted ? 2000 : 50); ++round) {
                std::string damaged = bytes;
                for (uint32_t change = random() % 4; change < 4; ++change) {
                    const size_t at = random() % damaged.size();
                    constexpr int8_t Telling[]{0, 1, 2, 127, -128, -1};
                    if (random() % 8 == 0) damaged.insert(at, damaged.substr(random() % damaged.size(), random() % 64));
                    else damaged[at] = random() % 2 ? Telling[random() % sizeof Telling] : char(random());
                }
                if (random() % 8 == 0) damaged.resize(random() % damaged.size());
                ComPtr<IUnknown> object;
                if (SUCCEEDED(load(damaged, object)) && object) save(object.get());
            }
        }
        ++seed;
    } while (std::chrono::steady_clock::now() < end);
}

}

}
