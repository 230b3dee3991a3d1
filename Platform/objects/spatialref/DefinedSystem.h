#pragma once
#include "com/unknown.h"
#include "objects/spatialref/SystemDefinition.h"

inline namespace tessarin {

// The definitions that projecting needs; null if undefined. Implemented by geographic and projected systems.
struct IDefinedSystem : IUnknown {
    static constexpr GUID iid = "{6E0000F0-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual const SystemDefinition* definition() = 0;
    virtual const VerticalDefinition* verticalDefinition() = 0;
    virtual double leftLongitude() = 0;  // degrees; for a projected system, that of its geographic system
};

}
