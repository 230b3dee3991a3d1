#include "sar/foundation/SARSupportData.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/metadata/CapellaMetadata.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/metadata/RCMMetadata.h"
#include "sar/metadata/S1Metadata.h"

inline namespace tessarin {

namespace {

constexpr const char* onlyKind = "SAR Support Data";

[[noreturn]] void throwInvalidArgument() { throw std::invalid_argument("ERROR: Invalid input argument(s)."); }

template <class I> ComPtr<I> queryDataset(const IRasterDataset* dataset) { return query<I>(const_cast<IRasterDataset*>(dataset)); }

std::vector<std::string> bandNames(const IRasterDataset* dataset) {  // up to the first band without a name
    std::vector<std::string> names;
    ComPtr<IRaster> raster;
    const auto dataset2 = queryDataset<IRasterDataset2>(dataset);
    if (dataset2) dataset2->CreateFullRaster(&raster);
    const auto bands = query<IRasterBandCollection>(raster);
    for (int32_t i = 0; bands; ++i) {
        ComPtr<IRasterBand> band;
        BString name;
        if (FAILED(bands->Item(i, &band)) || !band || FAILED(band->get_Bandname(&name)) || name.IsEmpty()) break;
        names.push_back(SARUtilString::ToString(name));
    }
    return names;
}

}

ISARSupportData::ISARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const Trees* existing) {
    if (existing) {
        for (const auto& [name, tree] : *existing) {
            if (name.empty() || !tree) throwInvalidArgument();
            metadataByName[name] = {tree, [](auto*) {}};  // not owned
        }
    }
    else {
        const auto radar = queryDataset<IRadarDataset>(dataset);
        for (const std::string& name : names) {
            auto& tree = metadataByName[name];
            if (!tree) tree.reset(ISARSupportData::CreateAbstractMetadata(name, radar.get()));
            if (!tree) throwInvalidArgument();
        }
    }
    if (metadataByName.empty()) throwInvalidArgument();
    sensorName = metadataByName.begin()->second->GetSensorName();
    if (sensorName.empty()) throwInvalidArgument();
}

const MetadataUtil::AbstractMetadata* ISARSupportData::GetAbstractMetadata(const char* name) const {
    if (!name || !*name) return activeMetadata;
    const auto tree = metadataByName.find(name);
    return tree == metadataByName.end() ? nullptr : tree->second.get();
}

int ISARSupportData::GetSensorCode() const { return SARSensorUtil::IsSupportedSARSensor(GetSensorName().c_str()); }

bool ISARSupportData::SetActiveAbstractMetadata(const std::string& name) {
    const auto tree = metadataByName.find(name);
    if (tree == metadataByName.end()) return false;
    activeMetadata = tree->second.get();
    return true;
}

MetadataUtil::AbstractMetadata* ISARSupportData::CreateAbstractMetadata(const std::string& name, IRadarDataset* radar) const {
    return orNull([&]() -> MetadataUtil::AbstractMetadata* {
        const auto dataset = query<IRasterDataset>(radar);
        if (name.empty() || !dataset) return nullptr;
        switch (SARSysCnst::FamilyOf(SARSensorUtil::GetSARSensorCode(radar))) {
        case SARSysCnst::FamilyCapella: return new MetadataUtil::CapellaMetadata(dataset.get(), name);
        case SARSysCnst::FamilyICEYE: return new MetadataUtil::ICEYEMetadata(dataset.get(), name);
        case SARSysCnst::FamilyRCM: return new MetadataUtil::RCMMetadata(dataset.get(), name);
        case SARSysCnst::FamilySentinel1: return new MetadataUtil::Sentinel1Metadata(dataset.get(), name);
        case SARSysCnst::FamilyUnsupported: break;
        }
        return nullptr;
    });
}

SARSupportData::SARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const char* activeName,
                               const Trees* existing)
    : ISARSupportData(dataset, names, existing) {
    SARSupportData::SetDefaultActiveAbstractMetadata(activeName);
    SARSupportData::SetSARSupportDataName(onlyKind);
}

ISARSupportData* SARSupportData::NewSARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names,
                                                   const char* activeName, const Trees* existing) {
    return orNull([&] { return new SARSupportData(dataset, names, activeName, existing); });
}

bool SARSupportData::DeleteSARSupportData(ISARSupportData** data) {
    if (!data) return true;
    if (auto* supportData = dynamic_cast<SARSupportData*>(*data)) {
        delete supportData;
        *data = nullptr;
    }
    return !*data;
}

std::string SARSupportData::GetSwath() const {
    const auto* tree = activeMetadata || metadataByName.empty() ? activeMetadata : metadataByName.begin()->second.get();
    const auto* product = dynamic_cast<const MetadataUtil::Sentinel1Metadata*>(tree);
    return product && product->GetAdsHeader() ? product->GetAdsHeader()->GetSwath() : std::string();
}

bool SARSupportData::SetDefaultActiveAbstractMetadata(const char* name) {
    const bool isSingle = metadataByName.size() == 1;
    if (!isSingle && !name) return false;
    for (const auto& [key, tree] : metadataByName)
        if (isSingle || SARUtilString::Compare(true, key.c_str(), name) == 0) { activeMetadata = tree.get(); return true; }
    return false;
}

bool SARSupportData::SetSARSupportDataName(const char*) {
    supportDataName = onlyKind;
    return true;
}

ISARSupportData* SARSupportDataFactory::NewSARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names,
                                                          const char* activeName, const char* kind, const Trees* existing) {
    if (kind && SARUtilString::Compare(true, kind, onlyKind) != 0) return nullptr;
    return SARSupportData::NewSARSupportData(dataset, names, activeName, existing);
}

ISARSupportData* SARSupportDataFactory::NewSARSupportData(const IRasterDataset* dataset, const std::string& name, const char* kind,
                                                          const Trees* existing) {
    return name.empty() ? nullptr : NewSARSupportData(dataset, std::vector{name}, nullptr, kind, existing);
}

ISARSupportData* SARSupportDataFactory::NewSARSupportData(const IRasterDataset* dataset, const char* activeName, const char*,
                                                          const Trees*) {
    return orNull([&]() -> ISARSupportData* {
        const auto names = bandNames(dataset);
        if (names.empty()) return nullptr;
        const char* active = activeName ? activeName : SARSysCnst::POLARIZATION_VV;
        const auto isActive = [&](const std::string& name) { return SARUtilString::Compare(true, name.c_str(), active) == 0; };
        const bool isBand = std::ranges::any_of(names, isActive);
        return NewSARSupportData(dataset, names, isBand ? active : names.front().c_str(), nullptr, nullptr);
    });
}

}
