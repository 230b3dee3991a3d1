#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// One quantity of a radar image, known at the nodes of a coarse grid over it: a latitude, a time, an angle.
class TESSARIN_API TiePointGrid {
public:
    // Where angles wrap around: nowhere, as detected from the values, at 180 or at 360 degrees.
    enum DiscontinuityMode : uint32_t { None = 0, Detect = 1, At180 = 180, At360 = 360 };

    // Offsets are the pixel and line of the first node, subsamplings the distances between nodes; values are row-major. Throws
    // std::invalid_argument, and std::runtime_error if a value is NaN.
    TiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, uint32_t mode, size_t rows, size_t columns,
                 size_t sceneLines, size_t sceneSamples, std::string name, std::string unit, std::vector<double> nodeValues);
    TiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, size_t rows, size_t columns, size_t sceneLines,
                 size_t sceneSamples, std::string name, std::string unit, std::vector<double> nodeValues);
    virtual void SetDiscontinuityMode(uint32_t mode);  // throws std::invalid_argument for an unknown mode
    virtual ~TiePointGrid() = default;

    double GetValue(double line, double pixel) const;  // extrapolates past the outer nodes; NaN before the image
    double GetPixelValue(size_t line, size_t pixel) const { return GetValue(double(line) + 0.5, double(pixel) + 0.5); }  // at its centre

    size_t GetRows() const { return rows; }
    size_t GetColumns() const { return columns; }
    size_t GetSceneLines() const { return sceneLines; }
    size_t GetSceneSamples() const { return sceneSamples; }
    double GetOffsetX() const { return offsetX; }
    double GetOffsetY() const { return offsetY; }
    double GetSubsamplingX() const { return subsamplingX; }
    double GetSubsamplingY() const { return subsamplingY; }
    uint32_t GetDiscontinuityMode() const { return mode; }
    const std::vector<double>& GetValues() const { return values; }
    const std::string& GetName() const { return name; }
    const std::string& GetUnit() const { return unit; }

private:
    double interpolate(const std::vector<double>& nodes, double line, double pixel) const;

    double offsetX, offsetY, subsamplingX, subsamplingY;
    size_t rows, columns, sceneLines, sceneSamples;
    uint32_t mode = None;
    std::string name, unit = "UNKNOWN";
    std::vector<double> values;
    std::vector<double> cosines, sines;  // of angles that wrap
};

// Like the constructors, but return null instead of throwing. The caller deletes the object.
TESSARIN_API TiePointGrid* NewTiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, uint32_t mode,
                                           size_t rows, size_t columns, size_t sceneLines, size_t sceneSamples, const std::string& name,
                                           const std::string& unit, const std::vector<double>& values);
TESSARIN_API TiePointGrid* NewTiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, size_t rows,
                                           size_t columns, size_t sceneLines, size_t sceneSamples, const std::string& name,
                                           const std::string& unit, const std::vector<double>& values);

}
