#include "Modules/raster/gdal/GdalErrors.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <cpl_conv.h>
#include <cpl_vsi.h>
#include "frame/ErrorChain.h"
#include "frame/GDALMessageDispatcher.h"
#include "paths/PathStrings.h"
#include "util/Addresses.h"
#include "yorb/yorb.h"

inline namespace tessarin {

static void CPL_STDCALL dispatchMessage(CPLErr level, CPLErrorNum, const char* message) {
    if (level < CE_Warning) return;
    try { Tessarin::GDALMessageDispatcher::GetInstance().Dispatch(String(message), level == CE_Warning ? 2 : 1); }
    catch (const std::exception&) {}  // GDAL's own code would not expect it
}

bool hasShareFailed() { return errno == EIO || errno == ESTALE || errno == ENOTCONN || errno == ETIMEDOUT; }

static thread_local int scopes = 0;  // only the outermost installs the handler: GdalErrors around another scope get the messages from there
LibraryMessages::LibraryMessages() { if (scopes++ == 0) CPLPushErrorHandler(dispatchMessage); }
LibraryMessages::~LibraryMessages() { if (--scopes == 0) CPLPopErrorHandler(); }

GdalErrors::GdalErrors() { CPLPushErrorHandlerEx(handle, this); }
GdalErrors::~GdalErrors() {
    CPLPopErrorHandler();
    for (const Message& message : messages) CPLError(message.level, message.number, "%s", message.text.c_str());
}

QuietGdal::QuietGdal() { CPLPushErrorHandler(CPLQuietErrorHandler); }
QuietGdal::~QuietGdal() { CPLPopErrorHandler(); }

void CPL_STDCALL GdalErrors::handle(CPLErr level, CPLErrorNum number, const char* message) {
    const int systemError = errno;
    auto* errors = static_cast<GdalErrors*>(CPLGetErrorHandlerUserData());
    if (!errors || level < CE_Warning) return;
    if (errors->messages.size() < 20) errors->messages.push_back({level == CE_Fatal ? CE_Failure : level, number, message});
    if (std::strstr(message, "Too large for int")) return;  // about statistics that are looked up, not about pixels
    // For example, a format without pyramids has written its pixels all the same. A TIFF with floats of 24 bits has not.
    const bool isHarmless = number == CPLE_NotSupported && !std::strstr(message, "nBitsPerSample");
    if (level < CE_Failure || isHarmless) return;
    if (errors->text.empty()) errors->text = *message ? message : "GDAL gave no reason";
    errors->full |= systemError == ENOSPC || systemError == EDQUOT || systemError == EFBIG
                    || std::strstr(message, "No space left") != nullptr;
    errors->broken |= systemError == EIO || std::strstr(message, "Input/output error") != nullptr;
    errors->denied |= systemError == EACCES || systemError == EROFS || std::strstr(message, "Permission denied") != nullptr
                      || std::strstr(message, "Read-only file system") != nullptr;
}

bool GdalErrors::Mentions(const char* part) const {
    return std::any_of(messages.begin(), messages.end(),
                       [&](const Message& message) { return message.text.find(part) != std::string::npos; });
}

std::string GdalErrors::Reason() const {
    const auto failure = std::find_if(messages.begin(), messages.end(), [](const Message& message) { return message.level >= CE_Failure; });
    return Any() ? text : failure != messages.end() ? failure->text : std::string();
}

// The write that fills the disk is cut short without a system error.
static bool isDiskFull(const std::string& path) {
    const GIntBig freeBytes = VSIGetDiskFreeSpace(CPLGetPath(path.c_str()));
    return freeBytes >= 0 && freeBytes < 65536;
}

HRESULT GdalErrors::Failure(const std::string& path) const {
    return Any() ? WriteResult(path) : isDiskFull(path) ? STG_E_MEDIUMFULL : reportFailure(E_FAIL, String(path.c_str()), Reason());
}

HRESULT GdalErrors::WriteResult(const std::string& path) const {
    if (!Any()) return S_OK;
    if (denied && !full) return STG_E_ACCESSDENIED;
    if (full || isDiskFull(path)) return STG_E_MEDIUMFULL;
    return broken ? STG_E_WRITEFAULT : reportFailure(E_FAIL, String(path.c_str()), text);  // for example, the format cannot hold it
}

// The function that failed may have reported more details.
static bool isReported(HRESULT result, const String& path) {
    ComPtr<IErrorInfo> errorInfo;
    BString text;
    ERRORINFO record{};
    if (GetErrorInfo(0, &errorInfo) != S_OK) return false;
    SetErrorInfo(0, errorInfo.get());
    const auto records = query<IErrorRecords>(errorInfo);
    return records && records->GetBasicErrorInfo(0, &record) >= 0 && record.hrError == result && errorInfo->GetDescription(&text) >= 0
           && String(text).Find(path) >= 0;
}

HRESULT reportFailure(HRESULT result, const String& path, const std::string& reason) {
    const String address = WithoutSecrets(path);
    const String displayPath(path[0] == L'<' ? L"<VRTDataset>" : finishedName(std::wstring(address)));  // not a whole mosaic
    if (reason.empty() && isReported(result, displayPath)) return result;
    String detail(reason.c_str());
    if (displayPath != path) detail.Replace(path, displayPath);
    if (detail.Find(displayPath) < 0) detail = detail.IsEmpty() ? displayPath : displayPath + L": " + detail;
    const wchar_t* description = result == E_PENDING ? L"The dataset is in use"
                                 : result == E_FAIL  ? L"The file cannot be read or written"
                                                     : nullptr;
    return RasterUtil::ChainError(result, IRasterDataset::iid, displayPath, description, detail);
}

GdalOption::GdalOption(const std::string& name, const char* value) : name(name) {
    if (const char* oldValue = CPLGetThreadLocalConfigOption(name.c_str(), nullptr)) previous = oldValue, hadPrevious = true;
    CPLSetThreadLocalConfigOption(name.c_str(), value);
}

GdalOption::~GdalOption() { CPLSetThreadLocalConfigOption(name.c_str(), hadPrevious ? previous.c_str() : nullptr); }

int CPL_STDCALL cancellableProgress(double, const char*, void*) { return !YorbThreading::IsCanceled(); }

}
