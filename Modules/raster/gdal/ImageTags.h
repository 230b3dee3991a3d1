#pragma once
#include <string>
#include <gdal_priv.h>
#include "platform.h"

inline namespace tessarin {

// The items of a metadata domain. For "EXIF" those that GDAL keeps among the plain ones too, and what only the first directory of a TIFF
// says about the camera; for "FLIR" the window's transmission and the humidity under their own names.
CPLStringList readImageTags(GDALDataset& dataset, const std::string& domain);

// The bytes in which a TIFF file tells its coordinate system: files with equal ones have the same. Empty when there are none.
std::string readGeoKeys(const char* path);

// False when a record in the thermal segments of a JPEG picture ends behind 4 GB: GDAL, which adds up in 32 bits, would read beyond them.
bool areThermalRecordsSafe(const char* path);

// An item of an XMP packet, such as "MicaSense:FlightId": an attribute or a child element of a description. False without one.
bool findPacketItem(const std::string& packet, const String& name, String& text);

// Cameras that write a file for each of their bands say in its packet which one it holds. Empty for other files.
String readBandName(GDALDataset& dataset);

}
