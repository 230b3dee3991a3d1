/*
 * Finds the names of a product's images and assembles the metadata tree. The root constructor
 * reduces the dataset name to a product path and gives it to the header, whose Init either
 * searches the .SAFE folder or composes names from fields read before. The other sections need
 * only the properties.
 */
#include "sar/metadata/S1Metadata.h"
#include <cstdio>
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace MetadataUtil {

namespace {

std::string compactTime(std::string time) {  // as in file names, apart from letter case: "20141001T000000"
    std::erase_if(time, [](char c) { return c == '-' || c == ':'; });
    return time.substr(0, time.find('.'));
}

String pathOf(const std::string& dataset) {  // of the product, with the archive that contains it
    const String name(dataset.c_str());
    String path = IsChainedDataset(name) ? name : ExtractFileName(name);
    RemoveTrailingSlash(path);
    return path;
}

}

HRESULT S1AdsHeader::Init(const wchar_t* productPath) {
    const FileSystemPath path(productPath);
    FileExtension_ = path.GetExtension().ToUtf8();
    FileName_ = path.GetBaseName().ToUtf8();
    // Init may be called again on the same object; without this the names would pile up.
    Images_.clear();

    if (path.GetExtension().FindNoCase(L".SAFE") >= 0) {
        const bool isManifest = path.GetFile().CompareNoCase(L"manifest.safe") == 0;
        const FileSystemPath folder = isManifest ? FileSystemPath(path.GetPath(false)) : path;
        FileName_ = folder.GetBaseName().ToUtf8();
        std::vector<String> files;
        if (!FindFileInDirectory(folder, L".tiff", files, {}, false, true)) return E_FAIL;
        for (const String& file : files) Images_.push_back(FileSystemPath(file).GetBaseName().ToUtf8());
        return S_OK;
    }

    int dataTake = 0;
    // The ID is checked only if there are names to compose, and before the first one, so a failure
    // leaves no images.
    if (!Polarizations_.empty() && !SARUtilString::ToInteger(MissionDataTakeID_.c_str(), dataTake)) return E_FAIL;
    for (const std::string& polarization : Polarizations_) {
        std::string name;
        for (const std::string& part : {MissionID_, Swath_, ProductType_, polarization, compactTime(StartTime_), compactTime(StopTime_)})
            name += part + "-";
        char numbers[64];
        // Orbit 2603 and data take 11707 give "002603-002dbb-001.tiff" for the first image.
        std::snprintf(numbers, sizeof numbers, "%06i-%06x-%03i.tiff", AbsoluteOrbitNumber_, unsigned(dataTake), int(Images_.size()) + 1);
        Images_.push_back(SARUtilString::ToLower(name + numbers));
    }
    return S_OK;
}

Sentinel1Metadata::Sentinel1Metadata(IRadarSupportData* properties, const std::string& datasetPath)
    : Fields(properties), AdsHeader_(new S1AdsHeader(properties, pathOf(datasetPath))) {
    // Comes last, when all sections have been read.
    endReading();
}

}

}
