/*
 * Opens a file to the same users as a model file. ShareLike accepts files of the current user
 * without other hard links, reads the model's access list with rightsTo and passes it to share.
 * That works in an order which keeps the file's present group from getting rights meant for the
 * model's group: reduced rights first, then the group, then the full rights, and the owner last.
 * put writes the rights each time, as an access list or else as a mode.
 */
#include "os/fileRights.h"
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
constexpr auto noId = __le32(ACL_UNDEFINED_ID);

using Rights = std::vector<posix_acl_xattr_entry>;  // those of a plain mode are three

__le16& of(Rights& rights, int tag) {
    return std::find_if(rights.begin(), rights.end(), [&](const auto& entry) { return entry.e_tag == tag; })->e_perm;
}

Rights rightsTo(const std::string& path, mode_t mode) {
    // The buffer has the maximum size of an attribute, so no list is too long for it.
    std::vector<char> stored(XATTR_SIZE_MAX);
    const ssize_t length = getxattr(path.c_str(), attribute, stored.data(), stored.size());
    const auto plain = [&](__le16 tag, int shift) { return posix_acl_xattr_entry{tag, __le16(mode >> shift & 7), noId}; };
    Rights rights{plain(ACL_USER_OBJ, 6), plain(ACL_GROUP_OBJ, 3), plain(ACL_OTHER, 0)};
    // Without a stored list (-1, or just a header), the three entries made from the mode are the
    // answer.
    if (length <= ssize_t(headerLength)) return rights;
    rights.resize((size_t(length) - headerLength) / sizeof rights[0]);
    std::memcpy(rights.data(), &stored[headerLength], rights.size() * sizeof rights[0]);
    return rights;
}

void put(int file, Rights rights) {
    const posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
    std::string stored(reinterpret_cast<const char*>(&header), headerLength);
    stored.append(reinterpret_cast<const char*>(rights.data()), rights.size() * sizeof rights[0]);
    if (fsetxattr(file, attribute, stored.data(), stored.size(), 0) == 0) return;
    // A mode has no mask, so it is applied to the group here: group 6 with mask 4 gives 4.
    const int group = rights.size() > 3 ? of(rights, ACL_GROUP_OBJ) & of(rights, ACL_MASK) : of(rights, ACL_GROUP_OBJ);
    fchmod(file, mode_t(of(rights, ACL_USER_OBJ) << 6 | group << 3 | of(rights, ACL_OTHER)));
}

// Whoever could read a file alone, or shared it with single users, would not be able to any more: he becomes one of these.
void letIn(uid_t oldOwner, int file, Rights rights) {
    const bool isPlain = rights.size() == 3;
    const auto isHe = [&](const auto& entry) { return entry.e_tag == ACL_USER && entry.e_id == oldOwner; };
    if (isPlain && (of(rights, ACL_GROUP_OBJ) | of(rights, ACL_OTHER)) & ACL_READ) return;
    if (std::any_of(rights.begin(), rights.end(), isHe)) return;
    const __le16 own = of(rights, ACL_USER_OBJ);
    // Entries for single users require a mask. It goes before the entry for all others, and the
    // new user right after the owner, as the kernel checks the order of tags.
    if (isPlain) rights.insert(rights.end() - 1, {ACL_MASK, own, noId});
    rights.insert(rights.begin() + 1, {ACL_USER, own, oldOwner});
    put(file, rights);
}

void share(int file, const struct stat& own, const struct stat& model, Rights rights) {
    of(rights, ACL_USER_OBJ) |= ACL_READ | ACL_WRITE;
    if (S_ISDIR(own.st_mode))
        for (auto& entry : rights) entry.e_perm |= entry.e_perm & ACL_READ ? ACL_EXECUTE : 0;
    if (own.st_gid != model.st_gid) {
        Rights ofStrangers = rights;  // while the group is not the model's, its members count as all others
        // Both get what group and others have in common: 0 for 0640, and also for 0604, where the
        // members of the model's group, still counted among the others, must stay out.
        of(ofStrangers, ACL_GROUP_OBJ) = of(ofStrangers, ACL_OTHER) &= of(rights, ACL_GROUP_OBJ);
        put(file, ofStrangers);
        if (fchown(file, uid_t(-1), model.st_gid) != 0) rights = ofStrangers;
    }
    put(file, rights);
    // If the owner is the same, fchown succeeds without effect; otherwise it needs privileges, and
    // letIn makes up for its failure. It comes last, since setting the rights of another user's
    // file would need privileges too.
    if (fchown(file, model.st_uid, gid_t(-1)) != 0) letIn(model.st_uid, file, rights);
}

}

void ShareLike(int file, const std::string& model) {
    struct stat own, wanted;
    if (fstat(file, &own) != 0 || stat(model.c_str(), &wanted) != 0) return;
    const bool isAlone = S_ISDIR(own.st_mode) || (S_ISREG(own.st_mode) && own.st_nlink == 1);  // a hard link may lead anywhere
    if (isAlone && own.st_uid == geteuid()) share(file, own, wanted, rightsTo(model, wanted.st_mode));
}

void ShareLike(const std::string& file, const std::string& model) {
    const int opened = open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (opened < 0) return;
    ShareLike(opened, model);
    close(opened);
}

bool RenameOver(const std::string& fresh, const std::string& old) {
    struct stat status;
    if (access(old.c_str(), R_OK) != 0 && errno == EACCES) return false;
    const bool isLink = lstat(old.c_str(), &status) == 0 && S_ISLNK(status.st_mode);  // which goes, and not what it leads to
    if (!isLink) ShareLike(fresh, old);
    return std::rename(fresh.c_str(), old.c_str()) == 0;
}

}
