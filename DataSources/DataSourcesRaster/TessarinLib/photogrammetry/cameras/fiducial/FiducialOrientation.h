// Measures the fiducial marks of a scanned film and fits the interior orientation: the transform from pixels to film coordinates.
#pragma once
#include <array>
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"

inline namespace tessarin {

namespace FiducialUtil {

// Pixels (column, row) to film micrometres: x = a[0] + a[1] column + a[2] row, y = a[3] + a[4] column + a[5] row.
using FilmAffine = std::array<double, 6>;

// Set the image, the film coordinates of its marks, the templates of corner marks and of side marks, the number of templates, and the pixel
// size if it is known; then RunAutoFiduMeasurement finds the marks. A scan with a side below 2100 pixels also needs SetInitialOrientation.
// Functions return false or null if an input is missing or the marks cannot be measured. `parameters` are the six numbers of a FilmAffine;
// reverse orientations transform film coordinates to pixels. Not thread-safe.
class TESSARIN_API AutoFiducialOrientation {
public:
    static constexpr int32_t maxMarks = 8;

    virtual ~AutoFiducialOrientation() = default;
    AutoFiducialOrientation() = default;
    AutoFiducialOrientation(const AutoFiducialOrientation&) = default;
    AutoFiducialOrientation& operator=(const AutoFiducialOrientation&) = default;

    bool SetRasterImage(IRaster* image);  // resets the pixel size and all measurements
    bool SetFilmFiducials(int32_t count, const WKSPoint* points);
    void SetPixelSizeInMicron(double size);
    double GetPixelSizeInMicron() const { return pixelSize; }
    bool SetInitialOrientation(const double* parameters);
    void SetFiduTemplateNumber(int32_t number) { templateNumber = number; }
    bool SetFiduTemplateSide(FiducialTemplateCollection* templates) { return take(templates, sides); }
    bool SetFiduTemplateCorner(FiducialTemplateCollection* templates) { return take(templates, corners); }
    bool GetFiduTemplateSide(FiducialTemplate* side) const { return side != nullptr; }  // only checks for null
    void SetFiduAxisDirection(tagFCSID direction);

    // direction: of the film's axes in the image. `parameters` receives the final orientation. If the marks cannot be measured, returns
    // false, and `parameters` receives the initial orientation if that is known.
    bool RunAutoFiduMeasurement(double* parameters, tagFCSID direction);

    bool GetInitOrientationReady() const { return isInitialReady; }
    bool GetFiduOrientationReady() const { return isFinalReady; }
    bool GetInitOrientationPars(double* parameters, tagFCSID direction);
    WKSPoint* GetInitAffineAndFiducials(int32_t* count, double* parameters, tagFCSID direction);  // returns the predicted marks
    bool GetReverseInitOrientation(double* parameters);
    bool GetFiduOrientationPars(double* parameters) const;
    bool GetReverseFiduOrientation(double* parameters) const;
    // Returns the column, row and quality (z) of each film mark. Quality 0: the mark is not used, and its position is computed; otherwise
    // the score in percent, above 58. count: the number of marks found; 0: all positions are only predicted. sigma: in pixels. This object
    // owns the array, like that of GetInitAffineAndFiducials, and overwrites it at the next measurement.
    WKSPointZ* GetMeasuredFiducials(int32_t* count, double* sigma);

private:
    enum class PixelSizeSource : int16_t { Unknown, Caller, Templates, FilmLayout };
    enum class OrientationSource : int16_t { Caller, Estimate };

    static bool take(FiducialTemplateCollection* from, std::vector<FiducialTemplate>& to);
    bool prepareTemplates();
    bool createInitialOrientation();
    bool setAxes(tagFCSID direction);  // provides the initial orientation for these axes
    bool estimatePixelSize();
    bool predictMarks();

    CloningReference<IRaster> image;
    int32_t columns = 0, rows = 0, bands = 0;
    int32_t markCount = 0, predictedCount = 0, measuredCount = 0, templateNumber = 0;
    std::array<WKSPoint, maxMarks> film{}, predicted{};
    std::array<WKSPointZ, maxMarks> measured{};
    std::vector<FiducialTemplate> sides, corners;
    tagFCSID axes = FCS_XRightYUp;
    bool isInitialReady = false, isFinalReady = false;
    FilmAffine orientation{};
    OrientationSource orientationSource = OrientationSource::Caller;
    double pixelSize = 0, sigma = 0;
    PixelSizeSource pixelSizeSource = PixelSizeSource::Unknown;
};

}

}
