/*
 * Gathers the GDAL warnings and errors raised while a GdalErrors lives and turns the failures into
 * one write result. On destruction it takes its handler off first, so the replayed messages reach
 * the handler beneath. GdalOption similarly sets a thread's option and puts back the earlier
 * value.
 */
#include "Modules/raster/GdalErrors.h"
#include <cerrno>
#include <cstring>
#include <cpl_conv.h>

GdalErrors::GdalErrors() { CPLPushErrorHandlerEx(handle, this); }
GdalErrors::~GdalErrors() {
    CPLPopErrorHandler();
    for (const Message& message : messages) CPLError(message.kind, message.number, "%s", message.text.c_str());
}

void CPL_STDCALL GdalErrors::handle(CPLErr kind, CPLErrorNum number, const char* message) {
    // Read before any other call can change errno.
    const int systemError = errno;
    auto* errors = static_cast<GdalErrors*>(CPLGetErrorHandlerUserData());
    if (!errors || kind < CE_Warning) return;
    // Fatal becomes failure because replaying a fatal error through CPLError would end the
    // process. Messages past the twentieth are not replayed, yet still set the flags below.
    if (errors->messages.size() < 20) errors->messages.push_back({kind == CE_Fatal ? CE_Failure : kind, number, message});
    if (kind < CE_Failure) return;
    if (errors->text.empty()) errors->text = *message ? message : "GDAL gave no reason";
    errors->full |= systemError == ENOSPC || systemError == EDQUOT || systemError == EFBIG || std::strstr(message, "No space left") != nullptr;
    errors->denied |= std::strstr(message, "Permission denied") != nullptr || std::strstr(message, "Read-only file system") != nullptr;
}

HRESULT GdalErrors::WriteResult() const {
    // A full disk outranks a refusal when both were seen.
    return !Any() ? S_OK : full ? STG_E_MEDIUMFULL : denied ? STG_E_ACCESSDENIED : STG_E_WRITEFAULT;
}

GdalOption::GdalOption(const std::string& name, const char* value) : name(name) {
    if (const char* old = CPLGetThreadLocalConfigOption(name.c_str(), nullptr)) previous = old, hadPrevious = true;
    CPLSetThreadLocalConfigOption(name.c_str(), value);
}

GdalOption::~GdalOption() { CPLSetThreadLocalConfigOption(name.c_str(), hadPrevious ? previous.c_str() : nullptr); }
