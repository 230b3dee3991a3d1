/*
 * Creates and deletes the support data of complex images and gives them their source bands. The
 * factory finds the sensor of a product and hands over to the class for it. InitRSD has to come
 * first, since it creates the RSD object that the rest works on; Init then lets InitBands add a
 * real and an imaginary band to that object per polarisation. Without an RSD object, the operator
 * name falls back to a fixed string and the speed to -1.
 */
#include "sar/supportdata/CplxRSD.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/supportdata/CplxRSDS1.h"

inline namespace tessarin {

namespace {

bool isSentinel1(SARSysCnst::Sensor sensor) { return sensor == SARSysCnst::SensorS1 || sensor == SARSysCnst::SensorSentinel1; }

}

bool CplxRSD::DeleteCplxRSD(CplxRSD** data) {
    if (data) delete std::exchange(*data, nullptr);
    return true;
}

const std::string& CplxRSD::GetOperatorName() const {
    // The string is allocated once and never destroyed, so the returned reference stays valid even
    // while static objects are being destroyed at exit.
    static const auto& unknown = *new std::string(SARSysCnst::STR_UNKNOWN);
    return rsd ? rsd->GetOperatorName() : unknown;
}

double CplxRSD::GetVelocityMagnitude(double timeMJD) const {
    VelVector velocity;
    const auto* orbit = rsd ? rsd->GetOrbitStateVectors() : nullptr;
    // A missing orbit and a time for which the orbit gives no velocity both end in -1, so callers
    // must test for a positive speed before they use it.
    return orbit && orbit->GetVelocity(timeMJD, velocity) ? std::hypot(velocity.vx, velocity.vy, velocity.vz) : -1;
}

// The flag is set only when InitBands succeeds; after that, further calls return false without
// touching the bands.
bool CplxRSD::Init(RSD::AppParameters&) { return !initialized && rsd && (initialized = InitBands()); }

bool CplxRSD::InitRSD(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters) {
    rsd.reset(RSDFactory::NewRSD(supportData, appParameters, parameters));
    return rsd != nullptr;
}

bool CplxRSD::InitBands() {
    // Existing source bands are refused, so that bands are not added to the same support data
    // twice.
    if (!rsd || rsd->GetPolarizationList().empty() || !rsd->GetTiePointGeocoding() || !rsd->GetAllSourceBands().empty()) return false;
    const std::string& start = rsd->GetStartTime();
    const size_t dateEnd = start.find('T');
    // The part of the start time before the 'T' becomes the date in the band names:
    // "2021-03-04T05:06:07" gives "2021-03-04". A start time without a 'T' is rejected.
    if (dateEnd == std::string::npos || !isSentinel1(rsd->GetSensorCode())) return false;
    return orNull([&] {
        for (const std::string& polarization : rsd->GetPolarizationList()) {
            if (!SARUtil::IsValidPolarizationBand(polarization.c_str())) return false;
            const std::string image = rsd->GetSwath() + "_" + polarization + "_" + rsd->GetDatasetIdentifier() + "_"
                                      + start.substr(0, dateEnd);
            const auto makeBand = [&](const std::string& prefix, const char* unit) {
                return std::make_unique<Band>(
                    SARBandDescription{
                        .noData = rsd->GetNoData(),
                        .inputDataType = rsd->GetPixelDataType(),
                        .outputDataType = rsd->GetOutputPixelDataType(),
                        .azimuthPixelSpacing = rsd->GetAzimuthPixelSpacing(),
                        .rangePixelSpacing = rsd->GetRangePixelSpacing(),
                        .sensor = rsd->GetSensorCode(),
                        .bandRootName = prefix + image,
                        .measurementFileName = rsd->GetProductName(),
                        .polarization = polarization,
                        .productType = rsd->GetProductType(),
                        .startTime = start,
                        .stopTime = rsd->GetStopTime(),
                        .swath = rsd->GetSwath(),
                        .unit = unit,
                        .missionTakeId = uint64_t(rsd->GetMissionDataTakeID()),
                        .numberOfLines = uint64_t(rsd->GetNumberOfLines()),
                        .numberOfSamples = uint64_t(rsd->GetNumberOfSamples()),
                        .sliceNumber = uint64_t(rsd->GetSliceNumber()),
                        .tiePointGeocoding = rsd->GetTiePointGeocoding(),
                    },
                    rsd->GetOperatorName());
            };
            // Both bands are built before either is added, so an exception while building them
            // cannot leave a polarisation with only one band.
            auto real = makeBand("rl_", "real"), imaginary = makeBand("im_", "imaginary");
            // The key has the dataset identifier before the polarisation, while the band name has
            // them the other way round. Code that looks up bands must not derive one from the
            // other by adding a prefix.
            const std::string key = rsd->GetSwath() + "_" + rsd->GetDatasetIdentifier() + "_" + polarization + "_";
            rsd->AddSourceBand(key + "I", {"rl_" + image, std::move(real)}, true);
            rsd->AddSourceBand(key + "Q", {"im_" + image, std::move(imaginary)}, true);
            rsd->SetMeasurementFile(polarization, "rl_" + image + ",im_" + image);
        }
        return true;
    });
}

CplxRSD* CplxRSDFactory::NewCplxRSD(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters) {
    return orNull([&]() -> CplxRSD* {
        switch (RSDFactory::FindSensor(supportData, appParameters, parameters)) {
        case SARSysCnst::SensorCapella: return CplxRSDCapella::NewCplxRSDCapella(supportData, appParameters, parameters);
        case SARSysCnst::SensorICEYE: return CplxRSDICEYE::NewCplxRSDICEYE(supportData, appParameters, parameters);
        case SARSysCnst::SensorRCM: return CplxRSDRCM::NewCplxRSDRCM(supportData, appParameters, parameters);
        case SARSysCnst::SensorS1:
        case SARSysCnst::SensorSentinel1: return CplxRSDS1::NewCplxRSDS1(supportData, appParameters, parameters);
        default: return nullptr;
        }
    });
}

bool CplxRSDFactory::DeleteCplxRSD(CplxRSD** data) {
    if (!data || !*data) return true;
    // The tests run from left to right and the deletion comes last, so a failed test leaves both
    // the object and the caller's pointer as they were.
    return isSentinel1((*data)->GetSensorCode()) && dynamic_cast<CplxRSDS1*>(*data) && CplxRSD::DeleteCplxRSD(data);
}

}
