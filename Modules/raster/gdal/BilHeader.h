// The header of a BIL file, where GDAL's own falls short.
#pragma once
#include <string>

inline namespace tessarin {

// GDAL writes a NoData value with eight digits: 4294967295 comes back as 4294967300. False when the whole value cannot be stored.
bool completeBilHeader(const std::string& file, double noData);

}
