/*
 * Fills the settings from the typed maps of the application parameters. Each value is looked up on
 * its own, and one that is missing, unreadable or out of range leaves the setting as it was,
 * without an error. The lambdas at the top of Read hold the rules that several settings share.
 * Read expects a fresh object, because it appends to the polarisations and never clears a supplied
 * flag.
 */
#include "sar/spectraldiversity/SpectralDiversitySettings.h"
#include <algorithm>

inline namespace tessarin {

void SpectralDiversitySettings::Read(const RSD::AppParameters& from) {
    using Names = SpectralDiversityNames;
    const auto find = [](const auto& map, const char* key) {
        const auto found = map.find(key);
        return found == map.end() ? nullptr : &found->second;
    };
    const auto choose = [&](const char* key, auto& setting, const auto&... choices) {
        const auto* text = find(from.textParameters, key);
        const auto take = [&](const auto& choice) {
            // Every choice is compared, and a text that matches none of them changes nothing.
            if (text && SARUtilString::Compare(true, *text, choice.first) == 0) setting = choice.second;
        };
        (take(choices), ...);
    };
    const auto chooseNumber = [&](const char* key, uint64_t& setting, uint64_t minimum, uint64_t maximum) {  // a power of two
        const auto* text = find(from.textParameters, key);
        int number = 0;
        // The sign is tested before the cast, since the lowest negative int would become
        // 2147483648, which has a single bit. For limits of 32 and 2048, 64 is taken, while 100
        // (not a power of two) and 4096 (too large) are ignored.
        if (text && SARUtilString::ToInteger(text->c_str(), number) && number > 0 && std::has_single_bit(uint32_t(number)) &&
            uint64_t(number) >= minimum && uint64_t(number) <= maximum)
            setting = uint64_t(number);
    };
    const auto supply = [&](const char* flag, const char* key, bool& supplied, double& shift) {
        const auto* flagValue = find(from.flagParameters, flag);
        const auto* value = find(from.realParameters, key);
        // Both the flag and the number are needed, so a supplied flag that is set here always
        // comes with the caller's shift.
        if (flagValue && *flagValue && value) supplied = true, shift = *value;
    };

    // The square root has no text here, so it can only be the initial value.
    choose(Names::c_pWeightFunctionKey, weightFunction, std::pair(Names::c_pWeightFunctionValLinear, CplxRSD::WeightLinear),
           std::pair(Names::c_pWeightFunctionValNone, CplxRSD::WeightNone),
           std::pair(Names::c_pWeightFunctionValQuadratic, CplxRSD::WeightQuadratic));
    // Zero is excluded because GetWeight returns NaN for it. A NaN fails both comparisons and is
    // ignored too.
    if (const auto* value = find(from.realParameters, Names::c_pCoherenceThresholdKey); value && *value > 0 && *value <= 1)
        coherenceThreshold = *value;
    choose(Names::c_pESDEstimatorKey, estimator, std::pair(Names::c_pESDEstimatorValAverage, EstimatorAverage));
    choose(Names::c_pIntegrationNetworkMethodKey, networkMethod, std::pair(Names::c_pIntegrationNetworkMethodValL1, MethodL1),
           std::pair(Names::c_pIntegrationNetworkMethodValL2, MethodL2));
    // Zero and negative numbers are all stored as -1, whereas a missing entry keeps the initial
    // value.
    if (const auto* value = find(from.numericParameters, Names::c_pMaxTemporalBaselineKey)) maxTemporalBaseline = *value > 0 ? *value : -1;
    if (const auto* value = find(from.numericParameters, Names::c_pNumWinPerOverlapForESDKey); value && *value >= 1 && *value <= 20)
        windowsPerOverlap = uint64_t(*value);
    if (const auto* value = find(from.realParameters, Names::c_pPeakCrossCorrelationThresholdKey); value && *value > 0)
        peakThreshold = *value;

    if (const auto* text = find(from.textParameters, Names::c_pPolarizationsKey)) {
        std::vector<std::string> items;
        SARUtilString::Tokenize(",", text->c_str(), items);
        // Going through the known names, not the items, gives a fixed order without duplicates or
        // unknown names: the items VV, HH, VV become HH, VV. MetadataInit relies on this count.
        for (const char* name : {"HH", "HV", "VH", "VV"})
            if (std::any_of(items.begin(), items.end(), [&](const auto& item) { return SARUtilString::Compare(true, item, name) == 0; }))
                polarizations.push_back(name);
    }
    // Applies when the entry is missing and also when it names no known polarisation, so the list
    // is never empty.
    if (polarizations.empty()) polarizations.push_back("VV");

    // MetadataInit compares the window with the burst size later, as the bursts are not known
    // here.
    chooseNumber(Names::c_pRegistrationWindowHeightKey, windowHeight, 32, 2048);
    chooseNumber(Names::c_pRegistrationWindowWidthKey, windowWidth, 32, 2048);
    chooseNumber(Names::c_pSearchWinAccuracyAZKey, azimuthAccuracy, 2, 64);
    chooseNumber(Names::c_pSearchWinAccuracyRNGKey, rangeAccuracy, 2, 64);
    // Two different texts select the same type.
    choose(Names::c_pTemporalBaselineTypeKey, baselineType, std::pair(Names::c_pTemporalBaselineTypeValNumOfDays0, BaselineInDays),
           std::pair(Names::c_pTemporalBaselineTypeValNumOfDays1, BaselineInDays));
    supply(Names::c_pUserSuppliedAZShiftKey, Names::c_pOverallAZShiftPixelsKey, azimuthShiftSupplied, azimuthShift);
    supply(Names::c_pUserSuppliedRNGShiftKey, Names::c_pOverallRNGShiftPixelsKey, rangeShiftSupplied, rangeShift);
    chooseNumber(Names::c_pWindowOversamplingFactorKey, oversampling, 32, 256);
}

}
