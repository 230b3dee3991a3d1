// Doppler centroids and azimuth FM rates of Sentinel-1 products.
#include "sar/foundation/SARSupportData.h"
#include "sar/supportdata/RSDS1.h"

inline namespace tessarin {

namespace {

constexpr size_t maxEstimates = 1500, maxFineEstimates = 100, maxFmRates = 750;

const MetadataUtil::Sentinel1Metadata* treeOf(const ISARSupportData& supportData) {
    return dynamic_cast<const MetadataUtil::Sentinel1Metadata*>(supportData.GetAbstractMetadata(nullptr));
}

}

std::unique_ptr<RSDS1::DopplerCentroidEstimateS1> RSDS1::DopplerCentroidEstimateS1::NewDopplerCentroidEstimateS1(
    const MetadataUtil::S1DCEstimate& from) {
    auto made = std::make_unique<DopplerCentroidEstimateS1>();
    made->SetAzimuthTime(from.GetAzimuthTime());
    made->error = from.GetDataDcRmsError();
    made->errorAboveThreshold = from.GetDataDcRmsErrorAboveThreshold();
    made->fineStart.Set(from.GetFineDceAzimuthStartTime());
    made->fineStop.Set(from.GetFineDceAzimuthStopTime());
    made->Set2WaySLTimeOriginForDCEstimate(from.GetT0());
    made->SetDCPolyEstimatedFromData(from.GetDataDcPolynomial());
    made->SetDCPolyEstimatedFromOrbitGeom(from.GetGeometryDcPolynomial());
    for (const auto* entry : from.GetFineDceList()) made->fine.push_back({entry->GetSlantRangeTime(), entry->GetFrequency()});
    return made->Validate() ? std::move(made) : nullptr;
}

bool RSDS1::DopplerCentroidEstimateS1::check() {
    return fine.size() <= maxFineEstimates && error >= 0 && fineStart.IsValid() && fineStop.IsValid() &&
           std::all_of(fine.begin(), fine.end(), [](const FineDce& one) { return one.slantRangeTime > 0 && !std::isnan(one.frequency); }) &&
           !GetDCPolyEstimatedFromData().empty() && !GetDCPolyEstimatedFromOrbitGeom().empty() && DopplerCentroidEstimate::check();
}

RSDS1::DopplerCentroidCoefficientsS1::DopplerCentroidCoefficientsS1(const DopplerCentroidEstimate& from)
    : DopplerCentroidCoefficients(from.GetDCPolyEstimatedFromOrbitGeom(), from.Get2WaySLTimeOriginForDCEstimate(), from.GetAzimuthTime(),
                                  nullptr) {}

RSD::List<RSD::DCPolynomial> RSDS1::GetDCEstimatePolynomialList(const std::string& swath, const ISARSupportData& supportData, RSD& rsd) {
    auto* owner = dynamic_cast<RSDS1*>(&rsd);
    const auto* tree = treeOf(supportData);
    const auto* processing = tree && tree->GetImageAnnotation() ? tree->GetImageAnnotation()->GetProcessingInformation() : nullptr;
    if (!owner || !processing) return {};

    List<DopplerCentroidEstimate> made;
    const auto known = owner->dcEstimateMap.find(swath);
    const bool isNew = known == owner->dcEstimateMap.end();
    if (isNew) {
        if (!tree->GetAdsHeader() || !tree->GetDopplerCentroid() ||
            SARUtilString::Compare(true, swath, tree->GetAdsHeader()->GetSwath()) != 0)
            return {};
        const auto& records = tree->GetDopplerCentroid()->GetDCEstimateList();
        if (records.size() > maxEstimates) return {};
        for (const auto* record : records) {
            made.push_back(DopplerCentroidEstimateS1::NewDopplerCentroidEstimateS1(*record));
            if (!made.back()) return {};
        }
    }

    const bool fromData = SARUtilString::Compare(true, processing->GetDcMethod(), "Data Analysis") == 0;
    List<DCPolynomial> polynomials;
    for (const auto& estimate : isNew ? made : known->second) {
        Numbers values = fromData ? estimate->GetDCPolyEstimatedFromData() : estimate->GetDCPolyEstimatedFromOrbitGeom();
        double* coefficients = values.data();
        auto polynomial = std::make_unique<DCPolynomial>();
        if (!polynomial->Initialize(estimate->Get2WaySLTimeOriginForDCEstimate(), estimate->GetAzimuthTimeMJD(), coefficients,
                                    values.size(), false) ||
            !polynomial->Validate())
            return {};
        polynomials.push_back(std::move(polynomial));
    }
    if (isNew && !made.empty()) owner->dcEstimateMap[swath] = std::move(made);
    return polynomials;
}

RSD::DopplerCentroidEstimate* RSDS1::GetDopplerCentroidEstimate(const std::string& swath, size_t index) {
    const auto known = dcEstimateMap.find(swath);
    return known != dcEstimateMap.end() && index < known->second.size() ? known->second[index].get() : nullptr;
}

std::unique_ptr<RSD::DopplerCentroidCoefficients> RSDS1::GetDopplerCentroidCoefficients(const std::string& swath, size_t index) const {
    const auto known = dcEstimateMap.find(swath);
    if (known == dcEstimateMap.end() || index >= known->second.size()) return nullptr;
    return std::make_unique<DopplerCentroidCoefficientsS1>(*known->second[index]);
}

bool RSDS1::GetDopplerCentroidCoefficientsList(const std::string& swath, List<DopplerCentroidCoefficients>& list) const {
    const auto known = dcEstimateMap.find(swath);
    if (known == dcEstimateMap.end() || !list.empty()) return false;
    for (const auto& estimate : known->second) list.push_back(std::make_unique<DopplerCentroidCoefficientsS1>(*estimate));
    return true;
}

bool RSDS1::AzimuthFmRateS1::check() {
    return azimuthTime.IsValid() && !std::isnan(c0) && !std::isnan(c1) && !std::isnan(c2) && !std::isnan(t0);
}

std::vector<RSDS1::AzimuthFmRateS1> RSDS1::GetAzimuthFmRateList(const ISARSupportData& supportData) {
    const auto* tree = treeOf(supportData);
    if (!tree || !tree->GetGeneralAnnotation()) return {};
    const auto& records = tree->GetGeneralAnnotation()->GetAzimuthFmRates();
    if (records.size() > maxFmRates) return {};
    std::vector<AzimuthFmRateS1> rates(records.size());
    for (size_t i = 0; i < rates.size(); ++i) {
        const auto& polynomial = records[i]->GetAzimuthFmRatePolynomial();
        if (polynomial.size() != 3) return {};
        auto& rate = rates[i];
        rate.azimuthTime.Set(records[i]->GetAzimuthTime());
        rate.c0 = polynomial[0];
        rate.c1 = polynomial[1];
        rate.c2 = polynomial[2];
        rate.t0 = records[i]->GetT0();
        if (!rate.Validate()) return {};
    }
    return rates;
}

}
