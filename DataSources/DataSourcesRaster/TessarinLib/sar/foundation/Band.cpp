/*
 * Checks the description of a radar band, composes its name and hands out its pixels in a
 * requested calibration through an ImageInputStream. The constructors validate their arguments
 * with require, while the methods for pixels and tiles report failure as false or null. Pixel
 * access goes through createStream, which builds the stream once and keeps it for later calls. The
 * tile size is held both in `tiles` and in the stream; SetTileDimension and createStream keep the
 * two equal, whichever comes first.
 */
#include "sar/foundation/Band.h"
#include "sar/foundation/ImageInputStream.h"
#include "sar/foundation/MJD.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/Require.h"
#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

// The comparison ignores case: the unit "Intensity" matches "intensity".
bool isAmong(const std::string& text, std::initializer_list<const char*> names) {
    for (const char* name : names)
        if (SARUtilString::Compare(true, text.c_str(), name) == 0) return true;
    return false;
}

// The first test goes by the order of the enumeration, so a type inserted before DataTypeFloat64
// would be accepted as well.
bool isBandDataType(SARSysCnst::DataType type) { return type <= SARSysCnst::DataTypeFloat64 || type == SARSysCnst::DataTypeUInt16; }

double timeOf(const std::string& text) {
    double time = NAN;
    require(SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(text.c_str(), time) && !std::isnan(time));
    return time;
}

}

Band::Band() = default;
Band::~Band() = default;

Band::Band(SARBandDescription from, IRaster* raster, bool calibrated, SARSysCnst::RadiometricCalibration calibration,
           SARSysCnst::DataCoordinate coordinate)
    : bandType(Detected), description(std::move(from)), coordinate(coordinate), calibrated(calibrated) {
    require(coordinate >= SARSysCnst::CoordinateEllipsoid && coordinate <= SARSysCnst::CoordinateRadar, "Unsupported data coordinate");
    require(raster);
    checkDescription("GRD");
    require(Band::IsValidRequestedCalibrationType(calibration));
    require(SUCCEEDED(CloneAs(raster, &sourceRaster)));  // the caller's raster keeps its transform
    ImageInputStream::RemoveTransform(sourceRaster.get(), coordinate);
    // Creating the stream now makes a raster that does not fit the description fail here and not
    // at the first access to pixels. The stream receives *this before the constructor has ended,
    // so the description, the raster and `calibrated` must be set by then. For CalibrationNone no
    // stream is made yet.
    if (ImageInputStream::IsCalibration(calibration)) require(createStream(calibration));

    const std::string calibrationName = SARUtil::GetRadiometricCalibrationType(calibration);
    calibrationAndPolarization = calibrationName + SARSysCnst::DELIMITER_UNDERSCORE + description.polarization;
    bandName = description.bandRootName;
    // Without the prefix the type stays Detected and the name is the root name alone. Otherwise
    // "Band_IW_VV" with intensity pixels already in Beta0 becomes "Band_IW_VV_Intensity_Beta0".
    if (!bandName.starts_with(SARSysCnst::BAND_NAME_PREFIX)) return;
    const bool isAmplitude = isAmong(description.unit, {"amplitude"});
    bandType = isAmplitude ? DetectedAmplitude : DetectedIntensity;
    bandName += isAmplitude ? "_Amplitude" : "_Intensity";
    if (calibrated) bandName += SARSysCnst::DELIMITER_UNDERSCORE + calibrationName;
}

Band::Band(SARBandDescription from, const std::string& operatorName) : description(std::move(from)) {
    checkDescription("SLC");
    bandName = description.bandRootName + SARUtil::GetProductSuffix(operatorName);
    // No prefix is the beginning of another, so at most one matches and their order is irrelevant.
    // If none does, the type is still NotSet and the constructor throws.
    for (const auto& [prefix, type] : {std::pair("im_", ImaginaryPart), {"i_", InphasePart}, {"q_", QuadraturePart}, {"rl_", RealPart}})
        if (bandName.starts_with(prefix)) bandType = type;
    require(bandType != NotSet);
}

Band::Band(Band* source, BandType type) : bandType(type) {
    // The source is kept as a plain pointer and must outlive its use through sourceBand. The image
    // size is copied but not the tile size, which has to be set for the new band.
    require(source && source->GetBandType() < Output);
    description = source->description;
    sourceBand = source;
    coordinate = source->coordinate;
    startTime = source->startTime;
    stopTime = source->stopTime;
    tiles.lines = source->tiles.lines;
    tiles.samples = source->tiles.samples;
}

void Band::checkDescription(const char* productType) {
    const auto& d = description;
    // Spacings that were never filled in are NAN; they fail the comparison with 0 and are rejected
    // too.
    require(d.azimuthPixelSpacing > 0 && d.rangePixelSpacing > 0 && d.missionTakeId && d.sliceNumber);
    require(d.numberOfLines >= 2 && d.numberOfSamples >= 2 && d.productType == productType);
    require(SARSensorUtil::IsSupportedSARSensor(d.sensor) && SARUtil::IsValidSwathCode(d.swath, d.sensor, nullptr));
    startTime = timeOf(d.startTime);
    stopTime = timeOf(d.stopTime);
    require(isBandDataType(d.inputDataType) && isBandDataType(d.outputDataType) && IsAcceptableUnit(d.productType, d.unit));
    require(!d.measurementFileName.empty() && !d.bandRootName.empty() && SARUtil::IsValidPolarizationBand(d.polarization.c_str()));
    tiles.lines = d.numberOfLines;
    tiles.samples = d.numberOfSamples;
}

bool Band::IsAcceptableUnit(const std::string& productType, const std::string& unit) {
    if (productType == "GRD") return isAmong(unit, {"amplitude", "intensity"});
    return productType == "SLC" && isAmong(unit, {"inphase", "quadrature", "real", "imaginary"});
}

bool Band::IsValidRequestedCalibrationType(SARSysCnst::RadiometricCalibration calibration) const {
    return SARSysCnst::IsProcessed(description.sensor) &&
           (calibration == SARSysCnst::CalibrationNone || ImageInputStream::IsCalibration(calibration));
}

bool Band::SetDataType(SARSysCnst::DataType input, SARSysCnst::DataType output) {
    // Both types are checked before either is stored, so a refused call changes nothing.
    if (!isBandDataType(input) || !isBandDataType(output)) return false;
    description.inputDataType = input;
    description.outputDataType = output;
    return true;
}

bool Band::SetSourceBand(const Band* band) {
    if (!band || sourceBand) return false;
    sourceBand = band;
    // The result is ignored on purpose of the return value: if this band already has a tile size
    // or is smaller than the tiles, it still gets its source band and the call succeeds.
    if (band->tiles.tileWidth >= 4096 && band->tiles.tileHeight >= 1024) SetTileDimension(band->tiles.tileWidth, band->tiles.tileHeight);
    return true;
}

// The copy adds a reference and detach passes it to the caller, so the band keeps its own.
IRaster* Band::GetSourceRaster() const { return ComPtr(sourceRaster).detach(); }

bool Band::SetTileDimension(uint64_t tileWidth, uint64_t tileHeight, size_t* columns, size_t* rows) {
    if (!tiles.Set(tileWidth, tileHeight)) return false;
    if (stream && !stream->SetTileDimension(tileWidth, tileHeight)) {
        // Back to 0, so that the band does not report a tile size that its stream has refused.
        tiles.tileWidth = tiles.tileHeight = 0;
        return false;
    }
    if (columns) *columns = tiles.Columns();
    if (rows) *rows = tiles.Rows();
    return true;
}

bool Band::createStream(SARSysCnst::RadiometricCalibration calibration) const {
    // An existing stream serves whatever calibration is asked for; the callers pass the
    // calibration on to it, and it decides whether it can deliver.
    if (stream) return true;
    if (!ImageInputStream::IsCalibration(calibration) || !sourceRaster) return false;
    return orNull([&] {
        auto newStream = std::make_unique<ImageInputStream>(*this, calibration);
        uint64_t lines = 0, samples = 0;
        if (!newStream->GetDimension(lines, samples) || lines != description.numberOfLines || samples != description.numberOfSamples)
            return false;
        // A tile size set before the stream existed is passed on here. The stream is stored only
        // after its size and its tiles were accepted, so a failure leaves the band without one and
        // a later call tries again.
        if (tiles.IsSet() && !newStream->SetTileDimension(tiles.tileWidth, tiles.tileHeight)) return false;
        stream = std::move(newStream);
        return true;
    });
}

bool Band::AreDataCalibrated(SARSysCnst::RadiometricCalibration calibration) const {
    return ImageInputStream::IsCalibration(calibration) && createStream(calibration) && stream->AreDataCalibrated(calibration);
}

bool Band::CalibrateData(SARSysCnst::RadiometricCalibration calibration) {
    // AreDataCalibrated comes first because it also creates the stream that the second part needs.
    return AreDataCalibrated(calibration) || (stream && stream->CalibrateData(calibration));
}

IRaster* Band::GetBandRaster(SARSysCnst::RadiometricCalibration calibration) {
    return createStream(calibration) ? stream->GetCalibratedRaster(calibration) : nullptr;
}

bool Band::GetImageTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                         std::vector<ImageTile*>& imageTiles) {
    return createStream(calibration) && stream->GetTiles(calibration, positions, imageTiles);
}

}
