/*
 * Transfers the permissions of a model file to another one through the extended attribute in which
 * Linux stores access control lists. rightsTo reads the model's list or builds one from its mode;
 * CopyPermissions adapts it to the group and owner that could really be set and writes it in one
 * piece, or as a plain mode where that fails. RenameOver does this before the rename, so the file
 * already has its permissions when it appears under the new name. CreateWithPermissionsOf works
 * before a copy, on a file that is still empty.
 */
#include "os/filePermissions.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <vector>
#include <fcntl.h>
#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

inline namespace tessarin {

namespace {

constexpr char attribute[] = "system.posix_acl_access";
constexpr size_t headerLength = sizeof(posix_acl_xattr_header);
using Rights = std::vector<posix_acl_xattr_entry>;  // stored after a header. A plain mode has three

// The tag must be present: the entries for owner, group and others are in every valid list,
// ACL_MASK only in longer ones.
__le16& of(Rights& rights, int tag) { return std::ranges::find(rights, tag, &posix_acl_xattr_entry::e_tag)->e_perm; }

Rights rightsTo(const std::string& path, mode_t mode) {
    char value[XATTR_SIZE_MAX];
    const ssize_t length = getxattr(path.c_str(), attribute, value, sizeof value);
    // Mode 0640 gives 6 for the owner, 4 for the group and 0 for all others.
    const auto modeEntry = [&](__le16 tag, int shift) { return posix_acl_xattr_entry{tag, __le16(mode >> shift & 7), 0}; };
    Rights rights{modeEntry(ACL_USER_OBJ, 6), modeEntry(ACL_GROUP_OBJ, 3), modeEntry(ACL_OTHER, 0)};
    if (length <= ssize_t(headerLength)) return rights;
    rights.resize((size_t(length) - headerLength) / sizeof rights[0]);
    std::memcpy(rights.data(), value + headerLength, rights.size() * sizeof rights[0]);
    return rights;
}

// The previous owner would lose access to a file that was private or shared only with single users: adds an entry for that user.
void grantAccess(uid_t oldOwner, Rights& rights) {
    const bool isPlain = rights.size() == 3;
    const auto isOldOwner = [&](const auto& entry) { return entry.e_tag == ACL_USER && entry.e_id == oldOwner; };
    if ((isPlain && (of(rights, ACL_GROUP_OBJ) | of(rights, ACL_OTHER)) & ACL_READ) || std::ranges::any_of(rights, isOldOwner)) return;
    const __le16 ownerRights = of(rights, ACL_USER_OBJ);
    // A list with a single user needs a mask. From 0600 this makes owner 6, old owner 6, group 0,
    // mask 6, others 0, in the order of tags that the kernel requires.
    if (isPlain) rights.insert(rights.end() - 1, {ACL_MASK, ownerRights, 0});
    rights.insert(rights.begin() + 1, {ACL_USER, ownerRights, oldOwner});
}

}

void CopyPermissions(int file, const std::string& model) {
    struct stat to, from;
    if (fstat(file, &to) != 0 || stat(model.c_str(), &from) != 0) return;
    const bool isFolder = S_ISDIR(to.st_mode), isAlone = isFolder || (S_ISREG(to.st_mode) && to.st_nlink == 1);
    if (!isAlone || to.st_uid != geteuid()) return;  // other hard links of the file may be anywhere
    Rights rights = rightsTo(model, from.st_mode);
    of(rights, ACL_USER_OBJ) |= ACL_READ | ACL_WRITE;
    // The file then keeps a group that the model does not have: 0640 becomes 0600, as 4 & 0 is 0.
    if (to.st_gid != from.st_gid && fchown(file, uid_t(-1), from.st_gid) != 0) of(rights, ACL_GROUP_OBJ) &= of(rights, ACL_OTHER);
    if (to.st_uid != from.st_uid && fchown(file, from.st_uid, gid_t(-1)) != 0) grantAccess(from.st_uid, rights);
    for (auto& entry : rights) entry.e_perm |= isFolder && entry.e_perm & ACL_READ ? ACL_EXECUTE : 0;
    const posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
    std::string value(reinterpret_cast<const char*>(&header), headerLength);
    value.append(reinterpret_cast<const char*>(rights.data()), rights.size() * sizeof rights[0]);
    if (fsetxattr(file, attribute, value.data(), value.size(), 0) == 0) return;
    const int group = of(rights, ACL_GROUP_OBJ) & of(rights, rights.size() > 3 ? ACL_MASK : ACL_GROUP_OBJ);
    fchmod(file, mode_t(of(rights, ACL_USER_OBJ) << 6 | group << 3 | of(rights, ACL_OTHER)));
}

void CopyPermissions(const std::string& file, const std::string& model) {
    // O_NONBLOCK keeps open from waiting for the other end of a pipe, and O_NOFOLLOW makes it fail
    // on a symbolic link.
    const int descriptor = open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (descriptor < 0) return;
    CopyPermissions(descriptor, model);
    close(descriptor);
}

void CreateWithPermissionsOf(const std::string& file, const std::string& source) {
    struct stat linkStatus, sourceStatus, copyStatus;
    if (stat(source.c_str(), &sourceStatus) != 0 || !S_ISREG(sourceStatus.st_mode) || (sourceStatus.st_mode & 044) == 044) return;
    const bool isLink = lstat(source.c_str(), &linkStatus) == 0 && S_ISLNK(linkStatus.st_mode);  // which anybody may have created
    // A source with 0640 is tried with 0660 first and, if it is a link and the copy's group
    // differs, again with 0600. A source that its group cannot read gets 0600 at once.
    for (const mode_t group : {sourceStatus.st_mode & S_IRGRP ? 060 : 0, 0}) {
        close(open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600 | group));
        if (!group || !isLink || stat(file.c_str(), &copyStatus) != 0 || copyStatus.st_gid == sourceStatus.st_gid) return;
        unlink(file.c_str());  // another group may read it
    }
}

bool RenameOver(const std::string& from, const std::string& to) {
    struct stat status;
    // errno is still EACCES on return. A missing target passes; CopyPermissions then finds no
    // model and changes nothing.
    if (access(to.c_str(), R_OK) != 0 && errno == EACCES) return false;
    const bool isLink = lstat(to.c_str(), &status) == 0 && S_ISLNK(status.st_mode);  // the link is replaced, not its target
    if (!isLink) CopyPermissions(from, to);
    return std::rename(from.c_str(), to.c_str()) == 0;
}

}
