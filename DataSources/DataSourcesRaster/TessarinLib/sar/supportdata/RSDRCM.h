// Support data of products of the RADARSAT Constellation Mission.
#pragma once
#include "sar/metadata/RCMMetadata.h"
#include "sar/supportdata/GeoLocationGrid.h"

inline namespace tessarin {

// Images of GRC, GRD, MLC and SLC products are in radar geometry, with north at the top: far range is on the left for a descending pass,
// and the last line is at the top for an ascending one. Those of GCC and GCD products are in map coordinates; they have corners but no
// tie points, and no slant range to the first pixel, so that positions cannot be derived from time and range. The records throw
// std::invalid_argument for metadata that violate a rule of the format; their factories return null.
class TESSARIN_API RSDRCM : public RSD {
public:
    // The lengths in c_szValidPolStrings run parallel to this list, so a change here needs one
    // there.
    static constexpr const char* c_validPolarizations[] = {"CH", "CV", "HH", "HV", "VH", "VV", "XC"};
    static constexpr uint64_t c_szPolVec = std::size(c_validPolarizations), c_szPolStr = 2;  // number of strings, and length of each
    // If a string is added above, c_szPolVec grows with it, but a missing length here is filled
    // with 0 without a compiler error.
    static constexpr uint64_t c_szValidPolStrings[c_szPolVec] = {2, 2, 2, 2, 2, 2, 2};
    // ValidateProductType relies on it to stop unknown types before they reach IsImageFlippable.
    static bool IsValidProductType(const std::string& type);
    static bool IsPolarizationSupportedBySensor(const std::string& polarization);
    // True for images in radar geometry. Test the type first where it may be unknown, as the load
    // does through ValidateProductType.
    static bool IsImageFlippable(const std::string& productType);  // throws std::invalid_argument for an unknown type

    // The records below follow one pattern: the constructor takes a metadata node, and check() is
    // the hook for rules specific to this mission. A check() that returns true adds no rule of its
    // own.
    class TESSARIN_API RadarParametersRCM : public RadarParameters {
    public:
        explicit RadarParametersRCM(const MetadataUtil::RCMRadarParameters& node);

    protected:
        // The antenna is tested first, and the frequency is not looked at if that fails.
        bool check() override { return ValidateAntennaPointingDirection() && ValidateRadarCenterFrequency(); }
        bool ValidateAntennaPointingDirection() const override;  // these satellites look to the right
    };

    // Combines the state vectors of the node with the time of the first line and the number of
    // lines, which the node does not supply. RSDRCM::SetOrbitStateVectors later takes both the
    // vector list and the line count from this record.
    class TESSARIN_API OrbitInformationRCM : public OrbitInformation {
    public:
        OrbitInformationRCM(const MetadataUtil::RCMOrbitInformation& node, const std::string& timeFirstLine, size_t lines);

    protected:
        bool check() override;

    private:
        bool PopulateOrbitStateVectors(const MetadataUtil::RCMOrbitInformation& node);
    };

    // Has the same extra arguments as OrbitInformationRCM, because the orbit information is
    // reached through this record.
    class TESSARIN_API OrbitAndAttitudeRCM : public OrbitAndAttitude {
    public:
        OrbitAndAttitudeRCM(const MetadataUtil::RCMOrbitAndAttitude& node, const std::string& timeFirstLine, size_t lines);

    protected:
        bool check() override { return true; }
    };

    // Describes the satellite, beam mode and downlink. The line count it asks for comes from the
    // scene attributes, so those have to be read first.
    class TESSARIN_API SourceAttributesRCM : public SourceAttributes {
    public:
        // Use this where a null result is easier to handle than an exception, as
        // SetSourceAttributes does; the constructor below reports bad metadata by throwing.
        static std::unique_ptr<SourceAttributesRCM> NewSourceAttributesRCM(const MetadataUtil::RCMSourceAttributes& node, size_t lines);
        SourceAttributesRCM(const MetadataUtil::RCMSourceAttributes& node, size_t lines);

        const std::string& GetBeamMode() const { return beamMode; }
        int64_t GetBeamModeDefinitionID() const { return beamModeDefinitionId; }
        const std::string& GetBeamModeMnemonic() const { return beamModeMnemonic; }
        int32_t GetBeamModeVersion() const { return beamModeVersion; }
        const std::string& GetDownlinkSegmentID() const { return downlinkSegmentId; }  // "12_a_b": segment 12, unique part "a_b"
        // The number in front of the first underscore of the downlink segment, 12 in the example
        // above.
        int32_t GetDataSegmentID() const { return dataSegmentId; }
        const std::string& GetUniqueDownLinkSegmentID() const { return uniqueDownlinkSegmentId; }
        const std::string& GetInputDatasetFacilityID() const { return facilityId; }
        const std::string& GetRawDataStartTime() const { return rawDataStart.text; }
        // Text and MJD come from the same UTCTime, so they cannot drift apart.
        double GetRawDataStartTimeMJD() const { return rawDataStart.mjd; }

    protected:
        bool check() override;
        bool ValidateSatellite() const override;

    private:
        // Derives dataSegmentId and uniqueDownlinkSegmentId from downlinkSegmentId, which must be
        // set before. Only the first underscore separates, since the unique part may contain more
        // of them.
        bool SplitDownlinkSegmentID();

        UTCTime rawDataStart;
        // The initial -1 in these numbers means that no value has been read.
        int32_t beamModeVersion = -1, dataSegmentId = -1;
        int64_t beamModeDefinitionId = -1;
        std::string beamMode, beamModeMnemonic, downlinkSegmentId, uniqueDownlinkSegmentId, facilityId;
    };

    // Groups what is known about processing, chirps and range conversion. RSDRCM reads it first,
    // because the product type and polarisations it holds steer the rest of the load.
    class TESSARIN_API ImageGenerationParametersRCM : public ImageGenerationParameters {
    public:
        class TESSARIN_API GeneralProcessingInfoRCM : public GeneralProcessingInfo {
        public:
            explicit GeneralProcessingInfoRCM(const MetadataUtil::RCMGeneralProcessingInformation& node);

        protected:
            bool check() override;
        };
        class TESSARIN_API SARProcessingInfoRCM : public SARProcessingInfo {
        public:
            explicit SARProcessingInfoRCM(const MetadataUtil::RCMSarProcessingInformation& node);

        protected:
            bool check() override;
            // Replaces the test of the base class because the order of the two times depends on
            // the pass direction. RSDRCM::ValidateImageOrientationInformation compares them once
            // that direction is known.
            bool ValidateZeroDopplerTimeFirstAndLastLines() const override;  // either line may be the earlier one
        };
        class TESSARIN_API ChirpRCM : public Chirp {
        protected:
            bool check() override { return true; }
        };
        // One set of polynomials for one azimuth time. PopulateCoordinateConversionList copies its
        // values into a CoordinateConversionRCM, so the two do not share data.
        class TESSARIN_API SlantRangeToGroundRangeRCM : public SlantRangeToGroundRange {
        public:
            explicit SlantRangeToGroundRangeRCM(const MetadataUtil::RCMSlantRangeToGroundRange& node);
        };

        // Returns null for metadata that breaks a rule, which SetImageGenerationParameters turns
        // into a failed load.
        static std::unique_ptr<ImageGenerationParametersRCM>
        NewImageGenerationParametersRCM(const MetadataUtil::RCMImageGenerationParameters& node);
        explicit ImageGenerationParametersRCM(const MetadataUtil::RCMImageGenerationParameters& node);

    protected:
        bool check() override { return true; }
    };

    class TESSARIN_API ImageAttributesRCM : public ImageAttributes {
    public:
        // Whether the image is complex has to be passed in, as isSLC is known to RSDRCM and not to
        // this record.
        ImageAttributesRCM(const MetadataUtil::RCMImageAttribute& node, bool slc);
        // The reference is valid as long as this record exists.
        const std::map<std::string, std::string>& GetIPDFMap() const { return ipdf; }  // by polarisation

    protected:
        bool ValidatePixelDataStatistics() const override;

    private:
        // Being const, it writes to the argument "to" and not to the record, so one function can
        // serve several sets of statistics.
        bool SetStatistics(const MetadataUtil::ByText<Numbers>& from, Statistics& to) const;

        std::map<std::string, std::string> ipdf;
    };

    // Supplies the image size and the incidence angles. The flag slc is the isSLC that
    // ValidateProductType derives, so the product type has to be settled before this is created.
    class TESSARIN_API SceneAttributesRCM : public SceneAttributes {
    public:
        static std::unique_ptr<SceneAttributesRCM> NewSceneAttributesRCM(const MetadataUtil::RCMSceneAttributes& node, bool slc);
        SceneAttributesRCM(const MetadataUtil::RCMSceneAttributes& node, bool slc);

    protected:
        bool check() override { return true; }
    };

    // Adds confidence and ambiguity to the common estimate.
    class TESSARIN_API DopplerCentroidEstimateRCM : public DopplerCentroidEstimate {
    public:
        explicit DopplerCentroidEstimateRCM(const MetadataUtil::RCMDopplerCentroidEstimate& node);
        double DopplerCentroidConfidence() const { return confidence; }
        int32_t GetDopplerAmbiguity() const { return ambiguity; }

    private:
        // Neither of these has an initial value, so the constructor has to set both; reading them
        // otherwise would be undefined.
        double confidence;
        int32_t ambiguity;
    };

    // Holds the centroid for one key of the metadata, which is the key in dopplerCentroidMap too.
    class TESSARIN_API DopplerCentroidRCM : public DopplerCentroid {
    public:
        static std::unique_ptr<DopplerCentroidRCM> NewDopplerCentroidRCM(const MetadataUtil::RCMDopplerCentroid& node,
                                                                         const std::string& pole);
        DopplerCentroidRCM(const MetadataUtil::RCMDopplerCentroid& node, const std::string& pole);
        // SetDoppler applies it to the keys of centroids and of rates, so both accept the same
        // names.
        static bool IsValidPolarizationIdentifiers(const std::string& pole);  // a polarisation, or "All Polarizations"

    protected:
        bool check() override { return true; }
    };

    class TESSARIN_API DopplerRateEstimateRCM : public DopplerRateEstimate {
    public:
        explicit DopplerRateEstimateRCM(const MetadataUtil::RCMDopplerRateEstimate& node);
    };

    // Created directly by SetDoppler, as there is no factory for it. Since invalid estimates are
    // left out, the number of estimates may be smaller than in the metadata.
    class TESSARIN_API DopplerRateRCM : public DopplerRate {
    public:
        DopplerRateRCM(const MetadataUtil::RCMDopplerRate& node, const std::string& pole);  // omits invalid estimates

    protected:
        bool check() override { return true; }
    };

    // Holds the location of the image in one of two forms: tie points for radar geometry, or four
    // corners for map coordinates. Code that asks for one form must be ready for its absence.
    class TESSARIN_API GeographicInformationRCM : public GeographicInformation {
    public:
        // Reached from outside only with the name of the enclosing class. The geoLocationGrid
        // member of RSDRCM uses the same short name for a different type.
        class TESSARIN_API GeoLocationGridRCM : public GeoLocationGrid {
        public:
            // Null unless the points are ordered by row, in at least two rows of equal length, with at least four points each.
            static std::unique_ptr<GeoLocationGridRCM> NewGeoLocationGridRCM(const Numbers& heights, const Numbers& latitudes,
                                                                             const Numbers& longitudes, const Numbers& columns,
                                                                             const Numbers& rows);

        private:
            using GeoLocationGrid::GeoLocationGrid;
            // Groups the points by row. PopulateFirstAndLastNearFarLatLon takes the ends of the
            // first and the last row as image corners, so the order within a row matters.
            bool PopulateImageTiePointsMap();
        };
        // NaN marks a corner that was not given, and it makes PopulateFirstAndLastNearFarLatLon
        // fail instead of placing the image at 0, 0.
        struct Corner {
            double latitude = NAN, longitude = NAN, height = NAN;
        };
        // The order is clockwise, with lowerRight before lowerLeft. Initialisation by position
        // must follow it; reading by name does not depend on it.
        struct Corners {
            Corner upperLeft, upperRight, lowerRight, lowerLeft;
        };

        explicit GeographicInformationRCM(const MetadataUtil::RCMGeographicInformation& node);
        const Corners& GetCorners() const { return corners; }  // NaN for images that are not in map coordinates
        double GetAverageEllipsoidalHeight() const override;   // of the tie points, or of the corners

    protected:
        bool check() override { return true; }

    private:
        Corners corners;
    };

    // Holds the pixel spacings and the orientation. It needs the product type and pass direction
    // because only radar geometry can be flipped, and the pass decides in which direction: an
    // ascending SLC image has decreasing lines and increasing samples, a descending one the
    // reverse.
    class TESSARIN_API RasterAttributesRCM : public RasterAttributes {
    public:
        RasterAttributesRCM(const MetadataUtil::RCMRasterAttributes& node, const std::string& productType, const std::string& pass);
        bool ImageFlippedLeftRight() const { return flippedLeftRight; }
        bool ImageFlippedTopBottom() const { return flippedTopBottom; }
        // Both orderings follow from the flags, so the answer is never OrderUnknown. That value
        // arises in RSDRCM when this record is absent.
        TimeOrdering LineNumbersIncreaseWithAzimuthTime() const override { return flippedTopBottom ? OrderDecreasing : OrderIncreasing; }
        TimeOrdering SampleNumbersIncreaseWithRangeTime() const override { return flippedLeftRight ? OrderDecreasing : OrderIncreasing; }

    protected:
        bool check() override { return true; }

    private:
        // False is the right state for map coordinates, where neither direction is reversed.
        bool flippedLeftRight = false, flippedTopBottom = false;
    };

    // Joins the raster and the geographic record, and passes questions about spacing and ordering
    // on to the raster. These getters dereference it without a test, so an object may not exist
    // without one.
    class TESSARIN_API ImageReferenceAttributesRCM : public ImageReferenceAttributes {
    public:
        static std::unique_ptr<ImageReferenceAttributesRCM>
        NewImageReferenceAttributesRCM(const MetadataUtil::RCMImageReferenceAttributes& node, const std::string& productType,
                                       const std::string& pass);
        ImageReferenceAttributesRCM(const MetadataUtil::RCMImageReferenceAttributes& node, const std::string& productType,
                                    const std::string& pass);
        double GetSampledLineSpacing() const override { return raster->GetSampledLineSpacing(); }
        double GetSampledPixelSpacing() const override { return raster->GetSampledPixelSpacing(); }
        TimeOrdering LineNumbersIncreaseWithAzimuthTime() const override { return raster->LineNumbersIncreaseWithAzimuthTime(); }
        TimeOrdering SampleNumbersIncreaseWithRangeTime() const override { return raster->SampleNumbersIncreaseWithRangeTime(); }
        const GeographicInformationRCM::Corners& GetCorners() const {
            // The cast is unchecked, so geography must hold a GeographicInformationRCM.
            return static_cast<const GeographicInformationRCM&>(*geography).GetCorners();
        }

    protected:
        bool check() override { return true; }
    };

    class TESSARIN_API CoordinateConversionRCM : public CoordinateConversion {
    public:
        // PopulateCoordinateConversionList calls this after adding all coefficients; on an object
        // not yet filled the answer says nothing about the product.
        bool IsValid() const override;  // the coefficients from slant to ground range may be missing
    };

    const std::vector<std::string>& GetProductApplication() const { return productApplications; }
    size_t GetNumOfProductApplication() const { return productApplications.size(); }
    bool GetImageBoundingBox(double& north, double& east, double& south, double& west) const;  // NaN for images in map coordinates

    bool GetImageOrientationInformation(bool& flippedLeftRight, bool& flippedTopBottom, SatellitePassDirection& pass, TimeOrdering& lines,
                                        TimeOrdering& samples) const override;
    TimeOrdering LineNumbersIncreaseWithAzimuthTime() const override;
    TimeOrdering SampleNumbersIncreaseWithRangeTime() const override;
    const RSD::GeoLocationGrid* GetGeoLocationGrid() const override { return geoLocationGrid.get(); }
    // Heights are stored one per point, so their number is the number of points.
    size_t GetNumberOfGeoLocationGridPoints() const override { return geoLocationGrid ? geoLocationGrid->GetHeightVector().size() : 0; }
    double GetCoordinateConversionAzimuthTimeMJD(size_t index) const override;
    const Numbers& GetCoordConversionGR2SRCoefficients(size_t index) const override;
    const Numbers& GetCoordConversionSR2GRCoefficients(size_t index) const override;
    // Returns a raw pointer from new, so the caller has to take ownership. The type matters: its
    // IsValid accepts conversions without coefficients from slant to ground range.
    CoordinateConversion* NewCoordinateConversion() const override { return new CoordinateConversionRCM; }
    // The result depends on the angle at mid swath alone.
    bool SetNearAndFarIncidenceAngle() override;
    bool SetProductID(const std::string& identifier) override;  // up to 116 characters

protected:
    // The constructor is protected, so objects are meant to come from the factory, which needs
    // this access to create them.
    friend class RSDFactory;
    RSDRCM() = default;

    bool LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) override;
    bool Init(bool revalidate) override;
    bool ValidateInputs(bool revalidate) override;
    // Lets the base class ask about flipping without knowing the product types. It throws for an
    // unknown type, like IsImageFlippable.
    bool ImageCouldPotentiallyBeFlipped(const std::string& type) const override { return IsImageFlippable(type); }
    // Reads positions from the product, in contrast to the forward projection that Init prefers.
    bool PopulateFirstAndLastNearFarLatLon() override;
    bool SetAverageAzimuthAndRangePixelSpacings() override;
    bool SetAverageTerrainHeight() override;
    // Nothing is computed or stored here; returning true only lets the caller go on.
    bool SetCenterLatLonAndCenterHeading() override { return true; }
    bool SetDefaultParameters() override;
    bool SetFirstAndLastLineTimeMJD() override;
    bool SetImageIsFlippedLeftRightOrTopBottom() override;
    bool SetOrbitStateVectors() override;
    bool SetSourceBands(const std::string& separator) override;
    const std::string* FindMeasurementFile(const std::string& polarization, const std::string& separator) const override;
    bool SetStartAndEndTimeMJDs() override;  // accepts either order
    bool ValidateAntennaPointingDirection() override { return antennaPointingDirection == SARSysCnst::ANTENNA_POINTING_RIGHT; }
    // No setting is refused for this mission.
    bool ValidateDataReqSpecialHandlingSettings() override { return true; }
    bool ValidatePixelValue() const override;
    bool ValidateProductID() const override;
    // Not const, because it stores isSLC, isGroundRange and sampleType as well.
    bool ValidateProductType() override;

private:
    // The base class holds the record under its general type, and this gives access to GetCorners.
    // The unchecked cast is valid because SetImageReferenceAttributes stores an
    // ImageReferenceAttributesRCM; a null pointer stays null, so test before use.
    const ImageReferenceAttributesRCM* reference() const {
        return static_cast<const ImageReferenceAttributesRCM*>(imageReferenceAttributes.get());
    }
    // The setters below are steps of LoadMetadata and not independent of each other. Calling one
    // alone requires that those it depends on have succeeded.
    bool SetImageGenerationParameters(const MetadataUtil::RCMImageGenerationParameters& node);
    bool SetSceneAttributes(const MetadataUtil::RCMSceneAttributes& node);
    bool SetSourceAttributes(const MetadataUtil::RCMSourceAttributes& node);
    bool SetImageReferenceAttributes(const MetadataUtil::RCMImageReferenceAttributes& node);
    bool SetDoppler(const MetadataUtil::RCMMetadata& tree);
    bool SetProductApplication(const std::vector<std::string>& applications);
    bool CreateGeoLocationGrid();
    // Appends to the list of the base class without clearing it, so it is meant to run once per
    // object.
    bool PopulateCoordinateConversionList();
    bool ExtendOrbit();  // to the first and the last line, but by at most 8 vectors at either end
    // Sets nearRangeOnLeft and orbitOnWest too, which is why it is not const.
    bool ValidateImageOrientationInformation();

    // Stays null for products in map coordinates, so GetGeoLocationGrid can return null after a
    // successful load.
    std::unique_ptr<GeoLocationGridRCM> geoLocationGrid;
    std::vector<std::string> productApplications;
};

}
