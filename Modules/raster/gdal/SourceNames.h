// What a name may ask of GDAL when a picture brings it, and not the user.
#pragma once
#include <string>

inline namespace tessarin {

bool isOneOf(const std::string& word, const char* list);  // "vrt xml", in any letter case

// GDAL's options with the user's logins for NGW and DAAS, which send them to whatever server a name tells. Mosaics open without them.
inline constexpr const char* logins[] = {"NGW_USERPWD", "GDAL_DAAS_CLIENT_ID", "GDAL_DAAS_API_KEY", "GDAL_DAAS_ACCESS_TOKEN",
                                         "GDAL_DAAS_AUTHORIZATION", "GDAL_DAAS_X_FORWARDED_USER"};

// Why a stored name, as mosaics, functions and transforms have them, may not lead there; null when nothing speaks against it.
const char* whyNoSource(const std::string& name);

// The same of a name for GDAL's virtual file systems. Some send the user's files or passwords to a server, or make a picture of any file,
// as soon as GDAL is asked whether the file is there.
const char* whyNoFile(const char* name);

}
