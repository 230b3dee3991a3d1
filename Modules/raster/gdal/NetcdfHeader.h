#pragma once

inline namespace tessarin {

// Whether the header of a classic netCDF file ends before the file does. The format's own library makes room for all dimensions, variables
// and values that a header announces before it looks for them. True for all other files.
bool hasWholeNetcdfHeader(const char* file);

}
