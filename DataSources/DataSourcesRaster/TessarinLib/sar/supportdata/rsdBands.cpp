// Assigns the input of an operator to the product: rasters to polarisations, polarisations to files, and the terrain model.
#include <algorithm>
#include <set>
#include "sar/foundation/Band.h"
#include "sar/foundation/OrNull.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/TerrainModel.h"

// Matches input rasters and measurement files to the polarisations of a product and builds one
// Band for each match. SetupDataLinks runs first: it takes the rasters out of the parameters,
// lines them up with polarizationList and settles measurementFiles, output types and terrain
// model. SetSourceBands then relies on those lists, finds a file name per polarisation and creates
// the bands through makeSourceBand. The bands live in allSourceBands, while sourceBands holds raw
// pointers whose ownership depends on ownsSourceBands.
inline namespace tessarin {

namespace {

// Yields an empty string when any step fails, which SetupDataLinks rejects through its minimum
// length of two and makeSourceBand simply fails to match.
std::string firstBandName(IUnknown* raster) {
    ComPtr<IRasterBand> band;
    BString name;
    const auto bands = query<IRasterBandCollection>(raster);
    if (!bands || FAILED(bands->Item(0, &band)) || !band || FAILED(band->get_Bandname(&name))) return {};
    return SARUtilString::ToString(name);
}

bool isSame(const std::string& a, const std::string& b) { return SARUtilString::Compare(true, a, b) == 0; }

// Whitelist for requested pixel types; with any other value SetupDataLinks falls back to the
// default of the output product.
bool isOutputDataType(SARSysCnst::DataType type) {
    switch (type) {
    case SARSysCnst::DataTypeFloat32:
    case SARSysCnst::DataTypeFloat64:
    case SARSysCnst::DataTypeInt16:
    case SARSysCnst::DataTypeUInt16:
    case SARSysCnst::DataTypeUInt8: return true;
    default: return false;
    }
}

// The index is clamped to the last entry, so {10.0} gives 10.0 for measurements 0 and 1 alike. The
// empty case must be tested first, because size() - 1 would wrap around.
double spacingOf(const std::vector<double>& spacings, size_t measurement) {  // a single one applies to all
    return spacings.empty() ? NAN : spacings[std::min(measurement, spacings.size() - 1)];
}

}

void RSD::clearSourceBands() {
    // Without ownership the pointers refer to bands held by allSourceBands, and deleting them here
    // would free them twice.
    if (ownsSourceBands)
        for (const auto& [name, band] : sourceBands) delete band;
    sourceBands.clear();
    allSourceBands.clear();
}

void RSD::putSourceBand(const std::string& name, Band* band) {
    auto& entry = sourceBands[name];
    // A new key starts as a null pointer, which delete ignores. Storing the same pointer again
    // must not free it, hence the comparison.
    if (ownsSourceBands && entry != band) delete entry;
    entry = band;
}

// The band is taken by value, so a refused one is destroyed with the parameter. Without replace an
// existing key is refused, which makes SetSourceBands fail when two polarisations resolve to the
// same file.
bool RSD::AddSourceBand(const std::string& key, SourceBand band, bool replace) {
    if (!band.band || (!replace && allSourceBands.contains(key))) return false;
    allSourceBands[key] = std::move(band);
    return true;
}

bool RSD::SetMeasurementFile(const std::string& polarization, const std::string& file) {
    // Only existing entries are updated; an unknown polarisation adds nothing and gives false.
    const auto found =
        std::find_if(measurementFiles.begin(), measurementFiles.end(), [&](const auto& entry) { return entry.first == polarization; });
    return found != measurementFiles.end() && (found->second = file, true);
}

bool RSD::SetupDataLinks(AppParameters& from) {
    auto rasters = std::exchange(from.inputRasters, {});  // unused ones are released on every return
    auto heights = std::exchange(from.demRasters, {});

    requestedPolarizations.insert(requestedPolarizations.end(), from.requestedPolarizations.begin(), from.requestedPolarizations.end());
    if (!requestedPolarizations.empty()) {
        const std::set<std::string> polarizations(requestedPolarizations.begin(), requestedPolarizations.end());
        measurementFiles.clear();
        // Walking polarizationList keeps product order whatever the order of the request: with the
        // list VV, VH and the request VH, VV the result is VV, VH. Requested names that are not in
        // the list drop out.
        for (const auto& polarization : polarizationList)
            if (polarizations.contains(polarization)) measurementFiles.emplace_back(polarization, "");
    }
    // Also reached when no requested polarisation is in the list, in which case all of them are
    // used.
    if (measurementFiles.empty())
        for (const auto& polarization : polarizationList) measurementFiles.emplace_back(polarization, "");

    if (!rasters.empty()) {
        for (const auto& polarization : polarizationList) {
            if (polarization.size() < 2) return false;
            ComPtr<IUnknown> match;
            for (auto& raster : rasters) {
                if (!raster) continue;
                const std::string name = firstBandName(raster.get());
                if (name.size() < 2) return false;
                if (!isSame(name, polarization)) continue;
                // Taking the raster out of the list means that it can serve one polarisation only;
                // the null left behind is skipped in later passes.
                match = std::exchange(raster, nullptr);
                break;
            }
            // A null is pushed too when nothing matched, so that positions keep agreeing with
            // polarizationList. The check below depends on this and on inputRasters being empty
            // beforehand.
            inputRasters.push_back(match);
        }
        // Gaps matter only for polarisations in use. With the list VV, VH and just a VH raster,
        // inputRasters is {null, VH}: a request for VH passes at index 1, but one for VV fails at
        // index 0.
        for (const auto& [polarization, file] : measurementFiles) {
            const auto found = std::find(polarizationList.begin(), polarizationList.end(), polarization);
            const auto index = size_t(found - polarizationList.begin());
            if (index >= inputRasters.size() || !inputRasters[index]) return false;
        }
    }

    for (const auto& product : from.requestedOutputProducts)
        if (!product.empty() &&
            std::find(requestedOutputProducts.begin(), requestedOutputProducts.end(), product) == requestedOutputProducts.end())
            requestedOutputProducts.push_back(product);
    for (const auto& product : requestedOutputProducts) {
        const auto type = from.requestedOutputPixelTypes.find(product);
        outputDataTypes[product] = type != from.requestedOutputPixelTypes.end() && isOutputDataType(type->second)
                                       ? type->second
                                       : SARUtil::GetSAROutputProductDefaultPixelType(product.c_str());
    }

    if (heights.empty()) return true;
    if (demInterpolationMethod.empty()) demInterpolationMethod = SARSysCnst::INTERPOLATION_METHOD_DEM_DEFAULT;
    terrainModel.reset(TerrainModelFactory::NewTerrainModel(heights, demInterpolationMethod.c_str(), "DEFAULT"));
    return terrainModel != nullptr;
}

const std::string* RSD::FindMeasurementFile(const std::string& polarization, const std::string& separator) const {
    // Separators on both sides prevent matches inside longer words: "-" and "VV" give "-vv-",
    // found in "a-vv-b.tiff" but not in "a-vvx-b.tiff".
    const std::string key = SARUtilString::ToLower(separator + polarization + separator);
    const auto found = std::find_if(measurementFileNames.begin(), measurementFileNames.end(), [&](const std::string& name) {
        // A name shorter than five characters also stops the search, and the size test below then
        // turns it into null, even if a later name would match.
        return name.size() < 5 || SARUtilString::ToLower(name).find(key) != std::string::npos;
    });
    // The result points into measurementFileNames and is valid only while that vector is
    // unchanged. A one-character separator with an empty polarisation gives a key of length two,
    // which is rejected.
    return key.size() > 2 && found != measurementFileNames.end() && found->size() >= 5 ? &*found : nullptr;
}

bool RSD::SetSourceBands(const std::string& separator) {
    if (!requiredMeasurementData) return true;
    const bool isCalibrated = measurementDataCalibrationRequired && measurementDataCalibrated;
    auto calibration = SARSysCnst::CalibrationNone;
    if (measurementDataCalibrationRequired) {
        calibration = isCalibrated ? calibrationTypeOfCalibratedData : requestedCalibrationType;
        // Must be set before putSourceBand is called: already calibrated bands are only borrowed
        // from allSourceBands.
        ownsSourceBands = !isCalibrated;
        if (calibration == SARSysCnst::CalibrationNotApplicable || calibration < SARSysCnst::CalibrationBeta0) return false;
    }
    if (measurementFiles.empty() || measurementFiles.size() > polarizationList.size() || polarizationList.size() > inputRasters.size())
        return false;

    for (size_t i = 0; i < measurementFiles.size(); ++i) {
        auto& [polarization, file] = measurementFiles[i];
        const auto isThis = [&, &name = polarization](const std::string& other) { return isSame(name, other); };
        if (polarization.empty()) return false;
        // Skipped entries still advance i, so the spacings remain tied to the position in
        // measurementFiles.
        if (std::none_of(polarizationList.begin(), polarizationList.end(), isThis)) continue;

        const std::string* fileName = FindMeasurementFile(polarization, separator);
        if (!fileName) return false;
        // The stored name is in lower case, whereas the band and its key in allSourceBands keep
        // the original spelling.
        file = SARUtilString::ToLower(*fileName);

        auto band = makeSourceBand(i, *fileName, calibration);
        // Keeps access to the band after its ownership moves into allSourceBands below. Tiles are
        // limited to the image: a preferred width of 512 on 300 samples becomes 300.
        Band* newBand = band.get();
        if (!newBand || !newBand->SetTileDimension(std::min<uint64_t>(preferTileSizeColumn, newBand->GetNumOfSamples()),
                                                   std::min<uint64_t>(preferTileSizeRow, newBand->GetNumOfLines())) ||
            !AddSourceBand(*fileName, {newBand->GetBandRootName(), std::move(band)}))
            return false;
        if (isCalibrated) putSourceBand(newBand->GetBandRootName(), newBand);
        sourceBandNames.push_back(newBand->GetBandName());
    }
    return !allSourceBands.empty() && (isCalibrated || CalibrateInputData());
}

std::unique_ptr<Band> RSD::makeSourceBand(size_t measurement, const std::string& file, SARSysCnst::RadiometricCalibration calibration) {
    const std::string& polarization = measurementFiles[measurement].first;
    // Searches by band name rather than by position, since measurement counts entries of
    // measurementFiles, which may be a subset of polarizationList.
    const auto found = std::find_if(inputRasters.begin(), inputRasters.end(), [&](const ComPtr<IUnknown>& raster) {
        return raster && isSame(firstBandName(raster.get()), polarization);
    });
    const auto raster = found == inputRasters.end() ? nullptr : query<IRaster>(*found);
    if (!raster) return nullptr;

    const bool isOnMap = productType == SARSysCnst::PRODUCT_TYPE_GCD;
    const bool inRadarGeometry = inputDataCoordinate == SARSysCnst::CoordinateRadar;
    int64_t lines = inRadarGeometry ? numberOfLines : sceneHeight, samples = inRadarGeometry ? numberOfSamples : sceneWidth;
    // If either dimension is below two, both are replaced by the raster's size, so the pair comes
    // from one source. They become 0 if the raster has no IRasterProps.
    if (lines < 2 || samples < 2) {
        int32_t width = 0, height = 0;
        if (const auto properties = query<IRasterProps>(raster)) properties->get_Width(&width), properties->get_Height(&height);
        lines = height;
        samples = width;
    }
    return orNull([&] {
        // Designated initialisers have to follow the declaration order of the members in
        // SARBandDescription.
        return std::make_unique<Band>(
            SARBandDescription{
                .noData = noData,
                .inputDataType = pixelDataType,
                .outputDataType = outputPixelDataType,
                .azimuthPixelSpacing = spacingOf(azimuthPixelSpacings, measurement),
                .rangePixelSpacing = spacingOf(rangePixelSpacings, measurement),
                .sensor = sensorCode,
                .bandRootName = SARSysCnst::BAND_NAME_PREFIX + swath + SARSysCnst::DELIMITER_UNDERSCORE + polarization,
                .measurementFileName = file,
                .polarization = polarization,
                .productType = isOnMap ? "GRD" : productType,  // GCD images are also detected, but on another grid
                .startTime = startTime,
                .stopTime = stopTime,
                .swath = swath,
                .unit = SARSysCnst::UNIT_AMPLITUDE,
                .missionTakeId = uint64_t(missionDataTakeId),
                .numberOfLines = uint64_t(lines),
                .numberOfSamples = uint64_t(samples),
                .sliceNumber = uint64_t(sliceNumber),
                .tiePointGeocoding = GetTiePointGeocoding(),
            },
            raster.get(), measurementDataCalibrated, calibration, isOnMap ? SARSysCnst::CoordinateEllipsoid : inputDataCoordinate);
    });
}

}
