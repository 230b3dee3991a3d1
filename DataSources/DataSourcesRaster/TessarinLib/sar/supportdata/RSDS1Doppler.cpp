// Doppler centroids and azimuth FM rates of Sentinel-1 products.
#include "sar/foundation/SARSupportData.h"
#include "sar/supportdata/RSDS1.h"

// Turns the annotation tree of a Sentinel-1 product into centroid estimates, polynomials and FM
// rates. GetDCEstimatePolynomialList has to run first for a swath: it builds the estimates and
// keeps them in dcEstimateMap, where the lookups by swath and index read them. One bad record
// rejects its whole list, so an index into a result matches the index of its record. FM rates take
// no part in this cache and are read from the tree on each call.
inline namespace tessarin {

namespace {

// A count equal to its limit still passes; one more rejects the whole list, or the estimate in the
// case of maxFineEstimates.
constexpr size_t maxEstimates = 1500, maxFineEstimates = 100, maxFmRates = 750;

// Null both for absent metadata and for metadata of another kind, since dynamic_cast passes null
// through, so callers need a single test.
const MetadataUtil::Sentinel1Metadata* treeOf(const ISARSupportData& supportData) {
    return dynamic_cast<const MetadataUtil::Sentinel1Metadata*>(supportData.GetAbstractMetadata(nullptr));
}

}

std::unique_ptr<RSDS1::DopplerCentroidEstimateS1> RSDS1::DopplerCentroidEstimateS1::NewDopplerCentroidEstimateS1(
    const MetadataUtil::S1DCEstimate& from) {
    auto estimate = std::make_unique<DopplerCentroidEstimateS1>();
    estimate->SetAzimuthTime(from.GetAzimuthTime());
    estimate->error = from.GetDataDcRmsError();
    estimate->errorAboveThreshold = from.GetDataDcRmsErrorAboveThreshold();
    estimate->fineStart.Set(from.GetFineDceAzimuthStartTime());
    estimate->fineStop.Set(from.GetFineDceAzimuthStopTime());
    estimate->Set2WaySLTimeOriginForDCEstimate(from.GetT0());
    estimate->SetDCPolyEstimatedFromData(from.GetDataDcPolynomial());
    estimate->SetDCPolyEstimatedFromOrbitGeom(from.GetGeometryDcPolynomial());
    for (const auto* entry : from.GetFineDceList()) estimate->fine.push_back({entry->GetSlantRangeTime(), entry->GetFrequency()});
    // The move is required: without it the conditional would have to copy the unique pointer,
    // which does not compile.
    return estimate->Validate() ? std::move(estimate) : nullptr;
}

// Comparisons with NaN are false, so a NaN error or slant range time fails without a test of its
// own. The frequency may have either sign and so needs isnan. An empty list of fine estimates
// passes.
bool RSDS1::DopplerCentroidEstimateS1::check() {
    return fine.size() <= maxFineEstimates && error >= 0 && fineStart.IsValid() && fineStop.IsValid() &&
           std::all_of(fine.begin(), fine.end(), [](const FineDce& dce) { return dce.slantRangeTime > 0 && !std::isnan(dce.frequency); }) &&
           !GetDCPolyEstimatedFromData().empty() && !GetDCPolyEstimatedFromOrbitGeom().empty() && DopplerCentroidEstimate::check();
}

// Takes the polynomial from the orbit geometry whatever the product's DcMethod says, unlike
// GetDCEstimatePolynomialList.
RSDS1::DopplerCentroidCoefficientsS1::DopplerCentroidCoefficientsS1(const DopplerCentroidEstimate& from)
    : DopplerCentroidCoefficients(from.GetDCPolyEstimatedFromOrbitGeom(), from.Get2WaySLTimeOriginForDCEstimate(), from.GetAzimuthTime(),
                                  nullptr) {}

RSD::List<RSD::DCPolynomial> RSDS1::GetDCEstimatePolynomialList(const std::string& swath, const ISARSupportData& supportData, RSD& rsd) {
    auto* rsdS1 = dynamic_cast<RSDS1*>(&rsd);
    const auto* tree = treeOf(supportData);
    const auto* processing = tree && tree->GetImageAnnotation() ? tree->GetImageAnnotation()->GetProcessingInformation() : nullptr;
    if (!rsdS1 || !processing) return {};

    List<DopplerCentroidEstimate> newEstimates;
    const auto entry = rsdS1->dcEstimateMap.find(swath);
    const bool isNew = entry == rsdS1->dcEstimateMap.end();
    if (isNew) {
        // The tree describes one swath; estimates of another must not be cached under this name.
        if (!tree->GetAdsHeader() || !tree->GetDopplerCentroid() ||
            SARUtilString::Compare(true, swath, tree->GetAdsHeader()->GetSwath()) != 0)
            return {};
        const auto& records = tree->GetDopplerCentroid()->GetDCEstimateList();
        if (records.size() > maxEstimates) return {};
        for (const auto* record : records) {
            newEstimates.push_back(DopplerCentroidEstimateS1::NewDopplerCentroidEstimateS1(*record));
            if (!newEstimates.back()) return {};
        }
    }

    const bool fromData = SARUtilString::Compare(true, processing->GetDcMethod(), "Data Analysis") == 0;
    List<DCPolynomial> polynomials;
    // Both operands are lvalues of one type, so this refers to the chosen list itself and copies
    // no estimates.
    for (const auto& estimate : isNew ? newEstimates : entry->second) {
        Numbers values = fromData ? estimate->GetDCPolyEstimatedFromData() : estimate->GetDCPolyEstimatedFromOrbitGeom();
        double* coefficients = values.data();
        auto polynomial = std::make_unique<DCPolynomial>();
        if (!polynomial->Initialize(estimate->Get2WaySLTimeOriginForDCEstimate(), estimate->GetAzimuthTimeMJD(), coefficients,
                                    values.size(), false) ||
            !polynomial->Validate())
            return {};
        polynomials.push_back(std::move(polynomial));
    }
    // Stored only after every polynomial has passed, so a refused product leaves no entry. An
    // empty list is not stored either, and the next call reads the tree again.
    if (isNew && !newEstimates.empty()) rsdS1->dcEstimateMap[swath] = std::move(newEstimates);
    return polynomials;
}

RSD::DopplerCentroidEstimate* RSDS1::GetDopplerCentroidEstimate(const std::string& swath, size_t index) {
    const auto found = dcEstimateMap.find(swath);
    return found != dcEstimateMap.end() && index < found->second.size() ? found->second[index].get() : nullptr;
}

std::unique_ptr<RSD::DopplerCentroidCoefficients> RSDS1::GetDopplerCentroidCoefficients(const std::string& swath, size_t index) const {
    const auto found = dcEstimateMap.find(swath);
    if (found == dcEstimateMap.end() || index >= found->second.size()) return nullptr;
    return std::make_unique<DopplerCentroidCoefficientsS1>(*found->second[index]);
}

// Refuses a list that already has entries, so a second call with the same list adds nothing.
bool RSDS1::GetDopplerCentroidCoefficientsList(const std::string& swath, List<DopplerCentroidCoefficients>& list) const {
    const auto found = dcEstimateMap.find(swath);
    if (found == dcEstimateMap.end() || !list.empty()) return false;
    for (const auto& estimate : found->second) list.push_back(std::make_unique<DopplerCentroidCoefficientsS1>(*estimate));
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
    // Has its full size from the start; a bad record returns a new empty list, so half-filled
    // rates never leave this method.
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
