// The header of a BIL file, where GDAL's own falls short.
#pragma once
#include <optional>
#include <string>

inline namespace tessarin {

// Writes the NoData value in full, or takes the line away when there is none. GDAL writes eight digits, so that 4294967295 comes back as
// 4294967300, and keeps the first value whatever is put later. False when the header cannot be replaced.
bool completeBilHeader(const std::string& file, const std::optional<double>& noData);

}
