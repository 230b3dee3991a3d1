// The records of the radar support data: metadata about a product's Doppler, antenna, geography, source, image and processing.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/foundation.h"

inline namespace tessarin {

// Available as members of RSD. Values that are not set are NaN, 0 or an empty string. Setters return whether they accepted the value; a
// rejected one changes nothing. Records own their members, and each satellite family derives its own from them.
class TESSARIN_API RSDRecords {
public:
    // Unknown is -1, so PassAscending is 0 and PassDescending is 1. A zero-initialized value
    // therefore means ascending, not unknown.
    enum SatellitePassDirection : int32_t { PassUnknown = -1, PassAscending, PassDescending };
    // The order of lines or samples over time.
    enum TimeOrdering : int32_t { OrderUnknown = -1, OrderDecreasing, OrderIncreasing };

    using Numbers = std::vector<double>;
    using Texts = std::vector<std::string>;
    // Owning list. Entries may be null, so code that reads a list tests each pointer before using
    // it.
    template<typename Entry> using List = std::vector<std::unique_ptr<Entry>>;

protected:
    // Lower limit for values that must be positive: anything up to 1e-16 counts as zero.
    static constexpr double tiny = 1e-16;

    // NaN is the only value refused; infinities and negative numbers pass. The comma expression
    // stores the value and yields true, a form that the setters below share.
    static bool setNumber(double value, double& field) { return !std::isnan(value) && (field = value, true); }
    // The limit itself is refused. NaN compares false and is refused too, and in both cases the
    // field stays as it was.
    static bool setIfAbove(double limit, double value, double& field) { return value > limit && (field = value, true); }
    // As above, but the limit itself is accepted, which suits values where 0 is meaningful, such
    // as an overlap.
    static bool setIfAtLeast(double limit, double value, double& field) { return value >= limit && (field = value, true); }
    // Callers name the type, as in setCount<size_t>(2, lines, numberOfLines). Otherwise the
    // literal would be deduced as int and conflict with the type of the field.
    template<typename Count> static bool setCount(Count minCount, Count value, Count& field) {
        return value >= minCount && (field = value, true);
    }
    // An empty string never overwrites an earlier text, so a field cannot be emptied with this
    // function.
    static bool setText(const std::string& value, std::string& field) { return !value.empty() && (field = value, true); }
    static bool setDirection(const std::string& value, std::string& field) { return isDirection(value) && (field = value, true); }
    static bool isDirection(const std::string& value);  // "Left" or "Right"
    static bool holdsNoNaN(const Numbers& values);
    static std::string trimmed(const std::string& value);  // only if it begins or ends with a space

public:
    // Set keeps both members in step. As an aggregate it can also be filled directly with a text
    // and a number, and then nothing guarantees that they describe the same time.
    struct TESSARIN_API UTCTime {  // a UTC string, and the same time as a Modified Julian Date
        std::string text;
        double mjd = NAN;

        bool Set(const std::string& utc);
        // Both parts are required. An mjd that is still NaN fails the comparison.
        bool IsValid() const { return !text.empty() && mjd >= 0; }
    };

    // Base of the records. Derived classes implement check, and users call Validate. As check is
    // pure virtual, a class that does not define it cannot be created.
    class TESSARIN_API Record {
    public:
        virtual ~Record() = default;
        // Only success is remembered: after false, the next call runs check again, so a record can
        // be completed and then pass. Setters do not clear the flag, so validate after the record
        // is filled.
        bool Validate() { return validated || (validated = check()); }  // a record that has passed is not checked again

    protected:
        Record() = default;
        virtual bool check() = 0;

    private:
        bool validated = false;
    };

    // Coefficients of one Doppler polynomial with their two times. It is filled once, then
    // validated; Reset makes it reusable. It is not a Record, because here a failed validation is
    // remembered as well. The unique_ptr makes it movable but not copyable.
    class TESSARIN_API DCPolynomial {
    public:
        DCPolynomial() = default;
        // Like Initialize; throws std::invalid_argument if that fails.
        DCPolynomial(double time0, double time, double*& coefficients, size_t count, bool adopt);

        // False, without a change, if there are values already. adopt: takes ownership of the array, from new[], and sets the pointer to
        // null. Throws std::invalid_argument for no coefficients and for times that are NaN or negative.
        bool Initialize(double time0, double time, double*& coefficients, size_t count, bool adopt);
        void Reset();
        bool Validate();  // the first result is kept until the next Reset; after false, Initialize works again

        double GetTime0() const { return time0; }  // the origin of the variable
        double GetTime() const { return time; }    // the azimuth time that the polynomial applies to
        // The array stays owned by this object, so the pointer is dangling after a Reset. Without
        // coefficients it is null and number is 0.
        const double* GetDCPolynomialCoefficients(size_t& number) const { number = count; return coefficients.get(); }
        size_t GetDegree() const { return count; }  // the number of coefficients

    private:
        // initialized says that values are present and not known to be bad; validated says that
        // Validate has already judged them. A failed validation clears the first and keeps the
        // second, until Initialize or Reset clears that too.
        bool initialized = false, validated = false;
        double time0 = NAN, time = NAN;
        std::unique_ptr<double[]> coefficients;
        size_t count = 0;
    };

    // The values are given once, at construction, and have no setters. The constructor is
    // protected, so only derived classes can create such a record.
    class TESSARIN_API DopplerCentroidCoefficients : public Record {
    public:
        // The pointer leads into the vector of this record and is valid only as long as the record
        // exists.
        virtual const double* GetCoefficients(size_t& count) const { count = coefficients.size(); return coefficients.data(); }
        virtual double GetSlantRangeTime() const { return slantRangeTime; }
        virtual double GetZeroDopplerTimeMJD() const { return zeroDopplerTime.mjd; }
        virtual std::string GetZeroDopplerTimeUTC() const { return zeroDopplerTime.text; }

    protected:
        // Throws std::invalid_argument without coefficients or for a string that is not a time, std::runtime_error for other invalid
        // values. If the time is also given as a number, the two are not compared.
        DopplerCentroidCoefficients(const Numbers& coefficients, double slantRangeTime, std::string zeroDopplerTimeUTC, const double* mjd);
        bool check() override;

    private:
        Numbers coefficients;
        double slantRangeTime;
        UTCTime zeroDopplerTime;
    };

    // Base class of the estimates of the Doppler centroid and of its rate.
    class TESSARIN_API DopplerEstimate : public Record {
    public:
        std::string GetAzimuthTime() const { return azimuthTime.text; }
        double GetAzimuthTimeMJD() const { return azimuthTime.mjd; }
        int64_t GetBurstIndex() const { return burstIndex; }  // -1 when unset
        virtual bool SetAzimuthTime(const std::string& utc) { return azimuthTime.Set(utc); }
        // Indices start at 0. A negative index is refused, so an index that was set cannot be
        // returned to the unset -1.
        virtual bool SetBurstIndex(int64_t index) { return setCount<int64_t>(0, index, burstIndex); }

    protected:
        // Common part of the check: a valid azimuth time and a positive origin. The derived
        // estimates test their coefficients and then call this. The burst index may remain unset,
        // as in products without bursts.
        bool check() override { return azimuthTime.IsValid() && timeOrigin > 0; }

        // Set through the differently named setters of the derived classes, which both require
        // more than 0.
        double timeOrigin = NAN;  // two-way slant range time, in seconds

    private:
        UTCTime azimuthTime;
        int64_t burstIndex = -1;
    };

    // Holds two polynomials for the same azimuth time, one measured from the data and one computed
    // from the orbit.
    class TESSARIN_API DopplerCentroidEstimate : public DopplerEstimate {
    public:
        virtual double Get2WaySLTimeOriginForDCEstimate() const { return timeOrigin; }
        virtual const Numbers& GetDCPolyEstimatedFromData() const { return fromData; }
        virtual const Numbers& GetDCPolyEstimatedFromOrbitGeom() const { return fromOrbit; }
        size_t GetSizeOfDCPolyEstimatedFromDataVector() const { return fromData.size(); }
        size_t GetSizeOfDCPolyEstimatedFromOrbitGeomVector() const { return fromOrbit.size(); }
        virtual bool Set2WaySLTimeOriginForDCEstimate(double seconds) { return setIfAbove(0, seconds, timeOrigin); }
        virtual bool SetDCPolyEstimatedFromData(const Numbers& values);
        virtual bool SetDCPolyEstimatedFromOrbitGeom(const Numbers& values);  // appends

    protected:
        // Empty lists pass, so an estimate with only one of the polynomials, or with none, can be
        // valid. Look at the size getters before using the coefficients.
        bool check() override { return holdsNoNaN(fromData) && holdsNoNaN(fromOrbit) && DopplerEstimate::check(); }

    private:
        Numbers fromData, fromOrbit;
    };

    // One polynomial of the Doppler rate at an azimuth time, with the time origin and burst index
    // of the base.
    class TESSARIN_API DopplerRateEstimate : public DopplerEstimate {
    public:
        virtual double Get2WaySLTimeOriginForDFREstimate() const { return timeOrigin; }
        virtual const Numbers& GetDopplerFrequencyRatePolyCoefficients() const { return coefficients; }
        size_t GetSizeOfDopplerRatePolyCoefficients() const { return coefficients.size(); }
        virtual bool Set2WaySLTimeOriginForDFREstimate(double seconds) { return setIfAbove(0, seconds, timeOrigin); }
        virtual bool SetDopplerFrequencyRatePolyCoefficients(const Numbers& values);

    protected:
        // Unlike the centroid estimate, this one needs at least one coefficient.
        bool check() override { return !coefficients.empty() && holdsNoNaN(coefficients) && DopplerEstimate::check(); }

    private:
        Numbers coefficients;
    };

    // The estimates for some polarisations. Getters return null if there is none for an index or a burst.
    template<typename Estimate> class EstimateList : public Record {
    public:
        const std::string& GetPolarizationIdentifiers() const { return polarizations; }
        const List<Estimate>& GetEstimates() const { return estimates; }

    protected:
        explicit EstimateList(const char* polarizations) : polarizations(polarizations) {}

        // The result still belongs to the list. Null can mean an index past the end or an entry
        // that is null.
        Estimate* at(size_t index) const { return index < estimates.size() ? estimates[index].get() : nullptr; }
        // Searches from the front and returns the first match, so with burst indices 0, 0, 1 burst
        // 0 gives the first estimate. The cast keeps the comparison signed: an unset index of -1
        // does not match burst 0, 1 and so on.
        Estimate* ofBurst(size_t burst) const {
            for (const auto& estimate : estimates)
                if (estimate && estimate->GetBurstIndex() == int64_t(burst)) return estimate.get();
            return nullptr;
        }

        std::string polarizations;
        List<Estimate> estimates;
    };

    // Gives the list functions names for the centroid. The constructor is protected and check is
    // still missing, so derived classes fill the estimates and define when the list is valid.
    class TESSARIN_API DopplerCentroid : public EstimateList<DopplerCentroidEstimate> {
    public:
        DopplerCentroidEstimate* GetDopplerCentroidEstimate(size_t index) const { return at(index); }
        DopplerCentroidEstimate* GetDopplerCentroidEstimateOfBurst(size_t burst) const { return ofBurst(burst); }
        // Returns the same list as GetEstimates of the base.
        const List<DopplerCentroidEstimate>& GetDopplerCentroidEstimateVector() const { return estimates; }

    protected:
        DopplerCentroid() : EstimateList("") {}
    };

    class TESSARIN_API DopplerRate : public EstimateList<DopplerRateEstimate> {
    public:
        DopplerRateEstimate* GetDopplerRateEstimate(size_t index) const { return at(index); }
        DopplerRateEstimate* GetDopplerRateEstimateOfBurst(size_t burst) const { return ofBurst(burst); }
        const List<DopplerRateEstimate>& GetDopplerRateEstimateVector() const { return estimates; }
        size_t GetNumOfDopplerRateEstimates() const { return estimates.size(); }

    protected:
        // The estimates start out labelled as common to the polarisations, as the rate does not
        // depend on them here.
        DopplerRate() : EstimateList("All Polarizations") {}
    };

    // Carries only the sensor name; derived classes add the actual rates.
    class TESSARIN_API AzimuthFmRate : public Record {
    public:
        const std::string& GetSensorName() const { return sensorName; }
        virtual bool SetSensorName(const std::string& name) { return setText(name, sensorName); }

    protected:
        // A derived class that does not override this never validates.
        bool check() override { return false; }  // satellite families define what is valid

    private:
        std::string sensorName;
    };

    // Time and swath that an antenna pattern belongs to. The pattern itself and check come from
    // derived classes.
    class TESSARIN_API AntennaPattern : public Record {
    public:
        double GetAzimuthTimeMJD() const { return azimuthTime.mjd; }
        std::string GetAzimuthTime() const { return azimuthTime.text; }
        std::string GetSwath() const { return swath; }
        bool SetAzimuthTime(const std::string& utc) { return azimuthTime.Set(utc); }
        bool SetSwath(const std::string& name) { return setText(name, swath); }

    private:
        UTCTime azimuthTime;
        std::string swath;
    };

    // Groups the ways in which a product can describe its position on the ground. Each of the four
    // parts is optional and null when absent. Averages, the bounding box and the tie points come
    // from the grid alone; the other parts are only handed out.
    class TESSARIN_API GeographicInformation : public Record {
    public:
        // An ellipsoid with the terrain height that was used. It is created through the New
        // function, which validates it, and there are no setters, so an instance from there stays
        // valid.
        class TESSARIN_API EllipsoidParameters : public Record {
        public:
            // Null for invalid values. The axes are in metres; there are three datum shift parameters.
            static EllipsoidParameters* NewEllipsoidParameters(const std::string& name, const Numbers& datumShift, double terrainHeight,
                                                               double semiMajorAxis, double semiMinorAxis);

            double GetGeodeticTerrainHeight() const { return terrainHeight; }
            double GetSemiMajorAxis() const { return semiMajorAxis; }
            double GetSemiMinorAxis() const { return semiMinorAxis; }
            const std::string& GetEllipsoidName() const { return name; }
            const Numbers& GetDatumShiftParameters() const { return datumShift; }

        protected:
            EllipsoidParameters() = default;
            bool check() override;

        private:
            double terrainHeight = NAN, semiMajorAxis = NAN, semiMinorAxis = NAN;
            std::string name;
            Numbers datumShift;
        };

        // Placeholder for a part that is not read. Creation gives null, so users of
        // GetMapProjection must expect null.
        class TESSARIN_API MapProjection : public Record {
        public:
            static MapProjection* NewMapProjection() { return nullptr; }  // products specify one, but its values are not stored

        protected:
            bool check() override { return true; }
        };

        // Plain values, filled by name and then passed on as a whole. Unset floating-point members
        // are NaN and are found by the validation. Unset integers are 0: for the scales that is
        // invalid, but for the offsets it is an ordinary value.
        struct RationalFunctionValues {
            Numbers lineDenominator, lineNumerator, sampleDenominator, sampleNumerator;  // 20 coefficients each
            double biasError = NAN, heightOffset = NAN, heightScale = NAN, latitudeOffset = NAN, latitudeScale = NAN, lineFitQuality = NAN,
                   longitudeOffset = NAN, longitudeScale = NAN, randomError = NAN, sampleFitQuality = NAN;
            int32_t lineOffset = 0, lineScale = 0, sampleOffset = 0, sampleScale = 0;
        };

        // Sensor model that expresses line and sample each as the quotient of two polynomials of
        // ground coordinates. The offsets and scales normalise the coordinates and the results.
        // Instances from the New function have passed check and are read-only.
        class TESSARIN_API RationalFunctions : public Record {
        public:
            static RationalFunctions* NewRationalFunctions(RationalFunctionValues values);  // null for invalid values

            double GetBiasError() const { return values.biasError; }
            double GetHeightOffset() const { return values.heightOffset; }
            double GetHeightScale() const { return values.heightScale; }
            double GetLatitudeOffset() const { return values.latitudeOffset; }
            double GetLatitudeScale() const { return values.latitudeScale; }
            double GetLineFitQuality() const { return values.lineFitQuality; }
            double GetLongitudeOffset() const { return values.longitudeOffset; }
            double GetLongitudeScale() const { return values.longitudeScale; }
            double GetRandomError() const { return values.randomError; }
            double GetSampleFitQuality() const { return values.sampleFitQuality; }
            int32_t GetLineOffset() const { return values.lineOffset; }
            int32_t GetLineScale() const { return values.lineScale; }
            int32_t GetSampleOffset() const { return values.sampleOffset; }
            int32_t GetSampleScale() const { return values.sampleScale; }
            // The size of one list stands for the four, as validation requires the same size for
            // each.
            size_t GetSizeOfCoefficients() const { return values.lineDenominator.size(); }
            const Numbers& GetLineDenominatorCoefficients() const { return values.lineDenominator; }
            const Numbers& GetLineNumeratorCoefficients() const { return values.lineNumerator; }
            const Numbers& GetSampleDenominatorCoefficients() const { return values.sampleDenominator; }
            const Numbers& GetSampleNumeratorCoefficients() const { return values.sampleNumerator; }

        protected:
            RationalFunctions() = default;
            bool check() override;

        private:
            RationalFunctionValues values;
        };

        // The tie points as listed in the product. RSD::GeoLocationGrid is created from them.
        class TESSARIN_API GeoLocationGrid : public Record {
        public:
            // By image row: column, latitude, longitude and height of its points. Only RCM products fill it.
            using ImageTiePoints = std::map<double, std::vector<std::tuple<double, double, double, double>>>;

            // Null unless there are at least four points, in lists of equal length, that span an area.
            static GeoLocationGrid* NewGeoLocationGrid(const Numbers& heights, const Numbers& latitudes, const Numbers& longitudes,
                                                       const Numbers& columns, const Numbers& rows);

            virtual double GetAverageEllipsoidalHeight() const { return averageHeight; }
            virtual const Numbers& GetEllipsoidalHeights() const { return heights; }
            virtual const Numbers& GetGeodeticLatitudes() const { return latitudes; }
            virtual const Numbers& GetGeodeticLongitudes() const { return longitudes; }
            // False if the box does not pass the validation; the outputs are written in any case.
            virtual bool GetImageBoundingBox(double& north, double& east, double& south, double& west) const;
            virtual const Numbers& GetImageColumns() const { return columns; }
            virtual const Numbers& GetImageRows() const { return rows; }
            virtual const ImageTiePoints& GetImageTiePointsMap() const { return tiePoints; }

        protected:
            // For derived classes that fill the lists themselves. The average and the box stay NaN
            // until the two functions below have run.
            GeoLocationGrid() = default;
            // Throws std::invalid_argument.
            GeoLocationGrid(const Numbers& heights, const Numbers& latitudes, const Numbers& longitudes, const Numbers& columns,
                            const Numbers& rows);
            bool check() override;
            // Stores the mean of the heights, for example 15 for {10, 20}. Without heights it
            // stores NaN and returns false.
            virtual bool ComputeAverageEllipsoidalHeight();
            // Stores the extremes of the coordinates. Returns false, with the four extremes set to
            // NaN, for fewer than four points or without an extent in both directions.
            virtual bool FindMaxMinLatLon();

            // This and the box are derived from the lists and are not updated by themselves;
            // compute them again after changing a list.
            double averageHeight = NAN;
            double maxLatitude = NAN, maxLongitude = NAN, minLatitude = NAN, minLongitude = NAN;
            ImageTiePoints tiePoints;
            // Parallel lists: the entries with the same index describe one tie point.
            Numbers heights, latitudes, longitudes, columns, rows;
        };

        virtual double GetAverageEllipsoidalHeight() const { return grid ? grid->GetAverageEllipsoidalHeight() : NAN; }
        virtual bool GetImageBoundingBox(double& north, double& east, double& south, double& west) const;  // NaN without a grid
        // Null means that there is no grid, while an empty map means a grid without tie points by
        // row. The pointer is valid as long as the grid exists.
        virtual const GeoLocationGrid::ImageTiePoints* GetImageTiePointsMap() const {
            return grid ? &grid->GetImageTiePointsMap() : nullptr;
        }
        const EllipsoidParameters* GetEllipsoidParameters() const { return ellipsoid.get(); }
        const GeoLocationGrid* GetGeoLocationGrid() const { return grid.get(); }
        const MapProjection* GetMapProjection() const { return mapProjection.get(); }
        const RationalFunctions* GetRationalFunctions() const { return rationalFunctions.get(); }

    protected:
        // Filled by derived classes. The getters hand out plain pointers, so these parts must not
        // be replaced while someone still uses them.
        std::unique_ptr<EllipsoidParameters> ellipsoid;
        std::unique_ptr<GeoLocationGrid> grid;
        std::unique_ptr<MapProjection> mapProjection;
        std::unique_ptr<RationalFunctions> rationalFunctions;
    };

    // Centre frequency and looking direction of the radar. The validation functions cover one
    // value each, so that the check of a derived class can combine or replace them.
    class TESSARIN_API RadarParameters : public Record {
    public:
        double GetRadarCenterFrequency() const { return centerFrequency; }  // Hz
        const std::string& GetAntennaPointingDirection() const { return pointing; }
        // Accepts just the two direction constants, compared exactly, so other spelling or extra
        // blanks are refused.
        virtual bool SetAntennaPointingDirection(const std::string& direction) { return setDirection(direction, pointing); }
        virtual bool SetRadarCenterFrequency(double frequency) { return setIfAbove(0, frequency, centerFrequency); }

    protected:
        virtual bool ValidateAntennaPointingDirection() const { return isDirection(pointing); }
        virtual bool ValidateRadarCenterFrequency() const { return centerFrequency > 0; }

    private:
        double centerFrequency = NAN;
        std::string pointing;
    };

    // Adds nothing to Record; it gives the content of the satellite families a common type to be
    // held by.
    class TESSARIN_API RawDataAttributes : public Record {};
    class TESSARIN_API AttitudeInformation : public Record {};

    // State vectors of the orbit and the timing of the image lines. Both are needed together:
    // NewOrbitStateVectors combines the vectors with the time of the first line, the line interval
    // and the number of lines.
    class TESSARIN_API OrbitInformation : public Record {
    public:
        // The list holds raw pointers that this record owns, so they are deleted here.
        ~OrbitInformation() override { OrbitStateVector::DeleteOrbitStateVectorList(stateVectors); }
        // A copy would hold the same raw pointers, and both destructors would delete them.
        OrbitInformation(const OrbitInformation&) = delete;
        OrbitInformation& operator=(const OrbitInformation&) = delete;

        virtual bool GetFirstAndLastLineTimesOfStateVectors(double& first, double& last) const;  // NaN without vectors
        bool IsSatelliteWithinOrbitTube() const { return withinOrbitTube; }
        double GetLineTimeIntervalMJD() const { return lineTimeIntervalMJD; }
        double GetTimeFirstLineMJD() const { return timeFirstLine.mjd; }
        const std::string& GetTimeFirtLine() const { return timeFirstLine.text; }
        size_t GetNumberOfLines() const { return numberOfLines; }
        const std::string& GetOrbitDataFileName() const { return orbitDataFileName; }
        const std::string& GetOrbitDataSource() const { return orbitDataSource; }
        const std::string& GetPassDirection() const { return passDirection; }
        const std::vector<OrbitStateVector*>& GetOrbitStateVectorList() const { return stateVectors; }
        // Reads the values as they are, without calling Validate on the record first.
        static OrbitStateVectors* NewOrbitStateVectors(const OrbitInformation& orbit);  // null if the values are not a valid orbit

        void SetIsSatelliteWithinOrbitTubeTo(bool within) { withinOrbitTube = within; }
        // In days, as the name says: an interval of 0.001 s is about 1.157e-8. Zero is accepted,
        // NaN and negative values are not.
        virtual bool SetLineTimeIntervalMJD(double days) { return setIfAtLeast(0, days, lineTimeIntervalMJD); }
        virtual bool SetOrbitDataFileName(const std::string& name) { return setText(name, orbitDataFileName); }
        virtual bool SetOrbitDataSource(const std::string& source) { return setText(source, orbitDataSource); }
        virtual bool SetPassDirection(const std::string& direction) { return setText(direction, passDirection); }
        // Two lines are the least for which a line interval has a meaning.
        virtual bool SetNumBerOfLine(size_t lines) { return setCount<size_t>(2, lines, numberOfLines); }
        // Sets the text and the MJD together, so the two getters for this time agree.
        virtual bool SetTimeFirstLine(const std::string& utc) { return timeFirstLine.Set(utc); }

    protected:
        OrbitInformation() = default;
        // Derived classes fill the list and can call this from their check. Null entries make it
        // fail.
        virtual bool ValidateOrbitStateVectors() const;  // eight or more, each of them valid

        std::vector<OrbitStateVector*> stateVectors;

    private:
        // A product that says nothing about the orbit tube counts as inside it.
        bool withinOrbitTube = true;
        double lineTimeIntervalMJD = NAN;
        UTCTime timeFirstLine;
        size_t numberOfLines = 0;
        std::string orbitDataFileName, orbitDataSource, passDirection;
    };

    // Combines the two descriptions of the satellite's movement. Either may be null, and the pass
    // direction is answered from the orbit.
    class TESSARIN_API OrbitAndAttitude : public Record {
    public:
        const AttitudeInformation* GetAttitudeInformation() const { return attitude.get(); }
        const OrbitInformation* GetOrbitInformation() const { return orbit.get(); }
        const std::string& GetSatellitePassDirection() const { return orbit ? orbit->GetPassDirection() : SARSysCnst::EMPTY_STR; }

    protected:
        std::unique_ptr<AttitudeInformation> attitude;
        std::unique_ptr<OrbitInformation> orbit;
    };

    // Describes where the data come from: satellite, sensor, radar and orbit. Several getters
    // reach through two levels, for example to the orbit by way of orbitAndAttitude, and cope with
    // null at each level. The setters are protected, so the content is fixed once a derived class
    // has read it.
    class TESSARIN_API SourceAttributes : public Record {
    public:
        virtual const std::string& GetAntennaPointingDirection() const;
        virtual bool GetFirstAndLastLineTimesOfStateVectors(double& first, double& last) const;  // NaN without an orbit
        // Null if the product has no orbit section. The pointer belongs to this record.
        virtual const OrbitAndAttitude* GetOrbitAndAttitude() const { return orbitAndAttitude.get(); }
        virtual const std::string& GetPolarizatonDataMode() const { return polarizationDataMode; }
        virtual const RadarParameters* GetRadarParameters() const { return radarParameters.get(); }
        virtual const RawDataAttributes* GetRawDataAttributes() const { return rawDataAttributes.get(); }
        virtual const std::string& GetSatellite() const { return satellite; }
        virtual const std::string& GetSatellitePassDirection() const;
        virtual const std::string& GetSensor() const { return sensor; }

    protected:
        // Blanks around the mode are removed before it is stored.
        virtual bool SetPolarizationDataMode(const std::string& mode);
        virtual bool SetSatellite(const std::string& name);  // clears it if the satellite family does not know the name
        virtual bool SetSensor(const std::string& name) { return setText(name, sensor); }
        // Examines the stored satellite name; SetSatellite calls it right after storing one.
        virtual bool ValidateSatellite() const = 0;

        std::unique_ptr<OrbitAndAttitude> orbitAndAttitude;
        std::unique_ptr<RadarParameters> radarParameters;
        std::unique_ptr<RawDataAttributes> rawDataAttributes;
        std::string polarizationDataMode, satellite, sensor;
    };

    // Size, viewing geometry and statistics of one image. The values are set one by one, and
    // relations between them, such as near edge below far edge, are tested only by check.
    class TESSARIN_API ImageAttributes : public Record {
    public:
        using Statistics = std::map<std::string, std::tuple<double, double, double>>;

        virtual double GetIncidenceAngleFarRange() const { return incidenceAngleFarRange; }
        virtual double GetIncidenceAngleNearRange() const { return incidenceAngleNearRange; }
        virtual bool GetIsSLCData() const { return isSLC; }
        virtual int64_t GetLineOffset() const { return lineOffset; }
        virtual size_t GetNumberOfLines() const { return numberOfLines; }
        virtual size_t GetNumberOfsamples() const { return numberOfSamples; }
        virtual int64_t GetSampleOffset() const { return sampleOffset; }
        virtual double GetSlantRangeFarEdge() const { return slantRangeFarEdge; }
        virtual double GetSlantRangeNearEdge() const { return slantRangeNearEdge; }
        virtual const Statistics& GetDataStatisticsMean() const { return mean; }
        virtual const Statistics& GetDataStatisticsStandardDeviation() const { return standardDeviation; }

        void SetIsSLCDataTo(bool slc) { isSLC = slc; }
        // Accepts angles between 0 and 90 degrees without the limits themselves: 35 is stored, 0
        // and 90 are refused. NaN already fails the first comparison. The order of near and far
        // angle is not examined here.
        virtual bool SetIncidenceAngleFarRange(double degrees) { return degrees < 90 && setIfAbove(0, degrees, incidenceAngleFarRange); }
        virtual bool SetIncidenceAngleNearRange(double degrees) { return degrees < 90 && setIfAbove(0, degrees, incidenceAngleNearRange); }
        // Tests this edge alone, so the edges can be set in either order; ValidateSlantRangeEdges
        // compares them later.
        virtual bool SetSlantRangeFarEdge(double metres) { return setIfAbove(0, metres, slantRangeFarEdge); }
        virtual bool SetSlantRangeNearEdge(double metres) { return setIfAbove(0, metres, slantRangeNearEdge); }
        // Accepts every value, since an offset may be negative or 0.
        virtual bool SetLineOffset(int64_t lines) { lineOffset = lines; return true; }
        virtual bool SetNumberOfLines(size_t lines) { return setCount<size_t>(3, lines, numberOfLines); }
        virtual bool SetNumberOfsamples(size_t samples) { return setCount<size_t>(3, samples, numberOfSamples); }
        virtual bool SetSampleOffset(int64_t samples) { sampleOffset = samples; return true; }

    protected:
        bool check() override;
        virtual bool ValidateIncidenceAngles() const {
            return SARUtil::ValidIncidenceAngles(incidenceAngleFarRange, incidenceAngleNearRange);
        }
        virtual bool ValidateNumberOfLinesSamples() const { return numberOfLines >= 2 && numberOfSamples >= 2; }
        virtual bool ValidatePixelDataStatistics() const = 0;
        // The far edge must be strictly beyond the near one: 800000 and 850000 pass, equal edges
        // fail. An edge that is still NaN fails as well.
        virtual bool ValidateSlantRangeEdges() const { return slantRangeNearEdge > tiny && slantRangeFarEdge > slantRangeNearEdge; }

        bool isSLC = false;
        double incidenceAngleFarRange = NAN, incidenceAngleNearRange = NAN, slantRangeFarEdge = NAN, slantRangeNearEdge = NAN;
        int64_t lineOffset = 0, sampleOffset = 0;
        Statistics mean, standardDeviation;
        size_t numberOfLines = 0, numberOfSamples = 0;
    };

    // A scene with its images. The size, angles and SLC flag are separate members and are not
    // derived from the images here, so a derived class has to fill them consistently.
    class TESSARIN_API SceneAttributes : public Record {
    public:
        // Null for an index past the end; the image stays owned by the scene.
        virtual const ImageAttributes* GetImageAttributes(size_t index) const {
            return index < images.size() ? images[index].get() : nullptr;
        }
        virtual const List<ImageAttributes>& GetImageAttributesVector() const { return images; }
        virtual size_t GetNumberOfLines() const { return numberOfLines; }
        virtual size_t GetNumberOfSamples() const { return numberOfSamples; }
        bool IsSLC() const { return isSLC; }
        double GetIncidenceAngleFarRange() const { return incidenceAngleFarRange; }
        double GetIncidenceAngleMidRange() const { return incidenceAngleMidRange; }
        double GetIncidenceAngleNearRange() const { return incidenceAngleNearRange; }

    protected:
        virtual bool ValidateNumberOfLinesAndSamples() const { return numberOfLines >= 2 && numberOfSamples >= 2; }

        bool isSLC = false;
        double incidenceAngleFarRange = NAN, incidenceAngleMidRange = NAN, incidenceAngleNearRange = NAN;
        size_t numberOfLines = 0, numberOfSamples = 0;
        List<ImageAttributes> images;
    };

    // Describes the stored samples: their type, bit depths, spacing and order in time. There are
    // no public setters; derived classes fill the members.
    class TESSARIN_API RasterAttributes : public Record {
    public:
        virtual size_t GetBitsPerSampleMapSize() const { return bitsPerSampleMapSize; }
        // The answer is fixed and does not look at lineTimeOrdering. A family whose lines can run
        // against time must override it, and the same holds for the samples.
        virtual TimeOrdering LineNumbersIncreaseWithAzimuthTime() const { return OrderIncreasing; }
        virtual TimeOrdering SampleNumbersIncreaseWithRangeTime() const { return OrderIncreasing; }
        bool IsComplexData() const { return complexData; }
        bool IsMagnitudeDetectedData() const { return magnitudeDetected; }
        bool IsMixedData() const { return mixedData; }
        double GetSampledLineSpacing() const { return lineSpacing; }
        double GetSampledLineSpacingTime() const { return lineSpacingTime; }
        double GetSampledPixelSpacing() const { return pixelSpacing; }
        double GetSampledPixelSpacingTime() const { return pixelSpacingTime; }
        size_t GetBitsPersampleComplexImaginaryPart() const { return bitsImaginary; }
        size_t GetBitsPersampleComplexRealPart() const { return bitsReal; }
        size_t GetBitsPersampleMagnitudeDetected() const { return bitsMagnitude; }
        const std::string& GetDataType() const { return dataType; }
        const std::string& GetLineTimeOrdering() const { return lineTimeOrdering; }
        const std::string& GetPixelTimeOrdering() const { return pixelTimeOrdering; }
        const std::string& GetSampleType() const { return sampleType; }

    protected:
        // Tests the spacing in distance. The spacing in time has no test in this class.
        virtual bool ValidateSampledLineSpacing() const { return lineSpacing > tiny; }
        virtual bool ValidateSampledPixelSpacing() const { return pixelSpacing > tiny; }

        // Independent flags; nothing here prevents two of them from being set.
        bool complexData = false, magnitudeDetected = false, mixedData = false;
        // Line and pixel spacing are each kept twice, as a distance and as a time. They are not
        // converted into each other here.
        double lineSpacing = NAN, lineSpacingTime = NAN, pixelSpacing = NAN, pixelSpacingTime = NAN;
        size_t bitsImaginary = 0, bitsReal = 0, bitsMagnitude = 0, bitsPerSampleMapSize = 0;
        std::string dataType, lineTimeOrdering, pixelTimeOrdering, satellitePassDirection, productType, sampleType;
    };

    // Joins the description of the raster with that of its position on the ground, and forwards
    // questions to the two parts so that callers need not test them for null. Numbers are then
    // NaN, pointers null and the box NaN with false.
    class TESSARIN_API ImageReferenceAttributes : public Record {
    public:
        virtual double GetAverageEllipsoidalHeight() const { return geography ? geography->GetAverageEllipsoidalHeight() : NAN; }
        virtual const GeographicInformation::EllipsoidParameters* GetEllipsoidParameters() const;
        virtual const GeographicInformation::GeoLocationGrid* GetGeoLocationGrid() const;
        virtual bool GetImageBoundingBox(double& north, double& east, double& south, double& west) const;
        // Null without geography and also without a grid, as both levels answer with null.
        virtual const GeographicInformation::GeoLocationGrid::ImageTiePoints* GetImageTiePointsMap() const;
        virtual const std::string& GetLineTimeOrdering() const { return raster ? raster->GetLineTimeOrdering() : SARSysCnst::EMPTY_STR; }
        virtual const GeographicInformation::MapProjection* GetMapProjection() const;
        virtual const std::string& GetPixelTimeOrdering() const { return raster ? raster->GetPixelTimeOrdering() : SARSysCnst::EMPTY_STR; }
        virtual const GeographicInformation::RationalFunctions* GetRationalFunctions() const;
        // Not forwarded to the raster as other values are: each derived class has to say where its
        // spacing comes from.
        virtual double GetSampledLineSpacing() const = 0;
        virtual double GetSampledPixelSpacing() const = 0;
        virtual const std::string& GetSampleType() const { return raster ? raster->GetSampleType() : SARSysCnst::EMPTY_STR; }
        // Answers by itself and does not ask the raster. A family that overrides the order in
        // RasterAttributes must do so here too, or the two answers differ.
        virtual TimeOrdering LineNumbersIncreaseWithAzimuthTime() const { return OrderIncreasing; }
        virtual TimeOrdering SampleNumbersIncreaseWithRangeTime() const { return OrderIncreasing; }
        const GeographicInformation* GetGeographicInformation() const { return geography.get(); }
        const RasterAttributes* GetRasterAttributes() const { return raster.get(); }

    protected:
        virtual bool SetProductFormat(const std::string& format) { productFormat = format; return !format.empty(); }
        virtual bool ValidateProductFormat() const { return !productFormat.empty(); }

        std::unique_ptr<GeographicInformation> geography;
        std::unique_ptr<RasterAttributes> raster;
        std::string productFormat;
    };

    // Describes how the product was made: general processing, azimuth timing, chirps and the
    // conversion between slant and ground range. Parts may be null, and the getters then answer
    // with NaN or an empty text.
    class TESSARIN_API ImageGenerationParameters : public Record {
    public:
        // Who processed the product, when and how. Free texts lose their outer blanks; the product
        // type is stored as given.
        class TESSARIN_API GeneralProcessingInfo : public Record {
        public:
            // Null if the time is invalid, or a product type or polarisations are missing. The other strings may be empty.
            static GeneralProcessingInfo* NewGeneralProcessingInfo(const std::string& facility, const std::string& mode,
                const std::string& priority, const std::string& time, const std::string& productType, const std::string& softwareVersion,
                const Texts& polarizations);

            double GetProcessingTimeMJD() const { return time.mjd; }
            const std::string& GetProcessingFacilityName() const { return facility; }
            const std::string& GetProcessingMode() const { return mode; }
            const std::string& GetProcessingPriority() const { return priority; }
            const std::string& GetProductType() const { return productType; }
            const std::string& GetSoftwareVersion() const { return softwareVersion; }
            // Polarisations accumulate in the order in which they were added, and duplicates are
            // kept.
            const Texts& GetProductPolarizations() const { return polarizations; }

            virtual bool SetProductPolarizations(const Texts& values);  // appends those that are not empty
            virtual bool SetProcessingFacilityName(const std::string& value) { return setTrimmed(value, facility); }
            virtual bool SetProcessingMode(const std::string& value) { return setTrimmed(value, mode); }
            virtual bool SetProcessingPriority(const std::string& value) { return setTrimmed(value, priority); }
            virtual bool SetProcessingTime(const std::string& utc) { return time.Set(utc); }
            // Not trimmed, unlike the other texts: a product type with outer blanks keeps them.
            virtual bool SetProductType(const std::string& value) { return setText(value, productType); }
            virtual bool SetSoftwareVersion(const std::string& value) { return setTrimmed(value, softwareVersion); }

        protected:
            GeneralProcessingInfo() = default;
            // Throws std::invalid_argument.
            GeneralProcessingInfo(const std::string& facility, const std::string& mode, const std::string& priority,
                const std::string& time, const std::string& productType, const std::string& softwareVersion, const Texts& polarizations);
            // Tests only that no polarisation is empty. Time and product type are enforced by the
            // constructor, so a derived class that starts from the default constructor has to test
            // them itself.
            bool check() override;

        private:
            static bool setTrimmed(const std::string& value, std::string& field);  // accepts an empty value, which changes nothing

            UTCTime time;
            std::string facility, mode, priority, productType, softwareVersion;
            Texts polarizations;
        };

        // Zero-Doppler times of the first and last line, and the number of lines processed. It has
        // no check, so derived classes decide which values are required.
        class TESSARIN_API SARProcessingInfo : public Record {
        public:
            double GetZeroDopplerTimeFirstLineMJD() const { return firstLine.mjd; }
            double GetZeroDopplerTimeLastLineMJD() const { return lastLine.mjd; }
            const std::string& GetZeroDopplerTimeFirstLine() const { return firstLine.text; }
            const std::string& GetZeroDopplerTimeLastLine() const { return lastLine.text; }
            // The counts are unsigned here although the setter takes int; it refuses anything
            // below 2 before converting.
            const std::map<std::string, size_t>& GetNumberOfLinesProcessed() const { return linesProcessed; }  // by polarisation

            virtual bool SetNumberOfLinesProcessed(const std::map<std::string, int>& lines);  // stops at a count below 2
            virtual bool SetZeroDopplerTimeFirstLine(const std::string& utc) { return firstLine.Set(utc); }
            virtual bool SetZeroDopplerTimeLastLine(const std::string& utc) { return lastLine.Set(utc); }

        protected:
            virtual bool ValidateZeroDopplerTimeFirstAndLastLines() const;  // the first line must be later than the last

            UTCTime firstLine, lastLine;
            std::map<std::string, size_t> linesProcessed;
        };

        // Base of the chirps of the families. AddChirp relies on Validate, and so on the check of
        // the derived class.
        class TESSARIN_API Chirp : public Record {};

        // Polynomials that convert between slant and ground range at one azimuth time. A product
        // can have several for different times, kept in conversions. The direction from ground to
        // slant is required; the other may stay empty.
        class TESSARIN_API SlantRangeToGroundRange : public Record {
        public:
            // Null for invalid values.
            static SlantRangeToGroundRange* NewSlantRangeToGroundRange(double groundRangeOrigin, double slantRangeTime,
                                                                       const std::string& azimuthTime, const Numbers& groundToSlant);

            double GetGroundRangeOrigin() const { return groundRangeOrigin; }
            double GetTwoWaySlantRangeTimeToFirstSample() const { return slantRangeTime; }
            double GetZeroDopplerAzimuthTimeMJD() const { return azimuthTime.mjd; }
            const std::string& GetZeroDopplerAzimuthTime() const { return azimuthTime.text; }
            virtual const Numbers& GetGroundRangeToSlantRangeCoefficients() const { return groundToSlant; }
            // Needs either a set origin or coefficients; with neither it is NaN.
            virtual double GetSlantRangeOrigin() const;  // the first coefficient, if no origin is set
            virtual const Numbers& GetSlantRangeToGroundRangeCoefficients() const { return slantToGround; }
            // Both functions append the values up to the first NaN.
            virtual bool PopulateGroundToSlantRangeCoefficients(const Numbers& values) { return append(values, groundToSlant); }
            virtual bool PopulateSlantRangeToGroundCoefficients(const Numbers& values) { return append(values, slantToGround); }
            // Any number is accepted, including 0 and negative ones, as the origin is only a
            // reference position.
            virtual bool SetGroundRangeOrigin(double metres) { return setNumber(metres, groundRangeOrigin); }
            // The limit is the same as in GetSlantRangeOrigin, so an accepted origin is also the
            // one returned.
            virtual bool SetSlantRangeOrigin(double metres) { return setIfAbove(1e-10, metres, slantRangeOrigin); }
            virtual bool SetTwoWaySlantRangeTimeToFirstSample(double seconds) { return setIfAbove(tiny, seconds, slantRangeTime); }
            virtual bool SetZeroDopplerAzimuthTime(const std::string& utc) { return azimuthTime.Set(utc); }

        protected:
            SlantRangeToGroundRange() = default;
            // Throws std::invalid_argument.
            SlantRangeToGroundRange(double groundRangeOrigin, double slantRangeTime, const std::string& azimuthTime,
                                    const Numbers& groundToSlant);
            bool check() override;
            // Virtual, so that a family can demand more, such as a certain number of coefficients.
            // The constructor, however, uses the version of this class.
            virtual bool ValidateGroundToSlantRangeCoefficients() const { return !groundToSlant.empty() && holdsNoNaN(groundToSlant); }

        private:
            // Returns true only if the whole list was appended; false can still mean that a part
            // of it was.
            static bool append(const Numbers& values, Numbers& list);

            double groundRangeOrigin = NAN, slantRangeOrigin = NAN, slantRangeTime = NAN;
            UTCTime azimuthTime;
            Numbers groundToSlant, slantToGround;
        };

        // Mean over the conversion records. It is also NaN when there are no records, so test the
        // result before using it.
        virtual double GetAverageSlantRangeOrigin() const;  // NaN when one record has none
        virtual const std::string& GetProductType() const { return general ? general->GetProductType() : SARSysCnst::EMPTY_STR; }
        const Texts& GetProductPolarizations() const;
        // Empty text for an index past the end or a null record.
        virtual std::string GetZeroDopplerAzimuthTimeOfLine(size_t record) const;
        // Returned by value, so the text remains usable after the record is gone.
        virtual std::string GetZeroDopplerAzimuthTimeOfTheFirstLine() const {
            return sar ? sar->GetZeroDopplerTimeFirstLine() : std::string();
        }
        virtual double GetZeroDopplerAzimuthTimeOfTheFirstLineMJD() const { return sar ? sar->GetZeroDopplerTimeFirstLineMJD() : NAN; }
        virtual std::string GetZeroDopplerAzimuthTimeOfTheLastLine() const {
            return sar ? sar->GetZeroDopplerTimeLastLine() : std::string();
        }
        virtual double GetZeroDopplerAzimuthTimeOfTheLastLineMJD() const { return sar ? sar->GetZeroDopplerTimeLastLineMJD() : NAN; }
        // A value of this record, set by derived classes. The conversion records have their own
        // times, which are not consulted.
        double GetTwoWaySlantRangeTimeToFirstSample() const { return slantRangeTime; }
        const List<SlantRangeToGroundRange>& GetSlantRangeToGroundRangeVector() const { return conversions; }
        size_t GetNumberOfSlantRangeToGroundRangeVector() const { return conversions.size(); }

    protected:
        // The chirp must pass Validate. After false, *chirp is unchanged and still belongs to the
        // caller.
        virtual bool AddChirp(const std::string& name, Chirp** chirp);  // takes ownership of valid ones with new names; sets *chirp to null
        virtual bool ContainChirp(const std::string& name) const { return chirps.contains(name); }

        double slantRangeTime = NAN;
        std::unique_ptr<GeneralProcessingInfo> general;
        std::unique_ptr<SARProcessingInfo> sar;
        // By name; AddChirp enters only chirps that are not null.
        std::map<std::string, std::unique_ptr<Chirp>> chirps;
        List<SlantRangeToGroundRange> conversions;
    };

    // Processing parameters of one swath. Pairs are azimuth, then range; a pair is accepted or rejected as a whole.
    class TESSARIN_API SwathProcParams : public Record {
    public:
        double GetLookBandWidthAzimuth() const { return lookBandwidth.azimuth; }
        double GetLookBandWidthRange() const { return lookBandwidth.range; }
        double GetLookOverlapAzimuth() const { return lookOverlap.azimuth; }
        double GetLookOverlapRange() const { return lookOverlap.range; }
        double GetProcessingBandWidthAzimuth() const { return processingBandwidth.azimuth; }
        double GetProcessingBandWidthRange() const { return processingBandwidth.range; }
        double GetProcessorScalingFactor() const { return scalingFactor; }
        double GetTotalBandWidthAzimuth() const { return totalBandwidth.azimuth; }
        double GetTotalBandWidthRange() const { return totalBandwidth.range; }
        double GetWindowCoeffAzimuth() const { return windowCoefficient.azimuth; }
        double GetWindowCoeffRange() const { return windowCoefficient.range; }
        SARSysCnst::Sensor GetSensorCode() const { return sensor; }
        size_t GetNumberOfLooksAzimuth() const { return looksAzimuth; }
        size_t GetNumberOfLooksRange() const { return looksRange; }
        const std::string& GetBand() const { return band; }
        std::string GetSwath() const { return swath; }
        const std::string& GetWindowTypeAzimuth() const { return windowTypeAzimuth; }
        const std::string& GetWindowTypeRange() const { return windowTypeRange; }
        bool GetNumberOfLooks(size_t& azimuth, size_t& range) const;
        bool GetWindowType(std::string& azimuth, std::string& range) const;

        // Both values are tested before either is stored: (5, 0) is refused and leaves the earlier
        // pair whole.
        bool SetLookBandWidth(double azimuth, double range) { return setPair(above, azimuth, range, lookBandwidth); }
        // Setting one direction alone can leave the other at NaN. The record accepts that for the
        // moment, but check fails until both are set.
        bool SetLookBandWidthAzimuth(double value) { return setIfAbove(0, value, lookBandwidth.azimuth); }
        bool SetLookBandWidthRange(double value) { return setIfAbove(0, value, lookBandwidth.range); }
        // An overlap of 0 is allowed, for looks that do not overlap.
        bool SetLookOverlap(double azimuth, double range) { return setPair(notBelow, azimuth, range, lookOverlap); }
        bool SetLookOverlapAzimuth(double value) { return setIfAtLeast(0, value, lookOverlap.azimuth); }
        bool SetLookOverlapRange(double value) { return setIfAtLeast(0, value, lookOverlap.range); }
        bool SetProcessingBandWidth(double azimuth, double range) { return setPair(above, azimuth, range, processingBandwidth); }
        bool SetProcessingBandWidthAzimuth(double value) { return setIfAbove(0, value, processingBandwidth.azimuth); }
        bool SetProcessingBandWidthRange(double value) { return setIfAbove(0, value, processingBandwidth.range); }
        bool SetProcessorScalingFactor(double value) { return setIfAbove(0, value, scalingFactor); }
        bool SetTotalBandWidth(double azimuth, double range) { return setPair(above, azimuth, range, totalBandwidth); }
        bool SetTotalBandWidthAzimuth(double value) { return setIfAbove(0, value, totalBandwidth.azimuth); }
        bool SetTotalBandWidthRange(double value) { return setIfAbove(0, value, totalBandwidth.range); }
        // Accepts any number, including 0 and negative ones, because the valid range depends on
        // the window type.
        bool SetWindowCoefficients(double azimuth, double range) { return setPair(any, azimuth, range, windowCoefficient); }
        bool SetWindowCoeffAzimuth(double value) { return setNumber(value, windowCoefficient.azimuth); }
        bool SetWindowCoeffRange(double value) { return setNumber(value, windowCoefficient.range); }
        // Zero means unset and is refused for either direction; one look is the minimum.
        bool SetNumberOfLooks(size_t azimuth, size_t range) {
            return azimuth && range && (looksAzimuth = azimuth, looksRange = range, true);
        }
        bool SetNumberOfLooksAzimuth(size_t looks) { return setCount<size_t>(1, looks, looksAzimuth); }
        bool SetNumberOfLooksRange(size_t looks) { return setCount<size_t>(1, looks, looksRange); }
        // Takes every code and returns true; whether the sensor is supported is decided by check.
        bool SetSensorCode(SARSysCnst::Sensor code) { sensor = code; return true; }
        // Only an empty text is refused here. The parts are compared with the known polarisations
        // in check.
        bool SetBand(const std::string& polarizations) { return setText(polarizations, band); }  // "HH", or several as "HH_HV"
        bool SetSwath(const std::string& name) { return setText(name, swath); }
        bool SetWindowType(const std::string& azimuth, const std::string& range);
        bool SetWindowTypeAzimuth(const std::string& type) { return setText(type, windowTypeAzimuth); }
        bool SetWindowTypeRange(const std::string& type) { return setText(type, windowTypeRange); }

    protected:
        bool check() override;
        bool IsValidPolarizationBand() const;

    private:
        // Having only default values, it is still an aggregate, and {azimuth, range} fills it in
        // that order.
        struct Pair {
            double azimuth = NAN, range = NAN;
        };
        // These three rules are plain static functions so that their addresses can be passed to
        // setPair and used again in check. Setting and validating thus follow the same limits.
        static bool above(double value) { return value > 0; }
        static bool notBelow(double value) { return value >= 0; }
        static bool any(double value) { return !std::isnan(value); }
        // A whole new pair is assigned after both tests, so a mixture of old and new values cannot
        // arise.
        static bool setPair(bool (*allowed)(double), double azimuth, double range, Pair& pair) {
            return allowed(azimuth) && allowed(range) && (pair = {azimuth, range}, true);
        }

        Pair lookBandwidth, lookOverlap, processingBandwidth, totalBandwidth, windowCoefficient;
        double scalingFactor = NAN;
        // Starts as unsupported, so a record does not pass for that of a real sensor before its
        // code is set.
        SARSysCnst::Sensor sensor = SARSysCnst::SensorUnsupported;
        size_t looksAzimuth = 0, looksRange = 0;
        std::string band, swath, windowTypeAzimuth, windowTypeRange;
    };
};

}
