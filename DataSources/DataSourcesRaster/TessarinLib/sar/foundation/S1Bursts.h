// The bursts of a Sentinel-1 image: conversion between azimuth times, lines of the file and lines of a grid that is regular in time.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RadarUtil {

// Convert values of support data, which are numbers or strings. Times are Modified Julian Dates or UTC strings, and are converted to
// seconds since Modified Julian Date 0. An empty string gives 0.
TESSARIN_API HRESULT VariantToTime(const Variant& value, double* seconds);
TESSARIN_API HRESULT VariantToValue(const Variant& value, double* number);

// Times are in seconds since Modified Julian Date 0. The file stores the bursts one below the other, so lines in overlaps occur twice.
// Without bursts, or for a burst that does not exist, the methods fail or return 0 lines.
class TESSARIN_API S1Bursts {
public:
    explicit S1Bursts(IUnknown* dataset);
    HRESULT Initialize(IUnknown* dataset);

    // Appends the line of the file at `time`, or two lines in an overlap. burst: the first that contains the time. S_FALSE if none does.
    HRESULT Lines(double time, int32_t& burst, std::vector<double>& lines) const;
    HRESULT Line(double time, int32_t burst, double& line) const;  // S_FALSE if the burst does not contain the time
    // Lines of the regular grid, numbered from the line at referenceTime.
    int32_t Line(double time, double referenceTime) const;
    int32_t Line(double time) const { return Line(time, firstLineTime); }

    int32_t ComputeOverlappingLines(int32_t burst) const;  // with the next burst; for the last one, with the previous burst
    HRESULT FindBurst(int32_t firstBurst, double time, int32_t& burst) const;
    HRESULT BurstTime(int32_t burst, double& time) const;  // when the next burst takes over: the centre of the overlap; last burst: its end
    HRESULT Transform(IPointCollection* points) const;  // from (x, -line of the file) to (x, -line of the grid)

    double GetFirstLineTime() const { return firstLineTime; }
    double GetLastLineTime() const { return lastLineTime; }
    double GetAzimuthTimeInterval() const { return interval; }
    int32_t GetLinesPerBurst() const { return linesPerBurst; }
    int32_t GetBurstCount() const { return burstCount; }
    const std::vector<double>& GetBurstStartTimes() const { return starts; }
    const std::vector<std::vector<int32_t>>& GetFirstValidSamples() const { return firstValidSamples; }  // by burst and line; -1: none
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
