// Links the library alone, and finds the classes of its modules all the same.
#include "paths/PathStrings.h"
#include "platform.h"

int main() {
    ComPtr<IRasterDatasetInit> dataset;
    return HxCreateInstance(CLSID_GdalRasterDataset, dataset) == S_OK && AppendFile(L"/a", L"b") == L"/a/b" ? 0 : 1;
}
