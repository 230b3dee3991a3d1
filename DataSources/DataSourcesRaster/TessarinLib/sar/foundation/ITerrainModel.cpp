/*
 * Validates and sets up the state that elevation models share, and converts single heights to
 * ellipsoidal ones through convertHeights. The constructor must store the geoid before it calls
 * InitITerrainModel, which derives the vertical datum flag from it.
 */
#include "sar/foundation/ITerrainModel.h"
#include <cmath>
#include <stdexcept>
#include <string_view>
#include "sar/foundation/Geoid.h"
#include "sar/foundation/SARSysCnst.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

ITerrainModel::ITerrainModel(const char* modelName, ReferenceGeoid geoid, const char*) : geoid(geoid) {
    InitITerrainModel(modelName, SARSysCnst::INTERPOLATION_METHOD_BILINEAR);
}

void ITerrainModel::InitITerrainModel(const char* modelName, const char* method) {
    verticalDatumFlag = geoid > NoReferenceGeoid ? -1 : 0;
    if (!modelName || !*modelName) throw std::invalid_argument("ERROR: NULL/empty input terrain model name.");
    if (!method) method = SARSysCnst::INTERPOLATION_METHOD_BILINEAR;
    if (SARUtilString::Compare(true, method, SARSysCnst::INTERPOLATION_METHOD_BILINEAR) != 0)
        throw std::invalid_argument("ERROR: Requested DEM interpolation method not supported.");
    // Unlike the interpolation method, the model name is compared with regard to case. The fields
    // below are assigned after the last check, so a rejected call leaves them as they were.
    if (const std::string_view requestedModel = modelName; requestedModel != "DEFAULT" && requestedModel != "NORV")
        throw std::invalid_argument("ERROR: Requested terrain model not supported.");
    interpolationMethod = method;
    name = "NORV";
    type = 4;
}

rstResamplingTypes ITerrainModel::GetDEMResamplingTypeCode(const char*) { return rstResampleBilinear; }

double ITerrainModel::OrthometricToEllipsoidalHeight(double latitude, double longitude, double height, const char* geoid) {
    // The conversion expects longitude first, the reverse of the parameter order here.
    const double lonLat[] = {longitude, latitude};
    if (std::isnan(latitude) || std::isnan(longitude) || std::isnan(height)) return NAN;
    constexpr auto conversion = HeightConversion::OrthometricToEllipsoidal;
    // `height` is a by-value parameter, so the conversion in place changes only this local copy.
    const auto converted = convertHeights(GeoidInterpolation::NaturalSpline, conversion, 1, lonLat, &height, geoid);
    return converted ? height : NAN;
}

}
