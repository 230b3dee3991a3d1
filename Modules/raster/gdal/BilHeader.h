// The header of a BIL file, where GDAL's own falls short.
#pragma once
#include <optional>
#include <string>

inline namespace tessarin {

// GDAL writes a NoData value with eight digits, 4294967295 comes back as 4294967300, and keeps the first one whatever is put later. False
// when the whole value cannot be stored.
bool completeBilHeader(const std::string& file, const std::optional<double>& noData);

}
