// Measures the marks of a scanned film and fits the way from pixels to the film's own coordinates.
#pragma once
#include <array>
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"

inline namespace tessarin {

namespace FiducialUtil {

// Pixels (column, row) to film micrometres: x = a[0] + a[1] column + a[2] row, y = a[3] + a[4] column + a[5] row.
using FilmAffine = std::array<double, 6>;

// Set the image, the places of its marks on the film, their templates in corners and at side middles, the number of these, and the pixel
// size in micrometres if that is known; then RunAutoFiduMeasurement finds the marks. A scan with a side below 2100 pixels needs
// SetInitialOrientation, too. Answers are false or null where something is missing or does not fit. Orientations are six numbers, as in
// FilmAffine; the reverse ones lead from the film to pixels. One thread at a time.
class TESSARIN_API AutoFiducialOrientation {
public:
    static constexpr int32_t mostMarks = 8;

    virtual ~AutoFiducialOrientation() = default;
    AutoFiducialOrientation() = default;
    AutoFiducialOrientation(const AutoFiducialOrientation&) = default;
    AutoFiducialOrientation& operator=(const AutoFiducialOrientation&) = default;

    bool SetRasterImage(IRaster* image);  // forgets the pixel size and everything measured
    bool SetFilmFiducials(int32_t count, const WKSPoint* points);
    void SetPixelSizeInMicron(double size);
    double GetPixelSizeInMicron() const { return pixelSize; }
    bool SetInitialOrientation(const double* parameters);
    void SetFiduTemplateNumber(int32_t number) { templateNumber = number; }
    bool SetFiduTemplateSide(FiducialTemplateCollection* templates) { return take(templates, sides); }
    bool SetFiduTemplateCorner(FiducialTemplateCollection* templates) { return take(templates, corners); }
    bool GetFiduTemplateSide(FiducialTemplate* side) const { return side != nullptr; }  // gives nothing
    void SetFiduAxisDirection(tagFCSID direction);

    // The final orientation, and the initial one as soon as that is known.
    bool RunAutoFiduMeasurement(double* parameters, tagFCSID direction);

    bool GetInitOrientationReady() const { return isInitialReady; }
    bool GetFiduOrientationReady() const { return isFinalReady; }
    bool GetInitOrientationPars(double* parameters, tagFCSID direction);
    WKSPoint* GetInitAffineAndFiducials(int32_t* count, double* parameters, tagFCSID direction);  // where the marks are expected
    bool GetReverseInitOrientation(double* parameters);
    bool GetFiduOrientationPars(double* parameters) const;
    bool GetReverseFiduOrientation(double* parameters) const;
    // Columns and rows with a quality as z: 0 not used, 11 not found, from 58 on the score in percent. Count 0: only predicted. Sigma in
    // pixels. The array is lent, as that of the expected marks: it stays this object's, and the next measurement overwrites it.
    WKSPointZ* GetMeasuredFiducials(int32_t* count, double* sigma);

private:
    enum class PixelSizeSource : int16_t { Unknown, Caller, Templates, FilmLayout };
    enum class OrientationSource : int16_t { Caller, Estimate };

    static bool take(FiducialTemplateCollection* from, std::vector<FiducialTemplate>& to);
    bool prepareTemplates();
    bool createInitialOrientation();
    bool turnTo(tagFCSID direction);  // the initial orientation for these axes
    bool estimatePixelSize();
    bool predictMarks();

    OwnReference<IRaster> image;
    int32_t columns = 0, rows = 0, bands = 0;
    int32_t markCount = 0, predictedCount = 0, measuredCount = 0, templateNumber = 0;
    std::array<WKSPoint, mostMarks> film{}, predicted{};
    std::array<WKSPointZ, mostMarks> measured{};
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
