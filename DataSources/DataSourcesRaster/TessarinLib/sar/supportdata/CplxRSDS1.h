#pragma once
#include "sar/supportdata/CplxRSD.h"

inline namespace tessarin {

// The bursts of a complex Sentinel-1 image: acquisition times, positions and Doppler parameters.
class TESSARIN_API CplxRSDS1 : public CplxRSD {
public:
    class TESSARIN_API BurstS1 : public Burst {
    public:
        bool IsValid() override;
        bool GetAzimuthAnxTime(double& seconds) const { return (seconds = anxTime) > 0; }  // since the ascending node
        const std::string& GetAzimuthTime() const { return azimuthTime; }
        double GetAzimuthTimeMJD();  // of the first line
        int64_t GetByteOffset() const { return byteOffset; }
        const std::string& GetSensingTime() const { return sensingTime; }
        const std::vector<int64_t>& GetFirstValidSamples() const { return firstValid; }  // for each line; -1 if it has none
        const std::vector<int64_t>& GetLastValidSamples() const { return lastValid; }
        size_t GetFirstValidSamplesVectorSize() const { return firstValid.size(); }
        size_t GetLastValidSamplesVectorSize() const { return lastValid.size(); }

        // False, without a change, for times that are not above 0 and for empty strings and lists.
        bool SetAzimuthAnxTime(double seconds) { return seconds > 0 && (anxTime = seconds, true); }
        bool SetAzimuthTime(const std::string& utc) { return !utc.empty() && (azimuthTime = utc, azimuthTimeMJD = NAN, true); }
        bool SetByteOffset(int64_t bytes) { byteOffset = bytes; return true; }
        bool SetSensingTime(const std::string& utc) { return !utc.empty() && (sensingTime = utc, true); }
        bool SetFirstValidSamples(const std::vector<int>& list) {
            return !list.empty() && (firstValid.assign(list.begin(), list.end()), true);
        }
        bool SetLastValidSamples(const std::vector<int>& list) {
            return !list.empty() && (lastValid.assign(list.begin(), list.end()), true);
        }
        bool SetFirstAndLastValidSamples(const std::vector<int>& first, const std::vector<int>& last) {
            return first.size() == last.size() && SetFirstValidSamples(first) && SetLastValidSamples(last);
        }

    private:
        double anxTime = NAN, azimuthTimeMJD = NAN;
        int64_t byteOffset = -1;
        std::string azimuthTime, sensingTime;
        std::vector<int64_t> firstValid, lastValid;
    };

    // Rows of equal length.
    template<typename Value> class Table {
    public:
        Table() = default;
        Table(size_t rows, size_t columns, Value value) : columns(columns), values(rows * columns, value) {}
        Value* operator[](size_t row) { return values.data() + row * columns; }
        const Value* operator[](size_t row) const { return values.data() + row * columns; }
        size_t GetRows() const { return columns ? values.size() / columns : 0; }
        size_t GetColumns() const { return columns; }

    private:
        size_t columns = 0;
        std::vector<Value> values;
    };

    // Line times are Modified Julian Dates, slant range times one-way and in seconds.
    class TESSARIN_API SubswathInfoS1 : public SubswathInfo {
    public:
        size_t GetLinesPerBurst() const override { return linesPerBurst; }
        size_t GetSamplesPerBurst() const override { return samplesPerBurst; }

        size_t linesPerBurst = 0, samplesPerBurst = 0, numberOfBursts = 0;

        // By burst and sample.
        Table<double> dopplerCentroid;      // Hz
        Table<double> dopplerCentroidRate;  // Hz/s, caused by the steering of the antenna
        Table<double> azimuthFmRate;        // Hz/s
        Table<double> referenceTime;        // seconds

        // By burst. A line is valid if it has a valid sample; lines are numbered from the burst's first, and -1 means none.
        std::vector<double> firstLineTimes, firstValidLineTimes, lastLineTimes, lastValidLineTimes;
        std::vector<int64_t> firstValidLines, lastValidLines;
        Table<int64_t> firstValidSamples, lastValidSamples;  // by burst and line

        // The tie points by row and column, with a row for every boundary of a burst.
        Table<double> tiePointTimes, tiePointIncidenceAngles, tiePointLatitudes, tiePointLongitudes, tiePointSlantRangeTimes;

        Table<double> antennaElevationAngles, antennaSlantRangeTimes;  // by antenna pattern and point

        // Not filled by this library: for programs that calibrate single bursts.
        std::map<std::string, std::vector<std::unique_ptr<CalibrationVector>>> calibrationVectors;
        std::map<std::string, std::vector<std::unique_ptr<NoiseVector>>> noiseVectors;

        double azimuthSteeringRate = NAN;  // degrees per second
        double azimuthPixelSpacing = NAN, rangePixelSpacing = NAN;
        double azimuthTimeInterval = NAN, azimuthTimeIntervalMJD = NAN;  // seconds, days
        double radarFrequency = NAN, rangeSamplingRate = NAN;            // Hz
        double ascendingNodeTime = NAN, firstLineTime = NAN, firstValidLineTime = NAN, lastLineTime = NAN, lastValidLineTime = NAN;
        double slantRangeTimeToFirstSample = NAN, slantRangeTimeToFirstValidSample = NAN;
        double slantRangeTimeToLastSample = NAN, slantRangeTimeToLastValidSample = NAN;
        int64_t firstValidSample = -1, lastValidSample = -1;  // the range that is valid in all valid lines of all bursts
    };

    static CplxRSD* NewCplxRSDS1(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters);
    static bool DeleteCplxRSDS1(CplxRSD** data) { return DeleteCplxRSD(data); }

    size_t GetNumberOfBursts(size_t subswath) const override;
    const SubswathInfo* GetSubswathInfo(const std::string& name) const override;
    using CplxRSD::GetSubswathInfo;
    // One-way, in seconds; -1 if there is no such sub-swath. Sub-swaths are numbered from 1.
    virtual double GetSlantRangeTime(size_t sample, size_t subswathNumber) const;

protected:
    // Throws std::invalid_argument if the product is unusable.
    CplxRSDS1(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters);

    bool ExtractSLCMetadata(const ISARSupportData& supportData) override;
    virtual bool ComputeReferenceTime(const ISARSupportData& supportData);

private:
    bool InitSubswathParameters(const ISARSupportData& supportData);
    bool ComputeDopplerCentroid(const ISARSupportData& supportData);
    bool ComputeDopplerRate(const ISARSupportData& supportData);
    bool ComputeRangeDependentDopplerRate(const ISARSupportData& supportData);
    SubswathInfoS1* subswathAt(size_t index) const;

    bool extracted = false, dopplerCentroidComputed = false, dopplerRateComputed = false;
};

}
