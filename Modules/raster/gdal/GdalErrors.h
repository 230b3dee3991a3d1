#pragma once
#include <string>
#include <vector>
#include <cpl_error.h>
#include "platform.h"

inline namespace tessarin {

// Within a scope, GDAL's messages on this thread go to the library's receivers. The program's own handler receives only those about the
// program's own calls of GDAL. Debug messages reach neither.
class LibraryMessages {
public:
    LibraryMessages();
    ~LibraryMessages();
    LibraryMessages(const LibraryMessages&) = delete;
    LibraryMessages& operator=(const LibraryMessages&) = delete;
};

// Whether the last system call failed because of a disk or network share, so that a file may exist although it was not found.
bool hasShareFailed();

// Whether opening or reading a local file has failed on this thread since the object was created. GDAL ignores some of these failures, and
// takes others for missing files or zeros.
class FailedReads {
public:
    explicit operator bool() const { return count != countAtStart; }
    void Forget() const { count = countAtStart; }
    static void Add() { ++count; }
private:
    static inline thread_local int64_t count = 0;
    const int64_t countAtStart = count;
};

// Collects GDAL's warnings and errors on this thread within a scope. RasterIO succeeds on a full disk: only messages reveal the failure. At
// the end of the scope they are passed on to the next outer handler of the library.
class GdalErrors : LibraryMessages {
public:
    GdalErrors();
    ~GdalErrors();
    GdalErrors(const GdalErrors&) = delete;
    GdalErrors& operator=(const GdalErrors&) = delete;

    bool Any() const { return !text.empty() || failedReads; }
    bool Mentions(const char* part) const;  // in a warning too
    const std::string& Text() const { return text; }  // the first failure
    std::string Reason() const;  // Text(), otherwise the message about a feature that the format lacks
    // S_OK without failures; STG_E_MEDIUMFULL: the disk is full; STG_E_ACCESSDENIED: no permission; STG_E_WRITEFAULT: I/O error; otherwise
    // E_FAIL with GDAL's reason.
    HRESULT WriteResult(const std::string& path) const;
    HRESULT Failure(const std::string& path) const;  // for a step that has failed: like WriteResult, but never S_OK

private:
    static void CPL_STDCALL handle(CPLErr level, CPLErrorNum number, const char* message);
    struct Message { CPLErr level; CPLErrorNum number; std::string text; };
    std::vector<Message> messages;
    std::string text;
    bool full = false, denied = false, broken = false;
    const FailedReads failedReads;
};

// Silences GDAL on this thread within a scope, for steps that may fail because there is an alternative.
struct QuietGdal : LibraryMessages {
    QuietGdal();
    ~QuietGdal();
    QuietGdal(const QuietGdal&) = delete;
    QuietGdal& operator=(const QuietGdal&) = delete;
};

// Records what failed on which file, and GDAL's reason if there is one. Returns `result`.
HRESULT reportFailure(HRESULT result, const String& path, const std::string& reason = {});

// Progress function for GDAL's long steps: stops them if the caller's operation is cancelled.
int CPL_STDCALL cancellableProgress(double share, const char* message, void* data);

// Sets an option of GDAL for this thread within a scope.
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
