/*
 * Holds what all operators on radar products share: construction with an ID that must not be
 * empty, and the default NoData values.
 */
#include "sar/foundation/SAROperator.h"
#include <stdexcept>
#include "sar/supportdata/parameters.h"

inline namespace tessarin {

SAROperator::SAROperator(std::string operatorId) : operatorId(std::move(operatorId)) {
    // Tests the member, since the parameter of the same name has already been moved from.
    if (this->operatorId.empty()) throw std::invalid_argument("Invalid SAR Operator ID.");
}

bool SAROperator::SetGenericParameters(RSDParameters& parameters) {
    auto& noData = parameters.appParameters.noData;
    noData.defaultDouble = noData.defaultDoubleDEM = noData.defaultDoubleDEMOutput = SARSysCnst::DEFAULT_DOUBLE_NODATA;
    noData.defaultFloat = noData.defaultFloatDEM = noData.defaultFloatDEMOutput = SARSysCnst::DEFAULT_FLOAT_NODATA;
    noData.defaultDoubleOutput = -9999;
    noData.defaultFloatOutput = -9999;
    return true;
}

}
