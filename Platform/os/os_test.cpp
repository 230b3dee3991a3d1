/*
 * Tests the replacements for Windows system calls: paths, files, permissions, folders, lock files,
 * settings, processes, dates, modules and events. Two functions of the C library, flock and link,
 * are replaced for the whole test program, and two variables make them behave like disks that lack
 * locks or hard links; tests that change these variables must reset them. Most tests work in a
 * temporary folder. Where behaviour depends on who acts, the work runs in a forked process or as
 * another user, and the tests of permissions are skipped unless root runs them.
 */
#include <gmock/gmock.h>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <linux/capability.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <thread>
#include "Modules/testing/otherUsers.h"
#include "Modules/testing/testing.h"
#include "halvex/text.h"
#include "os/dates.h"
#include "os/fileLocks.h"
#include "os/filePermissions.h"
#include "os/files.h"
#include "os/modules.h"
#include "os/process.h"
#include "os/registry.h"

static int lockFailure = 0;  // of the disk. EBADF: as on network disks, for exclusive locks on files that are open only for reading

// The program's own definition takes precedence over that of the C library, so the code under test
// calls this one. It reaches the kernel by syscall, because calling flock would call itself. With
// EBADF, just exclusive requests on files open for reading are refused; with any other failure,
// every request is.
extern "C" int flock(int file, int operation) noexcept {
    const bool isRefused = lockFailure != EBADF || (operation & LOCK_EX && (fcntl(file, F_GETFL) & O_ACCMODE) == O_RDONLY);
    return lockFailure && isRefused ? (errno = lockFailure, -1) : int(syscall(SYS_flock, file, operation));
}

static bool hasHardLinks = true;  // false: as on exFAT disks

// EPERM is what link reports on a disk that does not support hard links.
extern "C" int link(const char* from, const char* to) noexcept {
    return hasHardLinks ? int(syscall(SYS_link, from, to)) : (errno = EPERM, -1);
}

inline namespace tessarin {

namespace {

using testing::ElementsAre;
using testing_support::TemporaryFolder;

String wide(const std::filesystem::path& path) { return String816(path.native()); }
void write(const std::filesystem::path& path, const std::string& text) { std::ofstream(path) << text; }

// Runs work in another process; its return value becomes the exit code.
template <class Work> int inOtherProcess(Work work) {
    const pid_t child = fork();
    // _exit skips the exit handlers and the flushing of buffers that the child copied from the
    // tests. Expectations that fail in the child are unknown to the parent, so work has to return
    // its result.
    if (child == 0) _exit(work());
    int status = 0;
    waitpid(child, &status, 0);
    // Just the lowest 8 bits of the result arrive, which suffices for truth values and small error
    // codes.
    return WEXITSTATUS(status);
}

TEST(Paths, SplitAsWritten) {
    // The column "only" is the folder without its drive, share or host. The folder directly below
    // a root keeps its separator, as in "D:\" and "/", since "D:" alone would mean something else.
    const struct { const wchar_t *path, *folder, *only, *file, *base, *extension; } cases[]{
        {L"/data/a.b.tif", L"/data", L"/data", L"a.b.tif", L"a.b", L".tif"},
        {L"D:\\data\\a.tif", L"D:\\data", L"\\data", L"a.tif", L"a", L".tif"},
        {L"D:\\a", L"D:\\", L"\\", L"a", L"a", L""},
        {L"/a.tif", L"/", L"/", L"a.tif", L"a", L".tif"},
        {L"\\\\server\\share\\data\\a.tif", L"\\\\server\\share\\data", L"\\data", L"a.tif", L"a", L".tif"},
        {L"x.SAFE", L"", L"", L"x.SAFE", L"x", L".SAFE"},
        {L"https://host/a.v/b", L"https://host/a.v", L"/a.v", L"b", L"b", L""},
        {L"a.b/..", L"a.b", L"a.b", L"..", L"..", L""},
    };
    for (const auto& test : cases) {
        const FileSystemPath path(test.path);
        EXPECT_EQ(path.GetPath(false), test.folder);
        EXPECT_EQ(path.GetDirectoryOnly(), test.only) << path.Text().ToUtf8();
        EXPECT_EQ(path.GetFile(), test.file);
        EXPECT_EQ(path.GetBaseName(), test.base);
        EXPECT_EQ(path.GetExtension(), test.extension);
    }
    FileSystemPath path(L"D:\\data\\a.tif");
    // The extension is given without its dot, and replacing the base name afterwards keeps it:
    // a.tif, a.tfw, b.tfw. Append joins with a backslash although its argument begins with a
    // slash, and does not change the slash inside it.
    path.SetExtension(L"tfw");
    path.SetBaseName(L"b");
    path.Append(L"/c/d");
    EXPECT_EQ(path.Text(), L"D:\\data\\b.tfw\\c/d");
    path.AppendFile(L"e");
    EXPECT_EQ(path.Text(), L"D:\\data\\b.tfw\\c/d/e");
}

TEST(Paths, Normalize) {
    // The last column is the result of PathCanonicalizeW: false if a ".." has no folder left to
    // cancel. In "D:\a\..\..\b" the first one cancels a, and the second would leave the root, so
    // Normalize drops it. In the relative "..\a" it must stay, because the folder above is
    // unknown.
    const struct { const wchar_t *path, *plain; bool staysBelowRoot; } cases[]{
        {L"/a//b/./c/../d", L"/a/b/d", true}, {L"/a/b/..", L"/a", true}, {L"/../a", L"/a", false}, {L"..\\a", L"..\\a", false}, {L"D:\\a\\..\\..\\b", L"D:\\b", false},
        {L"https://host//a/../b/", L"https://host/b/", true}, {L"/", L"/", true}, {L"", L"", true},
    };
    for (const auto& test : cases) {
        FileSystemPath path(test.path);
        path.Normalize();
        EXPECT_EQ(path.Text(), test.plain);
        String canonical;
        EXPECT_EQ(PathCanonicalizeW(canonical, test.path), test.staysBelowRoot) << String(test.path).ToUtf8();
    }
    // A prefix must end at a separator: "/data" contains "/data/a" but not "/database/a". Paths
    // with a drive are compared without regard to case and kind of slash.
    EXPECT_TRUE(PathIsPrefixW(L"/data", L"/data/a") && !PathIsPrefixW(L"/data", L"/database/a") && PathIsPrefixW(L"D:\\Data", L"d:/data/a"));
    // Two relative paths have no root, so they do not share one.
    EXPECT_TRUE(PathIsSameRootW(L"\\\\S\\share\\a", L"\\\\s\\Share\\b") && !PathIsSameRootW(L"C:\\a", L"D:\\a") && PathIsSameRootW(L"/a", L"/b") && !PathIsSameRootW(L"a", L"b"));
    // "\a" and "C:a" count as not relative, although each lacks a part of a full path.
    EXPECT_TRUE(PathIsRelativeW(L"a/b") && !PathIsRelativeW(L"\\a") && !PathIsRelativeW(L"C:a") && PathIsUNCW(L"\\\\s\\x") && !PathIsUNCW(L"/s"));
}

TEST(Files, AreFoundWhateverTheirNames) {
    const TemporaryFolder folder;
    write(folder / "image.TFW", "world");
    // The byte E9 is é in Latin-1 but not valid UTF-8, as in names that older programs have
    // written. The file must still be found by its Unicode name.
    write(folder / "caf\xE9 100%.txt", "latin");
    const String start = wide(folder.path()) + L"\\";
    EXPECT_TRUE(FileExists(start + L"image.tfw"));
    EXPECT_FALSE(FileExists(start + L"other.tfw"));
    const String latin = start + L"café 100%.txt";
    char text[6]{};
    File file(latin);
    ASSERT_TRUE(file.Open(1, 1, 0, 0, 0));
    EXPECT_EQ(file.Read(text, 5), 5);
    EXPECT_STREQ(text, "latin");
    // On Linux, open can succeed for a folder, so File has to refuse it itself.
    EXPECT_FALSE(File(wide(folder.path())).Open(1, 1, 0, 0, 0));

    // The existing folder has a Latin-1 name. New items must go into it, rather than into a second
    // folder whose name looks the same in UTF-8; their own names are written in UTF-8.
    std::filesystem::create_directory(folder / "F\xFCr alle");
    EXPECT_TRUE(CreateDirectoryW(start + L"Für alle\\Höhen"));
    EXPECT_TRUE(File(start + L"Für alle\\Höhen\\neu.txt").Create(1, 0));
    EXPECT_TRUE(std::filesystem::exists(folder / "F\xFCr alle/Höhen/neu.txt"));
}

TEST(Files, ReadWriteCopyAndMove) {
    const TemporaryFolder folder;
    const String path = wide(folder / "a.bin"), copy = wide(folder / "b.bin");
    {
        File file(path);
        ASSERT_TRUE(file.Create(1, 0));
        EXPECT_EQ(file.Write("abcdef", 6), 6);
        // Reading and writing share one position: from 1, reading two bytes leads to 3, so X
        // replaces the d and the length stays 6. This gives the "abcXef" expected below.
        ASSERT_TRUE(file.Seek64(1, 0));
        char two[2];
        EXPECT_EQ(file.Read(two, 2), 2);
        EXPECT_EQ(file.Write("X", 1), 1);
        EXPECT_EQ(file.GetLength64(), 6);
        EXPECT_TRUE(file.Close());
        // Create with these arguments does not replace a file that already exists.
        EXPECT_FALSE(file.Create(1, 0));
    }
    // Copying without overwriting must also work where no hard links can be made. With links
    // available again, the same call has to fail, because the target now exists.
    hasHardLinks = false;
    EXPECT_TRUE(CopyFileW(path, copy, true));
    hasHardLinks = true;
    EXPECT_FALSE(CopyFileW(path, copy, true));
    EXPECT_TRUE(CopyFileW(path, copy, false));
    EXPECT_EQ(FileSystemPath(copy).GetLastWriteTime(), FileSystemPath(path).GetLastWriteTime());
    EXPECT_FALSE(MoveFileW(path, copy));
    // The operands run in this order: moving does not overwrite, so the target has to be deleted
    // first.
    EXPECT_TRUE(DeleteFileW(copy) && MoveFileW(path, copy) && !FileExists(path));
    std::string content;
    std::getline(std::ifstream(folder / "b.bin"), content);
    EXPECT_EQ(content, "abcXef");
    // The folder still contains b.bin, so this deletes contents too. It is created again because
    // the TemporaryFolder object still refers to it.
    EXPECT_TRUE(File::DeleteDirectory(wide(folder.path())));
    std::filesystem::create_directory(folder.path());
}

// "640 20001:20003"
std::string rightsOf(const std::filesystem::path& path) {
    struct stat status{};
    char text[40];
    // lstat describes a link itself and not its target, so a link cannot pass for the file behind
    // it.
    lstat(path.c_str(), &status);
    std::snprintf(text, sizeof text, "%o %u:%u", status.st_mode & 07777, status.st_uid, status.st_gid);
    return text;
}

TEST(FileRights, AreThoseOfTheModel) {
    using namespace testing_support;
    // Only root can give files to other users and act as them.
    if (geteuid() != 0) GTEST_SKIP();
    // The model belongs to anna and team. The user with the given additional groups creates a file
    // and a folder and copies the model's permissions to them; the last columns are the expected
    // results.
    const struct { mode_t mode; uid_t user; std::initializer_list<gid_t> groups; const char *file, *folder; } cases[]{
        {0664, bert, {team}, "664 20002:20003", "775 20002:20003"},
        {0440, bert, {team}, "640 20002:20003", "750 20002:20003"},
        {0664, bert, {}, "644 20002:20002", "755 20002:20002"},  // his own group gets the permissions of all others
        {0600, 0, {}, "600 20001:20003", "700 20001:20003"},
        {0664, 0, {}, "664 20001:20003", "775 20001:20003"},
    };
    for (const auto& [mode, user, groups, file, inner] : cases) {
        const TemporaryFolder folder;
        // Lets the other users create files in a folder that belongs to root.
        chmod(folder.path().c_str(), 0777);
        write(folder / "model", "");
        ASSERT_EQ(chown((folder / "model").c_str(), anna, team), 0);
        chmod((folder / "model").c_str(), mode);
        actAs(user, [&] {
            write(folder / "file", "");
            std::filesystem::create_directory(folder / "folder");
            for (const char* name : {"file", "folder"}) CopyPermissions(folder / name, folder / "model");
        }, groups);
        EXPECT_EQ(rightsOf(folder / "file"), file) << std::oct << mode;
        EXPECT_EQ(rightsOf(folder / "folder"), inner) << std::oct << mode;
    }
}

// Anybody who may write to a folder could create links there in time, and get access to any file from root.
TEST(FileRights, AreGivenToNewFilesOnly) {
    if (geteuid() != 0) GTEST_SKIP();
    const TemporaryFolder folder;
    for (const char* name : {"model", "secret"}) write(folder / name, "");
    chmod((folder / "secret").c_str(), 0600);
    ASSERT_EQ(chown((folder / "model").c_str(), testing_support::anna, testing_support::team), 0);
    // The target is relative to the link's own folder, so the link leads to the secret file beside
    // it. If CopyPermissions followed it, anna would become the owner of that file.
    std::filesystem::create_symlink("secret", folder / "link");
    CopyPermissions(folder / "link", folder / "model");
    // A hard link is an ordinary file to lstat; its count of links, which is two here, tells it
    // from a new file.
    std::filesystem::create_hard_link(folder / "secret", folder / "hard link");
    CopyPermissions(folder / "hard link", folder / "model");
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    CopyPermissions(folder / "pipe", folder / "model");  // does not wait for a writer
    for (const char* name : {"secret", "pipe"}) EXPECT_EQ(rightsOf(folder / name), "600 0:0") << name;
}

TEST(FileRights, LetOwnersReadWhoCannotBeKept) {
    if (geteuid() != 0) GTEST_SKIP();
    const TemporaryFolder folder;
    chmod(folder.path().c_str(), 0755);
    for (const char* name : {"old", "new"}) write(folder / name, name);
    chmod((folder / "old").c_str(), 0600);
    ASSERT_EQ(chown((folder / "old").c_str(), testing_support::anna, testing_support::team), 0);
    // Without CAP_CHOWN even root cannot give the new file to anna. The replacement must succeed
    // nevertheless and let her read the file, while bert still cannot.
    testing_support::actAs(0, [&] {
        __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
        // Version 3 of the interface spreads the capabilities over two sets of 32 bits, so the
        // kernel reads and writes two elements. CAP_CHOWN is in the first.
        __user_cap_data_struct rights[2];
        ASSERT_EQ(syscall(SYS_capget, &header, rights), 0);
        rights[0].effective &= ~(1u << CAP_CHOWN);
        ASSERT_EQ(syscall(SYS_capset, &header, rights), 0);
        EXPECT_TRUE(RenameOver(folder / "new", folder / "old"));
    }, {});
    // Skips the three digits of the mode: who may read is tested below by reading.
    EXPECT_EQ(rightsOf(folder / "old").substr(3), " 0:0");
    testing_support::actAs(testing_support::anna, [&] { EXPECT_TRUE(std::ifstream(folder / "old")); });
    testing_support::actAs(testing_support::bert, [&] { EXPECT_FALSE(std::ifstream(folder / "old")); });
}

// Anna shares a private file with Bert alone, who replaces it.
TEST(FileRights, OfSingleUsersStay) {
    using namespace testing_support;
    if (geteuid() != 0) GTEST_SKIP();
    // The structure has the layout of the extended attribute: a header of 4 bytes, then 8 bytes
    // for each entry. The kernel requires the entries in this order. 6 means reading and writing.
    const struct { posix_acl_xattr_header header; posix_acl_xattr_entry entries[5]; } list{
        {POSIX_ACL_XATTR_VERSION},
        {{ACL_USER_OBJ, 6, 0}, {ACL_USER, 6, bert}, {ACL_GROUP_OBJ, 6, 0}, {ACL_MASK, 6, 0}, {ACL_OTHER, 0, 0}}};
    const TemporaryFolder folder;
    chmod(folder.path().c_str(), 0777);
    write(folder / "old", "by Anna");
    ASSERT_EQ(chown((folder / "old").c_str(), anna, anna), 0);
    // Disks without access control lists refuse the attribute, and there is nothing to test on
    // them.
    if (setxattr((folder / "old").c_str(), "system.posix_acl_access", &list, sizeof list, 0) != 0) GTEST_SKIP();
    // The file is named after its text, so each replacement starts from a new file that belongs to
    // the acting user.
    const auto replace = [&](const char* text, bool isReplaced) {
        write(folder / text, text);
        EXPECT_EQ(RenameOver(folder / text, folder / "old"), isReplaced);
    };
    actAs(bert, [&] { replace("by Bert", true); }, {});
    actAs(anna, [&] { replace("by Anna again", true); }, {});
    actAs(bert, [&] { replace("by Bert again", true); }, {});
    // This user has the number of team and is in the group with the number of bert, so mixing up
    // user and group numbers would let him in. The folder's permissions alone would allow the
    // renaming, so RenameOver has to refuse it.
    actAs(team, [&] { replace("by somebody else", false); }, {bert});
    // Six entries make 52 bytes after the 44 of the first list. Repeated replacements must not add
    // an entry each time.
    EXPECT_EQ(getxattr((folder / "old").c_str(), "system.posix_acl_access", nullptr, 0), ssize_t(sizeof list + sizeof list.entries[0]));
}

TEST(Folders, ListInOrderWithoutLinksBack) {
    const TemporaryFolder folder;
    std::filesystem::create_directories(folder / "b/inner");
    // This link leads to a folder above itself, so a recursive walk would never end. It must not
    // be listed, whereas the link to the neighbouring folder a must be, as a folder.
    std::filesystem::create_directory_symlink(folder.path(), folder / "b/inner/back");
    std::filesystem::create_directory_symlink(folder / "a", folder / "b/inner/aside");
    std::filesystem::create_directory(folder / "a");
    write(folder / "C.txt", "");
    const auto list = [](const String& path) {
        std::vector<std::string> names;
        DirectoryCursor cursor;
        EXPECT_TRUE(cursor.Open(path));
        while (cursor.Next()) {
            if (!cursor.IsDots()) names.push_back(String(cursor.GetName()).ToUtf8() + (cursor.IsDirectory() ? "/" : ""));
        }
        // Asking again after the end must still give false.
        EXPECT_FALSE(cursor.Next());
        return names;
    };
    // The order ignores case: by character codes, "C.txt" would come before "a".
    EXPECT_THAT(list(wide(folder.path())), ElementsAre("a/", "b/", "C.txt"));
    EXPECT_THAT(list(wide(folder / "b/inner")), ElementsAre("aside/"));
    EXPECT_FALSE(DirectoryCursor().Open(wide(folder / "C.txt")));
}

TEST(Locks, OfALivingHolderStand) {
    const TemporaryFolder folder;
    const String path = wide(folder / "t.lock");
    // CreateLockFile returns null if the lock is taken, so CloseHandle must accept null.
    const auto canTake = [&] {  // by any of the three ways
        File file(path);
        const HANDLE lock = CreateLockFile(path);
        CloseHandle(lock);
        return lock || DeleteFileW(path) || file.Open(1, 1, 0, 0, 0) || file.Open(0, 0, 0, 0, 0);
    };
    const HANDLE lock = CreateLockFile(path);
    ASSERT_TRUE(lock);
    EXPECT_FALSE(canTake());
    EXPECT_FALSE(inOtherProcess(canTake));
    EXPECT_TRUE(FileExists(path));
    CloseHandle(lock);
    // Closing the handle releases the lock but leaves the file, which is deleted separately.
    EXPECT_TRUE(DeleteFileW(path));

    // The kernel releases the child's lock when the child ends, but the file remains. Creating the
    // lock anew fails as long as the file exists; deleting it works, because no living process
    // holds it.
    EXPECT_EQ(inOtherProcess([&] { return CreateLockFile(path) ? 1 : 0; }), 1);  // ends without releasing the lock
    EXPECT_TRUE(FileExists(path));
    EXPECT_EQ(CreateLockFile(path), nullptr);
    EXPECT_TRUE(DeleteFileW(path));
}

// Programs that are being started share all open files of the process that starts them, and workers may have them for hours.
TEST(Locks, AreLetGoByTheirHolderAlone) {
    const TemporaryFolder folder;
    const String path = wide(folder / "t.lock");
    const HANDLE lock = CreateLockFile(path);
    // The worker inherits the open lock file and keeps it open until it is told to end.
    testing_support::OtherProcess worker([](auto& parent) { parent.await(); });
    // A forked process shares the lock itself, so unlocking in the child would release it for the
    // parent too. CloseHandle must therefore have no such effect there.
    EXPECT_EQ(inOtherProcess([&] { CloseHandle(lock); return 0; }), 0);
    EXPECT_FALSE(DeleteFileW(path));
    // Merely closing the file would not suffice here, since the worker still has it open; the
    // holder has to unlock it explicitly.
    CloseHandle(lock);
    EXPECT_TRUE(DeleteFileW(path));
    worker.tell();
}

TEST(Locks, KeepNobodyFromDisksWithoutThem) {
    // These errors mean that the disk offers no locks, not that somebody else holds one, so the
    // work must go on.
    for (const int failure : {ENOSYS, EOPNOTSUPP, ENOLCK}) {
        const TemporaryFolder folder;
        const String path = wide(folder / "t.lock");
        lockFailure = failure;
        const HANDLE lock = CreateLockFile(path);
        const bool isRead = File(path).Open(1, 1, 0, 0, 0), isDeleted = DeleteFileW(path);
        CloseHandle(lock);
        // Reset before the expectation and before the next round, which needs a working disk to
        // prepare.
        lockFailure = 0;
        EXPECT_TRUE(lock && isRead && isDeleted) << failure;
    }
}

TEST(Locks, HoldOnNetworkDisks) {
    const TemporaryFolder folder;
    write(folder / "a", "");
    lockFailure = EBADF;
    // The file of the reader is opened for a shared lock, so the replaced flock can refuse it an
    // exclusive one, as a network disk would.
    FileLock holder(folder / "a", LOCK_EX), other(folder / "a", LOCK_EX), reader(folder / "a", LOCK_SH);
    EXPECT_TRUE(TakeLock(holder, LOCK_EX | LOCK_NB));
    EXPECT_FALSE(TakeLock(other, LOCK_EX | LOCK_NB));
    EXPECT_FALSE(TakeLock(reader, LOCK_EX | LOCK_NB));
    holder.Unlock();
    // Must succeed despite that refusal, and with a lock that still keeps the other one out, as
    // the next line checks.
    EXPECT_TRUE(TakeLock(reader, LOCK_EX | LOCK_NB));  // as far as the disk permits
    EXPECT_FALSE(TakeLock(other, LOCK_EX | LOCK_NB));
    lockFailure = 0;
}

TEST(Locks, GoToOneOfManyAtATime) {
    const TemporaryFolder folder;
    const String path = wide(folder / "t.lock");
    std::atomic<int> holders = 0, taken = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] {
        for (int n = 0; n < 500; ++n) {
            const HANDLE lock = CreateLockFile(path);
            // CloseHandle leaves the file behind, so after each success the next attempt fails
            // until some thread deletes the file. If DeleteFileW removed it while it is held, a
            // second thread could create it and the counter would reach 2.
            if (!lock) { DeleteFileW(path); continue; }
            EXPECT_EQ(++holders, 1);
            ++taken;
            --holders;
            CloseHandle(lock);
        }
    });
    // Destroying the threads waits for their end, so the count below is final. It shows that the
    // loop has tested something.
    threads.clear();
    EXPECT_GT(taken, 0);
}

TEST(Settings, AreSharedBetweenProcessesAndIgnoreCase) {
    const TemporaryFolder folder;
    // Keeps the settings of the test in the temporary folder, away from those of the user.
    setenv("NORV_HOME", folder.path().c_str(), 1);
    HKEY key = nullptr, found = nullptr;
    uint32_t disposition = 0;
    // This key can be opened although nobody has created it here.
    ASSERT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, L"Software\\NORV\\Tessarin1.0", KEY_ALL_ACCESS, &found), ERROR_SUCCESS);
    RegCloseKey(found);
    EXPECT_EQ(RegOpenKeyExW(HKEY_CURRENT_USER, L"Software\\Other", KEY_QUERY_VALUE, &found), ERROR_FILE_NOT_FOUND);
    ASSERT_EQ(RegCreateKeyExW(HKEY_CURRENT_USER, L"Software\\Other\\Deep", KEY_ALL_ACCESS, &key, &disposition), ERROR_SUCCESS);
    EXPECT_EQ(disposition, REG_CREATED_NEW_KEY);

    // Two texts, each with its own end, and the end of the list: 12 characters, or 48 bytes where
    // wchar_t has 4. The size counts bytes, so the zeros inside must survive storing.
    const wchar_t text[] = L"Größe\0zwei\0";
    EXPECT_EQ(inOtherProcess([&] { return RegSetValueExW(key, L"Text", REG_MULTI_SZ, text, sizeof text); }), ERROR_SUCCESS);
    const uint32_t number = 7;
    RegSetValueExW(key, L"Number", REG_DWORD, &number, sizeof number);

    // Case, doubled separators and one at the end make no difference to the name of a key.
    ASSERT_EQ(RegOpenKeyExW(HKEY_CURRENT_USER, L"SOFTWARE\\other\\\\deep\\", KEY_QUERY_VALUE, &found), ERROR_SUCCESS);
    wchar_t read[20];
    // 8 bytes are too few, so the first query fails but sets size to the number needed, and the
    // second query uses it.
    uint32_t type = 0, size = 8;
    EXPECT_EQ(RegQueryValueExW(found, L"TEXT", &type, read, &size), ERROR_MORE_DATA);
    ASSERT_EQ(size, sizeof text);
    ASSERT_EQ(RegQueryValueExW(found, L"TEXT", &type, read, &size), ERROR_SUCCESS);
    EXPECT_TRUE(type == REG_MULTI_SZ && std::memcmp(read, text, sizeof text) == 0);

    // Unlike the size above, this length counts characters. Text was set first, so Number has
    // index 1, and index 2 is past the end.
    uint32_t length = 20;
    EXPECT_EQ(RegEnumValueW(found, 1, read, &length), ERROR_SUCCESS);
    EXPECT_STREQ(read, L"Number");
    EXPECT_EQ(RegEnumValueW(found, 2, read, &length), ERROR_NO_MORE_ITEMS);
    // A key with keys below it cannot be deleted, so the inner one has to go first.
    EXPECT_EQ(RegDeleteKeyW(HKEY_CURRENT_USER, L"Software\\Other"), ERROR_ACCESS_DENIED);
    EXPECT_EQ(RegDeleteKeyW(HKEY_CURRENT_USER, L"Software\\Other\\Deep"), ERROR_SUCCESS);
    // The handle is still open, but the value is gone together with its key.
    EXPECT_EQ(RegQueryValueExW(found, L"Text", nullptr, nullptr, nullptr), ERROR_FILE_NOT_FOUND);
    RegCloseKey(key);
    RegCloseKey(found);
}

TEST(Processes, AnswerAll32Bits) {
    // The exit status of a process has just 8 bits. A program can write its full code to the
    // descriptor that NORV_EXIT_CODE names: E_ABORT arrives whole as -2147467260 although sh ends
    // with 1. Without that, the short status counts, and HasFullExitCode is false.
    const struct { const wchar_t* command; int32_t code; bool isWhole; } cases[]{
        {L"sh -c \"exit 7\"", 7, false},
        {L"sh -c \"echo 7 >&$NORV_EXIT_CODE; exit 7\"", 7, true},
        {L"sh -c \"echo -2147467260 >&$NORV_EXIT_CODE; exit 1\"", E_ABORT, true},
        {L"sh -c \"kill -9 $$\"", E_FAIL, false}};
    for (const auto& test : cases) {
        Process process;
        ASSERT_TRUE(process.Start(test.command));
        EXPECT_TRUE(process.Wait(10'000));
        EXPECT_EQ(process.ExitCode(), test.code);
        EXPECT_EQ(process.HasFullExitCode(), test.isWhole) << String816Helper::convert(test.command);
    }
    Process process, missing;
    // A missing program must already be reported by Start, not by the exit code of a child that
    // could not run it.
    EXPECT_FALSE(missing.Start(L"\"/no/such program\" x"));
    ASSERT_TRUE(process.Start(L"sleep 60"));
    EXPECT_FALSE(process.Wait(10));
    // The given code becomes the exit code, and the process counts as ended at once, as Wait
    // without any waiting shows.
    process.Terminate(E_ABORT);
    EXPECT_TRUE(process.Wait(0));
    EXPECT_EQ(process.ExitCode(), E_ABORT);
}

TEST(Processes, EndForThoseWhoIgnoreThem) {  // as some servers do
    EXPECT_EQ(inOtherProcess([] {
        // With SIGCHLD ignored, the kernel discards ended children, so waiting for them yields no
        // status; Process must notice their end all the same. The setting applies to a whole
        // process, so it is made in a child.
        signal(SIGCHLD, SIG_IGN);
        int ended = 0;
        for (int i = 0; i < 300; ++i) {
            Process process;
            ended += process.Start(L"true") && process.Wait(1'000);
        }
        return ended == 300;
    }), 1);
}

TEST(Dates, GoThereAndBack) {
    const struct { double date; const wchar_t *day, *time; } cases[]{
        {0, L"12/30/1899", L"12:00:00 AM"}, {-1.25, L"12/29/1899", L"6:00:00 AM"}, {44381.545208333, L"7/4/2021", L"1:05:06 PM"}, {2.9999999999, L"1/2/1900", L"12:00:00 AM"}};
    for (const auto& test : cases) {
        SYSTEMTIME time;
        ASSERT_TRUE(VariantTimeToSystemTime(test.date, &time));
        EXPECT_EQ(FormatDate(time), test.day);
        EXPECT_EQ(FormatTime(time), test.time);
        double back = 0;
        ASSERT_TRUE(SystemTimeToVariantTime(&time, &back));
        // The tolerance is less than a tenth of a second, so whole seconds must survive the way
        // back.
        EXPECT_NEAR(back, test.date, 1e-6);
    }
    // The third field is the day of the week, so this is 29 February 2021, which does not exist.
    SYSTEMTIME impossible{2021, 2, 0, 29, 0, 0, 0, 0};
    double date = 0;
    EXPECT_FALSE(SystemTimeToVariantTime(&impossible, &date));
    EXPECT_EQ(FormatDate(impossible), L"");
    EXPECT_TRUE(ParseDate(L"2021-07-04 13:05", &date) && std::abs(date - 44381.5451388) < 1e-6);
    // Refused are a 13th month, text behind the date, and a number alone.
    EXPECT_FALSE(ParseDate(L"13/13/2021", &date) || ParseDate(L"7/4/2021 x", &date) || ParseDate(L"12", &date));
}

TEST(Modules, FindTheirTextsAndFunctions) {
    // Must be static: ModuleOf finds the module by the address, and a table on the stack belongs
    // to none.
    static constexpr StringResource table[]{{7, L"seven"}};
    const HMODULE module = ModuleOf(table);
    ASSERT_TRUE(module);
    EXPECT_TRUE(FileSystemPath(GetModuleFileNameW(module)).IsFile());
    RegisterStringResources(module, table);
    String text;
    // The text from the first call must remain after the failed one.
    EXPECT_TRUE(text.LoadStringW(module, 7) && text == L"seven" && !text.LoadStringW(module, 8) && text == L"seven");
    EXPECT_EQ(LoadLibraryW(L"Qelmlib.dll"), nullptr);
    // The search includes the libraries on which the module depends, so a function of SQLite is
    // found through the module that contains GetTickCount.
    EXPECT_NE(GetProcAddress(ModuleOf(reinterpret_cast<void*>(&GetTickCount)), "sqlite3_open"), nullptr);
}

TEST(Events, WakeOneOrAll) {
    // The first event starts set and is used up by one successful Wait. The second starts unset
    // and, once set, stays so for every further Wait.
    Event once(false, true), always(true, false);
    EXPECT_TRUE(once.Wait(0) && !once.Wait(0));
    // Set may come before or after the Wait below, and both orders must work. The thread is
    // declared after the events, so it is joined before they are destroyed.
    std::jthread setter([&] { always.Set(); });
    EXPECT_TRUE(always.Wait() && always.Wait(0));
}

}

}
