#pragma once
#include <string>

inline namespace tessarin {

// A file that stands beside or in place of another one gets its mode, group and access list, from root its owner too. Its owner may always
// write it, and a folder may be entered by whoever may read the model. Where the group cannot be kept, it gets what all others get. Other
// files than new ones of this process stay as they are. By its path, POSIX locks on the file are lost; those on the model never are.
void CopyPermissions(const std::string& file, const std::string& model);
void CopyPermissions(int file, const std::string& model);  // open in whatever way

// Before a file is copied that not everybody may read: makes an empty one for the copy, which is closed to the same people. Its group may
// read it where that of the source may; if a link leads to the source, only where the two are one group.
void CreateWithPermissionsOf(const std::string& file, const std::string& source);

// Renames a new file over an old one, whose rights it gets. False: errno tells why; EACCES also where the old one may not be read, since
// the new one would lack what it says.
bool RenameOver(const std::string& fresh, const std::string& old);

}
