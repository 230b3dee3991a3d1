#pragma once
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

inline namespace tessarin {

namespace cloud {

// The GDAL settings for the store of one connection file. Such files are not trusted: only options of network file systems are accepted,
// and none that name files. If the file specifies a server, that server receives the user's own keys only if the user's settings specify
// the same one.
class StoreSettings {
public:
    // root: the GDAL path of the store.
    StoreSettings(std::string root, std::vector<std::pair<std::string, std::string>> options);

    bool AreFor(const std::string& object) const;  // true for the root and all paths below it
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

// Applies the settings to this thread until the end of the scope. Null has no effect.
class StoreScope {
public:
    explicit StoreScope(StoreSettingsPtr settings);
    ~StoreScope();
    StoreScope(const StoreScope&) = delete;
    StoreScope& operator=(const StoreScope&) = delete;
    static const StoreSettingsPtr& Current();
    static bool WithholdsCredentials();  // whether the user's keys are withheld from the current store's server

private:
    void set(const std::string& name, const char* value);
    StoreSettingsPtr outer;
    bool outerKeepsBack = false, isActive = false, isForeign = false;
    std::vector<std::pair<std::string, std::optional<std::string>>> oldOptions;
};

}

}
