#pragma once
#include <string>
#include <vector>
#include <cpl_error.h>
#include "platform.h"

inline namespace tessarin {

// Within a scope, what GDAL reports on this thread goes to the library's receivers. The program's own handler hears only of what the
// program itself asks of GDAL. Debug texts reach neither.
class LibraryMessages {
public:
    LibraryMessages();
    ~LibraryMessages();
    LibraryMessages(const LibraryMessages&) = delete;
    LibraryMessages& operator=(const LibraryMessages&) = delete;
};

// Collects what GDAL complains of on this thread within a scope. RasterIO succeeds on a full disk: only its messages tell. At the end of
// the scope they go on to the next listener of the library outside.
class GdalErrors : LibraryMessages {
public:
    GdalErrors();
    ~GdalErrors();
    GdalErrors(const GdalErrors&) = delete;
    GdalErrors& operator=(const GdalErrors&) = delete;

    bool Any() const { return !text.empty(); }
    bool Mentions(const char* part) const;  // in a warning too
    const std::string& Text() const { return text; }  // the first failure
    std::string Reason() const;  // the same, else what was said of features that a format lacks
    // S_OK, STG_E_MEDIUMFULL, STG_E_ACCESSDENIED, STG_E_WRITEFAULT, else E_FAIL with GDAL's reason
    HRESULT WriteResult(const std::string& path) const;
    HRESULT Failure(const std::string& path) const;  // the same for a step that has failed, even if the driver said nothing

private:
    static void CPL_STDCALL handle(CPLErr kind, CPLErrorNum number, const char* message);
    struct Message { CPLErr kind; CPLErrorNum number; std::string text; };
    std::vector<Message> messages;
    std::string text;
    bool full = false, denied = false, broken = false;
};

// Silences GDAL on this thread within a scope, for steps that may fail because something else does the job.
struct QuietGdal : LibraryMessages {
    QuietGdal();
    ~QuietGdal();
    QuietGdal(const QuietGdal&) = delete;
    QuietGdal& operator=(const QuietGdal&) = delete;
};

// Records what failed on which file, and GDAL's reason if there is one. Answers `result`.
HRESULT reportFailure(HRESULT result, const String& path, const std::string& reason = {});

// For GDAL's long steps, as their progress function: they end when the caller's operation is cancelled.
int CPL_STDCALL cancellableProgress(double done, const char* message, void* data);

// Keeps an option of GDAL for this thread within a scope.
class GdalOption {
public:
    GdalOption(const std::string& name, const char* value);
    ~GdalOption();
    GdalOption(const GdalOption&) = delete;
    GdalOption& operator=(const GdalOption&) = delete;
private:
    std::string name, previous;
    bool hadPrevious = false;
};

}
