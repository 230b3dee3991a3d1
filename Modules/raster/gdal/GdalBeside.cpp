#include "Modules/raster/gdal/GdalBeside.h"
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gdal_pam.h>

inline namespace tessarin {

namespace {

bool isOf(GDALDataset* dataset, const char* driver) {
    return dataset && dataset->GetDriver() && EQUAL(dataset->GetDriver()->GetDescription(), driver);
}

// A NITF header has corners in degrees and nothing else, when it was made with room for them.
bool hasCorners(GDALDataset& dataset) {
    const char* kind = dataset.GetMetadataItem("NITF_ICORDS");
    return kind && EQUAL(kind, "G");
}

}

CPLErr putSpatialReference(GDALDataset& dataset, const OGRSpatialReference* reference) {
    auto* beside = isOf(&dataset, "NITF") && !hasCorners(dataset) ? dynamic_cast<GDALPamDataset*>(&dataset) : nullptr;
    return beside ? beside->GDALPamDataset::SetSpatialRef(reference) : dataset.SetSpatialRef(reference);
}

CPLErr putGeoTransform(GDALDataset& dataset, double* geo) {
    double old[6]{0, 1, 0, 0, 0, 1};
    if (dataset.GetGeoTransform(old) != CE_None) std::copy_n(std::begin({0.0, 1.0, 0.0, 0.0, 0.0, 1.0}), 6, old);
    if (std::equal(old, old + 6, geo)) return CE_None;
    auto* beside = isOf(&dataset, "NITF") && !hasCorners(dataset) ? dynamic_cast<GDALPamDataset*>(&dataset) : nullptr;
    return beside ? beside->GDALPamDataset::SetGeoTransform(geo) : dataset.SetGeoTransform(geo);
}

bool completeHeader(const std::string& file, double noData) {
    const std::string stem = CPLGetBasename(file.c_str()), header = CPLFormCIFilename(CPLGetPath(file.c_str()), stem.c_str(), "hdr");
    std::ifstream old(header);
    std::string text, line;
    bool cut = false;
    while (std::getline(old, line)) {
        const bool isValue = STARTS_WITH_CI(line.c_str(), "NODATA ") && CPLAtof(line.c_str() + 7) != noData;
        text += (isValue ? "NODATA         " + std::string(CPLSPrintf("%.17g", noData)) : line) + "\n";
        cut |= isValue;
    }
    if (!cut) return true;
    const std::string fresh = header + ".new";
    std::ofstream(fresh) << text;
    std::error_code failure;
    if (std::filesystem::file_size(fresh, failure) == text.size()) std::filesystem::rename(fresh, header, failure);
    else failure = std::make_error_code(std::errc::no_space_on_device);
    if (failure) VSIUnlink(fresh.c_str());
    return !failure;
}

}
