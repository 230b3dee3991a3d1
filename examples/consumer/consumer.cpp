// Links the library alone, and finds the classes of its modules all the same.
#include "paths/FileAdapter.h"
#include "paths/PathStrings.h"
#include "tessarin/platform.h"

int main() {
    ComPtr<IRasterDatasetInit> dataset;
    std::istringstream text;
    return HxCreateInstance(CLSID_GdalRasterDataset, dataset) == S_OK && AppendFile(L"/a", L"b") == L"/a/b"
               && RasterUtil::GetTextBuffer(String(__FILE__), text) == S_OK && text.str().starts_with("// Links") ? 0 : 1;
}
