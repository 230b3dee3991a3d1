#pragma once
#include <string>

inline namespace tessarin {

// Gives a file that accompanies or replaces another one (the model) the model's mode, group and access control list, and as root also its
// owner. The owner can always read and write the file, and a folder can be entered by everybody who may read the model. If the model's
// group cannot be set, the file's own group gets no more permissions than all other users. Changes only files and folders of the current
// user, and no files with several hard links. Passing the file by its path releases this process's POSIX locks on it; those on the model
// are always kept.
void CopyPermissions(const std::string& file, const std::string& model);
void CopyPermissions(int file, const std::string& model);  // open in any mode

// To be called before copying a file. Unless everybody may read the source, creates an empty file for the copy, accessible only to its
// owner and, if the source's group may read the source, to the copy's group; for a symbolic link only if both groups are the same.
void CreateWithPermissionsOf(const std::string& file, const std::string& source);

// Renames `from` to `to`, and gives it the permissions of the replaced file. On failure returns false, with the reason in errno; EACCES
// also if the old file is not readable, since the new one would lack its content.
bool RenameOver(const std::string& from, const std::string& to);

}
