/*
 * Keeps a process-wide table of creatable classes in two arrays of hash chains, one by identifier
 * and one by name, and creates objects through the function stored in an entry. ClassEntry
 * constructors and destructors change the chains under one mutex, while searches follow them
 * through atomic pointers. A search that misses loads the modules library, whose entries register
 * themselves meanwhile, and then searches once more. An identifier that is still unknown yields
 * REGDB_E_CLASSNOTREG and, if the library could not be loaded, a message in the error chain.
 */
#include "com/factory.h"
#include "com/answer.h"
#include "com/errorInfo.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <mutex>
#include <random>
#include "halvex/text.h"

inline namespace tessarin {

namespace {

constexpr size_t Buckets = 4096;
using Bucket = std::atomic<const ClassEntry*>;
// Zeroed before any code runs and never destroyed: classes are registered while libraries load, and removed while they unload.
constinit Bucket byIdentifier[Buckets], byName[Buckets];
constinit std::mutex changes;

size_t hashOf(const GUID& clsid) {
    uint64_t halves[2];
    std::memcpy(halves, &clsid, sizeof halves);
    // The shift leaves the top 12 bits, 0 to 4095, which is a valid index without a modulo.
    return (halves[0] * 0x9E3779B97F4A7C15u + halves[1] * 0xC2B2AE3D27D4EB4Fu) >> 52;
}
static_assert(Buckets == 1 << (64 - 52));

// The length of a class name without ".1".
size_t nameLength(const wchar_t* name) {
    const size_t length = std::wcslen(name);
    // "Pnt.1" has length 5 and counts as 3, while ".1" alone stays 2, so a name never becomes
    // empty here.
    return length > 2 && std::wcscmp(name + length - 2, L".1") == 0 ? length - 2 : length;
}

// Must ignore the same differences as sameName, the case and a final ".1"; otherwise "PNT.1" would
// be searched in another bucket than "Pnt".
size_t hashOf(const wchar_t* name) {
    uint32_t hash = 2166136261u;
    for (const wchar_t* end = name + nameLength(name); name != end; ++name) hash = (hash ^ uint32_t(LowerCase(*name))) * 16777619u;
    return hash % Buckets;
}

bool sameName(const wchar_t* a, const wchar_t* b) {
    const size_t length = nameLength(a);
    if (length != nameLength(b)) return false;
    for (size_t i = 0; i < length; ++i) {
        if (LowerCase(a[i]) != LowerCase(b[i])) return false;
    }
    return true;
}

constinit std::atomic<bool> loadingModules = false;

// At the front, so that the latest registration applies; those of the modules at the end: classes registered before the modules were loaded
// are meant to replace theirs.
void insertEntry(Bucket& bucket, Bucket ClassEntry::*link, ClassEntry* entry) {
    // slot is the address of the pointer to change: the bucket itself for the front, or the last
    // entry's null link while the modules load.
    Bucket* slot = &bucket;
    while (loadingModules && *slot) slot = const_cast<Bucket*>(&(slot->load()->*link));
    // The entry gets its successor before it becomes reachable, because a search on another thread
    // may pass through it at once and would otherwise lose the rest of the chain.
    entry->*link = slot->load();
    *slot = entry;
}

void removeEntry(Bucket& bucket, Bucket ClassEntry::*link, const ClassEntry* entry) {
    Bucket* slot = &bucket;
    for (const ClassEntry* at; (at = *slot); slot = const_cast<Bucket*>(&(at->*link))) {
        if (at != entry) continue;
        *slot = (at->*link).load();
        return;
    }
}

const ClassEntry* findEntry(const GUID& clsid) {
    const ClassEntry* entry = byIdentifier[hashOf(clsid)].load(std::memory_order_acquire);
    while (entry && entry->clsid != clsid) entry = entry->next.load(std::memory_order_acquire);
    return entry;
}

const ClassEntry* findEntry(const wchar_t* name) {
    const ClassEntry* entry = byName[hashOf(name)].load(std::memory_order_acquire);
    while (entry && !sameName(entry->name, name)) entry = entry->nextByName.load(std::memory_order_acquire);
    return entry;
}

constexpr const char* usualModules = "libTessarinModules.so";

std::string modulesFile() {
    const char* const setting = std::getenv("TESSARIN_MODULES");
    return setting && *setting ? setting : usualModules;
}

// Loads the library with the modules' classes, once per process. True if there may be new classes now.
bool loadModules() {
    // Recursive because dlopen runs the library's initializers on this thread: one that looks up a
    // missing class comes back here and would deadlock on a plain mutex.
    static constinit std::recursive_mutex loading;
    static constinit std::atomic<bool> tried = false;
    static constinit bool loaded = false;
    // tried is set after loaded has its final value, so this path can read loaded without the
    // lock.
    if (tried) return loaded;
    const std::lock_guard lock(loading);
    if (tried) return loaded;

    static constinit bool started = false;
    if (std::exchange(started, true)) return false;  // called while the modules are loading; the class is not registered yet
    loadingModules = true;
    const auto load = [](const std::string& file) {
        if (dlopen(file.c_str(), RTLD_NOW | RTLD_GLOBAL)) return true;
        std::error_code ignored;
        // a broken installation: without this message, every class would just be unknown
        if (std::filesystem::exists(file, ignored)) std::fprintf(stderr, "%s\n", dlerror());
        return false;
    };
    if (const std::string file = modulesFile(); file != usualModules) loaded = load(file);
    else {
        Dl_info thisLibrary{};
        // Any address inside this library tells dladdr which file it was loaded from. The modules
        // are tried in that directory first, then under the bare name, which leaves the search to
        // the dynamic loader.
        dladdr(&byIdentifier, &thisLibrary);
        loaded = load(std::filesystem::path(thisLibrary.dli_fname ? thisLibrary.dli_fname : "").parent_path() / file) || load(file);
    }
    loadingModules = false;
    tried = true;
    return loaded;
}

template <class Key> const ClassEntry* findOrLoad(const Key& key) {
    // The modules are loaded on the first miss, so a program whose classes are all registered
    // already never pays for it.
    const ClassEntry* entry = findEntry(key);
    return entry || !loadModules() ? entry : findEntry(key);
}

// Most classes are in the modules: a program deployed without them gets an error that names the missing file.
HRESULT refuseUnknown() {
    // Uses findEntry and not HxCreateInstance, which would end up here again, without end, if the
    // error chain's class were unknown too. No message is added while the modules are loading or
    // once they are loaded, since the library is not missing then.
    const ClassEntry* const errorChainClass = loadingModules || loadModules() ? nullptr : findEntry(CLSID_ErrorChain);
    ComPtr<IErrorChain> chain;
    if (errorChainClass && SUCCEEDED(errorChainClass->create(IErrorChain::iid, reinterpret_cast<void**>(&chain)))) {
        const BString reason(String().Format(L"The class is not registered: %S is missing or cannot be loaded", modulesFile().c_str()));
        chain->Add(REGDB_E_CLASSNOTREG, 0, nullptr, GUID_NULL, reason);
    }
    return REGDB_E_CLASSNOTREG;
}

}

ClassEntry::ClassEntry(const GUID& clsid, const wchar_t* name, HRESULT (*create)(const GUID& iid, void** object))
    : clsid(clsid), name(name), create(create) {
    const std::lock_guard lock(changes);
    // Linked in the constructor's body, when all members are set, as other threads can find the
    // entry from here on. Without a name it is reachable by identifier only.
    insertEntry(byIdentifier[hashOf(clsid)], &ClassEntry::next, this);
    if (name) insertEntry(byName[hashOf(name)], &ClassEntry::nextByName, this);
}

ClassEntry::~ClassEntry() {
    const std::lock_guard lock(changes);
    removeEntry(byIdentifier[hashOf(clsid)], &ClassEntry::next, this);
    if (name) removeEntry(byName[hashOf(name)], &ClassEntry::nextByName, this);
}

HRESULT HxCreateInstance(const GUID& clsid, const GUID& iid, void** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    return guarded([&] {
        const ClassEntry* entry = findOrLoad(clsid);
        return entry ? entry->create(iid, object) : refuseUnknown();
    });
}

HRESULT HxCreateInstance(const GUID& clsid, IUnknown* outer, int32_t, const GUID& iid, void** object) {
    if (!outer) return HxCreateInstance(clsid, iid, object);
    if (object) *object = nullptr;
    return CLASS_E_NOAGGREGATION;
}

HRESULT HxCreateInstance(const wchar_t* name, const GUID& iid, void** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    GUID clsid;
    // The name only yields an identifier, and the class is then searched by that. So a newer
    // registration of the identifier creates the object even if it has another name or none.
    RETURN_IF_FAILED(CLSIDFromProgID(name, &clsid));
    return HxCreateInstance(clsid, iid, object);
}

HRESULT CLSIDFromString(const wchar_t* text, GUID* clsid) {
    RETURN_IF_FAILED(answer(GUID_NULL, clsid));
    if (!text || !*text) return CO_E_CLASSSTRING;
    if (*text != L'{') {
        const ClassEntry* entry = findOrLoad(text);
        if (!entry) return CO_E_CLASSSTRING;
        *clsid = entry->clsid;
        return S_OK;
    }
    char narrowText[38];
    if (std::wcslen(text) != std::size(narrowText)) return CO_E_CLASSSTRING;
    for (size_t i = 0; i < std::size(narrowText); ++i) {
        // After the brace, groups of 8, 4, 4 and 4 digits put the dashes at 9, 14, 19 and 24. The
        // _guid operator skips dashes anywhere, so their places are checked here, which also
        // leaves exactly 32 characters for digits.
        const bool isDash = i == 9 || i == 14 || i == 19 || i == 24;
        // Without the limit, the conversion to char could turn a foreign character into a digit:
        // 0x141 would become 0x41, "A".
        if (text[i] >= 0x80 || (text[i] == L'-') != isDash) return CO_E_CLASSSTRING;
        narrowText[i] = char(text[i]);
    }
    try { *clsid = operator""_guid(narrowText, std::size(narrowText)); }
    catch (const char*) { return CO_E_CLASSSTRING; }
    return S_OK;
}

HRESULT CLSIDFromProgID(const wchar_t* text, GUID* clsid) { return CLSIDFromString(text, clsid); }

const wchar_t* ClassName(const GUID& clsid) {
    const wchar_t* name = nullptr;
    // Goes on to the end of the chain, so the name deepest in it wins, and a registration put in
    // front later does not rename the class. The result is the entry's own pointer, not a copy.
    for (const ClassEntry* entry = findOrLoad(clsid); entry; entry = entry->next) {
        if (entry->clsid == clsid && entry->name) name = entry->name;
    }
    return name;
}

std::vector<GUID> RegisteredClasses() {
    loadModules();
    std::vector<GUID> classes;
    for (const Bucket& bucket : byIdentifier) {
        for (const ClassEntry* entry = bucket; entry; entry = entry->next) classes.push_back(entry->clsid);
    }
    // An identifier can be registered more than once, and unique removes only neighbours, hence
    // the sorting first.
    std::sort(classes.begin(), classes.end());
    classes.erase(std::unique(classes.begin(), classes.end()), classes.end());
    return classes;
}

HRESULT CoCreateGuid(GUID* guid) {
    if (!guid) return E_POINTER;
    thread_local std::random_device source;
    uint32_t numbers[4];
    for (uint32_t& number : numbers) number = source();
    std::memcpy(guid, numbers, sizeof numbers);
    guid->Data3 = uint16_t((guid->Data3 & 0x0FFF) | 0x4000);  // version 4: random
    // Sets the top two bits to 10, the standard variant: 0xFF becomes 0xBF. The fourth group of
    // the text therefore starts with 8, 9, A or B.
    guid->Data4[0] = uint8_t((guid->Data4[0] & 0x3F) | 0x80);
    return S_OK;
}

String StringFromGUID(const GUID& guid) {
    const uint8_t* tail = guid.Data4;
    return String().Format(L"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", guid.Data1, guid.Data2, guid.Data3,
                           tail[0], tail[1], tail[2], tail[3], tail[4], tail[5], tail[6], tail[7]);
}

String NORV_StringFromCLSID(const GUID& clsid) { return StringFromGUID(clsid); }

}
