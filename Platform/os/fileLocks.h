#pragma once
#include <string>

inline namespace tessarin {

// Who writes a raster holds an exclusive flock on its file. True while any process does, this one included.
bool IsBeingWritten(const std::string& hostPath);

}
