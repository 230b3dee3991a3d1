#pragma once

inline namespace tessarin {

// Whether a classic netCDF file contains its complete header. The format's own library allocates memory for all dimensions, variables and
// values that a header announces before it reads them. True for all other files.
bool hasWholeNetcdfHeader(const char* file);

}
