#pragma once
#include "sar/metadata/S1Metadata.h"
#include "sar/supportdata/GeoLocationGrid.h"
#include "sar/supportdata/rsd.h"

inline namespace tessarin {

// The support data of Sentinel-1 products.
class TESSARIN_API RSDS1 : public RSD {
public:
    // One estimate of the Doppler centroid, with the measurements across the swath that it was fitted to.
    class TESSARIN_API DopplerCentroidEstimateS1 : public DopplerCentroidEstimate {
    public:
        struct FineDce {
            double slantRangeTime, frequency;  // seconds, hertz
        };
        static std::unique_ptr<DopplerCentroidEstimateS1> NewDopplerCentroidEstimateS1(const MetadataUtil::S1DCEstimate& from);

        bool GetDataDcRmsErrorAboveThreshold() const { return errorAboveThreshold; }
        double GetDataDcRmsError() const { return error; }
        const std::string& GetFineDceAzimuthStartTime() const { return fineStart.text; }
        const std::string& GetFineDceAzimuthStopTime() const { return fineStop.text; }
        const std::vector<FineDce>& GetFineDceList() const { return fine; }

    protected:
        bool check() override;

    private:
        bool errorAboveThreshold = false;
        double error = NAN;
        UTCTime fineStart, fineStop;
        std::vector<FineDce> fine;
    };

    class TESSARIN_API DopplerCentroidCoefficientsS1 : public DopplerCentroidCoefficients {
    public:
        explicit DopplerCentroidCoefficientsS1(const DopplerCentroidEstimate& from);  // from the orbit; throws std::invalid_argument
    };

    // The azimuth FM rate at one time: c0 + c1 dt + c2 dt^2 in Hz/s, where dt is the two-way slant range time minus t0.
    class TESSARIN_API AzimuthFmRateS1 : public AzimuthFmRate {
    public:
        UTCTime azimuthTime;
        double c0 = NAN, c1 = NAN, c2 = NAN, t0 = NAN;

    protected:
        bool check() override;
    };

    // The azimuth FM rates in the order of the product. Empty if one of them is invalid.
    static std::vector<AzimuthFmRateS1> GetAzimuthFmRateList(const ISARSupportData& supportData);
    // The Doppler centroid polynomials of a swath, from the data or from the orbit, whichever the product was processed with. The getters
    // of centroids below work for the swath only after this call. Empty if the product is of another swath, or an estimate is invalid.
    static List<DCPolynomial> GetDCEstimatePolynomialList(const std::string& swath, const ISARSupportData& supportData, RSD& rsd);
    std::unique_ptr<DopplerCentroidCoefficients> GetDopplerCentroidCoefficients(const std::string& swath, size_t index) const override;
    bool GetDopplerCentroidCoefficientsList(const std::string& swath, List<DopplerCentroidCoefficients>& list) const override;
    DopplerCentroidEstimate* GetDopplerCentroidEstimate(const std::string& swath, size_t index) override;

    bool CalibrateInputData() override;  // creates a Beta0 band for each measurement
    double GetAzimuthSteeringRate() const override { return azimuthSteeringRate; }
    double GetZeroDopplerMinusAcqTime() const { return zeroDopplerMinusAcqTime; }  // seconds
    double GetENL() const override;
    bool SetAzimuthSteeringRate(double rate) override { azimuthSteeringRate = rate; return true; }
    bool SetZeroDopplerMinusAcqTime(double seconds) override { zeroDopplerMinusAcqTime = seconds; return true; }
    bool SetSwath(const std::string& name) override;
    bool SetNearAndFarIncidenceAngle() override;

    double GetCoordinateConversionAzimuthTimeMJD(size_t index) const override;
    const Numbers& GetCoordConversionGR2SRCoefficients(size_t index) const override;
    const Numbers& GetCoordConversionSR2GRCoefficients(size_t index) const override;
    CoordinateConversion* NewCoordinateConversion() const override { return new CoordinateConversion; }

    const GeoLocationGrid* GetGeoLocationGrid() const override { return grid.get(); }
    size_t GetNumberOfGeoLocationGridPoints() const override { return grid ? grid->GetNumberOfTiePoints() : 0; }
    TiePointGeocoding* GetTiePointGeocoding() const override { return grid ? grid->GetTiePointGeocoding() : nullptr; }
    TiePointGrid* GetTiePointGridAzimuthTimeMJD() const override { return grid ? grid->GetTiePointGridAzimuthTimeMJD() : nullptr; }
    bool GetTiePointGridDimension(size_t& rows, size_t& columns) const override;
    TiePointGrid* GetTiePointGridIncidenceAngle() const override { return grid ? grid->GetTiePointGridIncidenceAngle() : nullptr; }
    TiePointGrid* GetTiePointGridLatitude() const override { return grid ? grid->GetTiePointGridLatitude() : nullptr; }
    TiePointGrid* GetTiePointGridLongitude() const override { return grid ? grid->GetTiePointGridLongitude() : nullptr; }
    TiePointGrid* GetTiePointGridSlantRangeTime() const override { return grid ? grid->GetTiePointGridSlantRangeTime() : nullptr; }

protected:
    friend class RSDFactory;
    RSDS1() = default;

    bool LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) override;
    bool ValidateInputs(bool strict) override;
    bool ComputeAverageLooks() override;
    bool ComputeAveragePRF() override;
    bool PopulateFirstAndLastNearFarLatLon() override;
    bool SetCenterLatLonAndCenterHeading() override;
    bool SetValidSourceBandInformation() override;
    bool ValidatePixelValue() const override { return pixelValue == "Complex" || pixelValue == "Detected"; }
    bool ValidateProductType() override;

private:
    void loadValues(const MetadataUtil::Sentinel1Metadata& tree);
    bool loadConversions(const MetadataUtil::S1CoordConversion& from);
    bool loadOrbit(const MetadataUtil::S1GeneralAnnotation& from);
    bool loadGrid(const MetadataUtil::S1GeolocationGrid& from);
    bool loadTerrainHeights(const MetadataUtil::S1GeneralAnnotation& from);
    void loadAntennaPatterns(const MetadataUtil::S1AntennaPatterns& from);
    bool loadSwathParameters(const MetadataUtil::S1ProcessingInformation& from);
    bool hasFlag(const char* name, bool value) const;
    bool validateCalibration();
    bool validateValues(bool strict);
    bool validateLists(bool strict);

    double azimuthSteeringRate = NAN, zeroDopplerMinusAcqTime = NAN;
    std::unique_ptr<GeoLocationGridS1> grid;
};

}
