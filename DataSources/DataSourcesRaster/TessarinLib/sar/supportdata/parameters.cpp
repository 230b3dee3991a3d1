/*
 * Stores an operator's name in the parameters and in their settings, refuses an empty one, and
 * deletes the owned support data.
 */
#include "sar/supportdata/parameters.h"
#include <stdexcept>
#include "sar/foundation/SARSupportData.h"

inline namespace tessarin {

RSDParameters::RSDParameters(std::string name) : operatorName(std::move(name)) {
    if (operatorName.empty()) throw std::invalid_argument("ERROR: invalid argument.");
    appParameters.operatorName = operatorName;
}

RSDParameters::~RSDParameters() { SARSupportData::DeleteSARSupportData(&supportData); }

}
