/*
 * Describes complex images and pairs of them: metadata of one swath, the two bands that hold the
 * imaginary and real parts, and a container that joins a reference with a secondary image.
 * Metadata is made first from the product's support data and then handed to the image, which
 * copies it and deletes the original. Constructors check their input with require, and the
 * factories wrap them in orNull. Images and containers only point to the bands, orbit and images
 * they are given, so those have to live longer.
 */
#include "sar/supportdata/CplxData.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/Require.h"

inline namespace tessarin {

namespace {

constexpr double tiny = 1e-10;

// Keeps the fraction of the day, in seconds: a date ending in .5 gives 43200.
double timeOfDay(double mjd) { return (mjd - std::floor(mjd)) * 86400; }

// Sets the caller's pointer to null as well, so a second call with it deletes nothing.
template<typename Object> bool destroy(Object** object) {
    if (object) delete std::exchange(*object, nullptr);
    return true;
}

}

// Coefficients that are NaN count as 0, so the polynomial can still be evaluated.
CplxData::Doppler::Doppler(double a0, double a1, double a2)
    : a0(std::isnan(a0) ? 0 : a0), a1(std::isnan(a1) ? 0 : a1), a2(std::isnan(a2) ? 0 : a2) {}

CplxData::Doppler* CplxData::Doppler::NewDoppler(double a0, double a1, double a2) { return new (std::nothrow) Doppler(a0, a1, a2); }
bool CplxData::Doppler::DeleteDoppler(Doppler** doppler) { return destroy(doppler); }

// Pixels count from 1, so pixel 1 gives t = 0 and the result a0. With a doubled rate of 200, pixel
// 101 gives t = 1 and a0 + a1 + a2. The negated comparison also catches a rate that is NaN.
double CplxData::Doppler::PixelToDopplerCentroidFrequency(double twiceSamplingRate, double a0, double a1, double a2, double pixel) {
    if (!(twiceSamplingRate > tiny)) return NAN;
    const double t = (pixel - 1) / (twiceSamplingRate * 0.5);
    return a0 + (a1 + a2 * t) * t;
}

// Takes the larger of two differences from the first sample's frequency. The last sample alone
// would not do, since a parabola can return there to the value it started from.
double CplxData::Doppler::ActualDopplerChange(const Window& window, double twiceSamplingRate, double a0, double a1, double a2) {
    const auto frequencyAt = [&](int64_t sample) { return PixelToDopplerCentroidFrequency(twiceSamplingRate, a0, a1, a2, double(sample)); };
    const double first = frequencyAt(window.firstSample);
    const double toMiddle = std::abs(first - frequencyAt((window.lastSample - window.firstSample) / 2));
    const double toLast = std::abs(first - frequencyAt(window.lastSample));
    // NaN is tested first because std::max returns its first argument when the second is NaN,
    // which would hide a failed evaluation.
    return std::isnan(toMiddle) || std::isnan(toLast) ? NAN : std::max(toMiddle, toLast);
}

// Allows a change of 30% of the difference between both rates: 1700 and 1400 Hz give 90 Hz.
double CplxData::Doppler::MaximumDopplerChange(double azimuthBandwidth, double prf) {
    return azimuthBandwidth > tiny && prf > tiny ? 0.3 * std::abs(prf - azimuthBandwidth) : NAN;
}

// The result tells whether the test could be made, not how it ended. For a changing frequency this
// returns true with isConstant false and leaves the frequency unset.
bool CplxData::Doppler::CheckConstantDopperFrequency(const Window& window, Doppler& doppler, double twiceSamplingRate,
                                                     double azimuthBandwidth, double a0, double a1, double a2, double prf) {
    // Once found constant, the result is kept, even if this call brings another window or other
    // coefficients.
    if (doppler.tested) return true;
    if (!doppler.AreCoefficientsValid()) return false;
    const double change = ActualDopplerChange(window, twiceSamplingRate, a0, a1, a2);
    const double maxChange = MaximumDopplerChange(azimuthBandwidth, prf);
    if (std::isnan(change) || std::isnan(maxChange)) return false;
    constexpr double minCoefficient = 1e-13;
    doppler.isConstant = doppler.tested = maxChange > change || (doppler.a1 < minCoefficient && doppler.a2 < minCoefficient);
    if (!doppler.isConstant) return true;
    const auto middle = double((window.lastSample - window.firstSample) / 2);
    doppler.frequency = PixelToDopplerCentroidFrequency(twiceSamplingRate, a0, a1, a2, middle);
    return !std::isnan(doppler.frequency);
}

// Succeeds only if the swath has processing parameters and both bandwidths. The multilook factors
// go through setters that can refuse them, and a refusal also ends the construction.
CplxData::SLCImageMetadata::SLCImageMetadata(const CplxRSD* from, const std::string& swathName) : swath(swathName) {
    const RSD* rsd = from ? from->GetRSD() : nullptr;
    require(rsd && !swath.empty());
    const auto sets = rsd->GetSwathProcessingParamsMap().find(swath);
    const auto azimuth = rsd->GetAzimuthProcessingBandwidths().find(swath), range = rsd->GetRangeProcessingBandwidths().find(swath);
    require(sets != rsd->GetSwathProcessingParamsMap().end() && azimuth != rsd->GetAzimuthProcessingBandwidths().end() &&
            range != rsd->GetRangeProcessingBandwidths().end());
    const auto set = sets->second.find(rsd->GetSwathProcessingParamsKey());
    require(set != sets->second.end() && set->second && SetAzimuthMultLookFactor(int32_t(set->second->GetNumberOfLooksAzimuth())) &&
            SetRangeMultLookFactor(int32_t(set->second->GetNumberOfLooksRange())));
    azimuthBandwidth = azimuth->second;
    rangeBandwidth = range->second;
    require(azimuthBandwidth > 0 && rangeBandwidth > 0);

    latitude = rsd->GetSceneCentreLatitude();
    longitude = rsd->GetSceneCentreLongitude();
    lineTimeInterval = rsd->GetAzimuthTimeIntervalSeconds();
    mission = rsd->GetSatelliteName();
    nearRangeOnLeft = rsd->IsNearRangeOnLeft();
    orbitNumber = rsd->GetRelativeOrbit();
    prf = rsd->GetAveragePRF();
    // The factor 1e6 converts from MHz, so a rate of 64 is stored as 128e6. The Doppler functions
    // expect this doubled value and halve it again.
    twiceRangeSamplingRate = 2 * rsd->GetRangeSamplingRate() * 1e6;
    // Distance over the speed of light, without a factor of two for the way back.
    timeToFirstPixel = rsd->GetSlantRangeToFirstPixel() * SARSysCnst::LIGHT_SPEED_INVERSE;
    waveLength = rsd->GetWaveLength();

    const int64_t lines = rsd->GetNumberOfLines(), samples = rsd->GetNumberOfSamples();
    radarCenter = {double(samples) * 0.5, double(lines) * 0.5, 0};
    constexpr double radians = M_PI / 180, e2 = 0.006694379990141381, semiMajorAxis = 6378137;
    // The sum is NaN as soon as one coordinate is, so one test covers all three.
    require(SARUtil::GeodeticRadiansToXYZ(e2, 0, longitude * radians, latitude * radians, semiMajorAxis, earthCenter.x, earthCenter.y,
                                          earthCenter.z) &&
            !std::isnan(earthCenter.x + earthCenter.y + earthCenter.z));
    // Has to be set before the Doppler test below, which takes its samples from this window.
    currentWindow = {lines, 0, samples, 0};

    const auto centroid = rsd->GetDopplerCentroidCoefficients(swath, 0);
    // Stays 0 if there is no centroid, so the check of the count also guards the use of centroid
    // further down.
    size_t count = 0;
    const double* a = centroid ? centroid->GetCoefficients(count) : nullptr;
    require(count >= 3);
    doppler = Doppler(a[0], a[1], a[2]);
    require(
        Doppler::CheckConstantDopperFrequency(currentWindow, *doppler, twiceRangeSamplingRate, azimuthBandwidth, a[0], a[1], a[2], prf));

    firstLineTime = SARSysCnst::MJD::DateTimeStringToNumberOfSeconds(rsd->GetFirstLineTime().c_str());
    dopplerTime = SARSysCnst::MJD::DateTimeStringToNumberOfSeconds(centroid->GetZeroDopplerTimeUTC().c_str());
    require(firstLineTime > 0 && dopplerTime > 0);
    // The mean is taken before the day is cut off, so a scene from 23:59:50 to 00:00:10 has its
    // centre at midnight and not at noon.
    sceneCenterTime = timeOfDay((rsd->GetTimeFirstLineMJD() + rsd->GetTimeLastLineMJD()) * 0.5);
}

CplxData::SLCImageMetadata* CplxData::SLCImageMetadata::NewSLCImageMetadata(const CplxRSD* rsd, const std::string& swath) {
    return orNull([&] { return new SLCImageMetadata(rsd, swath); });
}
bool CplxData::SLCImageMetadata::DeleteSLCImageMetadata(SLCImageMetadata** metadata) { return destroy(metadata); }

// The outputs are written only if both values are known.
bool CplxData::SLCImageMetadata::GetApproxGeoCenterOrigin(double& outLatitude, double& outLongitude) const {
    if (std::isnan(latitude) || std::isnan(longitude)) return false;
    outLatitude = latitude; outLongitude = longitude; return true;
}

// Takes over the metadata as its last step: the object behind from is copied, deleted and its
// pointer set to null. If a check fails before that, the metadata is still the caller's. Both
// bands must have the same polarization.
CplxData::CplxData(Band& imaginary, Band& real, SLCImageMetadata** from, const std::string& date, const std::string& subswath,
                   const Orbit* orbit)
    : imaginary(&imaginary), real(&real), orbit(orbit), date(date), polarization(real.GetPolarization()), subswath(subswath) {
    require(from && *from && !date.empty() && !subswath.empty() && imaginary.GetPolarization() == polarization);
    name = real.GetBandName();
    // The name is cut to start at the subswath, so a band called "A_IW1_VV" becomes "IW1_VV". A
    // band name without the subswath is refused.
    const size_t start = name.find(subswath);
    require(start != std::string::npos);
    name.erase(0, start);
    const std::string suffix = SARSysCnst::SAR_OPERATOR_ESD_SUFFIX;
    // The suffix is moved from the name into operatorName, so images with and without it end up
    // with comparable names.
    if (name.ends_with(suffix)) {
        name.resize(name.size() - suffix.size());
        operatorName = SARSysCnst::SAR_OPERATOR_ESD;
    }
    metadata = **from;
    SLCImageMetadata::DeleteSLCImageMetadata(from);
}

CplxData* CplxData::NewCplxData(Band& imaginary, Band& real, SLCImageMetadata** metadata, const std::string& date,
                                const std::string& subswath, const Orbit* orbit) {
    return orNull([&] { return new CplxData(imaginary, real, metadata, date, subswath, orbit); });
}
bool CplxData::DeleteCplxData(CplxData** data) { return destroy(data); }

// Changes all three names or none.
bool CplxProductContainer::CplxSubProduct::InitCplxSubProductName(const std::string& newName, const std::string& newInphase,
                                                                  const std::string& newQuadrature) {
    if (newName.empty() || newInphase.empty() || newQuadrature.empty()) return false;
    name = newName; inphase = newInphase; quadrature = newQuadrature; return true;
}

CplxProductContainer::CplxSubProduct* CplxProductContainer::CplxSubProduct::NewCplxSubProduct(const std::string& name,
                                                                                              const std::string& inphase,
                                                                                              const std::string& quadrature) {
    std::unique_ptr<CplxSubProduct> newProduct(NewCplxSubProduct());
    return newProduct->InitCplxSubProductName(name, inphase, quadrature) ? newProduct.release() : nullptr;
}
bool CplxProductContainer::CplxSubProduct::DeleteCplxSubProduct(CplxSubProduct** product) { return destroy(product); }

// If there are subproducts, both start without names, to be filled in later.
CplxProductContainer::CplxProductContainer(bool hasSubProducts, const CplxData& reference, const CplxData& secondary,
                                           const std::string& name)
    : reference(&reference), secondary(&secondary), name(name) {
    require(!name.empty(), "Invalid input argument.");
    if (hasSubProducts) referenceProduct = secondaryProduct = CplxSubProduct();
}

CplxProductContainer* CplxProductContainer::NewCplxProductContainer(bool hasSubProducts, const CplxData& reference,
                                                                    const CplxData& secondary, const std::string& name) {
    return orNull([&] { return new CplxProductContainer(hasSubProducts, reference, secondary, name); });
}
bool CplxProductContainer::DeleteCplxProductContainer(CplxProductContainer** container) { return destroy(container); }

// A key that is already known is refused and keeps its first band name.
bool CplxProductContainer::AddBand(const std::string& bandName, const std::string& key) {
    return !bandName.empty() && !key.empty() && bandNames.emplace(key, bandName).second;
}

// An empty result can only mean an unknown key as far as AddBand is concerned, since it accepts no
// empty names.
std::string CplxProductContainer::GetBandName(const std::string& key) const {
    const auto found = bandNames.find(key);
    return found == bandNames.end() ? std::string() : found->second;
}

}
