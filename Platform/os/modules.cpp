/*
 * Maps the Windows calls for modules, string resources and messages onto the dynamic loader of
 * Linux and text files. A module handle is the loader's own entry for the library, so the
 * functions that find, load, query and free libraries can pass handles to each other. Texts are
 * found by handle and id in one shared store: tables that modules register, and translations read
 * from a file beside the module. LoadLocalizedRes returns a handle of its own for the
 * translations, and LoadStringW accepts both kinds. The message functions at the end use none of
 * this state.
 */
#include "os/modules.h"
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <link.h>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include "halvex/format.h"
#include "halvex/text.h"

inline namespace tessarin {

// The loader's handle of a library is its entry in the list of loaded ones, which also contains its path.
static link_map* entryOf(HMODULE module) { return reinterpret_cast<link_map*>(module); }

// Null if the address lies in no loaded library or program, such as one on the heap. No reference
// to the library is taken, unlike in LoadLibraryW, so the result is not one to release with
// FreeLibrary.
HMODULE ModuleOf(const void* address) {
    Dl_info info;
    void* entry = nullptr;
    return dladdr1(address, &info, &entry, RTLD_DL_LINKMAP) ? static_cast<HMODULE>(entry) : nullptr;
}

// A null module means the program itself. The loader's entry for the program also has an empty
// path, so both cases read the link in /proc. Errors yield an empty path instead of an exception.
String GetModuleFileNameW(HMODULE module) {
    std::error_code ignored;
    const char* name = module ? entryOf(module)->l_name : "";
    // The loader keeps the name under which the library was opened, which may be relative; it is
    // completed with the current folder at the time of this call.
    const std::filesystem::path path = *name ? std::filesystem::absolute(name, ignored)
                                             : std::filesystem::read_symlink("/proc/self/exe", ignored);
    return String816(path.native());
}

HMODULE LoadLibraryW(const wchar_t* name) {
    std::string file = String816Helper::convert(name);
    if (file.empty()) return nullptr;
    std::string candidates[2]{file, {}};
    // The ending is compared without case, but the rest of the name keeps its case: "Abc.DLL"
    // becomes "libAbc.so", then "Abc.so". Names with another ending are passed to the loader as
    // they are, and the second candidate stays empty.
    if (file.size() > 4 && CompareNoCase(String816(file.substr(file.size() - 4)), L".dll") == 0) {
        file.resize(file.size() - 4);
        candidates[0] = "lib" + file + ".so";
        candidates[1] = file + ".so";
    }
    for (const std::string& candidate : candidates) {
        if (candidate.empty()) continue;
        // RTLD_NOW makes a library with unresolved functions fail here, where the next candidate
        // can be tried, rather than at the first call of such a function.
        if (void* handle = dlopen(candidate.c_str(), RTLD_NOW | RTLD_LOCAL)) return static_cast<HMODULE>(handle);
    }
    return nullptr;
}

void* GetProcAddress(HMODULE module, const char* name) {
    if (!module || !name) return nullptr;
    const char* path = entryOf(module)->l_name;
    // RTLD_NOLOAD finds the library only if it is already loaded, so a query never loads one. An
    // empty path means the program, for which dlopen expects null.
    void* handle = dlopen(*path ? path : nullptr, RTLD_LAZY | RTLD_NOLOAD);  // one loaded with the program has no handle of its own yet
    if (!handle) return nullptr;
    void* function = dlsym(handle, name);
    // The dlopen above added a reference even though it loaded nothing. Releasing it keeps the
    // count balanced; the address stays valid as long as the caller's module remains loaded.
    dlclose(handle);
    return function;
}
BOOL FreeLibrary(HMODULE module) { return module && dlclose(module) == 0; }
BOOL DisableThreadLibraryCalls(HMODULE) { return 1; }

namespace {

// The mutex guards both maps: shared for reading, exclusive for registering and loading.
struct Resources {
    std::shared_mutex mutex;
    // Only views are stored, so a registered table must exist as long as texts are looked up in
    // it. Constant arrays in the module do.
    std::unordered_map<HMODULE, std::span<const StringResource>> tables;
    std::map<HMODULE, std::unordered_map<uint32_t, String>> localizedTexts;  // by the handles that LoadLocalizedRes returns
};
Resources& resources() {
    static Resources& forever = *new Resources;  // errors are still reported while the process ends
    return forever;
}

// The first variable that is set and not empty decides, in the order of precedence that the C
// library uses for messages. Territory, encoding and variant are cut off: "de_DE.UTF-8" gives
// "de", and "C.UTF-8" gives "C".
std::string userLanguage() {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        if (const char* value = std::getenv(variable); value && *value)
            return std::string(value).substr(0, std::string(value).find_first_of("_.@"));
    }
    return {};
}

}

void RegisterStringResources(HMODULE module, std::span<const StringResource> table) {
    const std::unique_lock lock(resources().mutex);
    resources().tables[module] = table;
}

// Leaves the text unchanged if the id is missing, so callers can keep a default in it. In a
// registered table the first entry with the id counts.
bool LoadStringW(HMODULE module, uint32_t id, String& text) {
    const std::shared_lock lock(resources().mutex);
    if (const auto table = resources().tables.find(module); table != resources().tables.end()) {
        for (const StringResource& resource : table->second) {
            if (resource.id == id) { text = resource.text; return true; }
        }
    }
    const auto entry = resources().localizedTexts.find(module);
    if (entry == resources().localizedTexts.end()) return false;
    const auto found = entry->second.find(id);
    if (found == entry->second.end()) return false;
    // Copied while the lock is held, because LoadLocalizedRes may replace these texts from another
    // thread.
    text = found->second;
    return true;
}

HMODULE NORVLocale::LoadLocalizedRes(HMODULE module) {
    const std::string language = userLanguage();
    // These languages stand for untranslated programs, so no file is looked for.
    if (language.empty() || language == "C" || language == "POSIX") return nullptr;
    std::filesystem::path path = GetModuleFileNameW(module).ToUtf8();
    std::ifstream file(path.replace_extension(language + ".txt"));
    if (!file) return nullptr;
    std::unordered_map<uint32_t, String> texts;
    for (std::string line; std::getline(file, line);) {
        const size_t tab = line.find('\t');
        int32_t id = 0;
        // Files with Windows line ends would otherwise leave a carriage return at the end of each
        // text.
        if (!line.empty() && line.back() == '\r') line.pop_back();
        // Lines without a tab or a number are skipped. The text is everything behind the first
        // tab, so it may contain further tabs or be empty; of several lines with the same id, the
        // last counts.
        if (tab != std::string::npos && ParseLong(String816(line), &id))
            texts[uint32_t(id)] = String816(std::string_view(line).substr(tab + 1));
    }
    // Taken only now, so that readers do not wait while the file is read.
    const std::unique_lock lock(resources().mutex);
    // Being no entry of the loader, this handle is meant for LoadStringW; the functions that look
    // into the entry or pass it to the loader cannot use it. Loading again for the same module
    // gives the same handle and replaces its texts.
    const auto handle = reinterpret_cast<HMODULE>(reinterpret_cast<uintptr_t>(module) + 1);  // no module has this address
    resources().localizedTexts[handle] = std::move(texts);
    return handle;
}

String SystemMessage(HRESULT code) {
    switch (code) {
    case S_OK: return L"The operation completed successfully.";
    case S_FALSE: return L"Nothing was found or nothing had to be done.";
    case E_PENDING: return L"The value is not available yet.";
    case E_NOTIMPL: return L"Not implemented.";
    case E_NOINTERFACE: return L"The object does not support this interface.";
    case E_POINTER: return L"A required pointer is missing.";
    case E_ABORT: return L"The operation was cancelled.";
    case E_FAIL: return L"Unspecified error.";
    case E_UNEXPECTED: return L"Unexpected failure.";
    case E_OUTOFMEMORY: return L"Not enough memory to complete the operation.";
    case E_INVALIDARG: return L"An argument is not valid.";
    case DISP_E_TYPEMISMATCH: return L"The value has the wrong type.";
    case DISP_E_OVERFLOW: return L"The value is out of range.";
    case DISP_E_BADINDEX: return L"The index is out of range.";
    case CLASS_E_NOAGGREGATION: return L"The class does not support aggregation.";
    case REGDB_E_CLASSNOTREG: return L"The class is not registered.";
    case CO_E_CLASSSTRING: return L"The string is not the name of a class.";
    case STG_E_FILENOTFOUND: return L"The file could not be found.";
    case STG_E_ACCESSDENIED: return L"Access to the file was denied.";
    case STG_E_WRITEFAULT: return L"Writing to the disk failed.";
    case STG_E_MEDIUMFULL: return L"There is not enough space on the disk.";
    case RASTER_E_OUTPUT: return L"The output could not be created.";
    case OBJECT_E_FILE: return L"The document could not be opened.";
    case TABLE_E_LOCKED: return L"The rows of the table are in use elsewhere.";
    case TABLE_E_SCHEMA_LOCKED: return L"The table is in use elsewhere.";
    case TABLE_E_VALUE_REFUSED: return L"The field cannot store this value.";
    case DATASET_E_MISSING: return L"There is no such workspace, dataset, table or row.";
    case RASTER_E_PIXELTYPE: return L"Unsupported pixel type";
    case RASTER_E_CELLSIZE: return L"Invalid cell size";
    case RASTER_E_CANCELLED: return L"Operation cancelled by user";
    case RASTER_E_CAMERA_LOCATION: return L"Missing frame camera location.";
    case RASTER_E_IMAGE_SIZE: return L"Missing image size (# of columns and rows).";
    case RASTER_E_PIXEL_SIZE: return L"Missing pixel size (in mm).";
    case RASTER_E_FOCAL_LENGTH: return L"Missing camera focal length (in mm).";
    case RASTER_E_LOCK: return L"Cannot acquire a lock on the specified dataset.";
    case RASTER_E_FEW_POINTS: return L"The input dataset does not have enough data points for regression.";
    case RASTER_E_OLD_PRODUCT: return L"The Sentinel-1 product is older than version 2.34.";
    // Lets callers recognise a code without a text and choose their own wording.
    default: return L"";
    }
}

String FormatMessageV(const wchar_t* message, va_list arguments) {
    if (!message) return L"";
    // The inserts are numbered and may use an argument twice or out of order, as in "%2 %1",
    // whereas a va_list can only be read from front to back. So the arguments are collected first.
    const std::vector<FormatArgument> list = listedArguments(message, FormatRules::Message, arguments);
    std::wstring text;
    return formatText(message, FormatRules::Message, list.data(), list.size(), text) ? String(text) : String(L"");
}

}
