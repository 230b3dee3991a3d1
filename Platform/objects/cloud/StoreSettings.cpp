/*
 * Filters the GDAL options of a store and applies them to the calling thread while a scope exists.
 * Settings keep only the options that isForStores accepts. A scope first asks them whether they
 * name a server other than the user's, then overrides the user's secrets if so, and finally sets
 * the store's options. The destructor restores the previous values. Scopes may nest, but must end
 * on their own thread and in reverse order, because the current settings are thread-local.
 */
#include "objects/cloud/StoreSettings.h"
#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>
#include <cpl_conv.h>
#include <cpl_string.h>
#include <cpl_vsi.h>

inline namespace tessarin {

namespace cloud {
namespace {

// The settings of the innermost active scope on this thread; null outside such scopes.
thread_local StoreSettingsPtr current;
thread_local bool withholdsCredentials = false;

// Only options that begin with one of these are accepted, in upper or lower case.
constexpr const char* prefixes[] = {
    "AWS_", "GS_", "OSS_", "SWIFT_", "OS_", "AZURE_", "WEBHDFS_", "GDAL_HTTP_", "GDAL_HTTPS_PROXY", "CPL_GS_ENDPOINT",
    "CPL_AZURE_ENDPOINT", "CPL_AZURE_USE_HTTPS", "CPL_VSIL_CURL_USE_HEAD", "x-amz-", "x-ms-", "x-goog-"};
// These endings overrule the prefixes: "GS_OAUTH2_PRIVATE_KEY_FILE" begins with "GS_" but is
// dropped because of "_FILE".
constexpr const char* namesOfFiles[] = {
    "_FILE", "COOKIEFILE", "COOKIEJAR", "SSLCERT", "SSLKEY", "CAINFO", "CAPATH", "CREDENTIALS_FULL_URI", "CREDENTIALS_RELATIVE_URI"};
// If a store gives one of these a value that differs from the user's, its server counts as
// foreign.
constexpr const char* serverOptions[] = {
    "AWS_S3_ENDPOINT", "CPL_GS_ENDPOINT", "OSS_ENDPOINT", "CPL_AZURE_ENDPOINT", "AZURE_STORAGE_CONNECTION_STRING", "SWIFT_STORAGE_URL",
    "SWIFT_AUTH_V1_URL", "OS_AUTH_URL", "GDAL_HTTP_PROXY", "GDAL_HTTPS_PROXY", "GDAL_HTTP_UNSAFESSL"};
// GDAL inserts these into the host name of the default server.
constexpr const char* serverPartOptions[] = {"AWS_REGION", "AWS_DEFAULT_REGION", "AZURE_STORAGE_ACCOUNT"};
// The user's values for these are overridden while a foreign server is in use. An option that can
// carry a key belongs in this list.
constexpr const char* secrets[] = {
    "AWS_SECRET_ACCESS_KEY", "AWS_ACCESS_KEY_ID", "AWS_SESSION_TOKEN", "GS_SECRET_ACCESS_KEY", "GS_ACCESS_KEY_ID",
    "GS_OAUTH2_REFRESH_TOKEN", "GS_OAUTH2_PRIVATE_KEY", "GS_OAUTH2_PRIVATE_KEY_FILE", "GOOGLE_APPLICATION_CREDENTIALS",
    "CPL_GS_CREDENTIALS_FILE", "OSS_SECRET_ACCESS_KEY", "OSS_ACCESS_KEY_ID", "SWIFT_AUTH_TOKEN", "SWIFT_USER", "SWIFT_KEY",
    "OS_USERNAME", "OS_PASSWORD", "OS_APPLICATION_CREDENTIAL_ID", "OS_APPLICATION_CREDENTIAL_SECRET", "AZURE_STORAGE_ACCESS_KEY",
    "AZURE_STORAGE_ACCESS_TOKEN", "AZURE_STORAGE_SAS_TOKEN", "AZURE_SAS", "AZURE_STORAGE_CONNECTION_STRING", "WEBHDFS_DELEGATION",
    "GDAL_HTTP_USERPWD", "GDAL_HTTP_BEARER", "GDAL_HTTP_HEADERS", "GDAL_HTTP_HEADER_FILE", "GDAL_HTTP_COOKIE", "GDAL_HTTP_COOKIEFILE",
    "GDAL_HTTP_AUTH"};

bool endsWith(const std::string& text, const char* ending) {
    const size_t length = std::strlen(ending);
    // The length is tested first, because a shorter text would make the pointer start before its
    // beginning.
    return text.size() >= length && EQUAL(text.c_str() + text.size() - length, ending);
}

bool isForStores(const std::string& name) {
    return std::any_of(std::begin(prefixes), std::end(prefixes), [&](const char* prefix) { return STARTS_WITH_CI(name.c_str(), prefix); })
        && std::none_of(std::begin(namesOfFiles), std::end(namesOfFiles), [&](const char* ending) { return endsWith(name, ending); });
}

}

StoreSettings::StoreSettings(std::string storeRoot, std::vector<std::pair<std::string, std::string>> storeOptions)
    : root(std::move(storeRoot)), options(std::move(storeOptions)) {
    // Filtering comes before the identity is built, so dropped options do not make settings
    // differ.
    std::erase_if(options, [](const auto& option) { return !isForStores(option.first); });
    identity = root;
    for (const auto& [name, text] : options) identity += "\n" + name + "=" + text;
}

bool StoreSettings::AreFor(const std::string& object) const {
    // The root "/vsis3/b" covers "/vsis3/b" and "/vsis3/b/x" but not "/vsis3/bc", where the next
    // character is no slash.
    return object.starts_with(root) && (object.size() == root.size() || object[root.size()] == '/');
}

std::string StoreSettings::value(const char* name) const {
    // The first option of that name counts, in any case of letters. A missing option gives the
    // same result as an empty one.
    const auto found = std::find_if(options.begin(), options.end(), [&](const auto& option) { return EQUAL(option.first.c_str(), name); });
    return found == options.end() ? "" : found->second;
}

bool StoreSettings::namesForeignServer() const {
    // Compares with the options now in force, so it must run before the scope sets those of the
    // store.
    const auto differs = [&](const char* name) { return !value(name).empty() && value(name) != CPLGetConfigOption(name, ""); };
    // A region such as "eu-west-1" stays within one part of the host name. A value with a dot or
    // slash, such as "example.org/", could lead to another host and counts as foreign.
    const auto changesHost = [&](const char* name) {
        const std::string text = value(name);
        return differs(name)
               && !std::all_of(text.begin(), text.end(), [](unsigned char letter) { return std::isalnum(letter) || letter == '-'; });
    };
    return root.find("://") != std::string::npos || std::any_of(std::begin(serverOptions), std::end(serverOptions), differs)
        || std::any_of(std::begin(serverPartOptions), std::end(serverPartOptions), changesHost);
}

bool StoreSettings::bringsKeys() const {
    const auto has = [&](const char* name) { return !value(name).empty(); };
    // A key pair is usable only if both halves are present. The prefix without a final slash also
    // matches "/vsis3_streaming".
    if (root.starts_with("/vsis3")) return has("AWS_SECRET_ACCESS_KEY") && has("AWS_ACCESS_KEY_ID");
    if (root.starts_with("/vsigs"))
        return (has("GS_SECRET_ACCESS_KEY") && has("GS_ACCESS_KEY_ID")) || has("GS_OAUTH2_REFRESH_TOKEN") || has("GS_OAUTH2_PRIVATE_KEY");
    return has("AZURE_STORAGE_CONNECTION_STRING") || has("AZURE_STORAGE_ACCESS_KEY") || has("AZURE_STORAGE_ACCESS_TOKEN")
        || has("AZURE_STORAGE_SAS_TOKEN") || has("AZURE_SAS");
}

const StoreSettingsPtr& StoreScope::Current() { return current; }
bool StoreScope::WithholdsCredentials() { return withholdsCredentials; }

StoreScope::StoreScope(StoreSettingsPtr settings) {
    // Repeating the current settings does nothing, and as isActive stays false, the destructor
    // does nothing either.
    if (!settings || settings == current) return;
    isActive = true;
    // Decided before the first call of set; afterwards the store's options would be in force and
    // would no longer differ.
    isForeign = settings->namesForeignServer();
    outerKeepsBack = std::exchange(withholdsCredentials, isForeign);
    if (isForeign) {
        for (const char* secret : secrets)
            if (CPLGetConfigOption(secret, nullptr)) set(secret, "");
        set("GDAL_HTTP_NETRC", "NO");
    }
    // Follows the override of the secrets, so that keys from the connection file itself remain
    // usable.
    for (const auto& [name, value] : settings->options) set(name, value.c_str());
    // Without keys of its own, the store is accessed unsigned; otherwise GDAL would look for the
    // user's credentials in further places.
    if (isForeign && !settings->bringsKeys())
        for (const char* unsignedRequests : {"AWS_NO_SIGN_REQUEST", "GS_NO_SIGN_REQUEST", "AZURE_NO_SIGN_REQUEST"})
            set(unsignedRequests, "YES");
    outer = std::exchange(current, std::move(settings));
}

StoreScope::~StoreScope() {
    if (!isActive) return;
    // The reverse order matters if an option was set twice, such as a secret that was overridden
    // and then supplied by the store: the first entry holds the user's value and must be restored
    // last.
    for (auto option = oldOptions.rbegin(); option != oldOptions.rend(); ++option)
        CPLSetThreadLocalConfigOption(option->first.c_str(), option->second ? option->second->c_str() : nullptr);
    current = std::move(outer);
    withholdsCredentials = outerKeepsBack;
    // GDAL caches where a server redirected it for a bucket, and would send signed requests there next time.
    if (isForeign) VSICurlClearCache();
}

void StoreScope::set(const std::string& name, const char* value) {
    // Reads only the thread's value. A global one must not be recorded, or the destructor would
    // pin it to this thread. The text is copied before the change, which may free the old one.
    const char* old = CPLGetThreadLocalConfigOption(name.c_str(), nullptr);
    oldOptions.emplace_back(name, old ? std::optional<std::string>(old) : std::nullopt);
    CPLSetThreadLocalConfigOption(name.c_str(), value);
}

}

}
