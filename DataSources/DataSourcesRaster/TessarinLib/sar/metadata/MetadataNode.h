// The bases of the trees that hold a radar product's metadata: a root, and nodes below it. Both keep a table of what could not be read.
#pragma once
#include <map>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace MetadataUtil {

// What could not be read, by key. The flag is false; the number is 1 when a value was there but of no use, 0 when there was none.
using MetadataStatus = std::map<std::string, std::pair<bool, int>>;

class TESSARIN_API AbstractMetadata {
public:
    virtual ~AbstractMetadata() = default;
    // Builds a tree for each name, of the member dataset with this name where there are several. The trees are the caller's; a name that
    // already has one keeps it. True when there are then as many trees as names; without radar data they are empty.
    virtual bool GetAbstractMetadata(IRasterDataset* dataset, std::map<std::string, AbstractMetadata*>& trees,
                                     std::vector<std::string> names, std::vector<std::string>* reserved) const = 0;
    virtual std::string GetSensorName() const { return "UNKNOWN"; }
    virtual const MetadataStatus& GetStatus() const { return status; }
    virtual void set_status(const wchar_t* key, bool flag, int number) { set_status(String(key).ToUtf8(), flag, number); }
    virtual void set_status(std::string key, bool flag, int number) { status[std::move(key)] = {flag, number}; }

private:
    MetadataStatus status;
};

class TESSARIN_API AbstractMetadataNode {
public:
    virtual ~AbstractMetadataNode() = default;

    void set_group(std::string name) { group = std::move(name); }
    void set_group(std::vector<std::string> parts);  // joined by ":"; none changes nothing

    MetadataStatus& GetStatus() { return status; }
    const MetadataStatus& GetStatus() const { return status; }
    void set_status(std::string key, bool flag, int number);  // under the group, where there is one
    void set_status(const wchar_t* key, bool flag, int number) { set_status(String(key).ToUtf8(), flag, number); }
    // Under the names alone, joined by ":".
    void set_status(const wchar_t* first, const wchar_t* second, bool flag, int number);
    void set_status(const std::vector<std::string>& parts, bool flag, int number);

private:
    std::string group;
    MetadataStatus status;
};

}

}
