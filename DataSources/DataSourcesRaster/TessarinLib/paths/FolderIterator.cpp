/*
 * Lists folders breadth first, returns their rasters or all entries one path at a time, and turns
 * wildcards into regular expressions for name filters. Reset fills a queue of pending paths and,
 * without a sorter, starts a reader thread. The reader takes paths from the queue, puts subfolders
 * back into it and hands over finds in batches, which the caller swaps out as a whole list. One
 * mutex guards what both sides share. With a sorter there is no thread, and Next reads and sorts
 * one folder at a time. The thread has to end before its state is replaced or destroyed.
 */
#include "paths/FolderIterator.h"
#include <boost/regex.hpp>
#include <condition_variable>
#include <deque>
#include <locale>
#include <mutex>
#include <thread>
#include <unordered_map>
#include "frame/RasterFormats.h"
#include "frame/RasterProfile.h"
#include "paths/DatasetKinds.h"
#include "paths/PathGrammar.h"
#include "util/TimeValues.h"

inline namespace tessarin {

namespace {

// The locale is created once and never freed, so matching still works while static objects are
// being destroyed. Where the system has no C.UTF-8, the classic locale takes its place.
const std::locale& unicodeLocale() {
    static const std::locale& letters = *new std::locale([] {
        try { return std::locale("C.UTF-8"); }
        catch (const std::runtime_error&) { return std::locale::classic(); }
    }());
    return letters;
}

std::shared_ptr<const void> compile(const std::wstring& pattern) {
    try {
        constexpr auto options = boost::regex::perl | boost::regex::icase | boost::regex::no_mod_m | boost::regex::no_escape_in_lists;
        const auto expression = std::make_shared<boost::wregex>();
        // The locale has to be set before assign, because imbue discards an expression that is
        // already compiled.
        expression->imbue(unicodeLocale());
        expression->assign(pattern, options);
        return expression;
    } catch (const boost::regex_error&) {
        return std::make_shared<boost::wregex>(L"(?!)");  // matches nothing
    }
}

// The expression must come from compile and must not be null, since the void pointer is cast back
// without a check.
bool matches(const std::shared_ptr<const void>& expression, const wchar_t* text) {
    try {
        return boost::regex_match(text, *static_cast<const boost::wregex*>(expression.get()));
    } catch (const std::exception&) {  // too complex for this text
        return false;
    }
}

std::wstring fromWildcards(const wchar_t* pattern) {
    std::wstring expression;
    bool inRange = false;
    for (const wchar_t* at = pattern; *at; ++at) switch (*at) {
        case L'*': expression += L".*"; break;
        case L'?': expression += L'.'; break;
        case L';': case L',': expression += L'|'; break;
        case L'[': case L']': {
            // A bracket opens a range only if none is open and a closing one follows; otherwise it
            // is escaped and stands for itself. So "a[1].tif" keeps its range, while "a[1.tif"
            // becomes "a\[1\.tif".
            const bool isRange = *at == L']' ? inRange : !inRange && std::wcschr(at, L']');
            if (isRange) inRange = *at == L'[';
            else expression += L'\\';
            expression += *at;
            break;
        }
        default:
            // A ^ directly after the opening bracket stays bare and negates the range, as in
            // "[^0-9]". Reading at[-1] stays within the pattern, because inRange implies an
            // earlier character.
            if (std::wcschr(L".\\+(){}^$", *at) && !(*at == L'^' && inRange && at[-1] == L'[')) expression += L'\\';
            expression += *at;
    }
    return expression;
}

struct PathHash {
    size_t operator()(const String& path) const { return std::hash<std::wstring_view>()(std::wstring_view(path, size_t(path.Length()))); }
};
struct SamePath { bool operator()(const String& a, const String& b) const { return a == b; } };

struct Description {
    bool isFolder = false;
    double time = -1;
};

bool isReportedRaster(const String& path, bool isFolder, uint32_t attributes) {
    if (!IsRasterFile(path, attributes) && !IsSubDataset(path)) return false;
    // Files whose path ends in A.TOC, in upper or lower case, are left out although they pass the
    // raster test; folders are not. The length is tested first because the offset would be
    // negative for shorter paths: "maps/A.TOC" has 10 characters and is compared from offset 5.
    return isFolder || path.Length() < 5 || CompareNoCase(path + (path.Length() - 5), L"A.TOC") != 0;
}

struct ListedPath {
    String path;
    bool isFolder, isHidden;
};

// Also feeds the visible entries to rasterFolder, which isRasterFolder consults afterwards. Hidden
// entries are listed but have no say in whether the folder is a raster.
std::deque<ListedPath> listFolder(const String& path, RasterFolder& rasterFolder) {
    std::deque<ListedPath> entries;
    FileSystemPath start(path);
    // Names are appended to this text with nothing in between, so it has to end with a separator.
    start.AppendFile(L"");
    const String folder = start.Text();
    DirectoryCursor cursor;
    cursor.Open(path);
    while (cursor.Next()) {
        if (cursor.IsDots()) continue;
        const bool isFolder = cursor.IsDirectory(), isHidden = cursor.IsHidden();
        if (!isHidden) rasterFolder.addEntry(cursor.GetName(), isFolder);
        ListedPath& entry = entries.emplace_back(String(), isFolder, isHidden);
        entry.path.Reserve(folder.Length() + int32_t(std::wcslen(cursor.GetName())));
        (entry.path += folder) += cursor.GetName();
    }
    return entries;
}

// Meaningful only after listFolder has filled rasterFolder. With extension checks switched off, a
// folder that its entries do not identify gets a second chance through IsRasterFile.
bool isRasterFolder(const String& path, const RasterFolder& rasterFolder) {
    if (FileSystemPath(path).GetFile()[0] == L'.') return false;  // hidden
    return rasterFolder.isRaster() || (!IsExtCheckingEnabled() && IsRasterFile(path, attributeFolder));
}

}

// A null or empty pattern leaves the expression null, and Match then returns false. After "REGEX:"
// the rest is used as it stands: "REGEX:a\d+" compiles "a\d+".
RegexFilter::RegexFilter(const wchar_t* pattern) {
    if (!pattern || !*pattern) return;
    const String text(pattern);
    expression = compile(text.Left(6) == L"REGEX:" ? std::wstring(pattern + 6) : fromWildcards(pattern));
}

RegexFilter::~RegexFilter() { Close(); }
void RegexFilter::Close() { expression.reset(); }
bool RegexFilter::Match(const wchar_t* name) const { return expression && name && matches(expression, name); }

// With a sorter no reader exists, and pending and found are then used without the lock.
// callerPaths and nextIndex have no lock in either mode, so calls of Next must not overlap.
struct FolderIterator::State {
    ComPtr<IFolderSort> sort;
    bool recursive = false, timeStamps = false, rastersOnly = true;

    std::mutex lock;  // protects the members up to isDone
    std::condition_variable changed;
    std::deque<String> pending;
    std::vector<String> ready;
    std::unordered_map<String, Description, PathHash, SamePath> found;
    // stop clears isRunning to ask the reader to end; isDone is the reader's answer that nothing
    // more will come. It starts as true so that Next without a reader returns S_FALSE instead of
    // waiting forever.
    bool isRunning = false, isDone = true;
    std::thread reader;

    std::vector<String> callerPaths;  // taken from `ready` by the caller, and returned without the lock
    size_t nextIndex = 0;

    ComPtr<IStringArray> sortedPaths;  // the folder that is being returned, and the position in it
    int32_t sortedCount = 0, sortedNext = 0;

    // A soft limit: the reader waits only after adding a batch, so up to 9999 + 512 paths can be
    // queued.
    static constexpr size_t maxAhead = 10000;

    // isFolder means that the entry may be searched further. A folder that is itself a raster has
    // false here, and so IsFolder denies it too.
    struct Entry { String path; bool isFolder, isReported; };

    Entry makeEntry(const String& path, bool isFolder) { return makeEntry(path, isFolder, FileSystemPath(path).GetFile()[0] == L'.'); }
    Entry makeEntry(String path, bool isFolder, bool isHidden) {
        const uint32_t attributes = isFolder ? attributeFolder : attributeFile;
        const bool isRaster = rastersOnly && isReportedRaster(path, isFolder, isHidden ? attributes | attributeHidden : attributes);
        return {std::move(path), isFolder && !isRaster, isRaster || !rastersOnly};
    }

    Description describe(const Entry& entry) const {
        Description description{entry.isFolder, -1};
        // The leading :: matters, since the plain name would find FolderIterator::GetTimeStamp
        // from inside this nested struct. The reader gets here without holding the lock, so slow
        // time stamps do not block the caller.
        if (timeStamps && FAILED(::GetTimeStamp(entry.path, VARIANT_TRUE, &description.time))) description.time = -1;
        return description;
    }

    // Entries to be returned. They are passed on in growing batches: the first at once, later ones with few locks.
    struct Batch {
        std::vector<std::pair<Entry, Description>> entries;
        size_t size = 1;
        void add(Entry entry, const Description& description) { entries.emplace_back(std::move(entry), description); }
        bool isFull() const { return entries.size() >= size; }
    };

    bool deliver(Batch& batch) {  // false if no more are needed
        std::unique_lock guard(lock);
        for (auto& [entry, description] : batch.entries) {
            if (entry.isFolder && recursive) pending.push_back(entry.path);
            if (!entry.isReported) continue;
            // Stored under the same lock as the path, so IsFolder and GetTimeStamp already know it
            // when Next returns it. Paths for which both would give their defaults are left out of
            // the map.
            if (entry.isFolder || timeStamps) found[entry.path] = description;
            // The path is moved only now because pending and found have to copy it first.
            ready.push_back(std::move(entry.path));
        }
        batch.entries.clear();
        // Sizes run 1, 2, 4 and so on up to 512.
        batch.size = std::min<size_t>(2 * batch.size, 512);
        changed.notify_all();
        // Holds the reader back until the caller has taken the queued paths. stop ends this wait
        // too.
        changed.wait(guard, [this] { return !isRunning || ready.size() < maxAhead; });
        return isRunning;
    }

    void readAhead() {
        Batch batch;
        const auto addEntry = [&](Entry entry) {
            const Description description = entry.isReported ? describe(entry) : Description();
            batch.add(std::move(entry), description);
            return !batch.isFull() || deliver(batch);
        };
        for (;;) {
            String currentPath;
            {
                const std::lock_guard guard(lock);
                // While the reader runs, nobody else adds to pending, so an empty queue means that
                // the whole tree has been read.
                if (!isRunning || pending.empty()) break;
                currentPath = pending.front().Trim();
                pending.pop_front();
            }
            const bool isFolder = FileSystemPath(currentPath).IsDirectory();
            RasterFolder rasterFolder(currentPath);
            std::deque<ListedPath> entries;
            if (isFolder) entries = listFolder(currentPath, rasterFolder);
            // Two cases end here: a path that is no folder, reported if it passes the filter, and
            // a folder that is itself a raster. The latter is reported as one item, and the
            // entries just listed are dropped.
            if (!isFolder || (rastersOnly && isRasterFolder(currentPath, rasterFolder))) {
                const Entry entry = isFolder ? Entry{currentPath, false, true} : makeEntry(currentPath, false);
                if (!addEntry(entry) || !deliver(batch)) break;
                continue;
            }
            bool goesOn = true;
            for (auto entry = entries.begin(); goesOn && entry != entries.end(); ++entry) {
                auto& [path, isSubfolder, isHidden] = *entry;
                // Whether a folder is a raster is determined when it is listed: every folder is read once.
                const bool isDeferred = rastersOnly && recursive && isSubfolder && !isHidden;
                // A deferred folder only goes to pending for now; its own turn decides whether it
                // is reported as a raster or searched. Raster folders therefore come after the
                // files beside them.
                goesOn = addEntry(isDeferred ? Entry{std::move(path), true, false} : makeEntry(std::move(path), isSubfolder, isHidden));
            }
            // Delivers even a batch that is not full, because subfolders in it have to reach
            // pending before the loop tests whether that is empty.
            if (!goesOn || !deliver(batch)) break;
        }
        const std::lock_guard guard(lock);
        // Set at the normal end and after stop alike; otherwise a caller waiting in nextRead would
        // not wake up.
        isDone = true;
        changed.notify_all();
    }

    void stop() {
        {
            const std::lock_guard guard(lock);
            isRunning = false;
            changed.notify_all();
        }
        // Joined outside the lock, because the reader needs the lock to finish. The test makes
        // repeated calls harmless.
        if (reader.joinable()) reader.join();
    }

    HRESULT nextRead(String& path) {
        if (nextIndex == callerPaths.size()) {
            callerPaths.clear();
            nextIndex = 0;
            std::unique_lock guard(lock);
            changed.wait(guard, [this] { return !ready.empty() || isDone; });
            // callerPaths is empty at this point, so the swap empties ready and lets a waiting
            // reader go on. If there is nothing to swap, the reader is done, and later calls
            // return S_FALSE again.
            std::swap(callerPaths, ready);
            changed.notify_all();
        }
        if (callerPaths.empty()) return S_FALSE;
        path = std::move(callerPaths[nextIndex++]);
        return S_OK;
    }

    HRESULT nextSorted(String& path) {
        // Loops because a folder can be empty, or the sorter may leave nothing of it.
        while (sortedNext >= sortedCount) {
            if (pending.empty()) {
                sortedPaths.reset();
                return S_FALSE;
            }
            const String currentPath = pending.front().Trim();
            pending.pop_front();
            sortedPaths = createObject<IStringArray>(CLSID_StringArray);
            sortedCount = sortedNext = 0;
            if (!sortedPaths) return E_FAIL;
            if (FileSystemPath(currentPath).IsDirectory()) {
                DirectoryCursor cursor;
                cursor.Open(currentPath);
                while (cursor.Next())
                    if (!cursor.IsDots()) RETURN_IF_FAILED(sortedPaths->Add(BString(cursor.GetPathName())));
            } else RETURN_IF_FAILED(sortedPaths->Add(BString(currentPath)));
            if (FAILED(sortedPaths->get_Count(&sortedCount)) || sortedCount == 0) continue;
            RETURN_IF_FAILED(sort->Sort(sortedPaths.get()));
            // Read again, as the sorter may have changed the number of entries.
            RETURN_IF_FAILED(sortedPaths->get_Count(&sortedCount));
            for (int32_t i = 0; i < sortedCount; ++i) {
                BString text;
                RETURN_IF_FAILED(sortedPaths->get_Element(i, &text));
                const Entry entry = makeEntry(String(text), FileSystemPath(static_cast<const wchar_t*>(text)).IsDirectory());
                if (entry.isFolder && recursive) pending.push_back(entry.path);
                if (entry.isReported) found[entry.path] = describe(entry);
            }
        }
        BString text;
        RETURN_IF_FAILED(sortedPaths->get_Element(sortedNext++, &text));
        path = String(text);
        return S_OK;
    }
};

FolderIterator::FolderIterator() : state(std::make_unique<State>()) {}
FolderIterator::~FolderIterator() { TerminatePrefetchThread(); }

HRESULT FolderIterator::TerminatePrefetchThread() {
    state->stop();
    return S_OK;
}

HRESULT FolderIterator::Reset(IStringArray* paths, IFolderSort* sort, bool recursive, bool timeStamps, bool rastersOnly) {
    TerminatePrefetchThread();
    state = std::make_unique<State>();
    state->sort = sort;
    state->recursive = recursive;
    state->timeStamps = timeStamps;
    state->rastersOnly = rastersOnly;
    int32_t count = 0;
    if (!paths || FAILED(paths->get_Count(&count)) || count == 0) return E_INVALIDARG;
    for (int32_t i = 0; i < count; ++i) {
        BString path;
        RETURN_IF_FAILED(paths->get_Element(i, &path));
        state->pending.push_back(String(path));
    }
    if (sort) return S_OK;
    // Set before the thread starts, since the reader leaves its loop at once if isRunning is
    // false.
    state->isRunning = true;
    state->isDone = false;
    try {
        state->reader = std::thread([this] { state->readAhead(); });
    } catch (const std::system_error&) {
        // No reader will set this now, and Next would wait for it.
        state->isDone = true;
        return E_FAIL;
    }
    return S_OK;
}

HRESULT FolderIterator::Next(String& path) {
    const RasterProfile profile(RasterProfile::Node, L"FolderIterator::Next", __LINE__, [] { return std::wstring(); });
    return state->sort ? state->nextSorted(path) : state->nextRead(path);
}

bool FolderIterator::IsFolder(const String& path) {
    const std::lock_guard guard(state->lock);
    const auto found = state->found.find(path);
    return found != state->found.end() && found->second.isFolder;
}

double FolderIterator::GetTimeStamp(const String& path) {
    const std::lock_guard guard(state->lock);
    const auto found = state->found.find(path);
    return found != state->found.end() ? found->second.time : -1;
}

namespace RasterUtil {

// Unlike with RegexFilter, an empty pattern matches everything, even a null name, and "REGEX:" has
// no special meaning. The expression is compiled on each call, so repeated tests of one pattern
// cost less with a RegexFilter.
bool MatchFileNoCase(const wchar_t* name, const wchar_t* pattern) {
    String text(pattern);
    text.TrimLeft(L" ");
    if (text.IsEmpty()) return true;
    if (!name) return false;
    const bool startsWithStar = text[0] == L'*';  // "*.tif" does not match ".tif"
    return matches(compile((startsWithStar ? L".+" : L"") + fromWildcards(startsWithStar ? text.Mid(1) : text)), name);
}

}

}
