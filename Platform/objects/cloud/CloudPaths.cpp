/*
 * Turns paths as users write them into paths for GDAL's virtual file system, together with the
 * settings their store needs, and copies files between such places. A path may run through a
 * connection file, whose root then replaces the part up to and including that file; parsed
 * connection files are cached. Settings take effect only while a StoreScope exists, so GDAL calls
 * for an object belong inside one. Errors are derived from errno, which must therefore be reported
 * before further calls can change it.
 */
#include "objects/cloud/CloudPaths.h"
#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <cpl_http.h>
#include <cpl_string.h>
#include <cpl_vsi.h>
#include "com/errorInfo.h"
#include "com/factory.h"
#include "com/variant.h"
#include "halvex/text.h"
#include "objects/json/json.h"
#include "os/files.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace cloud {
namespace {

bool isSeparator(wchar_t character) { return character == L'/' || character == L'\\'; }

// A null object, a missing member and any result other than S_OK all give an empty string, which
// callers treat as "not specified".
std::string textOf(IJSONObject* json, const wchar_t* name) {
    BString text;
    return json && json->GetString(BString(name), &text, nullptr) == S_OK ? String(text).ToUtf8() : std::string();
}

// GDAL also opens missing objects if their names have no dot, and its cache contains empty objects as missing: queries the store.
bool isEmptyObject(const std::string& path) {
    VSICurlPartialClearCache(path.c_str());
    VSIStatBufL info;
    return VSIStatL(path.c_str(), &info) == 0 && info.st_size == 0 && !VSI_ISDIR(info.st_mode);
}

// Whether a failed copy may have left an incomplete target. S3, Google and OSS keep the old object until the new one is complete. GDAL
// writes large Azure objects in steps of whole megabytes, but the old object is unchanged if Azure refuses the first step.
bool isIncomplete(const std::string& target, uint64_t bytesSent) {
    for (const char* store : {"/vsis3/", "/vsigs/", "/vsioss/"})
        if (target.starts_with(store)) return false;
    if (!target.starts_with("/vsiaz/")) return true;
    const CPLStringList headers(VSIGetFileMetadata(target.c_str(), "HEADERS", nullptr));
    const auto size = uint64_t(CPLAtoGIntBig(headers.FetchNameValueDef("Content-Length", "")));
    // After 5.5 MiB were sent, an append blob of 4 MiB counts as a partial copy, but one of 4.5
    // MiB counts as the old object and is kept. A missing Content-Length is taken as 0.
    return EQUAL(headers.FetchNameValueDef("x-ms-blob-type", ""), "AppendBlob") && size < bytesSent && size % (1 << 20) == 0;
}

}

// A failing result takes precedence; otherwise errno decides, for example ENOSPC gives
// STG_E_MEDIUMFULL, and an errno not listed gives E_FAIL. The message leaves out everything from
// the first '?', because a query can contain access tokens.
HRESULT failed(const wchar_t* action, const std::string& object, HRESULT result) {
    const HRESULT code = FAILED(result)                                        ? result
                         : errno == ENOENT                                     ? DATASET_E_MISSING
                         : errno == ENOSPC || errno == EDQUOT                  ? STG_E_MEDIUMFULL
                         : errno == EACCES || errno == EPERM || errno == EROFS ? STG_E_ACCESSDENIED
                                                                               : E_FAIL;
    ComPtr<IErrorChain> chain;
    String message = String(action) + L" \"" + String816(object.substr(0, object.find('?'))) + L"\" failed.";
    if (StoreScope::WithholdsCredentials())
        message += L" Its connection file names a server that your own settings do not: your keys are not sent there.";
    if (SUCCEEDED(HxCreateInstance(CLSID_ErrorChain, chain)))
        chain->Add(code, 0, L"CloudStorage"_bstr, IRasterCloudStorage::iid, BString(message));
    return code;
}

HRESULT readConnection(const wchar_t* file, Connection& result) {
    struct CacheEntry { int64_t time; Connection connection; };
    static std::mutex mutex;
    static auto* cache = new std::map<String, CacheEntry>;  // until the process ends
    // The time is taken before the content is read. If the file changes in between, the entry
    // carries the older time and the next call reads the file again.
    const int64_t time = FileSystemPath(file).GetLastWriteTime();
    // The lock is held while reading too, so threads that ask for the same new file parse it once.
    // A failure returns before the cache or result is changed.
    const std::lock_guard guard(mutex);
    if (const auto found = cache->find(file); found != cache->end() && found->second.time == time) {
        result = found->second.connection;
        return S_OK;
    }

    const std::string path = HostPath(file);
    GByte* bytes = nullptr;
    vsi_l_offset size = 0;
    // The last argument limits connection files to 1 MiB; GDAL refuses larger ones.
    if (!VSIIngestFile(nullptr, path.c_str(), &bytes, &size, 1 << 20)) return failed(L"Reading the connection file", path);
    const std::unique_ptr<GByte, decltype(&VSIFree)> owner(bytes, VSIFree);
    Connection newConnection;
    newConnection.file = file;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, newConnection.description));
    RETURN_IF_FAILED(newConnection.description->Parse(BString(String816(std::string_view(reinterpret_cast<const char*>(bytes), size)))));
    // Trailing slashes are removed because the inner path brings its own separator:
    // "/vsis3/bucket//" becomes "/vsis3/bucket". The loop keeps at least one character, so only an
    // absent or empty root is rejected below.
    std::string root = textOf(newConnection.description.get(), L"root");
    while (root.size() > 1 && root.back() == '/') root.pop_back();
    if (root.empty()) return E_INVALIDARG;
    newConnection.root = String816(root);

    ComPtr<IJSONObject> options;
    int32_t count = 0;
    std::vector<std::pair<std::string, std::string>> settings;
    const std::string endpoint = textOf(newConnection.description.get(), L"endpoint");
    static constexpr const char* endpoints[][2] = {{"/vsis3/", "AWS_S3_ENDPOINT"},
                                                   {"/vsioss/", "OSS_ENDPOINT"},
                                                   {"/vsigs/", "CPL_GS_ENDPOINT"}};
    if (newConnection.description->GetObject(L"options"_bstr, &options, nullptr) == S_OK) options->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        // Members that are objects themselves are skipped; other values are passed on as text.
        if (options->GetMember(i, &name, value.Out()) == S_OK && !value.Object())
            settings.emplace_back(String(name).ToUtf8(), value.Text().ToUtf8());
    }
    // The endpoint becomes the option of the store that the root belongs to, so "/vsis3/bucket"
    // sets AWS_S3_ENDPOINT. For a root in a store that is not in the table it has no effect.
    for (const auto& [start, option] : endpoints)
        if (!endpoint.empty() && root.rfind(start, 0) == 0) settings.emplace_back(option, endpoint);
    // Copies of the connection share these settings, which are constant because the cache hands
    // them out to several callers.
    newConnection.settings = std::make_shared<const StoreSettings>(root, std::move(settings));
    (*cache)[file] = {time, newConnection};
    result = newConnection;
    return S_OK;
}

// Returns the length of the part that names the connection file, or 0 if there is none. In
// "C:\a.ywq\b.tif" the extension starts at 4 and is followed by a separator, so the result is 8 if
// that file exists. A folder with this extension, or a longer one such as ".ywqs", does not match
// and the search continues behind it.
int32_t connectionFileLength(const wchar_t* path) {
    const String text = path;
    for (int32_t at = text.FindNoCase(L".ywq"); at > 0; at = text.FindNoCase(L".ywq", at + 1)) {
        const wchar_t next = text[at + 4];
        if ((next == L'\0' || isSeparator(next)) && FileSystemPath(text.Left(at + 4)).IsFile()) return at + 4;
    }
    return 0;
}

HRESULT objectPath(const wchar_t* path, ObjectPath& result) {
    RegisterGdalDrivers();
    std::string& object = result.path;
    if (!path || !*path) return E_INVALIDARG;
    const String text = path;
    // With the root "/vsis3/b", the rest "\x\y.tif" gives "/vsis3/b/x/y.tif". Backslashes are
    // replaced after canonicalization, since object names use forward slashes. Only this branch
    // sets result.settings; other paths leave them as they were.
    if (const int32_t length = connectionFileLength(path)) {
        Connection connection;
        RETURN_IF_FAILED(readConnection(text.Left(length), connection));
        String innerPath;
        if (length < text.Length() && !PathCanonicalizeW(innerPath, text.Mid(length))) return E_INVALIDARG;
        innerPath.Replace(L'\\', L'/');
        object = (connection.root + innerPath).ToUtf8();
        result.settings = connection.settings;
    } else if (text.BeginsWithNoCase(L"http://") || text.BeginsWithNoCase(L"https://")) object = "/vsicurl/" + text.ToUtf8();
    else object = text.Left(4) == L"/vsi" ? text.ToUtf8() : HostPath(path);
    return S_OK;
}

// The comparison is case-sensitive and includes the slash after the scheme: "/vsis3/b" and
// "/vsis3_streaming/b" match, "/vsis3" and "/vsicurl/" do not.
bool isObjectStore(const wchar_t* path) {
    const String text = path;
    for (const wchar_t* scheme : {L"s3", L"az", L"adls", L"gs", L"oss", L"swift", L"webhdfs"})
        for (const wchar_t* form : {L"/", L"_streaming/"}) {
            const String start = String(L"/vsi") + scheme + form;
            if (text.Left(start.Length()) == start) return true;
        }
    return false;
}

// Copies in blocks of 1 MiB and completes the target only if the whole source was read and
// written. Both files are open at once but may need different credentials, so every step enters
// the scope of its own side and leaves it again.
HRESULT copyFile(const ObjectPath& from, const ObjectPath& to) {
    const QuietErrors quiet;
    const auto withSettings = [](const ObjectPath& side, const auto& work) {  // each side is reached with its own settings
        const StoreScope scope(side.settings);
        return work();
    };
    const bool isOnWeb = from.path.starts_with("/vsicurl/") || from.path.starts_with("/vsicurl?");
    std::string buffer(1 << 20, '\0');
    HRESULT result = S_OK;
    // An errno left by earlier work would otherwise decide the error code. If opening fails
    // without setting it, the source is reported as missing.
    errno = 0;
    VSILFILE* const source = withSettings(from, [&] {
        VSILFILE* file = VSIFOpenL(from.path.c_str(), "rb");
        if (!file && !errno) errno = ENOENT;
        if (!file) result = failed(L"Reading", from.path);
        if (file && isOnWeb)  // finds the size, mostly with the first part. Without a size, GDAL then reads nothing
            VSIFReadL(buffer.data(), 1, buffer.size(), file), VSIFSeekL(file, 0, SEEK_END), VSIFSeekL(file, 0, SEEK_SET);
        return file;
    });
    if (!source) return result;
    // Objects appear in a store only when they are complete; other files are replaced by the finished copy.
    const bool direct = isObjectStore(String816(to.path));
    // The temporary file is in the target's own folder, so the final rename does not have to cross
    // file systems.
    const std::string folder = to.path.substr(0, to.path.rfind('/') + 1);
    const std::string target = direct ? to.path : folder + GenerateFileName(L"", L"", L"part").ToUtf8();  // several may copy to it
    VSILFILE* const out = withSettings(to, [&] {
        if (!direct) VSIMkdirRecursive(folder.c_str(), 0777);
        VSILFILE* file = VSIFOpenL(target.c_str(), "wb");
        if (!file) result = failed(L"Writing", to.path);
        return file;
    });
    bool succeeded = out != nullptr;
    uint64_t total = 0;
    while (succeeded) {
        // A count of 0 can mean the end or a read error; comparing the total with the source's
        // size below tells them apart.
        const size_t count = withSettings(from, [&] { return VSIFReadL(buffer.data(), 1, buffer.size(), source); });
        if (count == 0) break;
        succeeded = withSettings(to, [&] { return VSIFWriteL(buffer.data(), 1, count, out) == count; });
        total += count;
    }
    // If 3 MiB of a 5 MiB source arrived, the position at the end differs from total and the copy
    // is incomplete. An empty object in a store is accepted only after the store confirms it. The
    // source is closed here even if the target could not be opened, so the return that follows
    // leaves nothing open.
    bool isComplete = withSettings(from, [&] {
        const bool atEnd = VSIFSeekL(source, 0, SEEK_END) == 0 && VSIFTellL(source) == total;
        VSIFCloseL(source);
        return atEnd && (total > 0 || !isObjectStore(String816(from.path)) || isEmptyObject(from.path));
    });
    if (!out) return result;
    // GDAL reads nothing if a web server refuses the file, doesn't state its size or sends no parts of it: request the whole file.
    if (isOnWeb && total == 0) {
        // This runs only while the target is still empty, so the response is written from its
        // start. The whole file is held in memory meanwhile.
        const std::string url = VSIGetActualURL(from.path.c_str());
        const std::unique_ptr<CPLHTTPResult, decltype(&CPLHTTPDestroyResult)> response(
            withSettings(from, [&] { return CPLHTTPFetch(url.c_str(), nullptr); }), CPLHTTPDestroyResult);
        total = size_t(response->nDataLen);
        isComplete = !response->pszErrBuf && withSettings(to, [&] { return VSIFWriteL(response->pabyData, 1, total, out) == total; });
    }
    return withSettings(to, [&] {
        if (direct && !isComplete) VSIFReadL(buffer.data(), 1, 1, out);  // this fails, and GDAL then doesn't complete the upload
        // Closing can still fail, because it may send the last data. The &= operator evaluates the
        // close even after a failed write, so the handle is released in either case. The rename
        // has to wait until the file is closed.
        succeeded &= VSIFCloseL(out) == 0;
        if (succeeded && isComplete && (direct || VSIRename(target.c_str(), to.path.c_str()) == 0)) return S_OK;
        // The error is recorded first, because the metadata request and the deletion below can
        // change errno. A temporary part file outside the listed stores always counts as
        // incomplete and is deleted.
        result = failed(L"Writing", to.path);
        if (isIncomplete(target, total)) VSIUnlink(target.c_str());
        return result;
    });
}

}

}
