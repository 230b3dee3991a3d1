/*
 * Judges names by their text and GDAL's configuration, without opening anything. whyNoSource and
 * whyNoFile return null for consent or a constant text with the reason, which nobody has to free.
 * whyNoSource handles names with a driver's prefix and leaves databases to whyNoDatabase, while
 * whyNoFile handles virtual paths and leaves the options of /vsicurl to sendsFiles. Neither of the
 * two calls the other, so a caller that needs both answers must ask both.
 */
#include "Modules/raster/gdal/SourceNames.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <cpl_conv.h>
#include <cpl_string.h>

inline namespace tessarin {

namespace {

// "/vsicurl?header_file=/home/me/key&url=http://server/a.tif", each part URL-encoded
bool sendsFiles(const char* options) {
    for (const char* address : {"http://", "https://", "ftp://", "file://"})
        if (STARTS_WITH(options, address)) return false;
    const CPLStringList parts(CSLTokenizeString2(options + (*options == '?'), "&", 0));
    for (int i = 0; i < parts.size(); ++i) {
        // Decoding must follow the split at &, or an encoded & within a value would start a new
        // option. It must precede the comparison, so that Header%5fFile is recognised.
        const std::unique_ptr<char, decltype(&VSIFree)> option(CPLUnescapeString(parts[i], nullptr, CPLES_URL), VSIFree);
        char* name = nullptr;
        CPLParseNameValue(option.get(), &name);
        const std::unique_ptr<char, decltype(&VSIFree)> nameOwner(name, VSIFree);
        if (name && isOneOf(name, "header_file proxy")) return true;
    }
    return false;
}

constexpr const char* callsFunctions = "conditions in a stored name must not call functions";
constexpr const char* lacksPassword = "a stored name needs a password of its own";

// GDAL removes the quotes and passes unknown options on to the database's library. That reads "user= password=x" as a user without a
// password, and sends the one that it finds in the user's own file.
const char* whyNoDatabase(std::string name) {
    if (name.find('\\') != name.npos) return callsFunctions;  // may hide where a condition ends
    std::replace(name.begin(), name.end(), '\'', '"');
    const CPLStringList options(CSLTokenizeString2(name.c_str() + std::strlen("PG:"), " ", CSLT_HONOURSTRINGS));
    int passwords = 0;
    for (int i = 0; i < options.size(); ++i) {
        const std::string option = options[i], key = option.substr(0, option.find('='));
        // The last size check refuses empty values: "password=" has a key of 8 characters and 9 in
        // all, and 8 + 1 < 9 is false. An option without = fails too, as its key is the whole
        // option.
        const bool isPlain = !key.empty() && key.find_first_not_of("abcdefghijklmnopqrstuvwxyz_") == key.npos && key.size() + 1 < option.size()
                             && (isOneOf(key, "where schema table column") || option.find_first_of(" \t\r\n\v\f") == option.npos);
        if (!isPlain) return lacksPassword;
        if (key == "where" && option.find_first_of("();") != option.npos) return callsFunctions;
        passwords += key == "password";
    }
    return passwords == 1 ? nullptr : lacksPassword;
}

}

bool isOneOf(const std::string& word, const char* list) {
    if (word.empty()) return false;
    const size_t length = word.size();
    // Comparing lengths first keeps a mere beginning such as "head" from matching "header_file".
    for (const char* at = list; *at; at += std::strcspn(at, " "), at += *at == ' ')
        if (std::strcspn(at, " ") == length && EQUALN(at, word.c_str(), length)) return true;
    return false;
}

const char* whyNoFile(const char* name) {
    constexpr const char* reason = "an image must not be composed of parts of other files";
    if (STARTS_WITH(name, "/vsicurl/") || STARTS_WITH(name, "/vsicurl?"))
        return sendsFiles(name + std::strlen("/vsicurl/")) ? "an address must not specify a header file or a proxy" : nullptr;
    if (STARTS_WITH(name, "/vsikerchunk_")) return reason;
    if (!STARTS_WITH(name, "/vsisparse/")) return nullptr;
    const char* const description = name + std::strlen("/vsisparse/");  // GDAL writes some itself, for TIFF and CALS
    const bool isOwn = STARTS_WITH(description, "/vsimem/sparse_") || STARTS_WITH(description, "/vsimem/cals/sparse_");
    return isOwn ? nullptr : reason;
}

const char* whyNoSource(const std::string& name) {
    if (STARTS_WITH_CI(name.c_str(), "PG:")) return whyNoDatabase(name);
    const auto isSet = [](const char* login) { return *CPLGetConfigOption(login, "") != 0; };
    // A name without a colon is compared as a whole. One login of either service is enough to
    // refuse both prefixes.
    if (isOneOf(name.substr(0, name.find(':')), "NGW DAAS") && std::any_of(std::begin(logins), std::end(logins), isSet))
        return "a stored name cannot use the user's logins";
    const bool choosesCache = STARTS_WITH_CI(name.c_str(), "PLMosaic:") && CPLString(name).tolower().find("cache_path") != name.npos;
    return choosesCache ? "a stored name must not set a cache path" : nullptr;
}

}
