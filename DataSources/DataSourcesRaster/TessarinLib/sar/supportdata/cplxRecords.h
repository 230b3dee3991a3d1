// The records of the complex support data: sub-swaths, bursts, and the calibration and noise along single lines.
#pragma once
#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Available as members of CplxRSD. Setters reject sizes below 2 and empty strings by returning false.
class TESSARIN_API CplxRSDRecords {
public:
    // Weighting of the coherence.
    enum WeightFunction : int32_t { WeightSquareRoot, WeightLinear, WeightNone, WeightQuadratic };

    // Size and names of one sub-swath. The burst size is left to derived classes. Both counts
    // start at 0, which the plain getters return as it is, so use GetLineSampleValues to learn
    // whether the size is usable.
    class TESSARIN_API SubswathInfo {
    public:
        virtual ~SubswathInfo() = default;
        virtual size_t GetLinesPerBurst() const = 0;
        virtual size_t GetSamplesPerBurst() const = 0;

        uint64_t GetNumberOfLines() const { return lines; }
        uint64_t GetNumberOfSamples() const { return samples; }
        std::string GetPolarization() const { return polarization; }
        std::string GetSubswathName() const { return name; }
        // The && stops at the first count that is too small: with lines at 0, outLines becomes 0,
        // the result is false and outSamples keeps what the caller had in it.
        bool GetLineSampleValues(size_t& outLines, size_t& outSamples) const {
            return (outLines = lines) >= 2 && (outSamples = samples) >= 2;
        }
        // The comma expression stores the count and yields true, so true means stored. A count of
        // 1 stops at the comparison and leaves the field alone. The other setters here have the
        // same form.
        bool SetNumberOfLines(uint64_t count) { return count >= 2 && (lines = count, true); }
        bool SetNumberOfSamples(uint64_t count) { return count >= 2 && (samples = count, true); }
        // Both counts are tested before either is written, so (100, 1) changes nothing.
        bool SetLineSampleValues(uint64_t newLines, uint64_t newSamples) {
            return newLines >= 2 && newSamples >= 2 && (lines = newLines, samples = newSamples, true);
        }
        bool SetSubswathName(const std::string& newName) { return !newName.empty() && (name = newName, true); }

    protected:
        uint64_t lines = 0, samples = 0;
        std::string polarization, name;
    };

    class TESSARIN_API Burst {
    public:
        virtual ~Burst() = default;
        virtual bool IsValid() = 0;
    };

    // One burst size applies to the whole list of bursts. The counts are signed, unlike those of
    // SubswathInfo, and the comparisons with 2 also keep negative ones out.
    class TESSARIN_API SwathTiming {
    public:
        int64_t GetLinesPerBurst() const { return lines; }
        int64_t GetSamplesPerBurst() const { return samples; }
        bool GetNumOfLinesAndSamplesPerBurst(int64_t& outLines, int64_t& outSamples) const {
            return (outLines = lines) >= 2 && (outSamples = samples) >= 2;
        }
        bool SetLinesPerBurst(int64_t count) { return count >= 2 && (lines = count, true); }
        bool SetSamplesPerBurst(int64_t count) { return count >= 2 && (samples = count, true); }
        bool SetNumOfLinesAndSamplesPerBurst(int64_t newLines, int64_t newSamples) {
            return newLines >= 2 && newSamples >= 2 && (lines = newLines, samples = newSamples, true);
        }

        // The burst is not validated here; IsValid does that later for the whole list. After false
        // the caller still owns the burst.
        bool AddBurst(Burst** burst) {  // takes ownership and sets the pointer to null
            if (!burst || !*burst) return false;
            // The caller's pointer is cleared only after the list owns the burst. If growing the
            // list throws, the caller still has it.
            bursts.emplace_back(*burst);
            *burst = nullptr;
            return true;
        }
        // The pointer stays owned by the list; do not delete it.
        Burst* GetBurst(size_t index) const { return index < bursts.size() ? bursts[index].get() : nullptr; }
        const std::vector<std::unique_ptr<Burst>>& GetBurstList() const { return bursts; }
        size_t GetNumberOfBursts() const { return bursts.size(); }
        // A swath without bursts is not valid. Burst::IsValid is not const, but can be called here
        // because a const unique_ptr still gives access to a mutable object.
        bool IsValid() const {
            return lines >= 2 && samples >= 2 && !bursts.empty() &&
                   std::all_of(bursts.begin(), bursts.end(), [](const auto& burst) { return burst->IsValid(); });
        }

    private:
        int64_t lines = 0, samples = 0;
        std::vector<std::unique_ptr<Burst>> bursts;
    };

    // Lookup values at some pixels of one line. Constructors throw std::invalid_argument for invalid values and lists of unequal length.
    class TESSARIN_API CalibrationVector {
    public:
        // Each list runs parallel to the pixels: entry i of every list belongs to pixels[i].
        struct Values {
            std::vector<double> beta0, dn, gamma, sigma0;
        };
        CalibrationVector(double timeMJD, int64_t line, std::vector<int64_t> pixels, Values values)
            : time(timeMJD), line(line), pixels(std::move(pixels)), values(std::move(values)) {
            // The parameters pixels and values were moved from in the initialiser list, so the
            // body must read the members through this->.
            const auto fits = [&](const std::vector<double>& list) { return list.size() == this->pixels.size(); };
            const auto& v = this->values;
            // Written as !(time >= 0) so that NaN is rejected as well. Two pixels are the minimum
            // because GetIndexOfPixel needs one segment.
            if (!(time >= 0) || line < 0 || this->pixels.size() < 2 || !fits(v.beta0) || !fits(v.dn) || !fits(v.gamma) || !fits(v.sigma0))
                throw std::invalid_argument("ERROR: invalid argument(s).");
        }

        double GetMJDTime() const { return time; }
        int64_t GetLineIndex() const { return line; }
        const std::vector<int64_t>& GetPixelArray() const { return pixels; }
        const std::vector<double>& GetBeta0Array() const { return values.beta0; }
        const std::vector<double>& GetDNArray() const { return values.dn; }
        const std::vector<double>& GetGammaArray() const { return values.gamma; }
        const std::vector<double>& GetSigma0Array() const { return values.sigma0; }
        // Index of the segment between two entries that contains the pixel: -1 before the first entry, the last segment past the end.
        int64_t GetIndexOfPixel(int64_t pixel) const {
            // Relies on ascending pixels. With {0, 40, 80}, pixel 50 finds entry 2 and gives
            // segment 1; pixel 200 finds the end, 3 - 1 = 2, and is limited to 1; pixel -5 finds
            // entry 0 and gives -1.
            const auto next = std::find_if(pixels.begin(), pixels.end(), [&](int64_t entry) { return entry > pixel; });
            return std::min<int64_t>(next - pixels.begin() - 1, int64_t(pixels.size()) - 2);
        }

    private:
        double time;
        int64_t line;
        std::vector<int64_t> pixels;
        Values values;
    };

    // Noise at some pixels of one line, with noise[i] belonging to pixels[i]. A single pixel is
    // enough here, as no segments are looked up.
    class TESSARIN_API NoiseVector {
    public:
        NoiseVector(double timeMJD, int64_t line, std::vector<int64_t> pixels, std::vector<double> noise)
            : time(timeMJD), line(line), pixels(std::move(pixels)), noise(std::move(noise)) {
            if (!(time >= 0) || line < 0 || this->pixels.empty() || this->noise.size() != this->pixels.size())
                throw std::invalid_argument("ERROR: invalid argument(s).");
        }

        double GetMJDTime() const { return time; }
        int64_t GetLineIndex() const { return line; }
        const std::vector<int64_t>& GetPixelArray() const { return pixels; }
        const std::vector<double>& GetNoiseLUT() const { return noise; }

    private:
        double time;
        int64_t line;
        std::vector<int64_t> pixels;
        std::vector<double> noise;
    };
};

}
