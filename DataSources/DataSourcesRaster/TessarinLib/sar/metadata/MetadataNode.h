// Base classes of the metadata trees of radar products: a root, and the nodes below it. Both record which values could not be read.
#pragma once
#include <map>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace MetadataUtil {

// Values that could not be read, by key. The flag is false; the number is 1 if the value exists but is unusable, 0 if it is missing.
using MetadataStatus = std::map<std::string, std::pair<bool, int>>;

class TESSARIN_API AbstractMetadata {
public:
    virtual ~AbstractMetadata() = default;
    // Adds a tree to `trees` for each of the `names` that has none there yet. The tree of a computed dataset is read from its first stored
    // source whose name contains the tree's name. The caller owns the trees. Returns whether there are then as many trees as names. Without
    // radar data, the trees are empty.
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
    void set_group(std::vector<std::string> parts);  // joined by ":"; an empty list has no effect

    MetadataStatus& GetStatus() { return status; }
    const MetadataStatus& GetStatus() const { return status; }
    void set_status(std::string key, bool flag, int number);  // the group, if there is one, precedes the key
    void set_status(const wchar_t* key, bool flag, int number) { set_status(String(key).ToUtf8(), flag, number); }
    // The key consists of the given parts, joined by ":", without the group.
    void set_status(const wchar_t* first, const wchar_t* second, bool flag, int number);
    void set_status(const std::vector<std::string>& parts, bool flag, int number);

private:
    std::string group;
    MetadataStatus status;
};

}

}
