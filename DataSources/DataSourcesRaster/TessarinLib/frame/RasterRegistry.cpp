/*
 * Puts a process-wide cache in front of the stored settings. A read looks in the cache, then for a
 * pending erasure, then in the store, and usually remembers what it finds; a write updates the
 * cache and queues a change, which UpdateRegistry later carries out in order. RasterRegistry
 * objects hold just a root and a section path, so they all share one cache and its mutex. Cached
 * values are plain bytes without a type, so readers have to cope with a size they did not expect.
 */
#include "frame/RasterRegistry.h"
#include <algorithm>
#include <cstring>
#include <cwchar>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>
#include "frame/RegFileAccess.h"

inline namespace tessarin {

namespace {

// Includes the terminator, so the longest string that fits has 511 characters.
constexpr size_t capacity = 512;        // characters of a caller's buffer
constexpr int32_t longestNumber = 55;   // longer strings are not numbers
using Bytes = std::vector<uint8_t>;

// An erasure uses only root, section and name; its type and value mean nothing.
struct Change {
    bool erases;
    uint32_t type;
    HKEY root;
    std::wstring section, name;
    Bytes value;
};

// Written back after static objects have been destroyed, so it is never destroyed itself.
struct Cache {
    // Recursive because GetString and GetDword hold it while they store a fallback through
    // SetString or SetDword, which lock it again in change.
    std::recursive_mutex mutex;
    std::unordered_map<std::wstring, Bytes> values;
    std::vector<Change> changes;  // oldest first

    Bytes* find(const std::wstring& key) {
        const auto found = values.find(key);
        return found == values.end() ? nullptr : &found->second;
    }
    // Stays true after a later write of the same name. Callers therefore search values first,
    // where that write is found.
    bool isErased(HKEY root, const wchar_t* section, const wchar_t* name) const {
        for (const Change& change : changes) {
            if (change.erases && change.root == root && change.section == section && change.name == name) return true;
        }
        return false;
    }
};
Cache& cache() {
    static Cache& forever = *new Cache;
    return forever;
}

std::wstring keyOf(HKEY root, const wchar_t* section, const wchar_t* name) {
    // The root is part of the key, which keeps equal sections of the user and the machine apart.
    return static_cast<const wchar_t*>(String().Format(L"%p:%s\\%s", root, section, name));
}

RegFileAccess access(const wchar_t* section) {
    RegFileAccess registry;
    registry.SetRootPath(L"Software\\NORV");
    registry.SetSectionPath(section);
    return registry;
}

Bytes textBytes(const wchar_t* text) {
    const auto* start = reinterpret_cast<const uint8_t*>(text);
    // Includes the terminator: "ab" gives three characters.
    return Bytes(start, start + (std::wcslen(text) + 1) * sizeof(wchar_t));
}

// Returns false and an empty buffer if the string does not fit. The stored value need not be a string.
bool fillText(wchar_t* buffer, const void* text, size_t size) {
    // Without a buffer the caller only asks whether there is a value.
    if (!buffer) return true;
    // Bounded by the size, because a cached number or binary value may have no terminator.
    const size_t length = wcsnlen(static_cast<const wchar_t*>(text), size / sizeof(wchar_t));
    *buffer = 0;
    if (length >= capacity) return false;
    std::wmemcpy(buffer, static_cast<const wchar_t*>(text), length);
    buffer[length] = 0;
    return true;
}

void change(HKEY root, const wchar_t* section, const wchar_t* name, uint32_t type, Bytes value) {
    const std::lock_guard lock(cache().mutex);
    // A new entry is queued even if its value is empty; a value equal to the cached one adds no
    // change.
    const auto [entry, isNew] = cache().values.try_emplace(keyOf(root, section, name));
    if (!isNew && entry->second == value) return;
    cache().changes.push_back({false, type, root, section, name, value});
    entry->second = std::move(value);
}

}

RasterRegistry::RasterRegistry(HKEY root, const wchar_t* subPath)
    : RasterRegistry(root, root == HKEY_CURRENT_USER ? L"Raster" : L"Raster\\Environment", subPath) {}

RasterRegistry::RasterRegistry(HKEY root, const wchar_t* path, const wchar_t* subPath) : root(root) {
    // Cuts the path to 511 characters, so that the copy below, which includes the terminator, fits
    // the array.
    const String fullPath = (String(path) + (subPath ? subPath : L"")).Left(int32_t(std::size(section)) - 1);
    std::wmemcpy(section, fullPath, size_t(fullPath.Length()) + 1);
}

RasterRegistry::RasterRegistry(const wchar_t* path)
    : RasterRegistry(HKEY_LOCAL_MACHINE, path && *path ? path : L"Raster\\Preferences", nullptr) {}

bool RasterRegistry::GetString(const wchar_t* name, wchar_t* buffer, const wchar_t* fallback, bool writeFallback) {
    const std::lock_guard lock(cache().mutex);
    const std::wstring key = keyOf(root, section, name);
    // Leaves an empty string for the early returns below.
    if (buffer) *buffer = 0;
    if (const Bytes* cachedValue = cache().find(key)) return fillText(buffer, cachedValue->data(), cachedValue->size());
    // The store still has the old value until UpdateRegistry runs, so reading on would bring it
    // back.
    if (cache().isErased(root, section, name)) return false;

    RegFileAccess registry = access(section);
    const uint32_t size = registry.QueryDataSize(root, L"", name);
    if (size > capacity * sizeof(wchar_t)) return false;
    // The extra character stays zero, which terminates the text even when 512 characters are read.
    wchar_t text[capacity + 1]{};  // stored strings need not be null-terminated
    uint32_t type = 0;
    if (size && registry.ReadRegData(root, L"", name, &type, reinterpret_cast<uint8_t*>(text), capacity * sizeof(wchar_t))) {
        if (!fillText(buffer, text, sizeof text)) return false;
        // An empty string is not cached, so the next call reads the store again.
        if (*text) cache().values[key] = textBytes(text);
        return true;
    }
    if (!fallback) return false;
    const Bytes bytes = textBytes(fallback);
    fillText(buffer, bytes.data(), bytes.size());
    if (writeFallback) SetString(name, fallback, false);
    else if (*fallback) cache().values[key] = bytes;
    // False although the buffer may now hold the fallback. Once that is cached, a later call finds
    // it and returns true.
    return false;
}

String RasterRegistry::GetString(const wchar_t* name, const wchar_t* fallback) {
    wchar_t text[capacity];
    // Passes an empty fallback, so that the caller's own is neither cached nor stored.
    return GetString(name, text, L"", false) ? text : fallback;
}

bool RasterRegistry::SetString(const wchar_t* name, const wchar_t* text, bool immediate) {
    const Bytes value = textBytes(text ? text : L"");
    if (immediate) access(section).WriteData2Reg(root, L"", name, REG_SZ, value.data(), uint32_t(value.size()));
    // Queued even after an immediate write. Otherwise an erasure still pending for this name would
    // remove the new value when UpdateRegistry replays the list.
    change(root, section, name, REG_SZ, value);
    return true;
}

uint32_t RasterRegistry::GetDword(const wchar_t* name, uint32_t fallback, bool writeFallback) {
    const std::lock_guard lock(cache().mutex);
    const std::wstring key = keyOf(root, section, name);
    // Stands for no usable value. A cached entry of another size, such as a string, leaves it
    // unchanged and so gives the fallback; a cached 0xFFFFFFFF does the same.
    uint32_t value = 0xFFFFFFFF;
    if (const Bytes* cachedValue = cache().find(key)) {
        if (cachedValue->size() == sizeof value) std::memcpy(&value, cachedValue->data(), sizeof value);
        return value == 0xFFFFFFFF ? fallback : value;
    }
    if (cache().isErased(root, section, name)) return fallback;

    RegFileAccess registry = access(section);
    uint32_t type = 0;
    if (registry.QueryDataSize(root, L"", name) != sizeof value
        || !registry.ReadRegData(root, L"", name, &type, reinterpret_cast<uint8_t*>(&value), sizeof value)) {
        value = fallback;
        // Has to come before the value is cached below: change would otherwise find an equal entry
        // and queue nothing.
        if (writeFallback) SetDword(name, value, false);
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    cache().values[key] = Bytes(bytes, bytes + sizeof value);
    return value;
}

uint32_t RasterRegistry::SetDword(const wchar_t* name, uint32_t value, bool immediate) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    if (immediate) access(section).WriteData2Reg(root, L"", name, REG_DWORD, bytes, sizeof value);
    change(root, section, name, REG_DWORD, Bytes(bytes, bytes + sizeof value));
    return value;
}

int32_t RasterRegistry::GetBinary(const wchar_t* name, uint8_t* buffer, uint32_t size) {
    if (!buffer) return 0;
    const std::lock_guard lock(cache().mutex);
    const std::wstring key = keyOf(root, section, name);
    if (const Bytes* cachedValue = cache().find(key)) {
        // Copies no more than the buffer holds. A shorter cached value leaves the rest of the
        // buffer as it was.
        std::copy_n(cachedValue->data(), std::min<size_t>(cachedValue->size(), size), buffer);
        return 1;
    }
    if (cache().isErased(root, section, name)) return 0;

    RegFileAccess registry = access(section);
    // Read into a temporary, so a failed read does not touch the caller's buffer.
    Bytes value(size);
    uint32_t type = 0;
    if (!size || registry.QueryDataSize(root, L"", name) != size || !registry.ReadRegData(root, L"", name, &type, value.data(), size))
        return 0;
    std::copy_n(value.data(), size, buffer);
    cache().values[key] = std::move(value);
    return 1;
}

int32_t RasterRegistry::SetBinary(const wchar_t* name, const uint8_t* data, uint32_t size) {
    // Null data stores an empty value, whatever the size.
    change(root, section, name, REG_BINARY, data ? Bytes(data, data + size) : Bytes());
    return 1;
}

bool RasterRegistry::Erase(const wchar_t* name) {
    const std::lock_guard lock(cache().mutex);
    cache().values.erase(keyOf(root, section, name));
    // Queued even if no such setting is known, since the store has not been asked.
    cache().changes.push_back({true, 0, root, section, name, {}});
    return true;
}

bool RasterRegistry::EnumeRegKey(uint32_t index, wchar_t* nameBuffer, uint32_t& nameLength) {
    // Reads the store directly, so pending changes do not show until they are written.
    return access(section).EnumeRegKeyValue(root, L"", index, nameBuffer, nameLength);
}

int32_t RasterRegistry::GetStringAsLong(const wchar_t* name, int32_t fallback) {
    // The detour through double keeps the fallback exact, as a double represents every int32_t.
    return saturated<int32_t>(GetStringAsDouble(name, fallback));
}

double RasterRegistry::GetStringAsDouble(const wchar_t* name, double fallback) {
    wchar_t text[capacity];
    // A string of 55 characters is still converted; one of 56 gives the fallback.
    return GetString(name, text, L"", false) && std::wcslen(text) <= longestNumber ? StringToValue(text) : fallback;
}

void UpdateRegistry() {
    const std::lock_guard lock(cache().mutex);
    if (cache().changes.empty()) return;
    const RegistryBatch batch;
    // Empties the list before writing, so each change is carried out once. The cached values stay
    // and go on answering reads.
    for (const Change& edit : std::exchange(cache().changes, {})) {
        RegFileAccess registry = access(edit.section.c_str());
        if (edit.erases) registry.DeleteRegData(edit.root, L"", edit.name.c_str());
        else registry.WriteData2Reg(edit.root, L"", edit.name.c_str(), edit.type, edit.value.data(), uint32_t(edit.value.size()));
    }
}

}
