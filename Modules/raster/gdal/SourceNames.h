// Which names GDAL may open if they come from an image, not from the user.
#pragma once
#include <string>

inline namespace tessarin {

bool isOneOf(const std::string& word, const char* list);  // "vrt xml", case-insensitive

// GDAL's options with the user's logins for NGW and DAAS, which are sent to any server that a name specifies. Mosaics are opened without
// them.
inline constexpr const char* logins[] = {"NGW_USERPWD", "GDAL_DAAS_CLIENT_ID", "GDAL_DAAS_API_KEY", "GDAL_DAAS_ACCESS_TOKEN",
                                         "GDAL_DAAS_AUTHORIZATION", "GDAL_DAAS_X_FORWARDED_USER"};

// Why a name stored in a mosaic, function or transform must not be opened; null if it may be.
const char* whyNoSource(const std::string& name);

// Why a stored name in GDAL's virtual file systems must not be opened; null if it may be. As soon as GDAL checks whether a file exists,
// some of these file systems send the user's files or passwords to a server, or read any file as an image.
const char* whyNoFile(const char* name);

}
