/*
 * Checks that ReadWriteLockHelper waits for a lock held by another process. A forked child takes a
 * write lock and confirms it through a pipe, and the parent then asks for a read lock that it can
 * get only after the child lets go.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#include "Modules/testing/testing.h"
#include "frame/frame.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

ComPtr<ITable> openItems(const std::string& geodatabase) {
    ComPtr<ITable> table;
    query<ITableWorkspace>(openWorkspace(CLSID_FileJOVWorkspaceFactory, geodatabase))->OpenTable(L"items"_bstr, &table);
    return table;
}

// Another process holds a write lock for half a second.
TEST(TableLocks, WaitForTheOtherHolder) {
    const TemporaryFolder folder;
    int toOther[2], fromOther[2];
    ASSERT_TRUE(pipe(toOther) == 0 && pipe(fromOther) == 0);
    const pid_t other = fork();  // before this process has opened a database
    char path[512]{}, taken = 0;
    if (other == 0) {
        if (read(toOther[0], path, sizeof path) <= 0) _exit(1);
        ReadWriteLockHelper lock;
        taken = lock.AcquireLock(openItems(path).get(), 0, GUID_NULL) == S_OK;
        if (write(fromOther[1], &taken, 1) != 1) _exit(1);
        Sleep(500);
        lock.ReleaseLocks();
        _exit(0);
    }
    std::string geodatabase;
    {
        const auto workspace = makeGeodatabase(folder.path());
        makeTable(workspace.get(), L"items", {{L"Value", norvFieldInteger}}, {{1}});
        BString name;
        workspace->get_PathName(&name);
        geodatabase = String(name).ToUtf8();
    }
    // The terminating null is sent too, so the child can use its buffer as a string.
    ASSERT_GT(write(toOther[1], geodatabase.c_str(), geodatabase.size() + 1), 0);
    ASSERT_EQ(read(fromOther[0], &taken, 1), 1);
    ASSERT_EQ(taken, 1);

    const auto table = openItems(geodatabase);
    EXPECT_EQ(query<ISchemaLock>(table)->ChangeSchemaLock(2), TABLE_E_SCHEMA_LOCKED);
    ReadWriteLockHelper lock;
    // The child holds on for 500 ms and the pauses last 300 ms, so attempts at about 0 and 300 ms
    // fail and the one at about 600 ms succeeds.
    EXPECT_EQ(lock.AcquireLock(table.get(), 1, GUID_NULL), S_OK);
    EXPECT_EQ(lock.AcquireLock(makeObject<Log>()->asUnknown(), 1, GUID_NULL), E_INVALIDARG);
    waitpid(other, nullptr, 0);
}

}

}
