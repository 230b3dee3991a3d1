// Links only the library, but can create the classes of its modules, too.
#include <libsvm/svm.h>
#include "paths/FileAdapter.h"
#include "paths/PathStrings.h"
#include "tessarin/platform.h"
#include "tessarin/program.h"

// True only if the call throws CallFailed and its message ends with this file and line. Other
// exceptions pass through.
static bool reportsLine(int line, void (*failing)()) {
    try { failing(); }
    catch (const CallFailed& error) { return std::string(error.what()).ends_with(" at consumer.cpp:" + std::to_string(line)); }
    // Reached when nothing was thrown, which counts as a failure.
    return false;
}

int main() {
    ComPtr<IRasterDatasetInit> dataset;
    std::istringstream text;
    // The exit code is 0 only if all checks hold; the first that fails skips the rest. Each
    // __LINE__ must stay on the line of its lambda.
    return HxCreateInstance(CLSID_GdalRasterDataset, dataset) == S_OK && AppendFile(L"/a", L"b") == L"/a/b"
               && RasterUtil::GetTextBuffer(String(__FILE__), text) == S_OK && text.str().starts_with("// Links")
               && reportsLine(__LINE__, [] { check(E_NOTIMPL); }) && reportsLine(__LINE__, [] { create<IPnt>(GUID{}); })
               && reportsLine(__LINE__, [] { need<IPnt>(create<IPoint>(CLSID_Point)); })
               && !svm_load_model("none") ? 0 : 1;
}
