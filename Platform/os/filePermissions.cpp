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

__le16& of(Rights& rights, int tag) { return std::ranges::find(rights, tag, &posix_acl_xattr_entry::e_tag)->e_perm; }

Rights rightsTo(const std::string& path, mode_t mode) {
    char stored[XATTR_SIZE_MAX];
    const ssize_t length = getxattr(path.c_str(), attribute, stored, sizeof stored);
    const auto plain = [&](__le16 tag, int shift) { return posix_acl_xattr_entry{tag, __le16(mode >> shift & 7), 0}; };
    Rights rights{plain(ACL_USER_OBJ, 6), plain(ACL_GROUP_OBJ, 3), plain(ACL_OTHER, 0)};
    if (length <= ssize_t(headerLength)) return rights;
    rights.resize((size_t(length) - headerLength) / sizeof rights[0]);
    std::memcpy(rights.data(), stored + headerLength, rights.size() * sizeof rights[0]);
    return rights;
}

// The previous owner would lose access to a file that was private or shared only with single users: adds an entry for that user.
void grantAccess(uid_t oldOwner, Rights& rights) {
    const bool isPlain = rights.size() == 3;
    const auto isHe = [&](const auto& entry) { return entry.e_tag == ACL_USER && entry.e_id == oldOwner; };
    if ((isPlain && (of(rights, ACL_GROUP_OBJ) | of(rights, ACL_OTHER)) & ACL_READ) || std::ranges::any_of(rights, isHe)) return;
    const __le16 own = of(rights, ACL_USER_OBJ);
    if (isPlain) rights.insert(rights.end() - 1, {ACL_MASK, own, 0});
    rights.insert(rights.begin() + 1, {ACL_USER, own, oldOwner});
}

}

void CopyPermissions(int file, const std::string& model) {
    struct stat own, wanted;
    if (fstat(file, &own) != 0 || stat(model.c_str(), &wanted) != 0) return;
    const bool isFolder = S_ISDIR(own.st_mode), isAlone = isFolder || (S_ISREG(own.st_mode) && own.st_nlink == 1);
    if (!isAlone || own.st_uid != geteuid()) return;  // other hard links of the file may be anywhere
    Rights rights = rightsTo(model, wanted.st_mode);
    of(rights, ACL_USER_OBJ) |= ACL_READ | ACL_WRITE;
    if (own.st_gid != wanted.st_gid && fchown(file, uid_t(-1), wanted.st_gid) != 0) of(rights, ACL_GROUP_OBJ) &= of(rights, ACL_OTHER);
    if (own.st_uid != wanted.st_uid && fchown(file, wanted.st_uid, gid_t(-1)) != 0) grantAccess(wanted.st_uid, rights);
    for (auto& entry : rights) entry.e_perm |= isFolder && entry.e_perm & ACL_READ ? ACL_EXECUTE : 0;
    const posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
    std::string stored(reinterpret_cast<const char*>(&header), headerLength);
    stored.append(reinterpret_cast<const char*>(rights.data()), rights.size() * sizeof rights[0]);
    if (fsetxattr(file, attribute, stored.data(), stored.size(), 0) == 0) return;
    const int group = of(rights, ACL_GROUP_OBJ) & of(rights, rights.size() > 3 ? ACL_MASK : ACL_GROUP_OBJ);
    fchmod(file, mode_t(of(rights, ACL_USER_OBJ) << 6 | group << 3 | of(rights, ACL_OTHER)));
}

void CopyPermissions(const std::string& file, const std::string& model) {
    const int opened = open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (opened < 0) return;
    CopyPermissions(opened, model);
    close(opened);
}

void CreateWithPermissionsOf(const std::string& file, const std::string& source) {
    struct stat named, wanted, made;
    if (stat(source.c_str(), &wanted) != 0 || !S_ISREG(wanted.st_mode) || (wanted.st_mode & 044) == 044) return;
    const bool isLink = lstat(source.c_str(), &named) == 0 && S_ISLNK(named.st_mode);  // which anybody may have created
    for (const mode_t group : {wanted.st_mode & S_IRGRP ? 060 : 0, 0}) {
        close(open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600 | group));
        if (!group || !isLink || stat(file.c_str(), &made) != 0 || made.st_gid == wanted.st_gid) return;
        unlink(file.c_str());  // another group may read it
    }
}

bool RenameOver(const std::string& fresh, const std::string& old) {
    struct stat status;
    if (access(old.c_str(), R_OK) != 0 && errno == EACCES) return false;
    const bool isLink = lstat(old.c_str(), &status) == 0 && S_ISLNK(status.st_mode);  // the link is replaced, not its target
    if (!isLink) CopyPermissions(fresh, old);
    return std::rename(fresh.c_str(), old.c_str()) == 0;
}

}
