// The metadata trees of one radar dataset, usually one per band. One of them is active.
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
    // Uses the trees in `existing`, which remain owned by the caller; if `existing` is null, creates a tree for each name. Throws
    // std::invalid_argument if a tree is missing or cannot be created.
    ISARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const Trees* existing);
    virtual ~ISARSupportData() = default;
    // Null if the sensor of the dataset is unknown.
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
                                              const Trees* existing);  // null on failure
    static bool DeleteSARSupportData(ISARSupportData** data);  // sets the pointer to null

    std::string GetSwath() const override;  // "IW1"; empty for sensors other than Sentinel-1

protected:
    SARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const char* activeName, const Trees* existing);
    ~SARSupportData() override = default;
    bool SetDefaultActiveAbstractMetadata(const char* name) override;  // case-insensitive; a single tree is always active
    bool SetSARSupportDataName(const char* name) override;  // ignores the name: there is only one kind
};

// All return null on failure. `kind` is "SAR Support Data" (case-insensitive) or null.
class TESSARIN_API SARSupportDataFactory {
public:
    using Trees = ISARSupportData::Trees;

    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const std::vector<std::string>& names, const char* activeName,
                                              const char* kind, const Trees* existing);
    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const std::string& name, const char* kind,
                                              const Trees* existing);
    // Creates a tree for each band. The active tree is that of the band `activeName` (null: "VV"), or the first if there is no such band.
    // `kind` and `existing` are ignored.
    static ISARSupportData* NewSARSupportData(const IRasterDataset* dataset, const char* activeName, const char* kind,
                                              const Trees* existing);
    static bool DeleteSARSupportData(ISARSupportData** data) { return SARSupportData::DeleteSARSupportData(data); }
};

}
