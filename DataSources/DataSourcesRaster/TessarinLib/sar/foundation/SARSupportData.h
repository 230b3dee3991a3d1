// The metadata trees of one radar dataset, as a rule one a band. One of them is active.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/metadata/MetadataNode.h"

inline namespace tessarin {

class TESSARIN_API ISARSupportData {
public:
    using Trees = std::map<std::string, const MetadataUtil::AbstractMetadata*>;

    // The tree with exactly this name, or the active tree for a null or empty name. Null if there is no such tree.
    virtual const MetadataUtil::AbstractMetadata* GetAbstractMetadata(const char* name) const;
    virtual int GetSensorCode() const;  // of the family, not of the satellite; Capella: always SensorCapella2
    virtual std::string GetSensorName() const { return sensorName; }
    virtual std::string GetSwath() const = 0;
    virtual bool SetActiveAbstractMetadata(const std::string& name);  // false, and no change, for an unknown name
    std::string GetSARSupportDataName() const { return supportDataName; }

protected:
    ISARSupportData() = default;
    // Builds a tree for each name, or refers to existing ones. Throws std::invalid_argument when one is missing.
    ISARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const Trees* existing);
    virtual ~ISARSupportData() = default;
    // Null when the dataset is of no known sensor.
    virtual MetadataUtil::AbstractMetadata* CreateAbstractMetadata(const std::string& name, IRadarDataset* dataset) const;
    virtual bool SetDefaultActiveAbstractMetadata(const char* name) = 0;
    virtual bool SetSARSupportDataName(const char* name) = 0;

    std::map<std::string, std::shared_ptr<const MetadataUtil::AbstractMetadata>> metadataByName;
    const MetadataUtil::AbstractMetadata* activeMetadata = nullptr;
    std::string supportDataName;
    std::string sensorName = "UNKNOWN";
};

class TESSARIN_API SARSupportData : public ISARSupportData {
public:
    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const char* activeName,
                                              const Trees* existing);  // null when it can't be made
    static bool DeleteSARSupportData(ISARSupportData** data);  // sets the pointer to null

    std::string GetSwath() const override;  // "IW1"; empty for sensors other than Sentinel-1

protected:
    SARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const char* activeName, const Trees* existing);
    ~SARSupportData() override = default;
    bool SetDefaultActiveAbstractMetadata(const char* name) override;  // in any letter case; a single tree is always active
    bool SetSARSupportDataName(const char* name) override;  // there is but one name
};

// All answer null when the data can't be made. `kind` is "SAR Support Data" in any letter case, or null.
class TESSARIN_API SARSupportDataFactory {
public:
    using Trees = ISARSupportData::Trees;

    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const char* activeName,
                                              const char* kind, const Trees* existing);
    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const std::string& name, const char* kind,
                                              const Trees* existing);
    // Creates a tree for each band. The active one is that of the band `activeName` (null: "VV"), or the first if there is no such band.
    // The last two arguments are ignored.
    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const char* activeName, const char* kind,
                                              const Trees* existing);
    static bool DeleteSARSupportData(ISARSupportData** data) { return SARSupportData::DeleteSARSupportData(data); }
};

}
