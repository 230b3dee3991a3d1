/*
 * Builds the fields of the RCM classes that take more than one plain lookup, and returns each as a
 * finished value or container. Lists pass through readEach, one record or node at a time; the time
 * interval and the incidence angles pass through attempt. The readers differ in how they treat
 * incomplete and repeated records, so check that rule before reusing one as a pattern.
 */
#include "sar/metadata/RCMMetadata.h"

inline namespace tessarin {

namespace MetadataUtil {

double RCMSarProcessingInformation::readInterval() {
    constexpr const wchar_t* key = L"SAR_Product_AzimuthTimeInterval";  // a number or a string
    double interval = SARSysCnst::DOUBLE_NAN;
    attempt(key, Required, nullptr, [&](auto* from, int16_t& found) { return TryGetValueAsDouble(from, key, interval, found); });
    return interval;
}

Owned<ByText<const RCMChirp*>> RCMImageGenerationParameters::readChirps() {
    Owned<ByText<const RCMChirp*>> chirps;
    readEach<RCMChirp>(L"SAR_Product_Chirp", Required, [&](auto chirp) {
        // Built in its own statement, because a key formed in the argument list could be evaluated
        // after chirp was moved from.
        const std::string key = chirp->GetPole() + ":" + std::to_string(chirp->GetPulse());
        put(chirps, key, std::move(chirp));
    });
    return chirps;
}

RCMImageReferenceAttributes::Files RCMImageReferenceAttributes::readLookupTableFiles() {
    Files files;
    for (auto& [key, file] : readTable<ByBeamAndPole<std::string>>(L"SAR_Product_LookupTableFileName", L"pole", L"sarCalibrationType")) {
        // Created only when a complete record turns up, since readTable has already dropped the
        // others.
        if (!files) files.emplace();
        (*files)[key.first + ":" + key.second] = file;
    }
    return files;
}

RCMImageReferenceAttributes::Files RCMImageReferenceAttributes::readNoiseLevelFiles() {
    Files files;
    readEach<RCMRecord>(L"SAR_Product_NoiseLevelFileName", Required, [&](auto record) {
        // Created before addTo, so a list of incomplete records gives an empty map here, not null.
        if (!files) files.emplace();
        record->addTo(*files, L"pole");
    });
    return files;
}

RCMIncidenceAngles::Angles RCMIncidenceAngles::readAngles() {
    Angles angles;
    readEach<RCMRecord>(L"angles", Required, [&](auto record) {
        auto& [angle, units] = angles.emplace_back(SARSysCnst::DOUBLE_NAN, std::string());
        int16_t found = 0;
        // The pair stays in the list even if a read fails, so positions match the records. A
        // `found` of -1 becomes 1 in the status: present but unreadable.
        if (!record->read(L"units", units, found)) set_status(L"units", false, found ? 1 : 0);
        if (!record->read(L"value", angle, found)) set_status(L"value", false, found ? 1 : 0);
    });
    return angles;
}

RCMRadarParameters::PulseFrequencies RCMRadarParameters::readPulseFrequencies() {
    PulseFrequencies frequencies;
    readEach<RCMRecord>(L"SAR_Product_PrfInformation", Required, [&](auto record) {
        std::string beam;
        std::pair<std::string, std::string> poleAndBurst;
        if (!record->readKey(beam, L"beam")) return;
        // readKey may have filled the polarisation before it failed on the burst, so both are
        // cleared.
        if (!record->readKey(poleAndBurst, L"pole", L"burst")) poleAndBurst = {};
        put(frequencies, {beam, poleAndBurst}, std::make_unique<const RCMPrfInformation>(record->object));
    });
    return frequencies;
}

RCMRawDataAttributes::Analyses RCMRawDataAttributes::readAnalyses() {
    Analyses analyses;
    readEach<RCMRecord>(L"SAR_Product_RawDataAnalysis", Required, [&](auto record) {
        std::pair<std::string, std::string> key;
        if (record->readKey(key, L"beam", L"pole")) put(analyses, key, std::make_unique<const RCMRawDataAnalysis>(record->object));
    });
    return analyses;
}

RCMMetadata::BurstMaps RCMMetadata::readBurstMaps() {
    BurstMaps maps;
    readEach<RCMGRDBurstMap>(L"SAR_Product_GRDBurstMap", Required, [&](auto map) {
        if (!maps) maps.emplace();
        // Ownership passes only on insertion; a repeated node stays with the unique_ptr, which
        // deletes it.
        if (maps->edit().try_emplace(map->GetPole(), map.get()).second) map.release();  // keeps the first one of a polarisation
    });
    return maps;
}

Owned<const RCMIncidenceAngles*> RCMMetadata::readIncidenceAngles() {
    constexpr const wchar_t* key = L"SAR_IncidenceAngles";
    Owned<const RCMIncidenceAngles*> angles;  // also created for a product without any
    attempt(key, Optional, nullptr, [&](auto* from, int16_t& found) {
        ComPtr<IJSONObjectEx> object;
        const HRESULT result = TryGetJSONObject(from, key, &object, found);
        // Created whatever the result; after a failure the object is null, and the node reports
        // its members as absent.
        angles = new RCMIncidenceAngles(object.get());
        return result;
    });
    return angles;
}

}

}
