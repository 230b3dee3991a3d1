// What a name may ask of GDAL when a picture brings it, and not the user.
#pragma once
#include <string>

inline namespace tessarin {

// Of GDAL's virtual file systems: a name that sends the user's files or passwords to a server, or makes a picture of any file. It does so
// as soon as somebody asks whether the file is there.
bool isHarmfulFile(const char* name);

// Why a mosaic may not have this source; null when nothing speaks against it.
const char* whyNoSource(const std::string& name);

}
