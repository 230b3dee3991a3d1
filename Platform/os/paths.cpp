#include <algorithm>
#include <cstdlib>
#include <cwctype>
#include <dirent.h>
#include <filesystem>
#include <pwd.h>
#include <unistd.h>
#include "com/factory.h"
#include "halvex/text.h"
#include "os/exactPaths.h"
#include "os/files.h"

inline namespace tessarin {

namespace {

bool isSeparator(wchar_t character) { return character == L'/' || character == L'\\'; }
bool isLetter(wchar_t character) { return (character | 32) >= L'a' && (character | 32) <= L'z'; }

size_t skipSeparators(const std::wstring& path, size_t at) {
    while (at < path.length() && isSeparator(path[at])) ++at;
    return at;
}

size_t endOfComponent(const std::wstring& path, size_t at) {
    while (at < path.length() && !isSeparator(path[at])) ++at;
    return at;
}

size_t lastSeparator(const std::wstring& path) { return path.find_last_of(L"/\\"); }

// The length of the root, which ".." cannot leave, with its separator: "D:\", "\\server\share\", "/", "https://host/" or nothing.
size_t rootLength(const std::wstring& path) {
    if (path.length() >= 2 && isLetter(path[0]) && path[1] == L':') return path.length() > 2 && isSeparator(path[2]) ? 3 : 2;
    const size_t scheme = path.find(L"://");
    if (scheme != std::wstring::npos && scheme < path.find_first_of(L"/\\"))
        return std::min(endOfComponent(path, scheme + 3) + 1, path.length());
    if (path.length() > 2 && isSeparator(path[0]) && isSeparator(path[1])) {
        const size_t share = skipSeparators(path, endOfComponent(path, 2));
        return std::min(endOfComponent(path, share) + 1, path.length());
    }
    return !path.empty() && isSeparator(path[0]) ? 1 : 0;
}

// Where the file's extension begins, with its dot; the end if there is none.
size_t extensionStart(const std::wstring& path) {
    const size_t file = lastSeparator(path) == std::wstring::npos ? 0 : lastSeparator(path) + 1;
    const size_t dot = path.rfind(L'.');
    const bool isDots = path.compare(file, std::wstring::npos, L".") == 0 || path.compare(file, std::wstring::npos, L"..") == 0;
    return dot == std::wstring::npos || dot < file || isDots ? path.length() : dot;
}

wchar_t separatorOf(const std::wstring& path) {
    const size_t last = lastSeparator(path);
    return last == std::wstring::npos ? L'/' : path[last];
}

// Without "." and "..", and with single separators. A ".." that would leave the root stays in a relative path and is dropped in others.
std::wstring normalize(const std::wstring& path, bool& leavesRoot) {
    const size_t root = rootLength(path);
    std::wstring result = path.substr(0, root);
    std::vector<size_t> starts;  // of the components kept, in result
    leavesRoot = false;
    for (size_t at = root; at < path.length();) {
        at = skipSeparators(path, at);
        const size_t end = endOfComponent(path, at);
        const std::wstring component = path.substr(at, end - at);
        const std::wstring separator = end < path.length() ? path.substr(end, 1) : std::wstring();
        at = end;
        if (component.empty() || component == L".") continue;
        if (component != L"..") {
            starts.push_back(result.length());
            result += component + separator;
        } else if (!starts.empty()) {
            result.resize(starts.back());
            starts.pop_back();
        } else {
            leavesRoot = true;
            if (root == 0) result += component + separator;
        }
    }
    if (result.length() > root && isSeparator(result.back()) && !isSeparator(path.back())) result.pop_back();  // after a final ".."
    return result;
}

String fromEnvironment(const char* name) {
    const char* value = std::getenv(name);
    return value && *value ? String816(value) : String();
}

std::wstring withSlashes(const wchar_t* path) {
    std::wstring result = path ? path : L"";
    std::replace(result.begin(), result.end(), L'\\', L'/');
    return result;
}

// The entry of a folder whose name String816 converts to this one: names that are not valid UTF-8 cannot be converted back.
std::string entryReadAs(const std::string& folder, const std::wstring& name) {
    std::string found;
    if (DIR* list = opendir(folder.empty() ? "." : folder.c_str())) {
        while (const dirent* entry = readdir(list)) {
            if (String816(entry->d_name) != String(name)) continue;
            found = entry->d_name;
            break;
        }
        closedir(list);
    }
    return found;
}

bool exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

}

FileSystemPath::FileSystemPath() : path(L"") {}
FileSystemPath::FileSystemPath(const wchar_t* text) : path(text ? text : L"") {}
FileSystemPath::operator const wchar_t*() const { return path; }
String FileSystemPath::Text() const { return path; }

String FileSystemPath::GetPath(bool keepSeparator) const {
    const std::wstring text(path);
    const size_t last = lastSeparator(text), root = rootLength(text);
    if (last == std::wstring::npos || last < root) return String(text.substr(0, root));
    return String(text.substr(0, keepSeparator ? last + 1 : last));
}

String FileSystemPath::GetDirectoryOnly() const {
    const std::wstring text(path);
    const size_t last = lastSeparator(text);
    size_t root = rootLength(text);
    if (root && isSeparator(text[root - 1])) --root;
    return last == std::wstring::npos || last < root ? String(L"") : String(text.substr(root, std::max<size_t>(last - root, last == root)));
}

String FileSystemPath::GetFile() const { return path.Mid(int32_t(lastSeparator(std::wstring(path)) + 1)); }

String FileSystemPath::GetBaseName() const {
    const std::wstring text(path);
    const size_t file = lastSeparator(text) + 1;
    return String(text.substr(file, extensionStart(text) - file));
}

String FileSystemPath::GetExtension(bool withDot) const {
    const std::wstring text(path);
    const size_t start = extensionStart(text);
    return String(text.substr(start == text.length() || withDot ? start : start + 1));
}

void FileSystemPath::SetBaseName(const wchar_t* name) {
    const std::wstring text(path);
    const size_t file = lastSeparator(text) + 1, extension = extensionStart(text);
    path = String(text.substr(0, file)) + (name ? name : L"") + text.substr(extension).c_str();
}

void FileSystemPath::SetExtension(const wchar_t* extension) {
    const std::wstring text(path);
    path = String(text.substr(0, extensionStart(text)));
    if (!extension || !*extension) return;
    if (*extension != L'.') path += L'.';
    path += extension;
}

void FileSystemPath::AppendFile(const wchar_t* name) {
    const std::wstring text(path);
    if (!text.empty() && !isSeparator(text.back())) path += separatorOf(text);
    path += name ? name : L"";
}

void FileSystemPath::Append(const FileSystemPath& other) {
    const std::wstring text(other.path);
    AppendFile(text.c_str() + skipSeparators(text, 0));
}

void FileSystemPath::Normalize() {
    bool leavesRoot = false;
    path = String(normalize(std::wstring(path), leavesRoot));
}

void FileSystemPath::Clear() { path = L""; }
bool FileSystemPath::IsEmpty() const { return path.IsEmpty(); }

static std::string hostPath(const wchar_t* text, bool anyLetterCase) {
    const std::wstring wide = withSlashes(text);
    const std::string path = String816Helper::convert(wide.c_str());
    if (path.empty() || exists(path)) return path;

    const size_t dot = extensionStart(wide);
    if (anyLetterCase && dot < wide.length()) {
        for (const auto& letterCase : {&String::MakeLower, &String::MakeUpper}) {
            String extension(wide.substr(dot));
            const std::string candidate = (String(wide.substr(0, dot)) + (extension.*letterCase)()).ToUtf8();
            if (candidate != path && exists(candidate)) return candidate;
        }
    }
    const bool mayBeBytes = std::any_of(wide.begin(), wide.end(), [](wchar_t c) { return c >= 0x80 && c <= 0xFF; });
    if (!mayBeBytes) return path;
    std::string result;
    for (size_t at = 0; at < wide.length();) {
        const size_t start = skipSeparators(wide, at), end = endOfComponent(wide, start);
        const std::wstring name = wide.substr(start, end - start);
        std::string component = String816Helper::convert(name.c_str());
        result.append(start - at, '/');
        if (!exists(result + component)) component = entryReadAs(result, name);
        if (component.empty()) return result + String816Helper::convert(wide.c_str() + start);  // the rest is new
        result += component;
        at = end;
    }
    return result;
}

std::string HostPath(const wchar_t* path) { return hostPath(path, true); }
std::string ExactHostPath(const wchar_t* path) { return hostPath(path, false); }

bool PathIsRelativeW(const wchar_t* path) {
    return !path || !*path || !(isSeparator(path[0]) || (isLetter(path[0]) && path[1] == L':'));
}

bool PathIsUNCW(const wchar_t* path) {
    return path && path[0] == L'\\' && path[1] == L'\\' && path[2] && !isSeparator(path[2]) && path[2] != L'?';
}

bool PathIsSameRootW(const wchar_t* a, const wchar_t* b) {
    const std::wstring left = withSlashes(a), right = withSlashes(b);
    const auto root = [](const std::wstring& path) {
        size_t length = rootLength(path);
        if (length > 1 && path[length - 1] == L'/') --length;
        return String(path.substr(0, length));
    };
    return rootLength(left) && root(left).CompareNoCase(root(right)) == 0;
}

bool PathIsPrefixW(const wchar_t* folder, const wchar_t* path) {
    String prefix(withSlashes(folder)), fullPath(withSlashes(path));
    if (prefix.IsEmpty()) return false;
    if (!PathIsRelativeW(prefix) && prefix[0] != L'/') { prefix.MakeLower(); fullPath.MakeLower(); }  // drives are case-insensitive
    if (fullPath.Left(prefix.Length()) != prefix) return false;
    return fullPath.Length() == prefix.Length() || fullPath[prefix.Length()] == L'/' || prefix[prefix.Length() - 1] == L'/';
}

bool PathCanonicalizeW(String& canonical, const wchar_t* path) {
    bool leavesRoot = false;
    const std::wstring result = normalize(path ? path : L"", leavesRoot);
    if (leavesRoot) return false;
    canonical = String(result);
    return true;
}

String GetTempPath() {
    for (const char* name : {"TEMP", "TMP", "TMPDIR"}) {
        String folder = fromEnvironment(name);
        if (folder.Length() > 1) folder.TrimRight(L"/\\");
        if (!folder.IsEmpty()) return folder;
    }
    return L"/tmp";
}

String GetTempName(const wchar_t* prefix, const wchar_t* extension) { return GenerateFileName(GetTempPath(), prefix, extension); }

String GenerateFileName(const wchar_t* folder, const wchar_t* prefix, const wchar_t* extension) {
    String name = prefix ? prefix : L"";
    int digits = 0;
    for (const wchar_t* c = name; *c && digits < 32; ++c) {
        if (iswxdigit(wint_t(*c))) ++digits;
        else if (*c != L'-') digits = 0;
    }
    if (digits < 32) {
        GUID guid;
        CoCreateGuid(&guid);
        name += String().Format(L"%08x%04x%04x%02x%02x%02x%02x%02x%02x%02x%02x", guid.Data1, guid.Data2, guid.Data3, guid.Data4[0],
                                guid.Data4[1], guid.Data4[2], guid.Data4[3], guid.Data4[4], guid.Data4[5], guid.Data4[6], guid.Data4[7]);
    }
    if (extension && *extension && *extension != L'.') name += L'.';
    name += extension;
    FileSystemPath path(folder);
    path.AppendFile(name);
    return path.Text();
}

String GetLocalAppDataPath() {
    String folder = fromEnvironment("NORV_HOME");
    if (folder.IsEmpty()) folder = fromEnvironment("XDG_DATA_HOME");
    if (folder.IsEmpty()) {
        folder = fromEnvironment("HOME");
        if (const passwd* user = folder.IsEmpty() ? getpwuid(getuid()) : nullptr) folder = String816(user->pw_dir);
        folder += L"/.local/share";
    }
    std::error_code ignored;
    std::filesystem::create_directories(HostPath(folder), ignored);
    return folder;
}

String GetInstallationPath() {
    const String folder = fromEnvironment("NORV_INSTALL");
    if (!folder.IsEmpty()) return folder;
    std::error_code ignored;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", ignored);
    return String816((program.parent_path().parent_path() / "share/norv").native());
}

String ExpandEnvironmentStringsW(const wchar_t* text) {
    std::wstring result;
    for (const wchar_t* at = text ? text : L""; *at;) {
        const wchar_t* end = *at == L'%' ? std::wcschr(at + 1, L'%') : nullptr;
        if (end) {
            const String name(at + 1, int32_t(end - at - 1));
            String value = fromEnvironment(name.ToUtf8().c_str());
            if (value.IsNull() && (name.CompareNoCase(L"TEMP") == 0 || name.CompareNoCase(L"TMP") == 0)) value = GetTempPath();
            if (!value.IsNull()) {
                result += value;
                at = end + 1;
                continue;
            }
        }
        result += *at++;
    }
    return String(result);
}

}
