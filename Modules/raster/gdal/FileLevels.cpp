#include "Modules/raster/gdal/FileLevels.h"
#include <algorithm>
#include <memory>
#include <vector>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalPlace.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "yorb/yorb.h"

inline namespace tessarin {

bool FileLevels::AreInside(const std::string& file, const FilePixels& pixels) {
    return pixels.LevelCount() > 0 && !RasterFiles::Exists(file + ".ovr");
}

HRESULT FileLevels::Build(GDALDataset& dataset, const std::string& file, int32_t count, const char* method, const CPLStringList& options,
                          bool inImages) {
    // less than a block: GDAL may crash
    if (count && dataset.GetDriver() && EQUAL(dataset.GetDriver()->GetDescription(), "MRF")
        && std::min(dataset.GetRasterXSize(), dataset.GetRasterYSize()) < 512)
        return E_NOTIMPL;
    isStale = false;
    std::vector<int> factors;
    for (int32_t level = 1; level <= count; ++level) factors.push_back(1 << level);
    std::vector<std::unique_ptr<GdalOption>> settings;
    for (int i = 0; i < options.size(); ++i) {
        char* name = nullptr;
        const char* value = CPLParseNameValue(options[i], &name);
        if (name && value) settings.push_back(std::make_unique<GdalOption>(name, value));
        CPLFree(name);
    }
    GdalErrors errors;
    const auto build = [&](GDALDataset& one) {
        return one.BuildOverviews(count ? method : "NONE", int(factors.size()), factors.data(), 0, nullptr, goOn, nullptr);
    };
    CPLErr done = CE_None;
    if (!inImages) done = build(dataset);
    const CPLStringList images(inImages ? dataset.GetFileList() : nullptr);
    for (int i = 0; i < images.size() && done == CE_None; ++i) {
        const GDALDatasetUniquePtr image(GDALDataset::Open(images[i], GDAL_OF_RASTER));
        if (image && !EQUAL(CPLGetExtension(images[i]), "ovr")) done = build(*image);
    }
    if (done == CE_None) return S_OK;
    return YorbThreading::IsCanceled() ? RASTER_E_CANCELLED : errors.Any() ? errors.WriteResult(file) : E_FAIL;
}

// Nearest neighbour goes without saying.
static const char* keptMethod(int32_t count, const char* method) { return count && !EQUAL(method, "NEAREST") ? method : nullptr; }

bool FileLevels::IsMethodKept(GDALDataset& dataset, int32_t count, const char* method) {
    const char *kept = keptMethod(count, method), *old = dataset.GetMetadataItem(pyramidMethodItem, ownDomain);
    return kept && old ? EQUAL(kept, old) : kept == old;
}

CPLErr FileLevels::KeepMethod(GDALDataset& dataset, int32_t count, const char* method) {
    return dataset.SetMetadataItem(pyramidMethodItem, keptMethod(count, method), ownDomain);
}

HRESULT FileLevels::Refresh(GDALDataset& dataset, const std::string& file, const FilePixels& pixels) {
    if (!std::exchange(isStale, false)) return S_OK;
    std::vector<int> factors;
    GDALRasterBand* first = nullptr;
    for (size_t i = 0; i < pixels.overviews.size(); ++i) {
        if (pixels.overviews[i] < 0) continue;
        if (factors.empty()) first = dataset.GetRasterBand(1)->GetOverview(pixels.overviews[i]);
        factors.push_back(2 << i);
    }
    if (factors.empty()) return S_OK;
    const char* method = dataset.GetMetadataItem(pyramidMethodItem, ownDomain);
    if (!method && first) method = first->GetMetadataItem("RESAMPLING");
    GdalErrors errors;
    const CPLErr done = dataset.BuildOverviews(method ? std::string(method).c_str() : "NEAREST", int(factors.size()), factors.data(), 0,
                                               nullptr, nullptr, nullptr);
    return errors.Any() ? errors.WriteResult(file) : done == CE_None ? S_OK : E_FAIL;
}

}
