/*
 * Lists the raster formats that this machine can read, and tells which format a path belongs to,
 * which pixel types a format can hold and whether it can be written. The table of formats takes
 * its entries from the product family's list first and from GDAL's remaining drivers second. It
 * lives in one object for the whole process, together with the registered extensions and the
 * control value, so a change made through one catalogue shows in the others. Reload() puts a new
 * table in place while a search may go on with the old one, which its shared pointer keeps alive.
 */
#include <algorithm>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

struct FormatEntry {
    // The display name is empty for formats of the product family, so a comparison with it has to
    // rule that out first.
    String title, displayName, extensions;   // "*.tif;*.tiff"
    bool isFolder = false;
};

class RasterFormat final : public ComObject<RasterFormat, IRasterFormat> {
public:
    explicit RasterFormat(const FormatEntry& entry) : entry(entry) {}
    HRESULT get_Title(BSTR* title) override { return answer(entry.title, title); }
    HRESULT get_DisplayName(BSTR* name) override { return answer(entry.displayName, name); }
    HRESULT get_ExtensionTemplate(BSTR* extensions) override { return answer(entry.extensions, extensions); }
    HRESULT get_NeedsNoTemplate(VARIANT_BOOL* none) override { return answer(VARIANT_TRUE, none); }
    HRESULT get_TakesPart(VARIANT_BOOL* part) override { return answer(VARIANT_TRUE, part); }
    HRESULT get_IsRecognised(VARIANT_BOOL* recognised) override { return answer(VARIANT_TRUE, recognised); }
    HRESULT get_IsFolder(VARIANT_BOOL* folder) override { return answer(asVariantBool(entry.isFolder), folder); }
private:
    // A copy, so that the object stays valid after Reload() has replaced the table it came from.
    FormatEntry entry;
};

// All formats with a reader on this machine. Built once and never changed, so that it is read without a lock.
struct FormatTable {
    std::vector<FormatEntry> formats;
    std::unordered_map<std::wstring, size_t> byExtension;   // without the dot
    int32_t version = 0;

    FormatTable() {
        prepareGdal();
        // Drivers that the product family covers. The second loop skips them, or they would be
        // listed again under GDAL's own names.
        std::set<std::string> knownDrivers;
        for (const GdalFormat& format : gdalFormats()) {
            knownDrivers.insert(format.driver);
            if (!GDALGetDriverByName(format.driver)) continue;
            add({format.name, L"", format.extensions, format.traits.isFolder});
        }
        // Drivers without a name in the product family. Those that also read vectors would claim files that are not rasters.
        for (int i = 0; i < GDALGetDriverCount(); ++i) {
            const GDALDriverH driver = GDALGetDriver(i);
            // A missing item becomes an empty string, since a std::string must not be made from a
            // null pointer.
            const auto item = [&](const char* name) {
                const char* text = GDALGetMetadataItem(driver, name, nullptr);
                return std::string(text ? text : "");
            };
            const std::string name = GDALGetDriverShortName(driver);
            // Leaves a driver out if the first loop dealt with it, if it reads no rasters, if it
            // also reads vectors, or if its short name contains a quotation mark or an equals
            // sign.
            if (knownDrivers.contains(name) || item(GDAL_DCAP_RASTER).empty() || !item(GDAL_DCAP_VECTOR).empty()
                || name.find_first_of("\"=") != std::string::npos)
                continue;
            // Builds a template like those of the product family. From "abc .Xyz zip" comes
            // "*.abc;*.xyz": the dot is a separator, letters become small, and zip is too common
            // to claim.
            String extensions = L"";
            const CPLStringList list(CSLTokenizeString2(item(GDAL_DMD_EXTENSIONS).c_str(), " ./", 0));
            for (int e = 0; e < list.Count(); ++e) {
                if (isCommon(list[e])) continue;
                if (!extensions.IsEmpty()) extensions += L';';
                extensions += L"*." + String(list[e]).MakeLower();
            }
            // Without an extension of its own a driver is not listed, but find() can still
            // recognise its files by their content.
            if (extensions.IsEmpty()) continue;
            String displayName(GDALGetDriverLongName(driver));
            // The display name loses the characters that rule out a short name above, but here
            // they are replaced: a quotation mark by an apostrophe, an equals sign by a space.
            displayName.Replace(L'"', L'\'');
            displayName.Replace(L'=', L' ');
            add({String(name.c_str()), displayName, extensions, false});
        }
        // Clears the top bit, so that the version is never negative: a hash of 0x811C9DC5 would
        // give 0x011C9DC5.
        version = int32_t(hash & 0x7FFFFFFF);
    }

private:
    static bool isCommon(const char* extension) {   // used by many files that are not rasters
        static constexpr const char* common[] = {"aux",  "bin", "csv", "dat", "db",  "gz",  "h5",  "hdr", "html",
                                                 "json", "lst", "map", "mat", "mem", "pdf", "txt", "xml", "zip"};
        // The comparison ignores case. The formats of the product family do not pass through this
        // list and may claim such extensions.
        return std::any_of(std::begin(common), std::end(common), [&](const char* each) { return EQUAL(each, extension); });
    }
    void add(const FormatEntry& entry) {
        for (const String& text : {entry.title, entry.displayName, entry.extensions})
            for (const wchar_t* character = text; ; ++character) {
                // The terminating zero is hashed before the loop ends, so that "ab" followed by
                // "c" differs from "a" followed by "bc".
                hash = (hash ^ uint32_t(*character)) * 16777619u;
                if (!*character) break;
            }
        // The first format to claim an extension keeps it, because emplace() does not overwrite;
        // the product family therefore wins over other drivers. The size is the index that the
        // entry is about to get, so this has to come before push_back(). Lookups use small
        // letters, so the extensions must be in small letters too.
        for (const String& extension : DelimitedList(entry.extensions, L"*.;"))
            byExtension.emplace(static_cast<const wchar_t*>(extension), formats.size());
        formats.push_back(entry);
    }
    uint32_t hash = 2166136261u;  // FNV-1a of all strings: a different list has a different version
};

struct Shared {
    // Guards the table pointer and the display names. The control value is atomic and needs no
    // lock.
    std::mutex lock;
    std::shared_ptr<const FormatTable> table;
    std::unordered_map<std::wstring, std::wstring> displayNames;   // extension to display name
    std::atomic<int32_t> control = 0;

    static Shared& instance() {
        // Created on first use and never destroyed, so that catalogues released while the process
        // ends still find it.
        static Shared& shared = *new Shared;
        return shared;
    }
    // The first caller builds the table under the lock while others wait. If that throws, the
    // pointer stays null and the next call tries again. The result keeps the table alive after a
    // Reload().
    std::shared_ptr<const FormatTable> formats() {
        const std::lock_guard guard(lock);
        if (!table) table = std::make_shared<FormatTable>();
        return table;
    }
    // Looks in the table first and among the registered extensions second, so a registration
    // cannot take an extension from a listed format. The result points into the snapshot and is
    // valid only as long as that is.
    const FormatEntry* byExtension(const FormatTable& snapshot, const String& extension) {
        const std::wstring key(String(extension).MakeLower());
        if (const auto found = snapshot.byExtension.find(key); found != snapshot.byExtension.end()) return &snapshot.formats[found->second];
        const std::lock_guard guard(lock);
        const auto found = displayNames.find(key);
        if (found == displayNames.end()) return nullptr;
        // The registered name is looked up at each call and not when it is registered, so it may
        // name a format that appears only after a Reload(). It may be a title or a display name,
        // in any case.
        for (const FormatEntry& format : snapshot.formats)
            if (format.title.CompareNoCase(found->second.c_str()) == 0
                || (!format.displayName.IsEmpty() && format.displayName.CompareNoCase(found->second.c_str()) == 0))
                return &format;
        return nullptr;
    }
};

class FormatCatalogue final : public ComObject<FormatCatalogue, IRasterFormatEnumeration, IRasterFormatRegistration, IRasterFormatControl> {
public:
    HRESULT get_Count(int32_t* count) override {
        if (!count) return E_POINTER;
        return guarded([&] { *count = int32_t(shared.formats()->formats.size()); });
    }
    HRESULT get_Format(int32_t index, IRasterFormat** format) override {
        RETURN_IF_FAILED(answer(nullptr, format));
        return guarded([&]() -> HRESULT {
            const auto table = shared.formats();
            // The index counts from 0: with three formats, both 3 and -1 are refused.
            if (index < 0 || size_t(index) >= table->formats.size()) return E_INVALIDARG;
            *format = makeObject<RasterFormat>(table->formats[index]).detach();
            return S_OK;
        });
    }

    HRESULT get_Version(int32_t* version) override {
        if (!version) return E_POINTER;
        return guarded([&] { *version = shared.formats()->version; });
    }
    // S_FALSE with a null format means that the path is empty or that no format fits; it is not an
    // error.
    HRESULT FindFormat(BSTR path, IRasterFormat** format) override {
        RETURN_IF_FAILED(answer(nullptr, format));
        if (!path || !*path) return S_FALSE;
        return guarded([&] {
            FormatEntry entry;
            if (!find(path, entry)) return S_FALSE;
            *format = makeObject<RasterFormat>(entry).detach();
            return S_OK;
        });
    }
    // Succeeds with rstPixelUnknown if the format is unknown, cannot be written or cannot take
    // that many bands.
    HRESULT GetHighestPixelType(BSTR extension, int32_t bands, VARIANT_BOOL, rstPixelType* type) override {
        RETURN_IF_FAILED(answer(rstPixelUnknown, type));
        return guarded([&] {
            const String name = extension ? extension : L"";
            // Answered before the lookup, so the number of bands does not matter for this name.
            if (name.CompareNoCase(L"GRID") == 0) { *type = rstPixelF32; return; }
            const GdalFormat* format = findGdalFormat(name);
            if (!format) {
                // The text was no format name, so it is taken as an extension, with or without its
                // dot: ".tif" and "tif" find the same entry.
                const FormatEntry* entry = shared.byExtension(*shared.formats(), name.Left(1) == L"." ? name.Mid(1) : name);
                format = entry ? findGdalFormat(entry->title) : nullptr;
            }
            if (!format || format->writing == GdalFormat::Never || bands > format->traits.maxBands) return;
            // Tries the types from the highest code down and stops at the first that the format
            // can hold. This needs rstPixelUnknown to be negative, because that is the value the
            // loop starts with.
            for (int32_t code = rstPixelC32; code >= 0 && *type < 0; --code)
                if (canHold(*format, rstPixelType(code))) *type = rstPixelType(code);
        });
    }
    HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* canSave) override {
        return guarded([&] {
            // Names that RasterFormatFactory::GetWriter() also handles before it looks for a
            // format, so they count as writable without a match.
            static constexpr const wchar_t* withoutDriver[] = {L"MEM", L"ZIREZ", L"Temporary Image"};
            const GdalFormat* match = findGdalFormat(format ? format : L"");
            const bool isSpecial = std::any_of(std::begin(withoutDriver), std::end(withoutDriver),
                                               [&](const wchar_t* name) { return CompareNoCase(format, name) == 0; });
            prepareGdal();
            return answer(asVariantBool(isSpecial || (match && match->writing != GdalFormat::Never && GDALGetDriverByName(match->driver))),
                          canSave);
        });
    }
    // A second registration of an extension replaces the first. Lookups come without the dot, so
    // the extension has to be given without it.
    HRESULT RegisterExtension(BSTR displayName, BSTR extension) override {
        if (!displayName || !*displayName || !extension || !*extension) return E_INVALIDARG;
        return guarded([&] {
            const std::wstring key(String(extension).MakeLower());
            const std::lock_guard guard(shared.lock);
            shared.displayNames[key] = displayName;
        });
    }
    HRESULT Reload() override {
        return guarded([&] {
            // Built before the lock is taken, so that other threads can use the current table
            // meanwhile. If this fails, that table stays.
            auto newTable = std::make_shared<const FormatTable>();
            const std::lock_guard guard(shared.lock);
            // The old table is now in newTable, which was declared before the guard and is thus
            // released after the lock.
            std::swap(shared.table, newTable);
        });
    }

    HRESULT get_Control(int32_t* control) override { return answer(shared.control, control); }
    // Any value is stored, but only 1 has an effect: find() then goes by the name alone. It
    // applies to every catalogue in the process.
    HRESULT put_Control(int32_t control) override { shared.control = control; return S_OK; }

private:
    // A file is identified by its content; if it is missing, or the control forbids opening it, by its name.
    bool find(const wchar_t* path, FormatEntry& entry) {
        const auto table = shared.formats();
        const std::string host = HostPath(path);
        const GuardedFile guarded(host);
        VSIStatBufL info{};
        // The control is tested first, so that with 1 the path is not even looked up.
        const bool exists = shared.control != 1 && VSIStatExL(host.c_str(), &info, VSI_STAT_EXISTS_FLAG | VSI_STAT_NATURE_FLAG) == 0;
        if (!exists) {
            // For a missing x.tif this gives the entry that claims tif. The pointer leads into the
            // table held above, hence the copy.
            const FormatEntry* match = shared.byExtension(*table, FileSystemPath(path).GetExtension(false));
            if (match) entry = *match;
            return match;
        }
        const GDALDriverH driver = GDALIdentifyDriverEx(host.c_str(), GDAL_OF_RASTER, nullptr, nullptr);
        // A file that exists but is not recognised has no format; its extension is not tried.
        if (!driver) return false;
        // The title is set before the search, so that a driver without an entry in the table still
        // gives a format, with its other texts empty.
        entry.title = formatOfDriver(GDALGetDriverShortName(driver));
        for (const FormatEntry& format : table->formats) if (format.title == entry.title) entry = format;
        // Has to follow the loop, which overwrites the whole entry: what the path really is counts
        // more than what the format usually is.
        entry.isFolder = VSI_ISDIR(info.st_mode);
        return true;
    }

    Shared& shared = Shared::instance();
};

const RegisterClass<FormatCatalogue> registration{CLSID_RasterFormatCatalogue, L"RasterFormatCatalogue"};

}

}
