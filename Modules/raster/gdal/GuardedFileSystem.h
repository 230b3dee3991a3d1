// Lets this library hide files from GDAL's virtual file systems.
#pragma once

inline namespace tessarin {

// Whether a file is reported as missing. access: as for fopen; null if the file is only queried.
using IsHidden = bool (*)(const char* file, const char* access);

// Wraps GDAL's file system for names with this prefix ("": plain paths), and forwards calls for files that are not hidden.
void guardFileSystem(const char* start, IsHidden isHidden);

// In a forked process: redirects the files that GDAL had open for this library to /dev/null. Parent and child share the position in a file,
// and even the end of a process moves it, or writes buffered data.
void cutInheritedFiles();

}
