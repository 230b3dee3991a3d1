#pragma once
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

inline namespace tessarin {

namespace cloud {

// How GDAL reaches the store of one connection file. People get such files from others: they choose no settings but those of network file
// systems, and no files of this machine. They may name a server; it sees the user's own keys only when the user's settings name it too.
class StoreSettings {
public:
    // Of the store below `root`, a path of GDAL's virtual file systems.
    StoreSettings(std::string root, std::vector<std::pair<std::string, std::string>> options);

    bool AreFor(const std::string& object) const;  // is it the root, or does it lie below?
    const std::string& Identity() const { return identity; }  // the same for equal settings

private:
    friend class StoreScope;
    bool namesForeignServer() const;
    bool bringsKeys() const;
    std::string value(const char* name) const;

    std::string root, identity;
    std::vector<std::pair<std::string, std::string>> options;
};
using StoreSettingsPtr = std::shared_ptr<const StoreSettings>;

// Puts the settings on for this thread and the time of a scope. Null: as if there were no scope.
class StoreScope {
public:
    explicit StoreScope(StoreSettingsPtr settings);
    ~StoreScope();
    StoreScope(const StoreScope&) = delete;
    StoreScope& operator=(const StoreScope&) = delete;
    static const StoreSettingsPtr& Current();
    static bool KeepsKeysBack();  // whether the user's keys are withheld from the current store's server

private:
    void set(const std::string& name, const char* value);
    StoreSettingsPtr outer;
    bool outerKeepsBack = false, isActive = false, isForeign = false;
    std::vector<std::pair<std::string, std::optional<std::string>>> before;
};

}

}
