#include "frame/RasterFormats.h"
#include <algorithm>
#include <array>
#include <unordered_set>
#include <vector>
#include "frame/RasterRegistry.h"
#include "frame/libraryModule.h"

inline namespace tessarin {

namespace {

// The time of the format file and the version of the catalogue: if either is out of date, the lists are merged again. All other settings
// belong to formats, and are named by checksums.
constexpr wchar_t stampSetting[] = L"0x00", versionSetting[] = L"0x01", separators[] = L" ,;.*";
constexpr wchar_t onOpening[] = L" on=\"", nameOpening[] = L" nm=\"", templateOpening[] = L" ex=\"";
constexpr size_t extensionLength = 8;  // longer ones are identified by their beginning

struct Formats {
    HxCriticalSection lock;  // acquired before that of the settings
    std::vector<uint32_t> titles;
    std::vector<std::wstring> extensions;  // of active formats
    std::unordered_set<std::wstring> extensionSet;  // the same extensions, for look-up
    enum { Unknown, On, Off } checking = Unknown;
};
Formats& formats() {
    static Formats& forever = *new Formats;
    return forever;
}

RasterRegistry settings() { return RasterRegistry(HKEY_CURRENT_USER, L"\\Formats"); }
String settingName(uint32_t checksum) { return String().Format(L"0x%x", checksum); }

constexpr auto crcTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit) value = value & 1 ? value >> 1 ^ 0xEDB88320 : value >> 1;
        table[i] = value;
    }
    return table;
}();

struct Format {
    String name, extensions;
    uint32_t checksum = 0;
};

// All formats except hidden ones and those that need an extension template but have none: nothing would identify them.
std::vector<Format> listFormats(IRasterFormatEnumeration* catalogue) {
    std::vector<Format> list;
    int32_t count = 0;
    catalogue->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterFormat> format;
        VARIANT_BOOL takesPart = VARIANT_FALSE, needsNoTemplate = VARIANT_FALSE;
        BString title, name, extensions;
        if (FAILED(catalogue->get_Format(i, &format)) || !format || FAILED(format->get_TakesPart(&takesPart)) || !takesPart) continue;
        format->get_Title(&title);
        format->get_DisplayName(&name);
        format->get_ExtensionTemplate(&extensions);
        format->get_NeedsNoTemplate(&needsNoTemplate);
        if (title.IsEmpty() || (!needsNoTemplate && extensions.IsEmpty())) continue;
        const String key = needsNoTemplate ? String(title) : String(title) + L"|" + extensions;
        list.push_back({name.IsEmpty() ? title : name, extensions, ComputeWideStringCrc32(key)});
    }
    return list;
}

int64_t formatFileTime() {
    FileSystemPath path(GetModuleFileNameW(libraryModule()));
    path.SetBaseName(L"RasterFormats");
    path.SetExtension(L"dat");
    return path.GetLastWriteTime();
}

bool readEntry(uint32_t checksum, RasterFormatString& entry) {
    entry = settings().GetString(settingName(checksum), L"");
    entry.SetCrc32(checksum);
    return entry.Validate();
}

void addExtensions(const RasterFormatString& entry, IRasterFormatRegistration* registration) {
    const String name = entry.Name();
    for (const String& extension : DelimitedList(entry.Template(), separators, true)) {
        formats().extensions.emplace_back(extension.Left(extensionLength));
        formats().extensionSet.insert(formats().extensions.back());
        if (registration) registration->RegisterExtension(BString(name), BString(extension));
    }
}

bool isCurrent(const std::vector<Format>& list, int32_t version) {
    int64_t stamp = 0;
    if (!settings().GetBinary(stampSetting, reinterpret_cast<uint8_t*>(&stamp), sizeof stamp) || formatFileTime() > stamp) return false;
    if (settings().GetDword(versionSetting, 0, false) != uint32_t(version)) return false;
    return std::all_of(list.begin(), list.end(),
                       [](const Format& format) { return settings().GetString(settingName(format.checksum), nullptr, nullptr, false); });
}

std::vector<String> settingNames() {
    std::vector<String> names;
    wchar_t name[64];
    for (uint32_t length = 64; settings().EnumeRegKey(uint32_t(names.size()), name, length); length = 64) names.emplace_back(name);
    return names;
}

uint32_t checksumOf(const String& name) { return name.BeginsWithNoCase(L"0x") ? uint32_t(std::wcstoul(name.Mid(2), nullptr, 16)) : 0; }

void readList(IRasterFormatRegistration* registration) {
    for (const String& name : settingNames()) {
        if (name.Length() <= 2) return;
        const uint32_t checksum = checksumOf(name);
        RasterFormatString entry;
        if (checksum <= 1 || !readEntry(checksum, entry)) continue;
        formats().titles.push_back(checksum);
        if (entry.Active()) addExtensions(entry, registration);
    }
}

// Activates new formats, keeps the user's choice for known ones, and deletes the settings of formats that no longer exist.
void mergeList(const std::vector<Format>& list, int32_t version) {
    for (const Format& format : list) {
        RasterFormatString entry, storedEntry;
        entry.FormatXML(true, format.name, format.extensions);
        entry.SetCrc32(format.checksum);
        if (readEntry(format.checksum, storedEntry)) {
            entry = storedEntry;
            if (String(format.extensions).BeginsWithNoCase(storedEntry.Template() + L";")) {  // the format now has further extensions
                entry.SetTemplate(format.extensions);
                entry.ToRegistry();
            }
        } else entry.ToRegistry();
        formats().titles.push_back(format.checksum);
        if (entry.Active()) addExtensions(entry, nullptr);
    }
    for (const String& name : settingNames()) {
        const std::vector<uint32_t>& titles = formats().titles;
        const bool reserved = name == stampSetting || name == versionSetting;
        if (!reserved && std::find(titles.begin(), titles.end(), checksumOf(name)) == titles.end()) settings().Erase(name);
    }
    const int64_t stamp = formatFileTime();
    settings().SetBinary(stampSetting, reinterpret_cast<const uint8_t*>(&stamp), sizeof stamp);
    settings().SetDword(versionSetting, uint32_t(version), false);
}

// Must exist while the lists are read: locks them, and fills them if they are empty.
class Reading {
public:
    Reading() : lock(formats().lock) {
        if (!formats().titles.empty() || !formats().extensions.empty()) return;
        ComPtr<IRasterFormatEnumeration> catalogue;
        if (FAILED(HxCreateInstance(CLSID_RasterFormatCatalogue, catalogue))) return;
        const auto registration = query<IRasterFormatRegistration>(catalogue);
        int32_t version = 0;
        if (registration) registration->get_Version(&version);
        const std::vector<Format> list = listFormats(catalogue.get());
        if (isCurrent(list, version)) readList(registration.get());
        else mergeList(list, version);
    }
private:
    std::lock_guard<HxCriticalSection> lock;
};

}

RasterFormatString::RasterFormatString() : text(L"<e on=\"\" nm=\"\" ex=\"\" />") {}
RasterFormatString::RasterFormatString(const wchar_t* text, int32_t limit) : text(text, limit) {}
RasterFormatString& RasterFormatString::operator=(const wchar_t* other) { text = other; return *this; }

bool RasterFormatString::Validate() const {
    const wchar_t* start = text;
    const auto count = [&](wchar_t character) { return std::count(start, start + text.Length(), character); };
    for (const wchar_t* part : {L"<e", L"/>", onOpening, nameOpening, templateOpening}) {
        if (text.Find(part) < 0) return false;
    }
    return count(L'"') == 6 && count(L'=') == 3;
}

String RasterFormatString::GetValue(const wchar_t* opening) const {
    const int32_t found = text.Find(opening);
    if (found < 0) return L"";
    const int32_t start = found + int32_t(std::wcslen(opening)), end = text.Find(L'"', start);
    return text.Mid(start, end < 0 ? -1 : end - start);
}

bool RasterFormatString::Active() const { return GetValue(onOpening)[0] == L'y'; }
String RasterFormatString::Name() const { return GetValue(nameOpening); }
String RasterFormatString::Template() const { return GetValue(templateOpening); }
String RasterFormatString::Extension() const { return GetValue(L" et=\""); }
uint32_t RasterFormatString::Attributes() const { return checksumOf(GetValue(L" at=\"")); }

void RasterFormatString::SetActive(bool active) { FormatXML(active, Name(), Template()); }
void RasterFormatString::SetName(const wchar_t* name) { FormatXML(Active(), name, Template()); }
void RasterFormatString::SetTemplate(const wchar_t* extensions) { FormatXML(Active(), Name(), extensions); }

void RasterFormatString::FormatXML(bool active, const wchar_t* name, const wchar_t* extensions) {
    text.Format(L"<e on=\"%c\" nm=\"%s\" ex=\"%s\" />", active ? L'y' : L'n', name ? name : L"", extensions ? extensions : L"");
}

void RasterFormatString::ToRegistry() const { settings().SetString(settingName(crc), text, false); }

bool RasterFormatString::FromRegistry(int32_t index) {
    const Reading reading;
    if (index < 1 || size_t(index) > formats().titles.size()) return false;
    return readEntry(formats().titles[size_t(index) - 1], *this);
}

uint32_t ComputeWideStringCrc32(const wchar_t* text) {
    uint32_t checksum = 0xFFFFFFFF;
    const auto update = [&](uint8_t byte) { checksum = checksum >> 8 ^ crcTable[(checksum ^ byte) & 0xFF]; };
    for (const char16_t unit : ToUtf16(text)) {
        update(uint8_t(unit));
        update(uint8_t(unit >> 8));
        checksum = ~checksum;
    }
    return ~checksum;
}

void GetRasterExtensions(BSTR* extensions) {
    if (!extensions) return;
    const Reading reading;
    std::wstring list = L"<info>|<dir>|xml";
    for (const std::wstring& extension : formats().extensions) {
        if (!extension.starts_with(L'<')) list += L'|' + extension;
    }
    *extensions = SysAllocString(list.c_str());
}

int32_t CheckExt(const wchar_t* extension, int32_t length) {
    if (!extension) return 0;
    const Reading reading;
    const std::wstring start(extension, wcsnlen(extension, length < 0 ? extensionLength : std::min(size_t(length), extensionLength)));
    if (start == L"aux" || start == L"rrd" || start == L"xml" || start == L"xyz") return 0;  // companions of rasters, or text
    return formats().extensionSet.contains(start);
}

int32_t CompareTitles(const wchar_t* title) {
    const Reading reading;
    const std::vector<uint32_t>& titles = formats().titles;
    return std::find(titles.begin(), titles.end(), ComputeWideStringCrc32(title)) != titles.end();
}

int32_t GetRasterFormatCount() {
    const Reading reading;
    return int32_t(formats().titles.size());
}

bool IsExtCheckingEnabled() {
    const std::lock_guard lock(formats().lock);
    if (formats().checking == Formats::Unknown) {
        formats().checking = RasterRegistry().GetDword(L"UseExts", 1, false) == 1 ? Formats::On : Formats::Off;
    }
    return formats().checking == Formats::On;
}

void SetExtChecking(bool on) {
    const std::lock_guard lock(formats().lock);
    formats().checking = on ? Formats::On : Formats::Off;
    RasterRegistry().SetDword(L"UseExts", on ? 1 : 2, false);
}

void RebuildDLLFormats(int32_t reset) {
    const std::lock_guard lock(formats().lock);
    if (reset) {
        const Reading reading;
        settings().Erase(stampSetting);
        for (const uint32_t checksum : formats().titles) settings().Erase(settingName(checksum));
        formats().titles.clear();
        formats().extensions.clear();
        formats().extensionSet.clear();
    }
    UpdateRegistry();
    ComPtr<IRasterFormatRegistration> registration;
    if (SUCCEEDED(HxCreateInstance(CLSID_RasterFormatCatalogue, registration))) registration->Reload();
    const Reading reading;
}

bool Replace(String& text, const String& from, const String& to) {
    const int32_t found = from.IsEmpty() ? -1 : text.Find(from);
    if (found < 0) return false;
    text = text.Left(found) + to + text.Mid(found + from.Length());
    return true;
}

}
