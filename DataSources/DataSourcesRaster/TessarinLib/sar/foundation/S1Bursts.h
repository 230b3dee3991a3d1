// The bursts of a Sentinel-1 image: how azimuth times, lines of the file and lines of an even grid of time belong together.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RadarUtil {

// Numbers and texts of support data. Times come as Modified Julian Dates or as UTC texts; an empty text gives 0.
TESSARIN_API HRESULT VariantToTime(const Variant& value, double* seconds);
TESSARIN_API HRESULT VariantToValue(const Variant& value, double* number);

// Times are seconds since the first Modified Julian Date. The file holds the bursts one below the other, lines of their overlaps twice.
// Without bursts, or for a burst that does not exist, the operations fail, or answer 0 lines.
class TESSARIN_API S1Bursts {
public:
    explicit S1Bursts(IUnknown* dataset);
    HRESULT Initialize(IUnknown* dataset);

    // Appends the lines of the file at a time: one, or two in an overlap. S_FALSE between bursts.
    HRESULT Lines(double time, int32_t& burst, std::vector<double>& lines) const;
    HRESULT Line(double time, int32_t burst, double& line) const;  // S_FALSE when the burst does not reach there
    // Lines of the even grid.
    int32_t Line(double time, double referenceTime) const;
    int32_t Line(double time) const { return Line(time, firstLineTime); }

    int32_t ComputeOverlappingLines(int32_t burst) const;  // with the next burst; for the last one, with the previous burst
    HRESULT FindBurst(int32_t first, double time, int32_t& burst) const;
    HRESULT BurstTime(int32_t burst, double& time) const;  // when the next burst takes over: the centre of the overlap; last burst: its end
    HRESULT Transform(IPointCollection* points) const;  // from (x, -line of the file) to (x, -line of the grid)

    double GetFirstLineTime() const { return firstLineTime; }
    double GetLastLineTime() const { return lastLineTime; }
    double GetAzimuthTimeInterval() const { return interval; }
    int32_t GetLinesPerBurst() const { return linesPerBurst; }
    int32_t GetBurstCount() const { return burstCount; }
    const std::vector<double>& GetBurstStartTimes() const { return starts; }
    const std::vector<std::vector<int32_t>>& GetFirstValidSamples() const { return firstValidSamples; }  // of each line; -1: none
    const std::vector<std::vector<int32_t>>& GetLastValidSamples() const { return lastValidSamples; }

private:
    bool has(int32_t burst) const { return burst >= 0 && size_t(burst) < starts.size() && interval > 0 && linesPerBurst > 0; }
    double lineInBurst(double time, int32_t burst) const { return (time - starts[burst]) / interval; }
    HRESULT read(IUnknown* dataset);

    double firstLineTime = -1, lastLineTime = -1, interval = 0;
    int32_t linesPerBurst = 0, burstCount = 0;
    std::vector<double> starts;
    std::vector<std::vector<int32_t>> firstValidSamples, lastValidSamples;
};

}

}
