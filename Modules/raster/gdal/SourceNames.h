// What a name may ask of GDAL when a picture brings it, and not the user.
#pragma once
#include <string>

inline namespace tessarin {

bool isOneOf(const std::string& word, const char* list);  // "vrt xml", in any letter case

// Why a mosaic may not have this source; null when nothing speaks against it.
const char* whyNoSource(const std::string& name);

// The same of a name for GDAL's virtual file systems. Some send the user's files or passwords to a server, or make a picture of any file,
// as soon as GDAL is asked whether the file is there.
const char* whyNoFile(const char* name);

}
