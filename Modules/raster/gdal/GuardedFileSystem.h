// Lets this library decide which names GDAL's virtual file systems know.
#pragma once

inline namespace tessarin {

// Whether a file seems not to be there. access: as for fopen; null when it is only asked about.
using IsHidden = bool (*)(const char* file, const char* access);

// Stands over the file system of GDAL that answers for names with this start ("": plain paths), and passes on what is not hidden.
void guardFileSystem(const char* start, IsHidden isHidden);

// In a forked process: those that GDAL had open for this library lead nowhere from now on. Parent and child share the place in a file, and
// even the end of a process moves it, or writes what was held back.
void cutInheritedFiles();

}
