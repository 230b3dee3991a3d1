// One position and velocity of an orbit, as products list them.
#pragma once
#include <string>
#include "sar/foundation/SARSysCnst.h"
#include "sar/metadata/MetadataNode.h"

inline namespace tessarin {

namespace MetadataUtil {

class TESSARIN_API StateVectorNode : public AbstractMetadataNode {
public:
    double GetPositionX() const { return position[0]; }
    double GetPositionY() const { return position[1]; }
    double GetPositionZ() const { return position[2]; }
    double GetVelocityX() const { return velocity[0]; }
    double GetVelocityY() const { return velocity[1]; }
    double GetVelocityZ() const { return velocity[2]; }
    double GetTimeMJD() const { return time; }
    std::string GetTime() const { return {}; }  // stored only as a number

protected:
    bool setTime(const std::string& text);  // a UTC string, or a number of days; NaN for anything else
    double* axesOf(const wchar_t* member);  // "position" or "velocity" (case-insensitive), otherwise null

    double time = SARSysCnst::DOUBLE_NAN;

private:
    double position[3] = {SARSysCnst::DOUBLE_NAN, SARSysCnst::DOUBLE_NAN, SARSysCnst::DOUBLE_NAN};
    double velocity[3] = {SARSysCnst::DOUBLE_NAN, SARSysCnst::DOUBLE_NAN, SARSysCnst::DOUBLE_NAN};
};

// Calls visit(name, value) for each member until one fails.
template <class Visit> HRESULT eachMember(IJSONObjectEx* object, Visit&& visit) {
    int32_t count = 0;
    if (!object) return E_FAIL;
    RETURN_IF_FAILED(object->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        if (FAILED(object->GetMember(i, &name, value.Out()))) return E_FAIL;
        RETURN_IF_FAILED(visit(String(name), value));
    }
    return S_OK;
}

}

}
