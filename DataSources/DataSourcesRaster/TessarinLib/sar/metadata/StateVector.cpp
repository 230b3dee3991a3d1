/*
 * Converts the time and picks the target array for state vector readers.
 */
#include "sar/metadata/StateVector.h"
#include "sar/foundation/MJD.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace MetadataUtil {

bool StateVectorNode::setTime(const std::string& text) {
    // A plain number of days is tried only after the text fails as a date.
    return SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(text.c_str(), time) || SARUtilString::ToDouble(text.c_str(), time);
}

double* StateVectorNode::axesOf(const wchar_t* member) {
    const String name = member;
    return name.CompareNoCase(L"position") == 0 ? position : name.CompareNoCase(L"velocity") == 0 ? velocity : nullptr;
}

}

}
