/*
 * Times nested scopes on each thread and writes a text report for each outermost one. begin puts a
 * node on the thread's stack and hangs it below the innermost open node; end takes it off, and
 * once the stack is empty the whole tree is written and freed. A process-wide state, settled on
 * first use from the configuration file, keeps the cost low when profiling is off, while a flag
 * per thread silences everything inside a scope without Node. Scopes have to end on the thread
 * that opened them, innermost first.
 */
#include "frame/RasterProfile.h"
#include <boost/program_options.hpp>
#include <memory>
#include <ostream>
#include <unistd.h>
#include <vector>
#include "util/TimeValues.h"

inline namespace tessarin {

// A parent owns its children; a root has no owner until RasterProfile::end takes it over. end
// starts equal to start, so an unfinished node has a total of zero.
struct ProfileNode {
    std::chrono::steady_clock::time_point start = RasterProfile::now(), end = start;
    std::function<std::wstring()> describer;
    std::vector<std::unique_ptr<ProfileNode>> children;

    std::chrono::nanoseconds total() const { return end - start; }
};

// Unknown counts as possibly on, so the first caller gets past mayProfile and settles the state.
std::atomic<RasterProfileManager::State> RasterProfileManager::state = Unknown;

namespace {

struct ThreadState {
    explicit ThreadState(bool profiling) : profiling(profiling) {}
    std::vector<ProfileNode*> openNodes;  // innermost last
    bool profiling;
};

// A missing file, a syntax error or an unreadable value all mean that profiling is off.
bool readConfiguration() {
    namespace options = boost::program_options;
    try {
        const std::string path = HostPath(GetLocalAppDataPath()) + "/RasterProfile.cfg";
        if (access(path.c_str(), R_OK) != 0) return false;
        options::options_description description("Raster Profile Configuration Options");
        description.add_options()("RasterProfile.Enable", options::value<bool>()->default_value(false), "Enable Raster Profile Engine");
        options::variables_map values;
        // The argument true accepts entries that are not described here, so the file may hold
        // other options too.
        options::store(options::parse_config_file(path.c_str(), description, true), values);
        return values["RasterProfile.Enable"].as<bool>();
    } catch (...) { return false; }
}

bool isEnabled() {
    // The file is read once per process; later edits take effect only after a restart.
    static const bool enabled = readConfiguration();
    return enabled;
}

ThreadState& threadState() {
    thread_local ThreadState state(isEnabled());
    return state;
}

// One line per node; bars connect each parent with its later children.
class Report {
public:
    explicit Report(FILE* file) : file(file) {}

    void write(const ProfileNode& root) {
        put(String().Format(L" %5s | %12s | %12s | %s", L"Count", L"Total (ms)", L"Self (ms)", L"Title\n"));
        writeNode(root, false);
    }

private:
    void writeNode(const ProfileNode& node, bool hasLaterSibling) {
        std::chrono::nanoseconds self = node.total();
        // Only direct children are subtracted, as their totals include their own children. A node
        // of 10 ms with children of 3 and 4 ms has 3 ms of its own.
        for (const auto& child : node.children) self -= child->total();
        const String numbers = String().Format(L"[% 4d] | % 12.3f | % 12.3f | ", number++, RasterProfile::ms(node.total()),
                                               RasterProfile::ms(self));
        // A describer that throws, or an empty one, costs only the title: the row keeps its
        // numbers, and the children still follow.
        try {
            const std::wstring title = node.describer();
            put(numbers + indent.c_str() + (hasLaterSibling ? L"├─" : L"└─") + title.c_str() + L"\n");
        } catch (...) { put(numbers + std::wstring(2 * depth, L' ').c_str() + L"FORMAT ERROR\n"); }

        const size_t length = indent.length();
        // Each level adds two characters, which matches the 2 * depth blanks of an error row.
        // Below a last child, or beyond 64 levels, they are blanks instead of a bar.
        indent += hasLaterSibling && depth < drawnLevels ? L"│ " : L"  ";
        ++depth;
        for (const auto& child : node.children) writeNode(*child, child != node.children.back());
        --depth;
        indent.resize(length);
    }
    void put(const String& line) { std::fputs(line.ToUtf8().c_str(), file); }

    static constexpr size_t drawnLevels = 64;
    FILE* const file;
    int32_t number = 0;
    size_t depth = 0;
    std::wstring indent;
};

FILE* openReport(const ProfileNode& root, const std::wstring& title) {
    constexpr size_t longestPath = 259, shortTitle = 30;
    const String folder = GetLocalAppDataPath() + L"/RasterPerformance";
    CreateDirectoryW(folder);
    std::wstring name = title;
    for (wchar_t& character : name) {
        // An embedded null character is replaced as well, because wcschr also finds the
        // terminator.
        if (std::wcschr(L"/\\:*?\"<>|", character)) character = L'_';
    }
    // The full title is tried first and skipped if the path exceeds 259 characters. If it is
    // skipped or cannot be opened, the first 30 characters of the title are used, whatever the
    // path length.
    for (const bool isShort : {false, true}) {
        const String path = String().Format(L"%s/%s-P%06u-T%06u-%06u-%s.txt", folder, GetFormattedTime(0), GetCurrentProcessId(),
                                            GetCurrentThreadId(), uint32_t(RasterProfile::ms(root.total())),
                                            isShort ? name.substr(0, shortTitle) : name);
        if (!isShort && size_t(path.Length()) > longestPath) continue;
        if (FILE* file = OpenFile(path, "wb")) return file;
    }
    return nullptr;
}

void writeReport(const ProfileNode& root) {
    FILE* file = openReport(root, root.describer());
    if (!file) return;
    Report(file).write(root);
    std::fclose(file);
}

}

bool RasterProfileManager::isProfilingThread() {
    const bool profiling = threadState().profiling;
    // Threads that get here together store the same value, because isEnabled never changes its
    // answer.
    if (state.load(std::memory_order_relaxed) == Unknown) state = isEnabled() ? On : Off;
    return profiling;
}

bool RasterProfileManager::isChild() { return mayProfile() && !threadState().openNodes.empty(); }

void RasterProfile::begin(int flags, std::function<std::wstring()>&& describer) {
    // Has to precede the test below: on first use it turns Unknown into Off or On, so that a
    // disabled profile stops there.
    savedProfiling = RasterProfileManager::isProfiling();
    if (!RasterProfileManager::mayProfile()) return;
    isActive = true;
    ThreadState& thread = threadState();
    // Scopes inside see this flag until finish restores the saved one. A scope skipped because of
    // OnlyAsChild leaves it set, so a scope within it can still become a root.
    thread.profiling = savedProfiling && (flags & Node);
    if (!thread.profiling || ((flags & OnlyAsChild) && thread.openNodes.empty())) return;
    try {
        auto ownedNode = std::make_unique<ProfileNode>();
        // The describer is called when the outermost scope ends, so whatever it refers to has to
        // live until then.
        ownedNode->describer = std::move(describer);
        // Reserving first means that the push_back below cannot throw once the node belongs to its
        // parent or has been released.
        thread.openNodes.reserve(thread.openNodes.size() + 1);
        ProfileNode* parent = thread.openNodes.empty() ? nullptr : thread.openNodes.back();
        ProfileNode* newNode = ownedNode.get();
        if (parent) parent->children.push_back(std::move(ownedNode));
        else ownedNode.release();
        thread.openNodes.push_back(newNode);
        node = newNode;
    } catch (...) {}  // timing must not fail the work
}

void RasterProfile::finish() {
    // Does nothing if the caller has already ended the measurement, because end clears node.
    end();
    threadState().profiling = savedProfiling;
}

std::chrono::nanoseconds RasterProfile::end() {
    ProfileNode* endedNode = std::exchange(node, nullptr);
    std::vector<ProfileNode*>& openNodes = threadState().openNodes;
    if (!endedNode || openNodes.empty() || openNodes.back() != endedNode) return {};  // scopes close in the reverse order of opening
    endedNode->end = now();
    openNodes.pop_back();
    const std::chrono::nanoseconds time = endedNode->total();
    if (openNodes.empty()) {
        // Owns the root from here on, so the tree is freed even if the report throws.
        const std::unique_ptr<ProfileNode> tree(endedNode);
        try { writeReport(*endedNode); }
        catch (...) { return {}; }
    }
    return time;
}

std::chrono::steady_clock::time_point RasterProfile::now() { return std::chrono::steady_clock::now(); }
double RasterProfile::ms(const std::chrono::nanoseconds& time) { return double(time.count() / 1000) / 1000; }

std::wostream& operator<<(std::wostream& stream, const ComPtr<IEnvelope>& envelope) {
    if (!envelope) return stream << L"[empty]";
    double left = 0, bottom = 0, right = 0, top = 0;
    envelope->QueryCoords(&left, &bottom, &right, &top);
    ComPtr<ISpatialReference> reference;
    envelope->get_SpatialReference(&reference);

    const wchar_t* label = L"UNK";
    // Ten decimals stay for geographic coordinates, where a hundredth of a degree can be about a
    // kilometre.
    int decimals = 10;
    if (query<IProjectedCoordinateSystem>(reference)) { label = L"PCS"; decimals = 2; }
    else if (query<IGeographicCoordinateSystem>(reference)) label = L"GCS";
    else if (query<IImageCoordinateSystem>(reference)) { label = L"ICS"; decimals = 1; }
    const String text = String().Format(L"[%s, x= %.*f - %.*f, y= %.*f - %.*f]", label, decimals, left, decimals, right, decimals, bottom,
                                        decimals, top);
    return stream << static_cast<const wchar_t*>(text);
}

}
