#pragma once
#include <string>
#include <gdal_priv.h>
#include "platform.h"

inline namespace tessarin {

// The items of a metadata domain. For "EXIF", these include the ones that GDAL keeps in the default domain, and what only the first
// directory of a TIFF contains about the camera; for "FLIR", the window's transmission and the humidity have their own names.
CPLStringList readImageTags(GDALDataset& dataset, const std::string& domain);

// The bytes that define the coordinate system of a TIFF file: files with equal bytes have the same. Empty if there are none.
std::string readGeoKeys(const char* path);

// False if a record in the thermal segments of a JPEG image ends beyond 4 GB: GDAL, which adds up in 32 bits, would read past the segments.
bool areThermalRecordsSafe(const char* path);

// An item of an XMP packet, such as "MicaSense:FlightId": an attribute or a child element of a description. False: there is none.
bool findPacketItem(const std::string& packet, const String& name, String& text);

// Cameras that write one file per band store the name of the band in the file's XMP packet. Empty for other files.
String readBandName(GDALDataset& dataset);

}
