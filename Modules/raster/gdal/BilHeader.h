// Corrects the header that GDAL writes for a BIL file.
#pragma once
#include <optional>
#include <string>

inline namespace tessarin {

// Rewrites the NoData value with full precision, or removes its line if there is none. GDAL writes eight digits, so that 4294967295 is read
// back as 4294967300, and keeps the first value even if another one is set later. False if the header cannot be replaced.
bool completeBilHeader(const std::string& file, const std::optional<double>& noData);

}
