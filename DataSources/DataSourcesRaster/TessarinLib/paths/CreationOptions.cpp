#include "paths/CreationOptions.h"
#include "frame/frame.h"
#include "pixelops/attributeTables.h"

inline namespace tessarin {

namespace {

// "a=1;b=2" as names and values.
std::vector<std::pair<String, String>> pairsOf(const wchar_t* options, const wchar_t* delimiters) {
    std::vector<std::pair<String, String>> pairs;
    for (const String& item : DelimitedList(options, delimiters, true)) {
        const int32_t equals = item.Find(L'=');
        pairs.emplace_back(String(equals < 0 ? item : item.Left(equals)).Trim(), equals < 0 ? String() : item.Mid(equals + 1));
    }
    return pairs;
}

bool hasOption(const String& options, const wchar_t* name) {
    for (const auto& [option, value] : pairsOf(options, L";"))
        if (option.CompareNoCase(name) == 0) return true;
    return false;
}

bool hasPyramids(IRasterDataset* dataset) {
    const auto pyramids = query<IRasterPyramid>(dataset);
    VARIANT_BOOL present = VARIANT_FALSE;
    return pyramids && SUCCEEDED(pyramids->get_Present(&present)) && present;
}

// GDAL settings while the copy is written.
struct CogSettings {
    ComPtr<IGdalConfiguration> scope = createObject<IGdalConfiguration>(CLSID_GdalConfigurationScope);

    CogSettings() {
        static constexpr std::pair<const wchar_t*, const wchar_t*> settings[]{{L"TIFF_USE_OVR", L"NO"},
                                                                              {L"GDAL_TIFF_OVR_BLOCKSIZE", L"512"},
                                                                              {L"GDAL_TIFF_INTERNAL_MASK", L"TRUE"},
                                                                              {L"VLT_FORMAT_COG", L"TRUE"}};
        if (scope)
            for (const auto& [name, value] : settings) scope->SetOption(BString(name), BString(value));
    }
};

}

namespace RasterUtil {

void AddOption(String& options, const wchar_t* option) {
    const String pair(option);
    const DelimitedList parts(pair, L"=", true);
    if (pair.Length() < 3 || parts.Count() != 2 || hasOption(options, parts.Item(0))) return;
    options = options.IsEmpty() ? pair : options + L";" + pair;
}

void AddOption(String& options, const wchar_t* name, int32_t value) { AddOption(options, String().Format(L"%s=%ld", name, value)); }
void AddOption(String& options, const wchar_t* name, double value) { AddOption(options, String().Format(L"%s=%lg", name, value)); }
void AddOption(String& options, const wchar_t* name, const wchar_t* value) { AddOption(options, String().Format(L"%s=%s", name, value)); }

void RemoveOption(String& options, const wchar_t* name) {
    if (options.IsEmpty() || !name || !*name) return;
    const String removedName = String(name).Left(String(name).Find(L'=') < 0 ? INT32_MAX : String(name).Find(L'='));
    String lead, rest(L"");
    for (const String& item : DelimitedList(options, L";", true)) {
        const int32_t equals = item.Find(L'=');
        if (equals < 0) lead = item;  // a word without "=" stays in front, followed by "="
        else if (const String itemName = item.Left(equals); itemName.CompareNoCase(removedName) != 0 && !hasOption(rest, itemName))
            rest = rest.IsEmpty() ? item : rest + L";" + item;
    }
    options = lead.IsEmpty() ? rest : lead + L"=" + rest;
}

String GetOption(const wchar_t* options, const wchar_t* name) {
    if (!options || !name) return String(L"");
    for (const auto& [option, value] : pairsOf(options, L",;"))
        if (option.CompareNoCase(name) == 0) return value;
    return String(L"");
}

double GetOption(const wchar_t* options, const wchar_t* name, double fallback) {
    const String value = GetOption(options, name);
    return value.IsEmpty() ? fallback : value.AsDouble();
}

int32_t GetOption(const wchar_t* options, const wchar_t* name, int32_t fallback) {
    const String value = GetOption(options, name);
    return value.IsEmpty() ? fallback : value.AsLong();
}

HRESULT GenerateCOGDataset(const wchar_t* output, IRasterDataset* source, IRasterStorageDef* definition, IWorkspace* workspace,
                           IRasterDataset** result) {
    const auto dataset = query<IRasterDataset2>(source);
    if (!dataset) return E_FAIL;
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRaster> raster;
    RETURN_IF_FAILED(dataset->CreateFullRaster(&raster));
    int32_t width = 0, height = 0;
    if (const auto grid = query<IRasterProps>(raster)) {
        grid->get_Width(&width);
        grid->get_Height(&height);
    }
    if (width > 512 && height > 512 && !hasPyramids(source))
        return ChainError(E_FAIL, IRasterDataset::iid, L"", L"The file is greater than 512xH or Wx512, but has no overviews.", nullptr);

    ComPtr<IRasterStorageDef> copyDefinition;  // the copy uses the source's overviews; the caller's definition must not change
    RETURN_IF_FAILED(CloneAs(definition, &copyDefinition));
    if (copyDefinition) RETURN_IF_FAILED(copyDefinition->put_PyramidLevel(0));
    const auto formats = createObject<IRasterFormatFactory>(CLSID_RasterFormatFactory);
    if (!formats) return E_FAIL;
    ComPtr<IRasterFormatWriter> writer;
    ComPtr<IRasterDataset> copy;
    RETURN_IF_FAILED(formats->GetWriter(L"COG"_bstr, &writer));
    {
        const CogSettings settings;
        RETURN_IF_FAILED(writer->Copy(source, BString(output), workspace, copyDefinition.get(), &copy));
    }
    ComPtr<ITable> table;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_AttributeTable(&table);
    CopyVAT(table.get(), raster.get(), copy.get());
    return copy.copyTo(result);
}

HRESULT EstimateBundleSizes(IRasterStorageDef* definition, rstPixelType type, int32_t bands, int32_t width, int32_t height, int32_t count,
                            int32_t& dimension, int32_t& estimate) {
    const auto estimator = createObject<IBundleEstimator>(CLSID_BundleEstimator);
    if (!estimator) return E_FAIL;
    if (dimension < 1) estimator->get_DefaultDimension(&dimension);
    if (definition) {
        BString options;
        int32_t tileWidth = 0, tileHeight = 0;
        definition->get_CreationOptions(&options);
        if (GetOption(options, L"MDLAYOUT").CompareNoCase(L"Transposed") == 0) bands *= count;  // a tile holds all slices
        definition->get_TileWidth(&tileWidth);
        definition->get_TileHeight(&tileHeight);
        dimension = std::max({dimension, tileWidth, tileHeight});
    }
    constexpr int64_t largestTile = 16777215;
    const int64_t pixelBytes = bytesPerPixel(type);
    while (dimension > 2
           && !(int64_t(dimension) * dimension * pixelBytes * bands >= 1
                && int64_t(dimension) * dimension * pixelBytes * bands <= largestTile))
        dimension /= 2;
    for (; bands >= 5 && dimension > 8; dimension /= 2)  // until there are enough bundles to write several at once
        if (SUCCEEDED(estimator->Estimate(type, bands, width, height, dimension, &estimate)) && estimate > 4) return S_OK;
    return estimator->Estimate(type, bands, width, height, dimension, &estimate);
}

HRESULT EstimateBundleCount(IRasterStorageDef* definition, int32_t width, int32_t height, int32_t& count) {
    int32_t tileWidth = 0;
    if (!definition || FAILED(definition->get_TileWidth(&tileWidth)) || tileWidth < 1) return E_INVALIDARG;
    const int64_t bundles = (int64_t(width - 1) / tileWidth / 8 + 1) * (int64_t(height - 1) / tileWidth / 8 + 1);
    count = int32_t(std::min<int64_t>(bundles, INT32_MAX));
    return S_OK;
}

norvRequestSizeType ConvertToRequestSizeType(const wchar_t* keyword) {
    if (keyword && CompareNoCase(keyword, L"PIXELS") == 0) return norvRequestPixels;
    return keyword && CompareNoCase(keyword, L"PIXEL_SIZE") == 0 ? norvRequestPixelSize : norvRequestPixelSizeFactor;
}

}

}
