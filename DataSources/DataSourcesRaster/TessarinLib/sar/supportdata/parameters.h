// The parameters of an operator on radar images: its settings, its rasters, and the products to create.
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

// Available as RSD::AppParameters. Each type of value has its own map of settings, with the keys of SARSysCnst. Flags are strings: "true".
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
    // The measurements; loading removes them. Call RemoveGeodataXform before calibrating them: later they cannot return to image space.
    std::vector<ComPtr<IUnknown>> inputRasters;
    std::vector<ComPtr<IRaster>> demRasters;     // heights; loading removes them, too
    std::vector<std::string> requestedPolarizations, requestedOutputProducts;
};

// Available as RSD::Parameters. The parameters of each operator derive from it.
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
    std::unique_ptr<RSDParameters> auxiliaryObject;  // identifies the sensor if these parameters do not

private:
    std::string operatorName;
};

}
