// Two users who work on the same data, without accounts. Only root can act as them: tests begin with `if (geteuid() != 0) GTEST_SKIP();`.
#pragma once
#include <functional>
#include <grp.h>
#include <sys/stat.h>
#include "Modules/testing/OtherProcess.h"

inline namespace tessarin {

namespace testing_support {

constexpr uid_t anna = 20001, bert = 20002;  // each has a group with the same number, and both are members of `team`
constexpr gid_t team = 20003;

// Runs `work` in a new process, with the usual umask 022. Failures there fail the test.
inline void actAs(uid_t user, const std::function<void()>& work, std::initializer_list<gid_t> groups = {team}) {
    OtherProcess process([&](OtherProcess&) {
        umask(022);
        ASSERT_EQ(setgroups(groups.size(), groups.begin()), 0);
        ASSERT_EQ(setresgid(user, user, user), 0);
        ASSERT_EQ(setresuid(user, user, user), 0);
        work();
    });
    EXPECT_EQ(process.end(), 0);
}

}

}
