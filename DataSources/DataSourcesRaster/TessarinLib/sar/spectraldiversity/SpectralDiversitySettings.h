// Settings of operators on bursts: names, values and defaults.
#pragma once
#include <string>
#include <vector>
#include "sar/supportdata/CplxRSD.h"

// Turns parameters that arrive under readable names into typed settings for measuring the shift
// between burst images. The first struct holds only compile-time texts and defaults. The second
// starts its members from those defaults, so an object is complete before anything is read, and
// Read then replaces members for which it finds a usable value. A changed text here changes which
// parameters are recognised, while a changed default affects objects that were given no value of
// their own.
inline namespace tessarin {

// Names and values of settings. Choices are in textParameters, as are window sizes, accuracies and the oversampling factor, which are
// powers of two. Thresholds and shifts are in realParameters, the baseline and the number of windows in numericParameters. A shift is used
// if its "User-Supplied" flag is true in flagParameters.
struct SpectralDiversityNames {
    // Texts are matched without regard to case, so "LINEAR" selects linear weights. The inverse
    // quadratic choice still needs a second spelling, because an underscore in place of the space
    // is more than a difference in case.
    static constexpr const char *c_pWeightFunctionKey = "Weight Function", *c_pWeightFunctionValNone = "None",
                                *c_pWeightFunctionValLinear = "Linear", *c_pWeightFunctionValQuadratic = "Quadratic",
                                *c_pWeightFunctionValInverseQuadratic0 = "Inverse Quadratic",
                                *c_pWeightFunctionValInverseQuadratic1 = "INVERSE_QUADRATIC";
    static constexpr const char* c_pCoherenceThresholdKey = "Coherence Threshold for Outlier Removal";
    static constexpr double c_defaultCoherenceThreshold = 0.3;
    static constexpr const char *c_pESDEstimatorKey = "ESD Estimator", *c_pESDEstimatorValAverage = "Average",
                                *c_pESDEstimatorValPeriodogram = "Periodogram";
    static constexpr const char *c_pPeriodogramOptCriteriaKey = "Periodogram Optimization Criteria",
                                *c_pPeriodogramOptCriteriaValMaxReal = "Maximum Real Part",
                                *c_pPeriodogramOptCriteriaValMinArg = "Minimum Argument";
    // The default refers to the constant for both norms, so it follows if that text is changed.
    // The spelling with underscores is another text for the same choice.
    static constexpr const char *c_pIntegrationNetworkMethodKey = "Integration Network Method", *c_pIntegrationNetworkMethodValL1 = "L1",
                                *c_pIntegrationNetworkMethodValL2 = "L2", *c_pIntegrationNetworkMethodValL1L2 = "L1 and L2",
                                *c_pIntegrationNetworkMethodValL1L2Upper = "L1_AND_L2",
                                *c_defaultIntegrationNetworkMethod = c_pIntegrationNetworkMethodValL1L2;
    // The type sets the unit of the maximum: the same 4 means four days or four images.
    static constexpr const char *c_pMaxTemporalBaselineKey = "Maximum Temporal Baseline",
                                *c_pTemporalBaselineTypeKey = "Temporal Baseline Type",
                                *c_pTemporalBaselineTypeValNumOfDays0 = "Number of Days",
                                *c_pTemporalBaselineTypeValNumOfDays1 = "NUMBER_OF_DAYS",
                                *c_pTemporalBaselineTypeValNumOfImgages0 = "Number of Images",
                                *c_pTemporalBaselineTypeValNumOfImgages1 = "NUMBER_OF_IMAGES";
    static constexpr int64_t c_defaultMaxTemporalBaseline = 4;
    static constexpr const char* c_pNumWinPerOverlapForESDKey = "Number of Windows Per Overlap for ESD";
    static constexpr uint64_t c_defaultNumWinPerOverlapForESD = 10;
    static constexpr const char* c_pPeakCrossCorrelationThresholdKey = "Peak Cross-Correlation Threshold";
    static constexpr double c_defaultPeakCrossCorrelationThreshold = 0.1;
    static constexpr const char* c_pPolarizationsKey = "Polarizations";
    static constexpr const char *c_pRegistrationWindowHeightKey = "Registration Window Height",
                                *c_pRegistrationWindowWidthKey = "Registration Window Width";
    static constexpr uint64_t c_defaultRegistrationWindowHeight = 512, c_defaultRegistrationWindowWidth = 512;
    static constexpr const char *c_pSearchWinAccuracyAZKey = "Azimuth Search Window Accuracy",
                                *c_pSearchWinAccuracyRNGKey = "Range Search Window Accuracy";
    static constexpr uint64_t c_defaultSearchWinAccuracyAZ = 16, c_defaultSearchWinAccuracyRNG = 16;
    static constexpr const char* c_pWindowOversamplingFactorKey = "Window Oversampling Factor";
    static constexpr uint64_t c_defaultWindowOversamplingFactor = 128;
    static constexpr const char *c_pUserSuppliedAZShiftKey = "User-Supplied Azimuth Shift",
                                *c_pUserSuppliedRNGShiftKey = "User-Supplied Range Shift",
                                *c_pOverallAZShiftPixelsKey = "Overall azimuth shift in pixels",
                                *c_pOverallRNGShiftPixelsKey = "Overall range shift in pixels";
};

struct TESSARIN_API SpectralDiversitySettings {
    enum Estimator : int32_t { EstimatorAverage, EstimatorPeriodogram };
    enum NetworkMethod : int32_t { MethodL1, MethodL1L2, MethodL2 };
    enum BaselineType : int32_t { BaselineInDays, BaselineInImages };

    // For example, a window height of "500" becomes 512, a coherence threshold of 1.5 leaves 0.3
    // in place, and a maximum baseline of 0 is stored as -1. The polarizations "vv,hh,XX,VV"
    // become HH and VV: in capitals, sorted, without the unknown and the repeated one.
    void Read(const RSD::AppParameters& from);  // settings that are missing or out of range stay unchanged

    CplxRSD::WeightFunction weightFunction = CplxRSD::WeightSquareRoot;
    // A coherence has to exceed this to count; one that equals it gets the weight 0.
    double coherenceThreshold = SpectralDiversityNames::c_defaultCoherenceThreshold;
    double peakThreshold = SpectralDiversityNames::c_defaultPeakCrossCorrelationThreshold;  // of the normalised correlation
    Estimator estimator = EstimatorPeriodogram;
    NetworkMethod networkMethod = MethodL1L2;
    BaselineType baselineType = BaselineInImages;
    // With 2 images as the limit, images 0 and 3 are not linked but 0 and 2 are. With 1, which
    // sets no limit, all six pairs of four images are linked.
    int64_t maxTemporalBaseline = SpectralDiversityNames::c_defaultMaxTemporalBaseline;  // below 2: no limit
    uint64_t windowsPerOverlap = SpectralDiversityNames::c_defaultNumWinPerOverlapForESD;
    uint64_t windowHeight = SpectralDiversityNames::c_defaultRegistrationWindowHeight;
    uint64_t windowWidth = SpectralDiversityNames::c_defaultRegistrationWindowWidth;
    // Accuracy: the number of correlation values around a peak from which it is interpolated. Oversampling: search steps per value.
    uint64_t azimuthAccuracy = SpectralDiversityNames::c_defaultSearchWinAccuracyAZ;
    uint64_t rangeAccuracy = SpectralDiversityNames::c_defaultSearchWinAccuracyRNG;
    // At the default, one search step is 1/128 of the distance between two correlation values, or
    // about 0.008.
    uint64_t oversampling = SpectralDiversityNames::c_defaultWindowOversamplingFactor;
    std::vector<std::string> polarizations;
    // A flag in the parameters is not enough to set these: if the shift itself is missing, the
    // member stays false, so the initial 0 below is not mistaken for a supplied shift.
    bool azimuthShiftSupplied = false, rangeShiftSupplied = false;
    double azimuthShift = 0, rangeShift = 0;  // pixels; supplied or measured
};

}
