// Complex images as used by an operator that coregisters them: two bands, metadata about the image, and pairs of images.
#pragma once
#include <optional>
#include "sar/supportdata/CplxRSD.h"

inline namespace tessarin {

class Band;

// One polarisation of one sub-swath. The bands are owned by their support data and must outlive this object.
class TESSARIN_API CplxData {
public:
    struct Window {  // inclusive ranges of lines and samples; note the order: last, then first
        int64_t lastLine = -1, firstLine = -1, lastSample = -1, firstSample = -1;

        void Set(int64_t newLastLine, int64_t newFirstLine, int64_t newLastSample, int64_t newFirstSample) {
            *this = {newLastLine, newFirstLine, newLastSample, newFirstSample};
        }
        bool operator==(const Window&) const = default;
        bool IsValid() const { return lastLine > firstLine && lastSample > firstSample; }
        int64_t LineLength() const { return lastLine - firstLine + 1; }
        int64_t SampleLength() const { return lastSample - firstSample + 1; }
    };

    struct SecondaryWindow {  // the position of the secondary image, in coordinates of the reference image
        std::array<double, 8> values{NAN, NAN, NAN, NAN, NAN, NAN, NAN, NAN};

        void Set(const std::array<double, 8>& newValues) { values = newValues; }
        bool IsValid() const { return std::none_of(values.begin(), values.end(), [](double value) { return std::isnan(value); }); }
    };

    // The Doppler centroid over the samples of an image: a0 + a1 t + a2 t^2 in Hz, with t in seconds since the first sample; or constant.
    class TESSARIN_API Doppler {
    public:
        static Doppler* NewDoppler(double a0, double a1, double a2);  // NaN stands for 0
        static bool DeleteDoppler(Doppler** doppler);                 // sets the pointer to null

        double GetCoefDCFreqA0() const { return a0; }
        double GetCoefDCFreqA1() const { return a1; }
        double GetCoefDCFreqA2() const { return a2; }
        bool GetData(bool& constant, double& outA0, double& outA1, double& outA2, double& outFrequency) const {
            constant = isConstant; outA0 = a0; outA1 = a1; outA2 = a2; outFrequency = frequency; return true;
        }
        bool IsDCFreqConstant() const { return isConstant; }
        bool IsDCFreqValid() const { return frequency > 0; }
        bool AreCoefficientsValid() const { return !std::isnan(a0) && !std::isnan(a1) && !std::isnan(a2); }
        bool IsValid() const { return isConstant ? !std::isnan(frequency) : AreCoefficientsValid(); }

        // In hertz; NaN if unknown. `pixel` is numbered from 1. `twiceSamplingRate`: twice the range sampling rate, in hertz.
        static double PixelToDopplerCentroidFrequency(double twiceSamplingRate, double a0, double a1, double a2, double pixel);
        static double ActualDopplerChange(const Window& window, double twiceSamplingRate, double a0, double a1, double a2);
        static double MaximumDopplerChange(double azimuthBandwidth, double prf);  // for smaller changes, a constant frequency is sufficient
        // Determines whether a constant frequency is sufficient for the window. False if that cannot be determined.
        static bool CheckConstantDopperFrequency(const Window& window, Doppler& doppler, double twiceSamplingRate, double azimuthBandwidth,
                                                 double a0, double a1, double a2, double prf);

    private:
        friend class CplxData;
        Doppler(double a0, double a1, double a2);

        bool isConstant = false, tested = false;
        double a0 = 0, a1 = 0, a2 = 0, frequency = 0;
    };

    // Times of day are in seconds. Values that are not known yet are NaN, -1 or null.
    class TESSARIN_API SLCImageMetadata {
    public:
        virtual ~SLCImageMetadata() = default;
        static SLCImageMetadata* NewSLCImageMetadata(const CplxRSD* rsd, const std::string& swath);  // null when something is missing
        static bool DeleteSLCImageMetadata(SLCImageMetadata** metadata);                             // sets the pointer to null
        virtual bool IsValid() const { return false; }  // there is no validation rule yet

        bool GetAbsTimingErrorFlag() const { return false; }
        bool IsBistaticStack() const { return false; }
        bool IsNearRangeOnLeft() const { return nearRangeOnLeft; }
        const Doppler* GetDoppler() const { return doppler ? &*doppler : nullptr; }
        const SecondaryWindow* GetOverlappingSecondaryWindowInRefCoord() const { return &secondaryWindow; }
        const Window* GetCurrentWindow() const { return &currentWindow; }
        const Window* GetOriginalWindow() const { return &originalWindow; }
        bool GetApproxGeoCenterOrigin(double& latitude, double& longitude) const;  // degrees; false when not known
        double GetAverageHeight() const { return NAN; }
        double GetAzimuthBandWidth() const { return azimuthBandwidth; }  // Hz
        double GetAzimuthLineTimeInterval() const { return lineTimeInterval; }
        double GetPRF() const { return prf; }                                     // Hz
        double GetRangeBandWidth() const { return rangeBandwidth; }               // Hz
        double Get2xRangeSamplingRate() const { return twiceRangeSamplingRate; }  // Hz
        double GetSceneCenterAzimuthTime() const { return sceneCenterTime; }
        double GetAzimuthZeroDopplerTimeTo1stPixel() const { return firstLineTime; }
        double GetOnewayTimeTo1stRangePixel() const { return timeToFirstPixel; }
        double GetWaveLength() const { return waveLength; }
        double GetAzimuthOriginalTime() const { return dopplerTime; }  // at which the Doppler centroid applies
        int32_t GetAzimuthMultLookFactor() const { return azimuthLooks; }
        int32_t GetRangeMultLookFactor() const { return rangeLooks; }
        bool SetAzimuthMultLookFactor(int32_t looks) { return looks >= 1 && (azimuthLooks = looks, true); }
        bool SetRangeMultLookFactor(int32_t looks) { return looks >= 1 && (rangeLooks = looks, true); }
        int64_t GetAzimuthTimingError() const { return -1; }
        int64_t GetRangeTimingError() const { return -1; }
        int64_t GetNumOfRangeCoarseOffsetPixels() const { return -1; }
        int64_t GetOrbitNumber() const { return orbitNumber; }  // relative
        int64_t GetAzimuthOverSamplingFactor() const { return 1; }
        int64_t GetRangeOverSamplingFactor() const { return 1; }
        const MathUtils::Point* GetApproxRadarCenterOrigin() const { return &radarCenter; }  // sample, line, 0
        const MathUtils::Point* GetApproxXYZCenterOrigin() const { return &earthCenter; }    // Earth-centred, at height 0
        std::string GetAzimuthWeightingWindow() const { return "Hamming"; }
        std::string GetRangeWeightingWindow() const { return "Hamming"; }
        std::string GetMission() const { return mission; }
        std::string GetSensor() const { return mission; }
        std::string GetSwath() const { return swath; }

    protected:
        friend class CplxData;
        SLCImageMetadata() = default;
        SLCImageMetadata(const CplxRSD* rsd, const std::string& swath);  // throws std::invalid_argument

    private:
        bool nearRangeOnLeft = false;
        std::optional<Doppler> doppler;
        SecondaryWindow secondaryWindow{{}};
        Window currentWindow, originalWindow{0, 0, 0, 0};
        double latitude = NAN, longitude = NAN, azimuthBandwidth = NAN, rangeBandwidth = NAN, lineTimeInterval = NAN, prf = NAN;
        double twiceRangeSamplingRate = NAN, sceneCenterTime = NAN, firstLineTime = NAN, timeToFirstPixel = NAN, waveLength = NAN;
        double dopplerTime = NAN;
        int32_t azimuthLooks = -1, rangeLooks = -1;
        int64_t orbitNumber = -1;
        MathUtils::Point radarCenter{NAN, NAN, NAN}, earthCenter{NAN, NAN, NAN};
        std::string mission, swath;
    };

    virtual ~CplxData() = default;
    CplxData(const CplxData&) = default;  // copies have their own orbit, but share the bands
    CplxData& operator=(const CplxData&) = default;
    // Takes ownership of the metadata and sets the pointer to null. Null if the bands are not of one image, or a string is empty.
    static CplxData* NewCplxData(Band& imaginary, Band& real, SLCImageMetadata** metadata, const std::string& date,
                                 const std::string& subswath, const Orbit* orbit);
    static bool DeleteCplxData(CplxData** data);  // sets the pointer to null

    Band* GetImaginaryBand() const { return imaginary; }
    Band* GetRealBand() const { return real; }
    const SLCImageMetadata* GetSLCImageMetadata() const { return &metadata; }
    const Orbit* GetOrbit() const { return orbit.get(); }
    std::string GetDate() const { return date; }
    std::string GetName() const { return name; }  // of the real band, from the sub-swath on, without the operator's suffix
    const std::string& GetOperatorName() const { return operatorName; }
    std::string GetPolarization() const { return polarization; }
    std::string GetSubswath() const { return subswath; }
    int64_t GetSubswathIndex() const { return -1; }

protected:
    // Throws std::invalid_argument.
    CplxData(Band& imaginary, Band& real, SLCImageMetadata** metadata, const std::string& date, const std::string& subswath,
             const Orbit* orbit);

private:
    class TESSARIN_API OwnOrbit {
    public:
        explicit OwnOrbit(const Orbit* from) : orbit(from ? Orbit::NewOrbit(*from) : nullptr) {}
        OwnOrbit(const OwnOrbit& other) : OwnOrbit(other.orbit) {}
        OwnOrbit& operator=(OwnOrbit other) { std::swap(orbit, other.orbit); return *this; }
        ~OwnOrbit() { Orbit::DeleteOrbit(&orbit); }
        const Orbit* get() const { return orbit; }

    private:
        Orbit* orbit;
    };

    Band *imaginary, *real;
    SLCImageMetadata metadata;
    OwnOrbit orbit;
    std::string date, name, operatorName = "UNKNOWN", polarization, subswath;
};

// The products to create from a reference image and a secondary one. Both images must outlive the container.
class TESSARIN_API CplxProductContainer {
public:
    class TESSARIN_API CplxSubProduct {
    public:
        static CplxSubProduct* NewCplxSubProduct() { return new CplxSubProduct; }
        static CplxSubProduct* NewCplxSubProduct(const std::string& name, const std::string& inphase, const std::string& quadrature);
        static bool DeleteCplxSubProduct(CplxSubProduct** product);  // sets the pointer to null

        // False, without a change, if a string is empty.
        bool InitCplxSubProductName(const std::string& name, const std::string& inphase, const std::string& quadrature);
        std::string GetCplxSubProductName() const { return name; }
        std::string GetTargetBandNameInphase() const { return inphase; }
        std::string GetTargetBandNameQuadrature() const { return quadrature; }
        bool IsValid() const { return !name.empty() && !inphase.empty() && !quadrature.empty(); }

    private:
        friend class CplxProductContainer;
        CplxSubProduct() = default;

        std::string name, inphase, quadrature;
    };

    static CplxProductContainer* NewCplxProductContainer(bool hasSubProducts, const CplxData& reference, const CplxData& secondary,
                                                         const std::string& name);  // null for an empty name
    static bool DeleteCplxProductContainer(CplxProductContainer** container);       // sets the pointer to null

    bool IsSubProduct() const { return referenceProduct.has_value(); }
    const CplxData* GetReferenceSource() const { return reference; }
    const CplxData* GetSecondarySource() const { return secondary; }
    CplxSubProduct* GetReferenceSubProductInfo() { return referenceProduct ? &*referenceProduct : nullptr; }
    CplxSubProduct* GetSecondarySubProductInfo() { return secondaryProduct ? &*secondaryProduct : nullptr; }
    std::string GetName() const { return name; }
    std::string GetTargetBandNameInphase() const { return {}; }
    std::string GetTargetBandNameQuadrature() const { return {}; }

    bool AddBand(const std::string& bandName, const std::string& key);  // false for a key in use, and for empty strings
    std::string GetBandName(const std::string& key) const;              // empty when there is none

private:
    CplxProductContainer(bool hasSubProducts, const CplxData& reference, const CplxData& secondary, const std::string& name);

    const CplxData *reference, *secondary;
    std::optional<CplxSubProduct> referenceProduct, secondaryProduct;
    std::map<std::string, std::string> bandNames;
    std::string name;
};

}
