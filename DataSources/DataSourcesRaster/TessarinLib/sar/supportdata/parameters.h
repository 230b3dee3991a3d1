// What an operator on radar images is told: its settings, its rasters, and the products that it is to make.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/NoData.h"

inline namespace tessarin {

class ISARSupportData;

// Reached as RSD::AppParameters. Settings lie in a map for each type of value, under the keys of SARSysCnst. Flags are texts: "true".
class TESSARIN_API RSDAppParameters {
public:
    virtual ~RSDAppParameters() = default;

    SARSysCnst::NoData noData;
    std::map<std::string, bool> flagParameters;  // only SpectralDiversitySettings reads them
    std::map<std::string, double> realParameters;
    std::map<std::string, int64_t> numericParameters;
    std::map<std::string, std::string> textParameters;
    std::map<std::string, SARSysCnst::DataType> requestedOutputPixelTypes;  // by output product
    std::map<std::wstring, std::wstring> applicationSpecificParameters;
    std::string datasetIdentifier;  // also the role of an image among several, such as "reference"
    std::string operatorName, productLevel;
    std::map<std::string, std::pair<std::string, ComPtr<IUnknown>>> inputRastersByName;
    // The measurements; loading takes them. Call RemoveGeodataXform before you calibrate them: no way leads back from the map.
    std::vector<ComPtr<IUnknown>> inputRasters;
    std::vector<ComPtr<IRaster>> demRasters;     // heights; loading takes them too
    std::vector<std::string> requestedPolarizations, requestedOutputProducts;
};

// Reached as RSD::Parameters. The parameters of each operator derive from it.
class TESSARIN_API RSDParameters {
public:
    RSDParameters() = default;
    explicit RSDParameters(std::string operatorName);  // throws std::invalid_argument for an empty name
    virtual ~RSDParameters();
    RSDParameters(const RSDParameters&) = delete;
    RSDParameters& operator=(const RSDParameters&) = delete;

    const std::string& GetOperatorName() const { return operatorName; }

    ISARSupportData* supportData = nullptr;  // owned
    RSDAppParameters appParameters;
    std::unique_ptr<RSDParameters> auxiliaryObject;  // names the sensor when these parameters do not

private:
    std::string operatorName;
};

}
